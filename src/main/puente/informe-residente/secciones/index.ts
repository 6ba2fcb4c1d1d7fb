// Los bloques de cada sección: lo calculado, lo que se registró en la obra y lo que escribió el residente.

import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { type ClaveSeccion, SECCION } from "@marevia/shared/programa/informe-residente";
import { cargoControl } from "@marevia/shared/texto/ficha-obra";
import { etiquetaColegiatura } from "@marevia/shared/texto/internacional";
import { filasCalidadInforme } from "../../../servicios/ejecucion/calidad";
import { texto } from "../../../servicios/filas";
import { fotoPanel } from "../../../servicios/galeria/reportes";
import { type BloqueInforme, fechaLarga, type TablaInforme } from "../bloques";
import { type Contexto, estadoDe } from "../contexto";
import { bytesFoto } from "../fotos";
import { avance } from "./avance";
import { datosGenerales } from "./datos-generales";
import { metrados } from "./metrados";
import { modificaciones } from "./modificaciones";
import { valorizacion } from "./valorizacion";

// ——— Lo que escribió el residente ———

/** Los separa una línea en blanco. */
export const parrafosDe = (escrito: string): string[] =>
  escrito
    .replace(/\r\n?/g, "\n")
    .split(/\n[ \t]*\n/)
    .map(parrafo => parrafo.replace(/^\n+/, "").trimEnd())
    .filter(parrafo => parrafo.trim() !== "");

/**
 * Returns no block at all when nothing was written, which lets bloquesDe notice that a section is
 * empty.
 */
function parrafos(c: Contexto, clave: ClaveSeccion): BloqueInforme[] {
  const textos = parrafosDe(estadoDe(c, clave).texto);
  return textos.length > 0 ? [{ tipo: "parrafos", textos }] : [];
}

/**
 * Drops the rows whose cells are all blank, such as those added on the screen and never filled.
 * Cells of the remaining rows keep their spaces.
 */
const filasEscritas = (c: Contexto, clave: ClaveSeccion): string[][] =>
  estadoDe(c, clave).tabla.filter(fila => fila.some(celda => celda.trim() !== ""));

function tablaLibre(c: Contexto, clave: ClaveSeccion, titulo?: string): BloqueInforme[] {
  const { tabla: columnas = [] } = SECCION[clave];
  // Fits each row to the columns that the section defines now: with three columns, ["x"] becomes
  // ["x", "", ""], and cells beyond the third are cut.
  const filas = filasEscritas(c, clave).map(fila => columnas.map((_, i) => fila[i] ?? ""));
  return filas.length > 0 ? [{ tipo: "tabla", titulo, columnas: columnas.map(t => ({ t })), filas }] : [];
}

/**
 * Splits the written rows in two: those with a detail become titled texts, and those with only a
 * title go to a compact two-column list. Each part appears only if it has content, so an untouched
 * section returns an empty array and gets its note.
 */
function trabajos(c: Contexto): BloqueInforme[] {
  // The defaults cover rows shorter than two cells. A row with text only after its second cell is
  // discarded.
  const items = filasEscritas(c, "trabajos").flatMap(([titulo = "", detalle = ""]) =>
    titulo.trim() || detalle.trim() ? [{ titulo: titulo.trim(), texto: detalle.trim() }] : [],
  );
  // Una partida sin descripción es una línea de una lista, no un título de nada.
  const conTexto = items.filter(({ texto: detalle }) => detalle);
  const partidas = items.flatMap(({ titulo, texto: detalle }) => (detalle ? [] : [titulo]));
  // En dos columnas, que se leen de arriba abajo.
  const mitad = Math.ceil(partidas.length / 2);
  // The second column starts at mitad. Five items A to E give mitad 3 and the rows [A, D], [B, E],
  // [C, ""].
  const filas = partidas.slice(0, mitad).map((titulo, i) => [titulo, partidas[mitad + i] ?? ""]);
  return [
    ...parrafos(c, "trabajos"),
    ...(conTexto.length > 0 ? [{ tipo: "detalle", items: conTexto } as const] : []),
    ...(filas.length > 0
      ? [{ tipo: "tabla", columnas: [{ t: "Partidas ejecutadas" }, { t: "" }], filas } as const]
      : []),
  ];
}

