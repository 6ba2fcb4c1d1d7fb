// Sube lo que cambió en este equipo y baja lo de los demás. En ese orden: un cierre vale con lo que se sabía al cerrar.
import { ErrorUsuario } from "../errores";
import { parseHlc } from "../hlc";
import { esRegistro, soloTexto } from "../leer";
import { type DatosSync, mismoValor, soloCambia, validarDatosFila } from "../sync/filas";
import { ORDEN_SUBIDA } from "../sync/tablas";
import type { Almacen, EntradaSalida, Perdida } from "./almacen";
import { ApiError, type NubeClient } from "./cliente";
import {
  type AjusteNube,
  type CambioNube,
  claveFila,
  type EnvioNube,
  type FilaNube,
  type VersionNube,
} from "./formato";

const FILAS = 2000;
const BYTES = 4 * 2 ** 20;
const HORA = 3_600_000;
const MARGEN_RELOJ = 23 * HORA;
const ADELANTO_MAX = 24 * HORA;
const MSG_CUARENTENA = "La fila recibida de la nube necesita revisión y se conservó en Conflictos: ";
const MSG_RESTAURADO = "El servidor se acaba de restaurar de un respaldo. Sincronice otra vez.";

export interface ResultadoSync {
  tablas: ReadonlySet<string>;
  /** Filas que un reloj adelantado había fechado en el futuro. */
  reselladas: number;
  subidas: number;
  /** Por qué el servidor no aceptó algo, una vez cada motivo. */
  rechazos: readonly string[];
  rol: string;
}

interface Tramo {
  epoca: string;
  rol: string;
  filas: readonly unknown[];
  hasta: number;
  mas: boolean;
}

const lista = (valor: unknown): readonly unknown[] => (Array.isArray(valor) ? valor : []);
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
  #rol = "";
  readonly #tablas = new Set<string>();
  readonly #rechazos = new Set<string>();
  readonly #ruta: string;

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
    const reselladas = almacen.realinear();
    const { epoca } = await this.#pedir(0);
    const conocida = almacen.epoca();
    if (conocida !== null && conocida !== epoca) {
      almacen.reiniciar();
      await this.#bajar(epoca);
      // La época se fija al final: si algo falla antes, se repite todo.
      almacen.encolarTodo();
    }
    if (conocida !== epoca) almacen.fijarEpoca(epoca);
    let subidas = 0;
    do subidas += await this.#subir();
    while (!(await this.#bajar(epoca)));
    return this.#resultado(reselladas, subidas);
  }

  /** Solo baja: para una base sin nada propio que subir. */
  async pull(): Promise<ResultadoSync> {
    const { epoca } = await this.#pedir(0);
    await this.#bajar(epoca);
    this.almacen.fijarEpoca(epoca);
    return this.#resultado(0, 0);
  }

  #resultado(reselladas: number, subidas: number): ResultadoSync {
    return { tablas: this.#tablas, reselladas, subidas, rechazos: [...this.#rechazos], rol: this.#rol };
  }

  // ——— Subir ———

  async #subir(): Promise<number> {
    const { almacen, esquema } = this;
    let subidas = 0;
    for (;;) {
      const previo = almacen.envioPendiente();
      const entradas = previo ? almacen.leerEnviadas(previo.seqs) : almacen.leerSalida(FILAS, BYTES);
      if (entradas.length === 0) {
        if (!previo) return subidas;
        almacen.anotarEnvio(null);
        continue;
      }
      const cambios = agruparCambios(entradas);
      const envio = previo ?? {
        envio: crypto.randomUUID(),
        visto: almacen.cursor(),
        filas: cambios.map(({ tbl, id, hlc }) => ({ tbl, id, hlc })),
        seqs: entradas.map(({ seq }) => seq),
      };
      if (!previo) almacen.anotarEnvio(envio);
      const cuerpo: EnvioNube = {
        equipo: almacen.equipo,
        envio: envio.envio,
        visto: envio.visto,
        esquema,
        cambios,
      };
      const { ajustes } = await this.nube.post(this.#ruta, cuerpo);
      almacen.exigirAbierto();
      this.#asentar(envio.seqs, cambios, lista(ajustes).filter(esFila) as unknown as readonly AjusteNube[]);
      subidas += cambios.length;
    }
  }

  #asentar(seqs: readonly number[], cambios: readonly CambioNube[], ajustes: readonly AjusteNube[]): void {
    const enviados = new Map(cambios.map(cambio => [claveFila(cambio), cambio]));
    const finales = new Map<string, AjusteNube>();
    const perdidas: Perdida[] = [];
    for (const ajuste of ajustes) {
      const enviado = enviados.get(claveFila(ajuste));
      if (!enviado) continue;
      const { tbl, id, motivo, detalle, hlc, deleted, data } = ajuste;
      const perdedor = ajuste.perdedor ?? (motivo === "rechazada" ? enviado : null);
      if (motivo === "rechazada" && detalle) this.#rechazos.add(detalle);
      const fallo = this.#fallo(ajuste);
      if (fallo) {
        perdidas.push({ tbl, id, ganador: null, perdedor: ajuste, motivo: MSG_CUARENTENA + fallo });
        continue;
      }
      if (perdedor) {
        const ganador = { hlc, deleted, data };
        const perdida = soloLoPerdido(ganador, perdedor, enviado.base);
        perdidas.push({
          tbl,
          id,
          ganador,
          perdedor: perdida,
          motivo: detalle ? `${motivo}: ${detalle}` : motivo,
        });
      }
      // De dos ajustes de una fila, vale el último.
      finales.set(claveFila(ajuste), ajuste);
    }
    const filas = [...finales].map(([clave, fila]) => ({ ...fila, enviado: enviados.get(clave)!.hlc }));
    this.#anotar(this.almacen.asentar(seqs, filas, perdidas.filter(vale)));
  }

  // ——— Bajar ———

  async #pedir(limite: number): Promise<Tramo> {
    const { almacen } = this;
    const desde = almacen.cursor();
    const { datos, hora } = await this.nube.pedir("GET", `${this.#ruta}?desde=${desde}&limite=${limite}`);
    almacen.exigirAbierto();
    if (hora !== null) exigirFecha(almacen.ahora(), hora);
    this.#rol = soloTexto(datos.rol);
    return {
      epoca: soloTexto(datos.epoca),
      rol: this.#rol,
      filas: lista(datos.filas),
      hasta: typeof datos.hasta === "number" ? datos.hasta : desde,
      mas: datos.mas === true,
    };
  }

  /** Falso si se cerró un período mientras tanto: lo que falta bajar no entró en ese cierre, que sube antes. */
  async #bajar(epoca: string): Promise<boolean> {
    const cierre = this.almacen.cierrePendiente();
    for (let mas = true; mas; ) {
      const desde = this.almacen.cursor();
      const tramo = await this.#pedir(FILAS);
      if (tramo.epoca !== epoca) throw new ApiError(409, "epoca", MSG_RESTAURADO);
      if (this.almacen.cierrePendiente() !== cierre) return false;
      // Un servidor que dice que hay más sin avanzar no termina nunca.
      mas = tramo.mas && tramo.hasta > desde;
      this.#recibir(tramo.filas, tramo.hasta, !mas);
    }
    return true;
  }

  #recibir(recibidas: readonly unknown[], hasta: number, fin: boolean): void {
    const { almacen } = this;
    const filas: FilaNube[] = [];
    const perdidas: Perdida[] = [];
    for (const recibida of recibidas) {
      if (!esFila(recibida)) continue;
      const { tbl, id } = recibida;
      const fallo = this.#fallo(recibida);
      if (fallo) {
        perdidas.push({ tbl, id, ganador: null, perdedor: recibida, motivo: MSG_CUARENTENA + fallo });
        continue;
      }
      const sello = almacen.selloDe(recibida);
      // Lo que espera subir se combina en el servidor con lo que llega.
      if (sello === "pendiente") continue;
      if (sello === null || recibida.hlc > sello || (almacen.mandaLaNube && recibida.hlc !== sello)) {
        filas.push(recibida);
      }
    }
    this.#anotar(almacen.recibir(filas, perdidas.filter(vale), hasta, fin));
  }

  #fallo({ tbl, hlc, data }: FilaNube): string | null {
    const sello = parseHlc(hlc);
    if (!sello) return "su sello no es válido.";
    if (sello.ms > this.almacen.ahora() + ADELANTO_MAX) return "está fechada en el futuro.";
    const revisada = validarDatosFila(tbl, data);
    return revisada.ok ? null : revisada.motivo;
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

