import { beforeAll, describe, expect, it } from "vitest";
import { componer } from "../../composicion";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { estadoRecepcion } from "./recepcion";
import { controlesRecepcion } from "./recepcion-controles";
import { operarRecepcion } from "./recepcion-operar";
import { bloqueoPlanos, cierreConPlanos } from "./recepcion-planos";

type Campos = Parameters<typeof escribir>[2];

beforeAll(componer);

const HOY = "2025-06-30";
const PLIEGO = { resultado: "Pliego de observaciones" };

function abrir(
  proyecto: Campos,
  tablas: Readonly<Record<string, readonly Campos[]>> = {},
  resultado: Parameters<typeof resultadoDePrueba>[0] = {},
) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", regimen: "Ley 32069", plazo: 300, ...proyecto });
  for (const [tabla, filas] of Object.entries(tablas)) escribir(sesion, tabla, ...filas);
  const r = resultadoDePrueba(resultado);
  return { sesion, r, estado: estadoRecepcion(sesion, r, HOY) };
}

describe("los plazos", () => {
  const PASOS = {
    f_solicitud: "2025-03-03",
    f_certificado: "2025-03-07",
    f_comite: "2025-03-12",
    f_subsanacion: "2025-04-01",
    f_opinion_sup: "2025-04-03",
    f_recepcion: "2025-04-10",
  };
  it.each<[string, Campos, object]>([
    [
      "Ley 32069",
      {},
      {
        // El 8 de marzo es sábado.
        limCertificado: "2025-03-10",
        limComite: "2025-03-14",
        limVerificacion: "2025-03-24",
        limOpinion2: "2025-04-07",
        limVerif2: "2025-04-10",
        // Jueves y Viernes Santo no cuentan.
        limInfobras: "2025-04-28",
        limFormato09: "2025-06-09",
      },
    ],
    [
      "Ley 30225",
      { regimen: "Ley 30225", fecha_conv: "2021-07-12" },
      {
        limComite: "2025-03-14",
        limVerificacion: "2025-04-01",
        limOpinion2: "2025-04-04",
        limVerif2: "2025-04-10",
      },
    ],
    [
      "Ley 30225 antes del D.S. 162",
      { regimen: "Ley 30225", fecha_conv: "2021-07-11" },
      { limComite: "2025-03-11" },
    ],
    ["sin régimen, ninguno", { regimen: null }, { limCertificado: null, limFormato09: null }],
  ])("%s", (_, proyecto, plazos) =>
    expect(abrir(proyecto, { recepcion: [PASOS] }).estado).toMatchObject(plazos),
  );

  it("sin solicitud, el certificado se cuenta desde la culminación", () =>
    expect(abrir({ fecha_culminacion: "2025-03-03" }).estado).toMatchObject({
      limCertificado: "2025-03-10",
      estado: "Culminada: falta registrar la solicitud de recepción",
    }));

  it.each([
    [365, "Hacia arriba (a favor del contratista)", "Ley 32069", 37, "(36.5 → 37)"],
    [365, null, "Ley 32069", 36, "(36.5 → 36)"],
    [600, null, "Ley 32069", 40, ""],
    [600, null, "Ley 30225", 45, ""],
  ])(
    "con un plazo de %d días, %s, %s: %d para subsanar",
    (plazo, rec_sub_redondeo, regimen, dias, criterio) => {
      const { estado } = abrir({ plazo, rec_sub_redondeo, regimen });
      expect(estado.plazoSub).toBe(dias);
      expect(estado.criterioSub).toContain(criterio);
    },
  );

  it("la responsabilidad de una aceptación del 29 de febrero termina un día que existe", () =>
    expect(
      abrir({ regimen: "Privado" }, { recepcion: [{ f_aceptacion: "2024-02-29" }] }).estado
        .finResponsabilidad,
    ).toBe("2029-02-28"));
});

it("rige la última recepción total, aunque después haya una parcial", () => {
  const filas: Campos[] = [{ f_recepcion: "2025-04-10" }, { parcial: "Sí", f_recepcion: "2025-05-10" }];
  expect(abrir({}, { recepcion: filas }).estado.recepcion).toBe("2025-04-10");
  const soloParcial = (fecha_culminacion: string | null) =>
    abrir({ fecha_culminacion }, { recepcion: [filas[1]!] }).estado;
  expect(soloParcial("2025-05-02").recepcion).toBe("2025-05-10");
  // La obra sigue: ni se liquida ni se devuelve su garantía.
  for (const culminacion of [null, "2025-06-20"])
    expect(soloParcial(culminacion)).toMatchObject({
      recepcion: null,
      fianzaMinima: null,
      estado: "Recibida en parte el 10/05/2025",
    });
});

it("con el resultado del comité, lo que falta para recibirla es su fecha", () => {
  const fila = { f_certificado: "2025-05-02", f_verificacion: "2025-05-10", resultado: "Acta de recepción" };
  expect(abrir({}, { recepcion: [fila] }).estado.estado).toBe(
    "Con acta de recepción: falta registrar la fecha de recepción",
  );
});

