// Títulos de columna que comparten la pantalla y el libro, por campo; los que difieren están donde se usan.
export const TITULOS_CALENDARIO = {
  per: "Período",
  ini: "Desde",
  fin: "Hasta",
  mes: "Mes",
  estado: "Estado",
  cdp: "CD programado",
  cdpa: "Programado acumulado",
  cde: "CD valorizado",
  cdea: "Valorizado acumulado",
  gg: "Gastos generales",
  ut: "Utilidad",
  v: "Valorización (sin IGV)",
  k: "K",
  reaj: "Reajuste",
  ddir: "Deduc. reaj. adel. directo",
  dmat: "Deduc. reaj. adel. materiales",
  adir: "Amort. adel. directo",
  amat: "Amort. adel. materiales",
  rreg: "Regularización de reajuste",
  sub: "Subtotal",
  igv: "IGV",
  tot: "Total",
  ret: "Retención",
  neto: "Neto a pagar",
  cr: "Costo real",
  spi: "SPI",
  cpi: "CPI",
  val: "Validación",
  aav: "Amort. adel. por avance",
  dav: "Deduc. reaj. adel. por avance",
} as const;

export const TITULOS_CIERRES = {
  per: "Período",
  fecha: "Fecha de cierre",
  version: "ID de cierre",
  mes: "Mes",
  cd: "CD",
  gg: "GG",
  ut: "Utilidad",
  v: "Valorización",
  k: "K",
  reaj: "Reajuste",
  ddir: "Ded. reaj. directo",
  dmat: "Ded. reaj. materiales",
  adir: "Amort. directo",
  amat: "Amort. materiales",
  rreg: "Regularización reajuste",
  aav: "Amort. adel. por avance",
  dav: "Ded. reaj. adel. por avance",
  dr: "Retención reaj. por atraso",
  rad: "Reajuste con otras fórmulas (incluido)",
  sub: "Subtotal",
  igv: "IGV",
  tot: "Total",
  ret: "Retención",
  neto: "Neto",
  detr: "Detracción",
  rigv: "Retención del IGV",
  abono: "Neto a abonar",
  resp: "Responsable",
  obs: "Observación",
  tipoidx: "Tipo de índice",
  cdprog: "CD programado",
  estado: "Estado",
  integ: "Integridad",
} as const;

export const TITULOS_DETALLE_CIERRE = {
  per: "Período",
  cod: "Código",
  item: "Ítem",
  desc: "Descripción",
  und: "Und.",
  cvig: "Cant. vigente",
  pu: "PU",
  cper: "Cant. período",
  cacum: "Cant. acumulada",
  mper: "Monto período",
  macum: "Monto acumulado",
  mvig: "Monto vigente",
  idc: "ID de cierre",
} as const;

/** Por qué lo acumulado no es la suma de los meses. */
export const ACUMULADO_REPROGRAMADO =
  "Los meses cerrados antes de la última ampliación o del último reinicio cuentan en lo programado acumulado como se ejecutaron; lo que así falte o sobre del programa se ajusta en el último.";
/** Lo que lleva la suma de los meses a ese acumulado: lo ejecutado, y lo que se programó al cerrar cada uno. */
export const AJUSTE_REPROGRAMADO = "Ajuste del acumulado a lo que conservan los meses cerrados";

/** Del papel de un mes cerrado, que no lleva lo que vino después. */
export const notaAlCierre = (fila: { per: number; mes: string; estado: string } | undefined): string =>
  fila?.estado === "Cerrado"
    ? `Al cierre del período ${fila.per} (${fila.mes}): lo posterior no figura.`
    : "";
