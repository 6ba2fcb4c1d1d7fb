// Varios registran partidas adicionales y ampliaciones, les cambian el código y las borran, mientras otros anotan lo que
// cuesta y se avanza. Cada línea sigue en la que alguien la puso, y lo que se presentó en un mes cerrado, como estaba.
import type { NombreTabla } from "@marevia/shared/catalogo";
import type { FilaParcial } from "../src/main/db/filas/filas-db";
import type { MotorSql } from "../src/main/db/filas/sqlite";
import { listarConflictos } from "../src/main/nube/conflictos";
import { MOTIVO_PLANILLA as MOTIVO_MEDIDA } from "../src/main/nube/fundir/planillas";
import { conflictoDe, recuperarConflicto } from "../src/main/nube/recuperar-conflicto";
import { idEnLaPlanilla } from "../src/main/servicios/ejecucion/avances-periodo-fila";
import { inventar, NINGUNA, Partida, Persona } from "./varios-equipos";

type Fila = Readonly<Record<string, unknown>> & { id: string };

const MESES = [
  { per: 1, ini: "2026-03-01", fin: "2026-03-31" },
  { per: 2, ini: "2026-04-01", fin: "2026-04-30" },
] as const;
const APROBADA = { estado: "Aprobado", doc: "RD 1", fecha: MESES[0].ini };
/** Lo que nombra a las de cada tabla. */
const LINEAS = { contrato: { costos: "par", avances: "par" }, ampliaciones: { mcd: "ampliacion" } } as const;
const CITADAS = Object.keys(LINEAS) as (keyof typeof LINEAS)[];

class Residente extends Persona {
  readonly tablas = ["contrato", "ampliaciones", "costos", "avances", "mcd"];
  readonly columnas = ["pu", "dias_apr", "importe", "cant", "monto"];

