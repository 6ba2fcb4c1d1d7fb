// Dos filas que dos personas llamaron igual sin saberlo: son la misma, una toma otro código o una reemplaza a la otra.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { NADIE } from "@marevia/shared/hlc";
import { clave, texto } from "@marevia/shared/leer";
import { autorDe, estaAprobado, IGUALES } from "@marevia/shared/nube/combinar";
import type { Citas } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { esCodigoPropuesto } from "../../common/metrados-planilla";
import { GEMELAS } from "../db/citas";
import type { CodigosLibres } from "../db/codigos-libres";
import type { ObraDb } from "../db/obra-db";
import { porQueSeNiega } from "../db/permisos";
import { agrupadas, NOMBRAN, tieneCitas } from "../db/seguir-codigos";
import { mayoresGuardados } from "../servicios/contrato/mayores-cierre";
import { nombreDeAdicional } from "../servicios/presupuesto/subpresupuestos-filas";
import { type Citada, DEJADO, DISTINTAS, type LoDeAqui } from "./lo-de-aqui";
import { esNombrada, nombreUnico, quitarSinVer, quitarSobrante, sonLaMisma } from "./repetidas";

export const MOTIVO_OTRO_CODIGO = "Otra persona usó el mismo código: esta fila tomó otro, con lo suyo.";
export const MOTIVO_REEMPLAZADA = "Otra persona borró o reemplazó la partida al mismo tiempo, con lo suyo.";

export type Tocar = (tabla: string, hacer: () => void) => void;

export class MismoNombre {
  constructor(
    readonly db: ObraDb,
    private readonly aqui: LoDeAqui,
    /** Lo que nombraba cada fila que llegó. */
    private readonly llegaron: ReadonlyMap<string, ReadonlyMap<string, Citas>>,
    private readonly libres: CodigosLibres,
    private readonly puede: (tabla: string) => boolean,
    private readonly tocar: Tocar,
  ) {}

