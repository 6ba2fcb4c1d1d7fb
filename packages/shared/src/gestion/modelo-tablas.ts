// Los registros de la gestión de obra: qué campos lleva cada uno, en su orden, y cómo se leen. El orden es parte
// del formato: las huellas del plan se calculan con él.
import { ErrorUsuario } from "../base/errores";
import { type Entrada, elegir, fecha, numero, numeroO, positivo, texto } from "./modelo-lectores";

/**
 * Source of both the runtime list and the TablaG type. A name added here does not compile until
 * NOMBRES_G and CAMPOS_G have an entry for it.
 */
export const TABLAS_G = [
  "frentes",
  "personas",
  "equipos",
  "actividades",
  "restricciones",
  "semanas",
  "compromisos",
  "materiales",
  "almacenes",
  "necesidades",
  "requerimientos",
  "cotizaciones",
  "compras",
  "partes",
  "incidencias",
  "documentos",
  "subcontratos",
] as const;
export type TablaG = (typeof TABLAS_G)[number];

/**
 * The list is widened to unknown only so that includes accepts a value not yet checked; once it
 * passes, the compiler treats it as TablaG.
 */
export const esTablaG = (v: unknown): v is TablaG => (TABLAS_G as readonly unknown[]).includes(v);

/** Cómo se llama cada lista en un mensaje, en una hoja de cálculo y en las pantallas. */
export const NOMBRES_G: Readonly<Record<TablaG, { mensaje: string; hoja: string; pantalla: string }>> = {
  frentes: { mensaje: "Frentes", hoja: "Frentes", pantalla: "Frentes y sectores" },
  personas: { mensaje: "Equipo de obra", hoja: "Personas", pantalla: "Equipo de obra" },
  equipos: { mensaje: "Equipos", hoja: "Equipos", pantalla: "Equipos" },
  actividades: { mensaje: "Actividades", hoja: "Actividades", pantalla: "Actividades" },
  restricciones: { mensaje: "Restricciones", hoja: "Restricciones", pantalla: "Restricciones" },
  semanas: { mensaje: "Planes semanales", hoja: "Semanas", pantalla: "Planes semanales" },
  compromisos: { mensaje: "Compromisos", hoja: "Compromisos", pantalla: "Compromisos" },
  materiales: { mensaje: "Materiales", hoja: "Materiales", pantalla: "Materiales" },
  almacenes: { mensaje: "Almacenes", hoja: "Almacenes", pantalla: "Almacenes" },
  necesidades: { mensaje: "Necesidades", hoja: "Necesidades", pantalla: "Necesidades de material" },
  requerimientos: { mensaje: "Requerimientos", hoja: "Requerimientos", pantalla: "Requerimientos" },
  cotizaciones: { mensaje: "Cotizaciones", hoja: "Cotizaciones", pantalla: "Cotizaciones" },
  compras: { mensaje: "Órdenes de compra", hoja: "Compras", pantalla: "Órdenes de compra" },
  partes: { mensaje: "Partes de campo", hoja: "Partes diarios", pantalla: "Partes de campo" },
  incidencias: { mensaje: "Calidad y seguridad", hoja: "Incidencias", pantalla: "Calidad y seguridad" },
  documentos: { mensaje: "Documentos", hoja: "Documentos", pantalla: "Documentos y planos" },
  subcontratos: { mensaje: "Subcontratos", hoja: "Subcontratos", pantalla: "Subcontratos" },
};

// ——— Clases de campo ———

/** Busca un registro del documento; falla si no existe. */
export type Buscar = (tabla: TablaG, id: string) => Entrada;

/**
 * How a field is read and what a form needs to know about it. V is the type that leer returns, and
 * the record types further down are derived from it.
 */
export interface CampoG<V = unknown> {
  /**
   * Receives the whole record and not just its value, because some fields depend on others: a
   * summary empties several, and an order copies from its quotation. Throws when the value is not
   * acceptable.
   */
  leer(d: Entrada, clave: string, buscar: Buscar): V;
  readonly opciones?: readonly string[];
  /** La lista del registro que nombra. */
  readonly tabla?: TablaG;
  /** Lo pone el programa: no se pide en un formulario. */
  readonly fijo?: true;
  /** Se comprueba antes que los demás. */
  readonly primero?: true;
}

/**
 * Required text: trimmed, not empty and at most 500 characters before trimming.
 */
const corto: CampoG<string> = { leer: (d, clave) => texto(d, clave) };
/**
 * When missing it is read as an empty string, so the field is always present in the record and is
 * never undefined.
 */
const textoOpcional: CampoG<string> = { leer: (d, clave) => texto(d, clave, { opcional: true }) };
const dia: CampoG<string> = { leer: fecha };
/**
 * Greater than zero, from 0.000001 and with up to six decimals. The reader receives the field's
 * own key, so its default key does not come into play.
 */
