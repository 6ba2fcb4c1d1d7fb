// Lo que hay que registrar antes: sin ello, un formulario pide elegir en listas vacías.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { NOMBRES_G, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { AccionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { Boton } from "../../kit/Boton";
import { navegarA } from "../../nucleo/estado";
import type { CampoRegistro } from "./campos";
import type { Gestion } from "./gestion";
import { SECCIONES } from "./titulos";

type Campos = readonly CampoRegistro[];

/**
 * The article is part of each text because faltaAntes may swap it. A table without an entry falls
 * back to its screen name.
 */
const UNO: { readonly [T in TablaG]?: string } = {
  frentes: "un frente",
  personas: "un responsable",
  actividades: "una actividad",
  semanas: "un plan semanal",
  materiales: "un material",
  almacenes: "un almacén",
  requerimientos: "un requerimiento",
  cotizaciones: "una cotización",
};
const enLista = new Intl.ListFormat("es");

/** Un traslado pide dos almacenes. */
function porRegistrar(g: DocumentoGestion, campos: Campos): TablaG[] {
  // Keeps just the required fields that choose from a table; an optional one can stay empty, so
  // its table may be empty too.
  const pedidos = new Map(campos.flatMap(({ k, ref, opcional }) => (ref && !opcional ? [[k, ref]] : [])));
  const tablas = [...pedidos.values()];
  // A table is missing while it has fewer records than required fields pointing to it. With two
  // fields for almacenes and one almacén registered, 1 < 2 reports it, and the Set keeps it from
  // being listed twice.
  return [...new Set(tablas)].filter(
    tabla => g[tabla].length < tablas.filter(pedida => pedida === tabla).length,
  );
}

export function faltaAntes(g: DocumentoGestion, campos: Campos): string {
  const faltan = porRegistrar(g, campos).map(tabla => {
    const uno = UNO[tabla] ?? NOMBRES_G[tabla].pantalla;
    // Some records exist but not enough, so "un almacén" becomes "otro almacén". Texts that start
    // with "una " contain no "un " and stay unchanged.
    return g[tabla].length > 0 ? uno.replace("un ", "otro ") : uno;
  });
  return faltan.length > 0 ? `Registre primero ${enLista.format(faltan)}.` : "";
}

/** Del botón que abre un formulario con esos campos. */
export function permisoPara(
  { g, permite }: Pick<Gestion, "g" | "permite">,
  campos: Campos,
  accion: AccionGestion,
  tabla?: TablaG,
): ReturnType<Gestion["permite"]> {
  // Missing records are reported ahead of the role's permission, so the title tells what to
  // register first even if the role could not act either.
  const falta = faltaAntes(g, campos);
  return falta ? { disabled: true, title: falta } : permite(accion, tabla);
}

/**
 * Relies on each table that a form can require being also the name of a tab in SECCIONES; without
 * one, find gives undefined and this throws.
 */
const pantallaDe = (tabla: TablaG): string =>
  Object.values(SECCIONES).find(({ pestanas }) => pestanas.includes(tabla))!.pantalla;

export const IrALoPrimero = ({ g, campos }: { g: DocumentoGestion; campos: Campos }) =>
  porRegistrar(g, campos).map(tabla => (
    <Boton key={tabla} onClick={() => navegarA(pantallaDe(tabla), { pestana: tabla })}>
      Ir a {NOMBRES_G[tabla].pantalla}
    </Boton>
  ));

/** Por qué un botón de la banda está apagado, donde la lista no lo dice. */
export function AvisoFalta({ para, ...props }: { para?: string; g: DocumentoGestion; campos: Campos }) {
  // An empty string means nothing is missing, and the && below then renders no banner.
  const falta = faltaAntes(props.g, props.campos);
  return (
    falta && (
      <div className="banda">
        {para} {falta}
        <IrALoPrimero {...props} />
      </div>
    )
  );
}
