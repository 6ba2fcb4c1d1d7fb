// Dos o tres equipos trabajan la misma obra al azar contra un servidor lento, equivocado, cortado o vuelto al respaldo de
// ayer. Al final tienen lo mismo, y todo valor que se confirmó y no quedó está en los conflictos de quien lo escribió.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { NubeClient } from "@marevia/shared/nube/cliente";
import type { AjusteNube, EnvioNube } from "@marevia/shared/nube/formato";
import { ObraDb } from "../src/main/db/obra-db";
import { ObraSesion } from "../src/main/db/sesion";
import type { MotorSql } from "../src/main/db/sqlite";
import { encolarObra } from "../src/main/nube/almacen";
import { sincronizarObra } from "../src/main/nube/sincronizar";
import { gestionNube, instalarConexionGestion } from "../src/main/servicios/gestion/nube";
import { leerGestion } from "../src/main/servicios/gestion/servicio";
import { azarDe } from "./azar";
import { ServidorNube } from "./servidor-nube";

const MINUTO = 60_000;
const OBRA = "puente";
/** Las columnas que se escriben de cada tabla. Los avances los fija el cierre de su mes. */
const COLUMNAS = { partidas: ["desc", "und", "metd"], avances: ["resp", "doc", "cant"] } as const;
type Tabla = keyof typeof COLUMNAS;
const TABLAS = Object.keys(COLUMNAS) as readonly Tabla[];
const DE_NUMEROS: readonly string[] = ["metd", "cant"];

/** Lo que alguien hizo en una fila, hasta dónde llegó. */
interface Accion {
  equipo: Equipo;
  tabla: Tabla;
  fila: string;
  sello: string;
  /** El programa terminó de golpe antes de guardarla; quizá ya había llegado al servidor. */
  olvidada?: "subida" | "perdida";
  deshecho?: Accion;
}
interface Valor extends Accion {
  columna: string;
  valor: string | number;
  confirmado?: boolean;
  /** Quien lo vio y puso otra cosa en su lugar. */
  relevos: Accion[];
}

interface Fila {
  tabla: Tabla;
  id: string;
}

class Equipo {
  sesion: ObraSesion;
  #guardada: Uint8Array;
  /** Lo hecho desde que se guardó. */
  #sinGuardar: Accion[] = [];

