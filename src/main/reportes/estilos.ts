// La hoja de estilos de todos los informes. Los nombres de clase son el vocabulario de quienes arman los cuerpos.

const TEXTO = "#0f172a";
const PIZARRA = "#1e293b";
const AZUL = "#1e3a6e";
export const GRIS = "#526075";
export const REGLA_CLARA = "#c3ccd9";
const CABEZA = "#e9eef6";
const TITULO = "#e4ebf6";
const SUBTITULO = "#f1f5fb";
const TOTAL = "#f0f2f6";

export const TIPOGRAFIA = `Inter, "Segoe UI", Arial, sans-serif`;
export const MARGEN_LATERAL = "11mm";

/** Con la leyenda más larga bajo cada foto, la hoja todavía cabe en una página. */
const ESTILOS_FOTOS = `
.hoja-fotos { display: grid; grid-template-columns: 1fr 1fr; gap: 5mm; break-inside: avoid; }
.hoja-fotos[data-fotos="2"] { grid-template-columns: 1fr; }
.hoja-fotos + .hoja-fotos { break-before: page; }
.hoja-fotos figure { min-width: 0; margin: 0; break-inside: avoid; }
.hoja-fotos :is(img, figure > div) { display: grid; place-items: center; width: 100%; height: 92mm; margin-bottom: 1.5mm;
  border: .4pt solid ${REGLA_CLARA}; background: #f8fafc; color: ${GRIS}; object-fit: contain; }
.hoja-fotos[data-fotos="2"] :is(img, figure > div) { height: 108mm; }
.hoja-fotos[data-fotos="6"] :is(img, figure > div) { height: 54mm; }
.hoja-fotos figcaption { font-size: 8pt; line-height: 1.35; overflow-wrap: anywhere; }
.hoja-fotos small { display: block; font-size: 7.2pt; color: ${GRIS}; }`;

