/*
 * Runs gestionNube with a real ObraSesion against an in-memory server, and checks how the gestion
 * of this machine and the cloud's end up after each exchange. An operation goes through the
 * session to the fake's post, where the shared aplicarGestion applies it; the tests then compare
 * leerGestion(sesion) with servidor.g. Calling servidor.aplicar plays another person registering
 * something, and assigning servidor.g plays a server put back to another state. The session, the
 * server and the temporary folder are module variables rebuilt before each test, so helpers that
 * read them work only inside a test.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { consultaDe } from "@marevia/shared/gestion/copias";
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { type DocumentoGestion, gestionVacia, planDe } from "@marevia/shared/gestion/modelo";
import { aplicarGestion } from "@marevia/shared/gestion/operaciones";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { FilaConflicto } from "../../db/filas/remotas";
import { ObraSesion } from "../../db/sesion";
import { comandoHistorial, registrarPasoPlan } from "./deshacer-plan";
import { adjuntarEvidencia, guardarEvidencia, listarEvidencias, sha256DeBytes } from "./evidencias";
import { gestionNube } from "./nube";
import { instalarConexionGestion } from "./nube-enlace";
import { comoVuelve, recuperarRegistro } from "./nube-perdidos";
import { ejecutarGestion, leerGestion } from "./servicio";

/**
 * Must match what enlazar builds from the cloud_obra_id set in beforeEach: "obra 1" goes through
 * encodeURIComponent and becomes "obra%201". The fake compares routes with this text and cuts its
 * length off the logged ones, so the gestion itself is logged as "GET " with nothing after the
 * space.
 */
const BASE = "/api/v1/obras/obra%201/gestion";

/** Guarda la gestión y las evidencias como el servicio, y aplica las operaciones. */
class ServidorFalso {
  /**
   * Null stands for a cloud that has no gestion of this obra yet; a post to /iniciar fills it, and
   * the other posts need it filled.
   */
  g: DocumentoGestion | null = null;
  /**
   * Keyed by evidence id and kept in insertion order, which is also the order in which the list
   * hands them out to be downloaded.
   */
  readonly archivos = new Map<string, Record<string, string>>();
  readonly pedidos: string[] = [];
  readonly pull = vi.fn(async () => {});
  readonly avisar = vi.fn();
  /** Lo que responde en lugar de la gestión. */
  respuesta: object | undefined;

  async get(pedida: string): Promise<unknown> {
    const [ruta, consulta] = pedida.split("?") as [string, string?];
    this.pedidos.push(`GET ${ruta.slice(BASE.length)}`);
    if (ruta === BASE) {
      // The query carries what the caller already has. When it equals consultaDe of the server's
      // gestion, the answer says so without sending the document; with g null the test is falsy
      // and the answer is { gestion: null }.
      const igual = this.g && consulta === consultaDe(this.g);
      return this.respuesta ?? (igual ? { igual } : { gestion: this.g });
    }
    // The whole entries go in the list, bytes included, though the client relies on just id and
    // sha256 from it. An id that is not stored gives undefined on the next line.
    if (ruta === `${BASE}/evidencias`) return { archivos: [...this.archivos.values()] };
    return this.archivos.get(ruta.split("/").at(-1)!);
  }

  async post(ruta: string, cuerpo: unknown): Promise<unknown> {
    this.pedidos.push(`POST ${ruta.slice(BASE.length)}`);
    // The JSON round trip separates the server's data from the caller's objects, as a network
    // would, so a later change on one side cannot show up on the other.
    const copia = JSON.parse(JSON.stringify(cuerpo));
    if (ruta === `${BASE}/iniciar`) this.g = copia;
    else if (ruta === BASE) this.aplicar(copia);
    else {
      const { comando, nombre, mime, bytes } = copia;
      // The constancia may already be in the auditoria, for instance when it went up with
      // /iniciar. Applying the command again is skipped then, and just the file is stored.
      if (!this.g!.auditoria.some(({ id }) => id === comando.id)) this.aplicar(comando);
      // The hash is computed from the decoded bytes and not taken from the sender, so
      // bajarEvidencia compares against what was really received.
      const sha256 = createHash("sha256").update(Buffer.from(bytes, "base64")).digest("hex");
      const { id, tabla, datos } = comando;
      this.archivos.set(id, {
        id,
        tabla,
        registro: datos.id,
        nombre,
        mime,
        sha256,
        bytes,
        fecha: "2026-03-02",
      });
      // subirEvidencias reads gestion.revision from this answer and sends the next file with it;
      // without a number there it reports the upload as failed.
      return { gestion: this.g, id };
    }
    return { gestion: this.g };
  }

