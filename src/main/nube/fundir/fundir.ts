// Lo que espera subir, puesto encima de lo que otros subieron antes. Donde chocan queda lo que el servidor ya tiene, y quien
// trabaja aquí lee lo suyo en Conflictos. Todo lo que resulta sube como filas corrientes: nadie más lo repite.

import { texto } from "@marevia/shared/base/leer";
import { claveFila, type FilaNube } from "@marevia/shared/nube/formato";
import type { Guardada } from "@marevia/shared/nube/historia";
import { abrir } from "@marevia/shared/nube/respuestas";
import { cambiadas } from "@marevia/shared/sync/filas";
import type { ObraDb } from "../../db/filas/obra-db";
import { type DeOtros, deOtros } from "./deshacer";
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
import { conOtroItem, conOtroNombre, type Renombrada, sinInsumosDobles } from "./otro-nombre";
import { Planillas } from "./planillas";
import { unirRepetidas } from "./repetidas";
import { sonIguales } from "./trenzar";

const QUERIA = "sync_queria:";
export const RECHAZADA = "rechazada: ";

interface CodigoCambiado {
  tbl: string;
  de: string;
  a: string;
}

/** Se puede enviar a otro hilo. */
export interface Fundido {
  /** Lo que quien trabaja aquí ve cambiar. */
  cambiaron: readonly (readonly [tabla: string, id: string, columnas: readonly string[]])[];
  /** Por qué no se admitió algo de aquí. */
  rechazos: ReadonlySet<string>;
  /** Lo de aquí que tomó otro código o número, porque otra persona usó el mismo. */
  renombradas: readonly Renombrada[];
  /** Los códigos que cambiaron, por quien sea. */
  codigos: readonly CodigoCambiado[];
  /** Nulo si no se juntó nada. */
  deOtros: DeOtros | null;
}
export const SIN_CAMBIOS: Fundido = {
  cambiaron: [],
  rechazos: new Set(),
  renombradas: [],
  codigos: [],
  deOtros: null,
};

export function fundir(db: ObraDb, llegan: readonly FilaNube[], historia: readonly Guardada[]): Fundido {
  const en = new Encuentro(db, llegan, historia);
  unirRepetidas(en);
  const { quedan, rechazos, renombradas } = ponerLoDeAqui(en);
  return { ...loQueCambio(en, quedan), rechazos, renombradas };
}

interface Puesto {
  quedan: readonly Queda[];
  rechazos: ReadonlySet<string>;
  renombradas: readonly Renombrada[];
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
    const renombradas = caen.size === 0 ? conOtroNombre(en, quedan) : [];
    const movidas = caen.size === 0 ? conOtroItem(en, quedan) : [];
    if (caen.size === 0) sinInsumosDobles(en, quedan, cae);
    if (caen.size === 0) {
      const aMedias = [...quedan.values()].filter(una => una.perdidas?.length || una.ganadas?.length);
      const escritas = escribirNombres(en, quedan);
      const rechazadas = escribirSiSeAdmite(en, escritas, planillas);
      if (rechazadas.size === 0) {
        anotarLoQueNoEntro(en);
        avisarRevividas(en, revividas);
        avisarRepuestas(en);
        anotarColumnas(en, aMedias);
        const itemDe = ({ tbl, id }: Queda) => texto(db.obtener(tbl, id)?.item);
        const conItem = movidas.map(una => ({
          ...{ tbl: una.tbl, columna: "item", a: itemDe(una) },
          de: texto(suyas.get(claveFila(una))?.mia.data?.item),
        }));
        return { quedan: escritas, rechazos, renombradas: [...renombradas, ...conItem] };
      }
      for (const [cual, motivo] of rechazadas) {
        caen.set(cual, RECHAZADA + motivo);
        // Lo que otro escribió, y el servidor olvidó, lo repone quien puede.
        const suya = suyas.get(cual);
        const sellos = suya?.clase === "entera" && [suya.mia.hlc, ...Object.values(suya.mia.sellos ?? {})];
        if (!sellos || sellos.some(db.esPropio)) rechazos.add(motivo);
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
): Pick<Fundido, "cambiaron" | "codigos" | "deOtros"> {
  const { db, eran, suyas } = en;
  const suben = new Set(quedan.map(claveFila));
  // Quien ya no puede escribir no repone lo que deshizo: si otro repone lo que siguió, lo lee.
  for (const { clave: cual, clase, mia } of suyas.values()) {
    const repone = (clase === "reafirma" || clase === "entera") && db.esPropio(mia.hlc);
    const sigue = repone && !suben.has(cual) && !db.obtenerDb(...filaDe(cual))?.deleted === !mia.deleted;
    if (sigue) db.setLocal(QUERIA + cual, "1");
  }
  const cambiaron: [string, string, string[]][] = [];
  const codigos: CodigoCambiado[] = [];
  const escritas = new Set([...suben, ...en.pendientes]);
  for (const cual of new Set([...eran.keys(), ...escritas])) {
    const [tbl, id] = filaDe(cual);
    const era = en.era(cual);
    const es = escritas.has(cual) ? en.es(cual) : en.llegaron.get(cual)!;
    if (es ? sonIguales(era, es) : !era || era.deleted) continue;
    if (era && !era.deleted && (!es || es.deleted)) anotarSustentos(en, tbl, id);
    if (era && es && !escritas.has(cual)) {
      anotarRepuesto(en, era, es, db.getLocal(QUERIA + cual) ? MOTIVO_REPUESTA : undefined);
      db.setLocal(QUERIA + cual, null);
    }
    const [antes, ahora] = [era, es].map(una => abrir(tbl, una?.data ?? null));
    cambiaron.push([tbl, id, es?.deleted ? ["deleted"] : cambiadas(antes, ahora)]);
    const [de, a] = [texto(antes?.cod), texto(ahora?.cod)];
    if (de && a && de !== a) codigos.push({ tbl, de, a });
  }
  return { cambiaron, codigos, deOtros: deOtros(en, new Set(cambiaron.map(([tbl, id]) => `${tbl} ${id}`))) };
}
