// Si los adelantos se amortizan como avanza la obra principal, y qué cambió al elegir otra base.
import { compute } from "@marevia/engine/compute";
import { AMORT_AV_CONTRATO, AMORT_MANUAL } from "@marevia/engine/compute/ctx";
import { type FilaEntrada, TABLA_DE_CLAVE } from "@marevia/engine/entrada";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { porValor, tramoCambiado } from "@marevia/engine/util/memoria";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import { memorizar } from "@marevia/shared/base/memorizar";
import { AMORT_MAT_UTILIZADO, type Fila, type NombreTabla, type Opcion } from "@marevia/shared/catalogo";
import { esAnotacionDeCierre, valorRegistro } from "@marevia/shared/cierres/anotaciones";
import { mesDelPeriodo, periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { conFilaDeCierre } from "@marevia/shared/cierres/politica";
import { armarInput } from "../entrada";
import { clave, type Lectura, numero, type Proyecto, proyectoDe, texto } from "../filas";
import { amortizadoHasta } from "./adelantos";
import { proyectoEnPeriodo } from "./mayores-cierre";
import { TIPOS_ADELANTO, type TipoAdelanto } from "./tipos-adelanto";

export const BASE_OP = "Obra principal / contrato original" satisfies Opcion<"proyecto", "amort_base">;

// ——— Lo valorizado de cada partida ———

type Listado<T extends NombreTabla> = readonly Readonly<Fila<T>>[];
/** La cantidad de cada partida, por su clave, hasta un período. */
type Acumulado = (hasta: number) => ReadonlyMap<string, number>;

interface Lector<F> {
  cod(fila: F): unknown;
  cant(fila: F): number | null;
  /** Cero si la fila no cuenta. */
  per(fila: F): number;
}

function acumular<F>(filas: readonly F[], { cod, cant, per }: Lector<F>): Acumulado {
  const partidaDe = porValor(clave);
  return porValor((hasta: number) => {
    const sumas = new Map<string, number>();
    for (const fila of filas) {
      const suyo = per(fila);
      if (suyo < 1 || suyo > hasta) continue;
      const partida = partidaDe(cod(fila));
      sumas.set(partida, (sumas.get(partida) ?? 0) + (cant(fila) ?? 0));
    }
    return sumas;
  });
}

/** Lo de un período cerrado vale como lo guardó su cierre. */
const enCierres = memorizar((detalle: Listado<"cierre_detalle">, cierres: Listado<"cierres">) => {
  const cerrados = conFilaDeCierre(cierres);
  return acumular(detalle, {
    cod: ({ cod }) => cod,
    cant: ({ cper }) => cper,
    per: ({ per }) => (per !== null && cerrados.has(per) ? per : 0),
  });
});

/** El primer día del mes de un período, en fecha ISO. */
function inicioDe(per: number, { inicio }: Proyecto): string {
  const mes = String(mesDelPeriodo(inicio, per) ?? "000001");
  return `${mes.slice(0, 4)}-${mes.slice(4)}-01`;
}

const enAvances = memorizar(
  (avances: Listado<"avances">, cierres: Listado<"cierres">, proyecto: Listado<"proyecto">) => {
    const cerrados = conFilaDeCierre(cierres);
    let primerAbierto = 1;
    while (cerrados.has(primerAbierto)) primerAbierto++;
    // Son muchos y casi todos de meses cerrados: se apartan por su fecha.
    const desde = inicioDe(primerAbierto, proyecto[0] ?? {});
    const abiertos = avances.filter(f => f.estado === "Aprobado" && f.fecha !== null && f.fecha >= desde);
    const periodo = porValor((fecha: string | null) => periodoDeFecha(proyecto[0]?.inicio, fecha) ?? 0);
    return acumular(abiertos, {
      cod: ({ par }) => par,
      cant: ({ cant }) => cant,
      per: ({ fecha }) => (cerrados.has(periodo(fecha)) ? 0 : periodo(fecha)),
    });
  },
);

type Valorizado = readonly [
  Listado<"cierre_detalle">,
  Listado<"cierres">,
  Listado<"avances">,
  Listado<"proyecto">,
];
const leerValorizado = ({ db }: Lectura): Valorizado => [
  db.listado("cierre_detalle"),
  db.listado("cierres"),
  db.listado("avances"),
  db.listado("proyecto"),
];

/** Lo valorizado hasta ese período de la partida de esa clave. */
function valorizadoHasta(
  hasta: number,
  ...[detalle, cierres, avances, proyecto]: Valorizado
): (partida: string) => number {
  const [cerrado, abierto] = [
    enCierres(detalle, cierres)(hasta),
    enAvances(avances, cierres, proyecto)(hasta),
  ];
  return partida => (cerrado.get(partida) ?? 0) + (abierto.get(partida) ?? 0);
}

const DEDUCTIVOS: readonly unknown[] = ["Deductivo", "Deductivo vinculante", "Deductivo vinculado"];

/** Las partidas de la obra principal, con lo más que puede valorizar cada una. */
const partidasPrincipales = memorizar(
  (contrato: Listado<"contrato">, modificaciones: Listado<"modificaciones">) => {
    const deducido = agruparPor(
      modificaciones.filter(f => f.estado === "Aprobado" && DEDUCTIVOS.includes(f.tipo)),
      ({ par }) => clave(par),
    );
    return contrato.flatMap(({ cod, origen, cbase, pu }) => {
      const partida = clave(cod);
      if (partida === "" || origen === "Adicional") return [];
      const menos = (deducido.get(partida) ?? []).reduce((suma, { cant }) => suma + (cant ?? 0), 0);
      return { partida, limite: Math.max(0, (cbase ?? 0) - menos), pu: pu ?? 0 };
    });
  },
);

const valorizadaPorPeriodo = memorizar(
  (partidas: ReturnType<typeof partidasPrincipales>, ...valorizaciones: Valorizado) =>
    porValor((hasta: number) => {
      const valorizado = valorizadoHasta(hasta, ...valorizaciones);
      const montos = partidas.map(
        ({ partida, limite, pu }) => Math.min(Math.max(valorizado(partida), 0), limite) * pu,
      );
      return importeVisible(montos.reduce((total, monto) => total + monto, 0));
    }),
);

/** Costo directo valorizado de la obra principal: los mayores metrados no son parte de ella. */
export function cdObraPrincipal(sesion: Lectura, hasta: number): number {
  if (hasta <= 0) return 0;
  const { db } = sesion;
  const partidas = partidasPrincipales(db.listado("contrato"), db.listado("modificaciones"));
  return valorizadaPorPeriodo(partidas, ...leerValorizado(sesion))(hasta);
}

const corteDe = ({ cierre }: ResultadoMotor): number => numero(cierre.periodo) ?? 0;

export function adicionalesValorizados(sesion: Lectura, r: ResultadoMotor): boolean {
  const adicionales = sesion.db.listado("contrato").filter(({ origen }) => origen === "Adicional");
  const valorizado = valorizadoHasta(corteDe(r), ...leerValorizado(sesion));
  return adicionales.some(({ cod }) => valorizado(clave(cod)) > 0);
}

// ——— Amortización frente a avance ———

export interface ControlAmortizacion extends Pick<TipoAdelanto, "tipo"> {
  amortizado: number;
  adelanto: number;
  /** Parte del adelanto ya amortizada. */
  ratio: number;
  /** Parte de la obra principal valorizada desde el pago; lo entregado después del cierre de un mes no cuenta en él. */
  avance: number;
}

/** En el último período, o con la obra completa, se amortiza todo lo que falta: no hay nada que comparar. */
function amortizaEnProporcion(r: ResultadoMotor, corte: number): boolean {
  const np = numero(r.config.np);
  const vigente = numero(r.presupuesto.vigente.cd);
  const fila = r.calendario.find(({ per }) => per === corte);
  const ejecutado = numero(fila?.cdea) ?? 0;
  return !!fila && (np === null || corte < np) && (vigente === null || ejecutado < vigente - 0.005);
}

/** Lo valorizado de la obra principal entre dos períodos, en proporción a lo que cada uno tenía entregado. */
function valorizadoConAdelanto(
  sesion: Lectura,
  campo: TipoAdelanto["campo"],
  [desde, hasta]: readonly [number, number],
): number {
  const entregado = (per: number) => numero(proyectoEnPeriodo(sesion, per)[campo]) ?? 0;
  let total = 0;
  let inicio = desde;
  for (let per = desde; per <= hasta; per++) {
    const monto = entregado(per);
    if (per < hasta && entregado(per + 1) === monto) continue;
    total += monto * (cdObraPrincipal(sesion, per) - cdObraPrincipal(sesion, inicio - 1));
    inicio = per + 1;
  }
  return total;
}

export function controlAmortizacion(sesion: Lectura, r: ResultadoMotor): ControlAmortizacion[] {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const corte = corteDe(r);
  const original = numero(r.presupuesto.original.cd);
  const proporcional =
    proyecto.version_calculo === "2" && proyecto.amort_base === BASE_OP && proyecto.amort === "Proporcional";
  if (corte === 0 || !proporcional || !original || !amortizaEnProporcion(r, corte)) return [];
  return TIPOS_ADELANTO.flatMap(({ tipo, campo, fecha, amort }) => {
    const adelanto = numero(proyecto[campo]) ?? 0;
    const utilizado = tipo === "Materiales" && (proyecto.amort_mat || proyecto.amort) === AMORT_MAT_UTILIZADO;
    const desde = Math.max(1, periodoDeFecha(proyecto.inicio, proyecto[fecha]) ?? 1);
    if (tipo === "Avance" || adelanto <= 0 || utilizado || desde > corte) return [];
    const amortizado = amortizadoHasta(r, amort, corte);
    if (amortizado >= adelanto - 0.01) return [];
    const avance = valorizadoConAdelanto(sesion, campo, [desde, corte]) / adelanto / original;
    return { tipo, amortizado, adelanto, ratio: amortizado / adelanto, avance };
  });
}

// ——— Cambio de base con períodos cerrados ———

export interface AjusteCambioBase {
  /** Fecha ISO del cambio, su documento y la base de antes y de después; vacía si no había. */
  cambio: string;
  doc: string;
  antes: string;
  despues: string;
  /** Último período cerrado. */
  hasta: number;
  filas: readonly (Pick<TipoAdelanto, "tipo"> & {
    cierres: number;
    baseNueva: number;
    diferencia: number;
  })[];
}

/** Nada de esto cambia lo que amortiza un período. */
const AJENAS = ["costos", "cobros", "bitacora", "registro", "penalidades", "avances"];
const LEIDAS = Object.values(TABLA_DE_CLAVE).filter(tabla => !AJENAS.includes(tabla));

interface Calculo {
  lee: readonly unknown[];
  avances: Listado<"avances">;
  amortizado: readonly number[];
}

/** Solo cambiaron avances posteriores a esa fecha. */
function soloPosteriores(antes: Listado<"avances">, ahora: Listado<"avances">, fecha: string): boolean {
  const { inicio, fin, finPrevio } = tramoCambiado(antes, ahora);
  return [...antes.slice(inicio, finPrevio), ...ahora.slice(inicio, fin)].every(
    f => (f.fecha ?? "") >= fecha,
  );
}

const calculos = new WeakMap<Lectura["db"], Calculo>();

const esCambioDeBase = ({ tabla, campo }: Readonly<Fila<"registro">>): boolean =>
  tabla === "proyecto" && campo === "amort_base";

/**
 * Lo escrito en los meses cerrados después del primer cambio de base ya corrige a los anteriores: se aparta,
 * o se volvería a pedir.
 */
function sinCorrecciones({ db }: Lectura, proyecto: Proyecto, escritos: readonly FilaEntrada[]) {
  const registro = db.listado("registro");
  const despues = registro.slice(registro.findIndex(esCambioDeBase));
  const periodos = new Set(despues.filter(f => esAnotacionDeCierre(f.accion)).map(({ per }) => per));
  const { amort, amort_mat, amort_av } = proyecto;
  const sinBase: readonly unknown[] = [AMORT_MANUAL, AMORT_MAT_UTILIZADO];
  const apartar = {
    ...(!sinBase.includes(amort) && { adirm: null }),
    ...(!sinBase.includes(amort_mat || amort) && { amatm: null }),
    ...(amort_av === AMORT_AV_CONTRATO && { aavm: null }),
  };
  return Object.freeze(
    escritos.map(fila => (periodos.has(numero(fila.per)) ? Object.freeze({ ...fila, ...apartar }) : fila)),
  );
}

/** Lo que los períodos cerrados amortizarían hoy de cada adelanto. */
function amortizadoConBaseNueva(sesion: Lectura, proyecto: Proyecto, hasta: number, hoy: string) {
  const { db } = sesion;
  const lee = LEIDAS.map(tabla => db.listado<string>(tabla));
  const avances = db.listado("avances");
  const previo = calculos.get(db);
  // Es el cálculo de toda la obra: un avance posterior al último cierre no lo repite.
  if (
    previo &&
    lee.every((dato, i) => dato === previo.lee[i]) &&
    soloPosteriores(previo.avances, avances, inicioDe(hasta + 1, proyecto))
  ) {
    previo.avances = avances;
    return previo.amortizado;
  }
  const input = armarInput(sesion);
  const abiertos = (filas: readonly FilaEntrada[]) =>
    Object.freeze(filas.filter(({ per }) => typeof per !== "number" || per > hasta));
  const r = compute(
    {
      ...input,
      cierres: abiertos(input.cierres),
      cierreDetalle: abiertos(input.cierreDetalle),
      calendarioManual: sinCorrecciones(sesion, proyecto, input.calendarioManual),
    },
    { hoy, corte: hasta },
  );
  const amortizado = TIPOS_ADELANTO.map(({ amort }) => amortizadoHasta(r, amort, hasta));
  calculos.set(db, { lee, avances, amortizado });
  return amortizado;
}

/** El registro anota lo vacío con una palabra. */
const baseAnotada = (valor: unknown): string => (texto(valor) === valorRegistro(null) ? "" : texto(valor));

/** Null si la base no cambió después de cerrar un período. */
export function ajusteCambioBase(sesion: Lectura, hoy: string): AjusteCambioBase | null {
  const { db } = sesion;
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const cierres = db.listado("cierres");
  const hasta = Math.max(0, ...conFilaDeCierre(cierres));
  const cambios = db.listado("registro").filter(esCambioDeBase);
  if (hasta === 0 || cambios.length === 0) return null;
  const ultimo = cambios.reduce((a, b) => (texto(b.fecha) >= texto(a.fecha) ? b : a));
  const conBaseNueva = amortizadoConBaseNueva(sesion, proyecto, hasta, hoy);
  const filas = TIPOS_ADELANTO.flatMap(({ tipo, amort }, i) => {
    const enCierres = importeVisible(cierres.reduce((suma, cierre) => suma + (cierre[amort] ?? 0), 0));
    const baseNueva = conBaseNueva[i]!;
    if (enCierres === 0 && baseNueva === 0) return [];
    return { tipo, cierres: enCierres, baseNueva, diferencia: importeVisible(baseNueva - enCierres) };
  });
  return {
    cambio: texto(ultimo.fecha).slice(0, 10),
    doc: texto(ultimo.doc),
    antes: baseAnotada(ultimo.antes),
    despues: baseAnotada(ultimo.despues),
    hasta,
    filas,
  };
}
