// Los índices del monomio de los materiales en cada período: el base, el del adelanto y el del período, en una
// misma base del INEI.
import { promedioPonderadoIu } from "@marevia/engine/compute/enlace-iu";
import type { FilaCalendario } from "@marevia/engine/tipos";
import { positivo } from "@marevia/shared/base/leer";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { type BaseIu, baseIuDeMes } from "@marevia/shared/indices/iu";
import { type Lectura, leerProyecto, numero, texto } from "../../../servicios/filas";
import { INDICES_MONOMIO, mesDelIndice, siPositivo } from "../../../servicios/indices/indices-codigos";

type Monomio = Readonly<Fila<"reajuste_monomio">>;
type Indice = Readonly<Fila<"reajuste_indice">>;

/** Null lo que no se conoce. */
export interface IndicesMaterial {
  /** A la fecha del presupuesto. */
  imo: number | null;
  /** A la del adelanto. */
  ima: number | null;
  /** El del período. */
  imr: number | null;
}
const NINGUNO: IndicesMaterial = { imo: null, ima: null, imr: null };

/** Los promedios y los llevados a otra base no son de dos decimales: con estos se rehace la deducción al céntimo. */
export const DECIMALES_INDICE = 7;

/** Como se imprimen; las comprobaciones usan los exactos. */
export const indicesVisibles = ({ imo, ima, imr }: IndicesMaterial): IndicesMaterial => {
  const visible = (x: number | null) => (x === null ? null : roundHalfAwayFromZero(x, DECIMALES_INDICE));
  return { imo: visible(imo), ima: visible(ima), imr: visible(imr) };
};

export interface MonomioMateriales {
  /** La fila de la fórmula; sin ella no hay índices. */
  monomio: Monomio | undefined;
  indicesMatPer(fila: Pick<FilaCalendario, "per" | "ini">): IndicesMaterial;
  /** Algún índice se llevó a la base de diciembre de 2025. */
  huboEnlace(): boolean;
}

const CAMPOS_IO = ["io", "io2", "io3"] as const;

export function monomioMateriales(sesion: Lectura): MonomioMateriales {
  const { txt, num } = leerProyecto(sesion);
  const version2 = txt("version_calculo") === "2";
  const numeroMono = num("mono_mat") ?? 1;
  const delMonomio = (fila: Monomio | Indice) => texto(fila.formula) === "" && fila.num === numeroMono;
  const monomio = sesion.db.listado("reajuste_monomio").find(delMonomio);
  const indices = new Map(
    sesion.db.listado("reajuste_indice").flatMap(fila => (delMonomio(fila) ? [[fila.per, fila]] : [])),
  );

  const baseFormula: BaseIu = txt("base_io") === "2025" ? "2025" : "1992";
  const baseDe = (fecha: unknown, enElPago: boolean): BaseIu => {
    const mes = mesDelIndice(fecha, enElPago);
    return mes ? baseIuDeMes(mes) : baseFormula;
  };
  const baseAdelanto = version2 ? baseDe(txt("fecha_ad_mat"), false) : baseFormula;

  let enlazado = false;
  const convertir = (valor: unknown, de: BaseIu, a: BaseIu, pivote: unknown): number | null => {
    const [indice, enlace] = [siPositivo(valor), siPositivo(pivote)];
    if (indice === null || de === a) return indice;
    if (enlace === null) return null;
    enlazado = true;
    return a === "2025" ? (indice * 100) / enlace : (indice * enlace) / 100;
  };
  /** Io sigue en la base de la fórmula salvo que el período ya esté en la nueva. */
  const reexpresar = (valor: unknown, base: BaseIu, pivote: unknown) =>
    baseFormula === "1992" ? convertir(valor, "1992", base, pivote) : siPositivo(valor);
  const llevarIam = (valor: unknown, base: BaseIu, pivote: unknown) =>
    version2 ? convertir(valor, baseAdelanto, base, pivote) : reexpresar(valor, base, pivote);

  const iamUnico = version2 ? indiceDelAdelantoUnico(sesion, numeroMono) : null;

  function ponderados(m: Monomio, base: BaseIu, periodo: Indice | undefined): IndicesMaterial {
    const partes = INDICES_MONOMIO.slice(0, texto(m.iu3) ? 3 : 2);
    const pesos = partes.map(({ peso }) => m[peso]);
    if (!pesos.every(peso => positivo(peso))) return NINGUNO;
    const media = (valores: readonly (number | null)[]) => numero(promedioPonderadoIu(pesos, valores));
    const pivotes = partes.map(({ dic25 }) => m[dic25]);
    return {
      imo: media(partes.map((_, i) => reexpresar(m[CAMPOS_IO[i]!], base, pivotes[i]))),
      ima:
        convertir(iamUnico, baseAdelanto, base, media(pivotes)) ??
        media(partes.map(({ iam }, i) => llevarIam(m[iam], base, pivotes[i]))),
      imr: media(partes.map(({ valor }) => periodo?.[valor] ?? null)),
    };
  }

  return {
    monomio,
    huboEnlace: () => enlazado,
    indicesMatPer({ per, ini }) {
      if (!monomio) return NINGUNO;
      const base = baseDe(ini, version2);
      const periodo = indices.get(per);
      if (texto(monomio.iu2)) return ponderados(monomio, base, periodo);
      const { io, iam, iu_dic25: pivote } = monomio;
      return {
        imo: reexpresar(io, base, pivote),
        ima: llevarIam(iamUnico ?? iam, base, pivote),
        imr: numero(periodo?.valor),
      };
    },
  };
}

/** El del único adelanto registrado, si es del mismo monomio. */
function indiceDelAdelantoUnico(sesion: Lectura, numeroMono: number): number | null {
  const [adelanto, otro] = adelantosDeMateriales(sesion);
  return adelanto && !otro && (adelanto.mono ?? numeroMono) === numeroMono ? siPositivo(adelanto.iam) : null;
}

export const adelantosDeMateriales = ({ db }: Lectura) =>
  db.listado("adelantos").filter(({ tipo, monto }) => tipo === "Materiales" && positivo(monto));
