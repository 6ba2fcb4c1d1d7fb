// La valorización del período de corte, con su trámite.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { numero } from "@marevia/shared/leer";
import { r2 } from "@marevia/shared/round";
import { f2 } from "../../../common/formato-num";
import { checklistPeriodo } from "../../servicios/ejecucion/expediente-documentos";
import { expedientesDelPeriodo } from "../../servicios/ejecucion/seace";
import { vistaSupervisor } from "../../servicios/ejecucion/supervisor";
import { CHECKLIST_SUPERVISOR } from "../../servicios/ejecucion/supervisor-informe";
import { estadoValorizaciones, filasTramite } from "../../servicios/ejecucion/valorizacion-tramite";
import { valorizacionesIndependientes } from "../../servicios/ejecucion/valorizaciones-independientes";
import { conSubpPorCod } from "../../servicios/presupuesto/subpresupuestos";
import { textoApp, textosVista } from "../textos";
import { type Contexto, cabeceraCorte, titulos } from "./comunes";
import { anexador } from "./filas";

const monto = (v: unknown): number => numero(v) ?? 0;

/** Al 100 %, los céntimos que el redondeo de cada mes deja entre lo valorizado y el presupuesto. */
function notaRedondeo100({ presupuesto, calendario }: ResultadoMotor, n: number): string | null {
  const { cd, ut, sub } = presupuesto.vigente;
  let ejecutado = 0;
  let utilidad = 0;
  let valorizado = 0;
  for (const fila of calendario.slice(0, n)) {
    ejecutado = r2(ejecutado + monto(fila.cde));
    utilidad = r2(utilidad + monto(fila.ut));
    valorizado = r2(valorizado + monto(fila.v));
  }
  if (monto(cd) <= 0 || Math.abs(monto(cd) - ejecutado) >= 0.005) return null;
  const difUtilidad = r2(monto(ut) - utilidad);
  const diferencia = r2(monto(sub) - valorizado);
  if (Math.abs(difUtilidad) < 0.01 && Math.abs(diferencia) < 0.01) return null;
  return `Ejecución acumulada al 100 %: la suma de valorizaciones (${f2(valorizado)}; utilidad ${f2(utilidad)}) difiere en ${f2(diferencia)} del presupuesto vigente (${f2(monto(sub))}; utilidad ${f2(monto(ut))}) por el redondeo mensual al céntimo. El detalle queda expuesto en Liquidación del contrato (F-01).`;
}

const conEstado = anexador<{ est: string }>();

export const valorizacion = (c: Contexto) => {
  const { sesion, r, hoy, cab, proyecto } = c;
  const n = cab.corte ?? 1;
  // El reparto por documento son miles de líneas que la pantalla no muestra: le basta con «independientes».
  const { lineas, partes: _, ...hoja } = r.valorizacion;
  return {
    _cab: cabeceraCorte(c),
    valorizacion: {
      ...textosVista(hoja),
      // De cada línea, solo su estado es del motor: lo demás lo escribió el usuario.
      lineas: conEstado(conSubpPorCod(sesion, lineas), ({ est }) => ({ est: textoApp(est) })),
    },
    proyecto,
    calendario: textosVista(r.calendario[n - 1] ?? null),
    titulos: titulos(sesion),
    tramite: estadoValorizaciones(sesion, r, hoy),
    tramiteFilas: filasTramite(sesion, r, hoy),
    valEstado: sesion.db.listado("val_estado").find(({ per }) => per === n) ?? null,
    expediente: checklistPeriodo(sesion, n),
    independientes: valorizacionesIndependientes(sesion, r),
    expedientes: expedientesDelPeriodo(sesion, r, hoy, n),
    supervisor: vistaSupervisor(sesion, r, hoy),
    checklistSup: CHECKLIST_SUPERVISOR,
    reajDif: modoValorizacion(r).reajDif,
    notaRedondeo100: notaRedondeo100(r, n),
  };
};
