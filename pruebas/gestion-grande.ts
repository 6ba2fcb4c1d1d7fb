// La gestión de una obra con un año de partes diarios, siempre igual: para medir.
import { addDays } from "@marevia/shared/base/dates";
import { type DocumentoGestion, gestionVacia } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion, ParteGestion } from "@marevia/shared/gestion/modelo-tablas";
import { exportacionAvance } from "@marevia/shared/gestion/vinculos";
import type { ObraSesion } from "../src/main/db/sesion";

/**
 * Fills an open session with a management document of the requested size, using fixed dates and
 * values worked out from each index, so that repeated runs handle the same data. Ids come from a
 * class name and an index, which lets one list refer to another without looking anything up. The
 * document is assembled first, the progress rows are derived from its daily reports, and both are
 * then written through the same session.
 */
const INICIO = "2025-01-15";
/**
 * The class name is padded with zeros or cut to eight characters: uuid("act", 7) gives
 * act00000-0000-4000-8000-000000000007. Two classes that share their first eight characters would
 * produce the same ids.
 */
const uuid = (clase: string, n: number): string =>
  `${clase.padEnd(8, "0").slice(0, 8)}-0000-4000-8000-${String(n).padStart(12, "0")}`;

function actividades(cuantas: number): ActividadGestion[] {
  // Predecessors are named by codigo, not by id, and point to a lower index, so no cycle can form:
  // A39 follows A38, A40 follows A0 and A41 follows A40.
  return Array.from({ length: cuantas }, (_, i) => ({
    id: uuid("act", i),
    codigo: `A${i}`,
    nombre: `Vaciado de losa en el sector ${i % 40}`,
    frente: uuid("frente", i % 12),
    partida: "",
    responsable: uuid("persona", i % 30),
    cantidad: 1000,
    unidad: "m3",
    duracion: 1 + (i % 5),
    desde: INICIO,
    // Cadenas de cuarenta, cada una enlazada con la anterior.
    predecesoras: i === 0 ? "" : `A${i % 40 === 0 ? i - 40 : i - 1}`,
    sinRestriccion: false,
    projectUID: "",
    resumen: false,
    padre: "",
    orden: i,
    minutoInicio: 0,
    inicioReal: "",
    finReal: "",
    avanceDuracion: 0,
    restante: "",
  }));
}

/**
 * With the default 7000 reports over 1500 activities, the remainder gives the first 1000
 * activities five reports and the others four.
 */
const parte = (i: number, cuantas: number): ParteGestion => ({
  id: uuid("parte", i),
  actividad: uuid("act", i % cuantas),
  compromiso: "",
  fecha: addDays(INICIO, i % 300),
  cantidad: 1 + (i % 7),
  horas: 8,
  equipo: "",
  horasEquipo: 0,
  responsable: uuid("persona", i % 30),
  evidencia: `Cuaderno de campo, folio ${i}`,
  estado: "Confirmado",
  avanceExportado: true,
  autor: "Ana Rojas Quispe",
  confirmadoEn: "2025-06-01T15:00:00.000Z",
  avanceId: uuid("avance", i),
});

/** Deja en la obra esa gestión, con el avance de cada parte en Avances. */
export function ponerGestionGrande(sesion: ObraSesion, { tareas = 1500, partes = 7000 } = {}): void {
  const lista = (clase: string, cuantos: number, datos: object) =>
    Array.from({ length: cuantos }, (_, i) => ({
      id: uuid(clase, i),
      codigo: `${clase}${i}`,
      nombre: clase,
      ...datos,
    }));
  // The 12 frentes and 30 personas match the remainders used for activities and reports; shorter
  // lists would leave references to ids that are not there.
  const base: DocumentoGestion = {
    ...gestionVacia(INICIO),
    revision: partes * 3,
    frentes: lista("frente", 12, { sector: "" }) as never,
    personas: lista("persona", 30, { especialidad: "", funcion: "Capataz" }) as never,
    materiales: lista("material", 300, { unidad: "bol", minimo: 0 }) as never,
    almacenes: lista("almacen", 2, { ubicacion: "" }) as never,
    actividades: actividades(tareas),
    partes: Array.from({ length: partes }, (_, i) => parte(i, tareas)),
    movimientos: Array.from({ length: 300 }, (_, i) => ({
      id: uuid("mov", i),
      tipo: "Inicial" as const,
      material: uuid("material", i),
      almacen: uuid("almacen", 0),
      destino: "",
      actividad: "",
      cantidad: 10_000,
      valor: 1_000_000,
      fecha: INICIO,
      documento: `G-${i}`,
      referencia: "",
      compra: "",
      reserva: "",
    })),
    auditoria: Array.from({ length: partes * 3 }, (_, i) => ({
      id: uuid("evento", i),
      fecha: "2025-06-01T15:00:00.000Z",
      autor: "Ana Rojas Quispe",
      accion: "confirmar_parte",
      detalle: uuid("parte", i),
      huella: "0".repeat(64),
    })),
  };
  const avances = base.partes.map(p => ({ id: p.avanceId!, ...exportacionAvance(base, p.id, "Ana")! }));
  sesion.aplicarOperacion("Gestión", { avances }, {});
  // The revision goes both inside the JSON and in its own parameter, taken from the same object so
  // that the two agree.
  sesion.db.sql.ejecutar("INSERT INTO gestion_estado VALUES (1, ?, ?)", JSON.stringify(base), base.revision);
}
