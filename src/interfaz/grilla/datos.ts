// Las filas y columnas a la vista: los datos de la pantalla, más lo que se acaba de escribir y
// todavía no vuelve recalculado, menos lo que esconden la búsqueda y los filtros.

import { normaliza } from "@marevia/shared/base/leer";
import { type DefTabla, fieldOf, TABLES } from "@marevia/shared/catalogo";
import { tieneClaveUnica } from "@marevia/shared/catalogo/claves-unicas";
import { mostrarAviso } from "../nucleo/avisos";
import { movimientosHistorial } from "../nucleo/historial";
import { mismoValor } from "../nucleo/pendientes";
import { fueBorrada } from "../nucleo/peticiones";
import { invocar } from "../nucleo/puente";
import { trasLeer } from "../nucleo/reemplazo";
import { ultimoRecalculo } from "../nucleo/vistas";
import { campoDeColumna } from "./campos";
import { campoGuardado, opcionVisible, rotuloOpcion } from "./celda";
import { buscadorDeFilas, camposSinDatos, conValoresEnCurso } from "./filas";
import {
  anotarValores,
  colaFila,
  type FilaEnCurso,
  guardarConLimite,
  RETENER_MS,
  sesionesFilaNueva,
  type ValoresEnCurso,
  valoresPorMostrar,
} from "./guardado";
import {
  type ColumnaGrilla,
  type FilaGrilla,
  type FilaParcial,
  ID_FILA_NUEVA,
  type PropsGrilla,
} from "./tipos";

const iguales = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((valor, i) => valor === b[i]);

interface FilaPorLlegar extends Pick<FilaEnCurso, "clave" | "valores" | "cola"> {
  ctx: Pick<FilaEnCurso["ctx"], "valoresNuevaFila">;
}

export class DatosGrilla {
  filas: FilaGrilla[] = [];
  columnas: ColumnaGrilla[] = [];
  props!: PropsGrilla;
  regimen = "";
  /** Desde que se guarda algo hasta que se sale de la hoja. */
  escribiendo = false;
  /** La última fila en que se escribió. */
  private escrita = "";
  private readonly nuevas = sesionesFilaNueva();
  private readonly enCurso = new Map<string, ValoresEnCurso>();
  /** Filas nuevas, escritas o pegadas, que la vista aún no trae: se ven y se corrigen mientras tanto. */
  private readonly terminadas = new Map<string, FilaPorLlegar>();
  private readonly guardados = new Set<Promise<boolean>>();
  private sinDatos: ReadonlySet<string> = new Set();
  private busqueda = "";
  private readonly filtros = new Map<number, string>();
  private pasa: ReturnType<typeof buscadorDeFilas> | null = null;
  private readonly porRevelar = new Set<string>();
  /** A qué filas nuevas corresponde lo que se muestra. */
  private clave = "";
  /** Cuándo llegaron los datos de la pantalla. */
  private llegada = 0;
  /** Lo deshecho y rehecho hasta entonces. */
  private historial = 0;

  /** `alCambiar`: lo escrito se confirmó, venció o falló, y hay que volver a componer. */
  constructor(private readonly alCambiar: () => void) {}

  fijar(props: PropsGrilla, regimen: string): void {
    if (regimen !== this.regimen) this.pasa = null;
    if (props.filas !== this.props?.filas) {
      this.llegada = Date.now();
      this.historial = movimientosHistorial();
    }
    const clave = `${props.id}|${props.contextoNueva ?? ""}`;
    this.clave = clave;
    this.props = props;
    this.regimen = regimen;
    this.nuevas.contexto({
      clave,
      // Lo que quedó en cola al pasar a otro contexto se guarda como en el suyo.
      guardar: (filas, etiqueta) =>
        this.guardar(
          filas,
          etiqueta,
          clave === this.clave ? this.props.onGuardar : props.onGuardar,
          props.valoresNuevaFila,
        ),
      valoresNuevaFila: props.valoresNuevaFila ?? {},
    });
  }

