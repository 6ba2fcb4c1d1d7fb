// Las tablas en que unas filas llevan un monto y otras una tasa, que se escribe como fracción.

import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import type { FilaGrilla, FilaParcial, GuardarFilas } from "../../grilla/tipos";
import { mostrarAviso } from "../../nucleo/avisos";
import { formatoNumero } from "../../nucleo/formato";
import { guardarEnTabla } from "../../nucleo/peticiones";

const PARA_RESPONDER_MS = 15_000;

/** Quien escribe 12 por 12 % multiplica un costo por cien, y nada más lo delata. */
function preguntarPorTasaAlta(tabla: TablaConTasas, { id, base, valor }: FilaParcial): void {
  if (!String(base ?? "").startsWith("%") || !esNumeroFinito(valor) || valor <= 1) return;
  const fraccion = Number((valor / 100).toPrecision(12));
  const retirar = mostrarAviso(
    "aviso",
    `¿${valor} es el ${formatoNumero(valor * 100, 0)} ${base}?`,
    undefined,
    {
      duracion: PARA_RESPONDER_MS,
      accion: {
        rotulo: `No, es ${valor} %`,
        hacer: () => {
          retirar();
          return guardarEnTabla(tabla, [{ id, valor: fraccion }], `Corregir a ${valor} %`);
        },
      },
    },
  );
}

type TablaConTasas = "mo_componentes" | "ppto_conceptos";

export const guardarConTasas =
  (tabla: TablaConTasas, vista: readonly FilaGrilla[]): GuardarFilas =>
  async (filas, etiqueta) => {
    const guardado = await guardarEnTabla(tabla, filas, etiqueta);
    for (const fila of guardado ? filas : []) {
      if ("valor" in fila || "base" in fila) {
        preguntarPorTasaAlta(tabla, { ...vista.find(({ id }) => id === fila.id), ...fila });
      }
    }
    return guardado;
  };
