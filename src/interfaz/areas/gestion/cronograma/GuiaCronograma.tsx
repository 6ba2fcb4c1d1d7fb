// La guía del cronograma: cómo crear tareas, ordenar la EDT, vincularlas y moverlas en el Gantt.
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";

/**
 * The order here is the numbering the reader sees, since the steps go into an ordered list. Each
 * title is also the React key, so no two may be equal. The texts describe behaviour that lives
 * elsewhere: the limit of 20 steps, for example, is also written in `AVISO_PASOS`, and both must
 * change together.
 */
const PASOS: readonly (readonly [titulo: string, texto: string])[] = [
  [
    "Prepare la obra.",
    "Registre los frentes, las personas y el calendario de trabajo: días laborables, feriados y jornada.",
  ],
  [
    "Agregue tareas.",
    "Indique el alcance con su unidad y la duración en días laborables; con duración cero es un hito. Vincule la partida del contrato que ejecuta.",
  ],
  [
    "Ordene la EDT.",
    "Agrupe tareas en un resumen o cambie su padre EDT en el formulario. Un resumen toma las fechas de lo que contiene.",
  ],
  [
    "Conecte las actividades.",
    "Los vínculos son FC (fin a comienzo), CC, FF y CF. Escríbalos como A01:FC+2d o A01:CC-4h, o arrastre del punto de una barra hasta la otra; también vale pulsar uno y después el otro. Un clic en una flecha la quita.",
  ],
  [
    "Reprograme.",
    "Arrastre el centro de una barra para moverla y sus extremos para cambiar el inicio o el fin. Revise el cambio y confírmelo. Puede deshacer hasta 20 pasos mientras la obra siga abierta.",
  ],
  [
    "Controle.",
    "Guarde una línea base y elija la fecha de estado. El avance físico sale de los partes confirmados; el de duración, de lo que usted registra.",
  ],
  [
    "Intercambie y presente.",
    "Lleve y traiga el plan de MS Project en archivos XML; el archivo MPP no se abre. Imprima en A3 o A4.",
  ],
];

/**
 * Holds no state and has nothing to lose, so the modal's own close and the button in its foot both
 * call `cerrar` directly, without the question about discarding that the activity form asks.
 */
export const GuiaCronograma = ({ cerrar }: { cerrar: () => void }) => (
  <Modal
    titulo="Guía del cronograma avanzado"
    cerrarRotulo="Cerrar diálogo"
    className="crono-ventana"
    alCerrar={cerrar}
    pie={<Boton onClick={cerrar}>Cerrar</Boton>}
  >
    <ol className="crono-pasos">
      {PASOS.map(([titulo, texto]) => (
        <li key={titulo}>
          <strong>{titulo}</strong> {texto}
        </li>
      ))}
    </ol>
  </Modal>
);
