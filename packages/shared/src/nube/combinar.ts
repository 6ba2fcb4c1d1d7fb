// Cómo queda una fila que dos equipos cambiaron. Lo decide el servidor, columna por columna: gana lo último escrito.
import { fmtHlc, parseHlc, type SelloHlc } from "../hlc";
import { cambiadas, type DatosSync, mismoValor } from "../sync/filas";
import {
  type CambioNube,
  claveFila,
  type FilaNube,
  type PerdidaNube,
  type Sellos,
  type VersionNube,
} from "./formato";

/** El sello de las columnas que no tienen uno propio. */
export const LAS_DEMAS = "*";

type Sellada = Pick<FilaNube, "hlc" | "sellos">;

export const selloDeColumna = ({ hlc, sellos }: Sellada, columna: string): SelloHlc =>
  sellos?.[columna] ?? sellos?.[LAS_DEMAS] ?? hlc;

/** Los sellos de una fila después de escribir esas columnas. */
export const sellosTras = (previa: Sellada, escritas: Iterable<string>, sello: SelloHlc): Sellos => ({
  [LAS_DEMAS]: previa.hlc,
  ...previa.sellos,
  ...Object.fromEntries([...escritas].map(columna => [columna, sello])),
});

/** Lo que el servidor sabe además de la fila. */
export interface MemoriaNube {
  /** El equipo que envía el cambio. */
  equipo: string;
  /** Un sello mayor que esos. */
  sellar(...vistos: SelloHlc[]): SelloHlc;
  /** Ya examinó algo de la fila con ese sello. */
  examinada(sello: SelloHlc): boolean;
  /** Se escribió, o llegó, después de la última bajada completa de ese equipo: no la conoce. */
  reciente(sello: SelloHlc): boolean;
}

interface Combinada {
  /** Nula si la fila sigue como estaba. */
  fila: FilaNube | null;
  /** Lo que alguien escribió y no quedó, con el equipo al que hay que decírselo. */
  perdidas: readonly PerdidaNube[];
}

const autorDe = (sello: SelloHlc): string => parseHlc(sello)?.nodo ?? "";
const deAutor = (sello: SelloHlc, autor: string): SelloHlc => {
  const { ms, c } = parseHlc(sello)!;
  return fmtHlc(ms, c, autor);
};
const SIN_CAMBIO: Combinada = { fila: null, perdidas: [] };

export function combinar(actual: FilaNube | undefined, cambio: CambioNube, memoria: MemoriaNube): Combinada {
  const { tbl, id, hlc, deleted, data, sellos } = cambio;
  const enviada: FilaNube = { tbl, id, hlc, deleted, data, ...(sellos && { sellos }) };
  if (!sellos && memoria.examinada(hlc)) return SIN_CAMBIO;
  if (!actual) return { fila: enviada, perdidas: [] };
  if (actual.hlc === hlc && !sellos) return SIN_CAMBIO;
  return deleted === actual.deleted
    ? deleted
      ? SIN_CAMBIO
      : porColumnas(actual, cambio, memoria)
    : conBorrado(actual, enviada, cambio, memoria);
}

// ——— Dos versiones vivas ———

function porColumnas(actual: FilaNube, cambio: CambioNube, memoria: MemoriaNube): Combinada {
  const { tbl, id, hlc, data, base, sellos } = cambio;
  const final: DatosSync = { ...actual.data };
  const tomadas: Record<string, SelloHlc> = {};
  const perdidas = new Perdidas();
  let nuevo: SelloHlc | undefined;
  const sellar = () => (nuevo ??= memoria.sellar(hlc, actual.hlc));
  for (const columna of cambiadas(actual.data, data)) {
    if (base && mismoValor(data?.[columna], base[columna])) continue;
    const valor = data?.[columna] ?? null;
    const previo = actual.data?.[columna] ?? null;
    const [suyo, mio] = [selloDeColumna(actual, columna), selloDeColumna(cambio, columna)];
    const sabia = base ? mismoValor(previo, base[columna]) : false;
    if (sabia || mio > suyo) {
      final[columna] = valor;
      // Otro pudo escribir después lo mismo que ya había: lo que entra tiene que quedar como lo último.
      tomadas[columna] = mio > suyo ? mio : deAutor(sellar(), autorDe(mio));
      if (!sabia && seDice(cambio, memoria.reciente(suyo))) perdidas.anotar(suyo, columna, previo);
    } else if (!cambio.sellos || esNoticia(memoria, mio, suyo)) {
      perdidas.anotar(mio, columna, valor, memoria.equipo);
    }
  }
  // Lo que se sube otra vez y ya está así quizá se escribió después: no lo tapa lo que otro tenga de en medio.
  for (const columna of sellos ? Object.keys(data ?? {}) : []) {
    const mio = selloDeColumna(cambio, columna);
    if (mismoValor(data![columna], actual.data?.[columna]) && mio > selloDeColumna(actual, columna)) {
      tomadas[columna] = mio;
    }
  }
  // Quien la trajo de vuelta después de borrarla, o la sube otra vez, la dejó así: aunque diga lo mismo, es la última.
  const revivida = (sellos !== undefined || base === null) && hlc > actual.hlc;
  let fila: FilaNube | null = null;
  if (Object.keys(tomadas).length > 0 || revivida) {
    const comoSeEnvio = !nuevo && hlc > actual.hlc && cambiadas(final, data).length === 0;
    const sellos = { ...sellosTras(actual, [], hlc), ...tomadas };
    fila = {
      tbl,
      id,
      hlc: comoSeEnvio ? hlc : sellar(),
      deleted: 0,
      data: final,
      sellos,
    };
  }
  return { fila, perdidas: perdidas.lista(fila ?? actual) };
}

