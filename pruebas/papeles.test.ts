// Quien revisa una obra suma las columnas de sus papeles y busca cada monto en los demás.
import { rmSync } from "node:fs";
import { leerPartesCierre } from "@marevia/engine/compute/bases-cierre";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { ContextoSesion } from "../src/main/db/apertura";
import { ObraSesion } from "../src/main/db/sesion";
import { PuenteMotor } from "../src/main/puente/puente";
import { libroXlsx } from "../src/main/reportes/xlsx/libro";
import { abrirLibro, recalcular } from "../src/main/reportes/xlsx/recalculo-de-prueba";
import { armarDemo } from "../src/main/semillas/demo";
import { valorizacionPrincipal } from "../src/main/servicios/ejecucion/valorizaciones-independientes-ambito";
import { CLASES, terminarObra } from "./obras-terminadas";
import { contextoDePrueba } from "./sesion-de-prueba";
import { noSuman, otrosConceptos, otrosMontos, papelesDe, revisarLibros } from "./sumar-papeles";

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

const OBRAS: Readonly<Record<string, () => PuenteMotor>> = {
  ...Object.fromEntries(
    Object.entries(CLASES).map(([cual, clase]) => [cual, () => terminarObra(ctx, clase)]),
  ),
  "de demostración": () => motor,
};

it.each(Object.keys(OBRAS))("una obra %s: sus papeles suman y dicen lo mismo, mes a mes", async cual => {
  const obra = OBRAS[cual]!();
  const faltas: string[] = [];
  const cerrados = obra.sesion.db.listado("cierres").map(({ per }) => per!);
  for (const corte of cerrados) {
    obra.sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
    const papeles = await papelesDe(obra);
    const dice = [...papeles.flatMap(noSuman), ...otrosMontos(obra, papeles), ...otrosConceptos(papeles)];
    faltas.push(...dice.map(falta => `período ${corte}: ${falta}`));
  }
  expect(faltas).toEqual([]);
});

it("sus libros se recalculan igual, y con los mismos montos", async () => {
  expect(await revisarLibros(terminarObra(ctx, CLASES["con dos fórmulas"]!), HOY)).toEqual([]);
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
