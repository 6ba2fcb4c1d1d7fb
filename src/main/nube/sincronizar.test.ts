import { setTimeout } from "node:timers/promises";
import { NubeClient } from "@marevia/shared/nube/cliente";
import { SyncClient } from "@marevia/shared/nube/sincronizar";
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { ServidorNube } from "../../../pruebas/servidor-nube";
import { SCHEMA_VERSION } from "../db/filas/esquema";
import { ObraDb } from "../db/filas/obra-db";
import { DECIDIDO } from "../db/filas/remotas";
import { cargarSql, type MotorSql } from "../db/filas/sqlite";
import { crearAlmacen, encolarObra } from "./almacen";

const MINUTO = 60_000;
let motor: MotorSql;
let ahora: number;
let servidor: ServidorNube;
let a: Equipo;
let b: Equipo;

/** Un equipo con su copia de la obra compartida y su propio reloj. */
class Equipo {
  db: ObraDb;
  desfase = 0;

  constructor(
    readonly nombre: string,
    readonly clave = nombre,
  ) {
    this.db = ObraDb.crear(motor, { nodeId: nombre, appVersion: "1", now: () => ahora + this.desfase });
    this.db.setMeta({ cloud_obra_id: "puente" });
  }

  sincronizar(conexion = servidor.conexion) {
    const nube = new NubeClient("http://nube", conexion, async () => this.clave);
    return new SyncClient(nube, "puente", crearAlmacen(this.db), SCHEMA_VERSION).sincronizar();
  }

  /** El archivo como estaba: lo que se pierde si el programa se cae sin guardar. */
  volverA(imagen: Uint8Array): void {
    this.db = ObraDb.abrir(motor, imagen, {
      nodeId: this.nombre,
      appVersion: "1",
      now: () => ahora + this.desfase,
    });
  }

  editar(id: string, campos: object, tabla = "partidas"): void {
    ahora += MINUTO;
    this.db.escribir(tabla, { id, ...campos });
  }

  cerrar(per: number, partidas = 1): void {
    ahora += MINUTO;
    this.db.transaccion(() => {
      for (let i = 0; i < partidas; i++)
        this.db.escribir("cierre_detalle", { id: `d${per}-${i}`, per, cod: `${i}` });
      this.db.escribir("cierres", { id: `c${per}`, per, estado: "Cerrado" });
      this.db.escribir("registro", { id: `r${per}`, accion: "Cierre", per });
    });
  }

  reabrirMes(): void {
    ahora += MINUTO;
    this.db.transaccion(() => {
      for (const { id } of this.db.listarDonde("cierre_detalle", "per", 1))
        this.db.borrar("cierre_detalle", id);
      this.db.borrar("cierres", "c1");
      this.db.escribir("registro", { accion: "Reapertura", per: 1 });
    });
  }

  fila = (id: string, tabla = "partidas") => this.db.obtener(tabla, id);
  conflictos = () =>
    this.db
      .conflictos()
      .filter(({ visto }) => visto !== DECIDIDO)
      .map(({ tbl, row_id, ganador, perdedor, origen }) => ({
        fila: `${tbl} ${row_id}`,
        gana: JSON.parse(ganador),
        pierde: JSON.parse(perdedor),
        origen,
      }));
}

/** En ese orden, uno tras otro. */
async function suben(...equipos: readonly Equipo[]): Promise<void> {
  for (const equipo of equipos) await equipo.sincronizar();
}
/** El de la partida, como lo ve cada uno. */
const metrados = () => [a, b].map(equipo => equipo.fila("p")?.metd);

beforeAll(async () => void (motor = await cargarSql()));
beforeEach(async () => {
  ahora = Date.UTC(2026, 2, 1, 12);
  servidor = new ServidorNube(() => ahora);
  for (const usuario of ["aaaa", "bbbb", "cccc"]) servidor.cuentas.set(usuario, { usuario, ia: false });
  servidor.atender("PUT", "/api/v1/obras/puente", '{"nombre":"Puente","tipo":"obra"}', "aaaa");
  for (const otro of ["bbbb", "cccc"])
    servidor.atender("PUT", `/api/v1/obras/puente/miembros/${otro}`, '{"rol":"admin"}', "aaaa");
  a = new Equipo("aaaa");
  b = new Equipo("bbbb");
  a.db.escribir("proyecto", { id: "proyecto", inicio: "2026-01-01", plazo: 300 });
  a.editar("p", { cod: "01.01", desc: "Losa", metd: 10 });
  await a.sincronizar();
  await b.sincronizar();
});

