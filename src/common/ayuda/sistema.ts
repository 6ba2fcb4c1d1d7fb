/*
 * Gives the help text for the preferences screen, which also covers restoring a project from a
 * backup. It is plain data, and its record is the last one spread into `AYUDAS_FLUJO`, so a key
 * added here that already exists elsewhere would win over the other guide.
 */
import type { Guias } from "./guia";

/**
 * The steps and the example rest on one rule: restoring creates a new project and leaves the
 * original alone. That is why the example copies the lost rows from the restored project and
 * pastes them into the user's own, keeping the work done since the backup.
 */
export const SISTEMA: Guias = {
  preferencias: {
    titulo: "Preferencias",
    fin: "Ajustar cómo se ve Marevia, con qué nombre firma sus cambios y qué membrete llevan sus reportes; y recuperar una obra desde un respaldo.",
    antes: ["Tenga a la mano el RUC y el logo de su empresa (PNG, JPG o WEBP)."],
    pasos: [
      "Escriba su nombre: queda en el registro de los cambios de cada obra.",
      "Complete el membrete y pulse «Elegir logo». Los reportes siguientes lo llevarán.",
      "Elija el tema y la densidad que le resulten más cómodos.",
      "Para recuperar una obra, búsquela en «Respaldos» y pulse «Restaurar». Se crea una obra nueva; la original no se toca.",
    ],
    ejemplo:
      "Ayer borró varios recursos por error y siguió trabajando. En «Respaldos», elija una copia anterior y pulse «Restaurar». Se abre la obra restaurada: copie de Recursos las filas que faltan, vuelva a abrir la suya desde Inicio y péguelas en la fila +.",
    campos: [
      ["Membrete", "Empresa, RUC y línea inferior que encabezan los PDF y los libros de Excel."],
      ["Densidad compacta", "Filas más bajas y textos algo menores: caben más partidas en pantalla."],
      ["Respaldo de cierre", "Copia fija que se guarda al cerrar un período. No se borra nunca."],
      [
        "Modo internacional",
        "Cambia moneda, impuesto e identificadores, y deja de lado las normas peruanas.",
      ],
    ],
    errores: [
      "Activar el modo internacional para una obra peruana: se ocultan los controles de ley y los índices del INEI.",
    ],
    revisar: [
      "El membrete y el logo, en el primer reporte que exporte.",
      "Que la obra restaurada abra y tenga los datos que buscaba.",
    ],
  },
};
