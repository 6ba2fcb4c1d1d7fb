// Leer los papeles de una obra como quien los revisa: sumar sus columnas y buscar cada monto en los demás.
import { r2 } from "@marevia/shared/base/round";
import type { PuenteMotor } from "../src/main/puente/puente";
import { armar } from "../src/main/reportes/armar-de-prueba";
import { type ClaveCuerpo, TITULOS, TITULOS_XLSX, type TipoLibro } from "../src/main/reportes/claves";
import { type FilaTabla, tablasDe } from "../src/main/reportes/html-de-prueba";
import { libroXlsx } from "../src/main/reportes/xlsx/libro";
import { abrirLibro, recalcular } from "../src/main/reportes/xlsx/recalculo-de-prueba";
import { numero, texto } from "../src/main/servicios/filas";

export interface Papel {
  nombre: string;
  tablas: readonly (readonly FilaTabla[])[];
}

// ——— Los informes ———

/** Un análisis se suma por tipo de insumo, y un asiento se pide aparte. */
const APARTE: ReadonlySet<string> = new Set(["fichas", "cuaderno"]);
/** No hay qué imprimir: esa obra no lo tuvo. */
const SIN_DATOS =
  /^(No hay|La obra valoriza|No existe|Elija|Registre|Obra privada|AD-01 no tiene)|no tiene el PDF|^No corresponde/;

function pedidos(motor: PuenteMotor, clave: string): readonly object[] {
  const documentos = motor.sesion.db.listado("modif_docs").map(({ cod }) => ({ doc: texto(cod) }));
  if (clave === "expediente_adicional" || clave === "sustento_modif") return documentos;
  if (clave === "ampliacion") return motor.sesion.db.listado("ampliaciones").map(({ cod }) => ({ doc: cod }));
  // Las de toda la obra se piden aparte.
  if (clave === "penalidades") return [{ delMes: true }];
  if (clave !== "seace") return [{}];
  return [{ tipo: "OP" }, { tipo: "MM" }, { tipo: "AD", doc: "AD-01" }].map(de => ({ ...de, pdf: 1 }));
}

/** Todo lo que la obra puede imprimir con su período de corte. */
export async function papelesDe(motor: PuenteMotor): Promise<Papel[]> {
  const papeles: Papel[] = [];
  for (const clave of Object.keys(TITULOS) as ClaveCuerpo[])
    for (const pedido of APARTE.has(clave) ? [] : pedidos(motor, clave)) {
      const nombre = [clave, ...Object.values(pedido)].join(" ");
      try {
        papeles.push({ nombre, tablas: tablasDe((await armar(motor, clave, pedido)).cuerpo) });
      } catch (error) {
        if (!SIN_DATOS.test((error as Error).message)) throw error;
      }
    }
  return papeles;
}

// ——— Sumar ———

const IMPORTE = /^(?:S\/|US\$)? ?([-−]?[\d,]+\.\d\d)$/;
const importe = (celda = ""): number | null => {
  const [, cifra] = IMPORTE.exec(celda) ?? [];
  return cifra === undefined ? null : Number(cifra.replaceAll(",", "").replace("−", "-"));
};
const rotuloDe = ({ celdas }: FilaTabla): string => celdas.find(celda => celda !== "") ?? "";

/** Se escriben sin signo y restan, salvo en su propio cuadro. */
const RESTA =
  /^(\d+\. )?(deducci|amortiz|retenci(?!.*por devolver)|reajuste retenido|penalidad|detracci|cobrado)/i;
/** Se leen entre las demás filas y no entran en su total. */
const INFORMATIVA = /dato aparte|\(en la liquidación\)|no entra en el subtotal|^· |^K |^Tope /;
/** Suman su total o lo detallan, según el cuadro. */
const DESGLOSE = /^(Gastos generales )?(fijos|variables)\b/i;
/** Un impuesto, un acumulado y el mes que se destaca no suman lo que tienen encima. */
const NO_SUMA =
  /^(\d+\. )?(IGV|Total acumulado|Total por m²|Costo por hora|Gastos generales (fijos|variables)\b|P\d)/;
const esTotal = (fila: FilaTabla): boolean =>
  (/\b(tot|neto)\b/.test(fila.clase) || /^(sub)?total\b/i.test(rotuloDe(fila))) &&
  !NO_SUMA.test(rotuloDe(fila));

type Parte = { monto: number; resta: boolean; total: boolean; titulo: boolean };

/** Suma lo de encima: los títulos, las partidas, o todo desde alguna fila, que puede ser otro total. */
function cuadra(encima: readonly Parte[], total: number): boolean {
  const suma = (partes: readonly Parte[]) =>
    [1, -1].some(signo => r2(partes.reduce((s, p) => s + (p.resta ? signo : 1) * p.monto, 0)) === total);
  const partidas = encima.filter(({ titulo }) => !titulo);
  const desde = partidas.map((_, i) => partidas.slice(i));
  return [
    encima.filter(({ titulo }) => titulo),
    partidas.filter(parte => !parte.total),
    ...desde,
    ...desde.map(partes => partes.filter((parte, i) => i === 0 || !parte.total)),
  ].some(suma);
}

