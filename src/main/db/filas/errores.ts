// Los errores con código de la obra y su archivo. No importa nada que a su vez los use.
import { describirLock, type InfoLock } from "./titular";

/** Un error cuyo mensaje lee el usuario y cuyo `codigo` reconoce la página. */
abstract class ErrorConCodigo extends Error {
  constructor(
    mensaje: string,
    readonly codigo: string,
    causa?: unknown,
  ) {
    super(mensaje, causa === undefined ? undefined : { cause: causa });
  }
}

/** El archivo falta, no es una obra, es de una versión más nueva o está dañado. */
export class ErrorArchivo extends ErrorConCodigo {
  override name = "ErrorArchivo";
  constructor(mensaje: string, causa?: unknown) {
    super(mensaje, "archivo_danado", causa);
  }
}

export class ErrorVersion extends Error {
  override name = "ErrorVersion";
  constructor(esquema: number) {
    super(
      `La obra fue guardada con una versión más nueva de Marevia (esquema ${esquema}). Actualice el programa para abrirla.`,
    );
  }
}

export class ErrorGuardado extends ErrorConCodigo {
  override name = "ErrorGuardado";
  constructor(mensaje: string, causa?: unknown) {
    super(mensaje, "guardado", causa);
  }
}

export const enMB = (bytes: number): number => Math.ceil(bytes / 1_048_576);

export class ErrorEspacio extends ErrorConCodigo {
  override name = "ErrorEspacio";
  constructor(
    readonly libre: number,
    readonly necesario: number,
  ) {
    super(
      `No hay espacio suficiente para el respaldo: quedan ${enMB(libre)} MB libres y se necesitan ${enMB(necesario)} MB (dos veces el tamaño de la obra más 200 MB de reserva). No se escribió la copia. Libere espacio en el disco (vacíe la papelera, borre descargas o archivos temporales) y vuelva a guardar.`,
      "espacio",
    );
  }
}

export const MSG_ABIERTA = "La obra está abierta en otra ventana o equipo";

const entreParentesis = (texto: string): string => (texto ? ` (${texto})` : "");

export class ErrorAbierta extends ErrorConCodigo {
  override name = "ErrorAbierta";
  constructor(readonly info: InfoLock) {
    super(`${MSG_ABIERTA}${entreParentesis(describirLock(info))}.`, "abierta");
  }
}

export class ErrorLockPerdido extends ErrorConCodigo {
  override name = "ErrorLockPerdido";
  constructor(
    readonly info: InfoLock | null,
    guardadaPorOtra = false,
  ) {
    const hizo = guardadaPorOtra ? "abrió y guardó" : "abrió";
    super(
      `Otra sesión ${hizo} esta obra${entreParentesis(describirLock(info))} mientras usted la tenía abierta. Para no sobrescribir su trabajo, Marevia no guardó: la obra quedó en solo lectura. Use "Guardar como" para conservar sus cambios en otro archivo.`,
      "lock_perdido",
    );
  }
}

export interface ErrorCampo {
  /** La fila; ausente en una fila nueva. */
  id?: string;
  campo: string;
  mensaje: string;
  detalle?: string;
}

/** Todos los valores que una edición no admite, juntos. */
export class ErrorValidacion extends Error {
  override name = "ErrorValidacion";
  constructor(readonly errores: readonly ErrorCampo[]) {
    super(errores.map(e => `${e.campo}: ${e.mensaje}${e.detalle ? ` ${e.detalle}` : ""}`).join("\n"));
  }
}

export class ErrorViaSustento extends ErrorConCodigo {
  override name = "ErrorViaSustento";
  constructor() {
    super(
      "La planilla de sustento se edita en su panel (Avances o Modificaciones): así su total pasa a la cantidad en el mismo paso.",
      "sustento",
    );
  }
}

export class ErrorPeriodoCerrado extends ErrorConCodigo {
  override name = "ErrorPeriodoCerrado";
  constructor(
    mensaje: string,
    /** El campo de la fila con el que sí se admitiría. */
    readonly falta?: string,
  ) {
    super(mensaje, "periodo_cerrado");
  }
}

export class ErrorReglaContrato extends ErrorConCodigo {
  override name = "ErrorReglaContrato";
  constructor(mensaje: string) {
    super(mensaje, "regla_contrato");
  }
}

export class ErrorRol extends ErrorConCodigo {
  override name = "ErrorRol";
  constructor(mensaje: string, codigo: "rol" | "rol_pendiente" = "rol") {
    super(mensaje, codigo);
  }
}
