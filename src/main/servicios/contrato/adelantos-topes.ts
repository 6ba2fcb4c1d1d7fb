// Cuánto puede adelantar la entidad según el régimen y el sistema de entrega.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { normaliza } from "@marevia/shared/base/leer";
import type { Fila } from "@marevia/shared/catalogo";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { clave, type Lectura, numero, type Proyecto, texto } from "../filas";
import { todosSubpresupuestos } from "../presupuesto/subpresupuestos-filas";
import { detalleExceso, excesoTopeMonomioMateriales } from "./adelantos-monomio";
import { observar, type Reglas } from "./observar";
import type { TIPOS_ADELANTO } from "./tipos-adelanto";

export type Adelantos = readonly Readonly<Fila<"adelantos">>[];
/**
 * The keys come from the list of advance types, so a type added there forces its total to be
 * supplied here.
 */
export type TotalesAdelanto = Readonly<Record<(typeof TIPOS_ADELANTO)[number]["tipo"], number>>;

/**
 * A row without an amount adds 0, and an empty register gives 0.
 */
export const sumaDeAdelantos = (filas: Adelantos): number =>
  importeVisible(filas.reduce((suma, { monto }) => suma + (monto ?? 0), 0));

export const esDisenoYObra = ({ entrega }: Proyecto): boolean => entrega === "Diseño y construcción";
/**
 * Half a cent of margin keeps decimal noise from rejecting an advance that equals its cap: over
 * 200.00, 200.004 passes and 200.01 does not.
 */
export const excede = (monto: number, tope: number): boolean => monto > tope + 0.005;

// ——— Diseño y construcción ———

interface Componentes {
  /** Sin IGV. */
  diseno: number;
  obra: number;
}

/** El subtotal se reparte como el costo directo de los subpresupuestos de diseño y de obra. */
function componentesDisenoYObra(sesion: Lectura, subtotal: number, proyecto: Proyecto): Componentes {
  // The answer whenever the split cannot be made: the whole subtotal is work and design is 0.
  // `topesDisenoYObra` reads that 0 as design not yet defined.
  const todo = { diseno: 0, obra: subtotal };
  if (!esDisenoYObra(proyecto)) return todo;
  const conCodigo = todosSubpresupuestos(sesion).filter(({ cod }) => clave(cod) !== "");
  // The design part is recognised by its description, which must begin with the whole word once
  // normalized: "Diseño de obra" qualifies and "Obra y diseño" does not.
  const deDiseno = new Set(
    conCodigo.filter(({ desc }) => /^diseno\b/.test(normaliza(texto(desc)))).map(({ cod }) => clave(cod)),
  );
  // With no design, or with nothing else, there are no two parts to share between.
  if (deDiseno.size === 0 || deDiseno.size === conCodigo.length) return todo;
  let total = 0;
  let diseno = 0;
  for (const { origen, cbase, pu, subp } of sesion.db.listado("contrato")) {
    // The subtotal being shared is that of the original contract, so additional items must not
    // alter the proportion.
    if (origen === "Adicional") continue;
    const monto = (cbase ?? 0) * (pu ?? 0);
    total += monto;
    if (deDiseno.has(clave(subp))) diseno += monto;
  }
  // Also keeps the division below from a total of 0.
  if (diseno <= 0 || total <= diseno) return todo;
  // With a subtotal of 1200 and 100 of design in a direct cost of 1000, design gets 120 and work
  // 1080. Work is the remainder, so the two parts add up to the subtotal.
  const parte = importeVisible((subtotal * diseno) / total);
  return { diseno: parte, obra: importeVisible(Math.max(0, subtotal - parte)) };
}

type Destino = "diseno" | "obra";

/** Lo que su documento dice que paga un adelanto directo. */
function destinoDe({ sust }: Adelantos[number]): Destino | null {
  // In brackets the word may be followed by anything, as in "[Obra] contrato 3". Without them the
  // whole document must be the word, alone or after "adelanto de"; "obra contrato 3" gives null.
  const documento = normaliza(texto(sust));
  const [, entreCorchetes, solo] =
    /^(?:\[(diseno|obra)\]|(?:adelanto de )?(diseno|obra)$)/.exec(documento) ?? [];
  return ((entreCorchetes ?? solo) as Destino | undefined) ?? null;
}

// ——— Los topes, en el orden en que se examinan ———

const NO_SE_APLICA = "no se aplica a Proyecto. Corrija el registro.";

/**
 * `totales` must be the sums of `registro`: the design and build caps subtract rows of one from
 * the other.
 */
interface Caso {
  proyecto: Proyecto;
  registro: Adelantos;
  totales: TotalesAdelanto;
}

/** Lo que pasa de su límite; cada regla dice el adelanto, la base del tope y su norma. */
const regla = (
  cual: string,
  monto: number,
  parte: number,
  base: number,
  deQue: string,
  norma: string,
): Reglas[number] => {
  // The cap is rounded before comparing, so the decision uses the same figure that the text shows:
  // 20 % of 1000 is 200.00. The text is built even when the limit is respected; the first element
  // decides whether it applies.
  const tope = importeVisible(base * parte);
  return [
    excede(monto, tope),
    `${cual} (${f2(monto)} sin IGV) supera el ${parte * 100} % del ${deQue} sin IGV (${f2(tope)}; ${norma}): ${NO_SE_APLICA}`,
  ];
};

/**
 * All caps here share one base, the original contract. Materials are limited in any version,
 * direct and progress advances just from version 2.
 */
