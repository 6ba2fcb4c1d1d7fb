// Un día de campo: lo producido se anota, se confirma y llega una sola vez a Avances.
import { beforeAll, expect, it } from "vitest";
import { leerGestion } from "../src/main/servicios/gestion/servicio";
import { hasta, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";

const { abrir } = programaDePrueba();
const PARTIDA = "02.03.11";

let u: Usuario;
beforeAll(async () => {
  u = await usuarioDe(await abrir(), "Nueva obra");
  await u.clic("Abrir la Demo");
  await u.ve("Panel de obra");
  await u.teclas("Control+k");
  await u.escribir("parte de campo");
  await u.teclas("Enter");
  await u.ve("58 registros");
});

async function anotarParte(actividad: string, cantidad: string, fecha = ""): Promise<void> {
  await u.clic("+ Nuevo registro");
  await u.escribir(actividad);
  await u.teclas("ArrowDown", "Enter");
  await u.clic("css:.ges-formulario [name=cantidad]");
  await u.teclas("Control+a");
  await u.escribir(cantidad);
  await u.teclas("Tab");
  await u.escribir("8");
  if (fecha) {
    await u.leer(`document.querySelector(".ges-formulario [name=fecha]").focus()`);
    await u.escribir(fecha);
  }
  await u.clic("css:.ges-formulario [name=evidencia]");
  await u.escribir("Cuaderno de campo");
  await u.clic("Guardar registro");
  await u.ve("Parte guardado en borrador");
}

it("un parte se escribe con coma, y antes de sumar lo que ya está a mano se pregunta", async () => {
  const sesion = u.ventana.sesion!;
  const enviados = () => sesion.db.listado("avances").filter(({ ref }) => ref?.startsWith("GEST-"));

  await anotarParte("E17", "12,5");
  await u.clic("Confirmar parte");
  await u.ve("Parte confirmado");
  await u.clic("Enviar a Avances", { n: -1 });
  await u.ve("El avance quedó en Avances, en borrador.");
  expect(enviados()).toMatchObject([{ par: PARTIDA, cant: 12.5, estado: "Borrador" }]);

  const aMano = { fecha: "2026-05-29", par: PARTIDA, cant: 300, estado: "Borrador" };
  sesion.guardarFilas("avances", [aMano], "Escribir un avance");
  await anotarParte("E17", "40");
  await u.clic("Confirmar parte");
  await u.ve("Parte confirmado");
  await u.clic("Enviar a Avances", { n: -1 });
  await u.ve(`${PARTIDA} ya tiene 300 kg en mayo 2026, escritos a mano. ¿Sumar 40 kg más?`);
  await u.clic("Cancelar");
  expect(enviados()).toHaveLength(1);

  // Lo escrito en la grilla se puede deshacer, aunque después se anotara un parte.
  await hasta("No se pudo deshacer.", () => sesion.historial.siguienteDeshacer === "Escribir un avance");
});

/** Quien registra uno tras otro con el teclado sigue donde empezó, y lo que teclee no cae en el recién guardado. */
const enNuevo = () => expect.poll(() => u.leer("document.activeElement.innerText")).toBe("+ Nuevo registro");

it("«Ver en Avances» lleva al mes del parte, con su partida elegida", async () => {
  await u.ir("Panel");
  await u.clic('css:.regla [data-per="4"]');
  await u.ve("Período 4");
  await u.ir("Producción");
  await u.clic("Partes de campo");
  // Su fila queda lejos de las que se ven.
  await anotarParte("A02", "3", "02052026");
  await enNuevo();
  // Su fila se dibuja al llegar a ella.
  await u.ve("Confirmar parte");
  // Tras «Confirmar», Intro sigue en lo que viene, y no en el menú que anula.
  await u.teclas("Tab", "Tab", "Enter");
  await u.ve("Parte confirmado");
  await expect.poll(() => u.leer("document.activeElement.innerText")).toBe("Enviar a Avances");
  await u.teclas("Enter");
  await u.clic("Ver en Avances");
  await u.ve("Período 2 · May-26");
  await expect
    .poll(() => u.leer(`document.querySelector(".ava-nombre")?.innerText`))
    .toContain("Muro de ladrillo");
  await u.ir("Producción");
});

it("«Cancelar» responde al primer clic, aunque al salir del campo aparezca su aviso", async () => {
  // Quien llega con el teclado ya está en él.
  await enNuevo();
  await u.teclas("Enter");
  await u.ve("Nuevo · Partes de campo");
  await u.escribir("xyz");
  await u.clic("Cancelar");
  await u.clic("Descartar y cerrar");
  await hasta("El formulario sigue abierto.", () => u.leer(`!document.querySelector(".ges-formulario")`));
});

it("a quien falta en una lista se lo agrega sin perder lo que se llenaba", async () => {
  const valor = (campo: string) => u.leer(`document.querySelector(".ges-formulario [name=${campo}]").value`);
  await u.clic("+ Nuevo registro");
  await u.clic("css:.ges-formulario [name=cantidad]");
  await u.escribir("7");
  await u.clic("css:.ges-formulario [name=responsable]");
  await u.teclas("Control+a");
  await u.escribir("Rosa Nieto");
  await u.teclas("Tab");
  await u.clic("Agregar «Rosa Nieto»");
  await u.ve("Nuevo · Equipo de obra");
  await u.clic("Guardar registro");
  await u.ve("Nuevo · Partes de campo");
  expect([await valor("cantidad"), await valor("responsable")]).toEqual(["7", "Rosa Nieto"]);
  await u.teclas("Escape");
  await u.clic("Descartar y cerrar");
});

it("un parte a medias no se guarda ni se pierde; guardado, se confirma con tres teclas", async () => {
  const enfocado = (selector: string) =>
    u.leer<boolean>(`document.activeElement.matches(${JSON.stringify(selector)})`);
  await u.clic("+ Nuevo registro");
  await u.escribir("E18");
  await u.teclas("ArrowDown", "Enter");
  await u.clic("css:.ges-formulario [name=cantidad]");
  await u.teclas("Control+a");
  await u.escribir("2,5");
  await u.teclas("Tab");
  await u.escribir("8");
  // Viene con el de la actividad: se escribe encima.
  await u.clic("css:.ges-formulario [name=responsable]");
  await u.escribir("Almac");
  await u.clic("Guardar registro");
  await expect.poll(() => enfocado("[name=evidencia][aria-invalid=true]")).toBe(true);
  await u.teclas("Escape");
  await u.clic("Seguir editando");
  await u.clic("css:.ges-formulario [name=evidencia]");
  await u.escribir("Cuaderno de campo");
  // Lo que el navegador no entrega, o no está en la lista, no se guarda vacío.
  await u.leer(`document.querySelector(".ges-formulario [name=fecha]").focus()`);
  await u.escribir("31042026");
  await u.clic("Guardar registro");
  await u.ve("La fecha de «Fecha de ejecución» no existe");
  // Con el año en dos cifras, es de este siglo.
  await u.escribir("300526");
  await u.clic("css:.ges-formulario [name=equipo]");
  await u.escribir("Helicóptero");
  await u.clic("Guardar registro");
  await u.ve('"Helicóptero" no está en la lista');
  await u.clic("css:.ges-formulario [name=equipo]");
  await u.teclas("Backspace", "Tab", "Shift+Tab");
  // Sin nada escrito, la flecha que abre la lista señala la primera.
  await u.teclas("ArrowDown", "Enter");
  await u.clic("Guardar registro");
  await enNuevo();
  await u.teclas("Tab", "Tab", "Enter");
  await u.ve("Parte confirmado");
  const { partes, personas, equipos } = leerGestion(u.ventana.sesion!);
  const responsable = personas.find(({ nombre }) => nombre.startsWith("Almacenero"))!.id;
  expect(partes.at(-1)).toMatchObject({
    cantidad: 2.5,
    fecha: "2026-05-30",
    responsable,
    equipo: equipos[0]!.id,
    estado: "Confirmado",
  });
});

it("si otro cambia el avance con la anulación de su parte abierta, se confirma el que hay ahora", async () => {
  const { db } = u.ventana.sesion!;
  const cambiar = (datos: object) => {
    const { id } = db.listado("avances").findLast(({ ref }) => ref?.startsWith("GEST-"))!;
    u.ventana.sesion!.guardarFilas("avances", [{ id, ...datos }]);
  };
  await u.clic("Enviar a Avances");
  await u.ve("El avance quedó en Avances, en borrador.");
  await u.clic("css:[aria-selected=true] [title='Más acciones']");
  await u.clic("Anular con motivo");
  await u.clic("css:.ges-formulario [name=motivo]");
  await u.escribir("Otra partida");
  cambiar({ estado: "Aprobado" });
  await u.ve("El avance está «Aprobado»: use Corregir producción");
  cambiar({ estado: "Borrador", cant: 3 });
  await u.ve("(cantidad: 2.5 → 3)");
  await u.clic("Confirmo retirar el avance editado");
  await u.clic("Guardar registro");
  await u.ve("Parte anulado.");
});