  /**
   * The author and dates are fixed so that results can be compared. Whatever aplicarGestion throws
   * goes up through post and reaches the client as the server's refusal.
   */
  aplicar(operacion: OperacionGestion): void {
    this.g = aplicarGestion(this.g!, operacion, { autor: "Nube", ahora: "", hoy: "2026-03-02", huella: "h" });
  }
}

let servidor: ServidorFalso;
let sesion: ObraSesion;
let raiz: string;

// The connector is a module variable in nube-enlace, so it has to be installed again for each test
// to point at the new server.
beforeEach(async () => {
  const { raiz: carpeta, ...ctx } = await contextoDePrueba();
  raiz = carpeta;
  sesion = ObraSesion.nueva(ctx);
  sesion.db.setMeta({ cloud_obra_id: "obra 1" });
  servidor = new ServidorFalso();
  instalarConexionGestion(() => servidor);
});
// The session is closed before its folder is deleted, since the open obra may still hold files
// there.
afterEach(async () => {
  await sesion.cerrar({ guardar: false });
  rmSync(raiz, { recursive: true, force: true });
});

/**
 * The operation id comes from the code, so two calls with "F1" are the same operation repeated,
 * unless another id is passed. The revision is the one this machine has at the moment of the call,
 * which is how several tests obtain an outdated one.
 */
const frente = (codigo: string, id = `operacion-${codigo}`): OperacionGestion => ({
  id,
  revision: leerGestion(sesion).revision,
  accion: "guardar",
  tabla: "frentes",
  datos: { codigo, nombre: codigo },
});
const documento = (nombre: string, texto = "%PDF-1.7"): string => {
  const ruta = join(raiz, nombre);
  writeFileSync(ruta, texto);
  return ruta;
};

test("la primera vez sube lo que la obra ya tenía; después, el servidor aplica y aquí queda la copia", async () => {
  ejecutarGestion(sesion, frente("F1"), "Ana");
  const { id } = leerGestion(sesion).frentes[0]!;
  adjuntarEvidencia(sesion, "frentes", id, documento("acta.pdf"), leerGestion(sesion).revision, "Ana");
  await gestionNube.refrescar(sesion);
  // The order matters: the gestion goes up first with /iniciar, and the evidence after it, because
  // its record and constancia must already be on the server.
  expect(servidor.pedidos).toEqual(["GET ", "POST /iniciar", "GET /evidencias", "POST /evidencias"]);
  expect(servidor.archivos.size).toBe(1);

  const alCambio = vi.fn();
  sesion.on("cambio", alCambio);
  await gestionNube.operar(sesion, frente("F2"));
  expect(leerGestion(sesion).frentes.map(f => f.codigo)).toEqual(["F1", "F2"]);
  // One event for each operation so far: F1, the attachment and F2. Taking the cloud's copy must
  // not add or drop any.
  expect(sesion.db.sql.valor("SELECT count(*) FROM gestion_eventos")).toBe(3);
  expect(alCambio).toHaveBeenCalledWith({ tablas: [], remoto: true });
  expect(servidor.pull).not.toHaveBeenCalled();
  // Un aviso sin cambios haría que la página volviera a leer, y así sin fin.
  alCambio.mockClear();
  // A gestion that lacks the reservas list must read as equal to the local one, or each refresh
  // would announce a change.
  const { reservas: _, ...deOtraVersion } = servidor.g!;
  for (const g of [servidor.g, deOtraVersion as DocumentoGestion]) {
    servidor.g = g;
    await gestionNube.refrescar(sesion);
  }
  expect(alCambio).not.toHaveBeenCalled();
});

