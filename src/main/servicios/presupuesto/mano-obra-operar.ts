// Cargar las tablas de mano de obra, completar sus aportes y llevar la hora-hombre a los recursos.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { notaDelContrato, numero, proyectoDe, texto } from "../filas";
import { plural, segun } from "../item-control";
import {
  hecho,
  operacionDesconocida,
  type Pedido,
  porConfirmar,
  type RespuestaConfirmable,
} from "../operaciones";
import { FUENTE_MANO_OBRA } from "./fuentes-precio";
import { AVISO_MONEDA_HH, PRECIO_REFERENCIAL, requiereRevisionMoneda } from "./mano-obra-avisos";
import { calcularManoObra, esBae, horaPorCategoria } from "./mano-obra-calculo";
import {
  BAE_TASAS_2026,
  BASE_JORNAL,
  CATEGORIAS_2026,
  CATEGORIAS_BAE_2026,
  CATEGORIAS_INTERNACIONAL,
  type CategoriaMo,
  COMPONENTES_2026,
  COMPONENTES_INTERNACIONAL,
  type ComponenteMo,
  enPorcentaje,
  FUENTE_2026,
  REF_LEY,
} from "./mano-obra-tablas";

/**
 * An operation here either writes and ends in "hecho", or stops at "porConfirmar" with nothing
 * written so that the caller can repeat the request with "confirmado: true".
 */
type Operacion = (sesion: ObraSesion, datos: Pedido) => RespuestaConfirmable;

/**
 * Keyed by "unknown" because "op" comes from the request as it is: the Map can be asked for any
 * value without a cast, and it does not answer to inherited names such as "toString", as a plain
 * object would. The two loads are wrapped because they share cargarTabla and differ only in label,
 * rows and message.
 */
const OPERACIONES: ReadonlyMap<unknown, Operacion> = new Map<unknown, Operacion>([
  [
    "cargar2026",
    sesion =>
      cargarTabla(
        sesion,
        "Mano de obra: tabla 2026",
        CATEGORIAS_2026,
        COMPONENTES_2026,
        "Se cargó la tabla de construcción civil 2026. Complete los componentes sin valor con su fuente.",
      ),
  ],
  [
    "cargarInternacional",
    sesion =>
      cargarTabla(
        sesion,
        "Mano de obra: plantilla internacional",
        CATEGORIAS_INTERNACIONAL,
        COMPONENTES_INTERNACIONAL,
        "Se cargó la plantilla base internacional de mano de obra (jornales y cargas sociales editables en la moneda de la obra).",
      ),
  ],
  ["cargarBae2026", cargarBae],
  ["completarLey", completarLey],
  ["vincular", vincular],
  ["aplicar", aplicar],
]);

/**
 * An "op" with no entry goes to operacionDesconocida with the same arguments, so this is the one
 * place where a request finds its operation.
 */
export const operarManoObra: Operacion = (sesion, datos) =>
  (OPERACIONES.get(datos.op) ?? operacionDesconocida)(sesion, datos);

// ——— Tablas de partida ———

const desde = <F extends object>(filas: readonly F[], previas: number): (F & { ord: number })[] =>
  filas.map((fila, i) => ({ ...fila, ord: previas + i + 1 }));

/**
 * Both tables go out as steps of one edit. A category is identified by its name, but a component
 * by its name and the category it applies to, since the same concept may be registered for several
 * categories.
 */
const pasosTabla = (
  sesion: ObraSesion,
  categorias: readonly CategoriaMo[],
  componentes: readonly Omit<ComponenteMo, "valor">[],
) => [
  { tabla: "mo_categorias", filas: conIdComun(sesion, "mo_categorias", categorias, ({ cat }) => cat) },
  {
    tabla: "mo_componentes",
    filas: conIdComun(sesion, "mo_componentes", componentes, ({ comp, aplica }) => [comp, aplica]),
  },
];

function cargarTabla(
  sesion: ObraSesion,
  etiqueta: string,
  categorias: readonly CategoriaMo[],
  componentes: readonly ComponenteMo[],
  mensaje: string,
): RespuestaConfirmable {
  const { db } = sesion;
  // One existing category is enough to refuse. The 2026 table and the international template use
  // the same names (Operario, Oficial, Peón), so loading one over the other would give two rows
  // for each name.
  if (db.contar("mo_categorias") > 0) throw new ErrorUsuario("La obra ya tiene categorías de mano de obra.");
  // Components already registered win over the table: if there is one, the step carries an empty
  // list and only the categories are added.
  const sinComponentes = db.contar("mo_componentes") === 0;
  sesion.editarVarias(
    etiqueta,
    pasosTabla(sesion, desde(categorias, 0), sinComponentes ? desde(componentes, 0) : []),
  );
  return hecho(mensaje);
}

/**
 * Categories and their bonuses are compared separately, because one can exist without the other.
 * With only Topógrafo registered by hand, three categories are added but four bonuses. Running it
 * again adds nothing.
 */
