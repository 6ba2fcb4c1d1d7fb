import { describe, expect, it } from "vitest";
import { permisoDeRegistro, valorRegistro } from "./anotaciones";
import { type Caso, comprobar, type Obra } from "./obra-de-prueba";

const cerrada: Obra = {
  proyecto: [{ inicio: "2024-01-10", sistema: "Suma alzada" }],
  cierres: [{ per: 1, estado: "Cerrado" }],
  avances: [{ fecha: "2024-01-20", par: "C", estado: "Aprobado" }],
};

describe("documentos de modificación", () => {
  const obra: Obra = {
    ...cerrada,
    contrato: [
      { cod: "C", desc: "Losa", pu: 1, origen: "Adicional", doc: "AD-01", estado: "Aprobado" },
      { cod: "D", pu: 1, origen: "Adicional", doc: "AD-02", estado: "Aprobado" },
      { cod: "C", pu: 1, origen: "Adicional", doc: "AD-03", estado: "Aprobado" },
    ],
    modif_docs: [
      { cod: "AD-01", estado: "Aprobado" },
      { cod: "AD-02", estado: "Aprobado" },
      { cod: "AD-03", estado: "Anulado", motivo_anula: "Error" },
    ],
    modificaciones: [
      { tipo: "Deductivo", par: "D", cant: 1, doc: "AD-02", estado: "Aprobado" },
      { tipo: "Deductivo", par: "C", cant: 1, doc: "AD-01", estado: "Aprobado" },
    ],
  };
  const ANULAR = "Para anular un documento de modificación, registre el motivo";
  it.each<Caso>([
    ["anular sin motivo", "modif_docs", "1", { estado: "Anulado" }, ANULAR, "modif_docs"],
    ["anular con motivo", "modif_docs", "1", { estado: "Anulado", motivo_anula: "Laudo" }, null],
    ["desaprobar uno valorizado", "modif_docs", "1", { estado: "Borrador" }, "solo se anula", "modif_docs"],
    ["quitar su fila: vale lo que dicen sus partidas", "modif_docs", "1", null, null],
    ["desaprobar uno sin valorizar", "modif_docs", "2", { estado: "Borrador" }, null],
    ["renombrar uno aprobado", "modif_docs", "2", { cod: "AD-09" }, "lo citan por su código", "modif_docs"],
    ["revivir uno anulado", "modif_docs", "3", { estado: "Borrador" }, "su anulación queda", "modif_docs"],
    [
      "cambiar una fila valorizada",
      "modificaciones",
      "2",
      { cant: 2 },
      "sus filas no cambian de partida",
      "modificaciones",
    ],
    ["corregir su motivo", "modificaciones", "2", { motivo: "Replanteo" }, null],
    [
      "agregarle una fila aprobada",
      "modificaciones",
      null,
      { par: "D", doc: "ad-01", estado: "Aprobado" },
      "no se le agregan filas aprobadas",
      "modificaciones",
    ],
    [
      "agregarle una en borrador",
      "modificaciones",
      null,
      { par: "D", doc: "AD-01", estado: "Borrador" },
      null,
    ],
    ["corregir una de un documento sin valorizar", "modificaciones", "1", { cant: 2 }, null],
  ])("%s", (...caso) => comprobar(obra, caso));
});

describe("con un cierre que solo guardó sus cantidades", () => {
  const modificacion = (cant: number, doc: string) => ({
    ...{ num: doc, tipo: "Mayor metrado", par: "C", cant, doc, fecha: "2024-02-01", estado: "Aprobado" },
  });
  const obra: Obra = {
    ...cerrada,
    proyecto: [{ inicio: "2024-01-10", sistema: "Precios unitarios" }],
    cierre_detalle: [{ per: 1, cod: "C", cvig: 120, cacum: 10 }],
    contrato: [{ cod: "C", cbase: 100, pu: 1, origen: "Base", estado: "Aprobado" }],
    modificaciones: [modificacion(20, "MM-01"), modificacion(100, "MM-02")],
  };
  it.each<Caso>([
    ["lo que ya contenía", "modificaciones", "1", { cant: 2 }, "sus filas no cambian", "modificaciones"],
    ["lo que se aprobó después", "modificaciones", "2", { cant: 10 }, null],
  ])("%s", (...caso) => comprobar(obra, caso));
});

