/*
 * Splits the tests into two Vitest projects with the same Node arguments: unit tests beside the
 * sources, and slower ones under pruebas that run one file at a time.
 */
import { defineConfig } from "vitest/config";

/**
 * Resolved against this config file, so the preload is found whatever the working directory.
 */
const execArgv = ["--import", new URL("pruebas/hilos-ts.mjs", import.meta.url).href];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unidad",
          execArgv,
          setupFiles: "pruebas/preparar.ts",
          include: ["packages/*/src/**/*.test.ts", "src/**/*.test.{ts,tsx}"],
          // Holgura para una máquina ocupada.
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          name: "navegador",
          execArgv,
          include: ["pruebas/**/*.test.ts"],
          testTimeout: 90_000,
          hookTimeout: 90_000,
          // Holgura para una máquina ocupada.
          expect: { poll: { timeout: 20_000 } },
          fileParallelism: false,
        },
      },
    ],
  },
});
