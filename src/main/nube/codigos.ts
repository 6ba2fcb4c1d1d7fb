// Lo que se cita por su código, cuando un equipo lo crea, lo cambia o lo borra sin saber qué hacía otro con él: cada
// línea sube con la fila que nombra, y al terminar de bajar sigue con ella.
import { clave, texto } from "@marevia/shared/leer";
import { autorDe, BORRADA, conoce, IGUALES, selloDeColumna } from "@marevia/shared/nube/combinar";
import { type Citas, type FilaNube, SIN_FILA } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import type { CodigoDeHoy, Renombrados } from "../db/codigos-de-hoy";
import { CodigosLibres } from "../db/codigos-libres";
import type { FilaParcial } from "../db/filas-db";
import type { ObraDb } from "../db/obra-db";
import { editables, porQueSeNiega } from "../db/permisos";
import type { FilaSellada } from "../db/remotas";
import { agrupadas, esLaMisma, llevaLoSuyo, NOMBRAN, tieneCitas } from "../db/seguir-codigos";
import { ordenesDeLosDos } from "../servicios/presupuesto/orden-partidas";
import {
  CITADAS,
  type Citada,
  CON_NOMBRE,
  DEJADO,
  DISTINTAS,
  importa,
  LoDeAqui,
  type Vista,
  vistaDeHoy,
} from "./lo-de-aqui";
import { MismoNombre, MOTIVO_REEMPLAZADA, type Tocar } from "./mismo-nombre";
import { esNombrada, nombreUnico, quitarSinVer, RECHAZADA } from "./repetidas";

const MOTIVO_EN_USO = "No se borró: otra persona trabajaba en ella.";

/** Vuelve lo que uno borró, o dejó sin esa columna, mientras otro trabajaba en ello: lo lee quien lo quitó. */
export function traerEnUso(
  db: ObraDb,
  tabla: string,
  id: string,
  columna: string,
  cambios: Partial<FilaObra>,
  previa?: FilaSellada,
): void {
  const estaba = db.selladaDe(tabla, id)!;
  const suya = db.esPropio(selloDeColumna(estaba, estaba.deleted ? BORRADA : columna));
  db.corregir(tabla, id, cambios, suya, previa);
  // Alguien pudo ordenar la lista mientras no estaba.
  if (tabla === "partidas" && estaba.deleted)
    for (const [fila, ord] of ordenesDeLosDos(db.listado(tabla), fila => fila.id === id))
      db.escribir(tabla, { id: fila.id, ord });
  if (!suya) return;
  const fila = db.obtener(tabla, id) as FilaObra;
  const quito = Object.keys(cambios).map(campo => [campo, estaba[campo]]);
  const perdio = { ...fila, ...(estaba.deleted ? { borrada: 1 } : Object.fromEntries(quito)) };
  db.registrarConflicto(tabla, id, fila, perdio, null, null, MOTIVO_EN_USO);
}

/** La fila va a donde está ahora lo que nombra. */
export function llevar(
  db: ObraDb,
  tabla: string,
  { id, ...cambios }: FilaParcial & { id: string },
  puedeVolver: boolean,
): void {
  // Al código que la nube conoce, que ahora es de otra: escrito igual, no subiría.
  if (puedeVolver && db.pendienteDe(tabla, id)) db.corregir(tabla, id, cambios, true);
  else db.cambiarSola(tabla, { id, ...cambios });
}

/** Como vuelve al contrato lo que un cierre ya no admite: no se paga hasta que se apruebe con su documento. */
const POR_DOCUMENTAR = { origen: "Adicional", estado: "Borrador" };

const EN_ESPERA = "sync_lineas_en_espera";

interface Linea {
  cita: string;
  campo: string;
  fila: FilaObra;
  /** La fila que nombra para quien la escribió. */
  id: string;
}

const claveDe = (tabla: string, cita: string, campo: string, fila: FilaObra): string =>
  [tabla, cita, campo, fila.id, clave(fila[campo])].join(" ");