// ——— Lo que se registró en la obra ———

const unir = (...partes: readonly (string | null | undefined)[]): string =>
  partes.map(texto).filter(Boolean).join(" · ");

/**
 * Entries left out by the resident are still in the context, because the screen lists them, so
 * they have to be filtered here. The table is returned even with no rows: its own vacio text then
 * states that there were no entries.
 */
const ocurrencias = ({ bitacora }: Contexto): TablaInforme => ({
  tipo: "tabla",
  titulo: "Registros de Bitácora del período",
  columnas: [
    { t: "Registro", ancho: 44 },
    { t: "Fecha", ancho: 54 },
    { t: "Frente", ancho: 70 },
    { t: "Tipo", ancho: 56 },
    { t: "Hechos" },
    { t: "Acción / estado", ancho: 100 },
  ],
  filas: bitacora
    .filter(({ incluida }) => incluida)
    .map(({ ref, fecha, frente, tipo, hechos, accion, estado }) => [
      texto(ref),
      fechaPe(fecha),
      texto(frente),
      texto(tipo),
      texto(hechos),
      unir(accion, estado),
    ]),
  vacio: "Sin registros de Bitácora en el período.",
});

function ensayos({ contractual, per }: Contexto): BloqueInforme[] {
  const filas = filasCalidadInforme(contractual, per);
  // Uses the same headings as the table the resident fills by hand in this section, so the cells
  // of filasCalidadInforme must follow that order.
  const columnas = SECCION.calidad.tabla!.map((t, i) => ({ t, ancho: i === 0 ? 54 : undefined }));
  return filas.length > 0
    ? [{ tipo: "tabla", titulo: "Controles de calidad registrados", columnas, filas }]
    : [];
}

function fotos({ sesion, fotos: suyas, opciones }: Contexto, conBytes: boolean): BloqueInforme[] {
  // No block means that sinFotos gets to explain why there are none.
  if (suyas.length === 0) return [];
  // The bytes are read only for the document; the screen passes conBytes as false and gets null. A
  // photo with no stored size is given 4 by 3 as its proportions, and a caption skips whichever of
  // date, front and item is missing.
  const panel = suyas.map((foto, i) => {
    const { fecha, frente, par } = foto;
    return {
      ...fotoPanel(foto, i, conBytes ? bytesFoto(sesion, foto.id) : null),
      pie: unir(fechaPe(fecha), frente, par && `Partida ${par}`),
      ancho: foto.ancho || 4,
      alto: foto.alto || 3,
    };
  });
  return [{ tipo: "fotos", porPagina: opciones.fotosPorPagina, fotos: panel }];
}

function firmas({ txt, opciones, proyecto }: Contexto): BloqueInforme[] {
  const { lugar, fecha, cipResidente, cipSupervisor } = opciones;
  // Without a registration number the whole line is left out, instead of printing a label with
  // nothing after it.
  const colegiatura = (cip: string) => (cip ? `${etiquetaColegiatura()} ${cip}` : undefined);
  return [
    {
      tipo: "firmas",
      lugarFecha: [lugar, fechaLarga(fecha)].filter(Boolean).join(", "),
      firmas: [
        { nombre: txt("resp"), cargo: "Residente de obra", extra: colegiatura(cipResidente) },
        {
          nombre: txt("sup"),
          cargo: `Visto bueno: ${cargoControl(proyecto, "Supervisor / inspector de obra").toLowerCase()}`,
          extra: colegiatura(cipSupervisor),
        },
      ],
    },
  ];
}

// ——— Cada sección ———

/** Callar no es declarar que no pasó nada: lo que nadie escribió se dice como lo que es. */
const POR_COMPLETAR = "Por completar";
/** De un mes cerrado, que ya no se completa. */
const SIN_INFORMACION = "Sin información registrada para el período.";

/**
 * How one section is built. When vacia is missing, an empty result stays empty; when present, it
 * takes the context because the wording can depend on whether the month is closed.
 */
