// Lo valorizado de cada partida hasta hoy y su metrado final: lo usan la recepción y la liquidación.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { porValor } from "@marevia/engine/util/memoria";
import { importeVisible } from "@marevia/shared/base/centimos";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila, NombreTabla } from "@marevia/shared/catalogo";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { enEstadoCerrado, type Periodos, ultimoDe } from "@marevia/shared/cierres/politica";
import { enOrden } from "@marevia/shared/metrados/agrupar";
import { clave, type Lectura, numero, porId, texto } from "../filas";
import { detallePorPeriodo } from "../periodos-cerrados";

type Filas<T extends NombreTabla> = readonly Readonly<Fila<T>>[];

export const cerradosDe = ({ db }: Lectura): Periodos => enEstadoCerrado(db.listado("cierres"));

/** A cuatro decimales; los empates suben. */
export const metrado4 = (x: number): number => Math.floor(x * 1e4 + 0.5) / 1e4 + 0;

// ——— El contrato vigente ———

export interface PartidaVigente {
  cod: string;
  desc: string;
  und: string;
  pu: number | null;
  cvig: number | null;
}

const vigentes = memorizar(
  (contrato: Filas<"contrato">, calculadas: ResultadoMotor["contrato"]): readonly PartidaVigente[] => {
    const porFila = porId(calculadas);
    return enOrden(contrato.filter(({ cod }) => texto(cod) !== "")).map(({ id, cod, desc, und, pu }) => ({
      ...{ cod: texto(cod), desc: texto(desc), und: texto(und), pu },
      cvig: numero(porFila.get(id)?.cvig),
    }));
  },
);

/** Las partidas con lo que el contrato reconoce hoy: las de la valorización son las del mes que se elige. */
export const partidasVigentes = ({ db }: Lectura, r: ResultadoMotor): readonly PartidaVigente[] =>
  vigentes(db.listado("contrato"), r.contrato);

// ——— Lo valorizado ———

interface PartidaValorizada {
  clave: string;
  linea: PartidaVigente;
  vigente: number | null;
  /** Lo que reconocen las valorizaciones cerradas. */
  cerrado: number;
  /** Con los avances aprobados de los meses abiertos. */
  ejecutado: number;
}

export interface MetradosValorizados {
  /** Último período cerrado; 0 si no hay ninguno. */
  ultimo: number;
  /** El último cierre guardó sus partidas. */
  conDetalle: boolean;
  /** El último período con avances aprobados; 0 si no hay ninguno. */
  ultimoAvance: number;
  partidas: readonly PartidaValorizada[];
}

export const hastaVigente = (cantidad: number, vigente: number | null): number =>
  vigente === null ? cantidad : Math.min(cantidad, vigente);

/** Lo acumulado de cada partida en un cierre, sin pasar de lo que el contrato tenía entonces. */
export const acumuladosDelCierre = memorizar(
  (detalle: Filas<"cierre_detalle">): ReadonlyMap<string, number> => {
    const acumulados = new Map<string, number>();
    for (const { cod, cacum, cvig } of detalle)
      if (cacum !== null && texto(cod)) acumulados.set(clave(cod), hastaVigente(cacum, cvig));
    return acumulados;
  },
);

type PorPartida = ReadonlyMap<string, number>;

const agruparAvances = memorizar(
  (avances: Filas<"avances">, proyecto: Filas<"proyecto">): ReadonlyMap<number | null, PorPartida> => {
    const inicio = proyecto[0]?.inicio;
    // Son decenas de miles, de pocos días y pocas partidas.
    const periodoDe = porValor((fecha: string | null) => ({ per: periodoDeFecha(inicio, fecha) }));
    const claveDe = porValor((par: string | null) => clave(par));
    const porPeriodo = new Map<number | null, Map<string, number>>();
    for (const { estado, fecha, par, cant } of avances) {
      if (estado !== "Aprobado") continue;
      const { per } = periodoDe(fecha);
      let suyos = porPeriodo.get(per);
      if (!suyos) porPeriodo.set(per, (suyos = new Map()));
      suyos.set(claveDe(par), (suyos.get(claveDe(par)) ?? 0) + (cant ?? 0));
    }
    return porPeriodo;
  },
);

