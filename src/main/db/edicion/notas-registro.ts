// Qué cambios de cada tabla protegida dejan una anotación en el registro.

import { clave, texto, vacio } from "@marevia/shared/base/leer";
import type { CambioFila, FilaObra, LectorObra } from "@marevia/shared/base/tipos";
import { fieldOf, marcasDe, type NombreTabla, TABLES } from "@marevia/shared/catalogo";
import { ACCION_PARAMETRO, ACCION_PROGRAMA, CON_DOCUMENTO } from "@marevia/shared/cierres/anotaciones";
import { camposCambiados, difierenNum, enteroDe } from "@marevia/shared/cierres/comparar";
import { siCompleta } from "@marevia/shared/cierres/completas";
import { rechazoDeCierre } from "@marevia/shared/cierres/contrato";
import {
  claveFormula,
  ENLACES_DE_BASE,
  formulasUsadas,
  INDICES_DE_ADELANTOS,
  monomioDe,
  tituloFormula,
} from "@marevia/shared/cierres/formulas";
import { cambiaParametro, LIBRES_PROYECTO } from "@marevia/shared/cierres/parametros";
import { hayCierres, periodosEnCerrado } from "@marevia/shared/cierres/politica";
import { actualizacionesEnCurso } from "@marevia/shared/cierres/programa";
import type { ObraDb } from "../filas/obra-db";
import { lectorDe, type PermisoContractual, permisoPara, permisoVigente } from "./permisos";

type Cambios = readonly CambioFila[];

/**
 * One note stands for one field of one changed row. The values in antes and despues are the raw
 * ones from the row, and either is missing when the row did not exist on that side.
 */
export interface NotaRegistro {
  accion: string;
  tabla: string;
  campo: string;
  antes?: unknown;
  despues?: unknown;
  doc?: string;
  per?: number | null;
  /** De qué se trata, para el comienzo del detalle. */
  quien?: string;
  /** Lo que se agrega al final del detalle. */
  extra?: string;
}

/**
 * Gathered once per call of notasDe, so that the examiners below share one reader and one answer
 * to whether there are closed periods.
 */
interface Examen {
  db: ObraDb;
  lector: LectorObra;
  tabla: NombreTabla;
  cambios: Cambios;
  conCierres: boolean;
}

/**
 * Three tables have an examiner of their own. The others go through two, and one change can leave
 * notes from both: its change of state, and its remaining fields once there are closed periods.
 */
export function notasDe(db: ObraDb, tabla: NombreTabla, cambios: Cambios): NotaRegistro[] {
  const lector = lectorDe(db);
  const examen: Examen = { db, lector, tabla, cambios, conCierres: hayCierres(lector) };
  if (tabla === "proyecto") return notasProyecto(examen);
  if (tabla === "penalidades") return notasPenalidades(examen);
  if (tabla === "programa") return notasPrograma(examen);
  return [...notasEstado(examen), ...notasConCierres(examen)];
}

/**
 * The order matters: the first field with text names the row, so a row with both cod and tipo goes
 * by its cod. With none of them, or no row, the name is empty.
 */
const identificador = (fila: FilaObra | null): string =>
  ["cod", "num", "ref", "par", "tipo"].map(campo => texto(fila?.[campo])).find(Boolean) ?? "";

/** De un monomio, o de un índice suyo. */
function nombreMonomio(lector: LectorObra, fila: FilaObra): string {
  const formula = texto(fila.formula);
  // A row that carries its own elem names itself. An index has none, so its monomial is looked up;
  // if that gives no elem either, the name falls back to the number, as in "Monomio 3".
  const suyo = fila.elem ? fila : monomioDe(lector.listar("reajuste_monomio"), fila);
  const partes = [formula && tituloFormula(formula), texto(suyo?.elem) || `Monomio ${texto(fila.num)}`];
  return partes.filter(Boolean).join(", ");
}
const quienEs = (lector: LectorObra, tabla: string, fila: FilaObra | null): string =>
  tabla === "reajuste_indice" || tabla === "reajuste_monomio"
    ? nombreMonomio(lector, fila!)
    : identificador(fila);

const periodoDe = (fila: FilaObra | null): number | null => enteroDe(fila?.per);

