// What people write is kept on this computer with every key, until the wiki has it. Whoever shows drafts listens for
// "drafts", also when another window has changed them.

const unkept = new Map(); // those for which there is no more room, by their keys
const blank = { title: '', text: '' };
const isBlank = ({ title, text }) => !title.trim() && !text.trim();
const tell = () => dispatchEvent(new Event('drafts'));

// Drafts belong to the account under which they were begun. What is written before that is known waits for it.
const ownerKey = 'pelora.account';
let account = sessionStorage.getItem(ownerKey) ?? ''; // as this window was told before it was loaded anew
const prefix = () => (account ? `pelora.draft/${account}/` : 'pelora.draft.');
const keyOf = (id) => prefix() + id; // the number is the time at which it was begun

export const owner = () => account;
export const readDraft = (id) => unkept.get(keyOf(id)) ?? JSON.parse(localStorage.getItem(keyOf(id))) ?? blank;
export const isKept = (id) => !unkept.has(keyOf(id));

function put(id, draft) {
  const key = keyOf(id);
  unkept.delete(key);
  try {
    if (isBlank(draft)) localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(draft));
  } catch {
    unkept.set(key, draft);
  }
}

export function keepDraft(id, draft) {
  put(id, draft);
  tell();
}

export const dropDraft = (id) => keepDraft(id, blank);

function numbers() {
  const keys = new Set([...Object.keys(localStorage), ...unkept.keys()]);
  return [...keys].filter((key) => key.startsWith(prefix())).map((key) => key.slice(prefix().length));
}

// Shows the drafts of whose wiki this is by its present state; while nobody is signed in, those of the last one. Gives
// whether there were somebody else's.
export function changeOwner({ account: told, trouble }) {
  if (trouble === '') return false; // a bridge is starting, and will tell
  const last = account;
  const next = told || last || localStorage.getItem(ownerKey);
  if (!next || next === last) return false;
  const waiting = last ? [] : numbers().map((id) => [id, readDraft(id)]);
  for (const [id] of waiting) put(id, blank);
  account = next;
  for (const [id, draft] of waiting) put(id, draft);
  for (const storage of [sessionStorage, localStorage]) {
    try {
      storage.setItem(ownerKey, next);
    } catch {} // full
  }
  tell();
  return Boolean(last);
}

// The first line of a text is its title, with or without Markdown's mark for it. Of a whole paragraph only the
// beginning is, and the text keeps all of it.
export function takeTitle(text) {
  const all = text.trim();
  const [first, ...rest] = all.split('\n');
  const title = first.replace(/^#+\s+/, '');
  if (title.length <= 80) return [title, rest.join('\n').trim()];
  return [`${/^.{1,79}(?!\S)|^.{79}/u.exec(title)[0].trimEnd()}…`, all];
}

export const titleAndText = ({ title, text }) => (title.trim() ? [title.trim(), text.trim()] : takeTitle(text));

// All that there are, the last one first.
export const drafts = () =>
  numbers().sort().reverse().map((id) => ({ id, path: `/drafts/${id}`, title: titleAndText(readDraft(id))[0] }));

addEventListener('storage', ({ key }) => key?.startsWith(prefix()) && tell());

// Earlier versions had one of each window.
for (const [id, ...keys] of [['0', 'pelora.title', 'pelora.text'], ['1', '', 'pelora.capture']]) {
  const [title, text] = keys.map((key) => localStorage.getItem(key) ?? '');
  if (title || text) keepDraft(id, { title, text });
  for (const key of keys) localStorage.removeItem(key);
}
