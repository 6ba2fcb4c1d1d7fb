// Lo que cuelga de una partida del contrato sube después de ella: si la nube no la acepta, porque otra persona ya usa su
// código, lo suyo entraría en la de esa persona.
import type { EntradaSalida } from "@marevia/shared/nube/almacen";
import { IGUALES } from "@marevia/shared/nube/combinar";
import { claveFila, porOperacion } from "@marevia/shared/nube/formato";
import { GRUPO_TABLA } from "@marevia/shared/sync/tablas";

type Juntas = readonly EntradaSalida[];

/** Las que pueden subir ahora, cada operación entera. `sinLaSuya` dice cuáles nombran una que la nube no aceptó. */
export function loPrimero(entradas: Juntas, sinLaSuya: (entrada: EntradaSalida) => boolean): Juntas {
  const esNueva = ({ tbl, deleted, base }: EntradaSalida) => tbl === "contrato" && !deleted && base === null;
  const nuevas = new Set(entradas.filter(esNueva).map(({ id }) => id));
  const [suben, despues] = [[] as EntradaSalida[], [] as Juntas[]];
  const esperan = new Set<string>();
  for (const juntas of porOperacion(entradas)) {
    // Ni un cierre ni lo que se hizo de una vez se adelantan a lo que se escribió antes.
    if (despues.length > 0 && juntas.some(noSeAdelanta)) break;
    const nombraUnaNueva = ({ citas = {} }: EntradaSalida) =>
      Object.entries(citas).some(
        ([campo, id]) => campo !== IGUALES && nuevas.has(id) && !juntas.some(fila => fila.id === id),
      );
    const nombra = juntas.some(nombraUnaNueva);
    if (nombra) despues.push(juntas);
    // Un cierre se rechaza si le falta algo: no espera.
    const cierra = juntas.some(({ tbl }) => tbl === "cierres");
    const espera = !cierra && juntas.some(fila => esperan.has(claveFila(fila)) || sinLaSuya(fila));
    if (nombra || espera) for (const fila of juntas) esperan.add(claveFila(fila));
    else suben.push(...juntas);
  }
  return suben.length > 0 ? suben : (despues[0] ?? []);
}

const noSeAdelanta = ({ tbl, operacion }: EntradaSalida): boolean =>
  !!operacion || ["cierre", "registro"].includes(GRUPO_TABLA[tbl]!);
