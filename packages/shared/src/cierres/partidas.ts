// Las partidas del contrato con períodos cerrados.
import { agruparPor } from "../base/agrupar-por";
import { clave, texto, vacio } from "../base/leer";
import { memorizar } from "../base/memorizar";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
import { diaDe, periodoDeFecha } from "./calendario";
import { camposCambiados, difieren, difierenNum } from "./comparar";
import { conFilaDeCierre, type Periodos, rechazoPeriodo, ultimoDe } from "./politica";

/** En qué período cae una fecha; sin fecha de inicio, toda fecha cuenta en el último con cierre. */
export function ubicador(inicio: unknown, cerrados: Periodos): (fecha: unknown) => number | null {
  if (!diaDe(inicio)) {
    const ultimo = ultimoDe(cerrados);
    return () => ultimo;
  }
  // Miles de avances comparten unas pocas fechas.
  const vistas = new Map<unknown, number | null>();
  return fecha => {
    let per = vistas.get(fecha);
    if (per === undefined) vistas.set(fecha, (per = periodoDeFecha(inicio, fecha)));
    return per;
  };
}

/** Sin aprobar, un avance que quedó en un mes cerrado no se valorizó; en la hoja nace sin estado. */
export const sinAprobar = ({ estado }: FilaObra): boolean => vacio(estado) || estado === "Borrador";

const conAvance = memorizar((avances, cierres, proyecto) => {
  const cerrados = conFilaDeCierre(cierres);
  const periodo = ubicador(proyecto[0]?.inicio, cerrados);
  const valorizados = avances.filter(a => !sinAprobar(a) && cerrados.has(periodo(a.fecha) ?? 0));
  return new Set(valorizados.map(a => clave(a.par)));
});

/** Claves de las partidas valorizadas en algún período con cierre. */
export const partidasConCierre = (lector: LectorObra): ReadonlySet<string> =>
  conAvance(lector.listar("avances"), lector.listar("cierres"), lector.listar("proyecto"));

/** Del contrato, no de un adicional: vale para el origen de una partida y el tipo de un subpresupuesto. */
export const esOriginal = (origen: unknown): boolean =>
  !["Adicional", "Deductivo vinculado"].includes(texto(origen));

export const formulaDe = (subpresupuesto: FilaObra | null | undefined): string =>
  texto(subpresupuesto?.formula) || "F1";

export const subpresupuestosPorClave = memorizar(filas => new Map(filas.map(s => [clave(s.cod), s])));

/** Mover una partida solo importa cuando cambia su fórmula o las tasas de su pie. */
export function cambiaSubpresupuesto(lector: LectorObra, antes: unknown, despues: unknown): boolean {
  if (clave(antes) === clave(despues)) return false;
  const porClave = subpresupuestosPorClave(lector.listar("subpresupuestos"));
  const a = porClave.get(clave(antes));
  const d = porClave.get(clave(despues));
  return (
    formulaDe(a) !== formulaDe(d) || difierenNum(a?.gg_pct, d?.gg_pct) || difierenNum(a?.ut_pct, d?.ut_pct)
  );
}

/** Se corrigen siempre, mientras no queden vacíos. */
export const ROTULOS = new Set(["desc", "und", "item"]);
const FIJOS_CON_AVANCE = ["cod", "cbase", "pu", "origen", "estado"];
const LIBRES_CON_AVANCE = new Set(["tipo_precio", "acta", "ord", "subp", "gg_ad", "ut_ad"]);
const CAMPO_VEDADO: Readonly<Record<string, string>> = {
  item: "ítem (vacío)",
  und: "unidad (vacía)",
  fecha: "fecha",
  doc: "documento (vacío o de un adicional)",
  desc: "descripción (vacía)",
};

