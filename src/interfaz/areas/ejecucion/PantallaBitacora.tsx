// La bitácora de obra: ocurrencias, consultas y asientos para el cuaderno de incidencias.
import { claveRegimen } from "@marevia/shared/norma/regimen";
import { useState } from "react";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { BotonEdicion } from "../../kit/BotonEdicion";
import { operarConConfirmacion } from "../../kit/dialogos";
import { useEstado } from "../../nucleo/estado";
import { unirPuntos } from "../../nucleo/formato";
import { useRegimen, useTextoRegimen } from "../../nucleo/permisos";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { AsistenteCdi } from "./bitacora/AsistenteCdi";
import { type TextosAsiento, textosIniciales } from "./bitacora/asiento";

const NOTA =
  "Hechos, consultas, controles e incidencias con su sustento y responsable. Es el espejo del cuaderno de incidencias: título, tipo de la clasificación de la Directiva 017-2025-OECE-CD (10.6.5), N° y fecha del asiento, asiento enlazado y estado (borrador o enviado). Marevia no registra asientos en la Pladicop; «Asistente asiento CDI» estructura un asiento probatorio listo para copiar y «Proponer asientos» agrega borradores automáticos (valorización menor al 80 % y falta de pago).";
const NOTA_SIN_CUADERNO =
  "Libro diario y bitácora técnica de obra: registre avances diarios, ocurrencias, consultas técnicas, controles de calidad e instrucciones de supervisión con su frente, fecha, sustento y responsable.";

/** El espejo del cuaderno peruano: fuera del país no hay qué reflejar. */
const DEL_CUADERNO: ReadonlySet<string> = new Set([
  ...["titulo", "tipo_cdi", "asiento", "fecha_asiento", "enlazado", "estado_cdi", "est"],
]);
/**
 * Built once from the full column list, so a column added to the bitácora also appears here unless
 * its campo is listed in DEL_CUADERNO.
 */
const SIN_CUADERNO = COLUMNAS_GRILLA.bitacora.filter(({ campo }) => !DEL_CUADERNO.has(campo));
/** Una obra privada clasifica sus asientos igual, pero la directiva no es la suya. */
const SIN_DIRECTIVA = COLUMNAS_GRILLA.bitacora.map(columna =>
  columna.campo === "tipo_cdi" ? { ...columna, titulo: "Tipo de asiento" } : columna,
);

/**
 * One line that identifies a record: its references before the dash and what it says after it. The
 * entry number is written only when there is one, as in "asiento N° 12". The title is preferred,
 * and hechos is used when the title is empty.
 */
function contexto({ ref, frente, tipo, tipo_cdi, asiento, titulo, hechos }: FilaGrilla): string {
  const registro = unirPuntos(ref, frente, tipo, tipo_cdi, asiento ? `asiento N° ${asiento}` : "");
  return `${registro} — ${titulo || hechos || ""}`;
}

/**
 * Sends no parameters: which drafts to add is decided by the operation behind
 * "cuaderno:borradores", after the user confirms.
 */
const proponerAsientos = () =>
  operarConConfirmacion("cuaderno:borradores", {}, "Cuaderno de incidencias", "Agregar");

/**
 * Chooses columns, note and actions by mode. International mode wins over the regime and removes
 * both the notebook columns and the two buttons. A private work keeps every column, with tipo_cdi
 * renamed, and keeps the buttons too. The remaining cases use the full list as it is.
 */
export function PantallaBitacora() {
  const internacional = useEstado(e => e.modoInternacional);
  const segunRegimen = useTextoRegimen();
  // Compared through claveRegimen, not with the raw regime, because the columns need a yes or no
  // here while the texts are picked by segunRegimen.
  const privada = claveRegimen(useRegimen()) === "Privado";
  // Opens and closes the assistant. Closing unmounts AsistenteCdi, so its text cannot live inside
  // it and is held in this component; leaving the screen discards both states.
  const [asistiendo, asistir] = useState(false);
  // Lo escrito en el asistente espera aquí mientras se mira la bitácora.
  const [textos, escribir] = useState<TextosAsiento>(textosIniciales);
  // The assistant is drawn through arriba because that is where PantallaTabla hands over the
  // loaded filas. While asistiendo is false the function returns false and React draws nothing.
  return (
    <PantallaTabla
      titulo={internacional ? "Bitácora de obra" : "Bitácora"}
      vista="bitacora"
      tabla="bitacora"
      porElFinal
      columnas={internacional ? SIN_CUADERNO : privada ? SIN_DIRECTIVA : COLUMNAS_GRILLA.bitacora}
      contexto={contexto}
      nota={internacional ? NOTA_SIN_CUADERNO : segunRegimen(NOTA, NOTA, NOTA_SIN_CUADERNO)}
      acciones={
        !internacional && (
          <>
            <BotonEdicion
              tabla="bitacora"
              variante="primario"
              title={`Redacta un asiento por partes, listo para copiar en ${segunRegimen("la Pladicop", "la Pladicop", "el cuaderno")}`}
              onClick={() => asistir(true)}
            >
              Asistente asiento CDI
            </BotonEdicion>
            <BotonEdicion
              tabla="bitacora"
              title="Agrega borradores por la valorización menor al 80 % y por la falta de pago"
              onClick={proponerAsientos}
            >
              Proponer asientos
            </BotonEdicion>
          </>
        )
      }
      arriba={({ filas }) =>
        asistiendo && (
          <AsistenteCdi filas={filas} textos={textos} escribir={escribir} cerrar={() => asistir(false)} />
        )
      }
    />
  );
}