describe("dos equipos editan sin conexión", () => {
  it("columnas distintas de una fila: los dos quedan con ambas y nada se pierde", async () => {
    a.editar("p", { desc: "Losa aligerada" });
    b.editar("p", { metd: 12 });
    await suben(a, b, a);
    for (const equipo of [a, b]) {
      expect(equipo.fila("p")).toMatchObject({ desc: "Losa aligerada", metd: 12 });
      expect([equipo.conflictos(), equipo.db.contarPendientes()]).toEqual([[], 0]);
    }
  });

  it.each([
    ["primero", "último"],
    ["último", "primero"],
  ])("la misma columna, con el cambio que sube %s más reciente: queda el más reciente", async quien => {
    const [antes, despues] = quien === "último" ? [a, b] : [b, a];
    antes.editar("p", { desc: "Vieja", metd: 11 });
    despues.editar("p", { desc: "Nueva" });
    await suben(a, b, a);
    expect([a, b].map(e => [e.fila("p")?.desc, e.fila("p")?.metd])).toEqual([
      ["Nueva", 11],
      ["Nueva", 11],
    ]);
    await suben(a, b);
    // Lo sabe quien lo perdió, y nadie más.
    const perdidos = antes.conflictos();
    expect([perdidos.length, despues.conflictos().length]).toEqual([1, 0]);
    // Solo difieren en lo que se perdió: recuperarlo no deshace el metrado.
    expect(perdidos[0]!.gana).toMatchObject({ desc: "Nueva", metd: 11 });
    expect(perdidos[0]!.pierde).toMatchObject({ desc: "Vieja", metd: 11 });
  });

  it.each([
    ["antes de subirlo", false],
    ["ya subido", true],
  ])(
    "quien lleva su archivo a otro equipo lee lo que escribió en el primero y perdió, %s",
    async (_, subido) => {
      a.editar("p", { metd: 11 });
      if (subido) await a.sincronizar();
      const otro = new Equipo("cccc", "aaaa");
      otro.volverA(a.db.exportar());
      b.editar("p", { metd: 12 });
      await b.sincronizar();
      otro.editar("p", { desc: "Losa aligerada" });
      await otro.sincronizar();
      expect(otro.conflictos()).toMatchObject([
        { fila: "partidas p", gana: { metd: 12 }, pierde: { metd: 11 } },
      ]);
      expect(b.conflictos()).toEqual([]);
    },
  );

  it("cada uno mira su mes: el que elige otro no cambia el de quien está escribiendo", async () => {
    const corte = ({ db }: Equipo) => db.obtener("proyecto", "proyecto")!.corte;
    b.editar("proyecto", { corte: 2 }, "proyecto");
    expect(b.db.contarPendientes()).toBe(0);
    a.editar("proyecto", { corte: 6, plazo: 310 }, "proyecto");
    await suben(b, a, b, a);
    expect([corte(a), corte(b), b.fila("proyecto", "proyecto")!.plazo]).toEqual([6, 2, 310]);
    expect([...a.conflictos(), ...b.conflictos()]).toEqual([]);
  });

  it("corregir otra columna no hace más nuevo lo que se escribió antes", async () => {
    a.editar("p", { metd: 11 });
    b.editar("p", { metd: 20 });
    a.editar("p", { desc: "Losa maciza" });
    await suben(b, a, b);
    for (const equipo of [a, b]) expect(equipo.fila("p")).toMatchObject({ metd: 20, desc: "Losa maciza" });
    expect([a.conflictos().map(c => c.pierde.metd), b.conflictos()]).toEqual([[11], []]);
  });

  it("lo que se escribió y se deshizo no tapa lo de otro", async () => {
    a.editar("p", { metd: 25 });
    b.editar("p", { metd: 99 });
    b.editar("p", { metd: 10 });
    await suben(b, a, b);
    expect(metrados()).toEqual([25, 25]);
  });

  it.each([false, true])(
    "nadie «pierde» lo que él mismo corrigió después (subido entretanto: %s)",
    async subido => {
      a.editar("p", { desc: "Losa aligerada", metd: 11 });
      if (subido) await a.sincronizar();
      b.editar("p", { metd: 20 });
      a.editar("p", { metd: 12 });
      await suben(b, a, b);
      expect(metrados()).toEqual([12, 12]);
      expect([a.conflictos(), b.conflictos().map(c => c.pierde.metd)]).toEqual([[], [20]]);
    },
  );

  it("dos filas de igual posición salen en el mismo orden en los dos, también al reescribir una", async () => {
    for (const id of ["y", "x"]) a.editar(id, { ord: 7 });
    b.editar("w", { ord: 7 });
    await suben(a, b, a);
    const orden = () =>
      [a, b].map(({ db }) =>
        db
          .listado("partidas")
          .map(({ id }) => id)
          .join(""),
      );
    expect(orden()).toEqual(["pwxy", "pwxy"]);
    a.editar("w", { desc: "Otra" });
    await a.sincronizar();
    await b.sincronizar();
    expect(orden()).toEqual(["pwxy", "pwxy"]);
  });

  it.each([true, false])(
    "de una fila que uno borra y otro cambia queda lo del que sube antes, y el otro lo sabe (la borra antes: %s)",
    async antes => {
      ahora += MINUTO;
      a.db.borrar("partidas", "p");
      b.editar("p", { metd: 12 });
      await suben(...(antes ? [a, b, a] : [b, a, b]));
      expect(metrados()).toEqual(antes ? [undefined, undefined] : [12, 12]);
      const perdido = [a, b].map(equipo =>
        equipo.conflictos().map(({ pierde }) => pierde.borrada ?? pierde.metd),
      );
      expect(perdido).toEqual(antes ? [[], [12]] : [[1], []]);
    },
  );

  it("quien escribió un valor, borró su fila y la trajo de vuelta sabe si otro lo reemplaza", async () => {
    const fila = b.fila("p")!;
    b.editar("p", { metd: 11 });
    ahora += MINUTO;
    b.db.borrar("partidas", "p");
    await b.sincronizar();
    b.editar("p", { ...fila, metd: 11 });
    a.editar("p", { metd: 17 });
    await suben(b, a, b);
    expect(metrados()).toEqual([17, 17]);
    expect([a.conflictos(), b.conflictos().map(c => c.pierde.metd)]).toEqual([[], [11]]);
  });

  it("dos traen de vuelta la fila que borraron: quien pierde lo que había escrito en ella lo sabe", async () => {
    const deB = b.fila("p")!;
    b.db.borrar("partidas", "p");
    a.editar("p", { desc: "Losa maciza" });
    const deA = a.fila("p")!;
    await a.sincronizar();
    a.db.borrar("partidas", "p");
    await suben(a, b);
    a.editar("p", deA);
    b.editar("p", deB);
    await suben(b, a);
    expect([a.fila("p")?.desc, b.fila("p")?.desc]).toEqual(["Losa", "Losa"]);
    expect([a.conflictos().map(c => c.pierde.desc), b.conflictos()]).toEqual([["Losa maciza"], []]);
  });

  it("lo que vuelve de la nube igual que aquí no cuenta como un cambio de otro", async () => {
    a.editar("p", { metd: 99 });
    a.editar("p", { metd: 10 });
    const version = a.db.versionTabla("partidas");
    await a.sincronizar();
    expect([a.db.versionTabla("partidas"), a.db.contarPendientes()]).toEqual([version, 0]);
  });
});

