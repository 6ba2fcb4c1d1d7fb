// El registro de lo hecho en la obra: cierres, reaperturas, aprobaciones y cargas, con quién y cuándo.
import { useState } from "react";
import type { Vistas } from "../../../respuestas";
import type { FilaGrilla } from "../../grilla/tipos";
import { SelectorCabecera } from "../../kit/SelectorCabecera";
import { textoCadena, unirPuntos } from "../../nucleo/formato";
import { ListaVista } from "../../tabla/ListaVista";

/**
 * Passed to ListaVista as the note of the list; the words describe what the log holds and do not
 * enforce anything by themselves.
 */
const NOTA =
  "Bitácora automática de cierres, reaperturas, aprobaciones del contrato, propuestas de la IA aplicadas y cargas realizadas con las operaciones del sistema. Solo admite nuevas filas.";

/**
 * Builds the line that identifies an entry: action and user first, then the detail after a dash.
 * Empty parts are filtered out before joining, so an entry without detail ends at the user, with
 * no loose dash.
 */
const contexto = ({ accion, usuario, detalle }: FilaGrilla): string =>
  [unirPuntos(accion, usuario), textoCadena(detalle)].filter(Boolean).join(" — ");

interface PropsFecha {
  id: string;
  rotulo: string;
  valor: string;
  /**
   * An empty string here means no limit: FiltroFecha turns it into undefined, and the min or max
   * attribute is then left out.
   */
  desde?: string;
  hasta?: string;
  alCambiar: (valor: string) => void;
}

/**
 * A controlled date field. The browser delivers aaaa-mm-dd, or an empty string when the field is
 * cleared, which is the same value that SIN_FILTRO uses for "not filtered".
 */
const FiltroFecha = ({ id, rotulo, valor, desde, hasta, alCambiar }: PropsFecha) => (
  <span className="cab-selector">
    <label htmlFor={id}>{rotulo}</label>
    <input
      id={id}
      type="date"
      value={valor}
      min={desde || undefined}
      max={hasta || undefined}
      onChange={evento => alCambiar(evento.target.value)}
    />
  </span>
);

/**
 * The empty string stands for "no filter" in all three fields. The type of cambiar is derived from
 * this object, so a new filter has to be added here first.
 */
const SIN_FILTRO = { tipo: "", desde: "", hasta: "" };

export function PantallaRegistro() {
  const [filtro, fijar] = useState(SIN_FILTRO);
  const { tipo, desde, hasta } = filtro;
  // Merges the change into the latest state and not into the one of this render, so changing one
  // filter keeps the other two.
  const cambiar = (cambio: Partial<typeof SIN_FILTRO>) => fijar(antes => ({ ...antes, ...cambio }));
  // Keeps only the filters that are set: with tipo "X" and both dates empty, the result is just
  // tipo "X". The same object goes to params and to opciones, so the list and its exports receive
  // equal filters.
  const puesto = Object.fromEntries(Object.entries(filtro).filter(([, valor]) => valor));

  const filtros = (datos: Vistas["registro"] | null) => (
    <>
      <SelectorCabecera
        id="sel-registro-tipo"
        rotulo="Tipo de anotación"
        sinRotulo
        valor={tipo}
        opciones={[["", "Todos los tipos"], ...(datos?.tipos ?? []).map(t => [t, t] as const)]}
        alCambiar={elegido => cambiar({ tipo: elegido })}
      />
      <FiltroFecha
        id="registro-desde"
        rotulo="Desde"
        valor={desde}
        hasta={hasta}
        alCambiar={fecha => cambiar({ desde: fecha })}
      />
      <FiltroFecha
        id="registro-hasta"
        rotulo="Hasta"
        valor={hasta}
        desde={desde}
        alCambiar={fecha => cambiar({ hasta: fecha })}
      />
    </>
  );
  return (
    <ListaVista
      titulo="Registro"
      vista="registro"
      params={puesto}
      extra={filtros}
      xlsx="registro"
      pdf="registro"
      opciones={puesto}
      nota={NOTA}
      contexto={contexto}
    />
  );
}
