// Lo que los partes de campo confirman frente a lo aprobado como avance.
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { cantidadParte } from "@marevia/shared/gestion/modelo-partes";
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import { cifra } from "@marevia/shared/texto/formato-num";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import { clave, numero, proyectoDe, texto } from "../filas";
import { type ItemControl, informar, revisar } from "../item-control";

/** Una partida y un período en que lo aprobado y lo registrado en campo no coinciden. */
export interface ContrasteParte {
  par: string;
  per: number;
  avances: number;
  /** De los avances, lo que espera que alguien lo apruebe. */
  borrador: number;
  /**
   * Sum of the confirmed parts, rounded to four decimals.
   */
  partes: number;
  /**
   * Signed, avances minus partes: negative when the field recorded more than was approved.
   */
  dif: number;
  /**
   * A fraction, not a percentage: 0.057 is shown as 5.7 %.
   */
  pct: number;
}

/** La diferencia que no se observa. */
const TOLERANCIA_PARTES = 0.05;

/**
 * Four decimals keep binary residue from piling up in the running sums and in the difference.
 */
const r4 = (x: number): number => Math.round(x * 1e4) / 1e4;

/**
 * Adds both sources into one entry per period and item, then keeps the entries whose difference
 * exceeds the tolerance. Parts go first because they decide which items are looked up in the
 * progress table.
 */
export function partesVsAvances(
  sesion: ObraSesion,
  { actividades, partes }: DocumentoGestion,
): ContrasteParte[] {
  const { db } = sesion;
  if (partes.length === 0) return [];
  const unidades = new Map(db.listado("contrato").map(({ cod, und }) => [texto(cod), clave(und)]));
  const partidaDe = new Map(
    actividades.flatMap(({ id, partida, unidad }) => {
      // A unit missing on either side does not block the comparison; two different units do, since
      // their quantities cannot be subtracted. An activity left out here takes all its parts out
      // of the contrast.
      const [par, contratada] = [texto(partida), unidades.get(texto(partida))];
      const comparables = !clave(unidad) || !contratada || clave(unidad) === contratada;
      return par && comparables ? [[id, par] as const] : [];
    }),
  );

  const inicio = proyectoDe(sesion)?.inicio;
  const pares = new Map<string, Omit<ContrasteParte, "dif" | "pct">>();
  const sumar = (
    par: string,
    fecha: unknown,
    campo: "avances" | "borrador" | "partes",
    cantidad: number | null,
  ) => {
    // A date that yields no period, or a quantity that is not a number, adds nothing and creates
    // no entry.
    const per = periodoDeFecha(inicio, fecha);
    if (per === null || cantidad === null) return;
    const id = `${per}|${par}`;
    const suyo = pares.get(id) ?? { par, per, avances: 0, borrador: 0, partes: 0 };
    suyo[campo] = r4(suyo[campo] + cantidad);
    pares.set(id, suyo);
  };
  const conPartes = new Set<string>();
  for (const parte of partes) {
    // Unconfirmed parts and those of activities without a comparable item are dropped here.
    const par = parte.estado === "Confirmado" ? partidaDe.get(parte.actividad) : undefined;
    if (!par) continue;
    conPartes.add(par);
    sumar(par, parte.fecha, "partes", numero(cantidadParte(parte)));
  }
  // The filter is by item, not by month: once an item has a confirmed part, its progress in other
  // months counts too and can appear against zero parts. Items without confirmed parts are not
  // reported.
  if (conPartes.size > 0)
    for (const { estado, par, fecha, cant } of db.listado("avances"))
      if (estado !== "Rechazado" && conPartes.has(texto(par)))
        sumar(texto(par), fecha, estado === "Aprobado" ? "avances" : "borrador", numero(cant));

  return [...pares.values()]
    .flatMap(suyo => {
      // Dividing by the larger side keeps the result the same whichever side is ahead. With 0
      // against 5 the base is 5 and pct is 1; with zero on both sides pct is set to 0 to avoid
      // dividing by zero.
      const base = Math.max(Math.abs(suyo.avances), Math.abs(suyo.partes));
      const dif = r4(suyo.avances - suyo.partes);
      const pct = base === 0 ? 0 : Math.abs(dif) / base;
      return pct > TOLERANCIA_PARTES ? [{ ...suyo, dif, pct }] : [];
    })
    .sort((a, b) => a.per - b.per || a.par.localeCompare(b.par, "es"));
}

