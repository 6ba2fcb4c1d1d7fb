// El diagnóstico para soporte: se muestra entero antes de guardarlo en un archivo o enviarlo al servidor.
import { abrirDialogo, type BotonDialogo } from "../../kit/dialogos";
import { mostrarAviso } from "../../nucleo/avisos";
import { leerEstado } from "../../nucleo/estado";
import { avisarArchivo, invocarConAviso } from "../../nucleo/peticiones";

/** Sale del equipo solo lo que el usuario pudo leer. */
export async function guardarDiagnostico(): Promise<void> {
  // Preparing and sending are separate requests, so the text can be read in between. Nothing is
  // saved or sent unless a destination is chosen afterwards.
  const preparado = await invocarConAviso<{ texto: string }>("diagnostico:preparar");
  if (!preparado) return;
  const contenido = (
    <>
      <p>
        Esto es todo lo que contiene. Los nombres, rutas, direcciones y claves ya están reemplazados. Guárdelo
        y envíelo a quien le da soporte.
      </p>
      <pre className="ayu-diagnostico" tabIndex={-1}>
        {preparado.texto}
      </pre>
    </>
  );
  const { conectado } = leerEstado().sync;
  // Sending is offered only when connected, and then it is the main button; otherwise saving to a
  // file takes that place. The values are what the dialog returns.
  const botones: BotonDialogo<"archivo" | "servidor" | null>[] = [
    { texto: "Cancelar", valor: null },
    { texto: "Guardar en un archivo…", valor: "archivo", variante: conectado ? undefined : "primario" },
    ...(conectado ? [{ texto: "Enviar", valor: "servidor", variante: "primario" } as const] : []),
  ];
  const destino = await abrirDialogo("Diagnóstico", contenido, botones, true);
  // Cancelling gives null and ends here, before the second request.
  if (!destino) return;
  const hecho = await invocarConAviso<{ ruta: string | null }>("diagnostico:enviar", {
    alServidor: destino === "servidor",
  });
  if (!hecho) return;
  // A path in the reply means a file was written, so the notice points to it; without one, the
  // diagnosis went to the server.
  if (hecho.ruta) avisarArchivo("Diagnóstico guardado", hecho.ruta);
  else mostrarAviso("ok", "Diagnóstico enviado a su servidor.");
}
