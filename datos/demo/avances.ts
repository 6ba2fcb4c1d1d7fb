// Lo ejecutado en abril y mayo de 2026, un poco por delante del programa.
interface Jornada {
  /**
   * Same day as the log entry that asiento points to; entry 6, for instance, is also dated
   * 2026-04-10.
   */
  fecha: string;
  planilla: string;
  /** Asiento del cuaderno en que consta. */
  asiento: string;
  /**
   * Quantity done since the previous sheet, not a running total: 02.01.02 has 30 in April and 28
   * in May, 58 in all.
   */
  partidas: { readonly [item: string]: number };
}

/**
 * The sheets go by date. The last one must agree with the daily output in COMPROMISOS of
 * gestion.ts: its 78 for 03.01.02 is task A02's 20 + 18 in one week plus 20 + 20 in the next.
 */
export const AVANCES: readonly Jornada[] = [
  {
    fecha: "2026-04-10",
    planilla: "Planilla 01",
    asiento: "6",
    partidas: { "01.01.01": 1, "01.01.02": 48, "01.01.03": 124, "01.01.04": 1150, "01.02.01": 13 },
  },
  {
    fecha: "2026-04-18",
    planilla: "Planilla 02",
    asiento: "7",
    partidas: { "01.01.05": 430, "01.02.02": 0.3, "02.01.01": 143.57, "02.02.01": 57.2 },
  },
  {
    fecha: "2026-04-30",
    planilla: "Planilla 03",
    asiento: "8",
    partidas: {
      "02.01.02": 30,
      "02.01.05": 66,
      "02.02.02": 35,
      "02.03.01": 28.6,
      "02.03.02": 530.8,
      "02.03.03": 5.6,
      "02.03.04": 44,
      "02.03.05": 520,
      "02.03.08": 1100,
    },
  },
  {
    fecha: "2026-05-16",
    planilla: "Planilla 04",
    asiento: "13",
    partidas: {
      "01.01.05": 410,
      "01.02.01": 13,
      "01.02.02": 0.2,
      "02.01.02": 28,
      "02.01.05": 41,
      "02.02.03": 9.07,
      "02.02.04": 72.57,
      "02.03.03": 4.47,
      "02.03.04": 36.56,
      "02.03.05": 442,
      "02.03.06": 13,
      "02.03.07": 162,
      "02.03.08": 990.25,
    },
  },
  {
    fecha: "2026-05-30",
    planilla: "Planilla 05",
    asiento: "15",
    partidas: {
      "02.03.09": 10.2,
      "02.03.10": 70,
      "02.03.11": 1400,
      "03.01.01": 60,
      "03.01.02": 78,
      "04.06.01": 5,
      "04.06.02": 3,
      "04.06.03": 30,
    },
  },
];
