// Proceso que guarda una obra una y otra vez hasta que lo matan. Cada guardado lleva su número en todas las filas.
import { componer } from "../src/main/composicion";
import { cargarSql } from "../src/main/db/filas/sqlite";
import { ObraSesion } from "../src/main/db/sesion";

const [ruta = "", carpetaRespaldos = ""] = process.argv.slice(2);
componer();
const SQL = await cargarSql();
const obra = ObraSesion.abrir({ SQL, nodeId: "corte", appVersion: "1.0.0", carpetaRespaldos }, ruta);
const partidas = obra.db.listar("partidas");
process.send?.("listo");
for (let vuelta = partidas[0]!.metd! + 1; ; vuelta++) {
  obra.guardarFilas(
    "partidas",
    partidas.map(({ id }) => ({ id, metd: vuelta })),
  );
  await obra.guardar({ forzarRespaldo: vuelta % 5 === 0 });
}
