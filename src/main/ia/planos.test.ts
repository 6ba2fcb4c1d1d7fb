/*
 * Runs the plan suggestions end to end through the test channels, with a fake cloud server in
 * place of the model. Each test loads a small DXF drawing and some budget items, scripts what the
 * model answers through `servidor.modelo`, and then calls `planos:sugerirIa`. The drawing must be
 * loaded and the items created before asking, since the request is refused without either.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SugerenciasPlano } from "@marevia/shared/metrados/planos-ia";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { ServidorNube } from "../../../pruebas/servidor-nube";
import type { ObraSesion } from "../db/sesion";
import { dibujo } from "../servicios/planos/planos-de-prueba";

/**
 * Keys of the two groups the drawing yields, one per layer. The wall layer carries its height in
 * its name, which is what lets a proposal quote "h=2.50".
 */
const MUROS = "dxf|L|MUROS h=2.50|";
const EJES = "dxf|L|EJES|";
let servidor: ServidorNube;
let p: CanalesDePrueba;
let sesion: ObraSesion;

beforeEach(async () => {
  servidor = new ServidorNube();
  servidor.cuentas.set("clave", { usuario: "ana", ia: true });
  p = await canalesDePrueba({ test: true, conexion: servidor.conexion });
  await p.pedir("sync:configurar", { servidor: "https://nube.example", clave: "clave" });
  sesion = await p.abrirObra();
});
afterEach(async () => {
  await p.app.cerrarTodo();
  p.escritorio.limpiar();
});

async function cargar() {
  const ruta = join(p.escritorio.raiz, "Planta.dxf");
  const entidades = [
    ["LINE", 5, "A1", 8, "MUROS h=2.50", 11, 10],
    ["LINE", 5, "A2", 8, "EJES", 11, 20],
  ] as const;
  // In DXF, `$INSUNITS` 6 declares metres, so lengths need no conversion.
  writeFileSync(ruta, dibujo({ cabecera: [9, "$INSUNITS", 70, 6], entidades }));
  await p.pedir("planos:abrir", { ruta });
}

/**
 * One item per unit that matters here: m2 needs one factor on a length, m3 needs two, and the
 * global one takes no measurement.
 */
const crearPartidas = () =>
  sesion.guardarFilas(
    "partidas",
    [
      ["01", "Muro de ladrillo", "m2"],
      ["02", "Muro de concreto e=0.15", "m3"],
      ["03", "Varios", "Glb"],
    ].map(([cod, desc, und]) => ({ tipo: "Partida", item: cod, cod, desc, und })),
  );

/** El modelo lee el plano, si se pide, y propone esto. */
function proponiendo(asignaciones: object[], consulta = true) {
  // Order matters: the group has to be consulted before the proposal that names it, or it is
  // discarded.
  const llamadas = [
    ...(consulta ? [{ id: "1", nombre: "consultar_plano", datos: {} }] : []),
    { id: "2", nombre: "proponer_asignaciones", datos: { asignaciones } },
  ];
  // The first turn has a single message and gets the tool calls. Later turns carry more messages
  // and get plain text, which ends the exchange.
  servidor.modelo = ({ mensajes }) => (mensajes.length === 1 ? { llamadas } : { texto: "Listo." });
}
const sugerir = () => p.pedir<SugerenciasPlano>("planos:sugerirIa");
const muro = { clave: MUROS, par: "01", medida: "longitud", motivo: "Son los muros" };

it("conserva un factor solo si el plano o la partida dicen ese número", async () => {
  await cargar();
  crearPartidas();
  proponiendo([
    { ...muro, f1: 2.5, fuente_factores: { f1: "h=2.50" } },
    { ...muro, par: "02", f1: 0.15, f2: 3, fuente_factores: { f1: "e=0.15", f2: "h=2.50" } },
  ]);
  const { sugerencias, avisos } = await sugerir();
  // The second proposal gives `f2` as 3 but quotes "h=2.50", which says 2.5. The suggestion
  // survives without that factor, and with two hints: the factor was left empty, and m3 still
  // lacks a height.
  expect(sugerencias).toMatchObject([
    { par: "01", f1: 2.5, faltantes: [] },
    {
      par: "02",
      f1: 0.15,
      fuente_factores: { f1: "e=0.15" },
      faltantes: [expect.stringMatching(/^Factor 2 quedó vacío/), "Falta el alto: escríbalo en Factor 2."],
    },
  ]);
  expect(sugerencias[1]).not.toHaveProperty("f2");
  // The axes group was consulted but never proposed, and notices on unassigned groups come after
  // the hints.
  expect(avisos.at(-1)).toMatch(/sin asignar; no se recibió/);
  // Asking for suggestions must not write any measurement.
  expect(sesion.db.listado("metrados")).toEqual([]);
});

// Each case spoils one thing in a valid proposal, so the reason returned shows which check caught
// it.
it.each([
  [{ ...muro, par: "03" }, /global/],
  [{ ...muro, par: "99" }, /no es de una partida/],
  [{ ...muro, clave: "otro" }, /no está en el plano/],
  [{ ...muro, medida: "volumen" }, /no tiene la medida/],
  [{ ...muro, medida: "acero", f2: 2 }, /no lleva Factor 2/],
  [{ ...muro, f1: -1 }, /mayor que cero/],
  [{ ...muro, total: 500 }, /no se admite/],
  [{ ...muro, motivo: "" }, /motivo/],
])("descarta %j", async (mala, motivo) => {
  await cargar();
  crearPartidas();
  proponiendo([mala]);
  expect(await sugerir()).toMatchObject({
    sugerencias: [],
    descartadas: [{ motivo: expect.stringMatching(motivo) }],
  });
});

it("no acepta lo que el modelo no leyó, ni lo que cambió mientras pensaba", async () => {
  await cargar();
  crearPartidas();
  // Passing false skips the consultation, so the key exists in the plan but was not shown to the
  // model.
  proponiendo([{ ...muro, clave: EJES }], false);
  expect(await sugerir()).toMatchObject({ descartadas: [{ motivo: "El grupo no fue consultado." }] });
  // Saving an item while the model is answering changes the fingerprint taken before the question,
  // and the whole result is refused.
  servidor.modelo = () => {
    sesion.guardarFilas("partidas", [{ cod: "04", desc: "Nueva", tipo: "Partida" }]);
    return { texto: "Listo." };
  };
  expect(await p.invocar("planos:sugerirIa")).toMatchObject({
    error: expect.stringMatching(/cambiaron durante/),
  });
});

it("dice qué falta antes de consultar", async () => {
  const error = async () => ((await p.invocar("planos:sugerirIa")) as { error: string }).error;
  expect(await error()).toBe("Cargue primero un plano.");
  await cargar();
  expect(await error()).toBe("Cree las partidas del presupuesto antes de pedir sugerencias.");
  // Both refusals happen before the server is asked, so no quota is spent.
  expect(servidor.cuota.restantes).toBe(50);
});
