// Los canales del informe mensual del residente.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { soloTexto } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { esRolObra, NOMBRE_ROL } from "@marevia/shared/permisos/roles";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { identidadDeApp } from "@marevia/shared/texto/membrete";
import { sha256 } from "../db/archivo/archivos";
import type { ObraSesion } from "../db/sesion";
import { redactarSeccion } from "../ia/informe-residente";
import type { AppVantrel } from "../programa/app";
import { conObra, exigirMismaObra, type ObraDeVentana, obraDe } from "../programa/guardas";
import { type Datos, type Manejador, manejarGrupo } from "../programa/registro";
import { guardarSeccion } from "../puente/informe-residente/almacen";
import {
  actualizarFoto,
  borrarFoto,
  bytesFoto,
  girar,
  reordenarFotos,
} from "../puente/informe-residente/fotos";
import { armarInforme } from "../puente/informe-residente/modelo";
import { conCorchetes, estaPorCompletar } from "../puente/informe-residente/secciones/index";
import { uriJpeg } from "../reportes/fotos-pdf";
import { CSS_DOC, cuerpoInforme } from "../reportes/informe-residente/documento";
import { fotosDe, pdfInforme } from "../reportes/informe-residente/pdf";
import { escribirSalida, rutaSalida } from "../reportes/salida";
import { miniatura } from "../servicios/galeria/imagen";
import { fotosEnOtroEquipo } from "../servicios/galeria/vinculos";
import { proyectoDelPeriodo } from "../servicios/periodos-cerrados";
import type { OpcionesSistema } from "./opciones";

/**
 * What a handler works with: the window's work and session plus the request data. It is put
 * together anew for each call in registrarInformeResidente, after the guard has run.
 */
interface Pedido extends ObraDeVentana {
  app: AppVantrel;
  dirRenderer: string;
  datos: Datos;
}

/**
 * Accepts numbers and numeric text, since the value passes through Number first: "3" gives 3. A
 * missing period becomes NaN, null becomes 0 and 2.5 is not an integer, so those three end in the
 * same error.
 */
function periodo({ per }: Datos): number {
  const n = Number(per);
  if (!Number.isInteger(n) || n < 1 || n > NP_MAX)
    throw new ErrorUsuario(`Elija un período de valorización (1 a ${NP_MAX}).`);
  return n;
}

// ——— Imágenes ———

const MAX_MINIATURAS = 400;
/** Por su lado y la huella de la foto: la misma imagen sirve a toda ventana. */
const miniaturas = new Map<string, string>();

/** Null si la foto no tiene imagen o no se puede leer. */
async function miniaturaDe(app: AppVantrel, sesion: ObraSesion, id: string, lado: number) {
  const bytes = bytesFoto(sesion, id);
  if (!bytes) return null;
  // The key comes from the content, not from the id: a photo whose bytes change gets a new key and
  // the old thumbnail is no longer found. The side is part of it, so 360 and 720 are kept apart.
  const clave = `${lado}:${sha256(bytes)}`;
  const hecha = miniaturas.get(clave);
  if (hecha) return hecha;
  // A failed reduction becomes null and is not stored, so the next request for that photo tries
  // again.
  const pequena = await miniatura(bytes, app.escritorio.imagen, lado).catch(() => null);
  if (!pequena) return null;
  // The map is emptied whole, not entry by entry. With 400 entries the test does not trigger and
  // one more goes in; with 401 it is cleared before adding. No await separates this check from the
  // set, so parallel calls cannot push it further.
  if (miniaturas.size > MAX_MINIATURAS) miniaturas.clear();
  const uri = uriJpeg(pequena);
  miniaturas.set(clave, uri);
  return uri;
}

// ——— El documento ———

