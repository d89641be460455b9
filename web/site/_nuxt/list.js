// The documents to choose from: the last changed ones, or what a search has found.
import { askTool } from './bridge.js';
import { drafts, readDraft } from './drafts.js';
import { element } from './markdown.js';
import { atService, open } from './page.js';
import { visit } from './places.js';
import { chooseAllSpaces, chosenSpace, forgetSpaces, originOf, refreshSpaces } from './spaces.js';
import { plainly } from './words.js';

const $ = (id) => document.getElementById(id);
const query = $('query');
const results = $('results');
const reading = $('reading');
const space = $('space');
const atFirst = 50; // rows
let wanted = atFirst; // there are more once somebody comes to their end

const links = () => [...results.querySelectorAll('a')];

// As the search takes texts: "soren" finds "Søren".
const others = { ł: 'l', ø: 'o', đ: 'd', ħ: 'h', ı: 'i', æ: 'ae', œ: 'oe', ß: 'ss', þ: 'th', ð: 'd' };
const simplified = (text) =>
  text.toLowerCase().normalize('NFD').replace(/\p{M}/gu, '').replace(/[łøđħıæœßþð]/g, (letter) => others[letter]);

const wordsOf = (text) => simplified(text).match(/[\p{L}\p{N}]+/gu) ?? [];

// `text` with the words marked that were searched for. The last one may go on.
function marked(text, words) {
  const beginning = words.at(-1);
  return text.split(/([\p{L}\p{M}\p{N}]+)/u).flatMap((part, index) => {
    const word = index % 2 ? simplified(part) : '';
    const isWhole = words.includes(word);
    if (!isWhole && !(beginning && word.startsWith(beginning))) return part;
    const end = isWhole ? part.length : beginning.length;
    return [element('mark', [part.slice(0, end)]), part.slice(end)];
  });
}

function row(address, title, snippet, origin) {
  // Its parts would be read without a pause, and as objects of their own they keep screen readers busy.
  const part = (name, content) => element(name, content, { ariaHidden: true });
  const parts = [part('b', title), ...(snippet ? [part('p', snippet)] : []), part('small', [origin])];
  const ariaLabel = parts.map(({ textContent }) => textContent).join('. ');
  return element('li', [element('a', parts, { ...address, ariaLabel, dir: 'auto' })]); // that of the title
}

function headingFor(text, found) {
  if (!text) return recent.heading;
  const place = space.value && ` in ${space.selectedOptions[0].text}`;
  const count = found.length + draftsWith(text).length;
  if (!count) return `Nothing found for “${text}”${place}`;
  if (found.guesses.length) return `Results for “${found.guesses.join('”, “')}”${place}`;
  if (found.cut) return `The first ${found.length} results${place}`;
  return (count === 1 ? 'One result' : `${count} results`) + place;
}

// What stands below the last row, if anything.
function remarkOn(text, found) {
  if (!text) return found.length ? '' : recent.hint;
  return space.value && element('button', ['Search all spaces'], { type: 'button', onclick: chooseAllSpaces });
}

// The keys that go through the whole window stop at the open document's row, else at the first.
function markCurrent() {
  const all = links();
  const current = all.find((link) => link.pathname === location.pathname);
  for (const link of all) {
    link.tabIndex = link === (current ?? all[0]) ? 0 : -1;
    if (link === current) link.setAttribute('aria-current', 'page');
    else link.removeAttribute('aria-current');
  }
}

// Whoever goes through the list stays there, at the same document or the same place. So do rows that say the same: a
// click may have begun there, and a screen reader is busy for seconds with a list that comes anew.
function replaceRows(rows) {
  const { activeElement: before } = document;
  const place = links().indexOf(before);
  const old = new Map([...results.children].map((row) => [row.says, row]));
  const next = rows.map((row) => old.get((row.says ??= row.innerHTML)) ?? row);
  if (next.length === old.size && next.every((row, index) => row === results.children[index])) return;
  for (const row of old.values()) if (!next.includes(row)) row.remove();
  for (const [index, row] of next.entries()) {
    const there = results.children[index];
    if (there !== row) results.insertBefore(row, there ?? null);
  }
  markCurrent();
  const all = links();
  const same = all.find((link) => link.pathname === before.pathname) ?? all[Math.min(place, all.length - 1)] ?? query;
  if (place >= 0) same.focus({ preventScroll: true });
}

let recent = {}; // what to say of the last changed ones: a heading, and a hint where there are none
let listed = { text: '', rows: [], goesOn: false }; // of the last search; and there is more

