// Preferencias de esta página. Si el almacenamiento no responde, duran hasta recargar.

function intentar<T>(hacer: () => T, siNo: T): T {
  try {
    return hacer();
  } catch {
    return siNo;
  }
}

export const leerLocal = (clave: string): string | null => intentar(() => localStorage.getItem(clave), null);

export const escribirLocal = (clave: string, valor: string): void =>
  intentar(() => localStorage.setItem(clave, valor), undefined);

export const borrarLocal = (clave: string): void => intentar(() => localStorage.removeItem(clave), undefined);

export const clavesLocales = (): string[] => intentar(() => Object.keys(localStorage), []);
