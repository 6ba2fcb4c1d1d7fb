// Existencias, movimientos y reservas de los almacenes.

import type { MovimientoAlmacen, ReservaMaterial, TipoMovimiento } from "@marevia/shared/gestion/modelo";
import { porId } from "@marevia/shared/gestion/modelo";
import { revertidos } from "@marevia/shared/gestion/modelo-almacen";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { useMemo } from "react";
import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { EstadoVacio, Insignia } from "../../../kit/Insignia";
import { anchoDatos } from "../../../kit/TablaTramos";
import { exportarPdf } from "../../../nucleo/peticiones";
import { type Existencia, existencias } from "../calculo/existencias";
import { CAMPOS_RESERVA, camposMovimiento } from "../campos";
import { useFocoInicial } from "../foco-inicial";
import type { Gestion, PropsGestion } from "../gestion";
import { AvisoFalta, faltaAntes, IrALoPrimero, permisoPara } from "../lo-primero";
import { cantidadGestion, montoAlmacen, montoGestion, referenciaCorrelativa } from "../rotulos";
import { type ColumnaVentana, filaElegida, TablaVentana } from "../TablaVentana";
import { Tarjetas } from "./piezas";

const VACIO = <p className="ges-sin-filas">Aún no hay datos en esta vista.</p>;

/**
 * The least a row needs for columnasMaterial. With destino, the warehouse column shows both ends.
 */
type ConMaterial = { material: string; almacen: string; destino?: string };
/** Toma lo que piden sus datos, hasta un tope. */
function medida<F>(
  titulo: string,
  filas: readonly F[],
  celda: (fila: F) => string,
  { angosto = Infinity, ancho = Infinity } = {},
): ColumnaVentana<F> {
  // Measures the texts of the whole list, not only of the rows in view, so the column does not
  // change width while scrolling.
  const suyo = anchoDatos(titulo, filas.map(celda));
  // The caps only reduce. A measure of 300 with caps 170 and 340 gives angosto 170 and ancho 300;
  // a measure of 120 gives 120 in both; without caps both equal the measure.
  return { titulo, celda, angosto: Math.min(suyo, angosto), ancho: Math.min(suyo, ancho) };
}
/** Los registros que dicen de qué es cada fila: el ancho que sobra es suyo. */
const columnaPrincipal = <F,>(
  g: Gestion["g"],
  titulo: string,
  tabla: TablaG,
  filas: readonly F[],
  idDe: (fila: F) => string,
): ColumnaVentana<F> => ({
  ...medida(titulo, filas, fila => rotuloRegistro(g, tabla, idDe(fila)), { angosto: 170, ancho: 340 }),
  crecer: true,
});
/**
 * Shared by the three tables of this module. A transfer shows short codes, such as "A1 → B2", so
 * that two warehouses fit; an id that is not found leaves its side empty. Otherwise the full label
 * of the warehouse is shown.
 */
const columnasMaterial = <F extends ConMaterial>(
  g: Gestion["g"],
  filas: readonly F[],
): ColumnaVentana<F>[] => [
  columnaPrincipal(g, "Material", "materiales", filas, ({ material }) => material),
  medida(
    "Almacén",
    filas,
    ({ almacen, destino }) =>
      destino
        ? [almacen, destino].map(id => porId(g.almacenes).get(id)?.codigo).join(" → ")
        : rotuloRegistro(g, "almacenes", almacen),
    { angosto: 90, ancho: 200 },
  ),
];
/** La cantidad en la unidad de su material. */
const cantidadDe = (g: Gestion["g"], material: string, cantidad: number): string =>
  `${cantidadGestion(cantidad)} ${porId(g.materiales).get(material)?.unidad ?? ""}`.trimEnd();
/**
 * No caps are passed, so angosto and ancho are both the measured width and a figure keeps its room
 * when the table narrows.
 */
