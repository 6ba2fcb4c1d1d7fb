// Lo que falta o no procede en cada documento de modificación.

import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen, regimenDe } from "@marevia/shared/norma/regimen";
import { revisionVersionRlce } from "@marevia/shared/norma/rlce";
import { clave, deCodigo, type Lectura, type Leible, leerProyecto, numero, texto } from "../filas";
import { plural } from "../item-control";
import {
  type ConFilas,
  type DocumentoModificacion,
  docDeFila,
  estaVigente,
  filaCuenta,
  type RegistroDocumento,
  signo,
} from "./incidencia-documentos";
import { fmtPctIncidencia, limites32069 } from "./incidencia-tramos";

type Obra = Leible<"proyecto">;

// ——— Por el nivel de aprobación que alcanza ———

export function hallazgosDelNivel(
  obra: Obra,
  { documento: { tipo, nivel, estado, aprobador }, registro }: ConFilas,
  acumulada: number,
): string[] {
  const pct = fmtPctIncidencia(acumulada);
  // Level 4 is reported in any state, drafts included, and replaces the finding for the lower
  // level.
  if (nivel === 4) return [`Revisar: la incidencia acumulada (${pct} %) supera el 50 %: ${aprobador}`];
  // Below level 3 there is nothing to point out, and a draft does not yet need the authorisation.
  if (nivel !== 3 || estado === "Borrador") return [];
  if (tipo === "Adicional") return contraloria(obra, registro);
  if (regimenDe(obra) === "Ley 30225")
    return [
      "Revisar: la convocatoria es anterior al D.S. 162-2021-EF y la incidencia supera el 15 %; coteje la autorización aplicable con las bases y el contrato (RLCE 205.11 anterior)",
    ];
  // Only the second limit is used, the one that opens level 3; it depends on the project's
  // delivery system.
  const [, limite] = limites32069(texto(obra.entrega));
  return [
    `Revisar: con este mayor metrado la incidencia acumulada (${pct} %) pasa del ${limite} %: el supervisor lo autoriza dentro del límite de los adicionales (RLGCP 197.1), que en este tramo requieren la autorización previa de la Contraloría (Ley 32069, art. 64.3 b)`,
  ];
}

/**
 * Checks from the most conclusive to the least: a refusal, then any other outcome, then a pending
 * request, and finally no request at all. Only the pending request is softened to Aviso.
 */
function contraloria(obra: Obra, registro: RegistroDocumento | null): string[] {
  const norma = cita(obra, "Ley 32069, art. 64.3 b", "RLCE 206.1");
  const resultado = texto(registro?.cgr_res);
  if (resultado === "No autoriza")
    return [`Revisar: la Contraloría no autorizó el adicional: no se ejecuta ni se paga (${norma})`];
  // Any other result, or just the document reference, settles the matter and leaves nothing to
  // report.
  if (resultado || texto(registro?.cgr_doc)) return [];
  const solicitada = fechaPe(registro?.cgr_sol);
  return [
    solicitada
      ? `Aviso: autorización de la Contraloría solicitada el ${solicitada}: hasta su pronunciamiento (o el silencio positivo) las partidas del adicional no se valorizan (${norma})`
      : `Revisar: en este tramo se requiere la autorización previa de la Contraloría (${norma}): registre la solicitud y su pronunciamiento en Documentos de modificación; sin ella, las partidas del adicional no se valorizan`,
  ];
}

// ——— Por su trámite ———

export function hallazgosDelTramite(
  sesion: Lectura,
  evaluado: ConFilas,
  adicional: DocumentoModificacion | undefined,
): string[] {
  // adicional matters only for linked deductions. Reducción falls to the default and has no
  // procedure of its own to check.
  switch (evaluado.documento.tipo) {
    case "Deductivo vinculado":
      return delDeductivo(evaluado.documento, adicional);
    case "Mayor metrado":
      return delMayorMetrado(sesion, evaluado);
    case "Adicional":
      return delAdicional(sesion, evaluado);
    default:
      return [];
  }
}

