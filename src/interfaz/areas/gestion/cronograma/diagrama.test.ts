/*
 * Exercises the plan editing functions, the building of rows and arrows, and the pixel geometry,
 * with a small test project as data. An editing function takes the current document and returns a
 * change holding a reason and the full list of activities; the document stays as it was until that
 * change goes through obra.operar("planificar", …). Tests that chain edits therefore read obra.g
 * again after each operation, since an earlier g still describes the earlier plan. Results are
 * checked on the proposed activities, on the recalculated schedule or on the text left in the
 * audit trail.
 */
import { cronograma } from "@marevia/shared/gestion/cronograma";
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import {
  agruparEnResumen,
  type CambioPlan,
  enlazar,
  filasCambiadas,
  guardarActividad,
  previaDeHoy,
  quitar,
  quitarVinculo,
  reordenar,
  reprogramar,
  subirNivel,
  type VistaPrevia,
  vistaPreviaPlan,
} from "./cambios";
import { filasGantt, filasVisibles, vinculosDe } from "./filas";
import { crearEje, izquierdaPunto, recorridoFlecha, ventana } from "./geometria";

/** A01 (lunes a miércoles) y A02, de un día; se trabaja de lunes a sábado y el jueves 5 es feriado. */
function obraConDos() {
  const { obra, actividad } = GestionDePrueba.conBase();
  // With LUNES on 2 March 2026, A01 fills the 2nd, 3rd and 4th. The holiday on the 5th and the
  // Sunday on the 8th are the two gaps that the date cases below run into.
  obra.operar("configurar", { inicio: LUNES, laborables: [1, 2, 3, 4, 5, 6], feriados: ["2026-03-05"] });
  const [a01, a02] = [actividad("A01", { duracion: 3, orden: 0 }), actividad("A02", { orden: 1 })];
  return { obra, a01, a02 };
}
/**
 * Recalculates the schedule from the document it is given, so the row matches that state. The id
 * must exist there.
 */
const fila = (g: DocumentoGestion, id: string) => cronograma(g).find(f => f.id === id)!;
const deId = (cambio: CambioPlan | null, id: string) => cambio?.actividades.find(a => a.id === id);

it("arrastrar cambia la duración o el inicio, siempre a un día que se trabaja", () => {
  const { obra, a01 } = obraConDos();
  const { g } = obra;
  const arrastrar = (modo: "mover" | "inicio" | "fin", dias: number) =>
    deId(reprogramar(g, fila(g, a01), modo, dias), a01);
  // The end goes from Wednesday 4 to Saturday 7. Working days are the 2nd, 3rd, 4th, 6th and 7th,
  // hence 5: the holiday is not counted.
  expect(arrastrar("fin", 3)).toMatchObject({ duracion: 5, desde: LUNES });
  expect(arrastrar("fin", 1), "el feriado pasa al día siguiente").toMatchObject({ duracion: 4 });
  // The end stays on the 4th, so starting on Tuesday 3 leaves two working days. Dragging the start
  // changes the duration, while "mover" below keeps it at 3.
  expect(arrastrar("inicio", 1)).toMatchObject({ duracion: 2, desde: "2026-03-03" });
  expect(arrastrar("mover", 6), "del domingo al lunes").toMatchObject({ duracion: 3, desde: "2026-03-09" });
  // A drag that ends where it began gives null instead of an empty change, so the editor has
  // nothing to preview.
  expect(reprogramar(g, fila(g, a01), "mover", 0)).toBeNull();
  expect(() => reprogramar(g, fila(g, a01), "mover", 20_000)).toThrow("La fecha supera el horizonte.");
});

