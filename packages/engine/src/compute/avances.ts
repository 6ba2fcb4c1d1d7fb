// Los avances de cada partida: en qué período caen, si proceden y cuánto valorizan.

import type {
  AlDia,
  CalcAvance,
  CalcAvances,
  CalcContrato,
  Celda,
  Dato,
  FilaAvance,
  FilaCierre,
  FilaCierreDetalle,
  FilaContrato,
} from "../tipos";
import { rehacerTramo, tramoCambiado } from "../util/memoria";
import { Acc, add, blank, countaRow, eq, isErr, isnum, NAE, num2, ROUND, SUM } from "../util/xl";
import { ESTADOS_FILA_VALIDOS, unoDe } from "./contrato";
import { type Ctx, periodoDesde } from "./ctx";
import { detallePorCodigo, type PartidaCerrada, posicionesDeContrato } from "./partidas-contrato";

export const AV_IN = ["ref", "fecha", "par", "cant", "estado", "resp", "doc"] as const;
const TOLERANCIA = 1e-6;

function periodoConInicio(inicio: Celda, fecha: Dato): Celda {
  if (blank(fecha)) return "";
  return isnum(fecha) && isnum(inicio) ? periodoDesde(inicio, fecha) : NAE;
}

/** Período de una fecha; vacío sin fecha, el error si la obra no tiene inicio. */
export const periodoDe = (ctx: Ctx, fecha: Dato): Celda => periodoConInicio(ctx.P.pInicio, fecha);

/** Estado del cierre de un período; null si no tiene, el error fuera del horizonte. */
export const cieEstado = (ctx: Ctx, cierres: ReadonlyMap<number, FilaCierre>, per: number): Celda =>
  per < 1 || per > ctx.np ? NAE : (cierres.get(per)?.estado ?? null);

/** Lo que un avance lee de su partida. Hay una sola por código, aunque cambie de mayúsculas. */
interface Partida {
  /** Posición en el contrato, desde 1; 0 si no está. */
  pos: number;
  sinCodigo: boolean;
  pu: Celda;
  cvig: Celda;
  cpres: Celda;
  val: Celda;
  aprobada: boolean;
  cerrado: PartidaCerrada;
  /** Lo que la pone al día si su cantidad creció después de un cierre que la había topado; 0 si nada. */
  alDia: number;
}

/** Lo que rige a todos los avances. Es el mismo objeto mientras nada de eso cambie. */
interface Reglas {
  partida(cod: Dato): Partida;
  conAlDia: readonly { cod: Dato; partida: Partida }[];
  periodo(fecha: Dato): Celda;
  cerrado(per: Celda): boolean;
  /** Períodos cerrados; el siguiente es el primero abierto. */
  cerrados: number;
  inicio: Celda;
  fin: Celda;
  culminacion: Celda;
  atraso: boolean;
  ultimoPeriodo: Celda;
}

/** Monto que falta cuando un cierre valorizó más de lo vigente entonces y hoy la cantidad alcanza. */
function montoAlDia(cvig: Celda, pu: Celda, { cantidad, monto, excedida }: PartidaCerrada): number {
  if (!excedida || cantidad <= 0 || !isnum(cvig) || !isnum(pu)) return 0;
  const falta = ROUND(ROUND(Math.min(cantidad, cvig) * pu, 2) - monto, 2);
  return falta > 0.004 ? falta : 0;
}

