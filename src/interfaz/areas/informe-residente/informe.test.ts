/*
 * Checks that mover gives the dropped photo the target's position when it goes down, up or onto
 * itself.
 */
import { expect, it } from "vitest";
import { mover } from "./datos";

it.each([
  ["1", "3", "2314"],
  ["4", "2", "1423"],
  ["2", "2", "1234"],
])("la foto %s soltada sobre la %s ocupa su lugar", (id, sobre, orden) => {
  expect(mover(["1", "2", "3", "4"], id, sobre).join("")).toBe(orden);
});
