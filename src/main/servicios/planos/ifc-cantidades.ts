// Las medidas de un elemento IFC: las que declara el modelo, nunca su geometría.
import { AREAS, BARRA, CLASES_IFC, PROPIEDAD } from "./ifc-clases";
import type { Ficha, ModeloIfc } from "./ifc-registros";
import type { Magnitud, UnidadesIfc } from "./ifc-unidades";
import { tipadoDe } from "./step";

/**
 * Gathers the measures an IFC element declares and converts them with the model's units.
 * medirElemento reads the same property sets twice: deConjuntos takes the formal quantities and
 * dePropiedades the loose properties, which fill only the gaps. Openings then have their area
 * capped, and reinforcing bars get diameter, length and kg/m from their own attributes or those of
 * their type. For bars the order matters, since kg/m is divided by the length already multiplied
 * by the copies.
 */
interface CantidadesIfc {
  volumen?: number;
  area?: number;
  longitud?: number;
  peso?: number;
  perimetro?: number;
  /** Solo de las barras de refuerzo. */
  diametro?: number;
}
type Medida = Exclude<keyof CantidadesIfc, "diametro">;

export interface MedidoIfc {
  readonly cantidades: CantidadesIfc;
  /**
   * Names the best source found, not the source of each measure: with "base", some values may
   * still come from loose properties.
   */
  readonly fuente: "base" | "propiedades" | "atributos" | "ninguna";
  /** El kg/m de una barra según el peso total que declara el modelo. */
  readonly kgm?: number;
}

const MAGNITUD: Readonly<Record<string, Magnitud>> = {
  IFCQUANTITYLENGTH: "LENGTHUNIT",
  IFCQUANTITYAREA: "AREAUNIT",
  IFCQUANTITYVOLUME: "VOLUMEUNIT",
  IFCQUANTITYWEIGHT: "MASSUNIT",
};

/** Qué nombres da el modelo a cada medida, en orden de preferencia. */
const NOMBRES: Readonly<
  Record<Exclude<Medida, "area">, { tipo: string; nombres: readonly string[]; cualquiera?: true }>
> = {
  volumen: { tipo: "IFCQUANTITYVOLUME", nombres: ["netvolume", "grossvolume", "volume"], cualquiera: true },
  longitud: {
    tipo: "IFCQUANTITYLENGTH",
    nombres: ["length", "netlength", "grosslength", "barlength", "totallength"],
  },
  peso: { tipo: "IFCQUANTITYWEIGHT", nombres: ["netweight", "grossweight", "weight"], cualquiera: true },
  perimetro: { tipo: "IFCQUANTITYLENGTH", nombres: ["perimeter", "netperimeter", "grossperimeter"] },
};

/** Las propiedades sueltas que suplen a las cantidades. */
const PROPIEDADES: readonly {
  medida: Medida;
  clave: RegExp;
  nombre: RegExp;
  magnitud: Magnitud;
  soloBarras?: true;
}[] = [
  { medida: "volumen", clave: /^IFCVOLUMEMEASURE$/, nombre: /^volum/, magnitud: "VOLUMEUNIT" },
  { medida: "area", clave: /^IFCAREAMEASURE$/, nombre: /^[aá]rea$/, magnitud: "AREAUNIT" },
  {
    medida: "longitud",
    clave: /LENGTHMEASURE$/,
    nombre: /^(length|longitud|largo)$/,
    magnitud: "LENGTHUNIT",
  },
  { medida: "perimetro", clave: /LENGTHMEASURE$/, nombre: /^per[ií]met(er|ro)$/, magnitud: "LENGTHUNIT" },
  {
    medida: "peso",
    clave: /^IFCMASSMEASURE$/,
    nombre: /^total weight$/,
    magnitud: "MASSUNIT",
    soloBarras: true,
  },
];

