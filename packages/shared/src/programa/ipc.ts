// Los nombres con que la página y el proceso principal se entienden. Un canal, una vista o un
// evento existe solo si está aquí; el puente de la página y el registro de manejadores leen
// estas mismas listas.

export const CANALES_INVOKE = [
  "app:info",
  "app:settings:get",
  "app:settings:set",
  "app:empresaLogo",
  "app:mostrarArchivo",
  "app:abrirExterno",
  "app:registrarError",
  "obra:nueva",
  "obra:abrir",
  "obra:guardar",
  "obra:guardarComo",
  "obra:cerrar",
  "obra:recientes",
  "obra:estado",
  "obra:respaldos",
  "obra:restaurarRespaldo",
  "obra:migrarVersion2",
  "obra:importar050",
  "obra:exportarXlsx",
  "obra:exportarPdf",
  "obra:exportarPaquete",
  "obra:exportarProgramaAdicional",
  "datos:listar",
  "datos:guardar",
  "datos:borrar",
  "datos:reordenar",
  "datos:deshacer",
  "datos:rehacer",
  "datos:previsualizar",
  "datos:contextoAvance",
  "adj:listar",
  "adj:agregar",
  "adj:abrir",
  "adj:borrar",
  "calc:vista",
  "calc:cerrarVista",
  "calc:periodo",
  "ops:cerrarPeriodo",
  "ops:reabrirUltimo",
  "ops:aprobarContrato",
  "ops:copiarPolinomica",
  "metrados:operar",
  "metrados:importarLeer",
  "metrados:importarRevisar",
  "metrados:importarAplicar",
  "sustentos:operar",
  "avances:periodo",
  "gastos:operar",
  "subp:operar",
  "mo:operar",
  "hm:operar",
  "cotizaciones:operar",
  "contrato:oferta",
  "contrato:cambios",
  "ampliaciones:operar",
  "programa:versiones",
  "valorizacion:operar",
  "valorizacion:exportarSeace",
  "adelantos:aplicar",
  "reajuste:regularizaciones",
  "cuaderno:borradores",
  "supervisor:operar",
  "costos:traer",
  "infobras:exportar",
  "recepcion:operar",
  "liquidacion:operar",
  "ayuda:pdf",
  "ayuda:abrir",
  "bib:buscar",
  "bib:insertarPartida",
  "bib:guardarPartida",
  "bib:guardarObra",
  "bib:importarArchivo",
  "bib:resumen",
  "bib:sincronizar",
  "bib:estadoSync",
  "iu:completarIndices",
  "iu:enlazarBase",
  "iu:importarArchivo",
  "iu:cargarBoletinesInei",
  "inei:importarArchivo",
  "s10:previa",
  "s10:importarNueva",
  "s10:importarEnObra",
  "sync:respaldos",
  "sync:restaurarRespaldo",
  "sync:estado",
  "sync:ahora",
  "sync:subirObra",
  "sync:obrasRemotas",
  "sync:descargarObra",
  "sync:compartir",
  "sync:miembros",
  "sync:quitarMiembro",
  "sync:conflictos",
  "sync:bloqueo",
  "sync:configurar",
  "sync:marcarConflictos",
  "sync:recuperarConflicto",
  "update:buscar",
  "update:descargar",
  "update:instalar",
  "update:estado",
  "diagnostico:preparar",
  "diagnostico:enviar",
  "ia:chat",
  "ia:informe",
  "ia:aplicarPropuesta",
  "ia:descartarPropuesta",
  "ia:uso",
  "ia:informes",
  "ia:informeAbrir",
  "ia:informeExportar",
  "planos:sugerirIa",
  "planos:abrir",
  "planos:recalcular",
  "planos:vistaPrevia",
  "planos:importar",
  "galeria:original",
  "galeria:leer",
  "galeria:agregar",
  "galeria:editar",
  "galeria:borrar",
  "galeria:miniatura",
  "galeria:vincular",
  "galeria:editarUso",
  "galeria:quitarUso",
  "galeria:ordenar",
  "galeria:exportar",
  "galeria:redes",
  "galeria:qrIniciar",
  "galeria:qrEstado",
  "galeria:qrMiniatura",
  "galeria:qrAceptar",
  "galeria:qrDescartar",
  "galeria:qrCerrar",
  "galeria:exportarSeace",
  "ir:guardarSeccion",
  "ir:fotoActualizar",
  "ir:fotoBorrar",
  "ir:fotoReordenar",
  "ir:fotoGirar",
  "ir:miniatura",
  "ir:vistaPrevia",
  "ir:exportar",
  "ir:redactarIa",
  "norma:pdf",
  "norma:apuntes",
  "norma:guardarApunte",
  "norma:borrarApunte",
  "norma:catalogo",
  "norma:buscar",
  "norma:leer",
  "norma:abrir",
  "norma:descargar",
  "norma:actualizar",
  "norma:importarPaquete",
  "norma:marcar",
  "gestion:leer",
  "gestion:operar",
  "gestion:exportar",
  "gestion:empresa",
  "gestion:evidencias",
  "gestion:adjuntar",
  "gestion:evidencia",
  "gestion:historial",
  "gestion:catalogoInsumos",
  "gestion:informeSemanalPdf",
  "gestion:sembrarDesdeObra",
  "plan:proponer",
  "plan:aplicarPropuesta",
  "plan:exportarPropuesta",
  "plan:importarXML",
  "plan:exportarXML",
  "plan:pdf",
  "plan:vistaPdf",
] as const;

