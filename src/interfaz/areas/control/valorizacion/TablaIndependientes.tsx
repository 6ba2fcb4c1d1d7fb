// El período dividido en las valorizaciones que se presentan por separado.

import { conImpuesto } from "@marevia/shared/texto/internacional";
import { Bloque } from "../../../kit/Bloque";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { TablaResumen } from "../../../kit/TablaResumen";
import type { DatosValorizacion } from "./datos";

type Independientes = DatosValorizacion["independientes"];
type Bloques = Independientes["bloques"][number];
/**
 * Only titulo is required, because the rounding row has just a title and a total while the rows of
 * the blocks carry the figures too.
 */
type Fila = Partial<Omit<Bloques, "titulo">> & { titulo: string };

const importe = (titulo: string, campo: keyof Fila & string): ColumnaLectura<Fila> => ({
  titulo,
  campo,
  formato: "num",
});

/**
 * "Otros" takes a column only when conOtros is true, and it sits before the subtotal. The other
 * columns keep their order either way.
 */
const columnas = (conOtros: boolean): readonly ColumnaLectura<Fila>[] => [
  { titulo: "Valorización", campo: "titulo" },
  importe("CD", "cd"),
  importe("GG", "gg"),
  importe("Utilidad", "ut"),
  importe("Reajuste", "reaj"),
  importe("Deducciones", "deducciones"),
  importe("Amortizaciones", "amortizaciones"),
  ...(conOtros ? [importe("Otros", "otros")] : []),
  importe("Subtotal", "sub"),
  importe(conImpuesto("IGV"), "igv"),
  importe("Total", "tot"),
];

/** El adicional se nombra por su documento, que es su clave sin «AD:». */
const nombre = ({ tipo, clave, numero, titulo }: Bloques) =>
  `${tipo === "AD" ? clave.slice(3) : tipo} N° ${numero} · ${titulo}`;

/**
 * With fewer than two blocks there is no division to show, so the table is left out even when
 * activo is true.
 */
export function TablaIndependientes({ independientes }: { independientes: Independientes }) {
  if (!independientes.activo || independientes.bloques.length < 2) return null;
  const { bloques, cita, consolidado, redondeo, rotuloRedondeo } = independientes;
  // The title is rebuilt on a copy of each block. With tipo "AD", clave "AD:R-05", numero 2 and
  // titulo "Muro" the row reads "R-05 N° 2 · Muro".
  const filas: Fila[] = bloques.map(bloque => ({ ...bloque, titulo: nombre(bloque) }));
  // The rounding gets its own row, filled only under Total. The consolidated total comes from the
  // data and is not added up here.
  if (redondeo !== 0) filas.push({ titulo: rotuloRedondeo, tot: redondeo });
  return (
    <Bloque titulo={`Valorizaciones independientes del período (${cita})`}>
      <TablaResumen
        columnas={columnas(bloques.some(({ otros }) => otros !== 0))}
        filas={filas}
        total={{ titulo: "Consolidado (lo que se paga)", tot: consolidado.tot }}
      />
    </Bloque>
  );
}
