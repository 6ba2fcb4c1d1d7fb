import { expect, it } from "vitest";
import { dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { llenarObra } from "../puente/obra-de-prueba";
import { aplicarAdelantos } from "../servicios/contrato/adelantos-aplicar";
import { operarAmpliaciones } from "../servicios/contrato/ampliaciones-operar";
import { calcular } from "../servicios/presupuesto-de-prueba";
import { avisosAlSincronizar } from "./avisos-al-sincronizar";
import { listarConflictos } from "./conflictos";

const CONFIRMADO = { confirmado: true } as const;
const entregar = ({ sesion }: Persona, numero: string, monto: number) => {
  sesion.guardarFilas("adelantos", [{ tipo: "Directo", numero, fecha: "2024-03-02", monto }]);
  aplicarAdelantos(sesion, { op: "aplicar", ...CONFIRMADO }, calcular(sesion));
};
const suspender = ({ sesion }: Persona, cod: string, f_ini: string, f_reinicio: string) => {
  sesion.guardarFilas("suspensiones", [{ cod, f_ini, f_reinicio }]);
  operarAmpliaciones(sesion, calcular(sesion), { op: "aplicarPlazo", ...CONFIRMADO }, "2024-04-05", null);
};

it.each<[que: string, deAna: (p: Persona) => unknown, deBeto: (p: Persona) => unknown, dicen: string]>([
  ["adelantos", p => entregar(p, "1", 100), p => entregar(p, "2", 200), "Directo: 200.00) no es la suma"],
  [
    "suspensiones",
    p => suspender(p, "SU-01", "2024-03-04", "2024-03-07"),
    p => suspender(p, "SU-02", "2024-03-11", "2024-03-16"),
    "suspensión aplicados (5) no son los registrados (8)",
  ],
])(
  "si dos registran %s y cada uno aplica los suyos, los dos leen que faltan los del otro",
  async (...caso) => {
    const [, deAna, deBeto, dicen] = caso;
    const { ana, beto, luego } = await dosPersonas(llenarObra);
    luego(() => deAna(ana));
    luego(() => deBeto(beto));
    await luego(ana.subir);
    for (const { sesion, subir } of [beto, ana]) {
      const avisos = avisosAlSincronizar(sesion);
      expect(avisos(await luego(subir), undefined)).toEqual([[expect.stringContaining(dicen)]]);
    }
    // Recuperar el total de uno dejaría sin contar los del otro.
    const perdidos = [ana, beto].flatMap(({ sesion }) => listarConflictos(sesion));
    expect(perdidos).toMatchObject([
      { recuperable: false, motivo: expect.stringContaining("Pulse «Aplicar") },
    ]);
  },
);
