// El reajuste de precios: la fórmula del contrato con sus índices y su K, o los factores del INEI.
import type { FormulaAdicionalPublica, ResultadoMotor } from "@marevia/engine/tipos";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { cita } from "@marevia/shared/regimen";
import { type OpcionesKa, opcionesKa, tituloReajuste, usaKaMateriales } from "../../../../common/ka";
import type { Fila } from "../../../../common/schema/index";
import { clave, type Proyecto, texto } from "../../../servicios/filas";
import type { CtxReporte, Cuerpo } from "../../contexto";
import { esc, fecha2 } from "../../pagina";
import { celda, deIndices, nota, num, seccion, textos } from "../../piezas";
import { emDe, tablaPeriodos } from "../../tabla-ancha";
import { textoKa } from "../ejecucion/resumen-periodo";

const SIN_REAJUSTE =
  "El contrato no tiene reajuste de precios (Proyecto): lo que sigue no cambia ninguna valorización.";

export function cuerpoReajuste({ sesion, resultado, np, proyecto }: CtxReporte): Cuerpo {
  const { db } = sesion;
  const r = resultado();
  const desdeFormula = new Map(
    db.listado("modif_docs").flatMap(({ cod, res_fecha }): [string, number][] => {
      const per = periodoDeFecha(proyecto.inicio, res_fecha);
      return clave(cod) && per !== null ? [[clave(cod), per]] : [];
    }),
  );
  const { regimen, inei_tipo: tipo, inei_area: area, fecha_ppto: fechaPpto, inei_desde: desde } = proyecto;
  const cuerpo = reajuste(
    r,
    np,
    db.listado("reajuste_monomio"),
    db.listado("reajuste_indice"),
    { ...opcionesKa(proyecto, db.listado("adelantos")), regimen, desdeFormula },
    { factores: db.listado("factores_inei"), tipo, area, fechaPpto, desde },
  );
  const aviso = proyecto.reaj === "No" ? nota(SIN_REAJUSTE) : "";
  return { cuerpo: aviso + cuerpo, titulo: tituloReajuste(r.config.inei === true) };
}

type Monomio = Readonly<Fila<"reajuste_monomio">>;
type Indice = Readonly<Fila<"reajuste_indice">>;

export interface OpcionesReajuste extends OpcionesKa, Pick<Proyecto, "regimen"> {
  /** Primer período de la fórmula de cada documento, por su clave. */
  desdeFormula: ReadonlyMap<string, number>;
}

export interface DatosInei {
  factores: readonly Readonly<Fila<"factores_inei">>[];
  tipo: unknown;
  area: unknown;
  fechaPpto: unknown;
  /** Desde qué mes cuentan los factores. */
  desde: unknown;
}

/** La fórmula del contrato y las demás. */
interface Formulas {
  monomios: readonly Monomio[];
  indices: readonly Indice[];
  opciones: OpcionesReajuste;
}

const coeficientes = (np: number, valores: readonly unknown[], decimales: number): string[] =>
  Array.from({ length: np }, (_, i) => deIndices(valores[i], decimales));

const TOTAL = 'class="tot"';

export const reajuste = (
  r: ResultadoMotor,
  np: number,
  monomios: readonly Monomio[],
  indices: readonly Indice[],
  opciones: OpcionesReajuste,
  inei?: DatosInei,
): string =>
  r.config.inei === true && inei
    ? factoresInei(r, np, opciones, inei)
    : formulaPolinomica(r, np, { monomios, indices, opciones });

// ——— Factores del INEI ———

