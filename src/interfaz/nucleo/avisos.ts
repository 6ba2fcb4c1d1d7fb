// Avisos breves sobre el área de trabajo.

import type { TipoAviso } from "@marevia/shared/programa/ipc";
import { type Aviso, fijarEstado, leerEstado, quitarAviso } from "./estado";
import { textoPantalla } from "./palabras";
import { cuandoHayaAlguien } from "./presencia";

/** Milisegundos en pantalla. */
const DURACION_AVISO: Readonly<Record<TipoAviso, number>> = {
  ok: 3500,
  info: 3500,
  aviso: 6000,
  error: 20000,
};
const DURACION_OTRO = 4500;
const LECTURA_MS_LETRA = 70;
/** Un aviso largo dura lo que se tarda en leerlo. */
const duracionDe = ({ tipo, texto, detalle = "" }: Aviso): number =>
  Math.max(DURACION_AVISO[tipo] ?? DURACION_OTRO, (texto + detalle).length * LECTURA_MS_LETRA);
const MAX_AVISOS = 3;

let ultimoId = 0;
const nuevoNumero = () => ++ultimoId;

const esLeve = ({ tipo }: Aviso) => tipo === "ok" || tipo === "info";

function reunir(avisos: readonly Aviso[], id: number): Aviso {
  const resumen = avisos.flatMap(aviso => aviso.resumen ?? aviso).filter(aviso => !esLeve(aviso));
  const lineas = resumen.map(({ texto, detalle }) =>
    detalle ? `• ${texto} — ${detalle.replace(/\s*\n\s*/g, "; ")}` : `• ${texto}`,
  );
  return {
    id,
    tipo: resumen.some(({ tipo }) => tipo === "error") ? "error" : "aviso",
    texto: `Otros ${resumen.length} avisos`,
    detalle: lineas.join("\n"),
    resumen,
  };
}

/** Añade un aviso sin pasar del máximo: primero se van los leves; los demás se reúnen, no se pierden. */
export function compactarAvisos(
  lista: readonly Aviso[],
  nuevo: Aviso,
  max: number = MAX_AVISOS,
  nuevoId: () => number = nuevoNumero,
): Aviso[] {
  const avisos = [...lista, nuevo];
  while (avisos.length > Math.max(1, max)) {
    const leve = avisos.findIndex(aviso => aviso !== nuevo && esLeve(aviso));
    if (leve >= 0) avisos.splice(leve, 1);
    else avisos.splice(0, 2, reunir(avisos.slice(0, 2), nuevoId()));
  }
  return avisos;
}

/** Sigue el enlace de un aviso. En la pantalla a la que lleva, los leves sobran; él, si dice qué falta, se pliega: la taparía. */
export async function seguirEnlace(id: number, hacer: () => unknown): Promise<void> {
  const { pantalla, avisos } = leerEstado();
  await hacer();
  const hoy = leerEstado();
  if (hoy.pantalla === pantalla) return;
  const quedan = hoy.avisos.filter(aviso => !esLeve(aviso) || !avisos.includes(aviso));
  fijarEstado({
    avisos: quedan.map(aviso => (aviso.id === id ? { ...aviso, plegado: true as const } : aviso)),
  });
}

const dicenLoMismo = (a: string, b: string) => a === b || a.endsWith(`: ${b}`) || b.endsWith(`: ${a}`);

/** Con alguien para leerlo. */
const caduca = ({ id }: Aviso, duracion: number) => {
  if (Number.isFinite(duracion)) cuandoHayaAlguien(() => setTimeout(quitarAviso, duracion, id));
};

interface OpcionesAviso extends Pick<Aviso, "accion"> {
  /** Infinita: hasta que se retire. */
  duracion?: number;
}

/** Da con qué retirarlo antes de su hora. */
export function mostrarAviso(
  tipo: TipoAviso,
  texto: string,
  detalle?: string,
  { duracion, accion }: OpcionesAviso = {},
): () => void {
  const nuevo: Aviso = {
    id: 0,
    tipo,
    texto: textoPantalla(texto),
    ...([accion ?? []].flat().length > 0 && { accion }),
  };
  if (detalle) nuevo.detalle = textoPantalla(detalle);
  const anteriores = leerEstado().avisos;
  const dicho = anteriores.find(aviso => dicenLoMismo(aviso.texto, nuevo.texto));
  // Con otro detalle lo reemplaza: el de antes mandaría a corregir lo ya corregido.
  if (dicho && (!nuevo.detalle || nuevo.detalle === dicho.detalle)) return () => quitarAviso(dicho.id);
  nuevo.id = nuevoNumero();
  const avisos = compactarAvisos(
    anteriores.filter(aviso => aviso !== dicho),
    nuevo,
  );
  fijarEstado({ avisos });
  for (const aviso of avisos) {
    if (aviso === nuevo) caduca(aviso, duracion ?? duracionDe(aviso));
    else if (!anteriores.includes(aviso)) caduca(aviso, duracionDe(aviso));
  }
  return () => quitarAviso(nuevo.id);
}
