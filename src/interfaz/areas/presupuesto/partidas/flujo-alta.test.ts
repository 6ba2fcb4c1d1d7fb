/*
 * Drives the reducer `flujoAlta` through short sequences of actions and checks which form ends up
 * open, what it proposes and what typed text survives. Sequences start from `SIN_ALTA` and the
 * reducer returns new states, so the cases share nothing that changes.
 */
import { expect, it } from "vitest";
import { type AccionAlta, flujoAlta, SIN_ALTA } from "./flujo-alta";

const tras = (...acciones: AccionAlta[]) => acciones.reduce(flujoAlta, SIN_ALTA);

/**
 * The order matters: "guardado" leaves the proposal while the resource form is still open, and
 * "cerrar" then turns it into a return to the analysis.
 */
const insumo = (und: string): AccionAlta[] => [
  { tipo: "abrir", tabla: "recursos" },
  { tipo: "guardado", tabla: "recursos", fila: { cod: "MT-9", und } },
  { tipo: "cerrar" },
];

it.each([
  ["hh", "Cuadrilla"],
  ["hm", "Cuadrilla"],
  ["%MO", "% MO"],
  ["kg", "Cantidad"],
])("un insumo nuevo en %s vuelve al análisis ya elegido, por %s", (und, met) => {
  expect(tras(...insumo(und))).toMatchObject({
    abierto: { tabla: "apu" },
    preseleccion: { rec: "MT-9", met },
    creados: ["MT-9"],
  });
});

it("cancelar el análisis propuesto lo cierra, y el siguiente empieza en blanco", () => {
  // This second "cerrar" finds the analysis open instead of the resource form, so it clears the
  // proposal and does not reopen it.
  const cancelado = tras(...insumo("kg"), { tipo: "cerrar" });
  expect(cancelado).toMatchObject({ abierto: null, preseleccion: null });
  expect(flujoAlta(cancelado, { tipo: "abrir", tabla: "apu" }).preseleccion).toBeNull();
});

it("el catálogo devuelve al análisis solo si hay una partida elegida", () => {
  const abierto = tras({ tipo: "abrir", tabla: "apu" }, { tipo: "catalogo", escrito: {} });
  expect(abierto).toMatchObject({ abierto: null, catalogo: true });
  expect(flujoAlta(abierto, { tipo: "cerrarCatalogo", conPartida: true }).abierto).toMatchObject({
    tabla: "apu",
  });
  expect(flujoAlta(abierto, { tipo: "cerrarCatalogo", conPartida: false })).toMatchObject({
    abierto: null,
    catalogo: false,
  });
});

it("crear un insumo a media línea no pierde lo escrito en ella, ni si al final no se crea", () => {
  const registro = { id: "l1" };
  const escrito = { rec: "", cant: "2.5" };
  const [abrirLinea, crear]: AccionAlta[] = [
    { tipo: "abrir", tabla: "apu", registro },
    { tipo: "crearInsumo", escrito },
  ];
  // Nothing was saved here, so the half-written line alone is what brings the analysis back.
  expect(tras(abrirLinea!, crear!, { tipo: "cerrar" }).abierto).toEqual({ tabla: "apu", registro, escrito });
  // `slice(1)` drops the "abrir" action: `crearInsumo` has already opened the resource form, and a
  // plain opening would discard the half-written line.
  expect(tras(abrirLinea!, crear!, ...insumo("kg").slice(1)).abierto).toEqual({
    tabla: "apu",
    registro,
    escrito: { rec: "MT-9", met: "Cantidad", cant: "2.5" },
  });
});
