// El registro de cambios, con cada dato en su columna.
import { texto } from "../../../servicios/filas";
import {
  anotaciones,
  entradasRegistro,
  fechasRegistro,
  rotuloCampo,
  rotuloTabla,
  sinNombresInternos,
} from "../../../servicios/registro";
import type { CtxLibro } from "../contexto";
import { type ColumnaHoja, hoja } from "../hoja";

/**
 * Turns the change log into a single sheet, one row per entry that entradasRegistro returns for
 * the given options. Internal table and field names become labels, and dates inside the values are
 * rewritten, before the rows reach the sheet builder.
 */
const COLUMNAS: readonly ColumnaHoja[] = [
  { clave: "fecha", titulo: "Fecha y hora (local)", ancho: 17 },
  { clave: "tipo", titulo: "Tipo", ancho: 20 },
  { clave: "accion", titulo: "Acción", ancho: 30 },
  { clave: "per", titulo: "Período", ancho: 8, tipo: "texto" },
  { clave: "usuario", titulo: "Usuario", ancho: 16 },
  { clave: "rol", titulo: "Rol", ancho: 14 },
  { clave: "tabla", titulo: "Tabla", ancho: 14 },
  { clave: "campo", titulo: "Campo", ancho: 14 },
  { clave: "antes", titulo: "Valor anterior", ancho: 16 },
  { clave: "despues", titulo: "Valor nuevo", ancho: 16 },
  { clave: "doc", titulo: "Documento", ancho: 18 },
  { clave: "detalle", titulo: "Detalle", ancho: 60 },
];

export function hojasRegistro({ libro, lectura, ident, opciones }: CtxLibro): void {
  const filas = entradasRegistro(anotaciones(lectura), opciones).map(({ f, m, tipo }) => {
    // The raw table name is kept apart because rotuloCampo needs it, not its label, to name the
    // field.
    const [tabla, campo] = [texto(f.tabla), texto(f.campo)];
    // The spread goes first so that the computed values replace the raw ones; accion, usuario, rol
    // and doc pass through as they come in f.
    return {
      ...f,
      fecha: m.local,
      tipo,
      tabla: rotuloTabla(tabla),
      campo: rotuloCampo(tabla, campo),
      antes: fechasRegistro(f.antes),
      despues: fechasRegistro(f.despues),
      detalle: sinNombresInternos(fechasRegistro(f.detalle)),
    };
  });
  hoja(libro, "Registro", "Registro de operaciones y cambios contractuales", ident, COLUMNAS, filas);
}
