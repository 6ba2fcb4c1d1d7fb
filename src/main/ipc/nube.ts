// Obras compartidas en Marevia Cloud.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { soloTexto } from "@marevia/shared/base/leer";
import type {
  ConflictoVisible,
  EstadoBiblioteca,
  EstadoNube,
  Miembro,
  ObraEnNube,
} from "@marevia/shared/programa/nube";
import type { ObraSesion } from "../db/sesion";
import { conPlazo } from "../nube/antes-de-cerrar";
import { registrarBibliotecaNube } from "../nube/biblioteca";
import { reservarModulo, soltarModulo } from "../nube/bloqueos";
import { ClavesNube, llaveroDelSistema } from "../nube/clave";
import { conflictosResueltos, listarConflictos } from "../nube/conflictos";
import {
  agregarMiembro,
  descargarObra,
  leerMiembros,
  obrasRemotas,
  quitarMiembro,
  subirObra,
} from "../nube/obras";
import { conflictoDe, recuperarConflicto, recuperarDeGestion } from "../nube/recuperar-conflicto";
import { mismaObra, ServicioNube } from "../nube/servicio";
import type { AppVantrel } from "../programa/app";
import { conObra, exigirRolGestion, obraDe } from "../programa/guardas";
import { manejarGrupo } from "../programa/registro";
import { ESPERA_GESTION_MS, instalarConexionGestion, MSG_TARDA } from "../servicios/gestion/nube-enlace";
import { listaPerdida } from "../servicios/gestion/nube-perdidos";
import { idsDe } from "./datos";
import type { OpcionesSistema } from "./opciones";

/**
 * Written by hand, unlike RespuestasNormativa, which is derived from its handlers.
 */
export interface RespuestasNube {
  "sync:estado": EstadoNube;
  "sync:configurar": EstadoNube;
  "sync:ahora": EstadoNube;
  "sync:subirObra": EstadoNube;
  "sync:obrasRemotas": ObraEnNube[];
  "sync:miembros": Miembro[];
  "sync:compartir": Miembro[];
  "sync:quitarMiembro": Miembro[];
  "sync:conflictos": ConflictoVisible[];
  "sync:recuperarConflicto": ConflictoVisible[];
  "bib:sincronizar": EstadoBiblioteca;
  "bib:estadoSync": EstadoBiblioteca;
}

const EN_ESTE_EQUIPO = "Los respaldos de esta obra están en este equipo: Preferencias → Respaldos.";

/** En las pruebas, el llavero de quien las corre no se toca. */
const sinLlavero = () => Promise.reject(new Error("Sin llavero"));

/**
 * Sets app.nube first, then hooks the service into the life of the windows and registers the
 * channels. The stored connection is recalled last and without waiting, so the channels already
 * answer while it is still being looked up.
 */