it("lo que se escribe mientras se juntan miles de cambios queda, y nada se ve a medias", async () => {
  const miles = Array.from({ length: 1200 }, (_, i) => `m${i}`);
  b.db.transaccion(() => {
    for (const id of miles) b.db.escribir("partidas", { id, cod: id, metd: 1 });
  });
  a.editar("p", { desc: "Losa aligerada" });
  await a.sincronizar();
  const termina = b.sincronizar();
  await setTimeout(50);
  expect(b.fila("p")?.desc).toBe("Losa");
  b.editar("p", { metd: 12 });
  b.db.borrar("partidas", "m7");
  await termina;
  await suben(a, b);
  for (const equipo of [a, b]) {
    expect(equipo.fila("p")).toMatchObject({ desc: "Losa aligerada", metd: 12 });
    expect([equipo.db.contar("partidas"), equipo.db.contarPendientes()]).toEqual([miles.length, 0]);
  }
});

describe("un período cerrado", () => {
  it("no se cierra sin los avances que otro registró: vuelve a quedar abierto con ellos", async () => {
    a.cerrar(1);
    b.editar("v", { fecha: "2026-01-10", cant: 5 }, "avances");
    await b.sincronizar();
    const { rechazos } = await a.sincronizar();
    expect(rechazos).toEqual([expect.stringContaining("ese cierre no incluye")]);
    expect([a.fila("c1", "cierres"), a.fila("d1", "cierre_detalle"), a.fila("r1", "registro")]).toEqual([
      null,
      null,
      null,
    ]);
    expect(a.fila("v", "avances")).toMatchObject({ cant: 5 });
    expect(a.conflictos().map(c => c.fila)).toEqual(["cierres c1"]);

    a.cerrar(1);
    expect((await a.sincronizar()).rechazos).toEqual([]);
    await b.sincronizar();
    expect(b.fila("c1", "cierres")).toMatchObject({ estado: "Cerrado" });
  });

  it("se reabre aunque otro siguiera trabajando, salvo que ya cerrara el siguiente", async () => {
    a.editar("v", { fecha: "2026-01-10", cant: 5 }, "avances");
    a.cerrar(1);
    await suben(a, b);
    b.editar("w", { fecha: "2026-02-10", cant: 8 }, "avances");
    await b.sincronizar();
    a.reabrirMes();
    a.editar("v", { cant: 6 }, "avances");
    expect((await a.sincronizar()).rechazos).toEqual([]);
    await b.sincronizar();
    expect([b.fila("c1", "cierres"), b.fila("v", "avances")?.cant]).toEqual([null, 6]);

    b.cerrar(1);
    await suben(b, a);
    b.cerrar(2);
    await b.sincronizar();
    a.reabrirMes();
    expect((await a.sincronizar()).rechazos).toEqual([expect.stringContaining("período posterior")]);
    expect(a.db.listado("cierres").map(({ per }) => per)).toEqual([1, 2]);
  });

  it("cerrado mientras baja el avance de otro, tampoco vale sin él", async () => {
    b.editar("v", { fecha: "2026-01-10", cant: 5 }, "avances");
    await b.sincronizar();
    let pedidos = 0;
    servidor.cortar = () => void (++pedidos === 1 && a.cerrar(1));
    expect((await a.sincronizar()).rechazos).toEqual([expect.stringContaining("ese cierre no incluye")]);
    expect(a.fila("c1", "cierres")).toBeNull();
    expect(a.fila("v", "avances")).toMatchObject({ cant: 5 });
  });

  it("cerrado en un servidor que volvió a un respaldo, se sabe todo lo que perdió una fila suya", async () => {
    a.editar("v", { fecha: "2026-01-10", cant: 5, doc: "1" }, "avances");
    await suben(a, b);
    const copia = servidor.copiar();
    b.editar("v", { doc: "de B" }, "avances");
    b.editar("v", { cant: 57 }, "avances");
    await b.sincronizar();
    a.editar("v", { doc: "de A" }, "avances");
    a.cerrar(1);
    servidor.restaurar(copia);
    await suben(a, b);
    expect(b.fila("v", "avances")).toMatchObject({ cant: 5, doc: "de A" });
    expect(b.conflictos().map(c => [c.pierde.cant, c.pierde.doc])).toEqual([[57, "de B"]]);
  });

  it("cerrado allí sin el avance que uno borró y un tercero tocó después, lo sabe quien lo había corregido", async () => {
    const c = new Equipo("cccc");
    a.editar("v", { fecha: "2026-01-10", cant: 5 }, "avances");
    await suben(a, b);
    const copia = servidor.copiar();
    a.editar("v", { cant: 57 }, "avances");
    ahora += MINUTO;
    b.db.borrar("avances", "v");
    await suben(a, c);
    c.editar("v", { doc: "de C" }, "avances");
    await suben(c, a);
    servidor.restaurar(copia);
    await b.sincronizar();
    b.cerrar(1);
    await suben(b, a);
    expect([a, b].map(equipo => equipo.fila("v", "avances"))).toEqual([null, null]);
    expect(a.conflictos().map(({ pierde }) => pierde.cant)).toEqual([57]);
  });

  it("no admite un avance nuevo: quien lo escribió lo lee entero, aunque otro escribiera también esa fila", async () => {
    a.editar("v", { fecha: "2026-03-10", cant: 11 }, "avances");
    b.editar("v", { fecha: "2026-03-10", cant: 12 }, "avances");
    a.editar("v", { fecha: "2026-01-10" }, "avances");
    b.cerrar(1);
    await suben(b, a);
    expect(a.fila("v", "avances")).toMatchObject({ fecha: "2026-03-10", cant: 12 });
    expect(a.conflictos().map(c => c.pierde)).toMatchObject([{ fecha: "2026-01-10", cant: 11 }]);
  });

  it("no admite después el cambio de una penalidad: queda en los conflictos de quien lo hizo", async () => {
    a.editar("m", { per: 1, monto: 100 }, "penalidades");
    await a.sincronizar();
    await b.sincronizar();
    a.cerrar(1);
    await a.sincronizar();
    b.editar("m", { monto: 50 }, "penalidades");
    await b.sincronizar();
    expect(b.fila("m", "penalidades")).toMatchObject({ monto: 100 });
    expect(b.conflictos()).toMatchObject([
      {
        fila: "penalidades m",
        gana: { monto: 100 },
        pierde: { monto: 50 },
        origen: expect.stringMatching(/^rechazada: La penalidad es del período 1/),
      },
    ]);
  });

  it("una obra que ya tiene cierres sube entera: los avances van antes que su cierre", async () => {
    servidor.atender("PUT", "/api/v1/obras/otra", '{"nombre":"Otra","tipo":"obra"}', "cccc");
    const c = new Equipo("cccc");
    c.db.setMeta({ cloud_obra_id: null });
    c.db.escribir("proyecto", { id: "proyecto", inicio: "2026-01-01", plazo: 300 });
    for (let i = 0; i < 2100; i++) c.db.escribir("planilla_avance", { id: `h${i}`, reg: "v" });
    c.db.escribir("avances", { id: "v", fecha: "2026-01-10" });
    c.cerrar(1);
    c.db.setMeta({ cloud_obra_id: "puente" });
    encolarObra(c.db);
    expect((await c.sincronizar()).rechazos).toEqual([]);
    expect(c.db.contar("planilla_avance")).toBe(2100);
  });
});

