/*
 * Builds pairs of copies of one gestión and checks what `juntar` makes of them. Each test operates
 * a sample obra, sets a state aside as the cloud copy and goes on from another as the local one.
 * The copies either share no operation ids, so their plans count as begun apart, or share a past
 * that is restored by assigning an earlier `obra.g`. The first argument of `juntar` is the cloud
 * copy, and swapping the two changes who keeps codes and who wins a conflict.
 */
import { expect, it } from "vitest";
import { juntar } from "./copias";
import { GestionDePrueba, LUNES } from "./gestion-de-prueba";
import type { DocumentoGestion } from "./modelo";
import { idSembrado, TRAIDAS } from "./sembrados";

const anotacion = { id: "juntas", fecha: "" };

/** La misma gestión, hecha en otro equipo: cada operación lleva otro id. */
const deOtro = (g: DocumentoGestion): DocumentoGestion =>
  JSON.parse(JSON.stringify(g).replaceAll("operacion-", "otra-"));

it("dos gestiones que nacieron aparte quedan enteras, aunque usen los mismos códigos", () => {
  const { obra, responsable, almacen, material, actividad } = GestionDePrueba.conBase();
  const zanja = actividad("A1");
  actividad("A2", { predecesoras: "A1:FC+2d" });
  const parte = { fecha: LUNES, cantidad: 60, horas: 8, horasEquipo: 0, evidencia: "Cuaderno" };
  obra.operar("confirmar_parte", { id: obra.guardar("partes", { ...parte, actividad: zanja, responsable }) });
  const inicial = { tipo: "Inicial", fecha: LUNES, documento: "Guía 1", material, almacen };
  obra.operar("movimiento", { ...inicial, cantidad: 10, precio: 25 });
  // The copy must be taken here, before A3 and the new calendar. Both sides then hold the same
  // codes under different ids, and only the local one has more work in its plan, which is why its
  // config is the one that stays.
  const suya = deOtro(obra.g);
  actividad("A3");
  obra.operar("configurar", { inicio: LUNES, laborables: [1, 2, 3, 4, 5], feriados: [] });
  const juntas = juntar(suya, obra.g, anotacion)!;
  expect(juntas.config.laborables).toHaveLength(5);
  // Cloud records come first and keep their codes; the local ones that clash take a suffix. The
  // local A2 must then cite A1-2, since its old text would now point to the cloud's A1. A3 clashes
  // with nothing and stays as it was.
  expect(juntas.actividades.map(({ codigo, predecesoras }) => [codigo, predecesoras])).toEqual([
    ["A1", ""],
    ["A2", "A1:FC+2d"],
    ["A1-2", ""],
    ["A2-2", "A1-2:FC+2d"],
    ["A3", ""],
  ]);
  expect(juntas.materiales.map(({ codigo }) => codigo)).toEqual(["CEM", "CEM-2"]);
  // Two of each shows that the first attempt was accepted: had a list been taken from the cloud
  // alone, it would hold one.
  expect([juntas.partes, juntas.movimientos].map(({ length }) => length)).toEqual([2, 2]);
});