function factoresInei(
  { reajuste: hoja }: ResultadoMotor,
  np: number,
  { directo, materiales }: OpcionesKa,
  { factores, tipo, area, fechaPpto, desde }: DatosInei,
): string {
  const { k, estado } = hoja;
  const mesInicial = desde === "Mes del presupuesto" ? "el mes" : "el mes siguiente al";
  const porMes = factores.toSorted((a, b) => (texto(a.mes) < texto(b.mes) ? -1 : 1));
  const filas = porMes.map(
    ({ mes, factor, rj }) => `<tr><td>${esc(mes)}</td>${num(factor, 4)}<td>${esc(rj)}</td></tr>`,
  );
  const ka = [textoKa(k.iad, 4, directo), textoKa(k.iam, 4, materiales)];
  const producto = `<p>Tipo: ${esc(tipo) || "—"} · área geográfica ${esc(area) || "—"} · presupuesto al ${fecha2(fechaPpto) || "—"}. K de cada período = producto de los factores mensuales desde ${mesInicial} del presupuesto hasta el mes del índice del período, al diezmilésimo. Se aplican si el contrato no pacta otra modalidad de reajuste.</p>
<table><thead><tr><th>Mes</th><th class="n">Factor</th><th>Resolución jefatural</th></tr></thead><tbody>${filas.join("")}</tbody></table>`;
  const tablaK = tablaPeriodos(
    np,
    [
      { th: "<th></th>", textos: ["K"] },
      { th: '<th class="n">Ka dir.</th>', textos: [ka[0]!] },
      { th: '<th class="n">Ka mat.</th>', textos: [ka[1]!] },
    ],
    [{ attrs: TOTAL, fijas: `<td>K</td>${ka.map(celda).join("")}`, cols: coeficientes(np, k.p, 4) }],
  );
  return (
    seccion(`Factores de reajuste del INEI para edificación · ${estado}`, producto) +
    seccion("K por período", tablaK)
  );
}

// ——— Fórmula polinómica ———

/** Los monomios y los índices de una fórmula; la del contrato no tiene código. */
function deFormula({ monomios, indices }: Formulas, formula: string) {
  const suyo = (fila: { readonly formula: string | null }) => clave(fila.formula) === clave(formula);
  const valores = new Map(indices.filter(suyo).map(i => [`${i.num} ${i.per}`, i.valor]));
  const indice = (n: number | null, per: number) => valores.get(`${n} ${per}`) ?? null;
  return { monomios: monomios.filter(suyo), indice };
}

function formulaPolinomica(r: ResultadoMotor, np: number, datos: Formulas): string {
  const { monomios, indice } = deFormula(datos, "");
  const { opciones } = datos;
  const indices = tablaPeriodos(
    np,
    [{ th: "<th>N°</th>" }],
    monomios.map(m => ({
      fijas: `<td>${esc(m.num)}</td>`,
      cols: Array.from({ length: np }, (_, i) => num(indice(m.num, i + 1))),
    })),
  );
  const adicionales = r.reajuste.formulasAd ?? [];
  return [
    seccion("Fórmula", tablaFormula(r, monomios, opciones)),
    seccion("Índices por período", indices),
    seccion("K por período (al milésimo)", tablaK(r, np, opciones)),
    ...adicionales.map(formula => formulaAdicional(formula, np, datos)),
  ].join("");
}

const monomioHtml = (m: Monomio): string => `${textos(m.num, m.elem, m.iu)}${num(m.coef, 3)}${num(m.io)}`;

function tablaFormula(
  { reajuste: hoja }: ResultadoMotor,
  monomios: readonly Monomio[],
  { avance }: OpcionesKa,
) {
  const estados = new Map(hoja.monomios.map(({ num: n, est }) => [n, est]));
  const filas = monomios.map(
    m =>
      `<tr>${monomioHtml(m)}${num(m.iad)}${num(m.iam)}${avance ? num(m.iaav) : ""}<td>${esc(estados.get(m.num ?? 0))}</td></tr>`,
  );
  const adelantos = ["I adel. dir.", "I adel. mat.", ...(avance ? ["I adel. avance"] : [])];
  return `<table><thead><tr><th>N°</th><th>Monomio</th><th>IU</th>${["Coef.", "Io", ...adelantos].map(t => `<th class="n">${t}</th>`).join("")}<th>Estado</th></tr></thead>
<tbody>${filas.join("")}<tr class="tot"><td colspan="3">Suma de coeficientes · ${esc(hoja.estado)}</td>${num(hoja.sumaCoef, 3)}<td colspan="${avance ? 5 : 4}"></td></tr></tbody></table>`;
}

/** Una columna fija tan ancha como sus textos; los más largos se parten. */
const ELEMENTO_MAX = 14;

