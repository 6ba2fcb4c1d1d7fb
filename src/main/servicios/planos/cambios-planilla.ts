// Lo que una importación escribe y borra en la planilla, y cuánto tendrá después cada partida.
import { clave as claveCodigo } from "@marevia/shared/base/leer";
import type { ValorFila } from "@marevia/shared/base/tipos";
import { esPartida, filaDeMetradoDirecto } from "@marevia/shared/metrados/metrados-planilla";
import { claveDecisiones, type DecisionesPlano } from "@marevia/shared/metrados/planos";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe } from "../filas";
import { metradoEnFuente } from "../metrados/importar-metrados-revisar";
import { adaptarMetrados } from "../metrados/metrados-motor";
import { referenciasNuevas } from "../metrados/metrados-refs";
import { CAMPOS, type FilaExistente, ordenesNuevas } from "./comparar";
import type { Manual, Preparado } from "./comparar-planilla";
import type { FilaPlano } from "./filas";
import type { ResumenPartidaPlano } from "./preparar";
import { MARCA_ACERO, MARCA_BRUTA } from "./sustento";

/** Lo propio de las barras y los vínculos: la fila pasa a ser una medida del plano. */
const VACIOS = { tipo: null, diam: null, np: null, ng: null, nemp: null, dist: null, vinc: null };

function filaGuardada(fila: FilaPlano): Record<string, ValorFila> {
  const marca = fila.metodo === "Acero" ? MARCA_ACERO : fila.bruta ? MARCA_BRUTA : "";
  return {
    ...Object.fromEntries(CAMPOS.map(campo => [campo, fila[campo]])),
    ...VACIOS,
    oper: fila.oper ?? "Suma",
    sust: fila.sust + marca,
  };
}

/** Todas las manuales, menos los grupos que aún multiplican a filas que se quedan. */
function manualesPorBorrar(
  existentes: readonly FilaExistente[],
  manuales: readonly Manual[],
  borradas: ReadonlySet<string>,
): string[] {
  const ids = new Set(manuales.flatMap(({ ids }) => ids));
  const enUso = new Set(
    existentes.flatMap(({ fila }) =>
      ids.has(fila.id) || borradas.has(fila.id) || !fila.grupo ? [] : fila.grupo,
    ),
  );
  return [...ids].filter(id => !enUso.has(id));
}

interface CambiosPlanilla {
  readonly borrar: ReadonlySet<string>;
  readonly filas: readonly FilaParcial[];
  /** Las partidas cuyo metrado directo pasa a la planilla o se reemplaza. */
  readonly sinDirecto: readonly string[];
}

export function cambiosDe(
  { comparacion, existentes, manuales }: Preparado,
  { quitarAusentes, reemplazarManuales, tomarPlano }: DecisionesPlano,
): CambiosPlanilla {
  const { nuevas, cambian, corregidas, reemplazadas, ausentes, renombradas } = comparacion;
  const borrar = new Set([...reemplazadas, ...(quitarAusentes ? ausentes : [])].map(({ id }) => id));
  if (reemplazarManuales) for (const id of manualesPorBorrar(existentes, manuales, borrar)) borrar.add(id);

  const directos = manuales.filter(({ metd }) => metd !== null);
  const agregadas = [
    ...(reemplazarManuales ? [] : directos).map(({ par, metd }) => ({ par, ...filaDeMetradoDirecto(metd) })),
    ...nuevas.map(fila => ({ ...filaGuardada(fila), par: fila.par })),
  ];
  const filasObra = existentes.map(({ fila }) => fila);
  const ordenes = ordenesNuevas(agregadas, filasObra);
  const referencias = referenciasNuevas(filasObra, agregadas.length);
  return {
    borrar,
    filas: [
      ...[...cambian, ...corregidas].flatMap(({ fila, id, aMano, sust }): FilaParcial[] => {
        if (!aMano || tomarPlano) return [{ id, ...filaGuardada(fila) }];
        return sust === null ? [] : [{ id, sust }];
      }),
      ...renombradas.filter(({ id }) => !borrar.has(id)),
      ...agregadas.map((fila, i) => ({ ...fila, ref: referencias[i]!, ord: ordenes[i]! })),
    ],
    sinDirecto: directos.map(({ idPartida }) => idPartida),
  };
}

// ——— Cuánto tendrá cada partida ———

export interface PartidaPrevia extends ResumenPartidaPlano {
  readonly hoy: number | null;
  /** Su metrado después de importar, según lo que se decida. */
  readonly tendra: Readonly<Record<string, number | null>>;
}
/** Cuánto tiene y tendrá cada partida: la planilla que quedaría, medida como las demás. */
export function conMetrados(sesion: ObraSesion, preparado: Preparado): PartidaPrevia[] {
  const { porPartida } = preparado;
  const { db } = sesion;
  const proyecto = proyectoDe(sesion);
  const partidas = db.listado<string>("partidas");
  const todas = db.listado<string>("metrados");
  // Medir solo sus planillas basta, salvo que alguna copie a otra partida.
  const suyas = new Set(porPartida.map(({ par }) => claveCodigo(par)));
  const enJuego = todas.filter(({ par }) => suyas.has(claveCodigo(par)));
  const metrados = enJuego.some(({ tipo }) => tipo === "Vínculo") ? todas : enJuego;

  const medir = (filas: typeof metrados, sinDirecto: ReadonlySet<string>) => {
    const vaciadas = partidas.map(fila => (sinDirecto.has(fila.id) ? { ...fila, metd: null } : fila));
    const porCodigo = new Map(vaciadas.filter(esPartida).map(fila => [claveCodigo(fila.cod), fila]));
    const adaptacion = adaptarMetrados(filas, vaciadas, proyecto);
    return (par: string) => metradoEnFuente(adaptacion, porCodigo.get(claveCodigo(par))!);
  };
  const hoy = medir(metrados, new Set());
  const despues = decisionesPosibles(preparado).map(decision => {
    const { borrar, filas, sinDirecto } = cambiosDe(preparado, decision);
    const escritas = new Map(filas.flatMap(fila => (fila.id ? [[fila.id, fila]] : [])));
    const quedan = metrados
      .filter(({ id }) => !borrar.has(id))
      .map(fila => ({ ...fila, ...escritas.get(fila.id) }));
    const nuevas = filas.filter(({ id }) => !id).map((fila, i) => ({ ...fila, id: `nueva ${i}` }));
    const medida = medir([...quedan, ...nuevas] as typeof metrados, new Set(sinDirecto));
    return [claveDecisiones(decision), medida] as const;
  });
  return porPartida.map(partida => ({
    ...partida,
    hoy: hoy(partida.par),
    tendra: Object.fromEntries(despues.map(([clave, metrado]) => [clave, metrado(partida.par)])),
  }));
}

/** Las respuestas que el usuario puede dar a lo que se le pregunta. */
function decisionesPosibles({ comparacion, manuales }: Preparado): DecisionesPlano[] {
  const { ausentes, cambian, corregidas } = comparacion;
  const segun = (sePregunta: boolean) => (sePregunta ? [false, true] : [false]);
  const aMano = [...cambian, ...corregidas].some(fila => fila.aMano);
  return segun(ausentes.length > 0).flatMap(quitarAusentes =>
    segun(manuales.length > 0).flatMap(reemplazarManuales =>
      segun(aMano).map(tomarPlano => ({ quitarAusentes, reemplazarManuales, tomarPlano })),
    ),
  );
}
