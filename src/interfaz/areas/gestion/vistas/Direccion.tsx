// Para quien dirige: cómo va la obra, las demás obras y quién cambió qué.

import { mensajeDe } from "@marevia/shared/base/errores";
import type { AuditoriaGestion } from "@marevia/shared/gestion/modelo";
import { rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { useEffect, useMemo, useState } from "react";
import type { Respuestas } from "../../../../respuestas";
import { Boton } from "../../../kit/Boton";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { Progreso } from "../../../kit/Progreso";
import { TablaResumen } from "../../../kit/TablaResumen";
import type { ColumnaTramos } from "../../../kit/TablaTramos";
import { navegarA } from "../../../nucleo/estado";
import { fechaCorta, formatoMoneda, textoConteo } from "../../../nucleo/formato";
import { invocar } from "../../../nucleo/puente";
import { useVista } from "../../../nucleo/vistas";
import type { PropsGestion } from "../gestion";
import { fechaHoraLima, ROTULOS_ACCION } from "../historial";
import { numeroGestion, referenciaCorrelativa } from "../rotulos";
import { TablaVentana } from "../TablaVentana";
import { Parte, Tarjetas } from "./piezas";

/**
 * Limits the rows drawn in the list of restrictions. The message for an empty list looks at all
 * the open ones, before the cut.
 */
const MAX_RESTRICCIONES = 8;

/**
 * Puts together the executive summary. The card figures and the weekly compliance arrive worked
 * out in vista; only the list of restrictions is taken from the document itself.
 */
export function PanelObra({ gestion: { g, vista } }: PropsGestion) {
  // In resumen.semanas a null ppc is not the same as 0: the bar is drawn at zero in both cases,
  // but the text beside it says "Sin plan" for null and gives the percentage for 0.
  const { resumen, contraste } = vista;
  // Names only the first three differences so that the card stays short, while its main figure
  // counts them all: with 5, the card shows 5 and names 3.
  const difieren = contraste.slice(0, 3).map(({ par, per }) => `${par} P${per}`);
  // Open means any state other than "Liberada", and the order is that of the document: nothing
  // here sorts by due date.
  const abiertas = g.restricciones.filter(({ estado }) => estado !== "Liberada");
  return (
    <>
      <div className="banda">
        <span className="banda-nota">Seguimiento ejecutivo de campo y Last Planner</span>
        <Boton
          variante="primario"
          onClick={() => navegarA("calendario", { vista: "curva", bloque: "Curva S semanal" })}
        >
          Ir a Curva S unificada (Mensual / Semanal) →
        </Boton>
      </div>
      <Tarjetas
        tarjetas={[
          {
            etq: "Actividades críticas",
            valor: resumen.criticas,
            sub: textoConteo(resumen.actividades, "actividad programada", "actividades programadas"),
          },
          {
            etq: "Restricciones abiertas",
            valor: resumen.restricciones,
            sub: textoConteo(resumen.vencidas, "vencida", "vencidas"),
            alerta: resumen.vencidas > 0,
          },
          { etq: "Compras por recibir", valor: resumen.comprasPendientes },
          { etq: "Partes confirmados", valor: resumen.partes },
          {
            etq: "Partes frente a avances",
            valor: contraste.length,
            sub:
              contraste.length > 0
                ? `${difieren.join(", ")}: diferencia > 5 % (ver Revisión)`
                : "Avances aprobados y partes confirmados coinciden (± 5 %)",
            alerta: contraste.length > 0,
          },
        ]}
      />
      <div className="ges-dos">
        <Parte rotulo="CONFIABILIDAD DEL PLAN" titulo="Cumplimiento semanal">
          <ul className="ges-semanas">
            {resumen.semanas.map(({ id, inicio, ppc }) => (
              <li key={id}>
                <span>{fechaCorta(inicio)}</span>
                <Progreso
                  rotulo={`PPC de la semana del ${fechaCorta(inicio)}`}
                  valor={ppc ?? 0}
                  tono="ejecutado"
                />
                <b>{ppc === null ? "Sin plan" : `${numeroGestion(ppc, 0)} %`}</b>
              </li>
            ))}
          </ul>
          <p className="bloque-nota">
            PPC: compromisos cumplidos a tiempo. No representa el avance físico de la obra.
          </p>
        </Parte>
        <Parte rotulo="ATENCIÓN DEL RESIDENTE" titulo="Qué impide avanzar">
          {abiertas.length === 0 ? (
            <p className="bloque-nota">
              No hay restricciones abiertas registradas. Compruebe también las necesidades de material.
            </p>
          ) : (
            <ul className="ges-pendientes">
              {abiertas.slice(0, MAX_RESTRICCIONES).map(({ id, tipo, detalle, responsable, hasta }) => (
                <li key={id}>
                  <strong>
                    {tipo}: {detalle}
                  </strong>
                  <span>
                    {rotuloRegistro(g, "personas", responsable)} · vence {fechaCorta(hasta)}
                  </span>
                </li>
              ))}
            </ul>
          )}
        </Parte>
      </div>
    </>
  );
}

// ——— Mis obras ———

type Obra = Respuestas["gestion:empresa"][number];

/**
 * Each amount is formatted with the currency of its own row, as the projects listed may use
 * different ones. For the same reason, a total of this column would need a conversion first.
 */
const COLUMNAS_OBRAS: readonly ColumnaLectura<Obra>[] = [
  { titulo: "Obra", celda: ({ nombre, ruta }) => <span title={ruta}>{nombre}</span> },
  { titulo: "Moneda", campo: "moneda" },
  { titulo: "Actividades", num: true, celda: o => numeroGestion(o.actividades) },
  { titulo: "Restricciones vencidas", num: true, celda: o => numeroGestion(o.vencidas) },
  { titulo: "Compras pendientes", num: true, celda: o => numeroGestion(o.comprasPendientes) },
  { titulo: "Valor en almacén", num: true, celda: o => formatoMoneda(o.valorAlmacen, o.moneda) },
];

/**
 * Reads the list of projects through the bridge and shows it as it arrives. The text of the empty
 * table goes by priority: the error if there is one, then the notice of no data once an answer has
 * come, and otherwise that reading is under way.
 */
export function MisObras({ gestion: { g } }: PropsGestion) {
  // Null means no answer has arrived yet. An empty list means it arrived with no projects, and the
  // table words each case differently.
  const [obras, fijarObras] = useState<readonly Obra[] | null>(null);
  const [error, fijarError] = useState("");
  // The effect does not use the revision inside; it is there as a dependency so that the list is
  // read again when the open project changes, since that project is one of its rows.
  const { revision } = g;
  // biome-ignore lint/correctness/useExhaustiveDependencies: la obra abierta también está en la lista.
  useEffect(() => {
    // Belongs to this run of the effect alone. If the revision goes from 7 to 8 while the first
    // reading is pending, the cleanup turns off the flag of 7 and its late answer is dropped
    // instead of covering that of 8.
    let vigente = true;
    // The two handlers go in the same then, so the second deals only with a failed reading, and
    // each checks the flag before touching the state.
    invocar("gestion:empresa").then(
      leidas => vigente && fijarObras(leidas),
      fallo => vigente && fijarError(mensajeDe(fallo)),
    );
    // React runs this before repeating the effect and on leaving the screen. It does not cancel
    // the call, it only makes its answer be ignored.
    return () => {
      vigente = false;
    };
  }, [revision]);
  return (
    <>
      <p className="bloque-nota">
        Consolidado de las copias locales guardadas en este perfil. La colaboración entre equipos y los
        permisos empresariales de los nuevos módulos requieren una fase específica de validación.
      </p>
      <TablaResumen
        columnas={COLUMNAS_OBRAS}
        filas={obras ?? []}
        vacio={error || (obras ? "Aún no hay datos en esta vista." : "Leyendo las obras…")}
      />
    </>
  );
}

// ——— Historial ———

type FilaHistorial = AuditoriaGestion & { ref: string };

/**
 * Shows the log in the reverse of the order it arrives in. The empty text gives the error first if
 * there is one, and then tells a log that was read and has no rows from one still being read.
 */
export function Historial({ gestion: { vista } }: PropsGestion) {
  const { datos, error } = useVista("gestion_historial");
  // References are given before reversing, so they follow the position in the log and not on
  // screen: three rows numbered from places 0, 1 and 2 are shown as 2, 1, 0. Numbering after the
  // reversal would shift every reference with each new entry at the end. The map also makes a new
  // array, so reverse does not alter the data of the view.
  const filas = useMemo(
    () =>
      (datos?.filas ?? [])
        .map((fila, lugar) => ({ ...fila, ref: referenciaCorrelativa("REG", lugar) }))
        .reverse(),
    [datos?.filas],
  );
  // Taken out of vista so that the columns depend only on this name and are not rebuilt when other
  // parts of the view change.
  const { responsableObra } = vista;
  const columnas = useMemo(
    (): ColumnaTramos<FilaHistorial>[] => [
      { titulo: "Fecha", ancho: 142, celda: ({ fecha }) => fechaHoraLima(fecha) },
      {
        titulo: "Responsable",
        ancho: 180,
        // The author "root", in upper or lower case, is shown as the person responsible for the
        // project, or as a general label if no name is set. Other authors appear as recorded. Only
        // the text shown changes, not the entry.
        celda: ({ autor }) =>
          autor.toLowerCase() === "root" ? responsableObra || "Responsable de obra" : autor,
      },
      { titulo: "Operación", ancho: 200, celda: ({ accion }) => ROTULOS_ACCION[accion] ?? accion },
      { titulo: "Registro", ancho: 180, crecer: true, celda: ({ sobre }) => sobre || "—" },
      { titulo: "Referencia", ancho: 92, celda: ({ id, ref }) => <span title={id}>{ref}</span> },
    ],
    [responsableObra],
  );
  return (
    <>
      <p className="bloque-nota">
        Lo registrado en el cronograma, la producción, el almacén y el campo. Lo que se escribe en las hojas
        del presupuesto y del contrato no consta aquí.
      </p>
      <TablaVentana
        rotulo="Historial"
        columnas={columnas}
        filas={filas}
        vacio={
          <p className="ges-sin-filas">
            {error ?? (datos ? "Aún no hay datos en esta vista." : "Leyendo el historial…")}
          </p>
        }
      />
    </>
  );
}
