// Las filas que llegan de la nube y los conflictos con las de este equipo.
import { randomUUID } from "node:crypto";
import { base64Decode } from "@marevia/shared/codec";
import type { SelloHlc } from "@marevia/shared/hlc";
import {
  BORRADA,
  conoce,
  historiaDe,
  LAS_DEMAS,
  LUGAR,
  loEscrito,
  type Sellada,
  selloDeColumna,
  seQuitoSinVer,
  unir,
} from "@marevia/shared/nube/combinar";
import type { Sellos } from "@marevia/shared/nube/formato";
import { abrir } from "@marevia/shared/nube/respuestas";
import { cambiadas, type DatosSync, filaAJson, jsonAFila } from "@marevia/shared/sync/filas";
import { TABLAS_ENTERAS } from "@marevia/shared/sync/tablas";
import type { ValorFila } from "@marevia/shared/tipos";
import { isTableName } from "../../common/schema/index";
import type { FilaDb } from "./filas-db";
import { SalidaDb } from "./salida";

type Datos = Readonly<Record<string, ValorFila | { $b64: string }>>;

interface FilaRemota {
  tbl: string;
  id: string;
  hlc: SelloHlc;
  deleted: boolean | 0 | 1;
  data: Datos | null;
  sellos?: Sellos;
}

export interface FilaConflicto {
  id: string;
  fecha: string;
  tbl: string;
  row_id: string;
  /** Las dos versiones, en JSON. */
  ganador: string;
  perdedor: string;
  hlc_ganador: SelloHlc | null;
  hlc_perdedor: SelloHlc | null;
  origen: string | null;
  visto: number;
}

/** Cómo estaba en la lista y cómo quedó al resolverlo: nulo, si la dejó. */
export interface ConflictoResuelto {
  antes: FilaConflicto;
  despues: FilaConflicto | null;
}

function valoresDe(datos: Datos | null): Record<string, ValorFila> {
  const fila = jsonAFila((datos ?? {}) as DatosSync);
  if (typeof fila.bytes === "string") fila.bytes = base64Decode(fila.bytes);
  return fila;
}

const enJson = (fila: Datos): string =>
  JSON.stringify(filaAJson(fila as Readonly<Record<string, ValorFila>>, []));

/** Una fila con lo que dice de cuándo es cada columna. */
export type FilaSellada = FilaDb & { sellos?: Sellos };

export class RemotasDb extends SalidaDb {
  selladaDe(tabla: string, id: string): FilaSellada | null {
    const fila = this.obtenerDb(tabla, id);
    return fila && ({ ...fila, sellos: this.sellosDe(tabla, id) } as FilaSellada);
  }

  /** Cuándo se escribió esa columna; vacío, si la fila no está ni borrada. */
  selloDe(tabla: string, id: string, columna: string): SelloHlc {
    const fila = this.selladaDe(tabla, id);
    return fila ? selloDeColumna(fila, columna) : "";
  }

  /** Cuándo la escribió alguien, aunque después cambiara sola. */
  escritaEn(tabla: string, id: string, columna: string): SelloHlc {
    const fila = this.selladaDe(tabla, id);
    return fila ? loEscrito(historiaDe(fila, columna)) || selloDeColumna(fila, columna) : "";
  }

  /** Quien todavía la ve en pantalla puede estar escribiendo en ella. */
  laBorroOtro(tabla: string, id: string): boolean {
    const fila = this.obtenerDb(tabla, id);
    return !!fila?.deleted && !this.esPropio(fila.hlc);
  }

