// Qué obra es, cuánto vale y en qué plazo.

import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { conCliente, filasFicha } from "@marevia/shared/norma/regimen";
import { cargoControl, lugarDeObra } from "@marevia/shared/texto/ficha-obra";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { montoContratado } from "../../../servicios/contrato/oferta";
import { filaSuspension } from "../../../servicios/contrato/suspension-nota";
import { numero } from "../../../servicios/filas";
import { type BloqueInforme, dinero, type Par } from "../bloques";
import { type Contexto, rotuloPeriodo, textoCerrado } from "../contexto";

/**
 * The order of this list is the printed order, both on the cover and in the general data. The as
 * const keeps the field names as literals, from which Campo is derived.
 */
const FICHA = [
  ["Obra", "nombre"],
  ["Código", "codigo"],
  ["Entidad", "cliente"],
  ["Contratista", "contratista"],
  ["Ubicación", "ubic"],
  ["Residente de obra", "resp"],
  ["Supervisor / inspector", "sup"],
  ["Sistema de contratación", "sistema"],
  ["Régimen", "regimen"],
  ["N° del contrato", "contrato_num"],
  ["Modalidad de ejecución", "modalidad"],
  ["CUI", "cui"],
  ["Código INFOBRAS", "infobras"],
  ["Fuente de financiamiento", "fuente_fin"],
] as const;

/**
 * Taken from the list itself, so a field added to FICHA becomes selectable without a second
 * declaration.
 */
type Campo = (typeof FICHA)[number][1];

/**
 * Without cuales every field is listed; with it, only those in the set. Two fields are special:
 * the label of "sup" comes from cargoControl, and the value of "ubic" from lugarDeObra instead of
 * the plain field. An empty value is shown as a dash, so the row remains.
 */
export const fichaDeObra = ({ proyecto, txt }: Contexto, cuales?: ReadonlySet<Campo>): Par[] =>
  FICHA.filter(([, campo]) => cuales?.has(campo) ?? true).map(([rotulo, campo]) => [
    campo === "sup" ? cargoControl(proyecto) : conCliente(rotulo, proyecto),
    (campo === "ubic" ? lugarDeObra(proyecto) : txt(campo)) || "—",
  ]);

/**
 * Only null becomes a dash; a term of 0 is printed as "0 días calendario".
 */
export const enDias = (dias: number | null): string => (dias === null ? "—" : `${dias} días calendario`);

function plazoVigente({ num }: Contexto): string {
  const [original, vigente] = [num("plazo_orig"), num("plazo")];
  // If either term is unknown there is no extension to state. With 120 original and 150 current
  // days, the text is "150 días calendario (ampliación: 30 días)".
  const ampliado = original === null || vigente === null ? 0 : vigente - original;
  return `${enDias(vigente)}${ampliado === 0 ? "" : ` (ampliación: ${ampliado} días)`}`;
}

/** El término y las suspensiones que lo corren. */
export const filasTermino = ({ contractual, r }: Contexto): Par[] => [
  ["Fecha de término vigente", fechaPe(r.config.fin) || "—"],
  ...filaSuspension(contractual),
];

export function datosGenerales(c: Contexto): BloqueInforme[] {
  const { proyecto, num, r, simbolo, periodo, cerrado, contractual } = c;
  // The order here is the order on the page. A closed period describes itself through
  // textoCerrado, while an open one shows its calendar state, or a dash when it has none.
  const filas: Par[] = [
    ...fichaDeObra(c),
    [
      conImpuesto("Monto del contrato original (con IGV)"),
      dinero(simbolo, numero(montoContratado(contractual, r))),
    ],
    [conImpuesto("Monto del contrato vigente (con IGV)"), dinero(simbolo, numero(r.presupuesto.vigente.tot))],
    ["Fecha de inicio del plazo", fechaPe(proyecto.inicio) || "—"],
    ["Plazo original", enDias(num("plazo_orig"))],
    ["Plazo vigente", plazoVigente(c)],
    ...filasTermino(c),
    ["Período informado", rotuloPeriodo(c)],
    ["Estado del período", cerrado ? textoCerrado(c) : periodo?.estado || "—"],
  ];
  return [{ tipo: "pares", filas: filasFicha(filas, proyecto) }];
}
