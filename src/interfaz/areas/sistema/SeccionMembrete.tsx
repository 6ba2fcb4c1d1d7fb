// El membrete de los reportes: el nombre de la empresa, su RUC y su logo en los PDF y los Excel.
import { etiquetaIdFiscal } from "@marevia/shared/texto/internacional";
import { Boton } from "../../kit/Boton";
import { CampoAutoguardado } from "../../kit/CampoAutoguardado";
import { invocarConAviso } from "../../nucleo/peticiones";
import type { Ajustes, PropsSeccion } from "./ajustes";
import { Marca, Seccion } from "./piezas";

/**
 * Edits the letterhead through two paths. Texts and checkboxes go through `cambiar` as changes of
 * one setting, while the logo has its own channel, whose reply is handed to the parent through
 * `alCambiarLogo`. In these tuples the label is a function, so the tax id label is worked out at
 * each render and not once when the module loads.
 */
const CAMPOS = [
  ["empresaNombre", () => "Empresa", 140],
  ["empresaRuc", etiquetaIdFiscal, 24],
  ["empresaSub", () => "Línea inferior", 160],
] as const;

interface Props extends PropsSeccion {
  /**
   * Receives the settings that come back after the logo changes; the parent must put them in
   * `ajustes` for the new image to show.
   */
  alCambiarLogo: (ajustes: Ajustes) => void;
}

export function SeccionMembrete({ ajustes, cambiar, alCambiarLogo }: Props) {
  // Empty data asks for a logo to be chosen, and `accion: "quitar"` removes it. A falsy reply
  // leaves the current settings as they are.
  const cambiarLogo = async (datos: { accion?: "quitar" }) => {
    const nuevos = await invocarConAviso("app:empresaLogo", datos);
    if (nuevos) alCambiarLogo(nuevos);
  };
  // Absent settings get their fallback here: an empty text for the fields, «Sin logo» for the
  // image, and an unticked box through `=== true`.
  return (
    <Seccion
      titulo="Membrete de los reportes"
      nota="Encabeza los PDF y los libros de Excel de todas sus obras."
    >
      {CAMPOS.map(([clave, etiqueta, largo]) => (
        <div key={clave} className="campo">
          <label htmlFor={`pref-${clave}`}>{etiqueta()}</label>
          <CampoAutoguardado
            id={`pref-${clave}`}
            contexto={clave}
            maxLength={largo}
            valor={ajustes[clave] ?? ""}
            guardar={texto => cambiar({ [clave]: texto })}
          />
        </div>
      ))}
      <div className="pref-logo">
        <div className="pref-logo-marco">
          {ajustes.empresaLogo ? <img src={ajustes.empresaLogo} alt="Logo de la empresa" /> : "Sin logo"}
        </div>
        <Boton onClick={() => cambiarLogo({})}>{ajustes.empresaLogo ? "Cambiar logo" : "Elegir logo"}</Boton>
        {ajustes.empresaLogo && (
          <Boton variante="fantasma" onClick={() => cambiarLogo({ accion: "quitar" })}>
            Quitar
          </Boton>
        )}
      </div>
      <Marca
        marcada={ajustes.marcaSoftwareReportes === true}
        alCambiar={marcaSoftwareReportes => cambiar({ marcaSoftwareReportes })}
      >
        Nombrar a Marevia junto a la empresa
      </Marca>
      <Marca
        marcada={ajustes.reportesSinPreguntar === true}
        alCambiar={reportesSinPreguntar => cambiar({ reportesSinPreguntar })}
      >
        Guardar los reportes sin preguntar dónde
      </Marca>
    </Seccion>
  );
}
