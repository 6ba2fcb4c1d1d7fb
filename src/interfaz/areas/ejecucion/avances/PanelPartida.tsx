// Los avances de la partida elegida y, al abrirla, la planilla de metrado ejecutado de uno de ellos.

import { refAvanceVisible } from "@marevia/shared/texto/ref-avance";
import { useState } from "react";
import { flushSync } from "react-dom";
import { Boton } from "../../../kit/Boton";
import { fechaCorta, itemYCodigo, numeroOGuion, unirPuntos } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { invocarConAviso } from "../../../nucleo/peticiones";
import { useVista } from "../../../nucleo/vistas";
import { EditorSustento } from "../../metrados/sustento/EditorSustento";
import type { LineaAvances, PeriodoAvances, RegistroAvance } from "./datos";

/**
 * Shows the partida chosen in the sheet above, with one button per registro, and under them the
 * planilla of one registro when the panel is open. Clicking a registro and creating a new one end
 * in the same function, which stores the wanted id, opens or closes the panel and then tells the
 * parent which line to keep in view. The planilla is read separately by registro id.
 */
const SIN_AVANCES =
  "Esta partida no tiene avances en el período. Escriba la cantidad arriba o cree un avance con planilla.";

const rotuloRegistro = ({ ref, cant, estado, npl }: RegistroAvance): string =>
  unirPuntos(refAvanceVisible(ref), numeroOGuion(cant), estado, npl > 0 ? "planilla" : "");

interface PropsPanel {
  linea: LineaAvances | undefined;
  periodo: PeriodoAvances;
  /** La planilla le quita alto a la hoja: la partida elegida debe seguir a la vista. */
  alAbrir: (linea: string | null) => void;
}

export function PanelPartida({ linea, periodo, alAbrir }: PropsPanel) {
  // Both conditions are needed: in a closed period the create button disappears and the planilla
  // is passed on as not editable.
  const editable = usePermisoEdicion("planilla_avance") && !periodo.cerrado;
  // Queda abierta al pasar de una partida a otra; mientras está cerrada, la hoja tiene todo el alto.
  const [abierta, abrir] = useState(false);
  // Holds an id, not the registro, so refreshed data is looked up again. After a change of partida
  // the id may match nothing there, and the panel then asks for a choice.
  const [pedido, pedir] = useState<string | null>(null);
  const [creado, anotarCreado] = useState<string | null>(null);
  // The hooks above run before this return, so the open state also survives a moment without a
  // partida.
  if (!linea)
    return (
      <div className="ava-partida">
        <span className="banda-nota">
          Elija una partida para ver sus avances del período y su planilla de metrado ejecutado.
        </span>
      </div>
    );

  const { item, cod, desc, registros } = linea;
  // A single registro is taken without asking. With several, only the requested one counts; with
  // none, the result is undefined.
  const elegido = registros.length === 1 ? registros[0] : registros.find(({ id }) => id === pedido);
  // By default a click toggles: with r1 open, clicking r1 closes the panel, while clicking r2
  // keeps it open and switches. From closed, any click opens.
  const mostrar = (id: string, ver = !abierta || id !== elegido?.id) => {
    // Both states must reach the DOM before the frame below is requested; otherwise the parent
    // would reveal the line against the old height.
    flushSync(() => {
      pedir(id);
      abrir(ver);
    });
    // Cuando la hoja ya tiene su alto nuevo.
    requestAnimationFrame(() => setTimeout(() => alAbrir(ver ? linea.id : null)));
  };
  const crear = async () => {
    const aviso = `Avance de ${cod} creado en borrador: llene su planilla.`;
    const nuevo = await invocarConAviso("avances:periodo", { op: "crear", per: periodo.per, cod }, aviso);
    if (!nuevo?.id) return;
    // Hasta que llega su planilla, un espacio de lo que se teclea crearía otro.
    if (document.activeElement instanceof HTMLButtonElement) document.activeElement.blur();
    // Remembered so that only this registro's planilla is marked as one to be filled in.
    anotarCreado(nuevo.id);
    // The explicit true makes creation open the panel and never toggle it.
    mostrar(nuevo.id, true);
  };

  return (
    <>
      <div className="ava-partida">
        <span className="ava-nombre" title={desc}>
          <b>{itemYCodigo(item, cod)}</b> {desc}
        </span>
        {registros.map(registro => (
          <Boton
            key={registro.id}
            chico
            presionado={abierta && registro.id === elegido?.id}
            title={unirPuntos(registro.doc, fechaCorta(registro.fecha))}
            onClick={() => mostrar(registro.id)}
          >
            {rotuloRegistro(registro)}
          </Boton>
        ))}
        {editable && (
          <Boton
            chico
            icono="nuevo"
            title="Nuevo avance en borrador para llenar su planilla de metrado ejecutado"
            onClick={crear}
          >
            {registros.length > 0 ? "Otro avance con planilla" : "Avance con planilla"}
          </Boton>
        )}
      </div>
      {abierta && (
        <div className="ava-planilla">
          {elegido && elegido.npl === 0 && elegido.cant !== 0 && (
            <p className="bloque-nota">
              Este avance no tiene planilla: su cantidad, {numeroOGuion(elegido.cant)}, se corrige en{" "}
              {registros.length > 1 ? "«Registros»" : "«Este período»"}. Si la mide aquí, será la suma de sus
              filas.
            </p>
          )}
          {elegido ? (
            <Planilla reg={elegido.id} editable={editable} porLlenar={elegido.id === creado} />
          ) : (
            <p className="bloque-nota">
              {registros.length > 0 ? "Elija uno de sus avances del período." : SIN_AVANCES}
            </p>
          )}
        </div>
      )}
    </>
  );
}

/**
 * The key gives each registro its own editor, so nothing typed for one carries over into the next.
 */
function Planilla({ reg, ...resto }: { reg: string; editable: boolean; porLlenar: boolean }) {
  const { datos } = useVista("avances", { reg });
  const hoja = datos && "sustento" in datos ? datos.sustento : null;
  // Hasta que llegue la suya se vería la del avance anterior.
  return hoja?.reg.id === reg ? <EditorSustento key={reg} hoja={hoja} {...resto} /> : null;
}
