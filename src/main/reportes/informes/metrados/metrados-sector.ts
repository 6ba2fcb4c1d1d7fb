// El metrado de cada partida repartido por sector: el de cada grupo de su planilla.
import { texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { DIAM_OTRO } from "@marevia/shared/metrados/metrados-acero";
import { factorUnidadAcero } from "@marevia/shared/metrados/metrados-planilla";
import type { NodoMetrados } from "../../../servicios/metrados/metrados-arbol";
import { CENTRADO, columnas, conAncho, ESCRITA, lista, TEXTO } from "../../lista";
import { esc } from "../../pagina";
import { conPlanilla, type PartidaConPlanilla } from "./metrados-modelo";
import { type CuerpoPlanilla, encabezar, firmasMetrados, metrado } from "./metrados-piezas";

const SIN_SECTOR = "Sin sector";
const NOTA =
  "El sector es el de cada grupo de la planilla; las filas sin grupo van en «Sin sector». * Acero: longitud del sector × kg/m por diámetro; la suma de sectores puede diferir del total de la partida en céntimos por redondeo.";

interface DeSector {
  /**
   * Null once some row of the sector has an error; later additions cannot bring it back.
   */
  valor: number | null;
  /** Longitud de sus barras por diámetro; nula si no tiene. */
  barras: Map<string, { longitud: number; kgm: number }> | null;
}

type PartidaDelSector = DeSector & { nodo: NodoMetrados };

const COLUMNAS = columnas<PartidaDelSector>(
  ["Ítem", ({ nodo }) => nodo.item, conAncho("width:56pt")],
  ["Descripción", ({ nodo }) => nodo.desc, TEXTO],
  ["Und.", ({ nodo }) => nodo.und, conAncho("width:34pt", CENTRADO)],
  ["Metrado del sector", f => metrado(f.valor) + (f.barras ? "*" : ""), conAncho("width:76pt", ESCRITA)],
);

/**
 * Works in two passes: the rows add their partials, or their lengths if they are bars, and only
 * then are the lengths weighed. Weighing bar by bar would round each one and drift from the weight
 * per diameter.
 */
function repartir({ nodo, vista }: PartidaConPlanilla): Map<string, DeSector> {
  const deGrupo = new Map(
    vista.filas.flatMap(({ id, tipo, sector }) => (tipo === "Grupo" ? [[id, texto(sector)] as const] : [])),
  );
  const sectores = new Map<string, DeSector>();
  for (const fila of vista.filas) {
    if (fila.tipo === "Grupo") continue;
    // The || covers both a row without a group and a group whose sector is blank.
    const sector = deGrupo.get(texto(fila.grupo)) || SIN_SECTOR;
    const suyo = sectores.get(sector) ?? { valor: 0, barras: null };
    sectores.set(sector, suyo);
    if (fila._error !== null) suyo.valor = null;
    else if (fila.tipo !== "Barra") suyo.valor = sumar(suyo.valor, fila._parcial ?? 0);
    if (fila.tipo !== "Barra") continue;
    suyo.barras ??= new Map();
    const { _diam: diam, _longitud, _kgm: kgm } = fila;
    // A bar without these data adds no length, but barras already exists, so the sector still gets
    // its asterisk.
    if (diam === null || _longitud === null || kgm === null) continue;
    // DIAM_OTRO can stand for bars of different unit weight, so the kg/m joins the key to keep
    // their lengths apart.
    const clave = diam === DIAM_OTRO ? `${diam}|${kgm}` : diam;
    const previa = suyo.barras.get(clave) ?? { longitud: 0, kgm };
    suyo.barras.set(clave, { kgm, longitud: previa.longitud + _longitud });
  }
  const factor = factorUnidadAcero(nodo.und);
  // Rounds the length first and the weight after: 2,700.00 m × 0.994 × 0.001 = 2.6838 adds 2.68. A
  // value that is already null stays null.
  for (const suyo of sectores.values())
    for (const { longitud, kgm } of suyo.barras?.values() ?? [])
      suyo.valor = sumar(suyo.valor, r2(r2(longitud) * kgm * factor));
  return sectores;
}
const sumar = (a: number | null, b: number): number | null => (a === null ? null : r2(a + b));

/**
 * Turns the data around, from sectors within each partida to partidas within each sector, so one
 * partida may appear under several headings. Partidas keep the order of the model inside each one.
 */
export const pdfSector: CuerpoPlanilla = (modelo, esp) => {
  const porSector = new Map<string, PartidaDelSector[]>();
  for (const partida of conPlanilla(modelo, esp))
    for (const [sector, suyo] of repartir(partida))
      porSector.set(sector, [...(porSector.get(sector) ?? []), { ...suyo, nodo: partida.nodo }]);
  if (porSector.size === 0) return `${encabezar(modelo, esp)}<p>No hay filas de metrado.</p>`;

  const orden = new Intl.Collator("es");
  // The subtraction gives 1 or -1 when just one of the two is «Sin sector», which sends it to the
  // end; otherwise it gives 0 and the Spanish alphabetical order decides.
  const sectores = [...porSector].sort(
    ([a], [b]) => Number(a === SIN_SECTOR) - Number(b === SIN_SECTOR) || orden.compare(a, b),
  );
  const cuerpos = sectores.map(
    ([sector, partidas]) => `<h2>${esc(sector)}</h2>${lista(COLUMNAS, partidas, { clase: "s10-ppto pl" })}`,
  );
  return `${encabezar(modelo, esp)}${cuerpos.join("")}<div class="nota">${esc(NOTA)}</div>${firmasMetrados(modelo, esp)}`;
};
