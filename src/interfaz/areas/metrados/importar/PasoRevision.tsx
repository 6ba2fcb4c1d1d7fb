// Importar metrados de Excel: revisar lo que se leyó y a qué partida va, antes de importarlo.
import type { FilaImportada, PartidaImportada } from "@marevia/shared/metrados/metrados-importar";
import { Fragment, useDeferredValue, useEffect, useRef, useState } from "react";
import { formatoNumero, textoConteo } from "../../../nucleo/formato";
import { controlPartida, type RevisionPlanilla } from "./destinos";
import { type PropsDestino, SelectorDestino } from "./SelectorDestino";

/**
 * Limits the list, not the count: with 120 omitted rows the heading says 120 and 50 are listed.
 */
const MAX_OMITIDAS = 50;
/**
 * Size of the first render. With 2000 partidas the table starts with 50 rows and a deferred render
 * brings the rest; with fewer than 50, slice simply returns them all.
 */
const PRIMERAS = 50;

/** Lo que se leyó, de un vistazo; las que piden atención, solo si las hay. */
function Insignias({ resumen: r }: Pick<RevisionPlanilla, "resumen">) {
  const partidas = textoConteo(r.partidas, "partida", "partidas");
  const descuentos = textoConteo(r.descuentos, "descuento", "descuentos");
  const directas = textoConteo(r.directas, "cantidad directa", "cantidades directas");
  // The second element is given only for the badges that call for attention. A 0 there hides the
  // badge, while undefined is not equal to 0, so the general counts are shown even when they are
  // zero.
  const textos: readonly (readonly [texto: string, n?: number])[] = [
    [textoConteo(r.titulos, "título", "títulos")],
    [
      `${partidas}: ${textoConteo(r.existen, "ya existe", "ya existen")}, ${formatoNumero(r.posibles, 0)} por confirmar, ${textoConteo(r.nuevas, "nueva", "nuevas")}`,
    ],
    [textoConteo(r.subtitulos, "subtítulo", "subtítulos")],
    [`${textoConteo(r.filas, "fila", "filas")} (${descuentos}, ${directas})`],
    [textoConteo(r.noCuadran, "fila no cuadra", "filas no cuadran"), r.noCuadran],
    [textoConteo(r.errores, "fila por revisar", "filas por revisar"), r.errores],
    [textoConteo(r.omitidas, "fila omitida", "filas omitidas"), r.omitidas],
  ];
  // The highlight goes by position: 4 and 5 are the rows that do not match and the rows to check.
  // Inserting or reordering entries in textos means adjusting those indexes.
  return (
    <p className="imp-insignias">
      {textos.map(([texto, n], i) =>
        n === 0 ? null : (
          <span key={texto} className={i === 4 || i === 5 ? "insignia est-rev" : "insignia"}>
            {texto}
          </span>
        ),
      )}
    </p>
  );
}

/**
 * Joins up to three parts: the control message, the mark of a direct quantity and the note that
 * came with the row. The last two start with a space to separate them, and trim removes it when
 * nothing comes before.
 */
function notaFila({ cuadra, error, calc, directa, nota }: FilaImportada): string {
  // A read error takes precedence over a mismatch. The comparison is strictly with false, so a row
  // whose cuadra has no value is not reported as failing.
  const control = error ?? (cuadra === false ? `Con sus medidas da ${formatoNumero(calc)}` : "");
  return `${control}${directa ? " Cantidad directa." : ""}${nota ? ` ${nota}.` : ""}`.trim();
}

/**
 * Shows the rows of one partida with the figures from the Excel beside the calculated one. The row
 * number serves as the React key, so it must not repeat within the partida.
 */
