import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { ServidorNube } from "../../../pruebas/servidor-nube";

const PARTIDA = { item: "09", desc: "Muro", tipo: "Partida" };

/** Un equipo en que se conectan Ana, que comparte la obra, y Lola, su lectora. */
async function equipoDeDos() {
  const servidor = new ServidorNube();
  for (const usuario of ["ana", "lola"]) servidor.cuentas.set(`clave-de-${usuario}`, { usuario, ia: false });
  const p = await canalesDePrueba({ conexion: servidor.conexion });
  const conectar = (quien: string) =>
    p.pedir("sync:configurar", { servidor: "https://nube.empresa.example", clave: `clave-de-${quien}` });
  await conectar("ana");
  await p.abrirObra();
  await p.pedir("sync:subirObra");
  const obra = [...servidor.obras.values()][0]!;
  obra.miembros.set("lola", "lector");
  return {
    ...p,
    obra,
    conectar,
    guardar: () => p.invocar("datos:guardar", { tabla: "partidas", filas: [PARTIDA] }),
    terminar: async () => {
      await p.app.cerrarTodo();
      p.escritorio.limpiar();
    },
  };
}

it("en un mismo equipo cada persona tiene su archivo de la obra, y al volver encuentra el suyo", async () => {
  const { app, ventana, obra, conectar, guardar, terminar, pedir } = await equipoDeDos();
  try {
    const deAna = ventana.sesion!.ruta!;
    expect(await guardar()).toMatchObject({ ok: true });
    await ventana.sesion!.guardar();
    const subidas = obra.cambios.length;

    await conectar("lola");
    const esDeAna = expect.stringContaining("de la cuenta «ana»");
    expect(await guardar()).toMatchObject({ ok: false, error: esDeAna });
    await expect(pedir("sync:ahora")).rejects.toThrow("de la cuenta «ana»");
    expect(await pedir("sync:obrasRemotas")).toMatchObject([{ id: obra.id, ruta: null }]);
    await pedir("sync:descargarObra", { id: obra.id, nombre: "Puente" });
    expect(ventana).toMatchObject({ rol: "lector", archivoDe: null });
    const deLola = ventana.sesion!.ruta!;
    expect(obra.cambios.length).toBe(subidas);

    await conectar("ana");
    expect(app.estadoObra(ventana)).toMatchObject({ ruta: deLola, archivoDe: "lola", soloLectura: true });
    expect(await pedir("sync:obrasRemotas")).toMatchObject([{ id: obra.id, ruta: deAna }]);
    await app.abrirObra(ventana, deAna);
    await pedir("sync:ahora");
    expect(obra.cambios.length).toBeGreaterThan(subidas);
  } finally {
    await terminar();
  }
});

it("lo que Ana escribió sin conexión no sube con la cuenta de quien recibió su archivo en una memoria", async () => {
  const { app, ventana, obra, conectar, guardar, terminar, pedir } = await equipoDeDos();
  try {
    obra.miembros.set("lola", "admin");
    await guardar();
    await ventana.sesion!.guardar();
    const subidas = obra.cambios.length;
    const recibido = join(app.ent.carpetaObras, "en-la-memoria.vantrel");
    copyFileSync(ventana.sesion!.ruta!, recibido);
    await conectar("lola");
    await app.abrirObra(ventana, recibido);
    await expect(pedir("sync:ahora")).rejects.toThrow("de la cuenta «ana»");
    expect(obra.cambios.length).toBe(subidas);
    await conectar("ana");
    await pedir("sync:ahora");
    expect(obra.cambios.length).toBeGreaterThan(subidas);
  } finally {
    await terminar();
  }
});
