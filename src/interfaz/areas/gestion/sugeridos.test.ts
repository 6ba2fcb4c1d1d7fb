/*
 * Checks what a form fills in by itself and the help shown under its fields, against small works
 * built with `GestionDePrueba`. Each test builds its own work, brings it to a state through
 * `guardar` and `operar`, and then asks the functions of `sugeridos` what they would propose.
 * Dates are compared as ISO text, and `LUNES` is 2026-03-02, the Monday on which the weeks start.
 * The remembered slip is the exception to that isolation: it is kept outside the work, under a key
 * made of action and table.
 */
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { expect, test } from "vitest";
import { CAMPOS_COLECCION, camposMovimiento, type ValoresRegistro } from "./campos";
import { ayudaDeCampo, completar, conLoAnterior, derivados, recordarAnterior, sugeridos } from "./sugeridos";

/**
 * The `!` hides a key that does not exist: the failure would show up later, where the field is
 * used.
 */
const campoDe = (tabla: "partes" | "compromisos", clave: string) =>
  CAMPOS_COLECCION[tabla].find(({ k }) => k === clave)!;

test("la salida gasta lo que su actividad tiene reservado, y dice entero lo que se puede sacar", () => {
  const { obra, almacen, material, actividad: crear } = GestionDePrueba.conBase();
  const [suya, otra] = [crear("A1"), crear("A2")];
  const entrada = { material, almacen, cantidad: 11.917, precio: 1, fecha: LUNES, documento: "Guía" };
  obra.operar("movimiento", { tipo: "Inicial", ...entrada });
  const reserva = obra.operar("reservar", { material, almacen, actividad: suya, cantidad: 5 });

  const cantidad = camposMovimiento("Salida", obra.g).find(({ k }) => k === "cantidad")!;
  const ayuda = (valores: ValoresRegistro) => ayudaDeCampo(obra.g, cantidad, valores);
  // The reservation must match material, store and activity, and be the only live one. For the
  // other activity the result is an empty text, not a missing key, so that it clears a reservation
  // chosen before.
  const elegida = (actividad: string) =>
    derivados(obra.g, "actividad", actividad, { material, almacen }).reserva;
  expect([elegida(suya), elegida(otra)]).toEqual([reserva, ""]);
  // 11.917 received less 5 reserved leaves 6.917, shown with its three decimals because quantities
  // are formatted with up to six.
  expect(ayuda({ material, almacen })).toBe("bol · disponible en el almacén 6.917");
  expect(ayuda({ material, almacen, reserva })).toBe("bol · quedan 5 de la reserva");
});

test("un parte ofrece los compromisos abiertos de su actividad, y un compromiso vence en su semana", () => {
  const { obra, responsable, actividad: crear } = GestionDePrueba.conBase();
  const [a1, a2] = [crear("A1"), crear("A2")];
  const semana = obra.guardar("semanas", { nombre: "Semana 01", inicio: LUNES });
  // The week runs from Monday the 2nd to Sunday the 8th; the last working day in the plan's
  // calendar is Saturday the 7th.
  const { hasta } = derivados(obra.g, "semana", semana, {});
  expect(hasta).toBe("2026-03-07");
  expect(derivados(obra.g, "semana", "", {}), "al borrar la elegida").toEqual({});
  const comun = { semana, responsable, cantidad: 1, hasta, criterio: "Vaciado", aceptacion: "Acta" };
  const [suyo, otro] = [a1, a2].map(actividad => obra.guardar("compromisos", { ...comun, actividad }));
  const ofrecidos = (actividad: string) =>
    [suyo!, otro!].filter(id => campoDe("partes", "compromiso").sirve!(obra.g, id, { actividad }));
  expect(ofrecidos(""), "el plan sigue en borrador").toEqual([]);
  obra.operar("comprometer", { id: semana });
  expect([ofrecidos(""), ofrecidos(a1)]).toEqual([[suyo, otro], [suyo]]);
  // The commitment belongs to the first activity, so choosing the second one empties it.
  expect(derivados(obra.g, "actividad", a2, { compromiso: suyo })).toMatchObject({ compromiso: "" });
  // One date before the week, one inside and one after. The first moves to the start, the second
  // is left alone and so yields no key, and the third moves to the last working day, not to
  // Sunday.
  const fechas = ["2026-02-28", LUNES, "2026-03-12"].map(
    fecha => derivados(obra.g, "compromiso", suyo, { fecha }).fecha,
  );
  expect(fechas, "la de otra semana pasa a la suya").toEqual([LUNES, undefined, hasta]);
});

