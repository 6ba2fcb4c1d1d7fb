// Los cuadros de diálogo: abrir o guardar un archivo, elegir una carpeta y hacer una pregunta.
import { existsSync } from "node:fs";
import type { Dialogos, VentanaNativa } from "./contrato";
import { cuadrosDelSistema, type PedidoArchivo } from "./cuadros-sistema";
import { conExtension, confirmarReemplazo, explorar } from "./explorador";
import type { PaginaNavegador } from "./pagina";
import type { VentanaNavegador } from "./ventana-nativa";

/** Un velo modal sin contenido mientras el cuadro es del sistema. */
async function conVelo<T>(pagina: PaginaNavegador, titulo: string, mostrar: () => Promise<T>): Promise<T> {
  void pagina.preguntar({ titulo, mensaje: "", botones: [], porDefecto: 0, alCerrar: 0 });
  try {
    return await mostrar();
  } finally {
    pagina.quitarCuadro();
  }
}

/** Cuadros sobre las ventanas abiertas; los de una misma ventana se muestran de uno en uno. */
export function crearDialogos(ventanas: () => readonly VentanaNavegador[], documentos: string): Dialogos {
  const turnos = new WeakMap<VentanaNavegador, Promise<unknown>>();

  /** Sobre la ventana pedida si sigue viva; si no, sobre la primera que haya. */
  const sobre = async <T>(
    pedida: VentanaNativa | null,
    mostrar: (ventana: VentanaNavegador) => Promise<T>,
    sinVentana: T,
  ): Promise<T> => {
    const ventana = ventanas().find(abierta => abierta === pedida) ?? ventanas()[0];
    if (!ventana) return sinVentana;
    const turno = (turnos.get(ventana) ?? Promise.resolve()).then(() => {
      if (ventana.destruida) return sinVentana;
      ventana.mostrar();
      ventana.enfocar();
      return mostrar(ventana);
    });
    const cerrado = turno.catch(() => {});
    turnos.set(ventana, cerrado);
    return turno;
  };

  const elegir = (pedida: VentanaNativa | null, pedido: PedidoArchivo) => {
    const cuadros = cuadrosDelSistema();
    return sobre<string | null>(
      pedida,
      async ({ pagina }) => {
        // Una institución puede vedar PowerShell en sus equipos: queda elegir dentro de la ventana.
        const ruta = cuadros
          ? await conVelo(pagina, pedido.titulo, () => cuadros.elegir(pedido)).catch(() => undefined)
          : undefined;
        if (ruta === undefined) return explorar(pagina, pedido);
        if (!ruta || pedido.clase !== "guardar") return ruta;
        const completa = conExtension(ruta, pedido.filtros);
        // El cuadro preguntó por el nombre como se escribió.
        const libre = completa === ruta || !existsSync(completa);
        return libre || (await confirmarReemplazo(pagina, pedido.titulo, completa)) ? completa : null;
      },
      null,
    );
  };

  return {
    abrirArchivo: (ventana, { titulo, carpeta = documentos, filtros = [] }) =>
      elegir(ventana, { clase: "abrir", titulo, inicio: carpeta, filtros }),
    guardarArchivo: (ventana, { titulo, propuesta, filtros = [] }) =>
      elegir(ventana, { clase: "guardar", titulo, inicio: propuesta, filtros }),
    elegirCarpeta: (ventana, { titulo, carpeta = documentos }) =>
      elegir(ventana, { clase: "carpeta", titulo, inicio: carpeta, filtros: [] }),
    preguntar: (
      pedida,
      { titulo, mensaje, detalle, botones, porDefecto = 0, alCerrar = botones.length - 1 },
    ) =>
      sobre(
        pedida,
        async ({ pagina }) =>
          (await pagina.preguntar({ titulo, mensaje, detalle, botones, porDefecto, alCerrar })).boton,
        alCerrar,
      ),
  };
}
