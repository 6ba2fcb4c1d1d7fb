// Qué datos de la obra usó un período al cerrarse: las reglas protegen esos y dejan completar los demás.
import type { Usado } from "@marevia/shared/cierres/bases";
import { mesAaaamm, mesDelPeriodo, periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { numero, texto, vacio } from "@marevia/shared/leer";
import { perDe } from "../compute/cerrados";
import { CAMPOS_KA } from "../compute/huellas";
import type { FilaEntrada } from "../entrada";
import type { FilaCalendario, ObraInput } from "../tipos";

type Filas = readonly FilaEntrada[];

const campos = (lista: string): readonly string[] => lista.split(" ");
const DE_INDICE = campos("valor valor2 valor3");
const ENLACES = campos("iu_dic25 iu_dic25_2 iu_dic25_3");
const DE_FACTOR = campos("factor factor_mo");
const DE_PENALIDAD = campos("tipo fecha per formula valor cant monto momento");
const DE_ADELANTO = campos("tipo fecha monto mono iam");
const DE_REGULARIZACION = campos("origen cobro monto");

const conValor = (filas: Filas, cuales: readonly string[]): { [id: string]: string[] } =>
  Object.fromEntries(filas.map(f => [f.id, cuales.filter(campo => !vacio(f[campo]))]));

const conMonto = (f: FilaEntrada): boolean => numero(f.monto) !== null;
const aprobada = (f: FilaEntrada): boolean => texto(f.estado) === "Aprobado";

/** El índice de un adelanto cuenta desde que algo se le amortiza o se le deduce. */
function camposDelMonomio(fila: FilaCalendario): string[] {
  const hubo = (...montos: readonly unknown[]) => montos.some(monto => (numero(monto) ?? 0) !== 0);
  return [
    ...ENLACES,
    ...(hubo(fila.adir, fila.ddir) ? CAMPOS_KA.directo : []),
    ...(hubo(fila.amat, fila.dmat) ? CAMPOS_KA.materiales : []),
    ...(hubo(fila.aav, fila.dav) ? CAMPOS_KA.avance : []),
  ];
}

function delReajuste(input: ObraInput, fila: FilaCalendario): Usado {
  const mes = mesDelPeriodo(input.proyecto.inicio, fila.per) ?? 0;
  const publicados = input.factoresInei.filter(f => (mesAaaamm(f.mes) ?? mes + 1) <= mes);
  return {
    reajuste_monomio: conValor(input.reajusteMonomios, camposDelMonomio(fila)),
    reajuste_indice: conValor(
      input.reajusteIndices.filter(f => perDe(f) === fila.per),
      DE_INDICE,
    ),
    factores_inei: conValor(publicados, DE_FACTOR),
  };
}

export function usadoAlCerrar(input: ObraInput, fila: FilaCalendario): Usado {
  const { per } = fila;
  const pagado = (a: FilaEntrada) => (periodoDeFecha(input.proyecto.inicio, a.fecha) ?? per + 1) <= per;
  const usado: Usado = {
    ...(texto(input.proyecto.reaj) === "Sí" && delReajuste(input, fila)),
    penalidades: conValor(
      input.penalidades.filter(p => p.per === per && conMonto(p) && texto(p.momento) !== "Liquidación"),
      DE_PENALIDAD,
    ),
    adelantos: conValor(
      input.adelantos.filter(a => texto(a.tipo) === "Materiales" && conMonto(a) && pagado(a)),
      DE_ADELANTO,
    ),
    regularizaciones: conValor(
      input.regularizaciones.filter(r => r.cobro === per && conMonto(r)),
      DE_REGULARIZACION,
    ),
    contrato: conValor(
      input.contrato.filter(f => aprobada(f) && texto(f.origen) === "Adicional"),
      [],
    ),
    modificaciones: conValor(input.modificaciones.filter(aprobada), []),
  };
  return Object.fromEntries(Object.entries(usado).filter(([, filas]) => Object.keys(filas).length > 0));
}
