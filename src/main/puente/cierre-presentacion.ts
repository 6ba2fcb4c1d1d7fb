// Un período cerrado se muestra como se guardó, no como el motor lo calcularía hoy.
import type { FilaDetalleCierre, HojaCierre, ResultadoMotor, ResumenCierre } from "@marevia/engine/tipos";
import type { ObraSesion } from "../db/sesion";

const condicion = (condicion: string, cumple: boolean) => ({ condicion, estado: cumple ? "OK" : "Revisar" });

export function cierrePresentado({ db }: ObraSesion, { cierre, cierres }: ResultadoMotor): HojaCierre {
  const { periodo } = cierre;
  const guardado = db.listado("cierres").find(c => c.per === periodo && c.estado === "Cerrado");
  if (typeof periodo !== "number" || !guardado) return cierre;
  const valor = (campo: string) => (guardado as Record<string, unknown>)[campo] ?? null;
  const control = cierres.find(({ per }) => per === periodo);
  const detalle = db.listado("cierre_detalle").filter(({ per }) => per === periodo);
  return {
    ...cierre,
    resumen: Object.fromEntries(Object.keys(cierre.resumen).map(c => [c, valor(c)])) as ResumenCierre,
    detalle: detalle.map((fila, i) => ({ ...fila, fila: i + 1 }) as FilaDetalleCierre),
    condiciones: [
      condicion("Integridad del cierre guardado", control?.integ === "Íntegro"),
      condicion("Avances coinciden con el cierre guardado", control?.avq === "OK"),
    ],
  };
}
