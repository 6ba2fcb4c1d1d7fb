// «Aplicar a Proyecto»: lleva los totales del registro de adelantos a los parámetros con que se amortizan.
import { proyectoDelCierre } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { fieldOf } from "@marevia/shared/catalogo";
import { esAnotacionDeCierre } from "@marevia/shared/cierres/anotaciones";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { esFecha, fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conPermisoAcotado, permisoVigente } from "../../db/edicion/permisos";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import { numero, type Proyecto, proyectoDe, texto } from "../filas";
import { hecho, type Pedido, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { cierresCerrados } from "../periodos-cerrados";
import { proponerDevolucionRetencion } from "./adelantos-devolucion";
import { type Adelantos, excesoDelRegistro, sumaDeAdelantos, type TotalesAdelanto } from "./adelantos-topes";
import { TIPOS_ADELANTO, type TipoAdelanto } from "./tipos-adelanto";

interface Cambio {
  campo: string;
  valor: number | string;
}
/** Lo que cambia de un adelanto, con los pagos que lo forman, del primero al último. */
interface CambiosDeTipo {
  tipo: TipoAdelanto;
  pagos: Adelantos;
  cambios: readonly Cambio[];
}

export function aplicarAdelantos(
  sesion: ObraSesion,
  { op, confirmado }: Pedido,
  r: ResultadoMotor | null,
): RespuestaConfirmable {
  if (op === "devolucion") {
    if (!r) throw new ErrorUsuario("No hay cálculo de la obra.");
    return proponerDevolucionRetencion(sesion, r, confirmado === true);
  }
  const registro = sesion.db.listado("adelantos");
  if (registro.length === 0) throw new ErrorUsuario("Registre primero los adelantos.");
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const porTipo = TIPOS_ADELANTO.map(tipo => ({
    tipo,
    pagos: registro
      .filter(fila => fila.tipo === tipo.tipo)
      .toSorted((a, b) => (texto(a.fecha) < texto(b.fecha) ? -1 : Number(texto(a.fecha) > texto(b.fecha)))),
  }));
  const totales = Object.fromEntries(
    porTipo.map(({ tipo, pagos }) => [tipo.tipo, sumaDeAdelantos(pagos)]),
  ) as unknown as TotalesAdelanto;
  const exceso = excesoDelRegistro(sesion, r, { proyecto, registro, totales });
  if (exceso) throw new ErrorUsuario(exceso);

  // Lo que quedaría en cero por no estar en el registro se lee primero.
  const conCambios = porTipo
    .map(({ tipo, pagos }) => ({ tipo, pagos, cambios: cambiosDe(tipo, pagos, proyecto) }))
    .filter(({ cambios }) => cambios.length > 0)
    .sort((a, b) => Number(a.pagos.length > 0) - Number(b.pagos.length > 0));
  const cambios = conCambios.flatMap(suyos => suyos.cambios);
  if (cambios.length === 0) return hecho("Proyecto ya tiene los adelantos del registro.");

  const permiso = permisoDespuesDelCierre(sesion, proyecto, conCambios);
  if (confirmado !== true)
    return porConfirmar(
      `Se actualizan en Proyecto: ${cambios.map(describir).join("; ")}. Cambian las amortizaciones de los períodos abiertos; los cerrados no cambian.${permiso ? " No se deshace con Ctrl+Z: para volver atrás, corrija el registro y aplíquelo otra vez." : ""}${amortizaAntesDePagar(sesion, proyecto, conCambios)}`,
    );
  const fila = { id: "proyecto", ...Object.fromEntries(cambios.map(({ campo, valor }) => [campo, valor])) };
  const escribir = () =>
    sesion.editarVarias("Adelantos: aplicar a Proyecto", [{ tabla: "proyecto", filas: [fila] }]);
  if (permiso) conPermisoAcotado(sesion.db, { ...permiso, campos: cambios.map(c => c.campo) }, escribir);
  else escribir();
  return hecho("Adelantos aplicados a Proyecto.");
}

function cambiosDe({ campo, fecha, tipo }: TipoAdelanto, pagos: Adelantos, proyecto: Proyecto): Cambio[] {
  const cambios: Cambio[] = [];
  const total = sumaDeAdelantos(pagos);
  const guardado = numero(proyecto[campo]);
  if (total !== guardado && (pagos.length > 0 || guardado)) cambios.push({ campo, valor: total });
  const primera = pagos.find(pago => esFecha(pago.fecha))?.fecha;
  if (primera && primera !== texto(proyecto[fecha])) cambios.push({ campo: fecha, valor: primera });
  const mono = tipo === "Materiales" ? pagos[0]?.mono : null;
  if (mono && mono !== proyecto.mono_mat) cambios.push({ campo: "mono_mat", valor: mono });
  return cambios;
}

/** El cálculo amortiza el total desde el primer pago: un mes abierto no debe contar lo que se pagó después de él. */
function amortizaAntesDePagar(
  { db }: ObraSesion,
  { inicio }: Proyecto,
  conCambios: readonly CambiosDeTipo[],
): string {
  const abierto = Math.max(0, ...periodosCerrados(db)) + 1;
  const periodo = ({ fecha }: { readonly fecha: string | null }) => periodoDeFecha(inicio, fecha) ?? 0;
  const posteriores = conCambios.flatMap(({ tipo, pagos }) =>
    pagos.some(pago => periodo(pago) <= abierto)
      ? pagos.filter(pago => periodo(pago) > abierto).map(({ numero }) => nombrar(tipo, numero))
      : [],
  );
  const conAvance = () => db.listado("avances").some(avance => periodo(avance) === abierto);
  return posteriores.length > 0 && conAvance()
    ? ` El período ${abierto} sigue abierto y amortizaría también lo que se pagó después de él (${posteriores.join("; ")}): ciérrelo antes de aplicar.`
    : "";
}

function describir({ campo, valor }: Cambio): string {
  const escrito = campo === "mono_mat" ? valor : typeof valor === "number" ? f2(valor) : fechaPe(valor);
  return `«${fieldOf("proyecto", campo)?.label ?? campo}» = ${escrito}`;
}

// ——— Con períodos cerrados ———

const SIN_PAGOS = "Registro de adelantos (sin adelantos posteriores al último cierre)";
const nombrar = ({ tipo }: TipoAdelanto, numero: unknown): string =>
  `Adelanto ${tipo.toLowerCase()} N° ${texto(numero) || "(sin N°)"}`;

/** El documento con que esta misma operación anotó un cambio. */
const esDeEstaOperacion = (doc: unknown): boolean =>
  texto(doc) === SIN_PAGOS ||
  TIPOS_ADELANTO.some(({ tipo }) => texto(doc).startsWith(`Adelanto ${tipo.toLowerCase()} N° `));

/** El permiso con que se escribe; null si no hace falta ninguno. Se niega si cambia lo ya amortizado. */
function permisoDespuesDelCierre(
  sesion: ObraSesion,
  proyecto: Proyecto,
  conCambios: readonly CambiosDeTipo[],
): { doc: string; motivo: string } | null {
  const { db } = sesion;
  const ultimo = Math.max(0, ...periodosCerrados(db));
  if (ultimo === 0 || permisoVigente(db, "parametros")) return null;
  const yaCerrado = ({ fecha }: Adelantos[number]) => (periodoDeFecha(proyecto.inicio, fecha) ?? 0) <= ultimo;

  for (const { tipo, pagos, cambios } of conCambios) {
    const amortizable =
      montoDelCierre(sesion, proyecto, tipo, ultimo) ?? importeVisible(numero(proyecto[tipo.campo]) ?? 0);
    const intacto = sumaDeAdelantos(pagos.filter(yaCerrado)) === amortizable;
    const soloCompleta = cambios.every(
      ({ campo }) => campo === tipo.campo || !texto(proyecto[campo as "mono_mat"]),
    );
    if (!intacto || !soloCompleta)
      throw new ErrorUsuario(
        `Hay períodos cerrados (hasta el ${ultimo}): el adelanto ${tipo.tipo.toLowerCase()} del registro cambia lo que ya se amortizó. Solo se aplican los adelantos entregados después del último cierre; para corregir los anteriores use «Cambios contractuales…» en Proyecto con su documento.`,
      );
  }

  const documentos = conCambios
    .filter(({ tipo, cambios }) => cambios.some(({ campo }) => campo === tipo.campo || campo === tipo.fecha))
    .flatMap(({ tipo, pagos }) =>
      pagos
        .filter(pago => !yaCerrado(pago))
        .map(({ numero, fecha, sust, garantia }) =>
          [
            nombrar(tipo, numero),
            esFecha(fecha) ? ` del ${fechaPe(fecha)}` : "",
            texto(sust) && ` (${texto(sust)})`,
            texto(garantia) && `, garantía ${texto(garantia)}`,
          ].join(""),
        ),
    );
  return {
    doc: documentos.join("; ") || SIN_PAGOS,
    motivo: "Adelantos entregados después del último cierre",
  };
}

/**
 * Lo entregado como lo guardó el último cierre. Vale mientras solo esta operación lo haya aumentado después: los
 * pagos que siguen no cambian lo que el cierre amortizó.
 */
function montoDelCierre(
  sesion: ObraSesion,
  proyecto: Proyecto,
  { campo }: TipoAdelanto,
  ultimo: number,
): number | null {
  const cierre = cierresCerrados(sesion).get(ultimo);
  const entonces = cierre && proyectoDelCierre({ id: "proyecto", ord: 0, ...proyecto }, cierre);
  if (!entonces) return null;
  const registro = sesion.db.listado("registro");
  const alCerrar = registro.findLastIndex(({ accion, per }) => esAnotacionDeCierre(accion) && per === ultimo);
  const despues = registro.slice(alCerrar + 1).filter(f => f.tabla === "proyecto" && f.campo === campo);
  return despues.every(({ doc }) => esDeEstaOperacion(doc))
    ? importeVisible(numero(entonces[campo]) ?? 0)
    : null;
}
