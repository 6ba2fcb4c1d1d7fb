// Los recursos de la obra. Sus precios son de ejemplo: de enero de 2026, puestos en obra y sin IGV.

/** Su hora sale de la tabla de jornales de la obra. */
export const MANO_DE_OBRA = {
  operario: { cod: "MO-OPE", desc: "Operario", cat_mo: "Operario" },
  oficial: { cod: "MO-OFI", desc: "Oficial", cat_mo: "Oficial" },
  peon: { cod: "MO-PEO", desc: "Peón", cat_mo: "Peón" },
};

/**
 * The first three arguments are all text, so swapping two of them still compiles; keep the order
 * code, description, `iu`, price. The price is required here, unlike in `material`, because no
 * quotation can supply it: `COTIZACIONES` accepts just the keys of `MATERIALES`. Crews in
 * `tipos.ts` name their members by the keys of this table and of `MANO_DE_OBRA` together, so a new
 * machine needs a key that the workers do not use, or a crew entry would no longer say which of
 * the two it means.
 */
const equipo = (cod: string, desc: string, iu: string, precio: number) => ({ cod, desc, iu, precio });

/** Por hora-máquina, con su combustible. */
export const EQUIPOS = {
  andamio: equipo("EQ-AND", "Andamio metálico de un cuerpo", "94", 1.9),
  cargador: equipo("EQ-CAR", "Cargador sobre llantas de 125 HP", "49", 198),
  cizalla: equipo("EQ-CIZ", "Cizalla para acero de construcción", "48", 4.2),
  compactadora: equipo("EQ-COM", "Plancha compactadora vibratoria de 7 HP", "48", 17.5),
  mezcladora: equipo("EQ-MEZ", "Mezcladora de concreto de 9 a 11 p3", "48", 21.5),
  nivel: equipo("EQ-NIV", "Nivel topográfico", "48", 8.5),
  vibrador: equipo("EQ-VIB", 'Vibrador de concreto de 1 1/2"', "48", 9.2),
  volquete: equipo("EQ-VOL", "Volquete de 15 m3", "49", 186),
  winche: equipo("EQ-WIN", "Winche eléctrico de dos baldes", "48", 15.8),
};

/** El que no trae precio toma el de su menor cotización. */
const material = (cod: string, desc: string, und: string, iu: string, precio?: number) => ({
  cod,
  desc,
  und,
  iu,
  precio,
});

/**
 * The key and the `cod` are separate names. The key is what partidas and quotations write, and the
 * compiler checks it there, so renaming one breaks each use until it is updated. The `und` fixes
 * how a partida states its amount: cement goes in bags of 42.5 kg, not in kilos. Seven materials
 * have no price: cement, steel, timber, brick, tongue-and-groove boards, tile and window. Those
 * same seven appear in `COTIZACIONES`, and the compiler does not tie the two lists, so dropping a
 * quotation means writing a price here. `iu` is text to keep zeros such as the one in "04".
 */
