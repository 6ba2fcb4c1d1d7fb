import { describe, expect, it } from "vitest";
import { closePeriod } from "../ops/cierres";
import type { EntradaParcial, FilaCal, ObraInput } from "../tipos";
import { compute, diferenciasPartesFinales, resultadoConParametrosDelCierre } from ".";
import { historicoDe } from "./historico";
import { aplicar, type Campos, preparar, proyecto, tabla } from "./obra-de-prueba";

const HOY = { hoy: "2025-03-15" };
const ADELANTO = { tipo: "Materiales", monto: 100, fecha: "2025-01-05" };

/** S/ 10,000 de costo directo en tres meses; en el primero se ejecutan 4,000 y el índice sube 10 %. */
const obra = (campos: Campos = {}): EntradaParcial => ({
  proyecto: proyecto({
    ...{ nombre: "Obra", codigo: "O-1", moneda: "PEN", regimen: "Ley 32069", inicio: "2025-01-01" },
    ...{ plazo: 90, gg: 0.1, ut: 0, igv: 0.18, ret: 0, amort: "Proporcional", base_io: "1992" },
    ...{ reaj: "Sí", reaj_base: "Valorización (CD+GG+U)", ded_ad: "No" },
    ...campos,
  }),
  contrato: tabla([
    {
      ...{ item: "01", cod: "P", desc: "Muro", und: "m2", cbase: 100, pu: 100, origen: "Base" },
      ...{ doc: "Contrato", fecha: "2024-12-20", estado: "Aprobado" },
    },
  ]),
  programa: tabla([{ par: "P", ini: 1, dur: 3 }]),
  avances: tabla([{ fecha: "2025-01-20", par: "P", cant: 40, estado: "Aprobado", doc: "Parte" }]),
  reajusteMonomios: tabla([{ num: 1, elem: "Acero", iu: "03", coef: 1, io: 100 }]),
  reajusteIndices: tabla([{ num: 1, per: 1, valor: 110 }]),
  reajusteTipos: tabla([{ per: 1, tipo: "Provisional" }]),
});

const cerrada = (): EntradaParcial =>
  aplicar(obra(), closePeriod(obra(), 1, { fecha: "2025-02-05T10:00:00", usuario: "Ana" }));
const conProyecto = (o: EntradaParcial, campos: Campos): EntradaParcial => ({
  ...o,
  proyecto: Object.freeze({ ...o.proyecto!, ...campos }),
});

it("una obra sin datos se calcula y dice qué le falta", () => {
  const r = compute({}, HOY);
  expect(r.config).toMatchObject({ ok: false, mensaje: "Falta: nombre", horizonte: 36 });
  expect([r.partidas, r.calendario.length]).toEqual([[], 36]);
});

it("al índice de un adelanto para materiales sin enlace le falta ese dato, no todo el cálculo", () => {
  const material = {
    ...{ amort_mat: "Material utilizado (D.S. 022-80-VC)", ad_mat: 1000, mono_mat: 1 },
    fecha_ad_mat: "2026-02-10",
  };
  const razon = (enlace: number | null) => {
    const monomios = [{ num: 1, elem: "Acero", iu: "03", coef: 1, io: 400, iam: 88, iu_dic25: enlace }];
    return compute({ ...obra(material), reajusteMonomios: tabla(monomios) }, HOY).reajuste.imaImoMat;
  };
  // Io = 400 en base 1992 son 400 × 100 ÷ 500 = 80 en base 2025.
  expect([razon(500), razon(null)]).toEqual([1.1, "#N/A"]);
});

it("varios adelantos para materiales se revisan cada uno con su índice", () => {
  const material = {
    ...{ amort_mat: "Material utilizado (D.S. 022-80-VC)", ad_mat: 1000, mono_mat: 1 },
    fecha_ad_mat: "2025-01-10",
  };
  const razon = (iam: number | null) => {
    const pago = (fecha: string, suyo: number | null) => ({
      tipo: "Materiales",
      fecha,
      monto: 500,
      mono: 1,
      iam: suyo,
    });
    const adelantos = tabla([pago("2025-01-10", 105), pago("2025-02-10", iam)]);
    return compute({ ...obra(material), adelantos }, HOY).reajuste.imaImoMat;
  };
  // El que falta se pide en Garantías y oferta: al monomio no le falta nada.
  expect([razon(130), razon(null)]).toEqual([1.3, 1.05]);
});

describe("un período cerrado", () => {
  it("se compara con los índices de hoy y las reglas de su cierre", () => {
    const definitivo = { ...cerrada(), reajusteIndices: tabla([{ num: 1, per: 1, valor: 120 }]) };
    // Valorización 4,400: el reajuste pasa de 440 a 880.
    expect(compute(definitivo, HOY).calendario[0]).toMatchObject({ reaj: 440, rsug: 440 });
    // Sobre el costo directo serían 360, pero al cerrar se reajustaba la valorización.
    const otraBase = conProyecto(definitivo, { reaj_base: "Costo directo" });
    expect(compute(otraBase, HOY).calendario[0]!.rsug).toBe(440);
  });

  it("se puede ver todo el resultado con los parámetros de su cierre", () => {
    const r = compute(conProyecto(cerrada(), { gg: 0.2 }), HOY);
    const deEntonces = resultadoConParametrosDelCierre(r, 1);
    expect([r.presupuesto.original.gg, deEntonces.presupuesto.original.gg]).toEqual([2000, 1000]);
    expect(resultadoConParametrosDelCierre(r, 1)).toBe(deEntonces);
    expect(resultadoConParametrosDelCierre(r, 2)).toBe(r);
  });

  it("da el punto de partida de los metrados finales", () => {
    const r = compute(cerrada(), HOY);
    const lineas = diferenciasPartesFinales(r, [
      { cod: " p ", final: 45 },
      { cod: "Z", final: 1 },
    ]);
    expect(lineas).toMatchObject([{ cod: "P", tipo: "OP", cant: 5, cd: 500 }]);
  });
});

describe("cuándo se recalcula un período cerrado", () => {
  const recalculos = (o: EntradaParcial, periodos: number[]) => {
    const { ctx } = preparar(o);
    const entradas: ObraInput[] = [];
    const historico = historicoDe(ctx, [], input => {
      entradas.push(input);
      return [{ per: 1 }, { per: 2 }] as FilaCal[];
    });
    return { filas: periodos.map(historico), entradas };
  };

  it("no mientras sigan sus parámetros y sus adelantos; una vez por cada combinación distinta", () => {
    expect(recalculos(cerrada(), [1, 2])).toEqual({ filas: [null, null], entradas: [] });
    const [cierre] = cerrada().cierres!;
    const dos = {
      ...cerrada(),
      cierres: Object.freeze([cierre!, Object.freeze({ ...cierre!, id: "c2", per: 2 })]),
    };
    const { filas, entradas } = recalculos(conProyecto(dos, { igv: 0.1 }), [1, 2]);
    expect(filas.map(f => f?.per)).toEqual([1, 2]);
    expect(entradas.map(e => e.proyecto.igv)).toEqual([0.18]);
  });

  it("un adelanto registrado después no entra en el cálculo de su cierre", () => {
    const antes = { ...obra(), adelantos: tabla([ADELANTO]) };
    const cierre = closePeriod(antes, 1, { fecha: "2025-02-05T10:00:00", usuario: "Ana" });
    const despues = { ...aplicar(antes, cierre), adelantos: tabla([ADELANTO, { ...ADELANTO, monto: 50 }]) };
    expect(recalculos(despues, [1]).entradas.map(e => e.adelantos.length)).toEqual([1]);
  });
});
