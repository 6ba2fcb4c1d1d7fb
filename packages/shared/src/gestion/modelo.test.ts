/*
 * These tests pin down the rules of the gestion model: how fields are read, how records are built
 * and edited, how codes are compared, and how a document is hashed and migrated. The reader and
 * record tests call the functions directly on small objects. Those on committed activities and
 * repeated codes go through a test site from conBase, whose obra.g holds the current document and
 * is replaced as operations run. In those two the order of calls matters, because each expectation
 * depends on what was saved before it.
 */
import { expect, test } from "vitest";
import { GestionDePrueba, LUNES } from "./gestion-de-prueba";
import { sha256 } from "./huella";
import { buscar, type DocumentoGestion, gestionVacia, migrarGestion } from "./modelo";
import { colisionesCodigos } from "./modelo-codigos";
import { conSeisDecimales, elegir, fecha, numero, positivo, texto } from "./modelo-lectores";
import { registro } from "./operaciones-registro";

/**
 * Turns a thrown error into its message, so one table can hold accepted values and rejections
 * alike. A reader that returned the expected message instead of throwing would pass too.
 */
const mensaje = (hacer: () => unknown): unknown => {
  try {
    return hacer();
  } catch (error) {
    return (error as Error).message;
  }
};

test("cada campo se lee o dice qué le falta", () => {
  const casos: [hacer: () => unknown, esperado: unknown][] = [
    [() => texto({ a: "  uno " }, "a"), "uno"],
    [() => texto({ a: "x".repeat(500) }, "a").length, 500],
    [() => texto({ a: "x".repeat(501) }, "a"), "Revise «a»."],
    [() => texto({ a: 7 }, "a"), "Revise «a»."],
    [() => texto({ a: "  " }, "a"), "Complete «a»."],
    [() => texto({}, "a", { opcional: true }), ""],
    [() => numero({ a: " 12.5 " }, "a"), 12.5],
    [() => numero({ a: " " }, "a"), "«a» debe estar entre 0 y 1000000000."],
    [() => numero({ a: true }, "a", 1, 5), "«a» debe estar entre 1 y 5."],
    [() => positivo({ cantidad: 0 }), "«cantidad» debe estar entre 0.000001 y 1000000000."],
    [() => positivo({ cantidad: 1.234567 }), 1.234567],
    [() => conSeisDecimales(1.2345678), "La cantidad admite hasta seis decimales."],
    [() => fecha({ f: "2026-02-30" }, "f"), "Revise la fecha «f»."],
    [() => fecha({ f: "0026-03-02" }, "f"), "Revise la fecha «f»."],
    [() => elegir({ e: "b" }, "e", ["a"]), "Seleccione un valor válido para «e»."],
  ];
  expect(casos.map(([hacer]) => mensaje(hacer))).toEqual(casos.map(([, esperado]) => esperado));
});

test("un resumen no lleva lo que sale de sus hijos, y el orden de los campos es fijo", () => {
  const entrada = {
    codigo: "R",
    nombre: "Torre",
    duracion: 0,
    desde: LUNES,
    resumen: true,
    cantidad: 9,
    unidad: "m",
  };
  const resumen = registro(gestionVacia(LUNES), "actividades", entrada, "r");
  // Comparing the JSON text, not the object, also checks key order, which toEqual ignores. The
  // order matters because huellaPlan hashes JSON.stringify of the activities, so moving a field
  // would change the hash of an unchanged plan. The 9 and "m" given as input come out as 0 and ""
  // because this is a summary.
  expect(JSON.stringify(resumen)).toBe(
    '{"id":"r","codigo":"R","nombre":"Torre","frente":"","partida":"","responsable":"","cantidad":0,"unidad":"","duracion":0,"desde":"2026-03-02","predecesoras":"","sinRestriccion":false,"projectUID":"","resumen":true,"padre":"","orden":0,"minutoInicio":0,"inicioReal":"","finReal":"","avanceDuracion":0,"restante":""}',
  );
});

test("una actividad ya comprometida o producida conserva lo que mide su cantidad", () => {
  const { obra, actividad, responsable } = GestionDePrueba.conBase();
  const id = actividad("A1");
  expect(() => actividad("A 2")).toThrow("El código de actividad admite");
  // The unit can still change here, since nothing has been reported yet. Once the report of 4 is
  // confirmed, moving to m3 is refused, while a new name with the same unit passes.
  actividad("A1", { id, unidad: "m2" });
  const parte = {
    actividad: id,
    fecha: LUNES,
    cantidad: 4,
    horas: 8,
    horasEquipo: 0,
    responsable,
    evidencia: "Foto",
  };
  obra.operar("confirmar_parte", { id: obra.guardar("partes", parte) });
  expect(() => actividad("A1", { id, unidad: "m3" })).toThrow("La unidad, frente y partida");
  actividad("A1", { id, unidad: "m2", nombre: "Losa" });
  expect(buscar(obra.g, "actividades", id)).toMatchObject({ nombre: "Losa", unidad: "m2" });
});

test("un código que se lee igual que otro se rechaza; los heredados se admiten hasta que se editen", () => {
  const { obra, material } = GestionDePrueba.conBase();
  const nuevo = (codigo: string) => ({ codigo, nombre: "Otro", unidad: "bol", minimo: 0 });
  // Case, outer spaces and the zero-width space do not make a code different. The message shows
  // the code without its leading space but still with the invisible character.
  expect(() => obra.guardar("materiales", nuevo(" cem\u200b"))).toThrow(
    "Código repetido en Materiales: «cem\u200b» coincide con «CEM».",
  );
  const heredados = ["cem", "Cem"].map((codigo, i) => ({
    ...buscar(obra.g, "materiales", material),
    id: `m${i}`,
    codigo,
  }));
  // The duplicates are written straight into the document because guardar would refuse them.
  obra.g = { ...obra.g, materiales: [...obra.g.materiales, ...heredados] } as DocumentoGestion;
  expect(colisionesCodigos(obra.g)).toMatchObject([
    { tabla: "materiales", clave: "CEM", sugerencias: { m0: "cem-2", m1: "Cem-3" } },
  ]);
  // Saving in another table works despite the collisions; only editing one of the colliding
  // records is stopped.
  obra.guardar("almacenes", { codigo: "A2", nombre: "Anexo" });
  expect(() => obra.guardar("materiales", { id: "m0", codigo: "CEM" })).toThrow(
    "Código repetido en Materiales",
  );
});

test("la huella es SHA-256, y migrar quita las copias del plan que ya no se guardan", () => {
  // The accented letters make the digest depend on how text becomes bytes, which a plain ASCII
  // word would not reveal.
  expect(sha256("Ñandú")).toBe("2e823ea625a614e261b34c3376b0a68821f2cb65940e552f0731194f67b65ff4");
  const antiguo = {
    ...gestionVacia(LUNES),
    auditoria: [{ id: "a", planAnterior: {} }],
  } as unknown as DocumentoGestion;
  expect(migrarGestion(antiguo).auditoria).toEqual([{ id: "a" }]);
});
