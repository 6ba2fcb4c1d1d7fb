// Quién firma cada planilla y qué reporte se imprime.

import { SIN_ESPECIALIDAD } from "@marevia/shared/metrados/metrados-planilla";
import { loCambiado, mostrarInformacion, pedirDatos } from "../../../kit/dialogos";
import { exportarPdf } from "../../../nucleo/peticiones";
import { guardarViendo, versionVista } from "../../../nucleo/reemplazo";
import { especialidadesDe } from "../arbol/nodos";
import { type NodoMetrados, operar } from "../datos";
import { pedirYEnviar } from "./pedir";

/**
 * Key in firmas for the partidas without a specialty. With REVISADO it has a fixed field below, so
 * both are left out of the specialties.
 */
const GENERAL = "General";
const REVISADO = "Revisado";

export async function dialogoFirmas(
  arbol: readonly NodoMetrados[],
  firmas: Readonly<Record<string, string>>,
  editable: boolean,
): Promise<void> {
  // Specialties that already have a signature are added to those of the tree, so a stored
  // signature still gets a field when its specialty is no longer there.
  const propias = [...especialidadesDe(arbol), ...Object.keys(firmas)].filter(
    quien => ![SIN_ESPECIALIDAD, GENERAL, REVISADO].includes(quien),
  );
  // The Set removes the repeats from joining both lists. With Estructuras and Gas in the tree and
  // a signature for Gas, the fields are Estructuras, Gas, General and Revisado.
  const campos = [
    ...[...new Set(propias)].map(esp => [esp, `Elabora ${esp}`] as const),
    [GENERAL, "Elabora (partidas sin especialidad)"] as const,
    [REVISADO, "Revisa"] as const,
  ].map(([clave, etiqueta]) => ({
    clave,
    etiqueta,
    valor: firmas[clave] ?? "",
    placeholder: "Ing. Nombre Apellido · CIP N° 00000",
    ancho: true,
  }));
  // Readers get the same fields as plain text, with a dash for an empty one, and nothing is sent.
  if (!editable) {
    const lineas = campos.map(({ etiqueta, valor }) => `${etiqueta}: ${valor || "—"}`);
    return mostrarInformacion("Firmas de la planilla", lineas.join("\n"));
  }
  // Read before the form opens, so the save is tied to the version the user saw and not to a later
  // one.
  const alAbrir = versionVista();
  await pedirYEnviar(
    {
      titulo: "Firmas de la planilla de metrados",
      campos,
      boton: "Guardar",
      nota: "Aparecen al pie del PDF de cada especialidad. Las especialidades salen de los títulos principales (selecciónelos en el árbol para elegirla).",
    },
    valores => {
      // Built from the fields and the answers, this hides the outer firmas and is what gets sent.
      const firmas = loCambiado(campos, valores);
      return guardarViendo(alAbrir, () => operar({ op: "guardarConfig", firmas }, "Firmas guardadas."));
    },
  );
}

/**
 * The first text of each pair is the tipo handed to exportarPdf; the second is what the user
 * reads.
 */
const REPORTES = [
  ["planilla", "Planilla de metrados (expediente)"],
  ["acero", "Planilla de acero por diámetro"],
  ["resumen", "Resumen de metrados"],
  ["sector", "Metrado por sector"],
] as const;

export async function dialogoPdfMetrados(arbol: readonly NodoMetrados[]): Promise<void> {
  const elegido = await pedirDatos(
    "Exportar PDF de metrados",
    [
      { clave: "tipo", etiqueta: "Reporte", opciones: REPORTES },
      {
        clave: "esp",
        etiqueta: "Especialidad",
        opciones: [["", "Todas"], ...especialidadesDe(arbol).map(esp => [esp, esp] as const)],
      },
    ],
    "Exportar",
    "Encabezado de expediente (obra, entidad, ubicación, especialidad, fecha), hoja N de M y firmas de la especialidad.",
  );
  // Cancelling exports nothing. "Todas" has an empty value, which is sent as null.
  if (elegido) await exportarPdf("metrados", { tipo: elegido.tipo, esp: elegido.esp || null });
}
