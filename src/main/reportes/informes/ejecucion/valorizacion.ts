// La valorización del período: lo ejecutado de cada partida del contrato y su resumen.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { LineaValorizacion, ResultadoMotor } from "@marevia/engine/tipos";
import { DIFERENCIA_REDONDEO, importeVisible } from "@marevia/shared/base/centimos";
import { r2 } from "@marevia/shared/base/round";
import { conTitulos, sumar, type Titulo } from "@marevia/shared/metrados/agrupar";
import { cifra } from "@marevia/shared/texto/formato-num";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { monedaDoc } from "@marevia/shared/texto/moneda";
import { lineaMmPendiente, notasMmPendiente } from "@marevia/shared/valorizacion/mm-pendiente";
import { notaValorizacion, textoApp } from "../../../puente/textos";
import { notaRedondeo100 } from "../../../servicios/ejecucion/redondeo-mensual";
import { valorizacionesIndependientes } from "../../../servicios/ejecucion/valorizaciones-independientes";
import { valorizacionPrincipal } from "../../../servicios/ejecucion/valorizaciones-independientes-ambito";
import {
  type BloqueValorizacion,
  nombreBloque,
  type ValorizacionPorTipo,
} from "../../../servicios/ejecucion/valorizaciones-independientes-tipos";
import { numero, type Proyecto, texto } from "../../../servicios/filas";
import { anioDe, detallaIgv, repartoIgv } from "../../../servicios/presupuesto/hoja-resumen";
import { conSubpPorCod, titulos } from "../../../servicios/presupuesto/titulos-periodo";
import type { CtxDelMes, Cuerpo } from "../../contexto";
import { firmas } from "../../firmas";
import { cls, esc, n4, pct3 } from "../../pagina";
import { celda, nota, seccion } from "../../piezas";
import { type CeldaMedida, planValorizacion } from "../contrato/plan-valorizacion";
import { htmlIndependientes } from "./independientes";
import { type FilaResumen, filasResumen } from "./resumen-periodo";
import { resumenBloque } from "./val-bloque";
import { resumenTresColumnas } from "./valorizacion-acumulados";
import { caratulaValorizacion } from "./valorizacion-caratula";

export function cuerpoValorizacion({ sesion, resultado, proyecto, opciones }: CtxDelMes): Cuerpo {
  const r = resultado();
  const caratula = (queReune: string) => caratulaValorizacion(sesion, r, proyecto, queReune);
  const principal = opciones.bloque === "OP" ? valorizacionPrincipal(sesion, r) : null;
  const lineas = conSubpPorCod(sesion, principal?.lineas ?? r.valorizacion.lineas, r.config.corte);
  const titulo = textoApp(r.valorizacion.titulo);
  const totales = principal ? totalesDe(lineas) : r.valorizacion.totales;
  const conLineas = { ...r, valorizacion: { ...r.valorizacion, titulo, lineas, totales } };
  const igv = rotuloIgv(proyecto, r);
  const independientes = valorizacionesIndependientes(sesion, r);
  const moneda = monedaDoc(proyecto);
  const hoja = planilla(conLineas, titulos(sesion, r.config.corte), moneda, principal?.redondeo);
  return {
    cuerpo: principal
      ? `${caratula("Obra principal")}<div class="salto">${hoja}${resumenPrincipal(principal.bloque, independientes, proyecto)}</div>`
      : [
          caratula(queReune(independientes)),
          `<div class="salto">${hoja}${cierreValorizacion(conLineas, moneda, igv)}</div>`,
          resumenTresColumnas(sesion, r, igv),
          htmlIndependientes(independientes),
        ].join(""),
    subtitulo: r.valorizacion.fechas,
  };
}

/** Con las modificaciones por separado, la valorización del período las suma a la obra principal. */
const queReune = ({ activo, bloques }: ValorizacionPorTipo): string =>
  activo && bloques.length > 1
    ? `Consolidado del período (${bloques.map(nombreBloque).join(", ")})`
    : "Obra principal";

const totalesDe = (lineas: readonly LineaValorizacion[]): Record<keyof Montos, number> => ({
  mvig: r2(sumaDe(lineas, "mvig")),
  m_ant: r2(sumaDe(lineas, "m_ant")),
  m_act: r2(sumaDe(lineas, "m_act")),
  m_acum: r2(sumaDe(lineas, "m_acum")),
});
const sumaDe = (lineas: readonly LineaValorizacion[], monto: keyof Montos): number =>
  lineas.reduce((suma, linea) => suma + (numero(linea[monto]) ?? 0), 0);

function resumenPrincipal(
  bloque: BloqueValorizacion,
  { consolidado }: ValorizacionPorTipo,
  { resp, sup }: Proyecto,
): string {
  const aparte = nota(
    `Los mayores metrados y los adicionales van en sus propias valorizaciones: con ellas, el total del período es ${n4(consolidado.tot)}.`,
  );
  return seccion(
    "Resumen de la valorización",
    `<div class="cierre-val"><div>${resumenBloque(bloque)}${aparte}</div>${firmas(texto(resp), texto(sup))}</div>`,
    "bloque",
  );
}

