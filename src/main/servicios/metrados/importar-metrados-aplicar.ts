// Las partidas elegidas de una fuente, como la edición que las lleva a la obra.
import { randomUUID } from "node:crypto";
import { clave, numero, texto, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { TABLES } from "@marevia/shared/catalogo";
import { compararItem } from "@marevia/shared/metrados/agrupar";
import {
  type FilaImportada,
  type PartidaImportada,
  type TituloImportado,
  vecesDe,
} from "@marevia/shared/metrados/metrados-importar";
import { normalizarDesc } from "@marevia/shared/metrados/metrados-importar-destinos";
import { unaVez } from "@marevia/shared/metrados/metrados-importar-recalculo";
import {
  dimsLlenas,
  type FilaMetrado,
  type FilaPartida,
  formaPartida,
} from "@marevia/shared/metrados/metrados-planilla";
import type { ObraSesion } from "../../db/sesion";
import { deCodigo } from "../filas";
import type { Pedido } from "../operaciones";
import { reunirAcero } from "./importar-metrados-acero";
import {
  type Destino,
  EdicionImportada,
  type ImportacionArmada,
  recortar,
} from "./importar-metrados-edicion";
import type { FuenteObra, FuentePlanilla } from "./importar-metrados-leer";
import {
  adaptarFuente,
  clasificarElegida,
  metradoEnFuente,
  partidasConCodigo,
  planillaElegida,
  revisarObra,
} from "./importar-metrados-revisar";

/**
 * Longer than the 200 that recortar applies by default, to leave room for the note added to a
 * description.
 */
const MAX_ELEMENTO = 250;

// ——— Una planilla ———

export function armarPlanilla(sesion: ObraSesion, fuente: FuentePlanilla, datos: Pedido): ImportacionArmada {
  const { nombre } = fuente;
  const edicion = new EdicionImportada(sesion, nombre, datos);
  // The edition has to exist by now: its constructor resolves the subpresupuesto against which the
  // rows are classified.
  const { titulos, partidas } = clasificarElegida(planillaElegida(fuente, datos), sesion, edicion.sp);
  const porClave = new Map(titulos.map(titulo => [titulo.clave, titulo]));
  /** Las medidas que no dan su parcial, por decisión del usuario, se dejan. */
  const comoDirecta = ({ directa, cuadra }: FilaImportada) =>
    directa || (datos.noCuadran === "parcial" && cuadra === false);
  // Keeps the row number of the source, so a written row can be traced back to the sheet.
  const sustento = (fila: number) => recortar(`Importado: ${nombre}, fila ${fila}`);

  for (const partida of partidas) {
    if (partida.filas.length === 0) continue;
    // Rows that enter as a direct quantity do not count. If they are all direct, the partida can
    // go to one whose planilla has another shape, because the shape check in EdicionImportada
    // applies just to measurements.
    const conMedidas = partida.filas.some(fila => !comoDirecta(fila));
    const deFuente = {
      ...partida,
      conMedidas,
      plantilla: partida.forma === "secc" ? "Secciones" : null,
      titulos: cadenaDe(partida.titulo, porClave),
    };
    const destino = edicion.destino(deFuente, partida.destino);
    // Null means the user chose not to import it, and nothing of it has been written yet.
    if (!destino) continue;
    const par = destino.cod;
    // Remembers the id of the group written for each subtitle, so its rows share one group instead
    // of repeating it.
    const grupos = new Map<string | null, string>();
    // Writes the group when its first row needs it, which places it before that row. A row without
    // a known subtitle goes to the destination's separator group, or to none.
    const grupoDe = (claveGrupo: string | null): string | null => {
      const grupo = partida.subtitulos.find(({ clave }) => clave === claveGrupo);
      if (!grupo) return destino.grupo();
      const hecho =
        grupos.get(claveGrupo) ??
        edicion.escribir({
          ...{ par, tipo: "Grupo", elem: recortar(grupo.desc), sust: sustento(grupo.fila) },
          veces: grupo.veces === 1 ? null : grupo.veces,
        });
      grupos.set(claveGrupo, hecho);
      return hecho;
    };
    for (const fila of partida.filas) {
      // This goes before grupoDe is called, so a subtitle whose rows are all conserved does not
      // leave an empty group behind.
      if (destino.conservaBarras(fila)) continue;
      const nota = fila.nota ? ` [${fila.nota}]` : "";
      // The sign travels in oper: a discount is written as Resta and medidasDe takes absolute
      // values, so it is not subtracted twice.
      edicion.escribir({
        par,
        tipo: "Fila",
        grupo: grupoDe(fila.grupo),
        elem: recortar(fila.desc + nota, MAX_ELEMENTO).trim() || null,
        oper: fila.descuento ? "Resta" : null,
        sust: sustento(fila.fila),
        ...(comoDirecta(fila) ? { cdir: directaDe(fila, partida) } : medidasDe(fila)),
      });
    }
  }
  return edicion.terminar();
}

/** El parcial de la planilla ya cuenta las veces del grupo, que aquí lo multiplican. */
const directaDe = (fila: FilaImportada, { subtitulos }: PartidaImportada): number =>
  fila.cdir ?? unaVez(Math.abs(fila.parcialExcel ?? 0), vecesDe(fila, subtitulos));

/** Una fila con error entra sin medidas: con sus veces, para que la planilla la observe y no sea una nota. */
const medidasDe = ({ n, error, largo, ancho, alto, factor }: FilaImportada) => ({
  veces: n === null ? (error === null ? null : 1) : Math.abs(n),
  largo,
  ancho,
  alto,
  factor: factor === null ? null : Math.abs(factor),
});

/**
 * Climbs from the nearest title through padre and puts each one in front, so C inside B inside A
 * gives A, B, C. It stops at a null or unknown key; the chain of parents must not be circular.
 */
function cadenaDe(desde: string | null, titulos: ReadonlyMap<string, TituloImportado>) {
  const cadena: TituloImportado[] = [];
  for (let titulo = titulos.get(desde ?? ""); titulo; titulo = titulos.get(titulo.padre ?? ""))
    cadena.unshift(titulo);
  return cadena.map(({ clave, desc, destino }) => ({ clave, desc, enObra: destino?.id ?? null }));
}

// ——— Otra obra ———

/** Su referencia es de la otra obra; su partida y su grupo, los que tomen en esta. */
const COPIADOS = TABLES.metrados.fields.map(({ key }) => key).filter(key => key !== "ref");

/**
 * Works in two passes: first it settles the destination of the chosen partidas, then it writes
 * their rows. A link may point to a partida that comes later, and its new code must be known by
 * then.
 */
export function armarObra(sesion: ObraSesion, fuente: FuenteObra, datos: Pedido): ImportacionArmada {
  const edicion = new EdicionImportada(sesion, fuente.nombre, datos);
  // Null stands for no selection and lets every partida through; an empty list lets none through.
  const elegidas = Array.isArray(datos.partidas) ? new Set(datos.partidas.map(clave)) : null;
  const sugeridas = new Map(revisarObra(sesion, fuente, datos.subp).map(p => [p.clave, p]));
  const titulosDe = buscadorDeTitulos(fuente, sesion.db.listado<string>("partidas"));
  const destinos = new Map<string, Destino>();
  for (const partida of partidasConCodigo(fuente)) {
    const cod = texto(partida.cod);
    const filas: readonly FilaMetrado[] = deCodigo(fuente.metrados, "par", cod);
    // A partida without metrado rows is skipped before asking for its destination, so it cannot
    // demand a decision or create an empty partida.
    if (filas.length === 0 || (elegidas && !elegidas.has(clave(cod)))) continue;
    const { subp, destino: sugerido } = sugeridas.get(cod)!;
    const destino = edicion.destino(
      {
        clave: cod,
        subp,
        desc: texto(partida.desc),
        und: texto(partida.und),
        plantilla: partida.plantilla,
        forma: formaPartida(partida, filas),
        conMedidas: filas.some(fila => fila.tipo === "Fila" && dimsLlenas(fila).length > 0),
        titulos: titulosDe(partida, subp),
      },
      sugerido,
    );
    // Partidas the user omits stay out of the map, which makes the links to them become
    // quantities.
    if (destino) destinos.set(clave(cod), destino);
  }

  const vincular = convertidorDeVinculos(fuente, destinos);
  const traidas: FilaMetrado[] = [];
  for (const [cod, destino] of destinos) {
    const filas = deCodigo(fuente.metrados, "par", cod);
    traidas.push(...filas);
    // The ids are assigned before writing, so a row finds the new id of its group whatever their
    // order in the listing.
    const ids = new Map(filas.map(({ id }) => [id, randomUUID()]));
    for (const fila of filas) {
      const copia = Object.fromEntries(COPIADOS.map(campo => [campo, fila[campo] ?? null]));
      const suGrupo = ids.get(texto(fila.grupo));
      // The order of the spreads matters: the link conversion replaces copied fields, and id, par
      // and grupo come last because the copied ones belong to the other obra. A row whose group is
      // not in its partida falls back to the separator.
      edicion.escribir({
        ...copia,
        ...(fila.tipo === "Vínculo" ? vincular(fila) : {}),
        ...(vacio(fila.tipo) && vacio(fila.sust) ? { sust: recortar(`Importado: ${fuente.nombre}`) } : {}),
        id: ids.get(fila.id)!,
        par: destino.cod,
        grupo: fila.tipo === "Grupo" ? null : (suGrupo ?? destino.grupo()),
      });
    }
  }
  // Runs after terminar because it needs the final list of deleted rows.
  return conAcero(sesion, fuente, traidas, edicion.terminar());
}

function conAcero(
  { db }: ObraSesion,
  { nombre, proyecto }: FuenteObra,
  traidas: readonly FilaMetrado[],
  { pasos, resultado }: ImportacionArmada,
): ImportacionArmada {
  const borradas = new Set(pasos.flatMap(({ borrar = [] }) => borrar));
  // Bars about to be replaced do not count as use of a diameter, so they do not stop the source's
  // weight from being adopted.
  const quedan = db.listado<string>("metrados").filter(({ id }) => !borradas.has(id));
  const deObra = db.obtener("proyecto", "proyecto")?.met_acero;
  const { tabla, distintos } = reunirAcero(proyecto?.met_acero, deObra, traidas, quedan);
  const nota =
    distintos.length > 0
      ? ` El acero Ø ${distintos.join(", ")} se mide con la tabla de esta obra, que no es la de ${nombre}.`
      : "";
  // The steel table joins the same list of steps as the rows that depend on it. With nothing to
  // add, the steps stay as they were.
  return {
    pasos: tabla ? [...pasos, { tabla: "proyecto", filas: [{ id: "proyecto", met_acero: tabla }] }] : pasos,
    resultado: { ...resultado, mensaje: resultado.mensaje + nota },
  };
}

/** Los títulos que contienen a una partida de la fuente, con los de la obra que dicen lo mismo. */
function buscadorDeTitulos({ partidas }: FuenteObra, enObra: readonly FilaPartida[]) {
  const esTitulo = ({ tipo, item }: FilaPartida) => tipo === "Título" && !vacio(item);
  // Sorting by item puts a title ahead of those inside it, the outermost-first order that
  // PartidaDeFuente asks for.
  const titulos = partidas.filter(esTitulo).toSorted((a, b) => compararItem(a.item, b.item));
  const nombre = (subp: unknown, desc: unknown) => `${clave(subp)}|${normalizarDesc(desc)}`;
  // A Map keeps the last entry of a repeated key; reversing first makes the earliest title in the
  // listing win among those with the same name.
  const porDesc = new Map(
    enObra
      .filter(esTitulo)
      .toReversed()
      .map(({ id, subp, desc }) => [nombre(subp, desc), id]),
  );
  // The final point avoids false parents: title 01.1 contains 01.1.03 but not 01.10.03. Here
  // destino is the subpresupuesto of this obra in which the equivalent title is looked up.
  return ({ item, subp }: FilaPartida, destino: string) =>
    titulos
      .filter(t => clave(t.subp) === clave(subp) && texto(item).startsWith(`${texto(t.item)}.`))
      .map(({ id, desc }) => ({
        clave: `o${id}`,
        desc: texto(desc),
        enObra: porDesc.get(nombre(destino, desc)) ?? null,
      }));
}

/** Un vínculo sigue a su partida si también se importa; si no, queda la cantidad que tenía. */
function convertidorDeVinculos(fuente: FuenteObra, destinos: ReadonlyMap<string, Destino>) {
  // Computed once for the source and shared by the links converted afterwards.
  const adaptacion = adaptarFuente(fuente);
  const porCodigo = new Map(partidasConCodigo(fuente).map(partida => [clave(partida.cod), partida]));
  return ({ vinc, factor, elem }: FilaMetrado) => {
    const cod = clave(vinc);
    const destino = destinos.get(cod);
    // Just the code changes; the type and the factor remain those of the copied row.
    if (destino) return { vinc: destino.cod };
    const partida = porCodigo.get(cod);
    const total = partida ? metradoEnFuente(adaptacion, partida) : null;
    const con = (nota: string) => recortar(`${texto(elem)} (${nota})`.trim(), MAX_ELEMENTO);
    if (total === null)
      return {
        vinc: null,
        elem: con(`era un vínculo a ${texto(vinc)} de ${fuente.nombre}, que tiene filas por revisar`),
      };
    // The factor is already inside cdir and is cleared so that it does not multiply again: a total
    // of 12.5 with factor 2 leaves cdir 25. Without a factor, 1 is used.
    return {
      tipo: "Fila",
      vinc: null,
      factor: null,
      cdir: r2(total * (numero(factor) ?? 1)),
      elem: con(`vínculo a ${texto(vinc)} de ${fuente.nombre}`),
    };
  };
}
