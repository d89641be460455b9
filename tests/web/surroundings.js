// What the pages under test see of the program and its bridge. Tests change `wiki` as they like, and `tell` events.
const longText = Array.from({ length: 60 }, (_, line) => `Paragraph ${line}`).join('\n\n');

window.wiki = {
  state: {
    signed_in: true,
    account: 'mara',
    write_enabled: true,
    config_file: '/home/mara/config.json',
    config_error: '',
    syncing: false,
    sync_error: '',
    sign_in_expired: false,
    last_change: 1,
  },
  spaces: [],
  documents: [
    { id: 1, title: 'Alarms', updated: '2025-09-12T09:00:00Z', body: longText },
    { id: 2, title: 'Batteries', updated: '2025-09-11T09:00:00Z', body: 'They last for *years*.' },
    { id: 3, title: 'Calibrating', updated: '2025-09-10T09:00:00Z', body: 'Once a year.' },
  ],
  isGone: Boolean(top.isStarting), // the bridge doesn't answer
  refusal: '', // what every tool that writes fails with
  isSlow: false, // such a tool does its work then all the same, which the next synchronisation shows
  late: [], // that work
  isCut: false, // the synchronisation breaks off before it comes to what is new
  note: '', // what a search says beside its results
  made: {}, // documents, by the drafts and the words of which they were made
  link: '', // that no page has taken yet
};

// Where the program stores what all its windows keep: it may fail, or take its time.
top.disk ??= { drafts: {}, failure: '', turn: null };
window.disk = top.disk;

const listeners = {};
window.tell = (event, payload) => (listeners[event] ?? []).forEach((hear) => hear({ event, payload }));
const program = {
  bridge_get_port: () => 1,
  web_bundle_status: () => ({ state: 'idle' }),
  has_quick_capture_shortcut: () => top.hasShortcut,
  has_pending_sign_in: () => wiki.link.startsWith('pelora://magic-login?'),
  take_pending_deep_link: () => wiki.link,
  keep_draft({ name, draft }) {
    if (draft) disk.drafts[name] = draft;
    else delete disk.drafts[name];
  },
  async store_drafts() {
    await disk.turn;
    if (disk.failure) throw disk.failure;
  },
};
window.pelora = {
  invoke: async (command, given) => program[command]?.(given) ?? null,
  listen: async (event, hear) => (listeners[event] ??= []).push(hear),
};

const documentsIn = (space) => wiki.documents.filter(({ space_id: own }) => !space || own === space);
function store(change) {
  if (wiki.isSlow) wiki.late.push(change);
  if (wiki.refusal) throw wiki.refusal;
  change();
}
const tools = {
  pelora_list_spaces: () => wiki.spaces,
  pelora_list_recent: ({ space_id: space }) => documentsIn(space),
  pelora_search: ({ query, space_id: space }) =>
    documentsIn(space).filter(({ title }) => title.toLowerCase().startsWith(query.replace('*', ''))),
  pelora_read_doc: ({ id }) => wiki.documents.find((document) => document.id === id),
  pelora_create_document({ title, markdown, draft, ...place }) {
    const made = (wiki.made[[draft, title, markdown]] ??=
      { id: 9, title, updated: new Date().toISOString(), body: markdown, ...place });
    store(() => wiki.documents.includes(made) || wiki.documents.unshift(made));
    return { id: 9 };
  },
  pelora_update_document({ id, title, markdown }) {
    store(() => Object.assign(tools.pelora_read_doc({ id }), { title, body: markdown }));
    return { id };
  },
};
const routes = {
  '/wiki/state': () => wiki.state,
  '/sync'() {
    wiki.state.sync_error = wiki.isSlow ? '' : wiki.refusal;
    if (!wiki.state.sync_error && !wiki.isCut) for (const change of wiki.late.splice(0)) change();
    return {};
  },
  '/wiki/made': ({ title, markdown }) =>
    wiki.documents.find((document) => document.title === title && document.body === markdown) ?? { id: 0 },
};
const load = window.fetch;
window.stored = async (markdown) => (await load(`/stored?${encodeURIComponent(markdown)}`)).text();
window.fetch = async (address, { body } = {}) => {
  if (wiki.isGone) throw new TypeError('Load failed');
  const { pathname } = new URL(address);
  if (routes[pathname]) return new Response(JSON.stringify(routes[pathname](body && JSON.parse(body))));
  const { name, arguments: given } = JSON.parse(body).params;
  try {
    const all = tools[name](given);
    const found = given.limit ? all.slice(0, given.limit) : all;
    const remarks = found.length < all.length ? [{ text: 'There are more than these.' }] : [];
    if (name === 'pelora_search' && wiki.note) remarks.push({ text: wiki.note });
    return new Response(
      JSON.stringify({ result: { _meta: found, content: [{ text: JSON.stringify(found) }, ...remarks] } }),
    );
  } catch (reason) {
    return new Response(JSON.stringify({ result: { isError: true, content: [{ text: reason }] } }));
  }
};

// --- What a user does and sees ----------------------------------------------------------------------

window.until = async (isSo) => {
  for (const end = Date.now() + 60_000; Date.now() < end; await new Promise((go) => setTimeout(go, 5))) {
    if (isSo()) return;
  }
  throw new Error(`never: ${isSo} in “${document.body.innerText}”`);
};
window.change = (part) => {
  Object.assign(wiki.state, part);
  dispatchEvent(new Event('visibilitychange')); // the page looks at once
};
window.write = (id, text) => {
  document.getElementById(id).value = text;
  document.getElementById(id).dispatchEvent(new Event('input', { bubbles: true }));
};
window.press = (key, more = {}) =>
  document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more }));
