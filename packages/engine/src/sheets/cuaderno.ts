// La hoja imprimible de un asiento del cuaderno de obra.
import { leerRows } from "../entrada";
import type { EntradaParcial } from "../tipos";
import { blank, cat, dma, iferror, Matcher, nb } from "../util/xl";

export interface DatosCuaderno {
  ref: string;
  fecha: string;
  frente: string;
  tipoResp: string;
  hechos: string;
  sust: string;
  accion: string;
}

/** También en un registro cuya fecha no se entiende. */
const SIN_FECHA = "Seleccione un registro válido";

export function cuaderno(input: EntradaParcial, ref: string): DatosCuaderno {
  const hoja = { ref, fecha: "", frente: "", tipoResp: "", hechos: "", sust: "", accion: "" };
  if (ref === "") return { ...hoja, hechos: "Seleccione un registro de Bitácora." };
  const filas = leerRows(input.bitacora ?? [], "bitacora");
  // The position counts from 1, hence the - 1; an index outside the array gives undefined and
  // leads to the blank sheet below.
  const f = filas[new Matcher(filas.map(x => x.ref)).pos(ref) - 1];
  if (!f) return { ...hoja, fecha: SIN_FECHA };
  const rol = cat(f.rol);
  // Empty parts take their separators with them: a type without a person or role prints as
  // "Actividad", not "Actividad / ()". An error while writing the target date blanks the whole
  // action text, whereas one in fecha only changes the date to its notice.
  return {
    ref,
    fecha: blank(f.fecha) ? "" : iferror(() => dma(f.fecha), SIN_FECHA),
    frente: cat(f.frente),
    tipoResp: [cat(f.tipo), cat(f.resp)].filter(Boolean).join(" / ") + (rol && ` (${rol})`),
    hechos: cat(f.hechos),
    sust: cat(f.sust),
    accion: iferror(() => cat(f.accion) + (nb(f.fobj) ? ` (fecha objetivo ${dma(f.fobj)})` : ""), ""),
  };
}
