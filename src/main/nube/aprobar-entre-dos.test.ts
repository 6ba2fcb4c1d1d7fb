import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";
import { conflictoDe, recuperarConflicto } from "./recuperar-conflicto";

it.each([
  [
    "modificaciones",
    { num: "MA-01", tipo: "Mayor metrado", par: "P", doc: "RD 1", fecha: "2026-03-05", estado: "Borrador" },
    "cant",
    "Aprobado",
  ],
  [
    "contrato",
    {
      cod: "AD-1",
      desc: "Muro",
      und: "m2",
      doc: "RD 1",
      fecha: "2026-03-05",
      origen: "Adicional",
      estado: "Borrador",
    },
    "pu",
    "Aprobado",
  ],
  ["ampliaciones", { cod: "AP-01", f_ini: "2026-04-01", estado: "En trámite" }, "dias_apr", "Aprobada"],
  ["modif_docs", { cod: "AD-01", tipo: "Adicional", estado: "Borrador" }, "gg_monto", "Aprobado"],
  ["mcd", { cod: "MCD-01", concepto: "Andamio", estado: "Borrador" }, "monto", "Aprobado"],
  ["mgg", { cod: "MGG-01", amp: "AP-01", estado: "Borrador" }, "dias", "Aprobado"],
  ["mgg", { cod: "MGG-01", amp: "AP-01", estado: "Borrador" }, "enlace", "Aprobado"],
  ["cobros", { concepto: "Adelanto directo", doc: "F-1", estado: "Borrador" }, "importe", "Confirmado"],
] as const)(
  "en %s se aprueba lo que se vio: si otra persona lo cambió a la vez, queda por aprobar y quien aprobó lo lee",
  async (tabla, fila, campo, aprobado) => {
    for (const primero of ["ana", "beto"] as const) {
      const juntos = await dosPersonas(sesion => escribir(sesion, tabla, { id: "x", ...fila, [campo]: 10 }));
      const { ana, beto, luego, alDia } = juntos;
      luego(() => ana.sesion.guardarFilas(tabla, [{ id: "x", estado: aprobado }]));
      luego(() => beto.sesion.guardarFilas(tabla, [{ id: "x", [campo]: 100 }]));
      await juntos[primero].subir();
      await alDia();
      for (const { sesion } of [ana, beto])
        expect(sesion.db.obtener(tabla, "x")).toMatchObject({ estado: fila.estado, [campo]: 100 });
      const accion = tabla === "cobros" ? "confirmar" : "aprobar";
      expect(listarConflictos(ana.sesion)).toMatchObject([{ accion, recuperable: true }]);
      expect(listarConflictos(beto.sesion)).toEqual([]);
    }
  },
);

it.each([
  [
    "modif_docs",
    { cod: "AD-01", tipo: "Adicional", estado: "Borrador" },
    "Anulado",
    { motivo_anula: "No va" },
  ],
  ["mcd", { cod: "MCD-01", concepto: "Andamio", estado: "Presentado" }, "Observado", {}],
] as const)(
  "en %s, quien aprobó lo que otra persona negaba lee cómo quedó, y no que está por aprobar",
  async (tabla, fila, negado, motivo) => {
    const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
      escribir(sesion, tabla, { id: "x", ...fila }),
    );
    luego(() => ana.sesion.guardarFilas(tabla, [{ id: "x", estado: "Aprobado" }]));
    luego(() => beto.sesion.guardarFilas(tabla, [{ id: "x", estado: negado, ...motivo }]));
    await alDia();
    const [perdido] = listarConflictos(ana.sesion);
    expect(perdido).toMatchObject({ accion: "recuperar", campos: [{ quedo: negado, perdio: "Aprobado" }] });
    expect(perdido!.motivo).toMatch(/quedó lo último/);
  },
);

