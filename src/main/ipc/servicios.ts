// Los canales que llevan un pedido al servicio de su área: una fila por canal.
import { writeFile } from "node:fs/promises";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/errores";
import type { CanalInvoke } from "../../common/ipc";
import { identidadDeApp } from "../../common/membrete";
import type { AppVantrel } from "../app";
import { ahoraLocal } from "../db/registro";
import { leerGestion } from "../gestion/servicio";
import { rutaSalida } from "../reportes/salida";
import { esAmbito, TABLA_SUSTENTO } from "../servicios/sustentos";
import { type Eleccion, elegirArchivo } from "./archivos";
import { editable, exigirMismaObra, exigirRol, type ObraDeVentana, obraDe } from "./guardas";
import { type Datos, type Manejador, manejarGrupo } from "./registro";

interface Pedido extends ObraDeVentana {
  app: AppVantrel;
  datos: Datos;
  resultado(): ResultadoMotor;
  hoy: string;
}

type Tablas = string | readonly string[];

interface Fila<M> {
  canal: CanalInvoke;
  /** Las que hay que poder editar; sin ellas basta con una obra abierta. */
  tabla?: Tablas | ((datos: Datos) => Tablas);
  /** Cada servicio se lee del disco cuando se usa por primera vez. */
  cargar: () => Promise<M>;
  llamar: (servicio: M, pedido: Pedido) => unknown;
}

interface Servicio extends Omit<Fila<unknown>, "cargar" | "llamar"> {
  atender(pedido: Pedido): Promise<unknown>;
}

const fila = <M>({ cargar, llamar, ...resto }: Fila<M>): Servicio => ({
  ...resto,
  async atender(pedido) {
    const servicio = await cargar();
    exigirMismaObra(pedido);
    return llamar(servicio, pedido);
  },
});

/** La tabla de cada operación; la última vale para las demás. */
const segunOp =
  (tablas: Readonly<Record<string, Tablas>>, otra: string) =>
  ({ op }: Datos): Tablas =>
    typeof op === "string" && Object.hasOwn(tablas, op) ? tablas[op]! : otra;

const PARTIDAS_Y_METRADOS = ["partidas", "metrados"];

