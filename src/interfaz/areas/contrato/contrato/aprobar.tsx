// El presupuesto pasa a ser la base del contrato, con sus precios o con los de la oferta.

import { mensajeDe } from "@marevia/shared/errores";
import type { Vistas } from "../../../../main/puente/vistas";
import { operarConConfirmacion, pedirDatos } from "../../../kit/dialogos";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { leerEstado } from "../../../nucleo/estado";
import { codigoYDescripcion, formatoMoneda, textoConteo } from "../../../nucleo/formato";
import { invocarConAviso } from "../../../nucleo/peticiones";
import { abrirVista } from "../../../nucleo/vistas";
import { campoFechaContrato } from "../../../textos/contrato";
import { erroresFormulario, valorValidado } from "../../../textos/formularios";
import { CAMPO_DOCUMENTO, CAMPO_FECHA } from "./DocumentoContrato";

type DatosPartidas = Vistas["partidas"];
type Partida = DatosPartidas["filas"][number];

const leerPartidas = () =>
  new Promise<DatosPartidas>((resolver, rechazar) => {
    const cerrar = abrirVista("partidas", "{}", {
      datos: datos => {
        cerrar();
        resolver(datos as unknown as DatosPartidas);
      },
      error: mensaje => rechazar(new Error(mensaje)),
    });
  });

const COLUMNAS: readonly ColumnaTramos<Partida>[] = [
  { titulo: "Partida", celda: codigoYDescripcion, ancho: 150, crecer: true },
  { titulo: "Unidad", campo: "und", ancho: 66 },
  { titulo: "Metrado", campo: "met", formato: "num", ancho: 86 },
  { titulo: "PU", campo: "pu", formato: "num", ancho: 80 },
  { titulo: "Estado", campo: "est", formato: "estado", ancho: 84 },
];

const PREFIJO = "Contrato N° ";

const PRECIOS = [
  ["Expediente", "Expediente técnico (metrados y precios del presupuesto)"],
  [
    "Oferta",
    "Oferta del contratista (después de copiar los metrados, importe su archivo con los precios, los APU y el GG)",
  ],
] as const;

function LoQueSeCopia({ filas, presupuesto, _cab }: DatosPartidas) {
  return (
    <div className="contrato-revisar">
      <p>
        Revise antes de copiar. Cambiar los precios de Recursos después no alterará esta base contractual.
      </p>
      <p>
        <b>
          {textoConteo(filas.length, "partida", "partidas")} · Costo directo{" "}
          {formatoMoneda(presupuesto.cd, _cab.moneda)}
        </b>
      </p>
      <details className="desplegable">
        <summary>Revisar cantidades y precios que se copiarán</summary>
        <TablaTramos rotulo="Partidas que se copian al contrato" columnas={COLUMNAS} filas={filas} />
      </details>
    </div>
  );
}

export async function aprobarPresupuesto(): Promise<void> {
  // Lo que falte se dice antes de que alguien llene los datos.
  if (!(await invocarConAviso("ops:aprobarContrato", { revisar: true }))) return;
  let datos: DatosPartidas;
  try {
    datos = await leerPartidas();
  } catch (error) {
    mostrarAviso("error", mensajeDe(error));
    return;
  }
  const filas = datos.filas.filter(({ tipo }) => tipo === "Partida");
  const valores = await pedirDatos(
    "Aprobar presupuesto como contrato",
    [
      { ...CAMPO_DOCUMENTO, valor: PREFIJO, obligatorio: true },
      CAMPO_FECHA,
      { clave: "precios", etiqueta: "Precios del contrato", opciones: PRECIOS },
    ],
    "Aprobar",
    <LoQueSeCopia {...datos} filas={filas} />,
    false,
    escritos =>
      erroresFormulario(
        // El prefijo solo no es un documento.
        { ...escritos, doc: escritos.doc!.trim() === PREFIJO.trim() ? "" : escritos.doc },
        { fecha: campoFechaContrato },
        { doc: "Indique el documento que aprueba la base contractual." },
      ),
  );
  if (!valores) return;
  const pedido = {
    doc: valores.doc!.trim(),
    fechaDoc: valorValidado(valores, "fecha", campoFechaContrato) ?? undefined,
  };
  const aprobado = await invocarConAviso<{ mensaje: string }>(
    "ops:aprobarContrato",
    pedido,
    ({ mensaje }) => mensaje,
  );
  if (!aprobado || valores.precios !== "Oferta" || !leerEstado().obra.abierta) return;
  await operarConConfirmacion("contrato:oferta", {}, "Precios de la oferta", "Aplicar", {
    devolver: ["lineas"],
  });
}
