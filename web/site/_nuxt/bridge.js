// The way to the bridge, the local program that keeps the offline wiki.

const { invoke, listen } = window.pelora;
let port; // undefined while no bridge answers
listen('bridge-terminated', () => (port = undefined)); // another user's program may take it

async function call(path, options) {
  port ??= await invoke('bridge_get_port');
  try {
    return await (await fetch(`http://127.0.0.1:${port}${path}`, options)).json();
  } catch (error) {
    if (error.name === 'AbortError') throw error;
    port = undefined; // the next bridge has another one
    throw new Error('the bridge has ended');
  }
}

// Runs one of the bridge's tools and gives its result. Its error's text is the rejection's message.
export async function runTool(name, args = {}, signal) {
  const { result, error } = await call('/mcp/messages', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }),
    signal,
  });
  if (error) throw new Error(error.message);
  if (result.isError) throw new Error(result.content[0].text);
  return result;
}

// The same for tools that answer with a list, which has `cut` when there is more, and as `guesses` the words that were
// searched for in place of mistyped ones.
export async function askTool(...asked) {
  const { content } = await runTool(...asked);
  const [list, ...remarks] = content.map(({ text }) => text);
  const guesses = [...remarks.join().matchAll(/so "([^"]*)" was searched for/g)].map(([, word]) => word);
  return Object.assign(JSON.parse(list), { cut: remarks.some((text) => text.startsWith('There are more')), guesses });
}

// The document that has come of a text, although nobody heard of it: its number and version, 0 for none. `change` is
// the wiki's last one before that.
export const findMade = (title, markdown, change) =>
  call('/wiki/made', { method: 'POST', body: JSON.stringify({ title, markdown, change }) });

// How the wiki is; see followWiki().
export const stateOfWiki = () => call('/wiki/state');

export const showFolderOf = (file) => invoke('open_local_folder_cmd', { path: file.replace(/\/[^/]*$/, '') });

// Takes over what the service has, however long that takes.
export const syncNow = () => call('/sync', { method: 'POST' });

// Tells `told` how the wiki is, at first and whenever that changes: what the bridge says of it, or only a
// `trouble` while none answers. That is empty at first: a bridge starts within a moment, and again by itself.
// Gives a function that looks at once.
export function followWiki(told) {
  let known, timer, looking, silentSince, ends = 0, lastLine = '';
  let lastWords = ''; // with which it has ended
  let hidden = ''; // why no page finds it, though it runs
  const look = async () => {
    if (looking) return;
    looking = true;
    clearTimeout(timer);
    let state;
    try {
      state = await stateOfWiki();
      [silentSince, ends, lastWords] = [undefined, 0, ''];
    } catch (error) {
      silentSince ??= Date.now();
      const reason = String(error.message ?? error);
      const isBroken = reason.startsWith('load config: '); // until somebody mends the file
      const isKnown = lastWords.includes('config.json'); // the same
      const lasts = isKnown || hidden || ends > 2 || Date.now() - silentSince > 10_000;
      state = { trouble: isBroken ? reason : lasts ? hidden || lastWords || reason : '' };
    }
    looking = false;
    const text = JSON.stringify([state, new Date().toDateString()]); // at midnight "Today" becomes "Yesterday"
    if (text !== known) told(state);
    known = text;
    const waits = 'trouble' in state || state.syncing ? 500 : 2000;
    timer = setTimeout(look, document.hidden ? 15 * waits : waits);
  };
  listen('bridge-terminated', () => {
    ends += 1;
    [hidden, lastWords] = ['', lastLine];
    known = undefined; // what has failed meanwhile is to be done again, also when the next one is there at once
    look();
  });
  listen('bridge-log', ({ payload }) => {
    const line = payload.replace(/^\[[^\]]*\] [\d/]+ [\d:.]+ /, '').trim(); // without program and time
    if (line.includes("can't find this bridge")) hidden = line;
    if (line) lastLine = line;
  });
  addEventListener('visibilitychange', look);
  look();
  return look;
}
