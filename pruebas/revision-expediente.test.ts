// El revisor observa el expediente: se quita lo aprobado, se corrige y se aprueba otra vez. Los papeles dicen lo mismo.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { textoDePdf } from "../src/main/servicios/texto-pdf";
import { type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";
import { obraEnDisco } from "./sesion-de-prueba";

const { carpeta, abrir } = programaDePrueba();

const PARTIDAS = [
  ["A", "001", "01.01", "Zapatas", 10, 100],
  ["B", "001", "01.02", "Veredas", 5, 200],
  ["C", "002", "01.01", "Muros", 3, 300],
] as const;
const titulo = (subp: string, desc: string) => ({ item: "01", subp, tipo: "Título", desc });

const OBRA = {
  proyecto: [
    {
      ...{
        id: "proyecto",
        nombre: "Posta",
        contrato_num: "Contrato N° 013-2026",
        regimen: "Ley 32069",
        version_calculo: "2",
        fecha_ppto: "2026-01-31",
      },
      ...{
        inicio: "2026-03-02",
        plazo: 60,
        plazo_orig: 60,
        gg: 0.1,
        gg_modo: "Desagregado",
        ut: 0.05,
        igv: 0.18,
      },
    },
  ],
  subpresupuestos: [
    { cod: "001", desc: "Estructuras", formula: "F1" },
    { cod: "002", desc: "Arquitectura", formula: "F1" },
  ],
  gg_desagregado: [{ tipo: "Fijo", rubro: "Oficina", desc: "Oficina", und: "glb", cant: 1, pu: 500 }],
  recursos: PARTIDAS.map(([cod, , , , , precio]) => ({
    cod,
    desc: cod,
    tipo: "Material",
    und: "m3",
    precio,
    iu: "21",
  })),
  partidas: [
    titulo("001", "ESTRUCTURAS"),
    ...PARTIDAS.slice(0, 2).map(partida),
    titulo("002", "ARQUITECTURA"),
    ...PARTIDAS.slice(2).map(partida),
  ],
  apu: PARTIDAS.map(([cod]) => ({ par: cod, rec: cod, met: "Cantidad", cant: 1 })),
  programa: PARTIDAS.map(([par]) => ({ par, ini: 1, dur: 2 })),
};
function partida([cod, subp, item, desc, metd]: (typeof PARTIDAS)[number]) {
  return { cod, subp, item, desc, metd, tipo: "Partida", und: "m3" };
}

async function llenarContrato(u: Usuario, doc: string): Promise<void> {
  await u.ir("Contrato");
  await u.clic("Aprobar presupuesto como contrato", { n: 0 });
  await u.ve("Documento que aprueba la base contractual");
  // Se escribe encima del documento que la ventana propone.
  await u.escribir(doc);
}
async function aprobar(u: Usuario): Promise<void> {
  await u.clic("css:#dlg-aceptar");
  await u.ve("3 partidas copiadas a Contrato");
}

async function imprimir(u: Usuario, reporte: string): Promise<string> {
  const pedido = `vantrel.invoke("obra:exportarPdf", { reporte: "${reporte}" }).then(r => r.data.ruta)`;
  return textoDePdf(readFileSync(await u.leer<string>(pedido)));
}

it("corregido y aprobado otra vez, el expediente tiene un solo monto, un contrato y sus partidas en orden", async () => {
  const programa = await abrir(await obraEnDisco(join(carpeta, "Posta.vantrel"), OBRA));
  programa.escritorio.dialogos.guardarArchivo = async (_, { propuesta }) => propuesta;
  const u = await usuarioDe(programa, "Panel de obra");
  await llenarContrato(u, "Contrato N° 014-2026");
  await aprobar(u);

  await u.celda("contrato", "A", "cod");
  await u.teclas("Control+a");
  await u.clic("Eliminar filas");
  await u.clic("css:#dlg-aceptar");
  await u.ve("Aún no hay partidas contractuales");
  await u.ir("Partidas y APU");
  for (const [campo, valor] of [
    ["subp", "002"],
    ["item", "01.02"],
    ["metd", "6"],
  ] as const) {
    await u.celda("partidas", "B", campo);
    await u.escribir(valor);
    await u.teclas("Enter");
  }
  await u.ve("Costo directo estimado S/ 3,100.00");
  await llenarContrato(u, "Contrato N° 015-2026");
  // Otra persona corrige el metrado con la ventana abierta.
  const { db } = u.ventana.sesion!;
  db.escribir("partidas", { id: db.listado("partidas").find(({ cod }) => cod === "B")!.id, metd: 8 });
  await u.clic("css:#dlg-aceptar");
  await u.ve("con esta ventana abierta cambió la obra");
  await u.ve("3 partidas · Costo directo S/ 3,500.00");
  await aprobar(u);

  // 3,500.00 + 500.00 de gastos generales + 175.00 de utilidad, con el IGV.
  const TOTAL = "4,926.50";
  const presupuesto = await imprimir(u, "presupuesto");
  expect(presupuesto).toMatch(/01 ARQUITECTURA 2,500\.00\s+01\.01 Muros .*\s+01\.02 Veredas /);
  expect(presupuesto).toContain(TOTAL);
  const calendario = await imprimir(u, "caov");
  expect(calendario).toContain("Contrato 015-2026");
  expect(calendario).toContain(TOTAL);

  // Con el contrato firmado, una partida que cambia de código deja sin análisis a la suya.
  expect(await imprimir(u, "adquisicion")).not.toContain("no tienen análisis");
  await u.ir("Partidas y APU");
  await u.celda("partidas", "C", "cod");
  await u.escribir("C-1");
  await u.teclas("Enter");
  await u.ve("pero todavía lo usan: Contrato");
  expect(await imprimir(u, "adquisicion")).toMatch(/no tienen análisis .*:\s+01\.01 \(C\)/s);
});
