// Las próximas semanas: las actividades por empezar y lo que falta preparar para cada una.
import { addDays } from "@marevia/shared/base/dates";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { actividadesEntre } from "@marevia/shared/gestion/modelo-lean";
import { useMemo } from "react";
import { EstadoVacio, Insignia } from "../../../kit/Insignia";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { fechaCorta, unirPuntos } from "../../../nucleo/formato";
import { useRecordado } from "../../../nucleo/recordado";
import { impedimentosDe } from "../calculo/preparacion";
import type { PropsGestion } from "../gestion";
import { numeroGestion } from "../rotulos";
import { type ColumnaVentana, TablaVentana } from "../TablaVentana";
import { fechaBase } from "./fecha-base";
import { CampoFecha } from "./piezas";

/**
 * Each option pairs a value with its label, and the value is text because the remembered horizon
 * is text too; RevisionAnticipada turns it back into a number to work out the end date. The
 * default there, "6", has to stay one of these values or the selector would hold a choice it does
 * not list.
 */
const HORIZONTES = [2, 3, 4, 6, 8].map(n => [String(n), `${n} semanas`] as const);

type Fila = ReturnType<typeof actividadesEntre>[number];

/**
 * The columns are built from the document because three of the cells look things up in it: the
 * preparation badge, the list of impediments and the name of the person responsible. The caller
 * therefore has to rebuild them whenever the document changes, or those cells would answer from
 * the old one.
 */
const columnasDe = (g: DocumentoGestion): readonly ColumnaVentana<Fila>[] => [
  {
    titulo: "Actividad",
    ancho: 300,
    angosto: 230,
    crecer: true,
    celda: ({ codigo, nombre }) => unirPuntos(codigo, nombre),
  },
  { titulo: "Inicio", ancho: 92, celda: ({ inicio }) => fechaCorta(inicio) },
  {
    titulo: "Fin",
    ancho: 92,
    celda: ({ fin, atrasada }) => (
      <span className={atrasada && "est-err"} title={atrasada && "Ya debió terminar"}>
        {fechaCorta(fin)}
      </span>
    ),
  },
  {
    titulo: "Cantidad",
    ancho: 110,
    num: true,
    celda: ({ cantidad, unidad }) => `${numeroGestion(cantidad)} ${unidad}`,
  },
  {
    titulo: "Preparación",
    ancho: 196,
    // The badge and the "Qué la detiene" column ask impedimentosDe the same question, so they
    // agree: an empty list gives the est-ok badge here and leaves that column with nothing to
    // join.
    celda: ({ id }) =>
      impedimentosDe(g, id).length > 0 ? (
        <Insignia texto="Pendiente de preparación" clase="est-rev" />
      ) : (
        <Insignia texto="Sin impedimentos registrados" clase="est-ok" />
      ),
  },
  {
    titulo: "Qué la detiene",
    ancho: 180,
    crecer: true,
    celda: ({ id }) => unirPuntos(...impedimentosDe(g, id)),
  },
  {
    titulo: "Responsable",
    ancho: 140,
    // The row carries only the person's id. An id that matches nobody in g.personas, or a person
    // without a name value, shows a dash.
    celda: ({ responsable }) => porId(g.personas).get(responsable)?.nombre ?? "—",
  },
];

/** Las actividades de las próximas semanas con lo que todavía las detiene. */
export function RevisionAnticipada({ gestion }: PropsGestion) {
  // Opening a row goes through permite first: when saving activities is disabled, the || stops
  // there and abrirFormulario is not called. Otherwise the form receives the full record found by
  // id in g.actividades, not the reduced table row.
  const { g, permite, abrirFormulario } = gestion;
  const [desde, empezar] = useRecordado("proximas:desde", () => fechaBase(gestion));
  const [semanas, abarcar] = useRecordado("proximas:semanas", "6");
  // The last day is part of the window, hence the minus one. With 6 weeks from 1 June, 6 * 7 - 1 =
  // 41 days are added and the window ends on 12 July, 42 days counting both ends.
  const hasta = addDays(desde, Number(semanas) * 7 - 1);
  const actividades = useMemo(() => actividadesEntre(g, desde, hasta), [g, desde, hasta]);
  // Depends on the document alone, so changing the start date or the horizon keeps the same column
  // definitions.
  const columnas = useMemo(() => columnasDe(g), [g]);
  return (
    <>
      <div className="banda">
        <CampoFecha rotulo="Desde" valor={desde} alCambiar={empezar} />
        <SelectorCabecera rotulo="Horizonte" valor={semanas} opciones={HORIZONTES} alCambiar={abarcar} />
        <span className="banda-nota">
          Revisión anticipada hasta {fechaCorta(hasta)}. Las necesidades son cantidades totales de la
          actividad; se descuenta lo ya entregado al frente.
        </span>
      </div>
      {actividades.length === 0 ? (
        <EstadoVacio titulo="No hay actividades en este horizonte. Ajuste la fecha de consulta." />
      ) : (
        <TablaVentana
          rotulo="Próximas semanas"
          columnas={columnas}
          filas={actividades}
          alAbrir={({ id }) =>
            permite("guardar", "actividades").disabled ||
            abrirFormulario("actividades", porId(g.actividades).get(id))
          }
        />
      )}
    </>
  );
}
