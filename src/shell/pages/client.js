// What the program's own pages see of it: `window.pelora`.
//
//   await pelora.invoke('desktop_pick_path', { kind: 'file' })    the answer, or a rejection with the error's text
//   const stop = await pelora.listen('deep-link', ({ payload }) => …)
//
// Bytes may stand anywhere among the arguments, as an ArrayBuffer or a view of one.
//
// The shell runs this in top frames only, before the page's own scripts. `key` proves that a call comes from here and
// not from a stranger's frame within the page, so it must not leave this function.
(key, origins) => {
  if (!origins.includes(`${location.protocol}//${location.host}`)) return;

  const channel = window.webkit.messageHandlers.pelora;
  const listeners = new Map(); // event -> the functions that want it

  const toBase64 = (bytes) => {
    const step = 3 * 8192; // a multiple of 3, so that the pieces join
    let text = '';
    for (let at = 0; at < bytes.length; at += step) {
      text += btoa(String.fromCharCode.apply(null, bytes.subarray(at, at + step)));
    }
    return text;
  };

  const packBytes = (name, value) => {
    if (value instanceof ArrayBuffer) return { $bytes: toBase64(new Uint8Array(value)) };
    if (!ArrayBuffer.isView(value)) return value;
    return { $bytes: toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) };
  };

  const invoke = async (command, args = {}) => {
    const message = `${JSON.stringify({ key, command })}\n${JSON.stringify(args, packBytes)}`;
    try {
      return JSON.parse(await channel.postMessage(message));
    } catch (error) {
      throw error instanceof Error ? error.message : error;
    }
  };

  const listen = async (event, handler) => {
    const listener = { handler };
    listeners.set(event, [...(listeners.get(event) ?? []), listener]);
    await invoke('plugin:event|listen', { event });
    return () => {
      listeners.set(event, listeners.get(event).filter((other) => other !== listener));
    };
  };

  // For the shell: takes pairs of an event and its payload's JSON text.
  const receive = (events) => {
    for (const [event, payload] of events) {
      for (const { handler } of listeners.get(event) ?? []) {
        try {
          handler({ event, payload: JSON.parse(payload) });
        } catch (error) {
          reportError(error);
        }
      }
    }
  };

  Object.defineProperty(window, 'pelora', { value: Object.freeze({ invoke, listen, receive }) });
}
