/*
 * Checks the logic behind importing a plan without drawing any interface: totals and units of each
 * assignment, how a previously imported plan is recognised, and the decisions and wording shown
 * before writing. Fixtures are built by small helpers that take a base object and override the
 * fields a case needs. The first block follows rows from filasDelPlano through suggestions and
 * copies to the request, the second feeds remembered names and paths to revisionInicial, and the
 * third passes casillas through decisionesDe to the confirmation text.
 */
import type { SugerenciaPlano } from "@marevia/shared/metrados/planos-ia";
import { describe, expect, it } from "vitest";
import {
  type Asignacion,
  aceptarSugerencia,
  conCambio,
  conCopia,
  concordancia,
  filasDelPlano,
  type GrupoPlano,
  pedido,
  primerProblema,
  totalDe,
  unidadDe,
} from "./asignaciones";
import {
  casillasIniciales,
  decisionesDe,
  faltaDecidir,
  type PreviaPlano,
  textoConfirmacionImportar,
} from "./confirmacion";
import {
  type ImportacionAnterior,
  notaRevision,
  opcionesIdentidad,
  opcionesRevision,
  revisionInicial,
  valorRevision,
} from "./revision";

/**
 * Base group whose four totals differ, so a case that read the wrong measure would give another
 * number. Its sugerida, «longitud», becomes the medida of the blank row.
 */
const grupo = (clave: string, resto: Partial<GrupoPlano> = {}): GrupoPlano => ({
  clave,
  titulo: clave,
  detalle: "",
  medidas: ["longitud", "area", "acero", "cantidad"],
  sugerida: "longitud",
  n: 2,
  totales: { longitud: 10, area: 30, acero: 5.6, cantidad: 2 },
  muestra: [],
  ...resto,
});
/**
 * «vanos» has just an area, 4, which is what the cases below discount from the 30 of «muros».
 */
const GRUPOS = new Map([grupo("muros"), grupo("vanos", { totales: { area: 4 } })].map(g => [g.clave, g]));
/**
 * Each partida uses its unit as its code, so par: "m2" in a case also states the unit it expects.
 */
const PARTIDAS = new Map(
  ["m", "m2", "Glb", "pto"].map(und => [und, { cod: und, desc: `Partida en ${und}`, und }]),
);
/**
 * Taken from filasDelPlano with no earlier rows, so the tests start from the same blank row the
 * code produces, with key «muros#0».
 */
const [EN_BLANCO] = filasDelPlano({ grupos: [grupo("muros")] }, []);
/**
 * An assigned row that has no problem by itself: 10 m of longitud for a partida in m.
 */
const fila = (resto: Partial<Asignacion>): Asignacion => ({
  ...EN_BLANCO!,
  incluir: true,
  par: "m",
  ...resto,
});