export function medirElemento(
  modelo: ModeloIfc,
  unidades: UnidadesIfc,
  elemento: Ficha,
  tipo: Ficha | null,
  definiciones: readonly number[],
): MedidoIfc {
  const conjuntos = definiciones.map(id => modelo.conjunto(id));
  const base = deConjuntos(unidades, elemento, conjuntos);
  const sueltas = dePropiedades(unidades, elemento, conjuntos.flat());
  // The merge goes measure by measure: a base volume of 2 with loose volume 3 and area 5 gives
  // volume 2 and area 5.
  const cantidades: CantidadesIfc = { ...sueltas, ...base };
  let fuente: MedidoIfc["fuente"] = "ninguna";
  if (Object.keys(base).length > 0) fuente = "base";
  else if (Object.keys(sueltas).length > 0) fuente = "propiedades";

  if (elemento.tipo !== BARRA) {
    if (cantidades.area !== undefined && CLASES_IFC.get(elemento.tipo)?.areas === "vanos") {
      // An opening of 2.1 by 0.9 m that declares 4.2 m² is left at 1.89; one that declares less
      // keeps its figure.
      cantidades.area = Math.min(cantidades.area, areaDelVano(unidades, elemento));
    }
    return { cantidades, fuente };
  }
  // The bar's own attribute wins over its type's. The two positions differ because each record
  // orders its attributes in its own way.
  const dato = (enBarra: number, enTipo: number) =>
    elemento.numero(enBarra) ?? (tipo?.tipo === "IFCREINFORCINGBARTYPE" ? tipo.numero(enTipo) : null);
  const diametro = dato(9, 10);
  const largo = dato(11, 12);
  if (diametro !== null) cantidades.diametro = diametro * unidades.metro;
  if (cantidades.longitud === undefined && largo !== null) {
    cantidades.longitud = largo * unidades.metro;
    if (fuente === "ninguna") fuente = "atributos";
  }
  // Un juego de barras iguales se escribe como una sola, con el largo de una.
  if (base.longitud === undefined && cantidades.longitud !== undefined) {
    // A base length is left alone and taken as that of the whole set. Otherwise, ten copies of 2.5
    // m give 25 m.
    cantidades.longitud *= modelo.copiasDe(elemento.ref(6));
  }
  // El diámetro escrito puede ser el exterior, con las corrugas: el peso declarado no engaña.
  const { longitud } = cantidades;
  // A declared weight of 45 kg over 50 m gives 0.9 kg/m, rounded to six decimals; elementoIfc
  // prefers it to the figure from the diameter. A missing or zero weight or length gives no kgm.
  return sueltas.peso && longitud
    ? { cantidades, fuente, kgm: Math.round((sueltas.peso / longitud) * 1e6) / 1e6 }
    : { cantidades, fuente };
}

/** Algunos programas escriben como área la superficie de la hoja y del marco. */
function areaDelVano(unidades: UnidadesIfc, elemento: Ficha): number {
  const [alto, ancho] = [elemento.numero(8), elemento.numero(9)];
  // Infinity makes the caller's minimum keep the declared area when a side is missing, zero or
  // negative.
  return alto && ancho && alto > 0 && ancho > 0
    ? alto * ancho * unidades.metro ** 2
    : Number.POSITIVE_INFINITY;
}

/**
 * The written figure is kept apart from its factor because factorReal compares the numbers as they
 * were written, before any conversion.
 */
interface Cantidad {
  readonly tipo: string;
  readonly nombre: string;
  readonly escrita: number;
  readonly factor: number;
}

