// Precios pactados después del presupuesto base: llevados a su mes, el reajuste no se paga dos veces.

import { centimos } from "@marevia/shared/base/centimos";
import { isIsoDate } from "@marevia/shared/base/dates";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { claveRegimen } from "@marevia/shared/norma/regimen";
import { clave, deCodigo, type Lectura, numero, proyectoDe, type Registro, texto } from "../filas";

/** Primer mes de los índices con base en diciembre de 2025. */
const CAMBIO_DE_BASE = "202601";

const dia = (v: unknown): string => texto(v).slice(0, 10);
const mes = (v: unknown): string => texto(v).slice(0, 7);

/**
 * El precio al mes del presupuesto base. `enlace` es el índice de diciembre de 2025 en la base anterior: sin
 * él, dos índices de bases distintas no se comparan.
 */
export function deflactarPrecioPactado(
  pactado: number | null,
  io: number | null,
  ip: number | null,
  enlace: number | null,
  mesBase: unknown,
  mesPactado: unknown,
): number | null {
  if (pactado === null || !io || io < 0 || !ip || ip < 0) return null;
  const [base, acuerdo] = [mesBase, mesPactado].map(v => mes(v).replace("-", ""));
  const conMeses = [base!, acuerdo!].every(m => /^\d{6}$/.test(m));
  if (!conMeses || base! >= CAMBIO_DE_BASE || acuerdo! < CAMBIO_DE_BASE) return centimos(pactado * (io / ip));
  if (!enlace || enlace < 0) return null;
  return centimos(pactado * ((io * 100) / enlace / ip));
}

/** "[Deflactación 2025-06 2026-02 120.50 98.2 104.1 101.3] documento": mes base, mes pactado, precio, Io, Ip y enlace. */
const MARCA = /^\[Deflactación (\d{4}-\d{2}) (\d{4}-\d{2}) ([\d.]+) ([\d.]+) ([\d.]+)(?: ([\d.]+))?\]\s+\S/;

/** El motor usa siempre el precio guardado; la marca solo prueba de dónde salió. */
function recursoDeflactado(
  fila: Registro,
  fechaPpto: unknown,
): { precio: number | null; deflactado: boolean } {
  const precio = numero(fila.precio);
  const marca = MARCA.exec(texto(fila.sust) || texto(fila.acta));
  if (!marca || precio === null) return { precio, deflactado: false };
  const [, mesBase, mesPactado, ...cifras] = marca;
  const [pactado, io, ip, enlace] = cifras.map(cifra => (cifra === undefined ? null : numero(Number(cifra))));
  const alMesBase = deflactarPrecioPactado(
    pactado ?? null,
    io ?? null,
    ip ?? null,
    enlace ?? null,
    fechaPpto,
    fila.fecha_precio,
  );
  const deflactado =
    mesBase === mes(fechaPpto) &&
    mesPactado === mes(fila.fecha_precio) &&
    Number(pactado) > 0 &&
    Number(alMesBase) > 0 &&
    alMesBase === precio;
  return { precio, deflactado };
}

interface PrecioSinDeflactar {
  cod: string;
  fecha: string;
}

/** Los recursos de esas partidas con precio posterior al presupuesto base que no se llevó a su mes. */
export function recursosPactadosSinDeflactar(
  sesion: Lectura,
  codsPartidas: ReadonlySet<string>,
): PrecioSinDeflactar[] {
  const proyecto = proyectoDe(sesion);
  const base = dia(proyecto?.fecha_ppto);
  if (!isIsoDate(base) || claveRegimen(proyecto?.regimen) === "Privado") return [];
  const apu = sesion.db.listado("apu");
  const usados = new Set(
    [...codsPartidas].flatMap(par => deCodigo(apu, "par", par).map(({ rec }) => clave(rec))),
  );
  const hallados = new Map<string, PrecioSinDeflactar>();
  for (const recurso of sesion.db.listado("recursos")) {
    const cod = clave(recurso.cod);
    const fecha = dia(recurso.fecha_precio);
    if (!usados.has(cod) || hallados.has(cod) || !isIsoDate(fecha) || fecha <= base) continue;
    if (!recursoDeflactado(recurso, base).deflactado)
      hallados.set(cod, { cod: texto(recurso.cod), fecha: texto(recurso.fecha_precio) });
  }
  return [...hallados.values()];
}

export const listaDePrecios = (precios: readonly PrecioSinDeflactar[]): string =>
  precios.map(({ cod, fecha }) => `${cod} (${fechaPe(fecha)})`).join(", ");