describe("la conexión se corta", () => {
  const cortarUna = (momento: "antes" | "despues", pedido: number) => {
    let van = 0;
    servidor.cortar = () => (++van === pedido ? momento : undefined);
  };

  it.each([1, 2].flatMap(pedido => [[pedido, "antes"] as const, [pedido, "despues"] as const]))(
    "en el pedido %i, %s de aplicarse: nada se pierde ni se repite",
    async (pedido, momento) => {
      a.editar("p", { metd: 12 });
      a.cerrar(1);
      cortarUna(momento, pedido);
      await expect(a.sincronizar()).rejects.toMatchObject({ codigo: "red" });
      a.editar("p", { desc: "Otra" });
      await a.sincronizar();
      await b.sincronizar();
      for (const equipo of [a, b]) {
        expect(equipo.fila("p")).toMatchObject({ metd: 12, desc: "Otra" });
        expect(equipo.fila("c1", "cierres")).toMatchObject({ estado: "Cerrado" });
        expect(equipo.conflictos()).toEqual([]);
      }
    },
  );

  it("el programa se cae sin guardar lo que ya subió: al volver lo sube otra vez sin efecto", async () => {
    a.editar("p", { metd: 12 });
    a.cerrar(1);
    const imagen = a.db.exportar();
    await a.sincronizar();
    await b.sincronizar();
    b.editar("v", { fecha: "2026-02-10", cant: 3 }, "avances");
    await b.sincronizar();
    a.volverA(imagen);
    await a.sincronizar();
    expect([a.fila("p")?.metd, a.fila("v", "avances")?.cant, a.fila("c1", "cierres")?.estado]).toEqual([
      12,
      3,
      "Cerrado",
    ]);
    expect([a.conflictos(), a.db.contarPendientes()]).toEqual([[], 0]);
  });
});

