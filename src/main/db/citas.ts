// Las filas que citan un código que se cambió: lo suyo del presupuesto lo sigue; lo demás se dice al guardar, porque
// queda sin cálculo.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { type NombreTabla, TABLE_NAMES, TABLES } from "../../common/schema/index";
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

interface Citante {
  tabla: NombreTabla;
  campo: string;
  porCodigo: ReadonlyMap<string, readonly FilaObra[]>;
}

/** Los campos que citan a la tabla, con sus filas por código. */
const citantesDe = (db: ObraDb, fuente: string, gemela = ""): Citante[] =>
  TABLE_NAMES.flatMap(tabla =>
    TABLES[tabla].fields
      .filter(
        campo => ("fuente" in campo && campo.fuente === fuente) || (tabla === gemela && campo.key === "cod"),
      )
      .map(({ key }) => ({ tabla, campo: key, porCodigo: agrupadas(db, tabla, key) })),
  );

const agrupadas = (db: ObraDb, tabla: string, campo: string) =>
  agruparPor(db.listado(tabla) as readonly FilaObra[], fila => clave(fila[campo]));

/** Cada tabla que cita alguno de los códigos, con lo que distingue a sus filas. */
const citasDe = (citantes: readonly Citante[], codigos: readonly string[]): string[] =>
  citantes.flatMap(({ tabla, campo, porCodigo }) => {
    const filas = codigos.flatMap(codigo => porCodigo.get(clave(codigo)) ?? []);
    if (filas.length === 0) return [];
    const cuales = [...new Set(filas.map(fila => distintivoDe(fila, campo)).filter(Boolean))];
    const resto = cuales.length > MAXIMO ? ` y ${cuales.length - MAXIMO} más` : "";
    return `${TABLES[tabla].label} (${cuales.slice(0, MAXIMO).join(", ") + resto || filas.length})`;
  });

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

/** Las filas que pasan al código nuevo. Ninguna si el anterior sigue en uso o el nuevo ya lo citaba otra. */
export function citasPorSeguir(
  db: ObraDb,
  tabla: string,
  cambios: readonly CambioFila[],
): readonly CitasPorSeguir[] {
  if (!Object.hasOwn(SIGUEN, tabla)) return [];
  const cambiados = cambios.flatMap(({ antes, despues }) => {
    const [previo, nuevo] = [texto(antes?.cod), texto(despues?.cod)];
    const es = previo && nuevo && previo !== nuevo;
    return es && IDENTIDAD.every(campo => texto(antes![campo]) === texto(despues![campo]))
      ? { previo: clave(previo), nuevo }
      : [];
  });
  if (cambiados.length === 0) return [];
  const codigos = agrupadas(db, tabla, "cod");
  const citas = SIGUEN[tabla as keyof typeof SIGUEN].map(([cita, campo]) => ({
    cita,
    campo,
    filas: agrupadas(db, cita, campo),
  }));
  // Los códigos que se corren o se intercambian de una vez dejan libre el que otro toma; si uno se queda, también el
  // que iba a su lugar.
  const dejados = new Set(cambiados.map(({ previo }) => previo));
  const tomados = new Set(cambiados.map(({ nuevo }) => clave(nuevo)));
  let siguen = cambiados;
  for (let eran = -1; eran !== siguen.length; ) {
    eran = siguen.length;
    // Al derecho y al revés: una fila de miles que se corre se resuelve en dos vueltas.
    siguen = siguen.toReversed().filter(({ previo, nuevo }) => {
      const sigue =
        (!codigos.has(previo) || tomados.has(previo)) &&
        codigos.get(clave(nuevo))?.length === 1 &&
        (dejados.has(clave(nuevo)) || !citas.some(({ filas }) => filas.has(clave(nuevo))));
      if (!sigue) {
        dejados.delete(previo);
        tomados.delete(clave(nuevo));
      }
      return sigue;
    });
  }
  return citas.map(({ cita, campo, filas }) => ({
    tabla: cita,
    filas: siguen.flatMap(({ previo, nuevo }) =>
      (filas.get(previo) ?? []).map(({ id }) => ({ id, [campo]: nuevo })),
    ),
  }));
}

export function avisosDeCitas(db: ObraDb, tabla: string, cambios: readonly CambioFila[]): AvisoCampo[] {
  const tomados = new Set(cambios.map(({ despues }) => clave(despues?.cod)));
  let citantes: readonly Citante[] | undefined;
  return cambios.flatMap(({ id, antes, despues }) => {
    const [previo, nuevo] = [texto(antes?.cod), texto(despues?.cod)];
    if (!previo || !despues || clave(previo) === clave(nuevo)) return [];
    // Lo suyo se fue con él, pero su gemela ahora corresponde a la fila que tomó su código.
    const relevado = tomados.has(clave(previo));
    if (!relevado && codigosDeFuente(db, tabla).has(previo)) return [];
    citantes ??= citantesDe(db, tabla, GEMELAS[tabla]);
    const citas = citasDe(relevado ? citantes.filter(c => c.tabla === GEMELAS[tabla]) : citantes, [previo]);
    if (citas.length === 0) return [];
    const mensaje = `«${previo}» ahora es «${nuevo || "(vacío)"}», pero todavía lo usan: ${citas.join("; ")}. Cámbielo también ahí, o deshaga con Ctrl+Z: mientras tanto ${relevado ? "toman lo de otra fila" : "quedan sin cálculo"}.`;
    return [{ id, campo: "Código", mensaje }];
  });
}

/** Lo que sigue citando los códigos que la tabla tenía y perdió al borrar filas. */
export function avisoDeBorrados(db: ObraDb, tabla: string, tenia: ReadonlySet<string>): string | null {
  const quedan = codigosDeFuente(db, tabla);
  const faltan = [...tenia].filter(codigo => !quedan.has(codigo));
  const citas = faltan.length > 0 ? citasDe(citantesDe(db, tabla), faltan) : [];
  if (citas.length === 0) return null;
  return `Todavía usan lo que borró: ${citas.join("; ")}. Cámbielo también ahí, o deshaga con Ctrl+Z: mientras tanto quedan sin cálculo.`;
}
