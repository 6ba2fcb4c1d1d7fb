/*
 * Runs the metrado operations from end to end against an empty obra and the real engine, then
 * checks the stored rows, the error messages and the views. Changes go mostly through
 * operarMetrados, as the planillas would send them, while guardarFilas sets up data directly.
 * Quantities are read back from vistaMetrados, so a test also covers the path from the saved row
 * through the calculation to the screen. Each test starts with its own obra and input cache;
 * within a test the steps build on each other and their order matters.
 */
import { compute } from "@marevia/engine/compute";
import { LISTAS } from "@marevia/shared/catalogo";
import { beforeEach, describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { CacheInput } from "../entrada";
import { obraVacia } from "../presupuesto-de-prueba";
import { operarMetrados, vistaMetrados } from "./metrados";
import type { MotorMetrados } from "./metrados-propios";

let obra: ObraSesion;
let motor: MotorMetrados;

// This hook runs before those inside the describe blocks, so obra already exists when
// escribirPresupuesto fills it. resultado computes again on each call, with a fixed date so that
// results don't depend on the day.
beforeEach(() => {
  obra = obraVacia();
  const entrada = new CacheInput();
  motor = {
    resultado: () => compute(entrada.armar(obra), { hoy: "2026-03-01" }),
    planilla: () => entrada.adaptacion(obra),
  };
});

const operar = (op: string, datos: object = {}) =>
  operarMetrados(obra, motor, { op, ...datos }, null) as Record<string, unknown>;
const partidas = () => obra.db.listado("partidas");
const metrados = () => obra.db.listado("metrados");
const items = () => partidas().map(({ item, desc }) => `${item} ${desc}`);
/**
 * Looks the id up at the moment of the call. After a mover the same item belongs to another row,
 * so ids must not be assumed from an earlier lookup.
 */
const idDe = (item: string) => partidas().find(p => p.item === item)!.id;

/** Dos capítulos con una partida de cada unidad. */
function escribirPresupuesto() {
  // The code doubles as the description, which lets items() show which partida sits at each
  // number.
  const partida = (item: string, cod: string, und: string) => ({
    tipo: "Partida",
    item,
    cod,
    und,
    desc: cod,
  });
  obra.guardarFilas("partidas", [
    { tipo: "Título", item: "01", desc: "Estructuras", esp: "Estructuras" },
    partida("01.01", "CON", "m3"),
    partida("01.02", "ENC", "m2"),
    partida("01.03", "ACE", "kg"),
    { tipo: "Título", item: "02", desc: "Arquitectura" },
    partida("02.01", "PUE", "und"),
  ]);
}

describe("títulos y partidas", () => {
  beforeEach(escribirPresupuesto);

  it("lo nuevo queda tras lo que cuelga de su título, con el ítem y el código que siguen", () => {
    expect(operar("crearPartida", { padre: idDe("01"), desc: "Curado", und: "m2" })).toMatchObject({
      item: "01.04",
      cod: "P0001",
    });
    // Titles and partidas share one numbering under their parent: the partida just created took
    // 01.04, so the subtitle gets 01.05.
    expect(operar("crearTitulo", { padre: idDe("01") })).toMatchObject({ item: "01.05" });
    expect(operar("crearTitulo", { desc: "Instalaciones", esp: "Gas" })).toMatchObject({ item: "03" });
    // Skips 01, 01.01 and 01.02. The new rows must be listed before 02, although they were created
    // after it.
    expect(items().slice(3)).toEqual([
      "01.03 ACE",
      "01.04 Curado",
      "01.05 NUEVO SUBTÍTULO",
      "02 Arquitectura",
      "02.01 PUE",
      "03 Instalaciones",
    ]);
    // The undo returns the name of the last step, which shows that creating a title is a single
    // one.
    expect(obra.deshacer()).toBe("Nuevo título 03");
  });

  it("no repite un código, aunque cambien las mayúsculas, ni cuelga nada de una partida", () => {
    expect(() => operar("crearPartida", { padre: idDe("01"), cod: "con" })).toThrow(
      "La obra ya tiene una partida con código con.",
    );
    expect(() => operar("crearPartida", { padre: idDe("01.01") })).toThrow("Elija el título");
    expect(() => operar("crearTitulo", { padre: idDe("01.01") })).toThrow("Un título solo puede ir dentro");
    // From here on the obra has a subpresupuesto, so a top-level title must choose one. The rows
    // already written belong to none, so numbering inside 001 starts again at 01.
    obra.guardarFilas("subpresupuestos", [{ cod: "001", desc: "Expediente" }]);
    expect(() => operar("crearTitulo")).toThrow("Elija el subpresupuesto del título nuevo.");
    expect(operar("crearTitulo", { subp: "001" })).toMatchObject({ item: "01" });
  });

  it("mover intercambia los números de dos vecinas con todo lo que cuelga de ellas", () => {
    operar("mover", { id: idDe("01"), dir: 1 });
    expect(items()).toEqual([
      "01 Arquitectura",
      "01.01 PUE",
      "02 Estructuras",
      "02.01 CON",
      "02.02 ENC",
      "02.03 ACE",
    ]);
    // ACE is the last of its siblings. The failed move leaves no undo step, which is why the
    // deshacer below reverts the exchange of the two titles.
    expect(operar("mover", { id: idDe("02.03"), dir: 1 })).toEqual({ ok: false });
    obra.deshacer();
    expect(items()[0]).toBe("01 Estructuras");
  });

  it("no se elimina lo que otros usan", () => {
    expect(() => operar("eliminar", { id: idDe("01") })).toThrow(
      "El título 01 tiene 3 partidas o títulos: elimínelos o muévalos primero.",
    );
    // The link is a metrado row of ENC that points to CON. CON is therefore blocked by the
    // reference and ENC by having a row of its own.
    operar("vincular", { cod: "ENC", vinc: "CON" });
    expect(() => operar("eliminar", { id: idDe("01.01") })).toThrow(
      "La partida CON se usa en el vínculo de ENC: no se elimina desde Metrados.",
    );
    expect(() => operar("eliminar", { id: idDe("01.02") })).toThrow("tiene filas de metrado");
    expect(operar("eliminar", { id: idDe("02.01") })).toEqual({ ok: true });
    expect(() => operar("eliminar", { id: "otro" })).toThrow("ya no existe");
  });
});

describe("filas", () => {
  beforeEach(escribirPresupuesto);
  // The quantity shown in the tree for a code, or undefined if the code isn't there.
  const metrado = (cod: string) => vistaMetrados(obra, motor, {}).arbol.find(nodo => nodo.cod === cod)?.met;

  it("una planilla con grupo, descuento y vínculo mide lo que dice el motor", () => {
    const { id: grupo } = operar("agregarFila", { cod: "CON", tipo: "Grupo", elem: "Zapatas", veces: "2" });
    const { id } = operar("agregarFila", { cod: "CON", grupo });
    const { id: resta } = operar("agregarFila", { cod: "CON", despuesDe: id });
    const medidas = { largo: 2, ancho: 1, alto: 0.5 };
    operar("guardarFilas", {
      filas: [
        { id, ...medidas },
        { id: resta, ...medidas },
      ],
    });
    // The deduction stays outside the group. The group gives 2 × (2 × 1 × 0.5) = 2 and the
    // deduction takes away 1, so CON measures 1 and ENC, at a factor of 0,5, gets 0.5.
    operar("descuento", { ids: [resta, grupo], resta: true });
    operar("vincular", { cod: "ENC", vinc: "CON", factor: "0,5" });
    expect([metrado("CON"), metrado("ENC")]).toEqual([1, 0.5]);
    // References follow one series per obra, not per partida: the link row of ENC is M004.
    expect(metrados().map(({ ref, grupo: suyo }) => [ref, suyo])).toEqual([
      ["M001", null],
      ["M002", grupo],
      ["M003", null],
      ["M004", null],
    ]);
    // La forma de la partida ya no depende de sus filas.
    expect(partidas()[1]!.plantilla).toBe("Medidas");
    // Deleting a group takes its member with it, two rows in all. Only the deduction remains,
    // hence the -1 below.
    expect(operar("eliminarFilas", { ids: [grupo] })).toEqual({ borradas: 2 });
    expect(metrado("CON")).toBe(-1);
  });

  // Saving must not recreate a deleted row from the id and the few fields sent, because it would
  // have no partida.
  it("corregir una fila ya borrada no deja una fila sin partida", () => {
    const { id } = operar("agregarFila", { cod: "CON" });
    operar("eliminarFilas", { ids: [id] });
    expect(() => operar("guardarFilas", { filas: [{ id, largo: 3 }] })).toThrow("La fila ya no existe");
    expect(metrados()).toEqual([]);
  });

  it("el metrado directo pasa a la planilla con la misma cantidad", () => {
    obra.guardarFilas("partidas", [{ id: idDe("02.01"), metd: 12.5 }]);
    expect(() => operar("agregarFila", { cod: "PUE" })).toThrow("usa metrado directo (12.5 und)");
    // Without aplicar it only reports what would happen: no row is written. enFilas is null
    // because PUE has no rows yet.
    expect(operar("pasarMetd", { cod: "PUE" })).toEqual({ antes: 12.5, enFilas: null, despues: 12.5 });
    expect(metrados()).toHaveLength(0);
    operar("pasarMetd", { cod: "PUE", aplicar: true });
    expect([partidas().at(-1)!.metd, metrado("PUE")]).toEqual([null, 12.5]);

    // The direct figure is put back while its row still exists, so passing it again would count it
    // twice: 12.5 + 12.5 = 25. With quitar the direct figure is dropped and the row stays.
    obra.guardarFilas("partidas", [{ id: idDe("02.01"), metd: 12.5 }]);
    expect(operar("pasarMetd", { cod: "PUE" })).toEqual({ antes: 12.5, enFilas: 12.5, despues: 25 });
    operar("pasarMetd", { cod: "PUE", aplicar: true, quitar: true });
    expect([partidas().at(-1)!.metd, metrado("PUE")]).toEqual([null, 12.5]);
  });

  it("el acero de la planilla anterior pasa a barras, con lo que pesará antes de aceptarlo", () => {
    obra.guardarFilas("metrados", [
      { par: "ACE", metodo: "Acero", veces: 3, largo: 9, peso: 0.994 },
      { par: "ACE", metodo: "Acero", veces: 1, largo: 2, peso: 2.5 },
    ]);
    // 3 × 9 × 0.994 = 26.84 and 1 × 2 × 2.5 = 5, which add up to 31.84.
    const previa = { antes: 31.84, despues: 31.84, filas: 2 };
    expect(operar("convertirAcero", { cod: "ACE" })).toEqual(previa);
    expect(metrados()[0]!.tipo).toBeNull();
    operar("convertirAcero", { cod: "ACE", aplicar: true });
    // 0.994 kg/m is recognised as the 1/2 bar, which no longer needs its own weight. 2.5 matches
    // no diameter, so that row keeps it under "otro".
    expect(metrados().map(({ tipo, diam, peso }) => [tipo, diam, peso])).toEqual([
      ["Barra", "1/2", null],
      ["Barra", "otro", 2.5],
    ]);
    expect(metrado("ACE")).toBe(31.84);
    expect(() => operar("convertirAcero", { cod: "ACE" })).toThrow("no tiene filas de acero");
  });

  it("los lotes de una misma barra, que un modelo pesa uno por uno, se resumen juntos", () => {
    const lote = (largo: number, peso: number) => ({ par: "ACE", metodo: "Acero", largo, peso });
    // Both weights show as 0.617 and share a line. The lengths add up to 328.755, shown as 328.76.
    // Each lot is weighed and rounded on its own, 96.60 + 106.26 = 202.86; rounding only the total
    // would give 202.85.
    obra.guardarFilas("metrados", [lote(156.55, 0.617039), lote(172.205, 0.617036)]);
    const { planilla } = vistaMetrados(obra, motor, { par: "ACE" });
    expect(planilla!.diametros).toMatchObject([{ lbl: "otro (0.617 kg/m)", longitud: 328.76, peso: 202.86 }]);
  });

  it("las filas solo entran en un grupo de su partida", () => {
    const { id: grupo } = operar("agregarFila", { cod: "CON", tipo: "Grupo" });
    const { id: otra } = operar("agregarFila", { cod: "ACE", tipo: "Barra" });
    expect(() => operar("moverAGrupo", { ids: [otra], grupo })).toThrow("misma partida del grupo");
    const { id } = operar("agregarFila", { cod: "CON" });
    expect(operar("moverAGrupo", { ids: [id], grupo })).toEqual({ ok: true });
    expect(metrados().at(-1)).toMatchObject({ id, grupo });
    // With no ids there is nothing to move: the answer is ok false, not an error.
    expect(operar("moverAGrupo", { ids: [], grupo: "" })).toEqual({ ok: false });
  });
});

describe("lo que muestran las planillas", () => {
  it("la hoja continua trae títulos, partidas y filas, y lo que no cambió conserva su objeto", () => {
    escribirPresupuesto();
    operar("agregarFila", { cod: "ACE", tipo: "Barra" });
    // Eight rows that the later edit doesn't touch, to check that they keep their objects.
    const panos = Array.from({ length: 8 }, () => ({ par: "ENC", tipo: "Fila", largo: 2, alto: 3 }));
    obra.guardarFilas("metrados", panos);
    const { id } = operar("agregarFila", { cod: "PUE" });
    operar("guardarFilas", { filas: [{ id, cdir: 3 }] });
    const ver = () => vistaMetrados(obra, motor, { continua: true }).continua!;
    const antes = ver();
    const tipos = antes.map(fila => fila._tipo[0]).join("");
    expect(tipos).toBe("tppffffffffpfatpf");
    // Index 12 is the bar of ACE: a title, two partidas, the eight rows of ENC and the ACE partida
    // come before it.
    expect(antes[12]).toMatchObject({ _error: "falta la longitud", _parcial: null });
    operar("guardarFilas", { filas: [{ id, cdir: 4 }] });
    // Compares by identity, not by content. Correcting one row of PUE may replace only that row
    // and the line of its partida.
    const cambiadas = ver().filter((fila, i) => fila !== antes[i]);
    expect(cambiadas).toMatchObject([
      { _tipo: "partida", _total: 4 },
      { _tipo: "fila", _parcial: 4 },
    ]);
  });

  it("la configuración guarda solo lo que se envía", () => {
    // The second "bloque a" repeats the first apart from case, so it is not kept.
    operar("guardarConfig", { sectores: "Bloque A\nbloque a\nBloque B", acero: { "1/2": { kgm: 1.01 } } });
    operar("guardarConfig", { firmas: { General: " Ana Ruiz ", Revisado: "Luis Paz" } });
    // Solo llega la que se cambió.
    operar("guardarConfig", { firmas: { Revisado: "" } });
    const [provisionales] = LISTAS.especialidad;
    // The key comes from the catalogue, so the test doesn't depend on how that especialidad is
    // written.
    operar("guardarConfig", { firmas: { [provisionales]: "Eva Sol" } });
    operar("guardarConfig", { acero: { "1/2": { gancho: "0.2" }, "5/8": {} } });
    // Con la lista abierta, otra persona agregó el Bloque B.
    operar("guardarConfig", { antes: "Bloque A\nSótano", sectores: "Azotea\nBloque A\nSótano" });
    // The save above brings only the difference between antes and sectores, which is Azotea.
    // Bloque B stays because it wasn't in antes, and Sótano stays out because it was in both lists
    // and so isn't an addition.
    const { sectores, firmas, acero } = vistaMetrados(obra, motor, {});
    expect([sectores, firmas]).toEqual([
      ["Azotea", "Bloque A", "Bloque B"],
      { General: "Ana Ruiz", [provisionales]: "Eva Sol" },
    ]);
    // The gancho sent later joins the kgm saved before instead of replacing it, and the empty
    // entry for 5/8 doesn't count as a value of its own.
    expect(acero.filter(({ propio }) => propio)).toMatchObject([{ k: "1/2", kgm: 1.01, gancho: 0.2 }]);
    expect(() => operar("guardarConfig", { acero: { "1/2": { kgm: 0 } } })).toThrow("mayor que 0");
    // Con la lista abierta para agregar el Sótano, otra persona cambió el orden.
    const antes = sectores.join("\n");
    operar("guardarConfig", { antes, sectores: "Bloque B\nBloque A\nAzotea" });
    // Sent with the old order in antes, it adds Sótano at the end without undoing the reordering
    // saved just before.
    operar("guardarConfig", { antes, sectores: `${antes}\nSótano` });
    expect(vistaMetrados(obra, motor, {}).sectores).toEqual(["Bloque B", "Bloque A", "Azotea", "Sótano"]);
    // toString exists on every plain object, so the lookup of operations must not accept inherited
    // names.
    expect(() => operar("toString")).toThrow("Operación desconocida: toString");
  });
});
