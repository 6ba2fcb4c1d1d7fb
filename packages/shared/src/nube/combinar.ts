// Cómo queda una fila que dos equipos cambiaron. Lo decide el servidor, columna por columna: gana lo último escrito.
import { referenciaDe } from "../gestion/vinculos";
import { NADIE, parseHlc, type SelloHlc } from "../hlc";
import { texto } from "../leer";
import { cambiadas, type DatosSync, mismoValor } from "../sync/filas";
import { GRUPO_TABLA, TABLAS_ENTERAS } from "../sync/tablas";
import type { CambioNube, Citas, FilaNube, Sellos } from "./formato";
import { abrir, cerrar, deTodas, juntaDe } from "./respuestas";

/** El sello de las columnas que no tienen uno propio. */
export const LAS_DEMAS = "*";
/** Borrar la fila, o traerla de vuelta, es escribir una columna más. */
export const BORRADA = "deleted";
/** Pasar un avance a otro mes, o a otra partida, también. */
export const LUGAR = "lugar";
/** Delante de una columna de una fila borrada: el sello de lo que tiene, si no lo vio quien la borró. */
const SIN_VER = "+";

/** Entre las citas, las filas que se llamaban igual. */
export const IGUALES = "=";

export const COLUMNAS_DE_LUGAR: readonly string[] = ["par", "fecha"];
/** La partida y el mes de un avance, si tiene los dos. */
export function lugarDe(tbl: string, data: DatosSync | null): string {
  const [par, mes] = [texto(data?.par), texto(data?.fecha).slice(0, "2026-01".length)];
  return tbl === "avances" && par && mes ? `${par} ${mes}` : "";
}

function seMovio(tbl: string, antes: DatosSync | null, despues: DatosSync | null): boolean {
  const [de, a] = [lugarDe(tbl, antes), lugarDe(tbl, despues)];
  return de !== "" && a !== "" && de !== a;
}

type Datos = Pick<FilaNube, "tbl" | "data" | "citas">;

/**
 * Nadie la escribió en esa fila: el lugar en la lista lo cambia cualquier fila nueva, y el código de la que nombra, ella
 * misma. Un sustento pasa a la fila que quedó de dos iguales.
 */
const cambiaSola = (una: Datos, otra: Datos, columna: string): boolean =>
  columna === "ord" ||
  (una.tbl === "adjuntos" && columna === "ref_id") ||
  (!!una.citas?.[columna] && una.citas[columna] === otra.citas?.[columna]);

/** Con otro código, la partida es la misma. */
const estanAparte = (una: FilaNube, otra: FilaNube): boolean =>
  seMovio(
    una.tbl,
    una.data,
    cambiaSola(una, otra, "par") ? { ...otra.data, par: una.data?.par ?? null } : otra.data,
  );

export type Sellada = Pick<FilaNube, "hlc" | "sellos"> & { readonly deleted?: number };

const primero = (historia = ""): SelloHlc => historia.split(" ", 1)[0]!;

/** Quién escribió eso: el equipo del sello, o del primero de una historia. */
export const autorDe = (historia: string): string => parseHlc(primero(historia))?.nodo ?? "";

/** Lo último que alguien escribió en esa historia: lo que cambió solo sigue siendo de quien lo había escrito. */
export const loEscrito = (historia = ""): SelloHlc =>
  historia.split(" ").find(sello => autorDe(sello) !== NADIE) ?? "";

/** El sello de la columna y, detrás, lo último que quien la escribió había visto en ella de cada uno de los demás. */
export function historiaDe({ hlc, sellos, deleted }: Sellada, columna: string): string {
  const junta = juntaDe(columna);
  // Un programa anterior sella la columna y no cada respuesta.
  const aparte = junta === "" || primero(sellos?.[junta]) === primero(sellos?.[deTodas(junta)]);
  const propia = sellos?.[aparte ? columna : junta];
  if (propia !== undefined) return propia;
  // Crear un avance no es moverlo.
  if (columna === LUGAR) return "";
  return columna === BORRADA && deleted ? hlc : (sellos?.[LAS_DEMAS] ?? hlc);
}

