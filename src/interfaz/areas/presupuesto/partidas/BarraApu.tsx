// La partida elegida: qué es, cuánto cuesta y qué se puede hacer con su análisis.

import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { BotonIa } from "../../../kit/BotonIa";
import { Insignia } from "../../../kit/Insignia";
import { navegarA, pedirIa } from "../../../nucleo/estado";
import { formatoMoneda, formatoNumero, numeroOGuion } from "../../../nucleo/formato";
import { exportarPdf } from "../../../nucleo/peticiones";
import { guardarPartidaEnBiblioteca } from "./biblioteca";
import type { FilaPartida } from "./datos";

/**
 * Draws the header above an item's unit price analysis: its code and figures, a shortcut to a
 * resource that lacks a price, and the actions on the analysis. Adding, creating, editing and
 * deleting go to the parent through callbacks, while the AI request, the library save, the PDF
 * sheet and the jump to resources start here. With no item, only a hint is drawn. The AI request
 * is a fixed prompt filled in with the item's code and description and tagged `sugerir_apu`.
 */
const pedirAnalisis = ({ cod, desc }: FilaPartida) =>
  pedirIa(
    `Sugiera el APU de la partida ${cod} (${desc ?? ""}) desde mi biblioteca. Consulte el APU de destino y busque por descripción. Si hay varias referencias, busque por el código equivalente para leer su desglose en este turno. Verifique trabajo, unidad y recursos existentes. Proponga solo los insumos faltantes en la partida solicitada, sin duplicar ni inventar precios. Si no hay sustento suficiente, indique qué falta.`,
    "sugerir_apu",
  );

/**
 * Builds one line that serves both as the visible text and as its tooltip, so it can still be read
 * whole on hover if the layout cuts it. A missing description or unit becomes empty text rather
 * than the word "null" or "undefined".
 */
function datosDe({ desc, rend, und, jore, jor, met }: FilaPartida): string {
  // `||` skips 0 as well as null, so a day of zero hours is never shown: `jore` 0 with `jor` 10
  // gives 10, and with both empty or zero the result is 8.
  const jornada = formatoNumero(jore || jor || 8, 0);
  return `${desc ?? ""} · Rend. ${numeroOGuion(rend)} ${und ?? ""}/día · Jornada ${jornada} h · Metrado ${formatoNumero(met)}`;
}

/**
 * The callbacks take no arguments because the bar knows the item but not which lines are selected;
 * the parent reads the selection from the grid when editing or deleting is asked for.
 */
interface PropsBarra {
  partida: FilaPartida | null;
  /** El recurso al que le falta precio. */
  sinPrecio?: string;
  /** La elegida aún no tiene con qué nombrar su análisis. */
  sinCodigo: boolean;
  moneda: string;
  editable: boolean;
  alAgregar: () => void;
  alCrearInsumo: () => void;
  alEditar: () => void;
  alEliminar: () => void;
}

/**
 * `...acciones` gathers the props not named before it, which are the four callbacks. A prop added
 * to the interface but not named here would end up in that object too.
 */
export function BarraApu({ partida, sinPrecio, sinCodigo, moneda, editable, ...acciones }: PropsBarra) {
  // Everything below reads fields of `partida`, so the empty case must leave first. `sinCodigo`
  // picks the hint: the chosen row still needs a code, or no item has been chosen.
  if (!partida) {
    return (
      <header className="apu-barra">
        <p>
          {sinCodigo
            ? "Escriba el código de la partida para abrir su análisis."
            : "Elija una partida arriba para ver y editar su análisis de precio unitario."}
        </p>
      </header>
    );
  }
  // Converted to text once, so that the heading, the library save and the PDF request all use the
  // same code.
  const cod = String(partida.cod);
  const datos = datosDe(partida);
  return (
    <header className="apu-barra">
      <div className="apu-partida">
        <h2>APU {cod}</h2>
        <span className="apu-datos" title={datos}>
          {datos}
        </span>
        <span className="apu-precio">
          Costo unitario <b>{formatoMoneda(partida.pu, moneda)}</b>
        </span>
        <Insignia texto={partida.est as string | null} />
        {sinPrecio && (
          <Boton chico onClick={() => navegarA("recursos", { fila: sinPrecio })}>
            Ponerle precio
          </Boton>
        )}
      </div>
      <Acciones>
        {editable && (
          <>
            <Boton chico variante="primario" icono="nuevo" onClick={acciones.alAgregar}>
              Agregar recurso al APU
            </Boton>
            <Boton
              chico
              title="Crear un insumo que aún no está en Recursos y pasarlo directo a este APU"
              onClick={acciones.alCrearInsumo}
            >
              + Nuevo insumo
            </Boton>
            <Boton chico onClick={acciones.alEditar}>
              Editar recurso del APU
            </Boton>
          </>
        )}
        <BotonIa chico onClick={() => pedirAnalisis(partida)}>
          Sugerir APU con IA
        </BotonIa>
        {editable && (
          <>
            <Boton
              chico
              variante="fantasma"
              icono="biblioteca"
              title="Guardar esta partida con su APU en su biblioteca"
              onClick={() => guardarPartidaEnBiblioteca(cod)}
            >
              A biblioteca
            </Boton>
            <Boton
              chico
              variante="fantasma"
              icono="borrar"
              title="Eliminar las líneas seleccionadas del APU (Supr o clic · Ctrl+Z deshace)"
              onClick={acciones.alEliminar}
            >
              Eliminar líneas
            </Boton>
          </>
        )}
        <Boton
          chico
          variante="fantasma"
          icono="pdf"
          title="Ficha APU de esta partida en PDF"
          onClick={() => exportarPdf("fichas", { cod })}
        >
          Ficha
        </Boton>
      </Acciones>
    </header>
  );
}
