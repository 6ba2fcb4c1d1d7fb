// La programación valorizada, la curva S y las compras de materiales que se proponen según el cronograma.
import { esAcelerado } from "@marevia/shared/cierres/versiones-programa";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { AJUSTE_REPROGRAMADO } from "@marevia/shared/valorizacion/titulos-periodo";
import { useEffect, useMemo, useRef, useState } from "react";
import type { Respuestas } from "../../../../respuestas";
import { Boton } from "../../../kit/Boton";
import { CampoCifra } from "../../../kit/CampoCifra";
import { Grafico } from "../../../kit/Grafico";
import { Modal } from "../../../kit/Modal";
import { Pestanas } from "../../../kit/Pestanas";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { useEstado } from "../../../nucleo/estado";
import {
  conSigno,
  fechaCorta,
  formatoNumero,
  numeroOGuion,
  textoConteo,
  unirPuntos,
} from "../../../nucleo/formato";
import { invocar } from "../../../nucleo/puente";
import { useVista } from "../../../nucleo/vistas";
import { AvisoActualizacionPrograma, exigeActualizar } from "../../contrato/programa/AvisoActualizacion";
import { avisarArchivo } from "../archivo";
import { usePedido } from "../pedido";
import { Alerta } from "./CampoPlan";
import { formatoCantidadMaterial } from "./materiales";

/**
 * Asks the program for a planning proposal and shows it as a cumulative curve, a table of periods
 * and a list of material purchases, to be exported or applied. The modal holds one proposal in
 * state and derives the period and purchase rows from it, which the tabs then draw. Generating,
 * exporting and applying go through the same request helper, so they share one busy flag and one
 * error text. Exporting and applying send back only the token of the proposal on screen. Applying
 * takes two steps: a first button opens the confirmation, and a second one sends the request.
 */
type Propuesta = Respuestas["plan:proponer"];
/**
 * The added id is the text of per, filled in when the component prepares the table rows.
 */
type Periodo = Propuesta["periodos"][number] & { readonly id: string };
/**
 * Here id is the position in the list, so it identifies a purchase only within one proposal.
 * vencido is worked out against the day on site and does not come in the reply.
 */
type Compra = Propuesta["adquisiciones"][number] & { readonly id: string; readonly vencido: boolean };

/**
 * Proposed minus current, with its sign: 1200 against 1000 passes 200 to conSigno. A zero on
 * either side is still a number and is subtracted; the dash appears only when one of the two
 * amounts is not a number.
 */
const diferencia = ({ propuesto, anterior }: Periodo): string =>
  typeof propuesto === "number" && typeof anterior === "number" ? conSigno(propuesto - anterior) : "—";

/**
 * Kept apart from the other columns because columnasPeriodo includes it only when some period has
 * something to show in it.
 */
const AJUSTE: ColumnaTramos<Periodo> = {
  titulo: "Ajuste del acumulado",
  ayuda: AJUSTE_REPROGRAMADO,
  ancho: 146,
  num: true,
  celda: p => numeroOGuion(p.ajuste),
};

/**
 * The columns depend on the data: one period with an ajuste other than 0 adds the adjustment
 * column for the whole table, and with all of them at 0 it is left out. It sits just before the
 * accumulated amount that it helps to explain.
 */
const columnasPeriodo = (periodos: readonly Periodo[]): readonly ColumnaTramos<Periodo>[] => [
  { titulo: "Período", campo: "mes", ancho: 80, crecer: true },
  { titulo: "Vigente", ancho: 100, num: true, celda: p => numeroOGuion(p.anterior) },
  { titulo: "Propuesta", ancho: 100, num: true, celda: p => numeroOGuion(p.propuesto) },
  { titulo: "Diferencia", ancho: 100, num: true, celda: diferencia },
  ...(periodos.some(({ ajuste }) => ajuste !== 0) ? [AJUSTE] : []),
  { titulo: "Acumulado propuesto", ancho: 150, num: true, celda: p => numeroOGuion(p.acumulado) },
  { titulo: "Estado", ancho: 140, celda: p => (p.cerrado ? "Cerrado · protegido" : "Revisable") },
];

/**
 * These columns do not depend on the proposal, so one constant list serves every render.
 */
