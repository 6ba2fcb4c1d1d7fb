// Búsqueda de pantallas por su nombre o por lo que hacen.

import { disponibleInternacional, PANTALLAS_SOLO_PERU } from "../../common/perfiles";
import { normaliza } from "../../common/valores";
import type { EstadoApp } from "../nucleo/estado";
import { FICHAS_PANTALLA, type FichaPantalla, GRUPOS_NAV, tituloPantalla } from "./fichas";

type Contexto = Pick<EstadoApp, "obra" | "modoInternacional" | "internacionalObraCompleta">;

function alcanzable(ficha: FichaPantalla, contexto: Contexto): boolean {
  const { id, grupo, padre = id, sinObra } = ficha;
  if (id === "inicio" || grupo === "sistema") return true;
  if (!contexto.obra.abierta && !sinObra) return false;
  if (!contexto.modoInternacional) return true;
  return !PANTALLAS_SOLO_PERU.has(id) && disponibleInternacional(padre, contexto.internacionalObraCompleta);
}

/** Primero las que empiezan por lo escrito; en cada parte, el orden del registro. */
export function buscarPantallas(consulta: string, contexto: Contexto): FichaPantalla[] {
  const buscado = normaliza(consulta);
  const halladas = FICHAS_PANTALLA.filter(ficha => {
    const { id, titulo, ayuda = "" } = ficha;
    const texto = `${tituloPantalla(id, titulo, contexto.modoInternacional)} ${ayuda} ${id}`;
    return alcanzable(ficha, contexto) && normaliza(texto).includes(buscado);
  });
  const empieza = ({ titulo }: FichaPantalla) => normaliza(titulo).startsWith(buscado);
  return [...halladas.filter(empieza), ...halladas.filter(ficha => !empieza(ficha))];
}

// Dos pantallas se titulan "Liquidación".
const LEYENDAS: Readonly<Record<string, string>> = {
  liquidacion: "Saldo económico",
  liq_contrato: "Expediente",
};

export const leyendaPantalla = ({ id, grupo }: FichaPantalla): string =>
  LEYENDAS[id] ?? GRUPOS_NAV.find(g => g.id === grupo)!.titulo;
