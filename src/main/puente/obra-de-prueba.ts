// Una obra de tres meses lista para cerrarse, abierta en una sesión de verdad.
import type { Fila, NombreTabla } from "@marevia/shared/catalogo";
import type { ContextoSesion } from "../db/apertura";
import type { FilaParcial } from "../db/filas/filas-db";
import { ObraSesion } from "../db/sesion";

export type Tablas = { readonly [T in NombreTabla]?: readonly Partial<Fila<T>>[] };

const partida = (cod: string, metd: number, pu: number) => ({
  item: `01.${cod}`,
  cod,
  desc: `Partida ${cod}`,
  metd,
  pu,
});
const PARTIDAS = [partida("A", 100, 50), partida("B", 200, 33.33)];

/** Los avances de cada mes, por partida. */
const AVANCES = [
  ["2024-03-20", "A", 30],
  ["2024-03-25", "B", 33.333],
  ["2024-04-20", "A", 40],
  ["2024-04-25", "B", 66.667],
  ["2024-05-20", "A", 30],
  ["2024-05-25", "B", 100],
] as const;

/** Dos monomios y sus índices de cada mes. */
const INDICES = [
  [210, 102],
  [215, 103],
  [220, 104],
];

const OBRA: Tablas = {
  proyecto: [
    {
      id: "proyecto",
      nombre: "Puente",
      codigo: "OB-7",
      moneda: "PEN",
      regimen: "Privado",
      inicio: "2024-03-01",
      fecha_ppto: "2024-02-01",
      plazo: 92,
      gg: 0.1,
      ut: 0.05,
      igv: 0.18,
      reaj: "Sí",
      reaj_tipo: "Fórmula polinómica",
      reaj_base: "Valorización (CD+GG+U)",
      reaj_momento: "En cada valorización",
      ret: 0.1,
      ret_modo: "Porcentaje de cada pago",
      ret_base: "Total con IGV",
      base_io: "1992",
      version_calculo: "2",
      corte: 1,
    },
  ],
  recursos: [{ cod: "MT1", desc: "Cemento", tipo: "Material", und: "m3", precio: 50, iu: "21" }],
  partidas: [
    { item: "01", tipo: "Título", desc: "Estructuras" },
    ...PARTIDAS.map(({ item, cod, desc, metd }) => ({ item, cod, desc, metd, tipo: "Partida", und: "m3" })),
  ],
  apu: PARTIDAS.map(({ cod, pu }) => ({ par: cod, rec: "MT1", met: "Cantidad", cant: pu / 50 })),
  contrato: PARTIDAS.map(({ item, cod, desc, metd, pu }) => ({
    item,
    cod,
    desc,
    und: "m3",
    cbase: metd,
    pu,
    origen: "Base",
    doc: "Contrato 015",
    fecha: "2024-02-10",
    estado: "Aprobado",
  })),
  programa: PARTIDAS.map(({ cod }) => ({ par: cod, ini: 1, dur: 3 })),
  avances: AVANCES.map(([fecha, par, cant], i) => ({
    ref: `AV-${i + 1}`,
    fecha,
    par,
    cant,
    estado: "Aprobado",
    doc: "Planilla",
  })),
  reajuste_monomio: [
    { num: 1, elem: "Mano de obra", iu: "47", coef: 0.6, io: 200 },
    { num: 2, elem: "IPC", iu: "39", coef: 0.4, io: 100 },
  ],
  reajuste_indice: INDICES.flatMap((valores, i) =>
    valores.map((valor, m) => ({ num: m + 1, per: i + 1, valor })),
  ),
  reajuste_tipo: INDICES.map((_, i) => ({ per: i + 1, tipo: "Definitivo" })),
};

export function abrirObra(ctx: ContextoSesion, tablas: Tablas = {}): ObraSesion {
  const sesion = ObraSesion.nueva(ctx);
  llenarObra(sesion, tablas);
  return sesion;
}

/** `proyecto` cambia los parámetros de la obra; las demás tablas reemplazan a las suyas. */
export function llenarObra(sesion: ObraSesion, { proyecto, ...tablas }: Tablas = {}): void {
  const obra = { ...OBRA, proyecto: [{ ...OBRA.proyecto![0], ...proyecto?.[0] }], ...tablas };
  sesion.aplicarOperacion("Preparar", obra as Readonly<Record<string, readonly FilaParcial[]>>, {});
}
