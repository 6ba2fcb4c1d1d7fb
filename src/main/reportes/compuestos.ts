// Los informes del expediente técnico que se arman con varias piezas.
import type { DatosFichaApu } from "@marevia/engine/sheets/ficha-apu";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/errores";
import { r2 } from "@marevia/shared/round";
import { f2, porcentaje } from "../../common/formato-num";
import { clave, numero, texto } from "../servicios/filas";
import { hojaResumen } from "../servicios/hoja-resumen";
import { insumosPorSubp } from "../servicios/subpresupuestos";
import { listaSubpresupuestos } from "../servicios/subpresupuestos-filas";
import { cabecera, celda } from "./celdas";
import type { CtxReporte } from "./contexto";
import { comparativoViable, htmlFirmasPresupuesto, htmlHojaResumen, htmlPie } from "./expediente";
import { pdfGastosGenerales, pdfPolinomica, subpresupuestosReporte } from "./expediente-detalle";
import { insumosVisibles } from "./importes";
import { esc } from "./pagina";
import { pdfCotizaciones } from "./secciones/cotizaciones";
import { fichas, insumos, presupuesto } from "./secciones/presupuesto";

// ——— Presupuesto ———

function leerPresupuesto({ sesion, resultado, moneda }: CtxReporte) {
  const r = resultado();
  const hoja = hojaResumen(sesion, r);
  const { grupos, html: resumenGeneral } = subpresupuestosReporte(sesion, r, moneda);
  const tipos = new Map(sesion.db.listado("partidas").map(({ id, tipo }) => [id, tipo]));
  const resumen = htmlHojaResumen(hoja, moneda);
  /** El detalle con sus resúmenes o, si ya se imprimieron antes, sin ellos. */
  const detalle = (conResumen: boolean): string =>
    presupuesto(
      r,
      tipos,
      conResumen ? resumen : "",
      htmlPie(hoja, moneda),
      htmlFirmasPresupuesto(sesion),
      grupos,
      conResumen ? resumenGeneral : "",
    );
  return { r, hoja, resumen, resumenGeneral, detalle };
}

export const cuerpoPresupuesto = (c: CtxReporte): string => leerPresupuesto(c).detalle(true);

// ——— Análisis de precios unitarios ———

const partidasConCodigo = ({ sesion }: CtxReporte) =>
  sesion.db.listado("partidas").filter(({ tipo, cod }) => tipo === "Partida" && texto(cod) !== "");

function htmlFichas(c: CtxReporte, lista: readonly DatosFichaApu[]): string {
  const rendEq = new Map(partidasConCodigo(c).map(({ cod, rend_eq }) => [String(cod), numero(rend_eq)]));
  const tipoS10 = texto(c.proyecto.apu_redondeo) === "Tipo S10";
  const redondeo = tipoS10 ? "Tipo S10 (cantidad a 4 decimales, parciales a 2)" : "Exacto";
  return fichas(lista, c.moneda, { rendEq, redondeo });
}

/** Los códigos en el orden de los subpresupuestos; lo que no tiene ninguno va al final. */
function porSubpresupuesto(
  codigos: readonly string[],
  subpDe: ReadonlyMap<string, string>,
  subps: readonly string[],
): readonly string[] {
  const lugar = (cod: string) => {
    const i = subps.indexOf(clave(subpDe.get(clave(cod))));
    return i < 0 ? subps.length : i;
  };
  return subps.length === 0 ? codigos : codigos.toSorted((a, b) => lugar(a) - lugar(b));
}

export function cuerpoFichas(c: CtxReporte): string {
  const { sesion, motor, opciones } = c;
  const pedida = texto(opciones.cod);
  const codigos = pedida ? [pedida] : c.resultado().listas.partidas;
  if (codigos.length === 0) throw new ErrorUsuario("No hay partidas con código para imprimir fichas.");
  const subps = listaSubpresupuestos(sesion).map(({ cod }) => clave(cod));
  const subpDe = new Map(partidasConCodigo(c).map(({ cod, subp }) => [clave(cod), texto(subp)]));
  const lista = porSubpresupuesto(codigos, subpDe, subps).map(cod => {
    const ficha = motor.ficha(cod);
    const subp = subps.length > 0 && subpDe.get(clave(cod));
    return subp ? { ...ficha, item: `${subp} · ${ficha.item}` } : ficha;
  });
  return htmlFichas(c, lista);
}

