export * from "@marevia/shared/regimen";
