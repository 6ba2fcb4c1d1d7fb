// El reajuste de precios: la fórmula polinómica del contrato, sus índices y el K de cada período.
import { useMemo } from "react";
import { Boton } from "../../kit/Boton";
import { BotonIa } from "../../kit/BotonIa";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { Insignia } from "../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { useFormulaElegida } from "../../kit/useFormulaElegida";
import { pedirIa, useEstado } from "../../nucleo/estado";
import { usePermisoEdicion, useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { cargarBoletines, completarIndices, enlazarBase, importarIndices } from "./reajuste/acciones";
import { BloqueFactores } from "./reajuste/BloqueFactores";
import { BloqueFormula, formulasDe } from "./reajuste/BloqueFormula";
import { BloqueIndices } from "./reajuste/BloqueIndices";
import { BloqueRegularizaciones } from "./reajuste/BloqueRegularizaciones";
import { type DatosReajuste, FormulaElegida } from "./reajuste/datos";
import { TablaTerminos } from "./reajuste/TablaTerminos";
import "./reajuste/reajuste.css";

/**
 * Shows the price adjustment: the polynomial formula, its indices, the factors and the resulting
 * terms. The outer component waits for the view and header, and the inner one turns the data and
 * the chosen formula into one FormulaElegida object that the formula, index and term blocks share.
 * Choosing another formula in the first block rebuilds that object and so updates the others. Edit
 * permission, the international mode and the calculation version decide which buttons and blocks
 * appear.
 */
const PREGUNTA = "Explique el K del período de corte y revise si faltan índices.";

/**
 * Takes the place of the whole Peruvian note in international mode, so neither the calculation
 * version nor the regime alters it.
 */
const NOTA_INTERNACIONAL =
  "Registre la fórmula polinómica del contrato: hasta 8 monomios, coeficientes al milésimo (mínimo 0.05), suma 1.000. Ingrese los índices base (Io), a la fecha de cada adelanto y de cada período (manualmente o importando su tabla CSV/Excel), indicando si son definitivos o provisionales.";

/**
 * Version 2 changes the sentence about the index bases and adds the one about the following
 * month's index. In the earlier version that last slot is an empty string, which filter removes so
 * that join doesn't leave a double space.
 */
const notaPeru = (v2: boolean, norma: string): string =>
  [
    "Registre la fórmula aprobada en el expediente: hasta 8 monomios, coeficientes al milésimo (mínimo 0.05), suma 1.000. Índices: base (Io), a la fecha de cada adelanto y de cada período. K y cada monomio se redondean al milésimo.",
    v2
      ? "Io pertenece a la base elegida en Proyecto; los índices de cada adelanto, a la base del mes en que se pagó (si registró su fecha en Proyecto)."
      : "Io y los índices de adelantos deben pertenecer a la base elegida en Proyecto.",
    "Desde enero de 2026, los índices de período usan base diciembre 2025 y su área geográfica.",
    v2
      ? `Versión de cálculo 2: cada período usa el índice del mes siguiente, en que se paga la valorización (D.S. 011-79-VC, art. 7 A a; ${norma}); la columna indica ese mes.`
      : "",
    "El enlace toma exclusivamente los valores de diciembre de 2025 publicados en base 1992. Marque si el índice del período es definitivo o provisional.",
  ]
    .filter(Boolean)
    .join(" ");

/**
 * Kept apart from Reajuste so that its hooks, which need the data, run only once it exists. Moving
 * them here would place them after an early return and break the hook order.
 */
export function PantallaReajuste() {
  const { datos, error, recargar } = useVista("reajuste");
  const cabecera = useCabeceraVista(datos);
  if (!datos || !cabecera) return <EsperaVista titulo="Reajuste" error={error} recargar={recargar} regla />;
  return <Reajuste datos={datos} />;
}

function Reajuste({ datos }: { datos: DatosReajuste }) {
  // The permission on this single table governs all the editing buttons of the header, including
  // those that load indices.
  const editable = usePermisoEdicion("reajuste_monomio");
  const internacional = useEstado(e => e.modoInternacional);
  // The same citation goes to the note and to completarIndices, so both name the same rule.
  const norma = useTextoRegimen()("RLGCP 209.2", "RLCE 38.3", "según contrato");
  // The hook expects rows, not bare keys, so each formula key is wrapped in a one-element array.
  const [formula, elegir] = useFormulaElegida(
    formulasDe(datos).map(([clave]) => [clave]),
    "",
  );
  // Rebuilt only when the data or the chosen formula changes; otherwise the three blocks keep
  // receiving the same object.
  const elegida = useMemo(() => new FormulaElegida(datos, formula), [datos, formula]);
  const { reajuste, v2, inei, factores, tieneReajusteDiferido } = datos;
  // Linking to the 2025 base and loading the INEI bulletins need both edit permission and the
  // Peruvian mode, while filling in indices or importing a file needs only the permission. The
  // factors block also requires INEI data or at least one factor, and the regularizations belong
  // to version 2 alone.
  return (
    <>
      <CabeceraPantalla titulo="Reajuste" sub={<Insignia texto={reajuste.estado} />} regla>
        {editable && (
          <Boton variante="primario" onClick={() => completarIndices(norma)}>
            Completar índices
          </Boton>
        )}
        {editable && !internacional && (
          <>
            <Boton onClick={enlazarBase}>Enlazar a base dic. 2025</Boton>
            <Boton
              title="Incorpora los índices del INEI que trae el programa; los demás se cargan con «Índices desde archivo»"
              onClick={cargarBoletines}
            >
              Boletines INEI 2025-2026
            </Boton>
          </>
        )}
        {editable && (
          <Boton
            icono="importar"
            title="De un archivo CSV con área; código; mes; valor; tipo en cada fila. El área es la del departamento de la obra"
            onClick={importarIndices}
          >
            Índices desde archivo
          </Boton>
        )}
        <BotonIa onClick={() => pedirIa(PREGUNTA)}>Explicar K con IA</BotonIa>
        <SeparadorCabecera />
        <Boton icono="pdf" onClick={() => exportarPdf("reajuste")}>
          PDF
        </Boton>
        <Boton icono="pdf" onClick={() => exportarPdf("reajuste_deducciones")}>
          Deducciones por adelantos
        </Boton>
        {tieneReajusteDiferido && (
          <Boton icono="pdf" onClick={() => exportarPdf("reajuste_diferido")}>
            Reajuste diferido
          </Boton>
        )}
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{internacional ? NOTA_INTERNACIONAL : notaPeru(v2, norma)}</NotaAyuda>
      <BloqueFormula elegida={elegida} alElegir={elegir} />
      <BloqueIndices elegida={elegida} />
      {!internacional && (inei || factores.length > 0) && <BloqueFactores {...datos} />}
      {v2 && <BloqueRegularizaciones datos={datos} />}
      <TablaTerminos elegida={elegida} />
    </>
  );
}
