// Las tablas de registros de la gestión de obra y de los partes de campo, con su búsqueda.
import { normaliza } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import { type DocumentoGestion, deId } from "@marevia/shared/gestion/modelo";
import { NOMBRES_G, type RegistroG, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { useDeferredValue, useEffect, useMemo, useRef } from "react";
import { Boton } from "../../kit/Boton";
import { EstadoVacio } from "../../kit/Insignia";
import { navegarA } from "../../nucleo/estado";
import { textoConteo } from "../../nucleo/formato";
import { useRecordado } from "../../nucleo/recordado";
import { useVista } from "../../nucleo/vistas";
import { AccionesRegistro, useMenuAcciones } from "./AccionesRegistro";
import { accionesDe, anchoAcciones, motivoDe } from "./acciones";
import { CAMPOS_COLECCION, type CampoRegistro } from "./campos";
import { columnasDe, textoCampo } from "./columnas-registro";
import { useFocoInicial } from "./foco-inicial";
import type { PropsGestion } from "./gestion";
import { faltaAntes, IrALoPrimero, permisoPara } from "./lo-primero";
import { TablaVentana } from "./TablaVentana";

/** Lo que cada registro guarda y lo que la tabla muestra de él, listo para buscar. */
const textosDe = memorizar(
  (g: DocumentoGestion, registros: readonly RegistroG[], campos: readonly CampoRegistro[]) => {
    // Fields with `ref` and date fields also contribute the text that `textoCampo` gives them, so
    // they can be found by what is shown as well as by what is stored. The remaining fields are
    // searched by their stored value only.
    const mostrados = campos.filter(({ ref, t }) => ref || t === "date");
    // Yields one text per record, in the same order as `registros`; `filtrarRegistros` pairs them
    // by index. Null or undefined values become empty pieces in the join.
    return registros.map(registro =>
      normaliza(
        [...Object.values(registro), ...mostrados.map(campo => textoCampo({ g }, registro, campo))].join(
          "\n",
        ),
      ),
    );
  },
);

export function filtrarRegistros(g: DocumentoGestion, tabla: TablaG, filtro: string): readonly RegistroG[] {
  const registros: readonly RegistroG[] = g[tabla];
  const buscado = normaliza(filtro);
  // A filter that normalises to nothing returns the very array held in `g`, not a copy, so callers
  // must not sort or change the result in place.
  if (!buscado) return registros;
  const textos = textosDe(g, registros, CAMPOS_COLECCION[tabla]);
  // The whole filter is looked for as one continuous fragment, not word by word.
  return registros.filter((_, i) => textos[i]!.includes(buscado));
}

/** Lo que se anota cada día, con lo último primero. */
const DE_CADA_DIA: ReadonlySet<TablaG> = new Set([
  ...(["semanas", "compromisos", "requerimientos", "cotizaciones", "compras"] as const),
  ...(["partes", "incidencias"] as const),
]);
/**
 * Records without `fecha` give an empty string, so they tie with each other and come after the
 * dated ones in `enOrden`.
 */
const fechaDe = (registro: RegistroG): string => ("fecha" in registro ? registro.fecha : "");

/**
 * `toReversed` makes a copy, so sorting never touches the array in `g`. The sort is stable, so on
 * equal dates the record later in the list comes first: B (day 2), A (day 1), C (day 2) reverses
 * to C, A, B and ends as C, B, A. Dates are compared as text, which needs them written from year
 * to day.
 */
const enOrden = (tabla: TablaG, registros: readonly RegistroG[]): readonly RegistroG[] =>
  DE_CADA_DIA.has(tabla)
    ? registros.toReversed().sort((a, b) => fechaDe(b).localeCompare(fechaDe(a)))
    : registros;

const claseResumen = (registro: RegistroG) =>
  "resumen" in registro && registro.resumen ? "fila-titulo-2" : undefined;

/** Los partes de campo, cada uno con el estado de su avance. */
export function TablaPartes({ gestion }: PropsGestion) {
  const { datos, error } = useVista("gestion_avances");
  // Keeps the same object between renders while its two inputs do not change; a new one each time
  // would make `TablaRegistros` rebuild its columns.
  const conAvances = useMemo(() => ({ ...gestion, vinculos: datos?.vinculos }), [gestion, datos?.vinculos]);
  // Nothing is drawn until the view answers or fails. After a failure without data the table still
  // appears, with `vinculos` undefined.
  return datos || error ? <TablaRegistros gestion={conAvances} /> : null;
}

/** Lo que se viene a anotar aquí y va en otra lista. */
const VA_EN_OTRA: { readonly [T in TablaG]?: readonly [que: string, pantalla: string, pestana: TablaG] } = {
  personas: ["Horas trabajadas", "gestion_produccion", "partes"],
  equipos: ["Horas de equipo", "gestion_produccion", "partes"],
  documentos: ["Consultas al proyectista", "gestion_operacion", "incidencias"],
};

/** La tabla de la lista que da nombre a la pestaña. */
export function TablaRegistros({ gestion }: PropsGestion) {
  // The cast holds only on tabs named after a table: `g`, `CAMPOS_COLECCION` and `NOMBRES_G` are
  // all indexed with it below.
  const tabla = gestion.pestana as TablaG;
  const [filtro, filtrar] = useRecordado(`filtro:${tabla}`, "");
  // The field shows `filtro` at once while the rows follow `buscado`, which may lag behind, so
  // typing stays fluid on long lists. The message for no matches quotes `buscado` to agree with
  // the rows.
  const buscado = useDeferredValue(filtro);
  const { g, abrirFormulario } = gestion;
  const campos = CAMPOS_COLECCION[tabla];
  const { pantalla } = NOMBRES_G[tabla];
  const otra = VA_EN_OTRA[tabla];
  const filas = useMemo(() => enOrden(tabla, filtrarRegistros(g, tabla, buscado)), [g, tabla, buscado]);
  // Lo que se acaba de guardar se ve, aunque el filtro de antes no lo diga.
  const { reciente } = gestion;
  // Starts with the current value, so a record that was already recent on mounting does not clear
  // the remembered filter.
  const visto = useRef(reciente);
  useEffect(() => {
    // If the record is not yet in this table, `visto` stays as it was and the effect tries again
    // when `g` changes.
    if (visto.current === reciente || !deId<RegistroG>(g[tabla], reciente)) return;
    // Marks the record as handled; since `filtro` is a dependency, without this a later search
    // that hides it would be erased while typing.
    visto.current = reciente;
    // Checks `filtro` and not the delayed `buscado`, and leaves the filter alone when it already
    // lets the record through.
    if (!deId<RegistroG>(filtrarRegistros(g, tabla, filtro), reciente)) filtrar("");
  }, [reciente, g, tabla, filtro, filtrar]);
  const banda = useFocoInicial();
  const { dibujo, abrir } = useMenuAcciones(tabla, gestion);
  // `TablaVentana` hands this array to its memoised rows, so a new array redraws every visible
  // one.
  const columnas = useMemo(
    () => [
      ...columnasDe(tabla, gestion),
      {
        titulo: "Acciones",
        ancho: anchoAcciones(tabla),
        clase: "ges-columna-acciones",
        celda: (registro: RegistroG) => (
          <AccionesRegistro tabla={tabla} registro={registro} gestion={gestion} alPedirMas={abrir} />
        ),
      },
    ],
    [tabla, gestion, abrir],
  );
  // The empty state looks at the whole table, not at `filas`: a filter with no matches still draws
  // `TablaVentana`, with its own message.
  return (
    <>
      <div ref={banda} className="banda">
        <input
          type="search"
          className="ges-buscador"
          aria-label="Buscar"
          placeholder="Filtrar registros…"
          value={filtro}
          onChange={({ target }) => filtrar(target.value)}
        />
        <span className="banda-nota">{textoConteo(filas.length, "registro", "registros")}</span>
        {otra && (
          <button type="button" className="enlace" onClick={() => navegarA(otra[1], { pestana: otra[2] })}>
            {otra[0]}
          </button>
        )}
        <Boton
          variante="primario"
          {...permisoPara(gestion, campos, "guardar", tabla)}
          onClick={() => abrirFormulario(tabla)}
        >
          + Nuevo registro
        </Boton>
      </div>
      {g[tabla].length === 0 ? (
        <EstadoVacio titulo={`Comience agregando un registro en ${pantalla}.`}>
          <p>{faltaAntes(g, campos) || "La guía indica qué datos preparar primero."}</p>
          <IrALoPrimero g={g} campos={campos} />
        </EstadoVacio>
      ) : (
        <TablaVentana
          rotulo={pantalla}
          columnas={columnas}
          filas={filas}
          claseFila={claseResumen}
          reciente={gestion.reciente}
          alAbrir={registro => {
            // The action is found by its visible label, so renaming "Editar" in `accionesDe` would
            // leave double click without effect.
            const editar = accionesDe(tabla, registro, gestion).find(({ rotulo }) => rotulo === "Editar");
            // Double click does not go through the action's button, so the conditions are checked
            // here: `gestion` must be free and `motivoDe` must give no reason against it.
            if (editar && gestion.libre && !motivoDe(editar, tabla, registro, gestion))
              editar.hacer(registro, gestion);
          }}
          vacio={<p className="ges-sin-filas">Ningún registro dice «{buscado}».</p>}
        />
      )}
      {dibujo}
    </>
  );
}
