/*
 * Checks the site log rules against small works built in memory: the state of each row, the list
 * of findings, and the drafts proposed from the calculation result. Each group has a helper that
 * writes only the fields its cases need, so a missing field is part of the case. Row states and
 * findings are read from the same work, since both must agree on the numbering while they report
 * it differently. The last group shares one calculation result and follows a draft from proposal
 * to confirmation and saving.
 */
import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { controlesCuaderno, estadoFilasBitacora, fechaExceso } from "./cuaderno";
import { borradoresCuaderno, operarCuaderno } from "./cuaderno-borradores";

/**
 * The row shape accepted by escribir, so the tables in these cases follow that helper's signature.
 */
type Campos = Parameters<typeof escribir>[2];

/**
 * Writes the project row first and then the tables in the order given. The default regime is one
 * the rules apply to; passing "Privado" switches them off.
 */
function obra(tablas: { [tabla: string]: Campos[] }, regimen = "Ley 32069") {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", regimen, inicio: "2025-01-01", base80: "Costo directo" });
  for (const [tabla, filas] of Object.entries(tablas)) escribir(sesion, tabla, ...filas);
  return sesion;
}

describe("la numeración", () => {
  // Gives rows the references B-1, B-2 and so on, which the findings quote. The states come back
  // in the order the rows were listed.
  const revisar = (...bitacora: Campos[]) => {
    const sesion = obra({ bitacora: bitacora.map((fila, i) => ({ ref: `B-${i + 1}`, ...fila })) });
    const filas = sesion.db.listado("bitacora");
    const estados = estadoFilasBitacora(filas);
    return {
      estados: filas.map(({ id }) => estados.get(id)),
      hallazgos: controlesCuaderno(sesion).map(({ comprobacion }) => comprobacion),
    };
  };

  it("un número en tres registros son dos hallazgos, que nombran al primero", () => {
    const { estados, hallazgos } = revisar({ asiento: 12 }, { asiento: 12 }, { asiento: 12 });
    // All three rows are marked, the first included, because the state looks at how many times the
    // number appears.
    expect(estados).toEqual(Array(3).fill("Revisar: asiento N° 12 repetido"));
    // The findings keep B-1 as the holder of number 12, so the third row is paired with B-1 and
    // not with B-2.
    expect(hallazgos).toEqual([
      expect.stringContaining("(B-1 y B-2): la numeración del cuaderno es correlativa"),
      expect.stringContaining("(B-1 y B-3)"),
    ]);
  });

  it("una fecha anterior a la de un asiento previo", () => {
    // By number the dates run 10/03, 08/03, 09/03. Entry 1 counts with fecha_asiento, not with its
    // earlier fecha. Entry 3 is later than entry 2 but still earlier than entry 1, so both are out
    // of order. Entry 4 has no date and is not compared.
    const { estados, hallazgos } = revisar(
      { asiento: 3, fecha: "2025-03-09" },
      { asiento: 1, fecha: "2025-01-01", fecha_asiento: "2025-03-10" },
      { asiento: 2, fecha: "2025-03-08" },
      { asiento: 4 },
    );
    const fuera = "Revisar: fecha anterior al asiento N° 1";
    expect(estados).toEqual([fuera, "OK", fuera, "OK"]);
    // Findings come out by entry number, 2 before 3, although the row of entry 3 was written
    // first.
    expect(hallazgos).toEqual([
      expect.stringContaining(
        "Asiento N° 2 (08/03/2025): su fecha es anterior a la del asiento N° 1 (10/03/2025)",
      ),
      expect.stringContaining("Asiento N° 3 (09/03/2025)"),
    ]);
  });

  it("lo enviado lleva número, título y tipo; lo enlazado, su asiento", () => {
    const { estados, hallazgos } = revisar(
      { estado_cdi: "Enviado" },
      { estado_cdi: "Borrador" },
      { estado_cdi: "Enviado", asiento: 1, titulo: "Inicio", enlazado: 9 },
      { asiento: 2, enlazado: 1 },
    );
    // The broken link to entry 9 shows up only among the findings; the row's state speaks of its
    // missing type.
    expect(estados).toEqual(["Revisar: falta N° de asiento", "OK", "Revisar: falta título o tipo", "OK"]);
    expect(hallazgos).toEqual([
      "Bitácora B-1: está «Enviado» sin N° de asiento",
      expect.stringMatching(/^Asiento N° 1: registre el título y el tipo/),
      "Asiento 1: el asiento enlazado N° 9 no está en la Bitácora",
    ]);
  });
});

