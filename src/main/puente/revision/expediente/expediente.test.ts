/*
 * Runs controlesExpediente on small invented projects and compares the rows it returns. The table
 * cases lay their project over EN_ORDEN, which yields no rows by itself, so what appears comes
 * from the fields a case changes or the data it adds. Arrays are compared whole: an extra row or
 * another order of rows fails like a wrong text. hallazgos leaves out the blocking flag, so the
 * test of `recursos` compares full objects instead. The international mode is shared state outside
 * the arguments, and the test that switches it on has to switch it back.
 */
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { expect, test } from "vitest";
import { bloquear, revisar } from "../../../servicios/item-control";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { controlesExpediente } from ".";

/**
 * The helper's parameter is optional, so its type includes undefined; NonNullable removes that and
 * leaves the shape of the overrides.
 */
type Partes = NonNullable<Parameters<typeof resultadoDePrueba>[0]>;
/**
 * Positional: `que` fills the %s of the title, `filas` are the expected rows, `datos` is what was
 * gathered from the project and `partes` changes the engine result. A case that needs only
 * `partes` still has to pass {} for `datos`.
 */
type Caso = [que: string, proyecto: object, filas: unknown[][], datos?: object, partes?: Partes];

/**
 * toEqual accepts this matcher inside the nested arrays, so a case pins one fragment of a message
 * and the rest of the wording stays free.
 */
const contiene = (texto: string) => expect.stringContaining(texto);
/**
 * Each value keeps a check quiet: December 2025 is the last month that expects base 1992, and 0.18
 * is the IGV in force. It has no regimen, so cases about public works must add one.
 */
const EN_ORDEN = { fecha_ppto: "2025-12-31", base_io: "1992", igv: 0.18 };

/**
 * Column order matters, since the expected rows are plain tuples: check, result, criterion, state,
 * sheet. A null project is passed through as is.
 */
const hallazgos = (proyecto: object | null, datos?: object, partes?: Partes) =>
  controlesExpediente(resultadoDePrueba(partes), proyecto, datos).map(
    ({ comprobacion, resultado, criterio, estado, hoja }) => [
      comprobacion,
      resultado,
      criterio,
      estado,
      hoja,
    ],
  );
/**
 * The case is spread last, so its fields win. That is why a missing date is written as
 * `fecha_ppto: null`: leaving the key out would keep the date of EN_ORDEN.
 */
const examinar = (casos: readonly Caso[]) =>
  test.each(casos)("%s", (_, proyecto, filas, datos, partes) =>
    expect(hallazgos({ ...EN_ORDEN, ...proyecto }, datos, partes)).toEqual(filas),
  );

// Calls hallazgos directly because examinar cannot express this case: spreading null over EN_ORDEN
// would give the project in order, not an absent one.
test("sin la fila de la obra no hay comprobaciones", () => expect(hallazgos(null)).toEqual([]));

// ——— Proyecto ———

