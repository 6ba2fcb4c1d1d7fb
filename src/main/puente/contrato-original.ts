// El contrato original con que se cerró un mes: una adenda cambia después lo que todavía no se valorizó.
import type { FilaEntrada } from "@marevia/engine/entrada";
import { TABLES } from "@marevia/shared/catalogo";
import { modificadoPorPartida } from "@marevia/shared/cierres/cantidades";
import { clave, numero } from "@marevia/shared/leer";
import { roundHalfAwayFromZero } from "@marevia/shared/round";

type Filas = readonly FilaEntrada[];

const VACIA = Object.fromEntries(TABLES.contrato.fields.map(({ key }) => [key, null]));

/** `modificaciones`: las que regían en ese mes. */
export function originalDelCierre(contrato: Filas, modificaciones: Filas, detalle: Filas): Filas {
  const modificado = modificadoPorPartida(modificaciones);
  const cerradas = new Map(detalle.map(d => [clave(d.cod), d]));
  const comoSeCerro = ({ cod, cvig, pu }: FilaEntrada) => ({
    cbase: roundHalfAwayFromZero((numero(cvig) ?? 0) - (modificado.get(clave(cod)) ?? 0), 6),
    pu,
  });
  const quedan = contrato.flatMap(fila => {
    const cod = clave(fila.cod);
    const cerrada = cerradas.get(cod);
    cerradas.delete(cod);
    if (fila.origen === "Adicional") return fila;
    return cerrada ? Object.freeze({ ...fila, ...comoSeCerro(cerrada), estado: "Aprobado" }) : [];
  });
  // Su documento no se guardó: es el de las demás.
  const otra = contrato.find(({ origen }) => origen === "Base");
  const quitadas = [...cerradas.values()].map(cerrada => {
    const { id, ord, cod, item, desc, und, subp } = cerrada;
    const suyo = { id, ord, cod, item, desc, und, subp, ...comoSeCerro(cerrada) };
    const comun = { doc: otra?.doc, fecha: otra?.fecha, origen: "Base", estado: "Aprobado" };
    return Object.freeze({ ...VACIA, ...suyo, ...comun });
  });
  return [...quedan, ...quitadas];
}
