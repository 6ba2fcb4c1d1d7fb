import { abrirDialogo } from "../../kit/dialogos";
import { invocarConAviso } from "../../nucleo/peticiones";

/** Sale del equipo solo lo que el usuario pudo leer. */
export async function guardarDiagnostico(): Promise<void> {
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
  const botones = [
    { texto: "Cancelar", valor: false },
    { texto: "Guardar en un archivo…", valor: true, variante: "primario" as const },
  ];
  if (!(await abrirDialogo("Diagnóstico", contenido, botones, true))) return;
  await invocarConAviso<{ ruta: string }>(
    "diagnostico:enviar",
    {},
    ({ ruta }) => `Diagnóstico guardado: ${ruta}`,
  );
}
