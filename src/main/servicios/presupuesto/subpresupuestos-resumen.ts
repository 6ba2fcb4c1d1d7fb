// El costo de cada subpresupuesto y el pie del presupuesto repartido entre ellos.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { PIE_REDONDEO_SUMA } from "@marevia/shared/catalogo";
import { PIE_POR_SUBPRESUPUESTO } from "@marevia/shared/catalogo/rotulos";
import {
  clave,
  type Lectura,
  numero,
  type Proyecto,
  porId,
  porResultado,
  proyectoDe,
  type Registro,
  texto,
} from "../filas";
import {
  COD_SUBP,
  codigosSubpPropios,
  FORMULAS_BASE,
  listaSubpresupuestos,
  SUBP_SIN_REGISTRAR,
  subpresupuestosPropios,
  TIPO_SUBP_DV,
  todosSubpresupuestos,
} from "./subpresupuestos-filas";
import { type PieImportes, pieDeCadaUno, pieGeneral, tasaValida } from "./subpresupuestos-pie";

/** Un importe o, si no se puede calcular, lo que el motor escribe en su lugar. */
export type Importe = number | string;

/** Con los campos de su fila guardada, si la tiene. */
export interface FilaResumenSubp extends Partial<PieImportes>, Registro {
  /**
   * The id of the stored row, or "sin-" plus the code when the code is used in partidas without
   * being registered. The second form can't be used to edit anything.
   */
  id: string;
  cod: string;
  desc: string;
  esp?: string | null;
  formula?: string | null;
  /** Partidas. */
  n: number;
  /**
   * Rounded to the cent. It is text when a partida in the group has no computable price, so check
   * the type before doing arithmetic.
   */
  cd: Importe;
  /** Parte del costo directo del presupuesto. */
  pct: number | null;
  /**
   * "OK", or a message beginning with "Revisar" or "Aviso". It describes the first problem found,
   * not all of them.
   */
  est: string;
  /** Código usado en partidas y sin registrar. */
  _bloq?: true;
  _tipo?: "grupo";
  _propio?: true;
}

export interface ResumenSubpresupuestos {
  activo: boolean;
  pieModo: "Pie general" | "Pie por subpresupuesto";
  /**
   * Registered subpresupuestos in list order, followed by the unregistered codes. Own budgets are
   * not here but in propios.
   */
  filas: readonly FilaResumenSubp[];
  sinSubp: { n: number; cd: Importe } & Partial<PieImportes>;
  cd: number | null;
  sumaCd: Importe;
  /**
   * True when the engine's direct cost and sumaCd differ by less than half a cent; false if either
   * of them is not a number.
   */
  cuadra: boolean;
  /** El del presupuesto; solo cuando se pudo repartir. */
  pie?: PieImportes;
  /** Qué falta para el pie por subpresupuesto. */
  pieFalta: string | null;
  /** Rige el pie por subpresupuesto. */
  pieMotor: boolean;
  /** El presupuesto es la suma de los pies, redondeados uno a uno. */
  sumaPies: boolean;
  /** Lo que daría esa suma cuando el presupuesto se redondea una sola vez. */
  sumaAlternativa: Omit<PieImportes, "sub"> | null;
  propios: readonly FilaResumenSubp[];
}

interface Grupo {
  n: number;
  cd: Importe;
}

/** Sin el precio de una partida, la suma de las demás no es su costo. */
export const sumar = (a: Importe, b: unknown): Importe =>
  typeof a === "string" ? a : typeof b === "string" && b !== "" ? b : a + (numero(b) ?? 0);
const alCentimo = (cd: Importe) => (typeof cd === "number" ? importeVisible(cd) : cd);

export const resumenSubpresupuestos: (sesion: Lectura, r: ResultadoMotor) => ResumenSubpresupuestos =
  porResultado(resumir);

/**
 * Groups partidas by code, adds the unregistered codes as rows, and shares the footer among rows
 * and loose partidas. The footer comes back as an array matched by position, so the order of filas
 * must not change between the split and the returned object.
 */
