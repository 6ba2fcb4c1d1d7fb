// La biblioteca de precios del usuario, que sirve a todas sus obras.

import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { pedirDatos } from "../../kit/dialogos";
import { EstadoVacio } from "../../kit/Insignia";
import { type ColumnaTramos, TablaTramos } from "../../kit/TablaTramos";
import { useEstado } from "../../nucleo/estado";
import { formatoNumero, textoConteo } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { invocarConAviso } from "../../nucleo/peticiones";
import { useVista } from "../../nucleo/vistas";
import { guardarObraEnBiblioteca, insertarPartida } from "../presupuesto/partidas/biblioteca";
import "./biblioteca.css";

/**
 * Renders the user's price library: a delayed search over items and resources, a summary in the
 * header, and the actions that fill the library or insert an item into the open work. Both reading
 * hooks depend on the counter `vuelta`. Actions that may change the library call `actualizar`,
 * which raises the counter and makes the hooks ask again with the same text. One search answer
 * carries both lists, so switching between them needs no new request.
 */
type Hallados = Respuestas["bib:buscar"];
type Partida = Hallados["partidas"][number];
type Recurso = Hallados["recursos"][number];

const ESPERA_MS = 180;
const LIMITE = 1000;
/**
 * One shared empty array, so the tables receive the same reference on each render until the first
 * answer arrives. Its element type `never` fits the rows of either table.
 */
const NADA: readonly never[] = [];

/**
 * These columns serve both tables. `as const` keeps `campo` as the literal field name instead of
 * widening it to `string`.
 */
const CODIGO = { titulo: "Código", campo: "cod", ancho: 84 } as const;
const DESCRIPCION = { titulo: "Descripción", campo: "desc", ancho: 180, crecer: true } as const;
const UNIDAD = { titulo: "Und.", campo: "und", ancho: 52 } as const;
const ORIGEN = { titulo: "Origen", campo: "origen", ancho: 122 } as const;

/**
 * The price has its own `celda` so that a missing or zero `pu` shows a dash instead of a number.
 */
const COLUMNAS_PARTIDAS: readonly ColumnaTramos<Partida>[] = [
  CODIGO,
  DESCRIPCION,
  UNIDAD,
  { titulo: "Precio", ancho: 72, num: true, celda: ({ pu }) => (pu ? formatoNumero(pu) : "—") },
  { titulo: "Líneas", campo: "lineas", formato: "num", dec: 0, ancho: 60 },
  ORIGEN,
];

const COLUMNAS_RECURSOS: readonly ColumnaTramos<Recurso>[] = [
  CODIGO,
  DESCRIPCION,
  { titulo: "Tipo", campo: "tipo", ancho: 110 },
  UNIDAD,
  { titulo: "Precio", campo: "precio", formato: "num", ancho: 72 },
  ORIGEN,
];

/** `insertar` conviene estable, como las columnas. */
const conInsertar = (insertar: (cod: string) => unknown): readonly ColumnaTramos<Partida>[] => [
  ...COLUMNAS_PARTIDAS,
  {
    titulo: "Obra",
    ancho: 146,
    celda: ({ cod }) => (
      <Boton chico onClick={() => insertar(cod)} ariaLabel={`Insertar ${cod} en la obra`}>
        Insertar en la obra
      </Boton>
    ),
  },
];

/** Lo que la búsqueda trae; se repite cuando cambia la biblioteca. */
function useBusqueda(texto: string, vuelta: number): Hallados | null {
  // Null means that no answer has arrived yet, which the screen tells apart from an answer with
  // empty lists. Earlier results stay in place while a new search is pending or when it brings
  // nothing back.
  const [hallados, fijar] = useState<Hallados | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `vuelta` pide lo mismo otra vez.
  useEffect(() => {
    // Clearing the timer cannot stop a request already sent, so this flag discards its answer.
    // Without it, a slow reply for "mu" could replace the results for "muro".
    let vigente = true;
    // Each change of text restarts the wait. Three letters typed 100 ms apart cancel the first two
    // timers and send one request, 180 ms after the last letter.
    const espera = setTimeout(async () => {
      const respuesta = await invocarConAviso("bib:buscar", { texto, limite: LIMITE });
      if (vigente && respuesta) fijar(respuesta);
    }, ESPERA_MS);
    return () => {
      vigente = false;
      clearTimeout(espera);
    };
  }, [texto, vuelta]);
  return hallados;
}

function useResumen(vuelta: number): Respuestas["bib:resumen"] | null {
  const [resumen, fijar] = useState<Respuestas["bib:resumen"] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `vuelta` pide lo mismo otra vez.
  useEffect(() => {
    // A null answer is stored as well, and the header then shows no subtitle.
    void invocarConAviso("bib:resumen").then(fijar);
  }, [vuelta]);
  return resumen;
}

/**
 * What the first call of an import returns: the counts are shown to the user, and `ruta` goes back
 * in the second call to name the same file.
 */
interface PreviaCatalogo {
  ruta: string;
  archivo: string;
  nombreOrigen: string;
  conteo: { partidas: number; recursos: number };
}

/**
 * Uses the same channel twice: the empty call brings a preview, and the call with `ruta` and
 * `confirmado` imports it. Returns true only if the second call answered, and the caller refreshes
 * the screen only then.
 */
