// Un presupuesto leído de S10 entra a una obra en un solo paso, que se puede deshacer.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { type BaseIu, REAGRUPADOS_2025 } from "@marevia/shared/indices/iu";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { PasoEdicion } from "../../db/ediciones";
import { completarCatalogoIu } from "../../db/filas/lista-iu";
import type { Adelantar } from "../../db/filas/obra-db";
import type { ObraSesion } from "../../db/sesion";
import { clave, conContrato, proyectoDe, type Registro, texto } from "../filas";
import { subpDeImportacion } from "../metrados/importar-metrados-revisar";
import { indicesPuestos } from "./codigos-libres";
import { agregarAlPresupuesto } from "./s10-agregar";
import type { LecturaS10 } from "./s10-hojas";
import { IGV } from "./s10-pie";
import { pasosAparte, subpresupuestoNuevo } from "./s10-subpresupuesto";

export interface OpcionesS10 {
  /** En lugar del presupuesto de la obra; si no, además de él. */
  reemplazar?: boolean;
  /** También los porcentajes del pie y los datos de la cabecera. */
  actualizarProyecto?: boolean;
  /** En una obra con sus gastos generales detallados, si en su lugar vale la tasa del libro. */
  gastosDelLibro?: boolean;
  /** Si se agrega, el subpresupuesto del libro que la obra no tiene; si no, entra en uno de los suyos. */
  aparte?: boolean;
}

const PRIMER_DIA_BASE_2025 = "2026-01-01";
const DATOS_DE_OBRA = ["codigo", "cliente", "ubic", "fecha_ppto"] as const;
/** La planilla de metrados se va con las partidas que mide. */
const TABLAS_PRESUPUESTO = ["apu", "metrados", "partidas", "recursos"] as const;

export async function aplicarS10EnSesion(
  sesion: ObraSesion,
  lectura: LecturaS10,
  opciones: OpcionesS10 = {},
  adelantar?: Adelantar,
): Promise<{ mensaje: string }> {
  if (conContrato(sesion)) {
    throw new ErrorUsuario(
      "Esta obra ya tiene un contrato aprobado. Cree una obra nueva desde Inicio → «Importar presupuesto S10» para no alterar el contrato vigente.",
    );
  }
  const { archivo, conteo, totalesCalculados } = lectura.previa;
  await sesion.editarVariasAparte(
    `Importar presupuesto S10 (${archivo})`,
    () => pasosDe(sesion, lectura, opciones),
    adelantar,
  );
  const { partidas, titulos, recursos, lineasApu } = conteo;
  const cd = `${simboloMoneda(proyectoDe(sesion))} ${f2(totalesCalculados.cd)}`;
  return {
    mensaje: `Presupuesto S10 importado: ${cifra(partidas, 0)} partidas, ${cifra(titulos, 0)} títulos, ${cifra(recursos, 0)} recursos y ${cifra(lineasApu, 0)} líneas de APU (CD ${cd}). Puede deshacer con Ctrl+Z.`,
  };
}

