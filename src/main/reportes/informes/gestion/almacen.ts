// El kárdex valorizado del almacén y el balance de sus materiales.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { type DocumentoGestion, type MovimientoAlmacen, porId } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { importeVisible } from "../../../../common/centimos";
import { f2 } from "../../../../common/formato-num";
import { nombreMoneda, SOLES, simboloMoneda } from "../../../../common/moneda";
import { fechaPe } from "../../../../common/plazos-habiles";
import { type Lectura, proyectoDe, texto } from "../../../servicios/filas";
import { balanceMateriales, cuatro, finDelBalance } from "../../../servicios/gestion/balance-materiales";
import { fecha2 } from "../../pagina";
import { cabecera, celda, junto, nota, textos } from "../../piezas";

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
  const fin = finDelBalance(r);
  const hasta = fin ? `Recibido, consumido y saldo: hasta el ${fechaPe(fin)}. ` : "";
  return `<table>${cabecera(titulos, 3)}<tbody>${filas.join("") || vacia}</tbody></table>${nota(
    `Contrato vigente y programado: aporte del APU × metrado (calendario de adquisición). ${hasta}Desviación: (consumido − programado) ÷ programado. Valores en ${nombreMoneda(proyecto)} con el costo promedio.`,
  )}`;
}
