/*
 * Checks what the views hand to the screen by writing rows in a session and reading the result
 * through `construirVista`. `abrir` starts from the prepared three-month obra, `conMesCerrado`
 * also closes its first period, and `ObraSesion.nueva` starts from an empty one. Writes go through
 * the session and closings through the bridge, and each call to `ver` builds the view again, so
 * the tests compare readings from before and after a change. All of them share the folder in
 * `ctx`, created before the first test and deleted after the last, and a fixed current day.
 */
import { rmSync } from "node:fs";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { type NombreVista, VISTAS } from "@marevia/shared/programa/ipc";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { obraGrande } from "../../../../pruebas/obra-grande";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { ObraSesion } from "../../db/sesion";
import { exigirJson } from "../../escritorio/json";
import { operarVersiones } from "../../servicios/contrato/programa-versiones-operar";
import type { Registro } from "../../servicios/filas";
import { controlesRecursos } from "../../servicios/presupuesto/controles-recursos";
import { agregarPartida } from "../../servicios/presupuesto-de-prueba";
import { datosExpediente, LEE_RECURSOS } from "../expediente";
import { abrirObra, type Tablas } from "../obra-de-prueba";
import { PuenteMotor } from "../puente";
import { construirVista } from ".";
import { cabecera, type Parametros, rotuloMesIndice } from "./comunes";

/**
 * A fixed day keeps the results independent of the clock; it is what the closing view suggests, as
 * 05/04/2024, when there is no period to close.
 */
const HOY = "2024-04-05";
let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

/**
 * Session and bridge are tied to each other here: a closing made through `puente` and a row saved
 * through `sesion` must both show in the next `ver`.
 */
function ventana(sesion: ObraSesion) {
  const puente = new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
  const ver = (vista: NombreVista, params?: Parametros) => construirVista(sesion, puente, vista, params);
  return { sesion, puente, ver };
}
const abrir = (tablas?: Tablas) => ventana(abrirObra(ctx, tablas));
/**
 * The closing is asserted inside the helper, so a refused one fails here and not later as a
 * puzzling difference in some view.
 */
function conMesCerrado(tablas?: Tablas) {
  const obra = abrir(tablas);
  expect(obra.puente.cerrarPeriodo({ usuario: "Ana", fecha: HOY })).toMatchObject({ ok: true });
  return obra;
}
/**
 * This is only a cast: a view without `filas` gives undefined, and the caller's assertion is what
 * fails.
 */
const filas = (datos: object) => (datos as { filas: readonly ({ id: string } & Registro)[] }).filas;

/** Con algo en las tablas que la obra de tres meses no usa. */
const COMPLETA: Tablas = {
  costos: [{ ref: "C-1", fecha: "2024-03-10", tipo: "Material", importe: 100, par: "A" }],
  cobros: [{ ref: "V-1", fecha: "2024-05-02", per: 1, concepto: "Valorización", importe: 100 }],
  bitacora: [{ ref: "AS-1", fecha: "2024-03-04", tipo: "Consulta", hechos: "Inicio", estado: "Abierto" }],
  modificaciones: [
    {
      num: "M-1",
      tipo: "Mayor metrado",
      par: "A",
      cant: 2,
      doc: "D-1",
      fecha: "2024-04-01",
      estado: "Aprobado",
    },
    {
      num: "M-2",
      tipo: "Deductivo vinculante",
      par: "B",
      cant: 1,
      doc: "D-2",
      fecha: "2024-04-02",
      estado: "Borrador",
    },
  ],
  metrados: [{ ref: "01", par: "A", elem: "Zapata", veces: 2, largo: 5, ancho: 1, alto: 1 }],
  polinomica: [{ iu: "21", mono: 1 }],
  ampliaciones: [{ cod: "AP-01" }],
  ensayos: [{ fecha: "2024-04-02", par: "A" }],
  garantias: [{ tipo: "Fiel cumplimiento", numero: "G-1", monto: 100, vence: "2024-12-31" }],
};

