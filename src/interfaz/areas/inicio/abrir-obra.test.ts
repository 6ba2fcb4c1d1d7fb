/*
 * Runs the opening actions against a fake bridge and a replaced dialogue, to check both what the
 * user is asked and which requests leave the window. The dialogue mock notes the values offered
 * and answers with the last one; the bridge's record then shows that answer travelling back as
 * `modo`. The notes sit in a module-level array, so the tests that read it empty it first.
 */
import { expect, it, vi } from "vitest";
import { leerEstado } from "../../nucleo/estado";
import { bien, mal, ponerPuente } from "../../nucleo/puente.doble";
import { abrirDemo, abrirObraConDialogos } from "./abrir-obra";

interface Boton {
  valor: string | null;
}
const preguntado: (string | null)[][] = [];
// Responde con la última opción, que es la que se recomienda.
vi.mock("../../kit/dialogos", () => ({
  abrirDialogo: async (_titulo: string, _texto: string, botones: Boton[]) => {
    preguntado.push(botones.map(({ valor }) => valor));
    return botones.at(-1)?.valor ?? null;
  },
}));

const OBRA = { abierta: true, nombre: "Posta" };

it.each([
  ["abierta", { soloLectura: true }, [null, "lectura"]],
  ["abierta", {}, [null, "forzar", "lectura"]],
  ["copia_danada", { respaldo: null }, [null, "reimportar"]],
  ["copia_danada", { respaldo: { fecha: "2026-03-02T10:00:00" } }, [null, "reimportar", "recuperarRespaldo"]],
])("si la obra está %s con %j ofrece %j y la abre como se elija", async (codigo, detalle, opciones) => {
  preguntado.length = 0;
  // Refuses a request without `modo` and accepts one that has it. A single call therefore walks
  // the whole path: refusal, question, and second request with the ficha.
  const { pedidos } = ponerPuente((_, datos) =>
    (datos as { modo?: string }).modo ? bien(OBRA) : mal("No se abrió.", codigo, { ficha: "f1", ...detalle }),
  );
  expect(await abrirObraConDialogos({ ruta: "C:/posta.vantrel" })).toEqual(OBRA);
  expect(preguntado).toEqual([opciones]);
  expect(pedidos.at(-1)).toEqual(["obra:abrir", { ficha: "f1", modo: opciones.at(-1) }]);
});

it("cualquier otro fallo es un aviso, sin preguntas", async () => {
  preguntado.length = 0;
  // Same code as a case that does ask, but without a ficha in the detail. It fixes the rule that
  // the code alone is not enough to open the dialogue.
  ponerPuente(() => mal("La obra está abierta en otra ventana.", "abierta"));
  expect(await abrirObraConDialogos({})).toBeNull();
  expect(leerEstado().avisos.at(-1)?.texto).toBe("La obra está abierta en otra ventana.");
  expect(preguntado).toEqual([]);
});

it("un doble clic en la Demo crea una sola copia, y después se puede crear otra", async () => {
  const { canales } = ponerPuente();
  // Both calls start before either finishes, so the second meets the busy flag. The later call
  // proves that the flag is released afterwards.
  await Promise.all([abrirDemo(), abrirDemo()]);
  expect(canales()).toEqual(["obra:nueva"]);
  await abrirDemo();
  expect(canales()).toHaveLength(2);
});
