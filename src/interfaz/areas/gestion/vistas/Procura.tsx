// Del pedido al almacén, y qué oferta conviene.
import { porId } from "@marevia/shared/gestion/modelo";
import { porOrdenar } from "@marevia/shared/gestion/modelo-almacen";
import { rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { useEffect, useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { Insignia } from "../../../kit/Insignia";
import { Progreso } from "../../../kit/Progreso";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { fechaCorta, formatoMoneda, formatoNumero, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { useRecordado } from "../../../nucleo/recordado";
import { embudoProcura } from "../calculo/procura";
import type { PropsGestion } from "../gestion";
import { numeroGestion, precioGestion, unirSi } from "../rotulos";
import { hoyDe } from "./fecha-base";
import { Ficha, Parte, Tarjetas } from "./piezas";

/**
 * Follows purchasing from the site request to the warehouse and compares the offers received for
 * one requirement. The first component condenses the document into four stages, each a card that
 * leads to its tab, with a warning when something is held up. The second picks a requirement,
 * ranks its offers by price and opens the purchase order form from the chosen one. Both read the
 * same `gestion`, and only the requirement being compared is remembered between uses.
 */
export function EmbudoProcura({ gestion }: PropsGestion) {
  const { g, moneda, pestana, irATab } = gestion;
  const hoy = hoyDe(gestion);
  const e = useMemo(() => embudoProcura(g, hoy), [g, hoy]);
  // A count of zero turns its phrase into false, so it adds no text, and the badge is drawn only
  // if some phrase remains.
  const atencion = unirSi(
    e.sinCotizar > 0 && `${textoConteo(e.sinCotizar, "req. aprobado", "req. aprobados")} sin cotizar`,
    e.vencidas > 0 && `${e.vencidas} OC con entrega vencida`,
  );
  // Each stage carries the key of the tab it opens. Only the first and the last can raise an
  // alert, under the same conditions as the two phrases of the warning. In the last stage complete
  // orders are measured against approved ones, not against all orders.
  const etapas = [
    {
      pestana: "requerimientos",
      etq: "1. Requerimientos",
      principal: textoConteo(e.pedidos, "pedido", "pedidos"),
      sub: `${textoConteo(e.aprobados, "aprobado", "aprobados")} · ${e.sinCotizar} sin cotizar`,
      pct: e.pctAprobados,
      alerta: e.sinCotizar > 0,
    },
    {
      pestana: "cotizaciones",
      etq: "2. Cotizaciones",
      principal: textoConteo(e.ofertas, "oferta", "ofertas"),
      sub: `Cobertura: ${e.cobertura} % de requerimientos`,
      pct: e.cobertura,
    },
    {
      pestana: "compras",
      etq: "3. Órdenes de compra",
      principal: formatoMoneda(e.ordenado, moneda),
      sub: `${e.ordenesAprobadas} de ${textoConteo(e.ordenes, "aprobada", "aprobadas")} (sin IGV)`,
      pct: e.pctOrdenes,
    },
    {
      pestana: "movimientos",
      etq: "4. Ingreso a almacén",
      principal: `${e.pctRecibido} % recibido`,
      sub: `${e.completas}/${textoConteo(e.ordenesAprobadas, "OC completa", "OC completas")} · ${e.enTransito} en tránsito`,
      pct: e.pctRecibido,
      alerta: e.vencidas > 0,
    },
  ];
  // `principal` and `pct` are taken out and merged into `valor`, text above bar; the remaining
  // fields of the stage pass to the card unchanged.
  return (
    <Parte
      titulo="Flujo de atención: pedido de campo → cotización → orden → almacén"
      extra={atencion && <Insignia texto={`Atención: ${atencion}`} clase="est-err" />}
    >
      <Tarjetas
        actual={pestana}
        irATab={irATab}
        tarjetas={etapas.map(({ principal, pct, ...etapa }) => ({
          ...etapa,
          valor: (
            <>
              {principal}
              <Progreso rotulo={etapa.etq} valor={pct} />
            </>
          ),
        }))}
      />
    </Parte>
  );
}

/**
 * Compares the offers for one requirement. The selection moves by itself when the record just
 * saved is a quotation, and otherwise follows the selector.
 */
export function ComparaCotizaciones({ gestion }: PropsGestion) {
  const { g, reciente, permite, abrirFormulario } = gestion;
  const [elegido, elegir] = useRecordado("comparativo", "");
  // Quien acaba de cotizar viene a comparar eso, y quien lo ordena o lo recibe sigue en ello.
  const nuevo = porId(g.cotizaciones).get(reciente)?.requerimiento;
  // Runs when the detected requirement changes, not on every render, so a later choice in the
  // selector is not overwritten. Without a recent quotation `nuevo` is undefined and the
  // remembered choice stays.
  useEffect(() => {
    if (nuevo) elegir(nuevo);
  }, [nuevo, elegir]);
  // A remembered id that is empty or no longer exists falls back to the first requirement, so the
  // result is undefined only when there are none; the next check covers that case.
  const requerimiento = porId(g.requerimientos).get(elegido) ?? g.requerimientos[0];
  if (!requerimiento) {
    return (
      <p className="ges-sin-filas">
        Registre requerimientos y cotizaciones para comparar precio y fecha de entrega.
      </p>
    );
  }
  const { id, cantidad, hasta } = requerimiento;
  // This is either false or a pair of button properties. Spreading false adds nothing, and it is
  // spread after the permission, so once nothing is left to order the button is disabled with this
  // reason even for those who may buy.
  const ordenado = porOrdenar(g, requerimiento) === 0 && {
    disabled: true,
    title: "Todo lo que se pidió ya tiene orden.",
  };
  // `filter` returns a new array, so sorting does not reorder the document's quotations. Prices 0,
  // 12 and 9 end up as 9, 12 and 0.
  const ofertas = g.cotizaciones
    .filter(oferta => oferta.requerimiento === id)
    // La que aún no tiene precio no le gana a ninguna.
    .sort((a, b) => (a.precio || Number.MAX_VALUE) - (b.precio || Number.MAX_VALUE));
  // Being first is not enough to be labelled the lowest price: the price must also be above zero,
  // so when no offer has one, none gets the label. An offer due on the very day required counts as
  // within the deadline, since only a later date is flagged. The total multiplies the unit price
  // by the full quantity requested, not by what remains to be ordered.
  return (
    <>
      <div className="banda">
        <SelectorCabecera
          rotulo="Requerimiento"
          valor={id}
          opciones={g.requerimientos.map(r => [
            r.id,
            unirPuntos(
              porId(g.materiales).get(r.material)?.nombre,
              numeroGestion(r.cantidad),
              fechaCorta(r.hasta),
            ),
          ])}
          alCambiar={elegir}
        />
        <span className="banda-nota">
          Comparación sin IGV, en la moneda de la obra. El menor precio no reemplaza la evaluación de calidad
          y plazo.
        </span>
      </div>
      {ofertas.length === 0 && (
        <p className="ges-sin-filas">
          {rotuloRegistro(g, "materiales", requerimiento.material)} todavía no tiene cotizaciones.
        </p>
      )}
      <ul className="ges-fichas">
        {ofertas.map((oferta, i) => (
          <Ficha
            key={oferta.id}
            rotulo={i === 0 && oferta.precio > 0 ? "MENOR PRECIO REGISTRADO" : "ALTERNATIVA"}
            titulo={oferta.proveedor}
          >
            <p>
              Precio unitario: <b>{precioGestion(oferta.precio)}</b> · Total para {numeroGestion(cantidad)}{" "}
              unidades: <b>{formatoNumero(oferta.precio * cantidad)}</b>
            </p>
            <p>
              Entrega: {fechaCorta(oferta.hasta)} ·{" "}
              {oferta.hasta > hasta ? (
                <span data-est="est-err">Posterior a la fecha requerida</span>
              ) : (
                "Dentro del plazo requerido"
              )}
            </p>
            <p>Sustento: {oferta.documento}</p>
            <Boton
              chico
              {...permite("guardar", "compras")}
              {...ordenado}
              onClick={() => abrirFormulario("compras", { cotizacion: oferta.id })}
            >
              Hacer la orden
            </Boton>
          </Ficha>
        ))}
      </ul>
    </>
  );
}