  get editable(): boolean {
    return Boolean(this.props.editable && this.props.tabla);
  }

  get admiteNuevas(): boolean {
    return this.editable && Boolean(this.props.filaNueva);
  }

  get tabla(): DefTabla | undefined {
    return this.props.tabla && TABLES[this.props.tabla];
  }

  rotulo(texto: string): string {
    return rotuloOpcion(texto, this.regimen);
  }

  /** La que se llenaba en la línea nueva. */
  borradaPorOtro: string | null = null;

  /** `quieta`: se escribe en la hoja, y en ella no aparece ni se va ninguna columna. */
  componer(quieta = false): void {
    this.borradaPorOtro = null;
    // Si el recálculo tarda, lo guardado se sigue viendo hasta que llega: nada de lo escrito vence antes.
    const llegada = Math.max(this.llegada, ultimoRecalculo());
    const ahora = Math.min(Date.now(), llegada + RETENER_MS + 1);
    const todas = conValoresEnCurso(this.props.filas, this.enCurso, ahora);
    this.agregarTerminadas(todas, ahora);
    const linea = this.admiteNuevas ? this.lineaNueva(todas, ahora) : null;

    if (!quieta) this.sinDatos = camposSinDatos(this.props.columnas, this.props.filas);
    const privada = this.regimen === "Privado";
    const columnas = this.props.columnas.filter(
      ({ campo, oculta, soloPublica }) => !oculta && !(privada && soloPublica) && !this.sinDatos.has(campo),
    );
    if (!iguales(columnas, this.columnas)) {
      this.columnas = columnas;
      this.pasa = null;
    }

    this.filas = this.hayFiltro ? this.filtrar(todas) : todas;
    this.avisarSiSeEsconde(todas);
    if (linea) this.filas.push(linea);
  }

  /** Mientras se escribe en una celda las filas siguen en su lugar, con lo que ya se recalculó. */
  traerRecalculadas(): void {
    const ahora = Date.now();
    const porId = new Map(
      conValoresEnCurso(this.props.filas, this.enCurso, ahora).map(fila => [fila.id, fila]),
    );
    const enCurso = this.nuevas.enCurso();
    this.filas = this.filas.map(fila => {
      if (fila.id !== ID_FILA_NUEVA) return porId.get(fila.id) ?? fila;
      const creada = enCurso && porId.get(enCurso.cola.id);
      return creada ? this.comoLinea(enCurso, creada, ahora) : fila;
    });
  }

  /** La fila guardada que muestra una de la grilla; null si todavía no existe. */
  filaReal(fila: FilaGrilla): FilaGrilla | null {
    if (fila.id !== ID_FILA_NUEVA) return fila;
    return fila._idReal ? { ...fila, id: fila._idReal } : null;
  }

  private async idsEnObra(): Promise<ReadonlySet<string | undefined>> {
    const todas = await invocar<readonly FilaGrilla[]>("datos:listar", { tabla: this.props.tabla });
    return new Set(todas.map(({ id }) => id));
  }

  /** Si se deshizo la fila que se está escribiendo, vuelve con los valores con que nació. */
  private async conIniciales(
    filas: FilaParcial[],
    iniciales: Record<string, unknown>,
  ): Promise<FilaParcial[]> {
    if (this.historial === movimientosHistorial()) return filas;
    const ids = await this.idsEnObra();
    return filas.map(fila => (ids.has(fila.id) ? fila : { ...iniciales, ...fila }));
  }

  /** Guarda una fila que salió de la pantalla mientras se editaba: quizá la borraron, quizá solo cambió de grupo. */
  private guardarAusente(fila: FilaParcial, etiqueta: string): Promise<boolean> {
    const siSigue = (ids: ReadonlySet<string | undefined>) => {
      if (ids.has(fila.id)) return this.guardar([fila], etiqueta);
      // Guardarla la volvería a crear con este único dato.
      mostrarAviso("aviso", "La fila se borró mientras la editaba. No se guardó el cambio.");
      return true;
    };
    return guardarConLimite(
      () => trasLeer(this.idsEnObra(), siSigue),
      texto => mostrarAviso("aviso", texto),
    );
  }

