// Reloj lógico híbrido: sellos que se ordenan como texto aunque vengan de varios equipos.

/** 13 dígitos de milisegundos, ":", 4 de contador, ":" y el nodo. */
export type SelloHlc = string;

interface PartesHlc {
  ms: number;
  c: number;
  nodo: string;
}

const FORMA = /^(\d{13}):(\d{4}):(.+)$/s;
const CONTADOR_MAX = 9999;
/** Un sello más adelantado que esto no mueve el reloj de este equipo. */
const ADELANTO_MAX_MS = 24 * 3_600_000;

export const fmtHlc = (ms: number, c: number, nodo: string): SelloHlc =>
  `${String(ms).padStart(13, "0")}:${String(c).padStart(4, "0")}:${nodo}`;

export function parseHlc(sello: string): PartesHlc | null {
  const m = FORMA.exec(sello);
  return m && { ms: Number(m[1]), c: Number(m[2]), nodo: m[3]! };
}

/** Para lo que cambia sin que nadie lo escriba: más nuevo que ese sello, y menos que lo que alguien escribió después. */
export function apenasTras(sello: SelloHlc, pasos: number, nodo: string): SelloHlc | undefined {
  const previo = parseHlc(sello);
  return previo ? fmtHlc(previo.ms, previo.c + pasos, nodo) : undefined;
}

export interface RelojHlc {
  readonly nodeId: string;
  /** El sello de un suceso local nuevo, mayor que ese aunque esté en el futuro. */
  tick(tras?: SelloHlc): SelloHlc;
  /** Adelanta el reloj hasta el sello de otro equipo. */
  receive(remoto: SelloHlc): void;
  /** El sello actual, sin avanzar. */
  last(): SelloHlc;
}

export function createHlc(nodeId: string, now: () => number, desde?: SelloHlc | null): RelojHlc {
  const inicio = desde ? parseHlc(desde) : null;
  let ms = inicio?.ms ?? 0;
  let c = inicio?.c ?? 0;
  const poner = (instante: number, contador: number) => {
    const pasa = contador > CONTADOR_MAX;
    ms = pasa ? instante + 1 : instante;
    c = pasa ? 0 : contador;
  };
  const last = () => fmtHlc(ms, c, nodeId);
  return {
    nodeId,
    last,
    tick(tras = "") {
      const t = now();
      if (t > ms) poner(t, 0);
      else poner(ms, c + 1);
      return last() > tras ? last() : (apenasTras(tras, 1, nodeId) ?? last());
    },
    receive(remoto) {
      const r = parseHlc(remoto);
      const t = now();
      if (!r || r.ms > t + ADELANTO_MAX_MS) return;
      const mayor = Math.max(t, ms, r.ms);
      const propio = mayor === ms ? c : -1;
      const ajeno = mayor === r.ms ? r.c : -1;
      poner(mayor, Math.max(propio, ajeno) + 1);
    },
  };
}
