/*
 * Checks how a works schedule compares with the contractual end date, and what inserting delay
 * activities does to that schedule. A three-activity plan, small enough to work out by hand,
 * serves as the baseline of nearly all the cases. The first groups call the calculations directly
 * on documents held in memory; those that need a work record open a session over a temporary
 * directory created once and removed at the end. The last group starts from a row of the
 * extensions table and follows it both into the inserted activity and into the comparison of the
 * two terms.
 */
import { rmSync } from "node:fs";
import { actividadDePrueba } from "@marevia/shared/gestion/gestion-de-prueba";
import { type DocumentoGestion, fijar, gestionVacia } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { ponerGestion } from "../gestion/servicio";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { estadoAmpliaciones } from "./ampliaciones-plazos";
import { controlesCronograma, resumenContractual } from "./cronograma-contrato";
import { impactoFragnet, insertarFragnet, rutaCriticaAmpliacion, rutaCriticaPlazo } from "./fragnet";

/**
 * Assigned in beforeAll, so it can be read only inside a test or a helper that a test calls, not
 * while the describe blocks are being collected.
 */
let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

/** De lunes a sábado, desde el lunes 4 de marzo. */
const plan = (...actividades: [codigo: string, datos: Partial<ActividadGestion>][]): DocumentoGestion =>
  fijar({
    ...gestionVacia("2024-03-04"),
    actividades: actividades.map(([codigo, datos], i) => actividadDePrueba(codigo, { orden: i, ...datos })),
  });
// A y C son críticas: terminan el viernes 15. B tiene cinco días de holgura.
const PLAN = plan(
  ["A", { duracion: 6 }],
  ["B", { duracion: 1 }],
  ["C", { duracion: 5, predecesoras: "A, B" }],
);

describe("el cronograma frente al término", () => {
  // The columns use different units: diferencia counts calendar days from the term to the end of
  // the schedule, ajuste counts working days with the opposite sign. Against the 18th, the end on
  // Friday 15 gives -3 calendar days but only 2 working ones, Saturday 16 and Monday 18.
  it.each<[string, number, number, unknown[]]>([
    ["2024-03-15", 0, 0, []],
    // Dos días laborables de menos: alcanzan a las críticas, no a B.
    [
      "2024-03-13",
      2,
      -2,
      [
        ["A", -2],
        ["C", -2],
      ],
    ],
    ["2024-03-18", -3, 2, []],
  ])("término el %s", (termino, diferencia, ajuste, atrasadas) => {
    const resumen = resumenContractual(PLAN, "2024-03-04", termino)!;
    // The computed end stays on the 15th in the three rows because only the term varies; the term
    // must not push the activities themselves.
    expect(resumen).toMatchObject({ finCpm: "2024-03-15", diferencia, ajuste });
    // toEqual makes the list exact, so B has to be absent: its five days of slack less the two
    // missing ones still leave three.
    expect(resumen.atrasadas.map(({ codigo, holgura }) => [codigo, holgura])).toEqual(atrasadas);
  });

  it("se compara con el plazo de la obra; uno que no se puede programar no dice nada", () => {
    // The document is written to the session first because controlesCronograma takes no schedule
    // as an argument; the term it compares with comes from config.fin.
    const controles = (documento: DocumentoGestion) => {
      const sesion = abrirObra(ctx);
      ponerGestion(sesion.db, documento);
      return controlesCronograma(sesion, resultadoDePrueba({ config: { fin: "2024-03-13" } }));
    };
    expect(controles(PLAN)).toMatchObject([
      {
        comprobacion: expect.stringMatching(/^El cronograma operativo empieza el 04\/03\/2024/),
        criterio: "2024-03-01",
      },
      {
        comprobacion: expect.stringContaining(
          "termina el 15/03/2024, 2 días después del término vigente (13/03/2024): 2 actividades con holgura negativa (ruta crítica atrasada: A, C)",
        ),
        resultado: 2,
      },
    ]);
    // A and B wait for each other, so no dates can be computed, and the expected answer is an
    // empty list instead of an exception.
    expect(controles(plan(["A", { predecesoras: "B" }], ["B", { predecesoras: "A" }]))).toEqual([]);
    // A plan made up only of a summary has no task to schedule and also yields no checks.
    expect(controles(plan(["R", { resumen: true }]))).toEqual([]);
  });
});

