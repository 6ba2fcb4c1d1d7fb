// La pantalla del costo horario de equipos (HM): la tarifa por hora de cada máquina, posesión y operación.
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { useState } from "react";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { EstadoVacio } from "../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { NotaCompartida } from "../../kit/NotaCompartida";
import { NotasAviso } from "../../kit/NotasAviso";
import { TarjetaKpi } from "../../kit/TarjetaKpi";
import { useEstado } from "../../nucleo/estado";
import { formatoNumero, textoConteo } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { exportarPdf } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { type DatosEquiposHm, type FilaEquipoHm, porActualizar } from "./equipos/datos";
import { FormularioFicha } from "./equipos/FormularioFicha";
import { type BorradorFichaHm, borradorDeFicha, fichaHmNueva } from "./equipos/ficha";
import { operarHm, TITULO } from "./equipos/operar";
import { TablaEquipos } from "./equipos/TablaEquipos";
import "./equipos/equipos.css";

/**
 * Shows the hourly cost sheets of the machines and the actions that carry their rates to Recursos.
 * The outer component waits for the view; the inner one then receives loaded data and holds the
 * draft of the open form, shared by creation and editing. Header, cards and table all derive their
 * counts and buttons from the same rows, and the operations go through operarHm. With no rows, an
 * empty state offering the reference sheets takes the place of the cards and table.
 */
export function PantallaEquiposHm() {
  const { datos, error, recargar } = useVista("equipos_hm");
  // Called before the branch, even without data, because React hooks must run in the same order on
  // each render.
  useCabeceraVista(datos);
  // Data takes precedence over the error: a view that has data stays on screen and the waiting
  // panel is not used.
  return datos ? (
    <EquiposHm datos={datos} />
  ) : (
    <EsperaVista titulo={TITULO} error={error} recargar={recargar} />
  );
}

function EquiposHm({ datos }: { datos: DatosEquiposHm }) {
  const { filas, moneda, avisos, recursosEquipo } = datos;
  // The permission asked for is that of Recursos, not one named after this view.
  const editable = usePermisoEdicion("recursos");
  // Null means the form is closed. A blank draft from fichaHmNueva or one built from a row opens
  // the same form, and closing it sets null again.
  const [formulario, fijarFormulario] = useState<BorradorFichaHm | null>(null);
  return (
    <>
      <Cabecera datos={datos} editable={editable} alCrear={() => fijarFormulario(fichaHmNueva(datos))} />
      <NotaAyuda>
        Calcula la tarifa horaria <b>HM sin {etiquetaImpuesto()}</b> desagregando <b>Posesión</b>{" "}
        (depreciación + interés, seguros e impuestos sobre la Inversión Media Anual IMA) y <b>Operación</b>{" "}
        (combustible, lubricantes/filtros, neumáticos, mantenimiento/reparación y operador opcional), según
        metodología CAPECO / MTC. Si el Operador de Equipo Pesado ya figura como Mano de Obra en el APU, deje
        el <i>Factor operador = 0</i> para evitar doble conteo.
      </NotaAyuda>
      <NotaCompartida que="las fichas de costo horario" />
      <NotasAviso avisos={avisos} />
      {filas.length > 0 ? (
        <>
          <Tarjetas filas={filas} moneda={moneda} />
          <TablaEquipos
            filas={filas}
            moneda={moneda}
            editable={editable}
            alEditar={fila => fijarFormulario(borradorDeFicha(fila))}
          />
        </>
      ) : (
        <SinFichas editable={editable} />
      )}
      {formulario && (
        <FormularioFicha
          inicial={formulario}
          moneda={moneda}
          recursos={recursosEquipo}
          cerrar={() => fijarFormulario(null)}
        />
      )}
    </>
  );
}

interface PropsCabecera {
  datos: DatosEquiposHm;
  editable: boolean;
  /**
   * Takes no arguments: the parent builds the blank draft, so the header knows nothing about the
   * form.
   */
  alCrear: () => void;
}

/**
 * A row counts as linked when its resource code is not empty. Header and cards share this count so
 * that they cannot disagree.
 */
const vinculados = (filas: readonly FilaEquipoHm[]) => filas.filter(({ recursoCod }) => recursoCod).length;

