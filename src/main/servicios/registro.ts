// El registro de cambios como lo leen la pantalla y los documentos: con rótulos, por tipo y en hora local.

import { fieldOf, isTableName, TABLES } from "@marevia/shared/catalogo";
import { ACCION_PROGRAMA } from "@marevia/shared/cierres/anotaciones";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { fechaHoraPe, hoyIso } from "@marevia/shared/texto/hora-local";
import { type Lectura, type Registro, texto } from "./filas";

export const TIPOS_REGISTRO = [
  "Cierres y reaperturas",
  "Cambios contractuales",
  "Fórmula e índices",
  "Aprobaciones y estados",
  "Penalidades",
  "Propuestas de la IA",
  "Otras anotaciones",
] as const;
type TipoRegistro = (typeof TIPOS_REGISTRO)[number];

/** Como llega de la pantalla: lo vacío y las fechas mal escritas no filtran. */
export interface FiltroRegistro {
  readonly tipo?: unknown;
  readonly desde?: unknown;
  readonly hasta?: unknown;
}

// ——— Cuándo ———

interface MomentoRegistro {
  /** DD/MM/AAAA, con la hora si la tiene. */
  local: string;
  /** Día ISO; vacío si la fecha no se puede leer. */
  dia: string;
}

const DIA = /^\d{4}-\d{2}-\d{2}$/;
const INSTANTE = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}/;

function momentoRegistro(valor: unknown): MomentoRegistro {
  const escrita = texto(valor);
  const soloDia = DIA.test(escrita);
  const fecha = new Date(soloDia ? `${escrita}T00:00` : INSTANTE.test(escrita) ? escrita : Number.NaN);
  if (Number.isNaN(fecha.getTime())) return { local: escrita, dia: "" };
  const dia = hoyIso(fecha);
  return { local: soloDia ? fechaPe(dia) : fechaHoraPe(fecha), dia };
}

const DIA_SUELTO = /(?<![\d-])(\d{4})-(\d{2})-(\d{2})(?![\dT-])/g;

/** El texto con sus fechas como DD/MM/AAAA; las que llevan hora quedan como están. */
export const fechasRegistro = (valor: unknown): string => texto(valor).replace(DIA_SUELTO, "$3/$2/$1");

// ——— De qué tipo ———

/** La primera regla que se cumple. */
export function tipoRegistro(fila: Registro): TipoRegistro {
  const accion = texto(fila.accion).normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
  const [tabla, campo] = [texto(fila.tabla), texto(fila.campo)];
  if (/^(cierre|reapertura)\b|\breabrir\b/.test(accion)) return "Cierres y reaperturas";
  if (tabla.startsWith("reajuste_") || tabla === "cierres" || /formula|indice/.test(accion))
    return "Fórmula e índices";
  if (tabla === "penalidades" || accion.startsWith("penalidad")) return "Penalidades";
  if (campo === "estado") return "Aprobaciones y estados";
  if (CONTRACTUALES.has(tabla) || /parametro|contractual|migracion|como contrato/.test(accion))
    return "Cambios contractuales";
  return accion.startsWith("propuesta ia") ? "Propuestas de la IA" : "Otras anotaciones";
}
const CONTRACTUALES = new Set(["proyecto", "subpresupuestos", "programa", "contrato", "modificaciones"]);

// ——— Cuáles ———

/** El programa se anota con cada celda que se guarda: lo mismo, escrito seguido, se lee una vez. */
export const anotaciones = ({ db }: Lectura) =>
  db.listado("registro").filter((nota, i, todas) => {
    const previa = todas[i - 1];
    const dia = (fecha: unknown) => texto(fecha).slice(0, 10);
    const seguida =
      nota.accion === ACCION_PROGRAMA &&
      (["accion", "usuario", "detalle"] as const).every(campo => nota[campo] === previa?.[campo]) &&
      dia(nota.fecha) === dia(previa?.fecha);
    return !seguida;
  });

// ——— Filtrar ———

export interface EntradaRegistro<F extends Registro = Registro> {
  f: F;
  m: MomentoRegistro;
  tipo: TipoRegistro;
}

/** El día de un filtro; vacío si está mal escrito. */
export const diaDe = (valor: unknown): string => (DIA.test(texto(valor)) ? texto(valor) : "");

/** En el orden en que se escribieron: un cierre lleva la fecha que alguien le puso, y una reapertura, la del reloj. */
export function entradasRegistro<F extends Registro>(
  filas: readonly F[],
  filtro: FiltroRegistro,
): EntradaRegistro<F>[] {
  const [pedido, desde, hasta] = [texto(filtro.tipo), diaDe(filtro.desde), diaDe(filtro.hasta)];
  return filas
    .map(f => ({ f, m: momentoRegistro(f.fecha), tipo: tipoRegistro(f) }))
    .filter(
      ({ m: { dia }, tipo }) =>
        (!pedido || tipo === pedido) && (!desde || dia >= desde) && (!hasta || (dia !== "" && dia <= hasta)),
    );
}

export const filasRegistro = <F extends Registro>(filas: readonly F[], filtro: FiltroRegistro): F[] =>
  entradasRegistro(filas, filtro).map(({ f }) => f);

// ——— Rótulos ———

const conEspacios = (nombre: string): string => nombre.replaceAll("_", " ");

export const rotuloTabla = (tabla: string): string =>
  isTableName(tabla) ? TABLES[tabla].label : conEspacios(tabla);
export const rotuloCampo = (tabla: string, campo: string): string =>
  fieldOf(tabla, campo)?.label ?? conEspacios(campo);

/** "contrato.pu" se lee "Contrato · PU contractual"; ante un cambio, también lo que no es un campo. */
export const sinNombresInternos = (frase: string): string =>
  frase.replace(
    /\b([a-z][a-z0-9_]*)\.([a-z][a-z0-9_]*)\b(:?)/g,
    (nombre, tabla: string, campo: string, cambio: string) =>
      fieldOf(tabla, campo) || (cambio && isTableName(tabla))
        ? `${rotuloTabla(tabla)} · ${rotuloCampo(tabla, campo)}${cambio}`
        : nombre,
  );

export function quien({ usuario, rol }: Registro): string {
  const suRol = texto(rol);
  return [texto(usuario), suRol && `(${suRol})`].filter(Boolean).join(" ");
}

/** Qué pasó, con el cambio y su documento si la descripción no los dice ya. */
export function detalleRegistro(fila: Registro): string {
  const [tabla, campo, doc] = [texto(fila.tabla), texto(fila.campo), texto(fila.doc)];
  const descripcion = fechasRegistro(fila.detalle);
  const partes = [sinNombresInternos(descripcion)];
  if (tabla && campo) {
    const [antes, despues] = [fila.antes, fila.despues].map(valor => fechasRegistro(valor) || "(vacío)");
    const cambio = `${rotuloTabla(tabla)} · ${rotuloCampo(tabla, campo)}: ${antes} → ${despues}`;
    if (!descripcion.includes(`${tabla}.${campo}:`)) partes.push(cambio, doc);
  } else if (!descripcion.includes(doc)) {
    partes.push(`Documento: ${doc}`);
  }
  return partes.filter(Boolean).join(" · ");
}
