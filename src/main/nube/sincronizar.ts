// Una obra al día con la nube: sube, baja, y deja en ella el rol y una sola fila por clave.
import { setTimeout as esperar } from "node:timers/promises";
import { ErrorUsuario } from "@marevia/shared/errores";
import { ApiError, type NubeClient } from "@marevia/shared/nube/cliente";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { type ResultadoSync, SyncClient } from "@marevia/shared/nube/sincronizar";
import { MSG_SIN_ACCESO, PROPIETARIO, SIN_ACCESO } from "@marevia/shared/roles";
import type { Renombrados } from "../db/codigos-de-hoy";
import { SCHEMA_VERSION } from "../db/esquema";
import type { FilaParcial } from "../db/filas-db";
import type { ObraDb } from "../db/obra-db";
import { mirarElAbierto } from "../db/periodo-abierto";
import { dejarAMedias, type Memoria, retomar } from "./a-medias";
import { crearAlmacen, type Ganchos } from "./almacen";
import { Arreglos } from "./arreglos";
import { darPorResueltosLosCierres } from "./lo-perdido";
import { MesesPresentados } from "./mes-presentado";
import { observar } from "./observar";
import { anotarSobrantes, type Sobrante, sobranteDe } from "./repetidas";

const DIAS_BORRADAS = 30;
/** Mientras se arregla lo que dos hicieron a la vez, otro puede subir más. */
const VUELTAS = 5;
/** El servidor que da el rol en esta obra. */
const SERVIDOR = "sync_servidor";
const ROL = "rol_nube";

const clienteDe = (nube: NubeClient, db: ObraDb, ganchos?: Ganchos) =>
  new SyncClient(nube, db.meta().cloud_obra_id ?? "", crearAlmacen(db, ganchos), SCHEMA_VERSION);

export interface ResultadoObra extends ResultadoSync {
  /** Valores que llegaron y una hoja no admitiría. */
  observados: readonly string[];
  /** Lo que dos personas escribieron a la vez y quedó junto. */
  deLosDos: readonly string[];
  /** Lo que estaba aprobado y dos cambiaron a la vez. */
  porAprobar: readonly string[];
  /** Lo de este equipo que tomó otro número y se cita fuera del programa, porque otra persona usó el mismo. */
  renumeradas: readonly string[];
  /** Costos de este equipo que entraron como ajuste, porque otra persona cerró antes su mes. */
  tardios: readonly string[];
}

export interface DeLaSesion {
  /** Lo que la obra usa sin tenerlo escrito y perdería con lo que otro cambió en esa tabla. */
  porFijar?(tabla: string): FilaParcial | null | undefined;
  /** Los códigos que otra persona cambió. */
  renombrar?(renombrados: Renombrados): void;
  /** Antes de subir lo que se arregló: si el programa se cae, quien perdió algo lo lee igual. */
  guardar?(): unknown;
  /** La crea otra vez en un servidor que la olvidó. Dice si sigue siendo de quien la compartió. */
  compartir?(): Promise<boolean>;
}

