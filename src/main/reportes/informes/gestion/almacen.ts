// El kárdex valorizado del almacén y el balance de sus materiales.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/agrupar-por";
import { type DocumentoGestion, type MovimientoAlmacen, porId } from "@marevia/shared/gestion/modelo";
import { inventario } from "@marevia/shared/gestion/modelo-almacen";
import { normalizarCodigo } from "@marevia/shared/gestion/modelo-codigos";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { importeVisible } from "../../../../common/centimos";
import { f2 } from "../../../../common/formato-num";
import { nombreMoneda, SOLES, simboloMoneda } from "../../../../common/moneda";
import { calendarioAdquisicion } from "../../../servicios/contrato/adquisicion";
import { type Lectura, proyectoDe, texto } from "../../../servicios/filas";
import { recursosDeMateriales } from "../../../servicios/gestion/materiales";
import { topeHorizonte } from "../../../servicios/horizonte";
import { fecha2 } from "../../pagina";
import { cabecera, celda, junto, nota, textos } from "../../piezas";

const cuatro = (x: number): number => Math.round((x + Number.EPSILON) * 10_000) / 10_000;
const sumar = (valores: readonly number[]): number => cuatro(valores.reduce((suma, v) => suma + v, 0));

// ——— El kárdex ———

export interface LineaKardex {
  readonly fecha: string;
  readonly tipo: string;
  readonly documento: string;
  /** Número del adelanto para materiales que la financió. */
  readonly adelanto: string;
  readonly material: string;
  readonly unidad: string;
  readonly almacen: string;
  readonly entrada: number;
  readonly salida: number;
  readonly saldo: number;
  readonly promedio: number;
  readonly valor: number;
  /** Con su signo. */
  readonly movimiento: number;
}

const ENTRADAS: ReadonlySet<string> = new Set(["Inicial", "Recepción", "Devolución"]);

/** Una línea por movimiento y almacén, con lo que queda después de él. */
export function kardex(g: DocumentoGestion): LineaKardex[] {
  const saldos = new Map<string, { cantidad: number; centimos: number }>();
  const rotulo = (
    registros: readonly { id: string; codigo: string; nombre: string }[],
    id: string,
  ): string => {
    const registro = porId(registros).get(id);
    return registro ? `${registro.codigo} ${registro.nombre}`.trim() : id;
  };
  const linea = (m: MovimientoAlmacen, almacen: string, signo: number): LineaKardex => {
    const clave = `${m.material}\n${almacen}`;
    const previo = saldos.get(clave) ?? { cantidad: 0, centimos: 0 };
    // Con los seis decimales del almacén: redondear cada paso dejaría un resto donde ya no queda nada.
    const cambio = redondear(signo * Math.abs(m.cantidad));
    const cantidad = redondear(previo.cantidad + cambio);
    const saldo = cuatro(cantidad);
    const centimos = previo.centimos + signo * m.valor;
    saldos.set(clave, { cantidad, centimos });
    return {
      fecha: m.fecha,
      tipo: m.tipo,
      documento: m.documento,
      adelanto: texto(m.adelanto),
      material: rotulo(g.materiales, m.material),
      unidad: porId(g.materiales).get(m.material)?.unidad ?? "",
      almacen: rotulo(g.almacenes, almacen),
      entrada: Math.max(0, cambio),
      salida: Math.max(0, -cambio),
      saldo,
      promedio: saldo === 0 ? 0 : cuatro(centimos / saldo / 100),
      valor: importeVisible(centimos / 100),
      movimiento: importeVisible((signo * m.valor) / 100),
    };
  };
  return g.movimientos
    .toSorted((a, b) => (a.fecha < b.fecha ? -1 : Number(a.fecha > b.fecha)))
    .flatMap(m => {
      const entra = m.tipo === "Reversión" ? m.cantidad > 0 : ENTRADAS.has(m.tipo);
      const propia = linea(m, m.almacen, entra ? 1 : -1);
      return m.tipo === "Traslado" ? [propia, linea(m, m.destino, 1)] : [propia];
    });
}

