// Lo que rodea al reajuste de cada mes: sus deducciones por adelantos, sus regularizaciones y lo que se paga en
// la liquidación.
import { modoDelPeriodo, tieneReajusteEnLiquidacion } from "@marevia/engine/compute/modo-cierre";
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "../../common/centimos";
import { decimalesK } from "../../common/ka";
import { cita } from "../../common/regimen";
import { MOTIVO_FALTA_INDICE } from "../../common/valor-motivo";
import type { SesionLectura } from "../db/lectura";
import { numero, type Proyecto, proyectoDe } from "../servicios/filas";
import { tiposDeIndice } from "../servicios/periodos-cerrados";
import { estaCerrado, regularizacionesPorOrigen, sumar } from "../servicios/regularizaciones";
import { cabecera, celda, num } from "./celdas";
import type { FilaDeduccion, ModeloDeducciones } from "./deducciones-reajuste";
import { esc, n4 } from "./pagina";

const cifra = (valor: unknown, decimales = 2): string => celda(n4(valor, decimales, MOTIVO_FALTA_INDICE));
const textos = (...valores: readonly unknown[]): string => valores.map(v => `<td>${esc(v)}</td>`).join("");
const mes = (nombre: string): string => `<td style="white-space:nowrap">${esc(nombre)}</td>`;
const nota = (texto: string, clase = "nota"): string => `<div class="${clase}">${esc(texto)}</div>`;
const citaReajuste = (proyecto: Proyecto | null): string => cita(proyecto, "RLGCP 209.2", "RLCE 195");

// ——— Deducciones ———

export function htmlDeducciones(modelo: ModeloDeducciones, proyecto: Proyecto | null): string {
  const { aplica, motivo, filas, totales, notas, decK, moneda } = modelo;
  if (!aplica) return `<p>${esc(motivo)}</p>`;
  if (filas.length === 0)
    return "<p>Sin amortizaciones ni deducciones de reajuste por adelantos en los períodos valorizables.</p>";

  const celdas = (f: FilaDeduccion) =>
    [
      textos(f.per),
      mes(f.mes),
      textos(f.estado, f.adelanto, f.rotuloA),
      cifra(f.a),
      cifra(f.ka, decK),
      cifra(f.k, decK),
      ...[f.imo, f.ima, f.imr].map(indice => cifra(indice)),
      `<td>${esc(f.metodo)}: <b>${esc(f.formula)}</b></td>`,
      cifra(f.d),
      textos(f.comprobacion),
    ].join("");
  const total = (rotulo: string, monto: number) =>
    `<tr class="tot"><td colspan="12">${rotulo}</td>${num(monto)}<td></td></tr>`;
  const conAvance = totales.dav !== 0 || filas.some(({ adelanto }) => adelanto === "Por avance");
  const numericos = [`A (${esc(moneda)})`, "Ka", "K", "Imo", "Ima", "Imr"];
  return `<p>Deducción del reajuste que corresponde a los adelantos (D.S. 011-79-VC, art. 7 D y E; ${citaReajuste(proyecto)}).</p>
<table style="font-size:7.6pt"><thead><tr>${["Per.", "Mes", "Estado", "Adelanto", "A"].map(t => `<th>${t}</th>`).join("")}${numericos.map(t => `<th class="n">${t}</th>`).join("")}<th style="min-width:120pt">Método y fórmula</th><th class="n">D</th><th>Comprobación</th></tr></thead>
<tbody>${filas.map(f => `<tr>${celdas(f)}</tr>`).join("")}${total("Total deducción por el adelanto directo (Σ del Calendario)", totales.ddir)}${total("Total deducción por el adelanto para materiales", totales.dmat)}${conAvance ? total("Total deducción por el adelanto por avance", totales.dav) : ""}</tbody></table>
${notas.map(texto => nota(texto)).join("")}`;
}

// ——— Regularizaciones ———