  // Búsqueda

  get hayFiltro(): boolean {
    return this.busqueda !== "" || this.filtros.size > 0;
  }

  get filtrosActivos(): number {
    return this.filtros.size;
  }

  buscar(texto: string): void {
    this.busqueda = normaliza(texto);
  }

  filtrarColumna(columna: number, texto: string): void {
    const buscado = normaliza(texto);
    if (buscado) this.filtros.set(columna, buscado);
    else this.filtros.delete(columna);
  }

  quitarFiltros(): void {
    this.filtros.clear();
  }

  private filtrar(filas: readonly FilaGrilla[]): FilaGrilla[] {
    const pasa = (this.pasa ??= buscadorDeFilas(this.columnas, this.regimen));
    return filas.filter(fila => pasa(fila, this.busqueda, this.filtros));
  }

  // Guardado

  guardar(
    filas: FilaParcial[],
    etiqueta: string,
    onGuardar: PropsGrilla["onGuardar"] = this.props.onGuardar,
    iniciales?: Record<string, unknown>,
  ): Promise<boolean> {
    return this.seguir(
      guardarConLimite(
        async () => onGuardar?.(iniciales ? await this.conIniciales(filas, iniciales) : filas, etiqueta),
        texto => mostrarAviso("aviso", texto),
      ),
    );
  }

  /** Guarda una celda; hasta que la vista lo confirme, la celda muestra lo escrito. */
  guardarCelda(fila: FilaGrilla, columna: ColumnaGrilla, valor: unknown): Promise<boolean> {
    const campo = campoGuardado(columna);
    const etiqueta = this.etiquetaEditar;
    const mostrado = opcionVisible(campoDeColumna(this.props.tabla, columna), valor);
    const escrito = { [columna.campo]: { campo, valor: mostrado } };
    const terminada = this.terminadas.get(fila.id);
    this.escrita = fila.id;
    if (fila.id === ID_FILA_NUEVA) {
      return this.confirmar(this.nuevas.editar(columna.campo, campo, valor, etiqueta, mostrado).guardado);
    }
    if (terminada) {
      return this.confirmar(anotarValores(terminada.valores, escrito, terminada.cola.editar(campo, valor)));
    }
    const parcial = { id: fila.id, [campo]: valor };
    const segura =
      this.props.filasFijas ||
      (this.historial === movimientosHistorial() && this.props.filas.some(({ id }) => id === fila.id));
    const envio = segura ? this.guardar([parcial], etiqueta) : this.guardarAusente(parcial, etiqueta);
    return this.confirmar(anotarValores(this.valoresDe(fila.id), escrito, envio));
  }

  private get etiquetaEditar(): string {
    return `Editar ${this.tabla?.label ?? ""}`.trim();
  }

  /** Guarda un pegado o un vaciado en un solo paso, y lo muestra al instante. */
  guardarVarias(cambios: FilaParcial[], etiqueta: string): Promise<boolean> {
    // Con clave natural, una fila sin id corrige la que ya la tiene.
    const seUnen = tieneClaveUnica(this.props.tabla ?? "");
    const filas = cambios.map(fila => (fila.id || seUnen ? fila : { ...fila, id: crypto.randomUUID() }));
    const nueva = this.nuevas.enCurso();
    const envio = nueva
      ? this.seguir(this.guardarTras(nueva, filas, etiqueta))
      : this.guardar(filas, etiqueta);
    const { valoresNuevaFila } = this.props;
    for (const [i, { id, ...escrita }] of filas.entries()) {
      if (!id) continue;
      const nace = !cambios[i]!.id;
      if (nace) this.mostrarPegada(id, envio);
      if (id === nueva?.cola.id) Object.assign(nueva.escrito, escrita);
      // Lo que una fila trae al nacer puede cambiar con lo pegado: se muestra solo hasta que llega.
      const pegados = Object.entries(escrita).filter(
        ([campo, valor]) => !nace || valor !== valoresNuevaFila?.[campo],
      );
      const escritos = pegados.map(([campo, valor]) => {
        const definicion = this.props.tabla && fieldOf(this.props.tabla, campo);
        return [campo, { campo, valor: definicion ? opcionVisible(definicion, valor) : valor }];
      });
      void anotarValores(this.valoresDe(id), Object.fromEntries(escritos), envio);
    }
    this.alCambiar();
    return this.confirmar(envio);
  }

