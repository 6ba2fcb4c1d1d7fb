// Qué clases IFC son elementos de obra, bajo qué categoría se agrupan y cómo se miden.

export type MedidaSugerida = "area" | "volumen" | "longitud" | "acero" | "cantidad";
/** Qué áreas de un elemento cuentan, en orden de preferencia. */
export const AREAS = {
  muros: ["netsidearea", "grosssidearea", "netarea", "grossarea"],
  ambientes: ["netfloorarea", "grossfloorarea", "netarea", "grossarea"],
  vanos: ["area", "netarea", "grossarea"],
  lineales: ["netsurfacearea", "grosssurfacearea", "outersurfacearea"],
  otros: ["netarea", "grossarea", "netsurfacearea", "grosssurfacearea", "area", "netsidearea"],
} as const;

export interface ClaseIfc {
  /** Es parte de la identidad de las filas ya importadas: no se cambia. */
  readonly categoria: string;
  readonly sugerida: MedidaSugerida;
  /**
   * Picks the AREAS list for the class. Names there are lowercase and the earlier one is
   * preferred, so a wall's netsidearea goes ahead of its netarea.
   */
  readonly areas: keyof typeof AREAS;
}

/**
 * One row per category. Class names are uppercase and separated by exactly one space, because the
 * row is cut with split(" ") and a double space would add an empty key. A class belongs in one row
 * only: if it is repeated, the later row wins in the map.
 */
const CATEGORIAS: readonly (readonly [
  categoria: string,
  clases: string,
  sugerida: MedidaSugerida,
  areas: keyof typeof AREAS,
])[] = [
  ["Muros", "IFCWALL IFCWALLSTANDARDCASE IFCWALLELEMENTEDCASE", "area", "muros"],
  ["Muros cortina", "IFCCURTAINWALL", "area", "muros"],
  ["Losas", "IFCSLAB IFCSLABSTANDARDCASE IFCSLABELEMENTEDCASE", "volumen", "otros"],
  ["Techos", "IFCROOF", "area", "otros"],
  ["Columnas", "IFCCOLUMN IFCCOLUMNSTANDARDCASE", "volumen", "lineales"],
  ["Vigas", "IFCBEAM IFCBEAMSTANDARDCASE", "volumen", "lineales"],
  ["Cimentaciones", "IFCFOOTING", "volumen", "otros"],
  ["Pilotes", "IFCPILE", "volumen", "lineales"],
  ["Elementos estructurales", "IFCMEMBER IFCMEMBERSTANDARDCASE", "volumen", "lineales"],
  ["Placas", "IFCPLATE IFCPLATESTANDARDCASE", "area", "otros"],
  ["Escaleras", "IFCSTAIR", "cantidad", "otros"],
  ["Tramos de escalera", "IFCSTAIRFLIGHT", "volumen", "otros"],
  ["Rampas", "IFCRAMP", "cantidad", "otros"],
  ["Tramos de rampa", "IFCRAMPFLIGHT", "volumen", "otros"],
  ["Barandas", "IFCRAILING", "longitud", "lineales"],
  ["Revestimientos", "IFCCOVERING", "area", "otros"],
  ["Puertas", "IFCDOOR IFCDOORSTANDARDCASE", "cantidad", "vanos"],
  ["Ventanas", "IFCWINDOW IFCWINDOWSTANDARDCASE", "cantidad", "vanos"],
  ["Elementos genéricos", "IFCBUILDINGELEMENTPROXY", "cantidad", "otros"],
  ["Chimeneas", "IFCCHIMNEY", "cantidad", "otros"],
  ["Parasoles", "IFCSHADINGDEVICE", "cantidad", "otros"],
  ["Mobiliario", "IFCFURNISHINGELEMENT IFCFURNITURE IFCSYSTEMFURNITUREELEMENT", "cantidad", "otros"],
  ["Acero de refuerzo", "IFCREINFORCINGBAR", "acero", "lineales"],
  ["Mallas de refuerzo", "IFCREINFORCINGMESH", "cantidad", "lineales"],
  ["Tendones", "IFCTENDON", "cantidad", "otros"],
  ["Ambientes", "IFCSPACE", "area", "ambientes"],
  ["Tuberías y ductos", "IFCFLOWSEGMENT", "longitud", "lineales"],
  ["Tuberías", "IFCPIPESEGMENT", "longitud", "lineales"],
  ["Ductos", "IFCDUCTSEGMENT", "longitud", "lineales"],
  ["Bandejas portacables", "IFCCABLECARRIERSEGMENT", "longitud", "lineales"],
  ["Cables", "IFCCABLESEGMENT", "longitud", "lineales"],
  ["Accesorios", "IFCFLOWFITTING IFCDISCRETEACCESSORY", "cantidad", "otros"],
  ["Accesorios de tubería", "IFCPIPEFITTING", "cantidad", "otros"],
  ["Accesorios de ducto", "IFCDUCTFITTING", "cantidad", "otros"],
  ["Accesorios de bandeja", "IFCCABLECARRIERFITTING", "cantidad", "otros"],
  ["Aparatos y salidas", "IFCFLOWTERMINAL", "cantidad", "otros"],
  ["Aparatos sanitarios", "IFCSANITARYTERMINAL", "cantidad", "otros"],
  ["Luminarias", "IFCLIGHTFIXTURE IFCLAMP", "cantidad", "otros"],
  ["Tomacorrientes y salidas", "IFCOUTLET", "cantidad", "otros"],
  ["Interruptores", "IFCSWITCHINGDEVICE", "cantidad", "otros"],
  ["Equipos eléctricos", "IFCELECTRICAPPLIANCE", "cantidad", "otros"],
  ["Rejillas y difusores", "IFCAIRTERMINAL", "cantidad", "otros"],
  ["Sumideros", "IFCWASTETERMINAL", "cantidad", "otros"],
  ["Rociadores", "IFCFIRESUPPRESSIONTERMINAL", "cantidad", "otros"],
  ["Válvulas y controles", "IFCFLOWCONTROLLER", "cantidad", "otros"],
  ["Válvulas", "IFCVALVE", "cantidad", "otros"],
  ["Anclajes", "IFCMECHANICALFASTENER", "cantidad", "otros"],
  ["Controles", "IFCDISTRIBUTIONCONTROLELEMENT", "cantidad", "otros"],
  ["Equipos", "IFCENERGYCONVERSIONDEVICE", "cantidad", "otros"],
  ["Bombas y ventiladores", "IFCFLOWMOVINGDEVICE", "cantidad", "otros"],
  ["Bombas", "IFCPUMP", "cantidad", "otros"],
  ["Tanques", "IFCFLOWSTORAGEDEVICE IFCTANK", "cantidad", "otros"],
  ["Rellenos", "IFCEARTHWORKSFILL", "volumen", "otros"],
  ["Cortes", "IFCEARTHWORKSCUT", "volumen", "otros"],
  ["Capas de pavimento", "IFCCOURSE", "volumen", "otros"],
  ["Pavimentos", "IFCPAVEMENT", "cantidad", "otros"],
  ["Sardineles", "IFCKERB", "longitud", "otros"],
  ["Elementos del terreno", "IFCGEOGRAPHICELEMENT", "cantidad", "otros"],
  ["Ascensores", "IFCTRANSPORTELEMENT", "cantidad", "otros"],
];

