// Dos equipos trabajan la misma obra al azar contra un servidor lento, equivocado, cortado o vuelto al respaldo de
// ayer. Al final tienen lo mismo, y todo valor que se confirmó y no quedó está en los conflictos de quien lo escribió.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { NubeClient } from "@marevia/shared/nube/cliente";
import type { EnvioNube } from "@marevia/shared/nube/formato";
import { ObraDb } from "../src/main/db/obra-db";
import { ObraSesion } from "../src/main/db/sesion";
import type { MotorSql } from "../src/main/db/sqlite";
import { sincronizarObra } from "../src/main/nube/sincronizar";
import { gestionNube, instalarConexionGestion } from "../src/main/servicios/gestion/nube";
import { leerGestion } from "../src/main/servicios/gestion/servicio";
import { ServidorNube } from "./servidor-nube";

const MINUTO = 60_000;
const OBRA = "puente";
const COLUMNAS = ["desc", "und", "metd"] as const;
type Columna = (typeof COLUMNAS)[number];

/** Lo que alguien hizo en una fila, hasta dónde llegó. */
interface Accion {
  equipo: Equipo;
  fila: string;
  sello: string;
  /** El programa terminó de golpe antes de guardarla. */
  olvidada?: boolean;
}
interface Valor extends Accion {
  columna: Columna;
  valor: string | number;
  confirmado?: boolean;
  /** Quien lo vio y puso otra cosa en su lugar. */
  relevos: Accion[];
}