export const selloDeColumna = (fila: Sellada, columna: string): SelloHlc =>
  primero(historiaDe(fila, columna));

/** De cada autor, lo último; delante, lo último de todos. */
export function unir(...historias: readonly string[]): string {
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
  ...cambiadas(abrir(tbl, antes.data), abrir(tbl, despues.data))
    .filter(juntaDe)
    .flatMap(respuesta => [respuesta, deTodas(juntaDe(respuesta))]),
  ...(!antes.deleted === !despues.deleted ? [] : [BORRADA]),
  ...(seMovio(tbl, antes.data, despues.data) ? [LUGAR] : []),
];

/** Si la fila vuelve, lo que tiene cada columna es de quien lo escribió. */
function sellosAlVolver(sellos: Sellos = {}): Sellos {
  const [sinVer, vistas] = [true, false].map(es =>
    Object.entries(sellos).filter(([columna]) => columna.startsWith(SIN_VER) === es),
  );
  const suyas = sinVer!
    .map(([columna, historia]) => [columna.slice(SIN_VER.length), historia] as const)
    .filter(([columna, historia]) => historia > historiaDe({ hlc: "", sellos }, columna));
  return Object.fromEntries([...vistas!, ...suyas]);
}

/** Los sellos de una fila después de escribir esas columnas quien veía, además, eso. */
export function sellosTras(previa: Sellada, escritas: Iterable<string>, sello: SelloHlc, veia = ""): Sellos {
  // Lo que tenía una fila borrada no lo ve quien la trae de vuelta.
  const vista = (columna: string) => !previa.deleted || columna === BORRADA;
  // De lo que alguien trajo de vuelta con ella, ve que volvió.
  const vuelta = previa.deleted ? "" : primero(previa.sellos?.[BORRADA]);
  const volvio = (columna: string) => selloDeColumna(previa, columna) < vuelta && vuelta < sello;
  const nuevos = [...escritas].map(columna => [
    columna,
    unir(sello, vista(columna) ? historiaDe(previa, columna) : "", volvio(columna) ? vuelta : "", veia),
  ]);
  return { [LAS_DEMAS]: previa.hlc, ...sellosAlVolver(previa.sellos), ...Object.fromEntries(nuevos) };
}

/** Lo que hay en esa columna es ese valor, o lo escribió quien ya lo había visto. */
export const conoce = (fila: Sellada, columna: string, sello: SelloHlc): boolean =>
  estaEn(historiaDe(fila, columna), sello);

const estaEn = (historia: string, sello: SelloHlc): boolean =>
  historia.split(" ").some(visto => visto >= sello && autorDe(visto) === autorDe(sello));

/** La borró quien no conocía lo que tenía: ya no se sabe quién escribió cada columna. */
export const seQuitoSinVer = (fila: Sellada): boolean =>
  !!fila.deleted && selloDeColumna(fila, LAS_DEMAS) === selloDeColumna(fila, BORRADA);

