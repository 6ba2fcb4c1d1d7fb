// Los costos que ya están en Operación y campo: el material que sale del almacén y lo pagado a subcontratistas.
import { createHash } from "node:crypto";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { periodoDelCosto, REF_ALMACEN, REF_SUBCONTRATO } from "@marevia/shared/cierres/costos";
import { periodosEnCerrado } from "@marevia/shared/cierres/politica";
import { type DocumentoGestion, type MovimientoAlmacen, porId } from "@marevia/shared/gestion/modelo";
import { revertidos } from "@marevia/shared/gestion/modelo-almacen";
import type { RegistroG } from "@marevia/shared/gestion/modelo-tablas";
import { f2, MESES } from "@marevia/shared/texto/formato-num";
import { lectorDe } from "../../db/edicion/permisos";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe, texto } from "../filas";
import { listaCorta } from "../item-control";
import { hecho, type Pedido, porConfirmar, type RespuestaConfirmable } from "../operaciones";

type Costo = Readonly<Fila<"costos">>;
/**
 * Subcontract rows arrive with their id, because it tells whose they are; warehouse rows get
 * theirs just before saving. The posterior mark is added in traerCostos, once the closed periods
 * are known.
 */
type CostoNuevo = Pick<Fila<"costos">, "ref" | "fecha" | "tipo" | "importe" | "doc" | "par"> & {
  id?: string;
  importe: number;
  posterior?: "Sí";
};

/**
 * An activity that is not found, or one with an empty partida, gives null.
 */
const partidaDe = ({ actividades }: DocumentoGestion, actividad: string): string | null =>
  porId(actividades).get(actividad)?.partida || null;

// ——— Almacén ———

const refAlmacen = ({ id }: Pick<MovimientoAlmacen, "id">): string => `${REF_ALMACEN}${id}`.slice(0, 24);
/**
 * Accepts undefined so that the result of a lookup by referencia can be passed straight in: a
 * return that points to nothing is then dropped instead of failing.
 */
const esSalida = (movimiento: MovimientoAlmacen | undefined): movimiento is MovimientoAlmacen =>
  movimiento?.tipo === "Salida" || movimiento?.tipo === "Merma";

/**
 * Turns movements into cost rows, leaving out those whose ref is already in traidos. That ref,
 * built from the movement's id and cut to 24 characters, is the sole key against repeats, so a
 * change in how it is built would bring everything again.
 */
function costosAlmacen(g: DocumentoGestion, traidos: ReadonlySet<string>): CostoNuevo[] {
  const { movimientos, materiales } = g;
  const anulados = revertidos(movimientos);
  const movimientoDe = porId(movimientos);
  return movimientos.flatMap(movimiento => {
    const { tipo, fecha, valor, documento, referencia } = movimiento;
    const ref = refAlmacen(movimiento);
    // Lo que vuelve al almacén descuenta la salida que corrige.
    const vuelve = tipo === "Devolución" || tipo === "Reversión";
    // For a return or reversal this is the movement it corrects, otherwise the movement itself.
    // Material and activity are then read from it, so the discount falls on the same partida as
    // the original cost.
    const salida = vuelve ? movimientoDe.get(referencia) : movimiento;
    if (!esSalida(salida) || traidos.has(ref)) return [];
    // Una salida revertida antes de traerla nunca costó.
    if (tipo === "Reversión" ? !traidos.has(refAlmacen(salida)) : anulados.has(movimiento.id)) return [];
    // The sign of valor is dropped here and set again from the kind of movement: a Devolución with
    // valor 4000 gives 40 and is written as -40.
    const importe = r2(Math.abs(valor) / 100);
    const material = porId(materiales).get(salida.material);
    const nombre = material ? ` · ${material.codigo} ${material.nombre}` : "";
    return {
      ref,
      fecha,
      tipo: "Material",
      importe: vuelve ? -importe : importe,
      doc: `${`${tipo} de almacén ${documento}`.trim()}${nombre}`.trimEnd(),
      par: partidaDe(g, salida.actividad),
    };
  });
}

