// Los índices de reajuste de la obra, completados con los publicados que tiene la biblioteca.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { tituloFormula } from "@marevia/shared/cierres/formulas";
import { baseIuDeMes } from "@marevia/shared/indices/iu";
import { indiceProtegido } from "../../db/edicion/permisos";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe, type Registro, texto } from "../filas";
import { periodosDelReporte } from "../horizonte";
import { indicesDeAdelantos, indicesDelAdelantoUnico } from "./indices-adelantos";
import {
  codigoDe,
  exigirMonomios,
  INDICES_MONOMIO,
  indiceACuenta,
  type LectorIu,
  type Monomio,
  mesDelIndice,
  type Plaza,
  plazaDe,
  rotuloMes,
  siPositivo,
} from "./indices-codigos";
import { indicesEscritos } from "./indices-escritos";

interface IndiceFaltante {
  num: number;
  per: number;
  /** El código que se buscó. */
  iu: string;
  /** El número de la suya, que un archivo pudo traer mal. */
  area: string;
  /**
   * A label for display, such as Set-26, not the yyyymm month used to search the library.
   */
  mes: string;
  /** Su título, si no es la del contrato. */
  formula?: string;
}
interface IndicesCompletados {
  completados: number;
  /** Provisionales que tomaron su valor definitivo. */
  actualizados: number;
  faltantes: IndiceFaltante[];
  /** Llenados con el índice de un mes anterior. */
  aCuenta: number;
  /**
   * Gaps that an earlier month could fill, counted only while aCuenta is off; each is also listed
   * in faltantes.
   */
  posiblesACuenta: number;
  /** Un texto por cada índice que se quedó como estaba: el de un período cerrado o uno escrito a mano. */
  conservados: string[];
}
export interface OpcionesCompletar {
  aCuenta?: boolean;
  /** Fecha ISO; sin ella ningún período ha empezado. */
  hoy?: string;
}

interface Periodo {
  per: number;
  plaza: Plaza;
  rotulo: string;
  empezado: boolean;
  protegido: boolean;
  /** Fila de su tipo de índice. */
  guardado: Readonly<FilaObra> | undefined;
}

/**
 * Fills the empty indices of each period and replaces provisional ones, then does the same run for
 * advances. The calls to llenar and tipo only collect rows, so an error while building periods or
 * filling them leaves the tables unchanged.
 */
export function completarIndices(
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  biblioteca: LectorIu,
  opciones: OpcionesCompletar = {},
): IndicesCompletados {
  const monomios = exigirMonomios(sesion);
  const cuenta: IndicesCompletados = {
    completados: 0,
    actualizados: 0,
    faltantes: [],
    aCuenta: 0,
    posiblesACuenta: 0,
    conservados: [],
  };
  const indices: FilaParcial[] = [];
  const tipos: FilaParcial[] = [];
  const guardados = indicesGuardados(sesion);
  const periodos = periodosDe(sesion, resultado, opciones.hoy);
  // Read once before the loop, so a value filled during this run is not offered to other formulas.
  // The contract's entries come first, and find takes them before those of other formulas.
  const escritos = indicesEscritos(sesion, n => periodos.find(({ per }) => per === n)?.plaza.base);
  for (const periodo of periodos) {
    const deLaObra = (cod: string) =>
      escritos.find(escrito => escrito.per === periodo.per && escrito.cod === cod)?.valor ?? null;
    const llenado = new LlenadoPeriodo(periodo, biblioteca, deLaObra, opciones.aCuenta === true, cuenta);
    for (const monomio of monomios) {
      const fila = llenado.llenar(monomio, guardados.get(claveIndice(monomio, periodo.per)));
      if (fila) indices.push(fila);
    }
    // Asked only after all the monomios, because the type sums up what llenar found in the whole
    // period.
    const tipo = llenado.tipo();
    if (tipo) tipos.push(tipo);
  }
  const adelantos = indicesDeAdelantos(sesion, monomios, biblioteca, cuenta.conservados);
  const unico = indicesDelAdelantoUnico(sesion, monomios, biblioteca, cuenta.conservados);
  // The single advance's row holds its id besides the new indices, hence the minus one: an id with
  // iam and iam2 adds two.
  cuenta.completados += adelantos.length + (unico ? Object.keys(unico).length - 1 : 0);

  // Primero los valores: un período cerrado deja de admitirlos cuando su tipo pasa a definitivo.
  const porGuardar: [string, FilaParcial[]][] = [
    ["reajuste_indice", indices],
    ["reajuste_tipo", tipos],
    ["adelantos", adelantos],
    ["reajuste_monomio", unico ? [unico] : []],
  ];
  if (porGuardar.some(([, filas]) => filas.length > 0)) {
    sesion.edicionesJuntas(() => {
      // Tables without rows are skipped, so they leave no step to undo.
      for (const [tabla, filas] of porGuardar) {
        if (filas.length > 0) sesion.guardarFilas(tabla, filas, "Completar índices");
      }
    });
  }
  return cuenta;
}

