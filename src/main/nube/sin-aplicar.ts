// El cálculo usa el total que alguien aplicó a Proyecto. Si dos personas registran lo suyo y cada una lo aplica, queda el
// total de una, y no la suma.
import { f2 } from "@marevia/shared/texto/formato-num";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import type { ObraSesion } from "../db/sesion";
import { sumaDeAdelantos } from "../servicios/contrato/adelantos-topes";
import { plazoCalculado } from "../servicios/contrato/ampliaciones-plazos";
import { TIPOS_ADELANTO } from "../servicios/contrato/tipos-adelanto";

/** De cada total que no es el de su registro, qué decir. */
export function sinAplicar(sesion: ObraSesion): ReadonlyMap<string, string> {
  const { db } = sesion;
  const proyecto = db.obtener("proyecto", "proyecto");
  const { difiere, difiereSusp, calculado, suspension, suspAplicada, ...plazo } = plazoCalculado(
    sesion,
    hoyIso(),
  );
  const dicen = new Map<string, string>();
  const alPlazo = "Pulse «Aplicar al plazo vigente» en Ampliaciones de plazo.";
  if (difiere)
    dicen.set(
      "plazo",
      `el plazo vigente (${plazo.proyecto} días) no es el que resulta de las ampliaciones aprobadas (${calculado}). ${alPlazo}`,
    );
  if (difiereSusp)
    dicen.set(
      "suspensiones",
      `los días de suspensión aplicados (${suspAplicada}) no son los registrados (${suspension}). ${alPlazo}`,
    );
  for (const { tipo, campo } of TIPOS_ADELANTO) {
    const pagos = db.listado("adelantos").filter(fila => fila.tipo === tipo);
    const [suma, aplicado] = [sumaDeAdelantos(pagos), proyecto?.[campo] ?? 0];
    if (pagos.length > 0 && suma !== aplicado)
      dicen.set(
        tipo,
        `el adelanto que se amortiza (${tipo}: ${f2(aplicado)}) no es la suma de los registrados (${f2(suma)}). Pulse «Aplicar a Proyecto» en Garantías y oferta.`,
      );
  }
  return dicen;
}
