/*
 * Runs the calculation, the operations, the checks and the screen view of contract extensions
 * against sessions opened on test data, without mocking the modules under test. Each case opens
 * its own session with a few overridden rows, runs the engine on it and then either applies an
 * operation and reads the tables back, or inspects the findings. The temporary context is shared
 * by the whole run, while today's date and the price index library are fixed here, so results do
 * not depend on the clock or on published data.
 */
import { rmSync } from "node:fs";
import { compute } from "@marevia/engine/compute";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ObraSesion } from "../../db/sesion";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { armarInput } from "../entrada";
import type { Pedido } from "../operaciones";
import { controlesAmpliaciones, vistaAmpliaciones } from "./ampliaciones";
import { operarAmpliaciones } from "./ampliaciones-operar";
import { plazoCalculado } from "./ampliaciones-plazos";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
// Deletes the context's directory once all cases have finished, since every session is opened from
// that shared context.
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

/**
 * Deadlines and running suspensions depend on today, so a fixed date keeps the expected texts
 * stable.
 */
const HOY = "2024-06-10";
/**
 * The expected terms fit a first day of 2024-03-01 counted as day one: 31 days in March, 30 in
 * April and 31 in May make 92, ending on 2024-05-31.
 */
const OBRA = { regimen: "Ley 32069", plazo: 92, plazo_orig: 92, obra_atrasada: "No" };
/**
 * Project fields are merged over OBRA one by one, whereas tables are passed as given. The cast
 * lets cases write rows with just the fields they need.
 */
const abrir = (proyecto: object = {}, tablas: object = {}) =>
  abrirObra(ctx, { proyecto: [{ ...OBRA, ...proyecto }], ...tablas } as Tablas);
/**
 * Builds the input anew from the session, so a result taken before an operation does not show what
 * it wrote; call it again afterwards.
 */
const calcular = (sesion: ObraSesion) => compute(armarInput(sesion), { hoy: HOY });
/**
 * Keys join the index code, the month as AAAAMM and the base year. Months left out on purpose of a
 * case, such as 202506 and 202604, behave as unpublished.
 */
const VALORES = { "39|202602|2025": 101.5, "39|202603|2025": 103, "39|202512|1992": 600 } as Record<
  string,
  number
>;
const BIBLIOTECA = {
  valorIu: (area: unknown, cod: string, mes: string, base?: string) => {
    // A missing key gives undefined and ends as null, as does an empty area, so the operation sees
    // no value in either case.
    const valor = VALORES[`${cod}|${mes}|${base}`];
    return valor && area ? { valor, tipo: "Definitivo" } : null;
  },
} as never;
const operar = (sesion: ObraSesion, datos: Pedido) =>
  operarAmpliaciones(sesion, calcular(sesion), datos, HOY, BIBLIOTECA);
const obra = ({ db }: ObraSesion) => db.listado("proyecto")[0]!;

/**
 * It has no dates, so no deadline can be derived from it, yet its state makes its 30 days count.
 */
const AP = { cod: "AP-01", estado: "Aprobada", dias_apr: 30, resolucion: "RD 15" };
/**
 * The restart day is not suspended: from 20 May to 29 May there are 10 days.
 */
const SU = { cod: "SU-01", f_ini: "2024-05-20", f_reinicio: "2024-05-30", acta: "Acta 3" };

