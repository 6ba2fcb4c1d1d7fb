// Qué daría una fila que el usuario todavía no guarda. No escribe nada ni toca lo que muestran las pantallas.
import { compute } from "@marevia/engine/compute";
import type { FilaEntrada, ObraInput, ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { type DefCampo, TABLES } from "@marevia/shared/catalogo";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import { validarValorTipado } from "@marevia/shared/texto/valores";
import { codigosDeFuente } from "../../db/filas/fuentes";
import type { ObraSesion } from "../../db/sesion";
import { armarInput } from "../entrada";
import { clave, type Registro } from "../filas";
import { adaptarMetrados } from "../metrados/metrados-motor";
import { presupuestoPropio } from "./presupuesto-adicional-calculo";
import { subpresupuestosPropios } from "./subpresupuestos-filas";

type Tabla = "apu" | "metrados" | "modificaciones";
/** Los valores de la vista previa, por su rótulo y en su orden. */
type Previa = Registro;

/**
 * The compiler does not check this list against the type above, so a new table has to be added to
 * both, and to the switch that builds the answer.
 */
const esPrevisible = (tabla: string): tabla is Tabla => ["apu", "metrados", "modificaciones"].includes(tabla);

/**
 * Validates the row, calculates the work as it stands, and calculates it again with the row in
 * place. Both results start from the same input, so their difference is due to the row alone. Any
 * failure in table, shape or field value surfaces as a user error before the first calculation.
 */
export function previsualizarFila(sesion: ObraSesion, tabla: string, fila: unknown): Previa {
  if (!esPrevisible(tabla) || typeof fila !== "object" || fila === null)
    throw new ErrorUsuario("Vista previa no disponible para este registro.");
  const nueva = validar(sesion, tabla, fila as Registro);
  const input = armarInput(sesion);
  const actual = calcular(input);
  // Has to come before the general path: an item of an additional is missing from the input used
  // below, so its row would be measured against a budget that lacks it. Null means the row belongs
  // to the general path.
  const propia = previaPropia(sesion, tabla, nueva, actual);
  if (propia) return propia;

  const { db } = sesion;
  const proyecto = db.obtener("proyecto", "proyecto");
  // Measurements start from the stored rows, not from the input, so that the new one goes through
  // the same adaptation as its neighbours. The other two tables take the row directly.
  const filas =
    tabla === "metrados"
      ? adaptarMetrados(conFila(db.listado("metrados"), nueva), db.listado("partidas"), proyecto).filas
      : conFila(input[tabla], nueva);
  // The spread replaces one list and leaves the input behind the current result untouched.
  const propuesto = calcular({ ...input, [tabla]: fijas(filas) });
  switch (tabla) {
    case "metrados":
      return deMetrado(propuesto, nueva.id);
    case "apu":
      return {
        ...deLinea(propuesto, nueva.id),
        "Costo directo estimado actual": actual.presupuesto.estimado.cd,
        "Costo directo estimado propuesto": propuesto.presupuesto.estimado.cd,
      };
    case "modificaciones": {
      // Found by id, since the row may have replaced a saved one. If the engine returns no such
      // row, the labels stay but their values are undefined.
      const calculada = propuesto.modificaciones.filas.find(({ id }) => id === nueva.id);
      return {
        "Cantidad con signo": calculada?.csig,
        "Monto de la modificación": calculada?.monto,
        Revisión: calculada?.val,
        Escenario: "Simulación como aprobado; el formulario guarda Borrador hasta revisión.",
        "Costo directo contractual actual": actual.presupuesto.vigente.cd,
        "Costo directo si se aprueba": propuesto.presupuesto.vigente.cd,
      };
    }
  }
}

const calcular = (input: ObraInput): ResultadoMotor => compute(input, { hoy: hoyIso() });

/**
 * Builds the row from the catalogue fields, so keys the catalogue does not know are dropped. The
 * first invalid field stops it, with its label in front of the message. A row without a text id
 * gets a fixed one, which lets the result be found later without replacing a saved row.
 */
function validar({ db }: ObraSesion, tabla: Tabla, dada: Registro): FilaObra {
  const fila: FilaObra = { id: typeof dada.id === "string" ? dada.id : "__previa__", ord: 1_000_000 };
  for (const campo of TABLES[tabla].fields as readonly DefCampo[]) {
    // Only fields with a source have a list of accepted codes; for the rest the check receives
    // undefined.
    const codigos = campo.fuente ? codigosDeFuente(db, campo.fuente) : undefined;
    const valido = validarValorTipado(campo, dada[campo.key], codigos);
    if (!valido.ok) throw new ErrorUsuario(`${campo.label}: ${valido.mensaje}`);
    fila[campo.key] = valido.valor;
  }
  // Set after the loop, so the status sent by the form is still validated and then overridden.
  // That is how a draft of 10 units at 50.00 shows its 500 in the proposed cost.
  if (tabla === "modificaciones") fila.estado = "Aprobado";
  return Object.freeze(fila);
}

/** Las filas con la nueva al final, en lugar de la guardada con su id. */
const conFila = <F extends FilaEntrada>(filas: readonly F[], nueva: F): readonly F[] => [
  ...filas.filter(({ id }) => id !== nueva.id),
  nueva,
];

/** El motor reconoce las filas que no cambiaron solo en una lista fija. */
const fijas = <F extends object>(filas: readonly F[]): readonly F[] =>
  Object.freeze(filas.map(fila => Object.freeze(fila)));

function deMetrado({ metrados }: ResultadoMotor, id: string): Previa {
  const fila = metrados.find(calculada => calculada.id === id);
  return { Metrado: fila?.metrado, Unidad: fila?.und, Revisión: fila?.est };
}

/**
 * With quantity 1.5 and a price of 50.00, the contributed cost reads 75.
 */
function deLinea({ apu }: ResultadoMotor, id: string): Previa {
  const linea = apu.find(calculada => calculada.id === id);
  return {
    Recurso: linea?.desc,
    Unidad: linea?.und,
    "Aporte por unidad de partida": linea?.aporte,
    "Precio del recurso": linea?.precio,
    "Costo aportado a la unidad de partida": linea?.parcial,
    Revisión: linea?.est,
  };
}

/** La de una partida del presupuesto propio de un adicional, que el presupuesto de la obra no incluye. */
function previaPropia(
  sesion: ObraSesion,
  tabla: string,
  nueva: FilaObra,
  actual: ResultadoMotor,
): Previa | null {
  // Modifications leave here and are always simulated on the work as a whole.
  if (tabla !== "metrados" && tabla !== "apu") return null;
  const { db } = sesion;
  const partida = db.listado("partidas").find(p => p.tipo === "Partida" && p.cod === nueva.par);
  const subp = clave(partida?.subp);
  const presupuesto = subp && subpresupuestosPropios(sesion).find(({ cod }) => clave(cod) === subp);
  // The current result of the work is handed over because the own budget is calculated from it. An
  // item without a subbudget, or in one of the contract file, leaves this null.
  const propio = presupuesto ? presupuestoPropio(sesion, actual, String(presupuesto.cod)) : null;
  if (!presupuesto || !propio?.input || !propio.r) return null;

  const { input, r } = propio;
  if (tabla === "apu") {
    // Only the analysis list of the additional changes, so the two costs returned compare the
    // additional with itself and leave the work total out.
    const propuesto = calcular({ ...input, apu: fijas(conFila(input.apu, nueva)) });
    return {
      ...deLinea(propuesto, nueva.id),
      "Costo directo del adicional actual": r.presupuesto.estimado.cd,
      "Costo directo del adicional propuesto": propuesto.presupuesto.estimado.cd,
    };
  }
  // The stored measurements cover the whole work. These codes keep the ones of this budget's
  // items, compared through the normalised key.
  const codigos = new Set(input.partidas.map(({ cod }) => clave(cod)));
  const suyos = db.listado("metrados").filter(({ par }) => codigos.has(clave(par)));
  const partidas = input.partidas as readonly FilaObra[];
  // Adapted against the items and project of the additional, not those of the work. For Z, 1 × 4 ×
  // 1 × 1 gives a measurement of 4.
  const { filas } = adaptarMetrados(conFila(suyos, nueva), partidas, input.proyecto as FilaObra);
  return {
    ...deMetrado(calcular({ ...input, metrados: fijas(filas) }), nueva.id),
    Presupuesto: `Adicional ${presupuesto.cod} (${presupuesto.doc})`,
  };
}
