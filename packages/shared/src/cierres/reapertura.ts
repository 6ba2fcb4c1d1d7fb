// Cuándo un período cerrado ya no se reabre, y qué cierre se presentó o se cobró.
import type { Fila } from "../catalogo";
import { estadoDeValorizacion } from "../estado-tramite";
import { texto } from "../leer";
import { conCliente } from "../regimen";
import { f2 } from "../round";
import type { CambioFila, FilaObra, LectorObra } from "../tipos";
import { proyectoDe } from "./politica";

/** Lo que dice si se presentó o se cobró. */
export const TRAMITES = ["val_estado", "cobros"] as const;
export const esTramite = (tabla: string): boolean => TRAMITES.some(suya => suya === tabla);

/** Los cobros que pagan la valorización de su período. */
const PAGAN = ["Valorización", "Detracción"];

/** Lo que se presentó o se cobró no cambia: por qué no se reabre ese período, o null. */
export function rechazoDeReapertura(lector: LectorObra, per: number): string | null {
  const corrija =
    "La corrección va en la valorización siguiente (cantidad negativa aprobada o regularización)";
  // Dos pudieron empezar su trámite a la vez.
  const estado = (lector.listar("val_estado") as readonly Fila<"val_estado">[])
    .filter(tramite => tramite.per === per)
    .map(estadoDeValorizacion)
    .find(suyo => suyo !== "" && suyo !== "Borrador");
  if (estado)
    return `La valorización del período ${per} está ${estado.toLowerCase()} ante ${conCliente("la entidad", texto(proyectoDe(lector)?.regimen))}: no se reabre. ${corrija}, o corrija primero sus fechas y su estado en Valorización si la presentación no llegó a hacerse.`;
  const cobrado = lector
    .listar("cobros")
    .filter(c => c.per === per && c.estado === "Confirmado" && PAGAN.includes(texto(c.concepto)))
    .reduce((suma, { importe }) => suma + Number(importe), 0);
  return cobrado > 0.005
    ? `La valorización del período ${per} ya se cobró (${f2(cobrado)}): no se reabre. ${corrija}, o corrija en Cobros el período si el pago es de otra.`
    : null;
}

/** El cierre de su período que veía quien anotó un trámite o un cobro. */
export interface CierreVisto {
  id: string;
  neto: number | null;
}
/** Un programa anterior no dice cuál era. */
export const OTRO_CIERRE: CierreVisto = { id: "", neto: null };

/** Lo que guarda un cierre. */
export const DEL_CIERRE = ["cierre_detalle", "cierres"] as const;
export const esDelCierre = (tabla: string): boolean => DEL_CIERRE.some(suya => suya === tabla);

/**
 * Por qué no vale un cambio que quita el cierre que alguien presentó o cobró, o pone otro en su mes; null si vale. `visto`
 * da el cierre que veía quien anotó cada trámite.
 */
export function rechazoDeOtroCierre(
  lector: LectorObra,
  { tbl, id, antes, despues }: CambioFila,
  visto: (tabla: string, tramite: string) => CierreVisto | undefined,
): string | null {
  const fila = despues ?? antes;
  if (!fila || (antes && despues) || !esDelCierre(tbl)) return null;
  const cierres = lector.listar("cierres");
  const delMes = cierres.filter(({ per }) => per === fila.per);
  // Si no se sabe cuál veía, el único que hay.
  const unico = delMes.length === 1 ? delMes[0]!.id : "";
  const cambian = delMes.filter(cierre => tbl !== "cierres" || (cierre.id === id) === !despues);
  const queFija = (tabla: string, tramite: FilaObra) => {
    const suyo = visto(tabla, tramite.id)?.id;
    if (tramite.per === fila.per) return suyo ?? unico;
    // El que se presentó lleva lo acumulado en los anteriores.
    const esDespues = Number(tramite.per) > Number(fila.per);
    return esDespues && cierres.some(cierre => cierre.id === suyo) ? unico : "";
  };
  const listar = (tabla: string) =>
    esTramite(tabla)
      ? lector.listar(tabla).filter(tramite => cambian.some(cierre => cierre.id === queFija(tabla, tramite)))
      : lector.listar(tabla);
  const meses = TRAMITES.flatMap(listar).map(({ per }) => Number(per));
  return meses.map(per => rechazoDeReapertura({ ...lector, listar }, per)).find(Boolean) ?? null;
}

/** Se presenta o se cobra el cierre que se vio: por qué no vale para el que hay, o null. */
export function rechazoDeTramite(
  lector: LectorObra,
  { tbl, despues }: CambioFila,
  visto: CierreVisto | undefined,
): string | null {
  if (!visto || !despues) return null;
  const per = Number(despues.per);
  const cierres = lector.listar("cierres").filter(cierre => cierre.per === per);
  if (cierres.some(({ id }) => id === visto.id)) return null;
  const soloEste = { ...lector, listar: (tabla: string) => (tabla === tbl ? [despues] : []) };
  if (!rechazoDeReapertura(soloEste, per)) return null;
  const suyo = visto.neto === null ? "" : ` con un neto de ${f2(visto.neto)}`;
  const periodo = `el período ${per}, que usted ${tbl === "cobros" ? "cobró" : "presentó"}${suyo}`;
  return cierres[0]
    ? `Otra persona cambió ${periodo}: quedó otro cierre, con un neto de ${f2(cierres[0].neto)}. Acuerde cuál vale antes de anotarlo de nuevo.`
    : `Quedó abierto ${periodo}. Revíselo y ciérrelo otra vez antes de anotarlo de nuevo.`;
}
