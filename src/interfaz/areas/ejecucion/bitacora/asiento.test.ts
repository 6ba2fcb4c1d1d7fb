/*
 * Follows the form texts through the three things done with them: the text that is copied, the row
 * that is saved and the change of template. The cases share one set of texts and a small logbook,
 * so each expected value can be worked out from those two constants.
 */
import { expect, it } from "vitest";
import {
  asientoSiguiente,
  elegirPlantilla,
  filaAsiento,
  hechosAsiento,
  textoParaCopiar,
  textosIniciales,
} from "./asiento";

/**
 * The spaces around hecho and the blank frente test trimming and the «General» fallback. solicitud
 * has 9 + 130 = 139 characters, past the 120 that accion keeps.
 */
const TEXTOS = {
  ...textosIniciales(),
  fecha: "2026-05-04",
  hecho: " Falta el plano E-04. ",
  efecto: "",
  solicitud: `Absolver ${"x".repeat(130)}`,
  frente: "  ",
};
/**
 * The second row holds a register code but no entry number, so the two sequences part: the next
 * entry is 8 while CDI-008 is already taken.
 */
const LIBRO = [
  { ref: "CDI-007", asiento: 7, resp: "Ing. Paz", rol: "Inspector" },
  { ref: "CDI-008", asiento: null, resp: "Ing. Ríos", rol: "Residente" },
];

// Parts keep their own number when others are missing, so 5 may follow 2.
it("escribe solo las partes que tienen texto", () => {
  expect(hechosAsiento(TEXTOS).split("\n")).toEqual([
    "1. HECHO CONSTATADO: Falta el plano E-04.",
    "2. FRENTE / SECTOR: General.",
    `5. SOLICITUD / CONSTANCIA: ${TEXTOS.solicitud}`,
  ]);
  expect(hechosAsiento({ ...TEXTOS, partidas: "02.04", sustento: "Carta 18" })).toContain(
    "2. PARTIDAS / SECTOR INVOLUCRADOS: 02.04 (Frente: General).\n4. SUSTENTO TÉCNICO / DOCUMENTAL: Carta 18.",
  );
  expect(textoParaCopiar(TEXTOS, 8)).toMatch(
    /^ASIENTO N° 8 \(04\/05\/2026\)\nTIPO: b\. .+\nTÍTULO: .+\nROL: Residente\n\n1\. /,
  );
});

it("la fila sigue la numeración del cuaderno, no repite un registro y no pierde la solicitud larga", () => {
  const numero = asientoSiguiente(LIBRO);
  const fila = filaAsiento({ ...TEXTOS, titulo: "", enlazado: "-3" }, numero, LIBRO, "");
  expect(fila).toMatchObject({
    sust: "",
    ref: "CDI-009",
    asiento: 8,
    resp: "Ing. Ríos",
    estado_cdi: "Borrador",
  });
  expect(fila).toMatchObject({ titulo: "Constancia de inicio del plazo de ejecución de obra" });
  // A linked entry of -3 is not positive, so the key is left out altogether.
  expect(fila).not.toHaveProperty("enlazado");
  expect(String(fila.accion)).toHaveLength(120);
  expect(fila.hechos).toContain(TEXTOS.solicitud);
  // This template's request still has a bracket, which leaves accion empty and keeps the
  // placeholder in hechos.
  const porLlenar = filaAsiento(elegirPlantilla(textosIniciales(), "consulta"), numero, LIBRO, "");
  expect(porLlenar).toMatchObject({ accion: "", hechos: expect.stringContaining("[pregunta concreta") });
});

// hecho differs from the old template's guide and stays; titulo was still equal to it, so it is
// replaced.
it("otra plantilla cambia sus guías, no lo que ya se escribió", () => {
  const cambiado = elegirPlantilla(TEXTOS, "consulta");
  expect(cambiado.hecho).toBe(TEXTOS.hecho);
  expect(cambiado.titulo).toMatch(/^Consulta técnica/);
});
