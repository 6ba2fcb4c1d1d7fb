// Comprueba cada cifra de un texto redactado contra los datos con que se redactó.
import { esRegistro } from "@marevia/shared/base/leer";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cifra, MESES } from "@marevia/shared/texto/formato-num";

const MES = [...MESES, "septiembre"]
  .map(([inicial, ...resto]) => `[${inicial}${inicial!.toUpperCase()}]${resto.join("")}`)
  .join("|");
/** Una cifra no toca letras, guiones ni barras: así son los códigos. «S/25.00», «45.30/m2» y «120m2» sí lo son. */
const PATRON = new RegExp(
  [
    String.raw`\{\{(?<ruta>[^{}]*)\}\}`,
    String.raw`(?<![\d/])(?<dia>\d{1,2})/(?<mes>\d{1,2})/(?<ano>\d{4}|\d{2})(?![\d/])`,
    String.raw`(?<!\d)(?<iso>\d{4}-\d{2}-\d{2})(?!\d)`,
    String.raw`(?<![\p{L}\d])(?:(?<diaLargo>\d{1,2}) de )?(?<mesLargo>${MES})(?: del? (?<anoLargo>\d{4}))?(?![\p{L}\d])`,
    String.raw`(?<![\p{L}\d]|\d[.,]|[\p{L}\d]-|(?<!(?<![\p{L}\d])S)/)(?<cifra>\d+(?:[.,]\d+)*)(?=(?:(?:[mck]?m[23²³]?|kg|t|h)(?![\p{L}\d]))?(?![\p{L}\d]))(?![.,]\d|-[\p{L}\d]|/[\d\p{Lu}])`,
  ].join("|"),
  "gu",
);

const dos = (n: string | number): string => String(n).padStart(2, "0");
const numeroMes = (mes: string): string =>
  dos(MESES.indexOf(mes.toLowerCase().replace("septiembre", "setiembre") as (typeof MESES)[number]) + 1);

type Grupos = Readonly<Record<string, string | undefined>>;

/** «2026-05-31», «2026-05» o «05-31»: lo que la fecha escrita dice. */
function fechaDe({ dia, mes, ano, iso, diaLargo, mesLargo, anoLargo }: Grupos): string | null {
  if (iso) return iso;
  if (dia && mes && ano) return `${ano.length === 2 ? `20${ano}` : ano}-${dos(mes)}-${dos(dia)}`;
  if (!mesLargo || !(diaLargo || anoLargo)) return null;
  return [anoLargo, numeroMes(mesLargo), diaLargo && dos(diaLargo)].filter(Boolean).join("-");
}

/** «1,234.5» y también «12,5», con coma decimal. */
function valorDe(escrita: string): { valor: number; decimales: number } {
  const [, separador, final = ""] = /([.,])(\d+)$/.exec(escrita) ?? [];
  const deMiles = separador === "," && final.length === 3;
  const decimales = deMiles ? 0 : final.length;
  return { valor: Number(escrita.replace(/[.,]/g, "")) / 10 ** decimales, decimales };
}

/** Todo lo que los datos dicen, listo para preguntar. */
class Sustento {
  readonly #numeros = new Set<number>();
  readonly #cifras = new Set<string>();
  readonly #fechas = new Set<string>();
  /** Los números redondeados, por decimales. */
  readonly #redondeados = new Map<string, Set<number>>();

  constructor(datos: unknown) {
    this.#reunir(datos);
  }