export const estilosPagina = (horizontal: boolean): string => `
@page { size: A4 ${horizontal ? "landscape" : "portrait"}; margin: 15.5mm ${MARGEN_LATERAL} 14.5mm ${MARGEN_LATERAL}; }
/* Nadie lo ve en pantalla: dibujarlo ahí antes de imprimir sería hacerlo dos veces. */
@media screen { body { display: none; } }
* { box-sizing: border-box; }
body { margin: 0; font: 8.5pt ${TIPOGRAFIA}; color: ${TEXTO};
  -webkit-print-color-adjust: exact; print-color-adjust: exact; }

h1 { margin: 0; font-size: 11.8pt; font-weight: 700; letter-spacing: .02em; text-transform: uppercase; text-wrap: balance; }
h2 { margin: 9pt 0 3.5pt; padding-bottom: 1.5pt; border-bottom: .6pt solid ${REGLA_CLARA};
  font-size: 9.6pt; font-weight: 600; break-after: avoid; break-inside: avoid; }
h3 { margin: 7pt 0 2.5pt; font-size: 8.8pt; font-weight: 600; color: ${AZUL}; break-after: avoid; break-inside: avoid; }
p { margin: 0 0 5pt; font-size: 9pt; line-height: 1.45; orphans: 2; widows: 2; }
ol, ul { margin: 0 0 5pt; padding-left: 16pt; font-size: 9pt; line-height: 1.45; }
.sub { margin-top: 1.5pt; font-size: 8pt; color: ${GRIS}; }
.nota { margin-top: 4pt; font-size: 7.6pt; color: ${GRIS}; }
table + .nota { break-before: avoid; }
.bloque { break-inside: avoid; }
.salto { break-before: page; }
:is(h1, h2, h3, .ident, .cajetin-s10) + .salto { break-before: auto; }
.ok { color: #15703a; }
.rev { color: #a04d06; }
.neg { color: #b42318; }
mark { background: #fdf1d6; color: inherit; }

table { width: 100%; margin: 2pt 0 6pt; border-collapse: collapse; }
thead { display: table-header-group; }
tr { break-inside: avoid; }
th { padding: 2.5pt 4pt; border: .4pt solid ${REGLA_CLARA}; border-top: .9pt solid ${PIZARRA};
  border-bottom: .9pt solid ${PIZARRA}; background: ${CABEZA}; font-size: 7.5pt; font-weight: 600;
  text-align: left; vertical-align: bottom; }
td { padding: 1.9pt 4pt; border: .4pt solid ${REGLA_CLARA}; vertical-align: top; }
.n { text-align: right; font-variant-numeric: tabular-nums; }
td.n { white-space: nowrap; }
.c { text-align: center; }
tr.tit > td { background: ${TITULO}; font-weight: 600; }
tr.tot > td { border-top: .9pt solid ${PIZARRA}; border-bottom: 1.1pt solid ${PIZARRA}; background: ${TOTAL};
  font-weight: 600; }
tr.neto > td { border-top: .9pt solid ${PIZARRA}; border-bottom: 1.1pt solid ${PIZARRA}; background: ${TITULO};
  font-weight: 700; }
/* Al pie de la página, ni un título ni una sola fila de la tabla; en la siguiente, ni un total solo. */
:is(tr.tit, tbody > tr:first-child:not(:last-child)) { break-after: avoid; }
tr:is(.tot, .neto, :last-child) { break-before: avoid; }
/* La única fila de una tabla sin títulos ataría la tabla a lo anterior, y las firmas pasarían solas. */
tbody:first-child > tr:first-child { break-before: auto; }

.borrador { margin: 5pt 0; padding: 4pt 7pt; border: 1pt solid #b42318; color: #b42318; font-weight: 700;
  text-align: center; }
.cajetin-s10 { margin-bottom: 7pt; border: .95pt solid ${PIZARRA}; background: #fff; }
.cajetin-top { display: grid; grid-template-columns: minmax(115pt, 1.05fr) minmax(150pt, 1.5fr) auto; gap: 8pt;
  align-items: center; padding: 4pt 7pt; background: #f8fafc; }
.cajetin-emp { display: flex; gap: 6pt; align-items: center; min-width: 0; }
.logo-emp { flex: none; max-width: 86pt; max-height: 26pt; object-fit: contain; }
.emp-nom { overflow: hidden; font-size: 8pt; font-weight: 700; line-height: 1.2; overflow-wrap: anywhere; }
/* El punto de la primera parte de cada línea queda fuera de la caja. */
.emp-partes { margin-left: -.9em; }
.emp-partes span { display: inline-block; position: relative; padding-left: .9em; }
.emp-partes span::before { content: "·"; position: absolute; left: .3em; }
.emp-sub { font-size: 6.9pt; color: ${GRIS}; }
.cajetin-tit { text-align: center; }
.cajetin-fec { font-size: 7.4pt; text-align: right; white-space: nowrap; font-variant-numeric: tabular-nums; }
.ident { padding: 3.5pt 7pt; border-top: .6pt solid ${PIZARRA}; background: #fff; font-size: 7.8pt; line-height: 1.35; }
.id-par { display: grid; grid-template-columns: 1.25fr 1fr; gap: 8pt; }
.id-k { font-weight: 600; color: ${PIZARRA}; }

table.ancha th { padding: 2pt 4pt; font-size: max(7pt, .92em); white-space: nowrap; }
table.ancha th.env { white-space: normal; }
table.ancha td { padding: 1.6pt 4pt; }
table.ancha small { font-size: .88em; }
table.ancha caption { caption-side: top; text-align: left; font-size: 7.6pt; color: ${GRIS}; }
.rotulo-tabla { font-size: 7.6pt; color: ${GRIS}; break-after: avoid; }
table.resumen :is(th, td) { padding: 1.2pt 5pt; line-height: 1.15; }
table.compacta { font-size: 7.4pt; }
table.compacta :is(th, td) { padding: 1.6pt 3pt; }
table.compacta th { font-size: 7pt; white-space: normal; }
table.val { table-layout: fixed; font-size: 8pt; }
table.val th { font-size: 7.4pt; line-height: 1.15; white-space: normal; text-align: center; }
table.val th.izq { text-align: left; }
table.val td { padding: 1.7pt 3pt .5pt; line-height: 1.15; overflow-wrap: anywhere; }
table.val td:nth-child(-n+2), table.ancha td:first-child:not([colspan]) { white-space: nowrap; }
table.pares :is(th, td) { border: 0; border-bottom: .5pt solid ${REGLA_CLARA}; }
table.pares th { padding-block: 1.9pt; background: none; font-size: inherit; vertical-align: top; white-space: nowrap; }
table.pares :is(th, td:first-child, .etq) { font-weight: 600; color: ${GRIS}; }

table.s10-ppto :is(th, td) { border-left: 0; border-right: 0; }
table.s10-ppto td { padding: 1.8pt 4pt; border-top: 0; border-bottom: .35pt solid ${REGLA_CLARA}; }
table.s10-ppto tr.tit.niv1 > td { border-top: .65pt solid ${PIZARRA}; border-bottom: .5pt solid ${PIZARRA};
  font-weight: 700; }
table.s10-ppto tr.tit.niv2 > td { background: ${SUBTITULO}; color: ${AZUL}; }
table.s10-ppto tr.tot > td { border-top: .95pt solid ${PIZARRA}; border-bottom: 1.15pt solid ${PIZARRA}; }
.pie-s10-wrap { margin-top: 5pt; text-align: right; break-inside: avoid; break-after: avoid; }
table.pie-s10 { width: 62%; margin: 0 0 0 auto; text-align: left; }
table.pie-s10 td { padding: 1.8pt 5pt; border: 0; border-bottom: .35pt solid ${REGLA_CLARA}; }
table.pie-s10 tr.sub-s10 > td { border-top: .7pt solid ${PIZARRA}; font-weight: 600; }
table.pie-s10 tr.tot > td { border-top: .95pt solid ${PIZARRA}; border-bottom: 1.2pt solid ${PIZARRA};
  font-weight: 700; }
.son-s10 { margin: 4pt 0 6pt; padding: 2.8pt 6pt; border-top: .8pt solid ${PIZARRA};
  border-bottom: 1.1pt solid ${PIZARRA}; background: #f8fafc; font-size: 7.9pt; font-weight: 700;
  letter-spacing: .01em; break-inside: avoid; break-after: avoid; }

.apu-s10 { margin-bottom: 7pt; border: .85pt solid ${PIZARRA}; }
.apu-s10 table { margin: 0; }
table.s10-apu-cab { table-layout: fixed; font-size: 7.8pt; }
table.s10-apu-cab td { padding: 2pt 5pt; border: 0; border-bottom: .55pt solid ${PIZARRA}; vertical-align: middle; }
table.s10-apu-cab tr.b1 > td { background: ${TITULO}; font-weight: 700; }
table.s10-apu-cab tr.b2 > td { background: ${SUBTITULO}; }
table.s10-apu-det { table-layout: fixed; font-size: 7.6pt; }
table.s10-apu-det th { padding: 1.8pt 3.5pt; border: 0; border-top: .6pt solid ${PIZARRA};
  border-bottom: .7pt solid ${PIZARRA}; font-size: 7.2pt; }
table.s10-apu-det td { padding: 1.4pt 3.5pt; border: 0; border-bottom: .3pt solid ${REGLA_CLARA};
  overflow-wrap: anywhere; }
table.s10-apu-det td.n { overflow-wrap: normal; }
table.s10-apu-det tr.s10-cat { break-after: avoid; }
table.s10-apu-det tr.s10-cat > td { background: #f8fafc; color: ${AZUL}; font-weight: 700; font-style: italic; }
table.s10-apu-det tr.s10-sub { break-before: avoid; }
table.s10-apu-det tr.s10-sub > td { border-top: .5pt solid ${PIZARRA}; border-bottom: .5pt solid ${PIZARRA};
  font-weight: 600; text-align: right; }
table.s10-apu-det tr.s10-tot { break-before: avoid; }
table.s10-apu-det tr.s10-tot > td { border-top: .8pt solid ${PIZARRA}; border-bottom: 0; font-weight: 700; }
table.s10-apu-det tr.s10-tot > td:first-child { font-size: 7pt; color: ${GRIS}; }

.dos { display: grid; grid-template-columns: 1fr 1fr; gap: 10pt; }
/* Tras una tabla de varias hojas el navegador partiría una firma antes que pasar entera; dentro de una línea no
   puede. Si caben con lo anterior, nunca van solas. */
.firmas { display: inline-grid; grid-template-columns: 1fr 1fr; gap: 40pt; width: 100%; margin-top: 8pt;
  vertical-align: top; }
:has(+ .firmas) { break-after: avoid; }
.fila-firmas > td { padding: 0; border: 0; }
.firma { font-size: 8pt; text-align: center; break-inside: avoid; }
.firma .espacio { height: 25mm; }
.firma .linea { padding-top: 3pt; border-top: .8pt solid ${PIZARRA}; }
.firma .linea > span { display: block; color: ${GRIS}; }
.cierre-val { display: grid; grid-template-columns: 1.15fr 1fr; gap: 18pt; margin-top: 8pt; break-inside: avoid; }
.cierre-val .firmas { grid-template-columns: 1fr; gap: 4pt; margin-top: 0; }
.cierre-val .firma .espacio { height: 22mm; }
svg[viewBox] { max-width: 100%; height: auto; }
${ESTILOS_FOTOS}
@page fotos { size: A4 portrait; }
.anexo-fotos { page: fotos; break-before: page; }
`;