function prepararReglas(
  ctx: Ctx,
  contrato: readonly FilaContrato[],
  calculadas: readonly CalcContrato[],
  detalle: readonly FilaCierreDetalle[],
  periodosCerrados: ReadonlySet<number>,
  cerrados: number,
): Reglas {
  const posiciones = posicionesDeContrato(ctx, contrato);
  const cerradas = detallePorCodigo(ctx, detalle);
  const partidas = new Map<Dato, Partida>();
  const crear = (cod: Dato): Partida => {
    const sinCodigo = blank(cod);
    const pos = sinCodigo ? 0 : posiciones.pos(cod);
    const fila = contrato[pos - 1];
    const calc = calculadas[pos - 1];
    const vacio: Celda = sinCodigo ? "" : NAE;
    const cerrado = cerradas.de(cod);
    const pu = fila ? fila.pu : vacio;
    const cvig = calc ? calc.cvig : vacio;
    return {
      pos,
      sinCodigo,
      pu,
      cvig,
      cpres: calc ? calc.cpres : vacio,
      val: calc ? calc.val : "",
      aprobada: fila !== undefined && eq(fila.estado, "Aprobado"),
      cerrado,
      alDia: pos > 0 ? montoAlDia(cvig, pu, cerrado) : 0,
    };
  };
  const partida = (cod: Dato): Partida => {
    let p = partidas.get(cod);
    if (!p) {
      const clave = typeof cod === "string" ? cod.toLowerCase() : cod;
      p = partidas.get(clave) ?? crear(cod);
      partidas.set(clave, p);
      partidas.set(cod, p);
    }
    return p;
  };
  const periodos = new Map<Dato, Celda>();
  const { pInicio } = ctx.P;
  return {
    partida,
    conAlDia:
      detalle.length === 0
        ? []
        : contrato
            .filter(f => !blank(f.cod))
            .map(f => ({ cod: f.cod, partida: partida(f.cod) }))
            .filter(p => p.partida.alDia > 0),
    periodo(fecha) {
      let per = periodos.get(fecha);
      if (per === undefined) periodos.set(fecha, (per = periodoConInicio(pInicio, fecha)));
      return per;
    },
    cerrado: per => isnum(per) && periodosCerrados.has(per),
    cerrados,
    inicio: pInicio,
    fin: ctx.pFin,
    culminacion: ctx.pCulm,
    atraso: ctx.atraso,
    ultimoPeriodo: ctx.pNH,
  };
}

function revisarFecha(r: Reglas, fecha: Dato, per: Celda): string {
  if (!isnum(fecha)) return "Revisar: fecha";
  if (!isnum(per)) return "Revisar: configure la fecha de inicio";
  const despues = isnum(r.fin) && fecha > r.fin;
  if (fecha >= num2(r.inicio) && isnum(r.fin) && !despues) return "";
  if (fecha < num2(r.inicio) || !despues || !r.atraso) {
    return "Revisar: fecha fuera del plazo vigente (registre la ampliación en Proyecto)";
  }
  if (isnum(r.culminacion) && fecha > r.culminacion) {
    return "Revisar: fecha posterior a la culminación de la obra";
  }
  return per > num2(r.ultimoPeriodo)
    ? `Revisar: fecha fuera del horizonte de valorización (${num2(r.ultimoPeriodo)} períodos)`
    : "";
}

function revisar(r: Reglas, p: Partida, f: FilaAvance, per: Celda, acum: Celda): string {
  if (countaRow(f, AV_IN) === 0) return "";
  const fecha = revisarFecha(r, f.fecha, per);
  if (fecha !== "") return fecha;
  if (p.pos === 0) return "Revisar: la partida no está en Contrato";
  if (p.val !== "OK") return "Revisar: contrato de la partida con observaciones";
  if (!p.aprobada) return "Revisar: partida sin aprobación contractual";
  if (!isnum(f.cant)) return "Revisar: cantidad";
  if (!unoDe(f.estado, ESTADOS_FILA_VALIDOS)) return "Revisar: estado";
  if (!isnum(acum)) return "OK"; // en borrador
  if (blank(f.doc)) return "Revisar: falta documento de sustento";
  if (acum > num2(p.cpres) + TOLERANCIA) return "Revisar: excede la cantidad vigente";
  return acum < -TOLERANCIA ? "Revisar: el acumulado de la partida quedaría negativo" : "OK";
}