export function htmlRegularizaciones(sesion: SesionLectura, r: ResultadoMotor): string {
  const proyecto = proyectoDe(sesion);
  if (proyecto?.reaj !== "Sí") return "<p>La obra no tiene reajuste por fórmula polinómica (Proyecto).</p>";
  if (r.config.reajDif)
    return "<p>El reajuste se paga en la liquidación (RLGCP 209.4): la regularización de cada período entra en el «Reajuste diferido por valorización».</p>";
  const origenes = regularizacionesPorOrigen(sesion, r);
  const intro = `<p>Se usan los índices publicados a la fecha de la solicitud de pago; publicados los del mes en que debió pagarse, se regulariza (${citaReajuste(proyecto)}). Pendiente = sugerida − registrada.</p>`;
  if (origenes.length === 0)
    return `${intro}<p>Sin regularizaciones: ningún período cerrado tiene diferencia entre el K del cierre y el K con los índices vigentes.</p>`;

  const decK = decimalesK(r.config.inei === true);
  const filas = origenes.map(o => {
    const cobro = o.cobro === "" ? "—" : o.cobro.replace(/\d+/g, "P$&");
    const pendiente = o.pendiente === null ? celda("No se regulariza") : num(o.pendiente);
    return `<tr>${textos(`P${o.per}`, o.mes, o.tipoCierre || "—", o.tipoActual || "—")}${cifra(o.kCierre, decK)}${cifra(o.kVigente, decK)}${num(o.sugerida)}${num(o.registrada)}${textos(cobro)}${pendiente}</tr>`;
  });
  const total = (campo: "sugerida" | "registrada" | "pendiente") => num(sumar(origenes.map(o => o[campo])));
  const enLiquidacion = numero(r.liquidacion.valores.regularizacionPendiente);
  const pendiente =
    enLiquidacion === null
      ? ""
      : `<p>Regularización pendiente en la liquidación (pendiente − la registrada en Proyecto): ${n4(enLiquidacion)}.</p>`;
  return `${intro}<table><thead><tr>${["Período de origen", "Mes", "Índice al cerrar", "Índice hoy"].map(t => `<th>${t}</th>`).join("")}${["K del cierre", "K con índices vigentes", "Sugerida", "Registrada"].map(t => `<th class="n">${t}</th>`).join("")}<th>Se cobra en</th><th class="n">Pendiente</th></tr></thead>
<tbody>${filas.join("")}<tr class="tot"><td colspan="6">Totales</td>${total("sugerida")}${total("registrada")}<td></td>${total("pendiente")}</tr></tbody></table>
${pendiente}${nota("«No se regulariza»: el período se cerró con índice definitivo y el programa no lo regulariza. Sin filas en Regularizaciones, lo cobrado con la «Regularización ingresada» del Calendario se imputa al período de origen más antiguo con saldo.")}`;
}

// ——— Reajuste diferido ———

type Importes = { readonly [C in "reaj" | "ddir" | "dmat" | "dav" | "dr"]?: unknown };

export interface FilaReajusteDiferido extends Importes {
  per: number;
  mes: string;
  estado: string;
  /** Del índice; vacío si no se registró. */
  tipo: string;
  k: unknown;
  kvig: unknown;
  /** Regularización. */
  reg?: number;
  neto: number;
  /** Ya se cobró en su valorización. */
  pagado: boolean;
  abierto: boolean;
}

export interface ModeloReajusteDiferido {
  filas: FilaReajusteDiferido[];
  /** Lo de los períodos cerrados. */
  total: number;
  /** Lo que calcula la liquidación. */
  motor: number | null;
}

const netoDe = ({ reaj, ddir, dmat, dav, dr }: FilaCalendario): number =>
  importeVisible(
    [ddir, dmat, dav, dr].reduce<number>((neto, v) => neto - (numero(v) ?? 0), numero(reaj) ?? 0),
  );

