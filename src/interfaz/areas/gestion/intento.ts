// Si la respuesta de una operación se pierde, pudo haberse hecho: repetirla lleva el mismo id, y no se hace dos veces.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { type DocumentoGestion, deId } from "@marevia/shared/gestion/modelo";
import type { Entrada } from "@marevia/shared/gestion/modelo-lectores";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { igualJson } from "../../nucleo/pendientes";

interface Pedida {
  accion: string;
  tabla?: TablaG | undefined;
  datos: Entrada;
}
type Operacion = Pedida & { id: string };

/** Los que no respondieron, del primero al último. */
let intentos: { contenido: string; operacion: Operacion }[] = [];
let enFormulario = false;

export const hayIntentos = (): boolean => intentos.length > 0;

/** Lo que crea un registro que después no se edita. */
const FIJOS: Readonly<Record<string, "movimientos" | "reservas">> = {
  movimiento: "movimientos",
  reservar: "reservas",
};
const MSG_YA_REGISTRADO =
  "Lo que envió antes sí quedó registrado, como estaba. Cierre este formulario y revíselo en la lista.";

const MSG_CAMBIO_OTRO =
  "Otra persona cambió lo mismo mientras no había conexión. Lo que usted escribió sigue aquí: vea lo que dice ahora y, si es lo correcto, guarde otra vez.";

/**
 * La misma mientras se repita lo mismo. Si un intento ya creó su registro, lo que se corrigió después en el formulario
 * es de ese y no de otro más.
 */
export function intentar(pedida: Pedida, g: DocumentoGestion): Operacion {
  const contenido = JSON.stringify(pedida);
  const ultimo = intentos.at(-1);
  const fijos = FIJOS[pedida.accion];
  const lista = fijos ?? (pedida.accion === "guardar" && pedida.tabla);
  const registros: readonly { readonly id: string }[] = enFormulario && lista ? g[lista] : [];
  const creado = registros.find(({ id }) => intentos.some(({ operacion }) => operacion.id === id));
  const esSuyo = !creado || [ultimo?.operacion.id, ultimo?.operacion.datos.id].includes(creado.id);
  if (ultimo?.contenido === contenido && esSuyo) return ultimo.operacion;
  if (creado && fijos) throw new ErrorUsuario(MSG_YA_REGISTRADO);
  const datos = creado && !pedida.datos.id ? { ...pedida.datos, id: creado.id } : pedida.datos;
  const operacion = { ...pedida, datos, id: crypto.randomUUID() };
  intentos.push({ contenido, operacion });
  return operacion;
}

/** Quien guarda otra vez tras un corte no vio todavía lo que otro puso entre tanto en lo mismo. */
export function exigirSinCambios(
  { accion, tabla, datos }: Pedida,
  antes: DocumentoGestion,
  ahora: DocumentoGestion,
): void {
  if (accion !== "guardar" || !tabla || antes === ahora) return;
  const [previo, actual] = [antes, ahora].map(g =>
    deId<Entrada & { readonly id: string }>(g[tabla], String(datos.id)),
  );
  const propios = [datos, ...intentos.map(({ operacion }) => operacion.datos)];
  const deOtro = (campo: string) =>
    [previo!, ...propios].every(suyo => !igualJson(suyo[campo], actual![campo]));
  if (previo && actual && Object.keys(datos).some(deOtro)) throw new ErrorUsuario(MSG_CAMBIO_OTRO);
}

/** Ya respondió, o se empieza otra: lo mismo pedido de nuevo es otra operación. */
export function terminarIntento(abreFormulario = false): void {
  intentos = [];
  enFormulario = abreFormulario;
}
