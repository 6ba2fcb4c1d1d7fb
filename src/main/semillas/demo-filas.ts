// De los datos de la Demo, escritos para leerse, a las filas de cada tabla de la obra.

import type { NombreTabla } from "@marevia/shared/catalogo";
import { AVANCES } from "../../../datos/demo/avances";
import { COSTOS } from "../../../datos/demo/costos";
import { CUADERNO, ENSAYOS } from "../../../datos/demo/cuaderno";
import { MONOMIOS } from "../../../datos/demo/formula";
import { METRADOS } from "../../../datos/demo/metrados";
import { PROGRAMA } from "../../../datos/demo/programa";
import { PROYECTO } from "../../../datos/demo/proyecto";
import { COTIZACIONES, EQUIPOS, MANO_DE_OBRA, MATERIALES } from "../../../datos/demo/recursos";
import { SUBPRESUPUESTOS } from "../../../datos/demo/subpresupuestos";
import { esTitulo, type Partida, type Registro } from "../../../datos/demo/tipos";
import type { ObraSesion } from "../db/sesion";
import { operarSustento } from "../servicios/ejecucion/sustentos-operar";

/** Depende solo del lugar de la fila: la Demo sale igual en cada construcción. */
const idDemo = (tabla: NombreTabla, lugar: number): string => `demo-${tabla}-${lugar}`;
/**
 * Places count from 1, so the third row of costos gets demo-costos-3 and ord 3. Moving a row in
 * the data therefore changes its id.
 */
export const enOrden = <T extends NombreTabla>(tabla: T, filas: readonly Registro<T>[]) =>
  filas.map((fila, i) => ({ ...fila, id: idDemo(tabla, i + 1), ord: i + 1 }));

/**
 * Numbers are padded to three digits: the seventh measurement is M-007.
 */
const conReferencia = <F extends object>(prefijo: string, filas: readonly F[]): (F & { ref: string })[] =>
  filas.map((fila, i) => ({ ...fila, ref: `${prefijo}-${String(i + 1).padStart(3, "0")}` }));

// ——— Recursos ———

const HERRAMIENTAS = { cod: "EQ-HER", desc: "Herramientas manuales", tipo: "Equipo", und: "%MO", iu: "37" };
/**
 * A fraction, not a percentage: 3% of labour.
 */
const PARTE_HERRAMIENTAS = 0.03;
const DE_EJEMPLO = { fecha_precio: PROYECTO.fecha_ppto, fuente: "Precio de ejemplo" };

/**
 * Joins the three catalogues so that data can cite resources by name. Were a name in two of them,
 * the later catalogue would win.
 */
const POR_NOMBRE = new Map<string, { readonly cod: string }>(
  [MANO_DE_OBRA, EQUIPOS, MATERIALES].flatMap(grupo => Object.entries(grupo)),
);
/**
 * An unknown name fails here at once, which stops a misspelt resource from reaching a table
 * without its code.
 */
const codigoDe = (nombre: string): string => POR_NOMBRE.get(nombre)!.cod;

/** Sin el precio de la mano de obra ni el de los materiales cotizados, que calcula la obra. */
export const recursos = (): Registro<"recursos">[] => [
  ...Object.values(MANO_DE_OBRA).map(fila => ({ ...fila, tipo: "Mano de obra", und: "hh", iu: "47" })),
  ...Object.values(MATERIALES).map(fila => ({
    ...fila,
    tipo: "Material",
    ...(fila.precio === undefined ? { regla: "Menor cotización" } : DE_EJEMPLO),
  })),
  ...Object.values(EQUIPOS).map(fila => ({ ...fila, ...DE_EJEMPLO, tipo: "Equipo", und: "hm" })),
  HERRAMIENTAS,
];

/**
 * Prices match suppliers by position: the second price of a resource belongs to proveedores[1].
 * Each price becomes its own row.
 */
export const cotizaciones = (): Registro<"cotizaciones">[] =>
  COTIZACIONES.flatMap(({ proveedores, precios }) =>
    Object.entries(precios).flatMap(([nombre, ofrecidos]) =>
      ofrecidos.map((precio, i) => ({
        rec: codigoDe(nombre),
        proveedor: proveedores[i],
        fecha: PROYECTO.fecha_ppto,
        precio,
        sust: "Proforma de ejemplo",
      })),
    ),
  );

// ——— Presupuesto ———

const FORMULA = "F1";

/**
 * The chapters are taken out because they become rows of another table.
 */
export const subpresupuestos = (): Registro<"subpresupuestos">[] =>
  SUBPRESUPUESTOS.map(({ capitulos: _, ...fila }) => ({ ...fila, tipo: "Expediente", formula: FORMULA }));

/**
 * One flat list in data order, which partidas needs to know the title each row falls under.
 */
const CAPITULOS = SUBPRESUPUESTOS.flatMap(({ cod: subp, capitulos }) =>
  Object.entries(capitulos).map(([item, fila]) => ({ item, subp, fila })),
);

