// Ana y Beto registran y aprueban sin conexión lo que después se paga: cada cosa una vez, con lo suyo y como alguien la vio.

import { quienesNombran } from "@marevia/shared/catalogo";
import { expect, it } from "vitest";
import {
  comoTermina,
  type DosPersonas,
  dosPersonas,
  loPerdido,
  type Persona,
  segunQuienSube,
} from "../../../pruebas/dos-personas";
import type { FilaParcial } from "../db/filas/filas-db";
import type { ObraSesion } from "../db/sesion";
import { llenarObra, type Tablas } from "../puente/obra-de-prueba";
import { PuenteMotor } from "../puente/puente";
import { metradoFinal } from "../servicios/cierre/metrado-final";
import { operarRecepcion } from "../servicios/cierre/recepcion-operar";
import { aplicarAdelantos } from "../servicios/contrato/adelantos-aplicar";
import { operarAmpliaciones } from "../servicios/contrato/ampliaciones-operar";
import { operarVersiones } from "../servicios/contrato/programa-versiones-operar";
import { operarPeriodo } from "../servicios/ejecucion/avances-periodo-operar";
import { bloqueoRegularizaciones } from "../servicios/indices/regularizaciones-controles";
import {
  aplicarRegularizaciones,
  proponerRegularizaciones,
} from "../servicios/indices/regularizaciones-operar";
import { operarMetrados } from "../servicios/metrados/metrados";
import { operarGastos } from "../servicios/presupuesto/gastos-generales";
import { operarSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-operar";
import { calcular, escribir } from "../servicios/presupuesto-de-prueba";
import { avisosAlSincronizar } from "./avisos-al-sincronizar";
import { listarConflictos } from "./conflictos";
import { conflictoDe, recuperarConflicto } from "./recuperar-conflicto";

/**
 * A fixed "today" handed to the engine and to the services that take a date, so closings, program
 * versions and regularizations give the same result on whatever day the suite runs.
 */
const HOY = "2024-04-05";
/**
 * Spread into contract rows and modification rows alike, so a test item and the change that gives
 * it quantity share state, document and date unless the caller overrides them.
 */
const APROBADA = { estado: "Aprobado", doc: "Contrato 1", fecha: "2026-02-10" };
/**
 * Starting state for most cases: one contract item, C-1 "Losa", with 9 m3 at 5, and the cut at
 * period 2. Nothing uses AD-02 yet, so both people can pick that code while working apart.
 */
function conContrato(sesion: ObraSesion): void {
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 2 });
  const losa = { item: "01", cod: "C-1", desc: "Losa", und: "m3", cbase: 9, pu: 5, origen: "Base" };
  escribir(sesion, "contrato", { ...losa, ...APROBADA });
}
/**
 * Records progress for one item in a period. A number marks the progress as approved; with null
 * the spread adds nothing, so the change carries no state, and the cases use that to erase what
 * was measured. The calculation is redone on each call, so the item must already exist in that
 * session before it is measured.
 */
const medir = ({ sesion }: Persona, cod: string, cant: number | null, per = 1) =>
  operarPeriodo(
    sesion,
    calcular(sesion),
    { op: "lote", per, cambios: [{ cod, cant, ...(cant && { estado: "Aprobado" }) }] },
    "admin",
  );
/** Una partida adicional, su modificación y lo que se avanzó de ella en el mes. */
function agregar({ sesion }: Persona, desc: string, pu: number, otro?: FilaParcial): void {
  // The base quantity is 0, so the 100 that `pagado` prints as the current quantity comes entirely
  // from the modification saved below. Code and item number are fixed on purpose: two people
  // calling this collide on AD-02, and only the description and price tell their items apart.
  const suya = { item: "02", cod: "AD-02", desc, und: "m2", cbase: 0, pu, origen: "Adicional" };
  sesion.guardarFilas("contrato", [{ ...suya, ...APROBADA, ...otro }]);
  // `otro` is spread last in both rows, so a different document or date replaces the approved
  // defaults in the item and in its modification together.
  const aprobada = { num: "MA-01", tipo: "Adicional", par: "AD-02", cant: 100, ...APROBADA, ...otro };
  sesion.guardarFilas("modificaciones", [aprobada]);
}
/** «Muro 3 de 100 a 25»: lo que se paga de cada partida. */
const pagado = ({ sesion }: Persona): string =>
  calcular(sesion)
    .valorizacion.lineas.filter(({ cant_acum }) => cant_acum)
    .map(({ desc, cant_acum, cvig, pu }) => `${desc} ${cant_acum} de ${cvig} a ${pu}`)
    .sort()
    .join(", ");

