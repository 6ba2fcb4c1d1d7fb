// Las fotos de la obra de demostración. Se dibujan: la obra no existe.
import type { ELEMENTOS } from "../../src/main/semillas/dibujo";

/**
 * Describes the site photos as data: when each was taken, what it illustrates and which pieces to
 * draw. The scene names are checked against the keys of ELEMENTOS through a type-only import, so a
 * misspelt piece fails to compile while the drawing module is not loaded at run time. A photo is
 * tied to an item, to a log entry or, like the storeroom one, to neither. Scenes build on one
 * another as the work advances, so columns appear before walls and walls before beams.
 */
export interface FotoDemo {
  /** Hora local. */
  toma: string;
  /**
   * Short caption; descripcion adds the axis, depth or state that the drawing alone doesn't tell.
   */
  titulo: string;
  descripcion: string;
  /**
   * Free text, not a code from FRENTES: "Ingreso" and "Almacén" have no entry there.
   */
  frente: string;
  /**
   * Item code, as in AVANCES. Each one used here also has progress in a sheet of the photo's own
   * month: 02.03.07 is photographed on 12 May and measured on 16 May. Keep that match when moving
   * a date, since these photos go with that month's valuation.
   */
  par?: string;
  /** Lo que se ve, de atrás hacia delante. */
  escena: readonly (keyof typeof ELEMENTOS)[];
  /** Asiento del cuaderno que la muestra. */
  asiento?: number;
  /** Para el SEACE. */
  seace?: true;
}

/**
 * Used by ten of the twelve photos. It repeats by hand the name of front PAB in gestion.ts, so
 * renaming the front means editing both.
 */
const PABELLONES = "Pabellones de aulas";

/** Todas van al informe de su mes; las que muestran una partida, también a su valorización. */
export const FOTOS: readonly FotoDemo[] = [
  {
    toma: "2026-04-07T09:12:40",
    titulo: "Cartel de obra",
    descripcion: "Cartel de identificación junto al ingreso",
    frente: "Ingreso",
    par: "01.01.01",
    escena: ["hierba", "cerco", "cartel"],
  },
  {
    toma: "2026-04-13T08:30:05",
    titulo: "Trazo del pabellón 1",
    descripcion: "Balizas y cordeles en los ejes 1 a 5",
    frente: PABELLONES,
    par: "01.01.05",
    escena: ["cerco", "estacas", "obrero"],
  },
  {
    toma: "2026-04-16T11:48:22",
    titulo: "Excavación de zapatas",
    descripcion: "Zapatas excavadas a 1.70 m en el pabellón 1",
    frente: PABELLONES,
    par: "02.01.01",
    escena: ["cerco", "desmonte", "zanjas", "obrero"],
  },
  {
    toma: "2026-04-21T10:05:13",
    titulo: "Acero de zapatas",
    descripcion: 'Parrillas de 1/2" sobre solado, antes del vaciado',
    frente: PABELLONES,
    par: "02.03.02",
    escena: ["cerco", "desmonte", "zanjas", "parrillas"],
    seace: true,
  },
  {
    toma: "2026-04-28T15:20:47",
    titulo: "Zapatas vaciadas",
    descripcion: "Zapatas vaciadas con el arranque de las columnas",
    frente: PABELLONES,
    par: "02.03.01",
    escena: ["cerco", "zanjas", "zapatas", "arranques"],
    seace: true,
  },
  {
    toma: "2026-05-04T07:40:31",
    titulo: "Lluvia que paraliza el vaciado",
    descripcion: "Lluvia sin pausa: se paraliza el vaciado de columnas",
    frente: PABELLONES,
    asiento: 9,
    escena: ["cerco", "cimientos", "acero", "lluvia"],
  },
  {
    toma: "2026-05-09T09:02:18",
    titulo: "Agua junto a los cimientos",
    descripcion: "Afloramiento de agua detrás del pabellón 1, eje B",
    frente: PABELLONES,
    asiento: 12,
    escena: ["cerco", "cimientos", "acero", "agua", "obrero"],
  },
  {
    toma: "2026-05-12T14:33:09",
    titulo: "Encofrado de columnas",
    descripcion: "Columnas encofradas y aplomadas en los ejes 1 a 5",
    frente: PABELLONES,
    par: "02.03.07",
    escena: ["cerco", "cimientos", "acero", "encofrado"],
  },
  {
    toma: "2026-05-16T16:11:55",
    titulo: "Columnas terminadas",
    descripcion: "Columnas desencofradas, en curado",
    frente: PABELLONES,
    par: "02.03.06",
    escena: ["cerco", "cimientos", "columnas", "obrero"],
    seace: true,
  },
  {
    toma: "2026-05-25T10:27:36",
    titulo: "Muros del pabellón 1",
    descripcion: "Muros de soga a media altura",
    frente: PABELLONES,
    par: "03.01.02",
    escena: ["cerco", "cimientos", "columnas", "muros"],
  },
  {
    toma: "2026-05-29T15:44:02",
    titulo: "Vigas del pabellón 1",
    descripcion: "Vigas vaciadas sobre los muros del pabellón 1",
    frente: PABELLONES,
    par: "02.03.09",
    escena: ["cerco", "cimientos", "columnas", "muros", "vigas"],
    seace: true,
  },
  {
    toma: "2026-05-30T08:15:20",
    titulo: "Almacén de obra",
    descripcion: "Ladrillo y agregados recibidos en la semana",
    frente: "Almacén",
    escena: ["hierba", "cerco", "desmonte", "ladrillos", "obrero"],
  },
];
