// El botón Filtrar, que muestra u oculta los filtros por columna de una tabla (Ctrl+Mayús+L).
import { useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { EVENTO_BUSCAR } from "../grilla/tipos";
import { Boton } from "../kit/Boton";

/** El botón Filtrar de una pantalla, y lo que su grilla necesita para obedecerlo. */
export function useFiltrosColumna() {
  const [ver, fijarVer] = useState(false);
  const [n, setN] = useState(0);

  useEffect(() => {
    const alTeclear = (evento: KeyboardEvent) => {
      if (!(evento.ctrlKey || evento.metaKey) || !evento.shiftKey || evento.key.toLowerCase() !== "l") return;
      evento.preventDefault();
      fijarVer(antes => !antes);
    };
    // Ya dibujados reciben el foco: lo que se teclea enseguida caería en la celda elegida.
    const alBuscar = () => flushSync(() => fijarVer(true));
    window.addEventListener("keydown", alTeclear);
    window.addEventListener(EVENTO_BUSCAR, alBuscar);
    return () => {
      window.removeEventListener("keydown", alTeclear);
      window.removeEventListener(EVENTO_BUSCAR, alBuscar);
    };
  }, []);

  const boton = (
    <Boton
      id="btn-filtrar"
      variante="fantasma"
      breve={n === 0}
      icono="filtro"
      title="Mostrar u ocultar los filtros por columna (Ctrl+Mayús+L)"
      presionado={ver}
      onClick={() => fijarVer(!ver)}
    >
      {n > 0 ? `Filtrar (${n})` : "Filtrar"}
    </Boton>
  );
  return { ver, n, setN, boton };
}
