// Sube lo que cambió en este equipo y baja lo de los demás. En ese orden: un cierre vale con lo que se sabía al cerrar.
import { alimentaElCierre } from "../cierres/politica";
import { esTramite } from "../cierres/reapertura";
import { ErrorUsuario } from "../errores";
import { parseHlc } from "../hlc";
import { esRegistro, soloTexto } from "../leer";
import { validarDatosFila } from "../sync/filas";
import { ORDEN_SUBIDA, UNICA } from "../sync/tablas";
import type { Almacen, EntradaSalida, FilaAjustada, FilaApartada } from "./almacen";
import { ApiError, type NubeClient, type RespuestaNube } from "./cliente";
import {
  autorDe,
  BORRADA,
  escritasEntre,
  historiaDe,
  LAS_DEMAS,
  LUGAR,
  perdidasDe,
  selloDeColumna,
  subioSinSaberlo,
} from "./combinar";
import {
  type AjusteNube,
  type CambioNube,
  claveFila,
  type EnvioNube,
  type FilaNube,
  SIN_FILA,
} from "./formato";

const FILAS = 2000;
const BYTES = 4 * 2 ** 20;
const HORA = 3_600_000;
const MARGEN_RELOJ = 23 * HORA;
const MSG_CUARENTENA = "Esta fila llegó de la nube y no se usó: ";
const MSG_RESTAURADO = "El servidor se acaba de restaurar de un respaldo. Sincronice otra vez.";
const MSG_INCOMPLETA =
  "La respuesta del servidor llegó incompleta y no se usó. Su trabajo sigue en este equipo: sincronice otra vez y, si se repite, avise a quien administra el servidor.";

export interface ResultadoSync {
  tablas: ReadonlySet<string>;
  /** Filas que un reloj adelantado había fechado en el futuro. */
  reselladas: number;
  subidas: number;
  /** Por qué el servidor no aceptó algo, una vez cada motivo. */
  rechazos: readonly string[];
  /** Los sustentos que el servidor no recibe por su tamaño. */
  noCaben: readonly string[];
  rol: string;
}

interface Tramo {
  epoca: string;
  rol: string;
  filas: readonly unknown[];
  perdidas: readonly unknown[];
  hasta: number;
  mas: boolean;
}

/** Una respuesta a medias no dice que el servidor esté vacío ni que aceptó algo. */
export function exigirCampos(
  datos: Readonly<Record<string, unknown>>,
  textos: string[],
  listas: string[],
): void {
  const completa =
    textos.every(campo => soloTexto(datos[campo]) !== "") &&
    listas.every(campo => Array.isArray(datos[campo]));
  if (!completa) throw new ApiError(502, "respuesta", MSG_INCOMPLETA);
}

/** Repetirlo no cambia nada: da el rol que la cuenta ya tiene. */
export async function crearEnNube(
  nube: NubeClient,
  id: string,
  nombre: string,
  tipo: "obra" | "biblioteca",
): Promise<string> {
  const datos = await nube.put(`/api/v1/obras/${encodeURIComponent(id)}`, { nombre, tipo });
  exigirCampos(datos, ["rol"], []);
  return soloTexto(datos.rol);
}

/** «30/12/2026 16:05». */
const fecha = (ms: number): string =>
  new Date(ms)
    .toLocaleString("es-PE", {
      day: "2-digit",
      month: "2-digit",
      year: "numeric",
      hour: "2-digit",
      minute: "2-digit",
      hourCycle: "h23",
    })
    .replace(",", "");

export class SyncClient {
  /** El que dijo el servidor la última vez. */
  rol = "";
  readonly #tablas = new Set<string>();
  readonly #rechazos = new Set<string>();
  readonly #ruta: string;
  #filas = FILAS;
  #deUnoEnUno = false;
  #repuso = false;
  readonly #noCaben = new Map<string, string>();

  constructor(
    private readonly nube: NubeClient,
    obra: string,
    private readonly almacen: Almacen,
    private readonly esquema: number,
  ) {
    this.#ruta = `/api/v1/obras/${encodeURIComponent(obra)}/cambios`;
  }

