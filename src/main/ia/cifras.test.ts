/*
 * Runs procesarInforme on single paragraphs and checks the rewritten text, the doubts raised and
 * the number of verified figures. The early cases separate figures that DATOS backs from invented
 * ones, which come back between ⟦ and ⟧; the last case covers the {{ruta}} markers. All of them
 * share DATOS, so changing a value there can turn an invented figure into a backed one.
 */
import { expect, it } from "vitest";
import { procesarInforme } from "./informes";

const DATOS = {
  resumen: { total: 125_430.456, avance: 0.4531, k: 1.0234, inicio: "2026-03-02" },
  partidas: [{ cod: "01.02", desc: "Concreto f'c=210 kg/cm2", metrado: 38.5 }],
  bitacora: [{ fecha: "2026-05-14T10:00:00", hechos: "Asiento N° 12" }],
};

const revisar = (parrafo: string) => {
  const { secciones, observaciones, verificadas } = procesarInforme(
    [{ titulo: "Avance", parrafos: [parrafo] }],
    DATOS,
  );
  return { texto: secciones[0]!.parrafos[0]!, observaciones, verificadas };
};

it("marca solo la cifra inventada, y dice cuál es", () => {
  // The three verified figures are 125,430.46, 45.3 and 01.02; the last matches as text, from the
  // code in partidas.
  expect(revisar("Se valorizó S/ 125,430.46 (45.3 %), con 17 trabajadores en la partida 01.02.")).toEqual({
    texto: "Se valorizó S/ 125,430.46 (45.3 %), con ⟦17⟧ trabajadores en la partida 01.02.",
    observaciones: ["17 (Avance)"],
    verificadas: 3,
  });
});

it.each([
  "El K es 1.02 o 1.023.",
  "Metrado de 38.50 m3, 39 en números redondos, 38,5 según el cuaderno.",
  "Concreto de 210 kg/cm2; asiento 12.",
  "Del 02/03/2026 al 14 de mayo de 2026, en marzo del 2026.",
  "Resolución 013-2025-GM y memorando A-77; ver H2O y Ley N°30225/9.",
])("no marca lo que dicen los datos: %s", parrafo => expect(revisar(parrafo).observaciones).toEqual([]));

it.each([
  ["Costó S/99,000.00 en total", "99,000.00"],
  ["A 47.30/m2 y 0.46 de avance", "47.30"],
  ["Faltan 120m2 por vaciar", "120"],
  ["Varió en -8.7 %", "8.7"],
  ["El 15/05/2026 se paró", "15/05/2026"],
  ["El 15 de mayo se paró", "15 de mayo"],
  ["Avanzó 45.4 %", "45.4"],
  ["Cerca de 125,431", "125,431"],
])("marca lo inventado: %s", (parrafo, cifra) => {
  // Near misses count as invented: 125,431 reads as a whole number, while 125_430.456 rounds to
  // 125430.
  const { texto, observaciones } = revisar(parrafo);
  expect(texto).toContain(`⟦${cifra}⟧`);
  expect(observaciones[0]).toContain(cifra);
});

it("pone los datos en sus marcadores; uno desconocido nunca deja un hueco", () => {
  expect(
    revisar(
      "Total {{resumen.total}}, avance {{resumen.avance}} %, desde {{resumen.inicio}}: {{partidas[0].desc}}.",
    ).texto,
  ).toBe("Total 125,430.46, avance 45.31 %, desde 02/03/2026: Concreto f'c=210 kg/cm2.");
  // None of these can be written out: constructor is not an own property, partidas is a list and
  // costo does not exist.
  for (const ruta of ["resumen.constructor", "partidas", "resumen.costo"]) {
    expect(revisar(`Costo {{${ruta}}}.`)).toMatchObject({
      texto: `Costo ⟦${ruta}⟧.`,
      observaciones: [`falta el dato «${ruta}» (Avance)`],
    });
  }
});
