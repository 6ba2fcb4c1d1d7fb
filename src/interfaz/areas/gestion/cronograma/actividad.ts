// Lo que se edita de una actividad, y lo que se comprueba antes de revisar el cambio.
import { avisosSeguimiento } from "@marevia/shared/gestion/cronograma-seguimiento";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { unirPuntos } from "../../../nucleo/formato";
import { problemaPartida } from "../actividad-nueva";
import { faltaAlcance } from "../campos";
import type { DatosCampo } from "./CampoPlan";

/** Lo escrito: una cifra a medio escribir es un texto vacío. */
export type ActividadEditada = { readonly [K in keyof ActividadGestion]: ActividadGestion[K] | string };
/**
 * Limiting the keys to those of the activity lets problemaActividad read the edited value directly
 * with each field's clave.
 */
type CampoActividad = DatosCampo<keyof ActividadGestion>;

/**
 * Its value is empty, so leaving it chosen in a required list counts as missing and
 * problemaActividad asks for an option.
 */
const SELECCIONAR = ["", "Seleccionar"] as const;

export function camposActividad(
  { actividades, frentes, personas }: DocumentoGestion,
  { id, resumen }: ActividadGestion,
  hoy: string,
): readonly CampoActividad[] {
  // A summary cannot be offered as its own parent, hence the exclusion by id.
  const resumenes = actividades.filter(a => a.resumen && a.id !== id);
  const comunes: readonly CampoActividad[] = [
    { clave: "codigo", rotulo: "Código", obligatorio: true },
    { clave: "nombre", rotulo: "Nombre de la actividad", obligatorio: true },
    {
      clave: "padre",
      rotulo: "Padre EDT",
      opciones: [
        ["", "Nivel principal"],
        ...resumenes.map(a => [a.id, unirPuntos(a.codigo, a.nombre)] as const),
      ],
    },
  ];
  // A summary is asked only for code, name and parent. Since problemaActividad checks just the
  // fields in this list, its empty frente, responsable and unidad do not prevent saving it.
  if (resumen) return comunes;
  // The order here is also the order of checking: the first field with a problem is the one
  // reported.
  return [
    ...comunes,
    {
      clave: "frente",
      rotulo: "Frente",
      obligatorio: true,
      opciones: [SELECCIONAR, ...frentes.map(f => [f.id, unirPuntos(f.codigo, f.nombre)] as const)],
    },
    {
      clave: "responsable",
      rotulo: "Responsable",
      obligatorio: true,
      opciones: [SELECCIONAR, ...personas.map(p => [p.id, p.nombre] as const)],
    },
    { clave: "partida", rotulo: "Código de partida contractual", tipo: "partida" },
    { clave: "cantidad", rotulo: "Cantidad de alcance", tipo: "number", obligatorio: true },
    { clave: "unidad", rotulo: "Unidad", obligatorio: true },
    {
      clave: "duracion",
      rotulo: "Duración en días laborables (0 = hito)",
      tipo: "number",
      obligatorio: true,
    },
    { clave: "desde", rotulo: "No iniciar antes de", tipo: "date", obligatorio: true },
    {
      clave: "predecesoras",
      rotulo: "Dependencias: A01:FC+2d, A02:CC-4h",
      enlaces: actividades.filter(a => !a.resumen && a.id !== id),
    },
    { clave: "inicioReal", rotulo: "Inicio real", tipo: "date", max: hoy },
    { clave: "finReal", rotulo: "Fin real", tipo: "date", max: hoy },
    { clave: "avanceDuracion", rotulo: "Avance de duración (%)", tipo: "number" },
    { clave: "restante", rotulo: "Duración restante (días)", tipo: "number" },
  ];
}

/** Quien anota que terminó ya dijo que va al 100 %; un hito, además, que no duró nada. */
export function conSuFin(editada: ActividadEditada, antes: ActividadGestion): ActividadEditada {
  const { finReal, inicioReal, avanceDuracion, restante } = editada;
  // Acts only when an end date is written for the first time. Correcting or keeping an existing
  // one returns the same object, so later edits to progress are not overwritten.
  if (!finReal || antes.finReal) return editada;
  // Figures typed in this same edit win over the automatic ones: progress left as it was becomes
  // 100, but a typed 80 stays 80, and an untouched remaining duration is emptied. With duration 0
  // a missing start takes the end date; with duration 5 it stays empty, because the start cannot
  // be deduced.
  return {
    ...editada,
    inicioReal: inicioReal || (Number(editada.duracion) === 0 ? finReal : ""),
    avanceDuracion: avanceDuracion === antes.avanceDuracion ? 100 : avanceDuracion,
    restante: restante === antes.restante ? "" : restante,
  };
}

/** El primer problema, o vacío. */
export function problemaActividad(campos: readonly CampoActividad[], editada: ActividadEditada): string {
  for (const { clave, rotulo, tipo, opciones, obligatorio } of campos) {
    // Runs before the skip for optional fields, so an optional one such as partida is checked as
    // well.
    const fuera = problemaPartida(rotulo, editada[clave]);
    if (fuera) return fuera;
    const valor = String(editada[clave] ?? "").trim();
    // From here on, an empty value belongs to a required field.
    if (!obligatorio && valor === "") continue;
    // The message drops the clarification in brackets: "Cantidad (m)" would be quoted as
    // «Cantidad».
    const nombre = `«${rotulo.replace(/ \(.*/, "")}»`;
    if (tipo === "number") {
      // The empty text needs its own test because Number turns it into 0, which would pass as a
      // valid figure.
      if (valor === "" || !Number.isFinite(Number(valor))) return `Ingrese un valor numérico en ${nombre}.`;
      // Zero is refused only for the quantity; in duracion it is a valid value that marks a
      // milestone.
      if (clave === "cantidad" && Number(valor) === 0) return faltaAlcance(rotulo);
    } else if (valor === "") {
      return opciones ? `Seleccione una opción en ${nombre}.` : `Complete el campo obligatorio ${nombre}.`;
    }
  }
  return "";
}

/** Solo lo que se escribió: lo demás pudo cambiar mientras tanto en otra ventana. */
export function cambiosActividad(
  antes: ActividadGestion,
  editada: ActividadEditada,
): Partial<ActividadGestion> {
  // The comparison is strict, so a figure rewritten as text differs from the same number. With
  // nothing changed the result is an empty object.
  const campos = Object.keys(editada) as (keyof ActividadGestion)[];
  const cambios = Object.fromEntries(
    campos.filter(campo => editada[campo] !== antes[campo]).map(campo => [campo, editada[campo]]),
  );
  // Otra fecha escrita a mano restringe el inicio, aunque antes fuera libre.
  return "desde" in cambios ? { ...cambios, sinRestriccion: false } : cambios;
}

/** Los pronósticos a revisar de esta actividad, con lo que se está escribiendo. */
export function avisosConCambio(g: DocumentoGestion, editada: ActividadEditada, hoy: string): string[] {
  // The edited row replaces the saved one in a copy and g stays as it was. An activity that is not
  // in g yet is not added.
  const { id } = editada;
  const actividades = g.actividades.map(a => (a.id === id ? (editada as ActividadGestion) : a));
  try {
    return avisosSeguimiento({ actividades, config: g.config }, hoy, [id]);
  } catch {
    // Half-written values can make the calculation fail. The forecasts are only a help while
    // typing, so that case shows none instead of interrupting the edit.
    return [];
  }
}
