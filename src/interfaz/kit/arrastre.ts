// Si lo que se arrastra y se suelta son archivos de fuera del programa, como fotos.
import type { DragEvent } from "react";

/** Archivos de fuera. De una imagen de la propia página, el navegador ofrece también una copia: trae su HTML. */
export const traeArchivos = ({ dataTransfer: { types } }: Pick<DragEvent, "dataTransfer">): boolean =>
  types.includes("Files") && !types.includes("text/html");