export function modeloReajusteDiferido(sesion: SesionLectura, r: ResultadoMotor): ModeloReajusteDiferido {
  const tipos = tiposDeIndice(sesion);
  const diferidos = new Map(r.liquidacion.reajusteDiferido?.map(entrada => [entrada.per, entrada]));
  const filas = r.calendario.flatMap((fila): FilaReajusteDiferido[] => {
    const { per, mes, estado, k, reaj, ddir, dmat, dav, dr } = fila;
    const entrada = diferidos.get(per);
    const cerrado = estaCerrado(fila);
    if (numero(reaj) === null || !(cerrado ? entrada : modoDelPeriodo(r, per).reajDif)) return [];
    const pagado = entrada?.pagado ?? false;
    return [
      {
        ...{ per, mes, estado, k, pagado },
        tipo: tipos.get(per) ?? "",
        kvig: cerrado ? fila.kvig : null,
        ...(pagado ? {} : { reaj, ddir, dmat, dav, dr }),
        reg: entrada?.reg,
        neto: entrada?.neto ?? netoDe(fila),
        abierto: !cerrado,
      },
    ];
  });
  return {
    filas,
    total: sumar(filas.filter(({ abierto }) => !abierto).map(({ neto }) => neto)),
    motor: numero(r.liquidacion.valores.reajusteDiferido),
  };
}

const DESDE_VIGENTES =
  "La regularización usa los índices vigentes del período y descuenta lo ya pagado en las valorizaciones.";
const DESDE_CIERRES =
  "La regularización de esta tabla es la registrada en los cierres diferidos sin haberla pagado. Las regularizaciones posteriores siguen el pago por valorización y se muestran en su reporte.";

export function htmlReajusteDiferido(sesion: SesionLectura, r: ResultadoMotor): string {
  if (!tieneReajusteEnLiquidacion(r))
    return "<p>El reajuste se paga en cada valorización («Pago del reajuste» en Proyecto): no hay reajuste diferido a la liquidación.</p>";
  const { filas, total, motor } = modeloReajusteDiferido(sesion, r);
  const cuerpo = filas.map(f => {
    const decK = decimalesK(modoDelPeriodo(r, f.per).inei);
    const cuando = f.pagado
      ? " (cobrado en su valorización)"
      : f.abierto
        ? " (entra en la liquidación al cerrarlo)"
        : "";
    const importes = [f.reaj, f.ddir, f.dmat, f.dav, f.dr, f.reg].map(v => cifra(v)).join("");
    return `<tr>${textos(f.per)}${mes(f.mes)}${textos(f.estado + cuando, f.tipo || "—")}${cifra(f.k, decK)}${cifra(f.kvig, decK)}${importes}${num(f.neto)}</tr>`;
  });
  const titulos = [
    ...["Per.", "Mes", "Estado", "Índice", "K", "K con índices vigentes", "Reajuste", "Ded. directo"],
    ...["Ded. materiales", "Ded. avance", "Ret. por atraso", "Regularización", "Neto"],
  ];
  const revisar =
    motor === null
      ? "Revisar: la liquidación no calcula el reajuste diferido (faltan índices o hay datos con error)."
      : Math.abs(motor - total) >= 0.005
        ? `Revisar: la suma de las filas (${n4(total)}) no coincide con el reajuste diferido de la liquidación.`
        : "";
  return `<p>Reajuste que los períodos dejaron para la liquidación (RLGCP 209.4), sin IGV: reajuste − deducciones por adelantos − retención por atraso. Cada fila conserva la modalidad de su cierre.</p>
<p>${r.config.reajDif ? DESDE_VIGENTES : DESDE_CIERRES}</p>
<table>${cabecera(titulos, 4)}<tbody>${cuerpo.join("")}<tr class="tot"><td colspan="12">Reajuste que se paga en la liquidación (sin IGV)</td>${num(motor ?? total)}</tr></tbody></table>${revisar && nota(revisar, "nota rev")}`;
}