  /** Lo que se corrija en ella antes de que llegue se guarda después de ella. */
  private mostrarPegada(id: string, envio: Promise<boolean>): void {
    const { onGuardar, valoresNuevaFila = {} } = this.props;
    const corregir = async (fila: FilaParcial) =>
      (await envio) && this.guardar([fila], this.etiquetaEditar, onGuardar);
    const cola = colaFila(id, corregir, () => ({}));
    const ctx = { valoresNuevaFila };
    this.terminadas.set(id, { clave: this.clave, valores: this.valoresDe(id), cola, ctx });
    void envio.then(guardada => guardada && this.porRevelar.add(id));
  }

  /** La fila que se está escribiendo nace con sus celdas, antes de recibir lo pegado. */
  private async guardarTras(
    { cola, ctx }: FilaEnCurso,
    filas: FilaParcial[],
    etiqueta: string,
  ): Promise<boolean> {
    await cola.reposo();
    const completas = filas.map(fila =>
      fila.id === cola.id && !cola.creada ? { ...ctx.valoresNuevaFila, ...fila } : fila,
    );
    return ctx.guardar(completas, etiqueta);
  }

  private valoresDe(id: string): ValoresEnCurso {
    const nueva = this.nuevas.enCurso();
    if (nueva?.cola.id === id) return nueva.valores;
    const valores: ValoresEnCurso = this.enCurso.get(id) ?? new Map();
    this.enCurso.set(id, valores);
    return valores;
  }

  /** Lo que no se guardó vuelve atrás; lo guardado se retiene un momento y después manda la vista. */
  private async confirmar(guardado: Promise<boolean>): Promise<boolean> {
    const exito = await this.seguir(guardado);
    if (exito) setTimeout(this.alCambiar, RETENER_MS + 1);
    else this.alCambiar();
    return exito;
  }

  get guardando(): boolean {
    return this.guardados.size > 0 || Boolean(this.nuevas.enCurso()?.cola.ocupada);
  }

  /** Espera lo que se está guardando; da falso si algo falló. */
  async terminarGuardados(): Promise<boolean> {
    const resultados = await Promise.all(this.guardados);
    await this.nuevas.enCurso()?.cola.reposo();
    return !resultados.includes(false);
  }

  private seguir(guardado: Promise<boolean>): Promise<boolean> {
    this.escribiendo = true;
    this.guardados.add(guardado);
    return guardado.finally(() => this.guardados.delete(guardado));
  }

  // Fila nueva

  get filaEnCurso(): FilaEnCurso | null {
    return this.nuevas.enCurso();
  }

  /** Las filas que se están escribiendo, y las ya dejadas cuyo último valor no volvió todavía. */
  idsEnCurso(elegida: string | undefined): string[] {
    const porVolver = [...this.enCurso].filter(([id, valores]) => {
      const fila = this.props.filas.find(f => f.id === id);
      return [...valores.values()].some(({ campo, valor }) => !mismoValor(fila?.[campo], valor));
    });
    const sigue = this.escribiendo && elegida === this.escrita ? this.escrita : undefined;
    const abierta = this.nuevas.enCurso()?.cola.id ?? sigue;
    return [...new Set([...porVolver.map(([id]) => id), ...(abierta ? [abierta] : [])])];
  }

