// El almacén: lo que entra, sale y vuelve, lo reservado y las compras que lo abastecen. Las salidas van al costo
// promedio; todo valor es un número entero de céntimos.
import { importeVisible } from "../base/centimos";
import { ErrorUsuario } from "../base/errores";
import { buscar, deId, type MovimientoAlmacen, TIPOS_MOVIMIENTO, type TipoMovimiento } from "./modelo";
import { MSG_EXISTENCIAS, porDevolver, recibido, revertidos, saldo } from "./modelo-almacen";
import { type Entrada, elegir, fecha, numero, positivo, rechazar, redondear, texto } from "./modelo-lectores";
import { leerReferencia, type TablaG } from "./modelo-tablas";
import { type AplicarAccion, agregar, type Borrador, cambiar, pedido } from "./operaciones-borrador";

/**
 * The lookup runs buscar on the draft, which throws when the id is not in the table, so a movement
 * or reservation cannot point at a record that does not exist.
 */
const referencia = (g: Borrador, datos: Entrada, clave: string, tabla: TablaG, opcional = false): string =>
  leerReferencia(datos, clave, tabla, (t, id) => buscar(g, t, id) as unknown as Entrada, opcional);

// ——— Compras y reservas ———

export const aprobarRequerimiento: AplicarAccion = (g, { datos }, { autor }) => {
  const requerimiento = pedido(g, "requerimientos", datos);
  rechazar(requerimiento.estado !== "Borrador", "El requerimiento ya fue aprobado.");
  cambiar(g, "requerimientos", requerimiento, { estado: "Aprobado", autor });
};

export const aprobarCompra: AplicarAccion = (g, { datos }, { autor }) => {
  const compra = pedido(g, "compras", datos);
  rechazar(compra.estado !== "Borrador", "La compra ya está aprobada.");
  const requerimiento = buscar(g, "requerimientos", compra.requerimiento);
  rechazar(requerimiento.estado !== "Aprobado", "Apruebe primero el requerimiento.");
  // This purchase is still a draft, so it is added by id next to those already approved. With 100
  // required and 60 approved, a purchase of 40 passes and one of 50 gives 110 and is refused.
  const pedidas = g.compras
    .filter(c => c.requerimiento === compra.requerimiento && (c.estado === "Aprobada" || c.id === compra.id))
    .reduce((total, { cantidad }) => total + cantidad, 0);
  rechazar(redondear(pedidas) > requerimiento.cantidad, "Las compras superan el requerimiento aprobado.");
  cambiar(g, "compras", compra, { estado: "Aprobada", autor });
};

/**
 * The limit is what is available, not what is in stock, so two reservations cannot claim the same
 * units.
 */
export const reservar: AplicarAccion = (g, { id, datos }) => {
  const material = referencia(g, datos, "material", "materiales");
  const almacen = referencia(g, datos, "almacen", "almacenes");
  const actividad = referencia(g, datos, "actividad", "actividades");
  const cantidad = positivo(datos);
  rechazar(
    cantidad > saldo(g, material, almacen).disponible,
    "La reserva supera las existencias disponibles.",
  );
  agregar(g, "reservas", { id, material, almacen, actividad, cantidad, usada: 0, cancelada: false });
};

export const liberarReserva: AplicarAccion = (g, { datos }) => {
  const reserva = deId(g.reservas, texto(datos, "id"));
  if (!reserva) throw new ErrorUsuario("Reserva no encontrada.");
  // The row stays, with its used amount, so movements that name it can still find it. The flag is
  // what makes salida refuse it afterwards.
  cambiar(g, "reservas", reserva, { cancelada: true });
};

// ——— Movimientos ———

type Origen = Pick<MovimientoAlmacen, "material" | "almacen" | "cantidad" | "valor"> &
  Partial<Pick<MovimientoAlmacen, "destino" | "actividad" | "referencia" | "compra" | "reserva">>;

/**
 * The outer rounding is needed because multiplying by 100 can leave a fraction: 1.15 * 100 gives
 * 114.99999999999999, which becomes 115.
 */
const enCentimos = (cantidad: number, precio: number): number =>
  Math.round(importeVisible(cantidad * precio) * 100);
/**
 * A transfer touches two warehouses, so both ends count.
 */
const toca = (m: MovimientoAlmacen, almacen: string) => m.almacen === almacen || m.destino === almacen;

/**
 * Only the purchase and the quantity are taken from the input; material, warehouse and activity
 * come from the requirement, so a receipt cannot drift from what was approved. Partial receipts
 * add up: with 10 bought and 7 received, 3 more pass and 4 do not.
 */
function recepcion(g: Borrador, datos: Entrada): Origen {
  const compra = buscar(g, "compras", texto(datos, "compra"));
  rechazar(compra.estado !== "Aprobada", "Apruebe la orden de compra antes de recibir.");
  const cantidad = positivo(datos);
  rechazar(
    redondear(recibido(g, compra.id) + cantidad) > compra.cantidad,
    "La recepción supera el saldo de la compra.",
  );
  const { material, almacen, actividad } = buscar(g, "requerimientos", compra.requerimiento);
  const valor = enCentimos(cantidad, compra.precio);
  return { material, almacen, actividad, cantidad, valor, compra: compra.id };
}

