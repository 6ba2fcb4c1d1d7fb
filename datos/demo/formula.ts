// La fórmula polinómica y los índices con que se reajusta.

/** Los índices que reúne cada monomio. Lo representa el de mayor incidencia. */
export const MONOMIOS: readonly (readonly string[])[] = [
  ["47"], // mano de obra
  ["03", "02"], // acero
  ["21"], // cemento
  ["17", "05", "04", "38"], // ladrillo y agregados
  ["43", "41", "44"], // madera
  ["59", "52", "79", "24", "54", "61", "88", "26", "93", "86"], // acabados
  ["37", "48", "83", "49", "94", "07", "12", "72", "30", "10", "31", "06", "77", "65"], // equipos e instalaciones
  ["39"], // gastos generales y utilidad
];

/** El mes del presupuesto, el del adelanto y el último publicado al presentar la valorización de mayo. */
type Mes = "202601" | "202603" | "202604";

/** Base diciembre de 2025 = 100, área 10. Solo el 47 de enero es el publicado: los demás son de ejemplo. */
export const INDICES: { readonly [iu: string]: Readonly<Record<Mes, number>> } = {
  "47": { "202601": 101.35, "202603": 101.35, "202604": 101.35 },
  "03": { "202601": 99.62, "202603": 104.9, "202604": 106.75 },
  "21": { "202601": 100, "202603": 102.4, "202604": 102.4 },
  "17": { "202601": 100.35, "202603": 101.9, "202604": 102.85 },
  "43": { "202601": 100.2, "202603": 102.6, "202604": 103.7 },
  "59": { "202601": 100, "202603": 101.1, "202604": 101.1 },
  "37": { "202601": 100.12, "202603": 100.96, "202604": 101.4 },
  "05": { "202601": 100.3, "202603": 101.7, "202604": 102.1 },
  "72": { "202601": 100, "202603": 101.85, "202604": 103.2 },
  "39": { "202601": 100.1, "202603": 101.05, "202604": 101.42 },
};
