// Paso de una obra a la versión de cálculo 2, donde cada período se reajusta con el índice del mes de pago.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { texto } from "@marevia/shared/base/leer";
import { ACCION_MIGRACION_V2 } from "@marevia/shared/cierres/anotaciones";
import { type ConRegimen, cita } from "@marevia/shared/norma/regimen";
import { esCerradoExacto, perDe } from "../compute/cerrados";
import { completa } from "../compute/completa";
import type { FilaEntrada } from "../entrada";
import type { EntradaParcial, FilaSalida, ObraInput, OpcionesOperacion, ResultadoOperacion } from "../tipos";
import { idGen, negar, nextOrd, registro } from "./comun";

export const citaIndiceMesPago = (regimen: ConRegimen): string =>
  cita(regimen, "RLGCP 209.2", "RLCE 38.3", "D.S. 011-79-VC, art. 7 A a, como referencia");

/**
 * Rows without a period count as 0, so an empty table gives 0 and the shifting loop does not run.
 */
const ultimoPeriodo = (filas: readonly FilaEntrada[]): number =>
  filas.reduce((mayor, f) => Math.max(mayor, perDe(f) ?? 0), 0);

type Valores = { readonly [campo: string]: FilaSalida[string] };

/**
 * Corre una serie un mes: cada período toma los valores del siguiente y el último queda sin ellos.
 * `fija` son los campos que identifican la serie en una fila nueva.
 */
function correr(
  serie: readonly FilaEntrada[],
  campos: readonly string[],
  hasta: number,
  fija: Valores,
  nueva: () => { id: string; ord: number },
): FilaSalida[] {
  // On a repeated period the first row wins. Rows without a period sit under null, which the loop
  // does not look up.
  const porPeriodo = new Map<number | null, FilaEntrada>();
  for (const f of serie) if (!porPeriodo.has(perDe(f))) porPeriodo.set(perDe(f), f);
  const filas: FilaSalida[] = [];
  // Values are read from the original rows and not from those already built, so each moves one
  // month only: 101, 102, 103 give 102, 103, null.
  for (let per = 1; per <= hasta; per++) {
    const actual = porPeriodo.get(per);
    const siguiente = porPeriodo.get(per + 1);
    // A gap with neither this period nor the next produces no row.
    if (!actual && !siguiente) continue;
    const valores = Object.fromEntries(campos.map(c => [c, siguiente?.[c] ?? null])) as Valores;
    // The shifted values are spread last so they replace the old ones, while an existing row keeps
    // its id and its other fields.
    filas.push({ ...(actual ?? { ...nueva(), ...fija, per }), ...valores } as FilaSalida);
  }
  return filas;
}

/**
 * The limit is the last period of the whole table, not of each series; a shorter series ends
 * earlier because its empty periods are skipped.
 */
function correrIndices(input: ObraInput, newId: () => string): FilaSalida[] {
  const indices = input.reajusteIndices;
  const hasta = ultimoPeriodo(indices);
  // Rows with a null and an empty formula fall in the same series, so the base formula is not
  // split in two.
  const series = agruparPor(indices, f => `${f.num}|${texto(f.formula)}`);
  // One counter serves every series, so new rows of different series do not repeat an ord.
  let ord = nextOrd(indices);
  return [...series.values()].flatMap(serie => {
    const { num = null, formula } = serie[0]!;
    const fija = { num, ...(texto(formula) === "" ? {} : { formula: texto(formula) }) } as Valores;
    return correr(serie, ["valor", "valor2", "valor3"], hasta, fija, () => ({ id: newId(), ord: ord++ }));
  });
}

export const MSG_YA_MIGRADA = "La obra ya está en la versión de cálculo 2.";

/**
 * The version check must come first, since shifting is not repeatable: each run would move the
 * indices one more month. Rows of all tables derive from the same input.
 */
export function migrarAVersion2(entrada: EntradaParcial, args: OpcionesOperacion): ResultadoOperacion {
  const input = completa(entrada);
  const { proyecto } = input;
  if (texto(proyecto.version_calculo) === "2") {
    return negar(MSG_YA_MIGRADA, "Versión 2");
  }
  const newId = idGen(args);
  const tipos = input.reajusteTipos;
  let ordTipo = nextOrd(tipos);
  // Only closed periods are stamped with ver_calc "1"; their amounts are returned as they were.
  const cerrados = input.cierres.filter(esCerradoExacto);
  const n = cerrados.length;
  const conservan =
    n === 0
      ? ""
      : `Los ${n} períodos cerrados conservan sus importes; su regularización con el índice del mes de pago queda pendiente.`;
  // Version and shifted rows must be saved together. With the version saved alone, a new attempt
  // would be refused and the indices would stay in their old months.
  return {
    ok: true,
    mensaje: `Obra migrada a la versión de cálculo 2. ${conservan} Complete el índice del último período (Completar índices).`,
    upserts: {
      proyecto: [{ ...proyecto, version_calculo: "2" } as FilaSalida],
      cierres: cerrados.map(f => ({ ...f, ver_calc: "1" }) as FilaSalida),
      reajuste_indice: correrIndices(input, newId),
      reajuste_tipo: correr(tipos, ["tipo"], ultimoPeriodo(tipos), {}, () => ({
        id: newId(),
        ord: ordTipo++,
      })),
      registro: [
        registro(
          input,
          args,
          ACCION_MIGRACION_V2,
          n === 0 ? null : ultimoPeriodo(cerrados),
          `Índices corridos al mes de pago (${citaIndiceMesPago(texto(proyecto.regimen))}); ${n} cierres conservados con su regularización pendiente`,
        ),
      ],
    },
    deletes: {},
  };
}
