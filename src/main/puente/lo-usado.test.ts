/*
 * Checks which edits a work still accepts once its first period, March 2024, is closed: what the
 * closed month used is refused, and what it did not use can still be completed or corrected. A
 * case supplies small tables, closes the period and then saves one cell at a time, so half-written
 * rows meet the same checks as finished ones. The case tables name the steps and a fragment of the
 * refusal expected at the last one, or null when it must be accepted. Other tests also read the
 * recalculated result or the closing checks, to see what an accepted correction leaves behind. All
 * of them share one session context, created before the tests and removed after them.
 */
import { rmSync } from "node:fs";
import type { NombreTabla } from "@marevia/shared/catalogo";
import { LISTAS } from "@marevia/shared/catalogo/listas";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import type { ObraSesion } from "../db/sesion";
import { controlesCierres } from "../servicios/cierre/huellas-cierre";
import { abrirObra, type Tablas } from "./obra-de-prueba";
import { PuenteMotor } from "./puente";

/**
 * Filled in beforeAll, while describe bodies run earlier, when tests are collected. It can
 * therefore be read only from inside a test, which is why the case tables carry plain data and the
 * work is opened later.
 */
let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

/** Marzo, cerrado con lo que la obra tenía entonces. */
function conMarzoCerrado(tablas: Tablas = {}): { sesion: ObraSesion; motor: PuenteMotor } {
  const sesion = abrirObra(ctx, tablas);
  // The fixed date keeps any result that depends on the current day the same on every run.
  const motor = new PuenteMotor(
    sesion,
    () => {},
    () => "2024-04-05",
  );
  const hecho = motor.cerrarPeriodo({ usuario: "Ana", fecha: "2024-04-05" });
  // Comparing with an empty string makes a failed close print its own explanation in the test
  // output, where checking ok would just say false.
  expect(hecho.ok ? "" : hecho.detalle || hecho.mensaje).toBe("");
  return { sesion, motor };
}

/** Una celda, la fila entera que se borra o el último paso que se deshace. */
type Paso = readonly [campo: string, valor: string | number | null] | "borrar" | "deshacer";

/** Como en la hoja: cada celda se guarda sola. Devuelve la fila y por qué no se admitió el último paso. */
function teclear(sesion: ObraSesion, tabla: NombreTabla, id: string | null, pasos: readonly Paso[]) {
  // Null means the row does not exist yet. The first save then goes without an id, and the id it
  // returns is used for the following cells, so they all land in one row.
  let fila = id;
  let rechazo: string | null = null;
  for (const paso of pasos) {
    // Any step but the last must be accepted. It stands outside the try so that the catch below
    // cannot take a failed assertion for a refusal.
    expect(rechazo).toBeNull();
    try {
      if (paso === "borrar") sesion.borrarFilas(tabla, [fila!]);
      else if (paso === "deshacer") rechazo = sesion.deshacerRehacer("deshacer")?.bloqueados[0] ?? null;
      else fila = sesion.guardarFilas(tabla, [{ ...(fila && { id: fila }), [paso[0]]: paso[1] }]).ids[0]!;
    } catch (error) {
      // Saving and deleting refuse by throwing, while undo reports its refusal in bloqueados; both
      // end up in the same variable.
      rechazo = (error as Error).message;
    }
  }
  return { fila: fila!, rechazo };
}

/**
 * The order of the keys is the order of typing, so in the cases below moving a key changes what is
 * being tested.
 */
const celdas = (campos: Record<string, string | number | null>): Paso[] => Object.entries(campos);

/**
 * A null row means the steps create one, and a null refusal means the last step must be accepted.
 */
type Caso = [que: string, tabla: NombreTabla, fila: string | null, pasos: Paso[], rechazo: string | null];

/**
 * Closes March again inside each test, so the edits of one case are not carried into the next. The
 * refusal is matched by fragment, not by the whole message.
 */
function probar(tablas: Tablas, casos: Caso[]): void {
  it.each(casos)("%s", (_, tabla, fila, pasos, esperado) => {
    const { rechazo } = teclear(conMarzoCerrado(tablas).sesion, tabla, fila, pasos);
    if (esperado === null) expect(rechazo).toBeNull();
    else expect(rechazo).toContain(esperado);
  });
}

/**
 * With the bases 200 and 100 and weights 0.6 and 0.4 used further down, these values close March
 * with K = 0.6 × 210/200 + 0.4 × 102/100 = 0.63 + 0.408 = 1.038.
 */
