// Guardado sin botón: cada fila nueva se inserta una sola vez, en orden y con su id fijo.

import { mensajeDe } from "@marevia/shared/base/errores";
import { LIMITE_GUARDADO_MS, mismoValor } from "../nucleo/pendientes";
import type { FilaGrilla, FilaParcial, GuardarFilas } from "./tipos";

interface ColaFila {
  readonly id: string;
  /** Cuándo se empezó la fila. */
  readonly nacida: number;
  /** La fila ya existe en la obra. */
  readonly creada: boolean;
  readonly ocupada: boolean;
  /** Da si el guardado que llevó este valor tuvo éxito. */
  editar(campo: string, valor: unknown): Promise<boolean>;
  /** Espera a que no quede nada por guardar. */
  reposo(): Promise<void>;
}

interface Edicion {
  campo: string;
  valor: unknown;
  resolver: (guardado: boolean) => void;
}

/** Guarda de a una las ediciones de una fila; las que llegan mientras tanto van juntas después. */
export function colaFila(
  id: string,
  guardar: (fila: FilaParcial) => Promise<boolean>,
  iniciales: () => Record<string, unknown>,
): ColaFila {
  let creada = false;
  let corriendo = false;
  let espera: Edicion[] = [];
  let avisarReposo: (() => void)[] = [];

  async function correr() {
    corriendo = true;
    while (espera.length > 0) {
      const lote = espera;
      espera = [];
      const cambios = Object.fromEntries(lote.map(({ campo, valor }) => [campo, valor]));
      let guardado = false;
      try {
        guardado = await guardar(creada ? { ...cambios, id } : { ...iniciales(), ...cambios, id });
      } catch {}
      creada ||= guardado;
      for (const { resolver } of lote) resolver(guardado);
    }
    corriendo = false;
    const esperando = avisarReposo;
    avisarReposo = [];
    for (const avisar of esperando) avisar();
  }

  return {
    id,
    nacida: performance.now(),
    get creada() {
      return creada;
    },
    get ocupada() {
      return corriendo;
    },
    editar: (campo, valor) =>
      new Promise(resolver => {
        espera.push({ campo, valor, resolver });
        if (!corriendo) void correr();
      }),
    reposo: () => (corriendo ? new Promise(resolver => avisarReposo.push(resolver)) : Promise.resolve()),
  };
}

/** Un valor escrito que la vista recalculada todavía no confirma. */
interface ValorEnCurso {
  campo: string;
  valor: unknown;
  estado: "pendiente" | "guardado";
  /** Momento en que se guardó. */
  t: number;
}

/** Valores escritos de una fila, por columna. */
export type ValoresEnCurso = Map<string, ValorEnCurso>;

/** Lo que se sigue mostrando de un valor ya guardado mientras llega el recálculo. */
export const RETENER_MS = 1500;

/** Los valores escritos que aún deben verse sobre la fila; olvida los que la vista ya muestra. */
export function valoresPorMostrar(
  valores: ValoresEnCurso,
  mostrada: FilaGrilla | undefined,
  ahora: number,
  retenerMs: number = RETENER_MS,
): Record<string, unknown> {
  const visibles: Record<string, unknown> = {};
  for (const [columna, { campo, valor, estado, t }] of valores) {
    const confirmado = mostrada !== undefined && mismoValor(mostrada[campo], valor);
    if (estado === "guardado" && (confirmado || ahora - t > retenerMs)) {
      valores.delete(columna);
    } else {
      visibles[campo] = valor;
      visibles[columna] = valor;
    }
  }
  return visibles;
}

type ValorEscrito = Pick<ValorEnCurso, "campo" | "valor">;

/**
 * Anota valores por columna y, al terminar su guardado, los retiene o los retira. Solo decide el
 * último de cada celda.
 */
