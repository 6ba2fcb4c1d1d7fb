// El último día de un mes y el mes que le sigue, para contar plazos.
import { addDays } from "@marevia/shared/base/dates";

/** El mes que sigue al de una fecha o un mes: "aaaa-mm". */
export const mesSiguiente = (fecha: string): string => addDays(`${fecha.slice(0, 7)}-01`, 31).slice(0, 7);

/** El último día del mes. */
export const finDeMes = (fecha: string): string => addDays(`${mesSiguiente(fecha)}-01`, -1);
