/*
 * Checks what is added on top of the engine's results: warnings for out-of-range coefficients, the
 * state of the period close, the completed list of checks and the settlement's state and rows.
 * Each case builds a partial engine result with resultadoDePrueba, passes it with a small project
 * object to one of the presentation functions, and compares the texts, counts or rows that come
 * back. Many expectations read checks[0], so they also fix the order in which the added checks are
 * listed. Messages are matched partly by fragment and partly in full, so a change of wording can
 * break a case with no change in the calculation.
 */
import type { FilaCalendario, HojaCierre } from "@marevia/engine/tipos";
import { describe, expect, it, test } from "vitest";
import type { ItemControl } from "../../servicios/item-control";
import { resultadoDePrueba } from "../../servicios/resultado-de-prueba";
import { cierreConControles, controlCoeficientes } from "./coeficientes";
import { liquidacionPresentada, nombreCuaderno, revisionPresentada } from "./presentada";

type Partes = NonNullable<Parameters<typeof resultadoDePrueba>[0]>;
const contiene = (texto: string) => expect.stringContaining(texto);
const REAJUSTADA = { reaj: "Sí" };
/**
 * The coefficients are listed by period starting at 1, so conK(1, k) puts k in period 2, the
 * period most cases here examine.
 */
const conK = (...p: (number | string)[]) => ({ reajuste: { k: { p } } });
/**
 * Period 2 is the default, which makes the second entry of each p list the one under examination.
 */
const avisos = (proyecto: object | null, reajuste: object, n: number | null = 2) =>
  controlCoeficientes(proyecto, resultadoDePrueba({ reajuste }), n);

describe("coeficientes fuera de rango", () => {
  // Both limits belong to the range: 0.5 and 2 give no warning, 0.4999 and 2.0001 give one. The 9
  // in period 1 would add a warning if periods other than the requested one were examined. An
  // error value gives none here because it is counted apart from the range.
  it.each([
    [0.5, 0],
    [2, 0],
    [0.4999, 1],
    [2.0001, 1],
    ["#N/A", 0],
  ])("K %s da %d avisos", (k, n) => expect(avisos(REAJUSTADA, { k: { p: [9, k] } })).toHaveLength(n));

  it("cada Ka se examina solo cuando se usa, y los adicionales en su orden", () => {
    // The additional formulas are listed with AD-02 before AD-01 on purpose: the expected warnings
    // keep that order, so sorting them by name would fail the case.
    const reajuste = {
      k: { p: [1, 1] },
      kaDir: 3,
      kaMat: 3,
      kaAv: 0.1,
      imaImoMat: 3,
      formulasAd: [
        { formula: "AD-02", k: { p: [1, 4] } },
        { formula: "AD-01", k: { p: [1, 5.5] } },
      ],
    };
    // ad_mat is 0, so the materials Ka of 3 must give no warning although it is out of range. The
    // Ia/Io of the materials monomial is still expected.
    const adelantos = { ad_dir: 1, ad_mat: 0, ad_av: 1, fecha_ad_av: "2025-01-01", ded_ad: "Sí" };
    expect(avisos({ ...REAJUSTADA, ...adelantos }, reajuste)).toEqual([
      contiene("Ia/Io del monomio de materiales = 3.000, fuera del rango esperado (0.500 a 2.000). Con"),
      contiene("Ka del adelanto directo = 3.000"),
      contiene("Ka del adelanto por avance = 0.100"),
      contiene("adicional AD-02 en el período 2 = 4.000"),
      contiene("adicional AD-01 en el período 2 = 5.500"),
    ]);
    // Turning off ded_av drops the Ka of the advance for progress, from five warnings to four.
    // Without adjustment one warning remains, and without a project there are none.
    expect(avisos({ ...REAJUSTADA, ...adelantos, ded_av: "No" }, reajuste)).toHaveLength(4);
    expect(avisos({ reaj: "No" }, reajuste)).toHaveLength(1);
    expect(avisos(null, reajuste)).toEqual([]);
  });
});

