// Los avances de cada partida: en qué período caen, si proceden y cuánto valorizan.
import { normDate } from "../entrada";
import type {
  AlDia,
  CalcAvance,
  CalcAvances,
  CalcContrato,
  Celda,
  Dato,
  FilaAvance,
  FilaCierre,
  FilaContrato,
  PartidaDelAvance,
} from "../tipos";
import { dicenLoMismo, porValor, rehacerTramo, type Tramo, tramoCambiado } from "../util/memoria";
import { Acc, add, blank, countaRow, eq, isErr, isnum, NAE, num2, ROUND, SUM } from "../util/xl";
import { ESTADOS_FILA_VALIDOS, unoDe } from "./contrato";
import { type Ctx, periodoDesde } from "./ctx";
import { detalleCierres, type FilaDetalle, type PartidaCerrada } from "./detalle-cierres";
import { posicionesDeContrato } from "./partidas-contrato";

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
interface Partida extends PartidaDelAvance {
  /** Posición en el contrato, desde 1; 0 si no está. */
  pos: number;
  cpres: Celda;
  val: Celda;
  aprobada: boolean;
  cerrado: PartidaCerrada;
  /** Lo que la pone al día si su cantidad creció después de un cierre que la había topado; 0 si nada. */
  alDia: number;
}

interface Dia {
  per: Celda;
  /** Por qué no se puede valorizar; vacío si se puede. */
  mal: string;
}

/** Lo que rige a los avances de todas las partidas. Es el mismo objeto mientras no cambie. */
interface Plazos {
  dia(fecha: Dato): Dia;
  cerrado(per: number): boolean;
  /** Períodos cerrados; el siguiente es el primero abierto. */
  cerrados: number;
}

interface Reglas {
  plazos: Plazos;
  partida(cod: Dato): Partida;
  /** Las ya leídas, por su código en minúsculas. */
  leidas: ReadonlyMap<Dato, Partida>;
  conAlDia: readonly { cod: Dato; partida: Partida }[];
}

/** Monto que falta cuando un cierre valorizó más de lo vigente entonces y hoy la cantidad alcanza. */
function montoAlDia(cvig: Celda, pu: Celda, cerrado: PartidaCerrada): number {
  if (!cerrado.excedida || cerrado.cantidad <= 0 || !isnum(cvig) || !isnum(pu)) return 0;
  const falta = ROUND(ROUND(Math.min(cerrado.cantidad, cvig) * pu, 2) - cerrado.monto, 2);
  return falta > 0.004 ? falta : 0;
}

type Plazo = Pick<Ctx, "pFin" | "pCulm" | "pNH" | "atraso"> & { inicio: Celda };

function revisarFecha({ inicio, pFin, pCulm, pNH, atraso }: Plazo, fecha: Dato, per: Celda): string {
  if (!isnum(fecha)) return "Revisar: fecha";
  if (!isnum(per)) return "Revisar: configure la fecha de inicio";
  const despues = isnum(pFin) && fecha > pFin;
  if (fecha >= num2(inicio) && isnum(pFin) && !despues) return "";
  if (fecha < num2(inicio) || !despues || !atraso) {
    return "Revisar: fecha fuera del plazo vigente (registre la ampliación en Proyecto)";
  }
  if (isnum(pCulm) && fecha > pCulm) return "Revisar: fecha posterior a la culminación de la obra";
  return per > num2(pNH) ? `Revisar: fecha fuera del horizonte de valorización (${num2(pNH)} períodos)` : "";
}

function prepararPlazos(ctx: Ctx, periodosCerrados: ReadonlySet<number>, cerrados: number): Plazos {
  const { pFin, pCulm, pNH, atraso } = ctx;
  const plazo: Plazo = { inicio: ctx.P.pInicio, pFin, pCulm, pNH, atraso };
  return {
    dia: porValor(escrita => {
      const fecha = normDate(escrita);
      const per = periodoConInicio(plazo.inicio, fecha);
      return { per, mal: revisarFecha(plazo, fecha, per) };
    }),
    cerrado: per => periodosCerrados.has(per),
    cerrados,
  };
}

