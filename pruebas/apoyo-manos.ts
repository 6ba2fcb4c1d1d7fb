// Teclado y ratón: lo que el navegador recibe es lo que daría el equipo.
import type { Protocol } from "devtools-protocol";
import type { Sesion } from "../src/main/escritorio/conexion";

/**
 * Windows virtual key codes, by the name the browser gives each key in `key`.
 */
const CODIGOS: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Shift: 16,
  Control: 17,
  Alt: 18,
  Escape: 27,
  " ": 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
};
/**
 * Bits of the protocol's modifier mask; they add up, so Control with Shift is 10.
 */
const MODIFICADORES: Record<string, number> = { Alt: 1, Control: 2, Shift: 8 };

/**
 * "a" and "A" both give KeyA and 65; F5 gives 116.
 */
function describir(tecla: string): { code: string; windowsVirtualKeyCode: number } {
  const mayuscula = tecla.toUpperCase();
  if (/^[A-Z]$/.test(mayuscula))
    return { code: `Key${mayuscula}`, windowsVirtualKeyCode: mayuscula.charCodeAt(0) };
  if (/^\d$/.test(tecla)) return { code: `Digit${tecla}`, windowsVirtualKeyCode: tecla.charCodeAt(0) };
  if (/^F\d+$/.test(tecla)) return { code: tecla, windowsVirtualKeyCode: 111 + Number(tecla.slice(1)) };
  const codigo = CODIGOS[tecla] ?? 0;
  // A single character without a code, such as "ñ", goes through with code 0. Only longer unknown
  // names are rejected.
  if (!codigo && [...tecla].length > 1) throw new Error(`No hay una tecla «${tecla}».`);
  return { code: tecla in MODIFICADORES ? `${tecla}Left` : tecla, windowsVirtualKeyCode: codigo };
}

/**
 * Modifiers stay held from `down` to `up`, and `Raton` reads them for its own events. A `down`
 * without its `up` affects everything sent afterwards.
 */
export class Teclado {
  modificadores = 0;

  constructor(private readonly sesion: Sesion) {}

  async down(tecla: string, { commands }: { commands?: string[] } = {}): Promise<void> {
    // The bit is set before sending, so the press of a modifier already includes itself; `up`
    // clears it before sending.
    this.modificadores |= MODIFICADORES[tecla] ?? 0;
    const escribe = tecla === "Enter" ? "\r" : [...tecla].length === 1 ? tecla : "";
    // Con Control o Alt una tecla no escribe nada.
    const text = this.modificadores & ~MODIFICADORES.Shift! ? "" : escribe;
    // A key that writes nothing goes as `rawKeyDown`, which carries no text.
    await this.#enviar({ type: text ? "keyDown" : "rawKeyDown", key: tecla, text, commands });
  }

  async up(tecla: string): Promise<void> {
    this.modificadores &= ~(MODIFICADORES[tecla] ?? 0);
    await this.#enviar({ type: "keyUp", key: tecla });
  }

  async press(tecla: string, opciones?: { commands?: string[] }): Promise<void> {
    await this.down(tecla, opciones);
    await this.up(tecla);
  }

  /**
   * Capitals are sent as they are, without pressing Shift.
   */
  async type(texto: string): Promise<void> {
    for (const letra of texto) await this.press(letra === "\n" ? "Enter" : letra);
  }

  #enviar(suceso: Protocol.Input.DispatchKeyEventRequest & { key: string }): Promise<void> {
    const { modificadores } = this;
    return this.sesion.send("Input.dispatchKeyEvent", {
      ...describir(suceso.key),
      ...suceso,
      modifiers: modificadores,
    });
  }
}

export class Raton {
  #x = 0;
  #y = 0;
  #pulsado = false;

  constructor(
    private readonly sesion: Sesion,
    private readonly teclado: Teclado,
  ) {}

  async move(x: number, y: number, { steps = 1 } = {}): Promise<void> {
    // The start is saved because the loop overwrites the position. From 0 to 100 in 4 steps, it
    // passes through 25, 50, 75 and 100.
    const [desdeX, desdeY] = [this.#x, this.#y];
    for (let paso = 1; paso <= steps; paso++) {
      this.#x = desdeX + ((x - desdeX) * paso) / steps;
      this.#y = desdeY + ((y - desdeY) * paso) / steps;
      await this.#enviar("mouseMoved");
    }
  }

  async down(veces = 1): Promise<void> {
    this.#pulsado = true;
    await this.#enviar("mousePressed", veces);
  }

  async up(veces = 1): Promise<void> {
    this.#pulsado = false;
    await this.#enviar("mouseReleased", veces);
  }

  async click(x: number, y: number, { count = 1 } = {}): Promise<void> {
    await this.move(x, y);
    // The count rises with each press: a double click sends 1 and then 2, as a real mouse does.
    for (let vez = 1; vez <= count; vez++) {
      await this.down(vez);
      await this.up(vez);
    }
  }

  /**
   * On release, `button` still says which one changed while `buttons` is already 0, because `up`
   * clears the state first. A move names the left button only while dragging.
   */
  #enviar(type: Protocol.Input.DispatchMouseEventRequest["type"], clickCount = 0): Promise<void> {
    return this.sesion.send("Input.dispatchMouseEvent", {
      type,
      x: this.#x,
      y: this.#y,
      button: type !== "mouseMoved" || this.#pulsado ? "left" : "none",
      buttons: this.#pulsado ? 1 : 0,
      modifiers: this.teclado.modificadores,
      clickCount,
    });
  }
}
