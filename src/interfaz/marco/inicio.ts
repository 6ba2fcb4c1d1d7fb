// Arranque de la página: lee los ajustes y la obra, y atiende lo que el proceso principal anuncia.

import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { perfilValido } from "@marevia/shared/programa/perfiles";
import { normalizarConfigInternacional } from "@marevia/shared/texto/internacional";
import type { Respuestas } from "../../respuestas";
import { mostrarAviso } from "../nucleo/avisos";
import { type EstadoApp, fijarEstado, leerEstado, navegarA } from "../nucleo/estado";
import { mostrarError } from "../nucleo/peticiones";
import { accionDe, cumplida, escuchar, invocar, porRetirar } from "../nucleo/puente";
import { elegirTema, vigilarTema } from "../nucleo/tema";

const ANCHO_CON_ASISTENTE = 1600;

const preferencias = (
  ajustes: Partial<Respuestas["app:settings:get"]>,
  prueba: boolean,
): Partial<EstadoApp> => ({
  iaAbierto: ajustes.iaPanelAbierto ?? window.innerWidth >= ANCHO_CON_ASISTENTE,
  iaAncho: typeof ajustes.iaAncho === "number" ? ajustes.iaAncho : null,
  navPlegados: Array.isArray(ajustes.navPlegados) ? ajustes.navPlegados : null,
  perfilTrabajo: perfilValido(ajustes.perfilTrabajo) ? ajustes.perfilTrabajo : "Empresa",
  mostrarTodas: ajustes.mostrarTodas ?? prueba,
  ...normalizarConfigInternacional(ajustes),
});

const leerModoPrueba = () =>
  invocar<{ test?: boolean }>("app:info").then(
    info => info.test === true,
    () => false,
  );

async function cargar(alModoPrueba: () => void, llegoObra: () => boolean) {
  const pantallaInicial = leerEstado().pantalla;
  const modoPrueba = leerModoPrueba();
  modoPrueba.then(prueba => prueba && alModoPrueba());
  try {
    const [obra, ajustes, prueba] = await Promise.all([
      invocar<EstadoObra>("obra:estado"),
      invocar("app:settings:get"),
      modoPrueba,
    ]);
    // Lo que llegó por evento, o lo que el usuario ya eligió, es más nuevo que lo leído.
    const actual = leerEstado();
    const yaEligio = llegoObra() || actual.pantalla !== pantallaInicial;
    fijarEstado({
      ...preferencias(ajustes, prueba),
      obra: llegoObra() ? actual.obra : obra,
      pantalla: yaEligio ? actual.pantalla : obra.abierta ? "panel" : "inicio",
    });
    elegirTema(ajustes.tema ?? "claro");
  } catch (error) {
    mostrarError(error);
    return;
  }
  invocar("sync:estado").then(
    sync => fijarEstado({ sync }),
    () => {},
  );
}

const SINCRONIZAR = accionDe("sync:ahora", {});

/** Devuelve la función que deja de atender los anuncios. */
export function iniciarPagina(alModoPrueba: () => void): () => void {
  let llegoObra = false;
  const fines = [
    escuchar("obra:cambio", obra => {
      llegoObra = true;
      const { obra: anterior, pantalla } = leerEstado();
      fijarEstado({ obra });
      if (!obra.archivoDe) cumplida("cuenta");
      if (anterior.abierta && !obra.abierta) navegarA("inicio");
      // La obra que se abre con el programa puede llegar antes o después que la página.
      else if (!anterior.abierta && obra.abierta && pantalla === "inicio") navegarA("panel");
    }),
    escuchar("aviso", ({ tipo, texto, detalle, asunto }) => {
      if (asunto) cumplida(asunto);
      const retirar = mostrarAviso(tipo, texto, detalle);
      if (asunto) porRetirar.set(asunto, retirar);
    }),
    escuchar("sync:estado", sync => {
      fijarEstado({ sync });
      // También si se logró sin pedirlo.
      if (sync.estado === "listo") cumplida(SINCRONIZAR);
    }),
    escuchar("update:estado", update => fijarEstado({ update })),
    vigilarTema(),
  ];
  void cargar(alModoPrueba, () => llegoObra);
  return () => {
    for (const terminar of fines) terminar();
  };
}
