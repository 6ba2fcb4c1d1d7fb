// La raíz de la página: arranca, reparte las pantallas y protege lo que se está escribiendo.

import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { type ComponentType, useEffect, useLayoutEffect, useRef, useState } from "react";
import { PantallaInicio } from "../areas/inicio/PantallaInicio";
import { LateralIa } from "../ia/LateralIa";
import { Boton } from "../kit/Boton";
import { hayAsistente } from "../kit/BotonIa";
import { cuidarDobleClic } from "../kit/clic-firme";
import { VeloDialogo } from "../kit/dialogos";
import { abrirCalendario, completarSiglo } from "../kit/fechas-escritas";
import { cuidarFoco } from "../kit/foco";
import { EstadoVacio } from "../kit/Insignia";
import { ListaAvisos } from "../kit/ListaAvisos";
import { useVistaCompacta } from "../nucleo/densidad";
import { fijarEstado, navegarA, useEstado } from "../nucleo/estado";
import { separarCeldas } from "../nucleo/pegar-en-campo";
import { hayPendientes, vaciarPendientes } from "../nucleo/pendientes";
import { vaciarConAviso } from "../nucleo/peticiones";
import { vigilarPresencia } from "../nucleo/presencia";
import { invocar } from "../nucleo/puente";
import { atenderAtajo } from "./atajos";
import { BarraContexto } from "./BarraContexto";
import { BarraEstado } from "./BarraEstado";
import { disponibleInternacional, FICHAS_PANTALLA, type FichaPantalla, GRUPOS_CON_OBRA } from "./fichas";
import { iniciarPagina } from "./inicio";
import { LugarPantalla } from "./LugarPantalla";
import { LimitePantalla } from "./limites";
import { NavegacionLateral } from "./NavegacionLateral";
import type { EntradaPantalla } from "./pantallas";
import { SinProteccion } from "./SinProteccion";

const PANTALLA_ERROR = "__prueba_error";

function PantallaQueFalla(): never {
  throw new Error("Error de prueba al dibujar la pantalla (solo en pruebas automáticas).");
}

interface GlobalPagina {
  /** El proceso principal la llama antes de guardar o de cerrar la ventana. */
  __vantrelVaciarPendientes?: () => Promise<void>;
  __mvPruebas?: { ir: typeof navegarA; pantallaError: string };
}
const pagina = globalThis as GlobalPagina;

const alInicio = (abierta: boolean) => navegarA(abierta ? "panel" : "inicio");

const SinObraAbierta = () => (
  <EstadoVacio titulo="No hay una obra abierta">
    <span>Abra una obra existente, cree una nueva o explore la Demo desde Inicio.</span>
    <Boton variante="primario" onClick={() => navegarA("inicio")}>
      Ir a Inicio
    </Boton>
  </EstadoVacio>
);

/** Al recargar o cerrar con algo a medio escribir, la página se queda hasta guardarlo. */
function protegerSalida(evento: BeforeUnloadEvent) {
  if (!hayPendientes()) return;
  evento.preventDefault();
  void vaciarConAviso();
}

function useArranque(): boolean {
  const [prueba, fijarPrueba] = useState(false);
  useEffect(() => {
    pagina.__vantrelVaciarPendientes = vaciarPendientes;
    const terminar = iniciarPagina(() => {
      pagina.__mvPruebas = { ir: navegarA, pantallaError: PANTALLA_ERROR };
      fijarPrueba(true);
    });
    window.addEventListener("keydown", atenderAtajo);
    window.addEventListener("paste", separarCeldas);
    window.addEventListener("click", abrirCalendario);
    window.addEventListener("focusout", completarSiglo, true);
    window.addEventListener("keydown", completarSiglo, true);
    window.addEventListener("beforeunload", protegerSalida);
    const terminan = [terminar, cuidarFoco(), cuidarDobleClic(), vigilarPresencia()];
    return () => {
      for (const termina of terminan) termina();
      window.removeEventListener("keydown", atenderAtajo);
      window.removeEventListener("paste", separarCeldas);
      window.removeEventListener("click", abrirCalendario);
      window.removeEventListener("focusout", completarSiglo, true);
      window.removeEventListener("keydown", completarSiglo, true);
      window.removeEventListener("beforeunload", protegerSalida);
      if (pagina.__vantrelVaciarPendientes === vaciarPendientes) delete pagina.__vantrelVaciarPendientes;
    };
  }, []);
  return prueba;
}

function useAspecto() {
  const tema = useEstado(e => e.tema);
  const compacta = useVistaCompacta();
  useLayoutEffect(() => {
    document.documentElement.dataset.tema = tema;
  }, [tema]);
  useLayoutEffect(() => {
    document.documentElement.classList.toggle("mv-compacto", compacta);
  }, [compacta]);
}

