import { rmSync } from "node:fs";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import { ObraSesion } from "./sesion";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
let obra: ObraSesion;
let cambios: string[][];

beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));
beforeEach(() => {
  obra = ObraSesion.nueva(ctx);
  cambios = [];
  obra.on("cambio", ({ tablas }) => cambios.push(tablas));
});

/** Período 1 cerrado: enero de 2026. */
const cerrarEnero = () =>
  obra.aplicarOperacion(
    "Cerrar período",
    { proyecto: [{ id: "proyecto", inicio: "2026-01-10" }], cierres: [{ per: 1, estado: "Cerrado" }] },
    {},
  );

describe("qué tablas admite la vía general", () => {
  it.each([
    ["constructor", "Tabla desconocida: constructor"],
    ["planilla_avance", "La planilla de sustento se edita en su panel"],
    ["cierres", "La tabla Cierres solo se escribe con las operaciones de cierre."],
    ["registro", "El Registro solo lo escribe Marevia al cerrar, reabrir, aprobar o aplicar una propuesta."],
  ])("%s: %s", (tabla, mensaje) => {
    expect(() => obra.guardarFilas(tabla, [])).toThrow(mensaje);
    expect(() => obra.borrarFilas(tabla, ["x"])).toThrow(mensaje);
    expect(() => obra.reordenar(tabla, ["x"])).toThrow(mensaje);
  });

  it("la fila del proyecto es una sola: ni se borra ni se edita en lote", () => {
    expect(() => obra.borrarFilas("proyecto", ["proyecto"])).toThrow(
      "No se pueden borrar filas de Proyecto.",
    );
    expect(() => obra.editarLote("proyecto", [], [], "x")).toThrow("no admite ediciones en lote");
    obra.guardarFilas("proyecto", [{ id: "otro", nombre: "Colegio" }]);
    expect([obra.nombre, obra.db.contar("proyecto")]).toEqual(["Colegio", 1]);
  });
});

