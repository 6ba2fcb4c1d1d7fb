// Campos del proyecto que se completan solos al elegir el régimen o el tipo de cliente.
import { ofertaDelContrato } from "@marevia/engine/compute/oferta";
import { texto } from "@marevia/shared/base/leer";
import { RET_MODO_GARANTIA } from "@marevia/shared/catalogo";
import { PIE_POR_SUBPRESUPUESTO } from "@marevia/shared/catalogo/rotulos";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import type { ObraDb } from "../filas/obra-db";
import { periodosCerrados } from "./reglas";
import type { AvisoCampo, FilaLimpia } from "./validar-filas";

type Fila = Readonly<Record<string, unknown>>;
type CampoDefecto = "modif_val" | "mgg_reaj" | "ret_modo";
const PORCENTAJE = "Porcentaje de cada pago";

/**
 * A rate that is missing, zero or not a number counts as no retention.
 */
const conRetencion = (fila: Fila): boolean => typeof fila.ret === "number" && fila.ret > 0;

/**
 * Gives the value each field takes under a regime, with null meaning empty. It depends on the
 * project too: Ley 30225 with a 0.1 retention and calculation version 2 yields the guarantee mode,
 * but without the retention it yields the percentage.
 */
function defectosPorRegimen(regimen: string, proyecto: Fila): Record<CampoDefecto, string | null> {
  const publico = regimen === "Ley 32069" || regimen === "Ley 30225";
  const garantia = publico && conRetencion(proyecto) && texto(proyecto.version_calculo) === "2";
  return {
    modif_val: publico ? "Independiente" : null,
    mgg_reaj: regimen === "Ley 32069" ? "Con K del mes del gasto al de pago" : null,
    ret_modo: garantia ? RET_MODO_GARANTIA : PORCENTAJE,
  };
}
const CAMPOS_DEFECTO_REGIMEN: readonly CampoDefecto[] = ["modif_val", "mgg_reaj", "ret_modo"];

/**
 * Explains the new value for the notice. For the first two fields an empty value means the
 * criterion was removed; the retention mode is compared with the guarantee, so any other value
 * reads as a percentage of each payment.
 */
function textoDefecto(campo: CampoDefecto, valor: string | null, regimen: string): string {
  const ley30225 = regimen === "Ley 30225";
  switch (campo) {
    case "modif_val":
      return valor
        ? `las modificaciones se valorizan en forma independiente (${ley30225 ? "RLCE 205.14: «valorizaciones adicionales»" : "RLGCP 210.1"})`
        : "las modificaciones sin el criterio de la Ley 32069 ni de la Ley 30225 (vacío: con la obra principal)";
    case "mgg_reaj":
      return valor
        ? "los mayores gastos generales y costos directos acreditados se reajustan con K del mes del gasto al de pago"
        : "los mayores gastos generales sin el reajuste de la Ley 32069 (no aplica en este régimen)";
    case "ret_modo":
      if (valor !== RET_MODO_GARANTIA) {
        return "la retención es un porcentaje de cada pago (la garantía prorrateada es de la Ley 32069 y de la Ley 30225)";
      }
      return ley30225
        ? "la retención es la garantía de fiel cumplimiento de la MYPE (10 % del contrato original), prorrateada en la primera mitad del número total de pagos (RLCE 149.4 y 149.5)"
        : "la retención es la garantía de fiel cumplimiento prorrateada en la primera mitad de los pagos (Ley 32069, art. 61.8; RLGCP 114.2)";
  }
}