/** De lo que se sube otra vez, el autor se entera si no quedó por algo que llegó sin conocerlo. */
const esNoticia = (memoria: MemoriaNube, perdido: SelloHlc, ganador: SelloHlc): boolean =>
  autorDe(perdido) === memoria.equipo && !memoria.examinada(perdido) && memoria.reciente(ganador);

/** Lo mismo al revés: reemplazar lo que tenía el respaldo es ponerlo al día. Las filas sin `base` van enteras. */
const seDice = ({ base, sellos }: CambioNube, reciente: boolean): boolean =>
  sellos ? reciente : base !== undefined;

// ——— Una borrada y la otra no ———

function conBorrado(
  actual: FilaNube,
  enviada: FilaNube,
  cambio: CambioNube,
  memoria: MemoriaNube,
): Combinada {
  const { hlc, deleted, data, base, sellos } = cambio;
  const perdidas = new Perdidas();
  const escribio = base ? cambiadas(base, data) : Object.keys(data ?? {});
  // Deshacer un borrado propio no trae de vuelta una fila que otro borró.
  if (!deleted && escribio.length === 0) return SIN_CAMBIO;
  if (hlc < actual.hlc) {
    if (!sellos || (deleted && esNoticia(memoria, hlc, actual.hlc))) {
      return { fila: null, perdidas: [perdida(actual, enviada, memoria.equipo)] };
    }
    for (const [columna, valor] of Object.entries(deleted ? {} : (data ?? {}))) {
      const sello = selloDeColumna(enviada, columna);
      if (valor !== null && esNoticia(memoria, sello, actual.hlc)) perdidas.anotar(sello, columna, valor);
    }
    return { fila: null, perdidas: perdidas.lista(actual, data) };
  }
  if (deleted) {
    // Lo que tenía a la vista quien la borró. En una fila sin `base` no se sabe.
    const vista = base === undefined ? actual.data : (base ?? data);
    for (const columna of cambiadas(actual.data, vista)) {
      perdidas.anotar(selloDeColumna(actual, columna), columna, actual.data?.[columna] ?? null);
    }
    if (sellos) {
      for (const [columna, valor] of Object.entries(actual.data ?? {})) {
        const sello = selloDeColumna(actual, columna);
        if (memoria.reciente(sello)) perdidas.anotar(sello, columna, valor);
      }
    }
    return {
      fila: heredar(enviada, actual, base ? escribio : []),
      perdidas: perdidas.lista(enviada, actual.data),
    };
  }
  // Con `base`, quien la cambió no sabía que estaba borrada.
  const loSabia = sellos ? !memoria.reciente(actual.hlc) : !base;
  return {
    fila: heredar(enviada, actual, Object.keys(data ?? {})),
    perdidas: loSabia ? [] : [perdida(enviada, actual, autorDe(actual.hlc))],
  };
}

/** La fila enviada con los sellos que ya tenía lo que no cambia: borrarla y traerla de vuelta no escribe nada. */
function heredar(enviada: FilaNube, actual: FilaNube, escritas: readonly string[]): FilaNube {
  if (enviada.sellos) return enviada;
  const distintas = cambiadas(actual.data, enviada.data);
  const suyas = distintas.filter(columna => escritas.includes(columna));
  const sellos: Record<string, SelloHlc> = { ...sellosTras(actual, suyas, enviada.hlc) };
  // En las demás, quien la borró tenía un valor anterior.
  for (const columna of distintas) if (!suyas.includes(columna)) delete sellos[columna];
  return { ...enviada, sellos };
}

// ——— Lo perdido ———

const version = ({ hlc, deleted, data }: VersionNube): VersionNube => ({ hlc, deleted, data });

const perdida = (ganador: FilaNube, perdedor: VersionNube, para: string) => ({
  tbl: ganador.tbl,
  id: ganador.id,
  ganador: version(ganador),
  perdedor: version(perdedor),
  para,
});

/** Se dice una sola vez, por más equipos que la recuerden. */
export const clavePerdida = (perdida: PerdidaNube): string => {
  const { para, ganador, perdedor } = perdida;
  const columnas = cambiadas(ganador.data, perdedor.data).sort();
  return JSON.stringify([claveFila(perdida), para, perdedor.hlc, perdedor.deleted, columnas]);
};

/** Los valores perdidos de una fila, juntos por quien los escribió. */
class Perdidas {
  readonly #de = new Map<string, { hlc: SelloHlc; data: DatosSync }>();

  anotar(sello: SelloHlc, columna: string, valor: DatosSync[string], para = autorDe(sello)): void {
    // El lugar en la lista lo cambia cualquier fila nueva.
    if (columna === "ord") return;
    const previas = this.#de.get(para);
    const hlc = previas && previas.hlc > sello ? previas.hlc : sello;
    this.#de.set(para, { hlc, data: { ...previas?.data, [columna]: valor } });
  }

  /** Cada una es la fila que quedó con los valores perdidos en su sitio: recuperarlos no deshace lo demás. */
  lista(queda: FilaNube, resto = queda.data): Combinada["perdidas"] {
    return [...this.#de].map(([para, { hlc, data }]) =>
      perdida(queda, { hlc, deleted: 0, data: { ...resto, ...data } }, para),
    );
  }
}
