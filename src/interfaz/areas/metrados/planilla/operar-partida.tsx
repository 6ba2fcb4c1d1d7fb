// Lo que solo se hace en la planilla de una partida: vínculos, estribos y filas que vienen de antes.

import type { FilaGrilla } from "../../../grilla/tipos";
import { abrirDialogo, pedirConfirmacion } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { numeroOGuion, textoConteo } from "../../../nucleo/formato";
import { mostrarError } from "../../../nucleo/peticiones";
import { invocar } from "../../../nucleo/puente";
import { type NodoMetrados, operar } from "../datos";
import { dialogoEstribos } from "../dialogos/DialogoEstribos";
import { dialogoVincular, type Vinculo } from "../dialogos/DialogoVincular";
import { insistir } from "../dialogos/pedir";
import { esBarra } from "./filas";
import { guardarEnPlanilla, type Planilla } from "./operaciones";

/**
 * Supplies insistir with two halves. The first builds the dialog from whatever escrito it is
 * handed, and the second sends the chosen cod and factor. Inside that second half cod is renamed
 * vinc, because the outer cod is the partida that receives the link.
 */
export const vincularPartida = (
  cod: string,
  candidatas: readonly NodoMetrados[],
  grupo: string | null,
): Promise<unknown> =>
  insistir<Vinculo, object>(
    escrito => dialogoVincular(candidatas, escrito),
    ({ cod: vinc, factor }) => operar({ op: "vincular", cod, vinc, factor, grupo }, `Vinculada a ${vinc}.`),
  );

/**
 * Writes one count and one spacing to all the selected bars in a single save. Picking 3 bars and
 * accepting n 20 with dist 0.2 sends three changes that differ only in id.
 */
export async function calcularEstribos(planilla: Planilla, elegidas: readonly FilaGrilla[]): Promise<void> {
  // The selection may mix in rows that are not bars; those are dropped silently, and the notice
  // appears only when no bar remains.
  const barras = elegidas.filter(esBarra);
  if (barras.length === 0) {
    mostrarAviso("aviso", "Seleccione las barras de estribos (filas de la planilla de acero).");
    return;
  }
  // The dialog starts from the spacing of the first bar, even if the others have a different one.
  // The length check above is what makes the assertion on index 0 hold.
  const contados = await dialogoEstribos(barras[0]!.dist);
  if (!contados) return;
  const { n: np, dist } = contados;
  await guardarEnPlanilla(
    planilla,
    barras.map(({ id }) => ({ id, np, dist })),
    "N° de estribos",
  );
}

/** Lo que cambiaría, sin cambiarlo. */
async function previa<T>(op: string, cod: string): Promise<T | null> {
  // The operation goes out without aplicar, which the real calls below do send. On failure the
  // error is shown here and null comes back, so callers just stop.
  try {
    return (await invocar("metrados:operar", { op, cod })) as T;
  } catch (error) {
    mostrarError(error);
    return null;
  }
}

/**
 * Asks for the preview first and applies only after an answer. The preview also decides which
 * question is put: with existing rows there are three ways out, without them a plain confirmation.
 */
export async function pasarMetradoDirecto(cod: string, item: string): Promise<void> {
  const cambio = await previa<{ antes: number; enFilas: number | null; despues: number }>("pasarMetd", cod);
  if (!cambio) return;
  const { antes, enFilas, despues } = cambio;
  const pasar = () =>
    operar({ op: "pasarMetd", cod, aplicar: true }, "Metrado directo pasado a la planilla.");
  // Null means no row total to compare with, so 0 still enters this branch. With antes 10, enFilas
  // 25 and despues 35, the buttons offer 35 for adding and 25 for removing.
  if (enFilas !== null) {
    const elegido = await abrirDialogo<"quitar" | "sumar" | null>(
      "Metrado directo y planilla",
      <p>
        {item} tiene un metrado directo de {numeroOGuion(antes)} y filas que suman {numeroOGuion(enFilas)}. Si
        miden lo mismo, quite el metrado directo: pasarlo a la planilla los suma y quedan{" "}
        {numeroOGuion(despues)}. Ctrl+Z deshace.
      </p>,
      [
        { texto: "Cancelar", valor: null },
        { texto: `Sumarlo: ${numeroOGuion(despues)}`, valor: "sumar" },
        {
          texto: `Quitarlo: ${numeroOGuion(enFilas)}`,
          valor: "quitar",
          variante: "primario",
          id: "dlg-aceptar",
        },
      ],
    );
    // Cancelling gives null, which matches neither test, so nothing is sent.
    if (elegido === "sumar") await pasar();
    if (elegido === "quitar")
      await operar({ op: "pasarMetd", cod, aplicar: true, quitar: true }, "Metrado directo quitado.");
    return;
  }
  // antes is printed raw so the decimals about to be lost stay visible: 12.346 against 12.35 adds
  // the sentence, while 12.5 against 12.5 leaves it empty.
  const redondeo =
    antes === despues
      ? ""
      : ` El metrado pasa de ${antes} a ${numeroOGuion(despues)} (la planilla redondea a 2 decimales).`;
  const texto = `El metrado directo de ${item} se convierte en una fila de cantidad directa de la planilla.${redondeo} Ctrl+Z deshace.`;
  if (await pedirConfirmacion("Pasar a la planilla", texto, "Pasar")) await pasar();
}

/**
 * Same preview-then-apply order as the direct quantity. contrato changes nothing in the operation;
 * it only adds a paragraph to the dialog, and only when the quantity changes.
 */
export async function pasarAceroAnterior(cod: string, und: string | null, contrato: boolean): Promise<void> {
  const cambio = await previa<{ antes: number | null; despues: number | null; filas: number }>(
    "convertirAcero",
    cod,
  );
  if (!cambio) return;
  const { antes, despues, filas } = cambio;
  // Two nulls count as no change, while null against a number counts as one.
  const cambia = antes !== despues;
  const pasar = await abrirDialogo(
    "Pasar a la planilla de acero",
    <>
      <p>
        {textoConteo(filas, "fila", "filas")} de acero anteriores pasan a barras con su diámetro. El peso se
        calcula por diámetro (longitud total × kg/m, redondeado una vez) en lugar de fila por fila.
      </p>
      <p>
        Metrado actual: {numeroOGuion(antes)} · después: {numeroOGuion(despues)} {und} (
        {cambia ? "diferencia de redondeo" : "no cambia"}).
      </p>
      {cambia && contrato && (
        <p className="est-rev">
          La obra tiene base contractual: este cambio afecta el presupuesto estimado, no el contrato.
        </p>
      )}
    </>,
    [
      { texto: "Cancelar", valor: false },
      { texto: "Pasar", valor: true, variante: "primario", id: "dlg-aceptar" },
    ],
  );
  if (pasar)
    await operar({ op: "convertirAcero", cod, aplicar: true }, "Acero pasado a la planilla de acero.");
}