describe("guardar", () => {
  it("un código debe existir en su tabla; donde es un aviso, se guarda igual", () => {
    obra.guardarFilas("partidas", [
      { tipo: "Partida", cod: "01" },
      { tipo: "Título", cod: "T" },
    ]);
    obra.guardarFilas("recursos", [{ cod: "M1", desc: "Cemento" }]);
    expect(() => obra.guardarFilas("apu", [{ par: "T", rec: "M1" }])).toThrow(
      '"T" no está en la lista de partidas',
    );
    obra.guardarFilas("apu", [{ par: "'01", rec: "M1" }]);
    const { ids, avisos } = obra.guardarFilas("partidas", [{ tipo: "Partida", cod: "02", subp: "S9" }]);
    expect(avisos).toEqual([{ id: "", campo: "Subpresupuesto", mensaje: expect.stringContaining('"S9"') }]);
    expect(obra.db.obtener("partidas", ids[0]!)!.subp).toBe("S9");
    expect(obra.opcionesFuente("partidas")).toEqual(["01", "02"]);
  });

  it("quitar la moneda dice que sin ella no se valoriza", () => {
    const avisos = (moneda: string | null) =>
      obra.guardarFilas("proyecto", [{ id: "proyecto", moneda }]).avisos;
    expect([avisos("USD"), avisos(null).map(({ campo }) => campo)]).toEqual([[], ["Moneda"]]);
  });

  it("otra utilidad con el contrato aprobado dice que también cambia su monto, salvo que use otras tasas", () => {
    const avisos = (proyecto: object) =>
      obra.guardarFilas("proyecto", [{ id: "proyecto", ...proyecto }]).avisos.map(({ campo }) => campo);
    expect(avisos({ ut: 0.05 })).toEqual([]);
    obra.db.escribir("contrato", { cod: "01", origen: "Base", estado: "Aprobado" });
    expect([avisos({ ut: 0.08 }), avisos({ ut: 0.08 })]).toEqual([["Utilidad"], []]);
    for (const fijadas of [
      { pie_modo: "Pie por subpresupuesto" },
      { pie_modo: null, oferta_ggf: 1, oferta_ut: 0.08 },
    ]) {
      avisos(fijadas);
      expect(avisos({ ut: 0.1 })).toEqual([]);
      avisos({ ut: 0.08 });
    }
  });

  it("cambiar la unidad de un recurso pide revisar lo cotizado, también al volver a la de antes", () => {
    obra.guardarFilas("recursos", [{ id: "mt", cod: "MT1", und: "bls" }]);
    const avisos = (und: string) => obra.guardarFilas("recursos", [{ id: "mt", und }]).avisos;
    expect(avisos("bol")).toEqual([]);
    obra.guardarFilas("cotizaciones", [{ rec: "MT1", precio: 25 }]);
    for (const und of ["kg", "bol"])
      expect(avisos(und)).toMatchObject([
        { campo: "Unidad", mensaje: expect.stringContaining(`por ${und}:`) },
      ]);
  });

  describe("cambiar un código", () => {
    beforeEach(() => {
      obra.guardarFilas("recursos", [{ id: "mt", cod: "MT1", desc: "Cemento" }]);
      obra.guardarFilas("partidas", [
        { id: "a", tipo: "Partida", cod: "01", desc: "Muro" },
        { id: "b", tipo: "Partida", cod: "02", desc: "Losa" },
      ]);
      obra.guardarFilas("apu", [{ par: "01", rec: "MT1" }]);
      obra.guardarFilas("metrados", [{ par: "01", cdir: 5 }]);
    });
    const suyas = () => [...obra.db.listado("apu"), ...obra.db.listado("metrados")].map(({ par }) => par);
    const cambiar = (id: string, fila: object, tabla = "partidas") =>
      obra.guardarFilas(tabla, [{ id, ...fila }]).avisos.map(({ mensaje }) => mensaje);

    it("lleva su análisis y sus metrados, y deshacerlo los devuelve", () => {
      expect([cambiar("a", { cod: "07" }), suyas()]).toEqual([[], ["07", "07"]]);
      expect([cambiar("mt", { cod: "MT9" }, "recursos"), obra.db.listado("apu")[0]!.rec]).toEqual([
        [],
        "MT9",
      ]);
      obra.deshacer();
      obra.deshacer();
      expect([suyas(), obra.db.listado("apu")[0]!.rec]).toEqual([["01", "01"], "MT1"]);
    });

    it("escrito con otras mayúsculas, lo suyo también lo sigue", () => {
      expect([cambiar("b", { cod: "p2" }), cambiar("b", { cod: "P2" })]).toEqual([[], []]);
      obra.guardarFilas("apu", [{ par: "P2", rec: "MT1" }]);
      cambiar("b", { cod: "p2" });
      cambiar("mt", { cod: "mt1" }, "recursos");
      expect(obra.db.listado("apu").map(({ par, rec }) => [par, rec])).toEqual([
        ["01", "mt1"],
        ["p2", "mt1"],
      ]);
    });

    it("los que se intercambian de una vez llevan cada uno lo suyo, y el contrato lo dice", () => {
      obra.guardarFilas("apu", [{ par: "02", rec: "MT1", cant: 2 }]);
      obra.db.escribir("contrato", { item: "01.01", cod: "01" });
      const { avisos } = obra.guardarFilas("partidas", [
        { id: "a", cod: "02" },
        { id: "b", cod: "01" },
      ]);
      expect([avisos.map(({ mensaje }) => mensaje), suyas()]).toEqual([
        [expect.stringContaining("Contrato (01.01)")],
        ["02", "01", "02"],
      ]);
    });

    it.each([
      ["se intercambian", ["a 02", "b 01"], { a: 1, b: 2, c: 3 }],
      ["se corren desde el primero", ["a 02", "b 03", "c 04"], { a: 1, b: 2, c: 3 }],
      ["se corren para una nueva", ["n 01", "a 02", "b 03", "c 04"], { a: 1, b: 2, c: 3, n: null }],
      ["tres pasan por el mismo", ["a 02", "c 02", "b 07", "c 03"], { a: 1, b: 2, c: 3 }],
      ["se corrige el que ya estaba en uso", ["a 02", "a 07"], { a: 1, b: 2, c: 3 }],
      ["se vacía antes de escribirlo", ["a", "a 07"], { a: 1, b: 2, c: 3 }],
      ["se borra la otra fila", ["a 02", "-b", "a 07"], { a: 2, c: 3 }],
    ])("celda por celda, %s: cada una termina con lo suyo, y se deshace", (_, pasos, esperado) => {
      obra.guardarFilas("partidas", [{ id: "c", tipo: "Partida", cod: "03", desc: "Viga" }]);
      const lineas = ["01", "02", "03"].map((par, i) => ({ par, rec: "MT1", cant: i + 1 }));
      obra.editarLote("apu", lineas, [obra.db.listado("apu")[0]!.id], "Análisis");
      const cantidades = () => {
        const de = new Map(obra.db.listado("apu").map(({ par, cant }) => [par, cant]));
        return Object.fromEntries(
          obra.db.listado("partidas").map(({ id, cod }) => [id, de.get(cod) ?? null]),
        );
      };
      const antes = cantidades();
      for (const paso of pasos) {
        const [id, cod = null] = paso.split(" ");
        if (id === "-b") obra.borrarFilas("partidas", ["b"]);
        else obra.guardarFilas("partidas", [id === "n" ? { id, tipo: "Partida", cod } : { id, cod }]);
      }
      expect(cantidades()).toEqual(esperado);
      obra.deshacer();
      obra.rehacer();
      expect(cantidades()).toEqual(esperado);
      for (const _ of pasos) obra.deshacer();
      expect(cantidades()).toEqual(antes);
    });

    it.each<[string, () => unknown]>([
      ["se corrige su nombre", () => cambiar("a", { desc: "Muro de ladrillo" })],
      [
        "se hace algo que no se deshace",
        () => obra.aplicarOperacion("Operación", { cobros: [{ per: 1 }] }, {}),
      ],
    ])("entre los dos códigos que se intercambian %s, y cada una termina con lo suyo", (_, entreTanto) => {
      cambiar("a", { cod: "02" });
      entreTanto();
      cambiar("b", { cod: "01" });
      expect(suyas()).toEqual(["02", "02"]);
    });

    it("de una partida contratada dice que el contrato sigue con el anterior", () => {
      obra.db.escribir("contrato", { item: "01.01", cod: "01" });
      expect(cambiar("a", { cod: "07" })).toEqual([
        expect.stringContaining("todavía lo usan: Contrato (01.01)"),
      ]);
    });

    it("de una partida que ya es otra, o a un código que ya tiene lo suyo, dice qué sigue con el anterior", () => {
      const aviso = expect.stringContaining("todavía lo usan: APU");
      expect([cambiar("a", { cod: "07", desc: "Piso" }), suyas()]).toEqual([[aviso], ["01", "01"]]);
      obra.deshacer();
      obra.guardarFilas("apu", [{ par: "02", rec: "MT1" }]);
      obra.borrarFilas("partidas", ["b"]);
      expect([cambiar("a", { cod: "02" }), suyas()]).toEqual([[aviso], ["01", "02", "01"]]);
    });
  });

  it("cambiar solo el período de corte no deja paso que deshacer; elegir la base de índices sí, y trae sus códigos", () => {
    obra.guardarFilas("proyecto", [{ corte: 3 }]);
    expect([obra.historial.puedeDeshacer, obra.db.obtener("proyecto", "proyecto")!.corte]).toEqual([
      false,
      3,
    ]);
    obra.guardarFilas("proyecto", [{ base_io: "1992" }]);
    expect(obra.db.contar("iu")).toBe(78 + 7);
    obra.deshacer();
    expect(obra.db.contar("iu")).toBe(78);
  });

  it("un monto fijado a mano se libera cuando su tramo cambia de partida o de porcentaje", () => {
    obra.db.escribir("contrato", { cod: "01" });
    obra.db.escribir("contrato", { cod: "02" });
    const id = obra.db.escribir("programa", { par: "01", pct: 0.5, monto_fijo: 900 }).id;
    const monto = () => obra.db.obtener("programa", id)!.monto_fijo;
    obra.guardarFilas("programa", [{ id, par: "01 ", pct: 0.5 + 1e-12, ini: 2 }]);
    expect(monto()).toBe(900);
    obra.guardarFilas("programa", [{ id, par: "02" }]);
    expect(monto()).toBeNull();
  });

  it("al reemplazar filas en un lote, la nueva no se une a la que se borra", () => {
    const { id } = obra.db.escribir("polinomica", { iu: "47", formula: "F1" });
    const { ids } = obra.editarLote("polinomica", [{ iu: "47" }], [id], "Reemplazar");
    expect(obra.db.listar("polinomica").map(f => f.id)).toEqual(ids);
  });

  it("el contenido congelado de una versión del programa no se cambia por aquí", () => {
    const id = obra.db.escribir("programa_version", { cod: "V1", snapshot: "{}" }).id;
    obra.guardarFilas("programa_version", [{ id, snapshot: "{}", motivo: "Ampliación" }]);
    expect(() => obra.guardarFilas("programa_version", [{ id, snapshot: "[]" }])).toThrow(
      "«Guardar como versión»",
    );
    expect(obra.db.obtener("programa_version", id)).toMatchObject({ snapshot: "{}", motivo: "Ampliación" });
  });
});