class Sincronizacion {
  readonly #avisos = {
    observados: new Set<string>(),
    deLosDos: new Set<string>(),
    porAprobar: new Set<string>(),
    renumeradas: new Set<string>(),
    tardios: new Set<string>(),
  };
  readonly #porCompletar = new Map<string, unknown>();
  readonly #sobrantes = new Set<Sobrante>();
  readonly #meses: MesesPresentados;
  #arreglos: Arreglos;
  readonly #cliente: SyncClient;
  /** La nube ya contestó, y lo que dos hicieron a la vez está por arreglar. */
  #aMedias = false;
  /** Lo que esperaba por su código sube con el que tiene. */
  #sinArreglo = false;

  constructor(
    private readonly nube: NubeClient,
    private readonly db: ObraDb,
    private readonly exigirAbierta: () => void,
    private readonly deLaSesion: DeLaSesion,
  ) {
    this.#meses = new MesesPresentados(db);
    this.#arreglos = new Arreglos(db, this.#meses);
    this.#cliente = clienteDe(nube, db, {
      exigirAbierta: () => this.#alContestar(),
      mirar: fila => this.#mirar(fila),
      alRecibir: () => this.#arreglos.planillas.alRecibir(),
      citasDe: (tabla, id) => this.#arreglos.citasDe(tabla, id),
      sinLaSuya: (tabla, id) => !this.#sinArreglo && this.#arreglos.codigos.sinLaSuya(tabla, id),
      nombradasPor: (tabla, fila) => this.#arreglos.codigos.nombradasPor(tabla, fila),
      mirarRespaldo: (filas, juntar) => {
        // El rol también volvió al de antes.
        fijarRol(db, this.#cliente.rol);
        this.#arreglos.mirarRespaldo(filas, juntar);
      },
      cambiaUnMes: this.#meses.cambiaUnMes,
      reabreUnPresentado: this.#meses.reabreUnPresentado,
    });
  }

  get #memoria(): Memoria {
    const [porCompletar, sobrantes] = [this.#porCompletar, this.#sobrantes];
    return { porCompletar, sobrantes, ...this.#avisos, ...this.#arreglos.memoria };
  }

  /** Sin conexión no hace falta saber qué espera subir. */
  #alContestar(): void {
    this.exigirAbierta();
    if (!this.#aMedias) {
      this.#aMedias = true;
      retomar(this.db, this.#memoria);
      this.#arreglos.antes();
    }
    this.#arreglos.alContestar();
  }

  /** Cada fila que llega, antes de escribirla. */
  #mirar(fila: FilaNube): void {
    const { db } = this;
    if (!this.#arreglos.llegaron.has(fila.tbl) && this.#porCompletar.size === 0)
      for (const [campo, valor] of Object.entries(this.deLaSesion.porFijar?.(fila.tbl) ?? {}))
        this.#porCompletar.set(campo, valor);
    for (const observado of observar(db, fila)) this.#avisos.observados.add(observado);
    this.#arreglos.mirar(fila);
    const sobrante = sobranteDe(db, fila, this.#arreglos.codigos.juntasCon);
    if (sobrante) this.#sobrantes.add(sobrante);
  }

  async hacer(): Promise<ResultadoObra> {
    const { db } = this;
    const tablas = new Set<string>();
    let resultado: ResultadoSync | undefined;
    for (let vuelta = 0; vuelta < VUELTAS; vuelta++) {
      const ultimo = await this.#cliente.sincronizar();
      this.#aMedias = false;
      dejarAMedias(db, null);
      fijarRol(db, ultimo.rol);
      db.anotarLocal(SERVIDOR, this.nube.servidor);
      const arregladas = this.#arreglar();
      for (const tabla of [...ultimo.tablas, ...this.#arreglos.llegaron, ...arregladas]) tablas.add(tabla);
      const { rechazos, noCaben } = ultimo;
      resultado = { ...(resultado ?? ultimo), tablas, rechazos, noCaben };
      const { codigos, llegaron } = this.#arreglos;
      // Lo que se escribió mientras llegaba un cierre puede ser de ese mes: el siguiente no lo cuenta si no se acepta.
      const porVer = llegaron.has("cierres") && db.contarPendientes() > 0;
      if (arregladas.length === 0 && !porVer && (this.#sinArreglo || !codigos.esperan)) break;
      this.#sinArreglo = arregladas.length === 0 && codigos.esperan;
      // Si lo arreglado no termina de subir, se avisa la próxima vez.
      dejarAMedias(db, { ...this.#avisos, ...this.#arreglos.documentos.renumerados });
      this.#arreglos = new Arreglos(db, this.#meses);
      await this.deLaSesion.guardar?.();
      this.exigirAbierta();
    }
    this.#meses.alDia();
    darPorResueltosLosCierres(db);
    if (db.contarPendientes() === 0) db.purgarBorradasAntiguas(DIAS_BORRADAS, true);
    const { observados, deLosDos, porAprobar, renumeradas, tardios } = this.#avisos;
    return {
      ...resultado!,
      observados: [...observados],
      deLosDos: [...deLosDos],
      porAprobar: [...porAprobar],
      renumeradas: [...renumeradas],
      tardios: [...tardios],
    };
  }

  /** Lo que dos hicieron a la vez, cuando ya se tiene lo de todos. Devuelve las tablas que cambió. */
  #arreglar(): string[] {
    const { db } = this;
    const arreglos = this.#arreglos;
    anotarSobrantes(db, this.#sobrantes);
    this.#sobrantes.clear();
    // Quien la bajó cuando otro la estaba subiendo todavía no tenía el proyecto.
    const otroPeriodo = elegirPeriodo(db);
    if (completar(db, this.#porCompletar) || otroPeriodo) arreglos.llegaron.add("proyecto");
    const arregladas = arreglos.arreglar();
    this.deLaSesion.renombrar?.(arreglos.codigos.renombrados());
    for (const aviso of arreglos.deLosDos.avisos) this.#avisos.deLosDos.add(aviso);
    for (const medida of arreglos.porAprobar.cuales()) this.#avisos.porAprobar.add(medida);
    for (const cambio of arreglos.numeradas.cambios) this.#avisos.renumeradas.add(cambio);
    for (const costo of arreglos.costosTarde.avisos) this.#avisos.tardios.add(costo);
    return arregladas;
  }

  /** Lo que no puede esperar a la próxima, y lo que ella tiene que saber. */
  alCortarse(): void {
    if (!this.#aMedias) return;
    this.exigirAbierta();
    const { codigos, planillas } = this.#arreglos;
    this.#meses.arreglar(true);
    codigos.arreglar();
    planillas.quitarSueltas();
    this.deLaSesion.renombrar?.(codigos.renombrados());
    dejarAMedias(this.db, this.#memoria);
  }
}

export async function sincronizarObra(
  nube: NubeClient,
  db: ObraDb,
  exigirAbierta: () => void,
  deLaSesion: DeLaSesion = {},
): Promise<ResultadoObra> {
  const sincronizacion = new Sincronizacion(nube, db, exigirAbierta, deLaSesion);
  try {
    return await sincronizacion.hacer();
  } catch (error) {
    sincronizacion.alCortarse();
    if (!(error instanceof ApiError) || error.codigo !== "sin_acceso") throw error;
    exigirAbierta();
    exigirSuServidor(nube, db);
    // A quien la compartió nadie lo quita: el servidor volvió a una copia de antes.
    if (db.getLocal(ROL) === PROPIETARIO && (await deLaSesion.compartir?.()))
      return sincronizarObra(nube, db, exigirAbierta, { ...deLaSesion, compartir: undefined });
    fijarRol(db, SIN_ACCESO);
    const queda = db.contarPendientes() > 0 ? " Lo que no alcanzó a subir se conserva en este equipo." : "";
    throw new ErrorUsuario(MSG_SIN_ACCESO + queda, SIN_ACCESO);
  }
}

/** Otro servidor no conoce la obra: no es quien para dejarla en solo lectura. */
function exigirSuServidor({ servidor }: NubeClient, db: ObraDb): void {
  const suyo = db.getLocal(SERVIDOR);
  if (!suyo || suyo === servidor) return;
  throw new ErrorUsuario(
    `Esta obra se comparte en ${suyo}, y este equipo está conectado a ${servidor}. Puede seguir trabajándola aquí; sus cambios subirán cuando se conecte a su servidor.`,
    "otro_servidor",
  );
}

/** Escribe en el proyecto los datos que siguen vacíos. */
function completar(db: ObraDb, datos: ReadonlyMap<string, unknown>): boolean {
  const proyecto: Readonly<Record<string, unknown>> | null = db.obtener("proyecto", "proyecto");
  const faltan = [...datos].filter(([campo]) => proyecto?.[campo] === null);
  if (faltan.length > 0) db.escribir("proyecto", { id: "proyecto", ...Object.fromEntries(faltan) });
  return faltan.length > 0;
}

const REINTENTOS = 5;
const PAUSA_MS = 2000;

/** La misma conexión, que repite el pedido que se cortó. Si el servidor no contestó nunca, se dice enseguida. */
function conPaciencia(nube: NubeClient): NubeClient {
  let contesto = false;
  const pedir: NubeClient["pedir"] = async (...pedido) => {
    for (let intento = 0; ; intento++) {
      try {
        const respuesta = await nube.pedir(...pedido);
        contesto = true;
        return respuesta;
      } catch (error) {
        const seCorto = error instanceof ApiError && error.status === 0;
        if (!seCorto || !contesto || intento === REINTENTOS) throw error;
        await esperar(intento * PAUSA_MS);
      }
    }
  };
  return Object.assign(Object.create(nube), { pedir });
}

/** Llena una base recién creada con la obra de la nube. Hasta tenerla entera no hay archivo: un corte no la empieza de nuevo. */
export async function bajarObra(nube: NubeClient, db: ObraDb): Promise<void> {
  fijarRol(db, (await clienteDe(conPaciencia(nube), db).pull()).rol);
  db.anotarLocal(SERVIDOR, nube.servidor);
  new MesesPresentados(db).alDia();
  elegirPeriodo(db);
  db.vaciarOutbox();
}

/** El período que se mira no viaja con la obra. Dice si faltaba. */
function elegirPeriodo(db: ObraDb): boolean {
  // Con la obra abierta no cambia: se puede estar escribiendo en él.
  if (db.obtener("proyecto", "proyecto")?.corte !== null) return false;
  mirarElAbierto(db);
  return true;
}

/** Sin rol, la obra queda en solo lectura. */
export const fijarRol = (db: ObraDb, rol: string | null): void => db.anotarLocal(ROL, rol || null);
