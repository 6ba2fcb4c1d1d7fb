// La grilla de una tabla dentro de una pantalla: el nombre de la tabla da lo demás.

import type { NombreTabla } from "@marevia/shared/catalogo";
import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { COLUMNAS_GRILLA } from "../columnas";
import { Grilla } from "../grilla/Grilla";
import { ALTO_FILAS, type ColumnaGrilla, ID_FILA_NUEVA, type PropsGrilla, SIN_FILAS } from "../grilla/tipos";
import { Bloque, type PropsBloque } from "../kit/Bloque";
import { Boton } from "../kit/Boton";
import { NotaAyuda } from "../kit/NotaAyuda";
import { useEstado } from "../nucleo/estado";
import { usePermisoEdicion } from "../nucleo/permisos";
import { guardarEnTabla } from "../nucleo/peticiones";
import { type ClaveDe, guardarPorClave } from "./clave-natural";
import { filaPedida } from "./fila-pedida";
import "./tabla.css";

export interface PropsGrillaTabla extends Partial<PropsGrilla> {
  tabla: NombreTabla;
  filas: PropsGrilla["filas"];
  /** La tabla cuyo permiso de edición la gobierna, si no es la suya. */
  permiso?: NombreTabla;
  /** Las filas las arma la pantalla, una por período o partida: la clave natural de cada una. */
  claveDe?: ClaveDe;
  /** Cómo se llama el cambio al deshacerlo, si no es «Editar» y la tabla. */
  etiqueta?: string;
}

const ASENTARSE_MS = 1000;

const distribucion = (tabla: string) =>
  (COLUMNAS_GRILLA as Readonly<Record<string, readonly ColumnaGrilla[]>>)[tabla]!;

/**
 * Sin filas es una línea, con el botón que la abre. Sabe por su tabla qué columnas lleva, quién la edita, qué
 * ofrecen sus listas y dónde guarda.
 */
export function GrillaTabla(props: PropsGrillaTabla) {
  const { permiso, claveDe, etiqueta: propia, ...grilla } = props;
  const { tabla, filas, editable = true } = grilla;
  const permitido = usePermisoEdicion(permiso ?? tabla);
  const listas = useEstado(e => e.listas);
  const id = grilla.id ?? tabla.replaceAll("_", "-");
  const [abierta, abrir] = useState(filas.length > 0);
  if (!abierta && filas.length > 0) abrir(true);
  const porEscribir = useRef(false);
  const pedido = useEstado(e => e.params);
  const pedida = useMemo(() => filaPedida(pedido, filas), [pedido, filas]);
  useEffect(() => {
    const destino = pedida && document.querySelector(`[data-grid="${id}"]`);
    if (!destino) return;
    // Lo que tiene encima puede llegar después y apartarla.
    const vigia = new IntersectionObserver(
      ([entrada]) => {
        if (entrada?.isIntersecting) return;
        destino.scrollIntoView({ block: "center" });
        vigia.unobserve(destino);
        vigia.observe(destino);
      },
      { rootMargin: "-25% 0px" },
    );
    vigia.observe(destino);
    const plazo = setTimeout(() => vigia.disconnect(), ASENTARSE_MS);
    return () => {
      clearTimeout(plazo);
      vigia.disconnect();
    };
  }, [pedida, id]);
  if (!abierta && filas.length === 0) {
    return (
      <p className="grilla-plegada" data-grid={id}>
        {grilla.vacio ?? SIN_FILAS}
        {grilla.filaNueva && editable && permitido && (
          <Boton
            chico
            icono="nuevo"
            onClick={() => {
              porEscribir.current = true;
              abrir(true);
            }}
          >
            Agregar fila
          </Boton>
        )}
      </p>
    );
  }
  return (
    <Grilla
      id={id}
      apiRef={api => {
        if (porEscribir.current) api?.irAFila(ID_FILA_NUEVA);
        porEscribir.current = false;
      }}
      columnas={grilla.columnas ?? distribucion(tabla)}
      opciones={listas}
      altura={ALTO_FILAS}
      filasFijas={claveDe !== undefined}
      seleccion={pedida}
      revelarFila={pedida}
      onGuardar={(nuevas, etiqueta) =>
        claveDe
          ? guardarPorClave(tabla, filas, claveDe)(nuevas, propia ?? etiqueta)
          : guardarEnTabla(tabla, nuevas, propia ?? etiqueta)
      }
      {...grilla}
      editable={editable && permitido}
    />
  );
}

interface PropsBloqueGrilla extends PropsGrillaTabla, Omit<PropsBloque, "children"> {
  /** Una explicación larga: se pliega a una línea. */
  ayuda?: ReactNode;
  /** Entre el título y la grilla. */
  nota?: ReactNode;
  /** Bajo la grilla. */
  children?: ReactNode;
}

/** Una parte de la pantalla con su título, sus botones, su nota y la grilla de una tabla. */
export const BloqueGrilla = ({
  titulo,
  simbolo,
  extra,
  ayuda,
  nota,
  children,
  ...grilla
}: PropsBloqueGrilla) => (
  <Bloque titulo={titulo} simbolo={simbolo} extra={extra}>
    {ayuda && <NotaAyuda>{ayuda}</NotaAyuda>}
    {nota && <p className="bloque-nota">{nota}</p>}
    <GrillaTabla {...grilla} />
    {children}
  </Bloque>
);
