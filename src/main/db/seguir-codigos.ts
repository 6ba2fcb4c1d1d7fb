// Lo suyo del presupuesto sigue al código que se cambia.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import type { FilaParcial } from "./filas-db";
import type { ObraDb } from "./obra-db";

/** Lo que es suyo: con el código anterior quedaría donde nadie lo ve, o sin cálculo. */
export const SIGUEN = {
  partidas: [
    ["apu", "par"],
    ["metrados", "par"],
    ["metrados", "vinc"],
  ],
  recursos: [
    ["apu", "rec"],
    ["cotizaciones", "rec"],
  ],
  subpresupuestos: [
    ["partidas", "subp"],
    ["contrato", "subp"],
    ["gg_desagregado", "pres"],
    ["gg_desagregado", "asig"],
  ],
} as const;
/** Con otro nombre u otra unidad ya es otra cosa, y lo del código anterior no es suyo. */
const IDENTIDAD = ["tipo", "desc", "und"];

export const llevaLoSuyo = (tabla: string): tabla is keyof typeof SIGUEN => Object.hasOwn(SIGUEN, tabla);

type PorCodigo = ReadonlyMap<string, readonly FilaObra[]>;

export const agrupadas = (db: ObraDb, tabla: string, campo: string): PorCodigo =>
  agruparPor(db.listado(tabla) as readonly FilaObra[], fila => clave(fila[campo]));

interface CodigosCambiados {
  /** Las filas que pasan al código nuevo, por tabla. */
  siguen: readonly { tabla: string; filas: readonly FilaParcial[] }[];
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
  const esperan = queEsperan(
    db,
    esperaban.filter(({ tbl }) => tbl === tabla),
    editados,
    codigos,
  );
  const cambiados = [...sinLosDe(esperan, editados), ...esperan].filter(
    cambio => cambiaCodigo(cambio) && esLaMisma(cambio),
  );
  const citas = SIGUEN[tabla].map(([cita, campo]) => ({ cita, campo, filas: agrupadas(db, cita, campo) }));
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

const codigoDe = (fila: FilaObra | null): string => clave(fila?.cod);

const cambiaCodigo = ({ antes, despues }: CambioFila): boolean =>
  despues !== null && texto(antes?.cod) !== texto(despues.cod);

/** La que no tenía código tampoco tenía nada suyo. */
export const esLaMisma = ({ antes, despues }: CambioFila): boolean =>
  codigoDe(antes) === "" || IDENTIDAD.every(campo => texto(antes![campo]) === texto(despues![campo]));

function sinLosDe(otros: readonly CambioFila[], cambios: readonly CambioFila[]): CambioFila[] {
  const ids = new Set(otros.map(({ id }) => id));
  return cambios.filter(({ id }) => !ids.has(id));
}

/** Los que esperaban, como si recién ahora pasaran del código en que quedó lo suyo al que tienen. */
function queEsperan(
  db: ObraDb,
  esperaban: readonly CambioFila[],
  editados: readonly CambioFila[],
  codigos: PorCodigo,
): CambioFila[] {
  if (esperaban.length === 0) return [];
  const ediciones = new Map(editados.map(cambio => [cambio.id, cambio]));
  const dejados = new Set(
    [...sinLosDe(esperaban, editados), ...esperaban].map(({ antes }) => codigoDe(antes)),
  );
  return esperaban.flatMap(({ tbl, id, antes, despues }) => {
    const puesto = codigoDe(despues);
    const actual = db.obtener(tbl, id) as FilaObra | null;
    if (codigoDe(ediciones.get(id)?.antes ?? actual) !== puesto) return [];
    const otras = (codigos.get(puesto)?.length ?? 0) - (codigoDe(actual) === puesto ? 1 : 0);
    // Si la otra se borró, la fila se quedó con lo que había en su código.
    const espera = puesto === "" || dejados.has(puesto) || otras > 0;
    return espera ? { tbl, id, antes, despues: actual } : [];
  });
}

/** Los que dejan libre el código que otro toma; si uno se queda, también el que iba a su lugar. */
function conLugar(
  cambiados: readonly CambioFila[],
  codigos: PorCodigo,
  citado: (codigo: string) => boolean,
): CambioFila[] {
  const dejados = new Set(cambiados.map(({ antes }) => codigoDe(antes)));
  const tomados = new Set(cambiados.map(({ despues }) => codigoDe(despues)));
  let siguen = [...cambiados];
  for (let eran = -1; eran !== siguen.length; ) {
    eran = siguen.length;
    // Al derecho y al revés: una fila de miles que se corre se resuelve en dos vueltas.
    siguen = siguen.toReversed().filter(({ antes, despues }) => {
      const [previo, nuevo] = [codigoDe(antes), codigoDe(despues)];
      const sigue =
        nuevo !== "" &&
        (previo === "" || !codigos.has(previo) || tomados.has(previo)) &&
        codigos.get(nuevo)?.length === 1 &&
        (dejados.has(nuevo) || !citado(nuevo));
      if (!sigue) {
        dejados.delete(previo);
        tomados.delete(nuevo);
      }
      return sigue;
    });
  }
  return siguen;
}
