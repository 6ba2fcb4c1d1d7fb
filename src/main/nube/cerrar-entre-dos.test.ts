// Ana cierra un mes mientras Beto, sin conexión, corrige lo que se paga o se descuenta en él.
import { ACCION_CIERRE, ACCION_REAPERTURA } from "@marevia/shared/cierres/anotaciones";
import { SIN_ACCESO } from "@marevia/shared/permisos/roles";
import { expect, it } from "vitest";
import { comoTermina, type DosPersonas, dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { anotarCuenta } from "../db/filas/cuenta";
import type { ObraSesion } from "../db/sesion";
import { llenarObra } from "../puente/obra-de-prueba";
import { PuenteMotor } from "../puente/puente";
import { operarCambiosContractuales } from "../servicios/contrato/cambios-contractuales";
import { calcular, escribir } from "../servicios/presupuesto-de-prueba";
import { avisosAlSincronizar } from "./avisos-al-sincronizar";
import { listarConflictos } from "./conflictos";
import { conflictoDe, recuperarConflicto } from "./recuperar-conflicto";

const HOY = "2024-04-05";
const APROBADA = { doc: "AD-01", fecha: "2024-03-05", estado: "Aprobado" };

function preparar(sesion: ObraSesion): void {
  llenarObra(sesion, { proyecto: [{ pen_modo: "En cada valorización" }] });
  const penalidad = { tipo: "Otra penalidad", supuesto: "Cartel", fecha: "2024-03-10", formula: "Monto" };
  escribir(sesion, "penalidades", { id: "penalidades", ...penalidad, per: 1, monto: 100, doc: "Carta 1" });
  const adicional = { item: "02", cod: "M", desc: "Muro", und: "m3", cbase: 0, pu: 10, origen: "Adicional" };
  escribir(sesion, "contrato", { ...adicional, ...APROBADA });
  escribir(sesion, "modificaciones", { num: "1", tipo: "Adicional", par: "M", cant: 20, ...APROBADA });
  const documento = { cod: "AD-01", tipo: "Adicional", resolucion: "RD 1", gg_monto: 7 };
  escribir(sesion, "modif_docs", { id: "modif_docs", ...documento, estado: "Aprobado" });
  escribir(sesion, "avances", { fecha: "2024-03-28", par: "M", cant: 20, estado: "Aprobado", doc: "P" });
}

const motorDe = ({ sesion }: Persona) =>
  new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );

function cerrar(persona: Persona): void {
  expect(motorDe(persona).cerrarPeriodo({ usuario: "Ana", fecha: HOY })).toMatchObject({ ok: true });
}

const idDe = ({ sesion }: Persona, cod: string) =>
  sesion.db.listado("contrato").find(partida => partida.cod === cod)!.id;

const permitir = ({ sesion }: Persona, datos: object) =>
  operarCambiosContractuales(sesion, "Ana", HOY, { ambito: "parametros", ...datos }, () => calcular(sesion));

it("el cierre no vale si otra persona ya había corregido un gasto que se paga con él", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    preparar(sesion);
    escribir(sesion, "mcd_comprobantes", { id: "factura", mcd: "MCD-01", fecha: "2024-03-12", monto: 77 });
  });
  luego(() => beto.sesion.guardarFilas("mcd_comprobantes", [{ id: "factura", monto: 15 }]));
  luego(() => cerrar(ana));
  await beto.subir();
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.listado("cierres")).toEqual([]);
  expect(listarConflictos(ana.sesion)).toMatchObject([{ tabla: "Cierres" }]);
});

const CORREGIDAS = [
  ["penalidades", { monto: 100 }, { monto: 250 }],
  ["modif_docs", { gg_monto: 7, estado: "Aprobado" }, { gg_monto: 99, estado: "Borrador" }],
] as const;

