// La biblioteca de partidas, recursos e índices de precios de quien usa el programa, común a todas sus obras.
import { TABLAS_BIBLIOTECA } from "@marevia/shared/sync/tablas";
import type { MotorSql } from "../../db/filas/sqlite";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import {
  buscar,
  buscarParaIa,
  type DetalleApuBiblioteca,
  detalleParaApu,
  puEstimado,
  type ResultadoBiblioteca,
} from "./biblioteca-buscar";
import { FilasBiblioteca } from "./biblioteca-filas";
import * as iu from "./biblioteca-iu";
import {
  type ConteoLote,
  guardarLoteEnTramos,
  guardarLotePartidas,
  guardarObra,
  type LotePartidas,
} from "./biblioteca-lote";
import { guardarPartida, insertarPartida, type PartidaInsertada } from "./biblioteca-partidas";
import { sembrar } from "./biblioteca-semilla";

interface ResumenBiblioteca {
  partidas: number;
  recursos: number;
  apu: number;
  /** Códigos del catálogo de índices. */
  iu: number;
  valores: number;
  ultimoMes: string | null;
}

/** Lo que la página recibe de estos canales. */
export interface RespuestasBiblioteca {
  "bib:resumen": ReturnType<Biblioteca["resumen"]>;
  "bib:buscar": ReturnType<Biblioteca["buscar"]>;
}

/**
 * Joins the row storage it inherits with functions kept in separate modules, which receive this
 * instance or its base. State stays in the parent class, so those functions and the inherited
 * methods work on the same data.
 */
export class Biblioteca extends FilasBiblioteca {
  constructor(SQL: MotorSql, ruta: string, nodeId: string, semilla?: unknown) {
    super(SQL, ruta, nodeId);
    // Only a newly created file is seeded; otherwise sample rows the user deleted would return at
    // each opening. The catalogue is completed for old files too, and estrenar comes last, when
    // the initial rows are in place.
    if (this.nueva) sembrar(this, semilla);
    iu.completarCatalogo(this);
    this.estrenar();
  }

  // ——— Partidas y recursos ———

  resumen(): ResumenBiblioteca {
    // The names depend on the order of TABLAS_BIBLIOTECA: recursos, partidas, apu, catalogue,
    // values. The cast hides a change in that order from the compiler, so reordering the list
    // would silently swap the counts.
    const [recursos, partidas, apu, catalogo, valores] = TABLAS_BIBLIOTECA.map(tabla =>
      Number(this.base.valor(`SELECT count(*) FROM ${tabla} WHERE deleted = 0`)),
    ) as [number, number, number, number, number];
    return { partidas, recursos, apu, iu: catalogo, valores, ultimoMes: this.ultimoMesIu() };
  }
  /**
   * Inside the method, the bare name buscar is the imported function, not this method, so there is
   * no recursion. The other methods that share a name with their function work the same way.
   */
  buscar(texto: string, limite?: number, literal?: boolean): ResultadoBiblioteca {
    return buscar(this.base, texto, limite, literal);
  }
  buscarParaIa(texto: string): ResultadoBiblioteca {
    return buscarParaIa(this.base, texto);
  }
  detalleParaApu(cod: string): DetalleApuBiblioteca | null {
    return detalleParaApu(this.base, cod);
  }
  puEstimado(cod: string): number | null {
    return puEstimado(this.base, cod);
  }
  insertarPartida(sesion: ObraSesion, datos: Registro): PartidaInsertada {
    return insertarPartida(this, sesion, datos);
  }
  guardarPartida(sesion: ObraSesion, datos: Registro): Promise<{ cod: string; lineas: number }> {
    return guardarPartida(this, sesion, datos);
  }
  guardarLotePartidas(lote: LotePartidas): Promise<ConteoLote> {
    return guardarLotePartidas(this, lote);
  }
  guardarLoteEnTramos(lote: LotePartidas): Promise<ConteoLote> {
    return guardarLoteEnTramos(this, lote);
  }
  guardarObra(sesion: ObraSesion, datos: Registro): Promise<ConteoLote> {
    return guardarObra(this, sesion, datos);
  }

  // ——— Índices unificados ———

  catalogoIu(base = "2025"): { cod: string; desc: string }[] {
    return iu.catalogoIu(this, base);
  }
  /**
   * Resolves to the number of values that changed something; repeating a load gives 0.
   */
  cargarValoresIu(valores: readonly iu.ValorIndiceIu[]): Promise<number> {
    return iu.cargarValoresIu(this, valores);
  }
  /**
   * The default base here is 1992, while catalogoIu defaults to 2025, so a caller combining both
   * should pass the base explicitly.
   */
  valorIu(area: string | number, cod: string, mes: string, base = "1992"): iu.IndicePublicado | null {
    return iu.valorIu(this, area, cod, mes, base);
  }
  ultimoMesIu(): string | null {
    return iu.ultimoMesIu(this);
  }
}