const cifra = <F,>(titulo: string, filas: readonly F[], valor: (fila: F) => string): ColumnaVentana<F> => ({
  ...medida(titulo, filas, valor),
  num: true,
});

/**
 * Besides being the form's fields, these serve as the minimum that must exist before the warehouse
 * can be used: faltaAntes, permisoPara and IrALoPrimero receive them.
 */
const camposInicial = (g: Gestion["g"]) => camposMovimiento("Inicial", g);
/** Nada se mueve sin un material y un almacén. */
const camposTipo = (tipo: TipoMovimiento, g: Gestion["g"]) => [
  ...camposInicial(g),
  ...camposMovimiento(tipo, g),
];

// ——— Existencias ———

export function Existencias({ gestion }: PropsGestion) {
  const { g, vista, abrirMovimiento } = gestion;
  // A text when something must be registered first. It then opens the message of the empty state
  // and takes the place of the table.
  const falta = faltaAntes(g, camposInicial(g));
  const { resumen, inventario } = vista;
  const banda = useFocoInicial();
  // Kept between renders because the columns measure these rows: a new array each time would also
  // repeat the measuring.
  const filas = useMemo(() => existencias(g, inventario), [g, inventario]);
  const columnas = useMemo(
    (): ColumnaVentana<Existencia>[] => [
      ...columnasMaterial<Existencia>(g, filas),
      cifra("Existencia", filas, ({ material, cantidad }) => cantidadDe(g, material, cantidad)),
      cifra("Reservado", filas, ({ material, reservado }) => cantidadDe(g, material, reservado)),
      cifra("Disponible", filas, ({ material, disponible }) => cantidadDe(g, material, disponible)),
      cifra("Costo promedio", filas, ({ promedio }) => montoGestion(promedio)),
      cifra("Valor", filas, ({ valor }) => montoAlmacen(valor)),
      {
        titulo: "Estado",
        ancho: 110,
        // Looks only at bajo, so a row whose available amount is zero still reads "Disponible" if
        // bajo is false.
        celda: ({ bajo }) => (
          <Insignia texto={bajo ? "Bajo mínimo" : "Disponible"} clase={bajo ? "est-err" : "est-ok"} />
        ),
      },
    ],
    [g, filas],
  );
  return (
    <>
      <Tarjetas
        tarjetas={[
          {
            etq: "Valor en almacén",
            valor: montoGestion(resumen.valorAlmacen),
            sub: `Sin ${etiquetaImpuesto()} · moneda de la obra`,
          },
          { etq: "Almacenes", valor: g.almacenes.length },
          { etq: "Materiales", valor: g.materiales.length },
          { etq: "Compras pendientes", valor: resumen.comprasPendientes },
        ]}
      />
      <div ref={banda} className="banda">
        <span className="banda-nota">
          Disponible = existencia física − reservas pendientes. Las compras sin recibir no suman stock. Lo
          usado contra lo previsto está en el{" "}
          <button type="button" className="enlace" onClick={() => exportarPdf("balance_materiales")}>
            Balance de materiales
          </button>
          ; en libro de cálculo, con «Exportar registros».
        </span>
        <Boton
          variante="primario"
          {...permisoPara(gestion, camposInicial(g), "movimiento")}
          onClick={() => abrirMovimiento("Inicial")}
        >
          + Inventario inicial
        </Boton>
      </div>
      {falta ? (
        <EstadoVacio titulo="Prepare el almacén">
          <p>{falta} Después anote lo que ya hay en él como inventario inicial.</p>
          <IrALoPrimero g={g} campos={camposInicial(g)} />
        </EstadoVacio>
      ) : (
        <TablaVentana rotulo="Existencias" columnas={columnas} filas={filas} vacio={VACIO} />
      )}
    </>
  );
}

// ——— Movimientos ———

const MOVIMIENTOS: readonly (readonly [TipoMovimiento, string])[] = [
  ["Salida", "Salida"],
  ["Inicial", "Inventario inicial"],
  ["Traslado", "Traslado"],
  ["Merma", "Merma"],
  ["Devolución", "Devolución"],
  ["Reversión", "Reversión"],
];