const cantidadOVacio = (x: number): string => (x === 0 ? "" : f2(x));
const filaUnica = (frase: string, columnas: number): string =>
  `<tr><td colspan="${columnas}">${frase}</td></tr>`;

export function pdfKardex(g: DocumentoGestion, simbolo = SOLES): string {
  const lineas = kardex(g);
  const titulos = ["Fecha", "Material", "Almacén", "Movimiento", "Documento", "Entrada", "Salida", "Saldo"];
  const importes = [`Costo promedio (${simbolo})`, `Valor del saldo (${simbolo})`];
  const filas = lineas.map(
    l =>
      `<tr>${[
        junto(fecha2(l.fecha)),
        textos([l.material, l.unidad].filter(Boolean).join(", "), l.almacen, l.tipo, l.documento),
        celda(cantidadOVacio(l.entrada)),
        celda(cantidadOVacio(l.salida)),
        ...[l.saldo, l.promedio, l.valor].map(x => celda(f2(x))),
        textos(l.adelanto),
      ].join("")}</tr>`,
  );
  const cabeza = cabecera([...titulos, ...importes], 5).replace("</tr>", "<th>Adelanto N°</th></tr>");
  return `<table>${cabeza}<tbody>${filas.join("") || filaUnica("Sin movimientos.", 11)}</tbody></table>`;
}

// ——— El balance ———

export interface LineaBalanceMaterial {
  readonly codigo: string;
  readonly nombre: string;
  readonly unidad: string;
  /** Está entre los recursos del presupuesto. */
  readonly recurso: boolean;
  /** Null si el calendario de adquisición no lo pide. */
  readonly contrato: number | null;
  readonly programado: number | null;
  readonly requerido: number;
  readonly comprado: number;
  readonly recibido: number;
  readonly consumido: number;
  readonly saldo: number;
  readonly valor: number;
  /** Lo consumido de más, o de menos, sobre lo programado. */
  readonly desviacion: number | null;
}

type PorMaterial = ReadonlyMap<string, number>;

function totalizar<F extends { readonly material: string }>(
  filas: readonly F[],
  cantidadDe: (fila: F) => number,
): PorMaterial {
  const grupos = agruparPor(filas, ({ material }) => material);
  return new Map([...grupos].map(([material, suyas]) => [material, sumar(suyas.map(cantidadDe))]));
}

/** Lo que entró por compra o inventario, y lo que se usó en la obra. */
function movidos(movimientos: readonly MovimientoAlmacen[]): {
  recibido: PorMaterial;
  consumido: PorMaterial;
} {
  const revertidos = new Set(
    movimientos.flatMap(({ tipo, referencia }) => (tipo === "Reversión" ? referencia : [])),
  );
  const originales = porId(movimientos);
  return {
    recibido: totalizar(
      movimientos.filter(({ id, tipo }) => ["Inicial", "Recepción"].includes(tipo) && !revertidos.has(id)),
      ({ cantidad }) => cantidad,
    ),
    consumido: totalizar(movimientos, ({ tipo, cantidad, referencia }) => {
      if (tipo === "Salida") return cantidad;
      const vuelve =
        tipo === "Devolución" || (tipo === "Reversión" && originales.get(referencia)?.tipo === "Salida");
      return vuelve ? -Math.abs(cantidad) : 0;
    }),
  };
}

