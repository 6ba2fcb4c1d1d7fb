// Lo que resulta se escribe y se juzga como cualquier edición: lo que el rol o los cierres no admiten no entra.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { mensajeDe } from "@marevia/shared/base/errores";
import type { CambioFila, FilaObra, LectorObra } from "@marevia/shared/base/tipos";
import { rechazoDeCierre } from "@marevia/shared/cierres/contrato";
import { alimentaElCierre } from "@marevia/shared/cierres/politica";
import { esDelCierre, rechazoDeReapertura } from "@marevia/shared/cierres/reapertura";
import { claveFila, type FilaNube, type Sellos, selloDe } from "@marevia/shared/nube/formato";
import { abrir } from "@marevia/shared/nube/respuestas";
import { cambiadas, type DatosSync, filaAJson, jsonAFila, mismoValor } from "@marevia/shared/sync/filas";
import { ORDEN_SUBIDA } from "@marevia/shared/sync/tablas";
import { lectorDe, verificarRol } from "../../db/edicion/permisos";
import { type Encuentro, filaDe, type Queda } from "./encuentro";
import { leerCita } from "./nombres";
import type { Planillas } from "./planillas";
import { sonIguales } from "./trenzar";

const MOTIVO_CIERRE = "Otra persona registró cambios que ese cierre no incluye.";

class Vuelve extends Error {}

/** Escribe todo como queda. Si algo no se admite, nada, y da por qué. */
export function escribirSiSeAdmite(
  en: Encuentro,
  quedan: readonly Queda[],
  planillas: Planillas,
): Map<string, string> {
  const { db } = en;
  const rechazadas = new Map<string, string>();
  const suyas = [...en.suyas.values()].flatMap(suya => suya.operaciones.map(una => ({ una, suya })));
  const operaciones = agruparPor(suyas, ({ una }) => una);
  /** Las filas de esa tabla que se escribieron en la operación. */
  const deLaOperacion = (operacion: string, tabla: string): DatosSync[] =>
    (operaciones.get(operacion) ?? []).flatMap(({ suya: { tbl, mia } }) =>
      tbl === tabla ? [mia.data ?? {}] : [],
    );
  const juzgar = (cambio: CambioFila) => {
    const cual = claveFila(cambio);
    const suya = en.suyas.get(cual);
    const suyas = suya?.operaciones ?? [];
    const motivo = porQueNo(() => {
      verificarRol(db, cambio.tbl, [cambio]);
      const notas = suyas.flatMap(una => deLaOperacion(una, "registro"));
      const deCierre = suyas.some(una => deLaOperacion(una, "cierres").length > 0);
      return deCierre ? null : rechazoDeCierre(lectorDe(db), cambio, notas);
    });
    if (motivo === null) return;
    const entra = (una: string) => en.suyas.has(una) && !en.fuera.has(una);
    // Una fila que no cambió aquí solo sigue a un nombre que sí: vuelve el de antes.
    const citadas = Object.values(en.normal(cambio.tbl, cambio.id) ?? {}).flatMap(valor => {
      const cita = leerCita(valor);
      const citada = cita && claveFila({ tbl: cita.tabla, id: cita.id });
      return citada && entra(citada) ? citada : [];
    });
    for (const una of entra(cual) || citadas.length === 0 ? [cual] : citadas) rechazadas.set(una, motivo);
  };
  en.escritas.clear();
  try {
    db.deUnaVez(() => {
      const deCierres = ({ tbl, normal }: Queda) =>
        tbl !== "cierres" ? "otras" : normal ? "cierran" : "reabren";
      const grupos = agruparPor(quedan, deCierres);
      const { reabren = [], otras = [], cierran = [] } = Object.fromEntries(grupos);
      for (const queda of reabren) {
        const motivo = porQueNoReabre(en, queda, reabren);
        if (motivo) rechazadas.set(claveFila(queda), motivo);
      }
      const escritas = [...reabren, ...otras].map(queda => escribir(en, queda));
      const sumadas = planillas.sumar(quedan);
      for (const cambio of [...escritas, ...sumadas.map(queda => escribir(en, queda))]) juzgar(cambio);
      for (const queda of cierran.sort((a, b) => Number(a.normal!.per) - Number(b.normal!.per))) {
        const noCierra = porQueNoCierra(en, queda);
        const cambio = escribir(en, queda);
        const motivo = porQueNo(() => {
          verificarRol(db, "cierres", [cambio]);
          return noCierra;
        });
        if (motivo) rechazadas.set(claveFila(queda), motivo);
      }
      if (rechazadas.size > 0) throw new Vuelve();
      if (cierran.length > 0) comoSeCerro(en, cierran, quedan);
      encolar(en, [...quedan.filter(una => !sumadas.some(({ id }) => id === una.id)), ...sumadas]);
    });
  } catch (error) {
    if (!(error instanceof Vuelve)) throw error;
  }
  return rechazadas;
}

