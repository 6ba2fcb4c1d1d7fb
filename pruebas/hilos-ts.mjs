// Lo que el programa corre en otro hilo, las pruebas lo toman de sus fuentes sin construirlo.
import { readFileSync } from "node:fs";
import { createRequire, registerHooks } from "node:module";
import { fileURLToPath } from "node:url";

const cargar = createRequire(import.meta.url);

registerHooks({
  resolve(pedido, contexto, seguir) {
    try {
      return seguir(pedido, contexto);
    } catch (error) {
      if (!/^(\.|file:)/.test(pedido)) throw error;
      const sinExtension = pedido.replace(/\.js$/, "");
      try {
        return seguir(`${sinExtension}.ts`, contexto);
      } catch {
        return seguir(`${sinExtension}/index.ts`, contexto);
      }
    }
  },
  load(url, contexto, seguir) {
    if (!url.endsWith(".ts")) return seguir(url, contexto);
    // El mismo que usa Vite.
    const { transformSync } = cargar("rolldown/utils");
    const archivo = fileURLToPath(url);
    const { code: source } = transformSync(archivo, readFileSync(archivo, "utf8"));
    return { format: "module", source, shortCircuit: true };
  },
});
