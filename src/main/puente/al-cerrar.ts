// El contrato como era al cerrar un mes: lo que se aprobó después no es de los papeles de ese mes.
import {
  adelantosDelCierre,
  basesDeFormulas,
  penalidadesDelCierre,
} from "@marevia/engine/compute/bases-cierre";
import {
  filasDelCierre,
  guardadasEn,
  TABLAS_LEIDAS,
  type TablaLeida,
} from "@marevia/engine/compute/filas-cierre";
import { conIdentidadDelCierre, proyectoDelCierre } from "@marevia/engine/compute/modo-cierre";
import { type ClaveLista, type FilaEntrada, TABLA_DE_CLAVE } from "@marevia/engine/entrada";
import type { ObraInput, ResultadoMotor } from "@marevia/engine/tipos";
import { conservar, conservarLista } from "@marevia/engine/util/memoria";
import { esAnotacionDeCierre, permisoDeRegistro, valorRegistro } from "@marevia/shared/cierres/anotaciones";
import { fueUsado, leerBase, usadoDelCierre } from "@marevia/shared/cierres/bases";
import { mesAaaamm, mesDelPeriodo } from "@marevia/shared/cierres/calendario";
import { ubicador } from "@marevia/shared/cierres/partidas";
import { esAcelerado, seAprobo } from "@marevia/shared/cierres/versiones-programa";
import { memorizar } from "@marevia/shared/memorizar";
import { r2 } from "@marevia/shared/round";
import type { Fila, NombreTabla } from "../../common/schema/index";
import { type SesionLectura, sesionDeFilas } from "../db/lectura";
import type { ObraSesion } from "../db/sesion";
import { penalidadesParaMotor } from "../servicios/contrato/penalidades-montos";
import {
  claveTramos,
  leerSnapshot,
  programaGuardado,
  programaSiCambio,
  type VersionPrograma,
} from "../servicios/contrato/programa-versiones";
import { clave, type Lectura, texto } from "../servicios/filas";
import { periodoDeLaObra } from "../servicios/horizonte";
import { cierresCerrados, detallePorPeriodo } from "../servicios/periodos-cerrados";
import { originalDelCierre } from "./contrato-original";
import { filasPeriodo, opcionesInforme } from "./informe-residente/almacen";
import type { PuenteMotor } from "./puente";

type Filas = readonly FilaEntrada[];
type FilasSueltas = ReturnType<Parameters<typeof sesionDeFilas>[0]>;

const TABLAS = [
  "subpresupuestos",
  "contrato",
  "programa",
  "programa_version",
  "modificaciones",
  "modif_docs",
  "ampliaciones",
  "suspensiones",
  "adelantos",
  "garantias",
  "garantia_renov",
  "avances",
  "planilla_avance",
  "costos",
  "bitacora",
  "ensayos",
  "cobros",
  "recepcion",
  "liquidacion_tramite",
  "penalidades",
  "reajuste_monomio",
  "reajuste_indice",
  "factores_inei",
  "calendario_manual",
  "cierres",
  "cierre_detalle",
] as const;
type TablaDelContrato = (typeof TABLAS)[number];

interface ObraAlCerrar {
  sesion: SesionLectura;
  entrada: ObraInput;
}

const anteriores = new WeakMap<SesionLectura["db"], Map<string, Filas>>();

/** La misma lista mientras tenga lo mismo: el cálculo de entonces sigue del suyo y rehace solo lo que cambió. */
function conservada(db: SesionLectura["db"], cual: string, filas: Filas): Filas {
  const listas = anteriores.get(db) ?? new Map<string, Filas>();
  const lista = Object.freeze(conservarLista(listas.get(cual), filas));
  anteriores.set(db, listas.set(cual, lista));
  return lista;
}

/** Cada cierre guarda miles de partidas: las de los posteriores se apartan una sola vez. */
const detalleHasta = memorizar((detalle: Filas, cierre: Readonly<Fila<"cierres">>) =>
  detalle.filter(({ per }) => Number(per) <= cierre.per!),
);

type Registro = readonly Readonly<Fila<"registro">>[];

function lugarDelCierre(registro: Registro, per: number): number {
  const esElCierre = (f: Fila<"registro">) => esAnotacionDeCierre(f.accion) && Number(f.per) === per;
  return Math.max(0, registro.findLastIndex(esElCierre));
}

