/*
 * Runs the management operations from end to end on small test documents and checks the resulting
 * records, history entries and error messages. Most tests work through `obra`: `guardar` saves a
 * record and returns its id, `operar` applies a named action, `obra.g` holds the current document
 * and `obra.hoy` sets the date. Steps build on one another within a test, so their order matters,
 * while each test that needs a document starts from its own base. Refused operations are often
 * followed by valid ones that count on the document not having taken the refused change.
 */
import { expect, test } from "vitest";
import { ordenEDT } from "./cronograma";
import { GestionDePrueba, LUNES } from "./gestion-de-prueba";
import { buscar, type DocumentoGestion, planDe } from "./modelo";
import { inventario, recibido, saldo } from "./modelo-almacen";
import { faltantes, impedimentos, ppc, resumenGestion } from "./modelo-lean";
import type { Entrada } from "./modelo-lectores";
import { aplicarGestion } from "./operaciones";
import { permisoGestion } from "./permisos";

const SABADO = "2026-03-07";
const DOMINGO = "2026-03-08";

/** Una semana con un compromiso de 10 m³ sobre una actividad de 30. */
function conSemana() {
  // Creates the activity and the draft week; commitments and field reports appear when a test
  // calls the helpers below.
  const base = GestionDePrueba.conBase();
  const { obra, responsable } = base;
  const actividad = base.actividad("A1", { cantidad: 30 });
  const semana = obra.guardar("semanas", { nombre: "Semana 1", inicio: LUNES });
  // Fields passed in replace the defaults. Passing an `id` edits that commitment instead of adding
  // another.
  const compromiso = (datos: Entrada = {}) =>
    obra.guardar("compromisos", {
      semana,
      actividad,
      cantidad: 10,
      responsable,
      hasta: SABADO,
      criterio: "Vaciado",
      aceptacion: "Acta",
      ...datos,
    });
  // Saves and confirms in one go, because production counts from confirmation. A rule on confirmed
  // totals therefore shows up as an error from this helper.
  const parte = (cantidad: number, datos: Entrada = {}) => {
    const id = obra.guardar("partes", {
      actividad,
      fecha: LUNES,
      cantidad,
      horas: 8,
      horasEquipo: 0,
      responsable,
      evidencia: "Foto",
      ...datos,
    });
    obra.operar("confirmar_parte", { id });
    return id;
  };
  // `actividad` is an id here, so the base's function for creating activities is handed on as
  // `nueva`.
  return { ...base, nueva: base.actividad, actividad, semana, compromiso, parte };
}

test("una operación repetida no hace nada, una tardía se rechaza y ninguna toca el documento anterior", () => {
  const { obra } = GestionDePrueba.conBase();
  const { g } = obra;
  // Serialized before anything runs: comparing the object with itself at the end would not reveal
  // a change made in place.
  const antes = JSON.stringify(g);
  const operacion = {
    id: "operacion-99",
    revision: g.revision,
    accion: "guardar",
    tabla: "frentes",
    datos: { codigo: "F2", nombre: "Torre B" },
  } as const;
  const contexto = { autor: "Ana", ahora: "", hoy: LUNES, huella: "h" };
  const despues = aplicarGestion(g, operacion, contexto);
  expect(despues).toMatchObject({ revision: g.revision + 1, frentes: [{ codigo: "F1" }, { codigo: "F2" }] });
  expect(despues.auditoria.at(-1)).toEqual({
    id: operacion.id,
    fecha: "",
    autor: "Ana",
    accion: "guardar",
    detalle: "frentes",
    sobre: "Frentes y sectores: F2 · Torre B",
    huella: "h",
  });
  // The same id with the same `huella` returns the very same object. The operation still carries
  // the old revision, so the repetition has to be recognised before the revision is judged late.
  expect(aplicarGestion(despues, operacion, contexto)).toBe(despues);
  // The same id with another `huella` is a different request and must not pass for a repetition.
  expect(() => aplicarGestion(despues, operacion, { ...contexto, huella: "x" })).toThrow(
    "ya pertenece a otra",
  );
  // A new id with the old revision is late, since `despues` is already one revision ahead.
  expect(() => aplicarGestion(despues, { ...operacion, id: "otra-mas" }, contexto)).toThrow("Otra ventana");
  expect(() => aplicarGestion(g, { ...operacion, id: "corta" }, contexto)).toThrow("no válida");
  // "toString" exists on ordinary objects by inheritance, so looking actions up by name alone
  // would find it.
  expect(() => aplicarGestion(g, { ...operacion, accion: "toString" as "guardar" }, contexto)).toThrow(
    "no admitida",
  );
  expect(JSON.stringify(g)).toBe(antes);
});

