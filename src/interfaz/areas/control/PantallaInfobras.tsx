// Lo que se registra en INFOBRAS y en los Formatos 08-A y 12-B: avance mensual, plazos y problemática.
import { motivoSoloPublico } from "@marevia/shared/norma/regimen";
import { conMoneda } from "@marevia/shared/texto/moneda";
import { useMemo } from "react";
import type { Vistas } from "../../../respuestas";
import { COLUMNAS_GRILLA } from "../../columnas";
import { ALTO_FILAS } from "../../grilla/tipos";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import type { ColumnaLectura } from "../../kit/columnas-lectura";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { TablaResumen } from "../../kit/TablaResumen";
import { fechaCorta } from "../../nucleo/formato";
import { useRegimen } from "../../nucleo/permisos";
import { exportarPdf, invocarConAviso } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { BloqueGrilla } from "../../tabla/BloqueGrilla";
import { EsperaVista } from "../../tabla/EsperaVista";

/**
 * Gathers the monthly progress, the approved changes, the investment components and the problems
 * of the period, and offers them as PDF or Excel. The regime decides one flag that runs through
 * the whole screen: when the public duties don't apply, the exports are disabled, the deadline
 * columns disappear and the reason replaces the help note. The tables stay visible in both cases,
 * all fed from a single loaded view.
 */
const TITULO = "INFOBRAS y Formato 12-B";

/** Lo que sigue a la tabla queda cerca aunque la obra dure años. */
const ALTO_AVANCE = `min(320px, ${ALTO_FILAS})`;
/**
 * Campo names of the progress columns whose heading must carry the currency; the remaining columns
 * keep their title as it is.
 */
const EN_MONEDA: ReadonlySet<string> = new Set(["real", "financiero"]);

type DatosInfobras = Vistas["infobras"];
type Evento = DatosInfobras["eventos"][number];

const EVENTOS: readonly ColumnaLectura<Evento>[] = [
  { titulo: "Tipo", campo: "tipo" },
  { titulo: "Documento", campo: "cod" },
  { titulo: "Detalle", campo: "detalle" },
  { titulo: "Aprobación", campo: "fecha", formato: "fecha" },
  { titulo: "INFOBRAS hasta", campo: "limite", formato: "fecha" },
  { titulo: "Registrado", campo: "fInfobras", formato: "fecha" },
  { titulo: "Formato 08‑A", campo: "f08a", formato: "fecha" },
  {
    titulo: "Aviso",
    // With no earlier progress the cell returns the empty value itself, so no warning text is
    // built.
    celda: ({ avanceAntes }) => avanceAntes && `Avance del ${fechaCorta(avanceAntes)} antes del 08-A`,
  },
];

/**
 * Coordinates are compared with null rather than tested for truth, because 0 is a valid latitude
 * or longitude. If either one is null the pair becomes a single dash. The two codes use ||, so an
 * empty text also shows as a dash.
 */
function notaDe({ cui, infobras, latitud, longitud }: DatosInfobras["datos"]): string {
  const coordenadas = latitud !== null && longitud !== null ? `${latitud}, ${longitud}` : "—";
  return `La entidad o su unidad ejecutora registran INFOBRAS (avance mensual hasta el último día hábil del mes siguiente; modificaciones, recepción y liquidación en 10 días hábiles; Directiva 005-2023-CG/GMPL) y los Formatos 08-A (la modificación, antes de ejecutarse) y 12-B (avance mensual en los 10 primeros días hábiles del mes siguiente) de Invierte.pe. Marevia prepara los datos y sus plazos; los formatos de carga no se verificaron. CUI ${cui || "—"} · INFOBRAS ${infobras || "—"} · coordenadas ${coordenadas} (en Proyecto).`;
}

/**
 * The message is built from the reply, since the path of the saved file is known only once the
 * export has answered.
 */
const exportarLibro = () => invocarConAviso("infobras:exportar", {}, ({ ruta }) => `Excel guardado: ${ruta}`);

/** En una obra privada esos plazos no corren. */
const ES_PLAZO: ReadonlySet<unknown> = new Set(["limInfobras", "limF12b", "limite"]);
/**
 * Serves both the grid columns and the read-only ones, which is why campo is optional and unknown.
 * A column drawn by a cell function has no campo, so it is never filtered out: in EVENTOS,
 * "INFOBRAS hasta" goes and "Aviso" stays. When deadlines apply, the same array comes back
 * uncopied.
 */
const sinPlazos = <C extends { readonly campo?: unknown }>(columnas: readonly C[], aplican: boolean) =>
  aplican ? columnas : columnas.filter(({ campo }) => !ES_PLAZO.has(campo));

