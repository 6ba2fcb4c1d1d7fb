/** Repite algo mientras la pantalla se llena: sus datos pueden tardar, y cada tabla toma su alto después. */
export function alAcomodarse(marco: Element, hacer: () => void): () => void {
  const alto = new ResizeObserver(hacer);
  const medir = () => {
    for (const parte of marco.children) alto.observe(parte);
  };
  const partes = new MutationObserver(medir);
  partes.observe(marco, { childList: true });
  medir();
  return () => {
    alto.disconnect();
    partes.disconnect();
  };
}
