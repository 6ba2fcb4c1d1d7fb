// El mes de una obra grande con sus meses cerrados y sus modificaciones: aprobarlo de una vez, y rehacer sus
// pantallas tras una edición.
import { rmSync } from "node:fs";
import { ObraSesion } from "../../src/main/db/sesion";
import { PuenteMotor } from "../../src/main/puente/puente";
import { construirVista } from "../../src/main/puente/vistas";
import { operarPeriodo } from "../../src/main/servicios/ejecucion/avances-periodo-operar";
import { type ObraGrande, obraGrande } from "../obra-grande";
import { contextoDePrueba } from "../sesion-de-prueba";

const CERRADOS = 24;
const AVANCES = 300;
const VECES = 15;
const HOY = "2027-02-05";
const VISTAS = ["valorizacion", "modificaciones", "panel"] as const;

const mediana = (ms: number[]): number => ms.sort((a, b) => a - b)[ms.length >> 1]!;
const medirVeces = (tarea: (n: number) => () => void): number =>
  mediana(
    Array.from({ length: VECES }, (_, n) => {
      const medida = tarea(n);
      const inicio = performance.now();
      medida();
      return performance.now() - inicio;
    }),
  );

/** Lista para cerrar sus meses: con sus documentos y los índices de su fórmula. */
function obra(): ObraGrande {
  const grande = obraGrande({ periodos: CERRADOS + 1, avancesPorPeriodo: AVANCES });
  Object.assign(grande.proyecto[0]!, {
    ...{
      codigo: "G-1",
      corte: 1,
      inicio: "2025-01-01",
      fecha_ppto: "2024-11-01",
      modif_val: "Independiente",
    },
    ...{ plazo: 760, plazo_orig: 760, ded_ad: "Sí", ret: 0.05, reaj_tipo: "Fórmula polinómica" },
  });
  for (const partida of grande.contrato) Object.assign(partida, { doc: "Contrato", fecha: "2024-12-01" });
  for (const monomio of grande.reajuste_monomio) monomio.iu_dic25 = 100;
  grande.avances.forEach((avance, i) => {
    const dia = new Date(Date.UTC(2025, Math.floor(i / AVANCES), 2 + (i % 25)));
    Object.assign(avance, { doc: "Planilla", fecha: dia.toISOString().slice(0, 10) });
  });
  return grande;
}

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const sesion = ObraSesion.nueva(ctx);
  const grande = obra();
  sesion.aplicarOperacion("Generar", grande, {});
  const partidas = grande.contrato.slice(0, VECES).map(({ cod }) => cod);
  const modificacion = (par: string | null, i: number) => ({
    ...{ id: `m-${i}`, num: "MM-01", doc: "MM-01", tipo: "Mayor metrado", par, cant: 10 },
    ...{ fecha: "2025-02-10", estado: "Borrador" },
  });
  sesion.guardarFilas("modificaciones", partidas.map(modificacion));
  const puente = new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
  const cerrar = (per: number) => () => {
    const cierre = puente.cerrarPeriodo({ usuario: "Ana", fecha: `${HOY}T10:00:00` });
    if (!cierre.ok) throw new Error(`${cierre.mensaje} ${cierre.detalle}`);
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: per + 1 }]);
  };
  for (let per = 1; per <= CERRADOS; per++) cerrar(per)();

  const delMes = sesion.db.listado("avances").slice(-AVANCES);
  const ver = () => {
    for (const vista of VISTAS) construirVista(sesion, puente, vista);
  };
  const trasEditar = (editar: (n: number) => unknown) =>
    medirVeces(n => {
      editar(n);
      puente.resultado();
      return ver;
    });
  ver();
  const medidas = [
    {
      nombre: "sus tres pantallas, tras un avance",
      ms: trasEditar(n => sesion.guardarFilas("avances", [{ id: delMes[n]!.id, cant: 1 + n }])),
    },
    {
      nombre: "sus tres pantallas, tras una modificación",
      ms: trasEditar(n => sesion.guardarFilas("modificaciones", [{ id: `m-${n}`, cant: 20 + n }])),
    },
    {
      nombre: "aprobar el mes, con su hoja",
      ms: medirVeces(() => {
        sesion.guardarFilas(
          "avances",
          delMes.map(({ id }) => ({ id, estado: "Borrador" })),
        );
        construirVista(sesion, puente, "avances", { periodo: true });
        const r = puente.resultado();
        return () => {
          operarPeriodo(sesion, r, { op: "aprobarTodo" }, null);
          construirVista(sesion, puente, "avances", { periodo: true });
        };
      }),
    },
  ];
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return medidas;
}
