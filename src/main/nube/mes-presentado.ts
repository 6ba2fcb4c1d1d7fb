// Un servidor que volvió a un respaldo no conoce los cierres de después, y otro pudo escribir en uno de sus meses, o
// cerrarlo otra vez. Quien trae el cierre deja el mes como se presentó, y lo sabe quien lo escribió.
import { camposCambiados } from "@marevia/shared/cierres/comparar";
import { verificarReglasCierre } from "@marevia/shared/cierres/contrato";
import { ErrorReglaCierre } from "@marevia/shared/cierres/politica";
import type { SelloHlc } from "@marevia/shared/hlc";
import { texto } from "@marevia/shared/leer";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { puedeCerrar } from "@marevia/shared/roles";
import type { CambioFila, FilaObra, LectorObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { lectorDe } from "../db/permisos";
import type { Memoria } from "./a-medias";
import { crearAlmacen } from "./almacen";
import { esDeAqui } from "./repetidas";

/** Lo que un mes cerrado no deja cambiar ni con su documento. */
const FIJAS = ["planilla_avance", "avances"] as const;
/** Lo que solo cambia con el documento que lo autoriza, anotado en el registro. */
const CON_DOCUMENTO = ["contrato", "reajuste_indice", "reajuste_monomio"] as const;
const DEL_CIERRE = ["cierre_detalle", "cierres"] as const;
const MIRADAS = [...FIJAS, ...CON_DOCUMENTO, ...DEL_CIERRE, "registro"] as const;

/** La época del servidor con que esta obra quedó al día la última vez. */
const EPOCA = "sync_epoca_meses";
const POSICION = new Set(["ord"]);

function cambiosDe(tbl: string, antes: readonly FilaObra[], despues: readonly FilaObra[]): CambioFila[] {
  const previas = new Map(antes.map(fila => [fila.id, fila]));
  const hay = despues.map(fila => ({ tbl, id: fila.id, antes: previas.get(fila.id) ?? null, despues: fila }));
  for (const { id } of hay) previas.delete(id);
  const faltan = [...previas.values()].map(fila => ({ tbl, id: fila.id, antes: fila, despues: null }));
  return [...hay, ...faltan].filter(cambio => camposCambiados(cambio, POSICION).length > 0);
}

function admite(lector: LectorObra, cambio: CambioFila): boolean {
  try {
    verificarReglasCierre(lector, cambio.tbl, [cambio]);
    return true;
  } catch (error) {
    if (error instanceof ErrorReglaCierre) return false;
    throw error;
  }
}

export class MesesPresentados {
  /** Las filas de antes de recibir nada, hasta quedar al día con un servidor nuevo o que volvió a un respaldo. */
  readonly #antes = new Map<string, readonly FilaObra[]>();
  /** Lo que aquí se escribió y la nube todavía no aceptó: quizá sin conocer el cierre de su mes. */
  readonly #sinSubir = new Set<string>();
  readonly #sellos = new Map<string, SelloHlc | null>();
  /** Los cierres que el respaldo conserva: lo que trae de sus meses es lo que tenían. */
  readonly #conservados = new Set<string>();
  readonly memoria: Memoria = { cierresConservados: this.#conservados };

  constructor(readonly db: ObraDb) {}

  /** Lo que tiene un servidor que volvió a un respaldo, antes de subirle lo demás. */
  mirarRespaldo(filas: readonly FilaNube[]): void {
    this.#conservados.clear();
    for (const { tbl, id, hlc } of filas)
      if (tbl === "cierres" && hlc >= (this.db.hlcDe(tbl, id) ?? "")) this.#conservados.add(id);
  }

  /** Con cada respuesta, antes de escribir lo que trae. */
  alContestar(): void {
    const { db } = this;
    if (this.#antes.size > 0 || db.getLocal(EPOCA) === crearAlmacen(db).epoca()) return;
    for (const tabla of MIRADAS) this.#antes.set(tabla, db.listado(tabla));
    for (const { id } of db.listado("cierres")) this.#sellos.set(id, db.hlcDe("cierres", id));
    const editadas = db.sql.listas(
      "SELECT tbl, row_id FROM outbox JOIN local ON clave = 'sync_fila:' || seq AND json_type(valor, '$.base') IS NOT NULL",
    );
    for (const fila of editadas) this.#sinSubir.add(fila.join(" "));
  }

  /** Los cierres que dicen cómo queda su mes: los que solo se conocían aquí, y los que se hicieron aquí. */
  #queMandan(): readonly FilaObra[] {
    const { db } = this;
    const siguen = this.#antes.get("cierres")?.filter(({ id }) => db.obtener("cierres", id)) ?? [];
    // El que llega escrito otra vez trae su mes, y los anteriores: ya los repuso otro.
    const repuestos = siguen.filter(({ id }) => db.hlcDe("cierres", id) !== this.#sellos.get(id));
    const hasta = Math.max(0, ...repuestos.map(({ per }) => Number(per)));
    return siguen.filter(
      ({ id, per }) =>
        Number(per) > hasta && (!this.#conservados.has(id) || esDeAqui(db, db.hlcDe("cierres", id))),
    );
  }

  /** Da las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    const cierres = this.#queMandan();
    const ultimo = cierres.at(-1);
    if (!ultimo || !puedeCerrar(db.rolGuardado().rol ?? "admin")) return [];

    const actual = lectorDe(db);
    const conCierres = (suyos: readonly FilaObra[]): LectorObra => ({
      ...actual,
      listar: tabla => (tabla === "cierres" ? suyos : actual.listar(tabla)),
    });
    const lector = conCierres(cierres);
    // Lo que aquí esperaba subir en un mes abierto, y otro pasó a uno cerrado, sí vuelve.
    const enMesAbierto = ({ tbl, id, antes }: CambioFila) =>
      antes !== null &&
      FIJAS.some(tabla => tabla === tbl) &&
      admite(lector, { tbl, id, antes: null, despues: antes });
    const cambios = (tabla: (typeof MIRADAS)[number]) =>
      cambiosDe(tabla, this.#antes.get(tabla) ?? [], db.listado(tabla)).filter(
        cambio => !this.#sinSubir.has(`${tabla} ${cambio.id}`) || enMesAbierto(cambio),
      );
    const deOtrosMeses = conCierres(
      db.listado("cierres").filter(otro => !cierres.some(({ per }) => per === otro.per)),
    );
    const otroCierre = ({ antes, despues }: CambioFila) =>
      !antes && cierres.some(({ per }) => per === despues?.per);
    const autorizado = cambios("registro").some(({ antes, despues }) => !antes && texto(despues?.doc));
    const ajenos = [
      ...[...FIJAS, ...(autorizado ? [] : CON_DOCUMENTO)]
        .flatMap(cambios)
        .filter(cambio => !admite(lector, cambio))
        // Lo que aquí había pasado a un mes que otro cerró sin ello no vuelve a él.
        .filter(({ tbl, id, antes, despues }) =>
          admite(deOtrosMeses, { tbl, id, antes: despues, despues: antes }),
        ),
      ...DEL_CIERRE.flatMap(cambios).filter(otroCierre),
    ];
    if (ajenos.length === 0) return [];
    db.transaccion(() => {
      for (const { tbl, id, antes } of ajenos) db.ponerSinVer(tbl, id, antes, true);
      // En un mes cerrado, la nube solo admite lo que llega con un cierre.
      db.ponerSinVer("cierres", ultimo.id, ultimo);
    });
    return [...new Set(ajenos.map(({ tbl }) => tbl))];
  }

  alDia(): void {
    const epoca = crearAlmacen(this.db).epoca();
    if (this.db.getLocal(EPOCA) === epoca) return;
    this.db.setLocal(EPOCA, epoca);
    this.db.version++;
  }
}
