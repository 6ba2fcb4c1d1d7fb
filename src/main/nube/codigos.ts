// Lo que se cita por su código, cuando un equipo lo crea, lo cambia o lo borra sin saber qué hacía otro con él.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import { conoce, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import { type ObraDb, viva } from "../db/obra-db";
import { agrupadas, esLaMisma, llevaLoSuyo, SIGUEN } from "../db/seguir-codigos";
import type { Memoria } from "./a-medias";
import {
  editables,
  esDeAqui,
  esNombrada,
  nombreUnico,
  quitarSinVer,
  quitarSobrante,
  selladaEn,
  TABLAS_NOMBRADAS,
} from "./repetidas";

/** Dos con el mismo código son dos, y una toma otro código con lo suyo. */
export const DISTINTAS: readonly string[] = ["partidas", "programa_version"];
const CON_CODIGO = [...TABLAS_NOMBRADAS, ...DISTINTAS];
const QUE_CITAN = new Set(Object.values(SIGUEN).flatMap(citas => citas.map(([tabla]): string => tabla)));

/** En lugar de un campo: el que nombra a la fila, o los que la nombran juntos. */
const NOMBRE = "";
const MEDIDAS = ["metrados", "apu"] as const;

export const MOTIVO_OTRO_CODIGO = "Otra persona usó el mismo código: esta fila tomó otro, con lo suyo.";
const MOTIVO_REEMPLAZADA = "Otra persona borró o reemplazó la partida al mismo tiempo, con lo suyo.";
const MOTIVO_EN_USO = "No se borró: otra persona trabajaba en ella.";

interface Cita {
  cita: string;
  campo: string;
  id: string;
}
type Tocar = (tabla: string, hacer: () => void) => void;
const nombre = (tabla: string, id: string): string => `${tabla} ${id}`;
const numerado = /^(P|V|AC-)(\d+)$/i;

/** Lo que uno escribió sin conocer lo del otro. */
class SinConocer {
  /** De lo que tiene código: cómo era y cómo quedó. */
  readonly cambios = new Map<string, CambioFila>();
  readonly citas = new Set<string>();
  readonly citasBorradas = new Set<string>();

  anotar(tbl: string, id: string, antes: FilaObra | null, despues: FilaObra | null): void {
    if (CON_CODIGO.includes(tbl)) {
      const previo = this.cambios.get(nombre(tbl, id));
      this.cambios.set(nombre(tbl, id), { tbl, id, antes: previo ? previo.antes : antes, despues });
    }
    if (QUE_CITAN.has(tbl)) (despues ? this.citas : this.citasBorradas).add(nombre(tbl, id));
  }
}

export class CodigosCruzados {
  readonly #aqui = new SinConocer();
  readonly #alla = new SinConocer();

  /** Lo que aquí se borró y otro trajo de vuelta al corregirlo, con su tabla y como se llamaba. */
  readonly #vueltas = new Map<string, readonly [tabla: string, llamada: string | null]>();

  /** Las que tomaron otro código sin que quien lo escribió conociera el que tenían aquí. */
  readonly #sinVer = new Set<string>();

  /** Las filas que llegaron y aquí no estaban. */
  readonly #nuevas = new Set<string>();

  /** Lo que hace falta para seguir si la sincronización se corta. */
  readonly memoria: Memoria = {
    cambiosDeAqui: this.#aqui.cambios,
    citasDeAqui: this.#aqui.citas,
    citasBorradasAqui: this.#aqui.citasBorradas,
    cambiosDeAlla: this.#alla.cambios,
    citasDeAlla: this.#alla.citas,
    citasBorradasAlla: this.#alla.citasBorradas,
    vueltas: this.#vueltas,
    codigosSinVer: this.#sinVer,
    nuevas: this.#nuevas,
  };

  constructor(private readonly db: ObraDb) {}

