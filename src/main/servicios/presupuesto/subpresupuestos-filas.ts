// Qué subpresupuestos son del expediente y cuáles de un adicional o deductivo. Lo lee la entrada del motor:
// no importa ningún servicio.
import type { ObraInput } from "@marevia/engine/tipos";
import { clave, texto } from "@marevia/shared/base/leer";
import { repartirConSigno } from "@marevia/shared/base/repartir";
import type { Fila } from "@marevia/shared/catalogo";
import type { Lectura, Registro } from "../filas";

type FilaSubp = Readonly<Fila<"subpresupuestos">>;

export const COD_SUBP = /^\d{3}$/;
export const FORMULAS_BASE: readonly string[] = ["F1", "F2", "F3", "F4"];
export const TIPO_SUBP_ADICIONAL = "Adicional";
export const TIPO_SUBP_DV = "Deductivo vinculado";
/** El del presupuesto de un adicional, mientras nadie le ponga otro. */
export const nombreDeAdicional = (doc: string): string => `Adicional ${doc}`;
export const SUBP_SIN_REGISTRAR = "Revisar: subpresupuesto no registrado";

/** Tiene presupuesto propio: se calcula aparte del expediente. */
export const esSubpPropio = (fila: Registro): boolean =>
  [TIPO_SUBP_ADICIONAL, TIPO_SUBP_DV].includes(texto(fila.tipo)) && texto(fila.doc) !== "";

export const codigosSubpPropios = (filas: readonly Registro[]): ReadonlySet<string> =>
  new Set(filas.filter(esSubpPropio).flatMap(fila => clave(fila.cod) || []));

export const todosSubpresupuestos = ({ db }: Lectura): readonly FilaSubp[] => db.listado("subpresupuestos");
/** Los del expediente. */
export const listaSubpresupuestos = (sesion: Lectura): readonly FilaSubp[] =>
  todosSubpresupuestos(sesion).filter(fila => !esSubpPropio(fila));
export const subpresupuestosPropios = (sesion: Lectura): readonly FilaSubp[] =>
  todosSubpresupuestos(sesion).filter(esSubpPropio);
export const conSubpresupuestos = (sesion: Lectura): boolean => listaSubpresupuestos(sesion).length > 0;

/** Reparte un importe por pesos sin perder un céntimo; si no suman nada, todo va al primero. */
export function prorratear(total: number, pesos: readonly number[]): number[] {
  const suma = pesos.reduce((s, peso) => s + peso, 0);
  return repartirConSigno(total, suma > 0 ? pesos : pesos.map((_, i) => (i === 0 ? 1 : 0)));
}

/** La entrada del expediente: sin las partidas, análisis, metrados y gastos de los presupuestos propios. */
export function sinPresupuestosPropios(input: ObraInput): ObraInput {
  if (!input.subpresupuestos.some(esSubpPropio)) return input;
  const propios = codigosSubpPropios(input.subpresupuestos);
  const codigosDe = (propias: boolean) =>
    new Set(input.partidas.filter(p => propios.has(clave(p.subp)) === propias).map(p => clave(p.cod)));
  // Un código repetido por error en un adicional no deja sin análisis a la partida del expediente.
  const expediente = codigosDe(false);
  const fuera = new Set([...codigosDe(true)].filter(cod => cod !== "" && !expediente.has(cod)));
  const suyas = (fila: Registro) => !fuera.has(clave(fila.par));
  return {
    ...input,
    partidas: input.partidas.filter(p => !propios.has(clave(p.subp))),
    apu: input.apu.filter(suyas),
    metrados: input.metrados.filter(suyas),
    subpresupuestos: input.subpresupuestos.filter(fila => !esSubpPropio(fila)),
    ggDesagregado: input.ggDesagregado.filter(linea => !propios.has(clave(linea.pres))),
  };
}
