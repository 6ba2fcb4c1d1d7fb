// Textos y reglas que comparten las pantallas de contrato, modificaciones y avances.

import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { textoCadena } from "../nucleo/formato";

interface DocumentoAprobacion {
  doc: string;
  fecha: string;
  estado: string;
  ids: string[];
  /** Todas las filas llevan el mismo documento, fecha y estado. */
  uniforme: boolean;
}

type Fila = Readonly<Record<string, unknown>>;

const aprobacionDe = (fila: Fila) => ({
  doc: textoCadena(fila.doc).trim(),
  fecha: textoCadena(fila.fecha),
  estado: textoCadena(fila.estado),
});

/** El documento que aprobó el contrato base; null si no tiene partidas propias. */
export function documentoAprobacion(filas: readonly Fila[]): DocumentoAprobacion | null {
  const base = filas.filter(
    fila => !esSintetica(fila) && fila.origen !== "Adicional" && (fila.cod || fila.desc),
  );
  if (!base[0]) return null;
  const primera = aprobacionDe(base[0]);
  return {
    ...primera,
    ids: base.map(({ id }) => textoCadena(id)),
    uniforme: base.every(fila => {
      const { doc, fecha, estado } = aprobacionDe(fila);
      return doc === primera.doc && fecha === primera.fecha && estado === primera.estado;
    }),
  };
}

/** Lo que se cambió en su formulario: lo demás pudo cambiarlo otra persona mientras seguía abierto. */
export const escritoEnDocumento = (documento: DocumentoAprobacion, valores: Fila): Fila =>
  Object.fromEntries(
    Object.entries(valores).filter(
      ([campo, valor]) => !documento.uniforme || (valor ?? "") !== documento[campo as keyof typeof documento],
    ),
  );

/** Tipos de modificación que aumentan el contrato. */
export const tiposQueSuman = (sumaAlzada: boolean): readonly string[] =>
  sumaAlzada ? ["Adicional"] : ["Adicional", "Mayor metrado"];

export const esDeductivoVinculado = (tipo: unknown): boolean =>
  tipo === "Deductivo vinculado" || tipo === "Deductivo vinculante";

export const campoModificacion = (clave: string): DefCampo => fieldOf("modificaciones", clave)!;
export const campoFechaContrato: DefCampo = fieldOf("contrato", "fecha")!;

/** La vista de Avances elegida por última vez; dura lo que la página. */
export const vistaAvancesRecordada: { actual: "periodo" | "registros" } = { actual: "periodo" };
