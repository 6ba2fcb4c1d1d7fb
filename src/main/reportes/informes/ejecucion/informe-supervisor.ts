// El informe del supervisor sobre la valorización del período de corte.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import { r2 } from "@marevia/shared/base/round";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, filasFicha } from "@marevia/shared/norma/regimen";
import { cargoControl } from "@marevia/shared/texto/ficha-obra";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { etiquetaImpuesto, siglaColegiatura } from "@marevia/shared/texto/internacional";
import { estaBajo80 } from "../../../servicios/contrato/indicadores-80";
import { SIN_PERIODO, type VistaSupervisor, vistaSupervisor } from "../../../servicios/ejecucion/supervisor";
import { CHECKLIST_SUPERVISOR } from "../../../servicios/ejecucion/supervisor-informe";
import { type Proyecto, texto } from "../../../servicios/filas";
import { segun } from "../../../servicios/item-control";
import type { CtxDelMes } from "../../contexto";
import { firmasObra } from "../../firmas";
import { CIFRA, CON_SIGNO, columnas, JUNTO, lista, TEXTO, total, vacia } from "../../lista";
import { esc } from "../../pagina";
import { nota, num, seccion, textos } from "../../piezas";

export function pdfInformeSupervisor({ sesion, resultado, hoy, proyecto }: CtxDelMes): string {
  const v = vistaSupervisor(sesion, resultado(), hoy);
  // Without a period there is no valorización to report on, so it stops here with a message for
  // the user before any section is built.
  if (v.per === null) throw new ErrorUsuario(SIN_PERIODO);
  const norma = cita(
    proyecto,
    "RLGCP 210.2; Directiva 018-2025-OECE-CD",
    "RLCE 194.7; Directiva 018-2025-OECE-CD",
    "según el contrato",
  );
  // Empty when no partida is pending, which also makes borrador empty, so neither prints anything.
  // With 2 pending, the banner says "Faltan revisar 2 partidas." and appears twice: at the top and
  // right above the signatures, where the warning not to sign matters.
  const faltan = porRevisar(v);
  const borrador = faltan && `<div class="borrador">BORRADOR · ${faltan} No se firma ni se presenta.</div>`;
  // Texts typed by the supervisor take precedence, and each section has its own fallback sentence.
  // In section 6 the recommendation and obs are joined with a line break, and an empty obs is
  // filtered out so that it leaves no blank line.
  return [
    borrador,
    ficha(v, proyecto),
    seccion("1. Verificación de metrados por partida", verificacion(v)),
    seccion("2. Avance frente al programa y ruta crítica", parrafo(avance(v, proyecto))),
    seccion("3. Calidad", parrafo(texto(v.informe?.calidad) || "Sin observaciones registradas.")),
    seccion("4. Penalidades", parrafo(penalidades(v))),
    seccion("5. Control técnico (referencia)", control(v)),
    seccion(
      "6. Conclusión y recomendación",
      `${parrafo([texto(v.informe?.recomendacion) || "Pendiente.", texto(v.informe?.obs)].filter(Boolean).join("\n"))}
${nota(`Informe del supervisor o inspector (${norma}). La lista de control técnico es una referencia: en contrata la norma no fija el contenido mínimo del informe.`)}
${borrador}${firmasObra(proyecto, { soloSupervisor: true })}`,
      "bloque",
    ),
  ].join("");
}

/**
 * Used for the draft banner and for the closing line of the metrados section, so both give the
 * same count. It returns an empty string at zero, and callers rely on that to decide whether to
 * show anything.
 */
const porRevisar = ({ porRevisar: n }: VistaSupervisor): string =>
  n > 0 ? `${segun(n, "Falta revisar una partida", `Faltan revisar ${n} partidas`)}.` : "";

/**
 * The pre-line style makes the line breaks in the text visible, so callers separate lines with
 * "\n" and never with tags, which esc would print literally.
 */
const parrafo = (contenido: string): string => `<p style="white-space:pre-line">${esc(contenido)}</p>`;

function ficha({ per, mes, plazo }: VistaSupervisor, obra: Proyecto): string {
  const o = (valor: unknown) => texto(valor) || "—";
  const rotuloPlazo = cita(
    obra,
    "Plazo del informe (5 días desde el día siguiente de la presentación, RLGCP 210.2)",
    "Plazo del informe (5 días desde el primer día hábil del mes siguiente, RLCE 194.7)",
    "Plazo del informe (según el contrato)",
  );
  // Stays empty when there is no sup_cip, so the name is not followed by empty parentheses.
  const cip = texto(obra.sup_cip) && ` (${siglaColegiatura()} ${texto(obra.sup_cip)})`;
  const filas = filasFicha(
    [
      ["Obra", texto(obra.nombre)],
      ["Contrato", o(obra.contrato_num)],
      ["CUI / INFOBRAS", `${o(obra.cui)} / ${o(obra.infobras)}`],
      ["Contratista", o(obra.contratista)],
      [cargoControl(obra, "Supervisor o inspector"), `${o(obra.sup)}${cip}`],
      ["Valorización", `N° ${per} · ${mes}`],
      ["Presentada", fechaPe(plazo.presentada) || "—"],
      [rotuloPlazo, plazo.estado],
    ] as const,
    obra,
  );
  return `<table class="pares"><tbody>${filas.map(fila => `<tr>${textos(...fila)}</tr>`).join("")}</tbody></table>`;
}