it("lo que uno tenía y otro llenó desde la obra queda una vez, y lo registrado en ello sigue", () => {
  const { obra: ana, actividad, responsable: capataz } = GestionDePrueba.conBase();
  const zanja = actividad("P1", { partida: "01" });
  const { obra: beto, frente } = GestionDePrueba.conBase();
  const responsable = beto.guardar("personas", { nombre: "Luis Paz", funcion: "Capataz" });
  const sembrada = { frente, responsable, cantidad: 100, unidad: "m3", duracion: 3, desde: LUNES };
  const actividades = ["01", "02"].map(codigo => ({
    ...{ ...sembrada, id: idSembrado([], "actividades", codigo), codigo, nombre: codigo },
    predecesoras: codigo === "02" ? "01:FC+1d" : "",
  }));
  beto.operar("planificar", { actividades, nombre: TRAIDAS });
  const parte = { fecha: LUNES, cantidad: 60, horas: 8, horasEquipo: 0, evidencia: "Cuaderno", responsable };
  const suyo = beto.guardar("partes", { ...parte, actividad: actividades[0]!.id });
  // The person gets the id that filling from the obra would give, so that the merge can take it
  // for a repeat of the capataz already on the other side.
  const luis = idSembrado([], "personas", "Luis Paz", undefined, undefined);
  const llenada = () => deOtro(JSON.parse(JSON.stringify(beto.g).replaceAll(responsable, luis)));
  const sinTocar = llenada();
  // Runs after `sinTocar` was taken and before the last `llenada()` below, so only the third case
  // carries the edit.
  beto.guardar("actividades", { id: actividades[0]!.id, duracion: 9 });
  // The first two cases swap cloud and local, and the result must be the same. In the third, the
  // filled activity had been edited before P1 took its place, so it has to be listed in
  // `perdidos`.
  for (const [deNube, local, perdidos] of [
    [sinTocar, ana.g, undefined],
    [ana.g, sinTocar, undefined],
    [llenada(), ana.g, [actividades[0]!.id]],
  ] as const) {
    const juntas = juntar(deNube, local, anotacion)!;
    const plan = juntas.actividades.map(una => [una.codigo, una.predecesoras, una.responsable]);
    // Sorted because the order of the activities depends on which copy is the cloud one.
    expect(plan.sort()).toEqual([
      ["02", "P1:FC+1d", capataz],
      ["P1", "", capataz],
    ]);
    const id = suyo.replace("operacion", "otra");
    // The parte was recorded on the filled activity 01 and now has to name P1 and its capataz.
    expect(juntas.partes).toMatchObject([{ id, actividad: zanja, responsable: capataz }]);
    expect(juntas.auditoria.at(-1)!.perdidos).toEqual(perdidos);
  }
});

it("si los dos cambiaron el plan, queda el de la nube con las actividades que se crearon aquí", () => {
  const { obra, responsable, actividad } = GestionDePrueba.conBase();
  const comun = actividad("A1");
  actividad("A0");
  const antes = obra.g;
  const sinLaOtra = antes.actividades.filter(({ id }) => id === comun);
  obra.operar("planificar", { actividades: sinLaOtra, config: antes.config });
  actividad("A2");
  const deNube = obra.g;
  // Goes back to the state both copies share, so what follows is unknown to the cloud copy and the
  // other way round.
  obra.g = antes;
  const zanja = actividad("A2");
  const parte = { fecha: LUNES, cantidad: 60, horas: 8, horasEquipo: 0, evidencia: "Cuaderno" };
  obra.guardar("partes", { ...parte, actividad: zanja, responsable });
  const juntas = juntar(deNube, obra.g, anotacion)!;
  // A0 stays out: the cloud plan removed it, it dates from before the split and no parte names it.
  // The local A2 returns because an operation the cloud lacks created it, and it takes a free
  // code.
  expect(juntas.actividades.map(({ codigo }) => codigo)).toEqual(["A1", "A2", "A2-2"]);
  expect(juntas.partes).toHaveLength(1);
});

it("cada actividad sigue dependiendo de la misma, aunque el otro le cambiara el código y lo usara en otra", () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  actividad("A");
  const antes = obra.g;
  // Only the code changes; the id stays, and that is what the link of D is followed by.
  const renombradas = antes.actividades.map(una => ({ ...una, codigo: "X" }));
  obra.operar("planificar", { actividades: renombradas, config: antes.config });
  actividad("A");
  const deNube = obra.g;
  obra.g = antes;
  actividad("D", { predecesoras: "A" });
  const { actividades } = juntar(deNube, obra.g, anotacion)!;
  // D was written against the A that is now X. Keeping the text "A" would tie it to the cloud's
  // new activity without any error.
  expect(actividades.map(({ codigo, predecesoras }) => [codigo, predecesoras])).toEqual([
    ["X", ""],
    ["A", ""],
    ["D", "X"],
  ]);
});
