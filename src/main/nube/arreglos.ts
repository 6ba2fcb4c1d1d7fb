// Lo que el servidor no ve al combinar fila por fila, y cada equipo arregla al terminar de bajar.
import { IGUALES } from "@marevia/shared/nube/combinar";
import type { Citas, FilaNube } from "@marevia/shared/nube/formato";
import type { ObraDb } from "../db/obra-db";
import type { Memoria } from "./a-medias";
import { AdjuntosSueltos } from "./adjuntos-sueltos";
import type { Juntar } from "./almacen";
import { AsientosCitados } from "./asientos-citados";
import { CodigosCruzados } from "./codigos";
import { CostosTarde } from "./costos-tarde";
import { DeLosDos } from "./de-los-dos";
import { DocumentosJuntos } from "./documentos-juntos";
import { DocumentosRepetidos } from "./documentos-repetidos";
import { EnSuTitulo } from "./en-su-titulo";
import { IndicesCorridos } from "./indices-corridos";
import { IndicesDeOtroIu } from "./indices-de-otro-iu";
import { Intercaladas } from "./intercaladas";
import { juntarRespuestas } from "./juntar-respuestas";
import type { MesesPresentados } from "./mes-presentado";
import { MismoMes } from "./mismo-mes";
import { Numeradas } from "./numeradas";
import { subirOtraVez } from "./otra-vez";
import { Planillas } from "./planillas";
import { PorAprobar } from "./por-aprobar";
import { quitarRepetidas } from "./repetidas";

interface Arreglo {
  /** Lo que la próxima tiene que saber si esta sincronización se corta. */
  readonly memoria?: Memoria;
  /** Cuando la nube contesta la primera vez, antes de tomar lo que diga. */
  antes?(): void;
  /** Con cada respuesta. */
  alContestar?(): void;
  /** Lo que tiene un servidor que volvió a un respaldo, antes de subirle lo demás. */
  mirarRespaldo?(filas: readonly FilaNube[], juntar: Juntar): void;
  /** Cada fila que llega, antes de escribirla. */
  mirar?(fila: FilaNube): void;
  /** Devuelve las tablas que cambió. */
  arreglar?(): string[];
}

export class Arreglos {
  readonly codigos: CodigosCruzados;
  readonly costosTarde: CostosTarde;
  readonly deLosDos: DeLosDos;
  readonly documentos: DocumentosRepetidos;
  readonly numeradas: Numeradas;
  readonly planillas: Planillas;
  readonly porAprobar: PorAprobar;
  readonly #asientos: AsientosCitados;
  readonly #titulos: EnSuTitulo;
  readonly llegaron = new Set<string>();
  /** En su orden. */
  readonly #todos: readonly Arreglo[];

  constructor(db: ObraDb, meses: MesesPresentados) {
    this.#titulos = new EnSuTitulo(db);
    this.codigos = new CodigosCruzados(db, this.#titulos.cambiaDeSubpresupuesto);
    this.costosTarde = new CostosTarde(db);
    this.deLosDos = new DeLosDos(db);
    this.numeradas = new Numeradas(db);
    this.documentos = new DocumentosRepetidos(db, cambio => this.numeradas.cambios.push(cambio));
    this.planillas = new Planillas(db);
    this.porAprobar = new PorAprobar(db);
    this.#asientos = new AsientosCitados(db);
    this.#todos = [
      meses,
      new IndicesDeOtroIu(db),
      new IndicesCorridos(db),
      // El costo que entra como ajuste va también con su partida.
      this.costosTarde,
      this.codigos,
      this.documentos,
      { memoria: { llegaron: this.llegaron }, arreglar: () => quitarRepetidas(db, this.llegaron) },
      new MismoMes(db),
      this.planillas,
      this.porAprobar,
      this.deLosDos,
      new DocumentosJuntos(db, documento => this.deLosDos.avisos.push(documento)),
      new AdjuntosSueltos(db),
      this.#titulos,
      new Intercaladas(db),
      this.numeradas,
      this.#asientos,
      { arreglar: () => juntarRespuestas(db) },
      { arreglar: () => subirOtraVez(db) },
    ];
  }

  get memoria(): Memoria {
    return Object.assign({}, ...this.#todos.map(({ memoria }) => memoria));
  }

  antes(): void {
    for (const arreglo of this.#todos) arreglo.antes?.();
  }

  alContestar(): void {
    for (const arreglo of this.#todos) arreglo.alContestar?.();
  }

  /** Lo que nombra una fila que va a subir. */
  citasDe(tabla: string, id: string): Citas | undefined {
    const quienes = [this.codigos, this.#asientos, this.#titulos, this.numeradas, this.deLosDos];
    const todas = quienes.map(quien => quien.citasDe(tabla, id));
    const iguales = todas.flatMap(citas => citas?.[IGUALES] ?? []).join(" ");
    const citas: Citas = Object.assign({}, ...todas, iguales && { [IGUALES]: iguales });
    return Object.keys(citas).length > 0 ? citas : undefined;
  }

  mirarRespaldo(filas: readonly FilaNube[], juntar: Juntar): void {
    for (const arreglo of this.#todos) arreglo.mirarRespaldo?.(filas, juntar);
  }

  mirar(fila: FilaNube): void {
    this.llegaron.add(fila.tbl);
    for (const arreglo of this.#todos) arreglo.mirar?.(fila);
  }

  arreglar(): string[] {
    return this.#todos.flatMap(arreglo => arreglo.arreglar?.() ?? []);
  }
}
