// Lo que cada uno escribió en los avances de una partida: al final está, o él sabe que no.
import { isDeepStrictEqual } from "node:util";
import { planillaDe } from "../src/main/db/filas/planilla-del-mes";

/** Un avance o, si está medido, también cada fila de su planilla: de él es entonces solo el mes y la aprobación. */
export interface Avance {
  id: string;
  /** El avance de una fila medida. */
  reg: string | null;
  cant: number | null;
  /** La cantidad de un avance medido. */
  suma: number | null;
  fecha: string;
  estado: string;
  deleted: number;
}

/** Quien escribe, con lo que lee en sus conflictos. */
export interface Autor {
  readonly nombre: string;
  perdidos(): (Partial<Avance> & { borrada?: number; aprobo?: string })[];
}

export const MESES = ["2026-03", "2026-04", "2026-05"];
export const mesDe = (fecha: unknown): number => MESES.indexOf(String(fecha).slice(0, 7)) + 1;
const enSuMes = ({ cant, fecha }: Partial<Avance>): string => `${cant} en el mes ${mesDe(fecha)}`;
/** Una fila medida va a donde vaya su avance, con lo que otro corrigiera en ella. */
const lugarDe = (fila: Partial<Avance>): string =>
  fila.reg ? `${fila.id} en el mes ${mesDe(fila.fecha)}` : enSuMes(fila);

/** Lo que alguien puso en un avance: su cantidad, su mes y su aprobación. */
function leer({ id = "", reg, cant, fecha, estado, deleted }: Partial<Avance>): string[] {
  if (deleted) return [];
  if (reg) return cant ? [`medido ${cant}`] : [];
  // Las dos filas de una partida en la planilla de un mes son la misma para quien la escribe.
  const avance = planillaDe(id) ?? id;
  return [
    ...(cant ? [String(cant)] : []),
    `${avance} en el mes ${mesDe(fecha)}`,
    ...(estado === "Aprobado" ? [`${avance} aprobado`] : []),
  ];
}

/** El que se paga en dos meses está en los dos. */
const cuantoAprobado = ({ id, suma, cant }: Avance): string => `${id}: ${suma ?? cant}`;

interface Escrito {
  que: string;
  /** Quien lo escribió, y quienes lo trajeron de vuelta. */
  de: Set<Autor>;
  /** Quienes lo vieron y pusieron otra cosa en su lugar. */
  relevos: Set<Autor>;
}

/** De dónde viene una cantidad. */
interface Origen {
  /** El mes en que se escribió la primera; nulo si se agregó a propósito a lo que el mes ya tenía. */
  mes: number | null;
  /** Ella, y las que se corrigieron hasta llegar a ella. */
  linaje: ReadonlySet<unknown>;
  /** Las cantidades que veían quienes la escribieron o la movieron. */
  sabiendo: ReadonlySet<unknown>;
}

export class Memoria {
  /** Las cantidades que escribió una persona: la suma de una planilla no la perdió nadie. */
  readonly tecleadas = new Set<string>();
  /** Aunque al escribirla quedara por un momento con la planilla de otro. */
  teclear(cant: string, mes: string): void {
    this.tecleadas.add(cant);
    this.#puestas.add(`${cant} en el mes ${mes}`);
  }
  readonly #escritos: Escrito[] = [];
  readonly #origenes = new Map<unknown, Origen>();
  /** En qué meses puso alguien cada cantidad, o cada fila medida, al escribirla o al moverla. */
  readonly #puestas = new Set<string>();
  /** Las que sumaba una planilla. */
  readonly #sumadas = new Set<string>();
  /** De cada avance medido, quién dejó esa suma. */
  readonly #sumaron = new Map<string, Autor>();

