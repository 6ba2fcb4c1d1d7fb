/*
 * Tests the assistant's channels with a simulated cloud server in which each test decides what the
 * model answers. A question goes from the app to that server, the model may ask for tools, the app
 * runs them on the open obra, and the results return in the next turn until there is text.
 * Proposals change nothing until they are accepted, so the tests compare the obra's rows before
 * and after. The server's account and the sync settings must be ready before asking.
 */
import { existsSync } from "node:fs";
import type { PedidoTurno } from "@marevia/shared/nube/ia";
import type { InformeIa, RespuestaChat } from "@marevia/shared/programa/ia";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { ServidorNube } from "../../../pruebas/servidor-nube";
import type { ObraSesion } from "../db/sesion";

let servidor: ServidorNube;
let p: CanalesDePrueba;
let sesion: ObraSesion;
let losa: string;

beforeEach(async () => {
  servidor = new ServidorNube();
  servidor.cuentas.set("clave", { usuario: "ana", ia: true });
  p = await canalesDePrueba({ conexion: servidor.conexion });
  await p.pedir("sync:configurar", { servidor: "https://nube.example", clave: "clave" });
  sesion = await p.abrirObra();
  [losa] = sesion.guardarFilas("partidas", [
    { cod: "01.02", item: "01.02", desc: "Losa maciza", und: "m3", tipo: "Partida", metd: 12 },
  ]).ids as [string];
});
afterEach(async () => {
  await p.app.cerrarTodo();
  p.escritorio.limpiar();
});

/** El modelo pide esas herramientas, una por vuelta, y después contesta. */
function llamando(...pedidas: [nombre: string, datos: object][]): unknown[] {
  const contenidos: unknown[] = [];
  // Each turn is one request to the model. If the last message is a tool result it is kept, and
  // the number of results decides what comes next: with none the first tool is asked for, with one
  // the second, and when none remain it answers Listo.
  servidor.modelo = ({ mensajes }: PedidoTurno) => {
    const ultimo = mensajes.at(-1)!;
    if (ultimo.rol === "herramienta") contenidos.push(ultimo.contenido);
    const siguiente = pedidas[contenidos.length];
    if (!siguiente) return { texto: "Listo." };
    const [nombre, datos] = siguiente;
    return { llamadas: [{ id: "1", nombre, datos: datos as Record<string, unknown> }] };
  };
  // The array is returned while still empty and fills up during the question, so it has to be read
  // after awaiting preguntar.
  return contenidos;
}

const preguntar = (tarea?: string) =>
  p.pedir<RespuestaChat>("ia:chat", { mensajes: [{ rol: "usuario", texto: "¿Qué falta?" }], tarea });

const cambio = (valor: unknown, id = losa) => ({
  tbl: "partidas",
  id,
  campo: "metd",
  valor,
  motivo: "Plano E-02",
});

it("responde con los datos de la obra; una herramienta mal pedida no corta la consulta", async () => {
  const contenidos = llamando(
    ["consultar_partidas", { texto: "LOSA" }],
    ["consultar_plano", {}],
    ["proponer_cambios", { cambios: [cambio("mucho")] }],
  );
  expect(await preguntar()).toMatchObject({ texto: "Listo.", propuesta: null, cuota: { restantes: 49 } });
  // LOSA finds "Losa maciza", so the search ignores case. The other two calls, an unknown tool and
  // a metrado that is not a number, come back to the model as errors and the conversation still
  // reaches its text.
  expect(contenidos).toEqual([
    expect.objectContaining({
      filas: [expect.objectContaining({ id: losa, cod: "01.02", metd: 12 })],
      total: 1,
      siguiente: null,
    }),
    { error: expect.stringContaining("no está disponible") },
    { error: expect.stringContaining("Metrado") },
  ]);
  expect(p.nativa.pagina.recibidos("ia:delta")[0]).toEqual({
    tipo: "herramienta",
    nombre: "consultar_partidas",
  });
});

