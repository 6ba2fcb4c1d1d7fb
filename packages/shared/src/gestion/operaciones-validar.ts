// Lo que todo documento cumple después de una operación. Cada comprobación se repite solo si cambió lo que lee.
import { importeVisible } from "../base/centimos";
import { addDays } from "../base/dates";
import { ErrorUsuario } from "../base/errores";
import { memorizar } from "../base/memorizar";
import { cronograma } from "./cronograma";
import { buscar, type DocumentoGestion, deId, exigirIdsUnicas, LIMITES_G, porId } from "./modelo";
import { inventario } from "./modelo-almacen";
import { type ColisionCodigos, colisionesCodigos } from "./modelo-codigos";
import { redondear } from "./modelo-lectores";
import { totalesPorActividad } from "./modelo-partes";
import { NOMBRES_G, type RegistroG, TABLAS_G, type TablaG } from "./modelo-tablas";

type Lista<T extends TablaG> = readonly RegistroG<T>[];

const necesidadesUnicas = memorizar((necesidades: Lista<"necesidades">) => {
  // The line break keeps the three ids apart, so different triples cannot join into the same key.
  // A set smaller than the list means some triple is repeated.
  const claves = new Set(necesidades.map(n => `${n.actividad}\n${n.material}\n${n.almacen}`));
  if (claves.size < necesidades.length) {
    throw new ErrorUsuario("Edite la necesidad existente de ese material, actividad y almacén.");
  }
  return true;
});

const compromisosValidos = memorizar(
  (compromisos: Lista<"compromisos">, semanas: Lista<"semanas">, actividades: Lista<"actividades">) => {
    const [planes, tareas] = [porId(semanas), porId(actividades)];
    for (const c of compromisos) {
      const { inicio } = planes.get(c.semana) ?? buscar({ semanas }, "semanas", c.semana);
      const actividad = tareas.get(c.actividad) ?? buscar({ actividades }, "actividades", c.actividad);
      // Both ends are allowed: a plan starting on 2 March accepts 2 to 8 March and refuses the
      // 9th.
      if (c.hasta < inicio || c.hasta > addDays(inicio, 6)) {
        throw new ErrorUsuario("El compromiso debe terminar dentro de los siete días del plan.");
      }
      // This looks at one commitment at a time; their sum against the pending quantity is checked
      // when the plan is committed.
      if (c.cantidad > actividad.cantidad) {
        throw new ErrorUsuario("El compromiso supera la cantidad de la actividad.");
      }
    }
    return true;
  },
);

const produccionValida = memorizar((partes: Lista<"partes">, actividades: Lista<"actividades">) => {
  const producido = totalesPorActividad(partes);
  for (const { id, codigo, cantidad } of actividades) {
    // An activity without production counts as zero, and reaching the exact quantity is valid. For
    // 30, a total of 31 is refused.
    if (redondear(producido.get(id) ?? 0) > cantidad) {
      throw new ErrorUsuario(`La producción confirmada supera la cantidad de ${codigo}.`);
    }
  }
  return true;
});

const subcontratosValidos = memorizar((subcontratos: Lista<"subcontratos">) => {
  for (const { cantidad, precio, avance, pagado } of subcontratos) {
    // Keeps the contract value, multiplied by 100, within the range where integers are exact.
    // Payment and earned amount below go through the same rounding before they are compared, so a
    // hidden fraction cannot make an exact payment look excessive.
    const contratado = importeVisible(cantidad * precio) * 100;
    if (
      contratado > Number.MAX_SAFE_INTEGER ||
      avance > cantidad ||
      importeVisible(pagado) > importeVisible(avance * precio)
    ) {
      throw new ErrorUsuario("El avance o pago del subcontrato supera su alcance/conformidad registrada.");
    }
  }
  return true;
});

/** Los códigos que ya chocaban antes se admiten hasta que alguien los edite. */
function exigirCodigosUnicos(g: DocumentoGestion, previo: DocumentoGestion): void {
  // Without collisions now, the previous document need not be examined.
  const colisiones = colisionesCodigos(g);
  if (colisiones.length === 0) return;
  const heredadas = new Map(colisionesCodigos(previo).map(c => [`${c.tabla}\n${c.clave}`, c]));
  for (const colision of colisiones) exigirHeredada(colision, heredadas, previo);
}

/**
 * A record is let through if it was already in the same collision with the same id and the same
 * code. Two old records that clash can therefore still be edited in other fields, while a third
 * one joining them, or a change to another clashing spelling, is refused.
 */
function exigirHeredada(
  { tabla, clave, registros }: ColisionCodigos,
  heredadas: ReadonlyMap<string, ColisionCodigos>,
  previo: DocumentoGestion,
): void {
  const antes = heredadas.get(`${tabla}\n${clave}`)?.registros ?? [];
  const pendientes = registros.filter(r => !antes.some(a => a.id === r.id && a.codigo === r.codigo));
  if (pendientes.length === 0) return;
  const codigoPrevio = (id: string) =>
    (deId<{ readonly id: string }>(previo[tabla], id) as { codigo?: string } | undefined)?.codigo;
  // The message should name the code just typed, so a record whose code differs from before is
  // preferred; a new record has no previous code and qualifies. The list is not empty at this
  // point, which makes the fallback to its first element valid.
  const nuevo = pendientes.find(r => codigoPrevio(r.id) !== r.codigo) ?? pendientes[0]!;
  const otro = registros.find(r => r !== nuevo)!;
  throw new ErrorUsuario(
    `Código repetido en ${NOMBRES_G[tabla].mensaje}: «${nuevo.codigo}» coincide con «${otro.codigo}». Los códigos se comparan sin distinguir mayúsculas, espacios ni variantes de escritura; use uno distinto.`,
  );
}

/** Sin documento previo no se miran los códigos. */
export function validarGestion(g: DocumentoGestion, previo?: DocumentoGestion): void {
  // The results of these two calculations are discarded; here they matter for the errors they
  // raise.
  cronograma(g);
  inventario(g);
  // Ids are checked before the rules below, which index records by id: a duplicate would hide
  // another record in those maps.
  for (const tabla of TABLAS_G) {
    exigirIdsUnicas(g[tabla]);
    if (g[tabla].length > LIMITES_G.registros) {
      throw new ErrorUsuario(`Se alcanzó el límite de registros en ${tabla}.`);
    }
  }
  if (previo) exigirCodigosUnicos(g, previo);
  necesidadesUnicas(g.necesidades);
  compromisosValidos(g.compromisos, g.semanas, g.actividades);
  produccionValida(g.partes, g.actividades);
  subcontratosValidos(g.subcontratos);
}
