// El acta de constatación física e inventario de un contrato resuelto.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen, conCliente } from "@marevia/shared/norma/regimen";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import {
  inventarioValorizado,
  type ResumenInventario,
  resolucionDe,
} from "../../../servicios/cierre/constatacion";
import { type Lectura, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { type FirmaRol, firmaControl, firmasRoles } from "../../firmas";
import { columnas, lista, pares, total, vacia } from "../../lista";
import { esc } from "../../pagina";
import { celda, nota, seccion } from "../../piezas";

/**
 * The || turns an empty text into a dash, so a field without data still shows as a row in the act.
 */
const o = (valor: unknown): string => texto(valor) || "—";

/**
 * The quantity is tested before it is formatted, so a row without a numeric one shows a dash
 * instead of a figure.
 */
const INVENTARIO = columnas<ResumenInventario["filas"][number]>(
  ["Partida", f => f.cod],
  ["Descripción", f => f.desc],
  ["Und.", f => f.und],
  ["Metrado constatado", f => f.cant, cant => (typeof cant === "number" ? cifra(cant, 2, 4) : "—")],
  ["PU contractual", f => f.pu, f2],
  ["Monto", f => f.importe, f2],
  ["Observaciones", f => f.obs],
);

/**
 * The amount and the blank cell belong to the last two columns, Monto and Observaciones, in that
 * order. A change in the columns of INVENTARIO has to be matched here.
 */
const suma = (rotulo: string, importe: number) => total(rotulo, celda(f2(importe)), vacia());

export function pdfActaConstatacion(sesion: Lectura, r: ResultadoMotor): string {
  const { fecha, acta, imputable, participantes, comoMetradoFinal } = resolucionDe(sesion);
  // The date alone decides whether the act can be printed. Without it the user gets the message
  // and nothing is built; a missing act number, cause or list of participants only prints as a
  // dash.
  if (!fecha)
    throw new ErrorUsuario(
      "Registre la constatación física (fecha, acta y participantes) en «Constatación física e inventario».",
    );
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const { filas, partidas, otros, total: inventariado } = inventarioValorizado(sesion);
  // An empty date text removes the whole "del …" ending from the contract row, since && then
  // yields that same empty text.
  const firmado = fechaPe(proyecto.contrato_fecha);
  // The row for materials appears only when otros is not 0: with partidas 100 and otros 0 there
  // are two closing rows, with otros 20 there are three. The other two rows do not depend on the
  // amounts.
  const pie = [
    suma("Avance de obra constatado (partidas, costo directo)", partidas),
    ...(otros === 0 ? [] : [suma("Materiales, insumos y equipos inventariados", otros)]),
    suma("Total inventariado", inventariado),
  ];
  // The participants are escaped before they enter the pre-line paragraph, which keeps the line
  // breaks the user typed while showing any markup as plain text.
  return [
    pares([
      ["Obra", texto(proyecto.nombre)],
      ["Contrato", `${o(proyecto.contrato_num)}${firmado && ` del ${firmado}`}`],
      ["Entidad / cliente", o(proyecto.cliente)],
      ["Contratista / supervisor", `${o(proyecto.contratista)} / ${o(proyecto.sup)}`],
      ["Fecha de la constatación", fechaPe(fecha)],
      ["Acta N°", o(acta)],
      ["Causa de la resolución atribuible a", conCliente(o(imputable), proyecto)],
      ["Monto vigente con IGV", f2(r.presupuesto.vigente.tot)],
    ]),
    seccion("Participantes", `<p style="white-space:pre-line">${esc(o(participantes))}</p>`),
    seccion("Inventario valorizado", lista(INVENTARIO, [...filas, ...pie])),
    firmasRoles(firmantes(proyecto)),
    nota(notaActa(proyecto, comoMetradoFinal)),
  ].join("");
}

/**
 * A private contract has three signers. Any other regime has four, because the notary or justice
 * of the peace signs too, with the name left blank on the sheet.
 */
const firmantes = (proyecto: Proyecto): FirmaRol[] => [
  { nombre: texto(proyecto.contratista), rol: "Contratista (representante legal)" },
  firmaControl(proyecto, "Supervisor o inspector"),
  ...(claveRegimen(proyecto) === "Privado"
    ? [{ nombre: texto(proyecto.cliente), rol: "Cliente" }]
    : [
        { nombre: "", rol: "Notario o juez de paz" },
        { nombre: texto(proyecto.cliente), rol: "Entidad" },
      ]),
];

function notaActa(proyecto: Proyecto, comoMetradoFinal: boolean): string {
  const ante = cita(
    proyecto,
    "en presencia del supervisor y de un notario o juez de paz (RLGCP 123.4)",
    "las partes y el supervisor o inspector, en presencia de notario o juez de paz (RLCE 207.2)",
    "según el contrato",
  );
  // The full stop stays outside the conditional clause, so the sentence ends properly whether or
  // not the inventory serves as the final quantities.
  return `Constatación física e inventario ${ante}: culminado el acto, la obra queda bajo responsabilidad ${conCliente("de la entidad", proyecto)} y se procede a su liquidación${comoMetradoFinal ? ", que toma este inventario de las partidas como metrado final" : ""}.`;
}
