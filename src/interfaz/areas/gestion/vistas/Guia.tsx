// La guía de todo el recorrido: del presupuesto a la liquidación. Se lee sin conexión.
import { Ficha } from "./piezas";

/**
 * The order of this list is the order of the route, and the step number comes from the position,
 * so inserting a step renumbers those after it. Titles also serve as React keys and must not
 * repeat. The texts name screens and buttons of the program by their labels: they are plain text,
 * so renaming a screen means changing it here by hand too.
 */
const PASOS: readonly (readonly [titulo: string, texto: string])[] = [
  [
    "Configure el proyecto",
    "Complete en Proyecto los datos de la obra, su plazo y sus responsables. El Panel muestra el resumen en cuanto hay cifras.",
  ],
  [
    "Prepare el presupuesto",
    "Registre en Partidas y APU cada partida con su código y unidad, mídala en Metrados y ponga precio a los insumos en Recursos. Revise después el total en Presupuesto, la lista de Insumos y la fórmula en Polinómica.",
  ],
  [
    "Establezca el contrato y la meta",
    "Anote las condiciones en Contrato y las cartas fianza en Garantías y oferta. Ordene el trabajo en Cronograma operativo y repártalo por períodos en Programación valorizada; lo que se apruebe después va en Modificaciones y en Ampliaciones de plazo.",
  ],
  [
    "Planifique y controle la Curva S",
    "En Cronograma operativo registre frentes, actividades y calendario, y enlace las actividades con los vínculos FC, CC, FF y CF. Curva S y calendario compara después lo programado con lo ejecutado.",
  ],
  [
    "Prepare y abastezca el trabajo",
    "Libere las restricciones desde el lookahead de Producción Lean. En Abastecimiento y almacén registre materiales, almacenes y necesidades, y siga cada pedido: requerimiento, cotización, orden y recepción. Una orden pendiente no suma existencias.",
  ],
  [
    "Comprometa la semana",
    "Cree en Producción Lean el plan semanal y sus compromisos, cada uno con responsable, cantidad, fecha y criterio de cumplimiento. Al comprometerlo se comprueba que no queden restricciones ni falte material.",
  ],
  [
    "Registre la ejecución",
    "Anote en los partes de campo las cantidades, las horas y la evidencia. Un parte confirmado se envía una sola vez a Avances, en estado Borrador. Las salidas, devoluciones y traslados van en Abastecimiento y almacén; las incidencias, en Operación y campo, y lo demás del día, en Bitácora y cuaderno.",
  ],
  [
    "Controle y valorice",
    "Cierre la semana con sus causas y acciones, y revise el PPC y los rendimientos. A fin de mes complete Índices IU y Reajuste, y siga con Valorización, Costos, Cobros e Informes del período antes del cierre.",
  ],
  [
    "Cierre y conserve",
    "Cierre el mes en Cierre de períodos y termine la obra en Liquidación. Guarde con Ctrl+S y conserve respaldos: el libro de registros exportado es para consulta y no reemplaza el archivo de la obra, que lleva la evidencia.",
  ],
];

/**
 * Needs neither the document nor any state, which is why it takes no properties and reads the same
 * in any project. The step label puts a fixed 0 before the position, giving 01 to 09 for the nine
 * steps; a tenth would come out as 010. The figures of the example are written by hand and have to
 * agree if one is changed: 3 of 4 commitments is 75 %, the warehouse is 100 + 50 - 80 + 5 = 75,
 * and with 20 reserved 55 remain. The commitment done at 90 % is there to show that partial work
 * does not count towards the PPC.
 */
export function GuiaPractica() {
  return (
    <div className="ges-guia">
      <span className="ges-rotulo">GUÍA PRÁCTICA · DISPONIBLE SIN INTERNET</span>
      <h2>Del presupuesto al trabajo ejecutado.</h2>
      <p>
        Un solo registro une la planificación, los materiales y la producción. Los importes del presupuesto
        los sigue calculando el programa.
      </p>
      <ol className="ges-fichas">
        {PASOS.map(([titulo, texto], i) => (
          <Ficha key={titulo} rotulo={`0${i + 1}`} titulo={titulo}>
            <p>{texto}</p>
          </Ficha>
        ))}
      </ol>
      <section className="ges-ejemplo">
        <h3>Un ejemplo</h3>
        <p>
          Una semana con 4 compromisos, 3 de ellos terminados a tiempo, tiene un PPC de 75 %. Un compromiso
          ejecutado al 90 % sigue pendiente.
        </p>
        <p>
          Con 100 unidades iniciales, 50 recibidas, 80 entregadas y 5 devueltas quedan 75 en el almacén. Si
          reserva 20, hay 55 disponibles.
        </p>
      </section>
      <p className="ges-rotulo">
        Base metodológica: Last Planner System® del Lean Construction Institute y su bibliografía publicada.
        Esta herramienta ayuda a coordinar a las personas; no otorga certificación ni conformidad contractual.
      </p>
    </div>
  );
}