// Without real costs `cpi` is the text "n.a." and not a number, the case in which `kpisDe`
// replaces the caption of a closed month.
it("el Panel de un mes que se cerró sin costos dice dónde están los que lleguen después", () => {
  const { sesion, ver } = conMesCerrado();
  const enPanel = () => (ver("panel") as unknown as Pick<ResultadoMotor, "panel">).panel.kpis;
  const antes = enPanel();
  expect(antes).toMatchObject({ cpi: "n.a.", cpiSub: expect.stringContaining("están en Costos") });
  const costo = { ref: "C-1", fecha: "2024-03-10", doc: "F-1", tipo: "Material", importe: 100 } as const;
  // The cost is dated inside the closed March but marked as later, so the indicators of that month
  // must stay exactly as they were.
  sesion.guardarFilas("costos", [{ ...costo, posterior: "Sí" }]);
  expect(enPanel()).toEqual(antes);
});

it("un programa que nadie aprobó se nombra antes de cerrar, y el cierre no lleva la versión aprobada", () => {
  const { sesion, puente, ver } = abrir({ proyecto: [{ regimen: "Ley 32069" }] });
  const operar = (datos: Registro) => operarVersiones(sesion, puente.resultado(), datos, HOY);
  // Saving comes before approving because the approval needs the id of the version row that saving
  // creates.
  operar({ op: "guardar", tipo: "Contractual", doc: "Contrato" });
  operar({ op: "aprobar", id: sesion.db.listado("programa_version")[0]!.id, confirmado: true });
  // The panel's programme name and the closing's warnings are read as a pair, so that each step
  // checks both views against the same state.
  const leer = () => [(ver("panel") as Registro).programa, (ver("cierre") as Registro).avisos];
  expect(leer()).toEqual(["Programa V1", []]);

  // A empieza un mes después: en marzo quedan los 2,222.00 de B.
  const { id } = sesion.db.listado("programa")[0]!;
  sesion.guardarFilas("programa", [{ id, ini: 2, dur: 2 }]);
  // The warning compares both amounts for March: 3,888.67 − 2,222.00 = 1,666.67, the share of A
  // that moved out of the month.
  expect(leer()).toEqual([
    "Programa con cambios sin aprobar desde V1",
    [
      "Programa con cambios sin aprobar desde V1: el período se cierra con 2,222.00 programados, y la versión aprobada V1 tiene 3,888.67",
    ],
  ]);
  expect(puente.cerrarPeriodo({ usuario: "Ana", fecha: HOY })).toMatchObject({ ok: true });
  // The closing keeps the amount in use, 2222, and a null version, since what was closed is not
  // what V1 approved. Afterwards the panel still names the unapproved changes, but the closing has
  // nothing left to warn about.
  expect(sesion.db.listado("cierres")).toMatchObject([{ cdprog: 2222, prog_version: null }]);
  expect(leer()).toEqual(["Programa con cambios sin aprobar desde V1", []]);
});

describe("las 42 vistas", () => {
  // The rows hold functions and not opened obras because the table is evaluated while tests are
  // collected, before `beforeAll` has filled `ctx`. The last value is the number of periods
  // expected in the header: 1 for an empty obra, 3 for the prepared one.
  it.each([
    ["vacía", () => ventana(ObraSesion.nueva(ctx)), 1],
    ["con un mes cerrado", () => conMesCerrado(COMPLETA), 3],
  ])("responden con una obra %s", (_, obra, periodos) => {
    const { ver } = obra();
    // The list comes from the shared declaration, so a view added there is tested here without
    // further changes. Its name travels as the assertion message to tell which one failed.
    for (const vista of VISTAS) {
      const datos = ver(vista);
      expect(datos._cab.periodos, vista).toHaveLength(periodos);
      exigirJson(datos, vista);
    }
    expect(() => ver("otra" as NombreVista)).toThrow("Vista desconocida: otra");
  });

  it("responden también con sus parámetros", () => {
    const { ver, sesion } = abrir(COMPLETA);
    const reg = sesion.db.listado("modificaciones")[0]!.id;
    expect(filas(ver("apu", { par: "A" })).map(({ par, parcial }) => [par, parcial])).toEqual([["A", 50]]);
    // An unknown code is not the same as no code: it returns no lines but keeps "NO" as the chosen
    // `par`.
    expect(ver("apu", { par: "NO" })).toMatchObject({ filas: [], par: "NO", partida: null });
    expect(ver("ficha", { cod: "A" })).toMatchObject({ ficha: { cod: "A", total: 50 } });
    expect(ver("ficha")).toMatchObject({ ficha: null, partidas: ["A", "B"] });
    expect(ver("metrados", { planilla: true, continua: true })).toMatchObject({ filas: [] });
    // "*" stands for the whole obra, so there is no subpresupuesto panel. The current direct cost
    // is the original 11,666 plus the approved M-1, 2 units of A at 50: 11,766. M-2 is a draft and
    // adds nothing.
    expect(ver("panel", { subp: "*" })).toMatchObject({ subpPanel: null, cdVigente: 11766 });
    expect(ver("cuaderno", { ref: "AS-1" })).toMatchObject({ cuaderno: { hechos: "Inicio" } });
    // Types and states come out in the wording in use: "Deductivo vinculante" was written and
    // "Deductivo vinculado" is read, and "Aprobado" becomes "Aprobado para pago".
    expect(ver("modificaciones", { reg })).toMatchObject({
      original: 11666,
      filas: [
        { tipo: "Mayor metrado", estado: "Aprobado para pago", pdesc: "Partida A" },
        { tipo: "Deductivo vinculado", estado: "Borrador", pdesc: "Partida B" },
      ],
    });
  });
});

