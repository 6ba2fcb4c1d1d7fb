import { expect, it } from "vitest";
import { inventarGuion as inventarAvances, jugarAvances } from "../../../pruebas/avances-entre-varios";
import { acortar, azarDe } from "../../../pruebas/azar";
import { inventarContrato, jugarContrato } from "../../../pruebas/contrato-entre-varios";
import { inventarGuion, jugar } from "../../../pruebas/dos-equipos";
import { inventarGestion, jugarGestion } from "../../../pruebas/gestion-entre-varios";
import { inventarPresupuesto, jugarPresupuesto } from "../../../pruebas/presupuesto-entre-varios";
import { componer } from "../composicion";
import { cargarSql } from "../db/filas/sqlite";

componer();
const SQL = await cargarSql();

/** Para una partida larga: SEMILLAS=1-2000. */
const [desde = 1, hasta = 8] = (process.env.SEMILLAS ?? "1-8").split("-").map(Number);
const SEMILLAS = Array.from({ length: hasta - desde + 1 }, (_, i) => desde + i);

/** Juega hasta que algo falla, y entonces dice cómo verlo con menos pasos. */
it.each([
  ["varios escriben, cierran y registran", inventarGuion, jugar, 120],
  ["varios escriben el mismo presupuesto", inventarPresupuesto, jugarPresupuesto, 60],
  ["varios escriben el mismo contrato", inventarContrato, jugarContrato, 60],
  ["varios escriben y mueven el avance de una partida", inventarAvances, jugarAvances, 60],
  ["varios llevan los partes, los registros y las fotos", inventarGestion, jugarGestion, 60],
] as const)(
  "%s: con un servidor con problemas terminan con lo mismo, y quien perdió lo suyo lo sabe",
  async (_, inventar, jugarGuion, cuantos) => {
    const falla = async (guion: readonly string[]) => (await jugarGuion(SQL, guion)).length > 0;
    for (const semilla of SEMILLAS) {
      const guion = inventar(azarDe(semilla), cuantos);
      if (!(await falla(guion))) continue;
      const corto = await acortar(guion, falla);
      expect.fail([`Semilla ${semilla}: ${corto.join(", ")}`, ...(await jugarGuion(SQL, corto))].join("\n"));
    }
  },
  7_200_000,
);

it.each([
  // La obra que se escribió con la fecha adelantada sube entera a un servidor que volvió a un respaldo.
  "Servidor respalda, Ana sube, Servidor vuelve, Servidor adelanta -40, Ana cierra 22",
  // Con la misma fecha, para que lo borrado después siga borrado.
  "Ana sube, Servidor adelanta -40, Ana borra a1, Servidor respalda, Servidor vuelve, Ana cierra 3, Ana sube 2 antes",
  // Quien borró una fila que el servidor perdió, y ya no puede borrarla, sabe que vuelve.
  "Servidor respalda, Ana sube, Carla sube, Servidor vuelve, Carla borra p3, Ana nombra Carla supervisor, Carla sube",
  // Lo que se creó, se borró y vuelve después de subir es nuevo.
  "Carla escribe cant 2 a1, Carla borra a1, Carla sube 2 despues, Carla deshace",
  // Quien la borró, la trajo de vuelta y ya no puede escribir sabe que se borra otra vez.
  "Beto escribe desc 28 p3, Beto sube, Servidor respalda, Beto borra p3, Beto sube, Ana sube, Beto deshace, Servidor vuelve, Ana nombra Beto lector, Beto sube 4 antes",
  // Aunque el servidor la tenga sin lo último que él escribió, o con algo que escribió otro.
  "Beto escribe desc 28 p3, Beto sube, Beto escribe und 1 p3, Servidor respalda, Beto borra p3, Beto sube, Ana sube, Beto deshace, Servidor vuelve, Ana nombra Beto lector, Beto sube 4 antes",
  "Beto escribe desc 28 p3, Beto sube, Ana sube, Carla sube, Servidor respalda, Ana escribe und 1 p3, Beto borra p3, Beto sube, Carla sube, Beto deshace, Servidor vuelve, Ana nombra Beto lector, Ana sube, Beto sube, Carla sube",
  // Quien adjuntó algo a una fila que otros dos borraron sin verlo lo lee.
  "Ana sube, Carla sube, Ana adjunta 9 p3, Carla borra p3, Beto sube, Beto borra p3",
  // También si lo adjuntó en un equipo que ya no abre.
  "Ana sube, Ana adjunta 10 p3, Beto sube 5 antes, Beto borra p3, Ana estrena",
  // También quien deshizo lo que escribió, si otro repone lo deshecho.
  "Beto escribe desc 14 p3, Beto sube, Beto escribe desc 16 p3, Servidor respalda, Beto sube, Ana sube, Beto deshace, Servidor vuelve, Ana nombra Beto lector, Beto sube",
  // Lo que se deshace después de subir sin respuesta queda deshecho, aunque otro escribiera en otra columna.
  "Carla escribe cant 66 a5, Carla sube, Carla escribe cant 201 a5, Ana escribe doc 83 a5, Carla sube 1 despues, Carla deshace",
  // Un mes cerrado sigue igual aunque el servidor lo olvide antes de que la obra se comparta del todo.
  "Servidor respalda, Ana cierra 33, Ana sube 2 vacia, Beto escribe doc 42 a2, Servidor vuelve, Beto sube 5 despues",
  // Quien lo repone no pasa a ser quien escribió lo que tenía: si otro lo cambia después, lo lee su autor.
  "Beto escribe resp 16 a2, Beto sube, Ana sube, Servidor respalda, Ana cierra 5, Ana sube, Servidor vuelve, Beto escribe doc 20 a2, Beto sube, Ana sube, Ana reabre 30, Carla escribe resp 40 a2",
  "Beto escribe resp 16 a1, Beto sube, Ana sube, Servidor respalda, Ana cierra 5, Ana sube, Servidor vuelve, Carla escribe resp 20 a1, Carla sube, Ana sube, Ana reabre 30, Carla escribe resp 40 a1",
  // Aunque otro cierre el siguiente antes de que se reponga.
  "Ana sube, Beto sube, Carla sube, Servidor respalda, Carla cierra 39, Carla sube, Servidor vuelve, Ana escribe cant 5 a2, Ana sube, Carla sube 4 vacia, Ana sube, Carla reabre 79, Ana cierra 83",
  "Ana cierra 1, Servidor respalda, Ana sube, Carla sube 3 vacia, Ana reabre 14, Carla cierra 33, Carla sube 5 vacia, Servidor vuelve, Ana escribe resp 49 a3, Ana cierra 52",
  // Aunque otro reponga solo el anterior.
  "Ana sube, Beto sube, Carla sube, Servidor respalda, Carla cierra 68, Carla sube, Beto sube, Carla cierra 94, Carla sube, Ana escribe cant 5 a2 a5, Servidor vuelve",
  // Aunque quien lo cerró ya no pueda reponerlo.
  "Ana sube, Beto sube, Carla sube, Servidor respalda, Beto cierra 5, Beto sube, Carla sube, Servidor vuelve, Ana nombra Beto lector, Ana escribe cant 3 a2",
  // Aunque a otro le llegara con algo de más.
  "Ana sube, Beto sube, Carla sube, Servidor respalda, Ana cierra 5, Ana sube, Beto sube, Servidor vuelve, Carla escribe cant 3 a2, Carla sube, Beto sube 4 antes, Carla sube, Servidor vuelve, Ana sube, Carla sube",
  // Aunque quien lo repone se quede sin conexión, y después ya no pueda cerrar.
  "Ana sube 4 despues, Beto sube, Servidor respalda, Beto cierra 29, Beto sube 3 despues, Carla escribe cant 32 a5 a3 a3, Servidor vuelve, Carla sube, Beto sube 3 despues, Beto nombra Beto supervisor",
  "Carla sube 0 Ana sube, Beto sube 4 vacia, Servidor respalda, Beto cierra 11, Beto sube 4 antes, Servidor vuelve, Carla borra a1, Carla sube, Beto sube 3 antes, Ana nombra Beto lector",
  "Ana sube 4 despues, Beto sube, Servidor respalda, Beto cierra 135443, Beto sube 3 despues, Carla escribe cant 752865 a5 a3 a3, Servidor vuelve, Beto sube 2 antes, Carla sube, Beto sube 3 despues, Beto nombra Beto supervisor",
  "Ana sube 4 despues, Beto sube, Servidor respalda, Beto cierra 190794, Beto sube 3 despues, Ana escribe cant 752865 a5 a3 a3, Servidor vuelve, Beto sube 2 antes, Ana sube, Beto sube 2 despues, Beto nombra Beto supervisor",
  // Aunque lo reabra antes de reponerlo, y después ya no pueda.
  "Ana sube 4 despues, Beto sube, Servidor respalda, Beto cierra 488881, Beto sube 3 despues, Ana escribe cant 752865 a5 a3 a3, Servidor vuelve, Beto sube 2 antes, Beto reabre 519966, Ana sube, Beto sube 2 despues, Beto nombra Beto supervisor",
  // Aunque a quien lo cerró le devuelva el rol el mismo respaldo, y se lo quiten otra vez.
  "Ana sube, Beto sube, Servidor respalda, Beto cierra 57, Beto sube, Ana nombra Beto supervisor, Ana escribe cant 27 a3, Beto sube, Servidor vuelve, Ana sube, Beto sube 3 despues, Beto nombra Beto supervisor",
  // Aunque otro lo reabra sin saber que el siguiente también se cerró.
  "Ana sube 1 Ana escribe resp 143 a1 a3 a3, Servidor respalda, Beto sube, Beto cierra 28, Beto sube 0 Carla escribe resp 166 a3, Beto cierra 55, Carla sube 5 vacia, Beto sube, Carla reabre 73, Servidor vuelve, Carla sube, Beto sube, Beto cierra 85, Carla sube 4 antes, Carla reabre 117",
  // Si la reapertura de otro no vale porque ya se cerró el siguiente, conserva su detalle.
  "Ana cierra 1, Ana sube, Beto sube, Ana sube, Servidor respalda, Beto reabre 3, Beto sube, Servidor vuelve, Ana cierra 2",
  // Tampoco quedan dos cierres del mismo mes si otro cerró dos más sobre el que se había reabierto.
  "Ana sube, Beto sube, Beto cierra 8, Servidor respalda, Beto sube, Ana sube, Beto reabre 7, Beto cierra 2, Beto sube, Servidor vuelve, Ana cierra 81, Ana cierra 45",
  // No se cierra sin lo que otro escribió en una fila que aquí se creó y se deshizo.
  "Ana sube, Beto sube 1 Beto escribe cant 131 a1, Beto deshace, Beto cierra 21",
  // Quien cita un asiento del cuaderno lo sigue citando si toma otro número, aunque lo anotara otra persona.
  "Ana sube, Beto sube, Ana anota 1, Beto anota 2, Beto anota 3 Beto",
  "Ana sube, Beto sube, Carla sube, Beto anota 1, Beto sube, Carla sube, Ana anota 2, Carla anota 3 Beto",
  // De dos con el mismo número, el que no conocía quien cerró el mes toma otro.
  "Ana sube, Beto sube, Carla sube, Carla anota 10, Carla sube, Ana anota 27, Beto sube 4 despues, Beto cierra 32",
  // También si quien debía cambiar el suyo ya no puede escribir, o el servidor olvidó el cierre.
  "Beto anota 1, Beto sube, Ana anota 2, Beto queda lector",
  "Servidor adelanta 40, Beto anota 9 Ana, Beto sube, Servidor adelanta -40, Carla anota 54, Ana nombra Beto lector",
  "Ana cierra 1, Servidor respalda, Ana sube, Carla anota 10, Carla sube, Ana anota 27, Ana reabre 14, Carla cierra 33, Carla sube 5 vacia, Servidor vuelve",
  // Quien cita un asiento que otro borró no pasa a citar el que toma su número.
  "Beto anota 1, Beto sube, Carla sube, Beto deshace, Beto anota 9, Carla anota 3 Beto",
  "Beto anota 1, Beto sube, Carla sube, Carla anota 3 Beto, Beto deshace, Beto sube, Ana sube, Ana anota 9, Carla sube, Ana sube",
  // Tampoco si lo citó antes de saber que eran dos, ni si después ya no puede escribir.
  "Beto anota 3, Ana anota 8 Ana, Beto sube 3 despues, Carla sube 3 antes, Beto deshace, Carla anota 15 Beto, Ana sube 4 vacia, Carla sube",
  "Beto anota 1, Beto sube, Carla sube, Carla anota 3 Beto, Beto deshace, Ana anota 9, Carla sube, Ana nombra Carla fuera",
  // El que toma otro número no toma el de uno que se deshizo y puede volver.
  "Ana anota 1, Beto anota 2, Beto anota 3, Ana sube, Beto deshace, Beto sube, Ana sube, Beto rehace, Ana anota 4 Beto",
  // Quien lo cita mientras dos tienen el mismo número no pasa a citar el de un tercero.
  "Ana anota 1 Ana, Beto anota 3 Carla, Carla anota 4 Ana, Carla sube 2 vacia, Beto sube, Beto anota 8 Carla",
  "Carla anota 4 Carla, Ana sube, Servidor respalda, Ana anota 11 Carla, Ana sube, Servidor vuelve, Ana queda lector, Servidor respalda, Beto anota 13 Carla, Beto sube, Carla sube, Beto deshace, Carla anota 16 Carla",
  // Lo que alguien borró en él antes de saber que se cerró no se repone borrado.
  "Carla escribe doc 29 a2 a5 a4, Ana sube, Carla sube, Carla cierra 81, Carla sube, Beto sube, Servidor respalda, Ana sube 0 Beto cierra 232, Beto sube, Ana escribe desc 116 p2, Ana sube 2 Ana borra a5, Servidor vuelve",
  // Tampoco si quien lo cerró ya lo había repuesto.
  "Carla escribe doc 29 a2 a5 a4, Ana sube, Carla sube, Carla cierra 81, Carla sube, Beto sube, Servidor respalda, Ana sube 0 Beto cierra 232, Beto sube, Ana escribe desc 116 p2, Ana sube 2 Ana borra a5, Servidor vuelve, Beto sube 4 antes",
  "Beto escribe cant 56 a3, Ana sube 2 Beto sube, Carla sube 1 Ana escribe desc 183 p2 p2 p3, Servidor respalda, Carla borra a3, Carla sube, Beto sube, Carla deshace, Beto cierra 77, Beto sube 3 Beto sube, Servidor vuelve, Carla sube",
  // Un mes cerrado no pierde lo que otro borró sin saberlo, aunque el servidor haya olvidado los dos.
  "Beto escribe cant 11 a3, Carla escribe und 15 p2, Carla borra p2 p2, Servidor respalda, Beto sube 3 despues, Carla sube, Beto sube 0 antes, Ana borra p2, Ana escribe cant 26 a3, Ana cierra 27, Ana sube 0 Beto sube, Servidor vuelve, Carla borra a3, Carla sube 3 antes",
])("%s", async guion => {
  expect(await jugar(SQL, guion.split(", "))).toEqual([]);
});

