// La curva S y el calendario de valorizaciones, con los montos que se escriben a mano en cada período.
import { decimalesKDelPeriodo } from "@marevia/shared/indices/ka";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { useMemo, useState } from "react";
import { ALTO_FILAS, type FilaGrilla } from "../../grilla/tipos";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { useEstado } from "../../nucleo/estado";
import { montoOTexto, unirPuntos } from "../../nucleo/formato";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { GrillaTabla } from "../../tabla/BloqueGrilla";
import { EsperaVista } from "../../tabla/EsperaVista";
import { formatoK } from "../../textos/k";
import { AccesosPlan } from "../gestion/cronograma/AccesosPlan";
import { CurvaSemanalObra } from "../gestion/curva/CurvaSemanal";
import { CurvaSInteractiva } from "../inicio/panel/CurvaSInteractiva";
import {
  columnasCalendario,
  type DatosCalendario,
  type FilaPeriodo,
  filasCalendario,
} from "./calendario/columnas";
import "./calendario/calendario.css";

const TITULO = "Curva S y calendario";

/**
 * `combinada` shows the curve in compact form above the table; the other two show one of them
 * alone.
 */
type Modo = "curva" | "combinada" | "tabla";

/**
 * Builds the help from pairs of condition and sentence, so the order of the list is the order of
 * the text. The conditions exclude each other where needed: with `amort` in Manual the general
 * sentence appears and the one for materials does not.
 */
function notaDe({ amort, amortMat, amortAv, ingAv, ingRet }: DatosCalendario): string {
  const frases: readonly (readonly [unknown, string])[] = [
    [
      true,
      "Un período = un mes calendario (el primero empieza en la fecha de inicio y el último termina en la fecha de término). Los cerrados muestran los importes conservados en Cierres; los abiertos hasta el período de corte se calculan con los avances aprobados. Columnas de entrada: amortización manual y regularización del reajuste (índices definitivos). Al final, la regularización sugerida de cada período cerrado con los índices vigentes de Reajuste.",
    ],
    [amort === "Manual", "Amortización en modo Manual: escriba los montos de cada período."],
    [
      amortMat === "Manual" && amort !== "Manual",
      "Adelanto para materiales en modo Manual: escriba su amortización de cada período.",
    ],
    [
      ingAv && amortAv === "Manual",
      "Adelanto por avance en modo Manual: escriba su amortización de cada período en «Amort. adel. por avance (ingreso)».",
    ],
    [
      ingAv && amortAv !== "Manual",
      "Adelanto por avance: un monto escrito en «Amort. adel. por avance (ingreso)» o en su deducción reemplaza el cálculo de ese período.",
    ],
    [
      ingRet,
      "Retención por atraso: «Ajuste de retención por atraso (ingreso)» se suma a la retención calculada (negativo = devuelve) y se mantiene en los períodos siguientes; registre su documento.",
    ],
    [true, "En los períodos cerrados se conserva lo aplicado al cerrar: sus montos no se editan."],
  ];
  // A sentence whose condition is falsy becomes an empty array, which `flatMap` removes, so no
  // double spaces are left by the join.
  return frases.flatMap(([aplica, frase]) => (aplica ? frase : [])).join(" ");
}

/**
 * Takes `inei` first and returns the function the grid calls with a row, because the decimals of K
 * depend on both that setting and the period.
 */
const contextoDe = (inei: boolean) => (fila: FilaGrilla) => {
  const { per, mes, estado, cde, v, k, neto } = fila;
  return `${unirPuntos(`Período ${per}`, mes, estado)} — ${unirPuntos(
    `CD valorizado ${montoOTexto(cde)}`,
    `Valorización ${montoOTexto(v)}`,
    `K ${formatoK(k, decimalesKDelPeriodo(fila as Partial<FilaPeriodo>, inei))}`,
    `Neto ${montoOTexto(neto)}`,
  )}`;
};

/**
 * Rows are identified by their period number, the key that goes with an edited amount.
 */
const porPeriodo = ({ per }: FilaGrilla) => ({ per });

/**
 * `suelta` means the table is alone on the screen, without the curve above it.
 */
interface PropsTabla {
  datos: DatosCalendario;
  filas: ReturnType<typeof filasCalendario>;
  suelta: boolean;
}

/**
 * `corte` does two things here: it marks its row and names the one to reveal. When it is null no
 * row is revealed. Alone on the screen the table gets no fixed height; under the curve it is held
 * to `ALTO_FILAS`.
 */
function TablaCalendario({ datos, filas, suelta }: PropsTabla) {
  const { corte, inei } = datos._cab;
  // Keeps the same columns until the data or the rows change, so switching the layout does not
  // rebuild them.
  const columnas = useMemo(() => columnasCalendario(datos, filas), [datos, filas]);
  return (
    <GrillaTabla
      tabla="calendario_manual"
      columnas={columnas}
      filas={filas}
      claveDe={porPeriodo}
      etiqueta="Calendario: montos manuales"
      claseFila={({ per }) => (per === corte ? "cal-corte" : undefined)}
      contexto={contextoDe(inei)}
      revelarFila={corte === null ? null : `per-${corte}`}
      altura={suelta ? undefined : ALTO_FILAS}
    />
  );
}

/**
 * The order matters: `Curva` picks the weekly scale by its index 1, both for the initial choice
 * and to decide which chart to draw.
 */
