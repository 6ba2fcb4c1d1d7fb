// Dos personas piden lo mismo al programa, cada una sin saber de la otra: queda como si lo hubiera pedido una.
import { expect, it } from "vitest";
import { type DosPersonas, dosPersonas } from "../../../pruebas/dos-personas";
import type { ObraSesion } from "../db/sesion";
import { llenarObra, type Tablas } from "../puente/obra-de-prueba";
import { PuenteMotor } from "../puente/puente";
import { metradoFinal } from "../servicios/cierre/metrado-final";
import { operarRecepcion } from "../servicios/cierre/recepcion-operar";
import { operarVersiones } from "../servicios/contrato/programa-versiones-operar";
import { bloqueoRegularizaciones } from "../servicios/indices/regularizaciones-controles";
import {
  aplicarRegularizaciones,
  proponerRegularizaciones,
} from "../servicios/indices/regularizaciones-operar";
import { operarMetrados } from "../servicios/metrados/metrados";
import { operarGastos } from "../servicios/presupuesto/gastos-generales";
import { operarSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-operar";
import { calcular, escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";

const HOY = "2024-04-05";
const SIN_CONTRATO: Tablas = {
  contrato: [],
  avances: [],
  programa: [],
  reajuste_monomio: [],
  reajuste_indice: [],
};
const motorDe = (sesion: ObraSesion) =>
  new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );

function registrarAdicional(sesion: ObraSesion, desc = "Muro", metd = 10): void {
  operarSubpresupuestos(sesion, { op: "nuevoAdicional" }, calcular(sesion));
  escribir(sesion, "partidas", {
    item: "01",
    cod: "N",
    desc,
    tipo: "Partida",
    und: "m3",
    rend: 4,
    metd,
    subp: "002",
  });
  escribir(sesion, "apu", { par: "N", rec: "MT1", met: "Cantidad", cant: 1 });
  escribir(sesion, "gg_desagregado", { pres: "002", tipo: "Fijo", desc: "Póliza", und: "glb", pu: 10 });
  escribir(sesion, "modif_docs", {
    id: sesion.db.listado("modif_docs")[0]!.id,
    res_fecha: "2024-03-10",
    plazo_dias: 60,
    resolucion: `RD ${metd}`,
  });
}

const aprobarAdicional = (sesion: ObraSesion) =>
  operarSubpresupuestos(sesion, { op: "aprobarAdicional", cod: "002", confirmado: true }, calcular(sesion));

function conIndiceProvisional(sesion: ObraSesion): void {
  llenarObra(sesion, { reajuste_tipo: [{ per: 1, tipo: "Provisional" }] });
  motorDe(sesion).cerrarPeriodo({ usuario: "Ana", fecha: HOY });
  escribir(sesion, "proyecto", { id: "proyecto", corte: 2 });
}

/** El mes 1, que se cerró con un índice provisional, ya tiene su definitivo. */
function conDefinitivo(sesion: ObraSesion, valor: number): void {
  const [indice] = sesion.db.listado("reajuste_indice");
  sesion.guardarFilas("reajuste_indice", [{ id: indice!.id, valor }]);
  sesion.guardarFilas("reajuste_tipo", [
    { id: sesion.db.listado("reajuste_tipo")[0]!.id, tipo: "Definitivo" },
  ]);
}

const operarPrograma = (sesion: ObraSesion, op: string, id?: string) =>
  operarVersiones(sesion, calcular(sesion), { op, id, confirmado: true }, HOY);

it.each<
  [que: string, tablas: string[], preparar: (s: ObraSesion) => unknown, pedir: (s: ObraSesion) => unknown]
>([
  [
    "aprobar el presupuesto como contrato",
    ["contrato"],
    s => llenarObra(s, SIN_CONTRATO),
    s => motorDe(s).aprobarContrato({ usuario: "Ana", doc: "Contrato 15", fechaDoc: "2024-02-10" }),
  ],
  [
    "aprobar un adicional",
    ["contrato", "modificaciones"],
    s => {
      llenarObra(s);
      registrarAdicional(s);
    },
    aprobarAdicional,
  ],
  [
    "desagregar los gastos generales",
    ["gg_desagregado"],
    s => llenarObra(s, SIN_CONTRATO),
    s => operarGastos(s, calcular(s), { op: "modo", modo: "Desagregado" }),
  ],
  [
    "cobrar una regularización",
    ["regularizaciones"],
    s => {
      conIndiceProvisional(s);
      conDefinitivo(s, 230);
    },
    s => proponerRegularizaciones(s, calcular(s), HOY, { confirmado: true }),
  ],
  [
    "pasar un metrado directo a la planilla",
    ["partidas", "metrados"],
    s => llenarObra(s, SIN_CONTRATO),
    s => operarMetrados(s, motorDe(s), { op: "pasarMetd", cod: "A", aplicar: true }, null),
  ],
  [
    "restaurar el programa",
    ["programa"],
    s => {
      llenarObra(s);
      operarPrograma(s, "guardar");
    },
    s => operarPrograma(s, "restaurar", s.db.listado("programa_version")[0]!.id),
  ],
])("%s", async (_, tablas, preparar, pedir) => {
  const obra: DosPersonas = await dosPersonas(preparar);
  const { ana, beto } = obra;
  const filas = ({ db }: ObraSesion) => tablas.map(tabla => db.listado(tabla));
  const antes = filas(ana.sesion);
  obra.luego(() => pedir(ana.sesion));
  const queda = filas(ana.sesion);
  expect(queda).not.toEqual(antes);
  obra.luego(() => pedir(beto.sesion));
  await obra.alDia();
  expect([ana, beto].map(({ sesion }) => filas(sesion))).toEqual([queda, queda]);
});

it("dos adicionales distintos que se aprobaron con el mismo código siguen siendo dos, cada uno con su análisis", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  for (const [{ sesion }, desc, metd] of [
    [ana, "Muro", 10],
    [beto, "Zanja", 20],
  ] as const)
    luego(() => {
      registrarAdicional(sesion, desc, metd);
      aprobarAdicional(sesion);
    });
  await alDia();
  for (const { db } of [ana.sesion, beto.sesion]) {
    const codigos = (["Muro", "Zanja"] as const).map(desc =>
      (["partidas", "contrato"] as const).map(
        tabla => db.listado(tabla).find(fila => fila.desc === desc)?.cod,
      ),
    );
    for (const [enPresupuesto, enContrato] of codigos) expect(enContrato).toBe(enPresupuesto);
    const aprobado = db.listado("modificaciones").map(({ par, cant }) => [par, cant] as const);
    expect(new Map(aprobado)).toEqual(new Map(codigos.map(([cod], i) => [cod, [10, 20][i]])));
  }
});

