// Otra persona borró o movió aquello en que se escribía: lo que se siga tecleando no cae en otra parte, y se dice.

import { mostrarAviso } from "./avisos";

/** Quien copia cifras de un papel no mira la pantalla entre una y la siguiente. */
const DE_CORRIDO_MS = 2000;

type Tecla = Pick<KeyboardEvent, "key" | "timeStamp" | "ctrlKey" | "metaKey">;

export const escribe = ({ key, ctrlKey, metaKey }: Tecla): boolean =>
  key.length === 1 && !ctrlKey && !metaKey;

export class SinLugar {
  #ultimaLetra = Number.NEGATIVE_INFINITY;

  anotar(tecla: Tecla): void {
    if (escribe(tecla)) this.#ultimaLetra = tecla.timeStamp;
  }

  /** Con una flecha o Tab se vuelve a la hoja, salvo que sea la que sigue a cada cifra. */
  vuelve({ key, timeStamp }: Tecla): boolean {
    return /^(Arrow.*|Tab)$/.test(key) && timeStamp > this.#ultimaLetra + DE_CORRIDO_MS;
  }
}

export const avisarSinLugar = (): void =>
  void mostrarAviso(
    "aviso",
    "Lo que tenía elegido ya no está aquí: se borró o pasó a otra parte, quizá por otra persona.",
    "Lo que tecleó después no se guardó. Con una flecha o Tab vuelve a la hoja.",
  );
