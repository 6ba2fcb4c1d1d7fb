import { NubeClient } from "@marevia/shared/nube/cliente";
import { expect, it } from "vitest";
import { Partida, type Persona } from "../../../pruebas/avances-entre-varios";
import { componer } from "../composicion";
import { cargarSql } from "../db/sqlite";
import { listarConflictos } from "./conflictos";
import { sincronizarObra } from "./sincronizar";

componer();

async function sincronizar({ sesion, servidor, nombre }: Persona): Promise<readonly string[]> {
  const nube = new NubeClient("http://nube", servidor.conexion, async () => nombre);
  return (await sincronizarObra(nube, sesion.db, () => {})).porAprobar;
}

it.each<[caso: string, guion: string, hacen: (ana: Persona, beto: Persona) => void]>([
  [
    "uno cambió la cantidad mientras el otro la aprobaba",
    "Ana escribe 1 5, Ana sube, Beto sube, Beto aprueba 1, Beto sube",
    ana => ana.hacer("escribe", ["1", "7"]),
  ],
])(
  "quien veía aprobado un avance lee que ya no lo está, y quien lo aprobó, también en Conflictos: %s",
  async (_, guion, hacen) => {
    const partida = new Partida(await cargarSql(), ["Ana", "Beto", "Carla"]);
    const [ana, beto, carla] = partida.personas as [Persona, Persona, Persona];
    await partida.compartir();
    for (const paso of guion.split(", ")) await partida.paso(paso);
    await sincronizar(carla);
    expect(carla.aprobado(1)).toBeGreaterThan(0);
    partida.reloj += 60_000;
    hacen(ana, beto);
    const leyo: string[] = [];
    for (const persona of [ana, carla, beto, carla, beto]) {
      partida.reloj += 60_000;
      const avisos = await sincronizar(persona);
      if (persona === carla) leyo.push(...avisos);
    }
    expect(carla.aprobado(1)).toBe(0);
    expect(leyo).toEqual(["AV-001 P Losa"]);
    expect(listarConflictos(carla.sesion)).toEqual([]);
    const leidos = listarConflictos(beto.sesion).flatMap(({ campos }) => campos);
    expect(leidos).toContainEqual({ campo: "Estado", quedo: "Borrador", perdio: "Aprobado" });
  },
);
