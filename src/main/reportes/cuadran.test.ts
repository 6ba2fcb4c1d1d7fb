// Quien revisa una obra suma las columnas de sus papeles y busca cada monto en los demás.
import { rmSync } from "node:fs";
import { leerPartesCierre } from "@marevia/engine/compute/bases-cierre";
import { r2 } from "@marevia/shared/round";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import { ObraSesion } from "../db/sesion";
import { PuenteMotor } from "../puente/puente";
import { armarDemo } from "../semillas/demo";
import { valorizacionPrincipal } from "../servicios/ejecucion/valorizaciones-independientes-ambito";
import { numero } from "../servicios/filas";
import { armar } from "./armar-de-prueba";
import { type ClaveCuerpo, TITULOS } from "./claves";
import { type FilaTabla, tablasDe } from "./html-de-prueba";
import { libroXlsx } from "./xlsx/libro";
import { abrirLibro, recalcular } from "./xlsx/recalculo-de-prueba";

let ctx: ContextoSesion & { raiz: string };
let motor: PuenteMotor;
beforeAll(async () => {
  ctx = await contextoDePrueba();
  motor = terminarDemo(ObraSesion.nueva(ctx));
});
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const HOY = "2026-07-05";

/** Con un mayor metrado que completa dos partidas, y todo lo que faltaba ejecutado en el tercer mes. */
function terminarDemo(sesion: ObraSesion): PuenteMotor {
  armarDemo(sesion);
  const puente = new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
  const cerrar = (corte: number) => {
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
    const cierre = puente.cerrarPeriodo({ usuario: "Ana", fecha: HOY });
    if (!cierre.ok) throw new Error(`${cierre.mensaje} ${cierre.detalle}`);
  };
  cerrar(2);
  const comun = { doc: "MM-01", tipo: "Mayor metrado", estado: "Aprobado" };
  sesion.guardarFilas("modif_docs", [
    { cod: "MM-01", tipo: "Mayor metrado", as_aut: "21", as_aut_fecha: "2026-06-09" },
  ]);
  sesion.guardarFilas("modificaciones", [
    { ...comun, num: "MM-01-1", par: "02.03.12", cant: 1.37, fecha: "2026-06-12" },
    { ...comun, num: "MM-01-2", par: "03.02.01", cant: 7.83, fecha: "2026-06-12" },
  ]);
  const indices = sesion.db.listado("reajuste_indice").filter(({ per }) => per === 2);
  sesion.guardarFilas(
    "reajuste_indice",
    indices.map(({ num, formula, valor }) => ({ num, formula, valor: valor! * 1.004, per: 3 })),
  );
  sesion.guardarFilas("reajuste_tipo", [{ per: 3, tipo: "Definitivo" }]);
  sesion.guardarFilas("entregables", [{ tipo: "Plano post construcción", numero: "PC-01", fecha: HOY }]);
  sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 3 }]);
  const faltan = puente.resultado().valorizacion.lineas.filter(({ saldo }) => Number(saldo) > 0);
  sesion.guardarFilas(
    "avances",
    faltan.map(({ cod: par, saldo }, i) => ({
      ...{ ref: `FIN-${i}`, fecha: "2026-06-20", par, cant: Number(saldo) },
      ...{ estado: "Aprobado", doc: "Planilla" },
    })),
  );
  cerrar(3);
  sesion.guardarFilas("recepcion", [{ f_recepcion: "2026-07-15" }]);
  return puente;
}

/** Un análisis suma por tipo de insumo; el cuaderno, los mayores gastos y los intereses no tienen qué imprimir. */
const APARTE = new Set(["fichas", "cuaderno", "mgg", "val_mayores", "val_intereses", "acta_constatacion"]);
const DOCUMENTO: { readonly [clave: string]: string } = {
  ampliacion: "AP-01",
  expediente_adicional: "AD-01",
  sustento_modif: "AD-01",
};
const PAPELES: readonly (readonly [ClaveCuerpo, object])[] = [
  ...(Object.keys(TITULOS) as ClaveCuerpo[])
    .filter(clave => !APARTE.has(clave) && clave !== "seace")
    .map(clave => [clave, { doc: DOCUMENTO[clave] }] as const),
  ["seace", { tipo: "OP", pdf: 1 }],
  ["seace", { tipo: "AD", doc: "AD-01", pdf: 1 }],
  ["seace", { tipo: "MM", pdf: 1 }],
];

