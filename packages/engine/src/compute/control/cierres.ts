// Si lo que guardó cada cierre sigue completo y si los avances de su período siguen siendo los mismos.
import type {
  CalcAvances,
  ControlCierre,
  Dato,
  FilaAvance,
  FilaCierre,
  FilaCierreDetalle,
  FilaEntrada,
} from "../../tipos";
import { Acc, cell, chk, eq, isnum, num2, ROUND, SUM, type Valor } from "../../util/xl";
import { cierreDelPeriodo } from "../cerrados";
import type { Ctx } from "../ctx";
import { siNumero } from "./comun";

/** Pesos con que una cantidad, un precio o una fila de menos cambian el número de control. */
const PESO_CANTIDAD = 7;
const PESO_PRECIO = 13;
const PESO_FILA = 1009;

interface FilaControlada {
  readonly mper?: Valor;
  readonly cacum?: Valor;
  readonly pu?: Valor;
}

/** El número que delata un cambio en el detalle de un cierre. No es una firma. */
export const numeroDeControl = (filas: readonly FilaControlada[]): number =>
  ROUND(
    SUM(filas.map(f => f.mper)) +
      PESO_CANTIDAD * SUM(filas.map(f => f.cacum)) +
      PESO_PRECIO * SUM(filas.map(f => f.pu)) +
      PESO_FILA * filas.length,
    4,
  );

/** El detalle de un cierre. Cada cierre lo escribe en un solo bloque de filas. */
interface Bloque {
  filas: FilaCierreDetalle[];
  continuo: boolean;
  /** Costo directo del período. */
  monto: number;
}

function bloquesDe(detalle: readonly FilaCierreDetalle[]): Map<number, Bloque> {
  const bloques = new Map<number, Bloque>();
  let anterior: Dato = null;
  for (const f of detalle) {
    const bloque = isnum(f.per) ? bloques.get(f.per) : undefined;
    if (bloque) {
      bloque.filas.push(f);
      if (anterior !== f.per) bloque.continuo = false;
    } else if (isnum(f.per)) bloques.set(f.per, { filas: [f], continuo: true, monto: 0 });
    anterior = f.per;
  }
  for (const b of bloques.values()) b.monto = SUM(b.filas.map(f => f.mper));
  return bloques;
}

const coincide = (a: number, b: number, tolerancia = 0.005): boolean => Math.abs(a - b) < tolerancia;

/** Los importes guardados concuerdan entre sí y con el detalle. `cruda` trae los campos de la versión 2. */
function importesConcuerdan(f: FilaCierre, bloque: Bloque, cruda: FilaEntrada | undefined): boolean {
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
  return coincide(de("cd"), bloque.monto) && coincide(de("sub"), subtotal) && coincide(de("neto"), neto);
}

/**
 * Los cierres que vienen de un libro de la edición anterior traen el número de control de su hoja. Devuelve,
 * por período, el de este programa para los que están íntegros; los demás deben conservar el suyo.
 */
export function controlDeImportados(
  cierres: readonly FilaCierre[],
  detalle: readonly FilaCierreDetalle[],
): Map<number, number> {
  const bloques = bloquesDe(detalle);
  const controles = new Map<number, number>();
  for (const f of cierres) {
    const bloque = isnum(f.per) ? bloques.get(f.per) : undefined;
    if (!isnum(f.per) || !bloque?.continuo || !eq(f.estado, "Cerrado")) continue;
    if (importesConcuerdan(f, bloque, undefined)) controles.set(f.per, numeroDeControl(bloque.filas));
  }
  return controles;
}

/** Por período, la cantidad de todas las partidas y su valor al precio del contrato. */
class Sumas {
  readonly #periodos = new Map<number, { cantidad: Acc; valor: Acc }>();

  sumar(per: number, cantidad: Dato, valor: number): void {
    let suma = this.#periodos.get(per);
    if (!suma) this.#periodos.set(per, (suma = { cantidad: new Acc(), valor: new Acc() }));
    if (isnum(cantidad)) suma.cantidad.add(cantidad);
    suma.valor.add(valor);
  }

  de(per: number): { cantidad: number; valor: number } {
    const suma = this.#periodos.get(per);
    return { cantidad: suma?.cantidad.value ?? 0, valor: suma?.valor.value ?? 0 };
  }
}

function sumarAprobados(avances: readonly FilaAvance[], calculados: CalcAvances): Sumas {
  const sumas = new Sumas();
  for (let i = 0; i < avances.length; i++) {
    const { estado, cant } = avances[i]!;
    const { per, vq } = calculados[i]!;
    if (isnum(per) && eq(estado, "Aprobado")) sumas.sumar(per, cant, num2(vq));
  }
  return sumas;
}

/** Un texto que no es número deja sin comparar a todos los cierres. */
function sumarCerrados(bloques: ReadonlyMap<number, Bloque>): Sumas {
  const sumas = new Sumas();
  for (const [per, { filas }] of bloques)
    for (const { cper, pu } of filas) sumas.sumar(per, cper, num2(cper) * num2(pu));
  return sumas;
}

export function cierresControl(
  ctx: Ctx,
  cierres: ReadonlyMap<number, FilaCierre>,
  detalle: readonly FilaCierreDetalle[],
  avances: readonly FilaAvance[],
  calcAvances: CalcAvances,
): ControlCierre[] {
  const { memoria, input, v2, np } = ctx;
  const { bloques, controles, cerrado } = memoria.etapa("control.detalle", [detalle], () => {
    const bloques = bloquesDe(detalle);
    return {
      bloques,
      controles: new Map([...bloques].map(([per, b]) => [per, numeroDeControl(b.filas)])),
      cerrado: cell(() => sumarCerrados(bloques)),
    };
  });
  const aprobado = memoria.etapa("control.avances", [avances, calcAvances], () =>
    sumarAprobados(avances, calcAvances),
  );

  const estaIntegro = (n: number, f: FilaCierre): boolean => {
    const bloque = bloques.get(n);
    if (!bloque?.continuo || !coincide(controles.get(n)!, siNumero(f.ctrl), 1e-4)) return false;
    return importesConcuerdan(f, bloque, v2 ? cierreDelPeriodo(input.cierres, n) : undefined);
  };
  const avancesIguales = (n: number): boolean => {
    const alCerrar = chk(cerrado).de(n);
    const ahora = aprobado.de(n);
    return coincide(ahora.cantidad, alCerrar.cantidad, 1e-6) && coincide(ahora.valor, alCerrar.valor);
  };

  return Array.from({ length: np }, (_, i): ControlCierre => {
    const per = i + 1;
    const f = cierres.get(per);
    if (!f || !eq(f.estado, "Cerrado")) return { per, ctrlv: "", integ: "", avq: "" };
    return {
      per,
      ctrlv: controles.get(per) ?? 0,
      integ: estaIntegro(per, f) ? "Íntegro" : "Alterado",
      avq: cell(() => (avancesIguales(per) ? "OK" : "Revisar: los avances del período cambiaron")),
    };
  });
}
