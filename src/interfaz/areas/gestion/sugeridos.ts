// Lo que un formulario ya puede saber: nadie lo escribe dos veces.
import { addDays } from "@marevia/shared/base/dates";
import { calendarioPlan } from "@marevia/shared/gestion/cronograma-calendario";
import { lunesDeFecha } from "@marevia/shared/gestion/lps-calculos";
import { type DocumentoGestion, deId, porId } from "@marevia/shared/gestion/modelo";
import { porDevolver, porOrdenar, recibido, saldo } from "@marevia/shared/gestion/modelo-almacen";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { porHacer } from "@marevia/shared/gestion/modelo-partes";
import { fechaCorta } from "../../nucleo/formato";
import { recordado, recordar } from "../../nucleo/recordado";
import { primerDia } from "./actividad-nueva";
import { type CampoRegistro, esDeHoy, type Momento, type ValoresRegistro } from "./campos";
import type { PedidoEditor } from "./gestion";
import { cantidadGestion, opcionesDe, unirSi } from "./rotulos";

const id = (valores: ValoresRegistro, campo: string): string => String(valores[campo] ?? "");

export const porRecibir = (g: DocumentoGestion, compra: string): number =>
  Math.max(0, redondear((porId(g.compras).get(compra)?.cantidad ?? 0) - recibido(g, compra)));

const SEPARAN = ["material", "almacen", "actividad"] as const;
/** Lo que una actividad tiene separado se gasta primero, si no hay entre qué elegir. */
function reservaDe({ reservas }: DocumentoGestion, valores: ValoresRegistro): string {
  const suyas = reservas.filter(
    r => !r.cancelada && r.usada < r.cantidad && SEPARAN.every(k => r[k] === valores[k]),
  );
  return suyas.length === 1 ? suyas[0]!.id : "";
}

const ultimoLaborable = (g: DocumentoGestion, inicio: string): string => {
  const domingo = addDays(inicio, 6);
  return calendarioPlan(g).findLast(dia => dia >= inicio && dia <= domingo) ?? domingo;
};

/** Un parte se confirma si su fecha es de la semana de su compromiso. */
function enSuSemana(g: DocumentoGestion, semana: string, fecha: string): ValoresRegistro {
  const inicio = porId(g.semanas).get(semana)?.inicio;
  if (!inicio || !fecha || (fecha >= inicio && fecha <= addDays(inicio, 6))) return {};
  return { fecha: fecha < inicio ? inicio : ultimoLaborable(g, inicio) };
}

/** Lo que se sabe de otros campos al elegir un registro en uno; `valores` son los demás. */
export function derivados(
  g: DocumentoGestion,
  campo: string,
  elegido: unknown,
  valores: ValoresRegistro,
): ValoresRegistro {
  const suyo = String(elegido ?? "");
  const reserva = (SEPARAN as readonly string[]).includes(campo) && {
    reserva: reservaDe(g, { ...valores, [campo]: suyo }),
  };
  if (campo === "compra" && suyo) return { cantidad: porRecibir(g, suyo) };
  if (campo === "cotizacion") {
    const pedido = porId(g.requerimientos).get(porId(g.cotizaciones).get(suyo)?.requerimiento ?? "");
    return pedido ? { cantidad: porOrdenar(g, pedido) } : {};
  }
  if (campo === "compromiso") {
    const compromiso = porId(g.compromisos).get(suyo);
    if (!compromiso) return {};
    const { actividad, responsable, semana } = compromiso;
    return { actividad, responsable, ...enSuSemana(g, semana, id(valores, "fecha")) };
  }
  const semana = campo === "semana" && porId(g.semanas).get(suyo);
  if (semana) return { hasta: ultimoLaborable(g, semana.inicio) };
  const actividad = campo === "actividad" ? porId(g.actividades).get(suyo) : undefined;
  const compromiso = porId(g.compromisos).get(id(valores, "compromiso"));
  return {
    ...reserva,
    ...(actividad?.responsable && { responsable: actividad.responsable }),
    ...(actividad && "semana" in valores && { cantidad: actividad.cantidad ? porHacer(g, actividad) : 1 }),
    // El de otra actividad no la cuenta.
    ...(campo === "actividad" && compromiso && compromiso.actividad !== suyo && { compromiso: "" }),
  };
}

