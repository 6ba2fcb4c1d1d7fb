// La ayuda bajo cada campo del formulario guiado.

import type { DefCampo } from "@marevia/shared/catalogo";

/**
 * Table name first, then field key, then the text. Both levels are plain strings, so the compiler
 * does not catch a misspelt key.
 */
type Ayudas = Readonly<Record<string, Readonly<Record<string, string>>>>;

/**
 * Keys must match the table names and catalogue field keys exactly: a wrong one raises no error,
 * and the field falls back to the generic text or shows no help. These texts calculate nothing,
 * yet several describe behaviour that lives elsewhere, such as the 8 hours assumed when jor is
 * empty or freight being added to the price, so they must change together with it. Percent fields
 * ask for whole numbers, 5 for 5%, because the form shows a stored 0.07 as 7. Signs differ by
 * table: "avances" admits a negative correction, while "modificaciones" wants a positive quantity
 * and lets the type decide.
 */
const AYUDA_CAMPOS: Ayudas = {
  recursos: {
    cod: "Un código que no se repita en esta obra. Ejemplo de formato: MAT-001.",
    desc: "Nombre que permita reconocer el recurso. Ejemplo: Cemento Portland tipo I.",
    tipo: "Elija si se trata de material, mano de obra, equipo o subcontrato.",
    und: "Unidad del precio: por ejemplo bolsa, kg, m³, hh o hm. Herramientas como porcentaje: %MO.",
    precio: "Precio por una unidad, sin IGV. Use su cotización; no se propone un precio de mercado.",
    iu: "Código del índice que corresponde al recurso. Puede completarlo después; revise la base y la fuente.",
    sust: "Proveedor, fecha o referencia de cotización. Después puede adjuntar el documento con Sustentos.",
    fuente: "De dónde sale el precio. Ejemplo: proforma del proveedor.",
    flete: "Se suma al precio que sale de las cotizaciones.",
    regla: "Manual: el precio que escribió arriba. Los demás lo toman de Cotizaciones.",
    cat_mo: "Solo para mano de obra. Enlaza el recurso con su costo por hora.",
    suministro_dias: "Días desde el pedido hasta tenerlo en obra.",
  },
  avances: {
    ref: "Referencia única de esta medición. Ejemplo de formato: AV-001.",
    fecha: "Fecha en que se ejecutó el trabajo; no necesariamente la fecha de hoy.",
    par: "Seleccione la partida del contrato. Compruebe descripción y unidad antes de registrar.",
    cant: "Cantidad de ESTA medición, no el acumulado ni todo el metrado presupuestado. Una corrección negativa necesita sustento.",
    resp: "Persona responsable de revisar o registrar la medición.",
    doc: "Planilla, parte o documento que sustenta la cantidad. No vuelva a registrar un parte ya enviado a Avances.",
  },
  partidas: {
    item: "Número en el presupuesto. Ejemplo: 02.03.01.",
    tipo: "Un título agrupa; una partida lleva metrado y precio.",
    cod: "Un código que no se repita. Enlaza la partida con su APU y sus metrados.",
    und: "Unidad del metrado: m², m³, kg, und o glb.",
    rend: "Cuánto avanza la cuadrilla en un día. Ejemplo: 80 m² de losa.",
    jor: "Horas de trabajo por día. Vacío: 8.",
    metd: "La cantidad total, si no la calcula en una hoja de metrados.",
    esp: "Con ella se divide la obra en subpresupuestos.",
    subp: "Solo si la obra está dividida en subpresupuestos.",
    cod_norma: "El de la norma técnica de metrados. Ejemplo: OE.2.1.",
    rend_eq: "Solo si el equipo rinde distinto que la mano de obra.",
  },
  apu: {
    met: "Cantidad para materiales, Cuadrilla para horas (hh, hm) y % MO para herramientas.",
    cant: "Cuánto del recurso entra en una unidad de la partida.",
    cuad: "Cuántos trabajan a la vez. Con 0.5, uno a medio tiempo.",
    pct: "Escriba 3 para 3%. Se aplica al costo de la mano de obra.",
    desp: "Aumenta la cantidad. Escriba 5 para 5%.",
  },
  metrados: {
    ref: "Referencia única de esta medida. Ejemplo de formato: MT-001.",
    elem: "Qué se mide y dónde. Ejemplo: Columna C-1, eje A-3.",
    metodo: "Según el método se piden solo las medidas que hacen falta.",
    veces: "Cuántos elementos iguales hay.",
    cdir: "La cantidad ya medida, en la unidad de la partida.",
    peso: "Peso por metro de la barra.",
    oper: "Use Resta para descontar vanos y vacíos.",
    sust: "Lámina del plano de donde sale la medida.",
  },
  contrato: {
    cbase: "Cantidad del contrato firmado. La partida que nace de un adicional empieza en 0.",
    pu: "Precio unitario del contrato, sin IGV.",
    origen: "Adicional solo para partidas nuevas creadas por una modificación.",
    doc: "Contrato, resolución o acta que la aprueba.",
    subp: "En una obra dividida en subpresupuestos, el suyo: sin él queda fuera de todos, y de sus hojas.",
    estado: "Solo lo aprobado entra en las valorizaciones.",
  },
  modificaciones: {
    par: "Una que ya esté en el contrato. La partida nueva de un adicional se crea en Subpresupuestos, con «Nuevo presupuesto adicional».",
    cant: "Escríbala en positivo: el tipo decide si suma o resta.",
    doc: "Su código en «Documentos de modificación», como AD-01 o DV-01. Puede completarlo después.",
    motivo: "Por qué cambia la cantidad, como lo dirá el expediente.",
  },
};

/**
 * A specific text wins over the generic one for the field's kind. The fecha field of "avances"
 * therefore explains that it is the day the work was done, while a date field without its own
 * entry gets the general advice to check day, month and year. A percent field without an entry
 * gets the 10 for 10% example, and other kinds give undefined. An unknown table is no error: the
 * optional access yields undefined and the kind still decides. Because ?? is used, an entry set to
 * an empty string would be returned as it is and would suppress the generic text.
 */
export const ayudaCampo = (tabla: string, { key, kind }: DefCampo): string | undefined =>
  AYUDA_CAMPOS[tabla]?.[key] ??
  (kind === "date"
    ? "Fecha del hecho o documento; verifique día, mes y año."
    : kind === "pct"
      ? "Escriba 10 para 10%."
      : undefined);
