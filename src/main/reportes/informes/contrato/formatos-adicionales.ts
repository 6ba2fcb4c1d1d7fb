// F-12: el F-01 en un bloque por adicional y otro con el resto, que es del contrato principal.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import { sumar } from "../../../servicios/cierre/liquidacion-contexto";
import { type ConceptoPropio, GRAVADOS, partesF01 } from "../../../servicios/cierre/liquidacion-partes";
import type { ClaveF01, LiquidacionF01 } from "../../../servicios/cierre/liquidacion-tipos";
import { clave, type Lectura } from "../../../servicios/filas";
import type { FilaFormato, FormatoLiquidacion } from "../formatos-tipos";

type Bloque = { doc: string; subtotal: number } & Record<ConceptoPropio, number>;

/**
 * Produces one block per additional, with its amounts summed by concept. The subtotal adds the
 * concepts listed in GRAVADOS, so changing that list changes the subtotal without touching this
 * function.
 */
function bloques(sesion: Lectura, r: ResultadoMotor, f01: LiquidacionF01): Bloque[] {
  const partes = agruparPor(partesF01(sesion, r, f01), ({ doc }) => doc);
  // Documents come from the contract rows and from the parts, so an additional without amounts
  // still gets a block, with zeros. The Set removes duplicates only if both sources write the code
  // in the same clave form.
  const documentos = new Set([
    ...sesion.db
      .listado("contrato")
      .filter(({ origen }) => origen === "Adicional")
      .map(({ doc }) => clave(doc)),
    ...partes.keys(),
  ]);
  // Parts without a document get no block. As they are not discounted from the F-01, their amount
  // stays in the main contract.
  documentos.delete("");
  return [...documentos].map(doc => {
    const de = (concepto: ConceptoPropio) =>
      sumar((partes.get(doc) ?? []).map(({ importes }) => importes[concepto].calculado));
    return {
      doc,
      valorizacion: de("valorizacion"),
      reajuste: de("reajuste"),
      saldoGG: de("saldoGG"),
      subtotal: sumar(GRAVADOS.map(de)),
      igv: de("igv"),
    };
  });
}

export function formatoF12(sesion: Lectura, r: ResultadoMotor, f01: LiquidacionF01): FormatoLiquidacion {
  const adicionales = bloques(sesion, r, f01);
  const de = (campo: Exclude<keyof Bloque, "doc">) => sumar(adicionales.map(bloque => bloque[campo]));
  const calculado = (cual: ClaveF01) => f01.filas.find(fila => fila.clave === cual)?.calculado ?? 0;
  // The main contract is obtained by difference and not by its own sum, which is what makes the
  // blocks add up to the F-01. With 1,000,000 in the F-01 row and additionals of 150,000 and
  // 50,000, it keeps 800,000.
  const resto = (cual: ClaveF01, campo: Exclude<keyof Bloque, "doc">) =>
    importeVisible(calculado(cual) - de(campo));
  const rotuloIgv = f01.filas.find(fila => fila.clave === "igv")?.concepto ?? "IGV";

  // Spreading an undefined _tot adds nothing, so ordinary rows lack the key instead of carrying it
  // empty.
  const principal = (concepto: string, importe: number, _tot?: true): FilaFormato => ({
    ...{ bloque: "Contrato principal", concepto, importe },
    ...(_tot && { _tot }),
  });
  // Valorizacion and reajuste are excluded because they are already listed first with their
  // remainder. Of the others, saldoGG is shared with the additionals and goes by difference; the
  // rest belong whole to the main contract.
  const conceptos = (seccion: "igv" | "post") =>
    f01.filas
      .filter(fila => fila.seccion === seccion && fila.clave !== "valorizacion" && fila.clave !== "reajuste")
      .map(fila =>
        principal(fila.concepto, fila.clave === "saldoGG" ? resto("saldoGG", "saldoGG") : fila.calculado),
      );
  const subtotal = resto("subtotal", "subtotal");
  const igv = resto("igv", "igv");
  // The net of the main contract discounts the subtotal and IGV of the additionals: from a net of
  // 900,000 with 100,000 and 18,000 in additionals, 782,000 remains. Adding back their 118,000
  // gives the closing F-01 row.
  return {
    id: "F-12",
    titulo: "F-12 · Resumen por contrato principal y adicionales",
    cols: [
      { clave: "bloque", titulo: "Contrato", ancho: 22 },
      { clave: "concepto", titulo: "Concepto", ancho: 52 },
      { clave: "importe", titulo: "Importe", tipo: "num", ancho: 16 },
    ],
    filas: [
      principal("Valorización de obra (CD + GG + U)", resto("valorizacion", "valorizacion")),
      principal("Reajuste neto de deducciones por adelantos", resto("reajuste", "reajuste")),
      ...conceptos("igv"),
      principal("Subtotal sin IGV", subtotal, true),
      principal(rotuloIgv, igv),
      principal("Total con IGV", importeVisible(subtotal + igv), true),
      ...conceptos("post"),
      principal(
        "Neto del contrato principal",
        importeVisible(f01.netoCalculado - de("subtotal") - de("igv")),
        true,
      ),
      ...adicionales.flatMap(filasDelBloque),
      {
        bloque: "F-01",
        concepto: "Neto de la liquidación (suma de los bloques)",
        importe: f01.netoCalculado,
        _tot: true,
      },
    ],
    nota: "Cada adicional: los importes por documento que el cálculo guardó en los cierres (su CD, GG propio, utilidad y fórmula), también si comparte una partida con la obra principal, la diferencia con su metrado final (con la utilidad y sus gastos generales) y el reajuste de sus partidas con la base de su fórmula (la propia o la del contrato). El contrato principal lleva el resto de cada fila del F-01, con la amortización de los adelantos, los mayores gastos generales y demás conceptos: los bloques suman el F-01.",
  };
}

/**
 * The general expenses row is left out when it is exactly zero; a negative balance is shown. The
 * total adds the subtotal and IGV already in the block, not the rows printed above.
 */
function filasDelBloque({ doc, valorizacion, reajuste, saldoGG, subtotal, igv }: Bloque): FilaFormato[] {
  const bloque = `Adicional ${doc}`;
  return [
    {
      bloque,
      concepto: "Valorización (CD con su GG y la utilidad; metrado final)",
      importe: valorizacion,
    },
    {
      bloque,
      concepto: "Reajuste de sus partidas (con su fórmula propia o la del contrato)",
      importe: reajuste,
    },
    ...(saldoGG === 0
      ? []
      : [{ bloque, concepto: "Gastos generales de su metrado final", importe: saldoGG }]),
    { bloque, concepto: "Subtotal sin IGV", importe: subtotal, _tot: true },
    { bloque, concepto: "IGV de los períodos y del ajuste final", importe: igv },
    { bloque, concepto: "Total con IGV", importe: importeVisible(subtotal + igv), _tot: true },
  ];
}