async function vistaPrevia({ app, s, motor, datos }: Pedido) {
  const per = periodo(datos);
  // The model is asked for without bytes because the preview draws its photos from the 720
  // thumbnails gathered below.
  const modelo = armarInforme(s, motor, per, { hoy: motor.hoyIso(), conBytes: false });
  const identidad = identidadDeApp(app, proyectoDelPeriodo(s, per));
  const dibujadas = await Promise.all(
    fotosDe(modelo).map(async ({ id }) => [id, await miniaturaDe(app, s, id, 720)] as const),
  );
  // A photo whose thumbnail came back null gets no entry here, so one unreadable image does not
  // stop the preview.
  const imagenes = Object.fromEntries(dibujadas.flatMap(([id, uri]) => (uri ? [[id, uri]] : [])));
  return {
    titulo: modelo.titulo,
    css: CSS_DOC,
    html: cuerpoInforme(modelo, { identidad, imagenes, previa: true }),
    secciones: modelo.secciones.length,
  };
}

/** Con `revisar`, si queda algo por completar lo dice en vez de exportar. */
async function exportar({ app, dirRenderer, v, s, motor, datos }: Pedido) {
  const per = periodo(datos);
  // Any value other than "docx", a missing one included, means PDF.
  const formato = datos.formato === "docx" ? "docx" : "pdf";
  if (datos.revisar === true) {
    const { secciones } = armarInforme(s, motor, per, { hoy: motor.hoyIso(), conBytes: false });
    const porCompletar = secciones.flatMap(seccion => {
      const { clave, num, titulo } = seccion;
      // A section is listed for either of two reasons: it is empty, or it has text but still
      // carries bracketed data. Emptiness is looked at first, so the bracket note goes just to
      // sections that have content, and the photo note to an empty photo section.
      const vacia = estaPorCompletar(seccion);
      if (!vacia && !conCorchetes(seccion)) return [];
      const nota = !vacia
        ? ": tiene datos entre corchetes, sin llenar"
        : clave === "fotos"
          ? ": este equipo no tiene fotos del período (las de una obra compartida están en el que las agregó)"
          : "";
      return [{ clave, num, titulo: titulo + nota }];
    });
    // An empty list does not end the call: it goes on and exports. The caller therefore has to
    // tell a reply with porCompletar from one with a path.
    if (porCompletar.length > 0) return { porCompletar };
  }
  // La obra puede cambiar o cerrarse mientras se elige el lugar: antes de esperar ya se leyó todo.
  const modelo = armarInforme(s, motor, per, { hoy: motor.hoyIso(), conBytes: true });
  const identidad = identidadDeApp(app, proyectoDelPeriodo(s, per));
  const taller = { escritorio: app.escritorio, dirRenderer, identidad };
  const base = `${s.nombre} - Informe del residente N° ${modelo.numero} (período ${per})`;
  const ruta = await rutaSalida(app, v, base, formato, datos.ruta);
  // No path means nothing is generated or written, and the caller receives null instead of a
  // result.
  if (!ruta) return null;
  // The Word generator is loaded when a docx is first asked for. It yields bytes alone, so the
  // page count is null in that format.
  const { bytes, paginas } =
    formato === "pdf"
      ? await pdfInforme(taller, modelo)
      : {
          bytes: await (await import("../reportes/informe-residente/word")).informeWord(taller, modelo),
          paginas: null,
        };
  await escribirSalida(ruta, bytes);
  const { secciones } = modelo;
  const fotos = fotosDe(modelo).length;
  // The notice about photos kept on another computer is looked up just when the exported model has
  // none.
  const aviso = fotos > 0 ? "" : fotosEnOtroEquipo(s, { documento: "informe", per, registro: "" });
  return { ruta, bytes: bytes.length, paginas, fotos, secciones: secciones.length, aviso };
}

// ——— Canales ———

function exigirEdicion({ v: { rol } }: ObraDeVentana): void {
  // A window without a role passes just like the administrator and the resident. Any other role is
  // refused, and one that is not in the table of names is shown as it came.
  if (!rol || rol === "admin" || rol === "residente") return;
  const nombre = esRolObra(rol) ? NOMBRE_ROL[rol] : rol;
  throw new ErrorUsuario(`El rol ${nombre} no puede editar el informe del residente.`, "rol");
}

/**
 * Being in this table is what puts a channel behind the role check; those in CONSULTAS skip it. A
 * new channel that writes belongs here. With satisfies, the keys are checked against the known
 * channels while each handler keeps its own return type, which RespuestasInforme needs.
 */