/**
 * Si el mes se cerró con el programa de su versión y después se editó: con meses cerrados lo anota el registro. El que
 * se cerró a medio editarlo no salió con el de la versión.
 */
function cambioElPrograma(registro: Registro, per: number): boolean {
  const cierre = lugarDelCierre(registro, per);
  const edita = ({ tabla }: Fila<"registro">) => tabla === "programa";
  const aprueba = ({ tabla, despues }: Fila<"registro">) =>
    tabla === "programa_version" && despues === "Aprobada";
  const ultimo = registro.slice(0, cierre).findLast(fila => edita(fila) || aprueba(fila));
  return registro.slice(cierre).some(edita) && !(ultimo && edita(ultimo));
}

/** Las que se escribieron después de cerrar el mes: el registro las anota con su período y su monto o su valor. */
function penalidadesTardias(
  registro: Registro,
  per: number,
  penalidades: readonly Readonly<Fila<"penalidades">>[],
): ReadonlySet<string> {
  const notas = registro
    .slice(lugarDelCierre(registro, per))
    .filter(
      ({ tabla, campo, antes }) =>
        tabla === "penalidades" &&
        (campo === "monto" || (campo === "valor" && antes === valorRegistro(null))),
    )
    .map(nota => `${nota.per} ${nota.despues}`);
  const tardias = new Set<string>();
  // De varias iguales, las últimas.
  for (const { id, per, monto, valor } of penalidades.toReversed()) {
    const suyas = [monto, monto ?? valor].map(escrito => `${per} ${valorRegistro(escrito)}`);
    const nota = notas.findIndex(escrita => suyas.includes(escrita));
    if (nota < 0) continue;
    notas.splice(nota, 1);
    tardias.add(id);
  }
  return tardias;
}

/** Si esa fila pasó a ese estado después de cerrar el mes. */
function despuesDelCierre(registro: Registro, per: number, tabla: NombreTabla, estado: string) {
  const notas = registro
    .slice(lugarDelCierre(registro, per))
    .filter(nota => nota.tabla === tabla && nota.despues === estado)
    .map(({ detalle }) => texto(detalle));
  return ({ cod }: FilaEntrada) => notas.some(nota => nota.startsWith(`${texto(cod)} · `));
}

/** El documento que se anuló después de cerrar el mes regía en él: así lo sabe un cierre que no los guardó. */
const documentosDe = memorizar(
  (documentos: Filas, registro: Registro, { per }: Readonly<Fila<"cierres">>) => {
    const seAnulo = despuesDelCierre(registro, per!, "modif_docs", "Anulado");
    const regia = (documento: FilaEntrada) => documento.estado === "Anulado" && seAnulo(documento);
    return documentos.some(regia)
      ? documentos.map(d => (regia(d) ? Object.freeze({ ...d, estado: "Aprobado" as const }) : d))
      : null;
  },
);

/** Cada tabla como la leyó el cierre de cada mes; null si sigue igual. */
const LEIDAS = Object.fromEntries(
  TABLAS_LEIDAS.map(tabla => [
    tabla,
    memorizar((filas: Filas, cierres: Filas, cierre: FilaEntrada) =>
      filasDelCierre(tabla, filas, cierres, cierre),
    ),
  ]),
) as Readonly<Record<TablaLeida, (filas: Filas, cierres: Filas, cierre: FilaEntrada) => Filas | null>>;

/** Antes del primer cierre el registro no lo anota: lo dice lo que se programó en ese mes. */
function seCorrigioAntes(version: VersionPrograma, cierres: ReturnType<typeof cierresCerrados>): boolean {
  const per = Math.min(...cierres.keys());
  const { prog_version, cdprog } = cierres.get(per)!;
  const cd = leerSnapshot(version)?.cd[per - 1];
  return prog_version === version.id && r2((cd ?? 0) - (cdprog ?? 0)) !== 0;
}

