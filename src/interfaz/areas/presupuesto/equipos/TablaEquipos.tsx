// La tabla de costos horarios: posesión, operación y tarifa HM de cada máquina, y el recurso al que se vincula.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { useState } from "react";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { pedirConfirmacion } from "../../../kit/dialogos";
import { formatoNumero, numeroOGuion } from "../../../nucleo/formato";
import { type FilaEquipoHm, porActualizar } from "./datos";
import { operarHm } from "./operar";

/**
 * The deletion is sent only after the user accepts the dialog. The result of operarHm is not used,
 * because it already shows the message of a successful operation and returns false for the rest.
 */
async function borrar({ id, codigo, nombre }: FilaEquipoHm) {
  const texto = `¿Eliminar la ficha ${codigo} (${nombre})? Esta operación no se puede deshacer con Ctrl+Z.`;
  if (await pedirConfirmacion("Eliminar ficha HM", texto, "Eliminar", true)) {
    await operarHm({ op: "borrarFicha", id });
  }
}

interface PropsTabla {
  filas: readonly FilaEquipoHm[];
  moneda: string;
  /**
   * When false, the edit and delete buttons are disabled and an unlinked row shows no button to
   * create its resource.
   */
  editable: boolean;
  alEditar: (fila: FilaEquipoHm) => void;
}

/**
 * Draws one FilaTabla for each ficha and binds alEditar to its row. The key is the ficha id, not
 * the position, so the state held inside a row, such as a creation in progress, stays with its
 * ficha when another one is added or deleted.
 */
export const TablaEquipos = ({ filas, moneda, editable, alEditar }: PropsTabla) => (
  <Bloque titulo={conImpuesto("Desagregado horario de Posesión (CP) + Operación (CO) = Tarifa HM sin IGV")}>
    <div className="desborde">
      <table className="tabla hm-tabla">
        <thead>
          <tr>
            <th>Código</th>
            <th className="hm-nombre">Maquinaria / Equipo</th>
            <th className="num">Va ({moneda})</th>
            <th className="num">Ve (h)</th>
            <th className="num">Deprec.</th>
            <th className="num">Int.+Seg.</th>
            <th className="num">Posesión (CP)</th>
            <th className="num">Combust.</th>
            <th className="num">
              Lub.+
              <wbr />
              Neum.+
              <wbr />
              Mant.
            </th>
            <th className="num">Operador</th>
            <th className="num">Operación (CO)</th>
            <th className="num">Máq. seca</th>
            <th className="num">Tarifa HM ({moneda})</th>
            <th>Recurso vinculado</th>
            <th>Acciones</th>
          </tr>
        </thead>
        <tbody>
          {filas.map(fila => (
            <FilaTabla
              key={fila.id}
              fila={fila}
              moneda={moneda}
              editable={editable}
              alEditar={() => alEditar(fila)}
            />
          ))}
        </tbody>
      </table>
    </div>
  </Bloque>
);

/**
 * Shares the currency and the edit permission with the table. Here alEditar takes no argument
 * because the table has already bound it to the row.
 */
interface PropsFila extends Pick<PropsTabla, "moneda" | "editable"> {
  fila: FilaEquipoHm;
  alEditar: () => void;
}

/**
 * Shows the costs as they arrive, except the lubricants, tyres and maintenance column, which is
 * added up here from three values. An operator cost of zero is shown as a dash, and the last data
 * cell depends on recursoCod: with a code it shows the link, without one the button to create the
 * resource.
 */
