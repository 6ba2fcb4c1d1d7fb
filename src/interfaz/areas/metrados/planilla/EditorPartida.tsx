// La planilla de una partida: qué se mide, sus filas y su total.

import type { FormaPlanilla } from "@marevia/shared/metrados/metrados-planilla";
import { useRef, useState } from "react";
import type { ApiGrilla } from "../../../grilla/tipos";
import { Boton } from "../../../kit/Boton";
import { BotonIa } from "../../../kit/BotonIa";
import { CampoAutoguardado } from "../../../kit/CampoAutoguardado";
import { eliminarSiConfirma } from "../../../kit/dialogos";
import { pedirIa } from "../../../nucleo/estado";
import { numeroOGuion, textoConteo } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { CampoDescripcion } from "../arbol/CampoDescripcion";
import { esPartida, rutaDe } from "../arbol/nodos";
import { type DatosMetrados, type NodoMetrados, operar, type PlanillaPartida } from "../datos";
import { EditorPlanilla } from "./EditorPlanilla";
import { EsquemaArea, tieneEsquema } from "./EsquemaArea";
import { esGrupo, textoContextoFila } from "./filas";
import { planillaMetrados } from "./metrados";
import { grupoDestino } from "./operaciones";
import { calcularEstribos, pasarAceroAnterior, pasarMetradoDirecto, vincularPartida } from "./operar-partida";
import { ResumenAcero } from "./ResumenAcero";
import { useEnCurso } from "./useEnCurso";

/**
 * Name and measuring rule that Cabecera shows for the forma of the planilla. Being a full Record,
 * a forma added to FormaPlanilla does not compile until it has its text here.
 */
const FORMAS: Readonly<Record<FormaPlanilla, readonly [nombre: string, regla: string]>> = {
  lin: ["Longitud (m)", "N° veces × largo. Sin largo, escriba la cantidad directa en Parcial."],
  area: [
    "Área (m2)",
    "N° veces × las dos medidas que escriba (largo × ancho o largo × alto). Sin medidas, cantidad directa en Parcial.",
  ],
  vol: ["Volumen (m3)", "N° veces × largo × ancho × alto. Sin medidas, cantidad directa en Parcial."],
  secc: ["Secciones (m3)", "N° veces × distancia × (área inicial + área final) / 2."],
  acero: [
    "Planilla de acero",
    "N° elementos × N° piezas × longitud por pieza; el peso se calcula por diámetro: longitud total × kg/m.",
  ],
  cant: ["Cantidad", "N° veces × cantidad."],
};

/**
 * The keys must match the button labels that EditorPlanilla looks up, accents and spaces included.
 * The prop type is partial and keyed by string, so a mistyped key compiles and the button just
 * loses its tooltip. "Fila" also serves the button labelled "Barra" in steel planillas.
 */
const AYUDAS = {
  Fila: "Agrega una fila en el grupo de la fila seleccionada",
  Grupo: "Subtítulo (piso, eje, elemento) con N° de veces y subtotal",
  Descuento: "Marca o desmarca las filas seleccionadas como descuento",
  "Mover a grupo": "Mueve las filas seleccionadas a otro grupo",
  Factor: "Columna Factor (losas aligeradas, esponjamiento…)",
  "Ganchos y empalmes": "Columnas N° de ganchos y N° de empalmes (longitudes de la Tabla de acero)",
  "Solo Ø usados": "Ocultar columnas de diámetros sin metrado en esta partida",
  "Eliminar filas": "Eliminar las filas seleccionadas (un grupo, con sus filas)",
};

/**
 * Only the code is inserted. The rows are not part of the text, which is why it asks for the
 * planilla to be consulted.
 */
const pedidoRevision = (cod: string): string =>
  `Revise los metrados con valores atípicos. Empiece por ${cod} y consulte su planilla y las partidas. Respete el total calculado, los metrados directos y el peso por diámetro en acero. Distinga datos faltantes de ceros. No compare trabajos distintos solo por usar la misma unidad, ni cantidades con rendimientos diarios. Califique un valor de atípico solo si tiene una referencia equivalente. No deduzca errores de valorización ni sugiera copiar cantidades sin sustento. Indique qué verificó y qué falta verificar.`;

