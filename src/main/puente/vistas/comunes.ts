// Lo que comparten las vistas: la cabecera, el estado del cierre y los primeros pasos.

import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import { hayBloqueos, SIN_BLOQUEOS, SIN_PROGRAMA } from "@marevia/engine/sheets/definiciones";
import type { FilaCalendario, HojaCierre, HojaRevision, ResultadoMotor, Salida } from "@marevia/engine/tipos";
import { conservarLista } from "@marevia/engine/util/memoria";
import { positivo } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { periodosEnCerrado, ultimoDe } from "@marevia/shared/cierres/politica";
import type { CabeceraVista, ListasOpciones } from "@marevia/shared/programa/tipos-vistas";
import { lectorDe } from "../../db/edicion/permisos";
import { codigosDeFuente, nombresDeFuente } from "../../db/filas/fuentes";
import type { ObraDb } from "../../db/filas/obra-db";
import type { ObraSesion } from "../../db/sesion";
import { cierreConPlanos } from "../../servicios/cierre/recepcion-planos";
import { notaAcumulado } from "../../servicios/contrato/programa-versiones";
import { alineadas, numero, type Proyecto, proyectoDe } from "../../servicios/filas";
import { dosPlanes } from "../../servicios/gestion/dos-planes";
import { horizonte, periodoDeLaObra, topeHorizonte } from "../../servicios/horizonte";
import { mesDelIndice, rotuloMes } from "../../servicios/indices/indices-codigos";
import { proyectoDelPeriodo } from "../../servicios/periodos-cerrados";
import type { ObraDelMes } from "../al-cerrar";
import { bloqueoCierre } from "../bloqueos-cierre";
import { datosExpediente } from "../expediente";
import type { PuenteMotor } from "../puente";
import { cierreConControles } from "../revision/coeficientes";
import { revisionPresentada } from "../revision/presentada";
import { textoApp } from "../textos";

export type Parametros = Readonly<Record<string, unknown>>;

/** Con qué se arma una vista. */
export interface Contexto {
  readonly sesion: ObraSesion;
  readonly motor: PuenteMotor;
  readonly r: ResultadoMotor;
  readonly params: Parametros;
  readonly hoy: string;
  readonly cab: CabeceraVista;
  readonly proyecto: Fila<"proyecto"> | null;
}
/** Los campos propios de una vista. Con `_cab`, reemplaza la cabecera común. */
export type Vista = (c: Contexto) => object;

const FUENTES = ["partidas", "recursos", "contrato", "bitacora", "iu", "subpresupuestos"] as const;

type Ofrecidas = Pick<CabeceraVista, "listas" | "nombres">;
const ofrecidas = new WeakMap<ObraDb, Ofrecidas & { versiones: readonly number[] }>();

/** Cada conjunto de códigos da siempre la misma lista. */
const enLista = memorizar((codigos: Iterable<string> & object) => Object.freeze([...codigos]));

/** Una edición que no cambia los códigos deja las mismas listas, que así no viajan otra vez. */
function listasOfrecidas({ db }: ObraSesion): Ofrecidas {
  const previas = ofrecidas.get(db);
  const versiones = FUENTES.map(fuente => db.versionTabla(fuente));
  const cambiaron = FUENTES.filter((_, i) => versiones[i] !== previas?.versiones[i]);
  if (previas && cambiaron.length === 0) return previas;
  const renovar = (
    campo: keyof Ofrecidas,
    reunir: (fuente: string) => Iterable<string> & object,
  ): ListasOpciones => {
    const antes = previas?.[campo];
    const nuevas = { ...antes } as Record<(typeof FUENTES)[number], readonly string[]>;
    for (const fuente of cambiaron) {
      nuevas[fuente] = conservarLista(nuevas[fuente], enLista(reunir(fuente)));
    }
    return antes && cambiaron.every(fuente => nuevas[fuente] === antes[fuente]) ? antes : nuevas;
  };
  const vigentes = {
    versiones,
    listas: renovar("listas", fuente => codigosDeFuente(db, fuente)),
    nombres: renovar("nombres", fuente => nombresDeFuente(db, fuente)),
  };
  ofrecidas.set(db, vigentes);
  return vigentes;
}

const monedaDe = (proyecto: Proyecto | null): Pick<CabeceraVista, "moneda" | "tipo_cambio"> => ({
  tipo_cambio: proyecto?.tipo_cambio ?? null,
  moneda: proyecto?.moneda === "USD" ? "USD" : "PEN",
});

export function cabecera(sesion: ObraSesion, r: ResultadoMotor): CabeceraVista {
  const { config, calendario } = r;
  const proyecto = proyectoDe(sesion);
  const corte = periodoDeLaObra(r, config.corte);
  const np = topeHorizonte(r, config.np, null);
  const nv = topeHorizonte(r, config.nv, null) || null;
  const { listas, nombres } = listasOfrecidas(sesion);
  return {
    corte,
    np,
    horizonte: horizonte(r),
    nv,
    ...monedaDe(proyecto),
    identificacion: textoApp(config.identificacion ?? ""),
    configOk: config.ok,
    inei: config.inei === true,
    penAntesIgv: config.modo?.penAntesIgv === true,
    periodos: calendario
      .slice(0, Math.max(np ?? 0, corte ?? 0, nv ?? 0, 1))
      .map(({ per, mes, estado, ini, fin }) => ({ per, mes, estado, ini, fin })),
    listas,
    nombres,
  };
}