/** Una partida con avances escritos a mano y otros enviados desde el campo en el mismo período abierto. */
function posiblesDobles({ db }: ObraSesion, { actividades, partes }: DocumentoGestion): ItemControl[] {
  const enviados = partes.filter(({ estado, avanceExportado }) => estado === "Confirmado" && avanceExportado);
  if (enviados.length === 0) return [];
  // A progress row can be recognised as coming from a part by its id or by its reference, so both
  // kinds of key share this set.
  const deUnParte = new Set(enviados.map(parte => parte.avanceId || referenciaDe(parte)));
  const conPartes = new Set(enviados.map(({ actividad }) => porId(actividades).get(actividad)?.partida));
  const inicio = db.listado("proyecto")[0]?.inicio;
  const cerrados = periodosCerrados(db);
  const pares = new Map<string, { par: string; per: number; aMano: number; deCampo: number }>();
  for (const { id, ref, estado, par, fecha, cant } of db.listado("avances")) {
    const per = periodoDeFecha(inicio, fecha);
    const cuenta = estado !== "Rechazado" && (cant ?? 0) > 0 && conPartes.has(texto(par));
    // Rejected, zero and negative rows are ignored, and so are closed periods.
    if (!cuenta || per === null || cerrados.has(per)) continue;
    const clave = `${per}|${par}`;
    const suyo = pares.get(clave) ?? { par: texto(par), per, aMano: 0, deCampo: 0 };
    suyo[deUnParte.has(id) || deUnParte.has(texto(ref)) ? "deCampo" : "aMano"] += cant ?? 0;
    pares.set(clave, suyo);
  }
  // An entry needs quantity from both origins to be reported. For 1,400 by hand and 400 sent, the
  // item carries 1,800 as the sum and 1,400 as the larger of the two.
  return [...pares.values()]
    .filter(({ aMano, deCampo }) => aMano > 0 && deCampo > 0)
    .map(({ par, per, aMano, deCampo }) =>
      revisar(
        `Partida ${par}, período ${per}: ${cifra(aMano, 0, 3)} escritos a mano en Avances y ${cifra(deCampo, 0, 3)} enviados desde partes de campo; revise que no sea el mismo trabajo dos veces`,
        r4(aMano + deCampo),
        r4(Math.max(aMano, deCampo)),
        "Avances",
      ),
    );
}

/**
 * Possible duplicates come before the plain differences. Without a management document there is
 * nothing to compare and the list is empty.
 */
export const controlesLean = (sesion: ObraSesion, gestion?: DocumentoGestion | null): ItemControl[] =>
  !gestion ? [] : [...posiblesDobles(sesion, gestion), ...controlesContraste(sesion, gestion)];

const controlesContraste = (sesion: ObraSesion, gestion: DocumentoGestion): ItemControl[] =>
  partesVsAvances(sesion, gestion).map(({ par, per, avances, borrador, partes, pct }) => {
    // Here the difference is already above the tolerance. Drafts explain a shortfall when they
    // bring the total to 95 % of the parts: with 50 in parts, none approved and 50 in draft, 50 ≥
    // 47.5 points to the draft, whereas a rejected row adds nothing and leads to the last advice.
    const consejo =
      avances > partes
        ? "revise si un avance escrito a mano duplica lo enviado desde un parte"
        : avances + borrador >= partes * (1 - TOLERANCIA_PARTES)
          ? "su avance espera en Borrador: apruébelo en Avances"
          : "hay producción de campo sin avance";
    return informar(
      `Partida ${par}, período ${per}: avances aprobados ${cifra(avances, 0, 3)} frente a partes confirmados ${cifra(partes, 0, 3)} (diferencia de ${(pct * 100).toFixed(1)} %, más del 5 %); ${consejo}`,
      avances,
      partes,
      "Avances",
    );
  });
