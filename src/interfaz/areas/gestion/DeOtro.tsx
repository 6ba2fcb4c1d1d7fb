// El aviso de que otra persona cambió un campo mientras el formulario de gestión seguía abierto.
import { fechaCorta } from "../../nucleo/formato";

interface PropsDeOtro {
  valor: unknown;
  tipo: string;
  /** El texto de cada opción, si se elige entre varias. */
  rotulo?: (valor: string) => string | undefined;
  /** Aquí no se escribió nada en él. */
  intacto?: boolean;
}

/** Lo que otra persona escribió en un campo mientras el formulario seguía abierto; nada si nadie lo hizo. */
export function DeOtro({ valor, tipo, rotulo, intacto }: PropsDeOtro) {
  if (valor === undefined) return null;
  const suyo = tipo === "date" ? fechaCorta(valor) : String(valor ?? "");
  return (
    <p className="campo-ayuda">
      <span className="est-rev">
        Ahora dice «{rotulo?.(suyo) ?? (suyo || "vacío")}».{" "}
        {intacto ? "Así queda si usted no lo cambia." : "Si guarda, queda lo que usted escribió."}
      </span>
    </p>
  );
}
