// Un libro como los que exporta S10, con precios hechos a su manera: cada parcial al céntimo.
import type { CeldaDePrueba } from "../libro-de-prueba";
import { R2, R4 } from "./s10-celdas";

type Fila = CeldaDePrueba[];
export type LibroDePrueba = Readonly<Record<string, readonly Fila[]>>;

interface Insumo {
  cod: string;
  desc: string;
  und: string;
  seccion: string;
  precio: number;
}

/**
 * Unit, first two digits of the code and names for each section. The order of the keys is also the
 * order of the sections in every analysis.
 */
const NOMBRES = {
  "Mano de obra": ["hh", "47", ["OPERARIO", "OFICIAL", "PEON"]],
  Materiales: ["kg", "21", ["CEMENTO", "ARENA", "ACERO", "CLAVOS", "MADERA", "AGUA"]],
  Equipos: ["hm", "49", ["MEZCLADORA", "VIBRADOR", "RODILLO"]],
} as const;
const SECCIONES = Object.keys(NOMBRES) as (keyof typeof NOMBRES)[];

/** Siempre los mismos números para la misma semilla. */
function azar(semilla: number) {
  let n = semilla;
  const siguiente = () => {
    // The whole book hangs on this one sequence, so adding, removing or reordering a draw changes
    // every later number. With seed 1 the first draw is about 0.51387, and the first price is 5 +
    // 0.51387 * 55 = 33.26.
    n = (n * 1_103_515_245 + 12_345) % 2_147_483_648;
    return n / 2_147_483_648;
  };
  return {
    entre: (min: number, max: number, decimales: number) =>
      Number((min + siguiente() * (max - min)).toFixed(decimales)),
    // The draw stays below 1, so the index is in range as long as the list is not empty; the
    // caller checks that.
    uno: <T>(lista: readonly T[]): T => lista[Math.floor(siguiente() * lista.length)]!,
  };
}

interface Opciones {
  partidas: number;
  semilla?: number;
  subpartidas?: number;
  /** Los precios y parciales del presupuesto, como fórmulas sin resultado guardado. */
  sinResultados?: boolean;
}

