// Las filas con observaciones que lista la Revisión, cada una con el enlace para ir a corregirla.
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { FICHAS_PANTALLA } from "../../../marco/fichas";
import { navegarA } from "../../../nucleo/estado";
import type { FilaPorRevisar } from "./datos";

const pantallaDe = (tabla: string) => (tabla === "apu" ? "partidas" : tabla);
const nombreDe = (tabla: string) =>
  tabla === "apu" ? "APU" : (FICHAS_PANTALLA.find(({ id }) => id === tabla)?.titulo ?? tabla);

/** Un metrado cuya partida ya no está, o está dos veces, se corrige donde están las partidas. */
const irAFila = ({ tabla, id, par, mensaje }: FilaPorRevisar) =>
  navegarA(mensaje === "Revisar: partida" && tabla === "metrados" ? "partidas" : pantallaDe(tabla), {
    ...{ fila: id, tabla, par },
    observacion: mensaje,
  });

const COLUMNAS: readonly ColumnaTramos<FilaPorRevisar>[] = [
  {
    titulo: "Registro",
    ancho: 230,
    celda: fila => (
      <button type="button" className="enlace" onClick={() => irAFila(fila)}>
        {fila.referencia || "Sin referencia"} · {nombreDe(fila.tabla)}
      </button>
    ),
  },
  { titulo: "Columna", campo: "campo", ancho: 100 },
  { titulo: "Qué revisar", campo: "mensaje", ancho: 300, crecer: true },
];

export const FilasPorRevisar = ({ filas }: { filas: readonly FilaPorRevisar[] }) =>
  filas.length > 0 && (
    <details className="desplegable rev-filas" open>
      <summary>Filas que necesitan revisión ({filas.length})</summary>
      <TablaTramos rotulo="Filas que necesitan revisión" columnas={COLUMNAS} filas={filas} />
    </details>
  );
