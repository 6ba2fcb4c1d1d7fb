// Lo que la Revisión y la pantalla dicen de los mayores gastos y costos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { cita, regimenDe } from "@marevia/shared/norma/regimen";
import { type Lectura, porId, proyectoDe, texto } from "../filas";
import { type ItemControl, informar, revisar, sinGravedad } from "../item-control";
import { cierresCerrados } from "../periodos-cerrados";
import { guardadosPorIdentidad } from "./mayores-cierre";
import { mesTexto } from "./mayores-meses";
import {
  AVISO_ASESOR,
  criterioReajusteMayores,
  intervencionDe,
  MGG_REAJ_KGASTO,
  MGG_REAJ_SIN,
  textoIntervencion,
} from "./mayores-reglas";
import {
  estadoDeHoy,
  motivoSinMayores,
  type ValorizacionMayor,
  valorizacionesMayores,
} from "./mayores-valorizaciones";
import { calculoMcd } from "./mcd";
import { calculoMgg } from "./mgg";
import { conAviso, conMayuscula, observados } from "./observar";

/**
 * Turns the calculated greater overheads and direct costs into review items and into the data the
 * screen shows. `controlesMayores` gathers the items: observed direct costs, then approved
 * valuations, then the economic intervention and the adjustment criterion. `vistaMayores` joins
 * the stored rows with their calculated amounts and states. Both take a valuation's state from
 * `estadoDeHoy`, so the review and the screen start from the same text. Several checks recognise a
 * case by how that text begins or ends, so rewording a state can silently change which items
 * appear.
 */
const PANTALLA = "Ampliaciones de plazo";
const NOMBRES = { MGG: "Mayores gastos generales", MCD: "Mayores costos directos" } as const;

/**
 * These gaps ask for a correction; a state with any other "Falta:" goes on to the general notice
 * check in `controlesDeValorizacion`.
 */
const POR_COMPLETAR = /^Falta: (fecha de aprobación|K|comprobantes con fecha)/;

/**
 * The first case that matches wins, so a valuation yields one item at most, and none when its
 * state carries no notice.
 */
function controlesDeValorizacion(v: ValorizacionMayor, est: string): ItemControl[] {
  const nombre = `${NOMBRES[v.tipo]} ${v.cod || "(sin N°)"}`;
  const { reajuste } = v;
  // The document is approved but its state grants nothing, so its amount is set against an
  // expected 0.
  if (est.startsWith("Sin mayores"))
    return [
      revisar(
        `${nombre}: aprobado, pero ${motivoSinMayores(est)}. Su valorización vale 0`,
        v.monto,
        0,
        PANTALLA,
      ),
    ];
  if (POR_COMPLETAR.test(est)) {
    // A missing K is solved in the adjustment screen; missing dates are completed where the
    // documents are entered.
    const donde = est.startsWith("Falta: K") ? "Reajuste" : PANTALLA;
    return [revisar(`${nombre}: ${est.replace("Falta: ", "falta ")}`, reajuste, "OK", donde)];
  }
  return conAviso(est) ? [informar(`${v.titulo}: ${sinGravedad(est)}`, reajuste, "—", PANTALLA)] : [];
}

/** Aprobada en un período cerrado que no la guardó: se reconstruye con los parámetros del cierre. */
const controlSinGuardar = ({ tipo, cod, per, tot }: ValorizacionMayor): ItemControl =>
  revisar(
    `${NOMBRES[tipo]} ${cod || "(sin N°)"}: el cierre del período ${per} no guardó esta valorización propia. Se reconstruye con los parámetros disponibles de ese cierre; coteje sus cifras e índices con el documento presentado antes de liquidar. Si queda un mes por cerrar, su cierre la guardará`,
    tot,
    "Documento presentado cotejado",
    PANTALLA,
  );

function controlesDeIntervencion(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  valorizaciones: readonly ValorizacionMayor[],
): ItemControl[] {
  const proyecto = proyectoDe(sesion);
  const intervencion = intervencionDe(proyecto);
  // Without a cause it cannot be known whether the contractor loses the right, so this single
  // request replaces the checks below.
  if (intervencion.intervenida && !intervencion.causa) {
    const norma = cita(proyecto, "RLGCP 208.3", "RLCE 204.1", "según el contrato");
    return [
      revisar(
        `La obra está intervenida económicamente y no se registró la causa: si es por incumplimiento del contratista, este pierde el derecho al reconocimiento de mayores gastos generales (${norma}). Registre en Proyecto la causa y la fecha de la intervención`,
        "Sin causa",
        "Causa registrada",
        "Proyecto",
      ),
    ];
  }
  // From here on the intervention is due to the contractor's breach; with any other registered
  // cause there is nothing to report.
  if (!intervencion.incumplimiento) return [];
  const consecuencia = textoIntervencion(proyecto, intervencion);
  const estados = new Map(sesion.db.listado("mgg").map(({ id, estado }) => [id, estado]));
  // Documents not yet approved whose state ends with exactly the text of `textoIntervencion`. The
  // approval state is read from the table, through the map above, and the calculation supplies the
  // ending.
  const porAprobar = calculoMgg(sesion, hoy, r).filter(
    ({ id, est }) => estados.get(id) !== "Aprobado" && est.endsWith(consecuencia),
  );
  // Direct costs are not blocked by the intervention. They are gathered into one item that lists
  // their numbers and asks for a legal opinion.
  const directos = valorizaciones.filter(({ tipo, numero }) => tipo === "MCD" && numero !== null);
  return [
    ...porAprobar.map(({ cod }) =>
      informar(`${NOMBRES.MGG} ${cod}: ${consecuencia}; no se puede aprobar`, 0, 0, PANTALLA),
    ),
    ...(directos.length > 0
      ? [
          revisar(
            `${conMayuscula(consecuencia)}, «indemnización o similar». Confirme con su asesor legal si alcanza a los mayores costos directos ${directos.map(({ cod }) => cod).join(", ")}, que el programa sigue valorizando`,
            directos.length,
            "—",
            PANTALLA,
          ),
        ]
      : []),
  ];
}

