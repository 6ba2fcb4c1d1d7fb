/*
 * Exercises the hourly cost of equipment from the rate formula up to the resources it prices. The
 * first two groups call the pure functions directly; the rest work on a session from `obraVacia`,
 * where `operar` changes the sheets and `ver` recalculates and reads the resulting view. Each of
 * those tests builds its own session, so nothing carries over between them, but inside a test the
 * steps build on each other and their order matters. Several expected amounts derive from the
 * catalogue rates fixed in the first test.
 */
import { describe, expect, it } from "vitest";
import { EQUIPOS_HM } from "../../db/apertura";
import type { ObraSesion } from "../../db/sesion";
import { calcular, escribir, obraVacia } from "../presupuesto-de-prueba";
import { vistaEquiposHm } from "./equipos-hm";
import { catalogoReferenciaHm2026 } from "./equipos-hm-catalogo";
import { calcularEquipoHm, normalizarFicha, precioSegunUnidad } from "./equipos-hm-ficha";
import { leerEquiposHm, vincularAntiguas } from "./equipos-hm-guardado";
import { operarEquiposHm } from "./equipos-hm-operar";
import { operarManoObra } from "./mano-obra-operar";

/**
 * The least a sheet needs to be accepted; `normalizarFicha` fills in the remaining fields. It has
 * no id, so saving it adds a new sheet.
 */
const BASE = { codigo: "M-1", nombre: "Grúa", valorAdquisicion: 100_000 };
const operar = (sesion: ObraSesion, op: string, datos: object = {}) =>
  operarEquiposHm(sesion, { op, ...datos });
/**
 * Recalculates on every call, so a view taken before an operation must not be reused after it.
 */
const ver = (sesion: ObraSesion) => vistaEquiposHm(sesion, calcular(sesion));
/**
 * The type must be exactly «Equipo», or `recursosEquipo` leaves the row out. The default null
 * price stands for a resource not yet priced.
 */
const equipo = (sesion: ObraSesion, cod: string, desc = "Equipo", und = "hm", precio: number | null = null) =>
  escribir(sesion, "recursos", { cod, desc, und, precio, tipo: "Equipo" })[0]!;
const precioDe = ({ db }: ObraSesion, id: string) => db.obtener("recursos", id)!.precio;

describe("la tarifa", () => {
  it("es la de la memoria de cálculo, paso a paso", () => {
    const fichas = catalogoReferenciaHm2026().map(maquina => normalizarFicha(maquina));
    // The parts add up in cents: possession is 28.43 + 17.37 = 45.80, operation is 48.28 + 12.07 +
    // 3.84 + 22.74 + 0 = 86.93, and the rate is their sum, 132.73. The dry rate takes possession
    // plus maintenance only: 45.80 + 22.74 = 68.54.
    expect(calcularEquipoHm(fichas[0]!)).toEqual({
      vidaHoras: 10_000,
      valorRescate: 73_000,
      ima: 248_200,
      depreciacionHm: 28.43,
      interesSeguroHm: 17.37,
      posesionHm: 45.8,
      combustibleHm: 48.28,
      lubricantesHm: 12.07,
      neumaticosHm: 3.84,
      mantenimientoHm: 22.74,
      operadorCostoHm: 0,
      operacionHm: 86.93,
      tarifaSecaHm: 68.54,
      tarifaHm: 132.73,
    });
    // In catalogue order. Later tests reuse the first three figures, so a change in the catalogue
    // or the formula moves their expectations too.
    expect(fichas.map(ficha => calcularEquipoHm(ficha).tarifaHm)).toEqual([
      132.73, 240.67, 239.68, 155.99, 241.97, 20.08, 8.36,
    ]);
  });

  it("sin vida ni horas no divide entre cero", () => {
    // The zeros are set after normalizing because `normalizarFicha` rejects annual hours outside
    // 100 to 8760. Zero life hours count as 1, which keeps the divisions finite.
    const ficha = { ...normalizarFicha(BASE), vidaAnios: 0, horasAnio: 0 };
    expect(calcularEquipoHm(ficha)).toMatchObject({ vidaHoras: 1, ima: 100_000, interesSeguroHm: 0 });
  });

  // A day is eight hours: 10.01 × 8 = 80.08. Accents, capitals and the plural make no difference,
  // and a unit that is not a day keeps the hourly rate.
  it.each([
    ["hm", 10.01],
    ["Día", 80.08],
    ["dias", 80.08],
    ["und", 10.01],
  ])("por %s es %d", (und, precio) => expect(precioSegunUnidad(10.01, und)).toBe(precio));
});