/** Lo que esos equipos escribieron en su versión y no conocía quien escribió la que queda: las columnas que perdieron. */
export function perdidasDe(suya: FilaNube, queda: FilaNube, ...equipos: readonly string[]): string[] {
  const { tbl } = suya;
  // Quien la trajo de vuelta trajo también lo que otros habían escrito en ella.
  const vuelta = suya.deleted ? "" : primero(suya.sellos?.[BORRADA]);
  const trajo = equipos.includes(autorDe(vuelta));
  // El avance de un parte de campo lo escribió el servidor: si alguien lo quita sin saberlo, lo leen todos.
  const deUnParte = tbl === "avances" && !!queda.deleted && suya.id.startsWith(referenciaDe({ id: "" }));
  const sePierde = (columna: string): boolean => {
    const sello = selloDeColumna(suya, columna);
    const loTrajo = trajo && sello < vuelta && !conoce(suya, columna, vuelta);
    const suyo = deUnParte || equipos.includes(autorDe(sello)) || loTrajo;
    // Otro pudo escribir después lo mismo: quien vio lo suyo vio ese valor.
    const iguales = historiaDe(suya, columna)
      .split(" ")
      .filter(visto => visto >= sello);
    // Quien la escribió pudo ver lo que tenía, y no que volvió.
    const laVio = historiaDe(queda, columna).split(" ").includes(sello);
    const seSabia =
      iguales.some(visto => conoce(queda, columna, visto)) &&
      (!loTrajo || conoce(queda, laVio ? BORRADA : columna, vuelta));
    return suyo && !seSabia;
  };
  // Lo que se quitó sin que nadie lo pidiera no lo pierde nadie si vuelve.
  if (!TABLAS_ENTERAS.has(tbl) && seQuitoSinVer(suya)) return [];
  // La borró y sigue, o la trajo de vuelta y no está.
  if (!suya.deleted !== !queda.deleted && sePierde(BORRADA)) return [BORRADA];
  if (suya.deleted) return [];
  const mia = abrir(tbl, suya.data);
  const distintas = queda.deleted ? Object.keys(mia) : cambiadas(abrir(tbl, queda.data), mia);
  // La borrada puede guardar eso mismo, sin que lo viera quien la borró.
  const cambioSola = (columna: string) =>
    queda.sellos?.[SIN_VER + columna] === undefined && cambiaSola(suya, queda, columna);
  const perdidas = distintas.filter(
    columna => seEscribio(suya, mia, columna) && !cambioSola(columna) && sePierde(columna),
  );
  // Una cantidad se lee, y se recupera, en su mes; algo aprobado, con lo que se vio junto.
  const suLugar = perdidas.includes("cant") && estanAparte(suya, queda) ? COLUMNAS_DE_LUGAR : [];
  const juntas = queda.deleted ? [] : aprobadasJuntas(suya, queda);
  const lasDemas = perdidas.some(columna => juntas.includes(columna)) ? juntas : [];
  return [...new Set([...perdidas, ...suLugar, ...lasDemas.filter(columna => distintas.includes(columna))])];
}

/** La fila que quien la borra creía sin subir está en la nube, y la creó él. */
export const subioSinSaberlo = (hay: FilaNube | undefined, borrado: FilaNube): boolean =>
  !!hay && !hay.deleted && autorDe(historiaDe(hay, BORRADA)) === autorDe(borrado.hlc);

/** Cómo queda la fila, o nula si sigue como estaba. `sellar` da un sello mayor que esos. */
export function combinar(
  actual: FilaNube | undefined,
  cambio: CambioNube,
  sellar: (...vistos: SelloHlc[]) => SelloHlc,
): FilaNube | null {
  const { tbl, id, hlc, deleted, data, base, sellos, citas } = cambio;
  const enviada: FilaNube = {
    tbl,
    id,
    hlc,
    deleted,
    data,
    ...(sellos && { sellos }),
    ...(citas && { citas }),
  };
  // Lo que se creó y se borró antes de subir no pasó: la fila que hay puede ser la que otro creó a la vez.
  if (deleted && base === null && !subioSinSaberlo(actual, cambio)) return null;
  if (!actual) return enviada;
  // Con otro sello, una línea pasaría a una versión posterior de su análisis.
  if (GRUPO_TABLA[tbl] === "biblioteca") return hlc > actual.hlc ? enviada : null;
  const queda =
    deleted !== actual.deleted
      ? quedaLaEnviada(actual, cambio)
        ? conLoBorrado(actual, cambio, enviada)
        : conLoDeAntes(actual, cambio)
      : deleted
        ? borradaDosVeces(actual, enviada)
        : seSepararon(actual, cambio)
          ? quedaLaMovida(actual, cambio, enviada)
          : porColumnas(actual, cambio);
  if (!queda || queda === actual) return null;
  // Vuelve sin que nadie lo pidiera: quien vio que no estaba no contaba con ella.
  const fin = selloDeColumna(actual, BORRADA);
  const volvio = actual.deleted && !queda.deleted && !conoce(queda, BORRADA, fin);
  const comoSeEnvio =
    !volvio &&
    queda.deleted === deleted &&
    hlc > actual.hlc &&
    cambiadas(queda.data, data).length === 0 &&
    nombranLoMismo(queda, enviada);
  if (comoSeEnvio) return queda;
  // Si quien la envió también la había traído de vuelta, desde entonces.
  const vuelta = primero(queda.sellos?.[BORRADA]);
  return {
    ...queda,
    hlc: sellar(hlc, actual.hlc),
    sellos: { ...todosLosSellos(queda), ...(volvio && { [BORRADA]: vuelta > fin ? vuelta : hlc }) },
  };
}