test("el plan semanal se compromete, se cumple a tiempo o con causa, se cierra y se reabre", () => {
  const { obra, semana, compromiso, parte, actividad } = conSemana();
  expect(() => obra.operar("comprometer", { id: semana })).toThrow("Agregue compromisos");
  const uno = compromiso();
  const otro = compromiso({ cantidad: 5 });
  // The plan runs from 2 to 8 March, so the 9th is the first date outside it.
  expect(() => compromiso({ hasta: "2026-03-09" })).toThrow("dentro de los siete días");
  obra.operar("comprometer", { id: semana });
  // Once the plan is committed, its promises can no longer be lowered to fit what was done.
  expect(() => compromiso({ id: uno, cantidad: 1 })).toThrow("El plan semanal ya está comprometido");
  parte(10, { compromiso: uno });
  obra.hoy = DOMINGO;
  // The quantity is complete but dated Sunday, a day after the Saturday limit. The commitment is
  // late and needs a cause before the week can close.
  parte(5, { compromiso: otro, fecha: DOMINGO });
  expect(() => obra.operar("cerrar_semana", { id: semana })).toThrow("Registre la causa");
  obra.operar("causa", { id: otro, causa: "Lluvia", accion: "Cubrir" });
  obra.operar("cerrar_semana", { id: semana });
  // One of two commitments was met on time, which gives 50. The cause allowed the closure without
  // raising the figure.
  expect(ppc(obra.g, semana)).toEqual({ total: 2, cumplidos: 1, ppc: 50, cerrada: true });
  expect(resumenGestion(obra.g, DOMINGO)).toMatchObject({
    actividades: 1,
    partes: 2,
    semanas: [{ ppc: 50 }],
  });

  // El sábado es su último día de trabajo, si no es feriado.
  const cerrarEl = (hoy: string, feriados: string[] = []) => {
    const plan = structuredClone(obra.g);
    obra.operar("reabrir_semana", { id: semana, motivo: "Revisar" });
    obra.operar("configurar", { ...obra.g.config, feriados });
    obra.hoy = hoy;
    try {
      obra.operar("cerrar_semana", { id: semana });
      return "Cerrada";
    } catch (error) {
      return (error as Error).message;
    } finally {
      obra.g = plan;
    }
  };
  // Friday is too early and Saturday is enough. With Saturday as a holiday, Friday becomes the
  // last worked day and closes the week.
  expect([cerrarEl("2026-03-06"), cerrarEl("2026-03-07"), cerrarEl("2026-03-06", ["2026-03-07"])]).toEqual([
    "La semana todavía no ha terminado.",
    "Cerrada",
    "Cerrada",
  ]);

  // The plan ended on Sunday 8 March, and 8 April is 31 days later, the number the alert must
  // quote.
  obra.hoy = "2026-04-08";
  obra.operar("reabrir_semana", { id: semana, motivo: "Faltó un parte" });
  // The old percentage must disappear on reopening, not remain as a result of a week that is open
  // again. The history keeps it in the correction.
  expect(buscar(obra.g, "semanas", semana)).not.toHaveProperty("ppc");
  expect(obra.g.auditoria.at(-1)).toMatchObject({
    detalle: `${semana}: Faltó un parte`,
    alerta: expect.stringContaining("terminó hace 31 días"),
    correccion: { antes: { estado: "Cerrada", ppc: 50 }, despues: { estado: "Comprometida" } },
  });
  // The activity has 10 and 5 produced; 16 more make 31 against a quantity of 30.
  expect(() => parte(16, { actividad })).toThrow("La producción confirmada supera la cantidad de A1.");
});

