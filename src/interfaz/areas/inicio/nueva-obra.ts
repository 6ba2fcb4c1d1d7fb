// Lo que se pregunta al crear una obra y los datos con que empieza.

import { fieldOf, LISTAS } from "@marevia/shared/catalogo";
import { type ContextoInternacional, paisInternacionalDe } from "@marevia/shared/texto/internacional";
import { monedaConSimbolo } from "@marevia/shared/texto/moneda";
import type { FilaParcial } from "../../grilla/tipos";
import type { CampoDialogo, ValoresDialogo } from "../../kit/dialogos";
import { valorValidado } from "../../textos/formularios";
import { camposDerivados } from "../../textos/proyecto";

/**
 * Holds just the regimes that need a longer label; any other is shown under its own name. The
 * stored value stays the short one in both cases.
 */
const ROTULO_REGIMEN: Readonly<Record<string, string>> = {
  "Ley 32069": "Ley 32069 (convocatorias desde el 22/04/2025)",
  "Ley 30225": "Ley 30225 (convocatorias anteriores)",
};

const CODIGO: CampoDialogo = { clave: "codigo", etiqueta: "Código (opcional)" };
/**
 * Shared by both forms, so a change here affects Peru and the other countries alike.
 */
const PLAZO: readonly CampoDialogo[] = [
  {
    clave: "fecha_ppto",
    etiqueta: "Fecha del presupuesto («Costo al», opcional)",
    placeholder: "dd/mm/aaaa",
  },
  { clave: "inicio", etiqueta: "Fecha de inicio del plazo", placeholder: "dd/mm/aaaa" },
  { clave: "plazo", etiqueta: "Plazo en días calendario", num: true },
];

const nombre = (etiqueta: string): CampoDialogo => ({
  clave: "nombre",
  etiqueta,
  obligatorio: true,
  ancho: true,
});

/**
 * The options come from the shared lists, and the first item of each pair is what gets stored. The
 * department adds an empty value at the top so that it can be left for later.
 */
const enPeru = (): CampoDialogo[] => [
  nombre("Nombre de la obra"),
  {
    clave: "regimen",
    etiqueta: "Régimen del contrato",
    ancho: true,
    opciones: LISTAS.regimen.map(regimen => [regimen, ROTULO_REGIMEN[regimen] ?? regimen]),
  },
  CODIGO,
  {
    clave: "dpto",
    etiqueta: "Departamento",
    opciones: [["", "Elegir después"], ...LISTAS.departamento.map(dpto => [dpto, dpto] as const)],
  },
  {
    clave: "moneda",
    etiqueta: "Moneda",
    opciones: LISTAS.moneda.map(moneda => [moneda, monedaConSimbolo({ moneda })]),
  },
  ...PLAZO,
];

type Pais = Pick<ContextoInternacional, "paisInternacional" | "impuestoEtiqueta">;

/**
 * An empty tax label falls back to the country's own tax name. The suggested rate is a fraction
 * and is shown as a percentage with at most one decimal: 0.07 gives 70, then 7. Multiplying by
 * 1000, rounding and dividing by 10 removes the floating-point residue that 0.07 * 100 would leave
 * in the text.
 */
function enOtroPais({ paisInternacional, impuestoEtiqueta }: Pais): CampoDialogo[] {
  const { impuesto, tasaSugerida } = paisInternacionalDe(paisInternacional);
  return [
    nombre("Nombre de la obra o proyecto"),
    CODIGO,
    { clave: "ubic", etiqueta: "Ciudad / Ubicación (opcional)" },
    {
      clave: "igv",
      etiqueta: `${impuestoEtiqueta || impuesto} (%)`,
      num: true,
      valor: String(Math.round(tasaSugerida * 1000) / 10),
    },
    ...PLAZO,
  ];
}

export const camposNuevaObra = (contexto: Pais & { modoInternacional: boolean }): CampoDialogo[] =>
  contexto.modoInternacional ? enOtroPais(contexto) : enPeru();

export const explicacionNuevaObra = (internacional: boolean): string =>
  internacional
    ? `Se crea lista para presupuestar en ${monedaConSimbolo({ moneda: "USD" })}. Puede cambiar todos los parámetros en Proyecto.`
    : "Se guarda en la carpeta de obras de Marevia con el catálogo de índices IU. Puede cambiar estos datos en Proyecto.";

/** El nombre lo escribe el proceso principal al crear el archivo. */
export function proyectoInicial(valores: ValoresDialogo, internacional: boolean): FilaParcial {
  const fila: FilaParcial = { id: "proyecto" };
  // Reads the answer under `origen` but validates it by the definition of `destino`, which must
  // exist in the "proyecto" catalogue because the result of fieldOf is not checked for absence.
  const tomar = (origen: string, destino = origen) => {
    const valor = valorValidado(valores, origen, fieldOf("proyecto", destino)!);
    if (valor !== null) fila[destino] = valor;
  };
  for (const clave of ["codigo", "inicio", "plazo", "fecha_ppto"]) tomar(clave);
  // The form asks for the term once; the original term starts equal to the current one.
  tomar("plazo", "plazo_orig");
  if (internacional) {
    for (const clave of ["ubic", "igv"]) tomar(clave);
    // These values are not asked for in the international form, so they are set here. Assigned
    // after the answers, they would prevail over them.
    Object.assign(fila, { regimen: "Privado", modalidad: "Obra privada", moneda: "USD", detraccion: 0 });
  } else {
    for (const clave of ["regimen", "dpto"]) tomar(clave);
    // Needs the regime already copied by the loop above. Without a regime the result is
    // "Contrata".
    fila.modalidad = fila.regimen === "Privado" ? "Obra privada" : "Contrata";
    // Only dollars are written down. With "PEN" the key stays absent.
    if (valores.moneda === "USD") fila.moneda = "USD";
  }
  // The derived fields are spread last and win over equal names. The date is the budget's or,
  // failing that, the start of the term; with neither, as the tests show, no index base is added.
  return {
    ...fila,
    ...camposDerivados("dpto", fila.dpto, false),
    ...camposDerivados("fecha_ppto", fila.fecha_ppto ?? fila.inicio, false),
  };
}

const MAX_OBSERVACIONES = 8;

/** El aviso de un libro que se importó con reparos. */
export function avisoImportacion(avisos: readonly string[]): { texto: string; detalle: string } {
  // The singular is spelt out to avoid "1 observaciones". The count refers to the full list, not
  // to the lines shown.
  const cuantas = avisos.length === 1 ? "una observación" : `${avisos.length} observaciones`;
  const lineas = avisos.slice(0, MAX_OBSERVACIONES);
  // `slice` returns a new array, so the line added next does not alter the caller's list. Ten
  // remarks leave 8 lines and 2 over; exactly eight leave 0 and add no closing line.
  const sobran = avisos.length - lineas.length;
  if (sobran > 0) lineas.push(`Y ${sobran} más en el registro de la aplicación.`);
  return {
    texto: `La importación dejó ${cuantas}. Revíselas antes de continuar.`,
    detalle: lineas.join("\n"),
  };
}
