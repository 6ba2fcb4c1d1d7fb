// A qué subpresupuesto pertenece cada partida del contrato y lo que se cerró de ella.
import { ofertaDelContrato } from "@marevia/engine/compute/oferta";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { PIE_POR_SUBPRESUPUESTO } from "@marevia/shared/catalogo/rotulos";
import { claveRegimen, mayoresConGastos } from "@marevia/shared/norma/regimen";
import { clave, type Lectura, leerProyecto, numero, porId, porResultado, proyectoDe, texto } from "../filas";
import { todosSubpresupuestos } from "../presupuesto/subpresupuestos-filas";
import { tasaValida } from "../presupuesto/subpresupuestos-pie";

// ——— Las partidas del contrato, con las tasas y la fórmula que les tocan ———

export interface FilaContratoSubp {
  id: string;
  cod: string;
  /** Clave del subpresupuesto; vacía cuando no tiene. */
  subp: string;
  origen: string;
  /** Documento del adicional. */
  doc: string;
  pu: number;
  cvig: number | null;
  tg: number;
  tu: number;
  /** Fórmula de reajuste propia; null cuando sigue la principal. */
  formula: string | null;
  /** Mayores metrados aprobados que van sin gastos generales. */
  mm: number;
}

interface TasasPie {
  gg: number | null;
  ut: number | null;
}

/** Las tasas de cada subpresupuesto; null mientras no rija el pie por subpresupuesto. */
export function tasasPieMotor(sesion: Lectura): ReadonlyMap<string, TasasPie> | null {
  const { txt } = leerProyecto(sesion);
  if (txt("version_calculo") !== "2" || txt("pie_modo") !== PIE_POR_SUBPRESUPUESTO) return null;
  if (!sesion.db.listado("partidas").some(({ subp }) => texto(subp) !== "")) return null;
  const pies = new Map<string, TasasPie>();
  for (const { cod, gg_pct, ut_pct } of todosSubpresupuestos(sesion))
    if (clave(cod)) pies.set(clave(cod), { gg: tasaValida(gg_pct), ut: tasaValida(ut_pct) });
  return [...pies.values()].some(({ gg, ut }) => gg !== null || ut !== null) ? pies : null;
}

/** Las de la obra, que rigen donde el subpresupuesto no tiene propias. */
export function tasasSinSubp(sesion: Lectura, r: ResultadoMotor): { gg: number; ut: number } {
  const { proyecto, monto } = leerProyecto(sesion);
  return ofertaDelContrato(proyecto, r.contrato) ?? { gg: monto("gg"), ut: monto("ut") };
}

/** El nombre de cada fórmula en uso, por su clave. */
const formulasEnUso = ({ db }: Lectura): ReadonlyMap<string, string> =>
  new Map(
    db
      .listado("reajuste_monomio")
      .flatMap(({ formula, coef }) =>
        texto(formula) && (coef ?? 0) > 0 ? [[clave(formula), texto(formula)] as const] : [],
      ),
  );

function mayoresSinGastos(sesion: Lectura): ReadonlyMap<string, number> {
  const cantidades = new Map<string, number>();
  if (mayoresConGastos(proyectoDe(sesion))) return cantidades;
  for (const { tipo, estado, par, cant } of sesion.db.listado("modificaciones"))
    if (tipo === "Mayor metrado" && estado === "Aprobado")
      cantidades.set(clave(par), (cantidades.get(clave(par)) ?? 0) + (cant ?? 0));
  return cantidades;
}

/** Por la clave de su código, en el orden del contrato. */
export const filasContratoSubp = porResultado((sesion: Lectura, r): ReadonlyMap<string, FilaContratoSubp> => {
  const { proyecto } = leerProyecto(sesion);
  const general = tasasSinSubp(sesion, r);
  const privada = claveRegimen(proyecto) === "Privado";
  const pies = tasasPieMotor(sesion);
  const formulas = formulasEnUso(sesion);
  const deSubp = new Map(todosSubpresupuestos(sesion).map(s => [clave(s.cod), clave(s.formula) || "F1"]));
  const mayores = mayoresSinGastos(sesion);
  const calculadas = porId(r.contrato);

  const partidas = new Map<string, FilaContratoSubp>();
  for (const fila of sesion.db.listado("contrato")) {
    if (!texto(fila.cod)) continue;
    const adicional = fila.origen === "Adicional";
    const subp = clave(fila.subp);
    const pie = pies?.get(subp);
    const suya = deSubp.get(subp) ?? "F1";
    partidas.set(clave(fila.cod), {
      id: fila.id,
      cod: texto(fila.cod),
      subp,
      origen: texto(fila.origen),
      doc: texto(fila.doc),
      pu: fila.pu ?? 0,
      cvig: numero(calculadas.get(fila.id)?.cvig),
      tg: (adicional ? fila.gg_ad : null) ?? pie?.gg ?? general.gg,
      tu: adicional ? ((privada ? fila.ut_ad : null) ?? general.ut) : (pie?.ut ?? general.ut),
      formula:
        (adicional ? formulas.get(clave(fila.doc)) : undefined) ??
        (suya === "F1" ? undefined : formulas.get(suya)) ??
        null,
      mm: mayores.get(clave(fila.cod)) ?? 0,
    });
  }
  return partidas;
});

// ——— El detalle de los cierres ———

type PorSubp = ReadonlyMap<string, { readonly subp: string }>;

/** El subpresupuesto con que se cerró la fila o, si no lo guardó, el que su partida tiene hoy. */
export function subpDeDetalle(
  fila: { readonly cod: unknown; readonly subp: unknown },
  contrato: PorSubp,
): { subp: string; derivado: boolean; enContrato: boolean } {
  const guardado = clave(fila.subp);
  const partida = contrato.get(clave(fila.cod));
  return {
    subp: guardado || (partida?.subp ?? ""),
    derivado: guardado === "",
    enContrato: partida !== undefined,
  };
}

export const subpDelContrato = memorizar(
  (contrato: readonly FilaObra[]): PorSubp =>
    new Map(
      contrato.flatMap(({ cod, subp }) => (texto(cod) ? [[clave(cod), { subp: clave(subp) }] as const] : [])),
    ),
);

// ——— Los grupos ———

export interface GrupoSubp {
  /** Vacío en el grupo de las partidas sin subpresupuesto. */
  cod: string;
  desc: string;
  tipo: string;
  doc: string;
}

const agrupar = memorizar(
  (subpresupuestos: readonly FilaObra[], contrato: readonly FilaObra[]): readonly GrupoSubp[] => {
    const grupos = new Map<string, GrupoSubp>();
    for (const { cod, desc, tipo, doc } of subpresupuestos)
      if (texto(cod))
        grupos.set(clave(cod), {
          cod: clave(cod),
          desc: texto(desc),
          tipo: texto(tipo) || "Expediente",
          doc: texto(doc),
        });
    const usados = new Set(contrato.map(({ subp }) => clave(subp)));
    for (const cod of usados)
      if (cod && !grupos.has(cod))
        grupos.set(cod, { cod, desc: "(no registrado en Subpresupuestos)", tipo: "", doc: "" });
    if (usados.has("") && grupos.size > 0)
      grupos.set("", { cod: "", desc: "Partidas sin subpresupuesto", tipo: "", doc: "" });
    return [...grupos.values()];
  },
);

export const gruposSubp = ({ db }: Lectura): readonly GrupoSubp[] =>
  agrupar(db.listado("subpresupuestos"), db.listado("contrato"));