interface Armado {
  armar: (c: Contexto, conBytes: boolean) => BloqueInforme[];
  /** Lo que se lee si no hay nada. */
  vacia?: (c: Contexto) => string;
}

/** Las cifras van antes del comentario del residente. */
const calculada = (clave: ClaveSeccion, armar: (c: Contexto) => BloqueInforme[]): Armado => ({
  armar: c => [...armar(c), ...parrafos(c, clave)],
});
/**
 * An open month can still be filled in, so it gets the text that estaPorCompletar looks for; a
 * closed one gets a plain statement and does not count as pending.
 */
const sinEscribir = ({ cerrado }: Contexto) => (cerrado ? SIN_INFORMACION : POR_COMPLETAR);
/** Las fotos no viajan con una obra compartida: pueden estar en el equipo que las agregó. */
const sinFotos = ({ sesion, cerrado }: Contexto) => {
  // Without a cloud identifier the site is not shared, so an empty list really means that no
  // photos were added. On a shared site that cannot be stated, and the answer depends on whether
  // the month is closed.
  if (!sesion.db.meta().cloud_obra_id) return "No se agregaron fotos para este período.";
  return cerrado ? "Esta copia no incluye las fotos del período." : POR_COMPLETAR;
};
/**
 * The opposite order to calculada: the resident's text comes first, then the tables that support
 * it. With no second argument the section consists of the text alone.
 */
const escrita = (clave: ClaveSeccion, despues: (c: Contexto) => BloqueInforme[] = () => []): Armado => ({
  armar: c => [...parrafos(c, clave), ...despues(c)],
  vacia: sinEscribir,
});

/**
 * The Record type demands an entry for every section key, so a new key does not compile until its
 * builder is added. trabajos and fotos are written out in full because one places its own
 * paragraphs and the other needs conBytes.
 */
const ARMADO: Readonly<Record<ClaveSeccion, Armado>> = {
  datos_generales: calculada("datos_generales", datosGenerales),
  valorizacion: calculada("valorizacion", valorizacion),
  avance: calculada("avance", avance),
  metrados: calculada("metrados", metrados),
  trabajos: { armar: trabajos, vacia: sinEscribir },
  ocurrencias: calculada("ocurrencias", c => [ocurrencias(c)]),
  calidad: escrita("calidad", c => [...ensayos(c), ...tablaLibre(c, "calidad", "Ensayos y protocolos")]),
  sst: escrita("sst"),
  personal: escrita("personal", c => tablaLibre(c, "personal")),
  problemas: escrita("problemas", c => tablaLibre(c, "problemas")),
  modificaciones: calculada("modificaciones", modificaciones),
  fotos: { armar: fotos, vacia: sinFotos },
  conclusiones: escrita("conclusiones"),
  firmas: { armar: firmas },
};

/**
 * The single way in for both the document and the screen, so an empty section reads the same in
 * both. The note replaces the content only when the builder returned no blocks at all.
 */
export function bloquesDe(c: Contexto, clave: ClaveSeccion, conBytes: boolean): BloqueInforme[] {
  const { armar, vacia } = ARMADO[clave];
  const bloques = armar(c, conBytes);
  return bloques.length === 0 && vacia ? [{ tipo: "nota", texto: vacia(c) }] : bloques;
}

interface ConBloques {
  readonly bloques: readonly BloqueInforme[];
}
/**
 * Recognizes the pending note by its exact text, so the constant must be the one used in both
 * places. A section with any content never receives that note from bloquesDe.
 */
export const estaPorCompletar = ({ bloques }: ConBloques): boolean =>
  bloques.some(bloque => bloque.tipo === "nota" && bloque.texto === POR_COMPLETAR);

/** Un asiento hecho con una plantilla lleva entre corchetes lo que nadie llenó: «[mes]». */
export const conCorchetes = ({ bloques }: ConBloques): boolean =>
  bloques.some(
    bloque => bloque.tipo === "tabla" && bloque.filas.flat().some(celda => /\[[^\]]+\]/.test(`${celda}`)),
  );
