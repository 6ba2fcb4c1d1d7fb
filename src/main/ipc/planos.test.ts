import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AsignacionGrupo } from "@marevia/shared/metrados/planos";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";
import { cuadrado, dibujo, type EntidadEscrita, modelo } from "../servicios/planos/planos-de-prueba";
import type { RespuestasPlanos } from "./planos";

let prueba: CanalesDePrueba;
let sesion: ObraSesion;
beforeEach(async () => {
  prueba = await canalesDePrueba({ test: true });
  sesion = await prueba.abrirObra();
  const partida = (cod: string, desc: string, und: string) => ({
    tipo: "Partida",
    item: cod,
    cod,
    desc,
    und,
  });
  sesion.guardarFilas("partidas", [
    partida("01", "Muro de ladrillo", "m2"),
    partida("02", "Zócalo", "m"),
    partida("03", "Varios", "Glb"),
    partida("04", "Acero", "kg"),
  ]);
});
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

const MUROS: EntidadEscrita[] = [
  ["LINE", 5, "A1", 8, "EJES", 11, 10],
  // Hay programas que repiten los identificadores.
  ["LINE", 5, "A1", 8, "EJES", 11, 20],
  cuadrado(10, 0, 0, 5, "B1", 8, "MUROS"),
  cuadrado(2, 0, 0, 5, "C1", 8, "VANOS"),
];
const escribir = (nombre: string, texto: string): string => {
  const ruta = join(prueba.escritorio.raiz, nombre);
  writeFileSync(ruta, texto);
  return ruta;
};
const plano = (entidades = MUROS, nombre = "Planta.dxf", insunits = 6) =>
  escribir(nombre, dibujo({ cabecera: [9, "$INSUNITS", 70, insunits], entidades }));

type Canal = keyof RespuestasPlanos;
const pedir = <C extends Canal>(canal: C, datos: object = {}) =>
  prueba.pedir<NonNullable<RespuestasPlanos[C]>>(canal, datos);
const falla = async (canal: Canal, datos: object = {}) => {
  const respuesta = await prueba.invocar(canal, datos);
  return respuesta.ok ? null : respuesta;
};
const L = "dxf|L|EJES|";
const S = "dxf|S|C|MUROS|";
const VANOS = "dxf|S|C|VANOS|";
const zocalo: AsignacionGrupo = { clave: L, par: "02", medida: "longitud" };
const muro: AsignacionGrupo = { clave: S, par: "01", medida: "area" };
const filas = () => sesion.db.listado("metrados");
const total = () => filas().reduce((suma, { largo }) => suma + (largo ?? 0), 0);

describe("abrir", () => {
  it("cambia de unidad sin leer otra vez el archivo y conserva sus avisos", async () => {
    const ruta = plano([...MUROS, ["TEXT"]], "Planta.dxf", 0);
    const leido = await pedir("planos:abrir", { ruta });
    expect(leido).toMatchObject({ unidad: 1, unidadDetectada: null, formato: "dxf" });
    expect(leido.avisos).toEqual([
      expect.stringMatching(/^El DXF no indica sus unidades/),
      "No se miden: textos (1).",
    ]);
    rmSync(ruta);
    const enPulgadas = await pedir("planos:recalcular", { unidad: 0.0254 });
    expect(enPulgadas.avisos).toEqual(leido.avisos);
    expect(enPulgadas.grupos.find(({ clave }) => clave === S)!.totales.area).toBeCloseTo(0.0645, 4);
    expect(await pedir("planos:recalcular", { unidad: -1 })).toMatchObject({ unidad: 0.0254 });
    expect(await falla("planos:recalcular", { explotarBloques: true })).toMatchObject({
      codigo: "plano",
      error: expect.stringContaining("No se pudo leer el plano: "),
    });
    expect(await pedir("planos:recalcular")).toMatchObject({ unidad: 0.0254, explotar: false });
  });

  it.each([
    ["plano.DWG", "Marevia lee planos DXF, no DWG"],
    ["modelo.rvt", "Marevia lee modelos IFC"],
    ["plano.pdf", "Elija un plano DXF"],
    ["vacio.ifc", "no tiene datos"],
  ])("rechaza %s", async (nombre, motivo) =>
    expect(await falla("planos:abrir", { ruta: escribir(nombre, "") })).toMatchObject({
      codigo: "plano",
      error: expect.stringContaining(motivo),
    }),
  );

  it.each([
    ["dxf", dibujo({ cabecera: [9, "$INSUNITS", 70, 6], entidades: MUROS.slice(0, 2) })],
    ["ifc", modelo("#1=IFCWALL('m',$,'x',$,'x',$,$,'1')", "#2=IFCWALL('n',$,'x',$,'x',$,$,'2')")],
  ])("de un %s cortado se lee lo que está entero, y se dice", async (formato, texto) => {
    const hasta = texto.lastIndexOf(formato === "dxf" ? "\n20\n" : "#2=");
    const { avisos, grupos } = await pedir("planos:abrir", {
      ruta: escribir(`Cortado.${formato}`, texto.slice(0, hasta)),
    });
    expect(avisos[0]).toMatch(/^El archivo está incompleto/);
    expect(grupos.map(grupo => grupo.n)).toEqual([1]);
  });

  it("el plano es de la obra para la que se leyó", async () => {
    const sinPlano = { codigo: "plano", error: "Cargue primero un plano." };
    expect(await falla("planos:vistaPrevia", { asignaciones: [zocalo] })).toMatchObject(sinPlano);
    await pedir("planos:abrir", { ruta: plano() });
    await prueba.abrirObra("Otra");
    expect(await falla("planos:importar", { asignaciones: [zocalo] })).toMatchObject(sinPlano);
  });
});

