// Lo que espera quien opera la gestión de una obra con un año de partes, hasta tener la respuesta lista para la página.
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { Entrada } from "@marevia/shared/gestion/modelo-lectores";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { AccionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { ObraSesion } from "../../src/main/db/sesion";
import { VistasEnviadas } from "../../src/main/escritorio/vistas-enviadas";
import { PuenteMotor } from "../../src/main/puente/puente";
import { construirVista } from "../../src/main/puente/vistas";
import { ejecutarGestion, leerGestion } from "../../src/main/servicios/gestion/servicio";
import { vistaGestion } from "../../src/main/servicios/gestion/vista";
import { ponerGestionGrande } from "../gestion-grande";
import { obraGrande } from "../obra-grande";
import { contextoDePrueba } from "../sesion-de-prueba";

const VECES = 15;

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const sesion = ObraSesion.nueva(ctx, join(raiz, "grande.vantrel"));
  sesion.aplicarOperacion("Generar", obraGrande(), {});
  ponerGestionGrande(sesion);
  const motor = new PuenteMotor(sesion, () => {});
  // Asks for a result before any timer starts, which leaves the first calculation of this large
  // work out of the figures below.
  motor.resultado();
  // One instance serves every call to responder, so the later answers are produced by an object
  // that has already handled the earlier ones. The loop over the two tab views creates a fresh one
  // each time instead, which measures them as first sends.
  const enviadas = new VistasEnviadas();
  let respuesta = "";
  const responder = () => {
    respuesta = enviadas.cambio("", vistaGestion(sesion, motor.resultado(), "Ana"));
  };
  const medidas: { nombre: string; ms: number }[] = [];
  const medirUna = (nombre: string, ms: number) => medidas.push({ nombre, ms });
  let inicio = performance.now();
  leerGestion(sesion);
  medirUna("leer la gestión guardada", performance.now() - inicio);
  inicio = performance.now();
  responder();
  // The text is read after responder has replaced it, and its length is shown in millions: 2 340
  // 000 characters appear as 2.3 M.
  medirUna(
    `primera respuesta, de ${(respuesta.length / 1e6).toFixed(1)} M de caracteres`,
    performance.now() - inicio,
  );

  for (const vista of ["gestion_avances", "gestion_historial"] as const) {
    inicio = performance.now();
    const largo = new VistasEnviadas().cambio("", construirVista(sesion, motor, vista)).length;
    medirUna(`y en su pestaña, ${vista}: ${(largo / 1e6).toFixed(1)} M`, performance.now() - inicio);
  }

  // The revision is read again just before each operation, because the previous one may have moved
  // it on. That read, the operation and the building of the answer all fall inside the measured
  // time.
  const operar = (accion: AccionGestion, datos: Entrada, tabla?: TablaG) => {
    const { revision } = leerGestion(sesion);
    ejecutarGestion(sesion, { id: randomUUID(), revision, accion, tabla, datos }, "Ana");
    responder();
  };
  // These lists are a snapshot taken once. Reports saved later by the runs are not in partes, so
  // partes[0] stays the same row throughout.
  const { actividades, materiales, almacenes, partes, personas } = leerGestion(sesion);
  // Each run has two halves: preparar does its set-up off the clock and returns the function that
  // is timed. The name carries the answer length left by the last run, and the time is the eighth
  // of the 15 sorted values.
  const anotar = (nombre: string, preparar: (i: number) => () => void) => {
    const tiempos = Array.from({ length: VECES }, (_, i) => {
      const hacer = preparar(i);
      const desde = performance.now();
      hacer();
      return performance.now() - desde;
    });
    tiempos.sort((a, b) => a - b);
    medirUna(`${nombre}; respuesta de ${respuesta.length} caracteres`, tiempos[VECES >> 1]!);
  };
  anotar("confirmar un parte", i => {
    const parte = {
      actividad: actividades[i]!.id,
      fecha: partes[0]!.fecha,
      cantidad: 1,
      horas: 8,
      horasEquipo: 0,
      responsable: personas[0]!.id,
      evidencia: "Foto",
    };
    // Saving the report is set-up, and confirming it is what gets timed. The id is taken from the
    // last row of a fresh read, so this relies on a newly saved report being listed at the end.
    operar("guardar", parte, "partes");
    const { id } = leerGestion(sesion).partes.at(-1)!;
    return () => operar("confirmar_parte", { id });
  });
  const salida = { tipo: "Salida", almacen: almacenes[0]!.id, fecha: partes[0]!.fecha, cantidad: 1 };
  anotar("entregar material", i => {
    const datos = {
      ...salida,
      material: materiales[i]!.id,
      actividad: actividades[i]!.id,
      documento: `S-${i}`,
    };
    // The data are built beforehand, with a different material, activity and document number in
    // each run, so only the operation is on the clock.
    return () => operar("movimiento", datos);
  });
  anotar("cambiar una actividad", i => () => {
    // Steps of 50 spread the edits over the list, from index 0 to 700, so the generated work needs
    // at least 701 activities.
    operar("guardar", { id: actividades[i * 50]!.id, duracion: 9 }, "actividades");
  });
  inicio = performance.now();
  // Runs after all the operations above, so their changes are part of what the session holds when
  // it is saved. It also has to come before the folder is removed.
  await sesion.guardar();
  medirUna("guardar la obra", performance.now() - inicio);
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return medidas;
}
