// El formulario para agregar o corregir un registro de la gestión de obra, con sus listas y sus errores.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { type FormEvent, useId, useMemo, useRef, useState } from "react";
import { parecidas } from "../../grilla/sugerencias";
import { Boton } from "../../kit/Boton";
import { CampoCifra } from "../../kit/CampoCifra";
import { Modal } from "../../kit/Modal";
import { useDescarte } from "../../kit/useDescarte";
import { igualJson } from "../../nucleo/pendientes";
import { CampoCodigo } from "../../tabla/CampoCodigo";
import { comoHito, conPartida } from "./actividad-nueva";
import { CampoEnlaces } from "./CampoEnlaces";
import { AvisoAlcance, CampoPartida } from "./CampoPartida";
import {
  type CampoRegistro,
  escritoFuera,
  escritoPorOtro,
  fueraDeLista,
  problema as problemaDe,
  type ValoresRegistro,
  validarFormularioRegistro,
  valoresIniciales,
} from "./campos";
import { DeOtro } from "./DeOtro";
import type { PedidoEditor } from "./gestion";
import { type Opcion, opcionesDe } from "./rotulos";
import { ayudaDeCampo, completar } from "./sugeridos";
import { dondeSeAgrega } from "./titulos";

/**
 * Builds the form for adding or correcting a record from the list of fields in its `pedido`.
 * `FormularioRegistro` holds the values, the problems found and the starting values; each `Campo`
 * picks its control and reports changes upwards. A change may fill in other fields, and it clears
 * that field's problem and the last save error. Submitting validates everything, moves the focus
 * to the first problem or calls `guardar`. The starting values remain untouched, because they
 * decide whether there is something to lose on closing.
 */
const MAX_TEXTO = 500;
const SIN_PROBLEMAS: ReadonlyMap<string, string> = new Map();

interface PropsCampo {
  g: DocumentoGestion;
  campo: CampoRegistro;
  /**
   * Besides plain values it can hold what `fueraDeLista` builds for text that matches no option;
   * `escritoFuera` gives that text back.
   */
  valor: unknown;
  /** Por qué no se puede enviar. */
  problema?: string;
  ayuda: string;
  /** Lo que otra persona escribió en él mientras el formulario seguía abierto. */
  ajeno?: unknown;
  /** Dice lo mismo que al abrirse. */
  intacto: boolean;
  /** Recibe el foco al abrirse. */
  primero: boolean;
  /** Los de todo el formulario. */
  valores: ValoresRegistro;
  /** Lo escrito no está en la lista, y se puede agregar. */
  alAgregar: ((nombre: string) => void) | undefined;
  /** Con lo demás que se sabe al elegirlo. */
  alCambiar: (valor: unknown, conPartidas?: Parameters<typeof conPartida>[1]) => void;
}

/**
 * The field's own options come first, then the records of the table in `ref`, then the plain texts
 * in `op`, which serve as both value and label. `undefined` means there is no list, and the field
 * falls through to a textarea, a number or a plain input.
 */
function opcionesCampo(
  g: DocumentoGestion,
  { opciones, ref, op }: CampoRegistro,
): readonly Opcion[] | undefined {
  return opciones ?? (ref ? opcionesDe(g, ref) : op?.map(texto => ({ v: texto, l: texto })));
}

/** Un material se pide por su nombre, no por su código: entre varios registros se busca escribiendo. */
const seBusca = ({ ref, opciones }: CampoRegistro, hay: readonly Opcion[]): boolean =>
  hay.length > (ref ? 1 : opciones ? 4 : Infinity);

/**
 * The user searches by label while the form stores the value, so this translates both ways: with
 * an option `{ v: "m1", l: "Cemento" }`, "m1" is shown as "Cemento" and choosing "Cemento" reports
 * "m1". Text that matches no label is kept as an out-of-list value together with its similar
 * labels, so it stays visible and can be reported; blank text becomes empty. If two options share
 * a label, the first one is taken.
 */
