// Preferencias: el nombre de usuario, el tema claro u oscuro, la densidad y si el asistente se abre al iniciar.
import { CampoAutoguardado } from "../../kit/CampoAutoguardado";
import { Opciones } from "../../kit/Opciones";
import { fijarVistaCompacta, useVistaCompacta } from "../../nucleo/densidad";
import { useEstado } from "../../nucleo/estado";
import type { AjusteTema } from "../../nucleo/tema";
import type { PropsSeccion } from "./ajustes";
import { Marca, Seccion } from "./piezas";

/**
 * Lets the user set the name, theme, density and whether the assistant opens at start. Name, theme
 * and assistant are read from `ajustes` and saved through `cambiar`; density has its own store in
 * `densidad` and bypasses both.
 */
const TEMAS: readonly (readonly [AjusteTema, string])[] = [
  ["claro", "Claro"],
  ["oscuro", "Oscuro"],
  ["sistema", "Como el sistema"],
];

/**
 * `as const` keeps the ids as literals, so the comparison with "compacta" below is checked by the
 * type system.
 */
const DENSIDADES = [
  ["normal", "Normal"],
  ["compacta", "Compacta"],
] as const;

export function SeccionAspecto({ ajustes, cambiar }: PropsSeccion) {
  const compacta = useVistaCompacta();
  const conAsistente = useEstado(e => e.sync.ia);
  // Stands in for the preference until one is saved: the mark then reflects whether the panel is
  // open now. Because `??` skips only null and undefined, a saved `false` still wins over an open
  // panel.
  const abierto = useEstado(e => e.iaAbierto);
  return (
    <Seccion titulo="Usuario y aspecto" nota="Su nombre queda en el registro de los cambios de cada obra.">
      <div className="campo">
        <label htmlFor="pref-usuario">Nombre de usuario</label>
        <CampoAutoguardado
          id="pref-usuario"
          contexto="usuario"
          maxLength={60}
          valor={ajustes.usuario ?? ""}
          guardar={usuario => cambiar({ usuario })}
        />
      </div>
      <Opciones
        etiqueta="Tema"
        valor={ajustes.tema ?? "claro"}
        opciones={TEMAS}
        alElegir={tema => cambiar({ tema })}
      />
      <Opciones
        etiqueta="Densidad"
        valor={compacta ? "compacta" : "normal"}
        opciones={DENSIDADES}
        alElegir={densidad => fijarVistaCompacta(densidad === "compacta")}
      />
      {conAsistente && (
        <Marca
          marcada={ajustes.iaPanelAbierto ?? abierto}
          alCambiar={iaPanelAbierto => cambiar({ iaPanelAbierto })}
        >
          Abrir el asistente al iniciar
        </Marca>
      )}
    </Seccion>
  );
}
