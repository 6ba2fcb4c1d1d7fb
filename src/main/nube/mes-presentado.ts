// Un servidor que volvió a un respaldo no conoce los cierres de después, y otro pudo escribir en uno de sus meses, o
// cerrarlo otra vez. Quien lo cerró deja el mes como se presentó, y lo sabe quien lo escribió.
import { camposCambiados } from "@marevia/shared/cierres/comparar";
import { verificarReglasCierre } from "@marevia/shared/cierres/contrato";
import { ErrorReglaCierre } from "@marevia/shared/cierres/politica";
import { texto } from "@marevia/shared/leer";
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
  /** Las filas de antes de recibir nada, si el servidor volvió a un respaldo. */
  readonly #antes = new Map<string, readonly FilaObra[]>();
  readonly memoria: Memoria = { mesesAntes: this.#antes };

  constructor(readonly db: ObraDb) {}

  /** Con cada respuesta, antes de escribir lo que trae. */
  mirar(): void {
    const conocida = this.db.getLocal(EPOCA);
    if (this.#antes.size > 0 || !conocida || conocida === crearAlmacen(this.db).epoca()) return;
    for (const tabla of MIRADAS) this.#antes.set(tabla, this.db.listado(tabla));
  }

  /** Da las tablas que cambió. */
  reponer(): string[] {
    const { db } = this;
    const antes = this.#antes;
    // Solo quien lo cerró sabe qué tenía: a los demás pudo llegarles con lo que otro había escrito.
    const siguen =
      antes
        .get("cierres")
        ?.filter(({ id }) => db.obtener("cierres", id) && esDeAqui(db, db.hlcDe("cierres", id))) ?? [];
    const ultimo = siguen.at(-1);
    if (!ultimo || !puedeCerrar(db.rolGuardado().rol ?? "admin")) return [];

    const cambios = (tabla: (typeof MIRADAS)[number]) =>
      cambiosDe(tabla, antes.get(tabla) ?? [], db.listado(tabla));
    const actual = lectorDe(db);
    const lector: LectorObra = {
      ...actual,
      listar: tabla => (tabla === "cierres" ? siguen : actual.listar(tabla)),
    };
    const otroCierre = ({ antes, despues }: CambioFila) =>
      !antes && siguen.some(({ per }) => per === despues?.per);
    const autorizado = cambios("registro").some(({ antes, despues }) => !antes && texto(despues?.doc));
    const ajenos = [
      ...[...FIJAS, ...(autorizado ? [] : CON_DOCUMENTO)]
        .flatMap(cambios)
        .filter(cambio => !admite(lector, cambio)),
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

  /** Si la nube no aceptó lo repuesto, queda para la próxima. */
  alDia(): void {
    if (this.reponer().length > 0) return;
    const epoca = crearAlmacen(this.db).epoca();
    if (this.db.getLocal(EPOCA) === epoca) return;
    this.db.setLocal(EPOCA, epoca);
    this.db.version++;
  }
}
