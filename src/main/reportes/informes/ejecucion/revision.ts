// La hoja de verificación: las mismas comprobaciones que la pantalla Revisión, para archivarlas.

import type { HojaRevision, ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cifra } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import type { ObraSesion } from "../../../db/sesion";
import { NOMBRE_PANTALLA, textosVista } from "../../../puente/textos";
import { revisionDe } from "../../../puente/vistas/comunes";
import { proyectoDe, texto } from "../../../servicios/filas";
import { columnas, lista, TEXTO } from "../../lista";
import { esc } from "../../pagina";

export const revisionCompleta = (sesion: ObraSesion, r: ResultadoMotor, hoy: string): HojaRevision =>
  textosVista(revisionDe({ sesion, r, proyecto: proyectoDe(sesion), hoy }));

// ——— Filas ———

export interface FilaVerificacion {
  n: number;
  comprobacion: string;
  estado: string;
  valor: string;
  criterio: string;
  bloquea: string;
  pantalla: string;
  valorNum: number | string;
  criterioNum: number | string;
}

function comoNumero(dato: unknown): number | string {
  if (typeof dato === "number" && Number.isFinite(dato)) return dato;
  const escrito = texto(dato);
  return /^-?\d+(\.\d+)?$/.test(escrito) ? Number(escrito) : escrito;
}

function comoTexto(dato: unknown): string {
  const valor = comoNumero(dato);
  return typeof valor === "string" || Number.isInteger(valor) ? String(valor) : cifra(valor, 2, 4);
}

export const filasVerificacion = ({ checks }: HojaRevision): FilaVerificacion[] =>
  checks.map((c, i) => ({
    n: i + 1,
    comprobacion: conImpuesto(texto(c.comprobacion)),
    estado: texto(c.estado),
    valor: comoTexto(c.resultado),
    criterio: comoTexto(c.criterio),
    bloquea: texto(c.bloquea) || "No",
    pantalla: NOMBRE_PANTALLA[c.hoja as keyof typeof NOMBRE_PANTALLA] ?? texto(c.hoja),
    valorNum: comoNumero(c.resultado),
    criterioNum: comoNumero(c.criterio),
  }));

export function resumenRevision({ checks, bloqueos, mensaje }: HojaRevision): string {
  const n = typeof bloqueos === "number" ? bloqueos : 0;
  const cierre =
    n === 0 ? "sin bloqueos del cierre" : n === 1 ? "1 bloquea el cierre" : `${n} bloquean el cierre`;
  return `${checks.length} comprobaciones · ${cierre}. ${texto(mensaje)}`;
}

// ——— Informe ———

const NOTA =
  "«Bloquea» = Sí: el período no se cierra mientras la comprobación esté en «Revisar». Las comprobaciones informativas no bloquean.";

const COLUMNAS = columnas<FilaVerificacion>(
  ["N°", f => f.n, String],
  ["Comprobación", f => f.comprobacion, TEXTO],
  ["Estado", f => f.estado, TEXTO],
  ["Valor", f => f.valor, esc],
  ["Criterio", f => f.criterio, TEXTO],
  ["Bloquea", f => f.bloquea, TEXTO],
  ["Pantalla", f => f.pantalla, TEXTO],
);

export function pdfRevision(sesion: ObraSesion, r: ResultadoMotor, hoy: string): string {
  const revision = revisionCompleta(sesion, r, hoy);
  const resumen = resumenRevision(revision).replace(/[^.]$/, "$&.");
  return `<p>${esc(resumen)} Al ${fechaPe(hoy)}.</p>
${lista(COLUMNAS, filasVerificacion(revision))}
<p class="nota">${NOTA}</p>`;
}
