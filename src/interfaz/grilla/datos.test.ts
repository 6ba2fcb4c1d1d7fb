/*
 * Exercises the row model of the grid with fake timers: a view of rows goes in, edits and pastes
 * are made, and the composed rows are compared with what the save callback received. Most of the
 * behaviour checked is about timing, when a written value gives way to the recalculated one and in
 * what order saves go out. One shared save double records what it gets and answers with a flag
 * that each case can flip. Cell movement and pasting run against small hand-made controls instead
 * of a real grid.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { fijarEstado, leerEstado } from "../nucleo/estado";
import { anotarMovimiento } from "../nucleo/historial";
import { bien, ponerPuente } from "../nucleo/puente.doble";
import { suscribirCalculo } from "../nucleo/vistas";
import type { ControlGrilla } from "./control";
import { DatosGrilla } from "./datos";
import { moverCelda } from "./edicion";
import { camposSinDatos } from "./filas";
import { pegarTexto } from "./portapapeles";
import { type Paso, unaCelda } from "./seleccion";
import type { ColumnaGrilla, FilaGrilla, FilaParcial, PropsGrilla } from "./tipos";

const columnas: ColumnaGrilla[] = [
  { campo: "cod", titulo: "Código", tipo: "codigo", entrada: true },
  { campo: "desc", titulo: "Descripción", tipo: "texto", entrada: true },
  { campo: "aprob", titulo: "Aprobado por", tipo: "texto", siDatos: true },
];
const [cod, desc] = columnas as [ColumnaGrilla, ColumnaGrilla];

describe("DatosGrilla", () => {
  let datos: DatosGrilla;
  let props: PropsGrilla;
  let exito: boolean;
  const enviadas: FilaParcial[] = [];

  // Stands for the arrival of a view. A new array makes fijar note the time and the history count,
  // which later decide how long written values are held and whether a row may have been undone.
  const poner = (filas: FilaGrilla[]) => {
    props = { ...props, filas };
    datos.fijar(props, "");
    datos.componer();
  };
  const vistas = () =>
    datos.filas.map(({ id, cod: codigo = null, desc: texto = null }) => [id, codigo, texto]);
  // The new line is pushed last, after filtering, so this holds while the grid is editable and
  // admits new rows. It reflects the latest componer, not edits made since.
  const linea = () => datos.filas.at(-1)!;

  beforeEach(() => {
    // The clock has to be faked before poner runs, because fijar stores Date.now() as the arrival
    // time.
    vi.useFakeTimers();
    fijarEstado({ avisos: [] });
    // Emptied in place: the array is shared by the whole suite and the callback below keeps
    // pushing to it.
    enviadas.length = 0;
    exito = true;
    datos = new DatosGrilla(() => datos.componer());
    props = {
      id: "g",
      tabla: "recursos",
      columnas,
      filas: [],
      editable: true,
      filaNueva: true,
      // Records the rows before answering, so a rejected save also takes a place in enviadas.
      // exito is read at call time, which lets a case change the answer midway.
      onGuardar: async filas => {
        enviadas.push(...filas);
        return exito;
      },
    };
    poner([{ id: "a", cod: "M1", desc: "Cemento" }]);
  });
  afterEach(() => void vi.useRealTimers());

  it("una celda muestra lo escrito aunque llegue una vista anterior, y vuelve atrás si no se guardó", async () => {
    exito = false;
    const guardado = datos.guardarCelda(datos.filas[0]!, desc, "Cemento tipo I");
    poner([{ id: "a", cod: "M1", desc: "Cemento" }]);
    expect(datos.filas[0]!.desc).toBe("Cemento tipo I");
    // Advancing by zero lets pending promises settle without moving the clock, so the value goes
    // back because the save failed, not because it expired.
    await vi.advanceTimersByTimeAsync(0);
    expect(await guardado).toBe(false);
    expect(datos.filas[0]!.desc).toBe("Cemento");
  });

  it("lo guardado se sigue viendo hasta que llega el recálculo, por mucho que tarde", async () => {
    // Puts the save 10 ms after the arrival of the view. componer stops its clock at arrival +
    // RETENER_MS + 1, which is RETENER_MS - 9 after the save, so the written value cannot expire
    // however long the wait.
    await vi.advanceTimersByTimeAsync(10);
    void datos.guardarCelda(datos.filas[0]!, desc, "Cemento tipo I");
    await vi.advanceTimersByTimeAsync(4000);
    expect(datos.filas[0]!.desc).toBe("Cemento tipo I");
    // New rows move the arrival to the present and release that clock: the save is now 4000 ms old
    // and the recalculated value takes over.
    poner([{ id: "a", cod: "M1", desc: "Cemento tipo V" }]);
    expect(datos.filas[0]!.desc).toBe("Cemento tipo V");
  });

  it("lo deshecho antes del recálculo no se queda en pantalla, aunque este no traiga cambios", async () => {
    const { emitir } = ponerPuente();
    suscribirCalculo();
    await vi.advanceTimersByTimeAsync(10);
    void datos.guardarCelda(datos.filas[0]!, desc, "Cemento tipo I");
    await vi.advanceTimersByTimeAsync(150);
    // Carries no views, so the rows stay the same and just the time of the last recalculation
    // moves forward. That is enough to let the written value expire; the timer set by confirmar
    // then composes again.
    emitir("calc:listo", { vistas: {}, ms: 1 });
    await vi.advanceTimersByTimeAsync(1400);
    expect(datos.filas[0]!.desc).toBe("Cemento");
  });

  it("una fila que sale de la lista mientras se edita se guarda, salvo que la hayan borrado", async () => {
    const [fila] = datos.filas as [FilaGrilla];
    poner([]);
    let enObra = [{ id: "a" }];
    // The answer is built on each request, so reassigning enObra below changes what the next
    // listing finds.
    ponerPuente(() => bien(enObra));
    await datos.guardarCelda(fila, desc, "Arena");
    enObra = [];
    // The row is missing from the listing now. Sending it would create it again with this single
    // value, so guardarAusente warns and sends nothing.
    await datos.guardarCelda(fila, desc, "Grava");
    expect(enviadas).toEqual([{ id: "a", desc: "Arena" }]);
    expect(leerEstado().avisos.at(-1)?.texto).toMatch(/^La fila se borró/);
  });

  it("seguir escribiendo una fila nueva recién deshecha la devuelve con sus valores iniciales", async () => {
    props = { ...props, valoresNuevaFila: { par: "P1" } };
    poner([]);
    void datos.guardarCelda(linea(), cod, "M2");
    await vi.advanceTimersByTimeAsync(0);
    ponerPuente(() => bien([]));
    // Without a movement in the history, conIniciales returns the rows untouched and never asks
    // which ids still exist.
    anotarMovimiento();
    void datos.guardarCelda(linea(), desc, "Arena");
    await vi.advanceTimersByTimeAsync(0);
    const { id } = enviadas[0]!;
    expect(enviadas[1]).toEqual({ id, par: "P1", desc: "Arena" });
  });

  it("lo pegado va a la celda elegida al pegar, después de lo que su fila nueva tenía por guardar", async () => {
    void datos.guardarCelda(linea(), cod, "M2");
    datos.componer();
    const control = { datos, rango: unaCelda({ fila: 1, col: 1 }), editor: null, refrescar: () => {} };
    const pegado = pegarTexto(control as unknown as ControlGrilla, "Arena");
    // Moves the selection while the paste is still waiting for the row's queue; the target must
    // have been fixed when pegarTexto was called.
    control.rango = unaCelda({ fila: 0, col: 1 });
    await pegado;
    const { id } = enviadas[0]!;
    expect(enviadas).toEqual([
      { id, cod: "M2" },
      { id, desc: "Arena" },
    ]);
  });

  it("lo pegado en una fila nueva que se rechazó la crea con sus valores iniciales", async () => {
    props = { ...props, valoresNuevaFila: { par: "P1" } };
    // Passes the same array again so that the new initial values reach datos through fijar without
    // counting as an arrival.
    poner(props.filas as FilaGrilla[]);
    exito = false;
    await datos.guardarCelda(linea(), cod, "M1");
    exito = true;
    const control = { datos, rango: unaCelda({ fila: 1, col: 0 }), editor: null, refrescar: () => {} };
    await pegarTexto(control as unknown as ControlGrilla, "M2\tArena");
    // Index 0 is the rejected attempt. As the row was never created, guardarTras adds par before
    // sending the paste.
    expect(enviadas[1]).toMatchObject({ par: "P1", cod: "M2", desc: "Arena" });
  });

  it("una fila pegada se ve enseguida, y lo que se corrige en ella se guarda después", async () => {
    const pegado = datos.guardarVarias([{ cod: "M2", desc: "Arena" }], "Pegar");
    // Read with no await in between: guardarVarias composes before returning, and the pasted row
    // sits between the existing one and the new line.
    const pegada = datos.filas[1]!;
    expect(pegada).toMatchObject({ cod: "M2", desc: "Arena" });
    const corregido = datos.guardarCelda(pegada, desc, "Arena gruesa");
    expect(await Promise.all([pegado, corregido])).toEqual([true, true]);
    const { id } = pegada;
    expect(enviadas).toEqual([
      { id, cod: "M2", desc: "Arena" },
      { id, desc: "Arena gruesa" },
    ]);
  });

  it("una fila pegada con clave natural va sin id: corrige la que ya la tiene", async () => {
    props = { ...props, tabla: "reajuste_tipo" };
    poner([]);
    // This table has a natural key, so no id is generated, and without an id the row is not shown
    // ahead of the view either.
    await datos.guardarVarias([{ per: 3, tipo: "Definitivo" }], "Pegar");
    expect(enviadas).toEqual([{ per: 3, tipo: "Definitivo" }]);
  });

  it("lo escrito para una partida no pasa a otra: ni se ve en ella ni se guarda como suyo", async () => {
    const [deA, deB] = [vi.fn(async () => true), vi.fn(async () => true)];
    props = { ...props, contextoNueva: "A", onGuardar: deA };
    poner([]);
    void datos.guardarCelda(linea(), cod, "M2");
    void datos.guardarCelda(linea(), desc, "Arena");
    datos.terminarFilaNueva();
    props = { ...props, contextoNueva: "B", onGuardar: deB };
    poner([]);
    // The finished row keeps the key "g|A" while the grid is now on "g|B", so agregarTerminadas
    // skips it. Its queued saves still go to the callback of A.
    expect(vistas()).toEqual([["__nueva__", null, null]]);
    await vi.advanceTimersByTimeAsync(0);
    expect([deA.mock.calls.length, deB.mock.calls.length]).toEqual([2, 0]);
  });

  it("una fila terminada sigue a la vista mientras la obra la devuelve, y no se duplica", async () => {
    void datos.guardarCelda(linea(), cod, "M2");
    datos.terminarFilaNueva();
    datos.componer();
    const [nueva] = datos.filas.slice(1, -1);
    expect(vistas()).toEqual([
      ["a", "M1", "Cemento"],
      [nueva!.id, "M2", null],
      ["__nueva__", null, null],
    ]);

    await vi.advanceTimersByTimeAsync(0);
    expect(enviadas).toEqual([{ id: nueva!.id, cod: "M2" }]);
    poner([
      { id: "a", cod: "M1", desc: "Cemento" },
      { id: nueva!.id, cod: "M2", desc: null },
    ]);
    expect(datos.filas).toHaveLength(3);
  });

  it("la fila que se está escribiendo se queda en su línea, y termina si la borran desde otro lado", async () => {
    void datos.guardarCelda(linea(), cod, "M2");
    await vi.advanceTimersByTimeAsync(0);
    const { id } = enviadas[0]!;
    // This arrival matters for the next step: lineaNueva takes the row out of the list and marks
    // it as seen. A row not yet seen would count as still on its way when missing, not as deleted.
    poner([{ id: id!, cod: "M2" }]);
    expect(datos.filas).toMatchObject([{ id: "__nueva__", _idReal: id, cod: "M2" }]);
    poner([]);
    expect(datos.filas).toEqual([{ id: "__nueva__" }]);
  });

  it.each<[string, Paso]>([
    ["Intro", "abajo"],
    ["Tab en la última celda", "derecha"],
  ])("tras %s, la fila siguiente se empieza por su primera columna", (_, direccion) => {
    void datos.guardarCelda(linea(), desc, "Arena");
    datos.componer();
    const seleccionar = vi.fn();
    const rango = unaCelda({ fila: 1, col: 1 });
    // Leaves the range on row 2, column 1, so the column 0 expected below has to come from
    // moverCelda. With aprob hidden for lack of data, column 1 is the last one, which makes Tab
    // change row.
    const refrescar = () => void (control.rango = unaCelda({ fila: 2, col: 1 }));
    const scrollX = vi.fn();
    const control = { datos, rango, seleccionar, refrescar, scrollX, esEditable: () => false };
    moverCelda(control as unknown as ControlGrilla, direccion);
    expect(seleccionar).toHaveBeenCalledWith(unaCelda({ fila: 2, col: 0 }));
    expect(scrollX).toHaveBeenCalledWith(0);
  });

  it("Intro y las flechas pasan por encima de los títulos", () => {
    const titulo = (id: string) => ({ id, _tipo: "titulo", _bloq: true });
    // Titles come in two forms, by _tipo and by tipo, and the last row is one, so moving down from
    // row 3 finds nowhere to land.
    const filas = [{ id: "a" }, titulo("t1"), { id: "t2", tipo: "Título" }, { id: "b" }, titulo("t3")];
    const mover = (fila: number, direccion: Paso) => {
      const seleccionar = vi.fn();
      const datos = { filas, columnas: [cod] };
      const widget = { mostrar: () => {} };
      const control = {
        datos,
        widget,
        rango: unaCelda({ fila, col: 0 }),
        seleccionar,
        esEditable: () => false,
      };
      moverCelda(control as unknown as ControlGrilla, direccion);
      // Needs a selection even when the cell stays where it was, as in 3 to 3 and 0 to 0; with no
      // call, lastCall would be undefined and this would throw.
      return seleccionar.mock.lastCall![0].ancla.fila;
    };
    expect([mover(0, "abajo"), mover(3, "abajo")]).toEqual([3, 3]);
    expect([mover(3, "arriba"), mover(0, "arriba")]).toEqual([0, 0]);
  });

  it("una columna sin datos no aparece bajo lo que se escribe", async () => {
    datos.fijar({ ...props, filas: [{ id: "a", aprob: "Ana" }] }, "");
    // Quiet composition keeps the hidden columns worked out in beforeEach, so aprob stays out
    // although its data has arrived; the plain call after it works them out again.
    datos.componer(true);
    expect(datos.columnas).toHaveLength(2);
    datos.componer();
    expect(datos.columnas).toHaveLength(3);
  });

  it("una hoja vacía muestra la descripción que la llena, y con filas solo si trae algo", () => {
    const descripcion: ColumnaGrilla = {
      campo: "pdesc",
      titulo: "",
      tipo: "texto",
      siDatos: true,
      crecer: true,
    };
    const ocultas = (filas: FilaGrilla[]) => [...camposSinDatos([...columnas, descripcion], filas)];
    // With no rows, pdesc stays because it is the growing column; one row without that value is
    // enough to hide it.
    expect(ocultas([])).toEqual(["aprob"]);
    expect(ocultas([{ id: "a" }])).toEqual(["aprob", "pdesc"]);
  });

  it("busca en el texto que se ve; la línea nueva siempre queda, y se avisa si esconde lo recién creado", async () => {
    datos.buscar(" CEMÉNTO ");
    datos.componer();
    expect(datos.filas.map(({ id }) => id)).toEqual(["a", "__nueva__"]);

    void datos.guardarCelda(linea(), cod, "M2");
    datos.terminarFilaNueva();
    await vi.advanceTimersByTimeAsync(0);
    poner([
      { id: "a", desc: "Cemento" },
      { id: enviadas[0]!.id!, cod: "M2" },
    ]);
    // Exactly one notice, although the rows are composed several times: avisarSiSeEsconde drops
    // the id from porRevelar the first time it finds the row.
    expect(leerEstado().avisos.map(({ texto }) => texto)).toEqual([
      "La fila se guardó, pero la búsqueda o un filtro activo la ocultan: bórrelos para verla.",
    ]);
  });
});
