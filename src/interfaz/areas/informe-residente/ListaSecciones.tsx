// La lista de secciones del informe del residente, para abrirlas e incluirlas o no.
import { type ClaveGuardada, SEC_GENERAL } from "@marevia/shared/programa/informe-residente";
import { useEffect, useState } from "react";
import { ESTADOS, estadoSeccion, guardarSeccion, type PropsParte, type SeccionInforme } from "./datos";

/**
 * SEC_GENERAL is one more possible value of elegida, although it has its own button and is not
 * drawn from datos.secciones.
 */
interface PropsLista extends PropsParte {
  elegida: ClaveGuardada;
  alElegir: (clave: ClaveGuardada) => void;
}

/**
 * Keeps no selection of its own: it marks what elegida says and reports clicks through alElegir.
 * The legend is built from the same ESTADOS that colour each row's dot, so a state added there is
 * explained here too.
 */
export function ListaSecciones({ datos, editable, elegida, alElegir }: PropsLista) {
  return (
    <nav className="ir-secciones" aria-label="Secciones del informe">
      <button
        type="button"
        className="ir-general"
        aria-current={elegida === SEC_GENERAL || undefined}
        onClick={() => alElegir(SEC_GENERAL)}
      >
        Datos del informe
      </button>
      <p>Secciones (marque las que van en el informe)</p>
      <ul>
        {datos.secciones.map(seccion => (
          <Renglon
            key={seccion.clave}
            datos={datos}
            seccion={seccion}
            editable={editable}
            elegida={elegida === seccion.clave}
            alElegir={alElegir}
          />
        ))}
      </ul>
      <div className="ir-leyenda">
        {Object.values(ESTADOS).map(({ clase, leyenda }) => (
          <span key={leyenda}>
            <i className={`punto ${clase}`} /> {leyenda}
          </span>
        ))}
      </div>
    </nav>
  );
}

interface PropsRenglon extends PropsParte {
  seccion: SeccionInforme;
  elegida: boolean;
  alElegir: (clave: ClaveGuardada) => void;
}

/**
 * A component per row, so that each checkbox has its own pending request and one that fails does
 * not disturb the others.
 */
function Renglon({ datos, seccion, editable, elegida, alElegir }: PropsRenglon) {
  const { clave, titulo, num, incluir } = seccion;
  const { per } = datos;
  // Se ve al instante; vale hasta que la obra diga lo que quedó.
  const [pedida, pedir] = useState<boolean | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: lo guardado reemplaza a lo pedido.
  useEffect(() => pedir(null), [incluir, per]);
  // It must be ?? and not ||, since false is a real request: with pedida false and incluir true,
  // the box has to show unticked. Only null falls back to the saved value.
  const incluida = pedida ?? incluir;
  // The request is shown first and saved afterwards. If the save fails it goes back to null and
  // the box returns to the saved value; if it succeeds, the request stays until incluir arrives
  // changed and the effect above clears it.
  const marcar = async (si: boolean) => {
    pedir(si);
    if (!(await guardarSeccion(per, clave, { incluir: si }))) pedir(null);
  };
  // The state comes from the content, not from the tick: a section left out keeps its dot, and the
  // button's title adds that it is not included.
  const { clase, texto } = ESTADOS[estadoSeccion(seccion, datos)];
  return (
    <li data-fuera={!incluida || undefined} data-elegida={elegida || undefined}>
      <input
        type="checkbox"
        aria-label={`Incluir ${titulo} en el informe`}
        checked={incluida}
        disabled={!editable}
        onChange={({ target }) => marcar(target.checked)}
      />
      <button
        type="button"
        aria-current={elegida || undefined}
        title={`${titulo} (${texto}${incluida ? "" : "; no se incluye"})`}
        onClick={() => alElegir(clave)}
      >
        <span className="ir-num">{num ?? "–"}</span>
        <span className="ir-titulo">{titulo}</span>
        <i className={`punto ${clase}`} />
      </button>
    </li>
  );
}
