// Crear y editar un registro. Solo se escriben en su estado inicial: lo demás tiene su propia operación.
import { addDays, diffDays } from "../base/dates";
import { ErrorUsuario, mensajeDe } from "../base/errores";
import { memorizar } from "../base/memorizar";
import { seguirCodigos } from "./cronograma-enlaces";
import { validarSeguimiento } from "./cronograma-seguimiento";
import { buscar, type DocumentoGestion, deId, fijar } from "./modelo";
import { type Entrada, rechazar, texto } from "./modelo-lectores";
import { conProduccion } from "./modelo-partes";
import { type Buscar, CAMPOS_G, type CampoG, esTablaG, type RegistroG, type TablaG } from "./modelo-tablas";
import {
  type AplicarAccion,
  type Borrador,
  type ContextoGestion,
  cambiar,
  poner,
} from "./operaciones-borrador";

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

/** Nació antes que el contrato, o este cambió el código de su partida: se vincula aunque ya tenga producción. */
export const sinPartidaVigente = (
  { partida }: Pick<RegistroG<"actividades">, "partida">,
  { contratos }: Pick<ContextoGestion, "contratos">,
): boolean => partida === "" || (contratos !== undefined && !contratos.some(({ cod }) => cod === partida));

// ——— Lo que cada lista no admite ———

interface Regla<T extends TablaG> {
  /** Sobre lo pedido y el registro que ya estaba, si se edita. */
  admitir?(g: DocumentoGestion, datos: Entrada, previo: RegistroG<T> | undefined): void;
  /** Sobre lo que cambia de un registro que otros ya usan. */
  conservar?(
    g: DocumentoGestion,
    antes: RegistroG<T>,
    ahora: RegistroG<T>,
    contexto: Pick<ContextoGestion, "contratos">,
  ): void;
  /** Lo que otros registros cambian con él. */
  arrastrar?(g: Borrador, antes: RegistroG<T>, ahora: RegistroG<T>): void;
}

const soloMientras = <E extends string>(inicial: E) => ({
  admitir: (_g: DocumentoGestion, _datos: Entrada, previo: { readonly estado: string } | undefined) =>
    rechazar(
      !!previo && previo.estado !== inicial,
      "El registro está confirmado. Use una operación de corrección documentada.",
    ),
});

const REGLAS: { readonly [T in TablaG]?: Regla<T> } = {
  semanas: {
    ...soloMientras("Borrador"),
    // Los compromisos que quedarían fuera de la semana se corren con ella: si no, el plan no se podría mover.
    arrastrar(g, antes, { id, inicio }) {
      const dias = diffDays(inicio, antes.inicio);
      for (const compromiso of g.compromisos.filter(({ semana }) => semana === id)) {
        const { hasta } = compromiso;
        if (hasta < inicio || hasta > addDays(inicio, 6))
          cambiar(g, "compromisos", compromiso, { hasta: addDays(hasta, dias) });
      }
    },
  },
  partes: soloMientras("Borrador"),
  compras: soloMientras("Borrador"),
  requerimientos: soloMientras("Borrador"),
  restricciones: soloMientras("Abierta"),
  incidencias: soloMientras("Abierta"),
  compromisos: {
    admitir(g, datos, previo) {
      // Quien edita solo envía lo que cambia.
      const planes = [texto({ ...previo, ...datos }, "semana"), ...(previo ? [previo.semana] : [])];
      rechazar(
        planes.some(plan => buscar(g, "semanas", plan).estado !== "Borrador"),
        "El plan semanal ya está comprometido; su contenido se conserva.",
      );
    },
  },
  cotizaciones: {
    admitir: (g, _datos, previo) =>
      rechazar(
        !!previo && g.compras.some(({ cotizacion }) => cotizacion === previo.id),
        "La cotización tiene una compra aprobada y se conserva.",
      ),
  },
  actividades: {
    conservar: (g, antes, ahora, contexto) =>
      rechazar(
        (["unidad", "frente", "partida"] as const).some(
          campo =>
            antes[campo] !== ahora[campo] && !(campo === "partida" && sinPartidaVigente(antes, contexto)),
        ) && tieneAlcanceFijo(g, antes.id),
        "La unidad, frente y partida de una actividad comprometida se conservan.",
      ),
  },
  materiales: {
    conservar: (g, antes, ahora) =>
      rechazar(
        antes.unidad !== ahora.unidad &&
          [...g.movimientos, ...g.necesidades].some(({ material }) => material === antes.id),
        "La unidad de un material utilizado no se cambia; registre otro material.",
      ),
  },
};

/** Por qué ya no se guarda ese registro; nulo si se guarda. */
export function motivoSinGuardar(
  g: DocumentoGestion,
  tabla: TablaG,
  datos: Entrada,
  previo?: RegistroG,
): string | null {
  try {
    (REGLAS[tabla] as Regla<TablaG> | undefined)?.admitir?.(g, datos, previo);
    return null;
  } catch (error) {
    return mensajeDe(error);
  }
}

/** Si el registro todavía se edita; lo confirmado tiene sus propias operaciones. */
export const admiteEdicion = (g: DocumentoGestion, tabla: TablaG, previo: RegistroG): boolean =>
  motivoSinGuardar(g, tabla, {}, previo) === null;

/** Una actividad nueva va tras las que hacen su misma partida, y el número de las demás no cambia. */
const alFinal = ({ actividades }: DocumentoGestion, partida: unknown): Entrada => ({
  orden: actividades.length,
  padre: (partida && actividades.findLast(otra => otra.partida === partida)?.padre) || "",
});

function guardarEn<T extends TablaG>(
  g: Borrador,
  tabla: T,
  datos: Entrada,
  idNuevo: string,
  contexto: ContextoGestion,
): void {
  const regla = REGLAS[tabla] as Regla<T> | undefined;
  const id = texto(datos, "id", { opcional: true }) || idNuevo;
  const previo = deId<{ readonly id: string }>(g[tabla], id) as RegistroG<T> | undefined;
  regla?.admitir?.(g, datos, previo);
  const nuevo = registro(g, tabla, { ...(previo ?? alFinal(g, datos.partida)), ...datos }, id);
  if (previo) regla?.conservar?.(g, previo, nuevo, contexto);
  poner(g, tabla, nuevo);
  if (previo) regla?.arrastrar?.(g, previo, nuevo);
}

export const guardar: AplicarAccion = (g, { id, tabla, datos }, contexto) => {
  if (!esTablaG(tabla)) throw new ErrorUsuario("Seleccione un registro válido.");
  const { actividades } = g;
  guardarEn(g, tabla, datos, id, contexto);
  if (g.actividades === actividades) return;
  g.actividades = seguirCodigos(actividades, g.actividades);
  validarSeguimiento(g, contexto.hoy);
};
