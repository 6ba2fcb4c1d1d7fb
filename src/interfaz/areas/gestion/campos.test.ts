/*
 * Checks the forms of the works area along their whole path: the values they open with, the
 * messages that stop them and the data they finally send. It also covers the options offered in
 * lists and the text filter of the records table. Tests that need a document build one with
 * GestionDePrueba. Those about editing depend on the order of their steps: the form takes its
 * values first, the record changes behind it, and only then are the shown, current and typed
 * values compared.
 */
import { actividadDePrueba, GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { CAMPOS_G, TABLAS_G } from "@marevia/shared/gestion/modelo-tablas";
import { expect, test } from "vitest";
import {
  CAMPOS_COLECCION,
  campoRegistro,
  camposMovimiento,
  datosEscritos,
  escritoPorOtro,
  fueraDeLista,
  validarFormularioRegistro,
  valoresIniciales,
} from "./campos";
import { opcionesDe } from "./rotulos";
import { filtrarRegistros } from "./TablaRegistros";

// Ties the forms to the model in both directions: a field added to one and not to the other fails
// here, with the table's name in the message.
test("cada formulario pide lo que el modelo lee de quien lo llena", () => {
  // Los del cronograma se editan en su diagrama.
  const delDiagrama =
    /^(?:sinRestriccion|projectUID|resumen|padre|orden|minutoInicio|.*Real|avanceDuracion|restante)$/;
  for (const tabla of TABLAS_G) {
    // Fields marked fijo are not asked for in a form, so they are left out of the comparison.
    const propios = Object.entries(CAMPOS_G[tabla])
      .filter(([clave, campo]) => !("fijo" in campo) && !delDiagrama.test(clave))
      .map(([clave]) => clave);
    expect(CAMPOS_COLECCION[tabla].map(({ k }) => k).sort(), tabla).toEqual(propios.sort());
  }
});

// What has already happened takes today's date even before the works start; a restriction is
// planned, so it takes the start date.
test.each([
  ["guardar", "partes", "2026-03-10"],
  ["movimiento", undefined, "2026-03-10"],
  ["guardar", "restricciones", "2026-04-01"],
])("%s %s se fecha el %s si la obra aún no empieza", (accion, tabla, fecha) => {
  const campos = [campoRegistro("fecha", "Fecha", { t: "date" })];
  const momento = { hoy: "2026-03-10", inicioObra: "2026-04-01" };
  expect(valoresIniciales({ campos, datos: {}, accion, tabla }, momento)).toEqual({ fecha });
});

// The record's data is laid over the defaults, so id and estado survive although the purchase form
// does not ask for them, and only the absent fields open empty.
test("un registro que se edita conserva sus valores y los que no se piden", () => {
  const pedido = {
    campos: CAMPOS_COLECCION.compras,
    datos: { id: "c1", estado: "Aprobada", cantidad: 4 },
    accion: "guardar",
  };
  expect(valoresIniciales(pedido, { hoy: LUNES, inicioObra: "" })).toEqual({
    ...{ id: "c1", estado: "Aprobada", cantidad: 4 },
    ...{ cotizacion: "", documento: "" },
  });
});

// Three versions of the record meet here: the one shown on opening, the one stored now and the one
// typed.
test("al editar se envía lo escrito, y lo que otro guardó mientras tanto queda", () => {
  const { obra, actividad: crear } = GestionDePrueba.conBase();
  const base = {
    codigo: "S1",
    proveedor: "Andes",
    actividad: crear("A1"),
    unidad: "m3",
    cantidad: 10,
    precio: 1000,
  };
  const id = obra.guardar("subcontratos", { ...base, avance: 8, pagado: 0, documento: "Contrato 1" });
  // A copy, so that the later save does not alter what the form believes it showed.
  const pedido = {
    campos: CAMPOS_COLECCION.subcontratos,
    datos: { ...obra.g.subcontratos[0]! },
    accion: "guardar",
    tabla: "subcontratos" as const,
  };
  const valores = valoresIniciales(pedido, { hoy: LUNES, inicioObra: "" });
  // Plays the other person, who saves a payment after the form took its values.
  obra.operar("guardar", { id, pagado: 4000 }, "subcontratos");
  const datos = datosEscritos(pedido, { ...valores, proveedor: "Andes SAC" }, obra.g);
  // pagado is not sent, since it was not touched here; sending its old 0 would erase the 4000.
  expect(datos).toEqual({ id, proveedor: "Andes SAC" });
  const escritos = { ...valores, proveedor: "Andes SAC", pagado: 3000 };
  // pagado was 0, is now 4000 and 3000 was typed, so the stored value is reported. proveedor is
  // still as it was shown, so there is nothing to warn about.
  expect(["pagado", "proveedor"].map(k => escritoPorOtro(obra.g, pedido, escritos, k))).toEqual([
    4000,
    undefined,
  ]);
  // También donde no se escribió: el formulario sigue mostrando lo de antes.
  expect(escritoPorOtro(obra.g, pedido, valores, "pagado")).toBe(4000);
  // Saving the partial data must keep both changes: the new name and the other person's payment.
  obra.operar("guardar", datos, "subcontratos");
  expect(obra.g.subcontratos[0]).toMatchObject({ ...base, proveedor: "Andes SAC", pagado: 4000 });
});

test("la actividad que otra persona quitó con su formulario abierto vuelve entera al guardarla", () => {
  const { obra, actividad: planear } = GestionDePrueba.conBase();
  planear("A1");
  const actividad = { ...obra.g.actividades[0]! };
  const pedido = {
    campos: CAMPOS_COLECCION.actividades,
    datos: actividad,
    accion: "guardar",
    tabla: "actividades" as const,
  };
  const valores = { ...valoresIniciales(pedido, { hoy: LUNES, inicioObra: "" }), nombre: "Otra" };
  // Planning with an empty list removes the activity while its form is still open.
  obra.operar("planificar", { actividades: [], config: obra.g.config });
  // With no stored record to complete a partial change, datosEscritos sends everything; with just
  // the name, the duration and quantity would be lost.
  obra.operar("guardar", datosEscritos(pedido, valores, obra.g), "actividades");
  expect(obra.g.actividades).toMatchObject([{ codigo: "A1", nombre: "Otra", duracion: 1, cantidad: 100 }]);
});

test("una operación que pide todos sus datos lleva como está ahora lo que no se escribió", () => {
  const { g } = GestionDePrueba.conBase().obra;
  const pedido = {
    campos: ["causa", "accion"].map(k => campoRegistro(k, k)),
    datos: { id: "c1", causa: "Lluvia", accion: "" },
    accion: "causa",
    // Stands for the current state of the data, which differs from datos in both fields.
    vigente: () => ({ causa: "Falta de acero", accion: "Pedir antes" }),
  };
  const valores = { ...pedido.datos, causa: "Paro" };
  // The action is not "guardar", so all fields travel: causa as typed and accion, left untouched,
  // with its current value instead of the empty one shown.
  expect(datosEscritos(pedido, valores, g)).toEqual({ id: "c1", causa: "Paro", accion: "Pedir antes" });
  expect(escritoPorOtro(g, pedido, valores, "causa")).toBe("Falta de acero");
});

test("se dice de una vez todo lo que falta, en su orden", () => {
  const campos = [
    campoRegistro("nota", "Nota", { opcional: true }),
    campoRegistro("equipo", "Equipo", { ref: "equipos", opcional: true }),
    campoRegistro("frente", "Frente", { ref: "frentes" }),
    campoRegistro("cantidad", "Cantidad", { t: "number" }),
    campoRegistro("motivo", "Motivo"),
    campoRegistro("si", "Confirmo", { t: "checkbox", valor: "x1" }),
  ];
  // equipo is absent on purpose: it is optional, so the base values must pass. A quantity of 0
  // passes too, as this field has no sinCero.
  const bien = { nota: "", frente: "f", cantidad: 0, motivo: "Lluvia", si: "x1" };
  // Each case is a change over the valid values followed by the messages expected, in field order;
  // the first changes nothing and expects none.
  const casos = [
    [{}],
    [
      { equipo: fueraDeLista("Grúa") },
      '"Grúa" no está en la lista. Seleccione una opción en «Equipo» o déjelo vacío. Lo que falte se agrega en Operación y registros de campo → Equipos.',
    ],
    [
      { frente: "", cantidad: "" },
      "Seleccione una opción en «Frente».",
      "Ingrese un valor numérico en «Cantidad».",
    ],
    [{ cantidad: "12 kg" }, "Ingrese un valor numérico en «Cantidad»."],
    [{ cantidad: -1 }, "«Cantidad» no puede ser negativo."],
    [{ motivo: "  " }, "Complete el campo obligatorio «Motivo»."],
    [{ si: "x0" }, "Confirme la casilla «Confirmo» para continuar."],
  ] as const;
  for (const [cambio, ...mensajes] of casos) {
    expect([...validarFormularioRegistro(campos, { ...bien, ...cambio }).values()]).toEqual(mensajes);
  }
});

// An untouched price opens empty and not as 0, because it is not a desdeCero field, so validation
// can tell a forgotten price from a free one.
test("un precio que nadie escribió no es cero; el que se escribe, sí", () => {
  const { g } = GestionDePrueba.conBase().obra;
  const { cotizaciones, subcontratos } = CAMPOS_COLECCION;
  for (const todos of [cotizaciones, subcontratos, camposMovimiento("Inicial", g)]) {
    const campos = todos.filter(({ k }) => k === "precio");
    const valores = valoresIniciales(
      { campos, datos: {}, accion: "guardar" },
      { hoy: LUNES, inicioObra: "" },
    );
    expect(validarFormularioRegistro(campos, valores).get("precio")).toMatch(
      "Ingrese un valor numérico en «",
    );
    expect(validarFormularioRegistro(campos, { precio: 0 }).size).toBe(0);
  }
});

// Activities and purchases carry their own sinCero text. The quantity of a report has none, so 0
// is accepted and get returns undefined.
test("una cantidad en cero se responde en su campo, salvo en un parte sin producción", () => {
  const responde = ({ actividades, compras, partes }: typeof CAMPOS_COLECCION) =>
    [actividades, compras, partes].map(campos =>
      validarFormularioRegistro(
        campos.filter(({ k }) => k === "cantidad"),
        { cantidad: 0 },
      ).get("cantidad"),
    );
  expect(responde(CAMPOS_COLECCION)).toEqual([
    "Escriba en «Cantidad» cuánto hace esta actividad. Si otras ya toman toda la partida, réstelo de ellas; si no avanza la partida, como un curado, quite su código y mídala en su propia unidad.",
    "Escriba en «Cantidad» un número mayor que cero.",
    undefined,
  ]);
});

test("solo se ofrece corregir un movimiento que lo admite, y todo registro ofrecido se distingue", () => {
  const { obra, actividad, material, almacen, responsable } = GestionDePrueba.conBase();
  const tarea = actividad("A1");
  const comun = { material, almacen, actividad: tarea, fecha: LUNES, documento: "Vale" };
  // The document text is built from the data, so that movements of the same kind can be told apart
  // by their labels.
  const mover = (tipo: string, datos: object) =>
    obra.operar("movimiento", { ...comun, tipo, documento: JSON.stringify(datos), ...datos });
  const entrada = mover("Inicial", { cantidad: 100, precio: 20 });
  const salida = mover("Salida", { cantidad: 30 });
  const devuelta = mover("Salida", { cantidad: 10 });
  // Returns 4 of 10: there are 6 left to return, so this issue is still offered for another
  // return, but no longer for a reversal.
  mover("Devolución", { cantidad: 4, referencia: devuelta });
  // Returns the whole issue of 5, which must then disappear from both lists.
  mover("Devolución", { cantidad: 5, referencia: mover("Salida", { cantidad: 5 }) });
  const ofrecidos = (tipo: "Devolución" | "Reversión") =>
    camposMovimiento(tipo, obra.g)[0]!.opciones!.map(({ v }) => v);
  expect(ofrecidos("Devolución")).toEqual([devuelta, salida]);
  // The returns themselves are not offered either: what remains is the issue without returns and
  // the initial entry.
  expect(ofrecidos("Reversión")).toEqual([salida, entrada]);
  // A summary activity is put first to check that it is not offered as an option.
  const actividades = [actividadDePrueba("P", { resumen: true }), ...obra.g.actividades];
  expect(opcionesDe({ ...obra.g, actividades }, "actividades").map(({ v }) => v)).toEqual([tarea]);

  // The last two requests are identical in all they hold, so their labels must differ by something
  // else.
  for (const cantidad of [5, 8, 8]) {
    obra.guardar("requerimientos", { ...comun, cantidad, hasta: LUNES, responsable });
  }
  const rotulos = opcionesDe(obra.g, "requerimientos").map(({ l }) => l);
  expect(new Set(rotulos).size, "ni dos pedidos iguales se leen igual").toBe(3);
});

test("un registro se halla por lo que guarda y por los nombres que la tabla muestra", () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  actividad("A1", { nombre: "Encofrado de losa" });
  actividad("B2");
  // The check on codigo is for the types: not every table's records have that field.
  const halladas = (filtro: string) =>
    filtrarRegistros(obra.g, "actividades", filtro).map(r => "codigo" in r && r.codigo);
  // Capitals and accents make no difference, even an accent that the stored name does not have.
  expect(halladas("ENCÓFRADO")).toEqual(["A1"]);
  expect(halladas("torre a")).toEqual(["A1", "B2"]);
  // A date is found as the table writes it, with the day first.
  expect(halladas("02/03/2026")).toEqual(["A1", "B2"]);
  expect(halladas("sótano")).toEqual([]);
});
