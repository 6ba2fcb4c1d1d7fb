import { agruparPor } from "@marevia/shared/agrupar-por";
import { porId } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { cantidadParte } from "@marevia/shared/gestion/modelo-partes";
import type { ActividadGestion, ParteGestion } from "@marevia/shared/gestion/modelo-tablas";
import { useMemo } from "react";
import { EstadoVacio } from "../../../kit/Insignia";
import { Progreso } from "../../../kit/Progreso";
import { consumoPorActividad } from "../calculo/consumo";
import type { PropsGestion } from "../gestion";
import { numeroGestion } from "../rotulos";
import { Ficha } from "./piezas";
import { useTramos } from "./useTramos";

const sumar = (partes: readonly ParteGestion[], valor: (parte: ParteGestion) => number): number =>
  redondear(partes.reduce((total, parte) => total + (valor(parte) || 0), 0));

interface PropsActividad extends PropsGestion {
  actividad: ActividadGestion;
  partes: readonly ParteGestion[];
}

function FichaActividad({ gestion: { g }, actividad, partes }: PropsActividad) {
  const { id, codigo, nombre, cantidad, unidad } = actividad;
  const produccion = sumar(partes, cantidadParte);
  const horas = sumar(partes, parte => parte.horas);
  const pct = cantidad > 0 ? (100 * produccion) / cantidad : null;
  return (
    <Ficha rotulo={codigo} titulo={nombre}>
      <Progreso rotulo={`Avance de ${codigo}`} valor={Math.round((pct ?? 0) * 100) / 100} tono="ejecutado" />
      <p>
        <b>
          {numeroGestion(produccion)} / {numeroGestion(cantidad)} {unidad}
        </b>{" "}
        · {pct === null ? "Sin meta cuantificada" : `${numeroGestion(pct)} %`}
      </p>
      <p>
        {numeroGestion(horas)} horas-persona · {numeroGestion(sumar(partes, parte => parte.horasEquipo))}{" "}
        horas-equipo
      </p>
      <p>
        {produccion > 0
          ? `${numeroGestion(horas / produccion)} hh/${unidad}`
          : "Sin producción para calcular rendimiento"}
      </p>
      {consumoPorActividad(g, id).map(({ material, almacen, requerido, consumo }) => {
        const suyo = porId(g.materiales).get(material);
        return (
          <p key={`${material}/${almacen}`} className="ges-rotulo">
            {suyo?.nombre}: {numeroGestion(consumo)} {suyo?.unidad} consumidos ·{" "}
            {porId(g.almacenes).get(almacen)?.nombre} ·{" "}
            {requerido === null ? "Sin necesidad registrada" : `${numeroGestion(requerido)} requeridos`}
          </p>
        );
      })}
    </Ficha>
  );
}

const SIN_PARTES: readonly ParteGestion[] = [];

/** Lo producido y lo gastado en cada actividad. */
export function VistaRendimientos({ gestion }: PropsGestion) {
  const { g } = gestion;
  const tareas = useMemo(() => g.actividades.filter(({ resumen }) => !resumen), [g.actividades]);
  const confirmados = useMemo(
    () =>
      agruparPor(
        g.partes.filter(({ estado }) => estado === "Confirmado"),
        ({ actividad }) => actividad,
      ),
    [g.partes],
  );
  const { visibles, final } = useTramos(tareas);
  if (tareas.length === 0) {
    return <EstadoVacio titulo="Aún no hay actividades operativas registradas para evaluar rendimientos." />;
  }
  return (
    <>
      <p className="bloque-nota">
        Producción de partes confirmados (con la cantidad corregida cuando existe). No se suman cantidades de
        unidades diferentes. Los consumos se obtienen de salidas menos devoluciones y reversiones; las
        recepciones no son costos de ejecución.
      </p>
      <ul className="ges-fichas">
        {visibles.map(actividad => (
          <FichaActividad
            key={actividad.id}
            gestion={gestion}
            actividad={actividad}
            partes={confirmados.get(actividad.id) ?? SIN_PARTES}
          />
        ))}
        <li ref={final} className="ges-final" />
      </ul>
    </>
  );
}
