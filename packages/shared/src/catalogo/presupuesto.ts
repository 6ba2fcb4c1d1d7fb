// Tablas del presupuesto.
import { campo, code, date, interno, lst, num, porcentaje, t, tabla } from "./campos";
import { LISTAS } from "./listas";

export const iu = tabla("iu", "Índices IU", { grupo: "presupuesto", cierre: "reglas", loMismo: ["cod"] }, [
  code("cod", "Código IU", 10),
  t("desc", "Descripción", 60),
  lst("base", "Base", LISTAS.baseIu, 6),
  code("reagrupa", "Reagrupado en (código)", 7),
]);

export const subpresupuestos = tabla(
  "subpresupuestos",
  "Subpresupuestos",
  {
    grupo: "presupuesto",
    cierre: "reglas",
    loMismo: ["cod"],
    identidad: ["tipo", "desc", "doc"],
    papel: "doc",
    llevaLoSuyo: true,
  },
  [
    code("cod", "Código", 6),
    t("desc", "Subpresupuesto", 40),
    lst("tipo", "Tipo", LISTAS.tipoSubp, 14),
    lst("esp", "Especialidad", LISTAS.especialidad, 22),
    t("componente", "Componente", 20),
    lst("formula", "Fórmula polinómica", LISTAS.formula, 7),
    lst("sistema", "Sistema (esquema mixto)", LISTAS.sistemaSubp, 14),
    porcentaje("gg_pct", "GG del subpresupuesto (% del CD)", 0.99, 4),
    porcentaje("ut_pct", "Utilidad del subpresupuesto (% del CD)", 0.99, 4),
    t("doc", "Documento (AD-01, DV-01)", 10, "modif_docs"),
  ],
);

export const gg_desagregado = tabla(
  "gg_desagregado",
  "Desagregado de gastos generales",
  { grupo: "presupuesto", cierre: "libre", indice: ["pres"] },
  [
    t("pres", "Presupuesto (vacío = expediente; código de subpresupuesto)", 10, "subpresupuestos"),
    lst("tipo", "Fijo o variable", LISTAS.tipoGG, 9),
    t("rubro", "Rubro", 22),
    t("desc", "Descripción", 36),
    lst("und", "Unidad", LISTAS.undGG, 6),
    num("cant", "Cantidad"),
    num("tiempo", "Tiempo"),
    lst("vinc", "Vinculado al plazo", LISTAS.siNo, 6),
    porcentaje("part", "Participación", 1),
    num("pu", "Precio unitario"),
    porcentaje("tasa", "Tasa (líneas en %)", 1, 4),
    lst("base", "Base de la tasa", LISTAS.baseGG, 14),
    code("asig", "Subpresupuesto (vacío = prorrata por CD)", 6, "subpresupuestos", true),
    t("sust", "Sustento", 24),
  ],
);

export const ppto_conceptos = tabla(
  "ppto_conceptos",
  "Conceptos fuera del presupuesto de obra",
  { grupo: "presupuesto", cierre: "libre" },
  [
    t("desc", "Concepto", 40),
    lst("base", "Cálculo", LISTAS.baseConcepto, 14),
    num("valor", "Monto o porcentaje", { dec: 4, tasa: true }),
    t("sust", "Sustento", 24),
  ],
);

export const mo_categorias = tabla(
  "mo_categorias",
  "Mano de obra: categorías",
  { grupo: "presupuesto", cierre: "libre" },
  [
    lst("cat", "Categoría", LISTAS.catMO, 10),
    num("jornal", "Jornal básico por día"),
    porcentaje("buc", "BUC", 1),
    num("movilidad", "Movilidad por día"),
    num("jornada", "Jornada (h)", { min: 1, max: 24 }),
    t("fuente", "Fuente", 30),
    t("vigencia", "Vigencia", 20),
  ],
);

export const mo_componentes = tabla(
  "mo_componentes",
  "Mano de obra: beneficios y aportes",
  { grupo: "presupuesto", cierre: "libre" },
  [
    t("comp", "Componente", 30),
    lst("base", "Se aplica sobre", LISTAS.baseMO, 18),
    num("valor", "Porcentaje o monto", { dec: 4, tasa: true }),
    lst("aplica", "Categorías", LISTAS.aplicaMO, 10),
    t("fuente", "Fuente", 30),
  ],
);

export const cotizaciones = tabla(
  "cotizaciones",
  "Cotizaciones de recursos",
  { grupo: "presupuesto", cierre: "libre", indice: ["rec"] },
  [
    code("rec", "Recurso", 10, "recursos"),
    t("proveedor", "Proveedor", 28),
    date("fecha", "Fecha"),
    num("precio", "Precio (sin IGV)"),
    t("sust", "Documento", 20),
  ],
);

