// Ayuda de valorización, informes, Revisión, curva S, reajuste, penalidades, costos, cobros e INFOBRAS.
import type { Guias } from "./guia";

/**
 * Supplies the help for the monthly cycle: valuing work, reporting it, checking it, adjusting
 * prices, and following costs and payments. Several examples share one demo project, so a figure
 * changed in one entry must be changed in the others and in `CIERRE`, which repeats the net of
 * 117,614.16. That net is 108,250.38 + 1,732.01 - 40.59 - 10,268.78 = 99,673.02, times 1.18 for
 * IGV. The 161,955.27 valued to May recurs too: over 160,141.06 scheduled it gives 1.01, and over
 * 147,270.00 of direct spending 1.100. `consulta` is set on some entries and left out of the rest,
 * never written as false.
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

  informe_residente: {
    titulo: "Informe del residente",
    fin: "Tener listo el informe mensual del residente sin copiar una sola cifra: usted solo escribe lo que vio en obra.",
    antes: [
      "Apruebe los avances del mes y complete su Bitácora: de ahí salen los metrados y las ocurrencias.",
      "Revise en Proyecto los nombres del residente y del supervisor.",
    ],
    pasos: [
      "Elija el período en la regla de arriba. No cambia el período de corte de la obra.",
      "Recorra las secciones de la izquierda. El punto azul dice que Marevia ya la llenó; el gris, que falta su texto.",
      "Escriba. Se guarda solo, y una línea en blanco separa dos párrafos.",
      "En los trabajos ejecutados, pulse «Agregar partidas del período» para no escribir la lista.",
      "Arrastre las fotos al panel fotográfico y ponga a cada una su leyenda.",
      "Quite la marca de las secciones que no van: las demás se vuelven a numerar.",
      "Pulse «Vista previa» y, si está conforme, «PDF» para firmar o «Word» para seguir editando.",
    ],
    ejemplo:
      "El informe de mayo de la Demo sale con 13 secciones. Sin escribir nada ya trae la valorización de 117,614.16, la curva S, 21 metrados, 7 asientos y 7 fotos: faltan los trabajos, la seguridad y las conclusiones.",
    campos: [
      ["Informe N°", "El de la portada y el nombre del archivo. Si no lo cambia, es el del período."],
      ["Fecha del informe", "La que va junto a las firmas. Si no la cambia, es el último día del período."],
      [
        "Leyenda",
        "Lo que se lee bajo la foto en este informe. En la galería y en otros documentos no cambia.",
      ],
    ],
    errores: [
      "Escribir en el texto cifras que ya están en las tablas: si luego se corrige un avance, se contradicen.",
      "Dejar el informe para después de cerrar el período: sus textos y sus fotos ya no se podrían cambiar.",
    ],
    revisar: [
      "Que ninguna sección incluida haya quedado sin información.",
      "Que cada foto tenga leyenda y fecha.",
    ],
  },

  revision: {
    titulo: "Revisión",
    consulta: true,
    fin: "Saber qué impide cerrar el mes, qué conviene corregir y dónde se corrige cada cosa.",
    antes: ["Registre los avances y los índices del mes: sin ellos casi todo aparece por corregir."],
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
    errores: ["Enviar el de otro período: el informe sale del que está elegido en la regla «Corte»."],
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
    antes: ["Tenga a mano la lista de insumos que todavía no llevan su código."],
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

  penalidades: {
    titulo: "Penalidades",
    fin: "Ver cuánto se descuenta al contratista, por qué y si llega al tope del contrato.",
    antes: ["Elija en Proyecto cuándo se descuenta la mora: en cada valorización o al liquidar."],
    pasos: [
      "La mora se calcula sola con los días de atraso. Anote aquí solo las otras penalidades.",
      "Escriba el supuesto tal como está en las bases, su fecha y el documento que la comunica.",
      "Elija cómo se calcula: un monto, o una cantidad de UIT por día o por evento.",
      "Lea el resumen: lo aplicado, el tope y lo que falta descontar.",
      "Pulse «Cálculo de penalidades e intereses» para imprimir el sustento.",
    ],
    ejemplo:
      "Las bases penan con media UIT cada día sin el residente. Faltó 2 días en 2026: escriba 0.5 en el valor y 2 en la cantidad. Son 0.5 × 5,500 × 2 = 5,500.00.",
    campos: [
      ["Se aplica en", "La valorización del período que indique, o la liquidación del contrato."],
      ["Tope", "El máximo que se puede descontar. Al llegar a él, la entidad puede resolver el contrato."],
      ["Intereses", "Lo que la entidad debería por pagar tarde. Es una referencia: no se suma a nada."],
    ],
    errores: [
      "Registrar la mora como otra penalidad: se descuenta dos veces.",
      "Dejar UIT × cantidad en un año sin UIT registrada: elija Monto y escriba el importe.",
    ],
    revisar: ["Que cada penalidad tenga su documento y su período de aplicación."],
  },

  costos: {
    titulo: "Costos",
    fin: "Saber si la obra gana o pierde, comparando lo que gasta con lo que valoriza.",
    antes: ["Reúna las facturas, las planillas y los alquileres del mes."],
    pasos: [
      "Anote cada gasto con su fecha, tipo, importe sin IGV y documento. Puede pegarlos desde Excel.",
      "Si usa el almacén y los subcontratos, pulse «Traer de Operación y campo» en lugar de escribirlos de nuevo.",
      "Lea arriba el CPI directo y el resultado económico.",
      "Pulse «Flujo de caja (Ppto vs. Real)» para ver si el dinero alcanza mes a mes.",
    ],
    ejemplo:
      "A mayo, la Demo valorizó 161,955.27 de costo directo y gastó 147,270.00: el CPI es 1.100. Por cada sol gastado se valorizó 1.10.",
    campos: [
      ["CPI directo", "Menos de 1 es que el trabajo cuesta más de lo que se cobra por él."],
      ["Gasto general", "No entra en el CPI directo, pero sí en el resultado económico."],
      ["Ajuste posterior al cierre", "Un gasto de un mes ya cerrado que llegó tarde."],
    ],
    errores: [
      "Escribir el importe con IGV: el costo sale 18 % más alto.",
      "Anotar a mano una compra que ya salió del almacén: se cuenta dos veces.",
    ],
    revisar: ["Que estén las planillas y los alquileres del mes antes de leer el CPI."],
  },

  cobros: {
    titulo: "Cobros",
    fin: "Saber qué valorizaciones le pagaron, cuáles faltan y con cuántos días de atraso.",
    antes: ["Cierre el período: la conciliación compara con lo que quedó en el cierre."],
    pasos: [
      "Anote cada abono con el número de la valorización que paga.",
      "La detracción va en otra fila, con su concepto: llega a otra cuenta.",
      "Ponga el estado Confirmado cuando el dinero esté en el banco.",
      "Lea abajo la diferencia de cada valorización.",
    ],
    ejemplo:
      "Por la valorización 1, la Demo recibió 101,461.64 en su cuenta y 4,228.00 de detracción. La diferencia es 0.00 y queda Pagado.",
    campos: [
      ["Abono esperado", "El neto de la valorización sin la detracción ni la retención del IGV."],
      ["Vence", "Hasta cuándo debía pagar la entidad. Pasada esa fecha corren intereses."],
    ],
    errores: ["Sumar la detracción al abono: la valorización sale como cobrada de más."],
    revisar: ["Que toda valorización pagada tenga diferencia 0.00."],
  },

  infobras: {
    titulo: "INFOBRAS y Formato 12-B",
    fin: "Tener listos, con su fecha límite, los datos que la entidad registra cada mes.",
    antes: ["Escriba en Proyecto el CUI, el código INFOBRAS y las coordenadas de la obra."],
    pasos: [
      "Pulse «Ficha INFOBRAS del mes» o «Formato 12-B» y copie sus datos en el portal.",
      "Después, anote en la tabla la fecha en que los registró.",
      "Por cada modificación aprobada, pulse «Formato 08-A» antes de ejecutarla.",
      "Si la obra tiene un atraso o una paralización, anótelo abajo con lo que se hará.",
    ],
    ejemplo:
      "El avance de abril de la Demo vencía el 29 de mayo en INFOBRAS y el 15 de mayo en el 12-B. Se registró el 15 y el 11: los dos a tiempo.",
    campos: [
      ["Financiero", "Lo pagado entre el contrato vigente con IGV. No es el avance de la obra."],
      ["Programado (expediente)", "El del programa con que empezó la obra, sin actualizar."],
    ],
    errores: ["Creer que Marevia los envía: los datos se registran en cada portal, a mano."],
    revisar: ["Que ningún mes vencido quede sin su fecha de registro."],
  },
};
