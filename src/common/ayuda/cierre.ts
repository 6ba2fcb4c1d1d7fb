import type { Guias } from "./guia";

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
};
