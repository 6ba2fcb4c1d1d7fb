// Lo que un paso quitaría al deshacerse, o al rehacerse, y se queda porque otra persona trabajó en ello.
import { agruparPor } from "@marevia/shared/agrupar-por";
import type { SelloHlc } from "@marevia/shared/hlc";
import { clave, texto } from "@marevia/shared/leer";
import { estaAprobado, loEscrito, REVISADAS } from "@marevia/shared/nube/combinar";
import { cambiadas, soloCambia } from "@marevia/shared/sync/filas";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { padreDe } from "../../common/metrados-planilla";
import type { ObraDb } from "./obra-db";
import { agrupadas, codigoDe, NOMBRAN, SIGUEN, sigueAUnCodigo, tieneCitas } from "./seguir-codigos";
import { lugarDe } from "./titulo-de-entonces";

/** Se quedan enteras: cada partida, con su título, sus líneas y sus recursos. */
export function quitadasEnUso(
  db: ObraDb,
  cambios: readonly CambioFila[],
  queda: "antes" | "despues",
  cuando: SelloHlc,
): Set<string> {
  const quitadas = cambios.flatMap(cambio => {
    const fila = cambio[queda] ? null : (db.obtener(cambio.tbl, cambio.id) as FilaObra | null);
    return fila ? { tbl: cambio.tbl, fila, previa: cambio.antes ?? cambio.despues } : [];
  });
  const seQuedan = new Set(
    quitadas.flatMap(({ tbl, fila, previa }) => {
      const deOtro = escritoPorOtro(db, tbl, fila.id, cuando);
      return soloCambia(fila, previa, ["ord"]) && !Object.keys(fila).some(deOtro) ? [] : fila.id;
    }),
  );
  const hayPartidas = quitadas.some(({ tbl }) => tbl === "partidas");
  for (let eran = -1; eran !== seQuedan.size; ) {
    eran = seQuedan.size;
    const seVan = new Set(cambios.flatMap(({ id }) => (seQuedan.has(id) ? [] : id)));
    const conAlgo = hayPartidas ? titulosConAlgo(db, seVan, seQuedan) : () => false;
    const enteras = new Set(
      quitadas.flatMap(({ tbl, fila }) =>
        tbl === "partidas" && seQuedan.has(fila.id) ? codigoDe(fila) : [],
      ),
    );
    for (const { tbl, fila } of quitadas)
      if (
        sigueNombrada(db, tbl, fila, seVan, seQuedan, cuando) ||
        (tbl === "partidas" && conAlgo(fila)) ||
        (esDeSuPartida(tbl) && enteras.has(clave(fila.par)))
      )
        seQuedan.add(fila.id);
  }
  return seQuedan;
}

/** Lo escribió otra persona después de ese sello: lo de antes ya lo veía quien hizo el paso. */
export function deOtroTras(db: ObraDb, cuando: SelloHlc, historia?: string): boolean {
  const sello = loEscrito(historia);
  return sello > cuando && !db.esPropio(sello);
}

/** Los campos de esa fila en que escribió después, aunque sea lo mismo. Una línea que sigue a un código no la escribió nadie. */
export function escritoPorOtro(
  db: ObraDb,
  tabla: string,
  id: string,
  cuando: SelloHlc,
): (campo: string) => boolean {
  const sellos = db.registraOutbox && db.sellosDe(tabla, id);
  if (!sellos) return () => false;
  return campo => campo !== "ord" && !sigueAUnCodigo(tabla, campo) && deOtroTras(db, cuando, sellos[campo]);
}

/** Lo que se mide o se analiza de una partida. */
const esDeSuPartida = (tabla: string): boolean =>
  SIGUEN.partidas.some(([cita, campo]) => cita === tabla && campo === "par");

