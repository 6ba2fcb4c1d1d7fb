// Ana cierra un mes mientras Beto, sin conexión, corrige lo que se paga o se descuenta en él.
import { expect, it } from "vitest";
import { type DosPersonas, dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { anotarCuenta } from "../db/cuenta";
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
      motivo: "ana cerró antes ese período.",
      campos: [
        { campo: "Fecha de cierre", quedo: "05/04/2024", perdio: "08/04/2024" },
        { campo: "Responsable", quedo: "Ana", perdio: "Beto" },
        { campo: "Observación", quedo: "Con la planilla", perdio: "Falta la firma" },
      ],
    },
  ]);
});

it("quien cerró o miraba un mes lee lo que pasó con él en otro equipo", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(preparar);
  const lee = async (persona: Persona, hacer: () => unknown): Promise<string> => {
    luego(hacer);
    await luego((persona === ana ? beto : ana).subir);
    const avisos = avisosAlSincronizar(persona.sesion);
    const leidos = avisos(await luego(persona.subir), 1).map(([texto]) => texto);
    await alDia();
    return leidos.join("\n");
  };
  expect(await lee(beto, () => cerrar(ana))).toMatch(/^El período 1, que sigue a la vista, se cerró/);
  const reabrir = () => motorDe(ana).reabrirUltimo({ usuario: "Ana", motivo: "Falta una planilla" });
  expect(await lee(beto, reabrir)).toMatch(/^El período 1 se reabrió en otro equipo/);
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
    { campos, motivo: "ana cambió lo mismo: quedó lo suyo." },
  ]);
});