function deConjuntos(
  unidades: UnidadesIfc,
  { tipo }: Ficha,
  conjuntos: readonly (readonly Ficha[])[],
): CantidadesIfc {
  // Values already converted, by quantity type and then by lowercase name; insertion order matters
  // to tomar.
  const halladas = new Map<string, Map<string, number>>();
  for (const conjunto of conjuntos) {
    const escritas = conjunto.flatMap((ficha): Cantidad[] => {
      const magnitud = MAGNITUD[ficha.tipo];
      const escrita = magnitud ? ficha.numero(3) : null;
      if (!magnitud || escrita === null) return [];
      const nombre = ficha.texto(0).toLowerCase();
      return [{ tipo: ficha.tipo, nombre, escrita, factor: unidades.factor(ficha, 2, magnitud) }];
    });
    // Algún programa escribe dos veces el mismo nombre, primero en milímetros: vale la última.
    const porNombre = new Map(escritas.map(cantidad => [`${cantidad.tipo} ${cantidad.nombre}`, cantidad]));
    const cantidades = [...porNombre.values()];
    for (const cantidad of cantidades) {
      const delTipo = halladas.get(cantidad.tipo) ?? new Map<string, number>();
      halladas.set(cantidad.tipo, delTipo);
      // Within a set the last repeat wins, but between sets the first one stays, so the order of
      // definiciones sets the priority.
      if (!delTipo.has(cantidad.nombre)) {
        delTipo.set(cantidad.nombre, cantidad.escrita * factorReal(cantidad, cantidades));
      }
    }
  }
  const tomar = (de: string, nombres: readonly string[], cualquiera?: true): number | undefined => {
    const delTipo = halladas.get(de);
    const nombre = nombres.find(n => delTipo?.has(n));
    // With cualquiera, if no preferred name appears, the first quantity found of that type is
    // taken, whatever its name.
    return nombre !== undefined || !cualquiera ? delTipo?.get(nombre ?? "") : delTipo?.values().next().value;
  };
  const medidas: CantidadesIfc = {};
  const poner = (medida: Medida, valor: number | undefined) => {
    if (valor !== undefined) medidas[medida] = valor;
  };
  for (const medida of ["volumen", "longitud", "peso", "perimetro"] as const) {
    const { tipo: de, nombres, cualquiera } = NOMBRES[medida];
    poner(medida, tomar(de, nombres, cualquiera));
  }
  // Which area counts depends on the class; a class without an entry uses the "otros" names. There
  // is no fallback to just any area, as a single element may declare several different ones.
  poner("area", tomar("IFCQUANTITYAREA", AREAS[CLASES_IFC.get(tipo)?.areas ?? "otros"]));
  return medidas;
}

/** Un volumen que es su área por su espesor, cifra por cifra, lleva las unidades de los dos y no la que declara. */
function factorReal(cantidad: Cantidad, conjunto: readonly Cantidad[]): number {
  // Area 10 in m², width 200 in mm and volume 2000 declared in m³: 10 × 200 matches the written
  // volume, so the factor is 1 × 0.001 and the result is 2 m³.
  if (cantidad.tipo !== "IFCQUANTITYVOLUME") return cantidad.factor;
  const espesores = conjunto.filter(
    ({ tipo, nombre, factor }) =>
      tipo === "IFCQUANTITYLENGTH" && factor !== 1 && (nombre === "width" || nombre === "height"),
  );
  const areas = conjunto.filter(({ tipo }) => tipo === "IFCQUANTITYAREA");
  for (const espesor of espesores) {
    for (const area of areas) {
      const producto = area.escrita * espesor.escrita;
      // The margin is relative, one part in a billion, so it absorbs floating-point noise at any
      // size.
      if (Math.abs(cantidad.escrita - producto) <= 1e-9 * Math.abs(producto)) {
        return area.factor * espesor.factor;
      }
    }
  }
  return cantidad.factor;
}

function dePropiedades(unidades: UnidadesIfc, { tipo }: Ficha, fichas: readonly Ficha[]): CantidadesIfc {
  const medidas: CantidadesIfc = {};
  for (const ficha of fichas) {
    const valor = ficha.tipo === PROPIEDAD ? ficha.numero(2) : null;
    if (valor === null) continue;
    const clave = tipadoDe(ficha.valores[2])?.tipo ?? "";
    const nombre = ficha.texto(0).toLowerCase();
    // The first property that fits fills the measure, even with zero, and later ones no longer
    // match. Value type and name must both agree, so a length called "width" is not taken as the
    // element's length.
    const regla = PROPIEDADES.find(
      r =>
        medidas[r.medida] === undefined &&
        r.clave.test(clave) &&
        r.nombre.test(nombre) &&
        (!r.soloBarras || tipo === BARRA),
    );
    if (regla) medidas[regla.medida] = valor * unidades.factor(ficha, 3, regla.magnitud);
  }
  return medidas;
}