/** Los tramos de esa versión, si ya no son los del programa. */
const tramosDe = memorizar((version: VersionPrograma, programa: readonly Readonly<Fila<"programa">>[]) => {
  const { tramos, montos } = leerSnapshot(version) ?? {};
  const rige = version.estado === "Aprobada";
  if (!tramos || (rige && claveTramos(tramos) === claveTramos(programa))) return null;
  const congelado = programa.some(tramo => tramo.monto_fijo !== null);
  return tramos.map((tramo, i) =>
    Object.freeze({
      ...tramo,
      id: `${version.id}-${i}`,
      ord: i + 1,
      monto_fijo: congelado ? (montos?.[i] ?? null) : null,
    }),
  );
});

/** El programa con que se cerró sin ser el de una versión, si ya no es el de hoy. */
function tramosDelCierre(sesion: Lectura, per: number): Filas | null {
  const guardado = programaGuardado(sesion, per);
  if (!guardado || !programaSiCambio(sesion, guardado)) return null;
  const vacio = { par: null, ini: null, dur: null, pct: null, monto_fijo: null };
  return guardado.map((tramo, i) => Object.freeze({ ...vacio, ...tramo, id: `cerrado-${i}`, ord: i + 1 }));
}

const NINGUNA = Object.freeze({}) as VersionPrograma;

/** Las versiones cuando regían ese programa y ese acelerado; null si son los de hoy. */
const versionesCon = memorizar(
  (version: VersionPrograma, acelerado: VersionPrograma, versiones: readonly VersionPrograma[]) => {
    const seConoce = (v: VersionPrograma) => esAcelerado(v) || version !== NINGUNA;
    const estado = (v: VersionPrograma) =>
      v === version || v === acelerado
        ? "Aprobada"
        : v.estado === "Aprobada" && seConoce(v)
          ? "Reemplazada"
          : v.estado;
    if (versiones.every(v => v.estado === estado(v))) return null;
    return versiones.map(v => Object.freeze({ ...v, estado: estado(v) }));
  },
);