describe("la mora en la subsanación", () => {
  // 30 días desde el 2 de mayo: el 1 de junio es domingo.
  const mora = (f_subsanacion: string | null) =>
    abrir({}, { recepcion: [{ ...PLIEGO, f_pliego: "2025-05-02", f_subsanacion }] });

  it.each([
    ["2025-06-02", 0, false],
    ["2025-06-03", 1, false],
    [null, 28, true],
  ])("subsanadas el %s: %d días", (fecha, diasMoraSub, moraProvisional) =>
    expect(mora(fecha).estado).toMatchObject({ limSubsanacion: "2025-06-02", diasMoraSub, moraProvisional }),
  );

  it("recibida la obra, no sigue corriendo aunque falte la fecha de subsanación", () => {
    const fila = { ...PLIEGO, f_pliego: "2025-05-02", f_subsanacion: null, f_recepcion: "2025-06-12" };
    const { sesion, r, estado } = abrir({}, { recepcion: [fila] });
    expect(estado).toMatchObject({ diasMoraSub: 10, corteMora: "2025-06-12" });
    expect(operarRecepcion(sesion, r, { op: "llevarMora" })).toMatchObject({
      confirmar: expect.stringContaining(
        "falta la fecha de subsanación: se cuenta hasta la recepción, el 12/06/2025",
      ),
    });
  });

  it("se lleva a Penalidades con permiso documentado, y se puede quitar", () => {
    const { sesion, r } = mora("2025-06-05");
    escribir(sesion, "cierres", { per: 1, estado: "Cerrado" });
    const llevar = (confirmado: boolean) => operarRecepcion(sesion, r, { op: "llevarMora", confirmado });
    expect(llevar(false)).toEqual({
      ok: false,
      confirmar: expect.stringContaining(
        "Se registran 3 días de mora en la subsanación de observaciones (vencía el 02/06/2025; subsanado el 05/06/2025)",
      ),
    });
    expect(sesion.db.listado("proyecto")[0]!.dias_mora_rec).toBeNull();
    expect(llevar(true)).toMatchObject({ ok: true });
    expect(sesion.db.listado("proyecto")[0]!.dias_mora_rec).toBe(3);
    expect(llevar(false)).toMatchObject({ ok: true, mensaje: "Penalidades ya tiene esos días de mora." });
    sesion.guardarFilas("recepcion", [
      { id: sesion.db.listado("recepcion")[0]!.id, f_subsanacion: "2025-06-01" },
    ]);
    llevar(true);
    expect(sesion.db.listado("proyecto")[0]!.dias_mora_rec).toBe(0);
  });
});

describe("lo que se devuelve desde la recepción", () => {
  const recibida = (proyecto: Campos, porDescontar = 0) =>
    abrir(
      { ret: 0.1, ret_modo: "Garantía prorrateada (Ley 32069)", ...proyecto },
      { recepcion: [{ f_recepcion: "2025-04-10" }] },
      { presupuesto: { vigente: { tot: 1000.1 } }, liquidacion: { penalidades: { porDescontar } } },
    ).estado;
  it("el 5 % retenido, o nada mientras haya penalidades sin deducir", () => {
    expect(recibida({})).toMatchObject({
      devolucionRetencion: 50.01,
      devolucionEnEspera: null,
      penPorDeducir: 0,
    });
    expect(recibida({}, 20)).toMatchObject({
      devolucionRetencion: null,
      devolucionEnEspera: 50.01,
      penPorDeducir: 20,
    });
    expect(recibida({ regimen: "Ley 30225" })).toMatchObject({ devolucionRetencion: null, penPorDeducir: 0 });
  });
});

describe("los planos post construcción en el último período", () => {
  const cerrar = (bloq_planos: string | null, entregables: readonly Campos[] = []) => {
    const { sesion, r } = abrir({ bloq_planos }, { entregables }, { config: { np: 3 } });
    const hoja = { ...r.cierre, periodo: 3, estado: "LISTO PARA CERRAR", listo: true, condiciones: [] };
    const { listo, condiciones } = cierreConPlanos(hoja, sesion, r);
    return [bloqueoPlanos(sesion, r, 3) !== null, listo, condiciones.map(({ estado }) => estado)];
  };
  it.each([
    ["Sí", [], [true, false, ["Revisar"]]],
    [null, [], [false, true, ["Revisar"]]],
    ["No", [], [false, true, []]],
    ["Sí", [{ tipo: "Plano post construcción" }], [false, true, ["OK"]]],
  ])("exigirlos: %s", (bloq, entregables, esperado) => expect(cerrar(bloq, entregables)).toEqual(esperado));

  it("en un período anterior no se piden", () => {
    const { sesion, r } = abrir({ bloq_planos: "Sí" }, {}, { config: { np: 3 } });
    expect(bloqueoPlanos(sesion, r, 2)).toBeNull();
  });
});

it("una obra privada no recibe ningún aviso de las leyes públicas", () => {
  const { sesion, r } = abrir(
    { regimen: "Privado", bloq_planos: "Sí" },
    {
      recepcion: [{ ...PLIEGO, f_pliego: "2025-01-02", f_recepcion: "2025-04-10" }],
      recepcion_obs: [{ num: "1" }],
    },
  );
  const textos = controlesRecepcion(sesion, r, HOY).map(({ comprobacion }) => comprobacion);
  expect(textos).toEqual([
    expect.stringContaining(
      "La recepción tiene 1 observaciones pendientes o en discrepancia y fecha de recepción",
    ),
    expect.stringContaining("Obra privada: registre la fecha de aceptación"),
  ]);
  expect(textos.join()).not.toMatch(/RLGCP|RLCE|INFOBRAS/);
});

it("dos personas que anotan la recepción con fechas distintas saben cuál rige", () => {
  const con = (...fechas: string[]) => {
    const recepcion = fechas.map(f_recepcion => ({ f_recepcion }));
    const { sesion, r } = abrir({ regimen: "Privado" }, { recepcion });
    return controlesRecepcion(sesion, r, HOY)
      .map(({ comprobacion }) => comprobacion)
      .join();
  };
  expect(con("2025-04-10", "2025-04-11")).toContain("(10/04/2025, 11/04/2025) y rige la del 11/04/2025");
  expect(con("2025-04-10", "2025-04-10")).not.toContain("recepciones totales");
});
