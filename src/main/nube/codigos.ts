// Lo que se cita por su código, cuando un equipo lo crea, lo cambia o lo borra sin saber qué hacía otro con él: cada
// cita vale por la fila que veía con ese código quien la escribió.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import { conoce, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import { esLaMisma, llevaLoSuyo, SIGUEN } from "../db/seguir-codigos";
import type { Memoria } from "./a-medias";
import { type Lado, LoDeCadaUno, OTRO } from "./lo-de-cada-uno";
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

type Citada = keyof typeof SIGUEN;
const CITADAS = Object.keys(SIGUEN) as Citada[];
/** Dos con el mismo código pueden ser dos: una toma otro código, con lo suyo. */
export const DISTINTAS: readonly string[] = [...CITADAS, "programa_version"];
const CON_CODIGO = new Set([...TABLAS_NOMBRADAS, ...DISTINTAS]);
const TABLAS = [...CON_CODIGO, ...Object.values(SIGUEN).flatMap(citas => citas.map(([tabla]) => tabla))];
const MEDIDAS = ["metrados", "apu"] as const;
const LADOS = ["aqui", "alla"] as const;
const VISTAS = ["base", ...LADOS, "ahora"] as const;

export const MOTIVO_OTRO_CODIGO = "Otra persona usó el mismo código: esta fila tomó otro, con lo suyo.";
const MOTIVO_REEMPLAZADA = "Otra persona borró o reemplazó la partida al mismo tiempo, con lo suyo.";
const MOTIVO_EN_USO = "No se borró: otra persona trabajaba en ella.";

interface Cita {
  tabla: string;
  campo: string;
  id: string;
  /** Quién la escribió; nulo, si los dos la conocían. */
  lado: Lado | null;
}
type Tocar = (tabla: string, hacer: () => void) => void;
const numerado = /^(P|V|AC-)(\d+)$/i;

export class CodigosCruzados {
  readonly #vistas: LoDeCadaUno;

  /** Las que tomaron otro código sin que quien lo escribió conociera el que tenían aquí. */
  readonly #sinVer = new Set<string>();

  /** Las que aquí tomaron otro, con todo lo suyo. */
  readonly #cedidas = new Set<string>();

  /** Lo que hace falta para seguir si la sincronización se corta. */
  readonly memoria: Memoria;

