// Tras un respaldo, dos personas pueden presentar meses que no se conocían, y el mismo avance se paga en los dos. Cada mes
// conserva el suyo, y lo que sobra se descuenta en el que esté abierto.
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import { texto } from "@marevia/shared/leer";
import type { FilaObra } from "@marevia/shared/tipos";
import { cifra } from "../../common/formato-num";
import type { ObraDb } from "../db/obra-db";

const OTRA_VEZ = "otra-vez-";
export const otraVezPagado = (id: string): string => OTRA_VEZ + id;
export const esOtraVezPagado = (id: string): boolean => id.startsWith(OTRA_VEZ);
/** El que ya estaba. */
export const sinOtraVez = (id: string): string => (esOtraVezPagado(id) ? id.slice(OTRA_VEZ.length) : id);

/** «05.05.01: 10.00 en los períodos 2 y 3». */
export function pagadosDosVeces(db: ObraDb): string[] {
  const inicio = db.obtener("proyecto", "proyecto")?.inicio;
  const periodo = ({ fecha }: FilaObra) => periodoDeFecha(inicio, fecha);
  return (db.listado("avances") as readonly FilaObra[])
    .filter(({ id }) => esOtraVezPagado(id))
    .flatMap(otra => {
      const avance: FilaObra | null = db.obtener("avances", sinOtraVez(otra.id));
      const periodos =
        avance && [periodo(avance), periodo(otra)].sort((a, b) => Number(a) - Number(b)).join(" y ");
      return periodos ? `${texto(otra.par)}: ${cifra(Number(otra.cant))} en los períodos ${periodos}` : [];
    });
}
