// Los conflictos de una obra compartida: lo que se perdió cuando dos personas cambiaron lo mismo, y recuperarlo.
import type { ConflictoVisible } from "@marevia/shared/programa/nube";
import { Fragment, useEffect, useState } from "react";
import { Boton } from "../../kit/Boton";
import { useEstado } from "../../nucleo/estado";
import { fechaHora, textoConteo } from "../../nucleo/formato";
import { invocarConAviso } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import { Seccion } from "./piezas";
import "./nube.css";

type Campos = ConflictoVisible["campos"];

/** El dato, cómo quedó y lo que se perdió. */
const celdasDe = ({ campo, quedo, perdio }: Campos[number]) => (
  <>
    <td className="tenue">{campo}</td>
    {[quedo, perdio].map((valor, i) => (
      <td key={i === 0 ? "quedo" : "perdio"}>
        <div className="nube-valor">{valor || "—"}</div>
      </td>
    ))}
  </>
);

/** De una fila entera, lo que se perdió va seguido: nada quedó con qué compararlo. */
const celdaEntera = ({ campo, quedo, perdio }: Campos[number], datos: Campos) => (
  <td colSpan={3}>
    <div className="nube-valor">
      {campo}: {quedo.toLowerCase()}. Se perdió: {perdio}
      {datos.map((dato, i) => (
        <Fragment key={dato.campo}>
          {(i > 0 || perdio) && " · "}
          <span className="tenue">{dato.campo}</span> {dato.perdio}
        </Fragment>
      ))}
    </div>
  </td>
);

const ID = "nube-conflictos";
const ACCIONES = {
  recuperar: { rotulo: "Recuperar", hecho: "Se recuperó lo que se había perdido." },
  borrar: { rotulo: "Volver a borrar", hecho: "Se volvió a borrar." },
  aprobar: { rotulo: "Aprobar", hecho: "Quedó aprobado." },
  confirmar: { rotulo: "Confirmar", hecho: "Quedó confirmado." },
} as const;

/** Sigue a la vista lo que se resolvió mientras se miraba. */
type Visto = ConflictoVisible & { resuelto?: boolean };

interface PropsConflicto {
  conflicto: Visto;
  alRecuperar: () => Promise<void>;
}

/** Sus datos y, debajo y a todo el ancho, por qué se perdieron. */
function Conflicto({ conflicto, alRecuperar }: PropsConflicto) {
  const { fecha, tabla, fila, campos, motivo, recuperable, accion, resuelto } = conflicto;
  const { rotulo } = ACCIONES[accion];
  const [primero, ...demas] = campos;
  const entera = demas.length > 0 && demas.every(({ quedo }) => !quedo);
  const otros = entera ? [] : demas;
  const alto = 2 + otros.length;
  return (
    <tbody className={resuelto ? "nube-resuelto" : undefined}>
      <tr>
        <td className="justa" rowSpan={alto}>
          {fechaHora(fecha)}
        </td>
        <td rowSpan={alto}>
          {tabla}
          <div className="tenue">{fila}</div>
        </td>
        {!primero ? <td colSpan={3} /> : entera ? celdaEntera(primero, demas) : celdasDe(primero)}
      </tr>
      {otros.map(otro => (
        <tr key={otro.campo}>{celdasDe(otro)}</tr>
      ))}
      <tr>
        <td colSpan={3}>
          <div className="nube-motivo">
            <span>{motivo}</span>
            {recuperable && (
              <Boton chico ariaLabel={`${rotulo} ${tabla} ${fila}`} onClick={alRecuperar}>
                {rotulo}
              </Boton>
            )}
          </div>
        </td>
      </tr>
    </tbody>
  );
}

/** Los más recientes bastan casi siempre; el resto se pide. */
const A_LA_VISTA = 50;

/** Lo resuelto sigue en su lugar mientras se mira: si la lista subiera, otro clic recuperaría lo siguiente. */
function conResueltos(vistos: readonly Visto[], leidos: readonly ConflictoVisible[]): Visto[] {
  const quedan = new Map(leidos.map(leido => [leido.id, leido]));
  const deAntes = vistos.map((visto): Visto => {
    const queda = quedan.get(visto.id) ?? {
      ...visto,
      motivo: "Resuelto.",
      recuperable: false,
      resuelto: true,
    };
    quedan.delete(visto.id);
    return queda;
  });
  return [...quedan.values(), ...deAntes];
}

/** Lo que se perdió cuando dos personas cambiaron lo mismo. Verlo lo da por visto. */
export function SeccionConflictos() {
  const obra = useEstado(e => e.obra);
  const ultima = useEstado(e => e.sync.ultima);
  const sinVer = useEstado(e => e.sync.conflictos ?? 0);
  const [conflictos, fijar] = useState<readonly Visto[]>([]);
  const [todos, fijarTodos] = useState(false);
  const visibles = todos ? conflictos : conflictos.slice(0, A_LA_VISTA);
  const ocultos = conflictos.length - visibles.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: una sincronización puede traer otros, y Ctrl+Z los que se recuperaron.
  useEffect(() => {
    let vigente = true;
    invocar("sync:conflictos").then(
      leidos => {
        if (!vigente) return;
        fijar(vistos => conResueltos(vistos, leidos));
        if (sinVer > 0) invocar("sync:marcarConflictos", { ids: leidos.map(({ id }) => id) }).catch(() => {});
      },
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, [obra, ultima, sinVer]);

  const pedida = useEstado(e => e.params.seccion === ID);
  const hay = conflictos.length > 0;
  useEffect(() => {
    if (pedida && hay) document.getElementById(ID)?.scrollIntoView();
  }, [pedida, hay]);

  const recuperar = async ({ id, accion }: ConflictoVisible) => {
    const quedan = await invocarConAviso("sync:recuperarConflicto", { id }, ACCIONES[accion].hecho);
    if (quedan) fijar(vistos => conResueltos(vistos, quedan));
  };
  return (
    <Seccion
      id={ID}
      ancha
      titulo="Conflictos"
      nota="Cuando dos personas cambian lo mismo queda casi siempre lo más reciente. Lo que usted escribió y no quedó se conserva aquí, con el motivo."
    >
      {conflictos.length === 0 ? (
        <p className="tenue">Ningún cambio se perdió.</p>
      ) : (
        <div className="desborde">
          <table className="tabla nube-conflictos">
            <thead>
              <tr>
                <th>Fecha</th>
                <th>Dónde</th>
                <th>Dato</th>
                <th>Quedó</th>
                <th>Se perdió</th>
              </tr>
            </thead>
            {visibles.map(conflicto => (
              <Conflicto key={conflicto.id} conflicto={conflicto} alRecuperar={() => recuperar(conflicto)} />
            ))}
          </table>
        </div>
      )}
      {ocultos > 0 && (
        <div className="pref-acciones">
          <Boton chico onClick={() => fijarTodos(true)}>
            Ver {textoConteo(ocultos, "conflicto más", "conflictos más")}
          </Boton>
        </div>
      )}
    </Seccion>
  );
}
