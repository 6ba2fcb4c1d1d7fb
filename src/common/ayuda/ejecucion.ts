/*
 * Gives the help texts for recording what was done on site: the quantities of the month and the
 * photos that go with them. It is plain data that index.ts spreads into `AYUDAS_FLUJO`. The two
 * guides feed those in control.ts, since approved quantities become the valuation and linked
 * photos go to the report and the valuation, so a change in that flow touches both files.
 */
import type { Guias } from "./guia";

/**
 * Neither guide carries `consulta`, as both describe screens where the user enters data. The
 * `avances` example turns on month against running total: 430 in April plus 410 in May makes 840,
 * so the balance is 0; typing 840 for May would bring the total to 1,270. `galeria` has no
 * `antes`, and its `revisar` holds a notice about where the links between photos and documents are
 * kept, not a check like those in `avances`. If links ever travel with the cloud sync, that text
 * has to change.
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
};
