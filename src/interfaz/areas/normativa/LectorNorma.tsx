// El texto de una página de una norma, con los apuntes del usuario al lado.

import { type FormEvent, useCallback, useEffect, useRef, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { pedirConfirmacion } from "../../kit/dialogos";
import { fechaHora } from "../../nucleo/formato";
import { avisarArchivo, invocarConAviso } from "../../nucleo/peticiones";
import { escuchar } from "../../nucleo/puente";

/**
 * Reads one page of a standard and keeps the user's notes beside it. The place, a standard and a
 * page, belongs to the parent: buttons and notes ask for another one through alIr, and the new
 * props start the next read. The notes panel stays mounted while pages change, so it has to save a
 * pending draft under the page where it was written. Its list is not edited locally after saving
 * or deleting; it is requested again when the change event arrives.
 */
export interface LugarNorma {
  id: string;
  pagina: number;
}

/**
 * lugar is controlled from outside: alIr must hand back the new place as a prop, or the page does
 * not turn.
 */
interface PropsLector {
  lugar: LugarNorma;
  alIr: (lugar: LugarNorma) => void;
  alVolver: () => void;
}

export function LectorNorma({ lugar: { id, pagina }, alIr, alVolver }: PropsLector) {
  // The previous page stays visible until the next one answers, which avoids a blank between
  // pages. A failed read stores null, and the title then falls back to "Normativa".
  const [leida, fijar] = useState<Respuestas["norma:leer"] | null>(null);
  useEffect(() => {
    // Each effect run has its own flag. Going quickly from page 3 to 4 and then 5 turns off the
    // flag of 4, so its late answer cannot overwrite page 5.
    let vigente = true;
    invocarConAviso("norma:leer", { id, pagina }).then(hoja => vigente && fijar(hoja));
    return () => {
      vigente = false;
    };
  }, [id, pagina]);

  // Pages count from 1: the first disables the back button and, with a total of 12, page 12
  // disables the next one. Text that is blank after trimming is taken as an image page and
  // replaced by a notice.
  return (
    <>
      <CabeceraPantalla
        titulo={leida?.titulo ?? "Normativa"}
        sub={leida && `Página ${pagina} de ${leida.total}`}
      >
        <Boton onClick={alVolver}>Volver a las normas</Boton>
        <Boton disabled={pagina <= 1} onClick={() => alIr({ id, pagina: pagina - 1 })}>
          Página anterior
        </Boton>
        <Boton disabled={!leida || pagina >= leida.total} onClick={() => alIr({ id, pagina: pagina + 1 })}>
          Página siguiente
        </Boton>
        <Boton onClick={() => invocarConAviso("norma:abrir", { id })}>Abrir el PDF</Boton>
        <Boton
          icono="pdf"
          onClick={async () => {
            const hecho = await invocarConAviso("norma:pdf", { id });
            // The notice needs the path of the saved copy, so it appears only when the call
            // returned a result.
            if (hecho) avisarArchivo("Norma guardada", hecho.ruta);
          }}
        >
          Guardar una copia
        </Boton>
      </CabeceraPantalla>
      <div className="norm-lector">
        <article className="norm-texto" tabIndex={-1}>
          {leida && (leida.texto.trim() || "Esta página es una imagen: ábrala en el PDF.")}
        </article>
        <Apuntes id={id} pagina={pagina} alIr={alIr} />
      </div>
    </>
  );
}

function Apuntes({ id, pagina, alIr }: LugarNorma & Pick<PropsLector, "alIr">) {
  const [apuntes, fijar] = useState<Respuestas["norma:apuntes"]>([]);
  const [texto, fijarTexto] = useState("");
  // Depends on id alone: the notes of the whole standard are loaded once and turning pages does
  // not ask again. A failed request leaves an empty list.
  const pedir = useCallback(
    async () => fijar((await invocarConAviso("norma:apuntes", { norma: id })) ?? []),
    [id],
  );
  useEffect(() => {
    void pedir();
    // What escuchar returns serves as the effect's cleanup, so changing to another standard ends
    // the old subscription before a new one starts.
    return escuchar("norma:apuntesCambiaron", () => void pedir());
  }, [pedir]);

  // The cleanup below is created when the page opens and would see the text of that moment,
  // usually empty. The ref gives it what has been typed since.
  const escrito = useRef("");
  escrito.current = texto;
  // Lo que se quedó sin guardar es de la página donde se escribió.
  useEffect(
    () => () => {
      if (!escrito.current.trim()) return;
      // id and pagina are those of the page being left, not of the new one: a draft typed on page
      // 3 is saved for page 3 even though the screen already shows 4. The same cleanup runs when
      // the reader closes. Blank drafts are dropped before this point.
      const apunte = { norma: id, pagina, texto: escrito.current };
      fijarTexto("");
      void invocarConAviso("norma:guardarApunte", apunte, `Apunte de la página ${pagina} guardado.`);
    },
    [id, pagina],
  );

  const borrar = async (apunte: Respuestas["norma:apuntes"][number]) => {
    const acepta = await pedirConfirmacion(
      "Borrar apunte",
      `«${apunte.texto.slice(0, 200)}». No se puede deshacer.`,
      "Borrar",
      true,
    );
    if (acepta) await invocarConAviso("norma:borrarApunte", { id: apunte.id }, "Apunte borrado.");
  };
  const guardar = async (evento: FormEvent) => {
    // Without this the browser would submit the form and reload the page.
    evento.preventDefault();
    // The box is emptied only after a successful save, so a failure keeps the text for another
    // try. Once empty, the page-change cleanup finds nothing to save a second time.
    if (await invocarConAviso("norma:guardarApunte", { norma: id, pagina, texto })) fijarTexto("");
  };

  // toSorted returns a copy, which matters because apuntes is React state and must not be
  // reordered in place.
  return (
    <aside className="norm-apuntes" aria-label="Apuntes">
      <h2>Apuntes</h2>
      <form onSubmit={guardar}>
        <textarea
          rows={3}
          placeholder={`Apunte de la página ${pagina}`}
          aria-label={`Apunte de la página ${pagina}`}
          value={texto}
          onChange={evento => fijarTexto(evento.target.value)}
        />
        <Boton chico tipo="submit" disabled={!texto.trim()}>
          Guardar apunte
        </Boton>
      </form>
      {apuntes
        .toSorted((a, b) => a.pagina - b.pagina)
        .map(apunte => (
          <div key={apunte.id} className="norm-apunte">
            <p>{apunte.texto}</p>
            <small>{fechaHora(apunte.fecha)}</small>
            <Boton chico variante="fantasma" onClick={() => alIr({ id, pagina: apunte.pagina })}>
              Página {apunte.pagina}
            </Boton>
            <Boton
              chico
              variante="fantasma"
              ariaLabel={`Borrar el apunte «${apunte.texto.slice(0, 40)}»`}
              onClick={() => borrar(apunte)}
            >
              Borrar
            </Boton>
          </div>
        ))}
    </aside>
  );
}
