// Lo que el reajuste hace por su cuenta al cerrar un período, si nadie eligió otra cosa.
import { SIN_PROGRAMA } from "@marevia/engine/sheets/definiciones";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { LISTAS } from "@marevia/shared/catalogo";
import { f2 } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { type Lectura, leerProyecto, numero, texto } from "../filas";
import { segun } from "../item-control";
import { notable } from "./regularizaciones";

export function avisosDeReajuste(sesion: Lectura, r: ResultadoMotor, per: number): string[] {
  const { proyecto, txt } = leerProyecto(sesion);
  const fila = r.calendario[per - 1];
  if (txt("reaj") !== "Sí" || !fila?.cde) return [];
  const avisos: string[] = [];
  const retenido = numero(fila.dr) ?? 0;
  if (notable(retenido)) {
    const regla = notable(numero(fila.draj) ?? 0)
      ? "con el ajuste ingresado en Calendario"
      : `con la regla «${txt("reaj_atraso") || LISTAS.reajAtraso[0]}» (Proyecto, «Retención de reajuste en obras atrasadas»)`;
    const sinPrograma = Number(r.revision.checks.find(c => c.comprobacion === SIN_PROGRAMA)?.resultado);
    const faltan =
      retenido > 0 && sinPrograma > 0
        ? `. ${sinPrograma} ${segun(sinPrograma, "partida aprobada no está", "partidas aprobadas no están")} en Programación valorizada: su reajuste no cuenta como programado, y se retiene`
        : "";
    avisos.push(
      `${retenido > 0 ? "Se retienen" : "Se devuelven"} ${simboloMoneda(proyecto)} ${f2(Math.abs(retenido))} del reajuste por atraso, ${regla}${faltan}`,
    );
  }
  if (!texto(r.cierre.resumen.tipoidx))
    avisos.push(
      "El tipo de índice del período está vacío en Reajuste: se cierra como «Provisional» y después habrá que regularizarlo",
    );
  return avisos;
}
