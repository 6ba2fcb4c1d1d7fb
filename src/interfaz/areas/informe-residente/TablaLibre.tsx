// Las tablas que el residente llena a mano en su informe, como el detalle de trabajos por partida.
import { MAX_FILAS_TABLA } from "@marevia/shared/programa/informe-residente";
import { useRef } from "react";
import { Boton } from "../../kit/Boton";
import { mostrarAviso } from "../../nucleo/avisos";
import { useBorrador } from "../../nucleo/borrador";
import { unirPuntos } from "../../nucleo/formato";
import type { PropsSeccion } from "./datos";
import { type DatosInforme, guardarSeccion } from "./datos";
import { EstadoGuardadoInforme } from "./TextoSeccion";

/**
 * Rows of cells in column order. They are read-only, so each edit below builds a new table and the
 * draft can still compare it with the earlier one.
 */
type Tabla = readonly (readonly string[])[];

/**
 * The code that opens the row: "01.02 Muro (5 m2)" gives "01.02". A blank or missing cell gives an
 * empty text, never undefined, because split returns at least one piece.
 */
const primeraPalabra = (fila: readonly string[]): string => (fila[0] ?? "").trim().split(/\s+/)[0]!;

/** Una fila por cada partida del período que la tabla todavía no nombra. */
function partidasQueFaltan(filas: Tabla, { partidasPeriodo }: DatosInforme): string[][] {
  // Only the first word of the first cell counts. The resident may rewrite the description freely,
  // but if the code is no longer at the start, the item is offered again.
  const nombradas = new Set(filas.map(primeraPalabra));
  // The code is item, or cod when item is empty, and it must be the same in the filter and in the
  // text so that a second click does not repeat rows. Item "01.02", "Muro", 5 and "m2" give "01.02
  // Muro (5 m2)"; without a unit it ends in "(5)".
  return partidasPeriodo
    .filter(({ item, cod }) => !nombradas.has(item || cod))
    .map(({ item, cod, desc, cant, und }) => [
      `${item || cod} ${desc} (${`${cant} ${und}`.trim()})`.trim(),
      "",
    ]);
}

/** Quien escribe en una fila sigue en ella aunque otra persona agregue o quite las de arriba. */
function useLlaves(filas: Tabla): readonly number[] {
  // The text and key of each row as of the previous render, against which the new rows are
  // matched.
  const vistas = useRef<readonly { texto: string; llave: number }[]>([]);
  // Only goes up, so the key of a removed row is not given to a new one.
  const ultima = useRef(0);
  // A copy, because matching uses it up and the previous list must stay whole.
  const libres = [...vistas.current];
  // Hands over a key once at most, so two identical rows get different keys. Deleting leaves a gap
  // without shifting the other positions, and an index of -1 simply gives undefined.
  const tomar = (i: number): number | undefined => {
    const llave = libres[i]?.llave;
    delete libres[i];
    return llave;
  };
  // Comparing as JSON keeps the cell boundaries: "ab" and "c" are not taken for "a" and "bc".
  const textos = filas.map(fila => JSON.stringify(fila));
  // First come the rows whose text has not changed, at their own position or wherever they moved.
  // Only then do the rest take the key left at their position, or a new one. If A and B have keys
  // 1 and 2 and N is inserted above, A and B keep theirs and N gets 3; if B is rewritten as X, X
  // keeps 2 and its textarea keeps the focus.
  const iguales = textos.map((texto, i) =>
    tomar(libres[i]?.texto === texto ? i : libres.findIndex(fila => fila?.texto === texto)),
  );
  // La que se corrigió no se movió.
  const llaves = iguales.map((llave, i) => llave ?? tomar(i) ?? ++ultima.current);
  vistas.current = textos.map((texto, i) => ({ texto, llave: llaves[i]! }));
  return llaves;
}