/** Si debajo de ese título queda algo que se puso después, o que no se quita. */
function titulosConAlgo(
  db: ObraDb,
  seVan: ReadonlySet<string>,
  seQuedan: ReadonlySet<string>,
): (titulo: FilaObra) => boolean {
  const sello = ({ id }: FilaObra) => db.escritaEn("partidas", id, "item");
  const quedan = (db.listado("partidas") as readonly FilaObra[]).filter(
    ({ id, item }) => item && !seVan.has(id),
  );
  const debajo = agruparPor(quedan, fila => lugarDe(fila, padreDe(texto(fila.item))));
  return titulo =>
    !!titulo.item &&
    !!debajo.get(lugarDe(titulo))?.some(fila => seQuedan.has(fila.id) || sello(fila) > sello(titulo));
}

/** Si la nombra una línea que se queda, o en la que otra persona trabajó desde que está. */
function sigueNombrada(
  db: ObraDb,
  tabla: string,
  fila: FilaObra,
  seVan: ReadonlySet<string>,
  seQuedan: ReadonlySet<string>,
  cuando: SelloHlc,
): boolean {
  const codigo = codigoDe(fila);
  if (!codigo || !tieneCitas(tabla)) return false;
  return NOMBRAN[tabla].some(([cita, campo]) =>
    agrupadas(db, cita, campo)
      .get(codigo)
      ?.some(({ id }) => {
        if (seVan.has(id) || seQuedan.has(id)) return seQuedan.has(id);
        const { hlc, sellos } = db.selladaDe(cita, id)!;
        return Object.values(sellos ?? { [campo]: hlc }).some(sello => deOtroTras(db, cuando, sello));
      }),
  );
}

/**
 * Una aprobación que escribió en varias tablas vale entera: sin el documento y su gasto general, las partidas que siguen en
 * uso quedarían aprobadas a medias.
 */
export function aprobacionAMedias(
  db: ObraDb,
  cambios: readonly CambioFila[],
  alReves: boolean,
  ajenas: ReadonlySet<string>,
  cuando: SelloHlc,
): boolean {
  const aprueba = ({ tbl, antes, despues }: CambioFila) =>
    tbl in REVISADAS && tbl !== "avances" && !estaAprobado(antes?.estado) && estaAprobado(despues?.estado);
  const enVariasTablas = cambios.some(({ tbl }) => tbl !== cambios[0]!.tbl);
  if (!enVariasTablas || !cambios.some(aprueba)) return false;
  const loCambioOtro = ({ tbl, id, antes, despues }: CambioFila) => {
    if (!antes || !despues) return false;
    const [hoy, desde] = [db.obtener(tbl, id) as FilaObra | null, alReves ? despues : antes];
    const deOtro = escritoPorOtro(db, tbl, id, cuando);
    return cambiadas(antes, despues).some(campo => hoy?.[campo] !== desde[campo] || deOtro(campo));
  };
  return ajenas.size > 0 || cambios.some(loCambioOtro);
}

/** Lo que se queda tiene el código o el ítem de algo que volvería con él: había tomado su lugar. */
export function ocupanLoQueVuelve(
  cambios: readonly CambioFila[],
  alReves: boolean,
  enUso: ReadonlySet<string>,
): boolean {
  if (enUso.size === 0) return false;
  const nombres = ({ tbl }: CambioFila, fila: FilaObra | null) => [
    ...(tieneCitas(tbl) && codigoDe(fila) ? [`${tbl} ${codigoDe(fila)}`] : []),
    ...(tbl === "partidas" && fila?.item ? [lugarDe(fila)] : []),
  ];
  const [seQuedan, vuelven] = [true, false].map(queda => cambios.filter(({ id }) => enUso.has(id) === queda));
  const ocupados = new Set(seQuedan!.flatMap(cambio => nombres(cambio, cambio.antes ?? cambio.despues)));
  return vuelven!.some(cambio =>
    nombres(cambio, alReves ? cambio.antes : cambio.despues).some(nombre => ocupados.has(nombre)),
  );
}
