// Lo que la galería muestra, y cómo se busca en ello.
import { normaliza } from "@marevia/shared/base/leer";
import { useCallback, useEffect, useRef, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { useEstado } from "../../nucleo/estado";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { mostrarError } from "../../nucleo/peticiones";
import { escuchar, invocar } from "../../nucleo/puente";

/**
 * Supplies the gallery's data and the rules for using it: loading and reloading, who may edit, and
 * the search. `useGaleria` reads everything on mount and again after changes to the obra, and
 * `filtrar` then works on the photos in memory without asking for them again.
 */
export type Galeria = Respuestas["galeria:leer"];
export type Foto = Galeria["fotos"][number];
export type Uso = Galeria["usos"][number];

export const POR_PAGINA = 40;
/** Varios cambios seguidos traen la galería una sola vez. */
const DEMORA_MS = 150;

export function useGaleria(): { galeria: Galeria | null; recargar: () => Promise<void> } {
  const [galeria, fijarGaleria] = useState<Galeria | null>(null);
  // Numbers the requests so that only the latest may write. If request 1 answers after request 2
  // has been sent, 1 no longer equals 2 and its older data is dropped.
  const pedidos = useRef(0);
  const recargar = useCallback(async () => {
    const pedido = ++pedidos.current;
    try {
      const leida = await invocar("galeria:leer");
      if (pedido === pedidos.current) fijarGaleria(leida);
    } catch (error) {
      mostrarError(error);
    }
  }, []);
  useEffect(() => {
    void recargar();
    let reloj: ReturnType<typeof setTimeout>;
    // Each change restarts the wait, so a burst ends in one reload. A change that leaves no obra
    // open only cancels the pending one.
    const terminar = escuchar("obra:cambio", ({ abierta }) => {
      clearTimeout(reloj);
      if (abierta) reloj = setTimeout(() => void recargar(), DEMORA_MS);
    });
    return () => {
      terminar();
      clearTimeout(reloj);
    };
  }, [recargar]);
  return { galeria, recargar };
}

/** Las fotos las administra quien responde por la obra. */
export function usePuedeEditar(): boolean {
  const editable = usePermisoEdicion();
  // A missing role does not restrict: general edit permission is then enough. Any role other than
  // these two blocks editing.
  const rol = useEstado(({ obra }) => obra.rol);
  return editable && (!rol || rol === "admin" || rol === "residente");
}

/**
 * An empty string means that the filter is off.
 */
export const SIN_FILTROS = { texto: "", fecha: "", frente: "", par: "" };
export type Filtros = typeof SIN_FILTROS;

/**
 * `toReversed` makes a copy, so the received array is not reordered. The sort is stable, so photos
 * with equal dates stay in reverse order of arrival, and those without a date go last.
 */
export function filtrar(fotos: readonly Foto[], { texto, fecha, frente, par }: Filtros): readonly Foto[] {
  const buscado = normaliza(texto);
  // Lo último que se fotografió, primero.
  const ordenadas = fotos.toReversed().sort((a, b) => (b.fecha ?? "").localeCompare(a.fecha ?? ""));
  return ordenadas.filter(foto => {
    if ((fecha && foto.fecha !== fecha) || (frente && foto.frente !== frente) || (par && foto.par !== par))
      return false;
    const { titulo, nombre, descripcion, etiquetas } = foto;
    // Joining with spaces lets one search cover all six fields; absent ones count as empty text.
    const suyo = [titulo, nombre, descripcion, etiquetas, foto.frente, foto.par].join(" ");
    return !buscado || normaliza(suyo).includes(buscado);
  });
}

export const tituloDe = ({ titulo, nombre }: Foto): string => titulo || nombre || "Foto";
