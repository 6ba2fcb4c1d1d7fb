// Una obra con una partida de cada forma de planilla, para los informes y los libros.
import type { ObraSesion } from "../db/sesion";
import { CacheInput } from "../servicios/entrada";
import { calcular, escribir, obraVacia } from "../servicios/presupuesto-de-prueba";
import { type ModeloMetrados, modeloMetrados } from "./informes/metrados/metrados-modelo";

/**
 * Both inputs are passed as functions, so they are computed when the model asks for them. Each
 * call to planilla starts from a new CacheInput, so no cache is carried over from an earlier one.
 */
export const modeloDe = (obra: ObraSesion): ModeloMetrados =>
  modeloMetrados(obra, {
    resultado: () => calcular(obra),
    planilla: () => new CacheInput().adaptacion(obra),
  });

/** Con grupos, descuentos, factores, un vínculo y una partida por revisar. */
export function obraConPlanillas(): ObraSesion {
  const obra = obraVacia();
  // The code doubles as the description, and campos is spread last so it can add or replace any
  // field.
  const partida = (cod: string, und: string, campos = {}) => ({
    tipo: "Partida",
    cod,
    und,
    desc: cod,
    ...campos,
  });
  // These codes are what the par field of the metrados rows below refers to, so renaming one means
  // changing both. PUE has no rows there and carries its quantity directly in metd, 12.5.
  escribir(
    obra,
    "partidas",
    { tipo: "Título", item: "01", desc: "Estructuras", esp: "Estructuras" },
    partida("ENC", "m2", { item: "01.01" }),
    partida("CON", "m3", { item: "01.02" }),
    partida("CUR", "m2", { item: "01.03" }),
    partida("ACE", "kg", { item: "01.04" }),
    partida("ALA", "t", { item: "01.05" }),
    partida("MAL", "m", { item: "01.06" }),
    partida("DER", "m3", { item: "01.07", plantilla: "Secciones" }),
    { tipo: "Título", item: "02", desc: "Arquitectura", esp: "Arquitectura" },
    partida("PUE", "und", { item: "02.01", metd: 12.5 }),
  );
  const fila = (par: string, campos: object) => ({ par, tipo: "Fila", elem: "Eje", ...campos });
  // The half-inch diameter is only a default: one ACE bar replaces it with "otro" and gives its
  // own peso.
  const barra = (par: string, campos: object) => ({
    par,
    tipo: "Barra",
    elem: "C-1",
    diam: "1/2",
    ...campos,
  });
  // Ids g and b are written out because later rows name them in grupo, and each group comes before
  // its rows. The link in ENC points to CUR through vinc with a factor of 1.333. One CON row is
  // marked Resta, and another gives cdir instead of dimensions.
  escribir(
    obra,
    "metrados",
    { id: "v", par: "ENC", tipo: "Vínculo", vinc: "CUR", factor: 1.333, elem: "Igual a" },
    { id: "g", par: "CON", tipo: "Grupo", elem: "Zapatas", veces: 3, sector: "Bloque A" },
    fila("CON", { grupo: "g", veces: 2, largo: 1.255, ancho: 1.1, alto: 0.45, factor: 1.05 }),
    fila("CON", { grupo: "g", largo: 1, ancho: 0.4, alto: 0.4, oper: "Resta" }),
    fila("CON", { cdir: 2.345 }),
    fila("CUR", { largo: 3.335, alto: 1.5 }),
    { id: "b", par: "ACE", tipo: "Grupo", elem: "Pórticos", veces: 2 },
    barra("ACE", { grupo: "b", veces: 4, np: 6, largo: 5.905 }),
    barra("ACE", { diam: "otro", peso: 2.5, largo: 3.1 }),
    { par: "ACE", metodo: "Acero", veces: 3, largo: 9, peso: 0.56 },
    barra("ALA", { veces: 300, largo: 9 }),
    fila("MAL", { largo: 4 }),
    fila("MAL", { veces: 2 }),
    fila("DER", { largo: 20, ancho: 1.25, alto: 2.5 }),
  );
  return obra;
}
