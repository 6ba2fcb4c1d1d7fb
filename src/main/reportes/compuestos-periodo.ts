// Los documentos del mes que se arman con datos de varias tablas.
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import { ErrorUsuario } from "@marevia/shared/errores";
import { opcionesKa, tituloReajuste } from "../../common/ka";
import { monedaDoc } from "../../common/moneda";
import { cierrePresentado } from "../engine/cierre-presentacion";
import { nombreCuaderno } from "../engine/controles-107";
import { textoApp, textosVista } from "../engine/textos";
import { estadoCierre, titulos } from "../engine/vistas/comunes";
import { contarAdjuntos } from "../engine/vistas/filas";
import { clave, proyectoDe, texto } from "../servicios/filas";
import { calendarioPorFormula, conSubpPorCod } from "../servicios/subpresupuestos";
import { num } from "./celdas";
import type { CtxReporte, Cuerpo } from "./contexto";
import { modeloDeducciones } from "./deducciones-reajuste";
import { rotuloIgv } from "./expediente";
import { esc } from "./pagina";
import { htmlDeducciones } from "./reajuste-adelantos";
import { calendario } from "./secciones/calendario";
import { cierre } from "./secciones/cierre";
import { cuaderno } from "./secciones/cuaderno";
import { reajuste } from "./secciones/reajuste";
import { seccion } from "./secciones/seccion";
import { valorizacion } from "./secciones/valorizacion";
import { rotuloBloques, tablaAncha } from "./tabla-ancha";

// ——— Calendario ———

export function cuerpoCalendario({ sesion, resultado, np }: CtxReporte): string {
  const r = resultado();
  const formulas = calendarioPorFormula(sesion, r, np);
  if (formulas.length === 0) return calendario(r, np);
  const nombres = Array.from({ length: np }, (_, i) => `P${i + 1}`);
  const porFormula = tablaAncha({
    fijas: [{ th: "<th>Fórmula</th>", textos: formulas.map(({ formula }) => formula) }],
    cols: nombres.map(nombre => ({ th: `<th class="n">${nombre}</th>` })),
    finales: [{ th: '<th class="n">Total</th>' }],
    filas: formulas.map(({ formula, p, total }) => ({
      fijas: `<td>${esc(formula)}</td>`,
      cols: nombres.map((_, i) => num(p[i])),
      finales: [num(total)],
    })),
    rotulo: rotuloBloques(nombres),
  });
  const titulo = "Calendario de avance valorizado por fórmula polinómica (costo directo programado)";
  return calendario(r, np) + seccion(titulo, porFormula, "salto");
}

// ——— Valorización ———

export function cuerpoValorizacion({ sesion, resultado, proyecto }: CtxReporte): Cuerpo {
  const r = resultado();
  const lineas = conSubpPorCod(sesion, r.valorizacion.lineas);
  const titulo = textoApp(r.valorizacion.titulo);
  const conLineas = { ...r, valorizacion: { ...r.valorizacion, titulo, lineas } };
  return {
    cuerpo: valorizacion(conLineas, titulos(sesion), rotuloIgv(proyecto, r), monedaDoc(proyecto)),
    subtitulo: r.valorizacion.fechas,
  };
}

// ——— Reajuste ———

export function cuerpoReajuste({ sesion, resultado, np, proyecto }: CtxReporte): Cuerpo {
  const { db } = sesion;
  const r = resultado();
  const desdeFormula = new Map(
    db.listado("modif_docs").flatMap(({ cod, res_fecha }): [string, number][] => {
      const per = periodoDeFecha(proyecto.inicio, res_fecha);
      return clave(cod) && per !== null ? [[clave(cod), per]] : [];
    }),
  );
  const { regimen, inei_tipo: tipo, inei_area: area, fecha_ppto: fechaPpto, inei_desde: desde } = proyecto;
  const cuerpo = reajuste(
    r,
    np,
    db.listado("reajuste_monomio"),
    db.listado("reajuste_indice"),
    { ...opcionesKa(proyecto, db.listado("adelantos")), regimen, desdeFormula },
    { factores: db.listado("factores_inei"), tipo, area, fechaPpto, desde },
  );
  return { cuerpo, titulo: tituloReajuste(r.config.inei === true) };
}

export const cuerpoDeducciones = ({ sesion, resultado, np, proyecto }: CtxReporte): string =>
  htmlDeducciones(modeloDeducciones(sesion, resultado(), np), proyecto);

// ——— Cierre ———

/** El estado es el de la pantalla: un período que el programa no deja cerrar no se imprime como listo. */
export function cuerpoCierre({ sesion, resultado, proyecto }: CtxReporte): string {
  const r = resultado();
  const { detalle, ...estado } = estadoCierre(sesion, r, proyectoDe(sesion), cierrePresentado(sesion, r));
  return cierre({ ...r, cierre: { ...textosVista(estado), detalle } }, undefined, monedaDoc(proyecto));
}

// ——— Cuaderno ———

export function cuerpoCuaderno({ sesion, motor, proyecto, opciones }: CtxReporte): Cuerpo {
  const ref = texto(opciones.ref);
  if (ref === "") throw new ErrorUsuario("Elija un registro de Bitácora.");
  const asiento = sesion.db.listado("bitacora").find(fila => texto(fila.ref) === ref);
  return {
    cuerpo: cuaderno(
      motor.cuaderno(ref),
      asiento && { ...asiento, adjuntos: contarAdjuntos(sesion, "bitacora")[asiento.id] ?? 0 },
    ),
    titulo: `Borrador para ${nombreCuaderno(proyecto)}`,
  };
}
