// Dos copias de la gestión de una obra: qué sabe una que la otra no. Cada operación deja su id en la auditoría.
import { conservarEnlaces } from "./cronograma-enlaces";
import { type AuditoriaGestion, type DocumentoGestion, LIMITES_G, porId } from "./modelo";
import { colisionesCodigos } from "./modelo-codigos";
import { TABLAS_G } from "./modelo-tablas";
import { validarGestion } from "./operaciones-validar";
import { esSembrada, sembradosDeMas, TRAIDAS } from "./sembrados";

type ConId = { readonly id: string };
type ConAuditoria = Pick<DocumentoGestion, "auditoria">;

const losQueFaltan = <R extends ConId>(aqui: readonly R[], otros: readonly R[]): readonly R[] => {
  const conocidos = porId(aqui);
  return otros.filter(({ id }) => !conocidos.has(id));
};

/** La otra copia tiene operaciones que esta no conoce: reemplazarla con esta las perdería. */
export const leFaltan = ({ auditoria }: ConAuditoria, otra: ConAuditoria): boolean =>
  losQueFaltan(auditoria, otra.auditoria).length > 0;

export const ultimaOperacion = ({ auditoria }: ConAuditoria): string => auditoria.at(-1)?.id ?? "";

/**
 * La última operación dice qué copia es: quien ya la tiene no necesita recibirla otra vez. También cuándo: tras un
 * respaldo, la misma pudo hacerse de nuevo sobre otra.
 */
export const consultaDe = ({ auditoria }: ConAuditoria): string => {
  const { id = "", fecha = "" } = auditoria.at(-1) ?? {};
  return new URLSearchParams({ ultima: id, fecha }).toString();
};

/** Las actividades no: van con el plan. */
const SUELTAS = [
  ...TABLAS_G.filter(tabla => tabla !== "actividades"),
  "movimientos",
  "reservas",
  "lineasBase",
] as const;

const delPlan = (operaciones: readonly AuditoriaGestion[]): readonly AuditoriaGestion[] =>
  operaciones.filter(({ planDespues }) => planDespues);
const cambiaronPlan = (operaciones: readonly AuditoriaGestion[]): boolean => delPlan(operaciones).length > 0;

/** Lo que se perdería de un plan: las actividades que alguien escribió y las veces que se cambió. */
const trabajoEnPlan = ({ actividades, auditoria }: DocumentoGestion): number =>
  actividades.filter(una => !esSembrada(una)).length + delPlan(auditoria).length;

export type ListaG = (typeof SUELTAS)[number] | "actividades";

/** Los registros que ya estaban y no siguen como estaban. */
export const cambiadosEntre = (antes: DocumentoGestion, ahora: DocumentoGestion): readonly string[] =>
  ([...SUELTAS, "actividades"] as const).flatMap(lista => {
    const actuales: readonly ConId[] = ahora[lista];
    return (antes[lista] as readonly ConId[]).flatMap((uno, i) => {
      // Casi todos siguen en su lugar.
      const queda = actuales[i]?.id === uno.id ? actuales[i] : porId(actuales).get(uno.id);
      return queda === uno || JSON.stringify(queda) === JSON.stringify(uno) ? [] : uno.id;
    });
  });

/** «registro operación»: lo que escribió cada una y se perdió al juntar dos copias. */
export const perdidasAlJuntar = (auditoria: readonly AuditoriaGestion[]): ReadonlySet<string> =>
  new Set(
    auditoria.flatMap(({ perdidos = [], perdieron = [] }) =>
      perdidos.flatMap((suyo, i) => (perdieron[i] ?? []).map(operacion => `${suyo} ${operacion}`)),
    ),
  );

/** Las operaciones de cada copia que la otra no conoce y cambiaron, o pudieron cambiar, un registro o el plan. */
function operacionesSobre(deNube: DocumentoGestion, local: DocumentoGestion) {
  const lados = [
    losQueFaltan(local.auditoria, deNube.auditoria),
    losQueFaltan(deNube.auditoria, local.auditoria),
  ];
  // Lo que ya se perdió en un registro al juntar otras copias no es lo que hoy dice.
  const perdidas = perdidasAlJuntar(lados.flat());
  return (lista: ListaG | "plan", id = ""): readonly (readonly AuditoriaGestion[])[] => {
    const pudo = ({ id: suya, accion, cambiados = [], planDespues }: AuditoriaGestion): boolean => {
      if (lista === "plan") return !!planDespues;
      if (accion === "adjuntar_evidencia" || perdidas.has(`${id} ${suya}`)) return false;
      return suya === id || cambiados.includes(id);
    };
    return lados.map(operaciones => operaciones.filter(pudo));
  };
}