const cantidad: CampoG<number> = { leer: positivo };
/**
 * Both limits are included. Text holding a number is accepted and converted; an empty or missing
 * value is rejected, since there is no default.
 */
const entre = (minimo: number, maximo: number): CampoG<number> => ({
  leer: (d, clave) => numero(d, clave, minimo, maximo),
});
/**
 * Zero is valid here, unlike in cantidad, which is why a field report can record a day without
 * production.
 */
const importe = entre(0, 1_000_000_000);
/**
 * The type parameter collects the literal options, so the record gets their union instead of a
 * plain string. The same list serves both the form and the reader.
 */
const opcion = <O extends string>(...opciones: O[]): CampoG<O> => ({
  opciones,
  // Compares exactly, after trimming: a difference in case or accents is rejected.
  leer: (d, clave) => elegir(d, clave, opciones),
});
/** El valor con que nace; lo que venga no cuenta. */
const inicial = <V>(valor: V): CampoG<V> => ({ fijo: true, leer: () => valor });

/**
 * Returns the id only after finding the record it names. An optional reference left empty gives an
 * empty string without looking anything up.
 */
export function leerReferencia(d: Entrada, clave: string, tabla: TablaG, buscar: Buscar, opcional = false) {
  const id = texto(d, clave, { opcional });
  // Looking up the record also proves that it exists, because buscar throws otherwise. Of the
  // lists defined here only activities have resumen, so for the others this is just the existence
  // check.
  if (id !== "" && buscar(tabla, id).resumen === true) {
    throw new ErrorUsuario("Seleccione una tarea; los resúmenes EDT no registran producción ni materiales.");
  }
  return id;
}
/**
 * Keeps tabla next to the reader so that whoever shows the field knows which list to choose from.
 */
const referencia = (tabla: TablaG, opcional = false): CampoG<string> => ({
  tabla,
  leer: (d, clave, buscar) => leerReferencia(d, clave, tabla, buscar, opcional),
});

// ——— Lo propio de las actividades ———

const esResumen = (d: Entrada): boolean => d.resumen === true;

/** Un resumen no lleva este dato: sale de sus hijos. */
const deTarea = <V>(campo: CampoG<V>, enResumen: V): CampoG<V> => ({
  ...campo,
  // In a summary the received value is ignored without being checked, so even an invalid one is
  // replaced by enResumen. In a task the original reader decides, and the spread keeps its other
  // properties.
  leer: (d, clave, buscar) => (esResumen(d) ? enResumen : campo.leer(d, clave, buscar)),
});
/**
 * Unlike with deTarea, a summary may keep this reference: it can be left empty, but if it is
 * filled in, the record must exist. In a task it is required.
 */
const deTareaOpcionalEnResumen = (tabla: TablaG): CampoG<string> => ({
  tabla,
  leer: (d, clave, buscar) => leerReferencia(d, clave, tabla, buscar, esResumen(d)),
});
const codigoActividad: CampoG<string> = {
  leer(d, clave) {
    const codigo = texto(d, clave);
    // Without Unicode classes, \w covers only unaccented letters, digits and underscore, so
    // "EXC-01.2" passes while "CAÑ-1" or a code with inner spaces does not.
    if (!/^[\w.-]+$/.test(codigo)) {
      throw new ErrorUsuario("El código de actividad admite letras, números, punto, guion y guion bajo.");
    }
    return codigo;
  },
};
const restante: CampoG<number | ""> = {
  // A value that is given always wins. When missing, a task at 100 % has 0 left, and any other
  // keeps an empty string, meaning that the remaining duration is unknown and not zero.
  leer: (d, clave) => numeroO(d, clave, 0, 1500, Number(d.avanceDuracion) === 100 ? 0 : ""),
};

/** Lo que la orden toma de la cotización elegida, aunque se pida otra cosa. */
const deCotizacion = <V>(): CampoG<V> => ({
  fijo: true,
  // Looks in the quotation for the field with the same key as in the order, so both lists must use
  // the same name for it. The type is stated at each use because the value comes from the document
  // untyped and is not read again here.
  leer: (d, clave, buscar) => buscar("cotizaciones", texto(d, "cotizacion"))[clave] as V,
});

// ——— Los campos de cada lista ———

const ESTADOS_PLAN = inicial<"Borrador" | "Comprometida" | "Cerrada">("Borrador");

/**
 * Uses satisfies and not a type annotation: the compiler checks that each list is present with
 * valid fields, yet keeps the exact type of each one, from which RegistroG is built. An annotation
 * would reduce them all to unknown. A field added here is at once part of its record type, and for
 * activities it must also be given a value in ACTIVIDAD_VACIA.
 */
