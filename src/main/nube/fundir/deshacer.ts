// Hasta dónde se puede deshacer lo de aquí después de que llegó lo de otros.
import { clave } from "@marevia/shared/base/leer";
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { marcasDe, sustentadaPor } from "@marevia/shared/catalogo";
import { filaAJson } from "@marevia/shared/sync/filas";
import { tieneCitas } from "../../db/edicion/seguir-codigos";
import type { ObraDb } from "../../db/filas/obra-db";
import { type Encuentro, filaDe } from "./encuentro";
import { columnasQueNombran, comoSeLlama, leerCita, type Nombres } from "./nombres";

/** Con qué se distingue de las demás: su código, su número y, si es del presupuesto, su lugar. */
function nombresDe(tbl: string, fila: FilaObra | null): string[] {
  if (!fila) return [];
  const { numero } = marcasDe(tbl);
  const columnas = [
    ...(tieneCitas(tbl) || tbl === "bitacora" ? [comoSeLlama(tbl)!] : []),
    ...(numero ? [numero] : []),
  ];
  const suyos = columnas.flatMap(columna =>
    clave(fila[columna]) ? `${tbl} ${columna} ${clave(fila[columna])}` : [],
  );
  return tbl === "partidas" && fila.item ? [...suyos, `lugar ${clave(fila.subp)} ${fila.item}`] : suyos;
}

export type TocaLoDeOtro = (cambios: readonly CambioFila[], quietas: ReadonlySet<string>) => boolean;

/** Lo que cambió por otros, y aquí quizá se quiera deshacer. */
export interface DeOtros {
  /** Las filas que aquí ya no son como eran. */
  filas: ReadonlySet<string>;
  /** Las que nombra lo de otro. */
  nombradas: ReadonlySet<string>;
  /** Cómo se llama hoy lo que cambió. También lo de aquí que tomó otro, porque el suyo era de alguien. */
  nombres: ReadonlySet<string>;
  tablas: ReadonlySet<string>;
}

export function deOtros(en: Encuentro, filas: ReadonlySet<string>): DeOtros {
  // Lo de aquí que no entró sigue como otro lo quiere.
  const nombradas = [...en.distintas.keys(), ...en.fuera.keys()].flatMap(cual =>
    Object.values(en.normal(...filaDe(cual)) ?? {}).flatMap(valor => {
      const cita = leerCita(valor);
      return cita ? `${cita.tabla} ${cita.id}` : [];
    }),
  );
  const nombres = [...filas].flatMap(una => {
    const [tbl, id] = una.split(" ") as [string, string];
    return nombresDe(tbl, en.db.obtener(tbl, id) as FilaObra | null);
  });
  const tablas = new Set([...en.distintas.values()].map(({ tbl }) => tbl));
  return { filas, nombradas: new Set(nombradas), nombres: new Set(nombres), tablas };
}

/** Pasó a ser otra: se agregó o se quitó, o cambió de nombre o de lugar. */
const esOtra = ({ tbl, antes, despues }: CambioFila): boolean =>
  !antes ||
  !despues ||
  nombresDe(tbl, antes).join() !== nombresDe(tbl, despues).join() ||
  antes.tipo !== despues.tipo;

/** Sigue nombrando a las mismas; la que se agregó o se quitó se mira aparte. */
const nombraLoMismo = ({ tbl, antes, despues }: CambioFila): boolean =>
  columnasQueNombran(tbl).every(columna => clave(antes?.[columna]) === clave(despues?.[columna]));

/** Deshacer ese paso, o rehacerlo, tocaría lo de otro. `aqui`, los nombres de antes de juntar. */
export function tocaLoDeOtro(
  db: ObraDb,
  aqui: Nombres,
  { filas: otras, nombradas, nombres, tablas }: DeOtros,
): TocaLoDeOtro {
  /** Lo que nombraba no está, o se llama de otra manera. */
  const seQuedoSolo = (tbl: string, fila: FilaObra) =>
    Object.entries(aqui.normal(tbl, filaAJson(fila))).some(([columna, valor]) => {
      const cita = leerCita(valor);
      if (!cita || columna === "reg" || columna === "ref_id") return false;
      const suya = db.obtener(cita.tabla, cita.id) as FilaObra | null;
      if (!suya) return true;
      if (tbl === "partidas" && cita.tabla === "partidas")
        return columna === "item"
          ? suya.item + cita.resto !== fila.item
          : clave(suya.subp) !== clave(fila.subp);
      return clave(suya[comoSeLlama(cita.tabla)!]) !== clave(fila[columna]);
    });
  const toca = (cambio: CambioFila, soloDatos: boolean): boolean => {
    const { tbl, id, antes, despues } = cambio;
    const dueno = sustentadaPor(tbl);
    if (tablas.has("cierres") || (!soloDatos && otras.has(`${tbl} ${id}`))) return true;
    if (dueno && otras.has(`${dueno} ${(despues ?? antes)!.reg}`)) return true;
    // Las de otro se pusieron en la lista como está ahora.
    if (tablas.has("partidas") && tbl === "partidas" && antes && despues && antes.ord !== despues.ord)
      return true;
    if (!esOtra(cambio))
      return !nombraLoMismo(cambio) && [antes, despues].some(fila => seQuedoSolo(tbl, fila!));
    if (nombradas.has(`${tbl} ${id}`)) return true;
    const hoy = db.obtener(tbl, id) as FilaObra | null;
    const suyos = nombresDe(tbl, hoy);
    if (
      [antes, despues]
        .flatMap(fila => nombresDe(tbl, fila))
        .some(nombre => nombres.has(nombre) && !suyos.includes(nombre))
    )
      return true;
    return !hoy && seQuedoSolo(tbl, (antes ?? despues)!);
  };
  return (cambios, quietas) => {
    // De lo escrito en una hoja se deshace cada dato que el otro no cambió; una operación, entera o nada.
    const soloDatos = cambios.every(cambio => cambio.tbl === cambios[0]!.tbl && !esOtra(cambio));
    // Lo anterior a lo que queda quieto vale por sí solo si son datos de otras filas.
    const esAparte = soloDatos && cambios.every(cambio => !quietas.has(cambio.id) && nombraLoMismo(cambio));
    if (quietas.size > 0 && !esAparte) return true;
    return cambios.some(cambio => toca(cambio, soloDatos));
  };
}
