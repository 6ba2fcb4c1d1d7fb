// La tabla de comprobaciones de la Revisión: resultado, criterio, si bloquea el cierre y dónde se corrige.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { useState } from "react";
import { TextoOk } from "../../../kit/Insignia";
import { leerEstado } from "../../../nucleo/estado";
import { formatoNumero } from "../../../nucleo/formato";
import { irA } from "../../../nucleo/lugares";
import { tituloDeHoja } from "../../../textos/hojas";
import { resultadoEnsayo } from "../../../textos/regimen";
import { type Comprobacion, conSuFila, dondeSeCorrige } from "./datos";

const TITULOS = ["Comprobación", "Resultado", "Criterio", "Bloquea cierre", "Estado", "Pantalla"];
const NUMERICAS = new Set(["Resultado", "Criterio"]);

/** Una cifra o un código no se parten; una frase, en tres líneas. */
const Dato = ({ dato, clase = "" }: { dato: string; clase?: string }) =>
  dato.includes(" ") ? (
    <td className={`num rev-frase${clase}`} style={{ minWidth: `${dato.length / 3 + 4}ch` }}>
      {dato}
    </td>
  ) : (
    <td className={`num${clase}`}>{dato}</td>
  );

/** Un código de la frase tampoco se parte en sus guiones. */
const conCodigos = (frase: string) =>
  frase.split(/(\S+-\S+)/).map((trozo, i) =>
    i % 2 === 1 ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: los trozos de una frase no cambian de lugar.
      <span key={i} className="rev-codigo">
        {trozo}
      </span>
    ) : (
      trozo
    ),
  );

const LARGA = 320;

/** De una muy larga se lee el hallazgo, que es su primera oración; el resto, al pedirlo. */
function Frase({ frase }: { frase: string }) {
  const [entera, verEntera] = useState(false);
  const fin = frase.length > LARGA ? frase.search(/(?<=\.) (?=\p{Lu})/u) : -1;
  if (fin < 0) return conCodigos(frase);
  return (
    <>
      {conCodigos(entera ? frase : frase.slice(0, fin))}{" "}
      <button
        type="button"
        className="enlace"
        aria-expanded={entera}
        onClick={evento => {
          evento.stopPropagation();
          verEntera(!entera);
        }}
      >
        {entera ? "Menos" : "Más"}
      </button>
    </>
  );
}

function Fila({ check }: { check: Comprobacion }) {
  const { comprobacion, bloquea, estado } = check;
  const lugar = dondeSeCorrige(check);
  const { resultado, criterio, nota } = resultadoEnsayo(check, formatoNumero);
  const titulo = lugar ? tituloDeHoja(lugar.nombre) : "";
  const ir = lugar ? () => irA(conSuFila(lugar, check, leerEstado().listas?.partidas)) : undefined;
  return (
    <tr className={ir && "rev-fila"} title={ir && `Ir a ${titulo}`} onClick={ir}>
      <td>
        <Frase frase={conImpuesto(comprobacion)} />
        {nota && <p className="rev-nota">{nota}</p>}
      </td>
      <Dato
        dato={resultado}
        clase={/\p{L}/u.test(resultado) && comprobacion.includes(resultado) ? " rev-dicho" : ""}
      />
      {/* En cuál se lee en su columna. */}
      <Dato dato={criterio.replace(` en ${check.hoja}`, "")} />
      <td>{bloquea}</td>
      <td>
        <TextoOk texto={estado} />
      </td>
      <td>
        {ir && (
          <button type="button" className="enlace">
            {titulo}
          </button>
        )}
      </td>
    </tr>
  );
}

interface PropsTabla {
  grupos: readonly { titulo?: string; checks: readonly Comprobacion[] }[];
}

export const TablaComprobaciones = ({ grupos }: PropsTabla) => (
  <div className="desborde rev-comprobaciones">
    <table className="tabla rev-tabla">
      <thead>
        <tr>
          {TITULOS.map(titulo => (
            <th key={titulo} className={NUMERICAS.has(titulo) ? "num" : undefined}>
              {titulo}
            </th>
          ))}
        </tr>
      </thead>
      {grupos.map(({ titulo, checks }) => (
        <tbody key={titulo ?? ""}>
          {titulo && (
            <tr className="rev-grupo">
              <th colSpan={TITULOS.length} scope="colgroup">
                {titulo}
              </th>
            </tr>
          )}
          {checks.map((check, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: dos comprobaciones pueden leerse igual.
            <Fila key={i} check={check} />
          ))}
        </tbody>
      ))}
    </table>
  </div>
);
