// Lo que otra persona puso donde se estaba escribiendo se reemplaza a sabiendas.

const LARGO = 80;

/** `suyo`: lo que había puesto, como se lee en pantalla. */
export function textoReemplazo(suyo: string, donde: string): [texto: string, detalle: string] {
  const breve = suyo.length > LARGO ? `${suyo.slice(0, LARGO).trimEnd()}…` : suyo;
  const hizo = breve ? `puso «${breve}» en` : "vació";
  return [
    `Mientras usted escribía, otra persona ${hizo} ${donde}.`,
    "Quedó lo que usted escribió. Con Ctrl+Z, fuera del campo, vuelve lo otro.",
  ];
}

export const textoVuelta = (cual: string): [texto: string, detalle: string] => [
  `Mientras usted escribía, otra persona borró «${cual}».`,
  "Volvió con lo que usted guardó. Con Ctrl+Z se borra.",
];

export const textoBorrado = (cual: string): [texto: string, detalle: string] => [
  `Antes de que usted la eliminara, otra persona cambió «${cual}».`,
  "Se eliminó con ese cambio, y ella lo leerá. Con Ctrl+Z vuelve.",
];
