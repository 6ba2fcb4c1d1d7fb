// El número de cada valorización: cuántas veces se valorizó antes la obra principal, cada adicional y los
// mayores metrados.
import { leerPartesCierre } from "@marevia/engine/compute/bases-cierre";
import type { Fila } from "@marevia/shared/catalogo";
import { clave, deCodigo, type Lectura, numero } from "../filas";
import { cierresCerrados, detallePorPeriodo } from "../periodos-cerrados";
import { cantidad, partidasPorTipo } from "./valorizaciones-independientes-contrato";
import { guardadoEnCierre, marcasGuardadas } from "./valorizaciones-independientes-guardado";

export function numeradorDe(sesion: Lectura, per: number): (bloque: string) => number {
  const veces = new Map<string, number>();
  for (const [cerrado, cierre] of cierresCerrados(sesion)) {
    if (cerrado >= per) continue;
    for (const bloque of valorizadosEn(sesion, cerrado, cierre))
      veces.set(bloque, (veces.get(bloque) ?? 0) + 1);
  }
  return bloque => 1 + (veces.get(bloque) ?? 0);
}

function valorizadosEn(sesion: Lectura, per: number, cierre: Readonly<Fila<"cierres">>): ReadonlySet<string> {
  const copia = guardadoEnCierre(cierre);
  if (copia) return new Set(marcasGuardadas(copia));
  const partes = leerPartesCierre(cierre);
  if (partes) return new Set(partes.filter(({ cd }) => (numero(cd) ?? 0) !== 0).map(parte => parte.clave));
  return segunElDetalle(sesion, per);
}

type Detalle = Readonly<Fila<"cierre_detalle">>;

/** Lo presentado por encima de la cantidad vigente aún no se había valorizado. */
const valorizada = ({ cacum, cvig }: Detalle): number =>
  Math.min(cacum ?? 0, cvig ?? Number.POSITIVE_INFINITY);

function segunElDetalle(sesion: Lectura, per: number): ReadonlySet<string> {
  const partidas = partidasPorTipo(sesion);
  const detalle = sesion.db.listado("cierre_detalle");
  const anterior = (cod: unknown): Detalle | undefined =>
    deCodigo(detalle, "cod", cod)
      .filter(fila => (fila.per ?? per) < per)
      .toSorted((a, b) => (a.per ?? 0) - (b.per ?? 0))
      .at(-1);

  const bloques = new Set<string>();
  for (const fila of detallePorPeriodo(sesion).get(per) ?? []) {
    const partida = partidas.get(clave(fila.cod));
    if (!partida || !fila.mper) continue;
    if (partida.adicional) {
      bloques.add(partida.bloque);
      continue;
    }
    const previa = anterior(fila.cod);
    const acumulada = fila.cacum ?? 0;
    const todoValorizado =
      valorizada(fila) === acumulada && (!previa || valorizada(previa) === (previa.cacum ?? 0));
    const ahora = todoValorizado ? acumulada : valorizada(fila);
    const antes = todoValorizado || !previa ? acumulada - (fila.cper ?? 0) : valorizada(previa);
    const mayores = cantidad(partida.mayores(ahora) - partida.mayores(antes));
    if (mayores !== 0) bloques.add("MM");
    if (cantidad(ahora - antes - mayores) !== 0) bloques.add("OP");
  }
  return bloques;
}