function porQueNo(juzgar: () => string | null): string | null {
  try {
    return juzgar();
  } catch (error) {
    return mensajeDe(error);
  }
}

function porQueNoReabre(en: Encuentro, { id }: Queda, reabren: readonly Queda[]): string | null {
  const per = Number(en.viva("cierres", id)?.per);
  const posterior = en.db.listado("cierres").some(cierre => Number(cierre.per) > per);
  const siguen = reabren.some(otro => Number(en.viva("cierres", otro.id)?.per) > per);
  const sinEse = posterior && !siguen ? "Otra persona cerró un período posterior: reabra primero ese." : null;
  return rechazoDeReapertura(conTramitesDeOtros(en), per) ?? sinEse;
}

/** El trámite que aquí se conocía ya se corrigió para reabrir: lo impide el que otro anotó después. */
function conTramitesDeOtros({ db, distintas, reafirmadas }: Encuentro): LectorObra {
  const deOtro = (cual: string) => distintas.has(cual) || reafirmadas.has(cual);
  return {
    ...lectorDe(db),
    listar: tbl => db.listado(tbl).filter(({ id }) => deOtro(claveFila({ tbl, id }))),
  };
}

/** Quien cierra tiene que haber visto todo lo que el cierre cuenta. */
function porQueNoCierra(en: Encuentro, { id, normal }: Queda): string | null {
  const { db, eran, suyas, repuestas, fuera } = en;
  const per = Number(normal!.per);
  const cierres = db.listado("cierres").filter(cierre => cierre.id !== id);
  if (cierres.some(cierre => Number(cierre.per) === per))
    return "Otra persona cerró ese período, y su cierre llegó antes a la nube.";
  const previo = cierres.find(cierre => Number(cierre.per) === per - 1);
  if (per > 1 && !previo) return "El período anterior quedó abierto: ciérrelo primero.";
  // Cuenta lo que ese otro dejó, que aquí no era.
  const anterior = previo && eran.get(claveFila({ tbl: "cierres", id: previo.id }));
  if (anterior === null || anterior?.deleted)
    return "Otra persona cerró el período anterior: ciérrelo otra vez.";
  // El que el servidor olvidó ya valía, con lo que tenía.
  if (suyas.get(claveFila({ tbl: "cierres", id }))?.clase === "entera")
    return [...repuestas].some(una => fuera.has(una)) ? MOTIVO_CIERRE : null;
  const otra = [...eran].some(([cual, era]) => {
    const [tbl] = filaDe(cual);
    if (!alimentaElCierre(tbl) || esDelCierre(tbl)) return false;
    const es = en.es(cual);
    return es ? !sonIguales(era, es, "ord") : era && !era.deleted;
  });
  return otra ? MOTIVO_CIERRE : null;
}

