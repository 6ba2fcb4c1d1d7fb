import { useEffect, useState } from "react";
import { formatoNumero } from "../nucleo/formato";
import { invocar } from "../nucleo/puente";
import type { ContextoAvance, ExcesoAvance } from "./reglas-alta";

/** El saldo del contrato para una partida en el período de una fecha; null mientras no se sepa. */
export function usarSaldoAvance(activo: boolean, fecha: string, par: string): ContextoAvance | null {
  const [saldo, fijarSaldo] = useState<ContextoAvance | null>(null);
  useEffect(() => {
    fijarSaldo(null);
    if (!activo || !fecha || !par) return;
    let vigente = true;
    invocar<ContextoAvance | null>("datos:contextoAvance", { fecha, par }).then(
      contexto => vigente && fijarSaldo(contexto),
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, [activo, fecha, par]);
  return saldo;
}

const CANTIDADES = [
  ["vigente", "Cantidad contractual vigente"],
  ["aprobado", "Acumulado aprobado al período"],
  ["saldo", "Saldo contractual al período"],
] as const;

export function SaldoAvance({
  saldo,
  exceso,
}: {
  saldo: ContextoAvance | null;
  exceso: ExcesoAvance | null;
}) {
  return (
    <section className="alta-bloque">
      <h3>Saldo de la partida</h3>
      {saldo ? (
        <>
          <p>{[saldo.descripcion, saldo.unidad, `Período ${saldo.per}`].filter(Boolean).join(" · ")}</p>
          <dl className="alta-valores">
            {CANTIDADES.map(([clave, rotulo]) => (
              <div key={clave}>
                <dt>{rotulo}</dt>
                <dd>{formatoNumero(saldo[clave])}</dd>
              </div>
            ))}
          </dl>
          <p className="campo-ayuda">
            Incluye todos los avances aprobados de ese mes, incluido este registro si ya fue aprobado. Los
            borradores no descuentan saldo. Revise los estados antes de registrar.
          </p>
          {exceso && (
            <p className="est-rev" role="alert">
              <b>{exceso.texto}</b> {exceso.detalle}
            </p>
          )}
        </>
      ) : (
        <p className="campo-ayuda">
          Elija una partida contractual y una fecha dentro del plazo para consultar su saldo.
        </p>
      )}
    </section>
  );
}