function topesSoloConstruccion({ proyecto, totales }: Caso, v2: boolean, subtotal: number): Reglas {
  const comun = (cual: string, monto: number, parte: number, norma: string) =>
    regla(`El adelanto ${cual} del registro`, monto, parte, subtotal, "contrato original", norma);
  return [
    comun("para materiales", totales.Materiales, 0.2, cita(proyecto, "RLGCP 178.3 b", "RLCE 180 b")),
    ...(v2
      ? [
          comun("directo", totales.Directo, 0.1, cita(proyecto, "RLGCP 178.3 b", "RLCE 180 a")),
          comun("por avance", totales.Avance, 0.1, "RLGCP 178.3 b y 178.5"),
        ]
      : []),
  ];
}

function topesDisenoYObra({ proyecto, registro, totales }: Caso, { diseno, obra }: Componentes): Reglas {
  const directos = registro.filter(({ tipo }) => tipo === "Directo");
  // The fault to look for depends on whether design has an amount. If it has, a direct advance
  // must say what it pays; if not, none may claim to pay design.
  const sinDestino = directos.find(fila => (diseno > 0 ? !destinoDe(fila) : destinoDe(fila) === "diseno"));
  const paraDiseno = sumaDeAdelantos(directos.filter(fila => destinoDe(fila) === "diseno"));
  // Taken as the remainder, so a direct advance without a stated purpose would count as work; the
  // first rule below reports that case before the amounts matter.
  const paraObra = importeVisible(totales.Directo - paraDiseno);
  // With 120 of design and 1080 of work the joint cap is 36 + 108 = 144. With design at 0 it comes
  // down to 10 % of the work.
  const juntos = importeVisible(0.3 * diseno + 0.1 * obra);
  const detalle =
    diseno > 0
      ? `30 % en diseño + 10 % en obra = ${f2(juntos)}`
      : `10 % del monto de la obra del expediente aprobado = ${f2(juntos)}`;
  const en = "En diseño y construcción, el adelanto";
  const expediente = "monto de la obra del expediente aprobado";
  // The missing purpose goes first because the separate caps rest on it. Those two are left out
  // while design is 0, and then the joint cap is what limits the direct advances.
  return [
    [
      sinDestino,
      diseno > 0
        ? "Indique [Diseño] u [Obra] al inicio del documento de cada adelanto directo."
        : "Defina primero el subpresupuesto de diseño.",
    ],
    ...(diseno > 0
      ? [
          regla(
            `${en} directo para diseño`,
            paraDiseno,
            0.3,
            diseno,
            "componente de diseño",
            "RLGCP 178.3 c",
          ),
          regla(
            `${en} directo para ejecución de obra`,
            paraObra,
            0.1,
            obra,
            "monto de la obra",
            "RLGCP 178.3 c",
          ),
        ]
      : []),
    [
      excede(totales.Directo, juntos),
      `${en} directo del registro (${f2(totales.Directo)} sin IGV) supera el tope legal (${detalle}; RLGCP 178.3 c): ${NO_SE_APLICA}`,
    ],
    regla(
      `${en} para materiales del registro`,
      totales.Materiales,
      0.2,
      obra,
      expediente,
      cita(proyecto, "RLGCP 178.3 c", "RLCE 180 b"),
    ),
    regla(`${en} por avance del registro`, totales.Avance, 0.1, obra, expediente, "RLGCP 178.3 c y 178.5"),
  ];
}

/** Por qué el registro no se puede aplicar; null si respeta todos los topes. */
export function excesoDelRegistro(sesion: Lectura, r: ResultadoMotor | null, caso: Caso): string | null {
  const { proyecto, registro, totales } = caso;
  const v2 = proyecto.version_calculo === "2";
  // Kept apart from the percentage caps because it needs no budget: it applies even when there is
  // no engine result.
  const porAvance: Reglas[number] = [
    v2 && proyecto.regimen === "Ley 30225" && totales.Avance > 0,
    `El adelanto por avance (${f2(totales.Avance)} sin IGV) no está permitido en la Ley 30225 (RLCE 180: solo prevé adelanto directo hasta el 10 % y para materiales hasta el 20 %): ${NO_SE_APLICA}`,
  ];
  // A missing result or subtotal becomes 0, which skips the percentage caps below instead of
  // rejecting every advance against a cap of 0.
  const subtotal = numero(r?.presupuesto.original.sub) ?? 0;
  const reglas: Reglas[number][] = [porAvance];
  if (r && esPublico(proyecto) && subtotal > 0) {
    // A design and build work of an earlier version gets no percentage cap from here.
    if (!esDisenoYObra(proyecto)) reglas.push(...topesSoloConstruccion(caso, v2, subtotal));
    else if (v2) reglas.push(...topesDisenoYObra(caso, componentesDisenoYObra(sesion, subtotal, proyecto)));
    const materiales = registro.filter(({ tipo }) => tipo === "Materiales");
    // An empty list does not end this check: `pagosDe` then takes the materials amount written in
    // Proyecto as a single payment.
    const exceso = v2 ? excesoTopeMonomioMateriales(sesion, r, materiales, proyecto) : null;
    // The excess is already decided, hence the fixed `true`. It is added last, after the general
    // caps.
    if (exceso)
      reglas.push([
        true,
        `El adelanto para materiales asignado al monomio ${exceso.mono} (${f2(exceso.monto)} sin IGV) supera el tope máximo de su elemento representativo (${detalleExceso(exceso, "")}): ${NO_SE_APLICA}`,
      ]);
  }
  // `observar` answers "OK" when no rule applies; callers get null instead, so any text they
  // receive is a reason to refuse.
  const motivo = observar(reglas);
  return motivo === "OK" ? null : motivo;
}
