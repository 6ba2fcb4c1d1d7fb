/*
 * Checks which PDFs, form figures, notices and refusals come out of the SEACE package of a
 * valorization, and then how that package becomes files. The package tests open a fresh work
 * through abrir, run the calculation on it and pass the result to paqueteSeace. The file tests
 * feed such a package to archivosSeace with fake providers of PDFs, photos and existing names, so
 * no real PDF is drawn. Only the context and its temporary folder are shared between tests; the
 * folder is removed at the end.
 */
import { rmSync } from "node:fs";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import type { ObraSesion } from "../../db/sesion";
import { calcular, escribir } from "../presupuesto-de-prueba";
import { abrirObraPorTipos } from "./obra-por-tipos-de-prueba";
import { expedientesDelPeriodo, paqueteSeace } from "./seace";
import { archivosSeace } from "./seace-archivos";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const HOY = "2024-04-05";
/**
 * The calculation runs again on every call, so rows written to the session after abrir already
 * count in the package.
 */
const paquete = (sesion: ObraSesion, tipo: string, doc = "") =>
  paqueteSeace(sesion, calcular(sesion), HOY, tipo, doc);
const abrir = (proyecto: object = {}) => abrirObraPorTipos(ctx, proyecto);
/**
 * Gives undefined when the form has no such field, which is how the tests check that a figure is
 * left out.
 */
const valor = ({ ficha }: ReturnType<typeof paquete>, campo: string) =>
  ficha.find(c => c.campo === campo)?.valor;

describe("el paquete", () => {
  it("del adicional lleva su propia valorización, y el formulario dice sus cifras", () => {
    const p = paquete(abrir(), "AD", "AD-01");
    expect(p.pdfs.map(({ nombre, titulo }) => [nombre, titulo])).toEqual([
      ["1 Valorización", "Valorización AD-01 N° 1 · Prestación adicional (período 1)"],
      ["2 Sustentos", "Valorización 1 · sustentos"],
    ]);
    expect(p.pdfs[0]!.partes[0]).toEqual({
      ...{ reporte: "val_bloque", titulo: "Valorización AD-01 N° 1 · Adicional ad-01" },
      opciones: { tipo: "AD", doc: "AD-01" },
    });
    // The form of the additional carries its own total but no net to pay. Photos are false because
    // paqueteSeace asks for them in type OP alone.
    expect([valor(p, "Total"), valor(p, "Neto a pagar"), p.fotos]).toEqual(["667.84", undefined, false]);
  });

  it("de la obra principal dice su total y el del período, con el informe del supervisor si existe", () => {
    const sesion = abrir();
    const sinInforme = paquete(sesion, "OP");
    expect(sinInforme.avisos[0]).toMatch(/^No hay informe del supervisor registrado/);
    expect(valor(sinInforme, "Total")).toBe("7,989.61");
    // The period's total exceeds the main work's by 9,332.66 − 7,989.61 = 1,343.05, which belongs
    // to the other valorizations; AD-01 accounts for 667.84 of it.
    expect(valor(sinInforme, "Total del período (con las demás valorizaciones del período)")).toBe(
      "9,332.66",
    );
    expect(valor(sinInforme, "Neto a pagar")).toBeUndefined();
    expect(valor(sinInforme, "Neto a pagar del período")).toBeDefined();
    // Once a report row exists for period 1, the package gains PDF 3, and the report leaves the
    // list of what the user must attach.
    escribir(sesion, "sup_informe", { per: 1 });
    const { pdfs, adjuntos } = paquete(sesion, "OP");
    expect(pdfs.map(({ n }) => n)).toEqual([1, 2, 3]);
    expect(adjuntos).not.toContain("Informe del supervisor");
  });

  it("valorizada en conjunto, lleva las cifras del calendario", () => {
    // Valued jointly, OP has no block of its own, so its total is the 9,332.66 that the
    // independent case shows as the period's total.
    const p = paquete(abrir({ modif_val: "Conjunta" }), "OP");
    expect([valor(p, "N° de valorización"), valor(p, "Total")]).toEqual(["1", "9,332.66"]);
  });

  it.each([
    ["Conjunta", "En cada valorización", "1,234.56"],
    ["Independiente", "En cada valorización", "1,234.56"],
    ["Conjunta", "En la liquidación", undefined],
    ["Independiente", "En la liquidación", undefined],
  ])(
    "valorizada en forma %s, con el reajuste %s, sus cifras suman su subtotal",
    (modif_val, reaj_momento, reg) => {
      const sesion = abrir({ modif_val, reaj_momento });
      // The manual regularization is written in all four cases, but the form shows it only when
      // the adjustment is paid with each valorization.
      escribir(sesion, "calendario_manual", { per: 1, rregm: 1234.56 });
      const p = paquete(sesion, "OP");
      // Drops the thousands separators before converting, and takes a field that is not in the
      // form as 0, so the same sum holds with or without regularization.
      const monto = (campo: string) => Number((valor(p, campo) ?? "0").replaceAll(",", ""));
      expect(valor(p, "Regularización de reajuste")).toBe(reg);
      // The deductions and amortizations are added to the subtotal because the form gives them as
      // positive amounts that were already taken off it.
      expect(
        monto("Valorización (sin IGV)") + monto("Reajuste") + monto("Regularización de reajuste"),
      ).toBeCloseTo(monto("Subtotal") + monto("Deducciones de reajuste") + monto("Amortizaciones"), 6);
    },
  );

  // The cases follow the order of the checks in paqueteSeace: type, regime, document, and then
  // whether the valorization exists. A plain string has to appear in the message, while the
  // patterns fix how it starts.
  it.each([
    ["XX", "", {}, "Tipo de valorización desconocido: XX."],
    ["OP", "", { regimen: "Privado" }, /^Obra privada: el expediente para el SEACE/],
    ["MGG", "", {}, "Elija el documento de mayores gastos generales (MGG-01)."],
    ["MGG", "MGG-7", {}, "No existe el documento MGG-7."],
    [
      "AD",
      "AD-9",
      {},
      /^No hay valorización del adicional AD-9 en el período 1: sus partidas no tienen avance/,
    ],
    ["MM", "", { modif_val: "Conjunta" }, /^La obra valoriza los adicionales y los mayores metrados junto/],
    ["MM", "", { ded_ad: "Sí" }, /^La valorización del período 1 todavía no se puede calcular/],
    ["IL", "", {}, /^No hay pagos tardíos de valorizaciones en el período 1/],
  ])("de tipo %s %s con %j no se arma", (tipo, doc, proyecto, motivo) =>
    expect(() => paquete(abrir(proyecto), tipo, doc)).toThrow(motivo),
  );
});

