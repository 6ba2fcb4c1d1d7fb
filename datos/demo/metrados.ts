// Planillas de metrados: dos pabellones iguales de dos aulas (ejes 1 a 5, A y B) y un bloque de servicios higiénicos.
import type { Registro } from "./tipos";

/**
 * Each field is optional in this type, so a helper below writes just the fields its kind of row
 * uses. A row's id and order stay out, because they come from its place in the list; moving a row
 * therefore changes its order.
 */
type Medida = Registro<"metrados">;

/**
 * Keeps the factors apart and multiplies nothing here: 20, 1.6, 1.6 and 1.7 for the Z-1 footings
 * stand for 87.04 m3.
 */
const volumen = (elem: string, veces: number, largo: number, ancho: number, alto: number): Medida => ({
  tipo: "Fila",
  elem,
  veces,
  largo,
  ancho,
  alto,
});
/**
 * Leaves `alto` out instead of writing 0 or 1. The two lengths need not lie in plan: for C-1
 * `largo` is the perimeter, 2 × (0.25 + 0.5) = 1.5, and `ancho` the height 4.6, so 20 columns give
 * 138 m2.
 */
const area = (elem: string, veces: number, largo: number, ancho: number): Medida => ({
  tipo: "Fila",
  elem,
  veces,
  largo,
  ancho,
});
/**
 * Returns a copy whose sign lives in `oper`, so the dimensions stay positive: four V-1 windows of
 * 3.2 × 1.6 are 20.48 m2 to deduct.
 */
const menos = (medida: Medida): Medida => ({ ...medida, oper: "Resta" });
/** `np` barras de `largo` metros en cada elemento. */
const barra = (elem: string, veces: number, diam: string, np: number, largo: number): Medida => ({
  tipo: "Barra",
  elem,
  veces,
  diam,
  np,
  largo,
});

/** Lo que se repite `veces` veces, en un sector de la obra. */
interface GrupoDeMedidas {
  grupo: string;
  /**
   * Applies on top of each row's own `veces`: VP-1 has 5 in its row and 2 in its group, which
   * makes 10 beams.
   */
  veces: number;
  sector: string;
  /**
   * Takes plain rows, so a group cannot hold another group.
   */
  filas: readonly Medida[];
}
/**
 * Shared by the groups and by `SECTORES`, so that both spell the sector the same way.
 */
const PABELLONES = "Pabellones";
const SERVICIOS = "Servicios higiénicos";
/**
 * Rows passed here must count one pavilion, since the group doubles them: VS-1 has 8 stretches,
 * four spans on two axes. Loose rows on the same axes already carry 16.
 */
const enPabellones = (...filas: Medida[]): GrupoDeMedidas => ({
  grupo: "Pabellón de dos aulas",
  veces: 2,
  sector: PABELLONES,
  filas,
});
/**
 * With `veces` at 1 the group changes no quantity; it still gives the rows their title and sector.
 */
const enServicios = (...filas: Medida[]): GrupoDeMedidas => ({
  grupo: "Bloque de servicios higiénicos",
  veces: 1,
  sector: SERVICIOS,
  filas,
});
/**
 * `PROYECTO` joins these with line breaks, so a name must not contain one.
 */
export const SECTORES = [PABELLONES, SERVICIOS];

interface Planilla {
  lamina: string;
  /**
   * A loose row has neither group nor sector and must count the whole job.
   */
  filas: readonly (Medida | GrupoDeMedidas)[];
}

/**
 * The key is the item of the partida, which is measured here when it has no `metrado` of its own.
 * Item 03.01.02 shows the sum: a pavilion has 91.64 − 20.48 − 11.52 − 6.48 = 53.16 m2, twice is
 * 106.32; the services add 22.5 + 28.125 − 3.78 − 1.8 = 45.045, for 151.365 in all. Dimensions
 * recur between items, such as the 2.6 × 0.5 trenches in 02.01.01 and 02.02.02, so a change of
 * geometry must reach each of them.
 */
