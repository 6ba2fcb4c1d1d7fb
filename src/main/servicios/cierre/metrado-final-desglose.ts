// Lo que la liquidación paga o descuenta por el metrado final: la diferencia con lo que ya reconocieron las
// valorizaciones cerradas, con la utilidad pactada y su reajuste.
import { diferenciasPartesFinales } from "@marevia/engine/compute";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { clave, type Lectura, leerProyecto, porResultado } from "../filas";
import { tasasContrato } from "../presupuesto/presupuesto-adicional-entrada";
import { filasContratoSubp } from "./cierres-subpresupuesto";
import { metradosConstatados, resolucionDe } from "./constatacion";
import { kFormulaLiquidacion } from "./k-liquidacion";
import { metrado4, metradosValorizados } from "./metrado-final";
import { siCambia } from "./si-cambia";

/** Lo que vale una parte de las diferencias: con la utilidad, sus gastos generales y su reajuste. */
interface ValorDiferencia {
  valorizacion: number;
  gastos: number;
  reajuste: number;
}

/** La de un subpresupuesto, en el contrato principal o en un adicional. */
interface ParteMetradoFinal extends ValorDiferencia {
  /** Clave del adicional; vacía en el contrato principal. */
  doc: string;
  subp: string;
}

export interface DesgloseMetradoFinal {
  /** Hay metrados finales, o un inventario que los reemplaza. */
  hay: boolean;
  inventario: boolean;
  /** A costo directo. */
  difCd: number;
  /** Con la utilidad pactada. */
  ajusteVal: number;
  utMf: number;
  /** Los gastos generales de esas diferencias, con la tasa de cada una. */
  ggMf: number;
  reajMf: number;
  hayKDef: boolean;
  /** El K aplicado, cuando fue uno solo. */
  kUnico: number | null;
  /** Diferencia a costo directo por la clave de la partida. */
  porCod: ReadonlyMap<string, number>;
  partes: readonly ParteMetradoFinal[];
}

const NADA: DesgloseMetradoFinal = {
  ...{ hay: false, inventario: false, difCd: 0, ajusteVal: 0, utMf: 0, ggMf: 0, reajMf: 0 },
  ...{ hayKDef: false, kUnico: null, porCod: new Map(), partes: [] },
};

// ——— Las diferencias ———

interface Diferencia {
  clave: string;
  cod: string;
  final: number;
  cd: number;
}

/** Una diferencia, o la parte de ella que se debe a un documento. */
interface Segmento {
  /** Clave del adicional; vacía en la obra principal. */
  doc: string;
  subp: string;
  cd: number;
  tg: number;
  tu: number;
  formula: string | null;
}

interface Diferencias {
  inventario: boolean;
  filas: readonly Diferencia[];
  segmentos: readonly Segmento[];
}

/** De lo que dependen las diferencias: mientras no cambie, una edición en otra parte no las repite. */
const LEE = [
  ...["proyecto", "contrato", "modificaciones", "modif_docs", "partidas", "subpresupuestos"],
  ...["avances", "cierres", "cierre_detalle", "reajuste_monomio"],
  ...["metrado_final", "inventario_obra", "constatacion", "liquidacion_tramite"],
] as const;

const diferencias = siCambia(LEE, r => [r.contrato], comparar);

function comparar(sesion: Lectura, r: ResultadoMotor): Diferencias {
  const resolucion = resolucionDe(sesion);
  const inventario = resolucion.comoMetradoFinal;
  const finales = inventario
    ? metradosConstatados(resolucion)
    : new Map(
        sesion.db
          .listado("metrado_final")
          .flatMap(({ par, cant_final }) =>
            clave(par) && cant_final !== null ? [[clave(par), cant_final] as const] : [],
          ),
      );
  const { conDetalle, partidas } = metradosValorizados(sesion, r);
  const filas = partidas.flatMap(({ clave: cod, linea, cerrado, ejecutado }): Diferencia[] => {
    const { pu } = linea;
    const final = finales.get(cod) ?? (inventario ? cerrado : ejecutado);
    const dif = metrado4(final - cerrado);
    if (pu === null || dif === 0) return [];
    return [{ clave: cod, cod: linea.cod, final, cd: importeVisible(dif * pu) }];
  });
  const pagadas = filas.filter(seLiquidaPorMetrado(sesion, r));
  return { inventario, filas, segmentos: segmentar(sesion, r, pagadas, conDetalle) };
}

/** En un esquema mixto, lo que va a suma alzada ya se valorizó hasta su total. */
function seLiquidaPorMetrado(sesion: Lectura, r: ResultadoMotor): (diferencia: Diferencia) => boolean {
  if (leerProyecto(sesion).txt("sistema") !== "Esquema mixto") return () => true;
  const contrato = filasContratoSubp(sesion, r);
  const aSumaAlzada = new Set(
    sesion.db
      .listado("subpresupuestos")
      .flatMap(({ cod, sistema }) => (sistema === "Suma alzada" ? clave(cod) : [])),
  );
  return partida => !aSumaAlzada.has(contrato.get(partida.clave)?.subp ?? "");
}

