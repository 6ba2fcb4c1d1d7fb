// La gestión de la obra: reprogramar se revisa, se confirma y se deshace, y un parte no se pierde a medias.
import { expect, it } from "vitest";
import { ejecutarGestion, leerGestion } from "../src/main/servicios/gestion/servicio";
import { type EnMarcha, hasta, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";

const { abrir } = programaDePrueba();
let programa: EnMarcha;

/** La barra de una actividad sin terminar, ya quieta y a la vista. */
const BARRA = `(() => {
  const barra = [...document.querySelectorAll(".crono-barra[data-movible]")].find(b => b.title.startsWith("E19 ·"));
  barra?.scrollIntoView({ block: "center", inline: "center" });
  const caja = barra?.getBoundingClientRect();
  return caja && [caja.right, caja.y + caja.height / 2];
})()`;

it("alargar una barra se revisa, se confirma y se deshace", async () => {
  programa = await abrir();
  const u = await usuarioDe(programa, "Nueva obra");
  await u.clic("Abrir la Demo");
  await u.ve("Panel de obra");
  const duracion = () =>
    leerGestion(u.ventana.sesion!).actividades.find(({ codigo }) => codigo === "E19")?.duracion;
  const antes = duracion()!;

  await u.ir("Cronograma operativo");
  await u.ve("RUTA CRÍTICA");
  await u.leer(`document.querySelector(".crono-marco").scrollTop = 28 * 28`);
  const [x, y] = await hasta("No se ve la barra de E19.", () => u.leer<[number, number] | null>(BARRA));
  const { raton } = u.manos;
  await raton.move(x - 2, y);
  await raton.down();
  await raton.move(x + 40, y, { steps: 3 });
  await raton.up();
  await u.ve("Revisar cambio del cronograma");
  expect(duracion()).toBe(antes);
  await u.clic("Confirmar cambio");
  await u.ve("Cronograma actualizado (cambiar duración).");
  expect(duracion()).toBeGreaterThan(antes);
  await expect.poll(() => u.leer("document.querySelector('.velo') === null")).toBe(true);

  await u.teclas("Control+z");
  await u.ve("Deshecho: Cambiar duración");
  expect(duracion()).toBe(antes);
  await u.teclas("Control+z");
  await u.ve("No hay cambios del cronograma para deshacer en esta sesión.");
});

it("los nombres se ensanchan con las flechas y arrastrando su borde", async () => {
  const u = await usuarioDe(programa, "Cronograma operativo");
  const borde = `document.querySelector('[aria-label="Ancho de los nombres"]')`;
  const ancho = () => u.leer<number>(`Number(${borde}.ariaValueNow)`);
  const antes = await ancho();
  await u.leer(`${borde}.focus()`);
  await u.teclas("ArrowRight");
  await expect.poll(ancho).toBe(antes + 20);
  const [x, y] = await u.leer<[number, number]>(
    `(caja => [caja.x + caja.width / 2, caja.y + caja.height / 2])(${borde}.getBoundingClientRect())`,
  );
  const { raton } = u.manos;
  await raton.move(x, y);
  await raton.down();
  await raton.move(x + 60, y, { steps: 3 });
  await raton.up();
  await expect.poll(ancho).toBe(antes + 80);
});

it("un parte a medio escribir pregunta antes de irse y dice qué le falta", async () => {
  const u = await usuarioDe(programa, "Cronograma operativo");
  await u.ir("Producción");
  await u.clic("Partes de campo");
  await u.clic("+ Nuevo registro");
  await u.clic("css:[name=cantidad]");
  await u.escribir("12,5");
  await u.teclas("Escape");
  await u.ve("Hay datos sin guardar. ¿Quiere descartarlos?");
  // Intro sigue editando, en el mismo campo; después envía.
  await u.teclas("Enter", "Enter");
  await u.ve("Seleccione una opción en «Actividad».");
  expect(await u.leer("document.activeElement.name")).toBe("actividad");
  expect(await u.leer("document.querySelector('[name=cantidad]').value")).toBe("12,5");
});

it("los feriados sin aplicar siguen escritos al volver de otra pantalla, con los que otro agregó", async () => {
  const u = await usuarioDe(programa, "Partes de campo");
  const escritos = () => u.leer<string>(`document.querySelector("#ges-feriados")?.value`);
  const irAlCalendario = async () => {
    await u.ir("Cronograma operativo");
    await u.clic("Calendario laboral");
    await u.ve("Calendario de trabajo");
  };
  // Queda abierto el parte de antes.
  await u.teclas("Escape");
  await u.clic("Descartar y cerrar");
  await irAlCalendario();
  await u.clic("css:#ges-feriados");
  await u.teclas("Control+Home");
  await u.escribir("08/12/2026");
  await u.clic("css:#ges-alerta");
  await u.escribir("45");
  await u.ir("Costos");
  const sesion = u.ventana.sesion!;
  const { revision, config } = leerGestion(sesion);
  const datos = { ...config, feriados: [...config.feriados, "2026-12-24"], alertaReaperturaDias: 60 };
  ejecutarGestion(sesion, { id: "feriado-de-otro", revision, accion: "configurar", datos }, "Luis");
  await irAlCalendario();
  await expect.poll(escritos).toMatch(/^08\/12\/2026.*\n24\/12\/2026$/s);
  await u.ve("Ahora dice «60». Si guarda, queda lo que usted escribió.");
});

it("corregir una duración restante conserva el avance que otro corrigió con la ventana abierta", async () => {
  const u = await usuarioDe(programa, "Calendario de trabajo");
  const sesion = u.ventana.sesion!;
  const corregida = () => leerGestion(sesion).actividades.find(({ codigo }) => codigo === "P07")!;
  const enCampo = async (rotulo: string, texto: string) => {
    await u.clic(rotulo);
    await u.teclas("Control+a");
    await u.escribir(texto);
  };
  await u.clic("Cronograma operativo", { n: -1 });
  await u.clic(`css:.crono-nombre[title*="P07 ·"]`);
  await u.clic("Corregir seguimiento / reabrir");
  await enCampo("Duración restante corregida (días)", "33");
  const datos = { id: corregida().id, avanceDuracion: 66, restante: 20, motivo: "Se midió" };
  const { revision } = leerGestion(sesion);
  ejecutarGestion(sesion, { id: "avance-de-otro", revision, accion: "corregir_seguimiento", datos }, "Luis");
  await u.ve("Ahora dice «20». Si guarda, queda lo que usted escribió.");
  await enCampo("Motivo de corrección", "Falta el acabado");
  await u.clic("Confirmar corrección auditada");
  await u.ve("Cronograma actualizado");
  expect(corregida()).toMatchObject({ avanceDuracion: 66, restante: 33 });
});

it("antes de reemplazar lo que otro escribió en la misma actividad, se dice", async () => {
  const u = await usuarioDe(programa, "Cronograma operativo");
  const sesion = u.ventana.sesion!;
  const suya = () => leerGestion(sesion).actividades.find(({ codigo }) => codigo === "P07")!;
  await u.leer(
    `document.querySelector('.crono-nombre[title*="P07 ·"]').dispatchEvent(new MouseEvent("dblclick", { bubbles: true }))`,
  );
  await u.ve("Actividad · P07");
  await u.clic("Nombre de la actividad");
  await u.teclas("End");
  await u.escribir(" UNO");
  const { revision } = leerGestion(sesion);
  const datos = { id: suya().id, nombre: "DOS" };
  ejecutarGestion(
    sesion,
    { id: "nombre-de-otro", revision, accion: "guardar", tabla: "actividades", datos },
    "Luis",
  );
  await u.ve("Ahora dice «DOS»");
  await u.clic("Revisar cambio");
  await u.ve("Otra persona cambió lo mismo mientras usted lo escribía");
  await u.clic("Revisar cambio");
  await u.clic("Confirmar cambio");
  await u.ve("Cronograma actualizado");
  expect(suya().nombre).toMatch(/ UNO$/);
});
