/*
 * Pins down the wording, form rules and number formats of the text helpers by calling them with
 * small literal inputs and comparing exact results; no screen is mounted. Several cases read the
 * real catalogue, screen list and sheet map, so a key or screen renamed there fails here. The
 * helpers take their data as arguments, except for the international context, which is shared
 * state that one test sets and a hook clears.
 */
import { TABLES } from "@marevia/shared/catalogo";
import { PANTALLA_DE_HOJA } from "@marevia/shared/programa/hojas";
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { celdasTabla, esSeparadorTabla } from "@marevia/shared/texto/texto-ia";
import { afterEach, expect, it } from "vitest";
import { FICHAS_PANTALLA, GRUPOS_CON_OBRA } from "../marco/fichas";
import { formatoNumero, redondearCentimos, unirPuntos, valorKpi } from "../nucleo/formato";
import { documentoAprobacion, escritoEnDocumento } from "./contrato";
import { claseFilaTitulo, columnasPorPeriodo, conSangria } from "./filas";
import { erroresNuevaObra, validadorFormulario } from "./formularios";
import { pantallaDeHoja, tituloDeHoja } from "./hojas";
import { valorPropuesta } from "./ia";
import { formatoK, textoNumeroAplica } from "./k";
import {
  CAMPOS_ESENCIALES,
  CAMPOS_SOLO_PERU,
  CAMPOS_VERSION_2,
  camposDerivados,
  HITOS_ESENCIALES,
  SECCIONES_PROYECTO,
  textoValorCampo,
} from "./proyecto";
import { filasEntregables, resultadoEnsayo, rotuloInternacional, textoPlazosValorizacion } from "./regimen";

// The international context outlives the test that sets it. Without this reset, later tests would
// read "$& IVA" as the name of the tax.
afterEach(() => fijarContextoInternacional({}));

it("el formulario del proyecto nombra campos que existen, cada uno una vez", () => {
  const campos = new Set<string>(TABLES.proyecto.fields.map(({ key }) => key));
  const claves = SECCIONES_PROYECTO.flatMap(seccion => seccion.campos);
  // A set drops repeats, so equal sizes prove that no key sits in two sections or twice in one.
  expect(new Set(claves).size).toBe(claves.length);
  const nombrados = [...claves, ...CAMPOS_ESENCIALES, ...CAMPOS_VERSION_2, ...CAMPOS_SOLO_PERU];
  // Comparing with an empty list, not a count, makes a failure print the unknown keys.
  expect(nombrados.filter(clave => !campos.has(clave))).toEqual([]);
});

/**
 * An unknown id yields undefined, which is neither true nor false, so a misspelt milestone fails
 * the test instead of passing as not ready.
 */
const hito = (id: string, proyecto: object) =>
  HITOS_ESENCIALES.find(h => h.id === id)?.listo(proyecto as Record<string, unknown>);

// The rows cover the edges: a term of 0 against one typed as text, a profit of 0 that counts as
// given, and an index base that does not help until reaj is answered.
it.each([
  ["plazo", { inicio: "2025-01-01", plazo: 0 }, false],
  ["plazo", { inicio: "2025-01-01", plazo: "120" }, true],
  ["pie", { gg_modo: "Desagregado", ut: 0 }, true],
  ["pie", { ut: 0.08 }, false],
  ["reajuste", { reaj: "No" }, true],
  ["reajuste", { reaj: "Sí" }, false],
  ["reajuste", { base_io: "1992" }, false],
])("lo esencial de %s con %j: %s", (id, proyecto, listo) => expect(hito(id, proyecto)).toBe(listo));

it("el departamento y la fecha del presupuesto arrastran sus índices hasta el primer cierre", () => {
  expect(camposDerivados("dpto", "Lima", false)).toEqual({ area_iu: "2", area_iu25: "4" });
  // "constructor" is a name every plain object inherits; it must not be taken for a department.
  expect(camposDerivados("dpto", "constructor", false)).toEqual({});
  // This date and the next lie on either side of the change of base, between December 2025 and
  // January 2026.
  expect(camposDerivados("fecha_ppto", "2025-12-31", false)).toEqual({ base_io: "1992" });
  expect(camposDerivados("fecha_ppto", "2026-01-10", false)).toEqual({ base_io: "2025" });
  expect(camposDerivados("fecha_ppto", "2026-01-10", true)).toEqual({});
  expect(camposDerivados("dpto", "Lima", true)).toEqual({});
});