/** Null si desde esa fecha no cambió nada del contrato ni se cerró otro mes. */
function obraAlCerrar(
  { db, nombre }: SesionLectura,
  entrada: ObraInput,
  cierre: Readonly<Fila<"cierres">>,
  hasta: string,
): ObraAlCerrar | null {
  const registro = db.listado("registro");
  const cerrado = lugarDelCierre(registro, cierre.per!);
  const detalle = detallePorPeriodo({ db }).get(cierre.per) ?? [];
  const valorizadas = new Set(detalle.flatMap(({ cod, cacum }) => (cacum ? [clave(cod)] : [])));
  const posterior = (fecha: unknown) => texto(fecha).slice(0, 10) > hasta;
  const hastaEsteCierre = ({ per }: FilaEntrada) => Number(per) <= cierre.per!;
  const usado = usadoDelCierre(cierre);
  // Los primeros cierres no guardaban lo que estaba en trámite.
  const enTramite = guardadasEn(cierre, "modif_docs") && {
    contrato: guardadasEn(cierre, "contrato"),
    modificaciones: guardadasEn(cierre, "modificaciones"),
  };
  /** Lo dice el cierre: una resolución puede llegar después con fecha de ese mes. */
  const regia = (tabla: "contrato" | "modificaciones", fila: FilaEntrada, partida: unknown): boolean => {
    if (usado && fila.estado === "Aprobado") return Object.hasOwn(usado[tabla] ?? {}, fila.id);
    if (enTramite) return enTramite[tabla]?.has(fila.id) === true;
    return !posterior(fila.fecha) || valorizadas.has(clave(partida));
  };
  const tardiasAnotadas = penalidadesTardias(registro, cierre.per!, db.listado("penalidades"));
  const penalidades = penalidadesDelCierre(cierre);
  /** La descontó él u otro anterior, o ya estaba; la que se notificó con su mes cerrado la descuenta uno posterior. */
  const yaPenalizaba = (fila: FilaEntrada): boolean => {
    if (penalidades) return penalidades.includes(fila.id);
    if (fueUsado(db, "penalidades", fila.id)) return true;
    const delMes = usado !== null && fila.per === cierre.per && fila.momento !== "Liquidación";
    const tardia = delMes || tardiasAnotadas.has(fila.id);
    return !tardia && !posterior(fila.fecha);
  };
  const cierres = db.listado("cierres");
  const leidas = Object.fromEntries(
    TABLAS_LEIDAS.map(tabla => [tabla, LEIDAS[tabla](db.listado(tabla), cierres, cierre)]),
  ) as Readonly<Record<TablaLeida, Filas | null>>;
  const leida = (tabla: TablaLeida): Filas => leidas[tabla] ?? db.listado(tabla);
  const modificaba = (fila: FilaEntrada) =>
    regia("modificaciones", fila, fila.tipo === "Adicional" && fila.par);
  // Con meses cerrados, lo que una adenda cambia en el contrato queda en el registro.
  const conAdenda = registro.slice(cerrado).some(f => f.tabla === "contrato");
  const contrato = conAdenda
    ? originalDelCierre(leida("contrato"), leida("modificaciones").filter(modificaba), detalle)
    : leida("contrato");
  const deEntonces = new Set(contrato.map(({ cod }) => clave(cod)));
  const esTardia = (fila: FilaEntrada) =>
    !deEntonces.has(clave(fila.cod)) || (fila.origen === "Adicional" && !regia("contrato", fila, fila.cod));
  const tardias = new Set(
    leida("contrato")
      .filter(esTardia)
      .map(({ cod }) => clave(cod)),
  );

  // El documento va con sus partidas: de él sale su GG propio.
  const documentos = new Set(
    leida("modificaciones")
      .filter(modificaba)
      .map(({ doc }) => clave(doc)),
  );

  // Uno que se registra tarde, con su fecha, no estaba.
  const entregados = adelantosDelCierre(cierre);
  const borradores = guardadasEn(cierre, "avances");
  const susPlanillas = guardadasEn(cierre, "planilla_avance");
  const delCierre = texto(cierre.fecha).slice(0, 10);
  /** Lo que tiene fecha de ese mes o de antes, y el cierre no conocía, se registró después. */
  const constaba = (tabla: TablaLeida, campo = "res_fecha") => {
    const suyas = guardadasEn(cierre, tabla);
    return (fila: FilaEntrada): boolean => {
      const fecha = texto(fila[campo]).slice(0, 10);
      const tardia = suyas !== null && fecha <= delCierre;
      return suyas?.has(fila.id) || !(tardia || posterior(fecha));
    };
  };
  const ajustes = guardadasEn(cierre, "costos");
  const asientos = guardadasEn(cierre, "bitacora");
  const ensayos = guardadasEn(cierre, "ensayos");
  const susDocumentos = guardadasEn(cierre, "modif_docs");
  const docConstaba = constaba("modif_docs");
  const ampliacionConstaba = constaba("ampliaciones");
  const garantiaConstaba = constaba("garantias", "emision");
  const renovacionConstaba = constaba("garantia_renov", "fecha");
  const formulas = basesDeFormulas(cierre);
  const yaEstaba = ({ formula }: FilaEntrada) => !texto(formula) || (formulas?.has(clave(formula)) ?? true);
  const subpresupuestos = guardadasEn(cierre, "subpresupuestos");
  const monomios = guardadasEn(cierre, "reajuste_monomio");
  const eraMonomio = (fila: FilaEntrada) => (monomios?.has(fila.id) ?? true) && yaEstaba(fila);
  // Un índice sin su monomio deja la fórmula por revisar.
  const delMonomio = ({ formula, num }: FilaEntrada) => `${clave(formula)}|${num}`;
  const conIndice = new Set(leida("reajuste_monomio").filter(eraMonomio).map(delMonomio));
  // Lo que se pagó o se recibió después del último mes solo se ve en él.
  const esElUltimo = cierres.every(hastaEsteCierre);
  const periodo = ubicador(entrada.proyecto.inicio, new Set());
  const suMes = mesDelPeriodo(entrada.proyecto.inicio, cierre.per!) ?? 0;
  const versiones = db.listado("programa_version");
  const version = versiones.find(({ id }) => id === cierre.prog_version);
  // Los primeros cierres no lo guardaban, y el registro no dice qué sabía quien cerró mientras otro escribía.
  const salioConElDe = (suya: VersionPrograma) =>
    leerBase(cierre, "~version") ??
    (cambioElPrograma(registro, cierre.per!) && !seCorrigioAntes(suya, cierresCerrados({ db })));
  // El cierre lleva la fecha en que terminó el mes, y su programa pudo aprobarse unos días después.
  const suyas = new Set<string>(version && versiones.slice(0, versiones.indexOf(version) + 1).map(v => v.id));
  const seAproboDespues = despuesDelCierre(registro, cierre.per!, "programa_version", "Aprobada");
  const constabaVersion = (v: FilaEntrada) =>
    suyas.has(v.id) || !(posterior(v.f_aprobacion) || seAproboDespues(v));
  const acelerado = versiones
    .filter(v => esAcelerado(v) && seAprobo(v) && constabaVersion(v) && !seAproboDespues(v))
    .toSorted((a, b) => texto(a.f_aprobacion).localeCompare(texto(b.f_aprobacion)))
    .at(-1);
  const quedan: Readonly<
    Record<Exclude<TablaDelContrato, "cierre_detalle">, (fila: FilaEntrada) => boolean>
  > = {
    subpresupuestos: ({ id }) => subpresupuestos?.has(id) ?? true,
    contrato: fila => !esTardia(fila),
    programa: ({ par }) => !tardias.has(clave(par)),
    programa_version: constabaVersion,
    modificaciones: modificaba,
    // Uno que se había quitado puede volver, anulado o con otros gastos generales.
    modif_docs: fila => (!susDocumentos && documentos.has(clave(fila.cod))) || docConstaba(fila),
    // La que está en trámite puede aprobarse antes de la fecha del informe.
    ampliaciones: fila => !fila.res_fecha || ampliacionConstaba(fila),
    suspensiones: constaba("suspensiones", "f_ini"),
    adelantos: ({ id, fecha }) => !posterior(fecha) && (entregados?.includes(id) ?? true),
    garantias: fila => !posterior(fila.emision) && garantiaConstaba(fila),
    garantia_renov: fila => !posterior(fila.fecha) && renovacionConstaba(fila),
    avances: ({ fecha }) => (periodo(fecha) ?? 0) <= cierre.per!,
    planilla_avance: ({ id, reg }) => !borradores?.has(reg) || susPlanillas?.has(id) === true,
    costos: ({ id, posterior }) => posterior !== "Sí" || (ajustes?.has(id) ?? true),
    // Los cierres que no guardaban los ensayos tampoco guardaban los asientos atendidos.
    bitacora: ({ id, estado, fecha }) =>
      (asientos?.has(id) ?? true) || !(estado === "Abierto" || (ensayos && periodo(fecha) === cierre.per)),
    ensayos: ({ id, fecha }) => periodo(fecha) !== cierre.per || (ensayos?.has(id) ?? true),
    cobros: ({ fecha }) => esElUltimo || !posterior(fecha),
    recepcion: ({ f_recepcion }) => esElUltimo || !posterior(f_recepcion),
    liquidacion_tramite: ({ f_presenta }) => esElUltimo || !posterior(f_presenta),
    penalidades: fila => hastaEsteCierre(fila) && yaPenalizaba(fila),
    reajuste_monomio: eraMonomio,
    reajuste_indice: fila =>
      hastaEsteCierre(fila) && (monomios ? conIndice.has(delMonomio(fila)) : yaEstaba(fila)),
    factores_inei: ({ mes }) => (mesAaaamm(mes) ?? 0) <= suMes,
    calendario_manual: hastaEsteCierre,
    // Lo que se valorizó después puede no caber en el contrato de entonces.
    cierres: hastaEsteCierre,
  };
  const queQuedan = (tabla: TablaDelContrato, filas: Filas): Filas =>
    tabla === "cierre_detalle" ? detalleHasta(filas, cierre) : filas.filter(quedan[tabla]);
  const otras: Partial<Record<string, Filas | null>> = {
    ...leidas,
    ...(contrato !== db.listado("contrato") && { contrato }),
    ...(!susDocumentos && { modif_docs: documentosDe(leida("modif_docs"), registro, cierre) }),
    programa_version: versionesCon(version ?? NINGUNA, acelerado ?? NINGUNA, versiones),
    programa:
      version && salioConElDe(version)
        ? tramosDe(version, db.listado("programa"))
        : tramosDelCierre({ db }, cierre.per!),
  };
  const tablas = new Map<string, Filas>();
  for (const tabla of TABLAS) {
    const filas: Filas = otras[tabla] ?? db.listado(tabla);
    const suyas = queQuedan(tabla, filas);
    if (otras[tabla] || suyas.length < filas.length) tablas.set(tabla, conservada(db, tabla, suyas));
  }
  const actual = entrada.proyecto;
  const proyecto = conIdentidadDelCierre(proyectoDelCierre(actual, cierre) ?? actual, cierre);
  const igual = Object.keys(proyecto).every(campo => (proyecto[campo] ?? null) === (actual[campo] ?? null));
  if (igual && tablas.size === 0) return null;

  tablas.set("proyecto", [proyecto]);
  // Por cuánto se firmó lo dice el registro: una adenda posterior no es de ese mes.
  tablas.set(
    "registro",
    registro.filter((nota, i) => i <= cerrado || !permisoDeRegistro(nota)),
  );
  const contractual = sesionDeFilas(
    tabla => (tablas.get(tabla) ?? db.listado(tabla as NombreTabla)) as FilasSueltas,
    nombre,
  );
  // El motor lee casi todas tal como están en la obra.
  const partes = (Object.keys(TABLA_DE_CLAVE) as ClaveLista[]).flatMap(parte => {
    const tabla = TABLA_DE_CLAVE[parte] as TablaDelContrato;
    const suyas = tablas.get(tabla);
    if (!suyas || ["proyecto", "penalidades"].includes(parte)) return [];
    if (entrada[parte] === db.listado(tabla)) return [[parte, suyas]];
    return [[parte, conservada(db, `${parte} del motor`, queQuedan(tabla, entrada[parte]))]];
  });
  return {
    sesion: contractual,
    entrada: {
      ...entrada,
      ...Object.fromEntries(partes),
      penalidades: Object.freeze(conservar(entrada.penalidades, penalidadesParaMotor(contractual))),
      proyecto,
    },
  };
}

