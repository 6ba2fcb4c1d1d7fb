/*
 * Checks that saving a high rate asks the user about it, and that the answer can correct it. Each
 * case clears the notices, installs a double of the bridge, saves through guardarConTasas and
 * reads the notices from the shared state.
 */
import { fieldOf } from "@marevia/shared/catalogo";
import { validarEntrada } from "@marevia/shared/texto/valores";
import { expect, it } from "vitest";
import { fijarEstado, leerEstado } from "../../nucleo/estado";
import { bien, mal, ponerPuente } from "../../nucleo/puente.doble";
import { guardarConTasas } from "./tasas";

const JORNAL = "% del jornal básico";
const VISTA = [
  { id: "cts", base: JORNAL, valor: 0.15 },
  { id: "overol", base: "Monto por día", valor: 12 },
];

// Only a value above 1 on a base starting with "%" raises the question. In the fourth case the
// edit brings just the base; the 12 comes from VISTA, and together they give 1,200 %. The last
// case touches neither valor nor base.
it.each([
  ["12 por 12 %", { id: "cts", valor: 12 }, "¿12 es el 1,200 % del jornal básico?"],
  ["una fracción", { id: "cts", valor: 0.12 }, undefined],
  ["un monto", { id: "overol", valor: 12 }, undefined],
  ["un monto que pasa a tasa", { id: "overol", base: JORNAL }, expect.stringContaining("1,200 %")],
  ["otro dato de la fila", { id: "overol", fuente: "Póliza" }, undefined],
])("al guardar %s", async (_, fila, aviso) => {
  // The state outlives each case, so old notices must go first.
  fijarEstado({ avisos: [] });
  ponerPuente(() => bien());
  expect(await guardarConTasas("mo_componentes", VISTA)([fila], "")).toBe(true);
  expect(leerEstado().avisos[0]?.texto).toEqual(aviso);
});

it("de lo que no se guardó solo se dice por qué", async () => {
  fijarEstado({ avisos: [] });
  ponerPuente(() => mal("Solo lectura."));
  expect(await guardarConTasas("mo_componentes", VISTA)([{ id: "cts", valor: 12 }], "")).toBe(false);
  expect(leerEstado().avisos.map(({ texto }) => texto)).toEqual(["Solo lectura."]);
});

it("la respuesta corrige la tasa, y «12%» se entiende desde el principio", async () => {
  fijarEstado({ avisos: [] });
  const { pedidos } = ponerPuente(() => bien());
  await guardarConTasas("mo_componentes", VISTA)([{ id: "cts", valor: 12 }], "");
  // accion may be one action or a list; flat() handles both. Running it withdraws the notice and
  // saves 12 / 100 = 0.12.
  await [leerEstado().avisos[0]!.accion!].flat()[0]!.hacer();
  expect(pedidos.at(-1)).toEqual([
    "datos:guardar",
    { tabla: "mo_componentes", filas: [{ id: "cts", valor: 0.12 }], etiqueta: "Corregir a 12 %" },
  ]);
  expect(leerEstado().avisos).toEqual([]);
  const campo = fieldOf("mo_componentes", "valor")!;
  expect([validarEntrada(campo, "12%"), validarEntrada(campo, "12")]).toMatchObject([
    { valor: 0.12 },
    { valor: 12 },
  ]);
});
