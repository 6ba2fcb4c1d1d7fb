// Lo que se descuenta en un período va en la obra principal; lo que ella no alcanza a cubrir pasa a las demás.
import type { FilaCalendario } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { numero } from "../filas";
import type { BloqueValorizacion } from "./valorizaciones-independientes-tipos";

const monto = (v: unknown): number => numero(v) ?? 0;

export function descontar(
  bloques: readonly BloqueValorizacion[],
  fila: FilaCalendario,
  { reajDif, penalidad }: { reajDif: boolean; penalidad: number },
): void {
  const principal = principalDe(bloques);
  const { ddir, dmat, dav, dr, adir, amat, aav, rreg } = fila;
  principal.deducciones = r2(monto(ddir) + monto(dmat) + monto(dav) + monto(dr));
  principal.amortizaciones = r2(monto(adir) + monto(amat) + monto(aav));
  principal.otros = r2(monto(rreg));
  if (reajDif)
    for (const bloque of bloques) {
      const { reaj, deducciones, otros } = bloque;
      if (reaj !== 0 || deducciones !== 0 || otros !== 0) bloque.info = { reaj, deducciones, otros };
      Object.assign(bloque, { reaj: 0, deducciones: 0, otros: 0 });
    }
  if (penalidad !== 0) {
    principal.pen = penalidad;
    principal.otros = r2(principal.otros - penalidad);
  }
  if (bloques.length > 1 && subtotal(principal) < -0.004) {
    if (!reajDif) pasar(bloques, "deducciones", ({ v, reaj, otros }) => v + reaj + otros);
    pasar(bloques, "amortizaciones", ({ v, reaj, deducciones, otros }) => v + reaj - deducciones + otros);
  }
}

const principalDe = (bloques: readonly BloqueValorizacion[]): BloqueValorizacion =>
  bloques.find(({ tipo }) => tipo === "OP")!;

export const subtotal = ({ v, reaj, deducciones, amortizaciones, otros }: BloqueValorizacion): number =>
  r2(v + reaj - deducciones - amortizaciones + otros);

/** Lo que excede a la obra principal pasa a los demás bloques, hasta donde cada uno lo cubre. */
function pasar(
  bloques: readonly BloqueValorizacion[],
  descuento: "deducciones" | "amortizaciones",
  cubre: (bloque: BloqueValorizacion) => number,
): void {
  const principal = principalDe(bloques);
  const demas = bloques.filter(bloque => bloque !== principal);
  const alcance = (bloque: BloqueValorizacion) => Math.max(0, r2(cubre(bloque)));
  const propio = alcance(principal);
  if (principal[descuento] <= propio) return;
  let falta = r2(principal[descuento] - propio);
  const receptores = demas.map(bloque => ({ bloque, alcance: alcance(bloque) })).filter(r => r.alcance > 0);
  const total = receptores.reduce((s, receptor) => s + receptor.alcance, 0);
  const cargar = (bloque: BloqueValorizacion, parte: number) => {
    bloque[descuento] = r2(bloque[descuento] + parte);
    falta = r2(falta - parte);
  };
  receptores.forEach(({ bloque, alcance }, i) => {
    // Cada parte se toma de lo que queda por colocar, no del exceso inicial.
    const parte = i === receptores.length - 1 ? falta : r2((falta * alcance) / total);
    cargar(bloque, Math.min(alcance, parte));
  });
  for (const { bloque, alcance } of receptores)
    if (falta > 0) cargar(bloque, Math.min(falta, r2(alcance - bloque[descuento])));
  principal[descuento] = r2(propio + falta);
}
