// Lo que se advierte de las garantías del contrato.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { RET_MODO_GARANTIA } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { conContrato, type Lectura, type Proyecto, proyectoDe } from "../filas";
import { type ItemControl, informar, revisar, sinGravedad } from "../item-control";
import { estadoGarantias, fielCumplimientoVigente } from "./garantias";
import { aumentosGarantia } from "./garantias-aumentos";
import { conAviso } from "./observar";
import { retencionProcede, retieneGarantia } from "./retencion-garantia";

/**
 * Findings on guarantees already on file come first, then the increases still to be covered; with
 * nothing to report the result is an empty list.
 */
export const controlesGarantias = (sesion: Lectura, r: ResultadoMotor, hoy: string): ItemControl[] => [
  ...registradas(sesion, r, hoy),
  ...porAumentar(sesion, r, hoy),
];

/**
 * Turns the est text of each guarantee into control items by its wording: one starting with
 * «Revisar» becomes a revisar item, one that conAviso accepts becomes an informar item. Changing
 * those prefixes in estadoGarantias would silence these controls. Rows marked sumaInsuficiente are
 * left out of the first group.
 */
function registradas(sesion: Lectura, r: ResultadoMotor, hoy: string): ItemControl[] {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const estados = estadoGarantias(sesion, r, hoy);
  const nombre = ({ tipo, numero }: (typeof estados)[number]) =>
    ["Garantía", tipo, numero].filter(Boolean).join(" ");
  const items = [
    ...estados
      .filter(({ est, sumaInsuficiente }) => est.startsWith("Revisar") && !sumaInsuficiente)
      .map(g => revisar(`${nombre(g)}: ${sinGravedad(g.est)}`, g.numero, "OK", "Garantías")),
    ...estados
      .filter(({ est }) => conAviso(est))
      .map(g => informar(`${nombre(g)}: ${sinGravedad(g.est)}`, g.dias, "> 15 días", "Garantías")),
  ];
  // The checks below apply to public contracts; a private one keeps just the items read from its
  // own rows.
  if (!esPublico(proyecto)) return items;

  const fiel = estados.filter(({ tipo }) => tipo === "Fiel cumplimiento");
  // An expired guarantee still counts as registered here, because its own row already says
  // «Revisar: vencida»; a returned or executed one does not count.
  const registrada = fiel.some(({ estado }) => estado !== "Devuelta" && estado !== "Ejecutada");
  if (conContrato(sesion) && !registrada && !fielCumplimientoVigente(sesion, r, hoy).porRetencion)
    items.push(
      informar(
        "No hay registrada una garantía de fiel cumplimiento (10 % del contrato original; carta fianza, póliza de caución, fideicomiso o retención para MYPE)",
        "Sin garantía",
        "Registrada",
        "Garantías",
      ),
    );
  // La retención que calcula la versión 2 se examina con sus propios controles.
  const examinada = retieneGarantia(proyecto) && proyecto.version_calculo === "2";
  const { procede, obs } = retencionProcede(proyecto, r);
  // When version 2 computes the retention as a guarantee, this item is skipped so that the same
  // point is not raised twice.
  if (fiel.some(({ forma }) => forma === "Retención") && !examinada && !procede)
    items.push(
      revisar(
        `Garantía de fiel cumplimiento por retención: ${obs.join("; ")}. Si no corresponde, el contratista entrega una carta fianza, una póliza de caución o un fideicomiso`,
        obs.length,
        "0",
        "Proyecto",
      ),
    );
  return items;
}

/**
 * Dates are ISO text, so > orders them by day. With hoy 2026-05-10, a limit of 2026-04-17 gives a
 * revisar item and one of 2026-05-18 an informar item; on the limit day itself it is still
 * informar.
 */
function porAumentar(sesion: Lectura, r: ResultadoMotor, hoy: string): ItemControl[] {
  const simbolo = simboloMoneda(proyectoDe(sesion));
  return aumentosGarantia(sesion, r, hoy)
    .filter(({ cumplido }) => !cumplido)
    .map(a =>
      (hoy > a.limite ? revisar : informar)(
        `${a.doc} (${a.tipo.toLowerCase()} aprobado el ${fechaPe(a.fecha)}) aumenta el contrato en ${simbolo} ${f2(a.aumento)}: aumente la garantía de fiel cumplimiento en ${simbolo} ${f2(a.garantia)} (10 % del aumento) dentro de ${a.dias} días hábiles: hasta el ${fechaPe(a.limite)} (${a.cita}); es requisito para el pago`,
        a.garantia,
        `Garantía de ${simbolo} ${f2(a.exigido)}`,
        "Garantías",
      ),
    );
}

/**
 * The rate matters when the retention serves as guarantee, shown either by a row with forma
 * «Retención», whatever its estado, or by ret_modo. ret is a fraction: 0.05 is reported as 5.00 %,
 * and 0.1 passes. A ret that is not a number gives no item.
 */
export function controlTasaRetencion({ db }: Lectura, proyecto: Proyecto): ItemControl[] {
  const { ret, ret_modo } = proyecto;
  const porRetencion = db
    .listado("garantias")
    .some(({ tipo, forma }) => tipo === "Fiel cumplimiento" && forma === "Retención");
  const comoGarantia = porRetencion || ret_modo === RET_MODO_GARANTIA;
  if (!esPublico(proyecto) || !comoGarantia || typeof ret !== "number" || ret === 0.1) return [];
  return [
    revisar(
      `La retención como garantía de fiel cumplimiento es el 10 % del contrato original; Proyecto tiene ${f2(ret * 100)} %`,
      ret,
      "10 %",
      "Proyecto",
    ),
  ];
}
