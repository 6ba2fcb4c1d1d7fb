import { CampoAutoguardado } from "../../kit/CampoAutoguardado";
import { Opciones } from "../../kit/Opciones";
import { fijarVistaCompacta, useVistaCompacta } from "../../nucleo/densidad";
import type { AjusteTema } from "../../nucleo/tema";
import type { PropsSeccion } from "./ajustes";
import { Seccion } from "./piezas";

const TEMAS: readonly (readonly [AjusteTema, string])[] = [
  ["claro", "Claro"],
  ["oscuro", "Oscuro"],
  ["sistema", "Como el sistema"],
];

const DENSIDADES = [
  ["normal", "Normal"],
  ["compacta", "Compacta"],
] as const;

export function SeccionAspecto({ ajustes, cambiar }: PropsSeccion) {
  const compacta = useVistaCompacta();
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
    </Seccion>
  );
}