  #reunir(valor: unknown): void {
    if (typeof valor === "number") this.#numeros.add(Math.abs(valor));
    else if (typeof valor === "string") this.#leer(valor);
    else if (Array.isArray(valor)) for (const suyo of valor) this.#reunir(suyo);
    else if (esRegistro(valor)) for (const suyo of Object.values(valor)) this.#reunir(suyo);
  }

  #leer(texto: string): void {
    for (const { groups = {} } of texto.matchAll(PATRON)) {
      const fecha = fechaDe(groups);
      if (groups.cifra) this.#cifras.add(groups.cifra);
      if (!fecha) continue;
      this.#fechas.add(fecha);
      if (fecha.length < 10) continue;
      this.#fechas.add(fecha.slice(0, 7)).add(fecha.slice(5));
      this.#cifras.add(fecha.slice(0, 4));
    }
  }

  tieneFecha = (fecha: string): boolean => this.#fechas.has(fecha);

  tieneCifra(escrita: string, enPorcentaje: boolean): boolean {
    if (this.#cifras.has(escrita)) return true;
    const { valor, decimales } = valorDe(escrita);
    return this.#con(decimales, 1).has(valor) || (enPorcentaje && this.#con(decimales, 100).has(valor));
  }

  #con(decimales: number, por: number): Set<number> {
    const clave = `${decimales}:${por}`;
    let hechos = this.#redondeados.get(clave);
    if (!hechos) {
      hechos = new Set([...this.#numeros].map(n => roundHalfAwayFromZero(n * por, decimales)));
      this.#redondeados.set(clave, hechos);
    }
    return hechos;
  }
}

function valorEn(datos: unknown, ruta: string): unknown {
  let valor = datos;
  for (const paso of ruta.replace(/\[(\d+)\]/g, ".$1").split(".")) {
    if (typeof valor !== "object" || valor === null || !Object.hasOwn(valor, paso)) return undefined;
    valor = (valor as Record<string, unknown>)[paso];
  }
  return valor;
}

/** Como se escribe en un informe; nulo si no es un dato que se pueda escribir. */
function escribir(valor: unknown, enPorcentaje: boolean): string | null {
  if (typeof valor === "number" && Number.isFinite(valor)) {
    if (enPorcentaje) return cifra(valor * 100, 2);
    // Los factores y las incidencias se leen con tres decimales; el dinero y los metrados, con dos.
    return Number.isInteger(valor) ? cifra(valor, 0) : cifra(valor, 2, Math.abs(valor) < 10 ? 3 : 2);
  }
  if (typeof valor !== "string" || valor.trim() === "" || valor.startsWith("#")) return null;
  return /^\d{4}-\d{2}-\d{2}/.test(valor) ? fechaPe(valor) : valor;
}

export interface TextoComprobado {
  texto: string;
  /** Lo que no se halló en los datos. */
  dudas: string[];
  verificadas: number;
}

/** Pone los datos en sus marcadores y encierra entre ⟦ y ⟧ cada cifra que no sale de ellos. */
export function comprobador(datos: unknown): (texto: string) => TextoComprobado {
  const sustento = new Sustento(datos);
  return original => {
    const dudas: string[] = [];
    let verificadas = 0;
    const limpio = original.replace(/[⟦⟧]/g, "");
    const texto = limpio.replace(PATRON, (hallado: string, ...resto: unknown[]) => {
      const grupos = resto.at(-1) as Grupos;
      const lugar = resto.at(-3) as number;
      const enPorcentaje = /^\s?%/.test(limpio.slice(lugar + hallado.length));
      if (grupos.ruta !== undefined) {
        const ruta = grupos.ruta.trim();
        const escrito = escribir(valorEn(datos, ruta.replace(/^contexto\.datos\./, "")), enPorcentaje);
        if (escrito !== null) {
          verificadas++;
          return escrito;
        }
        dudas.push(`falta el dato «${ruta}»`);
        return `⟦${ruta}⟧`;
      }
      const fecha = fechaDe(grupos);
      if (!fecha && !grupos.cifra) return hallado;
      if (fecha ? sustento.tieneFecha(fecha) : sustento.tieneCifra(grupos.cifra!, enPorcentaje)) {
        verificadas++;
        return hallado;
      }
      dudas.push(hallado);
      return `⟦${hallado}⟧`;
    });
    return { texto, dudas, verificadas };
  };
}