it("un vínculo se agrega a los de la sucesora y se quita sin tocar los demás", () => {
  const { obra, a01, a02 } = obraConDos();
  // The link type is the predecessor's end letter followed by the successor's: F and C make FC.
  const cambio = enlazar(obra.g, { id: a01, punta: "F" }, { id: a02, punta: "C" });
  expect(cambio.motivo).toBe("Crear dependencia FC");
  expect(deId(cambio, a02)?.predecesoras).toBe("A01:FC");
  // The links are read from the row passed in, not from the saved A02. The 1 is a zero-based
  // position in its list, so A01:FC goes and the +2d lag of its neighbour survives.
  const sucesora = { ...deId(cambio, a02)!, predecesoras: "A00, A01:FC, A03:CC+2d" };
  expect(deId(quitarVinculo(obra.g, sucesora, 1), a02)?.predecesoras).toBe("A00, A03:CC+2d");
});

it("al quitar una actividad, las que dependían de ella siguen con sus otras dependencias", () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  // A02 has to exist because A03 names it as a predecessor; only the id of A01 is kept.
  const [a01] = [actividad("A01"), actividad("A02")];
  const a03 = actividad("A03", { predecesoras: "A01:FC+2d, A02:CC-4h" });
  const cambio = quitar(obra.g, obra.g.actividades.find(({ id }) => id === a01)!);
  expect(deId(cambio, a03)).toMatchObject({ predecesoras: "A02:CC-4h" });
  obra.operar("planificar", { ...cambio });
  expect(obra.g.actividades.map(({ codigo }) => codigo)).toEqual(["A02", "A03"]);
});

it("la vista previa dice lo que cambiaría y rechaza lo que el programa no admite", () => {
  const { obra, a01, a02 } = obraConDos();
  const { g } = obra;
  const cambio = enlazar(g, { id: a01, punta: "F" }, { id: a02, punta: "C" });
  const previa = vistaPreviaPlan(g, cambio, LUNES);
  // A01 ends on Wednesday 4 and the next day is the holiday, so an FC successor starts on Friday
  // 6.
  expect(previa.filas.find(f => f.id === a02)?.inicio).toBe("2026-03-06");
  expect(obra.g, "el documento sigue igual").toBe(g);
  obra.operar("planificar", previa.datos);
  expect(obra.g.auditoria.at(-1)!.sobre).toBe("Cambia A02 (dependencias — → A01:FC) A02");
  expect(obra.g.config, "confirmar no fija la fecha de estado").toBe(g.config);
  // A02 already waits for A01, so the opposite link closes a loop. Building the change does not
  // fail; the error comes when the preview calculates the plan.
  const ciclo = enlazar(obra.g, { id: a02, punta: "F" }, { id: a01, punta: "C" });
  expect(() => vistaPreviaPlan(obra.g, ciclo, LUNES)).toThrow("ciclo");
});

it("la revisión dice primero lo que se quita, y no lo que solo cambió de número", () => {
  const { obra, a01 } = obraConDos();
  const { g } = obra;
  // Without A01, A02 moves up from number 2 to 1. The match below is on an array, which also
  // checks its length, so listing A02 as changed would fail.
  const actividades = g.actividades.filter(({ id }) => id !== a01);
  const { filas } = vistaPreviaPlan(g, { motivo: "Importar", actividades }, LUNES);
  expect(filasCambiadas(cronograma(g), filas)).toMatchObject([{ codigo: "A01", seQuita: true }]);
  obra.operar("planificar", { actividades: actividades.map((a, orden) => ({ ...a, orden })) });
  expect(obra.g.auditoria.at(-1)!.sobre, "tampoco el historial").toBe("Quita A01 A01");
});