function inicial(g: Borrador, datos: Entrada): Origen {
  const material = referencia(g, datos, "material", "materiales");
  const almacen = referencia(g, datos, "almacen", "almacenes");
  const actividad = referencia(g, datos, "actividad", "actividades", true);
  const cantidad = positivo(datos);
  const anulados = revertidos(g.movimientos);
  // Neither a reversal nor the movement it cancelled counts as history, so an opening balance
  // entered wrongly can be reversed and then entered again.
  const sigue = ({ id, tipo }: MovimientoAlmacen) => tipo !== "Reversión" && !anulados.has(id);
  rechazar(
    g.movimientos.some(m => m.material === material && toca(m, almacen) && sigue(m)),
    "El saldo inicial ya tiene movimientos. Corrija mediante reversión documentada.",
  );
  return { material, almacen, actividad, cantidad, valor: enCentimos(cantidad, numero(datos, "precio")) };
}

/**
 * Builds the reader for the three kinds of movement that take stock out at average cost. The
 * activity is compulsory only for "Salida", and only "Traslado" has a destination; for the others
 * it is "", so the same-warehouse check cannot trip.
 */
const salida =
  (tipo: "Salida" | "Traslado" | "Merma") =>
  (g: Borrador, datos: Entrada): Origen => {
    const material = referencia(g, datos, "material", "materiales");
    const almacen = referencia(g, datos, "almacen", "almacenes");
    const actividad = referencia(g, datos, "actividad", "actividades", tipo !== "Salida");
    const cantidad = positivo(datos);
    const destino = tipo === "Traslado" ? referencia(g, datos, "destino", "almacenes") : "";
    rechazar(destino === almacen, "Seleccione otro almacén de destino.");
    // The balance must be read before the reservation is changed below. With 10 in stock and 6
    // reserved, 4 are available, and an exit against that reservation adds its own 6 back. Read
    // after marking them used, the 6 would be counted twice.
    const existencias = saldo(g, material, almacen);
    const idReserva = texto(datos, "reserva", { opcional: true });
    let propio = 0;
    if (idReserva) {
      const reserva = deId(g.reservas, idReserva);
      const corresponde =
        tipo === "Salida" &&
        reserva &&
        !reserva.cancelada &&
        reserva.material === material &&
        reserva.almacen === almacen &&
        reserva.actividad === actividad;
      if (!corresponde) throw new ErrorUsuario("La reserva no corresponde a esta salida.");
      propio = redondear(reserva.cantidad - reserva.usada);
      rechazar(cantidad > propio, "La salida supera la reserva seleccionada.");
      cambiar(g, "reservas", reserva, { usada: redondear(reserva.usada + cantidad) });
    }
    rechazar(
      cantidad > redondear(existencias.disponible + propio),
      "No hay existencias disponibles suficientes.",
    );
    // Taking everything takes the whole value, so rounding leaves no cents behind. Three units
    // worth 1000 leave one at a time as 333, then 334 (half of 667, rounded), then the remaining
    // 333.
    const valor =
      cantidad === existencias.cantidad
        ? existencias.valor
        : Math.round((existencias.valor * cantidad) / existencias.cantidad);
    return { material, almacen, actividad, destino, cantidad, valor, reserva: idReserva };
  };

function original(g: Borrador, datos: Entrada): MovimientoAlmacen {
  const movimiento = deId(g.movimientos, texto(datos, "referencia"));
  if (!movimiento) throw new ErrorUsuario("Seleccione el movimiento original.");
  return movimiento;
}

function devolucion(g: Borrador, datos: Entrada): Origen {
  const salio = original(g, datos);
  const { id, tipo, material, almacen, actividad, valor: costo } = salio;
  rechazar(tipo !== "Salida", "Solo se devuelve una salida al frente.");
  const cantidad = positivo(datos);
  const referidos = g.movimientos.filter(m => m.referencia === id);
  const falta = porDevolver(g, salio);
  rechazar(cantidad > falta, "La devolución supera la salida original.");
  rechazar(
    referidos.some(m => m.tipo === "Reversión"),
    "La salida fue revertida.",
  );
  // What is left of the exit's cost after earlier returns. It also caps partial returns, since
  // rounding up could give back too much: 4 units worth 2 cents, returned singly, yield 1, 1, 0
  // and 0.
  const queda = referidos.reduce((resta, m) => resta - m.valor, costo);
  // La última se lleva lo que falta: las partes suman justo lo que salió.
  const valor = cantidad === falta ? queda : Math.min(queda, Math.round((costo * cantidad) / salio.cantidad));
  return { material, almacen, actividad, cantidad, valor, referencia: id };
}

