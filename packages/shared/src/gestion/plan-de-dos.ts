// Lo que una persona cambió del plan, sobre el que otra cambió entre tanto: vale si no tocaron lo mismo.
import { ErrorUsuario } from "../base/errores";
import { type PlanGestion, porId } from "./modelo";
import type { ActividadGestion } from "./modelo-tablas";

/** Un campo vacío y uno que no está dicen lo mismo. */
const igual = (a: unknown, b: unknown): boolean => JSON.stringify(a || "") === JSON.stringify(b || "");

/** Nulo si los dos cambiaron un mismo campo. */
function juntarCampos<R extends object>(antes: R, suyo: R, ahora: R): R | null {
  const campos = Object.keys({ ...antes, ...suyo }) as (keyof R)[];
  const cambiados = campos.filter(campo => !igual(antes[campo], suyo[campo]));
  const chocan = cambiados.some(
    campo => !igual(antes[campo], ahora[campo]) && !igual(suyo[campo], ahora[campo]),
  );
  return chocan
    ? null
    : { ...ahora, ...Object.fromEntries(cambiados.map(campo => [campo, suyo[campo]] as const)) };
}

export type PlanPropuesto = Pick<PlanGestion, "actividades"> & Partial<Pick<PlanGestion, "config">>;

/** `antes` es el plan con que se preparó `propuesto`. */
export function sobrePlanDeHoy<P extends PlanPropuesto>(
  antes: PlanGestion,
  propuesto: P,
  ahora: PlanGestion,
): P {
  const exigir = <R>(junto: R | null | false, que: string): R => {
    if (junto) return junto;
    throw new ErrorUsuario(
      `Otra persona cambió ${que} mientras usted lo preparaba. Vuelva, vea cómo quedó y repita su cambio si todavía corresponde.`,
    );
  };
  const [previas, suyas, vigentes] = [antes, propuesto, ahora].map(({ actividades }) => porId(actividades));
  const nombrar = ({ codigo, nombre }: ActividadGestion) => `«${codigo} · ${nombre}»`;
  const mias = propuesto.actividades.flatMap(suya => {
    const [previa, una] = [previas!.get(suya.id), vigentes!.get(suya.id)];
    if (previa && una) return exigir(juntarCampos(previa, suya, una), nombrar(una));
    // La que otro quitó sigue quitada, si aquí no se cambió.
    return previa ? exigir(igual(previa, suya) && [], nombrar(suya)) : suya;
  });
  const otras = ahora.actividades.filter(({ id }) => !suyas!.has(id));
  const nuevas = otras.flatMap(una => {
    const previa = previas!.get(una.id);
    return previa ? exigir(igual(previa, una) && [], nombrar(una)) : una;
  });
  return {
    ...propuesto,
    actividades: [...mias, ...nuevas],
    ...(propuesto.config && {
      config: exigir(juntarCampos(antes.config, propuesto.config, ahora.config), "el calendario de la obra"),
    }),
  };
}
