// El metrado final de obra (post construcción), partida por partida.
import { useMemo } from "react";
import type { FilaGrilla } from "../../../grilla/tipos";
import { Boton } from "../../../kit/Boton";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import type { DatosRecepcion } from "./estado";

/**
 * The row carries its code as cod, but the key sent for a saved row names it par.
 */
const claveDe = ({ cod }: FilaGrilla) => ({ par: cod });

/**
 * Sends only the operation name, with no rows or codes, so which lines get filled is not decided
 * here.
 */
const usarValorizado = () =>
  operarConConfirmacion("recepcion:operar", { op: "metradoAcumulado" }, "Recepción", "Aceptar");

/** Una línea por partida del contrato, tenga o no su metrado final. */
export function MetradoFinal({ metrado }: Pick<DatosRecepcion, "metrado">) {
  const editable = usePermisoEdicion("metrado_final");
  // The mf: prefix builds the row id from the code, and cant_final repeats final under the name
  // the grid column uses. The memo keeps the same array until metrado changes, so a plain
  // re-render does not hand the grid new rows.
  const filas = useMemo(
    () => metrado.map(linea => ({ ...linea, id: `mf:${linea.cod}`, cant_final: linea.final })),
    [metrado],
  );
  // Without edit permission, extra is false, which React draws as nothing.
  return (
    <BloqueGrilla
      titulo="Metrado final de obra (post construcción)"
      tabla="metrado_final"
      filas={filas}
      claveDe={claveDe}
      etiqueta="Recepción: metrado final"
      extra={
        editable && (
          <Boton id="btn-metrado-acumulado" chico onClick={usarValorizado}>
            Usar el valorizado acumulado donde falte
          </Boton>
        )
      }
      vacio="Se llena con las partidas del contrato: apruebe el presupuesto como contrato."
    />
  );
}
