// El camino de una edición dentro del proceso principal, con una obra grande: de guardar la celda a tener
// listas las vistas de la pantalla donde se escribió.
import { rmSync } from "node:fs";
import type { NombreVista } from "@marevia/shared/programa/ipc";
import type { FilaParcial } from "../../src/main/db/filas/filas-db";
import { ObraSesion } from "../../src/main/db/sesion";
import { PuenteMotor } from "../../src/main/puente/puente";
import { construirVista } from "../../src/main/puente/vistas";
import type { Parametros } from "../../src/main/puente/vistas/comunes";
import { CacheInput } from "../../src/main/servicios/entrada";
import { obraGrande } from "../obra-grande";
import { contextoDePrueba } from "../sesion-de-prueba";

const VECES = 31;

interface Edicion {
  nombre: string;
  tabla: "apu" | "partidas" | "avances";
  /** Lo que cambia la edición número `n`. */
  campos: (n: number) => Omit<FilaParcial, "id">;
  /** Las vistas que su pantalla tiene abiertas, con la partida de la fila que se edita. */
  vistas: (par: string) => readonly [vista: NombreVista, params?: Parametros][];
}
const DE_PARTIDAS: Edicion["vistas"] = par => [["partidas"], ["apu", { par }], ["ficha", { cod: par }]];
const EDICIONES: readonly Edicion[] = [
  { nombre: "una línea de análisis", tabla: "apu", campos: n => ({ cuad: 1 + n / 8 }), vistas: DE_PARTIDAS },
  { nombre: "una partida", tabla: "partidas", campos: n => ({ metd: 10 + n }), vistas: DE_PARTIDAS },
  {
    nombre: "un avance",
    tabla: "avances",
    campos: n => ({ cant: 1 + n / 4 }),
    vistas: () => [["avances"], ["panel"]],
  },
];

const mediana = (ms: number[]): number => ms.sort((a, b) => a - b)[ms.length >> 1]!;

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const sesion = ObraSesion.nueva(ctx);
  sesion.aplicarOperacion("Generar", obraGrande(), {});
  const cache = new CacheInput();
  const puente = new PuenteMotor(sesion, () => {});
  const medidas: { nombre: string; ms: number }[] = [];

  for (const { nombre, tabla, campos, vistas } of EDICIONES) {
    const editables = sesion.db.listado(tabla).filter(fila => !("tipo" in fila) || fila.tipo === "Partida");
    const pasos = new Map<string, number[]>();
    const cronometrar = <T>(paso: string, tarea: () => T): T => {
      const inicio = performance.now();
      const resultado = tarea();
      const tiempos = pasos.get(paso) ?? [];
      pasos.set(paso, [...tiempos, performance.now() - inicio]);
      return resultado;
    };
    const ver = (par: string) =>
      vistas(par).map(([vista, params]) => construirVista(sesion, puente, vista, params));
    ver("");
    for (let n = 0; n < VECES; n++) {
      const editada = editables[n * 7]!;
      const fila = { id: editada.id, ...campos(n) };
      const par = String("par" in editada ? editada.par : editada.cod);
      cronometrar("todo", () => {
        cronometrar("guardar", () => sesion.guardarFilas(tabla, [fila]));
        // Lee las filas cambiadas, que el puente ya no vuelve a leer.
        cronometrar("entrada del motor", () => cache.armar(sesion));
        cronometrar("motor", () => puente.resultado());
        cronometrar("vistas", () => ver(par));
      });
    }
    for (const [paso, tiempos] of pasos)
      medidas.push({ nombre: `editar ${nombre}: ${paso}`, ms: mediana(tiempos) });
  }
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return medidas;
}
