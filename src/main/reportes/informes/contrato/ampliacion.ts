// El expediente de una ampliación: su ficha, sus plazos, lo que suma y qué hace a la ruta crítica.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { Fila } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, rotuloLista } from "@marevia/shared/norma/regimen";
import type { ObraSesion } from "../../../db/sesion";
import {
  delCodigo,
  type EstadoAmpliacion,
  estadoAmpliaciones,
  plazoCalculado,
} from "../../../servicios/contrato/ampliaciones-plazos";
import type { EtapaAmpliacion } from "../../../servicios/contrato/ampliaciones-tramite";
import {
  type ActividadAtrasada,
  gestionConCronograma,
  resumenDeLaObra,
} from "../../../servicios/contrato/cronograma-contrato";
import {
  type ComparacionRutaCritica,
  type CorteRutaCritica,
  type RutaCriticaAmpliacion,
  rutaCriticaAmpliacion,
  rutaCriticaPlazo,
} from "../../../servicios/contrato/fragnet";
import { conMayuscula } from "../../../servicios/contrato/observar";
import { suspensionDelTermino } from "../../../servicios/contrato/suspension-nota";
import { type Proyecto, porId, proyectoDe, texto } from "../../../servicios/filas";
import { cifras } from "../../cifras";
import type { CtxReporte, Cuerpo } from "../../contexto";
import { firmasObra } from "../../firmas";
import { columnas, Franja, lista, pares, TEXTO, total } from "../../lista";
import { esc } from "../../pagina";
import { celda, nota, seccion, textos } from "../../piezas";

/** "A01 Excavación (-3 d); A02 Zapatas" */
export const listaActividades = (
  actividades: readonly (Pick<ActividadAtrasada, "codigo" | "nombre"> & { holgura?: number })[],
): string =>
  actividades
    .map(({ codigo, nombre, holgura }) =>
      `${codigo} ${nombre}${holgura === undefined ? "" : ` (${holgura} d)`}`.trim(),
    )
    .join("; ") || "Ninguna";

export const rotuloConAmpliacion = ({ dias, origen }: ComparacionRutaCritica): string =>
  `Con la ampliación (+${dias} días ${origen})`;

/** Lo que dice el cronograma de la causal; vacío si no hay cronograma. */
const textoFragnet = (ruta: RutaCriticaAmpliacion): string =>
  "error" in ruta ? ruta.error : "sinCronograma" in ruta ? "" : ruta.texto;

export function cuerpoAmpliacion({ sesion, hoy, opciones }: CtxReporte): Cuerpo {
  const cod = texto(opciones.doc);
  if (!cod) throw new ErrorUsuario("Elija la ampliación en Ampliaciones de plazo.");
  return { cuerpo: pdfAmpliacion(sesion, hoy, cod), subtitulo: cod };
}

export function pdfAmpliacion(sesion: ObraSesion, hoy: string, cod: string): string {
  const proyecto = proyectoDe(sesion) ?? {};
  const estados = estadoAmpliaciones(sesion, hoy);
  const suyas = delCodigo(estados, cod);
  if (suyas.length === 0) throw new ErrorUsuario(`No existe la ampliación ${cod}.`);
  const filas = porId(sesion.db.listado("ampliaciones"));
  const { termino } = plazoCalculado(sesion, hoy);
  const calendario =
    suyas[0]!.norma === "RLCE 198"
      ? "La solicitud se presenta dentro de los 15 días calendario siguientes al fin de la causal; si el último día es inhábil, vence el primer día hábil siguiente (RLCE 143; Código Civil 183, inc. 5). "
      : "";
  return [
    ...suyas.flatMap(estado => {
      const fila = filas.get(estado.id)!;
      return [
        ficha(fila, estado, proyecto),
        cronologia(estado),
        cuantificacion(estado),
        acumulado(sesion, hoy, estados, estado, proyecto),
        rutaCritica(sesion, hoy, estado, fila, proyecto),
      ];
    }),
    nota(
      `Término vigente calculado: ${fechaPe(termino) || "—"}. Días hábiles sin sábados, domingos ni feriados nacionales; los feriados regionales y los días no laborables se registran en Proyecto. ${calendario}La holgura del cronograma está en días laborables de su calendario.`,
    ),
    firmasObra(proyecto),
  ].join("");
}

