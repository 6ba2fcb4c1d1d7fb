// Las planillas que sustentan lo ejecutado en un período y lo que modifica el contrato.

import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { DIFERENCIA_REDONDEO, esRedondeo } from "@marevia/shared/base/centimos";
import { vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { tipoModifVisible } from "@marevia/shared/catalogo";
import { conTitulos } from "@marevia/shared/metrados/agrupar";
import { etiquetaDiam } from "@marevia/shared/metrados/metrados-acero";
import { refAvanceVisible } from "@marevia/shared/texto/ref-avance";
import type { SesionLectura } from "../../../db/filas/lectura";
import type { ObraSesion } from "../../../db/sesion";
import { type LineaAvancesPeriodo, periodoAvances } from "../../../servicios/ejecucion/avances-periodo";
import { type HojaSustento, vistaSustento } from "../../../servicios/ejecucion/sustentos";
import {
  type AmbitoValorizacion,
  ambitoValorizacion,
} from "../../../servicios/ejecucion/valorizaciones-independientes-ambito";
import { nombreBloque } from "../../../servicios/ejecucion/valorizaciones-independientes-tipos";
import { clave, deCodigo, numero, porId, texto } from "../../../servicios/filas";
import type { FilaVistaPlanilla } from "../../../servicios/metrados/metrados-vista";
import { titulos } from "../../../servicios/presupuesto/titulos-periodo";
import type { CtxDelMes, CtxReporte, Cuerpo } from "../../contexto";
import { firmas } from "../../firmas";
import { Franja, vacia } from "../../lista";
import { esc, fecha2, n4 } from "../../pagina";
import { nota, num, seccion } from "../../piezas";
import {
  CSS_PLANILLA as CSS_METRADOS,
  type FilaImpresa,
  filaNota,
  filasPartida,
  filaTitulo,
  metrado,
  nombrada,
  sangria,
  tablaPlanilla,
} from "../metrados/metrados-piezas";
import { type PlanoImpreso, planoImpreso } from "../metrados/metrados-plano";

/** Ni el encabezado de un registro se queda solo al pie de la página, ni las firmas en la siguiente. */
const CSS_PLANILLA = `${CSS_METRADOS}<style>
table.pl tr.reg { break-after: avoid; }
table.pl tr.cierre { break-before: avoid; }
table.pl tr.cierre > td { padding: 0; border: 0; }
</style>`;

// ——— Las filas de la tabla de diez columnas ———

/** Una descripción que ocupa también las medidas. */
const filaAncha = (clase: string, desc: string, parcial: unknown, total: unknown, plano = vacia()): Franja =>
  new Franja({
    antes: [vacia()],
    rotulo: desc,
    despues: [num(parcial), num(total), plano],
    clase: `${clase} s1`,
  });

/** El plano del que salen todas las filas de una planilla. */
const celdaComun = (hoja: HojaSustento | null): string =>
  `<td class="plano">${esc(planoImpreso(hoja?.filas ?? []).comun)}</td>`;

/** Un código que no se parte por su guion. */
const entreParentesis = (cod: unknown): string => `<span style="white-space:nowrap">(${esc(cod)})</span>`;

/** Lo que la cierra va dentro: así la última partida pasa con las firmas a la otra hoja. */
const tabla = (filas: readonly FilaImpresa[], cierre: string): string =>
  tablaPlanilla([...filas, new Franja({ rotulo: cierre, clase: "cierre" })]);

const banda = (datos: readonly (readonly [rotulo: string, valor: string])[]): string =>
  `<div class="met-meta">${datos.map(([rotulo, valor]) => `<b>${esc(rotulo)}</b> ${valor}`).join(" &nbsp;·&nbsp; ")}</div>`;

/** El acero se pesa por diámetro, pero cada barra dice de dónde sale su longitud. */
function filaBarra(fila: FilaVistaPlanilla, plano: PlanoImpreso): Franja {
  const { elem, veces, np, peso, _diam, _longPieza, _longitud, _error } = fila;
  const barra = `Ø ${esc(etiquetaDiam(_diam ?? fila.diam, peso))}: ${veces ?? 1} × ${np ?? 1} piezas × ${n4(_longPieza)} m = ${n4(_longitud)} m`;
  const desc = `${nombrada(fila)}${vacio(elem) ? "" : " · "}${barra}${_error === null ? "" : ` <span class="rev">Revisar</span>`}`;
  return new Franja({ antes: [vacia()], rotulo: desc, despues: [plano.celda(fila)], clase: sangria(fila) });
}

function filaGrupo(fila: FilaVistaPlanilla, plano: PlanoImpreso): Franja {
  const { elem, veces } = fila;
  const grupo = `${esc(elem)}${vacio(veces) || veces === 1 ? "" : ` × ${esc(veces)}`}`;
  return filaAncha("grp", grupo, null, null, plano.celda(fila));
}

function filasSustento(hoja: HojaSustento): FilaImpresa[] {
  const plano = planoImpreso(hoja.filas);
  const deAcero = hoja.forma === "acero" ? hoja.filas : [];
  const barras = deAcero.flatMap(fila => {
    if (fila.tipo === "Grupo") return filaGrupo(fila, plano);
    return fila.tipo === "Barra" ? filaBarra(fila, plano) : [];
  });
  return [...barras, ...filasPartida(hoja, { metd: null })];
}

/** Lo que dice la planilla de un registro o, si no tiene, que falta. */
const planilla = (hoja: HojaSustento | null, sinPlanilla: string, cant: number | null): FilaImpresa[] => [
  ...filaNota(hoja?.cambioForma),
  ...(hoja && hoja.filas.length > 0 ? filasSustento(hoja) : [filaAncha("", sinPlanilla, cant, null)]),
];

// ——— Lo ejecutado en el período ———

const NOTA_AVANCES =
  "Solo los avances aprobados se valorizan. Las cantidades salen de cada planilla de metrado ejecutado o, si no la tiene, de lo registrado en el avance.";

export function pdfSustentoAvances({ sesion, resultado, proyecto, opciones }: CtxDelMes): string | Cuerpo {
  const periodo = periodoAvances(sesion, resultado());
  const ambito = ambitoValorizacion(sesion, resultado(), opciones.bloque);
  if (!periodo) return "<p>Elija el período de corte en la barra de períodos.</p>";
  const { per, mes, estado, ini, fin, cerrado, lineas } = periodo;
  const conAvance = lineas.filter(
    ({ cod, registros, act }) =>
      (registros.length > 0 || (cerrado && (act ?? 0) !== 0)) && ambito?.deLaPartida(cod) !== null,
  );
  const subtitulo = [
    `Valorización N° ${per}`,
    ...(mes && mes !== "#N/A" ? [mes] : []),
    `del ${fecha2(ini)} al ${fecha2(fin)}`,
    estado,
  ].join(" · ");
  const cabeza = banda([
    ["Período:", `${per} (${esc(estado)})`],
    ["Del", `${fecha2(ini)} <b>al</b> ${fecha2(fin)}`],
    ["Partidas con avance:", String(conAvance.length)],
  ]);
  const pie = firmas(proyecto);
  if (conAvance.length === 0)
    return {
      cuerpo: `${CSS_PLANILLA}${cabeza}<p>No hay avances registrados en el período.</p>${pie}`,
      subtitulo,
    };
  const filas = conTitulos<LineaAvancesPeriodo>(conAvance, titulos(sesion, per)).flatMap(fila =>
    "_tipo" in fila
      ? filaTitulo({ nivel: fila._nivel, item: texto(fila.item), desc: texto(fila.desc) })
      : filasDeLinea(sesion, fila, ambito),
  );
  return {
    cuerpo: `${CSS_PLANILLA}${cabeza}${tabla(filas, nota(NOTA_AVANCES) + pie)}`,
    subtitulo,
  };
}

function filasDeLinea(
  sesion: SesionLectura,
  { item, cod, desc, und, act, registros }: LineaAvancesPeriodo,
  ambito: AmbitoValorizacion | null,
): FilaImpresa[] {
  const descrita = `${esc(desc)} ${entreParentesis(cod)}`;
  const partida = { clase: "par", item, desc: descrita, und, total: metrado(act) };
  const avances = registros.flatMap(({ id, ref, fecha, estado, doc, cant }) => {
    const datos = [
      `Avance ${refAvanceVisible(ref)}`,
      fecha2(fecha),
      ...(doc ? [doc] : []),
      ...(estado === "Aprobado" ? [] : ["Borrador (no se valoriza)"]),
    ];
    const hoja = vistaSustento(sesion, "avance", id);
    // El documento que cita suele ser una planilla: solo sin ninguno se dice que falta.
    const suya =
      doc && !hoja?.filas.length
        ? []
        : planilla(hoja, "Cantidad registrada sin planilla de metrado ejecutado", cant);
    const clase = suya.length > 0 ? "grp reg" : "grp";
    return [filaAncha(clase, esc(datos.join(" · ")), null, cant, celdaComun(hoja)), ...suya];
  });
  return [partida, ...filaNota(compartida(act, cod, ambito)), ...avances];
}

/** Una partida con mayor metrado se mide entera, y cada valorización paga su parte. */
function compartida(act: number | null, cod: string, ambito: AmbitoValorizacion | null): string | null {
  const suya = ambito?.deLaPartida(cod);
  if (!ambito || !suya || act === null || Math.abs(suya - act) < 1e-6) return null;
  return `De lo ejecutado, la valorización ${nombreBloque(ambito.bloque)} paga ${n4(suya)}; el resto va en otra valorización.`;
}

// ——— Lo que modifica el contrato ———

type Modificacion = Readonly<Fila<"modificaciones">>;

/** Un mayor metrado aumenta el contrato en lo que crece el monto de su partida, que ya venía redondeado. */
function redondeoDeMayores({ db }: ObraSesion): ReadonlyMap<string, number> {
  const contrato = db.listado("contrato");
  const hasta = new Map<string, number>();
  const aprobadas = db
    .listado("modificaciones")
    .filter(({ estado, tipo }) => estado === "Aprobado" && tipo !== "Adicional")
    .toSorted((a, b) => (texto(a.fecha) < texto(b.fecha) ? -1 : Number(texto(a.fecha) > texto(b.fecha))));
  return new Map(
    aprobadas.flatMap(({ id, tipo, par, cant }): [string, number][] => {
      const [partida] = deCodigo(contrato, "cod", par);
      if (!partida) return [];
      const pu = partida.pu ?? 0;
      const antes = hasta.get(clave(par)) ?? partida.cbase ?? 0;
      const cambio = tipo === "Mayor metrado" ? (cant ?? 0) : -(cant ?? 0);
      hasta.set(clave(par), antes + cambio);
      const aumento = r2(r2((antes + cambio) * pu) - r2(antes * pu));
      return tipo === "Mayor metrado" ? [[id, r2(aumento - r2(cambio * pu))]] : [];
    }),
  );
}

const distintos = (filas: readonly Modificacion[], leer: (fila: Modificacion) => string): string =>
  [...new Set(filas.map(leer))].filter(Boolean).join(", ");

export function pdfSustentoModif({ sesion, resultado, proyecto, opciones }: CtxReporte): string | Cuerpo {
  const doc = typeof opciones.doc === "string" ? opciones.doc.trim() : null;
  const filas = sesion.db.listado("modificaciones").filter(fila => doc === null || texto(fila.doc) === doc);
  const subtitulo = doc === null ? undefined : `Documento: ${doc || "sin documento"}`;
  if (filas.length === 0) return "<p>No hay modificaciones que imprimir.</p>";

  const calculadas = porId(resultado().modificaciones.filas);
  const redondeos = redondeoDeMayores(sesion);
  const primeraFecha = ([, [primera]]: [string, Modificacion[]]) => texto(primera?.fecha);
  const documentos = [...agruparPor(filas, fila => texto(fila.doc))].sort((a, b) =>
    primeraFecha(a) < primeraFecha(b) ? -1 : Number(primeraFecha(a) > primeraFecha(b)),
  );
  const secciones = documentos.map(([documento, suyas], i) => {
    const monto = suyas.reduce((suma, { id }) => suma + (numero(calculadas.get(id)?.monto) ?? 0), 0);
    const redondeo = r2(suyas.reduce((suma, { id }) => suma + (redondeos.get(id) ?? 0), 0));
    const cabeza = banda([
      ["Fecha:", distintos(suyas, ({ fecha }) => fecha2(fecha))],
      ["Estado:", esc(distintos(suyas, ({ estado }) => texto(estado)))],
      ["Monto (CD):", n4(monto)],
      ...(esRedondeo(redondeo)
        ? ([
            [`${DIFERENCIA_REDONDEO}:`, n4(redondeo)],
            ["Aumenta el contrato en:", n4(r2(monto + redondeo))],
          ] as const)
        : []),
    ]);
    const planillas = suyas.flatMap(fila => filasDeModificacion(sesion, fila));
    return seccion(
      documento || "Sin documento",
      cabeza + tabla(planillas, firmas(proyecto)),
      i > 0 ? "salto" : "",
    );
  });
  return { cuerpo: CSS_PLANILLA + secciones.join(""), subtitulo };
}

function filasDeModificacion(sesion: ObraSesion, { id, num, tipo, par, cant, motivo }: Modificacion) {
  const [contratada] = deCodigo(sesion.db.listado("contrato"), "cod", par);
  const nombre = `${texto(num)} · ${tipoModifVisible(tipo)} · ${texto(contratada?.desc) || texto(par)}`;
  const hoja = vistaSustento(sesion, "modif", id);
  const porque = texto(motivo) ? `<br><small>${esc(motivo)}</small>` : "";
  const desc = `${esc(nombre)} ${entreParentesis(par)}${porque}`;
  const { item, und } = contratada ?? {};
  const fila = { clase: "par", item, desc, und, total: n4(cant), plano: celdaComun(hoja) };
  return [fila, ...planilla(hoja, "Cantidad registrada sin planilla de sustento", null)];
}
