// Lo que se cita por su código, cuando un equipo lo crea, lo cambia o lo borra sin saber qué hacía otro con él: cada
// cita vale por la fila que veía con ese código quien la escribió.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import { clave, texto } from "@marevia/shared/leer";
import { BORRADA, conoce, LAS_DEMAS, selloDeColumna } from "@marevia/shared/nube/combinar";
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
interface Suelta {
  tabla: Citada;
  fila: string;
  cita: string;
  campo: string;
  id: string;
  codigo: string;
}
const autorDe = (sello: SelloHlc): string => parseHlc(sello)?.nodo ?? "";
type Tocar = (tabla: string, hacer: () => void) => void;
const numerado = /^(P|V|AC-)(\d+)$/i;

export class CodigosCruzados {
  readonly #vistas: LoDeCadaUno;

  /** Las que tomaron otro código sin que quien lo escribió conociera el que tenían aquí. */
  readonly #sinVer = new Set<string>();

  /** Las que aquí tomaron otro, con todo lo suyo. */
  readonly #cedidas = new Set<string>();

  /** La última fila que tuvo cada código mientras se sincronizaba. */
  readonly #tuvieron: ReadonlyMap<string, Map<string, string>> = new Map(
    CITADAS.map(tabla => [tabla, new Map()]),
  );

  /** Las citas de una fila que tiene, con otra, el mismo código: hasta que alguien lo arregle, también otro día. */
  readonly #esperan = new Map<string, Suelta>();
  readonly queda: Memoria = { citasQueEsperan: this.#esperan };

  /** Lo que hace falta para seguir si la sincronización se corta. */
  readonly memoria: Memoria;

  constructor(private readonly db: ObraDb) {
    this.#vistas = new LoDeCadaUno(db, TABLAS);
    const codigos = [...this.#tuvieron].map(([tabla, filas]) => [`códigos de ${tabla}`, filas]);
    this.memoria = {
      ...this.#vistas.memoria,
      ...Object.fromEntries(codigos),
      codigosSinVer: this.#sinVer,
      ...this.queda,
    };
  }

  /** Cada vez que la nube contesta, antes de tomar lo que diga. */
  leerSalida(): void {
    this.#vistas.leerSalida((tabla, { id, cod }) => this.#tuvo(tabla, id, cod));
  }

  /** Lo que tiene un servidor que volvió a un respaldo, antes de subirle lo demás. */
  mirarRespaldo(filas: readonly FilaNube[]): void {
    this.#vistas.mirarRespaldo(filas);
  }

  #tuvo(tabla: string, id: string, cod: unknown): void {
    const codigo = clave(cod);
    if (codigo) this.#tuvieron.get(tabla)?.set(codigo, id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar(fila: FilaNube): void {
    const { tbl, id } = fila;
    this.#vistas.mirar(fila);
    if (!llevaLoSuyo(tbl)) return;
    const guardada = this.db.obtener(tbl, id);
    for (const version of [fila.data, guardada]) this.#tuvo(tbl, id, version?.cod);
    if (guardada) {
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
        this.#sueltas(tabla, tocar);
      }
      this.#llevar(tocar);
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
    while (this.#enUso(tabla, clave(libre)));
    this.#ultimos.set(cual, n);
    return libre;
  }

  /** También el que alguien tuvo o cita: sus líneas serían de la que lo tome. */
  #enUso(tabla: string, codigo: string): boolean {
    const con = (cual: string, campo: string) => this.#vistas.con("ahora", cual, campo, codigo).length > 0;
    return (
      con(tabla, "cod") ||
      this.#tuvieron.get(tabla)?.has(codigo) ||
      (llevaLoSuyo(tabla) && SIGUEN[tabla].some(([cita, campo]) => con(cita, campo)))
    );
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
        const destino = this.#destino(tabla, codigo, lado);
        if (!destino || clave(destino) === codigo || this.#repetido(tabla, destino)) continue;
        for (const { tabla: cita, campo, id } of citas)
          tocar(cita, () => this.db.escribir(cita, { id, [campo]: destino }));
      }
    }
  }

  /** Mientras lo tienen dos, lo que se lleve a él puede terminar con la otra: espera a quien lo arregla. */
  #repetido(tabla: Citada, cod: string): boolean {
    const codigo = clave(cod);
    const filas = codigo ? this.#vistas.con("ahora", tabla, "cod", codigo) : [];
    return filas.filter(id => clave(this.db.obtener(tabla, id)?.cod) === codigo).length > 1;
  }

  /** Las de un código que ya nadie tiene van con la fila que lo tuvo, salvo que lo dejara quien las había escrito. */
  #sueltas(tabla: Citada, tocar: Tocar): void {
    const { db } = this;
    for (const [codigo, fila] of this.#tuvieron.get(tabla)!) {
      if (this.#vistas.con("ahora", tabla, "cod", codigo).length > 0) continue;
      const citas = this.#citas(tabla, codigo).filter(({ tabla: cita, campo, id, lado }) => {
        const suya = lado && (db.obtener(cita, id) as FilaObra | null);
        return suya && clave(suya[campo]) === codigo;
      });
      const cod = citas.length > 0 ? texto(db.obtener(tabla, fila)?.cod) : codigo;
      if (clave(cod) === codigo) continue;
      // La que recién volvió no la movió nadie.
      const volvio = cod !== "" && !this.#vistas.ver("ahora", tabla, fila);
      const cambio = volvio ? "" : selloDeColumna(selladaEn(db, tabla, fila), cod ? "cod" : BORRADA);
      for (const { tabla: cita, campo, id } of citas) {
        const { hlc, sellos = { [LAS_DEMAS]: hlc } } = selladaEn(db, cita, id);
        const ultimo = Object.values(sellos)
          .map(historia => historia.split(" ", 1)[0]!)
          .sort()
          .at(-1)!;
        if (autorDe(cambio) === autorDe(ultimo) && cambio > ultimo) continue;
        if (cod) this.#esperan.set([cita, campo, id].join(" "), { tabla, fila, cita, campo, id, codigo });
        else if (campo === "par")
          tocar(cita, () => quitarSinVer(db, cita, db.obtener(cita, id) as FilaObra, MOTIVO_REEMPLAZADA));
      }
    }
  }

  /** Cada una con su fila, cuando el código de esta sea solo suyo. */
  #llevar(tocar: Tocar): void {
    const { db } = this;
    for (const [cual, { tabla, fila, cita, campo, id, codigo }] of this.#esperan) {
      const cod = texto(db.obtener(tabla, fila)?.cod);
      const suya = db.obtener(cita, id) as FilaObra | null;
      const sigue = cod && clave(suya?.[campo]) === codigo && clave(cod) !== codigo;
      if (sigue && this.#repetido(tabla, cod)) continue;
      if (sigue && this.#vistas.con("ahora", tabla, "cod", codigo).length === 0)
        tocar(cita, () => db.escribir(cita, { id, [campo]: cod }));
      this.#esperan.delete(cual);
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
    const llegaron = filas.filter(id => {
      const suya = this.#vistas.ver("aqui", tabla, id);
      return !suya || (clave(suya.cod) !== codigo && !this.#vistas.esperaba(tabla, id));
    });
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