function Buscador({ marcas, opciones, siFalta, valor, alCambiar }: PropsBuscador) {
  const rotulos = useMemo(() => opciones.map(({ l }) => l), [opciones]);
  return (
    <CampoCodigo
      {...marcas}
      valor={escritoFuera(valor) || (opciones.find(({ v }) => v === valor)?.l ?? "")}
      codigos={rotulos}
      nombres={SIN_NOMBRES}
      placeholder="Escriba parte del nombre"
      siFalta={siFalta}
      // El aviso se quita al corregir: si se quitara al salir, el botón se movería bajo el clic.
      onInput={() => escritoFuera(valor) && alCambiar("")}
      alCambiar={escrito =>
        alCambiar(
          opciones.find(({ l }) => l === escrito)?.v ??
            (escrito.trim() && fueraDeLista(escrito, parecidas(escrito, rotulos))),
        )
      }
    />
  );
}
/**
 * A single array for all renders, so the prop does not change identity each time.
 */
const SIN_NOMBRES: readonly string[] = [];
interface PropsBuscador {
  marcas: { id: string };
  opciones: readonly Opcion[];
  siFalta: string | undefined;
  valor: unknown;
  alCambiar: (valor: unknown) => void;
}

function Campo({
  g,
  campo,
  valor,
  problema: alEnviar,
  ayuda,
  ajeno,
  intacto,
  primero,
  valores,
  alAgregar,
  alCambiar,
}: PropsCampo) {
  // The message found on submitting has priority. Text outside the list is reported without
  // waiting for the submit.
  const problema = alEnviar ?? (escritoFuera(valor) && problemaDe(campo, valor));
  // `marcado` is what a checkbox stores when ticked; unticked, it stores an empty string.
  const { k, l, t = "text", opcional, valor: marcado, sirve } = campo;
  const id = useId();
  // The unfiltered list is kept apart because its length decides between searching and a select,
  // so the control does not change while other fields narrow the options. Lists from `ref` are
  // searched from two entries on and the field's own options from five; those from `op` are always
  // a select.
  const todas = useMemo(() => opcionesCampo(g, campo), [g, campo]);
  // `sirve` depends on the other values, so the options are narrowed again as the form changes.
  // The current value is kept even if it no longer qualifies; otherwise the control could not show
  // it.
  const opciones = useMemo(
    () => (sirve ? todas?.filter(({ v }) => v === valor || sirve(g, v, valores)) : todas),
    [g, sirve, todas, valor, valores],
  );
  // Null and undefined become empty text, which keeps the inputs controlled.
  const texto = String(valor ?? "");
  // Shared by all the controls. `name` is also how `enviar` finds the field to focus, and the
  // description points to the error paragraph only while it exists.
  const marcas = {
    id,
    name: k,
    "aria-required": !opcional,
    "aria-invalid": problema ? true : undefined,
    "aria-describedby": problema ? `${id}-error` : undefined,
    "data-autofoco": primero || undefined,
  };
  const error = problema && (
    <p id={`${id}-error`} className="campo-error">
      {problema}{" "}
      {alAgregar && (
        <button type="button" className="enlace" onClick={() => alAgregar(escritoFuera(valor))}>
          Agregar «{escritoFuera(valor)}»
        </button>
      )}
    </p>
  );
  // Lets the notice show an option's label instead of its stored value; without a match it gets
  // `undefined` and uses the text itself.
  const rotulo = (suyo: string) => opciones?.find(({ v }) => v === suyo)?.l;
  const otro = <DeOtro valor={ajeno} tipo={t} rotulo={rotulo} intacto={intacto} />;
  // Handled apart because its label wraps the box, while the other controls have the label above.
  if (t === "checkbox") {
    return (
      <label className="marca-casilla ancho">
        <input
          {...marcas}
          type="checkbox"
          checked={valor === marcado}
          onChange={({ target }) => alCambiar(target.checked ? marcado : "")}
        />
        {l}
        {otro}
        {error}
      </label>
    );
  }
  const comunes = { ...marcas, value: texto };
  return (
    <div className={t === "textarea" ? "campo ancho" : "campo"}>
      <label htmlFor={id}>
        {l}
        {opcional && !l.endsWith("(opcional)") && <span className="campo-marca"> · opcional</span>}
      </label>
      {campo.contrato ? (
        <CampoPartida {...marcas} valor={valor} alCambiar={alCambiar} />
      ) : campo.enlaces ? (
        <CampoEnlaces {...marcas} valor={valor} actividades={g.actividades} alCambiar={alCambiar} />
      ) : opciones && seBusca(campo, todas!) ? (
        <Buscador
          marcas={marcas}
          opciones={opciones}
          siFalta={campo.ref && dondeSeAgrega(campo.ref)}
          valor={valor}
          alCambiar={alCambiar}
        />
      ) : opciones ? (
        <select {...comunes} onChange={({ target }) => alCambiar(target.value)}>
          <option value="">{campo.opciones && opcional ? "— Ninguno —" : "Seleccionar…"}</option>
          {opciones.map(opcion => (
            <option key={opcion.v} value={opcion.v}>
              {opcion.l}
            </option>
          ))}
        </select>
      ) : t === "textarea" ? (
        <textarea
          {...comunes}
          rows={3}
          maxLength={MAX_TEXTO}
          onChange={({ target }) => alCambiar(target.value)}
        />
      ) : t === "number" ? (
        <CampoCifra {...marcas} valor={valor} alCambiar={alCambiar} />
      ) : (
        <input
          {...comunes}
          type={t}
          maxLength={t === "text" ? MAX_TEXTO : undefined}
          onChange={({ target }) => alCambiar(target.value)}
        />
      )}
      {ayuda && <p className="campo-ayuda">{ayuda}</p>}
      {otro}
      {error}
    </div>
  );
}