describe("varias tablas en un paso", () => {
  it("lo que escribe un paso vale para el siguiente, y un fallo deshace todos", () => {
    const pasos = (rec: string) => [
      { tabla: "recursos", filas: [{ cod: "M1" }] },
      { tabla: "partidas", filas: [{ tipo: "Partida", cod: "01" }] },
      { tabla: "apu", filas: [{ par: "01", rec }] },
    ];
    expect(() => obra.editarVarias("Importar", pasos("M2"))).toThrow("no está en la lista de recursos");
    expect([obra.db.contar("partidas"), obra.historial.puedeDeshacer, cambios]).toEqual([0, false, []]);
    const { ids } = obra.editarVarias("Importar", pasos("M1"));
    expect([Object.keys(ids), cambios]).toEqual([
      ["recursos", "partidas", "apu"],
      [["recursos", "partidas", "apu"]],
    ]);
    obra.deshacer();
    expect(["recursos", "partidas", "apu"].map(t => obra.db.contar(t))).toEqual([0, 0, 0]);
  });

  it("borrar un avance borra su planilla, y deshacer devuelve las dos", () => {
    const { id } = obra.db.escribir("avances", { ref: "A1" });
    obra.editarVarias("Sustento", [{ tabla: "planilla_avance", filas: [{ reg: id, cdir: 5 }] }]);
    expect(obra.borrarFilas("avances", [id, "no existe"])).toBe(1);
    expect([obra.db.contar("planilla_avance"), cambios.at(-1)]).toEqual([0, ["avances", "planilla_avance"]]);
    obra.deshacer();
    expect([obra.db.contar("avances"), obra.db.contar("planilla_avance")]).toEqual([1, 1]);
  });

  it("las ediciones juntas se hacen todas o ninguna, y cada una se deshace por separado", () => {
    const copiar = (rec: string) =>
      obra.edicionesJuntas(() => {
        obra.guardarFilas("recursos", [{ cod: "M1" }], "Recursos");
        obra.guardarFilas("partidas", [{ tipo: "Partida", cod: "01" }], "Partida");
        obra.guardarFilas("apu", [{ par: "01", rec }], "APU");
      });
    expect(() => copiar("M2")).toThrow("no está en la lista de recursos");
    expect([obra.db.contar("recursos"), obra.historial.tamano, cambios]).toEqual([0, 0, []]);
    copiar("M1");
    expect(cambios).toEqual([["recursos"], ["partidas"], ["apu"]]);
    expect([obra.deshacer(), obra.deshacer(), obra.db.contar("recursos")]).toEqual(["APU", "Partida", 1]);
  });

  it("una operación es todo o nada y vacía el historial solo si termina", () => {
    obra.guardarFilas("recursos", [{ cod: "M1" }]);
    const editar = () => obra.guardarFilas("recursos", [{ cod: "M2" }]);
    expect(() =>
      obra.operacion(() => {
        editar();
        throw new Error("no");
      }),
    ).toThrow("no");
    expect([obra.db.contar("recursos"), obra.historial.tamano]).toEqual([1, 1]);
    obra.operacion(editar);
    expect([obra.db.contar("recursos"), obra.historial.tamano]).toEqual([2, 0]);
  });
});

