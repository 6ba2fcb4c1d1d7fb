import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { avanceMensual, controlesInfobras, eventosRegistro } from "./infobras";

type Campos = Parameters<typeof escribir>[2];

function obra(tablas: { [tabla: string]: Campos[] } = {}, proyecto: Campos = {}) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", {
    id: "proyecto",
    regimen: "Ley 32069",
    cui: "1",
    infobras: "2",
    ...proyecto,
  });
  for (const [tabla, filas] of Object.entries(tablas)) escribir(sesion, tabla, ...filas);
  return sesion;
}
const conFines = (...fines: (string | null)[]) =>
  resultadoDePrueba({
    config: { np: fines.length, corte: 2 },
    presupuesto: { vigente: { cd: 1000, tot: 1180 } },
    calendario: fines.map((fin, i) => ({
      per: i + 1,
      mes: `M${i + 1}`,
      fin,
      cdpa: 100 * (i + 1),
      cdea: 50 * (i + 1),
    })),
  });

it.each([
  ["2025-07-31", "2025-08-29", "2025-08-15"],
  ["2025-12-31", "2026-01-30", "2026-01-15"],
  // El 1 de julio es hábil: es el primero de los diez.
  ["2025-06-30", "2025-07-31", "2025-07-14"],
])(
  "lo que termina el %s se registra hasta el %s en INFOBRAS y el %s en el 12-B",
  (fin, limInfobras, limF12b) => {
    expect(avanceMensual(obra(), conFines(fin))).toMatchObject([{ limInfobras, limF12b }]);
  },
);

describe("el avance mensual", () => {
  it("acumula lo programado y lo cobrado hasta el corte", () => {
    const cobro = (fecha: string, importe: number, propio = {}) => ({
      fecha,
      importe,
      concepto: "Valorización",
      estado: "Confirmado",
      ...propio,
    });
    const sesion = obra({
      programa_version: [
        { tipo: "Contractual", snapshot: '{"cd":[1,1],"tramos":[]}' },
        { tipo: "Expediente técnico", snapshot: '{"cd":[100,300],"tramos":[]}' },
      ],
      cobros: [
        cobro("2025-01-31", 118),
        cobro("2025-02-01", 236),
        cobro("2025-01-15", 50, { concepto: "Intereses legales" }),
        cobro("2025-01-15", 50, { estado: "Borrador" }),
      ],
    });
    const filas = avanceMensual(sesion, conFines("2025-01-31", "2025-02-28", "2025-03-31"));
    expect(filas.map(f => [f.progExp, f.progExpPct, f.realPct, f.financiero, f.financieroPct])).toEqual([
      [100, 0.25, 0.05, 118, 0.1],
      [400, 1, 0.1, 354, 0.3],
      [400, 1, 0.15, null, null],
    ]);
  });

  it("lo cobrado tras culminar la obra es del mes en que se cobró", () => {
    const cobros = ["2025-02-28", "2025-03-01"].map(fecha => ({
      fecha,
      importe: 118,
      concepto: "Valorización",
      estado: "Confirmado",
    }));
    expect(avanceMensual(obra({ cobros }), conFines("2025-01-31", "2025-02-24"))).toMatchObject([
      { financiero: 0 },
      { financiero: 118 },
    ]);
  });

  it("sin programa del expediente no lo muestra, y salta un período sin fin", () => {
    const filas = avanceMensual(obra(), conFines(null, "2025-02-28"));
    expect(filas).toMatchObject([{ per: 2, progExp: null, progExpPct: null }]);
  });
});

describe("los eventos", () => {
  const sesion = obra({
    modif_docs: [
      { cod: "AD-01", tipo: "Adicional", causal: "Emergencia", res_fecha: "2025-07-25", f_08a: "2025-08-10" },
      { cod: "MM-01", tipo: "Mayor metrado", f_08a: "2025-08-01" },
    ],
    ampliaciones: [
      { cod: "AP-01", estado: "Aprobada", dias_apr: 12, causal: "Otra", res_fecha: "2025-07-20" },
      { cod: "AP-02", estado: "Denegada", res_fecha: "2025-07-01" },
    ],
    contrato: [{ cod: "N", origen: "Adicional", doc: "ad-01" }],
    modificaciones: [{ par: "A", doc: "MM-01" }],
    avances: [
      { par: "N", fecha: "2025-08-09", estado: "Aprobado" },
      { par: "N", fecha: "2025-08-05", estado: "Aprobado" },
      { par: "A", fecha: "2025-08-01", estado: "Aprobado" },
    ],
  });

  it("van por fecha de aprobación, con el avance anterior a su registro", () => {
    expect(eventosRegistro(sesion).map(e => [e.cod, e.detalle, e.limite, e.avanceAntes])).toEqual([
      ["AP-01", "12 días · Otra", "2025-08-07", null],
      ["AD-01", "Emergencia", "2025-08-13", "2025-08-05"],
      ["MM-01", "", null, null],
    ]);
  });

  it("se avisan desde el día siguiente al plazo", () => {
    const r = conFines();
    const textos = (hoy: string) =>
      controlesInfobras(sesion, r, hoy).map(({ comprobacion, estado }) => [comprobacion.slice(0, 5), estado]);
    expect(textos("2025-08-07")).toEqual([["Adici", "Revisar"]]);
    expect(textos("2025-08-08")).toEqual([
      ["Ampli", "Informativo"],
      ["Adici", "Revisar"],
    ]);
  });
});

it("los plazos del mes se avisan solo de los períodos cerrados", () => {
  const r = conFines("2025-06-30", "2025-07-31");
  const sesion = obra(
    { cierres: [{ per: 1, estado: "Cerrado" }], val_estado: [{ per: 1, f_12b: "2025-07-10" }] },
    { cui: null },
  );
  expect(controlesInfobras(sesion, r, "2025-12-01").map(({ comprobacion }) => comprobacion)).toEqual([
    expect.stringMatching(/^Registre el CUI y el código INFOBRAS/),
    "Avance del período 1 (M1) sin registro en INFOBRAS (vencía el 31/07/2025; Directiva 005-2023-CG/GMPL)",
  ]);
});