function resumir(sesion: Lectura, r: ResultadoMotor): ResumenSubpresupuestos {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const expediente = listaSubpresupuestos(sesion);
  const propios = codigosSubpPropios(todosSubpresupuestos(sesion));
  const partidas = sesion.db.listado("partidas");
  const grupos = agrupar(partidas, r);
  // A code without partidas gets an empty group, which is what leads to the "sin partidas" notice.
  const suyo = (cod: unknown): Grupo => grupos.get(clave(cod)) ?? { n: 0, cd: 0 };
  const cd = numero(r.presupuesto.estimado.cd);
  // Null when the total is unknown or not positive, which avoids dividing by zero. With 600 out of
  // 1000 it gives 0.6.
  const parte = (costo: Importe) => (cd !== null && cd > 0 && typeof costo === "number" ? costo / cd : null);

  const repetidos = codigosRepetidos(expediente);
  // The computed fields come after the stored ones and replace them. Rows sharing a code each
  // receive the whole group, so with a positive cost the sum exceeds the engine's total and cuadra
  // turns false.
  const registradas = expediente.map((fila): FilaResumenSubp => {
    const { n, cd: exacto } = suyo(fila.cod);
    const costo = alCentimo(exacto);
    const est = estadoDe(fila, n, repetidos, proyecto);
    return { ...fila, cod: texto(fila.cod), desc: texto(fila.desc), n, cd: costo, pct: parte(costo), est };
  });
  // The blank code and the own budgets are known as well. Without them, loose partidas and those
  // of adicionales would show up as unregistered codes.
  const conocidos = new Set(["", ...propios, ...expediente.map(fila => clave(fila.cod))]);
  const sinRegistrar = [...grupos]
    .filter(([cod]) => !conocidos.has(cod))
    .map(
      ([cod, grupo]): FilaResumenSubp => ({
        id: `sin-${cod}`,
        cod,
        desc: "(no registrado)",
        n: grupo.n,
        cd: alCentimo(grupo.cd),
        pct: parte(grupo.cd),
        est: SUBP_SIN_REGISTRAR,
        _bloq: true,
        _tipo: "grupo",
      }),
    );
  const filas = [...registradas, ...sinRegistrar];
  const suelto = suyo("");
  // Starts from the loose partidas and adds the rows. One cost in text form makes the whole sum
  // text, since a partial sum would look like a real total.
  const sumaCd = alCentimo(filas.reduce((suma, fila) => sumar(suma, fila.cd), suelto.cd));
  const sinSubp = { n: suelto.n, cd: alCentimo(suelto.cd) };

  const activo = expediente.length > 0;
  const porSubp = proyecto.pie_modo === PIE_POR_SUBPRESUPUESTO;
  // The chosen mode isn't enough: it also takes calculation version 2, at least one partida
  // assigned within the expediente, and at least one valid rate. A rate of 0 counts as valid; 1 or
  // more does not.
  const pieMotor =
    porSubp &&
    proyecto.version_calculo === "2" &&
    partidas.some(({ subp }) => texto(subp) !== "" && !propios.has(clave(subp))) &&
    expediente.some(({ gg_pct, ut_pct }) => tasaValida(gg_pct) !== null || tasaValida(ut_pct) !== null);
  const sumaPies = pieMotor && proyecto.pie_redondeo === PIE_REDONDEO_SUMA;
  // Hay pie solo cuando todos tienen su costo.
  const conPie = [...filas, ...(sinSubp.n > 0 ? [sinSubp] : [])].map(g => ({ ...g, cd: numero(g.cd) ?? 0 }));
  // conPie lists the rows first and the loose partidas last, if there are any. Both ways of
  // splitting keep that order in their result.
  const repartir = () => (pieMotor ? pieDeCadaUno(conPie, r, proyecto, sumaPies) : pieGeneral(conPie, r));
  const reparto = activo ? repartir() : null;
  // Loose partidas take the position right after the last row. If there are none, or no split was
  // possible, the lookup gives undefined and the spread adds no footer fields.
  return {
    activo,
    pieModo: porSubp ? PIE_POR_SUBPRESUPUESTO : "Pie general",
    filas: filas.map((fila, i) => ({ ...fila, ...reparto?.pies[i] })),
    sinSubp: { ...sinSubp, ...reparto?.pies[filas.length] },
    cd,
    sumaCd,
    cuadra: cd !== null && typeof sumaCd === "number" && Math.abs(cd - sumaCd) < 0.005,
    pie: reparto?.pie,
    pieFalta: activo && porSubp ? faltaParaElPie(expediente, proyecto) : null,
    pieMotor,
    sumaPies,
    sumaAlternativa: reparto?.sumaAlternativa ?? null,
    propios: subpresupuestosPropios(sesion).map(fila => ({
      ...fila,
      cod: texto(fila.cod),
      desc: texto(fila.desc),
      n: suyo(fila.cod).n,
      cd: 0,
      pct: null,
      est: "OK",
      _propio: true,
    })),
  };
}