export const MATERIALES = {
  // Concretos, morteros y rellenos
  cemento: material("MT-CEM", "Cemento Portland tipo I (bolsa de 42.5 kg)", "bls", "21"),
  arenaFina: material("MT-ARF", "Arena fina", "m3", "04", 98),
  arenaGruesa: material("MT-ARG", "Arena gruesa", "m3", "04", 88),
  piedra: material("MT-PCH", 'Piedra chancada de 1/2" a 3/4"', "m3", "05", 104),
  piedraGrande: material("MT-PGR", 'Piedra grande de 6" a 8"', "m3", "05", 58),
  piedraMediana: material("MT-PME", 'Piedra mediana de 3" a 4"', "m3", "05", 62),
  hormigon: material("MT-HOR", "Hormigón", "m3", "38", 72),
  afirmado: material("MT-AFI", "Afirmado", "m3", "38", 56),
  agua: material("MT-AGU", "Agua puesta en obra", "m3", "39", 7.5),
  yeso: material("MT-YES", "Yeso en bolsa de 15 kg", "bls", "30", 9.8),

  // Acero y encofrados
  acero: material("MT-ACE", "Acero corrugado fy = 4200 kg/cm2", "kg", "03"),
  alambre16: material("MT-A16", "Alambre negro recocido N° 16", "kg", "02", 5.8),
  alambre8: material("MT-A08", "Alambre negro recocido N° 8", "kg", "02", 5.8),
  clavos: material("MT-CLA", "Clavos para madera con cabeza", "kg", "02", 6.1),
  madera: material("MT-MAD", "Madera tornillo para encofrado", "p2", "43"),
  triplay: material("MT-TRI", "Triplay de 18 mm para encofrado (1.22 × 2.44 m)", "pln", "44", 112),
  rollizo: material("MT-ROL", 'Rollizo de eucalipto de 4" × 3 m', "und", "43", 13.5),

  // Obras provisionales y seguridad
  arpillera: material("MT-ARP", "Malla arpillera de polipropileno", "m2", "88", 2.7),
  gigantografia: material("MT-GIG", "Gigantografía en lona", "m2", "93", 19),
  calamina: material("MT-CAL", "Calamina galvanizada de 0.22 mm", "m2", "61", 12.6),
  equipoPersonal: material("MT-EPI", "Equipo de protección de un trabajador", "jgo", "83", 168),
  senal: material("MT-SEN", "Señal de seguridad de 0.30 × 0.40 m con soporte", "und", "83", 27),
  mallaSeguridad: material("MT-MSE", "Malla de seguridad de 1.00 m", "m", "83", 1.6),

  // Muros, pisos y coberturas
  ladrilloTecho: material("MT-LHT", "Ladrillo hueco de techo 15 × 30 × 30 cm", "und", "17", 3.1),
  ladrillo: material("MT-LKK", "Ladrillo King Kong de 18 huecos 9 × 13 × 24 cm", "und", "17"),
  machihembrado: material("MT-MAC", 'Madera machihembrada de 3/4" × 4"', "m2", "41"),
  ceramico: material("MT-CER", "Cerámico de 45 × 45 cm", "m2", "24", 34),
  ceramicoPared: material("MT-CEP", "Cerámico de pared de 30 × 60 cm", "m2", "24", 38),
  pegamento: material("MT-PEG", "Pegamento en polvo para cerámico (bolsa de 25 kg)", "bls", "30", 17.5),
  fragua: material("MT-FRA", "Fragua", "kg", "30", 4.9),
  teja: material("MT-TEJ", "Teja andina de fibrocemento de 1.14 × 0.72 m", "und", "59"),
  cumbrera: material("MT-CUM", "Cumbrera de fibrocemento para teja andina", "und", "59", 19.5),
  tornillo: material("MT-TAU", "Tornillo autoperforante con arandela", "und", "02", 0.65),

  // Carpintería, vidrios y pintura
  cedro: material("MT-CED", "Madera cedro cepillada", "p2", "43", 12.8),
  cola: material("MT-COL", "Cola sintética para madera", "gal", "30", 34),
  bisagra: material("MT-BIS", 'Bisagra de acero de 3 1/2"', "und", "26", 6.8),
  cerradura: material("MT-CRR", "Cerradura de dos golpes", "und", "26", 72),
  ventana: material("MT-VEN", "Marco y hojas de ventana de aluminio", "m2", "52"),
  vidrio: material("MT-VID", "Vidrio templado incoloro de 6 mm", "m2", "79", 118),
  latex: material("MT-LAT", "Pintura látex", "gal", "54", 43),
  imprimante: material("MT-IMP", "Imprimante para muros", "gal", "54", 23.5),
  barniz: material("MT-BAR", "Barniz marino", "gal", "86", 64),
  lija: material("MT-LIJ", "Lija para pared", "und", "39", 2.1),
  pizarra: material("MT-PIZ", "Pizarra acrílica de 4.20 × 1.20 m con marco de aluminio", "und", "52", 620),

  // Instalaciones sanitarias
  inodoro: material("MT-INO", "Inodoro de tanque bajo con accesorios", "und", "10", 268),
  lavatorio: material("MT-LAV", "Lavatorio con grifería y trampa", "und", "10", 186),
  urinario: material("MT-URI", "Urinario de pared con fluxómetro", "und", "10", 324),
  tanque: material("MT-TAN", "Tanque de polietileno de 1100 L con accesorios", "und", "88", 690),
  abasto: material("MT-ABA", 'Tubo de abasto de 1/2"', "und", "10", 11.5),
  silicona: material("MT-SIL", "Silicona en cartucho", "und", "30", 14.5),
  tuboAgua12: material("MT-AF2", 'Tubo de PVC para agua C-10 de 1/2"', "m", "72", 2.9),
  tuboAgua34: material("MT-AF3", 'Tubo de PVC para agua C-10 de 3/4"', "m", "72", 3.9),
  accesorioAgua12: material("MT-AC2", 'Accesorio de PVC para agua de 1/2"', "und", "72", 1.7),
  accesorioAgua34: material("MT-AC3", 'Accesorio de PVC para agua de 3/4"', "und", "72", 2.3),
  valvula: material("MT-VAL", 'Válvula esférica de bronce de 1/2"', "und", "77", 26),
  unionUniversal: material("MT-UNU", 'Unión universal de 1/2"', "und", "65", 6.4),
  tuboDesague2: material("MT-DE2", 'Tubo de PVC para desagüe de 2"', "m", "72", 5.1),
  tuboDesague4: material("MT-DE4", 'Tubo de PVC para desagüe de 4"', "m", "72", 10.4),
  accesorioDesague2: material("MT-DC2", 'Accesorio de PVC para desagüe de 2"', "und", "72", 3.2),
  accesorioDesague4: material("MT-DC4", 'Accesorio de PVC para desagüe de 4"', "und", "72", 7.8),
  pegamentoPvc: material("MT-PVC", "Pegamento para PVC", "gal", "30", 98),
  teflon: material("MT-TEF", "Cinta teflón", "und", "30", 1.3),
  sumidero: material("MT-SUM", 'Sumidero de bronce de 2"', "und", "77", 21),
  cajaRegistro: material("MT-CRG", 'Caja de registro prefabricada de 12" × 24" con tapa', "und", "31", 66),
  canaleta: material("MT-CAN", "Canaleta de plancha galvanizada con ganchos", "m", "61", 31),

  // Instalaciones eléctricas
  tuboElectrico: material("MT-TSA", "Tubo de PVC-SAP eléctrico de 20 mm", "m", "72", 2.8),
  accesorioElectrico: material("MT-CSA", "Accesorio de PVC-SAP de 20 mm", "und", "72", 0.9),
  cajaOctogonal: material("MT-COC", "Caja octogonal galvanizada", "und", "12", 3.1),
  cajaRectangular: material("MT-CRE", "Caja rectangular galvanizada", "und", "12", 2.8),
  cable25: material("MT-CA2", "Cable LSOH de 2.5 mm2", "m", "07", 2.7),
  cable4: material("MT-CA4", "Cable LSOH de 4 mm2", "m", "07", 4.1),
  cable6: material("MT-CA6", "Cable LSOH de 6 mm2", "m", "07", 6.2),
  interruptor: material("MT-INT", "Interruptor simple", "und", "12", 12.4),
  tomacorriente: material("MT-TOM", "Tomacorriente doble con línea a tierra", "und", "12", 17.2),
  luminaria: material("MT-LED", "Luminaria LED de 36 W para adosar", "und", "12", 94),
  cinta: material("MT-CIN", "Cinta aislante", "und", "30", 5.6),
  tablero: material("MT-TAB", "Tablero metálico para 12 polos", "und", "30", 142),
  termomagnetico: material("MT-ITM", "Interruptor termomagnético de 2 × 20 A", "und", "30", 46),
  diferencial: material("MT-IDF", "Interruptor diferencial de 2 × 25 A", "und", "30", 128),
  varilla: material("MT-VCU", 'Varilla de cobre de 5/8" × 2.40 m', "und", "06", 158),
  cableDesnudo: material("MT-CDE", "Cable de cobre desnudo de 10 mm2", "m", "06", 13.8),
  tierra: material("MT-TGE", "Tierra de cultivo cernida", "m3", "39", 52),
  dosis: material("MT-DOS", "Dosis de cemento conductivo o sales para pozo a tierra", "und", "30", 88),
  conector: material("MT-CON", 'Conector de bronce para varilla de 5/8"', "und", "30", 12.5),
};

