// Lo que cada actividad pidió y lo que gastó de cada material.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { consumido } from "@marevia/shared/gestion/modelo-lean";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { movimientosDe, necesidadesDe } from "./preparacion";

export interface LineaConsumo {
  material: string;
  almacen: string;
  /** Nulo si se gastó sin haberlo pedido. */
  requerido: number | null;
  consumo: number;
}

export function consumoPorActividad(g: DocumentoGestion, actividad: string): readonly LineaConsumo[] {
  const lineas = new Map<string, LineaConsumo>();
  const lineaDe = ({ material, almacen }: Pick<LineaConsumo, "material" | "almacen">) => {
    // The pair is the key, so the same material kept in two warehouses gives two lines.
    const clave = `${material}\n${almacen}`;
    let linea = lineas.get(clave);
    if (!linea) {
      // Consumption is worked out once, when the pair first appears, so later rows of that pair
      // never count it twice.
      linea = { material, almacen, requerido: null, consumo: consumido(g, actividad, material, almacen) };
      lineas.set(clave, linea);
    }
    return linea;
  };
  for (const necesidad of necesidadesDe(g, actividad)) {
    const linea = lineaDe(necesidad);
    // Repeated needs for one pair add up, with null read as zero: 5 and then 8 leave 13.
    linea.requerido = redondear((linea.requerido ?? 0) + necesidad.cantidad);
  }
  // Only the creation of missing lines matters here: a pair with movements but no need keeps
  // requerido at null.
  for (const movimiento of movimientosDe(g, actividad)) lineaDe(movimiento);
  return [...lineas.values()];
}
