// La vista previa de un plano antes de importarlo: qué filas del metrado son nuevas, cambian o se quitan.
import { claveDecisiones } from "@marevia/shared/metrados/planos";
import { AVISO_PLANOS_SIN_VALIDAR } from "@marevia/shared/metrados/planos-ia";
import { useEffect, useRef } from "react";
import { Bloque } from "../../../kit/Bloque";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { Opciones } from "../../../kit/Opciones";
import { TablaResumen } from "../../../kit/TablaResumen";
import { formatoNumero, textoConteo } from "../../../nucleo/formato";
import { Aviso } from "./Aviso";
import { type Casillas, decisionesDe, type PreviaPlano, textoManual } from "./confirmacion";

type Fila = PreviaPlano["filas"][number];
type PorPartida = PreviaPlano["porPartida"][number];

/**
 * Upper limit on the rows drawn in the detailed table, so a large plan does not fill the page. The
 * rest are counted in a closing note: with 1250 rows, 300 are drawn and the note says 950 more.
 */
const MAX_FILAS = 300;
/**
 * Limits the names listed under «Ver». The checkbox label takes its number from resumen.ausentes,
 * so this cut does not change the count the user reads.
 */
const MAX_AUSENTES = 50;

/**
 * Badge text and CSS class for each estado. The table destructures the entry directly, so a new
 * estado needs its pair here or drawing its row would throw.
 */
const ESTADOS = {
  nueva: ["Nueva", "est-ok"],
  cambia: ["Cambia", "est-rev"],
  corregida: ["Corregida a mano", ""],
  igual: ["Sin cambio", ""],
} as const;

/**
 * Measures that exist under the same name on the row and on its antes, which lets num read both
 * sides with one key.
 */
type CampoMedida = "veces" | "largo" | "ancho" | "alto" | "cdir" | "peso";

/** Lo que dice hoy la planilla y lo que da el plano, si no es lo mismo. */
const cambio = (estado: Fila["estado"], antes: string, ahora: string): string => {
  // The comparison is between texts already formatted, so a difference smaller than the decimals
  // shown counts as none: 2.001 and 2.004 at two decimals both read 2.00 and appear once, without
  // an arrow.
  if (antes === ahora) return ahora;
  // A dash replaces an empty side so that neither end of the change is blank: from nothing to
  // 3.000 reads «— → 3.000».
  const [hoy, delPlano] = [antes || "—", ahora || "—"];
  // For a corrected row the sheet's figure leads and the plan's goes in parentheses, as in «2.50
  // (plano: 2.40)»; any other estado that differs reads «2.50 → 2.40».
  return estado === "corregida" ? `${hoy} (plano: ${delPlano})` : `${hoy} → ${delPlano}`;
};

/**
 * Builds a numeric column that shows the old and new value of one measure. The same dec goes to
 * both sides, since cambio compares the resulting texts.
 */
const num = (titulo: string, campo: CampoMedida, dec: number): ColumnaLectura<Fila> => ({
  titulo,
  num: true,
  // The computed key pulls this column's measure out of the row. A row without antes is compared
  // with itself, so cambio returns the single figure with no arrow.
  celda: ({ estado, antes, [campo]: ahora }) =>
    cambio(estado, formatoNumero(antes ? antes[campo] : ahora, dec), formatoNumero(ahora, dec)),
});
const COLUMNAS: readonly ColumnaLectura<Fila>[] = [
  {
    titulo: "Estado",
    celda: ({ estado }) => {
      const [texto, clase] = ESTADOS[estado];
      return <span className={`insignia ${clase}`}>{texto}</span>;
    },
  },
  { titulo: "Partida", campo: "par" },
  {
    titulo: "Elemento",
    // A row that had no elem before becomes an empty text here, which cambio shows as a dash; a
    // row without antes repeats its own elem and shows no change.
    celda: ({ estado, antes, elem }) => cambio(estado, String(antes ? (antes.elem ?? "") : elem), elem),
  },
  { titulo: "Método", campo: "metodo" },
  num("Veces", "veces", 2),
  num("Largo", "largo", 3),
  num("Ancho", "ancho", 3),
  num("Alto", "alto", 3),
  num("Cant. directa", "cdir", 3),
  num("kg/m", "peso", 3),
  { titulo: "Metrado", num: true, celda: ({ metrado }) => formatoNumero(metrado, 2) },
  { titulo: "Plano / sustento", celda: ({ sust }) => <small>{sust}</small> },
];
/**
 * A function rather than a constant because the last column depends on the answers given. tendra
 * already carries a total per combination of decisions, so changing an answer just reads another
 * entry and nothing is recalculated here.
 */