const ESCALAS = [
  {
    rotulo: "Curva S mensual · Valorizaciones (Contrato)",
    explicacion:
      "Compara por mes la programación valorizada (CAOV) con los avances aprobados y los costos reales.",
  },
  {
    rotulo: "Curva S semanal · Control de campo (SEM 01…N)",
    explicacion:
      "Compara por semana el cronograma operativo (Gantt) con los partes diarios y los avances registrados.",
  },
] as const;

/**
 * Names of blocks that live in the weekly curve. A link to one of them must open that scale, or
 * the block would not be on the screen.
 */
const DE_LA_SEMANAL = /^(Curva S semanal|Impacto ponderado)/;

/**
 * The chosen scale lives here, while the layout comes from the parent through `compacta`.
 */
function Curva({ datos, compacta }: { datos: DatosCalendario; compacta: boolean }) {
  const pedida = useEstado(e => e.params.bloque);
  // The requested block only counts on mount. With none requested, `String` gives "undefined",
  // which does not match, and the monthly scale opens. A later request takes effect because the
  // parent uses the block as key and mounts this again.
  const [escala, fijarEscala] = useState<(typeof ESCALAS)[number]>(
    ESCALAS[DE_LA_SEMANAL.test(String(pedida)) ? 1 : 0],
  );
  // Scales are compared by identity, which works because the state holds the very objects of
  // `ESCALAS`. The monthly chart has a key by size: going from compact to full mounts it anew, so
  // `tablaInicial` is applied again.
  return (
    <section className="cal-curva">
      <div className="cal-escala">
        <fieldset className="segmentos" aria-label="Escala de la curva">
          {ESCALAS.map(opcion => (
            <Boton
              key={opcion.rotulo}
              chico
              presionado={opcion === escala}
              title={opcion.explicacion}
              onClick={() => fijarEscala(opcion)}
            >
              {opcion.rotulo}
            </Boton>
          ))}
        </fieldset>
        <span>{escala.explicacion}</span>
      </div>
      {escala === ESCALAS[1] ? (
        <CurvaSemanalObra />
      ) : (
        <CurvaSInteractiva
          key={compacta ? "compacta" : "entera"}
          id="calendario-curva"
          filas={datos.calendarioCurva}
          corte={datos._cab.corte ?? 0}
          simboloMoneda={simboloMoneda(datos._cab)}
          cdVigente={datos.cdVigente}
          planes={datos.planes}
          nota={datos.notaCurva}
          compacto={compacta}
          tablaInicial={!compacta}
        />
      )}
    </section>
  );
}

/**
 * Joins the view's data, the layout mode and the exports. The rows are computed once here and
 * serve both the table and the search for the cut-off period.
 */
export function PantallaCalendario() {
  const { datos, error, recargar } = useVista("calendario");
  const cabecera = useCabeceraVista(datos);
  const soloCurva = useEstado(e => e.params.vista === "curva");
  // Without a block this is the text "undefined", a stable key, so `Curva` is not mounted again on
  // each render.
  const bloque = useEstado(e => String(e.params.bloque));
  // The parameter only decides the first layout; after that the two buttons change it.
  const [modo, fijarModo] = useState<Modo>(soloCurva ? "curva" : "combinada");
  // Accepts missing data because the hook has to run before the early return below.
  const filas = useMemo(() => (datos ? filasCalendario(datos) : []), [datos]);
  if (!datos || !cabecera) return <EsperaVista titulo={TITULO} error={error} recargar={recargar} regla />;
  // Undefined when there is no row for the cut-off, and then the sentence about the closed month
  // is not written.
  const alCorte = filas.find(({ per }) => per === cabecera.corte);
  // Needed only if the cut-off month is closed: the screen shows the project as it is today and
  // the exports show what was there at closing. Otherwise it is false or undefined and the filter
  // below drops it.
  const deHoy =
    alCorte?.estado === "Cerrado" &&
    `Todos los meses de la obra de hoy; el PDF y el Excel llevan lo que había al cerrar ${alCorte.mes}.`;
  const nota = [deHoy, datos.notaAcumulado].filter(Boolean).join(" ");
  // Each button switches its own layout on, and back to the table alone when it is already on:
  // from `combinada` the first leads to `curva` and the second to `tabla`. The joined note appears
  // only with the table alone.
  return (
    <>
      <CabeceraPantalla titulo={TITULO} regla>
        <AccesosPlan />
        <Boton onClick={() => fijarModo(modo === "curva" ? "tabla" : "curva")}>
          {modo === "curva" ? "Ver tabla" : "Ver curva S"}
        </Boton>
        <Boton onClick={() => fijarModo(modo === "combinada" ? "tabla" : "combinada")}>
          {modo === "combinada" ? "Solo tabla" : "Curva S + tabla"}
        </Boton>
        <SeparadorCabecera />
        <Boton icono="xlsx" onClick={() => exportarXlsx("calendario")}>
          Excel
        </Boton>
        <Boton icono="pdf" onClick={() => exportarPdf("calendario")}>
          PDF
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{notaDe(datos)}</NotaAyuda>
      {modo === "tabla" && nota && <p className="bloque-nota">{nota}</p>}
      {modo !== "tabla" && <Curva key={bloque} datos={datos} compacta={modo === "combinada"} />}
      {modo !== "curva" && <TablaCalendario datos={datos} filas={filas} suelta={modo === "tabla"} />}
    </>
  );
}