/**
 * Both Cabecera and EditorPartida take these props, but Cabecera receives the planilla that
 * useEnCurso returns, not the one that came from outside.
 */
interface PropsPartida {
  planilla: PlanillaPartida;
  datos: DatosMetrados;
}

/**
 * The first entry must stay first: the select gives position 0 an empty value, which is saved as
 * null and means no explicit choice. The others are stored with this very text, so rewording one
 * changes the saved value.
 */
const PLANTILLAS: readonly string[] = ["Según la unidad", "Medidas", "Secciones", "Acero", "Cantidad"];

/**
 * The state of the partida itself comes before the count of row errors, so with both present just
 * the former is seen. An empty est or "OK" falls through to that count.
 */
function EstadoPartida({ partida: { est }, errores }: PlanillaPartida) {
  if (est && est !== "OK") {
    // Some states already begin with "Revisar"; the check avoids "Revisar: Revisar…".
    const texto = est.startsWith("Revisar") ? est : `Revisar: ${est}`;
    return (
      <span className="insignia est-rev" title={texto}>
        {texto}
      </span>
    );
  }
  return errores > 0 ? (
    <span className="insignia est-rev">{errores} por revisar</span>
  ) : (
    <span className="insignia est-ok">Sin observaciones</span>
  );
}

/**
 * The identity of the partida and what can be changed about it: description, unit, plantilla,
 * order and existence. These edits go to the partida, not to the rows of its planilla.
 */
function Cabecera({ planilla, datos }: PropsPartida) {
  const { partida, forma, filas } = planilla;
  const { id, item, cod, esp, und, plantilla, referencias } = partida;
  // A different permission from the one for the rows: a user may be able to fill in the planilla
  // and still see this header as read-only.
  const editable = usePermisoEdicion("partidas");
  // First takes the field and its label, then the value, so the result can be handed straight to
  // CampoAutoguardado. Blank text is saved as null: "  " clears the unit instead of storing
  // spaces.
  const guardar = (campo: string, etiqueta: string) => (valor: string) =>
    guardarEnTabla("partidas", [{ id, [campo]: valor.trim() || null }], etiqueta, true);
  const [nombre, regla] = FORMAS[forma];
  // Having rows has two effects here: the unit turns into plain text, and the partida can't be
  // deleted until they are gone.
  const conFilas = filas.length > 0;
  return (
    <header className="met-cab">
      <Ruta arbol={datos.arbol} partida={partida} />
      <div className="met-titulo">
        <b>{item}</b>
        <CampoDescripcion nodo={partida} editable={editable} />
        <span className="met-total num">
          {numeroOGuion(partida.met)} {und}
        </span>
        <EstadoPartida {...planilla} />
      </div>
      <div className="met-datos">
        <span className="met-codigo" title={`Código ${cod} · ${esp}`}>
          Código {cod} · {esp}
        </span>
        <span className="met-dato">
          Unidad{" "}
          {editable && !conFilas ? (
            <CampoAutoguardado
              valor={und ?? ""}
              guardar={guardar("und", "Unidad de la partida")}
              contexto={id}
              ariaLabel="Unidad"
            />
          ) : (
            <b
              title={
                conFilas
                  ? "La unidad se cambia en Partidas y APU, o aquí cuando la planilla está vacía"
                  : undefined
              }
            >
              {und ?? "—"}
            </b>
          )}
        </span>
        <label className="met-dato">
          Planilla{" "}
          <select
            value={plantilla ?? ""}
            disabled={!editable}
            onChange={evento => guardar("plantilla", "Planilla de la partida")(evento.target.value)}
          >
            {PLANTILLAS.map((opcion, i) => (
              <option key={opcion} value={i === 0 ? "" : opcion}>
                {opcion}
              </option>
            ))}
          </select>
        </label>
        {editable && (
          <MoverOEliminar
            partida={partida}
            contrato={datos.contrato}
            motivo={motivoDe(conFilas, referencias)}
          />
        )}
      </div>
      <p className="met-regla" title={regla}>
        {nombre}: {regla}
      </p>
    </header>
  );
}

