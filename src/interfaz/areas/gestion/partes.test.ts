/*
 * Checks the texts and forms built for a field part and its linked avance, without rendering
 * anything. Two factories supply a confirmed, already sent part of 10 and a healthy Borrador link,
 * so each case spells out just what differs. The expected strings fix the wording, the separators
 * and the order of the pieces.
 */
import { gestionVacia } from "@marevia/shared/gestion/modelo";
import type { ParteGestion } from "@marevia/shared/gestion/modelo-tablas";
import { expect, test } from "vitest";
import { CAMPOS_COLECCION } from "./campos";
import { textoCampo } from "./columnas-registro";
import { motivoSinAnular, pedidoAnular, pedidoReconciliar, textoEstadoParte, type Vinculo } from "./partes";

const parte = (datos: Partial<ParteGestion> = {}) =>
  ({ id: "p1", estado: "Confirmado", cantidad: 10, avanceExportado: true, ...datos }) as ParteGestion;
const vinculo = (datos: Partial<Vinculo> = {}) =>
  ({
    falta: false,
    estadoAvance: "Borrador",
    cerrado: false,
    diferencias: [],
    candidatos: [],
    ...datos,
  }) as Vinculo;

/**
 * One edit to the date and one to the quantity: the second can be explained by correcting the part
 * to 12, the first cannot.
 */
const EDITADO = [
  { campo: "fecha", nombre: "fecha", exportado: "2026-07-20", actual: "2026-08-01" },
  { campo: "cant", nombre: "cantidad", exportado: 10, actual: 12 },
] as const;

// Cases worth keeping are the correction to 0, which must still count as a correction, and the
// last one, where the avance's 12 equals the corrected 12 and the review warning disappears.
test.each<[Partial<ParteGestion>, Vinculo | undefined, string]>([
  [{ estado: "Borrador", avanceExportado: false }, undefined, "Borrador"],
  [{ cantidadCorregida: 8, avanceExportado: false }, undefined, "Confirmado · corregido 8 (reportado 10)"],
  [{ cantidadCorregida: 0, avanceExportado: false }, undefined, "Confirmado · corregido 0 (reportado 10)"],
  [{}, undefined, "Confirmado · Avance enviado"],
  [
    {},
    vinculo({ falta: true }),
    "Confirmado · Revisar: avance no encontrado en Avances; reconcilie o desvincule",
  ],
  [
    {},
    vinculo({ estadoAvance: "Aprobado", cerrado: true, diferencias: [...EDITADO] }),
    "Confirmado · Avance Aprobado (período cerrado) · Revisar: avance editado (fecha: 20/07/2026 → 01/08/2026; cantidad: 10 → 12)",
  ],
  [
    { cantidadCorregida: 12 },
    vinculo({ diferencias: [EDITADO[1]] }),
    "Confirmado · corregido 12 (reportado 10) · Avance Borrador",
  ],
])("el parte %j con %j se lee «%s»", (datos, suyo, texto) => {
  expect(textoEstadoParte(parte(datos), suyo)).toBe(texto);
});

test("de un parte corregido la tabla muestra la cantidad que cuenta", () => {
  const cantidad = CAMPOS_COLECCION.partes.find(({ k }) => k === "cantidad")!;
  const leida = (datos: object) => textoCampo({ g: gestionVacia() }, parte({ horas: 8, ...datos }), cantidad);
  // The 0 must not fall back to the reported 10.
  expect([leida({}), leida({ cantidadCorregida: 0 })]).toEqual(["10", "0"]);
});

test("un avance aprobado no se retira con su parte; uno en borrador sí, aunque su mes ya cerró", () => {
  expect(motivoSinAnular(vinculo({ estadoAvance: "Aprobado" }))).toContain("El avance está «Aprobado»");
  // The state decides, not the closed period.
  expect(motivoSinAnular(vinculo({ cerrado: true }))).toBe("");
});

test("retirar un avance editado pide confirmar justo lo que hay ahora", () => {
  // Without differences the reason is the only field; an edited avance adds the checkbox.
  expect(pedidoAnular(parte(), vinculo()).campos).toHaveLength(1);
  const editado = vinculo({ diferencias: [...EDITADO], huellaActual: "abc" });
  const { campos, datos } = pedidoAnular(parte(), editado);
  expect(campos[1]).toMatchObject({ t: "checkbox", valor: "abc" });
  // The confirmation starts empty, so the user has to tick it for the fingerprint "abc" to be
  // sent.
  expect(datos).toEqual({ id: "p1", confirmarAvance: "" });
});

test("sin avances de la misma partida no hay nada que elegir al reconciliar", () => {
  // The avance field is left out instead of showing an empty list.
  expect(pedidoReconciliar(parte(), vinculo()).campos.map(({ k }) => k)).toEqual(["motivo"]);
  const candidatos = [{ id: "a1", ref: "", fecha: "2026-05-04", cant: 3 }];
  expect(pedidoReconciliar(parte(), vinculo({ candidatos })).campos[0]!.opciones).toEqual([
    { v: "a1", l: "Sin referencia · 04/05/2026 · 3" },
  ]);
});
