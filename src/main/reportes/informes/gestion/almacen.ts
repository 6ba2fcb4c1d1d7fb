// El kárdex valorizado del almacén y el balance de sus materiales.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { type DocumentoGestion, type MovimientoAlmacen, porId } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { f2 } from "@marevia/shared/texto/formato-num";
import { nombreMoneda, SOLES, simboloMoneda } from "@marevia/shared/texto/moneda";
import { type Lectura, proyectoDe, texto } from "../../../servicios/filas";
import {
  balanceDelMes,
  cuatro,
  type LineaBalanceMaterial,
} from "../../../servicios/gestion/balance-materiales";
import { cifraCon, columnas, JUNTO, lista, pie, TEXTO } from "../../lista";
import { fecha2 } from "../../pagina";
import { nota } from "../../piezas";

// ——— El kárdex ———

export interface LineaKardex {
  readonly fecha: string;
  readonly tipo: string;
  readonly documento: string;
  /** Número del adelanto para materiales que la financió. */
  readonly adelanto: string;
  /**
   * Code and name together, or the bare identifier if the material is not in the catalogue.
   */
  readonly material: string;
  readonly unidad: string;
  readonly almacen: string;
  /**
   * Neither this nor `salida` goes below zero, and at most one of them is above it on a given
   * line.
   */
  readonly entrada: number;
  readonly salida: number;
  /**
   * What remains of this material in this warehouse after the movement, to four decimals.
   */
  readonly saldo: number;
  /**
   * Cost per unit in currency, not in cents; zero when nothing is left.
   */
  readonly promedio: number;
  readonly valor: number;
  /** Con su signo. */
  readonly movimiento: number;
}

/**
 * Types outside this set count as leaving the warehouse, except reversals, whose direction comes
 * from the sign of their quantity. A new kind of receipt must be added here or it will be
 * subtracted.
 */
const ENTRADAS: ReadonlySet<string> = new Set(["Inicial", "Recepción", "Devolución"]);

/** Una línea por movimiento y almacén, con lo que queda después de él. */
export function kardex(g: DocumentoGestion): LineaKardex[] {
  // Running balances for each pair of material and warehouse. They are filled as the lines are
  // made, so the movements have to be walked through in date order.
  const saldos = new Map<string, { cantidad: number; centimos: number }>();
  const rotulo = (
    registros: readonly { id: string; codigo: string; nombre: string }[],
    id: string,
  ): string => {
    const registro = porId(registros).get(id);
    // An identifier that is no longer in the catalogue is printed as it is, so the movement does
    // not vanish from the ledger.
    return registro ? `${registro.codigo} ${registro.nombre}`.trim() : id;
  };
  // Besides returning the line, it updates `saldos`; calling it twice for the same movement and
  // warehouse would count it twice.
  const linea = (m: MovimientoAlmacen, almacen: string, signo: number): LineaKardex => {
    // The line break keeps the two identifiers from running together into the key of another pair.
    const clave = `${m.material}\n${almacen}`;
    const previo = saldos.get(clave) ?? { cantidad: 0, centimos: 0 };
    // Con los seis decimales del almacén: redondear cada paso dejaría un resto donde ya no queda nada.
    const cambio = redondear(signo * Math.abs(m.cantidad));
    const cantidad = redondear(previo.cantidad + cambio);
    // Four decimals are for showing and for the average; the balance carried to the next movement
    // is `cantidad`, with its six.
    const saldo = cuatro(cantidad);
    // The value is accumulated in cents and divided by 100 only on output. After receipts of 2333
    // and 2050 cents for 7 and 5 units, the average is 4383 / 12 / 100 = 3.6525.
    const centimos = previo.centimos + signo * m.valor;
    saldos.set(clave, { cantidad, centimos });
    return {
      fecha: m.fecha,
      tipo: m.tipo,
      documento: m.documento,
      adelanto: texto(m.adelanto),
      material: rotulo(g.materiales, m.material),
      unidad: porId(g.materiales).get(m.material)?.unidad ?? "",
      almacen: rotulo(g.almacenes, almacen),
      entrada: Math.max(0, cambio),
      salida: Math.max(0, -cambio),
      saldo,
      promedio: saldo === 0 ? 0 : cuatro(centimos / saldo / 100),
      valor: importeVisible(centimos / 100),
      movimiento: importeVisible((signo * m.valor) / 100),
    };
  };
  // Sorts a copy, so the document keeps its order. Movements of the same date stay in the order
  // they were recorded, which decides the balance shown after each one.
  return g.movimientos
    .toSorted((a, b) => (a.fecha < b.fecha ? -1 : Number(a.fecha > b.fecha)))
    .flatMap(m => {
      // A reversal of −1 undoes a receipt and therefore leaves; a positive one undoes an issue and
      // comes back in. `linea` takes the absolute quantity, so the direction depends on this sign
      // alone.
      const entra = m.tipo === "Reversión" ? m.cantidad > 0 : ENTRADAS.has(m.tipo);
      const propia = linea(m, m.almacen, entra ? 1 : -1);
      // A transfer leaves one warehouse and enters the other with the same quantity and value, so
      // the total across both does not change.
      return m.tipo === "Traslado" ? [propia, linea(m, m.destino, 1)] : [propia];
    });
}