type TextosMoneda = Pick<ReturnType<typeof monedaDoc>, "simbolo" | "detraccion">;

/** El contenido de las 15 columnas. */
interface Fila {
  textos: readonly string[];
  /** Segunda línea del saldo. */
  saldoMonto?: string;
  nivel: number;
  esTitulo: boolean;
  periodoNegativo: boolean;
}

const DESCRIPCION = 2;
const DEL_PERIODO = 10;
const SALDO = 14;

export const MONTOS = ["mvig", "m_ant", "m_act", "m_acum"] as const;
type Montos = { readonly [C in (typeof MONTOS)[number]]: unknown };

/** Los cuatro montos en sus columnas, con las cantidades vacías. */
const soloMontos = ({ mvig, m_ant, m_act, m_acum }: Partial<Montos>, pav = ""): string[] => [
  ...["", "", n4(mvig), "", n4(m_ant), "", n4(m_act), "", n4(m_acum)],
  pav,
  "",
];

function filaPartida(l: LineaValorizacion, nivel: number): Fila {
  const { mvig, m_acum } = l;
  const cifras = [l.cvig, l.pu, mvig, l.cant_ant, l.m_ant, l.cant_act, l.m_act, l.cant_acum, m_acum];
  return {
    textos: [
      ...[l.item, l.cod, l.desc, l.und].map(esc),
      ...cifras.map(cifra => n4(cifra)),
      pct3(l.pav),
      n4(l.saldo),
    ],
    saldoMonto:
      typeof mvig === "number" && typeof m_acum === "number" ? n4(importeVisible(mvig - m_acum)) : undefined,
    nivel,
    esTitulo: false,
    periodoNegativo: cls(l.m_act) !== "",
  };
}

/** Cada título con los montos y el avance de lo que reúne. */
export const porTitulos = (lineas: readonly LineaValorizacion[], titulos: readonly Titulo[]) =>
  conTitulos(lineas, titulos, {
    sumas: MONTOS,
    extra: debajo => {
      const [vigente, acumulado] = [sumar(debajo, "mvig"), sumar(debajo, "m_acum")];
      const conAvance = typeof vigente === "number" && typeof acumulado === "number" && vigente !== 0;
      return { pav: conAvance ? acumulado / vigente : null };
    },
  });

const filasDe = (lineas: readonly LineaValorizacion[], titulos: readonly Titulo[]): Fila[] =>
  porTitulos(lineas, titulos).map(fila => {
    if (!("_tipo" in fila)) return filaPartida(fila, fila._nivel);
    const { item, desc, pav, _nivel: nivel } = fila;
    const montos = soloMontos(fila as unknown as Montos, pct3(pav));
    return {
      textos: [esc(item), "", esc(desc), "", ...montos],
      nivel,
      esTitulo: true,
      periodoNegativo: cls(fila.m_act) !== "",
    };
  });

function* medidas(filas: readonly Fila[], totales: readonly string[]): Generator<CeldaMedida> {
  for (const { textos, saldoMonto, esTitulo: negrita } of filas) {
    for (const [columna, texto] of textos.entries()) if (texto) yield { columna, texto, negrita };
    if (saldoMonto) yield { columna: SALDO, texto: saldoMonto, chica: true };
  }
  for (const [i, texto] of totales.entries()) if (texto) yield { columna: i + 4, texto, negrita: true };
}

function htmlFila({ textos, saldoMonto, nivel, esTitulo, periodoNegativo }: Fila): string {
  const celdas = textos.map((texto, columna) => {
    if (columna === DESCRIPCION)
      return `<td${nivel > 1 ? ` style="padding-left:${3 + (nivel - 1) * 6}pt"` : ""}>${texto}</td>`;
    if (columna < 4) return `<td${columna === 3 ? ' class="c"' : ""}>${texto}</td>`;
    if (columna === SALDO && saldoMonto) return celda(`${texto}<br><small>${saldoMonto}</small>`);
    return `<td class="n${columna === DEL_PERIODO && periodoNegativo ? " neg" : ""}">${texto}</td>`;
  });
  return `<tr${esTitulo ? ' class="tit"' : ""}>${celdas.join("")}</tr>`;
}

const cabeza = (simbolo: string): string => `<thead>
<tr><th rowspan="2" class="izq">Ítem</th><th rowspan="2" class="izq">Código</th><th rowspan="2" class="izq">Descripción</th><th rowspan="2">Und.</th><th colspan="3">Contrato vigente</th><th colspan="2">Anterior</th><th colspan="2">Del período</th><th colspan="3">Acumulado</th><th rowspan="2">Saldo (cant. / ${esc(simbolo)})</th></tr>
<tr>${["Cant.", "PU", "Monto", "Cant.", "Monto", "Cant.", "Monto", "Cant.", "Monto", "% av."].map(t => `<th>${t}</th>`).join("")}</tr></thead>`;