describe("aplicar el plazo calculado", () => {
  const APLICAR = { op: "aplicarPlazo", confirmado: true };

  it("dice qué cambia, lo escribe una vez y se deshace de una vez", () => {
    const sesion = abrir({}, { ampliaciones: [AP], suspensiones: [SU] });
    // Without confirmado the operation answers with the question to ask. The new term adds both
    // effects: 92 + 30 = 122 days end on 30 June, and 10 suspended days move that to 10 July.
    expect(operar(sesion, { op: "aplicarPlazo" })).toEqual({
      ok: false,
      confirmar:
        "El plazo vigente pasa de 92 a 122 días (original 92 + ampliaciones 30 − reducciones 0): cambian el factor y la penalidad diaria de los períodos abiertos. Los días de suspensión del plazo pasan de 0 a 10 (SU-01: 10): corren el término; el plazo vigente en días, el factor y la penalidad diaria no cambian (RLGCP 107 y 202). El término vigente pasa del 31/05/2024 al 10/07/2024. Los períodos cerrados no cambian.",
    });
    const mensaje = "Plazo vigente: 122 días; suspensiones: 10 días; término 10/07/2024.";
    expect(operar(sesion, APLICAR)).toEqual({ ok: true, mensaje });
    expect(calcular(sesion).config.fin).toBe("2024-07-10");
    // Repeating the operation must be harmless: it succeeds and reports that term and suspensions
    // are already applied, without adding the 30 or the 10 days again.
    expect(operar(sesion, APLICAR)).toEqual({
      ok: true,
      mensaje:
        "El plazo vigente ya es el calculado (122 días) y el término ya lleva los 10 días de suspensión del plazo.",
    });
    // A single undo restores both plazo and dias_susp, which shows that they were written as one
    // step.
    sesion.deshacer();
    expect(obra(sesion)).toMatchObject({ plazo: 92, plazo_orig: 92, dias_susp: null });
  });

  it("antes del contrato no arrastra el plazo original", () => {
    const sesion = abrir({}, { ampliaciones: [AP], contrato: [] });
    operar(sesion, APLICAR);
    expect(obra(sesion)).toMatchObject({ plazo: 122, plazo_orig: 92 });
    // The project's 122 days now equal 92 + 30, so the difference disappears while plazo_orig
    // keeps its 92.
    expect(plazoCalculado(sesion, HOY).difiere).toBe(false);
  });

  // Without the original there is no calculated period, so plazo stays at 92 and just the 10
  // suspended days are written. Once an extension is registered, the original becomes
  // indispensable and the operation throws.
  it("sin plazo original solo aplica las suspensiones", () => {
    const sesion = abrir({ plazo_orig: null }, { suspensiones: [SU] });
    operar(sesion, APLICAR);
    expect(obra(sesion)).toMatchObject({ plazo: 92, plazo_orig: null, dias_susp: 10 });
    expect(() => operar(abrir({ plazo_orig: null }, { ampliaciones: [AP] }), APLICAR)).toThrow(
      "Registre primero el plazo original en Proyecto.",
    );
  });

  it("con cierres anota el documento que lo sustenta; si no lo hay, lo advierte", () => {
    const cierres = [{ per: 1, estado: "Cerrado" }];
    const sesion = abrir({}, { ampliaciones: [AP], cierres });
    operar(sesion, APLICAR);
    expect(sesion.db.listado("registro").at(-1)).toMatchObject({
      campo: "plazo",
      antes: "92",
      despues: "122",
      doc: "RD 15",
    });
    // Here 100 days would go back to 92 with no extension behind the change, so the confirmation
    // has to warn about the missing support and, with a closed period, about the lack of undo.
    const { confirmar } = operar(abrir({ plazo: 100 }, { cierres }), { op: "aplicarPlazo" }) as {
      confirmar: string;
    };
    expect(confirmar).toContain("No hay ninguna ampliación aprobada registrada que sustente el cambio");
    expect(confirmar).toContain("No se deshace con Ctrl+Z");
  });

  // 92 − 2 = 90. The request appears because plazo still equals the original, and goes away once
  // plazo is 90, which the reduction already explains.
  it("una reducción aprobada se pide aplicar, y deja de pedirse", () => {
    const modif_docs = [{ cod: "RD-01", tipo: "Reducción", plazo_dias: 2, res_fecha: "2024-04-01" }];
    const sesion = abrir({}, { modif_docs });
    const pedido = () =>
      controlesAmpliaciones(sesion, calcular(sesion), HOY).filter(({ comprobacion }) =>
        comprobacion.includes("= 90 días"),
      );
    expect(pedido()).toMatchObject([{ resultado: 92, criterio: "90", hoja: "Ampliaciones de plazo" }]);
    operar(sesion, APLICAR);
    expect(pedido()).toEqual([]);
  });

  // Lowering 120 to 92 leaves the term at 31 May, with no progress entries after it. In the second
  // case 60 + 5 = 65 days end on 4 May, before some of the entries, so the flag is switched on.
  it("activa «Obra atrasada» si quedan avances después del nuevo término", () => {
    const sesion = abrir({ plazo: 120 });
    operar(sesion, { op: "aplicarPlazo", confirmado: true });
    expect(obra(sesion).obra_atrasada).not.toBe("Sí");
    const corta = abrir({ plazo_orig: 60 }, { ampliaciones: [{ ...AP, dias_apr: 5 }] });
    expect(operar(corta, APLICAR)).toMatchObject({
      mensaje: "Plazo vigente: 65 días; término 04/05/2024. Se activó «Obra atrasada».",
    });
    expect(obra(corta).obra_atrasada).toBe("Sí");
  });
});

