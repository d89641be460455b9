// What people write is kept on this computer with every key, until the wiki has it: by the shell, in a file for each
// draft. Whoever shows drafts listens for "drafts", also when another window has changed them.
import stored from './stored_drafts.js'; // as the shell has them when this page begins
import { fence } from './markdown.js';
import { takerAt } from './to_markdown.js';
import { plainly } from './words.js';

const { invoke } = window.pelora;
const all = new Map(Object.entries(stored)); // the drafts by their names, and the last account
const kept = new Set(); // the names of those that are on the disk, if perhaps without the last keys
const own = new Set(); // the numbers of those that were written in this window last
let trouble = ''; // why something isn't
let nextTry;

const blank = { title: '', text: '' };
const isBlank = ({ title, text }) => !title.trim() && !text.trim();
const tell = () => dispatchEvent(new Event('drafts'));

// Drafts belong to the account under which they were begun. What is written before that is known waits for it.
const ownerKey = 'pelora.account';
let account = sessionStorage.getItem(ownerKey) ?? ''; // as this window was told before it was loaded anew
const prefix = () => (account ? `draft/${account}/` : 'draft.');
const nameOf = (id) => prefix() + id; // the number is the time at which it was begun

export const owner = () => account;
export const readDraft = (id) => all.get(nameOf(id)) ?? blank;
export const isKept = (id) => !trouble && kept.has(nameOf(id));
export const troubleWith = (id) => (all.has(nameOf(id)) ? trouble : '');

function take(name, draft) {
  if (draft) return all.set(name, draft);
  all.delete(name);
  kept.delete(name);
}

// With its `tidier`'s account comes what another window does by itself, perhaps without knowing the last keys. The one
// in which a draft was written knows better, and says so.
const otherWindows = new BroadcastChannel('drafts');
otherWindows.onmessage = ({ data: [name, draft, tidier] }) => {
  const id = name.replace(/.*[./]/, '');
  if (tidier && !account) changeOwner({ account: tidier });
  if (tidier && own.has(id)) {
    put(name, all.get(name) ?? null);
  } else {
    own.delete(id);
    take(name, draft);
  }
  tell();
  store();
};

// The shell has it at once, before another window can answer, and then a moment to store it.
function put(name, draft, tidier) {
  take(name, draft);
  invoke('keep_draft', { name, draft });
  otherWindows.postMessage([name, draft, tidier]);
}

async function store() {
  clearTimeout(nextTry);
  const names = [...all.keys()];
  const [before, known] = [trouble, kept.size];
  try {
    await invoke('store_drafts');
    trouble = '';
    for (const name of names) if (all.has(name)) kept.add(name);
  } catch (error) {
    trouble = `${plainly(error)} Your text isn't kept. Please save it, or copy it.`;
    nextTry = setTimeout(store, 3000);
  }
  if (trouble !== before || kept.size !== known) tell();
}

// Who closes the window in which something was written is asked whether to lose it.
addEventListener('beforeunload', (event) => {
  if (trouble && [...own].some((id) => all.has(nameOf(id)))) event.returnValue = trouble;
});

export function keepDraft(id, draft) {
  own.add(id);
  put(nameOf(id), isBlank(draft) ? null : draft);
  tell();
  store();
}

export const dropDraft = (id) => keepDraft(id, blank);

// The same for one that has turned out to be in the wiki, unless another window is still writing it.
export function tidyAway(id) {
  put(nameOf(id), null, account);
  tell();
  store();
}

const numbers = () =>
  [...all.keys()].filter((name) => name.startsWith(prefix())).map((name) => name.slice(prefix().length));

// Shows the drafts of whose wiki this is by its present state; while nobody is signed in, those of the last one. Gives
// whether there were somebody else's.
export function changeOwner(state) {
  if (state.trouble === '') return false; // a bridge is starting, and will tell
  const last = account;
  const next = state.account || last || all.get('account');
  if (!next || next === last) return false;
  account = next;
  // Those that waited, and this user's of when the service had another address.
  const [user] = /\/\d+\/\d+$/.exec(next) ?? [''];
  const isLeft = (name) =>
    name.startsWith('draft.') ? !last : user && name.includes(`${user}/`) && !name.startsWith(prefix());
  for (const [name, draft] of [...all]) {
    if (!isLeft(name)) continue;
    put(nameOf(/\d+$/.exec(name)[0]), draft, next);
    put(name, null, next);
  }
  if (all.get('account') !== next) put('account', next);
  sessionStorage.setItem(ownerKey, next);
  tell();
  store();
  return Boolean(last);
}

const withoutEnds = (text) => text.replace(/^\s*\n/, '').trimEnd(); // a first line may be moved in

// The first words without any marks before them, and none of the line that opens code.
function firstWords(lines) {
  const words = lines.map((line) => (fence.test(line) ? '' : line.replace(/^(?:[^\p{L}\p{N}]|\d+[.)]\s)+/u, '')));
  return words.find(Boolean)?.replace(/\s*\|\s*$/, '') ?? lines[0];
}

// The first line of a text is its title, with or without Markdown's mark for it. Of a whole paragraph, a list, a table
// or code only the beginning is, and the text keeps all of it.
export function takeTitle(text) {
  const all = withoutEnds(text);
  const lines = all.split('\n');
  const isBlock = lines.length > 1 && (/^\s/.test(all) || takerAt(lines, 0));
  const title = isBlock ? firstWords(lines) : lines[0].trim().replace(/^#+\s+/, '');
  if (!isBlock && title.length <= 80) return [title, withoutEnds(lines.slice(1).join('\n'))];
  return [`${/^.{1,79}(?!\S)|^.{79}/u.exec(title)[0].trimEnd()}…`, all];
}

export const titleAndText = ({ title, text }) => (title.trim() ? [title.trim(), withoutEnds(text)] : takeTitle(text));

// All that there are, the last one first. With every key somebody counts them, and titles of long ones take their time.
export const drafts = () =>
  numbers().sort().reverse().map((id) => ({
    id,
    path: `/drafts/${id}`,
    get title() {
      return titleAndText(readDraft(id))[0];
    },
  }));

store(); // tells which of them are on the disk