// Each row gives a name, what the two people do, and the acceptable endings. An ending starts with
// the text from `pagado`, followed by what each person is told they lost. One ending means the
// result is the same whoever uploads first; two mean it depends on that order.
it.each<[caso: string, hacer: (obra: DosPersonas) => unknown, termina: string[][]]>([
  [
    "dos partidas: cada una se paga a su precio",
    ({ ana, beto, luego }) => {
      // Same code but different descriptions, so these are two items. Each measurement must follow
      // its own item: 3 of Muro at 25 and 7 of Cuneta at 4, with nothing lost by either person.
      luego(() => agregar(ana, "Muro", 25));
      luego(() => medir(ana, "AD-02", 3));
      luego(() => agregar(beto, "Cuneta", 4));
      luego(() => medir(beto, "AD-02", 7));
    },
    [["Cuneta 7 de 100 a 4, Muro 3 de 100 a 25"]],
  ],
  [
    "la misma partida: queda una, y se paga una vez",
    ({ ana, beto, luego }) => {
      // Here the description matches too, so both rows are the same item. The surviving quantity
      // is 3 or 7, not the sum of 10, and the person whose progress was dropped reads the full row
      // back.
      luego(() => agregar(ana, "Muro", 25));
      luego(() => medir(ana, "AD-02", 3));
      luego(() => agregar(beto, "Muro", 25));
      luego(() => medir(beto, "AD-02", 7));
    },
    [
      [
        "Muro 3 de 100 a 25",
        "Beto lee Avances AV-001 AD-02 Muro: La fila, Fecha 31/03/2026, Cantidad 7.00, Estado Aprobado, Documento / planilla Planilla de metrados ejecutados, período 1",
      ],
      [
        "Muro 7 de 100 a 25",
        "Ana lee Avances AV-001 AD-02 Muro: La fila, Fecha 31/03/2026, Cantidad 3.00, Estado Aprobado, Documento / planilla Planilla de metrados ejecutados, período 1",
      ],
    ],
  ],
  [
    "una que ya se presentó en un mes cerrado",
    async ({ ana, beto, luego }) => {
      // The cut is written in both sessions before anything else because Beto will measure in
      // period 2 while Ana's progress belongs to period 1.
      for (const { sesion } of [ana, beto]) sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
      luego(() => agregar(ana, "Muro", 25));
      luego(() => medir(ana, "AD-02", 3));
      // The closing detail repeats the figures Ana produced just before: 3 measured in the period,
      // 3 accumulated, out of 100 at 25. It has to agree with them, since it stands for what was
      // already presented under AD-02.
      const pagada = { per: 1, cod: "AD-02", desc: "Muro", und: "m2", cvig: 100, pu: 25, cper: 3, cacum: 3 };
      const cierre = { cierre_detalle: [pagada], cierres: [{ per: 1, estado: "Cerrado" }] };
      luego(() => ana.sesion.aplicarOperacion("Cerrar", cierre, {}));
      // Ana's closed month goes up before Beto creates his item, but he has not synchronized, so
      // he still takes AD-02 without knowing it is used in a closing.
      await luego(ana.subir);
      luego(() => agregar(beto, "Cuneta", 4, { doc: "RD 9", fecha: "2026-04-05" }));
      luego(() => medir(beto, "AD-02", 7, 2));
    },
    [["Cuneta 7 de 100 a 4, Muro 3 de 100 a 25"]],
  ],
  [
    "una sola, cuyo avance uno borra y escribe otra vez mientras el otro lo corrige: se paga una vez",
    async ({ ana, beto, luego, alDia }) => {
      luego(() => agregar(ana, "Muro", 25));
      luego(() => medir(ana, "AD-02", 3));
      // Both people need the same measured item first; otherwise Beto would be creating a second
      // progress record instead of correcting the shared one.
      await alDia();
      // Erasing and then writing 5 replaces the progress rather than editing it. If Beto's later 7
      // were kept beside the new record, 12 would be paid; the expected ending pays 7 and shows
      // Ana her 5.
      luego(() => medir(ana, "AD-02", null));
      luego(() => medir(ana, "AD-02", 5));
      luego(() => medir(beto, "AD-02", 7));
    },
    [["Muro 7 de 100 a 25", "Ana lee Avances AV-001 AD-02 Muro: Cantidad 5.00"]],
  ],
  [
    "la que uno quita con su modificación, y el otro mide",
    async ({ ana, beto, luego, alDia }) => {
      luego(() => agregar(ana, "Muro", 25));
      await alDia();
      const { db } = ana.sesion;
      luego(() => ana.sesion.borrarFilas("modificaciones", [db.listado("modificaciones")[0]!.id]));
      // The added item is the last contract row, after Losa, hence `at(-1)`. Its modification is
      // removed first. The two endings are all or nothing: either the item is gone and Beto reads
      // his lost 7, or it stays with its modification and Ana reads that both deletions were
      // dropped.
      luego(() => ana.sesion.borrarFilas("contrato", [db.listado("contrato").at(-1)!.id]));
      luego(() => medir(beto, "AD-02", 7));
    },
    [
      [
        "",
        "Beto lee Avances AV-001 AD-02: La fila, Fecha 31/03/2026, Cantidad 7.00, Estado Aprobado, Documento / planilla Planilla de metrados ejecutados, período 1",
      ],
      [
        "Muro 7 de 100 a 25",
        "Ana lee Contrato AD-02 Muro: La fila Borrada",
        "Ana lee Modificaciones MA-01 AD-02 Muro: La fila Borrada",
      ],
    ],
  ],
])("el mismo código para %s", async (_, hacer, termina) => {
  // Strict equality also checks the number of endings, so a case that starts to depend on the
  // upload order fails even if one of its endings is still right.
  expect(await segunQuienSube(conContrato, hacer, pagado)).toEqual(termina);
});

// `suyo` and `otro` hold the data that makes the two records different despite the shared code.
// The last column is the code the second one must receive, and its form depends on the table: a
// contract item gets a suffix, AD-02-2, while a modification document with the same code moves on
// to AD-03.
it.each<[tabla: string, cod: string, suyo: FilaParcial, otro: FilaParcial, siguiente: string]>([
  ["contrato", "AD-02", { desc: "Muro" }, { desc: "Cuneta" }, "AD-02-2"],
  ["ampliaciones", "AP-02", { f_ini: "2026-04-01" }, { f_ini: "2026-05-01" }, "AP-03"],
  ["suspensiones", "SU-02", { f_ini: "2026-04-01" }, { f_ini: "2026-05-01" }, "SU-03"],
  ["mgg", "MGG-02", { desde: "2026-04-01" }, { desde: "2026-05-01" }, "MGG-03"],
  ["mcd", "MCD-02", { concepto: "Andamios" }, { concepto: "Bombeo" }, "MCD-03"],
  ["modif_docs", "AD-02", { resolucion: "R.G. 50" }, { resolucion: "R.G. 61" }, "AD-03"],
  ["programa_version", "V3", { estado: "Borrador" }, { estado: "Aprobada" }, "V4"],
])(
  "dos registran en %s con el código %s: el segundo toma el que sigue, lo lee, y lo que nombra a cada una va con la suya",
  async (tabla, cod, suyo, otro, siguiente) => {
    const { ana, beto, luego, alDia } = await dosPersonas(conContrato);
    // The fields that refer to this table's codes come from the catalog rather than a list kept
    // here, so a reference added to the catalog is exercised by this test without editing it.
    const citas: readonly (readonly [tabla: string, campo: string])[] = quienesNombran(tabla);
    for (const [{ sesion }, id, datos] of [
      [ana, "a", suyo],
      [beto, "b", otro],
    ] as const) {
      luego(() => sesion.guardarFilas(tabla, [{ id, cod, ...datos }]));
      // The citing row's id is built from the id of the record it cites, "de a" or "de b". That is
      // what lets the final check find it after the code inside it has changed.
      for (const [cita, campo] of citas)
        luego(() => sesion.guardarFilas(cita, [{ id: `de ${id}`, [campo]: cod, per: 1 }]));
    }
    // The order matters: Ana uploads first and keeps the code, so the renumbering must show up in
    // the result of Beto's upload.
    await luego(ana.subir);
    const [cambio] = (await luego(beto.subir)).renumeradas;
    expect(cambio).toContain(`${cod} → ${siguiente}`);
    await alDia();
    // Both copies are checked, not just the one that was renumbered. For `programa_version`,
    // record "b" must read V4 on either side, and whatever cites it must have moved from V3 to V4
    // as well, while the rows citing "a" stay on V3.
    for (const { db } of [ana.sesion, beto.sesion])
      for (const [id, suyo] of Object.entries({ a: cod, b: siguiente })) {
        expect(db.obtener(tabla, id)?.cod).toBe(suyo);
        for (const [cita, campo] of citas)
          expect([cita, db.obtener(cita, `de ${id}`)?.[campo]]).toEqual([cita, suyo]);
      }
    // Renumbering is not a loss: both records survive, so neither person should be shown anything
    // to recover.
    expect([ana, beto].flatMap(loPerdido)).toEqual([]);
  },
);

