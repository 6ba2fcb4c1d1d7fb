// Las tablas, los gráficos y las firmas que el programa calcula para el informe del residente.
import { useMemo } from "react";
import { type ColumnaTramos, TablaTramos } from "../../kit/TablaTramos";
import { unirPuntos } from "../../nucleo/formato";
import type { BloqueCalculado } from "./datos";

/**
 * Taken from the union by its discriminant, so both table components receive exactly what the
 * "tabla" case has narrowed.
 */
type Tabla = Extract<BloqueCalculado, { tipo: "tabla" }>;

/** Las más largas se desplazan por dentro. */
const FILAS_A_LA_VISTA = 25;

/**
 * Chooses the drawing by the block's tipo alone, and TypeScript narrows bloque in each case.
 * Within one "pares" block the labels must differ, because the label is both the React key and the
 * name looked up in fuerte.
 */
export function BloqueInforme({ bloque }: { bloque: BloqueCalculado }) {
  switch (bloque.tipo) {
    case "tabla":
      return <TablaCalculada tabla={bloque} />;
    case "pares":
      return (
        <dl className="ir-pares">
          {bloque.filas.map(([rotulo, valor]) => (
            <div key={rotulo} data-fuerte={bloque.fuerte?.includes(rotulo) || undefined}>
              <dt>{rotulo}</dt>
              <dd>{valor}</dd>
            </div>
          ))}
        </dl>
      );
    // The SVG travels inside the src, so it has to be percent-encoded: a raw "#" would end the
    // data URI there and the chart would be cut.
    case "grafico":
      return (
        <figure className="ir-grafico">
          <figcaption>{bloque.titulo}</figcaption>
          <img src={`data:image/svg+xml,${encodeURIComponent(bloque.svg)}`} alt={bloque.titulo} />
        </figure>
      );
    case "nota":
      return <p className="bloque-nota">{bloque.texto}</p>;
    // Signers are keyed by cargo, so two signatures in one block need different posts. An empty
    // name still prints a line, as "Sin nombre".
    case "firmas":
      return (
        <>
          <p>{bloque.lugarFecha}</p>
          <ul className="ir-firmas">
            {bloque.firmas.map(({ nombre, cargo, extra }) => (
              <li key={cargo}>
                <b>{nombre || "Sin nombre"}</b>
                <span>{unirPuntos(cargo, extra)}</span>
              </li>
            ))}
          </ul>
        </>
      );
    // Types without a case draw nothing, which lets a caller pass a block it has not filtered.
    default:
      return null;
  }
}

/**
 * Cells are matched to columns by position, so fila[j] belongs to columnas[j]. The total is
 * appended after the rows and takes the index filas.length: with 3 rows it is row 3 and gets the
 * class "total", as do the indexes listed in destacar.
 */
function TablaCalculada({ tabla }: { tabla: Tabla }) {
  const { titulo, columnas, filas, destacar, total, vacio, nota } = tabla;
  // Exactly 25 rows still go in the plain table; the 26th switches to TablaLarga. The total row is
  // not counted.
  const larga = filas.length > FILAS_A_LA_VISTA;
  const clase = (num?: boolean) => (num ? "num" : undefined);
  return (
    <div className="ir-tabla">
      {titulo && <h3>{titulo}</h3>}
      {larga ? (
        <TablaLarga tabla={tabla} />
      ) : (
        <div className="desborde">
          <table className="tabla">
            <thead>
              <tr>
                {columnas.map(({ t, num }) => (
                  <th key={t} className={clase(num)}>
                    {t}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {filas.length === 0 && (
                <tr>
                  <td colSpan={columnas.length}>{vacio ?? "Sin datos."}</td>
                </tr>
              )}
              {[...filas, ...(total ? [total] : [])].map((fila, i) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: las filas no se mueven.
                <tr key={i} className={i === filas.length || destacar?.includes(i) ? "total" : undefined}>
                  {columnas.map(({ t, num }, j) => (
                    <td key={t} className={clase(num)}>
                      {fila[j]}
                    </td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
      {nota && <p className="bloque-nota">{nota}</p>}
    </div>
  );
}

interface Fila {
  id: string;
  celdas: readonly string[];
  destacada: boolean;
}

/**
 * Defined outside the component so that it is the same function on every render.
 */
const claseFila = ({ destacada }: Fila) => (destacada ? "total" : undefined);
/** De los puntos del papel a los píxeles de la pantalla. */
const ESCALA = 1.75;

/**
 * A component of its own because it uses hooks, which TablaCalculada could not call in only one of
 * its branches.
 */
function TablaLarga({ tabla }: { tabla: Tabla }) {
  const { titulo = "", columnas, filas, destacar, total } = tabla;
  // A paper width of 60 becomes 105 pixels (60 × 1.75). A column without a width, or with 0, gets
  // 190 and is allowed to grow.
  const columnasTramos = useMemo(
    () =>
      columnas.map(
        ({ t, num, ancho }, i): ColumnaTramos<Fila> => ({
          titulo: t,
          num,
          ancho: ancho ? Math.round(ancho * ESCALA) : 190,
          crecer: !ancho,
          // Reads by the column's own index, so columnas and the cells of each row must keep the
          // same order.
          celda: ({ celdas }) => celdas[i],
        }),
      ),
    [columnas],
  );
  // The row's position serves as its id and is also what destacar refers to: a 3 in destacar
  // highlights the row with id "3". Without destacar no row is highlighted.
  const filasTramos = useMemo(
    () => filas.map((celdas, i) => ({ id: String(i), celdas, destacada: destacar?.includes(i) ?? false })),
    [filas, destacar],
  );
  return (
    <TablaTramos
      rotulo={titulo}
      columnas={columnasTramos}
      fijas={1}
      filas={filasTramos}
      claseFila={claseFila}
      total={total && { celdas: total }}
    />
  );
}