describe("asignaciones", () => {
  // A lone f2 counts as the first factor: 10 × 0.25 = 2.5 m2. With both factors, 10 × 0.15 × 0.25
  // × 2 = 0.75 m3. A zero factor is ignored in the total. Openings are multiplied by veces too, 30
  // × 2 − 4 × 2 = 52, but are not discounted once a factor turns the area into m3. Steel with a
  // factor starts from the length: 10 × 2 = 20 kg.
  it.each([
    [{}, 10, "m"],
    [{ f2: "0,25" }, 2.5, "m2"],
    [{ f1: "0.15", f2: "0.25", veces: "2" }, 0.75, "m3"],
    [{ f1: "0" }, 10, "m"],
    [{ medida: "area", veces: "2", vanos: "vanos" }, 52, "m2"],
    [{ medida: "area", f1: "0.1", vanos: "vanos" }, 3, "m3"],
    [{ medida: "acero" }, 5.6, "kg"],
    [{ medida: "acero", f1: "2" }, 20, "kg"],
  ] as [Partial<Asignacion>, number, string][])("%j da %s %s", (resto, total, unidad) => {
    // Compared with a tolerance because products such as 10 × 0.15 × 0.25 × 2 are floating point.
    expect(totalDe(fila(resto), GRUPOS)).toBeCloseTo(total, 10);
    expect(unidadDe(fila(resto))).toBe(unidad);
  });

  // Zero is rejected here although totalDe treats it as absent. The second case shows that a
  // factor is checked even when its medida does not use it, and the last fails because the 0.1
  // factor makes the unit m3.
  it.each([
    [{ veces: "0" }, "muros: Veces debe ser un número mayor que cero (o quedar vacío)."],
    [{ medida: "cantidad", f1: "abc" }, "muros: Factor debe ser"],
    [{ par: "Glb" }, "la partida Glb es global"],
    [{ medida: "area", f1: "0.1", vanos: "vanos" }, "descontar vanos solo se aplica a un área (m²)."],
  ] as [Partial<Asignacion>, string][])("%j no se importa", (resto, motivo) => {
    // A valid row goes first, so the search has to move past it to reach the faulty one.
    expect(primerProblema([fila({}), fila(resto)], PARTIDAS, GRUPOS)).toContain(motivo);
    // The same faulty row without incluir is not assigned, so it blocks nothing.
    expect(primerProblema([fila({ ...resto, incluir: false })], PARTIDAS, GRUPOS)).toBeNull();
  });

  it("un punto se cuenta como una unidad, y una partida borrada no concuerda con nada", () => {
    expect(concordancia(fila({ medida: "cantidad", par: "pto" }), PARTIDAS)).toBe("igual");
    // A code that is no longer in the map has no unit to match, and the result is «distinta»
    // rather than an exception.
    expect(concordancia(fila({ par: "borrada" }), PARTIDAS)).toBe("distinta");
  });

  it("pide solo lo que su medida lleva", () => {
    // Values a row may still hold from an earlier medida; with «cantidad» none of them may reach
    // the request.
    const conTodo = { f1: "2", f2: "3", vanos: "vanos", bruta: true };
    expect(pedido(fila({ medida: "cantidad", ...conTodo }))).toMatchObject({
      f1: null,
      f2: null,
      vanos: null,
      bruta: false,
    });
    // bruta survives here because the unit is m2 and no openings are discounted. An empty veces
    // travels as null, not as 1.
    expect(pedido(fila({ medida: "area", bruta: true }))).toMatchObject({ bruta: true, veces: null });
  });

  it("una sugerencia ocupa la fila en blanco de su grupo y no toca lo que ya estaba asignado", () => {
    // The 2.5 factor matters: it turns the length into m2, the unit of the chosen partida.
    const sugerencia: SugerenciaPlano = {
      clave: "muros",
      par: "m2",
      medida: "longitud",
      agrupar: false,
      motivo: "Son muros",
      f1: 2.5,
      fuente_factores: { f1: "h=2.50" },
      faltantes: [],
    };
    // The blank row is free, with no par and not included, so the suggestion takes its place and
    // its key and «ia:1» goes unused.
    const [aceptada, ...otras] = aceptarSugerencia([EN_BLANCO!], sugerencia, "ia:1");
    expect([aceptada, otras]).toMatchObject([
      { key: EN_BLANCO!.key, par: "m2", f1: "2.5", incluir: true },
      [],
    ]);
    // Accepting the same clave and par again changes nothing, so a repeated click does not
    // duplicate the row.
    expect(aceptarSugerencia([aceptada!], sugerencia, "ia:2")).toEqual([aceptada]);
    // The row already has a partida, so it is left alone and the suggestion is appended with the
    // key it was given.
    expect(aceptarSugerencia([fila({})], sugerencia, "ia:3")).toMatchObject([{ par: "m" }, { key: "ia:3" }]);
    // Without the factor the unit drops back to m against a partida in m2. Since the row still has
    // its iaMotivo, primerProblema asks to complete it instead of leaving it as a plain unit
    // mismatch.
    const incompleta = conCambio(aceptada!, { f1: "" });
    expect(incompleta.iaEditada).toBe(true);
    expect(primerProblema([incompleta], PARTIDAS, GRUPOS)).toMatch(/complete la medida/);
  });

  it("otra versión del plano conserva lo asignado, salvo los vanos que ya no están", () => {
    // The first row inherits the key of EN_BLANCO, so that is the one copied; the copy comes right
    // after it with no partida.
    const antes = conCopia(
      [fila({ medida: "area", vanos: "ventanas" }), fila({ key: "x", clave: "techo" })],
      EN_BLANCO!.key,
    );
    // The new version lacks «techo» and «ventanas», adds «nuevo», and no longer offers area for
    // «muros». So one row is dropped, one blank row appears, and both «muros» rows fall back to
    // longitud.
    const grupos = [grupo("nuevo"), grupo("muros", { medidas: ["longitud"] })];
    const filas = filasDelPlano({ grupos }, antes);
    expect(filas.map(({ clave, medida, par, copia }) => [clave, medida, par, copia])).toEqual([
      ["nuevo", "longitud", "", false],
      ["muros", "longitud", "m", false],
      ["muros", "longitud", "", true],
    ]);
    // Original and copy share a group, so their keys must differ for an edit to reach just one of
    // them.
    expect(new Set(filas.map(({ key }) => key)).size).toBe(3);
    expect(filas.every(({ vanos }) => vanos === "")).toBe(true);
  });
});