describe("el estado del cierre", () => {
  const LISTO = {
    periodo: 2,
    estado: "LISTO PARA CERRAR",
    listo: true,
    condiciones: [{ condicion: "c", estado: "OK" }],
  };
  // A close that was already unavailable for another reason. It serves to check which of the two
  // reasons ends up in the state.
  const PREVIO = { ...LISTO, listo: false, estado: "NO DISPONIBLE: el siguiente período por cerrar es el 1" };
  const estado = (cierre: object, k: number | string, proyecto = REAJUSTADA) => {
    const r = resultadoDePrueba({ ...conK(1, k), calendario: [{ per: 2, k }] });
    const { condiciones, listo, estado } = cierreConControles(cierre as HojaCierre, proyecto, r);
    // The first condition comes from the fixture, so slice(1) leaves just those that
    // cierreConControles added.
    return [listo, estado, condiciones.slice(1).map(c => c.estado)];
  };
  // An out-of-range K replaces an earlier reason for not closing, whereas a K without a value
  // keeps it. A period already closed gains no condition, even with K at 3.
  it.each<[string, object, number | string, unknown[]]>([
    ["en rango", LISTO, 1, [true, LISTO.estado, ["OK"]]],
    ["fuera de rango", LISTO, 3, [false, contiene("NO DISPONIBLE: K del período 2 = 3.000"), ["Revisar"]]],
    [
      "fuera de rango reemplaza otro motivo",
      PREVIO,
      3,
      [false, contiene("K del período 2 = 3.000"), ["Revisar"]],
    ],
    [
      "sin calcular",
      LISTO,
      "#N/A",
      [false, contiene("NO DISPONIBLE: K del período 2 sin calcular"), ["Revisar"]],
    ],
    ["sin calcular respeta otro motivo", PREVIO, "#N/A", [false, PREVIO.estado, ["Revisar"]]],
    [
      "de un período ya cerrado",
      { ...LISTO, estado: "PERÍODO 2 YA CERRADO" },
      3,
      [true, "PERÍODO 2 YA CERRADO", []],
    ],
  ])("%s", (_, cierre, k, esperado) => expect(estado(cierre, k)).toEqual(esperado));
  it("de una obra sin reajuste queda igual", () =>
    expect(estado(LISTO, 3, { reaj: "No" })).toEqual([true, LISTO.estado, []]));
});