describe("importar", () => {
  beforeEach(() => pedir("planos:abrir", { ruta: plano() }));
  const importar = (asignaciones: AsignacionGrupo[], opciones = {}) =>
    pedir("planos:importar", { asignaciones, ...opciones });

  it("la segunda vez no cambia nada, y deshacer quita toda la importación", async () => {
    const previa = await pedir("planos:vistaPrevia", { asignaciones: [zocalo] });
    expect(previa).toMatchObject({ resumen: { filas: 2, nuevas: 2 }, identidad: "Planta.dxf" });
    expect(previa.porPartida).toMatchObject([{ par: "02", total: 30, unidades: ["m"] }]);
    expect((await importar([zocalo])).mensaje).toMatch(
      /^Metrados desde Planta\.dxf: 2 filas nuevas\. La lectura/,
    );
    expect(filas().map(({ ref }) => ref)).toEqual(["M001", "M002"]);
    expect(await importar([zocalo])).toMatchObject({
      iguales: 2,
      mensaje: "La planilla ya coincide con el plano: no hay cambios.",
    });
    expect(total()).toBe(30);
    sesion.deshacer();
    expect(filas()).toEqual([]);
  });

  it("una revisión del plano cambia solo lo que cambió", async () => {
    await importar([zocalo]);
    const [primera, , ...resto] = MUROS;
    await pedir("planos:abrir", { ruta: plano([primera!, ["LINE", 5, "D1", 8, "EJES", 11, 7], ...resto]) });
    const pedido = { asignaciones: [zocalo], quitarAusentes: true };
    expect(await pedir("planos:importar", pedido)).toMatchObject({ iguales: 1, nuevas: 1, borradas: 1 });
    expect(total()).toBe(17);
  });

  it("con otro nombre, un dibujo sin identidad propia se reconoce por sus elementos", async () => {
    await importar([zocalo]);
    const versiones = async (entidades: EntidadEscrita[]) => {
      const { anteriores } = await pedir("planos:abrir", { ruta: plano(entidades, "Planta rev C.dxf") });
      return anteriores.map(({ puedeSerVersion }) => puedeSerVersion);
    };
    expect(await versiones(MUROS.slice(0, 2))).toEqual([true]);
    expect(await versiones([["LINE", 5, "F7", 8, "CERCO", 11, 10]])).toEqual([false]);
  });

  it("los vanos se descuentan del muro", async () => {
    const { avisos } = await pedir("planos:vistaPrevia", { asignaciones: [{ ...muro, vanos: VANOS }] });
    expect(avisos).toEqual(["En la partida 01 se descuentan 1 fila de vanos de Capa VANOS (4.00 m²)."]);
    await importar([{ ...muro, vanos: VANOS }]);
    expect(filas().map(({ cdir, oper }) => [cdir, oper])).toEqual([
      [100, "Suma"],
      [4, "Resta"],
    ]);
  });

  it("reemplazar lo escrito a mano no deja sin grupo a las filas del plano", async () => {
    await importar([zocalo]);
    const [pisos, vacio, suelta] = sesion.guardarFilas("metrados", [
      { par: "02", tipo: "Grupo", elem: "Pisos típicos", veces: 5 },
      { par: "02", tipo: "Grupo", elem: "Sótano" },
      { par: "02", tipo: "Fila", elem: "A mano", largo: 3 },
    ]).ids;
    sesion.guardarFilas("metrados", [{ id: filas()[0]!.id, grupo: pisos }]);
    expect(await importar([zocalo], { reemplazarManuales: true })).toMatchObject({ borradas: 2 });
    const quedan = filas().map(({ id }) => id);
    expect(quedan).toContain(pisos);
    expect(quedan).not.toContain(vacio);
    expect(quedan).not.toContain(suelta);
  });

  it("sobre un metrado directo, se le suma o lo reemplaza, y la vista previa dice cuánto tendrá", async () => {
    const { id } = sesion.db.listado("partidas").find(({ cod }) => cod === "02")!;
    sesion.guardarFilas("partidas", [{ id, metd: 210 }]);
    const { porPartida, manuales } = await pedir("planos:vistaPrevia", { asignaciones: [zocalo] });
    expect(manuales).toMatchObject([{ par: "02", filas: 0, metd: 210, convive: false }]);
    expect(porPartida).toMatchObject([{ hoy: 210, tendra: { "000": 240, "010": 30 } }]);
    const metrado = () => prueba.ventana.motor!.resultado().partidas.find(p => p.id === id)!.met;
    await importar([zocalo]);
    expect(metrado()).toBe(240);
    sesion.deshacer();
    expect(metrado()).toBe(210);
    await importar([zocalo], { reemplazarManuales: true });
    expect(metrado()).toBe(30);
  });

  it("una fila corregida a mano se queda mientras el plano no cambie; si cambia, se decide", async () => {
    await importar([zocalo]);
    const [corregida] = filas();
    sesion.guardarFilas("metrados", [{ id: corregida!.id, elem: "Zócalo del patio", largo: 34.5 }]);
    expect(await importar([zocalo])).toMatchObject({ cambian: 0 });
    const [primera, , ...resto] = MUROS;
    const nuevo = [...primera!.slice(0, -1), 14] as unknown as EntidadEscrita;
    await pedir("planos:abrir", { ruta: plano([nuevo, ["LINE", 5, "A1", 8, "EJES", 11, 21], ...resto]) });
    const { resumen, filas: previas } = await pedir("planos:vistaPrevia", { asignaciones: [zocalo] });
    expect(resumen).toMatchObject({ cambian: 2, aMano: 1 });
    expect(previas[0]).toMatchObject({ estado: "cambia", largo: 14, antes: { largo: 34.5 } });
    await importar([zocalo]);
    expect(filas().map(({ largo }) => largo)).toEqual([34.5, 21]);
    expect(await importar([zocalo])).toMatchObject({ cambian: 0 });
    sesion.deshacer();
    await importar([zocalo], { tomarPlano: true });
    expect(filas().map(({ largo }) => largo)).toEqual([14, 21]);
  });

  it("la vista previa cuenta lo que ya no está en el plano hasta que se quite", async () => {
    await importar([zocalo]);
    await pedir("planos:abrir", { ruta: plano(MUROS.toSpliced(1, 1)) });
    const { porPartida } = await pedir("planos:vistaPrevia", { asignaciones: [zocalo] });
    expect(porPartida).toMatchObject([{ total: 10, hoy: 30, tendra: { "000": 30, "100": 10 } }]);
  });

  it("una unidad distinta se confirma", async () => {
    const distinta: AsignacionGrupo = { ...zocalo, par: "01" };
    expect(await falla("planos:importar", { asignaciones: [distinta] })).toMatchObject({
      codigo: "unidades",
      detalle: ["Capa EJES → 01: la partida se mide en m2 y lo asignado da m."],
    });
    expect(filas()).toEqual([]);
    expect(await importar([{ ...distinta, confirmaUnidad: true }])).toMatchObject({ nuevas: 2 });
  });

  it("el acero se confirma y queda dicho en el sustento", async () => {
    const barra = "#1=IFCREINFORCINGBAR('barra',$,'x',$,'x',$,$,$,$,0.0127,0.,6.)";
    const { grupos } = await pedir("planos:abrir", { ruta: escribir("acero.ifc", modelo(barra)) });
    const asignaciones = [{ clave: grupos[0]!.clave, par: "04", medida: "acero" }];
    expect(await falla("planos:importar", { asignaciones })).toMatchObject({ codigo: "acero" });
    const confirmada = { asignaciones, aceroConGanchos: true };
    expect(await pedir("planos:importar", confirmada)).toMatchObject({ nuevas: 1 });
    expect(filas()).toMatchObject([
      { metodo: "Acero", largo: 6, peso: 0.994, sust: expect.stringMatching(/#barra · .*\(confirmado\)$/) },
    ]);
    expect(await pedir("planos:importar", confirmada)).toMatchObject({ iguales: 1, nuevas: 0, cambian: 0 });
  });

  it.each<[string, object[]]>([
    ["Asigne al menos un grupo", []],
    ["ya no está en el plano", [{ ...zocalo, clave: "otro" }]],
    ["La partida «99» no existe", [{ ...zocalo, par: "99" }]],
    ["no tiene la medida elegida", [{ ...zocalo, medida: "area" }]],
    ["Factor no válido", [{ ...zocalo, f1: 0 }]],
    ["Veces no válido", [{ ...zocalo, veces: "2" }]],
    ["está asignado dos veces a la partida 02", [zocalo, zocalo]],
    ["un global no se mide desde el plano", [{ ...zocalo, par: "03" }]],
    ["los vanos deben ser otro grupo", [{ ...muro, vanos: S }]],
    ["no tiene áreas: no sirve como vanos", [{ ...muro, vanos: L }]],
    ["solo se aplica a un área", [{ ...zocalo, vanos: VANOS }]],
    ["no las dos cosas", [{ ...muro, vanos: VANOS, bruta: true }]],
    [
      "un vano se resta una sola vez",
      [
        { ...muro, vanos: VANOS },
        { clave: L, par: "01", medida: "longitud", f1: 2, vanos: VANOS },
      ],
    ],
    [
      "elija una de las dos",
      [
        { ...muro, vanos: VANOS },
        { ...muro, clave: VANOS },
      ],
    ],
  ])("%s", async (motivo, asignaciones) =>
    expect(await falla("planos:vistaPrevia", { asignaciones })).toMatchObject({
      codigo: "plano",
      error: expect.stringContaining(motivo),
    }),
  );
});
