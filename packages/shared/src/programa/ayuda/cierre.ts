// Ayuda de las pantallas de cierre de períodos, registro, recepción, constatación física y liquidación.
import type { Guias } from "./guia";

/**
 * Supplies the on-screen help for closing periods and for what follows from it, up to reception,
 * inventory and settlement. It is constant data keyed by screen, with no logic; `Guias` is a
 * type-only import, so shape errors show only at type checking. Within an entry the order of
 * `pasos` is the order the user works in, and `campos` holds pairs of label and explanation.
 * Figures are typed text that nothing recalculates, so an example must be edited as a whole:
 * 698,350.49 owed less 105,689.64 collected gives 592,660.85. That collected amount is also the
 * sum of the two payments in the `cobros` example of `CONTROL`.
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
    antes: ["Cierre al menos un período: hasta entonces no hay nada que ver."],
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
    antes: ["Cierre al menos un período: el detalle se guarda con él."],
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
    antes: ["Tenga una idea de la fecha del cambio que busca."],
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

  recepcion: {
    titulo: "Recepción de obra",
    fin: "Llevar la obra del aviso de que terminó hasta el acta de recepción, sin que se pase ningún plazo.",
    antes: ["Registre aquí los planos post construcción: la última valorización los pide para cerrar."],
    pasos: [
      "Anote en la fila nueva del trámite el asiento y la fecha en que se pidió la recepción. Arriba verá hasta cuándo hay para cada paso.",
      "Si el comité observa la obra, elija «Pliego de observaciones» como resultado, ponga su fecha y anote cada observación.",
      "Cambie a «Subsanada» cada una que corrija. Si se pasó del plazo, pulse «Llevar a Penalidades».",
      "Pulse «Usar el valorizado acumulado donde falte» y corrija solo las partidas que salieron distintas en su planilla de post construcción.",
      "Con la obra conforme, escriba la fecha de recepción y pulse «Acta o pliego» para imprimirla.",
    ],
    ejemplo:
      "Con 153 días de plazo hay 16 para corregir lo observado. Si el pliego es del 08/07/2026, vencen el 24/07/2026. Se corrigió el 27/07/2026: son 3 días de mora.",
    campos: [
      ["Metrado final", "Toda la cantidad construida de la partida, no lo que cambió. Con ella se liquida."],
      ["Monto de la diferencia", "Lo que se cobrará de más o de menos frente a lo ya valorizado."],
      ["Recepción parcial", "Cuando la entidad recibe solo un componente. La fila dice cuál."],
    ],
    errores: [
      "Escribir en «Metrado final» solo lo que aumentó: si se valorizaron 143 m3 y fueron 145, es 145.",
    ],
    revisar: ["Que no queden observaciones pendientes.", "Que cada partida que cambió tenga su sustento."],
  },

  liq_contrato: {
    titulo: "Liquidación del contrato",
    fin: "Saber cuánto queda por pagar y a quién, y presentar la liquidación a tiempo.",
    antes: [
      "Cierre todos los meses y registre en Recepción la fecha del acta.",
      "Anote en Cobros lo que ya pagó la entidad.",
    ],
    pasos: [
      "Lea el saldo en el título del primer cuadro. Debajo está cada concepto que lo forma.",
      "Agregue en «Otros conceptos (con su artículo y documento)» lo que el programa no calcula: una indemnización, un incentivo, una multa.",
      "Pulse «Liquidación del contrato» para imprimirla con sus formatos.",
      "Al presentarla, anote la fecha en la fila nueva del trámite. Verá hasta cuándo debe responder la entidad.",
      "Si el supervisor o la entidad calculan otra cosa, pulse «Precargar desde el F-01» y escriba sus importes al lado.",
    ],
    ejemplo:
      "A la obra le corresponden 698,350.49 con IGV y cobró 105,689.64. El saldo a favor del contratista es 592,660.85.",
    campos: [
      ["Calculado", "Lo que corresponde por el concepto, con el metrado final y los índices definitivos."],
      ["Valorizado", "Lo que ya reconocieron las valorizaciones cerradas."],
      ["Por pagar", "Lo calculado menos lo pagado."],
      ["Consentida", "Nadie la observó dentro del plazo: queda firme."],
    ],
    errores: [
      "Liquidar con un mes abierto: el saldo cambiará al cerrarlo.",
      "Anotar como otro concepto algo que ya está en el cuadro: se cuenta dos veces.",
    ],
    revisar: [
      "Que la conciliación no muestre una diferencia.",
      "Que no falten entregables: sin ellos no se paga el saldo.",
    ],
  },

  liquidacion: {
    titulo: "Liquidación económica",
    consulta: true,
    fin: "Ver en una sola página qué se contrató, qué se valorizó, qué se cobró y qué falta.",
    antes: ["Cierre los períodos y anote los cobros: las cifras salen de ellos."],
    pasos: [
      "Lea la línea de color: dice si la obra está conciliada o qué falta.",
      "Si una cifra no le cuadra, pulse uno de los cuatro botones de arriba para ir a sus datos.",
      "Pulse «Resultado interno» para imprimir el margen. No lo entregue con la liquidación.",
    ],
    ejemplo:
      "Dice que queda un saldo de obra de 4,000.00. Hay una partida sin terminar de valorizar, o falta registrar el deductivo que la redujo.",
    campos: [
      ["Saldo neto por cobrar", "Lo valorizado menos lo cobrado y lo que se descuenta en la liquidación."],
      ["Margen", "Lo valorizado menos lo que costó, solo de los meses cerrados."],
    ],
    errores: ["Presentarla a la entidad: la que se presenta está en la pestaña «Liquidación del contrato»."],
    revisar: ["Que la línea de color empiece por Conciliado."],
  },

  constatacion: {
    titulo: "Constatación física e inventario",
    fin: "Dejar constancia de lo que hay en la obra cuando el contrato se resuelve, para liquidar con eso.",
    antes: ["Apruebe en Avances todo lo ejecutado hasta el día de la constatación."],
    pasos: [
      "Anote la fecha, el número del acta y quiénes participaron.",
      "Pulse «Precargar desde el contrato»: trae cada partida con lo ejecutado hasta ese día.",
      "Corrija las cantidades que salieron distintas en el campo.",
      "Agregue los materiales y equipos que quedan en la obra. Si no tienen cantidad ni precio, escriba solo su monto.",
      "Pulse «Acta de constatación» e imprímala para las firmas.",
    ],
    ejemplo:
      "Según los avances hay 86 m3 de concreto y en la obra se miden 84. Escriba 84: el acta y la liquidación dirán lo mismo.",
    campos: [
      ["Metrado constatado", "Lo que se midió en la obra ese día."],
      ["Importe (metrado × PU)", "Lo calcula el programa con el precio del contrato."],
    ],
    errores: ["Precargar con la fecha de la carta de resolución: es la del día en que se midió."],
    revisar: [
      "Que diga que el metrado final es el inventario de las partidas.",
      "Que en el trámite de la liquidación esté la causa de la resolución.",
    ],
  },
};