describe("la ficha escrita", () => {
  it("lee los números como el resto del programa y completa lo que falta", () => {
    // Commas are read by context: thousands in «1,250,000.50», decimal in «3,4». An empty text
    // becomes 0, whereas an absent field takes its default, such as 5 years of life.
    const ficha = normalizarFicha({
      ...BASE,
      valorAdquisicion: "1,250,000.50",
      galHora: "3,4",
      rescatePct: "",
    });
    expect(ficha).toMatchObject({
      valorAdquisicion: 1_250_000.5,
      galHora: 3.4,
      rescatePct: 0,
      vidaAnios: 5,
      combustibleTipo: "Diésel B5",
    });
  });

  // Each case spoils a valid sheet. Tyres costing 100,000 equal the machine's value, so the limit
  // is strict. `toThrow` with a text looks for it inside the message, which lets the last case
  // give only the beginning.
  it.each([
    [{ codigo: " " }, "Código: ingrese un código para la ficha del equipo (ej. HM-01)."],
    [{ nombre: "" }, "Equipo: ingrese la descripción técnica de la máquina o equipo."],
    [{ horasAnio: "" }, "Horas anuales trabajadas: ingrese un número válido entre 100 y 8760."],
    [
      { valorAdquisicion: null },
      "Valor de adquisición sin IGV: ingrese un número válido entre 1 y 50000000.",
    ],
    [
      { costoNeumaticos: 100_000, vidaNeumaticosHoras: 1 },
      "Costo juego neumáticos: debe ser menor que el valor de adquisición del equipo.",
    ],
    [{ costoNeumaticos: 10 }, "Vida útil neumáticos (h): indique las horas de duración"],
  ])("con %j se rechaza", (campos, mensaje) =>
    expect(() => normalizarFicha({ ...BASE, ...campos })).toThrow(mensaje),
  );
});

