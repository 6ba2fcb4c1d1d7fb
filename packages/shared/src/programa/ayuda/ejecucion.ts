// Ayuda de avances, galería de fotos, controles de calidad, bitácora y cuaderno de obra.
import type { Guias } from "./guia";

/**
 * Holds the help text for the screens where work done on site is recorded, as plain data with no
 * logic. index.ts spreads this map into AYUDAS_FLUJO, and guiaDe finds an entry by its key, so a
 * renamed key still compiles under Record<string, GuiaFlujo> but its old name then yields null. In
 * international mode guiaDe passes the texts through conImpuesto and returns a new object, leaving
 * these strings unchanged. Figures inside an example depend on each other: in avances, 430 in
 * April plus 410 in May gives 840, which leaves a balance of 0 against the 840 contracted, so
 * change them together.
 */
export const EJECUCION: Guias = {
  avances: {
    titulo: "Avances",
    fin: "Registrar cuánto se ejecutó de cada partida en el mes. De aquí sale la valorización.",
    antes: [
      "Apruebe el presupuesto como contrato: se avanza sobre sus partidas.",
      "Elija en la regla «Corte» el mes que va a registrar.",
    ],
    pasos: [
      "En «Planilla del período», escriba la cantidad de cada partida en «Este período» y pulse Enter para bajar a la siguiente.",
      "Mire el saldo: si queda negativo, ejecutó más de lo contratado.",
      "Pulse «Aprobar todo el período». Lo que queda en borrador no se cobra.",
      "Pulse «PDF de sustento»: es la planilla de metrados que acompaña a la valorización.",
    ],
    ejemplo:
      "El contrato tiene 840 m2 de trazo y en abril se hicieron 430. En mayo se hicieron 410: escriba 410, no 840. El acumulado pasa a 840 y el saldo a 0.",
    campos: [
      ["Este período", "Lo ejecutado solo en el mes, no lo acumulado."],
      ["Vigente", "La cantidad contratada, con las modificaciones aprobadas."],
      ["Registros", "Cada avance con su fecha y su documento. Una partida puede tener varios en un mes."],
    ],
    errores: [
      "Escribir el acumulado en lugar de lo del mes: la partida sale ejecutada dos veces.",
      "Aprobar más de lo contratado: la valorización queda en Revisar. Registre antes el mayor metrado en Modificaciones.",
    ],
    revisar: ["Que no queden avances en borrador y que ningún saldo sea negativo."],
  },
  galeria: {
    titulo: "Galería de fotos",
    fin: "Guardar las fotos de la obra una sola vez y usarlas en el informe, la valorización y la Bitácora.",
    antes: ["Use las fotos originales: las que se reenvían por mensajería suelen perder su fecha."],
    pasos: [
      "Arrastre JPG/PNG o pulse «Agregar fotos». Para el celular use «Cargar por QR» con ambos equipos en la misma red local de confianza.",
      "Revise la fecha de toma: EXIF indica que vino de la foto; Sin fecha requiere revisión. La fecha de carga se guarda aparte.",
      "Seleccione una o varias fotos y pulse «Editar datos». Marque solo los campos que desea cambiar; así conserva las fechas individuales.",
      "Elija Informe, Valorización o un registro de Bitácora y pulse «Vincular selección». Cada documento conserva su leyenda, fecha y orden.",
      "Exporte el panel en PDF o Word, con 2, 4 o 6 fotos por página. Guarde su obra con Ctrl+S para conservar todo.",
    ],
    ejemplo:
      "Una foto del vaciado de columnas puede ir al informe de mayo con una leyenda y a la valorización con otra. La imagen se guarda una sola vez.",
    campos: [
      ["Frente y Partida", "Dónde se tomó la foto. Se copian al documento cuando la vincula."],
      ["SEACE", "Las dos fotos de la valorización que se presentan con ella."],
      [
        "Originales",
        "Las copias optimizadas omiten GPS. Si conserva originales, podrían incluir ubicación y otros metadatos; aumentan el tamaño de la obra.",
      ],
    ],
    errores: [
      "Enviar fotos HEIC del iPhone: elija Cámara > Formatos > Más compatible, o expórtelas como JPEG.",
      "Cerrar la ventana del QR sin aceptar las fotos recibidas: se descartan.",
    ],
    revisar: [
      "Las fotos optimizadas quedan integradas en este archivo de obra. Este módulo conserva los vínculos localmente: para trasladarlos use Guardar como o el respaldo completo del archivo. La sincronización con la nube no envía estos vínculos.",
    ],
  },

  calidad: {
    titulo: "Controles de calidad",
    fin: "Guardar cada ensayo con su resultado y su certificado: sin ellos la valorización se observa.",
    antes: ["Tenga a mano el certificado del laboratorio."],
    pasos: [
      "Pulse la plantilla del ensayo, o escríbalo en la última fila.",
      "Elija la partida y escriba dónde se hizo.",
      "Cuando llegue el certificado, escriba el resultado y elija la conformidad.",
      "Pulse «Controles del período» para imprimir los del mes: van en el expediente de la valorización.",
    ],
    ejemplo:
      "Las zapatas de la Demo llegaron a 232 kg/cm2 a los 28 días y el plano pide 210: es Conforme. A los 7 días eran 168, y eso todavía no decide nada.",
    campos: [
      ["Período", "Sale de la fecha del ensayo: dice en qué valorización va."],
      ["En espera", "Los que aún no tienen conformidad."],
    ],
    errores: [
      "Poner Conforme antes de tener el certificado.",
      "Borrar un ensayo que falló: déjelo como No conforme y anote el que se repitió.",
    ],
    revisar: ["Que no quede ninguno No conforme en las partidas que va a valorizar."],
  },

  bitacora: {
    titulo: "Bitácora y cuaderno",
    fin: "Dejar escrito el mismo día lo que pasó en obra. Es la prueba de una ampliación, un adicional o un reclamo.",
    antes: ["Tenga a mano la hora, el lugar y quién estuvo presente: sin eso un asiento prueba poco."],
    pasos: [
      "Escriba en la última fila lo ocurrido: fecha, frente y hechos.",
      "Para un asiento formal, pulse «Asistente asiento CDI», elija la ocurrencia y complete lo que está entre corchetes.",
      "Pulse «Copiar texto», péguelo en el cuaderno digital y guarde también el borrador aquí.",
      "Cuando lo registre, ponga su N° y cambie el estado a Enviado.",
      "Elija un registro y pulse «Fotos del registro» para acompañarlo con imágenes.",
    ],
    ejemplo:
      "El 4 de mayo la lluvia detuvo el vaciado de la Demo: asiento 9, inicio de la causal. El 6 terminó: asiento 10. Con los dos se pidió la ampliación AP-01.",
    campos: [
      ["N° de asiento", "El del cuaderno oficial. No se repite ni se salta."],
      ["Asiento enlazado (N°)", "El anterior al que este responde."],
      ["Control", "Avisa si un número se repite o una fecha va hacia atrás."],
    ],
    errores: [
      "Anotar el inicio de una causal días después: la solicitud pierde sustento.",
      "Creer que guardar aquí lo registra en la Pladicop: eso lo hace usted, en su portal.",
    ],
    revisar: ["Que lo del mes esté enviado antes de valorizar."],
  },

  cuaderno: {
    titulo: "Cuaderno",
    consulta: true,
    fin: "Leer un registro de la Bitácora como quedará en el cuaderno, antes de registrarlo.",
    antes: ["Escriba el registro en Bitácora: aquí solo se lee."],
    pasos: [
      "Elija el registro en la lista o entre los últimos.",
      "Revise los hechos, el sustento y la acción. Si algo falta, corríjalo en Bitácora.",
      "Pulse «PDF» para llevarlo impreso al supervisor.",
    ],
    ejemplo:
      "El CDI-015 de la Demo, del 30 de mayo, da cuenta de las vigas al 60 % y de la planilla 05, que sustenta la valorización.",
    campos: [
      ["Tipo y responsable", "La clase del registro, quién lo anota y con qué rol."],
      ["Acción", "Lo que queda pendiente y hasta cuándo."],
    ],
    errores: ["Corregir a mano el papel impreso: el registro de Bitácora sigue con el dato anterior."],
    revisar: ["Que diga quién, dónde y cuándo: lo demás se puede discutir."],
  },
};