/** Lo último primero; cada uno con el número que le toca en el documento. */
const recientes = <R extends object>(prefijo: string, lista: readonly R[]) =>
  lista.map((registro, lugar) => ({ ...registro, ref: referenciaCorrelativa(prefijo, lugar) })).reverse();

/**
 * The visible number comes from the place in the list; the real id, the one the operations use, is
 * in the title.
 */
const columnaReferencia = <F extends { id: string; ref: string }>(): ColumnaVentana<F> => ({
  titulo: "Referencia",
  ancho: 88,
  celda: ({ id, ref }) => <span title={id}>{ref}</span>,
});

/**
 * ref is not part of the stored movement: recientes adds it from the position in the document,
 * before reversing the list.
 */
type Movimiento = MovimientoAlmacen & { readonly ref: string };

/** Cada uno, con lo que corrige o lo que lo anuló. */
function textoTipo(movimientos: readonly Movimiento[]): (movimiento: Movimiento) => string {
  // Both indexes are built once per list and reused by the returned function for each row. The
  // full list is needed, since the movement referred to may be anywhere in it.
  const todos = porId(movimientos);
  const anulados = revertidos(movimientos);
  return ({ id, tipo, referencia }) => {
    const original = todos.get(referencia);
    // A movement that corrects another names it: "Devolución" plus the reference of the original.
    // One without an original in the list shows its type, with "· revertida" if it was annulled.
    // The first case wins, so the two never appear together.
    return original ? `${tipo} ${original.ref}` : `${tipo}${anulados.has(id) ? " · revertida" : ""}`;
  };
}

/**
 * Used both as the table's label and to ask for its chosen row; if the two differed, corregido
 * would not find the selection.
 */
const TABLA_MOVIMIENTOS = "Movimientos";

/** El que está elegido en la tabla, si es de los que ese tipo corrige. */
function corregido(tipo: TipoMovimiento, g: Gestion["g"]): { referencia?: string } {
  // Read when the button is pressed, not while drawing, so it is the row chosen at that moment.
  const referencia = filaElegida(TABLA_MOVIMIENTOS);
  const admite = camposMovimiento(tipo, g).some(
    ({ k, opciones }) => k === "referencia" && opciones?.some(({ v }) => v === referencia),
  );
  // The chosen row is passed on only if the form of that type offers it in its «referencia» field.
  // A type without that field, or a row it does not accept, opens the form with no reference
  // instead of one it could not show.
  return admite ? { referencia } : {};
}

export function Movimientos({ gestion }: PropsGestion) {
  const { g, abrirMovimiento, irATab } = gestion;
  const banda = useFocoInicial();
  const filas = useMemo(() => recientes("MOV", g.movimientos), [g.movimientos]);
  // Depends on the whole document and not only on the movements, because the cells resolve names
  // of materials, warehouses and activities.
  const columnas = useMemo(
    (): ColumnaVentana<Movimiento>[] => [
      columnaReferencia(),
      { titulo: "Fecha", ancho: 100, campo: "fecha", formato: "fecha" },
      medida("Tipo", filas, textoTipo(filas)),
      ...columnasMaterial<Movimiento>(g, filas),
      // Si entró o salió lo dice su tipo.
      cifra("Cantidad", filas, ({ material, cantidad }) => cantidadDe(g, material, Math.abs(cantidad))),
      cifra("Valor", filas, ({ valor }) => montoAlmacen(valor)),
      medida("Documento", filas, ({ documento }) => documento, { angosto: 124, ancho: 240 }),
      medida("Actividad", filas, ({ actividad }) => rotuloRegistro(g, "actividades", actividad), {
        angosto: 96,
        ancho: 240,
      }),
    ],
    [g, filas],
  );
  return (
    <>
      <div ref={banda} className="banda">
        <Acciones>
          {MOVIMIENTOS.map(([tipo, rotulo]) => (
            <Boton
              key={tipo}
              variante={tipo === "Salida" ? "primario" : undefined}
              {...permisoPara(gestion, camposTipo(tipo, g), "movimiento")}
              onClick={() => abrirMovimiento(tipo, corregido(tipo, g))}
            >
              {rotulo}
            </Boton>
          ))}
        </Acciones>
      </div>
      <AvisoFalta para="¿Una salida?" g={g} campos={camposTipo("Salida", g)} />
      <p className="bloque-nota">
        Los movimientos confirmados se conservan. Las correcciones quedan identificadas. Las recepciones se
        registran desde una orden aprobada en{" "}
        <button type="button" className="enlace" onClick={() => irATab("compras")}>
          Órdenes de compra
        </button>
        .
      </p>
      <TablaVentana
        rotulo={TABLA_MOVIMIENTOS}
        columnas={columnas}
        filas={filas}
        vacio={VACIO}
        reciente={gestion.reciente}
      />
    </>
  );
}

