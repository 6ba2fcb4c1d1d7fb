// Ayuda de la gestión de obra: cronograma, Lean, abastecimiento y almacén, campo y dirección.
import type { Guias } from "./guia";

/**
 * Supplies the guides for planning, weekly production, materials, field work and site direction,
 * keyed by the screen name that guiaDe receives. The map is spread after CONTROL and before
 * CIERRE, so a key repeated in a later map would replace the whole guide here, not merge with it.
 * Entries with consulta set are read-only screens; the others leave the flag out. The examples are
 * worked sums to recheck after an edit: stock is 100 + 50 - 80 + 5 = 75, less 20 reserved gives
 * 55, and the subcontract owes 1,000 - 50 retained - 900 paid = 50.
 */
export const GESTION: Guias = {
  gestion_guia: {
    titulo: "Guía de gestión",
    consulta: true,
    fin: "Ver de una vez el recorrido de una obra, del presupuesto a la liquidación, y en qué pantalla se hace cada paso.",
    antes: ["Complete Proyecto: los pasos parten de sus fechas y su plazo."],
    pasos: [
      "Lea los nueve pasos en orden si la obra empieza.",
      "Si ya está en marcha, busque el paso en que va y abra la pantalla que nombra.",
    ],
    ejemplo:
      "De 4 compromisos de la semana se terminan 3 a tiempo: el PPC es 75 %. El cuarto, al 90 %, sigue pendiente.",
    campos: [
      ["PPC", "De lo que se prometió para la semana, cuánto se terminó a tiempo."],
      ["Restricción", "Lo que falta para poder empezar una actividad: un plano, un permiso, un material."],
    ],
    errores: ["Saltarse un paso: el siguiente pide datos que todavía no existen."],
    revisar: ["Que cada paso anterior al suyo esté hecho."],
  },

  gestion_plan: {
    titulo: "Cronograma operativo",
    fin: "Ordenar las actividades de la obra, ver cuáles deciden el plazo y preparar las próximas semanas.",
    antes: [
      "Registre un frente y las personas responsables: cada actividad los pide.",
      "Revise en Calendario laboral los días que se trabajan y los feriados.",
    ],
    pasos: [
      "Registre las actividades con su duración y de cuáles dependen.",
      "Guarde una línea base cuando el plan esté acordado: después se compara con ella.",
      "En Próximas semanas lea qué detiene a cada actividad.",
      "Anote en Restricciones lo que falta y quién lo consigue. Al tenerlo, pulse «Liberar» y escriba la evidencia.",
    ],
    ejemplo:
      "El tarrajeo dura 12 días y depende de los muros: A02:FC+2d quiere decir que empieza dos días después de terminarlos.",
    campos: [
      ["FC, CC, FF, CF", "Cómo se enlazan dos actividades: fin con comienzo, comienzo con comienzo…"],
      ["Ruta crítica", "Las actividades que, si se atrasan un día, atrasan la obra un día."],
    ],
    errores: [
      "Cambiar el calendario sin revisar el plan: todas las fechas se vuelven a calcular.",
      "Fijar fechas a mano donde basta una dependencia.",
    ],
    revisar: ["Que el fin de la obra quede dentro del plazo.", "Que ninguna restricción esté vencida."],
  },

  gestion_produccion: {
    titulo: "Producción Lean",
    fin: "Comprometer cada semana solo lo que se puede hacer, y aprender de lo que no se cumplió.",
    antes: [
      "Tenga actividades en Cronograma operativo, o tráigalas del presupuesto desde esta pantalla.",
      "Libere las restricciones de lo que va a comprometer.",
    ],
    pasos: [
      "En el lookahead elija una actividad libre y pulse «+ Semana» para pasarla al plan.",
      "En Planes semanales pulse «Comprometer plan»: se comprueba que no falten materiales ni queden restricciones.",
      "Cada día abra el Tablero semanal y registre lo hecho con «Parte de campo».",
      "Confirme los partes y envíelos a Avances.",
      "Al terminar, anote por qué no se cumplió lo pendiente con «Causa / mejora» y pulse «Cerrar semana».",
    ],
    ejemplo:
      "En la Demo, la semana del 18 de mayo cumplió 4 de 5 compromisos: un PPC de 80 %. Al muro de soga le faltaron 7 m2 porque un operario no vino dos días.",
    campos: [
      ["ITE", "Inventario de trabajo ejecutable: actividades próximas sin nada que las detenga."],
      ["CNC", "Causa de no cumplimiento. Las que se repiten son las que conviene resolver."],
      ["Takt", "Los días que cada cuadrilla pasa en un sector antes de seguir al próximo."],
    ],
    errores: [
      "Comprometer de más para que el plan se vea ambicioso: baja el PPC y nadie vuelve a creerle.",
      "Cerrar la semana sin causas: no se pueden anotar después sin reabrirla.",
    ],
    revisar: ["Que todos los partes de la semana estén confirmados.", "Que cada desviación tenga su causa."],
  },

  gestion_logistica: {
    titulo: "Abastecimiento y almacén",
    fin: "Saber qué material hay, qué falta y en qué va cada pedido.",
    antes: [
      "Registre un almacén.",
      "Traiga los materiales con «Crear catálogo desde Insumos».",
      "Si ya hay material en obra, regístrelo con «+ Inventario inicial».",
    ],
    pasos: [
      "Anote en Necesidades de material lo que pide cada actividad.",
      "Registre el requerimiento y apruébelo. Agregue dos o más cotizaciones y compárelas en Comparar ofertas.",
      "Cree la orden de compra con la cotización elegida y pulse «Aprobar compra».",
      "Cuando llegue el material, pulse «Recibir material» en su orden.",
      "Registre en Movimientos cada entrega al frente como una salida.",
    ],
    ejemplo:
      "Hay 100 bolsas, llegan 50, salen 80 y se devuelven 5: quedan 75. Si 20 están reservadas, hay 55 disponibles.",
    campos: [
      ["Disponible", "Lo que hay menos lo reservado para otras actividades."],
      ["Reversión", "Anula un movimiento equivocado. El original se conserva."],
    ],
    errores: [
      "Registrar como inventario inicial lo que llegó por una orden: la orden seguiría pendiente.",
      "Contar con una compra que no se ha recibido: no suma existencias.",
      "Dejar sin anotar lo que llegó sin orden: haga su requerimiento, su cotización y su orden, y recíbalo en ella.",
    ],
    revisar: [
      "Que no haya órdenes con la entrega vencida.",
      "Que lo contado en el almacén coincida con Existencias. Lo que falte se registra como merma; lo que sobre, como devolución de la salida en que se anotó de más. Si nada salió, revierta el inventario inicial y escríbalo de nuevo.",
    ],
  },

  gestion_operacion: {
    titulo: "Operación y campo",
    fin: "Llevar quién trabaja, con qué equipos, cuánto rinde y qué se observó en obra.",
    antes: ["Complete los recursos del presupuesto: de ahí se traen los responsables y los equipos."],
    pasos: [
      "Traiga los responsables y los equipos con «⚡ Traer de Presupuesto / HM» y complete el resto a mano.",
      "Compare en Productividad IP / ISP las horas que da el presupuesto con las que costó el trabajo.",
      "Registre cada hallazgo en Calidad y seguridad, con su responsable y su fecha. Al corregirlo, pulse «Resolver».",
      "Guarde en Documentos y planos la revisión vigente de cada uno.",
      "Anote en Subcontratos lo contratado, lo conforme y lo pagado.",
    ],
    ejemplo:
      "Un subcontrato de 1,000.00 está terminado, con 5 % de garantía y 900.00 pagados: se deben 50.00.",
    campos: [
      ["ISP", "Horas previstas entre horas gastadas. Por debajo de 1 el trabajo cuesta más de lo previsto."],
      ["Conformidad", "Lo que usted aceptó del subcontratista, no lo que él dice que hizo."],
    ],
    errores: ["Dejar partes sin horas: la productividad sale mejor de lo que es."],
    revisar: ["Que no haya observaciones abiertas con la fecha pasada."],
  },

  gestion_direccion: {
    titulo: "Dirección de obra",
    consulta: true,
    fin: "Ver en un minuto si la obra cumple lo que promete y qué la detiene.",
    antes: ["Registre los partes y los compromisos de la semana: las cifras salen de ellos."],
    pasos: [
      "Lea las cifras en rojo del Panel de obra: son las que piden una decisión.",
      "En Producción y consumos compare el material gastado con el requerido.",
      "En Mis obras vea juntas las obras de este equipo.",
      "En Historial busque quién cambió un registro y cuándo.",
    ],
    ejemplo:
      "El panel muestra 2 restricciones abiertas y una vence mañana: llame hoy a su responsable, que figura al lado.",
    campos: [
      [
        "Partes frente a avances",
        "Partidas en que lo medido en campo y lo aprobado para valorizar difieren en más de 5 %.",
      ],
    ],
    errores: ["Tomar el PPC por el avance de la obra: mide si se cumple lo prometido, no cuánto falta."],
    revisar: ["Que cada restricción tenga un responsable que sepa que lo es."],
  },
};
