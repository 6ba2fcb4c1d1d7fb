// La barra de progreso, llena según un porcentaje de avance.
export interface PropsProgreso {
  rotulo: string;
  /** De 0 a 100; lo que se pase se dibuja lleno. */
  valor: number;
  tono?: "bien" | "ejecutado";
}

export function Progreso({ rotulo, valor, tono }: PropsProgreso) {
  const lleno = Math.min(100, Math.max(0, valor));
  return (
    <div
      className="progreso"
      role="progressbar"
      aria-label={rotulo}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={lleno}
      data-tono={tono}
    >
      <span style={{ width: `${lleno}%` }} />
    </div>
  );
}
