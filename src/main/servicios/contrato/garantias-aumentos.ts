// Cuánto debe aumentar la garantía de fiel cumplimiento cada modificación aprobada, y hasta cuándo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { Habiles } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen } from "@marevia/shared/norma/regimen";
import { clave, type Lectura, numero, type Proyecto, proyectoDe } from "../filas";
import { cubre, sumaDeGarantias } from "./garantias-adelantos";
import { fianzasDeFiel, fielExigido } from "./garantias-fiel";
import { incidenciaModificaciones } from "./incidencia";
import { dia } from "./observar";
import { retieneGarantia } from "./retencion-garantia";

export interface AumentoGarantia {
  doc: string;
  tipo: string;
  /** Fecha ISO de aprobación. */
  fecha: string;
  /** Del contrato, con IGV. */
  aumento: number;
  /** El 10 % del aumento, y el del contrato con todos hasta este; nunca más de lo que hoy se debe cubrir. */
  garantia: number;
  exigido: number;
  limite: string;
  /** Días hábiles del plazo. */
  dias: number;
  cumplido: boolean;
  cita: string;
}

export function aumentosGarantia(sesion: Lectura, r: ResultadoMotor, hoy: string): AumentoGarantia[] {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const regimen = claveRegimen(proyecto);
  const original = numero(r.presupuesto.original.tot);
  if (regimen === "Privado" || retieneGarantia(proyecto) || original === null) return [];
  const de30225 = regimen === "Ley 30225";
  const dias = de30225 ? 8 : 10;
  const habiles = new Habiles(proyecto.dias_no_habiles);
  const conMayoresMetrados = !de30225 && proyecto.sistema !== "Suma alzada";

  const aprobados = incidenciaModificaciones(sesion, r).docs.filter(({ estado }) => estado === "Aprobado");
  const aumentos = aprobados
    .filter(({ tipo, fecha, total }) => {
      const aumenta = tipo === "Adicional" || (tipo === "Mayor metrado" && conMayoresMetrados);
      return aumenta && total > 0 && dia(fecha) !== "";
    })
    .map(({ doc, tipo, fecha, total }) => {
      const deducido = aprobados
        .filter(
          d => tipo === "Adicional" && d.tipo === "Deductivo vinculado" && clave(d.vinculado) === clave(doc),
        )
        .reduce((suma, d) => suma + d.total, 0);
      return { doc, tipo, fecha: dia(fecha), aumento: importeVisible(total - deducido) };
    })
    .filter(({ aumento }) => aumento > 0)
    .sort((a, b) => (`${a.fecha}|${a.doc}` < `${b.fecha}|${b.doc}` ? -1 : 1));

  const cubierto = sumaDeGarantias(fianzasDeFiel(sesion, hoy));
  // Con una reducción aprobada, o la obra recibida, se debe menos de lo que pidió cada aumento.
  const debido = fielExigido(sesion, r) ?? Number.POSITIVE_INFINITY;
  let acumulado = original;
  return aumentos.map(documento => {
    acumulado = importeVisible(acumulado + documento.aumento);
    const exigido = Math.min(importeVisible(acumulado * 0.1), debido);
    return {
      ...documento,
      garantia: importeVisible(documento.aumento * 0.1),
      exigido,
      limite: habiles.sumar(documento.fecha, dias),
      dias,
      cumplido: cubre(cubierto, exigido),
      cita: cita(proyecto, "RLGCP 117.1 y 117.4", "RLCE 205.15"),
    };
  });
}