function tablaK({ reajuste: hoja }: ResultadoMotor, np: number, opciones: OpcionesKa): string {
  const { directo, materiales, avance, literal, monoMat } = opciones;
  const ka = (iad: unknown, iam: unknown, iaav: unknown, monomio?: number): string[] => [
    textoKa(iad, 3, directo, !literal),
    textoKa(iam, 3, materiales, usaKaMateriales(monoMat, iam, monomio)),
    ...(avance ? [textoKa(iaav, 3, true, !literal)] : []),
  ];
  const terminos = hoja.terminos
    .filter(({ elem }) => elem !== "")
    .map(t => ({ rotulo: `${t.num} ${t.elem}`, ka: ka(t.iad, t.iam, t.iaav, t.num), p: t.p }));
  const total = { rotulo: "K", ka: ka(hoja.k.iad, hoja.k.iam, hoja.kaAv), p: hoja.k.p };
  const filas = [...terminos, total];
  const em = Math.max(1, ...terminos.map(({ rotulo }) => emDe(rotulo)));
  const columnasKa = ["Ka dir.", "Ka mat.", ...(avance ? ["Ka avance"] : [])];
  return tablaPeriodos(
    np,
    [
      { th: "<th></th>", em: Math.min(ELEMENTO_MAX, em) },
      ...columnasKa.map((titulo, i) => ({
        th: `<th class="n">${titulo}</th>`,
        textos: filas.map(fila => fila.ka[i]!),
      })),
    ],
    filas.map(fila => ({
      attrs: fila === total ? TOTAL : undefined,
      fijas: `<td>${esc(fila.rotulo)}</td>${fila.ka.map(celda).join("")}`,
      cols: coeficientes(np, fila.p, 3),
    })),
  );
}

// ——— Fórmulas de subpresupuestos y de adicionales ———

function rotulosFormula(formula: string, obra: OpcionesReajuste): { titulo: string; base: string } {
  if (/^F[2-8]$/.test(formula))
    return {
      titulo: `Fórmula ${formula} de los subpresupuestos (D.S. 011-79-VC, art. 4)`,
      base: "Io: índice a la fecha del presupuesto base (D.S. 011-79-VC, art. 2).",
    };
  return {
    titulo: `Fórmula del adicional ${formula} (${cita(obra, "RLGCP 209.2", "RLCE 38.3")})`,
    base: "Io: índice a la fecha del presupuesto base del contrato (Opinión OSCE 007-2024/DTN; criterio del programa mientras no se verifique la cita en la fuente oficial).",
  };
}

const ROTULO_K = "K del adicional";

function formulaAdicional(ad: FormulaAdicionalPublica, np: number, datos: Formulas): string {
  const { formula, k, sumaCoef, estado } = ad;
  const { monomios, indice } = deFormula(datos, formula);
  const periodos = Array.from({ length: np }, (_, i) => i + 1);
  const conIndice = periodos.find(per => monomios.some(m => indice(m.num, per) !== null));
  const desde = datos.opciones.desdeFormula.get(clave(formula)) ?? conIndice ?? 1;
  const noAplica = (per: number) => per < desde && typeof k.p[per - 1] !== "number";

  const { titulo, base } = rotulosFormula(formula, datos.opciones);
  const tabla = tablaPeriodos(
    np,
    [{ th: "<th>N°</th>", textos: [ROTULO_K] }],
    [
      ...monomios.map(m => ({
        fijas: `<td>${esc(m.num)}</td>`,
        cols: periodos.map(per => num(indice(m.num, per))),
      })),
      {
        attrs: TOTAL,
        fijas: `<td>${ROTULO_K} (al milésimo)</td>`,
        cols: coeficientes(np, k.p, 3).map((cifra, i) => (noAplica(i + 1) ? celda("—") : cifra)),
      },
    ],
  );
  const sinAplicar = periodos.some(noAplica)
    ? nota(
        `«—»: períodos anteriores al período ${desde}, el primero de la fórmula del adicional ${formula} (no aplica).`,
      )
    : "";
  const filas = monomios.map(m => `<tr>${monomioHtml(m)}</tr>`);
  const tablaMonomios = `<table><thead><tr><th>N°</th><th>Monomio</th><th>IU</th><th class="n">Coef.</th><th class="n">Io</th></tr></thead><tbody>${filas.join("")}<tr class="tot"><td colspan="3">Suma de coeficientes</td>${num(sumaCoef, 3)}<td></td></tr></tbody></table>`;
  return `${seccion(`${titulo} · ${estado}`, `<p>${base}</p>${tablaMonomios}`, "bloque")}<div>${tabla}${sinAplicar}</div>`;
}
