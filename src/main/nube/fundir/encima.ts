// Cada fila de aquí, encima de la que el servidor tiene. Lo que va junto entra entero o no entra.

import { sustentadaPor } from "@marevia/shared/catalogo";
import { claveFila, selloDe } from "@marevia/shared/nube/formato";
import { cambiadas, type DatosSync, mismoValor } from "@marevia/shared/sync/filas";
import { tieneCitas } from "../../db/edicion/seguir-codigos";
import type { Caer, Encuentro, Queda, Quedan, Suya } from "./encuentro";
import { sinCorrerIndices } from "./indices";
import { leerCita } from "./nombres";
import { MOTIVO_PLANILLA, type Planillas } from "./planillas";
import { trenzar } from "./trenzar";

// En Conflictos, «Otra persona» al comienzo se lee con su nombre.
const MOTIVO_CAMBIO = "Otra persona la cambió, o la usa: sigue.";
export const MOTIVO_BORRADA = "Otra persona borró esta fila.";
const MOTIVO_OTRA = "Otra persona dio a otra cosa el código que nombraba.";
const MOTIVO_SIN_SUYA = "Otra persona borró lo que nombraba.";
export const MOTIVO_REABIERTO =
  "El cierre de este trámite ya no está. Si lo que se presentó o se cobró sigue valiendo, anótelo otra vez cuando el período esté cerrado.";
export const MOTIVO_LO_ULTIMO = "combinada";

/** Todo lo que puede quedar. `revividas`, lo que otro borró sin saber que aquí se escribía lo mismo. */
export function ponerEncima(
  en: Encuentro,
  planillas: Planillas,
  cae: Caer,
): { quedan: Map<string, Queda>; revividas: Set<string> } {
  const quedan = new Map<string, Queda>();
  const revividas = new Set<string>();
  const medidas = planillas.medidasPorOtro();
  for (const suya of en.suyas.values()) {
    if (en.fuera.has(suya.clave)) continue;
    const registro = en.registro(suya.tbl, suya.ahora, suya.id);
    const medidaPorOtro = registro !== null && medidas.has(registro);
    const queda = suya.mia.deleted
      ? borrar(en, suya, medidaPorOtro, cae)
      : en.viva(suya.tbl, suya.id)
        ? juntar(en, suya, registro, medidaPorOtro, planillas, cae)
        : crear(en, suya, medidaPorOtro, revividas, cae);
    if (queda) quedan.set(suya.clave, queda);
  }
  sinLoBorrado(en, quedan, cae);
  planillas.sinPagarDosVeces(quedan, cae);
  sinCorrerIndices(en, cae);
  return { quedan, revividas };
}

/** Lo que se conocía de ella, si de ahí partió lo que se hizo aquí. */
const antesDe = (en: Encuentro, { clase, clave, antes }: Suya): DatosSync | null =>
  clase === "reafirma" || en.reafirmadas.has(clave) ? null : antes;

function borrar(en: Encuentro, suya: Suya, medidaPorOtro: boolean, cae: Caer): Queda | null {
  const { tbl, id, clase, clave } = suya;
  const borrada: Queda = { tbl, id, normal: null };
  if (en.enNube(tbl, id)?.deleted) return clase === "reafirma" ? borrada : null;
  // Lo que se creó y se borró antes de subir no pasó.
  if (clase === "nueva") return null;
  const enNube = en.normal(tbl, id);
  if (!enNube) return borrada;
  const antes = antesDe(en, suya);
  const cambio =
    (!antes || en.distintas.has(clave)) && cambiadas(antes, enNube).some(columna => columna !== "ord");
  if (cambio || medidaPorOtro) cae(clave, MOTIVO_CAMBIO);
  return borrada;
}

/** El servidor no la tiene, o la tiene borrada. */
function crear(
  en: Encuentro,
  suya: Suya,
  medidaPorOtro: boolean,
  revividas: Set<string>,
  cae: Caer,
): Queda | null {
  const { tbl, id, clase, clave, ahora, base } = suya;
  const seBorro = !!en.enNube(tbl, id)?.deleted;
  const antes = antesDe(en, suya);
  if (antes && cambiadas(antes, ahora).every(columna => columna === "ord")) return null;
  if (antes || en.reafirmadas.has(clave) || (seBorro && clase !== "nueva" && !base?.deleted))
    cae(clave, MOTIVO_BORRADA);
  else if (seBorro && clase === "nueva" && en.llegaron.has(clave)) revividas.add(clave);
  else if (medidaPorOtro && sustentadaPor(tbl)) cae(clave, MOTIVO_PLANILLA);
  return { tbl, id, normal: { ...ahora } };
}

