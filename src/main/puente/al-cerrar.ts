// El contrato como era al cerrar un mes: lo que se aprobó después no es de los papeles de ese mes.
import { proyectoDelCierre } from "@marevia/engine/compute/modo-cierre";
import { type ClaveLista, type FilaEntrada, TABLA_DE_CLAVE } from "@marevia/engine/entrada";
import type { ObraInput, ResultadoMotor } from "@marevia/engine/tipos";
import { conservarLista } from "@marevia/engine/util/memoria";
import type { Fila, NombreTabla } from "../../common/schema/index";
import { type SesionLectura, sesionDeFilas } from "../db/lectura";
import type { ObraSesion } from "../db/sesion";
import { clave, texto } from "../servicios/filas";
import { periodoDeLaObra } from "../servicios/horizonte";
import { cierresCerrados, detallePorPeriodo } from "../servicios/periodos-cerrados";
import { filasPeriodo, opcionesInforme } from "./informe-residente/almacen";
import type { PuenteMotor } from "./puente";

type Filas = readonly FilaEntrada[];
type FilasSueltas = ReturnType<Parameters<typeof sesionDeFilas>[0]>;

const TABLAS = [
  "contrato",
  "programa",
  "programa_version",
  "modificaciones",
  "modif_docs",
  "ampliaciones",
  "suspensiones",
  "adelantos",
  "penalidades",
  "reajuste_indice",
  "calendario_manual",
  "cierres",
  "cierre_detalle",
] as const;
type TablaDelContrato = (typeof TABLAS)[number];
const PLAZO = ["plazo", "plazo_orig", "dias_susp"] as const;

interface ObraAlCerrar {
  sesion: SesionLectura;
  entrada: ObraInput;
}

const anteriores = new WeakMap<SesionLectura["db"], Map<string, Filas>>();

/** La misma lista mientras tenga lo mismo: el cálculo de entonces sigue del suyo y rehace solo lo que cambió. */
function queQuedan(
  db: SesionLectura["db"],
  parte: string,
  filas: Filas,
  queda: (fila: FilaEntrada) => boolean,
): Filas {
  const listas = anteriores.get(db) ?? new Map<string, Filas>();
  const lista = Object.freeze(conservarLista(listas.get(parte), filas.filter(queda)));
  anteriores.set(db, listas.set(parte, lista));
  return lista;
}

/** Null si desde esa fecha no cambió nada del contrato ni se cerró otro mes. */
function obraAlCerrar(
  { db, nombre }: SesionLectura,
  entrada: ObraInput,
  cierre: Readonly<Fila<"cierres">>,
  hasta: string,
): ObraAlCerrar | null {
  const detalle = detallePorPeriodo({ db }).get(cierre.per) ?? [];
  const valorizadas = new Set(detalle.flatMap(({ cod, cacum }) => (cacum ? [clave(cod)] : [])));
  const posterior = (fecha: unknown) => texto(fecha).slice(0, 10) > hasta;
  const hastaEsteCierre = ({ per }: FilaEntrada) => Number(per) <= cierre.per!;
  const esTardia = (fila: FilaEntrada) =>
    fila.origen === "Adicional" && posterior(fila.fecha) && !valorizadas.has(clave(fila.cod));
  const tardias = new Set(
    db
      .listado("contrato")
      .filter(esTardia)
      .map(({ cod }) => clave(cod)),
  );

  const quedan: Readonly<Record<TablaDelContrato, (fila: FilaEntrada) => boolean>> = {
    contrato: fila => !esTardia(fila),
    programa: ({ par }) => !tardias.has(clave(par)),
    programa_version: ({ f_aprobacion }) => !posterior(f_aprobacion),
    modificaciones: ({ fecha, tipo, par }) =>
      !posterior(fecha) || (tipo === "Adicional" && valorizadas.has(clave(par))),
    modif_docs: ({ res_fecha }) => !posterior(res_fecha),
    ampliaciones: ({ res_fecha }) => !posterior(res_fecha),
    suspensiones: ({ f_ini }) => !posterior(f_ini),
    adelantos: ({ fecha }) => !posterior(fecha),
    penalidades: fila => hastaEsteCierre(fila) && !posterior(fila.fecha),
    reajuste_indice: hastaEsteCierre,
    calendario_manual: hastaEsteCierre,
    // Lo que se valorizó después puede no caber en el contrato de entonces.
    cierres: hastaEsteCierre,
    cierre_detalle: hastaEsteCierre,
  };
  const tablas = new Map<string, Filas>();
  for (const tabla of TABLAS) {
    const filas: Filas = db.listado(tabla);
    if (!filas.every(quedan[tabla])) tablas.set(tabla, filas.filter(quedan[tabla]));
  }
  const actual = entrada.proyecto;
  const proyecto = proyectoDelCierre(actual, cierre) ?? actual;
  const mismoPlazo = PLAZO.every(campo => (proyecto[campo] ?? null) === (actual[campo] ?? null));
  if (mismoPlazo && tablas.size === 0) return null;

  tablas.set("proyecto", [proyecto]);
  const partes = Object.entries(TABLA_DE_CLAVE).flatMap(([parte, tabla]) =>
    parte !== "proyecto" && tablas.has(tabla)
      ? [[parte, queQuedan(db, parte, entrada[parte as ClaveLista], quedan[tabla as TablaDelContrato])]]
      : [],
  );
  return {
    sesion: sesionDeFilas(
      tabla => (tablas.get(tabla) ?? db.listado(tabla as NombreTabla)) as FilasSueltas,
      nombre,
    ),
    entrada: {
      ...entrada,
      ...Object.fromEntries(partes),
      proyecto,
    },
  };
}

