// Una gestión de obra que se arma a base de operaciones, como en el programa.
import { sha256 } from "./huella";
import { type DocumentoGestion, fijar, gestionVacia } from "./modelo";
import type { Entrada } from "./modelo-lectores";
import { ACTIVIDAD_VACIA, type ActividadGestion, type TablaG } from "./modelo-tablas";
import { aplicarGestion } from "./operaciones";
import type { AccionGestion, ContextoGestion } from "./operaciones-borrador";

/** Lunes. */
export const LUNES = "2026-03-02";

export class GestionDePrueba {
  hoy = LUNES;
  g: DocumentoGestion = fijar(gestionVacia(LUNES));
  #n = 0;

  /** Devuelve el id de la operación, que es el del registro que crea. */
  operar(
    accion: AccionGestion,
    datos: Entrada,
    tabla?: TablaG,
    contexto: Partial<ContextoGestion> = {},
  ): string {
    const id = `operacion-${++this.#n}`;
    const operacion = { id, revision: this.g.revision, accion, tabla, datos };
    const { hoy } = this;
    const huella = sha256(JSON.stringify({ accion, tabla, datos }));
    const ahora = `${hoy}T15:00:00.000Z`;
    this.g = aplicarGestion(this.g, operacion, { autor: "Ana", ahora, hoy, huella, ...contexto });
    return id;
  }

  guardar(tabla: TablaG, datos: Entrada): string {
    return this.operar("guardar", datos, tabla);
  }

  /** Con un frente, un responsable, un almacén y un material. */
  static conBase() {
    const obra = new GestionDePrueba();
    const frente = obra.guardar("frentes", { codigo: "F1", nombre: "Torre A" });
    const responsable = obra.guardar("personas", { nombre: "Luis Paz", funcion: "Capataz" });
    const almacen = obra.guardar("almacenes", { codigo: "ALM", nombre: "Central" });
    const material = obra.guardar("materiales", {
      codigo: "CEM",
      nombre: "Cemento",
      unidad: "bol",
      minimo: 0,
    });
    const actividad = (codigo: string, datos: Entrada = {}) =>
      obra.guardar("actividades", {
        codigo,
        nombre: codigo,
        frente,
        responsable,
        cantidad: 100,
        unidad: "m3",
        duracion: 1,
        desde: LUNES,
        ...datos,
      });
    return { obra, frente, responsable, almacen, material, actividad };
  }
}

/** Una actividad ya leída, para calcular sin pasar por una operación. */
export const actividadDePrueba = (
  codigo: string,
  datos: Partial<ActividadGestion> = {},
): ActividadGestion => ({
  ...ACTIVIDAD_VACIA,
  id: codigo,
  codigo,
  nombre: codigo,
  frente: "f",
  responsable: "p",
  cantidad: 10,
  unidad: "m3",
  duracion: 1,
  ...datos,
});
