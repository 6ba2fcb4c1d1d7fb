// Si hay alguien delante de la ventana: lo que llega de otra persona mientras no lo hay espera a que vuelva.

const AUSENTE_MS = 30_000;
let ultimoGesto = Date.now();
let alVolver: (() => void)[] = [];

export function anotarGesto(): void {
  ultimoGesto = Date.now();
  if (alVolver.length === 0) return;
  const pendientes = alVolver;
  alVolver = [];
  for (const hacer of pendientes) hacer();
}

export function cuandoHayaAlguien(hacer: () => void): void {
  if (Date.now() - ultimoGesto < AUSENTE_MS) hacer();
  else alVolver.push(hacer);
}

export function vigilarPresencia(): () => void {
  const gestos = ["pointermove", "pointerdown", "keydown", "wheel"] as const;
  for (const gesto of gestos) window.addEventListener(gesto, anotarGesto, { capture: true, passive: true });
  return () => {
    for (const gesto of gestos) window.removeEventListener(gesto, anotarGesto, { capture: true });
  };
}
