/*
 * Tests which screens the menu lists, which groups it folds and what the search finds, using the
 * real FICHAS_PANTALLA instead of made-up ones. The cases therefore depend on the ids, profiles
 * and texts of the program's own data: a change there can break a test with no change in the
 * logic. Two contexts feed them: peru holds the fields listada reads, and contexto builds what
 * buscar takes.
 */
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { expect, it } from "vitest";
import { ICONO_PANTALLA, ICONOS } from "../kit/iconos";
import { buscar } from "./busqueda";
import { FICHAS_PANTALLA, pestanasVigentes, tituloPantalla } from "./fichas";
import { gruposListados, listada, plegarGrupos } from "./plegado";

/**
 * The ! only quiets the type checker: an unknown id still gives undefined, and the last test
 * relies on that to spot tabs that lead nowhere.
 */
const ficha = (id: string) => FICHAS_PANTALLA.find(f => f.id === id)!;
const peru = {
  perfilTrabajo: "Empresa",
  mostrarTodas: false,
  modoInternacional: false,
  internacionalObraCompleta: false,
} as const;

// A screen is listed when the profile ranks at least as high as the one it asks for. valorizacion
// is out of reach for Presupuesto, yet appears while it is the current screen. cierres stays out
// even then, because oculta and hermana are checked before anything else.
it.each([
  ["Presupuesto", "valorizacion", "panel", false],
  ["Presupuesto", "valorizacion", "valorizacion", true],
  ["Presupuesto", "revision", "panel", true],
  ["Residente", "valorizacion", "panel", true],
  ["Residente", "penalidades", "panel", false],
  ["Empresa", "penalidades", "panel", true],
  ["Empresa", "cierres", "cierres", false],
] as const)("con el perfil %s, %s en el menú desde %s: %s", (perfil, id, actual, visible) => {
  expect(listada(ficha(id), ficha(actual), { ...peru, perfilTrabajo: perfil })).toBe(visible);
});

it.each([
  ["partidas", false, true],
  ["avances", false, false],
  ["avances", true, true],
  ["infobras", true, false],
  ["cierres", true, false],
])("en modo internacional, %s con obra completa %s: %s", (id, completa, visible) => {
  // El perfil no interviene.
  const contexto = {
    perfilTrabajo: "Presupuesto",
    modoInternacional: true,
    internacionalObraCompleta: completa,
  } as const;
  // Passing the screen itself as the current one does not help it here: the international branch
  // returns before the current screen is looked at.
  expect(listada(ficha(id), ficha(id), { ...peru, ...contexto })).toBe(visible);
});

it("sin obra solo queda la consulta", () => {
  expect(gruposListados(ficha("inicio"), false, peru).map(({ id }) => id)).toEqual(["consulta"]);
});

it("pliega primero lo más lejano, nunca el grupo actual, y solo lo que haga falta", () => {
  const grupos = (["inicio", "contrato", "control", "cierre", "consulta"] as const).map((id, i) => ({
    id,
    pantallas: FICHAS_PANTALLA.slice(0, [2, 1, 3, 1, 1][i]),
  }));
  // A margin of 8, five titles of 36 and eight items of 35 make 468.
  const alto = 8 + 36 * 5 + 35 * 8;
  // With control at index 2, inicio and consulta are at distance 2, contrato and cierre at 1; ties
  // keep the menu order. One pixel short folds inicio, which frees 2 × 35 = 70. At 71 short one
  // pixel is left over, so consulta goes too. With 0 available everything but control is folded
  // and the list still does not fit, since titles keep their height.
  const plegados = [alto, alto - 1, alto - 71, 0].map(disponible =>
    plegarGrupos(grupos, "control", disponible),
  );
  expect(plegados).toEqual([
    [],
    ["inicio"],
    ["inicio", "consulta"],
    ["inicio", "consulta", "contrato", "cierre"],
  ]);
});

const contexto = (abierta: boolean, modoInternacional = false) => ({
  obra: { abierta } as EstadoObra,
  pantalla: "panel",
  modoInternacional,
  internacionalObraCompleta: false,
});

const claves = (consulta: string, ...donde: Parameters<typeof contexto>) =>
  buscar(consulta, contexto(...donde)).map(({ clave }) => clave);

it("la búsqueda no distingue tildes y separa las dos liquidaciones", () => {
  const halladas = buscar("LIQUIDACIÓN", contexto(true));
  expect(halladas.map(({ leyenda }) => leyenda).slice(0, 2)).toEqual(["Expediente", "Saldo económico"]);
  // Neither case, accents nor the trailing space may alter the results or their order.
  expect(buscar("liquidacion ", contexto(true))).toEqual(halladas);
});