it("lo que otro cambió mientras se revisaba se respeta, y solo se pregunta si es lo mismo", () => {
  const { obra, a01, a02 } = obraConDos();
  const antes = obra.g;
  const una = antes.actividades.find(({ id }) => id === a02)!;
  const previa = vistaPreviaPlan(antes, guardarActividad(antes, una, { duracion: 4 }), LUNES);
  // Goes back to the starting document before each simulated edit by another person, so the cases
  // do not pile up, and then brings the same prepared preview up to date with the result.
  const tras = (id: string, datos: object) => {
    obra.g = antes;
    obra.operar("guardar", { id, ...datos }, "actividades");
    return previaDeHoy(obra.g, previa, LUNES);
  };
  const planeada = ({ datos }: VistaPrevia, id: string) => datos.actividades.find(a => a.id === id);
  // Three cases of one rule. A change to another activity is kept; a change to another field of
  // A02 is merged, giving duration 4 with quantity 7; a change to the same field, 6 against the
  // proposed 4, is reported as a problem.
  expect(planeada(tras(a01, { duracion: 9 }), a01)).toMatchObject({ duracion: 9 });
  expect(planeada(tras(a02, { cantidad: 7 }), a02)).toMatchObject({ duracion: 4, cantidad: 7 });
  expect(tras(a02, { duracion: 6 }).problema).toContain("Otra persona cambió «A02 · A02»");
  // La que agregó sigue, y la que quitó no vuelve.
  obra.g = antes;
  // The preview was prepared before A09 existed, so its absence there must not be read as a
  // removal.
  const nueva = obra.guardar("actividades", { ...una, id: "", codigo: "A09" });
  expect(planeada(previaDeHoy(obra.g, previa, LUNES), nueva)).toBeDefined();
  obra.operar("planificar", { actividades: obra.g.actividades.filter(({ id }) => id !== a01) });
  expect(planeada(previaDeHoy(obra.g, previa, LUNES), a01)).toBeUndefined();
  expect(obra.g.auditoria.at(-1)!.sobre).toBe("Quita A01 A01");
});

it("agrupar, subir de nivel y reordenar conservan el resto de la estructura", () => {
  const { obra, a01, a02 } = obraConDos();
  const aplicar = (cambio: CambioPlan | null) => obra.operar("planificar", { ...cambio });
  // Numbers by code, recalculated on each call from the document as it stands at that moment.
  const edt = () => Object.fromEntries(cronograma(obra.g).map(f => [f.codigo, f.edt]));
  const actividad = (id: string) => obra.g.actividades.find(a => a.id === id)!;
  // The new summary takes A01's place at number 1 and A01 hangs from it as 1.1.
  aplicar(agruparEnResumen(obra.g, actividad(a01), ""));
  expect(edt()).toEqual({ A01: "1.1", A02: "2", R003: "1" });
  // Moving A02 up one place swaps it with the whole summary, so A01 follows its parent from 1.1 to
  // 2.1.
  aplicar(reordenar(obra.g, actividad(a02), -1));
  expect(edt()).toEqual({ A01: "2.1", A02: "1", R003: "2" });
  expect(obra.g.auditoria.at(-1)!.sobre).toBe("Cambia de lugar A02 A02, R003 Resumen de A01");
  // A02 is already the first at its level, so there is no change to apply.
  expect(reordenar(obra.g, actividad(a02), -1)).toBeNull();
  aplicar(subirNivel(obra.g, actividad(a01)));
  expect(edt(), "el resumen vacío se quita y su lugar lo toma la tarea").toEqual({ A01: "2", A02: "1" });
});

it("plegar un resumen oculta todo lo que tiene dentro, con sus flechas", () => {
  const { obra, a01, a02 } = obraConDos();
  obra.operar("planificar", {
    ...enlazar(obra.g, { id: a01, punta: "F" }, { id: a02, punta: "C" }),
  });
  // Two rounds leave two nested summaries above A01, which is what puts it at 1.1.1.
  for (const _ of [1, 2]) {
    obra.operar("planificar", { ...agruparEnResumen(obra.g, obra.g.actividades[0]!, "") });
  }
  const filas = filasGantt(obra.g, LUNES);
  expect(filas.map(f => f.plan.edt)).toEqual(["1", "1.1", "1.1.1", "2"]);
  // The numbers are positions in the list of rows: the summaries hold 0 and 1, A01 is 2 and A02 is
  // 3. The arrow is the first link of A02, hence place 0.
  expect(vinculosDe(obra.g, filas)).toMatchObject([{ previa: 2, sucesora: 3, lugar: 0 }]);
  // Only the outer summary is folded. A01's own parent is not in the set, so A01 has to disappear
  // because that parent is hidden.
  const visibles = filasVisibles(filas, new Set([filas[0]!.id]));
  expect(visibles.map(f => f.plan.edt)).toEqual(["1", "2"]);
  expect(vinculosDe(obra.g, visibles)).toEqual([]);
});