function cargarBae(sesion: ObraSesion): RespuestaConfirmable {
  const categorias = sesion.db.listado("mo_categorias");
  const componentes = sesion.db.listado("mo_componentes");
  const registradas = new Set(categorias.map(({ cat }) => texto(cat)));
  // The set holds the categories the bonus applies to, not component names, because the name
  // carries the percentage and may have been edited.
  const conBae = new Set(componentes.filter(({ comp }) => esBae(comp)).map(({ aplica }) => texto(aplica)));
  const categoriasNuevas = CATEGORIAS_BAE_2026.filter(({ cat }) => !registradas.has(texto(cat)));
  const componentesNuevos = BAE_TASAS_2026.filter(([cat]) => !conBae.has(cat)).map(([cat, valor]) => ({
    comp: `Bonificación por alta especialización (BAE ${enPorcentaje(valor)})`,
    base: BASE_JORNAL,
    valor,
    aplica: cat,
    fuente: FUENTE_2026,
  }));
  // Only when both lists are empty is there nothing to do; a missing bonus alone still has to be
  // written.
  if (categoriasNuevas.length + componentesNuevos.length === 0)
    return hecho("Las categorías con BAE 2026 ya están registradas.");
  // The new rows are numbered after the existing ones: with 3 categories and 12 components they
  // start at 4 and 13.
  sesion.editarVarias(
    "Mano de obra: categorías BAE 2026",
    pasosTabla(
      sesion,
      desde(categoriasNuevas, categorias.length),
      desde(componentesNuevos, componentes.length),
    ),
  );
  return hecho(
    `Se agregaron ${categoriasNuevas.length} ${segun(categoriasNuevas.length, "categoría", "categorías")} con Bonificación por Alta Especialización (BAE, R.M. 197-2025-TR).`,
  );
}

/**
 * Fills in only the components that have no value, so a rate entered by the user is not
 * overwritten. Those whose name matches no entry of REF_LEY are left as they are.
 */
function completarLey(sesion: ObraSesion, datos: Pedido): RespuestaConfirmable {
  const componentes = sesion.db.listado("mo_componentes");
  if (componentes.length === 0)
    throw new ErrorUsuario("Cargue primero la tabla 2026 o registre los componentes.");
  const completados = componentes
    .filter(({ valor }) => numero(valor) === null)
    .flatMap(({ id, comp, fuente }) => {
      // The first match wins, so the result depends on the order of REF_LEY.
      const ley = REF_LEY.find(({ nombre }) => nombre.test(texto(comp)));
      if (!ley) return [];
      // The key is left out when the reference has no base, so that the component keeps its own.
      const base = ley.base ? { base: ley.base } : {};
      // A source the user already wrote, such as an invoice, stays even though the value comes
      // from the reference.
      return [{ id, valor: ley.valor, ...base, fuente: texto(fuente) || ley.fuente }];
    });
  const n = completados.length;
  if (n === 0) return hecho("Todos los componentes de ley ya tienen valor registrado.");
  // Only the exact value true counts as permission. The rows are worked out again on the confirmed
  // call, so they reflect the tables at that moment.
  if (datos.confirmado !== true)
    return porConfirmar(
      `Se completan ${n} componente${plural(n)} con las tasas legales de construcción civil y tasas referenciales CAPECO 2026 (seguros, escolaridad y overol). Revise y ajuste SCTR, Vida Ley y Asignación escolar según las pólizas de su obra.`,
      completados,
    );
  sesion.editarVarias("Mano de obra: aportes de ley y referenciales", [
    { tabla: "mo_componentes", filas: completados },
  ]);
  return hecho(`Se completaron ${n} componente${plural(n)} de mano de obra.`);
}

// ——— Recursos ———

/** Por su descripción. Las especializadas, solo si la obra las tiene registradas. */
const CATEGORIA_POR_NOMBRE: readonly (readonly [RegExp, string, "registrada"?])[] = [
  [/electromec[áa]n/, "Operario electromecánico", "registrada"],
  [/equipo\s+pesad/, "Operario equipo pesado", "registrada"],
  [/equipo\s+median/, "Operario equipo mediano", "registrada"],
  [/top[óo]graf/, "Topógrafo", "registrada"],
  [/\boperari|\boperador\b/, "Operario"],
  [/\boficial/, "Oficial"],
  [/\bpe[óo]n/, "Peón"],
];

/**
 * Touches only resources of type "Mano de obra" whose category is blank, so a category chosen by
 * hand survives. It sets no price; that is left to "aplicar".
 */
function vincular(sesion: ObraSesion): RespuestaConfirmable {
  const registradas = new Set(sesion.db.listado("mo_categorias").map(({ cat }) => texto(cat)));
  const manoDeObra = sesion.db.listado("recursos").filter(({ tipo }) => tipo === "Mano de obra");
  const sueltos = manoDeObra.filter(({ cat_mo }) => texto(cat_mo) === "");
  const vinculados = sueltos.flatMap(({ id, desc }) => {
    // The patterns are in lower case and have no "i" flag, so the description must be lowered
    // before testing.
    const nombre = texto(desc).toLowerCase();
    // The specialised patterns come first and are skipped if the category is not registered.
    // "OPERADOR DE EQUIPO PESADO" then falls through to "Operario", while "Topógrafo" without its
    // category stays unlinked. The three general categories are assigned without checking that
    // they are registered.
    const hallada = CATEGORIA_POR_NOMBRE.find(
      ([patron, cat, condicion]) => patron.test(nombre) && (!condicion || registradas.has(cat)),
    );
    return hallada ? [{ id, cat_mo: hallada[1] }] : [];
  });
  const n = vinculados.length;
  if (n === 0) return hecho(sinVincular(manoDeObra.length, manoDeObra.length - sueltos.length));
  sesion.editarVarias("Mano de obra: categorías de los recursos", [{ tabla: "recursos", filas: vinculados }]);
  return hecho(`${n} recurso${plural(n)} vinculado${plural(n)} a su categoría.`);
}

