// «Cambios contractuales…»: habilita un cambio protegido con su documento y lo termina.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import {
  AMBITOS,
  type AmbitoPermiso,
  OPERACIONES_PERMISO,
  TERMINADO,
} from "@marevia/shared/cierres/anotaciones";
import { autorDe, concederPermiso, permisoVigente, retirarPermiso } from "../../db/edicion/permisos";
import { rolVisible } from "../../db/edicion/registro";
import type { ObraSesion } from "../../db/sesion";
import { huellasCambiadas, origenDeLaHuella, textoHuella } from "../cierre/huellas-cierre";
import { numero } from "../filas";
import { hecho, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { MONTO_CONTRATADO, montoContratado } from "./oferta";

/**
 * One shape serves two requests. Enabling needs doc and motivo, plus confirmado on the second
 * pass; ending needs only ambito and terminar, and the other fields are then ignored.
 */
export interface PedidoCambioContractual {
  ambito: string;
  doc?: string;
  motivo?: string;
  confirmado?: boolean;
  terminar?: boolean;
}

/**
 * Shown at the start of the confirmation text, so the user reads the rule for the chosen scope
 * before enabling it.
 */
const REGLAS: Readonly<Record<AmbitoPermiso, string>> = {
  parametros:
    "Los parámetros del contrato (régimen, sistema, plazo, GG, utilidad, IGV, oferta, retención, adelantos y su amortización, reajuste, penalidades, intereses, tributos del pago, tasas de los subpresupuestos y las filas de una modificación aprobada) cambian solo por adenda, resolución o laudo.",
  formula:
    "Los elementos de la fórmula no se sustituyen después de firmado el contrato y los índices base no varían (D.S. 011-79-VC art. 2); solo una adenda, resolución o laudo la rectifica.",
  indices:
    "Un índice definitivo solo cambia si el INEI corrige su publicación (registre la resolución jefatural).",
};

/**
 * The scope arrives as free text. Object.hasOwn rejects inherited names such as "constructor",
 * which the in operator would accept.
 */
const esAmbito = (valor: string): valor is AmbitoPermiso => Object.hasOwn(OPERACIONES_PERMISO, valor);

/**
 * Enabling takes two calls: the first returns a text to confirm and writes nothing, the second,
 * with confirmado, adds the entry and grants the permission. The engine result comes as a function
 * so that it is calculated only on the paths that need it.
 */
export function operarCambiosContractuales(
  sesion: ObraSesion,
  usuario: string,
  ahora: string,
  { ambito, confirmado, terminar, ...datos }: PedidoCambioContractual,
  resultado: () => ResultadoMotor,
): RespuestaConfirmable {
  if (!esAmbito(ambito)) throw new ErrorUsuario("Elija qué va a cambiar.");
  const nombre = OPERACIONES_PERMISO[ambito];
  const comunes = { fecha: ahora, usuario, rol: rolVisible(autorDe(sesion.db).rol) };
  // This must come before the document check, because a request to end carries neither doc nor
  // motivo.
  if (terminar) return terminarCambio(sesion, ambito, comunes, resultado);

  const [doc, motivo] = [datos.doc?.trim(), datos.motivo?.trim()];
  if (!doc || !motivo)
    throw new ErrorUsuario("Registre el documento (adenda, resolución, laudo o R.J. del INEI) y el motivo.");
  if (!confirmado)
    return porConfirmar(
      `${REGLAS[ambito]} Se habilita «${nombre}» con el documento ${doc} y queda en el Registro. Los períodos cerrados conservan sus importes: la diferencia se regulariza en una valorización posterior o en la liquidación. Pulse «Terminar» al acabar.`,
    );
  // The contracted amount is taken before the permission exists, so the entry keeps the figure
  // from before any protected edit. When it is null or 0, the spread below adds nothing and the
  // entry has no campo or antes.
  const firmado = ambito === "parametros" ? numero(montoContratado(sesion, resultado())) : null;
  sesion.anotarRegistro({
    ...comunes,
    accion: nombre,
    detalle: `Documento: ${doc}. Motivo: ${motivo}`,
    doc,
    ...(firmado && { campo: MONTO_CONTRATADO, antes: firmado.toFixed(2) }),
  });
  // Granted after the entry is written: if anotarRegistro throws, no permission is left without
  // its record.
  concederPermiso(sesion.db, ambito, { doc, motivo });
  return hecho(`${nombre}: habilitado con ${doc}. Haga los cambios y pulse «Terminar».`);
}

function terminarCambio(
  sesion: ObraSesion,
  ambito: AmbitoPermiso,
  comunes: { fecha: string; usuario: string; rol: string },
  resultado: () => ResultadoMotor,
): RespuestaConfirmable {
  const permiso = permisoVigente(sesion.db, ambito);
  if (!permiso) return hecho("No había un cambio en curso.");
  const { doc } = permiso;
  // Each fingerprint carries a flag named after the scope, and only those whose flag is set are
  // kept. Contract parameters have no such comparison, so the engine result is not requested for
  // them.
  const huellas = ambito === "parametros" ? [] : huellasCambiadas(sesion, resultado()).filter(h => h[ambito]);
  const deFormula = ambito === "formula";
  const terminado = OPERACIONES_PERMISO[ambito] + TERMINADO;
  // The notes for the affected periods and the closing entry are saved together or not at all.
  // Otherwise a failure halfway would leave notes behind, and a second attempt would repeat them.
  sesion.enTransaccion(() => {
    for (const huella of huellas)
      sesion.anotarRegistro({
        ...comunes,
        accion: `${origenDeLaHuella(deFormula)} (${doc})`,
        per: huella.per,
        // El documento respalda solo lo suyo, aunque también haya cambiado lo otro.
        detalle: textoHuella({ ...huella, doc, formula: deFormula }),
        tabla: "cierres",
        campo: "k",
        doc,
      });
    sesion.anotarRegistro({ ...comunes, accion: terminado, doc });
  });
  // Withdrawn only once the transaction has succeeded. If it throws, the permission stays in force
  // and the user can end the change again.
  retirarPermiso(sesion.db, ambito);
  const afectados = huellas.length
    ? ` Períodos cerrados afectados: ${huellas.map(h => h.per).join(", ")} (su regularización está en la Revisión).`
    : "";
  return hecho(`${terminado}. Lo cerrado vuelve a quedar protegido.${afectados}`);
}

/** Los permisos en curso, en el orden de sus ámbitos. */
export const estadoPermisos = ({ db }: ObraSesion) =>
  AMBITOS.flatMap(ambito => {
    // A scope without a permission yields an empty array, which flatMap removes from the result.
    const permiso = permisoVigente(db, ambito);
    return permiso ? [{ ambito, nombre: OPERACIONES_PERMISO[ambito], ...permiso }] : [];
  });
