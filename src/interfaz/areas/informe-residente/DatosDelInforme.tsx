// El número, la fecha y el lugar del informe del residente, su índice y sus fotos por página.
import { type OpcionesInforme, ROTULO_OPCION, SEC_GENERAL } from "@marevia/shared/programa/informe-residente";
import { useState } from "react";
import { Bloque } from "../../kit/Bloque";
import { CampoAutoguardado } from "../../kit/CampoAutoguardado";
import { fechaCorta } from "../../nucleo/formato";
import { conFecha, guardarSeccion, type PropsParte } from "./datos";

/**
 * Besides the limits, this is the list of fields: its keys define Campo, and their order is the
 * order on screen in DatosDelInforme. The 10 for the date is just what dd/mm/aaaa takes.
 */
const LARGO = { numero: 20, fecha: 10, lugar: 200, cipResidente: 40, cipSupervisor: 40 } as const;
type Campo = keyof typeof LARGO;

/**
 * Sends only the options that changed, filed under SEC_GENERAL even when the field is being edited
 * from the signatures section.
 */
const guardarOpcion = (per: number, opciones: Partial<Record<keyof OpcionesInforme, unknown>>) =>
  guardarSeccion(per, SEC_GENERAL, { opciones });

/**
 * The caller picks the fields: DatosDelInforme asks for all of them and the signatures section for
 * four. The ids come from the field name, so two of these forms with a field in common must not be
 * on screen together.
 */
export function CamposInforme({ datos, editable, campos }: PropsParte & { campos: readonly Campo[] }) {
  const { per, opciones } = datos;
  // Vacío no es vacío: se imprime lo que dice la obra, y el campo vuelve a mostrarlo.
  const [vaciados, contar] = useState(0);
  return (
    <div className="campos dos-columnas ir-campos">
      {campos.map(campo => {
        // The counter goes up only when an empty value was really saved. That changes contexto,
        // for instance from "3:lugar:0" to "3:lugar:1", and the field starts again from the value
        // in datos. A failed save leaves the counter alone, and the result is passed back to the
        // field.
        const guardar = async (valor: string | null) => {
          const guardado = await guardarOpcion(per, { [campo]: valor });
          if (guardado && !valor) contar(n => n + 1);
          return guardado;
        };
        // The date is shown through fechaCorta, so its save has to go through conFecha instead of
        // sending the typed text directly.
        const esFecha = campo === "fecha";
        return (
          <div key={campo} className={campo === "lugar" ? "campo ancho" : "campo"}>
            <label htmlFor={`ir-${campo}`}>{ROTULO_OPCION[campo]}</label>
            <CampoAutoguardado
              id={`ir-${campo}`}
              contexto={`${per}:${campo}:${vaciados}`}
              valor={esFecha ? fechaCorta(opciones.fecha) : opciones[campo]}
              guardar={esFecha ? conFecha(guardar) : guardar}
              placeholder={esFecha ? "dd/mm/aaaa" : undefined}
              maxLength={LARGO[campo]}
              disabled={!editable}
            />
          </div>
        );
      })}
    </div>
  );
}

/**
 * Object.entries returns these keys as text, in ascending order, which is why the choice goes
 * through Number before it is saved.
 */
const TAMANOS = { 2: "2 por página (grandes)", 4: "4 por página", 6: "6 por página" } as const;

/**
 * Shows what datos holds, with no copy of its own. It is used both here and in the photo panel
 * under one fixed id, which works because the editor mounts only one of the two at a time.
 */
export const FotosPorPagina = ({ datos, editable }: PropsParte) => (
  <div className="campo">
    <label htmlFor="ir-por-pagina">{ROTULO_OPCION.fotosPorPagina}</label>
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
 * The list of fields comes from the keys of LARGO, so a new entry there appears in this form
 * without touching it, as long as ROTULO_OPCION and the options know it.
 */
export function DatosDelInforme({ datos, editable }: PropsParte) {
  const { per, opciones } = datos;
  return (
    <Bloque titulo="Datos del informe">
      <p className="ir-ayuda">
        Número, fecha y lugar que van en la portada y en las firmas. La identificación de la obra sale de
        Proyecto.
      </p>
      <CamposInforme datos={datos} editable={editable} campos={Object.keys(LARGO) as Campo[]} />
      <div className="ir-campos">
        <FotosPorPagina datos={datos} editable={editable} />
        <label className="marca-casilla">
          <input
            type="checkbox"
            checked={opciones.indice}
            disabled={!editable}
            onChange={({ target }) => guardarOpcion(per, { indice: target.checked })}
          />
          {ROTULO_OPCION.indice}
        </label>
      </div>
    </Bloque>
  );
}
