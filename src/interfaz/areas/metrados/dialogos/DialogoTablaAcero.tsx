// La tabla de acero de la obra: peso por metro, gancho y empalme de cada diámetro.
import {
  type AceroDiametro,
  GANCHOS_E060,
  normalizarTablaAcero,
} from "@marevia/shared/metrados/metrados-acero";
import { useState } from "react";
import { Boton } from "../../../kit/Boton";
import { abrirDialogo } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { textoCadena } from "../../../nucleo/formato";
import { guardarViendo, versionVista } from "../../../nucleo/reemplazo";
import { operar } from "../datos";
import { botonesGuardar } from "./DialogoSectores";
import { insistir } from "./pedir";

/**
 * Single source for the columns: the field names give the Campo type, the keys tablaDe copies and
 * the inputs of each row, while the second element is the heading. A new column therefore has to
 * be a field of AceroDiametro.
 */
const COLUMNAS = [
  ["kgm", "kg/m"],
  ["gancho", "Longitudinal (m)"],
  ["ganchoEstribo", "Gancho estribo (m)"],
  ["empalme", "Empalme (m)"],
] as const;
type Campo = (typeof COLUMNAS)[number][0];
/** Los textos escritos, por diámetro. */
type Tabla = Record<string, Record<Campo, string>>;

type Ganchos = NonNullable<ReturnType<typeof GANCHOS_E060.get>>;

/** Pone los ganchos de la norma; donde no los hay, queda lo escrito. */
export const conGanchos = (
  tabla: Tabla,
  de: (ganchos: Ganchos) => Partial<Record<Campo, number | null>>,
): Tabla =>
  Object.fromEntries(
    Object.entries(tabla).map(([k, valores]) => {
      // A diameter with no entry yields an empty list of new values, so its row is copied with the
      // texts it had.
      const ganchos = GANCHOS_E060.get(k);
      // Null marks a hook the reference does not give. Dropping it here keeps the typed text: a "1
      // 1/8" row with "9" as stirrup hook still has "9" after loading.
      const nuevos = Object.entries(ganchos ? de(ganchos) : {}).filter(([, valor]) => valor !== null);
      // Later keys win in the spread, so reference values replace typed ones and the other fields,
      // such as kgm and empalme, stay. Numbers become text because the inputs hold strings: 0.223
      // is stored as "0.223".
      return [
        k,
        { ...valores, ...Object.fromEntries(nuevos.map(([campo, valor]) => [campo, String(valor)])) },
      ];
    }),
  );

/**
 * Builds the starting texts of the dialog and, in guardar, the texts to compare against. Using one
 * function for both means an untouched field is equal to its original and does not count as a
 * change.
 */
const tablaDe = (diametros: readonly AceroDiametro[]): Tabla =>
  Object.fromEntries(
    diametros.map(diametro => [
      diametro.k,
      Object.fromEntries(COLUMNAS.map(([campo]) => [campo, textoCadena(diametro[campo])])) as Tabla[string],
    ]),
  );

function guardar(diametros: readonly AceroDiametro[], tabla: Tabla) {
  // The whole table is checked, including rows that were not edited. The result serves just to
  // stop on an error; what is sent below are the typed texts.
  const revisada = normalizarTablaAcero(tabla);
  if (!revisada.ok) {
    mostrarAviso("error", revisada.error);
    return null;
  }
  const antes = tablaDe(diametros);
  // Compares text, not numbers, so changing "0.5" to "0.50" counts as a change. The assertions
  // rely on the table having a row for each diameter: it starts from tablaDe, and both the hook
  // buttons and the inputs keep its keys.
  const cambiados = (k: string) =>
    Object.entries(tabla[k]!).filter(([campo, v]) => v !== antes[k]![campo as Campo]);
  // Each diameter keeps its key even when nothing changed. If just the hook of "1/2" was edited,
  // that entry is { gancho: "0.223" } and the others are empty objects.
  const acero = Object.fromEntries(diametros.map(({ k }) => [k, Object.fromEntries(cambiados(k))]));
  return operar({ op: "guardarConfig", acero, antes }, "Tabla de acero guardada.");
}

