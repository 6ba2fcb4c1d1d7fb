// Lo que se puede deshacer, después de que otra persona cambiara, borrara o estrenara los códigos que nombra.

import { NADIE, type SelloHlc } from "@marevia/shared/hlc";
import { clave, texto } from "@marevia/shared/leer";
import { autorDe, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { padreDe } from "../../common/metrados-planilla";
import { tablaSustentoDe } from "../../common/schema/index";
import { todaviaLaUsan } from "./citas";
import { CodigosLibres } from "./codigos-libres";
import { aprobacionAMedias, deOtroTras, ocupanLoQueVuelve, quitadasEnUso } from "./lo-que-se-queda";
import type { ObraDb } from "./obra-db";
import { porQueSeNiega } from "./permisos";
import { periodosCerrados } from "./reglas";
import type { ConflictoResuelto } from "./remotas";
import {
  agrupadas,
  codigoDe,
  llevaLoSuyo,
  NOMBRAN,
  quienesSiguieron,
  sigueAUnCodigo,
  tieneCitas,
} from "./seguir-codigos";
import { enSuTituloDeHoy, lugarDe, type TitulosDeEntonces } from "./titulo-de-entonces";

const TABLAS = Object.keys(NOMBRAN) as (keyof typeof NOMBRAN)[];

/** La fila que tenía un código, o lo estrena, y el que tiene hoy: vacío, si ya no está. */
export interface CodigoDeHoy {
  readonly id: string;
  readonly hoy: string;
  /** Otra persona dio ese código a otra fila. */
  readonly tomado?: boolean;
}
export type Renombrados = ReadonlyMap<string, ReadonlyMap<string, CodigoDeHoy>>;

export interface PasoEntreVarios {
  cambios: readonly CambioFila[];
  /** Cuándo se hizo, o se deshizo. */
  cuando: SelloHlc;
  /** La de la obra entonces. */
  version: number;
  /** Nombran lo que otra persona borró: no vuelven sin ello. */
  sueltas?: ReadonlySet<string>;
  /** Tenían un código que otra persona dio a otra fila. */
  sinCodigo?: ReadonlySet<string>;
  titulos?: TitulosDeEntonces;
  /** Los que dejaron la lista al recuperar lo que se había perdido, o al escribir otra cosa en su lugar. */
  resueltos?: readonly ConflictoResuelto[];
}

const MSG_APROBADO =
  "Otra persona ya trabajó con lo que se aprobó, y queda aprobado entero. Si no corresponde, cámbielo en Contrato y en Modificaciones.";
const MSG_POR_APROBAR =
  "Otra persona cambió después lo que se iba a aprobar, y no se aprobó nada. Revíselo y apruébelo otra vez.";

/** Otra pudo ocuparlo mientras la fila no estaba. */
const DE_SU_LUGAR: ReadonlySet<string> = new Set(["ord", "cod", "item"]);

const VERSIONES = ["antes", "despues"] as const;

/** El mismo paso con los códigos de hoy; nulo, si no nombra ninguno que cambiara. */
export function pasoDeHoy(
  paso: PasoEntreVarios,
  renombrados: Renombrados,
): Omit<PasoEntreVarios, "cuando" | "version"> | null {
  const { cambios } = paso;
  const nombran = new Map<string, [campo: string, citada: string][]>();
  for (const citada of renombrados.keys())
    if (tieneCitas(citada))
      for (const [cita, campo] of NOMBRAN[citada])
        nombran.set(cita, [...(nombran.get(cita) ?? []), [campo, citada]]);
  if (!cambios.some(({ tbl }) => nombran.has(tbl) || renombrados.has(tbl))) return null;

  /** Las que tenían cada código antes y después del paso: sus líneas no siguen a otra que también lo tuvo. */
  const propias = VERSIONES.map(
    version => new Map(cambios.map(({ tbl, id, [version]: fila }) => [`${tbl} ${codigoDe(fila)}`, id])),
  );
  const sueltas = new Set(paso.sueltas);
  const sinCodigo = new Set(paso.sinCodigo);
  const deHoy = ({ tbl, antes, despues }: CambioFila, version: 0 | 1): FilaObra | null => {
    const fila = [antes, despues][version];
    if (!fila) return null;
    const nuevos: Record<string, string | null> = {};
    for (const [campo, citada] of nombran.get(tbl) ?? []) {
      const codigo = clave(fila[campo]);
      const suya = renombrados.get(citada)!.get(codigo);
      if (suya && suya.id !== (propias[version]!.get(`${citada} ${codigo}`) ?? suya.id)) continue;
      // Sin su subpresupuesto, una partida sigue siendo la misma.
      if (suya?.hoy === "" && citada === "subpresupuestos") nuevos[campo] = null;
      else if (suya?.hoy === "") sueltas.add(fila.id);
      else if (suya) nuevos[campo] = suya.hoy;
    }
    const propio = renombrados.get(tbl)?.get(clave(fila.cod));
    // El código que el paso cambió y otro volvió a cambiar es del otro.
    if (propio?.id === fila.id && propio.hoy)
      nuevos.cod = cambiaCodigo(antes, despues) ? texto(fila.cod) : propio.hoy;
    else if (propio?.tomado) sinCodigo.add(fila.id);
    return Object.keys(nuevos).length > 0 ? { ...fila, ...nuevos } : fila;
  };
  const deAhora = cambios.map(cambio => ({
    ...cambio,
    antes: deHoy(cambio, 0),
    despues: deHoy(cambio, 1),
  }));
  return { cambios: deAhora, sueltas, sinCodigo };
}

/** Lo que de ese paso ya no se puede deshacer o rehacer sin tocar lo de otra persona, y lo demás como puede quedar. */
export function segunOtros(
  db: ObraDb,
  paso: PasoEntreVarios,
  sentido: "deshacer" | "rehacer",
): { cambios: readonly CambioFila[]; ajenas: ReadonlySet<string>; loImpide?: string } {
  const { sueltas, sinCodigo, cuando } = paso;
  const alReves = sentido === "deshacer";
  const cambios = paso.cambios.map(cambio => conLoQueLlego(db, paso, conLoQueCambioSolo(db, cambio)));
  const renombradas = [...renombradasPorOtro(db, cambios, cuando)];
  const enUso = quitadasEnUso(db, cambios, alReves ? "antes" : "despues", cuando);
  // De un intercambio a medias quedaría lo de uno sin su fila.
  if (
    (renombradas.length > 0 && sePasanCodigos(cambios)) ||
    ocupanLoQueVuelve(cambios, alReves, enUso) ||
    mueveLoDeOtro(db, cambios, alReves, enUso, cuando)
  )
    return { cambios, ajenas: new Set(cambios.map(({ id }) => id)) };
  const seCerro = loQueSeCerro(db, cambios, alReves);
  const loImpide = seCerro ?? (alReves ? recuperadaEnUso(db, paso) : undefined);
  if (loImpide) return { cambios, ajenas: new Set(), loImpide };
  // Sin código, nadie vería lo que otra persona le puso.
  const conLineas = lineasAgregadas(db, cambios).flatMap(({ de: { id, antes, despues } }) =>
    codigoDe(alReves ? antes : despues) ? [] : id,
  );
  const ajenas = new Set([...enUso, ...renombradas, ...conLineas, ...siguenABorradas(db, cambios)]);
  if (aprobacionAMedias(db, cambios, alReves, ajenas, cuando))
    return { cambios, ajenas: new Set(), loImpide: alReves ? MSG_APROBADO : MSG_POR_APROBAR };
  const nuevos = new Map<string, Map<string, CodigoDeHoy>>();
  const libres = new CodigosLibres(db);
  for (const { tbl, id, antes, despues } of cambios) {
    const [desde, hasta] = alReves ? [despues, antes] : [antes, despues];
    if (!hasta) continue;
    if (sueltas?.has(id) && !db.obtener(tbl, id)) ajenas.add(id);
    const codigo = clave(hasta.cod);
    if (!sinCodigo?.has(id) || codigo === clave(desde?.cod)) continue;
    if (
      !agrupadas(db, tbl, "cod")
        .get(codigo)
        ?.some(fila => fila.id !== id)
    )
      continue;
    // Si solo cambió de código, se queda con el que tiene; la que vuelve toma otro, con lo suyo.
    if (desde) return { cambios, ajenas: new Set(cambios.map(cambio => cambio.id)) };
    const suyos = nuevos.get(tbl) ?? new Map<string, { id: string; hoy: string }>();
    nuevos.set(tbl, suyos.set(codigo, { id, hoy: libres.seguirA(tbl, texto(hasta.cod)) }));
  }
  const conCodigo = pasoDeHoy({ ...paso, cambios }, nuevos)?.cambios ?? cambios;
  return { cambios: enSuTituloDeHoy(db, conCodigo, paso.titulos, alReves), ajenas };
}

/** El número o el ítem que el programa le dio después, si el paso no lo tocaba: nadie cambió la fila. */
function conLoQueCambioSolo(db: ObraDb, cambio: CambioFila): CambioFila {
  const { tbl, id, antes, despues } = cambio;
  // La cantidad que suma una planilla es de quienes midieron en ella.
  const suma = tablaSustentoDe(tbl) && "cant";
  const solas = Object.entries(db.sellosDe(tbl, id) ?? {}).flatMap(([columna, sello]) =>
    autorDe(sello) === NADIE && columna !== suma ? columna : [],
  );
  const hoy = solas.length > 0 ? (db.obtener(tbl, id) as FilaObra | null) : null;
  if (!hoy) return cambio;
  const suyas = solas.filter(columna => !antes || !despues || antes[columna] === despues[columna]);
  const deHoy = Object.fromEntries(suyas.map(columna => [columna, hoy[columna]!]));
  return { ...cambio, antes: antes && { ...antes, ...deHoy }, despues: despues && { ...despues, ...deHoy } };
}

/** La que vuelve trae lo que otra persona había escrito en ella, y llegó cuando ya no estaba. */
function conLoQueLlego(db: ObraDb, { cuando, version }: PasoEntreVarios, cambio: CambioFila): CambioFila {
  const { tbl, id, antes, despues } = cambio;
  const fila = antes && despues ? null : (antes ?? despues);
  const llegaron = Object.keys(fila ?? {}).filter(
    columna =>
      !DE_SU_LUGAR.has(columna) &&
      !sigueAUnCodigo(tbl, columna) &&
      db.sinVer.llegoTras(version, tbl, id, columna),
  );
  const borrada = llegaron.length > 0 ? db.selladaDe(tbl, id) : null;
  if (!borrada?.deleted) return cambio;
  // Aquí pudo escribirse otra cosa después, y deshacerse.
  const suyas = llegaron.filter(columna => {
    const sello = selloDeColumna(borrada, columna);
    return sello <= cuando || !db.esPropio(sello);
  });
  const vuelve = { ...fila!, ...Object.fromEntries(suyas.map(columna => [columna, borrada[columna]!])) };
  return { ...cambio, ...(antes ? { antes: vuelve } : { despues: vuelve }) };
}

const cambiaCodigo = (antes: FilaObra | null, despues: FilaObra | null): boolean =>
  !!antes && !!despues && clave(antes.cod) !== clave(despues.cod);

const esTitulo = (fila: FilaObra): boolean => fila.tipo === "Título";

/** Mueve un título en que otra persona puso algo después, o lleva algo al ítem que ella ocupó. */
function mueveLoDeOtro(
  db: ObraDb,
  cambios: readonly CambioFila[],
  alReves: boolean,
  enUso: ReadonlySet<string>,
  cuando: SelloHlc,
): boolean {
  const [dejados, tomados] = [new Set<string>(), new Set<string>()];
  let hecho = "\uffff";
  for (const { tbl, id, antes, despues } of cambios) {
    const [desde, hasta] = alReves ? [despues, antes] : [antes, despues];
    if (tbl !== "partidas" || !desde?.item || !hasta) continue;
    if (lugarDe(desde) === lugarDe(hasta) && esTitulo(desde) === esTitulo(hasta)) continue;
    // Si lo que se movió junto volviera a medias, dos quedarían en el mismo lugar.
    const hoy = db.obtener(tbl, id) as FilaObra | null;
    if (deOtroTras(db, cuando, db.sellosDe(tbl, id)?.item) || (hoy && texto(hoy.item) !== texto(desde.item)))
      return true;
    // Otro pudo llevarlo a un subpresupuesto.
    const subp = clave(desde.subp) === clave(hasta.subp) ? hoy?.subp : hasta.subp;
    dejados.add(lugarDe(hoy ?? desde));
    if (hasta.item) tomados.add(lugarDe({ ...hasta, subp }));
    const sello = db.escritaEn(tbl, id, "item");
    if (sello < hecho) hecho = sello;
  }
  if (dejados.size === 0) return false;
  // El presupuesto quedaría dividido a medias.
  if (cambios.some(({ tbl, id }) => tbl === "subpresupuestos" && enUso.has(id))) return true;
  const ids = new Set(cambios.flatMap(({ id }) => (enUso.has(id) ? [] : id)));
  const quitados = new Set(
    cambios.flatMap(({ tbl, antes, despues }) =>
      tbl === "subpresupuestos" && !(alReves ? antes : despues) ? codigoDe(antes ?? despues) || [] : [],
    ),
  );
  return (db.listado("partidas") as readonly FilaObra[]).some(fila => {
    if (ids.has(fila.id)) return false;
    if (quitados.has(clave(fila.subp))) return true;
    const debajo = dejados.has(lugarDe(fila, padreDe(texto(fila.item))));
    if (!debajo && !tomados.has(lugarDe(fila))) return false;
    const sello = db.escritaEn("partidas", fila.id, "item");
    return !db.esPropio(sello) || (debajo && (enUso.has(fila.id) || sello > hecho));
  });
}

/** Por qué no se le quita su código a una fila que algo nombra en un mes que otra persona cerró después: eso no la seguiría. */
function loQueSeCerro(db: ObraDb, cambios: readonly CambioFila[], alReves: boolean): string | undefined {
  if (periodosCerrados(db).size === 0) return undefined;
  const propias = new Set(cambios.map(({ id }) => id));
  for (const { tbl, id, antes, despues } of cambios) {
    const codigo = codigoDe(db.obtener(tbl, id) as FilaObra | null);
    const seQueda = codigo === codigoDe(alReves ? antes : despues);
    if (!codigo || seQueda || !tieneCitas(tbl) || llevaLoSuyo(tbl)) continue;
    const desde = db.escritaEn(tbl, id, "cod");
    for (const [cita, campo] of NOMBRAN[tbl])
      for (const linea of agrupadas(db, cita, campo).get(codigo) ?? []) {
        const laSigue = propias.has(linea.id) || db.selloDe(cita, linea.id, campo) > desde;
        const motivo = laSigue && porQueSeNiega(db, cita, linea, null);
        if (motivo) return motivo;
      }
  }
  return undefined;
}

/** Lo que nombra a la que se recuperó estaba antes que ella: sin ella no lo mostraría ninguna pantalla. */
function recuperadaEnUso(db: ObraDb, { cambios, resueltos = [] }: PasoEntreVarios): string | undefined {
  const recuperadas = new Set(resueltos.map(({ antes }) => antes.row_id));
  for (const { tbl, id, antes } of cambios) {
    const fila = antes || !recuperadas.has(id) ? null : (db.obtener(tbl, id) as FilaObra | null);
    const enUso = fila && todaviaLaUsan(db, tbl, fila);
    if (enUso) return enUso;
  }
  return undefined;
}

/** Alguna tomó el código que otra dejaba en el mismo paso. */
function sePasanCodigos(cambios: readonly CambioFila[]): boolean {
  const renombradas = cambios.filter(
    ({ tbl, antes, despues }) => tieneCitas(tbl) && cambiaCodigo(antes, despues),
  );
  const dejados = new Set(renombradas.map(({ tbl, antes }) => `${tbl} ${codigoDe(antes)}`));
  return renombradas.some(({ tbl, despues }) => dejados.has(`${tbl} ${codigoDe(despues)}`));
}

/** Las que cambiaron de código en el paso y otra persona les puso otro después, con sus líneas. */
function* renombradasPorOtro(
  db: ObraDb,
  cambios: readonly CambioFila[],
  cuando: SelloHlc,
): Generator<string> {
  const deOtro = new Map<string, Set<string>>();
  for (const { tbl, id, antes, despues } of cambios) {
    if (!tieneCitas(tbl) || !cambiaCodigo(antes, despues)) continue;
    const hoy = clave((db.obtener(tbl, id) as FilaObra | null)?.cod);
    // El mismo que aquí, si lo escribió también otra persona, es suyo.
    const conocido = [clave(antes!.cod), clave(despues!.cod)].includes(hoy);
    if (!hoy || (conocido && !deOtroTras(db, cuando, db.sellosDe(tbl, id)?.cod))) continue;
    yield id;
    for (const [cita, campo] of NOMBRAN[tbl]) {
      const cual = `${cita} ${campo}`;
      deOtro.set(cual, (deOtro.get(cual) ?? new Set()).add(hoy));
    }
  }
  if (deOtro.size === 0) return;
  for (const { tbl, id, antes, despues } of cambios)
    for (const fila of [antes, despues])
      for (const [campo, valor] of Object.entries(fila ?? {}))
        if (deOtro.get(`${tbl} ${campo}`)?.has(clave(valor))) yield id;
}

/** Lo que seguía a una fila que otra persona borró no va sin ella a un código en que nadie lo vería. */
function siguenABorradas(db: ObraDb, cambios: readonly CambioFila[]): string[] {
  const siguieron = quienesSiguieron(
    cambios.filter(({ tbl, id, antes, despues }) => cambiaCodigo(antes, despues) && !db.obtener(tbl, id)),
  );
  return cambios.flatMap(cambio => (siguieron(cambio).length > 0 ? cambio.id : []));
}

// ——— Lo que otro agregó a lo que se deshace ———

interface LineaAgregada {
  cita: string;
  campo: string;
  id: string;
  /** La fila cuyo código nombra, y el que tenía. */
  de: CambioFila;
  codigo: string;
}

/** Lo que se puso en esas filas después de que tomaran su código, y el paso que lo cambia no conoce. */
export function lineasAgregadas(db: ObraDb, cambios: readonly CambioFila[]): LineaAgregada[] {
  const propias = new Set(cambios.map(({ id }) => id));
  return TABLAS.flatMap(tabla => {
    const renombradas = cambios.filter(
      ({ tbl, antes, despues }) => tbl === tabla && cambiaCodigo(antes, despues),
    );
    if (renombradas.length === 0) return [];
    const enUso = agrupadas(db, tabla, "cod");
    return NOMBRAN[tabla].flatMap(([cita, campo]) => {
      const lineas = agrupadas(db, cita, campo);
      return renombradas.flatMap(de => {
        const codigo = clave(db.obtener(tabla, de.id)?.cod);
        const desde = db.selloDe(tabla, de.id, "cod");
        // Otra persona pudo darle antes el mismo código, y lo suyo llegó después.
        const seAgrego = (sello: string) => sello > desde || !db.esPropio(sello);
        // De dos con el mismo código no se sabe de cuál son.
        return (codigo && enUso.get(codigo)?.length === 1 ? (lineas.get(codigo) ?? []) : [])
          .filter(({ id }) => !propias.has(id) && seAgrego(db.selloDe(cita, id, campo)))
          .map(({ id }) => ({ cita, campo, id, de, codigo }));
      });
    });
  });
}

/** Van con su fila al código que tiene ahora, si es solo suyo. */
export function llevarLineas(db: ObraDb, lineas: readonly LineaAgregada[]): void {
  const codigos = new Map(
    [...new Set(lineas.map(({ de }) => de.tbl))].map(tabla => [tabla, agrupadas(db, tabla, "cod")]),
  );
  for (const { cita, campo, id, de, codigo } of lineas) {
    const enUso = codigos.get(de.tbl)!;
    const cod = texto((db.obtener(de.tbl, de.id) as FilaObra | null)?.cod);
    if (cod && enUso.get(clave(cod))?.length === 1 && clave(cod) !== codigo)
      db.cambiarSola(cita, { id, [campo]: cod });
  }
}
