// Las pruebas que editan obras parten del programa compuesto, como su arranque.
import { expect } from "vitest";

if (expect.getState().testPath?.includes("/src/main/")) {
  const { componer } = await import("../src/main/composicion");
  componer();
}
