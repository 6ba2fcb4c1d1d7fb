// Las normas que el programa aplica: la biblioteca empieza con ellas, y el usuario agrega su texto.
export interface NormaBase {
  /**
   * Supplies the fixed list of norms every library starts with, and the shape that added norms
   * share. ServicioNormativa lists these entries ahead of the user's own and of those the company
   * server publishes. Files, retired marks and notes are stored by id, so changing an id here
   * would detach what a user already saved under it.
   */
  readonly id: string;
  readonly titulo: string;
  /** Para qué la usa el programa. */
  readonly para: string;
}

/**
 * Ids must be unique, since lookups take the first match. If the server publishes one of these
 * ids, the title and purpose written here are the ones shown.
 */
export const NORMAS_BASE: readonly NormaBase[] = [
  {
    id: "ley-32069",
    titulo: "Ley 32069, Ley General de Contrataciones Públicas",
    para: "Contratos convocados desde el 22 de abril de 2025",
  },
  {
    id: "rlgcp",
    titulo: "Reglamento de la Ley 32069 (D.S. 009-2025-EF)",
    para: "Plazos, valorizaciones, ampliaciones y liquidación de esos contratos",
  },
  {
    id: "ley-30225",
    titulo: "Ley 30225, Ley de Contrataciones del Estado",
    para: "Contratos convocados antes de la Ley 32069",
  },
  {
    id: "rlce",
    titulo: "Reglamento de la Ley 30225 (D.S. 344-2018-EF)",
    para: "Plazos, valorizaciones, ampliaciones y liquidación de esos contratos",
  },
  {
    id: "ds-011-79-vc",
    titulo: "D.S. 011-79-VC",
    para: "Reajuste de las valorizaciones con fórmulas polinómicas",
  },
  { id: "ds-022-80-vc", titulo: "D.S. 022-80-VC", para: "Adelanto para materiales y su amortización" },
  {
    id: "rd-073-2010",
    titulo: "R.D. 073-2010-VIVIENDA",
    para: "Norma técnica de metrados para obras de edificación",
  },
  { id: "dir-017-2025", titulo: "Directiva 017-2025-OECE-CD", para: "Cuaderno de obra digital" },
  { id: "dir-018-2025", titulo: "Directiva 018-2025-OECE-CD", para: "Registro de las valorizaciones" },
  { id: "dir-005-2023", titulo: "Directiva 005-2023-CG/GMPL", para: "INFOBRAS" },
];
