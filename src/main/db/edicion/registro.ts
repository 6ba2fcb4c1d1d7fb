// El registro de cambios: qué cambió en los datos protegidos, quién y con qué documento.

import { numero } from "@marevia/shared/base/leer";
import type { CambioFila } from "@marevia/shared/base/tipos";
import { esEditable, marcasDe } from "@marevia/shared/catalogo";
import { valorRegistro } from "@marevia/shared/cierres/contrato";
import { esRolObra, NOMBRE_ROL } from "@marevia/shared/permisos/roles";
import { ahoraLocalIso } from "@marevia/shared/texto/hora-local";
import type { ObraDb } from "../filas/obra-db";
import { type NotaRegistro, notasDe } from "./notas-registro";
import { autorDe } from "./permisos";

type Como = "deshacer" | "rehacer";

/**
 * Any value esRolObra does not accept ends as "Propietario", so a session without a recognised
 * role is recorded under that label.
 */
export const rolVisible = (rol: unknown): string => (esRolObra(rol) ? NOMBRE_ROL[rol] : "Propietario");

function detalleDe(nota: NotaRegistro): string {
  const cambio = `${nota.tabla}.${nota.campo}: ${valorRegistro(nota.antes)} → ${valorRegistro(nota.despues)}`;
  // filter(Boolean) drops a missing quien, doc or extra, so no stray separator is left. The cut at
  // 500 characters takes from the end, where extra and doc stand.
  return [nota.quien, cambio, nota.doc, nota.extra].filter(Boolean).join(" · ").slice(0, 500);
}

function escribir(db: ObraDb, notas: readonly NotaRegistro[], { como }: { como?: Como } = {}): void {
  if (!notas.length) return;
  // Author and time are read once, so the rows of one edit share the same fecha, usuario and rol.
  const { usuario, rol } = autorDe(db);
  const comunes = { fecha: ahoraLocalIso(db.now()), usuario, rol: rolVisible(rol) };
  for (const nota of notas)
    db.escribir("registro", {
      ...comunes,
      accion: como ? `${nota.accion} (${como})` : nota.accion,
      per: nota.per ?? null,
      detalle: detalleDe(nota),
      tabla: nota.tabla,
      campo: nota.campo,
      antes: valorRegistro(nota.antes),
      despues: valorRegistro(nota.despues),
      doc: nota.doc || null,
    });
}

export function anotarCambiosProtegidos(
  db: ObraDb,
  tabla: string,
  cambios: readonly CambioFila[],
  { como }: { como?: Como } = {},
): void {
  // verificarPeriodos calls this last, after its rules have let the edit through, and skips it
  // when undoing.
  if (cambios.length > 0 && esEditable(tabla)) escribir(db, notasDe(db, tabla, cambios), { como });
}

type FilaLimpia = { id?: string; [campo: string]: unknown };

/** Una penalidad la aprueba quien escribe su monto, o el valor con que se calcula. */
const conMonto = (fila: FilaLimpia | null): boolean =>
  numero(fila?.monto) !== null || numero(fila?.valor) !== null;

/** Pone quién aprobó cada documento; lo que traiga la fila no cuenta. */
export function sellarAprobaciones(db: ObraDb, tabla: string, filas: readonly FilaLimpia[]): void {
  const { aprobada: aprobados } = marcasDe(tabla);
  if (!aprobados && tabla !== "penalidades") return;
  const { usuario, rol } = autorDe(db);
  const sello = { aprob_por: usuario || null, aprob_rol: rolVisible(rol) };
  for (const fila of filas) {
    // What the row brought is removed before any exit from the loop, so even a row that gets no
    // seal cannot carry its own approver.
    delete fila.aprob_por;
    delete fila.aprob_rol;
    const guardada = fila.id ? db.obtener(tabla, fila.id) : null;
    if (!aprobados) {
      // Only the step from no amount to some amount seals: null to 500 does, a later 500 to 600
      // does not.
      if (!conMonto(guardada) && conMonto(fila)) Object.assign(fila, sello);
      continue;
    }
    if (fila.estado === undefined) continue;
    const estaba = aprobados.includes(String(guardada?.estado));
    const queda = aprobados.includes(String(fila.estado));
    // Only crossing the line matters: entering an approved state seals, leaving it clears both
    // fields, and moving between two approved states adds neither.
    if (queda && !estaba) Object.assign(fila, sello);
    else if (estaba && !queda) Object.assign(fila, { aprob_por: null, aprob_rol: null });
  }
}
