// Una obra que valoriza por separado su adicional y sus mayores metrados.

import type { ContextoSesion } from "../../db/apertura";
import type { ObraSesion } from "../../db/sesion";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";

const partida = (cod: string, cbase: number, pu: number, propio = {}) => ({
  ...{ item: `01.${cod}`, cod, desc: `Partida ${cod}`, und: "m3", cbase, pu, origen: "Base" },
  ...{ doc: "Contrato 015", fecha: "2024-02-10", estado: "Aprobado", ...propio },
});
const cambio = (tipo: string, par: string, cant: number, doc: string) => ({
  ...{ num: doc, tipo, par, cant, doc, fecha: "2024-03-10", estado: "Aprobado" },
});
const avance = (fecha: string, par: string, cant: number) => ({
  ...{ ref: `${par}-${fecha}`, fecha, par, cant, estado: "Aprobado", doc: "Planilla" },
});

/** A: 100 contratadas y 20 de mayor metrado; N: diez de un adicional con 8 % de gastos generales. */
const OBRA = {
  contrato: [
    partida("A", 100, 50),
    partida("B", 200, 33.33),
    partida("N", 0, 120.33, { origen: "Adicional", doc: "ad-01", gg_ad: 0.08 }),
  ],
  modif_docs: [{ cod: "MM-01", tipo: "Mayor metrado", as_aut: "12" }],
  modificaciones: [cambio("Mayor metrado", "A", 20, "MM-01"), cambio("Adicional", "N", 10, "ad-01")],
  avances: [
    avance("2024-03-20", "A", 110.5),
    avance("2024-03-20", "B", 33.333),
    avance("2024-03-20", "N", 4.01),
    avance("2024-04-20", "B", 20),
    avance("2024-05-20", "B", 20),
    avance("2024-05-20", "N", 2),
  ],
} as unknown as Tablas;

const PROYECTO = {
  regimen: "Ley 32069",
  modif_val: "Independiente",
  ad_dir: 1000,
  fecha_ad_dir: "2024-03-01",
  ded_ad: "No",
} as const;

/** `proyecto` cambia sus parámetros; las demás tablas reemplazan a las suyas. */
export const abrirObraPorTipos = (
  ctx: ContextoSesion,
  proyecto: object = {},
  tablas: Tablas = {},
): ObraSesion => abrirObra(ctx, { ...OBRA, ...tablas, proyecto: [{ ...PROYECTO, ...proyecto }] });