test("no se promete lo que no está listo, no alcanza o ya se hizo", () => {
  const { obra, semana, compromiso, actividad, responsable, material, almacen, parte, nueva } = conSemana();
  compromiso({ cantidad: 20 });
  const traba = obra.guardar("restricciones", {
    actividad,
    tipo: "Permiso",
    detalle: "Falta licencia",
    responsable,
    hasta: LUNES,
  });
  const comprometer = () => obra.operar("comprometer", { id: semana });
  // The open restriction blocks the plan, and the message repeats its own detail.
  expect(comprometer).toThrow("Actividad no preparada: Falta licencia");
  obra.operar("liberar", { tabla: "restricciones", id: traba, evidencia: "Licencia 12" });

  const necesidad = { material, almacen, cantidad: 5, hasta: LUNES };
  obra.guardar("necesidades", { ...necesidad, actividad });
  // The need is 5 and nothing is in stock yet, so the whole amount is pending.
  expect(impedimentos(obra.g, actividad)).toEqual(["Material pendiente: Cemento (5)"]);
  obra.operar("movimiento", {
    tipo: "Inicial",
    material,
    almacen,
    cantidad: 8,
    precio: 1,
    documento: "1",
    fecha: LUNES,
  });
  // A second activity needs 5 of the same cement. Either could be supplied from the 8 in stock,
  // but together they need 10.
  const otra = nueva("A2");
  obra.guardar("necesidades", { ...necesidad, actividad: otra });
  compromiso({ actividad: otra });
  expect(comprometer).toThrow("comparten material insuficiente: Cemento");
  // Reserving 3 for A1 leaves A1 seeing the full 8, while A2 sees 8 − 3 = 5. Neither shows a
  // shortage.
  obra.operar("reservar", { material, almacen, actividad, cantidad: 3 });
  expect(faltantes(obra.g, actividad)).toMatchObject([{ pendiente: 5, disponible: 8, faltante: 0 }]);
  expect(faltantes(obra.g, otra)).toMatchObject([{ pendiente: 5, disponible: 5, faltante: 0 }]);
  // Lowering the second need to 1 brings the total to 6 out of 8. Material no longer stops the
  // plan, so the next error comes from the quantities.
  obra.guardar("necesidades", { id: obra.g.necesidades[1]!.id, cantidad: 1 });
  // This production is not tied to the commitment, so the 20 promised are still owed in full: 11 +
  // 20 = 31, over the 30 of A1.
  parte(11);
  expect(comprometer).toThrow("Los compromisos superan la cantidad pendiente de A1.");
});