it("una propuesta se aplica en un paso que se deshace, y solo lo aceptado", async () => {
  const nueva = (campo: string, valor: unknown) => ({ tbl: "partidas", campo, valor, motivo: "Falta" });
  // New rows arrive as loose fields without an id. Each repeated cod opens another row: 01.03 and
  // Viga form one, and 01.04 starts the next. With the change to the slab, four changes give three
  // renglones.
  const cambios = [cambio(15), nueva("cod", "01.03"), nueva("desc", "Viga"), nueva("cod", "01.04")];
  llamando(["proponer_cambios", { cambios }]);
  const { propuesta } = await preguntar();
  expect(propuesta!.renglones).toMatchObject([
    { fila: "01.02 Losa maciza", nueva: false, campos: [{ antes: 12, despues: 15 }] },
    { fila: "01.03 Viga", nueva: true },
    { fila: "01.04", nueva: true },
  ]);
  // After the proposal the metrado is still 12. Asking does not write.
  expect(sesion.db.obtener("partidas", losa)).toMatchObject({ metd: 12 });

  // aceptados holds positions in renglones, not in the list of changes. With 0 and 1, the slab and
  // the beam go in and 01.04 stays out.
  await p.pedir("ia:aplicarPropuesta", { propuesta: propuesta!.id, aceptados: [0, 1] });
  const metrados = () => sesion.db.listado("partidas").map(({ cod, metd }) => [cod, metd]);
  expect(metrados()).toEqual([
    ["01.02", 15],
    ["01.03", null],
  ]);
  expect(sesion.db.listado("registro").at(-1)).toMatchObject({ accion: "Propuesta del asistente" });
  // One undo takes back both the 15 and the new beam, because the accepted rows were written as a
  // single step.
  await p.pedir("datos:deshacer");
  expect(metrados()).toEqual([["01.02", 12]]);
});

it("si la partida cambió después de la propuesta, no se escribe nada", async () => {
  llamando(["proponer_cambios", { cambios: [cambio(15), { ...cambio("Losa aligerada"), campo: "desc" }] }]);
  const { propuesta } = await preguntar();
  // Someone edits the metrado between the proposal and its acceptance. The description had not
  // changed, yet it is not applied either: the refusal covers the whole acceptance.
  sesion.guardarFilas("partidas", [{ id: losa, metd: 13 }]);
  expect(
    await p.invocar("ia:aplicarPropuesta", { propuesta: propuesta!.id, aceptados: [0, 1] }),
  ).toMatchObject({
    error: "La partida 01.02 cambió después de la propuesta. Pídala de nuevo.",
  });
  expect(sesion.db.obtener("partidas", losa)).toMatchObject({ metd: 13, desc: "Losa maciza" });
});

it("lo pedido como fila nueva no pisa la que ya tiene su período", async () => {
  // Builds the two loose changes, period and type, that the model would send for one row, without
  // an id.
  const tipo = (per: number) =>
    Object.entries({ per, tipo: "Definitivo" }).map(([campo, valor]) => ({
      tbl: "reajuste_tipo",
      campo,
      valor,
      motivo: "Boletín",
    }));
  sesion.guardarFilas("reajuste_tipo", [{ per: 2, tipo: "Provisional" }]);
  llamando(["proponer_cambios", { cambios: [...tipo(2), ...tipo(3)] }]);
  const { propuesta } = await preguntar();
  // Period 2 already has a row, so the change is shown as an edit from Provisional to Definitivo.
  // Period 3 has none yet and is shown as new.
  expect(propuesta!.renglones).toMatchObject([
    { nueva: false, campos: [{ antes: "Provisional", despues: "Definitivo" }] },
    { nueva: true },
  ]);
  // Period 3 is filled in after the proposal was made, so what was offered as new would now
  // overwrite a row. Accepting it fails and both rows stay Provisional.
  sesion.guardarFilas("reajuste_tipo", [{ per: 3, tipo: "Provisional" }]);
  expect(await p.invocar("ia:aplicarPropuesta", { propuesta: propuesta!.id, aceptados: [1] })).toMatchObject({
    error: expect.stringContaining("cambió después de la propuesta"),
  });
  expect(sesion.db.listado("reajuste_tipo").map(fila => fila.tipo)).toEqual(["Provisional", "Provisional"]);
});

// Tables and fields outside the assistant's reach. The last case uses constructor, a name that
// every plain JavaScript object inherits, so a careless lookup by field name would take it as
// known.
it.each([
  [{ tbl: "registro", campo: "accion", valor: "x" }],
  [{ tbl: "cierres", campo: "estado", valor: "Cerrado" }],
  [{ tbl: "planilla_avance", campo: "desc", valor: "x" }],
  [{ tbl: "adjuntos", campo: "nombre", valor: "x" }],
  [{ tbl: "proyecto", campo: "ia_activa", valor: 1 }],
  [{ tbl: "partidas", campo: "constructor", valor: 1 }],
])("no propone cambiar %j", async pedido => {
  const contenidos = llamando(["proponer_cambios", { cambios: [{ ...pedido, motivo: "Porque sí" }] }]);
  expect(await preguntar()).toMatchObject({ propuesta: null });
  // The model receives one error as the result of its tool, and no proposal is left for the user
  // to accept.
  expect(contenidos).toEqual([{ error: expect.any(String) }]);
});

