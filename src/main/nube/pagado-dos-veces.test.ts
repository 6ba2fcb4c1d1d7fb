import { expect, it } from "vitest";
import { dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { avisosAlSincronizar } from "./avisos-al-sincronizar";

const MESES = { 1: "2026-03-10", 2: "2026-04-10" } as const;

/** Lo cierra con lo aprobado en él, y lo presenta. */
const presentar = ({ sesion }: Persona, per: 1 | 2): void => {
  const { db } = sesion;
  const suyos = db.listado("avances").filter(({ fecha }) => fecha === MESES[per]);
  const cper = suyos.reduce((suma, { cant }) => suma + cant!, 0);
  db.transaccion(() => {
    db.escribir("cierre_detalle", { per, cod: "P", cper });
    db.escribir("cierres", { per, estado: "Cerrado" });
  });
  sesion.guardarFilas("val_estado", [{ per, estado: "Presentada" }]);
};

it("lo que dos presentaron en meses distintos, porque el servidor olvidó uno, queda en los dos con su planilla, y ambos leen dónde corregirlo", async () => {
  const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
    const avance = { id: "v", ref: "AV-001", par: "P", fecha: MESES[2], doc: "Planilla" };
    escribir(sesion, "avances", { ...avance, cant: 10, estado: "Aprobado" });
    escribir(sesion, "planilla_avance", { id: "f", reg: "v", cdir: 10 });
  });
  const respaldo = servidor.copiar();
  luego(() =>
    beto.sesion.db.transaccion(() => beto.sesion.db.escribir("cierres", { per: 1, estado: "Cerrado" })),
  );
  luego(() => presentar(beto, 2));
  await beto.subir();
  servidor.restaurar(respaldo);
  await ana.subir();
  luego(() => ana.sesion.guardarFilas("avances", [{ id: "v", fecha: MESES[1] }]));
  luego(() => presentar(ana, 1));
  await ana.subir();
  for (const persona of [beto, ana]) {
    const avisos = avisosAlSincronizar(persona.sesion);
    expect(avisos(await luego(persona.subir), undefined)).toContainEqual([
      expect.stringMatching(/se pagan en los dos.*en negativo/),
      "P: 10.00 en los períodos 1 y 2",
    ]);
  }
  await alDia();
  for (const { sesion } of [ana, beto]) {
    const avances = sesion.db.listado("avances");
    expect(avances.map(({ fecha, cant, estado }) => [fecha, cant, estado]).sort()).toEqual([
      [MESES[1], 10, "Aprobado"],
      [MESES[2], 10, "Aprobado"],
    ]);
    for (const { id } of avances)
      expect(sesion.db.listarDonde("planilla_avance", "reg", id)).toMatchObject([{ cdir: 10 }]);
  }
});
