// Dónde guarda cada cosa un libro de Marevia 0.5.0.

/** t: texto; n: número; d: fecha. Sin tipo, la columna la calcula el libro. */
export type Tipo050 = "t" | "n" | "d";
export interface Columna050 {
  clave: string;
  /** Desde 1. */
  columna: number;
  tipo?: Tipo050;
}
export interface Tabla050 {
  hoja: string;
  primera: number;
  /** Filas de la hoja que pueden tener datos, con huecos entre medio. */
  capacidad: number;
  columnas: readonly Columna050[];
}

export const PERIODOS = Array.from({ length: 36 }, (_, i) => i + 1);
const PRIMERA = 9;

/** "cod:t und" es una columna de texto que se escribe y otra calculada, desde la A. */
function tabla(hoja: string, capacidad: number, columnas: string, primera = PRIMERA): Tabla050 {
  return {
    hoja,
    capacidad,
    primera,
    columnas: columnas.split(" ").map((dicha, i) => {
      const [clave = "", tipo] = dicha.split(":");
      return { clave, columna: i + 1, ...(tipo && { tipo: tipo as Tipo050 }) };
    }),
  };
}

const porPeriodo = (clave: string, tipo = ""): string => PERIODOS.map(n => `${clave}${n}${tipo}`).join(" ");
const DETALLE_CIERRE = "per cod item desc und cvig pu cper cacum mper macum mvig idc clave";

/** Las que se leen fila por fila, por su clave en la entrada del motor y en el orden en que se leen. */
export const TABLAS = {
  iu: tabla("IU", 120, "cod:t desc:t"),
  recursos: tabla("Recursos", 600, "cod:t desc:t tipo:t und:t precio:n iu:t sust:t est idx"),
  partidas: tabla(
    "Partidas",
    600,
    "item:t tipo:t cod:t desc:t und:t rend:n jor:n metd:n met pu parc est niv cap parcp ordcap idx jore padre",
  ),
  apu: tabla(
    "APU",
    4000,
    "par:t rec:t desc tipo und met:t cant:n cuad:n pct:n desp:n aporte precio parcial est metpar cantot costot prec0 pmo orden clave frec fpar",
  ),
  metrados: tabla(
    "Metrados",
    2500,
    "ref:t par:t elem:t metodo:t veces:n largo:n ancho:n alto:n cdir:n peso:n oper:t sust:t metrado und est",
  ),
  contrato: tabla(
    "Contrato",
    600,
    "item:t cod:t desc:t und:t cbase:n pu:n origen:t doc:t fecha:d estado:t cmod cvig mbase mvig cap val idx idxap",
  ),
  modificaciones: tabla(
    "Modificaciones",
    200,
    "num:t tipo:t par:t cant:n doc:t fecha:d estado:t motivo:t csig monto val",
  ),
  programa: tabla("Programa", 800, `par:t ini:n dur:n pct:n mvig mprog est ${porPeriodo("p")}`),
  avances: tabla(
    "Avances",
    2500,
    "ref:t fecha:d par:t cant:n estado:t resp:t doc:t per pu cvig acum cval cd val fcon vq",
  ),
  costos: tabla("Costos", 1200, "ref:t fecha:d tipo:t importe:n doc:t par:t per est"),
  cobros: tabla("Cobros", 400, "ref:t fecha:d per:n concepto:t importe:n doc:t pagador:t estado:t val"),
  bitacora: tabla(
    "Bitacora",
    400,
    "ref:t fecha:d frente:t tipo:t hechos:t sust:t resp:t rol:t accion:t fobj:d estado:t idx",
  ),
  cierreDetalle: tabla(
    "CierreDetalle",
    36 * 600,
    "per:n cod:t item:t desc:t und:t cvig:n pu:n cper:n cacum:n mper:n macum:n mvig:n idc:t clave:t",
  ),
} as const satisfies Record<string, Tabla050>;
export type ClaveTabla = keyof typeof TABLAS;

// ——— Una fila por período o por monomio ———

export const CALENDARIO = tabla(
  "Calendario",
  36,
  "per ini fin mes estado cdp cdpa cde cdea gg ut v k reaj ddir dmat adir amat rreg sub igv tot ret neto cr cra spi cpi adirm:n amatm:n rregm:n val ch_mes ch_pla ch_eje ch_cdp ch_cde rsug kvig rsugf",
);
export const CIERRES = tabla(
  "Cierres",
  36,
  "per fecha:d version:t mes:t cd:n gg:n ut:n v:n k:n reaj:n ddir:n dmat:n adir:n amat:n rreg:n sub:n igv:n tot:n ret:n neto:n ctrl:n resp:t obs:t tipoidx:t cdprog:n estado:t ctrlv integ avq",
);
export const REAJUSTE = tabla(
  "Reajuste",
  8,
  `num elem:t iu:t coef:n io:n iad:n iam:n ${porPeriodo("i", ":n")} est`,
);
export const FILA_TIPOS_INDICE = 19;
export const POLINOMICA = tabla("Polinomica", 121, "iu desc costo inc mono:n rank clave");
export const REGISTRO = tabla("Registro", 1000, "fecha accion per usuario detalle");

// ——— Solo calculadas ———

export const INSUMOS = tabla("Insumos", 600, "cod desc tipo und iu cant precio costo inc");
export const VALORIZACION = tabla(
  "Valorizacion",
  600,
  "item cod desc und cvig pu mvig cant_ant cant_act cant_acum saldo pav m_ant m_act m_acum est fila",
  22,
);
export const CIERRE = tabla("Cierre", 600, `${DETALLE_CIERRE} fila`, 24);

// ——— Direcciones ———

/** "AA" es la columna 27. */
export const colNum = (letras: string): number =>
  [...letras].reduce((n, letra) => n * 26 + letra.charCodeAt(0) - 64, 0);

/** "estado:J10 total:C" son celdas, o columnas si no llevan fila. */
export const direcciones = (dichas: string): { clave: string; columna: number; fila: number }[] =>
  dichas.split(" ").map(dicha => {
    const [, clave = "", letras = "", fila] = /^(.+):([A-Z]+)(\d*)$/.exec(dicha) ?? [];
    return { clave, columna: colNum(letras), fila: Number(fila) };
  });

// ——— Parámetros de la obra ———

export const COLUMNA_PROYECTO = 5;
/** Por la fila de "Proyecto" donde empieza cada grupo, sus campos. */
const GRUPOS: Readonly<Record<number, string>> = {
  10: "nombre:t codigo:t cliente:t contratista:t ubic:t resp:t sup:t sistema:t regimen:t moneda:t inicio:d plazo_orig:n plazo:n",
  25: "gg:n ut:n igv:n",
  30: "reaj:t reaj_base:t ded_ad:t",
  35: "ad_dir:n ad_mat:n amort:t mono_mat:n",
  41: "ret:n ret_base:t ret_tope:n",
  46: "spi_umbral:n",
};
export const PARAMETROS = Object.entries(GRUPOS).flatMap(([desde, campos]) =>
  campos.split(" ").map((dicho, i) => {
    const [campo = "", tipo] = dicho.split(":");
    return { campo, tipo: tipo as Tipo050, fila: Number(desde) + i };
  }),
);

/** Las hojas que tiene todo libro de esta edición. */
export const HOJAS_PROPIAS = ["Proyecto", "Partidas", "Contrato", "Calendario", "Cierres", "CierreDetalle"];
