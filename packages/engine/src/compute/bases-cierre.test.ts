import { ampliarBases, leerBase } from "@marevia/shared/cierres/bases";
import { describe, expect, it } from "vitest";
import type { ParteValorizada } from "../tipos";
import { basesDeFormulas, finDelCierre, leerPartesCierre, programaDelCierre } from "./bases-cierre";

const partes = [
  { tipo: "OP", clave: "OP", lineas: [{ cod: "A", desc: 'muro],"~fin":"x' }] },
] as unknown as ParteValorizada[];

describe("bases guardadas con un cierre", () => {
  it("se lee lo que se guardó, y una clave «~» nunca es una fórmula", () => {
    const texto = ampliarBases('{"ad-01 ":12.5,"__proto__":3}', {
      "~partes": partes,
      "~prog": { v: 100, ad: { "AD-01": 8, "AD-02": "x" } },
      "~fin": "2024-01-31",
      "~adelantos": undefined,
    });
    const cierre = { bases_fad: ampliarBases(texto, { "~indep": { b: [] } }) };
    expect(leerPartesCierre(cierre)).toEqual(partes);
    expect(finDelCierre(cierre)).toBe("2024-01-31");
    expect(programaDelCierre(cierre)).toEqual({ v: 100, ad: new Map([["AD-01", 8]]) });
    expect(leerBase(cierre, "~indep")).toEqual({ b: [] });
    expect(basesDeFormulas(cierre)).toEqual(
      new Map([
        ["AD-01", 12.5],
        ["__PROTO__", 3],
      ]),
    );
  });

  it("un texto dañado cuenta como ausente y no se reemplaza", () => {
    const cierre = { bases_fad: '{"~fin":"2024-01-31"' };
    expect([finDelCierre(cierre), leerPartesCierre(cierre), basesDeFormulas(cierre)]).toEqual([
      null,
      undefined,
      null,
    ]);
    expect(leerPartesCierre({ bases_fad: '{"~partes":[{"clave":"OP"}]}' })).toBeUndefined();
    expect(ampliarBases(cierre.bases_fad, { "~fin": "2024-02-29" })).toBe(cierre.bases_fad);
    expect(ampliarBases(null, { "~fin": undefined })).toBeNull();
  });
});