  /** La siguiente edición de la línea empieza otra fila. */
  terminarFilaNueva(): void {
    const fila = this.nuevas.enCurso();
    if (!fila) return;
    this.nuevas.cerrar();
    this.terminadas.set(fila.cola.id, fila);
    this.enCurso.set(fila.cola.id, fila.valores);
    void fila.cola.reposo().then(() => {
      if (!fila.cola.creada) return;
      this.porRevelar.add(fila.cola.id);
      this.alCambiar();
    });
  }

  /** Abandona la fila en curso sin dejar rastro suyo; da su id si llegó a crearse. */
  async descartarFilaNueva(): Promise<string | null> {
    const fila = this.nuevas.enCurso();
    if (!fila) return null;
    this.nuevas.cerrar();
    await fila.cola.reposo();
    return fila.cola.creada ? fila.cola.id : null;
  }

  private agregarTerminadas(filas: FilaGrilla[], ahora: number): void {
    if (this.terminadas.size === 0) return;
    const llegadas = new Set(filas.map(({ id }) => id));
    // En el orden en que se empezaron, que es el que tendrán en la obra.
    const porLlegar = [...this.terminadas].sort(([, a], [, b]) => a.cola.nacida - b.cola.nacida);
    for (const [id, fila] of porLlegar) {
      // La línea de otra partida no se muestra en esta.
      if (fila.clave !== this.clave) continue;
      const llego = llegadas.has(id);
      const visibles = llego ? null : valoresPorMostrar(fila.valores, undefined, ahora);
      if (visibles && fila.valores.size > 0) {
        filas.push({ ...fila.ctx.valoresNuevaFila, ...visibles, id });
      } else {
        this.terminadas.delete(id);
        if (!llego) this.enCurso.delete(id);
      }
    }
  }

  private lineaNueva(filas: FilaGrilla[], ahora: number): FilaGrilla {
    const enCurso = this.nuevas.enCurso();
    if (!enCurso) return { id: ID_FILA_NUEVA };
    const { cola } = enCurso;
    const i = filas.findIndex(({ id }) => id === cola.id);
    const creada = i < 0 ? undefined : filas.splice(i, 1)[0];
    if (creada) enCurso.vista ??= movimientosHistorial();
    else if (enCurso.vista !== null && !cola.ocupada) {
      // La borraron o deshicieron desde otro lugar.
      this.nuevas.cerrar();
      if (enCurso.vista === movimientosHistorial() && !fueBorrada(cola.id)) this.borradaPorOtro = cola.id;
      return { id: ID_FILA_NUEVA };
    }
    return this.comoLinea(enCurso, creada, ahora);
  }

  private comoLinea(enCurso: FilaEnCurso, creada: FilaGrilla | undefined, ahora: number): FilaGrilla {
    const { cola } = enCurso;
    return {
      ...creada,
      ...this.nuevas.valoresVisibles(enCurso, creada, ahora),
      id: ID_FILA_NUEVA,
      ...(creada || cola.creada ? { _idReal: cola.id } : {}),
    };
  }

  private avisarSiSeEsconde(todas: readonly FilaGrilla[]): void {
    if (this.porRevelar.size === 0) return;
    const llegadas = todas.filter(({ id }) => this.porRevelar.delete(id));
    const aLaVista = new Set(this.filas);
    const ocultas = llegadas.filter(fila => !aLaVista.has(fila)).length;
    if (ocultas === 0) return;
    const guardadas = ocultas === 1 ? "La fila se guardó" : `Se guardaron ${ocultas} filas nuevas`;
    const verlas = ocultas === 1 ? "la ocultan: bórrelos para verla" : "las ocultan: bórrelos para verlas";
    mostrarAviso("info", `${guardadas}, pero la búsqueda o un filtro activo ${verlas}.`);
  }
}
