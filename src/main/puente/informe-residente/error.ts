import { ErrorUsuario } from "@marevia/shared/base/errores";

export class ErrorInforme extends ErrorUsuario {
  override name = "ErrorInforme";
}