describe("la Revisión completada", () => {
  // With no cut-off period by default, the coefficient and progress checks stay out and the next
  // ones move to the front. The parts given replace whole top-level keys: passing revision
  // discards the default message too.
  const presentar = (
    partes: Partes,
    proyecto: object = {},
    recursos: ItemControl[] = [],
    modificaciones: object[] = [],
  ) =>
    revisionPresentada(
      resultadoDePrueba({
        revision: { checks: [], bloqueos: 0, mensaje: "Sin bloqueos" },
        cierre: { periodo: null },
        ...partes,
      }),
      proyecto,
      modificaciones,
      [],
      [],
      { recursos },
    );
  // Enters through recursos and comes back among the new checks, which gives a blocking finding
  // without preparing the data that would cause one.
  const bloqueo = (texto: string): ItemControl => ({
    comprobacion: texto,
    resultado: 1,
    criterio: "0",
    estado: "Revisar",
    hoja: "Contrato",
    bloquea: "Sí",
  });
  const ABIERTO = { cierre: { periodo: 2, estado: "LISTO PARA CERRAR" } };

  it("cuenta los bloqueos nuevos y nombra el primero si el motor no tenía", () => {
    const fuera = presentar({ ...ABIERTO, ...conK(1, 2.4) }, REAJUSTADA);
    expect([fuera.bloqueos, fuera.mensaje]).toEqual([
      1,
      "Hay 1 comprobación que bloquea el cierre: coeficientes K, Ka o Ia/Io fuera de rango.",
    ]);
    // Seventeen times "palabra " is 136 characters, so the cut at 140 falls inside the next word.
    // That fragment and the space before it are dropped, and the ellipsis follows the last whole
    // word.
    const largo = presentar({}, {}, [
      bloqueo(`${"palabra ".repeat(17)}cortadaaaaaaaaa y más`),
      bloqueo("otra"),
    ]);
    expect([largo.bloqueos, largo.mensaje]).toEqual([
      2,
      `Hay 2 comprobaciones que bloquean el cierre: «${"palabra ".repeat(17).trim()}…».`,
    ]);
    // The engine's 2 and the new one make 3, and then no cause is named.
    const sumados = presentar({ revision: { checks: [], bloqueos: 2 } }, {}, [bloqueo("otra")]);
    expect([sumados.bloqueos, sumados.mensaje]).toEqual([3, "3 comprobaciones bloquean el cierre"]);
    // A count that is an error cannot be added to, so both the count and the engine's message must
    // come through untouched.
    const conError = presentar({ revision: { checks: [], bloqueos: "#N/A", mensaje: "m" } }, {}, [
      bloqueo("otra"),
    ]);
    expect([conError.bloqueos, conError.mensaje]).toEqual(["#N/A", "m"]);
  });

  it("un coeficiente en rango no bloquea, y el de un período cerrado no se examina", () => {
    // K is 1 in both the coefficient list and the calendar, so the check passes. It is still
    // marked as blocking, yet an OK state adds nothing to the count.
    const k = { ...conK(1, 1), calendario: [{ per: 2, k: 1 }] };
    const abierta = presentar({ ...ABIERTO, ...k }, REAJUSTADA);
    expect(abierta.checks[0]).toMatchObject({ estado: "OK", bloquea: "Sí", resultado: 0 });
    expect([abierta.bloqueos, abierta.mensaje]).toEqual([0, "Sin bloqueos"]);
    // For a closed period the coefficient check is absent, so a different check takes the first
    // place.
    const cerrada = presentar({ cierre: { periodo: 2, estado: "PERÍODO 2 YA CERRADO" }, ...k }, REAJUSTADA);
    expect(cerrada.checks[0]!.comprobacion).toContain("Versión de cálculo");
  });

  // Period 1 carries only v, because the accumulated cdpa and cdea are read from the cut-off row
  // while v is added up over the periods.
  const fila = (cdpa: number, cdea: number): Partial<FilaCalendario>[] => [
    { per: 1, v: 60 },
    { per: 2, cdpa, cdea, v: 55.5 },
  ];
  // Exactly 80 is not a delay. Without IGV, v adds up to 60 + 55.5 = 115.5 and the programme is
  // 100 × 1.15 = 115, which gives 100.43; likewise 920 over 1000 × 1.15 gives 80. A programme of 0
  // produces no check.
  it.each<[string, Partial<FilaCalendario>[], object | null]>([
    ["Costo directo", fila(1000, 790), { resultado: 79, estado: "Revisar" }],
    ["Costo directo", fila(1000, 800), { resultado: 80, estado: "OK" }],
    ["Costo directo", fila(0, 800), null],
    ["Valorización sin IGV", fila(100, 50), { resultado: 100.43, estado: "OK" }],
    ["Valorización sin IGV", [{ per: 2, cdpa: 1000, cdea: 800, v: 920 }], { resultado: 80, estado: "OK" }],
  ])("el avance frente al programado, por %s: %o", (base80, calendario, esperado) => {
    // Overheads of 100 and profit of 50 on a direct cost of 1000 give the factor 1.15 used in the
    // rows without IGV.
    const presupuesto = { vigente: { cd: 1000, gg: 100, ut: 50 } };
    const [primera] = presentar({ ...ABIERTO, presupuesto, calendario }, { base80 }).checks;
    if (esperado) expect(primera).toMatchObject({ ...esperado, hoja: "Calendario", criterio: "≥ 80" });
    else expect(primera!.hoja).toBe("Proyecto");
  });

  it("en suma alzada no hay mayores metrados, en ningún estado", () =>
    expect(
      presentar({}, { sistema: "Suma alzada" }, [], [{ tipo: "Mayor metrado", estado: "Borrador" }])
        .checks[0],
    ).toMatchObject({ resultado: 1, estado: "Revisar", hoja: "Modificaciones" }));

  it.each([
    ["Ley 32069", 0],
    ["Privado", 1],
  ])("la retención en garantía con régimen %s se lee como de obra privada solo si lo es", (regimen, n) => {
    // The retention settings are the same in both rows and only the regime changes, so the regime
    // alone must decide whether the check appears.
    const obra = { regimen, ret_modo: "Garantía prorrateada (Ley 32069)", ret: 0.1 };
    const { checks } = presentar({}, { version_calculo: "2", ...obra });
    const suyas = checks.filter(({ comprobacion }) =>
      comprobacion.includes("(retención) en la obra privada"),
    );
    expect(suyas).toHaveLength(n);
  });
});

