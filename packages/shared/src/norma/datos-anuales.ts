// Lo que el Estado fija cada año: al publicarse uno nuevo se agrega su línea.

interface DatosDelAnio {
  /** Unidad impositiva tributaria, en soles. */
  readonly uit: number;
  /** Cuantía desde la que la obra lleva supervisor, en soles, y la ley de presupuesto que la fija. */
  readonly supervisor: number;
  readonly normaSupervision: string;
}

const DATOS: Readonly<Record<string, DatosDelAnio>> = {
  2020: { uit: 4300, supervisor: 4_300_000, normaSupervision: "DU 014-2019, art. 18.a" },
  2021: { uit: 4400, supervisor: 4_300_000, normaSupervision: "Ley 31084, art. 17.a" },
  2022: { uit: 4600, supervisor: 4_300_000, normaSupervision: "Ley 31365, art. 17.a" },
  2023: { uit: 4950, supervisor: 4_300_000, normaSupervision: "Ley 31638, art. 17.a" },
  2024: { uit: 5150, supervisor: 4_300_000, normaSupervision: "Ley 31953, art. 17.a" },
  2025: { uit: 5350, supervisor: 4_300_000, normaSupervision: "Ley 32185, art. 14.a" },
  2026: { uit: 5500, supervisor: 4_300_000, normaSupervision: "Ley 32513, art. 14.a" },
};

/** Los del año con que empieza la fecha; null si no están. */
export const datosDelAnio = (fecha: unknown): DatosDelAnio | null =>
  DATOS[/^\d{4}/.exec(String(fecha ?? "").trim())?.[0] ?? ""] ?? null;

/** La UIT de esa fecha; sin ella, la de 2026. */
export const uitDeFecha = (fecha: unknown): number => (datosDelAnio(fecha) ?? DATOS[2026]!).uit;
