// La ficha de una máquina y su tarifa horaria: posesión más operación, sin IGV.
import { randomUUID } from "node:crypto";
import { centimos } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { parseNumero } from "@marevia/shared/texto/valores";
import { type Registro, texto } from "../filas";

/**
 * A sheet's fuel must equal one of these texts; anything else is read as "Diésel B5", so renaming
 * an entry would silently turn older sheets to diesel.
 */
const COMBUSTIBLES = ["Diésel B5", "Gasolina 90", "Eléctrico / Otro"] as const;
type Combustible = (typeof COMBUSTIBLES)[number];

interface Rango {
  rotulo: string;
  min: number;
  max: number;
  decimales: number;
  /** Sin él, el dato es obligatorio. */
  defecto?: number;
}

const rango = (rotulo: string, min: number, max: number, decimales: number, defecto?: number): Rango => ({
  rotulo,
  min,
  max,
  decimales,
  defecto,
});

/** En el orden en que se revisan. */
const RANGOS = {
  valorAdquisicion: rango("Valor de adquisición sin IGV", 1, 50_000_000, 2),
  costoNeumaticos: rango("Costo juego neumáticos", 0, 2_000_000, 2, 0),
  vidaNeumaticosHoras: rango("Vida útil neumáticos (h)", 0, 50_000, 0, 0),
  potenciaHp: rango("Potencia (HP)", 0, 5000, 1, 0),
  rescatePct: rango("% Valor de rescate", 0, 80, 2, 20),
  vidaAnios: rango("Vida útil (años)", 0.5, 30, 2, 5),
  horasAnio: rango("Horas anuales trabajadas", 100, 8760, 0, 2000),
  tasaAnualPct: rango("% Tasa anual (interés + seguros)", 0, 60, 2, 14),
  galHora: rango("Consumo horario de combustible", 0, 500, 3, 0),
  precioCombustible: rango("Precio combustible sin IGV", 0, 500, 2, 0),
  lubricantesPct: rango("% Lubricantes y filtros", 0, 200, 2, 25),
  mantenimientoPct: rango("% Mantenimiento y reparación", 0, 300, 2, 80),
  operadorHh: rango("Tarifa HH operador", 0, 1000, 2, 0),
  factorOperador: rango("Factor operador en HM", 0, 3, 2, 0),
} as const;
/**
 * The field names come from RANGOS, so a new entry there adds a number to FichaHm, and the
 * compiler then requires normalizarFicha to fill it in.
 */
type CampoNumerico = keyof typeof RANGOS;

export type FichaHm = { [C in CampoNumerico]: number } & {
  id: string;
  codigo: string;
  nombre: string;
  combustibleTipo: Combustible;
  /** Recurso de tipo Equipo al que da precio; vacío si ninguno. */
  recursoCod: string;
  fuente: string;
};

/** Su operador cobra la bonificación por alta especialización. */
export const llevaBae = ({ potenciaHp }: FichaHm): boolean => potenciaHp >= 15;

// ——— Lectura de la ficha ———

function numRango(valor: unknown, campo: string, min: number, max: number, decimales = 4): number {
  // Text that parseNumero cannot read counts as 0, so valorAdquisicion, whose minimum is 1,
  // rejects it, while fields whose range starts at 0 take it as zero.
  const leido = typeof valor === "string" ? (parseNumero(valor) ?? 0) : valor;
  if (typeof leido !== "number" || !Number.isFinite(leido) || leido < min || leido > max)
    throw new ErrorUsuario(`${campo}: ingrese un número válido entre ${min} y ${max}.`);
  // Rounding follows the range check: with one decimal, 95.26 HP becomes 95.3.
  const escala = 10 ** decimales;
  return Math.round(leido * escala) / escala;
}

const leerCampo = (datos: Registro, campo: CampoNumerico): number => {
  // The default covers null and missing data. valorAdquisicion has none, so a missing value
  // reaches numRango as undefined and is rejected there.
  const { rotulo, min, max, decimales, defecto } = RANGOS[campo];
  return numRango(datos[campo] ?? defecto, rotulo, min, max, decimales);
};

/** `estricto` también exige que los neumáticos cuadren; una ficha ya guardada se lee sin eso. */
export function normalizarFicha(datos: Registro, id?: string | null, estricto = true): FichaHm {
  const codigo = texto(datos.codigo);
  const nombre = texto(datos.nombre);
  if (codigo === "")
    throw new ErrorUsuario("Código: ingrese un código para la ficha del equipo (ej. HM-01).");
  if (nombre === "") throw new ErrorUsuario("Equipo: ingrese la descripción técnica de la máquina o equipo.");
  const leer = (campo: CampoNumerico) => leerCampo(datos, campo);
  const valorAdquisicion = leer("valorAdquisicion");
  const costoNeumaticos = leer("costoNeumaticos");
  const vidaNeumaticosHoras = leer("vidaNeumaticosHoras");
  // Both tyre checks are skipped for sheets read back from storage: a throw here would make
  // legible drop them from the list.
  if (estricto && costoNeumaticos >= valorAdquisicion)
    throw new ErrorUsuario("Costo juego neumáticos: debe ser menor que el valor de adquisición del equipo.");
  if (estricto && costoNeumaticos > 0 && vidaNeumaticosHoras === 0)
    throw new ErrorUsuario(
      "Vida útil neumáticos (h): indique las horas de duración del juego de neumáticos cuando registre su costo.",
    );
  // The id given as argument goes first, then the one in the data; a sheet with neither gets a new
  // one, which guardarFicha then treats as an addition.
  return {
    id: id || texto(datos.id) || randomUUID(),
    codigo,
    nombre,
    valorAdquisicion,
    costoNeumaticos,
    vidaNeumaticosHoras,
    potenciaHp: leer("potenciaHp"),
    rescatePct: leer("rescatePct"),
    vidaAnios: leer("vidaAnios"),
    horasAnio: leer("horasAnio"),
    tasaAnualPct: leer("tasaAnualPct"),
    combustibleTipo: COMBUSTIBLES.find(tipo => tipo === texto(datos.combustibleTipo)) ?? "Diésel B5",
    galHora: leer("galHora"),
    precioCombustible: leer("precioCombustible"),
    lubricantesPct: leer("lubricantesPct"),
    mantenimientoPct: leer("mantenimientoPct"),
    operadorHh: leer("operadorHh"),
    factorOperador: leer("factorOperador"),
    recursoCod: texto(datos.recursoCod),
    fuente: texto(datos.fuente),
  };
}

