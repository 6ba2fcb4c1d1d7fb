// El plazo que resulta de las ampliaciones aprobadas frente al que usa la obra.

import type { Vistas } from "../../../../respuestas";
import { Bloque } from "../../../kit/Bloque";
import { BotonEdicion } from "../../../kit/BotonEdicion";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { Insignia } from "../../../kit/Insignia";
import { TablaResumen } from "../../../kit/TablaResumen";
import { fechaDmaOGuion, textoConteo } from "../../../nucleo/formato";

export type DatosAmpliaciones = Vistas["ampliaciones"];
/**
 * Derived from the view's response, so a change in that shape shows up here as a type error.
 */
type Plazo = DatosAmpliaciones["plazo"];

/**
 * Both buttons go through the same confirmed operation and differ only in op, so these strings
 * must match what the receiver of "ampliaciones:operar" expects.
 */
const operar = (op: string) => operarConConfirmacion("ampliaciones:operar", { op }, "Ampliaciones de plazo");

interface Linea {
  concepto: string;
  /**
   * Null stands for a term that is not known yet, which differs from zero days.
   */
  dias: number | null;
  detalle: string;
  /**
   * Marks the row that the table draws with the "total" class.
   */
  total?: boolean;
}

const COLUMNAS: readonly ColumnaLectura<Linea>[] = [
  { titulo: "Concepto", campo: "concepto" },
  { titulo: "Plazo", campo: "dias", formato: "num", dec: 0 },
  { titulo: "Detalle", campo: "detalle" },
];

/**
 * Two end dates meet here: plazo.termino goes with the calculated term, while the termino argument
 * goes with the term in Proyecto. Swapping them would hide the very difference the table exists to
 * show.
 */
function lineasPlazo(plazo: Plazo, termino: string | null): Linea[] {
  const { original, ampliaciones, reducciones, calculado, proyecto } = plazo;
  const { suspension, suspAplicada, suspEnCurso } = plazo;
  const lineas: Linea[] = [
    { concepto: "Plazo original", dias: original, detalle: "días calendario" },
    { concepto: "+ Ampliaciones aprobadas (expresas o fictas)", dias: ampliaciones, detalle: "días" },
    { concepto: "− Reducciones de plazo aprobadas (documentos RD)", dias: reducciones, detalle: "días" },
    {
      concepto: "Plazo vigente calculado",
      dias: calculado,
      detalle: `días · término ${fechaDmaOGuion(plazo.termino)}`,
      total: true,
    },
    {
      concepto: "Plazo vigente en Proyecto",
      dias: proyecto,
      detalle: `días · término ${fechaDmaOGuion(termino)}`,
    },
  ];
  // The row appears when at least one of the three values is neither zero nor null, so a
  // suspension in progress shows even with no days counted. With 5 registered, 0 applied and 1 in
  // progress, the detail reads "días registrados · aplicados en Proyecto: 0 · 1 en curso".
  if (suspension || suspAplicada || suspEnCurso)
    lineas.push({
      concepto: "Suspensiones del plazo (corren el término; no suman al plazo)",
      dias: suspension ?? 0,
      detalle: `días registrados · aplicados en Proyecto: ${suspAplicada ?? 0}${suspEnCurso ? ` · ${suspEnCurso} en curso` : ""}`,
    });
  return lineas;
}

function textoAtraso({ activa, dias, culminacion }: DatosAmpliaciones["atraso"]): string {
  // Returns before looking at dias, so no count of late days is given while the option is
  // inactive.
  if (!activa)
    return "Obra atrasada: no activa (Proyecto → Plazo). Sin activarla, los avances posteriores al término vigente no se valorizan.";
  const alCorte = culminacion ? "al corte o a la culminación" : "al corte";
  // Only null drops the count; zero days is a known value and is still written.
  const cuantos = dias === null ? "" : ` (${textoConteo(dias, "día", "días")} de atraso ${alCorte})`;
  return `Obra atrasada activa: los períodos después del término vigente se valorizan como «Atraso»${cuantos}.`;
}

export function PlazoVigente({ datos }: { datos: DatosAmpliaciones }) {
  const { plazo, termino, atraso, regimen } = datos;
  const { original, proyecto, calculado, registradas, reducciones, difiere, difiereSusp } = plazo;
  // Detects a term that was raised without documents. Reductions are added back first because they
  // lower the term in Proyecto. With original 120 and no reductions, a Proyecto of 130 qualifies;
  // with 10 days of reductions, a Proyecto of 110 gives 120 and does not.
  const sinDocumentar =
    registradas === 0 &&
    !difiere &&
    original !== null &&
    proyecto !== null &&
    proyecto + reducciones > original;
  // An undocumented increase is excluded, because applying the calculated 120 over a Proyecto of
  // 130 would erase those 10 days instead of documenting them. With one registered document the
  // same 120 against 130 does enable the button. This also means that both buttons cannot be
  // offered for the same term difference.
  const cambiaPlazo = (calculado !== null || registradas > 0) && calculado !== proyecto && !sinDocumentar;
  // Pending suspension days suffice on their own, since they move the end date without changing
  // the term in days.
  const porAplicar = cambiaPlazo || difiereSusp;
  return (
    <Bloque
      titulo="Plazo vigente"
      extra={
        <>
          {difiere || difiereSusp ? (
            <Insignia texto="No coincide con Proyecto" clase="est-rev" />
          ) : (
            <Insignia texto="Coincide" clase="est-ok" />
          )}
          <BotonEdicion
            chico
            variante="primario"
            tabla="proyecto"
            disabled={!porAplicar}
            title={
              porAplicar
                ? "Lleva a Proyecto el plazo vigente calculado y los días de las suspensiones del plazo (corren el término)"
                : "No hay ampliaciones, reducciones ni suspensiones por aplicar."
            }
            onClick={() => operar("aplicarPlazo")}
          >
            Aplicar al plazo vigente
          </BotonEdicion>
          <BotonEdicion
            chico
            tabla="ampliaciones"
            disabled={!sinDocumentar}
            title={
              registradas > 0
                ? "Ya hay ampliaciones registradas: corrija esas filas."
                : "Para obras de versiones anteriores que subieron el plazo vigente a mano"
            }
            onClick={() => operar("sinDetalle")}
          >
            Registrar la diferencia como ampliación sin detalle
          </BotonEdicion>
        </>
      }
    >
      <TablaResumen
        columnas={COLUMNAS}
        filas={lineasPlazo(plazo, termino)}
        claseFila={({ total }) => (total ? "total" : undefined)}
        corta
      />
      <p className="bloque-nota">
        {textoAtraso(atraso)} Régimen: {regimen}.
      </p>
    </Bloque>
  );
}
