/*
 * Checks which project fields apply to a given setup, which are locked, which the form shows for
 * each filter or search, and how labels follow currency and country. Most cases pass a field key
 * and a partial project row to a rule and compare the boolean, reason or keys that come back. The
 * form tests share one helper that returns a list of keys per section, so an index is the section
 * number minus one. The label test changes a shared country context and resets it at the end;
 * otherwise the cases after it would still read texts for Colombia.
 */
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { expect, it } from "vitest";
import { AYUDA_CAMPOS_PROYECTO } from "../../../textos/ayuda-proyecto";
import { CAMPOS_ESENCIALES, campoDeMensaje, SECCIONES_PROYECTO } from "../../../textos/proyecto";
import { ayudaDe, campoNoAplica, motivoFijo, type SituacionObra, seccionesVisibles } from "./reglas";
import { rotuloOpcion } from "./rotulos";

/**
 * Spread into a row, this turns off the rule that hides the version 2 fields; a row without it
 * counts as version 1.
 */
const V2 = { version_calculo: "2" };

// Rules for one key add up, so a single match hides it: ded_av has 5000 in ad_av but is still
// hidden because reaj is "No".
it.each([
  ["detraccion", {}, true],
  ["detraccion", V2, false],
  // Solo Ley 32069 ofrece el adelanto por avance, pero uno ya entregado se sigue viendo.
  ["ad_av", { ...V2, regimen: "Ley 30225" }, true],
  ["ad_av", { ...V2, regimen: "Ley 30225", ad_av: 5000 }, false],
  ["ded_av", { ...V2, regimen: "Ley 32069", ad_av: 5000, reaj: "No" }, true],
  ["ret_base", { ...V2, ret: 0.1, ret_modo: "Porcentaje de cada pago" }, false],
  ["ret_base", { ...V2, ret: 0.1, ret_modo: "Garantía prorrateada (Ley 32069)" }, true],
  ["ret_modo", { ...V2, ret: 0 }, true],
  ["reaj_momento", { ...V2, reaj: "Sí", regimen: "Ley 30225" }, true],
  ["reaj_momento", { ...V2, reaj: "Sí", regimen: "Ley 30225", reaj_momento: "En la liquidación" }, false],
  ["reaj_tipo", { regimen: "Ley 32069", reaj: "Sí" }, true],
  ["reaj_tipo", { regimen: "Privado", reaj: "Sí" }, false],
  ["base_io", { reaj_tipo: "Factores INEI de edificación" }, true],
  ["inei_area", { reaj_tipo: "Factores INEI de edificación" }, false],
  ["dmat_metodo", { ...V2, reaj: "Sí", ad_mat: 1, amort: "Material utilizado (D.S. 022-80-VC)" }, false],
  ["dmat_metodo", { ...V2, reaj: "Sí", ad_mat: 1, amort_mat: "Manual" }, true],
  // El motivo solo se pide con un cero escrito, no con el impuesto por llenar.
  ["igv_motivo", { igv: 0 }, false],
  ["igv_motivo", {}, true],
  ["cui", { regimen: "Privado" }, true],
  ["cui", { regimen: "Privado", cui: "2456789" }, false],
  ["pen_priv_valor", { regimen: "Ley 32069" }, true],
  ["pen_priv_valor", { regimen: "Ley 32069", pen_priv_valor: 50 }, false],
  ["pen_priv_valor", { regimen: "Privado", pen_priv_tipo: "S/ por día" }, false],
  ["oferta_metodo", { regimen: "Ley 32069" }, false],
  ["oferta_metodo", { regimen: "Privado" }, true],
  ["tipo_cambio", { moneda: "USD" }, false],
  ["nombre", {}, false],
])("%s con %j: no aplica %s", (clave, obra, noAplica) => expect(campoNoAplica(clave, obra)).toBe(noAplica));

it("dice por qué un dato no se escribe aquí", () => {
  const obra: SituacionObra = { proyecto: {}, hayCierres: false, conContrato: false, plazoCalculado: false };
  const claves = ["inicio", "gg", "pie_modo", "plazo", "ut"];
  // Keeps the order of claves, so the expected arrays follow that list and not the order of the
  // flags. "ut" has no lock and must never appear.
  const fijos = (cambio: Partial<SituacionObra>) =>
    claves.filter(clave => motivoFijo(clave, { ...obra, ...cambio }));
  expect(fijos({})).toEqual([]);
  expect(fijos({ proyecto: { gg_modo: "Desagregado" }, hayCierres: true })).toEqual(["inicio", "gg"]);
  expect(fijos({ conContrato: true, plazoCalculado: true })).toEqual(["pie_modo", "plazo"]);
});