it("el Panel de un subpresupuesto mide la curva sobre toda la obra", () => {
  const { ver, sesion } = abrir({ subpresupuestos: [{ cod: "001", desc: "Estructuras" }] });
  const [partida] = sesion.db.listado("contrato");
  sesion.guardarFilas("contrato", [{ id: partida!.id, subp: "001" }]);
  // The total is read first without a filter and then required to be the same with one; only the
  // figure inside `subpPanel` shrinks, to the 5,000 of the single partida assigned to 001.
  const { cdVigente } = ver("panel");
  expect(ver("panel", { subp: "001" })).toMatchObject({ cdVigente, subpPanel: { cdVigente: 5000 } });
});

type Panel = { pasos: { id: string; hecho: boolean }[] };

// The step is taken as the last of the list, so a step added after "reajuste" would break this
// reading. With "No" the step counts as done because there is nothing to fill in.
it("una obra sin reajuste no espera su fórmula entre los primeros pasos", () => {
  const paso = (reaj: string) => {
    const { sesion, ver } = ventana(ObraSesion.nueva(ctx));
    sesion.guardarFilas("proyecto", [{ reaj }]);
    return (ver("panel") as unknown as Panel).pasos.at(-1);
  };
  expect([paso("Sí"), paso("No")]).toEqual([
    { id: "reajuste", hecho: false },
    { id: "reajuste", hecho: true },
  ]);
});

it("el gráfico de capítulos solo lleva los que hay", () => {
  const { sesion, ver } = ventana(ObraSesion.nueva(ctx));
  sesion.guardarFilas("partidas", [{ item: "01", tipo: "Título", desc: "Estructuras" }]);
  agregarPartida(sesion, { item: "01.01", cod: "P1" }, 2, 50);
  // `toMatchObject` requires arrays of equal length, so one empty place left over from the
  // engine's fixed number of chapters would make this fail. The label has no prefix because the
  // chapter has no subpresupuesto.
  const capitulos = {
    titulo: "Contrato vigente por capítulo",
    categorias: ["01 Estructuras"],
    series: [{ valores: [expect.anything()] }],
  };
  expect(ver("panel")).toMatchObject({ panel: { graficos: { capitulos } } });
});

it("una obra que empieza por su contrato sigue con el programa, no con un presupuesto que no tiene", () => {
  const { sesion, ver } = ventana(ObraSesion.nueva(ctx));
  // Gives the first pending step in the order of the list. "proyecto" is left aside because these
  // tests do not fill it in, and it would hide the rest.
  const falta = () =>
    (ver("panel") as unknown as Panel).pasos.find(({ id, hecho }) => id !== "proyecto" && !hecho)?.id;
  expect(falta()).toBe("recursos");
  sesion.guardarFilas("contrato", [{ cod: "P1", item: "01", cbase: 2, pu: 50, origen: "Base" }]);
  // With only a contract, the budget steps stop being pending and the programme is next. As soon
  // as a partida is saved there is a budget to complete, and "recursos" is pending again.
  expect(falta()).toBe("programa");
  sesion.guardarFilas("partidas", [{ item: "01", cod: "P1", tipo: "Partida" }]);
  expect(falta()).toBe("recursos");
});

