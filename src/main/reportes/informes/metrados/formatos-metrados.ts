// F-04: lo valorizado de cada partida en cada valorización cerrada.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { metradosConstatados, metradoVisible, resolucionDe } from "../../../servicios/cierre/constatacion";
import {
  acumuladosDelCierre,
  avancesPorPeriodo,
  cerradosDe,
  hastaVigente,
  metradoFinal,
  type PartidaVigente,
  partidasVigentes,
} from "../../../servicios/cierre/metrado-final";
import { clave, type Lectura } from "../../../servicios/filas";
import { detallePorPeriodo } from "../../../servicios/periodos-cerrados";
import type { FormatoLiquidacion } from "../formatos-tipos";

/**
 * Builds one row per item in force and one column per closed period. Each monthly figure is the
 * difference between two accumulated quantities, so the periods must be walked in ascending order.
 */
export function formatoF04(sesion: Lectura, r: ResultadoMotor): FormatoLiquidacion {
  const avances = avancesPorPeriodo(sesion);
  const detalle = detallePorPeriodo(sesion);
  // The key "p" plus the period ties each value in a row to its column in cols; both must use the
  // same one.
  const periodos = [...cerradosDe(sesion)]
    .sort((a, b) => a - b)
    .map(per => ({
      per,
      columna: `p${per}`,
      acumulados: acumuladosDelCierre(detalle.get(per) ?? []),
      avances: avances.get(per),
    }));
  const resolucion = resolucionDe(sesion);
  const { comoMetradoFinal } = resolucion;
  // The verified quantities are read when they serve as the final quantity; otherwise the empty
  // map lets every row fall through to the registered one.
  const constatados = comoMetradoFinal ? metradosConstatados(resolucion) : new Map<string, number>();
  const finales = new Map(metradoFinal(sesion, r).map(({ cod, final }) => [clave(cod), final]));

  // Con tantas columnas, lo que nace de un constructor propio ocupa mucho menos que un registro suelto.
  const Fila = class {
    [columna: string]: unknown;
    constructor({ cod, desc, und, cvig: vigente, pu }: PartidaVigente) {
      const partida = clave(cod);
      Object.assign(this, { cod, desc, und, vigente });
      // Starts at zero for each item and carries the accumulated quantity from one closing to the
      // next.
      let acum = 0;
      for (const { columna, acumulados, avances } of periodos) {
        // If the closing stored accumulated quantities, they rule, and an item missing there keeps
        // its previous figure. If it stored none, the period's progress is added and passed
        // through hastaVigente with the quantity in force.
        const hasta =
          acumulados.size > 0
            ? (acumulados.get(partida) ?? acum)
            : hastaVigente(acum + (avances?.get(partida) ?? 0), vigente);
        // Accumulated quantities of 40 and then 65 print 25 in the second month. A zero becomes
        // null, so a month without movement stays blank.
        this[columna] = metradoVisible(hasta - acum) || null;
        acum = hasta;
      }
      const constatado = constatados.get(partida);
      this.acum = metradoVisible(acum);
      // A verified quantity wins even when it is zero, because the test is against undefined.
      this.final = constatado === undefined ? (finales.get(partida) ?? null) : metradoVisible(constatado);
      this.pu = pu;
    }
  };
  const filas = partidasVigentes(sesion, r).map(linea => new Fila(linea));
  return {
    id: "F-04",
    titulo: "F-04 · Metrados valorizados por mes",
    cols: [
      { clave: "cod", titulo: "Partida", ancho: 10 },
      { clave: "desc", titulo: "Descripción", ancho: 34 },
      { clave: "und", titulo: "Und.", ancho: 6 },
      { clave: "vigente", titulo: "Metrado vigente", tipo: "num4", ancho: 14 },
      ...periodos.map(
        ({ per, columna }) =>
          ({ clave: columna, titulo: `Val. ${per}`, tipo: "num4", ancho: 14, porPeriodo: true }) as const,
      ),
      { clave: "acum", titulo: "Valorizado acumulado", tipo: "num4", ancho: 14 },
      {
        clave: "final",
        titulo: comoMetradoFinal ? "Metrado final (inventario)" : "Metrado final",
        tipo: "num4",
        ancho: 12,
      },
      { clave: "pu", titulo: "PU", tipo: "num", ancho: 11 },
    ],
    filas,
    nota: comoMetradoFinal
      ? `Metrado final: inventario de la constatación física del ${fechaPe(resolucion.fecha)}.`
      : "Metrado final: el registrado en Recepción (vacío: lo valorizado).",
  };
}