describe("los mayores metrados", () => {
  // The advances are out of date order and one uses "a" for item "A". Sorted, they add 60 on 01/04
  // and 110 on 15/04, so the contracted 100 is passed on the 15th. The document code also differs
  // in case between its two tables.
  const conMayor = (registro: Campos, regimen?: string) =>
    obra(
      {
        contrato: [{ cod: "A", cbase: 100, origen: "Base" }],
        avances: [
          { par: "A", cant: 50, fecha: "2025-04-15", estado: "Aprobado" },
          { par: "a", cant: 60, fecha: "2025-04-01", estado: "Aprobado" },
        ],
        modificaciones: [{ tipo: "Mayor metrado", estado: "Aprobado", par: "A", doc: "MM-01" }],
        modif_docs: [{ cod: "mm-01", ...registro }],
        bitacora: [{ ref: "B-1", asiento: 7, tipo_cdi: "r. Adicionales" }],
      },
      regimen,
    );
  const textos = (...args: Parameters<typeof conMayor>) =>
    controlesCuaderno(conMayor(...args)).map(f => f.comprobacion);

  it("se autorizan antes del avance que pasa lo contratado", () => {
    expect(fechaExceso(conMayor({}), "A")).toBe("2025-04-15");
    // An authorization on the very day of the excess is accepted; one day later is not.
    expect(textos({ as_aut_fecha: "2025-04-15" })).toEqual([]);
    expect(textos({ as_aut_fecha: "2025-04-16" })).toEqual([
      expect.stringContaining(
        "(16/04/2025) es posterior al primer avance que excede el metrado contractual (15/04/2025)",
      ),
    ]);
    expect(textos({ as_aut_fecha: "2025-04-16" }, "Privado")).toEqual([]);
  });

  it("su asiento lleva la clase que corresponde", () => {
    // "7" is read as a number and finds the entry of another type. "N° 7" is not a number, so
    // there is no entry to check.
    expect(textos({ as_aut: "7" })).toEqual([expect.stringContaining("es de tipo «r. Adicionales»")]);
    expect(textos({ as_aut: "N° 7" })).toEqual([]);
  });
});

describe("los asientos que se proponen", () => {
  // The accumulated ratios are 790/1000, 2000/2000 and 2370/3000: periods 1 and 3 stand at 79 %
  // and period 2 at 100 %.
  const r = resultadoDePrueba({
    config: { corte: 3 },
    calendario: [1, 2, 3].map(per => ({
      ...{ per, mes: `Mes ${per}`, fin: `2025-0${per}-28`, neto: 100 },
      ...{ cdpa: 1000 * per, cdea: per === 2 ? 2000 : 790 * per },
    })),
  });
  // Period 3 is not closed; it is examined because it is the cut-off.
  const CERRADOS = [1, 2].map(per => ({ per, estado: "Cerrado" }));

  it("uno por período menor al 80 %, y no se repite", () => {
    const sesion = obra({ cierres: CERRADOS });
    const [primero, ...demas] = borradoresCuaderno(sesion, r, "2025-04-01");
    expect(demas.map(({ titulo }) => titulo)).toEqual([
      "Valorización acumulada al período 3 (Mes 3) menor al 80 % de la programada",
    ]);
    expect(primero!.hechos).toMatch(
      /^Valorizado acumulado 790\.00 frente a 1,000\.00 programado \(79\.00 %\)/,
    );
    // A row with the same title is enough to withdraw the first proposal; the one for period 3
    // remains.
    escribir(sesion, "bitacora", { titulo: primero!.titulo });
    expect(borradoresCuaderno(sesion, r, "2025-04-01")).toHaveLength(1);
    expect(borradoresCuaderno(obra({ cierres: CERRADOS }, "Privado"), r, "2025-04-01")).toEqual([]);
  });

  it("se agregan con una referencia libre cuando el usuario acepta", () => {
    const refs = ["CDI-001", "CDI-003"].map(ref => ({ ref }));
    const sesion = obra({ cierres: CERRADOS, bitacora: refs });
    const operar = (datos: object) => operarCuaderno(sesion, r, "2025-04-01", { ...datos });
    // The unconfirmed call must leave the log as it was, so the confirmed call below still finds
    // two drafts.
    expect(operar({})).toMatchObject({
      ok: false,
      confirmar: expect.stringMatching(/^Se agregan 2 borradores a la Bitácora: «/),
    });
    expect(operar({ confirmado: true })).toEqual({
      ok: true,
      mensaje: "2 borradores agregados a la Bitácora.",
    });
    // The first two rows are the ones already there. Two used references start the count at 3,
    // which is taken, so the new ones are 004 and 005.
    expect(
      sesion.db
        .listado("bitacora")
        .slice(2)
        .map(({ ref }) => ref),
    ).toEqual(["CDI-004", "CDI-005"]);
    // Once saved, their titles hold back the same proposals, so repeating the operation adds
    // nothing.
    expect(operar({})).toMatchObject({
      ok: true,
      mensaje: expect.stringMatching(/^No hay asientos pendientes/),
    });
  });
});