/** Recorre período a período los avances de una partida, ordenados por período. */
function porPeriodo(
  avances: readonly number[],
  salida: readonly CalcAvance[],
  hacer: (per: number, delPeriodo: readonly number[]) => void,
): void {
  let desde = 0;
  while (desde < avances.length) {
    const { per } = salida[avances[desde]!]!;
    let hasta = desde + 1;
    while (hasta < avances.length && salida[avances[hasta]!]!.per === per) hasta++;
    hacer(Number(per), avances.slice(desde, hasta));
    desde = hasta;
  }
}

/** El costo directo de una partida en un período abierto: lo acumulado, sin pasar de lo vigente, menos lo ya valorizado. */
function costoDirecto(
  r: Reglas,
  p: Partida,
  per: number,
  cantidades: { antes: number; hasta: number },
  sigueAUnoAbierto: boolean,
): number {
  const anteriores = p.cerrado.filas.filter(f => isnum(f.per) && f.per < per);
  const cerrada = SUM(anteriores.map(f => f.cper));
  const valor = (cantidad: number) => ROUND(Math.min(add(cerrada, cantidad), num2(p.cvig)) * num2(p.pu), 2);
  const valorizado = sigueAUnoAbierto
    ? valor(cantidades.antes)
    : SUM(anteriores.map(f => f.mper)) + (per > r.cerrados + 1 ? p.alDia : 0);
  return ROUND(valor(cantidades.hasta) - valorizado, 2);
}

/** Pone el costo directo de cada período en su primer avance; los demás quedan en 0. */
function valorizar(r: Reglas, p: Partida, aprobados: readonly number[], salida: readonly CalcAvance[]): void {
  const total = new Acc();
  let previo = Number.NEGATIVE_INFINITY;
  porPeriodo(aprobados, salida, (per, avances) => {
    const antes = total.value;
    // Un avance con error entra como NaN y deja sin valor a su partida desde ese período.
    for (const i of avances) total.add(Number(isErr(salida[i]!.cval) ? Number.NaN : salida[i]!.cval));
    const hasta = total.value;
    avances.forEach((i, orden) => {
      const calc = salida[i]!;
      if (isErr(calc.cval)) calc.cd = NAE;
      else if (orden > 0 || r.cerrado(per)) calc.cd = 0;
      else if (Number.isNaN(hasta)) calc.cd = NAE;
      else calc.cd = costoDirecto(r, p, per, { antes, hasta }, previo > r.cerrados);
    });
    previo = per;
  });
}

/** Lo que un avance sabe sin mirar a los demás. Su acumulado queda vacío si no cuenta en la partida. */
function nuevoAvance(r: Reglas, p: Partida, { fecha, estado, cant }: FilaAvance): CalcAvance {
  const per = r.periodo(fecha);
  const aprobado = eq(estado, "Aprobado");
  return {
    fcon: p.pos || (p.sinCodigo ? "" : NAE),
    per,
    pu: p.pu,
    cvig: p.cvig,
    cpres: p.cpres,
    acum: aprobado && isnum(per) && !p.sinCodigo ? 0 : "",
    val: "",
    cval: "",
    vq: aprobado && isnum(cant) && isnum(p.pu) ? cant * p.pu : 0,
    cd: "",
  };
}

/** Completa los avances de una partida, que solo dependen unos de otros. */
function calcularPartida(
  r: Reglas,
  p: Partida,
  filas: readonly FilaAvance[],
  posiciones: readonly number[],
  salida: readonly CalcAvance[],
): void {
  const aprobados = posiciones
    .filter(i => salida[i]!.acum !== "")
    .sort((a, b) => Number(salida[a]!.per) - Number(salida[b]!.per));
  const metrado = new Acc();
  porPeriodo(aprobados, salida, (_, avances) => {
    for (const i of avances) metrado.add(Number(isnum(filas[i]!.cant) ? filas[i]!.cant : 0));
    for (const i of avances) salida[i]!.acum = metrado.value;
  });
  for (const i of posiciones) {
    const f = filas[i]!;
    const calc = salida[i]!;
    const val = revisar(r, p, f, calc.per, calc.acum);
    calc.val = val;
    if (val === "") continue;
    if (!eq(f.estado, "Aprobado")) calc.cval = 0;
    else if (val !== "OK") calc.cd = calc.cval = NAE;
    else calc.cval = r.cerrado(calc.per) ? 0 : f.cant;
  }
  valorizar(r, p, aprobados, salida);
}

