// Guías paso a paso de las pantallas, para leer sin conexión.

export interface GuiaFlujo {
  titulo: string;
  /** Pantalla que se lee en lugar de llenarse. */
  consulta?: boolean;
  /** Para qué sirve la pantalla. */
  fin: string;
  /**
   * Optional like errores, whereas pasos, campos and revisar must be given. Code that walks a
   * guide has to cope with undefined here and in errores, not just with an empty list.
   */
  antes?: readonly string[];
  pasos: readonly string[];
  ejemplo: string;
  /** Dato y significado. */
  campos: readonly (readonly [string, string])[];
  errores?: readonly string[];
  /**
   * Required, so a guide with nothing to check must say so with an empty list.
   */
  revisar: readonly string[];
}

/**
 * The key is a plain string, so the compiler does not notice a misspelt screen name: such a lookup
 * simply yields undefined. The preferencias guide sets no consulta, so that field reads as
 * undefined, which counts as false in a condition. Readonly holds at compile time only; nothing is
 * frozen at run time, and a cast that writes here would change the guide for every importer.
 */
export const AYUDAS_FLUJO: Readonly<Record<string, GuiaFlujo>> = {
  preferencias: {
    titulo: "Preferencias",
    fin: "Ajustar cómo se ve Marevia, con qué nombre firma sus cambios y qué membrete llevan sus reportes; y recuperar una obra desde un respaldo.",
    antes: ["Tenga a la mano el RUC y el logo de su empresa (PNG, JPG o WEBP)."],
    pasos: [
      "Escriba su nombre: queda en el registro de cada cambio protegido.",
      "Complete el membrete con los datos y el logo de su empresa. Los reportes siguientes lo llevarán.",
      "Elija el tema y la densidad que le resulten más cómodos.",
      "Para recuperar una obra, búsquela en Respaldos y pulse Restaurar: se crea una obra nueva y la original no se toca.",
    ],
    ejemplo:
      "Se borró por error una hoja de metrados y ya se guardó la obra. En Respaldos, elija la copia de la mañana, pulse Restaurar y dé un nombre a la obra nueva. Abra las dos y copie la hoja que falta.",
    campos: [
      ["Membrete", "Nombre, RUC y línea inferior que encabezan los reportes."],
      ["Vista compacta", "Filas más bajas y textos algo menores: caben más partidas en pantalla."],
      ["Respaldo de cierre", "Copia fija que se guarda al cerrar un período. No se borra nunca."],
      [
        "Modo internacional",
        "Cambia moneda, impuesto e identificadores, y deja de lado las normas peruanas.",
      ],
    ],
    errores: [
      "Elegir el modo internacional en una obra peruana: se ocultan los controles de ley y los índices del INEI.",
    ],
    revisar: [
      "El membrete y el logo, en el primer reporte que exporte.",
      "Que la obra restaurada abra y tenga los datos que buscaba.",
    ],
  },
};