it("un papel que dos anotan a su manera es uno, y lo que lo nombra sigue con él", async () => {
  // Two spellings of one guarantee number, differing in separators and leading zeros. They have to
  // be recognized as the same document even though the strings are not equal.
  const numeros = { ana: "CF 001-2026", beto: "CF-1/2026" };
  const termina = await segunQuienSube(
    conContrato,
    obra => {
      for (const quien of ["ana", "beto"] as const) {
        const { sesion } = obra[quien];
        const numero = numeros[quien];
        // The renewal dates differ so that the two renewals remain separate records; just the
        // guarantee they name is shared.
        const fecha = quien === "ana" ? "2026-04-01" : "2026-05-01";
        obra.luego(() => sesion.guardarFilas("garantias", [{ tipo: "Fiel cumplimiento", numero }]));
        obra.luego(() => sesion.guardarFilas("garantia_renov", [{ garantia: numero, fecha }]));
      }
    },
    ({ sesion: { db } }) =>
      [db.listado("garantias"), db.listado("garantia_renov")]
        .map(filas => filas.map(fila => ("numero" in fila ? fila.numero : fila.garantia)).join(" y "))
        .join(": "),
  );
  // One guarantee is left, under one of the two spellings, and both renewals carry that same
  // spelling. A renewal that kept the discarded one would name a guarantee that is no longer in
  // the table.
  expect(termina).toEqual([["CF 001-2026: CF 001-2026 y CF 001-2026"], ["CF-1/2026: CF-1/2026 y CF-1/2026"]]);
});

// `papel` is the document as Ana records it and `otro` is the single field in which Beto's
// differs. In `modificaciones`, for instance, both write M-1 for item C-1, she with 5 and he with
// 7.
it.each<[tabla: string, papel: FilaParcial, otro: FilaParcial]>([
  ["modificaciones", { num: "M-1", doc: "R-7", par: "C-1", cant: 5 }, { cant: 7 }],
  ["adelantos", { tipo: "Directo", numero: "1", fecha: "2026-03-10", monto: 5 }, { monto: 7 }],
  ["cobros", { concepto: "Valorización", fecha: "2026-05-22", importe: 5, doc: "F 5" }, { doc: "F 7" }],
  ["costos", { fecha: "2026-05-22", doc: "F 5", importe: 5, tipo: "Material" }, { tipo: "Equipo" }],
  ["penalidades", { tipo: "Otra penalidad", supuesto: "EPP", fecha: "2026-05-22", monto: 5 }, { monto: 7 }],
  ["mgg_comprobantes", { mgg: "MGG-01", numero: "F-5", fecha: "2026-05-05", importe: 5 }, { importe: 7 }],
  ["recepcion", { f_solicitud: "2026-09-11", comite: "Comité 5" }, { comite: "Comité 7" }],
  ["val_estado", { per: 2, f_infobras: "2026-05-10" }, { f_infobras: "2026-05-12" }],
  ["reajuste_tipo", { per: 1, tipo: "Provisional" }, { tipo: "Definitivo" }],
])(
  "los dos registran el mismo papel en %s: cuenta una vez, y quien perdió lo suyo lo lee",
  async (tabla, papel, otro) => {
    // Takes the first field of `otro` as the column to compare, so a new row in the table should
    // put one differing field there; further ones would go unchecked.
    const [columna, valor] = Object.entries(otro)[0]!;
    const finales = await segunQuienSube(
      conContrato,
      ({ ana, beto, luego }) => {
        luego(() => ana.sesion.guardarFilas(tabla, [papel]));
        luego(() => beto.sesion.guardarFilas(tabla, [{ ...papel, ...otro }]));
      },
      ({ sesion }) => (sesion.db.listado(tabla) as readonly FilaParcial[]).map(fila => fila[columna]).join(),
    );
    // The view joins that column over the whole table, so a single value proves a single row. With
    // the document counted twice the text would be "5,7" and match neither expected ending.
    expect(finales.map(([queda]) => queda)).toEqual([`${papel[columna]}`, `${valor}`]);
    // The first word of each loss notice is the name of its reader. One name per ending shows that
    // exactly one notice was given, to the person whose version was dropped.
    expect(finales.map(final => final.slice(1).map(una => una.split(" ")[0]))).toEqual([["Beto"], ["Ana"]]);
  },
);

// The last three numbers are Ana's copies, Beto's copies and the rows expected at the end. What
// remains is the larger count, not the sum: 2 and 1 leave 2, 1 and 3 leave 3. Copies made by one
// person are deliberate repeats, while copies matching across people are the same entry.
it.each([
  ["costos", { fecha: "2026-05-15", doc: "Planilla 3", importe: 850 }, 2, 1, 2],
  ["costos", { fecha: "2026-05-15", doc: "Planilla 3", importe: 850 }, 1, 3, 3],
  ["penalidades", { tipo: "Otra penalidad", supuesto: "Sin casco", fecha: "2026-05-15" }, 3, 2, 3],
])("las iguales que anotó una persona en %s son otras tantas", async (tabla, fila, deAna, deBeto, quedan) => {
  const termina = await segunQuienSube(
    conContrato,
    ({ ana, beto, luego }) => {
      // Each copy is saved on its own, without an id, so identical rows from one person enter as
      // separate records.
      for (let i = 0; i < deAna; i++) luego(() => ana.sesion.guardarFilas(tabla, [fila]));
      for (let i = 0; i < deBeto; i++) luego(() => beto.sesion.guardarFilas(tabla, [fila]));
    },
    ({ sesion }) => `${sesion.db.contar(tabla)}`,
  );
  expect(termina).toEqual([[`${quedan}`]]);
});

