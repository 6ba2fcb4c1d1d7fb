// Cómo queda una fila que dos equipos cambiaron. Lo decide el servidor, columna por columna: gana lo último escrito.
import { parseHlc, type SelloHlc } from "../hlc";
import { texto } from "../leer";
import { cambiadas, type DatosSync, mismoValor } from "../sync/filas";
import { TABLAS_ENTERAS } from "../sync/tablas";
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
/** Borrar la fila, o traerla de vuelta, es escribir una columna más. */
export const BORRADA = "deleted";
/** Pasar un avance a otro mes, o a otra partida, también. */
const LUGAR = "lugar";

export const COLUMNAS_DE_LUGAR: readonly string[] = ["par", "fecha"];
/** La partida y el mes de un avance, si tiene los dos. */
export function lugarDe(tbl: string, data: DatosSync | null): string {
  const [par, mes] = [texto(data?.par), texto(data?.fecha).slice(0, "2026-01".length)];
  return tbl === "avances" && par && mes ? `${par} ${mes}` : "";
}

export function seMovio(tbl: string, antes: DatosSync | null, despues: DatosSync | null): boolean {
  const [de, a] = [lugarDe(tbl, antes), lugarDe(tbl, despues)];
  return de !== "" && a !== "" && de !== a;
}

type Sellada = Pick<FilaNube, "hlc" | "sellos"> & { readonly deleted?: number };

const autorDe = (sello: SelloHlc): string => parseHlc(sello)?.nodo ?? "";

/** El sello de la columna y, detrás, lo último que quien la escribió había visto en ella de cada uno de los demás. */
export function historiaDe({ hlc, sellos, deleted }: Sellada, columna: string): string {
  const propia = sellos?.[columna];
  if (propia !== undefined) return propia;
  // Crear un avance no es moverlo.
  if (columna === LUGAR) return "";
  return columna === BORRADA && deleted ? hlc : (sellos?.[LAS_DEMAS] ?? hlc);
}

export const selloDeColumna = (fila: Sellada, columna: string): SelloHlc =>
  historiaDe(fila, columna).split(" ", 1)[0]!;

/** De cada autor, lo último; delante, lo último de todos. */
function unir(...historias: readonly string[]): string {
  const sellos = historias.filter(Boolean).join(" ").split(" ").sort();
  const ultimos = new Map(sellos.map(sello => [autorDe(sello), sello]));
  return [...ultimos.values()].sort().reverse().join(" ");
}

interface Estado {
  deleted?: number;
  data: DatosSync | null;
}

/** Lo que cambia de una versión a otra, con lo que cuenta como una columna más. */
export const escritasEntre = (tbl: string, antes: Estado, despues: Estado): string[] => [
  ...cambiadas(antes.data, despues.data),
  ...(!antes.deleted === !despues.deleted ? [] : [BORRADA]),
  ...(seMovio(tbl, antes.data, despues.data) ? [LUGAR] : []),
];

/** Los sellos de una fila después de escribir esas columnas. */
export function sellosTras(previa: Sellada, escritas: Iterable<string>, sello: SelloHlc): Sellos {
  // Lo que tenía una fila borrada no lo ve quien la trae de vuelta.
  const vista = (columna: string) => !previa.deleted || columna === BORRADA;
  const nuevos = [...escritas].map(columna => [
    columna,
    vista(columna) ? unir(sello, historiaDe(previa, columna)) : sello,
  ]);
  return { [LAS_DEMAS]: previa.hlc, ...previa.sellos, ...Object.fromEntries(nuevos) };
}

/** Lo que hay en esa columna es ese valor, o lo escribió quien ya lo había visto. */
export const conoce = (fila: Sellada, columna: string, sello: SelloHlc): boolean =>
  historiaDe(fila, columna)
    .split(" ")
    .some(visto => visto >= sello && autorDe(visto) === autorDe(sello));

interface Combinada {
  /** Nula si la fila sigue como estaba. */
  fila: FilaNube | null;
  /** Lo que alguien escribió y no quedó, con el equipo al que hay que decírselo. */
  perdidas: readonly PerdidaNube[];
}