const porPartidaSegun = (decisiones: string): readonly ColumnaLectura<PorPartida>[] => [
  { titulo: "Partida", campo: "par" },
  { titulo: "Descripción", campo: "desc" },
  { titulo: "Und", campo: "und" },
  { titulo: "Filas", campo: "filas", formato: "num", dec: 0 },
  { titulo: "Metrado (suma de filas)", campo: "total", formato: "num" },
  { titulo: "Hoy tiene", campo: "hoy", formato: "num" },
  {
    titulo: "Tendrá",
    num: true,
    // The fallback tests the formatted text, not the number: «Revisar» appears when formatoNumero
    // gives back an empty string for this combination.
    celda: ({ tendra }) => <b>{formatoNumero(tendra[decisiones]) || "Revisar"}</b>,
  },
];

function Insignias({ resumen: r }: PreviaPlano) {
  // Each tuple is text, class and whether it is shown. The first four stay visible even at zero,
  // with new and changed rows losing their colour; the last two appear once their count is above
  // zero.
  const textos = [
    [textoConteo(r.filas, "fila", "filas"), "", true],
    [textoConteo(r.nuevas, "nueva", "nuevas"), r.nuevas > 0 ? "est-ok" : "", true],
    [textoConteo(r.cambian, "cambia", "cambian"), r.cambian > 0 ? "est-rev" : "", true],
    [`${r.iguales} sin cambio`, "", true],
    [textoConteo(r.reemplazadas, "se reemplaza", "se reemplazan"), "est-rev", r.reemplazadas > 0],
    [textoConteo(r.ausentes, "ya no sale del plano", "ya no salen del plano"), "est-err", r.ausentes > 0],
  ] as const;
  // React draws nothing for the false that a hidden badge leaves. The text doubles as key, so two
  // badges must not end up with the same wording.
  return textos.map(
    ([texto, clase, seDice]) =>
      seDice && (
        <span key={texto} className={`insignia ${clase}`}>
          {texto}
        </span>
      ),
  );
}

interface PropsPrevia {
  previa: PreviaPlano;
  casillas: Casillas;
  /**
   * Receives just the answer that changed, so the owner of casillas has to merge it over the
   * others instead of replacing them.
   */
  marcar: (cambio: Partial<Casillas>) => void;
}

/**
 * Draws the preview from previa and casillas and keeps no answers of its own: each choice goes out
 * through marcar and comes back as new casillas, which changes the decision key and with it the
 * «Tendrá» column. The questions about manual figures, corrected rows and absent rows appear only
 * when previa has such cases.
 */