export interface PropsFormulario {
  pedido: PedidoEditor;
  g: DocumentoGestion;
  hoy: string;
  inicioObra: string;
  ocupado: boolean;
  /** Por qué no se pudo guardar. */
  error: string;
  /** Por qué no se podrá, se escriba lo que se escriba. */
  impedimento: string;
  cerrar: () => void;
  /**
   * The form admits another submit once this promise settles, so it should last as long as the
   * saving does.
   */
  guardar: (valores: ValoresRegistro) => Promise<unknown>;
  /** Deja este formulario como está mientras se agrega lo que falta en una de sus listas. */
  agregar: (tabla: TablaG, nombre: string, campo: string, escrito: ValoresRegistro) => void;
}

/** Con su nombre y poco más ya se pueden elegir. */
const SE_AGREGAN: ReadonlySet<TablaG> = new Set([
  "personas",
  "equipos",
  "materiales",
  "almacenes",
  "frentes",
]);
/** La lista a la que le falta lo escrito. */
const porAgregar = ({ ref }: CampoRegistro, valor: unknown): TablaG | undefined =>
  ref && SE_AGREGAN.has(ref) && escritoFuera(valor) && (valor as { parecidas: number }).parecidas === 0
    ? ref
    : undefined;

export function FormularioRegistro(props: PropsFormulario) {
  const { pedido, g, hoy, inicioObra, ocupado, error, impedimento, cerrar, guardar, agregar } = props;
  const { titulo, campos, nota } = pedido;
  // Calculated once, on mount. Later changes in `g` or `hoy` do not move it, so what counts as
  // untouched stays the same while the form is open.
  const [limpio] = useState(() => valoresIniciales(pedido, { hoy, inicioObra }));
  // What was already written goes on top of the starting values but not into them, so it still
  // counts as a change when closing.
  const [valores, fijarValores] = useState({ ...limpio, ...pedido.escrito });
  /** El que ya se está corrigiendo. */
  const [atendido, atender] = useState("");
  const [problemas, fijarProblemas] = useState<ReadonlyMap<string, string>>(SIN_PROBLEMAS);
  // En lo que ya viene puesto, lo primero que se teclea lo borraría.
  const porLlenar = pedido.datos.id
    ? undefined
    : campos.find(({ k, opcional }) => !opcional && !(pedido.escrito?.[k] ?? limpio[k]));
  // A ref changes at once, whereas `ocupado` arrives with a later render; a quick second submit is
  // stopped by this one.
  const enviando = useRef(false);
  const formulario = useRef<HTMLFormElement>(null);
  const idFormulario = useId();
  // Compares by content, so typing something and then restoring it does not count as a change.
  const { pedirCierre, pregunta } = useDescarte(valores, () => !igualJson(valores, limpio), cerrar);

  // A save error is shown until the next edit, which marks it as attended; after that only
  // `impedimento`, if there is one, remains. Submitting clears the mark, so the same text can
  // appear again if the save fails for the same reason.
  const fallo = error !== atendido && error ? error : impedimento;

  /** Lo que ya escribió o eligió quien lo llena. */
  const escritos = useRef(new Set(Object.keys(valores).filter(k => valores[k] !== limpio[k])));
  /** Al corregir un registro, cada campo conserva lo suyo. */
  const alElegir = ({ k, ref }: CampoRegistro, valor: unknown, antes: ValoresRegistro): ValoresRegistro =>
    !ref || pedido.datos.id ? {} : completar(g, { campos, escritos: escritos.current }, k, valor, antes);
  const enviar = async (evento: FormEvent) => {
    evento.preventDefault();
    if (enviando.current || ocupado) return;
    // Only activities pass through `comoHito`. Its result is what gets validated and saved, while
    // the fields keep the values as typed.
    const completos = pedido.tabla === "actividades" ? comoHito(valores, limpio) : valores;
    const hallados = validarFormularioRegistro(campos, completos);
    fijarProblemas(hallados);
    // A `Map` keeps insertion order, so this is the first problem the validation recorded, or
    // `undefined` when there is none.
    const [primero] = hallados.keys();
    if (primero) return formulario.current?.querySelector<HTMLElement>(`[name="${primero}"]`)?.focus();
    // Comes before saving: with the old mark still in place, a repeated error with the same text
    // would stay hidden.
    atender("");
    enviando.current = true;
    try {
      await guardar(completos);
    } finally {
      // Also runs when `guardar` rejects, so the form can be submitted again.
      enviando.current = false;
    }
  };
  return (
    <Modal
      titulo={titulo}
      cerrarRotulo="Cerrar formulario"
      className="ges-formulario"
      alCerrar={() => {
        // Closing is ignored during a save; otherwise it goes through the discard question, the
        // same as the cancel button.
        if (!ocupado) pedirCierre();
      }}
      pie={
        pregunta || (
          <>
            <span className="ges-pie-nota">Los datos se validan antes de confirmarse.</span>
            <Boton disabled={ocupado} onClick={pedirCierre}>
              Cancelar
            </Boton>
            <button
              type="submit"
              form={idFormulario}
              className="btn primario"
              disabled={ocupado || impedimento !== ""}
              title={impedimento || undefined}
            >
              {ocupado ? "Validando…" : "Guardar registro"}
            </button>
          </>
        )
      }
    >
      {nota && <p className="dlg-explicacion">{nota}</p>}
      {fallo && (
        <p className="dlg-errores" role="alert">
          {fallo}
        </p>
      )}
      <form ref={formulario} id={idFormulario} className="campos dos-columnas" noValidate onSubmit={enviar}>
        {campos.map(campo => {
          // The table to which the typed name can be added, and only when no similar entry was
          // found: with even one, nothing is offered, since it may be the same thing written
          // differently.
          const falta = porAgregar(campo, valores[campo.k]);
          return (
            <Campo
              key={campo.k}
              g={g}
              campo={campo}
              valor={valores[campo.k]}
              problema={problemas.get(campo.k)}
              ayuda={ayudaDeCampo(g, campo, valores)}
              ajeno={escritoPorOtro(g, pedido, valores, campo.k)}
              intacto={valores[campo.k] === limpio[campo.k]}
              primero={campo === porLlenar}
              valores={valores}
              alAgregar={falta && (nombre => agregar(falta, nombre, campo.k, valores))}
              alCambiar={(valor, partidas) => {
                // Recorded before the update below, because `alElegir` passes this set to
                // `completar` so it knows which fields the user has already filled.
                escritos.current.add(campo.k);
                // Only the contract field sends `partidas`, and then `conPartida` supplies the
                // changes. In the other case the field's own value is spread last, so nothing
                // filled in along with it can replace what was just chosen. Both start from
                // `antes`, so two changes in a row do not lose each other.
                fijarValores(antes =>
                  partidas
                    ? { ...antes, ...conPartida(g, partidas, String(valor), antes, limpio) }
                    : { ...antes, ...alElegir(campo, valor, antes), [campo.k]: valor },
                );
                // Removes only this field's problem, on a new map so that React notices the
                // change; the others stay until the next submit.
                fijarProblemas(antes => new Map([...antes].filter(([k]) => k !== campo.k)));
                // Marks the current save error as attended, which hides it from the first edit on.
                atender(error);
              }}
            />
          );
        })}
      </form>
      {pedido.tabla === "actividades" && <AvisoAlcance g={g} actividad={valores} />}
    </Modal>
  );
}
