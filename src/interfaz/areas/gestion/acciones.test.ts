/*
 * Checks which buttons a record is offered, in what order, and what text explains a button that
 * cannot be pressed. The first tests pass hand-made records and a cut-down Gestion to accionesDe,
 * then compare labels or hand the actions to motivoDe. The last one takes a purchase from need to
 * full receipt through GestionDePrueba, since porPedir weighs requests, orders and receipts
 * together and each step uses the id of an earlier one.
 */
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { gestionVacia } from "@marevia/shared/gestion/modelo";
import type { RegistroG, TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { expect, test } from "vitest";
import { accionesDe, motivoDe, porPedir } from "./acciones";
import type { Gestion } from "./gestion";

/**
 * The cast leaves out the callbacks and impedimento, which works because these tests never press a
 * button.
 */
const gestionDe = (rol: string | null, vinculos: object = {}) =>
  ({ rol, vinculos, g: gestionVacia() }) as Gestion;
/**
 * The fixed id "r" is the key the tests use in vinculos to attach a link to the record.
 */
const rotulos = (tabla: TablaG, registro: object, gestion = gestionDe(null)) =>
  accionesDe(tabla, { id: "r", ...registro } as RegistroG, gestion).map(({ rotulo }) => rotulo);

test.each<[TablaG, object, string[]]>([
  ["compras", { estado: "Borrador" }, ["Aprobar compra", "Editar", "Evidencias"]],
  ["compras", { estado: "Aprobada", cantidad: 7 }, ["Recibir material", "Evidencias"]],
  ["semanas", { estado: "Cerrada" }, ["Reabrir con motivo"]],
  ["incidencias", { estado: "Cerrada" }, ["Evidencias"]],
  ["partes", { estado: "Anulado" }, ["Evidencias"]],
  ["frentes", {}, ["Editar"]],
])("en %s, %j ofrece %j", (tabla, registro, esperados) => {
  // toEqual also fixes the order: own actions, then Editar, then Evidencias.
  expect(rotulos(tabla, registro)).toEqual(esperados);
});

test("un parte sin su avance se reconcilia o se desvincula: no se anula", () => {
  const enviado = { estado: "Confirmado", avanceExportado: true };
  const corregir = ["Corregir producción", "Anular con motivo", "Evidencias"];
  expect(rotulos("partes", enviado)).toEqual(corregir);
  // With falta set, the two repair actions appear and Anular goes, while Corregir stays in both
  // cases.
  const perdido = rotulos("partes", enviado, gestionDe(null, { r: { falta: true } }));
  expect(perdido).toEqual(["Reconciliar avance", "Corregir producción", "Desvincular avance", "Evidencias"]);
});

test("el supervisor confirma partes y los demás botones le dicen por qué no", () => {
  const parte = { id: "r", estado: "Borrador" } as RegistroG;
  const supervisor = gestionDe("supervisor");
  // Evidencias gets an empty reason because it asks for no permiso.
  const motivos = accionesDe("partes", parte, supervisor).map(a => motivoDe(a, "partes", parte, supervisor));
  expect(motivos).toEqual(["", "Su rol no permite esta operación de gestión.", ""]);
});

test.each([
  ["Comprometida", ""],
  ["Cerrada", "La semana está cerrada. Para corregir la causa, reábrala en Planes semanales."],
])("la causa de un compromiso de una semana %s: «%s»", (estado, motivo) => {
  const compromiso = { id: "r", semana: "s" } as RegistroG;
  const gestion = { ...gestionDe(null), g: { semanas: [{ id: "s", estado }] } } as unknown as Gestion;
  // The cause action has no cuando and comes first, so it is there even for a closed week.
  const [causa] = accionesDe("compromisos", compromiso, gestion);
  expect(motivoDe(causa!, "compromisos", compromiso, gestion)).toBe(motivo);
});

test("de una necesidad se pide solo lo que nadie pidió todavía", () => {
  const { obra, responsable, almacen, material, actividad } = GestionDePrueba.conBase();
  const pedido = { actividad: actividad("A1"), material, almacen, hasta: LUNES, responsable };
  obra.guardar("necesidades", { ...pedido, cantidad: 10 });
  const falta = () => porPedir(obra.g, obra.g.necesidades[0]!);
  expect(falta()).toBe(10);
  const requerimiento = obra.guardar("requerimientos", { ...pedido, cantidad: 7 });
  // The request counts while still a draft: 10 - 7 = 3.
  expect(falta()).toBe(3);

  obra.operar("aprobar_requerimiento", { id: requerimiento });
  const oferta = { requerimiento, proveedor: "Ana", precio: 20, hasta: LUNES, documento: "C-1" };
  const cotizacion = obra.guardar("cotizaciones", oferta);
  const compra = obra.guardar("compras", { cotizacion, cantidad: 7, documento: "OC-1" });
  obra.operar("aprobar_compra", { id: compra });
  obra.operar("movimiento", { tipo: "Recepción", compra, cantidad: 5, fecha: LUNES, documento: "G-1" });
  // After receiving 5, the need lacks 5 and 2 are still coming, so 3 remain to request.
  expect(falta()).toBe(3);

  const gestion = { ...gestionDe(null), g: obra.g } as Gestion;
  expect(rotulos("compras", obra.g.compras[0]!, gestion)).toContain("Recibir material");
  obra.operar("movimiento", { tipo: "Recepción", compra, cantidad: 2, fecha: LUNES, documento: "G-2" });
  // Takes obra.g again so that the check sees the second receipt, which completes 5 + 2 = 7.
  expect(rotulos("compras", obra.g.compras[0]!, { ...gestion, g: obra.g })).not.toContain("Recibir material");
});