test("el almacén devuelve y revierte hasta el último céntimo", () => {
  const { obra, material, almacen, responsable, actividad: nueva } = GestionDePrueba.conBase();
  const actividad = nueva("A1");
  // Goes through requirement, quotation and purchase. The 999 sent with the purchase must not
  // replace the quoted price, as the stock values below confirm, and the purchase cannot be
  // approved before its requirement.
  const comprar = (cantidad: number, precio: number): string => {
    const pedido = { actividad, material, almacen, cantidad, hasta: LUNES, responsable };
    const requerimiento = obra.guardar("requerimientos", pedido);
    const oferta = { requerimiento, proveedor: "Andina", precio, hasta: LUNES, documento: "P-1" };
    const cotizacion = obra.guardar("cotizaciones", oferta);
    const compra = obra.guardar("compras", { cotizacion, cantidad, documento: "OC", precio: 999 });
    expect(obra.g.auditoria.at(-1)!.sobre, "dice qué se compró").toContain(`${cantidad} bol · Cemento`);
    expect(() => obra.operar("aprobar_compra", { id: compra })).toThrow("Apruebe primero el requerimiento.");
    obra.operar("aprobar_requerimiento", { id: requerimiento });
    obra.operar("aprobar_compra", { id: compra });
    return compra;
  };
  // Numbers the documents so that a repeated one does not cause a refusal the test is not looking
  // for.
  let documento = 0;
  const mover = (tipo: string, datos: Entrada) =>
    obra.operar("movimiento", { tipo, fecha: LUNES, documento: `G-${++documento}`, ...datos });
  // Quantity comes first and then value, which is in cents.
  const existencias = () => [
    saldo(obra.g, material, almacen).cantidad,
    saldo(obra.g, material, almacen).valor,
  ];

  const compra = comprar(7, 3.333333);
  const entrada = mover("Recepción", { compra, cantidad: 7 });
  // The 7 units bought have been received, so not even one more fits.
  expect(() => mover("Recepción", { compra, cantidad: 1 })).toThrow("supera el saldo de la compra");
  mover("Recepción", { compra: comprar(5, 4.1), cantidad: 5 });
  // 7 × 3.333333 rounds to 23.33 and 5 × 4.1 is 20.50, which makes 43.83, or 4383 cents.
  expect(existencias()).toEqual([12, 4383]);
  const salida = mover("Salida", { material, almacen, actividad, cantidad: 5 });
  // Five of twelve units take 4383 × 5 / 12 = 1826.25, rounded to 1826.
  expect(existencias()).toEqual([7, 4383 - 1826]);
  const vueltas = [2, 2, 1].map(cantidad => mover("Devolución", { referencia: salida, cantidad }));
  // Two of five units are worth 730.4, rounded to 730, twice. The last return takes the remaining
  // 366 instead of its own rounded share, so the three add up to exactly 1826.
  expect(obra.g.movimientos.filter(m => vueltas.includes(m.id)).map(m => m.valor)).toEqual([730, 730, 366]);
  expect(existencias()).toEqual([12, 4383]);
  expect(() => mover("Devolución", { referencia: salida, cantidad: 1 })).toThrow("supera la salida original");
  // An issue that already has returns cannot be reversed as a whole, or its units would come back
  // twice.
  expect(() => mover("Reversión", { referencia: salida })).toThrow("no admite reversión simple");

  const todo = mover("Salida", { material, almacen, actividad, cantidad: 12 });
  expect(existencias()).toEqual([0, 0]);
  // The received units have left the warehouse, so removing their entry would push the stock below
  // zero.
  expect(() => mover("Reversión", { referencia: entrada })).toThrow("existencias o valor negativos");
  // The order matters: the issue is undone first so that the units exist again when the entry is
  // withdrawn. What remains is the second purchase, 5 units and 2050 cents.
  mover("Reversión", { referencia: todo });
  mover("Reversión", { referencia: entrada });
  expect(existencias()).toEqual([5, 4383 - 2333]);
  // Reversing the reception also gives the purchase its full balance back.
  expect(recibido(obra.g, compra)).toBe(0);
});

test("ni valor sin unidades, ni material reservado para otro, ni fechas que retroceden", () => {
  const { obra, material, almacen, actividad: nueva } = GestionDePrueba.conBase();
  const actividad = nueva("A1");
  const otra = nueva("A2");
  const anexo = obra.guardar("almacenes", { codigo: "ANX", nombre: "Anexo" });
  const mover = (tipo: string, documento: string, datos: Entrada = {}) =>
    obra.operar("movimiento", {
      tipo,
      fecha: LUNES,
      documento,
      material,
      almacen,
      actividad,
      cantidad: 10,
      ...datos,
    });
  mover("Inicial", "1", { precio: 10 });
  // An initial balance is accepted where there are no movements yet. Reversing the first one makes
  // room for another, which can even reuse document "1".
  expect(() => mover("Inicial", "2", { precio: 1 })).toThrow("ya tiene movimientos");
  mover("Reversión", "2", { referencia: obra.g.movimientos[0]!.id });
  mover("Inicial", "1", { precio: 10 });
  mover("Traslado", "3", { destino: anexo, cantidad: 4 });
  // The 10 units cost 10 apiece. Moving 4 takes their share of the value, leaving 6000 cents here
  // and 4000 there; `promedio` is in currency units, not cents.
  expect(inventario(obra.g)).toMatchObject([
    { almacen, cantidad: 6, valor: 6000 },
    { almacen: anexo, cantidad: 4, valor: 4000, promedio: 10 },
  ]);
  expect(() => mover("Traslado", "4", { destino: almacen, cantidad: 1 })).toThrow("otro almacén");
  // Of the 6 units left, 4 are held for A1 and 2 are free, so A2 cannot take 3. Nor can it draw on
  // a reservation made for A1.
  const reserva = obra.operar("reservar", { material, almacen, actividad, cantidad: 4 });
  expect(() => mover("Salida", "5", { actividad: otra, cantidad: 3 })).toThrow("disponibles suficientes");
  expect(() => mover("Salida", "5", { actividad: otra, cantidad: 1, reserva })).toThrow("no corresponde");
  mover("Salida", "5", { cantidad: 4, reserva });
  // Document "5" was just used by a valid issue. The two refused attempts before it had not taken
  // the number.
  expect(() => mover("Salida", "5", { cantidad: 1 })).toThrow("Ya existe ese documento");
  // One date falls before the movements already recorded and the other after today; both are
  // refused.
  expect(() => mover("Salida", "6", { cantidad: 1, fecha: "2026-03-01" })).toThrow("igual o posterior");
  expect(() => mover("Salida", "6", { cantidad: 1, fecha: SABADO })).toThrow("fecha futura");
  expect(() => mover("Salida", "6", { cantidad: 1, adelanto: "1" })).toThrow("Solo las entradas");
});

