// Lo que se perdió cuando dos equipos cambiaron lo mismo: qué era, por qué se perdió y si puede volver.
import { rechazoDeCierre } from "@marevia/shared/cierres/contrato";
import { rechazoDeReapertura } from "@marevia/shared/cierres/reapertura";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { numero, texto } from "@marevia/shared/leer";
import { REVISADAS } from "@marevia/shared/nube/combinar";
import { SIN_FILA } from "@marevia/shared/nube/formato";
import { SIN_ACCESO } from "@marevia/shared/roles";
import type { DatosSync } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import { cifra } from "../../common/formato-num";
import { fechaHoraPe } from "../../common/hora-local";
import type { ConflictoVisible } from "../../common/nube";
import {
  esEditable,
  fieldOf,
  isTableName,
  type NombreTabla,
  sustentadaPor,
  TABLES,
  tablaSustentoDe,
} from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import { lectorDe } from "../db/permisos";
import { periodosCerrados } from "../db/reglas";
import type { FilaConflicto } from "../db/remotas";
import { tieneCitas } from "../db/seguir-codigos";
import type { ObraSesion } from "../db/sesion";
import { etiquetaGestion, ROTULOS_GESTION } from "../reportes/xlsx/gestion/gestion-celdas";
import { TIPOS_ADELANTO } from "../servicios/contrato/tipos-adelanto";
import { periodoCerradoDe } from "../servicios/ejecucion/sustentos";
import {
  comoVuelve,
  conPerdidos,
  listaPerdida,
  MOTIVO_VOLVERA,
  motivoSinVuelta,
  registroDeHoy,
} from "../servicios/gestion/nube-perdidos";
import { leerGestion } from "../servicios/gestion/servicio";
import { loDiceSuNombre, nombresDe, rotuloDe, seLee, visible } from "./como-se-lee";
import {
  DE_SISTEMA,
  esAprobacion,
  esDeFilas,
  esDeMas,
  filaAbierta,
  filaDeHoy,
  filaQueRecibe,
  filasPerdidas,
  loQueFalta,
  loUltimoDe,
  nombraOtra,
  type Versiones,
  versionesDe,
  yaEsta,
} from "./lo-perdido";
import { MOTIVO_OTRO_CODIGO } from "./mismo-nombre";
import { MOTIVO_OTRO_NUMERO, perdioSuNumero } from "./numeradas";
import { DE_OTROS } from "./otra-vez";
import { MOTIVO_ANULADO, retiradosConSuParte } from "./partes-anulados";
import { MOTIVO_MEDIDA, MOTIVO_OTRO_MES } from "./planillas";
import { comoCerrarDeNuevo, noLoAdmite } from "./recuperar-conflicto";
import { MOTIVO_REPETIDA, RECHAZADA } from "./repetidas";

const SIN_VUELTA: readonly string[] = [MOTIVO_OTRO_CODIGO, MOTIVO_ANULADO, MOTIVO_VOLVERA, MOTIVO_OTRO_MES];
const MSG_PLAZO =
  "Otra persona cambió a la vez el plazo vigente. Pulse «Aplicar al plazo vigente» en Ampliaciones de plazo: cuenta las de todos.";
const MSG_ADELANTO =
  "Otra persona aplicó a la vez su total. Pulse «Aplicar a Proyecto» en Garantías y oferta: suma los adelantos de todos.";
/** Lo de Proyecto que se aplica sumando registros: si vuelve el de uno, faltarían los de los demás. */
const TOTALES: readonly { de: NombreTabla; columnas: readonly string[]; motivo: string }[] = [
  { de: "ampliaciones", columnas: ["plazo"], motivo: MSG_PLAZO },
  { de: "suspensiones", columnas: ["dias_susp"], motivo: MSG_PLAZO },
  {
    de: "adelantos",
    columnas: TIPOS_ADELANTO.flatMap(({ campo, fecha }) => [campo, fecha]),
    motivo: MSG_ADELANTO,
  },
];
const MSG_DOS_CIERRES = "Dos personas cerraron el período: quedó uno de los cierres.";

