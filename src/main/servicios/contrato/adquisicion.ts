// Qué materiales comprar y qué equipos usar cada mes, según el programa valorizado y los análisis de precios.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "../../../common/centimos";
import type { ObraSesion } from "../../db/sesion";
import { clave, numero, porId, texto } from "../filas";
import { calculoPropios } from "../presupuesto/presupuesto-adicional";
import { programadoPorPartida } from "./programa-calculo";

type TipoAdquisicion = "Material" | "Equipo";

export interface LineaAdquisicion {
  cod: string;
  desc: string;
  und: string;
  tipo: TipoAdquisicion;
  iu: string;
  /** Meses que se adelanta la compra de un material. */
  anticipo: number;
  /** Cantidad de cada mes, desde el primero. */
  meses: number[];
  /** Las mismas, sin redondear. */
  exactos: number[];
  total: number;
  /** Cantidad que pide el contrato vigente. */
  contrato: number;
  diferencia: number;
  /** Sin IGV. */
  precio: number | null;
  /** Solo al calcular por subpresupuesto; vacío si la partida no tiene. */
  subp?: string;
}

const esAdquisicion = (tipo: unknown): tipo is TipoAdquisicion => tipo === "Material" || tipo === "Equipo";
const DIAS_DEL_MES = 30;
const colador = new Intl.Collator("es");

export function calendarioAdquisicion(
  sesion: ObraSesion,
  r: ResultadoMotor,
  np: number,
  { porSubp = false } = {},
): LineaAdquisicion[] {
  const { db } = sesion;
  const programado = programadoPorPartida(sesion, r);
  const vigentes = porId(r.contrato);
  const recursos = new Map(db.listado("recursos").map(fila => [clave(fila.cod), fila]));
  const contrato = new Map(db.listado("contrato").map(fila => [clave(fila.cod), fila]));
  const aportes = new Map([...r.apu, ...calculoPropios(sesion, r).apu].map(({ id, aporte }) => [id, aporte]));

  const lineas = new Map<string, LineaAdquisicion & { enContrato: number }>();
  for (const { id, par, rec } of db.listado("apu")) {
    const recurso = recursos.get(clave(rec));
    const partida = clave(par) === "" ? undefined : contrato.get(clave(par));
    const aporte = aportes.get(id);
    if (!recurso || !partida?.pu || typeof aporte !== "number") continue;
    const { tipo } = recurso;
    if (!esAdquisicion(tipo) || clave(recurso.und) === "%MO") continue;

    const subp = porSubp ? clave(partida.subp) : "";
    const cual = `${subp}|${clave(rec)}`;
    let linea = lineas.get(cual);
    if (!linea) {
      linea = {
        cod: texto(recurso.cod),
        desc: texto(recurso.desc),
        und: texto(recurso.und),
        tipo,
        iu: texto(recurso.iu),
        anticipo: Math.ceil(Math.max(0, recurso.suministro_dias ?? 0) / DIAS_DEL_MES),
        meses: [],
        exactos: new Array<number>(np).fill(0),
        total: 0,
        contrato: 0,
        diferencia: 0,
        precio: numero(recurso.precio),
        ...(porSubp && { subp }),
        enContrato: 0,
      };
      lineas.set(cual, linea);
    }
    const antes = tipo === "Material" ? linea.anticipo : 0;
    const montos = programado.get(clave(par)) ?? [];
    for (let mes = 0; mes < Math.min(np, montos.length); mes++)
      linea.exactos[Math.max(0, mes - antes)]! += aporte * (montos[mes]! / partida.pu);
    linea.enContrato += aporte * (numero(vigentes.get(partida.id)?.cvig) ?? 0);
  }

  return [...lineas.values()]
    .map(({ enContrato, ...linea }) => {
      const total = linea.exactos.reduce((suma, cantidad) => suma + cantidad, 0);
      return {
        ...linea,
        meses: linea.exactos.map(importeVisible),
        total: importeVisible(total),
        contrato: importeVisible(enContrato),
        diferencia: importeVisible(total - enContrato),
      };
    })
    .sort(
      (a, b) =>
        colador.compare(a.subp ?? "", b.subp ?? "") ||
        colador.compare(a.tipo, b.tipo) ||
        colador.compare(a.cod, b.cod),
    );
}

/** Lo que cuesta lo que se compra; sin precio no se sabe. */
export const montoDe = ({ total, precio }: Pick<LineaAdquisicion, "total" | "precio">): number | null =>
  precio === null ? null : importeVisible(total * precio);