it("quien creó lo mismo que otro sabe que no está, si el otro deshace lo suyo", async () => {
  const guion = "Carla cotiza R2 31, Beto cotiza R2 39, Beto sube, Carla sube, Carla deshace, Carla sube";
  expect(await jugarPresupuesto(SQL, guion.split(", "))).toEqual([]);
});

it.each([
  // El avance de un parte anulado no sigue porque otro lo cambiara sin saberlo.
  "Ana produce 1, Ana envía, Beto sube, Ana anula, Beto cambia 2",
  "Ana produce 1, Ana envía, Servidor respalda, Ana anula, Ana cae, Ana lee, Servidor vuelve",
  // Lo que dos enviaron sin saberlo se paga una vez.
  "Ana produce 1, Beto sube, Servidor respalda, Ana envía, Servidor vuelve, Beto envía",
  // La misma revisión no es el mismo documento.
  "Servidor respalda, Carla adjunta 1, Servidor vuelve, Beto nombra 2, Carla nombra 3",
  // Lo que se perdió al juntar dos copias en el equipo de otro.
  "Servidor respalda, Ana nombra 1, Carla produce 2, Servidor vuelve, Beto nombra 3, Carla nombra 4",
  // Quien no lo cambió no lee que lo perdió.
  "Servidor respalda, Ana nombra 1, Servidor vuelve, Beto nombra 2",
  "Servidor respalda, Carla nombra 29, Ana planea 1, Servidor vuelve, Beto planea 2",
  // Ni dos veces quien ya lo había perdido.
  "Servidor respalda, Ana planea 2, Servidor vuelve, Carla agrega F2 16, Ana lee, Servidor vuelve, Carla planea 40",
  "Servidor respalda, Ana planea 2, Beto sube, Servidor vuelve, Carla agrega F2 16, Ana lee, Servidor vuelve, Carla planea 40, Beto saca 16",
  // Lo que ya se decidió al juntar dos copias no se pierde otra vez al juntar la tercera.
  "Servidor respalda, Ana planea 2, Beto agrega F2 24, Servidor vuelve, Carla agrega F2 16, Ana lee, Beto sube, Carla planea 40",
  // La misma foto sube otra vez, y no por eso es la misma gestión.
  "Servidor respalda, Ana adjunta 38, Beto queda lector, Beto sube, Servidor vuelve, Beto produce 48, Beto sube",
  // A quien ya no puede reponer la línea base que el servidor olvidó.
  "Servidor respalda, Beto fija 1, Servidor vuelve, Beto queda lector",
  // El parte que perdió el vínculo con su avance se envía otra vez y no se paga dos.
  "Ana produce 11, Beto sube, Servidor respalda, Beto envía, Servidor vuelve, Ana corrige 34",
  // El programa termina durante un pedido.
  "Ana corta 0 Ana cae, Ana nombra 5",
  // El plan que se cambió sobre lo de otro, y cuya respuesta se cortó, ya está cambiado al repetirlo.
  "Carla agrega F3 22, Carla corta 2 despues, Ana planea 40, Carla quita",
  // Quien deja la cantidad como estaba no pierde nada si otro anuló su parte.
  "Ana produce 1, Ana envía, Beto sube, Ana anula, Beto cambia 2, Beto cambia 1",
])("%s", async guion => {
  expect(await jugarGestion(SQL, guion.split(", "))).toEqual([]);
});

