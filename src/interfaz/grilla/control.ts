// Une los datos de una grilla con su hoja: la selección sigue a sus filas, y ningún refresco
// interrumpe lo que se está escribiendo.

import { unirPuntos } from "../nucleo/formato";
import { medir } from "../nucleo/medir";
import { registrarPendiente } from "../nucleo/pendientes";
import { fueBorrada } from "../nucleo/peticiones";
import { celdaEditable, columnaEditable, escribirCelda, esExacta, textoCelda } from "./celda";
import { columnaDibujada, RELLENO } from "./columna-dibujada";
import { DatosGrilla } from "./datos";
import { crear, escribirTexto, type TextoEnAncho } from "./dom";
import type { EditorCelda } from "./editor";
import { textoTotal } from "./filas";
import { lugarDe, type Posicion } from "./lugar";
import { altoMemo, cabeMemo } from "./medidas";
import { type Celda, Eleccion, limitesDe, type Rango, unaCelda } from "./seleccion";
import {
  type ApiGrilla,
  type ColumnaGrilla,
  EVENTO_BUSCAR,
  type FilaGrilla,
  ID_FILA_NUEVA,
  type PropsGrilla,
  SIN_FILAS,
} from "./tipos";
import { type CeldaDibujada, type FilaDibujada, type Modelo, Widget } from "./widget";

/** Lo que obliga a componer las filas de nuevo; lo demás solo se vuelve a dibujar. */
const CAMBIAN_FILAS = [
  "id",
  "tabla",
  "columnas",
  "filas",
  "editable",
  "filaNueva",
  "contextoNueva",
  "verFiltros",
  "vacio",
  "revelarFila",
] as const satisfies (keyof PropsGrilla)[];

const SIN_COINCIDENCIAS = "Ninguna fila coincide con la búsqueda o los filtros.";
/** En altos de letra: con menos, de un motivo no se entendería nada. */
const MOTIVO_LEGIBLE = 4;
const LETRA_MINIMA = 0.6;
const SIN_ELECCION = "Elija una celda para ver la fila completa aquí.";

export class ControlGrilla implements Modelo, ApiGrilla {
  readonly datos = new DatosGrilla(() => this.refrescar());
  readonly widget: Widget;
  editor: EditorCelda | null = null;
  private readonly eleccion = new Eleccion();
  private firma = "";
  /** Las filas que se dijo que se están escribiendo. */
  private enCurso = "";
  /** Alto de letra y de fila, en píxeles. */
  private letra!: number;
  private alto!: number;
  private porRevelar: string | null = null;
  /** Donde se dejó la grilla, hasta que tenga filas. */
  private porRetomar: Posicion | null = null;
  private filtrosPropios = false;
  /** Las filas con que se dieron sus anchos a las columnas. */
  private medidas: readonly FilaGrilla[] = [];
  /** Mientras se escribe en la hoja, sus columnas no cambian. */
  private quieta = false;
  /** Se pidió buscar y los filtros aún no se ven. */
  private porFiltrar = false;
  private viva = true;
  private readonly vacio = crear("div", "gr-vacio");
  private readonly contexto = crear("div", "gr-contexto");
  private readonly retirarPendiente: () => void;
  /** La vista compacta cambia el alto de las filas. */
  private readonly densidad = new MutationObserver(() => {
    this.medirLetra();
    this.refrescar();
  });

  constructor(readonly raiz: HTMLElement) {
    this.medirLetra();
    this.widget = new Widget(raiz, this, {
      filtrar: (columna, texto) => {
        this.datos.filtrarColumna(columna, texto);
        this.alFiltrar();
      },
      salir: () => this.salirDeFiltros(),
    });
    raiz.addEventListener(EVENTO_BUSCAR, () => {
      this.editor?.cerrar();
      this.filtrosPropios = this.porFiltrar = true;
      this.refrescar();
    });
    this.widget.visor.addEventListener("scroll", () => {
      this.editor?.colocar();
      this.datos.props.onScrollX?.(this.widget.visor.scrollLeft);
    });
    document.addEventListener("focusin", this.alSalir);
    raiz.append(this.vacio, this.contexto);
    raiz.classList.add("gr-sin-eleccion");
    this.densidad.observe(document.documentElement, { attributeFilter: ["class"] });
    this.retirarPendiente = registrarPendiente({
      hayPendiente: () => this.editor !== null || this.datos.guardando,
      vaciar: () => this.vaciar(),
    });
  }

