// Los documentos de modificación aprobados cuyas partidas ya se valorizaron.
import { clave, numero, texto, vacio } from "../base/leer";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
import { fueUsado } from "./bases";
import { cantidadVigente, partidasCerradas, TOLERANCIA_CANTIDAD } from "./cantidades";
import { camposCambiados, conCambios, difieren, difierenNum } from "./comparar";
import { partidasConCierre, ROTULOS } from "./partidas";
import { CIERRES_CONSERVADOS, periodosEnCerrado, rechazoPeriodo, ultimoDe } from "./politica";

interface EstadoDocumento {
  partidas: Set<string>;
  filas: { tabla: string; fila: FilaObra }[];
  /** Algún cierre ya contenía filas suyas aprobadas; se averigua al preguntarlo. */
  entro?: boolean;
  /** El que resulta de sus filas. */
  derivado: string;
  /** El de su fila en `modif_docs` o, sin él, el derivado. */
  estado: string;
  /** Sus gastos generales propios, que se reparten entre todo lo que aprobó. */
  gastos: number;
}

const aprobada = (fila: FilaObra | null): boolean => texto(fila?.estado) === "Aprobado";

const deLosCierres = (lector: LectorObra) =>
  partidasCerradas(lector.listar("cierre_detalle"), lector.listar("cierres"));

/** Lo que se aprobó después del último cierre no estaba en él, aunque su partida ya tuviera avance. */
function entroEnUnCierre(lector: LectorObra, tabla: string, fila: FilaObra): boolean {
  const usada = fueUsado(lector, tabla, fila.id);
  if (usada !== null) return usada;
  // Un cierre que no guardó lo que usó lo dice con sus cantidades: sin la fila suman lo que él tenía.
  const cerradas = deLosCierres(lector);
  if (!cerradas.size) return true;
  if (tabla === "contrato") return cerradas.has(clave(fila.cod));
  const partida = clave(fila.par);
  const vigente = cerradas.get(partida)?.vigente;
  if (typeof vigente !== "number" || [fila.tipo, fila.cant, fila.fecha].some(vacio)) return false;
  const otras = lector.listar("modificaciones").filter(m => m.id !== fila.id);
  const sinElla = cantidadVigente(lector.listar("contrato"), otras, partida);
  return Math.abs(vigente - sinElla) > TOLERANCIA_CANTIDAD;
}

/** Los documentos como estaban antes de los cambios, por su clave. */
function documentosAntes(
  lector: LectorObra,
  tabla: string,
  cambios: readonly CambioFila[],
): Map<string, EstadoDocumento> {
  const antes = (t: string) => {
    const filas = lector.listar(t);
    return t === tabla ? conCambios(filas, cambios, "antes") : filas;
  };
  const documentos = new Map<string, EstadoDocumento>();
  const sumar = (de: string, fila: FilaObra, partida: unknown) => {
    const doc = clave(fila.doc);
    if (!doc) return;
    let d = documentos.get(doc);
    if (!d)
      documentos.set(doc, (d = { partidas: new Set(), filas: [], derivado: "", estado: "", gastos: 0 }));
    d.partidas.add(clave(partida));
    d.filas.push({ tabla: de, fila });
  };
  for (const f of antes("contrato")) if (texto(f.origen) === "Adicional") sumar("contrato", f, f.cod);
  for (const f of antes("modificaciones")) sumar("modificaciones", f, f.par);
  for (const d of documentos.values())
    d.estado = d.derivado = d.filas.every(f => aprobada(f.fila)) ? "Aprobado" : "Borrador";
  for (const f of antes("modif_docs")) {
    const d = documentos.get(clave(f.cod));
    if (!d) continue;
    d.gastos = numero(f.gg_monto) ?? 0;
    if (!vacio(f.estado)) d.estado = texto(f.estado);
  }
  return documentos;
}

const LIBRES: Readonly<Record<string, ReadonlySet<string>>> = {
  contrato: new Set(["tipo_precio", "acta", "ord"]),
  modificaciones: new Set(["motivo", "motivo_tipo", "ord"]),
};

export function reglasDocumentosAprobados(
  lector: LectorObra,
  tabla: string,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (permisos.para(tabla)) return;
  if (tabla === "modif_docs") reglaDocumentos(lector, cambios);
  else if (tabla === "contrato" || tabla === "modificaciones") reglaFilas(lector, tabla, cambios);
}

