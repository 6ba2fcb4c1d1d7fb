// Anular un parte de campo, con el avance que tiene en ese momento.
import { useVista } from "../../nucleo/vistas";
import { FormularioRegistro, type PropsFormulario } from "./FormularioRegistro";
import { pedidoAnular } from "./partes";

/** El avance del parte puede cambiar con el formulario abierto: se confirma el que hay ahora. */
export function FormularioAnular(props: PropsFormulario) {
  const id = String(props.pedido.datos.id);
  const { datos } = useVista("gestion_avances");
  const pedido = datos ? pedidoAnular({ id }, datos.vinculos[id]) : props.pedido;
  return <FormularioRegistro {...props} pedido={pedido} />;
}
