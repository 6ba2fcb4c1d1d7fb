// Teclas, clics, borrados y pegados en cualquier orden: cambia la fila que se toca, y ninguna otra.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, it } from "vitest";
import { hasta, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";
import { obraEnDisco } from "./sesion-de-prueba";

/**
 * Drives the real grid with a seeded sequence of actions while keeping in memory a model of what
 * the rows should be. Before each step the stored rows and then the displayed rows must match that
 * model; the next action is chosen from the active cell that the same check returns. Both sheets
 * run in one window over one work, prepared once. The actions are logged as they happen, and the
 * log becomes the failure message.
 */
const { carpeta, abrir } = programaDePrueba();
const PASOS = 45;
const NUEVA = "__nueva__";

/**
 * A row that the test has just added has no id until comprobar copies it from the stored one.
 */
type Fila = { id?: string } & Record<string, unknown>;

interface Hoja {
  pantalla: string;
  tabla: "recursos" | "programa";
  /** Valores que se escriben en cada columna; los demás campos no se tocan. */
  campos: Record<string, (n: number) => string | number>;
  /** Vaciarlo es borrar la fila. */
  clave?: string;
  /** Las filas se muestran juntas por este campo; las que no lo tienen, al final. */
  grupo?: string;
}

/**
 * The values of par run from P1 to P4, the codes given to the partidas in beforeAll. Without a
 * clave, as in programa, a saved row goes away by emptying cells once its last listed value is
 * gone.
 */
const HOJAS: Hoja[] = [
  {
    pantalla: "Recursos",
    tabla: "recursos",
    campos: { cod: n => `C${n}`, desc: n => `Recurso ${n}`, precio: n => n },
    clave: "cod",
  },
  // Agrupada: una fila cambia de lugar cuando cambia su partida.
  {
    pantalla: "Programación valorizada",
    tabla: "programa",
    grupo: "par",
    campos: { par: n => `P${(n % 4) + 1}`, ini: n => (n % 20) + 1, dur: n => (n % 6) + 1 },
  },
];

let u: Usuario;
beforeAll(async () => {
  const obras = join(carpeta, "Marevia", "Obras");
  mkdirSync(obras, { recursive: true });
  const titulos = ["01", "02"].map(item => ({ item, tipo: "Título", desc: `Capítulo ${item}` }));
  const partidas = ["01.01", "01.02", "02.01", "02.02"].map((item, i) => ({ item, cod: `P${i + 1}` }));
  // The programa rows are stored as P1, P3, P2, P4, so from the start their stored order differs
  // from the grouped order on screen.
  const ruta = await obraEnDisco(join(obras, "A.vantrel"), {
    recursos: [1, 2, 3, 4, 5].map(n => ({ cod: `R${n}`, desc: `Insumo ${n}`, precio: n })),
    partidas: [...titulos, ...partidas.map(partida => ({ ...partida, tipo: "Partida" }))],
    contrato: partidas.map(partida => ({ ...partida, cbase: 10, pu: 5, estado: "Aprobado" })),
    programa: ["P1", "P3", "P2", "P4"].map((par, i) => ({ par, ini: i + 1, dur: 1 })),
  });
  u = await usuarioDe(await abrir(ruta), "Panel de obra");
});

/** Siempre los mismos números, para repetir lo que falló. */
function azar(semilla: number) {
  let estado = semilla;
  const numero = (hasta: number) => {
    // The product stays below 2^53, so the remainder is exact. A seed of zero would stay at zero
    // forever; seed 7 gives 337897 first, and numero(10) then returns 7.
    estado = (estado * 48271) % 2147483647;
    return estado % hasta;
  };
  return { numero, uno: <T>(lista: readonly T[]): T => lista[numero(lista.length)]! };
}

/** Lo que se ve: las filas en su orden y la celda activa. */
interface Vista {
  filas: { id: string; titulo: boolean }[];
  activa: { id: string; campo: string } | null;
}

async function probar({ pantalla, tabla, campos, clave, grupo }: Hoja, semilla: number) {
  const { numero, uno } = azar(semilla);
  const nombres = Object.keys(campos);
  const hechos: string[] = [];
  // Raised before each use, so with seed 7 the first code written is C701 and no written code
  // repeats or matches R1 to R5.
  let valores = 100 * semilla;

  const guardadas = () => u.ventana.sesion!.db.listado(tabla);
  // A field that is missing and one that is null count as the same, and columns outside campos are
  // left out of the comparison.
  const soloCampos = (fila: Fila) => nombres.map(campo => fila[campo] ?? null);
  const ver = () =>
    u.leer<Vista>(`(hoja => {
      const activa = hoja.querySelector(".gr-activa");
      return {
        filas: [...hoja.querySelectorAll(".gr-fila")]
          .sort((a, b) => a.dataset.row - b.dataset.row)
          .map(f => ({ id: f.dataset.id, titulo: f.dataset.id.startsWith("t:") })),
        activa: activa && { id: activa.parentElement.dataset.id, campo: activa.dataset.campo },
      };
    })(document.querySelector('[data-grid="${tabla}"]'))`);

  let filas: Fila[] = guardadas().map(fila => ({ ...fila }));
  /** La que se está escribiendo en la última línea. */
  let nueva: Fila | null = null;

  /** La obra guardó eso y nada más, y la hoja ya lo muestra. */
  async function comprobar(): Promise<Vista> {
    // Saving finishes some time after the keys, hence the polling. Rows are compared by position,
    // so the model has to add new ones at the end, in the order they are stored.
    await expect
      .poll(() => guardadas().map(soloCampos), { message: hechos.join("\n"), timeout: 5000 })
      .toEqual(filas.map(soloCampos));
    // The comparison above has already proved equal lengths, so each stored row has its
    // counterpart at the same index.
    for (const [i, { id }] of guardadas().entries()) filas[i]!.id = id as string;
    return hasta(`La hoja no muestra lo guardado.\n${hechos.join("\n")}`, async () => {
      const vista = await ver();
      // Once the active cell is outside the last line, the row being written there is expected
      // among the others.
      if (vista.activa && vista.activa.id !== NUEVA) nueva = null;
      // Rows without a group get "~", which sorts after P1 to P4. In a sheet without grupo they
      // all get it, and the stable sort keeps the stored order.
      const delGrupo = (fila: Fila) => String((grupo && fila[grupo]) ?? "~");
      const suyas = filas
        .filter(fila => fila !== nueva)
        .sort((a, b) => (delGrupo(a) < delGrupo(b) ? -1 : delGrupo(a) > delGrupo(b) ? 1 : 0))
        .map(({ id }) => id);
      const vistas = vista.filas.filter(({ titulo }) => !titulo).map(({ id }) => id);
      return vistas.join() === [...suyas, NUEVA].join() && vista;
    });
  }

  // Rows are matched by identity because one just added may still lack an id.
  const quitar = (fila: Fila) => {
    filas = filas.filter(otra => otra !== fila);
    if (fila === nueva) nueva = null;
  };
  const enLinea = () => {
    if (!nueva) filas.push((nueva = {}));
    return nueva;
  };
  const vacia = (fila: Fila) => soloCampos(fila).every(valor => valor === null);

  async function escribir(fila: Fila | undefined, campo: string, enNueva: boolean) {
    const valor = campos[campo]!(++valores);
    const final = uno(campo === "par" ? ["Enter", "Tab"] : ["Enter", "Tab", "ArrowUp"]);
    hechos.push(`escribir ${valor} y ${final}`);
    await u.escribir(String(valor));
    await u.teclas(final);
    // A Tab leaves nueva in place, so the next value joins the same row. The length test below
    // already counts the row just added: with no other row, ArrowUp has nowhere to go and the row
    // stays open.
    if (enNueva) enLinea()[campo] = valor;
    else if (fila) fila[campo] = valor;
    // Intro termina la fila nueva, y salir de ella también.
    if (enNueva && (final === "Enter" || (final === "ArrowUp" && filas.length > 1))) nueva = null;
  }

  async function borrar(fila: Fila | undefined, campo: string, enNueva: boolean) {
    const entera = numero(3) === 0;
    hechos.push(entera ? "Mayús+Espacio y Suprimir" : "Suprimir");
    if (entera) await u.teclas("Shift+ ");
    await u.teclas("Delete");
    const suya = enNueva ? nueva : fila;
    if (!suya || (!entera && (suya[campo] ?? null) === null)) return;
    const antes = suya[campo];
    if (!entera) suya[campo] = null;
    // Emptying a cell stops here while the row keeps some value, unless the cell is the clave of a
    // saved row. Clearing desc in Recursos just empties it; clearing cod goes on to the
    // confirmation.
    if (!entera && !vacia(suya) && (enNueva || campo !== clave)) return;
    if (!enNueva) {
      await u.ve("¿Eliminar 1 fila").catch(() => expect.fail(hechos.join("\n")));
      if (numero(3) === 0) {
        hechos.push("cancelar");
        // La fila sigue elegida entera.
        await u.teclas("Escape", "Home");
        // Cancelling must undo the null set above. When the whole row was chosen nothing had
        // changed, and this assignment has no effect.
        suya[campo] = antes;
        return;
      }
      await u.clic("Eliminar");
    }
    quitar(suya);
  }

  async function pegar({ filas: vistas }: Vista, desde: string, campo: string) {
    const textos = Array.from({ length: 2 + numero(2) }, () => campos[campo]!(++valores));
    hechos.push(`pegar ${textos}`);
    await u.pegar(textos.join("\r\n"));
    // Destinations follow the order seen before the paste, skipping group titles, even if a pasted
    // par later moves a row.
    const destinos = vistas.slice(vistas.findIndex(({ id }) => id === desde)).filter(({ titulo }) => !titulo);
    for (const [i, valor] of textos.entries()) {
      const id = destinos[i]?.id;
      // Pasting three values from the last saved row changes that row, creates one from the new
      // line and another past the end, where there is no destination left.
      const suya = id === NUEVA ? nueva : id && filas.find(fila => fila.id === id);
      if (suya) suya[campo] = valor;
      else filas.push({ [campo]: valor });
      if (id === NUEVA) nueva = null;
    }
  }

  await u.ir(pantalla);
  // El título se ve antes que la hoja.
  await hasta(`No se abrió la hoja de ${pantalla}.`, () =>
    u.leer(`!!document.querySelector('[data-grid="${tabla}"]')`),
  );
  for (let i = 0; i < PASOS; i++) {
    const vista = await comprobar();
    const { activa } = vista;
    const fila = filas.find(({ id }) => id === activa?.id);
    const enNueva = activa?.id === NUEVA;
    hechos.push(`${i}. en ${activa?.id} ${activa?.campo}`);
    // Out of ten draws, 0 to 2 press a movement key, 3 clicks, 4 to 6 write, 7 and 8 delete, and 9
    // pastes. With no active cell, or in a column outside campos, the step is a key press whatever
    // was drawn.
    const que = numero(10);
    if (!activa || !(activa.campo in campos) || que < 3) {
      const teclas = [
        "ArrowDown",
        "ArrowUp",
        "Home",
        "ArrowRight",
        "PageDown",
        "Control+End",
        "Control+Home",
      ];
      const tecla = uno(teclas);
      hechos.push(tecla);
      await u.teclas(tecla);
    } else if (que < 4) {
      const otra = uno(vista.filas).id;
      const campo = uno(nombres);
      hechos.push(`clic en ${otra} ${campo}`);
      await u.clic(`css:[data-grid="${tabla}"] [data-id="${otra}"] [data-campo="${campo}"]`);
    } else if (que < 7) await escribir(fila, activa.campo, enNueva);
    else if (que < 9) await borrar(fila, activa.campo, enNueva);
    else await pegar(vista, activa.id, activa.campo);
  }
  // The loop checks before acting, so the last action needs its own check.
  await comprobar();
}

it.each(HOJAS)("en $pantalla", hoja => probar(hoja, 7));