export const CAMPOS_G = {
  frentes: { codigo: corto, nombre: corto, sector: textoOpcional },
  personas: {
    nombre: corto,
    especialidad: textoOpcional,
    funcion: opcion(
      "Residente",
      "Asistente",
      "Capataz",
      "Almacenero",
      "Logística",
      "Supervisor",
      "Administración",
    ),
  },
  equipos: {
    codigo: corto,
    nombre: corto,
    estado: opcion("Disponible", "Mantenimiento", "Fuera de servicio"),
    observacion: textoOpcional,
  },
  actividades: {
    codigo: codigoActividad,
    nombre: corto,
    frente: deTareaOpcionalEnResumen("frentes"),
    partida: deTarea(textoOpcional, ""),
    responsable: deTareaOpcionalEnResumen("personas"),
    cantidad: deTarea(cantidad, 0),
    unidad: deTarea(corto, ""),
    duracion: { ...entre(0, 1500), primero: true },
    desde: dia,
    // El hito final de un cronograma puede depender de cientos de tareas.
    predecesoras: { leer: (d, clave) => texto(d, clave, { opcional: true, max: 10_000 }) } as CampoG<string>,
    sinRestriccion: { leer: (d, clave) => d[clave] === true } as CampoG<boolean>,
    projectUID: { leer: (d, clave) => numeroO(d, clave, 0, 2_147_483_647, "") } as CampoG<number | "">,
    resumen: { leer: esResumen } as CampoG<boolean>,
    padre: textoOpcional,
    orden: { leer: (d, clave) => numeroO(d, clave, 0, 10_000, 0) } as CampoG<number>,
    minutoInicio: { leer: (d, clave) => numeroO(d, clave, 0, 960, 0) } as CampoG<number>,
    inicioReal: textoOpcional,
    finReal: textoOpcional,
    avanceDuracion: { leer: (d, clave) => numeroO(d, clave, 0, 100, 0) } as CampoG<number>,
    restante,
  },
  restricciones: {
    actividad: referencia("actividades"),
    tipo: opcion(
      "Material",
      "Información",
      "Permiso",
      "Predecesora",
      "Personal",
      "Equipo",
      "Calidad",
      "Seguridad",
    ),
    detalle: corto,
    responsable: referencia("personas"),
    hasta: dia,
    estado: inicial<"Abierta" | "Liberada">("Abierta"),
    evidencia: inicial<string>(""),
  },
  semanas: { nombre: corto, inicio: dia, estado: ESTADOS_PLAN },
  compromisos: {
    semana: referencia("semanas"),
    actividad: referencia("actividades"),
    cantidad,
    responsable: referencia("personas"),
    hasta: dia,
    criterio: corto,
    aceptacion: corto,
    causa: inicial<string>(""),
    accion: inicial<string>(""),
  },
  materiales: { codigo: corto, nombre: corto, unidad: corto, minimo: importe },
  almacenes: { codigo: corto, nombre: corto, ubicacion: textoOpcional },
  necesidades: {
    actividad: referencia("actividades"),
    material: referencia("materiales"),
    almacen: referencia("almacenes"),
    cantidad,
    hasta: dia,
  },
  requerimientos: {
    actividad: referencia("actividades"),
    material: referencia("materiales"),
    almacen: referencia("almacenes"),
    cantidad,
    hasta: dia,
    responsable: referencia("personas"),
    estado: inicial<"Borrador" | "Aprobado">("Borrador"),
  },
  cotizaciones: {
    requerimiento: referencia("requerimientos"),
    proveedor: corto,
    precio: importe,
    hasta: dia,
    documento: corto,
  },
  compras: {
    cotizacion: referencia("cotizaciones"),
    requerimiento: deCotizacion<string>(),
    proveedor: deCotizacion<string>(),
    cantidad,
    precio: deCotizacion<number>(),
    hasta: deCotizacion<string>(),
    documento: corto,
    estado: inicial<"Borrador" | "Aprobada">("Borrador"),
  },
  partes: {
    actividad: referencia("actividades"),
    compromiso: referencia("compromisos", true),
    fecha: dia,
    cantidad: importe,
    horas: entre(0, 10_000),
    equipo: referencia("equipos", true),
    horasEquipo: entre(0, 24),
    responsable: referencia("personas"),
    evidencia: corto,
    estado: inicial<"Borrador" | "Confirmado" | "Anulado">("Borrador"),
    avanceExportado: inicial<boolean>(false),
  },
  incidencias: {
    actividad: referencia("actividades"),
    tipo: opcion("Calidad", "Seguridad", "Consulta", "Incidencia", "Liberación"),
    detalle: corto,
    responsable: referencia("personas"),
    hasta: dia,
    estado: inicial<"Abierta" | "Cerrada">("Abierta"),
    evidencia: inicial<string>(""),
  },
  documentos: {
    codigo: corto,
    nombre: corto,
    revision: corto,
    actividad: referencia("actividades", true),
    fecha: dia,
    referencia: corto,
    estado: opcion("Vigente", "Superado", "En revisión"),
  },
  subcontratos: {
    codigo: corto,
    proveedor: corto,
    actividad: referencia("actividades"),
    unidad: corto,
    cantidad,
    precio: importe,
    avance: importe,
    pagado: importe,
    retencionPct: { leer: (d, clave) => numeroO(d, clave, 0, 50, undefined) } as CampoG<number | undefined>,
    documento: corto,
  },
} satisfies Readonly<Record<TablaG, Readonly<Record<string, CampoG>>>>;

