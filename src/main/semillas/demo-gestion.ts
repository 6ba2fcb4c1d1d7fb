// La gestión de la Demo, operación por operación y en la fecha de cada una.
import { addDays } from "@marevia/shared/base/dates";
import { cronograma } from "@marevia/shared/gestion/cronograma";
import { type Entrada, redondear } from "@marevia/shared/gestion/modelo-lectores";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { AccionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { fechaPe, feriadosNacionales } from "@marevia/shared/norma/plazos-habiles";
import { AVANCES } from "../../../datos/demo/avances";
import * as datos from "../../../datos/demo/gestion";
import type { ObraSesion } from "../db/sesion";
import { texto } from "../servicios/filas";
import { ejecutarGestion, leerGestion, type OpcionesGestion } from "../servicios/gestion/servicio";

/**
 * Status date of the follow-up: what the schedule ends on or before this day counts as finished,
 * and the pending needs are entered on it.
 */
const CORTE = "2026-05-30";
const AUTOR = datos.PERSONAS[0].nombre;
/** Por la letra con que empieza el código de la tarea. */
const CUADRILLA: Readonly<Record<string, number>> = { P: 1, E: 1, A: 2, S: 3, L: 3 };

/**
 * Meant to be passed straight to map, which supplies the position as orden. Making the id equal to
 * the code is what lets partes, compromisos and movements name an activity by its code.
 */
const conLugar = (a: Entrada, orden: number): Entrada => ({ ...a, id: a.codigo, orden });

/**
 * Replays the works as a series of management operations: first the catalogues and the plan, then
 * the dated events in order, and at the end the follow-up. The nested functions share n, frentes,
 * personas and almacen, so those constants must be filled before planificar and the rest are
 * called.
 */
export function llevarGestion(sesion: ObraSesion, inicio: string): void {
  const { db } = sesion;
  let n = 0;
  /** Devuelve el id de la operación, que es el del registro que crea. */
  const operar = (
    hoy: string,
    accion: AccionGestion,
    entrada: Entrada,
    tabla?: TablaG,
    avance?: OpcionesGestion["avance"],
  ): string => {
    // The counter runs through every operation, including confirmations and approvals, so adding
    // or moving one shifts the ids of those after it. The first is demo-0001.
    const id = `demo-${String(++n).padStart(4, "0")}`;
    // The revision is read again for each operation, because the previous one may have changed it.
    const operacion = { id, revision: leerGestion(sesion).revision, accion, tabla, datos: entrada };
    // 22:00 UTC is 17:00 in Peru, so the timestamp and hoy fall on the same calendar day.
    ejecutarGestion(sesion, operacion, AUTOR, { ahora: `${hoy}T22:00:00.000Z`, hoy, avance });
    return id;
  };
  const guardar = (hoy: string, tabla: TablaG, entrada: Entrada) => operar(hoy, "guardar", entrada, tabla);

  const frentes = new Map<string, string>(
    datos.FRENTES.map(frente => [frente.codigo, guardar(inicio, "frentes", frente)]),
  );
  const personas = datos.PERSONAS.map(persona => guardar(inicio, "personas", persona));
  // The first letter of the task picks a position in personas: a code starting with S gives
  // position 3, and a letter missing from CUADRILLA falls back to the first person.
  const responsableDe = (tarea: string) => personas[CUADRILLA[tarea.charAt(0)] ?? 0]!;
  const almacen = guardar(inicio, "almacenes", { codigo: "ALM", nombre: "Almacén de obra" });

  planificar();
  // These calls only prepare events; the operations run later, inside each hacer. The order of the
  // lists matters, because it settles ties between events of the same day.
  const hechos = [...comprar(), ...abastecer(), ...ejecutar(), ...trabajar(), ...despejar(), ...anotar()];
  // The sort is stable, so events with equal dates keep the order above: a purchase received on a
  // given day enters the warehouse before that day's vouchers take material out.
  hechos.sort((a, b) => (a.fecha < b.fecha ? -1 : a.fecha > b.fecha ? 1 : 0));
  for (const { fecha, hacer } of hechos) hacer(fecha);
  seguir();
  // La Demo se lee siempre al mismo día: sus próximas semanas no quedan atrás.
  db.sql.ejecutar("CREATE TABLE demo_contexto (id TEXT PRIMARY KEY, fecha TEXT, descripcion TEXT)");
  db.sql.ejecutar("INSERT INTO demo_contexto VALUES (1, ?, ?)", CORTE, datos.CASO);

  // ——— El cronograma ———

  /** Cada resumen con sus tareas, como las dice el contrato. */
  function actividadesDe(grupos: readonly datos.Grupo[]): Entrada[] {
    const contrato = new Map(db.listado("contrato").map(fila => [fila.cod, fila]));
    // Adds up all the changes recorded for an item, counting an empty quantity as zero. With a
    // contract quantity of 100 and changes of 20 and -5, the activity is planned with 115.
    const modificado = (partida: string) =>
      db
        .listado("modificaciones")
        .reduce((suma, { par, cant }) => (par === partida ? suma + (cant ?? 0) : suma), 0);
    const comun = { desde: inicio, duracion: 0 };
    // A summary keeps the zero duration of comun, while each task overrides it with its own. The
    // item must exist in the contract, since its name, unit and quantity come from there.
    return grupos.flatMap(({ codigo: padre, nombre, frente, tareas }): Entrada[] => [
      { ...comun, codigo: padre, nombre, resumen: true },
      ...tareas.map(([codigo, partida, duracion, predecesoras]) => {
        const { desc: nombre, und: unidad, cbase } = contrato.get(partida)!;
        const responsable = responsableDe(codigo);
        const cantidad = redondear((cbase ?? 0) + modificado(partida));
        const propio = {
          codigo,
          nombre,
          partida,
          cantidad,
          unidad,
          duracion,
          predecesoras,
          padre,
          responsable,
        };
        return { ...comun, ...propio, frente: frentes.get(frente) };
      }),
    ]);
  }

  function planificar(): void {
    const hito = {
      ...{ desde: inicio, duracion: 0, cantidad: 1, unidad: "hito" },
      frente: frentes.get("PAB"),
      responsable: personas[0],
    };
    const grupos = actividadesDe(datos.CRONOGRAMA);
    // The two milestones enclose the groups, and conLugar numbers them by position. seguir counts
    // on the finish milestone being the last activity.
    const actividades = [{ ...hito, ...datos.INICIO_DE_OBRA }, ...grupos, { ...hito, ...datos.FIN_DE_OBRA }];
    const feriados = feriadosNacionales(Number(inicio.slice(0, 4)));
    // The calendar is set before the activities are planned, and the baseline is taken once both
    // are in place. Holidays cover just the calendar year in which the works start.
    operar(inicio, "configurar", { inicio, laborables: [1, 2, 3, 4, 5, 6], feriados });
    operar(inicio, "planificar", { actividades: actividades.map(conLugar) });
    const [contractual] = db.listado("programa_version");
    operar(inicio, "linea_base", { nombre: "Plan inicial", programa: texto(contractual?.cod) });
  }

  /** Lo terminado, lo que está en marcha y lo que se agregó, al cierre de mayo. */
  function seguir(): void {
    const { actividades, config } = leerGestion(sesion);
    // Dates come from calculating the schedule on the current state, so the real start and finish
    // of completed tasks are those of the plan itself.
    const filas = new Map(cronograma(leerGestion(sesion)).map(fila => [fila.id, fila]));
    const conSeguimiento = actividades.map((a): Entrada => {
      // Tasks listed in EN_MARCHA take their progress from the data and skip the calculated dates,
      // even when the plan would have them finished by the cut-off.
      const marcha = datos.EN_MARCHA[a.id];
      if (marcha) {
        const [inicioReal, avanceDuracion, restante] = marcha;
        return { ...a, inicioReal, avanceDuracion, restante };
      }
      const { inicio: inicioReal, fin: finReal } = filas.get(a.id)!;
      // Summaries and tasks that end after the cut-off stay as they were. An end on 2026-05-30
      // counts as finished; one on 2026-05-31 does not.
      if (a.resumen || finReal > CORTE) return a;
      return { ...a, inicioReal, finReal, avanceDuracion: 100, restante: 0 };
    });
    // Takes the finish milestone off the end so the additional group can go in before it; conLugar
    // then renumbers the whole list.
    const fin = conSeguimiento.pop()!;
    const conAdicional = [...conSeguimiento, ...actividadesDe([datos.ADICIONAL]), fin].map(conLugar);
    operar(CORTE, "planificar", { actividades: conAdicional, config: { ...config, fechaEstado: CORTE } });
  }

  // ——— Lo que pasa cada día ———

  interface Hecho {
    fecha: string;
    hacer(hoy: string): void;
  }

  // Saves the parte, confirms it and, if a progress sheet covers that day, marks it against that
  // sheet. Fields in parte win over the defaults, so a caller can set its own responsable or
  // horasEquipo.
  function producir(hoy: string, parte: Entrada & { actividad: string }): void {
    const propio = { fecha: hoy, horasEquipo: 0, responsable: responsableDe(parte.actividad) };
    const id = guardar(hoy, "partes", { ...propio, ...parte });
    operar(hoy, "confirmar_parte", { id });
    const avance = avanceDe(parte.actividad, hoy);
    if (avance) operar(hoy, "marcar_avance", { id }, undefined, { id: avance.id, datos: { ...avance } });
  }

  /** El de la planilla en que se juntó lo de ese día. */
  function avanceDe(tarea: string, hoy: string) {
    const partida = leerGestion(sesion).actividades.find(({ id }) => id === tarea)?.partida;
    // Takes the first listed entry of the item dated on or after the parte. With sheets of 9 and
    // 16 May listed in that order, a parte of 12 May goes to the one of the 16th. An activity
    // without partida, such as a milestone, gets none.
    return db.listado("avances").find(({ par, fecha }) => partida && par === partida && texto(fecha) >= hoy);
  }

  /** Antes de los planes semanales, un parte por planilla de avance, sin horas. */
  function ejecutar(): Hecho[] {
    const tareas = datos.CRONOGRAMA.flatMap(grupo => grupo.tareas);
    const comprometidas = new Set(datos.SEMANAS.flatMap(s => datos.COMPROMISOS[s].map(c => c.tarea)));
    const entrega = { actividad: datos.INICIO_DE_OBRA.codigo, cantidad: 1, horas: 0 };
    const inicial = (hoy: string) => producir(hoy, { ...entrega, evidencia: "Acta de entrega del terreno" });
    const planillas = AVANCES.flatMap(({ fecha, planilla, partidas }) =>
      tareas.flatMap(([actividad, partida]): Hecho[] => {
        const cantidad = partidas[partida];
        // From the first weekly plan onwards, committed tasks get their partes from trabajar.
        // Creating one here too would count the same production twice.
        const enPlanSemanal = fecha >= datos.SEMANAS[0] && comprometidas.has(actividad);
        // Only a missing quantity is skipped; a zero written in the sheet would still produce a
        // parte.
        if (cantidad === undefined || enPlanSemanal) return [];
        const parte = { actividad, cantidad, horas: 0, evidencia: planilla };
        return [{ fecha, hacer: hoy => producir(hoy, parte) }];
      }),
    );
    return [{ fecha: inicio, hacer: inicial }, ...planillas];
  }

  function trabajar(): Hecho[] {
    return datos.SEMANAS.flatMap((lunes, i): Hecho[] => {
      // Both variables are filled when the Monday event runs and are read by the partes and the
      // closing of that week. They are still empty while the list is being built.
      let semana = "";
      const ids = new Map<string, string>();
      const compromisos = datos.COMPROMISOS[lunes];
      const comprometer = (hoy: string) => {
        semana = guardar(hoy, "semanas", { nombre: `Semana del ${fechaPe(lunes)}`, inicio: lunes });
        for (const { tarea, cantidad, partes } of compromisos) {
          // The deadline is the last date in partes, so those keys must be written in date order.
          // Without partes it is five days after Monday: 2026-05-11 gives 2026-05-16.
          const compromiso = guardar(hoy, "compromisos", {
            semana,
            actividad: tarea,
            cantidad,
            responsable: responsableDe(tarea),
            hasta: Object.keys(partes).at(-1) ?? addDays(lunes, 5),
            criterio: "Terminado y recibido por el residente",
            aceptacion: "Reunión semanal de producción",
          });
          ids.set(tarea, compromiso);
        }
        operar(hoy, "comprometer", { id: semana });
      };
      const partes = compromisos.flatMap(({ tarea, partes }) =>
        Object.entries(partes).map(([fecha, cantidad]) => ({
          fecha,
          // The commitment id is looked up here, when the event runs. A parte dated on the Monday
          // itself also finds it, because comprometer comes first in the list.
          hacer(hoy: string) {
            producir(hoy, {
              actividad: tarea,
              compromiso: ids.get(tarea),
              cantidad,
              horas: 40,
              evidencia: `Cuaderno de campo del ${fechaPe(fecha)}`,
            });
          },
        })),
      );
      // The causes of what was not fulfilled are recorded before the week is closed.
      const cerrar = (hoy: string) => {
        for (const { tarea, causa } of compromisos) {
          if (causa) operar(hoy, "causa", { id: ids.get(tarea), causa: causa[0], accion: causa[1] });
        }
        operar(hoy, "cerrar_semana", { id: semana });
      };
      // The closing falls on the Sunday. The last week of SEMANAS doesn't receive this event, so
      // it stays open in the Demo.
      const cierre = { fecha: addDays(lunes, 6), hacer: cerrar };
      return [
        { fecha: lunes, hacer: comprometer },
        ...partes,
        ...(i < datos.SEMANAS.length - 1 ? [cierre] : []),
      ];
    });
  }

  function comprar(): Hecho[] {
    return datos.COMPRAS.flatMap(
      ({ material, tarea: actividad, cantidad, precio, proveedor, pedida, recibida }, i) => {
        // Set by pedir and read by recibir, so the order date must not be later than the reception
        // date.
        let compra = "";
        const numero = String(i + 1).padStart(3, "0");
        // Goes through the whole chain in one day: request, approval, two quotations, purchase and
        // its approval. Each step needs the id returned by an earlier one.
        const pedir = (hoy: string) => {
          const hasta = addDays(hoy, 15);
          const responsable = personas.at(-1);
          const pedido = { actividad, material: materialDe(material), almacen, cantidad, hasta, responsable };
          const requerimiento = guardar(hoy, "requerimientos", pedido);
          operar(hoy, "aprobar_requerimiento", { id: requerimiento });
          const oferta = { requerimiento, hasta, documento: `Cotización ${numero}` };
          const cotizacion = guardar(hoy, "cotizaciones", { ...oferta, proveedor, precio });
          // The competing offer is 6 % dearer, 106 against 100, and the purchase is tied to the
          // first quotation.
          const otra = { proveedor: "Ferretería de la Demo S.R.L.", precio: redondear(precio * 1.06) };
          guardar(hoy, "cotizaciones", { ...oferta, ...otra });
          compra = guardar(hoy, "compras", { cotizacion, cantidad, documento: `OC-${numero}` });
          operar(hoy, "aprobar_compra", { id: compra });
        };
        const recibir = (fecha: string) =>
          void operar(fecha, "movimiento", {
            tipo: "Recepción",
            compra,
            cantidad,
            fecha,
            documento: `Guía ${numero}`,
          });
        // A purchase without a reception date remains approved, with no goods entering the
        // warehouse.
        return [{ fecha: pedida, hacer: pedir }, ...(recibida ? [{ fecha: recibida, hacer: recibir }] : [])];
      },
    );
  }

  function abastecer(): Hecho[] {
    const { fecha, material, ...entrada } = datos.INVENTARIO;
    const inicial = (hoy: string) => {
      const documento = "Inventario de mayo";
      const datosInicial = {
        ...entrada,
        tipo: "Inicial",
        material: materialDe(material),
        almacen,
        documento,
      };
      operar(hoy, "movimiento", { ...datosInicial, fecha: hoy });
    };
    const salidas = datos.SALIDAS.map(([fecha, material, actividad, cantidad], i) => ({
      fecha,
      // materialDe is called when the event runs, not while the list is built, because it may have
      // to create the material first.
      hacer(hoy: string) {
        const documento = `Vale ${String(i + 1).padStart(3, "0")}`;
        const salida = { tipo: "Salida", material: materialDe(material), almacen, actividad, cantidad };
        operar(hoy, "movimiento", { ...salida, fecha, documento });
      },
    }));
    return [{ fecha, hacer: inicial }, ...salidas];
  }

  /** El del catálogo del almacén; la primera vez, lo agrega desde los insumos del presupuesto. */
  function materialDe(codigo: string): string {
    const existente = leerGestion(sesion).materiales.find(m => m.codigo === codigo);
    if (existente) return existente.id;
    const { desc: nombre, und: unidad } = db.listado("recursos").find(({ cod }) => cod === codigo)!;
    // The new material is dated at the start of the works even when a later event asks for it. A
    // code without an entry in MINIMOS gets a minimum of zero.
    return guardar(inicio, "materiales", { codigo, nombre, unidad, minimo: datos.MINIMOS[codigo] ?? 0 });
  }

  function despejar(): Hecho[] {
    const registradas = "2026-05-25";
    const restricciones = datos.RESTRICCIONES.flatMap(({ tarea: actividad, ...restriccion }): Hecho[] => {
      let id = "";
      const registrar = (hoy: string) => {
        id = guardar(hoy, "restricciones", { ...restriccion, actividad, responsable: personas[0] });
      };
      // Only some restrictions carry liberada. Its text serves as the evidence, and the release
      // happens on the hasta date; without it the restriction stays open.
      const evidencia = "liberada" in restriccion ? restriccion.liberada : null;
      const liberar = (hoy: string) => void operar(hoy, "liberar", { tabla: "restricciones", id, evidencia });
      const liberada = evidencia ? [{ fecha: restriccion.hasta, hacer: liberar }] : [];
      return [{ fecha: registradas, hacer: registrar }, ...liberada];
    });
    const necesidades = datos.NECESIDADES.map(({ tarea: actividad, material, ...necesidad }) => ({
      fecha: CORTE,
      hacer: (hoy: string) =>
        void guardar(hoy, "necesidades", {
          ...necesidad,
          actividad,
          material: materialDe(material),
          almacen,
        }),
    }));
    return [...restricciones, ...necesidades];
  }

  /** Equipos, documentos y subcontratos, y lo que hubo que corregir en el terreno. */
  function anotar(): Hecho[] {
    const insumos = new Map(db.listado("recursos").map(({ cod, desc }) => [cod, desc]));
    const registrar = (hoy: string) => {
      for (const equipo of datos.EQUIPOS) {
        guardar(hoy, "equipos", { ...equipo, nombre: insumos.get(equipo.codigo) });
      }
      for (const { tarea: actividad, codigo, nombre } of datos.DOCUMENTOS) {
        const referencia = `Expediente técnico, lámina ${codigo}`;
        const plano = { codigo, nombre, actividad, referencia, revision: "0", estado: "Vigente" };
        guardar(hoy, "documentos", { ...plano, fecha: inicio });
      }
    };
    // An incident is opened on its own date and, if it has a cerrada text, closed on its hasta
    // date with the same liberar operation that restrictions use.
    const incidencias = datos.INCIDENCIAS.flatMap(({ tarea: actividad, fecha, ...incidencia }): Hecho[] => {
      let id = "";
      const abrir = (hoy: string) => {
        id = guardar(hoy, "incidencias", { ...incidencia, actividad, responsable: responsableDe(actividad) });
      };
      const evidencia = "cerrada" in incidencia ? incidencia.cerrada : null;
      const cerrar = (hoy: string) => void operar(hoy, "liberar", { tabla: "incidencias", id, evidencia });
      return [{ fecha, hacer: abrir }, ...(evidencia ? [{ fecha: incidencia.hasta, hacer: cerrar }] : [])];
    });
    const contratar = (hoy: string) => {
      // Activities are read when the event runs, to copy the planned quantity and unit. The
      // additional group isn't there yet, since seguir adds it at the end, so a subcontract must
      // name a task of the original schedule.
      const tareas = leerGestion(sesion).actividades;
      for (const { tarea, ...subcontrato } of datos.SUBCONTRATOS) {
        const { id: actividad, cantidad, unidad } = tareas.find(({ codigo }) => codigo === tarea)!;
        guardar(hoy, "subcontratos", { ...subcontrato, actividad, cantidad, unidad, avance: 0, pagado: 0 });
      }
    };
    return [{ fecha: inicio, hacer: registrar }, ...incidencias, { fecha: "2026-05-25", hacer: contratar }];
  }
}
