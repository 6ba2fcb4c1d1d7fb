// No repetir un cálculo de toda la obra mientras no cambien los datos que lee (caché).
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { Memoria } from "@marevia/engine/util/memoria";
import type { NombreTabla } from "@marevia/shared/catalogo";
import type { Lectura } from "../filas";

const UNA_CORRIDA = 1;

/** Lo que se calcula de la obra entera: mientras no cambie nada de lo que lee, una edición no lo repite. */
export function siCambia<T>(
  tablas: readonly NombreTabla[],
  delMotor: (r: ResultadoMotor) => readonly unknown[],
  calcular: (sesion: Lectura, r: ResultadoMotor) => T,
): (sesion: Lectura, r: ResultadoMotor) => T {
  const memorias = new WeakMap<Lectura["db"], Memoria>();
  return (sesion, r) => {
    const { db } = sesion;
    let memoria = memorias.get(db);
    if (!memoria) memorias.set(db, (memoria = new Memoria()));
    const lee = [...tablas.map(tabla => db.listado(tabla)), ...delMotor(r)];
    return memoria.etapa("", lee, () => calcular(sesion, r), UNA_CORRIDA);
  };
}
