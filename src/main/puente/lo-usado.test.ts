import { rmSync } from "node:fs";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { NombreTabla } from "../../common/schema/index";
import type { ContextoSesion, ObraSesion } from "../db/sesion";
import { abrirObra, type Tablas } from "./obra-de-prueba";
import { PuenteMotor } from "./puente";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

/** Marzo, cerrado con lo que la obra tenía entonces. */
function conMarzoCerrado(tablas: Tablas = {}): { sesion: ObraSesion; motor: PuenteMotor } {
  const sesion = abrirObra(ctx, tablas);
  const motor = new PuenteMotor(
    sesion,
    () => {},
    () => "2024-04-05",
  );
  const hecho = motor.cerrarPeriodo({ usuario: "Ana", fecha: "2024-04-05" });
  expect(hecho.ok ? "" : hecho.detalle || hecho.mensaje).toBe("");
  return { sesion, motor };
}

/** Una celda, la fila entera que se borra o el último paso que se deshace. */
type Paso = readonly [campo: string, valor: string | number | null] | "borrar" | "deshacer";

/** Como en la hoja: cada celda se guarda sola. Devuelve la fila y por qué no se admitió el último paso. */
function teclear(sesion: ObraSesion, tabla: NombreTabla, id: string | null, pasos: readonly Paso[]) {
  let fila = id;
  let rechazo: string | null = null;
  for (const paso of pasos) {
    expect(rechazo).toBeNull();
    try {
      if (paso === "borrar") sesion.borrarFilas(tabla, [fila!]);
      else if (paso === "deshacer") rechazo = sesion.deshacerRehacer("deshacer")?.bloqueados[0] ?? null;
      else fila = sesion.guardarFilas(tabla, [{ ...(fila && { id: fila }), [paso[0]]: paso[1] }]).ids[0]!;
    } catch (error) {
      rechazo = (error as Error).message;
    }
  }
  return { fila: fila!, rechazo };
}

const celdas = (campos: Record<string, string | number | null>): Paso[] => Object.entries(campos);

type Caso = [que: string, tabla: NombreTabla, fila: string | null, pasos: Paso[], rechazo: string | null];

function probar(tablas: Tablas, casos: Caso[]): void {
  it.each(casos)("%s", (_, tabla, fila, pasos, esperado) => {
    const { rechazo } = teclear(conMarzoCerrado(tablas).sesion, tabla, fila, pasos);
    if (esperado === null) expect(rechazo).toBeNull();
    else expect(rechazo).toContain(esperado);
  });
}

const INDICES = [
  { id: "i1", num: 1, per: 1, valor: 210 },
  { id: "i2", num: 2, per: 1, valor: 102 },
];

describe("índices", () => {
  const FIJO = "está cerrado con índices definitivos";
  const conTipo = (tipo?: "Definitivo" | "Provisional"): Tablas => ({
    reajuste_indice: INDICES,
    reajuste_tipo: tipo ? [{ id: "t1", per: 1, tipo }] : [],
  });
  describe("de un mes que cerró sin tipo", () =>
    probar(conTipo(), [
      ["reciben su valor definitivo", "reajuste_indice", "i1", [["valor", 215]], null],
      ["el tipo se elige después", "reajuste_tipo", null, celdas({ per: 1, tipo: "Definitivo" }), null],
      [
        "y se puede deshacer",
        "reajuste_tipo",
        null,
        [...celdas({ per: 1, tipo: "Definitivo" }), "deshacer"],
        null,
      ],
      [
        "o volver a provisional para escribir el valor",
        "reajuste_tipo",
        null,
        celdas({ per: 1, tipo: "Definitivo" }).concat([["tipo", "Provisional"]]),
        null,
      ],
    ]));
  describe("de un mes que cerró con los definitivos", () =>
    probar(conTipo("Definitivo"), [
      ["no cambian", "reajuste_indice", "i1", [["valor", 9]], FIJO],
      ["ni se borran", "reajuste_indice", "i1", ["borrar"], FIJO],
      ["ni su tipo", "reajuste_tipo", "t1", [["tipo", "Provisional"]], FIJO],
    ]));
});

describe("la fórmula", () =>
  probar(
    {
      reajuste_monomio: [
        { id: "m1", num: 1, elem: "Mano de obra", iu: "47", coef: 0.6, io: 200 },
        { id: "m2", num: 2, elem: "IPC", iu: "39", coef: 0.4, io: 100 },
      ],
    },
    [
      ["un coeficiente", "reajuste_monomio", "m1", [["coef", 0.5]], "la fórmula polinómica"],
      [
        "el índice de un adelanto que aún no se amortiza se corrige",
        "reajuste_monomio",
        "m1",
        [
          ["iam", 1191],
          ["iam", 119.1],
        ],
        null,
      ],
    ],
  ));

describe("el adelanto para materiales", () => {
  const adelanto = (id: string, fecha: string, mas = {}) => ({
    id,
    tipo: "Materiales" as const,
    fecha,
    monto: 1000,
    ...mas,
  });
  const obra: Tablas = {
    proyecto: [
      {
        ...{ ad_mat: 2000, fecha_ad_mat: "2024-03-01", mono_mat: 2, amort: "Proporcional", ded_ad: "Sí" },
        amort_mat: "Material utilizado (D.S. 022-80-VC)" as never,
      },
    ],
    reajuste_monomio: [
      { num: 1, elem: "Mano de obra", iu: "47", coef: 0.9, io: 200 },
      { num: 2, elem: "IPC", iu: "39", coef: 0.1, io: 100, iam: 101 },
    ],
    adelantos: [adelanto("a1", "2024-03-01", { mono: 2, iam: 101 }), adelanto("a2", "2024-03-20")],
  };
  probar(obra, [
    [
      "el monto de uno entregado",
      "adelantos",
      "a1",
      [["monto", 9]],
      "El período 1 está cerrado: el adelanto",
    ],
    [
      "el índice con que se amortizó",
      "adelantos",
      "a1",
      [["iam", 9]],
      "El período 1 está cerrado: el adelanto",
    ],
    [
      "el monomio y el índice del que espera su turno",
      "adelantos",
      "a2",
      celdas({ mono: 2, iam: 1191 }).concat([["iam", 119.1]]),
      null,
    ],
    [
      "uno nuevo de un mes cerrado",
      "adelantos",
      null,
      celdas({ tipo: "Materiales", fecha: "2024-03-09", monto: 5 }),
      "El período 1 está cerrado: el adelanto",
    ],
    [
      "escribiéndose, cambia de fecha",
      "adelantos",
      null,
      celdas({ tipo: "Materiales", numero: "3", fecha: "2024-03-09" }).concat(
        celdas({ fecha: "2024-04-09", monto: 5 }),
      ),
      null,
    ],
  ]);
});