// ——— Los tipos que salen de ahí ———

/** Lo que las operaciones agregan a un registro ya creado. */
interface Posteriores {
  /**
   * These fields are not read from the input; operations write them afterwards, so a freshly
   * created record lacks them and code must allow for undefined.
   */
  restricciones: { fechaCierre: string };
  semanas: {
    fechaCompromiso: string;
    autor: string;
    fechaCierre: string;
    /**
     * Null is a stored result, a week with nothing to measure, and differs from the field being
     * absent.
     */
    ppc: number | null;
    reabiertaEn: string;
    reabiertaPor: string;
  };
  requerimientos: { autor: string };
  compras: { autor: string };
  incidencias: { fechaCierre: string };
  partes: {
    autor: string;
    confirmadoEn: string;
    /**
     * Missing, null and an empty string all mean that there is no correction, and cantidadParte
     * then uses the original quantity. A 0 is a real correction and leaves the report without
     * production.
     */
    cantidadCorregida: number | "" | null;
    motivoCorreccion: string;
    evidenciaCorreccion: string;
    corregidoPor: string;
    corregidoEn: string;
    motivoAnulacion: string;
    anuladoPor: string;
    anuladoEn: string;
    avanceRetirado: string;
    avanceId: string;
    /** Lo que se envió a Avances, en JSON, y su huella. */
    avanceDatos: string;
    avanceHuella: string;
    reconciliadoEn: string;
    reconciliadoPor: string;
    avanceAnterior: string;
    desvinculadoEn: string;
    desvinculadoPor: string;
    motivoDesvinculo: string;
    /** De documentos antiguos: la referencia del avance en Avances. */
    referenciaAvance: string;
  };
}

/**
 * Extracts what the reader returns: string for corto, or the union of its options for a field made
 * with opcion.
 */
type ValorDe<C> = C extends CampoG<infer V> ? V : never;
/**
 * One property for each field of the list, with the type its reader gives. None is optional,
 * because reading a record goes through them all; a value that may be absent says so in its own
 * type, as retencionPct does with undefined.
 */
type Leidos<T extends TablaG> = {
  readonly [K in keyof (typeof CAMPOS_G)[T]]: ValorDe<(typeof CAMPOS_G)[T][K]>;
};
/**
 * Makes the later fields optional. For a list without any it gives unknown, which adds nothing
 * when intersected with the rest of the record.
 */
type Agregados<T extends TablaG> = T extends keyof Posteriores
  ? { readonly [K in keyof Posteriores[T]]?: Posteriores[T][K] }
  : unknown;

/**
 * The condition looks redundant but makes the type distribute over the lists: without an argument,
 * RegistroG is the union of the complete records, and not a single one mixing the fields of all of
 * them.
 */
export type RegistroG<T extends TablaG = TablaG> = T extends TablaG
  ? { readonly id: string } & Leidos<T> & Agregados<T>
  : never;
export type ActividadGestion = RegistroG<"actividades">;
export type ParteGestion = RegistroG<"partes">;

/**
 * Starting point with each field at its neutral value. It would not pass the readers as it is,
 * since the code, the name and the start date are required. Its type forces a value for each new
 * activity field, and the empty strings in projectUID and restante mean no data, as when they are
 * read.
 */
export const ACTIVIDAD_VACIA: ActividadGestion = {
  id: "",
  codigo: "",
  nombre: "",
  frente: "",
  partida: "",
  responsable: "",
  cantidad: 0,
  unidad: "",
  duracion: 0,
  desde: "",
  predecesoras: "",
  sinRestriccion: false,
  projectUID: "",
  resumen: false,
  padre: "",
  orden: 0,
  minutoInicio: 0,
  inicioReal: "",
  finReal: "",
  avanceDuracion: 0,
  restante: "",
};