const INDICES = [
  { id: "i1", num: 1, per: 1, valor: 210 },
  { id: "i2", num: 2, per: 1, valor: 102 },
];

describe("índices", () => {
  const FIJO = "está cerrado con índices definitivos";
  // Called with no argument, it leaves the type table empty, so the month closes without saying
  // whether its indices are final. With one, it stores row t1 for period 1.
  const conTipo = (tipo?: "Definitivo" | "Provisional"): Tablas => ({
    reajuste_indice: INDICES,
    reajuste_tipo: tipo ? [{ id: "t1", per: 1, tipo }] : [],
  });
  // Closing without a type leaves everything open: the value, the type, undoing the type, and
  // going back to provisional after having chosen final.
  describe("de un mes que cerró sin tipo", () =>
    probar(conTipo(), [
      ["reciben su valor definitivo", "reajuste_indice", "i1", [["valor", 215]], null],
      ["el tipo se elige después", "reajuste_tipo", null, celdas({ per: 1, tipo: "Definitivo" }), null],
      [
        "y se puede deshacer",
        "reajuste_tipo",
        null,
        [...celdas({ per: 1, tipo: "Definitivo" }), "deshacer"],
        null,
      ],
      [
        "o volver a provisional para escribir el valor",
        "reajuste_tipo",
        null,
        celdas({ per: 1, tipo: "Definitivo" }).concat([["tipo", "Provisional"]]),
        null,
      ],
    ]));
  // The closed K must stay at 1.038 even though the index changed. The difference goes to rsugp
  // instead: 3002.64 × (1.053 - 1.038) = 45.0396, rounded to 45.04.
  it("y la diferencia queda por regularizar", () => {
    const { sesion, motor } = conMarzoCerrado(conTipo());
    teclear(sesion, "reajuste_indice", "i1", [["valor", 215]]);
    // K pasa de 1.038 a 0.6 × 215/200 + 0.4 × 102/100 = 1.053, sobre 3002.64.
    expect(motor.resultado().calendario[0]).toMatchObject({ k: 1.038, rsugp: 45.04 });
  });
  // The last case saves the value the row already holds and must pass: the lock is against a
  // change, not against the act of saving.
  describe("de un mes que cerró con los definitivos", () =>
    probar(conTipo("Definitivo"), [
      ["no cambian", "reajuste_indice", "i1", [["valor", 9]], FIJO],
      ["ni se borran", "reajuste_indice", "i1", ["borrar"], FIJO],
      ["ni su tipo", "reajuste_tipo", "t1", [["tipo", "Provisional"]], FIJO],
      ["pegar el que ya tienen no es cambiarlo", "reajuste_tipo", "t1", [["tipo", "Definitivo"]], null],
    ]));
});

// The coefficient took part in the closed K and is refused. The iam of the same row did not, so it
// can be written; its second step shows that a mistyped 1191 is not locked in by having been saved
// once.
describe("la fórmula", () =>
  probar(
    {
      reajuste_monomio: [
        { id: "m1", num: 1, elem: "Mano de obra", iu: "47", coef: 0.6, io: 200 },
        { id: "m2", num: 2, elem: "IPC", iu: "39", coef: 0.4, io: 100 },
      ],
    },
    [
      ["un coeficiente", "reajuste_monomio", "m1", [["coef", 0.5]], "la fórmula polinómica"],
      [
        "el índice de un adelanto que aún no se amortiza se corrige",
        "reajuste_monomio",
        "m1",
        [
          ["iam", 1191],
          ["iam", 119.1],
        ],
        null,
      ],
    ],
  ));

