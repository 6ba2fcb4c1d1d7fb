// Lo que el editor propone al plan. Ninguna función escribe: cada una da el plan como quedaría.
import { addDays } from "@marevia/shared/base/dates";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { cronograma, ordenEDT } from "@marevia/shared/gestion/cronograma";
import { calendarioPlan, indiceDesde } from "@marevia/shared/gestion/cronograma-calendario";
import {
  aclararPredecesora,
  conservarEnlaces,
  type PredecesoraAmbigua,
  type TipoEnlace,
} from "@marevia/shared/gestion/cronograma-enlaces";
import { avisosSeguimiento } from "@marevia/shared/gestion/cronograma-seguimiento";
import {
  type ConfigGestion,
  type DocumentoGestion,
  type FilaCronograma,
  type LineaBase,
  type PlanGestion,
  planDe,
  porId,
} from "@marevia/shared/gestion/modelo";
import { ACTIVIDAD_VACIA, type ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { aplicarGestion } from "@marevia/shared/gestion/operaciones";
import { sobrePlanDeHoy } from "@marevia/shared/gestion/plan-de-dos";
import { primerDia } from "../actividad-nueva";

type Actividades = readonly ActividadGestion[];

export interface CambioPlan {
  readonly motivo: string;
  readonly actividades: Actividades;
  /** Solo si cambia: confirmarlo fija la fecha de estado, que sin él sigue siendo la de hoy. */
  readonly config?: ConfigGestion;
  readonly lineasBaseAgregar?: readonly LineaBase[];
  readonly avisos?: readonly string[];
  /** El plan con que se preparó, si no es el de ahora: lo que otro cambió entre tanto no se reemplaza. */
  readonly antes?: PlanGestion;
}

export interface VistaPrevia {
  readonly motivo: string;
  readonly revision: number;
  /** El plan que se vio al prepararlo. */
  readonly antes: PlanGestion;
  readonly avisos: readonly string[];
  /** Por qué ya no se puede confirmar. */
  readonly problema?: string;
  readonly datos: Omit<CambioPlan, "motivo" | "avisos" | "antes">;
  readonly filas: readonly FilaCronograma[];
}

/** Aplica el cambio a una copia; lo que el programa no admitiría falla aquí con su misma frase. */
export function vistaPreviaPlan(
  g: DocumentoGestion,
  { motivo, avisos = [], antes = planDe(g), ...propuesto }: CambioPlan,
  hoy: string,
): VistaPrevia {
  const { revision } = g;
  const datos = sobrePlanDeHoy(antes, propuesto, g);
  const simulado = aplicarGestion(
    g,
    { id: "vista-previa", revision, accion: "planificar", datos },
    { autor: "Vista previa", ahora: new Date().toISOString(), hoy, huella: "vista" },
  );
  const previos = new Set(avisosSeguimiento(g, hoy));
  const nuevos = avisosSeguimiento(simulado, hoy).filter(aviso => !previos.has(aviso));
  const filas = cronograma(simulado);
  return { motivo, revision, antes: planDe(g), avisos: [...new Set([...avisos, ...nuevos])], datos, filas };
}

/** La misma, sobre lo que otro cambió mientras se revisaba. */
export function previaDeHoy(g: DocumentoGestion, previa: VistaPrevia, hoy: string): VistaPrevia {
  const { motivo, avisos, antes, datos } = previa;
  try {
    return vistaPreviaPlan(g, { motivo, avisos, antes, ...datos }, hoy);
  } catch (fallo) {
    return { ...previa, problema: mensajeDe(fallo) };
  }
}

export interface FilaCambiada extends FilaCronograma {
  /** Falta en una actividad nueva. */
  readonly antes?: FilaCronograma;
  readonly seQuita?: true;
}

/** Primero las que se quitan. */
export function filasCambiadas(
  actuales: readonly FilaCronograma[],
  propuestas: readonly FilaCronograma[],
): FilaCambiada[] {
  const [previas, quedan] = [porId(actuales), porId(propuestas)];
  const quitadas = actuales.filter(({ id }) => !quedan.has(id));
  // Al quitar o agregar una, el número de las que siguen se corre sin que nadie las cambie.
  const lugar = quitadas.length > 0 || propuestas.length > actuales.length ? "padre" : "edt";
  const cambiadas = propuestas.flatMap((fila): FilaCambiada[] => {
    const antes = previas.get(fila.id);
    const igual =
      antes &&
      (["inicio", "fin", "duracion", "predecesoras", lugar] as const).every(c => antes[c] === fila[c]);
    return igual ? [] : [{ ...fila, antes }];
  });
  return [...quitadas.map(antes => ({ ...antes, antes, seQuita: true as const })), ...cambiadas];
}

// ——— Actividades nuevas ———

/** "A007" en una obra con seis actividades, o el siguiente que nadie use. */
function codigoLibre({ actividades }: DocumentoGestion, letra: string): string {
  const usados = new Set(actividades.map(({ codigo }) => codigo));
  for (let n = actividades.length + 1; ; n++) {
    const codigo = letra + String(n).padStart(3, "0");
    if (!usados.has(codigo)) return codigo;
  }
}

export const actividadNueva = (g: DocumentoGestion, inicioObra: string): ActividadGestion => ({
  ...ACTIVIDAD_VACIA,
  id: crypto.randomUUID(),
  codigo: codigoLibre(g, "A"),
  frente: g.frentes[0]?.id ?? "",
  responsable: g.personas[0]?.id ?? "",
  cantidad: 1,
  unidad: "m",
  duracion: 1,
  desde: primerDia(g, inicioObra),
  orden: g.actividades.length,
});

const con = (actividades: Actividades, nueva: ActividadGestion): ActividadGestion[] =>
  actividades.map(a => (a.id === nueva.id ? nueva : a));

/** `fila` es la actividad como estaba al empezar a editarla, o la nueva. */
export function guardarActividad(
  { actividades }: DocumentoGestion,
  fila: ActividadGestion,
  cambios: Partial<ActividadGestion>,
): CambioPlan {
  const vigente = actividades.find(({ id }) => id === fila.id);
  return {
    motivo: "Editar actividad",
    actividades: vigente
      ? con(actividades, { ...vigente, ...cambios })
      : [...actividades, { ...fila, ...cambios }],
  };
}

// ——— La estructura ———

export function agruparEnResumen(
  g: DocumentoGestion,
  elegida: ActividadGestion,
  inicioObra: string,
): CambioPlan {
  const resumen: ActividadGestion = {
    ...actividadNueva(g, inicioObra),
    codigo: codigoLibre(g, "R"),
    nombre: `Resumen de ${elegida.nombre}`,
    resumen: true,
    padre: elegida.padre,
    orden: elegida.orden,
    frente: "",
    responsable: "",
    cantidad: 0,
    unidad: "",
    duracion: 0,
  };
  return {
    motivo: "Crear resumen EDT",
    actividades: [...con(g.actividades, { ...elegida, padre: resumen.id, orden: 0 }), resumen],
  };
}

/** Queda junto al resumen del que sale, que se quita si no tenía más hijos. */
export function subirNivel({ actividades }: DocumentoGestion, elegida: ActividadGestion): CambioPlan {
  const resumen = actividades.find(({ id }) => id === elegida.padre)!;
  const nuevas = con(actividades, { ...elegida, padre: resumen.padre, orden: resumen.orden });
  const vacio = !nuevas.some(({ padre }) => padre === resumen.id);
  return {
    motivo: "Cambiar nivel EDT",
    actividades: vacio ? nuevas.filter(a => a !== resumen) : nuevas,
  };
}

export const tieneHijas = ({ actividades }: DocumentoGestion, { id }: ActividadGestion): boolean =>
  actividades.some(({ padre }) => padre === id);

/** Las que dependían de ella conservan sus otras dependencias. */
export function quitar({ actividades }: DocumentoGestion, elegida: ActividadGestion): CambioPlan {
  const quedan = actividades.filter(({ id }) => id !== elegida.id);
  const planes = new Map(quedan.map(({ id }) => [id, actividades]));
  return { motivo: "Quitar actividad", actividades: conservarEnlaces(quedan, planes, new Map()) };
}

/** Nulo si ya es la primera o la última de sus hermanas. */
export function reordenar(
  { actividades }: DocumentoGestion,
  { id, padre }: ActividadGestion,
  pasos: 1 | -1,
): CambioPlan | null {
  const hermanas = ordenEDT(actividades).filter(a => (a.padre || "") === (padre || ""));
  const lugar = hermanas.findIndex(a => a.id === id);
  const otra = hermanas[lugar + pasos];
  if (!otra) return null;
  const nuevas = hermanas.with(lugar, otra).with(lugar + pasos, hermanas[lugar]!);
  const orden = new Map(nuevas.map((a, i) => [a.id, i]));
  return {
    motivo: "Reordenar EDT",
    actividades: actividades.map(a => (orden.has(a.id) ? { ...a, orden: orden.get(a.id)! } : a)),
  };
}

// ——— Las dependencias ———

/** Comienzo o fin de una barra. */
export type Punta = "C" | "F";
export interface Extremo {
  readonly id: string;
  readonly punta: Punta;
}

const entradas = ({ predecesoras }: ActividadGestion): string[] =>
  predecesoras
    .split(",")
    .map(entrada => entrada.trim())
    .filter(Boolean);

export function enlazar({ actividades }: DocumentoGestion, desde: Extremo, hasta: Extremo): CambioPlan {
  const tipo: TipoEnlace = `${desde.punta}${hasta.punta}`;
  const previa = actividades.find(({ id }) => id === desde.id)!;
  const sucesora = actividades.find(({ id }) => id === hasta.id)!;
  const predecesoras = [...entradas(sucesora), `${previa.codigo}:${tipo}`].join(", ");
  return {
    motivo: `Crear dependencia ${tipo}`,
    actividades: con(actividades, { ...sucesora, predecesoras }),
  };
}

/** `lugar` es el del enlace entre los de la sucesora. */
export function quitarVinculo(
  { actividades }: DocumentoGestion,
  sucesora: ActividadGestion,
  lugar: number,
): CambioPlan {
  const predecesoras = entradas(sucesora).toSpliced(lugar, 1).join(", ");
  return { motivo: "Quitar dependencia", actividades: con(actividades, { ...sucesora, predecesoras }) };
}

export function aclarar(
  { actividades }: DocumentoGestion,
  caso: PredecesoraAmbigua,
  opcion: "codigo" | "desfase",
): CambioPlan {
  const { texto, codigo, comoCodigo, comoDesfase, reemplazoCodigo, reemplazoDesfase } = caso;
  return {
    motivo: `Aclarar la predecesora «${texto}» de ${codigo}`,
    actividades: aclararPredecesora(actividades, caso, opcion),
    avisos: [
      opcion === "codigo"
        ? `Se escribe ${reemplazoCodigo}: la actividad ${comoCodigo.codigo}, como se calcula hoy.`
        : `Se escribe ${reemplazoDesfase}: ${comoDesfase.codigo} con ${textoDesfase(comoDesfase)} de desfase. Revise las fechas que cambian.`,
    ],
  };
}

/** "+2 d", "-4 h". */
export const textoDesfase = ({ demora, unidad }: { demora: number; unidad: string }): string =>
  `${demora > 0 ? "+" : ""}${demora} ${unidad}`;

// ——— Las fechas ———

export const cambiarFechaEstado = (
  { actividades, config }: DocumentoGestion,
  fechaEstado: string,
): CambioPlan => ({ motivo: "Cambiar fecha de estado", actividades, config: { ...config, fechaEstado } });

export type ModoArrastre = "mover" | "inicio" | "fin";

/** De arrastrar una barra tantos días calendario; nulo si no se movió ninguno. */
export function reprogramar(
  g: DocumentoGestion,
  fila: FilaCronograma,
  modo: ModoArrastre,
  dias: number,
): CambioPlan | null {
  if (dias === 0) return null;
  const fechas = calendarioPlan(g);
  const lugar = indiceDesde(fechas, addDays(modo === "fin" ? fila.fin : fila.inicio, dias));
  const desde = fechas[lugar];
  if (!desde) throw new ErrorUsuario("La fecha supera el horizonte.");
  const { temprano, duracion } = fila;
  const cambios: Partial<ActividadGestion> =
    modo === "fin"
      ? { duracion: Math.max(0, lugar + 1 - temprano) }
      : {
          desde,
          sinRestriccion: false,
          ...(modo === "inicio" && {
            minutoInicio: 0,
            duracion: Math.max(0, temprano + duracion - lugar),
          }),
        };
  return {
    motivo: modo === "mover" ? "Reprogramar actividad" : "Cambiar duración",
    actividades: g.actividades.map(a => (a.id === fila.id ? { ...a, ...cambios } : a)),
    avisos: [
      "Se respetan los vínculos y días laborables; una predecesora puede impedir adelantar el inicio solicitado.",
    ],
  };
}
