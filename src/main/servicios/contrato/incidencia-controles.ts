// Lo que la Revisión dice de las modificaciones del contrato.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { Habiles } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico, regimenDe } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { clave, leerProyecto, texto } from "../filas";
import { type ItemControl, informar, revisar, sinGravedad } from "../item-control";
import { type IncidenciaContrato, incidenciaModificaciones } from "./incidencia";
import { plazosAdicional } from "./incidencia-plazos";
import { fmtPctIncidencia } from "./incidencia-tramos";

/**
 * Screen name passed to every control built in this module.
 */
const PANTALLA = "Modificaciones";

/** Un hallazgo que empieza por su gravedad. */
const segunGravedad = (
  hallazgo: string,
  frase: string,
  valor: ItemControl["resultado"],
  esperado: string,
): ItemControl => (hallazgo.startsWith("Revisar") ? revisar : informar)(frase, valor, esperado, PANTALLA);

/**
 * inc is computed once and shared, so the contract rows, the procedure rows and the document
 * findings all speak of the same figures, and they come out in that order. Leaving hoy empty
 * silences the checks on stages that are overdue and still open, because an empty string never
 * sorts after a deadline.
 */
export function controlesIncidencia(sesion: ObraSesion, r: ResultadoMotor, hoy = ""): ItemControl[] {
  const inc = incidenciaModificaciones(sesion, r);
  return [
    ...delContrato(inc),
    ...deTramites(sesion, inc, hoy),
    ...inc.docs.flatMap(({ doc, tipo, est }) =>
      est.map(hallazgo => segunGravedad(hallazgo, `${doc} (${tipo}): ${sinGravedad(hallazgo)}`, doc, "OK")),
    ),
  ];
}

function delContrato(inc: IncidenciaContrato): ItemControl[] {
  const { pct, pctExacto, sumPA, sumMM, sumPDV, mc, sumaAlzada, nivel, tramo, aprobador, regimen } = inc;
  const filas: ItemControl[] = [];
  // No row without a percentage, nor when additional works and extra quantities both add up to
  // zero, even if there are linked deductions.
  if (pct !== null && pctExacto !== null && (sumPA !== 0 || sumMM !== 0)) {
    // Under a lump-sum contract extra quantities contribute 0 to the incidence, so the sentence
    // must not name them.
    const mayores = sumaAlzada ? "" : " y mayores metrados";
    const aprueba = nivel === 0 ? "" : `. Tramo ${tramo}: ${aprobador}`;
    const frase = `Incidencia acumulada de adicionales${mayores} menos deductivos vinculados: ${fmtPctIncidencia(pctExacto)} % del contrato original con IGV (ΣPA ${f2(sumPA)} + ΣMM ${f2(sumMM)} − ΣPDV ${f2(sumPDV)}; MC ${f2(mc)})${aprueba}`;
    // Only level 4, above 50 %, raises the severity. Lower levels are reported for information
    // with their approver, and the exact percentage goes into the sentence while the rounded one
    // is the value.
    filas.push((nivel === 4 ? revisar : informar)(frase, pct, "≤ 50 %", PANTALLA));
  }
  const reducido = inc.reducciones;
  // The exact percentage is compared, so 25 % itself passes and an excess that rounding would hide
  // is still reported.
  if (esPublico(regimen) && reducido.pctExacto !== null && reducido.pctExacto > 25)
    filas.push(
      revisar(
        `Las reducciones (deductivos no vinculados) suman ${fmtPctIncidencia(reducido.pctExacto)} % del contrato original: el tope es 25 % (${cita(regimen, "Ley 32069, art. 64.1; RLGCP 109.1", "Ley 30225, art. 34.3; RLCE 157.2")})`,
        reducido.pct,
        "≤ 25 %",
        PANTALLA,
      ),
    );
  return filas;
}

function deTramites(sesion: ObraSesion, { docs }: IncidenciaContrato, hoy: string): ItemControl[] {
  const { proyecto, txt } = leerProyecto(sesion);
  // Built once here and reused for each additional, since the non-working days belong to the
  // project.
  const habiles = new Habiles(proyecto.dias_no_habiles);
  const regimen = txt("regimen");
  return sesion.db.listado("modif_docs").flatMap(registro => {
    if (texto(registro.tipo) !== "Adicional") return [];
    const cod = texto(registro.cod);
    // Codes are compared through clave on both sides. A register entry without a matching document
    // still has its stages judged, but requiereCgr is then false.
    const documento = docs.find(({ doc }) => clave(doc) === clave(cod));
    // Level 3 asks for the Contraloría only once the document has left draft and is not annulled.
    // plazosAdicional still adds that stage by itself when a request date is registered.
    const requiereCgr =
      documento?.nivel === 3 && documento.estado !== "Borrador" && documento.estado !== "Anulado";
    // Stages with nothing to judge or already OK are dropped. The severity of the rest comes from
    // the first word of est, which is why segunGravedad receives it untouched.
    const filas = plazosAdicional(registro, { regimen, habiles, hoy, requiereCgr })
      .filter(({ est }) => est !== "" && est !== "OK")
      .map(({ etapa, plazo, est, cita, dias }) =>
        segunGravedad(est, `${cod}: ${etapa} (plazo ${plazo}): ${sinGravedad(est)} (${cita})`, dias, plazo),
      );
    const causal = texto(registro.causal);
    // A project with no regime set is treated as public here, so the notice is not lost while that
    // field is blank.
    const publico = esPublico(regimen) || regimenDe(proyecto) === "";
    if (causal === "Deficiencia del expediente técnico" && publico) {
      // The duty to notify is cited from Ley 32069, so a contract under Ley 30225 gets a text that
      // asks to check rather than one that states the duty. A blank regime takes the second text.
      const norma =
        regimen === "Ley 30225"
          ? "la Ley 32069 (art. 64.5) manda comunicarlo al Tribunal y a la Contraloría; el RLCE (D.S. 344-2018-EF) no prevé esa comunicación: verifique lo que dispongan la Ley 30225 y la entidad"
          : "la entidad lo comunica al Tribunal y a la Contraloría (Ley 32069, art. 64.5)";
      filas.push(
        informar(
          `${cod}: adicional por deficiencias del expediente técnico: ${norma}`,
          causal,
          "—",
          PANTALLA,
        ),
      );
    }
    return filas;
  });
}