const MSG_DE_PLANILLA = "La cantidad es la suma de su planilla de metrados: corríjala o recupérela en ella.";
const MSG_SIN_REGISTRO = "Lo que esta planilla medía ya no está: recupérelo primero, o mídalo otra vez.";
const MSG_SIN_FILA =
  "La fila que sustentaba ya no está. Si alguien la recupera, este archivo vuelve con ella; si no, adjúntelo en otra.";
const MSG_DE_OTRA =
  "Lo que nombraba ya no está, y ese código es hoy de otra fila. Si hace falta, regístrelo de nuevo donde corresponda.";
const MSG_LA_BORRO_OTRO =
  "Otra persona borró esta fila antes de recibir lo que usted cambió en ella. Si hace falta, pida al Residente que la registre otra vez.";
const MSG_POR_APROBAR =
  "Otra persona cambió el avance que usted aprobó. Quedó por aprobar: revise su cantidad de ahora.";
const MSG_SIN_APROBAR = "Su aprobación no llegó a la nube: con esa cantidad, el avance quedó por aprobar.";
const MSG_CAMBIO_AL_APROBAR =
  "Otra persona cambió lo que usted aprobó. Quedó por aprobar: revise cómo está ahora.";
const MSG_CAMBIO_AL_CONFIRMAR =
  "Otra persona cambió el cobro que usted confirmó. Quedó por confirmar: revise cómo está ahora.";
/** Lo que dice la regla que no dejó entrar algo en un mes cerrado. */
const DE_MES_CERRADO = /^El período (\d+) está cerrado/;
const MSG_LO_ULTIMO = "Dos equipos cambiaron lo mismo: quedó lo último.";
const MOTIVOS: Readonly<Record<string, string>> = {
  combinada: MSG_LO_ULTIMO,
  superada: MSG_LO_ULTIMO,
  pull: MSG_LO_ULTIMO,
  [MOTIVO_REPETIDA]: "Dos equipos crearon la misma fila: quedó una.",
};

/** Lo demás de un cierre sale igual al cerrar otra vez. */
function camposCierre({ pierde }: Versiones, hoy: DatosSync | null): ConflictoVisible["campos"] {
  const [quedo, perdio] = [hoy, pierde].map(cierre =>
    !cierre || cierre.borrada
      ? ["Abierto", ""]
      : ["Cerrado", typeof cierre.neto === "number" ? cifra(cierre.neto) : ""],
  );
  return ["El período", "Neto a pagar"].map((campo, i) => ({
    campo,
    quedo: quedo![i]!,
    perdio: perdio![i]!,
  }));
}

/** `hoy` es lo que se reemplaza al recuperar: después del conflicto pudo cambiar otra vez. */
function camposDe(
  { tbl: tabla, origen }: FilaConflicto,
  versiones: Versiones,
  hoy: DatosSync | null,
  nombre: string,
): ConflictoVisible["campos"] {
  const { gana, pierde, difieren } = versiones;
  if (tabla === "cierres") return camposCierre(versiones, hoy);
  if (gana.borrada && !hoy) {
    // Si ya no se admite donde estaba, hay que escribirla otra vez: se lee entera.
    const datos = Object.keys(pierde).filter(
      columna =>
        !DE_SISTEMA.has(columna) &&
        texto(pierde[columna]) !== "" &&
        seLee(tabla, columna) &&
        !loDiceSuNombre(nombre, columna, pierde[columna]),
    );
    return [
      { campo: "La fila", quedo: origen?.startsWith(RECHAZADA) ? "No está" : "Borrada", perdio: "" },
      ...datos.map(columna => ({
        campo: rotuloDe(tabla, columna),
        quedo: "",
        perdio: visible(pierde[columna], fieldOf(tabla, columna)),
      })),
    ];
  }
  if (pierde.borrada) return [{ campo: "La fila", quedo: "Con sus datos", perdio: "Borrada" }];
  // Se aprueba la cantidad que se ve.
  const columnas = esAprobacion(versiones) ? [...(REVISADAS[tabla] ?? []), ...difieren] : difieren;
  return columnas.map(columna => {
    const [quedo, perdio] = [hoy ?? gana, pierde].map(version => version[columna]);
    const campo = fieldOf(tabla, columna);
    return {
      campo: rotuloDe(tabla, columna),
      quedo: visible(quedo, campo),
      perdio: !difieren.includes(columna)
        ? ""
        : visible(esDeFilas(tabla, columna) ? filasPerdidas(perdio, quedo) : perdio, campo),
    };
  });
}