it.each([
  ["nadie más lo cambió", [], [[], []]],
  ["otro lo cambió antes", [1], [["borrada"], []]],
  ["otro lo cambió después", [3], [["borrada"], []]],
  ["otro lo cambió antes y después", [1, 3], [["borrada"], []]],
])(
  "lo que subió sin que el programa alcanzara a guardarlo, y después se borra: si %s, lo sabe quien pierde",
  async (_, cambia, pierden) => {
    a.editar("v", { par: "01.01", fecha: "2026-01-10", cant: 7, estado: "Aprobado" }, "avances");
    const sinSaberlo = a.db.exportar();
    await a.sincronizar();
    await b.sincronizar();
    a.volverA(sinSaberlo);
    const cambiar = (momento: number) =>
      cambia.includes(momento) && b.editar("v", { cant: momento }, "avances");
    cambiar(1);
    ahora += MINUTO;
    a.db.borrar("avances", "v");
    cambiar(3);
    await suben(b, a, b, a);
    const quedan = cambia.length > 0 ? [{ id: "v", cant: cambia.at(-1) }] : [];
    for (const { db } of [a, b]) {
      expect(db.listado("avances")).toMatchObject(quedan);
      expect(db.contarPendientes()).toBe(0);
    }
    const perdido = (equipo: Equipo) => equipo.conflictos().map(({ pierde }) => pierde.borrada && "borrada");
    expect([a, b].map(perdido)).toEqual(pierden);
  },
);