/**
 * Explains why nothing was linked: none has a category, some have one, or all do. With 4 linked
 * out of 5 it takes the second case. The zero case goes first because it also covers a project
 * with no labour resources.
 */
function sinVincular(total: number, yaVinculados: number): string {
  const n = yaVinculados;
  if (n === 0)
    return "No se encontraron recursos de mano de obra con «operario», «oficial» o «peón» en su descripción.";
  if (n < total)
    return `Ya hay ${n} recurso${plural(n)} vinculado${plural(n)}; los demás no contienen «operario», «oficial» ni «peón» en su descripción (asigne su categoría en Recursos).`;
  return n === 1
    ? "El recurso de mano de obra ya está vinculado a su categoría."
    : `Los ${n} recursos de mano de obra ya están vinculados a su categoría.`;
}

/**
 * Keeps the whole row because the question needs its old price and category, and the write needs
 * its id and "sust".
 */
interface CambioPrecio {
  fila: FilaObra;
  precio: number;
}

/**
 * Carries the calculated hour to every resource whose category has one, whatever its type. The
 * list of changes is built before asking, and the question and the write both come from it.
 */
function aplicar(sesion: ObraSesion, datos: Pedido): RespuestaConfirmable {
  const { db } = sesion;
  const categorias = db.listado("mo_categorias");
  const componentes = db.listado("mo_componentes");
  const horas = horaPorCategoria(calcularManoObra(categorias, componentes));
  const cambios = db.listado("recursos").flatMap((fila): CambioPrecio[] => {
    const precio = horas.get(texto(fila.cat_mo)) ?? null;
    // A category without a calculated hour leaves the current price alone instead of clearing it.
    // An equal price is dropped too, so a second run finds no changes.
    return precio === null || precio === fila.precio ? [] : [{ fila, precio }];
  });
  const n = cambios.length;
  if (n === 0) return hecho("Los precios de mano de obra de Recursos ya coinciden con el cálculo.");

  if (datos.confirmado !== true) {
    const moneda = requiereRevisionMoneda(proyectoDe(sesion), categorias) ? `${AVISO_MONEDA_HH}\n\n` : "";
    const contrato = notaDelContrato(sesion);
    // Counted over the whole table, not only over the components that affect the listed resources.
    // Nameless rows are ignored.
    const sinValor = componentes.filter(
      ({ comp, valor }) => texto(comp) !== "" && numero(valor) === null,
    ).length;
    const detalle = cambios.map(describir).join(" · ");
    // Components without a value add a warning but do not block: the user may still confirm.
    const cierre =
      sinValor === 0
        ? ` (${detalle}).`
        : `\n\nATENCIÓN: hay ${sinValor} componente${plural(sinValor)} sin valor (${detalle}). Use primero «Completar aportes de ley» o regístrelos en la tabla para no aplicar una hora-hombre incompleta.`;
    return porConfirmar(
      `${moneda}Se actualiza el precio de ${n} recurso${plural(n)} de mano de obra. Cambia el presupuesto estimado.${contrato}${cierre}`,
    );
  }
  // "sust" is cleared only when its text matches PRECIO_REFERENCIAL; otherwise the key is absent
  // and the stored text stays.
  const filas = cambios.map(({ fila: { id, sust }, precio }) => ({
    id,
    precio,
    fuente: FUENTE_MANO_OBRA,
    ...(PRECIO_REFERENCIAL.test(texto(sust)) ? { sust: null } : {}),
  }));
  // All prices go in a single edit, so one undo brings every one back.
  sesion.editarVarias("Mano de obra: precios en Recursos", [{ tabla: "recursos", filas }]);
  return hecho(
    n === 1 ? "Se actualizó 1 precio de mano de obra." : `Se actualizaron ${n} precios de mano de obra.`,
  );
}

function describir({ fila, precio }: CambioPrecio): string {
  const antes = numero(fila.precio);
  const cambio = `${texto(fila.cat_mo)}: ${f2(antes)} → ${f2(precio)}`;
  // Without a positive previous price there is no percentage to give, and dividing by zero would
  // print Infinity.
  if (antes === null || antes <= 0) return cambio;
  // From 25.00 to 28.93 is 3.93 / 25 = 15.72 %, shown as "+16 %". Only the plus is added by hand;
  // a fall already carries its minus.
  const variacion = Math.round(((precio - antes) / antes) * 100);
  return `${cambio} (${precio >= antes ? "+" : ""}${variacion} %)`;
}
