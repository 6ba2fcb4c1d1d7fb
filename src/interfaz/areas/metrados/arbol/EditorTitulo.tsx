// Un título: sus datos y las partidas que reúne.

import { useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { eliminarSiConfirma } from "../../../kit/dialogos";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { numeroOGuion } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { type DatosMetrados, type NodoMetrados, operar } from "../datos";
import { agregarEnTitulo, OPCIONES_ESPECIALIDAD } from "./agregar";
import { CampoDescripcion } from "./CampoDescripcion";
import { debajoDe, esPartida, rutaDe } from "./nodos";

const COLUMNAS: readonly ColumnaTramos<NodoMetrados>[] = [
  { titulo: "Ítem", campo: "item", ancho: 92 },
  { titulo: "Partida", campo: "desc", ancho: 240, crecer: true, clase: "tramos-corta" },
  { titulo: "Und.", campo: "und", ancho: 56 },
  {
    titulo: "Metrado",
    ancho: 110,
    num: true,
    // Titles appear in this table among the partidas, and their cell is left blank because they
    // carry no total of their own.
    celda: nodo => (esPartida(nodo) ? numeroOGuion(nodo.met) : ""),
  },
  {
    titulo: "Estado",
    ancho: 180,
    clase: "tramos-corta",
    // Titles and partidas with no state draw nothing. Any state other than "OK" takes the review
    // style, and the tooltip keeps the full text readable when the column cuts it short.
    celda: ({ est, tipo }) =>
      tipo === "Partida" &&
      est && (
        <span className={est === "OK" ? "est-ok" : "est-rev"} title={est}>
          {est}
        </span>
      ),
  },
];
/**
 * Titles of levels 1 and 2 share the stronger style and deeper ones take the second. A partida
 * gets no class.
 */
const claseFila = ({ tipo, nivel }: NodoMetrados) =>
  tipo === "Título" ? (nivel <= 2 ? "fila-titulo" : "fila-titulo-2") : undefined;

interface PropsTitulo {
  titulo: NodoMetrados;
  datos: DatosMetrados;
  elegir: (id: string) => void;
}

/**
 * The nodes below the title feed the table and also decide whether it may be deleted. Specialty is
 * editable only at level 1, where espPropia is shown and an empty choice is saved as null; deeper
 * titles just display esp.
 */
export function EditorTitulo({ titulo, datos: { arbol, contrato }, elegir }: PropsTitulo) {
  const { id, item, desc, nivel, esp, espPropia } = titulo;
  // This permission governs the description, the specialty and the action bar. The table stays
  // usable without it, so a reader can still move through the tree by choosing rows.
  const editable = usePermisoEdicion("partidas");
  const debajo = useMemo(() => debajoDe(arbol, titulo), [arbol, titulo]);
  const ruta = rutaDe(arbol, titulo);

  // Builds the props shared by the Subir and Bajar buttons, where -1 moves up and 1 moves down.
  // With a contractual base both are disabled, and the tooltip explains where the order is changed
  // instead of describing the action.
  const mover = (dir: 1 | -1, ayuda: string) => ({
    disabled: contrato,
    title: contrato ? "Con base contractual, el orden se cambia en Partidas y APU" : ayuda,
    onClick: () => operar({ op: "mover", id, dir }),
  });
  // Doesn't check for children itself: it relies on the button being disabled while debajo has
  // any. The operation is handed over as a function, so it isn't sent merely by opening the
  // question.
  const eliminar = async () => {
    const texto = `¿Eliminar el título ${item} ${desc}? Ctrl+Z deshace.`;
    await eliminarSiConfirma("Eliminar título", texto, () =>
      operar({ op: "eliminar", id }, "Título eliminado."),
    );
  };

  return (
    <section className="met-editor" aria-label={`Título ${item}`}>
      <header className="met-cab">
        {ruta && <p className="met-ruta">{ruta}</p>}
        <div className="met-titulo">
          <b>{item}</b>
          <CampoDescripcion nodo={titulo} editable={editable} />
        </div>
        <div className="met-datos">
          {nivel === 1 ? (
            <label className="met-dato">
              Especialidad{" "}
              <select
                value={espPropia ?? ""}
                disabled={!editable}
                onChange={({ target }) =>
                  guardarEnTabla(
                    "partidas",
                    [{ id, esp: target.value || null }],
                    "Especialidad del título",
                    true,
                  )
                }
              >
                {OPCIONES_ESPECIALIDAD.map(([valor, rotulo]) => (
                  <option key={valor} value={valor}>
                    {rotulo}
                  </option>
                ))}
              </select>
            </label>
          ) : (
            <span>Especialidad: {esp} (la de su título principal)</span>
          )}
        </div>
      </header>
      {editable && (
        <div className="banda">
          <Boton variante="primario" icono="nuevo" onClick={() => agregarEnTitulo(titulo, elegir)}>
            Agregar en {item}
          </Boton>
          <Boton {...mover(-1, "Subir (intercambia el ítem con el anterior)")}>Subir</Boton>
          <Boton {...mover(1, "Bajar (intercambia el ítem con el siguiente)")}>Bajar</Boton>
          <Boton
            disabled={debajo.length > 0}
            title={
              debajo.length > 0 ? "Primero elimine o mueva sus partidas y títulos" : "Eliminar este título"
            }
            onClick={eliminar}
          >
            Eliminar
          </Boton>
        </div>
      )}
      <div className="met-hoja">
        <TablaTramos
          rotulo={`Partidas de ${item}`}
          columnas={COLUMNAS}
          filas={debajo}
          claseFila={claseFila}
          alElegir={elegir}
          vacio={
            <p className="bloque-nota">Este título todavía no tiene partidas. Use «Agregar en {item}».</p>
          }
        />
      </div>
      <p className="bloque-nota">
        Cada partida tiene su total en su unidad; el título no suma metrados porque mezclaría m, m2, m3 y kg.
      </p>
    </section>
  );
}
