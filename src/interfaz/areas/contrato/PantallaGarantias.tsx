// Las garantías del contrato (cartas fianza y otras): monto, vencimiento y estado; y, con ellas, la oferta.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { fechaCorta, numeroOGuion, unirPuntos } from "../../nucleo/formato";
import { useTextoRegimen } from "../../nucleo/permisos";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { BloqueAdelantos } from "./garantias/BloqueAdelantos";
import { BloqueApuOferta } from "./garantias/BloqueApuOferta";
import { BloqueOferta } from "./garantias/BloqueOferta";
import { BloqueRenovaciones } from "./garantias/BloqueRenovaciones";

/**
 * A guarantee typed into the new row starts in this state.
 */
const VIGENTE = { estado: "Vigente" };

function contexto({ tipo, forma, numero, monto, vence, est }: FilaGrilla): string {
  // filter(Boolean) drops a missing form or number before joining, so no stray space is left when
  // only one of them exists.
  const garantia = unirPuntos(tipo, [forma, numero].filter(Boolean).join(" "));
  // The expiry is named only if there is a date, and an est of "OK" becomes empty text so that
  // only findings stand out.
  return `${garantia} — ${unirPuntos(
    `Monto ${numeroOGuion(monto)}`,
    vence ? `vence ${fechaCorta(vence)}` : "",
    est === "OK" ? "" : est,
  )}`;
}

/**
 * One response feeds the whole screen: the guarantees table, the offer block above it and the
 * three blocks below.
 */
export function PantallaGarantias() {
  // The first text cites the RLGCP and the second the RLCE; the chosen one goes inside the note,
  // which then passes whole through conImpuesto because it names the tax.
  const citas = useTextoRegimen()("RLGCP 113.1, 113.3 y 117.1", "RLCE 149.1, 153 y 205.15");
  return (
    <PantallaTabla
      titulo="Garantías y oferta"
      vista="garantias"
      tabla="garantias"
      columnas={COLUMNAS_GRILLA.garantias}
      valoresNuevaFila={VIGENTE}
      contexto={contexto}
      nota={conImpuesto(
        `Garantías del contrato (${citas}): fiel cumplimiento por el 10 % del contrato original con IGV (o del vigente después de las modificaciones), y la de cada adelanto por su saldo por amortizar. Una renovación es una fila nueva que indica a qué garantía renueva. Avisa 15 días antes del vencimiento.`,
      )}
      arriba={datos => <BloqueOferta datos={datos} />}
      abajo={datos => (
        <>
          <BloqueRenovaciones datos={datos} />
          <BloqueApuOferta {...datos.apuOferta} />
          <BloqueAdelantos datos={datos} />
        </>
      )}
    />
  );
}
