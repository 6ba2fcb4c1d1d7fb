// Los pasos que se pueden deshacer y rehacer.
import type { CambioFila } from "@marevia/shared/tipos";
import { esEditable } from "../../common/schema/index";
import {
  lineasAgregadas,
  llevarLineas,
  type PasoEntreVarios,
  pasoDeHoy,
  type Renombrados,
  segunOtros,
} from "./codigos-de-hoy";
import { vuelvenConSuNumero } from "./codigos-libres";
import { AJENO, type Aplicado, aplicar, mismaFila, type Sentido } from "./deshacer-fila";
import { type ComoQueda, comoQueda, conSuPlanilla, enOrden, enteros } from "./deshacer-planilla";
import { deCorrido } from "./en-tramos";
import { type ObraDb, viva } from "./obra-db";
import type { ConflictoResuelto } from "./remotas";
import { quienesSiguieron } from "./seguir-codigos";
import { titulosDeEntonces } from "./titulo-de-entonces";

export interface ResultadoDeshacer {
  etiqueta: string;
  /** Cambios que no se aplicaron, o solo en parte. */
  omitidos: number;
  /** De ellos, los que otro había cambiado después. */
  ajenos: number;
  /** Por qué una regla impidió los demás. */
  bloqueados: string[];
  total: number;
  tablas: string[];
}

export type Versiones = ReadonlyMap<string, number>;
interface Paso extends PasoEntreVarios, ComoQueda {
  etiqueta: string;
  /** Las de sus tablas cuando quedó escrito: las filas que nadie escribió después siguen como él las dejó. */
  versiones?: Versiones;
  /** Los códigos que, al terminarlo, dejaron lo suyo con el anterior. */
  codigosEnEspera?: readonly CambioFila[];
}

const seDeshace = ({ tbl, antes, despues }: CambioFila): boolean => {
  if (!esEditable(tbl)) return false;
  // Guardar lo que ya estaba dejaría un paso que no deshace nada, y borraría los que se podían rehacer.
  return !antes || !despues || !mismaFila(antes, despues);
};

/** En la fila de una sección del informe escriben varios: quien deshace lo que la creó quita solo lo suyo. */
function sinQuitarSuFila(cambio: CambioFila): CambioFila {
  const { tbl, antes, despues } = cambio;
  if (tbl !== "informe_residente" || antes || !despues) return cambio;
  return { ...cambio, antes: { ...despues, incluir: null, texto: null, tabla: null, opciones: null } };
}

export class Historial {
  #hechos: Paso[] = [];
  #deshechos: Paso[] = [];
  /** Los que esperaban cuando lo anterior dejó de poder deshacerse. */
  #codigosDeAntes: readonly CambioFila[] = [];

  constructor(readonly limite = 100) {}