function juntar(
  en: Encuentro,
  suya: Suya,
  registro: string | null,
  medidaPorOtro: boolean,
  planillas: Planillas,
  cae: Caer,
): Queda {
  const { tbl, id, mia, ahora, clase, clave, base, unida } = suya;
  const [enNube, hay] = [en.normal(tbl, id)!, en.enNube(tbl, id)!];
  if (medidaPorOtro && sustentadaPor(tbl) && cambiadas(enNube, ahora).length > 0) cae(clave, MOTIVO_PLANILLA);
  // La cantidad se suma otra vez cuando están las filas de los dos.
  const suma = !medidaPorOtro && !!registro && planillas.suman.has(registro) && !sustentadaPor(tbl);
  const antes = suma && antesDe(en, suya) ? { ...suya.antes, cant: ahora.cant ?? null } : suya.antes;
  const planilla = medidaPorOtro && planillas.conFilas.has(registro!);
  // La que nadie más cambió queda como está aquí.
  if (antes && !planilla && !en.llegaron.has(clave) && cambiadas(antes, enNube).length === 0)
    return { tbl, id, normal: { ...ahora } };
  const sellos = {
    aqui: (una: string) => (unida ? "" : selloDe(mia, una)),
    alla: (una: string) => selloDe(hay, una),
  };
  // Tras volver a un respaldo, lo que se cambió y se volvió a lo de antes vale por lo que otros repongan.
  const deNuevo = clase === "entera" || clase === "reafirma";
  const reafirmada = {
    aqui: (una: string) => deNuevo && !!base && selloDe(mia, una) > selloDe(base, una),
    // Lo que siguió a un código que otro cambió se escribe distinto, y nombra lo mismo.
    alla: (una: string) =>
      !!base && selloDe(hay, una) > selloDe(base, una) && mismoValor(hay.data?.[una], base.data?.[una]),
  };
  return { tbl, id, ...trenzar(tbl, antes, ahora, enNube, planilla, sellos, reafirmada) };
}

/** Nadie borra lo que otro usa sin haberlo visto, ni deja algo donde otro borró lo que nombra. */
function sinLoBorrado(en: Encuentro, quedan: Quedan, cae: Caer): void {
  const esta = (tabla: string, id: string, comoTitulo: boolean) => {
    const queda = quedan.get(claveFila({ tbl: tabla, id }));
    const fila = queda ? queda.normal : en.viva(tabla, id);
    return fila !== null && (!comoTitulo || fila.tipo === "Título");
  };
  const revisar = (fila: Queda, deOtro: DatosSync | null) => {
    for (const [columna, valor] of Object.entries(fila.normal ?? {})) {
      const cita = leerCita(valor);
      if (!cita || esta(cita.tabla, cita.id, fila.tbl === "partidas" && columna === "item")) continue;
      if (deOtro?.[columna] === valor) cae(claveFila({ tbl: cita.tabla, id: cita.id }), MOTIVO_CAMBIO);
      else cae(claveFila(fila), cita.tabla === "cierres" ? MOTIVO_REABIERTO : MOTIVO_SIN_SUYA);
    }
  };
  for (const queda of quedan.values()) {
    const { tbl, id, normal } = queda;
    const deOtro = en.normal(tbl, id);
    revisar(queda, deOtro);
    if (!normal || tbl === "partidas") continue;
    // Lo que nombraba se borró, y otro dio después el mismo código a otra cosa.
    for (const [columna, valor] of Object.entries(en.alla.normal(tbl, normal))) {
      const cita = leerCita(valor);
      if (!cita || leerCita(normal[columna]) || !tieneCitas(cita.tabla) || deOtro?.[columna] === valor)
        continue;
      if (en.distintas.has(claveFila({ tbl: cita.tabla, id: cita.id }))) cae(claveFila(queda), MOTIVO_OTRA);
    }
  }
  const fuera = [...en.fuera.keys()].flatMap(cual => en.suyas.get(cual) ?? []);
  for (const { tbl, id } of [...en.distintas.values(), ...fuera]) {
    const normal = quedan.has(claveFila({ tbl, id })) ? null : en.normal(tbl, id);
    if (normal) revisar({ tbl, id, normal }, normal);
  }
}

/** Una operación, o una planilla con su registro, entra entera o no entra; y una fila no se borra a medias. */
export function conLasSuyas(
  en: Encuentro,
  quedan: Quedan,
  caen: ReadonlyMap<string, string>,
  cae: Caer,
): void {
  const motivos = new Map([...en.fuera, ...caen]);
  const grupos = new Map<string, string>();
  for (const { clave, operaciones } of en.suyas.values()) {
    const perdio = quedan.get(clave)?.perdidas?.length ? MOTIVO_LO_ULTIMO : undefined;
    const motivo = motivos.get(clave) ?? perdio;
    if (motivo) for (const operacion of operaciones) grupos.set(operacion, motivo);
  }
  for (const suya of en.suyas.values()) {
    const { tbl, id, clave, ahora, antes, mia, operaciones } = suya;
    for (const operacion of operaciones) if (grupos.has(operacion)) cae(clave, grupos.get(operacion)!);
    const registro = en.registro(tbl, ahora, id);
    if (registro) {
      // Sin la cantidad que suman, tampoco las filas.
      const sinSuma = registro !== clave && quedan.get(registro)?.perdidas?.includes("cant");
      const motivo = motivos.get(registro) ?? (sinSuma ? MOTIVO_LO_ULTIMO : undefined);
      if (motivo) cae(clave, motivo);
    }
    if (!mia.deleted) continue;
    // Lo que se borró con lo que sigue, sigue con ello: un análisis con su partida, no por compartir un recurso.
    for (const [columna, valor] of Object.entries(antes ?? {})) {
      const cita = tbl === "partidas" || columna === "rec" ? null : leerCita(valor);
      const citada = cita && claveFila({ tbl: cita.tabla, id: cita.id });
      const motivo = citada && en.suyas.get(citada)?.mia.deleted ? motivos.get(citada) : undefined;
      if (motivo) cae(clave, motivo);
    }
  }
}
