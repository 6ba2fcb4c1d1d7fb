// El expediente de cada valorización para el SEACE: qué documentos lleva y qué falta.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { NOMBRE_TIPO_VALORIZACION } from "@marevia/shared/catalogo/rotulos";
import { avisoSoloPublico, motivoSoloPublico } from "@marevia/shared/norma/regimen";
import { type ValorizacionMayor, valorizacionesMayores } from "../contrato/mayores-valorizaciones";
import { clave, deCodigo, type Lectura, leerProyecto, numero, texto } from "../filas";
import { sinGravedad } from "../item-control";
import {
  type ChecklistExpediente,
  checklistPeriodo,
  esTipoValorizacion,
  type TipoValorizacion,
} from "./expediente-documentos";
import { type CampoFicha, fichaSeace } from "./seace-ficha";
import { interesesDelPeriodo, MSG_SIN_INTERESES } from "./seace-intereses";
import { valorizacionesIndependientes } from "./valorizaciones-independientes";
import { type BloqueValorizacion, docDeBloque, nombreBloque } from "./valorizaciones-independientes-tipos";

/**
 * One section of a PDF: the report to draw, its heading and the options that report takes.
 */
interface ParteSeace {
  reporte:
    | "valorizacion"
    | "reajuste"
    | "adelantos"
    | "calendario"
    | "penalidades"
    | "val_bloque"
    | "sustento_avances"
    | "calidad"
    | "panel_fotos"
    | "informe_supervisor"
    | "val_mayores"
    | "mgg"
    | "val_intereses";
  titulo: string;
  opciones?: Readonly<Record<string, unknown>>;
}

/**
 * The number identifies the PDF beyond its order: paqueteSeace looks for n 3 to know whether the
 * supervisor's report is already inside.
 */
export interface PdfSeace {
  n: 1 | 2 | 3;
  /** Nombre del archivo, sin extensión. */
  nombre: string;
  titulo: string;
  partes: ParteSeace[];
}

/**
 * What the user needs to present one valorization. Whatever prevents presenting it is thrown as an
 * error before this object exists, so avisos holds things that do not stop the package.
 */
export interface ExpedienteSeace {
  tipo: TipoValorizacion;
  /** El del adicional o el de los mayores gastos y costos. */
  doc: string;
  per: number;
  titulo: string;
  pdfs: PdfSeace[];
  fotos: boolean;
  ficha: CampoFicha[];
  /** Lo que agrega el usuario. */
  adjuntos: string[];
  avisos: string[];
}

const NOMBRES_PDF = { 1: "1 Valorización", 2: "2 Sustentos", 3: "3 Informe del supervisor" } as const;
const pdf = (n: PdfSeace["n"], titulo: string, partes: ParteSeace[]): PdfSeace => ({
  n,
  nombre: NOMBRES_PDF[n],
  titulo,
  partes,
});
/**
 * Leaves the opciones key out altogether when there are none, instead of setting it to undefined.
 */
const parte = (
  reporte: ParteSeace["reporte"],
  titulo: string,
  opciones?: ParteSeace["opciones"],
): ParteSeace => ({ reporte, titulo, ...(opciones && { opciones }) });

// ——— Qué valorización se presenta ———

const DOCUMENTO = {
  MGG: "de mayores gastos generales (MGG-01)",
  MCD: "de mayores costos directos (MCD-01)",
} as const;
/**
 * The type guards let the compiler narrow the type, so that DOCUMENTO[tipo] below accepts just the
 * two kinds that have an entry.
 */
const esMayor = (tipo: TipoValorizacion): tipo is "MGG" | "MCD" => tipo === "MGG" || tipo === "MCD";
const esModificacion = (tipo: TipoValorizacion): tipo is "AD" | "MM" => tipo === "AD" || tipo === "MM";

const SIN_VALORIZAR = ["Pendiente", "Falta", "Revisar", "Sin mayores gastos generales"];

