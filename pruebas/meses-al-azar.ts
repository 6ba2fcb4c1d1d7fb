// Una obra que se edita, se cierra, se reabre y cambia de archivo al azar: los papeles de cada mes cerrado no cambian.
import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import {
  type DefCampo,
  type DefTabla,
  TABLAS_EDITABLES,
  TABLES,
  tablasQueSiguen,
} from "@marevia/shared/catalogo";
import type { ContextoSesion } from "../src/main/db/apertura";
import { concederPermiso } from "../src/main/db/edicion/permisos";
import { ErrorValidacion } from "../src/main/db/filas/errores";
import type { FilaParcial } from "../src/main/db/filas/filas-db";
import { ObraSesion } from "../src/main/db/sesion";
import { abrirObra, type Tablas } from "../src/main/puente/obra-de-prueba";
import { PuenteMotor } from "../src/main/puente/puente";
import { azarDe } from "./azar";

type Azar = () => number;
type Contexto = ContextoSesion & { raiz: string };
/** Lo que se imprime y se ve de un mes. */
export type Papeles = (motor: PuenteMotor, per: number) => Promise<Readonly<Record<string, string>>>;

const HOY = "2024-09-02";
const TABLAS = TABLAS_EDITABLES.filter(tabla => !tablasQueSiguen("siempre").includes(tabla));
/** Sin ellos no habría con qué comparar. */
const QUIETOS: ReadonlySet<string> = new Set(["corte", "inicio", "version_calculo"]);

const uno = <T>(azar: Azar, lista: readonly T[]): T | undefined => lista[Math.floor(azar() * lista.length)];

class Partida {
  readonly fallos: string[] = [];
  readonly #carpeta: string;
  /** Los de cada cierre, como se presentaron. */
  readonly #presentados = new Map<string, Readonly<Record<string, string>>>();
  #archivos = 0;
  #respaldo: string | undefined;
  #motor: PuenteMotor;

  constructor(
    private readonly ctx: Contexto,
    obra: Tablas,
    private readonly papeles: Papeles,
  ) {
    this.#carpeta = mkdtempSync(join(ctx.raiz, "meses-"));
    this.#motor = this.#motorDe(abrirObra(ctx, obra));
  }

