// Lo que espera subir, puesto encima de lo que otros subieron antes. Donde chocan queda lo que el servidor ya tiene, y quien
// trabaja aquí lee lo suyo en Conflictos. Todo lo que resulta sube como filas corrientes: nadie más lo repite.
import { clave, texto } from "@marevia/shared/leer";
import { claveFila, type FilaNube } from "@marevia/shared/nube/formato";
import type { Guardada } from "@marevia/shared/nube/historia";
import { abrir } from "@marevia/shared/nube/respuestas";
import { cambiadas, filaAJson } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import { llevaNumero, NUMERO } from "../../db/codigos-libres";
import type { ObraDb } from "../../db/obra-db";
import { agrupadas } from "../../db/seguir-codigos";
import { conLasSuyas, ponerEncima } from "./encima";
import { Encuentro, filaDe, type Queda } from "./encuentro";
import { escribirNombres } from "./escrita";
import { escribirSiSeAdmite } from "./juzgar";
import {
  anotarColumnas,
  anotarLoQueNoEntro,
  anotarRepuesto,
  anotarSustentos,
  avisarRepuestas,
  avisarRevividas,
  MOTIVO_REPUESTA,
} from "./lo-que-no-entro";
import { comoSeLlama, leerCita } from "./nombres";
import { conOtroNombre } from "./otro-nombre";
import { Planillas } from "./planillas";
import { unirRepetidas } from "./repetidas";
import { sonIguales } from "./trenzar";

const QUERIA = "sync_queria:";
export const RECHAZADA = "rechazada: ";

export interface Fundido {
  tablas: Set<string>;
  /** Por qué no se admitió algo de aquí. */
  rechazos: ReadonlySet<string>;
  /** Lo de aquí que tomó otro código o número, porque otra persona usó el mismo. */
  renombradas: readonly string[];
  /** Las que aquí no quedaron como estaban. */
  otras: Set<string>;
  /** Una fila de antes con los códigos de hoy; nula, si ya no está lo que nombraba. Ausente, si son los mismos. */
  deHoy?: ((tbl: string, fila: FilaObra) => FilaObra | null) | undefined;
  /** Los títulos en que otros pusieron partidas. */
  conAjenas: Set<string>;
  ocupado: (tbl: string, fila: FilaObra) => boolean;
}

export function fundir(db: ObraDb, llegan: readonly FilaNube[], historia: readonly Guardada[] = []): Fundido {
  return db.deUnaVez(() => {
    const en = new Encuentro(db, llegan, historia);
    unirRepetidas(en);
    const { quedan, rechazos, renombradas } = ponerLoDeAqui(en);
    const cambio = loQueCambio(en, quedan);
    return { ...cambio, rechazos, renombradas, ocupado: ocupadoEn(db, cambio.otras) };
  });
}

interface Puesto {
  quedan: readonly Queda[];
  rechazos: ReadonlySet<string>;
  renombradas: readonly string[];
}

/** Prueba con todo, y quita lo que no cabe hasta que lo demás se admite. */
function ponerLoDeAqui(en: Encuentro): Puesto {
  const { db, suyas, fuera } = en;
  const rechazos = new Set<string>();
  if (suyas.size === 0) {
    db.vaciarOutbox();
    return { quedan: [], rechazos, renombradas: [] };
  }
  const planillas = new Planillas(en);
  for (;;) {
    const caen = new Map<string, string>();
    const cae = (cual: string, motivo: string) => {
      if (suyas.has(cual) && !fuera.has(cual) && !caen.has(cual)) caen.set(cual, motivo);
    };
    const { quedan, revividas } = ponerEncima(en, planillas, cae);
    conLasSuyas(en, quedan, caen, cae);
    if (caen.size === 0) {
      const aMedias = [...quedan.values()].filter(una => una.perdidas?.length || una.ganadas?.length);
      const renombradas = conOtroNombre(en, quedan);
      const escritas = escribirNombres(en, quedan);
      const rechazadas = escribirSiSeAdmite(en, escritas, planillas);
      if (rechazadas.size === 0) {
        anotarLoQueNoEntro(en);
        avisarRevividas(en, revividas);
        avisarRepuestas(en);
        anotarColumnas(en, aMedias);
        return { quedan: escritas, rechazos, renombradas };
      }
      for (const [cual, motivo] of rechazadas) {
        caen.set(cual, RECHAZADA + motivo);
        rechazos.add(motivo);
      }
    }
    const habia = fuera.size;
    for (const [cual, motivo] of caen) if (suyas.has(cual) && !fuera.has(cual)) fuera.set(cual, motivo);
    if (fuera.size > habia) continue;
    // Lo que no se admite viene de otro cambio, que no se sabe cuál es.
    const [motivo] = caen.values();
    for (const cual of suyas.keys()) if (!fuera.has(cual)) fuera.set(cual, motivo!);
    if (fuera.size === habia) throw new Error(motivo);
  }
}

