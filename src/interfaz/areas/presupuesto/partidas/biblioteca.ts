// Partidas que van y vienen entre la obra y la biblioteca del usuario.

import { pedirDatos, type ValoresDialogo } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import type { CodigoYNombre } from "../../../nucleo/formato";
import { invocarConAviso } from "../../../nucleo/peticiones";
import { DialogoBibliotecaPartidas } from "../DialogoBibliotecaPartidas";
import { primeraLinea } from "../textos";
import { campoSubpresupuesto } from "./asignar";
import { esPartida, type FilaPartida } from "./datos";

/**
 * Moves items between the work and the user's library: it inserts one from the library, saves one
 * to it, or saves the whole work or one subbudget. Each path asks for its data in a dialog, sends
 * nothing if that is cancelled, and then calls a `bib:` operation with a notice for success. Only
 * inserting repeats, until it succeeds or the user cancels.
 */
interface Contadas {
  lineas: number;
  recursos: number;
}

/**
 * An empty list of subbudgets removes that field from the insert dialog.
 */
interface Destino {
  subpresupuestos: readonly CodigoYNombre[];
  /** El subpresupuesto que se propone. */
  subp: string | null;
}

/** El código que la partida recibió en la obra, o null si no se insertó. */
export async function insertarDeBiblioteca(destino: Destino): Promise<string | null> {
  const cod = await DialogoBibliotecaPartidas();
  // If the picker gives no code, that empty result is returned and the second dialog does not
  // open.
  return cod && insertarPartida(cod, destino);
}

/**
 * `cod` names the item in the library and `codNuevo` the code wanted in the work, and both are
 * sent. The result is the code in the reply, so callers should use it rather than the one they
 * passed in.
 */
export async function insertarPartida(
  cod: string,
  { subpresupuestos, subp }: Destino,
): Promise<string | null> {
  // Declared outside the loop so that, after a refusal, the dialog opens again with what the user
  // had typed. The first time, it proposes the library's own code.
  let valores: ValoresDialogo | null = { item: "", codNuevo: cod, subp: subp ?? "" };
  for (;;) {
    valores = await pedirDatos(
      "Insertar partida de la biblioteca",
      [
        { clave: "item", etiqueta: "Ítem en el presupuesto (p. ej. 02.03)", valor: valores.item },
        { clave: "codNuevo", etiqueta: "Código en la obra", valor: valores.codNuevo },
        ...(subpresupuestos.length > 0 ? [campoSubpresupuesto(subpresupuestos, valores.subp ?? null)] : []),
      ],
      "Insertar",
      `Se copian la partida ${cod}, su APU y los recursos que falten en la obra.`,
    );
    // The only way out of the loop without an insertion.
    if (!valores) return null;
    // An item of only spaces trims to empty text, and its key is then left out of the request
    // rather than sent blank; `subp` is left out in the same way when empty.
    const item = valores.item?.trim();
    const insertada = await invocarConAviso<{ cod: string } & Contadas>(
      "bib:insertarPartida",
      { cod, codNuevo: valores.codNuevo, ...(item && { item }), ...(valores.subp && { subp: valores.subp }) },
      ({ cod: suyo, lineas, recursos }) =>
        `Partida ${suyo} insertada con ${lineas} líneas de APU y ${recursos} recursos nuevos.`,
    );
    // Si se rechaza, suele ser por un código repetido: se corrige sin volver a buscar la partida.
    if (insertada) return insertada.cod;
  }
}

/**
 * Only the code and an optional category are sent, so the caller needs no loaded analysis.
 */
export async function guardarPartidaEnBiblioteca(cod: string): Promise<void> {
  const valores = await pedirDatos(
    "Guardar en la biblioteca",
    [{ clave: "categoria", etiqueta: "Categoría (opcional)" }],
    "Guardar",
    `Se guarda la partida ${cod} con su APU y sus recursos en su biblioteca.`,
  );
  if (!valores) return;
  // The field is optional, so a blank category becomes an absent key.
  const categoria = valores.categoria?.trim();
  await invocarConAviso(
    "bib:guardarPartida",
    { cod, ...(categoria && { categoria }) },
    `Partida ${cod} guardada en la biblioteca.`,
  );
}

/** `subp`: el único subpresupuesto que se guarda; vacío es toda la obra. */
export async function guardarObraEnBiblioteca(
  visibles: readonly FilaPartida[],
  subp: string,
  identificacion: string,
): Promise<void> {
  // Rows that `esPartida` rejects are not counted: 12 rows with 3 of them rejected give 9. The
  // number serves the empty check and the wording of the dialog; the rows themselves are not sent,
  // so the scope of the save depends on `subp` alone.
  const n = visibles.filter(esPartida).length;
  if (n === 0) {
    mostrarAviso("aviso", "Aún no hay partidas en esta vista para guardar en su biblioteca.");
    return;
  }
  const cuales = subp ? `las ${n} partidas del subpresupuesto ${subp}` : `las ${n} partidas de esta obra`;
  const valores = await pedirDatos(
    "Guardar obra completa en su Biblioteca",
    [
      {
        clave: "origen",
        etiqueta: "Origen o referencia de la obra",
        valor: primeraLinea(identificacion) || "Obra actual",
        obligatorio: true,
      },
      {
        clave: "categoria",
        etiqueta: "Categoría general (opcional — vacío conserva los títulos de capítulo)",
      },
    ],
    "Guardar todo en biblioteca",
    `Se guardarán ${cuales} junto con sus líneas de APU e insumos en su Biblioteca personal para reutilizarlas en cualquier otra obra y con el Asistente IA.`,
    false,
    ({ origen }) => ({
      origen: !origen?.trim() && "Indique el origen o referencia de la obra para su biblioteca.",
    }),
  );
  // The dialog's own check turns down a blank origin, so past this point one has been given.
  if (!valores) return;
  const categoria = valores.categoria?.trim();
  // The figures in the notice come from the reply, not from the count above, so the two may
  // differ.
  await invocarConAviso<{ partidas: number } & Contadas>(
    "bib:guardarObra",
    { ...(subp && { subp }), ...(categoria && { categoria }), origen: valores.origen?.trim() },
    ({ partidas, lineas, recursos }) =>
      `Guardadas ${partidas} partidas, ${lineas} líneas de APU y ${recursos} recursos en su biblioteca.`,
  );
}