/** Una nota por campo, con sus valores de antes y después. */
const notasDeCampos = (
  { antes, despues }: CambioFila,
  campos: readonly string[],
  nota: Omit<NotaRegistro, "campo">,
): NotaRegistro[] =>
  campos.map(campo => ({ ...nota, campo, antes: antes?.[campo], despues: despues?.[campo] }));

/**
 * With closed periods these fields are noted even when no permit covers them.
 */
const HECHOS = ["obra_atrasada", "fecha_culminacion", "tipo_cambio"];

function notasProyecto({ db, cambios, conCierres }: Examen): NotaRegistro[] {
  const notas: NotaRegistro[] = [];
  for (const cambio of cambios) {
    const { antes, despues } = cambio;
    // Only edits count here: creating or deleting the project row leaves no parameter note.
    if (!antes || !despues) continue;
    for (const campo of camposCambiados(cambio, LIBRES_PROYECTO)) {
      const def = fieldOf("proyecto", campo);
      if (!def || !cambiaParametro(campo, antes[campo], despues[campo])) continue;
      // The permit for formulas also covers fecha_ppto, but only when no parameter or scoped
      // permit does.
      const permiso =
        permisoPara(db, "proyecto", campo) ?? (campo === "fecha_ppto" ? permisoVigente(db, "formula") : null);
      const esHecho = conCierres && HECHOS.includes(campo);
      if (!permiso && !esHecho) continue;
      // A permit wins over the fact: obra_atrasada changed under a document is noted as a
      // parameter with its doc, and without one as a fact with no doc.
      const accion = permiso ? ACCION_PARAMETRO : "Hecho de la obra con períodos cerrados";
      notas.push(
        ...notasDeCampos(cambio, [campo], { accion, tabla: "proyecto", doc: permiso?.doc, quien: def.label }),
      );
    }
  }
  return notas;
}

/** El estado de un documento de modificación sin estado propio es el de sus filas. */
function estadoDerivado(lector: LectorObra, cod: unknown): string {
  const doc = clave(cod);
  const estados = [
    ...lector.listar("contrato").filter(f => texto(f.origen) === "Adicional"),
    ...lector.listar("modificaciones"),
  ]
    .filter(f => clave(f.doc) === doc)
    .map(f => texto(f.estado));
  // Needed before the checks below, because every() is true on an empty list and a document
  // without rows would come out as "Aprobado".
  if (!estados.length) return "Borrador";
  if (estados.every(e => e === "Aprobado")) return "Aprobado";
  // The least advanced row decides: Aprobado with Autorizado gives "Autorizado", and one row with
  // any other state, even blank, gives "Borrador".
  return estados.every(e => e === "Aprobado" || e === "Autorizado") ? "Autorizado" : "Borrador";
}

function notasEstado({ db, lector, tabla, cambios }: Examen): NotaRegistro[] {
  if (!marcasDe(tabla).aprobada) return [];
  // The row's own state comes first. A blank one in modif_docs is deduced from the rows as they
  // are now, for the before side as well as the after side.
  const estadoDe = (fila: FilaObra): string =>
    texto(fila.estado) || (tabla === "modif_docs" ? estadoDerivado(lector, fila.cod) : "");
  return cambios.flatMap(({ antes, despues }) => {
    const fila = despues ?? antes;
    // A row created or deleted with its own state blank has nothing to tell. An edit goes on even
    // when the state is blank, since it may have been cleared or be a deduced one.
    if (!fila || ((!antes || !despues) && vacio(fila.estado))) return [];
    const [previo, nuevo] = [antes && estadoDe(antes), despues ? estadoDe(despues) : "(borrada)"];
    // Compares the deduced states, so writing "Aprobado" on a document whose rows already made it
    // so leaves no note. A new row has null as its previous state and therefore passes.
    if (previo === nuevo) return [];
    const anula = tabla === "modif_docs" && nuevo === "Anulado";
    return [
      {
        accion: `${TABLES[tabla].label}: cambio de estado`,
        tabla,
        campo: "estado",
        antes: previo,
        despues: nuevo,
        doc: permisoPara(db, tabla)?.doc || texto(fila.resolucion) || texto(fila.doc),
        per: periodoDe(fila),
        quien: identificador(fila),
        extra: anula ? `Motivo: ${texto(fila.motivo_anula)}` : undefined,
      },
    ];
  });
}