examinar([
  ["una obra en orden no tiene hallazgos", {}, []],
  [
    "sin fecha del presupuesto, en un régimen privado",
    { fecha_ppto: null, regimen: "Privado" },
    [[contiene("El expediente técnico la exige (según contrato)"), 1, "0", "Revisar", "Proyecto"]],
  ],
  [
    "la base de los índices es la de la fecha del presupuesto",
    { fecha_ppto: "2026-01-15" },
    [
      [
        "La base de los índices (julio 1992 = 100) no es la que corresponde a la fecha del presupuesto (15/01/2026: diciembre 2025 = 100). Los índices base (Io) son los de la fecha del presupuesto (D.S. 011-79-VC, art. 2; RJ 016-2026-INEI)",
        "1992",
        "2025",
        "Revisar",
        "Proyecto",
      ],
    ],
  ],
  [
    "convocada antes de la Ley 32069",
    { regimen: "Ley 32069", fecha_conv: "2025-04-21" },
    [
      [
        contiene("Convocatoria del 21/04/2025, anterior al 22/04/2025"),
        "21/04/2025",
        "≥ 22/04/2025",
        "Revisar",
        "Proyecto",
      ],
    ],
  ],
  ["el primer día de la ley", { regimen: "Ley 32069", fecha_conv: "2025-04-22" }, []],
  [
    "que ya no es de la Ley 30225",
    { regimen: "Ley 30225", fecha_conv: "2025-04-22" },
    [[contiene("desde el 22/04/2025"), "22/04/2025", "< 22/04/2025", "Revisar", "Proyecto"]],
  ],
  [
    "diseño y construcción con las reglas de la Ley 32069",
    { entrega: "Diseño y construcción" },
    [
      [
        contiene("no lo soporta todavía. Los adelantos se calculan"),
        "Diseño y construcción",
        "Solo construcción",
        "Revisar",
        "Proyecto",
      ],
    ],
  ],
  [
    "esquema mixto sin subpresupuestos",
    { sistema: "Esquema mixto" },
    [[contiene("(RLGCP, Anexo I, num. 30). Defínalo"), 1, "0", "Revisar", "Subpresupuestos"]],
  ],
  [
    "otra tasa de IGV",
    { igv: 0.1 },
    [[contiene("IGV de 10 %: la tasa vigente"), 0.1, "18 %", "Revisar", "Proyecto"]],
  ],
  ["IGV 0 con su motivo", { igv: 0, igv_motivo: "No gravado" }, []],
  [
    "un presupuesto sobre el monto viable",
    { monto_viable: 1000, moneda: "USD", regimen: "Ley 30225" },
    [
      [
        "El presupuesto (US$ 1,250.00 con IGV) supera el monto de inversión viable (S/ 1,000.00). Revise la consistencia con la fase de formulación (RLCE 42.3 c)",
        25,
        "≤ 0 %",
        "Revisar",
        "Presupuesto",
      ],
    ],
    {},
    { presupuesto: { estimado: { tot: 1250 } } },
  ],
  [
    "K sobre el costo directo con su monomio de IPC",
    { reaj: "Sí", reaj_base: "Costo directo" },
    [
      [
        contiene("El K se aplica solo al costo directo"),
        "Costo directo",
        "Valorización",
        "Revisar",
        "Proyecto",
      ],
    ],
    { reajusteMonomios: [{ iu: "39", coef: 1 }] },
  ],
  [
    "gastos generales sin desagregar en una obra pública",
    { regimen: "Ley 32069", version_calculo: "2" },
    [
      [
        contiene("Gastos generales como un % único"),
        "Porcentaje",
        "Desagregado",
        "Revisar",
        "Gastos generales",
      ],
    ],
  ],
  [
    "desagregado incompleto, que cambió después del contrato",
    { gg_modo: "Desagregado", gg: 0.1 },
    [
      [
        contiene("Desagregado de gastos generales: Sin desagregado. Complételo"),
        "Sin desagregado",
        "Sin observaciones en Gastos generales",
        "Revisar",
        "Gastos generales",
      ],
      [
        contiene(
          "(12.3400 % del costo directo) cambió después de aprobar el contrato, que conserva 10.0000 %",
        ),
        2.34,
        "0",
        "Informativo",
        "Gastos generales",
      ],
    ],
    {},
    { gastosGenerales: { estado: "Sin desagregado", pct: 0.1234 }, contrato: [{}] },
  ],
]);

test("fuera del Perú no se exige su IGV", () => {
  // The mode must be on before hallazgos runs, because the IGV check asks for it at the moment of
  // the call.
  fijarContextoInternacional({ modoInternacional: true });
  try {
    // Both projects would yield a row in the Peruvian mode: 0.21 differs from the rate in force,
    // and 0 comes without `igv_motivo`.
    expect([hallazgos({ ...EN_ORDEN, igv: 0.21 }), hallazgos({ ...EN_ORDEN, igv: 0 })]).toEqual([[], []]);
  } finally {
    // In `finally` so that a failed expectation does not leave the international mode on for the
    // cases that follow.
    fijarContextoInternacional();
  }
});

