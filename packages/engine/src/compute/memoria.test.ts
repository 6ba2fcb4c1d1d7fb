import { TABLES } from "@marevia/shared/catalogo";
import { expect, it } from "vitest";
import { TABLA_DE_CLAVE } from "../entrada";
import { closePeriod } from "../ops/cierres";
import type { EntradaParcial, FilaEntrada, ObraInput } from "../tipos";
import { Memoria } from "../util/memoria";
import { compute } from ".";
import { aplicar, type Campos, proyecto, tabla } from "./obra-de-prueba";

const OPCIONES = { hoy: "2025-06-30" };
const fijo = { doc: "D", fecha: "2025-01-02", estado: "Aprobado" };

/** Una obra pequeña que usa casi todo, con su primer mes cerrado. */
const inicial: EntradaParcial = {
  proyecto: proyecto({
    ...{ nombre: "Obra", codigo: "O-1", moneda: "PEN", regimen: "Ley 32069", inicio: "2025-01-10" },
    ...{ plazo: 120, corte: 1, gg: 0.1, ut: 0.05, igv: 0.18, ret: 0.05, ret_base: "Total con IGV" },
    ...{ reaj: "Sí", reaj_base: "Valorización (CD+GG+U)", ded_ad: "Sí", amort: "Proporcional", mono_mat: 1 },
    ...{ ad_dir: 100, fecha_ad_dir: "2025-01-10", ad_mat: 50, fecha_ad_mat: "2025-01-20", base_io: "1992" },
  }),
  iu: tabla([{ cod: "21" }, { cod: "39" }, { cod: "47" }]),
  recursos: tabla([
    { cod: "A", desc: "a", tipo: "Mano de obra", und: "hh", precio: 20, iu: "47" },
    { cod: "B", desc: "b", tipo: "Material", und: "kg", precio: 3, iu: "21" },
    { cod: "H", desc: "h", tipo: "Equipo", und: "%MO", iu: "21" },
  ]),
  subpresupuestos: tabla([
    { cod: "S2", formula: "F2" },
    { cod: "S1", gg_pct: 0.12 },
  ]),
  partidas: tabla([
    { item: "01", tipo: "Título", desc: "t", subp: "S1" },
    { item: "01.01", tipo: "Partida", cod: "P1", desc: "p", und: "m", rend: 8, metd: 10, subp: "S1" },
    { item: "01", tipo: "Título", desc: "u", subp: "S2" },
    { item: "01.01", tipo: "Partida", cod: "P2", desc: "q", und: "m", rend: 4, subp: "S2" },
  ]),
  apu: tabla([
    { par: "P1", rec: "A", met: "Cuadrilla", cuad: 1 },
    { par: "P1", rec: "B", met: "Cantidad", cant: 2 },
    { par: "P1", rec: "H", met: "% MO", pct: 0.05 },
    { par: "P2", rec: "B", met: "Cantidad", cant: 7 },
  ]),
  metrados: tabla([{ par: "P2", metodo: "Longitud", largo: 12 }]),
  polinomica: tabla([
    { iu: "47", mono: 1 },
    { iu: "21", mono: 2 },
    { iu: "39", mono: 3 },
  ]),
  polinomicaMono: tabla([{ mono: 1, modo: "Promedio ponderado" }]),
  ggDesagregado: tabla([{ tipo: "Fijo", desc: "Oficina", und: "glb", pu: 30 }]),
  contrato: tabla([
    { item: "01.01", cod: "P1", desc: "p", und: "m", cbase: 10, pu: 30, origen: "Base", subp: "S1", ...fijo },
    { item: "01.01", cod: "P2", desc: "q", und: "m", cbase: 12, pu: 21, origen: "Base", subp: "S2", ...fijo },
    { item: "02.01", cod: "P3", desc: "r", und: "m", cbase: 0, pu: 40, origen: "Adicional", ...fijo },
  ]),
  modificaciones: tabla([
    { num: "1", tipo: "Adicional", par: "P3", cant: 5, ...fijo },
    { num: "2", tipo: "Mayor metrado", par: "P1", cant: 2, ...fijo },
  ]),
  modifDocs: tabla([{ cod: "D", gg_monto: 25 }]),
  programa: tabla(["P1", "P2", "P3"].map(par => ({ par, ini: 1, dur: 4, monto_fijo: 90 }))),
  avances: tabla([
    { fecha: "2025-01-15", par: "P1", cant: 3, estado: "Aprobado", doc: "x" },
    { fecha: "2025-02-15", par: "P1", cant: 8, estado: "Aprobado", doc: "x" },
    { fecha: "2025-02-16", par: "P3", cant: 2, estado: "Aprobado", doc: "x" },
  ]),
  reajusteMonomios: tabla([
    { num: 1, elem: "MO", iu: "47", coef: 0.6, io: 100, iad: 101, iam: 102 },
    { num: 2, elem: "IPC", iu: "39", coef: 0.4, io: 100, iad: 101, iam: 102 },
  ]),
  reajusteIndices: tabla([1, 2, 3].flatMap(per => [1, 2].map(num => ({ num, per, valor: 100 + per * num })))),
  reajusteTipos: tabla([{ per: 1, tipo: "Provisional" }]),
  factoresInei: tabla([1, 2, 3, 4].map(m => ({ mes: `2025-0${m}`, factor: 1 + m / 100 }))),
  adelantos: tabla([
    { tipo: "Materiales", monto: 30, fecha: "2025-01-20", mono: 1, iam: 102 },
    { tipo: "Materiales", monto: 20, fecha: "2025-02-20", mono: 2, iam: 103 },
  ]),
  suspensiones: tabla([{ f_ini: "2025-02-01", f_reinicio: "2025-02-05" }]),
  penalidades: tabla([{ per: 2, monto: 5 }]),
  calendarioManual: tabla([{ per: 2, adirm: 10 }]),
  costos: tabla([{ ref: "1", fecha: "2025-01-20", tipo: "Material", importe: 9, doc: "f" }]),
  cobros: tabla([{ ref: "1", fecha: "2025-03-01", per: 1, concepto: "Valorización", importe: 9, doc: "f" }]),
  bitacora: tabla([{ ref: "1", fecha: "2025-01-20", estado: "Abierto" }]),
};