function draftsWith(text) {
  const parts = simplified(text).split(/[\s"]+/);
  return drafts().filter(({ id }) => {
    const draft = readDraft(id);
    const written = simplified(`${draft.title}\n${draft.text}`);
    return parts.every((part) => written.includes(part));
  });
}

// Drafts stand above the documents.
function showRows() {
  const rows = draftsWith(listed.text).map(({ path, title }) =>
    row({ href: path }, marked(title, wordsOf(listed.text)), '', 'Draft, only on this computer'));
  replaceRows([...rows, ...listed.rows]);
  goOn();
}

// Gets more before somebody comes to the end, with the mouse or the keys.
function goOn() {
  const { scrollHeight, scrollTop, clientHeight } = results;
  if (!listed.goesOn || scrollHeight - scrollTop >= 2 * clientHeight) return;
  listed.goesOn = false;
  wanted *= 2;
  search();
}

async function list(signal) {
  const text = query.value.trim();
  const unfinished = /[\p{L}\p{N}]$/u.test(text) ? '*' : ''; // the last word may go on
  // The model for similar pages may have to be loaded first.
  const isLate = setTimeout(() => ($('heading').textContent = 'Still looking'), 500);
  const found = await (text
    ? askTool('pelora_search', { query: text + unfinished, limit: wanted, ...chosenSpace() }, signal)
    : askTool('pelora_list_recent', { limit: wanted, ...chosenSpace() }, signal)
  ).finally(() => clearTimeout(isLate));
  const words = wordsOf([...found.guesses, text].join(' '));
  const rows = found.map((one) => {
    const snippet = one.snippet && marked(one.snippet, words);
    return row(atService(`/documents/${one.id}`), marked(one.title || 'Untitled', words), snippet, originOf(one));
  });
  const remark = remarkOn(text, found);
  if (remark) rows.push(element('li', [remark]));
  $('heading').textContent = headingFor(text, found);
  listed = { text, rows, goesOn: found.cut && found.length === wanted };
  showRows();
}

let searching = new AbortController();
let searched; // the last search

function search() {
  searching.abort();
  const { signal } = (searching = new AbortController());
  return (searched = list(signal).catch((error) => {
    if (!signal.aborted) $('heading').textContent = plainly(error); // the rows stay
  }));
}

function searchAnew() {
  results.scrollTop = 0;
  wanted = atFirst;
  search();
}

// For another wiki.
export function clearList() {
  query.value = '';
  wanted = atFirst;
  listed = { text: '', rows: [], goesOn: false };
  showRows();
  forgetSpaces();
}

export async function refreshList(heading, hint) {
  recent = { heading, hint };
  await refreshSpaces();
  await search();
}

const hasRoom = () => !$('back').checkVisibility(); // for the document beside the list

// From what is read or written to its row. A new document goes while nothing is written.
export function returnToList() {
  const row = results.querySelector('[aria-current]') ?? query;
  const isEmpty = location.pathname === '/new';
  if (isEmpty || !results.checkVisibility({ visibilityProperty: true })) visit('/', { instead: isEmpty });
  row.focus();
  row.select?.(); // the next search begins anew
}

// The web view takes no more than ten new addresses a second.
let lastGlance = 0;
let nextGlance;
function glance(path) {
  clearTimeout(nextGlance);
  const wait = lastGlance + 120 - Date.now();
  if (wait > 0) {
    nextGlance = setTimeout(glance, wait, path);
  } else {
    lastGlance = Date.now();
    visit(path, { glance: true });
  }
}

function go(link) {
  link.focus();
  link.scrollIntoView({ block: 'nearest' });
  if (hasRoom()) glance(link.pathname);
}

const keys = {
  ArrowDown: (all, at) => go(all[Math.min(at + 1, all.length - 1)]),
  ArrowUp: (all, at) => (at > 0 ? go(all[at - 1]) : query.focus()),
  Home: (all) => go(all[0]),
  End: (all) => go(all.at(-1)),
  ' ': () => reading.scrollBy(0, reading.clientHeight * 0.9),
};

results.addEventListener('keydown', (event) => {
  const plain = !(event.altKey || event.ctrlKey || event.metaKey || event.shiftKey);
  const at = links().indexOf(document.activeElement);
  if (!plain || at < 0 || !keys[event.key]) return;
  event.preventDefault();
  keys[event.key](links(), at);
});

results.addEventListener('scroll', goOn);

query.addEventListener('keydown', async (event) => {
  if (event.isComposing) return;
  if (event.key === 'ArrowDown' && links().length) {
    event.preventDefault();
    go(links()[0]);
  }
  if (event.key === 'Enter') {
    event.preventDefault(); // or it reaches the text of the draft that it opens
    await searched; // for what has just been typed
    if (links().length) open(links()[0].pathname);
  }
});
// The arrows go on in the list, too, and change no space unseen. Enter and the space bar show all.
space.addEventListener('keydown', (event) => {
  if (!['ArrowDown', 'ArrowUp'].includes(event.key) || event.altKey) return;
  event.preventDefault();
  if (event.key === 'ArrowUp' || !links().length) query.focus();
  else go(links()[0]);
});
query.addEventListener('input', searchAnew);
space.addEventListener('change', searchAnew);
addEventListener('visit', markCurrent);
// A draft comes and goes at once. Its title waits until the keys pause, or each would wait for the window to be drawn.
let count = 0;
let nextRows;
addEventListener('drafts', () => {
  const before = count;
  count = drafts().length;
  clearTimeout(nextRows);
  if (count !== before) showRows();
  else nextRows = setTimeout(showRows, 100);
});
showRows();