/**
 * A zero is left blank in the two movement columns, so the eye finds at once which side each line
 * is on; the balance does print its 0.00.
 */
const cantidadOVacio = (x: number): string => (x === 0 ? "" : f2(x));

const tarjeta = ({ material, almacen }: LineaKardex): string => `${material}\n${almacen}`;

/** Cada material se lee seguido, como en su tarjeta. */
export function pdfKardex(g: DocumentoGestion, simbolo = SOLES): string {
  // The balances are already worked out when the lines are regrouped, so moving them does no harm.
  // The sort is stable and each card keeps its dates in order.
  const lineas = kardex(g).toSorted((a, b) => tarjeta(a).localeCompare(tarjeta(b), "es"));
  const titulos = columnas<LineaKardex>(
    ["Fecha", l => fecha2(l.fecha), JUNTO],
    ["Material", l => [l.material, l.unidad].filter(Boolean).join(", "), TEXTO],
    ["Almacén", l => l.almacen, TEXTO],
    ["Movimiento", l => l.tipo, TEXTO],
    ["Documento", l => l.documento, TEXTO],
    ["Entrada", l => l.entrada, cifraCon(cantidadOVacio)],
    ["Salida", l => l.salida, cifraCon(cantidadOVacio)],
    ["Saldo", l => l.saldo, f2],
    [`Costo promedio (${simbolo})`, l => l.promedio, f2],
    [`Valor del saldo (${simbolo})`, l => l.valor, f2],
    ["Adelanto N°", l => l.adelanto, TEXTO],
  );
  return lista(titulos, lineas.length > 0 ? lineas : [pie("Sin movimientos.", [])]);
}

// ——— El balance ———

export function pdfBalanceMateriales(sesion: Lectura, r: ResultadoMotor, g: DocumentoGestion): string {
  const proyecto = proyectoDe(sesion);
  const { lineas, cerrado } = balanceDelMes(sesion, r, g);
  // The deviation arrives as a fraction, 0.1 for 10.00 %, and as null when there is no comparison
  // to make, which prints a dash.
  const titulos = columnas<LineaBalanceMaterial>(
    ["Código", l => l.codigo, JUNTO],
    ["Material", l => l.nombre + (l.recurso ? "" : " (no está en Recursos)"), TEXTO],
    ["Und.", l => l.unidad, TEXTO],
    ["Contrato vigente", l => l.contrato, f2],
    ["Programado al corte", l => l.programado, f2],
    ["Requerido", l => l.requerido, f2],
    ["Comprado", l => l.comprado, f2],
    ["Recibido", l => l.recibido, f2],
    ["Consumido", l => l.consumido, f2],
    ["Saldo", l => l.saldo, f2],
    [`Valor (${simboloMoneda(proyecto)})`, l => l.valor, f2],
    ["Desviación", l => (l.desviacion === null ? "—" : `${f2(l.desviacion * 100)} %`), String],
  );
  const sinLineas = pie("No hay materiales en el almacén. Use «Crear catálogo desde Insumos».", []);
  // For a closed month the note warns that the figures are those of the closing and not today's
  // stock.
  const deEntonces = cerrado ? "El almacén, como estaba al cerrar el mes. " : "";
  // Rows whose material has no matching resource get the `rev` class, in addition to the text
  // beside their name.
  return (
    lista(titulos, lineas.length > 0 ? lineas : [sinLineas], { deFila: l => (l.recurso ? "" : "rev") }) +
    nota(
      `${deEntonces}Contrato vigente y programado: aporte del APU × metrado (calendario de adquisición). Desviación: (consumido − programado) ÷ programado. Valores en ${nombreMoneda(proyecto)} con el costo promedio.`,
    )
  );
}