/** Las partidas de `anterior` que no cambiaron siguen siendo el mismo objeto, y sus avances no se repiten. */
function prepararReglas(
  ctx: Ctx,
  contrato: readonly FilaContrato[],
  calculadas: readonly CalcContrato[],
  detalle: readonly FilaDetalle[],
  plazos: Plazos,
  anterior: Reglas | undefined,
): Reglas {
  const posiciones = posicionesDeContrato(ctx, contrato);
  const cerradas = detalleCierres(ctx, detalle);
  const crear = (cod: Dato): Partida => {
    const pos = blank(cod) ? 0 : posiciones.pos(cod);
    const vacio: Celda = blank(cod) ? "" : NAE;
    const fila = contrato[pos - 1];
    const calc = calculadas[pos - 1];
    const cerrado = cerradas.partida(cod);
    const pu = fila ? fila.pu : vacio;
    const cvig = calc ? calc.cvig : vacio;
    return {
      pos,
      fcon: pos || vacio,
      pu,
      cvig,
      cpres: calc ? calc.cpres : vacio,
      val: calc ? calc.val : "",
      aprobada: fila !== undefined && eq(fila.estado, "Aprobado"),
      cerrado,
      alDia: pos > 0 ? montoAlDia(cvig, pu, cerrado) : 0,
    };
  };
  const leidas = new Map<Dato, Partida>();
  for (const [codigo, previa] of anterior?.leidas ?? []) {
    const nueva = crear(codigo);
    leidas.set(codigo, dicenLoMismo(previa, nueva) ? previa : nueva);
  }
  const partida = porValor((cod: Dato) => {
    const codigo = typeof cod === "string" ? cod.toLowerCase() : cod;
    const leida = leidas.get(codigo) ?? crear(codigo);
    leidas.set(codigo, leida);
    return leida;
  });
  return {
    plazos,
    partida,
    leidas,
    conAlDia:
      detalle.length === 0
        ? []
        : contrato
            .filter(f => !blank(f.cod))
            .map(f => ({ cod: f.cod, partida: partida(f.cod) }))
            .filter(p => p.partida.alDia > 0),
  };
}

/** Lo que se observa de un avance sin mirar a los demás de su partida. */
function observar(p: Partida, f: FilaAvance, dia: Dia, aprobado: boolean): string {
  if (dia.mal !== "") return blank(f.fecha) && countaRow(f, AV_IN) === 0 ? "" : dia.mal;
  if (p.pos === 0) return "Revisar: la partida no está en Contrato";
  if (p.val !== "OK") return "Revisar: contrato de la partida con observaciones";
  if (!p.aprobada) return "Revisar: partida sin aprobación contractual";
  if (!isnum(f.cant)) return "Revisar: cantidad";
  if (aprobado) return blank(f.doc) ? "Revisar: falta documento de sustento" : "OK";
  return unoDe(f.estado, ESTADOS_FILA_VALIDOS) ? "OK" : "Revisar: estado";
}

function observarAcumulado(p: Partida, acum: number): string {
  if (acum > num2(p.cpres) + TOLERANCIA) return "Revisar: excede la cantidad vigente";
  return acum < -TOLERANCIA ? "Revisar: el acumulado de la partida quedaría negativo" : "OK";
}

/** El costo directo de una partida en un período abierto: lo acumulado, sin pasar de lo vigente, menos lo ya valorizado. */
function costoDirecto(
  r: Plazos,
  p: Partida,
  per: number,
  cantidades: { antes: number; hasta: number },
  sigueAUnoAbierto: boolean,
): number {
  const cerrado = p.cerrado.antesDe(per);
  const valor = (cantidad: number) =>
    ROUND(Math.min(add(cerrado.cantidad, cantidad), num2(p.cvig)) * num2(p.pu), 2);
  const valorizado = sigueAUnoAbierto
    ? valor(cantidades.antes)
    : cerrado.monto + (per > r.cerrados + 1 ? p.alDia : 0);
  return ROUND(valor(cantidades.hasta) - valorizado, 2);
}

/** La cantidad aprobada al precio del contrato, sin mirar si se paga. */
export const aPrecioDeContrato = ({ estado, cant }: FilaAvance, { partida }: CalcAvance): number =>
  isnum(cant) && isnum(partida.pu) && eq(estado, "Aprobado") ? cant * partida.pu : 0;

