// El calendario laboral de la obra: días de trabajo, feriados y horas por día.
import { juntarListas } from "@marevia/shared/base/juntar-listas";
import type { ConfigGestion } from "@marevia/shared/gestion/modelo";
import { DIAS_SEMANA } from "@marevia/shared/gestion/rotulos";
import type { FormEvent } from "react";
import { CampoCifra } from "../../../kit/CampoCifra";
import { mostrarAviso } from "../../../nucleo/avisos";
import { fechaCorta, leerListaFechas, listaAcotada } from "../../../nucleo/formato";
import { igualJson } from "../../../nucleo/pendientes";
import { useRecordado } from "../../../nucleo/recordado";
import { escritoPorOtro } from "../campos";
import { DeOtro } from "../DeOtro";
import type { PropsGestion } from "../gestion";

/**
 * Puts the configuration in the shape the form edits. Missing or zero hours become 8, while the
 * reopening alert falls back to 30 only when it is undefined, so a stored 0 stays 0. Both figures
 * are widened to text because the field may hand back what is being typed. Holidays become a
 * single text, one short date per line, which leerListaFechas turns back into dates on applying.
 */
const valoresDe = ({ inicio, laborables, feriados, horasDia, alertaReaperturaDias = 30 }: ConfigGestion) => ({
  inicio,
  laborables,
  horasDia: (horasDia || 8) as number | string,
  alertaReaperturaDias: alertaReaperturaDias as number | string,
  feriados: feriados.map(fechaCorta).join("\n"),
});

type Valores = ReturnType<typeof valoresDe>;

/**
 * Replaces the day indexes with their names, in the order of DIAS_SEMANA. Since the checkboxes add
 * days in the order they are ticked, [0, 2, 1] and [0, 1, 2] end up as the same text and do not
 * count as a difference.
 */
const conDias = (valores: Valores) => ({
  ...valores,
  laborables: DIAS_SEMANA.filter((_, dia) => valores.laborables.includes(dia)).join(", "),
});

/** Lo escrito, lo que decía el calendario al empezar y los feriados que había al escribir los suyos. */
type Escrito = Partial<Valores> & { readonly alEmpezar?: Valores; readonly sobre?: string };

/** Los que otra persona agregó o quitó entre tanto no se pierden por aplicar los de aquí. */
const conLosDeOtro = (escritos: string, sobre: string, vigentes: string): string =>
  juntarListas(sobre.split("\n"), escritos.split("\n"), vigentes.split("\n")).join("\n");

