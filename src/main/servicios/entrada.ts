// De la base de datos de la obra a la entrada del motor, sin rehacer lo que no cambió.
import { type ClaveLista, type FilaEntrada, TABLA_DE_CLAVE } from "@marevia/engine/entrada";
import type { ObraInput } from "@marevia/engine/tipos";
import { conservar, conservarLista } from "@marevia/engine/util/memoria";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { penalidadesParaMotor } from "./contrato/penalidades-montos";
import { cobrosConVencimiento } from "./ejecucion/plazos-valorizacion";
import type { Lectura } from "./filas";
import { type AdaptacionMetrados, AdaptadorMetrados } from "./metrados/metrados-motor";
import { sinPresupuestosPropios } from "./presupuesto/subpresupuestos-filas";

const CLAVES = (Object.keys(TABLA_DE_CLAVE) as (keyof ObraInput)[]).filter(
  (clave): clave is ClaveLista => clave !== "proyecto",
);
/** Las listas de las que se apartan los presupuestos propios de los adicionales. */
const CON_PROPIOS = ["partidas", "apu", "metrados", "subpresupuestos", "ggDesagregado"] as const;
const SIN_PROYECTO: FilaEntrada = Object.freeze({ id: "proyecto", ord: 0 });

type Lista = readonly FilaObra[];
type Listas = Record<ClaveLista, readonly FilaEntrada[]>;
const filaDe = (proyecto: Lista) => proyecto.find(({ id }) => id === "proyecto") ?? null;

/** El motor solo recuerda lo que calculó de filas que nadie puede cambiar. */
const fijar = <F extends object>(filas: readonly F[]): readonly F[] =>
  Object.isFrozen(filas) ? filas : Object.freeze(filas.map(fila => Object.freeze(fila)));

/** La entrada de una ventana: una tabla que no cambió llega al motor como la misma lista. */
export class CacheInput {
  readonly #adaptador = new AdaptadorMetrados();
  readonly #adaptar = memorizar((metrados: Lista, partidas: Lista, proyecto: Lista) =>
    this.#adaptador.adaptar(metrados, partidas, filaDe(proyecto)),
  );
  #penalidades: ReturnType<typeof penalidadesParaMotor> | undefined;
  #propios: { de: readonly Lista[]; resto: Partial<Listas> | null } | undefined;

  armar({ db }: Lectura): ObraInput {
    const listas = {} as Listas;
    for (const clave of CLAVES) listas[clave] = db.listado<string>(TABLA_DE_CLAVE[clave]);
    this.#penalidades = Object.freeze(conservar(this.#penalidades, penalidadesParaMotor({ db })));
    return this.#sinPropios({
      ...listas,
      proyecto: filaDe(db.listado("proyecto")) ?? SIN_PROYECTO,
      metrados: this.adaptacion({ db }).filas,
      cobros: cobrosConVencimiento({ db }),
      penalidades: this.#penalidades,
    });
  }

  /** Las planillas de metrado en las filas que lee el motor. */
  adaptacion({ db }: Lectura): AdaptacionMetrados {
    return this.#adaptar(db.listado("metrados"), db.listado("partidas"), db.listado("proyecto"));
  }

  #sinPropios(input: ObraInput): ObraInput {
    const de = CON_PROPIOS.map(clave => input[clave] as Lista);
    if (!this.#propios || de.some((lista, i) => lista !== this.#propios!.de[i])) {
      const filtrada = sinPresupuestosPropios(input);
      const anterior = this.#propios?.resto;
      const lista = (clave: ClaveLista) => conservarLista(anterior?.[clave], fijar(filtrada[clave]));
      const resto = filtrada === input ? null : Object.fromEntries(CON_PROPIOS.map(c => [c, lista(c)]));
      this.#propios = { de, resto };
    }
    return this.#propios.resto ? { ...input, ...this.#propios.resto } : input;
  }
}

/** Para un cálculo aparte del que muestra la ventana. */
export const armarInput = (sesion: Lectura): ObraInput => new CacheInput().armar(sesion);
