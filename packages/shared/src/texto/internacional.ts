// Modo internacional: moneda y rótulos de otro país en lugar de los peruanos.

export interface MonedaInternacional {
  codigo: string;
  simbolo: string;
  ficha: string;
  nombreLargo: string;
}
export interface PaisInternacional {
  codigo: string;
  nombre: string;
  moneda: string;
  simbolo: string;
  fichaMoneda: string;
  nombreLargo: string;
  impuesto: string;
  /** Tasa del impuesto a las ventas, como fracción. */
  tasaSugerida: number;
  idFiscal: string;
  colegiatura: string;
}
export interface ContextoInternacional {
  modoInternacional: boolean;
  /** También ofrece las pantallas de ejecución, Lean y valorizaciones. */
  internacionalObraCompleta: boolean;
  paisInternacional: string;
  monedaInternacional: string;
  impuestoEtiqueta: string;
  idFiscalEtiqueta: string;
  colegiaturaEtiqueta: string;
}

export const MONEDAS_INTERNACIONALES: readonly MonedaInternacional[] = [
  { codigo: "USD", simbolo: "US$", ficha: "Dólares (US$)", nombreLargo: "DOLARES AMERICANOS" },
  { codigo: "EUR", simbolo: "€", ficha: "Euros (€)", nombreLargo: "EUROS" },
  { codigo: "COP", simbolo: "COP $", ficha: "Pesos colombianos (COP $)", nombreLargo: "PESOS COLOMBIANOS" },
  { codigo: "CLP", simbolo: "CLP $", ficha: "Pesos chilenos (CLP $)", nombreLargo: "PESOS CHILENOS" },
  { codigo: "BOB", simbolo: "Bs", ficha: "Bolivianos (Bs)", nombreLargo: "BOLIVIANOS" },
  { codigo: "MXN", simbolo: "MXN $", ficha: "Pesos mexicanos (MXN $)", nombreLargo: "PESOS MEXICANOS" },
  { codigo: "ARS", simbolo: "ARS $", ficha: "Pesos argentinos (ARS $)", nombreLargo: "PESOS ARGENTINOS" },
  { codigo: "CRC", simbolo: "₡", ficha: "Colones (₡)", nombreLargo: "COLONES COSTARRICENSES" },
  { codigo: "GTQ", simbolo: "Q", ficha: "Quetzales (Q)", nombreLargo: "QUETZALES" },
  { codigo: "HNL", simbolo: "L", ficha: "Lempiras (L)", nombreLargo: "LEMPIRAS" },
  { codigo: "DOP", simbolo: "RD$", ficha: "Pesos dominicanos (RD$)", nombreLargo: "PESOS DOMINICANOS" },
  { codigo: "PYG", simbolo: "Gs", ficha: "Guaraníes (Gs)", nombreLargo: "GUARANIES" },
  { codigo: "UYU", simbolo: "$U", ficha: "Pesos uruguayos ($U)", nombreLargo: "PESOS URUGUAYOS" },
];

const PAISES = [
  ["INT", "Internacional (USD)", "USD", "IVA", 0.16, "ID Fiscal", "Reg. Prof."],
  ["CO", "Colombia", "COP", "IVA", 0.19, "NIT", "Matrícula Prof."],
  ["CL", "Chile", "CLP", "IVA", 0.19, "RUT", "Reg. Prof."],
  ["EC", "Ecuador", "USD", "IVA", 0.15, "RUC", "Reg. SENESCYT"],
  ["BO", "Bolivia", "BOB", "IVA", 0.13, "NIT", "RNI"],
  ["MX", "México", "MXN", "IVA", 0.16, "RFC", "Cédula Prof."],
  ["ES", "España", "EUR", "IVA", 0.21, "NIF / CIF", "N° Colegiado"],
  ["AR", "Argentina", "ARS", "IVA", 0.21, "CUIT", "Matrícula Prof."],
  ["PA", "Panamá", "USD", "ITBMS", 0.07, "RUC", "Idoneidad JTIA"],
  ["CR", "Costa Rica", "CRC", "IVA", 0.13, "Cédula Jurídica", "CFIA"],
  ["GT", "Guatemala", "GTQ", "IVA", 0.12, "NIT", "Colegiado Activo"],
  ["SV", "El Salvador", "USD", "IVA", 0.13, "NIT", "Reg. Prof."],
  ["HN", "Honduras", "HNL", "ISV", 0.15, "RTN", "CICH"],
  ["DO", "República Dominicana", "DOP", "ITBIS", 0.18, "RNC", "CODIA"],
  ["PY", "Paraguay", "PYG", "IVA", 0.1, "RUC", "Reg. Prof."],
  ["UY", "Uruguay", "UYU", "IVA", 0.22, "RUT", "Reg. Prof."],
  ["US", "Estados Unidos", "USD", "Tax", 0, "EIN / Tax ID", "PE License"],
] as const;

