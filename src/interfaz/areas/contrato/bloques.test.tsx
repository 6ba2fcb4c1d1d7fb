/*
 * Renders the offer block and the term block to static HTML and checks the resulting text, without
 * a browser. Each block has a complete base fixture and a helper that overlays a few fields on it,
 * so a table row lists just what its case changes. The checks look for visible wording, state
 * classes and disabled buttons, which ties them to the exact texts of the components.
 */
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { renderToStaticMarkup } from "react-dom/server";
import { beforeEach, expect, it } from "vitest";
import { fijarEstado } from "../../nucleo/estado";
import { type DatosAmpliaciones, PlazoVigente } from "./ampliaciones/PlazoVigente";
import { BloqueOferta, type DatosGarantias } from "./garantias/BloqueOferta";

// The state is shared by the module, so it is set again before each case with an open obra.
beforeEach(() => fijarEstado({ obra: { abierta: true } as EstadoObra }));

const OFERTA = {
  ...{ aplica: true, estado: "Dentro", cuantia: 1000, monto: 1000, metodo: "Rango", ratio: 1 },
  ...{ rango: "95 % a 110 %", min: 950, max: 1100, calculado: 1000, diferencia: 0 },
};
/**
 * The cast lets the fixture carry only the fields these cases need; a block that starts reading
 * another field needs it added here.
 */
const oferta = (cambio: object) =>
  renderToStaticMarkup(
    <BloqueOferta
      datos={
        {
          _cab: { moneda: "PEN" },
          exigidos: {},
          oferta: { ...OFERTA, ...cambio },
        } as unknown as DatosGarantias
      }
    />,
  );

it.each([
  ["un rango", {}, ["mínimo S/ 950.00", "máximo S/ 1,100.00", "est-ok"]],
  [
    "un solo importe",
    { metodo: "Fija al 100 %", min: 1000, max: 1000 },
    [">S/ 1,000.00<", "importe único al 100 %"],
  ],
  [
    "una diferencia con el contrato, aunque esté en rango",
    { diferencia: 0.02 },
    ["est-rev", "Diferencia 0.02"],
  ],
  ["lo que falta para compararla", { diferencia: null, falta: "Falta su monto" }, ["Falta su monto"]],
])("la oferta con %s", (_, cambio, textos) => {
  // Each expected text is searched for separately, so their order in the HTML does not matter.
  const html = oferta(cambio);
  for (const texto of textos) expect(html).toContain(texto);
});

/**
 * Balanced starting point: original, calculated and Proyecto are all 120, so neither button has
 * anything to do.
 */
const PLAZO = {
  ...{ original: 120, ampliaciones: 0, reducciones: 0, calculado: 120, proyecto: 120, registradas: 0 },
  ...{ termino: "2026-07-29", difiere: false, difiereSusp: false },
  ...{ suspension: 0, suspAplicada: 0, suspEnCurso: 0 },
};
const plazo = (cambio: object) =>
  renderToStaticMarkup(
    <PlazoVigente
      datos={
        {
          plazo: { ...PLAZO, ...cambio },
          ...{ termino: "2026-07-29", atraso: { activa: false }, regimen: "Ley 32069" },
        } as unknown as DatosAmpliaciones
      }
    />,
  );
/**
 * React writes a disabled button as disabled="" in its opening tag. The pattern cannot cross a
 * closing bracket, so it ties the attribute to the tag directly before the label and not to an
 * earlier button.
 */
const disponible = (html: string, rotulo: string) => !new RegExp(`disabled=""[^>]*>${rotulo}`).test(html);

// The two booleans are the expected availability of applying and of registering. "Subido a mano"
// and "con ampliaciones" share a Proyecto of 130; the registered document alone decides which
// button opens.
it.each([
  ["sin nada que aplicar", {}, false, false],
  ["con ampliaciones", { registradas: 1, proyecto: 130 }, true, false],
  ["con ampliaciones ya aplicadas", { registradas: 1 }, false, false],
  ["con una reducción anulada", { proyecto: 110, difiere: true }, true, false],
  ["con una suspensión por aplicar", { difiereSusp: true, suspension: 5 }, true, false],
  ["subido a mano", { proyecto: 130 }, false, true],
])("el plazo %s ofrece solo lo que se puede hacer", (_, cambio, aplicar, registrar) => {
  const html = plazo(cambio);
  expect(disponible(html, "Aplicar al plazo vigente")).toBe(aplicar);
  expect(disponible(html, "Registrar la diferencia")).toBe(registrar);
  // The base has zeros for suspensions, so the row must appear only in the case that supplies the
  // suspension key, with 5 days.
  expect(html.includes("Suspensiones del plazo")).toBe("suspension" in cambio);
});
