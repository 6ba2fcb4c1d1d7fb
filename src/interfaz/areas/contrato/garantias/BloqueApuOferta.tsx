// Los análisis de precios unitarios (APU) de la oferta, comparados con los precios del contrato.
import { useMemo } from "react";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { numeroOGuion } from "../../../nucleo/formato";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import type { DatosGarantias } from "./BloqueOferta";

type ApuOferta = DatosGarantias["apuOferta"];
/**
 * The view brings no id of its own in this type; the component adds one from the partida code, so
 * codes must not repeat within the list.
 */
type Partida = ApuOferta["partidas"][number] & { id: string };

const PARTIDAS: readonly ColumnaTramos<Partida>[] = [
  { titulo: "Partida", campo: "par", ancho: 90 },
  { titulo: "Descripción", campo: "desc", ancho: 220, crecer: true },
  { titulo: "Und.", campo: "und", ancho: 56 },
  { titulo: "Insumos", campo: "lineas", formato: "num", dec: 0, ancho: 74 },
  { titulo: "PU del APU", campo: "puApu", formato: "num", ancho: 100 },
  {
    titulo: "PU en Contrato",
    // Only null means the partida is missing from the contract; a price of 0 goes through the
    // number format instead.
    celda: ({ puContrato }) => (puContrato === null ? "No está en Contrato" : numeroOGuion(puContrato)),
    num: true,
    ancho: 142,
  },
  { titulo: "Diferencia", campo: "diferencia", formato: "num", ancho: 94 },
];

/**
 * Marks differences above half a cent in either direction: 0.004 stays plain, -0.01 is marked. A
 * null difference counts as 0 and gets no mark.
 */
const porRevisar = ({ diferencia }: Partida) => (Math.abs(diferencia ?? 0) > 0.005 ? "est-rev" : undefined);

/** Qué sustenta el precio de cada partida del contrato. */
export function BloqueApuOferta({ filas, partidas, s10 }: ApuOferta) {
  // Memoised so the table receives the same array until partidas itself changes, instead of new
  // rows on each render.
  const comparadas = useMemo(() => partidas.map(partida => ({ ...partida, id: partida.par })), [partidas]);
  // Changes only the help text; the prices arrive already calculated. The two modes can differ:
  // three partials of 0.004 give 0.00 when each is rounded, but 0.01 when only the sum is.
  const redondeo = s10
    ? "Tipo S10: cantidad a 4 decimales y cada parcial al céntimo"
    : "Exacto: se redondea solo la suma";
  return (
    <BloqueGrilla
      titulo="APU de la oferta"
      ayuda={`Análisis de precios unitarios de la oferta del contratista: se importan con la oferta (hoja «APU» del Excel) y sustentan el precio unitario de cada partida de Contrato. El parcial y el precio unitario siguen el redondeo del APU de Proyecto (${redondeo}). Los APU del expediente técnico siguen en Partidas y APU.`}
      tabla="apu_oferta"
      permiso="garantias"
      filas={filas}
      filaNueva
      vacio="Sin análisis. Llegan con «Importar precios de la oferta», o péguelos desde Excel."
    >
      {comparadas.length > 0 && (
        <TablaTramos
          rotulo="Precios de la oferta y del contrato"
          columnas={PARTIDAS}
          filas={comparadas}
          claseFila={porRevisar}
        />
      )}
    </BloqueGrilla>
  );
}