export const valorizacion = (
  r: ResultadoMotor,
  titulos: readonly Titulo[],
  rotuloIgv: string | undefined,
  moneda: TextosMoneda,
): string => planilla(r, titulos, moneda) + cierreValorizacion(r, moneda, rotuloIgv);

/** `titulos` y los subpresupuestos de las líneas deciden bajo qué capítulo va cada partida. */
function planilla(r: ResultadoMotor, titulos: readonly Titulo[], moneda: TextosMoneda, redondeo = 0): string {
  const { titulo, fechas, lineas, totales } = r.valorizacion;
  const filas = filasDe(lineas, titulos);
  // Lo ejecutado por completo suma lo que se firmó.
  const acumulado = numero(totales.m_acum);
  const textosTotales = soloMontos({
    ...totales,
    ...(acumulado !== null && { m_acum: r2(acumulado - redondeo) }),
  });
  const { anchos, fuente } = planValorizacion(medidas(filas, textosTotales));
  const letra = fuente < 8 ? ` style="font-size:${fuente}pt"` : "";
  // Los dos primeros huecos de los totales quedan bajo su rótulo.
  const alPie = (rotulo: string, suyos: readonly string[], clase = "") =>
    `<tr${clase}><td colspan="6">${rotulo}</td>${suyos.slice(2).map(celda).join("")}</tr>`;
  const filaTotales =
    (redondeo === 0
      ? ""
      : alPie(`${DIFERENCIA_REDONDEO} con lo contratado`, soloMontos({ m_acum: -redondeo }))) +
    alPie("Totales", textosTotales, ' class="tot"');
  return `<div class="sub">${[titulo, fechas].filter(Boolean).map(esc).join(" · ")}</div>
<table class="val"${letra}><colgroup>${anchos.map(ancho => `<col style="width:${ancho}%">`).join("")}</colgroup>${cabeza(moneda.simbolo)}
<tbody>${filas.map(htmlFila).join("")}${filaTotales}</tbody></table>`;
}

// ——— Resumen ———

function cierreValorizacion(r: ResultadoMotor, { detraccion }: TextosMoneda, rotuloIgv?: string): string {
  const { resumen, firmas: quienes, lineas } = r.valorizacion;
  const { corte } = r.config;
  const fila = (clave: string, rotulo: string): FilaResumen => ({
    rotulo: clave === "igv" && rotuloIgv ? rotuloIgv : rotulo,
    clase: clave === "neto" ? "neto" : clave === "v" || clave === "tot" ? "tot" : undefined,
  });
  const filas = filasResumen(r, {
    periodo: typeof corte === "number" ? r.calendario[corte - 1] : undefined,
    resumen,
    detraccion,
    fila,
  });
  const pendiente = lineaMmPendiente(r.valorizacion);
  const filaPendiente = pendiente
    ? `<tr><td>${esc(pendiente.rotulo)}<br><small>${esc(pendiente.nota)}</small></td>${celda(n4(pendiente.valor))}</tr>`
    : "";
  const porPartida = pendiente ? notasMmPendiente(lineas, x => n4(x)) : [];
  const redondeo = (typeof corte === "number" && notaRedondeo100(r, corte)) || "";
  const notas = [
    notaValorizacion(r),
    redondeo,
    ...porPartida.map(({ cod, texto }) => `${cod}: ${texto}`),
  ].filter(Boolean);
  const tabla = `<table class="resumen"><tbody>${filas}${filaPendiente}</tbody></table>${notas.map(n => nota(n)).join("")}`;
  return seccion(
    "Resumen de la valorización",
    `<div class="cierre-val"><div>${tabla}</div>${firmas(quienes.residente, quienes.supervisor)}</div>`,
    "bloque",
  );
}

const tasaCorta = (tasa: number): string => `${cifra(Math.round(tasa * 1000) / 10, 0, 1)} %`;

/** El reparto entre IGV e IPM es el del año en que empieza el período de corte. */
export function rotuloIgv(proyecto: Proyecto, r: ResultadoMotor): string {
  const tasa = modoValorizacion(r).igv ?? numero(proyecto.igv);
  if (tasa === null) return etiquetaImpuesto();
  if (!detallaIgv(proyecto, tasa)) return `${etiquetaImpuesto()} (${tasaCorta(tasa)})`;
  const { igv, ipm } = repartoIgv(anioDe(r.calendario[(numero(r.config.corte) ?? 1) - 1]?.ini));
  return `IGV (${tasaCorta(tasa)}: IGV ${tasaCorta(igv)} + IPM ${tasaCorta(ipm)})`;
}