it("los recursos no están listos hasta que las partidas tienen precio", () => {
  const hechos = (preparar: (sesion: ObraSesion) => void) => {
    const { sesion, ver } = ventana(ObraSesion.nueva(ctx));
    preparar(sesion);
    return (ver("panel") as unknown as Panel).pasos.flatMap(({ id, hecho }) => (hecho ? [id] : []));
  };
  // The resource exists and so does the partida, but no analysis joins them: "recursos" must stay
  // pending although its table has a row.
  const sinAnalisis = (sesion: ObraSesion) => {
    sesion.guardarFilas("recursos", [{ cod: "R1" }]);
    sesion.guardarFilas("partidas", [{ item: "01", tipo: "Partida", cod: "P1" }]);
  };
  expect(hechos(sinAnalisis)).toEqual(["partidas"]);
  expect(hechos(sesion => agregarPartida(sesion, { item: "01", cod: "P1" }, 2, 50))).toEqual([
    "recursos",
    "partidas",
    "metrados",
  ]);
});

describe("el mes cerrado", () => {
  it("se muestra como se guardó, aunque el contrato cambie después", () => {
    // Before closing, the suggested date is the last day of the cut-off month and not the current
    // day.
    expect(abrir().ver("cierre")).toMatchObject({ fechaSugerida: "31/03/2024", cierre: { listo: true } });
    const { ver, sesion } = conMesCerrado();
    // The description changes after the closing, and the view must still say "Partida A", which
    // shows that the detail comes from what was saved and not from the contract.
    sesion.db.escribir("contrato", { id: sesion.db.listado("contrato")[0]!.id, desc: "Otra" });
    expect(ver("cierre")).toMatchObject({
      ultimoCerrado: 1,
      cierre: {
        periodo: 1,
        listo: false,
        resumen: { v: 3002.64, neto: 3309.97 },
        detalle: [{ fila: 1, desc: "Partida A" }, { fila: 2 }],
        condiciones: [
          { condicion: "Integridad del cierre guardado", estado: "OK" },
          { condicion: "Avances coinciden con el cierre guardado", estado: "OK" },
        ],
      },
    });
    expect(ver("cierredetalle")).toMatchObject({
      per: 1,
      periodos: [1],
      filas: [{ cod: "A" }, { cod: "B" }],
    });
    expect(ver("cierres")).toMatchObject({ filas: [{ per: 1, integ: "Íntegro", pen: null }] });
    // The list of closings must not carry this saved column to the screen.
    expect(filas(ver("cierres"))[0]).not.toHaveProperty("bases_fad");
  });

  it("no da por libre de bloqueos lo que impide el contrato", () => {
    const { ver } = abrir({ proyecto: [{ oferta_ggf: 1, oferta_monto: 1 }] });
    // `arrayContaining` looks for this condition among the others, whatever their number or order.
    expect(ver("cierre")).toMatchObject({
      cierre: {
        listo: false,
        condiciones: expect.arrayContaining([{ condicion: "Sin bloqueos en Revisión", estado: "Revisar" }]),
      },
    });
  });

  it("cuenta los bloqueos de Revisión, también los que el motor no ve", () => {
    // An advance on a partida that does not exist is added to the contract's inconsistent offer.
    // Both views must reach the same total, 3, so neither may count only its own part.
    const { ver } = abrir({
      proyecto: [{ oferta_ggf: 1, oferta_monto: 1 }],
      avances: [{ fecha: "2024-03-28", par: "NO-ESTÁ", cant: 1, estado: "Aprobado" }],
    });
    expect(ver("revision")).toMatchObject({ revision: { bloqueos: 3 } });
    expect(ver("cierre")).toMatchObject({
      cierre: { estado: expect.stringMatching(/hay 3 bloqueos en Revisión/) },
    });
  });

  it("queda en el registro, de lo último a lo primero", () => {
    const { ver, puente } = conMesCerrado();
    // Closing and reopening leave two entries, with the reopening first; the empty dates in the
    // request leave neither of them out.
    puente.reabrirUltimo({ usuario: "Ana", motivo: "Metrado" });
    expect(ver("registro", { desde: "", hasta: "" })).toMatchObject({
      total: 2,
      filas: [{ accion: "Reapertura de período" }, { accion: "Cierre de período" }],
    });
  });

  it("sin período por cerrar no inventa nada", () => {
    // With a null cut-off there is no month to take the date from, so the current day is suggested
    // and the amounts stay null or empty.
    expect(abrir({ proyecto: [{ corte: null }] }).ver("cierre")).toMatchObject({
      fechaSugerida: "05/04/2024",
      ajustes: {},
      pen: null,
      pago: null,
      ajustesRotulos: {},
    });
  });
});

