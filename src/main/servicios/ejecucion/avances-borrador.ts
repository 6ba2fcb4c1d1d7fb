// Los avances sin aprobar: no entran en ninguna valorización, y un cierre los deja atrás sin que se note.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { Fila } from "@marevia/shared/catalogo";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { avisoDePenalidades } from "../contrato/penalidades";
import { type Lectura, numero, proyectoDe, texto } from "../filas";
import { avisosDeReajuste } from "../indices/reajuste-al-cerrar";
import { type ItemControl, revisar, segun } from "../item-control";
import { cierresCerrados } from "../periodos-cerrados";

type Avance = Readonly<Fila<"avances">>;

/** Cuántos tiene cada período: los mismos que ofrece aprobar su planilla, también sin cantidad. */
function borradoresPorPeriodo(sesion: Lectura, cuenta = (_: Avance) => true): ReadonlyMap<number, number> {
  const inicio = proyectoDe(sesion)?.inicio;
  const cuantos = new Map<number, number>();
  for (const avance of sesion.db.listado("avances")) {
    if (avance.estado === "Aprobado" || !cuenta(avance)) continue;
    const per = periodoDeFecha(inicio, avance.fecha);
    if (per !== null) cuantos.set(per, (cuantos.get(per) ?? 0) + 1);
  }
  return cuantos;
}

/** En un mes cerrado, lo que no mide nada no dejó nada atrás. */
const conCantidad = ({ par, cant }: Avance): boolean => texto(par) !== "" && Boolean(cant);

export interface AvisosCierre {
  /** Los avances en borrador del período de corte, si sigue abierto. */
  borradores: number;
  avisos: readonly string[];
}

/** Lo que conviene saber antes de cerrar el período de corte. No lo impide: decide el usuario. */
export function avisosDelCierre(sesion: Lectura, r: ResultadoMotor): AvisosCierre {
  const per = numero(r.config.corte);
  if (per === null || cierresCerrados(sesion).has(per)) return { borradores: 0, avisos: [] };
  const borradores = borradoresPorPeriodo(sesion).get(per) ?? 0;
  const avisos = [
    ...(borradores > 0
      ? [
          `${borradores} ${segun(borradores, "avance en borrador no entrará", "avances en borrador no entrarán")} en esta valorización`,
        ]
      : []),
    // Con avances observados no se sabe cuánto se valoriza.
    ...(r.calendario[per - 1]?.cde === 0
      ? [`El período ${per} no tiene avances aprobados: se cerraría sin nada valorizado`]
      : []),
    ...avisoDePenalidades(sesion, r, per),
    ...avisosDeReajuste(sesion, r, per),
  ];
  return { borradores, avisos };
}

export function controlesBorradores(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const { borradores, avisos } = avisosDelCierre(sesion, r);
  const cerrados = cierresCerrados(sesion);
  const atras = [...borradoresPorPeriodo(sesion, conCantidad)].filter(([per]) => cerrados.has(per));
  return [
    ...(borradores > 0 ? [revisar(avisos[0]!, borradores, 0, "Avances")] : []),
    ...atras.map(([per, n]) =>
      revisar(
        `${n} ${segun(n, "avance en borrador quedó", "avances en borrador quedaron")} en el período ${per}, que ya está cerrado: cambie su fecha a un período abierto para valorizarlos, o bórrelos`,
        n,
        0,
        "Avances",
      ),
    ),
  ];
}