  /** Antes de subir: lo que la nube todavía no tiene. */
  leerSalida(): void {
    const { db } = this;
    // La que se comparte por primera vez, o con un servidor que volvió a un respaldo, sube entera: nada es nuevo.
    const primera = db.leerOutbox(1)[0];
    if (!primera?.instantanea) return;
    for (const tabla of CON_CODIGO) {
      const enCola = db.sql.listas(
        "SELECT row_id, valor FROM outbox JOIN local ON clave = 'sync_fila:' || seq WHERE tbl = ? ORDER BY seq",
        tabla,
      );
      for (const [id, valor] of enCola) {
        const { base, data, deleted } = JSON.parse(String(valor));
        if (base !== undefined)
          this.#aqui.anotar(tabla, String(id), base && { ...base, id }, deleted ? null : { ...data, id });
      }
    }
    for (const tabla of QUE_CITAN) {
      const escritas = db.sql.listas(
        `SELECT DISTINCT row_id, deleted FROM outbox JOIN "${tabla}" ON id = row_id WHERE tbl = ?`,
        tabla,
      );
      for (const [id, borrada] of escritas)
        (borrada ? this.#aqui.citasBorradas : this.#aqui.citas).add(nombre(tabla, String(id)));
    }
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar(fila: FilaNube): void {
    const { tbl, id, deleted, data } = fila;
    const conCodigo = CON_CODIGO.includes(tbl);
    if (!conCodigo && !QUE_CITAN.has(tbl)) return;
    if (this.#aqui.citas.size > 0 && !deleted && this.db.hlcDe(tbl, id) === null)
      this.#nuevas.add(nombre(tbl, id));
    const guardada = conCodigo ? this.db.obtenerDb(tbl, id) : null;
    const antes = guardada && viva(guardada);
    if (antes && !deleted && !conoce(fila, "cod", selloDeColumna(selladaEn(this.db, tbl, id), "cod")))
      this.#sinVer.add(id);
    if (!deleted && guardada?.deleted && esDeAqui(this.db, guardada.hlc))
      this.#vueltas.set(id, [tbl, nombreUnico(tbl, guardada)]);
    this.#alla.anotar(tbl, id, antes, deleted || !data ? null : ({ ...data, id } as unknown as FilaObra));
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const [aqui, alla] = [this.#aqui, this.#alla];
    for (const { cambios } of [aqui, alla])
      for (const [clave, cambio] of cambios) if (this.#sigueIgual(cambio)) cambios.delete(clave);
    if (aqui.cambios.size + alla.cambios.size === 0) return [];
    const puede = editables(this.db);
    const tablas = new Set<string>();
    const tocar = (tabla: string, hacer: () => void) => {
      if (!puede(tabla)) return;
      hacer();
      tablas.add(tabla);
    };
    // Lo que aquí se borró y sigue está porque otro lo cambió; lo que se escribió y no está, otro lo borró.
    for (const cita of aqui.citasBorradas) alla.citas.add(cita);
    for (const { tbl, id, antes, despues } of aqui.cambios.values())
      if (!despues) this.#vueltas.set(id, [tbl, nombreUnico(tbl, antes)]);
      else if (!this.db.obtener(tbl, id)) alla.anotar(tbl, id, despues, null);
    // Cada paso mira todo antes de escribir: lo que pasa de un código a otro no vuelve, y miles no se agrupan miles de veces.
    const porHacer: (() => void)[] = [];
    const alFinal: Tocar = (tabla, hacer) => porHacer.push(() => tocar(tabla, hacer));
    this.db.transaccion(() => {
      this.#irse(tocar);
      for (const paso of [
        () => this.#reemplazar(aqui, alla, alFinal),
        () => this.#reemplazar(alla, aqui, alFinal),
        () => this.#volver(aqui, alla, alFinal),
        () => this.#volver(alla, aqui, alFinal),
        () => this.#separar(alFinal),
        () => this.#seguir(alFinal),
      ]) {
        paso();
        for (const hacer of porHacer.splice(0)) hacer();
      }
    });
    return [...tablas];
  }

  #sigueIgual({ tbl, id, antes, despues }: CambioFila): boolean {
    const suNombre = nombreUnico(tbl, antes);
    return [despues, this.db.obtener(tbl, id) as FilaObra | null].every(
      fila => nombreUnico(tbl, fila) === suNombre,
    );
  }

  /** Las partidas en que los dos escribían su metrado, o su análisis, y quedaron las filas de ambos. */
  deLosDos(): string[] {
    if (this.#nuevas.size === 0) return [];
    return MEDIDAS.flatMap(tabla => {
      const partidas = (suyas: ReadonlySet<string>) =>
        this.db.listado(tabla).flatMap(({ id, par }) => (suyas.has(nombre(tabla, id)) ? texto(par) : []));
      const deAqui = new Set(partidas(this.#aqui.citas));
      const comunes = new Set(partidas(this.#nuevas).filter(par => deAqui.has(par)));
      return comunes.size > 0 ? [`${TABLES[tabla].label}: ${[...comunes].join(", ")}`] : [];
    });
  }

  /** Las filas con ese código en ese campo. */
  #con(tabla: string, campo: string, codigo: string): readonly FilaObra[] {
    const version = this.db.versionTabla(tabla);
    const previas = this.#agrupadas.get(nombre(tabla, campo));
    const porCodigo = previas?.version === version ? previas.porCodigo : this.#agrupar(tabla, campo);
    this.#agrupadas.set(nombre(tabla, campo), { version, porCodigo });
    return porCodigo.get(codigo) ?? [];
  }
  #agrupar(tabla: string, campo: string) {
    if (campo !== NOMBRE) return agrupadas(this.db, tabla, campo);
    return agruparPor(this.db.listado(tabla) as readonly FilaObra[], fila => nombreUnico(tabla, fila) ?? "");
  }
  readonly #agrupadas = new Map<string, { version: number; porCodigo: ReturnType<typeof agrupadas> }>();

  /** Las que citan ese código. */
  #todas(tabla: string, codigo: string): Cita[] {
    if (!llevaLoSuyo(tabla) || !codigo) return [];
    return SIGUEN[tabla].flatMap(([cita, campo]) =>
      this.#con(cita, campo, codigo).map(({ id }) => ({ cita, campo, id })),
    );
  }

  /** Las que escribió él o, sin decir quién, las de este equipo. */
  #citas(tabla: string, codigo: string, de?: SinConocer): Cita[] {
    return this.#todas(tabla, codigo).filter(({ cita, id }) =>
      de ? de.citas.has(nombre(cita, id)) : esDeAqui(this.db, this.db.hlcDe(cita, id)),
    );
  }

  /** Sin las que pasó a ese código, con la fila, quien se lo puso: otro pudo corregirlas después. */
  #menosLoDe(tabla: string, fila: string, citas: readonly Cita[]): Cita[] {
    const codigo = selloDeColumna(selladaEn(this.db, tabla, fila), "cod");
    return citas.filter(({ cita, id, campo }) => !conoce(selladaEn(this.db, cita, id), campo, codigo));
  }

  /** Borró también algo de lo que lo citaba: no quiso dejar nada. */
  #vacio(tabla: string, codigo: string, de?: SinConocer): boolean {
    if (!llevaLoSuyo(tabla)) return false;
    return SIGUEN[tabla].some(([cita, campo]) =>
      this.db.sql
        .listas(`SELECT id, hlc, "${campo}" FROM "${cita}" WHERE deleted = 1 AND "${campo}" IS NOT NULL`)
        .some(
          ([id, hlc, valor]) =>
            clave(valor) === codigo &&
            (de ? de.citasBorradas.has(nombre(cita, String(id))) : esDeAqui(this.db, String(hlc))),
        ),
    );
  }

  /** Uno puso otra fila en un código: lo que el otro escribía con él era de la anterior. */
  #reemplazar(quien: SinConocer, otro: SinConocer, tocar: Tocar): void {
    const { db } = this;
    for (const { tbl, id, antes, despues } of quien.cambios.values()) {
      const codigo = clave(despues?.cod);
      const nueva = codigo && clave(antes?.cod) !== codigo ? (db.obtener(tbl, id) as FilaObra | null) : null;
      const anterior = nueva && this.#tenia(tbl, codigo, id);
      if (!anterior || clave(nueva.cod) !== codigo) continue;
      const actual = db.obtener(tbl, anterior.id) as FilaObra | null;
      const citas = this.#citas(tbl, codigo, otro);
      if (actual && clave(actual.cod) !== codigo) {
        if (clave(actual.cod) && esLaMisma({ ...anterior, despues: actual }))
          this.#citar(this.#menosLoDe(tbl, anterior.id, citas), texto(actual.cod), tocar);
      } else if (!actual && !esNombrada(tbl)) {
        this.#quitar(citas, tocar);
      }
    }
  }

  /** Lo que se mide o se analiza de una partida se va con ella; lo que solo la nombra, no. */
  #quitar(citas: readonly Cita[], tocar: Tocar): void {
    const { db } = this;
    for (const { cita, campo, id } of citas)
      if (campo === "par")
        tocar(cita, () => {
          const fila = db.obtener(cita, id) as FilaObra | null;
          if (fila) quitarSinVer(db, cita, fila, MOTIVO_REEMPLAZADA);
        });
  }