// ——— Subcontratos ———

const LARGO_BASE = 20;

/** La referencia de cada subcontrato. Dos códigos largos pueden empezar igual: el segundo lleva una huella. */
function basesSubcontratos(subcontratos: readonly RegistroG<"subcontratos">[]): ReadonlyMap<string, string> {
  const bases = new Map<string, string>();
  const usadas = new Set<string>();
  for (const { id, codigo } of subcontratos) {
    // Without a code the id takes its place. With the prefix SUBC-, CONTRATO-2026-001 is cut to
    // SUBC-CONTRATO-2026-0, and CONTRATO-2026-002 would give the same.
    let base = `${REF_SUBCONTRATO}${texto(codigo) || id}`.slice(0, LARGO_BASE);
    if (usadas.has(base)) {
      // The fingerprint comes from the id, so it stays the same from one call to the next. Eight
      // characters of code, a hyphen and six hexadecimal digits after SUBC- add up to 20 again.
      // Which subcontract keeps the plain form depends on the order of the list.
      const huella = createHash("sha256").update(id).digest("hex").slice(0, 6);
      base = `${REF_SUBCONTRATO}${(texto(codigo) || id).slice(0, 8)}-${huella}`;
    }
    usadas.add(base);
    bases.set(id, base);
  }
  return bases;
}

const suma = (costos: readonly Costo[]): number =>
  r2(costos.reduce((total, { importe }) => total + (importe ?? 0), 0));

/**
 * Besides being the text shown, this is the key by which old rows are matched to their
 * subcontract, so changing its wording would stop them from being recognised.
 */
const docSubcontrato = ({ proveedor, documento }: RegistroG<"subcontratos">): string =>
  `Pago a ${texto(proveedor) || "subcontratista"} ${texto(documento)}`.trim();

/**
 * Compares the total paid to each subcontract with the sum of the rows already brought for it, and
 * writes one row for the difference. Nothing is kept about single payments; the costs themselves
 * are the record of what was brought.
 */
function costosSubcontratos(g: DocumentoGestion, hoy: string, costos: readonly Costo[]): CostoNuevo[] {
  const refs = new Set(costos.map(({ ref }) => texto(ref)));
  const ids = new Set(costos.map(({ id }) => id));
  const bases = basesSubcontratos(g.subcontratos);
  // Takes the first number not in use, starting at 1. It serves both id and ref, whose numbers can
  // differ: after a change of code the id may be at 2 while the ref starts again at 1.
  const libre = (base: string, usadas: ReadonlySet<string>): string => {
    let n = 1;
    while (usadas.has(`${base}-${n}`)) n++;
    return `${base}-${n}`;
  };
  // Solo con un número detrás: "SUBC-EST-2-1" es de EST-2, no de EST.
  const es = (base: string, ref: string) =>
    ref.startsWith(`${base}-`) && /^\d+$/.test(ref.slice(base.length + 1));
  // El id del costo dice de qué subcontrato es, aunque cambie de código. Los primeros no lo decían: se les reconoce
  // por su código y, si cambió, por su documento.
  const antiguos = costos.filter(
    ({ id, ref }) => texto(ref).startsWith(REF_SUBCONTRATO) && !id.startsWith(REF_SUBCONTRATO),
  );
  // Old rows whose ref fits none of the current codes; only these are looked up by document, so a
  // row recognised by its code is not counted a second time.
  const sueltos = antiguos.filter(({ ref }) => ![...bases.values()].some(base => es(base, texto(ref))));
  const docs = agruparPor(g.subcontratos, docSubcontrato);
  return g.subcontratos.flatMap(subcontrato => {
    const { id, pagado, actividad } = subcontrato;
    const base = bases.get(id)!;
    const doc = docSubcontrato(subcontrato);
    const suyo = REF_SUBCONTRATO + id;
    // The two sums cannot overlap: the first needs an id that begins with the subcontract prefix,
    // and antiguos leaves those out.
    const propio =
      suma(costos.filter(costo => es(suyo, costo.id))) +
      suma(antiguos.filter(({ ref }) => es(base, texto(ref))));
    // If two subcontracts share the same text there is no telling whose the old row is, and
    // neither takes it.
    const anterior =
      docs.get(doc)!.length === 1 ? suma(sueltos.filter(costo => texto(costo.doc) === doc)) : 0;
    // Si es más de lo que se le pagó, era de otro del mismo proveedor que ya no está.
    const traido = propio + (propio + anterior > (pagado ?? 0) ? 0 : anterior);
    // Negative when the paid total went down: 4000 paid with 5000 brought gives -1000. Below half
    // a cent there is nothing to write.
    const importe = r2((pagado ?? 0) - traido);
    if (Math.abs(importe) < 0.005) return [];
    return {
      id: libre(suyo, ids),
      ref: libre(base, refs),
      fecha: hoy,
      tipo: "Subcontrato",
      importe,
      doc,
      par: partidaDe(g, actividad),
    };
  });
}