test("si el servidor no responde, nadie espera dos veces, y repetir lo mismo no lo duplica", async () => {
  await gestionNube.refrescar(sesion);
  // Llega y se hace, pero la respuesta se pierde.
  vi.spyOn(servidor, "post").mockImplementationOnce(async (_ruta, operacion) => {
    // The operation is applied before the error is thrown, so the server holds F1 while the client
    // cannot know it.
    servidor.aplicar(operacion as OperacionGestion);
    throw new ErrorUsuario("Sin conexión.", "red");
  });
  const pedidas = [frente("F1"), frente("F2")];
  const primeras = await Promise.allSettled(pedidas.map(una => gestionNube.operar(sesion, una)));
  for (const una of primeras)
    expect(una).toMatchObject({ reason: { message: expect.stringContaining("no se sabe si quedó") } });
  // Both operations were queued together. The first used up the wait, and the second was rejected
  // with the same message without being sent.
  expect(servidor.post).toHaveBeenCalledTimes(1);
  // The same objects go again with the same ids. F1 is already on the server and must not appear
  // twice; F2 arrives for the first time.
  for (const una of pedidas) await gestionNube.operar(sesion, una);
  expect(codigosDe(leerGestion(sesion))).toBe("F1 F2");
});

/** Una copia de la gestión con esas operaciones. */
const conFrentes = (...codigos: string[]): DocumentoGestion =>
  codigos.reduce(
    (g, codigo, revision) =>
      aplicarGestion(
        g,
        { ...frente(codigo), revision },
        { autor: "Nube", ahora: "", hoy: "2026-03-02", huella: codigo },
      ),
    gestionVacia(),
  );
/**
 * Gives undefined for a null gestion, so a server left without one fails the comparison instead of
 * breaking the test.
 */
const codigosDe = (g: DocumentoGestion | null) => g?.frentes.map(({ codigo }) => codigo).join(" ");

// Each row has the codes the cloud holds on the second refresh, the ones both sides must end with,
// and part of the notice if one is expected. In the last row "f2" and "F2" count as the same code
// once normalized, so the local one is kept as "F2-2".
test.each([
  ["la nube no tenía ninguna", null, "F1 F2"],
  ["la nube tiene una vacía", [], "F1 F2"],
  ["la nube volvió a la de ayer", ["F1"], "F1 F2"],
  ["la nube sabe más", ["F1", "F2", "F3"], "F1 F2 F3"],
  ["cada una sabe algo que la otra no", ["F1", "F3"], "F1 F3 F2", "Quedaron todos"],
  ["las dos usaron un mismo código", ["F1", "f2"], "F1 f2 F2-2", "Quedaron todos"],
])("%s: nada confirmado se pierde", async (_, enNube, queda, aviso = "") => {
  // Both sides start level at F1 F2; what the cloud holds is then swapped behind the client's
  // back.
  servidor.g = conFrentes("F1", "F2");
  await gestionNube.refrescar(sesion);
  // Null passes through as null, while an empty array is truthy and builds an empty gestion, so
  // the first two rows test different answers.
  servidor.g = enNube && conFrentes(...enNube);
  await gestionNube.refrescar(sesion);
  expect([codigosDe(leerGestion(sesion)), codigosDe(servidor.g)]).toEqual([queda, queda]);
  expect(sesion.db.conflictos()).toEqual([]);
  expect(servidor.avisar.mock.calls).toEqual(aviso ? [[expect.stringContaining(aviso)]] : []);
  const copias = join(raiz, "respaldos");
  const archivos = existsSync(copias) ? readdirSync(copias, { recursive: true }).join() : "";
  // The copy of this machine's gestion is expected in exactly the rows that give a notice, where
  // each side had something the other lacked.
  expect(archivos.includes("gestion-de-este-equipo")).toBe(aviso !== "");
});

