// Las firmas con que terminan los documentos formales.
import { cargoControl } from "@marevia/shared/texto/ficha-obra";
import { etiquetaColegiatura } from "@marevia/shared/texto/internacional";
import type { SesionLectura } from "../db/filas/lectura";
import { proyectoDe, texto } from "../servicios/filas";
import { leerFirmasPresupuesto } from "../servicios/presupuesto/hoja-resumen";
import { esc } from "./pagina";

export interface FirmaRol {
  nombre: string;
  /** Colegiatura; vacía deja una línea para escribirla, y ausente no se imprime. */
  cip?: string;
  rol: string;
}

/** El comienzo de una celda de firma: un cuerpo que lo contiene ya trae sus firmas. */
export const MARCA_FIRMAS = `class="firma"><div class="espacio"></div>`;

function celda({ nombre, cip, rol }: FirmaRol, colegiatura: string): string {
  const registro =
    cip === undefined ? "" : `<span>${esc(colegiatura)} ${esc(cip.trim()) || "__________"}</span>`;
  return `<div ${MARCA_FIRMAS}<div class="linea">${esc(nombre) || "&nbsp;"}${registro}<span>${esc(rol)}</span></div></div>`;
}

export function firmasRoles(firmantes: readonly FirmaRol[], { clase }: { clase?: string } = {}): string {
  const n = firmantes.length;
  const columnas =
    n === 2
      ? ""
      : ` style="grid-template-columns:repeat(${Math.max(1, n)},minmax(0,1fr));gap:${n > 2 ? 18 : 40}pt"`;
  const colegiatura = etiquetaColegiatura();
  const celdas = firmantes.map(f => celda(f, colegiatura)).join("");
  return `<div class="firmas${clase ? ` ${clase}` : ""}"${columnas}>${celdas}</div>`;
}

type Obra =
  | {
      readonly [C in "resp" | "resp_cip" | "sup" | "sup_cip" | "control_tipo"]?: unknown;
    }
  | null;

const residente = (obra: Obra): FirmaRol => ({
  nombre: texto(obra?.resp),
  cip: texto(obra?.resp_cip),
  rol: "Residente de obra",
});

export const firmaControl = (obra: Obra, siNoEsInspector?: string): FirmaRol => ({
  nombre: texto(obra?.sup),
  cip: texto(obra?.sup_cip),
  rol: cargoControl(obra, siNoEsInspector),
});

/** Sin colegiatura. */
export const firmas = (obra: Obra): string =>
  firmasRoles([residente(obra), firmaControl(obra)].map(({ nombre, rol }) => ({ nombre, rol })));

export const firmasObra = (obra: Obra, { soloSupervisor = false } = {}): string =>
  firmasRoles(soloSupervisor ? [firmaControl(obra)] : [residente(obra), firmaControl(obra)]);

export const htmlFirmasPresupuesto = (sesion: SesionLectura): string =>
  firmasRoles(
    leerFirmasPresupuesto(proyectoDe(sesion)?.ppto_firmas).map(({ cargo, nombre }) => ({
      nombre,
      rol: cargo,
    })),
  );

const FIN_DE_TABLA = "</tbody></table>";

/**
 * Las firmas al final de un informe. Si termina en una tabla, van en su última fila: el navegador no pasa de hoja
 * las de una tabla larga para acompañar a lo que la sigue, y quedarían solas.
 */
export function firmar(cuerpo: string, firmas: string): string {
  if (!cuerpo.endsWith(FIN_DE_TABLA)) return cuerpo + firmas;
  const ultima = cuerpo.slice(cuerpo.lastIndexOf("<tr"));
  const columnas = [...ultima.matchAll(/<td(?:[^>]*colspan="(\d+)")?/g)].reduce(
    (suma, [, ocupa = 1]) => suma + Number(ocupa),
    0,
  );
  const fila = `<tr class="fila-firmas"><td colspan="${columnas}">${firmas}</td></tr>`;
  return cuerpo.slice(0, -FIN_DE_TABLA.length) + fila + FIN_DE_TABLA;
}