/** El período de corte o, en los mayores gastos y costos, el de su documento. */
export function periodoDe(
  sesion: Lectura,
  r: ResultadoMotor,
  tipo: TipoValorizacion,
  doc: string,
  hoy: string,
): { per: number; mayor: ValorizacionMayor | null } {
  // Outside the greater costs, the period is that of the closing; without one, the configured
  // cut-off; without either, 1. A null mayor tells paqueteSeace that there is no such document
  // behind the valorization.
  if (!esMayor(tipo)) return { per: numero(r.cierre.periodo) ?? numero(r.config.corte) ?? 1, mayor: null };
  if (!doc) throw new ErrorUsuario(`Elija el documento ${DOCUMENTO[tipo]}.`);
  // Both codes go through clave, so they are compared in the same normalized form and not as
  // typed.
  const mayor = valorizacionesMayores(sesion, r, hoy).find(
    v => v.tipo === tipo && clave(v.cod) === clave(doc),
  );
  if (!mayor) throw new ErrorUsuario(`No existe el documento ${doc}.`);
  // The document may exist without having been valorized. After this check its period cannot be
  // null, which the return value relies on.
  if (mayor.numero === null || mayor.per === null)
    throw new ErrorUsuario(`${doc} no tiene una valorización: ${sinGravedad(mayor.est, SIN_VALORIZAR)}.`);
  return { per: mayor.per, mayor };
}

/**
 * With both fields null, the type has no block of its own to look for, as with OP or IL; that is
 * not a failure. A missing AD or MM valorization comes with its reason.
 */
interface Hallada {
  bloque: BloqueValorizacion | null;
  /** Por qué no la hay. */
  motivo: string | null;
}

/** La valorización propia de un adicional o de los mayores metrados. */
export function valorizacionDelTipo(
  sesion: Lectura,
  r: ResultadoMotor,
  tipo: TipoValorizacion,
  doc: string,
  per: number,
): Hallada {
  const sinBloque = (motivo: string | null): Hallada => ({ bloque: null, motivo });
  if (!esModificacion(tipo)) return sinBloque(null);
  // Periods count from 1 and the calendar from 0, so period 1 is row 0. A row whose subtotal is
  // null cannot be calculated yet, and this is reported before looking for blocks, so the user is
  // sent to complete the data.
  const fila = r.calendario[per - 1];
  if (fila && numero(fila.sub) === null)
    return sinBloque(
      `La valorización del período ${per} todavía no se puede calcular: complete lo que falta en Revisión.`,
    );
  const independientes = valorizacionesIndependientes(sesion, r);
  // In joint mode there is no separate block for any AD or MM, so the message sends the user to
  // the OP valorization.
  if (!independientes.activo)
    return sinBloque(
      `La obra valoriza los adicionales y los mayores metrados junto con la obra principal (Proyecto → Valorización de modificaciones): no hay una valorización ${tipo} propia; regístrelos en la valorización OP.`,
    );
  // The independent blocks belong to one period, and for another one the list stays empty. MM
  // ignores the document; AD without a document takes every additional, which the next check
  // settles.
  const candidatos =
    independientes.per === per
      ? independientes.bloques.filter(
          bloque => bloque.tipo === tipo && (tipo === "MM" || !doc || docDeBloque(bloque) === clave(doc)),
        )
      : [];
  // With a single additional in the period the document may be left blank and that one is used.
  // With two, such as AD-01 and AD-02, picking the first would present the wrong one unnoticed, so
  // the choice is asked for.
  if (tipo === "AD" && !doc && candidatos.length > 1)
    return sinBloque(
      `En el período ${per} se valorizan ${candidatos.length} adicionales (${candidatos.map(docDeBloque).join(", ")}): elija el documento del adicional.`,
    );
  if (candidatos[0]) return { bloque: candidatos[0], motivo: null };
  // With doc AD-9 the text reads "del adicional AD-9"; with an empty doc the inner expression adds
  // nothing and it reads "del adicional".
  const [que, partidas] =
    tipo === "AD"
      ? [`del adicional${doc && ` ${doc}`}`, "sus partidas"]
      : ["de mayores metrados", "las partidas con mayor metrado aprobado"];
  return sinBloque(
    `No hay valorización ${que} en el período ${per}: ${partidas} no tienen avance valorizado en el período (${independientes.cita}).`,
  );
}

