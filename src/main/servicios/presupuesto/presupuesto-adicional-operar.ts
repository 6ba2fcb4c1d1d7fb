// Crear el presupuesto propio de un adicional, proponer su fórmula y aprobarlo.

import { copyPolinomicaToReajuste, LA_PROPUESTA } from "@marevia/engine/ops/polinomica";
import type { FilaSalida, ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { LISTAS } from "@marevia/shared/catalogo";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen } from "@marevia/shared/norma/regimen";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { ahoraLocalIso } from "@marevia/shared/texto/hora-local";
import type { PasoEdicion } from "../../db/ediciones";
import type { FilaParcial } from "../../db/filas/filas-db";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { clave, conContrato, type Lectura, numero, proyectoDe, type Registro, texto } from "../filas";
import { INDICES_MONOMIO } from "../indices/indices-codigos";
import { plural, sinGravedad } from "../item-control";
import { hecho, type Pedido, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { presupuestoPropio } from "./presupuesto-adicional-calculo";
import { dondeGastos, esDelAdicional, MIENTRAS_TANTO, soloPartidas } from "./presupuesto-adicional-estados";
import type { PresupuestoPropio } from "./presupuesto-adicional-tipos";
import { codigoDeTres } from "./subpresupuestos-division";
import {
  COD_SUBP,
  esSubpPropio,
  nombreDeAdicional,
  TIPO_SUBP_ADICIONAL,
  todosSubpresupuestos,
} from "./subpresupuestos-filas";

/** El primer código libre: AD-01, AD-02… */
export function siguiente(usados: ReadonlySet<string>, prefijo: string, desde = 1, ancho = 2): string {
  // n moves up only while the code is taken, so gaps are filled: with AD-01 and AD-03 in use it
  // stops at AD-02. The match is exact text, so the set must hold codes in the same form as the
  // prefix. The width is a minimum: number 100 gives AD-100.
  let n = desde;
  const codigo = () => prefijo + String(n).padStart(ancho, "0");
  while (usados.has(codigo())) n++;
  return codigo();
}

/** Una fórmula en la que agrupar los índices del adicional. F1 es siempre del expediente. */
function formulaLibre(sesion: Lectura, excepto?: string): string | null {
  // The row named by excepto is left out so that an additional does not block its own formula when
  // one is looked for again.
  const otros = todosSubpresupuestos(sesion).filter(
    fila => excepto === undefined || clave(fila.cod) !== clave(excepto),
  );
  // The contract's formula goes in whether or not a row names it, so it can never be handed out as
  // free.
  const usadas = new Set([FORMULA_CONTRATO, ...otros.map(fila => texto(fila.formula))]);
  // Null means the whole list is taken; both callers turn it into an ErrorUsuario.
  return LISTAS.formula.find(formula => !usadas.has(formula)) ?? null;
}

// ——— Crear ———

export function nuevoAdicional(sesion: ObraSesion, datos: Pedido): RespuestaConfirmable {
  // The checks all come before the single edit at the end, so a refused request leaves the data as
  // it was.
  const { db } = sesion;
  if (!conContrato(sesion))
    throw new ErrorUsuario(
      "El adicional de obra es una prestación del contrato: apruebe primero el presupuesto como contrato.",
    );
  const documentos = db.listado("modif_docs");
  // Codes cited in Modificaciones count as used even when no document row exists for them, so an
  // automatic number does not land on a document that is already referred to.
  const usados = new Set([
    ...documentos.map(fila => clave(fila.cod)),
    ...db.listado("modificaciones").map(fila => clave(fila.doc)),
  ]);
  // A document given in the request is kept as written; only a blank one gets the first gap.
  const doc = texto(datos.doc) || siguiente(usados, "AD-");
  const subps = todosSubpresupuestos(sesion);
  if (subps.some(fila => esSubpPropio(fila) && clave(fila.doc) === clave(doc)))
    throw new ErrorUsuario(`El adicional ${doc} ya tiene su presupuesto propio en Subpresupuestos.`);
  // The document may already be registered. Then its row is reused, provided its type is blank or
  // Adicional; tipo is also blank when there is no row at all.
  const registrado = documentos.find(fila => clave(fila.cod) === clave(doc));
  const tipo = texto(registrado?.tipo);
  if (tipo !== "" && tipo !== TIPO_SUBP_ADICIONAL)
    throw new ErrorUsuario(
      `El documento ${doc} es de tipo ${tipo}: el presupuesto propio es de un adicional.`,
    );
  // Approval later demands that nothing of this additional be in Contrato, so a document that
  // already has rows there could not complete the path opened here.
  if (db.listado("contrato").some(fila => esDelAdicional(fila, doc)))
    throw new ErrorUsuario(
      `El adicional ${doc} ya tiene partidas en Contrato (registradas con el PU escrito): su presupuesto se conserva así. Registre el nuevo adicional con otro documento.`,
    );

  const codigos = subps.map(fila => texto(fila.cod));
  // The floor of 1 reserves 001: with no subpresupuestos the new code is 002. Unlike document
  // numbers, gaps are not filled: 002 and 005 give 006. Codes that fail the pattern stay out of
  // the maximum.
  const mayor = Math.max(1, ...codigos.filter(cod => COD_SUBP.test(cod)).map(Number));
  const cod = texto(datos.cod) || codigoDeTres(mayor + 1);
  // The check covers both the typed and the generated code.
  if (!COD_SUBP.test(cod) || codigos.includes(cod))
    throw new ErrorUsuario(
      `El código ${cod} no es válido o ya existe: indique un código de tres dígitos libre.`,
    );
  const formula = formulaLibre(sesion);
  if (!formula)
    throw new ErrorUsuario(
      "Las ocho fórmulas (F1 a F8) ya están en uso: libere una en Subpresupuestos para el agrupamiento del adicional.",
    );

  // With an id the edit completes the existing row; with only cod it adds a new one.
  const documento = registrado ? { id: registrado.id } : { cod: doc };
  const desc = texto(datos.desc) || nombreDeAdicional(doc);
  // Both tables go in one edit, so a single undo removes document and subpresupuesto together. The
  // first list is empty when the document already has its type, which leaves that row untouched.
  sesion.editarVarias(`Subpresupuestos: presupuesto del adicional ${doc}`, [
    { tabla: "modif_docs", filas: tipo === "" ? [{ ...documento, tipo: TIPO_SUBP_ADICIONAL }] : [] },
    { tabla: "subpresupuestos", filas: [{ cod, desc, tipo: TIPO_SUBP_ADICIONAL, doc, formula }] },
  ]);
  return hecho(
    `Se creó el subpresupuesto ${cod} «Adicional ${doc}» (agrupamiento de su fórmula: ${formula}). Registre sus partidas en Partidas y APU con el subpresupuesto ${cod} (con su APU y su metrado), sus gastos generales fijos y variables en ${dondeGastos(cod, desc)} y la resolución, su fecha y el plazo del adicional en Documentos de modificación. Las cifras del contrato no cambian hasta que lo apruebe.`,
  );
}

/**
 * Shared gate for proposing the formula and approving. The optional chaining makes an unknown code
 * fail the same comparison as a deductivo, so callers receive a non-null additional.
 */
function adicionalElegido(sesion: ObraSesion, r: ResultadoMotor, cod: unknown): PresupuestoPropio {
  const propio = presupuestoPropio(sesion, r, cod);
  if (propio?.tipo !== TIPO_SUBP_ADICIONAL)
    throw new ErrorUsuario(
      "Elija en Subpresupuestos el presupuesto propio de un adicional (tipo Adicional, con su documento).",
    );
  return propio;
}

// ——— Fórmula propia ———

/** Los valores base que la fórmula del contrato ya tiene de cada IU. */
function basesDelContrato(monomios: readonly FilaObra[]) {
  // A blank formula marks the contract's own monomials; those of an additional carry its document
  // there and must not serve as a source.
  const suyos = monomios.filter(fila => texto(fila.formula) === "" && texto(fila.iu) !== "");
  // If two monomials share the representative IU, the later one stays in this map, whereas sueltos
  // keeps the first it meets.
  const representativo = new Map(suyos.map(fila => [clave(fila.iu), fila]));
  const sueltos = new Map<string, Registro>();
  // Each index slot of a monomial is indexed by its own IU, so a base can be found even where that
  // IU is only a secondary one. A monomial with iu 47 and iu2 39 (io2 118.2) yields an entry for
  // 39 with 118.2.
  for (const fila of suyos)
    for (const [i, { iu, io, dic25 }] of INDICES_MONOMIO.entries()) {
      const cod = clave(fila[iu]);
      const conValor = numero(fila[io]) !== null || numero(fila[dic25]) !== null;
      // A slot without any numeric base is skipped, which lets a later monomial supply the value
      // for that IU.
      if (cod === "" || !conValor || sueltos.has(cod)) continue;
      // iu25 belongs to the first slot only, so the others store null.
      sueltos.set(cod, { io: fila[io], iu_dic25: fila[dic25], iu25: i === 0 ? fila.iu25 : null });
    }
  return { representativo, sueltos };
}

/**
 * Works on a copy and fills blanks only; a base that came with the proposal is kept. The monomial
 * with the same representative IU is preferred, then the loose value of that IU.
 */
function completarBases(fila: FilaSalida, bases: ReturnType<typeof basesDelContrato>): FilaSalida {
  const completa: FilaSalida = { ...fila };
  const completar = (campo: string, ...valores: unknown[]) => {
    // Zero counts as a value here; only null, undefined and empty text are passed over.
    const valor = valores.find(v => v !== null && v !== undefined && v !== "");
    if (texto(completa[campo]) === "" && valor !== undefined) completa[campo] = valor as string | number;
  };
  const principal = bases.representativo.get(clave(fila.iu));
  for (const [i, { iu, io, dic25 }] of INDICES_MONOMIO.entries()) {
    const cod = clave(fila[iu]);
    if (cod === "") continue;
    const suelto = bases.sueltos.get(cod);
    // The same slot must hold the same IU. Two monomials may share the main IU and differ in the
    // second, and then the second base would belong to another index.
    const mismo = principal && clave(principal[iu]) === cod ? principal : undefined;
    completar(io, mismo?.[io], suelto?.io);
    completar(dic25, mismo?.[dic25], suelto?.iu_dic25);
    if (i === 0) completar("iu25", mismo?.iu25, suelto?.iu25);
  }
  return completa;
}

export function proponerFormulaAdicional(
  sesion: ObraSesion,
  r: ResultadoMotor,
  datos: Pedido,
): RespuestaConfirmable {
  const propio = adicionalElegido(sesion, r, datos.cod);
  const { doc, cod, id, input } = propio;
  if (propio.n === 0 || !input)
    throw new ErrorUsuario(`Registre primero las partidas del adicional ${doc} con su APU.`);
  // A blank formula or the contract's means there is no grouping of its own yet: a free one is
  // picked here and stored with the monomials below.
  const conClave = propio.formula !== "" && propio.formula !== FORMULA_CONTRATO;
  const formula = conClave ? propio.formula : formulaLibre(sesion, cod);
  if (!formula) throw new ErrorUsuario("Las ocho fórmulas (F1 a F8) ya están en uso.");

  // Without confirmation the engine refuses to overwrite existing data, and that refusal becomes
  // the question to the user. The confirmed request comes back through here with reemplazar set.
  const copia = copyPolinomicaToReajuste(input, {
    fecha: ahoraLocalIso(),
    usuario: "",
    reemplazar: datos.confirmado === true || datos.reemplazar === true,
  });
  if (!copia.ok) {
    if (copia.detalle === "Reajuste con datos")
      return porConfirmar(
        `El adicional ${doc} ya tiene su fórmula en Reajuste. ¿Reemplazar elemento, IU y coeficientes con la propuesta de sus insumos?\n\nEn los monomios cuyo IU cambia se borran el índice base y los índices de los períodos no cerrados; los de los períodos cerrados se conservan.`,
        sesion.db.listado("reajuste_monomio").filter(fila => fila.formula === doc),
      );
    // The replacement is a function so that its text goes in literally; in a plain string, a
    // dollar sign in the document code could be read as a replacement pattern.
    const motivo = copia.mensaje.replace(LA_PROPUESTA, () => `La propuesta de fórmula del adicional ${doc}`);
    throw new ErrorUsuario(
      `${motivo}. Revise el agrupamiento de su fórmula ${formula} en Polinómica (sin filas propias se usa el de F1).`,
    );
  }

  const bases = basesDelContrato(sesion.db.listado("reajuste_monomio"));
  // formula is set after the spread so that the document always wins; it is what keeps these rows
  // apart from the contract's.
  const monomios = (copia.upserts.reajuste_monomio ?? []).map(fila => ({
    ...completarBases(fila, bases),
    formula: doc,
  }));
  // New monomials and the removal of the indices the engine discards share one edit, so neither
  // can remain without the other after an undo.
  const pasos: PasoEdicion[] = [
    { tabla: "subpresupuestos", filas: conClave ? [] : [{ id, formula }] },
    { tabla: "reajuste_monomio", filas: monomios },
    { tabla: "reajuste_indice", borrar: copia.deletes.reajuste_indice ?? [] },
  ];
  sesion.editarVarias(`Subpresupuestos: fórmula del adicional ${doc}`, pasos);
  // Monomials with a blank or zero coefficient are written but not counted in the message.
  const n = monomios.filter(({ coef }: Registro) => (numero(coef) ?? 0) > 0).length;
  return hecho(
    `Se registró en Reajuste la fórmula propia del adicional ${doc} (${n} monomio${n === 1 ? "" : "s"}, agrupamiento ${formula}), con los insumos de sus partidas y su GG en el monomio del IPC. El índice base (Io) es el de la fecha del presupuesto base del contrato: se copió el del mismo IU de la fórmula del contrato; complete los que falten y los índices de cada período en Reajuste (fórmula «Adicional ${doc}»).`,
  );
}

// ——— Aprobar ———

export function aprobarAdicional(sesion: ObraSesion, r: ResultadoMotor, datos: Pedido): RespuestaConfirmable {
  const propio = adicionalElegido(sesion, r, datos.cod);
  const { doc, regimen, reg, cd, gg, ggPct, tot } = propio;
  const partidas = soloPartidas(propio.partidas);
  // Runs before the question as well as on the confirmed request, so nobody is asked to approve
  // what would be refused, and data changed in between is checked again. The non-null assertions
  // below depend on it.
  exigirAprobable(sesion, propio);
  const n = partidas.length;
  const fecha = texto(reg!.res_fecha).slice(0, 10);
  const tasa = porcentaje(ggPct, 4);
  if (datos.confirmado !== true)
    return porConfirmar(
      `Se aprueba el adicional ${doc} con su presupuesto propio: ${n} partida${plural(n)} nueva${plural(n)} pasa${n > 1 ? "n" : ""} a Contrato (origen Adicional, PU de su APU) y sus metrados a Modificaciones, con la fecha de la resolución (${fechaPe(fecha)}). CD ${f2(cd)} · GG ${f2(gg)} (${tasa} del CD) · utilidad ${f2(propio.ut)} · IGV ${f2(propio.igv)} · total ${f2(tot)}. ¿Aprobar?`,
    );

  // Only a private project freezes its own profit rate. Elsewhere ut_ad is null and ut_pct of the
  // subpresupuesto is not touched.
  const utilidad = claveRegimen(regimen) === "Privado" ? propio.utPct : null;
  const comunes = { doc, fecha, estado: "Aprobado" };
  // Rows are built one partida at a time so that the id callback can return that partida's id,
  // both for Contrato and for Modificaciones. The index i still runs over the whole list and
  // numbers the modifications: AD-01-1, AD-01-2.
  const comun = (tabla: string, fila: (partida: (typeof partidas)[number], i: number) => FilaParcial) =>
    partidas.flatMap((partida, i) => conIdComun(sesion, tabla, [fila(partida, i)], () => partida.id));
  // The four tables change in one edit and are undone together. The contract row enters with cbase
  // 0 because its quantity comes from Modificaciones. gg and ggPct are stored as approved values:
  // 70 over a direct cost of 200 is kept as 0.35.
  sesion.editarVarias(`Subpresupuestos: aprobar el adicional ${doc}`, [
    { tabla: "modif_docs", filas: [{ id: reg!.id, gg_monto: gg, estado: "Aprobado" }] },
    {
      tabla: "subpresupuestos",
      filas: [{ id: propio.id, gg_pct: ggPct, ...(utilidad === null ? {} : { ut_pct: utilidad }) }],
    },
    {
      tabla: "contrato",
      filas: comun("contrato", ({ item, cod, desc, und, pu }) => ({
        ...comunes,
        item,
        cod,
        desc,
        und,
        cbase: 0,
        pu,
        origen: "Adicional",
        gg_ad: ggPct,
        ut_ad: utilidad,
        subp: propio.cod,
        tipo_precio: "Pactado",
      })),
    },
    {
      tabla: "modificaciones",
      filas: comun("modificaciones", ({ cod, met }, i) => ({
        ...comunes,
        num: `${doc}-${i + 1}`.slice(0, 12),
        tipo: "Adicional",
        par: cod,
        // La suma de una planilla deja decimales binarios que se verían al editarla.
        cant: met === null ? null : roundHalfAwayFromZero(met, 6),
      })),
    },
  ]);
  return hecho(
    `Se aprobó el adicional ${doc}: ${n} partida${plural(n)} en Contrato y en Modificaciones con su PU, su metrado y su GG propio (${tasa} del CD). Registre el acta de precios pactados de cada partida nueva en Contrato y su programa en una versión del programa (Programa).`,
  );
}

/**
 * Throws at the first group that fails: contract, calculation version, rows already contracted,
 * pending items, totals. Pending items are gathered into one message so the user sees them
 * together.
 */
function exigirAprobable(sesion: ObraSesion, propio: PresupuestoPropio): void {
  const { doc, reg, estados, cd, gg, ggPct, tot } = propio;
  const exigir = (cumple: boolean, mensaje: string) => {
    if (!cumple) throw new ErrorUsuario(mensaje);
  };
  const proyecto = proyectoDe(sesion);
  exigir(conContrato(sesion), "Apruebe primero el presupuesto como contrato.");
  exigir(
    proyecto?.version_calculo === "2",
    `En la versión de cálculo 1 el adicional se valoriza con el GG y la fórmula del contrato. Migre la obra a la versión 2 (Proyecto) para aprobarlo con su presupuesto propio (${cita(propio.regimen, "RLGCP 196.1 y 209.2", "RLCE 205.9 y 38.3")}).`,
  );
  // A partly contracted additional is refused too, since only zero passes; the message then adds
  // how to register the rest by hand.
  const falta = propio.enContrato < soloPartidas(propio.partidas).length;
  exigir(
    propio.enContrato === 0,
    `El adicional ${doc} ya está en Contrato.${falta ? ` Registre ahí lo que falta, con origen Adicional y documento ${doc}, y su cantidad en Modificaciones.` : ""}`,
  );
  // Only states that begin with Revisar block the approval; an Aviso, such as the missing own
  // formula, does not.
  const faltan = estados
    .filter(estado => estado.startsWith("Revisar"))
    .map(estado => sinGravedad(estado).replace(MIENTRAS_TANTO, ""));
  // Put first because this date becomes the date of every contracted row. With no document row the
  // check is skipped here.
  if (reg && texto(reg.res_fecha) === "")
    faltan.unshift(
      "registre en Documentos de modificación (Modificaciones) su resolución y su fecha, que será la de sus partidas contratadas",
    );
  // A PU of zero is accepted, but a metrado of zero is not.
  if (soloPartidas(propio.partidas).some(({ pu, met }) => pu === null || pu < 0 || met === null || met <= 0))
    faltan.push("cada partida necesita su PU (APU) y un metrado mayor que cero");
  exigir(faltan.length === 0, `Antes de aprobar el adicional ${doc}: ${faltan.join("; ")}.`);
  // Overheads may be zero but not null, whereas the direct cost must be positive.
  exigir(
    cd !== null && cd > 0 && gg !== null && ggPct !== null && tot !== null,
    "El presupuesto del adicional no tiene costo directo o gastos generales.",
  );
}