const cerrar = (obra: EntradaParcial, per: number): EntradaParcial => {
  const cerrada = aplicar(obra, closePeriod(obra, per, { fecha: "2025-03-05T10:00:00", usuario: "Ana" }));
  return { ...cerrada, proyecto: Object.freeze({ ...cerrada.proyecto!, corte: per + 1 }) };
};

/**
 * Las tablas que el motor rehace fila a fila: en ellas cada campo cuenta. Las demás se vuelven a leer enteras y
 * basta con quitar sus filas, cambiarlas de lugar o de período.
 */
const POR_FILAS: readonly string[] = [
  "recursos",
  "partidas",
  "apu",
  "metrados",
  "contrato",
  "modificaciones",
  "programa",
  "avances",
];

/** Los campos que el motor lee de cada tabla: cambiar otro no puede cambiar el resultado. */
function camposLeidos(obra: EntradaParcial): ReadonlySet<string> {
  const leidos = new Set<string>();
  const espiar = (clave: string) => (fila: FilaEntrada) =>
    new Proxy(fila, {
      get(f, campo: string) {
        leidos.add(`${clave}.${campo}`);
        return f[campo];
      },
    });
  const espiada = Object.entries(obra).map(([clave, filas]) => [
    clave,
    Array.isArray(filas) ? filas.map(espiar(clave)) : espiar(clave)(filas as FilaEntrada),
  ]);
  JSON.stringify(compute(Object.fromEntries(espiada), OPCIONES));
  return leidos;
}

/** Otro valor que el campo puede tomar tras una edición. */
function otroValor(campo: { kind: string; opciones?: readonly string[] }, actual: unknown): Campos[string] {
  if (campo.opciones) return campo.opciones.find(o => o !== actual) ?? null;
  if (campo.kind === "date") return "2025-02-10";
  if (campo.kind === "text" || campo.kind === "code") return `${actual ?? ""}9`;
  return campo.kind === "pct" ? 0.07 : typeof actual === "number" ? actual + 1 : 2;
}