/** Si no, quien la envió tiene que recibirla: un código suyo ya no es de la fila que él cree. */
const nombranLoMismo = ({ citas = {} }: FilaNube, enviada: FilaNube): boolean =>
  Object.entries(enviada.citas ?? {}).every(([columna, id]) => columna === IGUALES || citas[columna] === id);

/** Vale el último borrado: lo que alguien escribió entre los dos no la trae de vuelta. */
function borradaDosVeces(actual: FilaNube, enviada: FilaNube): FilaNube | null {
  const [suyo, mio] = [historiaDe(actual, BORRADA), historiaDe(enviada, BORRADA)];
  if (estaEn(suyo, primero(mio))) return null;
  const fin = unir(mio, suyo);
  // De una fila de planilla, lo que los dos veían de su registro.
  const deSuRegistro = lugarDe(actual.tbl, actual.data) ? [] : [actual, enviada];
  const visto = unir(...deSuRegistro.map(fila => historiaDe(fila, LUGAR)));
  return {
    ...actual,
    hlc: enviada.hlc,
    sellos: {
      ...todosLosSellos(actual),
      // Si la quitó quien no la conocía, sigue así.
      ...(seQuitoSinVer(actual) && { [LAS_DEMAS]: primero(fin) }),
      [BORRADA]: fin,
      ...(visto && { [LUGAR]: visto }),
    },
  };
}

/** Los de una fila que va a tomar otro `hlc`. */
const todosLosSellos = (fila: FilaNube): Sellos => ({
  [LAS_DEMAS]: fila.hlc,
  ...fila.sellos,
  ...(fila.deleted && { [BORRADA]: historiaDe(fila, BORRADA) }),
});

const escritasEn = ({ tbl, base, data, sellos }: CambioNube): string[] =>
  base
    ? cambiadas(abrir(tbl, base), abrir(tbl, data))
    : [...new Set([...Object.keys(abrir(tbl, data)), ...Object.keys(sellos ?? {}).filter(juntaDe)])];

/** De una respuesta que se quitó queda su sello; sin él, en esa versión nadie la escribió. */
const seEscribio = ({ sellos }: Sellada, abierta: DatosSync, columna: string): boolean =>
  columna in abierta || !juntaDe(columna) || sellos?.[columna] !== undefined;

