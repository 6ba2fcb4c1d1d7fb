// Medir una partida con teclado y portapapeles, como en una hoja de cálculo.
import { join } from "node:path";
import { beforeAll, expect, it } from "vitest";
import { type EnMarcha, hasta, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";
import { obraEnDisco } from "./sesion-de-prueba";

const { carpeta, abrir } = programaDePrueba();
let programa: EnMarcha;
let u: Usuario;

const partida = (item: string, cod: string, desc: string, und: string) => ({
  item,
  tipo: "Partida",
  cod,
  desc,
  und,
});

beforeAll(async () => {
  const contratada = { item: "01.01", cod: "A01", desc: "Tarrajeo de muros", und: "m2", cbase: 100, pu: 20 };
  const ruta = await obraEnDisco(join(carpeta, "Muros.vantrel"), {
    proyecto: [{ id: "proyecto", inicio: "2026-01-01", plazo: 60, corte: 1 }],
    contrato: [{ ...contratada, origen: "Base", doc: "C-1", fecha: "2025-12-01", estado: "Aprobado" }],
    partidas: [
      { item: "01", tipo: "Título", desc: "ARQUITECTURA" },
      partida("01.01", "A01", "Tarrajeo de muros", "m2"),
      partida("01.02", "A02", "Acero en columnas", "kg"),
    ],
  });
  programa = await abrir(ruta);
  u = await usuarioDe(programa, "Panel de obra");
  await u.ir("Metrados");
});

const metrados = () => u.ventana.sesion!.db.listado("metrados");
const filas = () => metrados().map(({ tipo, elem, oper }) => [tipo, elem, oper].filter(Boolean).join(" "));

it("un rango pegado se agrupa y descuenta, y se deshace de una vez", async () => {
  await u.celda("metrados-area", "+", "elem");
  await u.pegar("Primer piso\nEje A\t2\t6\t2.5\nVentana V-1\t-1\t1.2\t1");
  await u.ve("28.80 m2");
  expect(filas()).toEqual(["Grupo Primer piso", "Fila Eje A", "Fila Ventana V-1 Resta"]);
  await u.teclas("Control+z");
  await hasta("El pegado no se deshizo.", () => filas().length === 0);
});

it("tras agregar una barra, lo que se escribe va a ella", async () => {
  await u.teclas("Alt+ArrowDown");
  await u.clic("Barra");
  await hasta("La barra nueva no se eligió.", () => u.leer(`document.querySelector(".gr-activa") !== null`));
  await u.escribir("Estribos");
  await u.teclas("Tab");
  await u.escribir("3/8");
  await u.teclas("Tab", "Tab");
  await u.escribir("20");
  await u.teclas("Tab");
  await u.escribir("1.5");
  await u.teclas("Enter");
  // 20 × 1.50 m × 0.56 kg/m
  await u.ve("16.80 kg");
  expect(filas()).toEqual(["Barra Estribos"]);
});

it("lo que mide una partida eliminada se quita desde la Revisión", async () => {
  await u.ir("Partidas y APU");
  await u.celda("partidas", "A02", "cod");
  await u.clic("Eliminar las filas seleccionadas (Supr o clic · Ctrl+Z deshace)");
  await u.clic("css:#dlg-aceptar");
  await u.ir("Revisión");
  await u.clic(`${metrados()[0]!.ref} · Metrados`);
  await u.ve("Ninguna partida tiene el código A02");
  await u.clic("Eliminar lo que queda de A02");
  await u.ve("No queda nada con ese código.");
  expect(filas()).toEqual([]);
});

it("la planilla de un avance nuevo se llena sin volver al ratón", async () => {
  await u.ir("Avances");
  await u.celda("avances-periodo", "A01", "act");
  await u.clic("Avance con planilla");
  await u.ve("Planilla de metrado ejecutado");
  for (const medida of ["Eje A", "2", "3", "2.5"]) {
    await u.escribir(medida);
    await u.teclas("Tab");
  }
  const avances = () => u.ventana.sesion!.db.listado("avances").map(({ par, cant }) => [par, cant]);
  await expect.poll(avances).toEqual([["A01", 15]]);
});
