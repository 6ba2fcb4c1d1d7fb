import { CabeceraPantalla } from "../kit/CabeceraPantalla";
import { AreaTabla } from "./AreaTabla";

interface PropsEspera {
  titulo: string;
  error: string | null;
  recargar: () => void;
}

/** La pantalla mientras llegan sus datos; si no llegan, dice por qué. */
export const EsperaVista = ({ titulo, error, recargar }: PropsEspera) => (
  <>
    <CabeceraPantalla titulo={titulo} />
    {error && (
      <AreaTabla error={error} recargar={recargar}>
        {null}
      </AreaTabla>
    )}
  </>
);
