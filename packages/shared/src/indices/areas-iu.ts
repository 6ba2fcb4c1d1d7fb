// El área geográfica del INEI que toca a cada departamento en los índices unificados (IU).
import type { LISTAS } from "../catalogo";

type Departamento = (typeof LISTAS.departamento)[number];

/** Área geográfica de los índices unificados de cada departamento, en las dos bases. */
export const AREA_IU_POR_DEPARTAMENTO: Readonly<Record<Departamento, { a1992: string; a2025: string }>> = {
  Tumbes: { a1992: "1", a2025: "1" },
  Piura: { a1992: "1", a2025: "1" },
  Lambayeque: { a1992: "1", a2025: "1" },
  "La Libertad": { a1992: "1", a2025: "2" },
  Cajamarca: { a1992: "1", a2025: "2" },
  Amazonas: { a1992: "1", a2025: "7" },
  "San Martín": { a1992: "1", a2025: "7" },
  Áncash: { a1992: "2", a2025: "3" },
  Lima: { a1992: "2", a2025: "4" },
  Callao: { a1992: "2", a2025: "4" },
  Ica: { a1992: "2", a2025: "5" },
  Huánuco: { a1992: "3", a2025: "8" },
  Pasco: { a1992: "3", a2025: "8" },
  Junín: { a1992: "3", a2025: "8" },
  Huancavelica: { a1992: "3", a2025: "9" },
  Ayacucho: { a1992: "3", a2025: "9" },
  Ucayali: { a1992: "3", a2025: "13" },
  Arequipa: { a1992: "4", a2025: "6" },
  Moquegua: { a1992: "4", a2025: "6" },
  Tacna: { a1992: "4", a2025: "6" },
  Loreto: { a1992: "5", a2025: "12" },
  Cusco: { a1992: "6", a2025: "10" },
  Apurímac: { a1992: "6", a2025: "10" },
  "Madre de Dios": { a1992: "6", a2025: "10" },
  Puno: { a1992: "6", a2025: "11" },
};
