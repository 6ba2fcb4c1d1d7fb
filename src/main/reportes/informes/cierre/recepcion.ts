// El acta de recepción de la obra, o el pliego de sus observaciones, y el metrado final.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { sumaVisible } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { Fila } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { claveRegimen, conCliente, rotuloLista, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { cargoControl } from "@marevia/shared/texto/ficha-obra";
import { f2 } from "@marevia/shared/texto/formato-num";
import { type LineaMetradoFinal, metradoFinal } from "../../../servicios/cierre/metrado-final";
import { estadoRecepcion, hastaMora, type PlazosRecepcion } from "../../../servicios/cierre/recepcion";
import { type Lectura, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import type { Cuerpo } from "../../contexto";
import { firmaControl, firmasObra, firmasRoles } from "../../firmas";
import { columnas, lista, pares, siHay, total, vacia } from "../../lista";
import { celda, nota, seccion } from "../../piezas";

const o = (valor: unknown): string => texto(valor) || "—";
const fecha = (valor: unknown): string => fechaPe(valor) || "—";

// ——— El acta ———

const observaciones = (proyecto: Proyecto) =>
  columnas<Readonly<Fila<"recepcion_obs">>>(
    ["N°", f => f.num],
    ["Partida", f => f.par],
    ["Descripción", f => f.descripcion],
    ["Estado", f => rotuloLista(f.estado, proyecto)],
    [conCliente("Costo (si la subsana la entidad)", proyecto), f => f.costo, f2],
  );

export function pdfActaRecepcion(sesion: Lectura, r: ResultadoMotor): Cuerpo {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const e = estadoRecepcion(sesion, r);
  const { fila } = e;
  if (!fila) throw new ErrorUsuario("Registre la recepción (solicitud, certificado, comité y verificación).");
  const conPliego = fila.resultado === "Pliego de observaciones" && !fila.f_recepcion;
  const titulo = conPliego ? "Pliego de observaciones" : "Acta de recepción de obra";
  const cuerpo = [
    pares([
      ["Obra", texto(proyecto.nombre)],
      ["Contrato", o(proyecto.contrato_num)],
      ["Entidad / cliente", o(proyecto.cliente)],
      ["Contratista", o(proyecto.contratista)],
      [cargoControl(proyecto, "Supervisor o inspector"), o(proyecto.sup)],
      ["Monto vigente con IGV", f2(r.presupuesto.vigente.tot)],
      ["Culminación", fecha(proyecto.fecha_culminacion)],
      ...tramite(fila),
      conPliego
        ? ["Plazo de subsanación", plazoSubsanacion(e)]
        : ["Fecha de recepción", fecha(fila.f_recepcion)],
      ...mora(e),
      ...(fila.parcial === "Sí" ? [["Recepción parcial", o(fila.componente)] as const] : []),
    ]),
    siHay(sesion.db.listado("recepcion_obs"), filas =>
      seccion("Observaciones", lista(observaciones(proyecto), filas)),
    ),
    firmasRoles([
      { nombre: texto(proyecto.contratista), rol: "Contratista (representante legal)" },
      firmaControl(proyecto, "Supervisor o inspector"),
      e.privado
        ? { nombre: texto(proyecto.cliente), rol: "Cliente" }
        : { nombre: texto(fila.comite), rol: "Comité de recepción" },
    ]),
    nota(notaActa(proyecto)),
  ].join("");
  return { cuerpo, titulo: e.privado ? "Acta de conformidad de la obra" : titulo };
}

type Par = readonly [rotulo: string, valor: string];

function tramite(fila: NonNullable<PlazosRecepcion["fila"]>): Par[] {
  const asiento = texto(fila.asiento_sol);
  const designado = fechaPe(fila.f_comite);
  return [
    ["Solicitud (asiento)", `${fecha(fila.f_solicitud)}${asiento && ` · asiento N° ${asiento}`}`],
    [
      "Certificado de conformidad técnica",
      `${fecha(fila.f_certificado)} ${texto(fila.doc_certificado)}`.trim(),
    ],
    ["Comité de recepción", `${o(fila.comite)}${designado && ` (designado el ${designado})`}`],
    ["Verificación", fecha(fila.f_verificacion)],
  ];
}

const plazoSubsanacion = ({ plazoSub, limSubsanacion, criterioSub }: PlazosRecepcion): string =>
  `${plazoSub ?? "—"} días (hasta el ${fecha(limSubsanacion)}${criterioSub && `; el décimo del plazo ${criterioSub}`})`;

function mora(e: PlazosRecepcion): Par[] {
  const { limSubsanacion, moraProvisional, corteMora, diasMoraSub, recepcion } = e;
  if (!limSubsanacion) return [];
  if (moraProvisional && recepcion)
    return [["Mora en la subsanación", `${diasMoraSub} días · ${hastaMora(e)}`]];
  return moraProvisional
    ? [[`Mora provisional al ${fechaPe(corteMora)}`, `${diasMoraSub} días · pendiente de subsanación`]]
    : [["Mora en la subsanación", `${diasMoraSub} días`]];
}

function notaActa(proyecto: Proyecto): string {
  switch (claveRegimen(proyecto)) {
    case "Privado":
      return `${rotuloNoPublico(proyecto)}: acta de conformidad según el contrato; desde la aceptación corren los 5 años de responsabilidad (Código Civil art. 1784).`;
    case "Ley 30225":
      return "RLCE 208: el comité recibe la obra o formula el pliego de observaciones; la subsanación es en el menor entre 1/10 del plazo vigente y 45 días, desde la suscripción del acta o pliego.";
    default:
      return "RLGCP 212: el comité recibe la obra o formula el pliego de observaciones; la subsanación es en el menor entre 1/10 del plazo vigente y 40 días.";
  }
}

// ——— El metrado final ———

export const NOTA_METRADO_FINAL =
  "Metrado final o de post construcción (práctica habitual): alimenta la liquidación. Las diferencias con lo valorizado se sustentan con la planilla de post construcción.";

const METRADO = columnas<LineaMetradoFinal>(
  ["Partida", f => f.cod],
  ["Descripción", f => f.desc],
  ["Und.", f => f.und],
  ["PU", f => f.pu, f2],
  ["Metrado vigente", f => f.vigente, f2],
  ["Valorizado acumulado", f => f.valorizado, f2],
  ["Metrado final", f => f.final, f2],
  ["Diferencia", f => f.dif, f2],
  ["Monto de la diferencia", f => f.monto, f2],
  ["Sustento", f => f.sust],
);

export function pdfMetradoFinal(sesion: Lectura, r: ResultadoMotor): string {
  const filas = metradoFinal(sesion, r);
  const diferencia = sumaVisible(filas.map(({ monto }) => monto ?? 0));
  const pie = total("Diferencia total a costo directo", celda(f2(diferencia)), vacia());
  return (
    lista(METRADO, [...filas, pie], { clase: "compacta" }) +
    nota(NOTA_METRADO_FINAL) +
    firmasObra(proyectoDe(sesion))
  );
}