const INSTANTE = /^\d{4}-\d\d-\d\dT[\d:.]+Z$/;

/** Un registro de gestión se ve entero: quien lo perdió quizá tenga que escribirlo otra vez. */
function camposGestion(g: DocumentoGestion, { gana, pierde, difieren }: Versiones) {
  const ver = (campo: string, valor: unknown): string => {
    if (typeof valor === "string" && INSTANTE.test(valor)) return fechaHoraPe(new Date(valor));
    if (campo === "valor" && typeof valor === "number") return visible(valor / 100);
    return visible(typeof valor === "boolean" ? valor : etiquetaGestion(g, campo, valor));
  };
  const campos = difieren
    .filter(campo => ROTULOS_GESTION[campo] && (gana[campo] || pierde[campo]))
    .map(campo => ({
      campo: ROTULOS_GESTION[campo]!,
      quedo: gana.borrada ? "" : ver(campo, gana[campo]),
      perdio: ver(campo, pierde[campo]),
    }));
  return gana.borrada ? [{ campo: "El registro", quedo: "No está", perdio: "" }, ...campos] : campos;
}

/** Nulo si no quedó por otra cosa. */
function sinAprobar({ tbl, origen }: FilaConflicto): string | null {
  const rechazada = !!origen?.startsWith(RECHAZADA);
  if (tbl === "avances") return rechazada ? MSG_SIN_APROBAR : MSG_POR_APROBAR;
  if (rechazada) return null;
  return tbl === "cobros" ? MSG_CAMBIO_AL_CONFIRMAR : MSG_CAMBIO_AL_APROBAR;
}

function motivoDe(
  db: ObraDb,
  conflicto: FilaConflicto,
  hoy: DatosSync | null,
  cerrados: ReadonlySet<number>,
): string {
  const { tbl, origen } = conflicto;
  const detalle = (origen ?? "").replace(/^(rechazada|superada|combinada): /, "");
  const per = DE_MES_CERRADO.exec(detalle)?.[1];
  if (per && !cerrados.has(Number(per))) return `El período ${per} estaba cerrado, y ya se reabrió.`;
  const reabria = JSON.parse(conflicto.perdedor).borrada;
  const presentado =
    tbl === "cierres" && reabria && hoy && rechazoDeReapertura(lectorDe(db), Number(hoy.per));
  const motivo = presentado || (MOTIVOS[detalle] ?? detalle);
  if (SIN_VUELTA.includes(motivo)) return motivo;
  const cerraba = tbl === "cierres" && !reabria;
  if (cerraba && hoy) return MSG_DOS_CIERRES;
  const despues = cerraba ? comoCerrarDeNuevo(db) : comoVuelve(conflicto);
  return [motivo, despues].filter(Boolean).join(" ");
}

/** Lo de un mes cerrado no vuelve a él: se registra en el que está abierto. */
function motivoMesCerrado(db: ObraDb, tabla: string, datos: DatosSync, versiones: Versiones): string | null {
  const dePlanilla = tabla === "planilla_avance";
  if (tabla !== "avances" && !dePlanilla) return null;
  const avance = dePlanilla ? loUltimoDe(db, "avances", texto(datos.reg)) : datos;
  const fecha = texto(avance?.fecha);
  const per = fecha && periodoCerradoDe({ db }, "avance", { fecha });
  if (!per) return null;
  if (esAprobacion(versiones)) {
    return `El período ${per} se cerró antes de que lo aprobara. Para valorizarlo, su fecha tiene que pasar a un período abierto.`;
  }
  const cerrado = `El período ${per} ya está cerrado y no cambia.`;
  const { gana, difieren } = versiones;
  return dePlanilla || gana.borrada || difieren.includes("cant")
    ? `${cerrado} Registre en el período abierto lo que falte y, en negativo, lo que sobre.`
    : cerrado;
}