describe("el adelanto para materiales", () => {
  // The extra fields are spread last. Advance a1 gets its monomial and index through them, while
  // a2 leaves both blank, and the cases below depend on that contrast.
  const adelanto = (id: string, fecha: string, mas = {}) => ({
    id,
    tipo: "Materiales" as const,
    fecha,
    monto: 1000,
    ...mas,
  });
  // The two advances of 1000 make up the 2000 in the project row. One is dated before March and
  // the other inside it, so both were already delivered when the period closed.
  const obra: Tablas = {
    proyecto: [
      {
        ...{ ad_mat: 2000, fecha_ad_mat: "2024-03-01", mono_mat: 2, amort: "Proporcional", ded_ad: "Sí" },
        amort_mat: "Material utilizado (D.S. 022-80-VC)" as never,
      },
    ],
    reajuste_monomio: [
      { num: 1, elem: "Mano de obra", iu: "47", coef: 0.9, io: 200 },
      { num: 2, elem: "IPC", iu: "39", coef: 0.1, io: 100, iam: 101 },
    ],
    // El primero se pagó antes de empezar la obra.
    adelantos: [adelanto("a1", "2024-02-20", { mono: 2, iam: 101 }), adelanto("a2", "2024-03-20")],
  };
  // Amounts are locked for both advances, but the index just for a1, the one amortized in March;
  // a2 can still receive its own. A new row dated in March is refused once it has an amount.
  // Without one the date is accepted, which lets the last case move it to April before typing the
  // 5.
  probar(obra, [
    [
      "el monto de uno entregado",
      "adelantos",
      "a1",
      [["monto", 9]],
      "El período 1 está cerrado: el adelanto",
    ],
    [
      "ni el de uno pagado en el mes",
      "adelantos",
      "a2",
      [["monto", 9]],
      "El período 1 está cerrado: el adelanto",
    ],
    ["ni se borra", "adelantos", "a1", ["borrar"], "El período 1 está cerrado: el adelanto"],
    [
      "el índice con que se amortizó",
      "adelantos",
      "a1",
      [["iam", 9]],
      "El período 1 está cerrado: el adelanto",
    ],
    [
      "el monomio y el índice del que espera su turno",
      "adelantos",
      "a2",
      celdas({ mono: 2, iam: 1191 }).concat([["iam", 119.1]]),
      null,
    ],
    [
      "uno nuevo de un mes cerrado",
      "adelantos",
      null,
      celdas({ tipo: "Materiales", fecha: "2024-03-09", monto: 5 }),
      "El período 1 está cerrado: el adelanto",
    ],
    [
      "escribiéndose, cambia de fecha",
      "adelantos",
      null,
      celdas({ tipo: "Materiales", numero: "3", fecha: "2024-03-09" }).concat(
        celdas({ fecha: "2024-04-09", monto: 5 }),
      ),
      null,
    ],
  ]);

  // Filling in a2 and the iad of a monomial touches nothing March used, so the closing checks must
  // come back empty, with no report of a changed formula.
  it("completar lo que el mes no usó no pasa por un cambio de la fórmula", () => {
    const { sesion, motor } = conMarzoCerrado(obra);
    teclear(sesion, "adelantos", "a2", celdas({ mono: 2, iam: 119.1 }));
    // The monomials were declared without an id, so it is read back from the database.
    const [monomio] = sesion.db.listado("reajuste_monomio");
    teclear(sesion, "reajuste_monomio", monomio!.id, [["iad", 205]]);
    expect(controlesCierres(sesion, motor.resultado())).toEqual([]);
  });

  // A provisional index may be replaced but not emptied, since March was amortized with it. The
  // amounts come from 303.27 × (102/101 - 1) = 3.00 and 303.27 × (102/99 - 1) = 9.19, and the
  // difference 3.00 - 9.19 gives the -6.19 expected in rsugp.
  it("el índice provisional con que se amortizó se corrige, no se borra, y su diferencia se regulariza", () => {
    const { sesion, motor } = conMarzoCerrado({ ...obra, reajuste_tipo: [{ per: 1, tipo: "Provisional" }] });
    expect(teclear(sesion, "adelantos", "a1", [["iam", null]]).rechazo).toContain(
      "El período 1 está cerrado",
    );
    expect(teclear(sesion, "adelantos", "a1", [["iam", 99]]).rechazo).toBeNull();
    // Los 303.27 amortizados, con 102: de 3.00 (sobre 101) a 9.19 (sobre 99).
    expect(motor.resultado().calendario[0]!.rsugp).toBeCloseTo(-6.19);
    // Correcting a provisional index is an expected step, so it must not show up as a discrepancy
    // with the closed period.
    expect(controlesCierres(sesion, motor.resultado())).toEqual([]);
  });
});

