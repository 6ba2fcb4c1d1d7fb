/*
 * Tests the contract annex, the S curve and the calendar by item on an empty project plus a
 * made-up result. They look for fragments of the output: a count of labels, SVG coordinates, a row
 * class or a heading. The project row is written first where a case depends on its settings.
 */
import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../../../servicios/presupuesto-de-prueba";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { curvaS } from "../gestion/curva-s";
import { anexoCalendario, cabeceraContractual, pdfCaov } from "./caov";

/**
 * With a current direct cost of 100, `cdea` reads directly as a percentage. The second month has
 * no valued amount, so the valued line must stop at the first.
 */
const conAvance = (cdea: number) =>
  resultadoDePrueba({
    presupuesto: { vigente: { cd: 100 } },
    calendario: [
      { per: 1, cdpa: 100, cdea },
      { per: 2, cdpa: 100 },
    ],
  });

describe("la curva S", () => {
  // Labels thin out as months grow: 24 and 36 months show half of their names.
  it.each([
    [12, 12],
    [24, 12],
    [36, 18],
  ])("en %d meses escribe %d nombres", (np, nombres) =>
    expect(curvaS(obraVacia(), conAvance(50), np).match(/font-size="7.5"/g)).toHaveLength(nombres),
  );

  it("lo que pasa del 110 % queda en el borde, y lo valorizado termina en su último mes", () => {
    const svg = curvaS(obraVacia(), conAvance(150), 2);
    expect(svg).toContain('<circle cx="46.0" cy="10.0" r="3" fill="#38761d"/>');
    expect(svg).toContain('<text x="166" y="20" font-size="8" fill="#38761d">— Valorizado');
  });

  it("sin costo directo vigente no se dibuja", () =>
    expect(curvaS(obraVacia(), resultadoDePrueba(), 5)).toBe(""));
});

it("el anexo marca el mes por debajo del 80 %, no el que llega justo", () => {
  const s = obraVacia();
  escribir(s, "proyecto", { id: "proyecto", base80: "Costo directo" });
  // 79 of 100 gives 0.79 and is marked; 80 gives exactly 0.80 and is not.
  const marcado = (cdea: number) => anexoCalendario(s, conAvance(cdea), 1).includes('<tr class="rev">');
  expect([marcado(79), marcado(80)]).toEqual([true, false]);
});

it("una obra privada no lleva CUI", () => {
  const s = obraVacia();
  const cabecera = (regimen: string) => {
    escribir(s, "proyecto", { id: "proyecto", regimen });
    return cabeceraContractual(s, resultadoDePrueba());
  };
  expect(cabecera("Ley 32069")).toContain("CUI");
  expect(cabecera("Privado")).not.toContain("CUI");
});

it("sin partidas programadas queda el pie en cero", () => {
  const s = obraVacia();
  // A null tax rate must print as 0 %, not as an error or a blank.
  escribir(s, "proyecto", { id: "proyecto", igv: null });
  const html = pdfCaov(s, resultadoDePrueba(), 2);
  expect(html).toContain("IGV (0 %)");
  expect(html).toContain("Total del mes");
});
