// El libro del presupuesto: su resumen, el detalle, los gastos generales y una hoja por subpresupuesto.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { montoEnLetras } from "@marevia/shared/texto/letras";
import type { SesionLectura } from "../../../db/filas/lectura";
import { clave, numero, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { hojaResumen } from "../../../servicios/presupuesto/hoja-resumen";
import { enOrdenDePartidas } from "../../../servicios/presupuesto/orden-impreso";
import { tasaValida } from "../../../servicios/presupuesto/subpresupuestos-pie";
import {
  type FilaResumenSubp,
  resumenSubpresupuestos,
} from "../../../servicios/presupuesto/subpresupuestos-resumen";
import { cabecera, escribirPie, ref } from "../basico";
import { type FilaDetalle, filasDetalle, hojaDetalle } from "../detalle";
import type { Hoja, Libro } from "../documento";
import { BORDE, estilar, LETRA, RELLENO } from "../estilos";
import { PRIMERA } from "../hoja";
import { hojaGastosGenerales } from "./gastos";
import { formulasPie, type GrupoLibro, pieSubpresupuesto, reglasPie } from "./presupuesto-pie";
import { llenarResumen } from "./presupuesto-resumen";

/**
 * Lays out the whole budget workbook and links its sheets by formula. The summary sheet is created
 * first so that it opens the book, but it is filled last, because it points at cells the other
 * steps produce. In between, the partidas are split by subpresupuesto, written to one detail sheet
 * with a footer, and written again on a sheet for each registered group. The group objects are
 * shared, mutable state: the first loop sets their celda, the last loop sets their hoja, and the
 * summary receives both.
 */
export function libroPresupuesto(
  libro: Libro,
  lectura: SesionLectura,
  r: ResultadoMotor,
  ident: string,
  /** "Título" o "Partida" por el id de cada partida. */
  tipos: ReadonlyMap<string, string>,
): void {
  const proyecto: Proyecto = proyectoDe(lectura) ?? {};
  const subps = resumenSubpresupuestos(lectura, r);
  const resumen = hojaResumen(lectura, r);
  // Va primero, pero remite a todas las demás.
  const portada = cabecera(
    libro,
    "Resumen",
    "Presupuesto: hoja resumen",
    ident,
    [48, 16, 16, 16, 16, 16, 16],
  );

  // From here on the groups follow the order of the subpresupuesto summary, and the loose partidas
  // are kept apart.
  const { grupos, sueltas } = repartir(lectura, r, subps.filas, tipos);
  const filas: FilaDetalle[] = [];
  const encabezar = (item: string, desc: string, parc: unknown, partidas: readonly FilaDetalle[]): string => {
    filas.push({ clase: "subp", item, desc, und: "", met: null, pu: null, parc });
    // Read after the heading is pushed, so it is the heading's own row. The first heading lands on
    // PRIMERA; if its group has three partidas, the next one lands on PRIMERA + 4. This relies on
    // the detail sheet writing one row per element of filas.
    const celda = `F${PRIMERA - 1 + filas.length}`;
    filas.push(...partidas);
    return celda;
  };
  for (const grupo of grupos) {
    const { cod, desc, cd, _bloq } = grupo.fila;
    // An empty group gets no heading and no celda, which also leaves it out of the footer formulas
    // below.
    if (grupo.partidas.length === 0) continue;
    const nota = _bloq ? "no registrado en Subpresupuestos" : `fórmula ${grupo.formula}`;
    const nombre = _bloq ? "" : ` · ${desc}`;
    grupo.celda = encabezar(cod, `Subpresupuesto ${cod}${nombre} (${nota})`, cd, grupo.partidas);
  }
  let celdaSueltas: string | undefined;
  // With no groups at all the partidas are listed plainly, without a heading, and celdaSueltas
  // stays undefined.
  if (grupos.length === 0) filas.push(...sueltas);
  else if (sueltas.length > 0)
    celdaSueltas = encabezar("", "Partidas sin subpresupuesto", subps.sinSubp.cd, sueltas);

  const detalle = hojaDetalle(libro, "Presupuesto", "Presupuesto detallado (estimado)", ident, filas);
  const { ultima } = detalle;
  const enDetalle = (celda: string) => ref(detalle.hoja.name, celda);
  // This cell is written later: it is the first line of the footer, which also starts at ultima +
  // 2. Both offsets have to change together.
  const cd = enDetalle(`F${ultima + 2}`);
  const gastos =
    proyecto.gg_modo === "Desagregado" ? hojaGastosGenerales(libro, lectura, r, ident, cd) : null;
  const reglas = reglasPie(proyecto, r, subps, cd, gastos);
  // Only blocks that have a heading in the detail can be cited by a formula. The loose partidas
  // join them with null rates, since they have no percentages of their own.
  const conCelda = [...grupos, { celda: celdaSueltas, gg: null, ut: null }].flatMap(({ celda, gg, ut }) =>
    celda ? [{ celda, gg, ut }] : [],
  );
  const formulas = formulasPie(reglas, conCelda);
  // Takes the wording from the summary sheet's lines, so both sheets name the same concept alike.
  const concepto = (cual: string, porDefecto: string) =>
    resumen.lineas.find(linea => linea.clave === cual)?.concepto ?? porDefecto;
  const { estimado } = r.presupuesto;
  // Six lines starting at ultima + 2 reach ultima + 7, which is why the amount in words goes at
  // ultima + 8.
  const pie = escribirPie(detalle.hoja, ultima + 2, [
    {
      clave: "cd",
      rotulo: "Costo directo",
      formula: () => detalle.formulaCd(estimado.cd),
      valor: estimado.cd,
    },
    { clave: "gg", rotulo: concepto("gg", "Gastos generales"), formula: formulas.gg, valor: estimado.gg },
    { clave: "ut", rotulo: concepto("ut", "Utilidad"), formula: formulas.ut, valor: estimado.ut },
    { clave: "sub", rotulo: "Subtotal", formula: c => `${c.cd}+${c.gg}+${c.ut}`, valor: estimado.sub },
    { clave: "igv", rotulo: reglas.rotuloIgv, formula: formulas.igv, valor: estimado.igv },
    {
      clave: "tot",
      rotulo: concepto("tot", "Total"),
      formula: c => `${c.sub}+${c.igv}`,
      valor: estimado.tot,
    },
  ]);
  // A total that is not a number leaves the line in words out altogether.
  const total = numero(estimado.tot);
  if (total !== null)
    escribirLetras(detalle.hoja, ultima + 8, montoEnLetras(total, proyecto.moneda ?? "PEN"));

  for (const grupo of grupos) {
    const { fila, formula, partidas } = grupo;
    // An unregistered code appears in the detail, but gets no sheet of its own.
    if (fila._bloq || partidas.length === 0) continue;
    const suya = `${ident}\nSubpresupuesto: ${fila.cod} ${fila.desc} · fórmula ${formula}`;
    const h = hojaDetalle(libro, fila.cod, `Subpresupuesto ${fila.cod} · ${fila.desc}`, suya, partidas);
    const lineas = pieSubpresupuesto(reglas, grupo, fila, h.formulaCd(fila.cd));
    grupo.hoja = { nombre: h.hoja.name, pie: escribirPie(h.hoja, h.ultima + 2, lineas) };
  }
  // Must stay last: it needs every celda, every hoja and the footer cells.
  llenarResumen(portada, {
    lectura,
    r,
    proyecto,
    resumen,
    subps,
    grupos,
    celdaSueltas,
    pie,
    enDetalle,
    gastos,
  });
}

/** Las partidas de cada subpresupuesto y las que no son de ninguno. */
function repartir(
  lectura: SesionLectura,
  { presupuesto }: ResultadoMotor,
  subps: readonly FilaResumenSubp[],
  tipos: ReadonlyMap<string, string>,
): { grupos: GrupoLibro[]; sueltas: FilaDetalle[] } {
  const subpDe = new Map(lectura.db.listado("partidas").map(({ id, subp }) => [id, clave(subp)]));
  const detalle = enOrdenDePartidas(lectura, presupuesto.detalle);
  // A partida whose id is not in the table shares the key of those without a subpresupuesto.
  const porSubp = agruparPor(filasDetalle(detalle, tipos), ({ id }) => subpDe.get(id) ?? "");
  const sueltas = porSubp.get("") ?? [];
  porSubp.delete("");
  const grupos = subps.map(fila => {
    const partidas = porSubp.get(clave(fila.cod)) ?? [];
    // Un código repetido en Subpresupuestos no repite sus partidas.
    porSubp.delete(clave(fila.cod));
    const formula = texto(fila.formula) || "F1";
    return { fila, formula, partidas, gg: tasaValida(fila.gg_pct), ut: tasaValida(fila.ut_pct) };
  });
  // What is left in the map belongs to codes that no summary row claimed. Adding it to the loose
  // ones keeps those partidas in the detail.
  return { grupos, sueltas: [...sueltas, ...[...porSubp.values()].flat()] };
}

/**
 * The text goes in B only, but B to F are styled so the band runs unbroken under the table.
 */
function escribirLetras(h: Hoja, fila: number, letras: string): void {
  h.getCell(`B${fila}`).value = letras;
  for (const columna of ["B", "C", "D", "E", "F"])
    estilar(h.getCell(`${columna}${fila}`), {
      font: LETRA.letras,
      fill: RELLENO.banda,
      border: BORDE.cierre,
    });
}
