// Crear títulos y partidas desde el árbol.

import { LISTAS } from "@marevia/shared/catalogo/listas";
import { SIN_ESPECIALIDAD } from "@marevia/shared/metrados/metrados-planilla";
import { abrirDialogo, type CampoDialogo } from "../../../kit/dialogos";
import { validadorFormulario } from "../../../textos/formularios";
import { DialogoBibliotecaPartidas } from "../../presupuesto/DialogoBibliotecaPartidas";
import { type NodoMetrados, operar, type RespuestaPlanilla } from "../datos";
import { pedirYEnviar } from "../dialogos/pedir";

/** Un valor vacío para «ninguna». */
export const OPCIONES_ESPECIALIDAD: readonly (readonly [string, string])[] = [
  ["", SIN_ESPECIALIDAD],
  ...LISTAS.especialidad.map(esp => [esp, esp] as const),
];

/**
 * The key has to match the clave of the description field in both title dialogs, because they
 * share this validation.
 */
const FALTA_DESCRIPCION = { desc: "Escriba la descripción del título." };

/**
 * Shared by main and nested titles, which padre tells apart. With null the title is a main one and
 * its specialty is sent, an empty choice becoming null; with a parent, esp is left out of the
 * request altogether. subp is added only when it has a value. The description is stored in
 * capitals under Spanish rules, so "zapatas" becomes "ZAPATAS".
 */
const crearTitulo = (
  titulo: string,
  campos: readonly CampoDialogo[],
  padre: string | null,
): Promise<RespuestaPlanilla | null> =>
  pedirYEnviar(
    { titulo, campos, boton: "Crear título", validar: validadorFormulario(FALTA_DESCRIPCION) },
    ({ desc = "", esp, subp }) =>
      operar(
        {
          op: "crearTitulo",
          padre,
          desc: desc.toLocaleUpperCase("es"),
          ...(padre === null && { esp: esp || null }),
          ...(subp && { subp }),
        },
        ({ item }) => `Título ${item} creado.`,
      ),
  );

interface FiltrosNuevo {
  subps: readonly string[];
  subp: string;
  esp: string;
}

/** Da el id del título creado. */
export async function nuevoTituloPrincipal({ subps, subp, esp }: FiltrosNuevo): Promise<string | null> {
  // The tree's filters become the initial values. With subps "01" and "02" and no filter, "01" is
  // proposed; with no subps the field isn't shown and nothing is sent for it. A specialty filter
  // that isn't in the catalogue list falls back to the empty option, since the selector couldn't
  // offer it.
  const creado = await crearTitulo(
    "Nuevo título principal",
    [
      ...(subps.length > 0
        ? [
            {
              clave: "subp",
              etiqueta: "Subpresupuesto",
              valor: subp || subps[0],
              opciones: subps.map(cod => [cod, cod] as const),
            },
          ]
        : []),
      { clave: "desc", etiqueta: "Descripción", placeholder: "OBRAS PROVISIONALES" },
      {
        clave: "esp",
        etiqueta: "Especialidad",
        valor: LISTAS.especialidad.some(opcion => opcion === esp) ? esp : "",
        opciones: OPCIONES_ESPECIALIDAD,
      },
    ],
    null,
  );
  // A cancelled dialog and an operation without a result both end as null, so the caller has a
  // single case to test.
  return creado?.id ?? null;
}

async function deBiblioteca(padre: string): Promise<RespuestaPlanilla | null> {
  const codBib = await DialogoBibliotecaPartidas();
  // Leaving the library without choosing ends here, before any operation is sent.
  if (codBib === null) return null;
  return operar(
    { op: "partidaBiblioteca", padre, codBib },
    ({ item, cod, lineas }) => `Partida ${item} (${cod}) insertada con ${lineas} líneas de APU.`,
  );
}

/**
 * Each clave is the name under which partidaNueva receives the value, so renaming one means
 * changing both places. The empty planilla option is sent as null, leaving the choice to the unit.
 */
const CAMPOS_PARTIDA: readonly CampoDialogo[] = [
  {
    clave: "desc",
    etiqueta: "Descripción",
    placeholder: "Concreto f'c=210 kg/cm2 en zapatas",
    ancho: true,
  },
  {
    clave: "und",
    etiqueta: "Unidad",
    placeholder: "m3",
    ayuda: "m, m2, m3, kg, und, glb… La unidad decide las columnas de la planilla.",
  },
  {
    clave: "plantilla",
    etiqueta: "Planilla",
    opciones: [
      ["", "Según la unidad"],
      ["Medidas", "Medidas (largo, ancho, alto)"],
      ["Secciones", "Secciones (áreas medias)"],
      ["Acero", "Planilla de acero"],
      ["Cantidad", "Cantidad"],
    ],
  },
];
/**
 * The planilla has no message here because leaving it empty is a valid answer.
 */
const FALTA_EN_PARTIDA = {
  desc: "Escriba la descripción de la partida.",
  und: "Escriba la unidad de la partida.",
};

/**
 * Two different items are in play: the dialog title uses the parent's, while the closing message
 * uses that of the partida just created, which shadows it inside the callback.
 */
const partidaNueva = ({ id: padre, item }: NodoMetrados): Promise<RespuestaPlanilla | null> =>
  pedirYEnviar(
    {
      titulo: `Nueva partida en ${item}`,
      campos: CAMPOS_PARTIDA,
      boton: "Crear partida",
      nota: "Se crea también en Partidas y APU, sin APU: complételo allá.",
      dosColumnas: true,
      validar: validadorFormulario(FALTA_EN_PARTIDA),
    },
    ({ desc, und = "", plantilla }) =>
      operar(
        { op: "crearPartida", padre, desc, und: und.trim(), plantilla: plantilla || null },
        ({ item, cod }) => `Partida ${item} (${cod}) creada.`,
      ),
  );

/**
 * The keys are the values returned by the dialog buttons in agregarEnTitulo, and its type is taken
 * from them. A new kind of child needs an entry here and a button there. Every entry takes the
 * parent node and gives the response, or null if nothing was created.
 */
const CREAR = {
  titulo: ({ id, item }: NodoMetrados) =>
    crearTitulo(
      `Título dentro de ${item}`,
      [{ clave: "desc", etiqueta: "Descripción", placeholder: "ZAPATAS" }],
      id,
    ),
  biblioteca: ({ id }: NodoMetrados) => deBiblioteca(id),
  partida: partidaNueva,
};

/** Pregunta qué agregar dentro de un título, lo crea y lo elige. */
export async function agregarEnTitulo(titulo: NodoMetrados, elegir: (id: string) => void): Promise<void> {
  const que = await abrirDialogo<keyof typeof CREAR | null>(
    `Agregar en ${titulo.item} ${titulo.desc}`,
    "¿Qué desea agregar dentro de este título?",
    [
      { texto: "Cancelar", valor: null },
      { texto: "Título dentro", valor: "titulo" },
      { texto: "Partida de la biblioteca", valor: "biblioteca" },
      { texto: "Partida nueva", valor: "partida", variante: "primario", id: "dlg-aceptar" },
    ],
  );
  // Cancelling the first dialog gives null, which stops before any creator is called. Cancelling
  // the second gives null as well, so the selection moves only once there is a new id.
  const creado = que && (await CREAR[que](titulo));
  if (creado?.id) elegir(creado.id);
}
