// La oferta del contratista frente a la cuantía y al contrato, y cómo se aplican sus precios.
import { limitesOferta } from "@marevia/engine/compute/oferta";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { LISTAS } from "@marevia/shared/catalogo";
import { permisoDeRegistro } from "@marevia/shared/cierres/anotaciones";
import { reglaOferta } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import {
  clave,
  conContrato,
  deCodigo,
  type Lectura,
  numero,
  type Proyecto,
  porResultado,
  proyectoDe,
  texto,
} from "../filas";
import { listaCorta, segun } from "../item-control";
import { hecho, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { hojaResumen } from "../presupuesto/hoja-resumen";
import { type LineaApuOferta, puApu, redondeaParciales } from "./apu-oferta";
import type { GastosOferta, LineaOferta, PartidaOferta } from "./oferta-lectura";

// ——— Estado ———

export interface EstadoOferta {
  /** El régimen limita la oferta. */
  aplica: boolean;
  /**
   * The amount registered in Proyecto or, without one, the total line of the summary sheet; null
   * when neither gives a number.
   */
  cuantia: number | null;
  monto: number | null;
  metodo: string;
  /** Lo que la oferta puede valer. */
  min: number | null;
  /**
   * Both bounds are null when the regime sets no limit or the cuantía is unknown.
   */
  max: number | null;
  /** Oferta entre cuantía. */
  ratio: number | null;
  /**
   * "Registrada" means there is an offer but no limits to judge it by.
   */
  estado: "Dentro" | "Fuera" | "Registrada" | "Sin oferta registrada";
  /** El contrato original con las tasas de la oferta. */
  calculado: number | null;
  /**
   * Calculated minus offered: a positive value means the contract adds up to more than the offer.
   */
  diferencia: number | null;
  /** Lo que hay que hacer para compararlo con la oferta. */
  falta: string;
  rango: string;
  cita: string;
}

/**
 * Percentages of the cuantía used when the rule brings no range of its own, both for the limits
 * and for the text shown.
 */
const RANGO: readonly [number, number] = [95, 110];
/**
 * Absolute margin that keeps an offer lying exactly on a bound from falling outside through
 * floating-point error.
 */
const TOLERANCIA = 1e-9;

/**
 * A fixed method ignores the percentages in the text; a regime without limits returns its own
 * label untouched.
 */
function rangoDe(proyecto: Proyecto, { aplica, metodo, rango, rotulo }: ReturnType<typeof reglaOferta>) {
  if (!aplica) return rotulo;
  const [desde, hasta] = rango ?? RANGO;
  const valorReferencial = proyecto.regimen === "Ley 30225" ? " del valor referencial" : "";
  const texto = metodo.startsWith("Fija")
    ? "100 % fijo de la cuantía"
    : `${desde} % a ${hasta} %${valorReferencial}`;
  return proyecto.igv === 0 ? `${texto}, sin IGV (Ley 27037)` : texto;
}

/**
 * The amount is tested first, so a missing offer wins over missing limits. Both bounds are
 * inclusive: with limits 950 and 1100, an offer of 950 is "Dentro" and one of 949.99 is "Fuera".
 */
function situacion(monto: number | null, limites: { min: number; max: number } | null) {
  if (monto === null) return "Sin oferta registrada";
  if (!limites) return "Registrada";
  return monto >= limites.min - TOLERANCIA && monto <= limites.max + TOLERANCIA ? "Dentro" : "Fuera";
}

/**
 * Names just the first missing step, in the order the user has to take them; an empty string means
 * the comparison can be made.
 */
function faltaParaComparar(conGastos: boolean, contratado: boolean, monto: number | null): string {
  if (!conGastos) return "Registre en Proyecto los GG fijos y variables y la utilidad de la oferta";
  if (!contratado) return "Se calcula al aprobar el contrato";
  return monto === null ? "Registre en Proyecto el monto ofertado" : "";
}

/**
 * Gathers the figures in dependency order: the method and the cuantía give the limits, and these
 * give the state. The calculated total is worked out apart, because it depends on the expenses and
 * the approved contract and not on the limits.
 */
export const estadoOferta = porResultado((sesion: Lectura, r: ResultadoMotor): EstadoOferta => {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const regla = reglaOferta(proyecto, proyecto.oferta_metodo);
  const metodo = regla.metodo || LISTAS.ofertaMetodo[0];
  const cuantia =
    numero(proyecto.cuantia) ??
    hojaResumen(sesion, r).lineas.find(({ clase }) => clase === "tot")?.monto ??
    null;
  const monto = numero(proyecto.oferta_monto);
  const limites =
    regla.aplica && cuantia !== null ? limitesOferta(cuantia, metodo, regla.rango ?? RANGO) : null;
  // One of the two kinds of general expenses is enough to count the offer's rates as registered.
  const conGastos = (numero(proyecto.oferta_ggf) ?? numero(proyecto.oferta_ggv)) !== null;
  const contratado = conContrato(sesion);
  // Stays null until there are both expenses and a contract, so `diferencia` is null too and
  // `falta` says which one is missing.
  const calculado = conGastos && contratado ? numero(r.presupuesto.original.tot) : null;
  // The ratio keeps four decimals: 1000 over 3000 gives 0.3333. A cuantía of zero gives null
  // instead of dividing by it.
  return {
    aplica: regla.aplica,
    cuantia,
    monto,
    metodo,
    min: limites?.min ?? null,
    max: limites?.max ?? null,
    ratio: monto !== null && cuantia ? Math.round((monto / cuantia) * 1e4) / 1e4 : null,
    estado: situacion(monto, limites),
    calculado,
    diferencia: calculado === null || monto === null ? null : importeVisible(calculado - monto),
    falta: faltaParaComparar(conGastos, contratado, monto),
    rango: rangoDe(proyecto, { ...regla, metodo }),
    cita: regla.aplica ? regla.cita : "",
  };
});

/**
 * Fields of Proyecto whose change by adenda means the original total may no longer be the signed
 * amount. A field left out of this set would let `montoContratado` keep returning the recalculated
 * total.
 */
const TASAS = new Set([
  "gg",
  "ut",
  "igv",
  "oferta_ggf",
  "oferta_ggv",
  "oferta_ut",
  "pie_modo",
  "pie_redondeo",
]);

/** Una adenda cambió las tasas con que se calcula el contrato. */
const conOtrasTasas = memorizar((registro: readonly FilaObra[]) =>
  registro.some(fila => {
    const cambio = permisoDeRegistro(fila);
    if (cambio?.clase !== "cambio") return false;
    // In subpresupuestos a change to whichever field counts; in proyecto, just those listed in
    // TASAS.
    return cambio.tabla === "subpresupuestos" || (cambio.tabla === "proyecto" && TASAS.has(cambio.campo));
  }),
);

/** Con qué se anota, antes de cada cambio de parámetros, por cuánto se firmó. */
export const MONTO_CONTRATADO = "Monto contratado";

/**
 * Por cuánto se firmó. Con otras tasas el contrato original ya no suma eso: lo dice la oferta, salvo sus céntimos, o lo
 * anotado antes de cambiarlas.
 */
export function montoContratado(sesion: Lectura, r: ResultadoMotor): unknown {
  const { tot } = r.presupuesto.original;
  const registro = sesion.db.listado("registro");
  // While no adenda has touched the rates, the calculated original total is itself the signed
  // amount and nothing else is consulted.
  if (!conOtrasTasas(registro)) return tot;
  // The latest entry with a non-empty previous value wins; later entries without one are skipped.
  const anotado = registro.findLast(({ campo, antes }) => campo === MONTO_CONTRATADO && antes)?.antes;
  // With `||`, an offer of zero also gives way to the noted amount, and having neither leaves 0.
  const firmado = numero(proyectoDe(sesion)?.oferta_monto) || Number(anotado ?? 0);
  // Less than one unit apart, the calculated total is kept with its cents: signed 1000 against
  // 1000.60 returns 1000.60, but against 1050 returns 1000. A zero or unreadable signed amount
  // also falls back to the total.
  return !firmado || Math.abs(firmado - (numero(tot) ?? 0)) < 1 ? tot : firmado;
}

/** La cuantía es el único monto que la oferta puede tener. */
export const esOfertaFija = ({ aplica, metodo }: EstadoOferta): boolean =>
  aplica && metodo.startsWith("Fija");

// ——— Aplicar ———

/** Las líneas vuelven de la página al confirmar: se comprueban como cualquier otro pedido. */
function comprobarLineas(lineas: readonly unknown[]): readonly LineaOferta[] {
  const esNumero = (valor: unknown) => numero(valor) !== null;
  const esApu = (valor: unknown): valor is LineaApuOferta =>
    esRegistro(valor) && texto(valor.par) !== "" && esNumero(valor.cant) && esNumero(valor.precio);
  // An absent quantity or APU passes through the defaults; what is present must be well formed,
  // down to each APU line.
  const esPartida = ({ cod, pu, cant = null, apuLineas = [] }: Readonly<Record<string, unknown>>) =>
    typeof cod === "string" &&
    esNumero(pu) &&
    (cant === null || esNumero(cant)) &&
    Array.isArray(apuLineas) &&
    apuLineas.every(esApu);
  const esGasto = ({ gg, monto }: Readonly<Record<string, unknown>>) =>
    (gg === "Fijo" || gg === "Variable") && esNumero(monto);
  // The presence of `gg` decides which shape is required, the same mark that later separates
  // expenses from partidas.
  const valida = (linea: unknown): linea is LineaOferta =>
    esRegistro(linea) && ("gg" in linea ? esGasto(linea) : esPartida(linea));
  // All or nothing: one invalid line rejects the whole offer before anything is written.
  if (lineas.every(valida)) return lineas;
  throw new ErrorUsuario("La oferta llegó incompleta y no se aplicó. Impórtela de nuevo.");
}

const esGasto = (linea: LineaOferta): linea is GastosOferta => "gg" in linea;

/**
 * Works in two passes over the same lines: without confirmation it returns the question describing
 * the changes, and with it it writes them. The preconditions and the line check run in both
 * passes, since the state of the work may change between them.
 */
export function aplicarOferta(
  sesion: ObraSesion,
  recibidas: readonly unknown[],
  confirmado = false,
): RespuestaConfirmable {
  const { db } = sesion;
  if (periodosCerrados(db).size > 0)
    throw new ErrorUsuario(
      "Con períodos cerrados, los precios del contrato no se cambian: registre la diferencia como una corrección documentada.",
    );
  if (!conContrato(sesion))
    throw new ErrorUsuario(
      "Apruebe primero el presupuesto como contrato; después importe los precios de la oferta.",
    );
  const lineas = comprobarLineas(recibidas);
  const redondeado = redondeaParciales(sesion);
  // When a line brings its APU, the sum of that APU replaces the price of the sheet here, so the
  // question, the contract and the stored breakdown all work from the same price.
  const partidas = lineas
    .filter((linea): linea is PartidaOferta => !esGasto(linea))
    .map(linea => (linea.apuLineas ? { ...linea, pu: puApu(linea.apuLineas, redondeado) } : linea));
  const gasto = (gg: GastosOferta["gg"]) => lineas.filter(esGasto).find(linea => linea.gg === gg)?.monto;
  // Null means the offer brought no expenses and Proyecto is left alone. If just one kind came,
  // the other is written as 0 further down.
  const gastos = lineas.some(esGasto) ? { fijos: gasto("Fijo"), variables: gasto("Variable") } : null;
  // Lines whose code is not in the contract drop out here; `queCambia` receives the full list so
  // that it can report them.
  const cambios = partidas.flatMap(linea => {
    const fila = deCodigo(db.listado("contrato"), "cod", linea.cod)[0];
    return fila ? [{ linea, fila }] : [];
  });

  if (!confirmado) return porConfirmar(queCambia(sesion, partidas, cambios.length, gastos));

  // Covers the draft rows of the whole contract except additionals, not just those the offer
  // prices: partidas without an offer are approved too, with the price they had.
  const aprobadas = db
    .listado("contrato")
    .filter(({ estado, origen }) => estado === "Borrador" && origen !== "Adicional");
  const conApu = cambios.filter(({ linea }) => linea.apuLineas);
  const apu = db.listado("apu_oferta");
  // One edit carries prices, approval, APU and expenses under a single label. A null quantity
  // leaves `cbase` out of the row. The former APU lines of each partida are deleted as the new
  // ones go in, so repeating the import does not pile them up; the new ones take the contract's
  // code as `par`, not the one received.
  sesion.editarVarias("Contrato: precios de la oferta", [
    {
      tabla: "contrato",
      filas: cambios.map(({ linea: { pu, cant }, fila: { id } }) => ({
        ...{ id, pu },
        ...(cant !== null && { cbase: cant }),
      })),
    },
    // El contrato que esperaba los precios de la oferta ya los tiene.
    { tabla: "contrato", filas: aprobadas.map(({ id }) => ({ id, estado: "Aprobado" })) },
    {
      tabla: "apu_oferta",
      borrar: conApu.flatMap(({ fila }) => deCodigo(apu, "par", fila.cod).map(({ id }) => id)),
      filas: conApu.flatMap(({ linea, fila }) =>
        linea.apuLineas!.map(({ insumo, desc, und, cant, precio }) => ({
          par: fila.cod,
          insumo: texto(insumo) || null,
          desc: texto(desc) || null,
          und: texto(und) || null,
          ...{ cant, precio },
        })),
      ),
    },
    ...(gastos
      ? [
          {
            tabla: "proyecto",
            filas: [{ id: "proyecto", oferta_ggf: gastos.fijos ?? 0, oferta_ggv: gastos.variables ?? 0 }],
          },
        ]
      : []),
  ]);
  const n = cambios.length;
  const m = conApu.length;
  return hecho(
    [
      `Se aplicaron los precios de la oferta a ${n} ${segun(n, "partida", "partidas")}`,
      gastos ? " y sus gastos generales fijos y variables a Proyecto" : "",
      m > 0
        ? `; el APU de la oferta de ${m} ${segun(m, "partida", "partidas")} queda en «APU de la oferta»`
        : "",
      ". Verifique en Garantías y oferta que el contrato original calculado coincida con el monto ofertado: con una diferencia mayor de 0.01, el primer cierre no se hace.",
    ].join(""),
  );
}

/**
 * Each sentence goes with a count and is shown when that count is above zero; the first has a
 * fixed 1 and therefore appears even if no partida matched.
 */
function queCambia(
  { db }: ObraSesion,
  partidas: readonly PartidaOferta[],
  encontradas: number,
  gastos: { fijos?: number; variables?: number } | null,
): string {
  const contrato = db.listado("contrato");
  // Both sides of the comparison go through `clave`, so codes are matched by that key and not by
  // their raw text.
  const ofertadas = new Set(partidas.map(({ cod }) => clave(cod)));
  const ajenas = partidas.filter(({ cod }) => deCodigo(contrato, "cod", cod).length === 0);
  const sinOferta = contrato.filter(({ cod }) => !ofertadas.has(clave(cod))).length;
  const deApu = partidas.filter(({ apuLineas }) => apuLineas).length;
  // By now `pu` is the APU price where there is one. Half a cent is tolerated: 12.344 against
  // 12.34 is not reported, 12.35 against 12.34 is.
  const distintas = partidas.filter(
    ({ pu, puHoja = null }) => puHoja !== null && Math.abs(puHoja - pu) > 0.005,
  );
  const s = (n: number) => segun(n, "", "s");
  const nn = (n: number) => segun(n, "", "n");
  const frases: readonly (readonly [cuantas: number, frase: string])[] = [
    [
      1,
      `Se cambian los precios unitarios de ${encontradas} partida${s(encontradas)} del contrato por los de la oferta.`,
    ],
    [
      deApu,
      `${segun(deApu, "Una partida toma", `${deApu} partidas toman`)} su precio de los APU de la oferta (suma de los parciales).`,
    ],
    [
      distintas.length,
      `En ${segun(distintas.length, "una partida", `${distintas.length} partidas`)} el precio de la hoja no es la suma de su APU (${distintas
        .slice(0, 3)
        .map(({ cod, puHoja, pu }) => `${cod}: ${f2(puHoja)} frente a ${f2(pu)}`)
        .join("; ")}): se usa el del APU.`,
    ],
    [
      ajenas.length,
      `${ajenas.length} código${s(ajenas.length)} de la oferta no está${nn(ajenas.length)} en Contrato (${listaCorta(ajenas, ({ cod }) => cod, 5)}).`,
    ],
    [
      sinOferta,
      `${sinOferta} partida${s(sinOferta)} del contrato no está${nn(sinOferta)} en la oferta y conserva${nn(sinOferta)} su precio.`,
    ],
    [
      gastos ? 1 : 0,
      `Los gastos generales de la oferta van a Proyecto: fijos ${f2(gastos?.fijos ?? 0)} y variables ${f2(gastos?.variables ?? 0)}.`,
    ],
  ];
  // The texts were already built for every entry, including those dropped here, which is why the
  // expenses sentence has to tolerate a null `gastos`.
  return frases.flatMap(([cuantas, frase]) => (cuantas > 0 ? frase : [])).join(" ");
}