// ——— Reservas ———

export function Reservas({ gestion }: PropsGestion) {
  const { g, permite, operar, abrirEditor } = gestion;
  const banda = useFocoInicial();
  // The second reverse undoes the one in recientes: reservations go in document order, the oldest
  // first, with the same numbers. It works in place on the copy that map made, so g.reservas is
  // not altered.
  const filas = useMemo(() => recientes("RES", g.reservas).reverse(), [g.reservas]);
  const columnas = useMemo((): ColumnaVentana<ReservaMaterial & { ref: string }>[] => {
    // Asked once for the whole column, as it does not depend on the row. permite is remade with
    // each Gestion, so when an operation starts or ends the columns are rebuilt and the buttons
    // follow.
    const { disabled, title } = permite("liberar_reserva");
    return [
      columnaReferencia(),
      columnaPrincipal(g, "Actividad", "actividades", filas, ({ actividad }) => actividad),
      ...columnasMaterial<ReservaMaterial & { ref: string }>(g, filas),
      cifra("Reservada", filas, ({ material, cantidad }) => cantidadDe(g, material, cantidad)),
      cifra("Utilizada", filas, ({ material, usada }) => cantidadDe(g, material, usada)),
      {
        titulo: "Estado",
        ancho: 92,
        celda: ({ cancelada }) => (
          <Insignia texto={cancelada ? "Liberada" : "Vigente"} clase={cancelada ? "neutra" : "est-ok"} />
        ),
      },
      {
        titulo: "Acción",
        ancho: 118,
        clase: "ges-columna-acciones",
        // A reservation already released cannot be released again. The title carries only the
        // reason given by permite, so on such a row the button may be disabled without
        // explanation; the "Liberada" badge tells it.
        celda: ({ id, cancelada }) => (
          <Boton
            chico
            disabled={disabled || cancelada}
            title={title}
            onClick={() => operar("liberar_reserva", { id })}
          >
            Liberar saldo
          </Boton>
        ),
      },
    ];
  }, [g, filas, permite, operar]);
  // Starts with no data: abrirEditor fills in what it can suggest before the form is shown.
  const nueva = () =>
    abrirEditor({ titulo: "Reservar material", accion: "reservar", campos: CAMPOS_RESERVA, datos: {} });
  return (
    <>
      <div ref={banda} className="banda">
        <span className="banda-nota">
          Separa material disponible para una actividad sin generar un consumo.
        </span>
        <Boton variante="primario" {...permisoPara(gestion, CAMPOS_RESERVA, "reservar")} onClick={nueva}>
          + Reserva
        </Boton>
      </div>
      <AvisoFalta g={g} campos={CAMPOS_RESERVA} />
      <TablaVentana
        rotulo="Reservas"
        columnas={columnas}
        filas={filas}
        vacio={VACIO}
        reciente={gestion.reciente}
      />
    </>
  );
}
