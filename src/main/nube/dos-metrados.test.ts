/*
 * Two sessions start from the same part and change it in conflicting ways: one moves its direct
 * quantity to the sheet, the other corrects that quantity. The order of the two edits decides the
 * outcome, either a conflict that cannot be recovered or a part left with both measures. The tests
 * then sync and check what each person reads.
 */
import { expect, it } from "vitest";
import { dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { PuenteMotor } from "../puente/puente";
import { operarMetrados } from "../servicios/metrados/metrados";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { avisosAlSincronizar } from "./avisos-al-sincronizar";
import { listarConflictos } from "./conflictos";

/**
 * Starts with a direct quantity of 130, which one edit moves and the other raises to 140. Notices
 * name the part by its item, "01", not by its cod, "P".
 */
const partida = { id: "p", item: "01", cod: "P", tipo: "Partida", desc: "Losa", und: "und", metd: 130 };
const preparar = () => dosPersonas(sesion => escribir(sesion, "partidas", partida));
const pasarlo = ({ sesion }: Persona) =>
  operarMetrados(
    sesion,
    new PuenteMotor(sesion, () => {}),
    { op: "pasarMetd", cod: "P", aplicar: true },
    null,
  );
const corregirlo = ({ sesion }: Persona) => sesion.guardarFilas("partidas", [{ id: "p", metd: 140 }]);

it("el metrado directo que otro pasó a la planilla no se recupera junto a ella, y se lee por qué", async () => {
  const { ana, beto, luego, alDia } = await preparar();
  // The correction comes before the transfer here; the tests below reverse them, and both measures
  // remain.
  luego(() => corregirlo(beto));
  luego(() => pasarlo(ana));
  await alDia();
  expect(listarConflictos(beto.sesion)).toMatchObject([
    { recuperable: false, motivo: expect.stringContaining("se mide ahora en su planilla") },
  ]);
});

it("si quedan el metrado directo y la planilla, los dos leen qué hacer, una vez", async () => {
  const { ana, beto, luego } = await preparar();
  luego(() => pasarlo(ana));
  luego(() => corregirlo(beto));
  await luego(ana.subir);
  for (const { sesion, subir } of [beto, ana]) {
    const avisar = async () => {
      // Must be called before the upload; the function it returns takes the upload's result.
      const avisos = avisosAlSincronizar(sesion);
      return avisos(await luego(subir), undefined);
    };
    expect(await avisar()).toEqual([[expect.stringContaining("quedaron los dos"), "01"]]);
    // Both measures are still there, but a second sync must not repeat the notice.
    expect(await avisar()).toEqual([]);
  }
});

it("lo leen también si la conexión se corta cuando ya llegó", async () => {
  const { ana, beto, luego } = await preparar();
  luego(() => pasarlo(ana));
  luego(() => corregirlo(beto));
  // El suyo toma otro número, y le falta subirlo.
  for (const { sesion } of [ana, beto]) luego(() => sesion.guardarFilas("bitacora", [{ ref: "CDI-001" }]));
  await luego(ana.subir);
  // The returned function is dropped, as the interrupted sync reports nothing; the next one must
  // still give the notice.
  avisosAlSincronizar(beto.sesion);
  await beto.subirACortes(3);
  const avisos = avisosAlSincronizar(beto.sesion);
  expect(avisos(await luego(beto.subir), undefined)).toContainEqual([
    expect.stringContaining("quedaron los dos"),
    "01",
  ]);
});
