// Los mayores gastos y costos nacen de una ampliación aprobada, y sus días no superan los que autorizó ella o la
// suspensión.
import { agruparPor } from "../base/agrupar-por";
import { diffDays } from "../base/dates";
import { clave, numero, texto } from "../base/leer";
import type { CambioFila, FilaObra, LectorObra } from "../base/tipos";
import { esPublico } from "../norma/regimen";
import { diaDe } from "./calendario";
import { camposCambiados, conCambios } from "./comparar";
import { proyectoDe, rechazoContrato } from "./politica";

/** Una aprobación ficta vale lo que informó el supervisor o, sin su opinión, lo solicitado. */
function diasDeAmpliacion(f: FilaObra, lector: LectorObra): number | null {
  const escritos = numero(f.dias_apr);
  if (texto(f.estado) !== "Aprobada (ficta)") return escritos;
  const informados = (diaDe(f.f_opinion) ? numero(f.dias_sup) : null) ?? numero(f.dias_sol);
  return esPublico(texto(proyectoDe(lector)?.regimen)) ? (informados ?? escritos) : (escritos ?? informados);
}

function diasDeSuspension(f: FilaObra): number | null {
  const inicio = diaDe(f.f_ini);
  const reinicio = diaDe(f.f_reinicio);
  return inicio && reinicio ? diffDays(reinicio, inicio) : null;
}

/** Sin origen escrito es una ampliación. */
const POR_AMPLIACION = /^(Ampliación de plazo)?$/;

const EVENTOS = [
  { tabla: "ampliaciones", origen: POR_AMPLIACION, autorizados: diasDeAmpliacion },
  { tabla: "suspensiones", origen: /^Suspensión/, autorizados: diasDeSuspension },
];

/** En blanco, un documento toma los de su período si es de una suspensión, o todos los autorizados. */
function diasDelDocumento(g: FilaObra, tope: number): number {
  const [desde, hasta] = [diaDe(g.desde), diaDe(g.hasta)];
  const dePeriodo = /^Suspensión/.test(texto(g.origen)) && desde && hasta ? diffDays(hasta, desde) + 1 : null;
  return Math.max(0, numero(g.dias) ?? dePeriodo ?? tope);
}

/** De lo que dependen los días; corregir otro campo no los vuelve a medir. */
const LEIDOS = new Set(
  "cod estado amp origen dias desde hasta dias_apr dias_sup dias_sol f_opinion f_ini f_reinicio".split(" "),
);

export function reglaDiasMayoresGastos(
  lector: LectorObra,
  tabla: string,
  cambios: readonly CambioFila[],
): void {
  const filas = (t: string) =>
    t === tabla ? conCambios(lector.listar(t), cambios, "despues") : lector.listar(t);
  const cambiadas = new Set(
    cambios.filter(c => camposCambiados(c).some(campo => LEIDOS.has(campo))).map(c => c.id),
  );
  const aprobados = filas("mgg").filter(f => texto(f.estado) === "Aprobado");
  for (const evento of EVENTOS) {
    if (tabla !== "mgg" && tabla !== evento.tabla) continue;
    // De dos con el mismo código, los días de las dos.
    for (const [cod, autorizan] of agruparPor(filas(evento.tabla), fila => clave(fila.cod))) {
      const suyos = aprobados.filter(g => evento.origen.test(texto(g.origen)) && clave(g.amp) === cod);
      if (!cod || !(tabla === "mgg" ? suyos : autorizan).some(f => cambiadas.has(f.id))) continue;
      const topes = autorizan.flatMap(fila => evento.autorizados(fila, lector) ?? []);
      if (topes.length === 0) continue;
      const tope = topes.reduce((suma, dias) => suma + dias, 0);
      const dias = suyos.reduce((suma, g) => suma + diasDelDocumento(g, tope), 0);
      if (dias > tope)
        throw rechazoContrato(
          `Los gastos generales de ${texto(autorizan[0]!.cod)} acumulan ${dias} días y superan los ${tope} días autorizados. Corrija los días antes de aprobar.`,
          "regla_contrato",
        );
    }
  }
}

const DE_AMPLIACION = {
  mgg: { ampliacion: "amp", que: "mayores gastos generales" },
  mcd: { ampliacion: "ampliacion", que: "mayores costos directos" },
} as const;

/** No se aprueban los de una ampliación que no lo está. */
export function reglaAmpliacionAprobada(
  lector: LectorObra,
  tabla: keyof typeof DE_AMPLIACION,
  cambios: readonly CambioFila[],
): void {
  const { ampliacion, que } = DE_AMPLIACION[tabla];
  /** La ampliación de la que nace un documento aprobado. */
  const origen = (f: FilaObra | null): string =>
    f && texto(f.estado) === "Aprobado" && POR_AMPLIACION.test(texto(f.origen)) ? clave(f[ampliacion]) : "";
  for (const { antes, despues } of cambios) {
    const cod = origen(despues);
    if (cod === "" || cod === origen(antes)) continue;
    const suyas = lector.listar("ampliaciones").filter(f => clave(f.cod) === cod);
    const [fila] = suyas;
    if (!fila || suyas.some(f => texto(f.estado).startsWith("Aprobada"))) continue;
    throw rechazoContrato(
      `No se puede aprobar ${texto(despues!.cod) || "el documento"}: sin ampliación aprobada no hay ${que}, y ${texto(fila.cod)} está «${texto(fila.estado) || "En trámite"}». Si la entidad la aprobó, regístrelo primero en Ampliaciones de plazo.`,
      "regla_contrato",
    );
  }
}
