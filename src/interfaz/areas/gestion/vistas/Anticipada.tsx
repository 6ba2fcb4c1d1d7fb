import { addDays } from "@marevia/shared/dates";
import { porId } from "@marevia/shared/gestion/modelo";
import { useMemo, useState } from "react";
import { EstadoVacio, Insignia } from "../../../kit/Insignia";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { fechaCorta } from "../../../nucleo/formato";
import { actividadesEntre } from "../calculo/lookahead";
import { impedimentosDe } from "../calculo/preparacion";
import type { PropsGestion } from "../gestion";
import { numeroGestion } from "../rotulos";
import { fechaBase } from "./fecha-base";
import { CampoFecha, Ficha } from "./piezas";
import { useTramos } from "./useTramos";

const HORIZONTES = [2, 3, 4, 6, 8].map(n => [String(n), `${n} semanas`] as const);

/** Las actividades de las próximas semanas con lo que todavía las detiene. */
export function RevisionAnticipada({ gestion }: PropsGestion) {
  const { g } = gestion;
  const [desde, empezar] = useState(() => fechaBase(gestion));
  const [semanas, abarcar] = useState("6");
  const hasta = addDays(desde, Number(semanas) * 7 - 1);
  const actividades = useMemo(() => actividadesEntre(g, desde, hasta), [g, desde, hasta]);
  const { visibles, final } = useTramos(actividades);
  const personas = porId(g.personas);
  return (
    <>
      <div className="banda">
        <CampoFecha rotulo="Desde" valor={desde} alCambiar={empezar} />
        <SelectorCabecera rotulo="Horizonte" valor={semanas} opciones={HORIZONTES} alCambiar={abarcar} />
        <span className="banda-nota">
          Revisión anticipada hasta {fechaCorta(hasta)}. Las necesidades son cantidades totales de la
          actividad; se descuenta lo ya entregado al frente.
        </span>
      </div>
      {actividades.length === 0 && (
        <EstadoVacio titulo="No hay actividades en este horizonte. Ajuste la fecha de consulta." />
      )}
      <ul className="ges-fichas">
        {visibles.map(({ id, codigo, nombre, inicio, fin, cantidad, unidad, responsable }) => {
          const impedimentos = impedimentosDe(g, id);
          return (
            <Ficha
              key={id}
              rotulo={`${codigo} · ${fechaCorta(inicio)} → ${fechaCorta(fin)}`}
              titulo={nombre}
              extra={
                impedimentos.length > 0 ? (
                  <Insignia texto="Pendiente de preparación" clase="est-rev" />
                ) : (
                  <Insignia texto="Sin impedimentos registrados" clase="est-ok" />
                )
              }
            >
              <p>
                {numeroGestion(cantidad)} {unidad} · Responsable: {personas.get(responsable)?.nombre ?? "—"}
              </p>
              {impedimentos.map(texto => (
                <p key={texto} data-est="est-err">
                  {texto}
                </p>
              ))}
            </Ficha>
          );
        })}
        <li ref={final} className="ges-final" />
      </ul>
    </>
  );
}
