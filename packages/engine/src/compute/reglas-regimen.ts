// Lo que cada régimen de contratación cambia en el cálculo. Sin régimen registrado rigen las reglas públicas.
import { soloTexto } from "@marevia/shared/base/leer";
import { claveRegimen } from "@marevia/shared/norma/regimen";
import { eligio } from "../entrada";
import type { Ctx } from "./ctx";

/** Régimen «Privado» u «Otro»: manda el contrato. */
export const obraPrivada = (ctx: Ctx): boolean => claveRegimen(soloTexto(ctx.P.pRegimen)) === "Privado";

/** Los mayores metrados van sin gastos generales y lo valorizado por GG tiene tope. */
export const reglasGgPublicas = (ctx: Ctx): boolean =>
  !obraPrivada(ctx) || !eligio(ctx.input.proyecto, "gg_mm_priv", "Según contrato (CD × % GG)");

/** Un adicional puede llevar su propia utilidad. */
export const utilidadPropiaAplica = obraPrivada;

/** La entrada no viene de un libro de la edición anterior, que no conoce las bases de los índices. */
export const modeloActual = (ctx: Ctx): boolean => ctx.v2 || ctx.entradaIu1;