// ——— El paquete ———

/** Cada valorización lleva el sustento de sus partidas. */
const sustentos = (bloque: string): ParteSeace[] => [
  parte("sustento_avances", "Planilla de metrados ejecutados", { bloque }),
  parte("calidad", "Controles de calidad del período", { bloque }),
  parte("panel_fotos", "Vistas fotográficas de las partidas ejecutadas", { bloque }),
];
/**
 * The block key limits the report to the items of that valorization; the main work uses the key
 * OP.
 */
const calculoReajustes = (bloque: string) => parte("reajuste", "Cálculo de reajustes", { bloque });
/**
 * This array is shared by every OP package, so whoever receives the parts must not modify them.
 */
const OBRA_PRINCIPAL: ParteSeace[] = [
  parte("valorizacion", "Resumen y planilla de la valorización", { bloque: "OP" }),
  calculoReajustes("OP"),
  parte("adelantos", "Cálculo de amortizaciones y deducciones"),
  parte("calendario", "Cronograma valorizado y curva S", { paraLaEntidad: true }),
  parte("penalidades", "Cálculo de penalidades", { delMes: true }),
];

/**
 * Builds the PDFs of the types that follow the month: the valorization, its supporting documents
 * and, if registered, the supervisor's report. The block decides both the titles and which items
 * the supporting documents cover.
 */
function delMes(
  tipo: "OP" | "AD" | "MM",
  doc: string,
  per: number,
  bloque: BloqueValorizacion | null,
  conInforme: boolean,
): PdfSeace[] {
  const nombre = NOMBRE_TIPO_VALORIZACION[tipo];
  // paqueteSeace has already thrown when AD or MM lacks a block, so the second condition mainly
  // lets the compiler treat bloque as present in the other branch.
  const valorizacion =
    tipo === "OP" || !bloque
      ? pdf(1, `Valorización ${per} · Obra principal`, OBRA_PRINCIPAL)
      : pdf(1, `Valorización ${nombreBloque(bloque)} · ${nombre} (período ${per})`, [
          parte("val_bloque", `Valorización ${nombreBloque(bloque)} · ${bloque.titulo}`, { tipo, doc }),
          calculoReajustes(bloque.clave),
        ]);
  const informe = parte("informe_supervisor", "Informe del supervisor o inspector sobre la valorización");
  return [
    valorizacion,
    pdf(2, `Valorización ${per} · sustentos`, sustentos(bloque?.clave ?? "OP")),
    ...(conInforme ? [pdf(3, `Valorización ${per} · informe del supervisor`, [informe])] : []),
  ];
}

/**
 * Greater general expenses carry a second PDF with their calculation and receipts; greater direct
 * costs go in a single PDF.
 */
const deMayores = ({ tipo, titulo }: ValorizacionMayor, doc: string): PdfSeace[] => [
  pdf(1, titulo, [parte("val_mayores", titulo, { doc })]),
  ...(tipo === "MGG"
    ? [
        pdf(2, `${titulo} · sustentos`, [
          parte("mgg", "Cálculo de los mayores gastos generales y comprobantes", { doc }),
        ]),
      ]
    : []),
];

/**
 * Validates the request, fixes the period, finds the block, chooses the PDFs and finally adds the
 * form and the checklist. The order matters: the block and the checklist need the period, and for
 * MGG and MCD the period comes from the document. alCerrar reaches only the form, and without it
 * the current result is used.
 */