test("quien no puede cambiar toda la gestión no la repone: lee qué falta, hasta que otro lo trae de vuelta", async () => {
  servidor.g = conFrentes("F1", "F2");
  await gestionNube.refrescar(sesion);
  // The role is read from the local data of the obra. With this one the missing F2 cannot be put
  // back from here, so it goes to the conflicts.
  sesion.db.setLocal("rol_nube", "supervisor");
  const alVolver = async (...codigos: string[]) => {
    servidor.g = conFrentes(...codigos);
    await gestionNube.refrescar(sesion);
    const perdidos = sesion.db.conflictos().map(({ perdedor }) => JSON.parse(perdedor).codigo);
    return [codigosDe(leerGestion(sesion)), perdidos.join()];
  };
  expect(await alVolver("F1")).toEqual(["F1", "F2"]);
  expect(servidor.avisar).toHaveBeenCalledWith(expect.stringContaining("Volverán cuando sincronice"));
  // F2 returns just as it was lost, so its conflict is forgotten and the list of lost codes is
  // empty again.
  expect(await alVolver("F1", "F2")).toEqual(["F1 F2", ""]);
  expect(servidor.pedidos).not.toContain("POST /iniciar");
});

test("lo primero que se registra después de que el servidor vuelve a un respaldo queda, con lo que le faltaba", async () => {
  servidor.g = conFrentes("F1", "F2");
  await gestionNube.refrescar(sesion);
  servidor.g = conFrentes("F1");
  // There is no refresh in between: the operation itself has to discover that the server went
  // back, restore F2 and then add F3.
  await gestionNube.operar(sesion, frente("F3"));
  expect([codigosDe(leerGestion(sesion)), codigosDe(servidor.g)]).toEqual(["F1 F2 F3", "F1 F2 F3"]);
});

// Each row gives the table, the field changed, the values of the three records at the end, and
// what the conflicts must show. For actividades the cloud's [1, 7, 1] stays whole and the local 5
// of A1 is lost; for equipos "Taller" survives because nobody else touched that record.
test.each([
  // Del cronograma queda uno entero; de lo demás, cada registro como lo dejó quien lo cambió.
  ["actividades", "duracion", [1, 7, 1], ["A1 5"]],
  ["equipos", "observacion", ["Taller", "Grúa", ""], []],
  ["equipos", "observacion", ["Taller", "Grúa", "Suya"], ["E3 Mía"]],
] as const)("tras un respaldo, de %s solo se lee que se perdió lo que aquí se cambió", async (...caso) => {
  const [tabla, campo, quedan, perdidos] = caso;
  const { obra, actividad } = GestionDePrueba.conBase();
  const ids = [1, 2, 3].map(n =>
    tabla === "actividades"
      ? actividad(`A${n}`)
      : obra.guardar(tabla, { codigo: `E${n}`, nombre: "Equipo", estado: "Disponible" }),
  );
  const respaldo = obra.g;
  const cambiar = (cual: number, valor: unknown) => obra.guardar(tabla, { id: ids[cual], [campo]: valor });
  // These changes reach this machine before the server goes back. Record 2 is touched as well only
  // in the row where both sides write on it.
  cambiar(0, tabla === "actividades" ? 5 : "Taller");
  if (perdidos[0] === "E3 Mía") cambiar(2, "Mía");
  servidor.g = obra.g;
  await gestionNube.traer(sesion);
  // The server returns to the state before those changes, and someone else works on from there.
  obra.g = respaldo;
  cambiar(1, quedan[1]);
  if (quedan[2] === "Suya") cambiar(2, "Suya");
  servidor.g = obra.g;
  await gestionNube.refrescar(sesion);
  const lista: readonly object[] = leerGestion(sesion)[tabla];
  // An observacion that was never written is missing from the record, so it is read as empty text.
  expect(lista.map(uno => (uno as Record<string, unknown>)[campo] ?? "")).toEqual(quedan);
  const leidos = sesion.db.conflictos().map(({ perdedor }) => JSON.parse(perdedor));
  expect(leidos.map(uno => `${uno.codigo} ${uno[campo]}`)).toEqual(perdidos);
});

