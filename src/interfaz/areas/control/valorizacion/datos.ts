// Los datos que recibe la pantalla de valorización: la hoja, los expedientes y lo del supervisor.
import type { Vistas } from "../../../../respuestas";

export type DatosValorizacion = Vistas["valorizacion"];
export type CabeceraValorizacion = DatosValorizacion["_cab"];
export type HojaValorizacion = DatosValorizacion["valorizacion"];
export type Expediente = Pick<
  DatosValorizacion["expedientes"][number],
  "tipo" | "doc" | "titulo" | "listo" | "faltan" | "docs" | "motivo"
>;
export type Supervisor = DatosValorizacion["supervisor"];