function pasosDe(
  sesion: ObraSesion,
  lectura: LecturaS10,
  { reemplazar = true, actualizarProyecto = true, gastosDelLibro = false, aparte = true }: OpcionesS10,
): PasoEdicion[] {
  const { db } = sesion;
  const proyecto = proyectoDe(sesion);
  const fecha = texto(lectura.proyectoPatch.fecha_ppto);
  const anterior = reemplazar && actualizarProyecto && fecha !== "" && fecha < PRIMER_DIA_BASE_2025;
  const base: BaseIu = anterior || texto(proyecto?.base_io) === "1992" ? "1992" : "2025";

  const parametros = actualizarProyecto
    ? { ...parametrosDe(lectura, proyecto, reemplazar, gastosDelLibro), ...(anterior && { base_io: "1992" }) }
    : { apu_redondeo: "Tipo S10" };
  const catalogo = completarCatalogoIu(db.listado("iu"), base).map((fila): Registro => ({ ...fila }));
  const indices = new Set([...db.listado("iu"), ...catalogo].map(fila => texto(fila.cod)));
  const { subpresupuesto } = lectura.previa.encabezado;
  const primero = reemplazar || db.contar("partidas") === 0;
  const nuevo = !reemplazar && aparte ? subpresupuestoNuevo(sesion, subpresupuesto) : null;
  const subp = nuevo?.cod ?? subpDeImportacion(sesion, subpresupuesto.split(/\s/)[0]);
  const { recursos, partidas, apu } = reemplazar ? lectura : agregarAlPresupuesto(sesion, lectura, subp);
  const codigos = new Set(partidas.map((partida: Registro) => clave(partida.cod)));
  codigos.delete("");
  const suIndice = indicesPuestos(db.listado("recursos"));

  const pasos: PasoEdicion[] = [
    {
      tabla: "proyecto",
      filas: [{ id: "proyecto", ...parametros, ...(primero && { subp_libro: subpresupuesto }) }],
    },
    ...(reemplazar
      ? TABLAS_PRESUPUESTO.map(tabla => ({ tabla, borrar: db.listado(tabla).map(({ id }) => id) }))
      : // Lo que quedó de partidas eliminadas se sumaría a las nuevas que tomen su código.
        (["apu", "metrados"] as const).map(tabla => ({
          tabla,
          borrar: db.listado(tabla).flatMap(({ id, par }) => (codigos.has(clave(par)) ? id : [])),
        }))),
    ...(nuevo ? pasosAparte(sesion, nuevo) : []),
    { tabla: "iu", filas: catalogo },
    {
      tabla: "recursos",
      filas: recursos.map((recurso: Registro) => ({
        ...recurso,
        iu: indiceDe(suIndice(recurso), base, indices),
      })),
    },
    {
      tabla: "partidas",
      filas: partidas.map((partida: Registro) => ({ ...partida, ...(subp && { subp }) })),
    },
    { tabla: "apu", filas: apu },
  ];
  return pasos.filter(({ filas = [], borrar = [] }) => filas.length + borrar.length > 0);
}

export const conGastosDetallados = (proyecto: Registro | null): boolean =>
  proyecto?.gg_modo === "Desagregado";

/** Las de una obra que no las tiene, si el pie tampoco las trae. */
const TASAS = { gg: 0, ut: 0, igv: IGV } as const;

/** Lo que el pie no trae no cambia nada. */
function tasasDe(
  { proyectoPatch }: LecturaS10,
  proyecto: Registro | null,
  gastosDelLibro: boolean,
): Registro {
  const tasas = Object.entries(TASAS).map(([campo, usual]) => {
    const leida = proyectoPatch[campo as keyof typeof TASAS];
    return [campo, leida ?? proyecto?.[campo] ?? usual];
  });
  const { gg, ...resto } = Object.fromEntries(tasas);
  if (!conGastosDetallados(proyecto)) return { gg, ...resto };
  return gastosDelLibro && proyectoPatch.gg !== undefined ? { gg, gg_modo: "Porcentaje", ...resto } : resto;
}

/** Los datos que la obra ya tiene no se pisan; su nombre, solo si se reemplaza el presupuesto. */
function parametrosDe(
  lectura: LecturaS10,
  proyecto: Registro | null,
  reemplazar: boolean,
  gastosDelLibro: boolean,
): Registro {
  const { proyectoPatch, nombreSupuesto } = lectura;
  const { apu_redondeo, igv_motivo, nombre } = proyectoPatch;
  const vacio = (campo: string) => texto(proyecto?.[campo]) === "";
  const sinNombre = vacio("nombre") || texto(proyecto?.nombre) === "Nueva obra";
  const datos = DATOS_DE_OBRA.filter(campo => proyectoPatch[campo] && vacio(campo));
  return {
    apu_redondeo,
    ...tasasDe(lectura, proyecto, gastosDelLibro),
    ...(igv_motivo && vacio("igv_motivo") && { igv_motivo }),
    ...(nombre && ((reemplazar && !nombreSupuesto) || sinNombre) && { nombre }),
    ...Object.fromEntries(datos.map(campo => [campo, proyectoPatch[campo]])),
  };
}

/** El índice con que la obra conoce al del recurso; ninguno si no está en su lista. */
function indiceDe(dado: unknown, base: BaseIu, indices: ReadonlySet<string>): string | null {
  const iu = texto(dado);
  const suyo = base === "2025" && !indices.has(iu) ? (REAGRUPADOS_2025[iu] ?? iu) : iu;
  return indices.has(suyo) ? suyo : null;
}
