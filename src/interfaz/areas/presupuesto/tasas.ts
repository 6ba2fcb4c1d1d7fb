// Las tablas en que unas filas llevan un monto y otras una tasa, que se escribe como fracción.

import { esNumeroFinito } from "../../../common/valor-motivo";
import type { FilaGrilla, FilaParcial, GuardarFilas } from "../../grilla/tipos";
import { mostrarAviso } from "../../nucleo/avisos";
import { formatoNumero } from "../../nucleo/formato";
import { guardarEnTabla } from "../../nucleo/peticiones";

/** Quien escribe 12 por 12 % multiplica un costo por cien, y nada más lo delata. */
function avisarTasaAlta({ base, valor }: FilaParcial): void {
  if (!String(base ?? "").startsWith("%") || !esNumeroFinito(valor) || valor <= 1) return;
  const fraccion = Number((valor / 100).toPrecision(12));
  mostrarAviso(
    "aviso",
    `${valor} es el ${formatoNumero(valor * 100, 0)} ${base}. Para ${valor} % escriba ${fraccion}.`,
  );
}

export const guardarConTasas =
  (tabla: "mo_componentes" | "ppto_conceptos", vista: readonly FilaGrilla[]): GuardarFilas =>
  async (filas, etiqueta) => {
    const guardado = await guardarEnTabla(tabla, filas, etiqueta);
    for (const fila of guardado ? filas : []) {
      if ("valor" in fila || "base" in fila) {
        avisarTasaAlta({ ...vista.find(({ id }) => id === fila.id), ...fila });
      }
    }
    return guardado;
  };
