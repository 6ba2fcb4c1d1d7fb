// Lo leído de S10 pasa a la biblioteca de partidas sin pisar lo de otro presupuesto.
import type { Biblioteca } from "../biblioteca/biblioteca";
import type { LotePartidas } from "../biblioteca/biblioteca-lote";
import { type Registro, texto } from "../filas";
import { indicesPuestos, mismos, repartirCodigos } from "./codigos-libres";

type Catalogo = Pick<LotePartidas, "partidas" | "apu" | "recursos">;

/** Los que inventa la lectura; los de los insumos de S10 son suyos y su último precio vale. */
const GENERADO = { partidas: /^P-\d/, recursos: /^S10-|-\d+$/ } as const;

export function sinPisarLaBiblioteca<C extends Catalogo>(biblioteca: Biblioteca, catalogo: C): C {
  const guardadasEn = (tabla: keyof typeof GENERADO) =>
    biblioteca.base.filas<Record<string, string | number | null>>(
      `SELECT * FROM bib_${tabla} WHERE deleted = 0`,
    );
  const recursosGuardados = guardadasEn("recursos");
  const repartir = (tabla: keyof typeof GENERADO, guardadas: readonly Registro[], ...campos: string[]) => {
    const generadas = catalogo[tabla].filter(({ cod }) => GENERADO[tabla].test(texto(cod)));
    return repartirCodigos(generadas, guardadas, mismos("desc", "und", ...campos)).codigoDe;
  };
  const partida = repartir("partidas", guardadasEn("partidas"));
  const recurso = repartir("recursos", recursosGuardados, "precio");
  const suIndice = indicesPuestos(recursosGuardados);
  const con = (fila: Registro, campos: Registro): Registro => ({ ...fila, ...campos });
  return {
    ...catalogo,
    partidas: catalogo.partidas.map(fila => (fila.cod ? con(fila, { cod: partida(fila.cod) }) : fila)),
    recursos: catalogo.recursos.map(fila => con(fila, { cod: recurso(fila.cod), iu: suIndice(fila) })),
    apu: catalogo.apu.map(fila => con(fila, { par: partida(fila.par), rec: recurso(fila.rec) })),
  };
}
