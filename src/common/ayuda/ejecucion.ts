import type { Guias } from "./guia";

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
};