  registrar(
    db: ObraDb,
    etiqueta: string,
    cambios: readonly (CambioFila | null)[],
    datos: Pick<Paso, "versiones" | "resueltos">,
  ): void {
    const propios = cambios
      .filter(c => c !== null)
      .map(sinQuitarSuFila)
      .filter(seDeshace);
    if (propios.length === 0) return;
    const { codigosEnEspera } = this;
    const titulos = titulosDeEntonces(db, propios);
    this.#hechos.push({ etiqueta, codigosEnEspera, titulos, ...datos, ...comoQueda(db, propios) });
    if (this.#hechos.length > this.limite) this.#hechos.shift();
    this.#deshechos = [];
  }

  get codigosEnEspera(): readonly CambioFila[] {
    return this.#hechos.at(-1)?.codigosEnEspera ?? this.#codigosDeAntes;
  }
  set codigosEnEspera(cambios: readonly CambioFila[]) {
    const paso = this.#hechos.at(-1);
    if (paso) paso.codigosEnEspera = cambios;
  }

  get puedeDeshacer(): boolean {
    return this.#hechos.length > 0;
  }
  get puedeRehacer(): boolean {
    return this.#deshechos.length > 0;
  }
  get tamano(): number {
    return this.#hechos.length;
  }
  get siguienteDeshacer(): string | null {
    return this.#hechos.at(-1)?.etiqueta ?? null;
  }
  get siguienteRehacer(): string | null {
    return this.#deshechos.at(-1)?.etiqueta ?? null;
  }

  #pilas(sentido: Sentido): [de: Paso[], a: Paso[]] {
    return sentido === "deshacer" ? [this.#hechos, this.#deshechos] : [this.#deshechos, this.#hechos];
  }

  siguiente(sentido: Sentido): Paso | undefined {
    return this.#pilas(sentido)[0].at(-1);
  }

  /** Se hizo otro paso encima de él. */
  tapado(sentido: Sentido, paso: Paso): boolean {
    return this.siguiente(sentido) !== paso && this.#pilas(sentido)[0].includes(paso);
  }

  mover(db: ObraDb, sentido: Sentido): ResultadoDeshacer | null {
    if (!this.siguiente(sentido)) return null;
    return db.transaccion(() => deCorrido(this.aplicar(db, sentido, null)))();
  }

  /** Las filas que se escribieron después del último paso; null si hay que leerlas todas para saberlo. */
  escritasDespues(db: ObraDb, sentido: Sentido): Set<string> | null {
    const { versiones } = this.siguiente(sentido)!;
    // Para subir el cambio a la nube hace falta también el sello de la fila.
    if (!versiones || db.registraOutbox) return null;
    const porTabla = [...versiones].map(([tabla, version]) => db.escritasDesde(tabla, version));
    return porTabla.includes(null) ? null : new Set(porTabla.flatMap(ids => ids!));
  }

  /**
   * Aplica el último paso de una pila sin leer las filas que nadie escribió después. Lo que devuelve lo pasa a la
   * otra, salvo que las reglas lo impidan entero.
   */
  *aplicar(
    db: ObraDb,
    sentido: Sentido,
    escritas: Set<string> | null,
  ): Generator<undefined, (versiones?: Versiones) => ResultadoDeshacer> {
    const [de, a] = this.#pilas(sentido);
    const paso = de.at(-1)!;
    const aplicados = new Map<CambioFila, Aplicado>();
    const entreVarios = db.registraOutbox ? segunOtros(db, paso, sentido) : null;
    const { ajenas, cambios } = entreVarios ?? { ajenas: new Set<string>(), cambios: paso.cambios };
    paso.cambios = cambios;
    // Otro pudo agregar líneas con el código que se deshace.
    const agregadas = entreVarios ? lineasAgregadas(db, cambios) : [];
    const siguieron = quienesSiguieron(cambios);
    const mover = (cambio: CambioFila, sumada = false): Aplicado => {
      const { antes, despues } = cambio;
      const [desde, hasta] = sentido === "deshacer" ? [despues, antes] : [antes, despues];
      const intacta = escritas !== null && !escritas.has(cambio.id);
      escritas?.add(cambio.id);
      const guardada = intacta ? null : db.obtenerDb(cambio.tbl, cambio.id);
      const actual = intacta ? desde : guardada && viva(guardada);
      if (entreVarios?.loImpide) return { resultado: { bloqueo: entreVarios.loImpide } };
      if (ajenas.has(cambio.id)) return AJENO;
      const estados = { actual, guardada, desde, hasta, sumada };
      const aplicado = aplicar(db, cambio, estados, sentido, paso.cuando);
      db.nadieEscribio(cambio.tbl, cambio.id, siguieron(cambio));
      return aplicado;
    };
    for (const juntos of conSuPlanilla(enOrden(cambios, sentido))) {
      const suyos = juntos.registro
        ? enteros(db, paso, sentido, juntos, mover)
        : juntos.cambios.map(c => mover(c));
      for (const [i, cambio] of juntos.cambios.entries()) aplicados.set(cambio, suyos[i]!);
      yield;
    }
    llevarLineas(db, agregadas);
    vuelvenConSuNumero(
      db,
      cambios.filter(({ antes, despues }) => !(sentido === "deshacer" ? despues : antes)),
    );
    const hechos = cambios.flatMap(cambio => aplicados.get(cambio)!.hecho ?? []);
    const queda = comoQueda(db, hechos);
    if (hechos.length > 0) moverResueltos(db, paso.resueltos ?? [], sentido);
    return versiones => {
      const resultados = [...aplicados.values()].map(({ resultado }) => resultado);
      const bloqueos = resultados.flatMap(r => (typeof r === "object" ? [r.bloqueo] : []));
      const ajenos = resultados.filter(r => r === "ajeno").length;
      de.pop();
      const omitidos = ajenos + bloqueos.length;
      // Rehacer lo que no se deshizo, o al revés, escribiría en lo de otro.
      if (hechos.length > 0)
        a.push({
          ...paso,
          ...queda,
          versiones: omitidos === 0 && queda.cantidades.size === 0 ? versiones : undefined,
        });
      return {
        etiqueta: paso.etiqueta,
        omitidos,
        ajenos,
        bloqueados: [...new Set(bloqueos)],
        total: resultados.length,
        tablas: [...new Set(paso.cambios.map(({ tbl }) => tbl))],
      };
    };
  }

  /** Otra persona cambió, borró o estrenó esos códigos: lo que se deshaga o se rehaga vuelve con los de hoy. */
  renombrar(renombrados: Renombrados): void {
    if (renombrados.size === 0) return;
    for (const paso of [...this.#hechos, ...this.#deshechos]) {
      Object.assign(paso, pasoDeHoy(paso, renombrados));
    }
  }

  limpiar(): void {
    this.#codigosDeAntes = this.codigosEnEspera;
    this.#hechos = [];
    this.#deshechos = [];
  }
}

function moverResueltos(db: ObraDb, resueltos: readonly ConflictoResuelto[], sentido: Sentido): void {
  const alReves = sentido === "deshacer";
  for (const { antes, despues } of alReves ? resueltos.toReversed() : resueltos) {
    const queda = alReves ? antes : despues;
    if (queda) db.reponerConflicto(queda);
    else db.olvidarConflicto(antes.id);
  }
}
