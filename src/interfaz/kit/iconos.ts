// Dibujos de línea sobre un cuadro de 16 unidades.

const MAS = "M8 3v10M3 8h10";
/**
 * Shared by check and aplicar, so a change here alters both.
 */
const TICK = "M3 8.6l3.3 3.3L13 4.9";
/**
 * A circle of radius 6.2 centred on 8,8: one arc climbs from 8,14.2 to 8,1.8 and the other comes
 * back down 12.4. Whatever is appended must begin with an absolute M, as ayuda and info do, so
 * that it does not depend on where the circle ended.
 */
const CIRCULO = "M8 14.2A6.2 6.2 0 1 0 8 1.8a6.2 6.2 0 0 0 0 12.4z";
/**
 * A stroke this short shows as a dot only when the line has round or square caps. It is relative,
 * so it needs an M just before it to set its place.
 */
const PUNTO = "v.01";

/**
 * Each value is the data of one SVG path, which may hold several strokes, each started by its own
 * M. Keep coordinates between 0 and 16 or the drawing leaves its box. The keys are plain strings
 * to the type checker: a misspelt name compiles and gives undefined when looked up.
 */
export const ICONOS: Readonly<Record<string, string>> = {
  nuevo: MAS,
  mas: MAS,
  abrir: "M2 12.6V3.7c0-.4.3-.7.7-.7h3.4l1.6 1.8h4.6c.4 0 .7.3.7.7V7M2 12.6 4 7h10.6l-2 5.6z",
  guardar: "M2.6 2.6h8.2l2.6 2.6v8.2H2.6zM5 2.6v3.2h5V2.6M5 13.4V9h6v4.4",
  editar: "M2.8 13.2l.8-3.2 7.2-7.2 2.4 2.4L6 12.4zM9.2 4.4l2.4 2.4",
  borrar: "M2.6 4.3h10.8M6 4.3V2.4h4v1.9M4 4.3l.6 9.3h6.8l.6-9.3M6.7 7v4M9.3 7v4",
  deshacer: "M5.4 3.2 2.6 6l2.8 2.8M2.6 6h7a3.7 3.7 0 0 1 0 7.4H6",
  rehacer: "M10.6 3.2 13.4 6l-2.8 2.8M13.4 6h-7a3.7 3.7 0 0 0 0 7.4H10",
  pdf: "M3.4 1.8h5.8l3.4 3.4v9H3.4zM9.2 1.8v3.4h3.4M5.8 8.4h4.4M5.8 11.1h4.4",
  xlsx: "M2.2 3h11.6v10H2.2zM2.2 6.4h11.6M2.2 9.7h11.6M6.4 3v10",
  ia: "M6.4 4.4 7.6 8l3.6 1.2-3.6 1.2-1.2 3.6-1.2-3.6-3.6-1.2L5.2 8zM12.2 1.9l.6 1.7 1.7.6-1.7.6-.6 1.7-.6-1.7-1.7-.6 1.7-.6z",
  cerrar: "M4 4l8 8M12 4l-8 8",
  candado: "M3.4 7.2h9.2v6.4H3.4zM5.3 7.2V5a2.7 2.7 0 0 1 5.4 0v2.2",
  nube: "M4.7 12.6a3 3 0 0 1-.4-6 4 4 0 0 1 7.6 1 2.5 2.5 0 0 1-.2 5z",
  sync: "M13.4 6.7A5.6 5.6 0 0 0 3.3 5M2.6 9.3A5.6 5.6 0 0 0 12.7 11M3.1 2.2V5h2.8M12.9 13.8V11h-2.8",
  subir: "M8 10.6V2.6M4.8 5.8 8 2.6l3.2 3.2M3 13.6h10",
  bajar: "M8 2.6v8M4.8 7.4 8 10.6l3.2-3.2M3 13.6h10",
  buscar: "M7 11.8A4.8 4.8 0 1 0 7 2.2a4.8 4.8 0 0 0 0 9.6zM10.5 10.5 14 14",
  check: TICK,
  aplicar: TICK,
  importar: "M8 2v7.2M5.2 6.5 8 9.3l2.8-2.8M2.4 9.4v4.2h11.2V9.4",
  biblioteca: "M1.8 13.8h12.4M3 13.6V3.4h2.7v10.2M5.7 5.6h2.7v8M9 5.3l2.3-.7 2.4 8.8",
  adjunto: "M13.3 7.4 8 12.7a3 3 0 0 1-4.3-4.3L9 3.1A2 2 0 0 1 11.9 6l-5.2 5.2a1 1 0 0 1-1.5-1.4l4.7-4.7",
  flecha: "M6 3.5 10.5 8 6 12.5",
  reabrir: "M2.8 8.2a5.2 5.2 0 1 0 1.7-4M4.3 1.8v2.6h2.6",
  cierre: "M2.7 2.7h10.6v10.6H2.7zM5.2 8.2l2 2 3.7-4.1",
  filtro: "M2.2 3h11.6L9.6 8.2v4.5l-3.2 1.2V8.2z",
  ajustes:
    "M2 4.7h5.6M11 4.7h3M7.6 4.7a1.7 1.7 0 1 0 3.4 0 1.7 1.7 0 0 0-3.4 0zM2 11.3h2.6M8 11.3h6M4.6 11.3a1.7 1.7 0 1 0 3.4 0 1.7 1.7 0 0 0-3.4 0z",
  ayuda: `${CIRCULO}M6.2 6.4A1.9 1.9 0 1 1 9 8c-.6.4-1 .8-1 1.5M8 11.6${PUNTO}`,
  alerta: `M8 2.2 14.4 13.4H1.6zM8 6.5v3.2M8 11.5${PUNTO}`,
  info: `${CIRCULO}M8 7.4v3.9M8 4.9${PUNTO}`,
  libro:
    "M8 4.1C6.5 3 4.4 2.6 2 2.8v9.6c2.4-.2 4.5.2 6 1.3 1.5-1.1 3.6-1.5 6-1.3V2.8c-2.4-.2-4.5.2-6 1.3zM8 4.1v9.6",
  foto: "M1.9 4.8h3L6.1 3h3.8l1.2 1.8h3v8.1H1.9zM8 11.1a2.4 2.4 0 1 0 0-4.8 2.4 2.4 0 0 0 0 4.8z",
  casa: "M2 7.7 8 2.5l6 5.2M3.7 6.4v7.2h8.6V6.4M6.5 13.6V9.7h3v3.9",
  calculadora: `M3.4 1.9h9.2v12.2H3.4zM5.8 4.9h4.4M5.8 8.2${PUNTO}M8 8.2${PUNTO}M10.2 8.2${PUNTO}M5.8 11.2${PUNTO}M8 11.2${PUNTO}M10.2 11.2${PUNTO}`,
  contrato_doc: "M12.6 7V5.2L9.2 1.8H3.4v12.4h3.8M5.8 5.6h3M5.8 8.4h2.8M8.8 12l1.7 1.7 3.4-3.7",
  caja: "M8 1.8l5.6 2.9v6.6L8 14.2l-5.6-2.9V4.7zM2.4 4.7 8 7.7l5.6-3M8 7.7v6.5",
  pulso: "M1.8 8.4h2.9l1.9-5 2.9 9.2 1.9-4.2h2.8",
  grafico: "M2.9 13.6V9.4M6.3 13.6V5.7M9.7 13.6V7.8M13.1 13.6V2.8",
  escudo: "M8 1.8l5.2 1.9v4c0 3-2 5.2-5.2 6.5-3.2-1.3-5.2-3.5-5.2-6.5v-4zM5.6 8l1.7 1.7 3.1-3.4",
  menu: "M2 3h12v10H2zM6.2 3v10",
  compactar: "M3 8h10M8 1.5v4M6 3.7l2 2 2-2M8 14.5v-4M6 12.3l2-2 2 2",
  casco: "M1.8 11.9h12.4M3.2 11.9v-1.7a4.8 4.8 0 0 1 9.6 0v1.7M6.3 8.6V5.1h3.4v3.5",
  regla: "M1.6 5.4h12.8v5.2H1.6zM4.5 5.4v2.6M7.1 5.4v1.7M9.7 5.4v2.6M12.2 5.4v1.7",
  calendario: "M2.5 3.5h11v10.1h-11zM2.5 6.8h11M5.3 2v2.7M10.7 2v2.7",
  chevron: "M3.5 6 8 10.5 12.5 6",
};