// ——— Insumos ———

/** Todos y, con subpresupuestos, también los de cada uno. */
function listasInsumos({ sesion, resultado }: CtxReporte, nivel: "h2" | "h3"): string {
  const r = resultado();
  const subps = listaSubpresupuestos(sesion);
  if (subps.length === 0) return insumos(r);
  const porSubp = subps.map(
    ({ cod, desc }) =>
      `<${nivel} class="salto">Subpresupuesto ${esc(cod)} ${esc(desc)}</${nivel}>${insumos({ insumos: insumosPorSubp(sesion, r, texto(cod)) })}`,
  );
  return `<${nivel}>Consolidado</${nivel}>${insumos(r)}${porSubp.join("")}`;
}

export const cuerpoInsumos = (c: CtxReporte): string => listasInsumos(c, "h2");

// ——— Expediente de costos ———

/** Suma los costos como se imprimen: estos totales se comparan con los de la relación de insumos. */
function costoPorTipo(r: ResultadoMotor): string {
  const costos = new Map<string, number>();
  for (const { tipo, costo } of insumosVisibles(r)) {
    const grupo = tipo || "Otros";
    costos.set(grupo, (costos.get(grupo) ?? 0) + (numero(costo) ?? 0));
  }
  const total = [...costos.values()].reduce((a, b) => a + b, 0);
  const fila = (tipo: string, costo: number, pct: number | null, clase = "") =>
    `<tr${clase}><td>${esc(tipo)}</td>${celda(f2(r2(costo)))}${celda(pct === null ? "— %" : porcentaje(pct))}</tr>`;
  const filas = [...costos].map(([tipo, costo]) => fila(tipo, costo, total === 0 ? null : costo / total));
  return `<table class="resumen">${cabecera(["Tipo de insumo", "Costo directo", "%"], 1)}<tbody>${filas.join("")}${fila("Total", total, 1, ' class="tot"')}</tbody></table>`;
}

export function cuerpoExpedienteCostos(c: CtxReporte): string {
  const { sesion, motor, moneda, proyecto } = c;
  const { r, hoja, resumen, resumenGeneral, detalle } = leerPresupuesto(c);
  const conSubps = listaSubpresupuestos(sesion).length > 0;
  const general = resumenGeneral
    ? `<h3>Por subpresupuesto</h3>${resumenGeneral}<h3>Presupuesto general</h3>`
    : "";
  const codigos = r.listas.partidas;
  const secciones: [titulo: string, html: string][] = [
    ["Hoja resumen general", general + resumen],
    ["Costo directo por tipo de insumo", costoPorTipo(r)],
    [conSubps ? "Presupuesto por subpresupuesto" : "Presupuesto", detalle(false)],
    ["Desagregado de gastos generales", pdfGastosGenerales(sesion, r)],
    [
      "Análisis de precios unitarios",
      codigos.length > 0
        ? htmlFichas(
            c,
            codigos.map(cod => motor.ficha(cod)),
          )
        : "<p>Sin partidas.</p>",
    ],
    [
      conSubps ? "Relación de insumos, general y por subpresupuesto" : "Relación de insumos",
      listasInsumos(c, "h3"),
    ],
    ["Fórmula polinómica: agrupamiento y fórmula", pdfPolinomica(sesion, r)],
    ["Resumen de cotizaciones", pdfCotizaciones(sesion, r)],
    [
      "Comparativo con el monto de inversión viable y costo por m²",
      comparativoViable(proyecto, hoja, moneda),
    ],
  ];
  const indice = secciones.map(([titulo]) => `<li>${esc(titulo)}</li>`).join("");
  const cuerpos = secciones.map(([titulo, html], i) => {
    const salto = /<(table|svg)\b/.test(html) ? ' class="salto"' : "";
    return `<h2${salto}>${i + 1}. ${esc(titulo)}</h2>${html}`;
  });
  return `<h2>Índice</h2><ol>${indice}</ol>${cuerpos.join("")}`;
}