  #motorDe = (sesion: ObraSesion) =>
    new PuenteMotor(
      sesion,
      () => {},
      () => HOY,
    );
  get #sesion(): ObraSesion {
    return this.#motor.sesion;
  }

  readonly pasos: Readonly<Record<string, (azar: Azar) => unknown>> = {
    edita: azar => this.#siSePuede(() => this.#sesion.editarVarias("Al azar", [this.#inventar(azar)])),
    aparte: azar =>
      this.#siSePuede(() => this.#sesion.editarVariasAparte("Al azar", () => [this.#inventar(azar)])),
    /** Como una operación: ninguna regla lo impide. */
    escribe: azar => this.#escribir(azar),
    borra: azar => this.#borrar(azar),
    falla: azar => {
      const falla = new Error("A propósito");
      const juntas = () =>
        this.#sesion.edicionesJuntas(() => {
          this.#escribir(azar);
          for (const { id } of this.#cierres().slice(-1)) this.#sesion.db.borrar("cierres", id);
          this.#borrar(azar);
          throw falla;
        });
      try {
        juntas();
      } catch (error) {
        if (error !== falla) throw error;
      }
    },
    deshace: () => this.#siSePuede(() => this.#sesion.deshacer()),
    rehace: () => this.#siSePuede(() => this.#sesion.rehacer()),

    cierra: async () => {
      const corte = this.#cierres().length + 1;
      this.#sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
      if (!this.#motor.cerrarPeriodo({ usuario: "Ana", fecha: HOY }).ok) return;
      const { id } = this.#cierres().find(({ per }) => per === corte)!;
      this.#presentados.set(id, await this.papeles(this.#motor, corte));
    },
    reabre: async () => {
      await this.comparar();
      this.#motor.reabrirUltimo({ usuario: "Ana", motivo: "Metrado", confirmado: true, fecha: HOY });
    },

    guarda: async () => {
      await this.#sesion.guardarComo(this.#archivo());
      await this.#abrir(this.#sesion.ruta!);
    },
    respalda: async () => {
      const archivo = this.#archivo();
      await this.#sesion.dejarCopia(archivo);
      this.#respaldo = archivo;
    },
    vuelve: async () => {
      if (!this.#respaldo) return;
      await this.comparar();
      const archivo = this.#archivo();
      copyFileSync(this.#respaldo, archivo);
      await this.#abrir(archivo);
    },
  };

  #archivo = () => join(this.#carpeta, `${++this.#archivos}.vantrel`);
  async #abrir(archivo: string): Promise<void> {
    await this.#sesion.cerrar();
    this.#motor = this.#motorDe(ObraSesion.abrir(this.ctx, archivo));
  }

  #cierres = () => this.#sesion.db.listado("cierres");

  /** Las reglas no admiten cualquier cosa. */
  async #siSePuede(hacer: () => unknown): Promise<void> {
    concederPermiso(this.#sesion.db, "parametros", { doc: "Adenda", motivo: "Prueba" });
    try {
      await hacer();
    } catch (error) {
      const esRechazo = error instanceof ErrorUsuario || error instanceof ErrorValidacion;
      if (!esRechazo && !(error as { codigo?: string }).codigo) throw error;
    }
  }

  #escribir(azar: Azar): void {
    const { tabla, filas } = this.#inventar(azar);
    this.#sesion.aplicarOperacion("Al azar", { [tabla]: filas }, {});
  }
  #borrar(azar: Azar): void {
    const tabla = uno(azar, TABLAS)!;
    const fila = tabla === "proyecto" ? undefined : uno(azar, this.#sesion.db.listado<string>(tabla));
    if (fila) this.#sesion.aplicarOperacion("Al azar", {}, { [tabla]: [fila.id] });
  }

  /** Una fila nueva, o dos campos de una que hay. */
  #inventar(azar: Azar): { tabla: string; filas: FilaParcial[] } {
    const tabla = uno(azar, TABLAS)!;
    const { fields, singleton }: DefTabla = TABLES[tabla];
    const hay = singleton || azar() < 0.6 ? uno(azar, this.#sesion.db.listado<string>(tabla)) : undefined;
    const campos = hay ? [uno(azar, fields)!, uno(azar, fields)!] : fields;
    const valores = campos
      .filter(({ key }) => !singleton || !QUIETOS.has(key))
      .map(campo => [campo.key, this.#valor(azar, campo)]);
    return { tabla, filas: [{ ...(hay && { id: hay.id }), ...Object.fromEntries(valores) }] };
  }

  #valor(
    azar: Azar,
    { key, kind, opciones, fuente, fechas, min = 0, max = 1000 }: DefCampo,
  ): string | number | null {
    if (opciones) return uno(azar, opciones) ?? null;
    if (fuente) return uno(azar, this.#sesion.opcionesFuente(fuente)) ?? null;
    const n = 1 + Math.floor(azar() * 8);
    // En el último mes de la obra, algunos de sus papeles siguen.
    if (key.startsWith("plazo")) return 300 + n;
    if (kind === "date" || fechas) return `2024-0${n}-1${n}`;
    if (kind === "int") return Math.min(min + n, max);
    if (kind === "pct") return n / 50;
    return kind === "num" ? (n * Math.min(max, 900)) / 9 : `Dice ${n}`;
  }

  async comparar(): Promise<void> {
    for (const { id, per } of this.#cierres()) {
      const presentado = this.#presentados.get(id)!;
      for (const [papel, dice] of Object.entries(await this.papeles(this.#motor, per!)))
        if (dice !== presentado[papel])
          this.fallos.push(`${papel}, P${per}:${diferencia(presentado[papel]!, dice)}`);
    }
  }

  async terminar(): Promise<void> {
    await this.comparar();
    await this.#sesion.cerrar({ guardar: false });
    rmSync(this.#carpeta, { recursive: true });
  }
}

function diferencia(antes: string, ahora: string): string {
  let i = 0;
  while (i < antes.length && antes[i] === ahora[i]) i++;
  return [antes, ahora].map(texto => `\n  «${texto.slice(Math.max(0, i - 60), i + 60)}»`).join("");
}

const VERBOS =
  "edita edita edita escribe escribe escribe borra falla aparte deshace rehace cierra cierra reabre guarda respalda vuelve";

export const inventarMeses = (azar: Azar, cuantos: number): string[] => [
  "cierra",
  ...Array.from({ length: cuantos }, () => `${uno(azar, VERBOS.split(" "))} ${Math.floor(azar() * 1e6)}`),
];

export async function jugarMeses(ctx: Contexto, guion: readonly string[], obra: Tablas, papeles: Papeles) {
  const partida = new Partida(ctx, obra, papeles);
  for (const paso of guion) {
    const [verbo, semilla] = paso.split(" ");
    await partida.pasos[verbo!]!(azarDe(Number(semilla ?? 0)));
  }
  await partida.terminar();
  return partida.fallos;
}
