// Cuánto se hizo de cada partida en el período.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { refAvanceVisible } from "@marevia/shared/texto/ref-avance";
import { esDelPeriodo } from "../../../servicios/ejecucion/resultado-periodo";
import { porId, texto } from "../../../servicios/filas";
import { type BloqueInforme, num, pct, type TablaInforme } from "../bloques";
import type { Contexto } from "../contexto";

/**
 * Everything the table shows comes from the two arguments: rows and total from r, and the currency
 * symbol in the last heading from proyecto. Anything else read in here would have to become an
 * argument too, or a remembered table could be out of date.
 */
const valorizados = memorizar((r: ResultadoMotor, proyecto: object): TablaInforme => {
  // The filter decides which rows appear and whether there is a total row, but the total itself is
  // the engine's m_act total, not a sum of these rows.
  const lineas = r.valorizacion.lineas.filter(esDelPeriodo);
  return {
    tipo: "tabla",
    titulo: "Metrados valorizados en el período",
    columnas: [
      { t: "Ítem", ancho: 44 },
      { t: "Código", ancho: 46 },
      { t: "Descripción" },
      { t: "Und.", ancho: 30 },
      ...["Anterior", "Período", "Acumulado"].map(t => ({ t, num: true, ancho: 52 })),
      { t: "% avance", num: true, ancho: 42 },
      { t: `Monto período (${simboloMoneda(proyecto)})`, num: true, ancho: 62 },
    ],
    filas: lineas.map(({ item, cod, desc, und, cant_ant, cant_act, cant_acum, pav, m_act }) => [
      ...[item, cod, desc, und],
      ...[cant_ant, cant_act, cant_acum].map(cantidad => num(cantidad)),
      pct(pav),
      num(m_act),
    ]),
    total: lineas.length > 0 ? rotuloTotal(num(r.valorizacion.totales.m_act)) : undefined,
    vacio: "Sin metrados valorizados en el período.",
  };
});

/**
 * The cells must match the nine columns of the table: one label, seven blanks and the amount.
 * Adding or removing a column means changing the 7, or the amount lands under another heading.
 */
const rotuloTotal = (monto: string): string[] => [
  "Total del período (costo directo)",
  ...Array<string>(7).fill(""),
  monto,
];

/**
 * The engine's list decides which advances belong to the period and in what order; the stored
 * rows, looked up by id, supply the texts and the quantity.
 */
function registrados({ contractual, r, per }: Contexto): BloqueInforme[] {
  const guardados = porId(contractual.db.listado("avances"));
  const filas = r.avances.flatMap(avance => {
    // Gives false for another period and undefined when no stored row has that id; both are
    // skipped below.
    const fila = avance.per === per && (guardados.get(avance.id) as Fila<"avances"> | undefined);
    if (!fila) return [];
    const { ref, fecha, par, cant, estado, resp, doc } = fila;
    return [
      [refAvanceVisible(ref), fechaPe(fecha), texto(par), num(cant), texto(estado), texto(resp), texto(doc)],
    ];
  });
  // With no rows the whole block is left out, whereas the valued table stays and shows its "vacio"
  // text.
  if (filas.length === 0) return [];
  return [
    {
      tipo: "tabla",
      titulo: "Avances registrados en el período",
      columnas: [
        { t: "Ref.", ancho: 40 },
        { t: "Fecha", ancho: 54 },
        { t: "Partida", ancho: 50 },
        { t: "Cantidad", num: true, ancho: 52 },
        { t: "Estado", ancho: 52 },
        { t: "Responsable" },
        { t: "Documento / planilla" },
      ],
      filas,
      nota: "Solo los avances aprobados se valorizan.",
    },
  ];
}

export const metrados = (c: Contexto): BloqueInforme[] => [valorizados(c.r, c.proyecto), ...registrados(c)];
