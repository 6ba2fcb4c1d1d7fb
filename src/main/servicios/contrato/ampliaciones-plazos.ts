// El plazo del contrato: el original, lo que suman las ampliaciones aprobadas y lo que corren las suspensiones.
import { Habiles } from "@marevia/shared/norma/plazos-habiles";
import {
  clave,
  deCodigo,
  type Lectura,
  leerProyecto,
  numero,
  type Proyecto,
  proyectoDe,
  texto,
} from "../filas";
import { estadoDeAmpliacion } from "./ampliaciones-observaciones";
import {
  APROBADAS,
  claveDePlazos,
  type EtapaAmpliacion,
  leerAmpliacion,
  type MarcoDePlazos,
  tramiteDe,
} from "./ampliaciones-tramite";
import { dia, porEscritura } from "./observar";
import {
  calcularSuspensiones,
  diasSuspendidos,
  type EstadoSuspension,
  seSuperponen,
  terminoDe,
} from "./suspensiones";

export interface EstadoAmpliacion {
  id: string;
  cod: string;
  causal: string;
  estado: string;
  dias_sol: number | null;
  dias_sup: number | null;
  dias_apr: number | null;
  /** Hasta cuándo solicita el contratista, opina el supervisor y resuelve la entidad: ISO o vacío. */
  limSol: string;
  limSup: string;
  limEnt: string;
  /** Días de la aprobación ficta, cuando venció el plazo de la entidad. */
  ficta: number | null;
  /** Días que suma al plazo. */
  cuenta: number;
  est: string;
  etapas: readonly EtapaAmpliacion[];
  norma: string;
}

export interface PlazoContractual {
  original: number | null;
  ampliaciones: number;
  reducciones: number;
  calculado: number | null;
  proyecto: number | null;
  registradas: number;
  /** Fin del plazo calculado, fecha ISO. */
  termino: string | null;
  difiere: boolean;
  suspension: number;
  suspAplicada: number;
  suspEnCurso: number;
  difiereSusp: boolean;
}

/** Una por fila, en el orden de la tabla. */
export const estadoAmpliaciones = porEscritura(
  (sesion: Lectura, hoy: string): readonly EstadoAmpliacion[] => {
    const { db } = sesion;
    const proyecto: Proyecto = proyectoDe(sesion) ?? {};
    const marco: MarcoDePlazos = {
      proyecto,
      clave: claveDePlazos(proyecto),
      habiles: new Habiles(proyecto.dias_no_habiles),
      hoy,
    };
    const leidas = db.listado("ampliaciones").map(fila => ({ fila, a: leerAmpliacion(fila) }));
    // Una denegada no suma días: su causal puede volver a pedirse.
    const suma = ({ a }: (typeof leidas)[number]) => a.estado !== "Denegada";
    const lapso = ({ a }: (typeof leidas)[number]) => ({ desde: a.inicio, hasta: a.fin || hoy });
    return leidas.map(propia => {
      const { fila, a } = propia;
      const tramite = tramiteDe(fila, a, marco);
      const otra = leidas.find(
        o =>
          o !== propia &&
          [o, propia].every(suma) &&
          o.a.inicio &&
          a.inicio &&
          seSuperponen(lapso(o), lapso(propia)),
      );
      const { norma, limSol, limSup, limEnt, ficta, cuenta, etapas } = tramite;
      return {
        id: fila.id,
        cod: a.cod,
        causal: a.causal,
        estado: a.estado,
        dias_sol: a.solicitados,
        dias_sup: a.delSupervisor,
        dias_apr: a.aprobados,
        limSol,
        limSup,
        limEnt,
        ficta,
        cuenta,
        est: estadoDeAmpliacion(fila, a, tramite, {
          marco,
          vinculado: deCodigo(db.listado("modif_docs"), "cod", a.vinculado)[0],
          superpuesta: otra ? otra.a.cod : null,
          conRecepcion: db.contar("recepcion") > 0,
        }),
        etapas,
        norma,
      };
    });
  },
);

