// El PPC (cumplimiento del plan semanal) y las causas de no cumplimiento, con su Pareto.
import {
  type CompromisoIncumplido,
  calcularConsolidadoPpc,
  META_LEAN,
} from "@marevia/shared/gestion/lps-calculos";
import { useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { Grafico } from "../../../kit/Grafico";
import { Insignia } from "../../../kit/Insignia";
import { Progreso } from "../../../kit/Progreso";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { formatoNumero, textoConteo } from "../../../nucleo/formato";
import { CAUSAS_CNC, registrarCausa } from "../acciones";
import type { Gestion, PropsGestion } from "../gestion";
import { hoyDe } from "./fecha-base";
import { Parte } from "./piezas";

/**
 * Measures how far weekly promises are met and collects the reasons when they are not.
 * `calcularConsolidadoPpc` derives the weekly series, the Pareto of causes and the list of unmet
 * commitments from the document and today's date, and the view only formats them. From a row of
 * that list the user records a cause and a corrective action through `registrarCausa`. The columns
 * capture `gestion` and its permission, so they have to be rebuilt along with it.
 */
const columnasDe = (
  gestion: Gestion,
  registrar = gestion.permite("causa"),
): readonly ColumnaTramos<CompromisoIncumplido>[] => [
  { titulo: "Semana", ancho: 110, campo: "semanaNombre" },
  { titulo: "Actividad", ancho: 220, crecer: true, campo: "actividadNombre" },
  { titulo: "Responsable", ancho: 150, campo: "responsableNombre" },
  {
    titulo: "Prometido vs. Real",
    ancho: 150,
    num: true,
    ayuda: "Ejecutado / prometido",
    // What was executed goes first and what was promised second, the order announced by the
    // column's help: 8 done out of 10 reads "8 / 10" plus the unit.
    celda: f => `${formatoNumero(f.ejecutado)} / ${formatoNumero(f.prometido)} ${f.unidad}`,
  },
  {
    titulo: "Causa raíz (CNC)",
    ancho: 200,
    crecer: true,
    // `||` rather than `??` makes an empty text count as a missing cause, so the badge also
    // appears for a cause saved blank.
    celda: ({ causa }) => causa || <Insignia texto="Falta registrar CNC" clase="est-rev" />,
  },
  { titulo: "Acción correctiva", ancho: 180, crecer: true, celda: ({ accion }) => accion || "—" },
  {
    titulo: "Acción",
    ancho: 122,
    clase: "ges-columna-acciones",
    // A closed week blocks the button even for those with permission, and its message replaces the
    // permission's because reopening the week is the step that applies. The cause and action
    // already recorded are passed along with the id.
    celda: ({ id, causa, accion, semanaEstado }) => (
      <Boton
        chico
        disabled={registrar.disabled || semanaEstado === "Cerrada"}
        title={
          semanaEstado === "Cerrada"
            ? "La semana está cerrada: reábrala con motivo para corregir."
            : registrar.title
        }
        onClick={() => registrarCausa(gestion, id, causa, accion)}
      >
        Causa / mejora
      </Boton>
    ),
  },
];

/** Cuánto se cumple lo prometido, y por qué no. */
export function PpcCausas({ gestion }: PropsGestion) {
  const { g } = gestion;
  // Read outside the memo and listed among its inputs, so a change of day recalculates the figures
  // even when the document is the same.
  const hoy = hoyDe(gestion);
  const { semanas, ppcAcumuladoGlobal, paretoCnc, incumplidos } = useMemo(
    () => calcularConsolidadoPpc(g, hoy),
    [g, hoy],
  );
  const columnas = useMemo(() => columnasDe(gestion), [gestion]);
  // Null means there is no accumulated figure, and the title then goes without a percentage. Zero
  // is a real result and is displayed, so a plain truthiness test would hide it.
  const global = ppcAcumuladoGlobal === null ? "" : ` (${formatoNumero(ppcAcumuladoGlobal, 1)} %)`;
  // Labels and the three series all come from the same `semanas`, so position i refers to the same
  // week in each. The target is a constant repeated once per week, which gives a flat line as long
  // as the others. In the Pareto, the progress bar shows each cause's own percentage and the
  // accumulated one appears only as text; the causes keep the order in which the calculation
  // returns them.
  return (
    <>
      <div className="ges-dos">
        <Parte rotulo="EVOLUCIÓN DE CONFIABILIDAD · LAST PLANNER" titulo={`PPC Semanal y Acumulado${global}`}>
          {semanas.length === 0 ? (
            <p className="bloque-nota">
              Cree y comprometa su primer Plan Semanal para graficar la evolución del PPC.
            </p>
          ) : (
            <Grafico
              id="gestion-ppc"
              tipo="columnas"
              unidad="%"
              altura={220}
              datos={{
                titulo: "Confiabilidad PPC semanal y acumulada",
                categorias: semanas.map(({ etiqueta }) => etiqueta),
                series: [
                  {
                    nombre: "PPC Semanal (%)",
                    valores: semanas.map(({ ppcSemanal }) => ppcSemanal),
                    color: "--g-ejecutado",
                  },
                  {
                    nombre: "PPC Acumulado (%)",
                    valores: semanas.map(({ ppcAcumulado }) => ppcAcumulado),
                    estilo: "linea",
                    color: "--g-programado",
                  },
                  {
                    nombre: `Meta Lean (${META_LEAN} %)`,
                    valores: semanas.map(() => META_LEAN),
                    estilo: "linea",
                    punteada: true,
                    color: "--g-costo",
                  },
                ],
              }}
            />
          )}
        </Parte>
        <Parte rotulo="ANÁLISIS DE PARETO · MEJORA CONTINUA" titulo="Causas de No Cumplimiento (CNC)">
          {paretoCnc.length === 0 ? (
            <p className="bloque-nota">
              Sin compromisos incumplidos al corte. Catálogo estándar LCI disponible al registrar una causa:{" "}
              {CAUSAS_CNC.slice(0, 5).join(" · ")}.
            </p>
          ) : (
            <ul className="ges-pareto">
              {paretoCnc.map(({ causa, frecuencia, porcentaje, acumuladoPct }) => (
                <li key={causa}>
                  <span>{causa}</span>
                  <span className="ges-rotulo">
                    {textoConteo(frecuencia, "caso", "casos")} ({formatoNumero(porcentaje, 1)} % · Acum.{" "}
                    {formatoNumero(acumuladoPct, 0)} %)
                  </span>
                  <Progreso rotulo={causa} valor={porcentaje} />
                </li>
              ))}
            </ul>
          )}
        </Parte>
      </div>
      <Parte
        rotulo="APRENDIZAJE SEMANAL · 5 PORQUÉS Y ACCIONES CORRECTIVAS"
        titulo={`Compromisos con desviación (${incumplidos.length})`}
      >
        <TablaTramos
          rotulo="Compromisos con desviación"
          columnas={columnas}
          filas={incumplidos}
          vacio={<p className="ges-sin-filas">Todos los compromisos evaluados cumplen su meta programada.</p>}
        />
      </Parte>
    </>
  );
}