/**
 * De un registro que difiere, o del plan, qué copia lo cambió: la otra solo lo tiene más antiguo. Si ninguna, ya se decidió
 * al juntar otras dos, y vale la de la nube.
 */
export function quienCambio(deNube: DocumentoGestion, local: DocumentoGestion) {
  const operaciones = operacionesSobre(deNube, local);
  return (...cual: Parameters<typeof operaciones>): "nube" | "local" | "ambas" => {
    const [enNube, aqui] = operaciones(...cual).map(suyas => suyas.length > 0);
    return enNube && aqui ? "ambas" : aqui ? "local" : "nube";
  };
}

/** Sin un plan del que ambas partan: ninguna pudo quitar lo que la otra tiene. */
const planesAparte = ({ auditoria }: ConAuditoria, otra: ConAuditoria): boolean => {
  const conocidas = porId(otra.auditoria);
  return !cambiaronPlan(auditoria.filter(({ id }) => conocidas.has(id)));
};

/** El plan que queda, con las actividades del otro que se crearon después de separarse o que algún registro nombra. */
function juntarPlan(
  plan: DocumentoGestion,
  otro: DocumentoGestion,
  nombradas: readonly string[],
): DocumentoGestion["actividades"] {
  const faltan = losQueFaltan(plan.actividades, otro.actividades);
  const suyo = losQueFaltan(plan.auditoria, otro.auditoria);
  const suyas = porId(faltan);
  const vuelven = new Set<string>();
  // Un registro lleva el id de la operación que lo creó.
  for (const id of [...nombradas, ...suyo.map(operacion => operacion.id)])
    for (let una = suyas.get(id); una && !vuelven.has(una.id); una = suyas.get(una.padre ?? ""))
      vuelven.add(una.id);
  return [...plan.actividades, ...faltan.filter(({ id }) => vuelven.has(id))];
}

/** Lo que solo estaba aquí toma un código libre si el suyo ya lo usa otro. */
function conCodigosLibres(juntas: DocumentoGestion, deNube: DocumentoGestion): DocumentoGestion {
  const listas = new Map<string, readonly ConId[]>();
  for (const { tabla, sugerencias, registros } of colisionesCodigos(juntas)) {
    const enNube = porId<ConId>(deNube[tabla]);
    const todos = registros.every(({ id }) => enNube.has(id));
    const lista = listas.get(tabla) ?? juntas[tabla];
    const libres = lista.map(registro => {
      const codigo = sugerencias[registro.id];
      return codigo && (todos || !enNube.has(registro.id)) ? { ...registro, codigo } : registro;
    });
    listas.set(tabla, libres);
  }
  return { ...juntas, ...Object.fromEntries(listas) };
}

/** El id de lo que queda en lugar de cada registro que se llenó de más. */
type DeMas = ReadonlyMap<string, string>;
const NINGUNO: DeMas = new Map();

const sinLosDeMas = (registros: readonly ConId[], deMas: DeMas): readonly ConId[] =>
  deMas.size === 0
    ? registros
    : JSON.parse(JSON.stringify(registros.filter(({ id }) => !deMas.has(id))), (_, v) => deMas.get(v) ?? v);

type Anotacion = Pick<AuditoriaGestion, "id" | "fecha">;

/** Lo que puede no caber junto: la misma necesidad dos veces, más producción que alcance, más salidas que existencias. */
const NO_CABEN = [["necesidades"], ["compromisos", "partes"], ["movimientos", "reservas"]] as const;

/**
 * Las dos en una, con lo que cada una tiene de más; de lo que ambas cambiaron y de lo que no cabe, lo de la nube. Nula si
 * ni así valen juntas: entonces hay que elegir.
 */
export function juntar(
  deNube: DocumentoGestion,
  local: DocumentoGestion,
  anotacion: Anotacion,
): DocumentoGestion | null {
  const deMas = planesAparte(deNube, local)
    ? new Map([...sembradosDeMas(deNube, local), ...sembradosDeMas(local, deNube)])
    : NINGUNO;
  for (const deLaNube of [[], ...NO_CABEN, NO_CABEN.flat()]) {
    for (const sobran of deMas.size > 0 ? [deMas, NINGUNO] : [NINGUNO]) {
      const juntas = juntarCon(deNube, local, anotacion, deLaNube, sobran);
      if (juntas) return juntas;
    }
  }
  return null;
}

