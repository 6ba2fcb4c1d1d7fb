// Cómo dicen los informes qué hicieron con el término los días de suspensión aplicados en Proyecto.
import { suspensionesDelPlazo, tramosDeSuspension } from "@marevia/engine/compute/suspensiones";
import { fechaPe, sumarDias } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { type Lectura, proyectoDe, texto } from "../filas";
import { conMayuscula, dia, enDias, serieDe } from "./observar";

export interface NotaSuspension {
  /** Días aplicados que corren el término vigente. */
  corre: number;
  /** Días de suspensiones que empiezan después de él. */
  posteriores: number;
  /** Vacía cuando no hay nada que decir. */
  nota: string;
}

const NINGUNA: NotaSuspension = { corre: 0, posteriores: 0, nota: "" };

/** Un número guardado como texto también cuenta. */
const escrito = (valor: unknown): number | null => {
  const n = texto(valor) === "" ? Number.NaN : Number(valor);
  return Number.isFinite(n) ? n : null;
};

export function suspensionDelTermino(sesion: Lectura): NotaSuspension {
  const proyecto = proyectoDe(sesion);
  const aplicados = Math.max(0, Math.trunc(escrito(proyecto?.dias_susp) ?? 0));
  if (aplicados === 0) return NINGUNA;
  const filas = sesion.db.listado("suspensiones");
  const inicio = serieDe(dia(proyecto?.inicio));
  const { corre, posteriores } = suspensionesDelPlazo(inicio, escrito(proyecto?.plazo), aplicados, filas);
  const partes = [
    ...(corre > 0
      ? [`${enDias(corre)} de suspensión del plazo corren el término vigente sin cambiar el plazo en días`]
      : []),
    ...(posteriores > 0
      ? [`${enDias(posteriores)} de suspensión posteriores al término no lo corren y no cuentan como atraso`]
      : []),
  ];
  if (partes.length === 0) return NINGUNA;
  const norma = cita(proyecto, "RLGCP 107 y 202", "RLCE 178", "según el contrato");
  const nota = `${partes.join("; ")}${detalle(sesion, tramosDeSuspension(inicio, filas).tramos.length)}; ${norma}`;
  return { corre, posteriores, nota };
}

function detalle({ db }: Lectura, tramos: number): string {
  const cerradas = db
    .listado("suspensiones")
    .map(({ cod, f_ini, f_reinicio }) => ({ cod: texto(cod), desde: dia(f_ini), reinicio: dia(f_reinicio) }))
    .filter(({ desde, reinicio }) => desde && reinicio > desde)
    .sort((a, b) => (a.desde < b.desde ? -1 : a.desde > b.desde ? 1 : 0));
  if (cerradas.length === 0) return "";
  const lista = cerradas.map(
    ({ cod, desde, reinicio }) =>
      `${cod || "sin N°"}, del ${fechaPe(desde)} al ${fechaPe(sumarDias(reinicio, -1))}`,
  );
  const repetidos =
    tramos > 0 && cerradas.length > tramos ? "; los días superpuestos se cuentan una sola vez" : "";
  return ` (${lista.join("; ")}${repetidos})`;
}

/** Para las tablas de rótulo y valor: ninguna fila cuando no hay nota. */
export function filaSuspension(sesion: Lectura): [rotulo: string, valor: string][] {
  const { nota } = suspensionDelTermino(sesion);
  return nota ? [["Suspensión del plazo", conMayuscula(nota)]] : [];
}