interface PropsTabla {
  diametros: readonly AceroDiametro[];
  /**
   * Holder shared with dialogoTablaAcero; its table is replaced on each edit, so read it after the
   * dialog closes.
   */
  escrito: { tabla: Tabla };
  editable: boolean;
}

function TablaAcero({ diametros, escrito, editable }: PropsTabla) {
  const [tabla, escribir] = useState(escrito.tabla);
  // The new table goes to the holder for saving and to the state for drawing. Callers pass a fresh
  // object, never the current one altered in place, or React would not redraw.
  const cambiar = (nueva: Tabla) => {
    escrito.tabla = nueva;
    escribir(nueva);
  };
  return (
    <>
      <p className="dlg-explicacion">
        Longitudes de corte por el eje desde la tangencia hasta el extremo. Verifique las dimensiones del
        plano y el diámetro real antes de guardar. Cada valor longitudinal se aplica al diámetro en toda la
        obra.
      </p>
      <details className="desplegable">
        <summary>Criterio de la E.060 y límites</summary>
        <p className="bloque-nota">
          Artículos 7.1, 7.2 y 21.1. Se suma el arco por el eje a la extensión recta y se redondea hacia
          arriba al milímetro. El estribo sísmico de 135° se usa en barras con distribución. Revise los
          estribos sin distribución y los anclajes por separado.
        </p>
        <p className="bloque-nota">
          Para 6 mm se requiere el detalle del proyectista. No se sugieren estribos de más de una pulgada. Los
          diámetros comerciales mayores se estiman con los nominales de las barras #9, #10 y #11. Al cargar la
          tabla se conservan los diámetros sin referencia.
        </p>
      </details>
      {editable && (
        <div className="banda">
          <Boton
            chico
            onClick={() =>
              cambiar(conGanchos(tabla, ({ gancho, ganchoEstribo }) => ({ gancho, ganchoEstribo })))
            }
          >
            Cargar 90° y estribos 135°
          </Boton>
          <Boton chico onClick={() => cambiar(conGanchos(tabla, ({ gancho180 }) => ({ gancho: gancho180 })))}>
            Cargar longitudinales 180°
          </Boton>
        </div>
      )}
      <table className="tabla met-diametros">
        <thead>
          <tr>
            <th>Diámetro</th>
            {COLUMNAS.map(([campo, titulo]) => (
              <th key={campo} className="num">
                {titulo}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {diametros.map(({ k, lbl }) => (
            <tr key={k}>
              <td>Ø {lbl}</td>
              {COLUMNAS.map(([campo, titulo]) => (
                <td key={campo}>
                  <input
                    className="num"
                    inputMode="decimal"
                    aria-label={`${titulo}, Ø ${lbl}`}
                    readOnly={!editable}
                    value={tabla[k]![campo]}
                    onChange={evento =>
                      cambiar({ ...tabla, [k]: { ...tabla[k]!, [campo]: evento.target.value } })
                    }
                  />
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </>
  );
}

export async function dialogoTablaAcero(
  diametros: readonly AceroDiametro[],
  editable: boolean,
): Promise<void> {
  // Taken once, before the first opening, and reused on each save attempt, so guardarViendo
  // receives the version the user was looking at when editing began.
  const alAbrir = versionVista();
  await insistir<{ tabla: Tabla }, object>(
    async anterior => {
      // A repeated attempt continues with the table already typed; the first one starts from the
      // saved diameters.
      const escrito = anterior ?? { tabla: tablaDe(diametros) };
      const acepta = await abrirDialogo(
        "Tabla de acero de la obra",
        <TablaAcero diametros={diametros} escrito={escrito} editable={editable} />,
        botonesGuardar(editable),
        true,
      );
      return acepta ? escrito : null;
    },
    async ({ tabla }) => guardarViendo(alAbrir, () => guardar(diametros, tabla)),
  );
}
