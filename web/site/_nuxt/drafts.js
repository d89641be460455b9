// What people write is kept on this computer with every key, until the wiki has it. Whoever shows drafts listens for
// "drafts", also when another window has changed them.

const prefix = 'pelora.draft.'; // of a draft's number, which is the time at which it was begun
const unkept = new Map(); // those for which there is no more room, by their numbers
const blank = { title: '', text: '' };
const isBlank = ({ title, text }) => !title.trim() && !text.trim();
const tell = () => dispatchEvent(new Event('drafts'));

export const readDraft = (id) => unkept.get(id) ?? JSON.parse(localStorage.getItem(prefix + id)) ?? blank;
export const isKept = (id) => !unkept.has(id);

export function keepDraft(id, draft) {
  unkept.delete(id);
  try {
    if (isBlank(draft)) localStorage.removeItem(prefix + id);
    else localStorage.setItem(prefix + id, JSON.stringify(draft));
  } catch {
    unkept.set(id, draft);
  }
  tell();
}

export const dropDraft = (id) => keepDraft(id, blank);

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
export function drafts() {
  const kept = Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  const ids = new Set([...kept.map((key) => key.slice(prefix.length)), ...unkept.keys()]);
  return [...ids].sort().reverse().map((id) => ({ id, path: `/drafts/${id}`, title: titleAndText(readDraft(id))[0] }));
}

addEventListener('storage', ({ key }) => key?.startsWith(prefix) && tell());

// Earlier versions had one of each window.
for (const [id, ...keys] of [['0', 'pelora.title', 'pelora.text'], ['1', '', 'pelora.capture']]) {
  const [title, text] = keys.map((key) => localStorage.getItem(key) ?? '');
  if (title || text) keepDraft(id, { title, text });
  for (const key of keys) localStorage.removeItem(key);
}
