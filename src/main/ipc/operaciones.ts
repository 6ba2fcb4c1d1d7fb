// Las operaciones del motor que cambian las reglas de la obra: cerrar, reabrir, aprobar y migrar.
import { basename } from "node:path";
import { MSG_YA_MIGRADA } from "@marevia/engine/ops/migracion";
import type { ResultadoOperacion } from "@marevia/engine/tipos";
import { isIsoDate } from "@marevia/shared/base/dates";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { soloTexto } from "@marevia/shared/base/leer";
import { cita, noPublicoMin } from "@marevia/shared/norma/regimen";
import { esRolObra, NOMBRE_ROL, puedeCerrar } from "@marevia/shared/permisos/roles";
import { motivoSinCopia } from "../db/apertura";
import type { ObraSesion } from "../db/sesion";
import type { Invocacion } from "../escritorio/contrato";
import { quienEscribio } from "../nube/almacen";
import {
  entraEnElContrato,
  MSG_CIERRE_CON_CAMBIOS,
  MSG_CIERRE_CON_OTRO_NETO,
  MSG_CIERRE_SIN_SINCRONIZAR,
  MSG_CONTRATO_CON_CAMBIOS,
  MSG_CONTRATO_SIN_SINCRONIZAR,
  MSG_MIGRAR_SIN_SINCRONIZAR,
  sincronizarAntesDeCerrar,
} from "../nube/antes-de-cerrar";
import type { AppVantrel } from "../programa/app";
import { conObra, editable, exigirMismaObra, type ObraDeVentana, opRes } from "../programa/guardas";
import { type Datos, manejarGrupo } from "../programa/registro";

type Respuesta = { ok?: boolean; mensaje: string } | { ok: false; confirmar: string };

export function registrarOperaciones(app: AppVantrel): void {
  manejarGrupo(app, {
    "ops:cerrarPeriodo": (remitente, datos) => cerrarPeriodo(app, conObra(app, remitente, "cierres"), datos),
    "ops:reabrirUltimo": (remitente, datos) => reabrirUltimo(app, conObra(app, remitente, "cierres"), datos),

    "ops:aprobarContrato": async (remitente, { doc, fechaDoc, aprobado, revisar }) => {
      const obra = conObra(app, remitente, "contrato");
      const documento = revisar ? "—" : soloTexto(doc);
      if (!documento) throw new ErrorUsuario("Indique el documento que aprueba la base contractual.");
      const fecha = fechaDoc || undefined;
      if (fecha !== undefined && !isIsoDate(fecha)) {
        throw new ErrorUsuario(
          "La fecha del documento no es válida: escríbala como dd/mm/aaaa.",
          "validacion",
        );
      }
      return conElPresupuestoAlDia(app, obra, revisar === true, motor =>
        motor.aprobarContrato({
          usuario: app.usuarioEn(obra.s),
          doc: documento,
          fechaDoc: fecha,
          aprobado: aprobado !== false,
          revisar: revisar === true,
        }),
      );
    },

    "ops:copiarPolinomica": (remitente, { reemplazar }) => {
      const { biblioteca } = app.servicios;
      const obra = conObra(app, remitente, "reajuste_monomio");
      return conElPresupuestoAlDia(app, obra, false, motor =>
        motor.copiarPolinomica({
          usuario: app.usuarioEn(obra.s),
          reemplazar: !!reemplazar,
          indice: (iu, mes, base, area) => biblioteca.valorIu(String(area), iu, mes, base)?.valor ?? null,
        }),
      );
    },

    "obra:migrarVersion2": (remitente, { confirmado }) => migrar(app, remitente, confirmado === true),
  });
}

const sincronizar = (app: AppVantrel, { v, s }: ObraDeVentana, entra?: (tabla: string) => boolean) => {
  const { nube } = app;
  return sincronizarAntesDeCerrar(s, nube && (() => nube.ponerValorizacionAlDia(s, v)), entra);
};

/**
 * El presupuesto pasa al contrato como lo tienen todos. Si solo se revisa, lo que llegó se lee antes de aprobar.
 * Da lo que hay que saber si no se pudo sincronizar.
 */
export async function ponerPresupuestoAlDia(
  app: AppVantrel,
  obra: ObraDeVentana,
  revisar: boolean,
): Promise<string> {
  const previo = await sincronizar(app, obra, entraEnElContrato);
  exigirMismaObra(obra);
  if (previo.estado === "cambios") app.notificarObra(obra.v);
  if (previo.estado === "cambios" && !revisar)
    throw new ErrorUsuario(MSG_CONTRATO_CON_CAMBIOS(previo.tablas), "sincronizado");
  return previo.estado === "sin_sincronizar" && !revisar ? MSG_CONTRATO_SIN_SINCRONIZAR : "";
}

