// Los informes del presupuesto: lo que ocupan al proceso principal y lo que espera el usuario por su PDF.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { ObraSesion } from "../../src/main/db/sesion";
import type { Impresora } from "../../src/main/escritorio/contrato";
import { ImpresoraNavegador } from "../../src/main/escritorio/impresora";
import { PuenteMotor } from "../../src/main/puente/puente";
import { generarPdf } from "../../src/main/reportes/generar-pdf";
import { obraGrande } from "../obra-grande";
import { contextoDePrueba } from "../sesion-de-prueba";

const VECES = 5;

/**
 * Waits for each run before starting the next, so they do not overlap, and returns the third of
 * the five sorted times.
 */
async function mediana(tarea: () => Promise<unknown>): Promise<number> {
  const tiempos: number[] = [];
  for (let i = 0; i < VECES; i++) {
    const inicio = performance.now();
    await tarea();
    tiempos.push(performance.now() - inicio);
  }
  return tiempos.sort((a, b) => a - b)[VECES >> 1]!;
}

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const obraDe = (partidas: number) => {
    const s = ObraSesion.nueva(ctx);
    s.aplicarOperacion("Generar", obraGrande({ partidas }), {});
    const motor = new PuenteMotor(s, () => {});
    // Requests the result once while setting up, so the first calculation is not part of any
    // report's time.
    motor.resultado();
    return { s, motor };
  };
  const [obra, grande] = [obraDe(1000), obraDe(5000)];

  const navegador = new ImpresoraNavegador(join(raiz, "perfil"));
  // The printer is a parameter so that the same report can be produced with or without a browser.
  // The work defaults to the one of 1 000 items; the last measurement passes the larger one.
  const imprimirCon = (impresora: Impresora, reporte: string, cual = obra) => {
    const rutas = { usuario: raiz, documentos: raiz, temporal: raiz };
    const programa = { escritorio: { impresora, rutas }, ent: { config: {} } };
    return generarPdf(programa, join(raiz, "pagina"), cual, { reporte });
  };
  const nada = async () => new Uint8Array();
  // A printer that returns empty bytes at once, which leaves just the cost of building the report.
  // conHojas rejects, so a report that went through it would fail instead of appearing to cost
  // nothing.
  const sinImprimir: Impresora = { pdf: nada, capturar: nada, conHojas: () => Promise.reject() };
  try {
    // An untimed print comes first, so the browser's start-up does not land in the first PDF
    // sample.
    await imprimirCon(navegador, "presupuesto");
    return [
      {
        nombre: "armar el presupuesto de 1 000 partidas",
        ms: await mediana(() => imprimirCon(sinImprimir, "presupuesto")),
      },
      { nombre: "ese presupuesto en PDF", ms: await mediana(() => imprimirCon(navegador, "presupuesto")) },
      { nombre: "armar sus 1 000 análisis", ms: await mediana(() => imprimirCon(sinImprimir, "fichas")) },
      { nombre: "5 000 análisis en PDF", ms: await mediana(() => imprimirCon(navegador, "fichas", grande)) },
    ];
  } finally {
    await navegador.cerrar();
    // Both sessions are closed without saving, since the generated works are thrown away with the
    // folder.
    for (const { s } of [obra, grande]) await s.cerrar({ guardar: false });
    rmSync(raiz, { recursive: true, force: true });
  }
}