it("editar una actividad conserva lo que otra ventana cambió; una nueva va al final", () => {
  const { obra, a01 } = obraConDos();
  // Taken before the save below, so it plays the part of a form opened on older data. Only the
  // edited fields may be written over the current row; otherwise the old unit would come back.
  const fila = obra.g.actividades[0]!;
  obra.operar("planificar", { ...guardarActividad(obra.g, fila, { unidad: "m2" }) });
  expect(guardarActividad(obra.g, fila, { nombre: "Zanja" }).actividades[0]).toMatchObject({
    id: a01,
    nombre: "Zanja",
    unidad: "m2",
  });
  // An id that the document does not have is what marks the activity as new.
  const nueva = guardarActividad(obra.g, { ...fila, id: "otra" }, { nombre: "Zanja" });
  expect(nueva.actividades.at(-1)).toMatchObject({ id: "otra", nombre: "Zanja" });
});

it("el eje abarca las barras con tres días más, y las marcas dicen su fecha", () => {
  const tramos = [{ inicio: "2026-03-02", fin: "2026-03-29" }];
  // From the 2nd to the 29th there are 27 days of difference, plus 3 makes 30. At 14 px that is
  // 420, less than the visible 700, so the width stays at 700; 30 days in steps of 7 need 5 marks.
  const semana = crearEje(tramos, LUNES, "Semana", 700);
  expect(semana).toMatchObject({ px: 14, marcas: 5, ancho: 700 });
  expect(semana.caja({ inicio: "2026-03-04", fin: "2026-03-05" })).toEqual({ izq: 28, ancho: 28 });
  expect(semana.fechaMarca(1)).toBe("2026-03-09");
  // 600 px over 30 days gives 20 px per day, and 30 / 9 rounded up gives a mark every 4 days.
  expect(crearEje(tramos, LUNES, "Ajustar", 600)).toMatchObject({ px: 20, paso: 4 });
  // Without bars the axis covers 30 days from the calendar start: 30 × 42 = 1260 px, wider than
  // the visible area.
  expect(crearEje([], LUNES, "Día", 700)).toMatchObject({ marcas: 30, ancho: 1260 });
  expect(izquierdaPunto(0, semana)).toBe(1);
  expect(izquierdaPunto(700, semana)).toBe(690);
});

it("una flecha sale del extremo de una barra y entra en el de la otra", () => {
  const previa = { izq: 0, ancho: 50, fila: 0 };
  const sucesora = { izq: 100, ancho: 20, fila: 2 };
  // The heights are 14 for row 0 and 2 × 28 + 14 = 70 for row 2. The line leaves 12 px past the
  // end at 50, drops to 11 px above its target, and comes back to 10 px before the bar at 100.
  expect(recorridoFlecha("FC", previa, sucesora)).toBe("M50 14H62V59H90V70H100");
  expect(recorridoFlecha("CF", previa, sucesora)).toBe("M0 14H-12V59H110V70H120");
});

it("solo se dibuja lo visible y seis más a cada lado", () => {
  expect(ventana(0, 400, 40, 1500, 6)).toEqual({ desde: 0, hasta: 16 });
  // Row 4000 / 40 = 100 is the first in view and 4400 / 40 = 110 the limit; six more each way give
  // 94 and 116. At the top the lower bound stops at 0.
  expect(ventana(4000, 400, 40, 1500, 6)).toEqual({ desde: 94, hasta: 116 });
});
