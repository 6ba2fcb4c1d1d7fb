// Hasta dónde se puede deshacer lo de aquí después de que llegó lo de otros.
import { clave } from "@marevia/shared/base/leer";
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { marcasDe, sustentadaPor } from "@marevia/shared/catalogo";
import { filaAJson } from "@marevia/shared/sync/filas";
import { tieneCitas } from "../../db/edicion/seguir-codigos";
import type { Encuentro } from "./encuentro";
import { comoSeLlama, leerCita } from "./nombres";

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

/** Deshacer ese cambio, o rehacerlo, tocaría lo de otro. `otras`, las que aquí ya no son como eran. */
export function tocaLoDeOtro(en: Encuentro, otras: ReadonlySet<string>): (cambio: CambioFila) => boolean {
  const { db, aqui } = en;
  const [nombradas, nombres] = [new Set<string>(), new Set<string>()];
  for (const { tbl, id, deleted } of en.distintas.values()) {
    if (deleted) continue;
    for (const valor of Object.values(en.normal(tbl, id) ?? {})) {
      const cita = leerCita(valor);
      if (cita) nombradas.add(`${cita.tabla} ${cita.id}`);
    }
  }
  // También las de aquí que tomaron otro, porque el suyo era de alguien.
  for (const una of otras) {
    const [tbl, id] = una.split(" ") as [string, string];
    for (const nombre of nombresDe(tbl, db.obtener(tbl, id) as FilaObra | null)) nombres.add(nombre);
  }
  const hayCierre = [...en.distintas.values()].some(({ tbl }) => tbl === "cierres");
  const hayPartidas = [...en.distintas.values()].some(({ tbl }) => tbl === "partidas");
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
  return ({ tbl, id, antes, despues }) => {
    const dueno = sustentadaPor(tbl);
    if (hayCierre || otras.has(`${tbl} ${id}`)) return true;
    if (dueno && otras.has(`${dueno} ${(despues ?? antes)!.reg}`)) return true;
    const [previos, nuevos] = [antes, despues].map(fila => nombresDe(tbl, fila)) as [string[], string[]];
    const esOtra = !antes || !despues || previos.join() !== nuevos.join() || antes.tipo !== despues.tipo;
    // Las de otro se pusieron en la lista como está ahora.
    if (hayPartidas && tbl === "partidas" && antes?.ord !== despues?.ord) return true;
    if (!esOtra) return false;
    if (nombradas.has(`${tbl} ${id}`)) return true;
    const hoy = db.obtener(tbl, id) as FilaObra | null;
    const suyos = nombresDe(tbl, hoy);
    if ([...previos, ...nuevos].some(nombre => nombres.has(nombre) && !suyos.includes(nombre))) return true;
    return !hoy && seQuedoSolo(tbl, (antes ?? despues)!);
  };
}
