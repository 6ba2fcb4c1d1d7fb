// Las hojas de control: los cierres, la revisión, la liquidación, el informe y el panel.
export * from "./adelantos-pendientes";
export * from "./cierre";
export * from "./cierres";
export * from "./comun";
export * from "./informe";
export * from "./liquidacion";
export * from "./panel";
export * from "./revision";