it("no ofrece lo que no se puede abrir", () => {
  const sinObra = ["inicio", "normativa", "nube", "actualizaciones", "biblioteca", "preferencias", "ayuda"];
  // The order for an empty query is fixed here too, not just the contents.
  expect(claves("", false)).toEqual(sinObra);
  expect(claves("kardex", false)).toEqual([]);
  expect(claves("normativa", true, true)).not.toContain("normativa");
});

it.each([
  // Lo que se llama así o parecido, antes que lo que solo lo menciona.
  ["historial", "gestion_direccion:auditoria"],
  ["informe mensual", "informe"],
  ["avances de obra", "avances"],
  ["cuaderno de obra", "bitacora"],
  ["Ampliación de plazo", "ampliaciones"],
  ["adelantos", "garantias"],
  ["adelanto para materiales", "garantias"],
  ["kardex", "gestion_logistica:existencias"],
  ["orden de compra", "gestion_logistica:compras"],
  ["plan semanal", "gestion_produccion:semanas"],
  ["Feriados", "gestion_plan:calendario"],
  ["partes", "gestion_produccion:partes"],
  ["no conformidad", "gestion_operacion:incidencias"],
  ["causas de no cumplimiento", "gestion_produccion:ppc_cnc"],
  ["recepción de materiales", "gestion_logistica:compras"],
  // El verbo, y no lo que empieza igual.
  ["cobrar", "cobros"],
  ["comprar", "gestion_logistica:compras"],
  ["vales", "gestion_logistica:movimientos"],
  // La palabra rara decide, aunque otra esté en más nombres.
  ["merma de material", "gestion_logistica:movimientos"],
  ["devolver el taladro", "gestion_logistica:movimientos"],
  ["mayores gastos generales", "ampliaciones"],
  // Una frase entera de las suyas, antes que la misma palabra en otras.
  ["adicional", "modificaciones"],
  ["cerrar semana", "gestion_produccion:semanas"],
  // La palabra entera, antes que otra que empieza igual.
  ["horas maquina", "gestion_produccion:partes"],
  // Solo lo dice su guía.
  ["revit", "metrados_plano"],
])("«%s» lleva primero a %s", (consulta, clave) => {
  // Only the first result is fixed; the order of the rest is free.
  expect(claves(consulta, true)[0]).toBe(clave);
});

it("halla también lo que se llama como una sola de las palabras, y no lo que apenas las menciona", () => {
  expect(claves("pago valorización", true).slice(0, 2)).toEqual(["cobros", "valorizacion"]);
  expect(claves("avance de hoy", true).length).toBeLessThan(10);
});

it("de dos que se llaman igual, va antes la de la pantalla en que se está", () => {
  // pantalla goes after the spread so that it replaces the panel set by contexto.
  const primera = (pantalla: string) => buscar("proveedor", { ...contexto(true), pantalla })[0]!.clave;
  expect(["panel", "gestion_logistica"].map(primera)).toEqual([
    "cotizaciones",
    "gestion_logistica:cotizaciones",
  ]);
});

it.each([
  ["informe del supervisor", "valorizacion", "Informe del supervisor"],
  ["caov", "programa", "Versiones del programa"],
  ["curva semanal", "calendario", "Curva S semanal"],
  ["valorización", "valorizacion", undefined],
])("«%s» se abre donde se lee eso", (consulta, pantalla, bloque) => {
  // Looks the result up by key, so its position does not matter. bloque is undefined when the
  // query names the screen itself and not a part of it.
  const hallada = buscar(consulta, contexto(true)).find(({ clave }) => clave === pantalla)!;
  expect(hallada.params.bloque).toBe(bloque);
});

it("toda pantalla tiene un icono dibujado y toda pestaña lleva a una pantalla", () => {
  // Catches both a screen with no icon name and a name with no drawing in ICONOS.
  const sinIcono = FICHAS_PANTALLA.filter(({ id }) => !ICONOS[ICONO_PANTALLA[id] ?? ""]);
  expect(sinIcono).toEqual([]);
  const destinos = pestanasVigentes(false).flatMap(({ items }) => items.map(({ pantalla }) => pantalla));
  expect(destinos.filter(id => !ficha(id))).toEqual([]);
  expect(pestanasVigentes(true).map(({ id }) => id)).not.toContain("cuaderno");
  expect(tituloPantalla("iu", "Índices IU", true)).toBe("Índices de precios");
});
