// Los partes de campo y sus filas de Avances: qué escribe o borra cada operación, y cómo está cada vínculo.
import { randomUUID } from "node:crypto";
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import { ErrorUsuario } from "@marevia/shared/errores";
import { type DocumentoGestion, deId, fijar, porId } from "@marevia/shared/gestion/modelo";
import type { ParteGestion } from "@marevia/shared/gestion/modelo-tablas";
import type { ContextoGestion, OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { MSG_AVANCE_EXISTE } from "@marevia/shared/gestion/operaciones-partes";
import {
  type DiferenciaAvance,
  exportacionAvance,
  type FilaAvance,
  MENSAJES_VINCULO,
  textoDiferencias,
  type VinculoAvance,
  vinculoAvance,
} from "@marevia/shared/gestion/vinculos";
import { soloTexto, texto } from "@marevia/shared/leer";
import { avanceProtegido, periodosCerrados } from "../../db/reglas";
import type { ObraSesion } from "../../db/sesion";
import { memoriaDe, partesExportados, partidasDe } from "./memoria";

const inicioDe = ({ db }: ObraSesion): string => texto(db.listado("proyecto")[0]?.inicio);

/** El parte con el estado de su fila de Avances; null si no existe. */
function vinculoLocal(
  { db }: ObraSesion,
  g: DocumentoGestion,
  id: string,
): { parte: ParteGestion; vinculo: VinculoAvance } | null {
  const parte = deId(g.partes, id);
  return parte ? { parte, vinculo: vinculoAvance(parte, db.listado("avances"), g) } : null;
}

// ——— Lo que acompaña a una operación ———

export interface PasoAvance {
  contexto?: Partial<ContextoGestion>;
  /** Escribe o borra la fila, cuando la operación ya se aplicó y dentro de su transacción. */
  alFinal?: () => void;
}

interface Pedido {
  sesion: ObraSesion;
  g: DocumentoGestion;
  datos: OperacionGestion["datos"];
  autor: string;
  parte: ParteGestion;
  vinculo: VinculoAvance;
}

function filaNueva({ g, parte, autor }: Pedido) {
  const datos = exportacionAvance(g, parte.id, autor)!;
  return { id: randomUUID(), datos };
}

function anular({ sesion, datos, parte, vinculo }: Pedido): PasoAvance {
  if (parte.estado !== "Confirmado" || !parte.avanceExportado) return {};
  return {
    contexto: { anularAvanceBorrador: true },
    alFinal: () => {
      const { fila, estadoAvance, diferencias, huellaActual } = vinculo;
      if (!fila) throw new ErrorUsuario(MENSAJES_VINCULO.falta);
      if (estadoAvance !== "Borrador") throw new ErrorUsuario(MENSAJES_VINCULO.aprobado(estadoAvance));
      if (avanceProtegido(sesion.db, { fecha: texto(fila.fecha) })) {
        throw new ErrorUsuario(MENSAJES_VINCULO.cerrado(periodoDeFecha(inicioDe(sesion), fila.fecha)));
      }
      if (diferencias.length > 0 && datos.confirmarAvance !== huellaActual) {
        throw new ErrorUsuario(MENSAJES_VINCULO.editado(textoDiferencias(diferencias)));
      }
      sesion.borrarFilas("avances", [fila.id]);
    },
  };
}

function reparar(pedido: Pedido): PasoAvance {
  const { parte, vinculo } = pedido;
  if (parte.estado !== "Confirmado" || !parte.avanceExportado) return {};
  if (!vinculo.falta) throw new ErrorUsuario(MSG_AVANCE_EXISTE);
  return { contexto: { avanceFaltante: true } };
}

function reconciliar(pedido: Pedido): PasoAvance {
  const paso = reparar(pedido);
  if (!paso.contexto) return paso;
  const { sesion, g, datos, parte } = pedido;
  const elegido = soloTexto(datos.avance);
  if (!elegido) {
    const avance = filaNueva(pedido);
    return {
      contexto: { ...paso.contexto, avance },
      alFinal: () => void sesion.guardarFilas("avances", [{ id: avance.id, ...avance.datos }]),
    };
  }
  const avances = sesion.db.listado("avances");
  const fila = porId<FilaAvance>(avances).get(elegido);
  const deOtro = partesExportados(sesion.db, g).some(
    p => p !== parte && vinculoAvance(p, avances, g).avanceId === elegido,
  );
  if (!fila || deOtro) {
    throw new ErrorUsuario("El avance elegido no existe o ya está vinculado a otro parte.");
  }
  return { contexto: { ...paso.contexto, avance: { id: fila.id, datos: fila } } };
}

function marcar(pedido: Pedido): PasoAvance {
  const { sesion, g, parte } = pedido;
  const avance = filaNueva(pedido);
  const unidad = (v: unknown) => texto(v).toLowerCase();
  return {
    contexto: { avance },
    alFinal: () => {
      const actividad = porId(g.actividades).get(parte.actividad);
      const partida = sesion.db.listado("contrato").find(({ cod }) => cod && cod === actividad?.partida);
      if (!partida) {
        throw new ErrorUsuario("Vincule la actividad a una partida del contrato de esta obra.");
      }
      if (unidad(partida.und) !== unidad(actividad?.unidad)) {
        throw new ErrorUsuario(
          "La unidad de la actividad no coincide con la partida contractual. Verifique la conversión antes de registrar el avance.",
        );
      }
      if (sesion.db.listado("avances").some(({ ref }) => ref === avance.datos.ref)) {
        throw new ErrorUsuario("Este parte ya tiene un avance registrado.");
      }
      sesion.guardarFilas("avances", [{ id: avance.id, ...avance.datos }]);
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

export function prepararAvance(
  sesion: ObraSesion,
  g: DocumentoGestion,
  { accion, datos }: OperacionGestion,
  autor: string,
): PasoAvance {
  if (!CON_AVANCES.includes(accion)) return {};
  const local = vinculoLocal(sesion, g, soloTexto(datos?.id));
  // Sin parte, la propia operación se niega.
  return local ? PASOS[accion]!({ sesion, g, datos, autor, ...local }) : {};
}

// ——— Los vínculos que muestra la pantalla ———

export interface VinculoParteAvance extends Omit<VinculoAvance, "fila"> {
  readonly diferencias: DiferenciaAvance[];
  /** Su avance está en un período cerrado. */
  readonly cerrado: boolean;
  readonly periodo: number | null;
  /** Filas de Avances que podrían ser la que falta. */
  readonly candidatos: readonly { id: string; ref: string; fecha: string; cant: number }[];
}

const MAX_CANDIDATOS = 20;

/** El vínculo de un parte, mientras no cambie nada de lo que dice. */
interface Hecho {
  lee: readonly unknown[];
  vinculo: VinculoParteAvance;
}
const hechos = new WeakMap<ParteGestion, Hecho>();

/** Por parte enviado a Avances. */
export function vinculosAvances(
  sesion: ObraSesion,
  g: DocumentoGestion,
): Readonly<Record<string, VinculoParteAvance>> {
  const { db } = sesion;
  const partes = partesExportados(db, g);
  const avances = db.listado("avances");
  const cierres = db.listado("cierres");
  const inicio = inicioDe(sesion);
  return memoriaDe(db).etapa(
    "vinculos",
    [partes, avances, partidasDe(db, g), cierres, inicio],
    () => {
      const cerrados = periodosCerrados(db);
      const filas = porId<FilaAvance>(avances);
      const actividades = porId(g.actividades);
      const vincular = (parte: ParteGestion): VinculoParteAvance => {
        const propia = parte.avanceId ? filas.get(parte.avanceId) : undefined;
        const partida = actividades.get(parte.actividad)?.partida;
        const lee = [propia, partida, cierres, inicio];
        const hecho = hechos.get(parte);
        if (propia && hecho?.lee.every((valor, i) => valor === lee[i])) return hecho.vinculo;
        const { fila, ...resto } = vinculoAvance(parte, avances, g);
        const vinculo = fijar({
          ...resto,
          cerrado: !!fila && avanceProtegido(db, { fecha: texto(fila.fecha) }, cerrados),
          periodo: fila ? periodoDeFecha(inicio, fila.fecha) : null,
          candidatos: [],
        });
        hechos.set(parte, { lee, vinculo });
        return vinculo;
      };
      const vinculos = partes.map(vincular);
      const ocupados = new Set(vinculos.map(({ avanceId }) => avanceId));
      const candidatosDe = ({ actividad }: ParteGestion) =>
        avances
          .filter(a => !ocupados.has(a.id) && texto(a.par) === (actividades.get(actividad)?.partida ?? ""))
          .slice(0, MAX_CANDIDATOS)
          .map(a => ({ id: a.id, ref: texto(a.ref), fecha: texto(a.fecha), cant: Number(a.cant ?? 0) }));
      const conCandidatos = vinculos.map((vinculo, i) =>
        vinculo.falta ? { ...vinculo, candidatos: candidatosDe(partes[i]!) } : vinculo,
      );
      return fijar(Object.fromEntries(conCandidatos.map(vinculo => [vinculo.parte, vinculo])));
    },
    1,
  );
}