function controlDelCriterio(sesion: Lectura): ItemControl[] {
  const proyecto = proyectoDe(sesion);
  const [regimen, valor] = [regimenDe(proyecto), texto(proyecto?.mgg_reaj)];
  // An empty regime is treated like Ley 32069. An unset criterion is reported because it values
  // without adjustment, and choosing that same option explicitly is what clears the item.
  if ((regimen === "Ley 32069" || regimen === "") && !valor)
    return [
      revisar(
        `Los mayores gastos generales y costos directos acreditados se valorizan sin reajuste (criterio anterior). El RLGCP 201.2 dice que «contemplan el reconocimiento de reajustes»: las obras nuevas usan «${MGG_REAJ_KGASTO}» (cada comprobante × K del mes de pago ÷ K del mes del gasto, con la fórmula del contrato). Elija el criterio en Proyecto → Reajuste («Sin reajuste (montos acreditados)» confirma el actual); con períodos cerrados, el cambio se registra con «Cambios contractuales…». ${AVISO_ASESOR}`,
        "Vacío",
        "Criterio elegido",
        "Proyecto",
      ),
    ];
  // Under Ley 30225 an empty criterion or "no adjustment" raises nothing; another choice is
  // reported as having no effect.
  if (regimen === "Ley 30225" && valor && valor !== MGG_REAJ_SIN)
    return [
      informar(
        `«${valor}» no se aplica en la Ley 30225: el gasto general variable diario ya se actualiza con Ip/Io (RLCE 200) y los costos directos se pagan acreditados (RLCE 199.2)`,
        valor,
        "No aplica",
        "Proyecto",
      ),
    ];
  return [];
}

export function controlesMayores(sesion: Lectura, r: ResultadoMotor, hoy: string): ItemControl[] {
  const valorizaciones = valorizacionesMayores(sesion, r, hoy);
  const aprobadas = valorizaciones.filter(({ estado }) => estado === "Aprobado");
  const cerrados = cierresCerrados(sesion);
  const guardadas = guardadosPorIdentidad(sesion, "valorizaciones");
  // Four conditions together: the valuation has a period, that period is closed, there is an
  // amount, and no closing stored its key. An open period gives no item, since its closing has yet
  // to store anything.
  const sinGuardar = ({ per, clave, monto }: ValorizacionMayor) =>
    per !== null && cerrados.has(per) && monto !== null && !guardadas.has(clave);
  // With no rows in either table, the intervention and criterion checks are skipped, so a project
  // without these documents is not asked to choose.
  const registrados = sesion.db.contar("mgg") + sesion.db.contar("mcd") > 0;
  // An approved valuation can give two items, one for not being stored at closing and another for
  // its current state.
  return [
    ...observados(NOMBRES.MCD, PANTALLA, calculoMcd(sesion, hoy), ({ monto }) => monto, conAviso),
    ...aprobadas.flatMap(v => [
      ...(sinGuardar(v) ? [controlSinGuardar(v)] : []),
      ...controlesDeValorizacion(v, estadoDeHoy(sesion, r, v)),
    ]),
    ...(registrados ? controlesDeIntervencion(sesion, r, hoy, valorizaciones) : []),
    ...(registrados ? controlDelCriterio(sesion) : []),
  ];
}

export function vistaMayores(sesion: Lectura, r: ResultadoMotor, hoy: string) {
  const { db } = sesion;
  const proyecto = proyectoDe(sesion);
  const calculados = calculoMcd(sesion, hoy);
  const documentos = porId(calculados);
  // Vouchers are indexed from inside their calculated documents, so one whose document does not
  // exist is missing here and gets the "sin documento MCD" state below.
  const comprobantes = porId(calculados.flatMap(m => m.comprobantes));
  const intervencion = intervencionDe(proyecto);
  const { rotulo, texto: explicacion } = criterioReajusteMayores(proyecto);
  return {
    mcd: db.listado("mcd").map(fila => {
      // Relies on `calculoMcd` returning an entry for each row of the table; a row without one
      // would throw here.
      const { acreditado, monto, est } = documentos.get(fila.id)!;
      // The stored row is spread first so that the calculated values prevail over fields with the
      // same name.
      return { ...fila, acreditado, valorizado: monto, est };
    }),
    mcdComprobantes: db.listado("mcd_comprobantes").map(fila => ({
      ...fila,
      est: comprobantes.get(fila.id)?.est ?? "Revisar: sin documento MCD",
    })),
    valMayores: valorizacionesMayores(sesion, r, hoy).map(v => ({
      id: v.clave,
      clave: v.clave,
      tipo: v.tipo,
      cod: v.cod,
      numero: v.numero,
      titulo: v.titulo,
      estado: v.estado,
      per: v.per,
      mesPago: mesTexto(v.mesPago),
      monto: v.monto,
      reajuste: v.reajuste,
      sub: v.sub,
      igv: v.igv,
      tot: v.tot,
      est: estadoDeHoy(sesion, r, v),
    })),
    criterioMayores: { rotulo, texto: explicacion },
    intervencion: intervencion.incumplimiento ? textoIntervencion(proyecto, intervencion) : null,
  };
}
