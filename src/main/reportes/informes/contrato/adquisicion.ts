// El calendario de adquisición de materiales y de utilización de equipos.

import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../../db/sesion";
import {
  calendarioAdquisicion,
  type LineaAdquisicion,
  montoDe,
  sinAnalisis,
} from "../../../servicios/contrato/adquisicion";
import { clave, texto } from "../../../servicios/filas";
import { listaCorta } from "../../../servicios/item-control";
import { todosSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import { CIFRA, cifraCon, columnas, conAncho, estrecha, JUNTO, TEXTO } from "../../lista";
import { esc, n4 } from "../../pagina";
import { nota } from "../../piezas";
import { listaAncha, rotuloBloques } from "../../tabla-ancha";
import { cabeceraContractual } from "./caov";

const FALTAN =
  "Revisar: estas partidas del contrato no tienen análisis en Partidas y APU, y lo que piden no está en este calendario: ";

type Meses = readonly Pick<FilaCalendario, "mes">[];

export const TITULOS_CAM = {
  Material: "Calendario de adquisición de materiales",
  Equipo: "Calendario de utilización de equipos",
} as const;

const IMPORTE = estrecha(cifraCon(f2));
const CANTIDAD = estrecha(CIFRA);
const SIN_CEROS = cifraCon((cantidad: number) => (cantidad === 0 ? "" : n4(cantidad)));

/** Una tabla de materiales y otra de equipos; la que no tiene líneas no sale. */
const tablasCam = (lineas: readonly LineaAdquisicion[], meses: Meses): string =>
  (["Material", "Equipo"] as const)
    .map(tipo => {
      const suyas = lineas.filter(linea => linea.tipo === tipo);
      return suyas.length > 0 ? tablaDe(tipo, suyas, meses) : "";
    })
    .join("");

function tablaDe(tipo: LineaAdquisicion["tipo"], lineas: readonly LineaAdquisicion[], meses: Meses): string {
  const deMateriales = tipo === "Material";
  const tabla = listaAncha<LineaAdquisicion>({
    fijas: columnas<LineaAdquisicion>(
      ["Código", l => l.cod, JUNTO],
      ["Recurso", l => l.desc, { ...conAncho("min-width:90pt"), pt: 100 }],
      ["Und.", l => l.und, TEXTO],
      ...(deMateriales
        ? [["Anticipo (meses)", (l: LineaAdquisicion) => l.anticipo, estrecha(cifraCon(String))] as const]
        : []),
    ),
    cols: columnas<LineaAdquisicion>(
      ...meses.map(({ mes }, i) => [mes, (l: LineaAdquisicion) => l.meses[i], SIN_CEROS] as const),
    ),
    finales: columnas<LineaAdquisicion>(
      ["Total", l => l.total, CANTIDAD],
      ["Contrato vigente", l => l.contrato, CANTIDAD],
      ["Diferencia", l => l.diferencia, CANTIDAD],
      ...(deMateriales ? [["Monto", montoDe, IMPORTE] as const] : []),
    ),
    filas: lineas,
    deFila: ({ diferencia }) => (Math.abs(diferencia) > 0.005 ? "rev" : ""),
    rotulo: rotuloBloques(
      meses.map(({ mes }) => mes),
      "Meses",
      "Mes",
    ),
  });
  return `<section><h3>${TITULOS_CAM[tipo]}</h3>${tabla}</section>`;
}

interface Grupo {
  cod: string;
  desc: string;
}

/** Los registrados y, después, los que solo nombran las partidas. */
function gruposDe(sesion: ObraSesion, usados: Iterable<string>): Grupo[] {
  const registrados = todosSubpresupuestos(sesion).flatMap(({ cod, desc, doc }) =>
    clave(cod) === "" ? [] : { cod: clave(cod), desc: texto(desc) + (texto(doc) && ` (${texto(doc)})`) },
  );
  const sueltos = [...usados].filter(cod => !registrados.some(grupo => grupo.cod === cod));
  return [
    ...registrados,
    ...sueltos.map(cod => ({
      cod,
      desc: cod === "" ? "Partidas sin subpresupuesto" : "(no registrado en Subpresupuestos)",
    })),
  ];
}

export function pdfAdquisicion(sesion: ObraSesion, r: ResultadoMotor, np: number): string {
  const meses = r.calendario.slice(0, np);
  const conSubp = todosSubpresupuestos(sesion).some(({ cod }) => clave(cod) !== "");
  const porSubp = conSubp
    ? agruparPor(calendarioAdquisicion(sesion, r, np, { porSubp: true }), ({ subp }) => subp ?? "")
    : new Map<string, LineaAdquisicion[]>();
  const grupos = gruposDe(sesion, porSubp.keys())
    .filter(({ cod }) => porSubp.has(cod))
    .map(({ cod, desc }, i) => {
      const titulo = cod === "" ? desc : `Subpresupuesto ${cod} · ${desc}`;
      // El primero cabe bajo los datos del contrato.
      return `<h2${i > 0 ? ' class="salto"' : ""}>${esc(titulo)}</h2>${tablasCam(porSubp.get(cod)!, meses)}`;
    });
  const consolidado = tablasCam(calendarioAdquisicion(sesion, r, np), meses);
  const faltan = sinAnalisis(sesion, r);
  return [
    cabeceraContractual(sesion, r),
    ...grupos,
    conSubp ? '<h2 class="salto">Consolidado de la obra</h2>' : "",
    consolidado || "<p>No hay materiales ni equipos con APU en las partidas programadas.</p>",
    faltan.length > 0
      ? nota(FALTAN + listaCorta(faltan, ({ item, cod }) => `${item} (${cod})`, 12), true)
      : "",
    nota(
      `Cantidad del mes = aporte del APU × metrado programado del mes (monto del programa vigente ÷ PU del contrato). Los materiales se adelantan según el plazo de suministro de Recursos (meses = días ÷ 30, por exceso; lo que cae antes del primer mes va en el primero). La diferencia con el contrato vigente indica partidas sin programar o el redondeo. Precios de Recursos (sin IGV).${conSubp ? " Con subpresupuestos, cada uno con las partidas de su contrato; el consolidado suma los de toda la obra." : ""}`,
    ),
  ].join("");
}
