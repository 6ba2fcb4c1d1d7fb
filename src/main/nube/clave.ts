// La clave de acceso al servidor: en el llavero del sistema, nunca en un archivo.
import { esRegistro, soloTexto } from "@marevia/shared/base/leer";

/** Lo que el servidor dijo de la cuenta la última vez: sin red se sigue sabiendo quién está conectado. */
export interface Cuenta {
  usuario: string;
  ia: boolean;
}

export interface Acceso {
  clave: string;
  cuenta: Cuenta;
}

/** Un texto secreto por servidor. */
export interface Llavero {
  leer(origen: string): Promise<string | null | undefined>;
  guardar(origen: string, secreto: string): Promise<void>;
  borrar(origen: string): Promise<unknown>;
}

const SERVICIO = "Marevia Cloud";

export async function llaveroDelSistema(): Promise<Llavero> {
  const { AsyncEntry } = await import("@napi-rs/keyring");
  // El otro almacén de Linux se vacía al apagar el equipo, sin avisar.
  const opciones = { linux: { store: "secret-service" } } as const;
  const entrada = (origen: string) => new AsyncEntry(SERVICIO, origen, opciones);
  return {
    leer: origen => entrada(origen).getPassword(),
    guardar: (origen, secreto) => entrada(origen).setPassword(secreto),
    borrar: origen => entrada(origen).deletePassword(),
  };
}

export const leerCuenta = ({ usuario, ia }: Readonly<Record<string, unknown>>): Cuenta => ({
  usuario: soloTexto(usuario),
  ia: ia === true,
});

function leerAcceso(secreto: string): Acceso | null {
  try {
    const leido: unknown = JSON.parse(secreto);
    if (!esRegistro(leido) || !esRegistro(leido.cuenta)) return null;
    const clave = soloTexto(leido.clave);
    return clave ? { clave, cuenta: leerCuenta(leido.cuenta) } : null;
  } catch {
    return null;
  }
}

/** Va por el origen del servidor: otra dirección nunca la recibe. */
export class ClavesNube {
  readonly #accesos = new Map<string, Acceso>();
  readonly #enLlavero = new Set<string>();

  /** `abrir` falla en un equipo sin llavero; entonces la clave dura lo que el programa abierto. */
  constructor(private readonly abrir: () => Promise<Llavero>) {}

  cuenta(origen: string): Cuenta | null {
    return this.#accesos.get(origen)?.cuenta ?? null;
  }

  clave(origen: string): string | null {
    return this.#accesos.get(origen)?.clave ?? null;
  }

  async cargar(origen: string): Promise<void> {
    try {
      const secreto = await (await this.abrir()).leer(origen);
      const acceso = secreto ? leerAcceso(secreto) : null;
      if (!acceso) return;
      this.#accesos.set(origen, acceso);
      this.#enLlavero.add(origen);
    } catch {}
  }

  /** Falso si quedó solo en memoria. */
  async guardar(origen: string, acceso: Acceso): Promise<boolean> {
    this.#accesos.set(origen, acceso);
    try {
      await (await this.abrir()).guardar(origen, JSON.stringify(acceso));
      this.#enLlavero.add(origen);
      return true;
    } catch {
      return false;
    }
  }

  /** Falso si la clave sigue en el llavero: volvería al abrir el programa. */
  async olvidar(origen: string): Promise<boolean> {
    this.#accesos.delete(origen);
    try {
      const llavero = await this.abrir();
      await llavero.borrar(origen);
      if (await llavero.leer(origen)) return false;
      this.#enLlavero.delete(origen);
      return true;
    } catch {
      return !this.#enLlavero.has(origen);
    }
  }
}