async function importarCatalogo(): Promise<boolean> {
  const previa = await invocarConAviso<PreviaCatalogo>("bib:importarArchivo", {});
  if (!previa) return false;
  const { ruta, archivo, nombreOrigen, conteo } = previa;
  const valores = await pedirDatos(
    "Importar catálogo",
    [{ clave: "categoria", etiqueta: "Categoría (opcional)" }],
    "Importar",
    `${archivo}${nombreOrigen ? ` (${nombreOrigen})` : ""}: ${textoConteo(conteo.partidas, "partida", "partidas")} y ${textoConteo(conteo.recursos, "recurso", "recursos")}. Los códigos que ya estén en su biblioteca se actualizan.`,
  );
  // Leaving the dialog without values ends here, before the confirming call is made.
  if (!valores) return false;
  const categoria = valores.categoria?.trim();
  // A blank category is left out of the request altogether, because spreading a falsy value adds
  // no key; " Vial " is sent as "Vial".
  const guardado = await invocarConAviso<{ partidas: number; recursos: number }>(
    "bib:importarArchivo",
    { ruta, confirmado: true, ...(categoria && { categoria }) },
    ({ partidas, recursos }) =>
      `Su biblioteca recibió ${textoConteo(partidas, "partida", "partidas")} y ${textoConteo(recursos, "recurso", "recursos")}.`,
  );
  return guardado !== null;
}

/**
 * Returns the answer itself, not whether anything was loaded. With `cargadas` at 0 the object is
 * still truthy, so the caller refreshes all the same.
 */
const importarIndices = () =>
  invocarConAviso<{ cargadas: number }>("iu:importarArchivo", {}, ({ cargadas }) =>
    cargadas > 0 ? `Se cargaron ${textoConteo(cargadas, "índice", "índices")}.` : "Esos índices ya estaban.",
  );

const sincronizar = () =>
  invocarConAviso("bib:sincronizar", {}, "Su biblioteca es la misma en todos sus equipos.");

export function PantallaBiblioteca() {
  const [texto, fijarTexto] = useState("");
  const [vista, elegir] = useState<"partidas" | "recursos">("partidas");
  const [vuelta, fijarVuelta] = useState(0);
  const hallados = useBusqueda(texto, vuelta);
  const resumen = useResumen(vuelta);
  const abierta = useEstado(e => e.obra.abierta);
  const conectado = useEstado(e => e.sync.conectado);
  const { datos: obra } = useVista("partidas");
  const editable = usePermisoEdicion("partidas");
  // The updater form reads the current count, so the callback needs no dependencies and two calls
  // in a row both count.
  const actualizar = useCallback(() => fijarVuelta(n => n + 1), []);

  // Holds the latest list of the open work, rewritten on each render. `insertar` reads it at the
  // moment of the click, so the list need not be a dependency of the columns, which keep their
  // identity when the work changes.
  const subpresupuestos = useRef(obra?.subpresupuestos);
  subpresupuestos.current = obra?.subpresupuestos;
  const puedeInsertar = abierta && editable;
  // Rebuilt only when inserting becomes possible or stops being so. Without an open work or
  // permission to edit it, the table has no insert column.
  const columnas = useMemo(() => {
    const insertar = (cod: string) =>
      insertarPartida(cod, { subpresupuestos: subpresupuestos.current ?? [], subp: null });
    return puedeInsertar ? conInsertar(insertar) : COLUMNAS_PARTIDAS;
  }, [puedeInsertar]);
  // Covers only the chosen view, so one list can be reported empty while the other has rows. The
  // empty message also requires `hallados`, so it does not appear before the first answer.
  const filas = hallados?.[vista] ?? [];

  return (
    <>
      <CabeceraPantalla
        titulo="Biblioteca"
        sub={
          resumen &&
          `${textoConteo(resumen.partidas, "partida", "partidas")} · ${textoConteo(resumen.recursos, "recurso", "recursos")} · ${textoConteo(resumen.valores, "índice publicado", "índices publicados")}`
        }
      >
        <Boton variante="primario" onClick={async () => (await importarCatalogo()) && actualizar()}>
          Importar catálogo…
        </Boton>
        {obra && (
          <Boton
            onClick={async () => {
              // This refresh follows whatever the save resolves to, unlike the imports, which
              // refresh only on a truthy result.
              await guardarObraEnBiblioteca(obra.filas, "", obra._cab.identificacion);
              actualizar();
            }}
          >
            Guardar esta obra…
          </Boton>
        )}
        <Boton onClick={async () => (await importarIndices()) && actualizar()}>Índices desde archivo…</Boton>
        {conectado && (
          <Boton breve icono="sync" onClick={async () => (await sincronizar()) && actualizar()}>
            Sincronizar
          </Boton>
        )}
      </CabeceraPantalla>
      <div className="banda">
        <input
          type="search"
          className="bibl-buscar"
          placeholder="Buscar por código o descripción"
          aria-label="Buscar por código o descripción"
          value={texto}
          onChange={evento => fijarTexto(evento.target.value)}
        />
        <fieldset className="segmentos" aria-label="Qué se busca">
          {(["partidas", "recursos"] as const).map(id => (
            <Boton key={id} chico presionado={vista === id} onClick={() => elegir(id)}>
              {id === "partidas" ? "Partidas" : "Recursos"}
            </Boton>
          ))}
        </fieldset>
      </div>
      <div className="bibl-lista">
        {hallados && filas.length === 0 ? (
          <EstadoVacio
            titulo={texto.trim() ? `Nada coincide con «${texto.trim()}».` : "Su biblioteca está vacía."}
          >
            {!texto.trim() && "Importe un catálogo, o guarde en ella las partidas de una obra terminada."}
          </EstadoVacio>
        ) : vista === "partidas" ? (
          <TablaTramos rotulo="Partidas" columnas={columnas} filas={hallados?.partidas ?? NADA} />
        ) : (
          <TablaTramos rotulo="Recursos" columnas={COLUMNAS_RECURSOS} filas={hallados?.recursos ?? NADA} />
        )}
      </div>
    </>
  );
}
