// Lo que se pregunta para cerrar el período y para reabrir el último cerrado.

import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { parseFecha } from "@marevia/shared/texto/valores";
import { guardarCorte } from "../../../kit/BarraPeriodo";
import { operarConPermiso, pedirDatos } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { type AccionAviso, leerEstado, navegarA } from "../../../nucleo/estado";
import { formatoNumero, prefijoSiNumero } from "../../../nucleo/formato";
import { exportarPdf, invocarConAviso } from "../../../nucleo/peticiones";
import { cumplida, porRetirar } from "../../../nucleo/puente";
import type { DatosCierre } from "./datos";
import { penalidadDelCierre } from "./resumen";

/** Lo que pasará y lo que se cobra. */
export function ExplicacionCierre({ datos }: { datos: DatosCierre }) {
  const { tot, ret, neto } = datos.cierre.resumen;
  // Takes unknown because the summary may hold something other than a number; the currency prefix
  // is decided by prefijoSiNumero for that same value. With PEN, 1180 reads "S/ 1,180.00".
  const importe = (valor: unknown) =>
    prefijoSiNumero(simboloMoneda(datos._cab), valor) + formatoNumero(valor);
  // Decides whether the sentence with the total appears at all. Without a penalty, the user reads
  // only the notices and the net.
  const penalidad = penalidadDelCierre(datos);
  // Starts with a comma because it is inserted after the total. It is left empty for zero or
  // non-numeric retention, and it is read only inside the penalty sentence.
  const retencion = esNumeroFinito(ret) && ret !== 0 ? `, retención de garantía ${importe(ret)}` : "";
  return (
    <>
      El cierre conserva la fila resumen en Cierres y el detalle por partida como valores, y deja una copia
      fija de la obra en los respaldos.{" "}
      {penalidad &&
        `Total ${importe(tot)}${retencion}, ${penalidad.rotulo.toLocaleLowerCase("es")} ${importe(penalidad.valor)}. `}
      {datos.avisos.map(aviso => (
        <b key={aviso}>{aviso}. </b>
      ))}
      Neto a pagar: <b>{importe(neto)}</b>. ¿Desea continuar?
    </>
  );
}

/**
 * Returns the message to show, or undefined if the date is accepted. parseFecha can answer with
 * nothing or with "invalida", and both count as an error: 31/02/2027 has the right shape but is
 * rejected.
 */
export const errorFechaCierre = (texto: string): string | undefined => {
  if (!texto.trim()) return "Indique la fecha del cierre (dd/mm/aaaa).";
  const fecha = parseFecha(texto);
  return fecha && fecha !== "invalida" ? undefined : "Use una fecha válida dd/mm/aaaa (p. ej. 28/02/2027).";
};

/**
 * Asks, sends and announces, in that order. Leaving the dialog without values ends here and
 * nothing is sent.
 */
export async function pedirCierrePeriodo(datos: DatosCierre): Promise<void> {
  const valores = await pedirDatos(
    `Cerrar el período ${datos.cierre.periodo}`,
    [
      { clave: "fecha", etiqueta: "Fecha del cierre (dd/mm/aaaa)", valor: datos.fechaSugerida },
      { clave: "obs", etiqueta: "Observación (opcional)" },
    ],
    "Cerrar período",
    <ExplicacionCierre datos={datos} />,
    false,
    ({ fecha }) => ({ fecha: errorFechaCierre(fecha!) }),
  );
  if (!valores) return;
  // neto is the same figure the explanation showed, taken from the data the dialog was opened
  // with. An observation made only of spaces travels as undefined.
  const pedido = {
    fecha: parseFecha(valores.fecha!),
    obs: valores.obs?.trim() || undefined,
    neto: datos.cierre.resumen.neto,
  };
  const cerrado = await invocarConAviso<{ mensaje: string }>("ops:cerrarPeriodo", pedido);
  // Without a result there is no closing to announce, so none of the follow-up buttons are
  // offered.
  if (cerrado) avisarCierre(cerrado.mensaje, datos);
}

const PARA_SEGUIR_MS = 20_000;

