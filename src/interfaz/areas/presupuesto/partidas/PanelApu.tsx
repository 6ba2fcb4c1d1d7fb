// El análisis de la partida elegida: su barra, sus líneas y su ficha.

import { esSintetica } from "@marevia/shared/metrados/agrupar";
import type { Ref, RefObject } from "react";
import type { ApiGrilla, FilaGrilla } from "../../../grilla/tipos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { useVista } from "../../../nucleo/vistas";
import { FichaApu } from "../FichaApu";
import { BarraApu } from "./BarraApu";
import type { CabeceraPartidas, FilaPartida } from "./datos";
import { eliminarLineas } from "./eliminar";
import type { AccionAlta } from "./flujo-alta";
import { GrillaApu } from "./GrillaApu";

interface PropsPanelApu {
  cod: string | null;
  sinCodigo: boolean;
  /** La partida como está en la lista, mientras llega su análisis. */
  fila: FilaPartida | null;
  cabecera: CabeceraPartidas;
  editable: boolean;
  pedida: string | null;
  grilla: RefObject<ApiGrilla | null>;
  alSeleccionar: (fila: FilaGrilla) => void;
  despachar: (accion: AccionAlta) => void;
}

export function PanelApu({ cod, fila, cabecera, editable, grilla, despachar, ...resto }: PropsPanelApu) {
  const { datos: apu } = useVista("apu", fila ? { id: fila.id } : { par: cod ?? "" });
  const { datos: vistaFicha } = useVista("ficha", { cod: cod ?? "" });
  // Al elegir otra partida, la barra cambia con las líneas: nunca nombra a una sobre el análisis de otra.
  const partida = apu?.partida ?? fila;
  const { listas, moneda } = cabecera;

  const editarLinea = () => {
    const registro = grilla.current?.filasSeleccionadas().find(linea => !esSintetica(linea));
    if (registro) despachar({ tipo: "abrir", tabla: "apu", registro });
    else mostrarAviso("aviso", "Seleccione una línea del APU (no el título del grupo).");
  };

  return (
    <>
      <div className="apu-cuerpo">
        <BarraApu
          partida={cod ? partida : null}
          sinPrecio={apu && "recursoSinPrecio" in apu ? apu.recursoSinPrecio : undefined}
          sinCodigo={resto.sinCodigo}
          moneda={moneda}
          editable={editable}
          alAgregar={() => despachar({ tipo: "abrir", tabla: "apu" })}
          alCrearInsumo={() => despachar({ tipo: "abrir", tabla: "recursos" })}
          alEditar={editarLinea}
          alEliminar={() => void eliminarLineas(grilla.current?.filasSeleccionadas() ?? [], cod)}
        />
        {cod && apu?.par && (
          <GrillaApu
            // Hasta que llegue el análisis pedido se ve el anterior, y lo que se escriba va a ese.
            par={apu.par}
            partida={apu.partida?.id}
            lineas={apu.filas}
            listas={listas}
            editable={editable}
            pedida={resto.pedida}
            apiRef={grilla as Ref<ApiGrilla>}
            alSeleccionar={resto.alSeleccionar}
          />
        )}
      </div>
      {cod && <FichaApu ficha={vistaFicha?.ficha ?? null} moneda={moneda} />}
    </>
  );
}
