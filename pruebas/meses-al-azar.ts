// Una obra que se edita, se cierra y se reabre al azar: los papeles de cada mes cerrado no cambian.
import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/errores";
import {
  type DefCampo,
  type DefTabla,
  TABLAS_EDITABLES,
  TABLES,
  tablasQueSiguen,
} from "../src/common/schema/index";
import type { ContextoSesion } from "../src/main/db/apertura";
import type { FilaParcial } from "../src/main/db/filas-db";
import { concederPermiso } from "../src/main/db/permisos";
import { ObraSesion } from "../src/main/db/sesion";
import { abrirObra, type Tablas } from "../src/main/puente/obra-de-prueba";
import { PuenteMotor } from "../src/main/puente/puente";
import { azarDe } from "./azar";

const VERBOS = [
  ...["edita", "edita", "edita", "impone", "impone", "impone", "borra", "falla", "aparte"],
  ...["deshace", "rehace", "cierra", "cierra", "reabre", "guarda", "copia", "respalda", "vuelve"],
];

export const inventarMeses = (azar: () => number, cuantos: number): string[] => [
  "cierra 0",
  ...Array.from({ length: cuantos }, () => {
    const verbo = VERBOS[Math.floor(azar() * VERBOS.length)]!;
    return `${verbo} ${Math.floor(azar() * 1e6)}`;
  }),
];

/** Lo que se imprime y se ve de un mes. */
export type Papeles = (
  sesion: ObraSesion,
  motor: PuenteMotor,
  per: number,
) => Promise<Record<string, string>>;

const HOY = "2024-09-02";

class Partida {
  readonly #carpeta: string;
  readonly #presentado = new Map<string, Record<string, string>>();
  readonly fallos: string[] = [];
  readonly cuenta = { cierres: 0, noCierra: [] as string[], comparados: 0 };
  #sesion: ObraSesion;
  #motor: PuenteMotor;
  #archivos = 0;
  #respaldo: string | null = null;

  constructor(
    private readonly ctx: ContextoSesion & { raiz: string },
    obra: Tablas,
    private readonly papeles: Papeles,
  ) {
    this.#carpeta = mkdtempSync(join(ctx.raiz, "meses-"));
    this.#sesion = abrirObra(ctx, obra);
    this.#motor = this.#nuevoMotor();
  }

  #nuevoMotor = () =>
    new PuenteMotor(
      this.#sesion,
      () => {},
      () => HOY,
    );
  #archivo = () => join(this.#carpeta, `${++this.#archivos}.vantrel`);

  async jugar(paso: string): Promise<void> {
    const [verbo, semilla] = paso.split(" ");
    const azar = azarDe(Number(semilla));
    try {
      await this[verbo as "edita"](azar);
    } catch (error) {
      // Las reglas no admiten cualquier cosa.
      if (!(error instanceof ErrorUsuario) && !/codigo|regla|Error[A-Z]/.test(String((error as Error).name)))
        throw error;
    }
  }

  // ——— Lo que hace el usuario ———

  edita(azar: () => number): void {
    const [tabla, filas] = this.#inventar(azar);
    this.#sesion.editarVarias("Al azar", [{ tabla, filas }]);
  }

  /** Como una operación: ninguna regla lo impide. */
  impone(azar: () => number): void {
    const [tabla, filas] = this.#inventar(azar);
    if (tabla.includes("avance")) return;
    this.#sesion.aplicarOperacion("Al azar", { [tabla]: filas }, {});
  }

