import { pestanasVigentes } from "../marco/fichas";
import { navegarA, useEstado } from "../nucleo/estado";

/** Pestañas que unen a las pantallas de un mismo asunto. */
export function PestanasHermanas() {
  const pantalla = useEstado(e => e.pantalla);
  const internacional = useEstado(e => e.modoInternacional);
  const grupo = pestanasVigentes(internacional).find(({ items }) => items.some(i => i.pantalla === pantalla));
  if (!grupo || grupo.items.length < 2) return null;
  return (
    <div className="pestanas" role="tablist" aria-label="Vistas relacionadas">
      {grupo.items.map(item => {
        const activa = item.pantalla === pantalla;
        return (
          <button
            key={item.pantalla}
            type="button"
            role="tab"
            aria-selected={activa}
            className={activa ? "activa" : undefined}
            onClick={() => {
              if (!activa) navegarA(item.pantalla);
            }}
          >
            {item.etiqueta}
          </button>
        );
      })}
    </div>
  );
}
