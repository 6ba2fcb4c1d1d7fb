// Lo programado de cada partida del contrato, mes a mes, y el pie del calendario de avance de obra valorizado.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { cuotasVisibles, importeVisible, sumaVisible } from "@marevia/shared/base/centimos";
import { memorizar } from "@marevia/shared/base/memorizar";
import { repartirConSigno } from "@marevia/shared/base/repartir";
import type { Fila, NombreTabla } from "@marevia/shared/catalogo";
import { filasContratoSubp } from "../cierre/cierres-subpresupuesto";
import { clave, type Lectura, numero, porId, proyectoDe, texto } from "../filas";
import { resumenSubpresupuestos } from "../presupuesto/subpresupuestos-resumen";
import { reprogramadaDesde } from "./programa-versiones";

type Listado<T extends NombreTabla> = readonly Readonly<Fila<T>>[];

const MESES_MINIMOS = 36;

export type ProgramadoPorPartida = ReadonlyMap<string, readonly number[]>;

const sumarTramos = memorizar(
  (programa: Listado<"programa">, calculado: ResultadoMotor["programa"]): ProgramadoPorPartida => {
    const tramos = porId(calculado);
    const porPartida = new Map<string, number[]>();
    for (const { id, par } of programa) {
      const tramo = tramos.get(id);
      const cod = clave(par);
      if (!tramo || cod === "") continue;
      let montos = porPartida.get(cod);
      if (!montos) {
        montos = new Array<number>(Math.max(MESES_MINIMOS, tramo.p.length)).fill(0);
        porPartida.set(cod, montos);
      }
      for (const [i, monto] of tramo.p.entries())
        if (typeof monto === "number") montos[i] = importeVisible((montos[i] ?? 0) + monto);
    }
    return porPartida;
  },
);

/** Lo programado de cada partida por su código; la posición 0 es el período 1. */
export const programadoPorPartida = ({ db }: Lectura, r: ResultadoMotor): ProgramadoPorPartida =>
  sumarTramos(db.listado("programa"), r.programa);

/** Una partida del contrato que está en el programa. */
export interface FilaCaov {
  cod: string;
  item: string;
  desc: string;
  und: string;
  pu: number | null;
  /** Cantidad e importe vigentes. */
  cvig: number | null;
  mvig: number | null;
  /** De los períodos 1 a `np`. */
  montos: readonly number[];
  subp?: string;
  origen: string;
  doc: string;
}

export function filasCaov(sesion: Lectura, r: ResultadoMotor, np: number): FilaCaov[] {
  const { db } = sesion;
  const programado = programadoPorPartida(sesion, r);
  const calculadas = porId(r.contrato);
  const subpresupuestos = new Map(db.listado("partidas").map(({ cod, subp }) => [clave(cod), texto(subp)]));
  return db.listado("contrato").flatMap(fila => {
    const cod = clave(fila.cod);
    const montos = cod === "" ? undefined : programado.get(cod);
    if (!montos) return [];
    const calculada = calculadas.get(fila.id);
    const subp = subpresupuestos.get(cod) || texto(fila.subp);
    return {
      cod: texto(fila.cod),
      item: texto(fila.item),
      desc: texto(fila.desc),
      und: texto(fila.und),
      pu: numero(fila.pu),
      cvig: numero(calculada?.cvig),
      mvig: numero(calculada?.mvig),
      montos: montos.slice(0, np),
      ...(subp && { subp }),
      origen: texto(fila.origen),
      doc: texto(fila.doc),
    };
  });
}

/** Cada lista lleva el importe de los períodos 1 a `np`. */
export interface PieCaov {
  cdM: number[];
  ggM: number[];
  utM: number[];
  subM: number[];
  igvM: number[];
  totM: number[];
  /** Lo que lleva la suma de los meses a lo programado acumulado, si la obra se reprogramó. */
  ajusteM: number[];
  acumM: number[];
  totalObra: number;
  /** Gastos generales y utilidad, como fracción del costo directo; el impuesto, del subtotal. */
  ggR: number;
  utR: number;
  igvR: number;
}

export function pieCaov(
  filas: readonly Pick<FilaCaov, "montos">[],
  np: number,
  { cd, gg, ut, igv }: BasesCaov,
  tasaIgv: number,
  /** Costo directo programado hasta cada mes, si no es la suma de los meses. */
  acumulado: readonly number[] = [],
): PieCaov {
  const [ggR, utR] = cd === 0 ? [0, 0] : [gg / cd, ut / cd];
  // La suma de los pies de cada subpresupuesto puede separarse un céntimo de la tasa.
  const sub = importeVisible(cd + gg + ut);
  const igvR = sub === 0 || igv === null || importeVisible(sub * tasaIgv) === igv ? tasaIgv : igv / sub;
  const sumar = (...partes: readonly (readonly number[])[]): number[] =>
    partes[0]!.map((_, i) => sumaVisible(partes.map(parte => parte[i]!)));
  const hastaElTotal = (cdM: number[]) => {
    const ggM = cuotasVisibles(cdM, ggR);
    const utM = cuotasVisibles(cdM, utR);
    const subM = sumar(cdM, ggM, utM);
    const igvM = cuotasVisibles(subM, igvR);
    return { cdM, ggM, utM, subM, igvM, totM: sumar(subM, igvM) };
  };
  const cdM = Array.from({ length: np }, (_, i) => sumaVisible(filas.map(({ montos }) => montos[i] ?? 0)));
  const pie = hastaElTotal(cdM);
  const ajusteM = hastaElTotal(ajustesDelAcumulado(cdM, acumulado)).totM;
  const acumM = acumular(sumar(pie.totM, ajusteM));
  return { ...pie, ajusteM, acumM, totalObra: sumaVisible(pie.totM), ggR, utR, igvR };
}

