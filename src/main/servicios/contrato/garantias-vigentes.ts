// Cada garantía con el monto y el vencimiento de su última renovación.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { esFecha } from "@marevia/shared/norma/plazos-habiles";
import { clave, type Lectura, texto } from "../filas";

export type GarantiaVigente = Readonly<Fila<"garantias">> & {
  /** Cuántas tiene. */
  readonly renovaciones: number;
  /** Su monto y su vencimiento son los de la última, y no los de su fila. */
  readonly renovada: boolean;
};
type Renovacion = Readonly<Fila<"garantia_renov">>;

const TERMINADAS: readonly unknown[] = ["Devuelta", "Ejecutada", "Renovada"];
export const esVigente = ({ estado }: Pick<Fila<"garantias">, "estado">): boolean =>
  !TERMINADAS.includes(estado);

const porFecha = (a: Renovacion, b: Renovacion): number => {
  const [x, y] = [a, b].map(({ fecha, vence }) => `${texto(fecha)}|${texto(vence)}`) as [string, string];
  return x < y ? -1 : Number(x > y);
};

const renovadas = memorizar(
  (
    garantias: readonly Readonly<Fila<"garantias">>[],
    renovaciones: readonly Renovacion[],
  ): readonly GarantiaVigente[] => {
    const porNumero = agruparPor(renovaciones, ({ garantia }) => clave(garantia));
    return garantias.map((garantia, i) => {
      const numero = clave(garantia.numero);
      // Una carta nueva que la renueva ocupa su lugar: las dos juntas no cubren el doble.
      const reemplazada =
        numero !== "" &&
        garantias.slice(i + 1).some(g => clave(g.renueva) === numero && g.monto !== null && esFecha(g.vence));
      const suyas = numero === "" ? [] : (porNumero.get(numero) ?? []);
      const ultima = suyas.toSorted(porFecha).at(-1);
      // A medias, no renueva nada.
      const vale = ultima !== undefined && ultima.monto !== null && esFecha(ultima.vence);
      return {
        ...garantia,
        ...(vale && { monto: ultima.monto, vence: ultima.vence }),
        ...(reemplazada && esVigente(garantia) && { estado: "Renovada" }),
        renovaciones: suyas.length,
        renovada: vale,
      };
    });
  },
);

export const garantiasVigentes = ({ db }: Lectura): readonly GarantiaVigente[] =>
  renovadas(db.listado("garantias"), db.listado("garantia_renov"));
