// Ayuda de Contrato, programación valorizada, modificaciones, garantías y ampliaciones de plazo.
import type { Guias } from "./guia";

/**
 * Supplies the help for fixing the contract, scheduling it and then changing it through documents,
 * guarantees and time extensions. The entries are constant text but lean on one another:
 * scheduling asks for an approved contract first, and quantity changes are sent to
 * `modificaciones` rather than edited in `contrato`. Examples are worked by hand and must stay
 * consistent: 120 m3 at 420.00 is 50,400.00, and 10 m3 more makes 130 and 54,600.00. Likewise
 * 746,352.15 plus 6,855.25 is 753,207.40, whose 10 % is the 75,320.74 guarantee. A change of 25 on
 * 143 is entered as 25, giving 168.
 */
export const CONTRATO: Guias = {
  contrato: {
    titulo: "Contrato",
    fin: "Fijar las cantidades y los precios que se van a cobrar. De aquí en adelante, cambiar el presupuesto ya no los altera.",
    antes: [
      "Termine el presupuesto: todas las partidas con metrado y precio, y sin observaciones.",
      "Tenga el número y la fecha del contrato firmado.",
    ],
    pasos: [
      "Pulse «Aprobar presupuesto como contrato». Revise cuántas partidas se copian y su costo directo.",
      "Escriba el documento y su fecha. Si ganó con otros precios, elija los de la oferta: después se le pide su archivo.",
      "Compare el total de «Monto original» con el costo directo del contrato firmado.",
      "Una partida nueva llega con su adicional: su presupuesto se hace en Subpresupuestos y entra al pulsar «Aprobar adicional».",
      "Si el contrato se renueva con otro número, pulse «Editar documento»: cambia en todas sus partidas.",
    ],
    ejemplo:
      "El contrato tiene 120 m3 de concreto a 420.00: su monto original es 50,400.00. Se aprueba un mayor metrado de 10 m3. La cantidad vigente pasa a 130 y el monto vigente a 54,600.00; el original no cambia.",
    campos: [
      [
        "Cantidad vigente",
        "La del contrato con las modificaciones aprobadas. Es el tope de lo que se valoriza.",
      ],
      ["Origen", "Base es lo que se firmó. Adicional, una partida nueva, con su propio documento."],
      ["GG propio", "El gasto general que se pactó para un adicional. Vacío usa el del contrato."],
    ],
    errores: [
      "Corregir aquí una cantidad que cambió en obra: regístrela en Modificaciones, con su documento.",
      "Aprobar el presupuesto antes de terminarlo: lo que agregue después no entra en el contrato.",
    ],
    revisar: ["Que la columna Validación diga OK en todas las partidas."],
  },

  programa: {
    titulo: "Programación valorizada",
    fin: "Decir en qué meses se ejecuta cada partida. Con eso se mide el atraso y se imprime el calendario de avance de obra.",
    antes: [
      "Apruebe el contrato: se programan sus partidas.",
      "Registre en Proyecto la fecha de inicio y el plazo.",
    ],
    pasos: [
      "Escriba el período en que empieza cada partida y cuántos dura. Puede copiar las dos columnas desde Excel.",
      "Si se ejecuta en dos etapas, agregue otra fila de la misma partida y reparta el 100 % entre las dos.",
      "Mire en «Programa por meses» si algún mes quedó sin trabajo o con demasiado.",
      "Cuando la entidad lo apruebe, pulse «Guardar como versión», elija la fila y pulse «Aprobar».",
      "Pulse «CAOV» para imprimir el calendario de avance de obra valorizado.",
    ],
    ejemplo:
      "El tarrajeo vale 30,000.00, empieza en el período 3 y dura 2: son 15,000.00 en cada uno. Si se hace un 40 % en el período 3 y el resto en el 5, escriba dos filas de un período, con 40 y 60.",
    campos: [
      ["Período", "El mes de la obra, no el del año: el 1 es el de inicio."],
      ["Versión", "Una copia del programa que ya no cambia. El reajuste y las ampliaciones usan la vigente."],
      [
        "Regla del 80 %",
        "Con menos de 80 % de lo programado, la entidad puede exigir un programa acelerado.",
      ],
    ],
    errores: [
      "Dejar una partida sin programar: la curva no llega al total del contrato.",
      "Querer cambiarlo con meses cerrados: pulse antes «Actualizar programa» y escriba el documento que lo origina.",
    ],
    revisar: [
      "Que el total de «Monto del tramo» sea el costo directo del contrato.",
      "Que todas las filas digan OK.",
    ],
  },

  modificaciones: {
    titulo: "Modificaciones",
    fin: "Registrar lo que cambia el contrato: adicionales, mayores metrados y deductivos, cada uno con el documento que lo aprueba.",
    antes: [
      "Un adicional con partidas nuevas lleva su propio presupuesto: pulse «Nuevo presupuesto adicional» en Subpresupuestos y llene sus partidas en Partidas y APU.",
    ],
    pasos: [
      "Para un adicional, elija su presupuesto en Subpresupuestos y pulse «Aprobar adicional»: sus partidas pasan a Contrato y su documento llega aquí.",
      "Para un mayor metrado o un deductivo, pulse «Nuevo documento» y escriba la resolución o la carta, la partida y cuánto cambia. Siempre en positivo: el tipo dice si suma o resta.",
      "Con esa fila elegida, pulse «Agregar partida al documento» por cada una de las demás.",
      "Cuando lo aprueben, cambie el estado en la fila del documento: pasa a todas sus partidas.",
      "Lea en «% acumulado» y «Aprueba» cuánto pesa en el contrato y quién puede aprobarlo.",
      "Pulse «Expediente del documento» para armar lo que se presenta.",
    ],
    ejemplo:
      "Se excavaron 25 m3 más de los 143 contratados. Registre un Mayor metrado de 25, no de 168. Al aprobarlo, la cantidad vigente es 168 y ya se puede valorizar.",
    campos: [
      ["Mayor metrado", "Más cantidad de una partida que ya está en el contrato."],
      ["Deductivo vinculado", "Lo que deja de hacerse porque un adicional lo reemplaza."],
      ["% acumulado", "Todo lo aprobado más este documento, entre el contrato original."],
    ],
    errores: [
      "Escribir la cantidad con signo negativo: el tipo Deductivo ya resta.",
      "Ejecutar un adicional que sigue en Borrador: no se puede valorizar.",
    ],
    revisar: [
      "Abajo, que las reducciones no pasen del 25 %.",
      "Que el neto aprobado sea el de sus resoluciones.",
    ],
  },

  garantias: {
    titulo: "Garantías y oferta",
    fin: "Saber que ninguna garantía vence ni queda corta, y que el contrato es el que se ofertó.",
    antes: [
      "Registre en Proyecto el monto de la oferta, sus gastos generales y su utilidad.",
      "Apruebe el presupuesto como contrato.",
    ],
    pasos: [
      "Si ganó con otros precios, pulse «Importar precios de la oferta» y elija su Excel.",
      "Anote cada garantía con su N°, su monto y su vencimiento.",
      "Cuando la renueve, agregue la renovación en «Renovaciones de garantías» con el N° de la garantía.",
      "Anote cada adelanto en «Adelantos» y pulse «Aplicar a Proyecto»: desde ahí se amortiza en cada valorización.",
      "Pulse «Paquete de perfeccionamiento» para tener en una carpeta lo que pide la entidad al firmar.",
    ],
    ejemplo:
      "El contrato de la Demo es de 746,352.15 y el adicional AD-01 lo aumenta en 6,855.25. La garantía de fiel cumplimiento debe llegar a 75,320.74, el 10 % de los dos.",
    campos: [
      ["Monto exigido", "Lo que la garantía debe cubrir hoy. El de un adelanto baja con cada amortización."],
      ["Renueva a (N°)", "Solo si esta garantía reemplaza a otra de distinto número."],
      ["CAM", "El calendario de adquisición de materiales: sustenta el adelanto para materiales."],
    ],
    errores: [
      "Corregir la fecha de la garantía al renovarla: agregue la renovación y quedan las dos.",
      "Olvidar «Aplicar a Proyecto»: el adelanto no se descuenta en la valorización.",
    ],
    revisar: [
      "Que «Diferencia» de la oferta sea 0.00: si no, el primer período no se puede cerrar.",
      "Que ninguna garantía venza antes del término de la obra.",
    ],
  },

  ampliaciones: {
    titulo: "Ampliaciones de plazo",
    fin: "Pedir a tiempo los días que corresponden y llevar al contrato solo los aprobados.",
    antes: ["Anote en Bitácora el inicio y el fin de la causal: sin esos asientos no hay ampliación."],
    pasos: [
      "Registre la causal con sus dos fechas y sus asientos. «Límite de la solicitud» le dice hasta cuándo presentarla.",
      "Anote la opinión del supervisor y la resolución cuando lleguen, con los días aprobados.",
      "Pulse «Aplicar al plazo vigente»: cambia el término de la obra y la penalidad diaria.",
      "Si hubo gastos, anótelos en «Mayores gastos generales» y debajo sus comprobantes.",
      "Elija la ampliación y pulse «Expediente de la ampliación» para imprimir su sustento.",
    ],
    ejemplo:
      "En la Demo llovió del 4 al 6 de mayo y no se pudo vaciar. Se aprobaron 3 días: el plazo pasa de 150 a 153 y la obra termina el 31 de agosto.",
    campos: [
      [
        "Aprobación ficta",
        "Si la entidad no responde a tiempo, vale lo que informó el supervisor o lo solicitado.",
      ],
      ["Suspensión", "Detiene el plazo sin ampliarlo: corre la fecha de término y nada más."],
      [
        "MGG y MCD",
        "Mayores gastos generales y mayores costos directos. Se pagan en su propia valorización.",
      ],
    ],
    errores: [
      "Cambiar el plazo a mano en Proyecto: no queda qué documento lo aprobó.",
      "Presentar la solicitud fuera de fecha: se pierde el derecho aunque la causal sea cierta.",
    ],
    revisar: ["Que junto a «Plazo vigente» diga Coincide."],
  },
};