const esFila = (valor: unknown): valor is FilaNube =>
  esRegistro(valor) &&
  [valor.tbl, valor.id, valor.hlc].every(texto => typeof texto === "string" && texto !== "");

/** La fila que quedó, con los valores perdidos en su sitio: recuperarlos no deshace las demás columnas. */
function soloLoPerdido(
  ganador: VersionNube,
  perdedor: VersionNube,
  base: DatosSync | null | undefined,
): VersionNube {
  const { data } = perdedor;
  if (!base || !data || !ganador.data || ganador.deleted || perdedor.deleted) return perdedor;
  const cambiadas = Object.entries(data).filter(([columna, valor]) => !mismoValor(valor, base[columna]));
  return { ...perdedor, data: { ...ganador.data, ...Object.fromEntries(cambiadas) } };
}

/** De un cierre rechazado basta su fila: el detalle son miles y sale de nuevo al cerrar. */
const vale = ({ tbl, ganador, perdedor }: Perdida): boolean =>
  tbl !== "cierre_detalle" &&
  !(ganador?.deleted === perdedor.deleted && soloCambia(ganador.data, perdedor.data, ["ord"]));

const orden = new Map(ORDEN_SUBIDA.map((tabla, i) => [tabla, i]));

/** Los cambios sueltos seguidos de una fila suben como uno; los de una operación, juntos. */
export function agruparCambios(entradas: readonly EntradaSalida[]): CambioNube[] {
  const tramos: { operacion: string | undefined; filas: Map<string, CambioNube> }[] = [];
  for (const { seq: _, ...cambio } of entradas) {
    let tramo = tramos.at(-1);
    if (!tramo || tramo.operacion !== cambio.operacion) {
      tramos.push((tramo = { operacion: cambio.operacion, filas: new Map() }));
    }
    const previo = tramo.filas.get(claveFila(cambio));
    tramo.filas.set(claveFila(cambio), previo ? { ...cambio, base: previo.base } : cambio);
  }
  return tramos.flatMap(({ filas }) =>
    [...filas.values()].sort((a, b) => (orden.get(a.tbl) ?? 0) - (orden.get(b.tbl) ?? 0)),
  );
}
