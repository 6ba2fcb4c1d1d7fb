// Cerrar el período de corte o reabrir el último: sus condiciones y lo que hay que comprobar antes.
import { esRolObra, puedeCerrar } from "@marevia/shared/permisos/roles";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { motivoFila } from "@marevia/shared/texto/valor-motivo";
import { NOTA_REAJ_DIFERIDO } from "@marevia/shared/valorizacion/resumen-mes";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { BotonIa } from "../../kit/BotonIa";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import type { ColumnaLectura } from "../../kit/columnas-lectura";
import { Icono } from "../../kit/Icono";
import { CeldaNumero } from "../../kit/Insignia";
import { LineasImporte } from "../../kit/LineasImporte";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { TablaResumen } from "../../kit/TablaResumen";
import { TextoConLugares } from "../../kit/TextoConLugares";
import { mostrarAviso } from "../../nucleo/avisos";
import { navegarA, pedirIa, useEstado } from "../../nucleo/estado";
import { suavizarMayusculas, textoPantalla } from "../../nucleo/palabras";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { exportarPdf } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { DetalleCierre } from "./cierre/DetalleCierre";
import type { DatosCierre } from "./cierre/datos";
import { pedirCierrePeriodo, pedirReaperturaUltimo } from "./cierre/dialogos";
import { lineasCierre } from "./cierre/resumen";
import "./cierre/cierre.css";

const PREGUNTA =
  "Antes de cerrar: revise las condiciones y comprobaciones del período de corte y diga qué falta.";

/**
 * The condition text goes through textoPantalla, so it needs a celda function; the state is read
 * straight from its field and left to the table's "estado" format. The row type is taken from
 * DatosCierre, so renaming a field there shows up here at compile time.
 */
const CONDICIONES: readonly ColumnaLectura<DatosCierre["cierre"]["condiciones"][number]>[] = [
  { titulo: "Condición", celda: ({ condicion }) => textoPantalla(condicion) },
  { titulo: "Estado", campo: "estado", formato: "estado" },
];

/**
 * Holds the screen back until both the data and its header are available, then hands over to
 * Cierre, which can therefore read datos without null checks. While either is missing, EsperaVista
 * gets the error and the reload function.
 */
export function PantallaCierre() {
  const { datos, error, recargar } = useVista("cierre");
  const cabecera = useCabeceraVista(datos);
  // The results of this call and the next are discarded: they subscribe the component to two
  // settings, so a change redraws the screen even when datos is the same object. They stand above
  // the early return because React needs the same hooks in the same order on every render.
  useEstado(e => e.modoInternacional);
  useEstado(e => e.impuestoEtiqueta);
  if (!datos || !cabecera) return <EsperaVista titulo="Cierre" error={error} recargar={recargar} regla />;
  return <Cierre datos={datos} />;
}

/** Cierra y reabre quien responde por la valorización. */
function usePuedeCerrar(): boolean {
  const editable = usePermisoEdicion();
  const rol = useEstado(({ obra }) => obra.rol);
  // Edit permission is required in every case. A role that esRolObra recognises must also pass
  // puedeCerrar; for any other value the edit permission decides alone. The result governs whether
  // the close and reopen buttons are drawn, while listo and ultimoCerrado govern whether they are
  // enabled.
  return editable && (!esRolObra(rol) || puedeCerrar(rol));
}

