// Cómo se leen los datos de un documento del contrato y cómo se dice lo que les falta.
import { normDate } from "@marevia/engine/entrada";
import { esFecha } from "@marevia/shared/norma/plazos-habiles";
import type { Lectura } from "../filas";
import { type ItemControl, informar, revisar, sinGravedad } from "../item-control";

/** El día de una fecha guardada; vacío si no es una fecha. */
export const dia = (valor: unknown): string => (esFecha(valor) ? valor.slice(0, 10) : "");

/** El mismo día como lo cuenta el motor. */
export function serieDe(fecha: string): number | null {
  const serie = normDate(fecha);
  return typeof serie === "number" ? serie : null;
}

/** En orden: la primera condición que se cumple da el texto. */
export type Reglas = readonly (readonly [cumple: unknown, texto: string])[];

export const observar = (reglas: Reglas): string => reglas.find(([cumple]) => cumple)?.[1] ?? "OK";

export const conFalta = (estado: string): boolean => /^(Falta|Revisar|Vencido)/.test(estado);
export const conAviso = (estado: string): boolean => estado.startsWith("Aviso");

/** Lo piden varias vistas y controles tras cada cambio: se calcula una vez por escritura y argumentos. */
export function porEscritura<S extends Lectura, A extends readonly unknown[], T>(
  calcular: (sesion: S, ...args: A) => T,
): (sesion: S, ...args: A) => T {
  const hechos = new WeakMap<Lectura["db"], { version: number | undefined; args: A; valor: T }>();
  return (sesion, ...args) => {
    const { db } = sesion;
    let hecho = hechos.get(db);
    const mismos = hecho?.args.length === args.length && args.every((arg, i) => arg === hecho!.args[i]);
    if (!hecho || !mismos || hecho.version !== db.version) {
      hecho = { version: db.version, args, valor: calcular(sesion, ...args) };
      hechos.set(db, hecho);
    }
    return hecho.valor;
  };
}

export const conMayuscula = (frase: string): string => frase.charAt(0).toUpperCase() + frase.slice(1);

/** "1 día", "12 días". */
export const enDias = (n: number): string => `${n} ${n === 1 ? "día" : "días"}`;

interface Observado {
  readonly cod: string;
  readonly est: string;
}

/** Las filas de la Revisión de unos documentos: primero lo que está por revisar. */
export function observados<E extends Observado>(
  nombre: string,
  pantalla: ItemControl["hoja"],
  documentos: readonly E[],
  valor: (documento: E) => ItemControl["resultado"],
  seInforma: (estado: string) => boolean = estado => estado !== "OK",
): ItemControl[] {
  const decir = ({ cod, est }: E, palabras: readonly string[]) =>
    `${nombre} ${cod || "(sin N°)"}: ${sinGravedad(est, palabras)}`;
  const porRevisar = documentos.filter(({ est }) => conFalta(est));
  const porInformar = documentos.filter(({ est }) => !conFalta(est) && seInforma(est));
  return [
    ...porRevisar.map(d => revisar(decir(d, ["Revisar", "Falta"]), valor(d), "OK", pantalla)),
    ...porInformar.map(d => informar(decir(d, ["Aviso"]), valor(d), "—", pantalla)),
  ];
}