it.each(CORREGIDAS)(
  "el documento de la propia fila no deja corregir lo que ya se valorizó: %s",
  async (tabla, valorizado, otro) => {
    const { ana, beto, luego, alDia, servidor }: DosPersonas = await dosPersonas(preparar);
    const queda = (fila: object) => {
      for (const { sesion } of [ana, beto]) expect(sesion.db.obtener(tabla, tabla)).toMatchObject(fila);
    };
    luego(() => cerrar(ana));
    luego(() => beto.sesion.guardarFilas(tabla, [{ id: tabla, ...otro }]));
    await alDia();
    queda(valorizado);
    expect(listarConflictos(beto.sesion)).toHaveLength(1);

    // Con el de un permiso sí cambia, también si el servidor lo olvida.
    const respaldo = servidor.copiar();
    luego(() => permitir(ana, { doc: "Laudo 3", motivo: "Lo ordena", confirmado: true }));
    luego(() => ana.sesion.guardarFilas(tabla, [{ id: tabla, ...otro }]));
    await alDia();
    queda(otro);
    servidor.restaurar(respaldo);
    await alDia();
    queda(otro);
  },
);

it.each(CORREGIDAS)("tampoco si el servidor olvidó el cierre: %s", async (tabla, valorizado, otro) => {
  const { ana, beto, luego, alDia, servidor } = await dosPersonas(preparar);
  const respaldo = servidor.copiar();
  luego(() => cerrar(ana));
  await ana.subir();
  servidor.restaurar(respaldo);
  luego(() => beto.sesion.guardarFilas(tabla, [{ id: tabla, ...otro }]));
  await beto.subir();
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.obtener(tabla, tabla)).toMatchObject(valorizado);
  expect(listarConflictos(beto.sesion)).toHaveLength(1);
});

it("los dos cierran el mismo mes sin conexión: queda el que subió antes, y el otro lee el suyo con su fecha y su nota", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(preparar);
  const cierra = ({ sesion }: Persona, usuario: string, fecha: string, obs: string) => {
    const motor = new PuenteMotor(
      sesion,
      () => {},
      () => fecha,
    );
    expect(motor.cerrarPeriodo({ usuario, resp: usuario, fecha, obs })).toMatchObject({ ok: true });
  };
  luego(() => cierra(ana, "Ana", HOY, "Con la planilla"));
  luego(() => cierra(beto, "Beto", "2024-04-08", "Falta la firma"));
  await ana.subir();
  const avisos = avisosAlSincronizar(beto.sesion);
  // El de cada uno paga lo mismo: no hay papeles que reemplazar.
  expect(avisos(await luego(beto.subir), 1).map(([texto]) => texto)).toEqual([
    expect.stringMatching(/^La nube no aceptó algunos cambios/),
  ]);
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(sesion.db.listado("cierres")).toMatchObject([{ per: 1, resp: "Ana", obs: "Con la planilla" }]);
  expect(listarConflictos(ana.sesion)).toEqual([]);
  expect(listarConflictos(beto.sesion)).toMatchObject([
    {
      tabla: "Cierres",
      motivo: "ana cerró ese período, y su cierre llegó antes a la nube.",
      campos: [
        { campo: "Fecha de cierre", quedo: "05/04/2024", perdio: "08/04/2024" },
        { campo: "Responsable", quedo: "Ana", perdio: "Beto" },
        { campo: "Observación", quedo: "Con la planilla", perdio: "Falta la firma" },
      ],
    },
  ]);
});