/**
 * One round of quotations: two suppliers and the materials both of them priced. Names and prices
 * are linked by position alone, so the first number of every pair belongs to the first supplier.
 * The cheaper one is settled per material, not per round: in the first round cement comes out at
 * 28.6 from the first supplier, while steel comes out at 3.95 from the second. Materials that
 * other suppliers sell go in another round, as timber and boards do.
 */
interface Cotizaciones {
  /**
   * Exactly two names, in the order used by each pair in `precios`. Swapping the names without
   * swapping every pair would hand each supplier the other's prices, and nothing would fail to
   * compile. A third supplier needs a change in both tuple types, here and in the pairs below,
   * since a longer list is rejected.
   */
  proveedores: readonly [string, string];
  /**
   * Keys are optional, so a round lists just what it quotes, but a key that is not in `MATERIALES`
   * is rejected. A pair needs both numbers: a supplier who did not quote cannot be left out.
   * Prices are per the `und` of the material, so timber at 5.9 and 6.2 is per p2 and takes 5.9,
   * and boards at 78 and 74 are per m2 and take 74. The type does not stop two rounds from quoting
   * the same material; today each one appears in a single round.
   */
  precios: { readonly [M in keyof typeof MATERIALES]?: readonly [number, number] };
}

/** De los materiales de mayor incidencia, dos cada uno. */
export const COTIZACIONES: readonly Cotizaciones[] = [
  {
    proveedores: ["Ferretería de la Demo", "Distribuidora de la Demo"],
    precios: {
      cemento: [28.6, 29.2],
      acero: [4.08, 3.95],
      ladrillo: [1.24, 1.18],
      teja: [27.5, 28.9],
      ventana: [176, 168],
    },
  },
  {
    proveedores: ["Maderera de la Demo", "Aserradero de la Demo"],
    precios: { madera: [5.9, 6.2], machihembrado: [78, 74] },
  },
];
