// Reprogramar la obra con el ratón: nada cambia hasta confirmarlo, y se deshace sin tocar otra pantalla.
import { expect, it } from "vitest";
import { leerGestion } from "../src/main/servicios/gestion/servicio";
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

  await u.teclas("Control+z");
  await u.ve("Deshecho: Cambiar duración");
  expect(duracion()).toBe(antes);
  await u.teclas("Control+z");
  await u.ve("No hay cambios del cronograma para deshacer en esta sesión.");
});
