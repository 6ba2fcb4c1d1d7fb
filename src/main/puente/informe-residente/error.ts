import { ErrorUsuario } from "@marevia/shared/errores";

export class ErrorInforme extends ErrorUsuario {
  override name = "ErrorInforme";
}
