// Si lo que guardó cada cierre sigue completo y si los avances de su período siguen siendo los mismos.
import type { CalcAvances, ControlCierre, FilaAvance, FilaCierre, FilaEntrada } from "../../tipos";
import { Acc, eq, isnum, NAE, siNumero } from "../../util/xl";
import { aPrecioDeContrato } from "../avances";
import { cierreDelPeriodo } from "../cerrados";
import type { Ctx } from "../ctx";
import { type Bloque, DetalleCierres, detalleCierres, type FilaDetalle } from "../detalle-cierres";

export { numeroDeControl } from "../detalle-cierres";

const coincide = (a: number, b: number, tolerancia = 0.005): boolean => Math.abs(a - b) < tolerancia;

/** Los importes guardados concuerdan entre sí y con el detalle. `cruda` trae los campos de la versión 2. */
function importesConcuerdan(f: Partial<FilaCierre>, bloque: Bloque, cruda: FilaEntrada | undefined): boolean {
  const de = (campo: keyof FilaCierre) => siNumero(f[campo]);
  const deV2 = (campo: string) => siNumero(cruda?.[campo]);
  const diferido = cruda?.reaj_dif === "Sí";
  const reajuste = diferido
    ? 0
    : de("reaj") - de("ddir") - de("dmat") + de("rreg") - deV2("dav") - deV2("dr");
  const subtotal = de("v") + reajuste - de("adir") - de("amat") - deV2("aav");

  const pen = deV2("pen");
  const antesDelIgv = pen > 0.004 && coincide(de("tot") - de("igv"), de("sub") - pen);
  const neto = de("tot") - de("ret") - (antesDelIgv ? 0 : pen);
  return (
    coincide(de("cd"), bloque.monto.value) && coincide(de("sub"), subtotal) && coincide(de("neto"), neto)
  );
}

/**
 * Los cierres que vienen de un libro de la edición anterior traen el número de control de su hoja. Devuelve,
 * por período, el de este programa para los que están íntegros; los demás deben conservar el suyo.
 */
export function controlDeImportados(
  cierres: readonly Partial<FilaCierre>[],
  detalle: readonly FilaDetalle[],
): Map<number, number> {
  const { bloques } = new DetalleCierres(detalle);
  const controles = new Map<number, number>();
  for (const f of cierres) {
    const bloque = isnum(f.per) ? bloques.get(f.per) : undefined;
    if (!isnum(f.per) || !bloque?.continuo || !eq(f.estado, "Cerrado")) continue;
    if (importesConcuerdan(f, bloque, undefined)) controles.set(f.per, bloque.control);
  }
  return controles;
}

interface Aprobado {
  cantidad: Acc;
  /** La cantidad al precio del contrato. */
  valor: Acc;
}

/** Por período, los avances aprobados de todas las partidas. */
function sumarAprobados(avances: readonly FilaAvance[], calculados: CalcAvances): Map<number, Aprobado> {
  const periodos = new Map<number, Aprobado>();
  for (let i = 0; i < avances.length; i++) {
    const { estado, cant } = avances[i]!;
    const { per } = calculados[i]!;
    if (!isnum(per) || !eq(estado, "Aprobado")) continue;
    let suma = periodos.get(per);
    if (!suma) periodos.set(per, (suma = { cantidad: new Acc(), valor: new Acc() }));
    if (isnum(cant)) suma.cantidad.add(cant);
    suma.valor.add(aPrecioDeContrato(avances[i]!, calculados[i]!));
  }
  return periodos;
}

export function cierresControl(
  ctx: Ctx,
  cierres: ReadonlyMap<number, FilaCierre>,
  detalle: readonly FilaDetalle[],
  avances: readonly FilaAvance[],
  calcAvances: CalcAvances,
): ControlCierre[] {
  const { memoria, input, v2, periodos } = ctx;
  const { bloques } = detalleCierres(ctx, detalle);
  const comparables = [...bloques.values()].every(b => b.comparable);
  const aprobado = memoria.etapa("control.avances", [avances, calcAvances], () =>
    sumarAprobados(avances, calcAvances),
  );

  const estaIntegro = (n: number, f: FilaCierre): boolean => {
    const bloque = bloques.get(n);
    if (!bloque?.continuo || !coincide(bloque.control, siNumero(f.ctrl), 1e-4)) return false;
    return importesConcuerdan(f, bloque, v2 ? cierreDelPeriodo(input.cierres, n) : undefined);
  };
  const avancesIguales = (n: number): boolean => {
    const ahora = aprobado.get(n);
    const alCerrar = bloques.get(n);
    const coinciden = (suma: "cantidad" | "valor", tolerancia: number) =>
      coincide(ahora?.[suma].value ?? 0, alCerrar?.[suma].value ?? 0, tolerancia);
    return coinciden("cantidad", 1e-6) && coinciden("valor", 0.005);
  };

  return periodos.map((per): ControlCierre => {
    const f = cierres.get(per);
    if (!f || !eq(f.estado, "Cerrado")) return { per, ctrlv: "", integ: "", avq: "" };
    return {
      per,
      ctrlv: bloques.get(per)?.control ?? 0,
      integ: estaIntegro(per, f) ? "Íntegro" : "Alterado",
      avq: !comparables ? NAE : avancesIguales(per) ? "OK" : "Revisar: los avances del período cambiaron",
    };
  });
}
