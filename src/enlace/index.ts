// Puente de la página: corre antes que ella, en cada documento de cada ventana, y le deja un único
// objeto, `vantrel`. Se construye como un solo guion sin módulos.

import { crearCuadros } from "./cuadro";
import { ponerGuardias } from "./guardias";
import { ENVIAR, type MensajeDePagina, ORIGEN_WEB, RECIBIR, RUTA_MENSAJES } from "./mensajes";
import { crearPuente } from "./puente";

const entorno = globalThis as unknown as Record<string, unknown>;
const enviarTexto = entorno[ENVIAR] as (texto: string) => void;
// También en los marcos interiores, que no deben hablar con el programa.
delete entorno[ENVIAR];

const traer = fetch;

/** Un mensaje grande espera en el programa hasta que la página lo recoge. */
async function recoger(numero: number): Promise<string> {
  for (;;) {
    try {
      const respuesta = await traer(RUTA_MENSAJES + numero);
      if (respuesta.ok) {
        const cuerpo = respuesta.body!.pipeThrough(new DecompressionStream("deflate-raw"));
        return await new Response(cuerpo).text();
      }
    } catch {
      // La red interna del navegador se reinició; el mensaje sigue en el programa.
    }
    await new Promise(seguir => setTimeout(seguir, 200));
  }
}

function instalar(): void {
  const enviar = (mensaje: MensajeDePagina) => enviarTexto(JSON.stringify(mensaje));
  const { puente, recibir } = crearPuente({
    enviar,
    mostrarCuadro: crearCuadros(respuesta => enviar({ clase: "cuadro", ...respuesta })),
  });

  const recogerYAvisar = async (numero: number) => {
    const texto = await recoger(numero);
    enviar({ clase: "recogido", numero });
    return texto;
  };

  // Cada mensaje espera al anterior: uno pequeño no adelanta a uno grande que aún se recoge.
  let turno = Promise.resolve();
  const entregar = (mensaje: string | number) => {
    const texto = typeof mensaje === "number" ? recogerYAvisar(mensaje) : mensaje;
    turno = turno.then(async () => recibir(JSON.parse(await texto))).catch(reportError);
  };

  Object.defineProperty(globalThis, RECIBIR, { value: entregar, configurable: true });
  Object.defineProperty(globalThis, "vantrel", { value: puente, enumerable: true });
  ponerGuardias(enviar);
  enviar({ clase: "lista" });
}

if (window === window.top && location.origin === ORIGEN_WEB) instalar();