it("un porcentaje se edita como se escribe", () => {
  const pct = { key: "igv", label: "IGV", kind: "pct" } as const;
  // One third shows that the percentage is not cut to two decimals, and null that an empty rate
  // leaves the box empty instead of showing 0.
  expect([0.18, 0.075, 1 / 3, null].map(v => textoValorCampo(pct, v))).toEqual([
    "18",
    "7.5",
    "33.3333333333",
    "",
  ]);
});

it("la obra nueva solo exige el nombre, pero no acepta datos mal escritos", () => {
  expect(erroresNuevaObra({ nombre: "Posta médica", codigo: "", igv: "" })).toEqual({});
  const errores = erroresNuevaObra({ nombre: "  ", inicio: "32/13/2025", plazo: "abc" });
  // Sorted because only the set of fields matters, not the order in which they were checked. A
  // name made of spaces counts as not given.
  expect(Object.keys(errores).sort()).toEqual(["inicio", "nombre", "plazo"]);
});

it("un dato que falta pesa más que otra observación del mismo campo", () => {
  // The second argument complains about any value, so the two calls show which message wins: the
  // required one for a blank text, the other once something is written.
  const validar = validadorFormulario({ doc: "Escriba el documento." }, () => ({ doc: "Muy corto" }));
  expect(validar({ doc: " " })).toEqual({ doc: "Escriba el documento." });
  expect(validar({ doc: "RD" })).toEqual({ doc: "Muy corto" });
});

it("escribe las cifras del Panel", () => {
  expect(["REVISAR", null, 0.5].map(v => valorKpi(v, "pct", "PEN"))).toEqual(["Revisar", "—", "50.00%"]);
  // Both values are exact in binary, so these are true ties. They go towards the larger number:
  // 0.13, but -0.12 and not -0.13.
  expect([0.125, -0.125].map(redondearCentimos)).toEqual([0.13, -0.12]);
});

it("los textos legales siguen al régimen de la obra", () => {
  // The pattern also asks for the closing sentence, which is added after the text for the regime
  // has been chosen.
  expect(textoPlazosValorizacion({ regimen: "Otro" })).toMatch(/^Régimen «Otro»: .* Un período presentado/);
  // An empty regime reads the same articles as the RLGCP text.
  expect(textoPlazosValorizacion({ regimen: "" })).toContain("RLGCP 210.2");
  // Nothing blocks payment, yet one requirement is pending: the first row must say "Ninguno" and
  // the pending item must go to a second row.
  const falta = { bloquean: [], faltan: ["Fiel cumplimiento"], pagoRegistrado: false };
  expect(filasEntregables(falta, "RLGCP 214.1").map(({ valor, revisar }) => [valor, revisar])).toEqual([
    ["Ninguno", false],
    ["Fiel cumplimiento", true],
  ]);
});

// A whole result against "0" drops its decimals; 21.66 keeps them. "502037.8" gains its separator
// and second decimal to match the result. The text "2025" is not a number, so its criterion stays
// plain. The last criterion is 76 characters long once trimmed, above the limit of 60, so it
// becomes a note and leaves a dash.
it.each([
  [{ resultado: 3, criterio: "0" }, ["3", "0", true]],
  [{ resultado: 21.66, criterio: "0" }, ["21.66", "0", true]],
  [{ resultado: 501997.75, criterio: "502037.8" }, ["501,997.75", "502,037.80", true]],
  [{ resultado: "2025", criterio: "1992" }, ["2025", "1992", false]],
  [{ resultado: 97.456, criterio: "≥ 95 %" }, ["97.46", "≥ 95 %", true]],
  [{ resultado: 4, criterio: `Ningún ${"documento ".repeat(7)}` }, ["4", "—", false]],
])("presenta el control %j", (fila, esperado) => {
  const { resultado, criterio, criterioNum } = resultadoEnsayo(fila, formatoNumero);
  expect([resultado, criterio, criterioNum]).toEqual(esperado);
});

it("el modo internacional cambia palabras enteras, sin tocar el resto", () => {
  // In a replacement string "$&" means the matched text, so a plain replace would print "IGV IVA".
  // The label must come out literally.
  fijarContextoInternacional({ modoInternacional: true, impuestoEtiqueta: "$& IVA" });
  expect(rotuloInternacional("cuantia", "Cuantía (con IGV)", true)).toBe("Cuantía (con $& IVA)");
  // "IGVX" and "RUCA" contain the two words but are not those words, so they stay whole.
  expect(rotuloInternacional("x", "IGVX y RUCA", true)).toBe("IGVX y RUCA");
  // The context is still international here; the false argument alone keeps the label.
  expect(rotuloInternacional("igv", "IGV", false)).toBe("IGV");
});

