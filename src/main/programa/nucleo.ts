// El núcleo del programa: sus ventanas, lo que cada página sabe de su obra y los avisos.
import { randomUUID } from "node:crypto";
import { hostname } from "node:os";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { NubeClient } from "@marevia/shared/nube/cliente";
import type { AvisoVentana, EstadoObra, TipoAviso } from "@marevia/shared/programa/ipc";
import { idComun } from "@marevia/shared/sync/id-comun";
import { type ContextoSesion, DE_COMPARTIDA } from "../db/apertura";
import { claveRuta } from "../db/archivo/lock";
import type { Reemplazado } from "../db/filas/sin-ver";
import type { MotorSql } from "../db/filas/sqlite";
import type { ObraSesion } from "../db/sesion";
import type { Escritorio, Invocacion, VentanaNativa } from "../escritorio/contrato";
import type { Biblioteca } from "../servicios/biblioteca/biblioteca";
import { estadoPermisos } from "../servicios/contrato/cambios-contractuales";
import { APP_VERSION, type Entorno, type NivelLog, usuarioDelEquipo } from "./entorno";
import { configurarContextoEscritura } from "./registro";
import type { VentanaObra } from "./ventana";

interface RutasApp {
  icono?: string;
  /** Carpeta de las obras de partida. */
  semillas: string;
  /** Carpeta de la página. */
  dirRenderer: string;
}

/** De una petición solo hace falta saber qué página la envió. */
type Remitente = Pick<Invocacion, "pagina">;

interface ServicioActualizaciones {
  /** Verdadero si instala una actualización: entonces termina el programa ella misma. */
  instalarAlSalir(): boolean | Promise<boolean>;
}

interface ServicioNube {
  readonly conectado: boolean;
  readonly cuenta: { usuario: string } | null;
  /** Falla si este equipo no está conectado. `limiteMs`: cuánto espera sin recibir nada. */
  cliente(limiteMs?: number): NubeClient;
  sincronizar(ventana: VentanaObra): Promise<unknown>;
  /** Solo los datos de la obra. */
  ponerAlDia(sesion: ObraSesion, ventana?: VentanaObra): Promise<unknown>;
  /** Los datos y los registros de gestión, sin sus evidencias. */
  ponerValorizacionAlDia(sesion: ObraSesion, ventana: VentanaObra): Promise<unknown>;
  /** Solo la gestión de obra. */
  ponerGestionAlDia(sesion: ObraSesion, ventana: VentanaObra): Promise<void>;
  descargarIndices(sesion: ObraSesion): Promise<{ descargados: number }>;
  avisarReemplazos(ventana: VentanaObra, reemplazados: readonly Reemplazado[]): void;
}

interface ServicioGestion {
  traer(sesion: ObraSesion): Promise<unknown>;
  refrescar(sesion: ObraSesion, conRegistros?: () => Promise<unknown>): Promise<unknown>;
}

/** `forzar`: aunque otro la tenga abierta. Las dos últimas reemplazan una copia de trabajo dañada. */
export type ModoApertura = "normal" | "lectura" | "forzar" | "recuperarRespaldo" | "reimportar";

/** Lo que comparten las operaciones de las ventanas y sus obras; `AppVantrel` las reúne. */
export abstract class NucleoApp {
  /** Por el número de su página, en orden de creación. */
  readonly ventanas = new Map<number, VentanaObra>();
  /** Las obras que aún se guardan y cuya ventana ya no existe: el programa no termina antes. */
  readonly despedidas = new Set<Promise<void>>();
  /** Se llena al arrancar, antes de registrar los canales. */
  readonly servicios = {} as { biblioteca: Biblioteca };
  actualizaciones: ServicioActualizaciones | null = null;
  nube: ServicioNube | null = null;
  gestion: ServicioGestion | null = null;
  /** Corren tras cada aviso del estado de una obra. */
  readonly alCambiarObra: ((ventana: VentanaObra) => void)[] = [];
  readonly alCierre: ((ventana: VentanaObra, periodo: number) => void)[] = [];
  /** Lo que se suelta con cada ventana; el programa lo espera antes de terminar. */
  readonly alCerrarVentana: ((ventana: VentanaObra) => Promise<void>)[] = [];
  /** Rutas elegidas en cuadros del programa, que la página solo puede nombrar por su ficha. */
  readonly fichas = new Map<string, string>();

  constructor(
    readonly escritorio: Escritorio,
    readonly ent: Entorno,
    readonly SQL: MotorSql,
    readonly rutas: RutasApp,
  ) {
    configurarContextoEscritura(({ pagina }: Remitente) => {
      const ventana = this.ventanas.get(pagina);
      const { sesion } = ventana ?? {};
      if (!ventana || !sesion || sesion.estaCerrada) return null;
      const rolPendiente = ventana.rolPendiente || sesion.db.rolGuardado().pendiente;
      return {
        rol: ventana.rol,
        rolPendiente,
        archivoDe: ventana.archivoDe,
        soloLectura: sesion.soloLectura,
        atender: async (version, hacer) => {
          const { hecho, reemplazados } = sesion.db.sinVer.viendo(version, hacer);
          const data = await hecho;
          if (reemplazados.length > 0) this.nube?.avisarReemplazos(ventana, reemplazados);
          return data;
        },
      };
    });
    escritorio.al("finSesion", () => {
      for (const { sesion } of this.ventanas.values()) void sesion?.autoguardar();
    });
  }

  log(nivel: NivelLog, mensaje: string, datos?: unknown): void {
    this.ent.log(nivel, mensaje, datos);
  }

  // ——— Ventanas y sesiones ———

  ventanaDe({ pagina }: Remitente): VentanaObra {
    const ventana = this.ventanas.get(pagina);
    if (!ventana) throw new ErrorUsuario("La ventana ya se cerró.", "sin_obra");
    return ventana;
  }

