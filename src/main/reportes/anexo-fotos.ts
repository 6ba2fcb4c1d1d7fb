// Las fotos que la galería vinculó a un documento, al final de su informe.
import { texto } from "@marevia/shared/base/leer";
import { ambitoValorizacion } from "../servicios/ejecucion/valorizaciones-independientes-ambito";
import type { FotoPanel } from "../servicios/galeria/reportes";
import { fotosPanel, fotosVinculadas } from "../servicios/galeria/reportes";
import { fotosDocumento, fotosEnOtroEquipo } from "../servicios/galeria/vinculos";
import type { TipoReporte } from "./claves";
import type { CtxReporte } from "./contexto";
import { hojasFotos } from "./fotos";
import { seccion } from "./piezas";

type Contexto = Pick<CtxReporte, "sesion" | "resultado" | "opciones" | "fotos">;

const corte = ({ resultado }: Contexto): number => Number(resultado().config.corte) || 1;
const delMes = (documento: "informe" | "valorizacion") => (c: Contexto) => ({
  documento,
  per: corte(c),
  registro: "",
});

const DOCUMENTO = {
  valorizacion: delMes("valorizacion"),
  informe: delMes("informe"),
  cuaderno: ({ sesion, opciones }: Contexto) => ({
    documento: "bitacora" as const,
    per: 0,
    registro: sesion.db.listado("bitacora").find(({ ref }) => texto(ref) === texto(opciones.ref))?.id ?? "",
  }),
};

function hojas(c: Contexto, fotos: readonly FotoPanel[]): string {
  c.fotos.push(...fotos);
  return hojasFotos(fotos);
}

export function anexoFotos(clave: TipoReporte, c: Contexto): string {
  if (!Object.hasOwn(DOCUMENTO, clave)) return "";
  const destino = DOCUMENTO[clave as keyof typeof DOCUMENTO](c);
  const fotos = fotosVinculadas(c.sesion, destino);
  return fotos.length > 0 ? seccion("Registro fotográfico", hojas(c, fotos), "anexo-fotos") : "";
}

/** Por qué el informe del mes sale sin sus fotos, si pueden estar en otro equipo. */
export const avisoFotos = (clave: TipoReporte, c: Contexto): string =>
  clave === "valorizacion" || clave === "informe" ? fotosEnOtroEquipo(c.sesion, DOCUMENTO[clave](c)) : "";

/**
 * Las vistas fotográficas del expediente para el SEACE; vacías mientras el período no tenga ninguna. Cada
 * valorización lleva las de sus partidas y las que no nombran ninguna.
 */
export function panelValorizacion(c: Contexto): string {
  const destino = DOCUMENTO.valorizacion(c);
  const ambito = ambitoValorizacion(c.sesion, c.resultado(), c.opciones.bloque);
  const delPeriodo = fotosDocumento(c.sesion, destino);
  const suyas = new Set(
    delPeriodo.flatMap(({ id, par }) => (!par || ambito?.deLaPartida(par) !== null ? [id] : [])),
  );
  if (delPeriodo.length === 0) return "";
  if (suyas.size === 0) return "<p>Ninguna foto del período es de las partidas de esta valorización.</p>";
  const fotos = fotosPanel(c.sesion, { destino }).filter(({ id }) => suyas.has(id));
  return hojas(
    c,
    fotos.map((foto, i) => ({ ...foto, n: i + 1 })),
  );
}
