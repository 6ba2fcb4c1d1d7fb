import { expect, it } from "vitest";
import { revisionVersionRlce, rlceAnterior162 } from "./rlce";

it.each([
  ["Ley 30225", null, false, /falta la fecha de convocatoria/],
  ["Ley 30225", "2021-07-11", true, /convocatoria anterior al 12\/07\/2021/],
  ["Ley 30225", "2021-07-12", false, /anterior al D\.S\. 234-2022-EF/],
  ["Ley 30225", "2022-10-28", false, null],
  ["Ley 32069", "2021-07-11", true, null],
])("%s convocada el %s", (regimen, fecha_conv, anterior, aviso) => {
  expect(rlceAnterior162({ regimen, fecha_conv })).toBe(anterior);
  const revision = revisionVersionRlce({ regimen, fecha_conv });
  if (aviso) expect(revision).toMatch(aviso);
  else expect(revision).toBeNull();
});
