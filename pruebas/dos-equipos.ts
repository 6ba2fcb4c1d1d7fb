// Varios escriben y borran partidas y avances, cierran y reabren meses, y registran la gestión de la obra.
import type { FilaParcial } from "../src/main/db/filas/filas-db";
import type { MotorSql } from "../src/main/db/filas/sqlite";
import { gestionNube } from "../src/main/servicios/gestion/nube";
import { leerGestion } from "../src/main/servicios/gestion/servicio";
import { inventar, Partida, Persona } from "./varios-equipos";

const DE_NUMEROS: readonly string[] = ["metd", "cant"];
const tablaDe = (id = "") => (id.startsWith("p") ? "partidas" : "avances");
const MESES = ["2026-03-10", "2026-04-10"];
const fechaDe = (id: string) => MESES[id < "a4" ? 0 : 1];

class EnObra extends Persona {
  readonly tablas = ["partidas", "avances", "cierres", "adjuntos"];
  readonly columnas = ["desc", "und", "metd", "resp", "doc", "cant", "codigo", "version", "nombre"];

  readonly acciones: Persona["acciones"] = {
    empieza: inicio => this.sesion.guardarFilas("proyecto", [{ id: "proyecto", inicio, plazo: 300 }]),
    /** En una fila, o en varias a la vez: cada una con el suyo. */
    escribe: (columna = "", n, ...ids) => {
      const tabla = tablaDe(ids[0]);
      const filas = [...new Set(ids)].map((id, i): FilaParcial => {
        const valor = Number(n) + i / 10;
        const nueva = tabla === "avances" &&
          !this.db.obtener(tabla, id) && { fecha: fechaDe(id), estado: "Aprobado" };
        return { id, ...nueva, [columna]: DE_NUMEROS.includes(columna) ? valor : `v${valor}` };
      });
      this.sesion.guardarFilas(tabla, filas);
    },
    borra: (...ids) => {
      const tabla = tablaDe(ids[0]);
      const estan = [...new Set(ids)].filter(id => this.db.obtener(tabla, id));
      this.sesion.borrarFilas(tabla, estan);
    },
    /** Un sustento, a una fila que está. */
    adjunta: (n, id = "") => {
      const ref_tbl = tablaDe(id);
      if (!this.db.obtener(ref_tbl, id)) return;
      this.sesion.guardarFilas("adjuntos", [{ id: `s${n}`, ref_tbl, ref_id: id, nombre: `${n}.pdf` }]);
    },
    cierra: n => {
      // Sin los datos del proyecto, que quizá no llegaron, el programa no cierra. Cada cierre es otra fila.
      if (!this.db.obtener("proyecto", "proyecto") || this.db.obtenerDb("cierres", `c${n}`)) return;
      const per = this.db.contar("cierres") + 1;
      const registro = [{ id: `r${n}`, accion: "Cierre", per }];
      const filas = {
        cierre_detalle: [{ id: `d${n}`, per }],
        cierres: [{ id: `c${n}`, per, estado: "Cerrado", version: `v${n}`, neto: Number(n) }],
      };
      this.sesion.aplicarOperacion("Cerrar", { ...filas, registro }, {});
    },
    reabre: n => {
      const ultimo = this.db.listado("cierres").at(-1);
      if (!ultimo) return;
      const { id, per } = ultimo;
      const detalle = this.db.listado("cierre_detalle").filter(fila => fila.per === per);
      const registro = [{ id: `r${n}`, accion: "Reapertura", per }];
      const borrar = { cierre_detalle: detalle.map(({ id }) => id), cierres: [id] };
      this.sesion.aplicarOperacion("Reabrir", { registro }, borrar);
    },
    /** En el cuaderno, con el número que sigue; puede citar lo último que anotó alguien. */
    anota: (n, aQuien) => {
      const asientos = this.db.listado("bitacora");
      const asiento = Math.max(0, ...asientos.map(fila => fila.asiento ?? 0)) + 1;
      const citado = asientos.findLast(({ resp }) => resp === aQuien);
      const registro = { ref: `CDI-${asiento}`, fecha: MESES[0], asiento, enlazado: citado?.asiento };
      this.sesion.guardarFilas("bitacora", [{ id: `asiento-${n}`, resp: this.nombre, ...registro }]);
    },
    registra: async n => {
      // El programa espera su turno: lo hace otro día.
      if (this.subiendo) return;
      const { revision } = leerGestion(this.sesion);
      const datos = { codigo: `F${n}`, nombre: `F${n}` };
      await gestionNube.operar(this.sesion, {
        id: `op-${n}`,
        revision,
        accion: "guardar",
        tabla: "frentes",
        datos,
      });
    },
    nombra: (quien = "", rol = "") => this.partida.darRol(this.nombre, quien, rol),
  };

