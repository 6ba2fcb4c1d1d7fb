// F-02 y F-03: el costo final de la obra y los pagos por adelantos.
import { modoDelPeriodo } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import { notable, sumar } from "../../../servicios/cierre/liquidacion-contexto";
import type { FilaF01, LiquidacionF01 } from "../../../servicios/cierre/liquidacion-tipos";
import { cerradosDe } from "../../../servicios/cierre/metrado-final";
import { sumaDeAdelantos } from "../../../servicios/contrato/adelantos-topes";
import { TIPOS_ADELANTO, type TipoAdelanto } from "../../../servicios/contrato/tipos-adelanto";
import { type Lectura, leerProyecto, numero, texto } from "../../../servicios/filas";
import type { FilaFormato, FormatoLiquidacion } from "../formatos-tipos";

/**
 * The two leading spaces mark a row as a component of a total; total rows are written without
 * them.
 */
const sangrar = (concepto: string): string => `  ${concepto}`;

// ——— F-02 ———

/** Los que suman el neto: ni la retención ni los pagos a cuenta. */
const sumanElNeto = ({ tipo, clave, seccion }: FilaF01): boolean =>
  !tipo && clave !== "retencion" && seccion !== "pago";

/** Lo amortizado llevó el de su período: solo con la misma tasa se compensa con lo entregado. */
function igvDeAdelantos(sesion: Lectura, r: ResultadoMotor, entregado: number): number {
  // Project rate, as a fraction. It applies to the advances delivered and also stands in for any
  // period without a rate of its own.
  const tasa = leerProyecto(sesion).monto("igv");
  const cerrados = cerradosDe(sesion);
  // For each closed period, the amount amortized times the difference between its rate and the
  // project's. With 1,000 delivered at 0.18 and 400 amortized at 0.10, the result is 180 + 400 ×
  // (0.10 − 0.18) = 148: 40 for the part amortized and 108 for the other 600. Equal rates add
  // nothing.
  const deOtrasTasas = r.calendario.map(fila => {
    if (!cerrados.has(fila.per)) return 0;
    const amortizado = sumar(TIPOS_ADELANTO.map(({ amort }) => numero(fila[amort]) ?? 0));
    return amortizado * ((modoDelPeriodo(r, fila.per).igv ?? tasa) - tasa);
  });
  // The sum starts from the tax on the amount delivered, and is rounded once, at the end, so the
  // periods don't accumulate rounding.
  return importeVisible(deOtrasTasas.reduce((suma, diferencia) => suma + diferencia, entregado * tasa));
}

export function formatoF02(sesion: Lectura, r: ResultadoMotor, f01: LiquidacionF01): FormatoLiquidacion {
  const { monto, txt } = leerProyecto(sesion);
  // Any value other than "No", including an empty one, means the advances carry IGV. In the "No"
  // case the tax is zero, its row disappears and the note says so.
  const conIgv = txt("ad_con_igv") !== "No";
  const entregado = sumar(TIPOS_ADELANTO.map(({ campo }) => monto(campo)));
  const igvEntregado = conIgv ? igvDeAdelantos(sesion, r, entregado) : 0;

  const fila = ({ concepto, calculado }: FilaF01) => ({ concepto, importe: calculado });
  const conceptos = f01.filas.filter(sumanElNeto);
  const igv = f01.filas.filter(({ clave }) => clave === "igv");
  // The tax row is picked by its key and placed between the concepts it follows and those of the
  // post section, which keep their relative order within each group.
  const sumandos = [
    ...conceptos.filter(({ seccion }) => seccion !== "post").map(fila),
    ...igv.map(({ concepto, calculado }) => ({ concepto: `${concepto} del F-01`, importe: calculado })),
    ...conceptos.filter(({ seccion }) => seccion === "post").map(fila),
  ];
  // Compares the net amount with the sum of the rows as listed. A difference of half a cent or
  // more becomes a row of its own, so what is printed adds up to the net amount exactly as shown.
  const redondeo = importeVisible(f01.netoCalculado - sumar(sumandos.map(({ importe }) => importe)));
  if (Math.abs(redondeo) >= 0.005) sumandos.push({ concepto: "Redondeo del F-01", importe: redondeo });
  // The final cost adds the advances and their tax to the net amount. A net of 500 with 1,000
  // delivered and 180 of tax gives 1,680. Since the net already includes the negative
  // amortization, adding the advances offsets it.
  return {
    id: "F-02",
    titulo: "F-02 · Costo final de la obra",
    cols: [
      { clave: "concepto", titulo: "Concepto", ancho: 60 },
      { clave: "importe", titulo: "Importe", tipo: "num", ancho: 16 },
    ],
    filas: [
      ...sumandos.map(({ concepto, importe }) => ({ concepto: sangrar(concepto), importe })),
      { concepto: "Neto de la liquidación (F-01)", importe: f01.netoCalculado, _tot: true },
      { concepto: sangrar("Adelantos entregados (sin IGV)"), importe: entregado },
      ...(conIgv
        ? [
            {
              concepto: sangrar(`${igv[0]?.concepto ?? "IGV"} de los adelantos entregados`),
              importe: igvEntregado,
            },
          ]
        : []),
      {
        concepto: "Costo final de la obra",
        importe: importeVisible(f01.netoCalculado + entregado + igvEntregado),
        _tot: true,
      },
    ],
    nota: `Conceptos del F-01 (calculado), con la amortización de los adelantos y el IGV del F-01: suman el neto de la liquidación. El costo final le suma los adelantos entregados${conIgv ? " y su IGV" : " (sin IGV: Proyecto «Adelantos con IGV» = No)"}, que son pagos a cuenta de la obra; la amortización (negativa) y los adelantos se compensan.`,
  };
}