describe("las fichas de la obra", () => {
  it("se guardan en su orden, avisan del cambio y no admiten dos con un código", () => {
    const sesion = obraVacia();
    const avisos: string[][] = [];
    sesion.on("cambio", ({ tablas }) => avisos.push(tablas));
    // Copied before the load, to prove that the version rises even though the sheets are not rows
    // of a table.
    const { version } = sesion.db;
    expect(operar(sesion, "cargar2026")).toMatchObject({ ok: true });
    expect([avisos, sesion.db.version > version]).toEqual([[["recursos"]], true]);
    expect(() => operar(sesion, "cargar2026")).toThrow("La obra ya cuenta con fichas de costo horario HM.");

    // Renaming the first sheet must keep its position and deleting the second must leave the
    // others in order. The code « hm-07» clashes with HM-07 because spaces and capitals do not
    // count, and the rejected save adds nothing.
    const [primera, segunda] = leerEquiposHm(sesion);
    operar(sesion, "guardarFicha", { ficha: { ...primera, nombre: "Otra" } });
    operar(sesion, "borrarFicha", { id: segunda!.id });
    expect(() => operar(sesion, "guardarFicha", { ficha: { ...BASE, codigo: " hm-07" } })).toThrow(
      "Ya existe una ficha de equipo con el código «hm-07».",
    );
    expect(leerEquiposHm(sesion).map(({ codigo }) => codigo)).toEqual([
      "HM-01",
      "HM-03",
      "HM-04",
      "HM-05",
      "HM-06",
      "HM-07",
    ]);
    expect(leerEquiposHm(sesion)[0]!.nombre).toBe("Otra");
  });

  // One text is not JSON at all; the other holds a good sheet and one with 99 years of life, so
  // only M-1 is readable.
  it.each([
    ["{", []],
    [JSON.stringify({ fichas: [BASE, { ...BASE, codigo: "M-2", vidaAnios: 99 }] }), ["M-1"]],
  ])("lo que no se puede leer se conserva aparte antes de escribir", (guardado, legibles) => {
    const sesion = obraVacia();
    sesion.db.setLocal("equipos_hm_v1", guardado);
    expect(ver(sesion).filas.map(({ codigo }) => codigo)).toEqual(legibles);
    expect(ver(sesion).avisos.at(-1)).toMatch(/^Hay fichas guardadas que no se pudieron leer/);
    // The first write replaces the document, so the original text must be copied to the damaged
    // key beforehand or the unreadable sheets would be lost. Once it is set aside, the warning
    // goes away.
    operar(sesion, "guardarFicha", { ficha: { ...BASE, codigo: "N-1" } });
    expect(sesion.db.getLocal("equipos_hm_v1_danado")).toBe(guardado);
    expect(ver(sesion).filas.map(({ codigo }) => codigo)).toEqual([...legibles, "N-1"]);
    expect(ver(sesion).avisos).toEqual([]);
  });

  it("la hora del operador viene de Mano de obra, y una fuera de rango no se guarda", () => {
    const sesion = obraVacia();
    operar(sesion, "guardarFicha", { ficha: { ...BASE, potenciaHp: 20 } });
    expect(() => operar(sesion, "sincronizarOperario")).toThrow("Calcule primero la categoría Operario");
    operarManoObra(sesion, { op: "cargar2026" });
    const hh = ver(sesion).hhOperario!;
    expect(operar(sesion, "sincronizarOperario")).toMatchObject({
      mensaje: expect.stringMatching(
        /^Tarifa referencial de Operario actualizada a \d+\.\d\d \/ hh en 1 ficha\. En maquinaria/,
      ),
    });
    expect(ver(sesion).filas[0]!.operadorHh).toBe(hh);
    // The huge wage pushes the operator's hour above 1000. The sync must fail without touching the
    // sheet, which keeps the earlier hour.
    escribir(sesion, "mo_categorias", { id: sesion.db.listado("mo_categorias")[0]!.id, jornal: 99_999 });
    expect(() => operar(sesion, "sincronizarOperario")).toThrow(
      "Tarifa HH operador: ingrese un número válido entre 0 y 1000.",
    );
    expect(ver(sesion).filas[0]!.operadorHh).toBe(hh);
  });
});

