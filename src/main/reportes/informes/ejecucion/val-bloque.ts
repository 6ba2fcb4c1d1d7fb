// La valorización propia de un adicional o de los mayores metrados, para su expediente.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import { r2 } from "@marevia/shared/base/round";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { esTipoValorizacion } from "../../../servicios/ejecucion/expediente-documentos";
import { periodoDe, valorizacionDelTipo } from "../../../servicios/ejecucion/seace";
import { mesDeLaObra } from "../../../servicios/ejecucion/seace-ficha";
import { valorizacionesIndependientes } from "../../../servicios/ejecucion/valorizaciones-independientes";
import {
  type BloqueValorizacion,
  nombreBloque,
} from "../../../servicios/ejecucion/valorizaciones-independientes-tipos";
import { texto } from "../../../servicios/filas";
import type { CtxDelMes } from "../../contexto";
import { firmasObra } from "../../firmas";
import { CIFRA, CON_SIGNO, columnas, lista, TEXTO, total } from "../../lista";
import { esc } from "../../pagina";
import { conSigno, nota, num, seccion } from "../../piezas";

export function htmlValorizacionBloque({ sesion, resultado, hoy, proyecto, opciones }: CtxDelMes): string {
  const [tipo, doc] = [texto(opciones.tipo), texto(opciones.doc)];
  const r = resultado();
  if (!esTipoValorizacion(tipo)) throw new ErrorUsuario(`Tipo de valorización desconocido: ${tipo}.`);
  const { per } = periodoDe(sesion, r, tipo, doc, hoy);
  const { bloque, motivo } = valorizacionDelTipo(sesion, r, tipo, doc, per);
  if (!bloque) throw new ErrorUsuario(motivo ?? `No hay valorización ${tipo} en el período ${per}.`);

  const { cita, notaMm, consolidado } = valorizacionesIndependientes(sesion, r);
  const queLleva =
    tipo === "MM"
      ? notaMm
      : "sus partidas con su gasto general y su utilidad, y el reajuste con su fórmula (la propia o la del contrato).";
  return `<div class="sub">${esc(`Valorización ${nombreBloque(bloque)} · ${bloque.titulo} · período ${per} (${mesDeLaObra(sesion, per)})`)}</div>
${partidas(bloque)}${seccion(
  "Resumen",
  `${resumenBloque(bloque)}${nota(
    `Valorización independiente del período (${cita}): ${queLleva} Las amortizaciones, las deducciones de reajuste, la retención por atraso y la regularización van en la valorización de obra principal. El total del período (lo que se paga) es la suma de las valorizaciones del período: ${f2(consolidado.tot)}.`,
  )}${firmasObra(proyecto)}`,
  "bloque",
)}`;
}

const PARTIDAS = columnas<BloqueValorizacion["lineas"][number]>(
  ["Código", l => l.cod, TEXTO],
  ["Partida", l => l.desc, TEXTO],
  ["Cantidad del período", l => l.cant, CIFRA],
  ["Monto (costo directo)", l => l.monto, CON_SIGNO],
);

const partidas = ({ lineas, cd }: BloqueValorizacion): string =>
  lista(PARTIDAS, [...lineas, total("Costo directo", num(cd))]);

export function resumenBloque(bloque: BloqueValorizacion): string {
  const pen = bloque.pen ?? 0;
  const filas: [rotulo: string, monto: number, clase?: "tot" | "neto" | "si"][] = [
    ["Costo directo", bloque.cd],
    ["Gastos generales", bloque.gg],
    ["Utilidad", bloque.ut],
    ["Valorización (sin IGV)", bloque.v, "tot"],
    ["Reajuste", bloque.reaj, "si"],
    ["Deducciones de reajuste", 0 - bloque.deducciones, "si"],
    ["Amortizaciones", 0 - bloque.amortizaciones, "si"],
    ["Otros (regularización)", r2(bloque.otros + pen), "si"],
    ["Penalidad del período (antes del IGV)", 0 - pen, "si"],
    ["Subtotal", bloque.sub, "tot"],
    ["IGV", bloque.igv],
    ["Total", bloque.tot, "neto"],
  ];
  const html = filas
    .filter(([, monto, clase]) => clase !== "si" || Math.abs(monto) >= 0.005)
    .map(
      ([rotulo, monto, clase]) =>
        `<tr${clase && clase !== "si" ? ` class="${clase}"` : ""}><td>${esc(conImpuesto(rotulo))}</td>${conSigno(monto)}</tr>`,
    );
  return `<table class="resumen" style="width:60%"><tbody>${html.join("")}</tbody></table>`;
}
