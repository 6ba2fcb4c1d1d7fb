// Lo que el asistente sugiere para los grupos del plano. El usuario acepta cada sugerencia.

import { FACTORES_PLANO, type SugerenciaPlano } from "@marevia/shared/metrados/planos-ia";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { BotonIa } from "../../../kit/BotonIa";
import { Aviso } from "./Aviso";
import { type Grupos, type Partidas, yaAsignada } from "./asignaciones";
import { ROTULO_MEDIDA } from "./TablaGrupos";
import type { usePlano } from "./usePlano";

/**
 * The hook's whole state is passed down, because each suggestion needs its rows, its busy mark and
 * its accept and discard actions.
 */
interface PropsAsistida {
  estado: ReturnType<typeof usePlano>;
  grupos: Grupos;
  partidas: Partidas;
}

/**
 * An empty list yields false, which React does not draw, so callers need not check the length
 * first.
 */
const Lista = ({ titulo, lineas }: { titulo: string; lineas: readonly string[] }) =>
  lineas.length > 0 && (
    <details className="desplegable">
      <summary>
        {titulo} ({lineas.length})
      </summary>
      <ul>
        {lineas.map((linea, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: dos propuestas pueden descartarse por lo mismo.
          <li key={i}>{linea}</li>
        ))}
      </ul>
    </details>
  );

/**
 * Draws the request button and, once there is a response, its quota, suggestions, discarded
 * proposals and notices. It keeps no state: asking, accepting and discarding all go through the
 * hook, and the list shrinks or grows with what the hook returns.
 */
export function AsignacionAsistida({ estado, grupos, partidas }: PropsAsistida) {
  const { sugerencias: respuesta, ocupado, sugerir } = estado;
  // The text doubles as the condition. Undefined means there is nothing to block; otherwise the
  // same sentence disables the button, replaces its tooltip and appears as a notice.
  const sinPartidas = partidas.size === 0 ? "Cree primero las partidas del presupuesto." : undefined;
  // A response may name a group that is not in the map; its key is shown then, so the line never
  // loses its subject.
  const tituloDe = (clave: string) => grupos.get(clave)?.titulo ?? clave;
  // Suggestions are keyed by group and partida together, since one group may be proposed for two
  // partidas, such as a wall and its plaster. The group key alone would repeat.
  return (
    <Bloque
      titulo="Asignación asistida"
      extra={
        <BotonIa
          disabled={ocupado !== null || sinPartidas !== undefined}
          title={sinPartidas ?? "Consume una consulta; primero se pide su confirmación"}
          onClick={sugerir}
        >
          Sugerir con IA
        </BotonIa>
      }
    >
      <p>
        Revise las correspondencias y sus motivos. Las cantidades las obtiene el lector del plano. Sus
        asignaciones manuales se conservan.
      </p>
      {sinPartidas && <Aviso>{sinPartidas}</Aviso>}
      {respuesta && (
        <>
          {respuesta.cuota && (
            <p>
              Consultas restantes: {respuesta.cuota.restantes} de {respuesta.cuota.limite}.
            </p>
          )}
          {respuesta.sugerencias.map(sugerencia => (
            <Sugerencia
              key={`${sugerencia.clave}|${sugerencia.par}`}
              sugerencia={sugerencia}
              titulo={`${tituloDe(sugerencia.clave)} → ${sugerencia.par} · ${partidas.get(sugerencia.par)?.desc ?? ""}`}
              estado={estado}
            />
          ))}
          {respuesta.sugerencias.length === 0 && (
            <p>No quedan sugerencias por aceptar. Revise las asignaciones en la tabla antes de importar.</p>
          )}
          <Lista
            titulo="Sugerencias descartadas por validación"
            lineas={respuesta.descartadas.map(
              ({ clave, par, motivo }) => `${tituloDe(clave)} · ${par}: ${motivo}`,
            )}
          />
          <Lista titulo="Grupos pendientes y datos por completar" lineas={respuesta.avisos} />
        </>
      )}
    </Bloque>
  );
}

/**
 * The title arrives already composed because only the parent has the maps of groups and partidas.
 */
interface PropsSugerencia {
  sugerencia: SugerenciaPlano;
  titulo: string;
  estado: PropsAsistida["estado"];
}

function Sugerencia({ sugerencia, titulo, estado }: PropsSugerencia) {
  const { medida, motivo, fuente_factores, faltantes } = sugerencia;
  // Follows the order of FACTORES_PLANO and skips only undefined, so a factor of 0 would still be
  // listed. With one factor present the line reads as the measure, a dot and that factor.
  const factores = FACTORES_PLANO.flatMap(([factor, nombre]) =>
    sugerencia[factor] === undefined ? [] : [`${nombre}: ${sugerencia[factor]}`],
  );
  // Whatever operation is under way blocks both buttons, so a suggestion cannot be accepted or
  // discarded in the middle of it.
  const ocupada = estado.ocupado !== null;
  // When the row already has this assignment, the accept button gives way to a text asking to
  // compare, so its values are not replaced from here. Discarding remains possible in both cases.
  return (
    <div className="plano-sugerencia">
      <b>
        <span className="insignia">Sugerido por IA</span> {titulo}
      </b>
      <span>{motivo}</span>
      <span>{[ROTULO_MEDIDA[medida], ...factores].join(" · ")}</span>
      {Object.entries(fuente_factores).map(([factor, cita]) => (
        <small key={factor}>Fuente: «{cita}»</small>
      ))}
      {faltantes.map(faltante => (
        <Aviso key={faltante}>{faltante}</Aviso>
      ))}
      <div>
        {yaAsignada(estado.filas, sugerencia) ? (
          "Ya tiene esta asignación: compare esta propuesta con sus valores en la tabla y conserve o edite lo necesario."
        ) : (
          <Boton chico disabled={ocupada} onClick={() => estado.aceptar(sugerencia)}>
            Aceptar y revisar en tabla
          </Boton>
        )}{" "}
        <Boton chico variante="fantasma" disabled={ocupada} onClick={() => estado.descartar(sugerencia)}>
          Descartar
        </Boton>
      </div>
    </div>
  );
}