it.each([0, 1])(
  "un archivo anterior del mismo equipo no cierra el mes sin lo que ya subió, ni lo cierra dos veces: en el pedido %i",
  async pedido => {
    const anterior = a.db.exportar();
    /** Antes de sincronizar, o mientras sube y baja. */
    const alSincronizar = async (cerrar: () => void) => {
      a.volverA(anterior);
      a.editar("p", { desc: "Losa aligerada" });
      let pedidos = 0;
      if (pedido === 0) cerrar();
      servidor.cortar = () => void (++pedidos === pedido && cerrar());
      await a.sincronizar();
      servidor.cortar = () => undefined;
    };
    a.editar("v", { par: "01.01", fecha: "2026-01-10", cant: 50, estado: "Aprobado" }, "avances");
    await a.sincronizar();
    await alSincronizar(() => a.cerrar(1));
    expect([a.fila("v", "avances")?.cant, a.db.listado("cierres")]).toEqual([50, []]);
    expect(a.conflictos()).toContainEqual(expect.objectContaining({ fila: "cierres c1" }));

    a.cerrar(1);
    await a.sincronizar();
    ahora += MINUTO;
    await alSincronizar(() =>
      a.db.transaccion(() => a.db.escribir("cierres", { id: "otro", per: 1, estado: "Cerrado" })),
    );
    await suben(b, a);
    expect([a, b].map(({ db }) => db.listado("cierres").map(({ id }) => id))).toEqual([["c1"], ["c1"]]);
  },
);

