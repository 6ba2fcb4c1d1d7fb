// Las filas que citan un código que se cambió: lo suyo del presupuesto lo sigue; lo demás se dice al guardar, porque
// queda sin cálculo.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { TABLE_NAMES, TABLES } from "../../common/schema/index";
import type { FilaParcial } from "./filas-db";
import { codigosDeFuente } from "./fuentes";
import type { ObraDb } from "./obra-db";
import type { AvisoCampo } from "./validar-filas";

const MAXIMO = 4;
const DISTINTIVOS = ["par", "cod", "num", "ref", "item"];

const distintivoDe = (fila: FilaObra, citado: string): string =>
  DISTINTIVOS.filter(campo => campo !== citado)
    .map(campo => texto(fila[campo]))
    .find(Boolean) ?? "";

/** Una partida del contrato toma su análisis de la del presupuesto que tiene su mismo código. */
const GEMELAS: Readonly<Record<string, string>> = { partidas: "contrato", contrato: "partidas" };

/** Cada tabla que cita alguno de los códigos, con lo que distingue a sus filas. */
function citasDe(db: ObraDb, fuente: string, codigos: readonly string[], gemela = ""): string[] {
  const buscados = new Set(codigos.map(clave));
  return TABLE_NAMES.flatMap(tabla =>
    TABLES[tabla].fields
      .filter(
        campo => ("fuente" in campo && campo.fuente === fuente) || (tabla === gemela && campo.key === "cod"),
      )
      .flatMap(({ key }) => {
        const filas = (db.listado(tabla) as readonly FilaObra[]).filter(f => buscados.has(clave(f[key])));
        if (filas.length === 0) return [];
        const cuales = [...new Set(filas.map(fila => distintivoDe(fila, key)).filter(Boolean))];
        const resto = cuales.length > MAXIMO ? ` y ${cuales.length - MAXIMO} más` : "";
        return [`${TABLES[tabla].label} (${cuales.slice(0, MAXIMO).join(", ") + resto || filas.length})`];
      }),
  );
}

/** Lo que es suyo: con el código anterior quedaría donde nadie lo ve, o sin cálculo. */
const SIGUEN = {
  partidas: [
    ["apu", "par"],
    ["metrados", "par"],
    ["metrados", "vinc"],
  ],
  recursos: [
    ["apu", "rec"],
    ["cotizaciones", "rec"],
  ],
  subpresupuestos: [
    ["partidas", "subp"],
    ["contrato", "subp"],
    ["gg_desagregado", "pres"],
    ["gg_desagregado", "asig"],
  ],
} as const;
/** Con otro nombre u otra unidad ya es otra cosa, y lo del código anterior no es suyo. */
const IDENTIDAD = ["tipo", "desc", "und"];

interface CitasPorSeguir {
  tabla: string;
  filas: FilaParcial[];
}

/** Las filas que pasan al código nuevo. Ninguna si el anterior sigue en uso o el nuevo ya lo citaba alguna. */
export function citasPorSeguir(
  db: ObraDb,
  tabla: string,
  cambios: readonly CambioFila[],
): readonly CitasPorSeguir[] {
  if (!Object.hasOwn(SIGUEN, tabla)) return [];
  const cambiados = cambios.flatMap(({ antes, despues }) => {
    const [previo, nuevo] = [texto(antes?.cod), texto(despues?.cod)];
    const es = previo && nuevo && clave(previo) !== clave(nuevo);
    return es && IDENTIDAD.every(campo => texto(antes![campo]) === texto(despues![campo]))
      ? { previo: clave(previo), nuevo }
      : [];
  });
  if (cambiados.length === 0) return [];
  const porCodigo = (de: string, campo: string) =>
    agruparPor(db.listado(de) as readonly FilaObra[], fila => clave(fila[campo]));
  const codigos = porCodigo(tabla, "cod");
  const citas = SIGUEN[tabla as keyof typeof SIGUEN].map(([cita, campo]) => ({
    cita,
    campo,
    filas: porCodigo(cita, campo),
  }));
  const siguen = cambiados.filter(
    ({ previo, nuevo }) =>
      !codigos.has(previo) &&
      codigos.get(clave(nuevo))?.length === 1 &&
      !citas.some(({ filas }) => filas.has(clave(nuevo))),
  );
  return citas.map(({ cita, campo, filas }) => ({
    tabla: cita,
    filas: siguen.flatMap(({ previo, nuevo }) =>
      (filas.get(previo) ?? []).map(({ id }) => ({ id, [campo]: nuevo })),
    ),
  }));
}

export function avisosDeCitas(db: ObraDb, tabla: string, cambios: readonly CambioFila[]): AvisoCampo[] {
  return cambios.flatMap(({ id, antes, despues }) => {
    const [previo, nuevo] = [texto(antes?.cod), texto(despues?.cod)];
    if (!previo || !despues || clave(previo) === clave(nuevo)) return [];
    const citas = codigosDeFuente(db, tabla).has(previo) ? [] : citasDe(db, tabla, [previo], GEMELAS[tabla]);
    if (citas.length === 0) return [];
    const mensaje = `«${previo}» ahora es «${nuevo || "(vacío)"}», pero todavía lo usan: ${citas.join("; ")}. Cámbielo también ahí, o deshaga con Ctrl+Z: mientras tanto quedan sin cálculo.`;
    return [{ id, campo: "Código", mensaje }];
  });
}

/** Lo que sigue citando los códigos que la tabla tenía y perdió al borrar filas. */
export function avisoDeBorrados(db: ObraDb, tabla: string, tenia: ReadonlySet<string>): string | null {
  const quedan = codigosDeFuente(db, tabla);
  const faltan = [...tenia].filter(codigo => !quedan.has(codigo));
  const citas = faltan.length > 0 ? citasDe(db, tabla, faltan) : [];
  if (citas.length === 0) return null;
  return `Todavía usan lo que borró: ${citas.join("; ")}. Cámbielo también ahí, o deshaga con Ctrl+Z: mientras tanto quedan sin cálculo.`;
}
