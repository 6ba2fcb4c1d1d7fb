import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";

it.each([1, 2, 3, 4, 5, 6])(
  "si la conexión se corta en el pedido %i, la próxima vez se avisa qué midieron los dos y qué número cambió",
  async pedido => {
    const { ana, beto, luego, servidor } = await dosPersonas(sesion =>
      sesion.guardarFilas("partidas", [{ cod: "C-1", desc: "Losa", tipo: "Partida", und: "m3" }]),
    );
    for (const { sesion } of [ana, beto])
      luego(() => {
        sesion.guardarFilas("metrados", [{ par: "C-1", elem: "Eje 1", cdir: 5 }]);
        sesion.guardarFilas("bitacora", [{ ref: "CDI-001", titulo: "Vaciado" }]);
      });
    await ana.subir();
    let pedidos = 0;
    servidor.cortar = () => (++pedidos === pedido ? "despues" : undefined);
    await expect(beto.subir()).rejects.toThrow("Sin conexión");
    expect(await beto.subir()).toMatchObject({
      deLosDos: ["Metrados: C-1"],
      renumeradas: ["Bitácora: CDI-001 ahora es CDI-002"],
    });
    expect(await beto.subir()).toMatchObject({ deLosDos: [], renumeradas: [] });
  },
);