function Cabecera({ datos: { filas, moneda, hhOperario }, editable, alCrear }: PropsCabecera) {
  // Decides opposite things: loading the reference sheets needs an empty list, while linking, the
  // PDF and the operator button need at least one sheet.
  const hayFichas = filas.length > 0;
  // Both enables the update button and labels it: 3 pending rows add "(3)", and 0 disables it and
  // drops the suffix.
  const pendientes = filas.filter(porActualizar).length;
  // Built even when hhOperario is null, but it reaches the screen just inside the button that
  // checks for null first.
  const traerHh = `Traer HH Operario (${moneda} ${formatoNumero(hhOperario)})`;
  return (
    <CabeceraPantalla
      titulo={TITULO}
      sub={`${textoConteo(filas.length, "ficha calculada", "fichas calculadas")} · ${textoConteo(vinculados(filas), "vinculada", "vinculadas")} a Recursos`}
    >
      <BotonMostrarAyuda />
      <Boton
        id="btn-hm-2026"
        disabled={!editable || hayFichas}
        onClick={() => operarHm({ op: "cargar2026" })}
      >
        Cargar referencia 2026
      </Boton>
      <Boton id="btn-hm-nueva" disabled={!editable} onClick={alCrear}>
        + Nueva máquina
      </Boton>
      {hhOperario !== null && hayFichas && (
        <Boton
          id="btn-hm-operario"
          disabled={!editable}
          title={`${traerHh} calculada en Mano de obra`}
          onClick={() => operarHm({ op: "sincronizarOperario" })}
        >
          {traerHh}
        </Boton>
      )}
      <Boton
        id="btn-hm-vincular"
        disabled={!editable || !hayFichas}
        onClick={() => operarHm({ op: "vincular" })}
      >
        Vincular con Recursos
      </Boton>
      <Boton
        id="btn-hm-aplicar"
        variante="primario"
        disabled={!editable || pendientes === 0}
        onClick={() => operarHm({ op: "aplicar" })}
      >
        Actualizar tarifas HM en Recursos{pendientes > 0 && ` (${pendientes})`}
      </Boton>
      <SeparadorCabecera />
      <Boton id="btn-hm-pdf" icono="pdf" disabled={!hayFichas} onClick={() => exportarPdf("equipos_hm")}>
        Memoria de cálculo
      </Boton>
    </CabeceraPantalla>
  );
}

/**
 * Precondition: the list is not empty, since 0 / 0 would give NaN. The cards meet it because they
 * are drawn when there is at least one row. For 10 and 20 the result is 30 / 2 = 15.
 */
const media = (importes: readonly number[]) => importes.reduce((a, b) => a + b, 0) / importes.length;

/**
 * The averages are simple ones: each sheet weighs the same, whatever use the machine has in the
 * budget. The pending count uses the same porActualizar test as the header, so the card and the
 * update button agree.
 */
function Tarjetas({ filas, moneda }: Pick<DatosEquiposHm, "filas" | "moneda">) {
  const pendientes = filas.filter(porActualizar).length;
  // Takes the amounts already extracted from the rows, so one function formats both possession and
  // operation.
  const porHora = (importes: readonly number[]) => `${moneda} ${formatoNumero(media(importes))} / hm`;
  return (
    <div className="hm-tarjetas">
      <TarjetaKpi
        etq="Equipos calculados"
        valor={filas.length}
        sub={`${vinculados(filas)} vinculados con Recursos`}
      />
      <TarjetaKpi
        etq="Posesión media (CP)"
        valor={porHora(filas.map(({ posesionHm }) => posesionHm))}
        sub="Depreciación + IMA (interés y seguros)"
      />
      <TarjetaKpi
        etq="Operación media (CO)"
        valor={porHora(filas.map(({ operacionHm }) => operacionHm))}
        sub="Combustible, lubricantes, llantas y mant."
      />
      <TarjetaKpi
        etq="Pendientes por sincronizar"
        valor={<span className={pendientes > 0 ? "est-info" : "est-ok"}>{pendientes}</span>}
        sub={pendientes > 0 ? "Listos para aplicar a Recursos" : "Catálogo Recursos al día"}
      />
    </div>
  );
}

/**
 * Without edit permission the button is left out here, whereas the header shows its buttons
 * disabled. Both load buttons send the same cargar2026 operation.
 */
function SinFichas({ editable }: { editable: boolean }) {
  // The work counts as shared when it has a cloud obraId; a missing nube gives false. In that case
  // the text warns that sheets loaded here would replace tariffs calculated by someone else, and
  // the button loses its primary style.
  const compartida = useEstado(e => !!e.obra.nube?.obraId);
  return (
    <EstadoVacio titulo={`Sin fichas de costo horario HM${compartida ? " en este equipo" : ""}`}>
      <p>
        {compartida
          ? "Si otra persona ya calculó con las suyas las tarifas de esta obra, siga en su equipo: las que cargue aquí las reemplazan al pasarlas a Recursos."
          : "Cargue las 7 fichas referenciales de maquinaria pesada y liviana 2026 o cree una máquina propia para sustentar sus precios unitarios y transferirlos a Recursos."}
      </p>
      {editable && (
        <Boton
          id="btn-hm-vacio-2026"
          variante={compartida ? undefined : "primario"}
          onClick={() => operarHm({ op: "cargar2026" })}
        >
          Cargar catálogo referencial 2026 (7 equipos)
        </Boton>
      )}
    </EstadoVacio>
  );
}
