// El tren de actividades (Takt): cuánto se acorta el plazo si las cuadrillas avanzan por sectores.
import { useMemo, useState } from "react";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { formatoNumero, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { type FilaTren, MAX_VAGONES, simularTren } from "../calculo/tren";
import type { PropsGestion } from "../gestion";
import { useMetas } from "../metas";
import { Tarjetas } from "./piezas";

/**
 * Eight colours cover the largest division offered in SECTORES, so no two sectors share one.
 * Offering more than eight would make colours repeat unless the palette grows too.
 */
const PALETA_TREN = [
  "#2563eb",
  "#0d9488",
  "#d97706",
  "#7c3aed",
  "#e11d48",
  "#0284c7",
  "#4f46e5",
  "#15803d",
] as const;
/**
 * Sectors are numbered from 1, hence the subtraction: sector 1 takes index 0, sector 8 index 7,
 * and a sector 9 would wrap round to index 0. A sector 0 would give index -1 and no colour, which
 * the assertion would hide from the compiler.
 */
const colorSector = (sector: number): string => PALETA_TREN[(sector - 1) % PALETA_TREN.length]!;

/**
 * The values are text because the selectors work with strings; they become numbers only when
 * handed to simularTren.
 */
const SECTORES = [2, 3, 4, 5, 6, 8].map(n => [String(n), `${n} sectores`] as const);
const RITMOS = [
  ["1", "1 día / sector (Tren diario)"],
  ["2", "2 días / sector"],
  ["3", "3 días / sector"],
] as const;
/**
 * Pixels per day, shared by the header grid, the width of the column and the offset of each bar.
 * All three must use the same figure or the squares drift away from their day: a train of 7 days
 * takes 210 pixels.
 */
const ANCHO_DIA = 30;

/**
 * Used both in the bars and in the legend, so a sector has the same colour and number in both
 * places.
 */
const Sector = ({ n }: { n: number }) => (
  <i className="ges-sector" style={{ backgroundColor: colorSector(n) }}>
    S{n}
  </i>
);

/**
 * The columns are built by a function because the last one depends on the length of the train: its
 * header has one cell per day and its width grows with them.
 */
function columnasDe(dias: number): readonly ColumnaTramos<FilaTren>[] {
  return [
    {
      titulo: "Vagón / Actividad",
      ancho: 240,
      crecer: true,
      celda: ({ orden, codigo, nombre }) => `${orden}. ${codigo} · ${nombre}`,
    },
    {
      titulo: "Metrado Total",
      ancho: 106,
      num: true,
      celda: f => `${formatoNumero(f.metradoTotal)} ${f.unidad}`,
    },
    {
      titulo: "Metrado / Sector",
      ancho: 112,
      num: true,
      celda: f => `${formatoNumero(f.metradoPorSector)} ${f.unidad}`,
    },
    {
      titulo: "HH APU / Sector",
      ancho: 108,
      num: true,
      // Zero hours are shown as a dash, so a row without labour hours does not look like a
      // calculated result.
      celda: f => (f.hhPorSector > 0 ? `${formatoNumero(f.hhPorSector, 1)} hh` : "—"),
    },
    {
      titulo: "Cuadrilla eq.",
      ancho: 94,
      num: true,
      // Only null becomes a dash here; a crew of 0 would be printed as a number.
      celda: f => (f.cuadrillaPersonas === null ? "—" : `${formatoNumero(f.cuadrillaPersonas, 1)} pers.`),
    },
    {
      titulo: "Días",
      cabecera: (
        <span className="ges-dias-cab" style={{ gridTemplateColumns: `repeat(${dias}, ${ANCHO_DIA}px)` }}>
          {Array.from({ length: dias }, (_, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: un día es su lugar en el tren.
            <span key={i}>D{i + 1}</span>
          ))}
        </span>
      ),
      ancho: dias * ANCHO_DIA,
      clase: "ges-columna-dias ges-columna-tren",
      // Each position of sectoresPorDia is a day, holding the sector worked or null. The nulls are
      // not drawn; the leading ones turn into a left margin instead. For [null, null, 1, 2, 3, 4]
      // the first sector is at index 2, so the bar starts at 60 pixels, under D3, and runs to D6.
      // This relies on the worked days being consecutive: a null between two sectors would pull
      // the later squares one day to the left.
      celda: ({ sectoresPorDia }) => {
        const primero = sectoresPorDia.findIndex(sector => sector !== null);
        return (
          <span className="ges-tramo" style={{ marginLeft: primero * ANCHO_DIA }}>
            {sectoresPorDia.flatMap((sector, dia) =>
              // biome-ignore lint/suspicious/noArrayIndexKey: un día es su lugar en el tren.
              sector === null ? [] : <Sector key={dia} n={sector} />,
            )}
          </span>
        );
      },
    },
  ];
}

/** Cuánto se acorta la obra si las cuadrillas se siguen por sectores. */
export function TrenActividades({ gestion: { g } }: PropsGestion) {
  // An empty string stands for all the activities, matching the first option of the selector,
  // whose label announces the limit of MAX_VAGONES.
  const [frente, elegirFrente] = useState("");
  const [sectores, dividir] = useState("4");
  const [takt, marcar] = useState<string>("1");
  const { metasPartida: metas } = useMetas();
  // The selections are listed one by one as dependencies because the options object is new on each
  // render and would defeat the memo. Any change of front, sectors or pace simulates the whole
  // train again.
  const tren = useMemo(
    () => simularTren(g, metas, { frente, sectores: Number(sectores), takt: Number(takt) }),
    [g, metas, frente, sectores, takt],
  );
  // The tile gives the formula for the train: 5 activities over 4 sectors at a pace of 1 day make
  // (5 + 4 − 1) × 1 = 8 days, and 16 at a pace of 2. The legend and the tiles read sectors and
  // pace from this result, not from the selectors, so they describe what was actually simulated.
  const { totalDiasTren, plazoTradicionalDias, ahorroDias, ahorroPct, jornadaHoras, ritmoTaktDias } = tren;
  // Only the number of days shapes the columns, so choosing another front with a train of equal
  // length keeps the same array.
  const columnas = useMemo(() => columnasDe(totalDiasTren), [totalDiasTren]);
  return (
    <>
      <div className="banda">
        <SelectorCabecera
          rotulo="Frente / Paquete de trabajo"
          valor={frente}
          opciones={[
            ["", `Todas las actividades operativas (primeras ${MAX_VAGONES})`],
            ...g.frentes.map(f => [f.id, unirPuntos(f.codigo, f.nombre)] as const),
          ]}
          alCambiar={elegirFrente}
        />
        <SelectorCabecera
          rotulo="N° de Sectores (Lotes)"
          valor={sectores}
          opciones={SECTORES}
          alCambiar={dividir}
        />
        <SelectorCabecera rotulo="Ritmo Takt" valor={takt} opciones={RITMOS} alCambiar={marcar} />
        <span className="banda-nota">
          Balance de metrados, cuadrillas por sector (HH APU) y flujo continuo sin esperas entre partidas.
        </span>
      </div>
      <Tarjetas
        tarjetas={[
          {
            etq: "Lotes de transferencia",
            valor: textoConteo(tren.sectores, "sector", "sectores"),
            sub: `Ritmo Takt: ${ritmoTaktDias} d/sector · Jornada ${jornadaHoras} h`,
          },
          {
            etq: "Plazo con Tren Takt",
            valor: textoConteo(totalDiasTren, "día", "días"),
            sub: "Fórmula: (Actividades + Sectores − 1) × Takt",
          },
          {
            etq: "Plazo por lote tradicional",
            valor: textoConteo(plazoTradicionalDias, "día", "días"),
            sub: "Sin traslape por sectores",
          },
          {
            etq: "Compresión Lean lograda",
            valor: `${ahorroDias > 0 ? "−" : ""}${ahorroDias} d (${formatoNumero(ahorroPct, 1)} %)`,
            sub: "Reducción por flujo continuo de cuadrillas",
          },
        ]}
      />
      <p className="ges-leyenda">
        Leyenda de sectores:
        {Array.from({ length: tren.sectores }, (_, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: un sector es su número.
          <span key={i}>
            <Sector n={i + 1} />: Sector {i + 1}
          </span>
        ))}
      </p>
      <TablaTramos
        rotulo="Tren de actividades"
        columnas={columnas}
        filas={tren.filas}
        fijas={1}
        vacio={
          <p className="ges-sin-filas">
            Inicialice actividades operativas para simular el Tren de Actividades y el balance de cuadrillas
            por sector.
          </p>
        }
      />
    </>
  );
}
