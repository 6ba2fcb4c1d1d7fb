// Al pasar a la versión 2 del cálculo, cada período toma el índice del siguiente. El que se escribió aquí sin saberlo quedó
// en una fila que ya es de otro mes: pasa a la del suyo.
import { ACCION_MIGRACION_V2 } from "@marevia/shared/cierres/contrato";
import { claveUnicaFila } from "@marevia/shared/claves-unicas";
import type { SelloHlc } from "@marevia/shared/hlc";
import { conoce, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaObra, ValorFila } from "@marevia/shared/tipos";
import { ahoraLocalIso } from "../../common/hora-local";
import { porClaveUnica } from "../db/claves-unicas";
import type { ObraDb } from "../db/obra-db";
import { autorDe, editables } from "../db/permisos";
import type { Memoria } from "./a-medias";

const VALORES: Readonly<Record<string, readonly string[]>> = {
  reajuste_indice: ["valor", "valor2", "valor3"],
  reajuste_tipo: ["tipo", "a_cuenta"],
};
const MOTIVO_OTRO_INDICE =
  "La obra pasó a la versión 2 del cálculo y, en el mes de pago, otra persona ya tenía un índice.";

interface Escrito {
  readonly tabla: string;
  readonly fila: FilaObra;
  readonly columna: string;
  readonly sello: SelloHlc;
  /** Lo que había antes, si espera subir. */
  readonly habia: ValorFila | undefined;
  /** Lo que había en el período siguiente. */
  readonly sigue: ValorFila;
}

const enVersion2 = (db: ObraDb): boolean => db.obtener("proyecto", "proyecto")?.version_calculo === "2";

const delPeriodo = (db: ObraDb, tabla: string, fila: FilaObra, per: number): FilaObra | undefined =>
  porClaveUnica(db, tabla)
    .get(claveUnicaFila(tabla, { ...fila, per }))
    ?.at(-1);

export class IndicesCorridos {
  /** Lo que escribió este equipo, como estaba antes de recibir nada. */
  readonly #escritos = new Map<string, Escrito>();
  readonly memoria: Memoria = { indicesEscritos: this.#escritos };

  constructor(private readonly db: ObraDb) {}

  /** Con cada respuesta: mientras se sincroniza también se escribe. */
  alContestar(): void {
    const { db } = this;
    if (enVersion2(db)) return;
    for (const [tabla, columnas] of Object.entries(VALORES)) {
      /** Lo que había antes del primer cambio por subir. */
      const previas = new Map(
        db
          .cambiosPorSubir([tabla])
          .toReversed()
          .map(({ id, antes }) => [id, antes]),
      );
      for (const [clave, filas] of porClaveUnica(db, tabla)) {
        if (clave === null) continue;
        const fila = filas.at(-1)!;
        const siguiente = delPeriodo(db, tabla, fila, Number(fila.per) + 1);
        const previa = previas.get(fila.id);
        const sellada = db.selladaDe(tabla, fila.id)!;
        for (const columna of columnas) {
          const [cual, sello] = [`${fila.id} ${columna}`, selloDeColumna(sellada, columna)];
          // De lo que ya subió se sabe lo que había.
          if (!db.esPropio(sello) || this.#escritos.get(cual)?.sello === sello) continue;
          const [antes, valor, sigue] = [previa, fila, siguiente].map(una => una?.[columna] ?? null);
          const habia = previa !== undefined && antes !== valor ? antes : undefined;
          this.#escritos.set(cual, { tabla, fila, columna, sello, habia, sigue: sigue! });
        }
      }
    }
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    if (this.#escritos.size === 0 || !enVersion2(db) || !Object.keys(VALORES).every(editables(db))) return [];
    const nota = db.listado("registro").find(({ accion }) => accion === ACCION_MIGRACION_V2);
    if (!nota) return [];
    const cambio = db.hlcDe("registro", nota.id)!;
    const enOrden = [...this.#escritos.values()].sort((a, b) => Number(a.fila.per) - Number(b.fila.per));
    return db.transaccion(() => {
      const movidos = enOrden.filter(escrito => this.#aSuMes(escrito, cambio));
      if (movidos.length === 0) return [];
      // Los meses que se cerraron con la versión 1 lo admiten con la misma nota.
      db.escribir("registro", {
        accion: ACCION_MIGRACION_V2,
        fecha: ahoraLocalIso(db.now()),
        usuario: autorDe(db).usuario,
        detalle: "Índices escritos a la vez en otro equipo, corridos al mes de pago",
      });
      return [...new Set([...movidos.map(({ tabla }) => tabla), "registro"])];
    });
  }

  #aSuMes({ tabla, fila, columna, sello, habia, sigue }: Escrito, cambio: SelloHlc): boolean {
    const { db } = this;
    const { id, ord: _, ...datos } = fila;
    // Si otro ya la juntó con la suya, está en esa.
    const aqui = db.obtener(tabla, id) ?? delPeriodo(db, tabla, fila, Number(fila.per));
    if (!aqui) return false;
    const per = Number(fila.per) - 1;
    const suya = delPeriodo(db, tabla, fila, per);
    const [valor, hay] = [fila, suya].map(una => una?.[columna] ?? null) as [ValorFila, ValorFila];
    const propia = db.selladaDe(tabla, aqui.id)!;
    const otro = hay === null ? "" : db.selloDe(tabla, suya!.id, columna);
    const falta = per > 0 && hay !== valor;
    const sinVer =
      selloDeColumna(propia, columna) === sello
        ? habia !== undefined || sello > cambio || (falta && otro <= cambio)
        : !conoce(propia, columna, sello);
    if (!sinVer) return false;
    for (const conflicto of db.conflictosDe(tabla, id))
      if (conflicto.hlc_perdedor === sello) db.olvidarConflicto(conflicto.id);
    const seValorizo = () => db.listado("cierres").some(c => c.ver_calc !== "1" && Number(c.per) >= per);
    // Otra persona también lo había escrito, o lo corrigió después.
    const deOtro = otro > cambio || (habia !== undefined && hay !== habia);
    const seQueda = falta && hay !== null && (deOtro || seValorizo());
    if (seQueda) {
      const despues = { ...suya, [columna]: valor };
      db.registrarConflicto(tabla, suya!.id, suya!, despues, otro, sello, MOTIVO_OTRO_INDICE);
    } else if (falta && suya) db.corregir(tabla, suya.id, { [columna]: valor }, habia !== undefined);
    else if (falta) db.escribir(tabla, { ...datos, per });
    const sobra = aqui[columna] === valor && valor !== sigue;
    if (sobra) db.escribir(tabla, { id: aqui.id, [columna]: sigue });
    return (falta && !seQueda) || sobra;
  }
}