test("una liquidación con importes sin calcular dice dónde ver lo que falta", () => {
  const { estado } = liquidacionPresentada(resultadoDePrueba({ liquidacion: { estado: "#N/A" } }));
  expect(estado).toMatch(/^Pendiente: .* Revisión/);
});

test("cada cuadro de la liquidación lleva todo lo que suma su total", () => {
  const fila = (clave: string, seccion: string, valor = 0) => ({ clave, seccion, valor, rotulo: clave });
  // 502,311.76 − 497,484.17 − 4,827.60 leaves −0.01, which must appear as its own row before the
  // current contract. The retained adjustment starts in another section and must end after the
  // deductions, under their section.
  const filas = [
    fila("contratoOriginal", "ALCANCE", 497_484.17),
    fila("adicionales", "ALCANCE", 4827.6),
    fila("contratoVigente", "ALCANCE", 502_311.76),
    fila("deducciones", "VALORIZACIONES", 675.98),
    fila("totalConIgv", "VALORIZACIONES"),
    fila("reajusteRetenido", "OBRAS ATRASADAS", 3244.4),
  ];
  const hoja = liquidacionPresentada(resultadoDePrueba({ liquidacion: { estado: "Conciliado", filas } }));
  expect(hoja.filas.map(({ clave, seccion, valor }) => [clave, seccion, valor])).toEqual([
    ["contratoOriginal", "ALCANCE", 497_484.17],
    ["adicionales", "ALCANCE", 4827.6],
    ["redondeo", "ALCANCE", -0.01],
    ["contratoVigente", "ALCANCE", 502_311.76],
    ["deducciones", "VALORIZACIONES", 675.98],
    ["reajusteRetenido", "VALORIZACIONES", 3244.4],
    ["totalConIgv", "VALORIZACIONES", 0],
  ]);
});

test("una liquidación de la versión 1 no se da por conciliada con regularizaciones sin registrar", () => {
  const estado = (calendario: Partial<FilaCalendario>[], valores = {}) =>
    liquidacionPresentada(
      resultadoDePrueba({ liquidacion: { estado: "Conciliado: saldo 0.00", valores }, calendario }),
    ).estado;
  // Period 2 has no rsugp and its flag is 1, so its rsug of 1000 counts. Period 5 contributes its
  // own 234.5. Period 6 has flag 0 and is left out. The total is 1,234.50.
  const pendientes = [
    { per: 2, rsug: 1000, rsugf: 1, rsugp: null },
    { per: 5, rsugp: 234.5 },
    { per: 6, rsug: 9, rsugf: 0 },
  ];
  expect(estado(pendientes)).toBe(
    "Pendiente: hay 2 regularizaciones de reajuste sugeridas (períodos 2, 5; 1,234.50) sin registrar. Regístrelas en una valorización posterior o en la liquidación contractual antes de dar por conciliada la obra.",
  );
  // A negative amount is pending too, and a single one puts the sentence in the singular.
  expect(estado([{ per: 5, rsugp: -3 }])).toContain(
    "hay una regularización de reajuste sugerida (período 5; -3.00)",
  );
  expect(estado([])).toBe("Conciliado: saldo 0.00");
  // The mere presence of regularizacionPendiente, even at 0, makes the function keep the engine's
  // state.
  expect(estado(pendientes, { regularizacionPendiente: 0 })).toBe("Conciliado: saldo 0.00");
});

// A chosen name wins over the regime and is shown in lower case. Without one the regime decides,
// and a null project falls back to "cuaderno de obra".
test.each([
  [{ regimen: "Ley 32069" }, "cuaderno de incidencias"],
  [{ regimen: "Ley 32069", cuaderno_nombre: "Cuaderno de obra" }, "cuaderno de obra"],
  [{ regimen: "Privado" }, "cuaderno de obra"],
  [null, "cuaderno de obra"],
])("con %o se llama %s", (proyecto, nombre) => expect(nombreCuaderno(proyecto)).toBe(nombre));