// ——— Traerlos ———

/** Los que la obra todavía no tiene. */
function costosDesdeGestion(sesion: ObraSesion, g: DocumentoGestion, hoy: string): CostoNuevo[] {
  // Both halves are compared with this same list, read before anything is written.
  const costos = sesion.db.listado("costos");
  return [
    ...costosAlmacen(g, new Set(costos.map(({ ref }) => texto(ref)))),
    ...costosSubcontratos(g, hoy, costos),
  ];
}

const A_LA_VISTA = 4;

/**
 * Gives year and month, as in 2026-05, which can be compared and sorted as plain text.
 */
const mesDe = ({ fecha }: { readonly fecha: string | null }): string => texto(fecha).slice(0, 7);
/**
 * Sorts before turning months into names, so they come out by date and not by alphabet; 2026-05
 * reads position 4 of MESES.
 */
const nombrar = (fechados: readonly { readonly fecha: string | null }[]): string =>
  [...new Set(fechados.map(mesDe))]
    .sort()
    .map(mes => MESES[Number(mes.slice(5)) - 1])
    .join(" y ");

/**
 * Invoices and warehouse rows share the type Material, so the prefix of the ref is what tells them
 * apart.
 */
const vieneDelAlmacen = ({ ref }: Costo): boolean => texto(ref).startsWith(REF_ALMACEN);
/** Los de sus facturas. */
const materialesEscritos = ({ db }: ObraSesion): readonly Costo[] =>
  db.listado("costos").filter(costo => costo.tipo === "Material" && !vieneDelAlmacen(costo));

/**
 * Las salidas de los meses que cerraron con sus materiales escritos, antes de traer nada del almacén: contarían dos
 * veces, y de un mes cerrado ya no se borran.
 */
function yaContadas(
  sesion: ObraSesion,
  { movimientos }: DocumentoGestion,
  cerrado: (fecha: string) => boolean,
): readonly MovimientoAlmacen[] {
  const traidos = sesion.db.listado("costos").filter(vieneDelAlmacen);
  const refs = new Set(traidos.map(({ ref }) => ref));
  // Quien los traía mes a mes solo olvidó estos.
  const [desde = "9999"] = traidos.flatMap(costo => (costo.posterior ? [] : mesDe(costo))).sort();
  // A month is covered if it has invoices and lies before desde, the first month with a warehouse
  // row not marked posterior. With no such row desde is 9999 and May passes; with one from April,
  // 2026-05 is not below 2026-04 and its movements are brought.
  const meses = new Set(materialesEscritos(sesion).map(mesDe));
  const contada = (m: MovimientoAlmacen) => meses.has(mesDe(m)) && mesDe(m) < desde;
  return movimientos.filter(m => esSalida(m) && cerrado(m.fecha) && contada(m) && !refs.has(refAlmacen(m)));
}

/**
 * Returns and reversals that refer to an excluded movement go with it. The result is a new
 * document; the one received is not changed.
 */