/** El código de una partida es su ítem. */
export function partidas(): Registro<"partidas">[] {
  // Carries the norm of the latest title down to the partidas that follow it. A title without one
  // clears it, so nothing is inherited from an earlier chapter.
  let norma: string | undefined;
  return CAPITULOS.map(({ item, subp, fila }) => {
    if (esTitulo(fila)) {
      ({ norma } = fila);
      return { item, subp, tipo: "Título", desc: fila.titulo, esp: fila.esp };
    }
    const { desc, und, rend, metrado } = fila;
    return {
      item,
      subp,
      tipo: "Partida",
      cod: item,
      desc,
      und,
      rend,
      jor: 8,
      metd: metrado,
      cod_norma: norma,
    };
  });
}

export const apu = (): Registro<"apu">[] =>
  CAPITULOS.flatMap(({ item, fila }) => (esTitulo(fila) ? [] : analisis(item, fila)));

/**
 * Crew entries are entered by crew size and materials by quantity; the tools row closes each
 * analysis as a share of labour. A crew may mix workers and equipment, since codes are looked up
 * by name in all the catalogues. The additional works use it too.
 */
export const analisis = (par: string, { cuadrilla, materiales = {} }: Partida): Registro<"apu">[] => [
  ...Object.entries(cuadrilla).map(([nombre, cuad]) => ({
    par,
    rec: codigoDe(nombre),
    met: "Cuadrilla",
    cuad,
  })),
  ...Object.entries(materiales).map(([nombre, cant]) => ({
    par,
    rec: codigoDe(nombre),
    met: "Cantidad",
    cant,
  })),
  { par, rec: HERRAMIENTAS.cod, met: "% MO", pct: PARTE_HERRAMIENTAS },
];

export function metrados(): Registro<"metrados">[] {
  const lista: Registro<"metrados">[] = [];
  for (const [par, { lamina: sust, filas }] of Object.entries(METRADOS))
    for (const fila of filas) {
      // A loose measurement is one row; anything with inner filas becomes a group row followed by
      // its members.
      if (!("filas" in fila)) {
        lista.push({ ...fila, par, sust });
        continue;
      }
      const { grupo: elem, veces, sector } = fila;
      lista.push({ tipo: "Grupo", elem, veces, sector, par, sust });
      // Once the group is pushed, the list's length is its place, and so the id enOrden gives it.
      // After two loose rows, the group is demo-metrados-3. This holds only while the rows are
      // saved in this same order.
      const grupo = idDemo("metrados", lista.length);
      lista.push(...fila.filas.map(medida => ({ ...medida, par, sust, grupo })));
    }
  // References are assigned at the end, so group rows take a number as well.
  return conReferencia("M", lista);
}

/**
 * Indices listed together share the number of their monomial, counted from 1.
 */
export const polinomica = (): Registro<"polinomica">[] =>
  MONOMIOS.flatMap((indices, i) => indices.map(iu => ({ iu, mono: i + 1, formula: FORMULA })));

// ——— Ejecución ———

export const programa = (): Registro<"programa">[] =>
  Object.entries(PROGRAMA).map(([par, [desde, hasta]]) => ({ par, ini: desde, dur: hasta - desde + 1 }));

/**
 * Each partida in a progress entry is a row, and the AV numbering runs on across entries.
 */
export const avances = (): Registro<"avances">[] =>
  conReferencia(
    "AV",
    AVANCES.flatMap(({ fecha, planilla, asiento, partidas }) =>
      Object.entries(partidas).map(([par, cant]) => ({
        fecha,
        par,
        cant,
        estado: "Aprobado",
        resp: "Residente",
        doc: planilla,
        asiento,
      })),
    ),
  );

/** Lo que se ejecutó completo se midió igual que en el presupuesto. */
export function sustentarAvances(sesion: ObraSesion): void {
  // Needs the contract and the progress already saved, since both are read from the session.
  const contratado = new Map(sesion.db.listado("contrato").map(({ cod, cbase }) => [cod, cbase]));
  // Kept outside the loop so that ids stay unique across progress records.
  let n = 0;
  for (const { id: reg, par, cant } of sesion.db.listado("avances")) {
    const planilla = METRADOS[par ?? ""];
    // Partial progress is skipped: the budget's measurements would not add up to its quantity.
    if (!planilla || cant !== contratado.get(par)) continue;
    // Only loose measurements are copied; groups and their members stay out.
    const medidas = planilla.filas.filter(fila => !("filas" in fila));
    const filas = medidas.map(fila => ({
      ...fila,
      id: idDemo("planilla_avance", ++n),
      sust: planilla.lamina,
    }));
    operarSustento(sesion, { op: "guardar", amb: "avance", reg, filas });
  }
}

/**
 * The entry's own fields may replace the default estado, but not the fields set after it. The
 * second entry gets CDI-002 and asiento 2.
 */
export const bitacora = (): Registro<"bitacora">[] =>
  conReferencia("CDI", CUADERNO).map((asiento, i) => ({
    estado: "Cerrado",
    ...asiento,
    asiento: i + 1,
    fecha_asiento: asiento.fecha,
    estado_cdi: "Enviado",
  }));

export const ensayos = (): Registro<"ensayos">[] => conReferencia("CC", ENSAYOS);

export const costos = (): Registro<"costos">[] => conReferencia("CO", COSTOS);