  #filas = (tabla: NombreTabla): readonly Fila[] => this.db.listado(tabla) as readonly Fila[];
  #tabla = (cod: string) => (cod.startsWith("AP") ? "ampliaciones" : "contrato");
  #con = (cod: string) => this.#filas(this.#tabla(cod)).find(fila => fila.cod === cod);
  #guardar = (tabla: string, fila: FilaParcial) => this.sesion.guardarFilas(tabla, [fila]);
  /** De cada tabla, las que nombran ese código. */
  #suyas = (cod: string) =>
    Object.entries(LINEAS[this.#tabla(cod)]).map(([tabla, campo]) => ({
      tabla,
      campo,
      ids: this.#filas(tabla as NombreTabla).flatMap(fila => (fila[campo] === cod ? fila.id : [])),
    }));
  #ids = (tabla: NombreTabla) => this.#filas(tabla).map(({ id }) => id);
  #cierres = () => this.#filas("cierres").toSorted((a, b) => Number(a.per) - Number(b.per));
  #mesAbierto = () => MESES.find(({ per }) => !this.#cierres().some(cierre => cierre.per === per));

  readonly acciones: Persona["acciones"] = {
    empieza: inicio => this.#guardar("proyecto", { id: "proyecto", inicio, plazo: 300 }),
    crea: (cod = "", n = "") => {
      const id = `fila-${n}`;
      if (this.#con(cod) || this.db.obtener(this.#tabla(cod), id)) return;
      const propio =
        this.#tabla(cod) === "contrato"
          ? { desc: `Muro ${n}`, und: "m3", pu: Number(n), origen: "Adicional", ...APROBADA }
          : { f_ini: `2026-05-${10 + (Math.trunc(Number(n)) % 20)}`, dias_apr: Number(n) };
      this.#guardar(this.#tabla(cod), { id, cod, ...propio });
    },
    valora: (cod = "", n) => {
      const fila = this.#con(cod);
      const campo = this.#tabla(cod) === "contrato" ? "pu" : "dias_apr";
      if (fila) this.#guardar(this.#tabla(cod), { id: fila.id, [campo]: Number(n) });
    },
    /** Quien cambia un código lo cambia también donde se usa. */
    nombra: (cod = "", otro = "") => {
      const fila = this.#con(cod);
      if (!fila || this.#con(otro)) return;
      this.sesion.editarVarias("Código", [
        { tabla: this.#tabla(cod), filas: [{ id: fila.id, cod: otro }] },
        ...this.#suyas(cod).map(({ tabla, campo, ids }) => ({
          tabla,
          filas: ids.map(id => ({ id, [campo]: otro })),
        })),
      ]);
    },
    borra: (cod = "") => {
      const fila = this.#con(cod);
      if (!fila) return;
      const suyas = this.#suyas(cod).map(({ tabla, ids }) => ({ tabla, borrar: ids }));
      this.sesion.editarVarias("Borrar", [...suyas, { tabla: this.#tabla(cod), borrar: [fila.id] }]);
    },
    gasta: (cod = "", n) => {
      if (!this.#con(cod)) return;
      if (this.#tabla(cod) === "contrato")
        this.#guardar("costos", { id: `costo-${n}`, par: cod, fecha: "2026-04-05", importe: Number(n) });
      else this.#guardar("mcd", { id: `mcd-${n}`, cod: `M${n}`, ampliacion: cod, monto: Number(n) });
    },
    /** En la planilla del primer mes abierto. */
    avanza: (par = "", n) => {
      const mes = this.#mesAbierto();
      if (!this.#con(par) || !mes) return;
      const suyo = this.#filas("avances").find(fila => fila.par === par && fila.fecha === mes.fin);
      const nuevo = !suyo && { par, fecha: mes.fin, estado: "Aprobado" };
      this.#guardar("avances", {
        id: suyo?.id ?? idEnLaPlanilla(this.sesion, mes, par),
        ...nuevo,
        cant: Number(n),
      });
    },
    /** Lo primero que se pueda. */
    recupera: () => {
      const ofrecido = listarConflictos(this.sesion).find(({ recuperable }) => recuperable);
      if (ofrecido) recuperarConflicto(this.sesion, conflictoDe(this.sesion, ofrecido.id));
    },
    cierra: n => {
      const per = this.#mesAbierto()?.per;
      // Cada cierre es otra fila.
      if (!this.db.obtener("proyecto", "proyecto") || !per || this.db.obtenerDb("cierres", `c${n}`)) return;
      const contrato = Object.fromEntries(this.#ids("contrato").map(id => [id, []]));
      const bases_fad = JSON.stringify({ "~usado": { contrato } });
      const cierres = [{ id: `c${n}`, per, estado: "Cerrado", bases_fad }];
      const registro = [{ id: `r${n}`, accion: "Cierre", per }];
      this.sesion.aplicarOperacion("Cerrar", { cierres, registro }, {});
    },
    reabre: n => {
      const ultimo = this.#cierres().at(-1);
      const registro = [{ id: `r${n}`, accion: "Reapertura", per: Number(ultimo?.per) }];
      if (ultimo) this.sesion.aplicarOperacion("Reabrir", { registro }, { cierres: [ultimo.id] });
    },
  };

  /** Lo que alguien midió y perdió porque «otra persona midió o aprobó lo mismo», si en esa partida no hay nada y nadie quitó avances. */
  #sinRelevo(): string[] {
    const { personas } = this.partida;
    if (personas.some(({ quito }) => [...quito].some(que => que.startsWith("cant ")))) return [];
    return personas.flatMap(({ db }) =>
      db.conflictos().flatMap(({ tbl, origen, perdedor }) => {
        const { par, fecha, cant }: Fila = JSON.parse(perdedor);
        const sigue = this.#filas("avances").some(fila => fila.par === par && fila.fecha === fecha);
        const otroLoMidio = tbl === "avances" && origen === MOTIVO_MEDIDA && !!this.#con(String(par));
        return otroLoMidio && !sigue ? [`cantidad ${cant} reemplazada por la de ${NINGUNA}`] : [];
      }),
    );
  }

  override lugares = (): string[] => {
    const enLaSuya = CITADAS.flatMap(citada =>
      Object.entries(LINEAS[citada]).flatMap(([tabla, campo]) =>
        this.#filas(tabla as NombreTabla).flatMap(fila => {
          // El costo de un mes cerrado queda con el código que tenía.
          if (tabla === "costos" && !this.#mesAbierto()) return [];
          // Dos avances del mismo mes son uno, con la última cantidad.
          const cual = tabla === "avances" ? `cantidad ${fila.cant}` : fila.id;
          const suya = this.#filas(citada).find(({ cod }) => cod === fila[campo]);
          return `${cual} en ${suya?.desc ?? suya?.f_ini ?? NINGUNA}`;
        }),
      ),
    );
    const medidas = this.#filas("avances").map(({ par, fecha }) => `${par} ${fecha}`);
    const dosVeces = medidas.filter((par, i) => medidas.indexOf(par) !== i).map(par => `${par} dos veces`);
    const presentados = this.#cierres().map(({ id, per }) => {
      const { fin } = MESES.find(mes => mes.per === per)!;
      const suyos = this.#filas("avances").filter(({ fecha }) => fecha === fin);
      return `${id} con ${suyos.map(({ par, cant }) => `${par} ${cant} a ${this.#con(String(par))?.pu}`).sort()}`;
    });
    return [...enLaSuya, ...dosVeces, ...presentados, ...this.#sinRelevo()];
  };
}

const PREPARAR = [
  "empieza 2026-03-01",
  "crea AD-1 0.1",
  "crea AD-2 0.2",
  "gasta AD-1 0.3",
  "crea AP-1 0.4",
].map(paso => `Ana ${paso}`);

export const jugarContrato = (SQL: MotorSql, guion: readonly string[]): Promise<string[]> =>
  new Partida(SQL, Residente).jugar(PREPARAR, ["Ana sube", "Beto sube", "Carla sube", ...guion]);

/** Lo más frecuente está más veces. */
const PASOS = [
  ...["sube", "sube", "sube", "sube", "guarda", "cae", "deshace", "deshace", "rehace", "recupera", "queda L"],
  ...["crea C N", "crea C N", "crea A N", "crea A N", "valora C N", "valora A N", "nombra C C", "nombra A A"],
  ...["borra C", "borra A", "gasta C N", "gasta C N", "gasta A N", "gasta A N"],
  ...["avanza C N", "avanza C N", "avanza C N", "cierra N", "reabre N"],
];
const OPCIONES = {
  C: ["AD-1", "AD-2", "AD-3", "AD-4"],
  A: ["AP-1", "AP-2", "AP-3"],
  L: ["admin", "residente", "presupuestista", "supervisor", "lector", "fuera"],
};

/**
 * Lo que más falla: con un mes cerrado, la nube no acepta dos partidas con el mismo código. Dos estrenan uno, con su avance,
 * y al segundo se le corta la sincronización, o el primero sincroniza mientras tanto.
 */
function estrenanElMismo(azar: () => number, n: number): string[] {
  const [uno, otro] = azar() < 0.5 ? ["Ana", "Beto"] : ["Beto", "Carla"];
  const estrena = (quien: string, i: number) => [`${quien} crea AD-4 ${i}`, `${quien} avanza AD-4 ${i + 1}`];
  const entretanto = azar() < 0.5 ? "despues" : `${uno} sube`;
  return [
    ...[
      `${uno} cierra ${n}`,
      `${uno} sube`,
      `${otro} sube`,
      ...estrena(uno!, n + 1),
      ...estrena(otro!, n + 3),
    ],
    ...[`${uno} sube`, `${otro} sube ${Math.floor(azar() * 6)} ${entretanto}`, `${uno} sube`],
    ...(azar() < 0.5 ? [`${uno} cierra ${n + 5}`, `${uno} sube`] : []),
  ];
}

export function inventarContrato(azar: () => number, pasos: number): string[] {
  const guion = inventar(azar, pasos, PASOS, OPCIONES);
  return guion.toSpliced(Math.floor(azar() * pasos), 0, ...estrenanElMismo(azar, 1000));
}
