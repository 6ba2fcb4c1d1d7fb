// El error que se muestra cuando el informe del residente no admite lo que se le pide o se escribe.
import { ErrorUsuario } from "@marevia/shared/base/errores";

export class ErrorInforme extends ErrorUsuario {
  override name = "ErrorInforme";
}