async function conElPresupuestoAlDia(
  app: AppVantrel,
  obra: ObraDeVentana,
  revisar: boolean,
  operacion: (motor: ObraDeVentana["motor"]) => ResultadoOperacion,
): Promise<Respuesta> {
  const aviso = await ponerPresupuestoAlDia(app, obra, revisar);
  const resultado = operacion(obra.motor);
  if (resultado.ok) resultado.mensaje += aviso;
  return opRes(app, obra.v, resultado);
}

// ——— Cerrar ———

const MSG_YA_CERRADO = (per: number | null, quien: string, nota: string): string =>
  `${quien} cerró el período ${per} antes que usted. Ya está en este equipo, con los importes de ese cierre.${nota && ` Su nota quedó en Nube → Conflictos: «${nota}».`}`;

async function cerrarPeriodo(app: AppVantrel, obra: ObraDeVentana, datos: Datos): Promise<Respuesta> {
  const { v, s, motor } = obra;
  const cerrados = () => s.db.listado("cierres").filter(({ estado }) => estado === "Cerrado");
  const antes = cerrados().map(({ per }) => per);
  const previo = await sincronizar(app, obra);
  exigirMismaObra(obra);
  if (previo.estado === "cambios") {
    const deOtro = cerrados().find(({ per }) => !antes.includes(per));
    const nota = soloTexto(datos.obs);
    const sello = deOtro ? s.db.hlcDe("cierres", deOtro.id) : null;
    if (deOtro && nota) {
      const { id, per, obs } = deOtro;
      const motivo = "Otra persona cerró el período antes que usted.";
      s.db.registrarConflicto("cierres", id, { per, obs }, { per, obs: nota }, sello, null, motivo);
    }
    app.notificarObra(v);
    if (deOtro) {
      const quien = quienEscribio(s.db, sello) ?? "Otra persona";
      throw new ErrorUsuario(MSG_YA_CERRADO(deOtro.per, quien, nota), "sincronizado");
    }
    throw new ErrorUsuario(MSG_CIERRE_CON_CAMBIOS(previo.tablas), "sincronizado");
  }
  // Con la ventana abierta pudo llegar lo de otro: se cierra lo que se leyó en ella.
  if (datos.neto !== undefined && datos.neto !== motor.resultado().cierre.resumen.neto) {
    throw new ErrorUsuario(MSG_CIERRE_CON_OTRO_NETO, "sincronizado");
  }
  const fecha = soloTexto(datos.fecha);
  const resultado = motor.cerrarPeriodo({
    usuario: app.usuarioEn(s),
    resp: soloTexto(datos.resp) || undefined,
    obs: soloTexto(datos.obs) || undefined,
    fecha: /^\d{4}-\d{2}-\d{2}$/.test(fecha) ? fecha : undefined,
  });
  if (!resultado.ok || resultado.per === undefined) return opRes(app, v, resultado);

  const { per } = resultado;
  if (previo.estado === "sin_sincronizar") {
    app.aviso(
      v,
      "aviso",
      `El período ${per} se cerró sin sincronizar antes con Marevia Cloud.`,
      MSG_CIERRE_SIN_SINCRONIZAR(per, previo.motivo),
    );
    resultado.mensaje +=
      " Se cerró sin sincronizar antes con Marevia Cloud: sincronice en cuanto tenga conexión (vea el aviso).";
  }
  if (!(await guardarTras(app, s, "Guardar tras el cierre"))) {
    resultado.mensaje = `El período ${per} quedó cerrado en la obra abierta, pero el archivo no se pudo guardar. Use Guardar o «Guardar como» antes de cerrar Marevia.`;
  }
  await copiaFija(app, obra, per);
  for (const accion of app.alCierre) accion(v, per);
  return opRes(app, v, resultado);
}

/** La operación ya vale aunque el archivo no se pueda escribir ahora. */
async function guardarTras({ ent }: AppVantrel, sesion: ObraSesion, donde: string): Promise<boolean> {
  if (!sesion.ruta) return true;
  try {
    await sesion.guardar({ forzarRespaldo: true });
    return true;
  } catch (error) {
    ent.log("error", donde, error);
    return false;
  }
}

async function copiaFija(app: AppVantrel, { v, s }: ObraDeVentana, per: number): Promise<void> {
  try {
    await s.respaldarCierre(per);
  } catch (error) {
    app.log("error", "Respaldo de cierre", error);
    app.aviso(
      v,
      "aviso",
      `El período ${per} se cerró, pero su copia fija de cierre no se pudo guardar.`,
      `No se pudo escribir: ${motivoSinCopia(error)}.\n\nRevise el espacio libre y los permisos de la carpeta de respaldos (Preferencias → Respaldos) y guarde una copia con Archivo → Guardar como.`,
    );
  }
}