export type CanalInvoke = (typeof CANALES_INVOKE)[number];

/** Vistas calculadas que una pantalla puede pedir con `calc:vista`. */
export const VISTAS = [
  "panel",
  "proyecto",
  "recursos",
  "partidas",
  "apu",
  "ficha",
  "metrados",
  "presupuesto",
  "insumos",
  "polinomica",
  "contrato",
  "modificaciones",
  "programa",
  "calendario",
  "reajuste",
  "iu",
  "avances",
  "valorizacion",
  "costos",
  "cobros",
  "bitacora",
  "cuaderno",
  "informe",
  "revision",
  "cierre",
  "cierres",
  "cierredetalle",
  "liquidacion",
  "registro",
  "informe_residente",
  "gastos",
  "subpresupuestos",
  "mano_obra",
  "equipos_hm",
  "cotizaciones",
  "garantias",
  "ampliaciones",
  "penalidades",
  "ensayos",
  "infobras",
  "recepcion",
  "liq_contrato",
  "gestion_historial",
  "gestion_avances",
  "gestion_metas",
] as const;

export type NombreVista = (typeof VISTAS)[number];

/** Lo que el proceso principal envía por su cuenta; `menu:accion` está reservado. */
export const EVENTOS = [
  "obra:cambio",
  "calc:listo",
  "aviso",
  "bib:estado",
  "sync:estado",
  "update:estado",
  "ia:delta",
  "norma:apuntesCambiaron",
  "norma:actualizada",
  "menu:accion",
] as const;

export type NombreEvento = (typeof EVENTOS)[number];

/** Sobre en que viaja toda respuesta. Un consentimiento pedido va dentro de `data`, con `confirmar`. */
export type RespuestaIpc<T = unknown> =
  { ok: true; data: T } | { ok: false; error: string; codigo?: string; detalle?: unknown };

export interface ObraAbierta {
  abierta: true;
  nombre: string;
  /** Nulo mientras la obra no tenga archivo. */
  ruta: string | null;
  obraId: string;
  sucio: boolean;
  /** La fecha del cambio más antiguo sin guardar. */
  sinGuardarDesde: string | null;
  soloLectura: boolean;
  /** Rótulo del paso que se desharía. */
  puedeDeshacer: string | null;
  puedeRehacer: string | null;
  corte: number;
  moneda: "PEN" | "USD";
  regimen: string;
  iaActiva: boolean;
  /** Los cambios con documento en curso: mientras duren, lo cerrado está sin protección. */
  sinProteccion: readonly { ambito: string; nombre: string; doc: string }[];
  nube: {
    obraId: string | null;
    /** Se copió de una que se comparte: lo que se haga en ella no llega a los demás. */
    deCompartida: boolean;
    pendientes: number;
    conflictos: number;
  };
  rol: string | null;
  rolPendiente: boolean;
  archivoDe: string | null;
  errorGuardado: string | null;
  cerrojoPerdido: boolean;
  errorRespaldo: string | null;
}

/** Sin obra solo viaja `abierta`; los demás campos se declaran para poder leerlos sin preguntar. */
type ObraCerrada = { abierta: false } & { [C in Exclude<keyof ObraAbierta, "abierta">]?: undefined };

/** Lo que la página sabe de la obra de su ventana. */
export type EstadoObra = ObraAbierta | ObraCerrada;

export type TipoAviso = "ok" | "info" | "aviso" | "error";

export interface AvisoVentana {
  tipo: TipoAviso;
  texto: string;
  detalle?: string;
  /** El siguiente del mismo asunto lo reemplaza. */
  asunto?: "guardado" | "rechazo" | "cierre" | "cuenta";
}

/** Respuesta de `calc:vista`; `clave` es el nombre, ":" y los parámetros en JSON. */
export interface RespuestaVista<D = Record<string, unknown>> {
  clave: string;
  datos: D;
}

/** Vistas abiertas tras un recálculo, por clave; la que falló trae solo `_error`. */
export interface CalculoListo<D = Record<string, unknown>> {
  vistas: Record<string, D | { _error: string }>;
  ms: number;
  /** De la obra que muestran. */
  version: number;
}

/** Lo único del programa que la página alcanza, en `window.vantrel`. */
export interface PuentePagina {
  invoke(canal: string, datos?: unknown): Promise<RespuestaIpc>;
  on(evento: string, alRecibir: (datos: never) => void): () => void;
}
