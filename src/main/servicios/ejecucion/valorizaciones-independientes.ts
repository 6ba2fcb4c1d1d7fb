// Las valorizaciones en que se presenta el período de corte: una de la obra principal, una por adicional y una
// de los mayores metrados. Juntas suman lo que el calendario paga.
import { MODIF_INDEPENDIENTE } from "@marevia/engine/compute/modo-cierre";
import { r2 } from "@marevia/shared/base/round";
import { cita, mayoresConGastos } from "@marevia/shared/norma/regimen";
import { clave, type Lectura, leerProyecto, numero, type Proyecto, porResultado, texto } from "../filas";
import { cierresCerrados, detallePorPeriodo } from "../periodos-cerrados";
import { segunElMotor, segunLasLineas } from "./valorizaciones-independientes-bloques";
import { descontar, subtotal } from "./valorizaciones-independientes-descuentos";
import { desdeCierre, guardadoEnCierre } from "./valorizaciones-independientes-guardado";
import { numeradorDe } from "./valorizaciones-independientes-numero";
import { type Citas, rotuloRedondeo, type ValorizacionPorTipo } from "./valorizaciones-independientes-tipos";

const RECALCULADO =
  "Revisar: este período se cerró con una versión anterior del programa, que no guardaba sus valorizaciones independientes; los bloques se recalculan con los datos de hoy (tasas, fórmulas y modificaciones vigentes) y pueden no coincidir con los presentados.";

export function citasIndependientes(proyecto: Proyecto): Citas {
  const norma = cita(proyecto, "RLGCP 210.1", "RLCE 205.14");
  if (mayoresConGastos(proyecto))
    return {
      cita: norma,
      notaMm: "Los gastos generales de los mayores metrados van según contrato (Proyecto).",
    };
  const fuente = cita(
    proyecto,
    "RLGCP 197.2",
    "RLCE 194.2, modificado por el D.S. 162-2021-EF",
    "reglas de la Ley 32069 elegidas en Proyecto",
  );
  return { cita: norma, notaMm: `Los mayores metrados no llevan gastos generales (${fuente}).` };
}

export const valorizacionesIndependientes = porResultado((sesion: Lectura, r): ValorizacionPorTipo => {
  const { proyecto, txt, monto } = leerProyecto(sesion);
  const citas = citasIndependientes(proyecto as Proyecto);
  const per = numero(r.cierre.periodo);
  const conjunta: ValorizacionPorTipo = {
    activo: false,
    per,
    bloques: [],
    consolidado: { sub: 0, igv: 0, tot: 0 },
    redondeo: 0,
    ...citas,
  };
  if (per === null) return conjunta;

  const cierre = cierresCerrados(sesion).get(per);
  const copia = cierre && guardadoEnCierre(cierre);
  if (copia) return desdeCierre(copia, per, descripcionesDelCierre(sesion, per), citas);

  const { modo, partes } = r.valorizacion;
  const fila = r.calendario[per - 1];
  const delCalendario = numero(fila?.sub);
  const porTipo = modo?.independiente ?? txt("modif_val") === MODIF_INDEPENDIENTE;
  if (!porTipo || !fila || delCalendario === null) return conjunta;

  const reajDif = modo?.reajDif ?? r.config.reajDif === true;
  const descuentaAntes = modo?.penAntesIgv ?? r.liquidacion.penalidades?.antesIgv === true;
  const penAntesIgv = descuentaAntes && numero(fila.pen) !== null;
  const penalidad = penAntesIgv ? (numero(fila.pen) ?? 0) : 0;
  const base = r2(delCalendario - penalidad);
  const igv = numero(fila.igv) ?? 0;
  // Un cierre que no guardó su tasa la deja en sus importes.
  const deSusImportes = cierre !== undefined && modo?.origen !== "cierre" && base !== 0;
  const tasa = deSusImportes ? igv / base : (modo?.igv ?? monto("igv"));

  const { bloques, marcas } = partes ? segunElMotor(partes) : segunLasLineas(sesion, r, fila);
  descontar(bloques, fila, { reajDif, penalidad });
  const numerar = numeradorDe(sesion, per);
  for (const bloque of bloques) {
    bloque.numero = numerar(bloque.clave);
    bloque.sub = subtotal(bloque);
    bloque.igv = r2(bloque.sub * tasa);
    bloque.tot = r2(bloque.sub + bloque.igv);
  }

  const consolidado = { sub: base, igv, tot: numero(fila.tot) ?? 0 };
  const diferencia = (campo: "sub" | "tot") =>
    r2(consolidado[campo] - bloques.reduce((s, bloque) => s + bloque[campo], 0));
  const redondeo = diferencia("tot");
  const cuadra = Math.abs(diferencia("sub")) < 0.005 && Math.abs(redondeo) <= 0.005 * bloques.length + 0.0051;
  return {
    activo: true,
    per,
    bloques,
    consolidado,
    redondeo,
    ...citas,
    reajDif,
    penAntesIgv,
    cuadra,
    rotuloRedondeo: rotuloRedondeo(cuadra),
    marcas: [...marcas],
    ...(cierre ? { origen: "recalculado", aviso: RECALCULADO } : { origen: "abierto" }),
  };
});

const descripcionesDelCierre = (sesion: Lectura, per: number): ReadonlyMap<string, string> =>
  new Map((detallePorPeriodo(sesion).get(per) ?? []).map(({ cod, desc }) => [clave(cod), texto(desc)]));