function juntarCon(
  deNube: DocumentoGestion,
  local: DocumentoGestion,
  anotacion: Anotacion,
  deLaNube: readonly string[],
  deMas: DeMas,
): DocumentoGestion | null {
  const cambio = quienCambio(deNube, local);
  const propias = losQueFaltan(deNube.auditoria, local.auditoria);
  const sueltas = SUELTAS.map(lista => {
    if (deLaNube.includes(lista)) return [lista, deNube[lista] as readonly ConId[]] as const;
    const mios = porId<ConId>(local[lista]);
    const suyos = (deNube[lista] as readonly ConId[]).map(suyo => {
      const mio = mios.get(suyo.id);
      const igual = !mio || JSON.stringify(mio) === JSON.stringify(suyo);
      return igual || cambio(lista, suyo.id) !== "local" ? suyo : mio;
    });
    return [lista, [...suyos, ...losQueFaltan<ConId>(deNube[lista], local[lista])]] as const;
  });
  const aparte = planesAparte(deNube, local);
  const quedaElDeAqui = aparte ? trabajoEnPlan(local) > trabajoEnPlan(deNube) : cambio("plan") === "local";
  const [plan, otro] = quedaElDeAqui ? [local, deNube] : [deNube, local];
  const nombradas = sueltas.flatMap(([, registros]) =>
    registros.flatMap(registro => ("actividad" in registro ? String(registro.actividad) : [])),
  );
  const suyas = porId(plan.actividades);
  const actividades = aparte
    ? [...deNube.actividades, ...losQueFaltan(deNube.actividades, local.actividades)]
        .filter(({ id }) => !deMas.has(id))
        .map(una => suyas.get(una.id) ?? una)
    : juntarPlan(plan, otro, nombradas);
  if (actividades.length > LIMITES_G.actividades) return null;
  const sobre = operacionesSobre(deNube, local);
  type Perdido = [id: string, perdieron: readonly string[]];
  const perdidos = ([...SUELTAS, "actividades"] as const).flatMap(lista => {
    const suyos = porId<ConId>(deNube[lista]);
    const sale = deLaNube.includes(lista);
    // De una lista que queda entera, pierde el otro.
    const entera = lista === "actividades" ? (quedaElDeAqui ? "local" : "nube") : sale && "nube";
    return (local[lista] as readonly ConId[])
      .filter(mio => JSON.stringify(suyos.get(mio.id) ?? (sale ? null : mio)) !== JSON.stringify(mio))
      .flatMap(({ id }): Perdido[] => {
        const quien = cambio(lista, id);
        if (quien !== "ambas" && (!entera || quien === entera)) return [];
        // Si nacieron aparte, pudo perder cualquiera de las dos.
        return [[id, aparte ? [] : sobre(lista, id)[1]!.map(suya => suya.id)]];
      });
  });
  // Si alguien cambió el plan que se llenó, pudo escribir en ellas.
  for (const { actividades: suyas, auditoria } of [deNube, local])
    if (delPlan(auditoria).some(({ detalle }) => detalle !== TRAIDAS))
      perdidos.push(...suyas.flatMap(({ id }): Perdido[] => (deMas.has(id) ? [[id, []]] : [])));
  // Termina en una operación que ninguna de las dos tenía: nadie la toma por la suya.
  const nota = {
    ...anotacion,
    autor: propias.at(-1)?.autor ?? "",
    accion: "juntar",
    detalle: "",
    huella: "",
    ...(perdidos.length > 0 && {
      perdidos: perdidos.map(([id]) => id),
      perdieron: perdidos.map(([, suyas]) => suyas),
    }),
  };
  const todo: DocumentoGestion = {
    ...deNube,
    ...Object.fromEntries(sueltas.map(([lista, registros]) => [lista, sinLosDeMas(registros, deMas)])),
    actividades,
    config: plan.config,
    revision: Math.max(deNube.revision, local.revision) + 1,
    auditoria: [...deNube.auditoria, ...propias, nota],
  };
  const conCodigo = conCodigosLibres(todo, deNube);
  const delPlanQueda = new Set(plan.actividades);
  const origen = new Map(actividades.map(una => [una.id, (delPlanQueda.has(una) ? plan : otro).actividades]));
  const enlazadas = conservarEnlaces(conCodigo.actividades, origen, deMas);
  const juntas = { ...conCodigo, actividades: sinLosDeMas(enlazadas, deMas) } as DocumentoGestion;
  try {
    validarGestion(juntas, deNube);
  } catch {
    return null;
  }
  return juntas;
}
