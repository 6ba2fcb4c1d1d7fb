// Una cantidad y la planilla que la suma: un mes no paga lo que midieron dos, ni una cantidad que su planilla no suma.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { texto } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { sustentadaPor } from "@marevia/shared/catalogo";
import { estaAprobado } from "@marevia/shared/nube/aprobado";
import { claveFila, type VersionNube } from "@marevia/shared/nube/formato";
import { cambiadas, type DatosSync, filaAJson } from "@marevia/shared/sync/filas";
import { ganchosPuerta } from "../../db/edicion/ganchos";
import { mesDePlanilla } from "../../db/filas/planilla-del-mes";
import { type Caer, type Encuentro, filaDe, type Queda, type Quedan } from "./encuentro";
import { juntasDe, mesDe } from "./trenzar";

export const MOTIVO_PLANILLA = "Otra persona midió o aprobó lo mismo.";

/** Lo que alguien hizo en una planilla, de menos a más. */
const [NADA, CORRIGE, AGREGA, OTRA_COSA] = [0, 1, 2, 3] as const;
function queHizo(tbl: string, era: DatosSync | null, es: DatosSync | null): number {
  if (sustentadaPor(tbl)) return es ? (era ? CORRIGE : AGREGA) : era ? OTRA_COSA : NADA;
  const soloSuma = era && es && cambiadas(era, es).every(columna => ["cant", "ord"].includes(columna));
  return soloSuma ? NADA : OTRA_COSA;
}
type Cambio = readonly [registro: string | null, ...Parameters<typeof queHizo>];
function loMayor(cambios: Iterable<Cambio>): Map<string, number> {
  const mayor = new Map<string, number>();
  for (const [registro, ...cambio] of cambios)
    if (registro) mayor.set(registro, Math.max(queHizo(...cambio), mayor.get(registro) ?? NADA));
  return mayor;
}
const viva = (fila: VersionNube | null | undefined) => (fila && !fila.deleted ? fila.data : null);

export class Planillas {
  /**
   * Los registros en cuya planilla valen las filas de los dos, y la cantidad es su suma: uno corrigió las que ya estaban, y
   * el otro también, o agregó. Si los dos agregaron, o alguno quitó, quizá midieron lo mismo y se pagaría dos veces: queda
   * la de uno.
   */
  readonly suman: ReadonlySet<string>;
  /** Alguno de los dos escribió en la planilla de esos registros. */
  readonly conFilas: ReadonlySet<string>;

  constructor(private readonly en: Encuentro) {
    const { suyas, distintas, eran } = en;
    const deOtros = loMayor(
      [...distintas.values()].map(fila => {
        const cual = claveFila(fila);
        const era = suyas.has(cual) ? suyas.get(cual)!.base : eran.get(cual);
        return [en.registro(fila.tbl, fila.data, fila.id), fila.tbl, viva(era), viva(fila)];
      }),
    );
    const deAqui = loMayor(
      [...suyas.values()].map(({ tbl, id, antes, ahora, mia }) => [
        en.registro(tbl, ahora, id),
        tbl,
        antes,
        mia.deleted ? null : ahora,
      ]),
    );
    const juntas = [...deOtros].flatMap(([registro, suyo]) => {
      const mio = deAqui.get(registro) ?? NADA;
      // Lo aprobado no cambia de cantidad sin que nadie la vea.
      const aprobado = estaAprobado(en.viva(...filaDe(registro))?.estado);
      return suyo && mio && suyo + mio <= CORRIGE + AGREGA && !aprobado ? registro : [];
    });
    this.suman = new Set(juntas);
    const filas = [
      ...[...distintas.values()].map(({ tbl, id, data }) => ({ tbl, id, data })),
      ...[...suyas.values()].map(({ tbl, id, ahora }) => ({ tbl, id, data: ahora })),
    ];
    this.conFilas = new Set(
      filas.flatMap(({ tbl, id, data }) => (sustentadaPor(tbl) ? (en.registro(tbl, data, id) ?? []) : [])),
    );
  }

  /** Los registros cuya cantidad, o su planilla, cambió otro. */
  medidasPorOtro(): Set<string> {
    const { en } = this;
    // Si una fila de aquí no entra en una planilla, las demás tampoco: no sumarían lo que alguien vio.
    const aMedias = [...en.fuera.keys()].flatMap(cual => {
      const suya = en.suyas.get(cual);
      return suya && sustentadaPor(suya.tbl) ? (en.registro(suya.tbl, suya.ahora, suya.id) ?? []) : [];
    });
    const deOtros = [...en.distintas.values()].flatMap(fila => {
      const { tbl, id, data } = fila;
      const registro = en.registro(tbl, data, id);
      if (!registro || this.suman.has(registro)) return [];
      const suya = en.suyas.get(claveFila(fila));
      const era = suya ? suya.base?.data : en.eran.get(claveFila(fila))?.data;
      const juntas = juntasDe(tbl);
      const midio = sustentadaPor(tbl) || !era || cambiadas(era, data).some(una => juntas.includes(una));
      return midio ? registro : [];
    });
    return new Set([...aMedias, ...deOtros]);
  }

  /** Quien escribió en la planilla de un mes veía lo que ella tenía de esa partida: con algo que no vio, se pagaría dos veces. */
  sinPagarDosVeces(quedan: Quedan, cae: Caer): void {
    const { en } = this;
    const cambiados = [...en.distintas.values(), ...en.suyas.values()].flatMap(({ tbl, id }) => {
      const planilla = tbl === "avances" ? mesDePlanilla(id) : null;
      if (!planilla) return [];
      const cual = claveFila({ tbl, id });
      const [queda, suya, era] = [quedan.get(cual), en.suyas.get(cual), en.eran.get(cual)];
      const enNube = en.normal(tbl, id);
      const aqui = era && !era.deleted ? (suya?.ahora ?? en.aqui.normal(tbl, era.data ?? {})) : null;
      const [hay, habia, veia] = [queda ? queda.normal : enNube, enNube, aqui].map(
        avance => avance && `${planilla} ${texto(avance.par)} ${mesDe(avance)}`,
      );
      return [{ cual, hay, habia, veia }];
    });
    const porMes = agruparPor(cambiados, ({ hay }) => hay);
    for (const { cual, hay, habia } of cambiados)
      if (hay && hay !== habia && porMes.get(hay)!.some(otro => otro.cual !== cual && otro.veia !== hay))
        cae(cual, MOTIVO_PLANILLA);
  }

  /** Las cantidades de las planillas en que los dos pusieron filas, que ya están escritas. */
  sumar(quedan: readonly Queda[]): Queda[] {
    return [...this.suman].flatMap(registro => {
      const [tbl, id] = filaDe(registro);
      const fila = this.en.db.obtener(tbl, id) as FilaObra | null;
      const cant = fila && ganchosPuerta().sumaSustento(this.en.db, tbl, fila);
      if (!fila || cant === null || cant === fila.cant) return [];
      const normal = quedan.find(queda => queda.id === id)?.normal ?? filaAJson(fila);
      return [{ tbl, id, normal: { ...normal, cant } }];
    });
  }
}