function delDeductivo(
  { vinculado, fecha, estado }: DocumentoModificacion,
  adicional: DocumentoModificacion | undefined,
): string[] {
  // Each check needs the previous one to have passed, so at most one finding is returned: the
  // additional has to be chosen and present before its date or state can be read.
  if (!vinculado) return ["Revisar: elija el adicional al que se vincula el deductivo"];
  if (!adicional) return [`Revisar: el adicional ${vinculado} no está en Modificaciones`];
  // Both dates are required, otherwise an empty one would sort first and raise a false finding.
  // The same day is accepted.
  if (fecha && adicional.fecha && fecha < adicional.fecha)
    return [`Revisar: el deductivo vinculado está fechado antes que su adicional ${adicional.doc}`];
  // Only an approved deduction is questioned. An additional that is partly approved is not in
  // force, so it also triggers this.
  return estado === "Aprobado" && !estaVigente(adicional)
    ? [`Revisar: el adicional ${adicional.doc} no está aprobado: el deductivo vinculado no resta`]
    : [];
}

function delMayorMetrado(sesion: Lectura, { documento: { estado }, filas, registro }: ConFilas): string[] {
  const { proyecto, txt } = leerProyecto(sesion);
  // A null means there is nothing to say about the regulation version; otherwise its text opens
  // the list.
  const version = revisionVersionRlce(proyecto);
  const hallazgos = version === null ? [] : [version];
  if (estado !== "Borrador" && !texto(registro?.as_aut))
    hallazgos.push(
      "Revisar: falta el asiento de autorización del supervisor en el cuaderno (el mayor metrado se autoriza antes de ejecutarlo)",
    );
  if (filas.some(({ motivo_tipo }) => texto(motivo_tipo) === "Cambio de diseño"))
    hallazgos.push("Revisar: un cambio de diseño no es mayor metrado; tramítelo como adicional");
  if (estado === "Autorizado")
    hallazgos.push(
      `Aviso: autorizado por el supervisor: cuenta en la incidencia y se valoriza cuando se apruebe para pago (${cita(proyecto, "RLGCP 197.2", "RLCE 205.12")})`,
    );
  // Only a mixed scheme can hold lump-sum sub-budgets beside others, so the lookup by item is
  // skipped elsewhere. The findings gathered so far are still returned.
  if (txt("sistema") !== "Esquema mixto") return hallazgos;
  const { db } = sesion;
  for (const { par } of filas) {
    // Goes from the row to its contract item and from there to the sub-budget, whose own system
    // decides. Each offending row adds its finding, so an item repeated in the document is
    // reported again.
    const partida = deCodigo(db.listado("contrato"), "cod", par)[0];
    const subp = deCodigo(db.listado("subpresupuestos"), "cod", partida?.subp)[0];
    if (texto(subp?.sistema) === "Suma alzada")
      hallazgos.push(
        `Revisar: la partida ${texto(par)} es del subpresupuesto ${clave(partida?.subp)}, a suma alzada: no admite mayores metrados (${cita(proyecto, "RLGCP 197.1", "RLCE 205.10")})`,
      );
  }
  return hallazgos;
}

