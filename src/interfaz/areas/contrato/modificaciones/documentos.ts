// Las modificaciones bajo el documento que las aprueba, y lo que cada documento pesa en el contrato.

import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { clave } from "@marevia/shared/base/leer";
import { estadoModifGuardado } from "@marevia/shared/catalogo";
import type { Vistas } from "../../../../respuestas";
import type { FilaGrilla, FilaParcial } from "../../../grilla/tipos";
import { textoCadena, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { esDeductivoVinculado, tiposQueSuman } from "../../../textos/contrato";

export type DatosModificaciones = Vistas["modificaciones"];
type Modificacion = DatosModificaciones["filas"][number];
type Incidencia = DatosModificaciones["incidencia"]["docs"][number];

export const SIN_DOCUMENTO = "(sin documento)";

export interface GrupoDocumento {
  doc: string;
  /** Todas sus partidas llevan la misma fecha y el mismo estado. */
  uniforme: boolean;
  fecha: string;
  estado: string;
  filas: readonly Modificacion[];
  monto: number;
  incidencia?: Incidencia;
}

const montoDe = ({ monto }: Modificacion): number => (typeof monto === "number" ? monto : 0);

function grupoDe(filas: readonly Modificacion[], docs: readonly Incidencia[]): GrupoDocumento {
  const [primera] = filas as [Modificacion];
  const doc = textoCadena(primera.doc).trim();
  const fechas = filas.map(({ fecha }) => textoCadena(fecha));
  const vistos = new Set(filas.map(({ estado }) => textoCadena(estado)));
  const estados = new Set([...vistos].map(estadoModifGuardado));
  const uniforme = new Set(fechas).size === 1 && estados.size === 1;
  return {
    doc,
    uniforme,
    fecha: fechas.filter(Boolean).sort()[0] ?? "",
    estado: estados.size > 1 ? "Varios" : [...(vistos.size > 1 ? estados : vistos)][0]!,
    filas,
    monto: filas.reduce((suma, fila) => suma + montoDe(fila), 0),
    incidencia: docs.find(suyo => clave(suyo.doc) === clave(doc || SIN_DOCUMENTO)),
  };
}

const SIN_FECHA = "9999";

/** Por fecha; las que no tienen documento, al final. */
export const agruparDocumentos = ({
  filas,
  incidencia,
}: Pick<DatosModificaciones, "filas" | "incidencia">): GrupoDocumento[] =>
  [...agruparPor(filas, ({ doc }) => clave(doc)).values()]
    .map(suyas => grupoDe(suyas, incidencia.docs))
    .sort(
      (a, b) => Number(!a.doc) - Number(!b.doc) || (a.fecha || SIN_FECHA).localeCompare(b.fecha || SIN_FECHA),
    );

const YA_CUENTA: ReadonlySet<unknown> = new Set(["Aprobado", "Aprobado para pago"]);
const cuenta = ({ estado, tipo }: Modificacion) =>
  YA_CUENTA.has(estado) || (estado === "Autorizado" && tipo === "Mayor metrado");

/** El % acumulado de los grupos que la incidencia no trae: las filas sin documento, que ella separa por número. */
function estimarAcumulados(
  grupos: readonly GrupoDocumento[],
  { original, sumaAlzada }: Pick<DatosModificaciones, "original" | "sumaAlzada">,
): (number | null)[] {
  const suman = tiposQueSuman(sumaAlzada);
  const parte = (filas: readonly Modificacion[]) =>
    filas.reduce((suma, fila) => {
      const signo = suman.includes(textoCadena(fila.tipo)) ? 1 : esDeductivoVinculado(fila.tipo) ? -1 : 0;
      return suma + signo * Math.abs(montoDe(fila));
    }, 0) / original;
  let acumulado = 0;
  return grupos.map(({ filas, incidencia }) => {
    if (!(original > 0)) return null;
    const con = acumulado + parte(filas);
    // Se sigue desde lo que dice la fila de arriba.
    if (filas.every(cuenta) && incidencia?.acumulada) acumulado = incidencia.acumulada / 100;
    else acumulado += parte(filas.filter(cuenta));
    return con;
  });
}

const ID_DOCUMENTO = "d:";
export const esDocumento = ({ _tipo }: Pick<FilaGrilla, "_tipo">): boolean => _tipo === "doc";

/** Una fila por documento y, debajo, sus partidas. Las de un documento uniforme no repiten lo que él dice. */
export function filasDocumento(datos: DatosModificaciones): FilaGrilla[] {
  const grupos = agruparDocumentos(datos);
  const estimados = estimarAcumulados(grupos, datos);
  return grupos.flatMap((grupo, i): FilaGrilla[] => {
    const { doc, uniforme, fecha, estado, filas, monto, incidencia } = grupo;
    return [
      {
        // No es el texto del documento: al corregirlo, la fila sigue siendo la misma.
        id: ID_DOCUMENTO + filas[0]!.id,
        _tipo: "doc",
        _nivel: 1,
        doc: doc || SIN_DOCUMENTO,
        ...(uniforme && { fecha, estado }),
        tipo: [...new Set(filas.map(({ tipo }) => tipo))].join(", "),
        monto,
        _pac: incidencia ? incidencia.acumulada !== null && incidencia.acumulada / 100 : estimados[i],
        _tot: incidencia && (monto < 0 ? -incidencia.total : incidencia.total),
        _aprueba: incidencia?.aprobador,
        pdesc: unirPuntos(textoConteo(filas.length, "partida", "partidas"), incidencia?.est[0]),
        _grupo: grupo,
      },
      ...filas.map(fila => ({ ...fila, _nivel: 2, _grupo: grupo })),
    ];
  });
}

export const grupoDeFila = (fila: FilaGrilla | undefined): GrupoDocumento | undefined =>
  fila?._grupo as GrupoDocumento | undefined;

/** Lo escrito en la fila de un documento va a todas sus partidas. */
export function repartirDocumento(
  editadas: readonly FilaParcial[],
  vista: readonly FilaGrilla[],
): { filas: FilaParcial[]; conDocumento: boolean } {
  const filas = new Map<string | undefined, FilaParcial>();
  let conDocumento = false;
  const juntar = (fila: FilaParcial) => filas.set(fila.id, { ...filas.get(fila.id), ...fila });
  const deDocumento = (id?: string) => id?.startsWith(ID_DOCUMENTO) === true;
  for (const { id, ...campos } of editadas.filter(fila => deDocumento(fila.id))) {
    conDocumento = true;
    const grupo = grupoDeFila(vista.find(fila => fila.id === id));
    for (const suya of grupo?.filas ?? []) juntar({ id: suya.id, ...campos });
  }
  const nuevas = editadas.filter(({ id }) => !id);
  for (const fila of editadas) if (fila.id && !deDocumento(fila.id)) juntar(fila);
  return { filas: [...filas.values(), ...nuevas], conDocumento };
}

const CON_NUMERO = /^(.*?)(\d+)$/;

/** El que sigue a los que ya hay, con su prefijo y sus cifras; «DV-01-1» solo sigue en el documento DV-01. */
export function siguienteNumero(
  filas: readonly Pick<FilaGrilla, "num" | "doc">[],
  documento: string,
): string {
  const numeros = filas
    .filter(({ num, doc }) => !doc || doc === documento || !textoCadena(num).startsWith(`${doc}-`))
    .map(({ num }) => num);
  const leidos = numeros.flatMap(numero => {
    const m = CON_NUMERO.exec(textoCadena(numero));
    return m ? [{ prefijo: m[1]!, cifras: m[2]!.length, n: Number(m[2]) }] : [];
  });
  const ultimo = leidos.at(-1);
  if (!ultimo) return "MOD-01";
  const escribir = (n: number) => ultimo.prefijo + String(n).padStart(ultimo.cifras, "0");
  let n = Math.max(...leidos.filter(l => l.prefijo === ultimo.prefijo).map(l => l.n)) + 1;
  while (numeros.includes(escribir(n))) n++;
  return escribir(n);
}