const VISTA = { filtro: "todas", busqueda: "", todas: false, internacional: false };
/**
 * Empty sections stay in the result as empty arrays, which is why [8] can be read as section 9.
 */
const ver = (cambio: Partial<typeof VISTA>, obra = {}) =>
  seccionesVisibles({ ...VISTA, ...cambio }, obra).map(({ campos }) => campos.map(({ key }) => key));

// Compared as sets: order is free, but an essential key that the catalogue does not define would
// be missing here and fail.
it("los esenciales se muestran aunque una regla los oculte", () => {
  const conInei = { reaj_tipo: "Factores INEI de edificación" };
  expect(new Set(ver({ filtro: "esenciales" }, conInei).flat())).toEqual(CAMPOS_ESENCIALES);
});

// The row is empty, so detraccion and ret_base would be hidden by their rules; finding them proves
// that a search skips the rules.
it("la búsqueda no mira tildes ni reglas, y el título de una sección la trae entera", () => {
  expect(ver({ busqueda: "  DETRACCION " }).flat()).toContain("detraccion");
  expect(ver({ busqueda: "retención de g" })[8]).toEqual(["ret", "ret_modo", "ret_base", "ret_tope"]);
  expect(ver({ busqueda: "zzz" }).flat()).toEqual([]);
  // None of these words is part of its key, so the match has to come from the title, the label or
  // the help text.
  const comunes = { ganancia: "ut", multa: "pen_modo", "área construida": "area_techada" };
  for (const [busqueda, clave] of Object.entries(comunes)) expect(ver({ busqueda }).flat()).toContain(clave);
});

// With no retention, section 9 keeps ret and drops the other three; todas brings them back, but
// not regimen, which is removed for international projects beforehand.
it("un grupo muestra sus secciones, y las condiciones que no aplican solo si se piden", () => {
  const cierre = ver({ filtro: "cierre" });
  expect(cierre.slice(0, 8).flat()).toEqual([]);
  expect(cierre[8]).toEqual(["ret"]);
  expect(ver({ filtro: "cierre", todas: true })[8]).toHaveLength(4);
  expect(ver({ todas: true, internacional: true }).flat()).not.toContain("regimen");
});

// Fails both ways: a field without help, or help for a field that is in no section. A key listed
// in two sections fails too.
it("cada campo del formulario explica qué se espera de él", () => {
  const campos = SECCIONES_PROYECTO.flatMap(seccion => seccion.campos);
  expect(Object.keys(AYUDA_CAMPOS_PROYECTO).sort()).toEqual([...campos].sort());
});

// Only the reading changes. The stored option stays "S/ por día", the text that the penalty rule
// compares.
it("las opciones y la ayuda hablan de la moneda y del país de la obra", () => {
  expect(rotuloOpcion("pen_priv_tipo", "S/ por día", { moneda: "PEN" }, false)).toBe("S/ por día");
  expect(rotuloOpcion("pen_priv_tipo", "S/ por día", { moneda: "USD" }, false)).toBe("US$ por día");
  fijarContextoInternacional({ modoInternacional: true, paisInternacional: "CO" });
  expect(rotuloOpcion("pen_igv", "Antes del IGV", {}, true)).toBe("Antes del IVA");
  expect(ayudaDe("ruc", true)).not.toContain("11 dígitos");
  fijarContextoInternacional();
});

// One message can cover several fields, and the row decides which one it leads to: once reaj_base
// is filled, the same text points to ded_ad.
it.each([
  ["Falta: base y deducción del reajuste", {}, "reaj_base"],
  ["Falta: base y deducción del reajuste", { reaj_base: "Valorización (CD+GG+U)" }, "ded_ad"],
  ["Falta: retención (0% si no aplica)", { ret: 0.1 }, "ret_base"],
  ["Revisar: el plazo excede 60 períodos de valorización", { plazo: 4000 }, "plazo"],
  ["", {}, undefined],
])("«%s» con %o lleva a %s", (mensaje, proyecto, campo) =>
  expect(campoDeMensaje(mensaje, proyecto)).toBe(campo),
);
