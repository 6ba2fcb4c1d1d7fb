// Los parámetros de la obra de demostración. La institución, el distrito, la entidad y las personas no existen.
import { SECTORES } from "./metrados";
import type { Registro } from "./tipos";

/**
 * `area_techada` is typed by hand but agrees with item 03.03.01 of the planillas: 8 × 3.95 × 7.8 +
 * 2 × 2.25 × 3.75 = 263.355, rounded to 263.36. Change one and the other must follow. Rates are
 * fractions, so 0.18 means 18 %. Codes such as `cui` are text because a number would lose their
 * leading zeros. `met_sectores` is derived from `SECTORES`, one name per line, which keeps it
 * equal to the sectors the groups use.
 */
export const PROYECTO: Registro<"proyecto"> = {
  nombre: "Cuatro aulas de la I.E. N° 99999 de Tinkuypampa (Demo)",
  codigo: "DEMO-01",
  cliente: "Municipalidad Distrital de Tinkuypampa",
  cliente_tipo: "Entidad pública",
  contratista: "Constructora de la Demo S.A.C.",
  ruc: "20999999991",
  ubic: "Tinkuypampa, a 3450\u00a0m\u00a0s.\u00a0n.\u00a0m.",
  dpto: "Apurímac",
  prov: "Qoriwayqo",
  dist: "Tinkuypampa",
  area_techada: 263.36,
  cui: "0000001",
  infobras: "0000001",

  regimen: "Ley 32069",
  sistema: "Precios unitarios",
  modalidad: "Contrata",
  entrega: "Solo construcción",
  proc_seleccion: "Licitación pública",
  mype: "No",
  fuente_fin: "Recursos determinados",
  moneda: "PEN",
  igv: 0.18,
  ut: 0.07,
  gg_modo: "Desagregado",
  met_sectores: SECTORES.join("\n"),

  fecha_ppto: "2026-01-15",
  fecha_conv: "2026-01-26",
  base_io: "2025",
  area_iu: "6",
  area_iu25: "10",

  inicio: "2026-04-01",
  plazo_orig: 150,
  plazo: 150,
  entrega_terreno: "2026-03-27",

  resp: "Ing. residente de la Demo",
  resp_cip: "000001",
  sup: "Ing. supervisor de la Demo",
  sup_cip: "000002",
  control_tipo: "Inspector",
  cuaderno_nombre: "Cuaderno de incidencias",
  estado_obra: "En ejecución",

  reaj: "Sí",
  reaj_tipo: "Fórmula polinómica",
  reaj_momento: "En cada valorización",
  modif_val: "Independiente",
  ret: 0,
  pen_modo: "En cada valorización",
};
