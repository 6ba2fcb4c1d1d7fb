// Deshacer y rehacer cambian lo que la pantalla aún muestra como estaba: hasta que llega la vista, quien
// guarda una fila debe comprobar que sigue en la obra, y quien retiene lo escrito debe soltarlo.

import { crearSenal } from "./senal";

const movimientos = crearSenal(0);

export const anotarMovimiento = (): void => movimientos.fijar(movimientos.leer() + 1);

export const movimientosHistorial = (): number => movimientos.leer();

/** Redibuja el componente cada vez que se deshace o se rehace. */
export const useMovimientosHistorial = (): number => movimientos.useValor(n => n);