function porColumnas(actual: FilaNube, cambio: CambioNube): FilaNube | null {
  const { tbl, id, hlc, base, sellos } = cambio;
  const data = abrir(tbl, cambio.data);
  const final = { ...abrir(tbl, actual.data) };
  const tomadas: Record<string, string> = {};
  const escritas = escritasEn(cambio);
  // Quien la trajo de vuelta, la movió al mismo mes o la sube entera dice también desde cuándo está allí.
  const deEstar = [BORRADA, LUGAR].filter(columna => base === undefined || sellos?.[columna] !== undefined);
  for (const columna of [...escritas, ...deEstar]) {
    const suya = seEscribio(actual, final, columna) ? historiaDe(actual, columna) : "";
    const mia = historiaDe(cambio, columna);
    if (suya === mia || estaEn(suya, primero(mia)) || primero(mia) < primero(suya)) continue;
    const valor = data[columna] ?? null;
    // Quien vea lo que los dos escribieron igual habrá visto lo de los dos. Una cantidad dice además qué filas de su planilla
    // suma, y de dos iguales puede ser que ninguna las sume todas.
    const igual = sellos && mismoValor(final[columna], valor) && !(columna === "cant" && tbl in REVISADAS);
    tomadas[columna] = igual ? unir(mia, suya) : mia;
    if (columna !== BORRADA && columna !== LUGAR) final[columna] = valor;
  }
  if (tbl in REVISADAS) soloLaRevisada(actual, cambio, final, tomadas);
  comoLoVioAlguien(actual, cambio, final, tomadas);
  if (Object.keys(tomadas).length === 0) return null;
  for (const junta of Object.keys(tomadas).map(juntaDe).filter(Boolean))
    tomadas[junta] = tomadas[deTodas(junta)] = unir(historiaDe(actual, junta), historiaDe(cambio, junta));
  const deLaEnviada =
    !base &&
    Object.keys(final).every(
      columna => historiaDe(cambio, columna) === (tomadas[columna] ?? historiaDe(actual, columna)),
    );
  const queda = deLaEnviada ? sellos : { ...todosLosSellos(actual), ...tomadas };
  const citas = citasDe(actual, cambio, tomadas);
  return {
    tbl,
    id,
    hlc,
    deleted: 0,
    data: cerrar(tbl, final, cambio.data, actual.data),
    ...(queda && { sellos: queda }),
    ...(citas && { citas }),
  };
}

/** Quien escribía en una línea mientras otro borraba la partida que nombra contaba con ella. */
const sigueCon = (columna: string, una: FilaNube, otra: FilaNube): boolean =>
  !!una.citas?.[columna] &&
  otra.citas?.[columna] === "" &&
  mismoValor(una.data?.[columna], otra.data?.[columna]) &&
  Object.keys(una.data ?? {}).some(
    escrita => !cambiaSola(una, otra, escrita) && !conoce(otra, escrita, selloDeColumna(una, escrita)),
  );

/** Lo que nombra un código es de quien lo escribió. */
function citasDe(actual: FilaNube, cambio: CambioNube, tomadas: Sellos): Citas | undefined {
  const { [IGUALES]: susIguales = "", ...suyas } = actual.citas ?? {};
  const { [IGUALES]: misIguales = "", ...mias } = cambio.citas ?? {};
  // Las que se llamaban como ella, del nombre que queda.
  const mismoNombre = mismoValor(actual.data?.cod, cambio.data?.cod);
  const suNombre = mismoNombre || !("cod" in tomadas) ? susIguales : "";
  const miNombre = mismoNombre || "cod" in tomadas ? misIguales : "";
  const iguales = new Set(`${suNombre} ${miNombre}`.split(" ").filter(Boolean));
  // El título de una partida lo dicen su ítem y su subpresupuesto.
  const tomada = (columna: string): boolean =>
    columna in tomadas ||
    (columna === "item" && "subp" in tomadas && mismoValor(actual.data?.item, cambio.data?.item));
  // Si la que hay no lo dice, puede estar vacía: vale lo mío solo de lo mismo.
  const loDigoYo = (columna: string): boolean =>
    !(columna in suyas) && mismoValor(actual.data?.[columna], cambio.data?.[columna]);
  const esMia = (columna: string): boolean =>
    sigueCon(columna, cambio, actual) ||
    (!sigueCon(columna, actual, cambio) && (tomada(columna) || loDigoYo(columna)));
  const citas = Object.fromEntries([
    ...Object.entries(suyas).filter(([columna]) => !esMia(columna)),
    ...Object.entries(mias).filter(([columna]) => esMia(columna)),
    ...(iguales.size > 0 ? [[IGUALES, [...iguales].join(" ")]] : []),
  ]);
  return Object.keys(citas).length > 0 ? citas : undefined;
}

