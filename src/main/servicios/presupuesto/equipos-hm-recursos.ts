// Lo que las fichas de equipos toman de otras tablas: los recursos de tipo Equipo y la hora del operador.
import { normaliza } from "@marevia/shared/texto/valores";
import { clave, type Lectura, numero, texto } from "../filas";
import type { FichaHm } from "./equipos-hm-ficha";
import { calcularManoObra } from "./mano-obra-calculo";

export interface RecursoEquipo {
  id: string;
  cod: string;
  desc: string;
  und: string;
  precio: number | null;
}

export const recursosEquipo = ({ db }: Lectura): RecursoEquipo[] =>
  db
    .listado("recursos")
    .filter(({ tipo }) => texto(tipo) === "Equipo")
    .map(({ id, cod, desc, und, precio }) => ({
      id,
      cod: texto(cod),
      desc: texto(desc),
      und: texto(und),
      precio: numero(precio),
    }));

/** Las herramientas en % de la mano de obra no son máquinas. */
export const esMaquina = ({ und }: RecursoEquipo): boolean => !und.startsWith("%");

export const recursoDeFicha = (
  { recursoCod }: FichaHm,
  recursos: readonly RecursoEquipo[],
): RecursoEquipo | undefined =>
  recursoCod === "" ? undefined : recursos.find(({ cod }) => clave(cod) === clave(recursoCod));

/** La hora de la primera categoría de operario; nula mientras no esté calculada. */
export function hhOperarioDeObra({ db }: Lectura): number | null {
  const costos = calcularManoObra(db.listado("mo_categorias"), db.listado("mo_componentes"));
  const hh = costos.find(({ cat }) => /operario/i.test(cat))?.hh ?? null;
  return hh !== null && hh > 0 ? hh : null;
}

// ——— Coincidencia por nombre ———

const PALABRAS_COMUNES = new Set([
  "sobre",
  "tipo",
  "para",
  "concreto",
  "llantas",
  "orugas",
  "camion",
  "equipo",
]);

const tokensClave = (nombre: string): string[] =>
  normaliza(nombre)
    .split(/[^a-z0-9]+/)
    .filter(palabra => palabra.length >= 4 && !PALABRAS_COMUNES.has(palabra));

/** Cada ficha sin recurso toma el primero libre que lleva su código o una palabra de su nombre. */
export function vincularPorNombre(fichas: readonly FichaHm[], recursos: readonly RecursoEquipo[]): FichaHm[] {
  const tomados = new Set(fichas.map(({ recursoCod }) => clave(recursoCod)));
  const candidatos = recursos.filter(recurso => recurso.cod !== "" && esMaquina(recurso));
  return fichas.map(ficha => {
    if (ficha.recursoCod !== "") return ficha;
    const palabras = tokensClave(ficha.nombre);
    const hallado = candidatos.find(({ cod, desc }) => {
      if (tomados.has(clave(cod))) return false;
      const descripcion = normaliza(desc);
      return clave(cod) === clave(ficha.codigo) || palabras.some(palabra => descripcion.includes(palabra));
    });
    if (!hallado) return ficha;
    tomados.add(clave(hallado.cod));
    return { ...ficha, recursoCod: hallado.cod };
  });
}