  /** Leerlo en cada refresco obligaría al navegador a componer antes la página entera. */
  private medirLetra(): void {
    const estilo = getComputedStyle(this.raiz);
    this.letra = Number.parseFloat(estilo.fontSize);
    this.alto = Number.parseFloat(estilo.getPropertyValue("--alto-fila")) || 26;
  }

  destruir(): void {
    this.editor?.cerrar();
    this.viva = false;
    this.recordarLugar();
    // Lo que aún se guarda sigue pendiente: sin eso, el archivo podría escribirse antes.
    void this.datos.terminarGuardados().then(this.retirarPendiente);
    this.densidad.disconnect();
    document.removeEventListener("focusin", this.alSalir);
    this.widget.destruir();
    this.vacio.remove();
    this.contexto.remove();
  }

  private async vaciar(): Promise<void> {
    if (this.editor && !this.editor.cerrar(true)) throw new Error("Corrija la celda antes de guardar.");
    if (!(await this.datos.terminarGuardados())) throw new Error("Revise la celda que no se pudo guardar.");
  }

  // Datos

  actualizar(props: PropsGrilla, regimen: string): void {
    const antes = this.datos.props as PropsGrilla | undefined;
    const otroRegimen = regimen !== this.datos.regimen;
    if (antes && (antes.id !== props.id || antes.contextoNueva !== props.contextoNueva)) {
      this.editor?.cerrar();
      this.olvidarSeleccion();
    }
    if (antes?.verFiltros && !props.verFiltros) {
      this.datos.quitarFiltros();
      props.onFiltros?.(0);
    }
    if (antes?.id !== props.id) {
      if (antes) this.recordarLugar();
      this.retomarLugar(props);
    }
    if (props.revelarFila !== antes?.revelarFila) this.porRevelar = props.revelarFila ?? null;
    this.datos.fijar(props, regimen);
    this.widget.marco.ariaLabel = this.datos.tabla?.label ?? "Lista";
    this.raiz.classList.toggle("grilla-editable", this.datos.editable);
    this.raiz.classList.toggle("grilla-lectura", !this.datos.editable);
    if (!antes || otroRegimen || CAMBIAN_FILAS.some(clave => antes[clave] !== props[clave])) {
      this.refrescar();
      if (!antes) this.recibirFoco();
    } else {
      this.widget.dibujar();
      this.escribirContexto();
    }
  }

  /** El de una pantalla recién abierta es de su primera grilla, si se ve sin desplazarla. */
  private recibirFoco(): void {
    const pantalla = this.raiz.closest(".pantalla");
    const aLaVista = this.raiz.getBoundingClientRect().top < window.innerHeight;
    if (pantalla !== null && document.activeElement === pantalla && aLaVista) this.enfocar();
  }

  private recordarLugar(): void {
    const { id, contextoNueva } = this.datos.props;
    const { scrollLeft, scrollTop } = this.widget.visor;
    const elegido = this.eleccion.ultima;
    lugarDe(id).posicion = { elegido, x: scrollLeft, y: scrollTop, contexto: contextoNueva };
  }

  private retomarLugar({ id, contextoNueva, revelarFila, porElFinal }: PropsGrilla): void {
    const { anchos, posicion } = lugarDe(id);
    this.widget.encabezado.ajustados = anchos;
    // Quien llega por un enlace viene a ver otra fila.
    const recordado = posicion?.contexto === contextoNueva ? posicion : null;
    const ultimas = porElFinal ? { elegido: null, x: 0, y: 1e9, contexto: contextoNueva } : null;
    this.porRetomar = revelarFila ? null : (recordado ?? ultimas);
  }

