// Crear y editar un registro. Solo se escriben en su estado inicial: lo demás tiene su propia operación.
import { ErrorUsuario } from "../errores";
import { memorizar } from "../memorizar";
import { validarSeguimiento } from "./cronograma-seguimiento";
import { buscar, type DocumentoGestion, deId, fijar } from "./modelo";
import { type Entrada, texto } from "./modelo-lectores";
import { conProduccion } from "./modelo-partes";
import { type Buscar, CAMPOS_G, type CampoG, esTablaG, type RegistroG, type TablaG } from "./modelo-tablas";
import { type AplicarAccion, poner } from "./operaciones-borrador";

/** El registro que sale de esos datos, o el mensaje del primer campo que no sirve. */
export function registro<T extends TablaG>(
  g: DocumentoGestion,
  tabla: T,
  entrada: Entrada,
  id: string,
): RegistroG<T> {
  const campos = Object.entries<CampoG>(CAMPOS_G[tabla]);
  const buscarEn: Buscar = (otra, suyo) => buscar(g, otra, suyo) as unknown as Entrada;
  for (const [clave, campo] of campos) if (campo.primero) campo.leer(entrada, clave, buscarEn);
  const leidos = campos.map(([clave, campo]) => [clave, campo.leer(entrada, clave, buscarEn)]);
  const conValor = leidos.filter(([, valor]) => valor !== undefined);
  return fijar({ id, ...Object.fromEntries(conValor) }) as RegistroG<T>;
}

const comprometidas = memorizar(
  (
    compromisos: readonly RegistroG<"compromisos">[],
    semanas: readonly RegistroG<"semanas">[],
  ): ReadonlySet<string> => {
    const borradores = new Set(semanas.filter(s => s.estado === "Borrador").map(({ id }) => id));
    return new Set(compromisos.filter(c => !borradores.has(c.semana)).map(({ actividad }) => actividad));
  },
);

/** Ya se prometió o se produjo algo de ella: lo que mide su cantidad no puede cambiar. */
export const tieneAlcanceFijo = (g: DocumentoGestion, actividad: string): boolean =>
  comprometidas(g.compromisos, g.semanas).has(actividad) || conProduccion(g, actividad);

const TERMINADOS = new Set(["Liberada", "Cerrada"]);
const DE_UN_SOLO_BORRADOR: readonly TablaG[] = ["semanas", "partes", "compras", "requerimientos"];

function exigirEditable(tabla: TablaG, previo: Entrada): void {
  const estado = String(previo.estado ?? "");
  const cerrado = DE_UN_SOLO_BORRADOR.includes(tabla)
    ? estado !== "Borrador"
    : (tabla === "restricciones" || tabla === "incidencias") && TERMINADOS.has(estado);
  if (cerrado) {
    throw new ErrorUsuario("El registro está confirmado. Use una operación de corrección documentada.");
  }
}

const rechazar = (seCumple: boolean, mensaje: string): void => {
  if (seCumple) throw new ErrorUsuario(mensaje);
};

/** Lo que no admite un cambio porque otros registros ya lo usan. */
const EN_USO: {
  readonly [T in TablaG]?: (g: DocumentoGestion, antes: RegistroG<T>, ahora: RegistroG<T>) => void;
} = {
  actividades: (g, antes, ahora) =>
    rechazar(
      (["unidad", "frente", "partida"] as const).some(campo => antes[campo] !== ahora[campo]) &&
        tieneAlcanceFijo(g, antes.id),
      "La unidad, frente y partida de una actividad comprometida se conservan.",
    ),
  materiales: (g, antes, ahora) =>
    rechazar(
      antes.unidad !== ahora.unidad &&
        [...g.movimientos, ...g.necesidades].some(({ material }) => material === antes.id),
      "La unidad de un material utilizado no se cambia; registre otro material.",
    ),
};

export const guardar: AplicarAccion = (g, { id: idOperacion, tabla, datos }, { hoy }) => {
  if (!esTablaG(tabla)) throw new ErrorUsuario("Seleccione un registro válido.");
  const id = texto(datos, "id", { opcional: true }) || idOperacion;
  const previo = deId(g[tabla] as readonly RegistroG[], id);
  if (previo) exigirEditable(tabla, previo as unknown as Entrada);
  if (tabla === "compromisos") {
    const planes = [texto(datos, "semana"), ...(previo ? [(previo as RegistroG<"compromisos">).semana] : [])];
    rechazar(
      planes.some(plan => buscar(g, "semanas", plan).estado !== "Borrador"),
      "El plan semanal ya está comprometido; su contenido se conserva.",
    );
  }
  rechazar(
    tabla === "cotizaciones" && !!previo && g.compras.some(({ cotizacion }) => cotizacion === id),
    "La cotización tiene una compra aprobada y se conserva.",
  );
  const nuevo = registro(g, tabla, { ...previo, ...datos }, id);
  if (previo) (EN_USO[tabla] as ((...args: unknown[]) => void) | undefined)?.(g, previo, nuevo);
  poner(g, tabla, nuevo);
  if (tabla === "actividades") validarSeguimiento(g, hoy);
};