/**
 * Cabecera uses this constant although it is declared further down; that works because it is read
 * when rendering, once the module has loaded. An empty route draws nothing, so no blank paragraph
 * is left.
 */
const Ruta = ({ arbol, partida }: { arbol: readonly NodoMetrados[]; partida: NodoMetrados }) => {
  const ruta = rutaDe(arbol, partida);
  return ruta === "" ? null : (
    <p className="met-ruta" title={ruta}>
      {ruta}
    </p>
  );
};

/** Por qué no se puede eliminar la partida. */
const motivoDe = (conFilas: boolean, referencias: readonly string[]): string | undefined =>
  referencias.length > 0
    ? `Se usa en ${referencias.join(", ")}: se elimina en Partidas y APU`
    : conFilas
      ? "Primero elimine sus filas"
      : undefined;

/**
 * An undefined motivo is what enables deletion; any text disables the button and becomes its
 * tooltip. References are reported before rows, since removing the rows would not be enough there.
 */
interface PropsMover {
  partida: NodoMetrados;
  contrato: boolean;
  motivo: string | undefined;
}

function MoverOEliminar({ partida: { id, item, desc }, contrato, motivo }: PropsMover) {
  // Shared properties of both buttons, so they are locked together when there is a contractual
  // base and then explain where to change the order instead.
  const mover = (dir: 1 | -1, ayuda: string) => ({
    chico: true,
    disabled: contrato,
    title: contrato ? "Con base contractual, el orden se cambia en Partidas y APU" : ayuda,
    // -1 moves up and 1 moves down, as the two buttons below pass it.
    onClick: () => operar({ op: "mover", id, dir }),
  });
  const eliminar = async () => {
    const texto = `¿Eliminar la partida ${item} ${desc} de la obra? Ctrl+Z deshace.`;
    // The operation is handed over as a callback, so nothing is deleted by building the question.
    // The button is disabled while there is a motivo, so this is not reached from it in that case.
    await eliminarSiConfirma("Eliminar partida", texto, () =>
      operar({ op: "eliminar", id }, "Partida eliminada."),
    );
  };
  return (
    <span className="met-mover-partida">
      <Boton {...mover(-1, "Subir la partida")}>Subir</Boton>
      <Boton {...mover(1, "Bajar la partida")}>Bajar</Boton>
      <Boton
        chico
        disabled={motivo !== undefined}
        title={motivo ?? "Eliminar la partida (también de Partidas y APU)"}
        onClick={eliminar}
      >
        Eliminar
      </Boton>
    </span>
  );
}

/**
 * Joins the header, the grid and the extras that depend on the forma: the drawing for area, the
 * summary by diameter for steel. A direct metrado (metd not null) changes several things together:
 * it shows the band, stops new rows through sinNuevas and disables linking to another partida. The
 * band offers the transfer to the planilla that lifts those limits, if the user can edit. Keep
 * these conditions in step when changing one.
 */