/** El modo internacional saca al usuario de las pantallas que no ofrece. */
function useRutaInternacional({ id, grupo, padre, soloPeru }: FichaPantalla, abierta: boolean) {
  const internacional = useEstado(e => e.modoInternacional);
  const completa = useEstado(e => e.internacionalObraCompleta);
  useEffect(() => {
    if (!internacional) return;
    if (soloPeru) {
      if (id === "cuaderno" && completa && abierta) navegarA("bitacora");
      else alInicio(abierta);
    } else if (!completa && grupo !== "sistema" && !disponibleInternacional(padre ?? id, false)) {
      alInicio(abierta);
    }
  }, [internacional, completa, id, grupo, padre, soloPeru, abierta]);
}

/**
 * Otra pantalla recibe el foco, y lo pasa a su grilla cuando llega: si quedara en el menú, Intro volvería a
 * pulsar lo que se pulsó para venir.
 */
function useFocoPantalla(clave: string, iaAbierto: boolean) {
  const caja = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: el foco se mueve al cambiar de pantalla.
  useEffect(() => {
    const { activeElement } = document;
    if (!activeElement?.closest(".velo, .lateral-ia, .pantalla"))
      caja.current?.focus({ preventScroll: true });
  }, [clave]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: el asistente se llevó lo que tenía el foco.
  useEffect(() => {
    if (document.activeElement === document.body) caja.current?.focus({ preventScroll: true });
  }, [iaAbierto]);
  return caja;
}

/** La página puede no saber aún que hay una obra: se pregunta antes de sacar al usuario. */
function useComprobacionObra(falta: boolean) {
  useEffect(() => {
    if (!falta) return;
    let vigente = true;
    invocar<EstadoObra>("obra:estado").then(
      obra => {
        if (!vigente) return;
        if (obra.abierta) fijarEstado({ obra });
        else navegarA("inicio");
      },
      () => vigente && navegarA("inicio"),
    );
    return () => {
      vigente = false;
    };
  }, [falta]);
}

type PantallaLista = Pick<EntradaPantalla, "id" | "componente">;

const PRIMERA: readonly PantallaLista[] = [{ id: "inicio", componente: PantallaInicio }];
/** Casi todo el código de la página: llega mientras ya se ve la primera. */
const todas = import("./pantallas");

function usePantallas(): readonly PantallaLista[] {
  const [pantallas, fijarPantallas] = useState(PRIMERA);
  useEffect(() => {
    todas.then(
      ({ PANTALLAS }) => fijarPantallas(PANTALLAS),
      // Al dibujar, para que la ventana ofrezca recargarse.
      error =>
        fijarPantallas(() => {
          throw error;
        }),
    );
  }, []);
  return pantallas;
}

export function Aplicacion() {
  const prueba = useArranque();
  useAspecto();
  const pantalla = useEstado(e => e.pantalla);
  const abierta = useEstado(e => e.obra.abierta);
  const obraId = useEstado(e => e.obra.obraId);
  const iaAbierto = useEstado(e => hayAsistente(e) && e.iaAbierto);

  const pantallas = usePantallas();
  const entrada = FICHAS_PANTALLA.find(({ id }) => id === pantalla) ?? FICHAS_PANTALLA[0]!;
  const { id, grupo, sinObra } = entrada;
  const enError = prueba && pantalla === PANTALLA_ERROR;
  const necesitaObra = GRUPOS_CON_OBRA.has(grupo) && !sinObra && id !== "inicio";
  useRutaInternacional(entrada, abierta);
  useComprobacionObra(necesitaObra && !abierta);

  // Ni lo escrito ni un fallo pasan de una pantalla, o de una obra, a otra.
  const clave = `${pantalla}${obraId ?? ""}`;
  const caja = useFocoPantalla(clave, iaAbierto);
  const Pantalla: ComponentType | undefined = enError
    ? PantallaQueFalla
    : necesitaObra && !abierta
      ? SinObraAbierta
      : pantallas.find(lista => lista.id === id)?.componente;

  return (
    <div className="marco" data-grupo-activo={grupo}>
      <NavegacionLateral ficha={entrada} abierta={abierta} />
      <main className="trabajo" id="trabajo" data-pantalla={pantalla}>
        <BarraContexto ficha={entrada} />
        <SinProteccion />
        <div ref={caja} className="pantalla" tabIndex={-1}>
          <LimitePantalla key={clave} pantalla={pantalla} volver={() => alInicio(abierta)}>
            <LugarPantalla pantalla={pantalla} />
            {Pantalla && <Pantalla />}
          </LimitePantalla>
        </div>
        <ListaAvisos />
      </main>
      {iaAbierto && <LateralIa modulo={entrada.ia} />}
      <BarraEstado />
      <VeloDialogo />
    </div>
  );
}
