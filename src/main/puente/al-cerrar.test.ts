// Los papeles del mes que se acaba de cerrar, después de lo que se registra ese mismo día.
import { readFileSync } from "node:fs";
import { afterEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { armar } from "../reportes/armar-de-prueba";
import type { ClaveCuerpo } from "../reportes/claves";
import { abrirLibro } from "../reportes/xlsx/recalculo-de-prueba";
import { armarInforme } from "./informe-residente/modelo";
import { llenarObra } from "./obra-de-prueba";
import type { Vistas } from "./vistas/index";

let prueba: CanalesDePrueba;
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

const INFORMES: readonly ClaveCuerpo[] = [
  ...(["informe", "informe_supervisor", "infobras", "f12b", "calendario", "adelantos", "cierre"] as const),
];
const enContrato = (fila: object) => prueba.pedir("datos:guardar", { tabla: "contrato", filas: [fila] });
const partidaB = () => prueba.ventana.sesion!.db.listado("contrato").find(({ cod }) => cod === "B")!;

async function conAdenda(cambiar: () => Promise<unknown>): Promise<void> {
  const adenda = { ambito: "parametros", doc: "Adenda 1", motivo: "Contrato" };
  await prueba.pedir("contrato:cambios", { ...adenda, confirmado: true });
  await cambiar();
  await prueba.pedir("contrato:cambios", { ...adenda, terminar: true });
}

async function aprobarPrograma(tipo: string): Promise<void> {
  await prueba.pedir("programa:versiones", { op: "guardar", tipo, doc: "Carta 2" });
  const { id } = prueba.ventana.sesion!.db.listado("programa_version").at(-1)!;
  await prueba.pedir("programa:versiones", { op: "aprobar", id, confirmado: true });
}

const OTRA = {
  ...{ item: "01.C", cod: "C", desc: "Otra", und: "m3", cbase: 5, pu: 10 },
  ...{ origen: "Base", doc: "Adenda 1", fecha: "2024-04-02", estado: "Aprobado" },
};

const ACELERADO = "Acelerado (R 207)";

it.each<[que: string, hacer: () => Promise<unknown>]>([
  [
    "otro precio de una partida por ejecutar",
    () => conAdenda(() => enContrato({ id: partidaB().id, pu: 40 })),
  ],
  ["otra cantidad", () => conAdenda(() => enContrato({ id: partidaB().id, cbase: 150 }))],
  ["una partida más", () => conAdenda(() => enContrato(OTRA))],
  [
    "una partida menos",
    () => conAdenda(() => prueba.pedir("datos:borrar", { tabla: "contrato", ids: [partidaB().id] })),
  ],
  [
    "una partida más y, con otra adenda, otros gastos generales",
    async () => {
      await conAdenda(() => enContrato(OTRA));
      const gastos = { tabla: "proyecto", filas: [{ id: "proyecto", gg: 0.2 }] };
      await conAdenda(() => prueba.pedir("datos:guardar", gastos));
    },
  ],
  ["otro programa", () => aprobarPrograma("Actualizado por modificación")],
  ["el programa con que se firmó el contrato", () => aprobarPrograma("Contractual")],
  ["un programa acelerado", () => aprobarPrograma(ACELERADO)],
])("no los cambia %s", async (_, hacer) => {
  prueba = await canalesDePrueba();
  const avance = {
    ref: "AV-1",
    fecha: "2024-03-20",
    par: "A",
    cant: 30,
    estado: "Aprobado",
    doc: "P",
  } as const;
  const proyecto = { regimen: "Ley 32069", bloq_planos: "No", base80: "Valorización sin IGV" } as const;
  llenarObra(await prueba.abrirObra(), { proyecto: [proyecto], avances: [avance] });
  await prueba.pedir("ops:cerrarPeriodo", {});
  const papeles = async () => {
    const { sesion, motor } = prueba.ventana;
    const dicen: unknown[] = [armarInforme(sesion!, motor!, 1, { hoy: motor!.hoyIso(), conBytes: false })];
    for (const clave of INFORMES) dicen.push((await armar(motor!, clave)).cuerpo);
    const { datos } = await prueba.pedir<{ datos: Vistas["programa"] }>("calc:vista", { vista: "programa" });
    const { prog, ejec, ia } = datos.indicadores[0]!;
    return [...dicen, prog, ejec, ia];
  };
  const antes = await papeles();
  await hacer();
  expect(await papeles()).toEqual(antes);
});

it("el mes que se controló con un programa acelerado lo sigue diciendo cuando se aprueba otro", async () => {
  prueba = await canalesDePrueba();
  llenarObra(await prueba.abrirObra(), { proyecto: [{ regimen: "Ley 32069", bloq_planos: "No" }] });
  await aprobarPrograma(ACELERADO);
  await prueba.pedir("ops:cerrarPeriodo", {});
  const papeles = async () => (await armar(prueba.ventana.motor!, "calendario")).cuerpo;
  const antes = await papeles();
  expect(antes).toContain("AC-1 (aprobado el");
  for (const tipo of [ACELERADO, "Actualizado por modificación"]) {
    await aprobarPrograma(tipo);
    expect(await papeles()).toBe(antes);
  }
});

it("en dólares, cada mes conserva el tipo de cambio con que se calculó su detracción", async () => {
  prueba = await canalesDePrueba();
  prueba.escritorio.dialogos.guardarArchivo = async (_, { propuesta }) => propuesta;
  const dolares = { moneda: "USD", tipo_cambio: 3.754, detraccion: 0.04 } as const;
  llenarObra(await prueba.abrirObra(), { proyecto: [dolares] });
  await prueba.pedir("ops:cerrarPeriodo", {});
  const dicen = async () => {
    const { datos } = await prueba.pedir<{ datos: Vistas["valorizacion"] }>("calc:vista", {
      vista: "valorizacion",
    });
    const { ruta } = await prueba.pedir<{ ruta: string }>("obra:exportarXlsx", { vista: "valorizacion" });
    const libro = await abrirLibro(readFileSync(ruta));
    const informes = ["valorizacion", "cierre"] as const;
    return [
      ...(await Promise.all(informes.map(async clave => (await armar(prueba.ventana.motor!, clave)).cuerpo))),
      JSON.stringify(libro.worksheets[0]!.getSheetValues()),
      `tipo de cambio ${datos._cab.tipo_cambio}`,
    ];
  };
  const antes = await dicen();
  for (const papel of antes) expect(papel).toContain("tipo de cambio 3.754");
  await prueba.pedir("datos:guardar", { tabla: "proyecto", filas: [{ id: "proyecto", tipo_cambio: 3.812 }] });
  expect(await dicen()).toEqual(antes);
});

it("un cobro que se anota después de cerrar el mes en que se pagó cuenta en él", async () => {
  prueba = await canalesDePrueba();
  llenarObra(await prueba.abrirObra(), { proyecto: [{ regimen: "Ley 32069", bloq_planos: "No" }] });
  await prueba.pedir("ops:cerrarPeriodo", {});
  const pago = { concepto: "Valorización", per: 1, importe: 100, estado: "Confirmado" };
  const filas = ["2024-03-30", "2024-04-02"].map(fecha => ({ ...pago, fecha }));
  await prueba.pedir("datos:guardar", { tabla: "cobros", filas });
  const { datos } = await prueba.pedir<{ datos: Vistas["infobras"] }>("calc:vista", { vista: "infobras" });
  expect(datos.avance.map(({ financiero }) => financiero)).toEqual([100, null, null]);
});