export interface ObraDelMes {
  /** Con ese período como corte. */
  r: ResultadoMotor;
  /** El contrato, su plazo y sus modificaciones de que salió. */
  contractual: SesionLectura;
  /** El día a que se cuentan sus vencimientos. */
  fecha: string;
}

/** El último calculado aparte, mientras el resultado vigente de la obra sea el mismo. */
const otros = new WeakMap<ResultadoMotor, ObraDelMes & { pedido: string }>();

/** La de su cierre o, si no la guardó, la de hoy sin pasar del fin del mes. */
export function fechaDelMes(
  motor: PuenteMotor,
  cierre: Readonly<Fila<"cierres">> | undefined,
  per: number,
  hoy: string,
): string {
  const fin = motor.resultado().calendario[per - 1]?.fin;
  return texto(cierre?.fecha).slice(0, 10) || (fin && hoy > fin ? fin : hoy);
}

/**
 * La obra como la cuentan los papeles de un mes. Si está cerrado, la de su cierre o la del día que lleva el informe
 * del residente: todos dicen lo mismo.
 */
export function obraDelMes(sesion: ObraSesion, motor: PuenteMotor, per: number, hoy: string): ObraDelMes {
  const vigente = motor.resultado();
  const cierre = cierresCerrados(sesion).get(per);
  const suya = fechaDelMes(motor, cierre, per, hoy);
  const informe = opcionesInforme(filasPeriodo(sesion, per), per, { fecha: suya, lugar: "" });
  const hasta = [suya, informe.fecha].toSorted().at(-1)!;
  const fecha = cierre ? hasta : hoy;
  // No todas estas tablas son del motor: pueden cambiar sin que cambie el resultado.
  const pedido = [per, fecha, ...TABLAS.map(tabla => sesion.db.versionTabla(tabla))].join(" ");
  const hecho = otros.get(vigente);
  if (hecho?.pedido === pedido) return hecho;
  const antes = cierre && obraAlCerrar(sesion, motor.input(), cierre, hasta);
  const obra = antes
    ? { r: motor.resultadoDe(antes.entrada, per), contractual: antes.sesion, fecha }
    : { r: motor.resultadoCon(per), contractual: sesion, fecha };
  otros.set(vigente, { ...obra, pedido });
  return obra;
}

/** La del período que se mira. */
export function obraDelCorte(sesion: ObraSesion, motor: PuenteMotor, hoy: string): ObraDelMes {
  const r = motor.resultado();
  const per = periodoDeLaObra(r, r.config.corte);
  return per === null ? { r, contractual: sesion, fecha: hoy } : obraDelMes(sesion, motor, per, hoy);
}