describe("las modificaciones del contrato", () => {
  const partida = (cod: string, cbase: number, origen: "Base" | "Adicional", doc: string) => ({
    ...{ id: cod, item: `01.${cod}`, cod, desc: `Partida ${cod}`, und: "m3", cbase, pu: 50, origen, doc },
    ...{ fecha: "2024-02-10", estado: "Aprobado" as const },
  });
  // The id doubles as the visible number, so rows added by the tests use "3" and "4" to stay clear
  // of these two.
  const modificacion = (id: string, tipo: string, par: string, cant: number, doc: string) => ({
    ...{ id, num: id, tipo, par, cant, doc, fecha: "2024-03-05", estado: "Aprobado" },
  });
  // Item A starts at 100 and grows by 20; item X starts at 0 and owes its 30 entirely to AD-01.
  // March values 25 of each, so both documents are in use at the close, and X cannot drop below
  // 25.
  const obra = {
    contrato: [partida("A", 100, "Base", "Contrato 015"), partida("X", 0, "Adicional", "AD-01")],
    modificaciones: [
      modificacion("1", "Mayor metrado", "A", 20, "MM-01"),
      modificacion("2", "Adicional", "X", 30, "AD-01"),
    ],
    modif_docs: [
      { id: "mm", cod: "MM-01", tipo: "Mayor metrado", estado: "Aprobado" },
      { id: "ad", cod: "AD-01", tipo: "Adicional", estado: "Aprobado", gg_monto: 40 },
    ],
    programa: [
      { par: "A", ini: 1, dur: 3 },
      { par: "X", ini: 1, dur: 3 },
    ],
    avances: ["A", "X"].map(par => ({
      ...{ ref: `AV-${par}`, fecha: "2024-03-20", par, cant: 25, estado: "Aprobado", doc: "Planilla" },
    })),
  } as Tablas;
  const nueva = { num: "3", tipo: "Mayor metrado", par: "A", cant: 100, doc: "MM-02" };
  // The state is typed last on purpose: by then the quantity and date are in place. The case that
  // approves with neither must be refused.
  const APROBADA = celdas({ ...nueva, fecha: "2024-04-10", estado: "Aprobado" });
  const VALORIZADO = "está aprobado y sus partidas se valorizaron en períodos cerrados";
  // The first three cases touch documents March relied on. The others use MM-02, which it did not,
  // so an approved row can still be corrected, returned to draft or deleted.
  probar(obra, [
    ["la cantidad de lo que ya entró", "modificaciones", "1", [["cant", 200]], VALORIZADO],
    ["ni vuelve a borrador", "modif_docs", "mm", [["estado", "Borrador"]], VALORIZADO],
    ["ni su GG propio", "modif_docs", "ad", [["gg_monto", 400]], VALORIZADO],
    ["el metrado de más que se aprobó después", "modificaciones", null, [...APROBADA, ["cant", 10]], null],
    ["vuelve a borrador", "modificaciones", null, [...APROBADA, ["estado", "Borrador"]], null],
    ["o se borra", "modificaciones", null, [...APROBADA, "borrar"], null],
    [
      "no se aprueba sin su fecha ni su cantidad",
      "modificaciones",
      null,
      celdas({ ...nueva, cant: null, estado: "Aprobado" }),
      "La modificación 3 no puede estar aprobada sin la cantidad y la fecha",
    ],
    [
      "un borrador corrige el número de documento",
      "modificaciones",
      null,
      [...celdas({ ...nueva, estado: "Borrador", doc: "MM-01" }), ["doc", "MM-02"]],
      null,
    ],
  ]);

  // Typing the document's state must not fail because its row is still a draft. Afterwards the row
  // can be approved, and its quantity can still go from 100 to 10.
  it("el documento se aprueba antes que sus filas", () => {
    const { sesion } = conMarzoCerrado(obra);
    const { fila } = teclear(
      sesion,
      "modificaciones",
      null,
      celdas({ ...nueva, fecha: "2024-04-10", estado: "Borrador" }),
    );
    expect(
      teclear(sesion, "modif_docs", null, celdas({ cod: "MM-02", estado: "Aprobado" })).rechazo,
    ).toBeNull();
    expect(
      teclear(sesion, "modificaciones", fila, [
        ["estado", "Aprobado"],
        ["cant", 10],
      ]).rechazo,
    ).toBeNull();
  });

  // Both runs end with X at the 25 already valued. With an own GG of 40 no quantity change gets
  // through, so 30 needs a deduction of 5. With 0, the change to 28 is accepted and a deduction of
  // 3 is enough.
  it.each([
    // Con menos cantidad, lo ejecutado se llevaría todo el GG del documento.
    [40, ["con su GG propio", "con su GG propio", "con su GG propio"], 5],
    [0, ["el contrato tendría menos de lo valorizado", "ya no aumenta", null], 3],
  ])(
    "de un documento anulado se queda lo que se valorizó: con GG propio de %d",
    (gg_monto, rechazos, cant) => {
      const [mm, ad] = obra.modif_docs!;
      // Copies the document instead of editing it, because obra is shared with the other tests of
      // this block.
      const { sesion, motor } = conMarzoCerrado({ ...obra, modif_docs: [mm!, { ...ad, gg_monto }] });
      // A function, not a value: it recalculates on each call, so the same check can be made
      // before and after the deduction.
      const avisos = () =>
        controlesCierres(sesion, motor.resultado()).filter(({ comprobacion }) =>
          comprobacion.includes("está anulado"),
        );
      sesion.guardarFilas("modif_docs", [{ id: "ad", estado: "Anulado", motivo_anula: "Laudo" }]);
      // Voiding the document brings up one warning, because X still holds more than what was
      // valued.
      expect(avisos()).toHaveLength(1);
      const pasos: Paso[] = [
        ["estado", "Borrador"],
        ["cant", 300],
        ["cant", 28],
      ];
      // Each step goes in its own call, since teclear would fail the test if a step followed a
      // refusal. A null in the list stays null and means the step was accepted.
      expect(pasos.map(paso => teclear(sesion, "modificaciones", "2", [paso]).rechazo)).toEqual(
        rechazos.map(motivo => motivo && expect.stringContaining(motivo)),
      );
      // Refused in both runs, so an own GG of 0 cannot be raised either once the document is void.
      expect(teclear(sesion, "modif_docs", "ad", [["gg_monto", 400]]).rechazo).toContain("con su GG propio");
      const deductivo = {
        num: "4",
        tipo: "Deductivo",
        par: "X",
        cant,
        doc: "RD-01",
        fecha: "2024-04-10",
        estado: "Aprobado",
      };
      // A separate deduction is the accepted way down to 25; with nothing left above the valued
      // quantity, the warning must disappear.
      expect(teclear(sesion, "modificaciones", null, celdas(deductivo)).rechazo).toBeNull();
      expect(avisos()).toEqual([]);
    },
  );
});

