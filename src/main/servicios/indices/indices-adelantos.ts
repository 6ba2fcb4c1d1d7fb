// El índice del elemento a la fecha en que se pagó un adelanto para materiales.

import { datoDelAdelantoFijo } from "@marevia/shared/cierres/adelantos";
import { positivo } from "@marevia/shared/leer";
import type { FilaParcial } from "../../db/filas-db";
import { lectorDe } from "../../db/permisos";
import { periodosCerrados } from "../../db/reglas";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe, type Registro, texto } from "../filas";
import {
  codigoDe,
  INDICES_MONOMIO,
  type LectorIu,
  type Monomio,
  mesDelIndice,
  type Plaza,
  plazaDe,
  siPositivo,
} from "./indices-codigos";

/** Los que faltan en los adelantos registrados uno por uno. */
export function indicesDeAdelantos(
  sesion: ObraSesion,
  monomios: readonly Monomio[],
  biblioteca: LectorIu,
): FilaParcial[] {
  const proyecto: Registro = proyectoDe(sesion) ?? {};
  const conCierres = periodosCerrados(sesion.db).size > 0;
  return sesion.db.listado("adelantos").flatMap(adelanto => {
    const { id, tipo, fecha, iam, mono } = adelanto;
    if (tipo !== "Materiales" || positivo(iam) || !fecha) return [];
    // Al de la fecha del proyecto no le falta: los cierres lo amortizan con el índice del monomio.
    if (conCierres && fecha === proyecto.fecha_ad_mat) return [];
    if (datoDelAdelantoFijo(lectorDe(sesion.db), adelanto, "iam") !== undefined) return [];
    const monomio = delContrato(monomios, mono ?? proyecto.mono_mat);
    const plaza = plazaDelPago(proyecto, fecha);
    const valor = monomio && plaza && indiceDe(monomio, plaza, biblioteca);
    return valor ? [{ id, iam: valor }] : [];
  });
}

/** Los del adelanto único que se registra en Proyecto; solo mientras nada esté cerrado. */
export function indicesDelAdelantoUnico(
  sesion: ObraSesion,
  monomios: readonly Monomio[],
  biblioteca: LectorIu,
): FilaParcial | null {
  const proyecto: Registro = proyectoDe(sesion) ?? {};
  if (periodosCerrados(sesion.db).size > 0 || !positivo(proyecto.ad_mat)) return null;
  const monomio = delContrato(monomios, proyecto.mono_mat);
  const plaza = plazaDelPago(proyecto, proyecto.fecha_ad_mat);
  if (!monomio || !texto(monomio.iu2) || !plaza) return null;
  const valores = INDICES_MONOMIO.flatMap((indice): [string, number][] => {
    const valor = positivo(monomio[indice.iam]) ? null : publicado(monomio, indice, plaza, biblioteca);
    return valor === null ? [] : [[indice.iam, valor]];
  });
  return valores.length > 0 ? { id: monomio.id, ...Object.fromEntries(valores) } : null;
}

const delContrato = (monomios: readonly Monomio[], num: unknown): Monomio | undefined =>
  monomios.find(m => texto(m.formula) === "" && m.num === (siPositivo(num) ?? 1));

function plazaDelPago(proyecto: Registro, fecha: unknown): Plaza | null {
  const mes = mesDelIndice(fecha, false);
  try {
    return mes ? plazaDe(proyecto, mes) : null;
  } catch {
    return null;
  }
}

function publicado(
  monomio: Monomio,
  indice: (typeof INDICES_MONOMIO)[number],
  { area, mes, base }: Plaza,
  biblioteca: LectorIu,
): number | null {
  const cod = codigoDe(monomio, indice, base);
  return cod ? (biblioteca.valorIu(area, cod, mes, base)?.valor ?? null) : null;
}

/** El de un monomio ponderado es la media de los suyos, y los necesita todos. */
function indiceDe(monomio: Monomio, plaza: Plaza, biblioteca: LectorIu): number | null {
  if (!texto(monomio.iu2)) return publicado(monomio, INDICES_MONOMIO[0], plaza, biblioteca);
  let suma = 0;
  let pesos = 0;
  for (const indice of INDICES_MONOMIO) {
    if (!texto(monomio[indice.iu])) continue;
    const peso = siPositivo(monomio[indice.peso]);
    const valor = publicado(monomio, indice, plaza, biblioteca);
    if (peso === null || valor === null) return null;
    suma += peso * valor;
    pesos += peso;
  }
  return Math.round((suma / pesos) * 1e6) / 1e6;
}
