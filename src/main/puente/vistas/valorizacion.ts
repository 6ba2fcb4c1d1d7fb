// La valorización del período de corte, con su trámite.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import { checklistPeriodo } from "../../servicios/ejecucion/expediente-documentos";
import { notaRedondeo100 } from "../../servicios/ejecucion/redondeo-mensual";
import { expedientesDelPeriodo } from "../../servicios/ejecucion/seace";
import { vistaSupervisor } from "../../servicios/ejecucion/supervisor";
import { CHECKLIST_SUPERVISOR } from "../../servicios/ejecucion/supervisor-informe";
import { estadoValorizaciones, filasTramite } from "../../servicios/ejecucion/valorizacion-tramite";
import { valorizacionesIndependientes } from "../../servicios/ejecucion/valorizaciones-independientes";
import { lineasReajustePropio } from "../../servicios/indices/reajuste-formulas";
import { conSubpPorCod, titulos } from "../../servicios/presupuesto/titulos-periodo";
import { obraDelCorte } from "../al-cerrar";
import { notaValorizacion, textoApp, textosVista } from "../textos";
import { type Contexto, cabeceraCorte } from "./comunes";
import { anexador } from "./filas";

const conEstado = anexador<{ est: string }>();

export const valorizacion = (c: Contexto) => {
  const { sesion, motor, hoy, cab, proyecto } = c;
  // Lo que se presentó de un mes cerrado; su trámite sigue.
  const { r, contractual } = obraDelCorte(sesion, motor, hoy);
  const n = cab.corte ?? 1;
  // El reparto por documento son miles de líneas que la pantalla no muestra: le basta con «independientes».
  const { lineas, partes: _, ...hoja } = r.valorizacion;
  return {
    _cab: cabeceraCorte(c),
    valorizacion: {
      ...textosVista(hoja),
      nota: notaValorizacion(r),
      // De cada línea, solo su estado es del motor: lo demás lo escribió el usuario.
      lineas: conEstado(conSubpPorCod(contractual, lineas, n), ({ est }) => ({ est: textoApp(est) })),
    },
    proyecto,
    calendario: textosVista(r.calendario[n - 1] ?? null),
    reajustePropio: lineasReajustePropio(r, r.calendario[n - 1]),
    titulos: titulos(contractual, n),
    tramite: estadoValorizaciones(sesion, c.r, hoy),
    tramiteFilas: filasTramite(sesion, c.r, hoy),
    valEstado: sesion.db.listado("val_estado").find(({ per }) => per === n) ?? null,
    expediente: checklistPeriodo(sesion, n),
    independientes: valorizacionesIndependientes(contractual, r),
    expedientes: expedientesDelPeriodo(sesion, c.r, hoy, n),
    supervisor: vistaSupervisor(contractual, r, hoy),
    checklistSup: CHECKLIST_SUPERVISOR,
    reajDif: modoValorizacion(r).reajDif,
    notaRedondeo100: notaRedondeo100(r, n),
  };
};