test("revertir una entrada no deja su diferencia de precio en un almacén vacío", () => {
  const { obra, material, almacen, actividad: nueva } = GestionDePrueba.conBase();
  const actividad = nueva("A1");
  const anexo = obra.guardar("almacenes", { codigo: "ANX", nombre: "Anexo" });
  const mover = (tipo: string, documento: string, datos: Entrada) =>
    obra.operar("movimiento", { tipo, fecha: LUNES, documento, material, actividad, cantidad: 10, ...datos });
  const barata = mover("Inicial", "1", { almacen, precio: 10 });
  mover("Inicial", "2", { almacen: anexo, precio: 20 });
  // The warehouse now holds 10 units at 10 and 10 at 20: 20 units worth 300, an average of 15.
  // Issuing 10 leaves 10 units worth 150.
  mover("Traslado", "3", { almacen: anexo, destino: almacen });
  mover("Salida", "4", { almacen });
  // Withdrawing the cheap entry would take 10 units and 100, leaving 50 of value with no units
  // behind it. The reversal is refused although the units themselves would suffice.
  expect(() => mover("Reversión", "5", { referencia: barata })).toThrow("existencias o valor negativos");
});

test("el plan en bloque conserva lo comprometido, y solo se deshace el último cambio", () => {
  const { obra, actividad, compromiso, semana } = conSemana();
  compromiso();
  obra.operar("comprometer", { id: semana });
  const original = planDe(obra.g);
  const [a1] = original.actividades;
  const planificar = (actividades: unknown[]) => obra.operar("planificar", { actividades });
  // Sending an empty list means deleting A1, which already has a commitment.
  expect(() => planificar([])).toThrow("La actividad A1 tiene registros vinculados");
  // Changing the quantity alters the committed scope, while changing the duration, as done next,
  // is allowed.
  expect(() => planificar([{ ...a1, cantidad: 31 }])).toThrow("Conserve el alcance de A1");
  planificar([
    { ...a1, duracion: 5 },
    { ...a1, id: "nueva", codigo: "N1", predecesoras: "A1" },
  ]);
  const cambiado = planDe(obra.g);
  // Undoing means going back to the plan before the last change; the current plan is not that one.
  expect(() => obra.operar("revertir_planificacion", { plan: cambiado })).toThrow("ya no se puede deshacer");
  // The JSON round trip produces new objects, so the earlier plan has to be recognised by its
  // content and not by reference.
  obra.operar("revertir_planificacion", { plan: JSON.parse(JSON.stringify(original)) });
  expect(planDe(obra.g)).toEqual(original);
  // The undo is itself the last change, so it can be undone in turn, which brings the edited plan
  // back.
  obra.operar("revertir_planificacion", { plan: cambiado });
  expect(obra.g.actividades.map(a => a.duracion)).toEqual([5, 1]);
  // A calendar change in between closes the way back to the earlier plan.
  obra.operar("configurar", { inicio: LUNES, laborables: [1, 2, 3, 4, 5], feriados: [] });
  expect(() => obra.operar("revertir_planificacion", { plan: original })).toThrow("ya no se puede deshacer");
  expect(buscar(obra.g, "actividades", actividad).codigo).toBe("A1");
});