/**
 * conPlazos arrives from the screen instead of being worked out here, so this grid and the events
 * table hide their deadlines by the same decision.
 */
interface PropsAvance {
  datos: DatosInfobras;
  conPlazos: boolean;
}

function AvanceMensual({ datos: { avance, _cab }, conPlazos }: PropsAvance) {
  // Deadlines are filtered first, then each remaining column is copied, which leaves the shared
  // COLUMNAS_GRILLA untouched. Outside the money columns, crecer is overwritten: true for f_12b
  // and false for the others. Memoized so that the grid gets a new column array only when the
  // header or the regime flag changes.
  const columnas = useMemo(
    () =>
      sinPlazos(COLUMNAS_GRILLA.infobras_avance, conPlazos).map(columna =>
        EN_MONEDA.has(columna.campo)
          ? { ...columna, titulo: conMoneda(columna.titulo, _cab) }
          : { ...columna, crecer: columna.campo === "f_12b" },
      ),
    [_cab, conPlazos],
  );
  // Adapts each month to the grid: period 3 gets the id "ve:3", and the two dates are repeated
  // under names with underscores, as in the f_12b column handled above. The original fields stay
  // in the row through the spread.
  const filas = useMemo(
    () => avance.map(mes => ({ ...mes, id: `ve:${mes.per}`, f_infobras: mes.fInfobras, f_12b: mes.f12b })),
    [avance],
  );
  // Edits are keyed by period alone, so claveDe returns per and not the id made for the grid.
  return (
    <BloqueGrilla
      titulo="Avance mensual: programado del expediente, actualizado, real y financiero (acumulados)"
      id="infobras-avance"
      tabla="val_estado"
      columnas={columnas}
      filas={filas}
      claveDe={({ per }) => ({ per })}
      etiqueta="INFOBRAS: registro"
      altura={ALTO_AVANCE}
      vacio="Complete la fecha de inicio y el plazo en Proyecto."
    />
  );
}

export function PantallaInfobras() {
  const { datos, error, recargar } = useVista("infobras");
  useCabeceraVista(datos);
  // The regime hook must run before the early return below, so that the hooks keep the same order
  // while loading and afterwards. An empty reason means the public duties apply.
  const motivo = motivoSoloPublico(useRegimen(), "infobras");
  if (!datos) return <EsperaVista titulo={TITULO} error={error} recargar={recargar} regla />;
  const aplica = motivo === "";
  // Spread over the four export buttons so they are disabled together and explain why in their
  // tooltip. The || undefined drops the title attribute when there is no reason to show.
  const salida = { disabled: !aplica, title: motivo || undefined };
  return (
    <>
      <CabeceraPantalla titulo={TITULO} regla>
        <Boton id="btn-pdf-infobras" icono="pdf" {...salida} onClick={() => exportarPdf("infobras")}>
          Ficha INFOBRAS del mes
        </Boton>
        <Boton id="btn-pdf-12b" icono="pdf" {...salida} onClick={() => exportarPdf("f12b")}>
          Formato 12-B
        </Boton>
        <Boton id="btn-pdf-08a" icono="pdf" {...salida} onClick={() => exportarPdf("f08a")}>
          Formato 08-A
        </Boton>
        <Boton id="btn-xlsx-infobras" icono="xlsx" {...salida} onClick={exportarLibro}>
          Excel
        </Boton>
        {aplica && <BotonMostrarAyuda />}
      </CabeceraPantalla>
      {aplica ? <NotaAyuda>{notaDe(datos.datos)}</NotaAyuda> : <p className="bloque-nota">{motivo}</p>}
      <AvanceMensual datos={datos} conPlazos={aplica} />
      {datos.notaAcumulado && <p className="bloque-nota">{datos.notaAcumulado}</p>}
      <Bloque titulo="Modificaciones y ampliaciones aprobadas (registre las fechas en Modificaciones y en Ampliaciones de plazo)">
        <TablaResumen
          columnas={sinPlazos(EVENTOS, aplica)}
          filas={datos.eventos}
          vacio="Sin modificaciones ni ampliaciones aprobadas."
        />
      </Bloque>
      <BloqueGrilla
        titulo="Componentes de la inversión"
        tabla="inv_componentes"
        filas={datos.componentes}
        filaNueva
        vacio="Sin componentes. Anote el monto de la obra, de la supervisión y de los demás."
      />
      <BloqueGrilla
        titulo="Problemática del período (Formato 12-B e INFOBRAS)"
        tabla="problematica"
        filas={datos.problematica}
        filaNueva
        vacio="Sin problemas registrados. Anote el del período con la acción que lo resuelve."
      />
    </>
  );
}
