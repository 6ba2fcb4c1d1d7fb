// Buscar fotos en la galería: los filtros por texto, fecha de toma, frente y partida.
import { useId } from "react";
import { Boton } from "../../kit/Boton";
import { SelectorCabecera } from "../../kit/SelectorCabecera";
import { codigoYDescripcion } from "../../nucleo/formato";
import { type Filtros, type Galeria, SIN_FILTROS } from "./datos";

/**
 * Draws the gallery's search bar without keeping any filter values of its own. The current values
 * come in through `filtros`, and a change in a control sends a complete new object through
 * `alCambiar`, so the parent owns the state. The clear button shows while some filter holds a
 * value, and hands back `SIN_FILTROS`.
 */
interface PropsFiltros {
  galeria: Galeria;
  filtros: Filtros;
  alCambiar: (filtros: Filtros) => void;
}

export function BarraFiltros({ galeria, filtros, alCambiar }: PropsFiltros) {
  const idFecha = useId();
  // Takes the field first and the value later, so `poner("frente")` can serve directly as a change
  // handler. Copying `filtros` keeps the other fields, which lets filters combine.
  const poner = (campo: keyof Filtros) => (valor: string) => alCambiar({ ...filtros, [campo]: valor });
  // Offers just the partidas that some photo uses, in catalogue order. Photos with "01", "01" and
  // "03" leave two options besides the general one.
  const enUso = new Set(galeria.fotos.map(({ par }) => par));
  const partidas = galeria.partidas
    .filter(({ cod }) => enUso.has(cod))
    .map(partida => [partida.cod, codigoYDescripcion(partida)] as const);
  return (
    <search className="banda gal-filtros" aria-label="Buscar fotografías">
      <input
        type="search"
        aria-label="Buscar"
        placeholder="Título, etiqueta, descripción…"
        value={filtros.texto}
        onChange={({ target }) => poner("texto")(target.value)}
      />
      <span className="cab-selector">
        <label htmlFor={idFecha}>Fecha de toma</label>
        <input
          id={idFecha}
          type="date"
          title="Fecha de toma"
          value={filtros.fecha}
          onChange={({ target }) => poner("fecha")(target.value)}
        />
      </span>
      <SelectorCabecera
        rotulo="Frente"
        sinRotulo
        valor={filtros.frente}
        opciones={[["", "Todos los frentes"], ...galeria.frentes.map(frente => [frente, frente] as const)]}
        alCambiar={poner("frente")}
      />
      <SelectorCabecera
        rotulo="Partida"
        sinRotulo
        valor={filtros.par}
        opciones={[["", "Todas las partidas"], ...partidas]}
        alCambiar={poner("par")}
      />
      {Object.values(filtros).some(Boolean) && (
        <Boton variante="fantasma" onClick={() => alCambiar(SIN_FILTROS)}>
          Limpiar filtros
        </Boton>
      )}
    </search>
  );
}
