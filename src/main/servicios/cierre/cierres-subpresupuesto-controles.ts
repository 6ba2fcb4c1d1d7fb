// Lo que no cuadra entre el detalle de los cierres y los subpresupuestos del contrato.
import { cierresCanonicos, esCerradoLaxo } from "@marevia/engine/compute/cerrados";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { f2 } from "@marevia/shared/texto/formato-num";
import { clave, type Lectura, texto } from "../filas";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { gruposSubp, subpDeDetalle, subpDelContrato } from "./cierres-subpresupuesto";

/** Lee todo el detalle de los cierres: mientras esas tablas no cambien, vale lo que halló. */
export const controlesSubpCierres = (sesion: Lectura): readonly ItemControl[] => {
  const { db } = sesion;
  // Without at least one group that has a code there is nothing to compare, and the closing detail
  // is not even read.
  if (!gruposSubp(sesion).some(({ cod }) => cod !== "")) return [];
  return comprobar(db.listado("cierres"), db.listado("cierre_detalle"), db.listado("contrato"));
};

/**
 * With max 5 and seven texts, shows the first five and an ellipsis; with exactly five, no
 * ellipsis.
 */
const primeros = (textos: readonly string[], max: number, union: string): string =>
  textos.slice(0, max).join(union) + (textos.length > max ? "…" : "");

type Filas<T extends "cierres" | "cierre_detalle" | "contrato"> = readonly Readonly<Fila<T>>[];

/**
 * Takes the three tables as arguments, not the session, so the remembered result depends on them
 * alone. Anything else it needs to read must also become an argument, or the result could go
 * stale.
 */
const comprobar = memorizar(
  (cierres: Filas<"cierres">, detalle: Filas<"cierre_detalle">, contrato: Filas<"contrato">) => {
    const subps = subpDelContrato(contrato);
    const porPeriodo = agruparPor(detalle, ({ per }) => per);
    const filas: ItemControl[] = [];
    const movidas: string[] = [];
    const cerrados = cierresCanonicos(cierres).filter(esCerradoLaxo);
    // Sorts a copy, so messages come out by period; a closing without a period sorts as 0.
    for (const cierre of cerrados.toSorted((a, b) => (a.per ?? 0) - (b.per ?? 0))) {
      const { per } = cierre;
      const cd = cierre.cd ?? 0;
      const suyas = porPeriodo.get(per);
      // A closing with no detail lines is skipped, not reported as a difference.
      if (!suyas) continue;
      const montos = new Map<string, number>();
      const ajenas: string[] = [];
      for (const fila of suyas) {
        const { subp, derivado, enContrato } = subpDeDetalle(fila, subps);
        // Each partial total passes through importeVisible, so the amounts shown in the message
        // are the ones that get added up. A missing mper counts as 0.
        montos.set(subp, importeVisible((montos.get(subp) ?? 0) + (fila.mper ?? 0)));
        if (derivado && !enContrato) ajenas.push(texto(fila.cod) || "(sin código)");
        const actual = subps.get(clave(fila.cod))?.subp;
        // Only a subpresupuesto that was not derived can reveal a move, by differing from what the
        // contract says now. Derived ones matter only when the code is not in the contract, and
        // those go to ajenas.
        if (!derivado && enContrato && actual !== subp)
          movidas.push(`${texto(fila.cod)} (P${per}: ${subp || "—"}; contrato: ${actual || "—"})`);
      }
      const suma = importeVisible([...montos.values()].reduce((s, monto) => s + monto, 0));
      // Half a cent of tolerance absorbs floating-point noise: 150.25 against 150.25 passes, while
      // 150.25 against 150.26 is reported.
      if (Math.abs(suma - cd) >= 0.005) {
        const partes = [...montos].map(([subp, monto]) => `${subp || "sin subpresupuesto"} ${f2(monto)}`);
        filas.push(
          revisar(
            `Cierre del período ${per}: el detalle por subpresupuesto (${partes.join(" + ")} = ${f2(suma)}) no suma el costo directo del cierre (${f2(cd)}). Revise el detalle de cierres (no se modifica: la diferencia se corrige en la valorización siguiente o en la liquidación)`,
            suma,
            cd,
            "Cierres",
          ),
        );
      }
      if (ajenas.length > 0)
        filas.push(
          revisar(
            `Cierre del período ${per}: ${segun(ajenas.length, "la partida", "las partidas")} ${primeros(ajenas, 5, ", ")} del detalle no ${segun(ajenas.length, "está", "están")} en el contrato: su subpresupuesto no se conoce (va en «sin subpresupuesto»)`,
            ajenas.length,
            "0",
            "Contrato",
          ),
        );
    }
    // Moves from all periods are gathered into a single notice after the loop. A partida moved in
    // the contract appears once for each closed line that differs, so the count is of lines, not
    // of distinct codes.
    if (movidas.length > 0)
      filas.push(
        informar(
          `${segun(movidas.length, "Una partida cerrada cambió", `${movidas.length} partidas cerradas cambiaron`)} de subpresupuesto en el contrato: ${primeros(movidas, 4, "; ")}. Los cierres conservan el subpresupuesto con que se cerraron`,
          movidas.length,
          "0",
          "Contrato",
        ),
      );
    return filas;
  },
);