export function VistaPreviaPlano({ previa, casillas, marcar }: PropsPrevia) {
  const { filas, resumen, ausentes, porPartida, avisos, manuales, identidad, renombrado } = previa;
  const { reemplazadas, renombradas } = resumen;
  // Either count is enough to ask the question. They differ in urgency: aMano leaves it unanswered
  // in casillasIniciales, while corregidas alone starts at «planilla».
  const corregidas = resumen.aMano + resumen.corregidas;
  const caja = useRef<HTMLDivElement>(null);
  // Sale bajo la tabla de grupos: sin esto, parece que el botón no hizo nada.
  // biome-ignore lint/correctness/useExhaustiveDependencies: una vez por vista previa.
  useEffect(() => void caja.current?.scrollIntoView({ block: "start" }), [previa]);
  const vistas = filas.slice(0, MAX_FILAS);
  // Measured against the total in resumen, so it includes whatever the cut above left out; at zero
  // the closing note disappears.
  const resto = resumen.filas - vistas.length;
  // The key comes from the effective decisions, not the raw casillas, so a ticked box with no
  // absent rows does not alter it. It must match the keys that tendra uses.
  const decisiones = claveDecisiones(decisionesDe(previa, casillas));
  // Noun and verb are chosen together because the sentence places them apart: «1 fila … se
  // reemplaza», «4 filas … se reemplazan».
  const deVarias = reemplazadas === 1 ? ["fila", "se reemplaza"] : ["filas", "se reemplazan"];
  return (
    <div ref={caja} className="plano-resultado">
      <Bloque titulo="Vista previa" extra={<Insignias {...previa} />}>
        {[AVISO_PLANOS_SIN_VALIDAR, ...avisos].map(aviso => (
          <Aviso key={aviso}>{aviso}</Aviso>
        ))}
        {renombrado && (
          <p className="bloque-nota">
            Las filas de este plano citan «{identidad}» en «Plano / sustento», porque su nombre ya es el de
            otro plano de la planilla.
          </p>
        )}
        {reemplazadas > 0 && (
          <p className="bloque-nota">
            {reemplazadas} {deVarias[0]} de la importación anterior de estos mismos grupos y partidas{" "}
            {deVarias[1]} por las nuevas: al pasar de una fila por elemento a una por grupo (o al revés), o
            porque la misma pieza también se había importado desde el archivo revisado.
          </p>
        )}
        {renombradas > 0 && (
          <p className="bloque-nota">
            {textoConteo(renombradas, "fila sin cambio de medidas pasa", "filas sin cambio de medidas pasan")}{" "}
            a citar el archivo nuevo en «Plano / sustento».
          </p>
        )}
        {manuales.length > 0 && (
          <Opciones
            etiqueta={`Ya tienen metrado escrito a mano: ${manuales.map(textoManual).join(", ")}.`}
            valor={casillas.manuales}
            opciones={[
              ["agregar", "Sumarle lo del plano"],
              ["reemplazar", "Reemplazarlo por lo del plano"],
            ]}
            alElegir={elegido => marcar({ manuales: elegido })}
          />
        )}
        {corregidas > 0 && (
          <Opciones
            etiqueta={`${textoConteo(corregidas, "fila no coincide", "filas no coinciden")} con el plano; quizá se corrigió a mano:`}
            valor={casillas.corregidas}
            opciones={[
              ["planilla", "Conservar lo que dice la planilla"],
              ["plano", "Tomar lo que da el plano"],
            ]}
            alElegir={elegido => marcar({ corregidas: elegido })}
          />
        )}
        <TablaResumen columnas={porPartidaSegun(decisiones)} filas={porPartida} />
        {ausentes.length > 0 && (
          <div className="est-err plano-casilla">
            <label className="marca-casilla">
              <input
                type="checkbox"
                checked={casillas.quitarAusentes}
                onChange={evento => marcar({ quitarAusentes: evento.target.checked })}
              />
              Quitar de Metrados {textoConteo(resumen.ausentes, "fila importada", "filas importadas")} de este
              plano cuyo elemento ya no está o ya no tiene la medida
            </label>
            <details>
              <summary>Ver</summary>
              <ul>
                {ausentes.slice(0, MAX_AUSENTES).map(({ id, par, elem }) => (
                  <li key={id}>
                    {par} · {elem}
                  </li>
                ))}
              </ul>
            </details>
          </div>
        )}
        <div className="plano-previa">
          <TablaResumen columnas={COLUMNAS} filas={vistas} />
        </div>
        {resto > 0 && <p className="bloque-nota">… y {formatoNumero(resto, 0)} filas más.</p>}
      </Bloque>
    </div>
  );
}