test("una respuesta sin la gestión es un fallo, y no cambia ninguna de las dos", async () => {
  servidor.g = conFrentes("F1");
  await gestionNube.refrescar(sesion);
  servidor.g = conFrentes("F1", "F2");
  servidor.respuesta = {};
  await expect(gestionNube.refrescar(sesion)).rejects.toThrow("no respondió con la gestión");
  expect([codigosDe(leerGestion(sesion)), codigosDe(servidor.g)]).toEqual(["F1", "F1 F2"]);
});

test("las órdenes van una tras otra, y una que falla no detiene a las demás", async () => {
  await gestionNube.refrescar(sesion);
  // The second operation has its own id but repeats the code F1, so it is a real clash and not a
  // retry. Only one operation is applied, hence revision 1 at the end.
  const resultados = await Promise.allSettled([
    gestionNube.operar(sesion, frente("F1")),
    gestionNube.operar(sesion, frente("F1", "el-mismo-codigo")),
    gestionNube.refrescar(sesion),
  ]);
  expect(resultados.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"]);
  expect(leerGestion(sesion).revision).toBe(1);
});

test("lo que otro registró mientras tanto no impide lo de aquí, salvo que cambiara lo mismo", async () => {
  await gestionNube.refrescar(sesion);
  const calendario = (feriado: string): OperacionGestion => ({
    id: `feriado-${feriado}`,
    revision: leerGestion(sesion).revision,
    accion: "configurar",
    datos: { inicio: "2026-03-02", laborables: [1, 2, 3, 4, 5], feriados: [feriado] },
  });
  // The server moves one revision ahead, and F2 is then sent with the revision this machine still
  // has.
  servidor.aplicar(frente("F1"));
  await gestionNube.operar(sesion, frente("F2"));
  servidor.aplicar(frente("F3"));
  await gestionNube.operar(sesion, calendario("2026-05-01"));
  expect(codigosDe(leerGestion(sesion))).toBe("F1 F2 F3");
  const { id } = leerGestion(sesion).frentes[0]!;
  const editar = (cambio: object, clave: string): OperacionGestion => ({
    ...frente("F1", `editar-${clave}`),
    datos: { id, ...cambio },
  });
  // Another person changes nombre while sector is changed here: different fields of one record, so
  // both stay. Further down both write sector, and the later one is refused.
  servidor.aplicar(editar({ nombre: "Torre A" }, "nombre"));
  await gestionNube.operar(sesion, editar({ sector: "Norte" }, "sector"));
  servidor.aplicar(editar({ sector: "Sur" }, "otro-sector"));
  await expect(gestionNube.operar(sesion, editar({ sector: "Este" }, "este"))).rejects.toThrow(
    "Otra persona",
  );
  expect(leerGestion(sesion).frentes[0]).toMatchObject({ nombre: "Torre A", sector: "Sur" });
  // Both calendars carry the same settings with different feriados, so they cannot be joined and
  // the other person's stays.
  servidor.aplicar(calendario("2026-07-28"));
  await expect(gestionNube.operar(sesion, calendario("2026-07-29"))).rejects.toThrow(
    "Otra persona actualizó",
  );
  expect(leerGestion(sesion).config.feriados).toEqual(["2026-07-28"]);

  // Lo de otro llega mientras lo de aquí espera su turno.
  servidor.aplicar({ ...frente("F4"), revision: servidor.g!.revision });
  // frente("F5") takes its revision before traer has brought F4, so it reaches its turn already
  // outdated.
  await Promise.all([gestionNube.traer(sesion), gestionNube.operar(sesion, frente("F5"))]);
  expect(codigosDe(leerGestion(sesion))).toBe("F1 F2 F3 F4 F5");
  const { revision } = leerGestion(sesion);
  await gestionNube.operar(sesion, frente("F6"));
  // La pantalla todavía no mostraba lo último cuando se agregó.
  await gestionNube.operar(sesion, { ...frente("F7"), revision });
  await gestionNube.adjuntar(sesion, "frentes", id, documento("acta.pdf"), revision);
  expect(servidor.archivos.size).toBe(1);

  // Lo de otro llegó después de pedirla y antes de enviarla.
  const alPedirla = leerGestion(sesion);
  // The local copy moves on with F8 before this is sent. Passing alPedirla lets the comparison
  // start from the document the user was looking at, not from the newer local one.
  const pedida = { ...editar({ sector: "Oeste" }, "oeste"), revision: alPedirla.revision };
  servidor.aplicar({ ...frente("F8"), revision: servidor.g!.revision });
  await gestionNube.traer(sesion);
  await gestionNube.operar(sesion, pedida, { alPedirla });
  expect(leerGestion(sesion).frentes[0]).toMatchObject({ sector: "Oeste" });
});

test("con el parte que otro envió a Avances baja también su fila", async () => {
  await gestionNube.refrescar(sesion);
  const enviado = { id: "parte-1", estado: "Confirmado", avanceExportado: true, avanceId: "GEST-parte-1" };
  const { auditoria, ...g } = servidor.g!;
  const nota = {
    id: "envio-de-otro",
    fecha: "",
    autor: "",
    accion: "marcar_avance",
    detalle: "",
    huella: "",
  };
  servidor.g = { ...g, partes: [enviado], auditoria: [...auditoria, nota] } as unknown as DocumentoGestion;
  await gestionNube.traer(sesion);
  await gestionNube.traer(sesion);
  // The second traer finds the same exported partes, so the rows are not pulled again.
  expect(servidor.pull).toHaveBeenCalledTimes(1);
});

test("lo de aquí entra aunque otro registre algo a cada momento", async () => {
  await gestionNube.refrescar(sesion);
  // The original method is bound before it is replaced, so the wrapper can still reach it with the
  // right this.
  const recibir = servidor.post.bind(servidor);
  const deOtro = ["F1", "F2", "F3"];
  servidor.post = async (ruta, cuerpo) => {
    // Each post lets in one more record from another person just before it is handled, until the
    // list runs out. F4 ending last shows that it was sent again each time it came late.
    const codigo = deOtro.shift();
    if (codigo) servidor.aplicar({ ...frente(codigo), revision: servidor.g!.revision });
    return recibir(ruta, cuerpo);
  };
  await gestionNube.operar(sesion, frente("F4"));
  expect(codigosDe(leerGestion(sesion))).toBe("F1 F2 F3 F4");
});

test("de dos actividades del plan, cada persona corrige la suya", async () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  const ids = ["A1", "A2"].map(codigo => actividad(codigo));
  servidor.g = obra.g;
  await gestionNube.traer(sesion);
  const { revision } = leerGestion(sesion);
  // The revision stays the one seen at the start, so the change of 7 is sent after the server
  // already applied the 5 to the other actividad.
  const alargar = (i: number, duracion: number): OperacionGestion => ({
    ...{ id: `duracion-${i}-${duracion}`, revision, accion: "guardar", tabla: "actividades" },
    datos: { id: ids[i], duracion },
  });
  servidor.aplicar(alargar(0, 5));
  await gestionNube.operar(sesion, alargar(1, 7));
  expect(leerGestion(sesion).actividades.map(({ duracion }) => duracion)).toEqual([5, 7]);
  servidor.aplicar({ ...alargar(1, 8), revision: servidor.g!.revision });
  // revision + 2 counts the two changes already seen here, the 5 and the 7. The 8 came after them,
  // so the 9 would overwrite a duration this person had not seen.
  await expect(gestionNube.operar(sesion, { ...alargar(1, 9), revision: revision + 2 })).rejects.toThrow(
    "Otra persona",
  );
});