describe("un plano que ya se importó", () => {
  // An earlier import with its three recognition flags off; each fixture turns on the ones its
  // case needs.
  const anterior = (archivo: string, resto: Partial<ImportacionAnterior> = {}): ImportacionAnterior => ({
    archivo,
    huella: "AAAAAA",
    filas: 2,
    mismoDibujo: false,
    mismoArchivo: false,
    puedeSerVersion: false,
    ...resto,
  });
  const MISMO = anterior("Piso.dxf", { mismoDibujo: true, mismoArchivo: true });
  const RENOMBRADO = anterior("Piso (2).dxf", { mismoDibujo: true });
  const VERSION = anterior("Piso rev B.dxf", { mismoDibujo: true, puedeSerVersion: true });
  const VIEJO = anterior("Piso v1.dxf", { filas: 1 });
  // Runs revisionInicial for one fixed path, with plain objects in place of local storage: ids
  // goes from path to name, rutas from name to path.
  const leer = (anteriores: ImportacionAnterior[], ids = {}, rutas = {}) =>
    revisionInicial(
      { ruta: "C:\\obra\\Piso.dxf", anteriores },
      {
        // Answers null for a path nobody recorded.
        identidadDe: ruta => new Map(Object.entries<string>(ids)).get(ruta) ?? null,
        rutaDe: identidad => new Map(Object.entries<string>(rutas)).get(identidad) ?? null,
      },
    );

  // The first case differs in capitals and slashes and must still count as the same folder. An
  // empty modo means the user has to be asked, and incluir is expected true just where the plan is
  // recognised as the same. Sharing the drawing is not enough by itself: RENOMBRADO gives
  // «distinto», while VERSION, with puedeSerVersion, leads to the question.
  it.each([
    [
      "es el mismo si vino de la misma carpeta",
      [MISMO],
      {},
      { "Piso.dxf": "c:/OBRA/piso.dxf" },
      "mismo",
      true,
    ],
    ["se pregunta si vino de otra", [MISMO], {}, { "Piso.dxf": "D:/copia/Piso.dxf" }, "", false],
    [
      "se reconoce aunque entonces tomó otro nombre",
      [MISMO, RENOMBRADO],
      { "C:\\obra\\Piso.dxf": "Piso (2).dxf" },
      {},
      "mismo",
      true,
    ],
    ["es distinto si nadie lo importó", [VIEJO], {}, {}, "distinto", false],
    ["es distinto si es otra parte del mismo dibujo", [RENOMBRADO], {}, {}, "distinto", false],
    ["se pregunta si otra versión midió o aprobó lo mismo", [VERSION], {}, {}, "", false],
  ] as const)("%s", (_, anteriores, ids, rutas, modo, incluir) => {
    expect(leer([...anteriores], ids, rutas)).toMatchObject({ modo, incluir });
  });

  it("una revisión nombra a la importación que corrige", () => {
    // The modo is set by hand to the value that stands for VIEJO, as if the user had picked that
    // option.
    const revision = { ...leer([MISMO, VIEJO]), modo: valorRevision(VIEJO), incluir: true };
    expect(opcionesIdentidad(revision, [MISMO, VIEJO])).toEqual({
      nombre: "Piso.dxf",
      revisionDe: "Piso v1.dxf",
      revisionHuella: "AAAAAA",
      incluirMismo: true,
    });
    // Even with incluir still true, answering «distinto» sends neither the name nor the revision.
    expect(opcionesIdentidad({ ...revision, modo: "distinto" }, [MISMO, VIEJO])).toEqual({ distinto: true });
  });

  it("dice qué pasará con cada respuesta", () => {
    const revision = leer([MISMO, VIEJO]);
    // Fixes the order of the answers as well as their wording, including the singular «1 fila»
    // against the plural «2 filas».
    expect(opcionesRevision(revision, [MISMO, VIEJO]).map(([, texto]) => texto)).toEqual([
      "Es el mismo plano: actualiza sus 2 filas de «Piso.dxf»",
      "Es otro plano que se llama igual (p. ej., de otra carpeta): sus filas se agregan aparte",
      "Es una revisión de «Piso v1.dxf» (1 fila, otro dibujo): actualiza esas filas",
    ]);
    const distinto = { ...revision, modo: "distinto" as const };
    // «Piso.dxf» is already taken by the earlier import, so the note must announce the alternative
    // name.
    expect(notaRevision(distinto, { anteriores: [MISMO], archivo: "Piso.dxf" })).toContain("«Piso (2).dxf»");
  });
});