  /** Guarda una fila recibida, sin volver a encolarla. Lo que no trae conserva su valor. */
  escribirRemota(
    tabla: string,
    id: string,
    sello: SelloHlc,
    borrada: boolean,
    datos: Datos | null,
    sellos?: Sellos,
  ): void {
    if (!isTableName(tabla)) return;
    const actual = this.obtenerDb(tabla, id);
    const valores = valoresDe(datos);
    const sigue = !!actual && !!actual.deleted === borrada;
    const [antes, ahora] = (sigue ? [actual, { ...actual, ...valores }] : []).map(fila =>
      abrir(tabla, filaAJson(fila)),
    );
    const distintas = cambiadas(antes, ahora);
    const { hlc, deleted } = actual ?? {};
    const suya = sigue && ({ ...antes, hlc, deleted, sellos: this.sellosDe(tabla, id) } as Sellada);
    const llega = { hlc: sello, sellos };
    // La que el programa quitó aquí no la borró nadie.
    const seQuitoSola = suya && !TABLAS_ENTERAS.has(tabla) && seQuitoSinVer(suya);
    const callados = suya && !seQuitoSola ? this.#callados(suya, llega, distintas) : [];
    // En la que se borró, lo que aquí se había escrito después vale más.
    const masViejo = (columna: string) =>
      borrada && suya && selloDeColumna(llega, columna) < selloDeColumna(suya, columna);
    for (const columna of sigue ? distintas : [borrada ? BORRADA : LAS_DEMAS])
      if (!masViejo(columna)) this.sinVer.llego(this.version + 1, tabla, id, columna);
    const propios = callados.length > 0 && { ...sellos, ...Object.fromEntries(callados) };
    const mismas = Object.entries(antes ?? {}).filter(([columna]) => !distintas.includes(columna));
    if (actual)
      this.guardarIguales(tabla, id, suya && !borrada ? this.#iguales(tabla, id, suya, llega, mismas) : {});
    this.guardarSellos(tabla, id, propios || sellos);
    this.reloj.receive(sello);
    // Un sello nuevo no es un cambio de otro equipo: el mes se cierra igual.
    if (sigue && distintas.length === 0)
      this.sql.ejecutar(`UPDATE "${tabla}" SET hlc = ? WHERE id = ?`, sello, id);
    else this.upsertRaw(tabla, { ...actual, ...valores, id }, sello, borrada);
    this.version++;
  }

  /** Lo que se borró o volvió aquí, y llega igual de quien no lo sabía: de dos que la borraron, lo sabrán los dos. */
  #callados(fila: Sellada, llega: Sellada, distintas: readonly string[]): [string, string][] {
    const cuando = selloDeColumna(fila, BORRADA);
    const columnas = fila.deleted
      ? [BORRADA, LUGAR].filter(columna => selloDeColumna(fila, columna) === cuando)
      : fila.sellos?.[BORRADA] && !conoce(llega, BORRADA, cuando)
        ? [BORRADA]
        : [];
    // Lo de aquí va delante, y lo del otro ya se vio.
    const callados = columnas
      .map(columna => [columna, historiaDe(fila, columna)] as const)
      .filter(([, historia]) => this.esPropio(historia))
      .map(([columna, historia]): [string, string] => [
        columna,
        `${historia.split(" ", 1)[0]} ${unir(historia, historiaDe(llega, columna))}`,
      ]);
    if (fila.deleted || callados.length === 0) return callados;
    // Lo que llega con otro valor no volvió con ella.
    return [
      ...callados,
      ...distintas.map((columna): [string, string] => [columna, `${historiaDe(llega, columna)} ${cuando}`]),
    ];
  }