/** La cabecera de una vista del período de corte, que pudo cerrarse con otras reglas que las de hoy. */
export function cabeceraCorte({ sesion, cab, r }: Contexto): CabeceraVista {
  const { penAntesIgv, inei } = modoValorizacion(r);
  return { ...cab, ...monedaDe(proyectoDelPeriodo(sesion, cab.corte)), penAntesIgv, inei };
}

const DE_ENTONCES =
  "El período de corte está cerrado: lo programado es lo que la obra tenía entonces, y no lo de hoy.";

/** La curva S sobre el costo directo vigente. */
export function curvaDelPeriodo(
  sesion: ObraSesion,
  { r, contractual }: Pick<ObraDelMes, "r" | "contractual">,
  deHoy: ResultadoMotor,
) {
  const acumulado = notaAcumulado(contractual);
  const esElDeHoy = deHoy.calendario.every(({ cdpa }, i) => cdpa === r.calendario[i]?.cdpa);
  const [np, nv] = [r.config.np, r.config.nv].map(n => topeHorizonte(r, n, 0));
  return {
    calendarioCurva: r.calendario
      .slice(0, Math.max(np!, nv!, 1))
      .map(({ per, mes, estado, cdp, cdpa, cde, cdea, cr, cra }) => ({
        ...{ per, mes, estado },
        ...{ cdp, cdpa, cde, cdea, cr, cra },
      })),
    cdVigente: numero(r.presupuesto.vigente.cd),
    planes: dosPlanes(sesion, r),
    notaAcumulado: acumulado,
    notaCurva: esElDeHoy ? acumulado : `${DE_ENTONCES} ${acumulado}`,
  };
}

/** La penalidad descontada en un período; null si no descontó ninguna. */
export const penalidadDe = (fila: FilaCalendario | undefined) =>
  typeof fila?.pen === "number" ? { pen: fila.pen, penPend: fila.penPend ?? null } : null;

type DeLaObra = Pick<Contexto, "sesion" | "r" | "proyecto" | "hoy">;

/** Los bloqueos del cierre son los que se leen en Revisión. */
function conBloqueos(cierre: HojaCierre, delMotor: Salida, todos: Salida): HojaCierre {
  if (delMotor === todos) return cierre;
  return {
    ...cierre,
    estado: cierre.estado.replace(hayBloqueos(Number(delMotor)), hayBloqueos(Number(todos))),
    condiciones: cierre.condiciones.map(fila =>
      fila.condicion === SIN_BLOQUEOS ? { ...fila, estado: "Revisar" } : fila,
    ),
  };
}

/** El cierre como se ofrece en pantalla: con todo lo que el motor no ve y puede impedirlo. */
export function estadoCierre(
  { sesion, r, proyecto }: Omit<DeLaObra, "hoy">,
  { bloqueos }: HojaRevision,
  base: HojaCierre = r.cierre,
): HojaCierre {
  const cierre = cierreConControles(conBloqueos(base, r.revision.bloqueos, bloqueos), proyecto, r);
  const { listo, periodo } = cierre;
  const bloqueo = listo && typeof periodo === "number" ? bloqueoCierre(sesion, r, periodo) : null;
  const conBloqueo = bloqueo ? { ...cierre, listo: false, estado: `NO DISPONIBLE: ${bloqueo}` } : cierre;
  return cierreConPlanos(conBloqueo, sesion, r);
}

/** La revisión del motor con las comprobaciones de todas las áreas. */
export function revisionDe({ sesion, r, proyecto, hoy }: DeLaObra): HojaRevision {
  const { db } = sesion;
  return revisionPresentada(
    r,
    proyecto,
    db.listado("modificaciones"),
    db.listado("contrato"),
    db.listado("cierres"),
    datosExpediente(sesion, r, hoy),
  );
}

/** Lo que falta para tener una obra en marcha. */
export function primerosPasos(sesion: ObraSesion, r: ResultadoMotor): { id: string; hecho: boolean }[] {
  const conFilas = (tabla: string) => sesion.db.listado(tabla).length > 0;
  const guardada = alineadas(sesion.db.listado("partidas"), r.partidas);
  const partidas = r.partidas.filter((_, i) => guardada(i)?.tipo === "Partida");
  const sinPrograma = r.revision.checks.find(({ comprobacion }) => comprobacion === SIN_PROGRAMA);
  const { sumaCoef } = r.reajuste;
  // Una obra que empieza por su contrato no tiene presupuesto que preparar.
  const sinPresupuesto = partidas.length === 0 && conFilas("contrato");
  const presupuestadas = (campo: "pu" | "met") =>
    partidas.length > 0 && partidas.every(partida => positivo(partida[campo]));
  const pasos = {
    proyecto: r.config.ok,
    recursos: sinPresupuesto || (conFilas("recursos") && presupuestadas("pu")),
    partidas: sinPresupuesto || partidas.length > 0,
    metrados: sinPresupuesto || presupuestadas("met"),
    contrato: conFilas("contrato"),
    programa: conFilas("programa") && (!sinPrograma || sinPrograma.resultado === 0),
    reajuste:
      proyectoDe(sesion)?.reaj === "No" || (typeof sumaCoef === "number" && Math.abs(sumaCoef - 1) < 0.0005),
  };
  return Object.entries(pasos).map(([id, hecho]) => ({ id, hecho }));
}

export const ultimoCerrado = ({ db }: ObraSesion): number | null =>
  ultimoDe(periodosEnCerrado(lectorDe(db))) || null;

/** El mes que sigue al de la fecha: el del índice con que se reajusta ese período. */
export const rotuloMesIndice = (fecha: string): string => rotuloMes(mesDelIndice(fecha, true)!);