/**
 * Column order is tied to the total row built in verificacion, which fills the last five columns
 * by position. Adding or moving a column here requires adjusting that row.
 */
const METRADOS = columnas<VistaSupervisor["lineas"][number]>(
  ["Partida", l => l.cod, TEXTO],
  ["Descripción", l => l.desc, TEXTO],
  ["Und.", l => l.und, TEXTO],
  ["Metrado del residente", l => l.cant, CIFRA],
  ["Metrado verificado", l => l.verif, CIFRA],
  ["PU", l => l.pu, CIFRA],
  ["Monto del período", l => l.monto, CIFRA],
  ["Monto verificado", l => l.montoVerif, CIFRA],
  ["Diferencia", l => l.dif, CON_SIGNO],
  ["Estado", l => l.estado, JUNTO],
  ["Observación", l => l.obs, TEXTO],
);

function verificacion(v: VistaSupervisor): string {
  // These three amounts fall, in this order, under "Monto del período", "Monto verificado" and
  // "Diferencia"; the two empty cells after them match "Estado" and "Observación".
  const costos = [v.cd, v.cdConforme, v.cdObservado].map(monto => num(monto));
  const suma = total("Costo directo del período", ...costos, vacia(), vacia());
  const { neto, observadoNeto } = v;
  // An unknown neto or observadoNeto keeps the result null, so a missing figure is not treated as
  // 0 in the subtraction. With neto 1000 and 150 observed, the undisputed amount is 850.
  const noCuestionado = neto === null || observadoNeto === null ? null : r2(neto - observadoNeto);
  // The trim removes the space left at the end when porRevisar returns nothing.
  return `${lista(METRADOS, [...v.lineas, suma], { clase: "compacta" })}
${parrafo(`Monto conforme (costo directo): ${f2(v.cdConforme)} · observado: ${f2(v.cdObservado)}. Monto observado de la valorización (con GG, utilidad, reajuste e ${etiquetaImpuesto()} del período, en proporción): ${f2(observadoNeto)}; monto no cuestionado: ${f2(noCuestionado)}. ${porRevisar(v)}`.trim())}`;
}

function avance({ avance: { prog, ejec, ia, iaAcel }, informe }: VistaSupervisor, obra: Proyecto): string {
  // Only null hides this clause; an index of 0 against the accelerated calendar is still a result
  // and is printed.
  const acelerado = iaAcel === null ? "" : `; frente al calendario acelerado: ${porcentaje(iaAcel)}`;
  // Both branches end the sentence themselves, so the template adds no period before "Ruta
  // crítica".
  const menor = estaBajo80(ia)
    ? `. Menor al 80 %: corresponde anotarlo en el cuaderno y, de ser el caso, ordenar el calendario acelerado (${cita(obra, "RLGCP 207", "RLCE 203.1", "según el contrato")}).`
    : ".";
  return `Valorizado acumulado ${f2(ejec)} frente a ${f2(prog)} programado: ${porcentaje(ia)}${acelerado}${menor} Ruta crítica: ${texto(informe?.ruta) || "sin evaluar"}.`;
}

function penalidades({ informe, penalidad }: VistaSupervisor): string {
  // What the supervisor wrote replaces the automatic sentence, even if a penalty was applied in
  // the period. Without that text, a penalty of 0 and a missing one read the same: "Sin
  // penalidades en el período."
  if (texto(informe?.penalidades)) return texto(informe?.penalidades);
  return penalidad ? `Penalidad aplicada en el período: ${f2(penalidad)}.` : "Sin penalidades en el período.";
}

/**
 * Rows come from the fixed list, not from the stored answers, so a check nobody marked still
 * appears, with a dash.
 */
const control = ({ checklist }: VistaSupervisor): string =>
  `<table><tbody>${CHECKLIST_SUPERVISOR.map(
    ({ clave, texto: comprobacion }) =>
      `<tr>${textos(comprobacion)}<td class="c">${checklist[clave] ? "Sí" : "—"}</td></tr>`,
  ).join("")}</tbody></table>`;
