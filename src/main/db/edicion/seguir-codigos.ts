// Lo suyo del presupuesto sigue al código que se cambia.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { clave, numeroDocumento, texto } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { marcasDe, quienesNombran } from "@marevia/shared/catalogo";
import type { FilaParcial } from "../filas/filas-db";
import type { ObraDb } from "../filas/obra-db";

/** Si otras filas la nombran por su código: cuando dos personas usan el mismo sin saberlo, siguen con la suya. */
export const tieneCitas = (tabla: string): boolean => marcasDe(tabla).identidad !== undefined;
export const llevaLoSuyo = (tabla: string): boolean => marcasDe(tabla).llevaLoSuyo === true;

type PorCodigo = ReadonlyMap<string, readonly FilaObra[]>;

/** De un listado que no cambió, cada campo se agrupa una vez. */
const porCampo = memorizar((_filas: readonly FilaObra[]) => new Map<string, PorCodigo>());

export function agrupadas(db: ObraDb, tabla: string, campo: string): PorCodigo {
  const filas = db.listado(tabla) as readonly FilaObra[];
  const suyas = porCampo(filas);
  const grupos = suyas.get(campo) ?? agruparPor(filas, fila => clave(fila[campo]));
  suyas.set(campo, grupos);
  return grupos;
}

export interface FilasQueSiguen {
  tabla: string;
  filas: readonly FilaParcial[];
}
interface CodigosCambiados {
  /** Las filas que pasan al código nuevo, por tabla. */
  siguen: readonly FilasQueSiguen[];
  /** Los de esta edición y los que esperaban por ella. */
  cambios: readonly CambioFila[];
  /** Los que todavía no tienen lo suyo en su código. */
  enEspera: readonly CambioFila[];
}

/**
 * Lo que sigue a los códigos cambiados: nada si el anterior sigue en uso o el nuevo ya lo citaba otra. El que se escribe
 * sobre uno en uso espera a que este se mueva, y termina como si los dos se hubieran cambiado de una vez.
 */
export function seguirCodigos(
  db: ObraDb,
  tabla: string,
  editados: readonly CambioFila[],
  esperaban: readonly CambioFila[],
): CodigosCambiados {
  if (!llevaLoSuyo(tabla) || !editados.some(cambiaCodigo))
    return { siguen: [], cambios: editados, enEspera: esperaban };
  const codigos = agrupadas(db, tabla, "cod");
  const propios = esperaban.filter(({ tbl }) => tbl === tabla);
  const esperan = queEsperan(db, tabla, propios, editados);
  const cambiados = [...sinLosDe(esperan, editados), ...esperan].filter(
    cambio => cambiaCodigo(cambio) && esLaMisma(tabla, cambio.antes, cambio.despues),
  );
  const citas = quienesNombran(tabla).map(([cita, campo]) => ({
    cita,
    campo,
    filas: agrupadas(db, cita, campo),
  }));
  const siguen = conLugar(cambiados, codigos, codigo => citas.some(({ filas }) => filas.has(codigo)));
  const conLoSuyo = siguen.filter(({ antes }) => codigoDe(antes) !== "");
  return {
    siguen: citas.map(({ cita, campo, filas }) => ({
      tabla: cita,
      filas: conLoSuyo.flatMap(({ antes, despues }) =>
        (filas.get(codigoDe(antes)) ?? []).map(({ id }) => ({ id, [campo]: texto(despues!.cod) })),
      ),
    })),
    cambios: [...sinLosDe(siguen, editados), ...siguen],
    enEspera: [...esperaban.filter(({ tbl }) => tbl !== tabla), ...sinLosDe(siguen, cambiados)],
  };
}

/** Lo que nombra a esa fila, con el código que se le repone; lo que es suyo ya la sigue. */
export function lineasCon(db: ObraDb, tabla: string, { cod }: FilaObra, repuesto: string): FilasQueSiguen[] {
  if (!tieneCitas(tabla) || llevaLoSuyo(tabla) || clave(cod) === "") return [];
  return quienesNombran(tabla).map(([cita, campo]) => ({
    tabla: cita,
    filas: (agrupadas(db, cita, campo).get(clave(cod)) ?? []).map(({ id }) => ({ id, [campo]: repuesto })),
  }));
}