/** Lo que quien trabaja aquí ve cambiar, o pierde por lo de otros. */
function loQueCambio(
  en: Encuentro,
  quedan: readonly Queda[],
): Pick<Fundido, "tablas" | "otras" | "conAjenas" | "deHoy"> {
  const { db, eran, suyas } = en;
  const suben = new Set(quedan.map(claveFila));
  // Quien ya no puede escribir no repone lo que deshizo: si otro repone lo que siguió, lo lee.
  for (const { clave: cual, clase } of suyas.values())
    if (clase === "reafirma" && !suben.has(cual)) db.setLocal(QUERIA + cual, "1");
  const [tablas, otras, conAjenas] = [new Set<string>(), new Set<string>(), new Set<string>()];
  let otrosNombres = false;
  const escritas = new Set([...suben, ...en.pendientes]);
  for (const cual of new Set([...eran.keys(), ...escritas])) {
    const [tbl, id] = filaDe(cual);
    const era = en.era(cual);
    const es = escritas.has(cual) ? db.filaNube(tbl, id) : en.llegaron.get(cual)!;
    if (es ? sonIguales(era, es) : !era || era.deleted) continue;
    tablas.add(tbl);
    otras.add(`${tbl} ${id}`);
    const titulo = tbl === "partidas" && es ? leerCita(en.normal(tbl, id)?.item) : null;
    if (titulo) conAjenas.add(titulo.id);
    const nombres = tbl === "partidas" ? ["cod", "item", "subp"] : [comoSeLlama(tbl) ?? "id"];
    otrosNombres ||=
      !!comoSeLlama(tbl) && nombres.some(una => clave(era?.data?.[una]) !== clave(es?.data?.[una]));
    if (era && !era.deleted && (!es || es.deleted)) anotarSustentos(db, tbl, id);
    if (era && es && !escritas.has(cual)) {
      anotarRepuesto(db, era, es, db.getLocal(QUERIA + cual) ? MOTIVO_REPUESTA : undefined);
      db.setLocal(QUERIA + cual, null);
    }
    const [antes, ahora] = [era, es].map(una => abrir(tbl, una?.data ?? null));
    for (const columna of cambiadas(antes, ahora)) db.sinVer.llego(db.version, tbl, id, columna);
  }
  return { tablas, otras, conAjenas, deHoy: otrosNombres ? conNombresDeHoy(en) : undefined };
}

const conNombresDeHoy =
  ({ aqui, db }: Encuentro) =>
  (tbl: string, fila: FilaObra): FilaObra | null => {
    const hoy: Record<string, unknown> = { ...fila };
    for (const [columna, valor] of Object.entries(aqui.normal(tbl, filaAJson(fila)))) {
      const cita = leerCita(valor);
      if (!cita || columna === "reg" || columna === "ref_id") continue;
      const suya: Readonly<Record<string, unknown>> | null = db.obtener(cita.tabla, cita.id);
      if (!suya) return null;
      if (tbl !== "partidas" || cita.tabla !== "partidas") hoy[columna] = suya[comoSeLlama(cita.tabla)!];
      else if (columna === "item") hoy.item = texto(suya.item) + cita.resto;
      else hoy.subp = suya.subp;
    }
    return hoy as FilaObra;
  };

/** Una que puso otro tiene hoy el código, el número o el lugar de esa fila. */
function ocupadoEn(db: ObraDb, otras: ReadonlySet<string>): Fundido["ocupado"] {
  const con = (tbl: string, columna: string, fila: FilaObra) =>
    (clave(fila[columna]) !== "" && agrupadas(db, tbl, columna).get(clave(fila[columna]))) || [];
  return (tbl, fila) => {
    const suya = ({ id }: FilaObra) => id !== fila.id && otras.has(`${tbl} ${id}`);
    if (
      tbl === "partidas" &&
      con(tbl, "item", fila).some(una => suya(una) && clave(una.subp) === clave(fila.subp))
    )
      return true;
    const columnas = [comoSeLlama(tbl), llevaNumero(tbl) ? NUMERO[tbl] : undefined];
    return columnas.some(columna => !!columna && con(tbl, columna, fila).some(suya));
  };
}