function ficha(
  f: Readonly<Fila<"ampliaciones">>,
  { cod, estado, est }: EstadoAmpliacion,
  proyecto: Proyecto,
) {
  const fin = fechaPe(f.f_fin);
  const hasta = fin ? ` al ${fin}` : ", sin fecha de fin (ampliación parcial)";
  const fecha = fechaPe(f.res_fecha);
  const resolucion = `${texto(f.resolucion) || "—"}${fecha && ` del ${fecha}`}${texto(f.autoridad) && ` · ${texto(f.autoridad)}`}`;
  return seccion(
    `Ficha de la ampliación ${cod}`,
    pares([
      ["Causal", rotuloLista(f.causal, proyecto)],
      ...(texto(f.vinculado) ? [["Documento vinculado", f.vinculado] as const] : []),
      ["Período de la causal", (fechaPe(f.f_ini) || "—") + hasta],
      ["Asientos del cuaderno", `${texto(f.as_ini) || "—"} (inicio) · ${texto(f.as_fin) || "—"} (fin)`],
      ["Actividades críticas afectadas", texto(f.criticas) || "—"],
      ["Riesgos", texto(f.riesgos) || "—"],
      ["Resolución", resolucion],
      ["Estado", estado],
      ["Control", est],
    ]),
  );
}

const cronologia = ({ norma, etapas }: EstadoAmpliacion): string =>
  seccion(
    `Cronología y plazos (${norma})`,
    lista<EtapaAmpliacion>(
      columnas(
        ["Etapa", ({ etapa }) => etapa],
        ["Fecha", ({ fecha }) => fechaPe(fecha) || "—"],
        ["Fecha límite", ({ limite }) => fechaPe(limite) || "—"],
        ["Cumplimiento", ({ cumple }) => cumple],
      ),
      etapas,
    ),
  );

const dias = (n: number | null): string => (n === null ? "—" : String(n));

const cuantificacion = ({ dias_sol, dias_sup, dias_apr, ficta, cuenta }: EstadoAmpliacion): string =>
  seccion(
    "Cuantificación",
    cifras([
      ["Días solicitados", dias(dias_sol)],
      ["Días según el supervisor", dias(dias_sup)],
      ["Días aprobados", dias(dias_apr)],
      ...(ficta === null ? [] : [["Aprobación ficta (silencio de la entidad)", dias(ficta)] as const]),
      ["Días que suman al plazo vigente", dias(cuenta), "tot"],
    ]),
  );

function acumulado(
  sesion: ObraSesion,
  hoy: string,
  estados: readonly EstadoAmpliacion[],
  propia: EstadoAmpliacion,
  proyecto: Proyecto,
): string {
  const p = plazoCalculado(sesion, hoy);
  const titulos = columnas<EstadoAmpliacion>(
    ["N°", e => e.cod, TEXTO],
    ["Causal", e => rotuloLista(e.causal, proyecto), TEXTO],
    ["Estado", e => e.estado, TEXTO],
    ["Días", e => e.cuenta, String],
  );
  const suma = `Plazo original ${dias(p.original)} + ampliaciones ${p.ampliaciones} − reducciones ${p.reducciones} = plazo vigente calculado`;
  const enCurso = p.suspEnCurso > 0 ? ` y ${p.suspEnCurso} en curso` : "";
  const suspensiones =
    p.suspension > 0 || p.suspEnCurso > 0
      ? nota(
          `Suspensiones del plazo: ${p.suspension} días con reinicio${enCurso}; corren el término sin sumar al plazo vigente (${cita(proyecto, "RLGCP 107 y 202", "RLCE 178", "según el contrato")}).`,
        )
      : "";
  return seccion(
    "Acumulado de ampliaciones",
    lista(titulos, [...estados, total(suma, celda(dias(p.calculado)))], {
      deFila: e => (e === propia ? "tit" : ""),
    }) + suspensiones,
  );
}