describe("ordenar", () => {
  it("los avances de un período cerrado conservan su lugar", () => {
    for (const [id, fecha] of Object.entries({ a: "2026-01-15", b: "2026-02-15", c: "2026-02-20" })) {
      obra.db.escribir("avances", { id, fecha });
    }
    cerrarEnero();
    obra.reordenar("avances", ["c", "b", "ajeno", "a"]);
    expect(obra.db.listar("avances").map(f => [f.id, f.ord])).toEqual([
      ["a", 1],
      ["c", 1],
      ["b", 2],
    ]);
  });

  it("si una regla impide mover una fila, las demás se mueven", () => {
    for (const fecha of ["2026-01-15", "2026-02-15", "2026-02-20"]) {
      obra.db.escribir("costos", { id: fecha, fecha });
    }
    cerrarEnero();
    obra.reordenar("costos", ["2026-02-20", "2026-02-15", "2026-01-15"]);
    expect(obra.db.listar("costos").map(f => [f.id, f.ord])).toEqual([
      ["2026-01-15", 1],
      ["2026-02-20", 1],
      ["2026-02-15", 2],
    ]);
    expect(obra.historial.siguienteDeshacer).toBe("Ordenar Costos");
  });
});

it("con la imagen llena el cambio no se hace y lo anterior sigue entero", () => {
  obra.guardarFilas("recursos", [{ cod: "M1" }]);
  obra.db.sql.valor("PRAGMA max_page_count = 1");
  const memo = { tipo: "Actividad", hechos: "x".repeat(90_000) };
  expect(() => obra.guardarFilas("bitacora", [memo, memo])).toThrow("La obra llegó a 1 GB");
  expect([obra.db.contar("recursos"), obra.db.contar("bitacora")]).toEqual([1, 0]);
  obra.guardarFilas("recursos", [{ id: obra.db.listar("recursos")[0]!.id, cod: "M2" }]);
  expect(obra.opcionesFuente("recursos")).toEqual(["M2"]);
});