export class CodigosCruzados {
  #aqui: LoDeAqui | undefined;
  readonly #hoy = (tabla: string): Vista => vistaDeHoy(this.db, tabla);
  /** Lo que nombraba cada fila que llegó, para quien la escribió. */
  readonly #llegaron = new Map<string, Map<string, Citas>>();
  /** De cada código que llegó, su fila; también, según quién se lo dio. */
  readonly #dieron = new Map<string, string>();
  /** Las que se borraron aquí y vuelven, porque otro las cambiaba sin saberlo. */
  readonly #volvieron = new Set<string>();
  /** Las que otro borra, como estaban aquí. */
  readonly #vivas = new Map<string, FilaSellada>();
  /** La fila de cada línea que un mes cerrado no deja ir con ella a su nuevo código: la sigue si se reabre. */
  #enEspera: ReadonlyMap<string, string>;

  constructor(
    private readonly db: ObraDb,
    /** La partida irá con su título a otro subpresupuesto: el que tiene no está en uso. */
    private readonly cambiaDeSubpresupuesto: (partida: FilaObra) => boolean,
  ) {
    this.#enEspera = new Map(JSON.parse(db.getLocal(EN_ESPERA) ?? "[]"));
  }

  /** Cuando la nube contesta, antes de tomar lo que diga. */
  antes(): void {
    this.#aqui = new LoDeAqui(this.db);
    this.#aqui.soltar();
  }

  alContestar(): void {
    this.#aqui?.alContestar();
  }

  citasDe(tabla: string, id: string): Citas | undefined {
    return this.#aqui?.citasDe(tabla, id);
  }

  nombradasPor(tabla: string, fila: Readonly<Record<string, unknown>>): Citas | undefined {
    return this.#aqui?.nombradasPor(tabla, fila);
  }

