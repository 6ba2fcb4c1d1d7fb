/*
 * Renders the labour band to static markup and checks which buttons it offers, and which are
 * disabled, for different states of the data and the project. The data fixtures build on one
 * another, each changing what matters for its case. Every test sets the global state before
 * rendering, and that state is restored afterwards so that no case leaks into the next.
 */
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { renderToStaticMarkup } from "react-dom/server";
import { afterEach, expect, it } from "vitest";
import { fijarEstado, leerEstado } from "../../../nucleo/estado";
import { BandaManoObra } from "./BandaManoObra";
import type { DatosManoObra } from "./datos";

/**
 * Read once, before any test touches the state, so it can serve as the starting point to go back
 * to.
 */
const inicial = leerEstado();
afterEach(() => fijarEstado(inicial));

const abrirObra = (resto: Partial<EstadoObra> = {}) =>
  fijarEstado({ obra: { abierta: true, ...resto } as EstadoObra });

const VACIA = {
  filas: [],
  componentes: [],
  recursos: [],
  avisos: [],
  comparacion2026: [],
} as unknown as DatosManoObra;
/**
 * `dif` is set by hand and is not derived from `actual` and `nuevo`; the band looks at the given
 * difference.
 */
const recurso = (dif: number | null) => ({
  id: "r",
  cod: "47",
  desc: "Peón",
  und: "hh",
  cat: "Peón",
  actual: 20,
  nuevo: 20,
  dif,
});
/**
 * Half filled on purpose: one component has no value and one resource differs by 0.5, so both
 * completing and updating have work to do.
 */
const CARGADA: DatosManoObra = {
  ...VACIA,
  filas: [{ id: "c" } as DatosManoObra["filas"][number]],
  componentes: [
    { id: "a", ord: 1, valor: 0.15 },
    { id: "b", ord: 2, valor: null },
  ],
  recursos: [recurso(null), recurso(0.5)],
  comparacion2026: [
    { cat: "Peón", dia: 164.14, diario: 164.11, hh: 20.52, referencia: 20.51, diferencia: 0.01 },
  ],
};
/**
 * A component worth 0 counts as filled in, and a difference of 0 leaves nothing to update.
 */
const AL_DIA: DatosManoObra = {
  ...CARGADA,
  componentes: [{ id: "a", ord: 1, valor: 0 }],
  recursos: [recurso(0)],
};
/**
 * With no current price the difference is null, yet the new price of 20 is enough to enable
 * updating.
 */
const SIN_PRECIO: DatosManoObra = { ...AL_DIA, recursos: [{ ...recurso(null), actual: null }] };

/** Los botones a la vista, con un guion delante de los que no se pueden pulsar. */
function botones(datos: DatosManoObra): string {
  const html = renderToStaticMarkup(<BandaManoObra datos={datos} />);
  // Relies on `id` being the first attribute of the button. Buttons without a `btn-mo-` id, such
  // as the one for the PDF, are not listed.
  return [...html.matchAll(/<button id="btn-mo-([\w-]+)"([^>]*)/g)]
    .map(([, id, resto]) => (resto!.includes("disabled") ? `-${id}` : id))
    .join(" ");
}

it.each([
  ["sin categorías", VACIA, "2026 -completar-ley vincular -aplicar"],
  ["con la tabla a medio llenar", CARGADA, "-2026 completar-ley vincular aplicar"],
  ["con todo al día", AL_DIA, "-2026 -completar-ley vincular -aplicar"],
  ["con un recurso sin precio", SIN_PRECIO, "-2026 -completar-ley vincular aplicar"],
])("%s ofrece lo que falta hacer", (_, datos, esperado) => {
  abrirObra();
  expect(botones(datos)).toBe(esperado);
});

it("una obra de solo lectura no ofrece operaciones", () => {
  abrirObra({ soloLectura: true });
  expect(botones(CARGADA)).toBe("-2026 -completar-ley -vincular -aplicar");
});

it("en modo internacional no hay nada de la norma peruana", () => {
  abrirObra();
  fijarEstado({ modoInternacional: true });
  // The template button is disabled because the project already has categories, and the button for
  // legal contributions is absent, not just disabled.
  expect(botones(CARGADA)).toBe("-internacional vincular aplicar");
  expect(renderToStaticMarkup(<BandaManoObra datos={CARGADA} />)).not.toContain("2026");
});
