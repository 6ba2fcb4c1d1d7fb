// Ana mueve un capítulo del presupuesto mientras Beto, sin conexión, le agrega una partida.
import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { contextoDe } from "../servicios/metrados/metrados-operar";
import { crearPartida, crearTitulo, mover } from "../servicios/metrados/metrados-operar-partidas";
import { operarSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-operar";

const MOVIDO = "01 PISOS, 01.01 Piso, 02 MUROS, 02.01 Muro, 02.02 Tarrajeo";
const PULIDO = "01 MUROS, 01.01 Muro, 01.02 Repello, 01.03 Tarrajeo, 02 PISOS, 02.01 Losa, 02.02 Piso";

it.each<[caso: string, pasos: string[], quedan?: string]>([
  ["quien la agrega sube antes", ["agrega", "sube", "mueve"]],
  ["quien lo mueve sube antes", ["mueve", "suben", "agrega"]],
  ["los dos lo mueven", ["mueve", "agrega", "tambien"]],
  [
    "otra persona lo reemplaza",
    ["reemplaza", "agrega"],
    "01 CERCOS, 02 PISOS, 02.01 Piso, 03 MUROS, 03.01 Tarrajeo",
  ],
  ["otra persona lo quita", ["quita", "agrega"], "01 MUROS, 01.02 Tarrajeo, 02 PISOS, 02.01 Piso"],
  [
    "cada uno quita el que el otro sigue",
    ["reemplaza", "enlosa", "agrega", "despeja"],
    "01 CERCOS, 02 MUROS, 02.03 Tarrajeo, 03 PISOS, 03.01 Losa",
  ],
  [
    "uno lo mueve y otro lo ordena",
    ["agrega", "sube", "suben", "mueve", "ordena"],
    "01 PISOS, 01.01 Piso, 02 MUROS, 02.01 Tarrajeo, 02.02 Muro",
  ],
  [
    "uno lo mueve y otro ordena sus subtítulos",
    ["divide", "suben", "sube", "mueve", "invierte"],
    "01 PISOS, 01.01 Piso, 02 MUROS, 02.01 Muro, 02.02 BAJOS, 02.02.01 Bajo, 02.03 ALTOS, 02.03.01 Alto",
  ],
  [
    "uno lo mueve y quita un subtítulo al que otro le agrega una",
    ["divide", "suben", "sube", "mueve", "allana", "eleva"],
    "01 PISOS, 01.01 Piso, 02 MUROS, 02.01 Muro, 02.02 ALTOS, 02.02.01 Ático, 02.03 BAJOS, 02.03.01 Bajo",
  ],
  [
    "cada uno mueve otro al mismo lugar",
    ["techa", "suben", "sube", "mueve", "sigue"],
    "01 TECHOS, 01.01 Techo, 02 MUROS, 02.01 Muro, 03 PISOS, 03.01 Piso",
  ],
  [
    "los dos le agregan una",
    ["agrega", "repella"],
    "01 MUROS, 01.01 Muro, 01.02 Tarrajeo, 01.03 Repello, 02 PISOS, 02.01 Piso",
  ],
  [
    "cada uno agrega un capítulo con lo suyo",
    ["techa", "cerca"],
    "01 MUROS, 01.01 Muro, 02 PISOS, 02.01 Piso, 03 TECHOS, 03.01 Techo, 04 CERCOS, 04.01 Cerco",
  ],
  [
    "ya no se deshace el cambio si el otro agregó algo",
    ["mueve", "suben", "sube", "agrega", "sube", "suben", "deshace"],
  ],
  [
    "uno repone la que borró y el otro puso otra en su lugar",
    ["borra", "suben", "sube", "agrega", "sube", "suben", "deshace"],
    "01 MUROS, 01.01 Tarrajeo, 01.02 Muro, 02 PISOS, 02.01 Piso",
  ],
  [
    "uno repone la que borró y el otro movió su capítulo",
    ["agrega", "sube", "suben", "borra", "suben", "sube", "tambien", "sube", "suben", "deshace"],
  ],
  [
    "uno repone un capítulo y el otro puso otro en su lugar",
    ["quita", "suben", "sube", "levanta", "sube", "suben", "deshace"],
    "01 CERCOS, 02 PISOS, 02.01 Piso, 03 MUROS, 03.01 Muro",
  ],
  [
    "uno repone la que borró y el otro dividió por especialidades",
    ["agrega", "sube", "suben", "borra", "suben", "sube", "divididos", "sube", "suben", "deshace"],
    "001 01 MUROS, 001 01.01 Muro, 001 01.02 Tarrajeo, 002 01 PISOS, 002 01.01 Piso",
  ],
  [
    "un ítem que una persona repite sigue como lo escribió",
    ["repite", "suben", "sube"],
    "01 MUROS, 01.01 Muro, 01.01 Piso, 02 PISOS",
  ],
  [
    "uno divide por especialidades y otro le agrega una",
    ["mueve", "suben", "sube", "agrega", "especialidades"],
    "001 01 PISOS, 001 01.01 Piso, 002 01 MUROS, 002 01.01 Muro, 002 01.02 Tarrajeo",
  ],
  [
    "al dividir, su ítem es el mismo",
    ["especialidades", "suben", "agrega"],
    "001 01 MUROS, 001 01.01 Muro, 001 01.02 Tarrajeo, 002 01 PISOS, 002 01.01 Piso",
  ],
  [
    "uno vuelve a un solo presupuesto y otro le agrega una",
    ["mueve", "especialidades", "suben", "sube", "agrega", "subtitula", "une"],
    `${MOVIDO}, 02.03 ZÓCALOS, 02.03.01 Zócalo`,
  ],
  [
    "uno vuelve a un solo presupuesto y otro agregó un capítulo a una especialidad",
    ["especialidades", "suben", "sube", "amplia", "une"],
    "01 MUROS, 01.01 Muro, 02 PISOS, 02.01 Piso, 03 CERCOS, 03.01 Cerco",
  ],
  [
    "ya no se deshace la división si otro agregó un capítulo a una especialidad",
    ["especialidades", "suben", "sube", "amplia", "sube", "suben", "deshace"],
    "001 01 MUROS, 001 01.01 Muro, 002 01 PISOS, 002 01.01 Piso, 002 02 CERCOS, 002 02.01 Cerco",
  ],
  [
    "uno ordena otro capítulo y otro le agrega una",
    ["enlosa", "repella", "suben", "sube", "pule", "agrega"],
    PULIDO,
  ],
  [
    "quien la agrega sube antes de que otro ordene",
    ["enlosa", "repella", "suben", "sube", "agrega", "sube", "pule"],
    PULIDO,
  ],
  [
    "uno deshace el orden de un capítulo y otro agregó una en otro",
    ["enlosa", "repella", "suben", "sube", "pule", "suben", "sube", "agrega", "sube", "suben", "deshace"],
    "01 MUROS, 01.01 Muro, 01.02 Repello, 01.03 Tarrajeo, 02 PISOS, 02.01 Piso, 02.02 Losa",
  ],
  [
    "una persona la pasa a otro subpresupuesto, donde no está su capítulo",
    ["especialidades", "acaba", "suben", "sube", "pasa", "suben"],
    "001 01 MUROS, 001 01.01 Muro, 002 01 PISOS, 002 01.01 Piso, 002 02 ZÓCALOS, 001 02.01 Zócalo",
  ],
  [
    "una persona borra solo el capítulo",
    ["repella", "suben", "quita"],
    "01.02 Repello, 02 PISOS, 02.01 Piso",
  ],
  ["el servidor olvidó la partida", ["respalda", "agrega", "sube", "vuelve", "sube", "mueve"]],
])("la partida va con su capítulo: %s", async (_, pasos, quedan = MOVIDO) => {
  const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion =>
    sesion.guardarFilas("partidas", [
      { id: "muros", item: "01", tipo: "Título", desc: "MUROS", esp: "Estructuras" },
      { id: "muro", item: "01.01", tipo: "Partida", cod: "M1", desc: "Muro", und: "m2" },
      { id: "pisos", item: "02", tipo: "Título", desc: "PISOS", esp: "Arquitectura" },
      { id: "piso", item: "02.01", tipo: "Partida", cod: "P1", desc: "Piso", und: "m2" },
    ]),
  );
  const bajar = ({ sesion }: typeof ana, id = "muros") =>
    mover(contextoDe(sesion, null as never, null), { id, dir: 1 });
  let respaldo = servidor.copiar();
  const acciones: Record<string, () => unknown> = {
    agrega: () =>
      crearPartida(contextoDe(beto.sesion, null as never, null), {
        padre: "muros",
        cod: "M2",
        desc: "Tarrajeo",
        und: "m2",
      }),
    subtitula: () => {
      const obra = () => contextoDe(beto.sesion, null as never, null);
      const { id } = crearTitulo(obra(), { padre: "muros", desc: "ZÓCALOS" });
      crearPartida(obra(), { padre: id, cod: "Z1", desc: "Zócalo", und: "m" });
    },
    repella: () =>
      crearPartida(contextoDe(ana.sesion, null as never, null), {
        padre: "muros",
        cod: "M3",
        desc: "Repello",
        und: "m2",
      }),
    borra: () => ana.sesion.borrarFilas("partidas", ["muro"]),
    repite: () => ana.sesion.guardarFilas("partidas", [{ id: "piso", item: "01.01", ord: 2.5 }]),
    divididos: () => operarSubpresupuestos(beto.sesion, { op: "dividir" }, null),
    levanta: () =>
      beto.sesion.guardarFilas("partidas", [{ item: "01", tipo: "Título", desc: "CERCOS", ord: 1 }]),
    deshace: () => ana.sesion.deshacer(),
    mueve: () => bajar(ana),
    tambien: () => bajar(beto),
    ordena: () => bajar(beto, "muro"),
    pule: () => bajar(ana, "piso"),
    sigue: () => bajar(beto, "pisos"),
    divide: () =>
      ana.sesion.guardarFilas("partidas", [
        { id: "altos", item: "01.02", tipo: "Título", desc: "ALTOS", ord: 2.1 },
        { item: "01.02.01", tipo: "Partida", cod: "A1", desc: "Alto", und: "m2", ord: 2.2 },
        { item: "01.03", tipo: "Título", desc: "BAJOS", ord: 2.3 },
        { item: "01.03.01", tipo: "Partida", cod: "B1", desc: "Bajo", und: "m2", ord: 2.4 },
      ]),
    allana: () => {
      const suyas = ana.sesion.db.listado("partidas").filter(({ desc }) => /^alto/i.test(String(desc)));
      ana.sesion.borrarFilas(
        "partidas",
        suyas.map(({ id }) => id),
      );
    },
    eleva: () =>
      crearPartida(contextoDe(beto.sesion, null as never, null), {
        padre: "altos",
        cod: "A2",
        desc: "Ático",
        und: "m2",
      }),
    invierte: () => bajar(beto, "altos"),
    techa: () =>
      ana.sesion.guardarFilas("partidas", [
        { id: "techos", item: "03", tipo: "Título", desc: "TECHOS" },
        { item: "03.01", tipo: "Partida", cod: "T1", desc: "Techo", und: "m2" },
      ]),
    cerca: () =>
      beto.sesion.guardarFilas("partidas", [
        { item: "03", tipo: "Título", desc: "CERCOS" },
        { item: "03.01", tipo: "Partida", cod: "C1", desc: "Cerco", und: "m2" },
      ]),
    enlosa: () =>
      ana.sesion.guardarFilas("partidas", [
        { item: "02.02", tipo: "Partida", cod: "L1", desc: "Losa", und: "m2" },
      ]),
    despeja: () => beto.sesion.borrarFilas("partidas", ["pisos", "piso"]),
    quita: () => ana.sesion.borrarFilas("partidas", ["muros", "muro"]),
    reemplaza: () => {
      ana.sesion.borrarFilas("partidas", ["muros", "muro"]);
      ana.sesion.guardarFilas("partidas", [{ item: "01", tipo: "Título", desc: "CERCOS", ord: 1 }]);
    },
    especialidades: () => operarSubpresupuestos(ana.sesion, { op: "dividir" }, null),
    amplia: () =>
      beto.sesion.guardarFilas("partidas", [
        { subp: "002", item: "02", tipo: "Título", desc: "CERCOS" },
        { subp: "002", item: "02.01", tipo: "Partida", cod: "C1", desc: "Cerco", und: "m2" },
      ]),
    acaba: () =>
      ana.sesion.guardarFilas("partidas", [
        { subp: "002", item: "02", tipo: "Título", desc: "ZÓCALOS" },
        { id: "zocalo", subp: "002", item: "02.01", tipo: "Partida", cod: "Z1", desc: "Zócalo", und: "m" },
      ]),
    pasa: () => ana.sesion.guardarFilas("partidas", [{ id: "zocalo", subp: "001" }]),
    une: () => operarSubpresupuestos(ana.sesion, { op: "quitar", confirmado: true }, null),
    sube: () => beto.subir(),
    suben: () => ana.subir(),
    respalda: () => void (respaldo = servidor.copiar()),
    vuelve: () => servidor.restaurar(respaldo),
  };
  for (const paso of pasos) await luego(acciones[paso]!);
  await alDia();
  for (const { sesion } of [ana, beto]) {
    const partidas = sesion.db.listado("partidas");
    const lista = partidas.map(({ subp, item, desc }) => `${subp ? `${subp} ` : ""}${item} ${desc}`);
    expect(lista.join(", ")).toBe(quedan);
    const subpresupuestos = sesion.db.listado("subpresupuestos").map(({ cod }) => cod);
    expect(new Set(subpresupuestos)).toEqual(new Set(partidas.flatMap(({ subp }) => subp ?? [])));
  }
});
