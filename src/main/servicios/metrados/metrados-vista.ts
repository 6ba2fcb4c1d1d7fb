// La planilla de una partida como se muestra: cada fila con lo que aporta y lo que le falta, sus grupos y el
// resumen de su acero.
import type { MetradoCalculado } from "@marevia/engine/tipos";
import { numero, texto, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import {
  DIAM_OTRO,
  diamDePeso,
  etiquetaDiam,
  kgmVisible,
  ordenDiametro,
} from "@marevia/shared/metrados/metrados-acero";
import {
  type FilaMetrado,
  type FilaPartida,
  type FormaPlanilla,
  formaPartida,
  legadoCompatible,
} from "@marevia/shared/metrados/metrados-planilla";
import type { FilaAdaptada, PlanillaAdaptada } from "./metrados-adaptada";
import type { AdaptacionMetrados } from "./metrados-motor";

/** Lo que el motor calculó de una fila. */
export type ValorMotorFila = Pick<MetradoCalculado, "metrado" | "est">;
export type ValoresMotor = ReadonlyMap<string, ValorMotorFila>;

interface Calculado {
  readonly _tipo: "fila" | "grupo";
  readonly _par: string;
  readonly _forma: FormaPlanilla;
  /** 0 fuera de los grupos, 1 un grupo, 2 dentro de uno. */
  readonly _nivel: 0 | 1 | 2;
  readonly _parcial: number | null;
  readonly _error: string | null;
  readonly _directa: boolean;
  /** El método de una fila de la planilla anterior que no se lee igual en esta. */
  readonly _legado: string | null;
  readonly _metodo: string | null;
  readonly _mult: number | null;
  readonly _vinculado: number | null;
  readonly _longPieza: number | null;
  readonly _longitud: number | null;
  readonly _diam: string | null;
  readonly _kgm: number | null;
  /** Solo en los grupos: la suma de sus filas y la longitud de sus barras por diámetro. */
  readonly _subtotal: number | null;
  readonly _longDiam: Readonly<Record<string, number>> | null;
}
export type FilaVistaPlanilla = FilaMetrado & Calculado;

export interface ResumenDiametro {
  readonly diam: string;
  readonly lbl: string;
  readonly longitud: number;
  readonly kgm: number;
  /** Nulo cuando alguna de sus filas está por revisar. */
  readonly peso: number | null;
  /** Incluye filas de la planilla anterior, que se pesan una por una. */
  readonly legado: boolean;
}

export interface PlanillaPartida {
  readonly forma: FormaPlanilla;
  readonly filas: readonly FilaVistaPlanilla[];
  readonly diametros: readonly ResumenDiametro[];
  /** El resumen sin las filas de la planilla anterior. */
  readonly barras: readonly ResumenDiametro[];
  readonly errores: number;
  readonly aceroAnterior: number;
}

export const esAceroAnterior = ({ tipo, metodo }: FilaMetrado): boolean => vacio(tipo) && metodo === "Acero";
export const esResta = ({ oper }: FilaMetrado): boolean => texto(oper).toLowerCase() === "resta";

interface Recordada {
  readonly valores: readonly (ValorMotorFila | undefined)[];
  readonly vista: PlanillaPartida;
}
const recordadas = new WeakMap<PlanillaAdaptada, Recordada>();

/** La misma vista mientras ni la planilla ni lo que el motor calculó de ella cambien. */
export function vistaPlanilla(
  partida: Pick<FilaPartida, "cod" | "und" | "plantilla">,
  adaptacion: AdaptacionMetrados,
  valores: ValoresMotor,
): PlanillaPartida {
  const planilla = adaptacion.planilla(partida.cod);
  if (!planilla) return { ...SIN_FILAS, forma: formaPartida(partida) };
  const { filas, acero } = planilla;
  const previa = recordadas.get(planilla);
  if (
    previa &&
    filas.every(({ fila }, i) => valores.get(fila.id) === previa.valores[i]) &&
    acero.every(({ id }, i) => valores.get(id) === previa.valores[filas.length + i])
  )
    return previa.vista;
  const ids = [...filas.map(({ fila }) => fila.id), ...acero.map(({ id }) => id)];
  const vista = armar(planilla, valores);
  recordadas.set(planilla, { valores: ids.map(id => valores.get(id)), vista });
  return vista;
}

const SIN_FILAS = { filas: [], diametros: [], barras: [], errores: 0, aceroAnterior: 0 } as const;

function armar(planilla: PlanillaAdaptada, valores: ValoresMotor): PlanillaPartida {
  const { forma } = planilla;
  const grupos = new Set<unknown>(
    planilla.filas.flatMap(({ fila }) => (fila.tipo === "Grupo" ? fila.id : [])),
  );
  const enGrupo = (fila: FilaMetrado) => fila.tipo !== "Grupo" && grupos.has(fila.grupo);
  const hechas = planilla.filas.map(adaptada =>
    verFila(adaptada, forma, enGrupo(adaptada.fila) ? 2 : 0, valores.get(adaptada.fila.id)),
  );
  const filas = hechas.filter(({ _nivel, tipo }) => _nivel === 0 && tipo !== "Grupo");
  for (const grupo of hechas) {
    if (grupo.tipo !== "Grupo") continue;
    const miembros = hechas.filter(fila => fila._nivel === 2 && fila.grupo === grupo.id);
    filas.push({ ...grupo, ...sumarGrupo(miembros) }, ...miembros);
  }
  const anteriores = hechas.filter(esAceroAnterior);
  const barras = planilla.acero.map(
    ({ id, acumulado: { diam, lbl, kgm, bruto, ok } }): ResumenDiametro => ({
      diam,
      lbl,
      longitud: bruto,
      kgm,
      peso: ok ? numero(valores.get(id)?.metrado) : null,
      legado: false,
    }),
  );
  return {
    forma,
    // De las filas fijas, la ventana envía a la página solo las que cambian.
    filas: filas.map(fila => Object.freeze(fila)),
    diametros: ordenar(conAnteriores(barras, anteriores)),
    barras: ordenar(barras),
    errores: filas.filter(({ _error }) => _error !== null).length,
    aceroAnterior: anteriores.length,
  };
}

function verFila(
  { fila, derivado, error }: FilaAdaptada,
  forma: FormaPlanilla,
  nivel: 0 | 2,
  valor: ValorMotorFila | undefined,
): FilaVistaPlanilla {
  const est = texto(valor?.est);
  const esGrupo = fila.tipo === "Grupo";
  const anterior = vacio(fila.tipo);
  const mult = derivado.mult ?? null;
  const acero = esAceroAnterior(fila) ? barrasAnteriores(fila, mult) : derivado;
  return {
    ...fila,
    _tipo: esGrupo ? "grupo" : "fila",
    _par: texto(fila.par),
    _forma: forma,
    _nivel: esGrupo ? 1 : nivel,
    _parcial: esGrupo || fila.tipo === "Barra" ? null : numero(valor?.metrado),
    _error: error ?? (est === "" || est === "OK" ? null : est.replace(/^Revisar: /, "")),
    _directa: derivado.directa === true,
    _legado: anterior && !legadoCompatible(fila, forma) ? texto(fila.metodo) || "sin método" : null,
    _metodo: derivado.metodo ?? (texto(fila.metodo) || null),
    _mult: esGrupo ? (vacio(fila.veces) ? 1 : numero(fila.veces)) : mult,
    _vinculado: derivado.vinculado ?? null,
    _longPieza: derivado.longPieza ?? null,
    _longitud: acero.longitud ?? null,
    _diam: acero.diam ?? null,
    _kgm: acero.kgm ?? null,
    _subtotal: null,
    _longDiam: null,
  };
}

function barrasAnteriores(fila: FilaMetrado, mult: number | null) {
  const largo = numero(fila.largo);
  const longitud = largo === null ? null : (numero(fila.veces) ?? 1) * largo * (mult ?? 1);
  return {
    longitud: longitud !== null && esResta(fila) ? -longitud : longitud,
    diam: diamDePeso(fila.peso),
    kgm: numero(fila.peso),
  };
}

function sumarGrupo(miembros: readonly FilaVistaPlanilla[]): Pick<Calculado, "_subtotal" | "_longDiam"> {
  const longDiam: Record<string, number> = {};
  for (const { _diam, _longitud } of miembros)
    if (_diam !== null && _longitud !== null) longDiam[_diam] = r2((longDiam[_diam] ?? 0) + _longitud);
  const conError = miembros.some(({ _error }) => _error !== null);
  const suma = miembros.reduce((total, { _parcial }) => total + (_parcial ?? 0), 0);
  return { _subtotal: conError ? null : r2(suma), _longDiam: longDiam };
}

/** Las filas de la planilla anterior se suman al diámetro que pesa lo mismo. */
function conAnteriores(
  barras: readonly ResumenDiametro[],
  anteriores: readonly FilaVistaPlanilla[],
): ResumenDiametro[] {
  const porClave = new Map(barras.map(barra => [claveDe(barra.diam, barra.kgm), barra]));
  for (const { _diam, _kgm, _longitud, _parcial } of anteriores) {
    // Las que vienen de un modelo llevan el peso exacto de cada lote de barras.
    const kgm = kgmVisible(_kgm ?? 0);
    const diam = _diam ?? DIAM_OTRO;
    const clave = claveDe(diam, kgm);
    const previo = porClave.get(clave) ?? {
      diam,
      lbl: etiquetaDiam(diam, kgm),
      longitud: 0,
      kgm,
      peso: 0,
      legado: true,
    };
    porClave.set(clave, {
      ...previo,
      longitud: previo.longitud + (_longitud ?? 0),
      peso: previo.peso === null || _parcial === null ? null : r2(previo.peso + _parcial),
      legado: true,
    });
  }
  return [...porClave.values()];
}

const claveDe = (diam: string, kgm: number): string => (diam === DIAM_OTRO ? `kgm:${kgm}` : diam);

const ordenar = (diametros: readonly ResumenDiametro[]): ResumenDiametro[] =>
  diametros
    .map(diametro => ({ ...diametro, longitud: r2(diametro.longitud) }))
    .sort((a, b) => ordenDiametro(a.diam) - ordenDiametro(b.diam));
