// El monomio y el índice de un adelanto para materiales: abiertos hasta que un cierre lo amortiza.
import { numero, texto, vacio } from "../leer";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../tipos";
import { periodosQueUsaron } from "./bases";
import { camposCambiados, enteroDe } from "./comparar";
import { periodosConIndicesFijos } from "./indices";
import { mensajePeriodo, rechazoPeriodo } from "./politica";

/** Los períodos que lo amortizaron con ese dato; sin saberlo, los que amortizaron materiales cuando ya lo tenía. */
function amortizaron(lector: LectorObra, adelanto: FilaObra, campo: string): readonly number[] {
  const usaron = periodosQueUsaron(lector, "adelantos", adelanto.id, { campo });
  if (usaron || vacio(adelanto[campo])) return usaron ?? [];
  return lector
    .listar("cierres")
    .filter(cierre => texto(cierre.estado) === "Cerrado" && numero(cierre.amat) !== 0)
    .map(cierre => enteroDe(cierre.per) ?? 0);
}

/** Si el dato ya no cambia: el monomio, desde la primera amortización; un índice provisional aún espera el definitivo. */
export function datoDelAdelantoFijo(
  lector: LectorObra,
  adelanto: FilaObra,
  campo: "mono" | "iam",
): number | undefined {
  const periodos = amortizaron(lector, adelanto, campo);
  if (campo === "mono") return periodos[0];
  const fijos = periodosConIndicesFijos(lector);
  return periodos.find(per => fijos.has(per));
}

export function reglaDatosDelAdelanto(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (permisos.para("adelantos")) return;
  for (const cambio of cambios) {
    const { antes, despues } = cambio;
    if (!antes || !despues || texto(antes.tipo) !== "Materiales") continue;
    for (const campo of camposCambiados(cambio)) {
      const per = campo === "mono" || campo === "iam" ? datoDelAdelantoFijo(lector, antes, campo) : undefined;
      if (per !== undefined) throw rechazoPeriodo(mensajePeriodo(per, "el adelanto para materiales"));
    }
  }
}
