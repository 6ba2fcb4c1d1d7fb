/*
 * Gives the help texts for following a contract month by month: what is charged, what blocks the
 * closing, the summary, the curve, the price adjustment and the index codes. As plain data, it
 * takes effect when index.ts spreads it into `AYUDAS_FLUJO`. The guides lean on one another:
 * `reajuste` explains the K that `valorizacion` applies, `revision` covers the blocks that stop a
 * closing, and `informe` and `calendario` read the same May figures from two sides. A change to
 * the worked case in one of them therefore has to be carried to the others.
 */
import type { Guias } from "./guia";

/**
 * The May figures can be checked by hand. 108,250.38 × 0.016 gives the adjustment of 1,732.01;
 * adding it and taking away 40.59 and 10,268.78 leaves 99,673.02, and × 1.18 that is 117,614.16.
 * The value earned, 161,955.27, gives a CPI of 1.09 over the cost of 148,630.00 and an SPI of 1.01
 * over the planned 160,141.06. In `revision`, 120 m3 reaching 130 means 10 came before, so 115
 * lands exactly on the 125 contracted. In `reajuste`, 0.332 × 1.03 is 0.34196, rounded to 0.342.
 * `reajuste` is the guide here without `consulta`.
 */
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

  calendario: {
    titulo: "Curva S y calendario",
    consulta: true,
    fin: "Ver mes a mes lo programado, lo valorizado y lo que queda por cobrar, en una curva y en una tabla.",
    antes: ["Complete la Programación valorizada: es la línea con que se compara."],
    pasos: [
      "Mire en la curva si lo valorizado va por encima o por debajo de lo programado.",
      "Pulse «+ Costo real» para saber si además se gasta más de lo que se cobra.",
      "Lea en la tabla cómo se llega al neto de cada mes. Elija una celda y abajo verá el resumen de su período.",
      "Si un mes se amortiza un monto distinto del calculado, escríbalo en las columnas de ingreso, a la derecha.",
      "Pulse «PDF» para adjuntar el calendario a su informe.",
    ],
    ejemplo:
      "Al cierre de mayo se habían programado 160,141.06 y se valorizaron 161,955.27. El índice de plazo es 1.01: la obra va en fecha.",
    campos: [
      ["CD", "Costo directo: sin gastos generales, utilidad ni IGV."],
      [
        "Regularización sugerida",
        "Lo que falta cobrar, o devolver, porque el índice definitivo salió distinto del provisional.",
      ],
    ],
    errores: ["Querer corregir un mes cerrado: su importe es el que se cobró y no se edita."],
    revisar: ["Que el total programado sea el costo directo del contrato."],
  },

  reajuste: {
    titulo: "Reajuste",
    fin: "Registrar la fórmula polinómica del contrato y los índices de cada mes. De aquí sale el K, que actualiza lo que se cobra.",
    antes: [
      "Tenga la fórmula del expediente. Si la armó en Polinómica, cópiela desde ahí.",
      "Registre en Proyecto la fecha del presupuesto y el área geográfica.",
    ],
    pasos: [
      "Compruebe los monomios con los del expediente: el índice, el coeficiente y su valor base.",
      "Cada mes pulse «Completar índices»: toma los publicados que tiene el programa.",
      "Si falta alguno, cárguelo con «Índices desde archivo» o escríbalo en su período.",
      "Si el INEI todavía no lo publica, use el último a cuenta: el período queda Provisional.",
      "Lea el K de cada período en la última tabla.",
    ],
    ejemplo:
      "La mano de obra pesa 0.332 y su índice subió de 100.00 a 103.00. Su término es 0.332 × 103 ÷ 100 = 0.342. La suma de todos los términos es el K: con 1.016 se cobra un 1.6 % más.",
    campos: [
      ["Io", "El índice del mes del presupuesto. No cambia durante la obra."],
      ["Ka", "El K del mes en que se pagó un adelanto. Con él se descuenta el reajuste de ese dinero."],
      [
        "Provisional",
        "Se cobra con un índice anterior. Al publicarse el del mes, la diferencia se regulariza.",
      ],
    ],
    errores: [
      "Mezclar un índice de la base 1992 con uno de 2025: el K sale absurdo. Use «Enlazar a base dic. 2025».",
      "Escribir 0 donde falta un índice: déjelo vacío.",
      "Comparar el K con una hoja que promedia los cocientes: el decreto promedia los índices y redondea cada producto al milésimo, y por eso difieren.",
    ],
    revisar: ["Que la suma de coeficientes sea 1.000.", "Que el período que va a valorizar tenga su K."],
  },

  iu: {
    titulo: "Índices IU",
    consulta: true,
    fin: "Consultar los códigos con que el INEI agrupa los insumos. Cada recurso lleva uno, y con él entra en la fórmula de reajuste.",
    pasos: [
      "Escriba en el buscador parte del nombre: cemento, acero, madera.",
      "Anote el código y póngalo en el recurso, en la columna IU de Recursos.",
      "Si el INEI publica un código nuevo, agréguelo en la última fila.",
    ],
    ejemplo: "Busque cemento: el Portland es el 21. Ese es el IU de la bolsa de cemento en Recursos.",
    campos: [
      ["Base", "El año de la serie a la que pertenece el código."],
      ["Reagrupado en", "El código que lo reemplaza en la serie nueva."],
    ],
    errores: ["Buscar aquí el valor del mes: los valores están en Reajuste."],
    revisar: ["Que ningún recurso del presupuesto tenga el IU vacío."],
  },
};