/** `equipo` es el que envía el cambio; `sellar` da un sello mayor que esos. */
export function combinar(
  actual: FilaNube | undefined,
  cambio: CambioNube,
  equipo: string,
  sellar: (...vistos: SelloHlc[]) => SelloHlc,
): Combinada {
  const { tbl, id, hlc, deleted, data, base, sellos } = cambio;
  // Lo que se creó y se borró antes de subir no pasó: la fila puede ser la que otro creó a la vez.
  if (deleted && base === null) return { fila: null, perdidas: [] };
  const enviada: FilaNube = { tbl, id, hlc, deleted, data, ...(sellos && { sellos }) };
  if (!actual || (deleted && actual.deleted)) return { fila: actual ? null : enviada, perdidas: [] };
  const perdidas = new Perdidas(cambio, equipo);
  const queda =
    deleted !== actual.deleted
      ? quedaLaEnviada(actual, cambio, perdidas) && conLoBorrado(actual, cambio, perdidas, enviada)
      : seSepararon(actual, cambio)
        ? quedaLaMovida(actual, cambio, perdidas, enviada)
        : porColumnas(actual, cambio, perdidas);
  if (!queda || queda === actual) return { fila: null, perdidas: perdidas.lista(actual) };
  const comoSeEnvio = hlc > actual.hlc && cambiadas(queda.data, data).length === 0;
  const fila = comoSeEnvio
    ? queda
    : { ...queda, hlc: sellar(hlc, actual.hlc), sellos: todosLosSellos(queda) };
  return { fila, perdidas: perdidas.lista(fila) };
}

/** Los de una fila que va a tomar otro `hlc`. */
const todosLosSellos = (fila: FilaNube): Sellos => ({
  [LAS_DEMAS]: fila.hlc,
  ...fila.sellos,
  ...(fila.deleted && { [BORRADA]: historiaDe(fila, BORRADA) }),
});

const escritasEn = ({ base, data }: CambioNube): string[] =>
  base ? cambiadas(base, data) : Object.keys(data ?? {});

/** Quien envía el cambio había visto lo que hay en esa columna. */
function vio(cambio: CambioNube, { data }: FilaNube, columna: string, sello: SelloHlc): boolean {
  const { tbl, hlc, base, sellos } = cambio;
  if (conoce(cambio, columna, sello)) return true;
  if (base) return mismoValor(data?.[columna], base[columna]);
  // Las que viajan enteras no lo dicen: se supone que todo lo anterior.
  return TABLAS_ENTERAS.has(tbl) && !sellos && sello < hlc;
}

function porColumnas(actual: FilaNube, cambio: CambioNube, perdidas: Perdidas): FilaNube | null {
  const { tbl, id, hlc, data, base, sellos } = cambio;
  const final: DatosSync = { ...actual.data };
  const tomadas: Record<string, string> = {};
  const escritas = escritasEn(cambio);
  // Quien la trajo de vuelta, la movió al mismo mes o la sube entera dice también desde cuándo está allí.
  for (const columna of sellos || !base ? [...escritas, BORRADA, LUGAR] : escritas) {
    const [suya, mia] = [historiaDe(actual, columna), historiaDe(cambio, columna)];
    const [suyo, mio] = [selloDeColumna(actual, columna), selloDeColumna(cambio, columna)];
    const [previo, valor] = [actual.data?.[columna] ?? null, data?.[columna] ?? null];
    const igual = mismoValor(previo, valor);
    // Una aprobación que no valió, de un servidor que ya no recuerda haberlo dicho.
    const noValio = suyo === mio && !igual;
    if (!noValio && (suya === mia || conoce(actual, columna, mio))) continue;
    if (noValio || mio < suyo) {
      if (!igual) perdidas.anotar(mio, columna, valor, true);
      continue;
    }
    if (columna !== BORRADA && columna !== LUGAR) final[columna] = valor;
    // Quien vea lo que los dos escribieron igual habrá visto lo de los dos.
    tomadas[columna] = igual && sellos ? unir(mia, suya) : mia;
    if (!igual && !vio(cambio, actual, columna, suyo)) perdidas.anotar(suyo, columna, previo);
  }
  if (tbl === "avances" && base) soloLaRevisada(actual, cambio, { final, tomadas, perdidas });
  if (Object.keys(tomadas).length === 0) return null;
  const deLaEnviada =
    !base &&
    escritas.every(
      columna => historiaDe(cambio, columna) === (tomadas[columna] ?? historiaDe(actual, columna)),
    );
  const queda = deLaEnviada ? sellos : { ...sellosTras(actual, [], hlc), ...tomadas };
  return { tbl, id, hlc, deleted: 0, data: final, ...(queda && { sellos: queda }) };
}

