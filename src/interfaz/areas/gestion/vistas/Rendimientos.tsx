// Los rendimientos de cada actividad: su producción, sus horas de personal y de equipo, y sus consumos.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { cantidadParte } from "@marevia/shared/gestion/modelo-partes";
import type { ActividadGestion, ParteGestion } from "@marevia/shared/gestion/modelo-tablas";
import { useMemo } from "react";
import { EstadoVacio, Insignia } from "../../../kit/Insignia";
import { Progreso } from "../../../kit/Progreso";
import { unirPuntos } from "../../../nucleo/formato";
import { consumoPorActividad } from "../calculo/consumo";
import type { PropsGestion } from "../gestion";
import { numeroGestion } from "../rotulos";
import { type ColumnaVentana, TablaVentana } from "../TablaVentana";

/**
 * Builds one row per operative activity with what it produced, the hours it took and the materials
 * it consumed. Confirmed daily reports are grouped by activity and added up here, and the rounded
 * sums feed the progress and yield columns. Consumption takes another path: it is worked out from
 * the document when its cell is drawn, which is why the columns depend on `g` as a whole and the
 * rows only on reports and activities.
 */
const sumar = (partes: readonly ParteGestion[], valor: (parte: ParteGestion) => number): number =>
  redondear(partes.reduce((total, parte) => total + (valor(parte) || 0), 0));

/**
 * Hours and production are totals over the confirmed reports and are zero when there are none;
 * `id` repeats the activity's id so that the consumption cell can look up its materials.
 */
interface Fila {
  id: string;
  actividad: ActividadGestion;
  produccion: number;
  horas: number;
  horasEquipo: number;
}

/**
 * Joins one phrase per material. A null requirement means no need was recorded and is stated as
 * such, whereas a requirement of zero still reads as "de 0".
 */
function textoConsumo(g: DocumentoGestion, actividad: string): string {
  const lineas = consumoPorActividad(g, actividad).map(({ material, requerido, consumo }) => {
    // If the material is not found, name and unit become empty texts and the quantity is still
    // shown.
    const { nombre = "", unidad = "" } = porId(g.materiales).get(material) ?? {};
    // Las cifras van delante: si no cabe todo, se corta el nombre.
    return requerido === null
      ? `${numeroGestion(consumo)} ${unidad} ${nombre} (sin necesidad registrada)`
      : `${numeroGestion(consumo)} de ${numeroGestion(requerido)} ${unidad} ${nombre}`;
  });
  return unirPuntos(...lineas);
}

const columnasDe = (g: DocumentoGestion): readonly ColumnaVentana<Fila>[] => [
  {
    titulo: "Actividad",
    ancho: 320,
    angosto: 200,
    crecer: true,
    celda: ({ actividad: { codigo, nombre } }) => unirPuntos(codigo, nombre),
  },
  {
    titulo: "Producción",
    ancho: 170,
    num: true,
    celda: ({ actividad: { cantidad, unidad }, produccion }) =>
      `${numeroGestion(produccion)} / ${numeroGestion(cantidad)} ${unidad}`,
  },
  {
    titulo: "Avance",
    ancho: 150,
    celda({ actividad: { codigo, cantidad }, produccion }) {
      // Without a positive target there is nothing to divide by, so the cell says so instead of
      // showing an infinite or meaningless percentage.
      if (cantidad <= 0) return "Sin meta cuantificada";
      // Multiplying by 10,000 before rounding and dividing by 100 after keeps two decimals: 1 of 3
      // gives 33.33. The label beside the bar then shows no decimals. There is no ceiling here, so
      // 120 produced of 100 gives 120.
      const pct = Math.round((10_000 * produccion) / cantidad) / 100;
      return (
        <span className="ges-avance">
          <Progreso rotulo={`Avance de ${codigo}`} valor={pct} tono="ejecutado" />
          {numeroGestion(pct, 0)} %
        </span>
      );
    },
  },
  {
    titulo: "Horas-persona",
    ancho: 98,
    num: true,
    celda: ({ horas }) => (horas ? numeroGestion(horas) : "—"),
  },
  {
    titulo: "Horas-equipo",
    ancho: 92,
    num: true,
    celda: ({ horasEquipo }) => (horasEquipo ? numeroGestion(horasEquipo) : "—"),
  },
  {
    titulo: "Rendimiento",
    ayuda: "Horas-persona por unidad producida",
    ancho: 104,
    num: true,
    // Needs both production and hours: the first avoids dividing by zero, the second avoids
    // presenting a yield of zero where no hours were reported. 16 hours for 8 units read as 2 hh
    // per unit.
    celda: ({ actividad: { unidad }, produccion, horas }) =>
      produccion > 0 && horas > 0 ? `${numeroGestion(horas / produccion)} hh/${unidad}` : "—",
  },
  {
    titulo: "Consumos",
    ancho: 180,
    crecer: true,
    celda({ id }) {
      const texto = textoConsumo(g, id);
      return texto ? <Insignia texto={texto} clase="frase" /> : "—";
    },
  },
];

/** Lo producido y lo gastado en cada actividad. */
export function VistaRendimientos({ gestion: { g } }: PropsGestion) {
  const columnas = useMemo(() => columnasDe(g), [g]);
  const filas = useMemo(() => {
    // Only confirmed reports count; in any other state they add neither production nor hours.
    // Grouping first spares going through all the reports again for each activity.
    const confirmados = agruparPor(
      g.partes.filter(({ estado }) => estado === "Confirmado"),
      ({ actividad }) => actividad,
    );
    // Summary activities are left out and get no row, even if a report points to them.
    return g.actividades
      .filter(({ resumen }) => !resumen)
      .map((actividad): Fila => {
        // An activity without confirmed reports keeps its row, with an empty list that adds up to
        // zero.
        const partes = confirmados.get(actividad.id) ?? [];
        return {
          id: actividad.id,
          actividad,
          produccion: sumar(partes, cantidadParte),
          horas: sumar(partes, parte => parte.horas),
          horasEquipo: sumar(partes, parte => parte.horasEquipo),
        };
      });
  }, [g.partes, g.actividades]);
  if (filas.length === 0) {
    return <EstadoVacio titulo="Aún no hay actividades operativas registradas para evaluar rendimientos." />;
  }
  return (
    <>
      <p className="bloque-nota">
        Producción de partes confirmados (con la cantidad corregida cuando existe). No se suman cantidades de
        unidades diferentes. Los consumos se obtienen de salidas menos devoluciones y reversiones; las
        recepciones no son costos de ejecución.
      </p>
      <TablaVentana rotulo="Producción y consumos" columnas={columnas} filas={filas} />
    </>
  );
}