describe("anotar una diferencia sin detalle", () => {
  const ANOTAR = { op: "sinDetalle", confirmado: true };
  it("no cambia el plazo, aunque haya una reducción aprobada", () => {
    const modif_docs = [{ cod: "RD-01", tipo: "Reducción", plazo_dias: 10, res_fecha: "2024-04-01" }];
    const sesion = abrir({ plazo: 150, plazo_orig: 120 }, { modif_docs });
    operar(sesion, ANOTAR);
    // The note must make up for the reduction too: 120 + 40 − 10 = 150. Recording the plain
    // difference of 30 would give 140 and leave the period differing.
    expect(sesion.db.listado("ampliaciones")[0]).toMatchObject({ cod: "AP-00", dias_apr: 40 });
    expect(plazoCalculado(sesion, HOY)).toMatchObject({ calculado: 150, difiere: false });
    // The first run left AP-00 registered, and that row is enough to refuse a second one.
    expect(() => operar(sesion, ANOTAR)).toThrow("Ya hay ampliaciones registradas: corrija esas filas.");
  });
  it("sin diferencia se niega", () => {
    expect(() => operar(abrir(), ANOTAR)).toThrow("no hay diferencia que registrar");
  });
});

describe("completar el índice de precios al consumidor", () => {
  const AREAS = { area_iu: "1", area_iu25: "2", fecha_ppto: "2025-06-15" };
  // Returns the answer together with the row read after the operation, so a case can check both
  // the message and what was stored.
  const completar = (mgg: object) => {
    const sesion = abrir(AREAS, { mgg: [{ cod: "MGG-01", ...mgg }] });
    return [operar(sesion, { op: "completarIpc" }), sesion.db.listado("mgg")[0]];
  };
  it("cada mes en su base, con el empalme; lo que falta se nombra", () => {
    const [respuesta, fila] = completar({ desde: "2026-02-10" });
    // The start date gives the Ip month and the budget date the Io month. June 2025 has no value,
    // so io stays null, and the link of 600 comes from the December 2025 entry in base 1992.
    expect(fila).toMatchObject({ ip_mes: "2026-02", io_mes: "2025-06", ip: 101.5, io: null, enlace: 600 });
    expect(respuesta).toMatchObject({
      mensaje:
        "Se completaron 1 documento. Sin valor en la Biblioteca: MGG-01 Io 2025-06. Regístrelos a mano con su fuente.",
    });
  });
  it("el mes corregido trae su índice; el escrito a mano se queda y se nombra", () => {
    // io is filled in from the start so that Ip is the value that varies.
    const sesion = abrir(AREAS, { mgg: [{ cod: "MGG-01", desde: "2026-02-10", io: 590 }] });
    // The steps share one session and build on each other, so their order matters: each saves some
    // fields, completes the indices and returns the stored ip with the message.
    const corregir = (campos: object) => {
      sesion.guardarFilas("mgg", [{ id: sesion.db.listado("mgg")[0]!.id, ...campos }]);
      const { mensaje } = operar(sesion, { op: "completarIpc" }) as { mensaje: string };
      return [sesion.db.listado("mgg")[0]!.ip, mensaje];
    };
    expect(corregir({})[0]).toBe(101.5);
    expect(corregir({ ip_mes: "2026-03" })).toEqual([103, "Se completaron 1 documento."]);
    expect(corregir({ ip: 110 })).toEqual([
      110,
      "No había índices por completar. Se conservó lo escrito a mano: MGG-01 Ip 2026-03 (110.00; el publicado es 103.00).",
    ]);
    // Un mes sin publicar no se queda con el índice de otro.
    corregir({ ip: 103 });
    // ip was first put back to 103, the published value for March, so it no longer counts as
    // written by hand. April has none, and the field is emptied instead of keeping March's.
    expect(corregir({ ip_mes: "2026-04" })).toEqual([
      null,
      "Se completaron 1 documento. Sin valor en la Biblioteca: MGG-01 Ip 2026-04. Regístrelos a mano con su fuente.",
    ]);
  });
  it("un mes que no existe detiene todo", () => {
    expect(() => completar({ ip_mes: "2026-13" })).toThrow("Mes inválido: use AAAAMM.");
  });
});

