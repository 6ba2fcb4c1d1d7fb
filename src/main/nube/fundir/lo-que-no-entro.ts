// Lo que alguien escribió y no queda: lo lee en Conflictos, aquí o en el equipo en que lo escribió.

import { sustentadaPor } from "@marevia/shared/catalogo";
import { APROBO, conLoQueVio, estaAprobado, loQueAprobo, REVISADAS } from "@marevia/shared/nube/aprobado";
import { claveFila, type FilaNube, selloDe } from "@marevia/shared/nube/formato";
import { abrir } from "@marevia/shared/nube/respuestas";
import { cambiadas, type DatosSync, filaAJson, mismoValor } from "@marevia/shared/sync/filas";
import { parseHlc, type SelloHlc } from "@marevia/shared/sync/hlc";
import { MOTIVO_BORRADA, MOTIVO_LO_ULTIMO } from "./encima";
import { type Encuentro, filaDe, type Queda } from "./encuentro";
import { conCitas, leerCita } from "./nombres";
import { juntasDe } from "./trenzar";

const MOTIVO_SIN_FILA =
  "La fila que sustentaba ya no está. Si alguien la recupera, este archivo vuelve con ella; si no, adjúntelo en otra.";
export const MOTIVO_REPUESTA =
  "El servidor volvió a un respaldo, y otra persona subió lo que usted había escrito antes de cambiarlo.";
export const MOTIVO_APROBADA = "Otra persona lo aprobó mientras tanto: quedó lo que aprobó.";
const MOTIVO_CON_LO_SUYO =
  "Otra persona borró esta partida, y usted escribía en su análisis o en sus metrados: si la recupera, vuelve con ellos.";
const MOTIVO_CERRADO =
  "Otra persona ya había cerrado ese período, que queda como se presentó. Si falta algo, regístrelo en un período abierto.";
/** Con qué sello quitó el programa una fila que llegó a un mes ya cerrado. */
const QUITADA = "sync_quitada:";
/** De un cierre que no quedó basta su fila. */
const CALLADAS: ReadonlySet<string> = new Set(["cierre_detalle", "registro"]);

/** La escribió, o la borró, quien trabaja aquí. */
const esSuya = ({ db }: Encuentro, fila: FilaNube | null | undefined): boolean =>
  !!fila && db.esPropio(fila.hlc) && db.getLocal(QUITADA + claveFila(fila)) !== fila.hlc;

type Version = Readonly<DatosSync> | null;
function anotar(
  en: Encuentro,
  fila: FilaNube,
  gana: Version,
  pierde: Version,
  ganador: SelloHlc | null,
  origen: string,
) {
  // Con la cantidad que se lee va la planilla que la suma: la que aprobó o escribió, o la que quedó.
  const suya = !!pierde?.[APROBO] || mismoValor(pierde?.cant, fila.data?.cant);
  const perdido = { ...pierde, ...en.planilla(fila, suya ? "eran" : "quedan") };
  en.db.registrarConflicto(fila.tbl, fila.id, gana ?? {}, perdido, ganador, fila.hlc, origen);
}

export function anotarLoQueNoEntro(en: Encuentro): void {
  const { db } = en;
  const medidos = medidosPorFilas(en);
  for (const [cual, motivo] of en.fuera) {
    const { tbl, id, base, mia, antes, ahora, clase } = en.suyas.get(cual)!;
    // A quien la escribió se lo dice su equipo.
    const era = en.repuestas.has(cual) ? en.eran.get(cual) : mia;
    const escritas = mia.deleted ? [] : cambiadas(base?.data ?? null, mia.data);
    const propia = !!era && (esSuya(en, era) || escritas.some(una => db.esPropio(selloDe(era, una))));
    if ((en.repuestas.has(cual) || clase === "entera") && !propia) continue;
    const hay = db.filaNube(tbl, id);
    const vive = hay && !hay.deleted;
    if (hay && (clase === "reafirma" || (clase === "entera" && base && vive && !mia.deleted))) {
      anotarRepuesto(en, mia, hay, motivo);
      continue;
    }
    if (CALLADAS.has(tbl) || (hay?.deleted && mia.deleted)) continue;
    // La planilla se borra después de lo que medía, y la cantidad es la suma de sus filas: se lee una vez.
    const registro = en.registro(tbl, ahora, id);
    const suRegistro = registro === cual ? undefined : en.suyas.get(registro ?? "")?.mia;
    if (mia.deleted && suRegistro?.deleted && suRegistro.hlc < mia.hlc) continue;
    if (vive && medidos.has(cual) && cambiadas(base?.data ?? null, mia.data).every(esLaSuma)) continue;
    if (vive && !mia.deleted && cambiadas(hay.data, mia.data).every(columna => columna === "ord")) continue;
    const gana = vive ? hay.data : mia.deleted ? mia.data : { ...mia.data, borrada: 1 };
    const pierde = mia.deleted ? { ...gana, borrada: 1 } : loEscrito(mia, antes, vive ? hay.data : null);
    anotar(en, { ...mia, id }, gana, conCitas(pierde, ahora), hay?.hlc ?? null, motivo);
  }
  anotarDuenos(en);
}