describe("los recursos", () => {
  it("se enlazan por el nombre, al primero libre", () => {
    const sesion = obraVacia();
    operar(sesion, "cargar2026");
    // Creation order decides: EQ-1 comes before HM-01 and matches the first sheet by a word, so it
    // wins over the equal code. EQ-2 matches despite its accent, and HERR is passed over because
    // its unit is a percentage.
    equipo(sesion, "EQ-1", "RETROEXCAVADORA S/LLANTAS");
    equipo(sesion, "HM-01", "Otra cosa");
    equipo(sesion, "EQ-2", "Mini excavadóra");
    equipo(sesion, "HERR", "Vibrador", "%MO");
    expect(operar(sesion, "vincular")).toMatchObject({
      mensaje: "Se vincularon 2 fichas con recursos de Equipo por coincidencia de nombre/código.",
    });
    expect(ver(sesion).filas.map(({ recursoCod }) => recursoCod)).toEqual([
      "EQ-1",
      "EQ-2",
      "",
      "",
      "",
      "",
      "",
    ]);
    expect(ver(sesion).avisos).toEqual([
      "1 recurso de tipo Equipo en el catálogo aún sin ficha HM vinculada (HM-01).",
    ]);
    expect(operar(sesion, "vincular")).toMatchObject({
      mensaje: expect.stringMatching(/^No se hallaron coincidencias automáticas nuevas/),
    });
  });

  it("siguen siendo de su ficha cuando cambian de código, también en las fichas de antes", () => {
    const sesion = obraVacia();
    const id = equipo(sesion, "EQ-1");
    const ficha = { ...normalizarFicha(BASE), recursoCod: "eq-1" };
    // Written straight to storage to imitate a sheet that knows its resource only by code, here in
    // lower case. `vincularAntiguas` must run before the code changes, while the code still finds
    // the resource.
    sesion.db.setLocal(EQUIPOS_HM, JSON.stringify({ version: 1, fichas: [ficha] }));
    vincularAntiguas(sesion);
    const suyo = () => ver(sesion).filas.map(({ recursoCod, recursoDesc }) => [recursoCod, recursoDesc]);
    sesion.guardarFilas("recursos", [{ id, cod: "EQ-9" }]);
    expect(suyo()).toEqual([["EQ-9", "Equipo"]]);
    sesion.deshacer();
    expect(suyo()).toEqual([["EQ-1", "Equipo"]]);
    equipo(sesion, "EQ-2", "Grúa");
    // A different code written in the sheet prevails over the link it already had.
    operar(sesion, "guardarFicha", { ficha: { ...leerEquiposHm(sesion)[0]!, recursoCod: "EQ-2" } });
    expect(suyo()).toEqual([["EQ-2", "Grúa"]]);
  });

  it("se crean con un código libre, su índice y su tarifa", () => {
    const sesion = obraVacia();
    operar(sesion, "cargar2026");
    // Both codes are taken, regardless of capitals, so the new resource must get HM-03-2. Index 49
    // is deleted first to show that the operation puts it back.
    equipo(sesion, "hm-03");
    equipo(sesion, "HM-03-1");
    for (const { id, cod } of sesion.db.listado("iu")) if (cod === "49") sesion.db.borrar("iu", id);
    const { id } = leerEquiposHm(sesion)[2]!;
    expect(operar(sesion, "crearEnRecursos", { id })).toEqual({
      ok: true,
      mensaje: "Recurso HM-03-2 (239.68 / hm, IU 49) creado y vinculado en Recursos.",
    });
    expect(sesion.db.listado("recursos").at(-1)).toMatchObject({ cod: "HM-03-2", precio: 239.68, iu: "49" });
    expect(sesion.db.listado("iu").at(-1)).toMatchObject({ cod: "49" });
    expect(ver(sesion).filas[2]).toMatchObject({ recursoCod: "HM-03-2", diferencia: 0 });
  });

  it("no se crean si su ficha no se puede vincular", () => {
    const sesion = obraVacia();
    // Two sheets with one code cannot come from `guardarFicha`, so they are stored directly.
    // Linking fails on the duplicate, and no resource may be left behind.
    const fichas = [1, 2].map(id => ({ ...normalizarFicha(BASE), id: `${id}` }));
    sesion.db.setLocal(EQUIPOS_HM, JSON.stringify({ version: 1, fichas }));
    const { id } = leerEquiposHm(sesion)[0]!;
    expect(() => operar(sesion, "crearEnRecursos", { id })).toThrow("Ya existe una ficha de equipo");
    expect(sesion.db.contar("recursos")).toBe(0);
  });

  it("reciben la tarifa en su unidad; con contrato, previo permiso, y se deshace", () => {
    const sesion = obraVacia();
    operar(sesion, "cargar2026");
    const [primera, segunda] = leerEquiposHm(sesion);
    const porDia = equipo(sesion, "E-1", "x", "día");
    // Within a cent of the second rate, 240.67, so it counts as current: the confirmation speaks
    // of 1 rate, and 240.674 stays as it was. The daily one gets 132.73 × 8 = 1061.84.
    const igual = equipo(sesion, "E-2", "x", "hm", 240.674);
    operar(sesion, "guardarFicha", { ficha: { ...primera, recursoCod: "e-1" } });
    operar(sesion, "guardarFicha", { ficha: { ...segunda, recursoCod: "E-2" } });
    escribir(sesion, "contrato", { cod: "C" });
    expect(operar(sesion, "aplicar")).toMatchObject({
      confirmar: expect.stringContaining("actualizar 1 tarifa de equipo en Recursos"),
    });
    operar(sesion, "aplicar", { confirmado: true });
    expect([precioDe(sesion, porDia), precioDe(sesion, igual)]).toEqual([1061.84, 240.674]);
    expect(operar(sesion, "aplicar")).toMatchObject({
      mensaje: "Todos los equipos vinculados en Recursos ya tienen la tarifa HM vigente.",
    });
    // A single undo restores the empty price, so the preceding `aplicar`, which had nothing to
    // change, must not add a step of its own.
    sesion.deshacer();
    expect(precioDe(sesion, porDia)).toBeNull();
  });
});