export const polinomica_mono = tabla(
  "polinomica_mono",
  "Polinómica: monomios",
  { grupo: "presupuesto", cierre: "libre", clave: ["mono", ["formula", "F1"]] },
  [
    lst("formula", "Fórmula", LISTAS.formula, 6),
    campo("mono", "Monomio (1-8)", "int", { min: 1, max: 8 }),
    lst("modo", "Índice del monomio", LISTAS.modoMonomio, 22),
    code("iu_rep", "IU representativo", 7, "iu", true),
  ],
);

export const recursos = tabla(
  "recursos",
  "Recursos",
  {
    grupo: "presupuesto",
    cierre: "libre",
    loMismo: ["cod"],
    identidad: ["tipo", "desc", "und"],
    llevaLoSuyo: true,
    sustentos: true,
  },
  [
    code("cod", "Código", 11),
    t("desc", "Descripción", 40),
    lst("tipo", "Tipo", LISTAS.tipoRecurso, 14),
    t("und", "Unidad", 8),
    num("precio", "Precio (sin IGV)"),
    code("iu", "IU", 7, "iu", true),
    t("sust", "Sustento / cotización", 28),
    date("fecha_precio", "Fecha del precio"),
    t("fuente", "Fuente del precio", 20),
    num("flete", "Flete por unidad (sin IGV)"),
    lst("regla", "Precio según", LISTAS.reglaPrecio, 14),
    lst("cat_mo", "Categoría de mano de obra", LISTAS.catMO, 10),
    campo("suministro_dias", "Plazo de suministro (días)", "int", { min: 0, max: 365 }),
  ],
);

export const partidas = tabla(
  "partidas",
  "Partidas",
  { grupo: "presupuesto", cierre: "libre", identidad: ["tipo", "desc", "und"], llevaLoSuyo: true },
  [
    code("item", "Ítem", 11),
    lst("tipo", "Tipo", LISTAS.tipoPartida, 9),
    code("cod", "Código", 10),
    t("desc", "Descripción", 44),
    t("und", "Und.", 7),
    num("rend", "Rendimiento (und/día)"),
    num("jor", "Jornada (h)", { min: 0.5, max: 24 }),
    num("metd", "Metrado directo"),
    lst("esp", "Especialidad", LISTAS.especialidad, 14),
    lst("plantilla", "Plantilla de metrados", LISTAS.plantillaMetrado, 10),
    code("subp", "Subpresupuesto", 6, "subpresupuestos", true),
    t("cod_norma", "Código de la Norma de Metrados", 12),
    num("rend_eq", "Rendimiento del equipo (und/día)"),
  ],
);

export const apu = tabla("apu", "APU", { grupo: "presupuesto", cierre: "libre" }, [
  code("par", "Partida", 10, "partidas"),
  code("rec", "Recurso", 10, "recursos"),
  lst("met", "Método", LISTAS.metodoApu, 11),
  num("cant", "Cantidad", { dec: 4 }),
  num("cuad", "Cuadrilla", { dec: 4 }),
  campo("pct", "% MO", "pct", { dec: 2, min: 0, max: 1 }),
  campo("desp", "Desperdicio", "pct", { dec: 2, min: 0, max: 0.99 }),
]);

export const metrados = tabla("metrados", "Metrados", { grupo: "presupuesto", cierre: "libre" }, [
  code("ref", "Ref.", 8),
  code("par", "Partida", 10, "partidas"),
  t("elem", "Elemento / eje / frente", 30),
  lst("metodo", "Método", LISTAS.metodoMetrado, 11),
  num("veces", "Veces"),
  num("largo", "Largo"),
  num("ancho", "Ancho / área inicial"),
  num("alto", "Alto / área final"),
  num("cdir", "Cantidad directa"),
  num("peso", "kg/m", { dec: 3 }),
  lst("oper", "Operación", LISTAS.operacion, 9),
  t("sust", "Plano / sustento", 18),
  lst("tipo", "Tipo de fila", LISTAS.tipoFilaMetrado, 9),
  interno(t("grupo", "Grupo")),
  num("factor", "Factor", { dec: 4 }),
  t("sector", "Sector", 14),
  t("diam", "Diámetro", 7),
  num("np", "N° de piezas"),
  num("ng", "N° de ganchos"),
  num("nemp", "N° de empalmes"),
  t("dist", "Distribución de estribos", 24),
  code("vinc", "Partida vinculada", 10, "partidas", true),
]);

export const polinomica = tabla(
  "polinomica",
  "Polinómica",
  { grupo: "presupuesto", cierre: "libre", clave: ["iu", ["formula", "F1"]] },
  [
    code("iu", "IU", 8, "iu"),
    campo("mono", "Monomio (1-8)", "int", { min: 1, max: 8 }),
    lst("formula", "Fórmula", LISTAS.formula, 6),
  ],
);