// ——— F-03 ———

/** Cuándo se pagó un adelanto; si fue en partes, cuánto cada vez. */
function cuandoSePago(sesion: Lectura, { tipo }: TipoAdelanto, entregado: number, fecha: unknown): string {
  const pagos = sesion.db.listado("adelantos").filter(pago => pago.tipo === tipo);
  // The breakdown is used only if there are at least two payments and they add up to the amount
  // delivered. Otherwise it falls back to the single date in the project, or to nothing when that
  // date is blank.
  if (pagos.length < 2 || notable(sumaDeAdelantos(pagos) - entregado))
    return fechaPe(fecha) && ` el ${fechaPe(fecha)}`;
  // Dates are compared as text, which gives chronological order when they are written year first.
  // A blank date sorts to the beginning and prints as a dash.
  const enOrden = pagos.toSorted((a, b) => (texto(a.fecha) < texto(b.fecha) ? -1 : 1));
  const partes = enOrden.map(({ monto, fecha }) => `${f2(monto)} el ${fechaPe(fecha) || "—"}`);
  return ` en ${pagos.length} pagos (${partes.join("; ")})`;
}

export function formatoF03(sesion: Lectura, r: ResultadoMotor): FormatoLiquidacion {
  const { monto, proyecto } = leerProyecto(sesion);
  const cerrados = cerradosDe(sesion);
  // The pending balance subtracts closed periods alone, the same ones igvDeAdelantos considers in
  // the F-02.
  const periodos = r.calendario.filter(({ per }) => cerrados.has(per));
  const adelantos = TIPOS_ADELANTO.flatMap((tipo): FilaFormato[] => {
    const { cobro: nombre, amort } = tipo;
    const entregado = monto(tipo.campo);
    // Periods with a null or zero amortization produce no row, so they don't fill the table with
    // empty movements.
    const amortizados = periodos.flatMap(({ per, mes, ...fila }) => {
      const importe = numero(fila[amort]) ?? 0;
      return importe === 0 ? [] : [{ per, mes, importe }];
    });
    // A type of advance is skipped when nothing was delivered and no closed period amortized a
    // positive amount. Amortization without a recorded delivery still prints.
    if (entregado <= 0 && !amortizados.some(({ importe }) => importe > 0)) return [];
    const cuando = cuandoSePago(sesion, tipo, entregado, proyecto[tipo.fecha]);
    // Running total shared by the rows below. The array is evaluated from top to bottom, so the
    // last row reads it once every amortization has been added. With 1,000 delivered and 300 and
    // 200 amortized, it shows 300 and 500, and leaves 500 pending. Moving that last row above the
    // others would make it read zero.
    let acum = 0;
    return [
      { concepto: `${nombre}: entregado${cuando}`, importe: entregado, _tot: true },
      ...amortizados.map(({ per, mes, importe }) => {
        acum = importeVisible(acum + importe);
        const concepto = sangrar(`Amortizado en la valorización ${per} (${mes})`);
        return { concepto, per, importe: importeVisible(-importe), acum };
      }),
      {
        concepto: `${nombre}: pendiente de amortizar (se deduce en la liquidación)`,
        importe: importeVisible(entregado - acum),
        _tot: true,
      },
    ];
  });
  // Confirmed collections whose concept starts with "Adelanto" are listed after the advances as a
  // reference. They don't enter the running total or the pending balance, since their amounts may
  // include IGV.
  const cobros = sesion.db
    .listado("cobros")
    .filter(({ estado, concepto }) => estado === "Confirmado" && texto(concepto).startsWith("Adelanto"))
    .map(({ concepto, doc, fecha, importe }) => ({
      concepto: `Cobro: ${concepto} ${texto(doc)} del ${fechaPe(fecha)}`.trim(),
      importe: importe ?? 0,
    }));
  return {
    id: "F-03",
    titulo: "F-03 · Pagos por adelantos",
    cols: [
      { clave: "concepto", titulo: "Concepto", ancho: 60 },
      { clave: "per", titulo: "Valorización N°", tipo: "int", ancho: 10 },
      { clave: "importe", titulo: "Importe (sin IGV)", tipo: "num", ancho: 15 },
      { clave: "acum", titulo: "Amortizado acumulado", tipo: "num", ancho: 15 },
    ],
    filas: [...adelantos, ...cobros],
    nota: "Amortización de cada valorización cerrada (Calendario). Los cobros de los adelantos son los registrados en Cobros (con su IGV si se facturaron con IGV).",
  };
}