/**
 * Fields whose change is noted one by one in an existing penalty. The supuesto is not among them:
 * it appears in the name of the penalty, but changing it alone leaves no note.
 */
const DE_PENALIDAD = ["tipo", "per", "formula", "valor", "cant", "monto", "momento", "doc"];

function notasPenalidades({ db, tabla, cambios, conCierres }: Examen): NotaRegistro[] {
  const permiso = conCierres ? permisoPara(db, tabla) : null;
  return cambios.flatMap(escrito => {
    // Mientras se escribe no hay penalidad que anotar.
    const antes = siCompleta(tabla, escrito.antes);
    const despues = siCompleta(tabla, escrito.despues);
    // The notes must read the filtered sides: a penalty that has just been completed is then
    // "registrada" with an empty before, although its row was already stored.
    const cambio = { ...escrito, antes, despues };
    const fila = despues ?? antes;
    if (!fila) return [];
    // Creating or removing leaves a single note, on the amount, or on valor when no monto is
    // written, as in a penalty of 0.5 UIT.
    const campos =
      antes && despues
        ? DE_PENALIDAD.filter(c => difierenNum(antes[c], despues[c]))
        : [vacio(fila.monto) ? "valor" : "monto"];
    const que = !antes ? "registrada" : !despues ? "quitada" : "cambiada";
    return notasDeCampos(cambio, campos, {
      accion: `Penalidad ${que}`,
      tabla,
      doc: permiso?.doc ?? texto(fila?.doc),
      per: periodoDe(fila),
      quien: `Penalidad ${texto(fila?.tipo)} (${texto(fila?.supuesto)})`.slice(0, 80),
    });
  });
}

/** Los campos que se anotan siempre; los demás, solo si sin documento no se admitían. */
const VIGILADOS: Readonly<Record<string, readonly string[]>> = {
  contrato: ["cod", "cbase", "pu", "origen", "estado", "doc"],
  modificaciones: ["num", "tipo", "par", "cant", "estado", "doc"],
  reajuste_monomio: [
    ...["num", "formula", "elem", "iu", "iu2", "iu3", "iu25", "coef", "io", "io2", "io3", "w1", "w2", "w3"],
    ...INDICES_DE_ADELANTOS,
  ],
  reajuste_indice: ["num", "per", "formula", "valor", "valor2", "valor3"],
  reajuste_tipo: ["per", "tipo"],
  factores_inei: ["mes", "factor", "factor_mo", "rj"],
};
const DE_INDICES = ["reajuste_indice", "reajuste_tipo", "factores_inei"];
const SOLO_ORDEN = new Set(["ord"]);
/**
 * In tables with approval the state is already noted by notasEstado, so leaving it in would note
 * the same change twice.
 */
const ORDEN_Y_ESTADO = new Set(["ord", "estado"]);

/**
 * Picks the document to cite: first the permit proper to the table, then the one covering it, and
 * last any formula or index permit in force. For factores_inei the index permit therefore goes
 * before the parameter one.
 */
function permisoDeTabla(db: ObraDb, tabla: string): PermisoContractual | null {
  const [formula, indices] = [permisoVigente(db, "formula"), permisoVigente(db, "indices")];
  const propio = tabla === "reajuste_monomio" ? formula : DE_INDICES.includes(tabla) ? indices : null;
  return propio ?? permisoPara(db, tabla) ?? formula ?? indices;
}

function notasConCierres(examen: Examen): NotaRegistro[] {
  const { db, tabla, conCierres } = examen;
  const { cierre } = TABLES[tabla];
  // Without closed periods, or in tables whose closing rule is neither of these two, this examiner
  // leaves nothing.
  if (!conCierres || (cierre !== "reglas" && cierre !== "periodo")) return [];
  const permiso = permisoDeTabla(db, tabla);
  // With a permit the documented notes replace the ones below; without it only indices, their
  // types and monomials can leave a note.
  if (permiso) return notasConDocumento(examen, permiso);
  if (tabla === "reajuste_indice" || tabla === "reajuste_tipo") return notasIndicesCerrados(examen);
  return tabla === "reajuste_monomio" ? notasMonomios(examen) : [];
}

