// La matriz de restricciones: qué bloquea cada actividad, quién debe liberarla y para cuándo.
import { diffDays } from "@marevia/shared/base/dates";
import { CAMPOS_G, type RegistroG } from "@marevia/shared/gestion/modelo-tablas";
import { rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { useMemo, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { Insignia } from "../../../kit/Insignia";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { cerrarConEvidencia } from "../acciones";
import { CAMPOS_COLECCION } from "../campos";
import type { Gestion, PropsGestion } from "../gestion";
import { AvisoFalta, permisoPara } from "../lo-primero";
import { hoyDe } from "./fecha-base";

/**
 * Lists what blocks each activity and lets the user release, edit or document it. A table of named
 * filters is the backbone: each name is at once the button's label, the key of its precomputed
 * list and the value held as the current filter. The chosen list is then narrowed by category,
 * which can be set from the selector or from the row of counters, as both share one state.
 * Deadlines are judged against the same `hoy` in filters and badges.
 */
type Restriccion = RegistroG<"restricciones">;

/**
 * The categories come from the options declared for the field, so a new one added there appears in
 * the selector and in the counters without changes here.
 */
const CATEGORIAS = CAMPOS_G.restricciones.tipo.opciones!;

/**
 * Any state other than "Liberada" counts as open, including one added later.
 */
const abierta = ({ estado }: Restriccion): boolean => estado !== "Liberada";
/**
 * The names double as keys: "Abiertas" is also the initial filter, the source of the category
 * counters and a condition of the empty message, so renaming it means changing those places too. A
 * restriction due today is not overdue, because the comparison is strict.
 */
const FILTROS: readonly (readonly [string, (restriccion: Restriccion, hoy: string) => boolean])[] = [
  ["Abiertas", abierta],
  ["Vencidas", (r, hoy) => abierta(r) && r.hasta < hoy],
  ["Liberadas", r => !abierta(r)],
  ["Todas", () => true],
];

/**
 * Released restrictions leave first, so an old date never marks them as overdue. The difference is
 * negative once the date has passed: two days late gives -2 and reads "Vencida (2 d)". From 0 to 3
 * days it warns that the date is near, and from 4 on it is within the deadline.
 */
function plazoRestriccion(restriccion: Restriccion, hoy: string): readonly [texto: string, tono: string] {
  if (!abierta(restriccion)) return ["Liberada", "est-ok"];
  const dias = diffDays(restriccion.hasta, hoy);
  if (dias < 0) return [`Vencida (${-dias} d)`, "est-err"];
  return dias <= 3 ? [`Vence en ${dias} d`, "est-rev"] : [`En plazo (${dias} d)`, "est-info"];
}

/**
 * The date is read once when the columns are built and is shared by the badges of all rows.
 */
function columnasDe(gestion: Gestion): readonly ColumnaTramos<Restriccion>[] {
  const { g, permite, abrirFormulario } = gestion;
  const hoy = hoyDe(gestion);
  return [
    {
      titulo: "Estado / Plazo",
      ancho: 122,
      celda: restriccion => {
        const [texto, tono] = plazoRestriccion(restriccion, hoy);
        return <Insignia texto={texto} clase={tono} />;
      },
    },
    { titulo: "Categoría", ancho: 92, campo: "tipo" },
    {
      titulo: "Actividad bloqueada",
      ancho: 190,
      minimo: 140,
      crecer: true,
      celda: ({ actividad }) => rotuloRegistro(g, "actividades", actividad),
    },
    { titulo: "Detalle de la restricción", ancho: 220, minimo: 150, crecer: true, campo: "detalle" },
    {
      titulo: "Responsable de liberar",
      ancho: 130,
      celda: ({ responsable }) => rotuloRegistro(g, "personas", responsable),
    },
    { titulo: "Fecha requerida", ancho: 110, campo: "hasta", formato: "fecha" },
    { titulo: "Evidencia / Cierre", ancho: 120, celda: ({ evidencia }) => evidencia || "—" },
    {
      titulo: "Acciones",
      ancho: 216,
      clase: "ges-columna-acciones",
      // Releasing and editing are offered only while the restriction is open, each with its own
      // permission. The evidence button stays after release, so what supported the closing can
      // still be consulted. Editing hands the whole record to the form, while the button in the
      // band opens it with no values.
      celda: restriccion => (
        <span className="ges-acciones">
          {abierta(restriccion) && (
            <>
              <Boton
                chico
                {...permite("liberar")}
                onClick={() => cerrarConEvidencia(gestion, "restricciones", restriccion.id)}
              >
                Liberar
              </Boton>
              <Boton
                chico
                {...permite("guardar", "restricciones")}
                onClick={() => abrirFormulario("restricciones", restriccion)}
              >
                Editar
              </Boton>
            </>
          )}
          <Boton
            chico
            onClick={() => gestion.abrirEvidencias({ tabla: "restricciones", registro: restriccion.id })}
          >
            Evidencias
          </Boton>
        </span>
      ),
    },
  ];
}

export function MatrizRestricciones({ gestion }: PropsGestion) {
  const { g, abrirFormulario } = gestion;
  const hoy = hoyDe(gestion);
  const [filtro, filtrar] = useState("Abiertas");
  const [categoria, clasificar] = useState("");
  const columnas = useMemo(() => columnasDe(gestion), [gestion]);
  // The four lists are prepared together because every button shows its count. They ignore the
  // category, so those counts do not change when one is chosen.
  const porFiltro = useMemo(
    () => new Map(FILTROS.map(([nombre, pasa]) => [nombre, g.restricciones.filter(r => pasa(r, hoy))])),
    [g.restricciones, hoy],
  );
  // The `!` holds because `filtro` starts as one of the names in `FILTROS` and is changed only by
  // buttons built from that same table. An empty category lets all rows through.
  const filas = useMemo(
    () => porFiltro.get(filtro)!.filter(({ tipo }) => !categoria || tipo === categoria),
    [porFiltro, filtro, categoria],
  );
  // The category counters use the open list whatever filter is active, so with "Liberadas"
  // selected they still tell how much is pending.
  const abiertas = porFiltro.get("Abiertas")!;
  return (
    <>
      <div className="banda">
        <span className="segmentos">
          {FILTROS.map(([nombre]) => (
            <Boton key={nombre} presionado={nombre === filtro} onClick={() => filtrar(nombre)}>
              {nombre} ({porFiltro.get(nombre)!.length})
            </Boton>
          ))}
        </span>
        <SelectorCabecera
          rotulo="Categoría"
          valor={categoria}
          opciones={[["", "Todas las categorías"], ...CATEGORIAS.map(c => [c, c] as const)]}
          alCambiar={clasificar}
        />
        <Boton
          variante="primario"
          {...permisoPara(gestion, CAMPOS_COLECCION.restricciones, "guardar", "restricciones")}
          onClick={() => abrirFormulario("restricciones")}
        >
          + Registrar restricción
        </Boton>
      </div>
      <AvisoFalta g={g} campos={CAMPOS_COLECCION.restricciones} />
      <div className="banda ges-categorias">
        {CATEGORIAS.map(nombre => {
          const n = abiertas.filter(({ tipo }) => tipo === nombre).length;
          // Pressing the active category clears it, which is the same as choosing all of them in
          // the selector. Categories with a count of zero remain visible and can be pressed; only
          // the bold type is dropped.
          return (
            <button
              key={nombre}
              type="button"
              aria-pressed={nombre === categoria}
              onClick={() => clasificar(nombre === categoria ? "" : nombre)}
            >
              {nombre} {n > 0 ? <b>{n}</b> : n}
            </button>
          );
        })}
      </div>
      <TablaTramos
        rotulo="Restricciones"
        columnas={columnas}
        filas={filas}
        vacio={
          <p className="ges-sin-filas">
            {filtro === "Abiertas"
              ? "¡Excelente! No hay restricciones abiertas pendientes de liberación."
              : "No hay registros en este filtro."}
          </p>
        }
      />
    </>
  );
}