// The counterpart of the merging cases: everything matches except the named field, such as the
// issuer of a receipt. That difference is enough to keep both rows, and merging them would drop a
// real document.
it.each([
  ["mgg_comprobantes", { mgg: "MGG-01", numero: "E001-12", fecha: "2026-05-31" }, "emisor"],
  ["penalidades", { tipo: "Otra penalidad", supuesto: "EPP", fecha: "2026-05-20" }, "doc"],
])("dos papeles de %s con el mismo número son dos si lo dice su dato", async (tabla, papel, campo) => {
  const { ana, beto, luego, alDia } = await dosPersonas(() => {});
  luego(() => ana.sesion.guardarFilas(tabla, [{ ...papel, [campo]: "Uno" }]));
  luego(() => beto.sesion.guardarFilas(tabla, [{ ...papel, [campo]: "Otro" }]));
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.contar(tabla)).toBe(2);
});

// ——— Lo que se aprueba ———

const MODIFICACION = {
  ...{ num: "MM-01", tipo: "Mayor metrado", par: "P", cant: 5 },
  ...{ doc: "RD 1", fecha: "2026-03-05", estado: "Aprobado" },
};
const PARTIDA = { desc: "Muro", und: "m2", fecha: "2026-03-05", origen: "Adicional" };
// `campo` is the amount the approver was looking at, and `aprobado` is the word the table uses for
// its approved state, which varies: Aprobado, Aprobada or Confirmado.
it.each<[tabla: string, fila: FilaParcial, campo: string, aprobado: string]>([
  ["avances", { par: "P", fecha: "2026-03-10", estado: "Borrador" }, "cant", "Aprobado"],
  ["modificaciones", { ...MODIFICACION, estado: "Borrador" }, "cant", "Aprobado"],
  ["contrato", { cod: "AD-1", doc: "RD 1", estado: "Borrador", ...PARTIDA }, "pu", "Aprobado"],
  ["ampliaciones", { cod: "AP-01", f_ini: "2026-04-01", estado: "En trámite" }, "dias_apr", "Aprobada"],
  ["modif_docs", { cod: "AD-01", tipo: "Adicional", estado: "Borrador" }, "gg_monto", "Aprobado"],
  ["mcd", { cod: "MCD-01", concepto: "Andamio", estado: "Borrador" }, "monto", "Aprobado"],
  ["mgg", { cod: "MGG-01", amp: "AP-01", estado: "Borrador" }, "dias", "Aprobado"],
  ["cobros", { concepto: "Adelanto directo", doc: "F-1", estado: "Borrador" }, "importe", "Confirmado"],
])(
  "en %s se aprueba lo que se vio: si otra persona lo cambió a la vez, quien aprobó lo lee (%#)",
  async (tabla, fila, campo, aprobado) => {
    // Both upload orders are played out, because the approval must fall whether it arrives before
    // or after the change to the amount.
    for (const primero of ["ana", "beto"] as const) {
      const juntos = await dosPersonas(sesion => escribir(sesion, tabla, { id: "x", ...fila, [campo]: 10 }));
      const { ana, beto, luego, alDia } = juntos;
      // The two edits touch different fields, so merging field by field would find no clash and
      // leave 100 approved by someone who saw 10. The state therefore has to return to what it was
      // before the approval.
      luego(() => ana.sesion.guardarFilas(tabla, [{ id: "x", estado: aprobado }]));
      luego(() => beto.sesion.guardarFilas(tabla, [{ id: "x", [campo]: 100 }]));
      await juntos[primero].subir();
      await alDia();
      for (const { sesion } of [ana, beto])
        expect(sesion.db.obtener(tabla, "x")).toMatchObject({ estado: fila.estado });
      // The offered action tells the approver what to do again: collections are confirmed, the
      // other tables are approved.
      const accion = tabla === "cobros" ? "confirmar" : "aprobar";
      expect(listarConflictos(ana.sesion)).toMatchObject([{ accion, recuperable: true }]);
      // Beto's new amount stayed, so he has nothing to read; the notice belongs to Ana, whose
      // approval was withdrawn.
      expect(listarConflictos(beto.sesion)).toEqual([]);
    }
  },
);

it("quien aprobó lo que otra persona anulaba lee cómo quedó, y no que está por aprobar", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "modif_docs", { id: "x", cod: "AD-01", tipo: "Adicional", estado: "Borrador" }),
  );
  // Here both people write the state itself. The annulment prevails, so Ana must be offered
  // "recuperar" with both values, not "aprobar", which would suggest the document is still waiting
  // for her.
  luego(() => ana.sesion.guardarFilas("modif_docs", [{ id: "x", estado: "Aprobado" }]));
  luego(() =>
    beto.sesion.guardarFilas("modif_docs", [{ id: "x", estado: "Anulado", motivo_anula: "No va" }]),
  );
  await alDia();
  expect(listarConflictos(ana.sesion)).toMatchObject([
    { accion: "recuperar", campos: [{ quedo: "Anulado", perdio: "Aprobado" }] },
  ]);
});