const EDICIONES = {
  "ir:guardarSeccion": ({ s, datos }: Pedido) => {
    const { sec, incluir, texto, tabla, opciones, antes } = datos;
    // Anything that is not a boolean goes on as undefined, not as false, so saving a text alone
    // does not also say that the section is left out.
    const incluida = typeof incluir === "boolean" ? incluir : undefined;
    guardarSeccion(s, periodo(datos), sec, { incluir: incluida, texto, tabla, opciones, antes });
    return true;
  },
  "ir:fotoActualizar": ({ s, datos }: Pedido) => {
    const { leyenda, fecha, frente, par } = datos;
    return actualizarFoto(s, soloTexto(datos.id), { leyenda, fecha, frente, par });
  },
  "ir:fotoBorrar": ({ s, datos }: Pedido) => {
    borrarFoto(s, soloTexto(datos.id));
    return true;
  },
  "ir:fotoReordenar": ({ s, datos }: Pedido) => {
    reordenarFotos(s, periodo(datos), Array.isArray(datos.ids) ? datos.ids.map(String) : []);
    return true;
  },
  "ir:fotoGirar": async (p: Pedido) => {
    const { app, s, datos } = p;
    const sentido = datos.sentido === -1 ? -1 : 1;
    // The check that the window still has the same work is handed over as a function because
    // turning the image is asynchronous, and the work could change meanwhile.
    await girar(s, soloTexto(datos.id), sentido, app.escritorio.imagen, () => exigirMismaObra(p));
    return true;
  },
  "ir:redactarIa": ({ app, v, s, motor, datos }: Pedido) =>
    redactarSeccion(app, { v, s, motor }, periodo(datos), datos.sec),
} satisfies Partial<Record<CanalInvoke, (pedido: Pedido) => unknown>>;

const CONSULTAS = {
  "ir:miniatura": async ({ app, s, datos }: Pedido) => {
    const id = soloTexto(datos.id);
    // Two sizes are possible: 720 when asked for exactly, otherwise 360. The larger one shares its
    // cached thumbnails with the preview.
    return { id, src: await miniaturaDe(app, s, id, datos.lado === 720 ? 720 : 360) };
  },
  "ir:vistaPrevia": vistaPrevia,
  "ir:exportar": exportar,
} satisfies Partial<Record<CanalInvoke, (pedido: Pedido) => unknown>>;

type Canales = typeof EDICIONES & typeof CONSULTAS;
/**
 * Derives the reply of each channel from its handler, with the promise removed: "ir:fotoBorrar"
 * gives boolean, and "ir:exportar" gives a union that includes null. Changing what a handler
 * returns changes this type too.
 */
export type RespuestasInforme = { readonly [C in keyof Canales]: Awaited<ReturnType<Canales[C]>> };

export function registrarInformeResidente(
  app: AppVantrel,
  { dirRenderer }: Pick<OpcionesSistema, "dirRenderer">,
): void {
  // Both checks run before the handler, and an exception in either keeps it from starting. The
  // work's fields are spread first, so app, dirRenderer and datos cannot be replaced by fields of
  // the same name.
  const editar =
    (atender: (pedido: Pedido) => unknown): Manejador =>
    (remitente, datos) => {
      const obra = conObra(app, remitente, "informe_residente");
      exigirEdicion(obra);
      return atender({ ...obra, app, dirRenderer, datos });
    };
  const consultar =
    (atender: (pedido: Pedido) => unknown): Manejador =>
    (remitente, datos) =>
      atender({ ...obraDe(app, remitente), app, dirRenderer, datos });
  // Wraps each handler of a table with the same guard and keeps its channel name, so the two
  // tables can be joined into one group for registration.
  const conGuarda = (canales: object, guarda: typeof editar) =>
    Object.entries(canales).map(([canal, atender]) => [canal, guarda(atender)]);
  manejarGrupo(
    app,
    Object.fromEntries([...conGuarda(EDICIONES, editar), ...conGuarda(CONSULTAS, consultar)]),
  );
}
