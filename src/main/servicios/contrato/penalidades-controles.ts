// Lo que se advierte de las penalidades: datos que faltan, topes alcanzados y lo que queda por descontar.

import type { DetallePenalidades, FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { TOPE_ESCRITO } from "@marevia/shared/norma/penalidades";
import { enUnaNoPublica, regimenDe, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { liquidada } from "../cierre/liquidacion-contrato";
import { type Lectura, numero, type Proyecto, proyectoDe } from "../filas";
import { type ItemControl, informar, revisar, segun, sinGravedad } from "../item-control";
import {
  COMO_REFERENCIA,
  citaEnLiquidacion,
  conPenalidad,
  esPactada,
  estPenalidad,
  SIN_PACTAR,
} from "./penalidades";
import { montoPenalidad } from "./penalidades-montos";

const PENALIDADES = "Penalidades";
const PROYECTO = "Proyecto";

/** Las de la obra, cuando tiene alguna. */
interface Caso {
  proyecto: Proyecto;
  detalle: DetallePenalidades;
  /** Importe con su moneda. */
  dinero(importe: number): string;
  mora: number;
  otras: number;
  hay: boolean;
}

function hayPenalidad({ db }: Lectura, proyecto: Proyecto): boolean {
  const registradas = [proyecto.dias_atraso, proyecto.otras_pen, proyecto.dias_mora_rec];
  return (
    db.listado("penalidades").length > 0 ||
    registradas.some(dato => (numero(dato) ?? 0) > 0) ||
    proyecto.obra_atrasada === "Sí"
  );
}

export function controlesPenalidades(sesion: Lectura, r: ResultadoMotor): readonly ItemControl[] {
  const proyecto = proyectoDe(sesion) ?? {};
  const incompletas = sesion.db.listado("penalidades").flatMap(fila => {
    const estado = estPenalidad(sesion, fila);
    if (estado === "OK") return [];
    const cual = fila.supuesto || fila.tipo || "";
    const falta = sinGravedad(estado, ["Revisar", "Falta"]);
    return revisar(`Penalidad «${cual}»: ${falta}`, montoPenalidad(sesion, fila), "OK", PENALIDADES);
  });
  const { penalidades: detalle, valores } = r.liquidacion;
  const hay = hayPenalidad(sesion, proyecto);
  if (!detalle) return hay ? [...incompletas, SIN_CALCULO] : incompletas;

  const mora = numero(valores.penalidadMora) ?? 0;
  const otras = numero(valores.otrasPenalidades) ?? 0;
  const caso: Caso = {
    ...{ proyecto, detalle, mora, otras },
    dinero: importe => `${simboloMoneda(proyecto)} ${f2(importe)}`,
    hay: hay || mora > 0 || otras > 0,
  };
  // Liquidado, ya no hay contrato que resolver.
  const alTope = liquidada(sesion) ? [] : topes(caso);
  return [...incompletas, ...alTope, ...pactada(caso), ...antesDelIgv(caso), ...periodos(caso, r)];
}

const SIN_CALCULO = revisar(
  "La versión de cálculo 1 no calcula penalidades (mora ni otras): use «Migrar a la versión 2» en Proyecto",
  "Versión 1",
  "Versión 2",
  PROYECTO,
);

// ——— Topes ———

const alcanza = (monto: number, tope: number): boolean => monto >= tope - 0.005;

function topes({ proyecto, detalle, dinero, mora, otras, hay }: Caso): ItemControl[] {
  const tope = numero(detalle.tope) ?? 0;
  if (tope <= 0) return [];
  const aviso = (texto: string, monto: number, limite = tope) =>
    revisar(texto, r2(monto), `< ${f2(limite)}`, PENALIDADES);
  const juntas = hay && alcanza(mora + otras, tope);
  switch (regimenDe(proyecto)) {
    case "Ley 30225": {
      const topeOtras = detalle.topeOtras ?? tope;
      const llego = (cual: string, limite: number) =>
        `${cual} a su monto máximo (${TOPE_ESCRITO} del monto vigente, ${dinero(limite)}): la entidad puede resolver el contrato (RLCE 164.1 b)`;
      return [
        ...(mora > 0 && alcanza(mora, tope) ? [aviso(llego("La penalidad por mora llegó", tope), mora)] : []),
        ...(topeOtras > 0 && otras > 0 && alcanza(otras, topeOtras)
          ? [aviso(llego("Las otras penalidades llegaron", topeOtras), otras, topeOtras)]
          : []),
      ];
    }
    case "Ley 32069":
      return juntas
        ? [
            aviso(
              `Las penalidades llegaron al tope del ${TOPE_ESCRITO} del monto vigente (${dinero(tope)}): la entidad puede resolver el contrato (RLGCP 122.2)`,
              mora + otras,
            ),
          ]
        : [];
    case "Privado":
    case "Otro": {
      const cual = detalle.topePrograma
        ? `del ${TOPE_ESCRITO} del monto vigente (criterio del programa)`
        : `pactado (${porcentaje(detalle.topePct, 0, 2)} del monto vigente)`;
      return juntas
        ? [
            aviso(
              `Las penalidades llegaron al tope ${cual}, ${dinero(tope)}: revise lo que dice el contrato sobre su resolución`,
              mora + otras,
            ),
          ]
        : [];
    }
    default:
      return [];
  }
}

// ——— Lo pactado en un contrato que no es del Estado ———

function pactada({ proyecto, detalle, hay }: Caso): ItemControl[] {
  if (!["Privado", "Otro"].includes(regimenDe(proyecto))) return [];
  const { regla, valor, topePrograma } = detalle;
  const items: ItemControl[] = [];
  if (regla === SIN_PACTAR && hay)
    items.push(
      revisar(
        `${rotuloNoPublico(proyecto)}: registre en Proyecto la penalidad por mora pactada en el contrato («Penalidad por mora pactada (régimen Privado u Otro)»). Mientras no la registre, Marevia usa la fórmula y el tope de la Ley 32069 como referencia`,
        "Sin registrar",
        "Pactada",
        PROYECTO,
      ),
    );
  else if (regla === COMO_REFERENCIA && hay)
    items.push(
      informar(
        `${enUnaNoPublica(proyecto)}, la penalidad es la del contrato: Marevia usa la fórmula y el tope de la Ley 32069 como referencia, como se registró en Proyecto`,
        regla,
        "Pactado",
        PENALIDADES,
      ),
    );
  else if (esPactada(regla) && valor === null)
    items.push(
      revisar(
        `Penalidad pactada «${regla}»: falta el valor en Proyecto («Penalidad pactada: importe por día o por mil del monto por día»). Sin él, la penalidad por mora queda con error`,
        null,
        "> 0",
        PROYECTO,
      ),
    );
  if (esPactada(regla) && topePrograma)
    items.push(
      revisar(
        `No registró el tope pactado de las penalidades: Marevia aplica el ${TOPE_ESCRITO} del monto vigente (criterio del programa). Regístrelo en Proyecto si el contrato fija otro`,
        null,
        "Tope pactado",
        PROYECTO,
      ),
    );
  return items;
}

const antesDelIgv = ({ detalle, hay }: Caso): ItemControl[] =>
  detalle.antesIgv && hay
    ? [
        informar(
          "La penalidad se descuenta antes del IGV: reduce el subtotal y el IGV de la valorización (y, en la liquidación, el saldo con su IGV). La norma no lo regula: es un criterio; confírmelo con su contador",
          conImpuesto("Antes del IGV"),
          "—",
          PROYECTO,
        ),
      ]
    : [];

// ——— Lo que cada período deja para la liquidación ———

const periodos = (caso: Caso, { calendario }: ResultadoMotor): ItemControl[] =>
  calendario.filter(conPenalidad).flatMap(periodo => pendientesDe(caso, periodo));

function pendientesDe({ proyecto, dinero }: Caso, periodo: FilaCalendario): ItemControl[] {
  const cerrado = periodo.estado === "Cerrado";
  const cual = `Período ${periodo.per}${cerrado ? " (cerrado)" : ""}`;
  const final = `se descuentan en la liquidación (${citaEnLiquidacion(proyecto)})`;
  const dias = cerrado ? (numero(periodo.diasNoDesc) ?? 0) : 0;
  const otras = cerrado ? (numero(periodo.otrasNoDesc) ?? 0) : 0;
  const resto = numero(periodo.penPend) ?? 0;
  const casos: readonly (readonly [hay: boolean, valor: number, texto: string])[] = [
    [
      dias > 0,
      dias,
      `${dias} ${segun(dias, "día", "días")} de atraso no descontados en su valorización; ${final}`,
    ],
    [
      otras > 0.004,
      r2(otras),
      `${dinero(otras)} de otras penalidades registradas después del cierre; ${final}`,
    ],
    [
      resto > 0.004,
      r2(resto),
      `${dinero(resto)} de la penalidad no caben en su valorización (después de la retención, la detracción y la retención del IGV); ${final}`,
    ],
  ];
  return casos.flatMap(([hay, valor, texto]) =>
    hay ? [informar(`${cual}: ${texto}`, valor, 0, PENALIDADES)] : [],
  );
}
