// Lo que se cita por su código, cuando un equipo lo crea, lo cambia o lo borra sin saber qué hacía otro con él.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { agrupadas, esLaMisma, llevaLoSuyo, SIGUEN } from "../db/seguir-codigos";
import { editables, quitarSinVer, quitarSobrante, UNA_SOLA } from "./repetidas";

/** Dos con el mismo código son dos, y una toma otro código con lo suyo. */
const DISTINTAS: readonly string[] = ["partidas", "programa_version"];
const CON_CODIGO = [...UNA_SOLA, ...DISTINTAS];
const QUE_CITAN = new Set(Object.values(SIGUEN).flatMap(citas => citas.map(([tabla]): string => tabla)));

const MOTIVO_OTRO_CODIGO = "Otra persona usó el mismo código: esta fila tomó otro, con lo suyo.";
const MOTIVO_REEMPLAZADA = "Otra persona reemplazó la partida al mismo tiempo: esto era de la anterior.";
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

  /** Antes de subir: lo que la nube todavía no tiene. */
  constructor(private readonly db: ObraDb) {
    const enCola = db.sql.filas<{ tbl: string; id: string; valor: string }>(
      `SELECT tbl, row_id AS id, valor FROM outbox JOIN local ON clave = 'sync_fila:' || seq
       WHERE tbl IN (SELECT value FROM json_each(?)) AND json_type(valor, '$.base') IS NOT NULL ORDER BY seq`,
      JSON.stringify([...CON_CODIGO, ...QUE_CITAN]),
    );
    for (const { tbl, id, valor } of enCola) {
      const { base, data, deleted } = JSON.parse(valor);
      this.#aqui.anotar(tbl, id, base && { ...base, id }, deleted ? null : { ...data, id });
    }
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted, data }: FilaNube): void {
    if (!CON_CODIGO.includes(tbl) && !QUE_CITAN.has(tbl)) return;
    const despues = deleted || !data ? null : ({ ...data, id } as unknown as FilaObra);
    this.#alla.anotar(tbl, id, this.db.obtener(tbl, id) as FilaObra | null, despues);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const [aqui, alla] = [this.#aqui, this.#alla];
    if (aqui.cambios.size + alla.cambios.size === 0) return [];
    const puede = editables(this.db);
    const tablas = new Set<string>();
    const tocar = (tabla: string, hacer: () => void) => {
      if (!puede(tabla)) return;
      hacer();
      tablas.add(tabla);
    };
    // Lo que aquí se borró y sigue está porque otro lo cambió.
    for (const cita of aqui.citasBorradas) alla.citas.add(cita);
    this.db.transaccion(() => {
      this.#reemplazar(aqui, alla, tocar);
      this.#reemplazar(alla, aqui, tocar);
      this.#volver(aqui, alla, tocar);
      this.#volver(alla, aqui, tocar);
      this.#seguir(tocar);
      this.#separar(tocar);
    });
    return [...tablas];
  }

  /** Las filas con ese código en ese campo. */
  #con(tabla: string, campo: string, codigo: string): readonly FilaObra[] {
    const version = this.db.versionTabla(tabla);
    const previas = this.#agrupadas.get(nombre(tabla, campo));
    const porCodigo = previas?.version === version ? previas.porCodigo : agrupadas(this.db, tabla, campo);
    this.#agrupadas.set(nombre(tabla, campo), { version, porCodigo });
    return porCodigo.get(codigo) ?? [];
  }
  readonly #agrupadas = new Map<string, { version: number; porCodigo: ReturnType<typeof agrupadas> }>();

  /** Las que citan ese código; con `de`, solo las que él escribió. */
  #citas(tabla: string, codigo: string, de?: SinConocer): Cita[] {
    if (!llevaLoSuyo(tabla) || !codigo) return [];
    return SIGUEN[tabla].flatMap(([cita, campo]) =>
      this.#con(cita, campo, codigo)
        .filter(({ id }) => !de || de.citas.has(nombre(cita, id)))
        .map(({ id }) => ({ cita, campo, id })),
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
          this.#citar(citas, texto(actual.cod), tocar);
      } else if (UNA_SOLA.includes(tbl)) {
        if (actual) tocar(tbl, () => quitarSobrante(db, tbl, nueva, actual));
      } else {
        const suyas = citas.filter(({ campo }) => campo === "par");
        for (const { cita, id } of [...(actual ? [{ cita: tbl, id: actual.id }] : []), ...suyas])
          tocar(cita, () => quitarSinVer(db, cita, db.obtener(cita, id) as FilaObra, MOTIVO_REEMPLAZADA));
      }
    }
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

  /** Lo que uno borró mientras otro trabajaba en lo suyo vuelve, y quien lo borró lo sabe. */
  #volver(quien: SinConocer, otro: SinConocer, tocar: Tocar): void {
    const { db } = this;
    for (const { tbl, id, antes, despues } of quien.cambios.values()) {
      const codigo = clave(antes?.cod);
      if (despues || !antes || db.obtener(tbl, id) || this.#con(tbl, "cod", codigo).length > 0) continue;
      if (this.#citas(tbl, codigo, otro).length === 0) continue;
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
      this.#seguirA(tbl, id, despues, tocar);
    }
    for (const { tbl, id, antes } of this.#alla.cambios.values()) this.#seguirA(tbl, id, antes, tocar);
  }

  #seguirA(tbl: string, id: string, antes: FilaObra | null, tocar: Tocar, de?: SinConocer): void {
    const codigo = clave(antes?.cod);
    if (!codigo || this.#con(tbl, "cod", codigo).length > 0) return;
    const despues = this.db.obtener(tbl, id) as FilaObra | null;
    if (despues && clave(despues.cod) && esLaMisma({ tbl, id, antes, despues }))
      this.#citar(this.#citas(tbl, codigo, de), texto(despues.cod), tocar);
  }

  #citar(citas: readonly Cita[], cod: string, tocar: Tocar): void {
    for (const { cita, campo, id } of citas) tocar(cita, () => this.db.escribir(cita, { id, [campo]: cod }));
  }

  /** Los dos usaron el mismo código: cede la de id mayor, en cualquiera de los equipos. */
  #separar(tocar: Tocar): void {
    for (const { tbl, id, antes, despues } of this.#aqui.cambios.values()) {
      const codigo = clave(despues?.cod);
      if (!codigo || clave(antes?.cod) === codigo) continue;
      const [queda, cede, ...mas] = this.#con(tbl, "cod", codigo).toSorted((a, b) => (a.id < b.id ? -1 : 1));
      const otra = queda?.id === id ? cede : queda;
      const deAlla = otra && this.#alla.cambios.get(nombre(tbl, otra.id));
      if (!queda || !cede || mas.length > 0 || !deAlla || clave(deAlla.antes?.cod) === codigo) continue;
      const suyo = cede.id === id ? this.#aqui : this.#alla;
      tocar(tbl, () => {
        if (UNA_SOLA.includes(tbl)) quitarSobrante(this.db, tbl, queda, cede);
        else {
          const nueva = { ...cede, cod: this.#libre(tbl, texto(cede.cod)) };
          this.#citar(this.#citas(tbl, codigo, suyo), nueva.cod, tocar);
          this.db.ponerSinVer(tbl, cede.id, nueva);
          if (suyo === this.#aqui)
            this.db.registrarConflicto(tbl, cede.id, nueva, cede, null, null, MOTIVO_OTRO_CODIGO);
        }
      });
    }
  }

  #libre(tabla: string, cod: string): string {
    const [, serie = `${cod}-`, desde = "1"] = numerado.exec(cod) ?? [];
    let n = Number(desde);
    let libre: string;
    do libre = serie + String(++n).padStart(desde.length, "0");
    while (this.#con(tabla, "cod", clave(libre)).length > 0);
    return libre;
  }
}
