import { rmSync } from "node:fs";
import { actividadDePrueba } from "@marevia/shared/gestion/gestion-de-prueba";
import { fijar, gestionVacia } from "@marevia/shared/gestion/modelo";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../../pruebas/sesion-de-prueba";
import type { ObraSesion } from "../../../db/sesion";
import { abrirObra, type Tablas } from "../../../puente/obra-de-prueba";
import { ponerGestion } from "../../../servicios/gestion/servicio";
import { calcular } from "../../../servicios/presupuesto-de-prueba";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import type { TipoLibro } from "../../claves";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { libroXlsx } from "../../xlsx/libro";
import { abrirLibro, recalcular } from "../../xlsx/recalculo-de-prueba";
import { htmlResumenContractual, pdfAmpliacion } from "./ampliacion";
import { pdfMgg } from "./mgg";
import { pdfValorizacionMayores } from "./val-mayores";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

const HOY = "2024-06-01";
const KGASTO = "Con K del mes del gasto al de pago";
const TABLAS = {
  proyecto: [
    {
      regimen: "Ley 32069",
      plazo: 102,
      plazo_orig: 92,
      mgg_reaj: KGASTO,
      oferta_ggv: 960.37,
      dias_susp: 3,
      obra_atrasada: "No",
    },
  ],
  ampliaciones: [
    {
      cod: "AP-01",
      causal: "Demora en absolver consultas (R 190.4)",
      f_ini: "2024-03-11",
      f_fin: "2024-04-20",
      f_solicitud: "2024-05-02",
      dias_sol: 12,
      dias_apr: 10,
      estado: "Aprobada",
      resolucion: "RD 15",
      res_fecha: "2024-05-10",
      criticas: "B",
    },
  ],
  suspensiones: [{ cod: "SU-01", f_ini: "2024-04-02", f_reinicio: "2024-04-05" }],
  mgg: [
    {
      cod: "MGG-01",
      amp: "AP-01",
      estado: "Aprobado",
      res_fecha: "2024-04-20",
      metodo: "Acreditación (Ley 32069)",
    },
    {
      cod: "MGG-02",
      amp: "AP-01",
      dias: 7,
      metodo: "Referencia: GG variable diario",
      ip: 105.123,
      io: 101.7,
      ip_mes: "2024-04",
      io_mes: "2024-02",
    },
  ],
  mgg_comprobantes: [33.33, 1234.57, 80.1].map((importe, i) => ({
    mgg: "MGG-01",
    tipo: "Factura",
    numero: `F<${i}>`,
    fecha: `2024-04-0${i + 1}`,
    concepto: "Residente",
    importe,
    pct: 0.35,
  })),
  mcd: [{ cod: "MCD-01", ampliacion: "AP-01", concepto: "Guardianía", estado: "Aprobado", per: 2 }],
  mcd_comprobantes: [{ mcd: "MCD-01", doc: "F-7", fecha: "2024-04-12", monto: 777.77 }],
};

function abrir(tablas: object = TABLAS, conCronograma = true): ObraSesion {
  const sesion = abrirObra(ctx, tablas as Tablas);
  const actividades = [
    ["A", 20, ""],
    ["B", 70, "A"],
  ].map(([codigo, duracion, predecesoras]) =>
    actividadDePrueba(codigo as string, {
      duracion: duracion as number,
      predecesoras: predecesoras as string,
    }),
  );
  if (conCronograma) ponerGestion(sesion.db, fijar({ ...gestionVacia("2024-03-01"), actividades }));
  return sesion;
}

describe("el expediente de una ampliación", () => {
  it("reúne su trámite, lo que suma y la ruta crítica", () => {
    const html = pdfAmpliacion(abrir(), HOY, "ap-01");
    expect(titulosDe(html)).toEqual([
      "Ficha de la ampliación AP-01",
      "Cronología y plazos (RLGCP 200.1)",
      "Cuantificación",
      "Acumulado de ampliaciones",
      "Ruta crítica antes y después (RLGCP 198.1 y 200.1 a)",
    ]);
    const filas = filasDe(html);
    expect(filas).toContainEqual(["Causal", "Demora en absolver consultas (RLGCP 190.4)"]);
    expect(filas).toContainEqual(["Resolución", "RD 15 del 10/05/2024"]);
    expect(filas).toContainEqual([
      "Plazo original 92 + ampliaciones 10 − reducciones 0 = plazo vigente calculado",
      "102",
    ]);
    expect(filas).toContainEqual(["Término vigente", "03/06/2024", "13/06/2024"]);
    expect(html).toContain("<b>Fragnet:</b> Ruta crítica antes: A → B");
    expect(html).not.toMatch(/undefined|NaN|null/);
  });

  it("de dos con el mismo N° salen las dos, y sus mayores gastos cuentan los días de ambas", () => {
    const [una] = TABLAS.ampliaciones;
    const otra = { ...una, f_ini: "2024-05-01", f_fin: "2024-05-09", dias_apr: 4, resolucion: "RD 16" };
    const [, , ...mgg] = [...TABLAS.mgg, { ...TABLAS.mgg[1], dias: null }];
    const sesion = abrir({ ...TABLAS, ampliaciones: [{ ...una, estado: "En trámite" }, una, otra], mgg });
    const filas = filasDe(pdfAmpliacion(sesion, HOY, "AP-01"));
    expect(filas.filter(([rotulo]) => rotulo === "Resolución").map(([, cual]) => cual)).toEqual([
      "RD 15 del 10/05/2024",
      "RD 15 del 10/05/2024",
      "RD 16 del 10/05/2024",
    ]);
    expect(filas.filter(([rotulo]) => rotulo === "Plazo vigente")).toEqual([
      ["Plazo vigente", "106", "118"],
      ["Plazo vigente", "96", "106"],
      ["Plazo vigente", "102", "106"],
    ]);
    expect(filasDe(pdfMgg(sesion, calcular(sesion), HOY))).toContainEqual(["Días", "14"]);
  });

  it("sin cronograma lo dice, y sin esa ampliación se niega", () => {
    const sesion = abrir(TABLAS, false);
    expect(pdfAmpliacion(sesion, HOY, "AP-01")).toContain("Sin cronograma: registre el cronograma operativo");
    expect(() => pdfAmpliacion(sesion, HOY, "AP-09")).toThrow("No existe la ampliación AP-09.");
  });

  it("el cronograma impreso empieza por el plazo del contrato", () => {
    const r = resultadoDePrueba({ config: { fin: "2024-06-01" } });
    expect(htmlResumenContractual(abrir(), r)).toMatch(
      /término vigente 01\/06\/2024 · fin del cronograma 13\/06\/2024 \(12 días después\)\. 3 días de suspensión .*<b>Ruta crítica atrasada<\/b>/,
    );
    expect(htmlResumenContractual(abrir(TABLAS, false), r)).toBe("");
  });
});

