import { Worker } from "node:worker_threads";
import type { CodecImagen, Tamano } from "./contrato";

type Pedido =
  | { orden: "tamano"; bytes: Uint8Array }
  | { orden: "bitmap"; bytes: Uint8Array; ancho: number; alto: number }
  | { orden: "jpeg" | "png"; bytes: Uint8Array; ancho: number; alto: number; calidad?: number };

/**
 * Corre en un hilo propio: una foto de 12 megapíxeles ocupa casi un segundo y pararía todas las
 * ventanas. Se envía como texto, así que no puede usar nada de fuera.
 */
function obrero(): void {
  const { parentPort, workerData } = process.getBuiltinModule("node:worker_threads");
  const { createRequire } = process.getBuiltinModule("node:module");
  const foton: typeof import("@silvia-odwyer/photon-node") = createRequire(workerData)(
    "@silvia-odwyer/photon-node",
  );
  const LANCZOS3 = 5;

  const cambiarAzulYRojo = (pixeles: Uint8Array) => {
    for (let i = 0; i < pixeles.length; i += 4) {
      const primero = pixeles[i]!;
      pixeles[i] = pixeles[i + 2]!;
      pixeles[i + 2] = primero;
    }
    return pixeles;
  };

  const atender = (pedido: Pedido): Tamano | Uint8Array => {
    if (pedido.orden === "jpeg" || pedido.orden === "png") {
      const imagen = new foton.PhotonImage(cambiarAzulYRojo(pedido.bytes), pedido.ancho, pedido.alto);
      const salida = pedido.orden === "png" ? imagen.get_bytes() : imagen.get_bytes_jpeg(pedido.calidad!);
      imagen.free();
      return salida;
    }
    const imagen = foton.PhotonImage.new_from_byteslice(pedido.bytes);
    const tamano = { ancho: imagen.get_width(), alto: imagen.get_height() };
    if (pedido.orden === "tamano") {
      imagen.free();
      return tamano;
    }
    const igual = tamano.ancho === pedido.ancho && tamano.alto === pedido.alto;
    const escalada = igual ? imagen : foton.resize(imagen, pedido.ancho, pedido.alto, LANCZOS3);
    if (!igual) imagen.free();
    const pixeles = cambiarAzulYRojo(escalada.get_raw_pixels());
    escalada.free();
    return pixeles;
  };

  parentPort!.on("message", (pedido: Pedido) => parentPort!.postMessage(atender(pedido)));
}

const REPOSO_MS = 30_000;

let hilo: Worker | null = null;
let reposo: NodeJS.Timeout | undefined;
let turno: Promise<unknown> = Promise.resolve();

function soltarHilo(): void {
  void hilo?.terminate();
  hilo = null;
}

function encargar<T>(pedido: Pedido): Promise<T> {
  clearTimeout(reposo);
  const actual = (hilo ??= new Worker(`(${obrero})()`, { eval: true, workerData: import.meta.url }));
  actual.ref();
  return new Promise<T>((resolver, rechazar) => {
    const alResponder = (datos: T) => {
      actual.off("error", alFallar);
      actual.unref();
      reposo = setTimeout(soltarHilo, REPOSO_MS).unref();
      resolver(datos);
    };
    // Un archivo dañado tumba el hilo, y con él la memoria que dejó a medias.
    const alFallar = (error: unknown) => {
      hilo = null;
      rechazar(new Error("No se pudo leer la imagen.", { cause: error }));
    };
    actual.once("message", alResponder);
    actual.once("error", alFallar);
    actual.postMessage(pedido);
  });
}

/** Los pedidos pasan de uno en uno. */
function pedir<T>(pedido: Pedido): Promise<T> {
  const respuesta = turno.then(() => encargar<T>(pedido));
  turno = respuesta.catch(() => {});
  return respuesta;
}

export const codecImagen: CodecImagen = {
  tamano: bytes => pedir<Tamano>({ orden: "tamano", bytes }).catch(() => null),
  bitmap: (bytes, ancho, alto) => pedir({ orden: "bitmap", bytes, ancho, alto }),
  jpeg: (bytes, ancho, alto, calidad) => pedir({ orden: "jpeg", bytes, ancho, alto, calidad }),
  png: (bytes, ancho, alto) => pedir({ orden: "png", bytes, ancho, alto }),
};