describe("una edición larga se hace aparte", () => {
  const recursos = (n: number) => Array.from({ length: n }, (_, i) => ({ cod: `R${i}` }));
  const importar = () =>
    obra.editarVariasAparte("Importar", () => [
      { tabla: "recursos", borrar: obra.db.listado("recursos").map(({ id }) => id), filas: recursos(3000) },
    ]);
  const cuantos = () => [obra.db.contar("recursos"), obra.db.listado("recursos").length];

  it("hasta el final la obra sigue como estaba, y se deshace de una vez", async () => {
    obra.guardarFilas("recursos", [{ cod: "A" }, { cod: "B" }]);
    const previos = obra.db.listado("recursos");
    const hecha = importar();
    expect(obra.db.listado("recursos")).toBe(previos);
    await hecha;
    expect(cuantos()).toEqual([3000, 3000]);
    expect(obra.opcionesFuente("recursos")).toHaveLength(3000);
    expect(obra.sucio).toBe(true);
    const codigos = () => obra.db.listado("recursos").map(({ cod }) => cod);
    const deshecha = obra.deshacerRehacerAparte("deshacer");
    expect(codigos()).toHaveLength(3000);
    expect(await deshecha).toMatchObject({ etiqueta: "Importar", omitidos: 0 });
    expect(codigos()).toEqual(["A", "B"]);
    await obra.deshacerRehacerAparte("rehacer");
    expect(codigos()).toHaveLength(3000);
  });

  it("deshacerla y rehacerla respeta la fila que otro cambió después", async () => {
    await importar();
    const { id } = obra.db.listado("recursos")[1]!;
    obra.db.escribir("recursos", { id, precio: 9 });
    // Después solo se rehace, y se deshace, lo que se deshizo.
    for (const [sentido, quedan, ajenos, total] of [
      ["deshacer", 1, 1, 3000],
      ["rehacer", 3000, 0, 2999],
      ["deshacer", 1, 0, 2999],
    ] as const) {
      expect(await obra.deshacerRehacerAparte(sentido)).toMatchObject({ ajenos, total });
      expect(cuantos()).toEqual([quedan, quedan]);
      expect(obra.db.obtener("recursos", id)).toMatchObject({ cod: "R1", precio: 9 });
    }
  });

  it("deshacer dos veces seguidas deshace dos pasos", async () => {
    obra.guardarFilas("recursos", [{ cod: "A" }]);
    await importar();
    const hechas = await Promise.all([1, 2].map(() => obra.deshacerRehacerAparte("deshacer")));
    expect(hechas.map(hecha => hecha?.etiqueta).sort()).toEqual(["Editar Recursos", "Importar"]);
    expect(cuantos()).toEqual([0, 0]);
  });

  it("lo que se escribe mientras se deshace no se deshace en su lugar", async () => {
    await importar();
    const deshecha = obra.deshacerRehacerAparte("deshacer");
    obra.guardarFilas("recursos", [{ cod: "NUEVO" }]);
    await expect(deshecha).rejects.toThrow("no se deshizo nada");
    expect(cuantos()).toEqual([3001, 3001]);
  });

  it("no pierde lo que se edite entre tanto", async () => {
    const hecha = importar();
    obra.guardarFilas("recursos", [{ cod: "A" }]);
    obra.guardarFilas("apu", [{ cant: 7 }]);
    await hecha;
    expect(cuantos()).toEqual([3000, 3000]);
    expect(obra.db.listado("apu")).toMatchObject([{ cant: 7 }]);
    expect([obra.deshacer(), obra.deshacer(), obra.deshacer()]).toEqual([
      "Importar",
      "Editar APU",
      "Editar Recursos",
    ]);
  });

  it("si algo no se admite o la obra se cierra, nada cambió", async () => {
    const mala = [{ tabla: "recursos", filas: [...recursos(50), { precio: "x" }] }];
    await expect(obra.editarVariasAparte("Importar", () => mala)).rejects.toThrow();
    expect(cuantos()).toEqual([0, 0]);
    const hecha = importar();
    await obra.cerrar({ guardar: false });
    await expect(hecha).rejects.toThrow("La obra se cerró antes de terminar");
  });
});
