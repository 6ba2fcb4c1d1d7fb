// El arranque de la ventana: pone el tema, espera las letras y dibuja el programa.
import "@fontsource/inter/latin-400.css";
import "@fontsource/inter/latin-600.css";
import "./estilos/index.css";
import { createRoot } from "react-dom/client";
import { Aplicacion } from "./marco/Aplicacion";
import { LimiteVentana } from "./marco/limites";
import { leerEstado } from "./nucleo/estado";

document.documentElement.dataset.tema = leerEstado().tema;

// Las grillas y los gráficos miden sus textos: con otra letra quedarían cortados o corridos.
await Promise.allSettled([400, 600].map(peso => document.fonts.load(`${peso} 13px Inter`)));

// Sin modo estricto: montaría cada pantalla dos veces, y con ella sus borradores y sus bloqueos.
createRoot(document.getElementById("raiz")!).render(
  <LimiteVentana>
    <Aplicacion />
  </LimiteVentana>,
);