  /** Las que se llaman como esa y estaban aquí con ella. */
  juntasCon = (tabla: string, fila: FilaObra): string[] =>
    !esNombrada(tabla) || DISTINTAS.includes(tabla)
      ? []
      : (this.#aqui?.vista(tabla).llamadas(nombreUnico(tabla, fila) ?? "") ?? []).map(({ id }) => id);

  /** Algo no subió porque la nube no aceptó la fila que nombra. */
  esperan = false;
  sinLaSuya(tabla: string, id: string): boolean {
    const espera = !!this.#aqui?.sinLaSuya(tabla, id);
    this.esperan ||= espera;
    return espera;
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar(fila: FilaNube): void {
    const { tbl, id, hlc, deleted, data, citas = {} } = fila;
    if (!importa(tbl)) return;
    const llegaron = this.#llegaron.get(tbl) ?? new Map<string, Citas>();
    this.#llegaron.set(tbl, llegaron);
    // La que la nube no aceptó, si vuelve, es como se escribió aquí.
    if (hlc !== SIN_FILA) {
      this.#aqui?.olvidarReciente(tbl, id);
      llegaron.set(id, citas);
    }
    if (data && !deleted && tieneCitas(tbl))
      for (const quien of ["", autorDe(selloDeColumna(fila, "cod"))])
        this.#dieron.set([tbl, clave(data.cod), quien].join(" "), id);
    const vuelve = tieneCitas(tbl) || tbl === "modificaciones";
    const guardada = vuelve ? this.db.selladaDe(tbl, id) : null;
    if (!guardada || !deleted === !guardada.deleted) return;
    if (deleted) {
      this.#vivas.set(id, guardada);
      return;
    }
    const sello = selloDeColumna(guardada, BORRADA);
    if (this.db.esPropio(sello) && !conoce(fila, BORRADA, sello)) this.#volvieron.add(id);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    const aqui = this.#aqui;
    if (!aqui || this.#llegaron.size + this.#enEspera.size === 0) return [];
    const puede = editables(db);
    const tocadas = new Set<string>();
    const tocar: Tocar = (tabla, hacer) => {
      if (!puede(tabla)) return;
      hacer();
      tocadas.add(tabla);
    };
    const enEspera = new Map<string, string>();
    db.transaccion(() => {
      const libres = new CodigosLibres(db);
      const nombres = new MismoNombre(db, aqui, this.#llegaron, libres, puede, tocar);
      this.#quitarVacias(tocar);
      // Lo que se llama por lo que cita, después de seguirlo.
      for (const tabla of CON_NOMBRE) {
        if (this.#llegaron.has(tabla)) nombres.arreglar(tabla);
        if (!tieneCitas(tabla)) continue;
        this.#enUso(tabla, libres, tocar);
        this.#conOtroCodigo(tabla, libres, tocar);
        this.#seguir(tabla, tocar, enEspera);
      }
    });
    this.#enEspera = enEspera;
    db.anotarLocal(EN_ESPERA, enEspera.size > 0 ? JSON.stringify([...enEspera]) : null);
    return [...tocadas];
  }

  /** Las que quizá ya no nombran a la suya: si nadie tocó la línea ni el código de su fila, siguen igual. */
  *#lineas(tabla: Citada): Generator<Linea> {
    const aqui = this.#aqui!;
    const igual = this.#hoy(tabla) === aqui.vista(tabla);
    for (const [cita, campo] of NOMBRAN[tabla]) {
      const llegaron = this.#llegaron.get(cita);
      const esperan = [...this.#enEspera.keys()].some(linea =>
        linea.startsWith(`${tabla} ${cita} ${campo} `),
      );
      if (igual && !llegaron && aqui.entretanto.size === 0 && !esperan) continue;
      for (const [codigo, lineas] of agrupadas(this.db, cita, campo)) {
        if (!codigo) continue;
        const duena = aqui.duena(tabla, codigo);
        const sigue = duena && clave(this.#hoy(tabla).fila(duena.id)?.cod) === codigo;
        for (const fila of lineas) {
          const esperaba = esperan && this.#enEspera.get(claveDe(tabla, cita, campo, fila));
          if (esperaba) {
            yield { cita, campo, fila, id: esperaba };
            continue;
          }
          if (sigue && !llegaron?.has(fila.id) && !aqui.entretanto.has(fila.id)) continue;
          // La que vuelve después de borrada está como aquí.
          const llego = this.#vivas.has(fila.id) ? undefined : llegaron?.get(fila.id);
          const id =
            llego && aqui.reciente(cita, campo, tabla, fila.id) === undefined
              ? (llego[campo] ?? this.#enLaNube(tabla, codigo, this.db.selladaDe(cita, fila.id)!, campo))
              : aqui.citada(cita, campo, fila, tabla) || aqui.queLoDejo(tabla, codigo);
          const suya = id?.startsWith(DEJADO) ? this.#laQueLoDejo(tabla, codigo, id.slice(1)) : id;
          if (suya) yield { cita, campo, fila, id: suya };
        }
      }
    }
  }

  /** Alguien estrenó ese código sin saber de quién era: lo que se quedó sin ella no es de la nueva. */
  #laQueLoDejo(tabla: Citada, codigo: string, id: string): string | undefined {
    const [nueva] = this.#hoy(tabla).llamadas(codigo);
    if (!nueva) return undefined;
    const sabia =
      this.#llegaron.get(tabla)?.get(nueva.id)?.[IGUALES]?.split(" ").includes(`-${id}`) ||
      (this.#aqui!.tenia(tabla, codigo, nueva.id) && this.#aqui!.habiaBorrado(tabla, codigo, id));
    return sabia ? undefined : id;
  }

  /** Un programa anterior no dice qué nombra cada línea: es la que tenía ese código para los demás. */
  #enLaNube(tabla: Citada, codigo: string, linea: FilaSellada, campo: string): string | undefined {
    const llegada = [autorDe(selloDeColumna(linea, campo)), ""]
      .map(quien => this.#dieron.get([tabla, codigo, quien].join(" ")))
      .find(Boolean);
    return llegada ?? this.#aqui!.conocida(tabla, codigo);
  }

  /** Cada línea va con la suya. */
  #seguir(tabla: Citada, tocar: Tocar, enEspera: Map<string, string>): void {
    const ahora = this.#hoy(tabla);
    const nuevas = new Map(
      NOMBRAN[tabla].map(([cita]) => [cita as string, new Set(this.db.creadasSinSubir(cita))]),
    );
    for (const { cita, campo, fila, id } of this.#lineas(tabla)) {
      const cod = texto(ahora.fila(id)?.cod);
      const codigo = clave(fila[campo]);
      if (!cod || clave(cod) === codigo) continue;
      // Si otra también tiene ese código, y lo demás suyo sigue en el anterior, irá con ello.
      const espera =
        ahora.llamadas(clave(cod)).length > 1 &&
        (this.#aqui!.espera(tabla, id) || this.#aqui!.quedanLineas(tabla, codigo));
      const esNueva = nuevas.get(cita)!.has(fila.id);
      // Lo que se presentó en un mes cerrado queda como estaba.
      const sePresento = () =>
        !llevaLoSuyo(tabla) && porQueSeNiega(this.db, cita, fila, { ...fila, [campo]: cod }) !== null;
      if (espera) continue;
      if (!esNueva && sePresento()) {
        enEspera.set(claveDe(tabla, cita, campo, fila), id);
        continue;
      }
      tocar(cita, () => llevar(this.db, cita, { id: fila.id, [campo]: cod }, !esNueva));
    }
  }

  // ——— Lo que uno borró, o dejó sin código, mientras otro trabajaba en ello ———

  #enUso(tabla: Citada, libres: CodigosLibres, tocar: Tocar): void {
    const { db } = this;
    const ahora = this.#hoy(tabla);
    const vuelven = new Set<string>();
    for (const { cita, campo, fila, id } of this.#lineas(tabla)) {
      const viva = ahora.fila(id);
      if (texto(viva?.cod) || vuelven.has(id) || !db.obtenerDb(tabla, id)) continue;
      if (viva) {
        vuelven.add(id);
        tocar(tabla, () => this.#traer(tabla, id, texto(fila[campo]), libres));
        continue;
      }
      if (campo === "subp" && cita === "partidas" && this.cambiaDeSubpresupuesto(fila)) continue;
      const [relevo] = ahora.llamadas(clave(fila[campo]));
      const borrada = db.obtenerDb(tabla, id) as unknown as FilaObra;
      if (tabla === "partidas" && (relevo || this.#sinNada(id))) {
        // Lo que se mide o se analiza de una partida se va con ella; lo que solo la nombra, no.
        if (campo === "par") tocar(cita, () => quitarSinVer(db, cita, fila, MOTIVO_REEMPLAZADA));
      } else if (!relevo || !esLaMisma(tabla, borrada, relevo)) {
        vuelven.add(id);
        tocar(tabla, () => this.#traer(tabla, id, texto(fila[campo]), libres));
      }
    }
  }

  /** La nueva que la nube no aceptó solo porque otra, que aquí no se conocía, ya tenía su código. */
  #conOtroCodigo(tabla: Citada, libres: CodigosLibres, tocar: Tocar): void {
    const { db } = this;
    const sinFila = `SELECT * FROM "${tabla}" WHERE deleted = 1 AND hlc = ?`;
    for (const fila of db.sql.filas<FilaObra>(sinFila, SIN_FILA)) {
      const { id } = fila;
      const codigo = clave(fila.cod);
      const suyas = this.#hoy(tabla).llamadas(codigo);
      const rechazo = (cod: FilaObra[string]) => porQueSeNiega(db, tabla, null, { ...fila, cod });
      if (
        suyas.some(otra => !this.#aqui!.tenia(tabla, codigo, otra.id)) &&
        !suyas.some(otra => esLaMisma(tabla, fila, otra)) &&
        db.conflictosDe(tabla, id).some(({ origen }) => origen?.startsWith(RECHAZADA)) &&
        rechazo(fila.cod!) &&
        !rechazo(null)
      )
        tocar(tabla, () => this.#traer(tabla, id, texto(fila.cod), libres));
    }
  }

  #traer(tabla: Citada, id: string, codigo: string, libres: CodigosLibres): void {
    const { db } = this;
    const enUso = this.#hoy(tabla).llamadas(clave(codigo)).length > 0;
    const cod = enUso ? libres.seguirA(tabla, codigo) : codigo;
    const previa = this.#vivas.get(id) ?? db.selladaDe(tabla, id)!;
    const cambios = [{ cod }, ...(tabla === "contrato" ? [{ cod, ...POR_DOCUMENTAR }] : [])].find(
      suyos => !porQueSeNiega(db, tabla, null, { ...(previa as FilaObra), ...suyos }),
    );
    if (!cambios) return;
    this.#reponer(tabla, previa as FilaObra, "cod", cambios);
    if (tabla !== "contrato") return;
    // Quien quitó la partida quitó también lo que le daba su cantidad.
    for (const fila of this.#aqui!.comoSeConocia("modificaciones").filas) {
      const suya = clave(fila.par) === clave(previa.cod) && !db.obtener("modificaciones", fila.id);
      if (suya && !porQueSeNiega(db, "modificaciones", null, { ...fila, par: cod }))
        this.#reponer("modificaciones", fila, "cant", { par: cod, cant: fila.cant! });
    }
  }

  /** Lo que nombra, si se borró con ella, vuelve después. */
  #reponer(tabla: string, fila: FilaObra, columna: string, cambios: Partial<FilaObra>): void {
    traerEnUso(this.db, tabla, fila.id, columna, cambios, this.#vivas.get(fila.id));
    const llegaron = this.#llegaron.get(tabla) ?? new Map<string, Citas>();
    this.#llegaron.set(tabla, llegaron.set(fila.id, this.#aqui!.nombraba(tabla, fila)));
  }

  /** Los análisis borrados: de qué partida y por quién. */
  #analisisBorrados: ReadonlySet<string> | undefined;

  /** Quien borró la partida borró también su análisis: no quiso dejar nada. */
  #sinNada(id: string): boolean {
    const { db } = this;
    this.#analisisBorrados ??= new Set(
      db.sql
        .listas(
          `SELECT par, coalesce(valor ->> '$.deleted', hlc) FROM apu
           LEFT JOIN local ON clave = 'sync_sellos' || char(31) || 'apu' || char(31) || id WHERE deleted = 1`,
        )
        .map(([par, sello]) => `${autorDe(String(sello))} ${clave(par)}`),
    );
    const partida = db.selladaDe("partidas", id)!;
    const quien = partida.deleted ? autorDe(selloDeColumna(partida, BORRADA)) : db.nodeId;
    return this.#analisisBorrados.has(`${quien} ${clave(partida.cod)}`);
  }

  /** La que otro corregía vuelve sin el análisis que se borró con ella: quien la borró no quiso dejar nada. */
  #quitarVacias(tocar: Tocar): void {
    for (const id of this.#volvieron) {
      const fila = this.db.obtener("partidas", id) as FilaObra | null;
      if (fila && this.#sinNada(id))
        tocar("partidas", () => quitarSinVer(this.db, "partidas", fila, MOTIVO_REEMPLAZADA));
    }
  }

  // ——— Lo que hay que decir ———

  /** De quién era cada código que aquí cambió, y el que tiene hoy; también el que alguien tomó. */
  renombrados(): Renombrados {
    const aqui = this.#llegaron.size > 0 ? this.#aqui : undefined;
    if (!aqui) return new Map();
    const { entretanto } = aqui;
    const cambios = CITADAS.map(tabla => {
      const hoy = this.#hoy(tabla);
      const codigos = new Map<string, CodigoDeHoy>();
      if (hoy === aqui.vista(tabla)) return [tabla, codigos] as const;
      /** Hoy es solo de filas a las que se lo dio otra persona. */
      const tomado = (codigo: string) => {
        const suyas = hoy.llamadas(codigo);
        return (
          suyas.length > 0 && !suyas.some(({ id }) => entretanto.has(id) || aqui.tenia(tabla, codigo, id))
        );
      };
      for (const { id, cod } of hoy.filas)
        if (tomado(clave(cod))) codigos.set(clave(cod), { id, hoy: texto(cod), tomado: true });
      const volvieron = aqui.borradas(tabla).filas.filter(({ id }) => hoy.fila(id));
      for (const fila of [...volvieron, ...aqui.vista(tabla).filas]) {
        const { id, cod } = fila;
        const [codigo, suyo] = [clave(cod), texto(hoy.fila(id)?.cod)];
        // Los dos crearon lo mismo, y quedó lo del otro.
        const esOtra = (otra: FilaObra) => !esLaMisma(tabla, fila, otra);
        if (!suyo && codigo && !hoy.llamadas(codigo).every(esOtra)) continue;
        // Lo que se cambió aquí mientras tanto ya está como se quiso.
        if (clave(suyo) !== codigo && !entretanto.has(id))
          codigos.set(codigo, { id, hoy: suyo, tomado: tomado(codigo) });
      }
      codigos.delete("");
      return [tabla, codigos] as const;
    });
    return new Map(cambios.filter(([, codigos]) => codigos.size > 0));
  }
}