function reversion(g: Borrador, datos: Entrada): Origen {
  const { id, tipo, material, almacen, actividad, cantidad, valor, reserva } = original(g, datos);
  // Any movement that refers to this one blocks it, so nothing is reversed twice and an exit with
  // returns cannot be reversed. Transfers, returns and reversals are not accepted at all.
  rechazar(
    !["Inicial", "Recepción", "Salida", "Merma"].includes(tipo) ||
      g.movimientos.some(m => m.referencia === id),
    "Este movimiento tiene referencias o no admite reversión simple.",
  );
  const suya = reserva ? deId(g.reservas, reserva) : undefined;
  // Undoing an exit gives its quantity back to the reservation it used, never going below zero.
  if (suya) cambiar(g, "reservas", suya, { usada: Math.max(0, redondear(suya.usada - cantidad)) });
  const entro = tipo === "Inicial" || tipo === "Recepción";
  // Only the quantity carries the sign: reversing a receipt of 10 records -10, reversing an exit
  // of 4 records 4. The value is copied as it was, because a movement's value must not be
  // negative.
  return { material, almacen, actividad, cantidad: entro ? -cantidad : cantidad, valor, referencia: id };
}

/**
 * Being a Record over TipoMovimiento, the table fails to type-check if a new type is added without
 * its reader.
 */
const ORIGENES: Readonly<Record<TipoMovimiento, (g: Borrador, datos: Entrada) => Origen>> = {
  Inicial: inicial,
  Recepción: recepcion,
  Salida: salida("Salida"),
  Devolución: devolucion,
  Traslado: salida("Traslado"),
  Merma: salida("Merma"),
  Reversión: reversion,
};

function adelantoDe(tipo: TipoMovimiento, datos: Entrada, registrados?: readonly string[]): string {
  const adelanto = texto(datos, "adelanto", { opcional: true, max: 20 });
  if (!adelanto) return "";
  rechazar(
    tipo !== "Inicial" && tipo !== "Recepción",
    "Solo las entradas (inventario inicial o recepción) se marcan como financiadas con un adelanto.",
  );
  const clave = (n: string) => n.trim().toUpperCase();
  // Without a list of registered advances the check is skipped, whereas an empty list refuses any
  // number. Case and outer spaces do not count in the comparison.
  rechazar(
    !!registrados && !registrados.some(n => clave(n) === clave(adelanto)),
    `El adelanto para materiales N° ${adelanto} no está registrado en Adelantos.`,
  );
  return adelanto;
}

/**
 * The reader for the type works out quantity and value, and may update a reservation; the checks
 * common to all types follow, and only then is the movement added.
 */
export const movimiento: AplicarAccion = (g, { id, datos }, { hoy, adelantosMateriales }) => {
  const tipo = elegir(datos, "tipo", TIPOS_MOVIMIENTO);
  const documento = texto(datos, "documento");
  const dia = fecha(datos, "fecha");
  rechazar(dia > hoy, "No confirme movimientos con fecha futura.");
  const origen = ORIGENES[tipo](g, datos);
  const { material, almacen, destino = "", cantidad, valor } = origen;
  const delMaterial = g.movimientos.filter(m => m.material === material);
  // Average cost depends on the order of movements, so none may be slipped in before a later one.
  // The same day is accepted, and for a transfer both warehouses are checked.
  rechazar(
    delMaterial.some(m => m.fecha > dia && (toca(m, almacen) || (destino !== "" && toca(m, destino)))),
    "La fecha debe ser igual o posterior al último movimiento de ese material en los almacenes implicados.",
  );
  const anulados = revertidos(delMaterial);
  // A reversed movement frees its document number, so the corrected one can reuse it.
  rechazar(
    delMaterial.some(
      m => m.tipo === tipo && m.almacen === almacen && m.documento === documento && !anulados.has(m.id),
    ),
    "Ya existe ese documento para el material y tipo de movimiento. Identifique una línea distinta cuando corresponda.",
  );
  // Also stops NaN, Infinity and fractions of a cent, not just amounts too large to be exact.
  rechazar(!Number.isSafeInteger(valor) || valor < 0, "El valor del movimiento supera el límite permitido.");
  const adelanto = adelantoDe(tipo, datos, adelantosMateriales);
  agregar(g, "movimientos", {
    id,
    tipo,
    material,
    almacen,
    destino,
    actividad: origen.actividad ?? "",
    cantidad,
    valor,
    fecha: dia,
    documento,
    referencia: origen.referencia ?? "",
    compra: origen.compra ?? "",
    reserva: origen.reserva ?? "",
    ...(adelanto && { adelanto }),
  });
  // Un valor sin unidades pasaría a la siguiente entrada.
  const queda = saldo(g, material, almacen);
  // Needs the balance with the new movement already in it. Example: receipts of 10 units for 1000
  // and 10 for 2000, then an exit of 10 at 1500. Reversing the first receipt would leave 0 units
  // worth 500, so it is refused.
  rechazar(queda.cantidad === 0 && queda.valor !== 0, MSG_EXISTENCIAS);
};