const COBRO = { per: 1, concepto: "Valorización", importe: 54, doc: "F-1", estado: "Confirmado" };
const GASTOS = { cod: "MGG-01", amp: "AP-01", dias: 5, ip: 1, io: 1, estado: "Aprobado" };
// In each row Ana changes an amount and Beto changes something that gives that amount its meaning:
// the item, the type, the concept or another factor. The base row is already approved, so mixing
// both edits would produce an approved combination that neither of them saw.
it.each([
  ["modificaciones", MODIFICACION, { cant: 7 }, { par: "Q" }],
  ["modificaciones", MODIFICACION, { cant: 7 }, { tipo: "Deductivo" }],
  ["cobros", COBRO, { importe: 30 }, { concepto: "Detracción" }],
  ["mgg", GASTOS, { dias: 7 }, { io: 2 }],
])(
  "de lo aprobado en %s queda lo que escribió el último, como lo veía, y lo del otro vuelve con lo que él veía (%#)",
  async (tabla, fila, deAna, deBeto) => {
    for (const primero of ["ana", "beto"] as const) {
      const juntos = await dosPersonas(sesion => {
        // Both items exist so that Beto's move of the modification from P to Q points to a real
        // contract item.
        for (const cod of ["P", "Q"])
          escribir(sesion, "contrato", { id: cod, cod, desc: cod, cbase: 100, pu: 10, estado: "Aprobado" });
        escribir(sesion, tabla, { id: "x", ...fila });
      });
      const { ana, beto, luego, alDia } = juntos;
      const quedo = () => [ana, beto].map(({ sesion }) => sesion.db.obtener(tabla, "x"));
      luego(() => ana.sesion.guardarFilas(tabla, [{ id: "x", ...deAna }]));
      // Beto writes after Ana, and his version must win in either upload order: what counts is
      // when the edit was made, not when it arrived.
      luego(() => beto.sesion.guardarFilas(tabla, [{ id: "x", ...deBeto }]));
      await juntos[primero].subir();
      await alDia();
      // The result is the original row plus Beto's change alone. In the first case that is 5 on
      // item Q; Ana's 7 was meant for P and must not end up on Q.
      for (const queda of quedo()) expect(queda).toMatchObject({ ...fila, ...deBeto });
      expect(listarConflictos(beto.sesion)).toEqual([]);
      const [perdido] = listarConflictos(ana.sesion);
      // Recovering restores Ana's edit together with the context she had: 7 on item P, not 7 on
      // Beto's Q. It is an ordinary edit in her session, so it takes another synchronization to
      // reach Beto.
      luego(() => recuperarConflicto(ana.sesion, conflictoDe(ana.sesion, perdido!.id)));
      await alDia();
      for (const queda of quedo()) expect(queda).toMatchObject({ ...fila, ...deAna });
    }
  },
);

it("quien escribe otra vez su cantidad sobre la partida que quedó ya decidió: no le falta la de antes", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    for (const cod of ["P", "Q"])
      escribir(sesion, "contrato", { id: cod, cod, desc: cod, cbase: 100, pu: 10, estado: "Aprobado" });
    escribir(sesion, "modificaciones", { id: "x", ...MODIFICACION });
  });
  luego(() => ana.sesion.guardarFilas("modificaciones", [{ id: "x", cant: 7 }]));
  luego(() => beto.sesion.guardarFilas("modificaciones", [{ id: "x", par: "Q" }]));
  await alDia();
  expect(listarConflictos(ana.sesion)).toHaveLength(1);
  // After synchronizing, Ana sees the modification on item Q. Writing 8 there is a new decision
  // made with that in view, so her earlier 7 stops being pending.
  luego(() => ana.sesion.guardarFilas("modificaciones", [{ id: "x", cant: 8 }]));
  expect(listarConflictos(ana.sesion)).toEqual([]);
  // The conflict is settled by the new edit rather than discarded, so undoing that edit must bring
  // it back.
  luego(() => ana.sesion.deshacer());
  expect(listarConflictos(ana.sesion)).toHaveLength(1);
});

it("lo que se aprueba mientras otro le cambia el código a su partida sigue aprobado", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    escribir(sesion, "contrato", { id: "p", cod: "P", desc: "Losa", pu: 10 });
    escribir(sesion, "modificaciones", { id: "x", ...MODIFICACION, estado: "Borrador" });
  });
  luego(() => ana.sesion.guardarFilas("modificaciones", [{ id: "x", estado: "Aprobado" }]));
  // Code and reference change in one operation. The modification's `par` goes from P to P-2, but
  // it is still the same item, so unlike a move to another item this must not withdraw Ana's
  // approval.
  luego(() =>
    beto.sesion.editarVarias("Código", [
      { tabla: "contrato", filas: [{ id: "p", cod: "P-2" }] },
      { tabla: "modificaciones", filas: [{ id: "x", par: "P-2" }] },
    ]),
  );
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(sesion.db.obtener("modificaciones", "x")).toMatchObject({ par: "P-2", estado: "Aprobado" });
});

it.each(["lo mide", "corrige su documento"])(
  "el adicional que se aprobó no se deshace a medias si otro %s",
  async que => {
    const { ana, beto, luego, alDia } = await dosPersonas(conContrato);
    luego(() => ana.sesion.guardarFilas("modif_docs", [{ id: "d", cod: "AD-02", tipo: "Adicional" }]));
    await alDia();
    const aprobado = { ...APROBADA, doc: "AD-02" };
    const muro = { item: "02", cod: "AD-02", desc: "Muro", und: "m2", cbase: 0, pu: 25, origen: "Adicional" };
    // The approval writes the document, the contract item and its modification as one step, so
    // undoing it would have to take back the three together.
    luego(() =>
      ana.sesion.editarVarias("Aprobar el adicional", [
        { tabla: "modif_docs", filas: [{ id: "d", gg_monto: 10, estado: "Aprobado" }] },
        { tabla: "contrato", filas: [{ ...muro, ...aprobado }] },
        {
          tabla: "modificaciones",
          filas: [{ num: "MA-01", tipo: "Adicional", par: "AD-02", cant: 9, ...aprobado }],
        },
      ]),
    );
    await alDia();
    // Beto either measures 3 of the new item or changes the document's amount from 10 to 12. In
    // both variants something he did now rests on part of what Ana approved.
    luego(() =>
      que === "lo mide"
        ? medir(beto, "AD-02", 3)
        : beto.sesion.guardarFilas("modif_docs", [{ id: "d", gg_monto: 12 }]),
    );
    await alDia();
    const hay = () =>
      (["modif_docs", "contrato", "modificaciones"] as const).map(t => ana.sesion.db.listado(t));
    // Captured after Beto's change has arrived, so the comparison also shows that undoing does not
    // overwrite his correction.
    const antes = hay();
    luego(() => ana.sesion.deshacer());
    // Nothing moves in any of the three tables. Removing just the rows Beto had not touched would
    // leave, for example, an approved document without its contract item.
    expect(hay()).toEqual(antes);
  },
);

// ——— Lo que los dos piden al programa ———

const SIN_CONTRATO: Tablas = {
  ...{ contrato: [], avances: [], programa: [] },
  ...{ reajuste_monomio: [], reajuste_indice: [] },
};
const motorDe = (sesion: ObraSesion) =>
  new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
