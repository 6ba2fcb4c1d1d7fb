// Traer metrados de otra planilla u otra obra: de dónde, qué columnas y a qué partidas. Nada se guarda hasta
// el último botón.

import { useMemo, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { Opciones } from "../../../kit/Opciones";
import { mostrarAviso } from "../../../nucleo/avisos";
import { textoConteo } from "../../../nucleo/formato";
import { invocarConAviso } from "../../../nucleo/peticiones";
import type { NodoMetrados } from "../datos";
import {
  type Decisiones,
  type Fuente,
  llegadasDe,
  opcionesPorUnidad,
  type RevisionPlanilla,
  resumenImportacion,
} from "./destinos";
import { type HojaElegida, PasoColumnas } from "./PasoColumnas";
import { PasoOrigen } from "./PasoOrigen";
import { PasoPartidas } from "./PasoPartidas";
import { PasoRevision } from "./PasoRevision";
import "./importar.css";

/** De una hoja, dónde están su encabezado y sus columnas; la fila va desde 1. */
const hojaElegida = (fuente: Extract<Fuente, { tipo: "planilla" }>, nombre: string): HojaElegida => {
  // An unknown name falls back to the first sheet, so the source must bring at least one.
  const hoja = fuente.hojas.find(hoja => hoja.nombre === nombre) ?? fuente.hojas[0]!;
  const { encabezado } = hoja;
  // The detected row counts from 0 and the form shows it from 1, so a header at 4 appears as 5.
  // Without a detected header this gives row 1 and an empty mapping, which the user has to fill
  // in.
  return { hoja: hoja.nombre, fila: (encabezado?.fila ?? 0) + 1, mapeo: encabezado?.mapeo ?? {} };
};

interface PropsAsistente {
  arbol: readonly NodoMetrados[];
  cerrar: () => void;
}

/**
 * Holds the state of the whole import, and the steps receive it as props. Reading fills fuente; a
 * spreadsheet then needs its columns confirmed and a revision before the summary appears, while
 * another project goes straight to its partidas. Whatever changes the input of the revision sets
 * it to null, which hides the summary and the import button until it is reviewed again.
 */
export function AsistenteImportarMetrados({ arbol, cerrar }: PropsAsistente) {
  // An empty or absent subp becomes an empty array, which flatMap drops; the Set then removes
  // repeats and keeps the order of the tree.
  const subps = useMemo(() => [...new Set(arbol.flatMap(({ subp }) => subp || []))], [arbol]);
  const [subp, elegirSubp] = useState(subps[0] ?? "");
  // Its token identifies what was read in the later review and apply requests, so those two run
  // only once this is set.
  const [fuente, fijarFuente] = useState<Fuente | null>(null);
  const [elegida, fijarElegida] = useState<HojaElegida | null>(null);
  const [revision, fijarRevision] = useState<RevisionPlanilla | null>(null);
  // Maps the clave of an incoming partida to the destination picked by hand. It is emptied
  // whenever the partidas are read or searched again, since the old choices answered another
  // result.
  const [decisiones, decidir] = useState<Decisiones>({});
  // Used only when the source is another project; for a spreadsheet the partidas come from the
  // revision.
  const [elegidas, elegir] = useState<ReadonlySet<string>>(new Set());
  // The empty string means the user has not chosen yet. There is no default because replacing
  // discards rows the project already has.
  const [existentes, tratarExistentes] = useState<"" | "agregar" | "reemplazar">("");
  const [noCuadran, tratarNoCuadran] = useState<"medidas" | "parcial">("medidas");
  const [ocupado, ocupar] = useState(false);
  const porUnidad = useMemo(() => opcionesPorUnidad(arbol, subp), [arbol, subp]);

  /** Una petición a la vez. */
  const pedir = async <R,>(hacer: () => Promise<R>): Promise<R> => {
    // The flag disables the buttons that start requests. It is released in finally, so a rejected
    // request does not leave the wizard blocked.
    ocupar(true);
    try {
      return await hacer();
    } finally {
      ocupar(false);
    }
  };
  // Without a code it returns an empty object, so the request carries no subp key at all instead
  // of an empty one.
  const enSubp = (codigo = subp) => (codigo ? { subp: codigo } : {});

  const leer = (origen: { texto?: string }) =>
    pedir(async () => {
      const leida = await invocarConAviso("metrados:importarLeer", { ...origen, ...enSubp() });
      // With no result, the earlier source, revision and decisions stay as they were.
      if (!leida) return;
      fijarFuente(leida);
      fijarRevision(null);
      decidir({});
      tratarExistentes("");
      // Every partida of another project starts out selected. The return also skips the sheet and
      // header steps, which make sense only for a spreadsheet.
      if (leida.tipo === "obra") return elegir(new Set(leida.partidas.map(({ clave }) => clave)));
      // The sheet proposed by the reading comes preselected, with its detected header if it has
      // one.
      fijarElegida(hojaElegida(leida, leida.hoja));
      if (leida.aviso) mostrarAviso("aviso", leida.aviso);
      if (!leida.encabezado)
        mostrarAviso("aviso", "No se reconoció la fila de encabezados: indique la fila y las columnas.");
    });

  const revisar = (hoja: HojaElegida) => {
    // Compared with undefined because column 0 is a valid choice and would fail a plain truth
    // test.
    if (hoja.mapeo.desc === undefined) {
      mostrarAviso("aviso", "Indique la columna de la descripción.");
      return;
    }
    return pedir(async () => {
      const revisada = await invocarConAviso("metrados:importarRevisar", {
        token: fuente!.token,
        ...pedidoHoja(hoja),
        ...enSubp(),
      });
      // A failed review, or a reply of the other type, leaves the current revision and decisions
      // untouched.
      if (revisada?.tipo !== "planilla") return;
      fijarRevision(revisada);
      decidir({});
    });
  };

  /** Las partidas de otra obra se buscan de nuevo en el subpresupuesto elegido. */
  const cambiarSubp = async (codigo: string) => {
    elegirSubp(codigo);
    fijarRevision(null);
    decidir({});
    // A spreadsheet stops here: its revision has just been cleared, and the user has to press
    // «Revisar» to match it against the new subpresupuesto.
    if (fuente?.tipo !== "obra") return;
    await pedir(async () => {
      // The new code is passed explicitly because subp still holds the old value in this closure
      // until the next render.
      const pedido = { token: fuente.token, ...enSubp(codigo) };
      const revisada = await invocarConAviso("metrados:importarRevisar", pedido);
      // Only the partidas are replaced; the token, the name and the boxes already ticked are kept.
      if (revisada?.tipo === "obra") fijarFuente({ ...fuente, partidas: revisada.partidas });
    });
  };

  const importar = () =>
    pedir(async () => {
      // Sends the choices together with the token rather than the rows themselves. For another
      // project it adds the ticked keys; for a spreadsheet, the sheet, its header row, its mapping
      // and what to do with the rows that do not match.
      const hecho = await invocarConAviso(
        "metrados:importarAplicar",
        {
          token: fuente!.token,
          decisiones,
          existentes: existentes || undefined,
          ...enSubp(),
          ...(fuente!.tipo === "obra" ? { partidas: [...elegidas] } : { ...pedidoHoja(elegida!), noCuadran }),
        },
        ({ mensaje }) => mensaje,
      );
      // The wizard closes only when the import succeeded; otherwise the decisions remain on screen
      // for another try.
      if (hecho) cerrar();
    });

  // Gives both sources the same shape, with n as the number of rows and total as the quantity, so
  // that the summary and the arrivals are computed in one way. It is undefined while a spreadsheet
  // has no revision.
  const porImportar =
    fuente?.tipo === "obra"
      ? fuente.partidas
          .filter(({ clave }) => elegidas.has(clave))
          .map(p => ({ ...p, n: p.nfilas, total: p.met }))
      : revision?.partidas.map(p => ({ ...p, n: p.filas.length, total: p.totalCalc }));
  const resumen = porImportar && resumenImportacion(porImportar, decisiones);
  const llegadas = llegadasDe(porImportar ?? [], decisiones, arbol);
  // Blocks the import while some destination already has a metrado and the user has not said
  // whether to add or replace.
  const faltaElegir = llegadas.size > 0 && existentes === "";
  const comunes = {
    llegadas,
    decisiones,
    // Updates from the previous value, so consecutive choices do not overwrite each other.
    decidir: (clave: string, valor: string) => decidir(antes => ({ ...antes, [clave]: valor })),
    porUnidad,
  };

  return (
    <section className="imp-met" aria-label="Importar metrados">
      <header className="banda">
        <h2>Importar metrados</h2>
        <p className="banda-nota">
          Trae títulos, partidas y filas de otra planilla. Nada se guarda hasta pulsar «Importar»; Ctrl+Z
          deshace la importación completa.
        </p>
        <Boton onClick={cerrar}>Cancelar</Boton>
      </header>
      <PasoOrigen
        fuente={fuente}
        subps={subps}
        subp={subp}
        alCambiarSubp={cambiarSubp}
        ocupado={ocupado}
        leer={leer}
      />
      {fuente?.tipo === "planilla" && elegida && (
        <PasoColumnas
          fuente={fuente}
          elegida={elegida}
          encabezados={revision?.encabezados}
          alElegirHoja={nombre => {
            // Another sheet brings its own header and mapping, so the columns chosen for the
            // previous one are dropped.
            fijarElegida(hojaElegida(fuente, nombre));
            fijarRevision(null);
          }}
          alCambiar={cambio => {
            // The change is partial: a new row keeps the mapping, and a new mapping keeps the row.
            // Either one invalidates the revision.
            fijarElegida({ ...elegida, ...cambio });
            fijarRevision(null);
          }}
          revisar={() => revisar(elegida)}
          ocupado={ocupado}
        />
      )}
      {revision && <PasoRevision revision={revision} {...comunes} />}
      {fuente?.tipo === "obra" && (
        <PasoPartidas fuente={fuente} elegidas={elegidas} elegir={elegir} {...comunes} />
      )}
      {resumen && (
        <>
          <div className="imp-opciones">
            {llegadas.size > 0 && (
              <Opciones
                etiqueta={`${textoConteo(llegadas.size, "partida ya tiene", "partidas ya tienen")} metrado:`}
                valor={existentes}
                opciones={[
                  ["agregar", `Agregar las filas en un grupo «Importado: ${fuente!.nombre}»`],
                  ["reemplazar", "Reemplazar sus filas"],
                ]}
                alElegir={tratarExistentes}
              />
            )}
            {(revision?.resumen.noCuadran ?? 0) > 0 && (
              <Opciones
                etiqueta="Filas que no cuadran:"
                valor={noCuadran}
                opciones={[
                  ["medidas", "Importar las medidas (el programa recalcula)"],
                  ["parcial", "Importar el parcial del Excel como cantidad directa"],
                ]}
                alElegir={tratarNoCuadran}
              />
            )}
            {revision && (
              <p className="bloque-nota">
                Las partidas nuevas se crean sin APU, bajo el título equivalente de la obra (o uno nuevo con
                el nombre del Excel). Cada fila guarda en «Plano / sustento» el archivo y la fila de origen.
              </p>
            )}
          </div>
          <footer className="imp-pie">
            <Boton onClick={cerrar}>Cancelar</Boton>
            {resumen.sinDecidir > 0 && (
              <span className="est-rev">
                {textoConteo(resumen.sinDecidir, "partida", "partidas")} por confirmar: elija su destino («En
                esta obra»).
              </span>
            )}
            {faltaElegir && (
              <span className="est-rev">Elija si el metrado que ya hay se conserva o se reemplaza.</span>
            )}
            <Boton
              variante="primario"
              disabled={ocupado || resumen.partidas === 0 || resumen.sinDecidir > 0 || faltaElegir}
              onClick={importar}
            >
              Importar {textoConteo(resumen.partidas, "partida", "partidas")} y{" "}
              {textoConteo(resumen.filas, "fila", "filas")}
            </Boton>
          </footer>
        </>
      )}
    </section>
  );
}

/**
 * Undoes the shift made in hojaElegida, because the request counts rows from 0: row 5 on screen is
 * sent as 4.
 */
const pedidoHoja = ({ hoja, fila, mapeo }: HojaElegida) => ({ hoja, filaEncabezado: fila - 1, mapeo });
