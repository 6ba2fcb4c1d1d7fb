// Recuerda el último texto de cada vista que una página tiene, para enviarle solo lo que cambió.
// La página aplica lo mismo en `enlace/cambios`.

import { tramoCambiado } from "@marevia/engine/util/memoria";

/** Texto JSON de un valor, partido como se va a comparar. */
type Huella = string | { campos: Map<string, Huella> } | { filas: string[] };

/** Más adentro los registros se comparan enteros. */
const PROFUNDIDAD = 3;

// Las filas congeladas no cambian: su texto se escribe una sola vez.
const textos = new WeakMap<object, string>();

function textoFila(fila: unknown): string {
  if (typeof fila !== "object" || fila === null || !Object.isFrozen(fila))
    return JSON.stringify(fila) ?? "null";
  let texto = textos.get(fila);
  if (texto === undefined) textos.set(fila, (texto = JSON.stringify(fila)));
  return texto;
}

// Las listas de opciones llevan miles de códigos y van en todas las vistas.
const listas = new WeakMap<readonly unknown[], Huella>();

function huellaDeLista(lista: readonly unknown[]): Huella {
  const previa = listas.get(lista);
  if (previa) return previa;
  const huella = { filas: lista.map(textoFila) };
  if (Object.isFrozen(lista) && lista.every(fila => Object.isFrozen(fila))) listas.set(lista, huella);
  return huella;
}

const registros = new WeakMap<object, Huella>();
const fijo = (valor: unknown): boolean => typeof valor !== "object" || Object.isFrozen(valor);

function huellaDe(valor: unknown, profundidad = 0): Huella | undefined {
  if (Array.isArray(valor)) return huellaDeLista(valor);
  const esRegistro = typeof valor === "object" && valor !== null && !("toJSON" in valor);
  if (!esRegistro || profundidad === PROFUNDIDAD) return JSON.stringify(valor);
  const previa = registros.get(valor);
  if (previa) return previa;
  const campos = new Map<string, Huella>();
  for (const [campo, suyo] of Object.entries(valor)) {
    const huella = huellaDe(suyo, profundidad + 1);
    if (huella !== undefined) campos.set(campo, huella);
  }
  const hecha = { campos };
  if (Object.isFrozen(valor) && Object.values(valor).every(fijo)) registros.set(valor, hecha);
  return hecha;
}

function textoDe(huella: Huella): string {
  if (typeof huella === "string") return huella;
  if ("filas" in huella) return `[${huella.filas.join(",")}]`;
  return `{${[...huella.campos].map(([campo, suyo]) => `${JSON.stringify(campo)}:${textoDe(suyo)}`).join(",")}}`;
}

/** Los tramos de la lista anterior y las filas nuevas que dan la de ahora. */
function tramosEntre(antes: string[], ahora: string[]): string {
  // Con igual largo lo corriente es que cambien filas en su sitio; si no, se busca dónde estaba cada una de las
  // que no siguen al principio ni al final.
  const { inicio, finPrevio } = tramoCambiado(antes, ahora);
  const lugares =
    antes.length === ahora.length
      ? null
      : new Map(antes.slice(inicio, finPrevio + 1).map((fila, i) => [fila, inicio + i]));
  const tramos: string[] = [];
  let desde = 0;
  let filas = 0;
  const cerrar = () => {
    if (filas > 0) tramos.push(`[${desde},${filas}]`);
    desde += filas;
    filas = 0;
  };
  for (const fila of ahora) {
    if (antes[desde + filas] === fila) {
      filas++;
      continue;
    }
    cerrar();
    const lugar = lugares?.get(fila);
    if (lugar === undefined) {
      tramos.push(`[${fila}]`);
      if (!lugares) desde++;
    } else {
      desde = lugar;
      filas = 1;
    }
  }
  cerrar();
  return `{"tramos":[${tramos.join(",")}]}`;
}

/** Texto JSON del `Cambio` que lleva de una huella a otra. */
function cambioEntre(antes: Huella | undefined, ahora: Huella): string {
  if (antes === ahora) return "0";
  if (typeof ahora === "string" || typeof antes !== "object") return `{"entero":${textoDe(ahora)}}`;
  if ("filas" in ahora && "filas" in antes) {
    const iguales =
      ahora.filas.length === antes.filas.length && ahora.filas.every((f, i) => f === antes.filas[i]);
    return iguales ? "0" : tramosEntre(antes.filas, ahora.filas);
  }
  if ("campos" in ahora && "campos" in antes) {
    const quitados = [...antes.campos.keys()].filter(campo => !ahora.campos.has(campo));
    const campos = quitados.map(campo => `${JSON.stringify(campo)}:null`);
    for (const [campo, suyo] of ahora.campos) {
      const cambio = cambioEntre(antes.campos.get(campo), suyo);
      if (cambio !== "0") campos.push(`${JSON.stringify(campo)}:${cambio}`);
    }
    return campos.length === 0 ? "0" : `{"campos":{${campos.join(",")}}}`;
  }
  return `{"entero":${textoDe(ahora)}}`;
}

export class VistasEnviadas {
  #huellas = new Map<string, Huella>();
  /** Lo que la página ya tiene para armar una vista nueva: la última cabecera que recibió. */
  #comun: Huella | undefined;

  /** De qué vista parte una: la que la página no tiene, de otra igual, que suele llevar las mismas listas. */
  origen(clave: string): string {
    if (this.#huellas.has(clave)) return clave;
    const nombre = clave.slice(0, clave.indexOf(":") + 1);
    return [...this.#huellas.keys()].findLast(otra => otra.startsWith(nombre)) ?? clave;
  }

  /** Texto del cambio de una vista respecto de lo que la página tiene de ella, o de otra. */
  cambio(clave: string, datos: unknown, de = clave): string {
    const huella = huellaDe(datos) ?? "null";
    const cambio = cambioEntre(this.#huellas.get(de) ?? this.#comun, huella);
    this.#huellas.set(clave, huella);
    const cabecera = typeof huella === "object" && "campos" in huella && huella.campos.get("_cab");
    if (cabecera) this.#comun = { campos: new Map([["_cab", cabecera]]) };
    return cambio;
  }

  /** La página olvida las vistas que no vienen en un recálculo. */
  conservar(claves: string[]): void {
    this.#huellas = new Map(claves.map(clave => [clave, this.#huellas.get(clave)!]));
  }
}
