// Armar un reporte sin imprimirlo, para las pruebas.
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { PuenteMotor } from "../puente/puente";
import type { ClaveCuerpo } from "./claves";
import { CONSTRUCTORES } from "./constructores";
import type { Cuerpo } from "./contexto";
import { proyectoQueNombra } from "./identificacion";

/** El informe como lo arma el programa, sin imprimirlo. */
export async function armar(motor: PuenteMotor, clave: ClaveCuerpo, opciones = {}): Promise<Cuerpo> {
  const { sesion } = motor;
  const proyecto = proyectoQueNombra(sesion, clave, motor.resultado().config.corte);
  const cuerpo = await CONSTRUCTORES[clave]({
    ...{ sesion, motor, opciones, fotos: [], np: 3, moneda: simboloMoneda(proyecto), hoy: motor.hoyIso() },
    proyecto,
    resultado: () => motor.resultado(),
    construir: (otra, suyas) => armar(motor, otra, suyas),
  });
  return typeof cuerpo === "string" ? { cuerpo } : cuerpo;
}