it("quien cerró o miraba un mes lee lo que pasó con él en otro equipo", async () => {
  const { ana, beto, luego, alDia, servidor } = await dosPersonas(preparar);
  const lee = async (persona: Persona, hacer: () => unknown): Promise<string> => {
    await luego(hacer);
    await luego((persona === ana ? beto : ana).subir);
    const avisos = avisosAlSincronizar(persona.sesion);
    const leidos = avisos(await luego(persona.subir), 1).map(([texto]) => texto);
    await alDia();
    return leidos.join("\n");
  };
  expect(await lee(beto, () => cerrar(ana))).toMatch(/^El período 1, que sigue a la vista, se cerró/);
  const reabrir = () => motorDe(ana).reabrirUltimo({ usuario: "Ana", motivo: "Falta una planilla" });
  expect(await lee(beto, reabrir)).toMatch(/^El período 1 se reabrió en otro equipo/);
  // También si después el servidor vuelve a un respaldo: era posterior.
  luego(() => cerrar(ana));
  await alDia();
  const trasUnRespaldo = async () => {
    reabrir();
    await ana.subir();
    const respaldo = servidor.copiar();
    ana.sesion.guardarFilas("proyecto", [{ id: "proyecto", nombre: "Puente" }]);
    await ana.subir();
    servidor.restaurar(respaldo);
  };
  expect(await lee(beto, trasUnRespaldo)).toMatch(/^El período 1 se reabrió en otro equipo/);
  const losDos = () => {
    cerrar(ana);
    const { id } = beto.sesion.db.listado("avances").at(-1)!;
    beto.sesion.guardarFilas("avances", [{ id, cant: 19 }]);
    cerrar(beto);
  };
  expect(await lee(beto, losDos)).toMatch(/El período 1 ya se había cerrado en otro equipo.* Si ya entregó/);
});

it("quien cambia lo mismo en sus dos equipos no lee que fue otra persona", async () => {
  const { beto, otroEquipo, luego, alDia } = await dosPersonas(preparar);
  const laptop = await otroEquipo();
  for (const { sesion } of [beto, laptop]) anotarCuenta(sesion.db, "beto");
  const describir = ({ sesion }: Persona, desc: string) =>
    luego(() => sesion.guardarFilas("contrato", [{ id: idDe(beto, "M"), desc }]));
  describir(laptop, "Muro de piedra");
  describir(beto, "Muro de ladrillo");
  await alDia();
  await luego(laptop.subir);
  expect(listarConflictos(laptop.sesion).map(({ motivo }) => motivo)).toEqual([
    "Usted cambió lo mismo en otro equipo: quedó lo de allá.",
  ]);
});

it("quien pierde un dato de una fila y conserva otro lee quién cambió el que perdió", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(preparar);
  anotarCuenta(beto.sesion.db, "beto");
  const id = idDe(beto, "M");
  luego(() => beto.sesion.guardarFilas("contrato", [{ id, desc: "Muro de ladrillo", doc: "Acta 1" }]));
  luego(() => ana.sesion.guardarFilas("contrato", [{ id, desc: "Muro de piedra" }]));
  await alDia();
  expect(ana.sesion.db.obtener("contrato", id)).toMatchObject({ desc: "Muro de piedra", doc: "Acta 1" });
  expect(listarConflictos(beto.sesion)).toMatchObject([
    { motivo: "ana cambió lo mismo: quedó ese cambio, y no el de usted." },
  ]);
});

it("quien corrige una cantidad que otro aprueba mientras tanto lee quién fue, y la recupera sin aprobar", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(preparar);
  anotarCuenta(beto.sesion.db, "beto");
  luego(() =>
    escribir(beto.sesion, "avances", { id: "a", fecha: "2024-03-29", par: "M", cant: 1, estado: "Borrador" }),
  );
  await alDia();
  luego(() => beto.sesion.guardarFilas("avances", [{ id: "a", cant: 2 }]));
  luego(() => ana.sesion.guardarFilas("avances", [{ id: "a", estado: "Aprobado", doc: "P" }]));
  await alDia();
  expect(listarConflictos(beto.sesion)).toMatchObject([
    { motivo: "ana lo aprobó mientras tanto: quedó lo que aprobó." },
  ]);
  const [perdido] = beto.sesion.db.conflictos();
  expect(luego(() => recuperarConflicto(beto.sesion, perdido!))).toEqual([
    "El avance volvió a Borrador: se había aprobado con 1. Revíselo y apruébelo otra vez.",
  ]);
  await alDia();
  expect(ana.sesion.db.obtener("avances", "a")).toMatchObject({ cant: 2, estado: "Borrador" });
});