// ——— Subpresupuestos y fórmulas ———

const SUBP = {
  activo: true,
  filas: [],
  sinSubp: { n: 0 },
  cuadra: true,
  pieModo: "Pie general",
  pieFalta: null,
  sumaAlternativa: null,
  pieMotor: false,
  sumaPies: false,
};
/**
 * Only the observation varies. The check picks monomials whose text starts with "Revisar" and
 * reports their number, here 2.
 */
const monomioPropuesto = (obs: string) => ({
  monomios: [{ num: 2, iu: "21", coef: 1, indice: { ius: [], obs } }],
});

// Some inputs are there to stay silent. In the formula case, "s1" must pair with "S1" of the
// contract, F3 is not reported because S2 has no contract line, and S3 uses the contract formula.
// In the IPC case, AD-01 has an IU 39 monomial, but its coefficient 0 discards it; F2 has 39 only
// as second index, so it gets both the notice and the averaged-monomial row.
examinar([
  [
    "subpresupuestos observados y partidas sin el suyo",
    {},
    [
      [
        "Subpresupuesto 01: código duplicado",
        "01",
        "Sin observaciones en Subpresupuestos",
        "Revisar",
        "Subpresupuestos",
      ],
      [contiene("2 partidas no tienen subpresupuesto"), 2, "0", "Revisar", "Partidas y APU"],
    ],
    {
      subp: {
        ...SUBP,
        filas: [
          { cod: "01", est: "Revisar: código duplicado" },
          { cod: "02", est: "Aviso: sin partidas" },
        ],
        sinSubp: { n: 2 },
        cuadra: false,
      },
    },
  ],
  [
    "los subpresupuestos no suman el presupuesto",
    {},
    [[contiene("no es el costo directo"), "Diferencia", "0.00", "Revisar", "Subpresupuestos"]],
    { subp: { ...SUBP, cd: 1000, cuadra: false } },
  ],
  ["sin costo directo por falta de un precio", {}, [], { subp: { ...SUBP, cd: null, cuadra: false } }],
  [
    "las tasas de los subpresupuestos son de antes de cambiar el presupuesto",
    { regimen: "Ley 32069", version_calculo: "2" },
    [
      [
        contiene(
          "Los gastos generales de 001 suman 13,413.15 en el presupuesto y 13,901.10 en su desagregado",
        ),
        "13,413.15",
        "13,901.10",
        "Revisar",
        "Subpresupuestos",
      ],
    ],
    {
      subp: { ...SUBP, filas: [{ cod: "001", cd: 49_122.6, est: "OK" }] },
      gastosSubp: [
        { cod: "001", gastos: { total: 13_901.1 }, delPresupuesto: 13_413.15 },
        // El céntimo que reparte el pie.
        { cod: "002", gastos: { total: 9788.04 }, delPresupuesto: 9788.05 },
      ],
    },
  ],
  [
    "el pie redondeado una vez difiere de la suma de los pies",
    {},
    [
      [
        contiene(
          "total 1,000.00). La suma de los pies de cada subpresupuesto (D.S. 011-79-VC, art. 4) da 1,000.01 (diferencia 0.01)",
        ),
        "1,000.00",
        "1,000.01",
        "Revisar",
        "Proyecto",
      ],
    ],
    { subp: { ...SUBP, pieMotor: true, pie: { tot: 1000 }, sumaAlternativa: { tot: 1000.01 } } },
  ],
  [
    "un monomio propuesto con observación",
    {},
    [["Polinómica, monomio 2: falta el IU", 2, "Sin observaciones en Polinómica", "Revisar", "Polinómica"]],
    {},
    { polinomica: monomioPropuesto("Revisar: falta el IU") },
  ],
  [
    "una fórmula de subpresupuesto que Reajuste no tiene",
    { version_calculo: "2", reaj: "Sí" },
    [
      [
        contiene("con la fórmula F2 se reajustan con la fórmula del contrato"),
        "F2",
        "Fórmula registrada",
        "Revisar",
        "Reajuste",
      ],
    ],
    {
      subpresupuestos: [{ cod: "s1", formula: "F2" }, { cod: "S2", formula: "F3" }, { cod: "S3" }],
      contrato: [{ subp: "S1" }, { subp: "S3" }],
    },
    { contrato: [{}] },
  ],
  [
    "el IPC en cada fórmula de Reajuste",
    {},
    [
      [
        contiene("La fórmula del adicional AD-01 de Reajuste no tiene un monomio con el IPC"),
        "Sin IU 39",
        "IU 39",
        "Informativo",
        "Reajuste",
      ],
      [contiene("La fórmula F2 de Reajuste no tiene"), "Sin IU 39", "IU 39", "Informativo", "Reajuste"],
      [
        contiene("Reajuste F2, monomio 4: el monomio de gastos generales"),
        "4",
        "Solo IU 39",
        "Revisar",
        "Reajuste",
      ],
    ],
    {
      reajusteMonomios: [
        { num: 1, iu: "39", coef: 1 },
        { num: 1, iu: "21", coef: 1, formula: "AD-01" },
        { num: 2, iu: "39", coef: 0, formula: "AD-01" },
        { num: 4, iu: "21", iu2: "39", coef: 1, formula: "F2" },
      ],
    },
  ],
]);