/**
 * The formula is part of the key because the same number can exist in several formulas; the
 * contract's is empty.
 */
const claveIndice = ({ num, formula }: Registro, per: unknown): string => `${num}|${per}|${texto(formula)}`;

/** Si un índice se repite vale el primero, como en el cálculo. */
const indicesGuardados = ({ db }: ObraSesion): ReadonlyMap<string, Readonly<FilaObra>> =>
  new Map(
    db
      .listado("reajuste_indice")
      .toReversed()
      .map(fila => [claveIndice(fila, fila.per), fila]),
  );

function periodosDe(sesion: ObraSesion, resultado: ResultadoMotor, hoy = ""): Periodo[] {
  const n = periodosDelReporte(resultado, 0);
  if (n < 1) throw new ErrorUsuario("Complete la fecha de inicio y el plazo en Proyecto.");
  const proyecto: Registro = proyectoDe(sesion) ?? {};
  const versionDos = texto(proyecto.version_calculo) === "2";
  const tipos = sesion.db.listado("reajuste_tipo");
  return resultado.calendario.flatMap(({ per, ini, mes: mesDelPeriodo }) => {
    // Calendar entries past the reported periods, or without a start date, are left out.
    if (per > n || !ini) return [];
    const mes = mesDelIndice(ini, versionDos);
    if (!mes) throw new ErrorUsuario("Revise la fecha de inicio del proyecto.");
    // The starts are ISO dates, so comparing strings compares days; the default empty hoy comes
    // before all of them and leaves each period unstarted.
    return {
      per,
      plaza: exigirPlaza(proyecto, mes),
      rotulo: versionDos ? rotuloMes(mes) : mesDelPeriodo,
      empezado: ini <= hoy,
      protegido: indiceProtegido(sesion.db, per),
      guardado: tipos.find(tipo => tipo.per === per),
    };
  });
}

function exigirPlaza(proyecto: Registro, mes: string): Plaza {
  const plaza = plazaDe(proyecto, mes);
  if (plaza) return plaza;
  throw new ErrorUsuario(`Elija el área geográfica de los índices IU base ${baseIuDeMes(mes)} en Proyecto.`);
}

/** Lo que va quedando de un período mientras se llenan sus monomios. */
class LlenadoPeriodo {
  /**
   * Set by any index of the period that is not definitive, so one is enough to make the whole
   * period Provisional.
   */
  #provisional = false;
  /**
   * Set when a published index is found, be it the month's or an earlier one used on account, even
   * if the stored value stays. Without it tipo writes nothing.
   */
  #conIndice = false;
  #sigueACuenta = false;
  #conservado = false;
  /** El último mes cuyo índice se usó a cuenta. */
  #mesUsado = "";

  constructor(
    private readonly periodo: Periodo,
    private readonly biblioteca: LectorIu,
    /** El que otra fórmula ya tiene en el período. */
    private readonly deLaObra: (cod: string) => number | null,
    private readonly conACuenta: boolean,
    private readonly cuenta: IndicesCompletados,
  ) {}

  /** La fila del monomio con lo que hay que escribir en ella, o null. */
  llenar(monomio: Monomio, fila: Readonly<FilaObra> | undefined): FilaParcial | null {
    const { per, plaza } = this.periodo;
    const valores: Record<string, number> = {};
    for (const indice of INDICES_MONOMIO) {
      const cod = codigoDe(monomio, indice, plaza.base);
      // A null means there is no code or nothing to write; a returned number has already been
      // counted in cuenta.
      const nuevo = cod ? this.#indice(monomio, cod, siPositivo(fila?.[indice.valor])) : null;
      if (nuevo !== null) valores[indice.valor] = nuevo;
    }
    if (Object.keys(valores).length === 0) return null;
    // An existing row gets only the indices that change; the others are not mentioned.
    if (fila) return { id: fila.id, ...valores };
    const formula = texto(monomio.formula);
    return { num: monomio.num, per, ...valores, ...(formula ? { formula } : {}) };
  }