export function paqueteSeace(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  tipo: string,
  documento = "",
  /** El resultado como era al cerrar el mes. */
  alCerrar = r,
): ExpedienteSeace {
  if (!esTipoValorizacion(tipo)) throw new ErrorUsuario(`Tipo de valorización desconocido: ${tipo}.`);
  // The document counts only for AD, MGG and MCD. If the caller sends AD-01 with type MM, it is
  // dropped here and does not reach the titles or the checklist.
  const doc = tipo === "AD" || esMayor(tipo) ? documento.trim() : "";
  const { proyecto } = leerProyecto(sesion);
  const soloPublico = motivoSoloPublico(proyecto, "seace");
  if (soloPublico) throw new ErrorUsuario(soloPublico);

  const { per, mayor } = periodoDe(sesion, r, tipo, doc, hoy);
  // The notice about the regime may come back empty; filtering it keeps a blank entry out of the
  // list.
  const avisos = [avisoSoloPublico(proyecto, "el expediente para el SEACE")].filter(Boolean);
  const conInforme = deCodigo(sesion.db.listado("sup_informe"), "per", per).length > 0;
  const { bloque, motivo } = valorizacionDelTipo(sesion, r, tipo, doc, per);
  // For OP, IL and the greater costs a null block is normal, so this check is limited to AD and
  // MM.
  if (esModificacion(tipo) && !bloque)
    throw new ErrorUsuario(motivo ?? `No hay valorización ${tipo} en el período ${per}.`);

  let pdfs: PdfSeace[];
  // mayor is set only for MGG and MCD, because periodoDe either finds the document or throws.
  if (mayor) pdfs = deMayores(mayor, doc);
  else if (tipo === "IL") {
    if (interesesDelPeriodo(sesion, per).length === 0) throw new ErrorUsuario(MSG_SIN_INTERESES(per));
    pdfs = [
      pdf(1, `Valorización de intereses legales · período ${per}`, [
        parte("val_intereses", "Cálculo de los intereses legales", { per }),
      ]),
    ];
  } else {
    // The cast holds by elimination: MGG and MCD left through mayor and IL through its own branch,
    // so OP, AD and MM remain.
    pdfs = delMes(tipo as "OP" | "AD" | "MM", doc, per, bloque, conInforme);
    if (!conInforme)
      avisos.push("No hay informe del supervisor registrado para el período: adjunte el suyo como PDF 3.");
    const usos = sesion.db.listado("galeria_uso");
    // Photos linked to the valorization of another period do not count. The lack of photos is just
    // a notice, since the PDF can still be made without them.
    if (!usos.some(uso => uso.documento === "valorizacion" && Number(uso.per) === per))
      avisos.push(
        "Ninguna foto está vinculada a la valorización: el PDF 2 sale sin vistas fotográficas. Vincúlelas en Galería de fotos.",
      );
  }

  const checklist = checklistPeriodo(sesion, per, tipo, esMayor(tipo) ? doc : "");
  // What the package already prints must not be asked of the user again: the supervisor's report
  // when PDF 3 exists, and the quality controls, which PDF 2 includes for OP, AD and MM.
  const yaIncluidos = [
    ...(pdfs.some(({ n }) => n === 3) ? ["Informe del supervisor"] : []),
    ...(mayor || tipo === "IL" ? [] : ["Controles de calidad del período"]),
  ];
  if (checklist.faltan.length > 0)
    avisos.push(
      `Falta${checklist.faltan.length > 1 ? "n" : ""} en el expediente: ${checklist.faltan.join("; ")}.`,
    );
  return {
    tipo,
    doc,
    per,
    titulo: `${NOMBRE_TIPO_VALORIZACION[tipo]}${doc && ` ${doc}`} · período ${per}`,
    pdfs,
    fotos: tipo === "OP",
    ficha: fichaSeace(
      sesion,
      r,
      { tipo, per, mayor, delMes: alCerrar },
      bloque ?? principalDe(sesion, r, tipo, per),
    ),
    adjuntos: checklist.docs
      .filter(({ origen, clave: suya }) => origen === "Adjunto" && !yaIncluidos.includes(suya))
      .map(d => `${d.doc}${d.obligatorio ? "" : " (si corresponde)"}${d.marcado ? " · marcado" : ""}`),
    avisos,
  };
}

