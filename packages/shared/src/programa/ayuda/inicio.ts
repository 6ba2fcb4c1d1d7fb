// Ayuda de Inicio, Proyecto y Panel: crear o abrir una obra, llenar sus datos y ver cómo va.
import type { Guias } from "./guia";

/**
 * Provides the guides for starting a work, filling in its data and reading its progress. It is the
 * first map spread into AYUDAS_FLUJO, so the same key in any later map would win over the one
 * here. Both elements of each campos pair, like the other texts, go through conImpuesto in
 * international mode, while consulta is carried over as it is. The examples must stay consistent:
 * 90 days from 01/06/2026 end on 29 August, hence three periods; 32,479.36 × 1.20 × 1.18 gives
 * 45,990.77, with both percentages taken on direct cost; and 32.55 ÷ 32.19 rounds to 1.01.
 */
export const INICIO: Guias = {
  inicio: {
    titulo: "Inicio",
    fin: "Crear una obra, abrir una existente o conocer el programa con una de ejemplo.",
    antes: ["Si la obra está en otro equipo, copie a este su archivo .vantrel."],
    pasos: [
      "Si es su primera vez, pulse «Abrir la Demo». Crea una copia con datos para probar sin riesgo.",
      "Para una obra propia, pulse «Nueva obra». Solo el nombre es obligatorio; los demás datos se pueden cambiar después en Proyecto.",
      "Para seguir con una obra, elíjala en «Obras recientes» o pulse «Abrir obra».",
      "Se abre el Panel. En una obra nueva muestra los «Primeros pasos»: sígalos en orden.",
    ],
    ejemplo:
      "Le encargan el presupuesto de una losa deportiva. Pulse «Nueva obra» y escriba el nombre, la fecha del presupuesto 15/02/2026, el inicio 01/06/2026 y 90 días de plazo. Al pulsar «Crear obra», el Panel muestra tres períodos: junio, julio y agosto.",
    campos: [
      [
        "Archivo .vantrel",
        "La obra entera, en un solo archivo. Para llevarla a otro equipo, ciérrela y copie ese archivo.",
      ],
      [
        "Guardar como…",
        "Guarda una copia con otro nombre y sigue en ella. Sirve para probar una alternativa sin tocar la obra. Fuera de su carpeta de trabajo, como en una memoria USB, solo deja la copia: para actualizarla, elija el mismo archivo.",
      ],
      ["Solo lectura", "Se puede ver, imprimir y exportar, pero no cambiar."],
      ["Más", "Menú de cada pantalla con los botones que no caben en la ventana."],
    ],
    errores: [
      "Escribir una obra real sobre la Demo: sus precios y proveedores son inventados. Empiece con «Nueva obra».",
      "Pulsar «Abrir de todos modos» cuando un compañero tiene la obra abierta: él ya no podrá guardar.",
      "Mover o renombrar el archivo fuera del programa: en la lista aparece como no encontrada. Búsquelo con «Abrir obra».",
    ],
    revisar: ["Arriba, el nombre de su obra y, después de pulsar Ctrl+S, la palabra «Guardada»."],
  },

  proyecto: {
    titulo: "Proyecto",
    fin: "Registrar los datos que gobiernan todo el cálculo: régimen, plazo, tasas, reajuste, adelantos y penalidades.",
    antes: ["Tenga a la mano el expediente técnico o el contrato."],
    pasos: [
      "Pulse «Inicio rápido (solo esenciales)». Quedan solo los datos que hacen falta para presupuestar.",
      "Pulse cada marca con ○ para ir al dato que falta, hasta tener las ocho con ✓.",
      "Elija el departamento y la fecha del presupuesto: con ellos se completan las áreas y la base de los índices.",
      "Cuando haya contrato, pulse «Ver las 12 secciones completas» y llene la oferta, los adelantos, la retención y las penalidades.",
      "Si no encuentra un dato, escriba parte de su nombre en el buscador de arriba. Por ejemplo, detracción.",
    ],
    ejemplo:
      "El expediente fija 12 % de gastos generales, 8 % de utilidad y 18 % de IGV. Escriba 12, 8 y 18. Un costo directo de 32,479.36 da entonces un total de 45,990.77.",
    campos: [
      ["Fecha del presupuesto", "La de los precios («Costo al»), no la del día en que lo escribe."],
      [
        "Plazo original y vigente",
        "El original es el del contrato firmado. El vigente suma las ampliaciones y fija cuántos períodos se valorizan. Mientras no haya contrato, escriba el mismo en los dos.",
      ],
      ["Régimen", "El que corresponde a la fecha de convocatoria. Cambia plazos, topes y textos legales."],
      [
        "Cambios contractuales…",
        "Aparece con períodos cerrados: el plazo, las tasas y las condiciones solo cambian con un documento.",
      ],
    ],
    errores: [
      "Escribir 0.12 en lugar de 12: es un gasto general de 0.12 %.",
      "Dejar vacíos los gastos generales o la utilidad: el total no se calcula y se lee Revisar.",
      "Sumar una ampliación al plazo original: va solo en el vigente.",
    ],
    revisar: [
      "En «Validación del cálculo», que la configuración esté completa.",
      "Ahí mismo, la fecha de término y el número de meses.",
    ],
  },

  panel: {
    titulo: "Panel",
    consulta: true,
    fin: "Ver cómo va la obra al período de corte: avance, dinero, plazo y lo que falta para cerrar el mes.",
    antes: ["Apruebe el contrato y complete el programa: el avance se mide contra ellos."],
    pasos: [
      "Elija el período en la regla «Corte». El cambio vale para toda la obra, no solo para esta pantalla.",
      "Lea a la derecha de la regla si ya se puede cerrar y cuántos bloqueos quedan.",
      "Compare lo programado con lo valorizado en la curva S. «Tabla Δ» da la diferencia mes a mes y «+ Costo real» agrega lo gastado.",
      "Revise las cifras en rojo: son las que piden una decisión.",
      "Para informar el período, pulse «PDF del informe».",
    ],
    ejemplo:
      "Al corte de mayo se programó 32.19 % y se valorizó 32.55 %. La obra va 0.36 puntos por encima del plan y su índice de plazo es 1.01 (32.55 ÷ 32.19).",
    campos: [
      ["Índice de plazo (SPI)", "Lo valorizado entre lo programado. Menos de 1 es atraso."],
      [
        "Índice de costo (CPI)",
        "Lo valorizado entre el costo real. Menos de 1: se gasta más de lo que se valoriza.",
      ],
      [
        "Neto del período",
        "La valorización con reajuste e IGV, ya descontados los adelantos, la retención y las penalidades.",
      ],
      [
        "Neto a abonar del período",
        "El neto menos la detracción y la retención del IGV: lo que llega al banco.",
      ],
    ],
    errores: [
      "Leer las cifras de otro mes: mire siempre qué período está marcado en la regla.",
      "Confiar en el índice de costo sin haber registrado los gastos del mes: sale mejor de lo que es.",
    ],
    revisar: [
      "Que el período marcado sea el que va a informar.",
      "Que el avance valorizado corresponda a lo que se ve en obra.",
    ],
  },
};
