// Ayuda de la pantalla Normativa: cómo guardar las normas del contrato y buscar en ellas.
import type { Guias } from "./guia";

/**
 * Supplies the help for keeping the contract's regulations as PDFs, searching them together and
 * attaching notes to a page, under the single key `normativa`. The steps depend on their order: a
 * PDF has to be added before the search can find its pages, and a note is written from an opened
 * result. Button names between « » are plain text, so renaming a button elsewhere leaves this
 * wording behind.
 */
export const CONSULTA: Guias = {
  normativa: {
    titulo: "Normativa",
    fin: "Tener a mano las normas del contrato, buscar en todas a la vez y apuntar lo que sirve para la obra.",
    antes: ["Descargue el PDF de la norma, por ejemplo de El Peruano o de la página de la entidad."],
    pasos: [
      "Busque la norma en la lista y pulse «Agregar su PDF…». Si no está, use «Agregar otra norma…».",
      "Escriba una o dos palabras en «Buscar en todas las páginas». No importan las tildes ni las mayúsculas.",
      "Pulse un resultado: se abre la página con sus apuntes al lado.",
      "Escriba el apunte y pulse «Guardar apunte». Queda unido a esa página.",
    ],
    ejemplo:
      "Le observan una ampliación por extemporánea. Busque las palabras causal y plazo, abra la página del reglamento y apunte desde cuándo se cuentan los días. La próxima vez lo encuentra en segundos.",
    campos: [
      ["Retirar", "Quita la norma de la lista y de la búsqueda. Sus apuntes se conservan."],
      ["Cambiar", "Reemplaza el PDF cuando se publica un texto actualizado."],
    ],
    errores: [
      "Agregar un PDF escaneado: se puede abrir, pero la búsqueda no lee imágenes.",
      "Consultar un texto sin sus modificaciones: revise la fecha del PDF que agregó.",
    ],
    revisar: ["Que la norma sea la del régimen del contrato: Ley 32069 o Ley 30225."],
  },
};