const COMPRAS: readonly ColumnaTramos<Compra>[] = [
  { titulo: "Actividad", campo: "actividad", ancho: 80 },
  {
    titulo: "Material",
    ancho: 200,
    crecer: true,
    celda: c => unirPuntos(c.recurso, c.descripcion),
  },
  { titulo: "Unidad", campo: "unidad", ancho: 76 },
  {
    titulo: "Cantidad",
    ancho: 100,
    num: true,
    // The cell shows the quantity formatted for its unit, while the title keeps the number as
    // received, so the unformatted figure can still be read on hover.
    celda: c => <span title={String(c.cantidad)}>{formatoCantidadMaterial(c.cantidad, c.unidad)}</span>,
  },
  { titulo: "Necesario", campo: "necesario", formato: "fecha", ancho: 104 },
  {
    titulo: "Solicitar a más tardar",
    ancho: 180,
    // An overdue request is marked with the word as well as the style, so it can be told without
    // seeing the colour.
    celda: c => (
      <span className={c.vencido ? "est-err" : undefined}>
        {fechaCorta(c.solicitar)}
        {c.vencido && " · vencido"}
      </span>
    ),
  },
];

/**
 * Each text is at once the tab's id, its title and the value kept in state. The panels are chosen
 * by position (0 curve, 1 periods, 2 purchases), so changing the order here without changing those
 * comparisons would put a panel under the wrong title.
 */
const PESTANAS = [
  "Curva S propuesta",
  "Programación valorizada propuesta",
  "Adquisición de materiales",
] as const;

function CurvaPropuesta({ periodos, simbolo }: { periodos: readonly Periodo[]; simbolo: string }) {
  // Every series walks the same periods in the same order as the categories, which keeps each
  // value over its month. Only the current plan's line is dashed, which sets it apart from the
  // proposal without relying on colour.
  const serie = (nombre: string, campo: "anteriorAcumulado" | "acumulado" | "real", color: string) => ({
    nombre,
    valores: periodos.map(p => p[campo]),
    color,
    estilo: "linea",
    punteada: campo === "anteriorAcumulado",
  });
  // The note under the chart names the colours of the three series in words, so a change to a
  // series colour has to be carried to that text too.
  return (
    <>
      <Grafico
        id="curva-propuesta"
        tipo="linea"
        unidad={simbolo}
        altura={300}
        datos={{
          titulo: "Costo directo acumulado",
          categorias: periodos.map(({ mes }) => mes),
          series: [
            serie("Propuesta", "acumulado", "--g-ejecutado"),
            serie("Vigente", "anteriorAcumulado", "--tx-3"),
            serie("Valorizado al corte", "real", "--rev"),
          ],
        }}
      />
      <p className="crono-nota">
        Verde: propuesta · Gris: vigente · Ámbar: valorizado al corte. Importes de costo directo. La curva
        compara importes acumulados. El avance físico y el porcentaje de duración se analizan por separado.
      </p>
    </>
  );
}

/**
 * The quantities shown are gross needs, as the note warns; the empty text covers a proposal whose
 * activities ask for no materials.
 */
const Compras = ({ compras }: { compras: readonly Compra[] }) => (
  <>
    <p className="crono-nota">
      Necesidad bruta calculada del APU y del alcance operativo. No descuenta stock, reservas, pedidos ni lo
      ya ejecutado en actividades iniciadas. Las bolsas y unidades se redondean hacia arriba. Revise
      disponibilidad y plazo real del proveedor antes de solicitar.
    </p>
    <TablaTramos
      rotulo="Adquisición de materiales"
      columnas={COMPRAS}
      filas={compras}
      vacio={<p className="crono-nota">Las actividades no piden materiales.</p>}
    />
  </>
);

/**
 * Blocking observations and review notes share one layout but not one effect: only bloqueos
 * disables the apply button in the modal's footer.
 */
function Observaciones({ propuesta: { bloqueos, avisos } }: { propuesta: Propuesta }) {
  // abierta marks the blocking list: it starts unfolded and its heading takes the error style,
  // while the notes start folded.
  const listas = [
    {
      textos: bloqueos,
      abierta: true,
      titulo: textoConteo(
        bloqueos.length,
        "observación que impide aplicar",
        "observaciones que impiden aplicar",
      ),
    },
    {
      textos: avisos,
      abierta: false,
      titulo: textoConteo(avisos.length, "nota de revisión", "notas de revisión"),
    },
  ];
  // An empty list draws nothing, so no heading with a count of zero appears. Each text is also its
  // own key and is expected to be distinct within its list.
  return listas.map(
    ({ textos, abierta, titulo }) =>
      textos.length > 0 && (
        <details key={titulo} className="crono-observaciones" open={abierta}>
          <summary className={abierta ? "est-err" : undefined}>{titulo}</summary>
          <ul>
            {textos.map(texto => (
              <li key={texto}>{texto}</li>
            ))}
          </ul>
        </details>
      ),
  );
}