  borra(azar: () => number): void {
    const tabla = uno(
      azar,
      TABLAS_EDITABLES.filter(t => t !== "proyecto" && !t.includes("avance")),
    );
    const fila = uno(azar, this.#sesion.db.listado<string>(tabla));
    if (fila) this.#sesion.aplicarOperacion("Al azar", {}, { [tabla]: [fila.id] });
  }

  falla(azar: () => number): void {
    const falla = new Error("A propósito");
    try {
      this.#sesion.edicionesJuntas(() => {
        this.impone(azar);
        this.#sesion.db.borrar("cierres", this.#sesion.db.listado("cierres").at(-1)?.id ?? "");
        this.borra(azar);
        throw falla;
      });
    } catch (error) {
      if (error !== falla) throw error;
    }
  }

  async aparte(azar: () => number): Promise<void> {
    const [tabla, filas] = this.#inventar(azar);
    await this.#sesion.editarVariasAparte("Al azar", () => [{ tabla, filas }]);
  }

  deshace = () => void this.#sesion.deshacer();
  rehace = () => void this.#sesion.rehacer();

  async cierra(): Promise<void> {
    const per = Math.max(0, ...this.#cerrados()) + 1;
    this.#mirar(per);
    const cierre = this.#motor.cerrarPeriodo({ usuario: "Ana", fecha: HOY });
    if (!cierre.ok) return void this.cuenta.noCierra.push(cierre.mensaje);
    this.cuenta.cierres++;
    const { id } = this.#sesion.db.listado("cierres").find(c => c.per === per)!;
    this.#presentado.set(id, await this.papeles(this.#sesion, this.#motor, per));
  }

  async reabre(): Promise<void> {
    await this.comparar("antes de reabrir");
    this.#motor.reabrirUltimo({ usuario: "Ana", motivo: "Metrado", confirmado: true, fecha: HOY });
  }

  // ——— El archivo ———

  async #abrir(archivo: string): Promise<void> {
    await this.#sesion.cerrar();
    this.#sesion = ObraSesion.abrir(this.ctx, archivo);
    this.#motor = this.#nuevoMotor();
  }
  async guarda(): Promise<void> {
    const archivo = this.#archivo();
    await this.#sesion.guardarComo(archivo);
    await this.#abrir(archivo);
  }
  async copia(): Promise<void> {
    await this.#sesion.guardarComo(this.#archivo());
  }
  async respalda(): Promise<void> {
    this.#respaldo = this.#archivo();
    await this.#sesion.dejarCopia(this.#respaldo);
  }
  async vuelve(): Promise<void> {
    if (!this.#respaldo) return;
    const archivo = this.#archivo();
    copyFileSync(this.#respaldo, archivo);
    await this.comparar("antes de volver al respaldo");
    await this.#abrir(archivo);
  }

  // ——— Lo que tiene que cumplirse ———

  async comparar(cuando: string): Promise<void> {
    for (const { id, per } of this.#sesion.db.listado("cierres")) {
      const presentado = this.#presentado.get(id)!;
      const hoy = await this.papeles(this.#sesion, this.#motor, per!);
      for (const [papel, dice] of Object.entries(hoy)) {
        this.cuenta.comparados++;
        if (dice !== presentado[papel])
          this.fallos.push(`${cuando}: ${papel} de P${per}: ${diferencia(presentado[papel] ?? "", dice)}`);
      }
    }
  }

  async terminar(): Promise<void> {
    await this.comparar("al final");
    await this.#sesion.cerrar({ guardar: false });
    rmSync(this.#carpeta, { recursive: true });
  }

  #cerrados = () => this.#sesion.db.listado("cierres").map(({ per }) => per!);
  #mirar = (corte: number) => this.#sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);

  /** Una fila nueva, o unos campos de una que hay. */
  #inventar(azar: () => number): [tabla: string, filas: FilaParcial[]] {
    concederPermiso(this.#sesion.db, "parametros", { doc: "Adenda", motivo: "Prueba" });
    const tabla = uno(azar, EDITABLES);
    const { fields, singleton }: DefTabla = TABLES[tabla];
    const hay = this.#sesion.db.listado<string>(tabla);
    const fila = singleton || azar() < 0.6 ? uno(azar, hay) : undefined;
    const campos = fila ? [uno(azar, fields), uno(azar, fields)] : fields;
    const nuevos = campos
      .filter(({ key, kind }) => kind !== "blob" && !(tabla === "proyecto" && QUIETOS.has(key)))
      .map(campo => [campo.key, this.#valor(azar, campo)]);
    return [tabla, [{ ...(fila && { id: fila.id }), ...Object.fromEntries(nuevos) }]];
  }

  #valor(azar: () => number, campo: DefCampo): string | number | null {
    const { kind, opciones, fuente, min = 0, max = 1000 } = campo;
    if (opciones) return uno(azar, opciones) ?? null;
    if (fuente) return uno(azar, this.#sesion.opcionesFuente(fuente)) ?? null;
    if (kind === "date") return `2024-0${1 + Math.floor(azar() * 8)}-1${Math.floor(azar() * 9)}`;
    // Con la obra en su último mes, algunos de sus papeles siguen.
    if (campo.key.startsWith("plazo")) return 300 + Math.floor(azar() * 100);
    if (kind === "int") return Math.floor(min + azar() * Math.min(max - min, 4));
    if (kind === "pct") return Math.round(azar() * 20) / 100;
    if (kind === "num") return Math.round(azar() * Math.min(max, 1000)) / 10;
    return `Dice ${Math.floor(azar() * 1000)}`;
  }
}

/** Con otro período a la vista o sin fecha de inicio no habría con qué comparar. */
const QUIETOS: ReadonlySet<string> = new Set(["corte", "inicio", "version_calculo"]);

const EDITABLES = TABLAS_EDITABLES.filter(t => !tablasQueSiguen("siempre").includes(t));
const uno = <T>(azar: () => number, lista: readonly T[]): T => lista[Math.floor(azar() * lista.length)]!;

function diferencia(antes: string, ahora: string): string {
  let i = 0;
  while (i < antes.length && antes[i] === ahora[i]) i++;
  const desde = Math.max(0, i - 60);
  return `\n  «${antes.slice(desde, i + 60)}»\n  «${ahora.slice(desde, i + 60)}»`;
}

export async function jugarMeses(
  ctx: ContextoSesion & { raiz: string },
  guion: readonly string[],
  obra: Tablas,
  papeles: Papeles,
) {
  const partida = new Partida(ctx, obra, papeles);
  for (const paso of guion) await partida.jugar(paso);
  await partida.terminar();
  return partida.fallos;
}