/** Por código, sin importar mayúsculas; lo que no está en la lista es la primera fila. */
function porCodigo<T extends { codigo: string }>(lista: readonly T[], codigo: unknown): T {
  const buscado = String(codigo ?? "")
    .trim()
    .toUpperCase();
  return lista.find(f => f.codigo === buscado) ?? lista[0]!;
}
export const monedaInternacionalDe = (codigo?: unknown): MonedaInternacional =>
  porCodigo(MONEDAS_INTERNACIONALES, codigo);

export const PAISES_INTERNACIONALES: readonly PaisInternacional[] = PAISES.map(
  ([codigo, nombre, moneda, impuesto, tasaSugerida, idFiscal, colegiatura]) => {
    const { simbolo, ficha: fichaMoneda, nombreLargo } = monedaInternacionalDe(moneda);
    return {
      codigo,
      nombre,
      moneda,
      simbolo,
      fichaMoneda,
      nombreLargo,
      impuesto,
      tasaSugerida,
      idFiscal,
      colegiatura,
    };
  },
);
export const paisInternacionalDe = (codigo?: unknown): PaisInternacional =>
  porCodigo(PAISES_INTERNACIONALES, codigo);

type Config = { readonly [C in keyof ContextoInternacional]?: unknown };

const etiqueta = (valor: unknown, largo: number, porDefecto: string): string =>
  String(valor ?? "")
    .trim()
    .slice(0, largo) || porDefecto;

export function normalizarConfigInternacional(cfg?: Config | null): ContextoInternacional {
  const c = cfg ?? {};
  const pais = paisInternacionalDe(c.paisInternacional);
  return {
    modoInternacional: Boolean(c.modoInternacional),
    internacionalObraCompleta: Boolean(c.internacionalObraCompleta),
    paisInternacional: pais.codigo,
    monedaInternacional: monedaInternacionalDe(c.monedaInternacional || pais.moneda).codigo,
    impuestoEtiqueta: etiqueta(c.impuestoEtiqueta, 16, pais.impuesto),
    idFiscalEtiqueta: etiqueta(c.idFiscalEtiqueta, 24, pais.idFiscal),
    colegiaturaEtiqueta: etiqueta(c.colegiaturaEtiqueta, 24, pais.colegiatura),
  };
}

// Uno por proceso; cada cambio lo sustituye entero.
let contexto = normalizarConfigInternacional();

export const fijarContextoInternacional = (cfg?: Config | null): ContextoInternacional =>
  (contexto = normalizarConfigInternacional(cfg));
export const contextoInternacional = (): ContextoInternacional => contexto;
export const esModoInternacional = (): boolean => contexto.modoInternacional;

/** La tasa del Perú, con el Impuesto de Promoción Municipal. */
export const IGV_VIGENTE = 0.18;

export const etiquetaImpuesto = (): string => (esModoInternacional() ? contexto.impuestoEtiqueta : "IGV");
const DS_REAJUSTE = "D\\.?S\\.? 011-79-VC[^;)]*";
/** Lo que se cita entre paréntesis y solo rige en el Perú. */
const SOLO_DEL_PERU = [
  ` \\(${DS_REAJUSTE}\\)`,
  `(?<=\\()${DS_REAJUSTE}; `,
  `; ${DS_REAJUSTE}(?=\\))`,
  " \\(incluye detracciones\\)",
  "(?<=valorizaciones), detracciones(?=,)",
];
const CITAS_DEL_PERU = new RegExp(SOLO_DEL_PERU.join("|"), "g");

/** Un texto del programa escrito para el Perú, con el impuesto del país y sin la norma peruana del reajuste. */
export const conImpuesto = (texto: string): string =>
  // Con función: una etiqueta con "$" no es un patrón de reemplazo.
  esModoInternacional() ? texto.replace(CITAS_DEL_PERU, "").replace(/\bIGV\b/g, etiquetaImpuesto) : texto;
export const etiquetaIdFiscal = (): string => (esModoInternacional() ? contexto.idFiscalEtiqueta : "RUC");
export const etiquetaColegiatura = (): string =>
  esModoInternacional() ? contexto.colegiaturaEtiqueta : "CIP N°";
/** Sin el «N°», para escribirla entre paréntesis. */
export const siglaColegiatura = (): string => etiquetaColegiatura().replace(/ N°$/, "");