export function balanceMateriales(
  sesion: Lectura,
  r: ResultadoMotor,
  g: DocumentoGestion,
): LineaBalanceMaterial[] {
  const np = topeHorizonte(r, r.config.np, topeHorizonte(r, Number.MAX_VALUE, 1));
  const corte = typeof r.config.corte === "number" ? Math.min(r.config.corte, np) : np;
  const deMaterial = calendarioAdquisicion(sesion, r, np).filter(({ tipo }) => tipo === "Material");
  const programados = new Map(deMaterial.map(linea => [normalizarCodigo(linea.cod), linea]));
  const recursos = recursosDeMateriales(sesion, g);
  const requerimientos = porId(g.requerimientos);
  const compras = g.compras
    .filter(({ estado }) => String(estado) !== "Anulada")
    .map(({ requerimiento, cantidad }) => ({
      material: requerimientos.get(requerimiento)?.material ?? "",
      cantidad,
    }));
  const cantidadDe = ({ cantidad }: { readonly cantidad: unknown }): number => Number(cantidad) || 0;
  const [requerido, comprado] = [totalizar(g.necesidades, cantidadDe), totalizar(compras, cantidadDe)];
  // Se compara con lo programado hasta el mismo día.
  const fin = r.calendario[corte - 1]?.fin;
  const movimientos = fin ? g.movimientos.filter(({ fecha }) => fecha <= fin) : g.movimientos;
  const { recibido, consumido } = movidos(movimientos);
  const existencias = inventario({ ...g, movimientos });
  const saldos = totalizar(existencias, ({ cantidad }) => cantidad);
  const valores = totalizar(existencias, ({ valor }) => valor);
  return g.materiales.map(({ id, codigo, nombre, unidad }) => {
    const recurso = recursos.get(id);
    const linea = recurso === undefined ? undefined : programados.get(recurso);
    const programado = linea
      ? importeVisible((linea.exactos ?? linea.meses).slice(0, corte).reduce((suma, x) => suma + x, 0))
      : null;
    const usado = consumido.get(id) ?? 0;
    return {
      codigo: texto(codigo),
      nombre: texto(nombre),
      unidad: texto(unidad),
      recurso: recurso !== undefined,
      contrato: linea?.contrato ?? null,
      programado,
      requerido: requerido.get(id) ?? 0,
      comprado: comprado.get(id) ?? 0,
      recibido: recibido.get(id) ?? 0,
      consumido: usado,
      saldo: saldos.get(id) ?? 0,
      valor: importeVisible((valores.get(id) ?? 0) / 100),
      desviacion: programado ? cuatro((usado - programado) / programado) : null,
    };
  });
}

const TITULOS_BALANCE = [
  ...["Código", "Material", "Und.", "Contrato vigente", "Programado al corte", "Requerido", "Comprado"],
  ...["Recibido", "Consumido", "Saldo"],
];

export function pdfBalanceMateriales(sesion: Lectura, r: ResultadoMotor, g: DocumentoGestion): string {
  const proyecto = proyectoDe(sesion);
  const filas = balanceMateriales(sesion, r, g).map(l => {
    const cifras = [l.contrato, l.programado, l.requerido, l.comprado, l.recibido, l.consumido, l.saldo];
    const desviacion = l.desviacion === null ? "—" : `${f2(l.desviacion * 100)} %`;
    return `<tr${l.recurso ? "" : ' class="rev"'}>${junto(l.codigo)}${textos(
      l.nombre + (l.recurso ? "" : " (no está en Recursos)"),
      l.unidad,
    )}${[...cifras, l.valor].map(x => celda(f2(x))).join("")}${celda(desviacion)}</tr>`;
  });
  const titulos = [...TITULOS_BALANCE, `Valor (${simboloMoneda(proyecto)})`, "Desviación"];
  const vacia = filaUnica(
    "No hay materiales en el almacén. Use «Crear catálogo desde Insumos».",
    titulos.length,
  );
  return `<table>${cabecera(titulos, 3)}<tbody>${filas.join("") || vacia}</tbody></table>${nota(
    `Contrato vigente y programado: aporte del APU × metrado (calendario de adquisición). Recibido, consumido y saldo: hasta el fin del período. Desviación: (consumido − programado) ÷ programado. Valores en ${nombreMoneda(proyecto)} con el costo promedio.`,
  )}`;
}