/** Los días y las horas con que se programa el trabajo. */
export function CalendarioTrabajo({ gestion: { g, editable, permite, operar } }: PropsGestion) {
  // Used twice: a title in it disables the whole fieldset, and its properties are spread over the
  // submit button.
  const configurar = permite("configurar");
  // Solo lo escrito: lo demás sigue al calendario vigente, que otra persona pudo cambiar.
  // Sigue ahí si antes de aplicarlo se mira otra pantalla.
  const [escrito, escribir] = useRecordado<Escrito>("calendario", {});
  // Worked out again on each render from the current configuration, so fields nobody has touched
  // here follow what others apply.
  const vigentes = valoresDe(g.config);
  // What was written goes over what is in force. The two bookkeeping entries, alEmpezar and sobre,
  // are taken out here so that valores holds only form fields and can be sent to the operation as
  // it is. With nothing written, both start from the current calendar.
  const { alEmpezar = vigentes, sobre = vigentes.feriados, ...valores } = { ...vigentes, ...escrito };
  const { inicio, laborables, horasDia, alertaReaperturaDias } = valores;
  // Three texts meet here: the holidays written, the ones they were written over, and the ones in
  // force now. Until the holidays are edited all three are the same text. The merged result is
  // what the text area shows, what is compared and what is applied.
  const feriados = conLosDeOtro(valores.feriados, sobre, vigentes.feriados);
  // The order of the spreads matters. alEmpezar goes first so that one already kept in escrito
  // wins, which fixes the starting point at the first edit; the new change goes last so that it
  // replaces the earlier value of its field. An edit to the holidays also brings sobre, because
  // the text just typed already includes the merge with those in force.
  const cambiar = (cambio: Escrito) => escribir({ alEmpezar, ...escrito, ...cambio });
  // Starting point and current calendar both pass through conDias, as do the form values handed
  // over next to them, so working days are handled as names in all three.
  const mostrado = { datos: conDias(alEmpezar), vigente: () => conDias(vigentes) };
  const deOtro = (clave: keyof Valores, tipo = "text") => (
    <DeOtro valor={escritoPorOtro(g, mostrado, conDias(valores), clave)} tipo={tipo} />
  );

  // Compares the merged holidays rather than the raw ones written here, so the notice reflects
  // what applying would really change.
  const sinAplicar = !igualJson(conDias({ ...valores, feriados }), conDias(vigentes));
  const aplicar = async (evento: FormEvent) => {
    evento.preventDefault();
    // One unreadable date stops everything: nothing is sent, the draft stays and the notice lists
    // the lines that failed. Only with no errors do the parsed dates take the place of the text in
    // what is sent.
    const { fechas, errores } = leerListaFechas(feriados);
    if (errores.length === 0) {
      // The draft is emptied only when the operation returns a truthy result. After a falsy one,
      // what was written stays on screen to try again.
      if (await operar("configurar", { ...valores, feriados: fechas })) escribir({});
      return;
    }
    const cuantas = errores.length === 1 ? "una fecha no válida" : `${errores.length} fechas no válidas`;
    mostrarAviso("error", `Feriados: ${cuantas}. Escriba dd/mm/aaaa, una por línea.`, listaAcotada(errores));
  };
  return (
    <form className="ges-calendario" onSubmit={aplicar} noValidate>
      <h2>Calendario de trabajo</h2>
      <p className="ges-rotulo">
        La secuencia del cronograma respeta estos días. Los feriados se ingresan y sustentan para la obra.
      </p>
      <fieldset className="campos dos-columnas" disabled={!editable || configurar.title !== undefined}>
        <div className="campo">
          <label htmlFor="ges-inicio">Inicio operativo</label>
          <input
            id="ges-inicio"
            type="date"
            value={inicio}
            onChange={({ target }) => cambiar({ inicio: target.value })}
          />
          {deOtro("inicio", "date")}
        </div>
        <div className="campo">
          <label htmlFor="ges-horas">Horas laborables por día</label>
          <CampoCifra id="ges-horas" valor={horasDia} alCambiar={valor => cambiar({ horasDia: valor })} />
          {deOtro("horasDia")}
        </div>
        <fieldset className="ges-dias ancho">
          <legend>Días laborables</legend>
          {DIAS_SEMANA.map((nombre, dia) => (
            <label key={nombre} className="marca-casilla">
              <input
                type="checkbox"
                checked={laborables.includes(dia)}
                onChange={({ target }) => {
                  // The day is removed before it is added back, so it cannot appear twice. With
                  // [0, 1, 2], unticking 1 leaves [0, 2] and ticking it again gives [0, 2, 1]; the
                  // list is not sorted here.
                  const otros = laborables.filter(d => d !== dia);
                  cambiar({ laborables: target.checked ? [...otros, dia] : otros });
                }}
              />
              {nombre}
            </label>
          ))}
          {deOtro("laborables")}
        </fieldset>
        <div className="campo ancho">
          <label htmlFor="ges-feriados">Feriados (dd/mm/aaaa, uno por línea)</label>
          <textarea
            id="ges-feriados"
            rows={5}
            value={feriados}
            onChange={({ target }) => cambiar({ feriados: target.value, sobre: vigentes.feriados })}
          />
        </div>
        <div className="campo ancho">
          <label htmlFor="ges-alerta">Alertar al reabrir una semana terminada hace más de (días)</label>
          <CampoCifra
            id="ges-alerta"
            valor={alertaReaperturaDias}
            alCambiar={valor => cambiar({ alertaReaperturaDias: valor })}
          />
          {deOtro("alertaReaperturaDias")}
          <p className="campo-ayuda">
            Es una alerta, no un bloqueo: la reapertura sigue exigiendo motivo y queda en el historial.
          </p>
        </div>
      </fieldset>
      <button type="submit" className="btn primario" {...configurar}>
        Aplicar calendario
      </button>
      {sinAplicar && (
        <p className="crono-aviso" role="status">
          Hay cambios sin aplicar: el cronograma sigue con el calendario anterior.
        </p>
      )}
    </form>
  );
}