export function libroS10({ partidas, semilla = 1, subpartidas = 0, sinResultados }: Opciones): LibroDePrueba {
  const { entre, uno } = azar(semilla);
  const insumos: Insumo[] = SECCIONES.flatMap(seccion => {
    const [und, iu, nombres] = NOMBRES[seccion];
    return nombres.map((desc, i) => ({
      seccion,
      desc,
      und,
      cod: `${iu}010${i + 1}`,
      precio: entre(5, 60, 2),
    }));
  });
  // Filled by the loop further down while analisis reads it: each subpartida can cite only those
  // built before it, so none ends up containing itself.
  const sub: Insumo[] = [];

  /** El bloque de un análisis y su precio unitario. */
  function analisis(identificador: CeldaDePrueba, desc: string): { filas: Fila[]; pu: number } {
    const rend = entre(5, 300, 0);
    const lineas: Fila[] = [];
    let pu = 0;
    let manoDeObra = 0;
    // Adds the line to the block and its amount to pu, and returns the amount so that labour can
    // also be totalled apart.
    const linea = ({ cod, desc, und, precio }: Insumo, cuad: number | null, cant: number): number => {
      const parcial = R2(cant * precio);
      lineas.push([null, cod, desc, null, und, cuad, cant, precio, parcial]);
      // Rounded after each addition, so pu is the sum of the printed amounts and gathers no
      // floating-point residue.
      pu = R2(pu + parcial);
      return parcial;
    };
    for (const seccion of SECCIONES) {
      lineas.push([null, null, seccion]);
      for (const insumo of insumos.filter(i => i.seccion === seccion && entre(0, 1, 2) > 0.4)) {
        if (seccion === "Materiales") linea(insumo, null, entre(0, 12, 4));
        else {
          const cuad = entre(0.1, 4, 2);
          // Crew times an 8-hour day over the daily output: a crew of 1 with an output of 25 gives
          // 0.32 hours per unit.
          const parcial = linea(insumo, cuad, R4((cuad * 8) / rend));
          if (seccion === "Mano de obra") manoDeObra = R2(manoDeObra + parcial);
        }
      }
    }
    const herramientas = R2(0.03 * manoDeObra);
    // Pushed by hand because quantity times price is not the amount here: the 3 is a percentage of
    // labour, so 20.00 of labour gives 0.60 and not 60.00.
    lineas.push([null, "370101", "HERRAMIENTAS MANUALES", null, "%MO", null, 3, manoDeObra, herramientas]);
    pu = R2(pu + herramientas);
    if (sub.length > 0 && entre(0, 1, 2) > 0.5) {
      lineas.push([null, null, "Subpartidas"]);
      linea(uno(sub), null, entre(0.1, 3, 4));
    }
    // Built after the lines because its first row shows pu, which is complete only now. That value
    // falls in column I, where the budget formulas look for it.
    const cabecera: Fila[] = [
      [null, identificador, desc, null, null, null, null, null, pu],
      [null, "Rendimiento", null, null, null, null, null, null, "m3"],
      [null, "Mano de obra", rend],
      [null, "Equipo", rend, null, null, 8],
      [null, "Código", "Descripción", null, "Unidad", "Cuadrilla", "Cantidad", "Precio", "Parcial"],
    ];
    return { filas: [...cabecera, ...lineas, []], pu };
  }

  const hojaSub: Fila[] = [];
  for (let i = 1; i <= subpartidas; i++) {
    const cod = `90030${100 + i}`;
    const { filas, pu } = analisis(cod, `SUBPARTIDA ${i}`);
    hojaSub.push(...filas);
    sub.push({ cod, desc: `SUBPARTIDA ${i}`, und: "m3", precio: pu, seccion: "Subpartidas" });
  }

  const hojaApu: Fila[] = [];
  const presupuesto: Fila[] = [
    [null, "Presupuesto", "0102003 - COLEGIO DE PRUEBA"],
    [null, "Cliente", "MUNICIPALIDAD", null, "Costo al", new Date("2024-03-15")],
    [null, "Ítem", "Descripción", "Und.", "Metrado", "Precio S/", "Parcial S/"],
  ];
  let cd = 0;
  for (let i = 0; i < partidas; i++) {
    const capitulo = String(Math.floor(i / 40) + 1).padStart(2, "0");
    if (i % 40 === 0) presupuesto.push([null, capitulo, `ESTRUCTURAS ${capitulo}`]);
    const item = `${capitulo}.${String((i % 40) + 1).padStart(2, "0")}`;
    // The row this item will occupy, so it must be taken after the chapter row is added and before
    // the item's own. The first item lands on row 5: three heading rows and one chapter.
    const fila = presupuesto.length + 1;
    const { filas, pu } = analisis({ f: `Presupuesto!$B$${fila}`, v: item }, `PARTIDA ${i}`);
    const metrado = entre(1, 900, 2);
    const parcial = R2(metrado * pu);
    // The price formula points to the first row of this item's analysis, so hojaApu must not
    // receive that block until afterwards. The amount multiplies columns E and F of this same row.
    presupuesto.push([
      ...[null, item, `PARTIDA ${i}`, "m3", metrado],
      sinResultados ? { f: `APU_Partidas!I${hojaApu.length + 1}` } : pu,
      sinResultados ? { f: `ROUND(E${fila}*F${fila},2)` } : parcial,
    ]);
    hojaApu.push(...filas);
    cd = R2(cd + parcial);
  }
  // The percentages are written in both ways, 0.1 for 10% and 8 for 8%, and the tax row carries no
  // amount.
  presupuesto.push(
    [null, null, "COSTO DIRECTO", null, null, null, cd],
    [null, null, "GASTOS GENERALES", null, null, 0.1, R2(cd * 0.1)],
    [null, null, "UTILIDAD", null, null, 8, R2(cd * 0.08)],
    [null, null, "IGV (18%)"],
  );
  // With no subpartidas, spreading 0 adds no key and the sheet does not exist. The seven empty
  // rows make the resource list start on row 8.
  return {
    Presupuesto: presupuesto,
    APU_Partidas: hojaApu,
    ...(subpartidas && { APU_Subpartidas: hojaSub }),
    Insumos: [
      ...Array.from({ length: 7 }, (): Fila => []),
      ...insumos.map(({ cod, desc, und, precio }): Fila => [null, cod, desc, und, null, precio]),
    ],
  };
}
