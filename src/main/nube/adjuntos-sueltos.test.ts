import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";

it.each(["ana", "beto"] as const)(
  "quien adjunta un sustento a una fila que otro borró lo sabe, y si la fila vuelve, vuelve con ella: sube antes %s",
  async primero => {
    const personas = await dosPersonas(sesion => escribir(sesion, "garantias", { id: "g", numero: "CF-1" }));
    const { ana, beto, luego, alDia } = personas;
    const carta = {
      ref_tbl: "garantias",
      ref_id: "g",
      nombre: "carta.pdf",
      bytes: Buffer.from("PDF"),
    };
    luego(() => ana.sesion.guardarFilas("adjuntos", [{ id: "a", ...carta }]));
    luego(() => beto.sesion.borrarFilas("garantias", ["g"]));
    await personas[primero].subir();
    await alDia();
    expect(beto.sesion.db.conflictos()).toEqual([]);
    const [perdido] = listarConflictos(ana.sesion);
    expect(perdido).toMatchObject({ fila: "Carta.pdf", recuperable: false });

    luego(() => beto.sesion.deshacer());
    await alDia();
    expect(listarConflictos(ana.sesion)).toEqual([]);
    for (const { sesion } of [ana, beto]) expect(sesion.db.obtener("adjuntos", "a")).toMatchObject(carta);
  },
);
