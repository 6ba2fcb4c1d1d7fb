// Ajustes de la versión de cálculo 2: adelanto por avance y retención de reajuste por atraso.
import { cifra } from "../texto/formato-num";
import type { LineaRotulo } from "../texto/valor-motivo";

const AJUSTES_V2 = [
  ["aav", "Amortización del adelanto por avance"],
  ["dav", "Deducción de reajuste por adelanto por avance"],
  ["dr", "Retención de reajuste por atraso (D.S. 011-79-VC 7.B; negativo = reintegro)"],
] as const;

const rotuloDrAj = (importe: number): string =>
  `· de ello, ${importe > 0 ? "retención" : "devolución"} que correspondía a períodos ya cerrados`;

type ClaveAjuste = (typeof AJUSTES_V2)[number][0];
export type FilaAjustes = { readonly [C in ClaveAjuste | "drAj" | "draj" | "drdoc"]?: unknown } & {
  /** Ajustes cuyo monto se escribió a mano. */
  readonly ingresados?: readonly string[];
};

function rotuloAjusteV2(clave: string, rotulo: string, fila: FilaAjustes): string {
  if (!fila.ingresados?.includes(clave)) return rotulo;
  if (clave !== "dr") return `${rotulo} (ingresado)`;
  const doc = String(fila.drdoc ?? "").trim();
  const monto = typeof fila.draj === "number" ? fila.draj : 0;
  return `${rotulo}; incluye un ajuste ingresado de ${cifra(monto)}${doc && ` (${doc})`}`;
}

/** Las líneas del período que no son cero; un error del motor no es cero y se muestra. */
export function lineasAjustesV2(fila: FilaAjustes | null | undefined): LineaRotulo[] {
  if (!fila) return [];
  return AJUSTES_V2.flatMap(([clave, rotulo]) => {
    const valor = fila[clave] ?? 0;
    const previo = clave === "dr" && typeof fila.drAj === "number" ? fila.drAj : 0;
    if (Number(valor) === 0 && previo === 0) return [];
    const linea = { clave, rotulo: rotuloAjusteV2(clave, rotulo, fila), valor };
    return previo ? [linea, { clave: "drAj", rotulo: rotuloDrAj(previo), valor: previo }] : [linea];
  });
}
