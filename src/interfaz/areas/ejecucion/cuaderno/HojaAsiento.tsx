// Un asiento como se leerá en el cuaderno de obra, y los botones para ver los últimos.
import type { Vistas } from "../../../../respuestas";
import { Boton } from "../../../kit/Boton";
import { unirPuntos } from "../../../nucleo/formato";
import "./cuaderno.css";

/**
 * The view may carry no entry; this component needs one, so the caller has to rule out null before
 * drawing it.
 */
type Asiento = NonNullable<Vistas["cuaderno"]["cuaderno"]>;

/**
 * The order here is the order on the sheet. Each pair gives the label and the field it reads; an
 * empty or null value is shown as a dash, so the label never disappears.
 */
const DATOS: readonly (readonly [rotulo: string, campo: keyof Asiento])[] = [
  ["Frente", "frente"],
  ["Tipo y responsable", "tipoResp"],
  ["Hechos", "hechos"],
  ["Sustento", "sust"],
  ["Acción", "accion"],
];

/** El asiento como se leerá en el cuaderno. */
export const HojaAsiento = ({ asiento }: { asiento: Asiento }) => (
  <article className="cuad-hoja">
    <h2>Asiento {unirPuntos(asiento.ref, asiento.fecha)}</h2>
    <dl>
      {DATOS.map(([rotulo, campo]) => (
        <div key={campo}>
          <dt>{rotulo}</dt>
          <dd>{asiento[campo] || "—"}</dd>
        </div>
      ))}
    </dl>
  </article>
);

/**
 * How many entries get a button of their own.
 */
const A_LA_MANO = 6;

interface PropsUltimos {
  /**
   * Expected with the latest at the end, since the buttons are taken from the tail, and without
   * repeats, since each ref is a React key.
   */
  refs: readonly string[];
  mostrada: string;
  alElegir: (ref: string) => void;
}

/**
 * The count covers all the refs, but the buttons just the last six: with 8 refs they run from the
 * third to the eighth, and with fewer than six all are shown. If mostrada is an older one, no
 * button appears pressed.
 */
export const UltimosAsientos = ({ refs, mostrada, alElegir }: PropsUltimos) => (
  <div className="banda">
    <span>
      <b>{refs.length}</b> asientos disponibles en Bitácora · Mostrando <b>{mostrada}</b>
    </span>
    {refs.slice(-A_LA_MANO).map(ref => (
      <Boton key={ref} chico presionado={ref === mostrada} onClick={() => alElegir(ref)}>
        {ref}
      </Boton>
    ))}
  </div>
);
