// El campo para elegir una partida del contrato en la gestión, y el aviso si la actividad excede su metrado.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { type InputHTMLAttributes, useMemo } from "react";
import { CampoCodigo } from "../../tabla/CampoCodigo";
import { avisoAlcance, usePartidasContrato } from "./actividad-nueva";
import { escritoFuera, type ValoresRegistro } from "./campos";
import type { MetaPartida } from "./metas";

interface PropsCampoPartida extends Omit<InputHTMLAttributes<HTMLInputElement>, "value" | "onChange"> {
  id: string;
  valor: unknown;
  /** Con las del contrato: la elegida trae su nombre, su cantidad y su unidad. */
  alCambiar: (codigo: string, partidas: readonly MetaPartida[]) => void;
}

/** Una partida del contrato, que se busca por su código o su nombre. */
export function CampoPartida({ valor, alCambiar, ...resto }: PropsCampoPartida) {
  const partidas = usePartidasContrato();
  const [codigos, nombres] = useMemo(
    () => [partidas.map(({ cod }) => cod), partidas.map(({ desc }) => desc)],
    [partidas],
  );
  return (
    <div className="ges-partida">
      <CampoCodigo
        {...resto}
        valor={escritoFuera(valor) || String(valor ?? "")}
        codigos={codigos}
        nombres={nombres}
        alCambiar={codigo => alCambiar(codigo, partidas)}
      />
    </div>
  );
}

/** Al pie del formulario: junto a su campo correría los de debajo. */
export function AvisoAlcance({ g, actividad }: { g: DocumentoGestion; actividad: ValoresRegistro }) {
  const aviso = avisoAlcance(g, usePartidasContrato(), actividad);
  return aviso && <p className="crono-aviso">{aviso}</p>;
}
