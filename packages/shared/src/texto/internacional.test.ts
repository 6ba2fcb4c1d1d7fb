import { afterEach, expect, it } from "vitest";
import { guiaDe } from "../programa/ayuda/index";
import { conImpuesto, fijarContextoInternacional } from "./internacional";

afterEach(() => void fijarContextoInternacional());

it.each([
  ["Total con IGV", "Total con IVA"],
  ["Retención por atraso (D.S. 011-79-VC 7.B)", "Retención por atraso"],
  ["Retención (DS 011-79-VC 7.B; negativo = reintegro)", "Retención (negativo = reintegro)"],
  ["Adelantos (D.S. 011-79-VC, art. 7 D y E; según contrato).", "Adelantos (según contrato)."],
  ["Índice (RLCE 38.4; D.S. 011-79-VC, art. 4)", "Índice (RLCE 38.4)"],
  ["Cobrado (valorizaciones, detracciones, intereses)", "Cobrado (valorizaciones, intereses)"],
])("en otro país «%s» dice «%s»", (peruano, deAlla) => {
  expect(conImpuesto(peruano)).toBe(peruano);
  fijarContextoInternacional({ modoInternacional: true, paisInternacional: "CO" });
  expect(conImpuesto(peruano)).toBe(deAlla);
});

it("las guías nombran el impuesto del país", () => {
  const dice = () => JSON.stringify(guiaDe("valorizacion"));
  expect(dice()).toContain("IGV");
  fijarContextoInternacional({ modoInternacional: true, paisInternacional: "PA" });
  expect(dice()).toContain("ITBMS");
  expect(dice()).not.toContain("IGV");
});