interface Combinacion {
  final: DatosSync;
  tomadas: Record<string, string>;
  perdidas: Perdidas;
}

/** Se aprueba la cantidad que se vio: la que otro cambió a la vez queda por aprobar. */
function soloLaRevisada(
  actual: FilaNube,
  cambio: CambioNube,
  { final, tomadas, perdidas }: Combinacion,
): void {
  const viene = tomadas.estado !== undefined;
  const [aprobada, otra] = viene ? [cambio.data, actual.data] : [actual.data, cambio.base];
  const estado = otra?.estado ?? null;
  if (final.estado !== "Aprobado" || estado === "Aprobado" || mismoValor(final.cant, aprobada?.cant)) return;
  final.estado = estado;
  tomadas.estado = unir(historiaDe(actual, "estado"), historiaDe(cambio, "estado"));
  perdidas.anotar(selloDeColumna(viene ? cambio : actual, "estado"), "estado", "Aprobado", viene);
}

/** Lo escrito en una de las dos versiones sin que la otra lo conozca. */
function escritasSinVer(actual: FilaNube, cambio: CambioNube, de: FilaNube) {
  const viene = de === cambio;
  return (viene ? escritasEn(cambio) : Object.keys(actual.data ?? {}))
    .map(columna => [columna, selloDeColumna(de, columna)] as const)
    .filter(([columna, sello]) =>
      viene ? !conoce(actual, columna, sello) : !vio(cambio, actual, columna, sello),
    );
}

const seSepararon = (actual: FilaNube, cambio: CambioNube): boolean => {
  const [suyo, mio] = [selloDeColumna(actual, LUGAR), selloDeColumna(cambio, LUGAR)];
  return seMovio(cambio.tbl, actual.data, cambio.data) && (suyo !== mio || mio === "");
};

/** Una cantidad es de su mes: la de quien no sabía que el avance pasó a otro no va con él. */
function quedaLaMovida(
  actual: FilaNube,
  cambio: CambioNube,
  perdidas: Perdidas,
  enviada: FilaNube,
): FilaNube {
  // Uno que se borró después de moverse, y vuelve, pudo nacer en otro mes que el de su id.
  const nacieronAlli = !selloDeColumna(actual, LUGAR) && !selloDeColumna(cambio, LUGAR);
  const columna = nacieronAlli ? "fecha" : LUGAR;
  const gana = selloDeColumna(cambio, columna) > selloDeColumna(actual, columna) ? cambio : actual;
  const pierde = gana === cambio ? actual : cambio;
  perdidas.lugar = Object.fromEntries(COLUMNAS_DE_LUGAR.map(c => [c, pierde.data?.[c] ?? null]));
  for (const [columna, sello] of escritasSinVer(actual, cambio, pierde)) {
    const valor = pierde.data?.[columna] ?? null;
    if (!mismoValor(valor, gana.data?.[columna])) perdidas.anotar(sello, columna, valor, pierde === cambio);
  }
  return gana === cambio ? conSuVuelta(enviada, actual) : conSuVuelta(actual, enviada);
}

/** Que alguien la trajo de vuelta vale también para la versión que queda. */
function conSuVuelta(gana: FilaNube, pierde: FilaNube): FilaNube {
  const vuelta = pierde.sellos?.[BORRADA];
  if (!vuelta || conoce(gana, BORRADA, selloDeColumna(pierde, BORRADA))) return gana;
  return { ...gana, sellos: { ...todosLosSellos(gana), [BORRADA]: unir(vuelta, historiaDe(gana, BORRADA)) } };
}