// ——— Reabrir ———

async function reabrirUltimo(
  app: AppVantrel,
  obra: ObraDeVentana,
  { per, confirmacion, motivo, confirmado }: Datos,
): Promise<Respuesta> {
  const { v, s, motor } = obra;
  if (soloTexto(confirmacion).toUpperCase() !== "REABRIR") {
    throw new ErrorUsuario("Escriba REABRIR para confirmar la reapertura.", "confirmacion");
  }
  if (!soloTexto(motivo)) throw new ErrorUsuario("Indique el motivo de la reapertura.");
  // Otro equipo pudo registrar que la valorización ya se presentó o se cobró. Lo confirmado se acaba de leer al día.
  if (!confirmado) {
    await sincronizar(app, obra);
    exigirMismaObra(obra);
  }
  const resultado: ResultadoOperacion = motor.reabrirUltimo({
    usuario: app.usuarioEn(s),
    motivo: soloTexto(motivo),
    per: typeof per === "number" ? per : undefined,
    confirmado: confirmado === true,
  });
  if (!resultado.ok && resultado.confirmar) return { ok: false, confirmar: resultado.confirmar };
  if (resultado.ok && !(await guardarTras(app, s, "Guardar tras la reapertura"))) {
    resultado.mensaje = `${resultado.mensaje} Vale en la obra abierta, pero el archivo no se pudo guardar. Use Guardar o «Guardar como» antes de cerrar Marevia.`;
  }
  return opRes(app, v, resultado);
}

// ——— Pasar a la versión de cálculo 2 ———

async function migrar(app: AppVantrel, remitente: Invocacion, confirmado: boolean): Promise<Respuesta> {
  const obra = editable(app, remitente, "proyecto");
  const { v, s, motor } = obra;
  const proyecto = s.db.obtener("proyecto", "proyecto");
  if (String(proyecto?.version_calculo ?? "").trim() === "2") {
    throw new ErrorUsuario(MSG_YA_MIGRADA);
  }
  if (esRolObra(v.rol) && !puedeCerrar(v.rol)) {
    throw new ErrorUsuario(
      `El rol ${NOMBRE_ROL[v.rol]} no puede migrar la obra a la versión de cálculo 2: lo hace el Administrador o el Residente.`,
      "rol",
    );
  }
  if (!confirmado) {
    const cerrados = s.db.listado("cierres").filter(({ estado }) => estado === "Cerrado").length;
    return { ok: false, confirmar: textoMigracion(proyecto, cerrados) };
  }
  const previo = await sincronizar(app, obra);
  exigirMismaObra(obra);
  const motivo =
    previo.estado === "sin_sincronizar"
      ? previo.motivo
      : s.db.meta().cloud_obra_id && s.db.contarPendientes() > 0
        ? "quedan cambios de este equipo por subir (vea Nube → Conflictos)"
        : null;
  if (motivo) throw new ErrorUsuario(MSG_MIGRAR_SIN_SINCRONIZAR(motivo), "sincronizar");

  const resultado = motor.migrarVersion2({ usuario: app.usuarioEn(s) });
  app.notificarObra(v);
  if (!resultado.ok) throw new ErrorUsuario(resultado.mensaje);
  // Los demás tienen que saberlo antes de escribir otro índice.
  void sincronizar(app, obra);
  const respaldo = resultado.respaldo ? ` Respaldo: ${basename(resultado.respaldo)}` : "";
  return { ok: true, mensaje: resultado.mensaje + respaldo };
}

function textoMigracion(proyecto: Parameters<typeof noPublicoMin>[0], cerrados: number): string {
  const norma = cita(proyecto, "RLGCP 209.2", "RLCE 38.3", `referencia para ${noPublicoMin(proyecto)}`);
  const conservados =
    cerrados > 0
      ? ` y los ${cerrados} períodos cerrados conservan sus importes: su regularización con el índice del mes de pago queda pendiente para una valorización posterior o la liquidación`
      : "";
  return `La obra pasa a la versión de cálculo 2 (reglas verificadas de 2026): el K usa el índice del mes en que se paga cada valorización (${norma}; D.S. 011-79-VC art. 7 A a). Los índices de Reajuste se corren un período (el del período n + 1 era el del mes de pago del período n)${conservados}. Desde el período abierto rigen también los mayores metrados sin GG, el tope del GG, la retención de garantía, la retención de reajuste por atraso, las penalidades y los intereses. Antes se guarda una copia de respaldo. Revise después el índice del último período (Completar índices).`;
}