export const METRADOS: { readonly [item: string]: Planilla } = {
  "02.01.01": {
    lamina: "E-01",
    filas: [
      volumen("Zapatas Z-1 de los pabellones", 20, 1.6, 1.6, 1.7),
      volumen("Zapatas Z-2 de los servicios higiénicos", 6, 1, 1, 1.4),
      volumen("Zanjas longitudinales, ejes A y B", 16, 2.6, 0.5, 1.1),
      volumen("Zanjas transversales, ejes 1, 3 y 5", 6, 5.15, 0.5, 1.1),
      volumen("Zanjas longitudinales de los servicios higiénicos", 4, 1.5, 0.5, 1.1),
      volumen("Zanjas transversales de los servicios higiénicos", 3, 3, 0.5, 1.1),
    ],
  },
  "02.02.01": {
    lamina: "E-01",
    filas: [area("Zapatas Z-1", 20, 1.6, 1.6), area("Zapatas Z-2", 6, 1, 1)],
  },
  "02.02.02": {
    lamina: "E-01",
    filas: [
      volumen("Ejes A y B", 16, 2.6, 0.5, 0.8),
      volumen("Ejes 1, 3 y 5", 6, 5.15, 0.5, 0.8),
      volumen("Servicios higiénicos, longitudinales", 4, 1.5, 0.5, 0.8),
      volumen("Servicios higiénicos, transversales", 3, 3, 0.5, 0.8),
    ],
  },
  "02.02.03": {
    lamina: "E-01",
    filas: [
      volumen("Ejes A y B", 16, 3.95, 0.25, 0.3),
      volumen("Ejes 1, 3 y 5", 6, 6.25, 0.25, 0.3),
      volumen("Servicios higiénicos, longitudinales", 4, 2.25, 0.25, 0.3),
      volumen("Servicios higiénicos, transversales", 3, 3.75, 0.25, 0.3),
    ],
  },
  "02.03.01": {
    lamina: "E-01",
    filas: [volumen("Zapatas Z-1", 20, 1.6, 1.6, 0.5), volumen("Zapatas Z-2", 6, 1, 1, 0.5)],
  },
  "02.03.02": {
    lamina: "E-01",
    filas: [
      barra("Z-1: 8 barras en cada sentido", 20, "1/2", 16, 1.5),
      barra("Z-2: 5 barras en cada sentido", 6, "1/2", 10, 0.9),
    ],
  },
  "02.03.03": {
    lamina: "E-01",
    filas: [
      volumen("VC-1, ejes A y B", 16, 3.95, 0.25, 0.4),
      volumen("VC-1, ejes 1, 3 y 5", 6, 6.25, 0.25, 0.4),
    ],
  },
  "02.03.06": {
    lamina: "E-02",
    filas: [
      volumen("C-1 de los pabellones", 20, 0.25, 0.5, 4.6),
      volumen("C-2 de los servicios higiénicos", 6, 0.25, 0.25, 4),
    ],
  },
  "02.03.07": {
    lamina: "E-02",
    filas: [area("C-1, perímetro × altura", 20, 1.5, 4.6), area("C-2, perímetro × altura", 6, 1, 4)],
  },
  "02.03.08": {
    lamina: "E-02",
    filas: [
      barra("C-1: longitudinales", 20, "5/8", 8, 5.6),
      barra("C-1: estribos", 20, "3/8", 32, 1.4),
      barra("C-2: longitudinales", 6, "1/2", 4, 5),
      barra("C-2: estribos", 6, "3/8", 26, 0.9),
    ],
  },
  "02.03.09": {
    lamina: "E-03",
    filas: [
      enPabellones(
        volumen("VP-1, ejes 1 a 5, con el volado", 5, 8.05, 0.25, 0.5),
        volumen("VS-1, ejes A y B", 8, 3.95, 0.25, 0.4),
        volumen("VB, borde del volado", 4, 3.95, 0.25, 0.2),
      ),
      enServicios(
        volumen("Vigas longitudinales", 4, 2.25, 0.25, 0.25),
        volumen("Vigas transversales", 3, 3.75, 0.25, 0.25),
      ),
    ],
  },
  "02.03.13": {
    lamina: "E-03",
    filas: [
      area("Paños de los pabellones", 8, 3.95, 7.8),
      area("Paños de los servicios higiénicos", 2, 2.25, 3.75),
    ],
  },
  "03.01.01": { lamina: "A-02", filas: [area("Ejes 1, 3 y 5", 6, 6.25, 3.1)] },
  "03.01.02": {
    lamina: "A-02",
    filas: [
      enPabellones(
        area("Ejes A y B", 8, 3.95, 2.9),
        menos(area("Ventanas V-1", 4, 3.2, 1.6)),
        menos(area("Ventanas altas V-2", 4, 3.2, 0.9)),
        menos(area("Puertas P-1", 2, 1.2, 2.7)),
      ),
      enServicios(
        area("Muros longitudinales", 4, 2.25, 2.5),
        area("Muros transversales", 3, 3.75, 2.5),
        menos(area("Puertas P-2", 2, 0.9, 2.1)),
        menos(area("Ventanas V-3", 4, 0.9, 0.5)),
      ),
    ],
  },
  "03.03.01": {
    lamina: "A-02",
    filas: [area("Pabellones, con el volado", 8, 3.95, 7.8), area("Servicios higiénicos", 2, 2.25, 3.75)],
  },
  "03.04.01": { lamina: "A-01", filas: [area("Aulas", 4, 7.95, 6.25)] },
  "03.04.06": { lamina: "A-01", filas: [area("Patio entre los pabellones", 1, 20, 16)] },
  "03.06.01": {
    lamina: "A-03",
    filas: [
      area("Dos aguas de cada pabellón", 4, 17.6, 5),
      area("Dos aguas de los servicios higiénicos", 2, 5.8, 2.6),
    ],
  },
  "03.07.01": {
    lamina: "A-04",
    filas: [area("P-1 de las aulas", 4, 1.2, 2.7), area("P-2 de los servicios higiénicos", 2, 0.9, 2.1)],
  },
};
