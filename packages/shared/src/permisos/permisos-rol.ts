// Qué cambio de fila admite cada rol de una obra compartida.

import { normaliza, texto } from "../base/leer";
import { cambiaParametro, camposVedadosPresupuestista } from "../cierres/parametros";
import { HISTORIA, loQueEscribe } from "../nube/historia";
import { type DatosSync, soloCambia } from "../sync/filas";
import { GRUPO_TABLA } from "../sync/tablas";
import { esRolObra, type RolObra } from "./roles";

export type ResultadoPermiso = { ok: true } | { ok: false; motivo: string };

export interface CambioPermiso {
  tbl: string;
  /** Datos de la fila en la forma en que viaja, sin id, hlc ni deleted. */
  antes?: DatosSync | null;
  despues?: DatosSync | null;
  deleted: 0 | 1;
  /** Solo para `proyecto`; sin el dato se toma por aprobado. */
  contratoAprobado?: boolean;
}

const PERMITIDO: ResultadoPermiso = { ok: true };
const si = (permitido: boolean, motivo: string): ResultadoPermiso =>
  permitido ? PERMITIDO : { ok: false, motivo };

const referencias = ({ antes, despues }: CambioPermiso) =>
  [antes, despues].flatMap(fila => (fila ? [fila.ref_tbl] : []));
const adjuntaA = (cambio: CambioPermiso, admite: (tabla: string) => boolean) => {
  const tablas = referencias(cambio);
  return tablas.length > 0 && tablas.every(t => typeof t === "string" && admite(t));
};
const grupoDe = (tabla: string) => (Object.hasOwn(GRUPO_TABLA, tabla) ? GRUPO_TABLA[tabla] : undefined);

function permisoRegistro(rol: RolObra, cambio: CambioPermiso): ResultadoPermiso {
  const accion = normaliza(texto(cambio.despues?.accion));
  if (/\b(cierre|cerrar|reapertura|reabrir)\b/.test(accion)) {
    return si(false, "Solo el Administrador o el Residente registran cierres y reaperturas.");
  }
  if (accion.includes("aprob")) {
    const avance = accion.includes("avance");
    const presupuesto = /presupuesto|contrato/.test(accion);
    return si(
      avance !== presupuesto && rol === (avance ? "supervisor" : "presupuestista"),
      "Su rol no puede registrar esta aprobación.",
    );
  }
  const copia = accion.includes("polinomica") && accion.includes("copi");
  return si(!copia || rol === "presupuestista", "Su rol no puede copiar la fórmula polinómica.");
}

/** El supervisor solo escribe ese campo, y en una fila que ya existe. */
function soloCampo(
  cambio: CambioPermiso,
  campo: string,
  sinFila: string,
  otroCampo: string,
): ResultadoPermiso {
  if (!cambio.antes || !cambio.despues || cambio.deleted) return si(false, sinFila);
  return si(soloCambia(cambio.antes, cambio.despues, [campo]), otroCampo);
}

const saldoDelSupervisor = (cambio: CambioPermiso, campo: string) =>
  soloCampo(
    cambio,
    campo,
    "El Supervisor solo registra su saldo de la liquidación en una fila existente.",
    "En la liquidación, el Supervisor solo registra su saldo (R 215.7).",
  );

function permisoSupervisor(cambio: CambioPermiso): ResultadoPermiso {
  switch (cambio.tbl) {
    case "bitacora":
    case "sup_revision":
    case "sup_informe":
      return PERMITIDO;
    case "adjuntos":
      return si(
        adjuntaA(cambio, t => t === "bitacora" || t === "sup_informe"),
        "El Supervisor solo adjunta sustentos a la bitácora y a su informe.",
      );
    case "avances":
      return soloCampo(
        cambio,
        "estado",
        "El Supervisor solo puede aprobar avances (cambiar su estado).",
        "El Supervisor solo puede cambiar el estado de los avances.",
      );
    case "liquidacion_tramite":
      return saldoDelSupervisor(cambio, "saldo_supervisor");
    case "liq_comparativo":
      return saldoDelSupervisor(cambio, "supervisor");
    default:
      return si(
        false,
        "El Supervisor solo edita la bitácora y su informe, aprueba avances y registra su saldo de la liquidación.",
      );
  }
}

const dePresupuesto = (tabla: string) => ["presupuesto", "contrato"].includes(grupoDe(tabla) ?? "");

function permisoPresupuestista(cambio: CambioPermiso): ResultadoPermiso {
  if (cambio.tbl === "proyecto") {
    const antes = cambio.antes ?? {};
    const despues = (!cambio.deleted && cambio.despues) || {};
    const vedados = camposVedadosPresupuestista(cambio.contratoAprobado !== false);
    return si(
      !vedados.some(c => cambiaParametro(c, antes[c], despues[c])),
      "El Presupuestista no cambia parámetros del contrato (régimen, plazo, adelantos, días de atraso, penalidades, retención, reajuste y los demás de «Cambios contractuales»). Pídaselo al Residente o al Administrador.",
    );
  }
  if (dePresupuesto(cambio.tbl)) return PERMITIDO;
  return cambio.tbl === "adjuntos"
    ? si(
        adjuntaA(cambio, dePresupuesto),
        "El Presupuestista solo adjunta sustentos de presupuesto o contrato.",
      )
    : si(false, "El Presupuestista edita presupuesto y contrato; no ejecución ni cierres.");
}

export function permisoEscritura(rol: RolObra, cambio: CambioPermiso): ResultadoPermiso {
  // Cómo era una fila al cerrar un mes lo guarda quien la cambia.
  if (cambio.tbl === HISTORIA) return permisoEscritura(rol, { ...loQueEscribe(cambio.despues), deleted: 0 });
  const grupo = grupoDe(cambio.tbl);
  if (!grupo) return si(false, `Tabla desconocida: ${cambio.tbl}`);
  if (rol === "admin" || rol === "residente") return PERMITIDO;
  if (rol === "lector") return si(false, "El rol Lector no puede modificar la obra.");
  if (grupo === "biblioteca") return si(false, "La biblioteca solo la modifica su propietario.");
  if (!esRolObra(rol)) return si(false, "Rol no válido.");
  if (grupo === "registro") return permisoRegistro(rol, cambio);
  return rol === "supervisor" ? permisoSupervisor(cambio) : permisoPresupuestista(cambio);
}
