// El índice del elemento a la fecha en que se pagó un adelanto para materiales.

import { positivo } from "@marevia/shared/base/leer";
import { datoDelAdelantoFijo } from "@marevia/shared/cierres/adelantos";
import { f2 } from "@marevia/shared/texto/formato-num";
import { lectorDe } from "../../db/edicion/permisos";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe, type Registro, texto } from "../filas";
import {
  codigoDe,
  INDICES_MONOMIO,
  indiceDeFecha,
  type LectorIu,
  type Monomio,
  mesDelIndice,
  type Plaza,
  plazaDe,
  siPositivo,
} from "./indices-codigos";

/**
 * Los que faltan en los adelantos registrados uno por uno, y los que trajo el programa para una fecha que después
 * se corrigió. Los escritos a mano que no son los de su fecha van a `conservados`.
 */
export function indicesDeAdelantos(
  sesion: ObraSesion,
  monomios: readonly Monomio[],
  biblioteca: LectorIu,
  conservados: string[],
): FilaParcial[] {
  const proyecto: Registro = proyectoDe(sesion) ?? {};
  const conCierres = periodosCerrados(sesion.db).size > 0;
  return sesion.db.listado("adelantos").flatMap(adelanto => {
    const { id, tipo, numero, fecha, iam, mono } = adelanto;
    if (tipo !== "Materiales" || !fecha) return [];
    // Al de la fecha del proyecto no le falta: los cierres lo amortizan con el índice del monomio.
    if (conCierres && fecha === proyecto.fecha_ad_mat) return [];
    if (datoDelAdelantoFijo(lectorDe(sesion.db), adelanto, "iam") !== undefined) return [];
    const monomio = delContrato(monomios, mono ?? proyecto.mono_mat);
    const mes = mesDelIndice(fecha, false);
    if (!monomio || !mes) return [];
    const { valor, publicado } = indiceDeFecha(siPositivo(iam), mes, en => {
      const plaza = plazaEn(proyecto, en);
      return plaza && indiceDe(monomio, plaza, biblioteca);
    });
    if (publicado !== undefined)
      conservados.push(
        textoConservado(`Adelanto para materiales N° ${texto(numero) || "—"}`, iam, publicado),
      );
    return valor === siPositivo(iam) ? [] : [{ id, iam: valor }];
  });
}

const textoConservado = (que: string, escrito: number | null, publicado: number): string =>
  `${que}: se conservó el índice escrito a mano (${f2(escrito)}; el publicado de su fecha es ${f2(publicado)})`;

/** Los del adelanto único que se registra en Proyecto; solo mientras nada esté cerrado. */
export function indicesDelAdelantoUnico(
  sesion: ObraSesion,
  monomios: readonly Monomio[],
  biblioteca: LectorIu,
  conservados: string[],
): FilaParcial | null {
  const proyecto: Registro = proyectoDe(sesion) ?? {};
  if (periodosCerrados(sesion.db).size > 0 || !positivo(proyecto.ad_mat)) return null;
  const monomio = delContrato(monomios, proyecto.mono_mat);
  const mes = mesDelIndice(proyecto.fecha_ad_mat, false);
  if (!monomio || !texto(monomio.iu2) || !mes) return null;
  const valores: Record<string, number | null> = {};
  for (const indice of INDICES_MONOMIO) {
    const escrito = siPositivo(monomio[indice.iam]);
    const { valor, publicado: otro } = indiceDeFecha(escrito, mes, en => {
      const plaza = plazaEn(proyecto, en);
      return plaza && publicado(monomio, indice, plaza, biblioteca);
    });
    if (otro !== undefined)
      conservados.push(textoConservado(`Adelanto para materiales, IU ${monomio[indice.iu]}`, escrito, otro));
    if (valor !== escrito) valores[indice.iam] = valor;
  }
  return Object.keys(valores).length > 0 ? { id: monomio.id, ...valores } : null;
}

const delContrato = (monomios: readonly Monomio[], num: unknown): Monomio | undefined =>
  monomios.find(m => texto(m.formula) === "" && m.num === (siPositivo(num) ?? 1));

function plazaEn(proyecto: Registro, mes: string): Plaza | null {
  try {
    return plazaDe(proyecto, mes);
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
