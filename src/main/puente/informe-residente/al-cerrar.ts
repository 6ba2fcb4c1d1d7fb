// El contrato como era al cerrar un mes: lo que se aprobó después no es del informe de ese mes.
import { proyectoDelCierre } from "@marevia/engine/compute/modo-cierre";
import { type ClaveLista, type FilaEntrada, TABLA_DE_CLAVE } from "@marevia/engine/entrada";
import type { ObraInput } from "@marevia/engine/tipos";
import type { Fila, NombreTabla } from "../../../common/schema/index";
import { sesionDeFilas } from "../../db/lectura";
import { clave, type Lectura, texto } from "../../servicios/filas";
import { detallePorPeriodo } from "../../servicios/periodos-cerrados";

type Filas = readonly FilaEntrada[];
type FilasSueltas = ReturnType<Parameters<typeof sesionDeFilas>[0]>;

const TABLAS = [
  "contrato",
  "programa",
  "modificaciones",
  "modif_docs",
  "ampliaciones",
  "suspensiones",
] as const;
type TablaDelContrato = (typeof TABLAS)[number];
const PLAZO = ["plazo", "plazo_orig", "dias_susp"] as const;

export interface ObraAlCerrar {
  sesion: Lectura;
  entrada: ObraInput;
}

/** Null si desde esa fecha no cambió nada del contrato. */
export function obraAlCerrar(
  { db }: Lectura,
  entrada: ObraInput,
  cierre: Readonly<Fila<"cierres">>,
  hasta: string,
): ObraAlCerrar | null {
  const detalle = detallePorPeriodo({ db }).get(cierre.per) ?? [];
  const valorizadas = new Set(detalle.flatMap(({ cod, cacum }) => (cacum ? [clave(cod)] : [])));
  const posterior = (fecha: unknown) => texto(fecha).slice(0, 10) > hasta;
  const hastaEsteCierre = ({ per }: FilaEntrada) => Number(per) <= cierre.per!;
  const esTardia = (fila: FilaEntrada) =>
    fila.origen === "Adicional" && posterior(fila.fecha) && !valorizadas.has(clave(fila.cod));
  const tardias = new Set(
    db
      .listado("contrato")
      .filter(esTardia)
      .map(({ cod }) => clave(cod)),
  );

  const quedan: Readonly<Record<TablaDelContrato, (fila: FilaEntrada) => boolean>> = {
    contrato: fila => !esTardia(fila),
    programa: ({ par }) => !tardias.has(clave(par)),
    modificaciones: ({ fecha, tipo, par }) =>
      !posterior(fecha) || (tipo === "Adicional" && valorizadas.has(clave(par))),
    modif_docs: ({ res_fecha }) => !posterior(res_fecha),
    ampliaciones: ({ res_fecha }) => !posterior(res_fecha),
    suspensiones: ({ f_ini }) => !posterior(f_ini),
  };
  const tablas = new Map<string, Filas>();
  for (const tabla of TABLAS) {
    const filas: Filas = db.listado(tabla);
    if (!filas.every(quedan[tabla])) tablas.set(tabla, filas.filter(quedan[tabla]));
  }
  const actual = entrada.proyecto;
  const proyecto = proyectoDelCierre(actual, cierre) ?? actual;
  const mismoPlazo = PLAZO.every(campo => (proyecto[campo] ?? null) === (actual[campo] ?? null));
  if (mismoPlazo && tablas.size === 0) return null;

  tablas.set("proyecto", [proyecto]);
  const partes = Object.entries(TABLA_DE_CLAVE).flatMap(([parte, tabla]) =>
    parte !== "proyecto" && tablas.has(tabla)
      ? [[parte, entrada[parte as ClaveLista].filter(quedan[tabla as TablaDelContrato])]]
      : [],
  );
  return {
    sesion: sesionDeFilas(tabla => (tablas.get(tabla) ?? db.listado(tabla as NombreTabla)) as FilasSueltas),
    entrada: {
      ...entrada,
      ...Object.fromEntries(partes),
      // Lo que se valorizó después puede no caber en el contrato de entonces.
      cierres: entrada.cierres.filter(hastaEsteCierre),
      cierreDetalle: entrada.cierreDetalle.filter(hastaEsteCierre),
      proyecto,
    },
  };
}
