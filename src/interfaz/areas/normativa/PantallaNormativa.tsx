// La biblioteca de normas: sus textos, lo que se busca en ellos y los apuntes del usuario.

import { useCallback, useEffect, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { EstadoVacio } from "../../kit/Insignia";
import { NotaAyuda } from "../../kit/NotaAyuda";
import { useEstado } from "../../nucleo/estado";
import { textoConteo } from "../../nucleo/formato";
import { invocarConAviso } from "../../nucleo/peticiones";
import { escuchar } from "../../nucleo/puente";
import { LectorNorma, type LugarNorma } from "./LectorNorma";
import "./normativa.css";

/**
 * Shows the library of standards and switches between three views: the catalogue, the search
 * results and the reader. A chosen place opens the reader; otherwise non-null results replace the
 * catalogue. Actions on a standard only send a request and do not touch the list, which useNormas
 * loads again when the "norma:actualizada" event arrives. The search text lives in the screen
 * itself, so closing the reader returns to the same search.
 */
type Norma = Respuestas["norma:catalogo"][number];
/**
 * One result stands for one page of one standard; the pair id and page is also its key in the
 * list.
 */
type Hallazgo = Respuestas["norma:buscar"][number];

/**
 * The pause after the last keystroke before searching: a word typed with less than 180 ms between
 * letters sends one request, not one per letter.
 */
const ESPERA_MS = 180;

/**
 * With an id the PDF goes to that standard; without one the request is empty and the PDF comes in
 * as another standard. The message depends on whether the file has text, since an image can be
 * opened but not searched.
 */
const agregar = (id?: string) =>
  invocarConAviso("norma:importarPaquete", id ? { id } : {}, ({ titulo, archivo }) =>
    archivo?.conTexto
      ? `«${titulo}» ya se puede leer y buscar.`
      : `Se agregó «${titulo}». Es una imagen: se puede abrir, pero no buscar en ella.`,
  );

/**
 * This only brings the list up to date and downloads no file; each pending standard is fetched
 * with its own button through descargar.
 */
const consultarServidor = () =>
  invocarConAviso("norma:actualizar", {}, ({ nuevas, actualizadas }) => {
    // New and updated standards both need a download, so they are counted together: 2 new and 1
    // updated give "3 normas por descargar."
    const cambiadas = nuevas.length + actualizadas.length;
    return cambiadas > 0
      ? `${textoConteo(cambiadas, "norma", "normas")} por descargar.`
      : "Su lista ya es la de su empresa.";
  });

const descargar = (id: string) =>
  invocarConAviso("norma:descargar", { id }, ({ titulo }) => `«${titulo}» ya está en este equipo.`);

function useNormas(): readonly Norma[] | null {
  // Null until the first answer, and also if a request fails, which keeps "not loaded" apart from
  // an empty list. The screen then shows neither the subtitle nor the catalogue.
  const [normas, fijar] = useState<readonly Norma[] | null>(null);
  const pedir = useCallback(async () => fijar(await invocarConAviso("norma:catalogo")), []);
  useEffect(() => {
    void pedir();
    // Returning the result of escuchar ends the subscription when the screen is unmounted.
    return escuchar("norma:actualizada", () => void pedir());
  }, [pedir]);
  return normas;
}

/** Null mientras no se busca nada. */
function useHallazgos(texto: string): readonly Hallazgo[] | null {
  const [hallazgos, fijar] = useState<readonly Hallazgo[] | null>(null);
  useEffect(() => {
    // Text made only of spaces counts as no search: null brings the catalogue back at once,
    // without waiting for the timer.
    if (!texto.trim()) return fijar(null);
    // Two guards for two moments. Clearing the timer stops a search that has not been sent yet;
    // the flag discards the answer of one already sent when the text has changed. Without the
    // flag, a slow answer for "vig" could replace the results for "viga".
    let vigente = true;
    const espera = setTimeout(async () => {
      const hallados = await invocarConAviso("norma:buscar", { texto });
      if (vigente) fijar(hallados);
    }, ESPERA_MS);
    return () => {
      vigente = false;
      clearTimeout(espera);
    };
  }, [texto]);
  return hallazgos;
}

export function PantallaNormativa() {
  const [texto, fijarTexto] = useState("");
  // Null means the list is shown. abrir doubles as the alIr of the reader, so turning pages and
  // opening a standard go through the same state.
  const [lugar, abrir] = useState<LugarNorma | null>(null);
  const normas = useNormas();
  const conectado = useEstado(e => e.sync.conectado);
  const hallazgos = useHallazgos(texto);
  const conTexto = normas?.filter(({ archivo, retirada }) => archivo && !retirada).length ?? 0;

  // This early return must stay below all the hooks: React needs the same hooks in the same order
  // on each render, whether or not the reader is open.
  if (lugar) return <LectorNorma lugar={lugar} alIr={abrir} alVolver={() => abrir(null)} />;
  return (
    <>
      <CabeceraPantalla
        titulo="Normativa"
        sub={normas && `${textoConteo(conTexto, "norma", "normas")} con su texto`}
      >
        <input
          type="search"
          className="norm-buscar"
          placeholder="Buscar en todas las páginas"
          aria-label="Buscar en todas las páginas"
          value={texto}
          onChange={evento => fijarTexto(evento.target.value)}
        />
        {conectado && (
          <Boton icono="sync" onClick={consultarServidor}>
            Normas de su empresa
          </Boton>
        )}
        <Boton icono="nuevo" onClick={() => agregar()}>
          Agregar otra norma…
        </Boton>
      </CabeceraPantalla>
      <NotaAyuda>
        Las normas que Marevia aplica en sus cálculos y controles. Agregue el PDF de cada una (por ejemplo, el
        de El Peruano) para leerla, buscar en ella y apuntar lo que le importa. Sus archivos y apuntes quedan
        en este equipo.
      </NotaAyuda>
      {hallazgos ? (
        <Hallazgos hallazgos={hallazgos} texto={texto} conTexto={conTexto} alAbrir={abrir} />
      ) : (
        normas && <Catalogo normas={normas} alAbrir={abrir} />
      )}
    </>
  );
}

/**
 * alAbrir takes a standard and a page. The catalogue opens at page 1 and the search results at the
 * page of the match.
 */
interface PropsCatalogo {
  normas: readonly Norma[];
  alAbrir: (lugar: LugarNorma) => void;
}

function Catalogo({ normas, alAbrir }: PropsCatalogo) {
  // Retired standards are kept apart in a collapsed section that appears only if there are some.
  // Returning one sends "norma:marcar" with retirada false, the reverse of the Retirar button in
  // FilaNorma.
  const retiradas = normas.filter(({ retirada }) => retirada);
  return (
    <>
      <ul className="norm-lista">
        {normas
          .filter(({ retirada }) => !retirada)
          .map(norma => (
            <FilaNorma key={norma.id} norma={norma} alAbrir={alAbrir} />
          ))}
      </ul>
      {retiradas.length > 0 && (
        <details className="desplegable">
          <summary>{textoConteo(retiradas.length, "norma retirada", "normas retiradas")}</summary>
          <ul className="norm-lista">
            {retiradas.map(({ id, titulo }) => (
              <li key={id}>
                <div className="norm-nombre">{titulo}</div>
                <Boton chico onClick={() => invocarConAviso("norma:marcar", { id, retirada: false })}>
                  Devolver a la lista
                </Boton>
              </li>
            ))}
          </ul>
        </details>
      )}
    </>
  );
}

/**
 * The buttons follow the state of the file. Without a PDF there are only "Agregar su PDF…" and
 * "Retirar"; an image PDF adds "Abrir el PDF" and turns the first into "Cambiar"; a PDF with text
 * adds "Leer" as well. "Descargar" is independent of these and needs both a pending download and a
 * connection.
 */
function FilaNorma({
  norma: { id, titulo, para, archivo, porDescargar },
  alAbrir,
}: { norma: Norma } & Pick<PropsCatalogo, "alAbrir">) {
  const conectado = useEstado(e => e.sync.conectado);
  return (
    <li>
      <div className="norm-nombre">
        {titulo}
        <small>
          {para}
          {archivo && ` · ${textoConteo(archivo.paginas, "página", "páginas")}`}
        </small>
        {archivo && !archivo.conTexto && (
          <small>Este PDF es una imagen: se puede abrir, pero no buscar en él.</small>
        )}
      </div>
      {porDescargar && conectado && (
        <Boton chico onClick={() => descargar(id)} ariaLabel={`Descargar ${titulo}`}>
          Descargar
        </Boton>
      )}
      {archivo?.conTexto && (
        <Boton chico onClick={() => alAbrir({ id, pagina: 1 })} ariaLabel={`Leer ${titulo}`}>
          Leer
        </Boton>
      )}
      {archivo && (
        <Boton
          chico
          onClick={() => invocarConAviso("norma:abrir", { id })}
          ariaLabel={`Abrir el PDF de ${titulo}`}
        >
          Abrir el PDF
        </Boton>
      )}
      <Boton
        chico
        variante={archivo ? "fantasma" : undefined}
        onClick={() => agregar(id)}
        ariaLabel={`${archivo ? "Cambiar" : "Agregar"} el PDF de ${titulo}`}
      >
        {archivo ? "Cambiar" : "Agregar su PDF…"}
      </Boton>
      <Boton
        chico
        variante="fantasma"
        title="Sale de la lista y de la búsqueda; sus apuntes se conservan."
        ariaLabel={`Retirar ${titulo}`}
        onClick={() => invocarConAviso("norma:marcar", { id, retirada: true })}
      >
        Retirar
      </Boton>
    </li>
  );
}

/**
 * texto and conTexto matter only for the empty result, to quote the search and to decide whether
 * to suggest adding a PDF.
 */
interface PropsHallazgos {
  hallazgos: readonly Hallazgo[];
  texto: string;
  conTexto: number;
  alAbrir: (lugar: LugarNorma) => void;
}

function Hallazgos({ hallazgos, texto, conTexto, alAbrir }: PropsHallazgos) {
  // The caller renders this only when hallazgos is not null, so an empty list means that a search
  // ran and found nothing.
  if (hallazgos.length === 0) {
    // The hint about adding a PDF appears only when conTexto is 0; in other cases the expression
    // is false and React draws nothing.
    return (
      <EstadoVacio titulo={`Nada coincide con «${texto.trim()}».`}>
        {conTexto === 0 && "Todavía no hay normas con su texto: agregue el PDF de la que quiera consultar."}
      </EstadoVacio>
    );
  }
  // marcado splits on a capturing group, which keeps the quoted pieces in the result: "la «viga»
  // debe" becomes "la ", "«viga»" and " debe", and the middle one is shown highlighted without its
  // quotes. It is declared further down as a const, which works because it is called only at
  // render, once the module has loaded.
  return (
    <ul className="norm-lista norm-hallazgos">
      {hallazgos.map(({ id, titulo, pagina, extracto }) => (
        <li key={`${id}:${pagina}`}>
          <button type="button" onClick={() => alAbrir({ id, pagina })}>
            <strong>{titulo}</strong> <small>página {pagina}</small>
            <span>{marcado(extracto)}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}

/** Lo hallado llega entre « y »; el texto de una norma también puede llevarlas, y se marca igual. */
const marcado = (extracto: string) =>
  extracto.split(/(«[^»]*»)/).map((trozo, i) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: los trozos de un texto fijo no cambian de lugar.
    trozo.startsWith("«") ? <mark key={i}>{trozo.slice(1, -1)}</mark> : trozo,
  );