describe("lo que se dice del plazo", () => {
  const GARANTIA = { tipo: "Fiel cumplimiento", forma: "Carta fianza", estado: "Vigente" };
  // Each row holds the name, the project changes, the tables, a fragment of the expected text and
  // the sheet the finding must point to.
  it.each<[string, object, object, string, string]>([
    [
      "sin plazo original",
      { plazo_orig: null },
      { ampliaciones: [AP] },
      "Registre el plazo original en Proyecto",
      "Proyecto",
    ],
    [
      "sin aplicar",
      {},
      { ampliaciones: [AP] },
      "original 92 + ampliaciones aprobadas 30 − reducciones 0 = 122 días",
      "Ampliaciones de plazo",
    ],
    [
      "subido a mano",
      { plazo: 100 },
      {},
      "El plazo vigente (100 días) es distinto del original (92)",
      "Ampliaciones de plazo",
    ],
    [
      "suspensión sin aplicar",
      {},
      { suspensiones: [SU] },
      "aplicados al término (0) no son los de las suspensiones registradas con su reinicio (10)",
      "Ampliaciones de plazo",
    ],
    [
      "suspensión incompleta",
      {},
      { suspensiones: [SU] },
      "Suspensión SU-01: causal de la suspensión",
      "Ampliaciones de plazo",
    ],
    [
      "ampliación incompleta",
      {},
      { ampliaciones: [{ estado: "En trámite" }] },
      "Ampliación (sin N°): N° de la ampliación",
      "Ampliaciones de plazo",
    ],
    [
      "garantía por vencer",
      {},
      { garantias: [{ ...GARANTIA, vence: "2024-05-30" }] },
      "La garantía de fiel cumplimiento vence (30/05/2024) antes del término vigente de la obra (31/05/2024)",
      "Garantías",
    ],
    [
      "avances posteriores",
      { plazo: 80, plazo_orig: 80 },
      {},
      "Hay 2 avances posteriores al término vigente (19/05/2024)",
      "Proyecto",
    ],
    [
      "avances tras culminar",
      { fecha_culminacion: "2024-05-21", obra_atrasada: "Sí" },
      {},
      "Hay 1 avance aprobado después de la culminación registrada (21/05/2024)",
      "Proyecto",
    ],
    [
      "obra atrasada",
      { plazo: 60, plazo_orig: 60, obra_atrasada: "Sí", corte: 3 },
      {},
      "Obra atrasada: ",
      "Proyecto",
    ],
  ])("%s", (_, proyecto, tablas, texto, ir) => {
    const sesion = abrir(proyecto, tablas);
    // Looks for one matching finding among possibly several: SU, for instance, is reported both as
    // not applied and as incomplete.
    expect(controlesAmpliaciones(sesion, calcular(sesion), HOY)).toContainEqual(
      expect.objectContaining({ comprobacion: expect.stringContaining(texto), hoja: ir }),
    );
  });

  it("una obra en orden no dice nada", () => {
    // The latest expiry falls exactly on the term, which is enough; the older guarantee is ignored
    // because a later one exists.
    const garantias = [
      { ...GARANTIA, vence: "2024-05-31" },
      { ...GARANTIA, vence: "2024-01-31" },
    ];
    const sesion = abrir({}, { garantias });
    expect(controlesAmpliaciones(sesion, calcular(sesion), HOY)).toEqual([]);
    const modif_docs = [{ cod: "RD-01", tipo: "Reducción", plazo_dias: 10, res_fecha: "2024-04-01" }];
    // 92 − 10 = 82 days is both the calculated and the current period. Its term is 21 May, so the
    // progress entries are emptied to keep the later ones from raising a finding.
    const reducida = abrir({ plazo: 82 }, { modif_docs, avances: [] });
    expect(controlesAmpliaciones(reducida, calcular(reducida), HOY)).toEqual([]);
  });

  it("la pantalla recibe cada fila con lo que se calculó de ella", () => {
    const sesion = abrir(
      {},
      {
        ampliaciones: [AP],
        suspensiones: [SU],
        mgg: [{ cod: "MGG-01", amp: "AP-01" }],
        mgg_comprobantes: [{ mgg: "X" }],
      },
    );
    // Nothing has been applied, so the term is still 31 May although 30 days count and 10 are
    // suspended. The receipt names document X, which does not exist, and the view says so in its
    // state.
    expect(vistaAmpliaciones(sesion, calcular(sesion), HOY)).toMatchObject({
      filas: [{ cod: "AP-01", cuenta: 30, lim_sol: null }],
      suspensiones: [{ dias: 10, hasta: "2024-05-29" }],
      mgg: [{ monto: null }],
      comprobantes: [{ reconocido: null, est: "Revisar: no hay ningún documento X registrado" }],
      regimen: "Ley 32069",
      termino: "2024-05-31",
      atraso: { activa: false },
    });
  });
});