test("dos que planifican a la vez conservan lo suyo, y deshacer lo de uno no toca lo del otro", async () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  const [una, otra] = [actividad("A01"), actividad("A02")];
  servidor.g = obra.g;
  const visto = await gestionNube.traer(sesion);
  // A plan carries the whole list of actividades, so this one also sends the other person's
  // actividad with its old duration.
  const con = (id: string, duracion: number) =>
    visto.actividades.map(a => (a.id === id ? { ...a, duracion } : a));
  const planificar = (id: string, duracion: number, revision = visto.revision): OperacionGestion => ({
    ...{ id: `plan-${id}-${duracion}`, revision, accion: "planificar" },
    datos: { actividades: con(id, duracion) },
  });
  servidor.aplicar(planificar(otra, 5));
  // Lo de otro ya llegó a este equipo, y la pantalla todavía no lo mostraba.
  await gestionNube.traer(sesion);
  const mia = planificar(una, 3);
  // The plan is compared with antes, what the screen showed: A01 went from 1 to 3 and A02 stayed
  // at 1 there, so the 5 of the other person is respected.
  const { previo, documento } = await gestionNube.operar(sesion, mia, { antes: planDe(visto) });
  const duraciones = () => leerGestion(sesion).actividades.map(({ duracion }) => duracion);
  expect(duraciones()).toEqual([3, 5]);
  // previo and documento are the gestion around this very change, so undoing returns A01 from 3 to
  // 1 and leaves A02 at 5.
  registrarPasoPlan(sesion, mia, previo, documento);
  await gestionNube.operar(sesion, comandoHistorial(sesion, leerGestion(sesion), "deshacer"));
  expect(duraciones()).toEqual([1, 5]);
  // Against the plan first seen, A02 goes from 1 to 7, but it is already 5: both changed the same
  // actividad, and it is refused by name.
  await expect(gestionNube.operar(sesion, planificar(otra, 7), { antes: planDe(visto) })).rejects.toThrow(
    "Otra persona cambió «A02 · A02»",
  );
});

