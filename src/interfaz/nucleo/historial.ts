// Deshacer y rehacer quitan y devuelven filas que la pantalla aún muestra como estaban: hasta que llega
// la vista, quien guarda una debe comprobar que sigue en la obra.

let movimientos = 0;

export const anotarMovimiento = (): void => {
  movimientos++;
};

export const movimientosHistorial = (): number => movimientos;
