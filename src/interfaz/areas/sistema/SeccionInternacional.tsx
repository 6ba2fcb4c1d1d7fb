// Preferencias del modo internacional, para obras fuera del Perú: país, moneda y nombre del impuesto.
import {
  MONEDAS_INTERNACIONALES,
  normalizarConfigInternacional,
  PAISES_INTERNACIONALES,
  paisInternacionalDe,
} from "@marevia/shared/texto/internacional";
import { useId } from "react";
import { CampoAutoguardado } from "../../kit/CampoAutoguardado";
import type { PropsSeccion } from "./ajustes";
import { Marca, Seccion } from "./piezas";

/**
 * Shows the settings for works outside Peru and passes each edit straight to `cambiar`, keeping no
 * draft of its own. What is shown comes from the normalised settings, and with the mode off the
 * first checkbox is the only control drawn. Picking a country overwrites its currency and three
 * labels in the same change; afterwards each can be edited alone. Each tuple below holds the
 * setting's key, its visible label and the maximum length of its text.
 */
const ETIQUETAS = [
  ["impuestoEtiqueta", "Impuesto a las ventas", 16],
  ["idFiscalEtiqueta", "Identificador fiscal", 24],
  ["colegiaturaEtiqueta", "Registro profesional", 24],
] as const;

interface PropsLista {
  etiqueta: string;
  valor: string;
  /**
   * Pairs of code and visible name. The code is what `alElegir` receives; it is also the React
   * key, so it must not repeat within a list.
   */
  opciones: readonly (readonly [string, string])[];
  alElegir: (valor: string) => void;
}

/**
 * `useId` ties the label to its select, so several lists can share the page without their ids
 * clashing.
 */
function Lista({ etiqueta, valor, opciones, alElegir }: PropsLista) {
  const id = useId();
  return (
    <div className="campo">
      <label htmlFor={id}>{etiqueta}</label>
      <select id={id} value={valor} onChange={evento => alElegir(evento.target.value)}>
        {opciones.map(([codigo, nombre]) => (
          <option key={codigo} value={codigo}>
            {nombre}
          </option>
        ))}
      </select>
    </div>
  );
}

export function SeccionInternacional({ ajustes, cambiar }: PropsSeccion) {
  // The controls read this result and not `ajustes`, where any field may be absent.
  const contexto = normalizarConfigInternacional(ajustes);

  // La moneda y los nombres van con el país; después se pueden ajustar.
  const elegirPais = (codigo: string) => {
    const { moneda, impuesto, idFiscal, colegiatura } = paisInternacionalDe(codigo);
    // One call carries the five settings, so a country is not saved without its currency and
    // labels. A label typed by hand is replaced too: after writing a tax name, choosing another
    // country puts that country's name in its place.
    return cambiar({
      paisInternacional: codigo,
      monedaInternacional: moneda,
      impuestoEtiqueta: impuesto,
      idFiscalEtiqueta: idFiscal,
      colegiaturaEtiqueta: colegiatura,
    });
  };

  // Unticking the mode sends `modoInternacional` alone. The country, currency and labels disappear
  // from view, but nothing here clears them.
  return (
    <Seccion
      titulo="Modo internacional"
      nota="Para obras fuera del Perú: otra moneda y otro impuesto, sin las normas ni los índices peruanos."
    >
      <Marca
        marcada={contexto.modoInternacional}
        alCambiar={modoInternacional => cambiar({ modoInternacional })}
      >
        Usar el modo internacional
      </Marca>
      {contexto.modoInternacional && (
        <>
          <Marca
            marcada={contexto.internacionalObraCompleta}
            alCambiar={internacionalObraCompleta => cambiar({ internacionalObraCompleta })}
          >
            Activar ejecución, Lean y valorizaciones de obra
          </Marca>
          <Lista
            etiqueta="País"
            valor={contexto.paisInternacional}
            opciones={PAISES_INTERNACIONALES.map(({ codigo, nombre }) => [codigo, nombre])}
            alElegir={elegirPais}
          />
          <Lista
            etiqueta="Moneda"
            valor={contexto.monedaInternacional}
            opciones={MONEDAS_INTERNACIONALES.map(({ codigo, ficha }) => [codigo, ficha])}
            alElegir={monedaInternacional => cambiar({ monedaInternacional })}
          />
          {ETIQUETAS.map(([clave, etiqueta, largo]) => (
            <div key={clave} className="campo">
              <label htmlFor={`pref-${clave}`}>{etiqueta}</label>
              <CampoAutoguardado
                id={`pref-${clave}`}
                contexto={clave}
                maxLength={largo}
                valor={contexto[clave]}
                guardar={texto => cambiar({ [clave]: texto })}
              />
            </div>
          ))}
        </>
      )}
    </Seccion>
  );
}
