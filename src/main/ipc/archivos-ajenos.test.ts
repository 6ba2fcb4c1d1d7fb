// Lo que trae un archivo de otro, o uno dañado: qué lee quien lo abre, y que lo suyo sigue igual.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RespuestaIpc } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { obraEnDisco } from "../../../pruebas/sesion-de-prueba";
import { modelo } from "../servicios/planos/planos-de-prueba";

let p: CanalesDePrueba;
// The void keeps the hook from returning the assigned object, since Vitest gives a meaning to what
// beforeEach returns.
beforeEach(async () => void (p = await canalesDePrueba({ test: true })));
afterEach(async () => {
  // The app closes its open obras before the folder that holds them is deleted.
  await p.app.cerrarTodo();
  p.escritorio.limpiar();
});

const ILEGIBLE =
  "La obra tiene datos que no se pueden leer. Abra el último respaldo desde Preferencias → Respaldos.";

/** Una obra con esa orden ya hecha en su archivo, como la dejaría cualquier programa que edite SQLite. */
async function obraCon(orden: string): Promise<string> {
  const ruta = await obraEnDisco(join(p.escritorio.raiz, "ajena.vantrel"), {
    partidas: [{ id: "p", tipo: "Partida", cod: "01", item: "01", desc: "Muro", und: "m2" }],
    adelantos: [{ id: "ad", tipo: "Directo", fecha: "2026-01-15", monto: 10 }],
    cierres: [{ id: "c", per: 1, estado: "Cerrado", huella_formula: "h2:0" }],
  });
  // The file is loaded, altered by raw SQL and written back over itself, so the damage skips every
  // check the program makes when saving.
  const sql = p.app.SQL.abrir(readFileSync(ruta));
  sql.guion(orden);
  writeFileSync(ruta, sql.exportar());
  sql.cerrar();
  return ruta;
}

const escrito = (nombre: string, texto: string): string => {
  const ruta = join(p.escritorio.raiz, nombre);
  writeFileSync(ruta, texto);
  return ruta;
};

/** Qué llega, qué se pide con ello y qué lee el usuario. */
const CASOS: Readonly<Record<string, () => Promise<readonly [RespuestaIpc, string]>>> = {
  "una obra de una versión imposible": async () => {
    const ruta = await obraCon("UPDATE meta SET schema_version = -1000000000");
    return [
      await p.invocar("obra:abrir", { ruta }),
      "está dañado y no se puede abrir. Abra el último respaldo",
    ];
  },
  "una celda dañada de un cierre": async () => {
    const ruta = await obraCon(`UPDATE cierres SET bases_fad = '{"~usado":{"adelantos":{"ad":5}}}'`);
    // Opening must succeed here, as pedir expects: the damaged cell is only noticed when a view
    // needs it for the calculation.
    await p.pedir("obra:abrir", { ruta });
    return [await p.invocar("calc:vista", { vista: "panel" }), ILEGIBLE];
  },
  "un orden que no se admite": async () => {
    await p.abrirObra();
    // With no ids at all, the refusal has to come from the table itself and not from a row.
    const datos = { tabla: "cierres", ids: [] };
    return [await p.invocar("datos:reordenar", datos), "solo se escribe con las operaciones de cierre"];
  },
  "los metrados de una obra dañada": async () => {
    const ruta = await obraCon("ALTER TABLE metrados DROP COLUMN ord");
    // The user's own healthy obra is open while the damaged one is read as an import source, which
    // is why the expected sentence says theirs did not change.
    await p.abrirObra();
    return [await p.invocar("metrados:importarLeer", { ruta }), "está dañada. La suya no cambió"];
  },
};
// The cases are functions, so p is read when each test runs, after beforeEach has set it. Only a
// fragment of each sentence is compared.
it.each(Object.entries(CASOS))("%s se dice en una frase", async (_, caso) => {
  const [respuesta, frase] = await caso();
  expect(respuesta).toMatchObject({ ok: false, error: expect.stringContaining(frase) });
});

it("un modelo IFC con un texto de otro alfabeto más largo que una página se lee", async () => {
  await p.abrirObra();
  // Four hexadecimal digits per character, repeated 200,000 times, make a single text of 800,000
  // characters in the file.
  const largo = `\\X2\\${"00C1".repeat(200_000)}\\X0\\`;
  const ruta = escrito("a.ifc", modelo(`#1=IFCWALL('0000000000000000000001',$,'${largo}',$,$,$,$,$)`));
  expect(await p.pedir("planos:abrir", { ruta })).toMatchObject({ formato: "ifc" });
});