it("al supervisor no se le dice que se rechazó lo de otros, si el servidor lo olvida y él no lo repone", async () => {
  const { ana, beto, luego, alDia, servidor } = await dosPersonas(preparar);
  servidor.atender("PUT", "/api/v1/obras/puente/miembros/beto", '{"rol":"supervisor"}', "ana");
  await alDia();
  const respaldo = servidor.copiar();
  luego(() => ana.sesion.guardarFilas("penalidades", [{ id: "penalidades", monto: 250 }]));
  await alDia();
  servidor.restaurar(respaldo);
  expect(await luego(beto.subir)).toMatchObject({ rechazos: [] });
  await alDia();
  expect(beto.sesion.db.obtener("penalidades", "penalidades")).toMatchObject({ monto: 250 });
});

it("por qué no entró lo medido en un mes que otro cerró se lee igual con cualquier rol, y sin ninguno", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(preparar);
  const { sesion } = beto;
  luego(() =>
    sesion.guardarFilas("avances", [
      { par: "M", fecha: "2024-03-28", cant: 3, estado: "Aprobado", doc: "P" },
    ]),
  );
  luego(() => cerrar(ana));
  await luego(ana.subir);
  await alDia();
  for (const rol of ["residente", "supervisor", "lector", SIN_ACCESO]) {
    sesion.db.setLocal("rol_nube", rol);
    expect(listarConflictos(sesion)).toMatchObject([
      { motivo: expect.stringMatching(/^El período 1 ya está cerrado/), recuperable: false },
    ]);
  }
});

it("quien recupera lo suyo reemplaza lo del otro, y él lo lee con su nombre", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(preparar);
  luego(() => ana.sesion.guardarFilas("contrato", [{ id: idDe(ana, "M"), desc: "Muro de piedra" }]));
  luego(() => beto.sesion.guardarFilas("contrato", [{ id: idDe(beto, "M"), desc: "Muro de ladrillo" }]));
  await alDia();
  const [perdido] = listarConflictos(ana.sesion);
  luego(() => recuperarConflicto(ana.sesion, conflictoDe(ana.sesion, perdido!.id)));
  await alDia();
  const campos = [{ campo: "Descripción contractual", quedo: "Muro de piedra", perdio: "Muro de ladrillo" }];
  expect(listarConflictos(beto.sesion)).toMatchObject([
    { campos, motivo: "ana cambió lo mismo: quedó ese cambio, y no el de usted." },
  ]);
});

/** Un avance de 5 en el mes 1. Cada cierre paga lo que ve, y un trámite dice que se presentó o se cobró. */
const PASOS: Readonly<Record<string, (sesion: ObraSesion, cual: string) => unknown>> = {
  cierra: ({ db }, per) =>
    db.transaccion(() => {
      const neto = per === "1" ? db.obtener("avances", "v")!.cant : 0;
      db.escribir("cierre_detalle", { per: Number(per), cper: neto });
      db.escribir("cierres", { per: Number(per), estado: "Cerrado", neto });
      db.escribir("registro", { per: Number(per), accion: ACCION_CIERRE });
    }),
  reabre: ({ db }, per) =>
    db.transaccion(() => {
      for (const tabla of ["cierre_detalle", "cierres"])
        for (const { id } of db.listarDonde(tabla, "per", Number(per))) db.borrar(tabla, id);
      db.escribir("registro", { per: Number(per), accion: ACCION_REAPERTURA });
    }),
  escribe: (sesion, cant) => sesion.guardarFilas("avances", [{ id: "v", cant: Number(cant) }]),
  gasta: (sesion, importe) =>
    sesion.guardarFilas("costos", [
      { ref: "CO-1", fecha: "2026-03-20", tipo: "Material", importe: Number(importe) },
    ]),
  presenta: (sesion, dia) => escribir(sesion, "val_estado", { per: 1, f_presenta: `2026-04-0${dia}` }),
  /** No llegó a presentarse, o a cobrarse. */
  corrige: ({ db }) =>
    db.transaccion(() => {
      for (const { id } of db.listado("val_estado")) db.escribir("val_estado", { id, f_presenta: null });
      for (const { id } of db.listado("cobros")) db.borrar("cobros", id);
    }),
  anota: (sesion, hechos) => escribir(sesion, "bitacora", { hechos }),
  cobra: (sesion, importe) =>
    escribir(sesion, "cobros", {
      per: 1,
      concepto: "Valorización",
      importe: Number(importe),
      estado: "Confirmado",
    }),
};
const mes = ({ sesion: { db } }: Persona): string =>
  [
    db.obtener("avances", "v")!.cant,
    ...db.listado("cierres").map(({ per, neto }) => `cierre ${per} con ${neto}`),
    ...db
      .listado("val_estado")
      .flatMap(({ f_presenta }) => (f_presenta ? `presentado el ${f_presenta.at(-1)}` : [])),
    ...db.listado("cobros").map(({ importe }) => `cobrado ${importe}`),
    ...db.listado("costos").map(({ importe }) => `gastado ${importe}`),
  ].join(", ");

