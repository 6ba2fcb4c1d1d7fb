// Búsqueda de pantallas por su nombre o por lo que hacen.

import { disponibleInternacional, PANTALLAS_SOLO_PERU } from "../../common/perfiles";
import { normaliza } from "../../common/valores";
import type { EstadoApp } from "../nucleo/estado";
import { FICHAS_PANTALLA, type FichaPantalla, GRUPOS_NAV, tituloPantalla } from "./fichas";

type Contexto = Pick<EstadoApp, "obra" | "modoInternacional" | "internacionalObraCompleta">;

const siempre = ({ id, grupo }: FichaPantalla): boolean => id === "inicio" || grupo === "sistema";

/** El modo internacional deja de ofrecer algunas. */
export function seOfrece(
  ficha: FichaPantalla,
  { modoInternacional, internacionalObraCompleta }: Omit<Contexto, "obra">,
): boolean {
  const { id, padre = id } = ficha;
  if (siempre(ficha) || !modoInternacional) return true;
  return !PANTALLAS_SOLO_PERU.has(id) && disponibleInternacional(padre, internacionalObraCompleta);
}

const alcanzable = (ficha: FichaPantalla, contexto: Contexto): boolean =>
  siempre(ficha) || ((contexto.obra.abierta || ficha.sinObra === true) && seOfrece(ficha, contexto));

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
