// Los botones para pasar entre el cronograma operativo, la programación valorizada y la curva S.
import { Boton } from "../../../kit/Boton";
import { navegarA, useEstado } from "../../../nucleo/estado";
import "./accesos.css";

const VISTAS = [
  { pantalla: "gestion_plan", titulo: "Cronograma operativo", parametros: { pestana: "cronograma" } },
  { pantalla: "programa", titulo: "Programación valorizada", parametros: {} },
  { pantalla: "calendario", titulo: "Curva S y calendario", parametros: { vista: "curva" } },
] as const;

/** De una vista del plan a las otras dos. */
export function AccesosPlan() {
  const actual = useEstado(e => e.pantalla);
  return (
    <nav className="crono-accesos" aria-label="Vistas de planificación">
      {VISTAS.filter(({ pantalla }) => pantalla !== actual).map(({ pantalla, titulo, parametros }) => (
        <Boton
          key={pantalla}
          variante="fantasma"
          icono="flecha"
          onClick={() => navegarA(pantalla, parametros)}
        >
          {titulo}
        </Boton>
      ))}
    </nav>
  );
}

/** En una línea propia, donde no están con las acciones de la pantalla. */
export const FranjaPlan = () => (
  <div className="crono-franja">
    <AccesosPlan />
  </div>
);
