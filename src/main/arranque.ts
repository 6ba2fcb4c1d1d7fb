// Lo primero que corre. El navegador tarda en abrir su ventana: se lanza antes de cargar lo demás.
import { join } from "node:path";
import { EMPAQUETADA } from "./construccion";
import { adelantar } from "./escritorio/adelanto";
import { carpetaAplicaciones } from "./escritorio/sistema";
import { fondoGuardado } from "./programa/fondo";

const carpetaUsuario = process.env.VANTREL_USER_DATA || join(carpetaAplicaciones(), "Marevia-Selvan");
const adelanto = adelantar({
  carpetaUsuario,
  fondo: fondoGuardado(carpetaUsuario),
  variasInstancias: !EMPAQUETADA && process.env.VANTREL_MULTI === "1",
});
// Un fallo lo explica el programa; cargarlo antes de lanzar detendría el lanzamiento.
if ((await adelanto.catch(() => undefined)) !== null) {
  const { arrancar } = await import("./main");
  await arrancar(carpetaUsuario, adelanto);
}
