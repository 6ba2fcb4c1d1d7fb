import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unidad",
          execArgv: ["--import", "./pruebas/hilos-ts.mjs"],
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
          execArgv: ["--import", "./pruebas/hilos-ts.mjs"],
          include: ["pruebas/**/*.test.ts"],
          testTimeout: 90_000,
          hookTimeout: 90_000,
          fileParallelism: false,
        },
      },
    ],
  },
});