  arreglar(tabla: string): void {
    const iguales = agruparPor(this.db.listado(tabla) as readonly FilaObra[], fila =>
      nombreUnico(tabla, fila),
    );
    for (const [nombre, filas] of iguales) {
      if (!nombre || filas.length < 2) continue;
      const orden = (fila: FilaObra) =>
        `${this.#repetida(tabla, nombre, fila, filas)} ${this.#conservaSuCodigo(tabla, fila) ? 0 : 3 - Number(estaAprobado(fila.estado)) - Number(this.#conGemela(tabla, fila))} ${fila.id}`;
      const quedan = filas.toSorted((a, b) => (orden(a) < orden(b) ? -1 : 1));
      const distintas = this.#cuantas(tabla, nombre, filas);
      while (quedan.length > distintas) {
        const ultima = quedan.pop()!;
        const i = quedan.findIndex(fila => !this.#seVieron(tabla, nombre, fila, ultima));
        if (i < 0) continue;
        const otra = quedan[i]!;
        const reemplaza = this.#reemplaza(tabla, nombre, ultima, otra);
        if (reemplaza) quedan[i] = ultima;
        const [queda, cede] = reemplaza ? [ultima, otra] : [otra, ultima];
        this.#separar(tabla, nombre, queda, cede);
      }
    }
  }

  #separar(tabla: string, nombre: string, queda: FilaObra, cede: FilaObra): void {
    const { db, tocar } = this;
    const misma = sonLaMisma(tabla, queda, cede) && !this.#sonOtraObra(tabla, queda, cede);
    const otroNombre = [queda, cede].some(({ id }) => this.#seLlamabaOtra(tabla, nombre, id));
    if (tabla === "partidas" && this.#reemplaza(tabla, nombre, queda, cede))
      tocar(tabla, () => quitarSinVer(db, tabla, cede, MOTIVO_REEMPLAZADA));
    else if (esNombrada(tabla) && misma && !otroNombre && !this.#sePresento(tabla, cede))
      tocar(tabla, () => quitarSobrante(db, tabla, queda, cede));
    // Dos papeles que ya estaban quedan, con su observación.
    else if (DISTINTAS.includes(tabla)) this.#ceder(tabla, cede);
  }

  /** Dos adicionales que todavía no tienen resolución, y cada uno ya llamó a su manera a su presupuesto. */
  #sonOtraObra(tabla: string, ...documentos: readonly FilaObra[]): boolean {
    if (tabla !== "modif_docs" || documentos.some(({ resolucion }) => texto(resolucion))) return false;
    const presupuestos = agrupadas(this.db, "subpresupuestos", "doc").get(clave(documentos[0]!.cod)) ?? [];
    const [una, otra] = documentos.map(({ id, cod }) => {
      const suyo = presupuestos.find(fila => this.#nombra("subpresupuestos", "doc", fila, tabla) === id);
      const nombre = clave(suyo?.desc);
      return nombre === clave(nombreDeAdicional(texto(cod))) ? "" : nombre;
    });
    return !!una && !!otra && una !== otra;
  }

  /** La fila que nombra esa línea, para quien la escribió. */
  #nombra = (cita: string, campo: string, linea: FilaObra, tabla: Citada): string | undefined =>
    this.llegaron.get(cita)?.get(linea.id)?.[campo] ?? this.aqui.citada(cita, campo, linea, tabla);

  /** La nube no admite ese cambio: un cierre la usó, o está aprobada. Las partidas, que son miles, no se fijan. */
  #seNiega = (tabla: string, antes: FilaObra, despues: FilaObra | null): boolean =>
    tabla !== "partidas" && porQueSeNiega(this.db, tabla, antes, despues) !== null;

  /** La nube no deja quitarla, o se presentó con su número. */
  #sePresento = (tabla: string, fila: FilaObra): boolean =>
    this.#seNiega(tabla, fila, null) ||
    ((tabla === "mgg" || tabla === "mcd") && mayoresGuardados(this)[tabla].some(({ id }) => id === fila.id));

  #conservaSuCodigo = (tabla: string, fila: FilaObra): boolean =>
    this.#sePresento(tabla, fila) ||
    this.#seNiega(tabla, fila, { ...fila, cod: `${fila.cod}-` }) ||
    this.#dejariaLoSuyo(tabla, fila);

  /** Lo que la nombra es de una tabla que aquí no se puede escribir: quedaría en la otra. */
  #dejariaLoSuyo = (tabla: string, { id, cod }: FilaObra): boolean =>
    tieneCitas(tabla) &&
    NOMBRAN[tabla].some(
      ([cita, campo]) =>
        !this.puede(cita) &&
        agrupadas(this.db, cita, campo)
          .get(clave(cod))
          ?.some(linea => this.#nombra(cita, campo, linea, tabla) === id),
    );

  /** La del contrato toma su análisis de la del presupuesto que tiene su código. */
  #conGemela(tabla: string, { cod, desc }: FilaObra): boolean {
    const gemelas = Object.hasOwn(GEMELAS, tabla)
      ? (this.db.listado(GEMELAS[tabla]!) as readonly FilaObra[])
      : [];
    return gemelas.some(otra => clave(otra.cod) === clave(cod) && texto(otra.desc) === texto(desc));
  }

  #iguales(tabla: string, { id }: FilaObra): readonly string[] {
    return this.llegaron.get(tabla)?.get(id)?.[IGUALES]?.split(" ") ?? [];
  }

  /** Alguien las tuvo así las dos: lo que una persona repite queda como lo escribió. */
  #seVieron(tabla: string, nombre: string, a: FilaObra, b: FilaObra): boolean {
    return (
      [a, b].every(({ id }) => this.aqui.tenia(tabla, nombre, id)) ||
      this.#iguales(tabla, a).includes(b.id) ||
      this.#iguales(tabla, b).includes(a.id)
    );
  }

  /** Las que alguien tuvo a la vez, aunque otra persona ya juntara una con la suya. */
  #cuantas(tabla: string, nombre: string, filas: readonly FilaObra[]): number {
    if (DISTINTAS.includes(tabla)) return 1;
    const otras = filas.map(fila => this.#iguales(tabla, fila).filter(id => !id.startsWith(DEJADO)).length);
    return Math.max(this.aqui.vista(tabla).llamadas(nombre).length, 1 + Math.max(...otras));
  }

  /** Delante, las de quien más veces la escribió: quedan todas, y las de otras personas son las mismas. */
  #repetida(tabla: string, nombre: string, fila: FilaObra, filas: readonly FilaObra[]): string {
    if (DISTINTAS.includes(tabla) || filas.length < 3) return "";
    const suyas = filas.filter(otra => otra === fila || this.#seVieron(tabla, nombre, fila, otra));
    const [primera] = suyas.map(({ id }) => id).sort();
    return suyas.length > 1 ? `${String(filas.length - suyas.length).padStart(6, "0")} ${primera}` : "~";
  }

  /** Quien la creó ya había borrado la otra: la puso en su lugar. */
  #reemplaza(tabla: string, nombre: string, nueva: FilaObra, vieja: FilaObra): boolean {
    const { aqui } = this;
    return (
      this.#iguales(tabla, nueva).includes(`-${vieja.id}`) ||
      (aqui.tenia(tabla, nombre, nueva.id) && aqui.habiaBorrado(tabla, nombre, vieja.id))
    );
  }

  #seLlamabaOtra(tabla: string, nombre: string, id: string): boolean {
    const previas = [this.aqui.vista(tabla).fila(id), this.aqui.porSubir(tabla).get(id)];
    return previas.some(fila => fila && nombreUnico(tabla, fila) !== nombre);
  }

  /** Un servidor con las reglas de antes no da otro código a un documento aprobado: no se intenta otra vez. */
  #seNego = (tabla: string, fila: FilaObra): boolean =>
    tabla === "modif_docs" &&
    this.db
      .conflictosDe(tabla, fila.id)
      .some(
        ({ ganador, perdedor, hlc_perdedor }) =>
          hlc_perdedor && JSON.parse(ganador).cod === fila.cod && JSON.parse(perdedor).cod !== fila.cod,
      );

  #ceder(tabla: string, fila: FilaObra): void {
    const { db } = this;
    const conOtro = { ...fila, cod: this.libres.seguirA(tabla, texto(fila.cod)) };
    if (this.#seNiega(tabla, fila, conOtro) || this.#seNego(tabla, fila)) return;
    const { id } = fila;
    const suya = db.esPropio(db.escritaEn(tabla, id, "cod"));
    // El que tenía ya lo había puesto el programa.
    const callado =
      (tabla === "partidas" && esCodigoPropuesto(fila.cod)) ||
      autorDe(db.selloDe(tabla, id, "cod")) === NADIE;
    this.tocar(tabla, () => {
      db.cambiarSola(tabla, { id, cod: conOtro.cod }, suya || callado);
      if (suya && !callado) db.registrarConflicto(tabla, id, conOtro, fila, null, null, MOTIVO_OTRO_CODIGO);
    });
  }
}
