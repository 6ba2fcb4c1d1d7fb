// Lo que falta o no cuadra en el presupuesto propio de un adicional.
import { FALTA_EL_PLAZO } from "@marevia/engine/compute/gastos-generales";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen } from "@marevia/shared/norma/regimen";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { clave, deCodigo, type Lectura, numero, proyectoDe, texto } from "../filas";
import { sinGravedad } from "../item-control";
import { listaDePrecios, recursosPactadosSinDeflactar } from "./presupuesto-adicional-precios";
import type { PartidaPropia, PresupuestoPropio } from "./presupuesto-adicional-tipos";
import { COD_SUBP } from "./subpresupuestos-filas";

/**
 * What every check of an adicional receives. The checks only read it and return their texts, so
 * estadosAdicional alone sets the order.
 */
export interface Revisado {
  sesion: Lectura;
  /** Ya calculado; le faltan sus observaciones. */
  propio: PresupuestoPropio;
  subp: FilaObra;
  /** Utilidad del contrato, como fracción del costo directo. */
  utContrato: number;
  /** La fila de Contrato de una partida. */
  contratada: (cod: string) => FilaObra | undefined;
}

/**
 * Titles and other rows do not count: n, enContrato and the approval checks must all use this
 * filter, or a title would keep the adicional from ever being complete.
 */
export const soloPartidas = (partidas: readonly PartidaPropia[]): PartidaPropia[] =>
  partidas.filter(({ tipo }) => tipo === "Partida");

/**
 * Accepts a missing row and answers false, so callers can pass the result of a lookup directly.
 */
export const esDelAdicional = (fila: FilaObra | undefined, doc: string): boolean =>
  fila?.origen === "Adicional" && clave(fila.doc) === clave(doc);

export const dondeGastos = (cod: string, desc: string): string =>
  `la pantalla Gastos generales, selector «Presupuesto» → «${desc ? `${cod} · ${desc}` : cod}» (cada línea que registre ahí queda con ese presupuesto)`;

/**
 * The first "Revisar" wins even if a notice comes earlier: with "Aviso: a" and "Revisar: b" the
 * result is "Revisar: b". Without one, the first text is used, and "OK" when there are none.
 */
export const estadoGeneral = (estados: readonly string[]): string =>
  estados.find(estado => estado.startsWith("Revisar")) ?? estados[0] ?? "OK";

/** En el orden en que se muestran. */
export const estadosAdicional = (c: Revisado): string[] => [
  ...estadosDocumento(c.propio),
  ...deGastos(c),
  ...deUtilidad(c),
  ...dePartidas(c),
  ...deCodigos(c),
  ...deAprobacion(c),
  ...deVersion(c),
  ...dePreciosPactados(c),
  ...deFormula(c),
];

/**
 * Also used for a deductivo, which skips the other checks. It returns a new array on each call,
 * and conDeductivo relies on that to append its own texts.
 */
export function estadosDocumento({ reg, cod, doc, tipo }: PresupuestoPropio): string[] {
  const estados: string[] = [];
  const registrado = texto(reg?.tipo);
  if (!reg)
    estados.push(
      `Revisar: registre el documento ${doc} en Documentos de modificación (tipo ${tipo}, resolución y fecha)`,
    );
  else if (registrado !== "" && registrado !== tipo)
    estados.push(
      `Revisar: el documento ${doc} es de tipo ${registrado} y el subpresupuesto, de tipo ${tipo}`,
    );
  if (!COD_SUBP.test(cod)) estados.push("Revisar: código de tres dígitos (002)");
  return estados;
}

/** Hasta aprobarlo: para eso hace falta el desagregado. */
export const MIENTRAS_TANTO = "; mientras tanto se estima con el % del contrato";

/**
 * Follows ggFuente: falling back on the contract's rate calls for review, a percentage of its own
 * is a notice, and a breakdown is reported only when the engine did not leave it "OK".
 */
