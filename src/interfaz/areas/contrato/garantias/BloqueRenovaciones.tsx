// Las renovaciones y los aumentos de las garantías, y la retención que hace de garantía.
import { EXIGIDA_CON_REDUCCIONES } from "@marevia/shared/catalogo/rotulos";
import { COLUMNAS_GRILLA } from "../../../columnas";
import { columnaSimple } from "../../../columnas/base";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { Insignia } from "../../../kit/Insignia";
import { TablaResumen } from "../../../kit/TablaResumen";
import { fechaCorta, numeroOGuion } from "../../../nucleo/formato";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import type { DatosGarantias } from "./BloqueOferta";

type Aumento = DatosGarantias["aumentos"][number];

/** Una renovación incompleta no cuenta: tiene que verse. */
const RENOVACIONES = [
  ...COLUMNAS_GRILLA.garantia_renov,
  columnaSimple("est", "Estado del control", "estado", 26),
];

/**
 * One row per contract increase that calls for a larger guarantee. Deadline and status use cell
 * functions because they are not plain fields: the first joins the limit date, the working days
 * and the citation.
 */
const AUMENTOS: readonly ColumnaLectura<Aumento>[] = [
  { titulo: "Documento", campo: "doc" },
  { titulo: "Aprobado", campo: "fecha", formato: "fecha" },
  { titulo: "Aumento del contrato", campo: "aumento", formato: "num" },
  { titulo: "Aumento de la garantía (10 %)", campo: "garantia", formato: "num" },
  { titulo: "Garantía exigida", campo: "exigido", formato: "num" },
  { titulo: "Plazo", celda: a => `${fechaCorta(a.limite)} (${a.dias} días hábiles; ${a.cita})` },
  {
    titulo: "Estado",
    // A yes or no value turned into both a text and a colour, which must change together.
    celda: a => (
      <Insignia texto={a.cumplido ? "Cubierto" : "Pendiente"} clase={a.cumplido ? "est-ok" : "est-rev"} />
    ),
  },
];

/**
 * Writes the retention as a sentence. With np 10, mitad 5 and enTodosLosPagos false it reads "en
 * la primera mitad de 10 valorizaciones (5 cuotas; …)". Unknown counts show a dash, but a 0 is
 * kept because only null and undefined are replaced.
 */
function Retencion({ retencion }: { retencion: DatosGarantias["retencion"] }) {
  const { aplica, garantia, np, mitad, cuota, retenido, porRetener, devuelto, saldo, enTodosLosPagos } =
    retencion;
  if (!aplica) return null;
  const reparto = enTodosLosPagos ? "en todas las" : "en la primera mitad de";
  return (
    <p className="bloque-nota">
      Retención como garantía: {numeroOGuion(garantia)} {reparto} {np ?? "—"} valorizaciones ({mitad ?? "—"}{" "}
      cuotas; la siguiente, de {numeroOGuion(cuota)}; se recalcula si cambia el plazo). Retenido{" "}
      {numeroOGuion(retenido)} · por retener {numeroOGuion(porRetener)} · devuelto {numeroOGuion(devuelto)} ·
      saldo {numeroOGuion(saldo)}.
    </p>
  );
}

/**
 * Passes its columns explicitly, since it adds the control status to those of the catalogue. The
 * increases and their footnote appear together, only when there are some; the retention is always
 * mounted and decides by itself whether to write anything.
 */
export const BloqueRenovaciones = ({ datos }: { datos: DatosGarantias }) => (
  <BloqueGrilla
    titulo="Renovaciones de garantías"
    ayuda="Cada renovación con el N° de la garantía que renueva: la última da su monto y su vencimiento vigentes. La garantía de fiel cumplimiento se aumenta en proporción a cada modificación que sube el monto, dentro del plazo de la norma; es requisito para el pago."
    tabla="garantia_renov"
    permiso="garantias"
    columnas={RENOVACIONES}
    filas={datos.renovaciones}
    filaNueva
    vacio="Sin renovaciones. Anote cada una con el N° de la garantía que renueva."
  >
    {datos.aumentos.length > 0 && (
      <>
        <TablaResumen columnas={AUMENTOS} filas={datos.aumentos} />
        <p className="bloque-nota">{EXIGIDA_CON_REDUCCIONES}</p>
      </>
    )}
    <Retencion retencion={datos.retencion} />
  </BloqueGrilla>
);
