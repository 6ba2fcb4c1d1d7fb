/*
 * Checks how two edits of one list are merged, writing each row as a letter: a capital or an X is
 * a corrected row. Both functions get the common starting list, mine and the other's, and the
 * expected text also fixes the order of the rows.
 */
import { expect, it } from "vitest";
import { juntarFilas, juntarListas } from "./juntar-listas";

it.each([
  ["agrega al final y el otro corrige", "abc", "aBc", "abcd", "aBcd"],
  ["los dos agregan al final", "a", "ab", "ac", "abc"],
  ["el otro agrega arriba", "abc", "abC", "xabc", "xabC"],
  ["quita una y el otro corrige otra", "abcd", "bcd", "abcD", "bcD"],
  ["el otro quita una y se corrige otra", "abcd", "abcD", "acd", "acD"],
  ["corrigen la misma", "abc", "aBc", "aXc", "aBcX"],
  ["uno la corrige y el otro la quita", "abc", "aBc", "ac", "aBc"],
  ["hacen lo mismo", "ab", "abc", "abc", "abc"],
  ["nadie más la tocó", "abc", "cab", "abc", "cab"],
])("%s", (_, antes, mia, suya, queda) => {
  expect(juntarListas([...antes], [...mia], [...suya]).join("")).toBe(queda);
});

// For "abc", "aBc", "aXc" the plain merge gives "aBcX"; `juntarFilas` then drops X because b has a
// correction on both sides. If either side removed b, nothing is dropped and the flag stays false.
it.each([
  ["de la fila que corrigen las dos queda la mía", "abc", "aBc", "aXc", "aBc", true],
  ["y lo que la otra agregó", "abc", "aBc", "aXcd", "aBcd", true],
  ["si agregan, quedan las dos", "a", "ab", "ac", "abc", false],
  ["si la otra la quita, también", "abc", "aBc", "ac", "aBc", false],
  ["y si se quita la que la otra corrigió", "abc", "ac", "aXc", "acX", false],
])("%s", (_, antes, mia, suya, queda, reemplazo) => {
  const juntas = juntarFilas([...antes], [...mia], [...suya]);
  expect([juntas.filas.join(""), juntas.reemplazo]).toEqual([queda, reemplazo]);
});