  /** Las filas de cada planilla que alguien borró con su avance, las que alguien quitó de la suya, y quiénes las veían. */
  #borradas: string[][] = [];
  readonly #quitadas = new Set<string>();
  readonly #vieron = new Map<string, Set<Autor>>();
  /** Las que alguien trajo de vuelta a una planilla que seguía. */
  readonly #sueltas = new Set<string>();
  /** Las que alguien corrigió, movió o repuso. */
  readonly #retocadas = new Set<string>();

  /** Qué borró cada uno. */
  readonly #borraron = new Set<string>();

  /** Cada cantidad que alguien tuvo a la vista como aprobada. */
  readonly #aprobadas = new Set<string>();
  /** Y las que alguien dejó, o vio, sin nada en su planilla. */
  readonly #sinPlanilla = new Set<string>();

  /** `antes` y `despues`, los avances que ve quien hizo algo, también los borrados. */
  anotar(de: Autor, antes: readonly Avance[], despues: readonly Avance[]): void {
    const hay = despues.flatMap(leer);
    // Mientras se sincroniza, la de un avance medido puede ser todavía la que escribió otro.
    const habia = antes.flatMap(fila => [...leer(fila), String(fila.suma)]);
    // Quien vuelve a escribir un avance borrado sabe lo que tuvo.
    const cambiados = antes.filter(fila => !despues.some(otra => isDeepStrictEqual(otra, fila)));
    const tenian = cambiados.flatMap(fila => [...leer({ ...fila, deleted: 0 }), String(fila.suma)]);
    // Dos filas de una partida en la planilla de un mes se nombran igual.
    const deMenos = (que: string) =>
      hay.filter(otro => otro === que).length < habia.filter(otro => otro === que).length;
    for (const que of tenian.filter(que => !hay.includes(que) || deMenos(que))) {
      for (const escrito of this.#escritos) if (escrito.que === que) escrito.relevos.add(de);
    }
    for (const que of hay.filter(que => !habia.includes(que))) {
      const vuelven = this.#escritos.filter(escrito => escrito.que === que && escrito.relevos.delete(de));
      for (const escrito of vuelven) escrito.de.add(de);
      if (vuelven.length === 0) this.#escritos.push({ que, de: new Set([de]), relevos: new Set() });
    }
    // Quien cambia el día dice también que es de ese mes.
    const otroDia = despues.filter(({ id, fecha }) =>
      antes.some(fila => fila.id === id && fila.fecha !== fecha),
    );
    const lugares = otroDia.flatMap(leer).filter(que => que.includes(" en "));
    for (const { que, de: autores } of this.#escritos) if (lugares.includes(que)) autores.add(de);
    for (const fila of despues) {
      const { suma, fecha, deleted } = fila;
      if (suma && !deleted) this.#sumadas.add(enSuMes({ cant: suma, fecha }));
      if (suma && !deleted && !antes.some(previa => isDeepStrictEqual(previa, fila)))
        this.#sumaron.set(`${fila.id} ${suma}`, de);
      if (!deleted && fila.estado === "Aprobado") this.#aprobadas.add(cuantoAprobado(fila));
      if (!deleted && fila.cant && !fila.reg) this.#sinPlanilla.add(`${fila.id} ${fila.cant}`);
    }
    const vivos = antes.filter(({ deleted }) => !deleted);
    for (const { id } of vivos) this.#vieron.set(id, (this.#vieron.get(id) ?? new Set()).add(de));
    for (const fila of despues)
      if (
        !fila.deleted &&
        this.#vieron.has(fila.id) &&
        !vivos.some(previa => isDeepStrictEqual(previa, fila))
      )
        this.#retocadas.add(fila.id);
    for (const { id, reg, deleted } of despues)
      if (
        !deleted &&
        vivos.some(fila => fila.id === reg) &&
        antes.some(fila => fila.id === id && fila.deleted)
      )
        this.#sueltas.add(id);
    const borrados = new Set(despues.flatMap(({ id, deleted }) => (deleted ? id : [])));
    for (const { id } of vivos) if (borrados.has(id)) this.#borraron.add(`${de.nombre} ${id}`);
    const seFueron = vivos.filter(({ id, reg }) => reg && borrados.has(id));
    for (const { id, reg } of seFueron) if (!borrados.has(reg!)) this.#quitadas.add(id);
    for (const avance of vivos.filter(({ id, reg }) => !reg && borrados.has(id)))
      this.#borradas.push(seFueron.flatMap(({ id, reg }) => (reg === avance.id ? id : [])));
    // La que alguien recupera con la cantidad que leyó vuelve como él la perdió, sin lo que se agregara después.
    for (const { id, suma } of despues.filter(({ suma, deleted }) => suma && !deleted)) {
      const laLeyo = de
        .perdidos()
        .some(fila => fila.id === id && (fila.aprobo ? JSON.parse(fila.aprobo).cant : fila.cant) === suma);
      if (!laLeyo || !antes.some(fila => fila.id === id && fila.deleted)) continue;
      const suyas = new Set(despues.flatMap(fila => (fila.reg === id ? fila.id : [])));
      this.#borradas = this.#borradas.filter(filas => !filas.some(fila => suyas.has(fila)));
    }
    const estaban = vivos.map(fila => fila.id + enSuMes(fila));
    const nuevas = despues.filter(
      fila => fila.cant && !fila.deleted && !estaban.includes(fila.id + enSuMes(fila)),
    );
    // La que alguien quitó, y otro corregía, va con su avance.
    for (const fila of despues) if (fila.reg && fila.deleted) this.#puestas.add(lugarDe(fila));
    for (const fila of nuevas) {
      const { id, cant, fecha } = fila;
      this.#puestas.add(enSuMes(fila)).add(lugarDe(fila));
      // La que vuelve al deshacer viene de donde vino.
      const corregida =
        this.#origenes.get(vivos.find(fila => fila.id === id)?.cant) ?? this.#origenes.get(cant);
      const otros = vivos.some(fila => mesDe(fila.fecha) === mesDe(fecha));
      this.#origenes.set(cant, {
        mes: corregida ? corregida.mes : otros ? null : mesDe(fecha),
        linaje: new Set([cant, ...(corregida?.linaje ?? [])]),
        sabiendo: new Set([
          // Con lo que había antes de que se midiera.
          ...vivos.flatMap(({ cant }) => [cant, ...(this.#origenes.get(cant)?.sabiendo ?? [])]),
          ...(corregida?.sabiendo ?? []),
          ...(this.#origenes.get(cant)?.sabiendo ?? []),
        ]),
      });
    }
  }

  /** Lo que no se cumplió, si esos son los avances que todos ven. */
  fallos(avances: readonly Avance[]): string[] {
    const quedan = [...avances.flatMap(leer), ...avances.map(({ suma }) => String(suma))];
    const ajenas = avances.filter(
      fila => fila.cant && ![lugarDe, enSuMes].some(donde => this.#puestas.has(donde(fila))),
    );
    const perdidos = this.#escritos.filter(
      ({ que, relevos }) =>
        relevos.size === 0 &&
        !quedan.includes(que) &&
        (que.includes(" en ") || que.includes("aprob") || this.tecleadas.has(que)),
    );
    // De lo que dos pusieron igual, lo sabe el último.
    const dichos = perdidos.filter(({ de, que }) => [...de].some(autor => this.#sabe(autor, que)));
    const callados = perdidos.filter(({ que }) => !dichos.some(dicho => dicho.que === que));
    const repetidos = avances.flatMap((uno, i) =>
      avances
        .slice(i + 1)
        .filter(otro => this.#seRepiten(uno, otro))
        .map(otro => `${enSuMes(uno)} y ${enSuMes(otro)}`),
    );
    const estan = new Set(avances.map(({ id }) => id));
    // La que solo veía quien la borró no la puede traer otro, ni quien trae el avance como lo tenía sin ella.
    const loTrajo = (filas: readonly string[]) => {
      const reg = avances.find(({ id }) => filas.includes(id))?.reg;
      return this.#sumaron.get(`${reg} ${avances.find(({ id }) => id === reg)?.suma}`);
    };
    const vuelve = (id: string, filas: readonly string[]) => {
      const [quienes, quien] = [this.#vieron.get(id)!, loTrajo(filas)];
      return !this.#quitadas.has(id) && quienes.size > 1 && (!quien || quienes.has(quien));
    };
    const faltan = this.#borradas
      .filter(filas => filas.some(id => estan.has(id) && !this.#sueltas.has(id)))
      .flatMap(filas => filas.filter(id => !estan.has(id) && vuelve(id, filas)));
    const loLeen = (id: string) =>
      [...this.#vieron.get(id)!].some(autor => autor.perdidos().some(fila => fila.id === id));
    const vuelven = avances.filter(
      ({ id }) => this.#quitadas.has(id) && !this.#retocadas.has(id) && !loLeen(id),
    );
    return [
      ...vuelven.map(({ cant }) => `Vuelve a su planilla ${cant}, que alguien quitó`),
      ...faltan.map(id => `La planilla que se borró con su avance volvió sin ${id}`),
      ...avances
        .filter(fila => fila.estado === "Aprobado" && !this.#aprobadas.has(cuantoAprobado(fila)))
        .map(fila => `Nadie aprobó ${cuantoAprobado(fila)}`),
      ...avances
        .map(({ id, cant, estado }) => [`${id} ${cant}`, estado] as const)
        .filter(
          ([cual, estado]) =>
            estado === "Aprobado" && this.#sumaron.has(cual) && !this.#sinPlanilla.has(cual),
        )
        .map(([cual]) => `Quedó aprobado sin la planilla que lo sumaba: ${cual}`),
      ...ajenas.map(fila => `Nadie puso ${enSuMes(fila)}`),
      ...callados.map(({ de: [autor], que }) => `${autor!.nombre} no sabe que perdió ${que}`),
      ...repetidos.map(cuales => `Se paga dos veces: ${cuales}`),
    ];
  }

  /** Lo que lee que había borrado, y lo quitó el programa. */
  borradosAjenos = (autor: Autor): string[] =>
    autor
      .perdidos()
      .filter(({ id = "", borrada }) => borrada && this.#vieron.has(id))
      .filter(({ id }) => !this.#borraron.has(`${autor.nombre} ${id}`))
      .map(({ id }) => `${autor.nombre} lee que borró ${id}`);

  /** Lo lee en sus conflictos; si es una cantidad, en un mes en que estuvo. */
  #sabe(autor: Autor, que: string): boolean {
    return autor
      .perdidos()
      .some(
        fila =>
          leer(fila).includes(que) &&
          (fila.reg ||
            que !== String(fila.cant) ||
            [this.#puestas, this.#sumadas].some(puestas => puestas.has(enSuMes(fila)))),
      );
  }

  /** Dos escribieron el mismo mes, cada uno sin saber del otro, y los dos siguen juntos. El que llega de otro es uno más. */
  #seRepiten(uno: Avance, otro: Avance): boolean {
    const [a, b] = [uno, otro].map(({ cant }) => this.#origenes.get(cant));
    return (
      !!uno.cant &&
      !!otro.cant &&
      !!a &&
      !!b &&
      a.mes !== null &&
      a.mes === b.mes &&
      mesDe(uno.fecha) === mesDe(otro.fecha) &&
      !this.#sabia(a, b) &&
      !this.#sabia(b, a)
    );
  }

  /** Quien escribió una, o trajo de vuelta la que se corrigió hasta llegar a ella, veía la otra. */
  #sabia(una: Origen, { linaje }: Origen): boolean {
    const suyas = [...una.linaje].map(cant => this.#origenes.get(cant)!);
    return [una, ...suyas].some(({ sabiendo }) => [...linaje].some(cant => sabiendo.has(cant)));
  }
}