it("una edición conserva las filas que no cambió", () => {
  const { ver, sesion } = abrir();
  const antes = filas(ver("avances"));
  const { listas } = ver("avances")._cab;
  sesion.guardarFilas("avances", [{ id: antes[5]!.id, cant: 90 }]);
  const despues = filas(ver("avances"));
  // The comparison is by identity, not by content: five rows must be the very same objects and
  // only the edited one, at index 5, a new one. A view that rebuilt equal rows would fail here.
  expect(despues.map((fila, i) => fila === antes[i])).toEqual([true, true, true, true, true, false]);
  expect(despues[5]).toMatchObject({ cant: 90, cval: 90, pdesc: "Partida B" });
  expect(ver("avances")._cab.listas).toBe(listas);
});

it("borrar una partida no cambia las filas que la siguen", () => {
  const sesion = ObraSesion.nueva(ctx);
  sesion.aplicarOperacion("Generar", obraGrande({ partidas: 60 }), {});
  const { ver } = ventana(sesion);
  // The third row is deleted, so the one that was at index 3 moves to index 2 and is compared with
  // `siguen[0]`. Each must still be the same object in spite of its new position.
  const [, , borrada, ...siguen] = filas(ver("partidas"));
  sesion.borrarFilas("partidas", [borrada!.id]);
  expect(
    filas(ver("partidas"))
      .slice(2)
      .filter((fila, i) => fila !== siguen[i]),
  ).toEqual([]);
});

it("lo que el motor deja de calcular no se queda en la pantalla", () => {
  // The partida starts in a subpresupuesto of the expediente with 2 units and a partial of 100.
  // Once the subpresupuesto changes type the engine gives no partial for it, and the earlier 100
  // must not survive in the joined row.
  const subp = { id: "s", cod: "001", tipo: "Expediente", formula: "F1" } as const;
  const { ver, sesion } = abrir({
    subpresupuestos: [subp],
    partidas: [{ item: "01", tipo: "Partida", cod: "A", desc: "Muro", und: "m3", metd: 2, subp: "001" }],
  });
  expect(filas(ver("partidas"))[0]).toMatchObject({ parc: 100 });
  sesion.guardarFilas("subpresupuestos", [{ id: "s", tipo: "Deductivo vinculado", doc: "DV-01" }]);
  // `?? null` accepts both a missing column and a null one.
  expect(filas(ver("partidas"))[0]!.parc ?? null).toBeNull();
});

it("editar una línea de análisis rehace solo las filas de su partida", () => {
  const sesion = ObraSesion.nueva(ctx);
  sesion.aplicarOperacion("Generar", obraGrande({ partidas: 60 }), {});
  const { ver } = ventana(sesion);
  const antes = filas(ver("apu"));
  const { id, cod } = antes[40]!;
  sesion.guardarFilas("apu", [{ id, cuad: 2 }]);
  // An edit neither adds nor removes lines, so equal positions hold the same line, and a different
  // object means a rebuilt one. All the rebuilt ones must share the partida code of the edited
  // line, which must be among them.
  const rehechas = filas(ver("apu")).filter((fila, i) => fila !== antes[i]);
  expect(rehechas.map(fila => fila.id)).toContain(id);
  expect(new Set(rehechas.map(fila => fila.cod))).toEqual(new Set([cod]));
});

