// Los perfiles de trabajo: cada uno ve también las pantallas del anterior.

export const PERFILES = ["Presupuesto", "Residente", "Empresa"] as const;
export type PerfilTrabajo = (typeof PERFILES)[number];

export const perfilValido = (valor: unknown): valor is PerfilTrabajo =>
  PERFILES.some(perfil => perfil === valor);
