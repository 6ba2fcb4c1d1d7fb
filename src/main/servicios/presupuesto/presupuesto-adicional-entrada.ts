// Lo que recibe el motor para calcular aparte el presupuesto de un adicional: sus filas y las tasas del contrato.

import { compute } from "@marevia/engine/compute";
import { type ClaveLista, TABLA_DE_CLAVE } from "@marevia/engine/entrada";
import type { ObraInput, ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { clave, deCodigo, type Lectura, numero, proyectoDe, texto } from "../filas";
import { adaptarMetrados } from "../metrados/metrados-motor";

/** Como fracciones; gastos generales y utilidad, del costo directo. */
export interface TasasContrato {
  gg: number;
  ut: number;
  igv: number;
}

export function tasasContrato(sesion: Lectura, r: ResultadoMotor): TasasContrato {
  const proyecto = proyectoDe(sesion);
  const { original } = r.presupuesto;
  const cd = numero(original.cd) ?? 0;
  const gg = numero(original.gg);
  const ofertado = proyecto?.oferta_ggf ?? proyecto?.oferta_ggv ?? null;
  const utOfertada = cd > 0 && ofertado !== null ? proyecto?.oferta_ut : null;
  return {
    gg: cd > 0 && gg !== null ? gg / cd : (proyecto?.gg ?? 0),
    ut: utOfertada ?? proyecto?.ut ?? 0,
    igv: proyecto?.igv ?? 0,
  };
}

const limpias = new WeakMap<FilaObra, FilaObra>();

/** Las filas sin lo que las ata al adicional. La que no cambió sigue siendo el mismo objeto. */
function sin(filas: readonly FilaObra[], ...campos: string[]): FilaObra[] {
  const vacios = Object.fromEntries(campos.map(campo => [campo, null]));
  return filas.map(fila => {
    let limpia = limpias.get(fila);
    if (!limpia) limpias.set(fila, (limpia = { ...fila, ...vacios }));
    return limpia;
  });
}

/** El agrupamiento de su fórmula y el índice de cada monomio; mientras no tenga uno propio, los de F1. */
function agrupamiento({ db }: Lectura, formula: string): Pick<ObraInput, "polinomica" | "polinomicaMono"> {
  const propias = (tabla: "polinomica" | "polinomica_mono") =>
    formula === FORMULA_CONTRATO ? [] : deCodigo<FilaObra>(db.listado(tabla), "formula", formula);
  const deF1 = (tabla: "polinomica" | "polinomica_mono") =>
    db.listado(tabla).filter(fila => ["", FORMULA_CONTRATO].includes(texto(fila.formula)));
  const [indices, monomios] = [propias("polinomica"), propias("polinomica_mono")];
  const agrupada = indices.length > 0;
  return {
    polinomica: sin(agrupada ? indices : deF1("polinomica"), "formula"),
    polinomicaMono: sin(agrupada || monomios.length > 0 ? monomios : deF1("polinomica_mono"), "formula"),
  };
}

type FilasPropias = ObraInput & {
  proyecto: FilaObra;
  partidas: readonly FilaObra[];
  metrados: readonly FilaObra[];
};

/** Con las planillas de metrado como están guardadas. */
function filasPropias(
  { db }: Lectura,
  subp: FilaObra,
  tasas: Pick<TasasContrato, "gg" | "ut">,
  plazo: number | null,
  conGastos: boolean,
): FilasPropias {
  const formula = texto(subp.formula);
  const proyecto: FilaObra = {
    ...(proyectoDe({ db }) ?? { id: "proyecto", ord: 0 }),
    gg_modo: conGastos ? "Desagregado" : null,
    gg: conGastos ? null : tasas.gg,
    ut: tasas.ut,
    pie_modo: null,
    oferta_ggf: null,
    oferta_ggv: null,
    oferta_ut: null,
    oferta_monto: null,
    // Sin su plazo, las líneas vinculadas quedan observadas en vez de tomar el de la obra.
    ...(conGastos ? { plazo_orig: plazo ?? 0 } : {}),
  };
  const partidas = sin(deCodigo(db.listado("partidas"), "subp", subp.cod), "subp");
  const codigos = [...new Set(partidas.map(({ cod }) => clave(cod)))];
  const suyas = (tabla: "apu" | "metrados") =>
    codigos.flatMap(cod => deCodigo<FilaObra>(db.listado(tabla), "par", cod));
  const registrada = (tabla: "reajuste_monomio" | "reajuste_indice") =>
    sin(deCodigo<FilaObra>(db.listado(tabla), "formula", subp.doc), "formula");
  const vacias = Object.fromEntries(
    Object.keys(TABLA_DE_CLAVE).map((c): [string, readonly FilaObra[]] => [c, []]),
  ) as Record<ClaveLista, readonly FilaObra[]>;
  return {
    ...vacias,
    proyecto,
    iu: db.listado("iu"),
    recursos: db.listado("recursos"),
    partidas,
    apu: suyas("apu"),
    metrados: suyas("metrados"),
    ...agrupamiento({ db }, formula),
    ggDesagregado: sin(deCodigo(db.listado("gg_desagregado"), "pres", subp.cod), "pres", "asig"),
    reajusteMonomios: registrada("reajuste_monomio"),
    reajusteIndices: registrada("reajuste_indice"),
    reajusteTipos: db.listado("reajuste_tipo"),
    cierres: db.listado("cierres"),
  };
}

const conMetrados = (filas: FilasPropias): ObraInput => ({
  ...filas,
  metrados: adaptarMetrados(filas.metrados, filas.partidas, filas.proyecto).filas,
});

interface Corrida {
  filas: ObraInput;
  input: ObraInput;
  r: ResultadoMotor;
}
const corridas = new WeakMap<Lectura, Map<string, Corrida>>();

/** Casi ninguna edición toca un adicional: el motor solo vuelve a correr si cambió alguna de sus filas. */
export function correrPropio(...datos: Parameters<typeof filasPropias>): Corrida {
  const [sesion, { id }] = datos;
  const filas = filasPropias(...datos);
  let deObra = corridas.get(sesion);
  if (!deObra) corridas.set(sesion, (deObra = new Map()));
  const previa = deObra.get(id);
  if (previa && mismasFilas(previa.filas, filas)) return previa;
  const input = conMetrados(filas);
  // Ni las tasas ni los precios dependen del día.
  const corrida = { filas, input, r: compute(input, { hoy: "2026-01-01" }) };
  deObra.set(id, corrida);
  return corrida;
}

function mismasFilas(a: ObraInput, b: ObraInput): boolean {
  const listas = ({ proyecto, ...tablas }: ObraInput): (readonly unknown[])[] => [
    Object.values(proyecto),
    ...Object.values(tablas),
  ];
  const deB = listas(b);
  return listas(a).every((lista, i) => {
    const otra = deB[i]!;
    return lista === otra || (lista.length === otra.length && lista.every((fila, k) => fila === otra[k]));
  });
}
