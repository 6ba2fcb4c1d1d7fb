import { expect, it } from "vitest";
import { calcular, escribir, obraDeMil } from "../../../servicios/presupuesto-de-prueba";
import { pdfPolinomica } from "./polinomica";

it("la fórmula escribe un término de K por monomio", () => {
  const sesion = obraDeMil({ gg: 0, ut: 0 });
  escribir(sesion, "polinomica", { iu: "21", mono: 1 });
  const html = pdfPolinomica(sesion, calcular(sesion));
  expect(html.replace(/<[^>]+>/g, "")).toContain("K = 1.000 × (21r / 21o)");
  expect(html).toContain("Única");
  expect(html).not.toContain("comprendidas en");
});