it.each(["ana", "beto"] as const)(
  "dos adicionales distintos con el mismo número tienen cada uno su presupuesto, y se aprueban aparte: sube antes %s",
  async primero => {
    const { luego, alDia, ...personas } = await dosPersonas(llenarObra);
    const { ana, beto } = personas;
    luego(() => registrarAdicional(ana.sesion, "Muro", 10));
    luego(() => registrarAdicional(beto.sesion, "Zanja", 20));
    await luego(personas[primero].subir);
    await alDia();
    const suyos = ({ db }: ObraSesion) =>
      db.listado("partidas").flatMap(({ desc, subp }) => {
        const suyo = db.listado("subpresupuestos").filter(({ cod }) => cod === subp);
        const documento = db.listado("modif_docs").find(({ cod }) => cod === suyo[0]?.doc);
        const gastos = db.listado("gg_desagregado").filter(({ pres }) => pres === subp);
        return subp ? [[desc, suyo.length, documento?.resolucion, gastos.length]] : [];
      });
    for (const { sesion } of [ana, beto]) {
      expect(suyos(sesion).sort()).toEqual([
        ["Muro", 1, "RD 10", 1],
        ["Zanja", 1, "RD 20", 1],
      ]);
      const codigos = sesion.db.listado("subpresupuestos").map(({ cod }) => cod);
      expect(codigos.sort()).toEqual(["002", "003"]);
    }
    luego(() => aprobarAdicional(ana.sesion));
    await alDia();
    const aprobadas = beto.sesion.db.listado("contrato").filter(({ origen }) => origen === "Adicional");
    expect(aprobadas).toHaveLength(1);
  },
);

