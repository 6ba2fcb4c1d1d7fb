// La primera gestión de una obra, a partir de su presupuesto: personas, equipos, frentes, actividades y una semana.
import { randomUUID } from "node:crypto";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { addDays } from "@marevia/shared/base/dates";
import { lunesDeFecha } from "@marevia/shared/gestion/lps-calculos";
import { type DocumentoGestion, deId, porId } from "@marevia/shared/gestion/modelo";
import { normalizarCodigo } from "@marevia/shared/gestion/modelo-codigos";
import { type Entrada, esFecha, redondear } from "@marevia/shared/gestion/modelo-lectores";
import type { RegistroG, TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { aplicarGestion } from "@marevia/shared/gestion/operaciones";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { idSembrado, TRAIDAS } from "@marevia/shared/gestion/sembrados";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import type { ObraSesion } from "../../db/sesion";
import { clave, leerProyecto, texto } from "../filas";
import { leerEquiposHm } from "../presupuesto/equipos-hm-guardado";
import { extraerMetasLean, type MetaPartida } from "./lean-obra";

export type ModoSiembra = "lean" | "campo" | "todo";
/**
 * Counts what this run created, not what the document already had.
 */
export type Sembrados = Record<
  "personas" | "equipos" | "frentes" | "actividades" | "semanas" | "compromisos",
  number
>;
/**
 * Receives one operation and returns the document that results from it. The seeding does not know
 * whether that document is stored or is just a rehearsal, as with ensayar.
 */
export type Ejecutar = (operacion: OperacionGestion) => DocumentoGestion | Promise<DocumentoGestion>;

/**
 * `cadena` is the number of activities linked one after another within a chapter; the others limit
 * how many items of each kind are taken.
 */
const MAX = { equipos: 40, frentes: 12, actividades: 60, cadena: 8, compromisos: 4 } as const;

// ——— Códigos ———

/** Solo lo que admite un código de actividad. */
const limpiarCodigoAct = (codigo: unknown, respaldo: string): string =>
  texto(codigo)
    .replace(/\s+/g, "-")
    .replace(/[^\w.-]/g, "")
    .slice(0, 36) || respaldo;

/** El código, o el primero libre con -2, -3…; queda anotado como usado. */
function codigoUnico(deseado: unknown, usados: Set<string>, respaldo: string): string {
  // Spaces become hyphens and other symbols disappear: `01.02 A/3` turns into `01.02-A3`. If
  // nothing is left, the fallback is used.
  const base = limpiarCodigoAct(deseado, respaldo);
  let codigo = base;
  // Comparison uses the normalized form, but the code returned keeps its own spelling. With `A-1`
  // and `A-1-2` taken, the result is `A-1-3`.
  for (let n = 2; usados.has(normalizarCodigo(codigo)); n++) codigo = `${base}-${n}`;
  usados.add(normalizarCodigo(codigo));
  return codigo;
}
/**
 * Returns a new set on each call, which codigoUnico then extends as it hands out codes.
 */
const usadosEn = (registros: readonly { readonly codigo: string }[]): Set<string> =>
  new Set(registros.map(({ codigo }) => normalizarCodigo(codigo)));

// ——— La siembra ———

class Siembra {
  readonly creados: Sembrados = {
    personas: 0,
    equipos: 0,
    frentes: 0,
    actividades: 0,
    semanas: 0,
    compromisos: 0,
  };

  constructor(
    readonly sesion: ObraSesion,
    public g: DocumentoGestion,
    readonly ejecutar: Ejecutar,
  ) {}

  async operar(operacion: Omit<OperacionGestion, "revision">): Promise<void> {
    // The revision is read from the latest document, so operations have to be awaited one by one;
    // two at once would carry the same revision. If one is refused, `g` stays at the last accepted
    // document.
    this.g = await this.ejecutar({ revision: this.g.revision, ...operacion });
  }

  /** Devuelve el registro creado. */
  async guardar<T extends TablaG & keyof Sembrados>(tabla: T, datos: Entrada): Promise<RegistroG<T>> {
    // These fields feed the id. Commitments have no name and are told apart by week and activity.
    const { nombre, semana, actividad } = datos;
    const id = idSembrado(this.g.auditoria, tabla, nombre, semana, actividad);
    await this.operar({ id, accion: "guardar", tabla, datos });
    // Counted after the operation succeeds, so a refused record does not appear in the totals.
    this.creados[tabla]++;
    return deId<{ id: string }>(this.g[tabla], id) as RegistroG<T>;
  }
}

async function sembrarPersonas(s: Siembra, conCapataz: boolean): Promise<void> {
  const { txt } = leerProyecto(s.sesion);
  // The fallback name ensures that a document without people gets at least one. Activities and
  // commitments depend on that when they read `personas[0]!`.
  const residente = txt("resp") || "Ing. Residente de Obra";
  const candidatos: [nombre: string, especialidad: string, funcion: string][] = [
    [residente, "Dirección y Producción Lean", "Residente"],
    [txt("sup"), "Control y Supervisión", "Supervisor"],
    [conCapataz ? "Maestro / Capataz General" : "", "Frentes operativos y cuadrillas", "Capataz"],
  ];
  const nombreDe = (nombre: string) => nombre.trim().toLowerCase();
  // The list of people is read again on each turn, so if the supervisor has the same name as the
  // resident, the person is added once. Blank names are skipped, which is also how the foreman is
  // left out when not requested.
  for (const [nombre, especialidad, funcion] of candidatos) {
    if (!nombre || s.g.personas.some(p => nombreDe(p.nombre) === nombreDe(nombre))) continue;
    await s.guardar("personas", { nombre, especialidad, funcion });
  }
}

async function sembrarEquipos(s: Siembra): Promise<void> {
  // Equipment charged as a percentage of labour (`%MO`) and rows without a description are left
  // out.
  const recursos = s.sesion.db
    .listado("recursos")
    .filter(r => r.tipo === "Equipo" && r.und !== "%MO" && texto(r.desc) !== "")
    .map(r => ({
      codigo: limpiarCodigoAct(r.cod, "EQ"),
      nombre: texto(r.desc),
      observacion: `Sincronizado de Recursos (${texto(r.und) || "hm"})`,
    }));
  const fichas = leerEquiposHm(s.sesion)
    .filter(({ nombre }) => texto(nombre) !== "")
    .map(({ codigo, nombre, potenciaHp }) => ({
      codigo: limpiarCodigoAct(codigo, "HM"),
      nombre,
      observacion: `Costo horario HM${potenciaHp ? ` · ${potenciaHp} HP` : ""}`,
    }));
  // Resources go first and the limit applies to the joined list: with 30 resources and 25 cost
  // sheets, 10 sheets are considered.
  const delPresupuesto = [...recursos, ...fichas].slice(0, MAX.equipos);
  const usados = usadosEn(s.g.equipos);
  const vigentes = usadosEn(delPresupuesto);
  // Los que cambiaron de código en el presupuesto siguen siendo los mismos.
  const conOtroCodigo = new Set(
    s.g.equipos.flatMap(({ codigo, nombre }) => (vigentes.has(normalizarCodigo(codigo)) ? [] : nombre)),
  );
  for (const equipo of delPresupuesto) {
    // `usados` also grows with each new item, so a code repeated within the budget is added once.
    // The name is cut to 140 because that is how it is saved below.
    if (usados.has(normalizarCodigo(equipo.codigo)) || conOtroCodigo.has(equipo.nombre.slice(0, 140)))
      continue;
    await s.guardar("equipos", {
      ...equipo,
      codigo: codigoUnico(equipo.codigo, usados, "EQ"),
      nombre: equipo.nombre.slice(0, 140),
      estado: "Disponible",
    });
  }
}

/** El frente de cada capítulo con trabajo por hacer. */
async function sembrarFrentes(
  s: Siembra,
  metas: readonly MetaPartida[],
): Promise<ReadonlyMap<string, string>> {
  // One entry per chapter, in order of first appearance. If the name varies between metas, the
  // last one stays.
  const capitulos = new Map(metas.map(({ cap, capNombre }) => [cap, capNombre]));
  const usados = usadosEn(s.g.frentes);
  const porCapitulo = new Map<string, string>();
  for (const [cap, titulo] of [...capitulos].slice(0, MAX.frentes)) {
    // Matched by name, cut to the saved length and ignoring case, so repeating the seeding reuses
    // the front.
    const existente = s.g.frentes.find(f => f.nombre.toLowerCase() === titulo.slice(0, 120).toLowerCase());
    // Counts the fronts created in this run, not the existing ones. If `F-01` is already taken,
    // codigoUnico gives `F-01-2`.
    const numero = String(s.creados.frentes + 1).padStart(2, "0");
    const frente =
      existente ??
      (await s.guardar("frentes", {
        codigo: codigoUnico(`F-${numero}`, usados, "F01"),
        nombre: titulo.slice(0, 120),
        sector: `Sector base · Cap. ${cap}`,
      }));
    porCapitulo.set(cap, frente.id);
  }
  // With no chapters there would be no front at all, and sembrarActividades needs `frentes[0]!`.
  if (s.g.frentes.length === 0) {
    const codigo = codigoUnico("F-01", usados, "F01");
    await s.guardar("frentes", { codigo, nombre: "Frente Principal de Obra", sector: "Sector 01" });
  }
  return porCapitulo;
}

/**
 * Starter activities for a document with no activities when the budget gives none either. The last
 * column is the predecessor.
 */
const GUIA = [
  ["A-01", "Trazo, replanteo y habilitación de frente", "m2", 120, 2, ""],
  ["A-02", "Excavación y perfilado por sectores", "m3", 80, 3, "A-01"],
  ["A-03", "Vaciado y control de concreto estructural", "m3", 45, 3, "A-02"],
] as const;

async function sembrarActividades(
  s: Siembra,
  metas: readonly MetaPartida[],
  frentes: ReadonlyMap<string, string>,
  inicio: string,
): Promise<void> {
  const { actividades, config } = s.g;
  // Needs people and fronts already seeded. Its front also serves chapters that were left without
  // one by the limit.
  const comun = {
    frente: s.g.frentes[0]!.id,
    responsable: s.g.personas[0]!.id,
    desde: inicio,
  };
  // An activity is recognized by its partida or, if it has none, by its own code. That is why the
  // filter below tries both the original code and the cleaned one.
  const planeadas = new Set(actividades.map(a => clave(a.partida || a.codigo)));
  const usados = usadosEn(actividades);
  const contrato = new Map(s.sesion.db.listado("contrato").map(fila => [clave(fila.cod), fila]));
  const cadenas = new Map<string, { codigo: string; largo: number }>();
  // What is already planned is removed before the limit is applied, so a later run continues with
  // the metas that were left out.
  const nuevas: Entrada[] = metas
    .filter(({ cod }) => ![cod, limpiarCodigoAct(cod, cod)].some(codigo => planeadas.has(clave(codigo))))
    .slice(0, MAX.actividades)
    .map(meta => {
      const codigo = codigoUnico(meta.cod, usados, "ACT");
      const unidad = meta.und.slice(0, 20) || "und";
      // Con otra unidad no se puede vincular, y la siembra entera se negaría por una partida.
      const vinculada = contrato.get(clave(meta.cod));
      const partida = clave(vinculada?.und) === clave(unidad) ? texto(vinculada?.cod) : "";
      const cadena = cadenas.get(meta.cap);
      // Each activity follows the previous one of its chapter until the chain holds 8. The ninth
      // starts a new chain with no predecessor, which keeps a long chapter from becoming a single
      // sequence.
      const sigue = cadena && cadena.largo < MAX.cadena;
      cadenas.set(meta.cap, { codigo, largo: sigue ? cadena.largo + 1 : 1 });
      // The duration is quantity over daily output, rounded up and kept between 1 and 24: 95 at 20
      // per day is 4.75, so 5 days. Without an output it is 3. The quantity is at least 0.01.
      return {
        ...comun,
        codigo,
        nombre: meta.desc.slice(0, 180),
        frente: frentes.get(meta.cap) ?? comun.frente,
        partida,
        cantidad: Math.max(0.01, redondear(meta.metrado)),
        unidad,
        duracion: meta.rend ? Math.min(24, Math.max(1, Math.ceil(meta.metrado / meta.rend))) : 3,
        predecesoras: sigue ? cadena.codigo : "",
      };
    });
  // The guide is used just when the document has no activities; otherwise an empty list means
  // there is nothing to add.
  if (actividades.length === 0 && nuevas.length === 0) {
    for (const [codigo, nombre, unidad, cantidad, duracion, predecesoras] of GUIA) {
      nuevas.push({ ...comun, codigo, nombre, unidad, cantidad, duracion, predecesoras });
    }
  }
  if (nuevas.length === 0) return;
  // The order continues after the existing activities: with 5 already there, the new ones get 5,
  // 6, 7 and so on.
  const numeradas = nuevas.map((a, i) => ({
    id: idSembrado(actividades, "actividades", a.codigo),
    ...a,
    orden: actividades.length + i,
  }));
  // The operation carries the complete list, with the existing activities first. The start date in
  // the configuration is set just for the first plan, so a later seeding does not move it.
  const datos = {
    actividades: [...actividades, ...numeradas],
    config: actividades.length === 0 ? { ...config, inicio } : config,
    nombre: TRAIDAS,
  };
  await s.operar({ id: randomUUID(), accion: "planificar", datos });
  // This path does not go through guardar, so the count is set by hand.
  s.creados.actividades = nuevas.length;
}

async function sembrarSemana(s: Siembra, inicio: string): Promise<void> {
  // Any existing week stops this step, so repeating the seeding does not add commitments to a plan
  // already under way.
  if (s.g.semanas.length > 0 || s.g.actividades.length === 0) return;
  const lunes = lunesDeFecha(inicio);
  const semana = await s.guardar("semanas", { nombre: "Semana 01 · Arranque LPS", inicio: lunes });
  const tareas = s.g.actividades.filter(a => !a.resumen && a.cantidad > 0).slice(0, MAX.compromisos);
  for (const [i, a] of tareas.entries()) {
    // Takes what fits in 5 days at an even pace: 120 units over 8 days give 75, and over 3 days
    // the full 120. A zero duration counts as 3.
    const parte = redondear(a.cantidad * Math.min(1, 5 / Math.max(1, a.duracion || 3)));
    // The amount does not exceed the activity's quantity, and the 0.01 floor yields to it. Due
    // dates are staggered: 2, 3, 4 and 5 days after the week's start.
    await s.guardar("compromisos", {
      semana: semana.id,
      actividad: a.id,
      cantidad: Math.min(a.cantidad, Math.max(0.01, parte)),
      responsable: a.responsable || s.g.personas[0]!.id,
      hasta: addDays(lunes, Math.min(5, i + 2)),
      criterio: `Metrado ejecutado y liberado en frente (${a.unidad})`,
      aceptacion: "Propuesta inicial Last Planner (editable antes de comprometer)",
    });
  }
}

/** Aplica las operaciones a una copia del documento: la obra no cambia. */
export function ensayar({ db }: ObraSesion, g: DocumentoGestion, autor: string): Ejecutar {
  // The time, date and contract are read once, so all the operations in one rehearsal share them.
  const comun = {
    autor,
    ahora: new Date().toISOString(),
    hoy: hoyGestion(),
    contratos: db.listado("contrato"),
  };
  // Each operation builds on the result of the previous one. If one throws, the assignment does
  // not happen and the rehearsal keeps its last good document.
  let ensayo = g;
  return operacion => (ensayo = aplicarGestion(ensayo, operacion, { ...comun, huella: operacion.id }));
}

/** Cómo se llama cada registro que el segundo documento tiene de más. */
export function nombresNuevos(
  antes: DocumentoGestion,
  despues: DocumentoGestion,
): Partial<Record<keyof Sembrados, readonly string[]>> {
  // Commitments are not listed because they are saved without a name.
  const tablas = ["frentes", "actividades", "semanas", "personas", "equipos"] as const;
  return Object.fromEntries(
    tablas.map(tabla => {
      // Compared by id, so a record that was just renamed does not count as new.
      const previos = porId<{ readonly id: string }>(antes[tabla]);
      return [tabla, despues[tabla].filter(({ id }) => !previos.has(id)).map(({ nombre }) => nombre)];
    }),
  );
}

/** Cada registro es una operación: si una se niega, lo ya agregado queda y repetir sigue donde iba. */
export async function sembrarLeanDesdeObra(
  sesion: ObraSesion,
  g: DocumentoGestion,
  inicioObra: string,
  ejecutar: Ejecutar,
  modo: ModoSiembra,
  r: ResultadoMotor | null,
): Promise<{ g: DocumentoGestion; creados: Sembrados }> {
  const s = new Siembra(sesion, g, ejecutar);
  const conCampo = modo !== "lean";
  // Order matters from here on: activities need a person and a front, and the week needs the
  // activities. In `lean` mode people are seeded only if the document has none.
  if (conCampo || g.personas.length === 0) await sembrarPersonas(s, conCampo);
  if (conCampo) await sembrarEquipos(s);
  if (modo !== "campo") {
    const metas = Object.values(extraerMetasLean(sesion, r).metasPartida).filter(m => m.metrado > 0);
    // An invalid start date falls back to the one in the document's configuration.
    const inicio = esFecha(inicioObra) ? inicioObra : g.config.inicio;
    const frentes = await sembrarFrentes(s, metas);
    await sembrarActividades(s, metas, frentes, inicio);
    await sembrarSemana(s, inicio);
  }
  return { g: s.g, creados: s.creados };
}
