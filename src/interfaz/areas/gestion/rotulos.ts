// Cómo se nombra cada registro, para reconocerlo en una tabla y elegirlo en una lista.
import {
  type DocumentoGestion,
  type MovimientoAlmacen,
  porId,
  type TipoMovimiento,
} from "@marevia/shared/gestion/modelo";
import { porDevolver } from "@marevia/shared/gestion/modelo-almacen";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import type { RegistroG, TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { cifra } from "@marevia/shared/texto/formato-num";
import { leerEstado } from "../../nucleo/estado";
import { fechaCorta, formatoMoneda, unirPuntos } from "../../nucleo/formato";

/** Lo que no venga al caso se deja fuera. */
export const unirSi = (...partes: unknown[]): string => unirPuntos(...partes.filter(Boolean));

const enTexto = (valor: unknown): string => (valor === null || valor === undefined ? "" : String(valor));

const FORMATOS = new Map<number, Intl.NumberFormat>();
function formatoDe(decimales: number): Intl.NumberFormat {
  let formato = FORMATOS.get(decimales);
  if (!formato)
    FORMATOS.set(decimales, (formato = new Intl.NumberFormat("es-PE", { maximumFractionDigits: decimales })));
  return formato;
}

/** Con los decimales que tenga, hasta ese número. */
export const numeroGestion = (valor: unknown, decimales = 2): string =>
  typeof valor === "number" ? formatoDe(decimales).format(valor) : enTexto(valor) || "—";

/** Lo que se anotó, sin redondear: con eso se comprueba lo que sale. */
export const cantidadGestion = (valor: unknown): string => numeroGestion(valor, 6);

/** Un precio por unidad, con todos sus decimales: de él sale el total. */
export const precioGestion = (valor: number): string => cifra(valor, 2, 6);

export const montoGestion = (valor: unknown): string => {
  const { obra } = leerEstado();
  return typeof valor === "number" && Number.isFinite(valor)
    ? formatoMoneda(valor, (obra.abierta && obra.moneda) || "PEN")
    : "—";
};

/** El valor de las existencias se guarda en céntimos. */
export const montoAlmacen = (centimos: number): string => montoGestion(centimos / 100);

/** "MOV-001": el lugar del registro en el documento, que no cambia aunque la tabla se ordene. */
export const referenciaCorrelativa = (prefijo: string, lugar: number): string =>
  `${prefijo}-${String(lugar + 1).padStart(3, "0")}`;

const material = (g: DocumentoGestion, id: string) => porId(g.materiales).get(id)?.nombre;

/** Lo que distingue a dos registros de la misma actividad o del mismo proveedor. */
const DISTINTIVO: { readonly [T in TablaG]?: (g: DocumentoGestion, r: RegistroG<T>) => readonly unknown[] } =
  {
    requerimientos: (g, r) => [material(g, r.material), cantidadGestion(r.cantidad), fechaCorta(r.hasta)],
    cotizaciones(g, r) {
      const pedido = porId(g.requerimientos).get(r.requerimiento);
      const cuanto = pedido && `${cantidadGestion(pedido.cantidad)} para el ${fechaCorta(pedido.hasta)}`;
      return [material(g, pedido?.material ?? ""), montoGestion(r.precio), cuanto];
    },
    compras: (g, r) => [
      material(g, porId(g.requerimientos).get(r.requerimiento)?.material ?? ""),
      cantidadGestion(r.cantidad),
      r.documento,
    ],
    compromisos: (g, r) => [rotuloRegistro(g, "semanas", r.semana)],
  };

/** Lo propio primero: así se halla al escribir en una lista. */
export function rotuloCompleto(g: DocumentoGestion, tabla: TablaG, id: string): string {
  const registro = porId<RegistroG>(g[tabla]).get(id);
  const distintivo = DISTINTIVO[tabla] as
    | ((g: DocumentoGestion, r: RegistroG) => readonly unknown[])
    | undefined;
  const rotulo = rotuloRegistro(g, tabla, id);
  return registro && distintivo ? unirSi(...distintivo(g, registro), rotulo) : rotulo;
}

const esResumen = (registro: object): boolean => "resumen" in registro && registro.resumen === true;

export interface Opcion {
  v: string;
  l: string;
}

/** Los registros entre los que se elige; un resumen de la EDT no registra trabajo ni materiales. */
export function opcionesDe(g: DocumentoGestion, tabla: TablaG): readonly Opcion[] {
  // Se elige por lo que se lee: dos que dicen lo mismo se numeran.
  const iguales = new Map<string, number>();
  const unico = (rotulo: string) => {
    const veces = (iguales.get(rotulo) ?? 0) + 1;
    iguales.set(rotulo, veces);
    return veces > 1 ? unirPuntos(rotulo, `n.º ${veces}`) : rotulo;
  };
  return (g[tabla] as readonly RegistroG[])
    .filter(registro => !esResumen(registro))
    .map(registro => {
      const rotulo = rotuloCompleto(g, tabla, registro.id);
      // Un equipo parado se elige sabiéndolo.
      const parado = tabla === "equipos" && "estado" in registro && registro.estado !== "Disponible";
      return { v: registro.id, l: unico(parado ? unirPuntos(rotulo, registro.estado) : rotulo) };
    });
}

const REVERSIBLES: ReadonlySet<TipoMovimiento> = new Set(["Inicial", "Recepción", "Salida", "Merma"]);

/** Lo que una devolución o una reversión puede corregir, lo último primero. */
export function opcionesMovimiento(g: DocumentoGestion, corrige: TipoMovimiento): readonly Opcion[] {
  const referidos = new Map(g.movimientos.map(({ referencia, tipo }) => [referencia, tipo]));
  const admite = (m: MovimientoAlmacen) =>
    corrige === "Devolución"
      ? m.tipo === "Salida" && referidos.get(m.id) !== "Reversión" && porDevolver(g, m) > 0
      : REVERSIBLES.has(m.tipo) && !referidos.has(m.id);
  return g.movimientos
    .flatMap((m, lugar) =>
      admite(m)
        ? {
            v: m.id,
            l: unirPuntos(
              referenciaCorrelativa("MOV", lugar),
              m.documento,
              fechaCorta(m.fecha),
              ...(corrige === "Devolución"
                ? [`por devolver ${cantidadGestion(porDevolver(g, m))}`, material(g, m.material)]
                : [m.tipo, material(g, m.material), cantidadGestion(m.cantidad)]),
            ),
          }
        : [],
    )
    .reverse();
}

export const opcionesReserva = (g: DocumentoGestion): readonly Opcion[] =>
  g.reservas.flatMap((r, lugar) =>
    r.cancelada || r.usada >= r.cantidad
      ? []
      : {
          v: r.id,
          l: unirPuntos(
            referenciaCorrelativa("RES", lugar),
            material(g, r.material),
            rotuloRegistro(g, "actividades", r.actividad),
            cantidadGestion(redondear(r.cantidad - r.usada)),
          ),
        },
  );
