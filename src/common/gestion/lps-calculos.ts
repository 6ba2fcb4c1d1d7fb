// Cálculos del plan semanal que usan los dos procesos.
import { addDays, diffDays } from "@marevia/shared/dates";
import { esFecha } from "@marevia/shared/gestion/modelo-lectores";

const UN_LUNES = "1970-01-05";

/** El lunes de su semana; lo que no es una fecha vuelve como vino. */
export function lunesDeFecha(fecha: string): string {
  if (!esFecha(fecha)) return fecha;
  const dia = diffDays(fecha, UN_LUNES) % 7;
  return addDays(fecha, -((dia + 7) % 7));
}
