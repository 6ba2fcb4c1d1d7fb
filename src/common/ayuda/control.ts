import type { Guias } from "./guia";

export const CONTROL: Guias = {
  valorizacion: {
    titulo: "Valorización",
    consulta: true,
    fin: "Ver cuánto se cobra por lo ejecutado en el mes, de dónde sale cada cifra y en qué va su trámite ante la entidad.",
    antes: [
      "Apruebe en Avances las cantidades del mes: lo que está en borrador no se valoriza.",
      "Si la obra se reajusta, complete los índices del mes en Reajuste.",
    ],
    pasos: [
      "Elija el período en la regla «Corte» y lea el «Neto a pagar», arriba a la derecha.",
      "Si una cifra no le cuadra, pulse su nombre: se abre la pantalla de donde sale.",
      "Contraste en «Partidas valorizadas» lo del período con lo que se midió en obra.",
      "Pulse «PDF con firmas» para imprimirla.",
      "Después de cerrar el período, pulse «Agregar los períodos cerrados» y anote las fechas de presentación, informe y pago.",
      "Marque los documentos que ya tiene y pulse «Exportar para el SEACE»: deja en una carpeta lo que se presenta.",
    ],
    ejemplo:
      "En mayo la Demo ejecuta 85,142.60 de costo directo; con gastos generales y utilidad son 108,250.38. Se suman 1,732.01 de reajuste y se restan 40.59 de su deducción y 10,268.78 del adelanto: quedan 99,673.02. Con IGV, el neto a pagar es 117,614.16.",
    campos: [
      ["K", "Cuánto subieron los precios desde la fecha del presupuesto. 1.016 es un 1.6 % más."],
      ["Amortización", "La parte del adelanto que se devuelve este mes. Se descuenta de lo que se cobra."],
      ["Neto a abonar", "El neto menos la detracción y la retención del IGV: lo que llega a su cuenta."],
      ["No cuestionado", "El neto menos lo que observó el supervisor. La entidad lo paga sin esperar."],
    ],
    errores: [
      "Presentar la valorización sin cerrar el período: si después cambia un avance, el papel y el programa ya no coinciden.",
      "Tomar Falta índice por un cero: esa cifra no se puede calcular hasta completar Reajuste.",
    ],
    revisar: [
      "Que el costo directo del período sea el de sus metrados.",
      "Que la columna Estado de las partidas diga OK en todas.",
    ],
  },

  revision: {
    titulo: "Revisión",
    consulta: true,
    fin: "Saber qué impide cerrar el mes, qué conviene corregir y dónde se corrige cada cosa.",
    pasos: [
      "Empiece por las filas que necesitan revisión: pulse una y se abre su pantalla con la fila elegida.",
      "Corrija el dato y vuelva con la marca de bloqueos, a la derecha de la regla «Corte». Lo corregido ya no está en la lista.",
      "Siga con las comprobaciones que bloquean el cierre. Al pulsar una se abre la pantalla donde se resuelve.",
      "Lea las observaciones: no impiden cerrar, pero la entidad puede hacerlas suyas.",
      "Para dejar constancia, pulse «Hoja de verificación».",
    ],
    ejemplo:
      "Un avance de 120 m3 lleva la partida a 130 de 125 contratados. La fila aparece con «Revisar» y el cierre se bloquea. Púlsela, corrija la cantidad a 115 y vuelva: el bloqueo desapareció.",
    campos: [
      [
        "Resultado y criterio",
        "Lo que se halló y lo que se espera. Si el criterio es 0, no debe haber ninguno.",
      ],
      ["Informativo", "No es una falla: se muestra para que usted lo tenga en cuenta."],
    ],
    errores: [
      "Aprobar todo para quitar un bloqueo: los excesos aprobados bloquean la valorización.",
      "Tomar un OK por conformidad: dice que los datos cuadran, no que la obra esté bien hecha.",
    ],
    revisar: ["Bajo el título, que los bloqueos de cierre sean 0."],
  },

  informe: {
    titulo: "Resumen del período",
    consulta: true,
    fin: "Tener en una página cómo va la obra y cuánto se valorizó, para la entidad o la empresa.",
    antes: ["Registre los costos del mes en Costos: sin ellos el índice de costo sale mejor de lo que es."],
    pasos: [
      "Elija el período en la regla «Corte».",
      "Lea la «Lectura del período»: resume el avance y los registros abiertos de la bitácora.",
      "Pulse «Fotos del período» y elija las que lo acompañan.",
      "Pulse «PDF» y revise el documento antes de enviarlo.",
    ],
    ejemplo:
      "Al corte de mayo la Demo lleva 32.6 % valorizado frente a 32.2 % programado. Gastó 148,630.00 para valorizar 161,955.27: su índice de costo es 1.09.",
    campos: [
      ["Índice de plazo (SPI)", "Lo valorizado entre lo programado. Menos de 1 es atraso."],
      ["Índice de costo (CPI)", "Lo valorizado entre el costo real. Menos de 1 es pérdida."],
    ],
    revisar: ["Que el neto sea el de Valorización y que el período sea el que va a informar."],
  },
};