export function TablaLibre(props: PropsSeccion & { columnas: readonly string[] }) {
  const { datos, seccion, editable, columnas } = props;
  const { per } = datos;
  const { clave, tabla } = seccion;
  // The table as it was when the edit began goes along as "antes", just as in the logbook list.
  const guardar = (filas: Tabla, _: Tabla, alEmpezar?: Tabla) =>
    guardarSeccion(per, clave, { tabla: filas, antes: { tabla: alEmpezar } });
  const { local, cambiar, vaciar, estado } = useBorrador<Tabla>(tabla, guardar, undefined, `${per}:${clave}`);
  const vacia = columnas.map(() => "");
  // An empty table still offers a row to write in, but that row exists only on screen until
  // something is typed. Removing it leaves the draft empty, and a blank one appears again.
  const filas = local.length > 0 || !editable ? local : [vacia];
  const llaves = useLlaves(filas);
  // Starts from the rows on screen, so typing in the blank one makes it part of the draft. The
  // edited row is rebuilt with one cell per column, filling with empty text those it lacked, as
  // happens with rows brought in from the period's items.
  const escribir = (i: number, j: number, valor: string) =>
    cambiar(
      filas.with(
        i,
        columnas.map((_, c) => (c === j ? valor : (filas[i]![c] ?? ""))),
      ),
    );
  const completa = filas.length >= MAX_FILAS_TABLA;
  /** Lo que se teclea tras agregar una fila es suyo: en el botón, cada espacio agregaría otra. */
  const porEscribir = useRef(false);
  // Goes on the first cell of the last row. Being a new function on each render, React calls it
  // again every time, so the flag is what prevents it from taking the focus while someone types
  // elsewhere.
  const recibir = (campo: HTMLTextAreaElement | null) => {
    if (!campo || !porEscribir.current) return;
    porEscribir.current = false;
    campo.focus();
  };
  // Works on local and not on filas, so the blank row shown in an empty table does not end up
  // above the items. Whatever exceeds the maximum is cut from the end, and rows already written
  // stay.
  const agregarPartidas = () => {
    const faltan = partidasQueFaltan(local, datos);
    if (faltan.length === 0) mostrarAviso("info", "Las partidas del período ya están en la tabla.");
    else cambiar([...local, ...faltan].slice(0, MAX_FILAS_TABLA));
  };

  return (
    <div className="ir-libre">
      <div className="ir-rotulo">
        {clave === "trabajos" && <h3>Detalle por frente o partida</h3>}
        {editable && <EstadoGuardadoInforme estado={estado} />}
      </div>
      <div className="desborde">
        <table className="tabla">
          <thead>
            <tr>
              {columnas.map(columna => (
                <th key={columna}>{columna}</th>
              ))}
              {editable && <th aria-label="Quitar" />}
            </tr>
          </thead>
          <tbody>
            {filas.length === 0 && (
              <tr>
                <td colSpan={columnas.length}>Sin filas.</td>
              </tr>
            )}
            {filas.map((fila, i) => (
              <tr key={llaves[i]}>
                {columnas.map((columna, j) => (
                  <td key={columna}>
                    <textarea
                      ref={i === filas.length - 1 && j === 0 ? recibir : undefined}
                      rows={1}
                      lang="es-PE"
                      spellCheck
                      aria-label={unirPuntos(columna, `fila ${i + 1}`)}
                      readOnly={!editable}
                      value={fila[j] ?? ""}
                      onChange={({ target }) => escribir(i, j, target.value)}
                      onBlur={vaciar}
                    />
                  </td>
                ))}
                {editable && (
                  <td className="justa">
                    <Boton
                      chico
                      variante="fantasma"
                      icono="borrar"
                      title="Quitar fila"
                      ariaLabel={`Quitar fila ${i + 1}`}
                      onClick={() => cambiar(filas.toSpliced(i, 1))}
                    />
                  </td>
                )}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {editable && (
        <div className="banda">
          <Boton
            chico
            icono="nuevo"
            disabled={completa}
            title={completa ? `La tabla admite hasta ${MAX_FILAS_TABLA} filas.` : undefined}
            onClick={() => {
              // Raised before the change so that it is already set when the new row is drawn and
              // recibir gets its cell.
              porEscribir.current = true;
              // Adds to the rows on screen: in an empty table the blank row already visible is
              // kept and a second one appears below it.
              cambiar([...filas, vacia]);
            }}
          >
            Agregar fila
          </Boton>
          {clave === "trabajos" && datos.partidasPeriodo.length > 0 && (
            <Boton
              chico
              disabled={completa}
              title="Agrega una fila por cada partida valorizada en el período"
              onClick={agregarPartidas}
            >
              Agregar partidas del período
            </Boton>
          )}
        </div>
      )}
    </div>
  );
}