  /**
   * Lo que se escribió aquí y otro puso igual después, quizá solo al reponer un mes cerrado: si un tercero lo cambia sin
   * verlo, lo lee también quien lo escribió.
   */
  #iguales(
    tabla: string,
    id: string,
    fila: Sellada,
    llega: Sellada,
    mismas: readonly [columna: string, valor: unknown][],
  ): Sellos {
    const propia = this.conLoPropio(tabla, id, fila);
    const suyas = mismas
      // Lo que nació vacío no lo escribió nadie.
      .filter(([columna, valor]) => columna !== "ord" && (valor !== null || fila.sellos?.[columna]))
      .map(([columna]) => [columna, selloDeColumna(propia, columna)] as const)
      .filter(([columna, sello]) => this.esPropio(sello) && !conoce(llega, columna, sello));
    return Object.fromEntries(suyas);
  }

  /** Con lo de aquí delante, en lo que otro puso igual. */
  conLoPropio(tabla: string, id: string, fila: Sellada): Sellada {
    const iguales = Object.entries(this.igualesDe(tabla, id))
      .map(([columna, sello]) => [columna, sello, historiaDe(fila, columna)] as const)
      .filter(([, sello, historia]) => !this.esPropio(historia) || historia < sello);
    if (iguales.length === 0) return fila;
    const delante = iguales.map(([columna, sello, historia]) => [columna, `${sello} ${historia}`]);
    return { ...fila, sellos: { [LAS_DEMAS]: fila.hlc, ...fila.sellos, ...Object.fromEntries(delante) } };
  }

  /** Toma la versión del servidor en las filas que no cambiaron desde que se enviaron. */
  alinearRemotas(filas: readonly (FilaRemota & { enviado: SelloHlc })[]): string[] {
    return this.transaccion(() => {
      const tablas = new Set<string>();
      for (const { tbl, id, hlc, deleted, data, sellos, enviado } of filas) {
        if (this.hlcDe(tbl, id) !== enviado) continue;
        this.escribirRemota(tbl, id, hlc, !!deleted, data, sellos);
        tablas.add(tbl);
      }
      return [...tablas];
    });
  }

  /** Guarda las dos versiones, salvo que esa misma pérdida ya conste. */
  registrarConflicto(
    tabla: string,
    id: string,
    ganador: Datos,
    perdedor: Datos,
    selloGanador: SelloHlc | null,
    selloPerdedor: SelloHlc | null,
    origen: string,
  ): void {
    const [gana, pierde] = [ganador, perdedor].map(enJson);
    const perdidas = (queda: string) =>
      cambiadas(JSON.parse(queda), JSON.parse(pierde!)).filter(columna => columna !== "ord");
    // De lo que se escribió de una vez pudo perderse antes solo una parte.
    const previas = this.sql.listas(
      "SELECT ganador FROM conflictos WHERE tbl = ? AND row_id = ? AND hlc_perdedor IS ? AND perdedor = ?",
      tabla,
      id,
      selloPerdedor,
      pierde,
    );
    const constan = new Set(previas.flatMap(([queda]) => perdidas(String(queda))));
    if (previas.length > 0 && perdidas(gana!).every(columna => constan.has(columna))) return;
    this.sql.ejecutar(
      `INSERT INTO conflictos (id, fecha, tbl, row_id, ganador, perdedor, hlc_ganador, hlc_perdedor, origen, visto)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 0)`,
      randomUUID(),
      new Date(this.now()).toISOString(),
      tabla,
      id,
      gana,
      pierde,
      selloGanador,
      selloPerdedor,
      origen,
    );
  }

  conflictos(): FilaConflicto[] {
    return this.sql.filas<FilaConflicto>("SELECT * FROM conflictos ORDER BY fecha DESC, rowid DESC");
  }

  conflictosDe(tabla: string, id: string): FilaConflicto[] {
    return this.sql.filas<FilaConflicto>("SELECT * FROM conflictos WHERE tbl = ? AND row_id = ?", tabla, id);
  }

  olvidarConflicto(id: string): void {
    this.sql.ejecutar("DELETE FROM conflictos WHERE id = ?", id);
    this.version++;
  }

  reponerConflicto(conflicto: FilaConflicto): void {
    const columnas = Object.keys(conflicto);
    this.sql.ejecutar(
      `INSERT OR REPLACE INTO conflictos (${columnas}) VALUES (${columnas.map(() => "?")})`,
      ...Object.values(conflicto),
    );
    this.version++;
  }

  /** Los que se leyeron; otros pudieron llegar mientras tanto. */
  marcarConflictosVistos(ids: readonly string[]): void {
    const { cambios } = this.sql.ejecutar(
      "UPDATE conflictos SET visto = 1 WHERE visto = 0 AND id IN (SELECT value FROM json_each(?))",
      JSON.stringify(ids),
    );
    if (cambios > 0) this.version++;
  }
}