const esLaSuma = (columna: string) => columna === "cant" || columna === "ord";
/** Los registros de los que no entró alguna fila de su planilla. */
const medidosPorFilas = (en: Encuentro): ReadonlySet<string> =>
  new Set(
    [...en.fuera.keys()].flatMap(cual => {
      const { tbl, id, ahora, mia } = en.suyas.get(cual)!;
      return sustentadaPor(tbl) && !mia.deleted ? (en.registro(tbl, ahora, id) ?? []) : [];
    }),
  );

/** Las partidas de que aquí se escribió el análisis o los metrados. */
const partidasPorLineas = (en: Encuentro): readonly string[] =>
  [...en.suyas.values()].flatMap(({ tbl, mia, antes, ahora }) => {
    const cita = tbl === "apu" || tbl === "metrados" ? leerCita(ahora.par) : null;
    const escrita =
      !mia.deleted && en.db.esPropio(mia.hlc) && cambiadas(antes, ahora).some(una => una !== "ord");
    return cita && escrita ? claveFila({ tbl: cita.tabla, id: cita.id }) : [];
  });

/** Lo que otro borró mientras aquí se corregía algo suyo también se perdió: con ello vuelven sus filas. */
function anotarDuenos(en: Encuentro): void {
  for (const cual of new Set([...medidosPorFilas(en), ...partidasPorLineas(en)])) {
    const [era, es] = [en.eran.get(cual), en.es(cual)];
    const motivo = era?.tbl === "partidas" ? MOTIVO_CON_LO_SUYO : MOTIVO_BORRADA;
    if (era && !era.deleted && es?.deleted && !en.fuera.has(cual))
      anotar(en, era, { ...era.data, borrada: 1 }, era.data, es.hlc, motivo);
  }
}

/** Lo que otro borró sin saber que aquí se escribía lo mismo sigue, y él lo lee. */
export function avisarRevividas(en: Encuentro, revividas: Iterable<string>): void {
  for (const cual of revividas) en.db.avisarQueVuelve(en.enNube(...filaDe(cual))!, en.suyas.get(cual)!.mia);
}

/** Quien escribió en un mes sin saber que estaba cerrado lo lee. */
export function avisarRepuestas(en: Encuentro): void {
  const { db, llegaron, repuestas } = en;
  for (const cual of repuestas) {
    const [llego, hay] = [llegaron.get(cual)!, db.filaNube(...filaDe(cual))!];
    if (hay.deleted && !esSuya(en, en.eran.get(cual))) db.setLocal(QUITADA + cual, hay.hlc);
    if (llego.deleted && !hay.deleted) db.avisarQueVuelve(llego, hay, MOTIVO_CERRADO);
    const columnas = hay.deleted ? Object.keys(llego.data ?? {}) : cambiadas(llego.data, hay.data);
    const data = { ...llego.data, ...en.planilla(llego, "llegaron") };
    db.avisarReemplazadas({ ...llego, data }, hay, columnas, MOTIVO_CERRADO);
  }
}