/** La obra principal tiene su propio bloque solo cuando las modificaciones van por separado. */
function principalDe(sesion: Lectura, r: ResultadoMotor, tipo: TipoValorizacion, per: number) {
  // Returns null in joint mode, for types other than OP and for a period other than that of the
  // blocks. The form then receives no block to take its figures from.
  const independientes = valorizacionesIndependientes(sesion, r);
  if (tipo !== "OP" || !independientes.activo || independientes.per !== per) return null;
  return independientes.bloques.find(bloque => bloque.tipo === "OP") ?? null;
}

// ——— Los expedientes de un período ———

export interface ExpedienteDelPeriodo extends ChecklistExpediente {
  tipo: TipoValorizacion;
  doc: string;
  titulo: string;
  /** Por qué no hay una valorización de este tipo. */
  motivo?: string;
}

/**
 * Lists the files of a period with what each still lacks. Unlike paqueteSeace, a type without a
 * valorization does not throw: it stays in the list with its reason.
 */
export function expedientesDelPeriodo(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  per: number,
): ExpedienteDelPeriodo[] {
  const independientes = valorizacionesIndependientes(sesion, r);
  const bloques = independientes.per === per ? independientes.bloques : [];
  const adicionales = bloques.filter(({ tipo }) => tipo === "AD").map(docDeBloque);
  // Each additional with a block gets its own row. With none, one AD row with an empty document
  // remains, so the list can still say why there is no additional.
  const delMes: [TipoValorizacion, string][] = [
    ["OP", ""],
    ...(adicionales.length > 0 ? adicionales : [""]).map((doc): [TipoValorizacion, string] => ["AD", doc]),
    ["MM", ""],
    ["IL", ""],
  ];
  // Interest needs its own question, because valorizacionDelTipo gives a null reason for IL
  // whether or not there were late payments.
  const motivoDe = (tipo: TipoValorizacion, doc: string): string | null =>
    tipo === "IL"
      ? interesesDelPeriodo(sesion, per).length === 0
        ? MSG_SIN_INTERESES(per)
        : null
      : valorizacionDelTipo(sesion, r, tipo, doc, per).motivo;
  // The greater costs are added after the monthly types. Documents without a number, of another
  // period or marked regulariza are filtered out, so those that remain need no reason.
  return [
    ...delMes.map(([tipo, doc]) => {
      const titulo = `${tipo} · ${NOMBRE_TIPO_VALORIZACION[tipo]}${doc && ` (${doc})`}`;
      return conMotivo({ tipo, doc, titulo, ...checklistPeriodo(sesion, per, tipo) }, motivoDe(tipo, doc));
    }),
    ...valorizacionesMayores(sesion, r, hoy)
      .filter(v => v.numero !== null && v.per === per && !v.regulariza)
      .map(({ tipo, cod, titulo }) => ({
        tipo,
        doc: texto(cod),
        titulo: `${tipo} · ${titulo} (${texto(cod)})`,
        ...checklistPeriodo(sesion, per, tipo, texto(cod)),
      })),
  ];
}

/**
 * The reason goes at the head of faltan and forces listo to false, so a complete checklist cannot
 * make a valorization that does not exist look ready.
 */
const conMotivo = (expediente: ExpedienteDelPeriodo, motivo: string | null): ExpedienteDelPeriodo =>
  motivo === null
    ? expediente
    : { ...expediente, motivo, listo: false, faltan: [motivo, ...expediente.faltan] };
