/*
 * Checks the fields offered for a new obra, the project row built from the answers and the summary
 * of an import with remarks. The rows are compared whole, so an unexpected key with a value fails
 * the test just as a missing one does. The Peruvian and international branches are tested
 * separately because they write different fixed values.
 */
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { afterEach, expect, it } from "vitest";
import { avisoImportacion, camposNuevaObra, proyectoInicial } from "./nueva-obra";

// The international context is shared module state; without this reset the country set in one test
// would still apply in the following ones.
afterEach(() => fijarContextoInternacional({}));

/**
 * The empty department and "PEN" are left out of the expected rows: neither is written to the
 * project.
 */
const PERU = { regimen: "Ley 32069", dpto: "", moneda: "PEN" };

// The third case shows derived data: "Loreto" brings its two area codes, and the single text "120"
// becomes the number 120 in both term fields.
it.each([
  [PERU, { regimen: "Ley 32069", modalidad: "Contrata" }],
  [
    { ...PERU, regimen: "Privado", moneda: "USD", codigo: " OB-1 " },
    { regimen: "Privado", modalidad: "Obra privada", moneda: "USD", codigo: "OB-1" },
  ],
  [
    { ...PERU, dpto: "Loreto", plazo: "120" },
    {
      regimen: "Ley 32069",
      modalidad: "Contrata",
      dpto: "Loreto",
      area_iu: "5",
      area_iu25: "12",
      plazo: 120,
      plazo_orig: 120,
    },
  ],
])("con %j la obra empieza con %j", (valores, fila) =>
  expect(proyectoInicial(valores, false)).toEqual({ id: "proyecto", ...fila }),
);

// The budget date decides even when the start date is later: 15/06/2025 gives 1992 although work
// starts in 2026. With no budget date the start date takes its place, and with neither there is no
// base.
it.each([
  ["15/06/2025", "10/01/2026", "1992"],
  ["10/01/2026", "", "2025"],
  ["", "01/03/2026", "2025"],
  ["", "", undefined],
  ["01/05/2100", "", "2025"],
])("con presupuesto del «%s» e inicio el «%s», los índices son de base %s", (fecha_ppto, inicio, base) =>
  expect(proyectoInicial({ ...PERU, fecha_ppto, inicio }, false).base_io).toBe(base),
);

// The suggested rate appears as the percentage "7" in the form and is stored as the fraction 0.07.
it("en otro país propone su impuesto y no lleva nada de la norma peruana", () => {
  const contexto = { modoInternacional: true, paisInternacional: "PA", impuestoEtiqueta: "ITBMS" };
  fijarContextoInternacional(contexto);
  const igv = camposNuevaObra(contexto).find(({ clave }) => clave === "igv");
  expect(igv).toMatchObject({ etiqueta: "ITBMS (%)", valor: "7" });
  expect(proyectoInicial({ ubic: "Colón", igv: "7" }, true)).toEqual({
    id: "proyecto",
    ubic: "Colón",
    igv: 0.07,
    regimen: "Privado",
    modalidad: "Obra privada",
    moneda: "USD",
    detraccion: 0,
  });
});

it("de muchas observaciones muestra las primeras y dice cuántas faltan", () => {
  // Ten remarks give eight lines plus a closing one for the other two, hence the last two lines
  // checked here.
  const { texto, detalle } = avisoImportacion(Array.from({ length: 10 }, (_, i) => `Fila ${i + 1}`));
  expect(texto).toContain("10 observaciones");
  expect(detalle.split("\n").slice(-2)).toEqual(["Fila 8", "Y 2 más en el registro de la aplicación."]);
  expect(avisoImportacion(["Fila 1"]).texto).toContain("una observación");
});
