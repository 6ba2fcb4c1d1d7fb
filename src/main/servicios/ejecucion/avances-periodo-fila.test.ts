// Ana y Beto, cada uno en su equipo, escriben, mueven y aprueban el avance de una misma partida.
import { beforeEach, describe, expect, it } from "vitest";
import { Partida, type Persona } from "../../../../pruebas/avances-entre-varios";
import { MESES, mesDe } from "../../../../pruebas/memoria-avances";
import { componer } from "../../composicion";
import { cargarSql } from "../../db/filas/sqlite";
import { leerGestion, ponerGestion } from "../gestion/servicio";
import { escribir } from "../presupuesto-de-prueba";
import { operarSustento } from "./sustentos-operar";

componer();
const SQL = await cargarSql();

const del = ({ sesion }: Persona, per: number) =>
  sesion.db.listado("avances").filter(({ fecha }) => mesDe(fecha) === per);

/** «7» es un borrador y «7✓» un avance aprobado. */
const meses = (persona: Persona) =>
  MESES.map((_, i) =>
    del(persona, i + 1).map(({ cant, estado }) => `${cant}${estado === "Aprobado" ? "✓" : ""}`),
  ).join(" | ");

const perdio = ({ sesion }: Persona) =>
  sesion.db.conflictos().flatMap(({ tbl, perdedor }) => {
    const { borrada, cant, cdir } = JSON.parse(perdedor);
    return ["avances", "planilla_avance"].includes(tbl) ? [borrada ? "borrado" : (cant ?? cdir)] : [];
  });

let partida: Partida;
let ana: Persona;
let beto: Persona;

/** «Ana escribe 1 5» es la cantidad 5 en el mes 1; «Ana mueve 1 2», su avance del mes 1 al 2. */
async function jugar(guion: string): Promise<void> {
  for (const paso of guion.split(", ")) {
    const [quien, accion, ...datos] = paso.split(" ") as [string, string];
    partida.reloj += 60_000;
    await (quien === "Ana" ? ana : beto).hacer(accion, datos);
  }
}
const AL_DIA = "Ana sube, Beto sube, Ana sube, Beto sube";

beforeEach(async () => {
  partida = new Partida(SQL, ["Ana", "Beto"]);
  [ana, beto] = partida.personas as [Persona, Persona];
  await partida.compartir();
});

const SUBIDO = "Ana escribe 1 5, Ana sube, Beto sube";

const MOVIDO = `${SUBIDO}, Ana mueve 1 2, ${AL_DIA}`;

type Relato = [guion: string, queda: string, pierdeAna?: unknown[], pierdeBeto?: unknown[]];
async function comprobar(...[guion, queda, pierdeAna = [], pierdeBeto = []]: Relato): Promise<void> {
  await jugar(`${guion}, ${AL_DIA}`);
  expect([meses(ana), meses(beto), perdio(ana), perdio(beto)]).toEqual([queda, queda, pierdeAna, pierdeBeto]);
}