/** Solo antes de que haya contrato o cierres, y sin cambiar lo que el usuario eligió. */
export function defectosDeRegimen(db: ObraDb, filas: readonly FilaLimpia[]): AvisoCampo[] {
  if (filas.length === 0 || db.contar("contrato") > 0 || periodosCerrados(db).size > 0) return [];
  const antes: Fila = db.obtener("proyecto", "proyecto") ?? {};
  const regimenPrevio = texto(antes.regimen);
  // The defaults of the saved state are the reference for telling an automatic value from one the
  // user chose.
  const previos = defectosPorRegimen(regimenPrevio, antes);
  return filas.flatMap(fila => {
    // The edit goes on top of the saved project, so a retention that arrives without a regime is
    // judged with the stored regime.
    const despues = { ...antes, ...fila };
    const regimen = texto(despues.regimen);
    const nuevos = defectosPorRegimen(regimen, despues);
    const descripciones: string[] = [];
    for (const campo of CAMPOS_DEFECTO_REGIMEN) {
      // With the regime unchanged, only a default that moved goes on. Adding a 0.1 retention under
      // Ley 32069 changes the retention mode but does not fill an empty modif_val.
      const [guardado, nuevo] = [texto(antes[campo]), nuevos[campo]];
      // Una edición que no toca el régimen no rellena lo que estaba vacío.
      if (regimen === regimenPrevio && nuevo === previos[campo]) continue;
      // A stored value counts as chosen only if it is neither empty nor the old default.
      // "Conjunta" under Ley 32069 is kept, while "Independiente" can be replaced.
      const elegido = guardado !== "" && guardado !== texto(previos[campo]);
      // A field present in the edit wins even when its value is null, which is why the test is for
      // the key and not for the content.
      if (Object.hasOwn(fila, campo) || elegido || guardado === texto(nuevo)) continue;
      fila[campo] = nuevo;
      // Without a retention the percentage mode has no effect worth announcing under either law,
      // so the field is set without a message.
      const sinRetencion = nuevo === PORCENTAJE && regimen.startsWith("Ley ") && !conRetencion(despues);
      if (!sinRetencion) descripciones.push(textoDefecto(campo, nuevo, regimen));
    }
    if (descripciones.length === 0) return [];
    const mensaje = `${regimen || "Sin régimen"}: ${descripciones.join("; ")}. Puede cambiarlo en Proyecto.`;
    return [{ id: "proyecto", campo: "Régimen", mensaje }];
  });
}

/** El cálculo no dice que es esto lo que falta. */
export const sinMoneda = (filas: readonly FilaLimpia[]): AvisoCampo[] =>
  filas.some(fila => "moneda" in fila && !texto(fila.moneda))
    ? [{ id: "proyecto", campo: "Moneda", mensaje: "Elija una: sin moneda la obra no se valoriza." }]
    : [];

/** Los índices base de la fórmula son los de «Costo al»; de la fecha anterior, el reajuste sería otro. */
export function indicesDeOtraFecha(db: ObraDb, filas: readonly FilaLimpia[]): AvisoCampo[] {
  // Only year and month count: "2026-01-31" becomes "2026-01", so moving the day within a month
  // gives no notice.
  const previo = texto(db.obtener("proyecto", "proyecto")?.fecha_ppto).slice(0, 7);
  const nuevo = texto(filas.find(fila => "fecha_ppto" in fila)?.fecha_ppto).slice(0, 7);
  if (!previo || !nuevo || previo === nuevo) return [];
  if (!db.listado("reajuste_monomio").some(({ io }) => typeof io === "number")) return [];
  // Turns "2026-01" into "01/2026" for the message.
  const [de, a] = [previo, nuevo].map(mes => mes.split("-").reverse().join("/"));
  const mensaje = `Los índices base (Io) de Reajuste siguen siendo los de ${de}. Ponga ahí los de ${a}.`;
  return [{ id: "proyecto", campo: "Fecha del presupuesto («Costo al»)", mensaje }];
}

const TASAS = { gg: "Gastos generales", ut: "Utilidad" } as const;

/** El monto firmado no cambia porque cambie el expediente, y sin oferta los dos usan la misma tasa. */
export function tasasDelContrato(db: ObraDb, filas: readonly FilaLimpia[]): AvisoCampo[] {
  const antes = db.obtener("proyecto", "proyecto");
  // Additional works do not count here; at least one approved row from another origin is needed.
  const aprobado = db.listado("contrato").some(f => f.estado === "Aprobado" && f.origen !== "Adicional");
  if (!antes || !aprobado || periodosCerrados(db).size > 0) return [];
  // The warning holds only while the contract takes its rates from the project, so it stops when
  // an offer is found or when the footer is set per subbudget.
  if (ofertaDelContrato(antes, [{ mbase: 1 }]) || antes.pie_modo === PIE_POR_SUBPRESUPUESTO) return [];
  // A rate that was null before is being filled in for the first time, so it is not reported. The
  // previous value is also needed for the message below.
  const cambian = (["gg", "ut"] as const).filter(campo =>
    filas.some(fila => campo in fila && antes[campo] !== null && fila[campo] !== antes[campo]),
  );
  return cambian.map(campo => ({
    id: "proyecto",
    campo: TASAS[campo],
    mensaje: `El contrato ya aprobado usa esta tasa, porque no tiene una oferta registrada: su monto también cambió. Si se firmó con ${porcentaje(Number(antes[campo]), 0, 2)}, deshágalo con Ctrl+Z.`,
  }));
}

