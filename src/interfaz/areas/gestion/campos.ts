// Los formularios de la gestión de obra: qué pide cada uno y qué se comprueba antes de enviarlo.

import { esRegistro } from "@marevia/shared/base/leer";
import { type DocumentoGestion, deId, porId, type TipoMovimiento } from "@marevia/shared/gestion/modelo";
import { porOrdenar, recibido } from "@marevia/shared/gestion/modelo-almacen";
import { porHacer } from "@marevia/shared/gestion/modelo-partes";
import { CAMPOS_G, type CampoG, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { opcionesMovimiento, opcionesReserva } from "./rotulos";
import { dondeSeAgrega } from "./titulos";

export type ValoresRegistro = Readonly<Record<string, unknown>>;

export interface CampoRegistro {
  /** La clave del dato en la operación. */
  k: string;
  /** El rótulo. */
  l: string;
  /** Por defecto, un texto de una línea. */
  t?: "text" | "number" | "date" | "textarea" | "checkbox";
  /** Se elige un registro de esta lista. */
  ref?: TablaG;
  /** De los de la lista, los que se admiten con lo que ya dice el formulario. */
  sirve?: (g: DocumentoGestion, id: string, valores: ValoresRegistro) => boolean;
  /** Se elige una partida del contrato. */
  contrato?: true;
  /** Se escriben dependencias de otras actividades. */
  enlaces?: true;
  /** Se elige uno de estos textos. */
  op?: readonly string[];
  /** Se elige entre lo que la pantalla halló. */
  opciones?: readonly { v: string; l: string }[];
  opcional?: boolean;
  /** Lo que se responde a un cero, donde no dice nada. */
  sinCero?: string;
  /** Suele ser cero y nace así; otra cifra que nadie escribió no lo es. */
  desdeCero?: true;
  /** Lo que guarda una casilla marcada. */
  valor?: string;
}

export const campoRegistro = (k: string, l: string, resto: Omit<CampoRegistro, "k" | "l"> = {}) =>
  ({ k, l, ...resto }) satisfies CampoRegistro;

const texto = campoRegistro;
const opcional = (k: string, l: string) => campoRegistro(k, l, { opcional: true });
const largo = (k: string, l: string) => campoRegistro(k, l, { t: "textarea" });
const cifra = (k: string, l: string) => campoRegistro(k, l, { t: "number" });
const desdeCero = (k: string, l: string) => campoRegistro(k, l, { t: "number", desdeCero: true });
const dia = (k: string, l: string) => campoRegistro(k, l, { t: "date" });
const de = (ref: TablaG, k: string, l: string, resto: Partial<CampoRegistro> = {}) =>
  campoRegistro(k, l, { ref, ...resto });
/** Los textos admitidos son los del modelo. */
const entre = (tabla: TablaG, k: string, l: string) => {
  const { opciones } = (CAMPOS_G[tabla] as Readonly<Record<string, CampoG>>)[k]!;
  return campoRegistro(k, l, { op: opciones });
};

const CAMPO_ACTIVIDAD = de("actividades", "actividad", "Actividad");
const CAMPO_RESPONSABLE = de("personas", "responsable", "Responsable");
const CAMPO_CANTIDAD = campoRegistro("cantidad", "Cantidad", {
  t: "number",
  sinCero: "Escriba en «Cantidad» un número mayor que cero.",
});
/** Sin alcance: quizás otras actividades ya toman toda su partida. */
export const faltaAlcance = (rotulo: string): string =>
  `Escriba en «${rotulo}» cuánto hace esta actividad. Si otras ya toman toda la partida, réstelo de ellas; si no avanza la partida, como un curado, quite su código y mídala en su propia unidad.`;
const CAMPO_HASTA = dia("hasta", "Fecha necesaria / límite");
const CAMPO_MATERIAL = de("materiales", "material", "Material");
const CAMPO_ALMACEN = de("almacenes", "almacen", "Almacén");
const CAMPO_DOCUMENTO = texto("documento", "Documento / sustento");

const CODIGO = texto("codigo", "Código");
const NOMBRE = texto("nombre", "Nombre");
const UNIDAD = texto("unidad", "Unidad");
const FECHA = dia("fecha", "Fecha");

const ACTIVIDAD_POR_HACER = de("actividades", "actividad", "Actividad", {
  sirve(g, id) {
    const actividad = porId(g.actividades).get(id)!;
    return actividad.cantidad === 0 || porHacer(g, actividad) > 0;
  },
});
const COMPROMISO_ABIERTO = de("compromisos", "compromiso", "Compromiso semanal", {
  opcional: true,
  sirve(g, id, { actividad }) {
    const compromiso = porId(g.compromisos).get(id)!;
    const { estado } = porId(g.semanas).get(compromiso.semana)!;
    return estado === "Comprometida" && (!actividad || compromiso.actividad === actividad);
  },
});
/** La de un pedido que ya se ordenó entero no se puede comprar. */
const COTIZACION_POR_ORDENAR = de("cotizaciones", "cotizacion", "Cotización seleccionada", {
  sirve: (g, id) =>
    porOrdenar(g, porId(g.requerimientos).get(porId(g.cotizaciones).get(id)!.requerimiento)!) > 0,
});
const ORDEN_POR_RECIBIR = de("compras", "compra", "Orden aprobada", {
  sirve(g, id) {
    const { estado, cantidad } = porId(g.compras).get(id)!;
    return estado === "Aprobada" && recibido(g, id) < cantidad;
  },
});

export const CAMPOS_RESERVA = [CAMPO_ACTIVIDAD, CAMPO_MATERIAL, CAMPO_ALMACEN, CAMPO_CANTIDAD];
const CAMPOS_NECESIDAD = [...CAMPOS_RESERVA, CAMPO_HASTA];

export const CAMPOS_COLECCION: Readonly<Record<TablaG, readonly CampoRegistro[]>> = {
  frentes: [CODIGO, NOMBRE, opcional("sector", "Sector / ubicación")],
  personas: [
    NOMBRE,
    opcional("especialidad", "Especialidad"),
    entre("personas", "funcion", "Función en obra"),
  ],
  equipos: [
    CODIGO,
    texto("nombre", "Equipo"),
    entre("equipos", "estado", "Disponibilidad"),
    opcional("observacion", "Observación"),
  ],
  actividades: [
    CODIGO,
    texto("nombre", "Actividad"),
    de("frentes", "frente", "Frente"),
    campoRegistro("partida", "Código de partida del contrato", { opcional: true, contrato: true }),
    CAMPO_RESPONSABLE,
    { ...CAMPO_CANTIDAD, sinCero: faltaAlcance("Cantidad") },
    UNIDAD,
    cifra("duracion", "Duración (días laborables; 0 = hito)"),
    dia("desde", "No iniciar antes de"),
    campoRegistro("predecesoras", "Dependencias: A01:FC+2d, A02:CC-4h", { opcional: true, enlaces: true }),
  ],
  restricciones: [
    CAMPO_ACTIVIDAD,
    entre("restricciones", "tipo", "Tipo"),
    largo("detalle", "Restricción"),
    CAMPO_RESPONSABLE,
    CAMPO_HASTA,
  ],
  semanas: [texto("nombre", "Nombre del plan"), dia("inicio", "Primer día de la semana")],
  compromisos: [
    de("semanas", "semana", "Plan semanal"),
    ACTIVIDAD_POR_HACER,
    CAMPO_CANTIDAD,
    CAMPO_RESPONSABLE,
    dia("hasta", "Fecha prometida"),
    largo("criterio", "Criterio verificable de cumplimiento"),
    texto("aceptacion", "Sustento de aceptación del responsable"),
  ],
  materiales: [
    texto("codigo", "Código de recurso"),
    texto("nombre", "Material"),
    texto("unidad", "Unidad base"),
    desdeCero("minimo", "Existencia mínima de referencia"),
  ],
  almacenes: [CODIGO, texto("nombre", "Almacén"), opcional("ubicacion", "Ubicación")],
  necesidades: CAMPOS_NECESIDAD,
  requerimientos: [...CAMPOS_NECESIDAD, CAMPO_RESPONSABLE],
  cotizaciones: [
    de("requerimientos", "requerimiento", "Requerimiento"),
    texto("proveedor", "Proveedor"),
    cifra("precio", "Precio por unidad sin IGV"),
    CAMPO_HASTA,
    CAMPO_DOCUMENTO,
  ],
  compras: [COTIZACION_POR_ORDENAR, CAMPO_CANTIDAD, CAMPO_DOCUMENTO],
  partes: [
    CAMPO_ACTIVIDAD,
    COMPROMISO_ABIERTO,
    dia("fecha", "Fecha de ejecución"),
    cifra("cantidad", "Cantidad"),
    cifra("horas", "Horas-persona totales"),
    de("equipos", "equipo", "Equipo utilizado", { opcional: true }),
    desdeCero("horasEquipo", "Horas de equipo"),
    CAMPO_RESPONSABLE,
    largo("evidencia", "Sustento / observaciones de campo"),
  ],
  incidencias: [
    CAMPO_ACTIVIDAD,
    entre("incidencias", "tipo", "Control"),
    largo("detalle", "Hallazgo / consulta"),
    CAMPO_RESPONSABLE,
    CAMPO_HASTA,
  ],
  documentos: [
    texto("codigo", "Código documental"),
    texto("nombre", "Documento o plano"),
    texto("revision", "Revisión"),
    { ...CAMPO_ACTIVIDAD, opcional: true },
    FECHA,
    texto("referencia", "Ruta / referencia del documento"),
    entre("documentos", "estado", "Estado"),
  ],
  subcontratos: [
    CODIGO,
    texto("proveedor", "Subcontratista"),
    CAMPO_ACTIVIDAD,
    UNIDAD,
    CAMPO_CANTIDAD,
    cifra("precio", "Precio contractual sin IGV"),
    desdeCero("avance", "Cantidad con conformidad"),
    desdeCero("pagado", "Monto pagado sin IGV"),
    campoRegistro("retencionPct", "% Retención de garantía", { t: "number", opcional: true }),
    CAMPO_DOCUMENTO,
  ],
};

const ADELANTO = opcional("adelanto", "Financiado con el adelanto N° (opcional)");
const MATERIAL_EN = [CAMPO_MATERIAL, CAMPO_ALMACEN];
const CUANTO = [CAMPO_CANTIDAD, FECHA, CAMPO_DOCUMENTO];

export function camposMovimiento(tipo: TipoMovimiento, g: DocumentoGestion): readonly CampoRegistro[] {
  const original = () =>
    campoRegistro("referencia", "Identificador del movimiento original", {
      opciones: opcionesMovimiento(g, tipo),
    });
  switch (tipo) {
    case "Recepción":
      return [ORDEN_POR_RECIBIR, ...CUANTO, ADELANTO];
    case "Devolución":
      return [original(), ...CUANTO];
    case "Reversión":
      return [original(), FECHA, CAMPO_DOCUMENTO];
    case "Inicial":
      return [
        ...MATERIAL_EN,
        CAMPO_CANTIDAD,
        cifra("precio", "Costo por unidad sin IGV"),
        FECHA,
        CAMPO_DOCUMENTO,
        ADELANTO,
      ];
    case "Salida":
      return [
        ...MATERIAL_EN,
        CAMPO_ACTIVIDAD,
        campoRegistro("reserva", "Identificador de reserva (opcional)", {
          opciones: opcionesReserva(g),
          opcional: true,
        }),
        ...CUANTO,
      ];
    case "Traslado":
      return [
        ...MATERIAL_EN,
        de("almacenes", "destino", "Almacén destino", { sirve: (_g, id, { almacen }) => id !== almacen }),
        ...CUANTO,
      ];
    default:
      return [...MATERIAL_EN, ...CUANTO];
  }
}

// ——— Valores y comprobación ———

export interface Momento {
  hoy: string;
  /** Puede faltar. */
  inicioObra: string;
}

/** Lo que ya ocurrió se fecha hoy; lo que se planea, cuando la obra empiece. */
export const esDeHoy = (accion: string, tabla?: string): boolean =>
  accion === "movimiento" || tabla === "partes";

export function valoresIniciales(
  {
    campos,
    datos,
    accion,
    tabla,
  }: { campos: readonly CampoRegistro[]; datos: ValoresRegistro; accion: string; tabla?: string },
  { hoy, inicioObra }: Momento,
): ValoresRegistro {
  const fecha = !esDeHoy(accion, tabla) && inicioObra > hoy ? inicioObra : hoy;
  const inicial = ({ t, op, desdeCero: cero }: CampoRegistro) =>
    t === "date" ? fecha : cero ? 0 : (op?.[0] ?? "");
  return { ...Object.fromEntries(campos.map(campo => [campo.k, inicial(campo)])), ...datos };
}

/** Lo que un formulario mostró al abrirse, y lo que de eso hay ahora. */
interface Mostrado {
  readonly datos: ValoresRegistro;
  readonly tabla?: TablaG;
  readonly vigente?: (g: DocumentoGestion) => ValoresRegistro | undefined;
}

/**
 * Lo que se envía al guardar: de un registro que ya estaba, solo lo que se escribió. Lo demás pudo cambiarlo otra
 * persona mientras el formulario seguía abierto; una operación que pide todos sus datos lo lleva como está ahora.
 */
export function datosEscritos(
  { campos, datos, accion, tabla, vigente }: Mostrado & { campos: readonly CampoRegistro[]; accion: string },
  valores: ValoresRegistro,
  g: DocumentoGestion,
): ValoresRegistro {
  const { id } = datos;
  if (accion !== "guardar" || !id) {
    const hoy = vigente?.(g) ?? {};
    const siguen = campos.filter(({ k }) => valores[k] === datos[k] && !vacio(hoy[k]));
    return { ...valores, ...Object.fromEntries(siguen.map(({ k }) => [k, hoy[k]])) };
  }
  // Si otra persona lo quitó, vuelve entero.
  if (tabla && !deId<{ id: string }>(g[tabla], String(id))) return { ...datos, ...valores };
  // Un registro antiguo puede no tener un campo obligatorio: va el valor que se mostró.
  const escrito = ({ k, opcional }: CampoRegistro) =>
    k in datos ? valores[k] !== datos[k] : !opcional || !!valores[k];
  return { id, ...Object.fromEntries(campos.filter(escrito).map(({ k }) => [k, valores[k]])) };
}

/** Lo que otra persona puso en un campo que aquí muestra otra cosa. */
export function escritoPorOtro(
  g: DocumentoGestion,
  { tabla, datos, vigente }: Mostrado,
  valores: ValoresRegistro,
  k: string,
): unknown {
  const registro: ValoresRegistro | undefined =
    vigente?.(g) ?? (tabla && datos.id ? deId<{ id: string }>(g[tabla], String(datos.id)) : undefined);
  const [antes, hoy, mio] = [datos, registro, valores].map(de => de?.[k] ?? "");
  return registro && hoy !== antes && hoy !== mio ? hoy : undefined;
}

const vacio = (valor: unknown): boolean => String(valor ?? "").trim() === "";

/** Lo que se escribió donde se elige y no es ninguna opción: sigue en su campo, y no se guarda sin él. */
export const fueraDeLista = (escrito: string, parecidas = 0): unknown => ({ escrito, parecidas });
export const escritoFuera = (valor: unknown): string =>
  esRegistro(valor) && typeof valor.escrito === "string" ? valor.escrito : "";

export function problema(campo: CampoRegistro, dado: unknown): string {
  const { l, t, ref, op, opciones, valor, opcional, sinCero = "" } = campo;
  const fuera = escritoFuera(dado);
  if (fuera) {
    const { parecidas } = dado as { parecidas: number };
    const que = parecidas > 1 ? `Hay ${parecidas} opciones con "${fuera}"` : `"${fuera}" no está en la lista`;
    const donde = ref && parecidas === 0 ? ` ${dondeSeAgrega(ref)}` : "";
    return `${que}. Seleccione una opción en «${l}»${opcional ? " o déjelo vacío" : ""}.${donde}`;
  }
  if (opcional && vacio(dado)) return "";
  if (t === "checkbox") return dado === valor ? "" : `Confirme la casilla «${l}» para continuar.`;
  if (ref || op || opciones) return vacio(dado) ? `Seleccione una opción en «${l}».` : "";
  if (t === "number") {
    // De un texto vacío sale también un cero.
    if (sinCero && Number(dado ?? "") === 0) return sinCero;
    if (vacio(dado) || !Number.isFinite(Number(dado))) return `Ingrese un valor numérico en «${l}».`;
    return Number(dado) < 0 ? `«${l}» no puede ser negativo.` : "";
  }
  return vacio(dado) ? `Complete el campo obligatorio «${l}».` : "";
}

/** Qué corregir en cada campo, en su orden; vacío si se puede enviar. */
export const validarFormularioRegistro = (
  campos: readonly CampoRegistro[],
  valores: ValoresRegistro,
): ReadonlyMap<string, string> =>
  new Map(
    campos.flatMap(campo => {
      const mensaje = problema(campo, valores[campo.k]);
      return mensaje ? [[campo.k, mensaje] as const] : [];
    }),
  );