  /** Con un editor abierto solo cambian los valores: lo demás espera a que termine. */
  refrescar(): void {
    if (!this.viva) return;
    if (this.editor) {
      this.datos.traerRecalculadas();
      this.widget.dibujar();
      this.escribirAlrededor();
      return;
    }
    const { datos, widget } = this;
    this.quieta = !this.hayOtrasFilas() && datos.escribiendo;
    datos.componer(this.quieta);
    this.fijarColumnas();
    const antes = this.rango;
    const lugar = datos.filas.length > 0 ? this.porRetomar : null;
    if (lugar) {
      this.porRetomar = null;
      this.eleccion.ultima = lugar.elegido;
      widget.empezarEn(lugar.y);
    }
    if (datos.borradaPorOtro) this.eleccion.eraDe(datos.borradaPorOtro);
    const elegida = this.eleccion.ultima?.ancla.id;
    this.eleccion.seguir(datos, id => !fueBorrada(id) || datos.props.filas.some(fila => fila.id === id));
    widget.fijarFilas(this.altos(), datos.filaEnCurso !== null);
    this.escribirAlrededor();
    const hoy = this.rango;
    if (lugar) widget.visor.scrollLeft = lugar.x;
    else if (hoy && !antes) widget.mostrar(hoy.ancla);
    // Tras eliminar la fila elegida lo está la que ocupó su lugar.
    if (hoy && (lugar || this.eleccion.ultima?.ancla.id !== elegida)) this.anunciar(hoy);
    this.revelar();
    if (this.porFiltrar && this.conFiltros) {
      this.porFiltrar = false;
      widget.encabezado.enfocarFiltro();
    }
    if (this.soltarFilaNueva()) this.refrescar();
  }

  private get conFiltros(): boolean {
    return this.datos.props.verFiltros ?? this.filtrosPropios;
  }

  private salirDeFiltros(): void {
    this.filtrosPropios = false;
    if (!this.conFiltros) {
      this.datos.quitarFiltros();
      this.refrescar();
    }
    this.enfocar();
  }

  private fijarColumnas(): void {
    const { datos, widget, letra } = this;
    const columnas = datos.columnas.map(columna =>
      columnaDibujada(columna, datos.editable, datos.rotulo(columna.titulo), datos.props.filas, letra),
    );
    // Las columnas de dos grillas que se desplazan juntas miden lo mismo, digan lo que digan sus datos.
    if (datos.props.sinCabecera || datos.props.onScrollX) {
      columnas.forEach((columna, i) => {
        const { ancho = columna.ancho } = datos.columnas[i]!;
        Object.assign(columna, { justo: ancho, entero: ancho, ancho });
      });
    }
    const filtros = this.conFiltros;
    const pie = datos.columnas.some(({ total }) => total);
    const firma = JSON.stringify([
      columnas.map(({ justo, entero, ancho, estrecha, ...resto }) => resto),
      filtros,
      pie,
    ]);
    if (firma !== this.firma) {
      this.firma = firma;
      if (datos.filtrosActivos > 0) {
        datos.quitarFiltros();
        datos.componer(this.quieta);
        datos.props.onFiltros?.(0);
      }
      widget.fijarColumnas(columnas, filtros, pie);
    } else if (!this.quieta) {
      widget.encabezado.ensanchar(columnas);
    }
  }

  /** Se cargaron filas: escribir o pegar unas pocas es editar las que había. */
  private hayOtrasFilas(): boolean {
    const { filas } = this.datos.props;
    const antes = this.medidas;
    this.medidas = filas;
    if (filas.length === antes.length && filas.every(({ id }, i) => id === antes[i]!.id)) return false;
    const ids = new Set(antes.map(({ id }) => id));
    const nuevas = filas.filter(({ id }) => !ids.has(id)).length;
    return nuevas > 1 && nuevas > filas.length / 2;
  }

  private altos(): number[] {
    const { alto, letra } = this;
    const { filas, columnas, regimen } = this.datos;
    const memos = columnas.flatMap((columna, i) => (columna.tipo === "memo" ? [{ columna, i }] : []));
    if (memos.length === 0) return filas.map(() => alto);
    const anchos = memos.map(({ i }) => this.widget.encabezado.ancho(i) / letra);
    return filas.map(fila =>
      altoMemo(
        memos.map(({ columna }) => textoCelda(columna, fila, regimen)),
        anchos,
        alto,
      ),
    );
  }

  private escribirAlrededor(): void {
    const { filas, columnas } = this.datos;
    this.widget.encabezado.fijarTotales(
      columnas.map((columna, i) =>
        columna.total
          ? this.enSuAncho(columna, textoTotal(columna.campo, filas, columna.dec), i)
          : { texto: "" },
      ),
    );
    this.escribirVacio();
    this.escribirContexto();
    this.anunciarEnCurso();
  }