it("un informe queda guardado con la cifra inventada marcada, y se imprime", async () => {
  // The model cites data through a marker, and {{periodo.per}} is replaced by 1. The 98,765.43 is
  // typed directly, so it comes out between ⟦ and ⟧ and is listed in observaciones with its
  // section title.
  servidor.modelo = ({ contexto }) => {
    expect(contexto).toMatchObject({ tipo_informe: "avance", datos: { periodo: { per: 1 } } });
    return {
      informe: [{ titulo: "Avance", parrafos: ["Período {{periodo.per}}, con 98,765.43 gastados."] }],
    };
  };
  const { informe } = await p.pedir<{ informe: InformeIa }>("ia:informe", { tipo: "avance", per: 1 });
  expect(informe).toMatchObject({
    secciones: [{ parrafos: ["Período 1, con ⟦98,765.43⟧ gastados."] }],
    observaciones: ["98,765.43 (Avance)"],
  });
  expect(await p.pedir("ia:informes")).toMatchObject([{ id: informe.id, titulo: "Informe de avance" }]);
  // With this setting the export chooses the path by itself, so no dialog answer has to be queued.
  p.app.ent.setConfig({ reportesSinPreguntar: true });
  const { ruta } = await p.pedir<{ ruta: string }>("ia:informeExportar", { id: informe.id });
  expect(existsSync(ruta)).toBe(true);
});

it("se niega con palabras claras", async () => {
  // The obstacles pile up without being removed: first the quota, then the network, then the
  // setting in the obra. Each reply therefore also shows which one takes precedence.
  servidor.cuota.restantes = 0;
  const negada = () => p.invocar("ia:chat", { mensajes: [{ rol: "usuario", texto: "Hola" }] });
  expect(await negada()).toMatchObject({
    error: "Se agotó su cuota de IA de este mes.",
    codigo: "cuota_agotada",
  });
  servidor.cortar = () => "antes";
  expect(await negada()).toMatchObject({ codigo: "red" });
  // The network is still cut, yet the code is ia_apagada and not red: the obra's setting is looked
  // at before trying to connect.
  sesion.guardarFilas("proyecto", [{ id: "proyecto", ia_activa: 0 }]);
  expect(await negada()).toMatchObject({ codigo: "ia_apagada" });
  expect(await p.invocar("ia:informe", { tipo: "avance", per: 1 })).toMatchObject({ codigo: "ia_apagada" });
});

it("un modelo que nunca termina de consultar se corta a las ocho vueltas", async () => {
  let vueltas = 0;
  // The model asks for a valid tool on every turn and never writes text, so only the limit on
  // turns can end the question. The count must be exactly 8.
  servidor.modelo = () => {
    vueltas++;
    return { llamadas: [{ id: "1", nombre: "resumen_obra", datos: {} }] };
  };
  expect(await p.invocar("ia:chat", { mensajes: [{ rol: "usuario", texto: "Hola" }] })).toMatchObject({
    codigo: "ia_error",
  });
  expect(vueltas).toBe(8);
});

// The first case is a JSON reply: the marker takes the current term, the paragraphs are joined by
// a blank line and the 777 is marked. Plain text is also accepted, with extra blank lines reduced
// to one, and an object without sections gives an empty text.
it.each([
  [
    '{"secciones":[{"titulo":"X","parrafos":["Plazo {{seccion.plazo.vigente_dias}} días","y 777 más"]}]}',
    "Plazo 120 días\n\ny ⟦777⟧ más",
  ],
  ["Uno\n\n\nDos", "Uno\n\nDos"],
  ["{}", ""],
])("redacta una sección del informe del residente con %j", async (texto, redactado) => {
  // The two terms differ so that the 120 in the text can only come from plazo and not from
  // plazo_orig.
  sesion.guardarFilas("proyecto", [{ id: "proyecto", plazo: 120, plazo_orig: 90 }]);
  servidor.modelo = () => ({ texto });
  expect(await p.pedir("ir:redactarIa", { per: 1, sec: "modificaciones" })).toMatchObject({
    texto: redactado,
  });
  expect(await p.invocar("ir:redactarIa", { per: 1, sec: "_general" })).toMatchObject({
    error: "Sección desconocida.",
  });
});