function segmentar(
  sesion: Lectura,
  r: ResultadoMotor,
  filas: readonly Diferencia[],
  conDetalle: boolean,
): Segmento[] {
  if (filas.length === 0) return [];
  const contrato = filasContratoSubp(sesion, r);
  const adicionalDe = (cod: string): string => {
    const partida = contrato.get(cod);
    return partida?.origen === "Adicional" ? clave(partida.doc) : "";
  };
  const partes = conDetalle ? diferenciasPartesFinales(r, filas) : undefined;
  if (!partes) {
    const { gg, ut } = tasasContrato(sesion, r);
    return filas.map(({ clave: cod, cd }) => {
      const { subp = "", tg = gg, tu = ut, formula = null } = contrato.get(cod) ?? {};
      return { doc: adicionalDe(cod), subp, cd, tg, tu, formula };
    });
  }
  return partes
    .filter(({ cd }) => cd !== 0)
    .map(({ cod, tipo, doc, cd, tg, tu, formula }) => {
      const partida = contrato.get(clave(cod));
      const adicional = adicionalDe(clave(cod));
      const suyo = { subp: partida?.subp ?? "", cd, tg, tu };
      if (partida && adicional) return { ...suyo, doc: adicional, formula: partida.formula };
      const propia = ["", "F1"].includes(clave(formula)) ? null : formula;
      return tipo === "AD" && clave(doc)
        ? { ...suyo, doc: clave(doc), formula: propia }
        : { ...suyo, doc: "", formula: propia ?? partida?.formula ?? null };
    });
}

// ——— Su valor ———

export const desgloseMetradoFinal = porResultado((sesion: Lectura, r): DesgloseMetradoFinal => {
  const { txt } = leerProyecto(sesion);
  if (sesion.db.contar("metrado_final") === 0 && !resolucionDe(sesion).comoMetradoFinal) return NADA;
  const { inventario, filas, segmentos } = diferencias(sesion, r);
  const difCd = importeVisible(filas.reduce((suma, { cd }) => suma + cd, 0));
  const porCod = new Map<string, number>();
  for (const { clave: cod, cd } of filas) porCod.set(cod, importeVisible((porCod.get(cod) ?? 0) + cd));
  const comun = { ...NADA, hay: true, inventario, difCd, porCod };
  if (txt("sistema") === "Suma alzada" || filas.length === 0) return comun;

  const ks = new Set<number>();
  const reajustar = reajustador(sesion, r, inventario, ks);
  const valorar = (suyos: readonly Segmento[]): ValorDiferencia => ({
    valorizacion: importeVisible(suyos.reduce((suma, { cd, tu }) => suma + cd * (1 + tu), 0)),
    gastos: importeVisible(suyos.reduce((suma, { cd, tg }) => suma + cd * tg, 0)),
    reajuste: reajustar(suyos),
  });
  const partes = [...agruparPor(segmentos, ({ doc, subp }) => `${doc}|${subp}`).values()].map(suyos => ({
    ...{ doc: suyos[0]!.doc, subp: suyos[0]!.subp },
    ...valorar(suyos),
  }));
  // El contrato principal se redondea entero.
  const sumandos = [valorar(segmentos.filter(({ doc }) => !doc)), ...partes.filter(({ doc }) => doc)];
  const total = (de: keyof ValorDiferencia) =>
    sumandos.reduce((suma, valor) => importeVisible(suma + valor[de]), 0);
  const ajusteVal = total("valorizacion");
  return {
    ...comun,
    ajusteVal,
    utMf: importeVisible(ajusteVal - segmentos.reduce((suma, { cd }) => suma + cd, 0)),
    ggMf: total("gastos"),
    reajMf: Math.abs(ajusteVal) >= 0.005 ? total("reajuste") : 0,
    hayKDef: ks.size > 0,
    kUnico: ks.size === 1 ? [...ks][0]! : null,
    partes,
  };
});

/** `ks` reúne los K que se aplicaron. */
function reajustador(sesion: Lectura, r: ResultadoMotor, inventario: boolean, ks: Set<number>) {
  const { txt } = leerProyecto(sesion);
  const tope = ultimoPeriodoDelK(sesion, r, inventario);
  const soloCd = txt("reaj_base") === "Costo directo";
  return (segmentos: readonly Segmento[]): number => {
    if (txt("reaj") !== "Sí") return 0;
    const bases = new Map<string, number>();
    for (const { cd, tu, formula } of segmentos) {
      const cual = clave(formula);
      bases.set(cual, (bases.get(cual) ?? 0) + (soloCd ? cd : cd * (1 + tu)));
    }
    let total = 0;
    for (const [formula, suma] of bases) {
      const base = importeVisible(suma);
      const { k } = base === 0 ? { k: null } : kFormulaLiquidacion(sesion, r, formula, tope);
      if (k === null) continue;
      ks.add(k);
      total = importeVisible(total + importeVisible(base * (k - 1)));
    }
    return total;
  };
}

function ultimoPeriodoDelK(sesion: Lectura, r: ResultadoMotor, inventario: boolean): number | null {
  const { inicio, fecha_culminacion } = leerProyecto(sesion).proyecto;
  const { ultimo, ultimoAvance } = metradosValorizados(sesion, r);
  if (inventario) return periodoDeFecha(inicio, resolucionDe(sesion).fecha) ?? (ultimo || null);
  return Math.max(ultimo, periodoDeFecha(inicio, fecha_culminacion) ?? 0, ultimoAvance) || null;
}