it.each([
  // Dos crean la misma fila, y el servidor vuelve a un respaldo.
  "Beto escribe 2 1, Servidor respalda, Carla escribe 2 4, Carla sube, Servidor vuelve",
  // La fecha que se cambió después no cambia el mes de lo perdido.
  "Ana escribe 2 4, Carla escribe 2 9, Carla mueve 2 2, Carla corta, Ana mueve 2 1, Carla deshace",
  // Lo que Ana borró y trajo de vuelta no se borra otra vez por otro que lo movió.
  "Carla escribe 2 7, Carla sube, Ana sube, Beto sube, Beto mueve 2 1, Servidor respalda, Ana borra 2, Ana sube, Carla sube, Ana deshace, Servidor vuelve",
  // Uno que vuelve en otro mes que el de su id no se mezcla con el que otro creó.
  "Beto escribe 2 4, Beto mueve 2 1, Beto borra 1, Beto sube, Ana escribe 2 27, Ana sube, Beto deshace, Beto sube, Ana escribe 2 53, Beto mueve 1 2",
  // El servidor olvidó un cierre, y otro aprueba en su mes, saca de él lo aprobado o lo cierra otra vez.
  "Servidor respalda, Ana cierra, Ana sube, Servidor vuelve, Carla mide 1 14, Carla aprueba 1, Carla sube",
  "Ana escribe 1 5, Ana aprueba 1, Ana sube, Beto sube, Servidor respalda, Ana cierra, Ana sube, Servidor vuelve, Beto mueve 1 2, Beto sube",
  "Servidor respalda, Carla cierra, Carla sube, Servidor vuelve, Ana cierra",
  // El cierre que no había subido no quita de su mes lo que otro escribió antes: se cierra otra vez, con eso.
  "Servidor respalda, Carla cierra, Carla sube, Servidor vuelve, Carla cierra, Beto escribe 2 980067, Beto escribe 3 700723, Beto sube, Carla sube, Servidor vuelve",
  "Carla cierra, Ana mide 2 553003, Servidor respalda, Carla sube, Beto mide 2 225609, Servidor vuelve, Carla cierra, Carla cierra, Beto mueve 2 3, Ana sube 5 Carla recupera, Carla reabre, Carla sube",
  // Ni lee que lo borró quien cerró su mes, si el servidor vuelve otra vez a antes y sigue en otro.
  "Carla cierra, Ana escribe 3 131686, Ana mueve 3 1, Servidor respalda, Carla sube, Servidor vuelve, Ana sube, Carla sube, Servidor vuelve, Ana deshace",
  // También si quien lo cerró escribió después lo mismo que ya tenía.
  "Beto escribe 2 300462, Beto mueve 2 1, Servidor respalda, Beto sube, Carla sube, Carla cierra, Beto mueve 1 2, Carla sube, Carla mueve 1 1, Beto aprueba 2, Beto mueve 2 1, Servidor vuelve",
  // Tampoco entra en él lo que quien lo cerró había borrado.
  "Beto escribe 2 10, Servidor respalda, Beto sube, Carla sube, Carla cierra, Carla sube, Carla borra 2, Beto aprueba 2, Beto mueve 2 1, Servidor vuelve",
  // Ni lo que borró y deshizo antes de subir.
  "Beto escribe 2 10, Beto aprueba 2, Servidor respalda, Beto sube, Carla sube, Carla cierra, Carla sube, Carla borra 2, Beto mueve 2 1, Servidor vuelve, Carla deshace",
  // Ni el de otro que aquí también se creó.
  "Beto escribe 2 10, Servidor respalda, Carla cierra, Carla sube, Carla escribe 2 914188, Beto aprueba 2, Beto mueve 2 1, Servidor vuelve",
  // Aunque aquí se pasara después a otro mes: allí queda lo que se escribió aquí.
  "Beto escribe 2 10, Servidor respalda, Carla cierra, Carla sube, Carla escribe 2 914188, Carla mueve 2 3, Beto mueve 2 1, Servidor vuelve",
  // El mes que otro cerró sobre uno que no vale se reabre: lo que pagaba vuelve a su mes, y se paga una vez.
  "Ana escribe 1 10, Ana sube, Beto sube, Servidor respalda, Ana aprueba 1, Ana cierra, Ana sube, Servidor vuelve, Beto sube, Beto mueve 1 2, Beto aprueba 2, Beto cierra, Beto cierra, Beto sube",
  "Beto escribe 2 10, Beto aprueba 2, Beto sube, Ana sube, Servidor respalda, Beto cierra, Beto sube, Servidor vuelve, Ana mueve 2 1, Ana cierra, Ana cierra, Ana sube",
  // Un avance de un mes cerrado sigue con el número con que se presentó, aunque otro lo usara después.
  "Ana escribe 1 10, Ana sube, Beto sube, Servidor respalda, Ana aprueba 1, Ana cierra, Ana sube, Servidor vuelve, Beto mueve 1 2, Carla escribe 2 874294, Beto sube",
  // Dejar un mes como se presentó no lleva nada al que otro cerró.
  "Carla mide 1 73, Servidor respalda, Carla sube, Ana sube, Beto sube, Ana cierra, Beto mueve 1 2, Ana cierra, Beto cierra, Beto aprueba 2, Beto sube, Servidor vuelve",
  "Beto mide 1 8380, Servidor respalda, Beto sube, Ana sube, Ana aprueba 1, Ana cierra, Beto mueve 1 2, Ana cierra, Beto cierra, Beto sube, Servidor vuelve",
  "Beto mide 1 172359, Servidor respalda, Beto sube, Beto mueve 1 2, Ana sube, Ana aprueba 1, Ana cierra, Ana cierra, Beto cierra, Beto sube, Servidor vuelve",
  "Beto escribe 1 129711, Servidor respalda, Carla escribe 1 638529, Carla cierra, Beto mueve 1 2, Carla sube, Beto agrega 2 770334, Beto sube, Servidor vuelve, Carla sube, Carla cierra, Carla corta",
  "Beto mide 2 685591, Beto mueve 2 1, Servidor respalda, Beto sube, Carla sube, Carla cierra, Beto deshace, Carla sube, Beto corrige 2 403696, Servidor vuelve",
  // Lo que salió de un mes antes de que otro lo cerrara sube con lo que se corrigió en su planilla.
  "Beto mide 2 131, Beto mueve 2 1, Servidor respalda, Beto sube, Ana sube, Ana cierra, Beto deshace, Beto corrige 2 943, Beto sube, Servidor vuelve",
  // El primero de dos cierres no vale, y tampoco el segundo.
  "Beto cierra, Ana escribe 2 4, Ana sube, Beto escribe 2 13, Beto cierra, Beto sube, Carla sube, Carla cierra",
  // El mes al que pasó se cerró entre tanto.
  "Beto escribe 2 14, Servidor respalda, Ana cierra, Beto mueve 2 1, Beto sube, Ana escribe 2 32, Servidor vuelve",
  "Carla escribe 2 20, Carla sube, Ana sube, Carla mueve 2 1, Carla cierra, Carla sube, Ana borra 2, Ana escribe 2 51",
  // El mes que se presentó sigue así, aunque otro lo reabra sin saberlo o el servidor olvide su cierre.
  "Ana escribe 1 5, Ana aprueba 1, Ana cierra, Ana sube, Beto sube, Ana presenta 1, Beto reabre, Beto escribe 1 7, Beto cierra",
  "Servidor respalda, Ana cierra, Ana sube, Servidor vuelve, Beto sube, Beto escribe 1 7, Beto aprueba 1, Beto cierra, Beto sube, Beto presenta 1, Beto sube",
  "Servidor respalda, Ana cierra, Ana sube, Servidor vuelve, Carla sube, Carla escribe 1 7, Carla aprueba 1, Carla cierra, Carla sube, Ana presenta 1, Servidor vuelve",
  "Servidor respalda, Beto cierra, Beto cierra, Beto corta, Ana sube, Ana presenta 2, Servidor vuelve",
  "Servidor respalda, Ana cierra, Ana cierra, Ana presenta 2, Beto cierra, Beto sube, Servidor vuelve",
  "Servidor respalda, Ana cierra, Ana sube, Beto sube, Beto presenta 1, Ana reabre, Ana escribe 1 7, Ana aprueba 1, Ana cierra, Servidor vuelve",
  "Servidor respalda, Ana cierra, Ana sube, Beto sube, Beto presenta 1, Ana reabre, Ana escribe 1 7, Ana aprueba 1, Ana cierra, Beto sube, Servidor vuelve",
  "Ana cierra, Ana sube, Carla sube, Servidor respalda, Carla reabre, Carla sube, Servidor vuelve, Ana presenta 1",
  // Con él, los anteriores.
  "Ana cierra, Ana sube, Carla sube, Ana reabre, Ana cierra, Ana cierra, Ana presenta 2, Carla presenta 1",
  // También si otro sube que lo reabrió mientras sube que se presentó.
  "Ana escribe 1 5, Ana aprueba 1, Ana cierra, Ana sube, Beto sube, Beto reabre, Beto escribe 1 7, Beto cierra, Ana presenta 1, Ana sube 2 Beto sube",
  // Lo que se presentó con un cierre que no se aceptó no vuelve a un mes abierto.
  "Beto cierra, Beto presenta 1, Ana escribe 1 748888, Ana sube, Beto sube, Beto recupera",
  "Beto cierra, Beto cierra, Beto presenta 2, Ana mide 3 770748, Ana sube, Beto sube, Beto recupera",
  // Ni a otro cierre.
  "Beto cierra, Beto presenta 1, Ana escribe 1 7, Ana aprueba 1, Ana sube, Beto sube, Beto cierra, Beto recupera",
  // Quien perdió una respuesta, borró y deshizo también lo sabe.
  "Carla escribe 1 33, Carla mueve 1 2, Carla corta, Beto escribe 1 57, Carla escribe 2 67, Beto corta, Beto borra 1, Beto sube, Beto deshace",
  // Quien trae de vuelta lo que otro escribió sabe si no quedó.
  "Ana escribe 2 877131, Ana sube, Beto sube, Beto borra 2, Beto sube, Carla escribe 2 54506, Beto deshace",
  "Beto escribe 3 687425, Beto sube, Carla sube, Carla borra 3, Carla corta, Beto sube, Carla deshace, Ana mide 3 124207, Carla sube",
  // Aunque lo reemplace quien lo escribió, que no supo que volvía.
  "Ana escribe 1 343590, Ana sube, Beto sube, Beto borra 1, Beto sube, Ana sube, Beto deshace, Carla escribe 1 599547, Carla sube, Ana sube, Ana escribe 1 402889",
  "Ana escribe 1 343590, Ana sube, Beto sube, Beto borra 1, Beto sube, Ana sube, Carla escribe 1 599547, Carla sube, Beto deshace, Ana sube, Ana escribe 1 402889",
  // Lo medido que se recupera no cambia la cantidad que otro escribió entre tanto.
  "Carla mide 2 6, Ana escribe 2 8, Carla sube, Ana sube, Ana escribe 2 20, Carla sube, Ana mueve 2 3, Carla recupera",
  // La planilla suma la cantidad que queda, también si la medían tres, se borró entre tanto o el servidor la olvidó.
  "Beto mide 1 1, Carla mide 1 4, Ana mide 1 7, Carla sube, Beto sube, Beto recupera",
  "Beto mide 2 4, Carla escribe 2 7, Carla cierra, Carla borra 2, Beto sube, Carla sube, Carla escribe 2 23",
  "Servidor respalda, Carla mide 3 6, Carla sube, Servidor vuelve, Beto mide 3 21",
  // También si se recuperó lo medido y otro deshizo lo suyo, o escribió una cantidad que el servidor había olvidado.
  "Beto mide 2 2, Ana mide 2 5, Ana sube, Beto sube, Ana escribe 1 18, Ana aprueba 2, Ana deshace, Beto recupera, Beto corta, Ana deshace, Ana sube, Beto sube, Ana deshace",
  "Beto mide 1 4, Beto sube, Ana escribe 1 10, Beto mueve 1 3, Ana sube, Beto sube, Carla sube, Carla escribe 3 32, Servidor respalda, Beto recupera, Beto sube, Servidor vuelve, Carla sube",
  // La planilla vuelve con su cantidad, si otro la había quitado, y solo con las filas que veía quien la midió.
  "Carla mide 2 8, Carla agrega 2 24, Ana escribe 2 25, Carla sube, Carla corrige 2 35",
  "Carla mide 1 198, Ana mide 1 226, Carla sube, Beto corta, Beto agrega 1 862, Carla agrega 1 522",
  "Ana mide 1 943, Ana corta, Ana deshace, Carla sube, Ana deshace, Carla corrige 1 845, Ana mide 1 381",
  "Ana mide 2 660, Ana quita 2, Ana deshace, Ana mueve 2 3, Ana sube, Carla mide 2 290, Beto sube, Carla sube, Beto sube, Carla agrega 3 163",
  "Ana mide 2 981, Carla mide 2 365, Ana sube, Beto sube, Ana agrega 2 305, Beto mueve 2 1, Beto agrega 1 938, Carla sube, Beto sube",
  // También en el equipo de un tercero, si quien la midió no recibió respuesta.
  "Ana mide 2 892, Beto escribe 2 637, Beto sube, Ana corta, Carla sube, Beto escribe 2 359, Carla quita 2",
  // La suma de las planillas no trae de vuelta, sin ellas, el avance que otro borró.
  "Beto escribe 1 89, Ana mide 1 54, Beto sube, Beto borra 1, Ana corrige 1 40, Ana sube, Beto sube, Ana corrige 1 64, Beto agrega 1 987, Beto sube, Beto recupera",
  // Lo medido en un avance que no se aceptó no es del que se escribe en su lugar, aunque la conexión se corte.
  "Ana cierra, Ana sube, Beto mide 1 58, Beto sube 2 antes, Beto escribe 1 18, Beto mueve 1 3",
  // La cantidad que se escribe antes de recibir toda la planilla la reemplaza.
  "Ana escribe 2 10, Ana sube, Beto sube, Ana agrega 2 21, Ana sube, Beto aprueba 2, Beto sube 2 antes, Beto escribe 2 75",
  // Lo sabe quien escribió la cantidad que la planilla reemplaza.
  "Ana mide 1 2, Ana sube, Carla sube, Ana deshace, Carla corrige 1 22, Ana escribe 1 24",
  "Ana mide 1 80, Ana sube, Beto sube, Ana agrega 1 22, Beto retira 1, Ana corrige 1 8 1, Ana retira 1",
  // El que se borró en otro mes y se escribe de nuevo en el suyo no se paga con el que otro escribió allí sin saberlo.
  "Ana escribe 2 45650, Ana mueve 2 3, Ana sube, Carla sube, Ana borra 3, Carla escribe 2 404610, Ana mide 2 995313",
  "Ana escribe 2 45650, Ana mueve 2 3, Ana sube, Carla sube, Ana borra 3, Carla escribe 2 404610, Carla sube, Ana corta, Ana mide 2 995313",
  "Ana escribe 2 45650, Ana mueve 2 3, Ana sube, Carla sube, Ana borra 3, Carla escribe 2 404610, Carla sube, Ana mide 2 995313, Ana corta",
  // Aunque el otro lo hubiera borrado también.
  "Ana escribe 2 45650, Ana mueve 2 3, Ana sube, Carla sube, Ana borra 3, Carla escribe 2 404610, Carla retira 3, Carla sube, Ana mide 2 995313",
  "Ana escribe 2 45650, Ana mueve 2 3, Ana sube, Carla sube, Ana borra 3, Ana mide 2 995313, Carla escribe 2 404610, Carla retira 3, Ana aprueba 2, Carla sube",
  // Dos miden la partida del mismo mes, y una creía que el avance del otro era de otro mes.
  "Beto mide 1 6, Beto mueve 1 2, Carla escribe 1 13, Carla mueve 1 2, Carla escribe 1 27, Beto deshace",
  "Ana mide 2 542, Beto escribe 2 568, Beto mueve 2 1, Beto corta, Carla sube, Carla mide 2 612, Ana mueve 2 3",
  "Beto escribe 3 135, Beto mueve 3 2, Ana mide 3 965, Ana sube, Ana mueve 3 1, Beto mide 3 728, Beto sube",
  "Ana mide 2 824, Ana corta, Beto mide 2 138, Carla sube, Beto mueve 2 3, Carla agrega 2 274, Carla mueve 2 3, Beto escribe 2 244",
  "Ana escribe 2 146, Ana mueve 2 1, Ana mueve 1 3, Beto escribe 3 383, Ana borra 3, Ana mide 3 676",
  // También si uno contaba con el suyo, y en él quedó la cantidad del otro.
  "Beto escribe 3 135, Beto mueve 3 2, Ana mide 3 965, Ana mueve 3 2, Ana sube, Beto mide 3 728, Ana deshace, Beto sube",
  // O lo devolvió a su mes quien veía los dos, pero no la cantidad que otro le puso.
  "Carla escribe 3 409223, Carla mueve 3 1, Ana escribe 3 409974, Carla escribe 3 686178, Carla mueve 1 3",
  "Beto mide 1 280142, Ana mide 1 554887, Beto aprueba 1, Ana aprueba 1, Ana mueve 1 3, Ana corta, Carla sube, Ana deshace, Ana deshace, Beto corrige 1 928533, Carla mide 1 696691",
  // Ni, al pasarlo al mes donde él escribió, la que otro ya había puesto allí en su lugar.
  "Beto escribe 1 619541, Beto mueve 1 3, Beto sube, Ana sube 4 antes, Carla sube, Ana retira 3, Carla mide 1 373790, Ana escribe 1 409222, Carla mueve 3 1",
  // Si lo sabía, están los dos, también cuando no llegó la respuesta.
  "Beto escribe 1 824, Beto mueve 1 2, Beto corta, Ana sube, Ana mide 1 927, Ana aprueba 2",
  "Carla escribe 2 850, Carla mueve 2 3, Carla sube, Carla escribe 2 313, Ana corta, Ana agrega 3 581, Beto sube, Beto escribe 2 157",
  // Aunque uno haya visto también el que alguien agregó aparte y deshizo.
  "Carla escribe 2 669898, Carla corta, Beto corta, Beto mide 2 158467, Beto sube, Beto deshace, Ana escribe 2 45650, Beto deshace, Ana mueve 2 3, Ana corta, Beto corta, Carla sube, Carla escribe 2 404610, Ana mide 2 995313",
  // Lo corregido sin saber que el avance pasó a otro mes no se va con él, aunque el servidor lo haya olvidado.
  "Servidor respalda, Beto mide 1 157725, Beto sube, Ana sube, Ana corrige 1 383775, Beto mueve 1 2, Beto sube, Carla sube, Servidor vuelve, Carla quita 2",
  "Servidor respalda, Ana mide 1 80613, Ana sube, Beto sube, Ana corrige 1 383775, Beto mueve 1 2, Beto sube, Carla sube, Servidor vuelve, Carla quita 2",
  // Ni queda sin filas la suma de lo corregido, que no veía quien quitó la planilla.
  "Servidor respalda, Ana mide 1 80613, Ana sube, Beto sube, Ana corrige 1 383775, Beto mueve 1 2, Beto sube, Carla sube, Servidor vuelve, Carla quita 2, Ana agrega 1 26225",
  "Ana mide 2 840917, Ana sube, Ana corrige 2 928875, Beto sube, Ana corta, Ana quita 2, Beto mueve 2 3, Beto sube",
  "Ana mide 1 212, Ana corta, Beto sube, Ana mueve 1 2, Beto corrige 1 770, Ana sube, Ana quita 2, Beto sube",
  "Ana escribe 1 943, Ana agrega 1 642, Ana mueve 1 2, Ana sube, Ana mueve 2 1, Carla sube, Carla corrige 2 756, Carla corta, Carla quita 2",
  "Ana escribe 1 786, Ana agrega 1 300, Ana mueve 1 2, Ana sube, Ana mueve 2 1, Beto sube, Ana sube, Beto corrige 2 175, Beto corta, Beto quita 2",
  // Quien no tenía la planilla no la suma antes de que la complete quien la tenía.
  "Ana escribe 1 786, Ana agrega 1 300, Ana mueve 1 2, Ana sube, Ana mueve 2 1, Beto sube, Ana sube, Beto corrige 2 175, Beto corta, Beto quita 2, Carla corta",
  // Que una aprobación no valga no es escribir en el avance: quien lo borró después, lo borra.
  "Beto escribe 1 89, Ana mide 1 54, Beto sube, Beto borra 1, Ana corrige 1 40, Ana sube, Beto sube, Ana corrige 1 64, Beto agrega 1 987, Ana aprueba 1, Beto sube, Beto recupera",
  // El avance medido que se borró, y vuelve porque otro lo cambiaba sin saberlo, vuelve con su planilla.
  "Ana mide 1 54, Ana agrega 1 6, Ana sube, Beto sube, Beto retira 1, Ana aprueba 1",
  // Entera, suba antes quien lo borró o quien lo corregía.
  "Ana mide 1 20, Ana agrega 1 30, Ana sube, Beto sube, Ana retira 1, Beto corrige 1 50, Ana sube, Beto sube",
  "Ana mide 1 20, Ana agrega 1 30, Ana sube, Beto sube, Ana retira 1, Beto corrige 1 50, Beto sube, Ana sube, Beto sube",
  // También si antes la había corregido, o si lo borró, lo repuso y lo borró otra vez.
  "Ana mide 1 54, Ana agrega 1 6, Ana sube, Beto sube, Beto corrige 1 70, Beto retira 1, Ana aprueba 1",
  "Ana mide 1 833995, Ana mueve 1 1, Ana sube, Beto sube 5 despues, Beto agrega 1 442715, Beto retira 1, Ana deshace, Beto sube, Beto deshace, Beto retira 1",
  "Beto escribe 1 89, Beto sube, Ana mide 1 54, Beto borra 1, Ana corrige 1 40, Ana sube, Beto sube, Ana corrige 1 64, Beto agrega 1 987, Beto sube, Beto recupera, Ana mueve 1 1",
  // También si quien lo borró lo escribió de nuevo en su mes o ya no puede escribir, o si otro recuperó entre tanto lo suyo.
  "Carla mide 2 694063, Carla agrega 2 372683, Carla sube, Ana sube, Ana mueve 2 3, Carla retira 2, Carla mide 2 258413",
  "Beto mide 3 388497, Beto corta, Beto agrega 3 398996, Carla sube, Beto retira 3, Carla mueve 3 3, Beto sube, Beto queda lector",
  "Beto mide 3 388497, Beto corta, Beto agrega 3 398996, Carla sube, Beto retira 3, Carla mueve 3 3, Beto sube, Carla sube, Beto queda lector",
  // Y si otro le había quitado esa planilla por la cantidad que él escribió.
  "Beto mide 3 388497, Beto corta, Carla escribe 3 414219, Beto agrega 3 398996, Carla sube, Beto retira 3, Carla mueve 3 3, Beto sube, Beto queda lector",
  "Carla mide 2 345704, Ana mide 2 933365, Ana sube 1 Carla sube, Ana deshace, Carla sube 5 Carla mide 2 225255, Carla recupera, Carla sube",
  // No, si ya tiene otra, o la cantidad se escribió sin ella.
  "Carla mide 2 709290, Ana mide 2 453845, Carla sube 2 despues, Beto sube, Carla quita 2, Carla sube 3 Ana retira 2, Beto retira 2, Carla escribe 2 218544",
  "Ana mide 2 382706, Ana sube, Ana retira 2, Ana mide 2 480232, Beto corta, Beto retira 2, Ana mueve 2 3",
  "Ana mide 2 561343, Ana sube, Ana deshace, Beto sube 0 Carla aprueba 1, Beto retira 2, Ana mueve 2 1",
  // Vuelve sin la fila que otro había quitado, y también si quien lo borró lo escribe de nuevo mientras otro lo pasa de mes.
  "Beto mide 2 222194, Beto agrega 2 833999, Beto agrega 2 483964, Beto sube, Ana sube, Beto deshace, Ana retira 2, Beto mueve 2 2, Beto sube 2 despues",
  "Ana mide 2 11, Ana agrega 2 13, Ana sube, Beto sube, Ana retira 2, Ana escribe 2 20, Beto mueve 2 3, Ana sube, Beto sube",
  "Carla mide 2 694063, Carla sube, Ana sube, Ana mueve 2 3, Carla retira 2, Carla mide 2 258413, Carla sube 4 Beto corta",
  // Al pasar a otro mes, la planilla va entera, aunque dos le quitaran una fila cada uno creyéndola del suyo.
  "Ana escribe 3 931969, Ana agrega 3 674805, Ana agrega 3 295977, Ana sube, Carla sube 3 despues, Carla quita 3, Beto sube 4 antes, Beto mueve 3 2, Ana deshace",
  // La planilla que alguien quitó, y deja la cantidad escrita, no vuelve.
  "Ana mide 2 5, Ana agrega 2 7, Ana sube, Beto sube, Ana quita 2, Ana quita 2, Beto aprueba 2, Ana sube, Beto sube",
  // Tampoco la que uno quitó después de que otro la borrara con su avance.
  "Ana mide 2 11, Ana sube, Beto sube, Ana retira 2, Beto quita 2, Beto mueve 2 3",
  // Ni la fila que alguien había quitado, aunque ella sola sume la cantidad que otro movió, corrigió o recuperó.
  "Ana escribe 1 289532, Ana pega 1 147143 142389, Ana sube, Beto sube, Carla sube, Beto quita 1 2, Beto mueve 1 2, Carla quita 1 1",
  "Ana escribe 1 1023704, Ana pega 1 422951 600753, Ana sube, Beto sube, Ana deshace, Ana mueve 1 2, Beto corrige 1 989370 2",
  "Ana mide 1 26, Ana sube, Ana quita 1 1, Beto sube, Beto retira 1, Beto escribe 1 54",
  "Beto escribe 2 816192, Ana escribe 2 471387, Ana agrega 2 155157, Beto sube, Ana sube, Ana deshace, Beto borra 2, Beto sube",
  // Ni queda aprobada otra cantidad, si lo que se midió y se aprobó se borró antes de subir.
  "Ana escribe 1 452, Ana sube, Beto sube, Ana agrega 1 398, Ana aprueba 1, Ana retira 1, Beto mueve 1 1",
  // El avance que se borró y se deshizo antes de subir no se borró: sigue con todas sus filas, y su aprobación se lee.
  "Ana mide 1 2, Ana agrega 1 4, Ana agrega 1 8, Ana sube, Beto sube, Ana retira 1, Ana deshace, Ana corrige 1 5537 1, Beto retira 1, Beto deshace, Beto agrega 1 132513, Beto mueve 1 2, Ana quita 1 2, Beto deshace",
  "Ana mide 1 2, Ana sube, Beto sube, Ana aprueba 1, Beto mueve 1 2, Carla sube, Carla retira 1, Ana retira 1, Ana deshace",
  // Vuelve, si entre dos se la quitaron toda a un avance que un tercero pasó a otro mes con su cantidad.
  "Ana mide 1 134, Ana agrega 1 151, Ana sube, Beto sube, Ana mueve 1 2, Beto quita 1, Beto quita 1, Ana sube, Beto sube",
  "Ana escribe 3 931969, Ana agrega 3 674805, Ana agrega 3 295977, Ana sube, Carla sube 3 despues, Carla quita 3, Beto sube 4 antes, Beto mueve 3 2, Ana deshace, Beto sube, Ana deshace",
  // No, si quien la quitó escribió después la cantidad.
  "Carla mide 2 709290, Ana mide 2 453845, Carla sube 2 despues, Beto sube, Carla quita 2, Beto retira 2, Carla escribe 2 218544",
  "Ana mide 2 382706, Ana sube, Ana retira 2, Ana escribe 2 229091, Beto corta, Beto retira 2, Ana mueve 2 3",
  "Carla mide 3 207303, Carla sube, Ana sube, Carla deshace, Carla sube, Beto sube, Carla retira 3, Beto escribe 3 1469, Carla sube 4 despues, Ana quita 3",
  // Ni la que se deshizo: quien vio la cantidad de antes de medirla sabe que no está.
  "Ana mide 1 644147, Ana sube, Ana deshace, Ana sube, Carla sube, Ana deshace, Carla escribe 1 115240",
  // Ni la fila que alguien quitó a un avance que ya había visto en su nuevo mes.
  "Carla escribe 2 62, Carla mueve 2 1, Carla agrega 1 80, Carla sube, Carla agrega 1 92, Ana sube, Ana quita 1",
  // La que dos quitaron al arreglar lo de un tercero vuelve con la cantidad que la suma.
  "Beto escribe 3 818026, Beto sube 1 despues, Carla sube, Carla agrega 3 946311, Carla corta, Beto sube 5 Carla corrige 3 200734, Ana escribe 3 384972, Ana agrega 3 117086, Ana sube, Carla sube, Beto agrega 3 18810, Carla recupera, Beto sube 4 antes",
  // El que se agregó a lo que el mes ya tenía, y se borró, no es el que se escribe después.
  "Ana mide 2 596939, Beto mide 2 264022, Beto mide 2 414956, Beto retira 2, Beto corta, Beto retira 2, Beto sube, Beto mide 2 847087",
  // La de un avance que no se aceptó no vuelve con Rehacer, y no se paga con el que se escribe en su lugar.
  "Beto cierra, Carla mide 1 184067, Beto sube 5 antes, Carla sube, Carla deshace, Carla rehace, Carla sube, Ana sube 5 vacia, Ana reabre, Ana mide 1 569777",
  // Quien pasó a ser supervisor no arregla lo que ya no puede escribir.
  "Ana escribe 1 441, Carla escribe 3 976, Carla sube, Carla queda supervisor",
  // No queda aprobada una cantidad que nadie aprobó, aunque los dos crearan el avance o la sumen sus planillas.
  "Ana escribe 2 400, Carla escribe 2 673, Carla aprueba 2, Ana escribe 2 642",
  "Beto mide 1 989, Beto corta, Beto mueve 1 3, Ana sube, Ana corrige 1 367, Beto aprueba 3",
  // Tampoco si quien la había aprobado se desdijo antes de cambiarla.
  "Ana escribe 1 469230, Carla mide 1 525828, Carla aprueba 1, Carla sube, Carla deshace, Ana aprueba 1, Carla agrega 1 68048",
  // La fila medida que otros quitan, reponen y quitan otra vez la lee quien la midió.
  "Ana mide 2 981, Carla mide 2 365, Ana sube, Beto sube, Beto mueve 2 1, Carla sube, Carla retira 2, Beto sube",
  // Quien la recupera no se lleva lo que otro midió a la vez y se borró con ella.
  "Beto mide 3 124, Ana mide 3 536, Beto sube, Beto retira 3, Beto sube, Ana sube, Ana recupera",
  // Que un avance se borrara y volviera no es haber visto la cantidad que reemplaza su planilla.
  "Ana mide 3 783, Beto escribe 3 718, Ana agrega 3 215, Beto deshace, Ana sube, Carla sube 0 Beto escribe 3 232, Carla corrige 3 849, Beto corta",
  // Rehacer no aprueba otra cantidad, ni trae la planilla, si no fue eso lo que se deshizo.
  "Beto escribe 3 452, Beto aprueba 3, Ana escribe 3 643",
  "Beto mide 1 168, Ana escribe 1 469",
  // Deshacer un avance no quita lo que otra persona midió en él.
  "Ana escribe 2 10, Ana agrega 2 21, Ana sube, Ana mueve 2 1, Beto sube, Beto corrige 2 175, Beto quita 2",
  // Deshacer un borrado no lleva su planilla al avance que después se escribió en su lugar.
  "Beto mide 1 245, Beto retira 1, Beto escribe 1 823, Ana escribe 1 365, Beto escribe 1 847, Beto sube",
  // La aprobación de otra cantidad se pierde, aunque el servidor ya no recuerde haberlo dicho.
  "Ana mide 2 2, Ana sube, Servidor respalda, Carla sube, Beto mide 2 38, Carla aprueba 2, Beto corta, Carla corta, Ana sube, Servidor vuelve",
  // El avance que otro retiró vuelve solo con lo que medía entonces, sin lo que ya se había reemplazado.
  "Ana mide 2 981, Carla mide 2 365, Ana sube, Carla sube, Carla retira 2",
  // Tampoco vuelve con lo que se fue la primera vez que se borró.
  "Carla mide 2 142, Carla sube, Ana mide 2 446, Carla retira 2, Carla mide 2 68, Carla sube, Ana sube, Carla retira 2",
  // Ni con lo que otros dos midieron a la vez, si la cantidad era de uno.
  "Ana mide 2 556, Beto mide 2 189, Carla mide 2 382, Ana mueve 2 2, Carla sube, Carla retira 2, Ana sube",
  // Ni con la de quien lo midió después, si se recupera otra cantidad.
  "Beto mide 2 935, Ana mide 2 878, Ana sube, Beto sube, Carla mide 2 422, Carla mueve 2 1, Carla sube, Ana sube, Ana retira 1",
  // La cantidad que perdió se sigue leyendo aunque después se borre la que quedó.
  "Carla escribe 2 480, Beto escribe 2 914, Carla sube, Beto borra 2, Ana escribe 2 542, Carla retira 2, Beto deshace",
  // Lo último que alguien escribió en lo que otro borró se lee aunque antes subiera otra cantidad.
  "Ana escribe 1 93, Beto escribe 1 42, Ana sube, Beto escribe 1 17, Beto sube, Beto escribe 1 18, Ana retira 1",
  // Quien midió lo que el programa quitó, y volvió, no lee que lo había borrado: al recuperar ese borrado se perdía.
  "Ana mide 3 135, Beto mide 3 497, Ana sube, Ana corrige 3 280, Beto sube, Beto corrige 3 398",
  // Tampoco si además la borró quien la había medido.
  "Carla mide 1 31, Beto mide 1 97, Beto sube, Ana sube, Carla corta, Carla retira 1, Carla sube, Beto retira 1, Beto sube, Carla sube, Ana corrige 1 110",
  // A quien ya no puede escribir le dicen la cantidad que escribió, y no la que recibió después ni que la mide su planilla.
  "Beto escribe 3 379707, Beto sube, Servidor respalda, Beto agrega 3 276225, Beto sube, Ana sube, Beto deshace, Servidor vuelve, Beto queda lector, Beto sube, Ana agrega 3 790756",
  "Beto escribe 2 273016, Ana sube 1 Carla escribe 2 642652, Beto deshace, Beto queda lector, Carla sube, Ana sube, Beto rehace, Ana agrega 2 791853, Beto corta",
  // Quien quitó una fila, supo que seguía y la corrigió, cuenta con ella.
  "Ana escribe 1 3, Ana pega 1 1 2, Ana aprueba 1, Ana sube, Beto sube, Ana corrige 1 104 2, Beto quita 1 1, Ana corrige 1 111 1, Ana sube, Ana agrega 1 117, Beto sube, Beto corrige 1 127 1",
  // Quien pasa un avance a otro mes antes de que su planilla quede arreglada no la da por buena.
  "Ana escribe 1 3, Ana pega 1 1 2, Ana aprueba 1, Ana sube, Beto sube, Ana mueve 1 2, Ana quita 2 2, Ana corrige 2 109 1, Beto corrige 1 120 2, Ana sube, Ana corrige 2 126 1, Beto sube, Beto mueve 2 1",
  // La suma de lo de dos no trae de vuelta la fila que uno de ellos había quitado.
  "Ana escribe 1 3, Ana pega 1 1 2, Ana aprueba 1, Ana sube, Beto sube, Beto mueve 1 2, Ana corrige 1 121 1, Ana corrige 1 126 2, Ana sube, Beto quita 2 1, Ana agrega 1 129, Beto sube, Ana quita 1 2, Beto agrega 2 132",
  // El avance que vuelve porque otro lo pasaba a otro mes vuelve con las filas que nadie más quitó.
  "Ana escribe 1 21, Ana pega 1 1 20, Ana sube, Beto sube, Carla sube, Ana retira 1, Beto quita 1 1, Carla mueve 1 2",
  // Lo medido sin saber que pasó a otro mes no entra en él, aunque su autor quitara además otra fila.
  "Ana mide 1 1, Ana agrega 1 20, Ana agrega 1 300, Ana sube, Carla sube, Ana agrega 1 4000, Carla quita 1 3, Beto sube, Ana quita 1 1, Beto mueve 1 2",
  // La fila que alguien trajo de vuelta sigue con su avance, si además se borra con él.
  "Ana escribe 1 3, Ana pega 1 1 2, Ana aprueba 1, Ana sube, Beto sube, Beto quita 1 1, Ana quita 1 2, Beto corrige 1 111 1, Ana corrige 1 115 1, Beto sube, Ana sube, Beto sube, Beto retira 1, Ana mueve 1 2",
  // Lo medido en un mes no entra en el otro a que alguien pasó su avance, aunque se siga midiendo mientras se sincroniza.
  "Carla escribe 1 54, Ana escribe 1 19, Ana mueve 1 2, Carla agrega 1 65, Ana sube, Carla sube 2 Carla agrega 2 66",
  // Quien trajo de vuelta lo de otro, y lo pierde, lee también lo suyo.
  "Beto escribe 3 851828, Ana escribe 3 426445, Ana sube 0 Beto deshace, Beto rehace, Ana escribe 3 554529, Beto corta",
  // Lo aprobado no se queda sin la planilla que lo sumaba, aunque entre varios la vacíen.
  "Ana mide 1 1, Ana agrega 1 20, Ana aprueba 1, Ana sube, Beto sube, Carla sube, Ana quita 1 2, Beto corrige 1 300 2, Carla quita 1 1",
  "Ana mide 1 1, Ana agrega 1 20, Ana aprueba 1, Ana sube, Carla sube, Beto sube, Beto retira 1, Carla agrega 1 300, Ana quita 1 1",
  // Ni vuelve con la suma de una fila que se midió y se borró con él antes de subir.
  "Ana escribe 1 452, Ana aprueba 1, Ana sube, Beto sube, Ana agrega 1 398, Ana retira 1, Beto mueve 1 1",
  // Ni se queda sin ella si otro la quitaba mientras alguien la aprobaba.
  "Beto escribe 1 4, Beto agrega 1 20, Beto sube, Ana sube, Beto deshace, Beto borra 1, Ana aprueba 1",
  // La fila que alguien quitó, y vuelve porque otro la corregía, no entra en la cantidad que él escribió sin ella.
  "Ana mide 1 1, Ana agrega 1 20, Ana sube, Ana retira 1, Beto sube, Beto corrige 1 300 2, Ana escribe 1 4000",
  // Ni se pierden las demás si además otro quitó alguna.
  "Ana mide 1 1, Ana agrega 1 20, Ana agrega 1 300, Ana sube, Beto sube, Ana quita 1 2, Beto retira 1, Ana corrige 1 4000 2",
  // Lo que otro presentó lleva lo acumulado en sus meses anteriores: siguen esos, aunque aquí se hubieran cerrado antes de que
  // el servidor lo olvidara.
  "Beto escribe 2 10, Beto aprueba 2, Beto sube, Ana sube, Servidor respalda, Beto cierra, Beto sube, Servidor vuelve, Ana mueve 2 1, Ana cierra, Ana cierra, Ana presenta 2",
  // También si la conexión se corta antes de recibirlos.
  "Beto escribe 2 10, Beto aprueba 2, Beto sube, Ana sube, Servidor respalda, Beto cierra, Beto sube, Servidor vuelve, Ana mueve 2 1, Ana cierra, Ana cierra, Ana presenta 2, Ana sube, Beto sube 3 antes",
  // Y si aquí se había presentado uno de ellos: ningún mes queda cerrado dos veces.
  "Beto escribe 2 10, Beto aprueba 2, Beto sube, Ana sube, Servidor respalda, Beto cierra, Beto presenta 1, Beto sube, Servidor vuelve, Ana mueve 2 1, Ana cierra, Ana cierra, Ana presenta 2",
  // Lo que pasó a un mes que otro presentó después de que el servidor olvidara el de aquí se paga en los dos, y está en los dos.
  "Beto escribe 2 10, Beto aprueba 2, Beto sube, Ana sube, Servidor respalda, Beto cierra, Beto cierra, Beto presenta 2, Beto sube, Servidor vuelve, Ana mueve 2 1, Ana cierra, Ana presenta 1",
  // Y no en el que otro cerró sin pagarlo.
  "Beto escribe 1 129711, Servidor respalda, Carla escribe 1 638529, Carla cierra, Beto mueve 1 2, Carla sube, Beto sube, Beto aprueba 2, Servidor vuelve, Carla sube, Carla cierra, Carla corta",
  // Lo que se escribió en un mes que ya estaba cerrado no pasa a otro.
  "Beto escribe 2 10, Beto sube, Ana sube, Servidor respalda, Beto cierra, Beto sube, Servidor vuelve, Ana mueve 2 1, Ana escribe 1 183161",
  // Ni se pierde callado lo que aquí se aprobó, o se escribió, antes de que otro pasara su avance a ese mes sin verlo.
  "Beto escribe 2 10, Beto sube, Ana sube, Servidor respalda, Beto aprueba 2, Beto cierra, Beto sube, Servidor vuelve, Ana mueve 2 1",
  "Beto escribe 2 10, Beto sube, Carla sube, Servidor respalda, Carla escribe 2 55, Carla cierra, Carla sube, Servidor vuelve, Beto escribe 2 77, Beto mueve 2 1",
  // El mes que alguien reabre mientras otro repone lo que tenía no queda cerrado sin su detalle.
  "Servidor respalda, Carla cierra, Carla sube, Ana cierra, Beto sube 3 antes, Servidor vuelve, Carla reabre",
  // Ni el que se cerró después de uno que la nube no aceptó, que se reabre, aunque la conexión se corte.
  "Ana cierra, Ana cierra, Ana sube, Carla sube, Servidor respalda, Ana reabre, Ana sube, Servidor vuelve, Carla presenta 2, Carla sube, Ana cierra, Ana cierra",
  "Ana cierra, Ana cierra, Ana sube, Carla sube, Servidor respalda, Ana reabre, Ana sube, Servidor vuelve, Carla presenta 2, Carla sube, Ana escribe 2 5, Ana aprueba 2, Ana cierra, Ana cierra, Ana sube 4 antes",
  // También si lo que no se aceptó se había presentado.
  "Ana escribe 2 991313, Ana aprueba 2, Ana cierra, Ana cierra, Ana sube, Beto sube, Servidor respalda, Ana reabre, Ana borra 2, Ana cierra, Ana cierra, Ana presenta 2, Beto presenta 2, Ana sube, Servidor vuelve, Beto sube",
  // El mes que otro cerró sobre uno que aquí se había reabierto y corregido no lleva lo acumulado de antes.
  "Servidor respalda, Ana cierra, Ana sube, Beto sube, Beto reabre, Beto escribe 1 298726, Beto aprueba 1, Ana cierra, Beto cierra, Beto sube, Servidor vuelve",
  // Ni se reabre el que la nube conserva porque otro ya había cerrado el siguiente.
  "Beto cierra, Beto sube, Ana sube, Ana cierra, Ana sube, Servidor respalda, Beto reabre, Beto cierra, Servidor vuelve, Beto sube, Beto cierra",
  // Ni el que se presentó, aunque otro presentara antes el anterior.
  "Beto cierra, Beto sube, Ana sube, Carla sube, Servidor respalda, Ana reabre, Ana cierra, Ana cierra, Ana presenta 2, Ana sube 5 despues, Servidor vuelve, Carla presenta 1, Carla sube, Ana sube, Servidor vuelve",
  "Ana cierra, Ana cierra, Ana sube, Beto sube, Beto reabre, Beto cierra, Beto cierra, Beto sube, Servidor respalda, Beto presenta 3, Beto sube, Ana presenta 2, Servidor vuelve",
  // El cierre que se reponía no se pierde si el servidor vuelve otra vez a antes de él.
  "Carla cierra, Carla sube, Beto sube, Servidor respalda, Beto cierra, Beto presenta 1, Beto sube, Servidor vuelve, Carla reabre, Carla sube, Beto sube 6 despues, Servidor vuelve",
  // El mes que se reabre y se cierra otra vez paga lo que se aprobó antes de saber que otro lo había cerrado.
  "Ana escribe 1 5, Ana sube, Beto sube, Ana cierra, Ana sube, Beto sube 1 Beto aprueba 1, Beto reabre, Beto cierra",
  // Ni lo paga el siguiente, si lo que se aprobó mientras llegaba el cierre ya no entra en su mes.
  "Ana escribe 1 5, Ana sube, Beto sube, Ana cierra, Ana sube, Beto sube 1 Beto aprueba 1, Beto cierra",
  // Lo que se corrigió, se aprobó y pasó a un mes que el servidor no recordaba cerrado vuelve a su mes, corregido y aprobado.
  "Ana mide 2 154287, Ana aprueba 2, Ana sube, Servidor respalda, Ana cierra, Ana sube, Servidor vuelve, Beto sube, Beto devuelve 2, Beto corrige 2 762783, Beto aprueba 2, Beto mueve 2 1, Beto sube",
  // No, si aquí ya se cerró ese mes con lo que tenía.
  "Ana escribe 2 10, Ana aprueba 2, Ana sube, Servidor respalda, Ana cierra, Ana sube, Servidor vuelve, Beto sube, Beto escribe 2 20, Beto mueve 2 1, Beto sube, Ana cierra",
  // Quien deshace y rehace lo que midió en una planilla que otro vació vuelve a la cantidad que había, aunque las filas sean iguales.
  "Ana mide 1 1, Ana sube, Carla sube, Ana agrega 1 20, Ana quita 1 2, Carla quita 1 1",
  "Ana mide 1 1, Ana agrega 1 20, Ana sube, Beto sube, Beto quita 1 1, Beto quita 1 1, Ana quita 1 1",
  "Ana mide 1 5, Ana sube, Beto sube, Beto quita 1 1, Ana agrega 1 5, Ana quita 1 2",
  // Quien escribe a mano una cantidad mientras llega el cierre de otro lee que no entró, aunque el otro la midiera.
  "Beto mide 1 550274, Ana mide 1 235048, Ana cierra, Ana sube, Beto cierra, Beto sube 3 Beto escribe 1 316371",
  "Ana mide 3 682635, Ana agrega 3 540901, Ana sube, Beto sube, Servidor respalda, Beto mide 3 885621, Beto sube, Servidor vuelve, Beto queda lector, Beto corrige 3 198876 2, Beto sube 4 despues, Ana retira 3, Servidor vuelve",
  "Ana mide 3 653394, Ana sube, Carla sube 1 despues, Carla agrega 3 819139, Carla sube, Servidor respalda, Carla aprueba 3, Carla sube, Ana sube, Servidor vuelve, Ana corrige 3 468263 2, Beto sube 4 Beto retira 1, Carla corrige 3 283512 1, Beto retira 3",
  // Quien escribió lo que otro borró no lee que lo borró él.
  "Beto escribe 3 277514, Servidor respalda, Beto sube, Carla sube, Ana sube, Carla retira 3, Carla sube, Ana aprueba 3, Beto sube, Servidor vuelve",
  // Quien recupera el día que puso a un avance lo trae con la planilla que sumaba su cantidad, aunque otro la completara.
  "Ana mide 1 582330, Ana corta, Ana agrega 1 435637, Beto sube, Beto mueve 1 1, Ana aprueba 1, Ana sube 2 vacia, Ana retira 1, Beto sube, Beto aprueba 1",
  // Y quien recupera su aprobación, con lo que aprobó.
  "Carla mide 1 612662, Ana mide 1 582330, Ana corta, Beto sube, Ana agrega 1 787991, Carla sube, Servidor respalda, Carla agrega 1 163801, Carla sube, Ana sube, Carla deshace, Servidor vuelve, Ana corta, Beto aprueba 1, Ana retira 1, Carla agrega 1 986614, Carla borra 1",
])("%s", async guion => {
  expect(await jugarAvances(SQL, guion.split(", "))).toEqual([]);
});