function delAdicional(sesion: Lectura, { documento, registro }: ConFilas): string[] {
  const { proyecto } = leerProyecto(sesion);
  const hallazgos: string[] = [];
  const resolucion = texto(registro?.res_fecha);
  // Without a resolution date there is nothing to compare with, and emergency additionals are the
  // exception to prior approval.
  if (resolucion && texto(registro?.causal) !== "Emergencia") {
    // Strictly before: progress dated on the day of the resolution does not count.
    const n = avancesSinAdicional(sesion, documento.doc).filter(
      ({ fecha }) => texto(fecha) < resolucion,
    ).length;
    // claveRegimen reduces the project to one of these three keys, so a new regime needs its own
    // entry here.
    const regla = {
      "Ley 32069":
        ": está prohibida la aprobación de prestaciones adicionales en vía de regularización (RLGCP 194.3, modificado por el D.S. 001-2026-EF); la excepción es el adicional de emergencia (RLGCP 194.4)",
      "Ley 30225": ": el adicional solo se ejecuta con la resolución previa que lo aprueba (RLCE 205.1)",
      Privado: " (según contrato)",
    }[claveRegimen(proyecto)];
    if (n > 0)
      hallazgos.push(
        `Revisar: ${n} avance${plural(n)} aprobado${plural(n)} antes de la resolución del adicional${regla}`,
      );
  }
  // documentosDe reads only the last register entry, so overheads written in the earlier ones
  // never reach the total. Entries with a blank or zero gg_monto are ignored, as they lose
  // nothing.
  const conGastos = deCodigo(sesion.db.listado("modif_docs"), "cod", documento.doc).filter(d => d.gg_monto);
  if (conGastos.length > 1)
    hallazgos.push(
      `Revisar: está ${conGastos.length} veces en Documentos de modificación y solo se paga el gasto general de una; si son dos resoluciones, deje una sola fila con la suma`,
    );
  if (documento.ggEstimado)
    hallazgos.push("Aviso: GG del adicional estimado con el % del contrato; registre su GG propio (monto)");
  return hallazgos;
}

/**
 * Absorbs floating-point noise in the running sum: 0.1 + 0.2 gives 0.30000000000000004 and would
 * otherwise exceed 0.3.
 */
const MARGEN = 1e-6;
const porFecha = (a: { fecha: unknown }, b: { fecha: unknown }): number =>
  texto(a.fecha).localeCompare(texto(b.fecha));

/** Los avances aprobados que ejecutan lo que solo ese adicional agrega al contrato, por fecha. */
export function avancesSinAdicional({ db }: Lectura, doc: string) {
  // Takes anything with doc and num and compares by clave, the same key documentosDe groups by.
  const delDocumento = (fila: Parameters<typeof docDeFila>[0]) => clave(docDeFila(fila)) === clave(doc);
  const modificaciones = db.listado("modificaciones");
  // The Set keeps an item that appears in several rows from returning its progress twice.
  const partidas = new Set(
    modificaciones.filter(m => texto(m.tipo) === "Adicional" && delDocumento(m)).map(({ par }) => clave(par)),
  );
  return [...partidas]
    .flatMap(par => {
      // Date order is essential: the running sum below attributes the first quantities to the
      // contract and the later ones to the additional.
      const avances = deCodigo(db.listado("avances"), "par", par)
        .filter(({ estado, cant }) => texto(estado) === "Aprobado" && numero(cant) !== null)
        .toSorted(porFecha);
      const partida = deCodigo(db.listado("contrato"), "cod", par)[0];
      // The item exists only because of an additional, so there is no original quantity to use up
      // first and all its progress is returned.
      if (texto(partida?.origen) === "Adicional") return avances;
      const deOtros = deCodigo(modificaciones, "par", par).filter(m => filaCuenta(m) && !delDocumento(m));
      // Quantity available without this additional: the original plus what other documents in
      // force add or remove. With a cbase of 100, another additional of 20 and a deduction of 10,
      // it is 110.
      const sinEl = deOtros.reduce((s, m) => s + signo(m.tipo) * (m.cant ?? 0), partida?.cbase ?? 0);
      let acumulado = 0;
      // The filter carries state between calls. Against 110, progress of 60, 45 and 10 accumulates
      // to 60, 105 and 115, so only the third is returned. The entry that crosses the limit comes
      // back whole, not split.
      return avances.filter(({ cant }) => {
        acumulado += cant ?? 0;
        return acumulado > sinEl + MARGEN;
      });
    })
    .toSorted(porFecha);
}