export async function anotarValores(
  valores: ValoresEnCurso,
  escritos: Readonly<Record<string, ValorEscrito>>,
  guardado: Promise<boolean>,
): Promise<boolean> {
  const anotados = Object.entries(escritos).map(
    ([columna, escrito]) => [columna, { ...escrito, estado: "pendiente", t: 0 } as ValorEnCurso] as const,
  );
  for (const [columna, anotado] of anotados) valores.set(columna, anotado);
  const exito = await guardado;
  for (const [columna, anotado] of anotados) {
    if (exito) {
      anotado.estado = "guardado";
      anotado.t = Date.now();
    } else if (valores.get(columna) === anotado) {
      valores.delete(columna);
    }
  }
  return exito;
}

export interface ContextoFilaNueva {
  clave: string;
  guardar: GuardarFilas;
  valoresNuevaFila: Record<string, unknown>;
}

export interface FilaEnCurso {
  clave: string;
  ctx: ContextoFilaNueva;
  valores: ValoresEnCurso;
  /** Lo que puso el usuario, por campo: lo demás lo completó el programa. */
  readonly escrito: Record<string, unknown>;
  cerrada: boolean;
  /** Cuánto se había deshecho cuando apareció en los datos de la grilla. */
  vista: number | null;
  cola: ColaFila;
}

/** Las filas que se van escribiendo en la línea de fila nueva de una grilla. */
export function sesionesFilaNueva({
  retenerMs = RETENER_MS,
  nuevoId = () => crypto.randomUUID() as string,
} = {}) {
  let ctx: ContextoFilaNueva | null = null;
  let fila: FilaEnCurso | null = null;

  const enCurso = (): FilaEnCurso | null =>
    fila && !fila.cerrada && fila.clave === ctx?.clave ? fila : null;

  function empezar(contexto: ContextoFilaNueva, etiqueta: string): FilaEnCurso {
    const nueva: FilaEnCurso = {
      clave: contexto.clave,
      ctx: contexto,
      valores: new Map(),
      escrito: {},
      cerrada: false,
      vista: null,
      cola: colaFila(
        nuevoId(),
        parcial => nueva.ctx.guardar([parcial], etiqueta),
        // Los de hoy: la partida en que se escribe pudo tomar otro código.
        () => nueva.ctx.valoresNuevaFila,
      ),
    };
    return nueva;
  }

  return {
    enCurso,
    contexto(nuevo: ContextoFilaNueva) {
      ctx = nuevo;
      if (fila?.clave === nuevo.clave) fila.ctx = nuevo;
      else fila = null;
    },
    /** `mostrado`: lo que se lee en la celda, cuando no es lo mismo que se guarda. */
    editar(columna: string, campo: string, valor: unknown, etiqueta: string, mostrado = valor) {
      if (!ctx) throw new Error("fila nueva sin contexto");
      const actual = enCurso() ?? empezar(ctx, etiqueta);
      fila = actual;
      actual.escrito[campo] = valor;
      const escrito = { [columna]: { campo, valor: mostrado } };
      const guardado = anotarValores(actual.valores, escrito, actual.cola.editar(campo, valor));
      return { fila: actual, guardado };
    },
    cerrar() {
      if (fila) fila.cerrada = true;
    },
    valoresVisibles: (actual: FilaEnCurso, creada: FilaGrilla | undefined, ahora: number) =>
      valoresPorMostrar(actual.valores, creada, ahora, retenerMs),
  };
}

/** Espera un guardado a lo más 15 s y nunca falla: lo que salió mal se dice con `avisar`. */
export function guardarConLimite(
  guardar: () => Promise<unknown>,
  avisar: (texto: string) => void,
): Promise<boolean> {
  return new Promise(resolver => {
    const limite = setTimeout(() => {
      avisar("El guardado no respondió a tiempo. Compruebe el dato antes de continuar.");
      resolver(false);
    }, LIMITE_GUARDADO_MS);
    const terminar = (guardado: boolean) => {
      clearTimeout(limite);
      resolver(guardado);
    };
    // Sin pasar antes por otra vuelta de la página, que retrasaría cada guardado.
    (async () => guardar())().then(
      respuesta => terminar(Boolean(respuesta)),
      error => {
        avisar(mensajeDe(error));
        terminar(false);
      },
    );
  });
}
