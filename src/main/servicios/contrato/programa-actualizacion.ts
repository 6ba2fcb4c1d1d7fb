// En cuánto tiempo se actualiza el programa según el régimen, y la vista de sus versiones.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { uitDeFecha } from "@marevia/shared/norma/datos-anuales";
import { type ConRegimen, cita, claveRegimen } from "@marevia/shared/norma/regimen";
import { aSoles } from "@marevia/shared/texto/moneda";
import { type Lectura, numero, type Proyecto, proyectoDe, texto } from "../filas";
import { base80De, estaBajo80, indicadores80, rotuloBase80 } from "./indicadores-80";
import { dia } from "./observar";
import { cambiosSinAprobar } from "./programa-en-uso";
import { leerSnapshot, programaCongelado, versionesVigentes } from "./programa-versiones";

interface PlazosActualizacion {
  contratista: number;
  supervisor: number;
  /** En días hábiles, salvo en la Ley 30225. */
  entidad: number;
}

const MONTO_MAYOR = 5_000_000;

const plazosActualizacion = (original: number): PlazosActualizacion =>
  original > MONTO_MAYOR
    ? { contratista: 7, supervisor: 7, entidad: 10 }
    : { contratista: 5, supervisor: 5, entidad: 5 };

export interface ReglaActualizacion extends PlazosActualizacion {
  /** La norma, según lo que obliga a actualizar el programa. */
  cita: { readonly ampliacion: string; readonly modificacion: string };
  texto: string;
}

export function reglaActualizacion(proyecto: ConRegimen, original: number): ReglaActualizacion {
  const plazos = plazosActualizacion(original);
  const igual = (norma: string) => ({ ampliacion: norma, modificacion: norma });
  switch (claveRegimen(proyecto)) {
    case "Ley 30225":
      return {
        contratista: 7,
        supervisor: 7,
        entidad: 7,
        cita: { ampliacion: "RLCE 198.7", modificacion: "RLCE 202.1 y 202.3" },
        texto:
          "Actualización del programa (Ley 30225, días calendario): tras una ampliación, el contratista presenta la programación CPM y el calendario actualizados en 7 días desde la notificación de la aprobación, el supervisor los eleva en 7 días y la entidad se pronuncia en 7 días (RLCE 198.7); a pedido del supervisor, el contratista lo actualiza en 7 días y el supervisor lo revisa en 7 días (RLCE 202.1 y 202.3).",
      };
    case "Privado":
      return {
        ...plazos,
        cita: igual("según contrato"),
        texto: "Actualización del programa: plazos según contrato.",
      };
    default:
      return {
        ...plazos,
        cita: igual("RLGCP 192.1"),
        texto: `Actualización del programa (RLGCP 192.1): contratista ${plazos.contratista} días, supervisor ${plazos.supervisor} días, entidad ${plazos.entidad} días hábiles.`,
      };
  }
}

/** En soles, como el límite de que dependen los plazos. */
export const totalOriginal = (proyecto: Proyecto | null, r: ResultadoMotor): number =>
  aSoles(numero(r.presupuesto.original.tot) ?? 0, proyecto);

export function vistaVersiones(sesion: Lectura, r: ResultadoMotor) {
  const proyecto = proyectoDe(sesion);
  const { vigente, acelerado } = versionesVigentes(sesion);
  const {
    contratista,
    supervisor,
    entidad,
    texto: regla,
  } = reglaActualizacion(proyecto, totalOriginal(proyecto, r));
  const base80 = base80De(proyecto);
  const sinElegir = texto(proyecto?.base80) ? "" : " (criterio anterior: elija la base en Proyecto)";
  const fechas = [proyecto?.contrato_fecha, proyecto?.fecha_conv, proyecto?.fecha_ppto, proyecto?.inicio];
  const valorizables = numero(r.config.nv) ?? numero(r.config.np) ?? 1;
  return {
    versiones: sesion.db.listado("programa_version").map(version => {
      const { snapshot, ...fila } = version;
      const congelado = leerSnapshot(version);
      return {
        ...fila,
        total: congelado?.total ?? null,
        tramos: congelado?.tramos.length ?? null,
        vigente: version === vigente || version === acelerado,
      };
    }),
    indicadores: indicadores80(sesion, r)
      .slice(0, Math.max(1, valorizables))
      .map(periodo => ({ ...periodo, bajo80: estaBajo80(periodo.ia) })),
    plazos: { contratista, supervisor, entidadHabiles: entidad, texto: regla },
    uit: uitDeFecha(fechas.find(fecha => dia(fecha))),
    base80,
    rotulo80: `${cita(proyecto, "RLGCP 207", "RLCE 203")} · base: ${rotuloBase80(base80)}${sinElegir}`,
    congelado: programaCongelado(proyecto),
    cambiosSinAprobar: cambiosSinAprobar(sesion),
  };
}