interface Estado {
  reglas: Reglas;
  filas: readonly FilaAvance[];
  /** La partida de cada fila. */
  partidas: readonly Partida[];
  calculadas: CalcAvances;
}

/** Al editar un avance solo se rehacen los de su partida. */
function calcular(reglas: Reglas, filas: readonly FilaAvance[], anterior: Estado | undefined): Estado {
  const previo =
    anterior?.reglas === reglas ? anterior : { filas: [], partidas: [], calculadas: [] as CalcAvance[] };
  const tramo = tramoCambiado(previo.filas, filas);
  const { inicio, fin, finPrevio } = tramo;
  const partidas = rehacerTramo(previo.partidas, filas, tramo, f => reglas.partida(f.par));
  const cambiadas = new Set([...previo.partidas.slice(inicio, finPrevio), ...partidas.slice(inicio, fin)]);

  const posiciones = new Map<Partida, number[]>();
  const salida = partidas.map((p, i) => {
    if (!cambiadas.has(p)) return previo.calculadas[i < inicio ? i : i - fin + finPrevio]!;
    const lista = posiciones.get(p);
    if (lista) lista.push(i);
    else posiciones.set(p, [i]);
    return nuevoAvance(reglas, p, filas[i]!);
  });
  for (const [p, lista] of posiciones) calcularPartida(reglas, p, filas, lista, salida);

  const calculadas = Object.assign(salida, { alDia: ponerAlDia(reglas, partidas, salida) });
  return { reglas, filas, partidas, calculadas };
}

/** Una partida con avances aprobados en el primer período abierto ya se pone al día con ellos. */
function ponerAlDia(r: Reglas, partidas: readonly Partida[], calculadas: readonly CalcAvance[]): AlDia[] {
  if (r.conAlDia.length === 0) return [];
  const per = r.cerrados + 1;
  const conAvance = new Set(
    partidas.filter((_, i) => calculadas[i]!.per === per && calculadas[i]!.acum !== ""),
  );
  return r.conAlDia
    .filter(({ partida }) => !conAvance.has(partida))
    .map(({ cod, partida }) => ({ fila: partida.pos, par: cod, per, monto: partida.alDia }));
}

export function avances(
  ctx: Ctx,
  filas: readonly FilaAvance[],
  contrato: readonly FilaContrato[],
  calculadas: readonly CalcContrato[],
  cierres: ReadonlyMap<number, FilaCierre>,
  detalle: readonly FilaCierreDetalle[],
  cerrados: number,
): CalcAvances {
  const periodos = Array.from({ length: ctx.np }, (_, i) => i + 1);
  const cerradosPer = periodos.filter(n => eq(cieEstado(ctx, cierres, n), "Cerrado"));
  const { pInicio } = ctx.P;
  const reglas = ctx.memoria.etapa(
    "avances.reglas",
    [
      contrato,
      calculadas,
      detalle,
      cerradosPer.join(),
      cerrados,
      pInicio,
      ctx.pFin,
      ctx.pCulm,
      ctx.atraso,
      ctx.pNH,
    ],
    () => prepararReglas(ctx, contrato, calculadas, detalle, new Set(cerradosPer), cerrados),
  );
  return ctx.memoria.etapa<Estado>("avances", [reglas, filas], anterior => calcular(reglas, filas, anterior))
    .calculadas;
}
