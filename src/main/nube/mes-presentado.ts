// Un servidor que volvió a un respaldo no conoce los cierres de después, y otro pudo escribir en uno de sus meses, o
// cerrarlo otra vez. Quien trae el cierre deja el mes como se presentó, y lo sabe quien lo escribió. Lo mismo si otro lo
// reabrió antes de que la nube supiera que se presentó.
import { esAnotacionDelMes, lasQueAutorizan, tablasQueAutoriza } from "@marevia/shared/cierres/anotaciones";
import { camposCambiados, conCambios } from "@marevia/shared/cierres/comparar";
import { rechazoDeCierre, valorRegistro } from "@marevia/shared/cierres/contrato";
import { alimentaElCierre } from "@marevia/shared/cierres/politica";
import {
  DEL_CIERRE,
  esDelCierre,
  esTramite,
  rechazoDeReapertura,
  TRAMITES,
} from "@marevia/shared/cierres/reapertura";
import { texto } from "@marevia/shared/leer";
import { combinar, LUGAR, type Sellada, selloDeColumna } from "@marevia/shared/nube/combinar";
import { claveFila, type FilaNube } from "@marevia/shared/nube/formato";
import { puedeCerrar } from "@marevia/shared/roles";
import { type DatosSync, filaAJson, jsonAFila } from "@marevia/shared/sync/filas";
import { TABLAS_OBRA } from "@marevia/shared/sync/tablas";
import type { CambioFila, FilaObra, LectorObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { lectorDe } from "../db/permisos";
import { crearAlmacen, type Juntar } from "./almacen";
import { esOtraVezPagado, otraVezPagado } from "./pagado-dos-veces";
import { quitarSinVer } from "./repetidas";

/** Lo que un mes cerrado no deja cambiar ni con su documento. */
const FIJAS = ["planilla_avance", "avances"] as const;
const esFija = (tabla: string) => FIJAS.some(fija => fija === tabla);
/** Lo que solo cambia con el documento que lo autoriza, anotado en el registro. */
const CON_DOCUMENTO = TABLAS_OBRA.filter(
  tabla => alimentaElCierre(tabla) && !esFija(tabla) && !esDelCierre(tabla),
);
const MIRADAS = [...FIJAS, ...CON_DOCUMENTO, ...DEL_CIERRE, ...TRAMITES, "registro"] as const;

/** La época del servidor con que esta obra quedó al día la última vez. */
const EPOCA = "sync_epoca_meses";
const POSICION = new Set(["ord"]);

const comoCambio = ({ tbl, id, deleted, data }: FilaNube): CambioFila => ({
  tbl,
  id,
  antes: null,
  despues: deleted ? null : ({ ...jsonAFila(data ?? {}), id } as FilaObra),
});

const comoViaja = ({ hlc, sellos }: Sellada, { id, ...fila }: FilaObra): FilaNube => ({
  ...{ tbl: "avances", id, hlc, deleted: 0, data: filaAJson(fila) },
  ...(sellos && { sellos }),
});

function cambiosDe(tbl: string, antes: readonly FilaObra[], despues: readonly FilaObra[]): CambioFila[] {
  const previas = new Map(antes.map(fila => [fila.id, fila]));
  const hay = despues.map(fila => ({ tbl, id: fila.id, antes: previas.get(fila.id) ?? null, despues: fila }));
  for (const { id } of hay) previas.delete(id);
  const faltan = [...previas.values()].map(fila => ({ tbl, id: fila.id, antes: fila, despues: null }));
  return [...hay, ...faltan].filter(cambio => camposCambiados(cambio, POSICION).length > 0);
}

const admite = (lector: LectorObra, cambio: CambioFila, notas: readonly FilaObra[] = []): boolean => {
  const suyas = notas.filter(nota => tablasQueAutoriza(nota).includes(cambio.tbl));
  return rechazoDeCierre(lector, cambio, suyas) === null;
};

/** Si esa nota del registro dice el valor que el cambio dejó. Del programa dice solo cuántas filas cambiaron. */
function anota({ tabla, campo, per, despues }: FilaObra, cambio: CambioFila): boolean {
  const columna = texto(campo);
  const fila = cambio.despues ?? cambio.antes;
  if (tabla !== cambio.tbl || (per !== null && per !== fila?.per)) return false;
  if (tabla === "programa") return true;
  return (
    camposCambiados(cambio, POSICION).includes(columna) &&
    valorRegistro(cambio.despues?.[columna]) === despues
  );
}

export class MesesPresentados {
  /** Las filas de antes de recibir nada, hasta quedar al día con un servidor nuevo o que volvió a un respaldo. */
  readonly #antes = new Map<string, readonly FilaObra[]>();
  /** Lo que aquí se escribió y la nube todavía no aceptó, quizá sin conocer el cierre de su mes, y lo que ella tenía. */
  readonly #sinSubir = new Map<string, FilaObra | null>();
  /** Los cierres que esperaban subir. */
  readonly #nuevos = new Map<string, FilaObra>();
  /** Los cierres que otro quitó sin saber que aquí se presentaron. */
  readonly #reabiertos = new Set<string>();
  /** Los meses que aquí se reabrieron y la nube tiene cerrados. */
  readonly #reabiertosAqui = new Set<unknown>();
  /** Los meses de los que se quitó un cierre de más. */
  readonly #repetidos = new Set<unknown>();
  /** Lo que tenía la obra antes de una sincronización que se cortó, y los cierres de aquí que ceden su lugar. */
  readonly memoria = { deAntes: new Map<string, CambioFila>(), ceden: new Map<string, CambioFila>() };

  constructor(readonly db: ObraDb) {}

  /** Los meses suben ya como se presentaron: después de su cierre, solo los cambia quien puede cerrar. */
  mirarRespaldo(respaldo: readonly FilaNube[], juntar: Juntar): void {
    const { db } = this;
    for (const { id } of this.#reabiertosSinSaber(respaldo)) this.#reabiertos.add(id);
    for (const { tbl, id, hlc, deleted, data } of respaldo)
      if (tbl === "cierres" && !deleted && !db.obtener(tbl, id) && hlc < (db.hlcDe(tbl, id) ?? ""))
        this.#reabiertosAqui.add(data?.per);
    for (const [fila, cambio] of this.#loDeOtros(respaldo)) {
      const reponer = () => this.#reponer(cambio);
      if (fila) juntar(fila, reponer);
      else reponer();
    }
  }

  #reponer({ tbl, id, antes, despues }: CambioFila): void {
    if (tbl === "cierres" && !antes) {
      this.#repetidos.add(despues!.per);
      quitarSinVer(this.db, tbl, despues!, "superada");
    } else if (tbl !== "proyecto") this.db.ponerSinVer(tbl, id, antes, true);
    else {
      const fijados = camposCambiados({ antes, despues }).map(campo => [campo, antes![campo]]);
      this.db.corregir(tbl, id, Object.fromEntries(fijados), false);
    }
  }

  cambiaUnMes = (filas: readonly FilaNube[]): boolean =>
    this.reabreUnPresentado(filas) || this.#loDeOtros(filas).length > 0;

  /** Lo que esas filas cambian en un mes presentado, con lo que tenía. */
  #loDeOtros(filas: readonly FilaNube[]): (readonly [FilaNube | undefined, CambioFila])[] {
    this.#recordar();
    const { db } = this;
    const otras = filas.filter(
      ({ tbl, id, hlc }) =>
        this.#antes.has(tbl) && hlc > (db.hlcDe(tbl, id) ?? "") && !this.#sinSubir.has(`${tbl} ${id}`),
    );
    const tablas = new Map(
      [...this.#antes].map(([tabla, suyas]) => {
        const cambios = otras.filter(({ tbl }) => tbl === tabla).map(comoCambio);
        return [tabla, conCambios(suyas, cambios, "despues")];
      }),
    );
    const listar = (tabla: string) => tablas.get(tabla) ?? db.listado(tabla);
    const obtener = (tabla: string, id: string) => listar(tabla).find(fila => fila.id === id) ?? null;
    const porClave = new Map(otras.map(otra => [claveFila(otra), otra]));
    const lector = { listar, obtener };
    const sellada = (id: string) => porClave.get(claveFila({ tbl: "avances", id }));
    return this.#ajenos(lector, this.#queMandan(lector), sellada).map(cambio => [
      porClave.get(claveFila(cambio)),
      cambio,
    ]);
  }

  /** Con cada respuesta, antes de escribir lo que trae. */
  alContestar(): void {
    const { db } = this;
    if (this.#antes.size === 0 && db.getLocal(EPOCA) !== crearAlmacen(db).epoca()) this.#recordar();
  }

  /** Los cierres que otro quitó sin saber que aquí se presentaron o se cobraron. `nube` es todo lo que ella tiene. */
  #reabiertosSinSaber(nube: readonly FilaNube[]): readonly FilaObra[] {
    const { db } = this;
    const enNube = new Map(nube.map(fila => [claveFila(fila), fila]));
    const loSabe = (tbl: string, id: string) =>
      (enNube.get(claveFila({ tbl, id }))?.hlc ?? "") >= db.hlcDe(tbl, id)! && !db.pendienteDe(tbl, id);
    const sinSaber = (tabla: string) => db.listado(tabla).filter(({ id }) => !loSabe(tabla, id));
    const alla = (tabla: string) =>
      nube.filter(({ tbl }) => tbl === tabla).flatMap(fila => comoCambio(fila).despues ?? []);
    const seTramito = (tramites: (tabla: string) => readonly FilaObra[], per: unknown) =>
      rechazoDeReapertura({ ...lectorDe(db), listar: tramites }, Number(per));
    // El que otro presentó fija también los anteriores.
    const fijados = TRAMITES.flatMap(alla).filter(({ per }) => seTramito(alla, per));
    return db
      .listado("cierres")
      .filter(({ id }) => enNube.get(claveFila({ tbl: "cierres", id }))?.deleted)
      .filter(
        ({ per }) => seTramito(sinSaber, per) && !fijados.some(otro => Number(otro.per) >= Number(per)),
      );
  }

  reabreUnPresentado = (filas: readonly FilaNube[]): boolean => this.#reabiertosSinSaber(filas).length > 0;

  #recordar(): void {
    const { db } = this;
    const editadas = db.sql.filas<{ tbl: string; id: string; base: string }>(
      `SELECT tbl, row_id AS id, valor -> '$.base' AS base FROM outbox JOIN local ON clave = 'sync_fila:' || seq
       WHERE base <> iif(valor ->> '$.deleted', '', valor -> '$.data') ORDER BY seq DESC`,
    );
    for (const { tbl, id, base } of editadas) {
      const tenia: DatosSync | null = JSON.parse(base);
      this.#sinSubir.set(`${tbl} ${id}`, tenia && ({ ...jsonAFila(tenia), id } as FilaObra));
    }
    for (const tabla of MIRADAS) {
      const deAntes = [...this.memoria.deAntes.values()].filter(({ tbl }) => tbl === tabla);
      const suyas = conCambios(db.listado(tabla), deAntes, "despues");
      // Lo que se creó aquí y la nube no conoce no le quita su lugar a lo que ella ya tenía.
      const esNueva = ({ id }: FilaObra) => this.#sinSubir.get(`${tabla} ${id}`) === null;
      if (tabla === "cierres") for (const fila of suyas.filter(esNueva)) this.#nuevos.set(fila.id, fila);
      const conNuevas = esFija(tabla) || esTramite(tabla);
      this.#antes.set(tabla, conNuevas ? suyas : suyas.filter(fila => !esNueva(fila)));
    }
  }

  /** Los cierres que dicen cómo queda su mes: los que la nube ya había aceptado. */
  #queMandan(lector: LectorObra): readonly FilaObra[] {
    const suyos = this.#antes.get("cierres") ?? [];
    const aceptados = suyos.filter(({ id }) => !this.#sinSubir.has(`cierres ${id}`));
    const ultimo = aceptados.findLastIndex(
      ({ id }) => lector.obtener("cierres", id) || this.#reabiertos.has(id),
    );
    const cede = this.#anotarQueCeden(lector, this.#presentoOtro(lector));
    return aceptados
      .slice(0, ultimo + 1)
      .filter(({ per }) => Number(per) < cede || this.#sePresentoAqui(lector, per));
  }

  /** Si ese mes se presentó aquí, y la nube lo aceptó. */
  #sePresentoAqui(lector: LectorObra, per: unknown): boolean {
    const listar = (tabla: string) =>
      (this.#antes.get(tabla) ?? []).filter(({ id }) => !esTramite(tabla) || lector.obtener(tabla, id));
    return !!rechazoDeReapertura({ ...lector, listar }, Number(per));
  }

  #estaba = (tabla: string, id: string): boolean => !!this.#antes.get(tabla)?.some(suya => suya.id === id);

  /** El primer mes de los que otro cerró y fijó al presentar uno: ese y los anteriores. No, si aquí se presentó él o uno posterior. */
  #presentoOtro(lector: LectorObra): number {
    const meses = lector
      .listar("cierres")
      .filter(({ id }) => !this.#sinSubir.has(`cierres ${id}`) && !this.#estaba("cierres", id))
      .map(({ per }) => Number(per));
    const aqui = Math.max(0, ...meses.filter(per => this.#sePresentoAqui(lector, per)));
    const alla = Math.max(0, ...meses.filter(per => rechazoDeReapertura(lector, per)));
    return Math.min(...meses.filter(per => aqui < per && per <= alla));
  }

  /** Lo que aquí se cerró desde ese mes, y no se presentó. Si la conexión se corta, quizá ya no se vea por qué. */
  #anotarQueCeden(lector: LectorObra, desde: number): number {
    const { ceden } = this.memoria;
    const cede = Math.min(desde, ...[...ceden.values()].map(({ despues }) => Number(despues!.per)));
    const esDeAqui = (tabla: string, { id }: FilaObra) => this.#nuevos.has(id) || this.#estaba(tabla, id);
    for (const tbl of DEL_CIERRE)
      for (const fila of lector.listar(tbl))
        if (Number(fila.per) >= cede && esDeAqui(tbl, fila) && !this.#sePresentoAqui(lector, fila.per))
          ceden.set(claveFila({ tbl, id: fila.id }), { tbl, id: fila.id, antes: null, despues: fila });
    return cede;
  }

  /** Los meses que aquí se cerraron, y la nube no aceptó. */
  #rechazados = (lector: LectorObra): number[] =>
    [...this.#nuevos.values()].flatMap(({ id, per }) => (lector.obtener("cierres", id) ? [] : Number(per)));

  /** Lo que cambió en un mes presentado. */
  #ajenos(
    actual: LectorObra,
    cierres = this.#queMandan(actual),
    sellada = (id: string): Sellada | null | undefined => this.db.selladaDe("avances", id),
  ): CambioFila[] {
    if (cierres.length === 0 || !puedeCerrar(this.db.rolGuardado().rol ?? "admin")) return [];
    const conCierres = (suyos: readonly FilaObra[]): LectorObra => ({
      ...actual,
      listar: tabla => (tabla === "cierres" ? suyos : actual.listar(tabla)),
    });
    const lector = conCierres(cierres);
    // Una planilla es de un mes presentado si su avance ya estaba en él, y sigue allí.
    const avances = new Map(this.#antes.get("avances")?.map(fila => [fila.id, fila]));
    const comoEstaban: LectorObra = {
      // Un índice provisional toma su valor definitivo antes de marcarse así.
      listar: tabla => (tabla === "reajuste_tipo" && this.#antes.get(tabla)) || lector.listar(tabla),
      obtener: (tabla, id) => (tabla === "avances" && avances.get(id)) || actual.obtener(tabla, id),
    };
    // Lo que aquí esperaba subir y el cierre admite, y otro pasó a un mes cerrado, sí vuelve.
    const seAdmite = ({ tbl, id, antes }: CambioFila) => {
      const tenia = this.#sinSubir.get(`${tbl} ${id}`);
      return tenia !== undefined && esFija(tbl) && admite(lector, { tbl, id, antes: tenia, despues: antes });
    };
    const cambios = (tabla: (typeof MIRADAS)[number]) =>
      cambiosDe(tabla, this.#antes.get(tabla) ?? [], actual.listar(tabla)).filter(
        cambio => !this.#sinSubir.has(`${tabla} ${cambio.id}`) || seAdmite(cambio),
      );
    const otroCierre = ({ antes, despues }: CambioFila) =>
      !(antes && despues) && cierres.some(({ per }) => per === (antes ?? despues)?.per);
    const delCierre = DEL_CIERRE.flatMap(cambios);
    // El mes que otro cerró sobre uno que no vale tampoco vale.
    const repetidos = cambios("cierres").filter(cambio => !cambio.antes && otroCierre(cambio));
    const otraVez = cierres.filter(({ per }) => this.#reabiertosAqui.has(per));
    const desde = Math.min(
      ...[...repetidos.map(({ despues }) => despues!), ...otraVez].map(({ per }) => Number(per)),
    );
    const noVale = ({ antes, despues }: CambioFila) => !antes && Number(despues?.per) >= desde;
    const quitados = new Set(delCierre.filter(noVale).map(({ id }) => id));
    const deOtrosMeses = conCierres(
      actual
        .listar("cierres")
        .filter(otro => !quitados.has(otro.id) && !cierres.some(({ per }) => per === otro.per)),
    );
    const notas = cambios("registro").flatMap(({ antes, despues }) => (!antes && despues ? despues : []));
    const conDocumento = lasQueAutorizan(notas, actual.listar("registro")).filter(({ doc }) => texto(doc));
    const autorizado = (cambio: CambioFila) => conDocumento.some(nota => anota(nota, cambio));
    // Un documento autoriza solo el valor que dice su nota.
    const sueltas = notas.map(nota => ({ ...nota, doc: null }));
    const seFijoAqui = (cambio: CambioFila) =>
      (esFija(cambio.tbl) || !autorizado(cambio)) &&
      ![lector, comoEstaban].some(uno => admite(uno, cambio, sueltas));
    const puedeVolver = (cambio: CambioFila) =>
      admite(deOtrosMeses, { ...cambio, antes: cambio.despues, despues: cambio.antes });
    // Lo que aquí había pasado a un mes que otro cerró sin ello no vuelve a él.
    const seFijo = (cambio: CambioFila) => seFijoAqui(cambio) && puedeVolver(cambio);
    /** Lo que otro pasó a ese mes, como si siguiera donde estaba: con lo que corrigió antes de pasarlo, y lo de aquí. */
    const enSuMes = (id: string, antes: FilaObra, despues: FilaObra): FilaObra => {
      const [llega, aqui] = [sellada(id)!, this.db.selladaDe("avances", id)!];
      const tenia = this.#sinSubir.get(`avances ${id}`);
      const midioAqui = tenia !== undefined && tenia?.cant !== antes.cant;
      if (midioAqui || selloDeColumna(llega, "cant") > selloDeColumna(llega, LUGAR)) return antes;
      const lugar = ["par", "fecha", "doc"].map(campo => [campo, antes[campo] ?? null]);
      const suya: FilaObra = Object.assign({}, despues, Object.fromEntries(lugar));
      if (llega.hlc === aqui.hlc) return suya;
      const junta = combinar(comoViaja(llega, suya), comoViaja(aqui, antes), () => aqui.hlc);
      return junta ? ({ ...jsonAFila(junta.data!), id } as FilaObra) : suya;
    };
    /** De los datos de la obra, solo los que el cierre fijó. */
    const loFijado = (cambio: CambioFila): CambioFila[] => {
      const { tbl, id, antes, despues } = cambio;
      if (esOtraVezPagado(id)) return [];
      if (tbl === "avances" && antes && despues && seFijo(cambio)) {
        // Si aquí no se cerró con lo que tenía.
        const suyo = enSuMes(id, antes, despues);
        return [{ ...cambio, antes: admite(lectorDe(this.db), { ...cambio, despues: suyo }) ? suyo : antes }];
      }
      // El mes de aquí lo pagó, y el de otro también.
      const sePago = antes?.estado === "Aprobado" && seFijoAqui({ ...cambio, despues: null });
      if (tbl === "avances" && sePago && despues) return this.#otraVez(antes, actual);
      if (tbl !== "proyecto" || !antes || !despues) return seFijo(cambio) ? [cambio] : [];
      const fijados = camposCambiados(cambio)
        .map(campo => ({ [campo]: antes[campo] ?? null }))
        .filter(dato => seFijo({ ...cambio, antes: { ...despues, ...dato } }));
      return fijados.length > 0 ? [{ ...cambio, antes: Object.assign({}, despues, ...fijados) }] : [];
    };
    return [
      ...[...FIJAS, ...CON_DOCUMENTO].flatMap(cambios).flatMap(loFijado),
      // Se reabre del último al primero.
      ...delCierre.filter(noVale).toReversed(),
      ...delCierre.filter(cambio => otroCierre(cambio) && !noVale(cambio)),
    ];
  }

  /** El avance que pagan un mes de aquí y otro que alguien presentó sin saberlo está en los dos, con su planilla. */
  #otraVez(avance: FilaObra, actual: LectorObra): CambioFila[] {
    const reg = otraVezPagado(avance.id);
    if (actual.obtener("avances", reg)) return [];
    const planilla = this.#antes.get("planilla_avance")?.filter(fila => fila.reg === avance.id) ?? [];
    return [
      { tbl: "avances", id: reg, antes: { ...avance, id: reg, ref: null }, despues: null },
      ...planilla.map(fila => {
        const id = otraVezPagado(fila.id);
        return { tbl: "planilla_avance", id, antes: { ...fila, id, reg }, despues: null };
      }),
    ];
  }

  /** Si se cortó, quizá falta la nota que autoriza un cambio: decide la próxima, que tiene que saber qué había. */
  #yaSeSabe(ajenos: readonly CambioFila[], actual: LectorObra): CambioFila[] {
    const porSaber = ajenos.filter(({ tbl }) => CON_DOCUMENTO.some(tabla => tabla === tbl));
    const notas = cambiosDe("registro", this.#antes.get("registro") ?? [], actual.listar("registro"));
    for (const { tbl, id, antes } of [...porSaber, ...notas])
      this.memoria.deAntes.set(claveFila({ tbl, id }), { tbl, id, antes: null, despues: antes });
    return ajenos.filter(cambio => !porSaber.includes(cambio));
  }

  /** Las reaperturas y los cierres que otro anotó de un mes que quedó, o volvió a ser, el que se presentó. */
  #anotadoEnVano(cierres: readonly FilaObra[], { listar, obtener }: LectorObra): CambioFila[] {
    const vueltos = cierres.filter(
      ({ id, per }) => (this.#reabiertos.has(id) && obtener("cierres", id)) || this.#repetidos.has(per),
    );
    const meses = new Set(vueltos.map(({ per }) => per));
    return cambiosDe("registro", this.#antes.get("registro") ?? [], listar("registro"))
      .filter(({ id, antes }) => !antes && !this.#sinSubir.has(`registro ${id}`))
      .filter(({ despues }) => meses.has(despues!.per) && esAnotacionDelMes(despues!.accion));
  }

  /** Da las tablas que cambió. */
  arreglar(seCorto = false): string[] {
    if (this.#antes.size === 0) return [];
    const { db } = this;
    const lector = lectorDe(db);
    const cierres = this.#queMandan(lector);
    const cambiados = this.#ajenos(lector, cierres);
    this.#anotarQueCeden(lector, Math.min(...this.#rechazados(lector)));
    const { ceden } = this.memoria;
    // Hasta tener el cierre que otro presentó, el de aquí sigue.
    const ajenos = seCorto
      ? this.#yaSeSabe(cambiados, lector)
      : [...cambiados, ...[...ceden.values()].filter(({ tbl, id }) => lector.obtener(tbl, id))];
    const ultimo = cierres.at(-1);
    return db.transaccion(() => {
      for (const cambio of ajenos) this.#reponer(cambio);
      const enVano = this.#anotadoEnVano(cierres, lector);
      for (const cambio of enVano) this.#reponer(cambio);
      const repuestos = [...ajenos, ...enVano];
      // En un mes cerrado, la nube solo admite lo que llega con un cierre. Quien lo reabrió sin saberlo, lo reabre.
      if (ultimo && repuestos.length > 0) db.corregir("cierres", ultimo.id, { ord: ultimo.ord }, true);
      return [...new Set(repuestos.map(({ tbl }) => tbl))];
    });
  }

  alDia(): void {
    this.db.anotarLocal(EPOCA, crearAlmacen(this.db).epoca());
  }
}
