// Ayuda de Preferencias, Biblioteca, Ayuda, Actualizaciones y Nube.
import type { Guias } from "./guia";

/**
 * Holds the guides for the screens around a project rather than its figures: settings and backups,
 * the reusable library, help search, updates, and sharing. It is constant data with no logic, and
 * the guides for help, updates and the cloud carry consulta while the other two omit it. Some
 * instructions span two guides: the cloud one sends the reader to Preferencias to connect a
 * server, and that guide explains who supplies the access key, so a change to either flow touches
 * both texts. The restore example depends on restoring into a new project, which is why it ends by
 * copying the lost rows back into the original.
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
      [
        "Guardar los reportes sin preguntar dónde",
        "Quedan todos en la carpeta Reportes, al lado de la de sus obras.",
      ],
      ["Densidad compacta", "Filas más bajas y textos algo menores: caben más partidas en pantalla."],
      [
        "Marevia Cloud",
        "El servidor de su empresa, si tiene uno. La clave de acceso la da quien lo administra.",
      ],
      ["Respaldo de cierre", "Copia fija que se guarda al cerrar un período. No se borra nunca."],
      [
        "Modo internacional",
        "Cambia moneda, impuesto e identificadores, y deja de lado las normas peruanas.",
      ],
    ],
    errores: [
      "Activar el modo internacional para una obra peruana: se ocultan los controles de ley y los índices del INEI.",
      "Llevar a otro equipo el archivo de un respaldo: puede ir sin sus fotos. Restáurelo y copie la obra restaurada.",
    ],
    revisar: [
      "El membrete y el logo, en el primer reporte que exporte.",
      "Que la obra restaurada abra y tenga los datos que buscaba.",
    ],
  },
  biblioteca: {
    titulo: "Biblioteca",
    fin: "Reunir partidas con su análisis, recursos con su precio e índices publicados, para usarlos en cualquier obra.",
    antes: [
      "Tenga a mano un presupuesto en Excel o una obra suya, si quiere empezar con sus propios precios.",
    ],
    pasos: [
      "Busque por código o descripción. «Partidas» y «Recursos» cambian lo que se lista.",
      "Con una obra abierta, pulse «Insertar en la obra» en la partida que necesita: llega con su análisis y sus recursos.",
      "Para llenarla, use «Importar catálogo…» o, con una obra terminada, «Guardar esta obra…».",
      "Cargue con «Índices desde archivo…» los índices que publica el INEI.",
    ],
    ejemplo:
      "Terminó el presupuesto de una escuela. Pulse «Guardar esta obra…» y escriba de qué obra son. En la siguiente, busque columna e inserte la partida: solo revisa los precios.",
    campos: [
      ["Precio", "Costo de referencia de la partida con los precios guardados en su biblioteca."],
      ["Líneas", "Cuántos recursos tiene su análisis."],
      ["Origen", "El archivo o la obra de donde vino."],
    ],
    errores: ["Insertar una partida sin revisar la fecha de sus precios."],
    revisar: ["Los precios y el rendimiento de cada partida que inserte."],
  },
  ayuda: {
    titulo: "Ayuda",
    consulta: true,
    fin: "Encontrar cómo se hace algo, aunque no se recuerde en qué pantalla está.",
    antes: ["No hace falta internet ni una obra abierta."],
    pasos: [
      "Escriba lo que busca, por ejemplo adelanto o plazo.",
      "Elija la guía y pulse «Ir a la pantalla», o guárdela en PDF para leerla en la obra.",
      "Si algo falla, pulse «Enviar diagnóstico…», lea lo que contiene y guárdelo para quien le da soporte.",
    ],
    ejemplo: "No recuerda dónde se anota un cobro. Escriba cobro: la guía de Cobros dice qué campos llenar.",
    campos: [
      ["Diagnóstico", "Versión, equipo, cantidad de datos y últimas anotaciones, sin nombres ni rutas."],
    ],
    errores: ["Escribir la pregunta entera: con una o dos palabras se encuentra más."],
    revisar: ["Que el diagnóstico no tenga nada que prefiera no compartir."],
  },
  actualizaciones: {
    titulo: "Actualizaciones",
    consulta: true,
    fin: "Saber qué versión usa y cómo pasar a la siguiente.",
    antes: ["Guarde y cierre sus obras."],
    pasos: [
      "Compare la versión con la que le entregaron.",
      "Si ve «Buscar ahora», púlselo: la versión nueva se descarga y se instala sola.",
      "Si no, cierre Marevia, reemplace la carpeta del programa y ábralo de nuevo.",
    ],
    ejemplo: "Recibió la carpeta de la versión nueva en una memoria: cópiela encima de la anterior.",
    campos: [["Versión", "La que queda escrita en cada obra que guarda."]],
    errores: ["Abrir en una versión antigua una obra guardada con una más nueva."],
    revisar: ["Que sus obras recientes se abran."],
  },
  nube: {
    titulo: "Nube y sincronización",
    consulta: true,
    fin: "Ver dónde está guardada la obra y cómo trabajarla entre varias personas.",
    antes: ["Si su empresa tiene un servidor, pida la dirección y su clave de acceso a quien lo administra."],
    pasos: [
      "Vea la carpeta del archivo con «Mostrar el archivo».",
      "Revise la fecha del último respaldo; con «Ver respaldos» se recupera uno.",
      "Para compartirla, guárdela en una carpeta que los demás también vean.",
      "Si su empresa tiene un servidor de Marevia, conéctelo en Preferencias, pulse «Compartir esta obra» y agregue a los participantes: así trabajan todos a la vez.",
    ],
    ejemplo:
      "El residente y el asistente usan la misma carpeta compartida. Mientras uno trabaja, el otro abre la obra en solo lectura.",
    campos: [
      ["Último respaldo", "Copia que Marevia guardó sola en este equipo."],
      [
        "Conflictos",
        "Lo que usted escribió y no quedó porque otra persona cambió lo mismo. «Recuperar» lo trae de vuelta, sin tocar lo demás.",
      ],
    ],
    errores: ["Copiar la obra a dos equipos y editar las dos: no se vuelven a juntar."],
    revisar: ["Que quien llega después vea sus cambios al abrir la obra."],
  },
};