/** Son de otro registro elegido: si él cambia, ya no valen. */
const LIGADOS: ReadonlySet<string> = new Set(["reserva", "compromiso"]);

/** Lo que se llena solo al elegir en un campo: nunca lo que ya escribió alguien. */
export function completar(
  g: DocumentoGestion,
  { campos, escritos }: { campos: readonly CampoRegistro[]; escritos: ReadonlySet<string> },
  campo: string,
  elegido: unknown,
  valores: ValoresRegistro,
): ValoresRegistro {
  const sabidos = derivados(g, campo, elegido, valores);
  const libres = campos.filter(({ k }) => k in sabidos && (!escritos.has(k) || LIGADOS.has(k)));
  return Object.fromEntries(libres.map(({ k }) => [k, sabidos[k]]));
}

/** El plan que sigue al último: su lunes y su número. */
function semanaSiguiente({ semanas }: DocumentoGestion, hoy: string): ValoresRegistro {
  const siguientes = semanas.map(({ inicio }) => addDays(lunesDeFecha(inicio), 7));
  return {
    nombre: `Semana ${String(semanas.length + 1).padStart(2, "0")}`,
    inicio: [...siguientes, lunesDeFecha(hoy)].sort().at(-1),
  };
}

type Pedida = Pick<PedidoEditor, "accion" | "tabla" | "datos">;
const claveDe = ({ accion, tabla }: Pedida): string => `anterior:${accion}:${tabla ?? ""}`;
const NINGUNO = { hoy: "", datos: {} as ValoresRegistro };

/** Los datos del último vale o parte de hoy. */
function anterior(pedida: Pedida, hoy: string): ValoresRegistro {
  const ultimo = recordado(claveDe(pedida), NINGUNO);
  return ultimo.hoy === hoy ? ultimo.datos : {};
}

export function recordarAnterior(pedida: Pedida, hoy: string): void {
  // Una devolución no pregunta el almacén: sigue el del vale de antes.
  recordar(claveDe(pedida), { hoy, datos: { ...anterior(pedida, hoy), ...pedida.datos } });
}

/** Quien pasa un vale tras otro, o un parte tras otro, sigue en el mismo almacén y en la misma fecha. */
export function conLoAnterior(pedido: PedidoEditor, hoy: string): PedidoEditor {
  const { accion, tabla, datos, campos } = pedido;
  if (!esDeHoy(accion, tabla) || datos.id) return pedido;
  const previos = anterior(pedido, hoy);
  const siguen = campos.filter(({ k }) => (k === "almacen" || k === "fecha") && previos[k]);
  return { ...pedido, datos: { ...Object.fromEntries(siguen.map(({ k }) => [k, previos[k]])), ...datos } };
}

/** Antes del último movimiento no se admite otro: una obra de demostración los tiene después de su día. */
const ultimoMovimiento = ({ movimientos }: Pick<DocumentoGestion, "movimientos">, hoy: string): string =>
  [hoy, ...movimientos.map(({ fecha }) => fecha)].sort().at(-1)!;

function deSuLista(
  g: DocumentoGestion,
  { accion, tabla }: Pick<PedidoEditor, "accion" | "tabla">,
  { hoy, inicioObra }: Momento,
): ValoresRegistro {
  if (accion === "movimiento") return { fecha: ultimoMovimiento(g, hoy) };
  if (tabla === "semanas") return semanaSiguiente(g, hoy);
  if (tabla === "actividades") return { desde: primerDia(g, inicioObra), duracion: 1 };
  if (tabla === "compromisos")
    return {
      criterio: "Metrado ejecutado y verificado en campo",
      aceptacion: "Acuerdo de reunión semanal LPS",
    };
  // Cuándo entrega lo dice el proveedor.
  return tabla === "cotizaciones" ? { hasta: "" } : {};
}

