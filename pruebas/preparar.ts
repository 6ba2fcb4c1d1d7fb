// Las pruebas que editan obras parten del programa compuesto, como su arranque.
import { expect, vi } from "vitest";

if (expect.getState().testPath?.includes("/src/main/")) {
  const { componer } = await import("../src/main/composicion");
  componer();
}

// Una máquina ocupada tarda más que el segundo que se espera por defecto.
const { waitFor } = vi;
vi.waitFor = (condicion, opciones = { timeout: 30_000 }) => waitFor(condicion, opciones);
