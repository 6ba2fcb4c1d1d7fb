// El expediente técnico frente a sus reglas, y lo que hallaron los servicios, como filas de la Revisión.
import type { FilaRevision, ResultadoMotor } from "@marevia/engine/tipos";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { cita } from "@marevia/shared/norma/regimen";
import { type Leible, texto } from "../../../servicios/filas";
import { type ItemControl, revisar, segun } from "../../../servicios/item-control";
import { type DatosExpediente, leerExpediente } from "./datos";
import { controlesDeFormulas } from "./formulas";
import { controlesDeProyecto } from "./proyecto";
import { controlesDeSubpresupuestos } from "./subpresupuestos";

/** "OK" no dice qué se espera de una fila por revisar. */
const criterioVisible = ({ criterio, estado, hoja }: ItemControl): string =>
  criterio.trim() === "OK" && estado !== "OK"
    ? `Sin observaciones en ${hoja || "la pantalla de origen"}`
    : criterio;

/**
 * The order of the spreads is the order of the rows. `recursos` and `partidas` are taken straight
 * from `datos` because leerExpediente does not carry them over. The criterion is rewritten at the
 * end, over the joined list, so that rows found by the services get the same wording as those
 * built here.
 */
export function controlesExpediente(
  r: ResultadoMotor,
  proyecto: Leible<"proyecto"> | null | undefined,
  datos: DatosExpediente = {},
): FilaRevision[] {
  if (!proyecto) return [];
  const expediente = leerExpediente(r, proyecto, datos);
  return [
    ...controlesDeProyecto(expediente),
    ...controlesDeSubpresupuestos(expediente),
    ...controlesDeFormulas(expediente),
    ...(datos.recursos ?? []),
    ...parecenGastosGenerales(datos.partidas ?? [], proyecto),
  ].map(fila => ({ ...fila, criterio: criterioVisible(fila) }));
}

/** Con sus propios límites de palabra: `\b` toma una vocal con tilde por un separador. */
const PALABRAS_GG =
  /(?<![\p{L}\p{N}])(residente|cartas? fianza|sctr del personal t[eé]cnico|oficina central|sede central|p[oó]liza car|gastos generales)(?![\p{L}\p{N}])/iu;

/**
 * Titles are left out even if their text matches, since only a "Partida" is counted. The pattern
 * has no `g` flag, so `test` keeps no position from one description to the next.
 */
const sospechosas = memorizar((partidas: readonly FilaObra[]) =>
  partidas.filter(({ tipo, desc }) => tipo === "Partida" && PALABRAS_GG.test(texto(desc))),
);

function parecenGastosGenerales(partidas: readonly FilaObra[], proyecto: Leible<"proyecto">): ItemControl[] {
  const halladas = sospechosas(partidas);
  const n = halladas.length;
  if (n === 0) return [];
  // At most three examples are named, while `n` counts all the matches; with four, the message
  // lists three and ends in an ellipsis.
  const ejemplos = halladas.slice(0, 3).map(({ item, desc }) => `${texto(item)} ${texto(desc)}`);
  const norma = cita(
    proyecto,
    "RLGCP, Anexo I, num. 33",
    "RLCE, Anexo N° 1, «Gastos Generales»",
    "D.S. 011-79-VC, art. 2",
  );
  return [
    revisar(
      `${segun(n, "Una partida parece", `${n} partidas parecen`)} un gasto general (${ejemplos.join("; ")}${n > 3 ? "…" : ""}). Los gastos generales no se incluyen en las partidas del costo directo (${norma})`,
      n,
      "0",
      "Partidas y APU",
    ),
  ];
}
