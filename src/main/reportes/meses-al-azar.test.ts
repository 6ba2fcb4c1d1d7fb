// Lo que se presentó de un mes no cambia, se haga lo que se haga después en cualquier tabla.
import { rmSync } from "node:fs";
import { fieldOf } from "@marevia/shared/catalogo";
import { DATOS_DE_LA_OBRA } from "@marevia/shared/cierres/parametros";
import type { NombreVista } from "@marevia/shared/programa/ipc";
import { afterAll, expect, it } from "vitest";
import { acortar, azarDe } from "../../../pruebas/azar";
import { inventarMeses, jugarMeses, type Papeles } from "../../../pruebas/meses-al-azar";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import { armarInforme } from "../puente/informe-residente/modelo";
import type { Tablas } from "../puente/obra-de-prueba";
import { construirVista, type Vistas } from "../puente/vistas/index";
import { armar } from "./armar-de-prueba";
import type { ClaveCuerpo } from "./claves";

/**
 * One context serves every seed and every replay in this file, and its folder is removed only
 * after the last test ends.
 */
const ctx = await contextoDePrueba();
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const INFORMES: readonly ClaveCuerpo[] = [
  ...(["valorizacion", "cierre", "informe", "calendario", "sustento_avances", "calidad"] as const),
  ...(["reajuste", "reajuste_deducciones", "adelantos", "penalidades", "balance_materiales"] as const),
  ...(["informe_supervisor", "infobras", "f12b"] as const),
];
/** El aviso de un avance o un precio que se cambió sin permiso, y lo cobrado, que se anota después de cerrar. */
const DE_HOY = /(Avances coinciden con el cierre guardado|Avance financiero \(cobros).*?<\/tr>/g;
/**
 * Captures a row's opening tag and first seven cells, then matches the next two so that "$1" puts
 * back only the captured part. Cells must hold plain text, since [^<]* stops at an inner tag; a
 * row with fewer than nine cells is left as it is.
 */
const COBRADO_12B = /(<tr[^>]*>(?:<td[^>]*>[^<]*<\/td>){7})(?:<td[^>]*>[^<]*<\/td>){2}/g;

/**
 * Renders everything that must stay fixed for one cut-off and returns it as name to JSON text, so
 * two calls can be compared string by string. Anything that may rightly change later has to be
 * taken out here, or the test fails on it.
 */
const papeles: Papeles = async (motor, corte) => {
  const { sesion } = motor;
  // The cut-off is stored in the project row before anything is built, because armar and
  // construirVista are not given it as an argument.
  sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
  const dicen: Record<string, unknown> = {};
  // A report that throws is recorded as its error text instead of stopping the loop, so the
  // failure message becomes part of what must not change.
  for (const clave of INFORMES) {
    // Una obra privada no tiene todos.
    const { cuerpo } = await armar(motor, clave, { delMes: true }).catch(error => ({
      cuerpo: String(error),
    }));
    // The cut runs from the matched label to the first closing tr on the same line, since the dot
    // does not cross line breaks. What remains is unbalanced HTML, which is harmless because it is
    // only compared as text.
    const deEntonces = cuerpo.replace(DE_HOY, "");
    dicen[clave] = clave === "f12b" ? deEntonces.replace(COBRADO_12B, "$1") : deEntonces;
  }
  dicen["obra principal"] = await armar(motor, "valorizacion", { bloque: "OP" });
  dicen.residente = armarInforme(sesion, motor, corte, { hoy: motor.hoyIso(), conBytes: false });
  const ver = <V extends NombreVista>(vista: V) =>
    construirVista(sesion, motor, vista) as unknown as Vistas[V];
  const [panel, calendario, valorizacion] = [ver("panel"), ver("calendario"), ver("valorizacion")];
  // Lo que falta hacer en la obra es de hoy.
  const { proximo: _, nulos: __, recibida: ___, ...contrato } = panel.contractual;
  const { avance, cdPeriodo } = panel.panel.graficos;
  dicen["el panel"] = [panel.panel.kpis, avance, cdPeriodo, contrato, panel.kpiGg];
  dicen["las curvas"] = [panel, calendario].map(v => [v.calendarioCurva, v.cdVigente, v.planes]);
  dicen["el informe en pantalla"] = ver("informe").informe;
  // The collected amounts are zeroed rather than removed, for the same reason that COBRADO_12B
  // drops its two cells: they are noted after closing.
  dicen["INFOBRAS en pantalla"] = ver("infobras").avance.map(mes => ({
    ...mes,
    financiero: 0,
    financieroPct: 0,
  }));
  // The names listed here are left out and the rest falls into suya, so a field added to this view
  // is compared by default. From _cab only the currency and the exchange rate come back in.
  const { _cab, tramite, tramiteFilas, expediente, expedientes, proyecto, ...suya } = valorizacion;
  dicen["la valorización en pantalla"] = [suya, _cab.moneda, _cab.tipo_cambio];
  return Object.fromEntries(Object.entries(dicen).map(([papel, dice]) => [papel, JSON.stringify(dice)]));
};

/** Sin nada por completar: lo que faltaba se puede llenar después. */
const llena = Object.fromEntries(DATOS_DE_LA_OBRA.map(campo => [campo, lleno(campo)]));
/**
 * The explicit values follow the spread, so they win over the filler: plazo is 300, not the 1 a
 * numeric field would get.
 */
const OBRA = {
  proyecto: [{ ...llena, plazo: 300, regimen: "Ley 32069", bloq_planos: "No" }],
  inv_componentes: [{ comp: "Costo de obra" }],
} as Tablas;
/**
 * The first option wins when the field has a list; otherwise the kind decides. The field must
 * exist in the catalogue, because the result is destructured without a check.
 */
function lleno(campo: string): string | number {
  const { kind, opciones } = fieldOf("proyecto", campo)!;
  return opciones?.[0] ?? (kind === "date" ? "2024-02-10" : kind === "num" ? 1 : "Dice");
}

/** Para una partida larga: SEMILLAS=1-1000. */
const [desde = 1, hasta = 3] = (process.env.SEMILLAS ?? "1-3").split("-").map(Number);

it("los papeles y las pantallas de un mes cerrado no cambian, se haga lo que se haga después", async () => {
  const jugar = (guion: readonly string[]) => jugarMeses(ctx, guion, OBRA, papeles);
  // A replay that returns no messages counts as a pass. This same predicate drives the shortening,
  // so each trial replays a whole script.
  const falla = async (guion: readonly string[]) => (await jugar(guion)).length > 0;
  for (let semilla = desde; semilla <= hasta; semilla++) {
    const guion = inventarMeses(azarDe(semilla), 25);
    if (!(await falla(guion))) continue;
    // Only a failing script gets here. It is shortened and then played once more, so the messages
    // reported belong to the short script and not to the original.
    const corto = await acortar(guion, falla);
    const dice = [`Semilla ${semilla}: ${corto.join(", ")}`, ...(await jugar(corto))].join("\n");
    // Without SIGUE the first failing seed ends the test; with it the failure is printed and the
    // loop moves on to the next seed.
    if (!process.env.SIGUE) expect.fail(dice);
    console.log(dice);
  }
}, 7_200_000);