it("lo que el motor recuerda de la obra nunca cambia un resultado", () => {
  let obra = cerrar(inicial, 1);
  const leidos = camposLeidos(obra);
  let ediciones = 0;
  const comprobar = (editada: EntradaParcial, edicion: string) => {
    // Una copia no tiene nada recordado: se calcula desde cero.
    const desdeCero = compute(structuredClone(editada), OPCIONES);
    const recordado = compute(editada, OPCIONES);
    // Como texto se comparan mucho más rápido; la diferencia, si la hay, la muestra `expect`.
    if (JSON.stringify(recordado) !== JSON.stringify(desdeCero))
      expect([edicion, recordado]).toEqual([edicion, desdeCero]);
    ediciones++;
  };
  for (const [clave, nombre] of Object.entries(TABLA_DE_CLAVE) as [keyof ObraInput, keyof typeof TABLES][]) {
    const esProyecto = clave === "proyecto";
    const filas = esProyecto ? [obra.proyecto!] : ((obra[clave] ?? []) as readonly FilaEntrada[]);
    const fila = filas.at(-1);
    if (!fila) continue;
    for (const campo of TABLES[nombre].fields) {
      const cuenta = esProyecto || POR_FILAS.includes(clave) || campo.key === "per";
      if (!cuenta || !leidos.has(`${clave}.${campo.key}`)) continue;
      const nueva = Object.freeze({ ...fila, [campo.key]: otroValor(campo, fila[campo.key]) });
      const editada = esProyecto ? nueva : Object.freeze([...filas.slice(0, -1), nueva]);
      comprobar({ ...obra, [clave]: editada }, `${clave}.${campo.key}`);
    }
    if (esProyecto) continue;
    // Quitar la primera fila corre la posición de las demás.
    obra = { ...obra, [clave]: Object.freeze(filas.slice(1).concat(filas[0]!)) };
    comprobar(obra, `${clave} reordenada`);
    comprobar({ ...obra, [clave]: Object.freeze(filas.slice(1)) }, `${clave} sin una fila`);
  }
  expect(ediciones).toBeGreaterThan(150);
}, 60_000);

it("el programa de una obra atrasada alcanza el mes de su último avance", () => {
  const proyecto = Object.freeze({ ...inicial.proyecto!, plazo: 60, obra_atrasada: "Sí" });
  const obra = { ...inicial, proyecto };
  const [avance] = inicial.avances!;
  const enAbril = Object.freeze([...inicial.avances!, { ...avance!, id: "abril", fecha: "2025-04-15" }]);
  const estado = (avances = inicial.avances!) => compute({ ...obra, avances }, OPCIONES).programa[0]!.est;
  expect([estado(), estado(enAbril)]).toEqual([expect.stringContaining("Revisar"), "OK"]);
});

it("un cierre se recalcula con el corte que se pide, no con el del cálculo anterior", () => {
  const cerrada = cerrar(cerrar(inicial, 1), 2);
  const obra: EntradaParcial = {
    ...cerrada,
    // Con otro plazo que al cerrar, los cierres se recalculan aparte.
    proyecto: Object.freeze({ ...cerrada.proyecto!, plazo: 130 }),
    reajusteIndices: Object.freeze(cerrada.reajusteIndices!.filter(f => f.per !== 2)),
  };
  const kDelSegundo = (corte: number) => compute(obra, { ...OPCIONES, corte }).calendario[1]!.kvig;
  expect([kDelSegundo(3), kDelSegundo(1)]).toEqual([null, "Pendiente"]);
});

it("el cálculo de hoy sigue del suyo, aunque en medio se calcule el de un cierre", () => {
  const memoria = new Memoria();
  const correr = (reglas: string, filas: number) =>
    memoria.etapa<string>("avances", [reglas, filas], previo => `${reglas} ${filas} tras ${previo?.[0]}`);
  correr("hoy", 1);
  correr("cierre", 1);
  expect(correr("hoy", 2)).toBe("hoy 2 tras h");
});