test("el historial dice qué se cambió del calendario", () => {
  const { obra } = GestionDePrueba.conBase();
  const configurar = (datos: object) => {
    obra.operar("configurar", { ...obra.g.config, alertaReaperturaDias: 30, ...datos });
    return obra.g.auditoria.at(-1)!.sobre;
  };
  const feriados = ["2026-06-19", "2026-06-29"];
  // The calls run in order, so the second starts from the calendar left by the first. It reports
  // the removed holiday and the two changed settings, not what stayed the same.
  expect([
    configurar({ feriados }),
    configurar({ feriados: feriados.slice(1), laborables: [1, 2, 3], horasDia: 9 }),
  ]).toEqual([
    "Agrega feriado 19/06/2026, 29/06/2026",
    "Quita feriado 19/06/2026 · Cambia días laborables Lun, Mar, Mié, Jue, Vie, Sáb → Lun, Mar, Mié, horas por día 8 → 9",
  ]);
});

test("el historial dice qué valor tenía la actividad que se edita en su formulario", () => {
  const { obra, actividad } = conSemana();
  // The whole record is sent, as a form would do, with a single different value; the history has
  // to find that difference by itself.
  obra.guardar("actividades", { ...buscar(obra.g, "actividades", actividad), duracion: 9 });
  expect(obra.g.auditoria.at(-1)!.sobre).toMatch(/^Actividades: A1 · .* · duración \d+ → 9$/);
});

test("un plan semanal en borrador se mueve con sus compromisos", () => {
  const { obra, semana, compromiso } = conSemana();
  compromiso();
  // The start moves 28 days, from 2 to 30 March, and the Saturday limit moves with it, from 7
  // March to 4 April.
  obra.guardar("semanas", { id: semana, inicio: "2026-03-30" });
  expect(obra.g.compromisos).toMatchObject([{ hasta: "2026-04-04" }]);
  // Corregir el día en que empieza no cambia lo que ya cae en ella.
  obra.guardar("semanas", { id: semana, inicio: "2026-03-29" });
  // Starting on 29 March, the plan ends on 4 April, so the limit still falls inside and is kept.
  expect(obra.g.compromisos).toMatchObject([{ hasta: "2026-04-04" }]);
});

test("una actividad nueva va tras las de su partida, o al final, y no cambia el número de las demás", () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  const zanja = actividad("A1", { partida: "01.01" });
  const muro = actividad("A2", { partida: "01.02" });
  actividad("FIN", { duracion: 0 });
  // Builds a summary row from a copy of A1 and puts A1 and A2 under it, so that the new activities
  // are placed in a plan that has levels.
  const resumen = { ...buscar(obra.g, "actividades", zanja), id: "r", codigo: "R", resumen: true };
  const actividades = obra.g.actividades.map(a => ([zanja, muro].includes(a.id) ? { ...a, padre: "r" } : a));
  obra.operar("planificar", { actividades: [{ ...resumen, partida: "" }, ...actividades] });
  actividad("A3", { partida: "01.01" });
  actividad("B");
  // A3 shares its `partida` with A1 but goes after A2, because squeezing in between would renumber
  // A2. B has none and goes to the end, after FIN.
  expect(ordenEDT(obra.g.actividades).map(({ codigo }) => codigo)).toEqual([
    "R",
    "A1",
    "A2",
    "A3",
    "FIN",
    "B",
  ]);
});