/** De una fila borrada por uno y viva para otro queda una de las dos, entera. */
function quedaLaEnviada(actual: FilaNube, cambio: CambioNube, perdidas: Perdidas): boolean {
  const [viva, muerta] = cambio.deleted ? [actual, cambio] : [cambio, actual];
  const fin = selloDeColumna(muerta, BORRADA);
  // Alguien la trajo de vuelta.
  if (conoce(viva, BORRADA, fin)) return viva === cambio;
  const sinVer = escritasSinVer(actual, cambio, viva);
  const gana = sinVer.some(([, sello]) => sello > fin) ? viva : muerta;
  if (gana === viva) perdidas.borrado(muerta, fin, muerta === cambio);
  else {
    perdidas.resto = viva.data;
    for (const [columna, sello] of sinVer) {
      perdidas.anotar(sello, columna, viva.data?.[columna] ?? null, viva === cambio);
    }
  }
  return gana === cambio;
}

/** La que vuelve sin que se supiera que se borró trae lo que otros habían escrito en ella. */
function conLoBorrado(actual: FilaNube, cambio: CambioNube, perdidas: Perdidas, enviada: FilaNube): FilaNube {
  const empiezaDeNuevo = cambio.base === null || conoce(cambio, BORRADA, selloDeColumna(actual, BORRADA));
  if (enviada.deleted || empiezaDeNuevo || seSepararon(actual, cambio)) return enviada;
  return porColumnas({ ...actual, deleted: 0 }, cambio, perdidas) ?? enviada;
}

// ——— Lo perdido ———

/** Se dice una sola vez, por más equipos que la recuerden. */
export const clavePerdida = (perdida: PerdidaNube): string => {
  const { para, ganador, perdedor } = perdida;
  const columnas = cambiadas(ganador.data, perdedor.data).sort();
  return JSON.stringify([claveFila(perdida), para, perdedor.hlc, perdedor.deleted, columnas]);
};

/** Lo perdido de una fila, junto por quien lo escribió. */
class Perdidas {
  readonly #de = new Map<string, VersionNube>();
  /** Lo demás de la fila perdida, si no es como la que quedó. */
  resto: DatosSync | null | undefined;
  /** De qué mes y partida era una cantidad perdida, si la fila pasó a otro. */
  lugar: DatosSync | undefined;

  constructor(
    private readonly cambio: CambioNube,
    private readonly equipo: string,
  ) {}

  /** Lo que esperaba subir es de quien lo envía; lo demás, de quien lo escribió. */
  #autor(sello: SelloHlc, viene: boolean): string {
    return viene && this.cambio.base ? this.equipo : autorDe(sello);
  }

  /** `viene` en el cambio, o estaba en la nube. */
  anotar(sello: SelloHlc, columna: string, valor: DatosSync[string], viene = false): void {
    // El lugar en la lista lo cambia cualquier fila nueva.
    if (columna === "ord") return;
    const para = this.#autor(sello, viene);
    const previas = this.#de.get(para);
    const hlc = previas && previas.hlc > sello ? previas.hlc : sello;
    this.#de.set(para, { hlc, deleted: 0, data: { ...previas?.data, [columna]: valor } });
  }

  borrado({ data }: VersionNube, hlc: SelloHlc, viene: boolean): void {
    this.#de.set(this.#autor(hlc, viene), { hlc, deleted: 1, data });
  }

  /** Las dos versiones difieren solo en lo perdido: recuperarlo no deshace lo demás. */
  lista(queda: FilaNube): readonly PerdidaNube[] {
    const { tbl, id } = queda;
    const resto = this.resto ?? queda.data;
    return [...this.#de].map(([para, { hlc, deleted, data }]) => {
      const quedo = Object.keys(data ?? {}).map(columna => [columna, queda.data?.[columna] ?? null]);
      return {
        tbl,
        id,
        ganador: { hlc: queda.hlc, deleted: queda.deleted, data: { ...resto, ...Object.fromEntries(quedo) } },
        perdedor: { hlc, deleted, data: { ...resto, ...(data && "cant" in data && this.lugar), ...data } },
        para,
      };
    });
  }
}