describe("lo que no cuadra", () => {
  it("un sustento que el servidor no recibe no detiene lo demás, y se dice cuál es", async () => {
    const adjuntar = (id: string, bytes: number) =>
      a.db.escribir("adjuntos", {
        id,
        nombre: `${id}.pdf`,
        ref_tbl: "partidas",
        ref_id: "p",
        bytes: new Uint8Array(bytes),
      });
    a.editar("p", { metd: 11 });
    for (const [id, bytes] of [
      ["plano", 3000],
      ["foto", 500],
      ["acta", 600],
    ] as const)
      adjuntar(id, bytes);
    a.editar("p", { desc: "Losa aligerada" });
    b.editar("q", { cod: "02" });
    await b.sincronizar();
    const conLimite: typeof fetch = async (destino, opciones) =>
      String(opciones?.body ?? "").length > 3000
        ? new Response("<html>", { status: 413, headers: { "content-type": "text/html" } })
        : servidor.conexion(destino, opciones);
    for (const _ of [1, 2]) expect(await a.sincronizar(conLimite)).toMatchObject({ noCaben: ["plano.pdf"] });
    expect([a.fila("q")?.cod, a.db.contarPendientes()]).toEqual(["02", 1]);
    await b.sincronizar();
    expect(b.fila("p")).toMatchObject({ metd: 11, desc: "Losa aligerada" });
    expect(
      b.db
        .listado("adjuntos")
        .map(({ id }) => id)
        .sort(),
    ).toEqual(["acta", "foto"]);
    // Lo quita y se arrepiente; después lo cambia por otro más liviano, como se le pide.
    a.db.borrar("adjuntos", "plano");
    expect(await a.sincronizar(conLimite)).toMatchObject({ noCaben: [] });
    adjuntar("plano", 3000);
    expect(await a.sincronizar(conLimite)).toMatchObject({ noCaben: ["plano.pdf"] });
    a.db.borrar("adjuntos", "plano");
    adjuntar("liviano", 300);
    a.editar("p", { metd: 12 });
    expect(await a.sincronizar(conLimite)).toMatchObject({ noCaben: [] });
    expect(a.db.contarPendientes()).toBe(0);
    await b.sincronizar();
    expect([b.fila("p")?.metd, b.db.contar("adjuntos")]).toEqual([12, 3]);
  });

  it("si lo que falta bajar no cabe en una respuesta, baja por partes", async () => {
    for (const id of ["x", "y", "z"]) a.editar(id, { cod: id });
    await a.sincronizar();
    await b.sincronizar(async (destino, opciones) => {
      const limite = Number(new URL(String(destino)).searchParams.get("limite"));
      if (limite < 3) return servidor.conexion(destino, opciones);
      return new Response(" ".repeat(65 * 2 ** 20), { headers: { "content-type": "application/json" } });
    });
    expect(b.db.listado("partidas").map(({ id }) => id)).toEqual(["p", "x", "y", "z"]);
  });

  it.each([1, 2])("una respuesta vacía en el pedido %i no dice nada: se repite", async pedido => {
    a.editar("p", { metd: 12 });
    let van = 0;
    const conVacia: typeof fetch = async (...p) =>
      ++van === pedido ? Response.json({}) : servidor.conexion(...p);
    await expect(a.sincronizar(conVacia)).rejects.toThrow("llegó incompleta");
    b.editar("p", { desc: "Otra" });
    await suben(b, a, b);
    for (const equipo of [a, b]) expect(equipo.fila("p")).toMatchObject({ metd: 12, desc: "Otra" });
  });

  it("un servidor que siempre promete más y no da nada no retiene a nadie", async () => {
    let van = 0;
    const sinFin: typeof fetch = async (url, opciones) => {
      const respuesta = await servidor.conexion(url, opciones);
      if (opciones?.method !== "GET") return respuesta;
      if (++van > 9) throw new Error("Sigue pidiendo.");
      return Response.json({ ...(await respuesta.json()), filas: [], hasta: 1000 + van, mas: true });
    };
    await a.sincronizar(sinFin);
    expect(van).toBe(1);
  });

  it("un equipo con la fecha equivocada no sincroniza: perdería lo suyo y rechazaría lo ajeno", async () => {
    a.desfase = -3 * 24 * 60 * MINUTO;
    await expect(a.sincronizar()).rejects.toThrow(
      /es \d\d\/\d\d\/\d{4} \d\d:\d\d y la del servidor .*\d\. Corríjala/,
    );
  });

  it("lo escrito con la fecha adelantada no tapa lo que otro escribe cuando ya se corrigió", async () => {
    a.desfase = 3 * 24 * 60 * MINUTO;
    a.editar("p", { metd: 11 });
    a.editar("p", { desc: "Losa maciza" });
    a.desfase = 0;
    await suben(a, b);
    b.editar("p", { metd: 12 });
    await suben(b, a);
    for (const equipo of [a, b]) {
      expect(equipo.fila("p")).toMatchObject({ metd: 12, desc: "Losa maciza" });
      expect(equipo.conflictos()).toEqual([]);
    }
  });

  it("lo escrito con la fecha del servidor adelantada llega a todos, y después se puede cambiar", async () => {
    const adelanto = 3 * 24 * 60 * MINUTO;
    ahora += adelanto;
    a.editar("p", { metd: 11, desc: "Losa maciza" });
    a.editar("q", { cod: "02", metd: 5 });
    a.editar("v", { cant: 7 }, "avances");
    await a.sincronizar();
    b.editar("p", { und: "m2" });
    ahora -= adelanto;
    await suben(b, a);
    a.editar("p", { metd: 12 });
    b.editar("q", { metd: 6 });
    b.editar("p", { metd: 13 });
    b.db.borrar("avances", "v");
    await suben(a, b, a);
    for (const equipo of [a, b]) {
      expect(equipo.fila("p")).toMatchObject({ metd: 13, desc: "Losa maciza", und: "m2" });
      expect([equipo.fila("q")!.metd, equipo.db.contar("avances")]).toEqual([6, 0]);
    }
    expect([a, b].map(equipo => equipo.conflictos().map(({ pierde }) => pierde.metd))).toEqual([[12], []]);
  });

  it("una fila recibida que no vale queda en Conflictos y las demás entran; con una a medias no se usa nada", async () => {
    const { cambios } = servidor.obras.get("puente")!;
    const llega = (fila: object) => {
      const hlc = `${ahora}:0000:zzzz`;
      cambios.push({ tbl: "partidas", hlc, deleted: 0, ...fila } as never);
    };
    llega({ id: "x", data: { metd: {} } });
    llega({ tbl: "proyecto", id: "otro", data: { nombre: "Otro" } });
    llega({ id: "z", data: { metd: 3 } });
    await a.sincronizar();
    expect([a.fila("x"), a.fila("z")?.metd, a.db.contar("proyecto")]).toEqual([null, 3, 1]);
    expect(a.conflictos().map(c => c.origen)).toEqual(
      Array(2).fill(expect.stringMatching(/^Esta fila llegó de la nube y no se usó/)),
    );
    llega({ id: "y", data: { metd: 4 } });
    for (const aMedias of [
      { data: { metd: 5 } },
      { id: "z" },
      { id: "z", deleted: null, data: { metd: 5 } },
    ]) {
      llega(aMedias);
      await expect(a.sincronizar()).rejects.toThrow("llegó incompleta");
      cambios.pop();
    }
    expect(a.fila("y")).toBeNull();
  });

  it("un servidor restaurado de un respaldo recupera lo que los equipos ya tenían", async () => {
    const copia = servidor.copiar();
    a.editar("p", { metd: 12 });
    b.editar("q", { cod: "02" });
    await suben(a, b, a);
    servidor.restaurar(copia);
    b.editar("q", { desc: "Nueva" });
    await suben(a, b, a);
    for (const equipo of [a, b]) {
      expect([equipo.fila("p")?.metd, equipo.fila("q")?.desc]).toEqual([12, "Nueva"]);
      expect(equipo.conflictos()).toEqual([]);
    }
  });

  it("quien quitó un sustento y ya no puede escribir sabe que vuelve si el servidor lo había olvidado", async () => {
    const respaldo = servidor.copiar();
    b.editar("pdf", { ref_tbl: "partidas", ref_id: "p", nombre: "plano.pdf" }, "adjuntos");
    await suben(b, a);
    ahora += MINUTO;
    b.db.borrar("adjuntos", "pdf");
    servidor.restaurar(respaldo);
    servidor.obras.get("puente")!.miembros.set("bbbb", "lector");
    await suben(b, a, b);
    expect(b.fila("pdf", "adjuntos")).not.toBeNull();
    expect(b.conflictos()).toMatchObject([{ fila: "adjuntos pdf", pierde: { borrada: 1 } }]);
  });

  it.each([
    ["antes", true],
    ["después", false],
  ])(
    "una fila borrada y traída de vuelta sigue en los dos si sube %s de que el servidor vuelva a un respaldo",
    async (_, sube) => {
      const copia = servidor.copiar();
      const fila = a.fila("p")!;
      ahora += MINUTO;
      a.db.borrar("partidas", "p");
      await suben(a, b);
      a.editar("p", fila);
      if (sube) await a.sincronizar();
      servidor.restaurar(copia);
      await suben(a, b, a);
      expect(metrados()).toEqual([10, 10]);
    },
  );

  it("lo que se escribió y se deshizo no tapa lo de otro, aunque el servidor vuelva a un respaldo", async () => {
    const copia = servidor.copiar();
    b.editar("p", { metd: 20 });
    a.editar("p", { metd: 99 });
    a.editar("p", { metd: 10 });
    a.editar("p", { und: "m2" });
    await suben(a, b);
    servidor.restaurar(copia);
    await suben(b, a, b);
    expect(metrados()).toEqual([20, 20]);
  });

  it("un servidor restaurado dos veces: quien perdió su valor sin que lo vieran lo sabe una vez", async () => {
    const copias = [servidor.copiar(), servidor.copiar()];
    a.editar("p", { metd: 11 });
    await a.sincronizar();
    b.editar("p", { metd: 20 });
    await b.sincronizar();
    for (const copia of copias) {
      servidor.restaurar(copia);
      await b.sincronizar();
      b.editar("p", { metd: Number(b.fila("p")!.metd) + 1 });
      await b.sincronizar();
    }
    await suben(a, b);
    expect(metrados()).toEqual([22, 22]);
    expect([a.conflictos().map(c => c.pierde.metd), b.conflictos()]).toEqual([[11], []]);
  });

  it("lo confirmado de una fila que se siguió editando también vuelve a un servidor restaurado", async () => {
    const copia = servidor.copiar();
    a.editar("p", { desc: "Losa maciza" });
    let enMedio = true;
    await a
      .sincronizar(async (url, opciones) => {
        if (opciones?.method === "POST" && enMedio) a.editar("p", { metd: 27 });
        if (opciones?.method === "POST" && !enMedio) throw new TypeError("fetch failed");
        enMedio &&= opciones?.method !== "POST";
        return servidor.conexion(url, opciones);
      })
      .catch(() => {});
    servidor.restaurar(copia);
    await suben(a, b);
    for (const equipo of [a, b]) expect(equipo.fila("p")).toMatchObject({ desc: "Losa maciza", metd: 27 });
  });

  it("lo que se deshizo sin saber si había subido queda deshecho, aunque el servidor vuelva a un respaldo", async () => {
    const alPerderLaRespuesta: typeof fetch = async (url, opciones) => {
      const respuesta = await servidor.conexion(url, opciones);
      if (opciones?.method === "POST") throw new TypeError("fetch failed");
      return respuesta;
    };
    a.editar("p", { metd: 99 });
    await a.sincronizar(alPerderLaRespuesta).catch(() => {});
    a.editar("p", { metd: 10 });
    // La segunda vez, con lo que ya subió y sus sellos.
    for (const _ of [1, 2]) {
      const copia = servidor.copiar();
      servidor.restaurar(copia);
      await suben(a, b);
      expect(metrados()).toEqual([10, 10]);
    }
  });

  it("el valor al que se volvió es el último, aunque el respaldo del servidor ya lo tuviera de antes", async () => {
    a.editar("p", { metd: 19 });
    await a.sincronizar();
    const copia = servidor.copiar();
    a.editar("p", { metd: 34 });
    await suben(a, b);
    a.editar("p", { metd: 19 });
    await a.sincronizar();
    servidor.restaurar(copia);
    await suben(a, b, a);
    expect(metrados()).toEqual([19, 19]);
  });

  it("sin novedades, la obra no queda con cambios por guardar", async () => {
    await a.sincronizar();
    const { version } = a.db;
    await a.sincronizar();
    expect(a.db.version).toBe(version);
  });
});