  constructor(
    readonly nombre: string,
    readonly juego: Juego,
  ) {
    const db = ObraDb.crear(juego.SQL, this.#ctx);
    db.setMeta({ cloud_obra_id: OBRA });
    this.sesion = new ObraSesion(this.#ctx, db, {});
    this.#guardada = db.exportar();
  }

  get #ctx() {
    const { SQL, carpeta, ahora } = this.juego;
    const carpetaRespaldos = join(carpeta, this.nombre);
    return { SQL, carpetaRespaldos, nodeId: this.nombre, appVersion: "1", now: ahora, renovarLockMs: 0 };
  }

  get db(): ObraDb {
    return this.sesion.db;
  }

  /** El programa termina de golpe en medio de una sincronización. */
  cayendo = false;

  guardar(): void {
    this.#guardada = this.db.exportar();
    this.#sinGuardar = [];
  }

  /** El programa se cae: vuelve como se guardó. */
  async caer(): Promise<void> {
    this.cayendo = false;
    for (const accion of this.#sinGuardar)
      accion.olvidada = this.juego.llego(accion) === undefined ? "perdida" : "subida";
    this.#sinGuardar = [];
    await this.sesion.cerrar({ guardar: false });
    this.sesion = new ObraSesion(this.#ctx, ObraDb.abrir(this.juego.SQL, this.#guardada, this.#ctx), {});
  }

  anotar<A extends Accion>(accion: A): A {
    this.#sinGuardar.push(accion);
    return accion;
  }

  async sincronizar(): Promise<void> {
    const antes = this.juego.valores.filter(valor => valor.equipo === this && !valor.olvidada);
    try {
      await sincronizarObra(this.juego.cliente(this), this.db, () => {});
      await gestionNube.refrescar(this.sesion);
      for (const valor of antes) valor.confirmado = true;
    } finally {
      if (!this.cayendo) this.guardar();
    }
  }
}

class Juego {
  reloj = Date.UTC(2026, 2, 1, 12);
  readonly ahora = () => this.reloj;
  readonly carpeta = mkdtempSync(join(tmpdir(), "dos-equipos-"));
  readonly servidor = new ServidorNube(this.ahora);
  readonly valores: Valor[] = [];
  /** De cada equipo y fila, los sellos que llegaron al servidor, y si los aceptó. */
  readonly #llegaron = new Map<string, Map<string, boolean>>();
  readonly diario: string[] = [];
  azar = azarDe(0);
  readonly equipos: readonly Equipo[];
  /** Lo que pasa en el próximo pedido que le toque. */
  estorbo: (() => Promise<"antes" | "despues" | "vacia" | undefined>) | null = null;
  #respaldo: ReturnType<ServidorNube["copiar"]> | null = null;
  #cuenta = 0;

  constructor(
    readonly SQL: MotorSql,
    nombres: readonly string[],
  ) {
    this.servidor.cuentas.set("clave", { usuario: "ana", ia: false });
    this.servidor.atender("PUT", `/api/v1/obras/${OBRA}`, '{"nombre":"Puente","tipo":"obra"}', "clave");
    this.equipos = nombres.map(nombre => new Equipo(nombre, this));
    instalarConexionGestion(sesion => {
      const cliente = this.cliente(this.equipos.find(equipo => equipo.sesion === sesion)!);
      return {
        get: ruta => cliente.get(ruta),
        post: (ruta, cuerpo) => cliente.post(ruta, cuerpo),
        pull: async () => {},
        avisar: () => {},
      };
    });
  }

  cliente(equipo: Equipo): NubeClient {
    const conexion: typeof fetch = async (destino, opciones) => {
      const pasa = await this.estorbo?.();
      if (pasa === "antes") throw new TypeError("fetch failed");
      const respuesta = await this.servidor.conexion(destino, opciones);
      if (opciones?.method === "POST" && String(destino).endsWith("/cambios") && respuesta.ok) {
        this.#anotarLlegada(equipo, JSON.parse(String(opciones.body)), await respuesta.clone().json());
      }
      if (pasa === "despues") throw new TypeError("fetch failed");
      if (pasa !== "vacia") return respuesta;
      return new Response("{}", { headers: { "content-type": "application/json" } });
    };
    return new NubeClient("http://nube", conexion, async () => "clave");
  }

  #anotarLlegada({ nombre }: Equipo, { cambios }: EnvioNube, respuesta: { ajustes: AjusteNube[] }): void {
    const rechazados = new Set(respuesta.ajustes.map(({ id, enviado }) => `${id} ${enviado}`));
    for (const { id, hlc, base } of cambios) {
      if (base === undefined) continue;
      const clave = `${nombre} ${id}`;
      const suyos = this.#llegaron.get(clave) ?? new Map<string, boolean>();
      this.#llegaron.set(clave, suyos.set(hlc, !rechazados.has(`${id} ${hlc}`)));
    }
  }

  /** Si el servidor aceptó el cambio en que iba; nada si no le llegó. */
  llego({ equipo, fila, sello }: Accion): boolean | undefined {
    const suyos = [...(this.#llegaron.get(`${equipo.nombre} ${fila}`) ?? [])];
    return suyos.sort().find(([hlc]) => hlc >= sello)?.[1];
  }

  uno<T>(lista: readonly T[]): T | undefined {
    return lista[Math.floor(this.azar() * lista.length)];
  }

  decir(equipo: Equipo | null, que: string): void {
    this.diario.push(`${equipo?.nombre ?? "servidor"}: ${que}`);
  }

  /** El primero comparte una obra que ya tenía filas, y los demás empiezan antes de que termine de subir. */
  compartir(): void {
    const { db } = this.equipos[0]!;
    db.setMeta({ cloud_obra_id: null });
    db.escribir("proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 300 });
    for (const id of ["x1", "x2", "x3"]) db.escribir("partidas", { id, cod: id, desc: "Losa" });
    db.setMeta({ cloud_obra_id: OBRA });
    encolarObra(db);
    for (const equipo of this.equipos) {
      equipo.db.setLocal("rol_nube", "propietario");
      equipo.guardar();
    }
  }

  // ——— Lo que hace cada uno ———

  /** Los valores que ese equipo tiene a la vista en la fila. */
  #aLaVista({ db }: Equipo, { tabla, id }: Fila, columnas: readonly string[] = COLUMNAS[tabla]): Valor[] {
    const fila = db.obtener(tabla, id) as Record<string, unknown> | null;
    return this.valores.filter(
      v => v.fila === id && columnas.includes(v.columna) && fila?.[v.columna] === v.valor,
    );
  }

  #accion(equipo: Equipo, { tabla, id }: Fila): Accion {
    return { equipo, tabla, fila: id, sello: equipo.db.hlcDe(tabla, id)! };
  }

  /** Lo que hace el usuario, si su mes no está cerrado. */
  #intentar(equipo: Equipo, que: string, hacer: () => unknown): boolean {
    try {
      hacer();
    } catch (error) {
      if (!/per[íi]odo|cerrad/.test(String(error))) throw error;
      this.decir(equipo, `${que}: no puede, el mes está cerrado`);
      return false;
    }
    this.decir(equipo, que);
    return true;
  }

  escribir(equipo: Equipo, existente: Fila | undefined): void {
    const tabla = existente?.tabla ?? this.uno(TABLAS)!;
    const columna = this.uno<string>(COLUMNAS[tabla])!;
    const n = ++this.#cuenta;
    const valor = DE_NUMEROS.includes(columna) ? n : `v${n}`;
    // Otro pudo crear a la vez la misma.
    const lugar = Math.floor(this.azar() * 9);
    const fila = existente ?? { tabla, id: `${tabla[0]}${lugar}` };
    const vistos = this.#aLaVista(equipo, fila, [columna]);
    const nueva = !equipo.db.obtener(tabla, fila.id) &&
      tabla === "avances" && { fecha: lugar < 6 ? "2026-03-10" : "2026-04-10" };
    const guardar = () => equipo.sesion.guardarFilas(tabla, [{ id: fila.id, ...nueva, [columna]: valor }]);
    if (!this.#intentar(equipo, `${fila.id}.${columna} = ${valor}`, guardar)) return;
    const escrito = equipo.anotar<Valor>({ ...this.#accion(equipo, fila), columna, valor, relevos: [] });
    this.valores.push(escrito);
    for (const visto of vistos) visto.relevos.push(escrito);
  }

  borrar(equipo: Equipo, fila: Fila): void {
    const vistos = this.#aLaVista(equipo, fila);
    const borrar = () => equipo.sesion.borrarFilas(fila.tabla, [fila.id]);
    if (!this.#intentar(equipo, `borra ${fila.id}`, borrar)) return;
    const accion = equipo.anotar(this.#accion(equipo, fila));
    for (const visto of vistos) visto.relevos.push(accion);
  }

  deshacer(equipo: Equipo): void {
    const filas = new Map(this.valores.map(({ tabla, fila }) => [fila, { tabla, id: fila }]));
    const antes = [...filas.values()].map(fila => [fila, this.#aLaVista(equipo, fila)] as const);
    if (!this.#intentar(equipo, "deshace", () => equipo.sesion.deshacer())) return;
    for (const [fila, vistos] of antes) {
      const siguen = this.#aLaVista(equipo, fila);
      const idos = vistos.filter(visto => !siguen.includes(visto));
      const vueltos = siguen.filter(valor => valor.equipo === equipo && !vistos.includes(valor));
      if (idos.length + vueltos.length === 0) continue;
      const accion = equipo.anotar(this.#accion(equipo, fila));
      for (const relevo of vueltos.flatMap(({ relevos }) => relevos)) {
        if (relevo.equipo === equipo && !relevo.olvidada) relevo.deshecho = accion;
      }
      for (const visto of idos) visto.relevos.push(accion);
    }
  }

  /** Cierra el mes que sigue, o reabre el último. */
  cerrarMes(equipo: Equipo): void {
    const { db } = equipo;
    const ultimo = db.listado("cierres").at(-1);
    const id = ++this.#cuenta;
    if (ultimo && this.azar() < 0.4) {
      db.transaccion(() => {
        for (const { id, per } of db.listado("cierre_detalle")) {
          if (per === ultimo.per) db.borrar("cierre_detalle", id);
        }
        db.borrar("cierres", ultimo.id);
        db.escribir("registro", { id: `r${id}`, accion: "Reapertura", per: ultimo.per });
      });
      this.decir(equipo, `reabre ${ultimo.per}`);
      return;
    }
    const per = Number(ultimo?.per ?? 0) + 1;
    db.transaccion(() => {
      db.escribir("cierre_detalle", { id: `d${id}`, per });
      db.escribir("cierres", { id: `c${id}`, per, estado: "Cerrado" });
      db.escribir("registro", { id: `r${id}`, accion: "Cierre", per });
    });
    this.decir(equipo, `cierra ${per}`);
  }

  async operarGestion(equipo: Equipo): Promise<void> {
    const { revision } = leerGestion(equipo.sesion);
    const n = ++this.#cuenta;
    this.decir(equipo, `frente F${n}`);
    await gestionNube.operar(equipo.sesion, {
      id: `operacion-${n}`,
      revision,
      accion: "guardar",
      tabla: "frentes",
      datos: { codigo: `F${n}`, nombre: `F${n}` },
    });
    this.frentes.push({ equipo, codigo: `F${n}` });
    equipo.guardar();
  }
  readonly frentes: { equipo: Equipo; codigo: string }[] = [];

  /** Con alguna dificultad de vez en cuando. Un fallo se repite otro día. */
  async sincronizar(equipo: Equipo): Promise<void> {
    let falta = Math.floor(this.azar() * 6);
    const dificultad = this.uno([
      "antes",
      "despues",
      "vacia",
      "otro",
      "edita",
      "cae",
      null,
      null,
      null,
    ] as const);
    this.decir(equipo, `sincroniza (${dificultad} en ${falta})`);
    this.estorbo = async () => {
      if (falta-- !== 0 || !dificultad) return undefined;
      if (dificultad === "otro") {
        const otros = this.equipos.filter(otro => otro !== equipo);
        await this.#sinFallar(this.uno(otros)!.sincronizar());
      } else if (dificultad === "edita") this.escribir(equipo, this.#algunaFila(equipo));
      else if (dificultad === "cae") {
        equipo.cayendo = true;
        return this.azar() < 0.5 ? "antes" : "despues";
      } else return dificultad;
      return undefined;
    };
    await this.#sinFallar(equipo.sincronizar());
    this.estorbo = null;
    if (equipo.cayendo) await equipo.caer();
  }

  async #sinFallar(tarea: Promise<unknown>): Promise<void> {
    try {
      await tarea;
    } catch (error) {
      const esperado =
        /conexi[óo]n|incompleta|restaurar|no respondió|Otra ventana|todavía no está en la nube/.test(
          String(error),
        );
      if (!esperado) throw error;
      this.decir(null, String(error).slice(0, 60));
    }
  }

  #algunaFila({ db }: Equipo): Fila | undefined {
    return this.uno(TABLAS.flatMap(tabla => db.listado(tabla).map(({ id }) => ({ tabla, id }))));
  }

  async paso(): Promise<void> {
    this.reloj += Math.ceil(this.azar() * 90) * MINUTO;
    const equipo = this.uno(this.equipos)!;
    const fila = this.#algunaFila(equipo);
    const suerte = this.azar() * 100;
    if (suerte < 45) this.escribir(equipo, this.azar() < 0.15 ? undefined : fila);
    else if (suerte < 50) fila && this.borrar(equipo, fila);
    else if (suerte < 56) this.deshacer(equipo);
    else if (suerte < 59) this.cerrarMes(equipo);
    else if (suerte < 62) await this.#sinFallar(this.operarGestion(equipo));
    else if (suerte < 66) equipo.guardar();
    else if (suerte < 71) {
      this.decir(equipo, "se cae");
      await equipo.caer();
    } else if (suerte < 74) {
      this.decir(null, "respaldo");
      this.#respaldo = this.servidor.copiar();
    } else if (suerte < 76 && this.#respaldo) {
      this.decir(null, "vuelve al respaldo");
      this.servidor.restaurar(this.#respaldo);
      this.#respaldo = null;
    } else await this.sincronizar(equipo);
  }

  // ——— Cómo quedó ———

  async terminar(): Promise<string[]> {
    const { equipos } = this;
    for (const equipo of [...equipos, ...equipos, ...equipos]) await equipo.sincronizar();
    const fallos: string[] = [];
    for (const tabla of [...TABLAS, "cierres", "cierre_detalle", "registro"]) {
      const distintas = new Set(equipos.map(({ db }) => JSON.stringify(db.listado(tabla))));
      if (distintas.size > 1) fallos.push([`${tabla} difiere:`, ...distintas].join("\n"));
    }
    const [gestion, ...otras] = equipos.map(({ sesion }) => leerGestion(sesion));
    if (otras.some(otra => !isDeepStrictEqual(otra, gestion))) fallos.push("La gestión difiere");
    for (const { db, nombre } of this.equipos) {
      if (db.contarPendientes() > 0) fallos.push(`${nombre} tiene cambios por subir`);
    }
    const sinDecir = this.valores.filter(valor => valor.confirmado && !this.#seSabe(valor));
    for (const { equipo, fila, columna, valor } of sinDecir) {
      fallos.push(`${equipo.nombre} no sabe que perdió ${fila}.${columna} = ${valor}`);
    }
    const codigos = new Set(gestion!.frentes.map(({ codigo }) => codigo));
    for (const { codigo } of this.frentes) {
      const dicho = this.equipos.some(({ db }) =>
        db.conflictos().some(({ perdedor }) => JSON.parse(perdedor).codigo === codigo),
      );
      if (!codigos.has(codigo) && !dicho) fallos.push(`Se perdió el frente ${codigo}`);
    }
    return fallos;
  }

  #seSabe({ equipo, tabla, fila, columna, valor, relevos }: Valor): boolean {
    const actual = equipo.db.obtener(tabla, fila) as Record<string, unknown> | null;
    if (actual?.[columna] === valor) return true;
    const vale = ({ olvidada, deshecho }: Accion): boolean =>
      olvidada !== "perdida" && (!deshecho || !!deshecho.olvidada || this.llego(deshecho) === false);
    if (relevos.some(vale)) return true;
    return equipo.db
      .conflictos()
      .some(({ row_id, perdedor }) => row_id === fila && JSON.parse(perdedor)[columna] === valor);
  }

  async cerrar(): Promise<void> {
    for (const { sesion } of this.equipos) await sesion.cerrar({ guardar: false });
    rmSync(this.carpeta, { recursive: true, force: true });
  }
}

/**
 * Lo que no se cumplió, con lo que pasó antes; vacío si todo fue bien. Cada paso tiene su azar: sin uno, los demás
 * siguen casi iguales.
 */
export async function jugar(SQL: MotorSql, semilla: number, pasos: readonly number[]): Promise<string[]> {
  const juego = new Juego(SQL, ["aaaa", "bbbb", "cccc"].slice(0, 2 + (semilla % 2)));
  try {
    juego.compartir();
    for (const paso of pasos) {
      juego.azar = azarDe(semilla * 1000 + paso);
      await juego.paso();
      // La memoria de cada copia guardada se libera entre un turno y otro del programa.
      await setImmediate();
    }
    const fallos = await juego.terminar();
    return fallos.length > 0 ? [`Semilla ${semilla}`, ...fallos, ...juego.diario] : [];
  } finally {
    await juego.cerrar();
  }
}