/** Sin contrato no hay ampliaciones: el plazo vigente y el del expediente son el mismo, y se escribe una vez. */
export function plazoDelExpediente(db: ObraDb, filas: readonly FilaLimpia[]): void {
  const antes: Fila = db.obtener("proyecto", "proyecto") ?? {};
  // The strict comparison also lets two nulls through, so a cleared term still fills both. With 90
  // and 60 they are already separate and nothing is copied.
  if (antes.plazo_orig !== antes.plazo || db.contar("contrato") > 0) return;
  for (const fila of filas) {
    // Each row copies whichever term it brings into the one it lacks, so 120 in plazo also sets
    // plazo_orig to 120. A row that brings both is left as written.
    if ("plazo" in fila && !("plazo_orig" in fila)) fila.plazo_orig = fila.plazo;
    else if ("plazo_orig" in fila && !("plazo" in fila)) fila.plazo = fila.plazo_orig;
  }
}

const TRIBUTOS_POR_CLIENTE: Readonly<Record<string, { comprobante: string; ret_igv?: string }>> = {
  "Entidad pública": { comprobante: "Factura", ret_igv: "Sí" },
  "Empresa privada": { comprobante: "Factura" },
  "Persona natural": { comprobante: "Boleta de venta", ret_igv: "No" },
};

/** Completa el comprobante y la retención del cliente elegido; lo que puso el tipo anterior también cambia. */
export function preseleccionTributos(db: ObraDb, filas: readonly FilaLimpia[]): AvisoCampo[] {
  if (!filas.some(fila => Object.hasOwn(fila, "cliente_tipo")) || periodosCerrados(db).size > 0) return [];
  const antes: Fila = db.obtener("proyecto", "proyecto") ?? {};
  return filas.flatMap(fila => {
    const [previo, tipo] = [texto(antes.cliente_tipo), texto(fila.cliente_tipo)];
    // The own-property check keeps a text such as "constructor" from matching something inherited,
    // and makes the lookup of the new type below certain to succeed.
    if (tipo === previo || !Object.hasOwn(TRIBUTOS_POR_CLIENTE, tipo)) return [];
    const [puesto, nuevo] = [TRIBUTOS_POR_CLIENTE[previo], TRIBUTOS_POR_CLIENTE[tipo]!];
    const completar = (campo: "comprobante" | "ret_igv", rotulo: string): string[] => {
      // A type with no rule for the field yields null. Going from Entidad pública to Empresa
      // privada therefore clears an automatic "Sí", and the notice says it is left unchosen.
      const valor = nuevo[campo] ?? null;
      const guardado = texto(antes[campo]);
      // If the previous type is not in the table there is no automatic value to compare with, so
      // anything stored counts as the user's choice.
      const elegido = guardado !== "" && guardado !== puesto?.[campo];
      if (Object.hasOwn(fila, campo) || elegido || guardado === texto(valor)) return [];
      fila[campo] = valor;
      return [valor === null ? `${rotulo} sin elegir` : `${rotulo} «${valor}»`];
    };
    const puestos = [
      ...completar("comprobante", "comprobante"),
      ...completar("ret_igv", "agente de retención del IGV"),
    ];
    if (puestos.length === 0) return [];
    const mensaje = `Tipo de cliente «${tipo}»: se preseleccionó ${puestos.join(" y ")}. Confírmelo con su contador; puede cambiarlo en Proyecto.`;
    return [{ id: "proyecto", campo: "Tipo de cliente", mensaje }];
  });
}

/**
 * Con períodos cerrados ya no hay partidas nuevas del contrato original: la que se empieza a escribir es de un adicional.
 * La cantidad de estas está en Modificaciones; la base, vacía, dejaría el contrato sin cálculo.
 */
export function origenDeLaPartida(db: ObraDb, filas: readonly FilaLimpia[]): void {
  const conCierres = periodosCerrados(db).size > 0;
  for (const fila of filas) {
    // An id that finds no stored row is treated like a row without id: both are new.
    const guardada = fila.id ? db.obtener("contrato", fila.id) : null;
    // An origin written in the edit is respected, even with closed periods. This has to run before
    // the merge below, which must see the origin just assigned.
    if (conCierres && !guardada && !texto(fila.origen)) fila.origen = "Adicional";
    // Editing another field of a saved row, such as its description, must not touch its base
    // quantity.
    const escribeBase = !guardada || "cbase" in fila || "origen" in fila;
    const { origen, cbase } = { ...guardada, ...fila };
    // Only an empty base becomes 0. A new additional row with no base gets 0, while one that
    // brings 12, or had 12 stored when its origin changed, keeps 12.
    if (escribeBase && texto(origen) === "Adicional") fila.cbase = cbase ?? 0;
  }
}