function deGastos({ propio }: Revisado): string[] {
  const { gastos, ggFuente, ggPct, regimen, cod, desc } = propio;
  const donde = dondeGastos(cod, desc);
  const norma = cita(regimen, "RLGCP 196.1", "RLCE 205.9");
  if (ggFuente === "Contrato")
    return [
      `Revisar: registre el desagregado de los gastos generales fijos y variables propios del adicional en ${donde} (${norma})${MIENTRAS_TANTO}`,
    ];
  if (ggFuente === "Porcentaje")
    return [
      `Aviso: el GG del adicional es un porcentaje (${porcentaje(ggPct)}); la norma pide el análisis de los gastos generales fijos y variables propios del adicional (${norma})`,
    ];
  if (!gastos || gastos.estado === "OK") return [];
  // The hint about the term is added only if some line was left waiting for it; other problems
  // would not be solved by registering it.
  const sinPlazo = gastos.filas.some(({ est }) => est === FALTA_EL_PLAZO);
  const plazo = sinPlazo ? "; registre el plazo del adicional (días) en Documentos de modificación" : "";
  return [`Revisar: gastos generales del adicional (en ${donde}): ${sinGravedad(gastos.estado)}${plazo}`];
}

function deUtilidad({ propio: { regimen }, subp, utContrato }: Revisado): string[] {
  // Under the private regime the own utility is the one applied, so there is nothing to report.
  // Elsewhere it was ignored in the calculation, and the notice appears only if it differs from
  // the contract's by more than 1e-9.
  const propia = numero(subp.ut_pct);
  if (claveRegimen(regimen) === "Privado" || propia === null || Math.abs(propia - utContrato) <= 1e-9)
    return [];
  return [
    `Aviso: el adicional lleva la utilidad del presupuesto ofertado (${porcentaje(utContrato)}), no la del subpresupuesto (${cita(regimen, "RLGCP 196.1", "RLCE 205.9")})`,
  ];
}

function dePartidas({ propio: { n, cod, partidas } }: Revisado): string[] {
  const vacio =
    n === 0
      ? [
          `Revisar: registre las partidas del adicional en Partidas y APU con el subpresupuesto ${cod} (con su APU y su metrado)`,
        ]
      : [];
  // An empty est means there is no engine observation to show. The code identifies the partida, or
  // the item if it has no code.
  const observadas = partidas.filter(({ est }) => est !== "" && est !== "OK");
  return [...vacio, ...observadas.map(p => `Revisar: ${p.cod || p.item}: ${sinGravedad(p.est)}`)];
}

/**
 * A partida can give up to two texts: its code is used by another subpresupuesto, or it is in
 * Contrato under something other than this adicional. Approved partidas are in Contrato too, which
 * is why esDelAdicional exempts them from the second.
 */
function deCodigos({ sesion, propio: { partidas, cod, doc }, contratada }: Revisado): string[] {
  const todas = sesion.db.listado("partidas");
  return soloPartidas(partidas).flatMap(partida => {
    const estados: string[] = [];
    if (deCodigo(todas, "cod", partida.cod).some(fila => clave(fila.subp) !== clave(cod)))
      estados.push(
        `Revisar: el código ${partida.cod} ya existe en el presupuesto: use un código nuevo para la partida del adicional`,
      );
    const fila = contratada(partida.cod);
    if (fila && !esDelAdicional(fila, doc)) {
      const documento = texto(fila.doc);
      estados.push(
        `Revisar: el código ${partida.cod} ya está en Contrato (${texto(fila.origen) || "Base"}${documento && ` · ${documento}`})`,
      );
    }
    return estados;
  });
}

/**
 * deAprobacion writes this phrase and cambioTrasAprobar searches for it among the finished texts.
 * Both must keep using the constant, or the change would no longer be found.
 */
const CAMBIO_APROBADO = "el presupuesto del adicional cambió después de aprobarlo";

/** Lo que su expediente debe decir cuando ya no son los montos que se aprobaron; vacío si lo son. */
export const cambioTrasAprobar = ({ estados }: Pick<PresupuestoPropio, "estados">): string =>
  sinGravedad(estados.find(estado => estado.includes(CAMBIO_APROBADO)) ?? "");

