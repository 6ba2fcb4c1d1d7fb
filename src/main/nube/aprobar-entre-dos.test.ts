import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";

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