/** Siempre el mismo azar para la misma semilla. */
function azarDe(semilla: number): () => number {
  let estado = semilla;
  return () => {
    estado = (estado + 0x6d2b79f5) | 0;
    let t = Math.imul(estado ^ (estado >>> 15), 1 | estado);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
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

  guardar(): void {
    this.#guardada = this.db.exportar();
    this.#sinGuardar = [];
  }

  /** El programa se cae: vuelve como se guardó. */
  async caer(): Promise<void> {
    for (const accion of this.#sinGuardar) accion.olvidada = true;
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
    await sincronizarObra(this.juego.cliente(this), this.db, () => {});
    await gestionNube.refrescar(this.sesion);
    for (const valor of antes) valor.confirmado = true;
    this.guardar();
  }
}

class Juego {
  reloj = Date.UTC(2026, 2, 1, 12);
  readonly ahora = () => this.reloj;
  readonly carpeta = mkdtempSync(join(tmpdir(), "dos-equipos-"));
  readonly servidor = new ServidorNube(this.ahora);
  readonly valores: Valor[] = [];
  /** De cada equipo y fila, el sello más alto que llegó al servidor. */
  readonly llegaron = new Map<string, string>();
  readonly diario: string[] = [];
  readonly equipos: readonly [Equipo, Equipo];
  /** Lo que pasa en el próximo pedido que le toque. */
  estorbo: (() => Promise<"antes" | "despues" | "vacia" | undefined>) | null = null;
  #respaldo: ReturnType<ServidorNube["copiar"]> | null = null;
  #cuenta = 0;

  constructor(
    readonly SQL: MotorSql,
    readonly azar: () => number,
  ) {
    this.servidor.cuentas.set("clave", { usuario: "ana", ia: false });
    this.servidor.atender("PUT", `/api/v1/obras/${OBRA}`, '{"nombre":"Puente","tipo":"obra"}', "clave");
    this.equipos = [new Equipo("aaaa", this), new Equipo("bbbb", this)];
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
        this.#anotarLlegada(equipo, JSON.parse(String(opciones.body)));
      }
      if (pasa === "despues") throw new TypeError("fetch failed");
      if (pasa !== "vacia") return respuesta;
      return new Response("{}", { headers: { "content-type": "application/json" } });
    };
    return new NubeClient("http://nube", conexion, async () => "clave");
  }

  #anotarLlegada({ nombre }: Equipo, { cambios }: EnvioNube): void {
    for (const { id, hlc, sellos } of cambios) {
      const clave = `${nombre} ${id}`;
      if (!sellos && hlc > (this.llegaron.get(clave) ?? "")) this.llegaron.set(clave, hlc);
    }
  }

  uno<T>(lista: readonly T[]): T | undefined {
    return lista[Math.floor(this.azar() * lista.length)];
  }

  decir(equipo: Equipo | null, que: string): void {
    this.diario.push(`${equipo?.nombre ?? "servidor"}: ${que}`);
  }

  // ——— Lo que hace cada uno ———

  /** Los valores que ese equipo tiene a la vista en la fila. */
  #aLaVista({ db }: Equipo, id: string, columnas: readonly Columna[] = COLUMNAS): Valor[] {
    const fila = db.obtener("partidas", id);
    return this.valores.filter(
      v => v.fila === id && columnas.includes(v.columna) && fila?.[v.columna] === v.valor,
    );
  }

  escribir(equipo: Equipo, id: string | undefined): void {
    const columna = this.uno(COLUMNAS)!;
    const n = ++this.#cuenta;
    const valor = columna === "metd" ? n : `v${n}`;
    const vistos = id ? this.#aLaVista(equipo, id, [columna]) : [];
    const fila = id ?? `p${n}`;
    equipo.sesion.guardarFilas("partidas", [{ id: fila, [columna]: valor }]);
    const sello = equipo.db.hlcDe("partidas", fila)!;
    const nuevo = equipo.anotar<Valor>({ equipo, fila, sello, columna, valor, relevos: [] });
    this.valores.push(nuevo);
    for (const visto of vistos) visto.relevos.push(nuevo);
    this.decir(equipo, `${fila}.${columna} = ${valor}`);
  }

  borrar(equipo: Equipo, id: string): void {
    const vistos = this.#aLaVista(equipo, id);
    equipo.sesion.borrarFilas("partidas", [id]);
    const accion = equipo.anotar({ equipo, fila: id, sello: equipo.db.hlcDe("partidas", id)! });
    for (const visto of vistos) visto.relevos.push(accion);
    this.decir(equipo, `borra ${id}`);
  }

  deshacer(equipo: Equipo): void {
    const ids = new Set(this.valores.map(({ fila }) => fila));
    const antes = [...ids].map(id => [id, this.#aLaVista(equipo, id)] as const);
    const hecho = equipo.sesion.deshacer();
    if (!hecho) return;
    for (const [id, vistos] of antes) {
      const siguen = this.#aLaVista(equipo, id);
      const idos = vistos.filter(visto => !siguen.includes(visto));
      if (idos.length === 0) continue;
      const accion = equipo.anotar({ equipo, fila: id, sello: equipo.db.hlcDe("partidas", id)! });
      for (const visto of idos) visto.relevos.push(accion);
    }
    this.decir(equipo, `deshace «${hecho}»`);
  }

  cerrarMes(equipo: Equipo): void {
    const { db } = equipo;
    const per = db.contar("cierres") + 1;
    const id = `${per}-${++this.#cuenta}`;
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
    const dificultad = this.uno(["antes", "despues", "vacia", "otro", "edita", null, null, null] as const);
    this.decir(equipo, `sincroniza (${dificultad} en ${falta})`);
    this.estorbo = async () => {
      if (falta-- !== 0 || !dificultad) return undefined;
      if (dificultad === "otro") await this.#sinFallar(this.equipos.find(e => e !== equipo)!.sincronizar());
      else if (dificultad === "edita") this.escribir(equipo, this.#algunaFila(equipo));
      else return dificultad;
      return undefined;
    };
    await this.#sinFallar(equipo.sincronizar());
    this.estorbo = null;
  }

  async #sinFallar(tarea: Promise<unknown>): Promise<void> {
    try {
      await tarea;
    } catch (error) {
      const esperado = /conexi[óo]n|incompleta|restaurar|no respondió|Otra ventana/.test(String(error));
      if (!esperado) throw error;
      this.decir(null, String(error).slice(0, 60));
    }
  }

  #algunaFila = ({ db }: Equipo): string | undefined => this.uno(db.listado("partidas"))?.id;

  async paso(): Promise<void> {
    this.reloj += Math.ceil(this.azar() * 90) * MINUTO;
    const equipo = this.uno(this.equipos)!;
    const fila = this.#algunaFila(equipo);
    const suerte = this.azar() * 100;
    if (suerte < 45) this.escribir(equipo, this.azar() < 0.15 ? undefined : fila);
    else if (suerte < 50) fila && this.borrar(equipo, fila);
    else if (suerte < 56) this.deshacer(equipo);
    else if (suerte < 58) this.cerrarMes(equipo);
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
    const [a, b] = this.equipos;
    for (const equipo of [a, b, a, b, a]) await equipo.sincronizar();
    const fallos: string[] = [];
    for (const tabla of ["partidas", "cierres", "cierre_detalle", "registro"]) {
      const [enA, enB] = [a, b].map(({ db }) => JSON.stringify(db.listado(tabla)));
      if (enA !== enB) fallos.push(`${tabla} difiere:\n${enA}\n${enB}`);
    }
    const [gestionA, gestionB] = [a, b].map(({ sesion }) => JSON.stringify(leerGestion(sesion)));
    if (gestionA !== gestionB) fallos.push("La gestión difiere");
    for (const { db, nombre } of this.equipos) {
      if (db.contarPendientes() > 0) fallos.push(`${nombre} tiene cambios por subir`);
    }
    const sinDecir = this.valores.filter(valor => valor.confirmado && !this.#seSabe(valor));
    for (const { equipo, fila, columna, valor } of sinDecir) {
      fallos.push(`${equipo.nombre} no sabe que perdió ${fila}.${columna} = ${valor}`);
    }
    const codigos = new Set(leerGestion(a.sesion).frentes.map(({ codigo }) => codigo));
    for (const { codigo } of this.frentes) {
      const dicho = this.equipos.some(({ db }) =>
        db.conflictos().some(({ perdedor }) => JSON.parse(perdedor).codigo === codigo),
      );
      if (!codigos.has(codigo) && !dicho) fallos.push(`Se perdió el frente ${codigo}`);
    }
    return fallos;
  }

  #seSabe({ equipo, fila, columna, valor, relevos }: Valor): boolean {
    if (equipo.db.obtener("partidas", fila)?.[columna] === valor) return true;
    const vale = ({ equipo: quien, fila: id, sello, olvidada }: Accion) =>
      !olvidada || (this.llegaron.get(`${quien.nombre} ${id}`) ?? "") >= sello;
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

/** Lo que no se cumplió, con lo que pasó antes; vacío si todo fue bien. */
export async function jugar(SQL: MotorSql, semilla: number, pasos: number): Promise<string[]> {
  const juego = new Juego(SQL, azarDe(semilla));
  try {
    for (const equipo of juego.equipos) await equipo.sincronizar();
    for (let i = 0; i < pasos; i++) await juego.paso();
    const fallos = await juego.terminar();
    return fallos.length > 0 ? [`Semilla ${semilla}`, ...fallos, ...juego.diario] : [];
  } finally {
    await juego.cerrar();
  }
}
