// Volver a abrir un formulario de Metrados con lo escrito cuando la obra no lo acepta.
import {
  type CampoDialogo,
  type ErroresDialogo,
  pedirDatos,
  type ValoresDialogo,
} from "../../../kit/dialogos";

/** Pregunta otra vez, con lo escrito, mientras no se acepte; null si se canceló. */
export async function insistir<E, R>(
  preguntar: (escrito: E | null) => Promise<E | null>,
  enviar: (escrito: E) => Promise<R | null>,
): Promise<R | null> {
  let escrito: E | null = null;
  for (;;) {
    escrito = await preguntar(escrito);
    if (escrito === null) return null;
    const respuesta = await enviar(escrito);
    if (respuesta !== null) return respuesta;
  }
}

interface Formulario {
  titulo: string;
  campos: readonly CampoDialogo[];
  boton: string;
  nota?: string;
  dosColumnas?: boolean;
  validar?: (valores: ValoresDialogo) => ErroresDialogo;
}

/** Un formulario que no pierde lo escrito si la obra no lo acepta. */
export const pedirYEnviar = <R>(
  { titulo, campos, boton, nota, dosColumnas, validar }: Formulario,
  enviar: (valores: ValoresDialogo) => Promise<R | null>,
): Promise<R | null> =>
  insistir<ValoresDialogo, R>(escritos => {
    const conLoEscrito = campos.map(campo => ({ ...campo, valor: escritos?.[campo.clave] ?? campo.valor }));
    return pedirDatos(titulo, conLoEscrito, boton, nota, dosColumnas, validar);
  }, enviar);
