// La carátula de la valorización: qué obra, contrato y período se cobra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { filasFicha } from "@marevia/shared/norma/regimen";
import { etiquetaIdFiscal, siglaColegiatura } from "@marevia/shared/texto/internacional";
import { fichaMoneda } from "@marevia/shared/texto/moneda";
import { montoContratado } from "../../../servicios/contrato/oferta";
import { filaSuspension } from "../../../servicios/contrato/suspension-nota";
import { type Lectura, numero, type Proyecto, texto } from "../../../servicios/filas";
import { firmas } from "../../firmas";
import { pares } from "../../lista";
import { n4 } from "../../pagina";
import { seccion } from "../../piezas";

/**
 * An empty value prints as a dash, so a field left blank in the project still keeps its place on
 * the cover.
 */
const o = (valor: unknown): string => texto(valor) || "—";
/**
 * The name falls back to a dash, while the bracketed part disappears entirely when `dato` has no
 * text: "Ana (123)", "Ana" or "— (123)".
 */
const entreParentesis = (nombre: unknown, dato: unknown): string =>
  o(nombre) + (texto(dato) && ` (${texto(dato)})`);

export function caratulaValorizacion(
  sesion: Lectura,
  r: ResultadoMotor,
  p: Proyecto,
  queReune: string,
): string {
  const { cierre, calendario, presupuesto, config } = r;
  const n = numero(cierre.periodo);
  // Periods count from 1 and the array from 0, so period 3 is `calendario[2]`. Without a number,
  // or with one outside the calendar, `periodo` is undefined and the later reads have to allow for
  // it.
  const periodo = n === null ? undefined : calendario[n - 1];
  const inicio = fechaPe(periodo?.ini);
  // The `periodo!` here is reached only with a non-empty start date; an empty `inicio` also sends
  // the "Período" row to its fallback, the month name or a dash.
  const fechas = inicio && `${inicio} al ${fechaPe(periodo!.fin)}`;
  // Un mes cerrado se imprime siempre con el contrato que tenía.
  const vigente = `vigente ${periodo?.estado === "Cerrado" ? "al cierre del período" : "a la fecha de impresión"}`;
  // The `||` turns a term of zero into a dash too, not just a missing one.
  const dias = (plazo: unknown) => String(numero(plazo) || "—");
  // The leading space travels with the date, so a contract without a date prints its number and
  // nothing after it.
  const fecha = texto(p.contrato_fecha) && ` del ${fechaPe(p.contrato_fecha)}`;
  const colegiatura = siglaColegiatura();
  const { regimen, sistema, modalidad } = p;
  const ficha = filasFicha(
    [
      ["Entidad", o(p.cliente)],
      ["Obra", texto(p.nombre)],
      ["CUI / código INFOBRAS", `${o(p.cui)} / ${o(p.infobras)}`],
      ["Contrato", o(p.contrato_num) + fecha],
      [`Contratista (${etiquetaIdFiscal()})`, entreParentesis(p.contratista, p.ruc)],
      [
        `Residente (${colegiatura}) / supervisor o inspector (${colegiatura})`,
        `${entreParentesis(p.resp, p.resp_cip)} / ${entreParentesis(p.sup, p.sup_cip)}`,
      ],
      ["Régimen · sistema · modalidad", [regimen, sistema, modalidad].map(texto).filter(Boolean).join(" · ")],
      ["Moneda", fichaMoneda(p)],
      [
        `Monto contratado / ${vigente} (con IGV)`,
        `${n4(montoContratado(sesion, r))} / ${n4(presupuesto.vigente.tot)}`,
      ],
      [
        `Entrega del terreno · inicio · término ${vigente}`,
        `${fechaPe(p.entrega_terreno) || "—"} · ${fechaPe(p.inicio)} · ${fechaPe(config.fin)}`,
      ],
      [`Plazo original / ${vigente}`, `${dias(p.plazo_orig)} / ${dias(p.plazo)} días calendario`],
      ...filaSuspension(sesion),
      ["Valorización", `N° ${n ?? "—"} · ${queReune}`],
      ["Período", fechas ? `del ${fechas} (${periodo!.mes})` : o(periodo?.mes)],
    ],
    p,
  );
  // Here `??` replaces just null, so a period number of 0 would still be printed as 0.
  return seccion(`Valorización N° ${n ?? "—"}`, pares(ficha) + firmas(p), "bloque");
}