  /**
   * De cada cita del cuaderno, el asiento que tiene ese número; si alguien lo borró, ninguno. Y los que no tienen uno solo
   * suyo.
   */
  #citas(): string[] {
    const asientos = this.db.listado("bitacora");
    const con = (numero: number | null) =>
      asientos.flatMap(({ id, asiento }) => (numero !== null && asiento === numero ? id : []));
    return asientos.flatMap(({ id, asiento, enlazado }) => [
      ...con(enlazado).map(citado => `${id} cita ${citado}`),
      ...(con(asiento).length > 1 ? [`${con(asiento).join(" y ")} con el mismo número`] : []),
    ]);
  }

  /** Un mes cerrado tiene un solo cierre, con su detalle y lo que tenía al cerrarlo. */
  override lugares = (): string[] => {
    const [avances, cierres] = [this.db.listado("avances"), this.db.listado("cierres")];
    const deCierres = [...cierres, ...this.db.listado("cierre_detalle")];
    const cerrados = cierres.map(({ id, per }) => {
      const suyos = avances.filter(({ id }) => fechaDe(id) === MESES[Number(per) - 1]);
      const otros = deCierres.filter(otro => otro.per === per && otro.id !== id);
      return `${id} con ${[...suyos.map(({ id, cant }) => `${id} ${cant}`).sort(), ...otros.map(({ id }) => id)]}`;
    });
    return [...cerrados, ...this.#citas()];
  };
}

const PREPARAR = ["empieza 2026-03-01", "escribe desc 0 p1 p2 p3", "escribe cant 0 a1 a4"].map(
  paso => `Ana ${paso}`,
);

export const jugar = (SQL: MotorSql, guion: readonly string[]): Promise<string[]> =>
  new Partida(SQL, EnObra).jugar(PREPARAR, guion);

/** Lo más frecuente está más veces. */
const PASOS = [
  ...[
    "sube",
    "sube",
    "sube",
    "sube",
    "sube",
    "sube",
    "guarda",
    "cae",
    "muda",
    "deshace",
    "deshace",
    "rehace",
  ],
  ...[
    "escribe P N F",
    "escribe P N F",
    "escribe P N F",
    "escribe P N F F F",
    "borra F",
    "borra F F",
    "adjunta N F",
  ],
  ...["escribe A N M", "escribe A N M", "escribe A N M", "escribe A N M M M", "borra M"],
  ...["anota N", "anota N C", "cierra N", "reabre N", "registra N", "nombra Q R"],
];
const OPCIONES = {
  P: ["desc", "und", "metd"],
  F: ["p1", "p2", "p3", "p4", "p5"],
  A: ["resp", "doc", "cant"],
  M: ["a1", "a2", "a3", "a4", "a5"],
  Q: ["Beto", "Carla"],
  C: ["Ana", "Beto", "Carla"],
  R: ["admin", "residente", "supervisor", "presupuestista", "lector", "fuera"],
};

export const inventarGuion = (azar: () => number, pasos: number): string[] =>
  inventar(azar, pasos, PASOS, OPCIONES);