  /** El valor por escribir en un índice del monomio; null cuando queda como está. */
  #indice(monomio: Monomio, cod: string, registrado: number | null): number | null {
    const { cuenta, periodo } = this;
    const { area, mes, base } = periodo.plaza;
    const publicado = this.biblioteca.valorIu(area, cod, mes, base);
    const tipo = texto(periodo.guardado?.tipo);
    const eraACuenta = texto(periodo.guardado?.a_cuenta) !== "";
    if (!publicado) {
      // The monomio's own value goes before another formula's. Only the borrowed one is written
      // and counted; with neither, an earlier month is tried.
      const escrito = registrado ?? this.deLaObra(cod);
      if (escrito === null) return this.#sinPublicar(monomio, cod);
      if (tipo !== "Definitivo") this.#provisional = true;
      if (eraACuenta) this.#sigueACuenta = true;
      if (registrado !== null) return null;
      cuenta.completados++;
      return escrito;
    }
    this.#conIndice = true;
    if (publicado.tipo === "Provisional") this.#provisional = true;
    if (registrado === null) {
      cuenta.completados++;
      return publicado.valor;
    }
    // Only a Provisional period accepts replacements: by a definitive value, or by any publication
    // for its month if it was on account. So 750 from Oct-25 gives way to a provisional 767.67,
    // but a provisional of the month itself waits for the definitive.
    const reemplaza = tipo === "Provisional" && (publicado.tipo === "Definitivo" || eraACuenta);
    if (!reemplaza || publicado.valor === registrado) return null;
    if (periodo.protegido) {
      // One notice per period, however many of its indices are kept.
      if (!this.#conservado) {
        this.#conservado = true;
        cuenta.conservados.push(
          `Período ${periodo.per}: se conservó el índice (cerrado con índice definitivo)`,
        );
      }
      return null;
    }
    cuenta.actualizados++;
    return publicado.valor;
  }

  #sinPublicar({ num, formula }: Monomio, cod: string): number | null {
    const { cuenta, periodo } = this;
    // Set before looking for an earlier month: both a value on account and a gap make the period
    // Provisional.
    this.#provisional = true;
    const anterior = periodo.empezado ? indiceACuenta(this.biblioteca, cod, periodo.plaza) : null;
    if (anterior && this.conACuenta) {
      this.#conIndice = true;
      // Months are yyyymm text, so text order is date order and the label ends up naming the
      // latest month used.
      if (anterior.mes > this.#mesUsado) this.#mesUsado = anterior.mes;
      cuenta.completados++;
      cuenta.aCuenta++;
      return anterior.valor;
    }
    if (anterior) cuenta.posiblesACuenta++;
    const deFormula = texto(formula);
    cuenta.faltantes.push({
      num,
      per: periodo.per,
      iu: cod,
      area: periodo.plaza.area,
      mes: periodo.rotulo,
      ...(deFormula ? { formula: tituloFormula(deFormula) } : {}),
    });
    return null;
  }

  /** La fila de su tipo de índice, cuando cambia. */
  tipo(): FilaParcial | null {
    const { per, protegido, guardado } = this.periodo;
    // In a protected period a kept value also keeps its type; otherwise the type would say
    // Definitivo over an index that was not replaced.
    if (!this.#conIndice || (protegido && this.#conservado)) return null;
    const tipo = this.#provisional ? "Provisional" : "Definitivo";
    const previo = texto(guardado?.tipo);
    // A protected period can only have an empty type filled with Definitivo; an existing type is
    // not rewritten.
    if (protegido) {
      return previo === "" && tipo === "Definitivo"
        ? { ...(guardado ? { id: guardado.id } : { per }), tipo }
        : null;
    }
    const rotuloPrevio = texto(guardado?.a_cuenta);
    // The month used in this run wins, then the old label while an index is still on account;
    // otherwise the label is empty and is saved as null.
    const rotulo = this.#mesUsado ? rotuloMes(this.#mesUsado) : this.#sigueACuenta ? rotuloPrevio : "";
    if (!guardado) return { per, tipo, ...(rotulo ? { a_cuenta: rotulo } : {}) };
    // Finding something provisional is not by itself a reason to rewrite a Definitivo type.
    const cambiaTipo = previo !== tipo && previo !== "Definitivo";
    return cambiaTipo || rotulo !== rotuloPrevio ? { id: guardado.id, tipo, a_cuenta: rotulo || null } : null;
  }
}