describe("una fila que se escribe celda por celda", () => {
  const penalidad = { tipo: "Otra penalidad", supuesto: "Cuaderno", per: 1 };
  // The amount goes last, so the document is already there when the row becomes complete. Without
  // that order the save of the amount would be refused.
  const EN_ORDEN = celdas({ ...penalidad, doc: "Carta 8", monto: 1000 });
  // The document is demanded once period and amount are both present, whichever was typed last;
  // the two refused cases differ in exactly that. Before then the row is a draft that can be
  // deleted or undone, while p1 was complete at the close and can be neither changed nor deleted.
  probar({ penalidades: [{ id: "p1", ...penalidad, monto: 50, doc: "Carta 1" }] as Tablas["penalidades"] }, [
    ["la penalidad que entró en el mes", "penalidades", "p1", [["monto", 60]], "entró en su valorización"],
    ["no se borra", "penalidades", "p1", ["borrar"], "entró en su valorización"],
    [
      "una nueva pide su documento al completarse",
      "penalidades",
      null,
      celdas({ ...penalidad, monto: 1000 }),
      "Complete «Documento»",
    ],
    [
      "también si el monto va primero",
      "penalidades",
      null,
      celdas({ monto: 1000, per: 1 }),
      "Complete «Documento»",
    ],
    ["con él se registra, se corrige", "penalidades", null, [...EN_ORDEN, ["monto", 100]], null],
    ["y se borra", "penalidades", null, [...EN_ORDEN, "borrar"], null],
    ["a medias, se borra", "penalidades", null, [...celdas(penalidad), "borrar"], null],
    ["o se deshace", "penalidades", null, [...celdas(penalidad), "deshacer"], null],
    [
      "una partida nueva es de un adicional",
      "contrato",
      null,
      celdas({
        item: "03",
        cod: "Z",
        desc: "Cerco",
        und: "m",
        pu: 10,
        doc: "AD-02",
        fecha: "2024-04-10",
        estado: "Aprobado",
      }),
      null,
    ],
    [
      "y no pasa al contrato original",
      "contrato",
      null,
      celdas({ item: "03", origen: "Base" }),
      "es del contrato original",
    ],
  ]);

  // Five cells are saved one by one, yet the log must hold a single entry, going from empty to the
  // final 1000, and not one for every cell.
  it("quien la aprueba y el Registro esperan a que esté completa", () => {
    const { sesion } = conMarzoCerrado();
    const { fila } = teclear(sesion, "penalidades", null, EN_ORDEN);
    expect(sesion.db.obtener("penalidades", fila)?.aprob_rol).toBe("Propietario");
    const notas = sesion.db.listado("registro").filter(({ tabla }) => tabla === "penalidades");
    expect(notas.map(({ accion, antes, despues }) => [accion, antes, despues])).toEqual([
      ["Penalidad registrada", "(vacío)", "1000"],
    ]);
  });
});