/** Una partida con avance en un período cerrado conserva lo que la valorizó. */
export function reglaPartidaConAvance(lector: LectorObra, cambio: CambioFila, permisos: PermisosRegla): void {
  const { antes, despues } = cambio;
  if (!antes || !partidasConCierre(lector).has(clave(antes.cod))) return;
  const sujeto = `La partida ${texto(antes.cod)} tiene avances en períodos cerrados:`;
  if (!despues)
    throw rechazoPeriodo(
      `${sujeto} no se borra del Contrato. Para reducirla, registre un deductivo en Modificaciones.`,
    );
  if (FIJOS_CON_AVANCE.some(campo => difieren(antes[campo], despues[campo])))
    throw rechazoPeriodo(
      `${sujeto} su código, cantidad base, PU, origen y estado no se cambian. Use Modificaciones (adicional, deductivo o mayor metrado).`,
    );
  if (permisos.para("contrato")) return;
  const vedados = camposCambiados(cambio, LIBRES_CON_AVANCE).filter(
    campo =>
      vacio(despues[campo]) || !(ROTULOS.has(campo) || (campo === "doc" && esOriginal(despues.origen))),
  );
  if (vedados.length)
    throw rechazoPeriodo(
      `${sujeto} ${vedados.map(campo => `«${CAMPO_VEDADO[campo] ?? campo}»`).join(", ")} no se cambia${vedados.length > 1 ? "n" : ""} (la valorizaron así). Su descripción, su unidad y su ítem sí. Use Modificaciones (adicional, deductivo o mayor metrado) o, si un documento lo ordena, «Cambios contractuales…» en Proyecto.`,
    );
  const cambiaPie =
    cambiaSubpresupuesto(lector, antes.subp, despues.subp) ||
    difierenNum(antes.gg_ad, despues.gg_ad) ||
    difierenNum(antes.ut_ad, despues.ut_ad);
  if (cambiaPie && !permisos.formula())
    throw rechazoPeriodo(
      `${sujeto} su subpresupuesto (que fija su fórmula polinómica y las tasas de su pie) y su GG y utilidad propios no se cambian (D.S. 011-79-VC, art. 2). Si una adenda, resolución o laudo los rectifica, use «Cambios contractuales…» en Proyecto.`,
    );
}

const SIN_EFECTO = new Set(["tipo_precio", "acta", "ord"]);
const SOLO_PIE = new Set(["subp", "gg_ad", "ut_ad"]);

const porCodigo = memorizar(contrato => agruparPor(contrato, fila => clave(fila.cod)));

/** El contrato original no cambia ni repite códigos después de cerrar períodos. */
export function reglaContratoConCierres(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  const codigos = new Map(cambios.map(c => [c.id, clave(c.despues?.cod)]));
  const veces = new Map<string, number>();
  for (const cod of codigos.values()) veces.set(cod, (veces.get(cod) ?? 0) + 1);
  const repetido = (cod: string): boolean => {
    const suyas = porCodigo(lector.listar("contrato")).get(cod) ?? [];
    return (veces.get(cod) ?? 0) > 1 || suyas.some(({ id }) => !codigos.has(id));
  };
  for (const cambio of cambios) {
    const { antes, despues } = cambio;
    const cod = clave(despues?.cod);
    if (cod && cod !== clave(antes?.cod) && repetido(cod))
      throw rechazoPeriodo(
        `Hay períodos cerrados: ya hay una partida ${texto(despues?.cod)} en el Contrato. Un código repetido deja sin cálculo el monto del contrato y lo programado de los cerrados; use otro código.`,
      );
    const antesOriginal = !!antes && esOriginal(antes.origen);
    const despuesOriginal = !!despues && esOriginal(despues.origen);
    if ((!antesOriginal && !despuesOriginal) || permisos.para("contrato")) continue;
    const cuentan = camposCambiados(cambio, SIN_EFECTO).filter(campo => {
      if (campo === "subp") return cambiaSubpresupuesto(lector, antes?.subp, despues?.subp);
      if (!antes || vacio(despues?.[campo])) return true;
      return !(ROTULOS.has(campo) || (campo === "doc" && antesOriginal && despuesOriginal));
    });
    if (!cuentan.length) continue;
    if (antes && despues && permisos.formula() && cuentan.every(campo => SOLO_PIE.has(campo))) continue;
    throw rechazoPeriodo(
      `Hay períodos cerrados: la partida ${texto((antes ?? despues)?.cod) || "(sin código)"} es del contrato original (origen «Base»); el contrato original no cambia ni se le agregan o quitan partidas después de cerrar períodos (cambiaría el monto contratado y lo programado de los cerrados). Use Modificaciones (adicional, deductivo o mayor metrado) o, si una adenda lo ordena, «Cambios contractuales…» en Proyecto.`,
    );
  }
}