/** Un avance sin su acumulado; `aprobado` dice si cuenta en su partida. */
function nuevoAvance(r: Plazos, p: Partida, f: FilaAvance, aprobado: boolean): CalcAvance {
  const dia = r.dia(f.fecha);
  const val = observar(p, f, dia, aprobado);
  const monto: Celda = val === "" ? "" : !aprobado ? 0 : NAE;
  return {
    partida: p,
    per: dia.per,
    acum: "",
    val,
    cval: monto,
    cd: aprobado ? monto : "",
  };
}

/** Los avances de una partida, que solo dependen unos de otros. */
function calcularPartida(
  r: Plazos,
  p: Partida,
  filas: readonly FilaAvance[],
  posiciones: readonly number[],
  salida: CalcAvance[],
): void {
  const periodo = (i: number): number => Number(salida[i]!.per);
  const aprobados: number[] = [];
  let enOrden = true;
  for (let k = 0; k < posiciones.length; k++) {
    const i = posiciones[k]!;
    const f = filas[i]!;
    const aprobado = eq(f.estado, "Aprobado");
    const calc = nuevoAvance(r, p, f, aprobado);
    salida[i] = calc;
    if (!aprobado || !isnum(calc.per) || p.fcon === "") continue;
    if (aprobados.length > 0 && calc.per < periodo(aprobados.at(-1)!)) enOrden = false;
    aprobados.push(i);
  }
  if (!enOrden) aprobados.sort((a, b) => periodo(a) - periodo(b));

  const acumulado = new Acc();
  const valorizado = new Acc();
  let previo = Number.NEGATIVE_INFINITY;
  for (let desde = 0, hasta = 0; desde < aprobados.length; desde = hasta) {
    const per = periodo(aprobados[desde]!);
    while (hasta < aprobados.length && periodo(aprobados[hasta]!) === per) {
      const { cant } = filas[aprobados[hasta++]!]!;
      if (isnum(cant)) acumulado.add(cant);
    }
    const cerrado = r.cerrado(per);
    const antes = valorizado.value;
    for (let k = desde; k < hasta; k++) {
      const i = aprobados[k]!;
      const calc = salida[i]!;
      calc.acum = acumulado.value;
      if (calc.val === "OK") calc.val = observarAcumulado(p, acumulado.value);
      if (calc.val === "OK") calc.cval = cerrado ? 0 : filas[i]!.cant;
      // Un avance con error deja sin valor a su partida desde ese período.
      valorizado.add(isnum(calc.cval) ? calc.cval : Number.NaN);
    }
    // El costo directo del período va en su primer avance; los demás quedan en 0.
    for (let k = desde; k < hasta; k++) {
      const calc = salida[aprobados[k]!]!;
      if (isErr(calc.cval)) continue;
      if (k > desde || cerrado) calc.cd = 0;
      else if (Number.isNaN(valorizado.value)) calc.cd = NAE;
      else calc.cd = costoDirecto(r, p, per, { antes, hasta: valorizado.value }, previo > r.cerrados);
    }
    previo = per;
  }
}

/** Ocupa el lugar de un avance hasta que se calcula su partida. */
const SIN_CALCULAR = {} as CalcAvance;

interface Estado {
  reglas: Reglas;
  filas: readonly FilaAvance[];
  /** Las filas de cada partida. */
  posiciones: ReadonlyMap<PartidaDelAvance, readonly number[]>;
  calculadas: CalcAvances;
}

function agruparPorPartida(r: Reglas, filas: readonly FilaAvance[]): Estado["posiciones"] {
  const posiciones = new Map<PartidaDelAvance, number[]>();
  for (let i = 0; i < filas.length; i++) {
    const p = r.partida(filas[i]!.par);
    const suyas = posiciones.get(p);
    if (suyas) suyas.push(i);
    else posiciones.set(p, [i]);
  }
  return posiciones;
}

