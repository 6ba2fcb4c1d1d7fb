// Lo que se hace con la fórmula propuesta.

import { createElement } from "react";
import { type CampoDialogo, loCambiado, pedirConfirmacion, pedirDatos } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { guardarEnTabla, invocarConAviso, mostrarError } from "../../../nucleo/peticiones";
import { ErrorIpc, invocar } from "../../../nucleo/puente";
import { guardarViendo, versionVista } from "../../../nucleo/reemplazo";
import { leerVista } from "../../../nucleo/vistas";
import {
  ajusteDe,
  ajustePorGuardar,
  candidatos,
  type DatosPolinomica,
  PONDERADO,
  type PropuestaVista,
  REPRESENTATIVO,
} from "./propuesta";

type Copia = { mensaje: string };
const mensajeDe = ({ mensaje }: Copia) => mensaje;

/**
 * Both routes to replacing a formula end here, and `reemplazar: true` is sent only after a yes.
 */
async function reemplazarFormula(texto: string) {
  // The text may be a message from the operation, whose line breaks would otherwise collapse into
  // spaces.
  const conSaltos = createElement("p", { style: { whiteSpace: "pre-line" } }, texto);
  if (await pedirConfirmacion("Copiar a Reajuste", conSaltos, "Reemplazar", true)) {
    await invocarConAviso<Copia>("ops:copiarPolinomica", { reemplazar: true }, mensajeDe);
  }
}

/**
 * The flag comes from data already loaded and spares a request that would be refused. When it is
 * false, the first attempt still goes out with `reemplazar: false`, so the operation can refuse if
 * it finds a formula there.
 */
export async function copiarAReajuste({ reajusteConFormula }: DatosPolinomica): Promise<void> {
  if (reajusteConFormula) {
    await reemplazarFormula("Reajuste ya tiene una fórmula. ¿Reemplazarla por la propuesta?");
    return;
  }
  try {
    const copia = await invocar<Copia>("ops:copiarPolinomica", { reemplazar: false });
    mostrarAviso("ok", copia.mensaje);
  } catch (error) {
    // This refusal is told apart by its `detalle`, and its message becomes the question; other
    // errors are shown as errors.
    if (error instanceof ErrorIpc && error.detalle === "Reajuste con datos") {
      await reemplazarFormula(error.message);
    } else mostrarError(error);
  }
}

/**
 * The trailing space matters: the contract sentence is joined on directly.
 */
const EXPLICACION =
  "D.S. 011-79-VC, art. 2: el índice de cada monomio es el del elemento más representativo o el promedio ponderado de hasta tres elementos, con los mismos pesos en la fecha base y en la del reajuste. El ponderado toma los tres IU de mayor incidencia del monomio, con pesos proporcionales a su incidencia. El monomio de gastos generales y utilidad usa el IPC (IU 39). ";
const CON_CONTRATO = "Con contrato aprobado, los elementos representativos no se sustituyen.";

/** Cómo se forma el índice de un monomio. */
export async function elegirIndice(
  datos: DatosPolinomica,
  { propuesta, formula }: PropuestaVista,
  num: number,
): Promise<void> {
  const titulo = `Índice del monomio ${num}`;
  // A monomio with no saved adjustment starts as representative, with the empty option that stands
  // for the IU of highest incidence.
  const { modo, iu_rep } = ajusteDe(datos.monoCfg, formula, num) ?? {};
  // Taken before the dialog opens, so that `guardarViendo` receives the version the person was
  // looking at when choosing, not a later one.
  const alAbrir = versionVista();
  const campos: CampoDialogo[] = [
    {
      clave: "modo",
      etiqueta: "Índice del monomio",
      opciones: [
        [REPRESENTATIVO, "Elemento más representativo"],
        [PONDERADO, "Promedio ponderado de hasta 3 IU"],
      ],
      valor: modo || REPRESENTATIVO,
    },
    {
      clave: "iu_rep",
      etiqueta: "IU representativo (solo con elemento representativo)",
      opciones: [
        ["", "El de mayor incidencia"],
        ...candidatos(propuesta, num).map(({ iu, desc }) => [iu, `${iu} · ${desc}`] as const),
      ],
      valor: iu_rep ?? "",
    },
  ];
  // The formula is named in the heading only when `polinomicas` is set.
  const valores = await pedirDatos(
    datos.polinomicas ? `${titulo} (${formula})` : titulo,
    campos,
    "Guardar",
    datos.contrato ? EXPLICACION + CON_CONTRATO : EXPLICACION,
  );
  // Cancelling, or accepting without changes, saves nothing.
  if (!valores || Object.keys(loCambiado(campos, valores)).length === 0) return;
  // Read again because the view may have changed while the dialog was open; the row to save starts
  // from the current adjustment, not from the one used to fill in the fields.
  const previo = ajusteDe((await leerVista("polinomica")).monoCfg, formula, num);
  // Los dos datos son una sola elección: se guarda entera.
  const ajuste = ajustePorGuardar(previo, formula, num, valores);
  await guardarViendo(alAbrir, () => guardarEnTabla("polinomica_mono", [ajuste], titulo));
}