// The March factor is locked because the closed K used it, but its factor_mo was blank and can be
// filled and then corrected. A malformed month such as "2024-5" is accepted while typing, so that
// it can be fixed or the row deleted.
describe("los factores del INEI", () =>
  probar(
    {
      proyecto: [{ reaj_tipo: "Factores INEI de edificación", inei_area: 1 }],
      factores_inei: [
        { id: "f2", mes: "2024-02", factor: 1.01 },
        { id: "f3", mes: "2024-03", factor: 1.02 },
      ],
    },
    [
      [
        "uno que entró en el K",
        "factores_inei",
        "f3",
        [["factor", 2]],
        "El factor del INEI de 03/2024 ya entra",
      ],
      [
        "su mano de obra, que faltaba, se corrige",
        "factores_inei",
        "f3",
        [
          ["factor_mo", 102],
          ["factor_mo", 1.02],
        ],
        null,
      ],
      [
        "un mes mal escrito se corrige",
        "factores_inei",
        null,
        celdas({ mes: "2024-5", factor: 1.03 }).concat([["mes", "2024-05"]]),
        null,
      ],
      ["o se borra", "factores_inei", null, [...celdas({ mes: "2024-5", factor: 1.03 }), "borrar"], null],
    ],
  ));

describe("el proyecto", () => {
  // Wraps the fields as the single project row; the cast lets a case set any field without
  // spelling out its type.
  const con = (campos: Record<string, unknown>) => ({ proyecto: [campos] }) as Tablas;
  const DOCUMENTO = "solo se cambia con su documento";
  // Every field gets a wrong value and then the right one. The second step is what matters: a
  // field completed after the close must not lock at its first value. The list fields take their
  // options from LISTAS, so both values are valid choices.
  describe("lo que la Revisión pide completar", () =>
    probar(
      con({ fecha_ppto: null }),
      (
        [
          ["fecha_ppto", "2024-01-15", "2024-01-16"],
          ["contrato_fecha", "2024-02-10", "2024-02-11"],
          ["plazo_orig", 90, 92],
          ["fecha_culminacion", "2024-03-28", "2024-03-29"],
          ["sup_costo_diario", 1191, 119.1],
          ["tasa_interes", 0.2, 0.02],
          ["int_factores", "2024-01-01=1.10", "2024-01-01=1.01"],
          ["pen_priv_tipo", "S/ por día", "Por mil del monto por día"],
          ["pen_priv_valor", 100, 10],
          ["pen_priv_tope", 0.1, 0.05],
          ["inei_tipo", LISTAS.ineiTipo[0], LISTAS.ineiTipo[1]],
          ["area_iu", LISTAS.areaIu[0], LISTAS.areaIu[1]],
          ["mono_mat", 1, 2],
          ["cuantia", 1000, 10000],
          ["tipo_cambio", 3.7, 3.75],
        ] as const
      ).map(
        ([campo, mal, bien]): Caso => [
          `${campo} se escribe y se corrige`,
          "proyecto",
          "proyecto",
          [
            [campo, mal],
            [campo, bien],
          ],
          null,
        ],
      ),
    ));
  // Here the fields have values at the close, so changing them needs a document: sup_costo_diario,
  // free to correct above, is refused once it closed with 100. The end date has its own rule:
  // moving it from May to 28 March would put it inside the closed period.
  describe("los términos del contrato", () =>
    probar(
      con({ sup_costo_diario: 100, fecha_culminacion: "2024-05-31" }),
      (
        [
          ["gg", 0.2, DOCUMENTO],
          ["ad_dir", 100, DOCUMENTO],
          ["ret_tope", 100, DOCUMENTO],
          ["sup_costo_diario", 200, DOCUMENTO],
          ["fecha_culminacion", "2024-03-28", "La fecha de culminación cae en el período 1"],
        ] as const
      ).map(([campo, valor, rechazo]): Caso => [campo, "proyecto", "proyecto", [[campo, valor]], rechazo]),
    ));
});