/** De la misma columna quedó lo último: el otro lo lee, sea quien sea. */
export function anotarColumnas(en: Encuentro, aMedias: Iterable<Queda>): void {
  const { db } = en;
  const medidos = medidosPorFilas(en);
  for (const queda of aMedias) {
    const { tbl, id, ganadas = [] } = queda;
    const perdidas = (queda.perdidas ?? []).filter(una => una !== "cant" || !medidos.has(claveFila(queda)));
    const hay = db.filaNube(tbl, id)!;
    db.avisarReemplazadas(en.enNube(tbl, id)!, hay, ganadas, porQueQueda(hay, ganadas));
    if (perdidas.length === 0) continue;
    const { mia, ahora } = en.suyas.get(claveFila(queda))!;
    const columnas = conLoQueVio(tbl, perdidas);
    const era = abrir(tbl, mia.data);
    const solo = (de: DatosSync) => Object.fromEntries(columnas.map(una => [una, de[una] ?? null]));
    const pierde = { ...abrir(tbl, hay.data), ...solo(era), ...loQueAprobo(tbl, perdidas, era) };
    // La fila lleva el sello de lo de aquí que sí quedó.
    const ganador = ultimoSello(hay, perdidas);
    const motivo = porQueQueda(hay, perdidas);
    anotar(en, { ...mia, id }, hay.data, conCitas(pierde, solo(ahora)), ganador, motivo);
  }
}

/** De lo que se ve de una vez cuenta todo: quien aprobó una cantidad no la escribió. */
function ultimoSello(hay: FilaNube, columnas: readonly string[]): SelloHlc {
  const juntas = juntasDe(hay.tbl);
  const cuentan = columnas.some(una => juntas.includes(una)) ? [...columnas, ...juntas] : columnas;
  return cuentan
    .map(una => selloDe(hay, una))
    .sort()
    .at(-1)!;
}

function porQueQueda(hay: FilaNube, columnas: readonly string[]): string {
  const loAprobo = estaAprobado(hay.data?.estado) && ultimoSello(hay, columnas) === selloDe(hay, "estado");
  return loAprobo && hay.tbl in REVISADAS ? MOTIVO_APROBADA : MOTIVO_LO_ULTIMO;
}

/** Llega lo que se escribió en este equipo y aquí ya se había cambiado: un servidor que lo olvidó lo recibió de otro. */
export function anotarRepuesto(en: Encuentro, era: FilaNube, es: FilaNube, motivo?: string): void {
  const { db } = en;
  // Lo que borró otro no lo pierde quien lo había escrito.
  if (era.deleted && (es.deleted || !esSuya(en, era))) return;
  const deAqui = (sello: SelloHlc) => parseHlc(sello)?.nodo === db.nodeId;
  const [antes, ahora] = [era, es].map(una => abrir(una.tbl, una.data)) as [DatosSync, DatosSync];
  const columnas = cambiadas(antes, ahora).filter(
    una => una !== "ord" && (deAqui(selloDe(es, una)) || (!!motivo && db.esPropio(selloDe(era, una)))),
  );
  const sellos = [es.hlc, ...(es.deleted ? [] : Object.values(es.sellos ?? {}))];
  const entera = !!es.deleted || !!era.deleted;
  if (entera ? !motivo && !sellos.some(deAqui) : columnas.length === 0) return;
  const borrada = { ...ahora, borrada: 1 };
  const suyas = conLoQueVio(es.tbl, columnas).map(una => [una, antes[una] ?? null]);
  const pierde = es.deleted ? antes : era.deleted ? borrada : { ...ahora, ...Object.fromEntries(suyas) };
  anotar(en, era, es.deleted ? borrada : ahora, pierde, es.hlc, motivo ?? MOTIVO_REPUESTA);
}

/** Quien adjuntó algo a la fila que ya no está lo lee. */
export function anotarSustentos(en: Encuentro, tbl: string, id: string): void {
  const { db } = en;
  for (const adjunto of db.listarDonde("adjuntos", "ref_id", id, { sinBlob: true })) {
    const fila = db.filaNube("adjuntos", adjunto.id)!;
    const { bytes: _, ...data } = filaAJson(adjunto);
    if (adjunto.ref_tbl === tbl && db.esPropio(fila.hlc))
      anotar(en, fila, { ...data, borrada: 1 }, data, null, MOTIVO_SIN_FILA);
  }
}

/** De una fila que sigue se pierde solo lo que aquí se escribió. */
function loEscrito({ tbl, data }: FilaNube, antes: DatosSync | null, hay: DatosSync | null): DatosSync {
  const [mia, era] = [abrir(tbl, data), antes && abrir(tbl, antes)];
  if (!hay || !era) return mia;
  const escritas = Object.keys(mia).filter(columna => !mismoValor(era[columna], mia[columna]));
  const suyas = conLoQueVio(tbl, escritas).map(columna => [columna, mia[columna] ?? null]);
  return { ...abrir(tbl, hay), ...Object.fromEntries(suyas) };
}