it.each([
  // Lo medido sigue a su partida, aunque cambiara de código antes de que el servidor volviera a un respaldo.
  "Ana nombra P1 P3, Servidor respalda, Beto mide P1 22, Servidor vuelve",
  // El servidor dice al recibir la obra entera, y no después, lo que otro ya había borrado o movido.
  "Servidor respalda, Beto borra P1, Servidor vuelve, Carla mide P1 40",
  "Carla nombra P1 P4, Servidor respalda, Servidor vuelve, Beto mide P1 19, Carla sube 4 despues",
  // Dos usan un código, y el servidor olvidó al primero.
  "Servidor respalda, Carla copia P2 P4 12, Ana crea P4 25, Ana sube, Servidor vuelve, Carla sube, Ana analiza P4 R1 43",
  // Un cambio de código que ya subió se deshace, y otro midió entre tanto.
  "Carla mide P2 14, Beto nombra P2 P3, Beto sube 2 antes, Carla sube, Beto deshace",
  "Ana copia P1 P3 2, Ana sube, Carla copia P2 P3 9, Carla sube 3 antes, Ana nombra P3 P4, Ana sube 2 antes, Ana metra P4 45",
  // La línea que se borró con su partida vuelve porque otro la corregía.
  "Ana quita P1 R1, Beto analiza P1 R1 6, Ana nombra P1 P4",
  // El código que se da a una repetida no es el que otro cita.
  "Ana crea P4 11, Ana sube, Ana borra P4, Ana crea P3 18, Beto sube 5 antes, Beto copia P1 P3 53, Beto mide P4 59",
  // Lo que se escribe mientras se sincroniza tampoco conocía lo que llega.
  "Carla borra P2, Carla sube, Ana crea P3 58, Ana sube 2 Ana mide P2 119",
  // El código nuevo lo tienen dos hasta que otro lo arregle.
  "Carla metra P1 51, Beto borra P1, Beto nombra P2 P1, Carla mide P2 60",
  // De dos recursos iguales quedó uno, y quien lo creó lo deshizo.
  "Carla cotiza R2 7, Carla sube, Ana cotiza R2 32, Ana sube 0 Beto cotiza R1 103, Ana deshace",
  // La línea es de la partida que veía quien la escribió, aunque tres hayan usado su código.
  "Ana borra P1, Ana sube, Beto borra P1, Ana deshace, Beto crea P1 38, Ana mide P1 42, Beto sube",
  "Carla copia P1 P4 2, Ana crea P4 5, Carla sube 2 antes, Beto crea P4 11, Beto sube 2 despues",
  // La que vuelve porque otro trabajaba en ella vuelve con el código de ese trabajo, o con uno libre, y con sus valores.
  "Beto nombra P2 P3, Beto copia P3 P2 45, Beto analiza P3 R1 53, Ana borra P2",
  "Ana borra P1, Ana sube 1 vacia, Beto analiza P1 R1 37, Beto borra P2, Ana nombra P2 P1",
  "Ana metra P2 17, Ana sube 4 vacia, Carla sube 3 antes, Beto borra P2, Carla analiza P2 R1 55",
  // Quien cede su código no deja de ser el autor de lo demás.
  "Carla crea P3 5, Ana nombra P1 P3, Carla sube, Beto sube 0 Carla analiza P1 R2 85, Beto metra P3 37, Beto sube, Carla borra P3",
  // Si la borraron dos y vuelve, lo saben los dos.
  "Beto mide P2 27, Beto sube 5 Servidor respalda, Carla metra P2 47, Ana borra P2, Carla sube, Beto borra P2, Carla nombra P2 P4",
  // Lo que se deshace o se rehace vuelve con los códigos de hoy, y no toma el que otro estrenó.
  "Ana nombra P1 P3, Ana sube, Carla mide P1 27, Carla deshace, Carla sube, Carla rehace, Ana crea P1 60",
  "Carla mide P1 8, Carla sube, Carla crea P4 28, Beto nombra P1 P3, Beto sube, Carla nombra P4 P3, Beto deshace",
  "Carla borra P2, Carla sube 2 antes, Beto borra P2, Ana mide P2 35, Ana deshace, Ana sube 3 despues, Ana rehace, Beto crea P2 53",
  "Beto nombra P1 P4, Ana borra P1, Beto sube, Ana sube 3 despues, Carla quita P1 R1, Carla sube, Ana sube, Ana deshace, Beto crea P1 34",
  // La que se borró vuelve aunque otro uniera los subpresupuestos.
  "Carla divide, Carla sube, Carla deshace, Ana sube 3 Ana metra P2 72, Carla sube, Ana borra P2, Ana sube, Ana deshace",
  // Un intercambio no se deshace a medias si otro cambió uno de sus códigos.
  "Beto crea P3 7, Beto crea P4 16, Beto sube, Ana sube, Ana intercambia P2 P3, Beto intercambia P4 P3, Beto sube, Ana sube, Ana deshace",
  // Tampoco si ese código era de una tercera, que lo perdió.
  "Beto crea P3 7, Beto crea P4 16, Beto sube, Ana sube, Ana intercambia P2 P3, Ana sube, Beto intercambia P4 P3, Beto sube, Beto deshace, Ana sube, Ana mide P4 52",
  // Lo que lleva una partida no deja el código que otro le dio igual.
  "Ana nombra P2 P4, Carla nombra P2 P3, Carla sube, Ana nombra P4 P3, Ana sube, Ana deshace",
  // Y lo sigue, aunque otro lo haya llevado al que se deshace.
  "Ana nombra P2 P3, Ana cotiza R3 6, Carla borra R1, Ana borra R1, Ana deshace, Ana sube, Carla sube 2 despues, Carla sube, Ana deshace, Ana sube, Ana deshace",
  // Quien perdió algo lo sabe aunque el programa se caiga al subir lo que se arregló.
  "Ana borra P2, Beto mide P2 6, Ana sube 1 Ana sube, Beto sube 5 Beto cae",
  // Lo que se escribe mientras se sincroniza va con la partida que había entonces.
  "Beto nombra P1 P4, Beto sube, Ana mide P1 16, Ana sube 2 Ana copia P2 P4 113",
  "Ana deshace, Ana sube 1 Ana deshace, Beto sube 1 Beto nombra P1 P4, Beto deshace, Ana crea P4 54",
  "Beto borra P1, Ana mide P1 32, Ana deshace, Beto crea P1 34, Beto sube 0 Ana borra P4, Ana sube 2 Ana rehace",
  // Lo medido no pasa al código de una partida que ya no está: se va con ella, y lo sabe quien midió.
  "Beto borra P1, Ana mide P1 32, Carla sube 1 Ana nombra P1 P3, Ana deshace, Beto sube 0 Ana borra P4, Ana sube 2 Ana rehace",
  "Beto borra P1, Ana mide P1 32, Ana mide P2 33, Ana intercambia P1 P2, Ana deshace, Beto sube, Ana sube 2 Ana rehace",
  "Beto borra P1, Ana nombra P1 P3, Ana deshace, Ana mide P1 32, Ana deshace, Beto sube, Ana sube 2 Ana rehace",
  // Lo que sube otra vez porque el servidor volvió a un respaldo no se escribió mientras tanto.
  "Servidor respalda, Servidor vuelve, Beto nombra P1 P4, Ana borra P1, Beto sube, Ana sube, Ana deshace, Beto crea P1 12",
  // No se deshace la partida en que otro ya trabaja.
  "Ana crea P3 9, Ana sube, Carla sube, Carla analiza P3 R1 63, Carla sube, Ana sube, Ana deshace, Beto crea P3 20",
  "Ana nombra P1 P3, Beto copia P2 P3 30, Ana deshace, Ana sube 2 Beto sube, Ana rehace, Beto mide P3 38",
  "Carla copia P2 P3 2, Carla sube, Ana sube, Ana analiza P3 R1 14, Ana sube, Carla sube, Carla deshace",
  // Ni, celda por celda, el código que su análisis nombra.
  "Ana teclea P3 5, Ana sube, Beto sube, Beto analiza P3 R1 7, Beto sube, Ana sube, Ana deshace, Ana deshace, Ana deshace, Ana deshace, Ana deshace",
  // Ni el título de la que otro cambió.
  "Ana pega P3 5, Ana sube, Beto sube, Beto metra P3 7, Beto sube, Ana sube, Ana deshace",
  // Lo sabe quien midió, aunque otro haya llevado su línea a otro código.
  "Ana mide P1 11, Carla crea P3 16, Carla borra P1, Beto nombra P1 P3",
  // El análisis sigue con su recurso, aunque uno lo borre mientras otro le cambia el código y estrena el que tenía.
  "Carla crea R3 33, Carla sube, Ana sube, Beto borra R1, Ana sube 0 Ana intercambia R3 R1",
  // Ni toma el precio del que otro estrena con el código del que se borró.
  "Ana nombra R1 R3, Ana borra R3, Beto cotiza R3 41",
  "Ana nombra R1 R3, Ana borra R3, Beto cotiza R3 41, Carla cotiza R1 18",
  // Ni con el que aquí dejó el suyo.
  "Beto borra R1, Beto sube, Carla sube, Ana crea R3 45, Carla cotiza R3 46, Carla analiza P1 R3 52, Carla nombra R3 R1",
  // Lo que se escribió con la fecha del servidor adelantada se arregla una vez, y quien no lo conocía lo sabe.
  "Servidor adelanta 3, Beto crea R3 9, Beto sube, Servidor adelanta -3, Carla cotiza R3 22",
  "Ana borra P1, Servidor adelanta 3, Carla metra P1 44, Carla sube, Servidor adelanta -3",
  "Beto borra R1, Beto sube, Ana crea R3 45, Carla cotiza R3 46, Carla sube, Carla analiza P1 R3 52, Carla nombra R3 R1",
  // Cada partida tiene su ítem, aunque una conexión se corte antes de que se arregle.
  "Beto crea P3 18, Beto sube 3 antes, Ana crea P3 28, Ana sube 2 antes, Beto sube, Beto baja 0",
  "Ana crea P4 3, Ana sube, Beto sube, Ana deshace, Beto nombra P4 P3, Beto sube, Ana crea P3 17",
  // La que otro borró y vuelve va con su capítulo, que él movió.
  "Beto nombra P1 P3, Beto sube 0 Carla quita P1 R1, Carla sube 3 Beto baja 0, Beto borra P3, Carla analiza P3 R1 44",
  // También si él mismo la había borrado, antes de moverlo.
  "Carla analiza P1 R1 14, Beto borra P1, Carla sube, Beto baja 0",
  // Y si quien escribió el capítulo le quita su ítem, este lo conserva.
  "Ana deshace, Carla crea P3 1, Ana deshace, Ana deshace, Ana deshace, Ana deshace, Ana deshace, Ana deshace, Ana deshace",
  // También la que ya había subido, si a quien movió el capítulo se le cortó la conexión antes de verla.
  "Ana baja 0, Carla crea P4 19, Carla sube, Ana sube 2 antes, Carla sube",
  // Y la que se numera, o se mueve, antes de que llegue el suyo: nadie la sacó de él.
  "Ana baja P1, Carla divide, Carla sube, Ana sube 2 antes, Ana divide",
  "Beto teclea P3 10, Ana baja 0, Beto sube, Carla sube, Ana sube 4 antes, Carla sube, Carla baja 0",
  // Y la nueva, si su subpresupuesto tomó otro código porque dos dividieron de distinta manera.
  "Beto unico, Ana divide, Ana crea P3 16",
  "Ana unico, Ana crea P3 7, Beto crea P3 10, Beto divide",
  "Carla divide, Ana borra P2, Carla crea P4 10, Beto deshace, Beto deshace, Carla divide, Beto borra P2, Beto deshace, Beto unico, Carla sube, Carla deshace, Carla nombra P2 P4, Ana quita P2 R3",
  // Dos capítulos que se juntan en un ítem se separan, aunque la conexión se corte entre tanto.
  "Carla unico, Ana divide, Ana sube, Carla sube 2 antes, Carla sube 3 antes, Carla sube 2 despues",
  // Dos ordenaron la lista a la vez, y entre dos partidas no queda lugar para las que van en medio.
  "Beto crea P3 1, Ana nombra P1 P3, Beto intercambia P3 P1, Beto sube, Ana baja 0, Beto baja 0, Ana crea P1 23, Beto baja P3, Beto baja 0",
  // La que se borró y vuelve sigue bajo su capítulo en la lista, aunque otro la ordenara.
  "Beto borra P2, Carla analiza P2 R1 55, Ana crea P3 7, Ana crea P4 9, Ana baja P3",
  // La que se borró y vuelve no toma el ítem en que otro puso una antes, sin que se supiera.
  "Beto crea P3 5, Beto baja P1, Ana borra P2, Beto sube, Ana sube, Ana deshace, Ana sube 1 antes, Ana metra P3 22, Ana sube 3 antes, Ana metra P1 42",
  // Lo que agregan varios a la vez queda bajo su capítulo en la lista.
  "Ana pega P3 4, Carla pega P3 6, Beto teclea P3 9, Carla sube 2 Carla pega P3 90",
  // Lo que se mueve y se deshace queda bajo su capítulo en la lista.
  "Ana crea P3 7, Ana crea P4 9, Ana sube, Beto sube, Ana baja P3, Ana sube, Beto sube, Beto crea P5 6, Beto sube, Ana sube, Ana deshace",
  // También si lo que otro agregó antes llegó después.
  "Beto pega P3 13, Ana crea P4 14, Beto baja 1, Ana sube, Beto sube, Beto deshace",
  // No se deshace el cambio de un capítulo en que otro ya puso algo.
  "Carla crea P4 7, Ana baja 0, Carla sube, Ana baja 0, Ana sube 0 Beto sube, Ana deshace",
  // Ni a medias.
  "Carla baja 0, Ana sube 1 Carla baja 0, Carla sube, Carla deshace",
  "Carla pega P4 22, Beto pega P4 24, Carla sube, Beto sube, Beto baja 2, Carla sube, Beto sube, Carla baja 1, Carla sube, Carla deshace",
  // Ni la división que otro también hizo, con un capítulo suyo: quedaría sin su subpresupuesto.
  "Ana pega P3 5, Beto divide, Ana divide, Ana sube, Beto sube, Beto deshace",
  // Ni la que tiene una partida que aquí se borró, y sigue porque otro la midió.
  "Carla mide P2 10, Carla sube, Ana borra P2, Ana divide, Ana sube, Ana deshace",
  // Quien recibió las partidas divididas, y no los subpresupuestos, puede dividirlas otra vez.
  "Servidor respalda, Servidor vuelve, Carla divide, Carla sube, Ana sube 3 despues, Ana divide",
  // La que se borró vuelve a su capítulo, aunque el servidor lo olvidara y el capítulo esté ya en otro subpresupuesto.
  "Ana borra P1, Servidor respalda, Ana sube, Servidor vuelve, Beto analiza P1 R1 28, Beto sube 5 vacia, Ana divide",
  // También si vuelve porque otro le cambiaba el código.
  "Ana borra P1, Beto intercambia P2 P1, Beto sube, Ana divide",
  // También la que el servidor olvida antes de que la conozca quien dividió.
  "Servidor respalda, Servidor vuelve, Ana teclea P4 10, Beto divide, Ana sube, Beto sube 3 antes, Ana borra P2, Ana sube 4 Servidor vuelve, Beto sube 3 Beto crea P3 67",
])("%s", async guion => {
  expect(await jugarPresupuesto(SQL, guion.split(", "))).toEqual([]);
});