  private escribirVacio(): void {
    const { filas, filaEnCurso, props } = this.datos;
    const hayFilas = filaEnCurso !== null || filas.some(({ id }) => id !== ID_FILA_NUEVA);
    const esconde = props.filas.length > 0 && this.datos.hayFiltro;
    const mensaje = hayFilas ? "" : esconde ? SIN_COINCIDENCIAS : (props.vacio ?? SIN_FILAS);
    escribirTexto(this.vacio, mensaje);
    this.raiz.classList.toggle("gr-con-mensaje", mensaje !== "");
  }

  private escribirContexto(): void {
    const { contexto, filas } = this.datos.props;
    this.contexto.hidden = !contexto || filas.length === 0;
    const fila = this.filasSeleccionadas()[0];
    const dicho = fila && contexto?.(fila);
    const texto = dicho
      ? unirPuntos(dicho, ...this.motivos(fila).filter(m => !dicho.includes(m)))
      : SIN_ELECCION;
    escribirTexto(this.contexto, texto);
    this.contexto.title = texto;
  }

  /** Lo que hay que revisar de la fila: en su columna puede leerse solo «Revisar». */
  private motivos(fila: FilaGrilla): string[] {
    return this.datos.columnas
      .filter(({ tipo }) => tipo === "estado")
      .map(columna => textoCelda(columna, fila, this.datos.regimen))
      .filter(texto => texto.includes(": "));
  }

  /** Lleva la fila pedida a la vista una sola vez: después manda quien desplaza la grilla. */
  private revelar(): void {
    if (this.porRevelar === null) return;
    const fila = this.posicion(this.porRevelar);
    if (fila < 0) return;
    this.porRevelar = null;
    this.widget.centrar(fila);
  }

  /** Dónde se ve una fila; la que se está escribiendo, en la línea nueva. */
  private posicion(buscada: string): number {
    return this.datos.filas.findIndex(({ id, _idReal }) => id === buscada || _idReal === buscada);
  }

  // Dibujo

  get cantidad(): number {
    return this.datos.filas.length;
  }

  fila(i: number): FilaDibujada {
    const fila = this.datos.filas[i]!;
    const { claseFila, seleccion } = this.datos.props;
    const nueva = fila.id === ID_FILA_NUEVA;
    const marcada = seleccion && (fila.id === seleccion || fila._idReal === seleccion);
    return {
      id: fila.id,
      numero: nueva ? "+" : String(i + 1),
      clase: [fila._bloq && "gr-cerrada", claseFila?.(fila), nueva && "gr-fila-nueva", marcada && "gr-sel"]
        .filter(Boolean)
        .join(" "),
    };
  }

  celda(i: number, col: number): CeldaDibujada {
    const fila = this.datos.filas[i]!;
    const columna = this.datos.columnas[col]!;
    const bloqueada =
      this.datos.editable && columna.editableEn && columnaEditable(columna) && !celdaEditable(columna, fila);
    const escrita = escribirCelda(columna, fila, this.datos.regimen);
    return { ...escrita, ...this.enSuAncho(columna, escrita.texto, col), bloqueada };
  }

  private enSuAncho({ tipo }: ColumnaGrilla, texto: string, col: number): TextoEnAncho {
    const celda = this.widget.encabezado.ancho(col) / this.letra;
    const ancho = celda - RELLENO / this.letra;
    const mide = medir(texto);
    if (mide <= ancho || (tipo === "memo" && cabeMemo(texto, celda))) return { texto };
    // Media cifra diría otra: se lee entera hasta que su columna se ensanche.
    if (esExacta(tipo)) return { texto, globo: texto, letra: Math.max(LETRA_MINIMA, ancho / mide) };
    if (tipo !== "estado") return { texto, globo: texto };
    // «Revisar», y no «Revisar: rec…»; donde hay lugar, también lo que quepa del motivo.
    const corto = texto.split(":", 1)[0]!;
    return { texto: ancho < medir(corto) + MOTIVO_LEGIBLE ? corto : texto, globo: texto };
  }

  // Selección

  get rango(): Rango | null {
    return this.eleccion.rango;
  }

  /** Dónde se estaba, aunque esa fila ya no esté a la vista. */
  get ultimoLugar(): Celda | undefined {
    return this.eleccion.ultima?.rango.ancla;
  }

  /** La fila elegida se fue de la hoja sin que se borrara aquí; una búsqueda solo la esconde. */
  get seFueLaElegida(): boolean {
    const id = this.eleccion.ultima?.ancla.id;
    return !this.rango && !!id && id !== ID_FILA_NUEVA && !this.datos.props.filas.some(f => f.id === id);
  }