/** Una fila de planilla no vuelve sin el avance o la modificación que medía, ni un sustento sin su fila. */
function faltaSuFila(db: ObraDb, tabla: string, { reg, ref_tbl, ref_id }: DatosSync): string | null {
  if (tabla === "adjuntos") return db.obtener(texto(ref_tbl), texto(ref_id)) ? null : MSG_SIN_FILA;
  const deQue = sustentadaPor(tabla);
  if (!deQue || db.obtener(deQue, texto(reg))) return null;
  const avance = deQue === "avances" && loUltimoDe(db, deQue, texto(reg));
  const enSuLugar = avance && filaDeHoy(db, deQue, texto(reg), avance);
  return enSuLugar && db.listarDonde(tabla, "reg", enSuLugar.id).length > 0
    ? MOTIVO_MEDIDA
    : MSG_SIN_REGISTRO;
}

/** Por qué lo que se perdió no puede volver tal cual; nulo si puede. */
function noSeRepone(db: ObraDb, tabla: string, fila: FilaObra, versiones: Versiones): string | null {
  const { id } = fila;
  const { pierde, difieren, codigoAjeno } = versiones;
  const total = TOTALES.find(({ columnas }) => difieren.every(columna => columnas.includes(columna)));
  if (tabla === "proyecto" && total && db.contar(total.de) > 0) return total.motivo;
  const planilla = difieren.includes("cant") && tablaSustentoDe(tabla);
  if (planilla && db.listarDonde(planilla, "reg", id).length > 0) {
    // Tampoco en ella se corrige la que ya se valorizó.
    const despues = { ...fila, cant: numero(pierde.cant) };
    return rechazoDeCierre(lectorDe(db), { tbl: tabla, id, antes: fila, despues }) ?? MSG_DE_PLANILLA;
  }
  if (perdioSuNumero(db, tabla, id, versiones)) return MOTIVO_OTRO_NUMERO;
  return codigoAjeno && difieren.length === 1 ? MOTIVO_OTRO_CODIGO : null;
}

/** El supervisor no puede reponerla. */
const laBorroOtro = (rol: string | null, { tbl, hlc_ganador }: FilaConflicto, { gana }: Versiones): boolean =>
  rol === "supervisor" && DE_OTROS.includes(tbl) && !!gana.borrada && hlc_ganador !== SIN_FILA;

/** Con lo que hoy hay en su lugar. */
interface Perdida {
  conflicto: FilaConflicto;
  versiones: Versiones;
  /** La fila de la obra que lo recibiría. */
  fila: FilaObra | null;
  hoy: DatosSync | null;
  datos: DatosSync;
}

const yaSeDijo = ({ origen }: FilaConflicto): boolean => SIN_VUELTA.includes(origen ?? "");
const sinVuelta = (conflicto: FilaConflicto): boolean => yaSeDijo(conflicto) || esDeMas(conflicto);

/** Nula si ya no falta nada. */
function perdidaDe(
  db: ObraDb,
  gestion: DocumentoGestion,
  guardado: FilaConflicto,
  retirado: ReturnType<typeof retiradosConSuParte>,
): Perdida | null {
  const { tbl, row_id } = guardado;
  const deLaObra = isTableName(tbl);
  const todas = versionesDe(db, guardado);
  const fila = deLaObra ? filaQueRecibe(db, guardado, todas) : null;
  // Quien anuló el parte quizá no conocía lo que aquí se perdió.
  const seAnulo = tbl === "avances" && !fila && retirado({ ...todas.pierde, id: row_id });
  // La que no se aceptó está: otra persona registró la misma.
  const esLaDeOtro = !!fila && fila.id !== row_id && tieneCitas(tbl);
  const origen = seAnulo ? MOTIVO_ANULADO : esLaDeOtro ? MOTIVO_REPETIDA : guardado.origen;
  const conflicto = { ...guardado, origen };
  const versiones = loQueFalta(conflicto, todas, fila);
  if (deLaObra && yaEsta(db, conflicto, versiones, fila)) return null;
  const hoy = fila ? filaAbierta(tbl, fila) : registroDeHoy(gestion, conflicto);
  return { conflicto, versiones, fila, hoy, datos: { ...versiones.pierde, ...versiones.gana, ...hoy } };
}

