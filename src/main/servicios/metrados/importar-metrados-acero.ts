// Las barras traídas de otra obra se pesan con la tabla de acero con que se midieron, sin cambiar las que ya hay.
import {
  type AceroDiametro,
  normalizarDiam,
  normalizarTablaAcero,
  tablaAcero,
} from "@marevia/shared/metrados/metrados-acero";
import type { FilaMetrado } from "@marevia/shared/metrados/metrados-planilla";

const LONGITUDES = ["gancho", "ganchoEstribo", "empalme"] as const;

const diametrosDe = (filas: readonly FilaMetrado[]): ReadonlySet<string | null> =>
  new Set(filas.filter(({ tipo }) => tipo === "Barra").map(({ diam }) => normalizarDiam(diam)));

interface TablaReunida {
  /** Como se guarda; null si no hay nada que agregar a la de la obra. */
  readonly tabla: string | null;
  /** Los diámetros que las dos obras definen distinto: vale lo de esta. */
  readonly distintos: readonly string[];
}

export function reunirAcero(
  deFuente: unknown,
  deObra: unknown,
  traidas: readonly FilaMetrado[],
  propias: readonly FilaMetrado[],
): TablaReunida {
  const [fuente, obra] = [tablaAcero(deFuente), tablaAcero(deObra)];
  const enUso = diametrosDe(propias);
  const distintos: string[] = [];
  let cambia = false;
  const reunida: Record<string, Partial<AceroDiametro>> = Object.fromEntries(obra);
  for (const diam of diametrosDe(traidas)) {
    const [suyo, propio] = [fuente.get(diam ?? ""), obra.get(diam ?? "")];
    if (!suyo || !propio) continue;
    const libre = !propio.propio && !enUso.has(diam);
    const kgm = libre ? suyo.kgm : propio.kgm;
    const largos = Object.fromEntries(LONGITUDES.map(campo => [campo, propio[campo] ?? suyo[campo]]));
    reunida[suyo.k] = { kgm, ...largos };
    cambia ||= kgm !== propio.kgm || LONGITUDES.some(campo => largos[campo] !== propio[campo]);
    const difiere = LONGITUDES.some(campo => suyo[campo] !== null && suyo[campo] !== largos[campo]);
    if (kgm !== suyo.kgm || difiere) distintos.push(suyo.lbl);
  }
  const revisada = cambia ? normalizarTablaAcero(reunida) : null;
  return { tabla: revisada?.ok ? revisada.json : null, distintos };
}