/**
 * Registers an additional with an item, its analysis, a general expense and the resolution data.
 * `metd` is reused in the resolution text, so 10 gives "RD 10" and a later check can tell whose
 * document it is.
 */
function registrarAdicional(sesion: ObraSesion, desc = "Muro", metd = 10): void {
  // Must come first: the rows below hang from subbudget 002, and the document updated at the end
  // is read back from the table after this operation.
  operarSubpresupuestos(sesion, { op: "nuevoAdicional" }, calcular(sesion));
  const obra = { item: "01", cod: "N", desc, tipo: "Partida", und: "m3", rend: 4, metd, subp: "002" };
  escribir(sesion, "partidas", obra);
  escribir(sesion, "apu", { par: "N", rec: "MT1", met: "Cantidad", cant: 1 });
  escribir(sesion, "gg_desagregado", { pres: "002", tipo: "Fijo", desc: "Póliza", und: "glb", pu: 10 });
  const { id } = sesion.db.listado("modif_docs")[0]!;
  escribir(sesion, "modif_docs", { id, res_fecha: "2024-03-10", plazo_dias: 60, resolucion: `RD ${metd}` });
}
const aprobarAdicional = (sesion: ObraSesion) =>
  operarSubpresupuestos(sesion, { op: "aprobarAdicional", cod: "002", confirmado: true }, calcular(sesion));
function conIndiceProvisional(sesion: ObraSesion): void {
  llenarObra(sesion, { reajuste_tipo: [{ per: 1, tipo: "Provisional" }] });
  // The period is closed while its index type is still provisional, and only then does the cut
  // move to 2. That order is what leaves a closed month awaiting its definitive index.
  motorDe(sesion).cerrarPeriodo({ usuario: "Ana", fecha: HOY });
  escribir(sesion, "proyecto", { id: "proyecto", corte: 2 });
}
/** El mes 1, que se cerró con un índice provisional, ya tiene su definitivo. */
function conDefinitivo(sesion: ObraSesion, valor: number): void {
  // The value is replaced before the type becomes definitive. Both steps edit the first row of
  // their table, so this depends on the data prepared for these cases.
  sesion.guardarFilas("reajuste_indice", [{ id: sesion.db.listado("reajuste_indice")[0]!.id, valor }]);
  const { id } = sesion.db.listado("reajuste_tipo")[0]!;
  sesion.guardarFilas("reajuste_tipo", [{ id, tipo: "Definitivo" }]);
}
const operarPrograma = (sesion: ObraSesion, op: string, id?: string) =>
  operarVersiones(sesion, calcular(sesion), { op, id, confirmado: true }, HOY);

// Each row names the tables to compare, how to prepare the work both people start from, and the
// request that each of them then makes separately.
it.each<
  [que: string, tablas: string[], preparar: (s: ObraSesion) => unknown, pedir: (s: ObraSesion) => unknown]
>([
  [
    "aprueban el presupuesto como contrato",
    ["contrato"],
    s => llenarObra(s, SIN_CONTRATO),
    s => motorDe(s).aprobarContrato({ usuario: "Ana", doc: "Contrato 15", fechaDoc: "2024-02-10" }),
  ],
  [
    "aprueban un adicional",
    ["contrato", "modificaciones"],
    s => {
      llenarObra(s);
      registrarAdicional(s);
    },
    aprobarAdicional,
  ],
  [
    "desagregan los gastos generales",
    ["gg_desagregado"],
    s => llenarObra(s, SIN_CONTRATO),
    s => operarGastos(s, calcular(s), { op: "modo", modo: "Desagregado" }),
  ],
  [
    "cobran una regularización",
    ["regularizaciones"],
    s => {
      conIndiceProvisional(s);
      conDefinitivo(s, 230);
    },
    s => proponerRegularizaciones(s, calcular(s), HOY, { confirmado: true }),
  ],
  [
    "pasan un metrado directo a la planilla",
    ["partidas", "metrados"],
    s => llenarObra(s, SIN_CONTRATO),
    s => operarMetrados(s, motorDe(s), { op: "pasarMetd", cod: "A", aplicar: true }, null),
  ],
  [
    "restauran el programa",
    ["programa"],
    s => {
      // A version is saved before the two people separate, so both restore the same one instead of
      // each creating their own.
      llenarObra(s);
      operarPrograma(s, "guardar");
    },
    s => operarPrograma(s, "restaurar", s.db.listado("programa_version")[0]!.id),
  ],
])("los dos %s: queda como si lo hubiera pedido uno", async (_, tablas, preparar, pedir) => {
  const { ana, beto, luego, alDia } = await dosPersonas(preparar);
  const filas = ({ db }: ObraSesion) => tablas.map(tabla => db.listado(tabla));
  const antes = filas(ana.sesion);
  luego(() => pedir(ana.sesion));
  const queda = filas(ana.sesion);
  // Guards the comparison below: if the request changed nothing, the final state would match
  // trivially and duplicates would go unnoticed.
  expect(queda).not.toEqual(antes);
  luego(() => pedir(beto.sesion));
  await alDia();
  // Both copies must equal, row by row, what Ana's request alone produced. Two identical requests
  // that each added their rows would show up here as doubled contract items, expenses or charges.
  expect([ana, beto].map(({ sesion }) => filas(sesion))).toEqual([queda, queda]);
});

