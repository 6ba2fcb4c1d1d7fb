// Ayuda del presupuesto: partidas y APU, recursos, cotizaciones, gastos generales, insumos y polinómica.
import type { Guias } from "./guia";

/**
 * Holds the budget guides as static data, from splitting the work and pricing resources through
 * unit analyses and overheads to the adjustment formula. The guides lean on one another: prices go
 * into Recursos, the analyses take them from there, and the totals and formula follow. Some
 * examples share figures, so edit them together: 231.47 a day over 8 hours gives 28.93, which the
 * analysis example reuses as 0.20 × 28.93 = 5.79. The quote example averages 27.90 and 28.50 to
 * 28.20, then adds 0.80 freight to reach 29.00. Only presupuesto and insumos set consulta, and
 * their texts centre on reading, printing and exporting figures corrected elsewhere.
 */
export const PRESUPUESTO: Guias = {
  subpresupuestos: {
    titulo: "Subpresupuestos",
    fin: "Dividir la obra por especialidades, cada una con su numeración, su total y su fórmula polinómica. Si su obra es un solo presupuesto, no necesita esta pantalla.",
    antes: [
      "Indique la especialidad de los títulos de nivel 1 (01, 02…): en Partidas y APU, elija el título y pulse el lápiz («Editar partida o título»).",
    ],
    pasos: [
      "Pulse «Dividir por especialidades»: crea un subpresupuesto por especialidad y renumera los ítems de cada uno.",
      "Elija en «Fórmula polinómica» la de cada subpresupuesto. Varios pueden compartir la misma.",
      "Si una partida quedó en otro, elíjala en Partidas y APU y pulse «Asignar a subpresupuesto», en el menú «Más».",
      "Para un adicional, con el contrato ya aprobado, pulse «Nuevo presupuesto adicional». Queda fuera del total de la obra.",
    ],
    ejemplo:
      "Un colegio tiene los títulos 01 Estructuras, 02 Arquitectura y 03 Instalaciones. Al dividirlo quedan los subpresupuestos 001, 002 y 003; dentro de cada uno la numeración empieza en 01. Los códigos de partida y el costo directo de la obra no cambian.",
    campos: [
      ["Código", "Tres cifras: 001, 002… Distingue dos ítems con el mismo número."],
      [
        "GG, utilidad e IGV (repartidos)",
        "La parte del pie de la obra que toca a cada uno, según su costo directo.",
      ],
      [
        "Tasas propias",
        "Solo se usan si en Proyecto eligió «Pie por subpresupuesto»; si no, rigen las de la obra.",
      ],
    ],
    errores: [
      "Dividir sin haber puesto la especialidad de los títulos: no se crea nada y el programa lo avisa.",
      "Agregar un subpresupuesto a mano y no asignarle partidas: queda en cero.",
    ],
    revisar: [
      "La marca «Cuadra con el presupuesto», bajo la tabla.",
      "Que cada subpresupuesto tenga el número de partidas que espera.",
    ],
  },

  recursos: {
    titulo: "Recursos",
    fin: "Tener en una sola lista el precio de cada material, mano de obra, equipo y subcontrato. Los APU toman de aquí sus precios.",
    antes: ["Reúna sus cotizaciones o la lista de precios que va a usar, con su fecha."],
    pasos: [
      "Pulse «Elegir de biblioteca» para traer recursos conocidos, o «Agregar recurso» para uno nuevo.",
      "Para traerlos de Excel, ordene allí sus columnas como las de esta tabla, copie las filas sin el encabezado y péguelas en la fila +.",
      "Complete el precio sin IGV y el índice unificado (IU) de cada uno.",
      "No escriba a mano los precios de la mano de obra ni de la maquinaria: calcúlelos en las pestañas «Mano de obra (HH)» y «Costo horario equipos (HM)».",
      "Elija la fila y pulse el clip («Sustentos») para adjuntar la cotización.",
    ],
    ejemplo:
      "Un proveedor vende la bolsa de cemento a S/ 33.63 con IGV. Escriba 28.50, que es 33.63 ÷ 1.18, con unidad bls e IU 21.",
    campos: [
      [
        "Unidad",
        "La del precio. hh y hm son horas de trabajo y de máquina; %MO, herramientas, que no llevan precio.",
      ],
      ["IU", "Índice unificado del INEI. Con él entra el recurso en la fórmula polinómica."],
      [
        "Precio según",
        "Manual: vale el que usted escribe. Promedio o menor: vale el de sus cotizaciones, cuando las aplica.",
      ],
      ["Flete por unidad", "Se suma al precio que sale de las cotizaciones, no al manual."],
    ],
    errores: [
      "Escribir el precio con IGV: el impuesto se cobra dos veces.",
      "Poner el precio por bolsa y la unidad en kilos: el costo del APU sale muchas veces mayor.",
      "Registrar dos veces el mismo recurso con códigos distintos: sus cantidades salen separadas en Insumos.",
    ],
    revisar: ["La columna Estado, al final de la tabla: todas las filas en OK."],
  },

  mano_obra: {
    titulo: "Mano de obra",
    fin: "Calcular cuánto cuesta la hora de operario, oficial y peón con sus beneficios, y llevar ese precio a Recursos.",
    antes: ["Tenga en Recursos el operario, el oficial y el peón, con unidad hh."],
    pasos: [
      "Pulse «Cargar tabla 2026»: trae los jornales y la lista de beneficios.",
      "Pulse «Completar aportes de ley»: llena los beneficios que la tabla deja sin valor.",
      "Ajuste SCTR, Vida Ley y asignación escolar a las pólizas y a la cuadrilla de su obra.",
      "Pulse «Vincular recursos por su nombre» y luego «Actualizar precios de MO en Recursos».",
    ],
    ejemplo:
      "Con la tabla 2026 completa, el operario cuesta 231.47 por día: 28.93 por hora. Sin el segundo paso saldría 18.65 y todo el presupuesto quedaría corto.",
    campos: [
      ["BUC", "Bonificación unificada de construcción, en porcentaje del jornal básico."],
      [
        "Se aplica sobre",
        "De qué se saca el porcentaje: del jornal básico o de la remuneración afecta a aportes.",
      ],
      ["Porcentaje o monto", "El porcentaje se escribe como fracción: 0.15 es 15 %."],
      ["Costo por hh", "El costo por día entre las horas de la jornada."],
    ],
    errores: [
      "Escribir 15 en lugar de 0.15 en un beneficio: la hora sale varias veces más cara.",
      "Cambiar un jornal y no actualizar Recursos: los APU siguen con el precio anterior.",
    ],
    revisar: [
      "En la última tabla, la columna Diferencia en cero.",
      "El costo por hora frente al de «Comparar el costo por hora con el ejemplo de edificación de 2026».",
    ],
  },

  equipos_hm: {
    titulo: "Costo horario de equipos",
    fin: "Sustentar cuánto cuesta una hora de máquina (hm) y llevar esa tarifa a Recursos.",
    antes: ["Consiga el precio de compra de la máquina y el del combustible en su zona, sin IGV."],
    pasos: [
      "Pulse «Cargar referencia 2026» para empezar con siete máquinas, o «+ Nueva máquina» para la suya.",
      "Pulse el lápiz («Editar») de cada ficha y cambie los datos de referencia por los de su obra.",
      "Si el equipo ya está en Recursos, pulse «Vincular con Recursos»; si no, «+ Crear en Recursos» en su fila.",
      "Después de cambiar una ficha, pulse «Actualizar tarifas HM en Recursos».",
    ],
    ejemplo:
      "Una mezcladora de 11 p³ tiene una posesión de 2.94 por hora. Gasta 0.85 galones a 15.10, que son 12.84, y 4.30 en lubricantes y mantenimiento. Su tarifa es 2.94 + 12.84 + 4.30 = 20.08 por hora.",
    campos: [
      ["Posesión (CP)", "Depreciación, intereses y seguros: lo que cuesta tener la máquina."],
      [
        "Operación (CO)",
        "Combustible, lubricantes, neumáticos, mantenimiento y operador: lo que cuesta usarla.",
      ],
      ["Máquina seca", "Posesión y mantenimiento, sin combustible ni operador."],
      ["Factor operador", "0 si el operador va como mano de obra en el APU; 1 si la tarifa lo incluye."],
    ],
    errores: [
      "Incluir el operador en la tarifa y otra vez en el APU: se paga dos veces.",
      "Borrar una ficha por error: aquí Ctrl+Z no la recupera.",
    ],
    revisar: ["«Pendientes por sincronizar» en 0 y cada ficha con la marca «Sincronizado»."],
  },

  cotizaciones: {
    titulo: "Cotizaciones",
    fin: "Comparar lo que ofrecen los proveedores y pasar a Recursos el precio que adopte.",
    antes: ["El recurso ya debe estar en Recursos."],
    pasos: [
      "En la fila + escriba el código del recurso, el proveedor, la fecha, el precio sin IGV y el documento. Con Intro termina la fila y empieza otra.",
      "En Recursos, columna «Precio según», elija «Menor cotización» o «Promedio de cotizaciones».",
      "Vuelva aquí y pulse «Aplicar a Recursos».",
    ],
    ejemplo:
      "Dos proveedores ofrecen la bolsa de cemento a 27.90 y 28.50, y el flete cuesta 0.80. Con la menor cotización el precio adoptado es 28.70; con el promedio, 29.00.",
    campos: [
      ["Adoptado", "El precio que resulta de las cotizaciones, con su flete."],
      ["Actual", "El que hoy tiene el recurso y usan los APU."],
      ["Incidencia", "Cuánto pesa el recurso en el costo de la obra. Cotice primero los que más pesan."],
    ],
    errores: [
      "Aplicar con la regla en «Manual»: el precio no cambia.",
      "Comparar un precio puesto en obra con otro en almacén: el segundo necesita su flete, en Recursos.",
    ],
    revisar: [
      "En el resumen, Adoptado y Actual iguales, y Estado en OK.",
      "Que el PDF «Resumen de cotizaciones» nombre a todos los proveedores consultados.",
    ],
  },

  partidas: {
    titulo: "Partidas y APU",
    fin: "Armar el presupuesto. Arriba van los títulos y las partidas; abajo, el análisis de precios unitarios (APU) de la partida elegida.",
    antes: ["Prepare los precios en Recursos. Los que falten se pueden crear desde aquí."],
    pasos: [
      "Pulse «Agregar partida o título». Registre primero el título (01) y después sus partidas (01.01, 01.02).",
      "Si la partida es común, pulse «Insertar de biblioteca»: llega con su APU y sus recursos.",
      "Para traerlas de Excel, ordene allí sus columnas como las de esta tabla, copie las filas sin el encabezado y péguelas en la fila +.",
      "Escriba la cantidad en «Metrado directo». Déjelo vacío si la partida tiene planilla de metrados.",
      "Elija la partida y, abajo, pulse «Agregar recurso al APU». También puede escribir el código del recurso en la fila +.",
      "Si el recurso no existe, créelo con «+ Nuevo insumo» sin salir del APU.",
    ],
    ejemplo:
      "Una losa rinde 80 m² por día, con jornada de 8 horas. Dos operarios aportan 2 × 8 ÷ 80 = 0.20 horas por m². A 28.93 la hora, son S/ 5.79 por m².",
    campos: [
      ["Rendimiento", "Cuánto avanza la cuadrilla en un día. Si rinde más, cada unidad cuesta menos."],
      ["Método Cuadrilla", "Para mano de obra y equipos (hh, hm): escriba cuántos trabajan."],
      [
        "Método Cantidad",
        "Para materiales y subcontratos: escriba cuánto entra en una unidad de la partida.",
      ],
      ["Método % MO", "Para herramientas: 3 es el 3 % de la mano de obra de la partida."],
      ["Desperdicio", "Aumenta la cantidad. Con 5, 100 ladrillos se vuelven 105."],
    ],
    errores: [
      "Dejar sin rendimiento una partida con cuadrilla: el APU no se calcula.",
      "Escribir 0 en una casilla que no corresponde al método: déjela vacía.",
      "Usar una partida de la biblioteca sin completar el precio de sus recursos.",
    ],
    revisar: [
      "La columna Estado en OK; lo que diga Revisar explica qué falta.",
      "En la ficha de la derecha, cuánto pesan la mano de obra y los materiales: un error de unidad salta a la vista.",
    ],
  },

  gastos: {
    titulo: "Gastos generales",
    fin: "Sustentar los gastos generales rubro por rubro, en lugar de usar un solo porcentaje.",
    antes: ["Registre el plazo original en Proyecto: lo usan los gastos que se pagan por mes."],
    pasos: [
      "Pulse «Cargar plantilla de rubros». Complete las cantidades y los precios, y borre los rubros que no correspondan.",
      "Si ya tiene un porcentaje, «Crear desde el %» pone su monto en una línea para que lo reparta.",
      "Compare el total del resumen con lo que esperaba. Hasta aquí el presupuesto no ha cambiado.",
      "Pulse «Desagregado» para que el presupuesto use este total.",
    ],
    ejemplo:
      "Un residente a tiempo completo cuesta S/ 8,000 al mes y el plazo es de 90 días: 3 meses × 8,000 = 24,000. Si el plazo original pasa a 120 días, la línea sube sola a 32,000.",
    campos: [
      ["Fijo o variable", "Variable es lo que crece con la duración de la obra, como los sueldos."],
      ["Vinculado al plazo", "Con Sí, el tiempo de la línea es el plazo original en meses."],
      ["Participación", "Qué parte de su tiempo dedica a esta obra: 50 si es la mitad."],
      ["Tasa y base", "Para fianzas y tributos, que son un porcentaje de otro monto."],
    ],
    errores: [
      "Pasar a «Desagregado» con rubros sin precio: el gasto general baja sin motivo.",
      "Repetir un gasto que ya es una partida, como la caseta o la guardianía.",
    ],
    revisar: [
      "El resumen en OK.",
      "El total de gastos generales, igual a «Gastos generales en la hoja resumen».",
    ],
  },

  presupuesto: {
    titulo: "Presupuesto",
    consulta: true,
    fin: "Leer e imprimir el presupuesto completo. Sus cifras se corrigen en Partidas y APU, Gastos generales y Proyecto.",
    antes: ["Complete el APU y el metrado de cada partida, y las tasas en Proyecto."],
    pasos: [
      "Busque una partida y elíjala. A la derecha, «Ver análisis unitario →» lleva a su APU.",
      "Pulse «Resumen y firmas» para ver el pie, y «Firmas» para escribir quién elabora, revisa y aprueba.",
      "Si además se financia la supervisión o el expediente, agréguelos en los conceptos fuera del presupuesto de obra.",
      "Pulse «PDF» para el presupuesto, o «Expediente de costos» para un solo documento con APU, insumos, gastos generales y fórmula.",
    ],
    ejemplo:
      "Costo directo 32,479.36, con 12 % de gastos generales (3,897.52) y 8 % de utilidad (2,598.35): subtotal 38,975.23. Con 18 % de IGV (7,015.54), el total es 45,990.77.",
    campos: [
      ["Estimado", "Lo que hoy resulta de sus metrados y sus APU."],
      ["Original y vigente", "El contrato firmado, y el mismo con las modificaciones aprobadas."],
      [
        "Vig. – est.",
        "El contrato vigente menos el estimado. Negativo: la obra costaría más de lo contratado.",
      ],
    ],
    errores: [
      "Corregir un APU y esperar que cambie el contrato: una vez aprobado conserva sus precios.",
      "Imprimir con montos en Revisar: falta una tasa en Proyecto o alguna partida tiene observaciones.",
    ],
    revisar: [
      "Ningún monto en Revisar.",
      "Los capítulos que más pesan, y el costo por m² si registró el área techada.",
    ],
  },

  insumos: {
    titulo: "Insumos",
    consulta: true,
    fin: "Saber cuánto de cada recurso necesita la obra y cuánto pesa en su costo.",
    antes: ["Complete el APU y el metrado de cada partida: de ahí salen las cantidades."],
    pasos: [
      "Con subpresupuestos, elija arriba uno o el consolidado.",
      "Mire primero los de mayor incidencia: pocos recursos suman casi todo el costo.",
      "Para pedir precios o planificar compras, llévese la lista con «Excel» o «PDF».",
    ],
    ejemplo:
      "608 m² de losa llevan 0.8683 bolsas de cemento por m², con el desperdicio incluido: unas 528 bolsas.",
    campos: [
      ["Cantidad total", "El aporte de cada APU por el metrado de su partida, con desperdicio."],
      ["Incidencia", "Parte del costo directo que se va en ese recurso."],
      ["Herramientas", "Son un porcentaje de la mano de obra: tienen costo, pero no cantidad."],
    ],
    errores: [
      "Comprar con esta lista cuando faltan metrados o APU: lo que falta no suma.",
      "Buscar una diferencia de céntimos con el costo directo: viene del redondeo de cada partida.",
    ],
    revisar: [
      "Que los recursos de mayor incidencia tengan cotizaciones.",
      "Que las cantidades grandes sean creíbles: 10 veces más cemento suele ser un error de unidad.",
    ],
  },

  polinomica: {
    titulo: "Polinómica",
    fin: "Proponer la fórmula de reajuste: agrupar los índices del presupuesto en monomios y obtener sus coeficientes.",
    antes: [
      "Complete el índice (IU) de cada recurso.",
      "Registre gastos generales y utilidad en Proyecto: entran en la fórmula con el índice 39.",
    ],
    pasos: [
      "Escriba en la columna «Monomio» un número del 1 al 8. Los índices con el mismo número forman un monomio.",
      "Agrupe los pequeños con uno parecido: cada monomio debe llegar a 0.05.",
      "Con el botón «Índice» elija si al monomio lo representa un solo índice o el promedio de hasta tres.",
      "Cuando la fórmula esté en OK, pulse «Copiar a Reajuste».",
    ],
    ejemplo:
      "La mano de obra pesa 31.78 % y las herramientas 0.95 %. Un monomio solo de herramientas daría 0.010, menos de lo permitido. Póngales a las dos el número 1 y quedará un monomio de 0.327.",
    campos: [
      ["Incidencia", "Qué parte del presupuesto sin IGV corresponde a cada índice."],
      ["Coeficiente", "La incidencia del monomio, con tres decimales. Todos suman 1.000."],
      ["Índice 39", "El de precios al consumidor: reajusta los gastos generales y la utilidad."],
    ],
    errores: [
      "Dejar un índice sin monomio: la fórmula no se puede copiar.",
      "Copiar otra vez después de completar la fórmula en Reajuste: la propuesta la reemplaza.",
    ],
    revisar: ["La suma en 1.000 y el estado en OK.", "«Costo de recursos sin IU (debe ser cero)» en 0.00."],
  },
};