// ——— Tarifa ———

/** Importes por hora de máquina, salvo la vida, el rescate y la inversión media. */
export interface CalculoEquipoHm {
  vidaHoras: number;
  valorRescate: number;
  /** Inversión media anual. */
  ima: number;
  depreciacionHm: number;
  interesSeguroHm: number;
  posesionHm: number;
  combustibleHm: number;
  lubricantesHm: number;
  neumaticosHm: number;
  mantenimientoHm: number;
  operadorCostoHm: number;
  operacionHm: number;
  /** Posesión y mantenimiento, sin consumos ni operador. */
  tarifaSecaHm: number;
  tarifaHm: number;
}

/** Cada paso usa los anteriores ya redondeados, como los muestra la memoria de cálculo. */
export function calcularEquipoHm(f: FichaHm): CalculoEquipoHm {
  const [va, n] = [f.valorAdquisicion, f.vidaAnios];
  const rescatar = (valor: number) => centimos((valor * f.rescatePct) / 100);
  // HM-01 from the catalogue serves as the example in these steps: 5 years of 2000 h give 10 000
  // h. The floor of 1 keeps the depreciation from being divided by zero.
  const vidaHoras = centimos(Math.max(1, n * f.horasAnio));
  // Los neumáticos se gastan aparte: no se deprecian con la máquina.
  const sinNeumaticos = centimos(Math.max(0, va - f.costoNeumaticos));
  const valorRescate = rescatar(va);
  // For HM-01 the rescue value is 20 % of 365 000 = 73 000, so (6 × 365 000 + 4 × 73 000) / 10 =
  // 248 200.
  const ima = n > 0 ? centimos(((n + 1) * va + (n - 1) * valorRescate) / (2 * n)) : va;
  // Without tyres worth 9600, 355 400 remain; less their own 20 % rescue, 284 320 / 10 000 =
  // 28.43. valorRescate does not serve here because it is taken on the value with tyres.
  const depreciacionHm = centimos(Math.max(0, sinNeumaticos - rescatar(sinNeumaticos)) / vidaHoras);
  const interesSeguroHm = f.horasAnio > 0 ? centimos((ima * f.tasaAnualPct) / 100 / f.horasAnio) : 0;
  // Interest is 248 200 × 14 % / 2000 = 17.37, so ownership adds up to 45.80 an hour.
  const posesionHm = centimos(depreciacionHm + interesSeguroHm);

  const combustibleHm = centimos(f.galHora * f.precioCombustible);
  const lubricantesHm = centimos((combustibleHm * f.lubricantesPct) / 100);
  // A tyre life of 0 is accepted, so the hourly cost is then zero instead of a division by it.
  const neumaticosHm = f.vidaNeumaticosHoras > 0 ? centimos(f.costoNeumaticos / f.vidaNeumaticosHoras) : 0;
  // Maintenance is a percentage of the hourly depreciation, not of the purchase value: 80 % of
  // 28.43 = 22.74.
  const mantenimientoHm = centimos((depreciacionHm * f.mantenimientoPct) / 100);
  // A factor of 0, as in the catalogue, leaves the operator out of the rate even when operadorHh
  // has a value.
  const operadorCostoHm = centimos(f.operadorHh * f.factorOperador);
  const operacionHm = centimos(
    combustibleHm + lubricantesHm + neumaticosHm + mantenimientoHm + operadorCostoHm,
  );
  // HM-01 ends with 48.28 + 12.07 + 3.84 + 22.74 + 0 = 86.93 of operation, and 45.80 + 86.93 =
  // 132.73 as the full rate.
  return {
    vidaHoras,
    valorRescate,
    ima,
    depreciacionHm,
    interesSeguroHm,
    posesionHm,
    combustibleHm,
    lubricantesHm,
    neumaticosHm,
    mantenimientoHm,
    operadorCostoHm,
    operacionHm,
    tarifaSecaHm: centimos(posesionHm + mantenimientoHm),
    tarifaHm: centimos(posesionHm + operacionHm),
  };
}

const HORAS_MAQUINA_DIA = 8;

/**
 * The units dia, día, dias and días, in upper or lower case, are priced as 8 hours: 132.73 × 8 =
 * 1061.84. Other units keep the hourly rate.
 */
export const precioSegunUnidad = (tarifa: number, und: unknown): number =>
  /^d[ií]as?$/.test(texto(und).toLowerCase()) ? centimos(tarifa * HORAS_MAQUINA_DIA) : tarifa;