export const estadoSuspensiones = porEscritura(calcularSuspensiones);

/** Un documento anulado no quita días. */
const diasReducidos = ({ db }: Lectura): number =>
  db
    .listado("modif_docs")
    .filter(d => texto(d.tipo) === "Reducción" && dia(d.res_fecha) && texto(d.estado) !== "Anulado")
    .reduce((suma, { plazo_dias }) => suma + (numero(plazo_dias) ?? 0), 0);

export const plazoCalculado = porEscritura((sesion: Lectura, hoy: string): PlazoContractual => {
  const { proyecto: obra, num, monto } = leerProyecto(sesion);
  const suspensiones = sesion.db.listado("suspensiones");
  const registradas = sesion.db.contar("ampliaciones");
  const [inicio, original, proyecto] = [dia(obra.inicio), num("plazo_orig"), num("plazo")];
  const ampliaciones = estadoAmpliaciones(sesion, hoy).reduce((suma, { cuenta }) => suma + cuenta, 0);
  const reducciones = diasReducidos(sesion);
  const calculado = original === null ? null : original + ampliaciones - reducciones;
  const vigente = calculado ?? (registradas === 0 && reducciones === 0 ? proyecto : null);
  const suspension = diasSuspendidos(inicio, suspensiones);
  const suspAplicada = Math.max(0, Math.trunc(monto("dias_susp")));
  // Un plazo subido a mano se documenta antes de reducirlo.
  const porReducir = reducciones > 0 && proyecto === original;
  // Más corto que el calculado: se anuló lo que lo redujo.
  const acortado = proyecto !== null && calculado !== null && proyecto < calculado;
  return {
    original,
    ampliaciones,
    reducciones,
    calculado,
    proyecto,
    registradas,
    termino: terminoDe(inicio, vigente, suspensiones) || null,
    difiere: (registradas > 0 || porReducir || acortado) && calculado !== null && calculado !== proyecto,
    suspension,
    suspAplicada,
    suspEnCurso: estadoSuspensiones(sesion, hoy).filter(({ enCurso }) => enCurso).length,
    difiereSusp: suspension !== suspAplicada,
  };
});

/** Las ampliaciones o suspensiones de un código, escrito como se escriba: dos personas pudieron usar el mismo. */
export const delCodigo = <E extends { readonly cod: string }>(
  estados: readonly E[],
  cod: unknown,
): readonly E[] => {
  const buscado = clave(cod);
  return buscado === "" ? [] : estados.filter(estado => clave(estado.cod) === buscado);
};

/** Lo que autorizan juntas las ampliaciones de un código. */
export function ampliacionDe(
  estados: readonly EstadoAmpliacion[],
  cod: unknown,
): EstadoAmpliacion | undefined {
  const suyas = delCodigo(estados, cod);
  const una = suyas.find(({ estado }) => APROBADAS.includes(estado)) ?? suyas[0];
  return una && { ...una, cuenta: suyas.reduce((suma, { cuenta }) => suma + cuenta, 0) };
}

/** Y sus suspensiones, de la primera que empieza a la última que termina. */
export function suspensionDe(
  estados: readonly EstadoSuspension[],
  cod: unknown,
): EstadoSuspension | undefined {
  const [una, ...otras] = delCodigo(estados, cod).toSorted((a, b) => (a.f_ini < b.f_ini ? -1 : 1));
  if (!una || otras.length === 0) return una;
  const fines = [una, ...otras].map(({ hasta }) => hasta).sort();
  const dias = [una, ...otras].flatMap(suspension => suspension.dias ?? []);
  return {
    ...una,
    // Una sigue en curso.
    hasta: fines[0] ? fines.at(-1)! : "",
    dias: dias.length === 0 ? null : dias.reduce((suma, n) => suma + n),
  };
}
