// Corre en este equipo lo que el modelo pide para responder.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, normaliza, soloTexto } from "@marevia/shared/base/leer";
import { HERRAMIENTAS } from "@marevia/shared/ia/herramientas";
import type { Llamada } from "@marevia/shared/nube/ia";
import { AYUDAS_FLUJO } from "@marevia/shared/programa/ayuda/index";
import type { NombreVista } from "@marevia/shared/programa/ipc";
import type { AppVantrel } from "../programa/app";
import type { ObraDeVentana } from "../programa/guardas";
import { consultarVista } from "./consultas";
import { MAX_CAMBIOS, revisarCambios } from "./propuestas";

type Datos = Llamada["datos"];
type Herramientas = Readonly<Record<string, (datos: Datos) => unknown>>;

/**
 * The state shared by the tool calls of one request to the model. correr appends to cambios in
 * place, so whoever built this object sees the proposals through the same array.
 */
export interface Consulta {
  app: AppVantrel;
  obra: ObraDeVentana;
  tarea: string;
  /** La partida sobre la que se pregunta, por su código. */
  partida?: string;
  /** Se llena con lo que el modelo proponga. */
  cambios: ReturnType<typeof revisarCambios>;
  /** Las de una sola tarea. */
  propias?: Herramientas;
}

const MAX_GUIAS = 5;

/**
 * Ranks guides by how many query words appear in them and returns at most MAX_GUIAS. Words of
 * three letters or fewer are ignored, so a query made only of those finds nothing. The split
 * expects normaliza to leave plain lowercase letters; any other character would cut a word in two.
 */
function consultarManual({ texto }: Datos) {
  const palabras = normaliza(soloTexto(texto))
    .split(/[^a-z0-9]+/)
    .filter(palabra => palabra.length > 3);
  const guias = Object.entries(AYUDAS_FLUJO)
    .map(([pantalla, guia]) => {
      // The whole guide is serialised, so its keys count as text too. Matching is by substring:
      // "plan" also hits "plantilla".
      const dicho = normaliza(JSON.stringify(guia));
      return { pantalla, guia, aciertos: palabras.filter(palabra => dicho.includes(palabra)).length };
    })
    .filter(({ aciertos }) => aciertos > 0)
    .sort((a, b) => b.aciertos - a.aciertos);
  return { guias: guias.slice(0, MAX_GUIAS).map(({ pantalla, guia }) => ({ pantalla, ...guia })) };
}

/** Con una partida por analizar, agrega el desglose de la única referencia que le corresponde. */
function buscarBiblioteca({ app, obra, tarea, partida }: Consulta, datos: Datos) {
  const { biblioteca } = app.servicios;
  const texto = soloTexto(datos.texto);
  const hallado = biblioteca.buscarParaIa(texto);
  const destino = obra.s.db.listado("partidas").find(({ cod }) => partida && clave(cod) === clave(partida));
  // Outside sugerir_apu, or when the partida is not in the obra, the plain search result is
  // enough.
  if (tarea !== "sugerir_apu" || !destino) return hallado;
  const candidatas = hallado.partidas.filter(
    ({ lineas, und }) => lineas > 0 && clave(und) === clave(destino.und),
  );
  // The order matters. A code typed exactly wins, even with another unit; next comes a candidate
  // with the same unit and description; last, a candidate that stands alone. With two candidates
  // and no matching description there is no reference, rather than an arbitrary pick.
  const referencia =
    hallado.partidas.find(({ cod }) => clave(cod) === clave(texto)) ??
    candidatas.find(({ desc }) => clave(desc) === clave(destino.desc)) ??
    (candidatas.length === 1 ? candidatas[0] : undefined);
  const detalle = referencia?.cod ? biblioteca.detalleParaApu(referencia.cod) : null;
  return detalle ? { ...hallado, referencia_biblioteca: detalle } : hallado;
}

function correr(consulta: Consulta, { nombre, datos }: Llamada): unknown {
  // A task's own tools go first, so they can replace a common one of the same name, as
  // redactarSeccion does with proponer_cambios.
  const propia = consulta.propias?.[nombre];
  if (propia) return propia(datos);
  // The tool must be listed for the current task; knowing its name is not enough.
  const herramienta = HERRAMIENTAS.find(h => h.nombre === nombre && h.tareas.includes(consulta.tarea));
  if (!herramienta) throw new ErrorUsuario("Esa herramienta no está disponible en esta tarea.");
  // Tools tied to a view need no case in the switch below.
  if (herramienta.vista) return consultarVista(consulta.obra, herramienta.vista as NombreVista, datos);
  switch (nombre) {
    case "consultar_manual":
      return consultarManual(datos);
    case "buscar_biblioteca":
      return buscarBiblioteca(consulta, datos);
    case "proponer_cambios": {
      const nuevos = revisarCambios(consulta.obra.s, datos.cambios);
      // The limit covers the whole Consulta, not one call. It is checked before the push, so a
      // batch that exceeds it is rejected entire and earlier proposals stay as they were.
      if (consulta.cambios.length + nuevos.length > MAX_CAMBIOS) {
        throw new ErrorUsuario(`Como máximo ${MAX_CAMBIOS} cambios por propuesta.`);
      }
      consulta.cambios.push(...nuevos);
      return { propuestos: nuevos.length, nota: "El usuario decidirá cuáles se aplican." };
    }
  }
  throw new ErrorUsuario("Esa herramienta no está disponible.");
}

/** Un fallo se le dice al modelo, que puede corregirse: la consulta sigue. */
export function ejecutarHerramienta(consulta: Consulta, llamada: Llamada): unknown {
  // This catches only what is thrown synchronously; a tool returning a promise would reject
  // outside it.
  try {
    return correr(consulta, llamada);
  } catch (error) {
    // The text of an ErrorUsuario reaches the model as written. Other errors go to the log, and
    // the model gets only a generic message.
    if (error instanceof ErrorUsuario) return { error: error.message };
    consulta.app.log("error", `Asistente: ${llamada.nombre}`, error);
    return { error: "No se pudo consultar." };
  }
}
