// Los adicionales, los deductivos y el plazo, a la fecha del informe.

import { DIFERENCIA_REDONDEO, esRedondeo } from "@marevia/shared/base/centimos";
import { r2 } from "@marevia/shared/base/round";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { plazoCalculado } from "../../../servicios/contrato/ampliaciones-plazos";
import { incidenciaModificaciones } from "../../../servicios/contrato/incidencia";
import { fmtPctIncidencia } from "../../../servicios/contrato/incidencia-tramos";
import { numero, porId, texto } from "../../../servicios/filas";
import { type BloqueInforme, dinero, num, type Par, type TablaInforme } from "../bloques";
import type { Contexto } from "../contexto";
import { enDias, filasTermino } from "./datos-generales";

/**
 * Changes the printed label and nothing else. Comparisons must keep using the stored type, as the
 * state column in registradas does.
 */
const tipoLegible = (tipo: string): string =>
  tipo === "Deductivo vinculante" ? "Deductivo vinculado" : tipo;

/**
 * Lists every stored modification, whatever its state. The texts and quantity come from the
 * database row, and the amount from the engine's row with the same id.
 */
function registradas({ contractual, r, simbolo }: Contexto): TablaInforme {
  const calculadas = porId(r.modificaciones.filas);
  return {
    tipo: "tabla",
    titulo: "Adicionales, mayores metrados y deductivos",
    columnas: [
      { t: "N°", ancho: 38 },
      { t: "Tipo", ancho: 70 },
      { t: "Partida", ancho: 48 },
      { t: "Cantidad", num: true, ancho: 46 },
      { t: `Monto CD (${simbolo})`, num: true, ancho: 56 },
      { t: "Documento" },
      { t: "Fecha", ancho: 54 },
      { t: "Estado", ancho: 52 },
      { t: "Motivo" },
    ],
    filas: contractual.db.listado("modificaciones").map(fila => {
      // Both are read once because the state column depends on the pair: an approved "Mayor
      // metrado" is shown as "Aprobado para pago", and any other combination shows its state as
      // stored.
      const [tipo, estado] = [texto(fila.tipo), texto(fila.estado)];
      // May be undefined when the engine has no row for this id; the amount is then passed to num
      // as undefined instead of failing.
      const calculada = calculadas.get(fila.id) as (typeof r.modificaciones.filas)[number] | undefined;
      return [
        texto(fila.num),
        tipoLegible(tipo),
        texto(fila.par),
        num(fila.cant),
        num(calculada?.monto),
        texto(fila.doc),
        fechaPe(fila.fecha),
        tipo === "Mayor metrado" && estado === "Aprobado" ? "Aprobado para pago" : estado,
        texto(fila.motivo),
      ];
    }),
    vacio: "Sin adicionales ni deductivos registrados.",
  };
}

/**
 * A null percentage becomes a bare dash, so no "%" is printed after it.
 */
const porciento = (pct: number | null): string => (pct === null ? "—" : `${fmtPctIncidencia(pct)} %`);
/**
 * Documents in any other state do not get a "Si se aprobara" line.
 */
const EN_TRAMITE = new Set(["Borrador", "Parcial"]);

/**
 * Builds the percentage lines in reading order: the accumulated incidence, its approval tier if
 * there is one, one line for each pending document, and the reductions. Public contracts name the
 * tier and who approves it; the rest say "Según contrato".
 */