/** De lo que se aprueba o se confirma, lo que se revisa antes. */
export const REVISADAS: Readonly<Record<string, readonly string[]>> = {
  avances: ["cant"],
  modificaciones: ["tipo", "par", "cant"],
  contrato: ["cbase", "pu"],
  ampliaciones: ["dias_apr"],
  modif_docs: ["gg_monto"],
  // Su monto se calcula.
  mgg: ["desde", "hasta", "dias", "metodo", "ip", "io", "enlace"],
  mcd: ["monto"],
  cobros: ["per", "concepto", "importe"],
};
export const estaAprobado = (estado: unknown): boolean => /^(Aprobad[ao]|Confirmado)/.test(texto(estado));

/** Se aprueba lo que se vio: si otro lo cambió a la vez, la fila sigue como estaba antes de esa aprobación. */
function soloLaRevisada(
  actual: FilaNube,
  cambio: CambioNube,
  final: DatosSync,
  tomadas: Record<string, string>,
): void {
  const viene = tomadas.estado !== undefined;
  const [aprobada, otra] = viene ? [cambio, actual] : [actual, cambio];
  const estado = otra.data?.estado ?? null;
  // Con otro código, la partida es la misma.
  const comoSeVio = REVISADAS[cambio.tbl]!.every(
    columna => mismoValor(final[columna], aprobada.data?.[columna]) || cambiaSola(actual, cambio, columna),
  );
  if (!estaAprobado(final.estado) || estaAprobado(estado) || comoSeVio) return;
  final.estado = estado;
  // Sin esa aprobación entre lo que se sabe: quien la dio leerá que no valió.
  if (viene) delete tomadas.estado;
  else tomadas.estado = historiaDe(cambio, "estado");
}

/** De lo que los dos tenían aprobado, lo que se vio junto. El metrado y el precio de una partida se corrigen aparte. */
export const aprobadasJuntas = (una: Datos, otra: Datos): readonly string[] =>
  una.tbl !== "contrato" && [una, otra].every(({ data }) => estaAprobado(data?.estado))
    ? (REVISADAS[una.tbl] ?? []).filter(columna => !cambiaSola(una, otra, columna))
    : [];

/** Lo de uno con lo del otro no lo vio nadie: queda lo de quien escribió último. */
function comoLoVioAlguien(
  actual: FilaNube,
  cambio: CambioNube,
  final: DatosSync,
  tomadas: Record<string, string>,
): void {
  const juntas = aprobadasJuntas(actual, cambio);
  const loVio = ({ data }: FilaNube) => juntas.every(columna => mismoValor(final[columna], data?.[columna]));
  if (loVio(actual) || loVio(cambio)) return;
  const ultimo = (fila: FilaNube) => unir(...juntas.map(columna => selloDeColumna(fila, columna)));
  const vale = ultimo(cambio) > ultimo(actual) ? cambio : actual;
  for (const columna of cambiadas(actual.data, cambio.data).filter(columna => juntas.includes(columna))) {
    final[columna] = vale.data?.[columna] ?? null;
    if (vale === cambio) tomadas[columna] = historiaDe(cambio, columna);
    else delete tomadas[columna];
  }
}

/** Quien escribió esa fila conocía ese valor de la columna. De las que viajan enteras se supone todo lo anterior. */
const sabe = (fila: FilaNube, columna: string, sello: SelloHlc): boolean =>
  conoce(fila, columna, sello) || (TABLAS_ENTERAS.has(fila.tbl) && sello < fila.hlc);

/** Alguien escribió en esa versión algo que no conocía quien escribió la otra, después de ese sello. */
const seEscribioSinSaber = (de: FilaNube, otra: FilaNube, columnas: readonly string[], desde: SelloHlc) =>
  columnas.some(columna => {
    const sello = selloDeColumna(de, columna);
    return sello > desde && !cambiaSola(de, otra, columna) && !sabe(otra, columna, sello);
  });

const seSepararon = (actual: FilaNube, cambio: CambioNube): boolean => {
  const [suyo, mio] = [selloDeColumna(actual, LUGAR), selloDeColumna(cambio, LUGAR)];
  return estanAparte(actual, cambio) && (suyo !== mio || mio === "");
};

