// El formulario guiado: un registro a la vez, solo con los campos que le corresponden.

import { mensajeDe } from "@marevia/shared/base/errores";
import { TABLES } from "@marevia/shared/catalogo";
import { type FormEvent, useEffect, useRef, useState } from "react";
import { estaVacio } from "../grilla/celda";
import type { FilaGrilla, FilaParcial } from "../grilla/tipos";
import { Boton } from "../kit/Boton";
import { Modal } from "../kit/Modal";
import { useDescarte } from "../kit/useDescarte";
import { mostrarAviso } from "../nucleo/avisos";
import { useEstado } from "../nucleo/estado";
import { formatoNumero } from "../nucleo/formato";
import { invocar } from "../nucleo/puente";
import { guardarViendo, versionVista } from "../nucleo/reemplazo";
import { ayudaCampo } from "./ayuda-campos";
import { CampoAlta } from "./CampoAlta";
import {
  type Codigos,
  camposAlta,
  type ErroresAlta,
  leerFormulario,
  primerCampoVacio,
  repetidas,
  sinCambios,
  soloLoCambiado,
  valoresIniciales,
} from "./fila-alta";
import {
  CAMPO_UNICO_ALTA,
  CON_CIERRES,
  campoObligatorio,
  campoVisible,
  elegirRecurso,
  naceBorrador,
  type TablaAlta,
  TITULO_ALTA,
  type ValoresAlta,
} from "./reglas-alta";
import { excesoAvance, SaldoAvance, useSaldoAvance } from "./SaldoAvance";
import { useUnidades } from "./useUnidades";
import "./tabla.css";

/**
 * `inicial` and `preseleccion` both fill fields at the start, but a key present in `inicial` also
 * locks its field, whatever its value.
 */
interface PropsAltaFlujo {
  tabla: TablaAlta;
  /** Códigos que ofrece la cabecera de la vista, por tabla de origen. */
  opciones: Codigos;
  /** Valores que quien abre el formulario fija y el usuario no cambia. */
  inicial?: ValoresAlta;
  /** Valores propuestos, que sí puede cambiar. */
  preseleccion?: ValoresAlta;
  /** El registro que se edita; sin él, es uno nuevo. */
  registro?: FilaGrilla;
  /** Lo que el usuario ya había escrito antes de salir a crear o traer un insumo. */
  escrito?: ValoresAlta;
  /**
   * Called directly after a successful save; any other exit goes through the discard question
   * first.
   */
  cerrar: () => void;
  /** Con `estaba` falso viene entera. */
  guardar: (fila: FilaParcial, estaba?: boolean) => Promise<boolean>;
  /**
   * Receives everything typed so far, so that whoever opens the other form can hand it back later
   * as `escrito`.
   */
  onCrearRecursoDesdeApu?: (escrito: ValoresAlta) => void;
  onBibliotecaDesdeApu?: (escrito: ValoresAlta) => void;
}

const AVISO_EXCESO_MS = 12_000;
/**
 * The remaining tables never show the preview button, so `verPrevia` does not run for them.
 */
const CON_VISTA_PREVIA: ReadonlySet<TablaAlta> = new Set(["apu", "metrados", "modificaciones"]);

/**
 * Keeps all fields as text in `valores` and turns them into a row only on preview or save, through
 * `leerFormulario`. Saving goes from `enviar` to `intentarGuardar`, which returns the errors to
 * show, or an empty object once it has saved and closed. The values are never cleared on failure,
 * so the user can correct them and try again.
 */