describe("los documentos de mayores gastos y costos", () => {
  it("el cálculo muestra los comprobantes o el gasto diario", () => {
    const sesion = abrir();
    const html = pdfMgg(sesion, calcular(sesion), HOY);
    expect(titulosDe(html)).toEqual([
      "MGG-01 · Ampliación de plazo (AP-01)",
      "MGG-02 · Ampliación de plazo (AP-01)",
    ]);
    expect(filasDe(html)).toContainEqual([
      "Factura",
      "F&lt;1&gt;",
      "",
      "02/04/2024",
      "Residente",
      "1,234.57",
      "35.00 %",
      "432.10",
      "OK",
    ]);
    expect(filasDe(html)).toContainEqual(["Ip / Io (IU 39: 2024-04 / 2024-02)", "1.033658"]);
    expect(() => pdfMgg(sesion, calcular(sesion), HOY, "MGG-9")).toThrow("No existe el documento MGG-9.");
  });

  it("el que un cierre guardó y ya se borró sale con lo guardado", () => {
    const mgg = [
      {
        id: "x",
        cod: "MGG-00",
        amp: "AP-01",
        metodo: "Acreditación (Ley 32069)",
        monto: 50,
        igv: 9,
        dias: 3,
        est: "OK",
        referencia: null,
        acreditado: 50,
        comprobantes: [],
      },
    ];
    const sesion = abrir({
      ...TABLAS,
      cierres: [{ per: 1, estado: "Cerrado", bases_fad: JSON.stringify({ "~mayores": { mgg } }) }],
    });
    const html = pdfMgg(sesion, calcular(sesion), HOY, "MGG-00");
    expect(filasDe(html)).toContainEqual(["Período", "—"]);
    expect(filasDe(html)).toContainEqual(["Total", "59.00"]);
  });

  it("cada valorización va en su hoja, con sus firmas", () => {
    const sesion = abrir();
    const armar = (doc?: string) => pdfValorizacionMayores(sesion, calcular(sesion), HOY, doc);
    const html = armar();
    expect(titulosDe(html)).toEqual([
      "Valorización de mayores gastos generales N° 1",
      "Valorización de mayores costos directos N° 1",
    ]);
    expect(html.match(/class="firmas"/g)).toHaveLength(2);
    expect(filasDe(html)).toContainEqual(["Período de la valorización", "2 (abril de 2024)"]);
    expect(() => armar("MGG-02")).toThrow("MGG-02 no tiene una valorización: debe estar aprobado");
  });
});

describe("los libros", () => {
  const exportar = async (sesion: ObraSesion, vista: TipoLibro) =>
    abrirLibro(
      await libroXlsx(vista, calcular(sesion), {
        ident: "Obra",
        np: 3,
        filasTabla: t => sesion.db.listado(t),
        tipos: new Map(),
        sesion,
      }),
    );

  it.each<[TipoLibro, string[], number]>([
    [
      "ampliaciones",
      [
        "Ampliaciones",
        "Cronología",
        "Plazo vigente",
        "Suspensiones",
        "Mayores GG",
        "Ruta crítica",
        "Valorizaciones MGG y MCD",
        "Reajuste MGG y MCD",
        "Mayores CD",
        "Comprobantes MCD",
      ],
      30,
    ],
    ["mayores", ["Valorizaciones MGG y MCD", "Reajuste MGG y MCD", "Mayores CD", "Comprobantes MCD"], 20],
  ])("%s se recalcula sin cambiar ninguna celda", async (vista, hojas, minimo) => {
    const libro = await exportar(abrir(), vista);
    expect(libro.worksheets.map(({ name }) => name)).toEqual(hojas);
    const { formulas, distintas } = recalcular(libro);
    expect(distintas).toEqual([]);
    expect(formulas).toBeGreaterThan(minimo);
  });

  it("de una obra sin nada registrado, lo dicen", async () => {
    const sesion = abrir({}, false);
    const vacio = await exportar(sesion, "ampliaciones");
    expect(vacio.worksheets.map(({ name }) => name)).toEqual([
      "Ampliaciones",
      "Cronología",
      "Plazo vigente",
      "Ruta crítica",
    ]);
    expect(vacio.getWorksheet("Ampliaciones")!.getCell("A6").value).toBe(
      "No hay ampliaciones de plazo registradas.",
    );
    const mayores = await exportar(sesion, "mayores");
    expect(mayores.worksheets.map(h => String(h.getCell("A6").value).slice(0, 6))).toEqual([
      "No hay",
      "No hay",
    ]);
  });
});