/**
 * Keys are names from ICONOS and values are screens separated by exactly one space; a double space
 * would create a screen with an empty name. The same word can play both parts: the screen
 * calendario uses the icon pulso, while the icon calendario belongs to cierres, programa and
 * ampliaciones. List each screen once, since a repeated one silently keeps the last icon.
 */
const PANTALLAS_POR_ICONO: Readonly<Record<string, string>> = {
  casa: "inicio",
  libro: "subpresupuestos cuaderno constatacion normativa gestion_guia bitacora registro",
  regla: "metrados_plano metrados",
  contrato_doc: "contrato informe_residente proyecto cotizaciones valorizacion recepcion",
  caja: "gestion_logistica recursos insumos cobros",
  casco: "gestion_operacion mano_obra",
  pulso: "gestion_produccion polinomica calendario",
  grafico: "avances gestion_direccion panel gestion_plan",
  xlsx: "infobras cierredetalle partidas iu",
  cierre: "cierre revision",
  calendario: "cierres programa ampliaciones",
  calculadora: "liquidacion gastos presupuesto reajuste costos liq_contrato",
  nube: "nube",
  bajar: "actualizaciones",
  biblioteca: "biblioteca",
  ajustes: "preferencias equipos_hm",
  ayuda: "ayuda",
  escudo: "garantias calidad",
  reabrir: "modificaciones",
  foto: "galeria",
  alerta: "penalidades",
  pdf: "informe",
};

/**
 * Turns the table round once, when the module loads: the regla row becomes metrados_plano → regla
 * and metrados → regla. A screen that is in no row gives undefined.
 */
export const ICONO_PANTALLA: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(PANTALLAS_POR_ICONO).flatMap(([icono, pantallas]) =>
    pantallas.split(" ").map(pantalla => [pantalla, icono]),
  ),
);