/** Lo último que se sabe: cerrado, reabierto, o que la nube no aceptó ese cierre. */
function decirDelCierre(mensaje: string, accion: AccionAviso[]): void {
  // Closing and reopening share the key "cierre". cumplida runs before the new notice is stored
  // under it; in the opposite order it would run with the new notice already in place.
  cumplida("cierre");
  porRetirar.set("cierre", mostrarAviso("ok", mensaje, undefined, { duracion: PARA_SEGUIR_MS, accion }));
}

/**
 * Button that moves the work to another period. It goes to avances only if guardarCorte succeeds;
 * otherwise the user stays on the current screen.
 */
const pasarAl = (per: number) => ({
  rotulo: `Pasar al período ${per}`,
  hacer: async () => {
    if (await guardarCorte(per)) navegarA("avances");
  },
});

/** Lo que sigue a un cierre: su documento, su trámite y, si la obra no se recibió, el mes que viene o su recepción. */
function avisarCierre(mensaje: string, { cierre: { periodo, detalle }, recibida, _cab }: DatosCierre): void {
  // The work counts as finished when every item has reached its current quantity, with a margin of
  // 0.000001 for decimal rounding: 99.9999999 of 100 is enough, 99.99 is not. The length check is
  // needed because every returns true on an empty list.
  const terminada =
    detalle.length > 0 && detalle.every(({ cacum, cvig }) => Number(cacum) >= Number(cvig) - 1e-6);
  const siguiente = Number(periodo) + 1;
  const acciones = [
    {
      rotulo: "PDF del cierre",
      // The export call names only the document, so the period just closed is set first. If that
      // cannot be saved, no PDF is requested.
      hacer: async () => {
        // Entre tanto se pudo pasar a otro mes.
        if (await guardarCorte(Number(periodo))) await exportarPdf("cierre");
      },
    },
    {
      rotulo: "Trámite de la valorización",
      hacer: () => navegarA("valorizacion", { bloque: "Trámite de las valorizaciones" }),
    },
  ];
  // A finished work not yet received is offered its reception; an unfinished one, the next period
  // if it exists. On closing 6 of 6 with quantities pending, 7 exceeds the count and just the two
  // fixed buttons remain, as also happens once the work is received.
  if (terminada && !recibida)
    acciones.push({
      rotulo: "Recibir la obra",
      hacer: () => navegarA("recepcion", { bloque: "Trámite de la recepción" }),
    });
  else if (!recibida && siguiente <= _cab.periodos.length) acciones.push(pasarAl(siguiente));
  decirDelCierre(mensaje, acciones);
}

/**
 * Compares the whole word after trimming and upper-casing, so "reabrir " is valid and "REABRIRLO"
 * is not.
 */
export const confirmaReapertura = (texto: string): boolean => texto.trim().toUpperCase() === "REABRIR";

export async function pedirReaperturaUltimo(per: number): Promise<void> {
  // For each field the check gives a text if something is wrong and false if not. Both fields are
  // required: a motive that is not blank and the confirmation word.
  const valores = await pedirDatos(
    `Reabrir el período ${per}`,
    [
      { clave: "motivo", etiqueta: "Motivo de la reapertura", multilinea: true },
      { clave: "confirmacion", etiqueta: "Escriba REABRIR para confirmar" },
    ],
    "Reabrir",
    "Solo se puede reabrir el último período cerrado. Se borra su fila de Cierres y su detalle, y la reapertura queda en el Registro.",
    false,
    ({ motivo, confirmacion }) => ({
      motivo: !motivo?.trim() && "Indique el motivo de la reapertura.",
      confirmacion: !confirmaReapertura(confirmacion!) && "Escriba REABRIR para confirmar.",
    }),
  );
  if (!valores) return;
  // per is written after the spread of valores, so the period sent is the one named in the title
  // of the dialog.
  const respuesta = await operarConPermiso(
    "ops:reabrirUltimo",
    { ...valores, per },
    "Confirmar la reapertura",
    "Reabrir",
  );
  // The state is read after the operation, not when the dialog opened. If the current cut-off is
  // already the reopened period, a button to go there would do nothing, so none is offered.
  if (respuesta?.mensaje)
    decirDelCierre(respuesta.mensaje, leerEstado().cab?.corte === per ? [] : [pasarAl(per)]);
}