it("los expedientes del período dicen cuáles no tienen valorización", () => {
  const sesion = abrir();
  const expedientes = expedientesDelPeriodo(sesion, calcular(sesion), HOY, 1);
  expect(expedientes.map(({ titulo, motivo }) => [titulo, Boolean(motivo)])).toEqual([
    ["OP · Obra principal", false],
    ["AD · Prestación adicional (AD-01)", false],
    ["MM · Mayores metrados", false],
    ["IL · Intereses legales", true],
  ]);
  // The reason comes first in faltan, ahead of the documents the checklist still lacks, and listo
  // is false.
  expect(expedientes[3]).toMatchObject({
    listo: false,
    faltan: [
      expect.stringMatching(/^No hay pagos tardíos/),
      "Informe del supervisor",
      "Copia de las tasas de interés legal",
    ],
  });
});

describe("los archivos", () => {
  const bytes = new Uint8Array([1]);
  const proveedores = {
    pdf: async () => bytes,
    fotos: () => [{ bytes }, { bytes }, { bytes }],
    existe: () => false,
  };
  // A test replaces just the provider it cares about; the others keep answering with one byte,
  // three photos and an empty folder.
  const generar = (otros: Partial<Parameters<typeof archivosSeace>[2]> = {}) =>
    archivosSeace(paquete(abrir(), "OP"), "Puente", { ...proveedores, ...otros });

  it("hasta dos fotos y una ficha que el bloc de notas lee bien", async () => {
    const { archivos } = await generar();
    expect(archivos.map(({ nombre }) => nombre)).toEqual([
      ...[
        "1 Valorización.pdf",
        "2 Sustentos.pdf",
        "Foto 1.jpg",
        "Foto 2.jpg",
        "Ficha del formulario SEACE.txt",
      ],
    ]);
    const ficha = archivos.at(-1)!.bytes;
    // These three bytes are the UTF-8 byte order mark. TextDecoder drops it when decoding, so the
    // pattern below can still match from the first letter.
    expect([...ficha.slice(0, 3)]).toEqual([0xef, 0xbb, 0xbf]);
    const texto = new TextDecoder().decode(ficha);
    expect(texto).toMatch(/^Ficha del formulario del SEACE · Puente\r\nObra principal · período 1\r\n\r\n/);
    // With every CRLF pair removed, any CR or LF left over would be a lone line break.
    expect(texto.replaceAll("\r\n", "")).not.toMatch(/[\r\n]/);
    expect(texto).toMatch(/10\.3\.5\)\.$/);
  });

  it("pide todos los PDF antes de esperar al primero", async () => {
    // The first PDF stays blocked until soltar is called. If the PDFs were requested one after
    // another, pedidos would hold just 1 at the check instead of 1 and 2.
    const pedidos: number[] = [];
    let soltar = () => {};
    const espera = new Promise<void>(listo => (soltar = listo));
    const archivos = generar({
      pdf: async ({ n }) => {
        pedidos.push(n);
        await espera;
        return bytes;
      },
    });
    expect(pedidos).toEqual([1, 2]);
    soltar();
    await archivos;
  });

  it("un sustento que falla se avisa; la valorización que falla detiene todo", async () => {
    // Makes one PDF fail by its number. PDF 2 is left out with a notice, whereas PDF 1 rejects the
    // whole export.
    const falla = (cual: number) => ({
      pdf: async ({ n }: { n: number }) => {
        if (n === cual) throw new ErrorUsuario("Sin datos.");
        return bytes;
      },
    });
    const { archivos, avisos } = await generar(falla(2));
    expect(archivos.map(({ nombre }) => nombre)).not.toContain("2 Sustentos.pdf");
    expect(avisos).toContain("2 Sustentos.pdf no se generó: Sin datos.");
    await expect(generar(falla(1))).rejects.toThrow("Sin datos.");
  });

  it("nombra lo que quedó de otra exportación en la misma carpeta", async () => {
    const sinFotos = () => {
      throw new ErrorUsuario("Elija las fotos.");
    };
    const { archivos, avisos } = await generar({
      fotos: sinFotos,
      // The folder already has a file starting with 1 and a second photo. The valorization is
      // written again, so it is not named; the photo is, because the photos failed this time and
      // the old one stays.
      existe: nombre => nombre.startsWith("Foto 2") || nombre.startsWith("1"),
    });
    const conservados = avisos.filter(aviso => aviso.startsWith("La carpeta conserva"));
    expect(conservados).toEqual([expect.stringContaining("«Foto 2.jpg»")]);
    expect(avisos).toContain("Fotos: Elija las fotos.");
    expect(new TextDecoder().decode(archivos.at(-1)!.bytes)).toContain(`- ${conservados[0]}`);
  });
});