function notasConDocumento({ lector, tabla, cambios }: Examen, permiso: PermisoContractual): NotaRegistro[] {
  const vigilados = VIGILADOS[tabla] ?? [];
  const excluidos = marcasDe(tabla).aprobada ? ORDEN_Y_ESTADO : SOLO_ORDEN;
  const conPeriodo = tabla === "reajuste_indice" || tabla === "reajuste_tipo";
  return cambios.flatMap(cambio => {
    const cambiados = camposCambiados(cambio, excluidos);
    // Fields to note when the change would have been admitted anyway. If the closing rules reject
    // it, all its changed fields are noted: in a contract row, pu from 5 to 6 takes fecha along,
    // while desc alone leaves nothing.
    const siempre = cambiados.filter(c => vigilados.includes(c));
    const fila = cambio.despues ?? cambio.antes;
    return notasDeCampos(cambio, rechazoDeCierre(lector, cambio) ? cambiados : siempre, {
      accion: TABLES[tabla].label + CON_DOCUMENTO,
      tabla,
      doc: permiso.doc,
      per: conPeriodo ? periodoDe(fila) : null,
      quien: quienEs(lector, tabla, fila),
    });
  });
}

function notasIndicesCerrados({ lector, tabla, cambios }: Examen): NotaRegistro[] {
  const cerrados = periodosEnCerrado(lector);
  return cambios.flatMap(cambio => {
    // Either side is enough, so moving an index out of a closed period is noted too. The earlier
    // side is looked at first, and the note takes its period and name from the side found.
    const fila = [cambio.antes, cambio.despues].find(f => cerrados.has(periodoDe(f) ?? 0));
    if (!fila) return [];
    return notasDeCampos(cambio, camposCambiados(cambio, SOLO_ORDEN), {
      accion: "Reajuste: índice de un período cerrado",
      tabla,
      per: periodoDe(fila),
      quien: quienEs(lector, tabla, fila),
    });
  });
}

const COMPLETADOS = [...INDICES_DE_ADELANTOS, ...ENLACES_DE_BASE];

function notasMonomios({ lector, tabla, cambios }: Examen): NotaRegistro[] {
  const formulas = formulasUsadas(lector);
  return cambios.flatMap(cambio => {
    const { antes, despues } = cambio;
    // Only edits of monomials whose formula, as it stands after the change, is already in use.
    if (!antes || !despues || !formulas.has(claveFormula(despues.formula))) return [];
    // The filter also drops the order: changing iam and ord together leaves one note, for iam.
    const campos = camposCambiados(cambio).filter(c => COMPLETADOS.includes(c));
    const accion = "Reajuste: dato del monomio completado con períodos cerrados";
    return notasDeCampos(cambio, campos, { accion, tabla, quien: nombreMonomio(lector, despues) });
  });
}

const DE_TRAMO = ["par", "ini", "dur", "pct", "monto_fijo"];

function notasPrograma({ db, lector, tabla, cambios, conCierres }: Examen): NotaRegistro[] {
  if (!conCierres) return [];
  // Counts rows, not fields: one created, deleted or changed in any of these fields adds one,
  // however many of them changed.
  const tramos = cambios.filter(
    ({ antes, despues }) => !antes || !despues || DE_TRAMO.some(c => difierenNum(antes[c], despues[c])),
  ).length;
  if (!tramos) return [];
  const versiones = actualizacionesEnCurso(lector);
  const codigos = versiones.map(v => texto(v.cod)).join(", ");
  // One note sums up the whole write. Without a permit, its document is the list of updates in
  // progress, such as "V2 · AP-01" for two new rows noted as "2 filas".
  return [
    {
      accion: ACCION_PROGRAMA,
      tabla,
      campo: "tramos",
      despues: `${tramos} ${tramos === 1 ? "fila" : "filas"}`,
      doc: permisoPara(db, tabla)?.doc ?? versiones.map(v => `${texto(v.cod)} · ${texto(v.doc)}`).join(", "),
      quien: versiones.length ? `Actualización ${codigos}` : undefined,
    },
  ];
}