/** Lo aprobado de cada partida en cada período; lo que no tiene fecha, bajo null. */
export const avancesPorPeriodo = ({ db }: Lectura): ReadonlyMap<number | null, PorPartida> =>
  agruparAvances(db.listado("avances"), db.listado("proyecto"));

function sumarPeriodos(periodos: readonly PorPartida[]): PorPartida {
  const total = new Map<string, number>();
  for (const partidas of periodos)
    for (const [cod, cantidad] of partidas) total.set(cod, (total.get(cod) ?? 0) + cantidad);
  return total;
}

const SIN_DETALLE: Filas<"cierre_detalle"> = [];

const valorizar = memorizar(
  (
    lineas: readonly PartidaVigente[],
    avances: ReadonlyMap<number | null, PorPartida>,
    cerrados: Periodos,
    delUltimo: Filas<"cierre_detalle">,
  ): MetradosValorizados => {
    const conDetalle = delUltimo.some(({ cod }) => texto(cod) !== "");
    const acumulados = acumuladosDelCierre(delUltimo);
    const deCerrados = ([per]: readonly [number | null, PorPartida]) => per !== null && cerrados.has(per);
    const enCerrados = sumarPeriodos([...avances].filter(deCerrados).map(([, suyos]) => suyos));
    const enAbiertos = sumarPeriodos([...avances].filter(a => !deCerrados(a)).map(([, suyos]) => suyos));

    const partidas = lineas.flatMap(linea => {
      const cod = clave(linea.cod);
      const vigente = linea.cvig;
      const cerrado = conDetalle
        ? (acumulados.get(cod) ?? 0)
        : hastaVigente(enCerrados.get(cod) ?? 0, vigente);
      const ejecutado = hastaVigente(cerrado + (enAbiertos.get(cod) ?? 0), vigente);
      return { clave: cod, linea, vigente, cerrado, ejecutado };
    });
    const ultimoAvance = Math.max(0, ...[...avances.keys()].map(per => per ?? 0));
    return { ultimo: ultimoDe(cerrados), conDetalle, ultimoAvance, partidas };
  },
);

export function metradosValorizados(sesion: Lectura, r: ResultadoMotor): MetradosValorizados {
  const cerrados = cerradosDe(sesion);
  const delUltimo = detallePorPeriodo(sesion).get(ultimoDe(cerrados)) ?? SIN_DETALLE;
  return valorizar(partidasVigentes(sesion, r), avancesPorPeriodo(sesion), cerrados, delUltimo);
}

// ——— El metrado final ———

export interface LineaMetradoFinal {
  cod: string;
  desc: string;
  und: string;
  pu: number | null;
  vigente: number | null;
  /** Hasta hoy, sin pasar del vigente. */
  valorizado: number;
  final: number | null;
  /** Lo que el metrado final pasa de lo valorizado. */
  dif: number | null;
  monto: number | null;
  sust: string;
  /** El de su fila guardada. */
  id: string | null;
}

/** El sustento de un metrado final sin cantidad propia: es lo valorizado, también si después se valoriza más. */
export const SUSTENTO_VALORIZADO = "Igual al valorizado acumulado";

const comparar = memorizar(
  (
    { partidas }: Pick<MetradosValorizados, "partidas">,
    guardados: Filas<"metrado_final">,
  ): readonly LineaMetradoFinal[] => {
    const porPartida = new Map(guardados.map(fila => [clave(fila.par), fila]));
    return partidas.map(({ clave: cod, linea, vigente, ejecutado }) => {
      const guardado = porPartida.get(cod);
      const { pu } = linea;
      const valorizado = metrado4(ejecutado);
      const escrito = guardado?.cant_final ?? null;
      const igual = guardado?.sust === SUSTENTO_VALORIZADO;
      const final = escrito ?? (igual ? valorizado : null);
      const dif = final === null ? null : metrado4(final - valorizado);
      return {
        ...{ cod: linea.cod, desc: linea.desc, und: linea.und },
        ...{ pu, vigente, valorizado, final, dif },
        monto: dif === null || pu === null ? null : importeVisible(dif * pu),
        sust: igual && escrito !== null ? "" : texto(guardado?.sust),
        id: guardado?.id ?? null,
      };
    });
  },
);

export const metradoFinal = (sesion: Lectura, r: ResultadoMotor): readonly LineaMetradoFinal[] =>
  comparar(metradosValorizados(sesion, r), sesion.db.listado("metrado_final"));
