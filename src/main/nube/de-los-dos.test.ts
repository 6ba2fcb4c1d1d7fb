import { randomUUID } from "node:crypto";
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { expect, it } from "vitest";
import { dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { operarPeriodo } from "../servicios/ejecucion/avances-periodo-operar";
import { calcular } from "../servicios/presupuesto-de-prueba";

const medir = ({ sesion }: Persona, cant: number, per: number) =>
  operarPeriodo(sesion, calcular(sesion), { op: "cantidad", per, cod: "C-1", cant }, "admin");

it.each([1, 2, 3, 4, 5, 6])(
  "si la conexión se corta en el pedido %i, la próxima vez se avisa qué midieron los dos y qué número cambió",
  async pedido => {
    const { ana, beto, luego, servidor } = await dosPersonas(sesion =>
      sesion.guardarFilas("partidas", [{ cod: "C-1", desc: "Losa", tipo: "Partida", und: "m3" }]),
    );
    for (const { sesion } of [ana, beto])
      luego(() => {
        sesion.guardarFilas("metrados", [{ par: "C-1", elem: "Eje 1", cdir: 5 }]);
        sesion.guardarFilas("bitacora", [{ ref: "CDI-001", titulo: "Vaciado" }]);
      });
    await ana.subir();
    let pedidos = 0;
    servidor.cortar = () => (++pedidos === pedido ? "despues" : undefined);
    await expect(beto.subir()).rejects.toThrow("Sin conexión");
    expect(await beto.subir()).toMatchObject({
      deLosDos: ["Metrados: C-1"],
      renumeradas: ["Bitácora: CDI-001 ahora es CDI-002"],
    });
    expect(await beto.subir()).toMatchObject({ deLosDos: [], renumeradas: [] });
    expect(await ana.subir()).toMatchObject({ deLosDos: ["Metrados: C-1"] });
    expect(await ana.subir()).toMatchObject({ deLosDos: [] });
  },
);

const PAGO = { ref: "CB-4", per: 3, concepto: "Valorización", importe: 10654.69, fecha: "2026-07-20" };
const MURO = { item: "09.01", cod: "AD2-01", desc: "Muro de contención", und: "m3", doc: "AD-02" };
const ZANJA = { item: "03.01", cod: "Z-1", desc: "Zanja", tipo: "Partida", und: "m3" };
const TOPOGRAFO = { tipo: "Variable", desc: "Topógrafo", cant: 1, pu: 3000 };
const AVANCE = { par: "03.02", cant: 5, fecha: "2026-05-28", doc: "Planilla 06" };
const ADELANTO = { tipo: "Directo", numero: "2", monto: 1000, fecha: "2026-06-10" };
const DE_MATERIALES = { tipo: "Materiales", monto: 1000, fecha: "2026-06-10" };
const MAYOR = { num: "MM-01-1", tipo: "Mayor metrado", par: "03.02", cant: 5, doc: "MM-01" };
const SIN_CARTA = { tipo: "Otra penalidad", supuesto: "Sin EPP", per: 4, fecha: "2026-06-10", monto: 300 };
const LLUVIA = { cod: "AP-01", f_ini: "2026-04-01", f_fin: "2026-04-05" };
const GASTOS = { cod: "MGG-01", amp: "AP-01", desde: "2026-04-01" };
const FACTURA = { ref: "CO-12", doc: "Factura 1300", importe: 3100, fecha: "2026-07-20" };
const YESO = { doc: "F001-77 Yeso", tipo: "Material", importe: 900, fecha: "2026-07-06" };
it.each([
  ["cobros", PAGO, { ...PAGO, fecha: "2026-07-21", doc: "Transferencia" }, ["Cobros: CB-4"]],
  ["cobros", PAGO, { ...PAGO, ref: "CB-5", fecha: "2026-07-21" }, ["Cobros: CB-4, CB-5"]],
  ["cobros", PAGO, { ...PAGO, ref: "CB-5", per: 4, fecha: "2026-07-21" }, []],
  ["costos", FACTURA, { ...FACTURA, doc: "Factura 1300 cemento", importe: 3658 }, ["Costos: CO-12"]],
  [
    "costos",
    FACTURA,
    { ...FACTURA, ref: null, doc: "FACTURA N° 1300", fecha: "2026-07-21" },
    ["Costos: CO-12, FACTURA N° 1300"],
  ],
  ["costos", FACTURA, FACTURA, []],
  ["costos", YESO, { ...YESO, doc: "F001-77 Yesos" }, ["Costos: F001-77 Yeso, F001-77 Yesos"]],
  ["costos", YESO, { ...YESO, doc: "F001-78 Cal", fecha: "2026-07-07" }, []],
  ["contrato", MURO, { ...MURO, desc: "Muro de contencion" }, ["Contrato: 09.01"]],
  ["contrato", MURO, { ...MURO, item: "09.02", desc: "Relleno" }, []],
  ["partidas", ZANJA, ZANJA, ["Partidas: Z-1, Z-1-2"]],
  ["partidas", ZANJA, { ...ZANJA, cod: "Z-2", item: "04.01" }, []],
  ["avances", AVANCE, AVANCE, ["Avances: 03.02"]],
  ["avances", AVANCE, { ...AVANCE, cant: 7 }, []],
  ["adelantos", ADELANTO, { ...ADELANTO, fecha: "2026-06-11" }, ["Adelantos: Directo"]],
  ["adelantos", DE_MATERIALES, { ...DE_MATERIALES, numero: "1" }, ["Adelantos: Materiales"]],
  ["gg_desagregado", TOPOGRAFO, TOPOGRAFO, ["Desagregado de gastos generales: Topógrafo"]],
  ["gg_desagregado", TOPOGRAFO, { ...TOPOGRAFO, pres: "002" }, []],
  ["modificaciones", MAYOR, { ...MAYOR, num: "MM-01-2" }, ["Modificaciones: 03.02"]],
  ["penalidades", SIN_CARTA, { ...SIN_CARTA, fecha: "2026-06-11" }, ["Penalidades: Sin EPP"]],
  ["ampliaciones", LLUVIA, { ...LLUVIA, f_ini: "2026-04-02" }, ["Ampliaciones de plazo: AP-01, AP-02"]],
  ["mgg", GASTOS, { ...GASTOS, desde: "2026-04-02" }, ["Mayores gastos generales: MGG-01, MGG-02"]],
  [
    "regularizaciones",
    { origen: 1, cobro: 3 },
    { origen: 1, cobro: 3 },
    ["Regularizaciones del reajuste: 1"],
  ],
  ["recepcion", { f_solicitud: "2026-06-01" }, { f_solicitud: "2026-06-02" }, ["Recepción de obra"]],
])(
  "lo mismo registrado por dos en %s con una diferencia queda dos veces, y se avisa",
  async (tabla, suyo, otro, aviso) => {
    const { ana, beto, luego } = await dosPersonas(({ db }) =>
      db.escribir("contrato", { item: "03.02", cod: "03.02", desc: "Tarrajeo", und: "m2" }),
    );
    luego(() => ana.sesion.guardarFilas(tabla, [{ id: "a", ...suyo }]));
    luego(() => beto.sesion.guardarFilas(tabla, [{ id: "b", ...otro }]));
    await ana.subir();
    expect(await beto.subir()).toMatchObject({ deLosDos: aviso });
    expect((await ana.subir()).deLosDos.length).toBe(aviso.length);
    // Quien ya los ve registra otro a sabiendas.
    luego(() => beto.sesion.guardarFilas(tabla, [{ id: "c", ...suyo }]));
    for (const persona of [beto, ana]) expect(await persona.subir()).toMatchObject({ deLosDos: [] });
  },
);

const DE_MARZO = { par: "C-1", fecha: "2026-03-20", cant: 5 };
it.each<[caso: string, deAna: (persona: Persona) => unknown, deBeto: (persona: Persona) => unknown]>([
  [
    "uno pasa el suyo al mes que el otro mide",
    ({ sesion }) => sesion.guardarFilas("avances", [{ id: "v", fecha: "2026-04-10" }]),
    persona => medir(persona, 7, 2),
  ],
  [
    "uno mide el mes y el otro registra una parte",
    persona => medir(persona, 7, 2),
    ({ sesion }) => sesion.guardarFilas("avances", [{ ...DE_MARZO, fecha: "2026-04-20" }]),
  ],
])("de una partida que se pagaría dos veces en un mes lo leen los dos: %s", async (_, deAna, deBeto) => {
  for (const orden of ["ana", "beto"] as const) {
    const juntos = await dosPersonas(({ db }) => {
      db.escribir("proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 2 });
      db.escribir("contrato", { item: "01", cod: "C-1", desc: "Losa", und: "m3", cbase: 90, pu: 5 });
      db.escribir("avances", { id: "v", ...DE_MARZO });
    });
    const { ana, beto, luego } = juntos;
    luego(() => deAna(ana));
    luego(() => deBeto(beto));
    const dicen = [];
    await juntos[orden].subir();
    for (const persona of orden === "ana" ? [beto, ana] : [ana, beto])
      dicen.push((await persona.subir()).deLosDos);
    expect(dicen).toEqual([["Avances: C-1"], ["Avances: C-1"]]);
  }
});

it.each([
  [true, []],
  [false, ["Avances: C-1"]],
])(
  "del parte de campo que otro envía a lo que se midió en el mes (ya subido: %s) se avisa %j",
  async (subio, avisos) => {
    const { servidor, ana, luego } = await dosPersonas(({ db }) => {
      db.escribir("proyecto", { id: "proyecto", inicio: LUNES, plazo: 90, corte: 1 });
      db.escribir("contrato", { item: "01", cod: "C-1", desc: "Losa", und: "m3", cbase: 90, pu: 5 });
    });
    const { obra, responsable, actividad: crear } = GestionDePrueba.conBase();
    const actividad = crear("A1", { partida: "C-1", unidad: "m3" });
    const datos = { actividad, responsable, fecha: LUNES, cantidad: 8, horas: 8, horasEquipo: 0 };
    const id = obra.guardar("partes", { ...datos, evidencia: "Foto" });
    obra.operar("confirmar_parte", { id });
    const enNube = servidor.obras.get("puente")!;
    enNube.gestion = obra.g;
    luego(() => medir(ana, 7, 1));
    if (subio) await ana.subir();
    const pedido = { id: randomUUID(), revision: obra.g.revision, accion: "marcar_avance", datos: { id } };
    luego(() => servidor.atender("POST", "/api/v1/obras/puente/gestion", JSON.stringify(pedido), "beto"));
    expect((await luego(ana.subir)).deLosDos).toEqual(avisos);
    expect(ana.sesion.db.contar("avances")).toBe(2);
  },
);