  get filasEnteras(): boolean {
    return this.eleccion.filasEnteras;
  }

  seleccionar(rango: Rango, { filasEnteras = false, mostrar = true } = {}): void {
    const { datos } = this;
    this.eleccion.fijar(rango, datos, filasEnteras);
    // Antes de escribir nada: medir la hoja con cambios pendientes la compondría una vez más.
    if (mostrar) this.widget.mostrar(rango.foco);
    this.widget.marcar(rango);
    this.escribirContexto();
    this.anunciar(rango);
    if (this.soltarFilaNueva()) this.refrescar();
    else this.anunciarEnCurso();
  }

  /** La pantalla sigue a la fila elegida. */
  private anunciar({ ancla }: Rango): void {
    const { datos } = this;
    this.raiz.classList.remove("gr-sin-eleccion");
    const real = datos.filaReal(datos.filas[ancla.fila]!);
    if (real) datos.props.onSeleccionar?.(real);
  }

  get escribe(): boolean {
    return this.enCurso !== "";
  }

  private anunciarEnCurso(): void {
    const { onEnCurso } = this.datos.props;
    if (!onEnCurso) return;
    const ids = this.datos.idsEnCurso(this.filasSeleccionadas()[0]?.id);
    if (ids.join() === this.enCurso) return;
    this.enCurso = ids.join();
    onEnCurso(ids);
  }

  private olvidarSeleccion(): void {
    this.eleccion.olvidar();
    this.raiz.classList.add("gr-sin-eleccion");
    this.widget.dibujar();
    if (this.datos.props) this.escribirContexto();
  }

  /** Las filas guardadas que abarca la selección. */
  filasSeleccionadas(): FilaGrilla[] {
    if (!this.rango) return [];
    const { arriba, abajo } = limitesDe(this.rango);
    return this.datos.filas
      .slice(arriba, abajo + 1)
      .map(fila => this.datos.filaReal(fila))
      .filter(fila => fila !== null);
  }

  esEditable({ fila, col }: Celda): boolean {
    const { editable, filas, columnas } = this.datos;
    const columna = columnas[col]!;
    return editable && columnaEditable(columna) && celdaEditable(columna, filas[fila]!);
  }

  /** Una fila nueva termina cuando la selección pasa a otra. */
  private soltarFilaNueva(): boolean {
    if (!this.datos.filaEnCurso || this.editor || !this.rango) return false;
    if (this.datos.filas[this.rango.ancla.fila]?.id === ID_FILA_NUEVA) return false;
    this.datos.terminarFilaNueva();
    return true;
  }

  /** Al pasar a otra parte de la página, lo que se escribía en la línea nueva ya es una fila, y sigue elegida. */
  private readonly alSalir = ({ target }: FocusEvent): void => {
    const { datos, eleccion } = this;
    if (this.editor || !datos.escribiendo || this.raiz.contains(target as Node)) return;
    datos.escribiendo = false;
    if (datos.filaEnCurso) eleccion.eraDe(datos.filaEnCurso.cola.id);
    datos.terminarFilaNueva();
    this.refrescar();
  };

  // Órdenes de la pantalla

  buscar(texto: string): void {
    this.editor?.cerrar();
    this.datos.buscar(texto);
    if (texto.trim() === "") {
      this.datos.quitarFiltros();
      this.widget.encabezado.vaciarFiltros();
    }
    this.alFiltrar();
  }

  elegir(buscada: string): void {
    const fila = this.posicion(buscada);
    if (fila >= 0) this.seleccionar(unaCelda({ fila, col: 0 }));
  }

  irAFila(buscada: string): void {
    const fila = this.posicion(buscada);
    if (fila < 0) return;
    this.elegir(buscada);
    this.widget.centrar(fila);
    this.enfocar();
  }

  /** Acompaña el desplazamiento de otra grilla. */
  scrollX(posicion: number): void {
    const { visor } = this.widget;
    if (Math.abs(visor.scrollLeft - posicion) > 1) visor.scrollLeft = posicion;
  }

  enfocar(): void {
    this.widget.marco.focus({ preventScroll: true });
  }

  private alFiltrar(): void {
    this.editor?.cerrar();
    this.refrescar();
    this.datos.props.onFiltros?.(this.datos.filtrosActivos);
  }
}
