// El adicional de la Demo, desde su presupuesto hasta su aprobación.

import { r2 } from "@marevia/shared/base/round";
import type { NombreTabla } from "@marevia/shared/catalogo";
import * as datos from "../../../datos/demo/adicional";
import { FIEL_CUMPLIMIENTO } from "../../../datos/demo/contrato";
import { INDICES } from "../../../datos/demo/formula";
import { esTitulo } from "../../../datos/demo/tipos";
import type { FilaParcial } from "../db/filas/filas-db";
import type { ObraSesion } from "../db/sesion";
import type { PuenteMotor } from "../puente/puente";
import { operarSustento } from "../servicios/ejecucion/sustentos-operar";
import { numero } from "../servicios/filas";
import { operarSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-operar";
import { analisis } from "./demo-filas";

/**
 * Takes the demo's additional works through their whole life on an open session. The document is
 * created first, then its partidas, analyses, measurements and expenses are saved, and only then
 * come the formula and the approval. Later steps read what the earlier ones left in the database
 * or in the engine's result, so the order matters. The schedule is saved by a separate function.
 */
const { cod: doc, ...tramite } = datos.DOCUMENTO;
const { cod: subp } = datos.SUBPRESUPUESTO;

export function aprobarAdicional(sesion: ObraSesion, motor: PuenteMotor): void {
  const { db } = sesion;
  // A row's own id wins over the generated one, which is how existing rows get updated. Generated
  // ids restart at 1 on each call, so a table should receive its new rows in a single call.
  const guardar = (tabla: NombreTabla, filas: readonly FilaParcial[]) =>
    sesion.guardarFilas(
      tabla,
      filas.map((fila, i) => ({ id: `demo-ad-${tabla}-${i + 1}`, ...fila })),
    );
  // The result is requested on every call, so each operation works with the engine's current
  // figures.
  const operar = (op: string, pedido: object = {}) =>
    operarSubpresupuestos(sesion, { op, cod: subp, confirmado: true, ...pedido }, motor.resultado());

  operar("nuevoAdicional", { doc, desc: datos.SUBPRESUPUESTO.desc });
  const { id } = db.listado("modif_docs").find(fila => fila.cod === doc)!;
  guardar("modif_docs", [{ id, ...tramite }]);
  // The number comes from the place among all entries, titles included, so a skipped title leaves
  // a gap. The fixed zero suits up to nine entries.
  const partidas = Object.entries(datos.PARTIDAS).flatMap(([cod, partida], i) =>
    esTitulo(partida) ? [] : [{ cod, partida, item: `01.0${i + 1}` }],
  );
  guardar("partidas", [
    { item: "01", tipo: "Título", desc: "Subdren", subp, esp: "Estructuras" },
    ...partidas.map(({ cod, item, partida: { desc, und, rend } }) => ({
      ...{ item, cod, desc, und, rend, subp },
      ...{ tipo: "Partida", jor: 8 },
    })),
  ]);
  guardar(
    "apu",
    partidas.flatMap(({ cod, partida }) => analisis(cod, partida)),
  );
  const medidas = Object.entries(datos.METRADOS).flatMap(([par, filas]) =>
    filas.map(fila => ({ ...fila, par, tipo: "Fila", sust: datos.LAMINA })),
  );
  guardar(
    "metrados",
    medidas.map((fila, i) => ({ ...fila, ref: `MA-0${i + 1}` })),
  );
  guardar(
    "gg_desagregado",
    datos.GASTOS.map(linea => ({ ...linea, pres: subp })),
  );
  operar("formulaAdicional");
  // La fórmula del contrato no tiene todos sus índices.
  sesion.guardarFilas(
    "reajuste_monomio",
    db
      .listado("reajuste_monomio")
      .filter(({ formula, io, iu }) => formula === doc && io === null && iu !== null)
      .map(({ id, iu }) => ({ id, io: INDICES[iu!]?.["202601"] })),
  );
  operar("aprobarAdicional");
  // The amount is read after the approval: a current total of 250,000 gives a guarantee of 25,000.
  guardar("garantia_renov", [
    {
      ...datos.AMPLIACION_DE_FIANZA,
      garantia: FIEL_CUMPLIMIENTO.numero,
      monto: r2(numero(motor.resultado().presupuesto.vigente.tot)! * 0.1),
      vence: FIEL_CUMPLIMIENTO.vence,
    },
  ]);
  guardar(
    "contrato",
    db.listado("contrato").flatMap(fila => (fila.doc === doc ? [{ id: fila.id, acta: datos.ACTA }] : [])),
  );

  // Cada modificación lleva la planilla con que se midió.
  for (const { id: reg, par } of db.listado("modificaciones")) {
    // The index runs over all the measurements, not just this partida's, so ids do not repeat
    // between sheets.
    const filas = medidas.flatMap((medida, i) => {
      const { par: suya, ...fila } = medida;
      return suya === par ? [{ ...fila, id: `demo-planilla_modif-${i + 1}` }] : [];
    });
    operarSustento(sesion, { op: "guardar", amb: "modif", reg, filas });
  }
}

/**
 * Every entry starts in the same period and lasts one.
 */
export const programarAdicional = (sesion: ObraSesion): void =>
  void sesion.guardarFilas(
    "programa",
    Object.keys(datos.PARTIDAS).map((par, i) => ({
      id: `demo-ad-programa-${i + 1}`,
      par,
      ini: datos.MES,
      dur: 1,
    })),
  );
