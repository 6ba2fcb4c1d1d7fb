// Pasar a la versión 2 del cálculo corre los índices un mes: lo que otro escribe sin saberlo va con el suyo.
import { expect, it } from "vitest";
import { type DosPersonas, dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { llenarObra, type Tablas } from "../puente/obra-de-prueba";
import { PuenteMotor } from "../puente/puente";
import { listarConflictos } from "./conflictos";

const HOY = "2024-04-05";
const ANA = { usuario: "Ana", fecha: HOY };

type Paso = (partida: DosPersonas) => unknown;

/**
 * Each call builds a new motor over the same session, and its date function gives HOY, so the
 * result doesn't depend on the day the tests run.
 */
const motorDe = ({ sesion }: Persona) =>
  new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
const cierra: Paso = ({ ana }) => motorDe(ana).cerrarPeriodo(ANA);
const cambia: Paso = ({ ana }) => motorDe(ana).migrarVersion2(ANA);
/**
 * Periods are numbered as in version 1, because Beto writes without knowing of the change: his [2,
 * 999] belongs to what version 2 calls period 1.
 */
const escribe =
  (...indices: [per: number, valor: number][]): Paso =>
  ({ beto }) =>
    beto.sesion.guardarFilas(
      "reajuste_indice",
      indices.map(([per, valor]) => ({ num: 1, per, valor })),
    );

/** Los del primer monomio, desde el período 1. */
const indices = ({ sesion }: Persona) =>
  sesion.db
    .listado("reajuste_indice")
    .filter(({ num }) => num === 1)
    .sort((a, b) => a.per! - b.per!)
    .map(({ valor }) => valor);

/**
 * Both start on version 1 and the steps run strictly in order. A case that needs the two in sync
 * halfway lists alDia among its own steps.
 */
const jugar = async (tablas: Tablas, pasos: readonly Paso[]): Promise<DosPersonas> => {
  const partida = await dosPersonas(sesion =>
    llenarObra(sesion, { proyecto: [{ version_calculo: "1" }], ...tablas }),
  );
  for (const paso of pasos) await partida.luego(() => paso(partida));
  await partida.alDia();
  // Whichever value wins, both copies must end up the same; that is why the tests can then look at
  // Ana's alone.
  expect(indices(partida.beto)).toEqual(indices(partida.ana));
  return partida;
};

/**
 * Two steps of one case share it: the first saves the copy, and a later one restores it once Ana
 * has uploaded.
 */
let respaldo: ReturnType<DosPersonas["servidor"]["copiar"]>;
const alDia: Paso = partida => partida.alDia();

// Sin la edición de Beto quedan 215, 220 y nada.
it.each<[string, number[], Paso[]]>([
  ["corregido antes", [999, 220], [escribe([2, 999]), cambia]],
  ["corregido después", [999, 220], [cambia, escribe([2, 999])]],
  ["de dos meses nuevos, iguales", [215, 220, 999, 999], [cambia, escribe([4, 999], [5, 999])]],
  ["de un mes que ya no se usa", [215, 220], [cambia, escribe([1, 999])]],
  ["con el mes cerrado antes", [999, 220], [cierra, alDia, cambia, escribe([2, 999])]],
  [
    "con la conexión cortada",
    [999, 220],
    [cambia, escribe([2, 999]), ({ ana }) => ana.subir(), ({ beto }) => beto.subirACortes()],
  ],
  [
    "y subido a un servidor que perdió el cambio de versión",
    [999, 220],
    [
      ({ servidor }) => (respaldo = servidor.copiar()),
      cambia,
      ({ ana }) => ana.subir(),
      escribe([2, 999]),
      ({ servidor }) => servidor.restaurar(respaldo),
      ({ beto }) => beto.subir(),
    ],
  ],
])("un índice %s", async (_, quedan, pasos) => {
  // Period 2 with 999 passes to period 1, and period 2 takes the 220 that followed it: 999, 220.
  // Periods 4 and 5 become 3 and 4. Period 1 would pass to 0, which is not used, so it just goes
  // back to 215.
  const { ana, beto } = await jugar({}, pasos);
  // A period left without an index keeps its row with a null value, so nulls are dropped before
  // comparing.
  expect(indices(ana).filter(valor => valor !== null)).toEqual(quedan);
  expect(listarConflictos(beto.sesion)).toEqual([]);
});

it("el definitivo de un mes cerrado no queda en él", async () => {
  const provisionales = [1, 2].map(per => ({ per, tipo: "Provisional" }));
  const definitivo: Paso = ({ beto }) =>
    beto.sesion.guardarFilas("reajuste_tipo", [{ per: 1, tipo: "Definitivo" }]);
  const { ana } = await jugar({ reajuste_tipo: provisionales }, [
    cierra,
    alDia,
    cambia,
    escribe([1, 999]),
    definitivo,
  ]);
  expect(indices(ana)).toEqual([215, 220, null]);
  // The type runs the same course: period 1 takes the Provisional that period 2 had, and period 2
  // is left null.
  expect(ana.sesion.db.listado("reajuste_tipo")).toMatchObject([{ tipo: "Provisional" }, { tipo: null }]);
});

it.each<[string, Paso]>([
  ["ya se valorizó", cierra],
  [
    "otra persona lo corrigió",
    ({ ana }) => ana.sesion.guardarFilas("reajuste_indice", [{ num: 1, per: 1, valor: 215.5 }]),
  ],
])("si con el de su mes %s, lo sabe quien lo escribió", async (_, despues) => {
  // In both cases period 1 holds an index that Beto's must not replace: one already went into a
  // closing made after the change, the other is Ana's own 215.5.
  const { ana, beto } = await jugar({}, [cambia, despues, escribe([2, 999])]);
  expect(indices(ana)).not.toContain(999);
  expect(listarConflictos(ana.sesion)).toEqual([]);
  // The notice names period 1, where the value was headed, not period 2, where Beto typed it.
  expect(listarConflictos(beto.sesion)).toMatchObject([
    { fila: "1 Mano de obra, período 1", campos: [{ perdio: "999" }] },
  ]);
});
