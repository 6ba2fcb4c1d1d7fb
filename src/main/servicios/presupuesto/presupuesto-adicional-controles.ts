// Lo observado en los presupuestos propios, también en los adicionales de versiones anteriores.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import type { ObraSesion } from "../../db/sesion";
import { incidenciaModificaciones } from "../contrato/incidencia";
import { docDeFila } from "../contrato/incidencia-documentos";
import { clave, deCodigo, proyectoDe, texto } from "../filas";
import { type ItemControl, informar, revisar, sinGravedad } from "../item-control";
import { presupuestoPropio } from "./presupuesto-adicional-calculo";
import { listaDePrecios, recursosPactadosSinDeflactar } from "./presupuesto-adicional-precios";
import { subpresupuestosPropios, TIPO_SUBP_ADICIONAL, TIPO_SUBP_DV } from "./subpresupuestos-filas";

/** Un adicional cuyas partidas se escribieron en Contrato con su precio, sin presupuesto propio. */
export interface AdicionalHeredado {
  doc: string;
  cd: number | null;
  total: number | null;
  partidas: number;
  texto: string;
}

/**
 * Both the detection of inherited adicionales and the check of their prices use this condition, so
 * they look at the same Contrato rows. A row without a document is left out because it could not
 * be tied to any adicional.
 */
const conPrecioEscrito = (fila: FilaObra): boolean => fila.origen === "Adicional" && texto(fila.doc) !== "";

/**
 * Takes the documents named by the Contrato rows and removes those that already have an adicional
 * subpresupuesto. Comparisons go through clave on both sides, so a document must be normalised the
 * same way wherever it is looked up.
 */
export function adicionalesHeredados(sesion: ObraSesion, r: ResultadoMotor): AdicionalHeredado[] {
  const propios = subpresupuestosPropios(sesion).filter(fila => fila.tipo === TIPO_SUBP_ADICIONAL);
  const conPresupuesto = new Set(propios.map(fila => clave(fila.doc)));
  const contratados = sesion.db.listado("contrato").filter(conPrecioEscrito);
  const heredados = new Set(contratados.map(fila => clave(fila.doc)).filter(doc => !conPresupuesto.has(doc)));
  // Avoids computing the incidence of the modifications when there is nothing inherited.
  if (heredados.size === 0) return [];
  const modificaciones = sesion.db.listado("modificaciones");
  // The incidence has the final say: a document mentioned in Contrato is dropped if it is not
  // listed there as an Adicional or if it is annulled.
  return incidenciaModificaciones(sesion, r)
    .docs.filter(d => d.tipo === "Adicional" && d.estado !== "Anulado" && heredados.has(clave(d.doc)))
    .map(({ doc, cd, total }) => ({
      doc,
      cd,
      total,
      partidas: modificaciones.filter(fila => clave(docDeFila(fila)) === clave(doc)).length,
      texto: `${doc}: adicional heredado (migración): sus partidas tienen el PU escrito en Contrato, sin APU ni desagregado de gastos generales propio; conserva sus valores`,
    }));
}

export function controlesPresupuestosPropios(sesion: ObraSesion, r: ResultadoMotor): ItemControl[] {
  const propios = subpresupuestosPropios(sesion).flatMap(subp => {
    // The result cannot be null here: the code comes from the same list that presupuestoPropio
    // searches.
    const { tipo, doc, cod, estados } = presupuestoPropio(sesion, r, subp.cod)!;
    const clase = tipo === TIPO_SUBP_DV ? "deductivo vinculado" : "adicional";
    return estados.map(estado => {
      // The severity travels as the prefix of the text: "Revisar" becomes a control to review, and
      // anything else is informative. sinGravedad then processes the text, as the control already
      // carries that severity.
      const anotar = estado.startsWith("Revisar") ? revisar : informar;
      const frase = `Presupuesto del ${clase} ${doc} (subpresupuesto ${cod}): ${sinGravedad(estado)}`;
      return anotar(frase, doc, "OK", "Subpresupuestos");
    });
  });
  // Being inherited is only informative; its undeflated prices, if any, add a control to review
  // right after it.
  const heredados = adicionalesHeredados(sesion, r).flatMap(({ doc, texto: frase }) => [
    informar(frase, doc, "—", "Modificaciones"),
    ...sinDeflactar(sesion, doc),
  ]);
  return [...propios, ...heredados];
}

/**
 * Gives one control per document, however many prices are involved, or an empty list that
 * disappears when spread by the caller.
 */
function sinDeflactar(sesion: ObraSesion, doc: string): ItemControl[] {
  const suyas = deCodigo(sesion.db.listado("contrato"), "doc", doc).filter(conPrecioEscrito);
  const precios = recursosPactadosSinDeflactar(sesion, new Set(suyas.map(fila => clave(fila.cod))));
  if (precios.length === 0) return [];
  const base = fechaPe(proyectoDe(sesion)?.fecha_ppto);
  return [
    revisar(
      `Presupuesto del adicional ${doc}: precios pactados con fecha posterior al presupuesto base (${base}) sin deflactar en ${listaDePrecios(precios)} (Opiniones OSCE 087-2019/DTN y 007-2024/DTN; D.S. 011-79-VC, art. 2)`,
      doc,
      "Deflactado a fecha base",
      "Contrato",
    ),
  ];
}