function deAprobacion({ sesion, propio, contratada }: Revisado): string[] {
  const { n, enContrato, aprobado, doc, gg, reg } = propio;
  // Before full approval only a partial one is reported: 2 of 5 partidas in Contrato gives a text,
  // 0 of 5 gives none. The comparisons below need all of them in Contrato.
  if (!aprobado)
    return enContrato > 0
      ? [
          `Revisar: ${enContrato} de ${n} partidas del adicional están en Contrato: apruebe el adicional completo`,
        ]
      : [];
  const aprobadas = new Map<string, number>();
  for (const fila of sesion.db.listado("modificaciones")) {
    if (fila.tipo !== "Adicional" || clave(fila.doc) !== clave(doc)) continue;
    // A partida may have several modification rows under the same document, so quantities add up:
    // 10 and 5 are compared as 15 with the current quantity.
    aprobadas.set(clave(fila.par), (aprobadas.get(clave(fila.par)) ?? 0) + (numero(fila.cant) ?? 0));
  }
  const cambiadas = soloPartidas(propio.partidas).filter(({ cod, pu, met }) => {
    const contratado = numero(contratada(cod)?.pu) ?? 0;
    const cantidad = aprobadas.get(clave(cod)) ?? 0;
    // The tolerances absorb rounding: a PU of 12.50 against 12.504 passes, while 12.51 is
    // reported. Missing figures count as 0, so a partida without an approved quantity is reported
    // as soon as it has one of its own.
    return Math.abs(contratado - (pu ?? 0)) > 0.005 || Math.abs(cantidad - (met ?? 0)) > 1e-6;
  });
  const estados: string[] = [];
  if (cambiadas.length > 0)
    estados.push(
      `Revisar: ${CAMBIO_APROBADO} (${cambiadas.map(({ cod }) => cod).join(", ")}): el contrato conserva el PU y el metrado aprobados`,
    );
  // Without a registered amount there is nothing to compare with, and null must not be read as 0.
  const ggAprobado = numero(reg?.gg_monto);
  if (ggAprobado !== null && Math.abs(ggAprobado - (gg ?? 0)) > 0.005)
    estados.push(
      `Revisar: el GG del adicional (${f2(gg)}) no es el aprobado en Documentos de modificación (${f2(ggAprobado)})`,
    );
  return estados;
}

/**
 * Only the exact text "2" passes; a blank version is treated like version 1.
 */
const deVersion = ({ sesion }: Revisado): string[] =>
  proyectoDe(sesion)?.version_calculo === "2"
    ? []
    : [
        "Revisar: en la versión de cálculo 1 el adicional se valoriza con el GG y la fórmula del contrato: migre la obra a la versión 2 (Proyecto) para aprobarlo con su presupuesto propio",
      ];

/**
 * Searches by the codes of its partidas, titles excluded, and gathers the prices found into a
 * single text.
 */
function dePreciosPactados({ sesion, propio }: Revisado): string[] {
  const codigos = new Set(soloPartidas(propio.partidas).map(({ cod }) => clave(cod)));
  const precios = recursosPactadosSinDeflactar(sesion, codigos);
  if (precios.length === 0) return [];
  return [
    `Revisar: precios pactados con fecha posterior al presupuesto base (${fechaPe(proyectoDe(sesion)?.fecha_ppto)}) sin deflactar en ${listaDePrecios(precios)}: defláctelos al mes del presupuesto base con P_base = P_pactado × (Io / Ip) para no duplicar el reajuste (Opiniones OSCE 087-2019/DTN y 007-2024/DTN; D.S. 011-79-VC, art. 2)`,
  ];
}

function deFormula({ sesion, propio: { formulaRegistrada, regimen } }: Revisado): string[] {
  const reajustado = proyectoDe(sesion)?.reaj === "Sí";
  // Applies only to contracts marked as adjustable. Registered monomials whose coefficients are
  // all blank or 0 count as having no formula; one positive coefficient is enough to silence the
  // notice.
  if (!reajustado || formulaRegistrada.some(({ coef }) => (numero(coef) ?? 0) > 0)) return [];
  return [
    `Aviso: el adicional no tiene fórmula polinómica propia: se reajustaría con la del contrato (${cita(regimen, "RLGCP 209.2", "RLCE 38.4; D.S. 011-79-VC, art. 4")}). Use «Proponer fórmula del adicional»`,
  ];
}
