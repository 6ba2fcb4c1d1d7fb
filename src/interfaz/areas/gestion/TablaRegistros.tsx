import { NOMBRES_G, type RegistroG, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { normaliza } from "@marevia/shared/leer";
import { useDeferredValue, useMemo, useState } from "react";
import { Boton } from "../../kit/Boton";
import { EstadoVacio } from "../../kit/Insignia";
import { TablaTramos } from "../../kit/TablaTramos";
import { textoConteo } from "../../nucleo/formato";
import { AccionesRegistro, useMenuAcciones } from "./AccionesRegistro";
import { anchoAcciones } from "./acciones";
import { CAMPOS_COLECCION } from "./campos";
import { columnasDe, textoCampo } from "./columnas-registro";
import type { Gestion, PropsGestion } from "./gestion";

/** Los registros que dicen ese texto: en lo que guardan o en lo que la tabla muestra de ellos. */
export function filtrarRegistros(
  gestion: Pick<Gestion, "g">,
  tabla: TablaG,
  filtro: string,
): readonly RegistroG[] {
  const registros = gestion.g[tabla] as readonly RegistroG[];
  const buscado = normaliza(filtro);
  if (!buscado) return registros;
  const campos = CAMPOS_COLECCION[tabla];
  return registros.filter(
    registro =>
      Object.values(registro).some(valor => normaliza(String(valor ?? "")).includes(buscado)) ||
      campos.some(campo => normaliza(textoCampo(gestion, registro, campo)).includes(buscado)),
  );
}

const claseResumen = (registro: RegistroG) =>
  "resumen" in registro && registro.resumen ? "fila-titulo-2" : undefined;

/** La tabla de la lista que da nombre a la pestaña. */
export function TablaRegistros({ gestion }: PropsGestion) {
  const tabla = gestion.pestana as TablaG;
  const [filtro, filtrar] = useState("");
  const buscado = useDeferredValue(filtro);
  const { g, libre, abrirFormulario } = gestion;
  const { pantalla } = NOMBRES_G[tabla];
  const filas = useMemo(() => filtrarRegistros({ g }, tabla, buscado), [g, tabla, buscado]);
  const { dibujo, abrir } = useMenuAcciones(tabla, gestion);
  const columnas = useMemo(
    () => [
      ...columnasDe(tabla, gestion),
      {
        titulo: "Acciones",
        ancho: anchoAcciones(tabla),
        clase: "ges-columna-acciones",
        celda: (registro: RegistroG) => (
          <AccionesRegistro tabla={tabla} registro={registro} gestion={gestion} alPedirMas={abrir} />
        ),
      },
    ],
    [tabla, gestion, abrir],
  );
  return (
    <>
      <div className="banda">
        <input
          type="search"
          className="ges-buscador"
          aria-label="Buscar"
          placeholder="Filtrar registros…"
          value={filtro}
          onChange={({ target }) => filtrar(target.value)}
        />
        <span className="banda-nota">{textoConteo(filas.length, "registro", "registros")}</span>
        <Boton variante="primario" disabled={!libre} onClick={() => abrirFormulario(tabla)}>
          + Nuevo registro
        </Boton>
      </div>
      {g[tabla].length === 0 ? (
        <EstadoVacio titulo={`Comience agregando un registro en ${pantalla}.`}>
          <p>La guía indica qué datos preparar primero.</p>
        </EstadoVacio>
      ) : (
        <TablaTramos
          rotulo={pantalla}
          columnas={columnas}
          filas={filas}
          fijas={1}
          claseFila={claseResumen}
          vacio={<p className="ges-sin-filas">Ningún registro dice «{buscado}».</p>}
        />
      )}
      {dibujo}
    </>
  );
}
