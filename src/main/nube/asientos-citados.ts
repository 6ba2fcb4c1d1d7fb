// Quien cita un asiento del cuaderno escribe su número. Si ese asiento toma otro, porque dos usaron el mismo sin saberlo,
// la cita va con él.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { texto } from "@marevia/shared/leer";
import { memorizar } from "@marevia/shared/memorizar";
import { autorDe, BORRADA, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { Citas, FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { editables, porQueSeNiega } from "../db/permisos";
import type { Memoria } from "./a-medias";
import { llevaSuNumero } from "./numeradas";
import { esReciente } from "./repetidas";

const CITAN: Readonly<Record<string, readonly string[]>> = {
  bitacora: ["enlazado"],
  avances: ["asiento"],
  penalidades: ["asiento"],
  adelantos: ["asiento"],
  modif_docs: ["as_sol", "as_aut"],
  ampliaciones: ["as_ini", "as_fin"],
  suspensiones: ["as_ini", "as_reinicio"],
  recepcion: ["asiento_sol"],
};
const MOTIVO_SIN_ASIENTO = "Otra persona borró el asiento que citaba, y su número ya es de otro.";
const EN_DUDA = "sync_asientos_en_duda";

interface Linea {
  tabla: string;
  campo: string;
  fila: FilaObra;
  cual: string;
  numero: number;
}
const cualDe = (tabla: string, campo: string, id: string): string => `${tabla} ${campo} ${id}`;

/** De un listado que no cambió se leen una vez. */
const LINEAS = Object.entries(CITAN).map(([tabla, campos]) => {
  const lineasDe = memorizar((filas: readonly FilaObra[]): readonly Linea[] =>
    filas.flatMap(fila =>
      campos.flatMap(campo => {
        const escrito = texto(fila[campo]);
        if (!/^\d{1,6}$/.test(escrito)) return [];
        return { tabla, campo, fila, cual: cualDe(tabla, campo, fila.id), numero: Number(escrito) };
      }),
    ),
  );
  return { tabla, lineasDe };
});

export class AsientosCitados {
  /** De cada cita, el número escrito y el asiento que lo tenía para quien lo escribió; si eran más, se citaba a cualquiera. */
  readonly #citados = new Map<string, readonly [numero: number, id: string, otros?: string]>();
  readonly memoria: Memoria = { asientosCitados: this.#citados };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    for (const [cual, citado] of JSON.parse(this.db.getLocal(EN_DUDA) ?? "[]"))
      if (!this.#citados.has(cual)) this.#citados.set(cual, citado);
  }

  /** Lo escrito hasta ahora nombra lo que había antes de la respuesta que llega. */
  alContestar(): void {
    const asientos = this.#porNumero();
    for (const { cual, numero } of this.#lineas()) {
      if (this.#citados.get(cual)?.[0] === numero) continue;
      const [suyo, ...otros] = asientos.get(numero) ?? [];
      if (suyo) this.#citados.set(cual, [numero, suyo.id, otros.map(({ id }) => id).join(" ")]);
      else this.#citados.delete(cual);
    }
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, data, citas }: FilaNube): void {
    for (const campo of CITAN[tbl] ?? []) {
      const [cual, citado] = [cualDe(tbl, campo, id), citas?.[campo]];
      if (citado) this.#citados.set(cual, [Number(data?.[campo]), citado]);
      else this.#citados.delete(cual);
    }
  }

  /** Lo que nombra una fila que va a subir. */
  citasDe(tabla: string, id: string): Citas {
    const citas = (CITAN[tabla] ?? []).flatMap(campo => {
      const citado = this.#citados.get(cualDe(tabla, campo, id));
      return citado && !citado[2] ? [[campo, citado[1]]] : [];
    });
    return Object.fromEntries(citas);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    const puede = editables(db);
    const cambiadas = new Set<string>();
    const asientos = this.#porNumero();
    db.transaccion(() => {
      for (const linea of this.#lineas()) {
        const [escrito, id = "", otros = ""] = this.#citados.get(linea.cual) ?? [];
        if (escrito !== linea.numero || !puede(linea.tabla)) continue;
        const citados = `${id} ${otros}`.split(" ").map(suyo => db.obtener("bitacora", suyo));
        const asiento = citados.find(citado => citado !== null);
        const esDeOtro = !asiento && asientos.has(linea.numero);
        if (asiento ? this.#seguir(linea, asiento) : esDeOtro && this.#soltar(linea, id))
          cambiadas.add(linea.tabla);
      }
    });
    this.#recordarDudas();
    return [...cambiadas];
  }

  #seguir({ tabla, campo, fila, cual, numero }: Linea, asiento: FilaObra): boolean {
    const suyo = asiento.asiento ?? null;
    // El del cuaderno oficial lo corrige quien lo sabe.
    if (suyo === numero || !llevaSuNumero(asiento)) return false;
    const valor = typeof fila[campo] === "number" ? suyo : String(suyo);
    if (porQueSeNiega(this.db, tabla, fila, { ...fila, [campo]: valor })) return false;
    this.db.cambiarSola(tabla, { id: fila.id, [campo]: valor });
    this.#citados.set(cual, [Number(valor), asiento.id]);
    return true;
  }

  /** Otra persona borró el que citaba, y su número ya es de otro: lo lee quien la escribió. */
  #soltar({ tabla, campo, fila }: Linea, id: string): boolean {
    const { db } = this;
    const borrado = db.selladaDe("bitacora", id);
    const fin = borrado ? selloDeColumna(borrado, BORRADA) : "";
    const sello = db.selloDe(tabla, fila.id, campo);
    const suelta: FilaObra = { ...fila, [campo]: null };
    const esPropia = db.esPropio(sello);
    // Quien borró el que citaba lo sabe.
    if (!borrado || (esPropia ? db.esPropio(fin) : autorDe(fin) === autorDe(sello))) return false;
    if (!esPropia && [sello, fin].some(cuando => esReciente(db, cuando))) return false;
    if (porQueSeNiega(db, tabla, fila, suelta)) return false;
    if (esPropia) {
      db.registrarConflicto(tabla, fila.id, suelta, fila, null, sello, MOTIVO_SIN_ASIENTO);
      db.escribir(tabla, { id: fila.id, [campo]: null });
    } else db.corregir(tabla, fila.id, { [campo]: null }, false);
    return true;
  }

  /** Mientras otro tenga su número, o ninguno, no se vuelve a saber a cuál nombra cada una. */
  #recordarDudas(): void {
    const asientos = this.#porNumero();
    const dudas = this.#lineas().flatMap(({ cual, numero }) => {
      const citado = this.#citados.get(cual);
      const [suyo, otro] = asientos.get(numero) ?? [];
      return citado?.[0] === numero && (otro || suyo?.id !== citado[1]) ? [[cual, citado]] : [];
    });
    this.db.anotarLocal(EN_DUDA, dudas.length > 0 ? JSON.stringify(dudas) : null);
  }

  #porNumero = () => agruparPor(this.db.listado("bitacora"), ({ asiento }) => asiento);

  #lineas = (): readonly Linea[] =>
    LINEAS.flatMap(({ tabla, lineasDe }) => lineasDe(this.db.listado(tabla) as readonly FilaObra[]));
}