describe("días de los mayores gastos generales", () => {
  const obra: Obra = {
    ampliaciones: [
      { cod: "AP-01", estado: "Aprobada", dias_apr: 10 },
      { cod: "AP-02", estado: "Aprobada (ficta)", dias_sol: 5 },
      { cod: "AP-03", estado: "Denegada", dias_sol: 1 },
      { cod: "AP-04", estado: "Aprobada" },
      { cod: "AP-05", estado: "Aprobada (ficta)", dias_sol: 5, dias_apr: 30 },
      { cod: "AP-06", estado: "En trámite" },
      { cod: "AP-06", estado: "Aprobada", dias_apr: 5 },
      { cod: "AP-06", estado: "Aprobada", dias_apr: 8 },
    ],
    mcd: [{ ampliacion: "AP-03", estado: "Borrador" }],
    proyecto: [{ id: "proyecto", regimen: "Ley 32069" }],
    suspensiones: [{ cod: "SU-01", f_ini: "2024-02-25", f_reinicio: "2024-03-05" }],
    mgg: [
      { amp: "AP-01", origen: "Ampliación de plazo", dias: 8, estado: "Aprobado" },
      { amp: "AP-01", origen: "Ampliación de plazo", dias: 3, estado: "Borrador" },
    ],
  };
  const nuevo = (amp: string, origen: string | null, dias: number | null) => ({
    amp,
    origen,
    dias,
    estado: "Aprobado",
  });
  const SUSPENSION = "Suspensión por falta de pago (R 202.3)";
  it.each<Caso>([
    [
      "aprobar lo que pasa del tope",
      "mgg",
      "2",
      { estado: "Aprobado" },
      "de AP-01 acumulan 11 días y superan los 10",
    ],
    ["aprobar lo que alcanza", "mgg", "2", { estado: "Aprobado", dias: 2 }, null],
    ["reducir la ampliación", "ampliaciones", "1", { dias_apr: 7 }, "acumulan 8 días y superan los 7"],
    ["una ficta vale lo solicitado", "mgg", null, nuevo("ap-02", "Ampliación de plazo", 6), "superan los 5"],
    ["unos días escritos no la aumentan", "mgg", null, nuevo("AP-05", null, 6), "superan los 5"],
    ["sin días autorizados no hay tope", "mgg", null, nuevo("AP-04", "Ampliación de plazo", 6), null],
    ["los de una ampliación denegada", "mgg", null, nuevo("ap-03", null, 1), "AP-03 está «Denegada»"],
    ["sus costos directos", "mcd", "1", { estado: "Aprobado" }, "no hay mayores costos directos"],
    ["una suspensión, de fecha a fecha", "mgg", null, nuevo("SU-01", SUSPENSION, 10), "superan los 9"],
    [
      "sin origen es de la ampliación",
      "mgg",
      null,
      nuevo("AP-01", null, 3),
      "acumulan 11 días y superan los 10",
    ],
    ["sin días toma todos los de la ampliación", "mgg", null, nuevo("AP-01", null, null), "acumulan 18 días"],
    ["de las que llevan el mismo código", "mgg", null, nuevo("AP-06", null, 13), null],
    ["y no más que las dos", "mgg", null, nuevo("AP-06", null, 14), "superan los 13"],
    ["sin días y sin otro documento, los justos", "mgg", null, nuevo("AP-02", null, null), null],
  ])("%s", (...caso) => comprobar(obra, caso));
});

describe("programa", () => {
  const obra: Obra = {
    ...cerrada,
    programa: [{ par: "C", ini: 1, dur: 2 }],
    programa_version: [
      { cod: "V1", estado: "Aprobada", tipo: "Contractual" },
      { cod: "AC-1", estado: "Borrador", tipo: "Acelerado (R 207)", doc: "Asiento 4" },
    ],
  };
  const conActualizacion: Obra = {
    ...obra,
    programa_version: [{ cod: "V2", estado: "Borrador", tipo: "Actualizado por ampliación", doc: "AP-01" }],
  };
  it.each<Caso>([
    [
      "sin actualización en curso",
      "programa",
      "1",
      { dur: 3 },
      "el Programa vigente solo se cambia",
      "programa",
    ],
    ["reordenarlo", "programa", "1", { ord: 5 }, null],
    [
      "una versión nueva ya aprobada",
      "programa_version",
      null,
      { cod: "V3", estado: "Aprobada" },
      "no se registra ya",
      "programa_version",
    ],
    [
      "editar una aprobada",
      "programa_version",
      "1",
      { desde: 3 },
      "La versión V1 del programa está aprobada: no se edita.",
    ],
    ["borrarla", "programa_version", "1", null, "no se borra"],
    ["reemplazarla", "programa_version", "1", { estado: "Reemplazada" }, null],
    ["adjuntarle su sustento", "programa_version", "1", { sust: "R-5" }, null],
  ])("%s", (...caso) => comprobar(obra, caso));
  it("se edita mientras haya una actualización con su documento", () =>
    comprobar(conActualizacion, ["", "programa", "1", { dur: 3 }, null]));
});

it("a suma alzada no se aprueban mayores metrados", () => {
  const mayor = { tipo: "Mayor metrado", par: "C", doc: "MM-01" };
  comprobar(cerrada, [
    "",
    "modificaciones",
    null,
    { ...mayor, estado: "Aprobado" },
    "En un contrato a suma alzada",
  ]);
  comprobar(cerrada, ["", "modificaciones", null, { ...mayor, estado: "Borrador" }, null]);
});

it.each([
  [null, "(vacío)"],
  [5, "5"],
  [0.5, "0.50"],
  [0.04256789, "0.042568"],
  [" a \n b ", "a b"],
])("en el registro, %o se lee %s", (valor, leido) => expect(valorRegistro(valor)).toBe(leido));

it.each([
  [
    { accion: "Rectificar fórmula polinómica", doc: "Adenda 1" },
    { clase: "inicio", ambito: "formula", doc: "Adenda 1" },
  ],
  [{ accion: "Rectificar fórmula polinómica" }, null],
  [{ accion: "Corregir índice publicado: terminado" }, { clase: "fin", ambito: "indices" }],
  [
    {
      accion: "Cambio de parámetro del contrato (deshacer)",
      doc: "A",
      tabla: "proyecto",
      campo: "gg",
      despues: "0.10",
    },
    { clase: "cambio", tabla: "proyecto", campo: "gg", valor: "0.10" },
  ],
  [
    { accion: "Contrato: cambio con documento", doc: "A", tabla: "contrato" },
    { clase: "cambio", tabla: "contrato", campo: "*" },
  ],
  [{ accion: "Cierres: cambio con documento", doc: "A", tabla: "cierres" }, null],
])("el permiso de %o", (fila, permiso) =>
  expect(permisoDeRegistro({ id: "1", ord: 1, ...fila })).toEqual(permiso),
);