/**
 * Turns each row into one entry per class: the "Muros" row gives IFCWALL, IFCWALLSTANDARDCASE and
 * IFCWALLELEMENTEDCASE, all with "area" and "muros". Lookups are exact, which works because
 * ModeloIfc uppercases type names first. A class added to the table is both kept while reading and
 * listed as an element by elementosDe.
 */
export const CLASES_IFC: ReadonlyMap<string, ClaseIfc> = new Map(
  CATEGORIAS.flatMap(([categoria, clases, sugerida, areas]) =>
    clases.split(" ").map(clase => [clase, { categoria, sugerida, areas }] as const),
  ),
);

/**
 * A class outside the table is counted by pieces instead of failing.
 */
export const medidaSugeridaIfc = (clase: string): MedidaSugerida =>
  CLASES_IFC.get(clase)?.sugerida ?? "cantidad";

export const BARRA = "IFCREINFORCINGBAR";
/**
 * Not in CATEGORIAS on purpose of the result: levels are kept as records, yet elementosDe reads
 * them only for name and height and does not list them as elements.
 */
export const NIVEL = "IFCBUILDINGSTOREY";
/**
 * Also a row of CATEGORIAS, so spaces do come out as elements; elementosDe gives them a composed
 * name and no mark.
 */
export const AMBIENTE = "IFCSPACE";
/**
 * Passing conservarTipo is not enough for this type: ModeloIfc.anotar then stores it only if its
 * name is one of the measures it looks for.
 */
export const PROPIEDAD = "IFCPROPERTYSINGLEVALUE";

/**
 * The same four names are the keys of LEER in ifc-relaciones. They must be here too, since a type
 * that conservarTipo refuses is dropped before RelacionesIfc sees it.
 */
const RELACIONES = [
  "IFCRELDEFINESBYPROPERTIES",
  "IFCRELDEFINESBYTYPE",
  "IFCRELCONTAINEDINSPATIALSTRUCTURE",
  "IFCRELAGGREGATES",
];
/**
 * The first is the set, which ModeloIfc reduces to a list of ids; the others are the values those
 * ids point to.
 */
const CANTIDADES = [
  "IFCELEMENTQUANTITY",
  "IFCQUANTITYLENGTH",
  "IFCQUANTITYAREA",
  "IFCQUANTITYVOLUME",
  "IFCQUANTITYWEIGHT",
  "IFCQUANTITYCOUNT",
];
/**
 * The chain UnidadesIfc follows: project, its assignment, each unit and, for converted units, the
 * measure that holds the factor. Without one link the factors fall back to 1.
 */
const UNIDADES = [
  "IFCPROJECT",
  "IFCUNITASSIGNMENT",
  "IFCSIUNIT",
  "IFCCONVERSIONBASEDUNIT",
  "IFCMEASUREWITHUNIT",
];
const CONSERVADOS: ReadonlySet<string> = new Set([
  ...CLASES_IFC.keys(),
  ...RELACIONES,
  ...CANTIDADES,
  ...UNIDADES,
  NIVEL,
  "IFCPROPERTYSET",
  PROPIEDAD,
]);
/**
 * Accepts type objects by their ending, so IFCWALLTYPE and IFCDOORSTYLE pass without being listed.
 * The lookahead rejects names that end the same way but start with another subject, such as
 * IFCSURFACESTYLE. Only uppercase matches.
 */
const ES_TIPO =
  /^IFC(?!PROPERTY|SIMPLEVALUE|DOCUMENT|PROFILE|SURFACE|FILL|CURVE|TEXT|PRESENTATION)[A-Z]*(?:TYPE|STYLE)$/;

/** Lo que hace falta para medir; la geometría y la presentación se descartan al pasar. */
export const conservarTipo = (tipo: string): boolean => CONSERVADOS.has(tipo) || ES_TIPO.test(tipo);
