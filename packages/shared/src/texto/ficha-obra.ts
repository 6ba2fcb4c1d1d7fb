// El lugar de la obra y quién la controla, como los nombran todos sus papeles.
import { soloTexto } from "../base/leer";

type Obra = { readonly [campo: string]: unknown } | null;

export const lugarDeObra = (obra: Obra): string =>
  soloTexto(obra?.ubic) || [obra?.dpto, obra?.prov, obra?.dist].map(soloTexto).filter(Boolean).join(" - ");

export const cargoControl = (obra: Obra, siNoEsInspector = "Supervisor / inspector"): string =>
  obra?.control_tipo === "Inspector" ? "Inspector de obra" : siNoEsInspector;