it.each([false, true])(
  "dos adicionales distintos con el mismo número son dos, cada uno con lo suyo (aprobados: %s)",
  async aprobados => {
    const termina = await segunQuienSube(
      llenarObra,
      ({ ana, beto, luego }) => {
        for (const [{ sesion }, desc, metd] of [
          [ana, "Muro", 10],
          [beto, "Zanja", 20],
        ] as const)
          luego(() => {
            // Both people end up with subbudget 002 and an item coded N, so the collision reaches
            // the analysis, the expenses, the document and, when approved, the contract.
            registrarAdicional(sesion, desc, metd);
            if (aprobados) aprobarAdicional(sesion);
          });
      },
      ({ sesion: { db } }) =>
        ["Muro", "Zanja"]
          .map(desc => {
            // The search starts from the description because codes may have been reassigned. From
            // there it follows the references, item to subbudget to document, so a link left
            // pointing to the other person's additional shows the wrong resolution.
            const { cod, subp } = db.listado("partidas").find(fila => fila.desc === desc)!;
            const suyo = db.listado("subpresupuestos").find(fila => fila.cod === subp);
            const documento = db.listado("modif_docs").find(fila => fila.cod === suyo?.doc);
            const gastos = db.listado("gg_desagregado").filter(({ pres }) => pres === subp).length;
            const contrato = db.listado("contrato").find(fila => fila.desc === desc);
            const cant = db.listado("modificaciones").find(({ par }) => par === contrato?.cod)?.cant;
            const analisis = db.listado("apu").filter(({ par }) => par === cod).length;
            // The quantity is printed only if the contract item has the same code as the budget
            // item. Muro approved gives "Muro RD 10 1 1 10"; without approval there is no contract
            // row, the comparison fails and the text ends in "false".
            return [desc, documento?.resolucion, gastos, analisis, contrato?.cod === cod && cant].join(" ");
          })
          .join(", "),
    );
    expect(termina).toEqual(
      aprobados
        ? [["Muro RD 10 1 1 10, Zanja RD 20 1 1 20"]]
        : [["Muro RD 10 1 1 false, Zanja RD 20 1 1 false"]],
    );
  },
);

it("el metrado final que falta no reemplaza el que otra persona escribió", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const cerrar = (corte: number) =>
    luego(() => {
      ana.sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
      // The closing is checked on the spot, so a refused one fails here and not as an odd quantity
      // at the end.
      expect(motorDe(ana.sesion).cerrarPeriodo({ usuario: "Ana", fecha: HOY })).toMatchObject({ ok: true });
    });
  const completar = ({ sesion }: Persona) =>
    operarRecepcion(sesion, calcular(sesion), { op: "metradoAcumulado", confirmado: true });
  cerrar(1);
  await alDia();
  const deMenos = { par: "B", fecha: "2024-04-10", cant: -20, estado: "Aprobado", doc: "Acta" };
  luego(() => ana.sesion.guardarFilas("avances", [deMenos]));
  cerrar(2);
  // Ana writes 3.33 by hand before filling in the rest. Beto then fills in his without having
  // received that figure, the −20 on item B or the second closing, so his amounts come from older
  // progress.
  luego(() => ana.sesion.guardarFilas("metrado_final", [{ par: "A", cant_final: 3.33 }]));
  luego(() => completar(ana));
  luego(() => completar(beto));
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(metradoFinal(sesion, calcular(sesion)).map(({ final }) => final)).toEqual([3.33, 180]);
});

it("no se cierra cobrando lo que uno propuso con un índice que no quedó", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(conIndiceProvisional);
  // Proposing comes before applying because the second call works on what the first one
  // registered.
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
  const impide = () => [ana, beto].map(({ sesion }) => bloqueoRegularizaciones(sesion, calcular(sesion)));
  // Each person charged according to their own index, 230 or 240, and one index remains. The
  // charge that survived does not match it, so the closing is blocked in both copies with the
  // suggested and registered amounts.
  for (const motivo of impide()) expect(motivo).toMatch(/sugerida .*, registrada /);
  // Repeating the proposal on the merged index corrects the charge. One person doing it is enough,
  // and after synchronizing the block is null for both.
  luego(() => regularizar(beto.sesion));
  await alDia();
  expect(impide()).toEqual([null, null]);
});

/**
 * Saves the advance and then applies the total known in this session. Working apart, each person
 * applies a sum that lacks the other's advance.
 */
const entregar = ({ sesion }: Persona, numero: string, monto: number) => {
  sesion.guardarFilas("adelantos", [{ tipo: "Directo", numero, fecha: "2024-03-02", monto }]);
  aplicarAdelantos(sesion, { op: "aplicar", confirmado: true }, calcular(sesion));
};
const suspender = ({ sesion }: Persona, cod: string, f_ini: string, f_reinicio: string) => {
  sesion.guardarFilas("suspensiones", [{ cod, f_ini, f_reinicio }]);
  operarAmpliaciones(sesion, calcular(sesion), { op: "aplicarPlazo", confirmado: true }, HOY, null);
};
// The suspensions last 3 days (4 to 7 March) and 5 days (11 to 16 March), so 8 are registered once
// merged. The applied figure is a single total written by one person, which is why the pattern
// leaves that digit open and fixes the 8.
it.each<[que: string, deAna: (p: Persona) => unknown, deBeto: (p: Persona) => unknown, dicen: RegExp]>([
  ["adelantos", p => entregar(p, "1", 100), p => entregar(p, "2", 200), /no es la suma/],
  [
    "suspensiones",
    p => suspender(p, "SU-01", "2024-03-04", "2024-03-07"),
    p => suspender(p, "SU-02", "2024-03-11", "2024-03-16"),
    /aplicados \(\d\) no son los registrados \(8\)/,
  ],
])(
  "si dos registran %s y cada uno aplica los suyos, los dos leen que faltan los del otro",
  async (_, deAna, deBeto, dicen) => {
    const { ana, beto, luego } = await dosPersonas(llenarObra);
    luego(() => deAna(ana));
    luego(() => deBeto(beto));
    await luego(ana.subir);
    for (const { sesion, subir } of [beto, ana]) {
      // The notifier is created from the session before uploading and then receives the result of
      // that upload. Swapping the two would change what it has to compare with.
      const avisos = avisosAlSincronizar(sesion);
      expect(avisos(await luego(subir), undefined)).toEqual([[expect.stringMatching(dicen)]]);
    }
    // Recuperar el total de uno dejaría sin contar los del otro.
    const perdidos = [ana, beto].flatMap(({ sesion }) => listarConflictos(sesion));
    // Two people overwrote the same total, yet there is one conflict between them. It cannot be
    // recovered, and its reason points to the button that applies the total again from the merged
    // records.
    expect(perdidos).toMatchObject([
      { recuperable: false, motivo: expect.stringContaining("Pulse «Aplicar") },
    ]);
  },
);