/** Un cierre contenía lo aprobado por el documento, y alguna de sus partidas ya se valorizó. */
function seValorizo(
  lector: LectorObra,
  documento: EstadoDocumento,
  valorizadas: ReadonlySet<string>,
): boolean {
  if (![...documento.partidas].some(par => valorizadas.has(par))) return false;
  documento.entro ??= documento.filas.some(({ tabla, fila }) => entroEnUnCierre(lector, tabla, fila));
  return documento.entro;
}

/** De dos con el mismo código, uno toma otro: el que el último cierre no tenía. */
function puedeCederSuCodigo(lector: LectorObra, id: string, codigo: string): boolean {
  if (!lector.listar("modif_docs").some(otro => otro.id !== id && clave(otro.cod) === codigo)) return false;
  const ultimo = ultimoDe(periodosEnCerrado(lector));
  return !lector.alCerrar?.("modif_docs", ultimo).some(guardado => guardado.id === id);
}

function reglaDocumentos(lector: LectorObra, cambios: readonly CambioFila[]): void {
  const valorizadas = partidasConCierre(lector);
  const documentos = documentosAntes(lector, "modif_docs", cambios);
  for (const { id, antes, despues } of cambios) {
    const anula = texto(despues?.estado) === "Anulado" && vacio(despues?.motivo_anula);
    if (anula && (difieren(antes?.estado, despues?.estado) || !vacio(antes?.motivo_anula)))
      throw rechazoPeriodo(
        "Para anular un documento de modificación, registre el motivo de la anulación.",
        "motivo_anula",
      );
    const doc = texto((antes ?? despues)?.cod);
    const documento = documentos.get(clave(doc));
    if (!documento) continue;
    const renombra = antes && despues && clave(antes.cod) !== clave(despues.cod);
    if (renombra && documento.estado === "Aprobado" && !puedeCederSuCodigo(lector, id, clave(doc)))
      throw rechazoPeriodo(
        `El documento ${doc} está aprobado y sus filas de Contrato y Modificaciones lo citan por su código: no se renombra. Si el código está mal, anúlelo con su motivo y registre el documento con el código correcto.`,
      );
    if (!seValorizo(lector, documento, valorizadas)) continue;
    // Anulado, lo que falta ejecutar de sus filas todavía lleva su GG.
    const rige = documento.estado === "Aprobado" || documento.estado === "Anulado";
    if (rige && despues && difierenNum(antes?.gg_monto, despues.gg_monto))
      throw rechazoPeriodo(
        `El documento ${doc} está ${documento.estado.toLowerCase()} y sus partidas se valorizaron en períodos cerrados con su GG propio: no cambia. Si una adenda, resolución o laudo lo rectifica, use «Cambios contractuales…» en Proyecto. ${CIERRES_CONSERVADOS}`,
      );
    const queda = texto(despues?.estado) || documento.derivado;
    if (documento.estado === "Aprobado" && queda !== "Aprobado" && queda !== "Anulado")
      throw rechazoPeriodo(
        `El documento ${doc} está aprobado y sus partidas se valorizaron en períodos cerrados: solo se anula (estado «Anulado», con el motivo de la anulación). ${CIERRES_CONSERVADOS}`,
      );
    if (documento.estado === "Anulado" && queda !== "Anulado")
      throw rechazoPeriodo(
        `El documento ${doc} está anulado y sus partidas se valorizaron en períodos cerrados: su anulación queda (está en el Registro).`,
      );
  }
}

