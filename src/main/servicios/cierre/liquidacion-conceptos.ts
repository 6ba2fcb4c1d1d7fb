// Otros conceptos de la liquidación: los que registra el usuario, que reemplazan a los que calcula el programa.
import { importeVisible } from "@marevia/shared/base/centimos";
import { LISTAS, type Opcion } from "@marevia/shared/catalogo";
import { rotuloLista } from "@marevia/shared/norma/regimen";
import { type Lectura, texto } from "../filas";
import { type ConceptoF01, type CtxF01, conIgv, notable, trasIgv } from "./liquidacion-contexto";

type ConceptoLiq = Opcion<"liq_conceptos", "concepto">;

export const [CONCEPTO_INCENTIVO, CONCEPTO_SUPERVISION, , , CONCEPTO_UTILIDAD] = LISTAS.conceptoLiq;

/** Lo registrado de un concepto; null si no se registró. De dos iguales vale el último. */
export const registradoComo = ({ db }: Lectura, concepto: ConceptoLiq): number | null =>
  db.listado("liq_conceptos").findLast(fila => fila.concepto === concepto && notable(fila.monto ?? 0))
    ?.monto ?? null;

/** Los que llevan IGV o los que no. */
export const conceptosRegistrados = (c: CtxF01, llevanIgv: boolean): ConceptoF01[] =>
  c.sesion.db.listado("liq_conceptos").flatMap(({ concepto, a_favor, monto, igv, detalle, doc }) => {
    const importe = importeVisible((monto ?? 0) * (a_favor === "Entidad" ? -1 : 1));
    if (importe === 0 || (igv !== "No") !== llevanIgv) return [];
    const datos = {
      clave: "otro",
      concepto: concepto ? rotuloLista(concepto, c.proyecto) : "Otro",
      base: [doc, detalle].map(texto).filter(Boolean).join(" · ") || "Sin documento",
      calculado: importe,
    } as const;
    return [llevanIgv ? conIgv(c, datos) : trasIgv(datos)];
  });