/** Una cantidad es de su mes: la de quien no sabía que el avance pasó a otro no va con él. */
function quedaLaMovida(actual: FilaNube, cambio: CambioNube, enviada: FilaNube): FilaNube {
  // Uno que se borró después de moverse, y vuelve, pudo nacer en otro mes que el de su id.
  const nacieronAlli = !selloDeColumna(actual, LUGAR) && !selloDeColumna(cambio, LUGAR);
  const columna = nacieronAlli ? "fecha" : LUGAR;
  return selloDeColumna(cambio, columna) > selloDeColumna(actual, columna)
    ? conSuVuelta(enviada, actual)
    : conSuVuelta(actual, enviada);
}

/** Que alguien la trajo de vuelta vale también para la versión que queda. */
function conSuVuelta(gana: FilaNube, pierde: FilaNube): FilaNube {
  const vuelta = pierde.sellos?.[BORRADA];
  if (!vuelta || conoce(gana, BORRADA, selloDeColumna(pierde, BORRADA))) return gana;
  return { ...gana, sellos: { ...todosLosSellos(gana), [BORRADA]: unir(vuelta, historiaDe(gana, BORRADA)) } };
}

/** De una fila borrada por uno y viva para otro queda una de las dos, entera. */
function quedaLaEnviada(actual: FilaNube, cambio: CambioNube): boolean {
  const [viva, muerta] = cambio.deleted ? [actual, cambio] : [cambio, actual];
  const fin = selloDeColumna(muerta, BORRADA);
  const escritas = viva === cambio ? escritasEn(cambio) : Object.keys(actual.data ?? {});
  // Alguien la trajo de vuelta, o la cambió después sin saber que se borró.
  const gana = conoce(viva, BORRADA, fin) || seEscribioSinSaber(viva, muerta, escritas, fin) ? viva : muerta;
  return gana === cambio;
}

/** La que sigue, porque quien la borró no sabía lo de otro, toma lo que él había escrito antes en ella. */
function conLoDeAntes(actual: FilaNube, cambio: CambioNube): FilaNube | null {
  if (!cambio.deleted || !cambio.base || seSepararon(actual, cambio)) return null;
  const { [BORRADA]: _, [LUGAR]: __, ...sellos } = cambio.sellos ?? {};
  return porColumnas(actual, { ...cambio, deleted: 0, sellos });
}

/**
 * Que no esté no dice nada de lo que tenía: la borrada guarda lo último que escribió cada uno, y lo trae la que vuelve sin
 * que se supiera que se borró.
 */
function conLoBorrado(actual: FilaNube, cambio: CambioNube, enviada: FilaNube): FilaNube {
  if (seSepararon(actual, cambio)) return enviada;
  if (enviada.deleted) {
    const ultima = porColumnas(actual, cambio) ?? actual;
    const { tbl, data, citas } = ultima;
    const sinVer = cambiadas(abrir(tbl, enviada.data), abrir(tbl, data))
      .filter(columna => !cambiaSola(actual, cambio, columna))
      .map(columna => [SIN_VER + columna, historiaDe(ultima, columna)]);
    const sellos = sinVer.length > 0 && { ...todosLosSellos(enviada), ...Object.fromEntries(sinVer) };
    return { ...enviada, data, ...(sellos && { sellos }), ...(citas && { citas }) };
  }
  const empiezaDeNuevo = cambio.base === null || conoce(cambio, BORRADA, selloDeColumna(actual, BORRADA));
  if (empiezaDeNuevo || seQuitoSinVer(actual)) return enviada;
  const { [BORRADA]: _, ...sellos } = sellosAlVolver(todosLosSellos(actual));
  // Lo que ella ya tenía lleva su sello, y no el de quien la borró.
  const entera = cambio.sellos ? { ...cambio, base: undefined } : cambio;
  return porColumnas({ ...actual, deleted: 0, sellos, citas: undefined }, entera) ?? enviada;
}