export async function registrarNube(
  app: AppVantrel,
  {
    fetch,
    llavero = app.ent.test ? sinLlavero : llaveroDelSistema,
  }: Pick<OpcionesSistema, "fetch" | "llavero">,
): Promise<void> {
  const nube = new ServicioNube(app, fetch, new ClavesNube(llavero));
  app.nube = nube;
  // The callback builds one connection per session, tied to the obra that session had when the
  // connection was made.
  instalarConexionGestion(sesion => {
    const cliente = nube.cliente(ESPERA_GESTION_MS);
    const exigirMisma = mismaObra(sesion);
    // The check runs after the reply arrives because the obra may have changed during the wait.
    // Its result is not used, so it can stop a stale reply only by throwing, which rejects the
    // request instead of delivering data to another obra.
    const paraElla = async (pedido: ReturnType<typeof cliente.get>) => {
      const respuesta = await pedido;
      exigirMisma();
      return respuesta;
    };
    return {
      get: ruta => paraElla(cliente.get(ruta)),
      post: (ruta, cuerpo) => paraElla(cliente.post(ruta, cuerpo)),
      // This does not go through the client created above, so its time limit has to be set apart;
      // it uses the same ESPERA_GESTION_MS.
      pull: () => conPlazo(nube.ponerAlDia(sesion), ESPERA_GESTION_MS, MSG_TARDA),
      avisar: texto => nube.avisar(sesion, texto),
    };
  });

  // Sessions whose role has already been requested once. Being weak, the set does not keep a
  // closed session in memory.
  const sinRol = new WeakSet<ObraSesion>();
  app.alCambiarObra.push(ventana => {
    nube.anunciar(ventana);
    const { sesion, rolPendiente } = ventana;
    // The hook runs on each change of the obra, so without the sinRol test a role that stays
    // pending would start a new attempt every time.
    if (!sesion || !rolPendiente || sinRol.has(sesion)) return;
    // Hasta saber su rol, la obra está en solo lectura.
    sinRol.add(sesion);
    nube.intentar(ventana);
  });
  app.alCierre.push(ventana => nube.intentar(ventana));
  app.alCerrarVentana.push(ventana => soltarModulo(nube, ventana));
  nube.programar();

  manejarGrupo(app, {
    "sync:estado": remitente => nube.estado(app.ventanaDe(remitente)),
    "sync:configurar": async (remitente, { servidor, clave, syncAuto }) => {
      // Anything but a boolean leaves the setting untouched. The setting belongs to the program,
      // so every window is told, not just the one that changed it.
      if (typeof syncAuto === "boolean") {
        await app.ent.configDesdeRenderer({ syncAuto });
        for (const ventana of app.ventanas.values()) nube.anunciar(ventana);
      }
      // An undefined clave touches nothing, which lets the page change syncAuto alone without
      // dropping or renewing the connection.
      if (clave === "") await nube.desconectar();
      else if (clave !== undefined) await nube.conectar(soloTexto(servidor), soloTexto(clave));
      return nube.estado(app.ventanaDe(remitente));
    },
    "sync:ahora": async remitente => {
      const ventana = app.ventanaDe(remitente);
      nube.reintentarClave();
      await nube.sincronizar(ventana);
      return nube.estado(ventana);
    },
    "sync:subirObra": async remitente => {
      const obra = obraDe(app, remitente);
      await subirObra(nube, obra);
      return nube.estado(obra.v);
    },
    "sync:obrasRemotas": () => obrasRemotas(nube),
    "sync:descargarObra": async (remitente, { id, nombre }) => {
      // Rejected before the window is looked up or the network is used, so a call without an id
      // has no effect.
      if (!soloTexto(id)) throw new ErrorUsuario("Elija la obra que quiere descargar.");
      const ventana = app.ventanaDe(remitente);
      await descargarObra(nube, ventana, soloTexto(id), soloTexto(nombre));
      return app.estadoObra(ventana);
    },

    "sync:miembros": remitente => leerMiembros(nube, app.ventanaDe(remitente)),
    "sync:compartir": (remitente, { usuario, rol }) =>
      agregarMiembro(nube, app.ventanaDe(remitente), soloTexto(usuario), rol),
    "sync:quitarMiembro": (remitente, { usuario }) =>
      quitarMiembro(nube, app.ventanaDe(remitente), soloTexto(usuario)),
    "sync:bloqueo": (remitente, { modulo, accion }) =>
      reservarModulo(nube, app.ventanaDe(remitente), soloTexto(modulo), accion),

    "sync:conflictos": remitente => listarConflictos(app.sesionDe(remitente).s),
    "sync:marcarConflictos": (remitente, { ids }) => {
      const { v, s } = app.sesionDe(remitente);
      // A read-only session writes nothing, but the call still notifies and returns true.
      // Conflicts already resolved are marked along with the ids the page sent, so they need not
      // be listed by it.
      if (!s.soloLectura) s.db.marcarConflictosVistos([...idsDe(ids), ...conflictosResueltos(s)]);
      app.notificarObra(v);
      // Leerlos no deja la obra por guardar.
      void s.autoguardar();
      return true;
    },
    "sync:recuperarConflicto": async (remitente, { id }) => {
      const { v, s } = app.sesionDe(remitente);
      const conflicto = conflictoDe(s, id);
      const lista = listaPerdida(conflicto);
      // The permission depends on where the lost data lives: a conflict from a management list is
      // checked by role against that list, any other against its own table. Both checks come
      // before the recovery, so a refusal changes nothing.
      if (lista) exigirRolGestion(v, { accion: "guardar", tabla: lista });
      else conObra(app, remitente, conflicto.tbl);
      // Lo que se reemplaza se leyó en la lista, aunque la pantalla aún no lo tenga en su hoja.
      const avisos = lista
        ? await recuperarDeGestion(s, lista, conflicto)
        : s.db.sinVer.sinContar(() => recuperarConflicto(s, conflicto));
      // Both kinds of recovery return their notices in the same form and are announced alike. The
      // list is read again afterwards, so the page receives the conflicts as they stand after the
      // recovery.
      for (const aviso of avisos) nube.avisar(s, aviso);
      return listarConflictos(s);
    },

    "sync:respaldos": () => {
      // The channel exists so that the page gets a directive message instead of a failure for an
      // unknown channel.
      throw new ErrorUsuario(EN_ESTE_EQUIPO);
    },
    "sync:restaurarRespaldo": () => {
      throw new ErrorUsuario(EN_ESTE_EQUIPO);
    },
  });
  registrarBibliotecaNube(nube);
  // Ni la red ni el llavero hacen esperar al arranque.
  void nube.recordar();
}
