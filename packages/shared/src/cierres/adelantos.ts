// Los adelantos para materiales que ya usó un cierre. Su monomio y su índice siguen abiertos hasta que los amortiza.
import { numero, texto, vacio } from "../base/leer";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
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

/** El cierre dice si usó uno pagado antes de empezar la obra: su fecha no cae en ningún período. */
function periodoQueLoProtege(
  lector: LectorObra,
  { antes, despues }: Pick<CambioFila, "antes" | "despues">,
  campo: string,
): number | undefined {
  if (!antes) return undefined;
  if (campo === "tipo" || campo === "fecha" || campo === "monto")
    return periodosQueUsaron(lector, "adelantos", antes.id, { campo })?.[0];
  if ((campo !== "mono" && campo !== "iam") || !despues) return undefined;
  // Un índice provisional se corrige, pero no se borra.
  return vacio(despues[campo])
    ? amortizaron(lector, antes, campo)[0]
    : datoDelAdelantoFijo(lector, antes, campo);
}

export function reglaDatosDelAdelanto(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (permisos.para("adelantos")) return;
  for (const cambio of cambios) {
    if (texto(cambio.antes?.tipo) !== "Materiales") continue;
    for (const campo of camposCambiados(cambio)) {
      const per = periodoQueLoProtege(lector, cambio, campo);
      if (per !== undefined) throw rechazoPeriodo(mensajePeriodo(per, "el adelanto para materiales"));
    }
  }
}
