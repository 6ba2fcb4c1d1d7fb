import { expect, it } from "vitest";
import { jugar } from "../../../pruebas/dos-equipos";
import { cargarSql } from "../db/sqlite";

/** Para una partida larga: SEMILLAS=1-2000. */
const [desde = 1, hasta = 8] = (process.env.SEMILLAS ?? "1-8").split("-").map(Number);

it("dos o tres equipos y un servidor con problemas terminan con lo mismo, y nada confirmado se pierde sin decirlo", async () => {
  const SQL = await cargarSql();
  const fallos: string[] = [];
  for (let semilla = desde; semilla <= hasta && fallos.length === 0; semilla++) {
    fallos.push(...(await jugar(SQL, semilla, [...Array(120).keys()])));
  }
  expect(fallos.join("\n")).toBe("");
}, 1_800_000);
