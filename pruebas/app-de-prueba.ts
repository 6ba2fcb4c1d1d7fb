// El núcleo del programa sobre el doble del escritorio, con archivos de verdad en una carpeta propia.
import { join } from "node:path";
import { componer } from "../src/main/composicion";
import { cargarSql } from "../src/main/db/filas/sqlite";
import { EscritorioFalso, type VentanaFalsa } from "../src/main/escritorio/falso";
import { AppVantrel } from "../src/main/programa/app";
import { Entorno } from "../src/main/programa/entorno";
import type { VentanaObra } from "../src/main/programa/ventana";

export interface AppDePrueba {
  app: AppVantrel;
  escritorio: EscritorioFalso;
  abrirVentana(): { ventana: VentanaObra; nativa: VentanaFalsa };
}

/** Con `test` en falso se comporta como un programa en uso. `escritorio.limpiar()` borra su carpeta. */
export async function appDePrueba({ test = false } = {}): Promise<AppDePrueba> {
  componer();
  const escritorio = new EscritorioFalso();
  const { usuario: userData, documentos } = escritorio.rutas;
  const recursos = join(escritorio.raiz, "recursos");
  const ent = new Entorno({ userData, documentos, recursos, empaquetada: false, test });
  const app = new AppVantrel(escritorio, ent, await cargarSql(), {
    semillas: join(recursos, "semilla"),
    dirRenderer: join(escritorio.raiz, "pagina"),
  });
  return {
    app,
    escritorio,
    abrirVentana() {
      const ventana = app.nuevaVentana();
      return { ventana, nativa: ventana.win as VentanaFalsa };
    },
  };
}