  /** La fila que los dos conocían con ese código. */
  #tenia(tabla: string, codigo: string, salvo: string): CambioFila | undefined {
    this.#anteriores ??= agruparPor(
      [...this.#aqui.cambios.values(), ...this.#alla.cambios.values()],
      ({ tbl, antes }) => nombre(tbl, clave(antes?.cod)),
    );
    return this.#anteriores.get(nombre(tabla, codigo))?.find(({ id }) => id !== salvo);
  }
  #anteriores: ReadonlyMap<string, readonly CambioFila[]> | undefined;

  /** Lo que se borró para poner otra cosa en su código, o con todo lo suyo, no vuelve con lo poco que otro le corregía. */
  #irse(tocar: Tocar): void {
    for (const [id, [tbl, llamada]] of this.#vueltas) {
      const fila = this.db.obtener(tbl, id) as FilaObra | null;
      const nombrada = nombreUnico(tbl, fila);
      const otra = nombrada && this.#con(tbl, NOMBRE, nombrada).find(f => f.id !== id);
      if (!fila || !nombrada || nombrada !== llamada) continue;
      if (otra && esNombrada(tbl)) tocar(tbl, () => quitarSobrante(this.db, tbl, otra, fila));
      if (tbl !== "partidas" || !(otra || this.#soloLoDeOtro(clave(fila.cod)))) continue;
      tocar(tbl, () => quitarSinVer(this.db, tbl, fila, MOTIVO_REEMPLAZADA));
      this.#quitar(this.#citas(tbl, clave(fila.cod), this.#alla), tocar);
    }
  }

  /** De su análisis, que aquí se borró, queda lo que otro escribió. */
  #soloLoDeOtro(codigo: string): boolean {
    const quedan = this.#con("apu", "par", codigo);
    return (
      this.#vacio("partidas", codigo) && quedan.every(({ id }) => this.#alla.citas.has(nombre("apu", id)))
    );
  }

  /** Lo que uno borró mientras otro trabajaba en lo suyo vuelve, y quien lo borró lo sabe. */
  #volver(quien: SinConocer, otro: SinConocer, tocar: Tocar): void {
    const { db } = this;
    for (const { tbl, id, antes, despues } of quien.cambios.values()) {
      const codigo = clave(antes?.cod);
      if (despues || !antes || db.obtener(tbl, id) || this.#con(tbl, "cod", codigo).length > 0) continue;
      const citas = this.#citas(tbl, codigo, otro);
      if (citas.length === 0) continue;
      if (this.#vacio(tbl, codigo, quien)) this.#quitar(citas, tocar);
      else
        tocar(tbl, () => {
          db.ponerSinVer(tbl, id, antes);
          if (quien === this.#aqui)
            db.registrarConflicto(tbl, id, antes, { ...antes, borrada: 1 }, null, null, MOTIVO_EN_USO);
        });
    }
  }

  /** Lo que se escribió con un código que ya no es de nadie va con la fila que lo tenía. */
  #seguir(tocar: Tocar): void {
    for (const { tbl, id, antes, despues } of this.#aqui.cambios.values()) {
      // Lo que uno dejó en el código anterior, sabiendo que lo cambiaba, se queda.
      this.#seguirA(tbl, id, antes, tocar, this.#alla);
      // Si los dos lo cambiaron, el suyo no quedó.
      this.#seguirA(tbl, id, despues, tocar, this.#aqui);
    }
    for (const { tbl, id, antes } of this.#alla.cambios.values())
      this.#seguirA(tbl, id, antes, tocar, this.#sinVer.has(id) ? undefined : this.#aqui);
  }

  #seguirA(tbl: string, id: string, antes: FilaObra | null, tocar: Tocar, de?: SinConocer): void {
    const codigo = clave(antes?.cod);
    if (!codigo || this.#con(tbl, "cod", codigo).length > 0) return;
    const despues = this.db.obtener(tbl, id) as FilaObra | null;
    const suyo = clave(despues?.cod);
    // Si su código es también de otra, lo suyo se mezclaría.
    const esSolo = suyo !== "" && this.#con(tbl, "cod", suyo).length === 1;
    if (!despues || !esSolo || !esLaMisma({ tbl, id, antes, despues })) return;
    const citas = this.#citas(tbl, codigo, de);
    // Si alguien dejó allí lo demás, lo que falta no va solo.
    if (citas.length === this.#todas(tbl, codigo).length) this.#citar(citas, texto(despues.cod), tocar);
  }

  #citar(citas: readonly Cita[], cod: string, tocar: Tocar): void {
    for (const { cita, campo, id } of citas) tocar(cita, () => this.db.escribir(cita, { id, [campo]: cod }));
  }

  /** Los dos usaron el mismo código: cede la de id mayor, en cualquiera de los equipos. */
  #separar(tocar: Tocar): void {
    for (const { tbl, id, antes, despues } of this.#aqui.cambios.values()) {
      const suNombre = nombreUnico(tbl, despues);
      if (!suNombre || nombreUnico(tbl, antes) === suNombre) continue;
      const [queda, cede, ...mas] = this.#con(tbl, NOMBRE, suNombre).toSorted((a, b) =>
        a.id < b.id ? -1 : 1,
      );
      const otra = queda?.id === id ? cede : queda;
      const deAlla = otra && this.#alla.cambios.get(nombre(tbl, otra.id));
      if (!queda || !cede || mas.length > 0 || !deAlla || nombreUnico(tbl, deAlla.antes) === suNombre)
        continue;
      const suyo = cede.id === id ? this.#aqui : this.#alla;
      if (esNombrada(tbl)) {
        tocar(tbl, () => quitarSobrante(this.db, tbl, queda, cede));
        continue;
      }
      const nueva = { ...cede, cod: this.#libre(tbl, texto(cede.cod)) };
      this.#citar(this.#menosLoDe(tbl, queda.id, this.#citas(tbl, clave(cede.cod), suyo)), nueva.cod, tocar);
      tocar(tbl, () => {
        this.db.ponerSinVer(tbl, cede.id, nueva);
        if (suyo === this.#aqui)
          this.db.registrarConflicto(tbl, cede.id, nueva, cede, null, null, MOTIVO_OTRO_CODIGO);
      });
    }
  }

  readonly #tomados = new Set<string>();

  #libre(tabla: string, cod: string): string {
    const [, serie = `${cod}-`, desde = "1"] = numerado.exec(cod) ?? [];
    let n = Number(desde);
    let libre: string;
    do libre = serie + String(++n).padStart(desde.length, "0");
    while (this.#tomados.has(clave(libre)) || this.#con(tabla, "cod", clave(libre)).length > 0);
    this.#tomados.add(clave(libre));
    return libre;
  }
}