/** Cada mes que se cerró aquí conserva lo que aquí había, aunque otros ya lo hubieran cambiado. */
function comoSeCerro(en: Encuentro, cierran: readonly Queda[], quedan: readonly Queda[]): void {
  const { db } = en;
  const guardar = db.historia.reponer(en.historia, new Set(cierran.map(({ id }) => id)));
  if (!guardar) return;
  for (const cual of new Set([...en.eran.keys(), ...quedan.map(claveFila)])) {
    const [tbl, id] = filaDe(cual);
    const [era, es] = [en.era(cual), en.es(cual)];
    if (es ? !sonIguales(era, es) : era && !era.deleted)
      guardar(tbl, id, era?.deleted ? null : (era?.data ?? null));
  }
}

function escribir({ db, suyas, escritas }: Encuentro, { tbl, id, normal }: Queda): CambioFila {
  const cual = claveFila({ tbl, id });
  const [guardada, suya] = [db.obtenerDb(tbl, id), suyas.get(cual)];
  const antes = guardada && !guardada.deleted ? (guardada as FilaObra) : null;
  const datos = jsonAFila(normal ?? suya?.mia.data ?? {});
  const bytes = suya?.mia.data?.bytes ? { bytes: jsonAFila(suya.mia.data).bytes } : {};
  // Con algo de otro ya no es la versión que alguien escribió.
  const intacta = suya && (!normal || cambiadas(suya.mia.data, normal).length === 0);
  const hlc = intacta ? suya.mia.hlc : db.reloj.tick(guardada?.hlc);
  const despues = db.upsertRaw(tbl, { ...guardada, ...datos, ...bytes, id }, hlc, normal === null);
  escritas.set(cual, { tbl, id, hlc, deleted: normal ? 0 : 1, data: filaAJson(despues) });
  return { tbl, id, antes, despues: normal && despues };
}

// ——— Lo que sube ———

function encolar(en: Encuentro, quedan: readonly Queda[]): void {
  const { db } = en;
  db.vaciarOutbox();
  const orden = new Map(ORDEN_SUBIDA.map((tabla, i) => [tabla, i]));
  for (const { tbl, id } of [...quedan].sort((a, b) => orden.get(a.tbl)! - orden.get(b.tbl)!)) {
    const cual = claveFila({ tbl, id });
    const [base, queda] = [en.enNube(tbl, id), en.escritas.get(cual)!];
    const { operaciones = [], mia = base, clase = "cambio" } = en.suyas.get(cual) ?? {};
    db.guardarSellos(tbl, id, mia ? sellosDe(queda, mia, base) : undefined);
    const suya = clase === "nueva" && base ? "cambio" : clase;
    db.encolar({ tbl, id, clase: suya, base, operaciones }, queda.hlc);
  }
  db.version++;
}

/** Cada columna, con el sello de la versión de que viene. */
function sellosDe(queda: FilaNube, mia: FilaNube, enNube: FilaNube | null): Sellos {
  if (!enNube || enNube.deleted) return mia.sellos ?? { "*": mia.hlc };
  const { "*": _, ...columnas } = { ...enNube.sellos, ...mia.sellos };
  // De las respuestas que viajan juntas en una columna, cada una tiene el suyo.
  const [hay, suya, final] = [enNube, mia, queda].map(({ tbl, data }) => abrir(tbl, data)) as DatosSync[];
  const distintas = new Set([...Object.keys(columnas), ...cambiadas(hay!, final!)]);
  const suyos = [...distintas].map(columna => {
    const esta = (fila: FilaNube) => mismoValor((fila === mia ? suya : hay)![columna], final![columna]);
    const [aqui, alla] = [selloDe(mia, columna), selloDe(enNube, columna)];
    // La suma de lo que midieron los dos no la escribió ninguno.
    if (!esta(mia) && !esta(enNube)) return [columna, queda.hlc];
    if (!esta(mia)) return [columna, alla];
    // Lo que aquí se vio de una vez reemplaza lo de otro, también donde ya estaba así.
    if (!esta(enNube) && aqui <= alla) return [columna, mia.hlc];
    return [columna, [aqui, alla].sort()[1]!];
  });
  return { "*": selloDe(enNube, "*"), ...Object.fromEntries(suyos) };
}