describe("antes de importar", () => {
  // One of the three changing rows is aMano, so the text must say 3 when the plan wins and 2 when
  // the sheet does.
  const resumen = {
    ...{ filas: 3, nuevas: 1, cambian: 3, aMano: 1, corregidas: 0, iguales: 0 },
    ...{ renombradas: 0, reemplazadas: 0, ausentes: 1 },
  };
  const manual = { par: "P1", filas: 6, metd: 12.5, convive: false };
  const previa: Pick<PreviaPlano, "resumen" | "manuales"> = { resumen, manuales: [manual] };

  it("dice todo lo que hará", () => {
    // Each answer takes the option that writes the most, so the sentence has four parts and tests
    // the commas and the final «y».
    const todo = decisionesDe(previa, { quitarAusentes: true, manuales: "reemplazar", corregidas: "plano" });
    expect(textoConfirmacionImportar(previa, todo)).toBe(
      "Marevia agregará 1 fila, actualizará 3 filas, reemplazará lo escrito a mano en P1 (6 filas y metrado directo 12.50) y quitará 1 fila que ya no sale del plano en Metrados. Puede deshacerlo con Ctrl+Z.",
    );
    // The absent row is kept, so its part vanishes and «sumará» becomes the last one, joined with
    // «y».
    const nada = decisionesDe(previa, { quitarAusentes: false, manuales: "agregar", corregidas: "planilla" });
    expect(textoConfirmacionImportar(previa, nada)).toContain(
      "actualizará 2 filas y sumará lo del plano a P1",
    );
  });

  it("hay que decidir sobre lo escrito a mano, salvo que ya conviva con el plano", () => {
    const sinCorregir = { ...resumen, aMano: 0 };
    // Uses the initial casillas untouched, so it tells whether the import could go ahead without
    // the user answering anything.
    const falta = (convive: boolean, aMano = 0) => {
      const vista = { resumen: { ...sinCorregir, aMano }, manuales: [{ ...manual, convive }] };
      return faltaDecidir(vista, casillasIniciales(vista));
    };
    // In order: a manual figure that does not coexist blocks, one that does is preset to
    // «agregar», and a single aMano row blocks again even so.
    expect([falta(false), falta(true), falta(true, 1)]).toEqual([true, false, true]);
  });
});