// ——— La ruta crítica ———

function rutaCritica(
  sesion: ObraSesion,
  hoy: string,
  estado: EstadoAmpliacion,
  fila: Readonly<Fila<"ampliaciones">>,
  proyecto: Proyecto,
): string {
  const norma = cita(proyecto, "RLGCP 198.1 y 200.1 a", "RLCE 197 y 198.1", "cronograma operativo");
  const documento = gestionConCronograma(sesion);
  const comparacion = documento && rutaCriticaPlazo(sesion, hoy, estado, documento);
  const fragnet = textoFragnet(rutaCriticaAmpliacion(documento, fila));
  return seccion(
    `Ruta crítica antes y después (${norma})`,
    comparacion
      ? `${tablaComparacion(comparacion)}${fragnet && `<p><b>Fragnet:</b> ${esc(fragnet)}</p>`}`
      : "<p>Sin cronograma: registre el cronograma operativo (actividades y predecesoras) para el análisis de la ruta crítica antes y después de la ampliación.</p>",
  );
}

type DelCorte = readonly [rotulo: string, valor: (corte: CorteRutaCritica) => unknown];

const DEL_CORTE: readonly DelCorte[] = [
  ["Plazo vigente", ({ plazo }) => plazo],
  ["Término vigente", ({ termino }) => fechaPe(termino)],
  ["Fin del cronograma operativo", ({ finCpm }) => fechaPe(finCpm)],
  ["Actividades con holgura negativa contra el término", ({ atrasadas }) => listaActividades(atrasadas)],
];

function tablaComparacion(c: ComparacionRutaCritica): string {
  const titulos = columnas<DelCorte>(
    ["", ([rotulo]) => rotulo, TEXTO],
    ["Sin la ampliación", ([, valor]) => valor(c.antes) || "—", TEXTO],
    [rotuloConAmpliacion(c), ([, valor]) => valor(c.despues) || "—", TEXTO],
  );
  const criticas = new Franja({
    antes: [textos("Ruta crítica del cronograma")],
    rotulo: esc(listaActividades(c.criticas)),
  });
  return lista(titulos, [...DEL_CORTE, criticas], { anchos: ["30%", "35%"] });
}

// ——— Encabezado del cronograma impreso ———

/** El plazo del contrato frente al cronograma; vacío si no se puede comparar. */
export function htmlResumenContractual(sesion: ObraSesion, r: ResultadoMotor): string {
  const resumen = resumenDeLaObra(sesion, r);
  if (!resumen) return "";
  const { inicioObra, termino, finCpm, diferencia, atrasadas } = resumen;
  const distancia = (d: number) =>
    d === 0 ? "el mismo día" : d > 0 ? `${d} días después` : `${-d} días antes`;
  const { nota: suspension } = suspensionDelTermino(sesion);
  const lista = atrasadas.map(({ codigo, nombre, holgura }) => `${codigo} ${nombre} (${holgura} d)`);
  return [
    `<div class="contractual"><b>Plazo contractual:</b> inicio ${fechaPe(inicioObra)} · término vigente ${fechaPe(termino)} · fin del cronograma ${fechaPe(finCpm)}${diferencia === null ? "" : ` (${distancia(diferencia)})`}.`,
    suspension && ` ${esc(conMayuscula(suspension))}.`,
    lista.length > 0 &&
      ` <b>Ruta crítica atrasada</b> (holgura total negativa contra el término): ${esc(lista.join("; "))}.`,
    "</div>",
  ]
    .filter(Boolean)
    .join("");
}