export function AltaFlujo(props: PropsAltaFlujo) {
  const { tabla, opciones: codigos, inicial, preseleccion, registro, cerrar, guardar } = props;
  const formulario = useRef<HTMLFormElement>(null);
  // Undefined while there is no header; spreading that, or false, adds nothing to the proposed
  // values.
  const conCierres = useEstado(e => e.cab?.periodos.some(({ estado }) => estado === "Cerrado"));
  // `preseleccion` comes last, so it wins over what a work with closed periods proposes for the
  // same field.
  const propuesto = { ...(conCierres && CON_CIERRES[tabla]), ...preseleccion };
  // Computed on the first render only. It is the baseline for deciding whether there is something
  // to discard, so it must not move when the props change later.
  const [limpio] = useState(() => valoresIniciales(tabla, propuesto, inicial, registro));
  // What was typed earlier goes on top of the baseline but not into it, so it still counts as
  // unsaved when closing.
  const [valores, fijarValores] = useState<ValoresAlta>({ ...limpio, ...props.escrito });
  const [errores, fijarErrores] = useState<ErroresAlta>({});
  const [previa, fijarPrevia] = useState<Record<string, unknown> | null>(null);
  const [guardando, fijarGuardando] = useState(false);
  // The function is passed uncalled, so React runs it once and keeps the version seen on opening.
  // Reading it at save time would claim that the user had seen changes that arrived while typing.
  const [alAbrir] = useState(versionVista);
  const [intentos, fijarIntentos] = useState(0);
  const unidadDe = useUnidades(tabla);
  const nombres: Codigos = useEstado(e => e.nombres) ?? {};
  // Fixed at the start; recalculated on each render, the field marked for focus would change as
  // the user fills them in.
  const [primero] = useState(() => primerCampoVacio(tabla, valores, inicial));

  const esAvance = tabla === "avances";
  // Hooks cannot be called conditionally, so this runs for every table and the flag tells it
  // whether it applies.
  const saldo = useSaldoAvance(esAvance, valores.fecha ?? "", valores.par ?? "");
  // El registro que se corrige ya está en el saldo solo si sigue en la misma partida y su período cuenta.
  const contado =
    registro && saldo && valores.par === registro.par && Number(registro.per) <= saldo.per ? registro : null;
  // Only informs: it is shown while typing and again after saving, but never prevents the save.
  const exceso = esAvance ? excesoAvance(valores.cant, saldo, contado) : null;

  const titulo = registro ? `Editar ${TABLES[tabla].label.toLocaleLowerCase("es")}` : TITULO_ALTA[tabla];
  const borrador = !registro && naceBorrador(tabla);
  // True for any state that begins with "Aprobado", and only in tables whose records start as
  // drafts. A new record has no state, so it gives false.
  const yaAprobado = naceBorrador(tabla) && /^Aprobado/.test(String(registro?.estado ?? ""));

  const cambiar = (clave: string, valor: string) => {
    // Choosing the resource in "apu" may touch other fields too, so `elegirRecurso` returns the
    // whole set of values. The other fields replace just their own key.
    fijarValores(antes =>
      tabla === "apu" && clave === "rec"
        ? elegirRecurso(antes, valor, unidadDe)
        : { ...antes, [clave]: valor },
    );
    // Removes the error of the edited field only; the others and `general` stay until the errors
    // are set again.
    fijarErrores(({ [clave]: _, ...resto }) => resto);
    // The preview was calculated with the previous values and no longer matches the form.
    fijarPrevia(null);
  };

  // Tras un intento fallido, el foco va al primer campo por corregir.
  // biome-ignore lint/correctness/useExhaustiveDependencies: cada intento lo lleva de nuevo.
  useEffect(() => {
    // Depends on the attempt count and not on `errores`: otherwise, correcting one field would
    // clear its error and pull the focus to the next one in the middle of typing.
    formulario.current?.querySelector<HTMLElement>("[aria-invalid]")?.focus();
  }, [intentos]);

  const { pedirCierre, pregunta } = useDescarte(valores, () => !sinCambios(tabla, valores, limpio), cerrar);

  const verPrevia = async () => {
    const { fila, errores: hallados } = leerFormulario({ tabla, valores, codigos, registro }, false);
    const [primero] = Object.entries(hallados);
    // Shows one problem at a time here, while saving shows them all together.
    if (primero) return fijarErrores(Object.fromEntries([primero]));
    try {
      fijarPrevia(await invocar<Record<string, unknown>>("datos:previsualizar", { tabla, fila }));
    } catch (error) {
      fijarErrores({ general: mensajeDe(error) });
    }
  };

  /** Da los errores que impiden guardar; ninguno si se guardó. */
  const intentarGuardar = async (): Promise<ErroresAlta> => {
    const { fila, errores: hallados } = leerFormulario({ tabla, valores, codigos, registro }, true);
    // La pantalla puede mostrar solo una parte de la tabla, y el registro pudo cambiar desde que se abrió.
    const seCompara = registro || CAMPO_UNICO_ALTA[tabla];
    // The list is requested only to edit or to check a field that cannot repeat. A new record in
    // another table skips the trip and compares against an empty list.
    const todas = seCompara ? await invocar<FilaGrilla[]>("datos:listar", { tabla }) : [];
    // If both checks mark the same field, the message about repetition is the one that remains,
    // because it is spread last.
    const errores = { ...hallados, ...repetidas({ tabla, valores, registro }, todas) };
    if (Object.keys(errores).length > 0) return errores;
    // Si otro lo borró, vuelve entero.
    const ahora = registro && todas.find(({ id }) => id === registro.id);
    // The comparison is with the record as it was opened, not with the one just listed. If it had
    // columns A and B and the user changed A, a change to B made meanwhile by someone else is not
    // sent back to its old value.
    const porGuardar = ahora ? soloLoCambiado(fila, registro) : fila;
    // If the form opened at version 7 and the screen is now at 9, the request goes out with 7.
    // That version holds only while `guardar` runs synchronously: its request has to start before
    // its first `await`, because `guardarViendo` clears the version as soon as it gets the
    // promise.
    if (!(await guardarViendo(alAbrir, () => guardar(porGuardar, !!ahora)))) {
      return { general: "No se pudo guardar. Revise el aviso; sus datos siguen en el formulario." };
    }
    // Comes after the save, when the form is about to close and can no longer show the excess
    // itself.
    if (exceso) mostrarAviso("aviso", exceso.texto, exceso.detalle, { duracion: AVISO_EXCESO_MS });
    // Goes straight to `cerrar`: `pedirCierre` would compare with the baseline and ask about
    // discarding what has just been saved.
    cerrar();
    return {};
  };

  const enviar = async (evento: FormEvent) => {
    evento.preventDefault();
    // Stops a second submission while the first is still waiting, which could register a new row
    // twice.
    if (guardando) return;
    fijarGuardando(true);
    let hallados: ErroresAlta;
    try {
      hallados = await intentarGuardar();
    } catch {
      // Covers whatever was thrown, be it by the listing or by the save. A `guardar` that answers
      // false does not come through here and has its own message.
      hallados = {
        general:
          "No se pudo guardar. Sus datos siguen aquí; revise la conexión con la obra e intente nuevamente.",
      };
    }
    fijarGuardando(false);
    // Replaces the previous errors completely, so those already corrected disappear and a success
    // leaves none.
    fijarErrores(hallados);
    fijarIntentos(n => n + 1);
  };

  // The order matters: the saving state hides the rest, and an edited record never reads as a
  // draft, since `borrador` requires a new one.
  const rotuloEnviar = guardando
    ? "Guardando…"
    : registro
      ? "Guardar cambios"
      : borrador
        ? "Guardar borrador"
        : TITULO_ALTA[tabla];

  // Fields that do not apply are left out of the drawing, but their values remain in `valores` and
  // come back if the field is shown again. The discard question takes the place of the footer
  // buttons, so nothing can be submitted from them while it is being asked.
  return (
    <Modal
      titulo={titulo}
      alCerrar={() => {
        // While saving, the close request is ignored: the form has to remain to show the error if
        // the save fails.
        if (!guardando) pedirCierre();
      }}
      cerrarRotulo="Cerrar formulario"
      className="alta"
    >
      <form ref={formulario} onSubmit={enviar} noValidate>
        <p className="alta-marca">REGISTRO GUIADO</p>
        <p>Complete los campos obligatorios. La tabla sigue disponible para editar rápidamente.</p>
        {borrador && (
          <p>
            Se guardará como <b>Borrador</b>. Revise los datos y apruebe el registro desde la tabla cuando
            corresponda.
          </p>
        )}
        <div className="campos dos-columnas">
          {camposAlta(tabla)
            .filter(({ key }) => campoVisible(tabla, key, valores))
            .map(campo => (
              <CampoAlta
                key={campo.key}
                campo={campo}
                valor={valores[campo.key] ?? ""}
                codigos={codigos[campo.fuente ?? ""]}
                nombres={nombres[campo.fuente ?? ""]}
                obligatorio={campoObligatorio(tabla, campo.key, valores)}
                ayuda={ayudaCampo(tabla, campo)}
                error={errores[campo.key]}
                conFoco={campo.key === primero}
                bloqueado={guardando || Boolean(inicial && campo.key in inicial)}
                alCambiar={cambiar}
              />
            ))}
        </div>
        {tabla === "apu" && <OtroInsumo {...props} valores={valores} bloqueado={guardando} />}
        {esAvance && <SaldoAvance saldo={saldo} exceso={exceso} />}
        {yaAprobado && (
          <p className="est-rev">
            Este registro ya está aprobado. Guardar cambios afecta el cálculo del período abierto; compruebe
            el sustento antes de continuar.
          </p>
        )}
        {CON_VISTA_PREVIA.has(tabla) && (
          <section className="alta-bloque">
            <Boton onClick={verPrevia} disabled={guardando}>
              Ver resultado antes de guardar
            </Boton>
            {previa && <ValoresPrevios previa={previa} />}
            <p className="campo-ayuda">Vista previa del cálculo. No guarda ni aprueba el registro.</p>
          </section>
        )}
        {errores.general && (
          <p className="campo-error" role="alert">
            {errores.general}
          </p>
        )}
        <footer className="alta-pie">
          {pregunta || (
            <>
              <span>Después, guarde la obra con Ctrl+S.</span>
              <Boton onClick={pedirCierre} disabled={guardando}>
                Cancelar
              </Boton>
              <Boton tipo="submit" variante="primario" disabled={guardando}>
                {rotuloEnviar}
              </Boton>
            </>
          )}
        </footer>
      </form>
    </Modal>
  );
}