/** Lo que cada mes lleva la suma de los meses al acumulado; nada donde el acumulado no es una cifra. */
export function ajustesDelAcumulado(meses: readonly unknown[], acumulado: readonly unknown[]): number[] {
  const porAjustar = acumular(meses.map(monto => numero(monto) ?? 0)).map((suma, i) =>
    importeVisible((numero(acumulado[i]) ?? suma) - suma),
  );
  return porAjustar.map((monto, i) => importeVisible(monto - (porAjustar[i - 1] ?? 0)));
}

function acumular(montos: readonly number[]): number[] {
  let suma = 0;
  return montos.map(monto => (suma = importeVisible(suma + monto)));
}

/** Lo que explica en una tabla de meses que el acumulado no sea su suma: todo ceros si lo es. */
export const ajustesDelCalendario = (calendario: ResultadoMotor["calendario"]): number[] =>
  ajustesDelAcumulado(
    calendario.map(({ cdp }) => cdp),
    calendario.map(({ cdpa }) => cdpa),
  );

/** El de las pantallas y la curva; ninguno si es la suma de los meses. */
export const acumuladoReprogramado = (sesion: Lectura, { calendario }: ResultadoMotor): number[] =>
  reprogramadaDesde(sesion) > 0 ? calendario.map(({ cdpa }) => numero(cdpa) ?? 0) : [];

/** Lo que da las tasas de un pie. */
export interface BasesCaov {
  cd: number;
  gg: number;
  ut: number;
  /** Nulo mientras al contrato le falten gastos generales o utilidad. */
  igv: number | null;
}

export const basesDelContrato = ({ presupuesto: { vigente } }: ResultadoMotor): BasesCaov => {
  const monto = (clave: keyof BasesCaov) => numero(vigente[clave]) ?? 0;
  return { cd: monto("cd"), gg: monto("gg"), ut: monto("ut"), igv: numero(vigente.igv) };
};

/** Las de cada subpresupuesto y adicional: las de sus partidas, cada una con sus tasas. */
export function basesDePartes(
  sesion: Lectura,
  r: ResultadoMotor,
  partes: readonly (readonly Pick<FilaCaov, "cod" | "mvig">[])[],
): BasesCaov[] {
  const contrato = filasContratoSubp(sesion, r);
  const exactas = partes.map(filas => {
    const bases = { cd: 0, gg: 0, ut: 0 };
    for (const { cod, mvig } of filas) {
      const { tg, tu, mm, pu, cvig } = contrato.get(clave(cod))!;
      const cd = mvig ?? 0;
      bases.cd += cd;
      bases.gg += (mm === 0 ? cd : importeVisible(((cvig ?? 0) - mm) * pu)) * tg;
      bases.ut += cd * tu;
    }
    return bases;
  });
  const obra = basesDelContrato(r);
  const { pieMotor, sumaPies } = resumenSubpresupuestos(sesion, r);
  const repartir = (campo: "gg" | "ut" | "igv", montos: readonly number[]): number[] => {
    const total = obra[campo] ?? 0;
    const difiere = Math.abs(montos.reduce((suma, monto) => suma + monto, 0) - total);
    // Si están todas, suman lo de la obra al céntimo, como en el presupuesto.
    return !sumaPies && difiere < UN_CENTIMO * partes.length
      ? repartirConSigno(total, montos)
      : montos.map(importeVisible);
  };
  const [gg, ut] = (["gg", "ut"] as const).map(campo =>
    repartir(
      campo,
      exactas.map(bases => bases[campo]),
    ),
  );
  const bases = exactas.map(({ cd }, i) => ({ cd: importeVisible(cd), gg: gg![i]!, ut: ut![i]! }));
  const tasaIgv = numero(proyectoDe(sesion)?.igv) ?? 0;
  const igv = repartir(
    "igv",
    (pieMotor ? bases : exactas).map(({ cd, gg, ut }) => {
      const sub = cd + gg + ut;
      return (pieMotor ? importeVisible(sub) : sub) * tasaIgv;
    }),
  );
  return bases.map((base, i) => ({ ...base, igv: igv[i]! }));
}

const UN_CENTIMO = 0.01;
