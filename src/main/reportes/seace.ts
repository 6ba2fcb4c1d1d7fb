// Cada PDF del expediente para el SEACE reúne varios informes de la obra.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { paqueteSeace } from "../servicios/ejecucion/seace";
import { texto } from "../servicios/filas";
import { HORIZONTAL } from "./claves";
import type { CtxReporte, Cuerpo } from "./contexto";
import { esc } from "./pagina";
import { nota, seccion } from "./piezas";

/**
 * Finds the requested PDF in the package, builds its parts together and joins them as sections. A
 * part that fails with a user error becomes a note; another kind of error stops the whole PDF.
 */
export async function cuerpoSeace(c: CtxReporte): Promise<Cuerpo> {
  const { tipo, doc, pdf = 1 } = c.opciones;
  const paquete = paqueteSeace(c.sesion, c.resultado(), c.hoy, texto(tipo) || "OP", texto(doc));
  const elegido = paquete.pdfs.find(({ n }) => n === Number(pdf));
  if (!elegido) throw new ErrorUsuario(`El expediente ${paquete.titulo} no tiene el PDF ${pdf}.`);

  const { partes } = elegido;
  // Todas leen la obra ahora, antes de la primera espera: salen del mismo cálculo.
  const armadas = await Promise.allSettled(
    partes.map(({ reporte, opciones }) => c.construir(reporte, opciones)),
  );
  const motivos: string[] = [];
  // allSettled keeps the order of partes, so index i pairs each result with its title. The first
  // part takes no page-break class.
  const secciones = armadas.flatMap((armada, i) => {
    const { titulo } = partes[i]!;
    const clase = i === 0 ? "" : "salto";
    // Un período sin fotos no lleva la hoja de fotos.
    if (armada.status === "fulfilled") {
      // The part's own heading is removed because seccion receives the same title; otherwise it
      // would appear twice.
      const cuerpo = armada.value.cuerpo.replace(`<h2>${esc(titulo)}</h2>`, "");
      return cuerpo === "" ? [] : seccion(titulo, cuerpo, clase);
    }
    const error: unknown = armada.reason;
    // An unexpected failure must not be printed as if it were a missing document.
    if (!(error instanceof ErrorUsuario)) throw error;
    motivos.push(`${titulo}: ${error.message}`);
    return seccion(titulo, nota(`No se generó: ${error.message}`), clase);
  });
  // Empty parts add no section, so equal counts mean that nothing but failure notes remains. With
  // one failed part and one empty part, 1 equals 1 and the export is refused; with one failed and
  // one built, 1 against 2 lets it through. No sections at all, 0 against 0, is refused too.
  if (motivos.length === secciones.length)
    throw new ErrorUsuario(
      `${elegido.nombre}.pdf del expediente ${paquete.titulo} no tiene documentos que generar: ${motivos.join("; ") || "sin partes"}.`,
    );
  return {
    cuerpo: secciones.join(""),
    titulo: elegido.titulo,
    subtitulo: paquete.titulo,
    horizontal: partes.some(({ reporte }) => HORIZONTAL.has(reporte)),
  };
}
