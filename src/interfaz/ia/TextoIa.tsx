// Lo que escribe el modelo, como texto y tablas. Nada de lo que escriba es HTML ni un enlace.

import { bloquesDe, celdasTabla } from "@marevia/shared/texto/texto-ia";

/** Las cifras que no salen de los datos llegan entre ⟦ y ⟧; lo destacado, entre asteriscos. */
export const ConMarcas = ({ texto }: { texto: string }) =>
  texto.split(/(⟦[^⟦⟧\n]+⟧|\*\*[^*\n]+\*\*)/).map((trozo, i) => {
    if (trozo.startsWith("⟦")) {
      return (
        // biome-ignore lint/suspicious/noArrayIndexKey: los trozos de un texto fijo no cambian de lugar.
        <mark key={i} className="ia-marca" title="Cifra no encontrada en los datos del cálculo">
          {trozo.slice(1, -1)}
        </mark>
      );
    }
    // biome-ignore lint/suspicious/noArrayIndexKey: los trozos de un texto fijo no cambian de lugar.
    return trozo.startsWith("**") ? <strong key={i}>{trozo.slice(2, -2)}</strong> : trozo;
  });

const Tabla = ({ lineas: [cabecera = "", , ...filas] }: { lineas: readonly string[] }) => (
  <div className="ia-tabla">
    <table>
      <thead>
        <tr>
          {celdasTabla(cabecera).map(celda => (
            <th key={celda}>{celda}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {filas.map(fila => (
          <tr key={fila}>
            {celdasTabla(fila).map((celda, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: las celdas de una fila fija no cambian de lugar.
              <td key={i}>
                <ConMarcas texto={celda} />
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  </div>
);

export const TextoIa = ({ texto }: { texto: string }) =>
  bloquesDe(texto).map(({ tabla, lineas }, i) =>
    tabla ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: los bloques de un texto fijo no cambian de lugar.
      <Tabla key={i} lineas={lineas} />
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: los bloques de un texto fijo no cambian de lugar.
      <p key={i} className="ia-texto">
        <ConMarcas texto={lineas.join("\n").trim()} />
      </p>
    ),
  );
