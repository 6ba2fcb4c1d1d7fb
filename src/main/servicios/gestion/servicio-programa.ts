// La versión del programa contractual a la que corresponde una línea base.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, esRegistro, soloTexto, texto } from "@marevia/shared/base/leer";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import type { ObraSesion } from "../../db/sesion";
import { versionesVigentes } from "../contrato/programa-versiones";

/** La pedida por su id o su código, o la que rige. Las demás operaciones vuelven como vinieron. */
export function conVersionPrograma(sesion: ObraSesion, operacion: OperacionGestion): OperacionGestion {
  if (operacion.accion !== "linea_base" || !esRegistro(operacion.datos)) return operacion;
  const { programa, ...datos } = operacion.datos;
  if (esRegistro(programa)) return operacion;
  const pedida = soloTexto(programa);
  const version = pedida
    ? sesion.db.listado("programa_version").find(v => v.id === pedida || clave(v.cod) === clave(pedida))
    : versionesVigentes(sesion).vigente;
  if (!version) {
    if (pedida) throw new ErrorUsuario(`No existe la versión del programa «${pedida}».`);
    return { ...operacion, datos };
  }
  const campo = (nombre: "tipo" | "doc", max: number) => {
    const valor = texto(version[nombre]).slice(0, max);
    return valor && { [nombre]: valor };
  };
  const vigente = {
    id: texto(version.id).slice(0, 80),
    cod: texto(version.cod).slice(0, 40) || "(sin código)",
    ...campo("tipo", 60),
    ...campo("doc", 120),
  };
  return { ...operacion, datos: { ...datos, programa: vigente } };
}