// ——— Lo reunido ———

test("lo que hallaron los servicios conserva su bloqueo y dice qué se espera", () => {
  // The three rows cover the three outcomes for the criterion: "OK" with a sheet names that sheet,
  // "OK" without one names the originating screen, and a real criterion such as 0.5 stays, as the
  // string "0.5".
  const recursos = [
    bloquear("t", 3, "OK", "Recursos"),
    revisar("t", 3, "OK", ""),
    revisar("t", 3, 0.5, "Contrato"),
  ];
  // Full objects, because `bloquea` must survive the rewriting of the criterion: "Sí" for the row
  // made with bloquear and "No" for the other two.
  expect(controlesExpediente(resultadoDePrueba(), EN_ORDEN, { recursos })).toEqual([
    {
      comprobacion: "t",
      resultado: 3,
      criterio: "Sin observaciones en Recursos",
      bloquea: "Sí",
      estado: "Revisar",
      hoja: "Recursos",
    },
    {
      comprobacion: "t",
      resultado: 3,
      criterio: "Sin observaciones en la pantalla de origen",
      bloquea: "No",
      estado: "Revisar",
      hoja: "",
    },
    { comprobacion: "t", resultado: 3, criterio: "0.5", bloquea: "No", estado: "Revisar", hoja: "Contrato" },
  ]);
});

test("las partidas que parecen un gasto general se reconocen por palabras completas", () => {
  // Four of the six should match. "Póliza carátula" and "Residentes" contain a listed term but go
  // on with another letter, á and s, so they are not whole words.
  const descripciones = [
    "Aporte a OFICINA CENTRAL",
    "Póliza CAR",
    "Póliza carátula",
    "Residentes",
    "Cartas fianza",
    "Sede central",
  ];
  // The item repeats the index, so the expected text shows which descriptions were found: 00, 01
  // and 04, with 02 and 03 skipped.
  const partidas = descripciones.map((desc, i) => ({
    id: `${i}`,
    ord: i,
    item: `0${i}`,
    desc,
    tipo: "Partida",
  }));
  // The added row repeats a matching description as a "Título" and must not raise the count to 5.
  // With four matches only three are listed, and the ellipsis stands for "Sede central".
  expect(hallazgos(EN_ORDEN, { partidas: [...partidas, { ...partidas[0]!, tipo: "Título" }] })).toEqual([
    [
      "4 partidas parecen un gasto general (00 Aporte a OFICINA CENTRAL; 01 Póliza CAR; 04 Cartas fianza…). Los gastos generales no se incluyen en las partidas del costo directo (RLGCP, Anexo I, num. 33)",
      4,
      "0",
      "Revisar",
      "Partidas y APU",
    ],
  ]);
});