  async sincronizar(): Promise<ResultadoSync> {
    const { almacen } = this;
    const { respaldo } = almacen;
    const { epoca, hasta } = await this.#pedir(0);
    const reselladas = almacen.realinear();
    const conocida = almacen.epoca();
    // Un respaldo puesto sin cambiar la época también se nota: le faltan números que aquí ya se vieron.
    const volvio = conocida !== null && (conocida !== epoca || hasta < almacen.cursor());
    const desde = respaldo?.leido() ?? null;
    if (volvio || (desde !== null && respaldo!.cambiaUnMes((await this.#leerDesde(desde)).filas))) {
      // La época se fija al final: si algo falla antes, se repite todo.
      await this.#encolarTodo();
    }
    if (conocida !== epoca) almacen.fijarEpoca(epoca);
    let subidas = 0;
    do subidas += await this.#subir(epoca);
    while (!(await this.#bajar(epoca)));
    respaldo?.olvidar();
    return this.#resultado(reselladas, subidas);
  }

  async #encolarTodo(haceFalta = (_: readonly FilaNube[]) => true): Promise<boolean> {
    const { filas, leido } = await this.#leerDesde(0);
    if (!haceFalta(filas)) return false;
    this.almacen.reiniciar();
    this.almacen.encolarTodo(filas, leido);
    return true;
  }

  /** Solo baja: para una base sin nada propio que subir. */
  async pull(): Promise<ResultadoSync> {
    const { epoca } = await this.#pedir(0);
    await this.#bajar(epoca);
    this.almacen.fijarEpoca(epoca);
    return this.#resultado(0, 0);
  }

  #resultado(reselladas: number, subidas: number): ResultadoSync {
    return {
      tablas: this.#tablas,
      reselladas,
      subidas,
      rechazos: [...this.#rechazos],
      noCaben: [...this.#noCaben.values()],
      rol: this.rol,
    };
  }

  // ——— Subir ———

  async #subir(epoca: string): Promise<number> {
    const { almacen, esquema } = this;
    let subidas = 0;
    for (;;) {
      const previo = almacen.envioPendiente();
      const entradas = previo ? almacen.leerEnviadas(previo.seqs) : this.#porSubir();
      if (entradas.length === 0) {
        if (!previo) return subidas;
        almacen.anotarEnvio(null);
        continue;
      }
      if (this.#noCaben.has(entradas[0]!.id)) return subidas;
      const cambios = agruparCambios(entradas);
      const envio = previo ?? {
        envio: crypto.randomUUID(),
        visto: almacen.cursor(),
        filas: cambios.map(({ tbl, id, hlc }) => ({ tbl, id, hlc })),
        seqs: entradas.map(({ seq }) => seq),
        ...((await this.#cierraSinSaber(cambios)) && { equipo: crypto.randomUUID() }),
      };
      if (!previo) almacen.anotarEnvio(envio);
      const cuerpo: EnvioNube = {
        equipo: envio.equipo ?? almacen.equipo,
        equipos: almacen.equipos,
        epoca,
        envio: envio.envio,
        visto: envio.visto,
        esquema,
        cambios,
      };
      let datos: RespuestaNube["datos"];
      try {
        datos = await this.nube.post(this.#ruta, cuerpo);
      } catch (error) {
        almacen.exigirAbierto();
        if (error instanceof ApiError && error.status === 413 && this.#noCabe(entradas)) continue;
        throw error;
      }
      almacen.exigirAbierto();
      exigirCampos(datos, ["epoca"], ["ajustes"]);
      if (datos.epoca !== epoca) throw new ApiError(409, "epoca", MSG_RESTAURADO);
      const ajustes = (datos.ajustes as unknown[]).filter(esFila) as AjusteNube[];
      if (await this.#reponeLoPresentado(ajustes)) continue;
      this.#asentar(envio.seqs, cambios, ajustes);
      subidas += cambios.length;
    }
  }

  /** Si otro reabrió un mes que aquí se presentó, sube antes el mes como estaba, y después que se presentó. */
  async #reponeLoPresentado(ajustes: readonly AjusteNube[]): Promise<boolean> {
    const { reabreUnPresentado } = this.almacen;
    const rechazado = ajustes.some(({ tbl, motivo }) => motivo === "rechazada" && esTramite(tbl));
    if (!rechazado || this.#repuso || !reabreUnPresentado) return false;
    this.#repuso = true;
    return this.#encolarTodo(reabreUnPresentado);
  }

  /** Lo siguiente por subir; cada sustento va solo si juntos no cupieron. */
  #porSubir(): readonly EntradaSalida[] {
    const entradas = this.almacen.leerSalida(FILAS, BYTES);
    const sustento = this.#deUnoEnUno ? entradas.findIndex(esSustento) : -1;
    return sustento < 0 ? entradas : entradas.slice(0, sustento || 1);
  }

  /** Un sustento que el servidor no recibe no detiene lo demás. Falso si no es por ellos. */
  #noCabe(entradas: readonly EntradaSalida[]): boolean {
    const { almacen } = this;
    const sustento = entradas.find(esSustento);
    if (!sustento) return false;
    almacen.anotarEnvio(null);
    this.#deUnoEnUno = true;
    if (entradas.length === 1 && almacen.posponer?.(sustento))
      this.#noCaben.set(sustento.id, soloTexto(sustento.data?.nombre));
    return true;
  }

  /** Cierra un mes un archivo anterior a lo que el mismo equipo ya subió: no lo conoce, como si fuera de otro. */
  async #cierraSinSaber(cambios: readonly CambioNube[]): Promise<boolean> {
    const { almacen } = this;
    if (!cambios.some(({ tbl, deleted, operacion }) => tbl === "cierres" && !deleted && operacion))
      return false;
    const { filas } = await this.#leerDesde(almacen.cursor());
    return filas
      .filter(({ tbl, hlc }) => autorDe(hlc) === almacen.equipo && alimentaElCierre(tbl))
      .some(fila => {
        const aqui = almacen.selloDe(fila);
        // Una borrada hace tiempo ya no está aquí.
        return aqui === null ? !fila.deleted : aqui !== "pendiente" && fila.hlc > aqui;
      });
  }

  #asentar(seqs: readonly number[], cambios: readonly CambioNube[], ajustes: readonly AjusteNube[]): void {
    const { almacen } = this;
    // De varios cambios de una fila, el último es como quedó aquí; de dos ajustes, vale el último.
    const enviadas = new Map(cambios.map(cambio => [claveFila(cambio), cambio]));
    const filas = new Map<string, FilaAjustada>();
    const apartadas: FilaApartada[] = [];
    for (const { motivo, detalle, ...ajuste } of ajustes) {
      const clave = claveFila(ajuste);
      const enviada = enviadas.get(clave);
      if (!enviada) continue;
      const fallo = this.#fallo(ajuste);
      if (fallo) {
        apartadas.push({ fila: ajuste, motivo: fallo });
        continue;
      }
      const { hlc: enviado, deleted, base, cierre } = enviada;
      // Lo que se creó y se borró antes de subir no pasó.
      const seEscribio = !deleted || base !== null || subioSinSaberlo(ajuste, enviada);
      const sinFila = ajuste.deleted && !ajuste.data;
      // Si otro la trae, quien la borró tiene que saberlo.
      if (sinFila && deleted && seEscribio) continue;
      const fila = sinFila ? { ...ajuste, hlc: SIN_FILA } : ajuste;
      if (motivo === "rechazada" && detalle && perdidasDe(enviada, fila, almacen.equipo).length > 0) {
        this.#rechazos.add(detalle);
      }
      const porQue = detalle ? `${motivo}: ${detalle}` : (filas.get(clave)?.motivo ?? motivo);
      filas.set(clave, { ...fila, enviado, motivo: seEscribio ? porQue : null, cierre });
    }
    this.#anotar(almacen.asentar(seqs, [...filas.values()], apartadas, cambios));
  }

  // ——— Bajar ———

  async #leerDesde(leido: number): Promise<{ filas: FilaNube[]; leido: number }> {
    const filas: FilaNube[] = [];
    for (let mas = true; mas; ) {
      const tramo = await this.#leer(leido);
      for (const fila of tramo.filas)
        if (esFila(fila) && fila.tbl !== "adjuntos" && !this.#fallo(fila)) filas.push(fila);
      mas = tramo.mas && tramo.hasta > leido && tramo.filas.length > 0;
      leido = tramo.hasta;
    }
    return { filas, leido };
  }

  /** Con muchos sustentos, las filas de siempre no caben en una respuesta. */
  async #leer(desde: number): Promise<Tramo> {
    try {
      return await this.#pedir(this.#filas, desde);
    } catch (error) {
      if (!(error instanceof ApiError && error.codigo === "tamano") || this.#filas === 1) throw error;
      this.#filas = Math.ceil(this.#filas / 10);
      return this.#leer(desde);
    }
  }

  async #pedir(limite: number, desde = this.almacen.cursor()): Promise<Tramo> {
    const { almacen } = this;
    const consulta = new URLSearchParams({ desde: String(desde), limite: String(limite) });
    const { datos, hora } = await this.nube.pedir("GET", `${this.#ruta}?${consulta}`);
    almacen.exigirAbierto();
    if (hora !== null) exigirFecha(almacen.ahora(), hora);
    exigirCampos(datos, ["epoca", "rol"], ["filas"]);
    const { hasta, mas } = datos;
    if (typeof hasta !== "number" || typeof mas !== "boolean") {
      throw new ApiError(502, "respuesta", MSG_INCOMPLETA);
    }
    this.rol = soloTexto(datos.rol);
    if (Array.isArray(datos.equipos)) almacen.tambienSuyos?.(datos.equipos.map(soloTexto).filter(Boolean));
    return {
      epoca: soloTexto(datos.epoca),
      rol: this.rol,
      filas: datos.filas as unknown[],
      perdidas: Array.isArray(datos.perdidas) ? datos.perdidas : [],
      hasta,
      mas,
    };
  }

  /** Falso si se cerró un período mientras tanto: lo que falta bajar no entró en ese cierre, que sube antes. */
  async #bajar(epoca: string): Promise<boolean> {
    const cierre = this.almacen.cierrePendiente();
    for (let mas = true; mas; ) {
      const desde = this.almacen.cursor();
      const tramo = await this.#leer(desde);
      if (tramo.epoca !== epoca) throw new ApiError(409, "epoca", MSG_RESTAURADO);
      if (this.almacen.cierrePendiente() !== cierre) return false;
      // Un servidor que dice que hay más sin avanzar o sin dar nada no termina nunca.
      mas = tramo.mas && tramo.hasta > desde && tramo.filas.length > 0;
      this.#recibir(tramo);
    }
    return true;
  }

  #recibir({ filas: recibidas, hasta, perdidas }: Tramo): void {
    const { almacen } = this;
    const filas: FilaNube[] = [];
    const apartadas: FilaApartada[] = [];
    for (const recibida of recibidas) {
      if (!esFila(recibida)) continue;
      const fallo = this.#fallo(recibida);
      const sello = fallo ? null : almacen.selloDe(recibida);
      if (fallo) apartadas.push({ fila: recibida, motivo: fallo });
      // Lo que espera subir se combina en el servidor con lo que llega; en lo demás manda la nube.
      else if (sello !== "pendiente" && sello !== recibida.hlc) filas.push(recibida);
    }
    const suyas = perdidas.filter(esFila).filter(fila => !this.#fallo(fila));
    this.#anotar(almacen.recibir(filas, apartadas, hasta, suyas));
  }

  #fallo({ tbl, id, hlc, data }: FilaNube): string | null {
    if (!parseHlc(hlc)) return MSG_CUARENTENA + "su sello no es válido.";
    if ((UNICA[tbl] ?? id) !== id) return MSG_CUARENTENA + "la obra ya tiene la suya.";
    const revisada = validarDatosFila(tbl, data);
    return revisada.ok ? null : MSG_CUARENTENA + revisada.motivo;
  }

  #anotar(tablas: readonly string[]): void {
    for (const tabla of tablas) this.#tablas.add(tabla);
  }
}

/** Con otra fecha, este equipo rechazaría lo de los demás y perdería lo suyo. */
function exigirFecha(aqui: number, alla: number): void {
  if (Math.abs(aqui - alla) <= MARGEN_RELOJ) return;
  throw new ErrorUsuario(
    `La fecha de este equipo es ${fecha(aqui)} y la del servidor ${fecha(alla)}. Corríjala para sincronizar.`,
    "reloj",
  );
}

const esSustento = ({ tbl, operacion }: EntradaSalida): boolean => tbl === "adjuntos" && !operacion;

const esFila = (valor: unknown): valor is FilaNube =>
  esRegistro(valor) &&
  [valor.tbl, valor.id, valor.hlc].every(texto => typeof texto === "string" && texto !== "");

const orden = new Map(ORDEN_SUBIDA.map((tabla, i) => [tabla, i]));

/** Las filas que van enteras: la primera vez, o cuando el servidor volvió a un respaldo. */
const ENTERAS = "enteras";

/**
 * Los cambios seguidos de una misma clase —sueltos, de una operación o de filas enteras—, uno por fila: nadie se
 * entera de que «perdió» lo que él mismo volvió a escribir. Lo que ya salió en un envío sin respuesta no se une con lo
 * que vino después: la nube quizá lo tiene.
 */
export function agruparCambios(entradas: readonly EntradaSalida[]): CambioNube[] {
  const tramos: { clase: string; filas: Map<string, Pendiente> }[] = [];
  for (const { seq: _, envio = "", ...cambio } of entradas) {
    const clase = cambio.operacion ?? (cambio.base === undefined ? ENTERAS : envio);
    let tramo = tramos.at(-1);
    if (tramo?.clase !== clase) tramos.push((tramo = { clase, filas: new Map() }));
    const clave = claveFila(cambio);
    const primero = tramo.filas.get(clave);
    tramo.filas.set(clave, primero ? sinLoDeshecho(primero, cambio) : cambio);
  }
  return tramos.flatMap(({ clase, filas }) => {
    const cambios = sinSumaPerdida([...filas.values()]);
    // Las enteras ya vienen en su orden.
    return clase === ENTERAS
      ? cambios
      : cambios.sort((a, b) => (orden.get(a.tbl) ?? 0) - (orden.get(b.tbl) ?? 0));
  });
}

type Pendiente = Omit<EntradaSalida, "seq">;

/** Lo que se escribió y se deshizo antes de subir no se escribió: sus columnas suben con su sello de antes. */
function sinLoDeshecho({ base, previa }: Pendiente, cambio: Pendiente): Pendiente {
  const { tbl, sellos } = cambio;
  if (!base || !previa || !sellos) return { ...cambio, base, previa };
  const escritas = escritasEntre(tbl, { data: base }, cambio);
  // La que se borró y se escribe en otro mes es nueva allí.
  const sigueAlli = !escritas.includes(BORRADA) && !escritas.includes(LUGAR);
  const deshecha = (columna: string) =>
    !escritas.includes(columna) &&
    (sigueAlli || (columna !== BORRADA && columna !== LUGAR)) &&
    selloDeColumna({ hlc: "", sellos }, columna) !== selloDeColumna(previa, columna);
  const quedan = Object.entries(sellos).filter(([columna]) => columna === LAS_DEMAS || !deshecha(columna));
  return { ...cambio, base, previa, sellos: { ...previa.sellos, ...Object.fromEntries(quedan) } };
}

/**
 * La fila de planilla que se escribió y se borró antes de subir no pasó, ni la cantidad que la sumaba, ni su aprobación: quien
 * traiga de vuelta el registro la tendría sin nada que la mida.
 */
function sinSumaPerdida(cambios: readonly Pendiente[]): CambioNube[] {
  const midieron = new Set(
    cambios.flatMap(({ deleted, base, data }) => (deleted && base === null && data?.reg) || []),
  );
  return cambios.map(({ previa, ...cambio }) => {
    const { id, deleted, base, data, sellos } = cambio;
    if (!deleted || !base || !previa || !midieron.has(id)) return cambio;
    const [cant, estado] = ["cant", "estado"].map(columna => historiaDe(previa, columna)) as [string, string];
    const deAntes = { cant: base.cant ?? null, estado: base.estado ?? null };
    return { ...cambio, data: { ...data, ...deAntes }, sellos: { ...sellos, cant, estado } };
  });
}
