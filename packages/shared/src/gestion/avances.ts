// Qué lee de las filas de la obra una operación de gestión, y qué escribe o borra en Avances. Vale igual en el
// servidor de una obra compartida.

import { ErrorUsuario } from "../base/errores";
import { soloTexto, texto } from "../base/leer";
import type { FilaObra, LectorObra } from "../base/tipos";
import { diaDe } from "../cierres/calendario";
import { reglasPeriodos } from "../cierres/periodos";
import { ErrorReglaCierre, periodoDeFecha, periodosConCierre } from "../cierres/politica";
import { type DocumentoGestion, deId, porId } from "./modelo";
import type { ParteGestion } from "./modelo-tablas";
import type { ContextoGestion, OperacionGestion } from "./operaciones-borrador";
import { MSG_AVANCE_EXISTE } from "./operaciones-partes";
import {
  exportacionAvance,
  type FilaAvance,
  MENSAJES_VINCULO,
  referenciaDe,
  textoDiferencias,
  type VinculoAvance,
  vinculoAvance,
} from "./vinculos";

/** La fila de Avances que acompaña a la operación: una nueva, o la que se quita. */
export type CambioAvance = { readonly escribir: FilaAvance } | { readonly borrar: string };

export interface PasoAvance {
  readonly contexto?: Partial<ContextoGestion>;
  /** Cuando la operación ya se aplicó, y en su misma transacción. */
  readonly alFinal?: () => CambioAvance;
}

interface Pedido {
  readonly lector: LectorObra;
  readonly g: DocumentoGestion;
  readonly datos: OperacionGestion["datos"];
  readonly parte: ParteGestion;
  readonly vinculo: VinculoAvance;
  readonly autor: string;
}

export const contextoDeObra = (
  lector: LectorObra,
): Pick<ContextoGestion, "contratos" | "adelantosMateriales"> => ({
  contratos: lector.listar("contrato").map(({ cod, und }) => ({ cod, und })),
  adelantosMateriales: lector
    .listar("adelantos")
    .filter(({ tipo, numero }) => tipo === "Materiales" && texto(numero) !== "")
    .map(({ numero }) => texto(numero)),
});

/** Lo producido en un mes que ya cerró se valoriza en otro: no es una corrección. */
const llegaTarde = (periodo: number | null): string =>
  `${periodo && periodo > 0 ? `El período ${periodo}` : "Ese período"} está cerrado y ya no recibe avances. El parte se conserva: registre su cantidad en Avances, con una fecha del período abierto.`;

function exigirAbierto(lector: LectorObra, fecha: unknown): void {
  const inicio = lector.listar("proyecto")[0]?.inicio;
  const periodo = periodoDeFecha(inicio, fecha);
  const cerrados = periodosConCierre(lector);
  if (cerrados.size > 0 && (!diaDe(inicio) || cerrados.has(periodo ?? 0))) {
    throw new ErrorUsuario(llegaTarde(periodo));
  }
}

/** Siempre la misma: si dos lo envían sin saber uno del otro, se paga una vez. */
const filaNueva = ({ g, parte, autor }: Pedido) => ({
  id: referenciaDe(parte),
  datos: exportacionAvance(g, parte.id, autor)!,
});

function escribir(lector: LectorObra, { id, datos }: ReturnType<typeof filaNueva>): CambioAvance {
  exigirAbierto(lector, datos.fecha);
  return { escribir: { id, ...datos } };
}

function anular({ datos, parte, vinculo }: Pedido): PasoAvance {
  if (parte.estado !== "Confirmado" || !parte.avanceExportado) return {};
  return {
    contexto: { anularAvanceBorrador: true },
    alFinal: () => {
      const { fila, estadoAvance, diferencias, huellaActual } = vinculo;
      if (!fila) throw new ErrorUsuario(MENSAJES_VINCULO.falta);
      // En borrador no se valorizó, tampoco si su mes ya cerró.
      if (estadoAvance !== "Borrador") throw new ErrorUsuario(MENSAJES_VINCULO.aprobado(estadoAvance));
      if (diferencias.length > 0 && datos.confirmarAvance !== huellaActual) {
        throw new ErrorUsuario(MENSAJES_VINCULO.editado(textoDiferencias(diferencias)));
      }
      return { borrar: fila.id };
    },
  };
}

