import { EstadoVacio } from "../../../kit/Insignia";
import type { PropsGestion } from "../gestion";

export function CronogramaAvanzado(_: PropsGestion) {
  return <EstadoVacio titulo="Esta vista todavía no está disponible." />;
}
