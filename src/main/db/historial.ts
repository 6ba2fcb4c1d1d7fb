// Deshacer y rehacer, campo por campo: lo que otro cambió después se respeta.
import { isDeepStrictEqual } from "node:util";
import { SIN_PERMISOS as SIN_PERMISOS_SESION } from "@marevia/shared/cierres/politica";
import type { SelloHlc } from "@marevia/shared/hlc";
import { texto } from "@marevia/shared/leer";
import { abrir, cerrar } from "@marevia/shared/nube/respuestas";
import type { DatosSync } from "@marevia/shared/sync/filas";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { esEditable, sustentadaPor, tablaSustentoDe } from "../../common/schema/index";
import {
  lineasAgregadas,
  llevarLineas,
  type PasoEntreVarios,
  pasoDeHoy,
  type Renombrados,
  segunOtros,
} from "./codigos-de-hoy";
import { vuelvenConSuNumero } from "./codigos-libres";
import { deCorrido } from "./en-tramos";
import type { FilaDb } from "./filas-db";
import { ganchosPuerta } from "./ganchos";
import { escritoPorOtro } from "./lo-que-se-queda";
import { type ObraDb, viva } from "./obra-db";
import { anotarCambiosProtegidos } from "./registro";
import { verificarPeriodos } from "./reglas";
import type { ConflictoResuelto } from "./remotas";
import { quienesSiguieron } from "./seguir-codigos";
import { titulosDeEntonces } from "./titulo-de-entonces";

export type Sentido = "deshacer" | "rehacer";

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
interface Paso extends PasoEntreVarios {
  etiqueta: string;
  /** Las de sus tablas cuando quedó escrito: las filas que nadie escribió después siguen como él las dejó. */
  versiones?: Versiones;
  /** Los códigos que, al terminarlo, dejaron lo suyo con el anterior. */
  codigosEnEspera?: readonly CambioFila[];
  /** Las que tenían, al terminarlo, los registros en cuya planilla escribió. */
  cantidades: ReadonlyMap<string, unknown>;
}

