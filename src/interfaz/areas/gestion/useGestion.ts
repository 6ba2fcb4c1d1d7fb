// El estado de una pantalla de gestión y las operaciones que pide al proceso principal.
import { mensajeDe } from "@marevia/shared/errores";
import { NOMBRES_G } from "@marevia/shared/gestion/modelo-tablas";
import { permisoGestion } from "@marevia/shared/gestion/permisos";
import { useMemo, useRef, useState } from "react";
import { mostrarAviso } from "../../nucleo/avisos";
import { useEstado } from "../../nucleo/estado";
import { textoConteo } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { invocar } from "../../nucleo/puente";
import { CAMPOS_COLECCION, camposMovimiento } from "./campos";
import type { Gestion, PedidoEditor, RegistroConEvidencias } from "./gestion";
import { idDelIntento, terminarIntento } from "./intento";
import { useVistaGestion, type VistaGestion } from "./vista-gestion";

const CREADOS = {
  frentes: ["frente", "frentes"],
  actividades: ["actividad", "actividades"],
  semanas: ["plan semanal", "planes semanales"],
  compromisos: ["compromiso", "compromisos"],
  personas: ["responsable", "responsables"],
  equipos: ["equipo", "equipos"],
} as const;

function textoSembrado(creados: Readonly<Partial<Record<string, number>>>): string {
  const partes = Object.entries(CREADOS).flatMap(([clave, [uno, varios]]) =>
    creados[clave] ? textoConteo(creados[clave], uno, varios) : [],
  );
  return partes.length > 0
    ? `Estructura actualizada: ${partes.join(", ")}. Guarde con Ctrl+S.`
    : "Todos los registros del presupuesto ya estaban incorporados.";
}

export function useGestion(primera: string) {
  const { vista, error: errorLectura, leer, poner } = useVistaGestion();
  const admite = usePermisoEdicion();
  const rol = useEstado(({ obra }) => obra.rol);
  const moneda = useEstado(({ obra }) => obra.moneda) ?? "PEN";
  const [error, fijarError] = useState("");
  const [ocupado, ocupar] = useState(false);
  const [pestana, fijarPestana] = useState(primera);
  const [editor, fijarEditor] = useState<PedidoEditor | null>(null);
  const [evidencias, abrirEvidencias] = useState<RegistroConEvidencias | null>(null);
  // Un segundo clic llega antes de que la página se dibuje de nuevo.
  const enMarcha = useRef(false);
  const editable = admite && rol !== "lector";

  const operaciones = useMemo(() => {
    async function pedir<R extends VistaGestion>(
      hacer: () => Promise<R>,
      textoOk: (respuesta: R) => string,
    ): Promise<boolean> {
      if (enMarcha.current) return false;
      enMarcha.current = true;
      ocupar(true);
      fijarError("");
      try {
        const respuesta = await hacer();
        terminarIntento();
        poner(respuesta);
        mostrarAviso("ok", textoOk(respuesta));
        return true;
      } catch (fallo) {
        fijarError(mensajeDe(fallo));
        return false;
      } finally {
        enMarcha.current = false;
        ocupar(false);
      }
    }
    return {
      pedir,
      sembrar: (modo: "lean" | "campo") =>
        pedir(
          () => invocar("gestion:sembrarDesdeObra", { modo }),
          ({ creados }) => textoSembrado(creados),
        ),
      crearCatalogo: () =>
        pedir(
          () => invocar("gestion:catalogoInsumos"),
          ({ creados }) =>
            creados > 0
              ? `Se agregaron ${textoConteo(creados, "material", "materiales")} de Recursos al catálogo.`
              : "Todos los materiales de Recursos ya están en el catálogo.",
        ),
    };
  }, [poner]);

  const gestion = useMemo((): Gestion | null => {
    if (!vista) return null;
    const { gestion: g, compartida, historial } = vista;
    const { pedir, sembrar } = operaciones;
    const libre = editable && !ocupado;
    const abrirEditor = (pedido: PedidoEditor) => {
      terminarIntento();
      fijarError("");
      fijarEditor(pedido);
    };
    return {
      vista,
      g,
      editable,
      ocupado,
      libre,
      rol,
      permite(accion, tabla) {
        const motivo = permisoGestion(rol, accion, tabla);
        return { disabled: !libre || motivo !== null, title: motivo ?? undefined };
      },
      moneda,
      pestana,
      sembrar,
      abrirEditor,
      abrirEvidencias,
      irATab(nueva) {
        fijarError("");
        fijarPestana(nueva);
      },
      operar: (accion, datos, tabla, etiqueta, despues) =>
        pedir(
          () =>
            invocar("gestion:operar", {
              id: idDelIntento({ accion, tabla, datos }),
              revision: g.revision,
              accion,
              tabla,
              datos,
              etiqueta,
            }),
          () =>
            `${despues ? `${despues} ` : ""}${
              compartida
                ? "Registro confirmado en la nube. Guarde su copia con Ctrl+S."
                : "Registro confirmado. Guarde la obra con Ctrl+S."
            }`,
        ),
      historialPlan(que) {
        const [hecho, paso] =
          que === "deshacer"
            ? ["Deshecho", historial.siguienteDeshacer]
            : ["Rehecho", historial.siguienteRehacer];
        return pedir(
          () => invocar("gestion:historial", { que }),
          () =>
            `${hecho}: ${paso || "cambio del cronograma"}. Queda en el historial de la obra. Guarde con Ctrl+S.`,
        );
      },
      abrirFormulario(tabla, registro) {
        const { pantalla } = NOMBRES_G[tabla];
        abrirEditor({
          titulo: `${registro && "id" in registro ? "Editar" : "Nuevo"} · ${pantalla}`,
          campos: CAMPOS_COLECCION[tabla],
          datos: { ...registro },
          accion: "guardar",
          tabla,
        });
      },
      abrirMovimiento(tipo, datos) {
        abrirEditor({
          titulo: tipo === "Inicial" ? "Registrar inventario inicial" : `${tipo} de material`,
          campos: camposMovimiento(tipo, g),
          datos: { ...datos, tipo },
          accion: "movimiento",
        });
      },
    };
  }, [vista, operaciones, editable, ocupado, rol, moneda, pestana]);

  return {
    gestion,
    error: error || errorLectura,
    fijarError,
    actualizar: leer,
    crearCatalogo: operaciones.crearCatalogo,
    editor,
    cerrarEditor() {
      fijarEditor(null);
      fijarError("");
    },
    evidencias,
    cerrarEvidencias: () => abrirEvidencias(null),
  };
}
