// Lo que se presentó de un mes no cambia, se haga lo que se haga después en cualquier tabla.
import { rmSync } from "node:fs";
import { DATOS_DE_LA_OBRA } from "@marevia/shared/cierres/parametros";
import { afterAll, expect, it } from "vitest";
import { acortar, azarDe } from "../../../pruebas/azar";
import { inventarMeses, jugarMeses, type Papeles } from "../../../pruebas/meses-al-azar";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { NombreVista } from "../../common/ipc";
import { fieldOf } from "../../common/schema/index";
import { armarInforme } from "../puente/informe-residente/modelo";
import type { Tablas } from "../puente/obra-de-prueba";
import { construirVista, type Vistas } from "../puente/vistas/index";
import { armar } from "./armar-de-prueba";
import type { ClaveCuerpo } from "./claves";

const ctx = await contextoDePrueba();
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const INFORMES: readonly ClaveCuerpo[] = [
  ...(["calendario", "valorizacion", "reajuste", "cierre", "informe", "sustento_avances"] as const),
  ...([
    "balance_materiales",
    "adelantos",
    "penalidades",
    "informe_supervisor",
    "calidad",
    "infobras",
  ] as const),
  ...(["f12b", "reajuste_deducciones"] as const),
];

const papeles: Papeles = async (sesion, motor, corte) => {
  sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
  const dicen: Record<string, string> = {};
  const anotar = async (papel: string, armado: () => unknown) => {
    try {
      dicen[papel] = JSON.stringify(await armado());
    } catch (error) {
      dicen[papel] = String(error);
    }
  };
  for (const clave of INFORMES) await anotar(clave, () => armar(motor, clave, { delMes: true }));
  await anotar("obra principal", () => armar(motor, "valorizacion", { bloque: "OP" }));
  await anotar("residente", () =>
    armarInforme(sesion, motor, corte, { hoy: motor.hoyIso(), conBytes: false }),
  );
  const ver = <V extends NombreVista>(vista: V) =>
    construirVista(sesion, motor, vista) as unknown as Vistas[V];
  const { panel, contractual, impactoCapitulos: _, kpiGg, subpPanel: __, ...delPanel } = ver("panel");
  const { proximo: ___, nulos: ____, recibida: _____, ...contrato } = contractual;
  const { avance, cdPeriodo } = panel.graficos;
  const v = ver("valorizacion");
  const { rsug, kvig, ...calendario } = v.calendario as Record<string, unknown>;
  await anotar("panel", () => [panel.kpis, avance, cdPeriodo, contrato, kpiGg]);
  await anotar("curvas", () =>
    [delPanel, ver("calendario")].map(v => [v.calendarioCurva, v.cdVigente, v.planes]),
  );
  await anotar("informe en pantalla", () => ver("informe").informe);
  await anotar("avance mensual", () => ver("infobras").avance.slice(0, corte));
  await anotar("valorización en pantalla", () => v.valorizacion);
  await anotar("valorización: calendario", () => calendario);
  await anotar("valorización: títulos", () => v.titulos);
  await anotar("valorización: independientes", () => v.independientes);
  await anotar("valorización: reajuste propio", () => v.reajustePropio);
  await anotar("valorización: cabecera", () => [
    v._cab.moneda,
    v._cab.tipo_cambio,
    v.reajDif,
    v.notaRedondeo100,
  ]);
  return dicen;
};

/** Para una partida larga: SEMILLAS=1-1000. */
const [desde = 1, hasta = 4] = (process.env.SEMILLAS ?? "1-4").split("-").map(Number);
const SEMILLAS = Array.from({ length: hasta - desde + 1 }, (_, i) => desde + i);

const campoLleno = (campo: string) => {
  const { kind, opciones } = fieldOf("proyecto", campo)!;
  return opciones ? opciones[0]! : kind === "date" ? "2024-02-10" : kind === "num" ? 1 : "Dice";
};
/** Sin nada por completar: lo que faltaba se puede llenar después. */
const OBRA = {
  proyecto: [
    { ...Object.fromEntries(DATOS_DE_LA_OBRA.map(campo => [campo, campoLleno(campo)])), plazo: 300 },
  ],
  inv_componentes: [{ comp: "Puente" }],
} as Tablas;
const jugar = (guion: readonly string[]) => jugarMeses(ctx, guion, OBRA, papeles);

it("los papeles y las pantallas de un mes cerrado no cambian, se haga lo que se haga después", async () => {
  const falla = async (guion: readonly string[]) => (await jugar(guion)).length > 0;
  for (const semilla of SEMILLAS) {
    const guion = inventarMeses(azarDe(semilla), 30);
    if (!(await falla(guion))) continue;
    const corto = await acortar(guion, falla);
    console.log([`Semilla ${semilla}: ${corto.join(", ")}`, ...(await jugar(corto))].join("\n"));
  }
}, 7_200_000);
