// Los canales de la biblioteca de normas.

import { readFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/errores";
import { soloTexto } from "@marevia/shared/leer";
import { ahoraLocalIso } from "../../common/hora-local";
import type { CanalInvoke, NombreEvento } from "../../common/ipc";
import type { AppVantrel } from "../app";
import { abrirFuera, elegirArchivo, recordarCarpeta } from "../ipc/archivos";
import { type Datos, manejarGrupo } from "../ipc/registro";
import { escribirSalida, rutaSalida } from "../reportes/salida";
import { leerLimitado } from "../servicios/leer-limitado";
import type { VentanaObra } from "../ventana";
import { ServicioNormativa } from "./normas";

/**
 * Megabytes that `leerLimitado` accepts for an imported PDF.
 */
const MAX_MB = 100;

/**
 * What each handler receives. It is built anew for every call: `v` is the window that made the
 * call, while `normas` is the single service shared by all of them.
 */
interface Pedido {
  app: AppVantrel;
  v: VentanaObra;
  normas: ServicioNormativa;
  datos: Datos;
}

/**
 * The norms live in the user's data folder and not in a work, so a change made from one window
 * concerns them all, including the one that made it.
 */
const avisarATodas = ({ app }: Pedido, evento: NombreEvento, datos: object) => {
  for (const ventana of app.ventanas.values()) ventana.enviar(evento, datos);
};

/**
 * Typed as `never` because it always throws. The two channels that use it stay registered, so the
 * page gets an explanation it can show instead of an unknown channel.
 */
const sinServidor = (): never => {
  throw new ErrorUsuario("Agregue la norma desde un archivo PDF.");
};

/**
 * `satisfies` checks the channel names against `CanalInvoke` without widening the table, so each
 * handler keeps its own return type for `RespuestasNormativa`.
 */
const CANALES = {
  "norma:catalogo": ({ normas }: Pedido) => normas.catalogo(),
  "norma:buscar": ({ normas, datos }: Pedido) => normas.buscar(soloTexto(datos.texto)),
  "norma:leer": ({ normas, datos }: Pedido) => normas.leer(datos.id, datos.pagina),
  "norma:importarPaquete": async (pedido: Pedido) => {
    const { app, v, normas, datos } = pedido;
    const ruta = await elegirArchivo(app, v, {
      titulo: "Agregar el PDF de una norma",
      filtro: ["PDF", "pdf"],
    });
    // Without a chosen file nothing is stored or announced, and the page receives null.
    if (!ruta) return null;
    recordarCarpeta(app, ruta);
    const bytes = await leerLimitado(ruta, MAX_MB, "busque una copia más liviana de la norma.");
    // The file name without its extension goes along as the second argument: "/docs/E.060.pdf"
    // gives "E.060", since only the last extension is removed.
    const norma = await normas.agregar(bytes, basename(ruta, extname(ruta)), datos.id);
    avisarATodas(pedido, "norma:actualizada", { descargado: norma.id });
    return norma;
  },
  "norma:abrir": async ({ app, normas, datos }: Pedido) => {
    await abrirFuera(app, normas.rutaPdf(datos.id), true);
    return { abierto: true };
  },
  "norma:pdf": async ({ app, v, normas, datos }: Pedido) => {
    // The PDF is read before a destination is requested, so an unreadable one fails without the
    // user having chosen where to save it.
    const bytes = await readFile(normas.rutaPdf(datos.id));
    const ruta = await rutaSalida(app, v, normas.norma(datos.id).titulo, "pdf", datos.ruta);
    if (!ruta) return null;
    await escribirSalida(ruta, bytes);
    return { ruta };
  },
  "norma:apuntes": ({ normas, datos }: Pedido) => normas.apuntes(datos.norma),
  "norma:guardarApunte": (pedido: Pedido) => {
    const apunte = pedido.normas.guardarApunte(pedido.datos, ahoraLocalIso());
    avisarATodas(pedido, "norma:apuntesCambiaron", {});
    return apunte;
  },
  "norma:borrarApunte": (pedido: Pedido) => {
    pedido.normas.borrarApunte(pedido.datos.id);
    avisarATodas(pedido, "norma:apuntesCambiaron", {});
    return { ok: true };
  },
  "norma:marcar": (pedido: Pedido) => {
    // Only a literal `true` retires the norm; a missing value, 1 or "true" is passed on as false.
    pedido.normas.marcar(pedido.datos.id, pedido.datos.retirada === true);
    avisarATodas(pedido, "norma:actualizada", {});
    return { ok: true };
  },
  "norma:actualizar": sinServidor,
  "norma:descargar": sinServidor,
} satisfies Partial<Record<CanalInvoke, (pedido: Pedido) => unknown>>;

/**
 * Derived from the table, so changing what a handler returns changes the type the page sees. Null
 * is part of the result where the user can cancel.
 */
export type RespuestasNormativa = {
  readonly [C in keyof typeof CANALES]: Awaited<ReturnType<(typeof CANALES)[C]>>;
};

export function registrarNormativa(app: AppVantrel): void {
  // Created once per registration, outside the handlers, so every window works on the same
  // service.
  const normas = new ServicioNormativa(join(app.ent.userData, "normativa"));
  manejarGrupo(
    app,
    Object.fromEntries(
      Object.entries(CANALES).map(([canal, atender]) => [
        canal,
        (remitente, datos) => atender({ app, v: app.ventanaDe(remitente), normas, datos }),
      ]),
    ),
  );
}