/** Los valores con que se abre un registro nuevo; los pedidos mandan. */
export function sugeridos(
  g: DocumentoGestion,
  { campos, datos, accion, tabla }: PedidoEditor,
  { hoy, inicioObra }: Momento,
): ValoresRegistro {
  if (datos.id) return datos;
  const unicos = campos.flatMap(({ k, ref, opcional, sirve }) => {
    const todas = ref && !opcional ? opcionesDe(g, ref) : [];
    const opciones = sirve ? todas.filter(({ v }) => sirve(g, v, datos)) : todas;
    return opciones.length === 1 ? [[k, opciones[0]!.v] as const] : [];
  });
  const pedidos = { ...Object.fromEntries(unicos), ...datos };
  const conFecha = esDeHoy("", tabla) ? { fecha: hoy, ...pedidos } : pedidos;
  const propios = campos.filter(({ k }) => pedidos[k]).map(({ k }) => derivados(g, k, pedidos[k], conFecha));
  const deCampos = Object.assign(
    {},
    deSuLista(g, { accion, tabla }, { hoy, inicioObra }),
    ...propios,
  ) as ValoresRegistro;
  const pide = new Set(campos.map(({ k }) => k));
  const conLugar = Object.entries(deCampos).filter(([k]) => pide.has(k));
  return { ...Object.fromEntries(conLugar), ...pedidos };
}

function materialDe(g: DocumentoGestion, valores: ValoresRegistro): string {
  const original = deId(g.movimientos, id(valores, "referencia"));
  if (original) return original.material;
  const requerimiento =
    porId(g.compras).get(id(valores, "compra"))?.requerimiento ??
    porId(g.cotizaciones).get(id(valores, "cotizacion"))?.requerimiento;
  return id(valores, "material") || (porId(g.requerimientos).get(requerimiento ?? "")?.material ?? "");
}

/** Un movimiento no se anota antes que el último de su material en el mismo almacén. */
function ayudaFecha(g: DocumentoGestion, valores: ValoresRegistro): string {
  const material = materialDe(g, valores);
  const compra = porId(g.compras).get(id(valores, "compra"));
  const de =
    deId(g.movimientos, id(valores, "referencia")) ??
    porId(g.requerimientos).get(compra?.requerimiento ?? "");
  const lugares = [de?.almacen ?? id(valores, "almacen"), id(valores, "destino")].filter(Boolean);
  const suyos = g.movimientos.filter(
    m => m.material === material && (lugares.includes(m.almacen) || lugares.includes(m.destino)),
  );
  const ultimo = ultimoMovimiento({ movimientos: suyos }, "");
  return ultimo > id(valores, "fecha")
    ? `El último movimiento de este material es del ${fechaCorta(ultimo)}.`
    : "";
}

/**
 * Bajo una cantidad, en qué se mide y cuánto hay o falta; bajo un equipo, por qué no se puede usar; bajo una fecha, la
 * que importa.
 */
export function ayudaDeCampo(g: DocumentoGestion, { k }: CampoRegistro, valores: ValoresRegistro): string {
  if (k === "fecha" && "tipo" in valores) return ayudaFecha(g, valores);
  const pedido = k === "hasta" && porId(g.requerimientos).get(id(valores, "requerimiento"));
  if (pedido) return `Cuándo entrega el proveedor. Se pidió para el ${fechaCorta(pedido.hasta)}.`;
  const equipo = k === "equipo" && deId(g.equipos, id(valores, k));
  if (equipo && equipo.estado !== "Disponible")
    return `${unirSi(equipo.estado, equipo.observacion)}. Con él no se confirma el parte.`;
  if (k !== "cantidad" && k !== "cantidadCorregida") return "";
  const material = porId(g.materiales).get(materialDe(g, valores));
  if (material) {
    const { unidad } = material;
    const [compra, almacen] = [id(valores, "compra"), id(valores, "almacen")];
    const salida = deId(g.movimientos, id(valores, "referencia"));
    if (salida) return `${unidad} · por devolver ${cantidadGestion(porDevolver(g, salida))}`;
    const reserva = deId(g.reservas, id(valores, "reserva"));
    if (reserva)
      return `${unidad} · quedan ${cantidadGestion(redondear(reserva.cantidad - reserva.usada))} de la reserva`;
    if (compra) return `${unidad} · por recibir ${cantidadGestion(porRecibir(g, compra))}`;
    return almacen
      ? `${unidad} · disponible en el almacén ${cantidadGestion(saldo(g, material.id, almacen).disponible)}`
      : unidad;
  }
  const actividad = porId(g.actividades).get(id(valores, "actividad"));
  // Donde se pide un material, su unidad se sabe al elegirlo.
  return actividad && !("material" in valores)
    ? `${actividad.unidad} · quedan ${cantidadGestion(porHacer(g, actividad))} de ${cantidadGestion(actividad.cantidad)}`
    : "";
}