  constructor(private readonly db: ObraDb) {
    this.#vistas = new LoDeCadaUno(db, TABLAS);
    this.memoria = { ...this.#vistas.memoria, codigosSinVer: this.#sinVer };
  }

  /** Antes de subir. */
  leerSalida(): void {
    const [primera] = this.db.leerOutbox(1);
    // La que se comparte por primera vez, o con un servidor que volvió a un respaldo, sube entera: nada es nuevo.
    if (!primera || primera.instantanea) this.#vistas.leerSalida();
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar(fila: FilaNube): void {
    const { tbl, id } = fila;
    this.#vistas.mirar(fila);
    if (llevaLoSuyo(tbl) && this.db.obtener(tbl, id)) {
      const aqui = selloDeColumna(selladaEn(this.db, tbl, id), "cod");
      if (!conoce(fila, "cod", aqui)) this.#sinVer.add(id);
    }
  }

  /** Devuelve las tablas que cambió. */
  arreglar(llegaron: ReadonlySet<string>): string[] {
    if (!TABLAS.some(tabla => llegaron.has(tabla))) return [];
    this.#vistas.comparar();
    const puede = editables(this.db);
    const tocadas = new Set<string>();
    const tocar: Tocar = (tabla, hacer) => {
      if (!puede(tabla)) return;
      hacer();
      tocadas.add(tabla);
    };
    this.db.transaccion(() => {
      for (const tabla of CON_CODIGO)
        if (this.#vistas.cambiadas(tabla).length > 0) this.#repetidas(tabla, tocar);
      for (const tabla of CITADAS) {
        this.#borradas(tabla, tocar);
        this.#seguir(tabla, tocar);
      }
    });
    return [...tocadas];
  }

  /** Las partidas en que los dos escribían su metrado, o su análisis, y quedaron las filas de ambos. */
  deLosDos(): string[] {
    const vistas = this.#vistas;
    return MEDIDAS.flatMap(tabla => {
      const partidas = (son: (id: string) => boolean) =>
        vistas
          .cambiadas(tabla)
          .filter(son)
          .flatMap(id => this.db.obtener(tabla, id)?.par ?? []);
      const deAqui = new Set(partidas(id => vistas.esperaba(tabla, id)));
      const nuevas = partidas(id => !vistas.esperaba(tabla, id) && !vistas.ver("aqui", tabla, id));
      const comunes = new Set(nuevas.filter(par => deAqui.has(par)));
      return comunes.size > 0 ? [`${TABLES[tabla].label}: ${[...comunes].join(", ")}`] : [];
    });
  }

  // ——— Dos con el mismo código ———

  /** Las que nadie había visto juntas. */
  #repetidas(tabla: string, tocar: Tocar): void {
    const { db } = this;
    const ver = (vista: "base" | Lado, { id }: FilaObra) => this.#vistas.ver(vista, tabla, id);
    const iguales = agruparPor(db.listado(tabla) as readonly FilaObra[], fila => nombreUnico(tabla, fila));
    for (const [nombre, filas] of iguales) {
      if (!nombre || filas.length !== 2) continue;
      if (LADOS.some(lado => filas.every(fila => nombreUnico(tabla, ver(lado, fila)) === nombre))) continue;
      // La que se borró para poner otra en su código, y volvió porque alguien la corregía.
      const volvio = filas.find(fila => ver("base", fila) && LADOS.some(lado => !ver(lado, fila)));
      if (volvio && tabla === "partidas") continue;
      const [queda, cede] = filas.toSorted(
        (a, b) => Number(a === volvio) - Number(b === volvio) || (a.id < b.id ? -1 : 1),
      ) as [FilaObra, FilaObra];
      const nuevas = volvio !== undefined || !filas.some(fila => ver("base", fila));
      const misma =
        !llevaLoSuyo(tabla) || esLaMisma({ tbl: tabla, id: cede.id, antes: queda, despues: cede });
      if (esNombrada(tabla) && nuevas && misma) tocar(tabla, () => quitarSobrante(db, tabla, queda, cede));
      // Dos papeles que ya estaban quedan, con su observación.
      else if (DISTINTAS.includes(tabla)) tocar(tabla, () => this.#ceder(tabla, cede));
    }
  }

  #ceder(tabla: string, fila: FilaObra): void {
    const { db } = this;
    const nueva = { ...fila, cod: this.#libre(tabla, texto(fila.cod)) };
    this.#cedidas.add(fila.id);
    if (clave(this.#vistas.ver("aqui", tabla, fila.id)?.cod) === clave(fila.cod)) {
      db.escribir(tabla, nueva);
      db.registrarConflicto(tabla, fila.id, nueva, fila, null, null, MOTIVO_OTRO_CODIGO);
    } else db.ponerSinVer(tabla, fila.id, nueva);
  }

  /** De cada serie, el último que se dio: miles se numeran de una pasada. */
  readonly #ultimos = new Map<string, number>();

  #libre(tabla: string, cod: string): string {
    const [, serie = `${cod}-`, desde = "1"] = numerado.exec(cod) ?? [];
    const cual = `${tabla} ${clave(serie)}`;
    let n = Math.max(Number(desde), this.#ultimos.get(cual) ?? 0);
    let libre: string;
    do libre = serie + String(++n).padStart(desde.length, "0");
    while (this.#vistas.con("ahora", tabla, "cod", clave(libre)).length > 0);
    this.#ultimos.set(cual, n);
    return libre;
  }

  // ——— Lo que uno borró mientras otro trabajaba en ello ———

  #borradas(tabla: Citada, tocar: Tocar): void {
    const { db } = this;
    const vistas = this.#vistas;
    for (const id of vistas.cambiadas(tabla)) {
      const quien = vistas.ver("base", tabla, id) && LADOS.find(lado => !vistas.ver(lado, tabla, id));
      const fila = quien && vistas.ver(OTRO[quien], tabla, id);
      const codigo = clave(fila?.cod);
      if (!quien || !fila || !codigo) continue;
      const citas = this.#citas(tabla, codigo);
      const otro = OTRO[quien];
      const suyas = citas.filter(
        ({ lado }) =>
          this.#duena(tabla, codigo, otro) === id && (lado ? lado === otro : this.#sinVer.has(id)),
      );
      const sigue = db.obtener(tabla, id);
      if (!sigue && suyas.length === 0) continue;
      const relevada = vistas.con("ahora", tabla, "cod", codigo).some(otra => otra !== id);
      if (tabla === "partidas" && (relevada || this.#vacia(codigo, quien, citas))) {
        if (sigue) tocar(tabla, () => quitarSinVer(db, tabla, fila, MOTIVO_REEMPLAZADA));
        // Lo que se mide o se analiza de una partida se va con ella; lo que solo la nombra, no.
        for (const { tabla: cita, id: suya, campo } of suyas)
          if (campo === "par")
            tocar(cita, () => quitarSinVer(db, cita, db.obtener(cita, suya) as FilaObra, MOTIVO_REEMPLAZADA));
      } else if (!sigue && !relevada)
        tocar(tabla, () => {
          db.ponerSinVer(tabla, id, fila);
          if (quien === "aqui")
            db.registrarConflicto(tabla, id, fila, { ...fila, borrada: 1 }, null, null, MOTIVO_EN_USO);
        });
    }
  }

  /** Quien la borró borró también su análisis: no quiso dejar nada. */
  #vacia(codigo: string, quien: Lado, citas: readonly Cita[]): boolean {
    const borradas = this.db.sql.listas("SELECT hlc, par FROM apu WHERE deleted = 1 AND par IS NOT NULL");
    return (
      borradas.some(
        ([hlc, par]) => clave(par) === codigo && esDeAqui(this.db, String(hlc)) === (quien === "aqui"),
      ) && citas.every(({ tabla, lado }) => tabla !== "apu" || lado === OTRO[quien])
    );
  }

  // ——— Cada cita, con su fila ———

  /** Las que quedaron con ese código. */
  #citas(tabla: Citada, codigo: string): Cita[] {
    const vistas = this.#vistas;
    return SIGUEN[tabla].flatMap(([cita, campo]) =>
      vistas.con("ahora", cita, campo, codigo).map(id => {
        const deAqui = clave(vistas.ver("aqui", cita, id)?.[campo]) === codigo;
        const lado = !deAqui ? "alla" : vistas.esperaba(cita, id) ? "aqui" : null;
        return { tabla: cita, campo, id, lado };
      }),
    );
  }

  #seguir(tabla: Citada, tocar: Tocar): void {
    const vistas = this.#vistas;
    const codigos = vistas.cambiadas(tabla).flatMap(id => {
      const suyos = new Set(VISTAS.map(vista => clave(vistas.ver(vista, tabla, id)?.cod)));
      return suyos.size > 1 || this.#cedidas.has(id) ? [...suyos] : [];
    });
    for (const codigo of new Set(codigos)) {
      if (!codigo) continue;
      for (const [lado, citas] of agruparPor(this.#citas(tabla, codigo), ({ lado }) => lado)) {
        const cod = this.#destino(tabla, codigo, lado);
        if (!cod || clave(cod) === codigo) continue;
        for (const { tabla: cita, campo, id } of citas)
          tocar(cita, () => this.db.escribir(cita, { id, [campo]: cod }));
      }
    }
  }

  /** El código que tiene hoy lo que para él era ese. */
  #destino(tabla: Citada, codigo: string, lado: Lado | null): string {
    const vistas = this.#vistas;
    const codDe = (id: string | undefined) => (id ? texto(this.db.obtener(tabla, id)?.cod) : "");
    const previa = this.#duena(tabla, codigo, "base");
    const id = lado ? this.#duena(tabla, codigo, lado) : previa;
    if (previa && (!id || id === previa) && this.#esperaba(tabla, previa)) return codDe(previa);
    if (id && (id !== previa || this.#sinVer.has(id) || this.#cedidas.has(id))) return codDe(id);
    // Ese código era de otra fila, que él ya no veía allí.
    if (!lado || (!id && vistas.con("base", tabla, "cod", codigo).length > 0)) return "";
    // Va con lo que ya estaba allí, adonde lo llevó el otro.
    const otro = OTRO[lado];
    const juntas = SIGUEN[tabla].flatMap(([cita, campo]) =>
      vistas
        .con("base", cita, campo, codigo)
        .flatMap(suya => vistas.ver(otro, cita, suya) ?? [])
        .map(fila => clave((fila as FilaObra)[campo])),
    );
    const [destino, ...mas] = new Set(juntas);
    if (mas.length > 0 || destino === codigo) return "";
    if (destino) return codDe(this.#duena(tabla, destino, otro)) || destino;
    const [antes, despues] = (["base", otro] as const).map(vista => id && vistas.ver(vista, tabla, id));
    return id && antes && despues && esLaMisma({ tbl: tabla, id, antes, despues }) ? codDe(id) : "";
  }

  /** La fila que él veía con ese código. */
  #duena(tabla: Citada, codigo: string, vista: Lado | "base"): string | undefined {
    const filas = this.#vistas.con(vista, tabla, "cod", codigo);
    if (filas.length === 1) return filas[0];
    if (vista !== "alla") return undefined;
    // De lo que veían los demás se sabe solo lo que llegó.
    const llegaron = filas.filter(id => clave(this.#vistas.ver("aqui", tabla, id)?.cod) !== codigo);
    return llegaron.length === 1 ? llegaron[0] : undefined;
  }

  /** Uno le puso un código en uso, y el otro lo dejó libre: termina como si uno solo hubiera cambiado los dos. */
  #esperaba(tabla: Citada, id: string): boolean {
    const vistas = this.#vistas;
    const [antes, despues] = [vistas.ver("base", tabla, id), vistas.ver("ahora", tabla, id)];
    const codigo = clave(despues?.cod);
    const cuantas = (vista: Lado | "ahora") => vistas.con(vista, tabla, "cod", codigo).length;
    return (
      codigo !== "" &&
      cuantas("ahora") === 1 &&
      LADOS.some(lado => clave(vistas.ver(lado, tabla, id)?.cod) === codigo && cuantas(lado) > 1) &&
      esLaMisma({ tbl: tabla, id, antes, despues })
    );
  }
}
