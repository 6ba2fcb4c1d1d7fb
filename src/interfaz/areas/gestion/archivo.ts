// El aviso de que un archivo se exportó, con «Mostrar en carpeta».
import { mostrarAviso } from "../../nucleo/avisos";
import { invocarConAviso } from "../../nucleo/peticiones";

const PARA_ABRIRLO_MS = 12_000;

/** Dice dónde quedó un archivo y lleva hasta él. */
export const avisarArchivo = (texto: string, ruta: string): void =>
  void mostrarAviso("ok", texto, texto.includes(ruta) ? undefined : ruta, {
    duracion: PARA_ABRIRLO_MS,
    accion: {
      rotulo: "Mostrar en carpeta",
      hacer: () => invocarConAviso("app:mostrarArchivo", { ruta }),
    },
  });