function sinEllas(g: DocumentoGestion, fuera: readonly MovimientoAlmacen[]): DocumentoGestion {
  const ids = new Set(fuera.map(({ id }) => id));
  return {
    ...g,
    movimientos: g.movimientos.filter(({ id, referencia }) => !ids.has(id) && !ids.has(referencia)),
  };
}

/** Los materiales que esos meses ya tienen en Costos: serían los mismos que salieron del almacén. */
function materialesYaEscritos(sesion: ObraSesion, nuevos: readonly CostoNuevo[]): string {
  // Looks only at months that are about to receive warehouse material, so invoices from other
  // months do not raise the warning.
  const meses = new Set(nuevos.filter(({ tipo }) => tipo === "Material").map(mesDe));
  const previos = materialesEscritos(sesion).filter(costo => meses.has(mesDe(costo)));
  if (previos.length === 0) return "";
  const total = f2(r2(previos.reduce((suma, { importe }) => suma + (importe ?? 0), 0)));
  const cuales = listaCorta(
    previos,
    ({ doc, ref, importe }) => `«${texto(doc) || texto(ref) || "sin documento"}» ${f2(importe)}`,
    A_LA_VISTA,
  );
  return ` Atención: en ${nombrar(previos)} ya hay materiales escritos por ${total}: ${cuales}. Si son los mismos que salieron del almacén, se contarían dos veces: bórrelos de Costos o no agregue estos.`;
}

/**
 * Sets aside what closed months already counted, works out what is lacking, and then asks or
 * writes. The whole calculation is repeated on the confirmed call, so what is written follows the
 * data at that moment and not the earlier question.
 */
export function traerCostos(
  sesion: ObraSesion,
  g: DocumentoGestion,
  hoy: string,
  { confirmado }: Pedido,
): RespuestaConfirmable {
  const inicio = proyectoDe(sesion)?.inicio;
  const cerrados = periodosEnCerrado(lectorDe(sesion.db));
  // Closure is judged by the period of the cost's date, counted from the start of the work: with a
  // start on 2026-03-01, 2026-05-02 falls in period 3.
  const cerrado = (fecha: string | null) => cerrados.has(periodoDelCosto(inicio, fecha) ?? 0);
  const fuera = yaContadas(sesion, g, cerrado);
  const deFuera =
    fuera.length > 0
      ? ` No se agregan las salidas de almacén de ${nombrar(fuera)}: sus materiales ya se escribieron en Costos antes de cerrar.`
      : "";
  // A row in a closed period keeps its own date and is told apart by the mark alone.
  const nuevos = costosDesdeGestion(sesion, sinEllas(g, fuera), hoy).map(costo =>
    cerrado(costo.fecha) ? { ...costo, posterior: "Sí" as const } : costo,
  );
  // Comes before the question, so with nothing to add there is no confirmation to ask for.
  if (nuevos.length === 0)
    return hecho(
      deFuera
        ? `No hay costos nuevos en Operación y campo.${deFuera}`
        : "Costos ya tiene todas las salidas de almacén y los pagos a subcontratistas de Operación y campo.",
    );
  if (confirmado !== true) {
    const total = f2(r2(nuevos.reduce((suma, { importe }) => suma + importe, 0)));
    const ajustes = nuevos.filter(({ posterior }) => posterior).length;
    const nota =
      ajustes > 0 ? `; ${ajustes} caen en períodos cerrados y van como ajuste posterior al cierre` : "";
    return porConfirmar(
      `Se agregan ${nuevos.length} costos de Operación y campo por ${total} sin IGV (salidas valorizadas de almacén y pagos a subcontratistas)${nota}. No se duplican los ya traídos.${deFuera}${materialesYaEscritos(sesion, nuevos)}`,
    );
  }
  // Subcontract rows must keep the id they bring: a common id would lose the link to the
  // subcontract, and the next call would have to go by code or document.
  const filas = nuevos.flatMap(costo =>
    costo.id ? costo : conIdComun(sesion, "costos", [costo], ({ ref }) => ref),
  );
  sesion.guardarFilas("costos", filas, "Costos: traídos de Operación y campo");
  return hecho(`${nuevos.length} costos agregados.`);
}
