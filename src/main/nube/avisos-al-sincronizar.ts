// Lo que conviene decir al terminar una sincronización: lo de otra persona que alguien tiene que revisar, y lo que la nube no
// aceptó.
import { puedeCerrar } from "@marevia/shared/roles";
import type { AvisoVentana } from "../../common/ipc";
import type { ObraSesion } from "../db/sesion";
import { quedoAMedias } from "./a-medias";
import { crearAlmacen } from "./almacen";
import { motivosDeRechazo } from "./conflictos";
import { conDosMetrados } from "./dos-metrados";
import { pagadosDosVeces } from "./pagado-dos-veces";
import { comoCerrarDeNuevo } from "./recuperar-conflicto";
import { sinAplicar } from "./sin-aplicar";
import type { ResultadoObra } from "./sincronizar";

type Aviso = readonly [texto: string, detalle?: string, asunto?: AvisoVentana["asunto"]];

const MSG_DOS_METRADOS =
  "Una persona pasó a la planilla el metrado directo de una partida y otra lo cambió a la vez: quedaron los dos, y el presupuesto espera. Ábrala en Metrados, pulse «Pasar a la planilla» y elija si lo quita o lo suma.";
const MSG_DOS_VECES =
  "Dos personas presentaron meses sin conocer el del otro, y hay cantidades que se pagan en los dos. Los meses quedan como se presentaron: registre esas cantidades en negativo, aprobadas, en el período abierto.";
const A_LA_VISTA = 20;
const lista = (cuales: readonly string[], entre: string): string => cuales.slice(0, A_LA_VISTA).join(entre);

const cierresDe = ({ db }: ObraSesion) => db.listado("cierres").filter(({ estado }) => estado === "Cerrado");

const comoEsta = (sesion: ObraSesion) => ({
  // Otro pudo reabrir los que la nube ya tenía.
  cerrados: cierresDe(sesion).map(({ id, per }) => ({ per, porSubir: sesion.db.pendienteDe("cierres", id) })),
  epoca: crearAlmacen(sesion.db).epoca(),
  porAplicar: [...sinAplicar(sesion).keys()],
  conDosMetrados: [...conDosMetrados(sesion.db)],
  dosVeces: pagadosDosVeces(sesion.db),
});

/** La obra antes de recibir nada: de una sincronización que se cortó, lo que ya llegó está por decir. */
const ANTES = "sync_avisos";
function comoEstaba(sesion: ObraSesion): ReturnType<typeof comoEsta> {
  const { db } = sesion;
  const guardada = quedoAMedias(db) && db.getLocal(ANTES);
  if (guardada) return JSON.parse(guardada);
  const esta = comoEsta(sesion);
  db.setLocal(ANTES, JSON.stringify(esta));
  return esta;
}

/** Recuerda la obra como está antes de sincronizar. `aLaVista`, el período que se mira. */
export function avisosAlSincronizar(
  sesion: ObraSesion,
): (resultado: ResultadoObra, aLaVista: number | undefined) => Aviso[] {
  const { db } = sesion;
  const antes = comoEstaba(sesion);
  const { cerrados } = antes;

  return (resultado, aLaVista) => {
    const cierra = puedeCerrar(db.rolGuardado().rol ?? "admin");
    const siguen = cierresDe(sesion).map(({ per }) => per);
    const abierto = cerrados.find(({ per, porSubir }) => porSubir && !siguen.includes(per))?.per;
    const avisos = [...porRevisar(resultado), ...rechazado(sesion, resultado, abierto)];
    const conDos = [...conDosMetrados(db)].filter(partida => !antes.conDosMetrados.includes(partida));
    if (conDos.length > 0) avisos.push([MSG_DOS_METRADOS, lista(conDos, ", ")]);
    const dosVeces = pagadosDosVeces(db).filter(cual => !antes.dosVeces?.includes(cual));
    if (dosVeces.length > 0) avisos.push([MSG_DOS_VECES, lista(dosVeces, "\n")]);
    // Quien no cierra períodos sigue en el que mira, y puede no saber que otro lo cerró.
    if (!cierra && siguen.includes(aLaVista!) && !cerrados.some(({ per }) => per === aLaVista))
      avisos.push([
        `Otra persona cerró el período ${aLaVista}, que sigue a la vista. Para pasar al siguiente, elíjalo en la barra de períodos.`,
      ]);
    for (const [total, difiere] of cierra ? sinAplicar(sesion) : [])
      if (!antes.porAplicar.includes(total)) avisos.push([`Con lo registrado por todos, ${difiere}`]);
    // Un servidor que volvió a un respaldo olvidó cierres, y no todos los roles pueden reponerlos.
    const olvidado =
      antes.epoca !== crearAlmacen(db).epoca() && cerrados.find(({ per }) => !siguen.includes(per));
    if (olvidado && !cierra)
      avisos.push([
        `El servidor volvió a un respaldo de antes de cerrar el período ${olvidado.per}. Aquí se ve abierto hasta que sincronice el Residente o el Administrador.`,
      ]);
    return avisos;
  };
}

function porRevisar({ reselladas, ...resultado }: ResultadoObra): Aviso[] {
  const { observados, deLosDos, porAprobar, renumeradas, tardios } = resultado;
  const cosas: readonly (readonly [aviso: string, cuales: readonly string[]])[] = [
    ["Otro equipo envió valores que las hojas no admiten. Revíselos.", observados],
    [
      "Otra persona trabajó al mismo tiempo en lo mismo y quedaron las filas de las dos. Revise que no se repitan.",
      deLosDos,
    ],
    [
      "Dos personas cambiaron a la vez algo ya aprobado o confirmado. Como quedó, no cuenta hasta que se apruebe otra vez.",
      porAprobar,
    ],
    [
      "Otros registros tienen estos números: los suyos tomaron los que seguían. Si ya los escribió en un documento, corríjalo.",
      renumeradas,
    ],
    [
      "Otra persona cerró el mes de estos costos antes de recibirlos. Quedaron en Costos como «Ajuste posterior al cierre».",
      tardios,
    ],
  ];
  const hay = cosas.filter(([, cuales]) => cuales.length > 0);
  const juntas = hay.map(([aviso, cuales]) => `• ${aviso} ${lista(cuales, "; ")}`).join("\n");
  return [
    ...(reselladas > 0 ? [["El reloj del equipo estuvo adelantado."] as const] : []),
    ...(hay.length > 1
      ? [[`Al sincronizar quedaron ${hay.length} cosas por revisar.`, juntas] as const]
      : hay.map(([aviso, cuales]) => [aviso, lista(cuales, "\n")] as const)),
  ];
}

/** `abierto`, el período que se cerró aquí y la nube no aceptó. */
function rechazado(sesion: ObraSesion, { rechazos }: ResultadoObra, abierto?: number | null): Aviso[] {
  if (rechazos.length === 0) return [];
  const motivos = motivosDeRechazo(sesion, rechazos);
  // Lo que se deshizo antes de saber que no quedó no se perdió.
  if (!abierto && motivos.length === 0) return [];
  const detalle = (motivos.length > 0 ? motivos : rechazos).join("\n");
  const despues = comoCerrarDeNuevo(sesion.db);
  return abierto
    ? [
        [
          `La nube no aceptó el cierre del período ${abierto}, que quedó abierto otra vez.${detalle.includes(despues) ? "" : ` ${despues}`}`,
          detalle,
        ],
      ]
    : [
        [
          "La nube no aceptó algunos cambios de este equipo. Véalos en Nube → Conflictos.",
          detalle,
          "rechazo",
        ],
      ];
}