test("las predecesoras siguen al código que se cambia", () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  const id = actividad("A1", { duracion: 2 });
  actividad("A1-2");
  // The lower-case "a1" must be recognised as A1 and keep its ":CC+1", while "A1-2" merely begins
  // with the same letters and must stay as it is.
  actividad("B", { predecesoras: "a1:CC+1, A1-2" });
  actividad("C", { predecesoras: "A1" });
  // Skips A1 and A1-2, leaving the citations made by B and C.
  const citas = () => obra.g.actividades.slice(2).map(({ predecesoras }) => predecesoras);
  obra.guardar("actividades", { id, codigo: "EX-01" });
  expect(citas()).toEqual(["EX-01:CC+1, A1-2", "EX-01"]);
  // The same renaming has to work when the code changes inside a whole plan and not just in a
  // single saved record.
  const actividades = obra.g.actividades.map(a => (a.id === id ? { ...a, codigo: "M1" } : a));
  obra.operar("planificar", { actividades });
  expect(citas()).toEqual(["M1:CC+1, A1-2", "M1"]);
});

test("lo que terminó no se mueve; solo se corrige con un motivo", () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  const previa = actividad("A0", { duracion: 2 });
  const id = actividad("A1", { predecesoras: "A0" });
  obra.hoy = SABADO;
  // Records A1 as finished, with nothing left to do, which is the state the attempts below must
  // not disturb.
  obra.operar("corregir_seguimiento", {
    id,
    motivo: "Terminó",
    inicioReal: LUNES,
    finReal: SABADO,
    avanceDuracion: 100,
  });
  expect(obra.g.auditoria.at(-1)!.correccion).toMatchObject({ registro: id, despues: { restante: 0 } });
  const terminada = "La actividad A1 terminó";
  // A longer predecessor or a different calendar would move the finished activity indirectly. Both
  // are refused, as is the direct change of duration further down.
  expect(() => actividad("A0", { id: previa, duracion: 3 })).toThrow(terminada);
  expect(() =>
    obra.operar("configurar", { inicio: LUNES, laborables: [1, 2, 3], feriados: [], horasDia: 9 }),
  ).toThrow(terminada);
  const actividades = obra.g.actividades.map(a => (a.id === id ? { ...a, duracion: 3 } : a));
  expect(() => obra.operar("planificar", { actividades })).toThrow("Use Corregir seguimiento con un motivo.");
});

test("una actividad se vincula a una partida del contrato con su misma unidad", () => {
  const { obra, frente, responsable } = GestionDePrueba.conBase();
  // The unit carries spaces and a capital letter on purpose: it has to match "m3" all the same,
  // but not "m2".
  const contratos = [{ cod: "01.01", und: " M3 " }];
  const guardar = (partida: string, unidad: string) =>
    obra.operar(
      "guardar",
      {
        codigo: `A${unidad}`,
        nombre: "A",
        frente,
        responsable,
        cantidad: 1,
        unidad,
        duracion: 1,
        desde: LUNES,
        partida,
      },
      "actividades",
      { contratos },
    );
  expect(() => guardar("01.02", "m3")).toThrow("partida inexistente en Contrato: 01.02");
  expect(() => guardar("01.01", "m2")).toThrow("debe coincidir con la partida 01.01 (M3)");
  guardar("01.01", "m3");
});

test("una actividad con producción sigue en su partida, si la tiene y el contrato no le cambió el código", () => {
  const { obra, actividad: id, parte } = conSemana();
  // The codes after the first argument are the ones the contract has at that moment.
  const vincular = (partida: string, ...codigos: string[]) =>
    obra.operar("guardar", { id, partida }, "actividades", {
      contratos: codigos.map(cod => ({ cod, und: "m3" })),
    });
  parte(5);
  // The first link is accepted even though there is already production.
  vincular("01", "01", "02");
  // "01" is still in the contract, so going to "02" would be a real change of `partida`.
  expect(() => vincular("02", "01", "02")).toThrow("partida de una actividad comprometida se conservan");
  // "01" is no longer in the contract, so "01-A" is taken as its new code and the link may follow
  // it.
  vincular("01-A", "01-A", "02");
  const actividades = obra.g.actividades.map(a => ({ ...a, partida: "01-B" }));
  const planificar = (cod: string) =>
    obra.operar("planificar", { actividades }, undefined, {
      contratos: ["01-B", cod].map(cod => ({ cod, und: "m3" })),
    });
  // The bulk plan obeys the same rule: with "01-A" still in the contract the move to "01-B" is
  // refused, and without it the move is accepted.
  expect(() => planificar("01-A")).toThrow("Conserve el alcance de A1");
  planificar("02");
  expect(buscar(obra.g, "actividades", id).partida).toBe("01-B");
});

