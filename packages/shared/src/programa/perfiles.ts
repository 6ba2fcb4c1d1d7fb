// Qué pantallas ofrece cada perfil de trabajo y el modo internacional. Los identificadores son
// los del registro de pantallas.

export const PERFILES = ["Presupuesto", "Residente", "Empresa"] as const;
export type PerfilTrabajo = (typeof PERFILES)[number];

export const perfilValido = (valor: unknown): valor is PerfilTrabajo =>
  PERFILES.some(perfil => perfil === valor);

export const PRESUPUESTO: ReadonlySet<string> = new Set([
  "gestion_operacion",
  "gestion_plan",
  "galeria",
  "panel",
  "proyecto",
  "gestion_guia",
  "recursos",
  "mano_obra",
  "equipos_hm",
  "partidas",
  "metrados",
  "presupuesto",
  "insumos",
  "polinomica",
  "reajuste",
  "contrato",
  "modificaciones",
  "programa",
  "calendario",
  "iu",
  "revision",
  "normativa",
]);

export const RESIDENTE: ReadonlySet<string> = new Set([
  ...PRESUPUESTO,
  "gestion_produccion",
  "gestion_logistica",
  "gestion_direccion",
  "avances",
  "bitacora",
  "cuaderno",
  "valorizacion",
  "costos",
  "cobros",
  "informe",
  "informe_residente",
  "cierre",
  "cierres",
  "cierredetalle",
  "liq_contrato",
  "liquidacion",
  "constatacion",
  "recepcion",
  "registro",
]);

/** Pantallas a las que solo se llega por las pestañas de otra, con la que las representa en el menú. */
export const PADRE_HERMANA: Readonly<Record<string, string>> = {
  cierres: "cierre",
  cierredetalle: "cierre",
  liquidacion: "liq_contrato",
  constatacion: "liq_contrato",
  informe_residente: "informe",
  cuaderno: "bitacora",
};

export const HERMANAS_SECUNDARIAS: ReadonlySet<string> = new Set(Object.keys(PADRE_HERMANA));

/** Atadas a normas o registros del Estado peruano. */
export const PANTALLAS_SOLO_PERU: ReadonlySet<string> = new Set(["cuaderno", "infobras", "normativa"]);

const NIVEL_PRESUPUESTO: ReadonlySet<string> = new Set([
  "inicio",
  "proyecto",
  "panel",
  "subpresupuestos",
  "recursos",
  "mano_obra",
  "equipos_hm",
  "cotizaciones",
  "partidas",
  "metrados",
  "metrados_plano",
  "gastos",
  "presupuesto",
  "insumos",
  "polinomica",
  "gestion_plan",
  "programa",
  "calendario",
]);

/** Si el modo internacional ofrece la pantalla; sin obra completa se queda en el presupuesto. */
export function disponibleInternacional(
  id: string,
  obraCompleta: boolean,
  excluidas: ReadonlySet<string> = new Set(),
): boolean {
  if (PANTALLAS_SOLO_PERU.has(id) || excluidas.has(id)) return false;
  return obraCompleta || NIVEL_PRESUPUESTO.has(id);
}
