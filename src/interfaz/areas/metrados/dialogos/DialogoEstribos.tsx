// Calcular el número de estribos de una barra según su distribución y la luz libre.
import { parseNumero } from "@marevia/shared/texto/valores";
import { useState } from "react";
import { abrirDialogo } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { contarEstribos, leerDist, type ResultadoEstribos } from "./estribos";

/**
 * Blank text gets its own message. Text that cannot be read as a number becomes NaN, which
 * contarEstribos rejects with its message about a length greater than 0.
 */
const contar = (luz: string, distribucion: string): ResultadoEstribos =>
  luz.trim() === ""
    ? { ok: false, error: "Escriba la luz libre." }
    : contarEstribos(parseNumero(luz) ?? Number.NaN, distribucion);

/** El número de estribos y la distribución de que sale, como la guarda cada barra. */
export async function dialogoEstribos(dist: unknown): Promise<{ n: number; dist: string } | null> {
  // This object is shared with the open dialog, which writes each edit into it; that is how the
  // typed text is still here after the dialog closes.
  const escrito = leerDist(dist);
  const usar = await abrirDialogo("Número de estribos", <Estribos escrito={escrito} />, [
    { texto: "Cancelar", valor: false },
    { texto: "Usar este número", valor: true, variante: "primario", id: "dlg-aceptar" },
  ]);
  // Read after the await, so these are the final texts and not the initial ones.
  const { luz, distribucion } = escrito;
  const cuenta = contar(luz, distribucion);
  if (!usar) return null;
  if (cuenta.ok) return { n: cuenta.n, dist: `${luz.trim()} | ${distribucion.trim()}` };
  // Accepting with an invalid count changes nothing: the reason is shown and the caller gets null,
  // as on cancel.
  mostrarAviso("aviso", `No se cambió el N° de piezas. ${cuenta.error}`);
  return null;
}

function Estribos({ escrito }: { escrito: ReturnType<typeof leerDist> }) {
  const [{ luz, distribucion }, escribir] = useState(escrito);
  // Object.assign updates the shared object for dialogoEstribos, and the spread makes a new one
  // for React, which would skip the render if handed the same reference.
  const cambiar = (cambio: Partial<typeof escrito>) => escribir({ ...Object.assign(escrito, cambio) });
  const cuenta = contar(luz, distribucion);
  return (
    <>
      <p className="dlg-explicacion">
        La distribución se aplica en cada extremo del elemento; el resto se reparte en el centro sin superar
        su espaciamiento (estribos centrales = ⌈centro ÷ s⌉ − 1). Revise el resultado: puede corregirlo luego
        en N° piezas.
      </p>
      <div className="campos dos-columnas">
        <label className="campo">
          <span>Luz libre (m)</span>
          <input
            inputMode="decimal"
            value={luz}
            onChange={evento => cambiar({ luz: evento.target.value })}
            data-autofoco=""
          />
        </label>
        <label className="campo">
          <span>Distribución</span>
          <input value={distribucion} onChange={evento => cambiar({ distribucion: evento.target.value })} />
        </label>
      </div>
      <p aria-live="polite">
        {cuenta.ok ? (
          <>
            N° de estribos por elemento: <b>{cuenta.n}</b> ({cuenta.detalle})
          </>
        ) : (
          <span className="est-rev">{cuenta.error}</span>
        )}
      </p>
    </>
  );
}
