// Lo valorizado en cada período cerrado, partida por partida.
import { leerPartesCierre } from "@marevia/engine/compute/bases-cierre";
import type { ParteValorizada, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { clave } from "@marevia/shared/base/leer";
import { repartirConSigno } from "@marevia/shared/base/repartir";
import type { Fila } from "@marevia/shared/catalogo";
import { type Lectura, leerProyecto, numero, porId, texto } from "../filas";
import { cierresCerrados, detallePorPeriodo } from "../periodos-cerrados";
import { type FilaContratoSubp, filasContratoSubp, subpDeDetalle } from "./cierres-subpresupuesto";
import { siCambia } from "./si-cambia";

export interface FilaReparto {
  cod: string;
  /** Documento del adicional; vacío en la obra principal y los mayores metrados. */
  doc: string;
  /** Clave del subpresupuesto con que se cerró. */
  subp: string;
  cd: number;
  gg: number;
  ut: number;
  v: number;
  /** Con el de la fórmula propia incluido. */
  reaj: number;
  /** Solo el de la fórmula propia. */
  rad: number;
}

export interface RepartoCierre {
  per: number;
  /** El cierre no guardó ni su reparto ni su detalle: se atribuyó a todo el contrato. */
  sinDetalle: boolean;
  filas: readonly FilaReparto[];
}

type Cierre = Readonly<Fila<"cierres">>;

/** Lo que lee el reparto que se deduce del detalle, que es el de los cierres más antiguos. */
const LEE = [
  ...["proyecto", "partidas", "subpresupuestos", "contrato", "modificaciones", "reajuste_monomio"],
  ...["cierres", "cierre_detalle"],
] as const;

export const repartoCierres = siCambia(
  LEE,
  r => [r.contrato, r.reajuste.formulasAd],
  (sesion, r): readonly RepartoCierre[] =>
    [...cierresCerrados(sesion)]
      .sort(([a], [b]) => a - b)
      .map(([per, cierre]) => {
        const guardadas = filasGuardadas(cierre);
        if (guardadas) return { per, sinDetalle: false, filas: guardadas };
        const detalle = (detallePorPeriodo(sesion).get(per) ?? []).filter(({ cod }) => texto(cod) !== "");
        const sinDetalle = detalle.length === 0;
        const lineas = sinDetalle ? detalleSupuesto(sesion, r, cierre) : detalle;
        return { per, sinDetalle, filas: repartir(sesion, r, cierre, lineas) };
      }),
);

// ——— El reparto que guardó el cierre ———

const leidas = new WeakMap<Cierre, readonly FilaReparto[] | null>();

/** Null en los cierres que no lo guardaron, o que lo guardaron sin los gastos generales de cada línea. */
function filasGuardadas(cierre: Cierre): readonly FilaReparto[] | null {
  let filas = leidas.get(cierre);
  if (filas === undefined) {
    const partes = leerPartesCierre(cierre);
    const completas = partes?.every(({ lineas }) => lineas.every(({ gg }) => numero(gg) !== null));
    filas = partes && completas ? partes.flatMap(filasDeParte) : null;
    leidas.set(cierre, filas);
  }
  return filas;
}

const filasDeParte = ({ tipo, clave: parte, lineas }: ParteValorizada): FilaReparto[] => {
  const doc = tipo === "AD" ? texto(parte).replace(/^AD:/, "") : "";
  return lineas.map(({ cod, subp, monto, gg, ut, reaj, formula }) => {
    const [cd, utilidad, reajuste] = [numero(monto) ?? 0, numero(ut) ?? 0, numero(reaj) ?? 0];
    const propia = clave(formula) !== "" && clave(formula) !== "F1";
    return {
      cod: texto(cod),
      doc,
      subp: clave(subp),
      cd,
      gg,
      ut: utilidad,
      v: importeVisible(cd + gg + utilidad),
      reaj: reajuste,
      rad: propia ? reajuste : 0,
    };
  });
};

// ——— El reparto que se deduce del detalle ———

type Linea = { readonly [C in "cod" | "subp"]: unknown } & {
  readonly [C in "mper" | "cper" | "cacum"]?: number | null;
};

function detalleSupuesto(sesion: Lectura, r: ResultadoMotor, { cd }: Cierre): Linea[] {
  const contrato = [...filasContratoSubp(sesion, r).values()];
  const calculadas = porId(r.contrato);
  const montos = repartirConSigno(
    cd ?? 0,
    contrato.map(({ id }) => numero(calculadas.get(id)?.mvig) ?? 0),
  );
  return contrato.map(({ cod }, i) => ({ cod, subp: "", mper: montos[i]! }));
}

/** Los gastos generales que no se pagan por los mayores metrados valorizados en el período. */
function gastosDeMayores({ mm, cvig, pu, tg }: FilaContratoSubp, { cacum, cper }: Linea): number {
  if (mm <= 0 || cvig === null || typeof cacum !== "number") return 0;
  const mayoresHasta = (cantidad: number) => Math.min(Math.max(cantidad - (cvig - mm), 0), mm);
  return importeVisible((mayoresHasta(cacum) - mayoresHasta(cacum - (cper ?? 0))) * pu) * tg;
}

function repartir(
  sesion: Lectura,
  r: ResultadoMotor,
  cierre: Cierre,
  detalle: readonly Linea[],
): FilaReparto[] {
  const { txt, monto } = leerProyecto(sesion);
  const contrato = filasContratoSubp(sesion, r);
  const soloCd = txt("reaj_base") === "Costo directo";
  const lineas = detalle.map(fila => {
    const partida = contrato.get(clave(fila.cod));
    const cd = fila.mper ?? 0;
    const gg = cd * (partida?.tg ?? monto("gg")) - (partida ? gastosDeMayores(partida, fila) : 0);
    const ut = cd * (partida?.tu ?? monto("ut"));
    return { fila, partida, cd, gg, ut, base: soloCd ? cd : cd + gg + ut };
  });
  const conPropia = lineas.map(({ partida, base }) => (partida?.formula ? base : 0));
  const conPrincipal = lineas.map(({ partida, base }) => (partida?.formula ? 0 : base));
  const alzas = lineas.map(({ partida, base }) => {
    const k = partida?.formula ? factor(r, partida.formula, cierre.per) : null;
    return partida?.formula ? base * (k === null ? 1 : k - 1) : 0;
  });
  const algo = (pesos: readonly number[]) => pesos.some(peso => peso !== 0);

  const rad = cierre.rad ?? 0;
  const ggs = repartirConSigno(
    cierre.gg ?? 0,
    lineas.map(({ gg }) => gg),
  );
  const uts = repartirConSigno(
    cierre.ut ?? 0,
    lineas.map(({ ut }) => ut),
  );
  const propios = repartirConSigno(rad, algo(alzas) ? alzas : conPropia);
  const principales = repartirConSigno(
    importeVisible((cierre.reaj ?? 0) - rad),
    algo(conPrincipal) ? conPrincipal : lineas.map(({ base }) => base),
  );
  return lineas.map(({ fila, partida, cd, base: _ }, i) => {
    const monto = importeVisible(cd);
    return {
      cod: texto(fila.cod),
      doc: partida?.origen === "Adicional" ? partida.doc : "",
      subp: subpDeDetalle(fila, contrato).subp,
      cd: monto,
      gg: ggs[i]!,
      ut: uts[i]!,
      v: importeVisible(monto + ggs[i]! + uts[i]!),
      reaj: importeVisible(principales[i]! + propios[i]!),
      rad: propios[i]!,
    };
  });
}

/** K de una fórmula propia en el período. */
const factor = ({ reajuste }: ResultadoMotor, formula: string, per: number | null): number | null =>
  numero(reajuste.formulasAd?.find(f => clave(f.formula) === clave(formula))?.k.p[(per ?? 0) - 1]);
