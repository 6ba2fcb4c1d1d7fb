/** El archivo no es un plano que se pueda leer; el mensaje es la frase que ve el usuario. */
export class ErrorPlano extends Error {
  override name = "ErrorPlano";
}