const importe = (texto = ""): number | null =>
  /^-?[\d,]+\.\d\d$/.test(texto) ? Number(texto.replaceAll(",", "")) : null;
/** Dos importes así de cercanos son el mismo, mal redondeado. */
const casi = (a: number, b: number): boolean => r2(a - b) !== 0 && Math.abs(a - b) < 0.5;

const sumar = (filas: readonly FilaTabla[], j: number): number =>
  r2(filas.reduce((suma, { celdas }) => suma + (importe(celdas[j]) ?? 0), 0));

/** Los totales que por unos céntimos no son la suma de ninguna parte de lo que tienen encima. */
function noSuman(filas: readonly FilaTabla[]): string[] {
  return filas.flatMap(({ clase, celdas }, i) => {
    const rotulo = celdas.find(celda => celda !== "") ?? "";
    if (!/\btot\b/.test(clase) && !/^(sub)?total/i.test(rotulo)) return [];
    const encima = filas.slice(0, i);
    const [titulos, partidas] = [true, false].map(tit => encima.filter(f => /\btit\b/.test(f.clase) === tit));
    return celdas.flatMap((celda, j) => {
      const total = importe(celda);
      if (total === null) return [];
      const sumas = [
        sumar(titulos!, j),
        sumar(
          partidas!.filter(f => !/\btot\b/.test(f.clase)),
          j,
        ),
        ...partidas!.map((_, desde) => sumar(partidas!.slice(desde), j)),
      ];
      const cerca = sumas.find(suma => casi(suma, total));
      return cerca === undefined || sumas.includes(total) ? [] : [`${rotulo}: ${celda}, y suma ${cerca}`];
    });
  });
}

it("cada tabla suma, y cada monto es el mismo en todos los papeles", async () => {
  const { presupuesto } = motor.resultado();
  const seguidos = (["estimado", "vigente"] as const).flatMap(cual =>
    [presupuesto[cual].cd, presupuesto[cual].tot].map(monto => numero(monto)!),
  );
  const faltas: string[] = [];
  for (const [clave, opciones] of PAPELES) {
    const { cuerpo } = await armar(motor, clave, opciones);
    for (const filas of tablasDe(cuerpo)) {
      const conRedondeo = filas.some(({ celdas }) => celdas.some(celda => /redondeo/i.test(celda)));
      const otros = filas.flatMap(({ celdas }) =>
        celdas.filter(celda => seguidos.some(monto => casi(importe(celda) ?? 0, monto))),
      );
      const dice = [...noSuman(filas), ...otros.map(celda => `otro monto: ${celda}`)];
      if (!conRedondeo) faltas.push(...dice.map(falta => `${clave}: ${falta}`));
    }
  }
  expect(faltas).toEqual([]);
});

it("la obra principal imprime cada partida con el monto que guardó su cierre", () => {
  const { sesion } = motor;
  const cierre = sesion.db.listado("cierres").find(({ per }) => per === 3)!;
  const pagado = leerPartesCierre(cierre)!.find(({ tipo }) => tipo === "OP")!.lineas;
  const { lineas, redondeo } = valorizacionPrincipal(sesion, motor.resultado())!;
  const impreso = new Map(lineas.map(({ cod, m_act }) => [cod, m_act]));
  expect(pagado.filter(({ cod, monto }) => monto !== 0 && impreso.get(cod) !== monto)).toEqual([]);
  expect(redondeo).toBe(0.01);
});

it("lo que se compra suma lo mismo en la obra y por subpresupuesto", async () => {
  const datos = {
    ident: "Obra",
    np: 3,
    tipos: new Map(),
    filasTabla: () => [],
    sesion: motor.sesion,
    hoy: HOY,
  };
  const libro = await abrirLibro(await libroXlsx("adquisicion", motor.resultado(), datos));
  const total = (nombre: string): unknown => {
    const hoja = libro.getWorksheet(nombre)!;
    return hoja.getCell(hoja.rowCount, hoja.columnCount).result;
  };
  expect(total("CAM")).toBeGreaterThan(0);
  expect(total("CAM por subpresupuesto")).toBe(total("CAM"));
  expect(recalcular(libro).distintas).toEqual([]);
});
