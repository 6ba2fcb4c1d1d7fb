// Las existencias: lo que dejan los movimientos en cada almacén y lo que está reservado.
import { ErrorUsuario } from "../base/errores";
import { memorizar } from "../base/memorizar";
import type { DocumentoGestion, MovimientoAlmacen, ReservaMaterial } from "./modelo";
import { redondear } from "./modelo-lectores";

export interface SaldoInventario {
  readonly material: string;
  readonly almacen: string;
  readonly cantidad: number;
  /** En céntimos. */
  readonly valor: number;
  readonly reservado: number;
  readonly disponible: number;
  /** Costo por unidad, en la moneda de la obra. */
  readonly promedio: number;
}

/**
 * Types that add stock. A reversal is not here because its direction depends on the sign of its
 * quantity, and the remaining types take stock out.
 */
const ENTRADAS = new Set(["Inicial", "Recepción", "Devolución"]);
/**
 * Tolerance of one unit in the sixth decimal, the precision to which redondear leaves quantities.
 */
const NADA = 0.000001;

export const MSG_EXISTENCIAS = "El movimiento deja existencias o valor negativos.";

/**
 * The line break keeps the two ids apart: without it, "ab" with "c" and "a" with "bc" would share
 * a balance.
 */
const claveSaldo = (material: string, almacen: string) => `${material}\n${almacen}`;

/**
 * Replays the movements in list order, then subtracts what is reserved, and only at the end
 * derives availability and average cost. The order of the three passes matters, because each reads
 * what the previous one left.
 */
function calcular(
  movimientos: readonly MovimientoAlmacen[],
  reservas: readonly ReservaMaterial[],
): ReadonlyMap<string, SaldoInventario> {
  const saldos = new Map<string, { -readonly [K in keyof SaldoInventario]: SaldoInventario[K] }>();
  // Creates the balance at zero on first use. The map keeps insertion order, which is what gives
  // inventario its order.
  const saldoDe = (material: string, almacen: string) => {
    const clave = claveSaldo(material, almacen);
    let saldo = saldos.get(clave);
    if (!saldo) {
      saldo = { material, almacen, cantidad: 0, valor: 0, reservado: 0, disponible: 0, promedio: 0 };
      saldos.set(clave, saldo);
    }
    return saldo;
  };
  for (const { tipo, material, almacen, destino, cantidad, valor } of movimientos) {
    // A reversal with a positive quantity returns stock and one with a negative quantity removes
    // it.
    const entra = tipo === "Reversión" ? cantidad > 0 : ENTRADAS.has(tipo);
    const signo = entra ? 1 : -1;
    const origen = saldoDe(material, almacen);
    // The direction is already in signo, hence the absolute value: a reversal of -5 gives signo -1
    // and subtracts 5, where using -5 directly would add it. The value below is multiplied by
    // signo as it comes, so it must arrive as a magnitude.
    origen.cantidad = redondear(origen.cantidad + signo * Math.abs(cantidad));
    origen.valor += signo * valor;
    // A transfer has already left the origin as an outgoing movement; here the same quantity and
    // value reach the destination, so the total stock does not change.
    if (tipo === "Traslado") {
      const llegada = saldoDe(material, destino);
      llegada.cantidad = redondear(llegada.cantidad + cantidad);
      llegada.valor += valor;
    }
    // Checked after each movement and not only at the end: a later receipt cannot cover an earlier
    // withdrawal, so reordering the list can make it fail.
    if (origen.cantidad < -NADA || origen.valor < 0) throw new ErrorUsuario(MSG_EXISTENCIAS);
  }
  for (const { cancelada, material, almacen, cantidad, usada } of reservas) {
    if (cancelada) continue;
    const saldo = saldoDe(material, almacen);
    // Only the unused part still holds stock: a reservation of 10 with 4 used blocks 6.
    saldo.reservado = redondear(saldo.reservado + cantidad - usada);
  }
  for (const saldo of saldos.values()) {
    saldo.disponible = redondear(saldo.cantidad - saldo.reservado);
    if (saldo.disponible < -NADA) {
      throw new ErrorUsuario("El movimiento consume material reservado para otro frente.");
    }
    // The value is in cents and the average in currency units: 4 units worth 1000 cents give 2.5.
    // With no stock the average is 0 instead of a division by zero.
    saldo.promedio = saldo.cantidad === 0 ? 0 : saldo.valor / saldo.cantidad / 100;
    // Callers receive these same objects, not copies, so they are frozen to stop one reader from
    // altering the balances of another.
    Object.freeze(saldo);
  }
  return saldos;
}