function DetallePartida({ filas, subtitulos }: PartidaImportada) {
  // Lets each row find the text of its subtitle by clave without searching the list again. A row's
  // grupo has to be among these subtitulos, because the lookup has no fallback text.
  const grupos = new Map(subtitulos.map(({ clave, desc }) => [clave, desc]));
  return (
    <table className="tabla imp-detalle">
      <thead>
        <tr>
          <th className="num">Fila</th>
          <th>Descripción</th>
          {["N°", "Largo", "Ancho", "Alto", "Parcial Excel", "Calculado"].map(titulo => (
            <th key={titulo} className="num">
              {titulo}
            </th>
          ))}
          <th>Nota</th>
        </tr>
      </thead>
      <tbody>
        {filas.map(fila => (
          <tr key={fila.fila} className={fila.descuento ? "neg" : undefined}>
            <td className="num">{fila.fila}</td>
            <td>
              {fila.grupo && `${grupos.get(fila.grupo)} › `}
              {fila.desc}
            </td>
            {[fila.n, fila.l, fila.a, fila.h, fila.parcialExcel, fila.calc].map((cifra, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: son siempre las mismas columnas.
              <td key={i} className="num">
                {formatoNumero(cifra)}
              </td>
            ))}
            <td className={fila.cuadra === false || fila.error ? "est-rev" : undefined}>{notaFila(fila)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/**
 * The remaining props are the shared destination ones, which are handed to each selector.
 */
interface PropsRevision extends PropsDestino {
  revision: RevisionPlanilla;
}

/**
 * Shows the result of the review and lets the user correct destinations. It keeps no decisions of
 * its own: they come from the parent and go back through decidir. The parent unmounts it when the
 * revision becomes null, so the next revision starts with the details closed and scrolls into view
 * again.
 */
export function PasoRevision({ revision, ...destino }: PropsRevision) {
  // Stores the clave of the open partida, so one detail is open at a time and the rest are not
  // rendered.
  const [abierta, abrir] = useState<string | null>(null);
  const { partidas, omitidas, resumen } = revision;
  // Las primeras se ven enseguida; con miles, las demás llegan un momento después.
  const cuantas = useDeferredValue(partidas.length, PRIMERAS);
  // Points at the section so that the effect can bring it into view.
  const paso = useRef<HTMLElement>(null);
  // The empty dependency list makes it scroll on mounting only. If it ran after every render,
  // choosing a destination far down the table would throw the user back to the top.
  useEffect(() => {
    paso.current?.scrollIntoView({ block: "start" });
  }, []);
  return (
    <section ref={paso} className="imp-paso imp-revision">
      <h3>3. Revisión</h3>
      <p className="bloque-nota">
        El programa recalcula cada fila con sus medidas. El parcial y el total del Excel solo sirven de
        control.
      </p>
      <Insignias resumen={resumen} />
      <div className="imp-tabla">
        <table className="tabla met-larga imp-revisadas">
          <thead>
            <tr>
              <th className="num">Fila</th>
              <th>Ítem</th>
              <th>Partida en el Excel</th>
              <th>Und.</th>
              <th className="num">Filas</th>
              <th className="num">Total Excel</th>
              <th className="num">Total calculado</th>
              <th>Control</th>
              <th>En esta obra</th>
            </tr>
          </thead>
          <tbody>
            {partidas.slice(0, cuantas).map(partida => {
              // The number of filas also governs the selector: a partida with none gets sinFilas,
              // which disables it and keeps it from being marked as invalid.
              const { clave, fila, item, desc, und, filas, totalExcel, totalCalc } = partida;
              // Depends on the decisions as well as on the partida, so it is worked out on each
              // render and the control follows the destination chosen in the same row.
              const control = controlPartida(partida, destino.decisiones);
              // Clicking the open partida stores null and closes it; clicking another one replaces
              // the clave, which closes the previous detail. The detail takes a row of its own
              // whose colSpan has to equal the nine columns of the header.
              const vista = abierta === clave;
              return (
                <Fragment key={clave}>
                  <tr>
                    <td className="num">{fila}</td>
                    <td className="justa">{item}</td>
                    <td>
                      <button
                        type="button"
                        className="imp-abrir"
                        aria-expanded={vista}
                        onClick={() => abrir(vista ? null : clave)}
                      >
                        {vista ? "▾" : "▸"} {desc}
                      </button>
                    </td>
                    <td>{und}</td>
                    <td className="num">{filas.length}</td>
                    <td className="num">{formatoNumero(totalExcel)}</td>
                    <td className="num">{formatoNumero(totalCalc)}</td>
                    <td className={control.clase}>{control.texto}</td>
                    <td>
                      <SelectorDestino
                        partida={partida}
                        conOmitir
                        sinFilas={filas.length === 0}
                        {...destino}
                      />
                    </td>
                  </tr>
                  {vista && (
                    <tr>
                      <td colSpan={9}>
                        <DetallePartida {...partida} />
                      </td>
                    </tr>
                  )}
                </Fragment>
              );
            })}
          </tbody>
        </table>
      </div>
      {omitidas.length > 0 && (
        <details className="desplegable">
          <summary>{textoConteo(omitidas.length, "fila omitida", "filas omitidas")}</summary>
          <ul>
            {omitidas.slice(0, MAX_OMITIDAS).map(({ fila, desc, motivo }) => (
              <li key={fila}>
                Fila {fila}: {desc || "(sin descripción)"} — {motivo}
              </li>
            ))}
          </ul>
        </details>
      )}
    </section>
  );
}