export function EditorPartida({ planilla: recibida, datos }: PropsPartida) {
  // From here on everything reads the planilla returned by the hook, not recibida. alEscribir
  // closes the loop: the grid reports the ids of the rows being written through EditorPlanilla,
  // and the hook takes them in.
  const [planilla, alEscribir] = useEnCurso(recibida);
  // A positive aceroAnterior, together with the edit permission, is what makes ResumenAcero
  // receive its convertir action.
  const { partida, forma, filas, errores, diametros, aceroAnterior } = planilla;
  const { cod, item, und, met, metd, plantilla } = partida;
  // The operations ask for a string, while a node may have no code. The row defaults keep the
  // original cod, so null is not turned into empty text there.
  const codigo = cod ?? "";
  // Governs the rows and the actions on them; the header asks for its own permission on partidas.
  const editable = usePermisoEdicion("metrados");
  const grilla = useRef<ApiGrilla>(null);
  // Keeps the id rather than the row, so the drawing follows the current values of that row after
  // each change instead of a stale copy.
  const [elegida, elegir] = useState("");
  const [verEsquema, abrirEsquema] = useState(true);
  // Without a selection, or when the selected row no longer exists, it falls back to the first row
  // that is not a group. If a group is selected, it stays the current one and no drawing appears,
  // because tieneEsquema rejects groups.
  const actual = filas.find(({ id }) => id === elegida) ?? filas.find(fila => !esGrupo(fila));
  const total = `${numeroOGuion(met)} ${und ?? ""}`;

  // The form in which the grid and the operations take a planilla. It is built again on each
  // render, so the buttons below act on the latest rows.
  const abierta = planillaMetrados(filas, forma, plantilla, codigo);
  // Read at the moment of the click, since the selection lives in the grid and not in this
  // component's state. Before the grid is mounted it gives an empty list.
  const elegidas = () => grilla.current?.filasSeleccionadas() ?? [];
  // The candidates leave out titles and the partida itself, which could otherwise be linked to its
  // own total. The first selected row decides the group; with no selection, grupoDestino receives
  // undefined.
  const vincular = () =>
    vincularPartida(
      codigo,
      datos.arbol.filter(nodo => esPartida(nodo) && nodo.id !== partida.id),
      grupoDestino(abierta, elegidas()[0]),
    );

  return (
    <section className="met-editor" aria-label={`Planilla de ${item}`}>
      <Cabecera planilla={planilla} datos={datos} />
      {metd !== null && (
        <div className="banda">
          <p className="banda-nota est-rev">
            Esta partida usa metrado directo: {numeroOGuion(metd)} {und} (registrado en Partidas y APU).{" "}
            {filas.length > 0 && "Además tiene filas de planilla: el programa no usa ambos."}
          </p>
          {editable && (
            <Boton chico onClick={() => pasarMetradoDirecto(codigo, item)}>
              Pasar a la planilla
            </Boton>
          )}
        </div>
      )}
      <EditorPlanilla
        planilla={abierta}
        id="metrados"
        tabla="metrados"
        contextoNueva={partida.id}
        valoresNueva={{ par: cod }}
        editable={editable}
        sinNuevas={
          metd === null
            ? undefined
            : "Para medirla fila por fila, pase antes el metrado directo a la planilla."
        }
        sectores={datos.sectores}
        eligeDiametros
        ayudas={AYUDAS}
        contexto={fila => textoContextoFila(fila, forma, und)}
        grilla={grilla}
        alElegir={({ id }) => elegir(id)}
        alEscribir={alEscribir}
      >
        {forma === "acero" ? (
          <Boton
            chico
            title="Calcula el N° de estribos con la luz libre y la distribución"
            onClick={() => calcularEstribos(abierta, elegidas())}
          >
            Estribos
          </Boton>
        ) : (
          <Boton
            chico
            disabled={metd !== null}
            title="Metrado igual al de otra partida × factor (pintura = tarrajeo)"
            onClick={vincular}
          >
            Vincular a otra partida
          </Boton>
        )}
        <BotonIa chico onClick={() => pedirIa(pedidoRevision(codigo), "revisar_atipicos")}>
          Revisar con IA
        </BotonIa>
      </EditorPlanilla>
      {forma === "area" && tieneEsquema(actual) && (
        <EsquemaArea fila={actual} und={und} abierto={verEsquema} alAbrir={abrirEsquema} />
      )}
      {forma === "acero" && (
        <ResumenAcero
          diametros={diametros}
          und={und}
          convertir={
            editable && aceroAnterior > 0 ? () => pasarAceroAnterior(codigo, und, datos.contrato) : undefined
          }
        />
      )}
      <footer className="met-pie">
        <span>
          Total de la partida {item}: <b>{total}</b>
        </span>
        {errores > 0 && (
          <span className="est-rev">
            {textoConteo(errores, "fila", "filas")} por revisar (columna Observación)
          </span>
        )}
        <span className="met-pista">
          Pegue desde Excel: una fila solo con texto crea un grupo; un valor negativo, un descuento.
        </span>
      </footer>
    </section>
  );
}
