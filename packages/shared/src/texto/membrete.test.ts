import { expect, it, test } from "vitest";
import { identidadDeApp, pieExcel, resolverIdentidadReporte, validarLogoDataUri } from "./membrete";

const marca = { marcaSoftwareReportes: true };
it.each([
  [{ empresaNombre: "Andina SAC", empresaRuc: "205" }, { cliente: "X" }, "Andina SAC · RUC 205"],
  [{ empresaNombre: "Andina SAC (205)", empresaRuc: "205" }, null, "Andina SAC (205)"],
  [{ ...marca, empresaNombre: "Andina SAC" }, null, "Andina SAC · Marevia"],
  [{ empresaRuc: "205" }, { contratista: "Consorcio", cliente: "X" }, "Consorcio"],
  [null, { cliente: " X " }, "X"],
  [null, {}, "EXPEDIENTE TÉCNICO"],
  [marca, {}, "Marevia"],
])("%j %j", (config, obra, membrete) =>
  expect(resolverIdentidadReporte(config, obra).membrete).toBe(membrete),
);

test("logo: solo mapas de bits que quepan", () => {
  expect(validarLogoDataUri(" DATA:image/png;base64,QU\n JD ")).toBe("DATA:image/png;base64,QUJD");
  for (const malo of [
    "data:image/svg+xml;base64,QUJD",
    "https://x/y.png",
    `data:image/png;base64,${"A".repeat(360_000)}`,
    3,
  ]) {
    expect(validarLogoDataUri(malo)).toBeNull();
  }
});

test("pie de hoja de cálculo e identidad de la aplicación", () => {
  expect(pieExcel("A & B")).toBe("&LA && B&RPágina &P de &N");
  expect([pieExcel(""), pieExcel("", true)].map(p => p.slice(2, 9))).toEqual(["Marevia", "EXPEDIE"]);
  expect(identidadDeApp({ ent: { config: { empresaSub: " Lima " } } }, null)).toMatchObject({
    empresaSub: "Lima",
    logoDataUri: null,
    ocultarMarcaSoftware: true,
  });
});
