// Traer del presupuesto los registros que faltan: qué se creará, antes de crearlo.

import type { Respuestas } from "../../../respuestas";
import { pedirConfirmacion } from "../../kit/dialogos";
import { textoConteo } from "../../nucleo/formato";
import type { Confirmacion } from "./confirmaciones";

type Sembrada = Pick<Respuestas["gestion:sembrarDesdeObra"], "creados" | "nuevos">;
type Creados = Sembrada["creados"];

/**
 * `satisfies` makes the compiler demand a singular and a plural for each kind in `Creados`. The
 * order of the keys is also the order of the list and of the final message.
 */
const CREADOS = {
  frentes: ["frente", "frentes"],
  actividades: ["actividad", "actividades"],
  semanas: ["plan semanal", "planes semanales"],
  compromisos: ["compromiso", "compromisos"],
  personas: ["responsable", "responsables"],
  equipos: ["equipo", "equipos"],
} as const satisfies Record<keyof Creados, readonly [string, string]>;

/**
 * Kinds with a count of zero drop out, because `flatMap` flattens the empty array. The cast is
 * needed since `Object.entries` types its keys as plain strings.
 */
const conteos = (creados: Creados) =>
  (Object.entries(CREADOS) as [keyof Creados, readonly [string, string]][]).flatMap(
    ([clave, [uno, varios]]) =>
      creados[clave] > 0 ? { clave, texto: textoConteo(creados[clave], uno, varios) } : [],
  );

export const haySembrados = (creados: Creados): boolean => conteos(creados).length > 0;

const A_LA_VISTA = 4;

/**
 * Only asks; nothing is created here. With all counts at zero the list would come out empty, a
 * case `haySembrados` detects.
 */
export const consentirSiembra = ({ creados, nuevos }: Sembrada): Promise<boolean> =>
  pedirConfirmacion(
    "Traer del presupuesto",
    <>
      <p>Se crearán estos registros. Son una propuesta: revise nombres, cantidades y fechas.</p>
      <ul>
        {conteos(creados).map(({ clave, texto }) => {
          // A kind may come without names, so the type is widened and a missing list reads as
          // empty: that line then shows only its count.
          const nombres = (nuevos as Partial<Record<string, readonly string[]>>)[clave] ?? [];
          // With six names, four are written and "y 2 más" follows; with four or fewer this is
          // zero or negative and adds nothing.
          const otros = nombres.length - A_LA_VISTA;
          return (
            <li key={clave}>
              <b>{texto}</b>
              {nombres.length > 0 && `: ${nombres.slice(0, A_LA_VISTA).join(", ")}`}
              {otros > 0 && ` y ${otros} más`}
            </li>
          );
        })}
      </ul>
      <p>Puede retirarlos todos con Ctrl+Z mientras no los use.</p>
    </>,
    "Crear registros",
  );

/**
 * Undo is offered only when something was created; otherwise there is nothing of this operation to
 * take back.
 */
export const confirmacionSiembra = (creados: Creados): Confirmacion =>
  haySembrados(creados)
    ? {
        texto: `Se crearon: ${conteos(creados)
          .map(({ texto }) => texto)
          .join(", ")}.`,
        sigue: { rotulo: "Deshacer", hacer: ({ historialPlan }) => historialPlan("deshacer") },
      }
    : { texto: "Todos los registros del presupuesto ya estaban incorporados." };