it.each([
  // Dos ampliaciones con el mismo número son dos, cada una con lo suyo.
  "Ana crea AP-3 47, Beto crea AP-3 48, Beto gasta AP-3 51",
  // También dos partidas, aunque ya se presentara una.
  "Carla cierra 16, Ana crea AD-3 29, Carla crea AD-3 46, Ana gasta AD-3 50, Carla sube",
  "Servidor respalda, Ana crea AD-3 9, Ana avanza AD-3 6, Ana cierra 7, Ana sube, Servidor vuelve, Beto crea AD-3 8, Beto gasta AD-3 4, Beto sube, Ana sube",
  // Lo que se avanza de la que la nube no aceptó no entra en la de otro, aunque cierre el mes antes de que tenga su código.
  "Ana cierra 1, Ana sube, Beto sube, Ana crea AD-3 2, Ana avanza AD-3 3, Beto crea AD-3 4, Beto avanza AD-3 5, Ana sube, Beto sube 1 despues, Ana sube, Ana cierra 6",
  "Ana cierra 1, Ana sube, Ana crea AD-3 3, Ana avanza AD-3 4, Beto crea AD-3 10, Carla sube 0 Beto sube, Ana sube 4 despues, Ana cierra 13",
  // Y sube si ya nadie le puede dar otro.
  "Beto queda lector, Beto crea AD-4 55, Beto gasta AD-4 57",
  // Lo que se avanza de una partida no se queda sin ella, aunque otro la borre o le cambie el código.
  "Carla avanza AD-2 22, Beto borra AD-2",
  "Ana crea AD-3 10, Ana avanza AD-3 32, Ana sube, Beto sube, Beto borra AD-3, Beto deshace, Beto rehace",
  "Beto crea AP-3 2, Beto sube 1 Ana sube, Ana sube 3 vacia, Carla sube, Carla sube 1 Carla gasta AP-3 92, Ana nombra AP-3 AP-2",
  // Lo de un mes cerrado no sigue a la que cambia de código: nadie queda con cambios por subir.
  "Ana cierra 1, Ana cierra 8, Beto nombra AD-1 AD-3",
  // Lo que mide cada uno de una sola, aunque uno le cambiara el código, se paga una vez.
  "Ana nombra AD-1 AD-3, Ana avanza AD-3 5, Beto avanza AD-1 7",
  "Carla nombra AD-2 AD-3, Carla crea AD-2 13, Beto avanza AD-2 17, Carla avanza AD-3 19",
  "Carla nombra AD-2 AD-3, Carla crea AD-2 13, Carla sube, Beto avanza AD-2 17, Beto sube, Carla avanza AD-3 19",
  "Ana crea AD-3 2, Ana sube 1 despues, Ana avanza AD-3 9, Beto crea AD-3 10, Carla sube 3 Carla avanza AD-3 13",
  "Ana crea AD-3 2, Ana sube 1 despues, Ana avanza AD-3 9, Beto crea AD-3 10, Carla sube 3 Carla avanza AD-3 13, Carla sube 5 despues",
  "Ana gasta AD-1 43, Carla crea AP-2 47, Beto avanza AD-1 51, Beto sube, Beto borra AD-1, Carla sube 5 vacia, Ana sube 4 Ana gasta AP-2 185, Beto sube, Ana avanza AD-1 92, Beto avanza AD-1 96, Beto sube",
  // Tras un respaldo, el avance que siguió a su partida no vuelve al código que hoy es de otra.
  "Servidor respalda, Beto queda presupuestista, Beto crea AD-4 1001, Carla crea AD-4 1003, Carla avanza AD-4 1004, Carla sube 3 despues, Beto sube, Servidor vuelve",
  // Quien no puede llevar lo suyo con una partida da el otro código a la que creó él.
  "Servidor respalda, Beto queda presupuestista, Beto crea AD-4 1001, Carla crea AD-4 1003, Carla avanza AD-4 1004, Carla sube 3 despues, Beto sube, Servidor vuelve, Carla avanza AD-4 1004",
  "Beto cae, Servidor respalda, Beto queda presupuestista, Beto crea AD-4 1001, Carla crea AD-4 1003, Ana crea AD-4 23, Carla avanza AD-4 1004, Carla sube 3 despues, Beto sube, Servidor vuelve",
  // Lo que no se aceptó se recupera en su partida, aunque otra tenga hoy el código que tenía.
  "Ana crea AD-3 2, Ana sube, Carla sube, Carla cierra 5, Carla sube, Ana avanza AD-3 9, Ana sube, Carla reabre 6, Carla sube, Ana sube, Carla nombra AD-3 AD-4, Carla crea AD-3 50, Carla sube, Ana sube, Ana recupera",
  // Si su partida ya no está, no se recupera en la que hoy tiene su código.
  "Ana crea AD-3 2, Ana sube, Carla sube, Carla cierra 5, Carla sube, Ana avanza AD-3 9, Ana sube, Carla borra AD-3, Carla reabre 6, Carla crea AD-3 50, Carla sube, Ana sube, Ana recupera",
  "Ana borra AD-2, Ana crea AD-2 92, Ana avanza AD-2 94, Beto avanza AD-2 96, Beto cierra 5, Beto sube, Ana sube, Beto reabre 6, Beto sube, Ana sube, Ana recupera",
  // El avance de la que tiene hoy un código no es el de la que lo tuvo antes.
  "Ana crea AD-3 28, Beto crea AD-3 30, Ana sube, Carla sube, Ana deshace, Carla avanza AD-3 32, Ana sube 4 vacia, Ana cierra 34, Beto sube 4 vacia, Ana crea AD-3 36, Carla sube 2 despues, Beto avanza AD-3 38, Ana deshace, Beto avanza AD-3 40, Beto sube",
  "Beto avanza AD-2 36, Beto sube, Ana sube, Ana borra AD-2, Carla sube, Ana crea AD-2 92, Ana avanza AD-2 94, Carla avanza AD-2 96",
  // Las líneas de un paso que se deshace siguen a la que tenía el código en ese paso.
  "Beto gasta AD-2 8, Carla borra AD-2, Beto sube, Carla nombra AD-1 AD-2, Carla valora AD-2 67, Carla deshace, Carla sube, Carla deshace",
  // Y las que otra persona puso en ella, aunque antes le diera el mismo código.
  "Ana nombra AD-2 AD-3, Ana gasta AD-3 6, Ana sube, Beto nombra AD-2 AD-3, Beto sube, Beto deshace",
  // Al recuperar su código, la partida lo lleva a lo que la nombra.
  "Ana cierra 1000, Ana sube, Beto sube, Ana crea AD-4 1001, Beto crea AD-4 1003, Beto avanza AD-4 1004, Beto sube 0 Ana sube, Beto borra AD-4, Beto recupera",
  // La que volvió porque otro la usaba no se borra otra vez sin eso.
  "Ana crea AD-4 1, Ana sube, Beto sube, Ana gasta AD-4 2, Beto borra AD-4, Ana sube, Beto sube, Beto recupera",
  // Ni se le quita su código, ni se quita ella, al deshacer o rehacer después de que otro cerrara el mes en que se avanzó.
  "Ana crea AD-4 1, Ana sube, Beto sube, Ana avanza AD-4 2, Beto avanza AD-4 4, Ana cierra 5, Ana sube, Beto nombra AD-4 AD-3, Beto sube, Beto deshace, Beto rehace, Ana reabre 6",
  "Beto crea AD-4 1, Beto avanza AD-4 2, Beto sube, Ana sube, Ana cierra 3, Ana sube, Beto sube, Beto deshace, Beto deshace, Ana reabre 4",
  // El costo que entra como ajuste, porque otro cerró su mes, trae de vuelta la partida que ese otro quitó.
  "Beto crea AD-4 15, Beto sube, Ana sube, Beto deshace, Ana gasta AD-4 33, Beto cierra 1000, Beto cierra 1005, Beto sube, Beto reabre 49",
  // Lo de un mes cerrado la sigue cuando se reabre, aunque no lo reabra quien le cambió el código.
  "Ana crea AD-4 1, Ana gasta AD-4 2, Ana sube, Beto sube, Ana cierra 3, Ana cierra 4, Ana sube, Beto nombra AD-4 AD-3, Beto sube, Ana sube, Carla sube, Ana reabre 5",
  // Ni se borra sin eso, que su autor no sabía que seguía siendo de ella.
  "Ana crea AD-4 1, Ana gasta AD-4 2, Ana sube, Beto sube, Ana cierra 3, Ana cierra 4, Ana sube, Beto nombra AD-4 AD-3, Beto sube, Beto borra AD-3, Carla sube, Beto reabre 6",
  // La partida borrada que se recupera toma otro código, si el suyo ya es de otra: no se queda con lo de esa.
  "Ana crea AD-4 1, Ana sube, Beto sube, Beto borra AD-4, Beto sube, Ana valora AD-4 16, Ana sube, Ana crea AD-4 22, Ana avanza AD-4 27, Ana recupera",
  // Ni se deshace haberla recuperado, si lo que se avanzó en ella quedaría sin partida.
  "Ana cierra 1000, Ana sube, Beto sube, Ana crea AD-4 1001, Beto crea AD-4 1003, Beto avanza AD-4 1004, Ana sube, Beto sube 2 Beto recupera, Beto deshace",
  // Ni se deshace haberla creado, después de deshacer su cambio de código, si otro ya avanzó en ella.
  "Ana crea AD-4 1, Ana sube, Beto sube, Beto avanza AD-4 7, Beto sube, Ana nombra AD-4 AD-3, Ana sube, Ana deshace, Ana deshace",
  "Ana deshace, Beto cierra 16, Servidor respalda, Beto cierra 25, Beto sube, Servidor vuelve",
  "Servidor respalda, Ana cierra 1005, Ana sube, Servidor vuelve, Beto avanza AD-1 34, Beto sube 0 Ana nombra AP-2 AP-2, Carla nombra AD-1 AD-4, Carla sube 2 vacia",
])("%s", async guion => {
  expect(await jugarContrato(SQL, guion.split(", "))).toEqual([]);
});
