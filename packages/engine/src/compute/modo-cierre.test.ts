import { describe, expect, it } from "vitest";
import {
  modoDeHoy,
  modoDelCierre,
  PARAMETROS_DEL_CIERRE,
  parametrosAlCerrar,
  parametrosDelCierre,
  proyectoDelCierre,
} from "./modo-cierre";

const proyecto = { id: "proyecto", ord: 0 };
const conBases = (bases: object) => ({ bases_fad: JSON.stringify(bases) });

describe("parámetros que guarda un cierre", () => {
  it("solo los que tienen valor, sin blancos alrededor", () => {
    const guardados = parametrosAlCerrar({
      gg: 0.1,
      regimen: " Ley 32069 ",
      ret_base: "",
      ut: Number.NaN,
      sup: "X",
    });
    expect(guardados).toEqual({ "~v": 2, gg: 0.1, regimen: "Ley 32069" });
    expect(PARAMETROS_DEL_CIERRE).toHaveLength(81);
    expect(PARAMETROS_DEL_CIERRE).not.toContain("int_factores");
  });

  it.each([null, "", "{", '{"~partes":[]}', '{"~par":[1]}', '{"~par":null}'])(
    "un cierre que guardó %j no tiene parámetros",
    bases_fad => {
      expect(parametrosDelCierre({ bases_fad })).toBeNull();
      expect(proyectoDelCierre(proyecto, { bases_fad })).toBeNull();
    },
  );

  it("la obra de entonces pierde lo que no tenía; los primeros cierres no guardaban la fecha del presupuesto", () => {
    const hoy = { ...proyecto, nombre: "Puente", gg: 0.2, ad_dir: 500, fecha_ppto: "2024-05-01" };
    const entonces = (par: object) => proyectoDelCierre(hoy, conBases({ "~par": par }));
    expect(entonces({ "~v": 2, gg: 0.1 })).toMatchObject({
      nombre: "Puente",
      gg: 0.1,
      ad_dir: null,
      fecha_ppto: null,
    });
    expect(entonces({ gg: 0.1 })).toMatchObject({ gg: 0.1, ad_dir: null, fecha_ppto: "2024-05-01" });
  });
});

describe("modo de un período", () => {
  const v2 = { version_calculo: "2" };

  it("la Ley 30225 y la versión 1 no pagan el reajuste en la liquidación", () => {
    const diferido = { ...v2, reaj_momento: "En la liquidación" };
    expect(modoDeHoy(diferido).reajDif).toBe(true);
    expect(modoDeHoy({ ...diferido, regimen: "Ley 30225" }).reajDif).toBe(false);
    expect(modoDeHoy({ ...diferido, version_calculo: 1 }).reajDif).toBe(false);
  });

  it("el de un cierre sale de sus parámetros, salvo dónde se paga el reajuste", () => {
    const par = { ...v2, reaj: "Sí", reaj_momento: "En la liquidación", igv: 0.18 };
    const modo = modoDelCierre(conBases({ "~par": par }), { ...v2, reaj: "No", igv: 0.16 });
    expect(modo).toMatchObject({ origen: "cierre", reaj: true, reajDif: false, igv: 0.18 });
  });

  it.each([
    // 100 − 10 + 16.20 = 106.20
    [
      { pen: 10, sub: 100, igv: 16.2, tot: 106.2 },
      { penVal: true, penAntesIgv: true },
    ],
    [
      { pen: 10, sub: 100, igv: 18, tot: 118 },
      { penVal: true, penAntesIgv: false },
    ],
    [
      { pen: 0.003, sub: 100, igv: 18, tot: 118 },
      { penVal: true, penAntesIgv: false },
    ],
    [
      { sub: 100, igv: 18, tot: 118 },
      { penVal: false, penAntesIgv: false },
    ],
    [{ tipoidx: "Provisional", reaj: 0 }, { reaj: true }],
    [{ tipoidx: "", reaj: 0 }, { reaj: false }],
    [
      { reaj: -3, reaj_dif: "Sí" },
      { reaj: true, reajDif: true },
    ],
  ])("sin parámetros guardados se deduce de los importes: %j", (cierre, esperado) => {
    expect(modoDelCierre(cierre, { ...v2, reaj: "Sí" })).toMatchObject({ origen: "inferido", ...esperado });
  });
});
