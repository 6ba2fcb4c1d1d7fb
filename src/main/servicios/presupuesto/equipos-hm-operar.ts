// Lo que se hace con las fichas de equipos. Solo crear un recurso y llevar precios a Recursos se deshace.

import { centimos } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { clave, conContrato, type Registro, texto } from "../filas";
import { segun } from "../item-control";
import { hecho, type Pedido, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { catalogoReferenciaHm2026 } from "./equipos-hm-catalogo";
import {
  calcularEquipoHm,
  type FichaHm,
  llevaBae,
  normalizarFicha,
  precioSegunUnidad,
} from "./equipos-hm-ficha";
import { escribirEquiposHm, leerEquiposHm } from "./equipos-hm-guardado";
import { hhOperarioDeObra, recursoDeFicha, recursosEquipo, vincularPorNombre } from "./equipos-hm-recursos";
import { FUENTE_EQUIPOS } from "./fuentes-precio";

/**
 * Operations receive the sheets already read and return a reply; conditions that stop them are
 * thrown as ErrorUsuario.
 */
type Operacion = (sesion: ObraSesion, fichas: FichaHm[], datos: Pedido) => RespuestaConfirmable;

const OPERACIONES: ReadonlyMap<string, Operacion> = new Map([
  ["cargar2026", cargar2026],
  ["guardarFicha", guardarFicha],
  ["borrarFicha", borrarFicha],
  ["sincronizarOperario", sincronizarOperario],
  ["vincular", vincular],
  ["crearEnRecursos", crearEnRecursos],
  ["aplicar", aplicar],
]);

export function operarEquiposHm(sesion: ObraSesion, datos: Pedido): RespuestaConfirmable {
  const op = texto(datos.op);
  const operacion = OPERACIONES.get(op);
  if (!operacion) throw new ErrorUsuario(`Operación desconocida en Costo horario HM: ${op}`);
  // The sheets are read afresh for each request, already normalised and without the unreadable
  // ones. Operations that change them hand the complete list to escribirEquiposHm, since it
  // replaces what is stored.
  return operacion(sesion, leerEquiposHm(sesion), datos);
}

function exigirFichas(fichas: readonly FichaHm[], mensaje: string): void {
  if (fichas.length === 0) throw new ErrorUsuario(mensaje);
}

// ——— Fichas ———

function cargar2026(sesion: ObraSesion, fichas: FichaHm[]): RespuestaConfirmable {
  // Loading replaces the stored list, so it is refused once there are sheets to lose.
  if (fichas.length > 0) throw new ErrorUsuario("La obra ya cuenta con fichas de costo horario HM.");
  // Null becomes undefined so that the catalogue's default operator rate applies.
  const catalogo = catalogoReferenciaHm2026(hhOperarioDeObra(sesion) ?? undefined);
  escribirEquiposHm(
    sesion,
    catalogo.map(maquina => normalizarFicha(maquina)),
  );
  // The 7 is fixed in the text and has to follow the number of rows in the catalogue.
  return hecho(
    "Se cargaron 7 fichas referenciales de maquinaria y equipos 2026. Ajuste cotizaciones de diésel y reposición según su zona.",
  );
}

function guardarFicha(sesion: ObraSesion, fichas: FichaHm[], datos: Pedido): RespuestaConfirmable {
  // The sheet may come under ficha or as the request's own fields.
  const ficha = normalizarFicha((datos.ficha ?? datos) as Registro);
  const previa = fichas.findIndex(({ id }) => id === ficha.id);
  // An unknown id is added at the end; a known one is replaced in its place, on a copy of the
  // list. A repeated code is rejected by escribirEquiposHm.
  escribirEquiposHm(sesion, previa < 0 ? [...fichas, ficha] : fichas.with(previa, ficha));
  return hecho(`Ficha ${ficha.codigo} ${previa < 0 ? "registrada" : "actualizada"}.`);
}

function borrarFicha(sesion: ObraSesion, fichas: FichaHm[], datos: Pedido): RespuestaConfirmable {
  const resto = fichas.filter(({ id }) => id !== datos.id);
  // Equal length means the filter removed nothing, so the stored list is not rewritten.
  if (resto.length === fichas.length) throw new ErrorUsuario("No se encontró la ficha indicada.");
  escribirEquiposHm(sesion, resto);
  return hecho("Ficha de equipo eliminada.");
}

function sincronizarOperario(sesion: ObraSesion, fichas: FichaHm[]): RespuestaConfirmable {
  const hh = hhOperarioDeObra(sesion);
  if (hh === null)
    throw new ErrorUsuario("Calcule primero la categoría Operario en Mano de obra para traer su tarifa HH.");
  exigirFichas(fichas, "Registre o cargue primero fichas de equipos.");
  // The tyre checks are off so that one older sheet whose tyre data do not tally does not block
  // the update of the rest; the ranges are still checked.
  escribirEquiposHm(
    sesion,
    fichas.map(ficha => normalizarFicha({ ...ficha, operadorHh: hh }, ficha.id, false)),
  );
  const aviso = fichas.some(llevaBae)
    ? " En maquinaria mediana o pesada considere adicionar la Bonificación por Alta Especialización (BAE: +8 % o +10 % del jornal básico; R.M. 197-2025-TR)."
    : "";
  return hecho(
    `Tarifa referencial de Operario actualizada a ${f2(hh)} / hh en ${fichas.length} ${segun(fichas.length, "ficha", "fichas")}.${aviso}`,
  );
}

// ——— Recursos ———

function vincular(sesion: ObraSesion, fichas: FichaHm[]): RespuestaConfirmable {
  exigirFichas(fichas, "Cargue o registre primero fichas de costo horario HM.");
  const vinculadas = vincularPorNombre(fichas, recursosEquipo(sesion));
  // Counts by object identity: vincularPorNombre has to return the same object, in the same
  // position, for a sheet it leaves alone. A plain copy would count as newly linked.
  const n = vinculadas.filter((ficha, i) => ficha !== fichas[i]).length;
  if (n === 0)
    return hecho(
      "No se hallaron coincidencias automáticas nuevas; puede elegir el recurso manualmente al editar cada ficha.",
    );
  escribirEquiposHm(sesion, vinculadas);
  return hecho(
    `Se vincularon ${n} ${segun(n, "ficha", "fichas")} con recursos de Equipo por coincidencia de nombre/código.`,
  );
}

const IU_EQUIPO = {
  pesado: { cod: "49", desc: "Maquinaria y equipo de construcción pesado" },
  liviano: { cod: "48", desc: "Maquinaria y equipo de construcción liviano" },
} as const;
/**
 * From 50 HP upwards a machine is heavy: HM-01 with 95 HP takes IU 49, and HM-06 with 18 HP takes
 * IU 48.
 */
const POTENCIA_PESADA = 50;

function crearEnRecursos(sesion: ObraSesion, fichas: FichaHm[], datos: Pedido): RespuestaConfirmable {
  const ficha = fichas.find(({ id }) => id === datos.id);
  if (!ficha) throw new ErrorUsuario("No se encontró la ficha de equipo.");
  const { db } = sesion;
  // Codes in use are gathered from the whole resource list, not just from equipment, so the new
  // code cannot clash with a material either.
  const cod = codigoLibre(ficha, new Set(db.listado("recursos").map(recurso => clave(recurso.cod))));
  const iu = ficha.potenciaHp >= POTENCIA_PESADA ? IU_EQUIPO.pesado : IU_EQUIPO.liviano;
  // The index row is added in the same edit when it is missing, and is not repeated when it is
  // there.
  const conIu = db.listado("iu").some(fila => texto(fila.cod) === iu.cod);
  const tarifa = calcularEquipoHm(ficha).tarifaHm;
  // El recurso y su vínculo, o ninguno.
  sesion.operacion(() => {
    sesion.editarVarias(`Crear equipo ${cod} desde Costo horario HM`, [
      { tabla: "iu", filas: conIu ? [] : [iu] },
      {
        tabla: "recursos",
        filas: [
          {
            cod,
            desc: ficha.nombre,
            tipo: "Equipo",
            und: "hm",
            precio: tarifa,
            iu: iu.cod,
            fuente: ficha.fuente || FUENTE_EQUIPOS,
          },
        ],
      },
    ]);
    // Goes after the resource has been created, because guardar looks it up among the stored ones
    // to note its id in the sheet.
    escribirEquiposHm(
      sesion,
      fichas.map(otra => (otra === ficha ? { ...ficha, recursoCod: cod } : otra)),
    );
  });
  return hecho(`Recurso ${cod} (${f2(tarifa)} / hm, IU ${iu.cod}) creado y vinculado en Recursos.`);
}

/**
 * Tries the linked code first, or the sheet's own if there is none, and then adds suffixes: with
 * HM-01 taken it tries HM-01-1 and then HM-01-2. Suffixes are built on codigo even when the first
 * try was recursoCod.
 */
function codigoLibre({ recursoCod, codigo }: FichaHm, usados: ReadonlySet<string>): string {
  let cod = recursoCod || codigo;
  for (let i = 1; usados.has(clave(cod)); i++) cod = `${codigo}-${i}`;
  return cod;
}

function aplicar(sesion: ObraSesion, fichas: FichaHm[], datos: Pedido): RespuestaConfirmable {
  exigirFichas(fichas, "No hay fichas de costo horario HM registradas.");
  const recursos = recursosEquipo(sesion);
  const cambios = fichas.flatMap(ficha => {
    const recurso = recursoDeFicha(ficha, recursos);
    if (!recurso) return [];
    // The resource's unit decides the price, so the same sheet can give 132.73 per hm or 1061.84
    // per día.
    const precio = precioSegunUnidad(calcularEquipoHm(ficha).tarifaHm, recurso.und);
    // The stored price is rounded like the rate, so that a stray third decimal does not count as a
    // change. Null is kept apart from zero, so a resource without a price does count as one.
    const actual = recurso.precio === null ? null : centimos(recurso.precio);
    return precio === actual ? [] : [{ id: recurso.id, precio }];
  });
  const n = cambios.length;
  if (n === 0) return hecho("Todos los equipos vinculados en Recursos ya tienen la tarifa HM vigente.");
  // Confirmation is asked for only with a contract, and once there is something to change;
  // otherwise the prices are written at once.
  if (conContrato(sesion) && datos.confirmado !== true)
    return porConfirmar(
      `La obra tiene un contrato aprobado: actualizar ${n} ${segun(n, "tarifa", "tarifas")} de equipo en Recursos modificará el presupuesto estimado (no el contrato cerrado). ¿Continuar?`,
      cambios,
    );
  sesion.guardarFilas("recursos", cambios, "Costo horario de equipos (HM) → Recursos");
  return hecho(`Se actualizaron ${n} ${segun(n, "tarifa", "tarifas")} de maquinaria/equipo en Recursos.`);
}
