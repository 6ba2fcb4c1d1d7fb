// El presupuesto estimado frente al contrato, por concepto y por capítulo.

import { ROTULO_SIN_CAPITULO } from "@marevia/shared/metrados/agrupar";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { Bloque } from "../../../kit/Bloque";
import { CeldaNumero } from "../../../kit/Insignia";
import { unirPartes } from "../textos";
import { type ClavePie, type DatosPresupuesto, PIE, rotuloPie, type Valor } from "./datos";

/**
 * Gives back a bare array of cells, one for each value, so it has to sit directly inside a row
 * after the leading label cells. The position works as key because a row's values never change
 * number or order. Texts go through the same cell as numbers, which is how a dash or a reason gets
 * shown.
 */
const Importes = ({ valores }: { valores: readonly Valor[] }) =>
  valores.map((valor, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: las columnas son fijas.
    <td key={i} className="num">
      <CeldaNumero v={valor} />
    </td>
  ));

/**
 * Both tables share these four amount columns and pass only their own leading headings as
 * children. Their order is the order in which `frente` returns its values: estimate, original,
 * current, difference. Moving a heading here without moving the arguments there would put amounts
 * under the wrong title.
 */
const Encabezado = ({ children }: { children: React.ReactNode }) => (
  <thead>
    <tr>
      {children}
      <th className="num">Estimado</th>
      <th className="num" title="Contrato original">
        Original
      </th>
      <th className="num" title="Contrato vigente">
        Vigente
      </th>
      <th className="num" title="Contrato vigente menos estimado">
        Vig. – est.
      </th>
    </tr>
  </thead>
);

/**
 * Keys missing here give undefined, so those lines carry no class.
 */
const CLASE_LINEA: Partial<Record<ClavePie, string>> = { sub: "linea-fuerte", tot: "total" };

/**
 * Half a cent, the smallest amount that still rounds to 0.01: 0.004 counts as nothing, 0.005
 * counts.
 */
const CENTIMO = 0.005;
/**
 * The absolute value lets negative amounts count too, so -0.01 passes. A null or a text is not a
 * finite number and does not.
 */
const seVe = (valor: Valor) => esNumeroFinito(valor) && Math.abs(valor) >= CENTIMO;

interface PropsComparacion {
  presupuesto: DatosPresupuesto["presupuesto"];
  simbolo: string;
}

/**
 * Draws two tables from the same data, one by footer concept and one by chapter. The row without
 * chapter closes the second table even when its amounts are zero; `seVe` then decides whether it
 * stands out or stays faint.
 */
export function ComparacionContrato({ presupuesto, simbolo }: PropsComparacion) {
  const { estimado, original, vigente, diferencia, capitulos, sinCapitulo } = presupuesto;
  const { est, ori, vig, dif } = sinCapitulo;
  // Antes del contrato no hay con qué comparar, y un cero se leería como un monto.
  const conContrato = original.cd !== 0 || vigente.cd !== 0;
  // The estimate goes first and is never hidden; only the contract figures turn into dashes. With
  // both direct costs at 0, `frente(100, 0, 0, -100)` gives 100 and three dashes, so the -100 is
  // not read as a real gap. A direct cost that is a text or null differs from 0, so the values are
  // then shown as they come.
  const frente = (monto: Valor, ...delContrato: Valor[]) => [
    monto,
    ...delContrato.map(valor => (conContrato ? valor : "—")),
  ];
  return (
    <>
      <Bloque titulo="Estimado frente al contrato" simbolo={simbolo}>
        <div className="desborde">
          <table className="tabla tabla-importes">
            <Encabezado>
              <th>Concepto</th>
            </Encabezado>
            <tbody>
              {PIE.map(clave => (
                <tr key={clave} className={CLASE_LINEA[clave]}>
                  <td>{rotuloPie(clave)}</td>
                  <Importes
                    valores={frente(estimado[clave], original[clave], vigente[clave], diferencia[clave])}
                  />
                </tr>
              ))}
            </tbody>
          </table>
        </div>
        <p className="bloque-nota">
          Si un monto muestra «Revisar», falta configurar una tasa en Proyecto o hay partidas con
          observaciones (vea Partidas y APU y Revisión). Marevia no reemplaza los datos faltantes por cero.
        </p>
      </Bloque>
      <Bloque titulo="Capítulos" simbolo={simbolo}>
        <div className="desborde">
          <table className="tabla tabla-importes">
            <Encabezado>
              <th>Ítem</th>
              <th>Capítulo</th>
            </Encabezado>
            <tbody>
              {capitulos.map(({ subp, item, desc, ...montos }) => (
                <tr key={`${subp ?? ""}|${item}`}>
                  <td className="justa">{unirPartes(subp, item)}</td>
                  <td className="una-linea" title={desc}>
                    {desc}
                  </td>
                  <Importes valores={frente(montos.est, montos.ori, montos.vig, montos.dif)} />
                </tr>
              ))}
              <tr className={seVe(est) || seVe(ori) ? "est-err" : "linea-tenue"}>
                <td colSpan={2}>{ROTULO_SIN_CAPITULO}</td>
                <Importes valores={frente(est, ori, vig, dif)} />
              </tr>
            </tbody>
          </table>
        </div>
      </Bloque>
    </>
  );
}