it.each<Relato>([
  // Quien no sabe que se movió escribe otra vez el mes que dejó: queda una cantidad y lo movido sigue en el suyo.
  ["Ana escribe 1 5, Ana mueve 1 2, Ana escribe 1 6, Beto escribe 1 7", "6 | 5 | ", [], [7]],
  ["Beto escribe 1 7, Ana escribe 1 5, Ana mueve 1 2, Ana escribe 1 6", "6 | 5 | ", [], [7]],
  [`${SUBIDO}, Ana mueve 1 2, Ana escribe 1 6, Beto escribe 1 7`, "6 | 5 | ", [], [7]],
  [`${SUBIDO}, Beto escribe 1 7, Ana mueve 1 2, Ana escribe 1 6`, "6 | 5 | ", [], [7]],
  // También si quien estaba sin conexión era el otro, conociera el avance o no.
  [`${SUBIDO}, Ana mueve 1 2, Ana sube, Ana escribe 1 6, Ana sube, Beto escribe 1 7`, "6 | 5 | ", [], [7]],
  [
    "Ana escribe 1 5, Ana mueve 1 2, Ana sube, Ana escribe 1 6, Ana sube, Beto escribe 1 7",
    "6 | 5 | ",
    [],
    [7],
  ],
  // Si los dos lo sabían, gana lo último.
  [`${MOVIDO}, Ana escribe 1 6, Beto escribe 1 7`, "7 | 5 | ", [6]],
  [`${SUBIDO}, Ana mueve 1 2, Ana borra 2, Ana escribe 1 6, Beto escribe 1 7`, "7 |  | ", [6]],
  // Y lo que el otro hace con el movido no toca el mes que dejó.
  [`${MOVIDO}, Ana escribe 1 6, Beto escribe 2 7`, "6 | 7 | "],
  [`${MOVIDO}, Beto escribe 2 7, Ana escribe 1 6`, "6 | 7 | "],
  [`${MOVIDO}, Ana escribe 1 6, Beto aprueba 2`, "6 | 5✓ | "],
  [`${MOVIDO}, Ana escribe 1 6, Beto borra 2`, "6 |  | "],
  [`${MOVIDO}, Ana escribe 1 6, Beto mueve 2 3`, "6 |  | 5"],
  // También si uno escribe la cantidad y el otro la mide en su planilla, o la miden los dos.
  ["Ana mide 1 8, Beto escribe 1 7", "8 |  | ", [], [7]],
  ["Ana mide 1 8, Beto mide 1 7", "8 |  | ", [], [7]],
  ["Beto escribe 1 7, Ana mide 1 8, Ana mide 1 3", "8,3 |  | ", [], [7]],
  // Lo de un mes no pasa a otro con el avance: quien lo escribió lo sabe.
  [`${SUBIDO}, Ana mueve 1 2, Beto escribe 1 7`, "7 |  | ", [7]],
  [`${SUBIDO}, Beto escribe 1 7, Beto sube, Ana mueve 1 2`, " | 5 | ", [], [7]],
  [`${SUBIDO}, Ana mueve 1 2, Beto aprueba 1`, "5✓ |  | ", [5]],
  [`${SUBIDO}, Ana mueve 1 2, Beto mueve 1 3`, " |  | 5", [5]],
  // La cantidad perdida vuelve a su mes.
  [`${SUBIDO}, Ana mueve 1 2, Beto escribe 1 7, ${AL_DIA}, Beto recupera`, "7 |  | ", [7]],
  // Y no reemplaza a la de otro avance de ese mes.
  [
    `${SUBIDO}, Ana mueve 1 2, Ana escribe 3 4, Ana mueve 3 1, Beto escribe 1 7, ${AL_DIA}, Beto recupera`,
    "7,4 |  | ",
    [7],
  ],
  [`${SUBIDO}, Ana mueve 1 2, Beto aprueba 1, ${AL_DIA}, Beto recupera`, "5✓ |  | ", [5]],
  // Se aprueba la cantidad que se vio.
  [`${SUBIDO}, Ana escribe 1 6, Beto aprueba 1`, "5✓ |  | ", [6]],
  [`${SUBIDO}, Beto aprueba 1, Beto sube, Ana escribe 1 6`, "6 |  | ", [], [6]],
  [`${SUBIDO}, Beto aprueba 1, Beto sube, Ana sube, Ana escribe 1 6`, "6✓ |  | "],
  [`${SUBIDO}, Beto escribe 1 7, Beto aprueba 1, Ana escribe 1 6, Ana sube`, "6 |  | ", [], [7]],
  [`${SUBIDO}, Ana escribe 1 6, Beto escribe 1 7, Beto aprueba 1`, "7✓ |  | ", [6]],
  // El que vuelve a su primer mes se suma a lo que se escribió allí, como en un solo equipo.
  [`${SUBIDO}, Ana mueve 1 2, Ana escribe 1 6, Ana mueve 2 1, Ana escribe 2 4`, "5,6 | 4 | "],
  // Deshacer quita lo último y deja lo movido, también después de que el otro lo corrigió.
  ["Ana escribe 1 5, Ana mueve 1 2, Ana escribe 1 6, Ana deshace", " | 5 | "],
  ["Ana escribe 1 5, Ana mueve 1 2, Ana escribe 1 6, Ana deshace, Ana deshace", "5 |  | "],
  [
    "Ana escribe 1 5, Ana mueve 1 2, Ana escribe 1 6, Ana deshace, Ana deshace, Ana rehace, Ana rehace",
    "6 | 5 | ",
  ],
  [
    `Ana escribe 1 5, Ana mueve 1 2, Ana escribe 1 6, ${AL_DIA}, Beto escribe 1 7, ${AL_DIA}, Ana deshace`,
    "7 | 5 | ",
  ],
  // Lo que uno borró, sabiéndolo los dos, no se perdió cuando el otro escribe de nuevo.
  [`${SUBIDO}, Ana borra 1, ${AL_DIA}, Beto escribe 1 7`, "7 |  | "],
  // Lo que se escribió y se deshizo antes de subir no pasó, y no toca lo que el otro escribió en ese mes.
  ["Ana escribe 1 5, Ana sube, Beto escribe 1 7, Beto deshace", "5 |  | "],
  // Lo recuperado reemplaza a lo que el mes tiene hoy, y lo movido sigue en el suyo.
  [`${SUBIDO}, Ana mueve 1 2, Ana escribe 1 6, Beto escribe 1 7, ${AL_DIA}, Beto recupera`, "7 | 5 | ", [6]],
  // Lo que se escribió y se deshizo antes de subir no pasó: nadie lo perdió.
  ["Ana escribe 1 5, Beto escribe 1 7, Beto borra 1, Beto sube", "5 |  | "],
  ["Ana escribe 1 5, Ana deshace, Ana sube, Beto escribe 1 7, Ana rehace, Beto sube", "5 |  | ", [], [7]],
])("%s: %s", comprobar);