test("un plan semanal no se compromete con lo que otro le agregó sin que se viera", async () => {
  const { obra, responsable, actividad: crear } = GestionDePrueba.conBase();
  const semana = obra.guardar("semanas", { nombre: "Semana 1", inicio: LUNES });
  const compromiso = (codigo: string) =>
    obra.guardar("compromisos", {
      ...{ semana, responsable, actividad: crear(codigo), cantidad: 1, hasta: LUNES },
      ...{ criterio: "Metrado", aceptacion: "Capataz" },
    });
  compromiso("A1");
  servidor.g = obra.g;
  await gestionNube.traer(sesion);
  // The revision is read on each call. The refused attempt has already brought A2 to this machine,
  // so the second one is made with it in view.
  const comprometer = (id: string): OperacionGestion => {
    const { revision } = leerGestion(sesion);
    return { id, revision, accion: "comprometer", datos: { id: semana } };
  };
  compromiso("A2");
  servidor.g = obra.g;
  await expect(gestionNube.operar(sesion, comprometer("sin-verlo"))).rejects.toThrow("Otra persona");
  await gestionNube.operar(sesion, comprometer("ya-visto"));
  expect(leerGestion(sesion).semanas).toMatchObject([{ estado: "Comprometida" }]);
});

test("las fotos de otro que tardan en bajar no hacen esperar a quien registra algo", async () => {
  await gestionNube.refrescar(sesion);
  const leer = servidor.get.bind(servidor);
  let llegar = () => {};
  // The list of evidence stays waiting until llegar is called. The executor runs at once, so
  // llegar is already the real resolver when it is used.
  const fotos = new Promise<void>(resolver => (llegar = resolver));
  servidor.get = async ruta => {
    if (ruta.endsWith("/evidencias")) await fotos;
    return leer(ruta);
  };
  // It is left without await on purpose: operar and traer must finish while this refresh is still
  // stopped at the evidence.
  const alDia = gestionNube.refrescar(sesion);
  await gestionNube.operar(sesion, frente("F1"));
  expect(codigosDe(await gestionNube.traer(sesion))).toBe("F1");
  llegar();
  await alDia;
});

test("una evidencia que faltó al abrir un respaldo vuelve de la nube, y vacía no sube", async () => {
  ejecutarGestion(sesion, frente("F1"), "Ana");
  const { id } = leerGestion(sesion).frentes[0]!;
  adjuntarEvidencia(sesion, "frentes", id, documento("acta.pdf"), leerGestion(sesion).revision, "Ana");
  await gestionNube.refrescar(sesion);
  const { sql } = sesion.db;
  // Leaves the row with no bytes, as when a backup was opened without the file.
  const perder = () => sql.ejecutar("UPDATE gestion_archivos SET bytes = x''");
  perder();
  await gestionNube.refrescar(sesion);
  // The text "%PDF-1.7" has 8 bytes, so the content is back in the same row.
  expect(sql.valor("SELECT length(bytes) FROM gestion_archivos")).toBe(8);

  perder();
  servidor.archivos.clear();
  await gestionNube.refrescar(sesion);
  // subirEvidencias takes just the rows with more than 0 bytes, so the empty one cannot replace
  // anything in the cloud.
  expect(servidor.archivos.size).toBe(0);
});

