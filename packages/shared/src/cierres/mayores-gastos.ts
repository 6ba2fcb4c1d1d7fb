// Los días de gastos generales no superan los que autorizó la ampliación o la suspensión.
import { diffDays } from "../dates";
import { clave, numero, texto } from "../leer";
import type { CambioFila, FilaObra, LectorObra } from "../tipos";
import { diaDe } from "./calendario";
import { conCambios } from "./comparar";
import { rechazoContrato } from "./politica";

function diasDeAmpliacion(f: FilaObra): number | null {
  if (numero(f.dias_apr) !== null || texto(f.estado) !== "Aprobada (ficta)") return numero(f.dias_apr);
  return numero(f.dias_sup) ?? numero(f.dias_sol);
}

function diasDeSuspension(f: FilaObra): number | null {
  const inicio = diaDe(f.f_ini);
  const reinicio = diaDe(f.f_reinicio);
  return inicio && reinicio ? diffDays(reinicio, inicio) : null;
}

const EVENTOS = [
  // Sin origen escrito es una ampliación.
  { tabla: "ampliaciones", origen: /^(Ampliación de plazo)?$/, autorizados: diasDeAmpliacion },
  { tabla: "suspensiones", origen: /^Suspensión/, autorizados: diasDeSuspension },
];

/** En blanco, un documento toma los de su período si es de una suspensión, o todos los autorizados. */
function diasDelDocumento(g: FilaObra, tope: number): number {
  const [desde, hasta] = [diaDe(g.desde), diaDe(g.hasta)];
  const dePeriodo = /^Suspensión/.test(texto(g.origen)) && desde && hasta ? diffDays(hasta, desde) + 1 : null;
  return Math.max(0, numero(g.dias) ?? dePeriodo ?? tope);
}

export function reglaDiasMayoresGastos(
  lector: LectorObra,
  tabla: string,
  cambios: readonly CambioFila[],
): void {
  const filas = (t: string) =>
    t === tabla ? conCambios(lector.listar(t), cambios, "despues") : lector.listar(t);
  const cambiadas = new Set(cambios.map(c => c.id));
  const aprobados = filas("mgg").filter(f => texto(f.estado) === "Aprobado");
  for (const evento of EVENTOS) {
    if (tabla !== "mgg" && tabla !== evento.tabla) continue;
    for (const fila of filas(evento.tabla)) {
      const cod = clave(fila.cod);
      const suyos = aprobados.filter(g => evento.origen.test(texto(g.origen)) && clave(g.amp) === cod);
      if (!cod || !(tabla === "mgg" ? suyos : [fila]).some(f => cambiadas.has(f.id))) continue;
      const tope = evento.autorizados(fila);
      if (tope === null) continue;
      const dias = suyos.reduce((suma, g) => suma + diasDelDocumento(g, tope), 0);
      if (dias > tope)
        throw rechazoContrato(
          `Los gastos generales de ${texto(fila.cod)} acumulan ${dias} días y superan los ${tope} días autorizados. Corrija los días antes de aprobar.`,
          "regla_contrato",
        );
    }
  }
}