/** Partidas y costo directo por la clave del subpresupuesto; "" reúne lo que no tiene ninguno. */
function agrupar(partidas: readonly FilaObra[], r: ResultadoMotor): Map<string, Grupo> {
  const calculadas = porId(r.partidas);
  const grupos = new Map<string, Grupo>();
  for (const partida of partidas) {
    // Titles and other rows carry no cost of their own, so they count neither in n nor in the sum.
    if (partida.tipo !== "Partida") continue;
    const subp = clave(partida.subp);
    let grupo = grupos.get(subp);
    if (!grupo) grupos.set(subp, (grupo = { n: 0, cd: 0 }));
    grupo.n++;
    // Once a partida brings text instead of an amount, the group's cost stays text whatever comes
    // after it, while n goes on counting.
    grupo.cd = sumar(grupo.cd, calculadas.get(partida.id)?.parc);
  }
  return grupos;
}

function codigosRepetidos(filas: readonly FilaObra[]): ReadonlySet<string> {
  const vistos = new Set<string>();
  // Set.add returns the set, so its negation is false and the first sighting is filtered out. From
  // the second on, has is true and the code stays: 001, 002, 002 gives just 002.
  return new Set(filas.map(fila => clave(fila.cod)).filter(cod => vistos.has(cod) || !vistos.add(cod)));
}

/**
 * The order of the checks sets the priority, and the first match is returned. The missing partidas
 * come last, so that notice appears only on a row that is otherwise correct.
 */
function estadoDe(fila: FilaObra, n: number, repetidos: ReadonlySet<string>, proyecto: Proyecto): string {
  const tipo = texto(fila.tipo);
  const formula = texto(fila.formula);
  if (!COD_SUBP.test(texto(fila.cod))) return "Revisar: código de tres dígitos (001)";
  if (repetidos.has(clave(fila.cod))) return "Revisar: código duplicado";
  if (texto(fila.desc) === "") return "Revisar: descripción";
  // Own budgets are listed elsewhere, so a row of another type that reaches this point is still
  // treated as part of the expediente, and the message says what it needs.
  if (tipo !== "" && tipo !== "Expediente") {
    const documento = tipo === TIPO_SUBP_DV ? "deductivo vinculado (DV-01)" : "adicional (AD-01)";
    return `Revisar: indique el documento del ${documento} en la columna Documento: con él, este subpresupuesto es su presupuesto propio`;
  }
  if (formula === "") return "Revisar: indique la fórmula polinómica (F1 a F4)";
  if (!FORMULAS_BASE.includes(formula) && proyecto.diversa !== "Sí")
    return "Revisar: F5 a F8 solo con obras de diversa naturaleza (D.S. 011-79-VC, art. 4; Proyecto)";
  return n === 0 ? "Aviso: sin partidas" : "OK";
}

/**
 * Names the rows without an overhead rate. It can return text while the own rates are already in
 * force: one valid rate is enough for that, and the remaining rows use the general one.
 */
function faltaParaElPie(expediente: readonly FilaObra[], proyecto: Proyecto): string | null {
  if (proyecto.version_calculo !== "2") return "el pie por subpresupuesto requiere la versión de cálculo 2";
  const sinTasa = expediente.filter(fila => numero(fila.gg_pct) === null).map(fila => texto(fila.cod));
  if (sinTasa.length === 0) return null;
  return `registre el GG (% del CD) de ${sinTasa.join(", ")} en Subpresupuestos (o use «Tasas desde el desagregado»)`;
}
