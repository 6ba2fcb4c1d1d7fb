// El saldo del contrato que le queda a la partida de un avance.

import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { validarEntrada } from "@marevia/shared/texto/valores";
import { useEffect, useState } from "react";
import { formatoNumero } from "../nucleo/formato";
import { escuchar, invocar } from "../nucleo/puente";

/** La partida de un avance en el período de su fecha. */
interface ContextoAvance {
  per: number;
  descripcion: string;
  unidad: string | null;
  vigente: number | null;
  aprobado: number | null;
  saldo: number | null;
}

interface ExcesoAvance {
  exceso: number;
  texto: string;
  detalle: string;
}

/**
 * Typed text is parsed against the catalogue's own definition of this field, so the quantity is
 * read by its rules and not by a separate parser here.
 */
const CANTIDAD = fieldOf("avances", "cant") as DefCampo;
/**
 * An excess of one millionth or less counts as none, which keeps rounding residue from raising a
 * warning.
 */
const MINIMO = 1e-6;

/** Cuánto pasa una cantidad del saldo del contrato; un registro ya aprobado está contado en él. */
export function excesoAvance(
  cantidad: string | number | null | undefined,
  contexto: ContextoAvance | null,
  registro?: Readonly<Record<string, unknown>> | null,
): ExcesoAvance | null {
  // An unknown balance gives no warning. A balance of 0 is finite, so it goes on and the whole
  // quantity counts as excess.
  if (!contexto || !esNumeroFinito(contexto.saldo)) return null;
  // A number is wrapped in the same shape a successful parse returns, so both kinds of input share
  // the checks below.
  const leida =
    typeof cantidad === "number" ? { ok: true, valor: cantidad } : validarEntrada(CANTIDAD, cantidad);
  const pedida = leida.ok && "valor" in leida ? leida.valor : null;
  // Unreadable input ends here, and so do zero and negative corrections: "-3" takes nothing from
  // the balance.
  if (!esNumeroFinito(pedida) || pedida <= 0) return null;
  // An approved record has already lowered the balance, so its stored quantity is given back
  // first. With a balance of 10 and an approved 4, 14 is available: entering 14 fits and 14.5
  // exceeds it by 0.5. A draft gives back 0.
  const contada = registro?.estado === "Aprobado" && esNumeroFinito(registro.cant) ? registro.cant : 0;
  const disponible = contexto.saldo + contada;
  const exceso = roundHalfAwayFromZero(pedida - disponible, 6);
  if (exceso <= MINIMO) return null;
  const con = (n: number) => formatoNumero(n) + (contexto.unidad ? ` ${contexto.unidad}` : "");
  return {
    exceso,
    texto: `La cantidad (${con(pedida)}) supera el saldo contractual de la partida al período ${contexto.per} (${con(disponible)}) en ${con(exceso)}.`,
    detalle:
      "Se puede guardar como borrador; si se aprueba así, la valorización del período queda en «Revisar» y el cierre se bloquea. Registre antes el mayor metrado en Modificaciones o corrija la cantidad.",
  };
}

/** El saldo del contrato para una partida en el período de una fecha; null mientras no se sepa. */
export function useSaldoAvance(activo: boolean, fecha: string, par: string): ContextoAvance | null {
  const [saldo, fijarSaldo] = useState<ContextoAvance | null>(null);
  useEffect(() => {
    // Clears the figures of the previous item or date, so they are not shown, or compared with the
    // new quantity, while the read is pending.
    fijarSaldo(null);
    if (!activo || !fecha || !par) return;
    // Each run of the effect has its own flag. A reply that arrives after the date or item changed
    // finds it false and is dropped.
    let vigente = true;
    // A failed read is ignored and leaves the balance as it was, which is null on the first read.
    const leer = () =>
      invocar<ContextoAvance | null>("datos:contextoAvance", { fecha, par }).then(
        contexto => vigente && fijarSaldo(contexto),
        () => {},
      );
    void leer();
    // Otra persona puede registrar la misma partida con el formulario abierto.
    const dejarDeEscuchar = escuchar("calc:listo", leer);
    return () => {
      vigente = false;
      dejarDeEscuchar();
    };
  }, [activo, fecha, par]);
  return saldo;
}

/**
 * The literal keys let the component index the context with type safety; the order here is the
 * order on screen.
 */
const CANTIDADES = [
  ["vigente", "Cantidad contractual vigente"],
  ["aprobado", "Acumulado aprobado al período"],
  ["saldo", "Saldo contractual al período"],
] as const;

/**
 * The excess warning sits inside the branch that has a balance, so without one only the hint to
 * choose an item and date appears. It informs and blocks nothing here.
 */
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
