// Lo que el usuario lee de un fallo: lo que dicen el sistema o una biblioteca no le sirve, y queda en el registro.
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";

const TEXTOS: readonly (readonly [RegExp, string])[] = [
  [
    /file is not a database|malformed/i,
    "El archivo de la obra está dañado. Abra el último respaldo desde Preferencias → Respaldos.",
  ],
  [/ENOSPC|disk is full/, "El disco está lleno: libere espacio y vuelva a intentar."],
  [
    /EACCES|EPERM|EROFS|unable to open database|readonly database/,
    "No hay permiso para usar ese archivo o carpeta (puede estar abierto en otro programa o ser de solo lectura).",
  ],
  [/ENAMETOOLONG/, "El nombre del archivo es demasiado largo. Elija uno más corto."],
  [/ENOENT/, "No se encontró el archivo o la carpeta."],
  [/EEXIST.*mkdir|ENOTDIR/, "Donde debe ir una carpeta hay un archivo con su nombre."],
  [/EBUSY/, "El archivo está en uso por otro programa. Vuelva a intentar en unos segundos."],
  [/^Protocol error|protocolTimeout/, "El navegador no pudo preparar el documento. Vuelva a intentar."],
];

const MSG_ILEGIBLE =
  "La obra tiene datos que no se pueden leer. Abra el último respaldo desde Preferencias → Respaldos.";

export const MSG_RESPUESTA =
  "El servidor respondió algo que Marevia no entiende. Sus cambios siguen en este equipo; avise a quien lo administra.";

/** Los errores del programa que llevan código, o son de usuario, ya son una frase. */
const esFrase = (error: unknown): boolean =>
  error instanceof ErrorUsuario || typeof (error as { codigo?: unknown } | null)?.codigo === "string";

/** `imprevisto`: lo que se dice de un fallo que nadie previó. */
export function mensajeUsuario(error: unknown, imprevisto = MSG_ILEGIBLE): string {
  const mensaje = mensajeDe(error);
  if (esFrase(error)) return mensaje;
  return TEXTOS.find(([causa]) => causa.test(mensaje))?.[1] ?? imprevisto;
}