/** Los cambios recién escritos, con lo que hace falta para saber si otro escribió después. */
function comoQueda(
  db: ObraDb,
  cambios: readonly CambioFila[],
): Pick<Paso, "cambios" | "cuando" | "version" | "cantidades"> {
  const medidos = cambios.flatMap(({ tbl, antes, despues }) => {
    const dueno = sustentadaPor(tbl);
    return dueno ? [[dueno, texto((despues ?? antes)!.reg)] as const] : [];
  });
  const cantidades = new Map(medidos.map(([tabla, id]) => [id, db.obtener(tabla, id)?.cant]));
  return { cambios, cuando: db.reloj.last(), version: db.version, cantidades };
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

/** La cantidad, después de la planilla que la suma, como al escribirla: quien la ve sabe lo que cambió en ella. */
function enOrden(cambios: readonly CambioFila[], sentido: Sentido): CambioFila[] {
  const seCreanOSeBorran = new Set(cambios.flatMap(({ id, antes, despues }) => (antes && despues ? [] : id)));
  const suma = ({ tbl, id }: CambioFila) => !!tablaSustentoDe(tbl) && !seCreanOSeBorran.has(id);
  const orden = sentido === "deshacer" ? cambios.toReversed() : [...cambios];
  return [...orden.filter(cambio => !suma(cambio)), ...orden.filter(suma)];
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

interface Juntos {
  /** El avance o la modificación, si es de uno. */
  registro?: { tabla: string; id: string };
  cambios: CambioFila[];
}

/** Un registro y su planilla son una sola cosa; lo demás, cada cambio aparte. */
function conSuPlanilla(cambios: readonly CambioFila[]): Juntos[] {
  const registros = new Map<string, Juntos>();
  return cambios.flatMap(cambio => {
    const { tbl, id, antes, despues } = cambio;
    const dueno = sustentadaPor(tbl);
    const registro = dueno
      ? { tabla: dueno, id: texto((despues ?? antes)!.reg) }
      : tablaSustentoDe(tbl) && { tabla: tbl, id };
    if (!registro) return { cambios: [cambio] };
    const suyos = registros.get(registro.id);
    suyos?.cambios.push(cambio);
    const nuevos = { registro, cambios: [cambio] };
    if (!suyos) registros.set(registro.id, nuevos);
    return suyos ? [] : nuevos;
  });
}

class SinHacer extends Error {
  constructor(readonly aplicado: Aplicado) {
    super();
  }
}

/** Si algo del registro no se deshace, sigue como está: nadie vería cuánto falta en su planilla. */
function enteros(
  db: ObraDb,
  { cantidades, cuando }: Paso,
  sentido: Sentido,
  { registro, cambios }: Juntos,
  mover: (cambio: CambioFila, sumada: boolean) => Aplicado,
): Aplicado[] {
  const { tabla, id } = registro!;
  const hoy = () => {
    const fila = db.obtener(tabla, id) as FilaObra | null;
    return { fila, suma: fila && ganchosPuerta().sumaSustento(db, tabla, fila) };
  };
  const { fila, suma } = hoy();
  const sumada = suma !== null && suma === fila?.cant;
  // Sin planilla, la escribió alguien: la que vuelve la reemplazaría.
  const escrita = !!fila && !sumada && cantidades.has(id) && cantidades.get(id) !== fila.cant;
  if (escrita) return cambios.map(() => AJENO);
  try {
    return db.transaccion(() => {
      const aplicados = cambios.map(cambio => mover(cambio, sumada));
      const parte = cambios.length > 1 && aplicados.find(({ resultado }) => resultado !== "hecho");
      if (parte) throw new SinHacer(parte);
      const { fila, suma } = hoy();
      // Sería del que se escribiera después en su lugar.
      if (!fila && db.listarDonde(tablaSustentoDe(tabla)!, "reg", id).length > 0) throw new SinHacer(AJENO);
      if (!fila || suma === null || suma === fila.cant) return aplicados;
      const [guardada, hasta] = [db.obtenerDb(tabla, id), { ...fila, cant: suma }];
      const estados = { actual: fila, guardada, desde: fila, hasta, sumada };
      const sigue = aplicar(db, { tbl: tabla, id, antes: fila, despues: hasta }, estados, sentido, cuando);
      if (sigue.resultado !== "hecho") throw new SinHacer(sigue);
      // La que vuelve se borra otra vez al rehacer si sigue como quedó.
      const [queda, previa] =
        sentido === "deshacer" ? (["antes", "despues"] as const) : (["despues", "antes"] as const);
      return aplicados.map(({ resultado, hecho }) => ({
        resultado,
        hecho:
          hecho?.id === id && !hecho[previa] ? { ...hecho, [queda]: { ...hecho[queda], cant: suma } } : hecho,
      }));
    });
  } catch (error) {
    if (!(error instanceof SinHacer)) throw error;
    return cambios.map(() => ({ resultado: error.aplicado.resultado }));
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

type Resultado = "hecho" | "ajeno" | { bloqueo: string };
interface Aplicado {
  resultado: Resultado;
  /** Lo que cambió de verdad. */
  hecho?: CambioFila;
}
const AJENO: Aplicado = { resultado: "ajeno" };

interface Estados extends Record<"actual" | "desde" | "hasta", FilaObra | null> {
  guardada: FilaDb | null;
  /** Su cantidad es la que suma su planilla. */
  sumada?: boolean;
}

function aplicar(
  db: ObraDb,
  cambio: CambioFila,
  estados: Estados,
  como: Sentido,
  cuando: SelloHlc,
): Aplicado {
  const { tbl, id } = cambio;
  const { actual, guardada, hasta } = estados;
  if (!actual && !hasta) return AJENO;
  const fila = combinar(tbl, estados, escritoPorOtro(db, tbl, id, cuando));
  if (fila.cambia) {
    const bloqueo = rechazo(db, { tbl, id, antes: actual, despues: fila.estado });
    if (bloqueo !== null) return { resultado: { bloqueo } };
    db.restaurar(tbl, id, fila.estado, guardada);
    anotarCambiosProtegidos(db, tbl, [{ tbl, id, antes: actual, despues: fila.estado }], { como });
  }
  const [antes, despues] = como === "deshacer" ? [fila.estado, actual] : [actual, fila.estado];
  const hecho = fila.entero ? cambio : { ...cambio, antes, despues };
  return { resultado: fila.ajeno ? "ajeno" : "hecho", ...(fila.cambia && { hecho }) };
}

interface Combinada {
  estado: FilaObra | null;
  cambia: boolean;
  /** Todo lo que el paso tocaba. */
  entero: boolean;
  /** Otro cambió después algo de lo que este paso tocaba. */
  ajeno: boolean;
}

function combinar(
  tbl: string,
  { actual, desde, hasta, sumada }: Estados,
  deOtro: (campo: string) => boolean,
): Combinada {
  const ajena: Combinada = { estado: actual, cambia: false, entero: false, ajeno: true };
  if (!hasta) {
    const igualQueEntonces =
      actual && desde && mismaFila(actual, desde, "ord") && !Object.keys(actual).some(deOtro);
    return igualQueEntonces ? { estado: null, cambia: true, entero: true, ajeno: false } : ajena;
  }
  if (!desde) return actual ? ajena : { estado: hasta, cambia: true, entero: true, ajeno: false };
  if (!actual) return ajena;
  // Cada respuesta de las que viajan juntas se deshace aparte.
  const abierta = (fila: FilaObra) => abrir(tbl, fila as DatosSync);
  const [hoy, previa, pedida] = [abierta(actual), abierta(desde), abierta(hasta)];
  const estado = { ...hoy };
  const tocados = Object.keys({ ...previa, ...pedida }).filter(campo => !igual(previa[campo], pedida[campo]));
  const suyos = tocados.filter(
    campo => (sumada && campo === "cant") || (igual(hoy[campo], previa[campo]) && !deOtro(campo)),
  );
  for (const campo of suyos) estado[campo] = pedida[campo] ?? null;
  const cambia = suyos.length > 0;
  // Si ya estaba como se pide, lo dejó así otro: no es este paso el que se hizo.
  const ajeno = tocados.some(campo => !cambia || !igual(estado[campo], pedida[campo]));
  const entero = suyos.length === tocados.length;
  return {
    cambia,
    entero,
    ajeno,
    estado: cerrar(tbl, estado, hasta as DatosSync, actual as DatosSync) as FilaObra,
  };
}

/** Las dos tienen todos los campos de su tabla. */
const mismaFila = (una: FilaObra, otra: FilaObra, salvo?: string): boolean =>
  una === otra || Object.keys(una).every(campo => campo === salvo || igual(una[campo], otra[campo]));

function igual(a: unknown, b: unknown): boolean {
  if (a instanceof Uint8Array && b instanceof Uint8Array) return Buffer.compare(a, b) === 0;
  return (a ?? null) === (b ?? null) || (typeof a === "object" && isDeepStrictEqual(a, b));
}

/** Aquí se deshace lo que se pudo hacer sin documento, aunque la regla no admita el cambio inverso. */
const REVERTIBLES: ReadonlySet<string> = new Set([
  "proyecto",
  "reajuste_monomio",
  "reajuste_indice",
  "reajuste_tipo",
  "factores_inei",
  "modificaciones",
  "contrato",
  "modif_docs",
  "penalidades",
  "adelantos",
  "regularizaciones",
]);

/** El mensaje de la regla que impide el cambio, o null. */
function rechazo(db: ObraDb, cambio: CambioFila): string | null {
  const { tbl, id, antes, despues } = cambio;
  try {
    verificarPeriodos(db, tbl, [cambio], { deshacer: true });
    return null;
  } catch (error) {
    if (!esDeRegla(error)) throw error;
    if (!REVERTIBLES.has(tbl)) return error.message;
    try {
      const original = { tbl, id, antes: despues, despues: antes };
      verificarPeriodos(db, tbl, [original], { deshacer: true, permisos: SIN_PERMISOS_SESION });
      return null;
    } catch {
      return error.message;
    }
  }
}

const esDeRegla = (error: unknown): error is Error & { codigo: string } =>
  error instanceof Error && typeof (error as { codigo?: unknown }).codigo === "string";

interface AvisoDeshacer {
  texto: string;
  detalle?: string;
}

/** Lo que se dice al usuario después de deshacer o rehacer. */
export function mensajesDeshacer(
  cual: Sentido,
  resultado: ResultadoDeshacer | null,
  enNube: boolean,
): { hecho: string | null; avisos: AvisoDeshacer[] } {
  if (!resultado) return { hecho: null, avisos: [] };
  const { etiqueta, omitidos, ajenos, bloqueados, total } = resultado;
  const [uno, varios] = cual === "deshacer" ? ["deshizo", "deshicieron"] : ["rehízo", "rehicieron"];
  const cuantos = (n: number) => (n === 1 ? `1 cambio no se ${uno}` : `${n} cambios no se ${varios}`);
  const avisos: AvisoDeshacer[] = [];
  if (omitidos > ajenos) {
    const [primero = "lo impide la protección de los períodos cerrados.", ...otros] = bloqueados;
    avisos.push({
      texto: `${cuantos(omitidos - ajenos)}: ${primero}`,
      ...(otros.length > 0 ? { detalle: otros.join("\n") } : {}),
    });
  }
  if (ajenos > 0) {
    const causa = enNube
      ? "otro usuario modificó esos datos después (sincronización)."
      : "esos datos cambiaron después.";
    avisos.push({ texto: `${cuantos(ajenos)}: ${causa}` });
  }
  const hecho = omitidos === total ? null : omitidos > 0 ? `${etiqueta} (en parte)` : etiqueta;
  return { hecho, avisos };
}