it("lee las tablas y los valores que escribe el asistente", () => {
  // A separator needs dashes: a lone colon between bars does not count.
  expect(["| --- | :-: |", "| : |", "a | b"].map(esSeparadorTabla)).toEqual([true, false, false]);
  expect(celdasTabla(" | a | b c | ")).toEqual(["a", "b c"]);
  expect([0, null, 1234.56789].map(valorPropuesta)).toEqual(["0", "—", "1,234.5679"]);
});

it("el documento del contrato sale de las partidas propias", () => {
  const fila = (id: string, resto: object) => ({
    id,
    cod: "01",
    doc: "RA 12",
    fecha: "2025-01-02",
    estado: "Aprobado",
    ...resto,
  });
  const titulo = { id: "t", desc: "OBRAS", _bloq: true, _tipo: "titulo" };
  // An item whose origin is "Adicional" does not count, and neither does the title, so no document
  // results.
  expect(documentoAprobacion([titulo, fila("a", { origen: "Adicional" })])).toBeNull();
  // The spaces around " RA 12 " are trimmed. The second item has no date, which makes the set not
  // uniform, though both ids are still gathered.
  expect(documentoAprobacion([titulo, fila("a", { doc: " RA 12 " }), fila("b", { fecha: "" })])).toEqual({
    doc: "RA 12",
    fecha: "2025-01-02",
    estado: "Aprobado",
    ids: ["a", "b"],
    uniforme: false,
  });
  // Al editarlo se guarda lo escrito, y para igualar partidas distintas, todo.
  const valores = { doc: "RA 15", fecha: "2025-01-02", estado: "Aprobado" };
  // The non-null mark holds because the rows passed below have no origen, so a document always
  // results.
  const escrito = (...filas: object[]) =>
    escritoEnDocumento(documentoAprobacion(filas as ReturnType<typeof fila>[])!, valores);
  // A uniform document returns only the field that changed; the next case returns all three, so
  // that the item without a date receives one.
  expect(escrito(fila("a", {}))).toEqual({ doc: "RA 15" });
  expect(escrito(fila("a", {}), fila("b", { fecha: "" }))).toEqual(valores);
  expect(unirPuntos("01.02", null, "m3")).toBe("01.02 · m3");
});

it("K dice qué falta cuando no es un número", () => {
  expect(["#N/A", null, 1.0234567].map(v => formatoK(v, 4))).toEqual(["Falta índice", "", "1.0235"]);
  const casos = [
    textoNumeroAplica(1, 3, false),
    textoNumeroAplica("", 3, true),
    textoNumeroAplica("#N/A", 3, true),
  ];
  // In the first case the value is a valid 1, but not applying outweighs it.
  expect(casos).toEqual(["No aplica", "", "Falta"]);
});

it("los títulos se distinguen por sangría y clase", () => {
  // Level 3 gives two em spaces and the class ending in 2: both count from the level below.
  const titulo = { id: "t", _bloq: true, _tipo: "titulo", _nivel: 3 };
  const columna = conSangria({ campo: "desc", titulo: "Descripción", tipo: "texto" });
  expect(columna.formato?.("MUROS", titulo)).toBe("\u2003\u2003MUROS");
  expect(columna.formato?.(null, { id: "p" })).toBe("");
  expect([titulo, { ...titulo, _tipo: "grupo" }, { id: "p" }].map(claseFilaTitulo)).toEqual([
    "fila-titulo-2",
    "fila-grupo",
    undefined,
  ]);
  expect(columnasPorPeriodo([{ per: 3, mes: "Mayo" }], { dec: 4 })).toMatchObject([
    { campo: "p3", titulo: "P3 Mayo", dec: 4 },
  ]);
});

it("todo lugar que nombra un control tiene su pantalla, también por su título", () => {
  const pantallas = new Set(FICHAS_PANTALLA.map(({ id }) => id));
  // Each sheet must lead to a screen that exists; the next check goes the other way, from screen
  // titles to the map.
  expect(Object.values(PANTALLA_DE_HOJA).filter(id => !pantallas.has(id))).toEqual([]);
  const deObra = FICHAS_PANTALLA.filter(({ grupo, id }) => GRUPOS_CON_OBRA.has(grupo) && id !== "inicio");
  expect(deObra.filter(({ titulo }) => !pantallaDeHoja(titulo))).toEqual([]);
  // Dos pantallas se titulan igual: el título es de la del contrato; la hoja del motor, de la económica.
  expect([pantallaDeHoja("Liquidación"), pantallaDeHoja("Liquidacion")]).toEqual([
    "liq_contrato",
    "liquidacion",
  ]);
  // A name with no screen comes back as it was given, so the reader still sees something.
  expect([tituloDeHoja("CierreDetalle"), tituloDeHoja("Otra")]).toEqual(["Detalle de cierres", "Otra"]);
});
