// Los canales que llevan un pedido al servicio de su área: una fila por canal.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { ahoraLocalIso } from "@marevia/shared/texto/hora-local";
import { identidadDeApp } from "@marevia/shared/texto/membrete";
import type { AppVantrel } from "../programa/app";
import { editable, exigirMismaObra, exigirRol, type ObraDeVentana, obraDe } from "../programa/guardas";
import { type Datos, type Manejador, manejarGrupo } from "../programa/registro";
import { obraDelCorte } from "../puente/al-cerrar";
import { deQueTrata } from "../reportes/claves";
import { escribirSalida, rutaSalida } from "../reportes/salida";
import { xlsxInfobras } from "../reportes/xlsx/ejecucion/infobras";
import { operarLiquidacion } from "../servicios/cierre/liquidacion-operar";
import { operarRecepcion } from "../servicios/cierre/recepcion-operar";
import { aplicarAdelantos } from "../servicios/contrato/adelantos-aplicar";
import { operarAmpliaciones } from "../servicios/contrato/ampliaciones-operar";
import { operarCambiosContractuales } from "../servicios/contrato/cambios-contractuales";
import { aplicarOferta } from "../servicios/contrato/oferta";
import { leerOferta } from "../servicios/contrato/oferta-lectura";
import { operarVersiones } from "../servicios/contrato/programa-versiones-operar";
import { operarPeriodo } from "../servicios/ejecucion/avances-periodo-operar";
import { traerCostos } from "../servicios/ejecucion/costos-gestion";
import { operarCuaderno } from "../servicios/ejecucion/cuaderno-borradores";
import { operarSupervisor } from "../servicios/ejecucion/supervisor";
import { esAmbito, TABLA_SUSTENTO } from "../servicios/ejecucion/sustentos-ambito";
import { operarSustento } from "../servicios/ejecucion/sustentos-operar";
import { operarValorizacion } from "../servicios/ejecucion/valorizacion-tramite";
import { leerGestion } from "../servicios/gestion/servicio";
import {
  aplicarRegularizaciones,
  proponerRegularizaciones,
} from "../servicios/indices/regularizaciones-operar";
import * as importarMetrados from "../servicios/metrados/importar-metrados";
import { operarMetrados } from "../servicios/metrados/metrados";
import { proyectoDelPeriodo } from "../servicios/periodos-cerrados";
import { operarCotizaciones } from "../servicios/presupuesto/cotizaciones";
import { operarEquiposHm } from "../servicios/presupuesto/equipos-hm-operar";
import { operarGastos } from "../servicios/presupuesto/gastos-generales";
import { operarManoObra } from "../servicios/presupuesto/mano-obra-operar";
import { operarSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-operar";
import { type Eleccion, elegirArchivo } from "./archivos";
import { editar } from "./datos";
import { ponerPresupuestoAlDia } from "./operaciones";

/**
 * What a service receives: the window's guarded work (session, engine and window) plus the untyped
 * data sent by the page. manejador builds a new one per call, so nothing here is shared between
 * two requests.
 */
interface Pedido extends ObraDeVentana {
  app: AppVantrel;
  datos: Datos;
  /**
   * A function rather than a value, so channels that don't need the calculation never ask for it,
   * and those that wait for something first can ask afterwards.
   */
  resultado(): ResultadoMotor;
  /**
   * Read once before the service starts, so a request that waits on a dialog keeps the same day to
   * the end.
   */
  hoy: string;
}

/**
 * With several tables the order matters: manejador passes the first to editable and the rest to
 * exigirRol.
 */
type Tablas = string | readonly string[];

/**
 * One row of SERVICIOS: which tables guard the channel and what runs once the guards have passed.
 * When tabla is a function it sees the raw data before any guard, so it must cope with missing or
 * odd values.
 */
interface Servicio {
  /** Las que hay que poder editar; sin ellas basta con una obra abierta. */
  tabla?: Tablas | ((datos: Datos) => Tablas);
  /**
   * May return a value or a promise. The rows that open a dialog answer null when the user
   * cancels.
   */
  atender(pedido: Pedido): unknown;
}

/** La tabla de cada operación; la última vale para las demás. */
const segunOp =
  (tablas: Readonly<Record<string, Tablas>>, otra: string) =>
  ({ op }: Datos): Tablas =>
    typeof op === "string" && Object.hasOwn(tablas, op) ? tablas[op]! : otra;

/**
 * For op "mover" this means editable checks "partidas" and exigirRol then checks "metrados";
 * failing either one stops the operation.
 */
const PARTIDAS_Y_METRADOS = ["partidas", "metrados"];

/**
 * satisfies checks each key against the known channels and each row against Servicio. In rows that
 * use segunOp, an op that is missing, not a string or not listed falls to the last table; hasOwn
 * keeps a name such as "toString" from finding an inherited function instead of a table.
 */
export const SERVICIOS = {
  "metrados:operar": {
    tabla: segunOp(
      {
        crearTitulo: PARTIDAS_Y_METRADOS,
        crearPartida: PARTIDAS_Y_METRADOS,
        partidaBiblioteca: PARTIDAS_Y_METRADOS,
        eliminar: PARTIDAS_Y_METRADOS,
        eliminarLoQueQueda: ["apu", "metrados"],
        mover: PARTIDAS_Y_METRADOS,
        guardarConfig: ["proyecto", "metrados"],
      },
      "metrados",
    ),
    atender: c => operarMetrados(c.s, c.motor, c.datos, c.app.servicios.biblioteca),
  },
  "metrados:importarLeer": {
    tabla: "metrados",
    atender: async c => {
      // The first entry is the label of the dialog's filter and the rest are extensions. Pasted
      // text skips the dialog altogether.
      const origen = await origenPedido(c, "Importar metrados", [
        "Planillas y obras",
        "xlsx",
        "xlsm",
        "csv",
        "txt",
        "vantrel",
      ]);
      // A cancelled dialog ends here, before anything is read.
      if (!origen) return null;
      const leida = await importarMetrados.leer(c.s, c.app.SQL, { ...origen, subp: c.datos.subp });
      // Reading waits, and meanwhile the window may have moved to another work. Without this check
      // the page would get lines read against the previous one.
      exigirMismaObra(c);
      return leida;
    },
  },
  "metrados:importarRevisar": {
    tabla: "metrados",
    atender: c => importarMetrados.revisar(c.s, c.datos),
  },
  "metrados:importarAplicar": {
    tabla: ["metrados", "partidas"],
    // Applying asks for "partidas" as well, while reading and reviewing need just "metrados": a
    // role without it can get as far as the review.
    atender: c => importarMetrados.aplicar(c.s, c.datos, c.motor.adelantarCopia),
  },
  "sustentos:operar": {
    tabla: ({ amb }) => {
      // This runs while manejador is still working out the table, so an unknown sheet is rejected
      // before any permission is checked, and TABLA_SUSTENTO is never indexed with a foreign key.
      if (!esAmbito(amb)) throw new ErrorUsuario("Planilla desconocida.");
      return TABLA_SUSTENTO[amb];
    },
    atender: c => operarSustento(c.s, c.datos),
  },
  "avances:periodo": {
    tabla: "avances",
    atender: c => operarPeriodo(c.s, c.resultado(), c.datos, c.v.rol),
  },
  "gastos:operar": {
    tabla: "gg_desagregado",
    atender: c => operarGastos(c.s, c.resultado(), c.datos),
  },
  "subp:operar": {
    tabla: "subpresupuestos",
    atender: async c => {
      const { op, confirmado } = c.datos;
      const aprueba = op === "aprobarAdicional";
      // These two operations bring the budget up to date first; the others go straight on with an
      // empty notice. The last argument is true just for an approval not yet confirmed:
      // aprobarAdicional without confirmado gives true, with confirmado true gives false, and
      // formulaAdicional gives false.
      const aviso =
        aprueba || op === "formulaAdicional"
          ? await ponerPresupuestoAlDia(c.app, c, aprueba && confirmado !== true)
          : "";
      // The result is requested after the update above has finished; asking earlier would hand the
      // service figures from before it.
      const respuesta = operarSubpresupuestos(c.s, c.datos, c.resultado());
      // The notice is added to a successful answer, with ?? keeping a missing message from showing
      // as "undefined". A refusal goes back unchanged.
      return respuesta.ok ? { ...respuesta, mensaje: `${respuesta.mensaje ?? ""}${aviso}` } : respuesta;
    },
  },
  "mo:operar": {
    tabla: "mo_categorias",
    atender: c => operarManoObra(c.s, c.datos),
  },
  "hm:operar": {
    tabla: "recursos",
    atender: c => operarEquiposHm(c.s, c.datos),
  },
  "cotizaciones:operar": {
    tabla: "recursos",
    atender: c => operarCotizaciones(c.s, c.resultado(), c.datos),
  },
  "contrato:oferta": {
    tabla: "contrato",
    atender: async c => {
      let { lineas } = c.datos;
      // Lines sent back by the page take the place of the file. With no array there, the offer
      // comes from pasted text or a file.
      if (!Array.isArray(lineas)) {
        const titulo = "Precios unitarios de la oferta";
        const origen = await origenPedido(c, titulo, ["Oferta", "xlsx", "xlsm", "csv", "txt"]);
        if (!origen) return null;
        lineas = await leerOferta(origen);
        exigirMismaObra(c);
      }
      // Only a literal true confirms; a string "true" does not. The cast checks nothing about the
      // elements, so aplicarOferta receives them as the page sent them.
      const respuesta = aplicarOferta(c.s, lineas as unknown[], c.datos.confirmado === true);
      // Con las líneas, la página confirma sin que se vuelva a leer el archivo.
      return respuesta.ok ? respuesta : { ...respuesta, lineas };
    },
  },
  "contrato:cambios": {
    // "parametros" is guarded by "proyecto" and "formula" by "reajuste_monomio"; whatever else
    // arrives, even nothing, by "reajuste_indice".
    tabla: ({ ambito }) =>
      ambito === "parametros" ? "proyecto" : ambito === "formula" ? "reajuste_monomio" : "reajuste_indice",
    atender: c => {
      const { ambito, doc, motivo, confirmado, terminar } = c.datos;
      // Page data is untyped, so each field is brought to a fixed type here. An empty doc or
      // motivo becomes undefined, and the two flags need a literal true.
      const pedido = {
        ambito: String(ambito),
        doc: doc ? String(doc) : undefined,
        motivo: motivo ? String(motivo) : undefined,
        confirmado: confirmado === true,
        terminar: terminar === true,
      };
      const { usuario } = c.app.ent.cfg;
      // resultado goes in uncalled, unlike in most rows, so the service decides whether and when
      // to calculate.
      const respuesta = operarCambiosContractuales(c.s, usuario, ahoraLocalIso(), pedido, c.resultado);
      // El permiso rige desde ahora: la página lo dice en todas sus pantallas.
      c.app.notificarObra(c.v);
      return respuesta;
    },
  },
  "adelantos:aplicar": {
    tabla: "proyecto",
    atender: c => aplicarAdelantos(c.s, c.datos, c.resultado()),
  },
  "ampliaciones:operar": {
    tabla: segunOp({ completarIpc: "mgg", sinDetalle: "ampliaciones" }, "proyecto"),
    atender: c => operarAmpliaciones(c.s, c.resultado(), c.datos, c.hoy, c.app.servicios.biblioteca),
  },
  "programa:versiones": {
    tabla: segunOp({ restaurar: "programa" }, "programa_version"),
    atender: c => operarVersiones(c.s, c.resultado(), c.datos, c.hoy),
  },
  "valorizacion:operar": {
    tabla: "val_estado",
    atender: c => operarValorizacion(c.s, c.datos),
  },
  "reajuste:regularizaciones": {
    tabla: segunOp({ proponer: "regularizaciones" }, "calendario_manual"),
    // The test on op must match the table choice above: proposing is guarded by
    // "regularizaciones", and anything else is applied under "calendario_manual".
    atender: c =>
      c.datos.op === "proponer"
        ? proponerRegularizaciones(c.s, c.resultado(), c.hoy, c.datos)
        : aplicarRegularizaciones(c.s, c.datos),
  },
  "cuaderno:borradores": {
    tabla: "bitacora",
    atender: c => operarCuaderno(c.s, c.resultado(), c.hoy, c.datos),
  },
  "supervisor:operar": {
    tabla: segunOp(
      { aplicar: "val_estado", marcar: "sup_informe", guardar: "sup_informe", conciliar: "sup_informe" },
      "sup_revision",
    ),
    atender: c => operarSupervisor(c.s, c.resultado(), c.hoy, c.datos),
  },
  "costos:traer": {
    tabla: "costos",
    atender: c => traerCostos(c.s, leerGestion(c.s), c.hoy, c.datos),
  },
  "recepcion:operar": {
    tabla: segunOp({ llevarMora: "proyecto" }, "metrado_final"),
    atender: c => operarRecepcion(c.s, c.resultado(), c.datos),
  },
  "liquidacion:operar": {
    tabla: segunOp(
      { precargarInventario: "inventario_obra", precargarComparativo: "liq_comparativo" },
      "liquidacion_tramite",
    ),
    atender: c => operarLiquidacion(c.s, c.resultado(), c.hoy, c.datos),
  },
  "infobras:exportar": {
    // This row names no table, so an open work is enough and nobody needs permission to edit in
    // order to export.
    atender: async c => {
      const nombre = `${c.s.nombre} - INFOBRAS y 12-B${deQueTrata("infobras", "", c.resultado().config.corte)}`;
      const ruta = await rutaSalida(c.app, c.v, nombre, "xlsx", c.datos.ruta);
      if (!ruta) return null;
      // The save dialog may have stayed open while the window changed work; going on would write
      // one work's data under another's name.
      exigirMismaObra(c);
      const identidad = identidadDeApp(c.app, proyectoDelPeriodo(c.s, c.resultado().config.corte));
      const { r, contractual } = obraDelCorte(c.s, c.motor, c.hoy);
      // The workbook is built completely before escribirSalida is called, so a failure while
      // building it leaves the destination untouched.
      await escribirSalida(ruta, await xlsxInfobras(contractual, r, identidad, c.s));
      return { ruta };
    },
  },
} satisfies Partial<Record<CanalInvoke, Servicio>>;

/** Lo pegado en la página o un archivo; null si el usuario cancela. */
async function origenPedido(
  c: Pedido,
  titulo: string,
  filtro: Eleccion["filtro"],
): Promise<{ texto: string } | { ruta: string } | null> {
  const { texto, ruta: pedida } = c.datos;
  // Any string counts as pasted text, even an empty one, and wins over a path sent along with it.
  if (typeof texto === "string") return { texto };
  // A path sent by the page must first be resolved by rutaDelRenderer; when that yields nothing,
  // the user is asked to choose a file.
  const ruta = c.app.rutaDelRenderer(pedida) ?? (await elegirArchivo(c.app, c.v, { titulo, filtro }));
  // Checked before looking at the answer, so a change of work during the dialog is an error even
  // if the user cancelled.
  exigirMismaObra(c);
  return ruta ? { ruta } : null;
}

/**
 * Turns a row into a channel handler: work out the tables, pass the guards, build the request and
 * run the service inside editar. The guards come first, so a service can take its permissions as
 * granted.
 */
const manejador =
  (app: AppVantrel, { tabla = [], atender }: Servicio): Manejador =>
  async (remitente, datos) => {
    // flat evens out the three forms: "recursos" gives one main table, ["metrados", "partidas"]
    // gives "metrados" as main and "partidas" as other, and a row with no table leaves the main
    // one undefined.
    const [principal, ...otras] = [typeof tabla === "function" ? tabla(datos) : tabla].flat();
    // The main table decides the kind of guard: with one the work must be editable, without one it
    // just has to be open in that window.
    const obra = principal ? editable(app, remitente, principal) : obraDe(app, remitente);
    for (const otra of otras) exigirRol(obra.v, otra);
    const { motor } = obra;
    const pedido = { ...obra, app, datos, resultado: () => motor.resultado(), hoy: motor.hoyIso() };
    return editar(obra, () => atender(pedido));
  };

/**
 * Builds the handlers from SERVICIOS and registers them as a group, so a new channel needs a row
 * there and no change here.
 */
export const registrarServicios = (app: AppVantrel): void =>
  manejarGrupo(
    app,
    Object.fromEntries(
      Object.entries(SERVICIOS).map(([canal, servicio]) => [canal, manejador(app, servicio)]),
    ),
  );