  sesionDe(remitente: Remitente): { v: VentanaObra; s: ObraSesion } {
    const v = this.ventanaDe(remitente);
    if (!v.sesion) throw new ErrorUsuario("No hay una obra abierta.", "sin_obra");
    return { v, s: v.sesion };
  }

  /** Quién hace los cambios. En una obra compartida, su cuenta mientras no escriba otro nombre que el del equipo. */
  usuarioEn({ db }: ObraSesion): string {
    const { usuario } = this.ent.cfg;
    const cuenta = usuario === usuarioDelEquipo() && db.meta().cloud_obra_id && this.nube?.cuenta?.usuario;
    return cuenta || usuario;
  }

  ventanaConRuta(ruta: string): VentanaObra | undefined {
    return [...this.ventanas.values()].find(
      ({ sesion }) => sesion?.ruta && !sesion.estaCerrada && claveRuta(sesion.ruta) === claveRuta(ruta),
    );
  }

  todas(): VentanaNativa[] {
    return [...this.ventanas.values()].map(({ win }) => win);
  }

  /**
   * Cada archivo sella con una identidad suya en cada equipo: con la misma, dos copias de una obra compartida no sabrían qué
   * perdió cada una.
   */
  ctxSesion(ruta?: string): ContextoSesion {
    const { nodeId } = this.ent.cfg;
    return {
      SQL: this.SQL,
      nodeId: ruta ? idComun(nodeId, hostname(), claveRuta(ruta)).slice(0, nodeId.length) : nodeId,
      appVersion: APP_VERSION,
      carpetaRespaldos: this.ent.carpetaRespaldos,
      autoguardadoMs: Number(this.ent.envPrueba("VANTREL_AUTOGUARDADO_MS") || 60_000),
    };
  }

  // ——— Estado y avisos ———

  estadoObra({ sesion, motor, rol, rolPendiente, archivoDe }: VentanaObra): EstadoObra {
    if (!sesion || sesion.estaCerrada) return { abierta: false };
    const { db, historial } = sesion;
    const meta = db.meta();
    const proyecto = db.obtener("proyecto", "proyecto");
    const enNube = !!meta.cloud_obra_id;
    return {
      abierta: true,
      nombre: sesion.titulo,
      ruta: sesion.ruta ?? null,
      obraId: meta.obra_id,
      sucio: sesion.sucio,
      sinGuardarDesde: sesion.sinGuardarDesde,
      soloLectura: sesion.soloLectura || rolPendiente,
      puedeDeshacer: historial.siguienteDeshacer ?? null,
      puedeRehacer: historial.siguienteRehacer ?? null,
      corte: motor?.periodoPropio ?? (typeof proyecto?.corte === "number" ? proyecto.corte : 1),
      moneda: proyecto?.moneda === "USD" ? "USD" : "PEN",
      regimen: typeof proyecto?.regimen === "string" ? proyecto.regimen : "",
      iaActiva: proyecto?.ia_activa !== 0,
      sinProteccion: estadoPermisos(sesion),
      nube: {
        obraId: meta.cloud_obra_id,
        deCompartida: !enNube && db.getLocal(DE_COMPARTIDA) !== null,
        pendientes: enNube ? db.contarPendientes() : 0,
        conflictos:
          enNube && !archivoDe ? Number(db.sql.valor("SELECT count(*) FROM conflictos WHERE visto = 0")) : 0,
      },
      rol,
      rolPendiente,
      archivoDe,
      errorGuardado: sesion.errorGuardado,
      cerrojoPerdido: sesion.cerrojoPerdido,
      errorRespaldo: sesion.errorRespaldo,
    };
  }

  notificarObra(ventana: VentanaObra): void {
    ventana.enviar("obra:cambio", this.estadoObra(ventana));
    ventana.actualizarTitulo();
    for (const accion of this.alCambiarObra) accion(ventana);
  }

  /** A una ventana, o a todas. */
  aviso(
    ventana: VentanaObra | null,
    tipo: TipoAviso,
    texto: string,
    detalle?: string,
    asunto?: AvisoVentana["asunto"],
  ): void {
    const aviso: AvisoVentana = { tipo, texto, detalle, asunto };
    for (const destino of ventana ? [ventana] : this.ventanas.values()) destino.enviar("aviso", aviso);
  }

  // ——— Rutas que nombra la página ———

  get aceptaRutasDelRenderer(): boolean {
    return this.ent.test && !this.ent.empaquetada;
  }

  /** La ruta de una ficha entregada antes; cualquier otra, solo en las pruebas. */
  rutaDelRenderer(valor: unknown): string | null {
    if (valor === undefined || valor === null || valor === "") return null;
    const conocida = this.fichas.get(String(valor));
    if (conocida) return conocida;
    if (this.aceptaRutasDelRenderer) return String(valor);
    throw new ErrorUsuario("Ruta no permitida: elija el archivo en el cuadro de diálogo.", "ruta");
  }

  ficha(ruta: string): string {
    for (const [ficha, suya] of this.fichas) if (suya === ruta) return ficha;
    const ficha = randomUUID();
    this.fichas.set(ficha, ruta);
    return ficha;
  }

  abstract nuevaVentana(): VentanaObra;
  abstract abrirObra(ventana: VentanaObra, ruta: string, modo?: ModoApertura): Promise<EstadoObra>;
  abstract guardarComo(ventana: VentanaObra, ruta?: string | null): Promise<EstadoObra | null>;
  abstract guardarAntesDeCerrar(ventana: VentanaObra): Promise<boolean>;
  abstract ofrecerGuardarComo(ventana: VentanaObra): Promise<void>;
}
