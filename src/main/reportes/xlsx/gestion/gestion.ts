// El libro con todos los registros de la gestión de obra.
import { cronograma } from "@marevia/shared/gestion/cronograma";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { inventario } from "@marevia/shared/gestion/modelo-almacen";
import { NOMBRES_G, TABLAS_G } from "@marevia/shared/gestion/modelo-tablas";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import { type ConfigIdentidad, identidadDeApp } from "@marevia/shared/texto/membrete";
import { textoEnMoneda } from "@marevia/shared/texto/moneda";
import type { ObraSesion } from "../../../db/sesion";
import type { ObraDelMes } from "../../../puente/al-cerrar";
import { proyectoDe, texto } from "../../../servicios/filas";
import { balanceMateriales } from "../../../servicios/gestion/balance-materiales";
import { kardex } from "../../informes/gestion/almacen";
import { Libro } from "../documento";
import { bytesDelLibro } from "../escritura";
import { LETRA } from "../estilos";
import { fijarIdentidadLibro } from "../identidad";
import {
  type ColumnaColeccion,
  celdaGestion,
  etiquetaGestion,
  formatoDe,
  hojaColeccion,
  ROTULOS_GESTION,
} from "./gestion-celdas";

/**
 * The order of the keys is the order of the columns, and a field not listed here does not reach
 * the sheet. Titles are kept in soles because `poner` chooses the format from them before changing
 * the currency.
 */
const KARDEX: Readonly<Record<string, string>> = {
  fecha: "Fecha",
  material: "Material",
  almacen: "Almacén",
  tipo: "Tipo",
  documento: "Documento",
  entrada: "Entrada",
  salida: "Salida",
  saldo: "Saldo",
  promedio: "Costo promedio (S/)",
  valor: "Valor (S/)",
  movimiento: "Valor del movimiento (S/)",
  adelanto: "Financiado con el adelanto N°",
};
/**
 * Needs its own table because the same fields carry other titles here: `nombre` is headed
 * "Material" and not "Nombre".
 */
const BALANCE: Readonly<Record<string, string>> = {
  codigo: "Código",
  nombre: "Material",
  unidad: "Unidad",
  contrato: "Contrato vigente",
  programado: "Programado al corte",
  requerido: "Requerido",
  comprado: "Comprado",
  recibido: "Recibido",
  consumido: "Consumido",
  saldo: "Saldo",
  valor: "Valor (S/)",
  desviacion: "Desviación",
};

/** Los campos de todas las filas, en el orden en que aparecen. */
const camposDe = (filas: readonly object[]): string[] => [
  ...new Set(filas.flatMap(fila => Object.keys(fila))),
];

/**
 * `valor` is kept in hundredths, so 700 becomes 7. Each row is copied, which leaves the document
 * untouched.
 */
const enMoneda = <F extends { readonly valor: number }>(filas: readonly F[]): F[] =>
  filas.map(fila => ({ ...fila, valor: fila.valor / 100 }));

/**
 * Fills one `Libro` in the order in which its sheets will be seen: first the guide, then each list
 * through `poner`, and at the end it turns everything into bytes. The sheets hold values, with no
 * formulas.
 */
export async function libroGestion(
  app: { readonly ent: { readonly config: ConfigIdentidad } },
  sesion: ObraSesion,
  g: DocumentoGestion,
  { r, contractual }: Pick<ObraDelMes, "r" | "contractual">,
): Promise<Uint8Array> {
  const proyecto = proyectoDe(sesion);
  // Solo lo que escribe el programa cambia de moneda: lo que anotó una persona queda como está.
  const propio = (escrito: string): string => textoEnMoneda(escrito, proyecto);
  const libro = new Libro();
  // Goes before the guide, which writes the returned letterhead in its first row and then asks
  // whether the book has a logo.
  const membrete = fijarIdentidadLibro(libro, identidadDeApp(app, proyecto));

  const guia = libro.addWorksheet("Guía", [85, 40]);
  const portada: readonly (readonly unknown[])[] = [
    [`${membrete} · REGISTROS DE OBRA`],
    [sesion.nombre],
    ["Código", texto(proyecto?.codigo) || "—"],
    ["Entidad o cliente", texto(proyecto?.cliente) || "—"],
    ["Fecha", hoyGestion()],
    ["Revisión", g.revision],
    ["Registros de gestión. Revisar y aprobar antes de uso contractual."],
    [propio("Importes en soles (S/); fechas dd/mm/aaaa (con hora, la de Lima).")],
    ["PPC: compromisos cumplidos a tiempo / comprometidos."],
    ["Los avances enviados al presupuesto quedan en Borrador."],
  ];
  portada.forEach((datos, i) => {
    datos.forEach((dato, c) => {
      // The cover follows the same rules as the lists, so a date text becomes a real date and
      // brings its format.
      const { valor, formato: numFmt } = celdaGestion(dato);
      const celda = guia.getRow(i + 1).getCell(c + 1);
      celda.value = valor;
      celda.style = {
        font: i === 0 ? LETRA.bloque : LETRA.dato,
        alignment: { horizontal: "left", vertical: "middle", wrapText: true },
        ...(numFmt && { numFmt }),
      };
    });
  });
  if (libro.logo) {
    guia.getRow(1).height = 34;
    guia.logoEn = 1.2;
  }

  const poner = (
    nombre: string,
    filas: readonly object[],
    titulos: Readonly<Record<string, string>> = ROTULOS_GESTION,
  ): void => {
    // The general titles cover many lists, so there the rows decide which columns exist; any other
    // table fixes its columns itself. The comparison is by identity: a copy of `ROTULOS_GESTION`
    // would turn every one of its entries into a column.
    const campos = titulos === ROTULOS_GESTION ? camposDe(filas) : Object.keys(titulos);
    const columnas = campos.map((clave): ColumnaColeccion => {
      // A field without a title is not lost; it is headed by its own name.
      const titulo = titulos[clave] ?? clave;
      // The format is looked up with the title in soles: once it says "Valor (US$)" it no longer
      // contains "(S/)" and the amount would be left without a format.
      return { clave, titulo: propio(titulo), formato: formatoDe(titulo) };
    });
    // With no rows the columns are dropped, even the fixed ones of the kárdex, and the sheet is
    // left with "Sin registros".
    hojaColeccion(libro, propio(nombre), filas.length > 0 ? columnas : [], filas, (clave, valor) =>
      etiquetaGestion(g, clave, valor),
    );
  };
  poner("Kárdex en soles", kardex(g), KARDEX);
  poner("Balance de materiales", balanceMateriales(contractual, r, g), BALANCE);
  poner("Cronograma", cronograma(g));
  // `valor` passes from hundredths to units and the average is rounded to four decimals, so
  // 3.33333 is written as 3.3333.
  poner(
    "Inventario",
    enMoneda(inventario(g)).map(saldo => ({ ...saldo, promedio: Number(saldo.promedio.toFixed(4)) })),
  );
  for (const tabla of TABLAS_G) poner(NOMBRES_G[tabla].hoja, g[tabla]);
  // Written apart because its amounts have to be divided by 100, which the loop above does not do.
  poner("Movimientos", enMoneda(g.movimientos));
  poner("Reservas", g.reservas);
  // Lo que las copias de dos equipos se dicen al juntarse no le dice nada a quien lo lee.
  poner(
    "Auditoría",
    g.auditoria.map(({ cambiados, perdidos, perdieron, ...fila }) => fila),
  );
  return bytesDelLibro(libro);
}
