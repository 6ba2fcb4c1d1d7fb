// Lo que la Revisión avisa de un contrato resuelto y de su inventario.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { clave, type Lectura, proyectoDe, texto } from "../filas";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { inventarioValorizado, montoDistinto, resolucionDe } from "./constatacion";
import { partidasVigentes } from "./metrado-final";

const CONSTATACION = "Constatación física e inventario";

/**
 * Limits how many rows a message names; the count it states still covers them all.
 */
const MAX = 5;

/**
 * Returns nothing unless the contract is resolved. Otherwise the checks run independently, each
 * adding at most one item, in the order they are written. revisar is used for data to be corrected
 * or completed, informar for consequences the user only has to know.
 */
export function controlesConstatacion(sesion: Lectura, r: ResultadoMotor): readonly ItemControl[] {
  const { resuelta, fecha, imputable, inventario, comoMetradoFinal } = resolucionDe(sesion);
  if (!resuelta) return [];
  const proyecto = proyectoDe(sesion);
  const filas: ItemControl[] = [];

  // Requires the date as well, since the inventory cannot be preloaded until the constatación has
  // one.
  if (fecha && inventario.length === 0)
    filas.push(
      revisar(
        `Resolución del contrato: la constatación física del ${fechaPe(fecha)} no tiene inventario valorizado; precárguelo desde el contrato y corríjalo con el acta (${cita(proyecto, "RLGCP 123.4", "RLCE 207.2", "según el contrato")}). Sin él, la liquidación toma el metrado valorizado`,
        0,
        "Inventario",
        CONSTATACION,
      ),
    );
  if (!imputable && esPublico(proyecto))
    filas.push(
      revisar(
        `Resolución del contrato: registre en el trámite de la liquidación a qué parte se atribuye la causa (con causa atribuible a la entidad, la liquidación reconoce el 50 % de la utilidad prevista sobre el saldo no ejecutado; ${cita(proyecto, "RLGCP 123.5", "RLCE 207.5")})`,
        "—",
        "Entidad o Contratista",
        "Liquidación",
      ),
    );

  // Rows with no code and a non-zero amount. A null amount counts as zero, so a material listed
  // without a value does not raise the notice.
  const sinPartida = inventarioValorizado(sesion).filas.filter(
    ({ cod, importe }) => texto(cod) === "" && (importe ?? 0) !== 0,
  ).length;
  // Skipped when the inventory does not act as the final metrado, as at suma alzada, where the
  // message would be untrue and the next notice explains the case.
  if (comoMetradoFinal && sinPartida > 0)
    filas.push(
      informar(
        `Inventario: ${sinPartida} ${segun(sinPartida, "fila sin partida (material, insumo o equipo) va", "filas sin partida (materiales, insumos o equipos) van")} en el acta, no en el metrado final de la liquidación`,
        sinPartida,
        "—",
        CONSTATACION,
      ),
    );

  if (proyecto?.sistema === "Suma alzada" && inventario.length > 0)
    filas.push(
      informar(
        "Contrato a suma alzada: la liquidación paga lo valorizado y no toma el inventario como metrado final. Si lo constatado difiere, registre la diferencia en «Otros conceptos» de la liquidación",
        "Suma alzada",
        "—",
        "Liquidación",
      ),
    );

  const escritos = inventario.filter(montoDistinto);
  if (escritos.length > 0) {
    // Falls back to the description, because materials and equipment have no partida code.
    const cuales = escritos.slice(0, MAX).map(({ cod, desc }) => texto(cod) || texto(desc));
    filas.push(
      revisar(
        `Inventario: ${escritos.length} ${segun(escritos.length, "fila tiene", "filas tienen")} un monto escrito distinto de metrado × PU (${cuales.join(", ")}): el acta y la liquidación usan metrado × PU; borre el monto de esas filas`,
        escritos.length,
        0,
        CONSTATACION,
      ),
    );
  }

  // Keyed by clave, so a code typed as "a" in the inventory still finds the contract price of A.
  const precios = new Map(partidasVigentes(sesion, r).map(({ cod, pu }) => [clave(cod), pu]));
  // Each row yields either one text or an empty array, which flatMap drops, so the length of the
  // result is the number of mismatches.
  const otroPu = inventario.flatMap(({ cod, pu }) => {
    const contractual = precios.get(clave(cod)) ?? null;
    // There is nothing to compare without a code, an inventory price or a contract price.
    // Differences under half a cent pass as rounding: 10.004 against 10 is accepted, while 11
    // against 10 is listed as "11.00 frente a 10.00".
    if (!texto(cod) || pu === null || contractual === null || Math.abs(pu - contractual) < 0.005) return [];
    return `${texto(cod)}: ${f2(pu)} frente a ${f2(contractual)}`;
  });
  if (otroPu.length > 0)
    filas.push(
      revisar(
        `Inventario: ${otroPu.length} ${segun(otroPu.length, "partida tiene", "partidas tienen")} un PU distinto del PU del contrato (${otroPu.slice(0, MAX).join("; ")}): la liquidación valoriza el metrado constatado con el PU del contrato; corrija el PU del inventario para que el acta coincida`,
        otroPu.length,
        0,
        CONSTATACION,
      ),
    );
  return filas;
}