function incidencia({ contractual, r, proyecto }: Contexto): Par[] {
  const { pctExacto, tramo, aprobador, reducciones, docs } = incidenciaModificaciones(contractual, r);
  const publica = esPublico(proyecto);
  const nivel = (n: { tramo: string; aprobador: string }) => `${n.tramo}: ${n.aprobador}`;
  // Empty for a contract that is not public. It is joined to the reductions figure when there is
  // one, so a dash never carries a limit.
  const tope = publica
    ? ` (tope 25 %, ${cita(proyecto, "Ley 32069, art. 64.1; RLGCP 109.1", "RLCE 157.2")})`
    : "";
  const enTramite = docs.flatMap((d): Par[] => {
    // Any type other than these two leaves an empty string, which makes the next line drop the
    // document.
    const que =
      d.tipo === "Adicional" ? "el adicional" : d.tipo === "Mayor metrado" ? "el mayor metrado" : "";
    if (!que || !EN_TRAMITE.has(d.estado) || d.acumulada === null) return [];
    const quien = publica ? ` · ${nivel(d)}` : "";
    return [[`Si se aprobara ${que} en trámite ${d.doc}`, `${porciento(d.acumuladaExacta)}${quien}`]];
  });
  return [
    [
      conImpuesto(
        "Incidencia acumulada (adicionales y mayores metrados menos deductivos vinculados, sobre el contrato original con IGV)",
      ),
      porciento(pctExacto),
    ],
    ...(tramo
      ? [
          [
            "Tramo de aprobación de la incidencia acumulada",
            publica ? nivel({ tramo, aprobador }) : "Según contrato",
          ] as const,
        ]
      : []),
    ...enTramite,
    [
      conImpuesto("Reducciones (deductivos no vinculados) sobre el contrato original con IGV"),
      reducciones.pctExacto === null ? "—" : porciento(reducciones.pctExacto) + tope,
    ],
  ];
}

/**
 * Compares the two stored terms with the approved changes. With 90 days originally, 120 in force,
 * 20 of extensions and no reductions, the difference is 30 against 20, so the extensions line
 * gains a note saying the term differs by 30 days.
 */
function plazo(c: Contexto): Par[] {
  const [original, vigente] = [c.num("plazo_orig"), c.num("plazo")];
  const { ampliaciones, reducciones } = plazoCalculado(c.contractual, c.opciones.fecha);
  // Null when either term is absent: there is nothing to compare, so no note is added.
  const diferencia = original === null || vigente === null ? null : vigente - original;
  const difiere =
    diferencia === null || diferencia === ampliaciones - reducciones
      ? ""
      : ` (el plazo vigente difiere del original en ${diferencia} días: regístrelas en Ampliaciones de plazo)`;
  return [
    ["Plazo original", enDias(original)],
    ["Plazo vigente", enDias(vigente)],
    ["Ampliaciones de plazo aprobadas", enDias(ampliaciones) + difiere],
    ...filasTermino(c),
  ];
}

/** El monto de una partida se redondea entero: al cambiar su metrado puede crecer un céntimo más o menos. */
function aumentoDelContrato({ r, simbolo }: Contexto): Par[] {
  // Explains a small gap between the net of modifications and the real change in direct cost. With
  // 900.00 originally, 1000.01 in force and a net of 100.00, the increase is 100.01 and the
  // leftover 0.01. If esRedondeo accepts that leftover both lines are returned; otherwise none is.
  const { original, vigente } = r.presupuesto;
  const aumento = r2((numero(vigente.cd) ?? 0) - (numero(original.cd) ?? 0));
  // Rounded again because subtracting two decimal amounts can leave binary residue that would blur
  // the comparison.
  const redondeo = r2(aumento - (numero(r.modificaciones.neto) ?? 0));
  return esRedondeo(redondeo)
    ? [
        [DIFERENCIA_REDONDEO, dinero(simbolo, redondeo)],
        ["Aumento del costo directo del contrato", dinero(simbolo, aumento)],
      ]
    : [];
}

/**
 * The rounding lines come right after the net amount, so that net plus difference gives the
 * increase printed below them.
 */
export function modificaciones(c: Contexto): BloqueInforme[] {
  const { adicionales, deductivos, neto } = c.r.modificaciones;
  const montos: Par[] = [
    ["Adicionales y mayores metrados aprobados (CD)", dinero(c.simbolo, adicionales)],
    ["Deductivos aprobados (CD)", dinero(c.simbolo, deductivos)],
    ["Neto de modificaciones (CD)", dinero(c.simbolo, neto)],
    ...aumentoDelContrato(c),
  ];
  return [registradas(c), { tipo: "pares", filas: [...montos, ...incidencia(c), ...plazo(c)] }];
}
