// Lo que la obra gastó, sin IGV, y lo que cobró.
import type { Registro } from "./tipos";

/**
 * Lists the money that left and entered the site during the first two months. Expenses are built
 * through one small helper, while collections and the April paperwork are written out, joined by
 * period 1. Amounts spent exclude IGV, but the advance collected includes it, so the two sides
 * can't be subtracted as they stand.
 */
type Costo = Registro<"costos">;

/**
 * Takes tipo from the record's own type, so a misspelt category fails to compile.
 */
const gasto = (fecha: string, tipo: Costo["tipo"], doc: string, importe: number): Costo => ({
  fecha,
  tipo,
  doc,
  importe,
});

/**
 * May's materials contain the received purchases of gestion.ts: 4000 × 3.87 = 15 480 of steel, and
 * 500 × 28 + 8000 × 1.15 = 23 200 inside the 28 620. Changing a purchase means changing its
 * expense too.
 */
export const COSTOS: readonly Costo[] = [
  gasto("2026-04-08", "Material", "Madera, calamina y arpillera", 8_960),
  gasto("2026-04-17", "Material", "Acero, primera entrega", 10_850),
  gasto("2026-04-22", "Material", "Cemento y agregados de abril", 18_610),
  gasto("2026-04-30", "Mano de obra", "Planillas de abril", 26_740),
  gasto("2026-04-30", "Equipo", "Alquileres de abril", 4_620),
  gasto("2026-04-30", "Gasto general", "Ensayos de abril", 620),
  gasto("2026-05-12", "Material", "Acero, segunda entrega", 15_480),
  gasto("2026-05-20", "Material", "Cemento, agregados y ladrillo de mayo", 28_620),
  gasto("2026-05-30", "Mano de obra", "Planillas de mayo", 30_250),
  gasto("2026-05-30", "Equipo", "Alquileres de mayo", 3_140),
  gasto("2026-05-30", "Gasto general", "Ensayos de mayo", 740),
];

type Cobro = Registro<"cobros">;

/** Los 60 000 del adelanto con su IGV, 70 800, menos la detracción del 4 %, 2 832. */
export const COBRO_DEL_ADELANTO: Cobro = {
  fecha: "2026-03-30",
  concepto: "Adelanto directo",
  importe: 67_968,
  doc: "F001-00001",
};

/** Sus importes salen del cierre de abril. */
export const COBRO_DE_ABRIL: Cobro = { fecha: "2026-05-22", per: 1, doc: "F001-00002", vence: "2026-06-01" };

/**
 * The checklist travels as JSON text, so its keys are not checked by the compiler and must be kept
 * letter for letter, prefix included.
 */
export const TRAMITE_DE_ABRIL: Registro<"val_estado"> = {
  per: 1,
  version: 1,
  f_presenta: "2026-05-04",
  f_informe: "2026-05-08",
  f_12b: "2026-05-11",
  f_infobras: "2026-05-15",
  estado: "Pagada",
  checklist: JSON.stringify({
    "OP:Plano o croquis del avance": true,
    "OP:Acta de entrega de terreno": true,
  }),
};