export interface ObraDelMes {
  /** Con ese período como corte. */
  r: ResultadoMotor;
  /** El contrato, su plazo y sus modificaciones de que salió. */
  contractual: SesionLectura;
}

/** El último calculado aparte, mientras el resultado vigente de la obra sea el mismo. */
const otros = new WeakMap<ResultadoMotor, ObraDelMes & { pedido: string }>();

/** La de su cierre o, si no la guardó, la de hoy sin pasar del fin del mes. */
export function fechaDelMes(
  motor: PuenteMotor,
  cierre: Readonly<Fila<"cierres">> | undefined,
  per: number,
  hoy: string,
): string {
  const fin = motor.resultado().calendario[per - 1]?.fin;
  return texto(cierre?.fecha).slice(0, 10) || (fin && hoy > fin ? fin : hoy);
}

/**
 * La obra como la cuentan los papeles de un mes. Si está cerrado, la de su cierre o la del día que lleva el informe
 * del residente: todos dicen lo mismo.
 */
export function obraDelMes(sesion: ObraSesion, motor: PuenteMotor, per: number, hoy: string): ObraDelMes {
  const vigente = motor.resultado();
  const cierre = cierresCerrados(sesion).get(per);
  const fecha = fechaDelMes(motor, cierre, per, hoy);
  const informe = opcionesInforme(filasPeriodo(sesion, per), per, { fecha, lugar: "" });
  const hasta = [fecha, informe.fecha].toSorted().at(-1)!;
  // No todas estas tablas son del motor: pueden cambiar sin que cambie el resultado.
  const pedido = [per, hasta, ...TABLAS.map(tabla => sesion.db.versionTabla(tabla))].join(" ");
  const hecho = otros.get(vigente);
  if (hecho?.pedido === pedido) return hecho;
  const antes = cierre && obraAlCerrar(sesion, motor.input(), cierre, hasta);
  const obra = antes
    ? { r: motor.resultadoDe(antes.entrada, per), contractual: antes.sesion }
    : { r: motor.resultadoCon(per), contractual: sesion };
  otros.set(vigente, { ...obra, pedido });
  return obra;
}

/** La del período que se mira. */
export function obraDelCorte(sesion: ObraSesion, motor: PuenteMotor, hoy: string): ObraDelMes {
  const r = motor.resultado();
  const per = periodoDeLaObra(r, r.config.corte);
  return per === null ? { r, contractual: sesion } : obraDelMes(sesion, motor, per, hoy);
}
