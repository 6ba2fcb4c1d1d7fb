import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { ServidorNube } from "../../../pruebas/servidor-nube";

it("en un equipo que cambia de cuenta nadie escribe con el rol de quien lo usaba", async () => {
  const servidor = new ServidorNube();
  for (const usuario of ["ana", "rosa"]) servidor.cuentas.set(`clave-de-${usuario}`, { usuario, ia: false });
  const { app, escritorio, ventana, ...p } = await canalesDePrueba({ conexion: servidor.conexion });
  const conectar = (quien: string) =>
    p.pedir("sync:configurar", { servidor: "https://nube.empresa.example", clave: `clave-de-${quien}` });
  const guardar = () =>
    p.invocar("datos:guardar", { tabla: "partidas", filas: [{ item: "09", desc: "Muro", tipo: "Partida" }] });
  try {
    await conectar("ana");
    await p.abrirObra();
    await p.pedir("sync:subirObra");
    expect(await guardar()).toMatchObject({ ok: true });
    await p.pedir("sync:ahora");
    [...servidor.obras.values()][0]!.miembros.set("rosa", "lector");
    await conectar("rosa");
    expect(await guardar()).toMatchObject({ ok: false });
    await p.pedir("sync:ahora");
    expect(ventana).toMatchObject({ rol: "lector", rolPendiente: false });
    await conectar("ana");
    await p.pedir("sync:ahora");
    expect(await guardar()).toMatchObject({ ok: true });
  } finally {
    await app.cerrarTodo();
    escritorio.limpiar();
  }
});

it.each(["compartió", "descargó"])(
  "lo que Ana escribió sin conexión en la obra que %s no sube con la cuenta de Luis, que recibió su archivo en una memoria",
  async como => {
    const servidor = new ServidorNube();
    for (const usuario of ["ana", "luis"])
      servidor.cuentas.set(`clave-de-${usuario}`, { usuario, ia: false });
    const { app, escritorio, ventana, ...p } = await canalesDePrueba({ conexion: servidor.conexion });
    const conectar = (quien: string) =>
      p.pedir("sync:configurar", { servidor: "https://nube.empresa.example", clave: `clave-de-${quien}` });
    const abrir = (nombre: string) => app.abrirObra(ventana, join(app.ent.carpetaObras, `${nombre}.vantrel`));
    try {
      await conectar(como === "compartió" ? "ana" : "luis");
      await p.abrirObra();
      await p.pedir("sync:subirObra");
      const obra = [...servidor.obras.values()][0]!;
      for (const usuario of ["ana", "luis"]) obra.miembros.set(usuario, "admin");
      await conectar("ana");
      if (como === "descargó") await p.pedir("sync:descargarObra", { id: obra.id, nombre: "De Ana" });
      const sesion = ventana.sesion!;
      const subidas = obra.cambios.length;
      sesion.guardarFilas("partidas", [{ id: "de-ana", item: "09", desc: "Muro", tipo: "Partida" }]);
      await sesion.guardar();
      for (const nombre of ["en-la-memoria", "otra-vez"])
        copyFileSync(sesion.ruta!, join(app.ent.carpetaObras, `${nombre}.vantrel`));

      // Abierta antes de conectarse.
      await abrir("en-la-memoria");
      await conectar("luis");
      await expect(p.pedir("sync:ahora")).rejects.toThrow("«ana» no alcanzó a subir");
      expect(
        await p.invocar("datos:guardar", { tabla: "partidas", filas: [{ item: "10", tipo: "Partida" }] }),
      ).toMatchObject({ error: expect.stringContaining("«ana» no alcanzó a subir") });
      // Si no la tiene ya, se le ofrece descargar la suya.
      const suya = como === "compartió" ? null : expect.stringContaining("Puente");
      expect(await p.pedir("sync:obrasRemotas")).toMatchObject([{ id: obra.id, ruta: suya }]);
      // Con su cuenta conectada se abre como lo que llega de fuera.
      expect(await abrir("otra-vez")).toMatchObject({ nube: { obraId: null } });
      expect(obra.cambios.length).toBe(subidas);

      await conectar("ana");
      // Lo suyo está en un archivo que no es el último que se abrió.
      expect(await p.pedir("sync:obrasRemotas")).toMatchObject([{ id: obra.id, espera: true }]);
      await abrir("en-la-memoria");
      await p.pedir("sync:ahora");
      expect(obra.cambios.length).toBeGreaterThan(subidas);
    } finally {
      await app.cerrarTodo();
      escritorio.limpiar();
    }
  },
);