test("un parte confirmado se corrige con sustento y se anula sin su avance", () => {
  const { obra, parte, actividad } = conSemana();
  const id = parte(5);
  const corregir = (cantidadCorregida: number) =>
    obra.operar("corregir_parte", { id, motivo: "Error", evidencia: "Acta", cantidadCorregida });
  expect(() => corregir(5)).toThrow("igual a la vigente");
  corregir(0);
  // The correction is kept beside the original quantity, which stays at 5. Zero is a valid
  // correction, not a missing value.
  expect(buscar(obra.g, "partes", id)).toMatchObject({ cantidad: 5, cantidadCorregida: 0 });
  const avance = { id: "av", datos: { fecha: LUNES, par: "", cant: 0, resp: "Ana", doc: "Foto" } };
  obra.operar("marcar_avance", { id }, undefined, { avance });
  // Order of release: a report with a linked progress entry cannot be cancelled, and the link
  // cannot be removed while that entry exists. Once the entry is reported missing, the link goes,
  // its id is kept as `avanceAnterior`, and the report can be cancelled.
  expect(() => obra.operar("anular_parte", { id, motivo: "x" })).toThrow("tiene un avance contractual");
  expect(() => obra.operar("desvincular_avance", { id, motivo: "x" })).toThrow("existe en Avances");
  obra.operar("desvincular_avance", { id, motivo: "x" }, undefined, { avanceFaltante: true });
  expect(buscar(obra.g, "partes", id)).toMatchObject({ avanceExportado: false, avanceAnterior: "av" });
  expect(buscar(obra.g, "partes", id)).not.toHaveProperty("avanceId");
  obra.operar("anular_parte", { id, motivo: "x" });
  // Cancelling is final for this report; it cannot be confirmed again.
  expect(() => obra.operar("confirmar_parte", { id })).toThrow("Registre un parte nuevo");
  expect(() => parte(1, { fecha: SABADO })).toThrow("fecha futura");
  expect(() => parte(1, { actividad, horasEquipo: 2 })).toThrow("Seleccione el equipo");
});

test("cada rol hace lo suyo", () => {
  // `permisoGestion` returns null when the action is allowed and a message when it is not. A null
  // role is allowed, and "toString" checks that an inherited name does not pass for a role.
  const casos: [Parameters<typeof permisoGestion>, permitido: boolean][] = [
    [[null, "reabrir_semana"], true],
    [["residente", "movimiento"], true],
    [["supervisor", "confirmar_parte"], true],
    [["supervisor", "guardar", "incidencias"], true],
    [["supervisor", "guardar", "materiales"], false],
    [["presupuestista", "planificar"], true],
    [["presupuestista", "revertir_planificacion"], false],
    [["lector", "guardar", "frentes"], false],
    [["toString", "guardar", "frentes"], false],
  ];
  expect(casos.map(([args]) => permisoGestion(...args) === null)).toEqual(
    casos.map(([, permitido]) => permitido),
  );
  expect(permisoGestion("supervisor", "reabrir_semana")).toContain("Solo el Residente");
});

test("un documento congelado se comparte: lo que no cambia sigue siendo lo mismo", () => {
  const { obra, parte } = conSemana();
  const antes = obra.g;
  parte(1);
  // Compares by reference, so a table copied with equal contents would not count as shared. One
  // report must leave at least the tables listed below as the same objects.
  const compartidas = (Object.keys(antes) as (keyof DocumentoGestion)[]).filter(
    clave => obra.g[clave] === antes[clave],
  );
  expect(compartidas).toEqual(expect.arrayContaining(["actividades", "config", "semanas", "movimientos"]));
});
