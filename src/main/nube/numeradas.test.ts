// Ana y Beto registran a la vez sin conexión, y el programa les da el mismo número.
import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { llenarObra } from "../puente/obra-de-prueba";
import { siguienteRefAvance } from "../servicios/ejecucion/avances-periodo-operar";
import { listarConflictos } from "./conflictos";
import { MOTIVO_OTRO_NUMERO } from "./numeradas";
import { recuperarConflicto } from "./recuperar-conflicto";

it("cada avance y cada asiento queda con su número, y quien lo pudo citar lo sabe", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const registrar = ({ sesion }: typeof ana, par: string) =>
    luego(() => {
      for (const cant of [1, 2])
        sesion.guardarFilas("avances", [{ ref: siguienteRefAvance(sesion), fecha: "2024-05-26", par, cant }]);
      sesion.guardarFilas("bitacora", [{ ref: "CDI-001", titulo: par, asiento: 1, estado_cdi: "Borrador" }]);
      sesion.guardarFilas("modificaciones", [{ num: "MOD-01", par, cant: 5 }]);
    });
  registrar(ana, "A");
  registrar(beto, "B");
  // Quien registró primero sube después: el número sigue siendo suyo.
  await beto.subir();
  expect((await ana.subir()).renumeradas).toEqual([]);
  await beto.subirACortes();
  expect((await beto.subir()).renumeradas).toEqual([
    "Bitácora: CDI-001 ahora es CDI-002",
    "Modificaciones: MOD-01 ahora es MOD-02",
  ]);
  await alDia();
  for (const { sesion } of [ana, beto]) {
    const nuevos = sesion.db.listado("avances").filter(({ fecha }) => fecha === "2024-05-26");
    expect(nuevos.map(({ ref, par, cant }) => `${ref} ${par} ${cant}`).sort()).toEqual([
      "AV-10 B 2",
      "AV-7 A 1",
      "AV-8 A 2",
      "AV-9 B 1",
    ]);
    expect(
      sesion.db
        .listado("bitacora")
        .map(({ ref, asiento, titulo }) => `${ref} ${asiento} ${titulo}`)
        .sort(),
    ).toEqual(["CDI-001 1 A", "CDI-002 2 B"]);
  }
});

it("también si llega un avance que aquí se había deshecho", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const registrar = ({ sesion }: typeof ana, id: string, par: string) =>
    luego(() => {
      const fila = { id, ref: siguienteRefAvance(sesion), fecha: "2024-05-26", par, cant: 1 };
      sesion.guardarFilas("avances", [fila]);
    });
  registrar(beto, "de-los-dos", "A");
  await beto.subir();
  registrar(ana, "de-los-dos", "A");
  ana.sesion.deshacer();
  registrar(ana, "otro", "B");
  await alDia();
  for (const { sesion } of [ana, beto])
    expect([sesion.db.obtener("avances", "de-los-dos"), sesion.db.obtener("avances", "otro")]).toMatchObject([
      { ref: "AV-7" },
      { ref: "AV-8" },
    ]);
});

it.each([
  [
    "se registra después de cerrar su mes",
    "Ana cierra, suben, Ana anota, Beto anota",
    "CDI-001 Ana, CDI-002 Beto",
  ],
  [
    "no conocía quien cerró su mes",
    "Ana anota, Beto anota, Beto cierra, Beto sube",
    "CDI-001 Beto, CDI-002 Ana",
  ],
  [
    "subió sin que lo viera quien cerró su mes",
    "Ana anota, Ana sube, Beto anota, Beto cierra",
    "CDI-001 Beto, CDI-002 Ana",
  ],
  [
    "llega a un mes que ya se presentó",
    "Beto anota, Ana anota, Ana sube, Ana cierra",
    "CDI-001 Ana, CDI-002 Beto",
  ],
  [
    "ya se había recibido al cerrar su mes",
    "Beto anota, Ana anota, Ana sube, Beto sube, Ana cierra",
    "CDI-001 Ana, CDI-002 Beto",
  ],
  [
    "se presentó y otro tenía antes, si el mes se reabre",
    "Beto anota, Ana anota, Beto sube, Ana cierra, Ana sube, Ana reabre, Ana sube",
    "CDI-001 Beto, CDI-002 Ana",
  ],
  [
    "se deshizo y otro trae de vuelta",
    "Beto anota, Ana anota, Ana sube, Beto sube, Ana deshace, Beto corrige",
    "CDI-001 Beto, CDI-002 Ana",
  ],
  [
    "se rehace cuando otro ya usó su número",
    "Ana anota, Ana deshace, Beto anota, Beto sube, Ana sube, Ana rehace",
    "CDI-001 Beto, CDI-002 Ana",
  ],
  [
    "se recupera cuando otro ya usó su número",
    "Ana anota, Ana sube, Beto sube, Ana corrige, Beto borra, Beto anota, Beto sube, Ana sube, Ana recupera",
    "CDI-001 Ana, CDI-002 Beto",
  ],
])("lo que %s también queda con su número, y lo sabe quien lo escribió", async (_, guion, quedan) => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const renumeradas: string[] = [];
  const subir = async (quien: string) => {
    const { renumeradas: suyas } = await (quien === "Ana" ? ana : beto).subir();
    renumeradas.push(...suyas.map(cual => `${quien}: ${cual}`));
  };
  const pasos: Record<string, (persona: typeof ana, quien: string) => unknown> = {
    anota: ({ sesion }, titulo) =>
      sesion.guardarFilas("bitacora", [{ ref: "CDI-001", fecha: "2024-03-31", titulo }]),
    corrige: ({ sesion }, quien) => {
      const asientos = sesion.db.listado("bitacora");
      const { id } = asientos.find(({ titulo }) => titulo !== quien) ?? asientos[0]!;
      sesion.guardarFilas("bitacora", [{ id, hechos: "Lluvia" }]);
    },
    borra: ({ sesion }) => sesion.borrarFilas("bitacora", [sesion.db.listado("bitacora")[0]!.id]),
    recupera: ({ sesion }) => recuperarConflicto(sesion, sesion.db.conflictos()[0]!),
    deshace: ({ sesion }) => sesion.deshacer(),
    rehace: ({ sesion }) => sesion.rehacer(),
    cierra: ({ sesion: { db } }) =>
      db.transaccion(() => db.escribir("cierres", { id: "c1", per: 1, estado: "Cerrado" })),
    reabre: ({ sesion: { db } }) => db.transaccion(() => db.borrar("cierres", "c1")),
    sube: (_, quien) => subir(quien),
  };
  for (const paso of [...guion.split(", "), "Beto sube", "Ana sube", "Beto sube", "suben"]) {
    const [quien = "", que = ""] = paso.split(" ");
    if (paso === "suben") await alDia();
    else await luego(() => pasos[que]!(quien === "Ana" ? ana : beto, quien));
  }
  const asientos = ({ sesion }: typeof ana) =>
    sesion.db
      .listado("bitacora")
      .map(({ ref, titulo }) => `${ref} ${titulo}`)
      .sort()
      .join(", ");
  expect([ana, beto].map(asientos)).toEqual([quedan, quedan]);
  expect(renumeradas).toEqual([`${quedan.split(" ").at(-1)}: Bitácora: CDI-001 ahora es CDI-002`]);
});

