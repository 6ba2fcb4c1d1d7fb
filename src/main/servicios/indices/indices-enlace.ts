// El enlace de una fórmula en base julio de 1992 con los índices que se publican desde enero de 2026.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import { claveFormula, formulasUsadas } from "@marevia/shared/cierres/formulas";
import { hayCierres } from "@marevia/shared/cierres/politica";
import { areaIuValida } from "@marevia/shared/indices/iu";
import { cifra } from "@marevia/shared/texto/formato-num";
import { lectorDe, permisoVigente } from "../../db/edicion/permisos";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe, texto } from "../filas";
import { segun } from "../item-control";
import { codigoEnBase, exigirMonomios, INDICES_MONOMIO, type LectorIu, siPositivo } from "./indices-codigos";

interface SinEnlace {
  num: number;
  iu: string;
}
interface EnlaceConservado extends SinEnlace {
  registrado: number;
  publicado: number;
}
interface ResultadoEnlace {
  /** Monomios con su primer índice enlazado. */
  completados: number;
  faltantes: SinEnlace[];
  conservados?: EnlaceConservado[];
  informativo?: string;
}

/**
 * Gives each monomio its base 2025 code and, for each of its indices, the value published for
 * December 2025 on the 1992 base. The checks that can throw come first and all rows go in one
 * guardarFilas, so a missing area or formula leaves the obra as it was.
 */
export function enlazarBaseIu(sesion: ObraSesion, biblioteca: LectorIu): ResultadoEnlace {
  const proyecto = proyectoDe(sesion);
  if (texto(proyecto?.base_io) === "2025") {
    const informativo = "La fórmula ya está en base diciembre 2025; no necesita enlace.";
    return { completados: 0, faltantes: [], informativo };
  }
  const area = texto(proyecto?.area_iu);
  if (!areaIuValida("1992", area)) {
    throw new ErrorUsuario("Elija el área geográfica base julio 1992 en Proyecto.");
  }
  const monomios = exigirMonomios(sesion);

  // Formulas whose registered values must not move, by claveFormula; worked out once, since the
  // answer is the same for each monomio.
  const fijas = formulasFijas(sesion);
  const conservados: EnlaceConservado[] = [];
  const faltantes: SinEnlace[] = [];
  let completados = 0;
  const filas = monomios.map(monomio => {
    // iu25 is saved even when no value is published or the registered one is kept.
    const fila: { id: string; [campo: string]: string | number } = {
      id: monomio.id,
      iu25: codigoEnBase(monomio, "2025"),
    };
    for (const { iu: campo, dic25 } of INDICES_MONOMIO) {
      const iu = texto(monomio[campo]);
      if (!iu) continue;
      const suyo = { num: monomio.num, iu };
      const publicado = biblioteca.valorIu(area, iu, "202512", "1992")?.valor;
      const registrado = siPositivo(monomio[dic25]);
      // Without a publication a registered value stays and is not reported; only an empty one
      // counts as missing.
      if (publicado === undefined) {
        if (registrado === null) faltantes.push(suyo);
        continue;
      }
      // In a fixed formula, 400 registered against 1259.64 published is kept and listed. A
      // difference within 1e-9 counts as linked without rewriting the value; in the other cases
      // the published value overwrites whatever was registered.
      if (registrado !== null && fijas.has(claveFormula(monomio.formula))) {
        if (Math.abs(registrado - publicado) > 1e-9) {
          conservados.push({ ...suyo, registrado, publicado });
          continue;
        }
      } else fila[dic25] = publicado;
      // Only the first index counts, so a monomio with two codes adds one at most; the continue
      // statements above keep missing and conserved ones out.
      if (campo === "iu") completados++;
    }
    return fila;
  });
  sesion.guardarFilas("reajuste_monomio", filas, "Enlazar a base diciembre 2025");
  if (conservados.length === 0) return { completados, faltantes };
  const informativo = explicar(completados, conservados, faltantes);
  return { completados, faltantes, conservados, informativo };
}

/** Sin un documento que lo ordene, lo que ya entró en un K cerrado no se mueve. */
function formulasFijas({ db }: ObraSesion): ReadonlySet<string> {
  const lector = lectorDe(db);
  // Either permit in force frees all formulas at once, as does having no closures; the empty set
  // then lets the loop overwrite registered values.
  const libre = !hayCierres(lector) || permisoVigente(db, "formula") || permisoVigente(db, "indices");
  return libre ? new Set() : formulasUsadas(lector);
}

function explicar(
  n: number,
  conservados: readonly EnlaceConservado[],
  faltantes: readonly SinEnlace[],
): string {
  // The amounts carry at least two decimals: 400 prints as 400.00 and 1259.64 as 1,259.64.
  const lista = conservados.map(
    ({ num, iu, registrado, publicado }) =>
      `monomio ${num} (IU ${iu}: registrado ${cifra(registrado, 2, 4)}, publicado ${cifra(publicado, 2, 4)})`,
  );
  const faltan = faltantes.map(({ num, iu }) => `monomio ${num} (IU ${iu})`).join(", ");
  return [
    `${n} ${segun(n, "monomio enlazado", "monomios enlazados")} a base diciembre 2025.`,
    `Hay períodos cerrados: se conservó el «IU dic-2025 (base 1992)» ya registrado de ${lista.join(", ")}, porque ya entró en el K de los cerrados. Si el INEI corrigió ese índice o un documento rectifica la fórmula, use «Cambios contractuales…» en Proyecto (Corregir índice publicado o Rectificar fórmula polinómica) y vuelva a enlazar.`,
    ...(faltan ? [`Falta IU dic-2025 en base 1992: ${faltan}.`] : []),
  ].join(" ");
}
