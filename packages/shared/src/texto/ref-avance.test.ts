/*
 * Pins that references built by `referenciaDe` read as «Parte», while another code stays as
 * written and null becomes empty.
 */
import { expect, it } from "vitest";
import { referenciaDe } from "../gestion/vinculos";
import { refAvanceVisible } from "./ref-avance";

it.each([
  [referenciaDe({ id: "65f120a1-0701-4438-aff9-40177ec87c3a" }), "Parte"],
  [referenciaDe({ id: "parte-7" }), "Parte"],
  ["AV-001", "AV-001"],
  [null, ""],
])("el avance %s se lee «%s»", (ref, visible) => expect(refAvanceVisible(ref)).toBe(visible));
