// Costo de la hora-hombre de cada categoría y los recursos que lo usan.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { centimos } from "@marevia/shared/base/centimos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { esModoInternacional } from "@marevia/shared/texto/internacional";
import { enDolares } from "@marevia/shared/texto/moneda";
import { conContrato, type Lectura, numero, proyectoDe, texto } from "../filas";
import { avisosManoObra } from "./mano-obra-avisos";
import {
  type ComparacionHh,
  type CostoCategoria,
  calcularManoObra,
  compararHH2026,
  horaPorCategoria,
} from "./mano-obra-calculo";

/**
 * The three added fields come from the calculation; day and hour are null when the category could
 * not be costed.
 */
type FilaCategoria = FilaObra & { dia: number | null; hh: number | null; est: string };

interface RecursoDeManoObra {
  id: string;
  cod: string;
  desc: string;
  cat: string;
  und: string;
  /**
   * The price stored in the resource; null if it is not a number.
   */
  actual: number | null;
  /**
   * The hour calculated for its category; null if the category has none.
   */
  nuevo: number | null;
  /**
   * Calculated minus stored: 28.93 against 25.00 gives 3.93. A positive figure means that applying
   * would raise the price.
   */
  dif: number | null;
}

interface VistaManoObra {
  filas: readonly FilaCategoria[];
  componentes: readonly FilaObra[];
  calculo: readonly CostoCategoria[];
  recursos: readonly RecursoDeManoObra[];
  avisos: readonly string[];
  comparacion2026: readonly ComparacionHh[];
  contrato: boolean;
}

/**
 * Only reads. The calculation is made once and feeds the rows, the resources and the comparison,
 * so the three agree.
 */
export function vistaManoObra(sesion: Lectura, r: ResultadoMotor): VistaManoObra {
  const { db } = sesion;
  const proyecto = proyectoDe(sesion) ?? {};
  const categorias = db.listado("mo_categorias");
  const componentes = db.listado("mo_componentes");
  const recursos = db.listado("recursos");
  const calculo = calcularManoObra(categorias, componentes);
  const horas = horaPorCategoria(calculo);
  return {
    filas: categorias.map(fila => {
      // Joined by name, and the first match counts. With no match the row still appears, with
      // empty results.
      const { dia = null, hh = null, est = "" } = calculo.find(({ cat }) => cat === texto(fila.cat)) ?? {};
      return { ...fila, dia, hh, est };
    }),
    componentes,
    calculo,
    recursos: recursos
      .filter(({ cat_mo }) => texto(cat_mo) !== "")
      .map(({ id, cod, desc, cat_mo, und, precio }) => {
        const actual = numero(precio);
        const nuevo = horas.get(texto(cat_mo)) ?? null;
        // Without both prices there is no difference; treating a missing one as 0 would show a
        // false rise.
        const dif = actual !== null && nuevo !== null ? centimos(nuevo - actual) : null;
        return {
          id,
          cod: texto(cod),
          desc: texto(desc),
          cat: texto(cat_mo),
          und: texto(und),
          actual,
          nuevo,
          dif,
        };
      }),
    avisos: avisosManoObra(proyecto, categorias, recursos, r),
    comparacion2026: esModoInternacional() || enDolares(proyecto) ? [] : compararHH2026(categorias, calculo),
    contrato: conContrato(sesion),
  };
}
