// Cuánto suma la planilla que sustenta un avance o una modificación.
import { texto, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type { FilaObra, ValorFila } from "@marevia/shared/base/tipos";
import type { Fila } from "@marevia/shared/catalogo";
import {
  type FilaMetrado,
  type FormaPlanilla,
  formaPartida,
  METODO_FORMA,
  metradoClasico,
} from "@marevia/shared/metrados/metrados-planilla";
import { deCodigo, type Lectura } from "../filas";
import { adaptarMetrados } from "../metrados/metrados-motor";
import { type PlanillaPartida, type ValorMotorFila, vistaPlanilla } from "../metrados/metrados-vista";

export type FilaSustento = Readonly<Fila<"planilla_avance">>;

/** Lo que la planilla necesita saber de su partida, que puede existir solo en el contrato. */
export type PartidaDeSustento = FilaObra & {
  cod: string;
  desc: string | null;
  und: string | null;
  item: string | null;
  forma: FormaPlanilla;
};

export interface CalculoSustento extends PlanillaPartida {
  /** Nulo cuando hay filas por revisar o ninguna cuenta. */
  readonly total: number | null;
  /** Filas que dan una cantidad. */
  readonly calculan: number;
}

const PLANTILLA: Readonly<Record<FormaPlanilla, string>> = {
  lin: "Medidas",
  area: "Medidas",
  vol: "Medidas",
  secc: "Secciones",
  acero: "Acero",
  cant: "Cantidad",
};
const esForma = (v: unknown): v is FormaPlanilla => typeof v === "string" && Object.hasOwn(METODO_FORMA, v);

/** Un total y la cantidad que sustenta, sin el error binario de la suma. */
export const mismaCantidad = (a: unknown, b: unknown): boolean =>
  typeof a === "number" && typeof b === "number" && Math.abs(a - b) < 1e-9;

const primero = (...valores: readonly unknown[]): string | null => {
  const dado = valores.find(valor => !vacio(valor));
  return dado === undefined ? null : String(dado);
};

type Codificada = { readonly cod: ValorFila };
type DelPresupuesto = Codificada & {
  readonly [C in "tipo" | "desc" | "und" | "item" | "plantilla"]: ValorFila;
};
type DelContrato = Codificada & { readonly [C in "desc" | "und" | "item"]: ValorFila };

/** El contrato manda sobre el presupuesto. */
function partidaSustento(
  cod: string,
  partidas: readonly DelPresupuesto[],
  metrados: readonly FilaMetrado[],
  contrato: readonly DelContrato[],
): PartidaDeSustento {
  const partida = deCodigo(partidas, "cod", cod).find(({ tipo }) => tipo === "Partida");
  const [contratada] = deCodigo(contrato, "cod", cod);
  const und = primero(contratada?.und, partida?.und);
  const forma = formaPartida({ plantilla: partida?.plantilla ?? null, und }, partida ? metrados : []);
  return {
    id: `sustento:${cod}`,
    ord: 0,
    tipo: "Partida",
    cod,
    und,
    forma,
    plantilla: PLANTILLA[forma],
    desc: primero(contratada?.desc, partida?.desc),
    item: primero(contratada?.item, partida?.item),
  };
}

export const partidaDe = (db: Lectura["db"], par: unknown): PartidaDeSustento =>
  partidaSustento(
    texto(par),
    db.listado("partidas"),
    deCodigo(db.listado("metrados"), "par", par),
    db.listado("contrato"),
  );

// ——— Con qué forma y qué tabla de acero se llenó ———

type Marcada = Pick<FilaSustento, "forma" | "und" | "acero">;

/** La de la primera fila: la planilla la conserva aunque la partida cambie. */
export function formaFijada(filas: readonly Marcada[]): { forma: FormaPlanilla; und: string | null } | null {
  for (const { forma, und } of filas) if (esForma(forma)) return { forma, und: und || null };
  return null;
}

export const aceroFijado = (filas: readonly Marcada[]): string | null =>
  filas.find(({ acero }) => !vacio(acero))?.acero ?? null;

export const aceroDeObra = (proyecto: { readonly met_acero?: unknown } | null): string =>
  typeof proyecto?.met_acero === "string" && !vacio(proyecto.met_acero) ? proyecto.met_acero : "{}";

export function partidaFijada(filas: readonly Marcada[], partida: PartidaDeSustento): PartidaDeSustento {
  const fijada = formaFijada(filas);
  if (!fijada) return partida;
  const { forma, und } = fijada;
  return { ...partida, forma, plantilla: PLANTILLA[forma], und: und ?? partida.und };
}

// ——— El cálculo ———

export function calcularSustento(
  filas: readonly FilaSustento[],
  partida: PartidaDeSustento,
  proyecto: { readonly met_acero?: unknown } | null,
): CalculoSustento {
  const fijada = partidaFijada(filas, partida);
  // Una planilla de sustento no tiene método ni vínculos: cada fila se mide por su tipo.
  const medibles = filas.map(fila => ({ ...fila, par: fijada.cod, metodo: null, vinc: null }));
  const adaptacion = adaptarMetrados(medibles, [fijada], {
    met_acero: aceroFijado(filas) ?? proyecto?.met_acero,
  });
  const valores = new Map<string, ValorMotorFila>();
  let suma: number | null = adaptacion.errores.size > 0 ? null : 0;
  let calculan = 0;
  for (const fila of adaptacion.filas) {
    const metrado = metradoClasico(fila);
    if (metrado === undefined) continue;
    valores.set(fila.id, { metrado, est: metrado === null ? "Revisar: datos de la fila" : "OK" });
    if (metrado === null) suma = null;
    else {
      calculan++;
      if (suma !== null) suma += metrado;
    }
  }
  return {
    ...vistaPlanilla(fijada, adaptacion, valores),
    total: suma !== null && calculan > 0 ? r2(suma) : null,
    calculan,
  };
}
