// Los índices unificados que publica el servidor, desde el mes en que empezó la obra.
import { esRegistro, soloTexto, texto } from "@marevia/shared/base/leer";
import type { NubeClient } from "@marevia/shared/nube/cliente";
import type { ObraDb } from "../db/filas/obra-db";
import type { ValorIndiceIu } from "../servicios/biblioteca/biblioteca-iu";

export async function bajarValoresIu(nube: NubeClient, db: ObraDb): Promise<ValorIndiceIu[]> {
  const proyecto = db.obtener("proyecto", "proyecto");
  const desde = texto(proyecto?.inicio).slice(0, 7).replace("-", "");
  const areas = { "1992": texto(proyecto?.area_iu), "2025": texto(proyecto?.area_iu25) };
  const valores: ValorIndiceIu[] = [];
  for (const [base, area] of Object.entries(areas)) {
    if (!area) continue;
    const respuesta = await nube.get(`/api/v1/indices?${new URLSearchParams({ base, area, desde })}`);
    for (const indice of Array.isArray(respuesta.valores) ? respuesta.valores : []) {
      if (!esRegistro(indice) || typeof indice.valor !== "number") continue;
      valores.push({
        base,
        area: texto(indice.area),
        cod: texto(indice.cod),
        yyyymm: texto(indice.yyyymm),
        valor: indice.valor,
        tipo: texto(indice.tipo),
        fuente: soloTexto(indice.fuente) || "Marevia Cloud",
      });
    }
  }
  return valores;
}
