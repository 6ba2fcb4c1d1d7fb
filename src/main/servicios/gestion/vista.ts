// Lo que las pantallas de gestión reciben tras leer u operar: el documento y las cifras que lo acompañan.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { inventario, type SaldoInventario } from "@marevia/shared/gestion/modelo-almacen";
import { type ResumenGestion, resumenGestion } from "@marevia/shared/gestion/modelo-lean";
import { esFecha } from "@marevia/shared/gestion/modelo-lectores";
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import { tablaExiste } from "../../db/filas/esquema";
import type { BaseSql } from "../../db/filas/sqlite";
import type { ObraSesion } from "../../db/sesion";
import { partesVsAvances } from "../ejecucion/lean-contraste";
import { clave, numero, proyectoDe, texto } from "../filas";
import { type EstadoHistorial, estadoHistorial } from "./deshacer-plan";
import { memoriaDe, partesExportados } from "./memoria";
import { leerGestion } from "./servicio";

export interface AvanceContrato {
  readonly par: string;
  readonly fecha: string;
  readonly cant: number;
}
export interface ContextoDemo {
  readonly fecha: string;
  readonly descripcion: string;
}

export interface VistaGestion {
  /** Sin su historial, que solo muestra una pestaña y pesa más que lo demás. */
  gestion: DocumentoGestion;
  hoy: string;
  fechaCorteSemanal: string;
  inicioObra: string;
  responsableObra: string;
  /** Por código de partida en mayúsculas. */
  montosPartida: Readonly<Record<string, number>>;
  /** Los que no vienen de un parte de campo: esos ya se cuentan con él. */
  avancesContrato: readonly AvanceContrato[];
  contraste: ReturnType<typeof partesVsAvances>;
  demo: ContextoDemo | null;
  nombre: string;
  inventario: readonly SaldoInventario[];
  resumen: ResumenGestion;
  aviso: string;
  compartida: boolean;
  historial: EstadoHistorial;
}

const montosDe = memorizar((contrato: readonly Readonly<Fila<"contrato">>[]) => {
  const montos: Record<string, number> = {};
  for (const { estado, cod, cbase, pu } of contrato) {
    const monto = (numero(cbase) ?? 0) * (numero(pu) ?? 0);
    if (estado !== "Aprobado" || clave(cod) === "" || !(monto > 0)) continue;
    montos[clave(cod)] = (montos[clave(cod)] ?? 0) + monto;
  }
  return Object.freeze(montos);
});
export const montosPartida = ({ db }: Pick<ObraSesion, "db">): Readonly<Record<string, number>> =>
  montosDe(db.listado("contrato"));

type Avance = Readonly<Fila<"avances">>;
const cortos = new WeakMap<Avance, readonly [] | readonly [AvanceContrato]>();

/** Vacío si no cuenta como avance. */
function corto(avance: Avance): readonly [] | readonly [AvanceContrato] {
  let hecho = cortos.get(avance);
  if (!hecho) {
    const { par, fecha, estado } = avance;
    const cant = numero(avance.cant) ?? 0;
    const cuenta = texto(estado) !== "Rechazado" && cant > 0 && esFecha(fecha);
    hecho = cuenta ? [Object.freeze({ par: texto(par), fecha, cant })] : [];
    cortos.set(avance, hecho);
  }
  return hecho;
}

export function avancesContrato({ db }: ObraSesion, g: DocumentoGestion): readonly AvanceContrato[] {
  const avances = db.listado("avances");
  const exportados = partesExportados(db, g);
  return memoriaDe(db).etapa(
    "avances",
    [avances, exportados],
    () => {
      const deUnParte = new Set(exportados.map(parte => parte.avanceId || referenciaDe(parte)));
      return Object.freeze(
        avances.flatMap(a => (deUnParte.has(a.id) || deUnParte.has(texto(a.ref)) ? [] : corto(a))),
      );
    },
    1,
  );
}

/** Una obra de demostración se lee como si fuera siempre el mismo día; compartida, al de hoy, como en los demás equipos. */
export function contextoDemo(sql: BaseSql): ContextoDemo | null {
  if (!tablaExiste(sql, "demo_contexto")) return null;
  const fila = sql.fila(
    "SELECT fecha, descripcion FROM demo_contexto, meta WHERE demo_contexto.id = 1 AND cloud_obra_id IS NULL",
  );
  return esFecha(fila?.fecha) ? { fecha: fila.fecha, descripcion: texto(fila.descripcion) } : null;
}

/** El fin del período de corte si aún no llega; si no, hoy. */
export function fechaCorteSemanalDe(sesion: ObraSesion, r: ResultadoMotor | null): string {
  const demo = contextoDemo(sesion.db.sql);
  if (demo) return demo.fecha;
  const hoy = hoyGestion();
  const corte = numero(r?.config.corte) ?? 0;
  const fin = corte > 0 ? r?.calendario[corte - 1]?.fin?.slice(0, 10) : undefined;
  return esFecha(fin) && fin > hoy ? fin : hoy;
}

export function inicioObra(sesion: ObraSesion, { config }: DocumentoGestion): string {
  const inicio = texto(proyectoDe(sesion)?.inicio).slice(0, 10);
  return esFecha(inicio) ? inicio : config.inicio;
}

const conocido = (usuario: string): string => (/^\s*root\s*$/i.test(usuario) ? "" : usuario.trim());
const residenteDe = (sesion: ObraSesion): string => texto(proyectoDe(sesion)?.resp);

/** Quien firma lo que se opera desde este equipo: la persona que lo usa. */
export const autorGestion = (sesion: ObraSesion, usuario: string): string =>
  conocido(usuario) || residenteDe(sesion) || "Responsable de obra";

/** Quien responde por la obra, la use o no este equipo. */
export const responsableObra = (sesion: ObraSesion, usuario: string): string =>
  residenteDe(sesion) || conocido(usuario) || "Responsable de obra";

export function vistaGestion(
  sesion: ObraSesion,
  r: ResultadoMotor | null,
  usuario: string,
  aviso = "",
): VistaGestion {
  const g = leerGestion(sesion);
  const hoy = hoyGestion();
  const demo = contextoDemo(sesion.db.sql);
  return {
    gestion: { ...g, auditoria: [] },
    hoy,
    fechaCorteSemanal: fechaCorteSemanalDe(sesion, r),
    inicioObra: inicioObra(sesion, g),
    responsableObra: responsableObra(sesion, usuario),
    montosPartida: montosPartida(sesion),
    avancesContrato: avancesContrato(sesion, g),
    contraste: partesVsAvances(sesion, g),
    demo,
    nombre: sesion.titulo,
    inventario: inventario(g),
    resumen: resumenGestion(g, demo?.fecha ?? hoy),
    aviso,
    compartida: !!sesion.db.meta().cloud_obra_id,
    historial: estadoHistorial(sesion, g),
  };
}
