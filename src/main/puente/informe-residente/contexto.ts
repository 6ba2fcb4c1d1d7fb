// Lo que leen todas las secciones del informe de un período.
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import type { Fila } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import type { OpcionesInforme } from "@marevia/shared/programa/informe-residente";
import { MESES } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { ObraSesion } from "../../db/sesion";
import { type Lectura, leerProyecto, type ProyectoLeido, texto } from "../../servicios/filas";
import type { FotoDocumento } from "../../servicios/galeria/vinculos";
import { cierresCerrados } from "../../servicios/periodos-cerrados";
import { fechaDelMes, obraDelMes } from "../al-cerrar";
import type { PuenteMotor } from "../puente";
import {
  type EstadoSeccion,
  estadoSeccion,
  type FilasPeriodo,
  filasPeriodo,
  opcionesInforme,
} from "./almacen";
import { fotosPeriodo } from "./fotos";

type Asiento = Readonly<Fila<"bitacora">> & { readonly incluida: boolean };

export interface Contexto extends ProyectoLeido {
  sesion: ObraSesion;
  /** El contrato, su plazo, sus modificaciones y lo que se anotó en la obra, en la fecha del informe. */
  contractual: Lectura;
  per: number;
  /** Con este período como corte. */
  r: ResultadoMotor;
  periodo: FilaCalendario | undefined;
  simbolo: string;
  filas: FilasPeriodo;
  cerrado: boolean;
  /** La del cierre, ISO; null si no lo hay o no la guardó. */
  fechaCierre: string | null;
  opciones: OpcionesInforme;
  bitacora: readonly Asiento[];
  fotos: readonly FotoDocumento[];
}

/** Se firma en el distrito; la ubicación puede decir también la altitud o el camino. */
function lugarDeFirma(sesion: Lectura): string {
  const { txt } = leerProyecto(sesion);
  return txt("dist") || txt("ubic");
}

function asientos({ db }: Lectura, periodo: FilaCalendario | undefined, excluir: unknown): Asiento[] {
  const { ini, fin } = periodo ?? {};
  if (!ini || !fin) return [];
  const fuera = new Set(Array.isArray(excluir) ? excluir : []);
  return db
    .listado("bitacora")
    .filter(({ fecha }) => fecha && fecha >= ini && fecha <= fin)
    .map(asiento => ({ ...asiento, incluida: !fuera.has(asiento.id) }));
}

export function contexto(sesion: ObraSesion, motor: PuenteMotor, per: number, hoy: string): Contexto {
  const filas = filasPeriodo(sesion, per);
  const cierre = cierresCerrados(sesion).get(per);
  const fechaCierre = texto(cierre?.fecha).slice(0, 10) || null;
  const { r, contractual } = obraDelMes(sesion, motor, per, hoy);
  const fecha = fechaDelMes(r, cierre, per, hoy);
  const opciones = opcionesInforme(filas, per, { fecha, lugar: lugarDeFirma(contractual) });
  const periodo = r.calendario[per - 1];
  const proyecto = leerProyecto(contractual);
  return {
    ...proyecto,
    sesion,
    contractual,
    per,
    r,
    periodo,
    simbolo: simboloMoneda(proyecto.proyecto),
    filas,
    cerrado: cierre !== undefined,
    fechaCierre,
    opciones,
    bitacora: asientos(contractual, periodo, estadoSeccion(filas, "ocurrencias").opciones.excluir),
    fotos: fotosPeriodo(sesion, per),
  };
}

export const estadoDe = (c: Contexto, clave: Parameters<typeof estadoSeccion>[1]): EstadoSeccion =>
  estadoSeccion(c.filas, clave);

/** Qué período se informa: su valorización, su mes y sus fechas. */
export function rotuloPeriodo({ per, periodo }: Contexto): string {
  const { ini, fin, mes } = periodo ?? {};
  const partes = [
    `Valorización N° ${per}`,
    ini ? `${MESES[Number(ini.slice(5, 7)) - 1]} de ${ini.slice(0, 4)}` : mes,
    ini && fin && `del ${fechaPe(ini)} al ${fechaPe(fin)}`,
  ];
  return partes.filter(Boolean).join(" · ");
}

/** «Cerrado el 30/04/2026», para la ficha y las notas. */
export const textoCerrado = ({ fechaCierre }: Contexto): string =>
  fechaCierre ? `Cerrado el ${fechaPe(fechaCierre)}` : "Cerrado";