/** Por qué no se puede recuperar; nulo si se puede, o si lo dice el motivo por el que se perdió. */
function loImpide(
  sesion: ObraSesion,
  gestion: DocumentoGestion,
  { conflicto, versiones, fila, datos }: Perdida,
): string | null {
  const { db } = sesion;
  const { tbl } = conflicto;
  const motivo =
    (yaSeDijo(conflicto) ? null : motivoMesCerrado(db, tbl, datos, versiones)) ??
    faltaSuFila(db, tbl, datos) ??
    (fila
      ? noSeRepone(db, tbl, fila, versiones)
      : nombraOtra(db, tbl, versiones.pierde)
        ? MSG_DE_OTRA
        : null);
  if (motivo !== null || sinVuelta(conflicto)) return motivo;
  const { rol } = db.rolGuardado();
  if (!fila && laBorroOtro(rol, conflicto, versiones)) return MSG_LA_BORRO_OTRO;
  return esEditable(tbl)
    ? noLoAdmite(sesion, conflicto, versiones, fila)
    : motivoSinVuelta(gestion, conflicto, rol);
}

export function listarConflictos(sesion: ObraSesion): ConflictoVisible[] {
  const { db } = sesion;
  const conflictos = db.conflictos();
  if (conflictos.length === 0) return [];
  const deHoy = leerGestion(sesion);
  const gestion = conPerdidos(deHoy, conflictos);
  const nombre = nombresDe(db);
  const cerrados = periodosCerrados(db);
  const retirado = retiradosConSuParte(deHoy);
  // Que ya no participa se lee una vez, en el estado, y no en cada uno.
  const participa = db.rolGuardado().rol !== SIN_ACCESO;
  return conflictos.flatMap(guardado => {
    const perdida = perdidaDe(db, deHoy, guardado, retirado);
    if (!perdida) return [];
    const { conflicto, versiones, hoy, datos } = perdida;
    const { id, fecha, tbl } = conflicto;
    const suNombre = nombre(tbl, datos);
    const aprueba = tbl === "cobros" ? "confirmar" : "aprobar";
    const porAprobar = tbl in REVISADAS && !yaSeDijo(conflicto) && esAprobacion(versiones);
    const impide = participa ? loImpide(sesion, deHoy, perdida) : null;
    const vuelve = participa && !impide && !sinVuelta(conflicto);
    return {
      id,
      fecha,
      tabla: isTableName(tbl) ? TABLES[tbl].label : tbl,
      fila: suNombre,
      campos: isTableName(tbl)
        ? camposDe(conflicto, versiones, hoy, suNombre)
        : camposGestion(gestion, { ...versiones, gana: hoy ?? versiones.gana }),
      motivo: impide ?? (porAprobar ? sinAprobar(conflicto) : null) ?? motivoDe(db, conflicto, hoy, cerrados),
      recuperable: vuelve && (esEditable(tbl) || listaPerdida(conflicto) !== undefined),
      accion: versiones.pierde.borrada ? "borrar" : porAprobar ? aprueba : "recuperar",
    };
  });
}

/** Los que no se muestran, porque lo que se perdió ya está. */
export function conflictosResueltos(sesion: ObraSesion): string[] {
  if (sesion.db.conflictos().every(({ visto }) => visto)) return [];
  const visibles = new Set(listarConflictos(sesion).map(({ id }) => id));
  return sesion.db.conflictos().flatMap(({ id }) => (visibles.has(id) ? [] : id));
}

/** Por qué la nube no aceptó algo, como se lee en Conflictos: muchas filas suelen tener un solo motivo. */
export function motivosDeRechazo(sesion: ObraSesion, rechazos: readonly string[]): string[] {
  const suyos = new Set(
    sesion.db.conflictos().flatMap(({ id, origen }) => {
      return origen?.startsWith(RECHAZADA) && rechazos.includes(origen.slice(RECHAZADA.length)) ? id : [];
    }),
  );
  const motivos = listarConflictos(sesion).flatMap(({ id, motivo }) => (suyos.has(id) ? motivo : []));
  return [...new Set(motivos)];
}
