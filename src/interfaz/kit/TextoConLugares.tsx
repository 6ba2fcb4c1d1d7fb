// Convierte en enlaces los nombres de pantallas que trae un texto.
import { useEstado } from "../nucleo/estado";
import { irA, trozosConLugar } from "../nucleo/lugares";

/** Una frase del sistema cuyas pantallas se abren al pulsar su nombre. */
export function TextoConLugares({ texto }: { texto: string }) {
  const conObra = useEstado(e => e.obra.abierta);
  const actual = useEstado(e => e.pantalla);
  return trozosConLugar(texto).map((trozo, i) => {
    if (typeof trozo === "string") return trozo;
    if (!conObra || trozo.pantalla === actual) return trozo.nombre;
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: los trozos de una frase no cambian de lugar.
      <button key={i} type="button" className="enlace" onClick={() => irA(trozo)}>
        {trozo.nombre}
      </button>
    );
  });
}
