// Planillas de sustento de avances y modificaciones.
import { campo, code, interno, lst, num, t, tabla } from "./campos";
import { LISTAS } from "./listas";

const camposSustento = (duenio: string) =>
  [
    interno(code("reg", duenio, 36)),
    code("par", "Partida", 10),
    lst("tipo", "Tipo de fila", LISTAS.tipoFilaSustento, 9),
    interno(t("grupo", "Grupo")),
    t("elem", "Elemento / eje / frente", 30),
    num("veces", "Veces"),
    num("largo", "Largo"),
    num("ancho", "Ancho / área inicial"),
    num("alto", "Alto / área final"),
    num("cdir", "Cantidad directa"),
    num("factor", "Factor", { dec: 4 }),
    t("diam", "Diámetro", 7),
    num("np", "N° de piezas"),
    num("ng", "N° de ganchos"),
    num("nemp", "N° de empalmes"),
    num("peso", "kg/m", { dec: 3 }),
    lst("oper", "Operación", LISTAS.operacion, 9),
    t("sust", "Plano / sustento", 18),
    interno(t("forma", "Forma de la planilla", 6)),
    t("und", "Unidad de la planilla", 7),
    interno(campo("acero", "Tabla de acero de la planilla", "memo")),
  ] as const;

export const planilla_avance = tabla(
  "planilla_avance",
  "Planilla de metrado ejecutado",
  { grupo: "ejecucion", cierre: "reglas", mide: "avances", indice: ["reg"] },
  camposSustento("Avance"),
);
export const planilla_modif = tabla(
  "planilla_modif",
  "Planilla de sustento de modificaciones",
  { grupo: "contrato", cierre: "libre", mide: "modificaciones", indice: ["reg"] },
  camposSustento("Modificación"),
);
