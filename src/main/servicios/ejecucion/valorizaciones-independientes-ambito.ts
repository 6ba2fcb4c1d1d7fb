// Lo que cada valorización independiente se lleva de las partidas del período, para que sus papeles digan solo eso.
import { leerPartesCierre } from "@marevia/engine/compute/bases-cierre";
import type { LineaValorizacion, ResultadoMotor } from "@marevia/engine/tipos";
import { esRedondeo } from "@marevia/shared/base/centimos";
import { r2 } from "@marevia/shared/base/round";
import { clave, type Lectura, numero } from "../filas";
import { cierresCerrados } from "../periodos-cerrados";
import { valorizacionesIndependientes } from "./valorizaciones-independientes";
import { cantidad, partidasPorTipo } from "./valorizaciones-independientes-contrato";
import { bloquesGuardados } from "./valorizaciones-independientes-guardado";
import type { BloqueValorizacion } from "./valorizaciones-independientes-tipos";

interface Parte {
  cant: number;
  monto: number;
}
const NADA: Parte = { cant: 0, monto: 0 };

const sumarPor = (
  bloques: readonly { readonly clave: unknown; readonly lineas: readonly object[] }[],
  sumas = new Map<string, Parte>(),
): Map<string, Parte> => {
  for (const { lineas } of bloques)
    for (const linea of lineas as readonly { cod?: unknown; cant?: unknown; monto?: unknown }[]) {
      const cod = clave(linea.cod);
      const previa = sumas.get(cod) ?? NADA;
      sumas.set(cod, {
        cant: cantidad(previa.cant + (numero(linea.cant) ?? 0)),
        monto: r2(previa.monto + (numero(linea.monto) ?? 0)),
      });
    }
  return sumas;
};

export interface AmbitoValorizacion {
  bloque: BloqueValorizacion;
  /** Lo que la valorización paga de la partida; null si la partida es de otra. */
  deLaPartida(cod: unknown): number | null;
}

/** Null cuando el período se presenta en una sola valorización: todo es suyo. */
export function ambitoValorizacion(
  sesion: Lectura,
  r: ResultadoMotor,
  deBloque: unknown,
): AmbitoValorizacion | null {
  const { activo, bloques } = valorizacionesIndependientes(sesion, r);
  const bloque = activo ? bloques.find(b => b.clave === deBloque) : undefined;
  if (!bloque) return null;
  const propias = sumarPor([bloque]);
  const ajenas = sumarPor(bloques.filter(otro => otro !== bloque));
  const partidas = partidasPorTipo(sesion);
  // Lo que aún no se valoriza acompaña a la obra principal, salvo lo de un adicional.
  const esPrincipal = (cod: string) =>
    bloque.tipo === "OP" && !ajenas.has(cod) && partidas.get(cod)?.adicional !== true;
  return {
    bloque,
    deLaPartida: cod => propias.get(clave(cod))?.cant ?? (esPrincipal(clave(cod)) ? 0 : null),
  };
}

/** Lo que los cierres anteriores pagaron en las demás valorizaciones. */
function pagadoAparte(sesion: Lectura, per: number): ReadonlyMap<string, Parte> {
  const sumas = new Map<string, Parte>();
  for (const [cerrado, cierre] of cierresCerrados(sesion)) {
    if (cerrado >= per) continue;
    const bloques = leerPartesCierre(cierre) ?? bloquesGuardados(cierre);
    sumarPor(
      bloques.filter(bloque => bloque.clave !== "OP"),
      sumas,
    );
  }
  return sumas;
}

export interface ValorizacionPrincipal {
  bloque: BloqueValorizacion;
  lineas: LineaValorizacion[];
  /** Lo que las partidas completas pasan de su monto contratado: su mayor metrado, aparte, se redondea solo. */
  redondeo: number;
}

/** La obra principal con sus cantidades y montos; null si el período no tiene ni tuvo otra valorización. */
export function valorizacionPrincipal(sesion: Lectura, r: ResultadoMotor): ValorizacionPrincipal | null {
  const v = valorizacionesIndependientes(sesion, r);
  const bloque = v.activo ? v.bloques.find(({ tipo }) => tipo === "OP") : undefined;
  if (!bloque || v.per === null) return null;
  const partidas = partidasPorTipo(sesion);
  const actual = sumarPor([bloque]);
  const antes = pagadoAparte(sesion, v.per);
  let hayOtras = v.bloques.length > 1;
  let redondeo = 0;
  const lineas = r.valorizacion.lineas.flatMap(linea => {
    const cod = clave(linea.cod);
    const partida = partidas.get(cod);
    const [cvig, pu, cantAnt, montoAnt] = [
      linea.cvig,
      linea.pu,
      linea.cval_ant ?? linea.cant_ant,
      linea.m_ant,
    ].map(numero);
    if (partida?.adicional) {
      hayOtras = true;
      return [];
    }
    if (!partida || cvig == null || pu == null || cantAnt == null || montoAnt == null) return [linea];
    const ajena = partida.deOtras(cvig);
    const previa = antes.get(cod) ?? NADA;
    if (ajena !== 0 || previa.cant !== 0) hayOtras = true;
    const { cant: cant_act, monto: m_act } = actual.get(cod) ?? NADA;
    const [cant_ant, m_ant] = [cantidad(cantAnt - previa.cant), r2(montoAnt - previa.monto)];
    const [cant_acum, m_acum] = [cantidad(cant_ant + cant_act), r2(m_ant + m_act)];
    const vigente = cantidad(cvig - ajena);
    const mvig = ajena === 0 ? linea.mvig : r2(vigente * pu);
    const sobra = cant_acum === vigente && typeof mvig === "number" ? r2(m_acum - mvig) : 0;
    if (esRedondeo(sobra)) redondeo = r2(redondeo + sobra);
    const { cant_pend: _, cpres: __, cval_acum: ___, cval_ant: ____, m_pend: _____, ...propia } = linea;
    return [
      {
        ...propia,
        ...{ cvig: vigente, mvig, cant_ant, m_ant, cant_act, m_act, cant_acum, m_acum },
        saldo: cantidad(vigente - cant_acum),
        pav: typeof mvig === "number" && mvig !== 0 ? m_acum / mvig : linea.pav,
      },
    ];
  });
  return hayOtras ? { bloque, lineas, redondeo } : null;
}