function FilaTabla({ fila, moneda, editable, alEditar }: PropsFila) {
  const { potenciaHp, combustibleTipo, galHora, precioCombustible, operadorCostoHm } = fila;
  // With diesel at 3.5 gal/h and a price of 14.2 this gives "Diésel B5 (3.5 gal/h × S/ 14.20)".
  // The consumption is printed as it comes; only the price is formatted.
  const consumo = `${combustibleTipo} (${galHora} gal/h × ${moneda} ${formatoNumero(precioCombustible)})`;
  // A power of 0 leaves out the HP part. With 120 the line starts "120 HP · " and the consumption
  // follows. The same text is the tooltip.
  const detalle = potenciaHp ? `${potenciaHp} HP · ${consumo}` : consumo;
  return (
    <tr>
      <td className="justa">{fila.codigo}</td>
      <td className="hm-nombre">
        <b>{fila.nombre}</b>
        <small title={detalle}>{detalle}</small>
      </td>
      <td className="num">{formatoNumero(fila.valorAdquisicion)}</td>
      <td className="num">{formatoNumero(fila.vidaHoras, 0)}</td>
      <td className="num">{formatoNumero(fila.depreciacionHm)}</td>
      <td className="num">{formatoNumero(fila.interesSeguroHm)}</td>
      <td className="num">
        <b>{formatoNumero(fila.posesionHm)}</b>
      </td>
      <td className="num">{formatoNumero(fila.combustibleHm)}</td>
      <td className="num">{formatoNumero(fila.lubricantesHm + fila.neumaticosHm + fila.mantenimientoHm)}</td>
      <td className="num">{operadorCostoHm > 0 ? formatoNumero(operadorCostoHm) : "—"}</td>
      <td className="num">
        <b>{formatoNumero(fila.operacionHm)}</b>
      </td>
      <td className="num hm-seca">{formatoNumero(fila.tarifaSecaHm)}</td>
      <td className="num hm-tarifa">{formatoNumero(fila.tarifaHm)}</td>
      <td>{fila.recursoCod ? <Vinculo fila={fila} /> : editable && <CrearRecurso id={fila.id} />}</td>
      <td className="hm-acciones">
        <Boton
          chico
          breve
          variante="fantasma"
          icono="editar"
          disabled={!editable}
          title={`Editar ${fila.codigo}`}
          onClick={alEditar}
        >
          Editar
        </Boton>
        <Boton
          chico
          breve
          variante="fantasma"
          icono="borrar"
          disabled={!editable}
          title={`Borrar ${fila.codigo}`}
          onClick={() => borrar(fila)}
        >
          Borrar
        </Boton>
      </td>
    </tr>
  );
}

/**
 * Shows the linked code with its unit, or "hm" when the unit is blank, and then either the current
 * price with its difference or "Sincronizado". The non-null assertion on diferencia holds because
 * porActualizar returns true only when it is not null. A price of 100 with a difference of 6.4
 * reads "Actual: 100.00 (Δ +6.40)"; the plus sign is added here, for positive differences only.
 */
function Vinculo({ fila }: { fila: FilaEquipoHm }) {
  const { recursoCod, recursoUnd, precioActual, diferencia } = fila;
  return (
    <>
      {recursoCod} <span className="unidad">({recursoUnd || "hm"})</span>
      {porActualizar(fila) ? (
        <small className="est-rev">
          Actual: {numeroOGuion(precioActual)}{" "}
          <span className="num">
            (Δ {diferencia! > 0 && "+"}
            {formatoNumero(diferencia)})
          </span>
        </small>
      ) : (
        <small className="est-ok">Sincronizado</small>
      )}
    </>
  );
}

/** Tras crearlo espera a que la ficha llegue vinculada: pulsarlo otra vez haría un segundo recurso. */
function CrearRecurso({ id }: { id: string }) {
  // Local to each row, so creating one resource does not disable the buttons of the other fichas.
  const [creando, fijarCreando] = useState(false);
  const crear = async () => {
    // Set before the wait, so the button is already disabled while the operation is running.
    fijarCreando(true);
    // Only a failed operation enables the button again, so it can be retried. After a success it
    // stays disabled until the row arrives with a recursoCod and FilaTabla puts Vinculo in its
    // place.
    if (!(await operarHm({ op: "crearEnRecursos", id }))) fijarCreando(false);
  };
  return (
    <Boton
      chico
      disabled={creando}
      title="Crear este equipo en el catálogo de Recursos con su tarifa HM"
      onClick={crear}
    >
      + Crear en Recursos
    </Boton>
  );
}