test("una evidencia que quedó sin constancia al volver el servidor a un respaldo sube con ella", async () => {
  servidor.g = conFrentes("F1");
  await gestionNube.refrescar(sesion);
  const { id: registro } = leerGestion(sesion).frentes[0]!;
  const bytes = Buffer.from("%PDF-1.7");
  const archivo = {
    nombre: "acta.pdf",
    mime: "application/pdf",
    sha256: sha256DeBytes(bytes),
    fecha: "",
  } as const;
  // Stored directly, without the operation that would leave its constancia in the auditoria. It
  // still goes up because its frente exists in the gestion.
  guardarEvidencia(sesion, { id: "foto-de-beto", tabla: "frentes", registro, bytes, ...archivo });
  await gestionNube.refrescar(sesion);
  expect([...servidor.archivos.keys()]).toEqual(["foto-de-beto"]);
  expect(leerGestion(sesion).auditoria.at(-1)).toMatchObject({ id: "foto-de-beto", autor: "Nube" });
});

test("una evidencia del servidor se guarda con un nombre y una clase conocidos, o no se guarda", async () => {
  ejecutarGestion(sesion, frente("F1"), "Ana");
  await gestionNube.refrescar(sesion);
  const { id: registro } = leerGestion(sesion).frentes[0]!;
  const { revision } = leerGestion(sesion);
  const { id } = await gestionNube.adjuntar(sesion, "frentes", registro, documento("plano.pdf"), revision);
  const archivo = servidor.archivos.get(id)!;
  const ajena = (cambios: Record<string, string>) => {
    servidor.archivos.set("ajena", { ...archivo, id: "ajena", ...cambios });
    return gestionNube.refrescar(sesion);
  };
  // It takes its place in the Map before "sana", and later changes keep that place. The damaged
  // file is thus tried first, and "sana" must arrive all the same.
  servidor.archivos.set("ajena", archivo);
  servidor.archivos.set("sana", { ...archivo, id: "sana", nombre: "sana.pdf" });
  // "AAAA" decodes to three bytes whose hash is not the one announced. In the next case the hash
  // agrees but the mime is not an accepted one.
  await expect(ajena({ bytes: "AAAA" })).rejects.toThrow("firma de integridad");
  await expect(ajena({ mime: "text/html" })).rejects.toThrow("firma de integridad");
  await ajena({ nombre: "../../plano:1.pdf" });
  const nombres = listarEvidencias(sesion, "frentes", registro).map(e => e.nombre);
  // Each slash and the colon become "_", so the name cannot point to another folder:
  // "../../plano:1.pdf" is kept as ".._.._plano_1.pdf".
  expect(nombres.sort()).toEqual([".._.._plano_1.pdf", "plano.pdf", "sana.pdf"]);
});

test("un parte perdido vuelve con la cantidad que tenía corregida, y se dice que vuelve en borrador", () => {
  const perdido = { id: "p1", cantidad: 80, cantidadCorregida: 8, estado: "Confirmado" };
  const [perdedor, ganador] = [perdido, { borrada: 1 }].map(version => JSON.stringify(version));
  // tbl must be written exactly as nombreDe builds it, since comoVuelve finds the list by
  // comparing that text.
  const conflicto = { tbl: "Gestión de obra: Partes de campo", perdedor: perdedor!, ganador };
  const { datos } = recuperarRegistro("partes", conflicto as FilaConflicto, gestionVacia());
  // The gestion is empty, so the lost record is taken whole, and cantidadParte turns the 80 with
  // its correction into 8.
  expect(datos.cantidad).toBe(8);
  expect(comoVuelve(conflicto)).toBe("Al recuperarlo queda «Borrador»: vuelva a dejarlo «Confirmado».");
});
