// Lo que se dice al usuario después de deshacer o rehacer.
import type { Sentido } from "./deshacer-fila";
import type { ResultadoDeshacer } from "./historial";

interface AvisoDeshacer {
  texto: string;
  detalle?: string;
}

export function mensajesDeshacer(
  cual: Sentido,
  resultado: ResultadoDeshacer | null,
  enNube: boolean,
): { hecho: string | null; avisos: AvisoDeshacer[] } {
  if (!resultado) return { hecho: null, avisos: [] };
  const { etiqueta, omitidos, ajenos, bloqueados, total } = resultado;
  const [uno, varios] = cual === "deshacer" ? ["deshizo", "deshicieron"] : ["rehízo", "rehicieron"];
  const cuantos = (n: number) => (n === 1 ? `1 cambio no se ${uno}` : `${n} cambios no se ${varios}`);
  const avisos: AvisoDeshacer[] = [];
  if (omitidos > ajenos) {
    const [primero = "lo impide la protección de los períodos cerrados.", ...otros] = bloqueados;
    avisos.push({
      texto: `${cuantos(omitidos - ajenos)}: ${primero}`,
      ...(otros.length > 0 ? { detalle: otros.join("\n") } : {}),
    });
  }
  if (ajenos > 0) {
    const causa = enNube
      ? "otro usuario modificó esos datos después (sincronización)."
      : "esos datos cambiaron después.";
    avisos.push({ texto: `${cuantos(ajenos)}: ${causa}` });
  }
  const hecho = omitidos === total ? null : omitidos > 0 ? `${etiqueta} (en parte)` : etiqueta;
  return { hecho, avisos };
}
