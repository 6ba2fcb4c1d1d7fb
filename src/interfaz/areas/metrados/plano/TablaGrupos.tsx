// Los grupos del plano y la partida a la que va cada uno.

import type { MedidaPlano } from "@marevia/shared/texto/unidades";
import { type CSSProperties, memo, useCallback, useDeferredValue, useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { formatoNumero } from "../../../nucleo/formato";
import { ListaLarga } from "../ListaLarga";
import {
  type Asignacion,
  conCambio,
  conCopia,
  concordancia,
  type GrupoPlano,
  type Grupos,
  llevaFactor1,
  llevaFactor2,
  type PartidaPlano,
  type Partidas,
  totalDe,
  unidadDe,
} from "./asignaciones";
import { CampoPartida, type CodigosPartida } from "./CampoPartida";

/**
 * Typed over all the measures, so adding one without a label does not compile. The assisted
 * assignment uses the same labels.
 */
export const ROTULO_MEDIDA: Readonly<Record<MedidaPlano, string>> = {
  longitud: "Longitud (m)",
  perimetro: "Perímetro (m)",
  area: "Área (m²)",
  volumen: "Volumen (m³)",
  cantidad: "Cantidad (und)",
  peso: "Peso (kg)",
  acero: "Acero (kg)",
};

/** Qué se escribe en el primer factor y qué resulta. */
const FACTOR_1: Readonly<Record<string, readonly [placeholder: string, ayuda: string]>> = {
  area: ["espesor", "espesor (m) → m³"],
  acero: ["kg/m", "kg/m (opcional: reemplaza el peso nominal del diámetro)"],
  longitud: ["alto/ancho", "ancho o alto (m) → m²"],
  perimetro: ["alto/ancho", "ancho o alto (m) → m²"],
};
/**
 * Explains a disabled factor field, and also serves as the help for measures that have no entry in
 * the table above.
 */
const SIN_FACTORES = "Esta medida no lleva factores";

interface Columna {
  titulo: string;
  /** En píxeles; la que no lo tiene ocupa el resto. */
  ancho?: number;
  ayuda?: string;
  num?: boolean;
}

/**
 * The order must match the cells of FilaGrupo one by one, because headings and widths are matched
 * to them by position alone. The titles also serve as React keys, so they cannot repeat; only one
 * may be empty.
 */
const COLUMNAS: readonly Columna[] = [
  { titulo: "Usar", ancho: 44 },
  { titulo: "Grupo" },
  { titulo: "Elem.", ancho: 50, num: true },
  { titulo: "Medida", ancho: 124 },
  { titulo: "Total", ancho: 92, num: true },
  { titulo: "Veces", ancho: 48, ayuda: "Multiplicador sin unidad (caras, pisos típicos…)" },
  { titulo: "Factor 1", ancho: 78 },
  {
    titulo: "Factor 2",
    ancho: 56,
    ayuda: "Solo para longitudes: longitud × factor 1 × factor 2 = volumen",
  },
  {
    titulo: "Vanos",
    ancho: 128,
    ayuda:
      "Norma de Metrados: muros, tabiques y tarrajeos con áreas netas. Elija el grupo de vanos (puertas y ventanas) que se resta, o «Área bruta»",
  },
  { titulo: "Partida", ancho: 192 },
  { titulo: "Filas", ancho: 138 },
  { titulo: "", ancho: 58 },
];

/**
 * Builds the track list once for the style sheet, as in "44px minmax(0, 1fr) 50px …". The zero
 * minimum lets the flexible column shrink below its content. The cast is needed because
 * CSSProperties does not know custom properties.
 */
const ANCHOS = {
  "--columnas": COLUMNAS.map(({ ancho }) => (ancho ? `${ancho}px` : "minmax(0, 1fr)")).join(" "),
} as CSSProperties;

/**
 * Only for display: "m2" becomes "m²" and "kg" stays as it is. Comparisons such as the one in
 * Vanos need the plain form.
 */
const enAlto = (unidad: string): string => unidad.replace("2", "²").replace("3", "³");
/**
 * Rows drawn in the first render. With 200 groups, 30 are drawn and then the full 200; with 12,
 * slice simply gives the 12.
 */
const PRIMERAS = 30;
const LARGO_DESC = 40;
const rotuloPartida = ({ cod, desc, und }: PartidaPlano): string =>
  `${cod} — ${desc.slice(0, LARGO_DESC)} (${und})`;
const LARGO_DETALLE = 30;
const rotuloVanos = ({ titulo, detalle }: GrupoPlano): string =>
  `Restar: ${titulo}${detalle ? ` · ${detalle.slice(0, LARGO_DETALLE)}` : ""}`;

/**
 * A value for the list only; it is never stored in the row. Choosing it becomes bruta true with
 * vanos empty, so it must not match the key of any group.
 */
const BRUTA = " bruta";
type Cambiar = (key: string, cambio: Partial<Asignacion>) => void;

interface PropsFila {
  fila: Asignacion;
  grupo: GrupoPlano;
  grupos: Grupos;
  partidas: Partidas;
  codigos: CodigosPartida;
  cambiar: Cambiar;
  copiar: (key: string) => void;
  quitar: (key: string) => void;
}

/**
 * Chooses which group of openings is subtracted from an area. Gross area and a chosen group
 * exclude each other, so each choice writes both fields and no old one survives beside the new.
 */
function Vanos({ fila, grupos, cambiar }: Pick<PropsFila, "fila" | "grupos" | "cambiar">) {
  // Depends on the resulting unit and not on the measure: a length turned into m² by its factor
  // can also have openings subtracted.
  const esArea = unidadDe(fila) === "m2";
  // The assertion holds because TablaGrupos draws only the rows whose group is in the map.
  const titulo = grupos.get(fila.clave)!.titulo;
  const sinVanos = esArea ? "— sin descontar —" : "—";
  // Passed as a function, so the options are built only when the list asks for them and not on
  // each render of each row. The group itself is left out, since it cannot be subtracted from
  // itself, as are groups without an area.
  const opciones = () => [
    ["", sinVanos] as const,
    [BRUTA, "Área bruta (con aviso)"] as const,
    ...[...grupos.values()]
      .filter(({ clave, medidas }) => clave !== fila.clave && medidas.includes("area"))
      .map(grupo => [grupo.clave, rotuloVanos(grupo)] as const),
  ];
  // Outside m² the field shows empty, but nothing is written to the row here.
  const valor = !esArea ? "" : fila.bruta ? BRUTA : fila.vanos;
  // An unknown key finds no group, and the label falls back to the text for no openings.
  const elegido = grupos.get(valor);
  return (
    <ListaLarga
      valor={valor}
      rotulo={valor === BRUTA ? "Área bruta (con aviso)" : elegido ? rotuloVanos(elegido) : sinVanos}
      opciones={opciones}
      alElegir={vanos =>
        cambiar(fila.key, vanos === BRUTA ? { bruta: true, vanos: "" } : { bruta: false, vanos })
      }
      ariaLabel={`Vanos de ${titulo}`}
      title={
        esArea ? "Grupo de vanos que se resta del área, o área bruta (sin descontar)" : "Solo para áreas (m²)"
      }
      disabled={!esArea}
    />
  );
}

/**
 * Joins the search field with the unit check. A global partida gets only an error, while a
 * different unit can be accepted with the checkbox, which is stored in the row as confirmaUnidad.
 */
function Destino({
  fila,
  grupo,
  partidas,
  codigos,
  cambiar,
}: Pick<PropsFila, "fila" | "grupo" | "partidas" | "codigos" | "cambiar">) {
  const { key, par, confirmaUnidad } = fila;
  const partida = partidas.get(par);
  // Without a known partida there is nothing to compare, so a row still unassigned is not marked
  // as wrong.
  const coincide = partida ? concordancia(fila, partidas) : "igual";
  const unidad = unidadDe(fila);
  // Choosing a partida also ticks the row for use. Clearing it passes an empty string, which
  // spreads nothing and leaves that tick as it was. A code that is not among the partidas is shown
  // bare.
  return (
    <>
      <CampoPartida
        codigos={codigos}
        rotulo={partida ? rotuloPartida(partida) : par}
        alElegir={elegida => cambiar(key, { par: elegida, ...(elegida && { incluir: true }) })}
        ariaLabel={`Partida de ${grupo.titulo}`}
        title={
          coincide === "igual"
            ? partida?.desc
            : `La partida se mide en ${partida?.und} y esta medida da ${unidad}`
        }
        invalida={coincide !== "igual"}
      />
      {coincide === "global" && (
        <p className="est-err">La partida es global (Glb): no se mide desde el plano.</p>
      )}
      {coincide === "distinta" && (
        <label className="est-rev">
          La partida es en {partida?.und}; esto da {unidad}.
          <span className="marca-casilla">
            <input
              type="checkbox"
              aria-label={`Importar ${grupo.titulo} con la unidad distinta`}
              checked={confirmaUnidad}
              onChange={evento => cambiar(key, { confirmaUnidad: evento.target.checked })}
            />
            Importar con esta unidad
          </span>
        </label>
      )}
    </>
  );
}

/**
 * Memoised so that typing in one row does not redraw hundreds. It holds only while the other props
 * keep their identity, which is why the table wraps its callbacks and codes in hooks and returns
 * untouched rows as the same objects.
 */
const FilaGrupo = memo((props: PropsFila) => {
  const { fila, grupo, grupos, cambiar, copiar, quitar } = props;
  const { key, incluir, medida, agrupar, copia } = fila;
  const { titulo, detalle, muestra } = grupo;
  // Draws the cell for a numeric field. The text is stored as typed, without converting it, so a
  // half-written decimal such as "2." is not lost. When the measure does not take the factor, the
  // field is disabled and looks empty, though the row's value is not changed here.
  const cifra = (
    campo: "veces" | "f1" | "f2",
    rotulo: string,
    lleva: boolean,
    placeholder: string,
    ayuda?: string,
  ) => (
    <td>
      <input
        className="num"
        inputMode="decimal"
        aria-label={`${rotulo} de ${titulo}`}
        title={lleva ? ayuda : SIN_FACTORES}
        placeholder={lleva ? placeholder : undefined}
        disabled={!lleva}
        value={lleva ? fila[campo] : ""}
        onChange={evento => cambiar(key, { [campo]: evento.target.value })}
      />
    </td>
  );
  // Volume, count and weight have no entry and get an empty placeholder. Whether the field is
  // enabled is decided by llevaFactor1, so a new measure with a factor needs both places to agree.
  const [enFactor1, ayudaFactor1] = FACTOR_1[medida] ?? ["", SIN_FACTORES];
  // The remove button appears only on copies, so the original row of each group cannot be removed
  // from here, only unticked. A copy also omits the sample text that the original already shows.
  return (
    <tr className={incluir ? "plano-usada" : undefined}>
      <td>
        <input
          type="checkbox"
          aria-label={`Usar ${titulo}`}
          checked={incluir}
          onChange={evento => cambiar(key, { incluir: evento.target.checked })}
        />
      </td>
      <td className="plano-grupo" title={[titulo, detalle, ...muestra].filter(Boolean).join("\n")}>
        <b>
          {titulo}
          {copia && " (otra partida)"}
        </b>
        {detalle && <small>{detalle}</small>}
        {fila.iaMotivo && (
          <small>
            {fila.iaEditada ? "Sugerencia de IA editada" : "Sugerido por IA"}: {fila.iaMotivo}
          </small>
        )}
        {Object.entries(fila.iaFuentes ?? {}).map(([factor, cita]) => (
          <small key={factor}>Fuente original: «{cita}»</small>
        ))}
        {!copia && muestra.length > 0 && <small>Ej.: {muestra[0]}</small>}
      </td>
      <td className="num">{formatoNumero(grupo.n, 0)}</td>
      <td>
        <select
          aria-label={`Medida de ${titulo}`}
          value={medida}
          onChange={evento => cambiar(key, { medida: evento.target.value as MedidaPlano })}
        >
          {grupo.medidas.map(opcion => (
            <option key={opcion} value={opcion}>
              {ROTULO_MEDIDA[opcion]}
            </option>
          ))}
        </select>
      </td>
      <td className="num">
        {formatoNumero(totalDe(fila, grupos))} {enAlto(unidadDe(fila))}
      </td>
      {cifra("veces", "Veces", true, "1")}
      {cifra("f1", "Factor 1", llevaFactor1(medida), enFactor1, ayudaFactor1)}
      {cifra("f2", "Factor 2", llevaFactor2(medida), "alto")}
      <td>
        <Vanos {...props} />
      </td>
      <td className="plano-partida">
        <Destino {...props} />
      </td>
      <td>
        <select
          aria-label={`Filas de ${titulo}`}
          value={agrupar ? "grupo" : "elemento"}
          onChange={evento => cambiar(key, { agrupar: evento.target.value === "grupo" })}
        >
          <option value="elemento">Una por elemento</option>
          <option value="grupo">Una por grupo</option>
        </select>
      </td>
      <td className="plano-botones">
        <Boton
          chico
          variante="fantasma"
          icono="mas"
          title="Asignar este grupo también a otra partida (p. ej., muro y tarrajeo)"
          onClick={() => copiar(key)}
        />
        {copia && (
          <Boton
            chico
            variante="fantasma"
            icono="cerrar"
            title="Quitar esta asignación"
            onClick={() => quitar(key)}
          />
        )}
      </td>
    </tr>
  );
});

interface PropsTabla {
  filas: readonly Asignacion[];
  grupos: Grupos;
  partidas: Partidas;
  /**
   * Takes a function from the old rows to the new ones. That way the callbacks need not read
   * filas, and they stay the same while the user types.
   */
  cambiarFilas: (hacer: (filas: readonly Asignacion[]) => readonly Asignacion[]) => void;
}

export function TablaGrupos({ filas, grupos, partidas, cambiarFilas }: PropsTabla) {
  // Only the row with that key goes through conCambio; the others are returned as they are, which
  // is what the memoised rows compare.
  const cambiar = useCallback<Cambiar>(
    (key, cambio) =>
      cambiarFilas(antes => antes.map(fila => (fila.key === key ? conCambio(fila, cambio) : fila))),
    [cambiarFilas],
  );
  const copiar = useCallback((key: string) => cambiarFilas(antes => conCopia(antes, key)), [cambiarFilas]);
  // Filters by the key of the row and not by its group, since a group and its copies share clave.
  const quitar = useCallback(
    (key: string) => cambiarFilas(antes => antes.filter(fila => fila.key !== key)),
    [cambiarFilas],
  );
  // Keys and values of a Map come out in the same order, so index 3 in one list is the same
  // partida as index 3 in the other. The codes are recomputed only when the partidas change.
  const codigos = useMemo(
    () => ({
      valores: [...partidas.keys()],
      nombres: [...partidas.values()].map(({ desc, und }) => `${desc} (${und})`),
    }),
    [partidas],
  );
  // Los primeros grupos se ven enseguida; con cientos, los demás llegan un momento después.
  const cuantas = useDeferredValue(filas.length, PRIMERAS);
  // The columns are constant, so the heading is built once and React can skip it on each
  // keystroke.
  const cabecera = useMemo(
    () => (
      <thead>
        <tr>
          {COLUMNAS.map(({ titulo, ayuda, num }) => (
            <th key={titulo} title={ayuda} className={num ? "num" : undefined}>
              {titulo}
            </th>
          ))}
        </tr>
      </thead>
    ),
    [],
  );
  return (
    <div className="plano-tabla">
      <table className="tabla met-larga" style={ANCHOS}>
        {cabecera}
        <tbody>
          {filas.slice(0, cuantas).map(fila => {
            // A row whose group is no longer in the map draws nothing, though it remains in filas.
            const grupo = grupos.get(fila.clave);
            return (
              grupo && (
                <FilaGrupo
                  key={fila.key}
                  fila={fila}
                  grupo={grupo}
                  grupos={grupos}
                  partidas={partidas}
                  codigos={codigos}
                  cambiar={cambiar}
                  copiar={copiar}
                  quitar={quitar}
                />
              )
            );
          })}
        </tbody>
      </table>
    </div>
  );
}
