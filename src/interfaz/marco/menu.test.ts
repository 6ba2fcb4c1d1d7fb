import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { expect, it } from "vitest";
import { ICONO_PANTALLA, ICONOS } from "../kit/iconos";
import { buscarPantallas, buscarPestanas, leyendaPantalla, parametrosDe, porSuNombre } from "./busqueda";
import { FICHAS_PANTALLA, pestanasVigentes, tituloPantalla } from "./fichas";
import { gruposListados, listada, plegarGrupos } from "./plegado";

const ficha = (id: string) => FICHAS_PANTALLA.find(f => f.id === id)!;
const peru = {
  perfilTrabajo: "Empresa",
  mostrarTodas: false,
  modoInternacional: false,
  internacionalObraCompleta: false,
} as const;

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
  const alto = 8 + 36 * 5 + 35 * 8;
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
  modoInternacional,
  internacionalObraCompleta: false,
});

it("la búsqueda no distingue tildes y separa las dos liquidaciones", () => {
  const halladas = buscarPantallas("LIQUIDACIÓN", contexto(true));
  expect(halladas.map(leyendaPantalla).slice(0, 2)).toEqual(["Expediente", "Saldo económico"]);
  expect(buscarPantallas("liquidacion ", contexto(true))).toEqual(halladas);
});

it("la pestaña que se llama así va antes que la pantalla que solo la menciona", () => {
  const halladas = [
    ...buscarPantallas("historial", contexto(true)),
    ...buscarPestanas("historial", contexto(true)),
  ];
  expect(halladas.length).toBeGreaterThan(1);
  expect(porSuNombre("historial", halladas)[0]).toMatchObject({ pestana: "auditoria" });
});

it.each([
  ["informe mensual", "informe"],
  ["avances de obra", "avances"],
])("«%s»: lo que se llama parecido va antes que lo que solo lo menciona", (consulta, pantalla) => {
  const [primera] = porSuNombre(consulta, buscarPantallas(consulta, contexto(true)));
  expect(primera!.id).toBe(pantalla);
});

it("halla las pantallas por lo escrito y no ofrece lo que no se puede abrir", () => {
  expect(buscarPantallas("costo", contexto(true)).map(({ id }) => id)).toEqual(["equipos_hm", "costos"]);
  expect(buscarPantallas("", contexto(false)).map(({ id }) => id)).toEqual([
    "inicio",
    "normativa",
    "nube",
    "actualizaciones",
    "biblioteca",
    "preferencias",
    "ayuda",
  ]);
  expect(buscarPantallas("normativa", contexto(true, true))).toEqual([]);
});

it.each([
  ["cuaderno de obra", "bitacora"],
  ["Ampliación de plazo", "ampliaciones"],
  ["adelantos", "garantias"],
  ["adelanto para materiales", "garantias"],
])("«%s» lleva a su pantalla", (consulta, pantalla) => {
  expect(buscarPantallas(consulta, contexto(true))[0]).toMatchObject({ id: pantalla });
});

it.each([
  ["kardex", "existencias"],
  ["orden de compra", "compras"],
  ["plan semanal", "semana"],
  ["Feriados", "calendario"],
  ["partes", "partes"],
  ["no conformidad", "incidencias"],
  ["causas de no cumplimiento", "ppc_cnc"],
  ["recepción de materiales", "compras"],
])("«%s» lleva a su pestaña", (consulta, pestana) => {
  expect(buscarPestanas(consulta, contexto(true))[0]).toMatchObject({ pestana });
  expect(buscarPestanas(consulta, contexto(false))).toEqual([]);
});

it("una palabra que ninguna pestaña dice no esconde la que dice las demás", () => {
  const hallar = (...cuantas: ["some"?]) =>
    buscarPestanas("devolver el taladro", contexto(true), ...cuantas).map(({ pestana }) => pestana);
  expect([hallar(), hallar("some")]).toEqual([[], ["movimientos"]]);
});

it.each([
  ["informe del supervisor", "valorizacion", "Informe del supervisor"],
  ["caov", "programa", "Versiones del programa"],
  ["valorización", "valorizacion", undefined],
])("«%s» se abre donde se lee eso", (consulta, pantalla, bloque) => {
  const hallada = buscarPantallas(consulta, contexto(true)).find(({ id }) => id === pantalla)!;
  expect(parametrosDe(hallada, consulta).bloque).toBe(bloque);
});

it("toda pantalla tiene un icono dibujado y toda pestaña lleva a una pantalla", () => {
  const sinIcono = FICHAS_PANTALLA.filter(({ id }) => !ICONOS[ICONO_PANTALLA[id] ?? ""]);
  expect(sinIcono).toEqual([]);
  const destinos = pestanasVigentes(false).flatMap(({ items }) => items.map(({ pantalla }) => pantalla));
  expect(destinos.filter(id => !ficha(id))).toEqual([]);
  expect(pestanasVigentes(true).map(({ id }) => id)).not.toContain("cuaderno");
  expect(tituloPantalla("iu", "Índices IU", true)).toBe("Índices de precios");
});
