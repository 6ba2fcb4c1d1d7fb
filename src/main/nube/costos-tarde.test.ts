import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { escribir } from "../servicios/presupuesto-de-prueba";

const FACTURA = { ref: "CO-12", fecha: "2026-03-20", tipo: "Material", doc: "F-850", importe: 850 };

it.each([
  ["entra como ajuste posterior", undefined, FACTURA, ["CO-12: 850.00"], [50, 850]],
  ["entra también si la conexión se corta al rechazarlo", 3, FACTURA, ["CO-12: 850.00"], [50, 850]],
  ["queda uno, si quien lo cerró ya tenía la factura", undefined, { ...FACTURA, importe: 50 }, [], [50]],
] as const)(
  "lo gastado en un mes que otro cerró entre tanto %s",
  async (_, pedido, suyo, tardios, quedan) => {
    const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion =>
      escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 }),
    );
    luego(() => beto.sesion.guardarFilas("costos", [{ id: "b", ...suyo }]));
    luego(() => ana.sesion.guardarFilas("costos", [{ id: "a", ...FACTURA, importe: 50 }]));
    const { db } = ana.sesion;
    luego(() => db.transaccion(() => db.escribir("cierres", { per: 1, estado: "Cerrado" })));
    await ana.subir();
    let pedidos = 0;
    servidor.cortar = () => (++pedidos === pedido ? "antes" : undefined);
    if (pedido) await expect(beto.subir()).rejects.toThrow("Sin conexión");
    expect(await beto.subir()).toMatchObject({ tardios });
    await alDia();
    for (const { sesion } of [ana, beto]) {
      const costos = sesion.db.listado("costos");
      expect(costos.map(({ importe }) => importe).sort()).toEqual(quedan);
      expect(costos.find(({ id }) => id === "b")?.posterior).toBe(tardios[0] && "Sí");
    }
    expect(beto.sesion.db.conflictos()).toEqual([]);
  },
);
