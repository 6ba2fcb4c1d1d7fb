// Lo que se ve mientras una pantalla carga sus datos, o el error si no llegan.
import { CabeceraPantalla } from "../kit/CabeceraPantalla";
import { AreaTabla } from "./AreaTabla";

interface PropsEspera {
  titulo: string;
  error: string | null;
  recargar: () => void;
  /** La pantalla lleva la barra de períodos. */
  regla?: boolean;
}

/** La pantalla mientras llegan sus datos; si no llegan, dice por qué. */
export const EsperaVista = ({ titulo, error, recargar, regla }: PropsEspera) => (
  <>
    {/* El lugar del resumen que llegará: el título no se mueve. */}
    <CabeceraPantalla titulo={titulo} sub={<br />} regla={regla} />
    {error && (
      <AreaTabla error={error} recargar={recargar}>
        {null}
      </AreaTabla>
    )}
  </>
);
