// Los participantes de una obra compartida: agregarlos, cambiar su rol o quitarlos.
import { NOMBRE_ROL, PROPIETARIO, ROLES_OBRA } from "@marevia/shared/permisos/roles";
import type { Miembro } from "@marevia/shared/programa/nube";
import { Boton } from "../../kit/Boton";
import { pedirConfirmacion, pedirDatos } from "../../kit/dialogos";
import { TablaResumen } from "../../kit/TablaResumen";
import { useEstado } from "../../nucleo/estado";
import { invocarConAviso } from "../../nucleo/peticiones";
import { Seccion } from "./piezas";
import { nombreRol, QUE_EDITA } from "./roles";
import { useListaNube } from "./useListaNube";

/**
 * Manages who takes part in a shared work. Each action asks through a dialog, sends its request
 * and returns the new list of members, or null if the user backs out; the component then puts that
 * list in place of the one it shows. Adding a person and changing a role share this role field and
 * the same `sync:compartir` channel.
 */
const CAMPO_ROL = {
  clave: "rol",
  etiqueta: "Rol",
  opciones: ROLES_OBRA.map(rol => [rol, `${NOMBRE_ROL[rol]}: ${QUE_EDITA[rol]}`] as const),
};

/**
 * The role starts at `residente`. The last argument checks the form: it gives a message for a user
 * name that is blank or only spaces, and false when there is nothing to object to.
 */
const agregar = async (): Promise<Miembro[] | null> => {
  const datos = await pedirDatos(
    "Agregar participante",
    [
      { clave: "usuario", etiqueta: "Usuario en el servidor", obligatorio: true },
      { ...CAMPO_ROL, valor: "residente" },
    ],
    "Agregar",
    undefined,
    false,
    ({ usuario }) => ({ usuario: !usuario?.trim() && "Escriba el usuario de la persona." }),
  );
  // A cancelled dialog passes its null on, and no request is sent.
  return datos && invocarConAviso("sync:compartir", datos);
};

/**
 * The dialog asks for the role alone, starting from the current one; the user name comes from the
 * row, so it cannot be altered here.
 */
const cambiarRol = async ({ usuario, rol }: Miembro): Promise<Miembro[] | null> => {
  const datos = await pedirDatos(`Rol de ${usuario}`, [{ ...CAMPO_ROL, valor: rol }], "Cambiar");
  return datos && invocarConAviso("sync:compartir", { usuario, ...datos });
};

/**
 * Returning null on refusal tells the caller to keep its list.
 */
const quitar = async (usuario: string): Promise<Miembro[] | null> => {
  const acepta = await pedirConfirmacion(
    "Quitar participante",
    `${usuario} dejará de recibir los cambios de esta obra. Lo que ya registró se conserva.`,
    "Quitar",
    true,
  );
  return acepta ? invocarConAviso("sync:quitarMiembro", { usuario }) : null;
};

/** Quiénes trabajan la obra. Solo el propietario y el Administrador la cambian. */
export function SeccionParticipantes() {
  const rol = useEstado(e => e.obra.rol);
  const rolPendiente = useEstado(e => e.obra.rolPendiente);
  const { lista: miembros, fijar, espera } = useListaNube("sync:miembros");
  // Runs one of the three actions above. `fijar` stores the list from the reply in the hook's
  // state, so the table is up to date without a second query.
  const cambiar = async (hacer: () => Promise<Miembro[] | null>) => {
    const nuevos = await hacer();
    if (nuevos) fijar(nuevos);
  };
  // An absent role counts as full control, like `admin`, unless the role is still pending. So
  // `admin` gives true, `lector` gives false, and no role with `rolPendiente` set gives false.
  // This decides both the column of actions and the add button.
  const manda = !rolPendiente && (!rol || rol === "admin");
  return (
    <Seccion titulo="Participantes" nota="Cada rol edita lo suyo: el Lector solo consulta.">
      <TablaResumen
        columnas={[
          { titulo: "Nombre", campo: "usuario" },
          { titulo: "Rol", celda: (miembro: Miembro) => nombreRol(miembro.rol) },
          ...(manda
            ? [
                {
                  titulo: "",
                  // For the owner this yields false, which React draws as an empty cell: the owner
                  // can be neither removed nor given another role here.
                  celda: (miembro: Miembro) =>
                    miembro.rol !== PROPIETARIO && (
                      <>
                        <Boton
                          chico
                          variante="fantasma"
                          ariaLabel={`Cambiar el rol de ${miembro.usuario}`}
                          onClick={() => cambiar(() => cambiarRol(miembro))}
                        >
                          Cambiar rol…
                        </Boton>
                        <Boton
                          chico
                          variante="fantasma"
                          ariaLabel={`Quitar a ${miembro.usuario}`}
                          onClick={() => cambiar(() => quitar(miembro.usuario))}
                        >
                          Quitar
                        </Boton>
                      </>
                    ),
                },
              ]
            : []),
        ]}
        filas={miembros ?? []}
        vacio={espera}
      />
      {manda && (
        <div className="pref-acciones">
          <Boton chico onClick={() => cambiar(agregar)}>
            Agregar…
          </Boton>
        </div>
      )}
    </Seccion>
  );
}