it.each([
  ["como deductivo lo que se aprobó como mayor metrado", { tipo: "Deductivo" }],
  ["para otra partida lo que se aprobó para una", { par: "Q" }],
])("no queda aprobado %s", async (_, cambia) => {
  const fila = { num: "MM-01", par: "P", cant: 10, doc: "RD 1", fecha: "2026-03-05", estado: "Borrador" };
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    for (const cod of ["P", "Q"]) escribir(sesion, "contrato", { id: cod, cod, desc: cod, pu: 10 });
    escribir(sesion, "modificaciones", { id: "x", tipo: "Mayor metrado", ...fila });
  });
  luego(() => ana.sesion.guardarFilas("modificaciones", [{ id: "x", estado: "Aprobado" }]));
  luego(() => beto.sesion.guardarFilas("modificaciones", [{ id: "x", ...cambia }]));
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(sesion.db.obtener("modificaciones", "x")).toMatchObject({ ...cambia, estado: "Borrador" });
  expect(listarConflictos(ana.sesion)).toMatchObject([{ accion: "aprobar" }]);
});

it("con otro código para la misma partida, sigue aprobado", async () => {
  const fila = { num: "MM-01", par: "P", cant: 10, doc: "RD 1", fecha: "2026-03-05", estado: "Borrador" };
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    escribir(sesion, "contrato", { id: "p", cod: "P", desc: "Losa", pu: 10 });
    escribir(sesion, "modificaciones", { id: "x", tipo: "Mayor metrado", ...fila });
  });
  luego(() => ana.sesion.guardarFilas("modificaciones", [{ id: "x", estado: "Aprobado" }]));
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

const MODIFICACION = {
  ...{ num: "MM-01", tipo: "Mayor metrado", par: "P", cant: 5 },
  ...{ doc: "RD 1", fecha: "2026-03-05", estado: "Aprobado" },
};
const COBRO = { per: 1, concepto: "Valorización", importe: 54, doc: "F-1", estado: "Confirmado" };
const GASTOS = { cod: "MGG-01", amp: "AP-01", dias: 5, ip: 1, io: 1, estado: "Aprobado" };
it.each([
  ["modificaciones", MODIFICACION, { cant: 7 }, { par: "Q" }],
  ["modificaciones", MODIFICACION, { cant: 7 }, { tipo: "Deductivo" }],
  ["cobros", COBRO, { importe: 30 }, { concepto: "Detracción" }],
  ["mgg", GASTOS, { dias: 7 }, { io: 2 }],
] as const)(
  "de lo aprobado en %s queda lo que escribió el último, como lo veía, y lo del otro vuelve con lo que él veía: %#",
  async (tabla, fila, deAna, deBeto) => {
    for (const primero of ["ana", "beto"] as const) {
      const juntos = await dosPersonas(sesion => {
        for (const cod of ["P", "Q"])
          escribir(sesion, "contrato", { id: cod, cod, desc: cod, cbase: 100, pu: 10, estado: "Aprobado" });
        escribir(sesion, tabla, { id: "x", ...fila });
      });
      const { ana, beto, luego, alDia } = juntos;
      const quedo = () => [ana, beto].map(({ sesion }) => sesion.db.obtener(tabla, "x"));
      luego(() => ana.sesion.guardarFilas(tabla, [{ id: "x", ...deAna }]));
      luego(() => beto.sesion.guardarFilas(tabla, [{ id: "x", ...deBeto }]));
      await juntos[primero].subir();
      await alDia();
      for (const queda of quedo()) expect(queda).toMatchObject({ ...fila, ...deBeto });
      expect(listarConflictos(beto.sesion)).toEqual([]);
      const [perdido] = listarConflictos(ana.sesion);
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
  luego(() => ana.sesion.guardarFilas("modificaciones", [{ id: "x", cant: 8 }]));
  expect(listarConflictos(ana.sesion)).toEqual([]);
  luego(() => ana.sesion.deshacer());
  expect(listarConflictos(ana.sesion)).toHaveLength(1);
});

it("el metrado y el precio de una partida aprobada los corrige cada quien", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "contrato", { id: "x", cod: "P", desc: "Losa", cbase: 5, pu: 10, estado: "Aprobado" }),
  );
  luego(() => ana.sesion.guardarFilas("contrato", [{ id: "x", cbase: 7 }]));
  luego(() => beto.sesion.guardarFilas("contrato", [{ id: "x", pu: 12 }]));
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(sesion.db.obtener("contrato", "x")).toMatchObject({ cbase: 7, pu: 12, estado: "Aprobado" });
});
