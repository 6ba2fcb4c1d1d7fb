// El logo del programa.
import logo from "./logo.png?inline";

/** Viaja dentro del programa: la página no puede pedir archivos a otra parte. */
export const LogoApp = ({ t = 28 }: { t?: number }) => (
  <img
    className="logo"
    src={logo}
    alt=""
    width={t}
    height={t}
    style={{ borderRadius: Math.round(t * 0.22) }}
  />
);