export const codigoDe = (fila: FilaObra | null): string => clave(fila?.cod);

const cambiaCodigo = ({ antes, despues }: CambioFila): boolean =>
  despues !== null && texto(antes?.cod) !== texto(despues.cod);

/** La que no tenía código tampoco tenía nada suyo. */
export function esLaMisma(tabla: string, una: FilaObra | null, otra: FilaObra | null): boolean {
  const igual = (campo: string) => texto(una?.[campo]) === texto(otra?.[campo]);
  const { identidad = [], papel: campo } = marcasDe(tabla);
  const papel = campo && numeroDocumento(una?.[campo]);
  const porSuPapel = !!papel && papel === numeroDocumento(otra?.[campo!]);
  return codigoDe(una) === "" || porSuPapel || identidad.every(igual);
}

function sinLosDe(otros: readonly CambioFila[], cambios: readonly CambioFila[]): CambioFila[] {
  const ids = new Set(otros.map(({ id }) => id));
  return cambios.filter(({ id }) => !ids.has(id));
}

/**
 * Los que esperaban, como si recién ahora pasaran del código en que quedó lo suyo al que tienen: lo demás que se les
 * haya corregido entre tanto no los hace otros.
 */
function queEsperan(
  db: ObraDb,
  tabla: string,
  esperaban: readonly CambioFila[],
  editados: readonly CambioFila[],
): CambioFila[] {
  if (esperaban.length === 0) return [];
  const ediciones = new Map(editados.map(({ id, antes }) => [id, antes]));
  const previa = (fila: FilaObra) => (ediciones.has(fila.id) ? ediciones.get(fila.id)! : fila);
  const filas = new Map((db.listado(tabla) as readonly FilaObra[]).map(fila => [fila.id, fila]));
  const enSuCodigo = agruparPor([...filas.values()], fila => codigoDe(previa(fila)));
  const dejados = new Set(esperaban.map(({ antes }) => codigoDe(antes)));
  return esperaban.flatMap(({ tbl, id, antes, despues }) => {
    const codigo = codigoDe(despues);
    const fila = filas.get(id);
    if (!fila || codigoDe(previa(fila)) !== codigo) return [];
    // Si la otra se borró, la fila se quedó con lo que había en su código.
    const espera = codigo === "" || dejados.has(codigo) || enSuCodigo.get(codigo)!.length > 1;
    return espera ? { tbl, id, antes: antes && { ...previa(fila)!, cod: antes.cod! }, despues: fila } : [];
  });
}

/**
 * Los que pueden llevarse lo suyo: en su código anterior no queda nadie de quien también fuera, y el nuevo está libre o
 * lo deja otro que también se lleva lo suyo.
 */
function conLugar(
  cambiados: readonly CambioFila[],
  codigos: PorCodigo,
  citado: (codigo: string) => boolean,
): CambioFila[] {
  const ids = new Set(cambiados.map(({ id }) => id));
  const conDueno = (codigo: string) => codigos.get(codigo)?.some(({ id }) => !ids.has(id)) ?? false;
  let siguen = cambiados.filter(({ antes, despues }) => {
    const [previo, nuevo] = [codigoDe(antes), codigoDe(despues)];
    return nuevo !== "" && codigos.get(nuevo)?.length === 1 && (previo === "" || !conDueno(previo));
  });
  const dejados = new Set(siguen.map(({ antes }) => codigoDe(antes)));
  for (let eran = -1; eran !== siguen.length; ) {
    eran = siguen.length;
    // Al derecho y al revés: una fila de miles que se corre se resuelve en dos vueltas.
    siguen = siguen.toReversed().filter(({ antes, despues }) => {
      const nuevo = codigoDe(despues);
      const sigue = dejados.has(nuevo) || !citado(nuevo);
      if (!sigue) dejados.delete(codigoDe(antes));
      return sigue;
    });
  }
  return siguen;
}
