// Pasar la obra a la versión de cálculo 2.
import { migrarAVersion2 } from "@marevia/engine/ops/migracion";
import type { FilaSalida, ResultadoOperacion } from "@marevia/engine/tipos";
import type { MotorObra } from "../motor";
import type { ArgsOperacion } from "./cierre";

/** Lo único que la migración cambia de cada tabla; las anotaciones del registro van enteras. */
const CAMPOS: Readonly<Record<string, readonly string[]>> = {
  proyecto: ["version_calculo"],
  cierres: ["ver_calc"],
  reajuste_indice: ["num", "per", "formula", "valor", "valor2", "valor3"],
  reajuste_tipo: ["per", "tipo"],
};

const soloCampos = (fila: FilaSalida, campos: readonly string[]): FilaSalida => {
  const reducida: FilaSalida = { id: fila.id, ord: fila.ord };
  for (const campo of campos) if (campo in fila) reducida[campo] = fila[campo]!;
  return reducida;
};

export function migrarVersion2(motor: MotorObra, { usuario, fecha }: ArgsOperacion): ResultadoOperacion {
  const input = motor.input();
  const r = migrarAVersion2(input, { usuario, fecha: motor.fecha(fecha) });
  const etiqueta = "Migrar a la versión de cálculo 2";
  if (!r.ok) return motor.aplicar(etiqueta, r);
  const respaldo = motor.sesion.respaldarOperacion("antes-de-migrar-a-v2");

  // El índice a cuenta se corre un mes con el tipo: cada período toma el del siguiente.
  const aCuenta = new Map(input.reajusteTipos.map(({ per, a_cuenta }) => [per, a_cuenta as string | null]));
  const upserts = Object.fromEntries(
    Object.entries(r.upserts).map(([tabla, filas]) => {
      const campos = CAMPOS[tabla];
      return [tabla, campos ? filas.map(fila => soloCampos(fila, campos)) : filas];
    }),
  );
  upserts.reajuste_tipo = upserts.reajuste_tipo!.map(fila => ({
    ...fila,
    a_cuenta: aCuenta.get(Number(fila.per) + 1) ?? null,
  }));
  return motor.aplicar(etiqueta, { ...r, upserts, respaldo });
}