it("el presupuesto de un mismo adicional es uno, aunque cada uno lo llamara a su manera", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    llenarObra(sesion);
    escribir(sesion, "modif_docs", { cod: "AD-01", tipo: "Adicional" });
  });
  for (const [{ sesion }, desc] of [
    [ana, "Muro"],
    [beto, "Muro de garita"],
  ] as const)
    luego(() =>
      operarSubpresupuestos(sesion, { op: "nuevoAdicional", doc: "AD-01", desc }, calcular(sesion)),
    );
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.listado("subpresupuestos")).toHaveLength(1);
});

it("de un trámite que dos empezaron a la vez, nadie perdió la casilla que marcaron los dos", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const marcar = ({ sesion }: typeof ana, id: string, marcas: object) =>
    luego(() => sesion.guardarFilas("val_estado", [{ id, per: 3, checklist: JSON.stringify(marcas) }]));
  marcar(ana, "a", { "OP:Plano": true, "OP:Acta": true });
  marcar(beto, "b", { "OP:Plano": true });
  await alDia();
  expect([ana, beto].map(({ sesion }) => listarConflictos(sesion))).toEqual([[], []]);
});

it.each(["0", "z"])("el metrado final que falta no reemplaza el que otra persona escribió (%s)", async id => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const cerrar = (corte: number) =>
    luego(() => {
      ana.sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
      expect(motorDe(ana.sesion).cerrarPeriodo({ usuario: "Ana", fecha: HOY })).toMatchObject({ ok: true });
    });
  const completar = ({ sesion }: typeof ana) =>
    operarRecepcion(sesion, calcular(sesion), { op: "metradoAcumulado", confirmado: true });
  cerrar(1);
  await alDia();
  const deMenos = { par: "B", fecha: "2024-04-10", cant: -20, estado: "Aprobado", doc: "Acta" };
  luego(() => ana.sesion.guardarFilas("avances", [deMenos]));
  cerrar(2);
  luego(() => ana.sesion.guardarFilas("metrado_final", [{ id, par: "A", cant_final: 3.33 }]));
  luego(() => completar(ana));
  luego(() => completar(beto));
  await alDia();
  for (const { sesion } of [ana, beto]) {
    expect(metradoFinal(sesion, calcular(sesion)).map(({ final }) => final)).toEqual([3.33, 180]);
    expect(listarConflictos(sesion)).toEqual([]);
  }
});

it("no se cierra cobrando lo que uno propuso con un índice que la nube no le aceptó", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(conIndiceProvisional);
  const regularizar = (sesion: ObraSesion) => {
    proponerRegularizaciones(sesion, calcular(sesion), HOY, { confirmado: true });
    aplicarRegularizaciones(sesion, { confirmado: true });
  };
  for (const [{ sesion }, indice] of [
    [ana, 230],
    [beto, 240],
  ] as const)
    luego(() => {
      sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
      conDefinitivo(sesion, indice);
      regularizar(sesion);
    });
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(bloqueoRegularizaciones(sesion, calcular(sesion))).toMatch("sugerida 180.16, registrada 270.24");
  luego(() => regularizar(beto.sesion));
  await alDia();
  expect(bloqueoRegularizaciones(ana.sesion, calcular(ana.sesion))).toBeNull();
  expect(ana.sesion.db.listado("calendario_manual")).toMatchObject([{ per: 2, rregm: 180.16 }]);
});