describe("insertar actividades", () => {
  it("quedan entre las predecesoras de la sucesora y ella, sin tocar el original", () => {
    // The successor is given in lower case on purpose: it must still find C. F-1 copies the
    // predecessors C had, and C keeps them and adds F-1.
    const { actividades } = insertarFragnet(PLAN, [{ codigo: "F-1", duracion: 2, sucesora: "c" }]);
    expect(actividades.map(({ codigo, predecesoras }) => [codigo, predecesoras])).toEqual([
      ["A", ""],
      ["B", ""],
      ["C", "A, B, F-1"],
      ["F-1", "A, B"],
    ]);
    expect(PLAN.actividades).toHaveLength(3);
    // An explicit empty string means "no predecessors" and must not be replaced by those of the
    // successor; only a missing field inherits them.
    expect(
      insertarFragnet(PLAN, [{ codigo: "F-1", duracion: 2, sucesora: "C", predecesoras: "" }]).actividades[3]!
        .predecesoras,
    ).toBe("");
  });

  // Each row passes the checks that come before its own, so it reaches exactly the message it
  // expects. The code "a" collides with A because codes are compared without regard to case.
  it.each([
    [{ codigo: " ", duracion: 1 }, "Indique el código de la actividad del fragnet."],
    [{ codigo: "F", duracion: Number.NaN }, "Revise la duración del fragnet F."],
    [{ codigo: "a", duracion: 1 }, "El código a del fragnet ya existe en el cronograma."],
    [{ codigo: "F", duracion: 1, sucesora: "Z" }, "La actividad Z no está en el cronograma."],
    [{ codigo: "F", duracion: 1, sucesora: "R" }, "La actividad R es un resumen: indique una tarea."],
  ])("%o se niega", (actividad, mensaje) => {
    const documento = plan(["A", {}], ["R", { resumen: true }]);
    expect(() => insertarFragnet(documento, [actividad])).toThrow(mensaje);
    // Neither F is in the schedule beforehand; the second one fails because the first has already
    // been added when it is checked.
    expect(() =>
      insertarFragnet(documento, [
        { codigo: "F", duracion: 1 },
        { codigo: "F", duracion: 1 },
      ]),
    ).toThrow("El código F del fragnet ya existe");
  });

  it("dice cuánto se mueve el fin, o que la holgura lo absorbe", () => {
    // A ends on Saturday 9, F takes Monday 11 and Tuesday 12, and C then runs from the 13th to
    // Monday 18, skipping Sunday 17. That gives three calendar days and two working ones.
    expect(impactoFragnet(PLAN, [{ codigo: "F", duracion: 2, sucesora: "C" }]).texto).toBe(
      "Ruta crítica antes: A → C (fin del cronograma 15/03/2024). Con el fragnet F (2 días laborables, antes de C): A → F → C (fin 18/03/2024); el fin se mueve 3 días calendario (2 laborables).",
    );
    // F occupies the 4th to the 8th and B the 9th, so C can still start on the 11th: the five days
    // of slack are used up exactly.
    expect(impactoFragnet(PLAN, [{ codigo: "F", duracion: 5, sucesora: "B" }])).toMatchObject({
      dias: 0,
      texto: expect.stringContaining("el fin no cambia: la holgura absorbe la causal"),
    });
  });
});

describe("la causal de una ampliación", () => {
  const AP = {
    cod: "AP-01",
    causal: "c) Mayores metrados",
    estado: "Aprobada",
    dias_apr: 10,
    f_ini: "2024-03-09",
    criticas: "Z; c, A",
  } as const;
  // The original term of 10 plus the 10 approved days make the current 20. Each call opens its own
  // work record, with the fields given overriding those of AP.
  const abrir = (ampliacion: object) =>
    abrirObra(ctx, {
      proyecto: [{ plazo: 20, plazo_orig: 10 }],
      ampliaciones: [{ ...AP, ...ampliacion }],
    } as Tablas);
  const fila = (ampliacion: object) => abrir(ampliacion).db.listado("ampliaciones")[0]!;
  const comparar = (ampliacion: object, documento: DocumentoGestion | null) => {
    const [sesion, hoy] = [abrir(ampliacion), "2024-06-01"];
    return rutaCriticaPlazo(sesion, hoy, estadoAmpliaciones(sesion, hoy)[0]!, documento);
  };

  // Z is not in the schedule and is skipped, so C is chosen for being written before A, even
  // though A starts earlier.
  it("dura los días laborables del calendario y espera a su fecha", () => {
    // Del sábado 9 al lunes 18 hay dos domingos.
    expect(rutaCriticaAmpliacion(PLAN, fila({}))).toMatchObject({
      fragnet: [{ duracion: 8, sucesora: "C", desde: "2024-03-09" }],
    });
  });

  it.each<[string, object, DocumentoGestion | null, object]>([
    ["sin cronograma", {}, null, { sinCronograma: true }],
    [
      "sin días",
      { dias_apr: null },
      PLAN,
      { error: "La ampliación AP-01 no tiene días (aprobados, del supervisor o solicitados)." },
    ],
    [
      "sin actividades afectadas",
      { criticas: "Z" },
      PLAN,
      { error: expect.stringContaining("Registre en «Actividades críticas afectadas» de AP-01") },
    ],
    [
      "con un código repetido",
      {},
      plan(["A", {}], ["AP-01", {}]),
      { error: "El código AP-01 del fragnet ya existe en el cronograma." },
    ],
  ])("%s se dice", (_, ampliacion, documento, esperado) => {
    // Every problem must come back as a value; a thrown exception would fail the row.
    expect(rutaCriticaAmpliacion(documento, fila(ampliacion))).toMatchObject(esperado);
  });

  it("el plazo se compara sin ella y con ella", () => {
    // The end of the schedule is the 15th on both sides, so five days late against the 10th
    // becomes five days early against the 20th.
    expect(comparar({}, PLAN)).toMatchObject({
      dias: 10,
      origen: "aprobados",
      criticas: [{ codigo: "A" }, { codigo: "C" }],
      antes: { plazo: 10, termino: "2024-03-10", diferencia: 5, atrasadas: [{}, {}] },
      despues: { plazo: 20, termino: "2024-03-20", diferencia: -5, atrasadas: [] },
    });
    // A request still in progress is not part of the current term, so nothing is subtracted: 10
    // before and 10 + 4 = 14 after. With no schedule, the terms are still worked out.
    const enTramite = { estado: "En trámite", dias_apr: null, dias_sol: 4 };
    expect(comparar(enTramite, null)).toMatchObject({
      origen: "solicitados",
      cronograma: false,
      antes: { plazo: 10, finCpm: null },
      despues: { plazo: 14 },
    });
  });
});
