// Las advertencias sobre los datos de una pantalla, con su icono de alerta, entre sus notas de ayuda.
import { Icono } from "./Icono";
import { NotaAyuda } from "./NotaAyuda";

/** Lo que conviene revisar en los datos de la pantalla; se oculta con su ayuda. */
export const NotasAviso = ({ avisos }: { avisos: readonly string[] }) =>
  avisos.map(aviso => (
    <NotaAyuda key={aviso}>
      <span className="nota-aviso">
        <Icono n="alerta" t={13} />
      </span>{" "}
      {aviso}
    </NotaAyuda>
  ));
