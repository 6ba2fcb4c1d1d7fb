// La página que abre el teléfono: envía las fotos elegidas, una por una.
(() => {
  // Checked here to warn before sending; the receiver applies its own limits again.
  const MAX_FOTOS = 100;
  const MAX_BYTES = 30 * 1024 * 1024;
  // Two minutes per photo, just under the 125 seconds the server grants a request, so the phone
  // gives up first and can explain it.
  const PLAZO_MS = 120_000;
  const hallar = id => document.getElementById(id);
  const [enviar, detener, avance, estado, lista] = ["enviar", "detener", "avance", "estado", "lista"].map(
    hallar,
  );
  const selectores = [hallar("varias"), hallar("una")];

  // El enlace no queda en la barra ni en el historial; la pestaña lo recuerda por si se recarga.
  const token = location.hash.slice(1) || sessionStorage.getItem("codigo") || "";
  // A malformed code is not stored, and the page ends up asking for the QR again.
  const valido = /^[0-9a-f]{64}$/.test(token);
  if (valido) sessionStorage.setItem("codigo", token);
  history.replaceState(null, "", location.pathname);

  // The whole batch in order of choice. Entries are not removed, so a retry goes over the same
  // list and skips what was received.
  const fotos = [];
  let enviando = false;
  let detenido = false;
  // Control of the upload in progress, so that the stop button can interrupt it.
  let envio = null;
  const recibidas = () => fotos.filter(foto => foto.recibida).length;

  // Rebuilds the list from `fotos` after each change. Names go in as `textContent`, so they are
  // not read as HTML. The error style depends on the text starting with `Error`, which
  // `enviarTodas` writes.
  function dibujar() {
    lista.replaceChildren(
      ...fotos.map(({ archivo, dice }) => {
        const linea = document.createElement("li");
        linea.textContent = `${archivo.name} — ${dice}`;
        linea.classList.toggle("error", dice.startsWith("Error"));
        return linea;
      }),
    );
    avance.value = recibidas();
  }

  function elegir({ target }) {
    // `enviarTodas` is walking through the list and has already fixed the maximum of the progress
    // bar.
    if (enviando) return;
    const nuevas = [...target.files];
    // Emptied after copying the files, because it also clears the selector's list. This way
    // choosing the same file again fires `change`.
    target.value = "";
    // All or nothing: with 90 photos chosen, 15 more make 105 and none of the 15 is added.
    if (fotos.length + nuevas.length > MAX_FOTOS) {
      estado.textContent = "Máximo 100 fotos. Envíe este lote antes de escanear otro QR.";
      return;
    }
    fotos.push(...nuevas.map(archivo => ({ archivo, dice: "Pendiente", recibida: false })));
    estado.textContent = `${fotos.length} fotos seleccionadas.`;
    dibujar();
  }

  // Returns an empty text if the photo arrived, or the reason if not. Network failures come back
  // as text too, so one bad photo does not stop the batch.
  async function subir(archivo) {
    if (archivo.size > MAX_BYTES) return "supera 30 MB";
    envio = new AbortController();
    const plazo = setTimeout(() => envio.abort(), PLAZO_MS);
    try {
      const respuesta = await fetch("/foto", {
        method: "POST",
        credentials: "omit",
        signal: envio.signal,
        headers: {
          Authorization: `Bearer ${token}`,
          "Content-Type": "application/octet-stream",
          "X-Foto-Nombre": encodeURIComponent(archivo.name),
        },
        body: archivo,
      });
      if (respuesta.ok) return "";
      // A reply that is not JSON becomes an empty object, and the general message is used.
      const { error } = await respuesta.json().catch(() => ({}));
      return error || "No se pudo enviar.";
    } catch (error) {
      // The time limit and the stop button both abort, so they share this text.
      return error.name === "AbortError" ? "envío interrumpido; pulse Reintentar" : error.message;
    } finally {
      clearTimeout(plazo);
    }
  }

  function ocupar(si) {
    enviando = si;
    for (const control of [enviar, ...selectores]) control.disabled = si;
    detener.hidden = !si;
  }

  async function enviarTodas() {
    if (enviando) return;
    if (fotos.length === 0) {
      estado.textContent = "Primero seleccione las fotos.";
      return;
    }
    detenido = false;
    ocupar(true);
    avance.max = fotos.length;
    for (const foto of fotos) {
      // Looked at between photos; the one in progress is interrupted by `envio.abort()`.
      if (detenido) break;
      // On a retry only the missing ones are sent.
      if (foto.recibida) continue;
      foto.dice = "Enviando…";
      dibujar();
      const error = await subir(foto.archivo);
      foto.recibida = !error;
      foto.dice = error ? `Error: ${error}` : "Recibida; confírmela en la computadora";
      dibujar();
    }
    ocupar(false);
    estado.textContent = `${recibidas()} de ${fotos.length} recibidas. Las fotos solo se guardarán en la obra cuando se acepten en la computadora.`;
    enviar.textContent = recibidas() < fotos.length ? "Reintentar pendientes" : "Enviar fotos";
  }

  for (const selector of selectores) selector.addEventListener("change", elegir);
  enviar.addEventListener("click", enviarTodas);
  detener.addEventListener("click", () => {
    // The mark goes along with the abort: aborting alone would fail this photo and move on to the
    // next.
    detenido = true;
    envio?.abort();
  });
  if (!valido) {
    estado.textContent = "Esta página necesita el QR de la computadora. Escanéelo nuevamente.";
    enviar.disabled = true;
  }
})();
