// La miniatura de una foto de la galería, o la imagen a su tamaño.
import { useEffect, useState } from "react";
import { invocar } from "../../nucleo/puente";
import { type Foto, tituloDe } from "./datos";

/** La imagen de una foto, pequeña o a su tamaño. */
export function Miniatura({ foto, grande = false }: { foto: Foto; grande?: boolean }) {
  const { id, hash_jpeg: huella } = foto;
  const [imagen, fijarImagen] = useState<{ huella: string | null; uri: string | null }>();

  useEffect(() => {
    let vigente = true;
    const mostrar = (uri: string | null) => vigente && fijarImagen({ huella, uri });
    invocar("galeria:miniatura", { id, grande }).then(mostrar, () => mostrar(null));
    return () => {
      vigente = false;
    };
  }, [id, huella, grande]);

  const actual = imagen?.huella === huella ? imagen : null;
  if (actual?.uri)
    return (
      <img draggable={false} className="gal-imagen" src={actual.uri} alt={tituloDe(foto)} loading="lazy" />
    );
  return <span className="gal-imagen">{actual ? "Imagen no disponible" : "Cargando imagen…"}</span>;
}