function OtroInsumo({
  onCrearRecursoDesdeApu,
  onBibliotecaDesdeApu,
  valores,
  bloqueado,
}: PropsAltaFlujo & { valores: ValoresAlta; bloqueado: boolean }) {
  // Without either way out the question itself is left out, not only its buttons.
  if (!onCrearRecursoDesdeApu && !onBibliotecaDesdeApu) return null;
  return (
    <p className="alta-insumo">
      ¿No está el insumo?
      {onCrearRecursoDesdeApu && (
        <Boton
          id="btn-apu-crear-insumo"
          chico
          onClick={() => onCrearRecursoDesdeApu(valores)}
          disabled={bloqueado}
        >
          + Crear nuevo insumo aquí
        </Boton>
      )}
      {onBibliotecaDesdeApu && (
        <Boton
          id="btn-apu-biblioteca-insumo"
          chico
          onClick={() => onBibliotecaDesdeApu(valores)}
          disabled={bloqueado}
        >
          Elegir de biblioteca
        </Boton>
      )}
    </p>
  );
}

/**
 * An empty value is announced as pending. For the rest, when `formatoNumero` gives nothing back
 * the value is shown as plain text.
 */
const textoPrevio = (valor: unknown) =>
  estaVacio(valor) ? "Por completar" : formatoNumero(valor) || String(valor);

/**
 * The keys of the reply are used directly as labels, so the main process decides what is listed
 * and how it is called.
 */
const ValoresPrevios = ({ previa }: { previa: Record<string, unknown> }) => (
  <dl className="alta-valores">
    {Object.entries(previa).map(([rotulo, valor]) => (
      <div key={rotulo}>
        <dt>{rotulo}</dt>
        <dd>{textoPrevio(valor)}</dd>
      </div>
    ))}
  </dl>
);
