// Aprobar el período entero: la puerta antes de valorizarlo.

import { observadasAlAprobar } from "@marevia/shared/valorizacion/aprobar-avances";
import type { ReactNode } from "react";
import { abrirDialogo, type BotonDialogo, PREGUNTA_CAMBIADA, pedirConfirmacion } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { formatoNumero, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { invocarConAviso, mostrarError } from "../../../nucleo/peticiones";
import { leerVista } from "../../../nucleo/vistas";
import type { LineaAvances, PeriodoAvances } from "./datos";

/** Con ellos la vista trae la planilla del período. */
export const PARAMETROS_PLANILLA = { periodo: true };

const TITULO = "Aprobar el período";
/**
 * Counts whatever is not "Aprobado", not just drafts. The comparison further down also uses it as
 * a filter, where a count of 0 discards the line.
 */
const pendientes = ({ registros }: LineaAvances) =>
  registros.filter(({ estado }) => estado !== "Aprobado").length;
/** Uno sin partida del contrato sigue en borrador. */
export const aprobables = (lineas: readonly LineaAvances[]): number =>
  lineas.reduce((suma, linea) => suma + pendientes(linea), 0);

/**
 * The prefix is removed because the dialog already says these lines have observations. With 120
 * accumulated against 100 in force the balance is -20, and the text adds an excess of 20. A null
 * balance adds nothing.
 */
const observacion = ({ est, saldo, acum, cvig, und }: LineaAvances): string => {
  const texto = est.replace(/^revisar:\s*/i, "");
  return saldo !== null && saldo < 0
    ? `${texto} (acumulado ${formatoNumero(acum)} de ${formatoNumero(cvig)} ${und}; exceso ${formatoNumero(-saldo)})`
    : texto;
};

function Observadas({
  lineas,
  per,
  validos,
}: {
  lineas: readonly LineaAvances[];
  per: number;
  validos: number;
}): ReactNode {
  // This counts partidas, while the number of valid ones received counts avances; the two are not
  // interchangeable in the texts.
  const n = lineas.length;
  return (
    <>
      <p>
        {n === 1
          ? "Una partida con avances en borrador tiene observaciones"
          : `${n} partidas con avances en borrador tienen observaciones`}
        . Si se aprueban así, la valorización del período {per} queda en «Revisar» y el cierre se bloquea:
      </p>
      <ul>
        {lineas.map(linea => (
          <li key={linea.id}>
            <b>{unirPuntos(linea.cod, linea.desc)}</b>: {observacion(linea)}
          </li>
        ))}
      </ul>
      <p>
        {validos > 0
          ? `Puede aprobar solo ${validos === 1 ? "el avance" : `los ${validos} avances`} sin observaciones y corregir los demás (o registrar el mayor metrado en Modificaciones).`
          : "Corrija esos avances (o registre el mayor metrado en Modificaciones) antes de aprobarlos."}{" "}
        Ctrl+Z deshace.
      </p>
    </>
  );
}

/** Con lo último que se escribió: un exceso recién tecleado no se aprueba sin avisar. */
async function periodoAlDia(): Promise<PeriodoAvances | null> {
  // A failed read is shown to the user here and becomes null, so callers only have to stop.
  try {
    const datos = await leerVista("avances", PARAMETROS_PLANILLA);
    return ("periodo" in datos && datos.periodo) || null;
  } catch (error) {
    mostrarError(error);
    return null;
  }
}

/**
 * A snapshot of the lines with something pending, as text. It holds the whole line, so a change in
 * quantity, balance or order makes two snapshots differ.
 */
const porAprobar = ({ lineas }: PeriodoAvances) => JSON.stringify(lineas.filter(pendientes));

/**
 * Reads the period afresh, asks, and reads it once more before sending, so what is approved is
 * what the question described. If no line has observations a plain confirmation is enough;
 * otherwise the dialog lists them and lets the user leave those partidas out.
 */
export async function aprobarPeriodo(): Promise<void> {
  const periodo = await periodoAlDia();
  if (!periodo) return;
  const { per, lineas } = periodo;
  const borradores = aprobables(lineas);
  const aprobar = async (aviso: string, soloValidos?: true) => {
    const ahora = await periodoAlDia();
    if (!ahora) return;
    // The dialog may stay open while others write. If the pending lines have changed, nothing is
    // sent: a notice appears and the whole process starts over with the new data and a new
    // question.
    if (porAprobar(ahora) === porAprobar(periodo))
      await invocarConAviso("avances:periodo", { op: "aprobarTodo", per, soloValidos }, aviso);
    else {
      mostrarAviso("aviso", PREGUNTA_CAMBIADA);
      await aprobarPeriodo();
    }
  };
  const observadas = observadasAlAprobar(lineas);
  if (observadas.length === 0) {
    const cuales = borradores === 1 ? "el avance" : `los ${borradores} avances`;
    const pregunta = `¿Aprobar ${cuales} en borrador del período ${per}? Ctrl+Z deshace.`;
    if (await pedirConfirmacion(TITULO, pregunta, "Aprobar")) await aprobar("Avances del período aprobados.");
    return;
  }
  const conObservacion = aprobables(observadas);
  // The split is by partida: every pending avance of an observed one counts as observed. With 7
  // pending and 3 of them in observed partidas, 4 are valid.
  const validos = borradores - conObservacion;
  const botones: BotonDialogo<"validos" | "todos" | null>[] = [
    { texto: "Cancelar", valor: null },
    {
      texto: `Aprobar solo los válidos (${validos})`,
      valor: "validos",
      variante: "primario",
      id: "dlg-aceptar",
    },
    { texto: `Aprobar todos (${borradores})`, valor: "todos", variante: "peligro" },
  ];
  // With no valid avances the middle button is left out, leaving cancel or approve all. Any result
  // other than the two approvals ends without a request.
  const elegido = await abrirDialogo(
    TITULO,
    <Observadas lineas={observadas} per={per} validos={validos} />,
    botones.filter(({ valor }) => valor !== "validos" || validos > 0),
  );
  // The only path that sends the flag limiting the approval to valid avances; the message says how
  // many stay in draft.
  if (elegido === "validos")
    await aprobar(
      `${textoConteo(validos, "avance aprobado", "avances aprobados")}; ${conObservacion} ${
        conObservacion === 1 ? "queda" : "quedan"
      } en borrador con observaciones.`,
      true,
    );
  if (elegido === "todos")
    await aprobar("Avances del período aprobados (con observaciones: revise la valorización).");
}