function reparar({ parte, vinculo }: Pedido): PasoAvance {
  if (parte.estado !== "Confirmado" || !parte.avanceExportado) return {};
  if (!vinculo.falta) throw new ErrorUsuario(MSG_AVANCE_EXISTE);
  return { contexto: { avanceFaltante: true } };
}

function reconciliar(pedido: Pedido): PasoAvance {
  const paso = reparar(pedido);
  if (!paso.contexto) return paso;
  const { lector, g, datos, parte } = pedido;
  const elegido = soloTexto(datos.avance);
  if (!elegido) {
    const avance = filaNueva(pedido);
    return {
      contexto: { ...paso.contexto, avance },
      alFinal: () => escribir(lector, avance),
    };
  }
  const avances = lector.listar("avances");
  const fila = porId<FilaObra>(avances).get(elegido);
  const deOtro = g.partes.some(
    p =>
      p !== parte &&
      p.estado === "Confirmado" &&
      p.avanceExportado &&
      vinculoAvance(p, avances, g).avanceId === elegido,
  );
  if (!fila || deOtro) {
    throw new ErrorUsuario("El avance elegido no existe o ya está vinculado a otro parte.");
  }
  return { contexto: { ...paso.contexto, avance: { id: fila.id, datos: fila } } };
}

function marcar(pedido: Pedido): PasoAvance {
  const { lector, g, parte, vinculo } = pedido;
  // Ya está si se perdió el vínculo: al corregirlo otro mientras se enviaba, o con un respaldo.
  if (vinculo.fila) return { contexto: { avance: { id: vinculo.fila.id, datos: vinculo.fila } } };
  const avance = filaNueva(pedido);
  const unidad = (v: unknown) => texto(v).toLowerCase();
  return {
    contexto: { avance },
    alFinal: () => {
      const actividad = porId(g.actividades).get(parte.actividad);
      const partida = lector.listar("contrato").find(({ cod }) => cod && cod === actividad?.partida);
      if (!partida) {
        throw new ErrorUsuario("Vincule la actividad a una partida del contrato de esta obra.");
      }
      if (unidad(partida.und) !== unidad(actividad?.unidad)) {
        throw new ErrorUsuario(
          "La unidad de la actividad no coincide con la partida contractual. Verifique la conversión antes de registrar el avance.",
        );
      }
      return escribir(lector, avance);
    },
  };
}

const PASOS: Readonly<Record<string, (pedido: Pedido) => PasoAvance>> = {
  anular_parte: anular,
  reconciliar_avance: reconciliar,
  desvincular_avance: reparar,
  marcar_avance: marcar,
};
/** Las operaciones que tocan filas de Avances. */
export const CON_AVANCES: readonly string[] = Object.keys(PASOS);

/** En un mes ya valorizado, el avance no se pagaría nunca. */
function admitido(lector: LectorObra, cambio: CambioAvance): CambioAvance {
  if ("borrar" in cambio) return cambio;
  const { id } = cambio.escribir;
  try {
    reglasPeriodos(lector, "avances", [
      { tbl: "avances", id, antes: null, despues: cambio.escribir as FilaObra },
    ]);
  } catch (error) {
    throw error instanceof ErrorReglaCierre ? new ErrorUsuario(error.message, error.motivo) : error;
  }
  return cambio;
}

export function prepararAvance(
  lector: LectorObra,
  g: DocumentoGestion,
  { accion, datos }: OperacionGestion,
  autor: string,
): PasoAvance {
  const parte = CON_AVANCES.includes(accion) && deId(g.partes, soloTexto(datos?.id));
  // Sin parte, la propia operación se niega.
  if (!parte) return {};
  const vinculo = vinculoAvance(parte, lector.listar("avances"), g);
  const paso = PASOS[accion]!({ lector, g, datos, parte, vinculo, autor });
  const { alFinal } = paso;
  return alFinal ? { ...paso, alFinal: () => admitido(lector, alFinal()) } : paso;
}