/** Los totales impresos que no son la suma de nada que tengan encima. */
export function noSuman({ nombre, tablas }: Papel): string[] {
  return tablas.flatMap((tabla, t) => {
    // Un pie aparte empieza en lo último que dijo la tabla de antes.
    const previa = tablas[t - 1]?.at(-1);
    return tabla.flatMap((fila, i) => {
      const rotulo = rotuloDe(fila);
      if (i === 0 || !esTotal(fila)) return [];
      return fila.celdas.flatMap((celda, j) => {
        const total = importe(celda);
        if (!total) return [];
        const parte = (otra: FilaTabla, columna = j): Parte => {
          const [monto, total] = [importe(otra.celdas.at(columna)) ?? 0, esTotal(otra)];
          const resta = monto > 0 && !total && RESTA.test(rotuloDe(otra));
          return { monto, resta, total, titulo: /\btit\b/.test(otra.clase) };
        };
        const encima = tabla.slice(0, i).filter(otra => !INFORMATIVA.test(rotuloDe(otra)));
        const redondeo = tabla.slice(i + 1, i + 2).filter(otra => /redondeo/i.test(rotuloDe(otra)));
        const filas = [...encima, ...redondeo];
        const posibles = [filas, filas.filter(otra => !DESGLOSE.test(rotuloDe(otra)))].flatMap(suyas => {
          const partes = suyas.map(otra => parte(otra));
          return previa ? [partes, [parte(previa, -1), ...partes]] : [partes];
        });
        return posibles.some(partes => cuadra(partes, total)) ? [] : [`${nombre}: ${rotulo} ${celda}`];
      });
    });
  });
}

// ——— Comparar ———

/** Lo que más se repite: el contrato y lo que se paga cada mes. */
function seguidos(motor: PuenteMotor): number[] {
  const { presupuesto, calendario } = motor.resultado();
  const { estimado, original, vigente } = presupuesto;
  const delMes = calendario.flatMap(({ v, sub, igv, tot, neto, abono }) => [v, sub, igv, tot, neto, abono]);
  return [...[estimado, original, vigente].flatMap(({ cd, tot }) => [cd, tot]), ...delMes]
    .map(monto => numero(monto) ?? 0)
    .filter(monto => monto >= 1000);
}

/** Los que se separan por céntimos de uno de los seguidos, sin ser otro de ellos. */
function casiIguales(montos: Iterable<readonly [donde: string, monto: number]>, iguales: readonly number[]) {
  return [...montos].flatMap(([donde, monto]) => {
    const cerca = iguales.find(otro => Math.abs(otro - monto) < 0.1);
    return cerca === undefined || iguales.some(otro => r2(otro - monto) === 0)
      ? []
      : [`${donde}: ${monto} y ${cerca}`];
  });
}

export function otrosMontos(motor: PuenteMotor, papeles: readonly Papel[]): string[] {
  const leidos = papeles.flatMap(({ nombre, tablas }) =>
    tablas.flat().flatMap(fila =>
      fila.celdas.flatMap(celda => {
        const monto = importe(celda);
        return monto === null ? [] : [[`${nombre}: ${rotuloDe(fila)}`, monto] as const];
      }),
    ),
  );
  return casiIguales(leidos, seguidos(motor));
}

/** Cada presupuesto y cada parte del contrato tienen los suyos; «Total» y los demás breves, cada cuadro. */
const DE_CADA_UNO =
  /^(Costo directo|Redondeo|Gastos generales|Subtotal|Contrato principal|Adicional )|^.{0,11}$/;
/** Estos tienen un solo cuadro de lo que se paga. */
const DEL_PAGO: ReadonlySet<string> = new Set(["valorizacion", "cierre", "informe"]);
const DE_UNA_PARTE = /^(seace|expediente_|sustento_|metrados|insumos|cotizaciones)/;

/** Los conceptos que otro papel del mismo mes dice con otro importe. */
export function otrosConceptos(papeles: readonly Papel[]): string[] {
  const importes = new Map<string, Map<string, string>>();
  for (const { nombre, tablas } of papeles)
    for (const fila of DE_UNA_PARTE.test(nombre) ? [] : tablas.flat()) {
      const concepto = rotuloDe(fila);
      const suyos = fila.celdas.filter(celda => importe(celda) !== null);
      const propio = DE_CADA_UNO.test(concepto);
      if (suyos.length !== 1 || (propio && !DEL_PAGO.has(nombre))) continue;
      const cual = propio ? `${concepto.replace(/ \(.*/, "")} del mes` : concepto;
      const vistos = importes.get(cual) ?? new Map<string, string>();
      importes.set(cual, vistos.set(String(importe(suyos[0])), nombre));
    }
  return [...importes].flatMap(([concepto, vistos]) =>
    vistos.size > 1
      ? [`${concepto}: ${[...vistos].map(([monto, nombre]) => `${monto} en ${nombre}`).join(", ")}`]
      : [],
  );
}

// ——— Los libros ———

/** Las fórmulas que no dan lo guardado, y los montos que se separan de los del contrato y del mes. */
export async function revisarLibros(motor: PuenteMotor, hoy: string): Promise<string[]> {
  const { sesion } = motor;
  const iguales = seguidos(motor);
  const revisar = async (vista: TipoLibro): Promise<string[]> => {
    const bytes = await libroXlsx(vista, motor.resultado(), {
      ...{ ident: "Obra", np: 3, tipos: new Map(), sesion, hoy, opciones: { doc: "AD-01" } },
      filasTabla: tabla => sesion.db.listado(tabla),
    });
    const libro = await abrirLibro(bytes);
    const montos: [string, number][] = [];
    libro.eachSheet(hoja =>
      hoja.eachRow(fila =>
        fila.eachCell(({ value, result, address }) => {
          const monto = numero(result ?? value);
          // Una base de cálculo puede llevar más decimales que un importe.
          if (monto !== null && r2(monto) === monto) montos.push([`${vista} ${hoja.name}!${address}`, monto]);
        }),
      ),
    );
    const distintas = recalcular(libro).distintas.map(celda => `${vista}: ${celda}`);
    return [...distintas, ...casiIguales(montos, iguales)];
  };
  return (await Promise.all((Object.keys(TITULOS_XLSX) as TipoLibro[]).map(revisar))).flat();
}