it("quien citaba un asiento que otro borró, y cuyo número ya es de otro, lo lee en sus conflictos", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const anotar = ({ sesion }: typeof ana, asiento: number, enlazado?: number) =>
    luego(() => sesion.guardarFilas("bitacora", [{ ref: `CDI-00${asiento}`, asiento, enlazado }]));
  anotar(beto, 1);
  await alDia();
  luego(() => beto.sesion.deshacer());
  anotar(beto, 1);
  anotar(ana, 2, 1);
  await alDia();
  expect(beto.sesion.db.listado("bitacora").map(({ enlazado }) => enlazado)).toEqual([null, null]);
  expect(listarConflictos(ana.sesion)).toMatchObject([
    { campos: [{ campo: "Asiento enlazado (N°)", quedo: "(vacío)", perdio: "1" }], recuperable: true },
  ]);
});

it("quien citaba un asiento que estaba dos veces sigue citando el que queda", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const repetido = ["a", "b"].map(id => ({ id, ref: `CDI-${id}`, asiento: 1 }));
  luego(() => beto.sesion.guardarFilas("bitacora", repetido));
  await alDia();
  luego(() => ana.sesion.guardarFilas("bitacora", [{ ref: "CDI-002", asiento: 2, enlazado: 1 }]));
  await alDia();
  luego(() => beto.sesion.borrarFilas("bitacora", ["a"]));
  await alDia();
  expect(ana.sesion.db.listado("bitacora").map(({ enlazado }) => enlazado)).toEqual([null, 1]);
});

it("el número que alguien perdió no se ofrece de vuelta si ya es de otro registro", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(llenarObra);
  const numerar = ({ sesion }: typeof ana, ...numeros: (readonly [id: string, ref: string])[]) =>
    luego(() =>
      sesion.guardarFilas(
        "bitacora",
        numeros.map(([id, ref]) => ({ id, ref })),
      ),
    );
  numerar(beto, ["a", "CDI-001"]);
  await alDia();
  numerar(beto, ["a", "CDI-002"]);
  numerar(ana, ["a", "CDI-003"], ["b", "CDI-002"]);
  await alDia();
  expect(listarConflictos(beto.sesion)).toMatchObject([{ motivo: MOTIVO_OTRO_NUMERO, recuperable: false }]);
});

it.each(["bitacora", "ensayos"] as const)(
  "el número que alguien repite a mano en %s queda como lo escribió",
  async tabla => {
    const { ana, beto, luego, pasan, alDia } = await dosPersonas(() => {});
    const escribir = ({ sesion }: typeof ana, id: string) =>
      luego(() => sesion.guardarFilas(tabla, [{ id, ref: "R-001" }]));
    escribir(beto, "de-beto");
    await alDia();
    escribir(ana, "de-ana");
    for (const _ of ["al subir", "cuando quien lo escribió ya no lo cambiaría"]) {
      await alDia();
      for (const { sesion } of [ana, beto])
        expect(sesion.db.listado(tabla).map(({ ref }) => ref)).toEqual(["R-001", "R-001"]);
      pasan(2);
    }
  },
);