function Cierre({ datos }: { datos: DatosCierre }) {
  // ultimoCerrado is null while no period is closed, and the reopen button is disabled then, which
  // is what lets its handler assert a value. A non-empty noReabre is shown as a notice in place of
  // the reopening dialog. It also replaces the correction hint if the period on screen is the last
  // closed one: with per 3 and ultimoCerrado 3 the note gives noReabre, with per 2 the general
  // sentence.
  const { cierre, ultimoCerrado, noReabre } = datos;
  const { periodo, listo, estado } = cierre;
  const cierra = usePuedeCerrar();
  // Closed is recognised by how the state text begins, capitals and accent included, so rewording
  // that text would bring back the "Condiciones" title and the warnings for a closed period. In
  // the status line listo is tested first and wins over cerrado.
  const cerrado = estado.startsWith("PERÍODO");
  // periodo is not sure to be a number. With 4 the subtitle reads "Período 4" and the photo button
  // opens the gallery for 4; without a number the subtitle is a bare line break and the gallery
  // falls back to period 1.
  const per = typeof periodo === "number" ? periodo : null;
  return (
    <>
      <CabeceraPantalla titulo="Cierre" sub={per === null ? <br /> : `Período ${per}`} regla>
        {cierra && (
          <>
            <Boton
              variante="primario"
              icono="cierre"
              disabled={!listo}
              title={listo ? undefined : "Revise las condiciones: el período todavía no se puede cerrar"}
              onClick={() => pedirCierrePeriodo(datos)}
            >
              Cerrar período
            </Boton>
            <Boton
              icono="reabrir"
              disabled={ultimoCerrado === null}
              title={ultimoCerrado === null ? "Todavía no hay períodos cerrados" : undefined}
              onClick={() =>
                noReabre ? mostrarAviso("aviso", noReabre) : pedirReaperturaUltimo(ultimoCerrado!)
              }
            >
              {ultimoCerrado === null ? "Reabrir último" : `Reabrir último (P${ultimoCerrado})`}
            </Boton>
          </>
        )}
        <BotonIa onClick={() => pedirIa(PREGUNTA, "revision_cierre")}>Revisar con IA</BotonIa>
        <SeparadorCabecera />
        <Boton icono="pdf" onClick={() => exportarPdf("cierre")}>
          PDF
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>
        Prepare el cierre del período de corte. Cerrar período conserva la fila resumen en Cierres y el
        detalle en Detalle de cierres, como valores. Un período cerrado no se recalcula: sus avances quedan
        bloqueados.
      </NotaAyuda>
      <nav className="banda" aria-label="Comprobar antes del cierre">
        <Boton onClick={() => navegarA("revision", { bloqueos: true })}>1. Revisar observaciones</Boton>
        <Boton onClick={() => navegarA("valorizacion")}>2. Contrastar valorización</Boton>
        <Boton onClick={() => navegarA("galeria", { destino: { documento: "valorizacion", per: per ?? 1 } })}>
          3. Revisar fotos
        </Boton>
        <Boton onClick={() => navegarA("informe_residente")}>4. Revisar informe</Boton>
      </nav>
      <p className={`cie-estado ${listo ? "est-ok" : cerrado ? "est-cerrado" : "est-rev"}`} role="status">
        <Icono n={listo ? "check" : cerrado ? "candado" : "alerta"} />
        {suavizarMayusculas(textoPantalla(estado))}
      </p>
      <div className="cie-partes">
        <Bloque titulo={cerrado ? "Cierre guardado" : "Condiciones"}>
          {cerrado && (
            <p className="bloque-nota">
              Este período ya está cerrado: sus importes se conservan en Cierres y no se recalculan.{" "}
              {(per === ultimoCerrado && noReabre) ||
                "Para corregirlo, use Reabrir último (pide el motivo y queda en el Registro)."}
            </p>
          )}
          <TablaResumen columnas={CONDICIONES} filas={cierre.condiciones} />
          {!cerrado &&
            datos.avisos.map(aviso => (
              <p key={aviso} className="bloque-nota">
                <span className="nota-aviso">
                  <Icono n="alerta" t={13} />
                </span>{" "}
                <TextoConLugares texto={`${aviso}.`} />
              </p>
            ))}
        </Bloque>
        <ResumenCierre datos={datos} />
      </div>
      <DetalleCierre detalle={cierre.detalle} simbolo={simboloMoneda(datos._cab)} />
    </>
  );
}

const AYUDA_CONTROL = "Permite detectar cambios posteriores al cierre. No es una firma.";

function ResumenCierre({ datos }: { datos: DatosCierre }) {
  const { resumen } = datos.cierre;
  // One reason is worked out from the whole row and passed to the lines of lineasCierre and to the
  // three figures written out below them, so they share the same explanation.
  const motivo = motivoFila(resumen);
  return (
    <Bloque titulo="Fila resumen del cierre" simbolo={simboloMoneda(datos._cab)}>
      {datos.reajDif && <p className="bloque-nota">{NOTA_REAJ_DIFERIDO}</p>}
      <dl className="lineas-importe">
        <LineasImporte atributo="data-concepto" lineas={lineasCierre(datos)} motivo={motivo} />
        <dt>CD programado</dt>
        <dd>
          <CeldaNumero v={resumen.cdprog} motivo={motivo} />
        </dd>
        <dt>Tipo de índice</dt>
        <dd>
          <CeldaNumero v={resumen.tipoidx} motivo={motivo} />
        </dd>
        <dt title={AYUDA_CONTROL}>Suma de control</dt>
        <dd title={AYUDA_CONTROL}>
          <CeldaNumero v={resumen.ctrl} motivo={motivo} />
        </dd>
      </dl>
    </Bloque>
  );
}
