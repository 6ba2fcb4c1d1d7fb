// El residente cierra el mes: escribe lo ejecutado, lo aprueba, corrige lo observado y deja la valorización cerrada.
import { readdirSync, readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { textoDePdf } from "../src/main/servicios/texto-pdf";
import { type EnMarcha, hasta, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";

const { carpeta, abrir } = programaDePrueba();
let programa: EnMarcha;

/** Cierra el período de corte; da el neto que se consintió. */
async function cerrar(u: Usuario, per: number): Promise<string> {
  await u.ir("Cierre");
  await u.ve("Fila resumen del cierre");
  await u.clic("Cerrar período");
  await u.ve("Neto a pagar: S/");
  const neto = await u.leer<string>("document.querySelector('.dialogo b').innerText");
  await u.clic("css:#dlg-aceptar");
  await u.ve(`Período ${per} cerrado y conservado.`);
  return neto;
}

const exportado = (u: Usuario, forma: RegExp) =>
  hasta(`No se exportó ${forma}.`, async () => forma.exec(await u.leer("document.body.innerText"))?.[1]);

/** Lo ejecutado en junio; la nivelación pasa los 214.51 m2 contratados. */
const EJECUTADO = ["30", "300"];
const INDICES = [101.35, 106.75, 102.4, 102.85, 103.7, 101.1, 101.4, 101.42];
const DEL_ADICIONAL = [
  ["Mano de obra (incluye leyes sociales)", "101.35"],
  ["Agregado grueso", "102.1"],
  ["Tubería de PVC para redes interiores", "103.2"],
  ["Índice de Precios al Consumidor (INEI)", "101.42"],
] as const;

it("lleva un mes de los metrados al expediente sin callejones sin salida", async () => {
  programa = await abrir();
  programa.escritorio.dialogos.guardarArchivo = async (_, { propuesta }) => propuesta;
  programa.escritorio.dialogos.elegirCarpeta = async () => carpeta;
  const u = await usuarioDe(programa, "Nueva obra");
  await u.clic("Abrir la Demo");
  await u.ve("Panel de obra");

  // Lo que se teclea donde no se puede no desaparece sin decirlo.
  await u.ir("Avances");
  await u.celda("avances-periodo", "Sobrecimiento, mezcla 1:8 + 25 % de piedra mediana", "act");
  await u.escribir("12");
  await u.ve("«Este período» no se escribe: sale de su planilla de metrado ejecutado.");
  await cerrar(u, 2);
  await u.ir("Avances");
  await u.celda("avances-periodo", "Cartel de identificación de la obra de 3.60 × 2.40 m", "act");
  await u.teclas("Delete");
  await u.ve("«Este período» no se escribe: es de un período cerrado.");
  await u.clic('css:[data-per="3"]');
  await u.ve("Período 3 ·");
  await u.celda("avances-periodo", "Relleno compactado con afirmado bajo los pisos", "act");
  for (const cantidad of EJECUTADO) {
    await u.escribir(cantidad);
    await u.teclas("Enter");
  }
  await u.clic("Aprobar todo el período");
  await u.ve("exceso 85.49");
  await u.clic("Aprobar todos (2)");
  // El botón ya no está: sigue la planilla.
  await hasta("El foco se perdió.", () =>
    u.leer(`document.activeElement.closest('[data-grid="avances-periodo"]') !== null`),
  );

  await u.ir("Reajuste");
  await u.celda("reajuste-indice", "Mano de obra (incluye leyes sociales)", "p3");
  await u.pegar(INDICES.join("\n"));
  await u.celda("reajuste-tipo", "Tipo de índice del período", "p3");
  await u.escribir("Provisional");
  await u.teclas("Enter");

  // La Revisión lleva a la fila que lo impide, y la marca de la regla devuelve a ella.
  await u.ir("Revisión");
  await u.clic("AV-041 · Avances");
  await u.celda("avances", "AV-039", "cant");
  await u.pegar(`1\n${EJECUTADO[0]}`);
  await u.ve("No se pegó en filas de un período cerrado: 1 valor.");
  await u.celda("avances", "AV-041", "cant");
  await u.escribir("200");
  await u.teclas("Enter");
  await u.clic("Ir a Revisión");
  await u.ve("1 comprobación bloquea el cierre");

  // Y a la fórmula que su texto nombra: el adicional tiene la suya.
  await u.clic("css:.rev-tabla tbody:first-of-type .rev-fila");
  await u.ve("Fórmula polinómica del presupuesto del adicional AD-01");
  for (const [monomio, indice] of DEL_ADICIONAL) {
    await u.celda("reajuste-indice", monomio, "p3");
    await u.escribir(indice);
    await u.teclas("Enter");
  }
  await u.clic("Ir a Revisión");
  await u.ve("Sin bloqueos: el período puede cerrarse");
  expect(await u.leer("document.querySelector('.rev-filas')")).toBeNull();

  await u.ir("Valorización");
  const neto = await hasta("No llegó el neto a pagar.", () =>
    u.leer<string>("document.querySelector('[data-concepto=neto]')?.innerText"),
  );
  expect(neto).toMatch(/^S\/ [\d,]+\.\d\d$/);
  expect(await cerrar(u, 3)).toBe(neto);

  await u.ir("Valorización");
  await u.clic("PDF con firmas");
  const pdf = await exportado(u, /PDF guardado: (.+)/);
  expect(await textoDePdf(readFileSync(pdf))).toContain(neto.replace("S/ ", ""));
  await u.clic("Exportar para el SEACE");
  const expediente = await exportado(u, /Expediente para el SEACE guardado \(\d+ archivos\): (.+?)\. Avisos/);
  expect(readdirSync(expediente)).toContain("1 Valorización.pdf");
}, 240_000);