const saldosDe = memorizar(calcular);
const listaDe = memorizar((saldos: ReadonlyMap<string, SaldoInventario>) =>
  Object.freeze([...saldos.values()]),
);

type Almacenes = Pick<DocumentoGestion, "movimientos" | "reservas">;

/** Por material y almacén, en el orden en que se usaron. Falla si los movimientos no cuadran. */
export const inventario = (g: Almacenes): readonly SaldoInventario[] =>
  listaDe(saldosDe(g.movimientos, g.reservas));

/**
 * A material that never moved through the warehouse gives a balance of zeros, so callers need no
 * missing case. It still throws when the movements as a whole do not balance.
 */
export const saldo = (g: Almacenes, material: string, almacen: string): SaldoInventario =>
  saldosDe(g.movimientos, g.reservas).get(claveSaldo(material, almacen)) ?? {
    material,
    almacen,
    cantidad: 0,
    valor: 0,
    reservado: 0,
    disponible: 0,
    promedio: 0,
  };

/**
 * Adds up returns under the id of the withdrawal they name in referencia, which is how porDevolver
 * finds them.
 */
const devoluciones = memorizar((movimientos: readonly MovimientoAlmacen[]): ReadonlyMap<string, number> => {
  const porSalida = new Map<string, number>();
  for (const { tipo, referencia, cantidad } of movimientos) {
    if (tipo === "Devolución")
      porSalida.set(referencia, redondear((porSalida.get(referencia) ?? 0) + cantidad));
  }
  return porSalida;
});

/** Lo que todavía puede volver de una salida. */
export const porDevolver = (
  { movimientos }: Pick<DocumentoGestion, "movimientos">,
  { id, cantidad }: MovimientoAlmacen,
): number => redondear(cantidad - (devoluciones(movimientos).get(id) ?? 0));

/** Los que una reversión anuló. */
export const revertidos = (movimientos: readonly MovimientoAlmacen[]): ReadonlySet<string> =>
  new Set(movimientos.flatMap(({ tipo, referencia }) => (tipo === "Reversión" ? referencia : [])));

/**
 * The reverted ids are gathered first because a reversal may appear after the receipt it cancels.
 * A reverted receipt drops out whole, whatever quantity the reversal carries.
 */
const recepciones = memorizar((movimientos: readonly MovimientoAlmacen[]): ReadonlyMap<string, number> => {
  const revertidas = revertidos(movimientos);
  const porCompra = new Map<string, number>();
  for (const { id, tipo, compra, cantidad } of movimientos) {
    if (tipo !== "Recepción" || revertidas.has(id)) continue;
    porCompra.set(compra, redondear((porCompra.get(compra) ?? 0) + cantidad));
  }
  return porCompra;
});

/** Lo que ya llegó de una orden de compra, sin lo que se revirtió. */
export const recibido = (g: Pick<DocumentoGestion, "movimientos">, compra: string): number =>
  recepciones(g.movimientos).get(compra) ?? 0;

/** Lo que de un requerimiento todavía no se compró. */
export function porOrdenar(
  { compras }: Pick<DocumentoGestion, "compras">,
  { id, cantidad }: { readonly id: string; readonly cantidad: number },
): number {
  // Orders still in draft do not reduce what is left to buy. With 100 required and approved orders
  // of 60 and 30, 10 remain; ordering more than required gives 0, not a negative.
  const suyas = compras.filter(({ requerimiento, estado }) => requerimiento === id && estado === "Aprobada");
  return Math.max(0, redondear(suyas.reduce((resto, compra) => resto - compra.cantidad, cantidad)));
}