function reglaFilas(lector: LectorObra, tabla: string, cambios: readonly CambioFila[]): void {
  const deDocumento = (f: FilaObra | null): f is FilaObra =>
    !!f && !vacio(f.doc) && (tabla === "modificaciones" || texto(f.origen) === "Adicional");
  const suyos = cambios.filter(c => deDocumento(c.antes) || deDocumento(c.despues));
  const valorizadas = suyos.length ? partidasConCierre(lector) : undefined;
  if (!valorizadas?.size) return;
  const documentos = documentosAntes(lector, tabla, cambios);
  /** Anulado, lo ejecutado no se queda con el GG de lo que se quita: eso lo reparte un deductivo. */
  const protegido = (fila: FilaObra): boolean => {
    const documento = documentos.get(clave(fila.doc));
    const rige =
      documento?.estado === "Aprobado" || (documento?.estado === "Anulado" && documento.gastos > 0);
    return rige && seValorizo(lector, documento, valorizadas);
  };
  const anulado = (fila: FilaObra | null) => documentos.get(clave(fila?.doc))?.estado === "Anulado";
  const valorizado = (fila: FilaObra): string =>
    anulado(fila)
      ? `El documento ${texto(fila.doc)} está anulado y sus partidas se valorizaron en períodos cerrados con su GG propio`
      : `El documento ${texto(fila.doc)} está aprobado y sus partidas se valorizaron en períodos cerrados`;
  for (const cambio of suyos) {
    const { antes, despues } = cambio;
    if (deDocumento(antes) && protegido(antes) && entroEnUnCierre(lector, tabla, antes)) {
      const campos = camposCambiados(cambio, LIBRES[tabla]).filter(
        campo => tabla !== "contrato" || !ROTULOS.has(campo) || vacio(despues?.[campo]),
      );
      if (!despues || campos.length)
        throw rechazoPeriodo(
          `${valorizado(antes)}: sus filas no cambian de partida, tipo, cantidad, precio ni estado, ni se borran. ${
            anulado(antes)
              ? "Para quitar lo que no se ejecutó, registre un deductivo en Modificaciones."
              : "Para corregirlo, registre otro documento (deductivo o modificación) o anúlelo con su motivo en Documentos de modificación."
          }`,
        );
    } else if (deDocumento(despues) && aprobada(despues) && protegido(despues))
      throw rechazoPeriodo(
        `${valorizado(despues)}: no se le agregan filas aprobadas. Registre las nuevas con otro documento.`,
      );
    if (tabla === "modificaciones" && anulado(antes)) reglaCantidadAnulada(lector, cambios, cambio);
  }
  if (tabla === "modificaciones") reglaCantidadValorizada(lector, suyos);
}

/** Lo que aprobó un documento ya anulado no crece: se reduce, o vuelve a lo que tenía el último cierre. */
function reglaCantidadAnulada(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  { antes, despues }: CambioFila,
): void {
  const partida = clave(despues?.par);
  const cerrada = deLosCierres(lector).get(partida)?.vigente;
  if (!aprobada(antes) || !aprobada(despues) || typeof cerrada !== "number") return;
  const [previa, queda] = (["antes", "despues"] as const).map(lado =>
    cantidadVigente(
      lector.listar("contrato"),
      conCambios(lector.listar("modificaciones"), cambios, lado),
      partida,
    ),
  );
  if (queda! <= Math.max(previa!, cerrada) + TOLERANCIA_CANTIDAD) return;
  throw rechazoPeriodo(
    `El documento ${texto(antes?.doc)} está anulado: lo que aprobó para la partida ${texto(despues?.par)} ya no aumenta. Registre la cantidad nueva con otro documento.`,
  );
}

/** También lo que aprobó un documento ya anulado: sin ello, el contrato tendría menos de lo que se valorizó. */
function reglaCantidadValorizada(lector: LectorObra, cambios: readonly CambioFila[]): void {
  const [antes, despues] = (["antes", "despues"] as const).map(lado =>
    conCambios(lector.listar("modificaciones"), cambios, lado),
  );
  const contrato = lector.listar("contrato");
  for (const fila of cambios.map(c => c.antes)) {
    const partida = clave(fila?.par);
    const valorizada = deLosCierres(lector).get(partida)?.valorizada ?? 0;
    if (!fila || !aprobada(fila) || !valorizada) continue;
    const queda = cantidadVigente(contrato, despues!, partida);
    const alcanza = queda >= valorizada - TOLERANCIA_CANTIDAD;
    if (alcanza || queda >= cantidadVigente(contrato, antes!, partida)) continue;
    throw rechazoPeriodo(
      `La partida ${texto(fila.par)} se valorizó en períodos cerrados con lo que aprobó ${texto(fila.doc)}: sin esta fila, el contrato tendría menos de lo valorizado. Para quitar lo que no se ejecutó, registre un deductivo en Modificaciones.`,
    );
  }
}