it("el texto del usuario no se cambia por el de las pantallas", () => {
  // The sentence names a sheet on purpose, as the program's own messages do; in the user's text it
  // must stay word for word.
  const reg_justif = "Ver la hoja Programa del contrato";
  const { ver } = abrir({
    proyecto: [{ nombre: "Ampliación de la hoja Contrato", diversa_just: reg_justif }],
  });
  for (const vista of ["proyecto", "panel", "informe", "valorizacion"] as const)
    expect(ver(vista).proyecto).toMatchObject({ diversa_just: reg_justif });
});

it("al 100 % explica los céntimos que deja el redondeo de cada mes", () => {
  const { ver } = abrir({ proyecto: [{ corte: 3, gg: 0.1001 }] });
  // At the third and last month the work reaches 100 % and the note appears. The pattern leaves
  // open the last digit of the sum and the sign of the 0.01 difference. At month 2 there is still
  // work to do, so the note is null.
  expect(ver("valorizacion").notaRedondeo100).toMatch(
    /^Ejecución acumulada al 100 %: la suma de valorizaciones \(13,417\.0\d; utilidad 583\.30\) difiere en -?0\.01 del/,
  );
  expect(abrir({ proyecto: [{ corte: 2 }] }).ver("valorizacion").notaRedondeo100).toBeNull();
});

it("la cabecera no pasa del horizonte", () => {
  const { sesion, puente } = abrir();
  const con = (config: object) => {
    const r = puente.resultado();
    // Only a copy of the configuration is altered; the engine's result is shared and keeps its
    // values.
    const { corte, np, nv, periodos } = cabecera(sesion, { ...r, config: { ...r.config, ...config } });
    return [corte, np, nv, periodos.length];
  };
  // The horizon is 36 periods: 40 is cut to 36, a cut-off at 37 falls outside and becomes null,
  // and an `nv` of 0 becomes null too. Empty, undefined or error text values give null, with one
  // period left in the header.
  expect(con({ np: 40, nv: 0, corte: 37 })).toEqual([null, 36, null, 36]);
  expect(con({ np: "", nv: undefined, corte: "#N/A" })).toEqual([null, null, null, 1]);
});

it("el índice de un período es el del mes siguiente", () => {
  // December moves on to January of the next year, and August gives September, abbreviated "Set".
  expect([rotuloMesIndice("2025-12-01"), rotuloMesIndice("2026-08-15")]).toEqual(["Ene-26", "Set-26"]);
});

describe("las comprobaciones de todas las áreas", () => {
  it("se reúnen una vez por escritura y por día", () => {
    const { sesion, puente } = abrir();
    const r = puente.resultado();
    const datos = datosExpediente(sesion, r, HOY);
    // `toBe` asks for the same object, so the second request must reuse the first one's work.
    // Another day or any write to the session has to produce a new one.
    expect(datosExpediente(sesion, r, HOY)).toBe(datos);
    expect(datosExpediente(sesion, r, "2024-04-06")).not.toBe(datos);
    sesion.db.escribir("garantias", { numero: "G-9" });
    expect(datosExpediente(sesion, r, HOY)).not.toBe(datos);
  });

  it("la de recursos no lee más de lo que declara", () => {
    const { sesion, puente } = abrir({ ...COMPLETA, proyecto: [{ regimen: "Ley 32069" }] });
    const leidas = new Set<string>();
    const anotar = (nombre: string) => {
      leidas.add(nombre);
      return nombre;
    };
    const { db } = sesion;
    const vigilada = {
      db: {
        version: db.version,
        listado: (tabla: string) => db.listado(anotar(tabla)),
        contar: (tabla: string) => db.contar(anotar(tabla)),
      },
    };
    // The proxy notes the name of each part of the result at the moment it is read, in the same
    // set as the tables.
    const r = new Proxy(puente.resultado(), {
      get: (resultado, parte) => Reflect.get(resultado, anotar(String(parte))),
    });
    controlesRecursos(vigilada as unknown as ObraSesion, r);
    const declaradas: readonly string[] = [...LEE_RECURSOS.tablas, ...LEE_RECURSOS.partes];
    // Only what is read without being declared fails; a table or part declared and not read in
    // this obra is accepted.
    expect([...leidas].filter(nombre => !declaradas.includes(nombre))).toEqual([]);
  });
});