test("el vale que sigue viene con el almacén y la fecha del anterior, mientras sea el mismo día", () => {
  const { obra, almacen } = GestionDePrueba.conBase();
  const pedido = {
    ...{ titulo: "Salida", accion: "movimiento" as const, datos: { tipo: "Salida" } },
    campos: camposMovimiento("Salida", obra.g),
  };
  // The quantity is remembered too, but `conLoAnterior` carries over only store and date, so the 9
  // must not reappear.
  const pedida = { accion: "movimiento" as const, datos: { almacen, fecha: "2026-03-01", cantidad: 9 } };
  const datos = (hoy: string) => conLoAnterior(pedido, hoy).datos;
  recordarAnterior(pedida, LUNES);
  // This second slip has no store; it is merged over the first one, which is why the store
  // survives.
  recordarAnterior({ ...pedida, datos: { tipo: "Devolución", fecha: "2026-03-01" } }, LUNES);
  expect(datos(LUNES)).toEqual({ tipo: "Salida", almacen, fecha: "2026-03-01" });
  expect(datos("2026-03-03")).toEqual({ tipo: "Salida" });
});

test("un vale se propone con la fecha del último movimiento, que es la primera que se admite", () => {
  const { obra, almacen, material } = GestionDePrueba.conBase();
  const entrada = { material, almacen, cantidad: 5, precio: 1, fecha: LUNES, documento: "Guía" };
  obra.operar("movimiento", { tipo: "Inicial", ...entrada });
  const campos = camposMovimiento("Merma", obra.g);
  const pedido = { titulo: "Merma", accion: "movimiento" as const, campos, datos: { tipo: "Merma" } };
  // Today falls before the last movement, so the later of the two dates has to win.
  const momento = { hoy: "2026-02-27", inicioObra: "" };
  expect(sugeridos(obra.g, pedido, momento).fecha).toBe(LUNES);
  const fecha = campos.find(({ k }) => k === "fecha")!;
  const ayuda = (dia: string) =>
    ayudaDeCampo(obra.g, fecha, { tipo: "Merma", material, almacen, fecha: dia });
  expect([ayuda("2026-02-27"), ayuda(LUNES)]).toEqual([
    "El último movimiento de este material es del 02/03/2026.",
    "",
  ]);
});

test("un compromiso nace con lo que falta hacer de su actividad", () => {
  const { obra, responsable, actividad: crear } = GestionDePrueba.conBase();
  const semana = obra.guardar("semanas", { nombre: "Semana 01", inicio: LUNES });
  const actividad = crear("A1");
  // The activity measures 100: once this report of 70 is confirmed, 30 remain to be done.
  const parte = {
    actividad,
    responsable,
    fecha: LUNES,
    cantidad: 70,
    horas: 8,
    horasEquipo: 0,
    evidencia: "Vaciado",
  };
  obra.operar("confirmar_parte", { id: obra.guardar("partes", parte) });
  const campos = CAMPOS_COLECCION.compromisos;
  const pedido = { titulo: "Nuevo", accion: "guardar" as const, tabla: "compromisos" as const, campos };
  // The activity supplies the responsible person and the quantity, and the week supplies the due
  // date.
  const datos = sugeridos(
    obra.g,
    { ...pedido, datos: { semana, actividad } },
    { hoy: LUNES, inicioObra: "" },
  );
  expect(datos).toMatchObject({ responsable, cantidad: 30, hasta: "2026-03-07" });
  expect(ayudaDeCampo(obra.g, campoDe("compromisos", "cantidad"), datos)).toBe("m3 · quedan 30 de 100");
  obra.guardar("compromisos", datos);

  // `hasta` is absent from the result because it derives from the week, not from the activity.
  // `derivados` also returns `reserva`, which is dropped as this form has no such field.
  const alElegir = (...escritos: string[]) =>
    completar(obra.g, { campos, escritos: new Set(escritos) }, "actividad", actividad, { semana });
  expect(alElegir()).toEqual({ responsable, cantidad: 30 });
  expect(alElegir("cantidad"), "lo ya escrito queda").toEqual({ responsable });
});
