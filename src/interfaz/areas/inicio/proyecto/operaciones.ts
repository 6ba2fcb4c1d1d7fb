// Lo que cambia en una obra por decisión documentada: sus parámetros con períodos cerrados y las reglas
// con que se calcula.

import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { operarConPermiso, pedirDatos, type RespuestaOperacion } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { vaciarConAviso } from "../../../nucleo/peticiones";
import { validadorFormulario } from "../../../textos/formularios";

/**
 * Shared path of the three operations below: runs the channel through the permission dialog,
 * announces the success and reduces the answer to a boolean.
 */
async function operar(
  canal: CanalInvoke,
  datos: object,
  { titulo, boton, hecho }: { titulo: string; boton: string; hecho?: string },
): Promise<boolean> {
  const respuesta = (await operarConPermiso(canal, datos, titulo, boton)) as RespuestaOperacion | null;
  // The message in the answer goes before the caller's own text. With neither, the operation
  // succeeds without a notice and still returns true.
  const mensaje = respuesta?.ok && (respuesta.mensaje || hecho);
  if (mensaje) mostrarAviso("ok", mensaje);
  // The strict comparison turns a null answer into false as well, so callers need not tell a
  // refusal from a cancellation.
  return respuesta?.ok === true;
}

const TITULO_CAMBIOS = "Cambios contractuales";

/**
 * Asks for scope, document and reason, then sends those answers as they are to enable the change.
 * If the form gives no data, or the operation does not succeed, the pending edits are not retried.
 */
export async function habilitarCambioContractual(): Promise<void> {
  const datos = await pedirDatos(
    TITULO_CAMBIOS,
    [
      {
        clave: "ambito",
        etiqueta: "Qué cambia",
        opciones: [
          [
            "parametros",
            "Parámetros del contrato (régimen, sistema, plazo, GG, utilidad, IGV, oferta, retención, adelantos, reajuste, penalidades, intereses, tasas de los subpresupuestos y filas de una modificación aprobada)",
          ],
          ["formula", "Rectificar la fórmula polinómica"],
          ["indices", "Corregir un índice publicado de un período cerrado"],
        ],
      },
      { clave: "doc", etiqueta: "Documento (adenda, resolución, laudo o R.J. del INEI)" },
      { clave: "motivo", etiqueta: "Motivo", multilinea: true },
    ],
    "Continuar",
    "Con períodos cerrados, estos datos solo cambian con un documento. Queda en el Registro; los cierres conservan sus importes.",
    false,
    validadorFormulario({
      doc: "Registre el documento (adenda, resolución, laudo o R.J. del INEI).",
      motivo: "Escriba el motivo del cambio.",
    }),
  );
  const rotulos = { titulo: TITULO_CAMBIOS, boton: "Habilitar" };
  // Lo que se rechazó por no tener documento ya se puede guardar.
  if (datos && (await operar("contrato:cambios", datos, rotulos))) await vaciarConAviso();
}

/**
 * Uses the same channel that enabled the change, now with terminar set. It needs only the scope,
 * so no form is shown.
 */
export const terminarCambioContractual = (ambito: string): Promise<boolean> =>
  operar("contrato:cambios", { ambito, terminar: true }, { titulo: TITULO_CAMBIOS, boton: "Terminar" });

/**
 * Takes no data from the user. The hecho text appears only if the answer brings no message.
 */
export const migrarAVersion2 = (): Promise<boolean> =>
  operar(
    "obra:migrarVersion2",
    {},
    {
      titulo: "Versión de cálculo 2",
      boton: "Migrar",
      hecho: "Obra migrada a la versión de cálculo 2.",
    },
  );