it.each<[caso: string, guion: string, termina: string[]]>([
  [
    "quien no sabía que se presentó no lo reabre",
    "Ana cierra 1, Ana sube, Beto sube, Ana presenta 2, Ana sube, Beto reabre 1, Beto escribe 7",
    [
      "5, cierre 1 con 5, presentado el 2",
      "Beto lee Avances P: Cantidad 7.00",
      "Beto lee Cierres Período 1: El período Abierto",
    ],
  ],
  [
    "ni lo cierra otra vez",
    "Ana cierra 1, Ana sube, Beto sube, Ana cobra 5, Ana sube, Beto reabre 1, Beto escribe 7, Beto cierra 1",
    [
      "5, cierre 1 con 5, cobrado 5",
      "Beto lee Avances P: Cantidad 7.00",
      "Beto lee Cierres Período 1: El período Abierto",
      "Beto lee Cierres Período 1: Neto a pagar 7.00",
    ],
  ],
  [
    "quien lo presentó sin saber que otro lo reabrió lo lee",
    "Ana cierra 1, Ana sube, Beto sube, Ana presenta 2, Beto reabre 1, Beto escribe 7, Beto sube",
    ["7", "Ana lee Trámite de las valorizaciones Período 1: La fila, Período 1, Presentación 02/04/2026"],
  ],
  [
    "o que lo cerró otra vez",
    "Ana cierra 1, Ana sube, Beto sube, Ana presenta 2, Beto reabre 1, Beto escribe 7, Beto cierra 1, Beto sube",
    [
      "7, cierre 1 con 7",
      "Ana lee Trámite de las valorizaciones Período 1: La fila, Período 1, Presentación 02/04/2026",
    ],
  ],
  [
    "de dos que lo presentan con importes distintos queda lo del primero que sube",
    "Ana cierra 1, Ana sube, Beto sube, Ana presenta 2, Beto reabre 1, Beto escribe 7, Beto cierra 1, Beto presenta 3, Beto sube",
    [
      "7, cierre 1 con 7, presentado el 3",
      "Ana lee Trámite de las valorizaciones Período 1: Presentación 02/04/2026",
    ],
  ],
  [
    "quien cierra y presenta el que otro cerró antes lo lee",
    "Beto escribe 7, Beto cierra 1, Beto sube, Ana cierra 1, Ana presenta 2",
    [
      "7, cierre 1 con 7",
      "Ana lee Cierres Período 1: Neto a pagar 5.00",
      "Ana lee Trámite de las valorizaciones Período 1: La fila, Período 1, Presentación 02/04/2026",
    ],
  ],
  ["dos cierres iguales son uno", "Beto cierra 1, Ana cierra 1, Beto sube", ["5, cierre 1 con 5"]],
  [
    "el gasto que llega después se lee, para anotarlo como ajuste",
    "Beto gasta 850, Ana cierra 1, Ana sube",
    [
      "5, cierre 1 con 5",
      "Beto lee Costos CO-1: La fila, Fecha 20/03/2026, Tipo Material, Importe (sin IGV) 850.00",
    ],
  ],
  [
    "el cierre no vale sin la cantidad que otro ya había corregido",
    "Beto escribe 7, Beto sube, Ana cierra 1",
    ["7", "Ana lee Cierres Período 1: El período Cerrado, Neto a pagar 5.00"],
  ],
  [
    "ni el siguiente",
    "Beto escribe 7, Beto sube, Ana cierra 1, Ana cierra 2",
    [
      "7",
      "Ana lee Cierres Período 1: El período Cerrado, Neto a pagar 5.00",
      "Ana lee Cierres Período 2: El período Cerrado, Neto a pagar 0.00",
    ],
  ],
  [
    "el que se presentó sigue, aunque el servidor lo olvide y otro escriba antes en él",
    "Servidor respalda, Ana cierra 1, Ana presenta 2, Ana sube, Servidor vuelve, Beto escribe 7, Beto sube",
    ["5, cierre 1 con 5, presentado el 2", "Beto lee Avances P: Cantidad 7.00"],
  ],
  [
    "también si otro lo cierra antes con otra cantidad",
    "Servidor respalda, Ana cierra 1, Ana presenta 2, Ana sube, Servidor vuelve, Beto escribe 7, Beto cierra 1, Beto sube",
    [
      "7, cierre 1 con 7",
      "Ana lee Avances P: Cantidad 5.00",
      "Ana lee Cierres Período 1: Neto a pagar 5.00",
      "Ana lee Trámite de las valorizaciones Período 1: La fila, Período 1, Presentación 02/04/2026",
    ],
  ],
  [
    "el que se reabrió porque no llegó a presentarse sigue reabierto, aunque el servidor lo olvide",
    "Ana cierra 1, Ana sube, Beto sube, Servidor respalda, Ana reabre 1, Ana escribe 7, Ana sube, Servidor vuelve",
    ["7"],
  ],
  [
    "y como se cerró después",
    "Ana cierra 1, Ana sube, Beto sube, Servidor respalda, Ana reabre 1, Ana escribe 7, Ana cierra 1, Ana sube, Servidor vuelve",
    ["7, cierre 1 con 7"],
  ],
  [
    "también si para reabrirlo se corrigió su trámite",
    "Ana cierra 1, Ana presenta 2, Ana cobra 5, Ana sube, Beto sube, Servidor respalda, Ana corrige todo, Ana reabre 1, Ana escribe 7, Ana cierra 1, Ana sube, Servidor vuelve, Beto anota lluvia, Beto sube",
    ["7, cierre 1 con 7"],
  ],
  [
    "quien corrige su trámite y lo reabre lo sube aunque otro anotara algo entre tanto",
    "Ana cierra 1, Ana presenta 2, Ana sube, Beto sube, Ana corrige todo, Ana reabre 1, Ana escribe 7, Beto anota llueve, Beto sube",
    ["7"],
  ],
  [
    "pero no si otro lo presentó de nuevo",
    "Ana cierra 1, Ana presenta 2, Ana sube, Beto sube, Ana corrige todo, Ana reabre 1, Ana escribe 7, Beto presenta 3, Beto sube",
    [
      "5, cierre 1 con 5, presentado el 3",
      "Ana lee Avances P: Cantidad 7.00",
      "Ana lee Cierres Período 1: El período Abierto",
    ],
  ],
])("un mes que cierran dos: %s", async (_, guion, termina) => {
  const obra = await dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
    escribir(sesion, "avances", { id: "v", par: "P", fecha: "2026-03-10", cant: 5, estado: "Aprobado" });
  });
  let respaldo = obra.servidor.copiar();
  for (const paso of guion.split(", ")) {
    const [quien, que = "", cual = ""] = paso.split(" ");
    const persona = quien === "Ana" ? obra.ana : obra.beto;
    if (que === "respalda") respaldo = obra.servidor.copiar();
    else if (que === "vuelve") obra.servidor.restaurar(respaldo);
    else await obra.luego(() => (que === "sube" ? persona.subir() : PASOS[que]!(persona.sesion, cual)));
  }
  expect(await comoTermina(obra, mes)).toEqual(termina);
});