/** Las partidas con algún avance en el tramo, antes o ahora, y si todos siguen en su partida y en su lugar. */
function partidasDelTramo(r: Reglas, filas: readonly FilaAvance[], previo: Estado, tramo: Tramo) {
  const { inicio, fin, finPrevio } = tramo;
  const partidas = new Set<PartidaDelAvance>();
  for (let i = inicio; i < fin; i++) partidas.add(r.partida(filas[i]!.par));
  let enSuLugar = fin === finPrevio;
  for (let i = inicio; i < finPrevio; i++) {
    const { partida } = previo.calculadas[i]!;
    enSuLugar &&= partida === r.partida(filas[i]!.par);
    partidas.add(partida);
  }
  return { partidas, enSuLugar };
}

/** Al editar un avance o una partida solo se rehacen los de esa partida. */
function calcular(reglas: Reglas, filas: readonly FilaAvance[], anterior: Estado | undefined): Estado {
  const { plazos } = reglas;
  const previo = anterior?.reglas.plazos === plazos ? anterior : null;
  const tramo = tramoCambiado(previo?.filas ?? [], filas);
  const cambio = previo && partidasDelTramo(reglas, filas, previo, tramo);
  const enSuLugar = cambio?.enSuLugar && previo!.reglas === reglas;
  const posiciones = enSuLugar ? previo!.posiciones : agruparPorPartida(reglas, filas);
  const nuevas = enSuLugar ? [] : [...posiciones.keys()].filter(p => !previo?.posiciones.has(p));
  const salida = rehacerTramo<FilaAvance, CalcAvance>(
    previo?.calculadas ?? [],
    filas,
    tramo,
    () => SIN_CALCULAR,
  );
  for (const p of new Set([...(cambio?.partidas ?? []), ...nuevas]))
    calcularPartida(plazos, p as Partida, filas, posiciones.get(p) ?? [], salida);
  const calculadas = Object.assign(salida, { alDia: ponerAlDia(reglas, salida) });
  return { reglas, filas, posiciones, calculadas };
}

/** Una partida con avances aprobados en el primer período abierto ya se pone al día con ellos. */
function ponerAlDia(r: Reglas, calculadas: readonly CalcAvance[]): AlDia[] {
  if (r.conAlDia.length === 0) return [];
  const per = r.plazos.cerrados + 1;
  const conAvance = new Set(calculadas.filter(c => c.per === per && c.acum !== "").map(c => c.partida));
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
  detalle: readonly FilaDetalle[],
  cerrados: number,
): CalcAvances {
  const cerradosPer = ctx.periodos.filter(n => eq(cieEstado(ctx, cierres, n), "Cerrado"));
  const { pInicio } = ctx.P;
  const plazos = ctx.memoria.etapa(
    "avances.plazos",
    [cerradosPer.join(), cerrados, pInicio, ctx.pFin, ctx.pCulm, ctx.atraso, ctx.pNH],
    () => prepararPlazos(ctx, new Set(cerradosPer), cerrados),
  );
  const reglas = ctx.memoria.etapa<Reglas>(
    "avances.reglas",
    [contrato, calculadas, detalle, plazos],
    anterior => prepararReglas(ctx, contrato, calculadas, detalle, plazos, anterior),
  );
  return ctx.memoria.etapa<Estado>("avances", [reglas, filas], anterior => calcular(reglas, filas, anterior))
    .calculadas;
}

/** Costo directo de los avances de cada período, con lo que pone al día a cada partida. */
export const ejecutadoPorPeriodo = ({ memoria }: Ctx, avances: CalcAvances): ReadonlyMap<number, Celda> =>
  memoria.etapa("avances.periodo", [avances], () => {
    const montos = new Map<number, Celda[]>();
    const cargar = (per: Celda, cd: Celda) => {
      if (!isnum(per) || cd === 0 || cd === "") return;
      const suyos = montos.get(per);
      if (suyos) suyos.push(cd);
      else montos.set(per, [cd]);
    };
    for (let i = 0; i < avances.length; i++) cargar(avances[i]!.per, avances[i]!.cd);
    for (const a of avances.alDia) cargar(a.per, a.monto);
    return new Map([...montos].map(([per, cds]) => [per, cds.some(isErr) ? NAE : SUM(cds)]));
  });
