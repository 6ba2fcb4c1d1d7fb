// Las partidas del contrato: cantidades y precios aprobados, originales y vigentes.
import { conTitulos, esSintetica } from "@marevia/shared/metrados/agrupar";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { Boton } from "../../kit/Boton";
import { BotonEdicion } from "../../kit/BotonEdicion";
import { useEstado } from "../../nucleo/estado";
import { numeroOGuion, unirPuntos } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { claseFilaTitulo } from "../../textos/filas";
import { aprobarPresupuesto } from "./contrato/aprobar";
import { columnasContrato, type DatosContrato } from "./contrato/columnas";
import { DocumentoContrato } from "./contrato/DocumentoContrato";
import "./contrato/contrato.css";

const NOTA =
  "Cantidades y precios reconocidos por el contrato, agrupados por los títulos del presupuesto (por el ítem). No dependen del APU: cambiar el presupuesto no altera este registro. El documento del contrato principal va una vez, arriba. Origen Adicional: partida nueva creada por una modificación (cantidad base 0), con su propio documento. La cantidad vigente suma las modificaciones aprobadas.";

/**
 * Inserts the budget titles among the items, totalling only the two amounts. Quantities stay out
 * because items under one title can have different units, and their sum would mean nothing.
 */
const agrupar = (filas: readonly FilaGrilla[], { titulos }: DatosContrato): readonly FilaGrilla[] =>
  conTitulos(filas, titulos, { sumas: ["mbase", "mvig"] });

/**
 * Text that describes the current row. Title rows give their original and current totals; items
 * add unit price, quantity and document.
 */
function contexto(fila: FilaGrilla): string {
  const { item, cod, desc, und, pu, cvig, mbase, mvig, doc } = fila;
  const vigente = `Monto vigente ${numeroOGuion(mvig)}`;
  // A title row has no unit price or quantity of its own, so it must leave before the item text is
  // built.
  if (esSintetica(fila)) {
    return `${item} ${desc} — ${unirPuntos(`Monto original ${numeroOGuion(mbase)}`, vigente)}`;
  }
  // The unit goes in brackets only when there is one, so an item without it does not end in "()".
  const partida = unirPuntos(item, cod, desc) + (und ? ` (${und})` : "");
  return `${partida} — ${unirPuntos(
    `PU ${numeroOGuion(pu)}`,
    `Cantidad vigente ${numeroOGuion(cvig)}`,
    vigente,
    doc,
  )}`;
}

/**
 * Both approval buttons run the same operation: one sits in the toolbar, the other appears when
 * the table is empty.
 */
export function PantallaContrato() {
  // A plain Boton does not know which table it edits, so the empty-table action needs this check;
  // the toolbar's BotonEdicion is given the table name instead.
  const editable = usePermisoEdicion("contrato");
  // Con partidas, la operación siempre se niega: se dice antes de que alguien llene sus datos.
  const aprobado = useEstado(e => (e.listas?.contrato?.length ?? 0) > 0);
  const rotulo = "Aprobar presupuesto como contrato";
  // The disabled state depends on the contract list in the shared state, not on the rows of this
  // view. While that list is absent its length counts as 0 and the button stays enabled.
  return (
    <PantallaTabla
      titulo="Contrato"
      vista="contrato"
      tabla="contrato"
      columnas={COLUMNAS_GRILLA.contrato}
      columnasDe={columnasContrato}
      transformar={agrupar}
      claseFila={claseFilaTitulo}
      contexto={contexto}
      nota={NOTA}
      acciones={
        <BotonEdicion
          tabla="contrato"
          disabled={aprobado}
          title={
            aprobado
              ? "El contrato ya tiene partidas. Registre los cambios en Modificaciones."
              : "Copia las partidas del presupuesto al contrato"
          }
          onClick={aprobarPresupuesto}
        >
          {rotulo}
        </BotonEdicion>
      }
      accionVacia={
        editable && (
          <Boton variante="primario" onClick={aprobarPresupuesto}>
            {rotulo}
          </Boton>
        )
      }
      arriba={({ filas }) => <DocumentoContrato filas={filas} />}
    />
  );
}