export const SERVICIOS: readonly Servicio[] = [
  fila({
    canal: "metrados:operar",
    tabla: segunOp(
      {
        crearTitulo: PARTIDAS_Y_METRADOS,
        crearPartida: PARTIDAS_Y_METRADOS,
        partidaBiblioteca: PARTIDAS_Y_METRADOS,
        eliminar: PARTIDAS_Y_METRADOS,
        mover: PARTIDAS_Y_METRADOS,
        guardarConfig: ["proyecto", "metrados"],
      },
      "metrados",
    ),
    cargar: () => import("../servicios/metrados"),
    llamar: (m, c) => m.operarMetrados(c.s, c.motor, c.datos, c.app.servicios.biblioteca),
  }),
  fila({
    canal: "metrados:importarLeer",
    tabla: "metrados",
    cargar: () => import("../servicios/importar-metrados"),
    llamar: async (m, c) => {
      const origen = await origenPedido(c, "Importar metrados", [
        "Planillas y obras",
        "xlsx",
        "xlsm",
        "csv",
        "txt",
        "vantrel",
      ]);
      return origen && m.leer(c.s, c.app.SQL, { ...origen, subp: c.datos.subp });
    },
  }),
  fila({
    canal: "metrados:importarRevisar",
    tabla: "metrados",
    cargar: () => import("../servicios/importar-metrados"),
    llamar: (m, c) => m.revisar(c.s, c.datos),
  }),
  fila({
    canal: "metrados:importarAplicar",
    tabla: ["metrados", "partidas"],
    cargar: () => import("../servicios/importar-metrados"),
    llamar: (m, c) => m.aplicar(c.s, c.datos),
  }),
  fila({
    canal: "sustentos:operar",
    tabla: ({ amb }) => {
      if (!esAmbito(amb)) throw new ErrorUsuario("Planilla desconocida.");
      return TABLA_SUSTENTO[amb];
    },
    cargar: () => import("../servicios/sustentos"),
    llamar: (m, c) => m.operarSustento(c.s, c.datos),
  }),
  fila({
    canal: "avances:periodo",
    tabla: "avances",
    cargar: () => import("../servicios/avances-periodo"),
    llamar: (m, c) => m.operarPeriodo(c.s, c.resultado(), c.datos, c.v.rol),
  }),
  fila({
    canal: "gastos:operar",
    tabla: "gg_desagregado",
    cargar: () => import("../servicios/gastos-generales"),
    llamar: (m, c) => m.operarGastos(c.s, c.resultado(), c.datos),
  }),
  fila({
    canal: "subp:operar",
    tabla: "subpresupuestos",
    cargar: () => import("../servicios/subpresupuestos"),
    llamar: (m, c) => m.operarSubpresupuestos(c.s, c.datos, c.resultado()),
  }),
  fila({
    canal: "mo:operar",
    tabla: "mo_categorias",
    cargar: () => import("../servicios/mano-obra"),
    llamar: (m, c) => m.operarManoObra(c.s, c.datos),
  }),
  fila({
    canal: "hm:operar",
    tabla: "recursos",
    cargar: () => import("../servicios/equipos-hm"),
    llamar: (m, c) => m.operarEquiposHm(c.s, c.datos),
  }),
  fila({
    canal: "cotizaciones:operar",
    tabla: "recursos",
    cargar: () => import("../servicios/cotizaciones"),
    llamar: (m, c) => m.operarCotizaciones(c.s, c.resultado(), c.datos),
  }),
  fila({
    canal: "contrato:oferta",
    tabla: "contrato",
    cargar: () => import("../servicios/oferta"),
    llamar: async (m, c) => {
      let { lineas } = c.datos;
      if (!Array.isArray(lineas)) {
        const titulo = "Precios unitarios de la oferta";
        const origen = await origenPedido(c, titulo, ["Oferta", "xlsx", "xlsm", "csv", "txt"]);
        if (!origen) return null;
        lineas = await m.leerOferta(origen);
        exigirMismaObra(c);
      }
      const respuesta = m.aplicarOferta(c.s, lineas as unknown[], c.datos.confirmado === true);
      // Con las líneas, la página confirma sin que se vuelva a leer el archivo.
      return respuesta.ok ? respuesta : { ...respuesta, lineas };
    },
  }),
  fila({
    canal: "contrato:cambios",
    tabla: ({ ambito }) =>
      ambito === "parametros" ? "proyecto" : ambito === "formula" ? "reajuste_monomio" : "reajuste_indice",
    cargar: () => import("../servicios/cambios-contractuales"),
    llamar: (m, c) => {
      const { ambito, doc, motivo, confirmado, terminar } = c.datos;
      const pedido = {
        ambito: String(ambito),
        doc: doc ? String(doc) : undefined,
        motivo: motivo ? String(motivo) : undefined,
        confirmado: confirmado === true,
        terminar: terminar === true,
      };
      return m.operarCambiosContractuales(c.s, c.app.ent.cfg.usuario, ahoraLocal(), pedido, c.resultado);
    },
  }),
  fila({
    canal: "adelantos:aplicar",
    tabla: "proyecto",
    cargar: () => import("../servicios/adelantos"),
    llamar: (m, c) => m.aplicarAdelantos(c.s, c.datos, c.resultado()),
  }),
  fila({
    canal: "ampliaciones:operar",
    tabla: segunOp({ completarIpc: "mgg", sinDetalle: "ampliaciones" }, "proyecto"),
    cargar: () => import("../servicios/ampliaciones"),
    llamar: (m, c) => m.operarAmpliaciones(c.s, c.resultado(), c.datos, c.hoy, c.app.servicios.biblioteca),
  }),
  fila({
    canal: "programa:versiones",
    tabla: segunOp({ restaurar: "programa" }, "programa_version"),
    cargar: () => import("../servicios/programa-versiones"),
    llamar: (m, c) => m.operarVersiones(c.s, c.resultado(), c.datos, c.hoy),
  }),
  fila({
    canal: "valorizacion:operar",
    tabla: "val_estado",
    cargar: () => import("../servicios/valorizacion-tramite"),
    llamar: (m, c) => m.operarValorizacion(c.s, c.datos),
  }),
  fila({
    canal: "reajuste:regularizaciones",
    tabla: segunOp({ proponer: "regularizaciones" }, "calendario_manual"),
    cargar: () => import("../servicios/reajuste-controles"),
    llamar: (m, c) =>
      c.datos.op === "proponer"
        ? m.proponerRegularizaciones(c.s, c.resultado(), c.hoy, c.datos)
        : m.aplicarRegularizaciones(c.s, c.datos),
  }),
  fila({
    canal: "cuaderno:borradores",
    tabla: "bitacora",
    cargar: () => import("../servicios/cuaderno"),
    llamar: (m, c) => m.operarCuaderno(c.s, c.resultado(), c.hoy, c.datos),
  }),
  fila({
    canal: "supervisor:operar",
    tabla: segunOp(
      { aplicar: "val_estado", marcar: "sup_informe", guardar: "sup_informe", conciliar: "sup_informe" },
      "sup_revision",
    ),
    cargar: () => import("../servicios/supervisor"),
    llamar: (m, c) => m.operarSupervisor(c.s, c.resultado(), c.hoy, c.datos),
  }),
  fila({
    canal: "costos:traer",
    tabla: "costos",
    cargar: () => import("../servicios/costos"),
    llamar: (m, c) => m.traerCostos(c.s, leerGestion(c.s), c.hoy, c.datos),
  }),
  fila({
    canal: "recepcion:operar",
    tabla: segunOp({ llevarMora: "proyecto" }, "metrado_final"),
    cargar: () => import("../servicios/recepcion"),
    llamar: (m, c) => m.operarRecepcion(c.s, c.resultado(), c.datos),
  }),
  fila({
    canal: "liquidacion:operar",
    tabla: segunOp(
      { precargarInventario: "inventario_obra", precargarComparativo: "liq_comparativo" },
      "liquidacion_tramite",
    ),
    cargar: () => import("../servicios/liquidacion-contrato"),
    llamar: (m, c) => m.operarLiquidacion(c.s, c.resultado(), c.hoy, c.datos),
  }),
  fila({
    canal: "infobras:exportar",
    cargar: () => import("../servicios/infobras"),
    llamar: async (m, c) => {
      const nombre = `${c.s.nombre} - INFOBRAS y 12-B`;
      const ruta = await rutaSalida(c.app, c.v, nombre, "xlsx", c.datos.ruta);
      if (!ruta) return null;
      exigirMismaObra(c);
      const identidad = identidadDeApp(c.app, c.s.db.obtener("proyecto", "proyecto"));
      await writeFile(ruta, await m.xlsxInfobras(c.s, c.resultado(), identidad));
      return { ruta };
    },
  }),
];

/** Lo pegado en la página o un archivo; null si el usuario cancela. */
async function origenPedido(
  c: Pedido,
  titulo: string,
  filtro: Eleccion["filtro"],
): Promise<{ texto: string } | { ruta: string } | null> {
  const { texto, ruta: pedida } = c.datos;
  if (typeof texto === "string") return { texto };
  const ruta = c.app.rutaDelRenderer(pedida) ?? (await elegirArchivo(c.app, c.v, { titulo, filtro }));
  exigirMismaObra(c);
  return ruta ? { ruta } : null;
}

export function registrarServicios(app: AppVantrel): void {
  for (const { canal, tabla, atender } of SERVICIOS) {
    const manejador: Manejador = (remitente, datos) => {
      const tablas = typeof tabla === "function" ? tabla(datos) : (tabla ?? []);
      const [principal, ...otras] = [tablas].flat();
      const obra = principal ? editable(app, remitente, principal) : obraDe(app, remitente);
      for (const otra of otras) exigirRol(obra.v, otra);
      const { motor } = obra;
      return atender({ ...obra, app, datos, resultado: () => motor.resultado(), hoy: motor.hoyIso() });
    };
    manejarGrupo(app, { [canal]: manejador });
  }
}
