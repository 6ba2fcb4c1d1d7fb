// Ayuda de los metrados: la planilla de medidas y los que se toman desde un plano.
import type { Guias } from "./guia";

/**
 * Holds the help text for measuring quantities as plain data: one guide for the take-off sheet
 * filled in by hand and one for quantities read from a DXF or IFC file. Nothing is computed here,
 * so the figures in the examples are literals and must be reworked by hand if one of them changes.
 * The wall example runs 6.00 × 2.50 × 4 = 60.00, less a window of 1.20 × 1.00 × 4 = 4.80, which
 * leaves 55.20; the layer example is 84.00 × 2.50 = 210.00. Entries in campos are pairs, the term
 * first and its explanation second. Labels between « » are bare strings, so the compiler will not
 * notice when a button is renamed.
 */
export const METRADOS: Guias = {
  metrados: {
    titulo: "Metrados",
    fin: "Medir cada partida fila por fila, con el plano de donde sale cada medida. El total pasa solo al presupuesto.",
    antes: ["Las partidas pueden venir de Partidas y APU, o crearse aquí con su título."],
    pasos: [
      "Elija la partida a la izquierda. Con Alt+↓ y Alt+↑ pasa a la siguiente o a la anterior.",
      "Pulse «Grupo» para cada piso, eje o elemento que se repite, y escriba cuántas veces se repite.",
      "Escriba las medidas en la fila + o pulse «Fila». El parcial se calcula solo.",
      "Para restar puertas y ventanas, elija sus filas y pulse «Descuento», o escriba la cantidad en negativo.",
      "También puede copiar el rango de Excel y pegarlo: una fila solo con texto abre un grupo.",
      "Si la planilla ya existe en otro archivo, pulse «Importar».",
    ],
    ejemplo:
      "Un muro de 6.00 × 2.50 m que se repite 4 veces da 60.00 m². Con una ventana de 1.20 × 1.00 m como descuento, también 4 veces, quedan 55.20 m².",
    campos: [
      ["N° veces", "En una fila, cuántas piezas iguales hay. En un grupo, multiplica a todas sus filas."],
      ["Parcial", "Lo que aporta la fila. Sin medidas, escriba aquí la cantidad directa."],
      ["Plano / sustento", "La lámina o el documento de donde sale la medida."],
      ["Ø y N° piezas", "En el acero, el peso se calcula por diámetro: longitud total × kg/m."],
      ["Factor", "Para losas aligeradas o esponjamiento."],
    ],
    errores: [
      "Escribir el total en cada fila y además las medidas: las medidas reemplazan a la cantidad directa.",
      "Repetir a mano lo que ya multiplica el grupo.",
      "Dejar una cantidad directa sin su plano: la valorización la pedirá.",
    ],
    revisar: [
      "Que arriba a la derecha diga «Sin observaciones».",
      "En «Planilla continua», toda la obra de corrido antes de imprimir el PDF.",
    ],
  },

  metrados_plano: {
    titulo: "Metrados desde plano",
    fin: "Pasar a las planillas lo que miden un dibujo DXF o un modelo IFC, y actualizarlo cuando el plano cambia.",
    antes: [
      "Las partidas ya deben estar en el presupuesto.",
      "En AutoCAD guarde el dibujo como DXF. En Revit exporte a IFC con las cantidades base.",
    ],
    pasos: [
      "Pulse «Elegir plano».",
      "Compruebe «Dibujado en»: una unidad equivocada cambia todas las medidas.",
      "En cada capa o tipo que quiera medir, elija la partida y la medida.",
      "Para pasar de longitud a área o a volumen, escriba el alto y el ancho en los factores.",
      "Pulse «Vista previa» y compare los totales con su planilla.",
      "Pulse «Importar a Metrados». Ctrl+Z deshace toda la importación.",
    ],
    ejemplo:
      "La capa MUROS tiene 84.00 m de líneas. Con 2.50 en «Factor 1» da 210.00 m² de tarrajeo; el signo + de la fila la asigna también a la pintura.",
    campos: [
      ["Veces", "Cuántos pisos o caras iguales representa el dibujo."],
      ["Vanos", "Las puertas y ventanas que se restan del área."],
      [
        "Filas",
        "Una por elemento permite seguir cada cambio del plano; una por grupo deja la planilla corta.",
      ],
    ],
    errores: [
      "Importar la versión nueva de un plano como si fuera otro: sus medidas se suman dos veces.",
      "Medir el acero con longitudes que no incluyen ganchos ni empalmes.",
    ],
    revisar: [
      "Una medida conocida del plano, como el largo de un ambiente, contra lo que se leyó.",
      "En la vista previa, cuántas filas son nuevas y cuántas cambian.",
    ],
  },
};
