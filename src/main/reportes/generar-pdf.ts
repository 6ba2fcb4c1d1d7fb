// De la petición de un informe a su PDF.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { type ConfigIdentidad, identidadDeApp } from "@marevia/shared/texto/membrete";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { ObraSesion } from "../db/sesion";
import type { Escritorio } from "../escritorio/contrato";
import type { PuenteMotor } from "../puente/puente";
import { type Proyecto, texto } from "../servicios/filas";
import { periodosDelReporte } from "../servicios/horizonte";
import { anexoFotos, avisoFotos } from "./anexo-fotos";
import { DEL_PRESUPUESTO, DOCUMENTOS_FORMALES, esTipoReporte, HORIZONTAL, TITULOS } from "./claves";
import { CONSTRUCTORES } from "./constructores";
import type { CtxReporte, Cuerpo, Opciones } from "./contexto";
import { firmar, firmasObra, MARCA_FIRMAS } from "./firmas";
import { identMetrados, identObra, identPresupuesto, proyectoQueNombra } from "./identificacion";
import { htmlAPdf } from "./pdf";

/** El pie de los informes del presupuesto. */
function costoAl({ fecha_ppto }: Proyecto): string {
  // 2025-03-07 becomes "Costo al 07/03/2025"; when `fechaPe` returns nothing, a dash shows that
  // the date is missing.
  const fecha = fechaPe(texto(fecha_ppto));
  return fecha ? `Costo al ${fecha}` : "Costo al: —";
}

/**
 * The marker keeps signatures from being doubled: the budget brings its own three and must not
 * gain the two of the work. It also covers a body that was put together from an already signed
 * one.
 */
const conFirmas = (clave: string, cuerpo: string, proyecto: Proyecto): string =>
  DOCUMENTOS_FORMALES.has(clave) && !cuerpo.includes(MARCA_FIRMAS)
    ? firmar(cuerpo, firmasObra(proyecto))
    : cuerpo;

/**
 * The context holds its own `construir`, so a report can ask for the body of another one.
 * Spreading `c` copies the reference to `fotos`, not the array: photos must be pushed into it,
 * because a new array assigned on the copy would not reach the document.
 */
function contexto(sesion: ObraSesion, motor: PuenteMotor, proyecto: Proyecto): Omit<CtxReporte, "opciones"> {
  const c: Omit<CtxReporte, "opciones"> = {
    sesion,
    motor,
    // Asked of the engine on every call, whereas `np` just below is worked out once, when the
    // context is made.
    resultado: () => motor.resultado(),
    np: periodosDelReporte(motor.resultado(), 1),
    moneda: simboloMoneda(proyecto),
    hoy: motor.hoyIso(),
    proyecto,
    fotos: [],
    async construir(clave, opciones = {}): Promise<Cuerpo> {
      const armado = await sesion.db.conMemoria(() => CONSTRUCTORES[clave]({ ...c, opciones }));
      // A constructor may return bare HTML or an object that also carries its own title, subtitle
      // or orientation; from here on both have the same shape.
      const cuerpo = typeof armado === "string" ? { cuerpo: armado } : armado;
      return { ...cuerpo, cuerpo: conFirmas(clave, cuerpo.cuerpo, proyecto) };
    },
  };
  return c;
}

function identificacion(clave: string, { sesion, proyecto }: Pick<CtxReporte, "sesion" | "proyecto">) {
  // The budget and quantities headings read the project row from the session; the rest use the
  // project already chosen for the period.
  if (DEL_PRESUPUESTO.has(clave)) return identPresupuesto(sesion);
  return clave === "metrados" ? identMetrados(sesion) : identObra(proyecto);
}

/** Lo que un informe necesita del programa. */
interface ProgramaQueImprime {
  readonly escritorio: Pick<Escritorio, "impresora" | "rutas">;
  readonly ent: { readonly config: ConfigIdentidad };
}

interface PedidoReporte {
  readonly reporte?: unknown;
  readonly opciones?: unknown;
}

type ObraAbierta = { s: ObraSesion; motor: PuenteMotor };

/** El informe con todo lo leído, a falta de imprimirlo, que es lo que tarda. */
export async function armarInforme(
  app: ProgramaQueImprime,
  dirRenderer: string,
  { s: sesion, motor }: ObraAbierta,
  pedido: PedidoReporte,
): Promise<{ titulo: string; aviso: string; imprimir: () => Promise<Uint8Array> }> {
  const clave = String(pedido.reporte ?? "");
  // This check has to come before `CONSTRUCTORES[clave]` and `TITULOS[clave]` are indexed, since
  // the key arrives as an unknown value.
  if (!esTipoReporte(clave)) throw new ErrorUsuario(`Reporte desconocido: ${clave}`);
  // `Object(undefined)` and `Object(null)` both give an empty object, so options can be read
  // without a null check. The cast does not validate the fields themselves.
  const opciones = Object(pedido.opciones) as Opciones;
  const proyecto = proyectoQueNombra(sesion, clave, motor.resultado().config.corte, opciones);
  const c = contexto(sesion, motor, proyecto);
  // La obra puede cambiar o cerrarse mientras se imprime: antes de esperar ya se leyó todo.
  const comun = { obra: proyecto.nombre || sesion.nombre, identificacion: identificacion(clave, c) };
  // The annex is kept apart until the body is signed. `firmar` looks at how the body ends, so
  // joining them earlier would put the signatures after the photos instead of in the last row of
  // the report.
  const anexo = anexoFotos(clave, { ...c, opciones });
  const { cuerpo, subtitulo, ...propio } = await c.construir(clave, opciones);
  const titulo = propio.titulo ?? TITULOS[clave];
  const documento = {
    ...comun,
    ...identidadDeApp(app, proyecto),
    titulo,
    subtitulo,
    cuerpo: cuerpo + anexo,
    fotos: c.fotos,
    horizontal: propio.horizontal ?? HORIZONTAL.has(clave),
    pie: DEL_PRESUPUESTO.has(clave) ? costoAl(proyecto) : undefined,
  };
  const aviso = avisoFotos(clave, { ...c, opciones });
  // Printing is handed back as a function: the caller gets the title and the notice first, and
  // nothing is printed until it calls `imprimir`.
  return { titulo, aviso, imprimir: () => htmlAPdf(app.escritorio, documento, dirRenderer) };
}

export async function generarPdf(
  app: ProgramaQueImprime,
  dirRenderer: string,
  obra: ObraAbierta,
  pedido: PedidoReporte,
): Promise<{ pdf: Uint8Array; titulo: string }> {
  const { titulo, imprimir } = await armarInforme(app, dirRenderer, obra, pedido);
  return { pdf: await imprimir(), titulo };
}
