// La liquidación del contrato (F-01): lo calculado, lo valorizado y lo pagado, su trámite y otros conceptos.
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { useEstado } from "../../nucleo/estado";
import { useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { BloqueGrilla } from "../../tabla/BloqueGrilla";
import { EsperaVista } from "../../tabla/EsperaVista";
import { Comparativo } from "./liq-contrato/Comparativo";
import { CuadroF01 } from "./liq-contrato/CuadroF01";
import { CuentaMancomunada } from "./liq-contrato/CuentaMancomunada";
import type { DatosLiquidacion } from "./liq-contrato/datos";
import { Conciliacion, SubpresupuestosF01 } from "./liq-contrato/Resumenes";
import { Tramite } from "./liq-contrato/Tramite";
import "./liquidacion.css";

const TITULO = "Liquidación del contrato";
/**
 * Values that a row added to the other concepts starts with. The keys have to match the columns of
 * liq_conceptos.
 */
const NUEVO_CONCEPTO = { a_favor: "Contratista", igv: "Sí" };

/**
 * Liquidacion is mounted once data and header are both present, so it and the blocks it feeds
 * receive a complete datos. Until then the waiting view shows the same title, with the error and a
 * way to reload.
 */
export function PantallaLiqContrato() {
  const { datos, error, recargar } = useVista("liq_contrato");
  const cabecera = useCabeceraVista(datos);
  // Cambian el símbolo de la moneda y el nombre del impuesto.
  useEstado(e => e.modoInternacional);
  // Called for the subscription, with its result unused, and placed before the early return so
  // that the order of hooks stays the same while loading and afterwards.
  useEstado(e => e.impuestoEtiqueta);
  if (!datos || !cabecera) return <EsperaVista titulo={TITULO} error={error} recargar={recargar} regla />;
  return <Liquidacion datos={datos} />;
}

function Liquidacion({ datos }: { datos: DatosLiquidacion }) {
  // f01.aplica decides how much of the F-01 is offered. When false, the Excel button is disabled
  // with f01.motivo as its tooltip, and the sub-budgets and the reconciliation are left out; the
  // other blocks are still drawn. The sub-budgets also need at least one entry in f01Subp.
  const { f01, f01Subp, conceptos } = datos;
  // The texts go by position, in the same order as on the inspection screen: RLGCP, RLCE, private
  // contract. The chosen one is inserted in the middle of a sentence of the help note, hence the
  // lower case and the missing full stop.
  const plazos = useTextoRegimen()(
    "presentar en 30 días, pronunciarse en 50 y responder en 15 (RLGCP 215.6)",
    "60 días o 1/10 del plazo, el mayor; 60 y 15 (RLCE 209)",
    "según el contrato",
  );
  return (
    <>
      <CabeceraPantalla titulo={TITULO} regla>
        <Boton variante="primario" icono="pdf" onClick={() => exportarPdf("liquidacion_contrato")}>
          Liquidación del contrato
        </Boton>
        <SeparadorCabecera />
        <Boton
          icono="xlsx"
          disabled={!f01.aplica}
          title={
            f01.aplica ? "F-01 con fórmulas, conciliación, comparativo y formatos F-02 a F-14" : f01.motivo
          }
          onClick={() => exportarXlsx("liquidacion_contrato")}
        >
          Excel (F-01)
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>
        Calculado: lo que corresponde según la liquidación (metrado final o inventario de la constatación,
        índices definitivos, amortización total de los adelantos, mayores gastos generales y costos directos,
        saldo de GG, incentivo, penalidades, mayor costo de la supervisión, intereses y otros conceptos).
        Valorizado: lo reconocido en las valorizaciones cerradas. Pagado: lo cobrado por concepto (Cobros).
        Plazos: {plazos}; si vencen en día inhábil, el primer hábil siguiente. El resultado interno está en
        «Liquidación».
      </NotaAyuda>
      <CuadroF01 datos={datos} />
      {f01.aplica && f01Subp.length > 0 && <SubpresupuestosF01 datos={datos} />}
      {f01.aplica && <Conciliacion datos={datos} />}
      <Tramite datos={datos} />
      <Comparativo datos={datos} />
      <BloqueGrilla
        titulo="Otros conceptos (con su artículo y documento)"
        tabla="liq_conceptos"
        filas={conceptos}
        filaNueva
        valoresNuevaFila={NUEVO_CONCEPTO}
        vacio="Sin otros conceptos. Lo que anote aquí pasa al F-01."
      />
      <CuentaMancomunada datos={datos} />
    </>
  );
}
