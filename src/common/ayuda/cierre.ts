/*
 * Gives the help texts for closing a month and for looking back at closed months and at the
 * register of changes. It is plain data with no logic: the record is spread into `AYUDAS_FLUJO` in
 * index.ts, which the page shows and the main process prints. The import is type-only, so it
 * leaves nothing at run time. Keys have to stay unique across the records joined there, because a
 * key repeated in a later spread replaces the whole earlier guide without warning.
 */
import type { Guias } from "./guia";

/**
 * `cierre` is the guide whose steps change data, and it goes without `consulta`; the other three
 * carry it and have no `antes`. The examples share their figures with other guides, so change them
 * together: the May net of 117,614.16 is the result worked out under `valorizacion` in control.ts,
 * and the 840 m2 of setting-out with 430 done in April is the case in `avances`, where the missing
 * 410 are done in May. In `registro`, 153 days against 150 is the three-day extension. Names
 * between « » quote labels on screen, so renaming a button means editing them here too.
 */
export const CIERRE: Guias = {
  cierre: {
    titulo: "Cierre de períodos",
    fin: "Dejar fijas las cifras del mes, para que nada de lo que se cambie después las mueva.",
    antes: ["Apruebe los avances del mes y resuelva los bloqueos de Revisión."],
    pasos: [
      "Siga los cuatro botones de arriba: observaciones, valorización, fotos e informe.",
      "Si no puede cerrar, lea la línea de estado: dice el motivo. La tabla muestra qué condición falta.",
      "Pulse «Cerrar período», confirme la fecha y compare el neto que se le muestra con el de su valorización.",
      "Elija el período siguiente en la regla «Corte» y siga con él.",
    ],
    ejemplo:
      "La valorización de mayo da un neto de 117,614.16. Al cerrarla el 31/05/2026 esa cifra queda guardada. Si en junio cambia el precio de un recurso, mayo sigue en 117,614.16.",
    campos: [
      ["Reabrir último", "Borra el último cierre para corregirlo. Pide el motivo, que queda en el Registro."],
      ["Suma de control", "Cambia si alguien altera las cifras guardadas."],
    ],
    errores: [
      "Cerrar con avances en borrador: no entran en el mes y hay que valorizarlos en el siguiente.",
      "Reabrir para corregir un exceso pequeño: basta registrar una cantidad negativa en el período abierto.",
    ],
    revisar: ["Que la regla muestre el período como cerrado y que el neto guardado sea el que presentó."],
  },

  cierres: {
    titulo: "Historial de cierres",
    consulta: true,
    fin: "Ver las cifras con que se cerró cada mes y comprobar que nadie las cambió.",
    pasos: [
      "Busque el mes y lea su neto: es el que se presentó.",
      "Vaya a la derecha hasta la columna Integridad. Si no dice OK, alguien cambió algo después del cierre.",
      "Para ver sus partidas, pase a la pestaña «Detalle por partida».",
    ],
    ejemplo:
      "La entidad pide el reajuste que se pagó en abril. Elija la fila de abril y léalo en la columna Reajuste: es el de la valorización, aunque después cambiaran los índices.",
    campos: [
      ["Suma de control", "Un número que sale de todas las cifras del cierre. Si una cambia, él cambia."],
      ["Avances vs cierre", "Si lo registrado en Avances sigue siendo lo que se cerró."],
    ],
    errores: ["Buscar cómo corregir una cifra: reabra el mes en «Cerrar período», si es el último."],
    revisar: ["Que cada mes valorizado tenga su fila."],
  },

  cierredetalle: {
    titulo: "Detalle de cierres",
    consulta: true,
    fin: "Saber cuánto se valorizó de cada partida en un mes ya cerrado.",
    pasos: [
      "Elija el período arriba, o todos para seguir una partida desde el principio.",
      "Pulse el embudo y escriba el código o el nombre de la partida.",
      "Compare lo acumulado con lo vigente: la diferencia es lo que queda por ejecutar.",
    ],
    ejemplo:
      "El trazo tiene 840 m2 contratados. El cierre de abril dice 430 en el período y 430 acumulados: faltan 410.",
    campos: [["ID de cierre", "Cambia si el mes se reabre y se cierra otra vez."]],
    errores: ["Comparar un cierre con los precios de hoy: guarda los del día en que se cerró."],
    revisar: ["Que el total del período sea el costo directo de su valorización."],
  },

  registro: {
    titulo: "Registro",
    consulta: true,
    fin: "Saber quién cambió algo importante del contrato, cuándo y con qué documento.",
    pasos: [
      "Elija el tipo de anotación y las fechas, para no leerlo todo.",
      "Elija una fila: abajo se lee entera.",
      "Pulse «PDF» para entregarlo. Sale lo que tenga filtrado.",
    ],
    ejemplo:
      "El plazo dice 153 días y el contrato 150. Elija «Cambios contractuales»: ahí está la ampliación de tres días, con su resolución.",
    campos: [["Usuario", "El nombre que cada equipo tiene en Preferencias."]],
    errores: ["Querer borrar una anotación: el registro solo crece."],
    revisar: ["Que cada cambio de plazo, tasas o fórmula tenga su documento."],
  },
};