describe("el avance que se movió", () => {
  it("conserva su planilla y sus adjuntos cuando se escribe otra vez el mes que dejó", async () => {
    await jugar("Ana escribe 1 5");
    const { id } = del(ana, 1)[0]!;
    operarSustento(ana.sesion, { amb: "avance", reg: id, op: "guardar", filas: [{ cdir: 8 }] });
    escribir(ana.sesion, "adjuntos", { ref_tbl: "avances", ref_id: id, nombre: "foto.jpg" });
    await jugar(`Ana mueve 1 2, Ana escribe 1 6, ${AL_DIA}`);
    for (const persona of [ana, beto]) {
      const [movido] = del(persona, 2);
      expect([movido!.cant, movido!.ref, del(persona, 1)[0]!.cant]).toEqual([8, "AV-001", 6]);
      const [medida] = persona.sesion.db.listado("planilla_avance");
      const [foto] = persona.sesion.db.listado("adjuntos");
      expect([medida!.reg, foto!.ref_id]).toEqual([movido!.id, movido!.id]);
    }
    await jugar("Ana deshace, Ana deshace, Ana deshace, Ana deshace");
    expect([meses(ana), ana.sesion.db.contar("planilla_avance")]).toEqual([" |  | ", 0]);
  });

  it.each([
    [
      "",
      "Ana mueve 1 2, Ana sube, Beto sube, Beto escribe 1 6, Beto sube, Ana sube, Ana mueve 2 1",
      "5,6 |  | ",
    ],
    ["Beto escribe 1 6, Beto mueve 1 2", "Beto mueve 1 2", " | 6,5 | "],
    // De los dos que no se vieron queda uno, también al recuperar el otro.
    ["", "Ana recupera", "5 |  | ", "Beto escribe 1 6"],
  ])(
    "cuenta con el que un programa anterior nombró por su código: %s",
    async (antes, despues, queda, aLaVez = "") => {
      if (antes) await jugar(`${antes}, ${AL_DIA}`);
      escribir(ana.sesion, "avances", { id: "planilla-1-P", par: "P", fecha: "2026-03-10", cant: 5 });
      await jugar(`${aLaVez && `${aLaVez}, `}${AL_DIA}, ${despues}, ${AL_DIA}`);
      expect([meses(ana), meses(beto)]).toEqual([queda, queda]);
    },
  );

  it("sigue siendo el de su parte de campo", async () => {
    await jugar("Ana escribe 1 5");
    const { sesion } = ana;
    const { id } = del(ana, 1)[0]!;
    const partes = [{ id: "parte", avanceId: id }] as unknown as ReturnType<typeof leerGestion>["partes"];
    ponerGestion(sesion.db, { ...leerGestion(sesion), partes });
    await jugar("Ana mueve 1 2, Ana escribe 1 6");
    expect([del(ana, 2)[0]!.id, meses(ana)]).toEqual([id, "6 | 5 | "]);
  });

  it("no cambia si su mes está cerrado", async () => {
    await jugar("Ana escribe 2 5, Ana mueve 2 1, Ana aprueba 1");
    const [valorizado] = del(ana, 1);
    ana.sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado" }] }, {});
    await jugar("Ana escribe 2 6");
    expect(del(ana, 1)).toEqual([valorizado]);
    expect(del(ana, 2).map(({ cant }) => cant)).toEqual([6]);
  });
});
