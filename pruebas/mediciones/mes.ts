// El mes de una obra grande con sus meses cerrados y sus modificaciones: aprobarlo de una vez, y rehacer sus
// pantallas tras una edición.
import { rmSync } from "node:fs";
import { ObraSesion } from "../../src/main/db/sesion";
import { construirVista } from "../../src/main/puente/vistas";
import { operarPeriodo } from "../../src/main/servicios/ejecucion/avances-periodo-operar";
import { cerrarMes, obraPorCerrar, puentePorCerrar } from "../obra-por-cerrar";
import { contextoDePrueba } from "../sesion-de-prueba";

const CERRADOS = 24;
const AVANCES = 300;
const VECES = 15;
const VISTAS = ["valorizacion", "modificaciones", "panel"] as const;

const mediana = (ms: number[]): number => ms.sort((a, b) => a - b)[ms.length >> 1]!;
/**
 * tarea prepares run n off the clock and returns the function that is timed, so resetting data or
 * recalculating can be kept out of the figure.
 */
const medirVeces = (tarea: (n: number) => () => void): number =>
  mediana(
    Array.from({ length: VECES }, (_, n) => {
      const medida = tarea(n);
      const inicio = performance.now();
      medida();
      return performance.now() - inicio;
    }),
  );

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const sesion = ObraSesion.nueva(ctx);
  // One period more than will be closed, so after 24 closings the twenty-fifth is still open to be
  // edited and approved.
  const grande = obraPorCerrar({ periodos: CERRADOS + 1, avancesPorPeriodo: AVANCES });
  sesion.aplicarOperacion("Generar", grande, {});
  const partidas = grande.contrato.slice(0, VECES).map(({ cod }) => cod);
  const modificacion = (par: string | null, i: number) => ({
    ...{ id: `m-${i}`, num: "MM-01", doc: "MM-01", tipo: "Mayor metrado", par, cant: 10 },
    ...{ fecha: "2025-02-10", estado: "Borrador" },
  });
  // Creates one modification per chosen item, with ids m-0 to m-14. The edits measured below
  // address them by run number, so there have to be at least VECES of them.
  sesion.guardarFilas("modificaciones", partidas.map(modificacion));
  const puente = puentePorCerrar(sesion);
  for (let n = 0; n < CERRADOS; n++) cerrarMes(sesion, puente);

  // Takes the last 300 rows as those of the open month, which relies on the listing ending with
  // the latest period.
  const delMes = sesion.db.listado("avances").slice(-AVANCES);
  const ver = () => {
    for (const vista of VISTAS) construirVista(sesion, puente, vista);
  };
  // The edit and the recalculation happen during preparation, so the time covers just the
  // rebuilding of the three views.
  const trasEditar = (editar: (n: number) => unknown) =>
    medirVeces(n => {
      editar(n);
      puente.resultado();
      return ver;
    });
  // A first build off the clock, so the runs measure rebuilding after an edit and not the initial
  // construction.
  ver();
  const medidas = [
    {
      nombre: "sus tres pantallas, tras un avance",
      ms: trasEditar(n => sesion.guardarFilas("avances", [{ id: delMes[n]!.id, cant: 1 + n }])),
    },
    {
      nombre: "sus tres pantallas, tras una modificación",
      ms: trasEditar(n => sesion.guardarFilas("modificaciones", [{ id: `m-${n}`, cant: 20 + n }])),
    },
    {
      nombre: "aprobar el mes, con su hoja",
      ms: medirVeces(() => {
        // Puts the month's rows back to draft before each run. Otherwise the second run would find
        // everything already approved by the first.
        sesion.guardarFilas(
          "avances",
          delMes.map(({ id }) => ({ id, estado: "Borrador" })),
        );
        construirVista(sesion, puente, "avances", { periodo: true });
        // The result has to be requested after the reset, because the approval receives it and
        // should work from the draft rows.
        const r = puente.resultado();
        return () => {
          operarPeriodo(sesion, r, { op: "aprobarTodo" }, null);
          construirVista(sesion, puente, "avances", { periodo: true });
        };
      }),
    },
  ];
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return medidas;
}