it("quienes llaman igual a su documento de modificación lo leen los dos, una vez: se aprobarían juntos", async () => {
  const { ana, beto, luego } = await dosPersonas(llenarObra);
  const registrar = ({ sesion }: Persona, num: string, par: string) =>
    luego(() =>
      sesion.guardarFilas("modificaciones", [{ num, par, tipo: "Mayor metrado", doc: "MM-02", cant: 5 }]),
    );
  // Number and item differ, so these are two modifications and neither is dropped. What they share
  // is the document MM-02.
  registrar(ana, "1", "A");
  registrar(beto, "2", "B");
  await luego(ana.subir);
  const leen = async ({ sesion, subir }: Persona) =>
    avisosAlSincronizar(sesion)(await luego(subir), undefined).map(([aviso]) => aviso);
  for (const [persona, par] of [
    [beto, "B"],
    [ana, "A"],
  ] as const) {
    // Each person is pointed to their own row, B for Beto and A for Ana, since that is the one
    // they could rename.
    expect(await leen(persona)).toEqual([
      expect.stringMatching(`también registró partidas en el documento MM-02.* en la fila de ${par} y no`),
    ]);
    // A second synchronization brings nothing new, so the same notice must not come back.
    expect(await leen(persona)).toEqual([]);
  }
});

it("quienes registran la misma medición lo leen los dos, una vez: se pagaría doble", async () => {
  const { ana, beto, luego } = await dosPersonas(llenarObra);
  // The measurement of A matches in date and quantity, while that of B differs, 6 against 7. Just
  // the first should be reported. Both people also use the same references, so the ones uploaded
  // second get new numbers.
  for (const [{ sesion }, cant] of [
    [ana, 6],
    [beto, 7],
  ] as const)
    luego(() =>
      sesion.guardarFilas("avances", [
        { ref: "AV-9", fecha: "2024-03-20", par: "A", cant: 5 },
        { ref: "AV-10", fecha: "2024-03-20", par: "B", cant },
      ]),
    );
  await luego(ana.subir);
  // Keeps the detail of the notices about repeated measurements and ignores others, such as those
  // the renumbering may cause.
  const leen = async ({ sesion, subir }: Persona) =>
    avisosAlSincronizar(sesion)(await luego(subir), undefined).flatMap(([aviso, detalle]) =>
      aviso.includes("la misma medición") ? detalle : [],
    );
  // Each reader finds their own reference first. Beto's AV-9 became AV-11 because Ana had uploaded
  // AV-9 and AV-10 before him.
  for (const [persona, refs] of [
    [beto, "AV-11 y AV-9"],
    [ana, "AV-9 y AV-11"],
  ] as const) {
    expect(await leen(persona)).toEqual([`A: 5.00 el 20/03/2024 (${refs})`]);
    expect(await leen(persona)).toEqual([]);
  }
});

it("el paso a la versión 2 del cálculo, que corre los índices un mes, no deja en otro el que alguien corrige a la vez", async () => {
  const finales = await segunQuienSube(
    sesion => llenarObra(sesion, { proyecto: [{ version_calculo: "1" }] }),
    ({ ana, beto, luego }) => {
      // Beto corrects period 2 under the old numbering. Once the migration shifts the indices by a
      // month, that same position holds a different month's value.
      luego(() => beto.sesion.guardarFilas("reajuste_indice", [{ num: 1, per: 2, valor: 999 }]));
      luego(() => motorDe(ana.sesion).migrarVersion2({ usuario: "Ana", fecha: HOY }));
    },
    ({ sesion: { db } }) => {
      // The values are sorted by period so that the shift is visible: 210, 215, 220 becomes 215,
      // 220 and an empty last one, which explains the trailing comma in the expected text.
      const suyos = db.listado("reajuste_indice").filter(({ num }) => num === 1);
      const valores = suyos.sort((a, b) => a.per! - b.per!).map(({ valor }) => valor);
      return `versión ${db.obtener("proyecto", "proyecto")!.version_calculo}: ${valores.join(", ")}`;
    },
  );
  // There is no mixed ending. Either the migration holds complete and Beto reads that his 999 was
  // dropped, or his 999 stays in period 2, the work remains in version 1 and Ana reads that the
  // migration did not hold.
  expect(finales.map(([queda, primero]) => [queda, primero?.split(" ")[0]])).toEqual([
    ["versión 2: 215, 220, ", "Beto"],
    ["versión 1: 210, 999, 220", "Ana"],
  ]);
});

it("lo que dos numeran a la vez queda con su número, y lo que alguien repite a mano, como lo escribió", async () => {
  const finales = await segunQuienSube(
    llenarObra,
    ({ ana, beto, luego }) => {
      // Same reference and same entry number, but different titles, so both entries stay and the
      // second to arrive moves to CDI-002 and 2, changing both numbers together.
      for (const [{ sesion }, titulo] of [
        [ana, "Lluvia"],
        [beto, "Vaciado"],
      ] as const)
        luego(() => sesion.guardarFilas("bitacora", [{ ref: "CDI-001", asiento: 1, titulo }]));
      luego(() => ana.sesion.guardarFilas("ensayos", [{ ref: "R-001" }]));
      // The repetition comes from one person in one session, so it is taken as intended and both
      // rows keep R-001.
      luego(() => ana.sesion.guardarFilas("ensayos", [{ ref: "R-001" }]));
    },
    ({ sesion: { db } }) =>
      [
        ...db.listado("bitacora").map(({ ref, asiento, titulo }) => `${ref} ${asiento} ${titulo}`),
        ...db.listado("ensayos").map(({ ref }) => ref),
      ]
        .sort()
        .join(", "),
  );
  expect(finales).toEqual([
    ["CDI-001 1 Lluvia, CDI-002 2 Vaciado, R-001, R-001"],
    ["CDI-001 1 Vaciado, CDI-002 2 Lluvia, R-001, R-001"],
  ]);
});

it("quien vuelve a medir donde había perdido su cantidad ya no la lee, salvo que lo deshaga", async () => {
  const obra = await dosPersonas(conContrato);
  const { ana, beto, luego } = obra;
  luego(() => medir(beto, "C-1", 3));
  // Ana measures after Beto, so her 4 replaces his 3 and he is left with one loss to read.
  luego(() => medir(ana, "C-1", 4));
  const [queda, ...leen] = await comoTermina(obra, pagado);
  expect([queda, leen.length]).toEqual(["Losa 4 de 9 a 5", 1]);
  // Measuring again on the same item shows that Beto has already decided on a quantity, so the
  // notice goes away without being dismissed. Undoing that measurement below makes the loss
  // pending again.
  luego(() => medir(beto, "C-1", 2));
  expect(loPerdido(beto)).toEqual([]);
  luego(() => beto.sesion.deshacer());
  expect(loPerdido(beto)).toHaveLength(1);
});
