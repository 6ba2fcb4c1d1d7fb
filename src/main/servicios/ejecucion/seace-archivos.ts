// Los archivos del expediente para el SEACE, con la ficha de la que se copia el formulario.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { ExpedienteSeace, PdfSeace } from "./seace";

const MAX_PDF = 3;
const MAX_FOTOS = 2;
const MB = 1024 * 1024;
const MAX_MB_PDF = 350;
const FICHA = "Ficha del formulario SEACE.txt";
/** Con estos nombres se reconoce lo que dejó otra exportación. */
const NOMBRES = [
  "1 Valorización.pdf",
  "2 Sustentos.pdf",
  "3 Informe del supervisor.pdf",
  ...Array.from({ length: MAX_FOTOS }, (_, i) => `Foto ${i + 1}.jpg`),
];

export interface ArchivoSeace {
  nombre: string;
  bytes: Uint8Array;
}

/**
 * Sections with no elements vanish along with their heading and the blank line before it. Lines
 * are joined with CRLF.
 */
function textoFicha(paquete: ExpedienteSeace, obra: string): string {
  const { titulo, ficha, pdfs, fotos, adjuntos, avisos } = paquete;
  const lista = (rotulo: string, elementos: readonly string[]) =>
    elementos.length > 0 ? ["", rotulo, ...elementos.map(elemento => `- ${elemento}`)] : [];
  return [
    `Ficha del formulario del SEACE · ${obra}`,
    titulo,
    "",
    ...ficha.map(({ campo, valor }) => `${campo}: ${valor}`),
    ...lista("Archivos del paquete:", [
      ...pdfs.map(({ nombre, partes }) => `${nombre}.pdf: ${partes.map(parte => parte.titulo).join("; ")}`),
      ...(fotos ? [`hasta ${MAX_FOTOS} fotos JPG (las elegidas en la Galería)`] : []),
    ]),
    ...lista("Adjuntos que agrega usted (Directiva 018-2025-OECE-CD, anexo):", adjuntos),
    ...lista("Avisos:", avisos),
    "",
    `El SEACE recibe hasta ${MAX_PDF} PDF de ${MAX_MB_PDF} MB como máximo cada uno y, en la obra principal, hasta ${MAX_FOTOS} fotos JPG de 10 MB. Una vez presentada, la valorización no se modifica (Directiva 018-2025-OECE-CD, 10.3.5).`,
  ].join("\r\n");
}

interface Proveedores {
  /** Lee toda la obra antes de su primera espera. */
  pdf(pdf: PdfSeace): Promise<Uint8Array>;
  /**
   * Synchronous, and may throw an ErrorUsuario, which becomes a notice instead of stopping the
   * export.
   */
  fotos(): readonly { readonly bytes: Uint8Array }[];
  /** El archivo ya está en la carpeta de destino. */
  existe(nombre: string): boolean;
}

/**
 * Requests PDFs and photos before its first wait, then collects the results, looks for leftovers
 * in the folder and writes the form sheet. Files come out as PDFs, photos and sheet, in that
 * order.
 */
export async function archivosSeace(
  paquete: ExpedienteSeace,
  obra: string,
  proveedores: Proveedores,
): Promise<{ archivos: ArchivoSeace[]; avisos: string[] }> {
  // A copy, so that notices added here do not alter the package received.
  const avisos = [...paquete.avisos];
  const archivos: ArchivoSeace[] = [];
  // Todos se piden a la vez: mientras se imprime el primero, el usuario puede cambiar de período.
  const pedidos = paquete.pdfs.slice(0, MAX_PDF).map(pdf => proveedores.pdf(pdf));
  const fotos = paquete.fotos ? elegidas(proveedores, avisos) : [];

  // Waits for all of them even if one fails, and keeps the order of the requests, which lets the
  // index below find the matching PDF in the package.
  const impresos = await Promise.allSettled(pedidos);
  impresos.forEach((impreso, i) => {
    const { n, nombre } = paquete.pdfs[i]!;
    if (impreso.status === "rejected") {
      const motivo: unknown = impreso.reason;
      // The PDF with n equal to 1 is indispensable, so its failure aborts the export, as does any
      // error not meant for the user. Another PDF that fails with an ErrorUsuario is left out with
      // a notice.
      if (n === 1 || !(motivo instanceof ErrorUsuario)) throw motivo;
      avisos.push(`${nombre}.pdf no se generó: ${motivo.message}`);
      return;
    }
    const bytes = impreso.value;
    // An oversized PDF is still delivered; the notice leaves the decision to the user. Exactly 350
    // MB passes without one.
    if (bytes.length > MAX_MB_PDF * MB)
      avisos.push(
        `${nombre}.pdf pesa ${(bytes.length / MB).toFixed(1)} MB y el SEACE recibe hasta ${MAX_MB_PDF} MB por PDF: reduzca las fotos o divida el documento.`,
      );
    archivos.push({ nombre: `${nombre}.pdf`, bytes });
  });
  archivos.push(...fotos);

  // Runs once the list is complete: if the second PDF failed this time but an earlier copy remains
  // in the folder, that copy is pointed out.
  for (const nombre of NOMBRES)
    if (!archivos.some(archivo => archivo.nombre === nombre) && proveedores.existe(nombre))
      avisos.push(
        `La carpeta conserva «${nombre}», que esta exportación no escribió: compruebe que corresponde a esta valorización antes de presentarla.`,
      );
  // Built last because it prints the notices gathered above. The leading byte order mark marks the
  // text as UTF-8 for programs that open it.
  const ficha = `\uFEFF${textoFicha({ ...paquete, avisos }, obra)}`;
  archivos.push({ nombre: FICHA, bytes: new TextEncoder().encode(ficha) });
  return { archivos, avisos };
}

/**
 * A user error yields a notice and no photos; any other error goes up.
 */
function elegidas({ fotos }: Proveedores, avisos: string[]): ArchivoSeace[] {
  try {
    return fotos()
      .slice(0, MAX_FOTOS)
      .map(({ bytes }, i) => ({ nombre: `Foto ${i + 1}.jpg`, bytes }));
  } catch (error) {
    if (!(error instanceof ErrorUsuario)) throw error;
    avisos.push(`Fotos: ${error.message}`);
    return [];
  }
}
