/*
 * Edits the general data of the report: its header fields, the photos per page and the index
 * option. The values come from datos.opciones, and each change goes through guardarOpcion to
 * guardarSeccion under the SEC_GENERAL key, carrying only the option that changed. The select and
 * the checkbox hold no local state, so they show a new value once datos brings it. CamposInforme
 * takes the list of fields to draw, which lets a caller show just some of them.
 */
import { useState } from "react";
import { type OpcionesInforme, SEC_GENERAL } from "../../../common/informe-residente";
import { Bloque } from "../../kit/Bloque";
import { CampoAutoguardado } from "../../kit/CampoAutoguardado";
import { fechaCorta } from "../../nucleo/formato";
import { conFecha, guardarSeccion, type PropsParte } from "./datos";

/**
 * The order of the keys is the order on screen when the full list is drawn. largo becomes the
 * field's maxLength; the 10 of the date is the length of dd/mm/aaaa.
 */
const CAMPOS = {
  numero: { rotulo: "Informe N°", largo: 20 },
  fecha: { rotulo: "Fecha del informe", largo: 10 },
  lugar: { rotulo: "Lugar", largo: 200 },
  cipResidente: { rotulo: "CIP del residente", largo: 40 },
  cipSupervisor: { rotulo: "CIP del supervisor / inspector", largo: 40 },
} as const;
type Campo = keyof typeof CAMPOS;

/**
 * Values are typed as unknown because they arrive as the control gives them: text, null, a number
 * or a boolean. The keys are still checked against OpcionesInforme.
 */
const guardarOpcion = (per: number, opciones: Partial<Record<keyof OpcionesInforme, unknown>>) =>
  guardarSeccion(per, SEC_GENERAL, { opciones });

export function CamposInforme({ datos, editable, campos }: PropsParte & { campos: readonly Campo[] }) {
  const { per, opciones } = datos;
  // Vacío no es vacío: se imprime lo que dice la obra, y el campo vuelve a mostrarlo.
  const [vaciados, contar] = useState(0);
  return (
    <div className="campos dos-columnas ir-campos">
      {campos.map(campo => {
        // Created per field so that the saved option carries its own name. The null case comes
        // from conFecha when the date has been cleared.
        const guardar = async (valor: string | null) => {
          const guardado = await guardarOpcion(per, { [campo]: valor });
          // Counts only after a successful save, and covers both null and empty text. The count is
          // part of contexto, so clearing lugar in period 3 turns "3:lugar:0" into "3:lugar:1".
          // The counter is shared, so the other fields change context too.
          if (guardado && !valor) contar(n => n + 1);
          // The result is handed back to the field, which needs to know whether its value was
          // stored.
          return guardado;
        };
        // The date is the one field converted both ways: fechaCorta for showing it and conFecha
        // for saving it. A rejected date never reaches guardar.
        const esFecha = campo === "fecha";
        return (
          <div key={campo} className={campo === "lugar" ? "campo ancho" : "campo"}>
            <label htmlFor={`ir-${campo}`}>{CAMPOS[campo].rotulo}</label>
            <CampoAutoguardado
              id={`ir-${campo}`}
              contexto={`${per}:${campo}:${vaciados}`}
              valor={esFecha ? fechaCorta(opciones.fecha) : opciones[campo]}
              guardar={esFecha ? conFecha(guardar) : guardar}
              placeholder={esFecha ? "dd/mm/aaaa" : undefined}
              maxLength={CAMPOS[campo].largo}
              disabled={!editable}
            />
          </div>
        );
      })}
    </div>
  );
}

/**
 * Numeric keys are listed in ascending order whatever order they are written in. They come out as
 * text, hence the Number conversion when the choice is saved.
 */
const TAMANOS = { 2: "2 por página (grandes)", 4: "4 por página", 6: "6 por página" } as const;

export const FotosPorPagina = ({ datos, editable }: PropsParte) => (
  <div className="campo">
    <label htmlFor="ir-por-pagina">Fotos por página (A4)</label>
    <select
      id="ir-por-pagina"
      value={datos.opciones.fotosPorPagina}
      disabled={!editable}
      onChange={({ target }) => guardarOpcion(datos.per, { fotosPorPagina: Number(target.value) })}
    >
      {Object.entries(TAMANOS).map(([n, rotulo]) => (
        <option key={n} value={n}>
          {rotulo}
        </option>
      ))}
    </select>
  </div>
);

/**
 * Draws every field in CAMPOS; the cast is needed because Object.keys is typed as plain strings.
 */
export function DatosDelInforme({ datos, editable }: PropsParte) {
  const { per, opciones } = datos;
  return (
    <Bloque titulo="Datos del informe">
      <p className="ir-ayuda">
        Número, fecha y lugar que van en la portada y en las firmas. La identificación de la obra sale de
        Proyecto.
      </p>
      <CamposInforme datos={datos} editable={editable} campos={Object.keys(CAMPOS) as Campo[]} />
      <div className="ir-campos">
        <FotosPorPagina datos={datos} editable={editable} />
        <label className="marca-casilla">
          <input
            type="checkbox"
            checked={opciones.indice}
            disabled={!editable}
            onChange={({ target }) => guardarOpcion(per, { indice: target.checked })}
          />
          Incluir índice en la portada
        </label>
      </div>
    </Bloque>
  );
}