interface PropsPropuestas {
  /**
   * Holds back applying and confirming only; a proposal can still be generated and exported while
   * this is false.
   */
  libre: boolean;
  /** El día en la obra. */
  hoy: string;
  cerrar: () => void;
}

export function PropuestasPlan({ libre, hoy, cerrar }: PropsPropuestas) {
  // An obra without a currency falls back to PEN, which only affects the symbol passed to the
  // chart.
  const moneda = useEstado(({ obra }) => obra.moneda) ?? "PEN";
  // Text is accepted besides numbers because the field can hold a figure that is not finished; it
  // becomes a number when the request is sent.
  const [anticipacion, fijarAnticipacion] = useState<number | string>(7);
  const [propuesta, fijarPropuesta] = useState<Propuesta | null>(null);
  const [pestana, fijarPestana] = useState<(typeof PESTANAS)[number]>(PESTANAS[0]);
  // Switches the footer between export and apply, and cancel and confirm, and shows the
  // replacement section.
  const [confirmando, confirmar] = useState(false);
  const { ocupado, error, pedir: intentar } = usePedido();
  const [informe, informar] = useState("");

  // Clears the last success message before each request, so that it does not stay next to the
  // error or the result of a later one.
  const pedir = (hacer: () => Promise<void>) => {
    informar("");
    return intentar(hacer);
  };
  // Closes any open confirmation first, because it referred to the proposal about to be replaced.
  // The earlier proposal stays on screen until the new one arrives, and also if the request fails,
  // since the state is set only after the wait.
  const generar = () =>
    pedir(async () => {
      confirmar(false);
      // An emptied field is sent as 0 days, which is what Number gives for an empty text.
      fijarPropuesta(await invocar("plan:proponer", { anticipacion: Number(anticipacion) }));
    });
  const exportar = ({ token }: Propuesta) =>
    pedir(async () => {
      // A reply without a result produces no notice, so the path is read only when there is one.
      const hecho = await invocar("plan:exportarPropuesta", { token });
      if (hecho) avisarArchivo(`Propuesta exportada: ${hecho.ruta}`, hecho.ruta);
    });
  // The order matters: the state changes only after the program has accepted the token. If it
  // refuses, the confirmation and the proposal stay in place and no success message is written.
  const aplicar = ({ token }: Propuesta) =>
    pedir(async () => {
      await invocar("plan:aplicarPropuesta", { token });
      confirmar(false);
      // Once applied, the proposal is dropped along with its footer and tabs, so the same token
      // cannot be sent again from here; another one has to be generated.
      fijarPropuesta(null);
      informar("Programación valorizada aplicada.");
    });

  const { datos: programa } = useVista("programa");
  // While the program view has not loaded, this is false. If an update then proves necessary it
  // turns true, which disables the apply button and makes the effect below ask for a new proposal.
  const sinActualizar = programa !== null && exigeActualizar(programa);
  // The current version that is not an accelerated one. It is used only to tell the user, in the
  // confirmation, that this version is kept.
  const aprobada = programa?.versiones.find(version => version.vigente && !esAcelerado(version));
  // Keeping the function in a ref lets the effect run on opening and when sinActualizar changes,
  // rather than on each render, where generar is a new function every time.
  const alAbrir = useRef(generar);
  // Empezada la actualización, la propuesta de antes ya no vale.
  // biome-ignore lint/correctness/useExhaustiveDependencies: también al cambiar si hace falta.
  useEffect(() => void alAbrir.current(), [sinActualizar]);

  // Without a proposal the list is empty, so the columns and rows below can be computed in any
  // state.
  const periodos = useMemo(
    () => propuesta?.periodos.map(p => ({ ...p, id: String(p.per) })) ?? [],
    [propuesta],
  );
  const columnas = useMemo(() => columnasPeriodo(periodos), [periodos]);
  // The dates are compared as text, which needs year-month-day order. The comparison is strict: a
  // purchase to be requested on hoy itself is not yet overdue, one of the day before is.
  const compras = useMemo(
    () => propuesta?.adquisiciones.map((a, i) => ({ ...a, id: String(i), vencido: a.solicitar < hoy })) ?? [],
    [propuesta, hoy],
  );
  // With no proposal there is no footer. Otherwise the first button only opens the confirmation,
  // and its tooltip gives the reason it is disabled: the pending update first, then the first
  // blocking observation.
  return (
    <Modal
      titulo="Propuestas de planificación"
      cerrarRotulo="Cerrar propuestas"
      className="crono-ventana"
      alCerrar={cerrar}
      pie={
        propuesta &&
        (confirmando ? (
          <>
            <Boton onClick={() => confirmar(false)}>Cancelar</Boton>
            <Boton variante="primario" disabled={!libre || ocupado} onClick={() => aplicar(propuesta)}>
              Confirmar programación valorizada
            </Boton>
          </>
        ) : (
          <>
            <Boton icono="xlsx" disabled={ocupado} onClick={() => exportar(propuesta)}>
              Exportar propuesta a Excel
            </Boton>
            <Boton
              variante="primario"
              disabled={!libre || ocupado || sinActualizar || propuesta.bloqueos.length > 0}
              title={sinActualizar ? "Pulse antes «Actualizar programa»." : propuesta.bloqueos[0]}
              onClick={() => confirmar(true)}
            >
              Aplicar programación valorizada…
            </Boton>
          </>
        ))
      }
    >
      <p className="dlg-explicacion">
        Revise la programación valorizada, la curva S y la adquisición de materiales antes de utilizarlas.
        Generar una propuesta conserva los registros de la obra.
      </p>
      {programa && <AvisoActualizacionPrograma datos={programa} />}
      <div className="crono-generar">
        <label htmlFor="crono-anticipacion">Plazo de suministro de referencia (días calendario)</label>
        <CampoCifra id="crono-anticipacion" valor={anticipacion} alCambiar={fijarAnticipacion} />
        <Boton disabled={ocupado} onClick={generar}>
          Generar propuesta
        </Boton>
      </div>
      <Alerta texto={error} />
      {informe && (
        <p className="crono-informe" role="status">
          {informe}
        </p>
      )}
      {ocupado && !propuesta && (
        <p className="crono-nota" role="status">
          Generando la propuesta…
        </p>
      )}
      {propuesta && confirmando && (
        <section className="crono-reemplazo" aria-label="Confirmación de reemplazo">
          <strong>Confirmación de reemplazo</strong>
          <p>
            Se reemplazarán los tramos revisables del programa por {propuesta.programa.length} filas de la
            propuesta. Solo se permite aplicar cuando el programa concilia con los cierres y con el acumulado
            final. No se agregan tramos a períodos cerrados ni se borran tramos en borrador o sin vínculo. La
            operación puede deshacerse desde Programación valorizada. No se generan compras ni movimientos de
            almacén.
          </p>
          {aprobada && (
            <p>
              El programa aprobado ({aprobada.cod}) queda en Versiones del programa. El de la propuesta se
              guarda y se aprueba después como otra versión.
            </p>
          )}
        </section>
      )}
      {propuesta && (
        <>
          <p>
            Origen: versión {propuesta.revision} de la planificación · {fechaCorta(propuesta.fecha)}. CD
            contractual: <strong>{formatoNumero(propuesta.totalContrato)}</strong> · CD propuesto:{" "}
            <strong>{formatoNumero(propuesta.totalPrograma)}</strong>.
          </p>
          <p className="crono-nota">{propuesta.fuente}</p>
          <Observaciones propuesta={propuesta} />
          <Pestanas
            className="pestanas crono-pestanas"
            rotulo="Propuesta"
            pestanas={PESTANAS.map(titulo => ({ id: titulo, titulo }))}
            actual={pestana}
            alElegir={fijarPestana}
          />
          {pestana === PESTANAS[0] && (
            <CurvaPropuesta periodos={periodos} simbolo={simboloMoneda({ moneda })} />
          )}
          {pestana === PESTANAS[1] && (
            <TablaTramos rotulo={PESTANAS[1]} columnas={columnas} filas={periodos} />
          )}
          {pestana === PESTANAS[2] && <Compras compras={compras} />}
        </>
      )}
    </Modal>
  );
}
