// Existencias, movimientos y reservas de los almacenes.

import type { MovimientoAlmacen, ReservaMaterial, TipoMovimiento } from "@marevia/shared/gestion/modelo";
import { porId } from "@marevia/shared/gestion/modelo";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { useMemo } from "react";
import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { EstadoVacio, Insignia } from "../../../kit/Insignia";
import type { ColumnaTramos } from "../../../kit/TablaTramos";
import { exportarPdf } from "../../../nucleo/peticiones";
import { CAMPOS_RESERVA, camposMovimiento } from "../campos";
import { useFocoInicial } from "../foco-inicial";
import type { Gestion, PropsGestion } from "../gestion";
import { AvisoFalta, faltaAntes, IrALoPrimero, permisoPara } from "../lo-primero";
import { cantidadGestion, montoAlmacen, montoGestion, referenciaCorrelativa } from "../rotulos";
import { TablaVentana } from "../TablaVentana";
import type { VistaGestion } from "../vista-gestion";
import { Tarjetas } from "./piezas";

const VACIO = <p className="ges-sin-filas">Aún no hay datos en esta vista.</p>;

type ConMaterial = { material: string; almacen: string };
const columnaRegistro = <F,>(
  g: Gestion["g"],
  titulo: string,
  tabla: TablaG,
  idDe: (fila: F) => string,
  ancho: number,
): ColumnaTramos<F> => ({
  titulo,
  ancho,
  crecer: true,
  celda: fila => rotuloRegistro(g, tabla, idDe(fila)),
});
const columnasMaterial = <F extends ConMaterial>(g: Gestion["g"]): ColumnaTramos<F>[] => [
  columnaRegistro(g, "Material", "materiales", ({ material }) => material, 200),
  columnaRegistro(g, "Almacén", "almacenes", ({ almacen }) => almacen, 120),
];
/** La cantidad en la unidad de su material. */
const cantidadDe = (g: Gestion["g"], material: string, cantidad: number): string =>
  `${cantidadGestion(cantidad)} ${porId(g.materiales).get(material)?.unidad ?? ""}`.trimEnd();
const cifra = <F,>(titulo: string, valor: (fila: F) => string, ancho = 100): ColumnaTramos<F> => ({
  titulo,
  ancho,
  num: true,
  celda: valor,
});

const camposInicial = (g: Gestion["g"]) => camposMovimiento("Inicial", g);
/** Nada se mueve sin un material y un almacén. */
const camposTipo = (tipo: TipoMovimiento, g: Gestion["g"]) => [
  ...camposInicial(g),
  ...camposMovimiento(tipo, g),
];

// ——— Existencias ———

type Existencia = VistaGestion["inventario"][number] & { id: string; bajo: boolean };

