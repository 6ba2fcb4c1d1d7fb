/*
 * Has two people start a document with the same code before either has seen the other's, then
 * checks who is told about it. Each case runs twice on a fresh project, once per upload order,
 * because the notice must not depend on who came first. Afterwards both copies are brought up to
 * date and must hold the same number of documents.
 */
import { expect, it } from "vitest";
import { dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { llenarObra } from "../puente/obra-de-prueba";
import { operarSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-operar";
import { calcular } from "../servicios/presupuesto-de-prueba";

/**
 * The new subbudget is expected first in the listing; its code goes into the item's subp, which is
 * what the test counts at the end.
 */
function empezarAdicional({ sesion }: Persona, obra: string, nombre?: string): void {
  operarSubpresupuestos(sesion, { op: "nuevoAdicional" }, calcular(sesion));
  const { id, cod } = sesion.db.listado("subpresupuestos")[0]!;
  if (nombre) sesion.guardarFilas("subpresupuestos", [{ id, desc: nombre }]);
  const partida = { item: "01", cod: obra, desc: obra, tipo: "Partida", und: "m3", metd: 4, subp: cod };
  sesion.guardarFilas("partidas", [partida]);
}

/**
 * Both people use MGG-01 but different receipt numbers, so only the document coincides.
 */
function ampliar({ sesion }: Persona, numero: string): void {
  sesion.guardarFilas("mgg", [{ cod: "MGG-01", desde: "2024-03-01" }]);
  sesion.guardarFilas("mgg_comprobantes", [{ mgg: "MGG-01", numero, fecha: "2024-03-09", importe: 9 }]);
}

it.each<
  [caso: string, deAna: (p: Persona) => void, deBeto: (p: Persona) => void, avisos: string[], quedan: number]
>([
  [
    "dos adicionales con su nombre son dos",
    ana => empezarAdicional(ana, "Muro", "Muro de contención"),
    beto => empezarAdicional(beto, "Zanja", "Zanja de coronación"),
    [],
    2,
  ],
  [
    "si no les pusieron nombre, no se sabe",
    ana => empezarAdicional(ana, "Muro"),
    beto => empezarAdicional(beto, "Zanja"),
    ["Subpresupuestos: 002 Adicional AD-01"],
    1,
  ],
  [
    "los comprobantes de dos en los mismos mayores gastos generales",
    ana => ampliar(ana, "F-1"),
    beto => ampliar(beto, "F-2"),
    ["Mayores gastos generales: MGG-01"],
    0,
  ],
])(
  "de un papel que dos empezaron a la vez, y quedó uno con lo de ambos, lo leen los dos: %s",
  async (...caso) => {
    const [, deAna, deBeto, avisos, quedan] = caso;
    for (const orden of ["ana", "beto"] as const) {
      const juntos = await dosPersonas(llenarObra);
      const { ana, beto, luego, alDia } = juntos;
      luego(() => deAna(ana));
      luego(() => deBeto(beto));
      await luego(juntos[orden].subir);
      // The one who has not uploaded yet goes first and receives the other's document; the earlier
      // one then uploads again to receive the merge.
      for (const persona of orden === "ana" ? [beto, ana] : [ana, beto])
        expect((await luego(persona.subir)).deLosDos).toEqual(avisos);
      await alDia();
      for (const { db } of [ana.sesion, beto.sesion]) {
        expect(db.listado("modif_docs")).toHaveLength(quedan);
        const donde = db.listado("partidas").flatMap(({ subp }) => subp ?? []);
        // Two separate additions leave two codes among the items, and a merged one leaves one; the
        // MGG case adds no items, hence 0.
        expect(new Set(donde).size).toBe(quedan);
      }
    }
  },
);
