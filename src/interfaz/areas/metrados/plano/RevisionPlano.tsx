// Si el plano que se importa a Metrados ya se importó antes, o es una revisión de otro que ya está.
import type { Ref } from "react";
import { Bloque } from "../../../kit/Bloque";
import type { VistaPlano } from "./asignaciones";
import {
  importacionMisma,
  type ModoRevision,
  notaRevision,
  opcionesRevision,
  type Revision,
  textoIncluir,
} from "./revision";

/**
 * The revision belongs to the parent. Each control sends just the field it changes, so cambiar has
 * to merge it with the rest. The ref reaches the select itself, which lets the parent act on that
 * element.
 */
interface PropsRevision {
  plano: VistaPlano;
  revision: Revision;
  cambiar: (cambio: Partial<Revision>) => void;
  lista: Ref<HTMLSelectElement>;
}

/** Si el archivo ya se importó, qué es ahora. */
export function RevisionPlano({ plano, revision, cambiar, lista }: PropsRevision) {
  const { anteriores } = plano;
  const { modo, recordada, incluir } = revision;
  // The note and the checkbox text are derived from the current revision on each render, so
  // changing the mode updates them together. An empty result leaves out its whole element.
  const nota = notaRevision(revision, plano);
  const tambien = textoIncluir(revision, anteriores);
  // An empty mode means the relation is still undecided, and the select is marked invalid until
  // one is chosen. The title asks or affirms depending on whether importacionMisma recognises the
  // import.
  return (
    <Bloque
      titulo={
        importacionMisma(anteriores, recordada)
          ? "Este plano ya se importó"
          : "¿Es una revisión de un plano ya importado?"
      }
    >
      <select
        ref={lista}
        className="plano-revision"
        aria-label="Relación con lo ya importado"
        aria-invalid={modo === "" || undefined}
        value={modo}
        onChange={evento => cambiar({ modo: evento.target.value as ModoRevision })}
      >
        {opcionesRevision(revision, anteriores).map(([valor, rotulo]) => (
          <option key={valor} value={valor}>
            {rotulo}
          </option>
        ))}
      </select>
      {nota && <p className="bloque-nota">{nota}</p>}
      {tambien && (
        <label className="marca-casilla">
          <input
            type="checkbox"
            checked={incluir}
            onChange={evento => cambiar({ incluir: evento.target.checked })}
          />
          {tambien}
        </label>
      )}
    </Bloque>
  );
}