export function Existencias({ gestion }: PropsGestion) {
  const { g, vista, abrirMovimiento } = gestion;
  const falta = faltaAntes(g, camposInicial(g));
  const { resumen, inventario } = vista;
  const filas = useMemo(() => {
    const materiales = porId(g.materiales);
    return inventario.map((saldo): Existencia => {
      const minimo = materiales.get(saldo.material)?.minimo ?? 0;
      return { ...saldo, id: `${saldo.material}/${saldo.almacen}`, bajo: saldo.disponible < minimo };
    });
  }, [g, inventario]);
  const columnas = useMemo(
    (): ColumnaTramos<Existencia>[] => [
      ...columnasMaterial<Existencia>(g),
      cifra("Existencia", ({ material, cantidad }) => cantidadDe(g, material, cantidad)),
      cifra("Reservado", ({ material, reservado }) => cantidadDe(g, material, reservado)),
      cifra("Disponible", ({ material, disponible }) => cantidadDe(g, material, disponible)),
      cifra("Costo promedio", ({ promedio }) => montoGestion(promedio), 120),
      cifra("Valor", ({ valor }) => montoAlmacen(valor), 120),
      {
        titulo: "Estado",
        ancho: 110,
        celda: ({ bajo }) => (
          <Insignia texto={bajo ? "Bajo mínimo" : "Disponible"} clase={bajo ? "est-err" : "est-ok"} />
        ),
      },
    ],
    [g],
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
      <div className="banda">
        <span className="banda-nota">
          Disponible = existencia física − reservas pendientes. Las compras sin recibir no suman stock. Lo
          usado contra lo previsto está en el{" "}
          <button type="button" className="enlace" onClick={() => exportarPdf("balance_materiales")}>
            Balance de materiales
          </button>
          .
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

const columnaReferencia = <F extends { id: string; ref: string }>(): ColumnaTramos<F> => ({
  titulo: "Referencia",
  ancho: 88,
  celda: ({ id, ref }) => <span title={id}>{ref}</span>,
});

type Movimiento = MovimientoAlmacen & { readonly ref: string };

/** Cada uno, con lo que corrige o lo que lo anuló. */
function textoTipo(movimientos: readonly Movimiento[]): (movimiento: Movimiento) => string {
  const todos = porId(movimientos);
  const anulados = new Set(movimientos.filter(m => m.tipo === "Reversión").map(m => m.referencia));
  return ({ id, tipo, referencia }) => {
    const original = todos.get(referencia);
    return original ? `${tipo} ${original.ref}` : `${tipo}${anulados.has(id) ? " · revertida" : ""}`;
  };
}

export function Movimientos({ gestion }: PropsGestion) {
  const { g, abrirMovimiento } = gestion;
  const banda = useFocoInicial();
  const filas = useMemo(() => recientes("MOV", g.movimientos), [g.movimientos]);
  const columnas = useMemo(
    (): ColumnaTramos<Movimiento>[] => [
      columnaReferencia(),
      { titulo: "Fecha", ancho: 100, campo: "fecha", formato: "fecha" },
      { titulo: "Tipo", ancho: 154, celda: textoTipo(filas) },
      columnaRegistro(g, "Material", "materiales", ({ material }) => material, 190),
      {
        titulo: "Almacén",
        ancho: 106,
        crecer: true,
        celda: ({ almacen, destino }) =>
          destino
            ? [almacen, destino].map(id => porId(g.almacenes).get(id)?.codigo).join(" → ")
            : rotuloRegistro(g, "almacenes", almacen),
      },
      // Si entró o salió lo dice su tipo.
      cifra("Cantidad", ({ material, cantidad }) => cantidadDe(g, material, Math.abs(cantidad))),
      cifra("Valor", ({ valor }) => montoAlmacen(valor), 110),
      { titulo: "Documento", ancho: 124, crecer: true, campo: "documento" },
      columnaRegistro(g, "Actividad", "actividades", ({ actividad }) => actividad, 106),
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
              onClick={() => abrirMovimiento(tipo)}
            >
              {rotulo}
            </Boton>
          ))}
        </Acciones>
      </div>
      <AvisoFalta para="¿Una salida?" g={g} campos={camposTipo("Salida", g)} />
      <p className="bloque-nota">
        Los movimientos confirmados se conservan. Las correcciones quedan identificadas. Las recepciones se
        registran desde una orden aprobada en Órdenes de compra.
      </p>
      <TablaVentana
        rotulo="Movimientos"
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
  const filas = useMemo(() => recientes("RES", g.reservas).reverse(), [g.reservas]);
  const columnas = useMemo((): ColumnaTramos<ReservaMaterial & { ref: string }>[] => {
    const { disabled, title } = permite("liberar_reserva");
    return [
      columnaReferencia(),
      columnaRegistro(g, "Actividad", "actividades", ({ actividad }) => actividad, 170),
      ...columnasMaterial<ReservaMaterial & { ref: string }>(g),
      cifra("Reservada", ({ material, cantidad }) => cantidadDe(g, material, cantidad)),
      cifra("Utilizada", ({ material, usada }) => cantidadDe(g, material, usada)),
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
  }, [g, permite, operar]);
  const nueva = () =>
    abrirEditor({ titulo: "Reservar material", accion: "reservar", campos: CAMPOS_RESERVA, datos: {} });
  return (
    <>
      <div className="banda">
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
